/*
 * Puts an UnreliableLine between the till and its PostgreSQL server and breaks it at chosen
 * moments: between steps, at each statement of a step, or at a commit that either reached the
 * server or didn't. What the program does goes over that line through FormDM->MainConnection,
 * while stored() looks at the tables over a connection of its own. The tests mostly follow one
 * pattern: break, see what the user is told, mend, go on, and count that the work was done exactly
 * once. Where the answer to a commit is lost, the program must say it doesn't know, and find out
 * later.
 */
#include "core/data/hooks.h"
#include "core/net/addresslookup.h"
#include "core/rules/accountsets.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "counter/checkout.h"
#include "counter/counterreturnform.h"
#include "counter/countersaleform.h"
#include "counter/shift.h"
#include "masterdata/records/masterrecords.h"
#include "members/list/members.h"
#include "sales/salepayment.h"
#include "settlement/paymentdocument.h"
#include "standins/net/server.h"
#include "tests/faults/unreliableline.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/pickers.h"
#include "tests/support/refusal.h"

#include <QDialogButtonBox>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPushButton>

namespace {

// A till whose server goes away and comes back.
struct LostServer : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        if (IsSkipped())
            return;
        // Ten pieces of M1, the drug behind barcode 6903. The figures for KYSL in the tests are
        // counted from here.
        run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', '中心仓', 'M1', '', 10, 10, 10, 1)");
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        qputenv("PGSSLMODE", "disable"); // the line must understand what goes over it
        ServerAddress address = run->set.server();
        // Only the address changes: the database is the same, but the connection now passes
        // through the line. From here on run->execute and run->value pass through it too, and fail
        // when it is broken.
        address.host = "127.0.0.1";
        address.port = line.port();
        FormDM->MainConnection = Database::openServer(address);
        // Answers the payment dialog as a cashier would, with 100 in cash. Tests that open other
        // dialogs replace this hook.
        dialogHook = [](QDialog& dialog) {
            QTest::keyClicks(dialog.findChild<DataGrid*>(), "100");
            dialog.findChild<QPushButton*>("btOK")->click();
        };
        open(new TFormXS_XSD_POS(nullptr));
    }
    void TearDown() override {
        dialogHook = nullptr;
        // A skipped test has no window and never switched the connection.
        if (form)
            FormDM->MainConnection = run->set.connect(); // the line goes first
        qunsetenv("PGSSLMODE");
        DocumentWindowTest::TearDown();
    }
    // Pays and posts, then gives the focus back to the barcode field, where the dialog has taken
    // it away; the next enter() types there.
    void finish() {
        press(Qt::Key_F12);
        QApplication::setActiveWindow(form);
        form->findChild<QLineEdit*>("Edit_Codebar")->setFocus();
    }
    // The first drug on the screen, or nothing when the sale is empty. This tells whether the
    // document on display has survived.
    QString shown() {
        return form->document().lines.count() ? form->document().lines.at(0).text("YPBM") : QString();
    }
    // Connects directly for each call, so it works while the line is broken and sees only what has
    // been committed.
    int stored(const QString& sql) { return run->set.connect()->value(sql).toInt(); }
    // The window isn't deleted by being closed, since form still points to it.
    void open(CounterForm* window) {
        window->setAttribute(Qt::WA_DeleteOnClose, false);
        show(form = window);
        form->begin({});
    }
    // Once as usual, then with the line breaking at each statement of the step in turn, until the user has
    // read about it.
    void atEachStatement(const std::function<void()>& begin, const std::function<void()>& step,
                         const std::function<void(bool isBroken)>& check) {
        // These are static because the pulse below captures nothing. The pointer is set on each
        // call, as each test has a line of its own.
        static int left;
        static UnreliableLine* breaking;
        breaking = &line;
        // Puts the old pulse back however this function is left, or later tests would go on
        // breaking a line that no longer exists.
        const QScopeGuard reset([before = databasePulse] { databasePulse = before; });
        int statements = 0;
        // The first pass, with 0, breaks nothing and only counts, which sets the limit of the
        // loop. If the step takes three statements, passes 1 to 3 follow, each breaking at another
        // one.
        for (int broken = 0; broken <= statements; ++broken) {
            SCOPED_TRACE(QString("broken at statement %1").arg(broken).toStdString());
            begin();
            // The line comes back the moment the user is told, so whatever the program does after
            // the message finds a server again. The hook that was there before still records the
            // text.
            messageBoxHook = [this, told = messageBoxHook](const QString& text, auto buttons) {
                line.mend();
                return told(text, buttons);
            };
            // Counting down from INT_MAX never arrives at 0, so the first pass runs undisturbed
            // and the difference is the number of statements.
            left = broken ? broken : INT_MAX;
            databasePulse = [] {
                // True once only: after 0 the count goes on below zero, so the line stays mended
                // for the rest of the step.
                if (--left == 0)
                    breaking->breakNow();
            };
            step();
            // Switched off before check(), whose own statements must neither be counted nor break.
            databasePulse = nullptr;
            line.mend();
            if (!broken)
                statements = INT_MAX - left;
            // Reading a message takes it away. Emptying the list lets check() look for messages of
            // its own.
            while (!lastSaid().isEmpty())
                ;
            check(broken);
        }
        // A step that never asked the database would pass without having tested a thing.
        EXPECT_GT(statements, 0);
    }

    UnreliableLine line;
    CounterForm* form = nullptr;
};
// Only Postgres has a server that can be lost on the way. One engine needs just one fixed name.
INSTANTIATE_TEST_SUITE_P(, LostServer, testing::Values(Database::Engine::Postgres),
                         [](const auto&) { return "Postgres"; });

