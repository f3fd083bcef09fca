/*
 * Audits receipts and payments, alone and among goods documents, other income, expenses and
 * write-offs, and checks that the balances of a partner agree with what his documents have open.
 * begin() starts a payment and enters the partner, which fills its lines with his open documents;
 * a test then types amounts or lets allocate() spread the money, and the audit books them. A
 * refusal comes back as text, success as an empty string. Open amounts are kept in the database,
 * so documents loaded side by side can overtake each other, and many tests are built on that.
 */
#include "core/rules/rounding.h"
#include "purchase/goodsreceipt.h"
#include "sales/sale.h"
#include "settlement/accountdocument.h"
#include "settlement/paymentdocument.h"
#include "settlement/writeoff.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <random>

namespace {

struct Payments : DocumentTest {
    // Goods that came from the partner or went to him, paid for in part.
    void fill(GoodsDocument& document, double price, const QString& method, const QString& paid, double now) {
        document.startNew();
        document.enterPartner("10002", false, asker);
        // Goes past enter() and its questions, so fieldChanged() has to be called for the document
        // to follow. The static enter() below does the same for amounts.
        document.head().set("JSFSBM", method);
        document.fieldChanged("JSFSBM");
        document.enterDrug("N1", DrugEntry::Picked, asker);
        type(document, document.lines.current(), "DJ", QString::number(price));
        enter(document, paid, now);
    }
    // A slip that is only there to be settled.
    void sale(const QString& number, double amount, const QString& department = "01",
              const QString& day = "2026-03-01") {
        run->execute("insert into XSD_ZB (ID, RQ, DWBM, BMBM, ZY, YJS, WJS, ZDR, SH) "
                     "values (?, ?, '10002', ?, '销售出库', ?, ?, '管理员', 'T')",
                     {number, day, department, amount, amount});
        // The balance is raised together with the slip. Without this the two would differ from the
        // start, and no later comparison of them would mean anything.
        run->execute("update BM_WLDW set YINSYE = YINSYE + ? where BM = '10002'", {amount});
    }
    void begin(PaymentDocument& payment, bool advance = false) {
        payment.startNew();
        // The partner is entered last, when the head already says whether this is an advance and
        // how it is paid. From then on the lines can be read.
        payment.head().set("BJ", advance ? "T" : "F");
        payment.head().set("JSFSBM", "01");
        payment.fieldChanged("JSFSBM");
        payment.enterPartner("10002", false, asker);
    }
    static void enter(Document& document, const QString& field, double value) {
        document.head().set(field, value);
        document.fieldChanged(field);
    }
    double balance(const QString& field) {
        // Sums of amounts in floating point carry tiny remainders. Both this and open() snap them
        // away, so that the tests may compare with plain equality.
        return snapped(run->value("select " + field + " from BM_WLDW where BM = '10002'").toDouble());
    }
    double open(Balance balance) {
        return snapped(
            openDocuments({.partner = "10002", .department = {}, .balances = {balance}}).sum("WJS"));
    }
    double openOf(const QString& table, const QString& number) {
        return run->value("select WJS from " + table + " where ID = ?", {number}).toDouble();
    }
};
INSTANTIATE_ON_BOTH(Payments);

std::unique_ptr<Document> documentOf(const QString& kind) {
    if (kind == "RKD")
        return std::make_unique<GoodsReceipt>();
    if (kind == "XSD")
        return std::make_unique<Sale>();
    if (kind == "SRD" || kind == "ZCD")
        return std::make_unique<AccountDocument>(kind == "SRD" ? incomeKind : expenseKind);
    if (kind == "HXD")
        return std::make_unique<WriteOff>();
    // FKD is what remains: any code that is not named above also becomes a payment. The callers
    // cast the result by the same code, so the two have to agree.
    return std::make_unique<PaymentDocument>(kind == "SKD" ? receiptKind : paymentKind);
}

// Whatever is audited and taken back in any order: what a partner owes is what is offered to be settled.
TEST_P(Payments, BalancesAreTheOpenAmounts) {
    // The partner needs a type that lets him buy and sell. His card holds 1000, and these are
    // counted in YUSYE as well, so both fields have to start with the same amount.
    run->execute("update BM_WLDW set DWLX = 3, CARD_YE = 1000, YUSYE = 1000 where BM = '10002'");
    // A fixed seed gives the same 400 steps in each run, so a failing step can be repeated. The
    // remainder is taken by hand because the standard distributions may differ between libraries.
    std::mt19937 random(7);
    auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    QList<std::pair<QString, QString>> documents;
    QMap<QString, int> audits, unaudits;
    for (int step = 0; step < 400; ++step) {
        const QStringList kinds{"RKD", "XSD", "SKD", "FKD", "SRD", "ZCD", "HXD"};
        if (!documents.isEmpty() && below(3) == 0) { // often a recent one: refused for what is settled
            // One step in three returns to an earlier document: half of the time to one of the
            // last three, otherwise to one of the last hundred.
            const auto [kind, number] =
                documents[documents.size() - 1 - below(std::min(below(2) ? 3 : 100, int(documents.size())))];
            const auto document = documentOf(kind);
            document->open(number);
            if (!document->isAudited())
                audit(*document);
            else if (unaudit(*document).isEmpty())
                ++unaudits[kind];
        } else {
            const QString kind = kinds[below(7)];
            const auto document = documentOf(kind);
            // From 10.00 to 59.99. What is paid at once is at most 9, so other income and expenses
            // always keep something open for later payments to settle.
            const double price = 10 + below(5000) / 100.0;
            if (kind == "RKD") {
                fill(static_cast<GoodsReceipt&>(*document), price, "01", "XJS", below(10));
            } else if (kind == "XSD") {
                // One sale in three is paid by method 03, all other documents here by 01. This is
                // what draws on the card.
                fill(static_cast<Sale&>(*document), price, below(3) ? "01" : "03", "SK", below(10));
            } else if (kind == "SRD" || kind == "ZCD") {
                document->startNew();
                document->enter("DWBM", "10002", asker);
                document->enter("JSFSBM", "01", asker);
                type(*document, document->lines.current(), "KMBM", kind == "SRD" ? "5301" : "5502");
                type(*document, document->lines.current(), "JE", QString::number(price));
                enter(*document, "XJS", below(10));
            } else if (kind == "HXD") {
                document->startNew();
                document->enter("DWBM", "10002", asker);
                document->enter("LX", QString::number(below(3)), asker);
                static_cast<WriteOff&>(*document).AutoAllocateWriteOff(1);
            } else {
                auto& payment = static_cast<PaymentDocument&>(*document);
                begin(payment, below(4) == 0);
                enter(payment, "ZJE", price);
                payment.allocate();
                // Half of the payments that have lines get one of them cut to a third of what is
                // open, 33.33 of 100 for example, so that documents are settled in several parts.
                if (!payment.lines.isEmpty() && below(2)) {
                    const Row line = payment.lines.at(below(payment.lines.count()));
                    type(payment, line, "XJS", QString::number(RoundMoney(line.number("WJS") / 3)));
                }
            }
            // Only what was audited is kept for later steps. A write-off that found nothing to set
            // off is refused and forgotten.
            if (audit(*document).isEmpty()) {
                documents << std::pair(kind, document->number());
                ++audits[kind];
            }
        }
        // Compared after each step and not only at the end, so that the first step that breaks a
        // balance is the one reported.
        ASSERT_EQ(balance("YINSYE"), open(Balance::Receivable)) << step;
        ASSERT_EQ(balance("YINFYE"), open(Balance::Payable)) << step;
        // The money on the card is part of YUSYE but belongs to no open document, so it has to be
        // added to the open advances.
        ASSERT_EQ(balance("YUSYE"), snapped(open(Balance::AdvanceReceived) + balance("CARD_YE"))) << step;
        ASSERT_EQ(balance("YUFYE"), open(Balance::AdvancePaid)) << step;
    }
    // These last checks guard the test itself. If nearly everything were refused, the balances
    // would agree without having been tried.
    EXPECT_LT(balance("CARD_YE"), 1000);
    for (const char* kind : {"RKD", "XSD", "SKD", "FKD", "SRD", "ZCD", "HXD"}) {
        EXPECT_GT(audits[kind], 10) << kind;
        EXPECT_GT(unaudits[kind], 0) << kind;
    }
}

TEST_P(Payments, MoneyGoesOverTheOpenDocumentsInTheirOrder) {
    for (const auto& [number, amount] : {std::pair("S1", 30.0), {"S2", 20.0}, {"S3", 50.0}})
        sale(number, amount);
    const struct {
        double money;
        QList<double> lines;
        // Money of 0 means all that is open, so the total becomes 100. 70 pays 30 and 20 in full
        // and leaves 20 for the third. 120 is more than is owed, and the money is lowered to 100.
        double received;
    } cases[] = {{0, {30, 20, 50}, 100},
                 {12.5, {12.5, 0, 0}, 12.5},
                 {50, {30, 20, 0}, 50},
                 {70, {30, 20, 20}, 70},
                 {120, {30, 20, 50}, 100}};
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    ASSERT_EQ(receipt.lines.count(), 3);
    for (const auto& [money, lines, received] : cases) {
        // allocate() has to overwrite every line, also those that the money does not reach; a 7
        // left here would be settled in addition.
        receipt.lines.at(2).set("XJS", 7); // left from an earlier try
        receipt.head().set("ZJE", money);
        receipt.allocate();
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(receipt.lines.at(i).number("XJS"), lines[i]) << money;
        EXPECT_EQ(receipt.head().number("ZJE"), received) << money;
        EXPECT_EQ(receipt.settlement.at(0).number("JSJE"), received) << money;
    }
}

TEST_P(Payments, WhatIsForgivenMayBeTypedBeforeTheMoneyIsAllocated) {
    sale("S1", 100);
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    enter(receipt, "ZJE", 55);
    enter(receipt, "TJE", 5);
    // The 5 forgiven are spread along with the 55 received, so 60 of the 100 are settled. Only the
    // 55 go to the account.
    receipt.allocate();
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(balance("YINSYE"), 40);
    EXPECT_EQ(receipt.settlement.at(0).number("JSJE"), 55);
    EXPECT_EQ(receipt.head().number("TJE"), 5);
}

TEST_P(Payments, WhatIsForgivenIsSettledToo) {
    sale("S1", 100);
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    type(receipt, receipt.lines.at(0), "XJS", "60");
    EXPECT_EQ(receipt.head().number("ZJE"), 60);
    // The line says that 60 are settled, and money and discount share them. Typing either one
    // changes the other: 55 leaves 5, and a discount of 8 leaves 52.
    enter(receipt, "ZJE", 55);
    EXPECT_EQ(receipt.head().number("TJE"), 5);
    enter(receipt, "TJE", 8);
    EXPECT_EQ(receipt.head().number("ZJE"), 52);
    ASSERT_EQ(audit(receipt), "");
    // The 60 count here and not the 52 received, as the 8 forgiven are no longer owed either.
    EXPECT_EQ(openOf("XSD_ZB", "S1"), 40);
    EXPECT_EQ(balance("YINSYE"), 40);
    EXPECT_EQ(receipt.head().number("YSE"), 60);
    EXPECT_EQ(receipt.head().text("ZY"), "收款[收款：华康医药]");

    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(receipt.lines.at(0).number("WJS"), 100) << "offered anew";
    ASSERT_EQ(audit(receipt), "") << "as it was";
    EXPECT_EQ(balance("YINSYE"), 40);
    ASSERT_EQ(unaudit(receipt), "");

    // This employee lacks the right to forgive. A discount that was saved by someone who has it
    // may still be audited by him.
    run->becomeEmployee("0101", {}, "'SKD1''SKD2''SKD6''SKD7'", "'01'");
    ASSERT_EQ(audit(receipt), "") << "written down by somebody who may";
    ASSERT_EQ(unaudit(receipt), "");
    begin(receipt);
    type(receipt, receipt.lines.at(0), "XJS", "60");
    // A difference of one cent passes without the right, one of 10 does not.
    enter(receipt, "ZJE", 59.99);
    EXPECT_EQ(refusalOf([&] { receipt.save(SaveMode::Button); }), "") << "a cent is rounding";
    enter(receipt, "ZJE", 50);
    EXPECT_EQ(audit(receipt), "[实收金额]不能小于[收款合计]！") << "he may not forgive anything";
}

TEST_P(Payments, WhatOneCustomerWasForgivenTheNextOneOwes) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
    sale("S1", 100);
    sale("S2", 100);
    // The slip is handed to the other customer after sale() has raised the balance of the first.
    // That is of no matter, as this test reads no balance.
    run->execute("update XSD_ZB set DWBM = '20001' where ID = 'S2'");
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    receipt.allocate();
    enter(receipt, "ZJE", 95);
    ASSERT_EQ(audit(receipt), "");
    ASSERT_EQ(unaudit(receipt), "");
    run->becomeEmployee("0101", {}, "'SKD1''SKD2''SKD6''SKD7'", "'01'", "'SEE_ALL_DJ'");
    receipt.enter("DWBM", "20001", asker);
    receipt.allocate();
    // The 5 forgiven to the first customer must not come along. With them 100 would be spread
    // here, by someone who may not forgive.
    EXPECT_EQ(receipt.settledTotal(), 95);
    type(receipt, receipt.lines.at(0), "XJS", "100");
    enter(receipt, "ZJE", 95);
    EXPECT_EQ(audit(receipt), "[实收金额]不能小于[收款合计]！");
}

