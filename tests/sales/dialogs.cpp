/*
 * Runs the sales dialogs and printouts without a user: dialogHook gets the dialog and types or
 * clicks in it, while messageBoxHook records each message in said and answers from a queue.
 * SaleDialogs holds these hooks and one customer, M1. SalePrint adds a stored sale of three lines,
 * which printed() turns into a Report for the checks of template values and categories. Hooks and
 * answers have to be set before the call that opens a dialog.
 */
#include "masterdata/dialogs.h"
#include "core/print/formats.h"
#include "core/rules/rights.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "sales/buyeridentity.h"
#include "sales/discount/signeddiscount.h"
#include "sales/overdue.h"
#include "sales/replenishment/replenishmentform.h"
#include "sales/sale.h"
#include "sales/saleprint.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

namespace {

struct SaleDialogs : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base SetUp() leaves that function but not this one, so it is checked
        // before run is used.
        if (IsSkipped())
            return;
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return answers.isEmpty() ? QMessageBox::Ok : answers.takeFirst();
        };
        run->execute("insert into BM_WLDW (BM, MC, DZ, DH, SJ, DWLX) values ('M1', '王小明', '杭州', '', "
                     "'13800000000', 3)");
    }
    void TearDown() override {
        // The hooks refer to a test's locals and to this fixture, and must not be called once
        // those are gone.
        dialogHook = nullptr;
        messageBoxHook = nullptr;
    }
    QStringList said;
    QList<QMessageBox::StandardButton> answers;
};
INSTANTIATE_ON_BOTH(SaleDialogs);

TEST_P(SaleDialogs, WhatIsLackingAtTheTillGoesIntoNoOrdersList) {
    for (const auto& [number, order] : {std::pair("B1", ""), {"B2", "O1"}})
        run->execute("insert into BHD_ZB (ID, RQ, ZDR, BMBM, ID_XDD) values (?, ?, ?, '01', ?)",
                     {number, FormDM->BusinessDate, FormDM->UserName, order});
    QString shown;
    dialogHook = [&](QDialog& dialog) { shown = dialog.findChild<QLineEdit*>("Edit_ID")->text(); };
    showKeptReplenishment(nullptr);
    EXPECT_EQ(shown, "B1");
}

TEST_P(SaleDialogs, ABuyerIdentifiesHimself) {
    // Both key events ask for the focus widget afresh, and pending events are processed at the end
    // so that the focus has moved on before the next call types.
    const auto type = [](const QString& text) {
        QTest::keyClicks(QApplication::focusWidget(), text);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        QCoreApplication::processEvents();
    };
    for (const auto& [address, refusal] : {std::pair("", "还没有填写[联系地址]呢！"),
                                           {"+2", "[联系地址]的值[+2]不正确！"}}) { // meant for the drug
        said.clear();
        dialogHook = [&, address = address](QDialog& dialog) {
            // Without an active window focusWidget() is null and the keys would have no target.
            QApplication::setActiveWindow(&dialog);
            const auto* number = dialog.findChild<QLineEdit*>("Edit_SFZH");
            type("");
            // The first number has 17 digits, one short. The second has 18 but ends in 1 where the
            // checksum gives X, so it passes the length check and fails the next one. Both times
            // the focus must stay on the field.
            for (const char* text : {"11010519491231002", "110105194912310021"}) {
                type(text);
                EXPECT_EQ(QApplication::focusWidget(), number) << "to mend it";
                dialog.findChild<QLineEdit*>("Edit_SFZH")->clear();
            }
            type("11010519491231002x"); // as an input method leaves it
            dialog.findChild<QLineEdit*>("Edit_LXDZ")->setText(address);
            // The bad address is refused during the three empty Returns, and that has to put the
            // focus back on it. The fourth entry then replaces the refused text: the result is
            // "Shanghai", not "+2Shanghai".
            for (int i = 0; i < 4; ++i)
                type(i == 3 ? "Shanghai" : "");
            type("");
        };
        const auto buyer = AskBuyer(nullptr, "M1", "伪麻黄碱片", "2盒");
        ASSERT_TRUE(buyer) << said.join('\n').toStdString();
        EXPECT_EQ(buyer->name, "王小明");
        EXPECT_EQ(buyer->identity, "11010519491231002X");
        EXPECT_EQ(buyer->phone, "13800000000");
        EXPECT_EQ(buyer->address, "Shanghai");
        ASSERT_EQ(said.size(), 3);
        EXPECT_TRUE(said[0].contains("实际位数:17"));
        EXPECT_TRUE(said[1].contains("校验位"));
        EXPECT_EQ(said[2], refusal);
    }

    // An unfinished number is left with Escape, which must not bring up the complaints that Return
    // would.
    dialogHook = [&](QDialog& dialog) {
        QApplication::setActiveWindow(&dialog);
        type("");
        QTest::keyClicks(QApplication::focusWidget(), "1");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    };
    said.clear();
    EXPECT_FALSE(AskBuyer(nullptr, "nobody", "伪麻黄碱片", "2盒"));
    EXPECT_EQ(said, QStringList()) << "who gives up needn't mend anything";
}