TEST_P(LostServer, BetweenTwoScansTheSaleStays) {
    enter("6903");
    line.breakNow();
    // This scan is lost, but the drug scanned before stays. With the scan after mending two pieces
    // are sold, and 10 becomes 8.
    enter("6903");
    EXPECT_TRUE(lastSaid().contains("数据库")) << "the cashier is told";
    EXPECT_EQ(shown(), "M1");
    line.mend();
    enter("6903");
    finish();
    EXPECT_EQ(stored("select count(*) from XSD_ZB where SH = 'T'"), 1);
    EXPECT_EQ(stored("select KYSL from KC_KCDTB where YPBM = 'M1'"), 8);
}

TEST_P(LostServer, BetweenTwoSalesTheNextOneBeginsOnceItIsBack) {
    // Two ways out after a sale couldn't begin: simply scanning, where the scan has to begin it,
    // or pressing the button first.
    for (const bool byButton : {false, true}) {
        line.breakNow();
        form->begin({});
        EXPECT_TRUE(lastSaid().contains("数据库"));
        line.mend();
        if (byButton)
            form->findChild<QPushButton*>("btLD")->click();
        enter("6903");
        EXPECT_EQ(shown(), "M1") << byButton;
    }
}

// But for its number and time.
QString contentOf(const Document& document) {
    // Compares documents by header and lines together. The two columns left out differ for each
    // new document, even if the same was entered.
    QString content;
    for (const Dataset* rows : {&document.header, &document.lines})
        for (int i = 0; i < rows->count(); ++i)
            for (const Column& column : rows->columns())
                if (column.name != "ID" && column.name != "RQ")
                    content += column.name + "=" + rows->at(i).text(column.name) + " ";
    return content;
}

TEST_P(LostServer, AStepIsDoneWhollyOrNotAtAll) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, SYZK) values ('30001', '张三', 3, 90)");
    run->execute("insert into BM_BM (BM, MC, FL, QY_FLAG) values ('02', '二店', '*', 'T')");
    const auto begin = [this] {
        open(new TFormXS_XSD_POS(nullptr));
        enter("6903");
        enter("6904");
    };
    const auto entering = [this](const QString& field, const QString& text) {
        // Copies its texts, because the step runs long after entering() has returned.
        return [=, this] { form->findChild<FieldForm*>()->entryRule(form->document().head(), field, text); };
    };
    for (const auto& [name, step] :
         {std::pair<const char*, std::function<void()>>("scan", [] { enter("6903"); }),
          {"customer", entering("DWBM", "30001")},
          {"department", entering("BMBM", "02")}}) {
        SCOPED_TRACE(name);
        // The pass without a break sets done, and the later ones are measured against it.
        QString before, done;
        atEachStatement(
            [&] {
                begin();
                before = contentOf(form->document());
            },
            step,
            [&](bool isBroken) {
                if (!isBroken)
                    done = contentOf(form->document());
                else if (contentOf(form->document()) != done) {
                    EXPECT_EQ(contentOf(form->document()), before);
                    step();
                }
                EXPECT_EQ(contentOf(form->document()), done);
            });
        EXPECT_NE(done, before);
    }
}

