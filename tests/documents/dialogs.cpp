/*
 * Runs the document dialogs and the sheet import helpers against real tables, once per database,
 * and checks what they return and what they leave in the datasets. A test puts a lambda in
 * dialogHook to play the user, calls the function that opens the dialog, and then looks at the
 * result. Message boxes never wait for a click: a second hook answers Ok and keeps their texts in
 * order. The hooks are shared by all tests and their lambdas capture locals by reference, so each
 * test sets its own and the fixture clears them at the end.
 */
#include "documents/dialogs/dialogs.h"
#include "core/excel/excelreader.h"
#include "core/rules/passwords.h"
#include "core/ui/datagrid.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/supervision.h"
#include "masterdata/pickers/importcolumns.h"
#include "masterdata/pickers/importrows.h"
#include "tests/support/pickers.h"
#include "tests/support/run.h"

#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

namespace {

class DocumentDialogs : public RunOnBothDatabases {
protected:
    // The base must be set up first, as it is what gives the tests their database. The hook
    // captures this, so it must not outlive the fixture object.
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Ok;
        };
    }
    // Drops the lambdas before the locals and the fixture that they refer to can be used again by
    // a dialog of the next test.
    void TearDown() override {
        dialogHook = nullptr;
        messageBoxHook = nullptr;
    }

    // Puts the whole text in at once and sends Return, which is what makes the dialog take the
    // entry. The box is looked up by object name, so renaming it in the dialog breaks the tests at
    // run time and not when compiling.
    static void enter(QDialog& dialog, const QString& box, const QString& text) {
        auto* edit = dialog.findChild<QLineEdit*>(box);
        edit->setText(text);
        QTest::keyClick(edit, Qt::Key_Return);
    }
    // Only clicks. A dialog that refuses its contents stays open, so a hook may go on and press
    // again. Being static with the hook's own signature, it can also be used as a hook itself.
    static void pressOk(QDialog& dialog) {
        dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
    }
    // Types into the current column of a row.
    static void type(DataGrid* grid, const QString& field, const QString& value, const QString& text) {
        // The field and value choose the row, but nothing here chooses the column: the dialog must
        // already stand on the one to be typed into. finishEntry ends the editing, so that the
        // value is in the dataset when the caller looks at it.
        Dataset* rows = grid->dataset();
        rows->setCurrent(rows->find({{field, value}}));
        QTest::keyClicks(grid, text);
        grid->finishEntry();
    }

    // Texts of the message boxes in the order they came. It grows through the whole test, so later
    // checks look at last() or count what has gathered up to there.
    QStringList said;
};

TEST_P(DocumentDialogs, SettlementIsSplitOverMethods) {
    // The methods come from the table that the database is delivered with, and are found by their
    // kind LX, so that the test depends on neither their codes nor their names.
    const Dataset methods = FormDM->MainConnection->select(
        "select * from BM_JSFS where QY_FLAG = 'T' order by BM", {}, "BM_JSFS");
    const QString cash = methods.find({{"LX", 0}}).text("MC"), bank = methods.find({{"LX", 1}}).text("MC");
    const QString card = methods.find({{"LX", 3}}).text("MC");
    Dataset header = Dataset::ofTable("XTD_ZB"), lines = Dataset::ofTable("XTD_JS");
    const Row head = header.append();
    // YJS is the amount due and WJS what is still open: 100 each, as nothing has been settled yet.
    head.set("ID", "1");
    head.set("YJS", 100);
    head.set("WJS", 100);

    // This hook never presses OK, so the dialog counts as cancelled. WJS follows the typing at
    // once, 100 - 30 = 70, and must be back at 100 afterwards, with no lines and no XJS left
    // behind.
    dialogHook = [&](QDialog& dialog) {
        type(dialog.findChild<DataGrid*>(), "MC", cash, "30");
        EXPECT_EQ(head.number("WJS"), 70);
    };
    EXPECT_FALSE(AssignSettlement(nullptr, head, lines, methods));
    EXPECT_TRUE(lines.isEmpty());
    EXPECT_EQ(head.number("WJS"), 100);
    EXPECT_TRUE(head.isEmpty("XJS"));

    // The card row holds the insured 20 and refuses typing, which gives the first message. Cash 95
    // + 20 = 115 is over the 100 due, so the first OK gives the second message and leaves the
    // dialog open. Then 30 + 50 + 20 = 100 is accepted.
    dialogHook = [&](QDialog& dialog) {
        auto* grid = dialog.findChild<DataGrid*>();
        type(grid, "MC", card, "1"); // what the insurance gets is fixed
        type(grid, "MC", cash, "95");
        pressOk(dialog);
        type(grid, "MC", cash, "30");
        type(grid, "MC", bank, "50");
        pressOk(dialog);
    };
    EXPECT_TRUE(AssignSettlement(nullptr, head, lines, methods, {.upToDue = true, .insured = 20}));
    EXPECT_EQ(said, QStringList({"当前结算方式不能修改[结算金额]！", "[结算金额]合计不能大于[应付]！"}));
    ASSERT_EQ(lines.count(), 3);
    EXPECT_EQ(lines.sum("JSJE"), 100);
    // Lines are numbered from 1 and take the ID of the header.
    EXPECT_EQ(lines.at(2).integer("XH"), 3);
    EXPECT_EQ(lines.at(2).text("ID"), "1");
    // With several methods in use, the header names the method of kind 9 instead of one of the
    // three.
    EXPECT_EQ(head.text("JSFSBM"), methods.find({{"LX", 9}}).text("BM"));
    EXPECT_EQ(head.number("WJS"), 0);

    // Starts from the three lines that were just saved. OK without typing must keep the card's 20,
    // or the sum would fall to 80.
    dialogHook = pressOk;
    EXPECT_TRUE(AssignSettlement(nullptr, head, lines, methods, {.upToDue = true}));
    EXPECT_EQ(lines.sum("JSJE"), 100) << "a card that the insurance isn't asked about is a way like others";
}