TEST_P(SaleDialogs, ABuyersCardIsRead) {
    installStandins();
    QStringList shown;
    dialogHook = [&](QDialog& dialog) {
        auto* name = dialog.findChild<QLineEdit*>("Edit_XM");
        // The name is overwritten first, so what stands there after the click comes from the
        // button: M1's own name if no card could be read, otherwise the name on the card.
        name->setText("typed");
        dialog.findChild<QPushButton*>("btReadSFZ")->click();
        shown << name->text() + "/" + dialog.findChild<QLineEdit*>("Edit_SFZH")->text();
    };
    AskBuyer(nullptr, "M1", "伪麻黄碱片", "2盒");
    // The first call ran before a reader was set here; the next one finds the reader without a
    // card. Together they may give one message, and neither may fill in a number.
    FormDM->DefaultIni.set("CFD", "XH", "DKQ-116D");
    FormDM->DefaultIni.set("CFD", "DK", "USB");
    AskBuyer(nullptr, "M1", "伪麻黄碱片", "2盒");
    EXPECT_EQ(said.size(), 1) << "there is no card on the reader";
    writeFile(FormDM->DataFolder + "/DKQ-116D/card.txt",
              "Zhang\n1\n01\n19491231\nShanghai\n11010519491231002X\n");
    AskBuyer(nullptr, "M1", "伪麻黄碱片", "2盒");
    EXPECT_EQ(shown, QStringList({"王小明/", "王小明/", "Zhang/11010519491231002X"}));
}

TEST_P(SaleDialogs, OverdueSalesAndBalancesAreListed) {
    // The sales are dated around midnight on 1 January, so one that is lost or listed twice where
    // the year turns would show.
    const QDate today = FormDM->BusinessDate, newYear(today.year(), 1, 1);
    const auto sell = [&](const char* number, const QVariant& day, const QVariant& due, double open = 5,
                          const char* audited = "T") {
        run->execute("insert into XSD_ZB (ID, RQ, DWBM, SH, WJS, SKQZ) values (?, ?, 'M1', ?, ?, ?)",
                     {number, day, audited, open, due});
    };
    const auto listed = [] {
        QStringList numbers;
        const Dataset records = overdueRecords("M1");
        for (int i = 0; i < records.count(); ++i)
            numbers << records.at(i).text("ID");
        return numbers.join(' ');
    };
    EXPECT_EQ(listed(), "");
    sell("S1", newYear.addDays(-9), today);
    sell("S2", newYear.startOfDay(), today);
    sell("S3", newYear.startOfDay().addSecs(1), today);
    // This sale and the next three each fail one condition: due tomorrow, nothing open, not
    // audited, no due day. S1 to S3 are due today, which already counts as overdue.
    sell("later", newYear.startOfDay().addSecs(1), today.addDays(1));
    sell("paid", newYear.startOfDay().addSecs(1), today, 0);
    sell("held", newYear.startOfDay().addSecs(1), today, 5, "F");
    sell("no day", newYear.startOfDay().addSecs(1), QVariant());
    EXPECT_EQ(listed(), "S1 S2 S3");
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q1', ?, 'T')", {newYear.startOfDay()});
    run->execute("insert into QCWLD_MX (ID, XH, DWBM, KXLX, WJS, JSQZ) values "
                 "('Q1', 1, 'M1', '应收账款', 7, ?), ('Q1', 2, 'M1', '应付账款', 7, ?)",
                 {today, today});
    EXPECT_EQ(listed(), "Q1 S1 S2 S3");

    EXPECT_TRUE(AcceptOverdue(nullptr, {"M2", "李四"})) << "without a question";
    bool mayGoOn = true;
    dialogHook = [&](QDialog& dialog) {
        // Going on takes a second button. The first is clicked in both cases, so it must be the
        // accepting one when there are two, while a lone button must refuse.
        const auto buttons = dialog.findChildren<QPushButton*>();
        EXPECT_EQ(buttons.size(), mayGoOn ? 2 : 1);
        buttons.first()->click();
    };
    EXPECT_TRUE(AcceptOverdue(nullptr, {"M1", "王小明"}));
    run->becomeEmployee("0007");
    mayGoOn = false;
    EXPECT_FALSE(AcceptOverdue(nullptr, {"M1", "王小明"}));
}