TEST_P(LostServer, WhereverItLeavesACustomerTheNextOneIsServed) {
    const auto begin = [this] {
        // Each pass sells two pieces, so the stock is put back to 10 for the next one.
        run->execute("update KC_KCDTB set KCSL = 10, KYSL = 10");
        open(new TFormXS_XSD_POS(nullptr));
        enter("6903");
    };
    atEachStatement(
        begin, [this] { finish(); },
        [this](bool) {
            QApplication::setActiveWindow(form);
            // Two outcomes are allowed. If the sale was posted, this scan opens another: one piece
            // and one piece. If it is still there, the scan joins it: two pieces at once. Either
            // way 10 becomes 8, and no message may be left.
            enter("6903");
            const QString number = form->document().number();
            finish();
            EXPECT_EQ(lastSaid(), "");
            EXPECT_EQ(run->value("select SH from XSD_ZB where ID = ?", {number}), "T");
            EXPECT_EQ(stored("select KYSL from KC_KCDTB where YPBM = 'M1'"), 8);
        });
}

TEST_P(LostServer, AReturnWhoseSaleCameHalfwayIsCopiedAgain) {
    // Kept because the passes put other hooks in its place; begin() needs this one again to pay
    // for the sale.
    const auto pay = dialogHook;
    QString sale;
    const auto copy = [] { press(Qt::Key_K, Qt::AltModifier); };
    const auto begin = [&] {
        dialogHook = pay;
        open(new TFormXS_XSD_POS(nullptr));
        enter("6903");
        sale = form->document().number();
        finish();
        open(new TFormXS_THD_POS(nullptr));
        // Chooses the sale just made in the picker. It refers to the variable of the test, which
        // each pass fills with a new number.
        dialogHook = [&](QDialog& dialog) { answerPicker(dialog, {sale}); };
    };
    atEachStatement(begin, copy, [&](bool) {
        QApplication::setActiveWindow(form);
        // Copied again only if nothing has arrived. A copy that came in part would be posted as it
        // is and spoil the stock checked below.
        if (form->document().lines.sum("SL") == 0)
            copy();
        dialogHook = [](QDialog& dialog) {
            QTest::keyClicks(dialog.findChild<DataGrid*>(), "2");
            dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
        };
        form->findChild<QPushButton*>("btOK")->click();
        EXPECT_EQ(lastSaid(), "审核成功！");
        // The sale took one piece and the return brought it back, so each pass starts and ends at
        // 10.
        EXPECT_EQ(stored("select KYSL from KC_KCDTB where YPBM = 'M1'"), 10);
    });
}

TEST_P(LostServer, WhatIsReadAfterACommitMakesNoFailureOfIt) {
    run->execute("insert into XSD_ZB (ID, RQ, SH, DWBM, BMBM, YJS, EJS, WJS) values "
                 "('S1', ?, 'T', '10002', '01', 30, 0, 30)",
                 {FormDM->BusinessDate});
    // An optional, so that each pass can build a new document in the same place while the lambdas
    // keep referring to it.
    std::optional<PaymentDocument> receipt;
    const auto begin = [&] {
        open(new TFormXS_XSD_POS(nullptr)); // only to be told
        receipt.emplace(receiptKind);
        receipt->startNew();
        receipt->enterPartner("10002", false, asker);
        receipt->enter("ZJE", "30", asker);
        receipt->allocate();
        ASSERT_EQ(audit(*receipt), "");
    };
    atEachStatement(
        begin, [&] { attempt(form, {}, [&] { receipt->post(Posting::Unaudit, asker); }); },
        [&](bool) {
            // The allocation of 30 must still be on display, whether the undoing was stored or
            // not.
            EXPECT_EQ(receipt->settledTotal(), 30);
            // Still audited means the break came before the commit; then undoing must work now.
            // Otherwise it is already done, and doing it again isn't expected.
            if (receipt->isAudited()) {
                EXPECT_EQ(unaudit(*receipt), "");
            }
            EXPECT_EQ(stored("select WJS from XSD_ZB where ID = 'S1'"), 30);
            // Audited and undone once more, to show that the document in memory is usable and not
            // only looks right. This also leaves S1 with 30 open for the next pass.
            EXPECT_EQ(audit(*receipt), "");
            EXPECT_EQ(unaudit(*receipt), "");
        });
}

