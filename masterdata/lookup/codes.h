#pragma once
#include "core/data/dataset.h"

// Tables and columns may be named by data: what the catalogue doesn't know is a Failure.

struct CodeRequest {
    QString table;
    QString firstSuffix; // of the first code: "01", "0001"
    // Only codes of rows whose column has this value, or begins with it. It is the first code's prefix; "*",
    // the top of a tree, gives none.
    QString column, value;
    bool beginning = false;
    QString after; // the last code on the screen, which may be ahead of the table
};
// The code to propose for a new row: the greatest one counted up to one that no record has or had. "" when
// that is too long. In a tree all codes of a level are equally long, for those below begin with them.
QString NextCode(const CodeRequest& request);
QString firstCode(const QString& table, const QString& group, const QString& suffix);
QString nextFreeCode(const QString& table, const QString& last, const QString& first = {});
QString countedUp(QString code);                               // "A099" gives "A100"
bool isGreaterCode(const QString& code, const QString& other); // "10" is greater than "9"

// These answer "" or the refusal to show.
QString CodeExists(const QString& table, const QString& code);
QString barCodeRefusal(const QString& barCode, const QString& drug, const QString& name);

// Before a stored record is deleted or gets another code; the caption is the record's.
QString CheckCodeInUse(const QString& table, const RowView& record, const QString& caption,
                       const QString& purpose = "删除", const QStringList& leftOut = {});

// BM and MC of what stands below a code in its tree; "*" is above the top.
Dataset LoadCodeChildren(const QString& table, const QString& parent = "*", bool enabledOnly = true);
// Categories that drugs or partners bear and nobody has entered; "" when there are drugs without one.
QStringList UnknownDrugCategories();
QStringList UnknownPartnerCategories(int partnerType);

// A transaction that stores new codes: when another workstation has taken one meanwhile, the user is told so.
void WriteCodes(const std::function<void(Transaction&)>& work);

// The codes that the program, not the user, has given to new rows. When another workstation has taken one
// meanwhile, the row gets the next.
class ProposedCodes {
public:
    void add(const RowView& row);
    bool has(const RowView& row) const; // false once the user has typed another one
    void write(Dataset& rows, const std::function<void(Transaction&)>& work); // as WriteCodes does

private:
    bool renew(Dataset& rows);

    QHash<int, QString> codes_; // by row
    bool inDoubt_ = false;      // whether they were stored when the line broke
};

// Codes for many new rows, without a look at the table for each of them.
class NewCodes {
public:
    NewCodes(const QString& table, const QString& key, const Dataset& unsaved);
    // A row that brings no code gets the first free one: true. One whose code is taken is a Failure.
    bool give(const Row& row, const QString& first);

private:
    QString key_;
    QSet<QString> taken_, deleted_;
    QHash<QString, QString> latest_; // by the first of their series
};

// The pharmacy's own readings of characters, for PinyinInitials.
QHash<QChar, QChar> PinyinReadings();
// Initials follow a name.
void SetInitials(const Row& row, const QHash<QChar, QChar>& readings = PinyinReadings(),
                 const QString& name = "MC", const QString& initials = "JP");
// Makes the initials of all rows anew and stores them.
void RegeneratePinyin(Dataset& rows, const QString& source = "MC", const QString& target = "JP");

// The account for postings under a name or, when there is none of that name, under one that ends with it. ""
// when no account is set.
QString FindAccountCodeByName(const QString& name);
