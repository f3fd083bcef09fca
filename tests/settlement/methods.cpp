// The way of paying, in every document that has one.
#include "members/value/documents.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "sales/orders/salesorder.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "settlement/accountdocument.h"
#include "settlement/paymentdocument.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

struct Methods : DocumentTest {};
INSTANTIATE_ON_BOTH(Methods);

// A disabled method must not come in through the configured default. Method 07 is switched off and
// yet set as the default, so every kind of document in the table has to start with 01 instead.
TEST_P(Methods, MoneyGoesThroughNoneThatTheDocumentDoesNotOffer) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '仁和诊所', 2), ('30001', '张三', 3)");
    run->execute("update BM_JSFS set QY_FLAG = 'F' where BM = '07'");
    FormDM->DefaultSettlementCode = "07";
    const std::pair<const char*, std::function<std::unique_ptr<Document>()>> kinds[] = {
        {"RKD", [] { return std::make_unique<GoodsReceipt>(); }},
        {"THD", [] { return std::make_unique<PurchaseReturn>(); }},
        {"DHD", [] { return std::make_unique<PurchaseOrder>(); }},
        {"XDD", [] { return std::make_unique<SalesOrder>(); }},
        {"XSD", [] { return std::make_unique<Sale>(); }},
        {"XTD", [] { return std::make_unique<SalesReturn>(); }},
        {"SKD", [] { return std::make_unique<PaymentDocument>(receiptKind); }},
        {"FKD", [] { return std::make_unique<PaymentDocument>(paymentKind); }},
        {"SRD", [] { return std::make_unique<AccountDocument>(incomeKind); }},
        {"ZCD", [] { return std::make_unique<AccountDocument>(expenseKind); }},
        {"FSD", [] { return std::make_unique<AccountDocument>(prepaidKind); }},
        {"CZD", [] { return std::make_unique<TopUp>(); }}};
    for (const auto& [code, make] : kinds) {
        const std::unique_ptr<Document> document = make();
        document->startNew();
        EXPECT_EQ(document->head().text("JSFSBM"), "01") << code;
        // The account of method 01 is changed while the document exists, to a value that differs
        // for each kind. The second startNew() must read it again; an account remembered from the
        // first start would show the code of the kind before.
        run->execute("update BM_JSFS set KMBM = ? where BM = '01'", {code});
        document->startNew();
        const Dataset& paid = dynamic_cast<PaymentLines&>(*document).settlement;
        ASSERT_FALSE(paid.isEmpty()) << code;
        EXPECT_EQ(paid.at(0).text("KMBM"), code) << "whatever it was when the window opened";
    }

    PaymentDocument payment(paymentKind); // as an earlier version may have stored it
    payment.startNew();
    payment.enterPartner("10002", false, asker);
    payment.enter("BJ", "T", asker);
    payment.enter("ZJE", "500", asker);
    // Setting the head directly goes past enter(), so the disabled code gets into the document and
    // fieldChanged() has to be called by hand. The audit is then the last place that can stop it.
    payment.head().set("JSFSBM", "07");
    payment.fieldChanged("JSFSBM");
    EXPECT_EQ(audit(payment), "请先填写[结算方式]！");
}

TEST_P(Methods, WhatWasSpreadOverAccountsIsNeverMovedInSilence) {
    GoodsReceipt receipt;
    receipt.startNew();
    receipt.enterPartner("10002", false, asker);
    receipt.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = 9").toString(), asker);
    receipt.enterDrug("N1", DrugEntry::Picked, asker);
    type(receipt, receipt.lines.current(), "DJ", "100");
    // Gives the text of the refusal, or an empty string if the amount was taken without a word.
    const auto pay = [&](const char* amount) {
        return refusalOf([&] { receipt.enter("XJS", amount, asker); });
    };
    EXPECT_EQ(pay("100"), "");
    // Spreads the 100 by hand as 60 and 40. Entering 100 again changes nothing, so the spread has
    // to survive it.
    receipt.settlement.at(0).set("JSJE", 60);
    receipt.settlement.at(1).set("JSJE", 40);
    EXPECT_EQ(pay("100"), "");
    EXPECT_EQ(receipt.settlement.at(1).number("JSJE"), 40);
    // The text does not mean that the entry failed: 90 is taken, all of it goes to the first
    // account and the second is left with nothing. That is why the following 80 passes in silence,
    // as no spread is left to lose.
    EXPECT_TRUE(pay("90").contains("请重新进行[结算金额分配]"));
    EXPECT_EQ(receipt.settlement.at(0).number("JSJE"), 90);
    EXPECT_EQ(receipt.settlement.sum("JSJE"), 90);
    EXPECT_EQ(pay("80"), "");
    const auto choose = [&](int method) {
        const QVariant code = run->value("select BM from BM_JSFS where LX = ?", {method});
        return refusalOf([&] { receipt.enter("JSFSBM", code.toString(), asker); });
    };
    EXPECT_EQ(choose(0), "");
    EXPECT_TRUE(choose(9).contains("请重新进行[结算金额分配]")) << "a slip of the finger and back";
}

} // namespace