TEST_P(LostServer, DuringACommitTheSaleIsFinishedOnceAfterwards) {
    int sales = 0;
    // Four cases: either commit of the checkout, and each with the data stored or lost. The till
    // can't tell the last two apart.
    for (const int commit : {1, 2}) // before the customer pays, and the posting
        for (const bool delivered : {false, true}) {
            SCOPED_TRACE(
                QString("commit %1, %2").arg(commit).arg(delivered ? "stored" : "lost").toStdString());
            enter("6903");
            line.breakAtCommit(commit, delivered);
            finish();
            // Proves that the checkout got as far as the commit in question; otherwise the case
            // would test nothing.
            EXPECT_TRUE(line.isBroken());
            EXPECT_TRUE(lastSaid().contains("数据库"));
            EXPECT_EQ(shown(), "M1");
            finish();
            EXPECT_TRUE(lastSaid().contains("数据库")) << "it is still away";
            EXPECT_EQ(shown(), "M1");
            line.mend();
            // The same document goes on. If its posting was stored already, it must be recognized
            // and not made again, so sales, rows and stock all move by exactly one.
            finish();
            ++sales;
            EXPECT_EQ(lastSaid(), "");
            EXPECT_EQ(stored("select count(*) from XSD_ZB where SH = 'T'"), sales);
            EXPECT_EQ(stored("select count(*) from XSD_ZB"), sales) << "none is left behind";
            EXPECT_EQ(stored("select KYSL from KC_KCDTB where YPBM = 'M1'"), 10 - sales);
        }
}

TEST_P(LostServer, WhoGoesOnInsteadIsToldWhatWasPosted) {
    enter("6903");
    // The posting is stored but its answer is lost, the worst case for a cashier who wants to go
    // on.
    line.breakAtCommit(2, true);
    finish();
    finish();
    EXPECT_FALSE(lastSaid().contains("失败")) << "it may have been posted";
    // While nobody can ask the server, the document may not be dropped, as its fate is unknown.
    // Once the line is mended it may, and the user hears that it was posted.
    EXPECT_FALSE(form->mayDropDocument());
    EXPECT_TRUE(lastSaid().contains("不能确定"));
    line.mend();
    EXPECT_TRUE(form->mayDropDocument());
    EXPECT_TRUE(lastSaid().contains("已经审核通过")) << "or he would enter it again";

    form->begin({});
    enter("6903");
    line.breakAtCommit(2, true);
    finish();
    line.mend();
    // Clears what was said during the break, so that the next check sees only the answer to the
    // button.
    while (!lastSaid().isEmpty())
        ;
    form->findChild<QPushButton*>("btGD")->click();
    EXPECT_TRUE(lastSaid().contains("已经审核通过")) << "nor can it be put aside any more";
}

TEST_P(LostServer, WhatIsScannedAfterALostAnswerIsNotSilentlyDropped) {
    enter("6903");
    line.breakAtCommit(2, true);
    finish();
    while (!lastSaid().isEmpty())
        ;
    line.mend();
    // The sale was in fact posted, so this drug can't belong to it any more. The cashier must hear
    // that, as the customer would otherwise leave with a piece that isn't paid.
    enter("6903");
    finish();
    EXPECT_TRUE(lastSaid().contains("没有计入"));
}