TEST_P(Payments, NothingIsSettledTwice) {
    sale("S1", 100);
    sale("S2", -30);
    // Each receipt is filled with 100 and -30 while both slips are open, and both are saved, which
    // reserves nothing. The audit decides who comes first.
    PaymentDocument first(receiptKind), second(receiptKind);
    for (PaymentDocument* receipt : {&first, &second}) {
        begin(*receipt);
        receipt->allocate();
    }
    first.save(SaveMode::Button);
    second.save(SaveMode::Button); // under the next number
    const QString tooMuch = "当前行的[本次收款]大于[未结算金额]！";
    ASSERT_EQ(audit(first), "");
    EXPECT_EQ(audit(second), tooMuch) << "paid meanwhile";
    // The refused audit brings the line up to date from the database, but this must not count as a
    // change by the user.
    EXPECT_EQ(second.lines.at(0).number("EJS"), 100) << "and shown so";
    EXPECT_FALSE(second.isAudited());
    EXPECT_FALSE(second.hasUnsavedChanges()) << "nobody has entered anything";
    second.lines.remove(second.lines.at(0));
    EXPECT_TRUE(second.hasUnsavedChanges());
    // Only the credit note is left. Nothing of its -30 is open any more, so the limit has to hold
    // for negative amounts as well.
    enter(second, "ZJE", -30);
    EXPECT_EQ(audit(second), tooMuch) << "a credit, too";
    EXPECT_EQ(balance("YINSYE"), 0);

    run->execute("delete from XSD_ZB where ID = 'S2'");
    EXPECT_EQ(audit(second), "当前行的单据[S2]已不存在或未审核！");
    // S2 no longer exists, yet this must not block the return of the 100 to S1.
    ASSERT_EQ(unaudit(first), "") << "what is left can be taken back";
    EXPECT_EQ(openOf("XSD_ZB", "S1"), 100);
    type(first, first.lines.at(0), "XJS", "100.01");
    // Here the limit holds on saving already, not only in the audit.
    EXPECT_EQ(refusalOf([&] { first.save(SaveMode::Button); }), tooMuch);
}