TEST_P(DocumentDialogs, ReferenceDocumentsAreOfferedByTheirFilters) {
    // Late in the evening, so that a date range which stopped at the start of the last day would
    // miss these documents.
    const QString today = FormDM->BusinessDate.toString(Qt::ISODate) + " 23:10:00";
    // A1 passes every filter, A2 gets used as a source below, A3 isn't audited and B1 belongs to
    // another department.
    const char* orders[][3] = {{"A1", "01", "T"}, {"A2", "01", "T"}, {"A3", "01", "F"}, {"B1", "02", "T"}};
    for (const auto& [number, department, audited] : orders)
        run->execute("insert into DHD_ZB (ID, RQ, BMBM, SH) values (?, ?, ?, ?)",
                     {number, today, department, audited});
    // Records that receipt R1 was made from order A2. Mode 4 then leaves A2 out, while a request
    // without a mode still offers it.
    run->execute("insert into GG_DJLY (DJLX, DJID, LYLX, LYID) values ('RKD', 'R1', 'DHD', 'A2')");
    // Audited and in the right department, but too old for the dates that the dialog starts with,
    // so it must appear in none of the lists.
    run->execute("insert into DHD_ZB (ID, RQ, BMBM, SH) values ('A0', '2020-01-01 00:00:00', '01', 'T')");
    run->execute("insert into BM_BM (BM, MC, QY_FLAG) values ('02', '分店', 'T')");

    QStringList offered;
    // Notes what the grid offers and chooses nothing, which is why the call returns an empty
    // number.
    const auto list = [&](QDialog& dialog) {
        offered.clear();
        const Dataset* rows = dialog.findChild<DataGrid*>()->dataset();
        for (int i = 0; i < rows->count(); ++i)
            offered << rows->at(i).text("ID");
    };
    const ReferenceRequest orderRequest{
        .table = "DHD_ZB", .title = "采购订货单", .department = "01", .mode = 4};
    dialogHook = list;
    EXPECT_EQ(ChooseReferenceDocument(nullptr, orderRequest), "");
    EXPECT_EQ(offered, QStringList("A1"));
    ChooseReferenceDocument(nullptr, {.table = "DHD_ZB", .department = "01"});
    EXPECT_EQ(offered, QStringList({"A1", "A2"}));
    // From here on the user may see department 02 only, which also limits a request that names no
    // department. The rest of the test depends on this.
    run->becomeEmployee("0007", {}, {}, "'02'");
    ChooseReferenceDocument(nullptr, {.table = "DHD_ZB"});
    EXPECT_EQ(offered, QStringList("B1"));

    // A typed number finds a document whatever the filters say, but it must be audited, and one of his.
    dialogHook = [](QDialog& dialog) { EXPECT_THROW(answerPicker(dialog, {"A1"}), std::exception); };
    ChooseReferenceDocument(nullptr, orderRequest);
    // A3 is now one of his but still not audited, so it is refused. Once audited it is accepted,
    // although the request asks for department 01: the typed number passes over that filter.
    run->execute("update DHD_ZB set BMBM = '02' where ID = 'A3'");
    dialogHook = [](QDialog& dialog) { answerPicker(dialog, {"A3"}); };
    EXPECT_EQ(ChooseReferenceDocument(nullptr, orderRequest), "");
    run->execute("update DHD_ZB set SH = 'T' where ID = 'A3'");
    EXPECT_EQ(ChooseReferenceDocument(nullptr, orderRequest), "A3");

    // A warehouse sees what the shop that it serves has asked for, and nothing else of it or of others.
    const ReferenceRequest wanted{.table = "BHD_ZB", .department = "01", .toServe = true};
    // The user still has department 02 only. With toServe he gets N01 all the same, as the request
    // names 01, but not his own N02, and typing N03 is refused.
    for (const char* department : {"01", "02", "03"})
        run->execute("insert into BHD_ZB (ID, RQ, BMBM, SH) values (?, ?, ?, 'T')",
                     {QString("N") + department, today, department});
    dialogHook = list;
    ChooseReferenceDocument(nullptr, wanted);
    EXPECT_EQ(offered, QStringList("N01"));
    dialogHook = [](QDialog& dialog) { answerPicker(dialog, {"N01"}); };
    EXPECT_EQ(ChooseReferenceDocument(nullptr, wanted), "N01");
    dialogHook = [](QDialog& dialog) { EXPECT_THROW(answerPicker(dialog, {"N03"}), std::exception); };
    ChooseReferenceDocument(nullptr, wanted);
}

