/*
 * Finds what was unpacked (CLD) or put together (ASS) from a drug, as a condition for another
 * query or as a list of drugs. The two kinds mirror each other: in CLD the head is the source and
 * the lines are the result, in ASS the reverse.
 */
#include "documents/goods/madefrom.h"

#include "core/rules/context.h"

Condition madeFrom(const QString& table, const QVariant& drug, const std::optional<QString>& batch) {
    const auto by = [&](const QString& kind, const QString& source, const QString& result) {
        // A null batch and an empty one count as the same.
        const QString same =
            QString(" and %1.YPBM = %2.YPBM and coalesce(%1.SCPH, '') = coalesce(%2.SCPH, '')")
                .arg(result, table);
        Condition made{"exists (select 1 from " + kind + "_ZB ZB join " + kind +
                           "_MX MX on MX.ID = ZB.ID where ZB.SH = 'T'" + same + " and " + source +
                           ".YPBM = ?",
                       {drug}};
        // Added before the closing bracket, so that the batch is tested inside the subquery and
        // its value follows the drug's.
        if (batch)
            made += Condition{source + ".SCPH = ?", {*batch}};
        made.sql += ")";
        return made;
    };
    const Condition unpacked = by("CLD", "ZB", "MX"), assembled = by("ASS", "MX", "ZB");
    return {"(" + unpacked.sql + " or " + assembled.sql + ")", unpacked.values + assembled.values};
}

// Goes one step only: what was made from the results isn't followed. The union drops duplicates.
QVariantList drugsMadeFrom(const QVariant& drug) {
    const Dataset made = FormDM->MainConnection->select(
        "select M.YPBM from CLD_ZB Z join CLD_MX M on M.ID = Z.ID where Z.YPBM = ? union "
        "select Z.YPBM from ASS_ZB Z join ASS_MX M on M.ID = Z.ID where M.YPBM = ?",
        {drug, drug});
    QVariantList drugs;
    for (int i = 0; i < made.count(); ++i)
        drugs << made.at(i).value("YPBM");
    return drugs;
}
