/*
 * Drives the exchange forms as a user would: it finds a button by its object name, clicks it and
 * compares what the message boxes said. The fixture catches the texts of the boxes until press
 * hands them over, and answers No to each question, so a file that is asked about isn't received.
 * Where both sides are needed, documents are made and exported in the run's own account set, and a
 * HeadOffice then takes over through work. Some files are written under a stopped clock, because
 * the time of export decides whether a file is older than the last one received.
 */
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/interfaceform.h"
#include "exchange/headoffice/server.h"
#include "exchange/headoffice/side.h"
#include "tests/headoffice/chain.h"
#include "tests/support/standins.h"

#include <QAbstractButton>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTabWidget>

namespace {

class ExchangeWindows : public testing::Test {
protected:
    ExchangeWindows() {
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said_ << text;
            return QMessageBox::No;
        };
        run.execute("insert into BM_BM (BM, MC) values ('02', '东湖店'), ('03', '西湖店')");
    }
    // The hooks live outside the fixture but capture it or the locals of a test, so they must not
    // outlive it.
    ~ExchangeWindows() override {
        messageBoxHook = nullptr;
        dialogHook = nullptr;
    }
    // Answers what the user is told.
    QString press(QWidget& form, const char* button) {
        form.findChild<QAbstractButton*>(button)->click();
        // Taking the texts also empties said_, so a press answers for its own click. Two boxes
        // come back as "a|b", and an empty string means that nothing was said.
        return std::exchange(said_, {}).join('|');
    }
    void tickAll(QWidget& form) { press(form, "CheckBox1"); }
    // On a day long ago.
    void writeAt(int hour, const std::function<void()>& write) {
        // stopClock hands back the earlier setting, which is put back as soon as the file is
        // written, so that the rest of the test runs at the usual time.
        const QDateTime today = FormDM->MainConnection->stopClock({QDate(2026, 9, 8), QTime(hour, 0)});
        write();
        FormDM->MainConnection->stopClock(today);
    }
    // One document in each of two tables, dated with the business date so that an export of that
    // single day contains both.
    void addDocuments() {
        for (const char* table : {"XSD_ZB", "BSD_ZB"})
            run.execute(QString("insert into %1 (ID, RQ, SH) values ('1', ?, 'T')").arg(table),
                        {FormDM->BusinessDate});
    }

    TestRun run{Database::Engine::Sqlite};
    // Must stay below run: members are constructed in the order of their declaration, and this one
    // already reads FormDM.
    const QString path = FormDM->DataFolder + "/file.lwx";

private:
    QStringList said_;
};

// Three stores fail or succeed in turn: 01 has no file, 02 has an empty one and 03 has the export
// made at the start. The first two must be named without keeping the third from being received.
TEST_F(ExchangeWindows, AStoreThatFailsIsNamedAndTheOthersAreStillReceived) {
    HeadOffice office(Database::Engine::Sqlite);
    addDocuments();
    {
        FormDM->AccountSetType = 1;
        TFormZT_JK store;
        EXPECT_EQ(press(store, "BitBtn31"), "还没有选中任何数据表！");
        tickAll(store);
        store.findChild<QLineEdit*>("LabeledEdit3")->setText("Backup/03.lwx");
        EXPECT_EQ(press(store, "BitBtn31"), "导出成功！");
        EXPECT_EQ(press(store, "BitBtn32"), "[服务器]还没有配置！");
    }
    writeFile(FormDM->DataFolder + "/Backup/02.lwx", "");
    office.work([&] {
        FormDM->AccountSetType = 0;
        // A remembered page 3 isn't followed here: with AccountSetType 0 the form opens on page 0.
        FormDM->DefaultIni.set("JK", "ActivePageIndex", 3);
        run.execute("update BM_BM set DataFile = 'Backup/' || BM || '.lwx'");
        TFormZT_JK form;
        // The form is a local variable, so it must not delete itself when it is closed below.
        form.setAttribute(Qt::WA_DeleteOnClose, false);
        EXPECT_EQ(form.findChild<QTabWidget*>()->currentIndex(), 0);
        tickAll(form);
        EXPECT_EQ(press(form, "BitBtn11"), "还没有选择任何门店！");
        press(form, "CheckBox_ALL");
        const QString said = press(form, "BitBtn11");
        EXPECT_TRUE(said.startsWith("<01-本店> 上传数据文件不存在！\n<02-东湖店> 打开上传数据文件失败！"))
            << said.toStdString();
        EXPECT_TRUE(form.findChild<QPlainTextEdit*>("Memo1")->toPlainText().contains(
            "接收<<03-西湖店>>数据开始==========\n\n销售出库单: 1 条\n\n报损单: 1 条\n\n"));

        Dataset& stores = *form.findChild<DataGrid*>("DBGridEh2")->dataset();
        // Closing stores the names edited in the grid, with two exceptions seen below: a blanked
        // name leaves the old one of 01 in place, and 03, untouched in the grid, keeps what was
        // written to the table in the meantime. The ticks of CheckBox_ALL don't remain in XZ
        // either.
        stores.at(0).set("DataFile", "");
        stores.at(1).set("DataFile", "new.lwx");
        run.execute("update BM_BM set DataFile = 'meanwhile.lwx' where BM = '03'");
        form.close();
        EXPECT_EQ(linesOf(*FormDM->MainConnection, "select DataFile, XZ from BM_BM order by BM"),
                  "Backup/01.lwx F\nnew.lwx F\nmeanwhile.lwx F");
    });
}

