/*
 * Checks how a store takes over base data, price changes and promotions from its head office,
 * through an exchange file or straight from the other database. A fixture sets up both account
 * sets for each database engine; a test then changes rows on either side, lets the data cross and
 * compares the returned messages and the store's tables. Stock, documents and the store's own
 * entries decide which of its rows outlive the replacement. An empty result means that nothing
 * needs the user's attention, while milder remarks go to the office's log. The last test needs no
 * database and covers the connection settings alone.
 */
#include "core/rules/passwords.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/server.h"
#include "tests/headoffice/chain.h"
#include "tests/support/refusal.h"
#include "tests/support/standins.h"

namespace {

// Fixed, so that the time windows can be worked out: price changes reach back from this day, and
// promotions are judged by whether their last day has passed.
const QDate today(2026, 9, 8);

// `run` and FormDM->MainConnection are the store's side, `office` the head office's. Tests rely on
// the rows that SetUp leaves: OWN with a price for department 03 exists in the store alone, A1 at
// 12 with prices for 01 and 02 in the head office alone.
class BaseData : public RunOnBothDatabases {
protected:
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base SetUp only returns from that function, so without this check the head
        // office would be set up and rows inserted for a test that will not run.
        if (IsSkipped())
            return;
        office.emplace(GetParam());
        run->execute("insert into BM_YP (BM, MC) values ('OWN', '门店自己的')");
        run->execute("insert into YP_Price (BMBM, YPBM) values ('03', 'OWN')");
        office->database->execute("insert into BM_YP (BM, MC, LSJ) values ('A1', '阿莫西林', 12)");
        office->database->execute("insert into YP_Price (BMBM, YPBM) values ('01', 'A1'), ('02', 'A1')");
    }
    QString path() const { return FormDM->DataFolder + "/BaseData.lwx"; }
    // `change` runs on the finished contents but still inside the writing, before the file is
    // closed off. A manipulated table therefore arrives in a file that counts as whole, and the
    // receiver must find the fault in the data itself; bytes changed after the export are refused
    // earlier, as damage.
    void exportFile(const std::function<void(Database&)>& change = {}) {
        writeExchangeFile(path(), [&](Database& file) {
            EXPECT_EQ(sendBaseData(*office->database, file, {allOf(TableGroup::BaseData), true, today}),
                      QStringList());
            if (change)
                change(file);
        });
    }
    // Joins what is thrown and what is returned as failures into one text, so a test need not know
    // which way a message comes. If sendBaseData throws, `failures` stays empty and the text is
    // the refusal alone.
    QString receiveFile() {
        QStringList failures;
        const QString refusal = refusalOf([&] {
            failures = sendBaseData(ExchangeFile(path()).database(), *FormDM->MainConnection,
                                    {allOf(TableGroup::BaseData)}, office->watch);
        });
        return refusal + failures.join('\n');
    }
    // Unlike receiveFile it catches nothing, so a message expected from here must come back in the
    // list; a throw would fail the test. It also hands over no office->watch.
    QString download() {
        return sendBaseData(*office->database, *FormDM->MainConnection,
                            {allOf(TableGroup::BaseData), true, today, true})
            .join('\n');
    }
    static QString here(const QString& sql) { return linesOf(*FormDM->MainConnection, sql); }
    // The password is stored sealed and bound to the data folder, in the setting that both export
    // and receipt go by. It must be set before the step that is to use it.
    static void setPassword(const QString& password) {
        FormDM->DefaultIni.set("JK", "FilePassword", sealSecret(password, FormDM->DataFolder));
    }

    // Optional because it needs the engine from GetParam and must stay empty when the test is
    // skipped.
    std::optional<HeadOffice> office;
};

TEST_P(BaseData, AFileReplacesTheTablesThatItHasColumnByColumn) {
    // The length is given because the bytes contain a zero; without it the array would end after
    // two bytes and the test would not show that binary data crosses whole.
    const QByteArray picture("\xff\xd8\0\x01", 4);
    office->database->execute("insert into YP_PIC (YPBM, XH, PIC) values ('A1', 1, ?)", {picture});
    run->execute("insert into YP_KB (YPBM, KBBM) values ('OWN', 'A1')");
    run->execute("insert into YP_YPDM (YPTM, YPBM) values ('69', 'OWN')");
    // Makes the file look as if another program version had written it: one column the store
    // lacks, one it has missing, two tables gone. The view under the name of YP_YPDM must not pass
    // for the table, or 'x' and 'y' would be imported.
    exportFile([](Database& file) {
        for (const char* sql : {"alter table BM_YP add column NEWER text", "alter table BM_YP drop column JP",
                                "drop table YP_Price", "drop table YP_YPDM",
                                "create view YP_YPDM as select 'x' as YPTM, 'y' as YPBM"})
            file.execute(sql);
    });
    // The pattern would also match a temporary file left beside the finished one.
    EXPECT_EQ(QDir(FormDM->DataFolder).entryList({"BaseData*"}), QStringList("BaseData.lwx"));
    EXPECT_EQ(receiveFile(), "");
    // OWN is gone although it had a price, a barcode and a row in YP_KB: none of these counts as
    // use.
    EXPECT_EQ(here("select BM, MC, LSJ from BM_YP"), "A1 阿莫西林 12");
    EXPECT_EQ(run->value("select PIC from YP_PIC").toByteArray(), picture);
    // Three rows named OWN before, two after. YP_KB came with the file, empty, and so was emptied
    // here; the two tables that were skipped keep their rows.
    EXPECT_EQ(
        here("select YPBM from YP_KB union all select YPBM from YP_Price union all select YPBM from YP_YPDM"),
        "OWN\nOWN");
    EXPECT_EQ(office->log.filter("跳过"),
              QStringList({"部门售价: 文件中没有该表，已跳过", "药品多条码: 文件中没有该表，已跳过"}));
}

