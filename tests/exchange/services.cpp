/*
 * Runs the exchange code against a StandinServer inside the test process, on both databases. Tests
 * write documents and codes straight into the tables, then upload, export, download or purge, and
 * compare what the tables hold, what server->requests() recorded and which texts ended in said.
 * Message boxes are answered by messageBoxHook, while refusals that are thrown are read through
 * refusalOf. The insurance tests talk to what installStandins sets up through plain files in
 * FormDM->DataFolder.
 */
#include "core/excel/excelreader.h"
#include "core/net/addresslookup.h"
#include "core/net/bridge.h"
#include "core/ui/choicebox.h"
#include "core/ui/messages.h"
#include "exchange/catalogues/drugcatalogue.h"
#include "exchange/insurance/insurance.h"
#include "exchange/insurance/settlementlists.h"
#include "exchange/supervision/exportform.h"
#include "exchange/supervision/platformclient.h"
#include "standins/net/server.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QAction>
#include <QJsonArray>
#include <QPlainTextEdit>

namespace {

// The world the tests share: one server, two drugs, two partners and the messages shown so far.
// The server is an optional so that a test can reset it and go on with a dead network.
struct Services : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base class doesn't end this function, so it has to leave by itself before
        // it uses what a skipped test hasn't got.
        if (IsSkipped())
            return;
        // The address is kept in two places, the settings and FormDM, and both must lead to the
        // server of this process.
        FormDM->DefaultIni.set("SK", "ServerAddr", address.toString());
        FormDM->DrugCodeServerAddr = address.toString();
        run->execute("insert into BM_YP (BM, MC) values ('A1', '甲'), ('A2', '乙')");
        // G1 has a DWBH, G2 an empty one, and the partners 'gone' and 'K' used further down have
        // no row at all. The upload test is built on these differences.
        run->execute("insert into BM_WLDW (BM, MC, DWBH) values ('G1', '甲', 'E1'), ('G2', '乙', '')");
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Ok;
        };
    }
    void TearDown() override {
        // The hook holds a pointer to this fixture and would outlive it.
        messageBoxHook = nullptr;
        CloseInsurance();
    }
    // Stores a header, one line and one JG_JGDTB row for each code, without going through the
    // document classes. The kind becomes part of the table name and so is pasted into the SQL; the
    // other values are bound. The names contain &, quotes and angle brackets so that JSON and XML
    // have something to escape.
    void document(const QString& kind, const QString& number, const QString& partner,
                  const QStringList& codes, int state = 1) {
        const QDate today = FormDM->BusinessDate;
        run->execute("insert into " + kind +
                         "_ZB (ID, RQ, BMBM, DWBM, DWMC, SH) values (?, ?, '01', ?, 'A&B \"<药>\"', 'T')",
                     {number, today, partner});
        run->execute("insert into " + kind +
                         "_MX (ID, XH, UID, YPBM, SL, DJ) values (?, 1, 'U', 'A1', 2, 8.5)",
                     {number});
        // The code at index i is stamped 09:0i, so two codes give 09:00 and 09:01 and a test can
        // tell whose time was sent. QTime takes minutes up to 59, which is the limit for the codes
        // of one document.
        for (int i = 0; i < codes.size(); ++i)
            run->execute("insert into JG_JGDTB (DJLX, DJID, UID, CODE, ZT, SJ, CZY) values (?, ?, 'U', ?, ?, "
                         "?, '张<三>')",
                         {kind, number, codes[i], state, QDateTime(today, QTime(9, i))});
    }
    // Asks the database on each call, so it shows what was really marked there, whatever a form
    // still has in its list.
    QStringList waiting() {
        const Dataset bills = billsToUpload({FormDM->BusinessDate, FormDM->BusinessDate}, "%", {});
        QStringList numbers;
        for (int i = 0; i < bills.count(); ++i)
            numbers << bills.at(i).text("DJID");
        return numbers;
    }
    QString text(const QString& sql) { return run->value(sql).toString(); }

    // Must stay above server, which is built from it: members are initialized in the order of
    // their declaration.
    const QHostAddress address = StandinServer::addressOfThisProcess();
    std::optional<StandinServer> server{std::in_place, address, StandinService::ports()};
    QStringList said;
};
INSTANTIATE_ON_BOTH(Services);

