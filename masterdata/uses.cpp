/*
 * Answers questions about codes and names from the database: which table still uses a code, which
 * initials a name gets and which code comes next. The first walks the catalogue's tables and stops
 * at the first hit; the last is plain text work without a query.
 */
#include "masterdata/uses.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/texts.h"

QString tableUsing(const QList<CodeUse>& uses, const QString& code, const QString& name,
                   const QStringList& leftOut) {
    for (const CodeUse& use : uses) {
        const QString value = use.isName ? name : code;
        if (value.isEmpty())
            continue;
        for (const TableInfo& table : Catalogue::instance().tables()) {
            const Column* column = table.column(use.column);
            const bool isWanted =
                use.table.isEmpty() || use.table.compare(table.name, Qt::CaseInsensitive) == 0;
            if (!column || !isWanted || leftOut.contains(table.name + "." + use.column, Qt::CaseInsensitive))
                continue;
            // Commas around both sides keep the match to whole entries: "12" is found in "11,12"
            // but not in "112".
            const QString test = use.isList ? "',' || %2 || ',' like ?" : "%2 = ?";
            if (FormDM->MainConnection
                    ->value(
                        QString("select 1 from %1 where " + test + " limit 1").arg(table.name, column->name),
                        {use.isList ? "%," + value + ",%" : value})
                    .isValid())
                return table.title;
        }
    }
    return {};
}

QString initialsOf(const QString& name) {
    QHash<QChar, QChar> readings;
    const Dataset own = FormDM->MainConnection->select("select HZ, JP from GG_HZ");
    for (int i = 0; i < own.count(); ++i)
        if (!own.at(i).isEmpty("HZ") && !own.at(i).isEmpty("JP"))
            readings.insert(own.at(i).text("HZ").at(0), own.at(i).text("JP").at(0));
    return PinyinInitials(name, readings);
}

QString codeAfter(const QString& greatest, const QString& prefix, const QString& first) {
    if (greatest.size() <= prefix.size())
        return prefix + first;
    qsizetype digits = greatest.size();
    // Stops at the prefix, so its digits are never raised: "01009" after prefix "01" has the tail
    // "009" and gives "01010".
    while (digits > prefix.size() && greatest.at(digits - 1).isDigit())
        --digits;
    const QString tail = greatest.mid(digits);
    // Eighteen digits still fit toLongLong with one added. A tail of nines grows: "99" becomes
    // "100".
    if (tail.isEmpty() || tail.size() > 18)
        return {};
    return greatest.left(digits) + QString::number(tail.toLongLong() + 1).rightJustified(tail.size(), '0');
}
