/*
 * Drives the dialogs for choosing and importing master data without a user. A test sets
 * dialogHook, then calls a function that opens a dialog; the hook gets that dialog, types or
 * clicks in it, and the function returns what was accepted, or nothing. messageBoxHook answers
 * message boxes in the same way. Both hooks are global and stay in force for later calls until
 * they are replaced, so one hook often serves several dialogs. The drugs come from the fixture,
 * while stock, partners and prices are added by the tests that need them.
 */
#include "masterdata/dialogs.h"

#include "core/excel/excelwriter.h"
#include "core/ui/datagrid.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/search.h"
#include "masterdata/pickers/picker.h"
#include "masterdata/records/accountsform.h"
#include "tests/support/pickers.h"
#include "tests/support/run.h"

#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QProgressDialog>
#include <QPushButton>
#include <QTabBar>
#include <QTest>

namespace {

// Gives each test five drugs and clears the hooks afterwards.
class Dialogs : public RunOnBothDatabases {
protected:
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // The base may have skipped the test, which doesn't end this function by itself.
        if (IsSkipped())
            return;
        // Code, name, initials, supplier and mark. 停用药 is the one drug stored as switched off,
        // which is why full lists show four. 0202 bears the mark that hides it from some
        // employees. The category is the first two digits of the code.
        const char* drugs[][5] = {{"0101", "阿莫西林胶囊", "AMXLJN", "S1", ""},
                                  {"0102", "阿奇霉素片", "AQMSP", "S2", ""},
                                  {"0201", "布洛芬片", "BLFP", "S1", ""},
                                  {"0202", "盐酸吗啡片", "YSMFP", "S1", "*"},
                                  {"0203", "停用药", "TYY", "S1", ""}};
        for (const auto& [code, name, initials, supplier, mark] : drugs)
            run->execute(
                "insert into BM_YP (BM, MC, JP, GHSBM, BJ, QY_FLAG, LB) values (?, ?, ?, ?, ?, ?, ?)",
                {code, name, initials, supplier, mark, QString(name) == "停用药" ? "F" : "T",
                 QString(code).left(2)});
    }
    void TearDown() override {
        // The hooks refer to local variables of the test that set them and must not outlive it.
        dialogHook = nullptr;
        messageBoxHook = nullptr;
    }

    static QLineEdit* box(QDialog& dialog) { return dialog.findChild<QLineEdit*>("Edit1"); }
    // The codes in the order in which the grid shows them, so comparing the lists checks the
    // sorting too.
    static QStringList listed(QDialog& dialog) {
        const auto* grid = dialog.findChild<DataGrid*>("DBGridEh1");
        QStringList codes;
        for (int i = 0; i < grid->dataset()->count(); ++i)
            codes << grid->cellText(i, "BM");
        return codes;
    }
};

TEST_P(Dialogs, DrugsAreTickedOverSeveralSearchesFromTheKeyboard) {
    dialogHook = [](QDialog& dialog) {
        EXPECT_EQ(listed(dialog), QStringList({"0101", "0102", "0201", "0202"}));
        // The space ticks the row but comes right behind the letters. It has to bring the list up
        // to date first, or it would tick 0101 from the old one.
        QTest::keyClicks(box(dialog), "blf ");
        EXPECT_EQ(listed(dialog), QStringList("0201")) << "the space waits for the list";
        box(dialog)->insert("阿"); // takes the place of "blf"
        // Here nothing forces the search, so the test waits for the one that follows typing by
        // itself.
        EXPECT_TRUE(QTest::qWaitFor([&] { return listed(dialog) == QStringList({"0101", "0102"}); }));
        // Down moves from 0101 to 0102. The tick on 0201 survives the new search, and the result
        // keeps the order of ticking, not that of the codes.
        QTest::keyClick(box(dialog), Qt::Key_Down);
        QTest::keyClick(box(dialog), Qt::Key_Space);
        QTest::keyClick(box(dialog), Qt::Key_Return);
    };
    EXPECT_EQ(ChooseDrugs(nullptr), QStringList({"0201", "0102"}));

    // Without a tick, Enter takes the row, also when it comes faster than the list.
    dialogHook = [](QDialog& dialog) {
        QTest::keyClicks(box(dialog), "aq");
        QTest::keyClick(box(dialog), Qt::Key_Return);
    };
    EXPECT_EQ(ChooseDrugs(nullptr), QStringList("0102"));

    dialogHook = [](QDialog& dialog) {
        QTest::keyClick(box(dialog), Qt::Key_Space);
        // Escape gives up the tick as well, so the result is empty.
        QTest::keyClick(box(dialog), Qt::Key_Escape);
    };
    EXPECT_EQ(ChooseDrugs(nullptr), QStringList());
}