TEST_P(DocumentDialogs, SupervisionCodesBelongToTheirLine) {
    const QString first = "81234567890123456789", second = "1123456789012345";
    Dataset header = Dataset::ofTable("RKD_ZB"), lines = Dataset::ofTable("RKD_MX"),
            codes = Dataset::ofTable("JG_JGDTB");
    const Row head = header.append(), line = lines.append(), other = lines.append();
    head.set("ID", "R1");
    head.set("BMBM", "01");
    for (const Row& row : {line, other}) {
        row.set("YPBM", "0101");
        row.set("SCPH", "P1");
        row.set("SL", 7);
    }
    // The other line owns the second code before the dialog opens, so scanning it for this line
    // must count as a duplicate too: codes are unique in the document and not just in a line.
    AppendSupervisionCode(head, other, codes, "RKD", second, "1");

    // Five entries, of which two are good: the first code is taken, then refused when repeated,
    // the second belongs to the other line, "12" is no code, and the last is new. That makes three
    // messages, two of them about duplicates.
    dialogHook = [&](QDialog& dialog) {
        for (const QString& code : {first, first, second, QString("12"), QString("81234567890123456780")})
            enter(dialog, "Edit1", code);
    };
    InputSupervisionCodesIn(nullptr, "RKD", "PurchaseWareHouseIn", head, line, codes);
    EXPECT_EQ(said.count("该电子监管码重复(已扫过)！"), 2);
    EXPECT_EQ(said.size(), 3);
    // The number of codes replaces the 7 that was there, while the other line keeps its own
    // quantity.
    EXPECT_EQ(line.number("SL"), 2);
    EXPECT_EQ(other.number("SL"), 7);
    // UID is what ties a code to its line.
    EXPECT_EQ(codes.find({{"CODE", first}}).text("UID"), line.text("UID"));

    // What has come in and not gone out can be chosen for a line that takes it out.
    const auto store = [&](const char* kind, const QString& code, int state) {
        run->execute("insert into JG_JGDTB (DJLX, DJID, CODE, BMBM, YPBM, SCPH, ZT, SH) values (?, '1', ?, "
                     "'01', '0101', 'P1', ?, 'T')",
                     {kind, code, state});
    };
    store("RKD", "1000000000000001", 1);
    store("RKD", "1000000000000002", 1);
    store("XSD", "1000000000000002", 2);
    Dataset out = Dataset::ofTable("JG_JGDTB");
    // Unties the line from the codes scanned in above.
    line.set("UID", "");
    // Called twice, one call inside the other: clicking btStock in the scanning dialog opens the
    // picker, which comes through the same hook. The object name tells them apart.
    dialogHook = [&](QDialog& dialog) {
        if (dialog.objectName() == "TFormInputJGBM2")
            return dialog.findChild<QPushButton*>("btStock")->click();
        EXPECT_EQ(dialog.findChild<DataGrid*>()->dataset()->count(), 1);
        answerPicker(dialog, {"1000000000000001"});
    };
    InputSupervisionCodesOut(nullptr, "THD", head, line, out);
    ASSERT_EQ(out.count(), 1);
    EXPECT_EQ(out.at(0).integer("ZT"), 2);
    // Still the 2 from scanning in, though one code was chosen here.
    EXPECT_EQ(line.number("SL"), 2);

    run->execute("insert into BM_YP (BM, MC) values ('0101', '阿莫西林')");
    // The code is in stock for drug 0101 but the line now asks for 0102. It must be refused with a
    // message that gives the name of the drug the code belongs to, hence the row in BM_YP.
    other.set("YPBM", "0102");
    out.removeAll();
    dialogHook = [&](QDialog& dialog) { enter(dialog, "Edit1", "1000000000000001"); };
    InputSupervisionCodesOut(nullptr, "THD", head, other, out);
    EXPECT_TRUE(said.last().contains("阿莫西林")) << "the wrong box";
    EXPECT_TRUE(out.isEmpty());
}

