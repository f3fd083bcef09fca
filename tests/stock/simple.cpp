/*
 * Takes losses, overages and loans from entry through audit and back, and compares the stock rows
 * after each step. Entering a quantity spreads it over batches as new lines, auditing posts the
 * lines to the stock, and taking the audit back restores the rows. The fixture gives the tests two
 * batches of A1, of which B1 expires first, and the numbers expected below start from them. At the
 * end several workers post the same or competing documents at once, to show that no document
 * counts twice and no quantity gets lost.
 */
#include "stock/simplestock.h"
#include "tests/support/documents/documenttest.h"

namespace {

struct SimpleStock : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base class only returns from its own SetUp, so it has to be looked for
        // here before the database is used.
        if (IsSkipped())
            return;
        // B1 is 4 worth 10, B2 is 10 worth 30.
        addStock("A1", "B1", 4, 2.5, FormDM->BusinessDate.addDays(40));
        addStock("A1", "B2", 10, 3, FormDM->BusinessDate.addDays(90));
    }
    // Everything on hand is available, and the value is quantity times cost. Without an expiry an
    // invalid QDate is passed.
    void addStock(const QString& drug, const QString& batch, double quantity, double cost,
                  const QDate& expiry = {}) {
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '默认仓库', ?, ?, ?, ?, ?, ?, 730, ?)",
            {drug, batch, quantity, quantity, quantity * cost, cost, expiry});
    }
    void open(SimpleStockDocument& document) {
        document.startNew();
        // The partner comes before the storehouse, because entering one can change the department
        // and with it the storehouse. Setting the head's field alone isn't enough: fieldChanged()
        // has what depends on it follow, such as the storehouse's name.
        if (document.is.isLoan())
            document.enterPartner("10002", false, asker);
        document.head().set("CKBM", "0101");
        document.fieldChanged("CKBM");
    }
};
INSTANTIATE_ON_BOTH(SimpleStock);

TEST_P(SimpleStock, ALossTakesTheEarliestExpiryFirst) {
    SimpleStockDocument loss(lossKind);
    open(loss);
    EXPECT_EQ(loss.head().text("CKMC"), "默认仓库") << "the only storehouse";
    loss.enterScan("6901", asker);
    EXPECT_EQ(loss.lines.current().text("SCPH"), "B1");
    EXPECT_EQ(loss.lines.current().number("DJ"), 2.5);
    type(loss, loss.lines.at(0), "BSYY", "破损");
    // Makes the quantity 7. B1 has 4 of them, the other 3 come from B2 in a new line that takes
    // over the reason. 4 at 2.5 and 3 at 3 make the total of 19.
    loss.enterScan("+7", asker);
    ASSERT_EQ(loss.lines.count(), 2);
    EXPECT_EQ(loss.lines.at(0).number("SL"), 4);
    EXPECT_EQ(loss.lines.at(1).text("SCPH"), "B2");
    EXPECT_EQ(loss.lines.at(1).number("JE"), 9);
    EXPECT_EQ(loss.lines.at(1).text("BSYY"), "破损");
    EXPECT_EQ(loss.head().number("ZJE"), 19);
    type(loss, loss.lines.at(1), "SL", "8");
    EXPECT_EQ(loss.lines.count(), 2) << "the line's own batch has enough";

    ASSERT_EQ(audit(loss), "");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 0);
    EXPECT_EQ(stock("A1", "B1").number("CBJJ"), 2.5) << "an empty row keeps its last cost";
    // The line was raised to 8 after the split, so 24 of B2's 30 has left.
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 6);
    ASSERT_EQ(unaudit(loss), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 10);
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 10);
    loss.startNew();
    EXPECT_EQ(loss.lines.current().text("BSYY"), "破损") << "mostly it is the same reason again";
}