TEST_P(Dialogs, PickersOfferOnlyWhatTheUserMayTake) {
    QStringList offered;
    // Notes what is listed and chooses nothing; each call below fills offered anew.
    dialogHook = [&](QDialog& dialog) { offered = listed(dialog); };

    FormDM->LimitDrugsBySupplier = true;
    ChooseDrugs(nullptr, {.supplier = "S1", .single = true});
    EXPECT_EQ(offered, QStringList({"0101", "0201", "0202"}));

    // In department 01, drug 0101 has 5 in stock and 5 reserved, which leaves 0. 0102 has 2, and
    // 0201 lies in department 02, so one drug remains.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KYSL) values ('01', '0101', '', "
                 "'0101', 'A', 5), "
                 "('01', '', '预定', '0101', 'XDD1', -5), ('01', '0101', '', '0102', 'A', 2), ('02', '0201', "
                 "'', '0201', 'A', 2)");
    // The price column is more than a plain name here, and the list has to come up all the same.
    ChooseStockDrugs(nullptr, {.department = "01", .priceColumn = "LSJ; drop table BM_YP"});
    EXPECT_EQ(offered, QStringList("0102")) << "what is reserved can't be taken";

    const char* partners[][3] = {
        {"1", "供货商甲", "1"}, {"2", "客户甲", "2"}, {"3", "会员甲", "3"}, {"4", "散客甲", "4"}};
    for (const auto& [code, name, kind] : partners)
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values (?, ?, ?)",
                     {code, name, QString(kind).toInt()});
    const Dataset found =
        FormDM->MainConnection->select("select * from BM_WLDW where BM in ('1', '2', '3', '4') order by BM");
    // This employee may see neither suppliers nor marked drugs. Partner 1 therefore disappears
    // from the lists, even when suppliers are asked for, and so does drug 0202.
    run->becomeEmployee("0007", {}, {}, "'01'", "'HY_SEE'");
    PickPartnerFromResults(nullptr, found);
    EXPECT_EQ(offered, QStringList({"2", "3", "4"}));
    ChoosePartner(nullptr, "GHS");
    EXPECT_FALSE(offered.contains("1"));
    EXPECT_TRUE(offered.contains("2"));
    ChooseDrugs(nullptr);
    EXPECT_FALSE(offered.contains("0202"));

    dialogHook = [](QDialog& dialog) { answerPicker(dialog, {"3"}); };
    EXPECT_EQ(PickPartnerFromResults(nullptr, found).text("MC"), "会员甲");

    // The constant 1 turns both partners into suppliers, so none is left for this employee. An
    // empty list wouldn't tell him why.
    const Dataset suppliers =
        FormDM->MainConnection->select("select 1 as DWLX, BM from BM_WLDW where BM in ('1', '2')");
    EXPECT_THROW(PickPartnerFromResults(nullptr, suppliers), Failure) << "he is told why he sees none";

    // Who names a partner exactly gets him.
    const Dataset one = FormDM->MainConnection->select("select * from BM_WLDW where BM = '1'");
    EXPECT_EQ(PickPartnerFromResults(nullptr, one).text("BM"), "1");
}

TEST_P(Dialogs, EnterTakesTheDrugWhoseInitialsWereTyped) {
    // Both drugs now match blf and 0201 stands first, but the initials of 0202 are exactly what
    // was typed, so Enter takes that one.
    run->execute("update BM_YP set JP = 'BLF' where BM = '0202'");
    dialogHook = [](QDialog& dialog) {
        EXPECT_EQ(listed(dialog), QStringList({"0201", "0202"}));
        QTest::keyClick(box(dialog), Qt::Key_Return);
    };
    EXPECT_EQ(PickDrugFromResults(nullptr, FindDrugs("blf")).text("BM"), "0202");
}