// Rows missing in the head office stay when stock, an order, a sale or a voucher names them. NEVER
// has only a barcode and payment method 20 no sale, so both go; SOLD stays on a stock row with
// quantity 0, since the row itself counts as use.
TEST_P(BaseData, WhatTheStoreHasUsedStaysThoughTheHeadOfficeLacksIt) {
    run->execute("insert into BM_YP (BM, MC) values ('SOLD', '已售完的'), ('ORDERED', '已订货的'), "
                 "('NEVER', '没有用过的'), ('SERVICE', '代煎费')");
    run->execute("insert into DHD_MX (ID, XH, YPBM) values ('1', 1, 'ORDERED')");
    run->execute("insert into XSD_MX (ID, XH, YPBM, CB) values ('1', 1, 'SERVICE', 'N')");
    run->execute("insert into YP_YPDM (YPTM, YPBM) values ('69', 'NEVER')");
    run->execute("insert into BM_CK (BM, MC, BMBM) values ('0109', '门店仓库', '01')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0109', 'OWN', 'B', 19), "
                 "('01', '0109', 'SOLD', 'B', 0)");
    run->execute("insert into BM_KM (ID, BM, MC, FL) values ('1002,100201', '100201', '工行', '1002')");
    run->execute("insert into JZPZ_MX (ID, XH, KMBM) values ('1', 1, '100201')");
    run->execute("insert into BM_JSFS (BM, MC) values ('19', '团购券'), ('20', '没有用过的'), "
                 "('21', '代金券')");
    run->execute("insert into XSD_JS (ID, XH, BM) values ('1', 1, '19'), ('1', 2, '21')");
    office->database->execute("insert into BM_JSFS (BM, MC) values ('21', '抖音团购')");
    // Drugs name their maker by text, not by code. The maker is in use through SOLD, yet its row
    // 90 must not be kept beside the head office's row 10 of the same name, or the name would be
    // listed twice.
    run->execute("update BM_YP set SCCJ = '甲厂' where BM = 'SOLD'");
    run->execute("insert into BM_SCCJ (BM, MC) values ('90', '甲厂')");
    office->database->execute("insert into BM_SCCJ (BM, MC) values ('10', '甲厂')");
    exportFile();
    // The download works on what the file left behind, so the second round also shows that
    // receiving again changes nothing more. The first element is spelled out as std::function to
    // give the list its type; two lambdas have different types.
    for (const auto& receive :
         {std::function<QString()>([&] { return receiveFile(); }), {[&] { return download(); }}}) {
        EXPECT_EQ(receive(), "");
        EXPECT_EQ(here("select BM from BM_YP order by BM"), "A1\nORDERED\nOWN\nSERVICE\nSOLD");
        EXPECT_EQ(
            here("select MC from BM_CK where BM = '0109' union all select MC from BM_KM where BM = '100201' "
                 "union all select MC from BM_JSFS where BM in ('19', '20')"),
            "门店仓库\n工行\n团购券");
        EXPECT_EQ(here("select BM from BM_SCCJ where MC = '甲厂'"), "10");
        EXPECT_EQ(here("select BMBM, YPBM from YP_Price order by 1"), "01 A1\n02 A1\n03 OWN");
    }
    // One entry after two receipts, because receiveFile alone passes office->watch.
    EXPECT_EQ(office->log.filter("OWN"),
              QStringList("药品资料[OWN 门店自己的]在总店不存在，因为本店用过而保留"));
    EXPECT_EQ(office->log.filter("[21"), QStringList("结算方式[21 代金券]在总店是[抖音团购]，本店也改为它"));
}

// Both drugs have stock and another name in the head office. RENAMED has the same PZWH on both
// sides, 'Z' || 'RENAMED' = 'ZRENAMED', so it is the same drug and takes the new name. OTHER has
// ZOTHER here and Z9 there, so its row stays as it was and the user is told.
TEST_P(BaseData, StockNeverBecomesAnotherDrugOfTheSameCode) {
    for (const QString code : {"OTHER", "RENAMED"}) {
        run->execute("insert into BM_YP (BM, MC, PZWH) values (?, '门店的名称', 'Z' || ?)", {code, code});
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', ?, 'B', 5)",
                     {code});
    }
    office->database->execute(
        "insert into BM_YP (BM, MC, PZWH, QY_FLAG) values "
        "('OTHER', '总店的名称', 'Z9', 'F'), ('RENAMED', '总店的名称', 'ZRENAMED', 'T')");
    EXPECT_EQ(download(), "药品资料[OTHER 门店的名称]在总店却是[总店的名称]，因为还有库存而保留！"
                          "两边的编码、名称和单位必须一致");
    EXPECT_EQ(here("select BM, MC from BM_YP where BM <> 'A1' order by BM"),
              "OTHER 门店的名称\nRENAMED 总店的名称");
}