TEST_P(SimpleStock, AnotherStorehouseLosesTheChosenBatchWhereItHasSome) {
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0101', '常温库', '01', 'T'), "
                 "('0102', '冷库', '01', 'T') on conflict do nothing");
    // Moves the ten of B2 before another five of it are added to 0101; the other way round both
    // rows would move. B3 is added to 0101 and then moved, so 0102 ends up with B2 and B3.
    run->execute("update KC_KCDTB set CKBM = '0102' where SCPH = 'B2'");
    addStock("A1", "B2", 5, 3, FormDM->BusinessDate.addDays(90));
    addStock("A1", "B3", 5, 3, FormDM->BusinessDate.addDays(20));
    run->execute("update KC_KCDTB set CKBM = '0102' where SCPH = 'B3'");
    // B2 lies in both storehouses and stays chosen. B1 is missing in 0102, so the line falls back
    // to what expires first there, which is B3 with 20 days.
    for (const auto& [chosen, lost] : {std::pair("B2", "B2"), {"B1", "B3"}}) {
        SimpleStockDocument loss(lossKind);
        open(loss);
        loss.enterScan("6901", asker);
        type(loss, loss.lines.at(0), "SCPH", chosen);
        loss.enter("CKBM", "0102", asker);
        EXPECT_EQ(loss.lines.at(0).text("SCPH"), lost);
    }
}

TEST_P(SimpleStock, MoreThanThereIsNeedsABatch) {
    SimpleStockDocument loss(lossKind);
    open(loss);
    loss.enterScan("6901", asker);
    // 4 of B1 and 10 of B2 leave 1 uncovered. It gets a line without a batch, which is priced but
    // can't be audited until a batch is named that the stock knows.
    loss.enterScan("+15", asker);
    ASSERT_EQ(loss.lines.count(), 3);
    EXPECT_EQ(loss.lines.at(2).number("SL"), 1);
    EXPECT_EQ(loss.lines.at(2).number("DJ"), 8) << "the purchase price";
    EXPECT_EQ(audit(loss), "[阿莫西林胶囊]的库存不够，还缺1盒！");
    type(loss, loss.lines.at(2), "SCPH", "B9");
    EXPECT_EQ(audit(loss), "[阿莫西林胶囊]的批号[B9]没有库存，或库存中没有它的有效期！");
    type(loss, loss.lines.at(2), "SCPH", "B2");
    type(loss, loss.lines.at(2), "YXQZ", "2027-01-01");
    EXPECT_EQ(audit(loss), "审核通过后，当前行药品的可用库存数量(9)将为负数！")
        << "posted from the last line: one of B2 is gone when its ten are asked for";
    // The refusal came from the line with ten of B2, and the document makes it the current one.
    // The single piece posted before it was rolled back, hence the full 10 in stock.
    EXPECT_EQ(loss.lines.current().number("SL"), 10) << "the user sees which line is meant";
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 10);
    EXPECT_THROW(loss.enterScan("6902", asker), Failure) << "nothing of it in stock";
}

TEST_P(SimpleStock, AnotherDrugTakesThePlaceOfAllThatWasTyped) {
    addStock("A2", "C1", 9, 1);
    SimpleStockDocument loss(lossKind);
    open(loss);
    loss.enterDrug("A1", DrugEntry::Scanned, asker);
    // 4 of B1 and 6 of B2: both lines come from one entry, so typing another drug has to replace
    // both and not just the current one.
    type(loss, loss.lines.at(0), "SL", "10");
    ASSERT_EQ(loss.lines.count(), 2);
    loss.enterDrug("A2", DrugEntry::Typed, asker);
    EXPECT_EQ(loss.lines.count(), 1);
    EXPECT_EQ(loss.lines.at(0).text("YPBM"), "A2");
}

TEST_P(SimpleStock, ExpiredBatchesAreListedWhole) {
    // A batch is still good on its expiry date, so TODAY isn't listed, and neither is one without
    // a date.
    addStock("A2", "OLD", 3, 0, FormDM->BusinessDate.addDays(-1));
    addStock("A2", "TODAY", 3, 1, FormDM->BusinessDate);
    addStock("A2", "NONE", 3, 1);
    SimpleStockDocument loss(lossKind);
    open(loss);
    ScriptedAsker listener;
    for (int i = 0; i < 2; ++i) {
        loss.addExpiredBatches(listener);
        // The first run has nothing to tell. The second adds no line and says so once.
        EXPECT_EQ(listener.heard.size(), i);
    }
    ASSERT_EQ(loss.lines.count(), 1) << "the second time finds nothing more";
    EXPECT_EQ(loss.lines.at(0).text("SCPH"), "OLD");
    EXPECT_EQ(loss.lines.at(0).text("BSYY"), "过期");
    EXPECT_EQ(loss.lines.at(0).number("JE"), 0) << "it came free of charge";
}

