#pragma once
#include "core/data/catalogue.h"
#include "core/data/dataset.h"

// What names what. columns.tsv says of a column that it holds
//   BM_YP      the code of a record, which must exist
//   BM_GW.MC   this field of a record, or any other text; "BM_GW.MC," several with a comma between them
//   GHSBM.MC   a copy of this field of the record that GHSBM names in the same row
// " posted" behind it keeps the column as it is once a document or stock names the row.

// A row of KC_KCDTB that still holds something: those of sold-out batches stay.
inline constexpr char inStock[] = "(KCSL <> 0 or KYSL <> 0 or KCJE <> 0)";

// The title of a table whose rows name the record as it is stored, "" when none do. What is left out, as
// "YP_KB.YPBM", belongs to the record itself.
QString tableNaming(Database& database, const QString& table, const RowView& record,
                    const QStringList& leftOut = {});

// The records that rows name by their codes.
class NamedRecords {
public:
    void add(const Column& column, const QVariant& code, int line = -1);
    void add(const Dataset& rows, bool areLines); // whatever they name
    // Nobody deletes them before the transaction ends. The first that doesn't exist is a CheckFailure.
    void hold(Transaction& transaction) const;
    void require(Database& database) const; // for a look ahead

private:
    struct Use {
        QVariant code;
        QString caption, field;
        int line;
    };
    void add(const Column& column, const QString& table, const QVariant& code, int line);
    void find(Database& database, const QString& ending) const;

    QMap<QString, QMap<QString, Use>> uses_; // by table and code
};

// What a table's written rows have to do with others: whom they name must exist, who is named can neither go
// nor get another code, and copies of a name follow it in rows that stay in use.
void keepReferences(Transaction& transaction, const TableInfo& table, const QList<RowView>& removed,
                    const QList<RowView>& written);
// The last of these alone, for a record that is about to be replaced by one with another name.
void carryNames(Database& database, const TableInfo& table, const RowView& record, bool passedOn = false,
                const QVariantList& takers = {});