TEST_P(DocumentDialogs, ImportAddsGoodRowsAndNamesTheOthers) {
    run->execute("insert into BM_YP (BM, MC) values ('0101', '阿莫西林')");
    // Each column has its field, caption and whether it must be filled, then the index of the
    // sheet column it is read from. Index 2 is left out on purpose, so that fields don't simply
    // follow their position.
    const QList<ImportColumn> columns = {{{"YPBM", "药品编码", true}, 0},
                                         {{"SL", "数量", true}, 1},
                                         {{"YXQZ", "有效期至"}, 3},
                                         {{"SCPH", "生产批号"}, 4}};
    const QList<QVariantList> sheet = {{"编码", "数量"},
                                       {"0101", qint64(5), {}, QDate(2028, 1, 31), qint64(20260101)},
                                       {"0101", 0.1 + 0.2, {}, "2028.2.1"},
                                       {},
                                       {"9999", 1},
                                       {"0101"},
                                       {"0101", "五"},
                                       {"0101", 1, {}, "31/31"},
                                       {"0101", 1, {}, {}, QString(21, 'x')},
                                       {"0101", 100}};
    Dataset rows = Dataset::ofTable("RKD_MX");
    // A row that was there before, to show that an import adds to the document and leaves the rest
    // alone.
    rows.append().set("YPBM", "before");

    // Whatever is thrown here becomes the reason for refusing the row. The second throw comes
    // after YPMC has been set, so a half completed row must be taken out again as well.
    const auto complete = [](const Row& row) {
        if (row.text("YPBM") != "0101") // as a document whose supplier has codes of his own
            throw Failure("没有药品" + row.text("YPBM"));
        row.set("YPMC", "阿莫西林");
        if (row.number("SL") == 100)
            throw Failure("太多了！");
    };
    // The third call of the progress function answers false, when good rows have already been
    // read. These must not stay behind.
    int seen = 0;
    EXPECT_FALSE(importRows(sheet, 1, columns, rows, complete, [&] { return ++seen < 3; }));
    EXPECT_EQ(rows.count(), 1) << "a cancelled import adds nothing";

    const auto result = importRows(sheet, 1, columns, rows, complete, [] { return true; });
    ASSERT_TRUE(result);
    EXPECT_EQ(result->added, 2);
    ASSERT_EQ(rows.count(), 3);
    EXPECT_EQ(rows.at(1).text("YPMC"), "阿莫西林");
    EXPECT_EQ(rows.at(1).date("YXQZ"), QDate(2028, 1, 31));
    EXPECT_EQ(rows.at(1).text("SCPH"), "20260101");
    // 0.1 + 0.2 is 0.30000000000000004 as a double, so the exact comparison holds only if the
    // import rounds the quantity.
    EXPECT_EQ(rows.at(2).number("SL"), 0.3);
    EXPECT_EQ(rows.at(2).date("YXQZ"), QDate(2028, 2, 1));
    QList<int> refused;
    for (const auto& [line, reason] : result->refused) {
        refused << line;
        EXPECT_FALSE(reason.isEmpty());
    }
    EXPECT_EQ(refused, QList<int>({5, 6, 7, 8, 9, 10}));
    EXPECT_TRUE(result->refused.first().second.contains("9999"));
}