TEST_P(Services, OnlyWhatTheBridgeAcceptedIsMarked) {
    // Document 1 has all it needs. The partner of 2 has an empty DWBH and that of 3 doesn't exist,
    // so neither can go. The code of 4 is in state 9 and isn't offered for upload. Document 5 has
    // an unknown partner too, but as an XSD it is sent all the same.
    document("RKD", "1", "G1", {"81", "82"});
    document("RKD", "2", "G2", {"83"});
    document("RKD", "3", "gone", {"84"});
    document("RKD", "4", "G1", {"85"}, 9);
    document("XSD", "5", "K", {"81"}, 2);
    TFormGSP_Export form;
    const auto press = [&](const char* name) { form.findChild<QAction*>(name)->trigger(); };
    // Without btSUM there is no list yet, and the form must say so instead of uploading nothing in
    // silence.
    press("btAutoUpload");
    EXPECT_EQ(said.takeLast(), "请先【汇总】！");
    press("btSUM");

    // While this file exists the server refuses with its text, which has to reach the user as the
    // reason. None of the four may be marked then.
    writeFile(server->folder().filePath("refusal.txt"), "不行");
    press("btAutoUpload");
    EXPECT_EQ(waiting(), (QStringList{"1", "2", "3", "5"})) << "the fourth had nothing to send";
    EXPECT_TRUE(
        form.findChild<QPlainTextEdit*>()->toPlainText().startsWith("采购入库单[1]上传出错，原因：不行"));

    QFile::remove(server->folder().filePath("refusal.txt"));
    press("btAutoUpload");
    // Four were chosen; 1 and 5 went through, 2 and 3 stay for want of a usable partner.
    EXPECT_EQ(said.takeLast(), "选中的 4 张单据中，有 2 张没有上传！");
    EXPECT_EQ(waiting(), (QStringList{"2", "3"}));
    const QList<StandinRequest> sent = server->requests();
    const QString day = FormDM->BusinessDate.toString(Qt::ISODate);
    // Read from the end, so that requests made earlier don't matter: the last is document 5, the
    // one before it document 1. ActDate is 09:01, the time of the second of its two codes.
    EXPECT_EQ(sent[sent.size() - 2].json(), (QJsonObject{{"SoftType", "1"},
                                                         {"BillID", "102_1"},
                                                         {"BillName", "102"},
                                                         {"FromCorpID", "E1"},
                                                         {"FromCorpName", "A&B \"<药>\""},
                                                         {"CodeList", "81,82"},
                                                         {"ActDate", day + " 09:01:00"}}));
    EXPECT_EQ(sent.last().json()["CustomerIDType"], "9");

    form.findChild<QPushButton*>("spRemoveALL")->click();
    // Pressed twice because the first answer must not change the selection or the state of the
    // form.
    for (int times = 0; times < 2; ++times) {
        press("btAutoUpload");
        EXPECT_EQ(said.takeLast(), "没有选中可以上传的单据！");
    }
    form.findChild<QPushButton*>("spChoiceAll")->click();

    // Now G2 has a DWBH as well, so document 2 is no longer held back by its partner and the
    // upload gets as far as the network.
    run->execute("update BM_WLDW set DWBH = 'E2'");
    server.reset();
    said.clear();
    press("btAutoUpload");
    // The whole list is compared, not its last entry: a dead network is reported once and not for
    // each document.
    EXPECT_EQ(said, QStringList{"网络不通或" + platformName + "未启动！"});
    EXPECT_EQ(waiting(), (QStringList{"2", "3"}));
}

TEST_P(Services, ACorrectedDocumentIsSentWithAllItsCodes) {
    document("RKD", "1", "G1", {"81", "82"});
    const CodeBill& bill = *codeBill("RKD");
    const QString url = BridgeBaseUrl(address.toString());
    UploadBillJson(bill, "1", url, false);
    // The new row carries no upload mark, which is what makes a document already sent due again.
    run->execute("insert into JG_JGDTB (DJLX, DJID, UID, CODE, ZT, SJ) values ('RKD', '1', 'U', '83', 1, ?)",
                 {QDateTime(FormDM->BusinessDate, QTime(10, 0))});
    UploadBillJson(bill, "1", url, false);
    // The bridge gets the full list, 81 and 82 included, and not just the code that was added.
    EXPECT_EQ(server->requests().last().json()["CodeList"], "81,82,83");
    // Nothing is unsent now, so the call returns without a request and without a refusal: the
    // count stays at 2, one for each upload before.
    UploadBillJson(bill, "1", url, false);
    EXPECT_EQ(server->requests().size(), 2) << "another workstation has sent it";
    // Once the document is no longer audited, the upload throws instead of returning quietly.
    run->execute("update RKD_ZB set SH = 'F'");
    EXPECT_THROW(UploadBillJson(bill, "1", url, false), BillRefusal);
}