TEST_P(LostServer, WhoHasPaidByPhoneOrInsuranceIsServedWhicheverAnswerWasLost) {
    int sales = 0, asked = 0;
    PaymentServices services;
    // Keeps the state before and after the money is asked for. If the first commit fails, keep()
    // throws before asked is raised, so the counter shows only requests that really went out.
    services.payByPhone = [&](int, double, const PaymentServices::Keep& keep) {
        keep(PaymentServices::Open);
        ++asked;
        keep(PaymentServices::Paid);
        return true;
    };
    // Here the service calls keep() only before it asks; the second commit comes after it has
    // returned with its answer.
    services.settleInsurance = [&](const Row& answer, const std::function<void()>& keep) {
        keep();
        ++asked;
        answer.set("SettlementNumber", "J1");
        answer.set("GRZF", 0.5);
    };
    for (const int kind : {int(PaidBy::WeChatPay), int(PaidBy::InsuranceCard)})
        for (const int commit : {1, 2}) // before money is asked for, and once it came
            for (const bool delivered : {false, true}) {
                SCOPED_TRACE(QString("%1, commit %2, %3").arg(kind).arg(commit).arg(delivered).toStdString());
                Sale sale;
                sale.options.atCounter = true;
                sale.startNew();
                sale.enterScan("6903", asker);
                const auto pay = [&] {
                    SalePayment payment(sale, services);
                    const auto ask = [&] {
                        // The cast gives both branches the type void, as the choice between two
                        // calls requires.
                        kind == PaidBy::WeChatPay ? void(payment.payByPhone(kind))
                                                  : payment.settleInsurance();
                    };
                    line.breakAtCommit(commit, delivered);
                    EXPECT_NE(refusalOf(ask), "");
                    EXPECT_NE(refusalOf([&] { payment.finish(); }), "") << "it is still away";
                    line.mend();
                    // Broken at the first commit, nobody has been asked for money yet, so it is
                    // done now. At the second the money has come, and asking again would charge
                    // the customer twice.
                    if (commit == 1)
                        ask();
                    const Row cash = payment.lines.find({{"LX", PaidBy::Cash}});
                    // Cash covers what is still open. Its own share is part of received() and is
                    // added back: with 3 due and 2 received, of which 1 in cash, the cash becomes
                    // 2.
                    cash.set("SK", payment.due() - payment.received() + cash.number("SK"));
                    payment.amountChanged(cash);
                    payment.finish();
                    return true;
                };
                EXPECT_EQ(refusalOf([&] { checkOut(sale, asker, pay); }), "");
                // Eight cases, and after each the number of requests for money equals the number
                // of sales.
                EXPECT_EQ(asked, ++sales) << "he pays once";
                EXPECT_EQ(stored("select count(*) from XSD_ZB where SH = 'T' and WJS = 0 and QQJE is null"),
                          sales);
            }
}

TEST_P(LostServer, AReturnIsPostedWithTheCommitThatStoresIt) {
    enter("6903");
    finish();
    SalesReturn goods;
    goods.options.atCounter = true;
    goods.startNew();
    goods.copySale(run->value("select ID from XSD_ZB where SH = 'T'").toString());
    // Has the name of the function it calls, which is why that one is written with ::. The refund
    // is settled fully in cash, with nothing left open.
    const auto takeBack = [&] {
        return refusalOf([&] {
            ::takeBack(goods, asker, [&](InsuranceRefund&) {
                goods.head().set("XJS", goods.settlement.sum("JSJE"));
                goods.head().set("WJS", 0);
                return true;
            });
        });
    };
    line.breakAtCommit(1, true);
    EXPECT_TRUE(takeBack().contains("不能确定"));
    line.mend();
    // learnOutcome() asks the server what became of the commit. It must find the return posted,
    // and the piece back in stock.
    EXPECT_TRUE(goods.learnOutcome() && goods.isAudited()) << "the customer has his money";
    EXPECT_EQ(stored("select KYSL from KC_KCDTB where YPBM = 'M1'"), 10);
}

TEST_P(LostServer, ASlipWithAPromotionIsKnownToBePosted) {
    run->execute("insert into BM_ZPCX (BM, LX, QSSJ, JZSJ, JE1, ZS1) values ('S', '1', ?, ?, 1, 0.5)",
                 {FormDM->BusinessDate, FormDM->BusinessDate});
    run->execute("insert into YP_ZPCX (YPBM, ZPCX) values ('M1', 'S')");
    Sale slip;
    slip.startNew();
    slip.enterScan("6903", asker);
    // Makes sure the promotion applies at all. It changes the amounts of the slip, and the posted
    // slip must still be recognized as this one.
    ASSERT_EQ(slip.head().number("TJE"), 0.5);
    line.breakAtCommit(1, true);
    EXPECT_TRUE(audit(slip).contains("不能确定"));
    line.mend();
    EXPECT_TRUE(slip.learnOutcome() && slip.isAudited()) << "or it would be posted again";
    EXPECT_EQ(stored("select count(*) from XSD_ZB"), 1);
}

