#pragma once
#include "core/data/database.h"
#include "core/ui/fieldform.h"

struct RequiredField {
    QString field;
    QString caption = {}; // empty: that of the table
};

// What a box offers; other texts can be typed all the same. Asked anew when the department changes.
using Offer = std::function<QStringList(const RowView& record)>;
struct FieldOffer {
    QString field;
    Offer texts;
};
Offer always(const QStringList& texts);
// What the column holds already, in all records.
Offer storedIn(const QString& table, const QString& column);

// A kind of quality record, as its dialog enters it:
//     {.name = "TFormGSP_YGPXJL_Add", .caption = "员工培训记录", .table = "GSP_YGPXJL",
//      .boxes = {{{"XM"}, {"XB"}}, {{"NL"}, {"PXSJ"}}, …},
//      .required = {{"XM"}}, .offers = {{"XB", always({"男", "女"})}}}
// A new record has the defaults of its table, the user's department, the business date in all its days and
// the server's time in its moments.
struct QualityRecordKind {
    QString name; // of the window
    QString caption;
    QString table;
    QList<QList<FieldBox>> boxes;
    QList<RequiredField> required; // in the order in which they are asked for
    QList<FieldOffer> offers = {};

    std::function<void(const Row& record)> begin = {};                         // further defaults
    std::function<void(const Row& record, const QString& field)> changed = {}; // what follows from a field
};

// One record while somebody works on it.
class QualityRecord {
public:
    explicit QualityRecord(const QualityRecordKind& kind);

    const QualityRecordKind& kind;
    Dataset rows; // the record alone

    Row head() { return rows.current(); }
    RowView head() const { return rows.current(); }
    bool isChanged() const { return !rows.sameRows(opened_); } // since it was opened or saved

    void create();
    void open(const QVariant& id);
    void changed(const QString& field); // by the user
    void save();
    static void remove(const QualityRecordKind& kind, const RowView& record);

private:
    void check() const;

    Dataset opened_;
};