// The lines come to 10 + 2.5 + 3 = 15.5: 12.5 in the two categories below 01, 3 in 02 and nothing
// in 03. The two with DZ set to T make 13.
struct SalePrint : SaleDialogs {
    void SetUp() override {
        SaleDialogs::SetUp();
        if (IsSkipped())
            return;
        run->execute("delete from BM_YPLB");
        run->execute("insert into BM_YPLB (BM, MC, FL) values ('01', '西药', '*'), ('0101', '抗生素', '01'), "
                     "('0102', '维生素', '01'), ('02', '中 成药', '*'), ('03', '器械', '*')");
        sale.emplace();
        sale->startNew();
        sale->head().set("DWBM", "M1");
        sale->lines.removeAll();
        sell("01010001", "0101", 10, "T");
        sell("VC", "0102", 2.5, "F"); // imported codes say nothing of the category
        sell("02000001", "02", 3, "T");
        sale->store();
        run->execute("insert into HY_CARD (CARD, KHBM) values ('C2', 'M1'), ('C1', 'M1')");
        run->execute("insert into YB_YPXX (YdCode, YbType) values ('01010001', '甲类')");
    }
    void sell(const QString& drug, const QString& category, double amount, const char* discountable) {
        run->execute("insert into BM_YP (BM, MC, LB) values (?, ?, ?)", {drug, drug, category});
        const Row line = sale->appendLine();
        line.set("YPBM", drug);
        line.set("JE", amount);
        line.set("HJ", amount);
        line.set("DZ", discountable);
    }
    void TearDown() override {
        // The sale is built after the base SetUp() and has to be gone before the base TearDown()
        // runs.
        sale.reset();
        SaleDialogs::TearDown();
    }
    // As the windows print it.
    Report printed() const {
        Report report{.title = "销售出库单", .header = sale->header, .lines = sale->lines};
        report.amount = sale->head().number("YJS");
        addSaleValues(report, *sale);
        return report;
    }
    std::optional<Sale> sale;
};
INSTANTIATE_ON_BOTH(SalePrint);

TEST_P(SalePrint, TemplatesKnowWhatOnlySalesKnow) {
    sale->settlement.removeAll();
    const Row paid = sale->settlement.append();
    paid.set("BM", "01");
    paid.set("MC", "现金");
    paid.set("JSJE", 15.5);
    sale->insurance.append().set("PersonName", "王小明");
    const Report report = printed();
    const PageValues page(report, 7);
    // HJ# adds up a category and those below it, 10 + 2.5 = 12.5 for 01; a category or payment
    // without entries gives 0.00, not an unknown field. SFXM drops the space inside a name, while
    // SFXM#JE keeps it and fills each line to 20 columns, a Chinese character taking two: 4 + 11 +
    // 5 in the first line, 7 + 9 + 4 in the third.
    const std::pair<const char*, const char*> cases[] = {
        {"BDZ", "2.50"},
        {"KDZ", "13.00"},
        {"HYKH", "C1"},
        {"HJ#01", "12.50"},
        {"HJ#0102", "2.50"},
        {"HJ#9", "0.00"},
        {"JSFS#01", "15.50"},
        {"JSFS#02", "0.00"},
        {"FKFS", "现金15.50"},
        {"YB#FL", "甲类"},
        {"YB#PersonName", "王小明"},
        {"SFXM", "西药 西药 中成药 "},
        {"SFXM#HH", "西药 \n西药 \n中成药 \n"},
        {"SFXM#JE", "西药           10.00\n西药            2.50\n中 成药         3.00\n"},
    };
    for (const auto& [name, text] : cases)
        EXPECT_EQ(page.text(name, report.lines.at(0)).value_or("unknown"), text) << name;
    sale->memberCard = "C2";
    const Report withCard = printed();
    EXPECT_EQ(PageValues(withCard, 7).text("HYKH"), "C2") << "the card that was read";
}