TEST_P(Payments, ARefusedAmountLeavesTheOthersOnOffer) {
    PaymentDocument advance(receiptKind), receipt(receiptKind);
    begin(advance, true);
    enter(advance, "ZJE", 500);
    ASSERT_EQ(audit(advance), "");
    for (const char* number : {"S1", "S2", "S3"})
        sale(number, 100);
    begin(receipt);
    type(receipt, receipt.lines.at(1), "XJS", "150");
    EXPECT_EQ(audit(receipt), "当前行的[本次收款]大于[未结算金额]！");
    EXPECT_EQ(receipt.lines.count(), 3);
    type(receipt, receipt.lines.at(1), "XJS", "100");
    EXPECT_EQ(audit(receipt), "");
    // Lines without an amount are dropped, but only when the audit succeeds. After the refusal
    // above they all had to be there for another try.
    EXPECT_EQ(receipt.lines.count(), 1);

    WriteOff writeOff;
    writeOff.startNew();
    writeOff.enter("DWBM", "10002", asker);
    // S2 is settled by now, so the three lines are the advance, S1 and S3, and the 150 are typed
    // for S3.
    type(writeOff, writeOff.lines.at(2), "XJS", "150");
    EXPECT_EQ(audit(writeOff), "当前行的[本次核销金额]大于[未结算金额]！");
    EXPECT_EQ(writeOff.lines.count(), 3);
}

