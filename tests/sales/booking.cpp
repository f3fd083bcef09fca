/*
 * A sale of three is audited in one account set and then booked into a second one over its own
 * connection and transaction. Only the customer is inserted there, so booking has to bring batch
 * B1 to -3 instead of refusing for want of stock, and must leave the first set's balances alone.
 */
#include "sales/sale.h"
#include "tests/support/documents/documenttest.h"

namespace {

struct ReceivedSale : DocumentTest {};
INSTANTIATE_ON_BOTH(ReceivedSale);

TEST_P(ReceivedSale, IsBookedInAnotherAccountSetWhateverThatHasInStock) {
    const QString customer = "insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)";
    run->execute(customer);
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) "
                 "values ('01', '0101', 'A2', 'B1', 10, 10, 50, 5)");
    Sale sale;
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    sale.enterScan("6902", asker);
    sale.enterScan("+3", asker);
    ASSERT_EQ(audit(sale), "");

    const TestAccountSet headOffice(GetParam());
    const auto there = headOffice.connect();
    there->execute(customer);
    there->write([&](Transaction& transaction) { sale.book({transaction, Posting::Audit, true}); });
    EXPECT_EQ(there->value("select KCSL from KC_KCDTB where SCPH = 'B1'").toInt(), -3);
    EXPECT_EQ(there->value("select YINSYE from BM_WLDW where BM = '20001'").toInt(), 27);
    // The audit left 10 - 3 = 7 in stock here.
    EXPECT_EQ(stock("A2", "B1").number("KCSL"), 7) << "nothing is booked here a second time";
    EXPECT_EQ(run->value("select YINSYE from BM_WLDW where BM = '20001'").toInt(), 27);
}

} // namespace