// A quantity in stock counts units, so the unit may change only if it is the same one under a new
// name. SYRUP follows from 瓶 to 大瓶 and takes the price 8. STRIP and VIAL have really changed units
// and keep their price along with the unit: 20 for a box must not become the price of a strip.
TEST_P(BaseData, StockKeepsItsUnitUnlessThatWasRenamed) {
    const QString drugs = "insert into BM_YP (BM, MC, JLDW, LSJ) values ";
    run->execute(drugs +
                 "('STRIP', '胶囊', '板', 9), ('SYRUP', '糖浆', '瓶', 9), ('VIAL', '注射液', '盒', 50)");
    for (const char* code : {"STRIP", "SYRUP", "VIAL"})
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', ?, 'B', 5)",
                     {code});
    run->execute("insert into JK_JSDJ (TableName, DJID) values ('BM_YP', 'SYRUP')"); // had come from there
    office->database->execute(
        drugs + "('STRIP', '胶囊', '盒', 20), ('SYRUP', '糖浆', '大瓶', 8), ('VIAL', '注射液', '支', 5)");
    // Renamed in place, so the row of the unit remains the same one; 板 is deleted instead, which
    // leaves nothing to recognise as its successor.
    office->database->execute("update BM_JLDW set MC = '大瓶' where MC = '瓶'");
    office->database->execute("delete from BM_JLDW where MC = '板'");
    const QString kept = "因为还有库存而保留！两边的编码、名称和单位必须一致";
    EXPECT_EQ(download(), "药品资料[STRIP 胶囊]在总店的单位却是[盒]，" + kept +
                              "\n药品资料[VIAL 注射液]在总店的单位却是[支]，" + kept);
    EXPECT_EQ(here("select BM, JLDW, LSJ from BM_YP where JLDW <> '' order by BM"),
              "STRIP 板 9\nSYRUP 大瓶 8\nVIAL 盒 50");
}

// 0.035 needs three decimals and the store has two, so the price could not be held as it is. File
// and download must refuse with the same text, and the same data passes once the store has three
// decimals.
TEST_P(BaseData, AStoreWithFewerDecimalsThanItsPricesIsTold) {
    office->database->execute("update BM_YP set LSJ = 0.035 where BM = 'A1'");
    exportFile();
    const QString refusal = "[阿莫西林]的[零售价]是0.035，本店的[单价小数位数]却只有2，"
                            "请立即在[帐套选项]中改为与总店相同的！";
    EXPECT_EQ(receiveFile(), refusal);
    EXPECT_EQ(download(), refusal);
    FormDM->PriceDecimals = 3;
    EXPECT_EQ(download(), "");
}

// Only the difference between prices with and without tax matters. DJ against YJ_HS is harmless
// until a drug has a tax rate; DJ_HS against YJ_HS is accepted, though the rest of the setting
// still differs.
TEST_P(BaseData, AStoreWhosePricesMeanSomethingElseIsTold) {
    office->database->execute("update GG_XTBL set SJ_GZFS = 'DJ'");
    run->execute("update GG_XTBL set SJ_GZFS = 'YJ_HS'");
    // The setting was changed in the database behind the program's back, so the loaded options
    // have to be read again.
    FormDM->LoadOptions();
    EXPECT_EQ(download(), "") << "without taxes they mean the same";
    office->database->execute("update BM_YP set RT = 13");
    EXPECT_EQ(download(), "总店的售价不含税，本店的[售价跟踪方式]却含税，收款会与总店不同，"
                          "请立即在[帐套选项]中改为与总店相同的！");
    office->database->execute("update GG_XTBL set SJ_GZFS = 'DJ_HS'");
    EXPECT_EQ(download(), "");
}

// With the price table sent alone, the head office's lack of a price means two things: for A1,
// which it knows, the store's row for 03 goes; for OWN, which it does not know, the row stays.
TEST_P(BaseData, PricesThatComeAloneLeaveThoseOfTheStoresOwnDrugs) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    run->execute("insert into YP_Price (BMBM, YPBM) values ('03', 'A1')");
    EXPECT_EQ(sendBaseData(*office->database, *FormDM->MainConnection, {{{"YP_Price", "部门售价"}}}),
              QStringList());
    EXPECT_EQ(here("select BMBM, YPBM from YP_Price order by 1"), "01 A1\n02 A1\n03 OWN");
}