TEST_P(SimpleStock, NothingGoodIsWrittenOffInPlaceOfWhatHasExpired) {
    addStock("A2", "OLD", 3, 1, FormDM->BusinessDate.addDays(-1));
    addStock("A2", "GOOD", 9, 1, FormDM->BusinessDate.addDays(90));
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0102', 'A2', 'GOOD', 9, 9, 9, 1)");
    SimpleStockDocument loss(lossKind);
    open(loss);
    loss.addExpiredBatches(asker);
    // One more than OLD has. An ordinary line would take the fourth from GOOD, but this one was
    // listed as expired, so it stays whole and the audit refuses it.
    type(loss, loss.lines.at(0), "SL", "4");
    ASSERT_EQ(loss.lines.count(), 1);
    EXPECT_EQ(audit(loss), "审核通过后，当前行药品的可用库存数量(3)将为负数！");
    // The new storehouse has only GOOD. The line keeps OLD and fails at the audit, where falling
    // back to another batch would write off good stock.
    loss.enter("CKBM", "0102", asker);
    EXPECT_EQ(loss.lines.at(0).text("SCPH"), "OLD");
    EXPECT_NE(audit(loss), "") << "it lies in the other storehouse";

    run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('02', '0201', 'A2', 'GOOD', 9, 9, 9, 1)");
    loss.startNew();
    // The document stood at 0102 before, and OLD lies in 0101, so the storehouse is set before the
    // batches are collected.
    loss.enter("CKBM", "0101", asker);
    loss.addExpiredBatches(asker);
    loss.enter("BMBM", "02", asker);
    // In another department the line can't keep its batch either. It is emptied and not filled
    // with that department's GOOD.
    EXPECT_TRUE(loss.lines.at(0).isEmpty("YPBM"));
}

TEST_P(SimpleStock, OnlyWhatIsntThereYetCostsThePurchasePrice) {
    addStock("A2", "FREE", 3, 0);
    FormDM->AllowNegativeStock = true;
    SimpleStockDocument loss(lossKind);
    open(loss);
    loss.enterScan("6902", asker);
    // The copy still refers to the document's line, so it shows what the calls below change.
    const Row line = loss.lines.current();
    EXPECT_EQ(line.number("DJ"), 0);
    type(loss, line, "SCPH", "NEXT");
    // NEXT has no row in stock, so the purchase price of 5 stands in. FREE has one, and its cost
    // of 0 is a real cost, not a missing one.
    EXPECT_EQ(line.number("DJ"), 5);
    type(loss, line, "SCPH", "FREE");
    EXPECT_EQ(line.number("DJ"), 0);
}

TEST_P(SimpleStock, AnOverageBringsItsBatchAlong) {
    SimpleStockDocument found(overageKind);
    open(found);
    found.enterScan("6902", asker);
    const Row line = found.lines.current();
    // A2 has no stock at all, which stops a loss but not an overage; its price is the purchase
    // price.
    EXPECT_EQ(line.number("DJ"), 5);
    type(found, line, "SCPH", "NEW");
    type(found, line, "SL", "3");
    type(found, line, "HWBH", "A-1");
    found.enterScan("6901", asker);
    type(found, found.lines.current(), "SCPH", "B1");
    EXPECT_EQ(found.lines.current().number("DJ"), 2.5) << "a known batch has its cost";
    ASSERT_EQ(audit(found), "");
    EXPECT_EQ(stock("A2", "NEW").number("KCJE"), 15);
    // The batch is new to the stock, so its row gets the place from the line and the business date
    // as its arrival. 3 at 5 make the value of 15.
    EXPECT_EQ(stock("A2", "NEW").text("HWBH"), "A-1");
    EXPECT_EQ(stock("A2", "NEW").date("RKRQ"), FormDM->BusinessDate);
    ASSERT_EQ(unaudit(found), "");
    EXPECT_EQ(stock("A2", "NEW").number("KYSL"), 0);
}