const Worker auditWorker("auditReceipt", [](const QStringList& words) {
    const WorkerRun run(words);
    PaymentDocument receipt(receiptKind);
    // The first two words lead to the database, the third is the number of the receipt.
    receipt.open(words[2]);
    // All workers wait here with their receipt loaded, so each still sees the slips open when the
    // audits start. Waiting before open() would let a late one read what the first had already
    // booked.
    Worker::awaitOthers();
    ScriptedAsker asker;
    return refusalOf([&] { receipt.post(Posting::Audit, asker); });
});

TEST_P(Payments, OneOfSeveralWorkstationsSettlesADocument) {
    sale("S1", 100);
    sale("S2", 50);
    QList<QStringList> stations;
    for (int i = 0; i < 4; ++i) {
        // Four receipts for the same 150, all saved before any is audited.
        PaymentDocument receipt(receiptKind);
        begin(receipt);
        receipt.allocate();
        receipt.save(SaveMode::Button);
        stations << (addressOf(run->set) << receipt.number());
    }
    QStringList results = auditWorker.runTogether(stations);
    // removeAll() counts the empty answers, of which there must be one, and takes them out. What
    // is left are the three refusals.
    EXPECT_EQ(results.removeAll(""), 1) << results.join("\n").toStdString();
    EXPECT_EQ(results, QStringList(3, "当前行的[本次收款]大于[未结算金额]！"));
    // A second success would have brought the balance to -150.
    EXPECT_EQ(balance("YINSYE"), 0);
}