// Reported is the change, not the state: after the first download the store's drug is itself
// disabled, so the second is silent. GONE has a stock row with quantity 0 and draws no message.
// arg() fills both places marked %1.
TEST_P(BaseData, WhoStillHasADrugThatIsNoLongerSoldIsTold) {
    const QString drugs = "insert into BM_YP (BM, MC, QY_FLAG) values ('LEFT', '口服液', '%1'), "
                          "('GONE', '棉签', '%1')";
    run->execute(drugs.arg("T"));
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values "
                 "('01', '0101', 'LEFT', 'B', 5), ('01', '0101', 'GONE', 'B', 0)");
    office->database->execute(drugs.arg("F"));
    EXPECT_EQ(download(), "药品资料[LEFT 口服液]在总店已停用，本店还有库存，却不能再销售！");
    EXPECT_EQ(download(), "");
}

// Both storehouses belong to 01 here and to 02 there. 0109 holds stock and stays with 01, because
// its stock rows carry that department as well; 0108 is empty and moves to 02.
TEST_P(BaseData, StockStaysInTheStorehouseOfItsDepartment) {
    for (Database* side : {FormDM->MainConnection.get(), office->database.get()})
        for (const QString storehouse : {"0108", "0109"})
            side->execute("insert into BM_CK (BM, MC, BMBM) values (?, '新库', ?)",
                          {storehouse, side == office->database.get() ? "02" : "01"});
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0109', 'OWN', 'B', 5)");
    exportFile();
    EXPECT_EQ(receiveFile(), "");
    EXPECT_EQ(here("select BM, BMBM from BM_CK where MC = '新库' order by BM"), "0108 02\n0109 01");
    EXPECT_EQ(office->log.filter("因为还有库存"),
              QStringList("仓库[0109 新库]的部门与总店的不同，因为还有库存而保留"));
}

// The cost method stays while there is stock, but the rest of the row is still taken over: BATCHES
// keeps A and yet gets the price 8. For EMPTY, a stock row with quantity 0 is no obstacle. This
// goes to the log only, so both receipts return nothing.
TEST_P(BaseData, StockIsKeptByItsOwnMethod) {
    const QString drugs = "insert into BM_YP (BM, MC, CB_FLAG, LSJ) values ";
    run->execute(drugs + "('BATCHES', '口服液', 'A', 9), ('EMPTY', '棉签', 'A', 9)");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values "
                 "('01', '0101', 'BATCHES', 'B', 5), ('01', '0101', 'EMPTY', 'B', 0)");
    office->database->execute(drugs + "('BATCHES', '口服液', 'N', 8), ('EMPTY', '棉签', 'M', 8)");
    exportFile();
    EXPECT_EQ(receiveFile(), "");
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select BM, CB_FLAG, LSJ from BM_YP where BM <> 'A1' order by BM"),
              "BATCHES A 8\nEMPTY M 8");
    EXPECT_EQ(office->log.filter("成本方式"),
              QStringList("药品资料[BATCHES 口服液]的成本方式与总店的不同，因为还有库存而保留"));
}

// The supplier is the store's own in either case. Other values come from the head office if it has
// them, as 3 and 3.3 for BOTH, and remain the store's where it has none, as 4, 4.4, the price 9
// and the barcode for STORES.
TEST_P(BaseData, AStoreRemembersFromWhomItBoughtAndWhatTheHeadOfficeNeverPaid) {
    const QString drugs = "insert into BM_YP (BM, MC, GHSBM, GHSMC, JJ, GZJ, LSJ) values ";
    run->execute(drugs + "('BOTH', '口服液', '10001', '门店供货商', 5, 5.5, 9), "
                         "('STORES', '棉签', '10001', '门店供货商', 4, 4.4, 9)");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values "
                 "('01', '0101', 'BOTH', 'B', 5), ('01', '0101', 'STORES', 'B', 5)");
    office->database->execute(drugs + "('BOTH', '口服液', '10009', '总店供货商', 3, 3.3, 8), "
                                      "('STORES', '棉签', '', '', null, null, null)");
    run->execute("update BM_YP set TM = '69' where BM = 'STORES'");
    exportFile();
    EXPECT_EQ(receiveFile(), "");
    EXPECT_EQ(download(), "");
    // simplified() turns line ends into spaces and drops the gap that the empty barcode of BOTH
    // would leave.
    EXPECT_EQ(here("select BM, GHSBM, GHSMC, JJ, GZJ, LSJ, TM from BM_YP where MC in ('口服液', '棉签') "
                   "order by BM")
                  .simplified(),
              "BOTH 10001 门店供货商 3 3.3 8 STORES 10001 门店供货商 4 4.4 9 69");
}

// An empty value there normally leaves the store's in place, but X has become another drug after
// selling out, so neither the price 9 nor the barcode 691 may pass to it. Y is the same drug and
// keeps its 9, but loses barcode 692, which now belongs to Z; otherwise one scan would mean two
// drugs.
TEST_P(BaseData, WhatASoldOutDrugWasCalledByIsNoOtherDrugs) {
    run->execute(
        "insert into BM_YP (BM, MC, TM, LSJ) values ('X', '棉签', '691', 9), ('Y', '纱布', '692', 9)");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values "
                 "('01', '0101', 'X', 'B', 0), ('01', '0101', 'Y', 'B', 5)");
    office->database->execute(
        "insert into BM_YP (BM, MC, TM) values ('X', '黄芪', ''), ('Y', '纱布', ''), ('Z', '绷带', '692')");
    EXPECT_EQ(download(), "药品资料[Y 纱布]的条码692在总店是[Z 绷带]的，请给本店的库存另贴条码！");
    // Silent now, because Y no longer has the barcode that clashed.
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select BM, MC, coalesce(LSJ, 0), TM from BM_YP where BM in ('X', 'Y', 'Z') order by BM")
                  .simplified(),
              "X 黄芪 0 Y 纱布 9 Z 绷带 0 692");
}