TEST_P(Dialogs, DrugsInStockHaveThePriceOfTheirDepartment) {
    run->execute("update BM_YP set LSJ = 9.8, CBJJ = 5");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL) values ('02', '0201', '0101', 'A', 5), "
        "('02', '0201', '0102', 'A', 5), ('02', '0201', '0201', 'A', 5), ('01', '0101', '0101', 'A', 5)");
    // Department 02 has a price of its own for 0101. For 0102 the row exists but its LSJ is null,
    // and 0201 has no row.
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ, HYJ) values ('02', '0101', 10.5, 0), "
                 "('02', '0102', null, 9)");
    QStringList prices;
    dialogHook = [&](QDialog& dialog) {
        const auto* grid = dialog.findChild<DataGrid*>("DBGridEh1");
        // The price is the sixth column of the grid; its field is asked for because it depends on
        // the request.
        for (int i = 0; i < grid->dataset()->count(); ++i)
            prices << QString::number(grid->dataset()->at(i).number(grid->columns().at(5).field));
    };
    // Where the department has no LSJ, the 9.8 of the drug itself counts, so 02 shows 10.5, 9.8
    // and 9.8. Department 01 stocks one drug and has no price row. CBJJ is 5 throughout, as
    // YP_Price is given none here.
    for (const auto& [department, column, shown] :
         {std::tuple("02", "LSJ", "10.5 9.8 9.8"), {"01", "LSJ", "9.8"}, {"02", "CBJJ", "5 5 5"}}) {
        prices.clear();
        ChooseStockDrugs(nullptr, {.department = department, .priceColumn = column});
        EXPECT_EQ(prices.join(" "), shown) << department << column;
    }
}

TEST_P(Dialogs, AnImportKeepsTheColumnsThatOthersHaveChosen) {
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    Dataset sheet({{"A", FieldType::Text, 20}}), rows = Dataset::ofTable("BM_YP");
    sheet.append().set("A", "1");
    const QTemporaryDir folder;
    const QString file = folder.filePath("drugs.xlsx");
    TCovExcel{sheet, {{"A", "甲"}}, file, {}}.Export();
    dialogHook = [&](QDialog& dialog) {
        auto* name = dialog.findChild<QLineEdit*>("Edit_File");
        name->setText(file);
        // Enter in the file name reads the workbook, after which the grid holds one row for each
        // field that can be filled.
        QTest::keyClick(name, Qt::Key_Return);
        Dataset& mapping = *dialog.findChild<DataGrid*>("DBGridEh1")->dataset();
        for (int i = 0; i < mapping.count(); ++i)
            mapping.at(i).set("LM", "A");
        dialog.findChild<QPushButton*>("btImport")->click();
    };
    ImportData(nullptr, "T", {{"BM", "编码"}, {"LSJ", "零售价"}}, rows, {});
    // The second import knows one field, but the choice saved for BM has to stay, so two rows
    // remain and not one.
    ImportData(nullptr, "T", {{"LSJ", "零售价"}}, rows, {}); // he may not see the first one
    EXPECT_EQ(run->value("select count(*) from GG_IMPORT where MC = 'T'").toInt(), 2);
}

// As a line takes them that gets its batch by itself.
TEST_P(Dialogs, ABatchInTwoStorehousesIsOfferedFromTheFirstOne) {
    // The later storehouse is stored first, so the order of insertion can't produce the expected
    // answer.
    for (const char* storehouse : {"0102", "0101"})
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL) values ('01', ?, '0101', 'A', 5)",
                     {storehouse});
    dialogHook = [](QDialog& dialog) { QTest::keyClick(box(dialog), Qt::Key_Return); };
    // No storehouse is given, so the batches of the whole department are offered, and Enter takes
    // the first row.
    const auto chosen = ChooseBatch(nullptr, "01", {}, "0101", "THD");
    // Without a choice there would be nothing to look into on the next line, so the test stops
    // here.
    ASSERT_TRUE(chosen);
    EXPECT_EQ(chosen->storehouse, "0101");
}