TEST_P(SimpleStock, WhatWasTypedForFoundGoodsStaysInAnotherStorehouse) {
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0102', 'A1', 'B1', 1, 1, 6, 6)");
    // The quantity is 1, so price and amount are the same number. Where nothing was typed, the
    // line takes the cost of 6 that B1 has in 0102. A typed price or amount of 1.5 stays, whether
    // the other storehouse knows the batch or not.
    for (const auto& [field, batch, amount] :
         {std::tuple("", "B1", 6.0), {"DJ", "B1", 1.5}, {"JE", "B1", 1.5}, {"DJ", "NEW", 1.5}}) {
        SimpleStockDocument found(overageKind);
        open(found);
        found.enterScan("6901", asker);
        type(found, found.lines.at(0), "SCPH", batch);
        type(found, found.lines.at(0), "YXQZ", "2030-01-01");
        // An empty field name means that no price is typed.
        if (*field)
            type(found, found.lines.at(0), field, "1.5");
        ASSERT_EQ(audit(found) + unaudit(found), "");
        found.enter("CKBM", "0102", asker);
        EXPECT_EQ(found.lines.at(0).number("JE"), amount) << field << batch;
    }
    // The same holds for borrowed goods, whose typed price must not give way to the 6 either.
    SimpleStockDocument borrowed(otherInKind);
    open(borrowed);
    borrowed.enterScan("6901", asker);
    type(borrowed, borrowed.lines.at(0), "SCPH", "B1");
    type(borrowed, borrowed.lines.at(0), "DJ", "1.5");
    borrowed.enter("CKBM", "0102", asker);
    EXPECT_EQ(borrowed.lines.at(0).number("DJ"), 1.5);
}

TEST_P(SimpleStock, ThePartnerDecidesWhoLendsAndWhere) {
    run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
    run->execute("insert into BM_YG (BM, ID, MC, BMBM) values ('0201', '0201', '小王', '02')");
    // The partner is out of use itself and can still be chosen below.
    run->execute("update BM_WLDW set LLBM = '02', LLR = '0201', QY_FLAG = 'F' where BM = '10002'");
    SimpleStockDocument loan(otherOutKind);
    loan.startNew();
    // Until the partner is known there is no department; the partner brings it along with the
    // employee and the storehouse.
    EXPECT_TRUE(loan.head().isEmpty("BMBM"));
    ASSERT_TRUE(loan.enterPartner("hky", true, asker));
    EXPECT_EQ(loan.head().text("BMMC"), "分店");
    EXPECT_EQ(loan.head().text("JBRMC"), "小王");
    EXPECT_EQ(loan.head().text("CKBM"), "0201") << "a department without storehouses has one of its own";
    EXPECT_THROW(loan.enterPartner("0571", true, asker), CheckFailure) << "phone numbers don't count here";
    // A failed entry also clears the partner chosen before, and department and employee go back to
    // the user's own, so nothing of 10002 stays behind.
    EXPECT_TRUE(loan.head().isEmpty("DWBM"));
    EXPECT_EQ(loan.head().text("BMBM"), FormDM->UserDeptCode);
    EXPECT_EQ(loan.head().text("JBRBM"), FormDM->UserCode);

    run->execute("update BM_YG set QY_FLAG = 'F' where BM = '0201'");
    ASSERT_TRUE(loan.enterPartner("hky", true, asker));
    // Department and employee are looked at one by one: the partner's department still counts,
    // only the employee is replaced by the user.
    EXPECT_EQ(loan.head().text("BMBM") + loan.head().text("JBRBM"), "02" + FormDM->UserCode) << "he has left";
    run->execute("update BM_BM set QY_FLAG = 'F' where BM = '02'");
    ASSERT_TRUE(loan.enterPartner("hky", true, asker));
    EXPECT_EQ(loan.head().text("BMBM"), FormDM->UserDeptCode) << "it was closed";

    loan.head().set("LX", "1");
    loan.fieldChanged("LX");
    loan.startNew();
    EXPECT_EQ(loan.head().text("LX"), "1") << "as the last one";
}