// Code 9951 stands for different makers on the two sides. Following the code, as for a renamed
// entry, would put a false maker on the store's stock, so the drug keeps the name it had. The
// messages of the download don't matter here.
TEST_P(BaseData, AStoresOwnDrugIsntMadeBySomebodyElseUnderTheSameCode) {
    run->execute("insert into BM_SCCJ (BM, MC) values ('9951', '丙药厂')");
    run->execute("insert into BM_YP (BM, MC, SCCJ) values ('MINE', '棉签', '丙药厂')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'MINE', 'B', 5)");
    office->database->execute("insert into BM_SCCJ (BM, MC) values ('9951', '丁药厂')");
    download();
    EXPECT_EQ(here("select SCCJ from BM_YP where BM = 'MINE'"), "丙药厂");
}

// The option holds several names joined by 、, so the renamed one has to be replaced within the
// text while its neighbour stays as it is.
TEST_P(BaseData, WhatTheStoreNamesFollowsItsNewName) {
    run->execute("update GG_XTBL set JYFW = '中药材、中药饮片'");
    office->database->execute("update BM_JYFW set MC = '饮片' where MC = '中药饮片'");
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select JYFW from GG_XTBL"), "中药材、饮片");
}

// Members carry their own copy of the price terms, here 100, which a level changed to 90 does not
// reach. The message comes when the level changes; by the second download the store's level equals
// the head office's.
TEST_P(BaseData, WhoseMembersStillPayByAChangedLevelIsTold) {
    run->execute(
        "insert into BM_WLDW (BM, MC, DWLX, HYJB, SYJG, SYZK) values ('M7', '王芳', 3, '1', '零售价', "
        "100)");
    office->database->execute("update BM_HYJB set ZK = 90 where BM = '1'");
    EXPECT_EQ(download(), "会员级别[普通会员]的适用价格或折扣已改变，请在[会员级别]中按[更新]，"
                          "否则本店已有的会员仍按原来的");
    EXPECT_EQ(download(), "");
}

TEST_P(BaseData, AHerbThatIsRenamedThereIsTheSameHerb) {
    office->database->execute("insert into BM_YP (BM, MC) values ('HERB', '黄芪')");
    // Must come before the stock and the renaming: it makes the herb one that the store got from
    // the head office. With no PZWH to compare, that origin is what tells a renaming from a
    // different drug under the same code.
    EXPECT_EQ(download(), "");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'HERB', 'B', 5)");
    office->database->execute("update BM_YP set MC = '炙黄芪' where BM = 'HERB'");
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select MC from BM_YP where BM = 'HERB'"), "炙黄芪");
}

// Looks for A1 over a second connection each time the import reports progress. An import that
// emptied the table and filled it again in separate steps would leave moments when a sale finds no
// drug; A1 must instead be updated where it stands.
TEST_P(BaseData, WhoeverPostsDuringADownloadFindsHisDrugs) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    for (int i = 0; i < 500; ++i)
        office->database->execute("insert into BM_YP (BM, MC) values (?, '药')", {QString("B%1").arg(i)});
    const auto till = run->set.connect();
    const bool isServer = GetParam() == Database::Engine::Postgres;
    int missed = 0;
    const auto post = [&](double) {
        // On Postgres this takes the lock of a foreign key check. It goes together with an update
        // of other columns but would wait for a delete or a changed key, so it also shows that the
        // import does not block those who post. SQLite has no such clause.
        const QString ending = isServer ? " for key share" : ""; // as documents hold what they name
        missed += till->select("select BM from BM_YP where BM = 'A1'" + ending).isEmpty();
    };
    EXPECT_EQ(sendBaseData(*office->database, *FormDM->MainConnection, {allOf(TableGroup::BaseData)},
                           {.progress = post}),
              QStringList());
    EXPECT_EQ(missed, 0);
    // Shows that the import did reach A1, which had no price before.
    EXPECT_EQ(here("select LSJ from BM_YP where BM = 'A1'"), "12");
}

TEST_P(BaseData, ALineThatBreaksIsToldOnce) {
    if (GetParam() == Database::Engine::Sqlite)
        GTEST_SKIP() << "a file has no line";
    const QVariant line = office->database->value("select pg_backend_pid()");
    // Ends the head office's session from the store's connection, in the middle of the transfer.
    // Further calls find no such session, for which Postgres merely returns false.
    const auto cut = [&](double) { run->execute("select pg_terminate_backend(?)", {line}); };
    const QStringList failures = sendBaseData(*office->database, *FormDM->MainConnection,
                                              {allOf(TableGroup::BaseData)}, {.progress = cut});
    // The tables still to come would fail for the same reason; the user is to read it once and not
    // once per table.
    EXPECT_EQ(failures.size(), 1) << failures.join('|').toStdString();
    EXPECT_TRUE(failures.value(0).contains("与数据库的连接已断开！"));
}

