/*
 * Tests the checker itself: disagreements() must find nothing in a month of simulated work, and
 * must name each damage once the tables are altered behind its back. All damages are done first
 * and looked for afterwards in one list of findings, so each has to show up in spite of the
 * others.
 */
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/pharmacy/month.h"
#include "tests/support/run.h"

namespace {

// What is then said to disagree, and the damage.
const std::pair<const char*, const char*> damages[] = {
    {"rows without a header in BHD_MX", "delete from BHD_ZB"},
    {"total quantity of SHD", "delete from SHD_MX"},
    {"price below zero on XTD", "update XTD_MX set DJ = -1"},
    {"paid at once on THD", "update THD_JS set JSJE = coalesce(JSJE, 0) + 0.01"},
    {"posted supervision codes of RKD", "update JG_JGDTB set SH = 'F'"},
    {"on hand [01 0102 01010002 B20564]: 25, expected 24",
     "update KC_KCDTB set KCSL = 25, KYSL = 25 where SCPH = 'B20564'"},
    {"stock value [01 0102 01010005", "update KC_KCDTB set KCJE = KCJE + 0.01 where YPBM = '01010005'"},
    {"lent [01 0101 040001", "update KC_KCDTB set JCSL = 1, KYSL = KYSL - 1 where YPBM = '040001'"},
    {"borrowed [01 0101 040002", "update KC_KCDTB set JRSL = 1, KYSL = KYSL + 1 where YPBM = '040002'"},
    {"reserved [01 0101 040003", "update KC_KCDTB set YDSL = 1, KYSL = KYSL - 1 where YPBM = '040003'"},
    {"available [01 0101 040004", "update KC_KCDTB set KYSL = 0 where YPBM = '040004'"},
    {"quantity in the drug ledger [040005", "update RKD_MX set SL = SL + 1 where YPBM = '040005'"},
    {"value in the drug ledger [040006", "update RKD_MX set JE = JE + 1 where YPBM = '040006'"},
    {"delivered of DHD", "update RKD_ZB set ID_DHD = ''"},
    {"undelivered of XDD", "update XDD_MX set SL = SL + 1"},
    {"open on XSD", "update SKD_MX set XJS = XJS + 1"},
    {"unamortised", "update TXD_MX set XTX = XTX + 1"},
    {"balance YINSYE [3010004]", "update BM_WLDW set YINSYE = 1, WLYE = 1 where BM = '3010004'"},
    {"balance YINFYE [3010005]", "update BM_WLDW set YINFYE = 1, WLYE = -1 where BM = '3010005'"},
    {"balance YUSYE [3010006]", "update BM_WLDW set YUSYE = 1, WLYE = -1 where BM = '3010006'"},
    {"balance YUFYE [3010007]", "update BM_WLDW set YUFYE = 1, WLYE = 1 where BM = '3010007'"},
    {"net balance [3010008]", "update BM_WLDW set WLYE = 1 where BM = '3010008'"},
    {"paid onto the card [3010009]", "update BM_WLDW set CARD_CZ = 1 where BM = '3010009'"},
    {"paid by card [3010010]", "update BM_WLDW set CARD_XF = 1 where BM = '3010010'"},
    {"left on the card [3010011]", "update BM_WLDW set CARD_YE = 1 where BM = '3010011'"},
    {"points earned [3010012]", "update BM_WLDW set LJJF = 1, SYJF = 1 where BM = '3010012'"},
    {"points redeemed [3020001]", "update BM_WLDW set DXJF = 1, SYJF = -1 where BM = '3020001'"},
    {"points left [3020002]", "update BM_WLDW set SYJF = 1 where BM = '3020002'"},
    {"consumed [3020003]", "update BM_WLDW set LJXF = 1 where BM = '3020003'"},
    {"debit of a voucher", "update JZPZ_MX set JFJE = JFJE + 1 where KM1BM = '5501'"},
    {"assets in the balance sheet", "update GG_ZCFZB set KMBM1 = '' where KMBM1 = '1131'"},
};

TEST(Agreement, NamesEveryDamageOfTheAccountSetThatItIsGiven) {
    TestRun run(Database::Engine::Sqlite);
    SimulatedMonth::prepare();
    SimulatedMonth(3).workAllDays();
    SimulatedMonth::close();
    const TestAccountSet empty(Database::Engine::Sqlite);
    // The worked account set is checked while an empty one is open, so a check that read the open
    // connection instead of the one it is given would miss the damages.
    const auto worked = std::exchange(FormDM->MainConnection, empty.connect());
    // Without this, a finding expected below might have been there before its damage.
    EXPECT_AGREES(*worked);

    // Many damages move a total along with its part, as KYSL falls by 1 when JCSL becomes 1. The
    // record then still adds up, and it is the part that disagrees with the documents. Most
    // balances are damaged on a record of their own, so that one finding does not hide another.
    for (const auto& [finding, damage] : damages)
        worked->execute(damage);
    // The line break in front lets the search below insist that a finding starts a line. The
    // expected texts are only beginnings, so "unamortised" matches whatever follows it.
    const QString found = '\n' + disagreements(*worked).join('\n');
    for (const auto& [finding, damage] : damages)
        EXPECT_TRUE(found.contains('\n' + QString(finding))) << finding;
    // A checker that swaps the main connection while it works must put it back: the empty set has
    // no RKD, the worked one has.
    EXPECT_EQ(run.value("select count(*) from RKD_ZB"), 0) << "the open one is open again";
}

} // namespace
