/*
 * Warns when the drug of one line is listed in GG_PWJJ as incompatible with that of another, and
 * stops at the first match.
 */
#include "sales/incompatible.h"

#include "core/rules/context.h"

void warnOfIncompatible(const Dataset& lines, const RowView& line, Asker& asker) {
    const QString drug = line.text("YPBM");
    // A pair may be stored either way round, so both columns are searched and the partner is
    // returned as BM.
    const Dataset pairs =
        FormDM->MainConnection->select("select JPBM as BM, JJJB from GG_PWJJ where YPBM = ? "
                                       "union all select YPBM as BM, JJJB from GG_PWJJ where JPBM = ?",
                                       {drug, drug});
    for (int i = 0; i < lines.count() && !pairs.isEmpty(); ++i) {
        const RowView other = lines.at(i);
        if (const RowView pair = pairs.find({{"BM", other.text("YPBM")}}))
            return asker.inform("该药品与以下药品有配伍禁忌，请注意！\n" + other.text("YPBM") + " | " +
                                other.text("YPMC") + " | " + pair.text("JJJB"));
    }
}