TEST_P(DocumentDialogs, AWorkbookSaysTheSameAsItsSheetShows) {
    run->execute("insert into BM_BM (BM, MC) values ('02', '东湖店'), ('03', '分店'), ('04', '分店')");
    struct Case {
        QVariant cell;
        const char* field;
        const char* read; // or a word of the refusal
        const char* title = "";
    };
    // Units are converted: 24 months are 24 / 12 * 365 = 730 days. A bare 36 needs a title that
    // says months or days, else it is refused as unclear. A rate of 0.1 means 10 percent unless
    // the title has a percent sign, and discounts of 0.9 and 9.5 become 90 and 95. A price may
    // lose far decimals, but 0.0456 turning into 0.05 is refused. Excel keeps 15 digits, so a
    // longer barcode read as a number can't be trusted, while one of 13 digits is written out in
    // full.
    const QList<Case> cases = {
        {"13%", "RT", "13"},
        {"¥1,200.50", "DJ", "1200.5"},
        {"3盒", "SL", "3"},
        {"24个月", "YXQX", "730"},
        {36, "YXQX", "1095", "保质期(月)"},
        {36, "YXQX", "36天还是36个月", "有效期"},
        {30, "YXQX", "30", "有效期限(天)"},
        {0.1, "RT", "10"},
        {0.1, "RT", "0.1", "税率(%)"},
        {0.9, "ZK", "90"},
        {9.5, "ZK", "95"},
        {1, "ZK", "100"},
        {"8.333333", "DJ", "8.33"},
        {0.0456, "LSJ", "[零售价]的值[0.0456]会变成0.05"},
        {2029.1, "YXQZ", "2029.10和2029.1"},
        {"3盒左右", "SL", "不是合法的数字"},
        {"2028-05-31 00:00", "YXQZ", "2028-05-31"},
        {"棉签\n(大)", "YPMC", "棉签(大)"},
        {1.10101195608151e17, "YPTM", "A2：Excel只记住"},
        {"1.10101E+17", "YPTM", "前15位"},
        {6901234567892.0, "YPTM", "6901234567892"},
        {QVariant::fromValue(CellFault{"#REF!"}), "YPGG", "[规格]单元格A2：#REF!"},
    };
    // Imports a sheet of one column: a title, the cell and a line of totals. Gives the field's
    // text, or the reason if the cell was refused. The totals line must be skipped and not
    // refused, or its reason would come back in place of a good value.
    const auto import = [](Dataset& rows, const char* field, const QVariant& cell, const char* title = "") {
        const ImportColumn column = {{field, rows.column(field).caption}, 0, title};
        const auto result =
            importRows({{"标题"}, {cell}, {"合计"}}, 1, {column}, rows, {}, [] { return true; });
        return result->refused.isEmpty() ? rows.at(0).text(field) : result->refused.first().second;
    };
    for (const Case& wanted : cases) {
        Dataset rows = Dataset::ofTable("RKD_MX");
        const QString read = import(rows, wanted.field, wanted.cell, wanted.title);
        // Contained and not equal, as a refusal is given by a few of its words.
        EXPECT_TRUE(read.contains(wanted.read)) << wanted.read << ": " << read.toStdString();
        EXPECT_LE(rows.count(), 1) << "a sum is no row";
    }
    // A department may be written as code, name or both, and ends up as its code. A name that two
    // departments share is refused, since either could be meant.
    for (const auto& [cell, read] :
         {std::pair("02", "02"), {"东湖店", "02"}, {"02 东湖店", "02"}, {"分店", "有2个叫[分店]"}}) {
        Dataset rows = Dataset::ofTable("BM_YG");
        EXPECT_TRUE(import(rows, "BMBM", cell).contains(read)) << cell;
    }
}