// BM_YP.SKBM and SK_YPXX.ypbm point at each other and must agree afterwards. The head office gives
// S1 to A1, so S1 moves from A2 to A1, A2 ends with none and S2 is free. It says nothing about A3,
// whose pair with S3 stays.
TEST_P(BaseData, DrugsAndTheStoresCataloguesGoOnNamingEachOther) {
    run->execute("insert into BM_YP (BM, MC, SKBM) values ('A1', '甲', 'S2'), ('A2', '乙', 'S1'), "
                 "('A3', '丙', 'S3')");
    run->execute("insert into SK_YPXX (spid, ypbm) values ('S1', 'A2'), ('S2', 'A1'), ('S3', 'A3')");
    office->database->execute("update BM_YP set SKBM = 'S1' where BM = 'A1'");
    office->database->execute("insert into BM_YP (BM, MC) values ('A2', '乙'), ('A3', '丙')");
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select spid, ypbm from SK_YPXX order by spid"), "S1 A1\nS2 \nS3 A3");
    EXPECT_EQ(here("select BM, SKBM from BM_YP order by BM"), "A1 S1\nA2 \nA3 S3");
}

// The window includes its first day: from 8 September, seven days back is the 1st, so T1 comes and
// T0 of 31 August does not. T3 is left out as not audited. T2 is dated 15:00 on the day itself, so
// the window must not end at midnight before it.
TEST_P(BaseData, PriceChangesOfTheLastWeekAreAddedOnceAndChangeNoPrice) {
    for (const auto& [number, day, audited] :
         {std::tuple("T0", -8, "T"), {"T1", -7, "T"}, {"T2", 0, "T"}, {"T3", 0, "F"}}) {
        office->database->execute("insert into TJD_ZB (ID, RQ, SH) values (?, ?, ?)",
                                  {number, QDateTime(today.addDays(day), QTime(15, 0)), audited});
        office->database->execute("insert into TJD_MX (ID, XH, YPBM, LSJ) values (?, 1, 'A1', 15)", {number});
    }
    EXPECT_EQ(download(), "");
    exportFile();
    EXPECT_EQ(receiveFile(), "");
    // A second copy of a slip or its lines would show as a repeated row in this join. The drug
    // stays at 12 although the slips say 15: they are taken over as documents and not carried out
    // again.
    EXPECT_EQ(here("select Z.ID, Y.LSJ from TJD_ZB Z join TJD_MX M on M.ID = Z.ID join BM_YP Y on Y.BM = "
                   "M.YPBM order by 1"),
              "T1 12\nT2 12");

    // A missing slip table is a failure, whereas a missing base table is just skipped with a
    // remark.
    exportFile([](Database& file) { file.execute("drop table TJD_ZB"); });
    EXPECT_EQ(receiveFile(), "下载调价(促销)单失败！原因：文件中没有数据表[TJD_ZB]！");
}

// RUNS is the one promotion of the head office that is both audited and not over; its last day,
// today, still counts. Once its audit is taken back there, the next receipt removes it here, while
// the store's own STORES is never touched.
TEST_P(BaseData, APromotionHoldsInTheStoreUntilTheHeadOfficeWithdrawsIt) {
    const auto add = [](Database& to, const QString& number, int lastDay, const char* audited) {
        to.execute("insert into CXD_ZB (ID, RQ, BMBM, SSSJ1, SSSJ2, SH) values (?, ?, '%', ?, ?, ?)",
                   {number, today, today.addDays(-3), today.addDays(lastDay), audited});
        to.execute("insert into CXD_MX (ID, XH, YPBM, LSJ) values (?, 1, 'A1', 8)", {number});
    };
    for (const auto& [number, lastDay, audited] :
         {std::tuple("ENDED", -1, "T"), {"DRAFT", 0, "F"}, {"RUNS", 0, "T"}})
        add(*office->database, number, lastDay, audited);
    add(*FormDM->MainConnection, "STORES", 0, "T");
    const QString promotions = "select Z.ID, M.LSJ from CXD_ZB Z join CXD_MX M on M.ID = Z.ID order by 1";
    for (const auto& receive : {std::function<QString()>([&] { return download(); }), {[&] {
                                    exportFile();
                                    return receiveFile();
                                }}}) {
        // Needed for the second round, since the first ends with RUNS withdrawn.
        office->database->execute("update CXD_ZB set SH = 'T' where ID = 'RUNS'");
        EXPECT_EQ(receive(), "");
        EXPECT_EQ(here(promotions), "RUNS 8\nSTORES 8");
        office->database->execute("update CXD_ZB set SH = 'F' where ID = 'RUNS'");
        EXPECT_EQ(receive(), "");
        EXPECT_EQ(here(promotions), "STORES 8");
    }
    office->database->execute("update CXD_ZB set SH = 'T' where ID = 'RUNS'");
    // A2 is in neither drug table, so RUNS cannot be taken over. The others are changed too but
    // were not due anyway, hence a count of 1.
    office->database->execute("update CXD_MX set YPBM = 'A2'");
    EXPECT_EQ(download(), "1 张促销单没有接收，因为其中有与总店不同的药品，请在本店登记");
}