TEST_P(Services, WhatAnotherWorkstationSendsIsNotSentFromAnOldList) {
    document("RKD", "1", "G1", {"81"});
    TFormGSP_Export form;
    const auto press = [&](const char* name) { form.findChild<QAction*>(name)->trigger(); };
    press("btSUM");
    // Changes the marks behind the back of the form, whose list was read before. Rows with 2 still
    // count as waiting, but the old selection no longer covers them; only choosing them again
    // sends them.
    run->execute("update JG_JGDTB set Upload = 2");
    press("btAutoUpload");
    EXPECT_TRUE(server->requests().isEmpty());
    EXPECT_EQ(waiting(), QStringList{"1"});
    form.findChild<QPushButton*>("spChoiceAll")->click(); // now he knows
    press("btAutoUpload");
    EXPECT_EQ(waiting(), QStringList());
}

TEST_P(Services, FilesStayInTheirFolderAndKeepTheirOddities) {
    // The number would climb out of the folder if it were used as a file name as it stands.
    document("THD", "../7", "G2", {"81", "82"}, 2);
    const CodeBill& bill = *codeBill("THD");
    WriteBillXml(bill, "../7", dropFolder());
    const QStringList files = QDir(dropFolder()).entryList(QDir::Files);
    // Dots and the slash are written as %2E and %2F in the name only; inside the XML the BillID
    // keeps the raw number. ActDate is 09:00 here, the time of the first code, where the bridge is
    // sent that of the second.
    ASSERT_EQ(files, QStringList{"202_%2E%2E%2F7.XML"});
    EXPECT_EQ(QString(contentOf(dropFolder() + "/" + files[0])).simplified(),
              "<?xml version=\"1.0\" encoding=\"utf-8\"?> <Document> <Event Name=\"StockOut\"> <Bill "
              "Name=\"202\" BillID=\"202_../7\" "
              "CorpOrderID=\"202_../7\" Actor=\"张&lt;三&gt;\" ActDate=\"" +
                  FormDM->BusinessDate.toString(Qt::ISODate) +
                  " 09:00:00\" UpperCorpOrderID=\"\" ToCorpID=\"G2\" ReturnType=\"??\" ReturnCase=\"??\"> "
                  "<DataField> <Data Code=\"81\"/> "
                  "<Data Code=\"82\"/> </DataField> </Bill> </Event> </Document>");
    EXPECT_EQ(waiting().size(), 1) << "files mark nothing";

    const QDir folder(FormDM->DataFolder + "/ExportFiles");
    // Answers the last heading of the exported sheet, found in its second row. Only the export
    // folder is searched, so a file written outside it would not be found.
    const auto lastCell = [&] {
        exportBill(bill, "../7", folder.path());
        return readExcel(folder.entryInfoList(QDir::Files).first().filePath())
            .first()
            .rows[1]
            .last()
            .toString();
    };
    EXPECT_EQ(lastCell(), "金额");
    // The same export ends with the amount for the first employee and with the quantity for this
    // one, so the column of money depends on who is logged in.
    run->becomeEmployee("0006");
    EXPECT_EQ(lastCell(), "数量");
}

TEST_P(Services, ThePurgePutsNoSoldPackBackIntoStock) {
    document("RKD", "1", "G1", {"uploaded", "waiting", "recent"});
    document("XSD", "2", "K", {"uploaded", "waiting"}, 2);
    // Five rows: all but 'recent' are made 90 days old, and all but the 'waiting' code of document
    // 1 count as uploaded.
    run->execute("update JG_JGDTB set SJ = ? where CODE <> 'recent'", {QDate::currentDate().addDays(-90)});
    run->execute("update JG_JGDTB set Upload = 1 where CODE <> 'waiting' or ZT = 2");
    purgeUploadedCodes();
    // The 'waiting' row of document 2 is old and uploaded, yet it stays because document 1 still
    // has a row for that code. Without it the pack would look as if it had never left. With
    // 'recent' three rows remain, and both rows of 'uploaded' are gone.
    EXPECT_EQ(text("select count(*) from JG_JGDTB where CODE = 'waiting'"), "2");
    EXPECT_EQ(text("select count(*) from JG_JGDTB"), "3");
}

TEST_P(Services, ADamagedPackageLeavesTheClientAsItIs) {
    EXPECT_EQ(refusalOf([] { reachBridge("localhost(本机)"); }), "请先创建" + platformName + "！");
    installStandins();
    unpackClient();
    // Two bytes are no archive. Unpacking must fail before it touches the client installed a
    // moment ago.
    writeFile(FormDM->DataFolder + "/DrugSupervise.zip", "PK");
    EXPECT_NE(refusalOf(unpackClient), "");
    EXPECT_TRUE(QFileInfo(FormDM->DataFolder + "/DrugSupervise/DrugSupervise.exe").isExecutable());
}

