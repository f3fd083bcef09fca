/*
 * Matches people and records across renamings. An employee's code is turned into the names he has
 * borne, and these become SQL conditions on columns that store a name instead of a code.
 * PresentNames goes the other way: it loads the former names of one table once and then translates
 * them into today's without further queries.
 */
#include "core/rules/names.h"

#include "core/rules/context.h"

// GG_SCBM keeps a former name in BM, under the table and code joined by a dot. The union drops
// repeated names, and its result column is called MC after the first select.
static QStringList namesOf(const QString& employee) {
    const Dataset found = FormDM->MainConnection->select(
        "select MC from BM_YG where BM = ? union select BM from GG_SCBM where TableName = ?",
        {employee, "BM_YG." + employee});
    QStringList names;
    for (int i = 0; i < found.count(); ++i)
        names << found.at(i).text("MC");
    return names;
}

Condition isNameOf(const QString& column, const QString& employee) {
    const QStringList names = namesOf(employee);
    // Nobody's name matches nothing; an empty list of marks would not do as SQL.
    if (names.isEmpty())
        return {"1 = 2", {}};
    return {column + " in " + marksFor(names.size()), QVariantList(names.begin(), names.end())};
}

// What he posts while somebody renames him bears his former name.
Condition takenBy(const QString& employee) {
    // The values must follow the order of the marks in the text: first those for SKR, then those
    // for SHR. The condition expects the document's header under the alias Z.
    const Condition taken = isNameOf("Z.SKR", employee), posted = isNameOf("Z.SHR", employee);
    return {"(" + taken.sql + " or (Z.SKR = '' and " + posted.sql + ")) and Z.SH = 'T'",
            taken.values + posted.values};
}

bool hasMoneyToHandOver(const QString& employee) {
    const Condition his = takenBy(employee);
    // One row of any kind is enough, so the search stops at the first.
    for (const QString kind : {"XSD", "XTD", "CZD"})
        if (FormDM->MainConnection
                ->value("select 1 from " + kind + "_ZB Z join " + kind +
                            "_JS J on J.ID = Z.ID where Z.ID_JBD = '' and " + his.sql + " limit 1",
                        his.values)
                .isValid())
            return true;
    return false;
}

// The tab keeps code and name apart: "1" with "2x" and "12" with "x" stay different keys. Lower
// case makes the lookup blind to case.
static QString keyOf(const QString& name, const QString& code) {
    return (code + '\t' + name).toLower();
}

PresentNames::PresentNames(const QString& table) {
    if (table.isEmpty())
        return;
    const QString place = table + "."; // few were renamed: the records are found by them
    const Dataset renamed = FormDM->MainConnection->select(
        QString(
            "select R.BM, R.MC, F.BM as FORMER from GG_SCBM F join %1 R on R.BM = substr(F.TableName, %2) "
            "where F.TableName like ?")
            .arg(table)
            .arg(place.size() + 1),
        {place + "%"});
    // Each former name is entered with its code and without. If two records once shared a name,
    // the entry without a code keeps the one read last.
    for (int i = 0; i < renamed.count(); ++i)
        for (const QString& code : {renamed.at(i).text("BM"), QString()})
            names_.insert(keyOf(renamed.at(i).text("FORMER"), code), renamed.at(i).text("MC"));
}

QString PresentNames::of(const QString& name, const QString& code) const {
    // A code that is given must fit; the entry without a code is not tried instead.
    return names_.isEmpty() ? name : names_.value(keyOf(name, code), name);
}

bool isOwnName(const QString& name) {
    return name == FormDM->UserName || (!name.isEmpty() && namesOf(FormDM->UserCode).contains(name));
}