TEST_P(Payments, AnAdvanceIsSettledByThePaymentOfTheOtherSide) {
    PaymentDocument advance(receiptKind);
    begin(advance, true);
    EXPECT_EQ(audit(advance), "还没有填写[实收金额]呢！");
    enter(advance, "ZJE", 80);
    ASSERT_EQ(audit(advance), "");
    EXPECT_EQ(balance("YUSYE"), 80);

    // Money received in advance is paid back with a document of the other kind, which therefore
    // offers the advance of 80 as its only line.
    PaymentDocument back(paymentKind);
    begin(back);
    ASSERT_EQ(back.lines.count(), 1);
    EXPECT_EQ(back.lines.at(0).number("YJS"), 80);
    type(back, back.lines.at(0), "XJS", "30");
    ASSERT_EQ(audit(back), "");
    EXPECT_EQ(balance("YUSYE"), 50);
    EXPECT_EQ(back.head().number("YSE"), 30);
    EXPECT_EQ(unaudit(advance), "该单已有其它相关结算记录，不能取消审核！");
    // The advance can be taken back only after the payment that used it; the other order was
    // refused above.
    ASSERT_EQ(unaudit(back), "");
    ASSERT_EQ(unaudit(advance), "");
    EXPECT_EQ(balance("YUSYE"), 0);
}

TEST_P(Payments, OpeningItemsAreOpenBesideAllOthers) {
    const QString year = QString::number(FormDM->BusinessDate.year());
    sale("OLD", 10, "01", "2020-05-05");
    sale("NEW", 20, "01", year + "-01-01 08:00:00");
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    EXPECT_EQ(receipt.lines.count(), 2);

    // Opening items live in tables of their own. The slips on both sides of the opening day must
    // stay on offer when they appear.
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q1', ?, 'T')", {year + "-01-01"});
    const QString item = "insert into QCWLD_MX (ID, XH, DJID, DWBM, BMBM, KXLX, ZY, YJS, WJS) "
                         "values ('Q1', ?, 'Q1', '10002', ?, ?, ?, ?, ?)";
    run->execute(item, {1, "01", "应收账款", "去年", 40, 40});
    run->execute(item, {2, "02", "预付账款", "", 5, 5});
    // Set by hand to match what is open: 10, 20 and 40 receivable, and 5 paid in advance. The item
    // of 5 belongs to department 02 and stays hidden at first.
    run->execute("update BM_WLDW set YINSYE = 70, YUFYE = 5 where BM = '10002'");
    receipt.loadOpenDocuments();
    ASSERT_EQ(receipt.lines.count(), 3) << "of this department";
    EXPECT_EQ(receipt.lines.at(0).text("DJID"), "OLD");
    EXPECT_EQ(receipt.lines.at(2).text("ZY"), "期初往来余额-应收账款-去年");
    receipt.anyDepartment = true;
    // The switch has no effect on lines that are already there, so they are loaded again. With the
    // money at 0, allocate() then takes everything on offer.
    receipt.loadOpenDocuments();
    receipt.head().set("ZJE", 0);
    receipt.allocate();
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(run->value("select sum(WJS) from QCWLD_MX").toDouble(), 0) << "also of other departments";
    EXPECT_EQ(balance("YINSYE"), 0);
    EXPECT_EQ(balance("YUFYE"), 0);
}