TEST_P(Dialogs, AnExpiredBatchIsTheLastThatCustomersBringBack) {
    // A has long expired and B has not. Enter takes the first row, so the result shows the order:
    // for XTD the valid batch leads, for THD the expired one.
    for (const auto& [batch, expires] : {std::pair("A", "2020-01-01"), {"B", "2099-01-01"}})
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL, YXQZ) values ('01', '0101', '0101', "
            "?, 5, ?)",
            {batch, expires});
    dialogHook = [](QDialog& dialog) { QTest::keyClick(box(dialog), Qt::Key_Return); };
    for (const auto& [kind, batch] : {std::pair("XTD", "B"), {"THD", "A"}})
        EXPECT_EQ(ChooseBatch(nullptr, "01", {}, "0101", kind)->batch, batch) << kind;
}

TEST_P(Dialogs, SearchesOnlyOnEnterWhenTheAccountSetSaysSo) {
    FormDM->ForcePage = true;
    dialogHook = [](QDialog& dialog) {
        QTest::keyClicks(box(dialog), "blf");
        // Time enough for a search that starts by itself to show up; the four drugs must still be
        // there.
        QTest::qWait(200);
        EXPECT_EQ(listed(dialog).size(), 4);
        // The first Enter searches and the second takes the row, whereas elsewhere a single Enter
        // does both.
        QTest::keyClick(box(dialog), Qt::Key_Return);
        EXPECT_EQ(listed(dialog), QStringList("0201"));
        QTest::keyClick(box(dialog), Qt::Key_Return);
    };
    EXPECT_EQ(ChooseDrugs(nullptr, {.single = true}), QStringList("0201"));
}

TEST_P(Dialogs, WhoTriesAgainAfterALostServerTakesWhatHeLooksFor) {
    bool isAway = false;
    // A picker of its own, because its search has to fail on demand. isAway is false while the
    // dialog opens, so a full list starting with 0101 stands there when the server goes.
    Picker picker(nullptr, {.name = "TFormTest",
                            .columns = {{.field = "BM"}, {.field = "MC"}},
                            .find = [&](const PickerSearch& search) {
                                if (isAway)
                                    throw Failure("重连数据库发生错误");
                                return FormDM->MainConnection->select(
                                    "select BM, MC from BM_YP where JP like ? order by BM",
                                    {search.text.toUpper() + "%"}, "BM_YP");
                            }});
    int failed = 0;
    messageBoxHook = [&](const QString&, QMessageBox::StandardButtons) {
        ++failed;
        return QMessageBox::Ok;
    };
    dialogHook = [&](QDialog& dialog) {
        isAway = true;
        QTest::keyClicks(box(dialog), "blf");
        QTest::keyClick(box(dialog), Qt::Key_Return);
        // Enter runs the failed search once, shows one message and leaves the dialog open without
        // a choice.
        EXPECT_EQ(failed, 1);
        EXPECT_EQ(dialog.result(), QDialog::Rejected);
        isAway = false;
        // The second Enter has to search again. If it trusted the list still standing there, it
        // would take 0101 instead of 0201.
        QTest::keyClick(box(dialog), Qt::Key_Return);
    };
    EXPECT_TRUE(picker.choose());
    EXPECT_EQ(picker.row().text("BM"), "0201");
}