TEST_P(SimpleStock, LoansMoveOnlyWhatIsAvailable) {
    // Starts both counters at 3, so a return of 3 brings its own to 0 and a new loan brings it to
    // 6.
    run->execute("update KC_KCDTB set JCSL = 3, JRSL = 3 where SCPH = 'B2'"); // what can come and go back
    run->execute("update BM_YP set QY_FLAG = 'F' where BM = 'A1'"); // it does so though nobody buys more
    struct Case {
        const SimpleStockKind& kind;
        const char* type;
        double available, lent, borrowed;
    };
    // LX 0 starts a loan and 1 ends one. Borrowing raises what is available and borrowed, getting
    // lent goods back raises what is available and lowers what is lent; the outgoing kind mirrors
    // both. So lending 3 gives 10 - 3 available and 3 + 3 lent.
    for (const Case& c : std::initializer_list<Case>{{otherInKind, "0", 3, 3, 6},
                                                     {otherInKind, "1", 3, 0, 3},
                                                     {otherOutKind, "0", -3, 6, 3},
                                                     {otherOutKind, "1", -3, 3, 0}}) {
        SimpleStockDocument loan(c.kind);
        open(loan);
        loan.head().set("LX", c.type);
        loan.enterScan("6901", asker);
        // B1 expires first and would otherwise be the one to leave, while the counters were set
        // for B2.
        type(loan, loan.lines.current(), "SCPH", "B2");
        type(loan, loan.lines.current(), "YXQZ", "2027-06-01");
        loan.enterScan("+3", asker);
        ASSERT_EQ(audit(loan), "") << c.kind.code.toStdString() << c.type;
        const RowView row = stock("A1", "B2");
        EXPECT_EQ(row.number("KYSL"), 10 + c.available);
        EXPECT_EQ(row.number("JCSL"), c.lent);
        EXPECT_EQ(row.number("JRSL"), c.borrowed);
        EXPECT_EQ(row.number("KCSL"), 10) << "what is on hand stays";
        EXPECT_EQ(row.number("KCJE"), 30);
        EXPECT_TRUE(loan.head().text("ZY").contains(c.kind.types[QString(c.type).toInt()]));
        ASSERT_EQ(unaudit(loan), "");
        EXPECT_EQ(stock("A1", "B2").number("KYSL"), 10);
        // Taking it back restores both counters to 3.
        EXPECT_EQ(stock("A1", "B2").number("JCSL") + stock("A1", "B2").number("JRSL"), 6);
    }
}

TEST_P(SimpleStock, BorrowedGoodsGoBackThoughTheirDrugAndStorehouseAreOutOfUse) {
    // Nothing on hand is owned any more; what is available is borrowed.
    run->execute("update KC_KCDTB set KCSL = 0, KCJE = 0, JRSL = KYSL");
    run->execute("update BM_YP set QY_FLAG = 'F' where BM = 'A1'");
    // Comes before the insert, so that 0102 is the only storehouse in use. The document must
    // nevertheless keep 0101, where the borrowed goods lie.
    run->execute("update BM_CK set QY_FLAG = 'F'");
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '新库', '01', 'T')");
    SimpleStockDocument loan(otherOutKind);
    open(loan);
    EXPECT_EQ(loan.head().text("CKBM"), "0101");
    loan.enter("LX", "1", asker);
    loan.enterScan("6901", asker);
    EXPECT_EQ(audit(loan), "");
}

TEST_P(SimpleStock, WhatMayNotBeSoldIsntLentButGoesBack) {
    const QDate yesterday = FormDM->BusinessDate.addDays(-1);
    for (const auto& [state, refusal] :
         {std::pair(QString("ZT = 1"), "当前行的药品已经停售！"),
          {"ZT = 0, YXQZ = '" + yesterday.toString(Qt::ISODate) + "'", "当前行的药品已过期！"}}) {
        // The rows last over both rounds, so the second state sets ZT back to 0; otherwise the
        // refusal for stopped goods could come instead of the one for expired goods. One piece is
        // marked as borrowed for the return at the end.
        run->execute("update KC_KCDTB set JRSL = 1, " + state + " where SCPH = 'B1'");
        SimpleStockDocument loan(otherOutKind);
        open(loan);
        loan.enterScan("6901", asker);
        // B1 would come first by its expiry, but it may not leave, so the scan passes over it.
        // Typed by hand it is accepted and refused only at the audit.
        EXPECT_EQ(loan.lines.at(0).text("SCPH"), "B2");
        type(loan, loan.lines.at(0), "SCPH", "B1");
        EXPECT_EQ(audit(loan), refusal);
        loan.enter("LX", "1", asker);
        EXPECT_EQ(audit(loan), "") << "it was borrowed";
        ASSERT_EQ(unaudit(loan), "");
    }
}

