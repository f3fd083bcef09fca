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
// The code to propose for a new row: the greatest one counted up. "" when that is taken or too long.
QString NextCode(const CodeRequest& request);
QString countedUp(QString code);                               // "A099" gives "A100"
bool isGreaterCode(const QString& code, const QString& other); // "10" is greater than "9"

// These answer "" or the refusal to show.
QString CodeExists(const QString& table, const QString& code);

// A column by which other records name a code.
struct CodeUse {
    QString column;
    QString table = {};  // empty: in every table that has the column
    bool isName = false; // holds the name, not the code
    bool isList = false; // holds several, joined by commas
};
// The title of a table in which the code is used, "" when none is. What is left out, as "YP_KB.YPBM", belongs
// to the record itself.
QString tableUsing(const QList<CodeUse>& uses, const QString& code, const QString& name = {},
                   const QStringList& leftOut = {});
// Before a record is deleted that others name in a column such as DWBM or YPBM; the caption is the record's.
QString CheckCodeInUse(const QString& column, const QString& code, const QString& caption);

// BM and MC of what stands below a code in its tree; "*" is above the top.
Dataset LoadCodeChildren(const QString& table, const QString& parent = "*", bool enabledOnly = true);
// Partners have categories by their type, and each type has at least one.
Dataset LoadPartnerCategories(int partnerType, const QString& parent = "*", bool enabledOnly = true);
// Categories that drugs or partners bear and nobody has entered; "" when there are drugs without one.
QStringList UnknownDrugCategories();
QStringList UnknownPartnerCategories(int partnerType);

// A transaction that stores new codes: when another workstation has taken one meanwhile, the user is told so.
void WriteCodes(const std::function<void(Transaction&)>& work);

// Codes for many new rows, without a look at the table for each of them.
class NewCodes {
public:
    NewCodes(const QString& table, const QString& key, const Dataset& unsaved);
    // A row that brings no code gets the first free one. One whose code is taken is a Failure.
    void give(const Row& row, const QString& first);

private:
    QString key_;
    QSet<QString> taken_;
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