// Each dialog has its own SQL; both databases must understand it, whatever is typed.
TEST_P(Dialogs, AllListsTakeAnyText) {
    run->execute("insert into RKD_ZB (ID, BMBM, SH, XJS) values ('R1', '01', 'T', 5)");
    Dataset receipt = Dataset::ofTable("RKD_ZB"), lines = Dataset::ofTable("RKD_MX");
    receipt.open(*FormDM->MainConnection, "RKD_ZB", "ID = 'R1'");
    lines.append().set("YPBM", "0101");
    // The record lists are asked twice, for the drug alone and for one batch in one storehouse, as
    // the narrower scope adds conditions to the query.
    const DrugScope any{.drug = "0101"};
    const DrugScope one{.drug = "0101", .department = "01", .storehouse = "0101", .batch = "A"};

    QStringList said;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said << text;
        return QMessageBox::Ok;
    };
    int opened = 0;
    dialogHook = [&](QDialog& dialog) {
        ++opened;
        // Dialogs that are no Picker are just opened and counted. The last text holds wildcards, a
        // quote and a question mark, which mean something in SQL and must be taken as plain text.
        if (auto* picker = dynamic_cast<Picker*>(&dialog))
            for (const char* text : {"0", "阿", "%_!'?"}) {
                box(dialog)->setText(text);
                picker->search();
            }
        // Checked in each dialog so that the failure names the one that complained; clearing keeps
        // the next dialog from being blamed for it.
        EXPECT_EQ(said, QStringList()) << qPrintable(dialog.objectName());
        said.clear();
    };
    PickDrugFromResults(nullptr, FormDM->MainConnection->select("select * from BM_YP"), {"LSJ"});
    ChooseStockDrugs(nullptr, {.department = "01", .storehouse = "0101", .priceColumn = "LSJ"});
    ChooseBatch(nullptr, "01", "0101", "0101", "XSD");
    ChoosePartner(nullptr, "GHS");
    ChoosePartner(nullptr, "KH");
    ChooseStorehouse(nullptr, "01");
    ChooseDepartment(nullptr);
    ChooseEmployee(nullptr, "员工");
    ChooseCode(nullptr, "报损原因", "BM_BSYY");
    ChooseAccount(nullptr);
    ChooseLeafAccount(nullptr);
    for (const char* kind : {"DW", "BM", "YG"})
        ChooseAuxItem(nullptr, kind);
    for (const char* table : {"RKD_ZB", "DBD_ZB"})
        ChooseReferenceDocument(nullptr, {.table = table, .partner = "1", .columns = {"RQ", "ZHJ"}});
    ShowSettlementHistory(nullptr, receipt.at(0), "RKD");
    SearchInDocument(nullptr, lines);
    for (const DrugRecords records : {DrugRecords::Receipts, DrugRecords::Sales, DrugRecords::Borrowed,
                                      DrugRecords::Lent, DrugRecords::Distribution}) {
        ShowDrugRecords(nullptr, records, any);
        ShowDrugRecords(nullptr, records, one);
    }
    // Eleven single calls, three kinds of items, two reference documents, the history, the search
    // and ten record lists make 28. Whoever adds a call here has to raise the number.
    EXPECT_EQ(opened, 28);
    // Catches a message that comes after the last dialog's hook has run.
    EXPECT_EQ(said, QStringList());
}

TEST_P(Dialogs, AnAccountsEmployeeIsFoundByInitials) {
    // The employee is stored without initials, so wt has to be worked out from the name.
    run->execute("insert into BM_YG (BM, MC, QY_FLAG) values ('0098', '吴婷', 'T')");
    dialogHook = [](QDialog& dialog) {
        auto& picker = dynamic_cast<Picker&>(dialog);
        dialog.findChild<QLineEdit*>("Edit1")->setText("wt");
        picker.search();
        dialog.findChild<QPushButton*>("btOK")->click();
    };
    EXPECT_EQ(ChooseAuxItem(nullptr, "YG")->code, "0098");
}

TEST_P(Dialogs, ClearedConditionsAskForNothing) {
    run->execute("insert into GG_CXXM (BB, XH, MC, ZD, LX) values ('T', 1, '编号', 'Z.ID', 'C')");
    dialogHook = [](QDialog& dialog) {
        // This operator needs no value, so the row is a condition by itself. Clearing must take
        // back the operator too, or the text would not come out empty.
        dialog.findChild<DataGrid*>()->dataset()->at(0).set("YSF", "为空");
        for (const char* button : {"btClear", "btOK"})
            dialog.findChild<QPushButton*>(button)->click();
    };
    const ConditionRequest request{.list = "T"};
    EXPECT_EQ(ChooseConditions(nullptr, request)->text, "");
}