// Old prices would come back.
TEST_F(ExchangeWindows, OlderBaseDataAreAskedAboutOnceTheAccountSetHasNewerOnes) {
    HeadOffice another(Database::Engine::Sqlite);
    FormDM->AccountSetType = 1;
    // Exports at the given hour from whichever account set is current, then receives that file in
    // a new form, made after its path and the ticks are stored.
    const auto receiveFrom = [&](int hour) {
        writeAt(hour, [&] {
            writeExchangeFile(path, [&](Database& file) {
                sendBaseData(*FormDM->MainConnection, file, {allOf(TableGroup::BaseData)});
            });
        });
        FormDM->DefaultIni.set("JK", "File4", path);
        FormDM->MainConnection->execute("update GG_TB_ZB set IsExecute = 'T'");
        TFormZT_JK form;
        form.findChild<QTabWidget*>()->setCurrentIndex(3);
        return press(form, "BitBtn41");
    };
    EXPECT_EQ(receiveFrom(12), "接收成功！");
    // The same hour again isn't older, so nothing is asked.
    EXPECT_EQ(receiveFrom(12), "接收成功！");
    EXPECT_TRUE(receiveFrom(11).startsWith("该文件是2026-09-08 11:00:00导出的，上次接收的却是"));
    // The last reception is remembered per account set: this one has received nothing yet and
    // takes the file of 11 without asking.
    another.work([&] { EXPECT_EQ(receiveFrom(11), "接收成功！"); });
    EXPECT_EQ(receiveFrom(13), "接收成功！");
}

// Documents that the store has taken back since would come back. What was refused doesn't count.
TEST_F(ExchangeWindows, OnlyAStoresOwnFileIsReceivedAndAnOlderOneIsAskedAbout) {
    run.execute("update BM_BM set DataFile = ? where BM = '03'", {path});
    addDocuments();
    TFormZT_JK form;
    tickAll(form);
    form.findChild<DataGrid*>("DBGridEh2")->dataset()->find({{"BM", "03"}}).set("XZ", true);
    // Gives the documents a department before they are exported, since reception compares it with
    // the ticked store 03.
    const auto receiveFrom = [&](const QString& department, int hour) {
        run.execute("update XSD_ZB set BMBM = ?, BMMC = '门店'", {department});
        writeAt(hour, [&] {
            exportBusiness(
                *FormDM->MainConnection, path,
                {allOf(TableGroup::Documents), Period{FormDM->BusinessDate, FormDM->BusinessDate}});
        });
        return press(form, "BitBtn11");
    };
    const QString refused = "<03-西湖店> 打开上传数据文件失败！原因：文件中";
    EXPECT_EQ(receiveFrom("02", 12), refused + "只有[02 门店]的单据，请核对！");
    // A readable file that holds base data but no documents is refused as well.
    writeExchangeFile(path, [&](Database& file) {
        sendBaseData(*FormDM->MainConnection, file, {allOf(TableGroup::BaseData)});
    });
    EXPECT_EQ(press(form, "BitBtn11"), refused + "没有任何一个选中的数据表！");
    // Department 0301 begins with 03 and is accepted for that store. Its hour lies before the
    // refused file of 12, so a remembered refusal would show here as a question. The file of 10 is
    // then older than this one.
    EXPECT_EQ(receiveFrom("0301", 11), "接收成功！");
    EXPECT_TRUE(
        receiveFrom("03", 10).startsWith("[西湖店]的文件是2026-09-08 10:00:00导出的，上次接收的却是"));
}