TEST_P(DocumentDialogs, ColumnsAreFoundByTheirTitles) {
    const QList<ImportField> fields = {{"YPBM", "药品编码"}, {"YPMC", "药品名称"},    {"SCPH", "生产批号"},
                                       {"SL", "数量"},       {"DJ", "单价"},          {"DJ_HS", "含税单价"},
                                       {"YXQZ", "有效期至"}, {"HYJB", "会员级别编码"}};
    // titleRow counts from 1, and 0 means that the sheet has no titles, in which case columns are
    // called by their letters. Both lists of names follow the order of the fields, with an empty
    // name for a field without a column.
    struct Case {
        QList<QVariantList> sheet;
        QStringList earlier;
        int titleRow;
        QStringList columns; // of the fields
    };
    // Titles may stand below a heading, contain spaces and line breaks, or spread over two rows:
    // then the lower row counts, gaps are filled from the upper one, and a lower title that occurs
    // twice is joined with the one above it, as in 会员级别 + 编码. Codes and names of suppliers or
    // customers aren't taken for those of the drug. Earlier choices hold only where they exist in
    // this sheet's way of naming, so titles are dropped when it goes by letters.
    const QList<Case> cases = {
        {{{"发货单"},
          {},
          {"序号", "编 码", "品名", "批号", "数量(盒)", "单价\n(元)", "单价(含税)", "效期"},
          {1, "01"}},
         {"A"},
         3,
         {"编 码", "品名", "批号", "数量(盒)", "单价\n(元)", "单价(含税)", "效期"}},
        {{{{}, "编码"}, {1, "0101"}}, {"A"}, 1, {"编码"}},
        {{{"0101", 5}, {"0102", 6}}, {"A", "", "", "B"}, 0, {"A", "", "", "B"}},
        {{{"编码", "名称", "入库", {}}, {{}, {}, "数量", "单价"}, {"0101", "甲", 1, 2}},
         {},
         2,
         {"编码", "名称", "", "数量", "单价"}},
        {{{"编码", "会员级别", {}}, {"编码", "编码", "名称"}},
         {},
         2,
         {"编码", "名称", "", "", "", "", "", "会员级别编码"}},
        {{{"供应商编码", "客户名称", "商品代码", "品名"}}, {}, 1, {"商品代码", "品名"}},
        {{{"货品", "个数"}, {"0101", 5}}, {"货品", "", "", "个数"}, 0, {}},
    };
    for (const Case& wanted : cases) {
        const int titleRow = SheetColumns::titleRowOf(wanted.sheet, fields);
        EXPECT_EQ(titleRow, wanted.titleRow);
        QStringList names = SheetColumns(wanted.sheet, titleRow).namesOf(fields, wanted.earlier);
        // Fields at the end that found no column are cut off, so that the cases needn't list them.
        while (!names.isEmpty() && names.last().isEmpty())
            names.removeLast();
        EXPECT_EQ(names.join(';').toStdString(), wanted.columns.join(';').toStdString());
    }
    // Nothing in this sheet is recognised as a title by itself. Told that row 1 has the titles, it
    // takes up the earlier choice for the fourth field.
    EXPECT_EQ(SheetColumns(cases.last().sheet, 1).namesOf(fields, cases.last().earlier).value(3), "个数")
        << "as it was chosen for the last workbook";
}