// The number alone does not show whose slip it is. A store's slip P with other contents is neither
// overwritten nor, later, deleted when the head office withdraws its own P.
TEST_P(BaseData, APromotionOfTheStoreMayHaveTheNumberOfAnotherOne) {
    const auto add = [](Database& to, const QString& drug) {
        to.execute("insert into CXD_ZB (ID, RQ, BMBM, SSSJ1, SSSJ2, SH) values ('P', ?, '%', ?, ?, 'T')",
                   {today, today, today});
        to.execute("insert into CXD_MX (ID, XH, YPBM) values ('P', 1, ?)", {drug});
    };
    add(*FormDM->MainConnection, "OWN");
    add(*office->database, "A1");
    EXPECT_EQ(download(),
              "促销单[P]没有接收：本店的同号促销单与它不同，请把本店的以其它单号重新录入，再接收一次");
    for (const char* table : {"CXD_ZB", "CXD_MX"})
        run->execute(QString("delete from ") + table);
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select YPBM from CXD_MX"), "A1");

    office->database->execute("update CXD_ZB set SH = 'F'");
    EXPECT_EQ(download(), "");
    // The previous download has taken the withdrawn P out of the store, so the number is free for
    // a slip of its own, which the next download must leave alone.
    add(*FormDM->MainConnection, "OWN");
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select YPBM from CXD_MX"), "OWN");
}

TEST_P(BaseData, ADownloadBringsOnlyTheUsersDepartmentsAndNeverTheOptions) {
    run->becomeEmployee("0007");
    EXPECT_TRUE(download().contains("部门售价: 您没有任何部门的权限，该表没有下载！"));
    // The price table was left out as a whole, so the row for 03 stays although its drug is gone
    // from BM_YP.
    EXPECT_EQ(here("select BMBM from YP_Price union all select BM from BM_YP order by 1"), "03\nA1");
    // With department 02 alone, the price for 02 arrives but not the one for 01. In BM_ZPCX the
    // row marked ALL comes too, and barcodes, which have no department, are not restricted.
    run->becomeEmployee("0008", {}, {}, "'02'");
    office->database->execute("insert into BM_ZPCX (BMBM, BM) values ('01', 'P1'), ('ALL', 'P2')");
    office->database->execute("insert into YP_YPDM (YPTM, YPBM) values ('6901', 'A1')");
    EXPECT_EQ(download(), "");
    EXPECT_EQ(here("select BM from BM_ZPCX union all select YPTM from YP_YPDM order by 1"), "6901\nP2");
    EXPECT_EQ(here("select BMBM from YP_Price order by BMBM"), "02\n03") << "somebody else's stay";

    run->execute("update GG_XTBL set ZTType = 1");
    // Lists the options and the employees as base data. They must still be refused by name, or a
    // download would replace the store's own settings and users.
    run->execute("update GG_TB_ZB set IsType = '1' where TableName in ('GG_XTBL', 'BM_YG')");
    EXPECT_EQ(download(), "员工: 不是基础数据，没有交换！\n帐套选项: 不是基础数据，没有交换！");
    EXPECT_EQ(here("select ZTType, (select count(*) from BM_YG) as SL from GG_XTBL"), "1 3");
}

TEST_P(BaseData, AFileThatIsNotAsItShouldBeChangesNothing) {
    exportFile();
    const QByteArray whole = contentOf(path());
    // The last two were valid files. The replaced name has as many bytes as the original, 12 in
    // UTF-8, so size and structure are unchanged and only a check over the contents can notice it.
    const std::pair<QByteArray, QString> damaged[] = {
        {"", "不是交换文件"},
        {"a letter", "不是交换文件"},
        {contentOf(TestAccountSet(Database::Engine::Sqlite).file()), "不是交换文件"},
        {whole.chopped(4096), "不完整或已被改动"},
        {QByteArray(whole).replace("阿莫西林", "阿司匹林"), "不完整或已被改动"}};
    for (const auto& [content, reason] : damaged) {
        writeFile(path(), content);
        EXPECT_TRUE(receiveFile().contains(reason)) << reason.toStdString();
    }
    // SQLite lets such values into its columns, so the receiver has to check each one: text for a
    // number, a number too large, 52 characters from 26 bytes, binary data for a code, a day that
    // does not exist. The message must name the row or at least the table.
    const std::pair<const char*, QString> forged[] = {
        {"update BM_YP set LSJ = 'cheap'", "(A1)"},
        {"update BM_YP set LSJ = 1e15", "(A1)"},
        {"update BM_YP set MC = hex(zeroblob(26))", "(A1)"},
        {"update YP_Price set YPBM = x'00'", "部门售价"},
        {"insert into TJD_ZB (ID, RQ) values ('T1', '2026-02-30')", "(T1)"}};
    for (const auto& [sql, place] : forged) {
        // The copy in the capture is needed because a structured binding could not be captured
        // directly before C++20.
        exportFile([sql = sql](Database& file) { file.execute(sql); });
        const QString refusal = receiveFile();
        EXPECT_TRUE(refusal.contains(place) && refusal.endsWith("类型不对或太长！"))
            << sql << refusal.toStdString();
    }
    // The rebuilt table has no key, so each drug can be in it twice; the error then arises only
    // while the store's table is being written.
    exportFile([](Database& file) {
        file.execute("alter table BM_YP rename to ONCE");
        file.execute("create table BM_YP as select BM from ONCE union all select BM from ONCE");
    });
    EXPECT_TRUE(receiveFile().startsWith("接收药品资料失败！原因："));
    // Checked after the whole series: no failed receipt may leave a part behind, not even the one
    // whose fault lay in the price changes rather than in the base tables.
    EXPECT_EQ(here("select BM from BM_YP union all select YPBM from YP_Price"), "OWN\nOWN");
}