TEST_P(Services, ADownloadKeepsWhatItDoesNotBringAndSaysWhenItIsIncomplete) {
    // The row is spelled sp001 and the service says SP001. It must be found again whatever its
    // case, take the new name, lose its yujts and keep jj and ypbm.
    run->execute("insert into SK_YPXX (spid, spmch, ypbm, jj, yujts) values ('sp001', 'old', 'A1', 3, 5)");
    // This link is stored with the drug alone; the new row SP002 has to learn its ypbm from there.
    run->execute("update BM_YP set SKBM = 'SP002' where BM = 'A2'");
    // The callback hears how far the download is and stops it by returning false, here once 13 are
    // done. The rows received until then stay.
    downloadWholesalerCatalogue([](int done, int) { return done < 13; });
    EXPECT_EQ(text("select count(*) from SK_YPXX"), "13");
    EXPECT_EQ(text("select ypbm from SK_YPXX where spid = 'SP002'"), "A2") << "the drug knew it before";
    downloadWholesalerCatalogue([](int, int) { return true; });
    EXPECT_EQ(text("select count(*) from SK_YPXX"), "25");
    EXPECT_EQ(text("select spmch || ypbm from SK_YPXX where spid = 'SP001' and jj = 3 and yujts is null"),
              "阿莫西林胶囊A1");

    // The first reply is well formed but promises 9 rows and brings none, so the message names
    // both numbers. The others can't be read as an answer at all.
    for (const auto& [reply, refusal] :
         {std::pair(R"({"total":9,"rows":[]})", "下载不完整：共9条，只收到0条！"),
          {"<html>", "时空软件数据交换平台的应答无法识别！"},
          {"", "网络不通"}}) {
        server->answer("/webService/GetPage",
                       [body = QByteArray(reply)](const StandinRequest&) { return StandinReply{body}; });
        EXPECT_EQ(refusalOf([] { downloadWholesalerCatalogue([](int, int) { return true; }); }), refusal);
    }
    // None of the failed downloads removed or added a row.
    EXPECT_EQ(text("select count(*) from SK_YPXX"), "25");
}

TEST_P(Services, RowAndDrugNameEachOtherAndNobodyElse) {
    run->execute("insert into YB_YPXX (YbCode, YbName) values ('X1', '一'), ('X2', '二%')");
    DrugCatalogue catalogue(insuranceCatalogue);
    const Row first = catalogue.rows.at(0), second = catalogue.rows.at(1);
    catalogue.map(first, "A1");
    // A row has one drug, so giving it A2 must also clear the code that A1 had received from it.
    catalogue.map(first, "A2");
    EXPECT_EQ(text("select YBBM from BM_YP where BM = 'A1'"), "");
    // The sign is looked for as plain text: it matches the name '二%' and not every row, as a
    // wildcard would.
    catalogue.filter("%");
    ASSERT_EQ(catalogue.rows.count(), 1);
    // A2 still belongs to the first row, which the filter has hidden. Taking it over must reach
    // that row too, or two rows would name one drug.
    catalogue.map(second, "A2");
    // The code changes after the mapping, and saving has to carry X3 into the YBBM of the drug as
    // well.
    second.set("YbCode", "X3");
    catalogue.save();
    EXPECT_EQ(text("select count(*) from YB_YPXX where YdCode <> ''"), "1");
    EXPECT_EQ(text("select YbCode from YB_YPXX join BM_YP on BM = YdCode and YBBM = YbCode"), "X3");

    catalogue.clear();
    EXPECT_EQ(text("select max(YbCode) from YB_YPXX"), "X1") << "only what the filter showed";
    // A row without a name stops the save, and the refusal says which cell is empty.
    catalogue.rows.append().set("YbCode", "X9");
    EXPECT_EQ(refusalOf([&] { catalogue.save(); }), "当前行[名称]还没有填呢！");
}

TEST_P(Services, DrugsKnowTheirRowsOfAListThatComesLater) {
    // The drug knows its code before the list exists, and in another case. Adding X1 later must
    // find 'x1' and fill YdCode with A1; X2 has no drug and stays without one.
    run->execute("update BM_YP set YBBM = 'x1' where BM = 'A1'");
    Dataset list = Dataset::ofTable("YB_YPXX");
    for (const char* code : {"X1", "X2"}) {
        const Row row = list.append();
        row.set("YbCode", code);
        row.set("YbName", "药");
    }
    DrugCatalogue catalogue(insuranceCatalogue);
    catalogue.add(list);
    catalogue.save();
    EXPECT_EQ(text("select max(YbCode || YdCode) from YB_YPXX where YdCode <> ''"), "X1A1");
}

