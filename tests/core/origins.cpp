/*
 * Checks which rights a query column needs, by tracing it through the SQL to the table columns
 * that feed it. Each case passes a statement to Origins and compares the rights, joined by commas,
 * for one result column.
 */
#include "core/data/origins.h"
#include "tests/support/accountset.h"

TEST(OriginsTest, AColumnIsHiddenLikeWhatItIsTakenFrom) {
    // The source decides, not the alias: KCSL named JE is free, and so is the literal 'KCJE'.
    // Sums, arithmetic and subqueries pass the rights on, a union collects those of both branches,
    // and a column used only in the where clause adds none. The hides_itself mark frees just its
    // own expression, so ZY beside it stays restricted.
    const struct {
        const char *sql, *column, *rights;
    } cases[] = {
        {"select M.JE from RKD_ZB Z join RKD_MX M on M.ID = Z.ID", "JE", "SEE_CB"},
        {"select M.JE from XSD_ZB Z join XSD_MX M on M.ID = Z.ID", "je", ""},
        {"select sum(KCJE) as ZY from KC_KCDTB", "ZY", "SEE_CB"},
        {"select sum(JE) as JE from XSD_MX", "JE", ""},
        {"select KCSL as JE, 'KCJE' as ZY from KC_KCDTB", "JE", ""},
        {"select KCSL as JE, 'KCJE' as ZY from KC_KCDTB", "ZY", ""},
        {"select S.X * 2 as Y from (select coalesce(sum(M.CBJJ * M.SL), 0) as X from XSD_MX M) S", "Y",
         "SEE_CB"},
        {"select * from (select DJ from RKD_MX) R", "DJ", "SEE_CB"},
        {"select Z.DWMC from RKD_ZB Z union all select X.DWMC from XSD_ZB X", "DWMC", "SEE_GHS,HY_SEE"},
        {"select case DWBM when '1' then '' else DWMC end /*hides_itself*/ as DWMC, Z.DWMC as ZY from XSD_ZB "
         "Z",
         "DWMC", ""},
        {"select case DWBM when '1' then '' else DWMC end /*hides_itself*/ as DWMC, Z.DWMC as ZY from XSD_ZB "
         "Z",
         "ZY", "HY_SEE"},
        {"select count(*) as N from RKD_MX where JE > 0", "N", ""},
    };
    for (const auto& [sql, column, rights] : cases)
        EXPECT_EQ(Origins(sql).rightsToSee(column), rights) << sql << ": " << column;
}