TEST_F(ExchangeWindows, DocumentsOfATableThatIsNotTickedAreMissed) {
    HeadOffice office(Database::Engine::Sqlite);
    addDocuments();
    run.execute("update XSD_ZB set BMBM = '03', BMMC = '西湖店'");
    exportBusiness(*FormDM->MainConnection, path,
                   {allOf(TableGroup::Documents), Period{FormDM->BusinessDate, FormDM->BusinessDate}});
    office.work([&] {
        run.execute("update BM_BM set DataFile = ? where BM = '03'", {path});
        TFormZT_JK form;
        form.findChild<DataGrid*>("DBGridEh2")->dataset()->find({{"BM", "03"}}).set("XZ", true);
        // The same file is received twice. First BSD_ZB alone is unticked, and its one document is
        // reported as missed; with everything ticked the second round has nothing to report.
        for (const bool areAllTicked : {false, true}) {
            for (const Row& table : allRows(*form.findChild<DataGrid*>("DBGridEh1")->dataset()))
                table.set("IsExecute", areAllTicked || table.text("TableName") != "BSD_ZB");
            EXPECT_EQ(press(form, "BitBtn11"),
                      areAllTicked ? "接收成功！" : "<03-西湖店> 报损单: 1 条没有接收，因为没有选中！");
        }
    });
}

// The name is worked out when the form is shown, not once at its construction, so hiding and
// showing it is enough to follow a change of UserDeptCode.
TEST_F(ExchangeWindows, AStoresFileIsNamedAfterTheDepartmentThatItsUserHasNow) {
    FormDM->AccountSetType = 1;
    TFormZT_JK form;
    form.show();
    const QLineEdit* file = form.findChild<QLineEdit*>("LabeledEdit3");
    EXPECT_TRUE(file->text().endsWith("/BusinessData01.lwx"));
    form.hide();
    FormDM->UserDeptCode = "03";
    form.show();
    EXPECT_TRUE(file->text().endsWith("/BusinessData03.lwx"));
}

TEST_F(ExchangeWindows, TheTillUploadsOnlyItsOwnTablesToTheServerOfTheDialog) {
    if (!qEnvironmentVariableIsSet("PGHOST"))
        GTEST_SKIP() << "needs a PostgreSQL server: run it through ./test";
    HeadOffice office(Database::Engine::Postgres);
    addDocuments();
    run.execute("update GG_TB_ZB set IsExecute = 'T'");
    const ServerAddress server = office.set.server();
    TFormZT_Up_DownData form;
    // Nothing should answer on port 1, so the first upload has to report a failed connection. The
    // form was made before this, and must therefore use the settings as they are when the button
    // is pressed.
    HeadOfficeSettings{"127.0.0.1,1", {}, server.password, server.database}.write();
    EXPECT_TRUE(press(form, "BitBtn11").startsWith("数据库链接失败！原因："));

    FormDM->DefaultIni.set("JK", "Password", server.password); // in the clear
    // Runs while btSetup is still being clicked. The inner press takes the message about saving
    // for itself, so the outer one doesn't return it.
    dialogHook = [&](QDialog& dialog) {
        dialog.findChild<QLineEdit*>("Edit_server")
            ->setText(server.host + "," + QString::number(server.port));
        dialog.findChild<QLineEdit*>("Edit_user")->setText(server.user);
        EXPECT_EQ(press(dialog, "btSave"), "保存成功！");
    };
    press(form, "btSetup");
    EXPECT_TRUE(FormDM->DefaultIni.text("JK", "Password").startsWith("sealed:"));
    EXPECT_EQ(press(form, "BitBtn11"), "上传成功！");
    // Both tables are ticked and hold one document, but the till sends XSD_ZB alone.
    EXPECT_EQ(
        linesOf(*office.database, "select (select count(*) from XSD_ZB) as A, count(*) as B from BSD_ZB"),
        "1 0");

    // The way back: a row that exists just at the head office must arrive in the run's own table.
    office.database->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    form.findChild<QTabWidget*>()->setCurrentIndex(1);
    EXPECT_EQ(press(form, "BitBtn21"), "下载成功！");
    EXPECT_EQ(run.value("select BM from BM_YP").toString(), "A1");
}

} // namespace