TEST_P(Payments, ACorrectedReceiptKeepsWhatItSettledForOtherDepartments) {
    sale("S1", 100);
    sale("S2", -30, "02");
    PaymentDocument receipt(receiptKind), corrected(receiptKind);
    // Has to be set before begin(), which loads the lines. The second object is left without it on
    // purpose.
    receipt.anyDepartment = true;
    begin(receipt);
    receipt.allocate();
    ASSERT_EQ(audit(receipt), "");
    corrected.open(receipt.number());
    ASSERT_EQ(unaudit(corrected), "");
    EXPECT_FALSE(corrected.hasUnsavedChanges()) << "nobody has entered anything";
    // The line of department 02 must still be there although this object would not offer it.
    // Without its -30 the lines would come to 100 against 70 received, and the 30 would look like
    // a discount.
    ASSERT_EQ(audit(corrected), "");
    EXPECT_EQ(corrected.head().number("ZJE"), 70);
    EXPECT_EQ(corrected.head().number("TJE"), 0) << "a credit note is no discount";
    EXPECT_EQ(openOf("XSD_ZB", "S2"), 0);
}

TEST_P(Payments, NothingIsGivenBackToAnOpeningDocumentThatIsNotAudited) {
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q1', ?, 'T')", {FormDM->BusinessDate});
    run->execute("insert into QCWLD_MX (ID, XH, DJID, DWBM, BMBM, KXLX, YJS, WJS) "
                 "values ('Q1', 1, 'Q1', '10002', '01', '应收账款', 50, 50)");
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    enter(receipt, "ZJE", 20);
    receipt.allocate();
    ASSERT_EQ(audit(receipt), "");
    // The opening document still exists but is not audited, so the 20 cannot go back to it. If the
    // item itself is gone there is nothing to give back to, and the receipt may be taken back all
    // the same.
    run->execute("update QCWLD_ZB set SH = 'F'");
    EXPECT_EQ(unaudit(receipt), "当前行的单据[Q1]已不存在或未审核！");
    run->execute("delete from QCWLD_MX");
    EXPECT_EQ(unaudit(receipt), "") << "what is gone is passed over";
}

TEST_P(Payments, NoMoreIsGivenBackThanWasSettled) {
    sale("S1", 240);
    PaymentDocument receipt(receiptKind), back(receiptKind);
    begin(receipt);
    type(receipt, receipt.lines.at(0), "XJS", "50");
    ASSERT_EQ(audit(receipt), "");
    begin(back);
    // A negative receipt returns what was settled before, here 50 at most. This is checked against
    // the database during the audit, so it fails again once the first receipt has been taken back.
    type(back, back.lines.at(0), "XJS", "-50.01");
    EXPECT_EQ(audit(back), "当前行退回的[本次收款]大于[已结算金额]！");
    type(back, back.lines.at(0), "XJS", "-50");
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(audit(back), "当前行退回的[本次收款]大于[已结算金额]！") << "not any more";
    ASSERT_EQ(audit(receipt), "");
    ASSERT_EQ(audit(back), "");
    const QString usedSince = "当前行的单据[S1]后来又有相关记录，请先取消它们！";
    // With both audited, 50 less 50 leaves nothing settled. Taking back the first receipt would
    // return 50 that are no longer there.
    EXPECT_EQ(unaudit(receipt), usedSince);
    PaymentDocument rest(receiptKind);
    begin(rest);
    rest.allocate();
    ASSERT_EQ(audit(rest), "");
    // The 240 are now settled in full by the last receipt. Undoing the return would settle another
    // 50 on top of them.
    EXPECT_EQ(unaudit(back), usedSince) << "290 would be settled of 240";
    EXPECT_EQ(balance("YINSYE"), 0);
}

TEST_P(Payments, NoMoreIsWrittenDownThanIsSettled) {
    PaymentDocument receipt(receiptKind);
    begin(receipt);
    // No slip is open, so the lines come to 0 and there is nothing that the 10 could be taken
    // from.
    enter(receipt, "TJE", 10);
    EXPECT_EQ(audit(receipt), "[调减]不能大于[收款合计]！");
}

} // namespace