TEST_P(DocumentDialogs, ConditionsAreMadeFromDefinitionsWithBoundValues) {
    run->execute(
        "insert into GG_CXXM (BB, XH, MC, ZD, LX) values ('T', 1, '编号', 'Z.ID', 'C'), "
        "('T', 2, '日期', 'Z.RQ', 'D'), ('T', 3, '金额', 'JE', 'N'), ('T', 4, '坏', '1=1) or (1', 'C'), "
        "('T', 5, '经办人', 'Z.JBRMC', 'C'), ('T', 6, '供货商', 'Z.DWMC', 'C'), "
        "('T', 7, '药品', 'Y.MC', 'C')");
    // The numbers differ only where "_" would match any character in LIKE. The times lie on both
    // edges of a day: 23:59 still belongs to the 5th, and midnight already to the 6th.
    const char* documents[][6] = {{"A_1", "2026-03-05 23:59:00", "10", "李莉", "S1", "仁和"},
                                  {"AX1", "2026-03-06 00:00:00", "20", "王五", "S2", "仁和"},
                                  {"B", "2026-03-05 00:00:00", "30", "李丽", "S1", "安康"}};
    for (const auto& [number, moment, amount, handler, code, supplier] : documents)
        run->execute("insert into RKD_ZB (ID, RQ, ZHJ, JBRMC, DWBM, DWMC) values (?, ?, ?, ?, ?, ?)",
                     {number, moment, QString(amount).toDouble(), handler, code, supplier});
    // People, suppliers and drugs have since been renamed: the first document has 李莉 and 仁和
    // written in it, where the master data now say 李丽 and 安康. GG_SCBM holds the former names.
    run->execute("insert into BM_YG (BM, MC, BMBM) values ('77', '李丽', '01')");
    run->execute("insert into BM_WLDW (BM, MC, HYJB) values ('S1', '安康', '7'), ('S2', '仁和', '8')");
    run->execute("insert into BM_HYJB (BM, MC) values ('7', '银卡会员'), ('8', '白金会员')");
    run->execute("insert into BM_YP (BM, MC) values ('Y1', '羟氨苄青霉素'), ('Y2', '头孢')");
    run->execute("insert into GG_SCBM (TableName, BM) values ('BM_YG.77', '李莉'), "
                 "('BM_WLDW.S1', '仁和'), ('BM_YP.Y1', '阿莫西林')"); // were called so

    const ConditionRequest request{.list = "T", .columns = {{"JE", "Z.ZHJ"}}}, ofMembers{.list = "HYGL"};
    // The condition is put straight after "where", so the aliases Z and Y must be those that the
    // definitions use in their columns.
    const QString receipts = "select Z.ID from RKD_ZB Z where ";
    const QHash<QString, QString> records = {{"会员级别", "select BM as ID from BM_WLDW where "},
                                             {"药品", "select Y.BM as ID from BM_YP Y where "}};
    struct Case {
        const char* field;
        const char* comparison;
        const char* value;
        QStringList found;
    };
    // "a_" finds A_1 alone, so "_" is taken literally and case is ignored. Dates compare by whole
    // days: after the 5th leaves only AX1. A document is found by the name written in it or by the
    // present one, so 安康 also finds A_1, and a negated comparison must exclude both. A drug is
    // found by its former name too, and a member level by code, name or both together.
    const QList<Case> cases = {{"编号", "包含", "a_", {"A_1"}},
                               {"编号", "包含", "' or '1'='1", {}},
                               {"日期", "等于", "2026.3.5", {"A_1", "B"}},
                               {"日期", "大于", "20260305", {"AX1"}},
                               {"日期", "小于等于", "20260305", {"A_1", "B"}},
                               {"金额", "大于等于", "20", {"AX1", "B"}},
                               {"经办人", "等于", "李丽", {"A_1", "B"}},
                               {"经办人", "不包含", "丽", {"AX1"}},
                               {"供货商", "包含", "安康", {"A_1", "B"}},
                               {"供货商", "包含", "仁和", {"A_1", "AX1"}},
                               {"供货商", "不等于", "安康", {"AX1"}},
                               {"药品", "包含", "羟氨苄", {"Y1"}},
                               {"药品", "开头是", "阿莫", {"Y1"}},
                               {"药品", "不包含", "阿莫", {"Y2"}},
                               {"会员级别", "包含", "银卡", {"S1"}},
                               {"会员级别", "等于", "7", {"S1"}},
                               {"会员级别", "等于", "7 银卡会员", {"S1"}}};
    for (const Case& wanted : cases) {
        // Set anew in each turn, as it refers to the case of that turn. The row is filled through
        // the dataset, since typing is tested further down.
        dialogHook = [&](QDialog& dialog) {
            const Row row = dialog.findChild<DataGrid*>()->dataset()->find({{"MC", wanted.field}});
            row.set("YSF", wanted.comparison);
            row.set("Z1", wanted.value);
            dialog.findChild<QPushButton*>("btOK")->click();
        };
        const auto condition =
            ChooseConditions(nullptr, QString(wanted.field) == "会员级别" ? ofMembers : request);
        ASSERT_TRUE(condition) << wanted.field;
        // The values must be bound in the order the condition gives them, as the SQL holds only
        // their places.
        const Dataset rows = FormDM->MainConnection->select(
            records.value(wanted.field, receipts) + condition->sql + " order by ID", condition->values);
        QStringList found;
        for (int i = 0; i < rows.count(); ++i)
            found << rows.at(i).text("ID");
        EXPECT_EQ(found, wanted.found) << wanted.field << wanted.comparison << wanted.value;
    }

    // Enter leads from value to value, and what is no column isn't offered.
    dialogHook = [](QDialog& dialog) {
        auto* grid = dialog.findChild<DataGrid*>();
        // Seven definitions were inserted, and the one whose ZD is an expression is left out.
        EXPECT_EQ(grid->dataset()->count(), 6);
        for (const char* text : {"A", "20260305"}) {
            QTest::keyClicks(grid, text);
            QTest::keyClick(grid, Qt::Key_Return);
        }
        dialog.findChild<QPushButton*>("btOK")->click();
    };
    // No comparison was chosen, so this also fixes the defaults: contains for text and equals for
    // dates.
    EXPECT_EQ(ChooseConditions(nullptr, request)->text, "编号包含A，日期等于20260305");

    // Kept ones come back the next time.
    dialogHook = [&](QDialog& dialog) {
        // The tick makes the dialog keep its conditions. The second call only presses OK, so all
        // it returns must come from what the first one kept.
        dialog.findChild<QAbstractButton*>("CheckBox1")->setChecked(true);
        dialog.findChild<DataGrid*>()->dataset()->find({{"MC", "编号"}}).set("Z1", "A");
        dialog.findChild<QPushButton*>("btOK")->click();
    };
    const auto first = ChooseConditions(nullptr, request);
    dialogHook = [](QDialog& dialog) { dialog.findChild<QPushButton*>("btOK")->click(); };
    const auto again = ChooseConditions(nullptr, request);
    ASSERT_TRUE(first && again);
    EXPECT_EQ(again->sql, first->sql);
    EXPECT_EQ(again->text, "编号包含A");
    EXPECT_EQ(again->values, QVariantList{"%A%"});
}

