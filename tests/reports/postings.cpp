/*
 * Audits receipts, sales and returns through their document classes and compares the totals of the
 * purchase and sales summaries with the sums in the document headers. Each round posts a receipt
 * and a sale; some rounds take the sale back and post a return. Amounts that end in half cents
 * bring out a difference in rounding between posting and report.
 */
#include "core/rules/rounding.h"
#include "purchase/goodsreceipt.h"
#include "reports/documentreports.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"

namespace {

struct Postings : DocumentTest {
    // Prices and quantities whose products don't end with a whole cent.
    void post(GoodsDocument& document, int number) {
        document.startNew();
        document.enterPartner("10002", false, asker);
        document.head().set("JSFSBM", "01");
        document.fieldChanged("JSFSBM");
        for (int line = 0; line < 3; ++line) {
            document.enterDrug("N1", DrugEntry::Picked, asker);
            // 1.5 at 3.33 is 4.995, so the rounding of single lines shows in the sum. The drug is
            // entered first, as the typing goes to the current line.
            type(document, document.lines.current(), "SL", QString::number(1.5 + line));
            type(document, document.lines.current(), "DJ", QString::number(3.33 + 0.07 * number));
        }
        ASSERT_EQ(audit(document), "");
    }
    double posted(const QString& column, const QString& table) {
        return RoundMoney(
            run->value("select sum(" + column + ") from " + table + " where SH = 'T'").toDouble());
    }
    Dataset report(ReportDefinition (*make)()) {
        const QDate today = FormDM->BusinessDate;
        return make().rows({.period = {today, today}, .values = {{"Grouping", "日期"}}});
    }
};
INSTANTIATE_ON_BOTH(Postings);

TEST_P(Postings, TheReportsTotalIsWhatWasPosted) {
    for (int i = 0; i < 8; ++i) {
        GoodsReceipt receipt;
        post(receipt, i);
        Sale sale;
        post(sale, i);
        // Rounds 3 and 7, so six sales stay posted against two returns.
        if (i % 4 == 3) {
            ASSERT_EQ(unaudit(sale), "");
            SalesReturn back;
            post(back, i);
        }
    }
    const Dataset purchases = report(purchaseSummary), sales = report(salesSummary);
    // The row with Sort 0 holds the total of all days.
    const auto total = [](const Dataset& rows, const QString& field) {
        return RoundMoney(rows.find({{"Sort", 0}}).number(field));
    };
    // Two empty sums would be equal, too.
    EXPECT_GT(posted("ZHJ", "RKD_ZB"), 0);
    EXPECT_EQ(total(purchases, "SRHJ"), posted("ZHJ", "RKD_ZB"));
    EXPECT_GT(posted("ZHJ", "XTD_ZB"), 0);
    for (const auto& [field, column] : {std::pair("SXHJ", "ZHJ"), {"XSCB", "ZCB"}, {"XSML", "ZML"}})
        EXPECT_EQ(total(sales, field), RoundMoney(posted(column, "XSD_ZB") - posted(column, "XTD_ZB")))
            << field;
}

} // namespace