TEST_P(LostServer, AStatementThatMetABrokenLineIsNotRepeatedButTheNextOneArrives) {
    // Takes one piece relative to what is there, so a repeated statement would show as one piece
    // too many.
    const auto sell = [&] { run->execute("update KC_KCDTB set KYSL = KYSL - 1 where YPBM = 'M1'"); };
    // Ends all other connections to this database, as a restart of the server would, and waits up
    // to five seconds for each to go.
    const auto restart = [&] {
        run->set.connect()->value("select count(pg_terminate_backend(pid, 5000)) from pg_stat_activity "
                                  "where datname = current_database() and pid <> pg_backend_pid()");
    };
    restart();
    // The failure is passed on, since nobody can know whether an update was carried out. The next
    // call finds a new connection by itself.
    EXPECT_THROW(sell(), DatabaseFailure);
    sell();

    restart();
    line.breakNow();
    for (int tries = 0; tries < 2; ++tries)
        EXPECT_THROW(sell(), DatabaseFailure);
    line.mend();
    sell();
    // Of five attempts only the two after the failures counted: 10 becomes 8.
    EXPECT_EQ(stored("select KYSL from KC_KCDTB where YPBM = 'M1'"), 8);
}

TEST_P(LostServer, OneThatKeepsTheLineButSaysNothingIsGivenUpWithinSeconds) {
    QElapsedTimer clock;
    clock.start();
    // The connection stays open but no answer comes, so no error arrives from the network and only
    // a time limit can end the wait.
    line.fallSilent();
    EXPECT_THROW(run->value("select 1"), DatabaseFailure);
    EXPECT_LT(clock.elapsed(), 40000);
    line.mend();
    EXPECT_EQ(run->value("select 1").toInt(), 1);
}

TEST_P(LostServer, WhatAWorkstationWithoutALineHadLockedIsFreeWithinSeconds) {
    const auto setting = [this](const QString& name) {
        return run->value("select setting from pg_settings where name = ?", {name}).toInt();
    };
    // The seconds until the server notices that a workstation is gone: the idle time, then one
    // interval for each probe without an answer. With 5, 2 and 3 that would be 5 + 2 * 3 = 11.
    const int patience =
        setting("tcp_keepalives_idle") + setting("tcp_keepalives_interval") * setting("tcp_keepalives_count");
    EXPECT_GT(patience, 0);
    EXPECT_LT(patience, 15) << "less than others wait for a lock";
}

TEST_P(LostServer, AHandoverIsMadeOnceWhateverBecomesOfItsAnswer) {
    enter("6903");
    finish();
    run->execute("insert into BM_YG (BM, ID, MC) values ('0002', '0002', '李梅')");
    Shift shift;
    const double cash = shift.head().number("QXJE");
    // With an empty till the comparison at the end would be true even if nothing had been handed
    // over.
    ASSERT_GT(cash, 0);
    shift.handover.current().set("BBYE", cash);
    line.breakAtCommit(1, true);
    EXPECT_TRUE(refusalOf([&] { shift.handOver("0002"); }).contains("不能确定是否已经交班"));
    line.mend();
    // The second attempt must discover that the first was stored and end without a refusal, and
    // without a second row in JBD_ZB.
    EXPECT_EQ(refusalOf([&] { shift.handOver("0002"); }), "");
    EXPECT_TRUE(shift.isHandedOver());
    EXPECT_EQ(stored("select count(*) from JBD_ZB"), 1);
    EXPECT_EQ(stored("select CSJE from BM_YG where BM = '0002'"), cash);
}