TEST_P(Services, InsuranceListsAreReadAndUncertainTradesSettled) {
    const QDate today = FormDM->BusinessDate;
    const auto detail = [&] { return insuranceDetail().rows({.period = {today, today}}); };
    EXPECT_EQ(refusalOf(detail), "请在[系统维护-帐套选项-其它]中设置[医保接口类型]！");
    installStandins();
    FormDM->InterfaceType = "银海";
    const QByteArray day = today.toString(Qt::ISODate).toLatin1();
    // Two settlements, whose second figures 7 and 14 come back as the GRZHZF of 21 in the summary.
    // The detail has three rows because a line of totals follows them.
    writeFile(FormDM->DataFolder + "/settled.txt", "10 7 " + day + " 09:00:00\n20 14 " + day + " 10:00:00\n");
    const Dataset rows = detail();
    ASSERT_EQ(rows.count(), 3);
    EXPECT_EQ(rows.at(0).text("XM") + rows.at(0).text("JSSJ"), "张三" + day + " 09:00:00");
    EXPECT_EQ(rows.at(2).text("GRBH"), "人次:2");
    EXPECT_EQ(insuranceSummary().rows({.period = {today, today}}).at(0).number("GRZHZF"), 21);

    writeFile(FormDM->DataFolder + "/uncertain.xml",
              "<output><r><yke014>T1</yke014><yke015>S</yke015></r><r><yke014>T2</yke014><yke015>S</yke015></"
              "r></output>");
    // The return behind T1 is posted and the one behind T2 is not, so the first trade is confirmed
    // and the second cancelled.
    run->execute("insert into XTD_ZB (ID, SH) values ('1', 'T'), ('2', 'F')");
    run->execute("insert into YB_JSXX (DJLX, DJID, BusinessSequence, BusinessValidate) values ('XTD', '1', "
                 "'T1', 'V1'), ('XTD', '2', 'T2', 'V2')");
    const Dataset trades = uncertainTrades();
    // The same trades are passed again further down after the tables have changed, so the decision
    // has to come from the database at the time of the call.
    EXPECT_TRUE(settleUncertainTrades(trades).isEmpty());
    EXPECT_TRUE(contentOf(FormDM->DataFolder + "/calls.txt").endsWith("cancel T2\nconfirm T1 V1\n"));
    // Settlements of sales, one posted and one on hold: the pharmacy doesn't lose their money.
    run->execute("update YB_JSXX set DJLX = 'XSD'");
    run->execute("insert into XSD_ZB (ID, SH) values ('1', 'T'), ('2', 'F')");
    // An XSD that isn't posted may still be finished: its trade is neither confirmed nor cancelled
    // but reported with its number. So calls.txt grows by the line for T1 only.
    EXPECT_TRUE(settleUncertainTrades(trades).join('\n').contains("还没有落单的单据[2]"));
    EXPECT_TRUE(
        contentOf(FormDM->DataFolder + "/calls.txt").endsWith("cancel T2\nconfirm T1 V1\nconfirm T1 V1\n"));
    EXPECT_EQ(run->value("select SettlementNumber from YB_JSXX where DJID = '1'"), "S")
        << "a return needs it, and the sale's answer may have been lost";
    writeFile(FormDM->DataFolder + "/refusal.txt", "no");
    EXPECT_EQ(settleUncertainTrades(trades).size(), 2) << "one refusal doesn't stop the others";
}

TEST_P(Services, OnlyAnAddressIsTakenFromTheLookup) {
    EXPECT_EQ(ResolveServerAddress("shop.org"), "shop.org") << "there is no service to ask";
    FormDM->DefaultIni.set("Public", "IpServiceUrl", server->url("/ip"));
    // The handler knows the name only as trimmed, in lower case and with its & intact, so the
    // lookup must encode it. The line break after the address must not get into the result.
    server->answer("/ip", [](const StandinRequest& request) {
        return StandinReply{request.field("userId") == "a&b.top" ? "10.0.0.7\n" : "<p>?</p>"};
    });
    // The port after the comma isn't part of the question and is put back behind the address.
    EXPECT_EQ(ResolveServerAddress(" A&B.Top,5433 "), "10.0.0.7,5433");
    // A name without a dot is not looked up; the reply to it would have been the HTML that makes
    // the next call refuse.
    EXPECT_EQ(ResolveServerAddress("server1"), "server1");
    EXPECT_NE(refusalOf([] { ResolveServerAddress("other.org"); }), "");
}

} // namespace