// A password set in the store must fit the file in both directions: an open file is refused where
// one is expected, and an encrypted one opens with the right password alone.
TEST_P(BaseData, OnlyThePasswordOpensAFile) {
    exportFile();
    setPassword("right");
    EXPECT_TRUE(receiveFile().contains("没有加密"));
    exportFile();
    EXPECT_FALSE(contentOf(path()).contains("阿莫西林"));
    for (const auto& [password, reason] : {std::pair("", "文件已加密"), {"wrong", "不正确"}}) {
        setPassword(password);
        EXPECT_TRUE(receiveFile().contains(reason)) << password;
    }
    setPassword("right");
    EXPECT_EQ(receiveFile(), "");
    EXPECT_EQ(here("select BM from BM_YP"), "A1");
    // Without this key the sealed password can't be recovered. The export must then stop rather
    // than write the data unencrypted.
    QFile::remove(FormDM->DataFolder + "/secret.key");
    EXPECT_TRUE(refusalOf([&] { exportFile(); }).contains("已无法读取"));
}

TEST_P(BaseData, AnExportReplacesOnlyAnExchangeFileAndOnlyWhenItIsComplete) {
    exportFile();
    const QByteArray before = contentOf(path());
    // Fails after the data has been written but before the file is complete; the earlier export
    // must survive byte for byte.
    EXPECT_EQ(refusalOf([&] { exportFile([](Database&) { throw Failure("中断"); }); }), "中断");
    EXPECT_EQ(contentOf(path()), before);

    // A real database that is no exchange file, as when the user picks the wrong name; it must not
    // be overwritten.
    const QByteArray accountSet = contentOf(TestAccountSet(Database::Engine::Sqlite).file());
    writeFile(path(), accountSet);
    EXPECT_TRUE(refusalOf([&] { exportFile(); }).contains("不能覆盖"));
    // Compared within EXPECT_TRUE so that a failure does not print the whole database.
    EXPECT_TRUE(contentOf(path()) == accountSet);
}

// Tries the three kinds of target: a proper head office, the store's own account set, from which
// it would receive itself, and a database on the same server without an account set.
TEST_P(BaseData, TheHeadOfficeIsAnotherAccountSet) {
    if (GetParam() == Database::Engine::Sqlite)
        GTEST_SKIP() << "a head office on the line is a server";
    EXPECT_EQ(refusalOf([&] { openHeadOffice(office->set.server()); }), "");
    EXPECT_TRUE(refusalOf([&] { openHeadOffice(run->set.server()); }).contains("本店自己的帐套"));
    EXPECT_EQ(refusalOf([&] { openHeadOffice(testServer("postgres")); }), "数据库[postgres]中没有帐套！");
}

// The TEST_P cases above get their engine from here and would not run without it.
INSTANTIATE_ON_BOTH(BaseData);

TEST(HeadOfficeSettings, SayWhereAndAsWhomToConnect) {
    // Gives either the address or the refusal as text, so that good and bad settings can be
    // compared in the same way.
    const auto addressOf = [](const HeadOfficeSettings& settings) {
        ServerAddress to;
        const QString refusal = refusalOf([&] { to = settings.address(); });
        return refusal.isEmpty() ? QString("%1 %2 %3").arg(to.host).arg(to.port).arg(to.password) : refusal;
    };
    EXPECT_EQ(addressOf({}), "[服务器]还没有配置！");
    EXPECT_EQ(addressOf({"zd"}), "[数据库]还没有配置！");
    // The port defaults to 5432. Only the capital ending MD5 in the second field changes the
    // password: here "abc" is passed on as it is, while in the next line it becomes its MD5 in
    // capital hex digits.
    EXPECT_EQ(addressOf({"zd", "storemd5", "abc", "db"}), "zd 5432 abc");
    // A port may follow the server after a comma, with a space allowed; anything there that is no
    // number from 1 to 65535 is refused, as the last case shows.
    EXPECT_EQ(addressOf({"zd, 6000", "storeMD5", "abc", "db"}), "zd 6000 900150983CD24FB0D6963F7D28E17F72");
    EXPECT_EQ(addressOf({"zd,x", "", "", "db"}), "[服务器]中逗号后面的端口只能是1到65535！");
}

} // namespace