TEST_P(SimpleStock, MoreThanWasBorrowedDoesntGoBack) {
    run->execute("update KC_KCDTB set JRSL = 3 where SCPH = 'B2'");
    SimpleStockDocument loan(otherOutKind);
    open(loan);
    loan.enter("LX", "1", asker);
    loan.enterScan("6901", asker);
    type(loan, loan.lines.at(0), "SL", "5");
    ASSERT_EQ(loan.lines.count(), 2);
    // The quantity is spread over two lines, yet the refusal compares the whole 5 with the 3
    // borrowed.
    EXPECT_EQ(audit(loan), "当前行药品的归还数量(5)大于未归还的借入数量(3)！");
}

// --- several workstations

// Opens the documents and waits for the others before it audits ("1") or unaudits ("0") them.
const Worker postWorker("post", [](const QStringList& words) {
    const WorkerRun run(words);
    ScriptedAsker asker;
    std::vector<std::unique_ptr<SimpleStockDocument>> documents;
    for (const QString& number : words.mid(3)) {
        documents.push_back(std::make_unique<SimpleStockDocument>(lossKind));
        documents.back()->open(number);
    }
    // All documents are open by now, so the workers start from the same state and really compete.
    Worker::awaitOthers();
    QStringList results;
    for (const auto& document : documents) {
        try {
            document->post(Posting(words[2].toInt()), asker);
            results << "done";
        } catch (const Failure& failure) {
            results << failure.text();
        }
    }
    return results.join("\n");
});

TEST_P(SimpleStock, OneOfSeveralWorkstationsPostsADocument) {
    SimpleStockDocument loss(lossKind);
    open(loss);
    loss.enterScan("6901", asker);
    loss.enterScan("+7", asker);
    loss.save(SaveMode::Button);
    for (const char* posting : {"1", "0", "1"}) {
        // Four workers get the same words. One of them wins; the others hold a document that has
        // changed since they opened it and are told to open it again.
        QStringList told =
            postWorker.runTogether(QList<QStringList>(4, addressOf(run->set) << posting << loss.number()));
        EXPECT_EQ(told.removeAll("done"), 1);
        for (const QString& refusal : std::as_const(told))
            EXPECT_TRUE(refusal.contains("请重新打开")) << refusal.toStdString();
        // 4 of B1 and 3 of B2 are posted once, however many tried: B2 goes to 7 worth 21 and back
        // to 10 worth 30. The third round shows that a document taken back can be audited again.
        const bool audited = *posting == '1';
        EXPECT_EQ(stock("A1", "B1").number("KCSL"), audited ? 0 : 4);
        EXPECT_EQ(stock("A1", "B1").number("KCJE"), audited ? 0 : 10);
        EXPECT_EQ(stock("A1", "B2").number("KYSL"), audited ? 7 : 10);
        EXPECT_EQ(stock("A1", "B2").number("KCJE"), audited ? 21 : 30);
    }
}

TEST_P(SimpleStock, NoQuantityIsLostBetweenWorkstations) {
    QList<QStringList> stations;
    for (int station = 0; station < 4; ++station) {
        stations << (addressOf(run->set) << "1");
        for (int i = 0; i < 10; ++i) {
            SimpleStockDocument loss(lossKind);
            open(loss);
            loss.enterScan("6901", asker);
            loss.enterScan("6901", asker);
            // Whoever locked them line by line would wait in a circle.
            type(loss, loss.lines.at(i % 2), "SCPH", "B2");
            loss.save(SaveMode::Button);
            stations.last() << loss.number();
        }
    }
    // Set after the drafts were saved: 40 documents want one of each batch, and there are 25.
    run->execute("update KC_KCDTB set KCSL = 25, KYSL = 25, KCJE = 100");
    // A worker returns its ten results as one text, so they are joined and split again to count
    // single documents.
    const QStringList results = postWorker.runTogether(stations).join("\n").split("\n");
    EXPECT_EQ(results.count("done"), 25);
    EXPECT_EQ(results.count("审核通过后，当前行药品的可用库存数量(0)将为负数！"), 15);
    // Both batches end at exactly 0. A refused document that kept one of its two lines would show
    // here as a difference.
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 0);
    EXPECT_EQ(stock("A1", "B2").number("KCSL"), 0);
    EXPECT_EQ(run->value("select count(*) from BSD_ZB where SH = 'T'").toInt(), 25);
}

} // namespace