TEST_P(SalePrint, AReceiptSaysWhatAPromotionGave) {
    sale->options.atCounter = true;
    const auto shown = [this](const char* quantity) {
        sale->lines.at(0).set("SL", quantity);
        const Report report = printed();
        const PageValues page(report, 7);
        const RowView line = report.lines.at(0);
        return page.text("YPMC", line).value() + " " + page.text("SL", line).value();
    };
    const QString usual = shown("2"), name = usual.section(' ', 0, 0);
    EXPECT_EQ(usual, name + " 2.00");
    sale->lines.at(0).set("ZP", "T");
    EXPECT_EQ(shown("2"), name + "（赠品） 2.00");
    // At quantity 0 the line is labelled as a discount even though ZP is still T, and the quantity
    // stays blank instead of 0.00.
    EXPECT_EQ(shown("0"), name + "（优惠） ");
    sale->options.atCounter = false;
    EXPECT_EQ(shown("0"), name + "（优惠） ") << "on the office's paper, too";
    sale->options.atCounter = true;

    sale->appendLine().set("YPBM", sale->lines.at(0).value("YPBM"));
    const Report report = printed();
    EXPECT_EQ(PageValues(report, 7).text("RECORDCOUNT"), "3") << "kinds of drugs";
}

TEST_P(SalePrint, TheManagerSignsForPricesThatTheCashierMayNotChange) {
    run->becomeEmployee("0007");
    double price = 0;
    // The price is read while the dialog is open, because rejecting it takes the 7 back.
    dialogHook = [&](QDialog& dialog) {
        auto* grid = dialog.findChild<DataGrid*>();
        QTest::keyClicks(grid, "7");
        grid->finishEntry();
        price = sale->lines.at(0).number("DJ");
        // With the stored sale gone, the old prices have to come from memory; reading the sale
        // again would not bring back its three lines.
        run->execute("delete from XSD_ZB"); // by another workstation: nothing can be read again
        dialog.reject();
    };
    askForSignedDiscount(nullptr, *sale);
    EXPECT_EQ(price, 7);
    ASSERT_EQ(sale->lines.count(), 3);
    EXPECT_EQ(sale->lines.at(0).number("DJ"), 0) << "unsigned, it is dropped";
    EXPECT_FALSE(mayChange(sale->lines.column("DJ")));
}

TEST_P(SalePrint, EachCategoryIsPrintedByItself) {
    const PrintFormat receipt{.file = "sale.MBF"};
    EXPECT_NE(refusalOf([&] { printByCategory(nullptr, receipt, printed()); }), "");
    answers = {QMessageBox::No, QMessageBox::Cancel};
    printByCategory(nullptr, {.file = "sale.html"}, printed());
    ASSERT_EQ(said.size(), 2) << "nothing of the third was sold";
    sale->recalculateTotals();
    ScriptedAsker asker;
    // The 3.1 taken off the whole 15.5 is shared out by amount: 12.5 / 15.5 * 3.1 = 2.5 falls to
    // category 01, which leaves 12.5 - 2.5 = 10 to pay.
    sale->enter("TJE", "3.1", asker);
    const Report part = partOf(printed(), "01");
    EXPECT_EQ(part.header.sum("ZHJ"), 12.5);
    EXPECT_EQ(part.header.sum("TJE"), 2.5);
    EXPECT_EQ(part.amount, 10);
    EXPECT_EQ(part.header.sum("WJS"), 0) << "that is open of the whole sale";
    // CXTJ ties the 3.1 to the line in category 02, so nothing remains to be shared out and 01
    // keeps its full 12.5.
    sale->lines.find({{"YPBM", "02000001"}}).set("CXTJ", 3.1);
    EXPECT_EQ(partOf(printed(), "01").amount, 12.5) << "a promotion took it off another drug";
    EXPECT_EQ(said[0], "您确认要打印【西药】类药品吗?\n\n是->打印 ; 否->打印下一类 ; 取消->退出打印");
}

} // namespace