TEST_P(DocumentDialogs, OnlyTheRightPersonSigns) {
    // 张红 works in 0101, a section of 01, and has two posts in one field, so both the section and
    // the single post must be recognised. 李明 is in 01 itself but doesn't hold the post. The
    // password is stored as its hash.
    run->execute("insert into BM_YG (BM, MC, BMBM, GW, MM, QY_FLAG) values ('0011', '张红', '0101', "
                 "'库管岗,收货岗', ?, 'T'), "
                 "('0012', '李明', '01', '销售岗', '', 'T')",
                 {hashPassword("secret")});
    dialogHook = [&](QDialog& dialog) {
        auto* people = dialog.findChild<QComboBox*>("ComboBox1");
        EXPECT_EQ(people->currentText(), "0000 管理员") << "the user, as he holds the post";
        EXPECT_LT(people->findText("0012 李明"), 0);
        people->setCurrentText("0011 张红");
        dialog.findChild<QLineEdit*>("Edit1")->setText("wrong");
        // The wrong password gives a message and leaves the dialog open with the person still
        // chosen, so only the password is entered again.
        pressOk(dialog);
        EXPECT_TRUE(dialog.isVisible());
        dialog.findChild<QLineEdit*>("Edit1")->setText("secret");
        pressOk(dialog);
    };
    const auto signer = SignOff(nullptr, "01", "库管岗");
    ASSERT_TRUE(signer);
    EXPECT_EQ(signer->code, "0011");
    EXPECT_EQ(said, QStringList("密码错,请重新填写！"));
    EXPECT_FALSE(SignOff(nullptr, "01", "质管岗"));
    EXPECT_TRUE(said.last().contains("设置[质管岗]")) << "nobody holds the post yet";
}

TEST_P(DocumentDialogs, LoansOfADrugAddUpToWhatIsStillOut) {
    const QDateTime now(FormDM->BusinessDate, QTime(12, 0));
    // FL makes 0105 a section of 01, so what it borrows counts for 01.
    run->execute("insert into BM_BM (BM, MC, FL, LX, QY_FLAG) values ('0105', '内科', '01', '科室', 'T')");
    run->execute("insert into QCKCD_ZB (ID, RQ, BMBM, SH) values ('Q', ?, '01', 'T')", {now});
    run->execute("insert into QCKCD_MX (ID, XH, YPBM, JRSL) values ('Q', 1, '0101', 5)");
    // O1 borrows 3 and C1, of type 1, gives 3 back, while C2 lends 3 out. O2 isn't audited and O3
    // belongs to department 02, so neither may count.
    const char* documents[][5] = {{"ORD", "O1", "0", "0105", "T"},
                                  {"OCD", "C1", "1", "01", "T"},
                                  {"OCD", "C2", "0", "01", "T"},
                                  {"ORD", "O2", "0", "01", "F"},
                                  {"ORD", "O3", "0", "02", "T"}};
    for (const auto& [kind, number, type, department, audited] : documents) {
        // A table name can't be a bound value, so the kind is put into the text and only the rest
        // is bound.
        run->execute(QString("insert into %1_ZB (ID, RQ, LX, BMBM, SH) values (?, ?, ?, ?, ?)").arg(kind),
                     {number, now, type, department, audited});
        run->execute(QString("insert into %1_MX (ID, XH, YPBM, SL) values (?, 1, '0101', 3)").arg(kind),
                     {number});
    }
    double sum = 0;
    dialogHook = [&](QDialog& dialog) {
        const auto& loans = *dialog.findChild<DataGrid*>();
        sum = loans.dataset()->sum("SL");
        EXPECT_EQ(loans.cellText(0, "RQ"), now.date().toString(Qt::ISODate)) << "without the time";
    };
    ShowDrugRecords(nullptr, DrugRecords::Borrowed, {.drug = "0101", .department = "01"});
    // 5 from the opening stock, 3 borrowed by the section and 3 given back leave 5.
    EXPECT_EQ(sum, 5 + 3 - 3);
    ShowDrugRecords(nullptr, DrugRecords::Lent, {.drug = "0101"});
    EXPECT_EQ(sum, 3);
    // Now no department is asked for, and the user's right to 01 alone must keep O3 out and still
    // let the section in.
    run->becomeEmployee("0007", {}, {}, "'01'", "");
    ShowDrugRecords(nullptr, DrugRecords::Borrowed, {.drug = "0101"});
    EXPECT_EQ(sum, 5 + 3 - 3) << "also those of his department's sections";
}

// TEST_P only defines the tests. They run once they are instantiated with their parameters, here
// the databases.
INSTANTIATE_ON_BOTH(DocumentDialogs);

} // namespace