TEST_P(LostServer, ANewRecordIsStoredOnceWhateverBecomesOfItsAnswer) {
    run->execute("insert into BM_DWLB (BM, MC, LX) values ('309', '街坊', 3), ('109', '药厂', 1)");
    MemberRows members;
    members.append("309").set("MC", "新的");
    DrugRecord drug;
    drug.create("");
    PartnerRecord partner;
    partner.create("109");
    for (Record* record : std::initializer_list<Record*>{&drug, &partner})
        record->head().set("MC", "新的");
    drug.head().set("JLDW", "盒");
    // Each save comes with the rows it should add to, so one loop can check records of different
    // classes.
    const std::tuple<const char*, std::function<void()>> steps[] = {
        {"BM_WLDW where DWLX = 3", [&] { members.save(); }},
        {"BM_YP", [&] { drug.save(); }},
        {"BM_WLDW where DWLX = 1", [&] { partner.save(); }}};
    for (const auto& [table, save] : steps) {
        SCOPED_TRACE(table);
        const QString count = QString("select count(*) from ") + table;
        // Counted just before its own step, so the records stored by the others don't matter.
        const int before = stored(count);
        line.breakAtCommit(1, true);
        EXPECT_TRUE(refusalOf(save).contains("不能确定"));
        line.mend();
        // Saving again is refused both times, because the new record is known to be there already.
        // A second insert would give the count before plus 2.
        for (int again : {1, 2})
            EXPECT_TRUE(refusalOf(save).contains("已经保存")) << again;
        EXPECT_EQ(stored(count), before + 1);
    }
}

TEST_P(LostServer, ItsNameIsLookedUpAnewForEachLine) {
    FormDM->MainConnection = run->set.connect(); // the line takes one at a time
    StandinServer service;
    FormDM->DefaultIni.set("Public", "IpServiceUrl", service.url("/Ashx/IpWaiterService.ashx"));
    lookUpHost = ResolveServerAddress;
    // Both hooks are global and would otherwise send the connections of later tests to a service
    // that is gone.
    const QScopeGuard reset([] { lookUpHost = nullptr, lastHost = nullptr; });
    ServerAddress address = run->set.server();
    address.host = "unknown.org";
    address.port = line.port();
    EXPECT_EQ(refusalOf([&] { Database::openServer(address); }),
              "数据库链接失败！\n地址查询服务没有给出[unknown.org]的地址！");

    lastHost = LastServerAddress;
    address.host = "Shop.TOP";
    auto database = Database::openServer(address);
    // Ends the connection from outside. The read that follows succeeds at once, unlike the update
    // in the test above, and the third request shows that the name was looked up again for the new
    // connection.
    run->value("select pg_terminate_backend(?, 5000)", {database->value("select pg_backend_pid()")});
    EXPECT_EQ(database->value("select KYSL from KC_KCDTB where YPBM = 'M1'").toInt(), 10);
    ASSERT_EQ(service.requests().size(), 3);
    EXPECT_EQ(service.requests().last().field("userId"), "shop.top");

    // Gives the line free, then names a service that can't be reached. Connecting has to fall back
    // on the address that lastHost remembers.
    database.reset();
    FormDM->DefaultIni.set("Public", "IpServiceUrl", "http://127.0.0.1:1/");
    EXPECT_EQ(Database::openServer(address)->value("select 1").toInt(), 1) << "where it answered last";
}

TEST_P(LostServer, WhoeverItRefusesIsToldWhatToDo) {
    // Three copies of an address that works, each spoiled in one detail, so that each message can
    // have one cause only.
    ServerAddress missing = run->set.server(), stranger = missing, elsewhere = missing;
    missing.database = "nowhere";
    stranger.password = "wrong";
    elsewhere.port = 1;
    for (const auto& [address, reason] : {std::pair(missing, "服务器上没有这个数据库，请核对它的名称！"),
                                          {stranger, "用户名或密码不正确，请核对！"},
                                          {elsewhere, "服务器没有运行，或者端口不正确，请核对地址和端口！"}})
        EXPECT_EQ(refusalOf([&] { Database::openServer(address); }), QString("连接数据库失败！\n") + reason);
}

TEST_P(LostServer, AnInterruptedMakingLeavesNoAccountSetWithoutItsPassword) {
    FormDM->MainConnection = run->set.connect(); // the line takes one at a time
    NewAccountSet wanted{"新药房", 0, GetParam(), testServer("faults_interrupted"), "pw"};
    wanted.server.host = "127.0.0.1";
    wanted.server.port = line.port();
    // The first commit of the making is stored and its answer lost, which leaves something half
    // made on the server.
    line.breakAtCommit(1, true);
    EXPECT_THROW(createAccountSet(wanted), DatabaseFailure);
    line.mend();
    // Called again with the same wishes, it has to cope with what the first attempt left and
    // finish the account set.
    EXPECT_EQ(createAccountSet(wanted).name, "新药房");
}

} // namespace