// Whoever cancels an import may begin it again.
TEST_P(Dialogs, ACancelledImportLeavesNothingBehind) {
    Dataset sheet({{"BM", FieldType::Text, 20}, {"YS", FieldType::Text, 20}}),
        rows = Dataset::ofTable("BM_YP");
    for (const char* code : {"A1", "A2"})
        sheet.append().set("BM", code);
    const QTemporaryDir folder;
    const QString file = folder.filePath("drugs.xlsx");
    TCovExcel{sheet, {{"BM", "编码"}, {"YS", "颜色"}}, file, {}}.Export();
    dialogHook = [&](QDialog& dialog) {
        auto* name = dialog.findChild<QLineEdit*>("Edit_File");
        name->setText(file);
        QTest::keyClick(name, Qt::Key_Return);
        // The workbook has a column that no field can take, and the user is told its name before
        // he imports.
        EXPECT_TRUE(dialog.findChild<QLabel*>("Label_Message")->text().endsWith("不导入的列：颜色"));
        for (int tries = 0; tries < 2; ++tries)
            dialog.findChild<QPushButton*>("btImport")->click();
    };
    int read = 0;
    // known is held by value, so a copy of this function has its own list. Each try needs a fresh
    // copy: if the second went on with the list of the first, A1 would be refused as already
    // there. read is shared, so the cancelling happens just once.
    const auto complete = [&read, known = QStringList()](const Row& row) mutable {
        if (known.contains(row.text("BM")))
            throw Failure("该编码已存在!");
        known << row.text("BM");
        // The progress dialog belongs to the import and isn't handed out, so it is looked for
        // among the widgets of the program.
        for (QWidget* widget : QApplication::allWidgets())
            if (auto* progress = qobject_cast<QProgressDialog*>(widget); progress && read == 0)
                progress->cancel();
        ++read;
    };
    EXPECT_EQ(ImportData(nullptr, "BM_YP", {{"BM", "编码"}}, rows, complete), 2);
}

TEST_P(Dialogs, BusinessScopesKeepTheirOrder) {
    const Dataset scopes = FormDM->MainConnection->select("select MC from BM_JYFW order by BM");
    ASSERT_GE(scopes.count(), 3);
    const QString first = scopes.at(0).text("MC"), third = scopes.at(2).text("MC");
    dialogHook = [&](QDialog& dialog) { answerPicker(dialog, {first}); };
    // third was chosen before and first is added now, but the result follows the order of the
    // table and not that of choosing.
    EXPECT_EQ(ChooseBusinessScopes(nullptr, third), first + "、" + third);
}

TEST_P(Dialogs, AccountsOpenAtTheirClass) {
    dialogHook = [](QDialog& dialog) {
        // Tabs count from 0, so class 2 stands at index 1.
        EXPECT_EQ(dialog.findChild<QTabBar*>("TabControl1")->currentIndex(), 1)
            << "or a click on the first class would do nothing";
    };
    ChooseAccount(nullptr, "2");
}

TEST_P(Dialogs, ACodeTypedOnTheChartIsTheAccountAndNotTheMarkedOne) {
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Ok; };
    // 1002 exists and is returned. 77 doesn't, and then nothing may be chosen, least of all the
    // row that happens to be marked.
    for (const auto& [typed, expected] : {std::pair("1002", "1002"), {"77", ""}}) {
        dialogHook = [typed](QDialog& dialog) {
            dialog.show();
            auto* grid = dialog.findChild<DataGrid*>();
            QTest::keyClicks(grid, typed);
            QTest::keyClick(grid, Qt::Key_Return);
        };
        const auto account = ChooseAccount(nullptr);
        // The last entry of the path is the code of the account itself.
        EXPECT_EQ(account ? account->path.last() : QString(), expected);
    }
}

TEST_P(Dialogs, WhoOnlyChoosesAnAccountReachesNothingElseByKeys) {
    int opened = 0;
    dialogHook = [&](QDialog& dialog) {
        // The hook would also run for a dialog opened by the keys below. It returns at once then,
        // so the count shows the mistake without going round in circles.
        if (++opened > 1)
            return;
        dialog.show();
        auto* grid = dialog.findChild<DataGrid*>();
        for (const Qt::Key key : {Qt::Key_I, Qt::Key_E})
            QTest::keyClick(grid, key, Qt::AltModifier);
        // The keys must not have closed or hidden the chart either.
        EXPECT_TRUE(grid->isVisible());
    };
    ChooseAccount(nullptr);
    EXPECT_EQ(opened, 1);
}

// TEST_P merely describes tests; this makes real ones of them for each database. It may follow
// them, as googletest joins the two when the program starts.
INSTANTIATE_ON_BOTH(Dialogs);

} // namespace
