/*
 * Checks what a head office books, refuses or names when a store sends its documents, by direct
 * upload or by file. The tests write rows straight into the store's database, or use the document
 * classes where a posting matters, then send them and read the head office's tables with there.
 * The answer to a sending holds what needs attention, so an empty string means that all went
 * smoothly; counts and side notes go to the log. FormDM is the store's side, and office->work runs
 * code on the head office's side. Tests whose outcome must not depend on the way of sending run
 * their steps through bothWays.
 */
#include "core/data/catalogue.h"
#include "counter/shift.h"
#include "documents/received.h"
#include "reports/stock/corrections.h"
#include "sales/orders/salesorder.h"
#include "sales/prescriptions/sold.h"
#include "sales/sale.h"
#include "stock/transfer/arrival.h"
#include "tests/headoffice/chain.h"
#include "tests/support/areas.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// First and last day are the same. The date that add writes has to stay equal to it, or the rows
// would fall outside request().
const Period today{{2026, 9, 8}, {2026, 9, 8}};

// The store's documents are written as its postings leave them.
class StoresBusiness : public DocumentTest {
protected:
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base class ends only its own SetUp; without this return the statements
        // below would still run.
        if (IsSkipped())
            return;
        run->execute("insert into BM_WLDW (BM, MC, DWLX, LJJF, SYJF) values ('M1', '王芳', 3, 50, 50), "
                     "('K1', '仁和诊所', 2, 0, 0)");
        // Comes after the partners, because the head office begins with what the store has at this
        // moment. The tests count on finding M1 and K1 on both sides.
        office.emplace(GetParam());
    }
    void add(const QString& table, const QString& fields) {
        // Tables that end in _ZB get day, audit mark and department by themselves; line tables get
        // just the given fields.
        const QString row = table.endsWith("_ZB") ? "'RQ':'2026-09-08','SH':'T','BMBM':'01'," : "";
        // The single quotes become double ones to make JSON of the fields, so no value may contain
        // an apostrophe.
        insertRows(*FormDM->MainConnection,
                   QString(table + "\t{" + row + fields + "}").replace('\'', '"').toUtf8(), Existing::Change);
    }
    // Of one piece that cost 8, on credit.
    void addSale(const QString& number, const QString& partner, const QString& drug = "A1") {
        // Many expected sums rest on these figures: such a sale leaves 12 unpaid and takes one
        // piece out of stock, so four of them to K1 make him owe 48.
        add("XSD_ZB", QString("'ID':'%1','DWBM':'%2','ZHJ':12,'YJS':12,'WJS':12").arg(number, partner));
        add("XSD_MX",
            QString("'ID':'%1','XH':1,'YPBM':'%2','SCPH':'B1','CKBM':'0101','SL':1,'XSCB':8,'CB':'A'")
                .arg(number, drug));
    }
    // Changes one field of a document that stays audited, without taking the audit back first.
    template <class Kind> void enterLater(const char* number, const char* field, const char* text) {
        Kind audited;
        audited.open(number);
        audited.enter(field, text, asker);
        audited.save(SaveMode::Button);
    }
    static BusinessRequest request() { return {allOf(TableGroup::Documents), today}; }
    QString there(const QString& sql) { return linesOf(*office->database, sql); }
    // The log lines that contain the word, or an empty string if there are none.
    QString logged(const QString& word) { return office->log.filter(word).join('\n'); }

    using Sender = std::function<QString(int day)>; // answers what wasn't done
    void bothWays(const std::function<void(const Sender&)>& chain);

    // Optional so that bothWays can replace the head office by a new one in the middle of a test.
    std::optional<HeadOffice> office;
};

TEST_P(StoresBusiness, ASaleIsBookedAsAtItsOwnAuditWithoutAnyGuard) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0102', '诊室', '01', '科室')");
    office->database->execute("insert into BM_BM (BM, MC, FL, LX) values ('0102', '诊室', '01', '科室')");
    // The head office has one piece that cost 9, fewer than the three sold. The sale is booked all
    // the same and leaves the stock negative.
    office->database->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, ZT) "
                              "values ('01', '0101', 'A1', 'B1', 1, 1, 9, 9, 1)");
    add("XSD_ZB", "'ID':'S1','DWBM':'M1','ZHJ':100,'YJS':100,'XJS':30,'CZJE':30,'EJS':100,'WJS':0,'BCJF':10,"
                  "'DXJF':20,'PZH':'转-1','SHR':'管理员'");
    // add has written department 01. The sale now belongs to 0102, yet its goods are expected to
    // leave the stock of 01.
    run->execute("update XSD_ZB set BMBM = '0102'");
    // The store has the same negative card balance, so it is no news to it and the upload answers
    // with nothing.
    run->execute("update BM_WLDW set CARD_YE = -30 where BM = 'M1'");
    add("XSD_MX",
        "'ID':'S1','XH':1,'YPBM':'A1','SCPH':'B1','CKBM':'0101','SL':3,'XSCB':24,'CB':'A','DJ_ZDJ':99");
    add("XSD_MX", "'ID':'S1','XH':2,'YPBM':'N1','CKBM':'0101','SL':1,'XSCB':3,'CB':'N'");
    add("XSD_JS", "'ID':'S1','XH':1,'LX':2,'JSJE':30");

    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(office->log, QStringList("销售出库单: 1 条"));
    // The store's row says that all 100 are settled. The head office books it as it was at its
    // audit: 30 paid, 70 open, and without the PZH of the store.
    EXPECT_EQ(there("select EJS, WJS, PZH from XSD_ZB"), "30 70 ");
    EXPECT_EQ(there("select JSJE from XSD_JS"), "30");
    // 1 - 3 = -2 pieces and 9 - 24 = -15 in value, with CBJJ left at 9. The line of N1 has CB 'N'
    // and makes no stock row.
    EXPECT_EQ(there("select BMBM, YPBM, KCSL, KYSL, KCJE, CBJJ from KC_KCDTB"), "01 A1 -2 -2 -15 9");
    // Open 70 and a card balance of 0 - 30 = -30 give WLYE 70 + 30 = 100. The points are 50 + 10 -
    // 20 = 40.
    EXPECT_EQ(there("select YINSYE, YUSYE, WLYE, CARD_YE, LJXF, SYJF, ZJXFRQ from BM_WLDW where BM = 'M1'"),
              "70 -30 100 -30 100 40 2026-09-08");
    // The received sale must not show up in a shift handover at the head office.
    office->work([] { EXPECT_EQ(Shift().handover.current().number("SL1"), 0); });
}

TEST_P(StoresBusiness, ANewCostOfASaleThatHasGoneIsTold) {
    addSale("S1", "K1");
    EXPECT_EQ(office->upload(request()), "");
    // The cost falls from 8 to 7 after S1 was sent. The next request covers tomorrow alone, yet S1
    // is compared again and named, so a later change is told whatever the day of the document.
    Recosting{"销售出库单", "S1", "A1", "B1"}.apply(7);
    const Period tomorrow{today.to.addDays(1), today.to.addDays(1)};
    EXPECT_TRUE(office->upload({allOf(TableGroup::Documents), tomorrow})
                    .contains("[S1]没有接收：总店的同号单据与它不同"));
}

TEST_P(StoresBusiness, EveryOrderLearnsWhatArrived) {
    for (const QString order : {"O1", "O2"}) {
        add("DHD_ZB", "'ID':'" + order + "','DWBM':'10002'");
        add("DHD_MX",
            "'ID':'" + order + "','XH':1,'YPBM':'A" + order.right(1) + "','SL':5,'YDSL':5,'WDSL':0");
    }
    add("YSD_ZB", "'ID':'Y','DWBM':'10002'");
    add("RKD_ZB", "'ID':'R','DWBM':'10002'");
    // One inspection Y gathers the lines of both orders, and the receipt R names Y alone. To mark
    // O1 and O2 as delivered, the head office has to follow each line of R through Y back to its
    // order.
    for (const QString line : {"1", "2"}) {
        const QString drug = "'XH':" + line + ",'YPBM':'A" + line + "','SL':5,'SCPH':'B','CB':'A',";
        add("YSD_MX", "'ID':'Y'," + drug + "'LYLX':'DHD','LYID':'O" + line + "'");
        add("RKD_MX", "'ID':'R','CKBM':'0101'," + drug + "'LYLX':'YSD','LYID':'Y'");
    }
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select ID, YDSL, WDSL from DHD_MX order by ID"), "O1 5 0\nO2 5 0");
}

TEST_P(StoresBusiness, AStorehouseThatOnlyTheStoreHasIsNamedUntilItIsEntered) {
    addSale("S1", "K1");
    run->execute("update XSD_MX set CKBM = '0199'");
    // Department 02 has stock in 0201, which is none of this store's business. The expected notice
    // names 0199 alone.
    office->database->execute("insert into BM_BM (BM, MC) values ('02', '没有仓库的分店')");
    office->database->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, KCSL) values ('02', '0201', 'A1', 5)");
    // The first round finds 0199 unregistered and the second finds it entered below. The notice
    // stands in the log and not in the answer, because the sale itself is booked.
    for (const QString expected : {"总店有仓库[0199]的库存，却没有登记它，请以同样的编码和名称登记！", ""}) {
        office->log.clear();
        EXPECT_EQ(office->upload(request()), "");
        EXPECT_EQ(logged("登记"), expected);
        office->database->execute("insert into BM_CK (BM, MC, BMBM) values ('0199', '冷藏柜', '01') "
                                  "on conflict do nothing");
    }
}

TEST_P(StoresBusiness, NewPartnersFollowTheirDocumentsAndWhoIsUnknownOrSomebodyElseIsNamed) {
    // Both have a balance of 12, but K2 was registered on the day that is sent and K3 the day
    // before, so the file brings K2 and asks for K3.
    run->execute(
        "insert into BM_WLDW (BM, MC, DWLX, YINSYE, DJRQ) values ('K2', '新诊所', 2, 12, '2026-09-08'), "
        "('K3', '旧诊所', 2, 12, '2026-09-07')");
    // The same code now names two different people, so S3 must not be booked on the head office's
    // M1.
    run->execute("update BM_WLDW set MC = '李娜', DJRQ = '2026-09-08' where BM = 'M1'");
    run->execute("insert into HY_CARD (CARD, KHBM, FKRQ) values ('C1', 'K2', '2026-09-08')");
    addSale("S1", "K2");
    addSale("S2", "K3");

    addSale("S3", "M1");

    EXPECT_EQ(office->receiveByFile(request()),
              "销售出库单: 1 条没有接收，因为[M1]在门店是[李娜]，在总店却是[王芳]！同一人请先改成同样的名称，"
              "否则请在门店另行登记后更正单据\n"
              "往来单位[M1]没有上传：在门店是[李娜]，在总店却是[王芳]！\n"
              "往来单位[K3 旧诊所]没有上传：请门店再发送一次他登记以来的单据(没有[登记日期]的先填写)！");
    const QString balances = "select BM, MC, YINSYE from BM_WLDW where BM in ('K2', 'K3', 'M1') order by BM";
    // K2 arrives with a balance that already contains S1. Booking the sale on top of it would give
    // 24.
    EXPECT_EQ(there(balances), "K2 新诊所 12\nM1 王芳 0");
    EXPECT_EQ(there("select CARD from HY_CARD"), "C1");

    run->execute("update BM_WLDW set MC = '王芳' where BM = 'M1'");
    // Once M1 has the same name on both sides, the waiting sale S3 is booked. The direct upload
    // also brings K3, although he was registered before the period.
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there(balances), "K2 新诊所 12\nK3 旧诊所 12\nM1 王芳 12");
    EXPECT_EQ(there("select KCSL from KC_KCDTB"), "-3");
}

// They repeat the number of the wholesaler's bill, but only the receipt was made from it.
TEST_P(StoresBusiness, WhatAReceiptHasGeneratedIsReceivedThereToo) {
    // The text ends inside the ID, so each use below completes it with its own number and the
    // closing quote.
    const QString line = "'XH':1,'YPBM':'A1','SL':5,'SCPH':'B','CB':'A','LYLX':'SK_CKD','LYID':'W1','ID':'";
    add("RKD_ZB", "'ID':'R1','DWBM':'10002'");
    add("RKD_MX", line + "R1','CKBM':'0101'");
    for (const QString note : {"SHD", "YSD"}) {
        add(note + "_ZB", "'ID':'" + note + "','ID_RKD':'R1'");
        add(note + "_MX", line + note + "'");
    }
    // The YSD note is held back until the second sending, when R1 is already booked. Its reference
    // must still be added then, without a complaint that W1 is used more than once.
    EXPECT_EQ(office->upload({{{"SHD_ZB", "采购收货单"}, {"RKD_ZB", "采购入库单"}}, today}), "");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select DJID, LYID, SH from GG_DJLY order by LYID"), "R1 SHD T\nR1 W1 T\nR1 YSD T");
}

// The sale and the order wait for another of their drugs.
TEST_P(StoresBusiness, WhatComesLaterKnowsWhatWasReturnedOrDeliveredOfIt) {
    run->execute("insert into BM_YP (BM, MC) values ('OWN', '自购药')");
    addSale("S1", "K1");
    add("XSD_MX", "'ID':'S1','XH':2,'YPBM':'OWN','SL':1,'CB':'N'");
    add("XTD_ZB", "'ID':'T1','DWBM':'K1'");
    add("XTD_MX", "'ID':'T1','XH':1,'YPBM':'A1','SCPH':'B1','CKBM':'0101','SL':1,'CB':'A','LYLX':'XSD',"
                  "'LYID':'S1','LYXH':1");
    add("DHD_ZB", "'ID':'O1','DWBM':'10002'");
    add("DHD_MX", "'ID':'O1','XH':1,'YPBM':'A1','SL':5,'CB':'A'");
    add("DHD_MX", "'ID':'O1','XH':2,'YPBM':'OWN','SL':5,'CB':'A'");
    add("RKD_ZB", "'ID':'R1','DWBM':'10002','ID_DHD':'O1'");
    add("RKD_MX", "'ID':'R1','XH':1,'YPBM':'A1','SCPH':'B1','CKBM':'0101','SL':5,'CB':'A','LYLX':'DHD',"
                  "'LYID':'O1','LYXH':1");
    // The head office does not know OWN, so S1 and O1 wait as whole documents, while the return T1
    // and the receipt R1 that refer to them are booked.
    EXPECT_EQ(office->upload(request()).count("1 条没有接收"), 2);
    office->database->execute("insert into BM_YP (BM, MC) values ('OWN', '自购药')");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select YTSL from XSD_MX where XH = 1"), "1");
    EXPECT_EQ(there("select YDSL, WDSL from DHD_MX order by XH"), "5 0\n0 5");
}

// The till sends its sales, and the back office its orders.
TEST_P(StoresBusiness, OrdersThatComeLaterKnowWhichOfThemASaleHasDelivered) {
    add("XSD_ZB", "'ID':'S1','DWBM':'K1','ID_DHD':'O1'");
    for (const auto& [order, quantity] : {std::pair(QString("1"), QString("5")), {"2", "3"}}) {
        const QString drug = "'YPBM':'A1','CB':'A','SL':" + quantity;
        add("XDD_ZB", "'ID':'O" + order + "','DWBM':'K1'");
        add("XDD_MX", "'ID':'O" + order + "','XH':1,'YFSL':" + quantity + ',' + drug);
        add("XSD_MX", "'ID':'S1','XH':" + order +
                          ",'SCPH':'B1','CKBM':'0101','LYLX':'XDD','LYXH':1,'LYID':'O" + order + "'," + drug);
    }
    // The sale comes first, when neither order exists at the head office.
    EXPECT_EQ(office->upload({{{"XSD_ZB", "销售出库单"}}, today}), "");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select ID, YFSL, WFSL from XDD_MX order by ID"), "O1 5 0\nO2 3 0");
    // An order that is delivered already must not reserve goods when it arrives.
    EXPECT_EQ(there("select sum(YDSL) from KC_KCDTB"), "0");
}

// By upload and by file, each from the beginning.
void StoresBusiness::bothWays(const std::function<void(const Sender&)>& chain) {
    for (const auto way : {&HeadOffice::upload, &HeadOffice::receiveByFile}) {
        SCOPED_TRACE(way == &HeadOffice::upload ? "upload" : "file");
        // JK_FSDJ records what was sent and when. It has to go as well, since the new head office
        // has received nothing. Other tables keep their rows, so a chain that changes cards, drugs
        // or partners has to reset them itself.
        for (const char* table : {"JK_FSDJ", "XSD_ZB", "XSD_MX", "XSD_JS", "XDD_ZB", "XDD_MX", "CZD_ZB"})
            run->execute(QString("delete from ") + table);
        office.emplace(GetParam());
        // The number is a day of September 2026 and stands for both ends of the period.
        chain([&](int firstDay) {
            return (*office.*
                    way)({allOf(TableGroup::Documents), Period{{2026, 9, firstDay}, {2026, 9, firstDay}}});
        });
    }
}

TEST_P(StoresBusiness, DocumentsOfADrugThatWasReplacedSinceAreBookedOnNoOther) {
    run->execute("insert into BM_YP (BM, MC, PZWH) values ('OWN', '棉签', '甲')");
    office->database->execute("insert into BM_YP (BM, MC, PZWH) values ('OWN', '口罩', '乙')");
    addSale("S1", "K1", "OWN");
    // The sale line keeps the name and PZWH of the drug as it was sold, while both drug tables
    // will soon give the code OWN to something else. The line's own fields are what reveals the
    // difference.
    run->execute("update XSD_MX set YPMC = '棉签', PZWH = '甲'");
    run->execute("update BM_YP set MC = '口罩', PZWH = '乙'"); // with the base data, once it was sold out
    EXPECT_TRUE(office->upload(request()).contains("在总店却是[口罩]"));
    // Nothing is booked on the new owner of the code, not even an empty stock row.
    EXPECT_EQ(there("select KCSL from KC_KCDTB"), "");
}

TEST_P(StoresBusiness, WhatTheHeadOfficeKnowsAsAnotherDrugOrNotAtAllWaits) {
    run->execute("insert into BM_YP (BM, MC, JLDW) values ('OWN', '自购药', ''), ('OTHER', '门店的药', ''), "
                 "('BOX', '针剂', '盒')");
    bothWays([&](const Sender& sendDay) {
        // Makes one drug unknown, one differ in name and one in unit. Both databases are set anew
        // for each way, because the end of the first round has made them agree.
        office->database->execute("delete from BM_YP where BM = 'OWN'");
        office->database->execute("update BM_YP set MC = '总店的药' where BM = 'OTHER'");
        office->database->execute("update BM_YP set JLDW = '支' where BM = 'BOX'");
        run->execute("update BM_YP set MC = '门店的药' where BM = 'OTHER'");
        for (const QString drug : {"A1", "OWN", "OTHER", "BOX"})
            addSale("S" + drug, "K1", drug);
        run->execute("update XSD_MX set YPMC = (select MC from BM_YP where BM = YPBM), JLDW = (select JLDW "
                     "from BM_YP where BM = YPBM)");
        EXPECT_EQ(sendDay(8), "销售出库单: 3 条没有接收，因为药品[BOX 针剂]在总店的单位却是[支]、[OTHER "
                              "门店的药]在总店却是[总店的药]、"
                              "[OWN 自购药]在总店不存在！两边的编码、名称和单位必须一致，总店没有的请先登记");
        // A1 is the same on both sides, so its sale is booked while the other three wait.
        EXPECT_EQ(there("select YPBM, KCSL from KC_KCDTB"), "A1 -1");
        office->database->execute("insert into BM_YP (BM, MC) values ('OWN', '自购药')");
        office->database->execute("update BM_YP set JLDW = '盒' where BM = 'BOX'");
        // Here the store gives in and renames its drug. The sold line still has the old YPMC and
        // is taken all the same.
        run->execute("update BM_YP set MC = '总店的药' where BM = 'OTHER'");
        // The request covers day 9 alone, but the three waiting sales of day 8 go along with it.
        EXPECT_EQ(sendDay(9), "");
        EXPECT_EQ(there("select YPBM, KCSL from KC_KCDTB order by YPBM"), "A1 -1\nBOX -1\nOTHER -1\nOWN -1");
    });
}

TEST_P(StoresBusiness, WhatHappensLaterToDocumentsOfEarlierDaysIsSentOrNamed) {
    bothWays([&](const Sender& sendDay) {
        for (const QString number : {"LATE", "CHANGED", "DELETED", "SAME"})
            addSale(number, "K1");
        add("XSD_JS", "'ID':'CHANGED','XH':1,'LX':6,'SK':12"); // from a phone
        run->execute("update XSD_ZB set RQ = '2026-09-07'");
        // LATE is not audited yet at the first sending, so three of the four sales leave the
        // store.
        run->execute("update XSD_ZB set SH = 'F' where ID = 'LATE'");
        EXPECT_EQ(sendDay(7), "");

        for (const char* number : {"CHANGED", "DELETED", "SAME"}) // as their unaudit does
            forgetReception(*FormDM->MainConnection, "XSD_ZB", number);
        run->execute("update XSD_ZB set SH = 'T' where ID = 'LATE'");
        run->execute("update XSD_MX set SCPH = 'B2' where ID = 'CHANGED'");
        run->execute("delete from XSD_ZB where ID = 'DELETED'");
        EXPECT_EQ(
            sendDay(8),
            "销售出库单[CHANGED]没有接收：总店的同号单据与它不同！若是更正前的，请在总店取消审核并删除，"
            "再发送一次2026-09-07的单据；若是别处的，请更换本店员工的[单据号码标识]，并重新录入该单\n"
            "销售出库单[DELETED]在门店已取消审核或删除，请在总店也取消审核并删除！");
        // LATE has come in as the fourth sale, 4 * 12 = 48. The head office does not alter CHANGED
        // and DELETED by itself; it names them and leaves them booked.
        EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K1'"), "48");

        // SAME is merely unaudited and stays as a document, while the other two are taken back
        // with true and leave room. That is why SAME is refused below until it has been removed.
        EXPECT_EQ(office->unaudit("XSD_ZB", "SAME"), "");
        EXPECT_EQ(office->unaudit("XSD_ZB", "CHANGED", true), "");
        EXPECT_EQ(office->unaudit("XSD_ZB", "DELETED", true), "");
        EXPECT_EQ(sendDay(7),
                  "销售出库单[SAME]没有接收：总店已取消审核！请在总店删除，再发送一次2026-09-07的单据");
        office->work([] {
            Sale sale;
            sale.open("SAME");
            sale.remove();
        });
        EXPECT_EQ(sendDay(7), "");
        // LATE and SAME have taken a piece of B1 each, and CHANGED comes back with B2. DELETED is
        // gone, so K1 owes 3 * 12 = 36.
        EXPECT_EQ(there("select SCPH, KCSL from KC_KCDTB order by SCPH"), "B1 -2\nB2 -1");
        EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K1'"), "36");
    });
}

TEST_P(StoresBusiness, ACorrectionThatLeavesTheTotalsIsNamedToo) {
    addSale("S1", "K1");
    add("XSD_JS", "'ID':'S1','XH':1,'BM':'01','KMBM':'1001','JSJE':10");
    add("XSD_JS", "'ID':'S1','XH':2,'BM':'02','KMBM':'1002','JSJE':2");
    run->execute("insert into DBD_ZB (ID, RQ, SH, DCBMBM, DCCKBM, DRBMBM, DRCKBM, YS) values "
                 "('T1', '2026-09-08 00:00:00', 'T', '01', '0101', '02', '0201', 'T')");
    add("ORD_ZB", "'ID':'B1','DWBM':'K1','CKBM':'0101','LX':'0'");
    add("ORD_MX", "'ID':'B1','XH':1,'YPBM':'A1','SCPH':'B1','SL':1,'JE':8,'CB':'A'");
    EXPECT_EQ(office->upload(request()), "");
    // Sending unchanged documents again must find no difference; otherwise the checks below would
    // prove nothing.
    EXPECT_EQ(office->upload(request()), "");
    for (const auto& [correction, back] :
         {std::pair("XSD_JS set JSJE = 12 - JSJE", "XSD_JS set JSJE = 12 - JSJE"),
          {"XSD_JS set KMBM = '1009' where XH = 2", "XSD_JS set KMBM = '1002' where XH = 2"},
          {"XSD_ZB set JBRBM = '0002'", "XSD_ZB set JBRBM = ''"},
          {"XSD_ZB set SFZH = '110101199001011237'", "XSD_ZB set SFZH = ''"},
          {"ORD_ZB set LX = '1'", "ORD_ZB set LX = '0'"}, // borrowed, or lent and back
          {"DBD_ZB set DRCKBM = '0202'", "DBD_ZB set DRCKBM = '0201'"}}) {
        run->execute(QString("update ") + correction);
        EXPECT_TRUE(office->upload(request()).contains("总店的同号单据与它不同")) << correction;
        run->execute(QString("update ") + back);
        // After the change is undone the document counts as the same again, so the next correction
        // starts from a state without differences.
        EXPECT_EQ(office->upload(request()), "");
    }
}

TEST_P(StoresBusiness, ACorrectionTakesThePlaceOfASaleThatWasPaidByPhone) {
    addSale("S1", "K1");
    add("XSD_JS", "'ID':'S1','XH':1,'BM':'07','LX':6,'SK':12,'JSJE':12");
    EXPECT_EQ(office->upload(request()), "");
    run->execute("update XSD_MX set SL = 2");
    EXPECT_TRUE(office->upload(request()).contains("请在总店取消审核并删除"));
    // The payment by phone does not keep the head office from taking the sale back. The stock then
    // shows the corrected 2 pieces, not 1 + 2 = 3.
    EXPECT_EQ(office->unaudit("XSD_ZB", "S1", true), "");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select KCSL from KC_KCDTB"), "-2");
}

TEST_P(StoresBusiness, APrescriptionRegisteredLaterReachesItsSale) {
    addSale("S1", "M1");
    EXPECT_EQ(office->upload(request()), "");
    run->execute("insert into CFD_ZB (ID, RQ, BMBM, SFZT, SH) values ('P1', '2026-09-08', '01', '4', 'T')");
    Dataset sale;
    sale.open(*FormDM->MainConnection, "XSD_ZB", "ID = 'S1'");
    registerPrescription(sale.at(0), "P1");
    // The sale was sent before and now names P1. This is no difference to complain of: the link is
    // added to the booked sale, and the prescription is marked as used.
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select ID_CFD from XSD_ZB") + there("select YY from CFD_ZB"), "P1T");
    EXPECT_EQ(there("select DJID, LYID, SH from GG_DJLY where LYLX = 'CFD'"), "S1 P1 T");
}

// The generated prescription leaves the head office with its sale.
TEST_P(StoresBusiness, APrescriptionComesBackWithItsCorrectedSale) {
    run->execute("update BM_YP set YPLX = '处方药' where BM = 'A1'");
    run->execute("update GG_XTBL set GenerateCFD_HT = 'T', DEFAULT_CFD = 'D'");
    run->execute("insert into CFD_ZB (ID, RQ) values ('D', '2026-09-01')");
    run->execute("insert into BM_YG (BM, MC, BMBM) values ('0001', '李娜', '01')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE) "
                 "values ('01', '0101', 'A1', 'B1', 99, 99, 99)");
    // Marks the prescriptions that a sale has generated as audited. D has no sale and is left out.
    const auto review = [&] { run->execute("update CFD_ZB set SFZT = '4', SH = 'T' where ID_XSD <> ''"); };
    const QDate soldOn = FormDM->BusinessDate, nextDay = soldOn.addDays(1);
    const BusinessRequest later{allOf(TableGroup::Documents), Period{nextDay, nextDay}};
    // Goes through the sale's ID_CFD, so it also proves that the sale points to a prescription
    // that is there.
    const QString prescribed = "select M.SL from CFD_MX M join XSD_ZB Z on Z.ID_CFD = M.ID";
    bothWays([&](const Sender&) {
        // D has to stay, because DEFAULT_CFD names it.
        run->execute("delete from CFD_ZB where ID <> 'D'");
        Sale sale;
        sale.startNew();
        sale.enterPartner("M1", false, asker);
        sale.enterScan("6901", asker);
        ASSERT_EQ(audit(sale), "");
        review();
        EXPECT_EQ(office->upload({later.tables, Period{soldOn, soldOn}}), "");
        ASSERT_EQ(there(prescribed), "1");

        // The empty text stands for a correction that changes the employee and leaves the
        // prescribed quantity at 1; "+3" raises the quantity to 3, and the prescription must
        // follow.
        for (const QString scanned : {"", "+3"}) {
            ASSERT_EQ(unaudit(sale), "");
            if (scanned.isEmpty())
                sale.enter("JBRBM", "0001", asker);
            else
                sale.enterScan(scanned, asker);
            ASSERT_EQ(audit(sale), "");
            // The answer is not checked here. The sending meets the old version of the sale, which
            // the next line takes back.
            office->upload(later);
            EXPECT_EQ(office->unaudit("XSD_ZB", sale.number(), true), "");
            // Taking back the sale has to remove its generated prescription as well, or the new
            // one would find the old one in its place.
            EXPECT_EQ(there("select ID from CFD_ZB where ID_XSD <> ''"), "");
            EXPECT_EQ(office->upload(later), "");
            review(); // a changed one waits for it
            EXPECT_EQ(office->upload(later), "");
            EXPECT_EQ(there(prescribed), scanned.isEmpty() ? "1" : "3");
        }
        ASSERT_EQ(unaudit(sale), "");
        sale.remove();
        // One sale was removed, but two documents are named, since its prescription has gone with
        // it.
        EXPECT_EQ(office->upload(later).count("在门店已取消审核或删除"), 2);
    });
}

TEST_P(StoresBusiness, AnInvoiceWrittenLaterFollowsItsSale) {
    bothWays([&](const Sender& sendDay) {
        addSale("S1", "K1");
        EXPECT_EQ(sendDay(8), "");
        // The sale remains audited and gets an invoice number after it was sent. The second
        // sending must bring the number without booking the sale again, so K1 still owes 12 and
        // not 24.
        enterLater<Sale>("S1", "PJHM", "07654321");
        EXPECT_EQ(sendDay(9), "");
        EXPECT_EQ(there("select PJHM, WJS from XSD_ZB"), "07654321 12");
        EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K1'"), "12");
    });
}

// Its goods and its debt are in the figures that the head office began with.
TEST_P(StoresBusiness, ASaleFromBeforeTheFirstSendingStaysAwayWhenItsInvoiceIsWritten) {
    bothWays([&](const Sender& sendDay) {
        addSale("OLD", "K1");
        // OLD lies before the first sending, which covers day 8 alone.
        run->execute("update XSD_ZB set RQ = '2026-09-07'");
        addSale("S1", "K1");
        EXPECT_EQ(sendDay(8), "");
        enterLater<Sale>("OLD", "PJHM", "07654321");
        EXPECT_EQ(sendDay(9), "");
        // Changed documents of earlier days are normally sent along, as the invoice of S1 in the
        // test above. OLD was never sent, so it stays away and the stock shows the one piece of
        // S1.
        EXPECT_EQ(there("select ID from XSD_ZB"), "S1");
        EXPECT_EQ(there("select KCSL from KC_KCDTB"), "-1");
    });
}

TEST_P(StoresBusiness, AnOrderEndedLaterReservesNothingThereEither) {
    bothWays([&](const Sender& sendDay) {
        add("XDD_ZB", "'ID':'O1','DWBM':'K1'");
        add("XDD_MX", "'ID':'O1','XH':1,'YPBM':'A1','SL':5,'WFSL':5,'CB':'A'");
        EXPECT_EQ(sendDay(8), "");
        // The reservation has a stock row of its own, with the order's number in SCPH: 5 reserved
        // and -5 available. Ending the order must bring both back to 0.
        EXPECT_EQ(there("select YDSL, KYSL from KC_KCDTB where SCPH = 'O1'"), "5 -5");
        enterLater<SalesOrder>("O1", "ZZ", "T");
        EXPECT_EQ(sendDay(9), "");
        EXPECT_EQ(there("select YDSL, KYSL from KC_KCDTB where SCPH = 'O1'"), "0 0");
    });
}

TEST_P(StoresBusiness, WhatTheHeadOfficeAcceptsItselfStaysTheStoresDocument) {
    run->execute("insert into DBD_ZB (ID, RQ, SH, DCBMBM, DCCKBM, DRBMBM, DRCKBM, QR, YS) values "
                 "('T1', '2026-09-08 00:00:00', 'T', '02', '0201', '01', '0101', 'F', 'F')");
    EXPECT_EQ(office->upload(request()), "");
    // The head office confirms and accepts the arrival itself, so its copy now differs from the
    // store's, which still says 'F'. The next upload must not take this for a correction by the
    // store.
    office->work([] {
        for (const ArrivalStep* step : {&receiptStep, &acceptanceStep})
            takeArrivalStep(*step, true, "T1");
    });
    EXPECT_EQ(office->upload(request()), "");
    run->execute("update DBD_ZB set YSRQ = '2026-09-08'"); // as whoever takes his acceptance back
    // A change on the store's own side is told even so.
    EXPECT_TRUE(office->upload(request()).contains("总店的同号单据与它不同"));
}

TEST_P(StoresBusiness, AnAcceptanceThatChangesOnItsOwnDayIsToldToo) {
    run->execute("insert into DBD_ZB (ID, RQ, SH, DCBMBM, DCCKBM, DRBMBM, DRCKBM, QR, YS) values "
                 "('T1', '2026-09-08 00:00:00', 'T', '02', '0201', '01', '0101', 'T', 'F')");
    const Period nextDay{FormDM->BusinessDate.addDays(1), FormDM->BusinessDate.addDays(1)};
    const auto send = [&] { return office->upload({allOf(TableGroup::Documents), nextDay}); };
    EXPECT_EQ(office->upload(request()), "");
    // Accepting after the first sending is taken over without a word. Taking the acceptance back
    // contradicts what the head office has booked and is named.
    for (const bool accepted : {true, false}) {
        takeArrivalStep(acceptanceStep, accepted, "T1");
        EXPECT_EQ(send().contains("[T1]没有接收：总店的同号单据与它不同"), !accepted);
    }
    // With the old version gone, the unaccepted transfer comes in anew, and the later acceptance
    // follows it as on the first time.
    EXPECT_EQ(office->unaudit("DBD_ZB", "T1", true), "");
    EXPECT_EQ(send(), "");
    takeArrivalStep(acceptanceStep, true, "T1");
    EXPECT_EQ(send(), "");
    EXPECT_EQ(there("select YS from DBD_ZB"), "T");
}

TEST_P(StoresBusiness, WhatSettlesAnIncomeIsTakenBackBeforeIt) {
    add("SRD_ZB", "'ID':'I1','DWBM':'K1','ZJE':90,'WJS':0,'EJS':90");
    add("SKD_ZB", "'ID':'P1','DWBM':'K1','ZJE':90,'YSE':90");
    add("SKD_MX", "'ID':'P1','XH':1,'DJLX':'SRD','DJID':'I1','XJS':90");
    const QString owed = "select YINSYE from BM_WLDW where BM = 'K1'";
    EXPECT_EQ(office->upload(request()), "");
    // This goes through although P1 has settled I1, but afterwards P1 cannot be taken back,
    // because the document that it settles is not audited.
    EXPECT_EQ(office->unaudit("SRD_ZB", "I1"), "");
    EXPECT_EQ(office->unaudit("SKD_ZB", "P1"), "当前行的单据[I1]已不存在或未审核！");
    EXPECT_EQ(there(owed), "0");
    office->database->execute("update SRD_ZB set SH = 'T'");
    // With I1 audited again P1 can be undone, and the 90 that it had settled are owed once more.
    EXPECT_EQ(office->unaudit("SKD_ZB", "P1"), "");
    EXPECT_EQ(there(owed), "90");
}

TEST_P(StoresBusiness, WhatAStoreReceivesForADocumentThatWasTakenBackCountsAtItsNextAudit) {
    // Gives the head office goods to sell, 9 pieces at 8 each, for the audit that it repeats
    // itself below.
    office->database->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE) "
                              "values ('01', '0101', 'A1', 'B1', 9, 9, 72)");
    addSale("S1", "K1");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(office->unaudit("XSD_ZB", "S1"), "");
    // The store knows nothing of the unaudit and receives 10 for S1. The payment is booked at the
    // head office while the sale that it settles is not audited there.
    add("SKD_ZB", "'ID':'P1','DWBM':'K1','ZJE':10,'YSE':10");
    add("SKD_MX", "'ID':'P1','XH':1,'DJLX':'XSD','DJID':'S1','XJS':10");
    EXPECT_TRUE(office->upload(request()).contains("总店已取消审核"));
    office->work([] {
        Sale sale;
        sale.open("S1");
        sale.write(Posting::Audit);
    });
    // The new audit has to count the payment that came in between: 12 - 10 = 2 open, and 2 owed by
    // K1. From then on the settlement prevents another unaudit.
    EXPECT_EQ(there("select EJS, WJS from XSD_ZB"), "10 2");
    EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K1'"), "2");
    EXPECT_EQ(office->unaudit("XSD_ZB", "S1"), "该单已有其它相关结算记录，不能取消审核！");
}

// Its partner and total stay, but not its account.
TEST_P(StoresBusiness, ASettledExpenseIsCorrectedAtTheHeadOfficeToo) {
    add("ZCD_ZB", "'ID':'E1','DWBM':'K1','ZJE':90,'WJS':0,'EJS':90");
    add("ZCD_MX", "'ID':'E1','XH':1,'KMBM':'5501','JE':90");
    add("FKD_ZB", "'ID':'P1','DWBM':'K1','ZJE':90,'YFE':90");
    add("FKD_MX", "'ID':'P1','XH':1,'DJLX':'ZCD','DJID':'E1','XJS':90");
    EXPECT_EQ(office->upload(request()), "");
    run->execute("update ZCD_MX set KMBM = '5502'");
    // A settled document cannot be deleted to make room, so this advice is to change it in place.
    const QString advice = "支出单[E1]没有接收：它在总店已有结算，不能删除！请在总店取消审核，改成与门店的"
                           "相同，再审核通过";
    EXPECT_EQ(office->upload(request()), advice);
    EXPECT_EQ(office->unaudit("ZCD_ZB", "E1"), "");
    // Unauditing alone is not enough: the account still differs, and the advice stays the same
    // until the head office's line has 5502 too.
    EXPECT_EQ(office->upload(request()), advice);
    office->database->execute("update ZCD_MX set KMBM = '5502'");
    office->database->execute("update ZCD_ZB set SH = 'T'");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select YINFYE from BM_WLDW where BM = 'K1'"), "0");

    // With another total it can no longer pass for a correction of the same expense, so the advice
    // changes to that for a number used by somebody else.
    run->execute("update ZCD_ZB set ZJE = 70"); // that of another store, whose staff have the same marks
    EXPECT_TRUE(office->upload(request()).contains("若是别处的，请更换本店员工的[单据号码标识]"));
}

TEST_P(StoresBusiness, GoodsThatTheHeadOfficeHasTakenInTooAreNamed) {
    add("YSD_ZB", "'ID':'Y','DWBM':'10002'");
    add("YSD_MX", "'ID':'Y','XH':1,'YPBM':'A1','SL':5,'SCPH':'B','CB':'A'");
    EXPECT_EQ(office->upload(request()), "");
    // A reference is enough to let Y count as used by a receipt of the head office's own; the
    // receipt itself is not needed.
    office->database->execute("insert into GG_DJLY (DJLX, DJID, LYLX, LYID, SH) values "
                              "('RKD', 'OFFICES', 'YSD', 'Y', 'T')");
    add("RKD_ZB", "'ID':'R','DWBM':'10002'");
    add("RKD_MX", "'ID':'R','XH':1,'YPBM':'A1','CKBM':'0101','SL':5,'SCPH':'B','CB':'A','LYLX':'YSD',"
                  "'LYID':'Y'");
    EXPECT_EQ(office->upload(request()),
              "采购入库单[R]所引用的采购验收单(Y)已被采购入库单(OFFICES)引用，请核对！");
    // The double use is named once. Sending the same documents again brings no second notice.
    EXPECT_EQ(office->upload(request()), "");
}

TEST_P(StoresBusiness, AFileMakesUpForOneThatNobodyReceived) {
    // The first sending settles what belongs to the beginning. LATE is entered after it and is
    // therefore sent, although its date is earlier.
    EXPECT_EQ(office->receiveByFile(request()), "");
    addSale("LATE", "K1");
    run->execute("update XSD_ZB set RQ = '2026-09-01'");
    // This file is written and then given to nobody. Having been exported once must not keep LATE
    // out of the next file.
    EXPECT_EQ(exportBusiness(*FormDM->MainConnection, FormDM->DataFolder + "/lost.lwx", request()),
              QStringList());
    EXPECT_EQ(office->receiveByFile(request()), "");
    EXPECT_EQ(there("select ID from XSD_ZB"), "LATE");
}

TEST_P(StoresBusiness, AFileRepeatsADocumentForTwoMonthsHoweverOftenItGoes) {
    EXPECT_EQ(office->receiveByFile(request()), "");
    addSale("LATE", "K1");
    run->execute("update XSD_ZB set RQ = '2026-09-01'");
    Database& store = *FormDM->MainConnection;
    for (const QString expected : {"销售出库单: 1 条", "销售出库单: 1 条", ""}) {
        office->log.clear();
        EXPECT_EQ(exportBusiness(store, FormDM->DataFolder + "/daily.lwx", request(), office->watch),
                  QStringList());
        EXPECT_EQ(logged("销售出库单"), expected);
        const QDate sent = store.value("select FSRQ from JK_FSDJ where DJID = 'LATE'").toDate();
        // Moves the day of sending back by 40 days in each round. The second export sees 40 days
        // and repeats the sale; the third sees 80, more than two months, and leaves it out. This
        // works because repeating a document does not renew its day of sending.
        store.execute("update JK_FSDJ set FSRQ = ? where DJID = 'LATE'", {sent.addDays(-40)});
    }
}

TEST_P(StoresBusiness, AHeadOfficeThatWentBackGetsAllThatItHadReceivedSince) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, DJRQ) values ('M2', '张三', 3, '2026-09-01')");
    // Taken from the database's clock and not from the business date, because it has to match the
    // day on which the documents are really sent.
    const QDate now = FormDM->MainConnection->now().date();
    const BusinessRequest sinceThen{allOf(TableGroup::Documents), Period{now, now}};
    bothWays([&](const Sender& sendDay) {
        EXPECT_EQ(sendDay(1), "");
        run->execute("delete from HY_CARD");
        addSale("LATE", "K1");
        run->execute("update XSD_ZB set RQ = '2026-09-01'");
        run->execute("insert into HY_CARD (CARD, KHBM, FKRQ) values ('C2', 'M2', '2026-09-01')");
        EXPECT_EQ(sendDay(8), "");
        // Brings the head office back to a state before the last sending: neither the sale nor any
        // card is there.
        EXPECT_EQ(office->unaudit("XSD_ZB", "LATE", true), "");
        office->database->execute("delete from HY_CARD");
        // Both LATE and the card are dated 1 September. They come again because they were sent
        // within this period, not because of their own dates.
        EXPECT_EQ(office->upload(sinceThen), "");
        EXPECT_EQ(there("select ID from XSD_ZB union all select CARD from HY_CARD"), "LATE\nC2");
    });
}

TEST_P(StoresBusiness, ALostCardIsNamedUntilNobodyTakesIt) {
    const QString state = "update HY_CARD set STATE = '%1' where CARD = 'C1'";
    bothWays([&](const Sender& sendDay) {
        // bothWays does not clear the cards, so the second round has to remove those of the first.
        run->execute("delete from HY_CARD");
        run->execute(
            "insert into HY_CARD (CARD, KHBM, KHMC, FKRQ) values ('C1', 'M1', '王芳', '2026-09-08'), "
            "('C2', 'K1', '', '2026-09-08')");
        EXPECT_EQ(sendDay(8), "");
        run->execute(state.arg("挂失"));
        const QString lost = "会员卡[C1 王芳]在门店已挂失，在总店却还在用，请核对！";
        EXPECT_EQ(sendDay(9), lost);
        // Unlike notices that are given once, this one returns with each sending while the card
        // can still be used at the head office.
        EXPECT_EQ(sendDay(10), lost);
        // Void at the head office and lost in the store: nobody can use the card any more, so
        // there is nothing left to name.
        office->database->execute(state.arg("作废"));
        EXPECT_EQ(sendDay(11), "");
        run->execute(state.arg("在用"));
        EXPECT_EQ(office->upload(request()), "会员卡[C1 王芳]在总店已作废，在门店却还在用，请核对！");
    });
}

TEST_P(StoresBusiness, ANewMembersMoneyCountsOnceWhateverIsSentFirst) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, CARD_CZ, CARD_YE, DJRQ) values "
                 "('M2', '张三', 3, 80, 80, '2026-09-07')");
    const QString money = "select CARD_YE from BM_WLDW where BM = 'M2'";
    bothWays([&](const Sender& sendDay) {
        office->database->execute("delete from BM_WLDW where BM = 'M2'");
        add("CZD_ZB", "'ID':'C1','DWBM':'M2','HJ':50,'BMBM':'01'");
        add("CZD_ZB", "'ID':'C2','DWBM':'M2','HJ':30,'BMBM':'01'");
        // M2 was registered on day 7 and arrives with his whole balance, 80, before the top-ups of
        // 50 and 30 that belong to day 8. When these follow they must not be added again, or he
        // would have 160.
        EXPECT_EQ(sendDay(7), "");
        EXPECT_EQ(there(money), "80");
        EXPECT_EQ(sendDay(8), "");
        EXPECT_EQ(there(money), "80");
    });
}

// G1 was there when the store began to send.
TEST_P(StoresBusiness, WhoeverHasNoDayOfRegistrationArrivesByFileToo) {
    const QString balances = "select BM, YINFYE from BM_WLDW where BM in ('G1', 'G2') order by BM";
    run->execute("insert into BM_WLDW (BM, MC, DWLX, YINFYE) values ('G1', '我的供货商', 1, 5)");
    add("RKD_ZB", "'ID':'R1','DWBM':'G1','ZHJ':5,'YJS':5,'WJS':5");
    EXPECT_TRUE(office->receiveByFile(request()).contains("没有[登记日期]的先填写"));

    // G1 comes as soon as his day of registration is filled in. G2 has none either, but he was
    // entered after the first sending and arrives without it.
    run->execute("update BM_WLDW set DJRQ = '2026-09-08' where BM = 'G1'");
    run->execute("insert into BM_WLDW (BM, MC, DWLX, YINFYE) values ('G2', '新药厂', 1, 100)");
    add("RKD_ZB", "'ID':'R2','DWBM':'G2','ZHJ':100,'YJS':100,'WJS':100");
    EXPECT_EQ(office->receiveByFile(request()), "");
    // Each balance already holds its receipt: 5 and 100, not 10 and 200.
    EXPECT_EQ(there(balances), "G1 5\nG2 100");
}

TEST_P(StoresBusiness, ANewPartnerWaitsForHisDocumentsThatTheTillDoesNotSend) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, YINSYE, YINFYE, DJRQ) values "
                 "('G9', '新药厂', 1, 0, 100, '2026-09-08'), ('K2', '新诊所', 2, 12, 0, '2026-09-08')");
    add("RKD_ZB", "'ID':'R1','DWBM':'G9','ZHJ':100,'YJS':100,'WJS':100");
    addSale("S1", "K2");
    const BusinessRequest ofTill{allOf(TableGroup::DocumentsOfTill), today};
    const QString balances = "select BM, YINSYE, YINFYE from BM_WLDW where BM in ('G9', 'K2') order by BM";

    // The till does not send receipts. If G9 came now, his 100 would stand at the head office
    // without the document behind it, so he waits, while K2 comes with his sale.
    EXPECT_EQ(office->upload(ofTill),
              "往来单位[G9 新药厂]没有上传：请在后台的[数据接口]中连同采购入库单一起上传！");
    EXPECT_EQ(there(balances), "K2 12 0");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there(balances), "G9 0 100\nK2 12 0");
}

TEST_P(StoresBusiness, AnotherStoresNumberIsAFailureAndItsDocumentIsLeftAlone) {
    office->database->execute("insert into XSD_ZB (ID, RQ, BMBM, DWBM, ZHJ, YJS, WJS, SH) "
                              "values ('S1', '2026-09-08 00:00:00', '02', 'M1', 12, 12, 12, 'T')");
    addSale("S1", "K1");
    addSale("S2", "K1");
    add("SKD_ZB", "'ID':'R1','DWBM':'K1','BJ':'F','ZJE':17");
    add("SKD_MX", "'ID':'R1','XH':1,'DJLX':'XSD','DJID':'S1','XJS':12");
    // The total of 17 covers 12 for S1 and 5 for S2. At the head office S1 is another department's
    // sale, so that part finds nothing to settle.
    add("SKD_MX", "'ID':'R1','XH':2,'DJLX':'XSD','DJID':'S2','XJS':5");

    EXPECT_EQ(office->upload(request()),
              "销售出库单[S1]没有接收：总店的同号单据与它不同！若是更正前的，请在总店取消审核并删除，"
              "再发送一次2026-09-08的单据；若是别处的，请更换本店员工的[单据号码标识]，并重新录入该单");
    // The foreign S1 keeps its 12, and S2 goes from 12 to 7.
    EXPECT_EQ(there("select ID, BMBM, WJS from XSD_ZB order by ID"), "S1 02 12\nS2 01 7");
    EXPECT_EQ(logged("R1"), "收款单[R1]所结算的销售出库单[S1]在总店不存在");
}

TEST_P(StoresBusiness, OnlyWhatCameFromTheStoreIsToBeTakenBack) {
    for (const auto& [number, department] : {std::pair("OFFICES", "01"), {"ANOTHERS", "02"}})
        office->database->execute("insert into XSD_ZB (ID, RQ, BMBM, DWBM, ZHJ, SH) values "
                                  "(?, '2026-09-08 00:00:00', ?, 'M1', 5, 'T')",
                                  {number, department});
    // JK_JSDJ marks ANOTHERS as received from a store, while OFFICES has no such entry and counts
    // as entered at the head office. Neither may be taken for a document of this store.
    office->database->execute("insert into JK_JSDJ (TableName, DJID) values ('XSD_ZB', 'ANOTHERS')");
    const QStringList numbers{"OFFICES", "ANOTHERS", "SENT"};
    for (const QString& number : numbers)
        addSale(number, "K1");
    EXPECT_EQ(office->receiveByFile(request()).count("总店的同号单据与它不同"), 2);
    run->execute("delete from XSD_ZB");
    for (const QString& number : numbers)
        forgetReception(*FormDM->MainConnection, "XSD_ZB", number);
    // All three are gone from the store, but the head office booked SENT alone from it, so SENT is
    // the one to take back.
    EXPECT_EQ(office->receiveByFile(request()),
              "销售出库单[SENT]在门店已取消审核或删除，请在总店也取消审核并删除！");
}

TEST_P(StoresBusiness, WhatTheStoreDeletesIsNamedThoughTheHeadOfficeHasAuditedItAnew) {
    bothWays([&](const Sender& sendDay) {
        office->database->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE) "
                                  "values ('01', '0101', 'A1', 'B1', 9, 9, 72)");
        addSale("S1", "K1");
        EXPECT_EQ(sendDay(8), "");
        // Repeated audits at the head office must not make it forget that S1 came from the store;
        // otherwise the deletion below would go unnoticed.
        for (int times = 0; times < 2; ++times) {
            EXPECT_EQ(office->unaudit("XSD_ZB", "S1"), "");
            office->work([] {
                Sale sale;
                sale.open("S1");
                sale.write(Posting::Audit);
            });
        }
        run->execute("delete from XSD_ZB");
        forgetReception(*FormDM->MainConnection, "XSD_ZB", "S1");
        EXPECT_EQ(sendDay(8), "销售出库单[S1]在门店已取消审核或删除，请在总店也取消审核并删除！");
        EXPECT_EQ(office->unaudit("XSD_ZB", "S1"), "");
        EXPECT_EQ(sendDay(8), "");
    });
}

// Another store's staff may have the same marks in their numbers.
TEST_P(StoresBusiness, AStoreThatBeginsTakesNobodysDocumentForItsOwn) {
    bothWays([&](const Sender& sendDay) {
        office->database->execute("insert into XSD_ZB (ID, RQ, BMBM, DWBM, ZHJ, SH) values "
                                  "('OLD', '2026-09-02 00:00:00', '02', 'M1', 5, 'T')");
        for (const auto& [number, day] : {std::pair("OLD", "02"), {"LATER", "05"}, {"S1", "08"}}) {
            addSale(number, "K1");
            run->execute("update XSD_ZB set RQ = ? where ID = ?", {QString("2026-09-") + day, number});
        }
        // On its first sending the store sends day 8 alone. LATER is left out as part of the
        // beginning, and the head office's OLD still belongs to department 02.
        EXPECT_EQ(sendDay(8), "");
        EXPECT_EQ(there("select ID, BMBM from XSD_ZB order by ID"), "OLD 02\nS1 01");

        run->execute("update XSD_ZB set SH = 'F' where ID = 'OLD'");
        forgetReception(*FormDM->MainConnection, "XSD_ZB", "OLD");
        // The store takes back its own OLD, which was never sent. The head office's document of
        // that number must not be named for it.
        EXPECT_EQ(sendDay(8), "");
    });
}

TEST_P(StoresBusiness, AFailingTableLeavesNothingOfItselfAndEndsTheSending) {
    addSale("S1", "K1");
    for (const QString number : {"R0", "R1"})
        add("SKD_ZB", "'ID':'" + number + "','DWBM':'K1','BJ':'F','ZJE':5");
    add("SKD_MX", "'ID':'R0','XH':1,'DJLX':'XSD','DJID':'S1','XJS':5");
    // R1 refers to a document type that the head office does not know. R0 is in order and goes in
    // the same table, so it shows whether the table is undone as a whole.
    add("SKD_MX", "'ID':'R1','XH':1,'DJLX':'BM_YG; --','DJID':'S1','XJS':5");
    add("DFD_ZB", "'ID':'D1','DWBM':'M1','DXJF':1");
    const QString state = "select (select count(*) from XSD_ZB) as A, (select count(*) from KC_KCDTB) as B, "
                          "(select count(*) from SKD_ZB) as C, (select count(*) from DFD_ZB) as D, YINSYE "
                          "from BM_WLDW where BM = 'K1'";

    EXPECT_EQ(office->upload(request()), "上传收款单失败！原因：单据[R1]：没有单据类型[BM_YG; --]！");
    // The sale and its stock stay, since their table was finished. R0 is undone together with R1,
    // so K1 still owes 12 and not 7, and D1 in a later table is not sent any more.
    EXPECT_EQ(there(state), "1 1 0 0 12");
}

TEST_P(StoresBusiness, WhatAMemberHasSpentTwiceIsNamedAndHoldsNothingUp) {
    // He spends his 50, gets them back, spends them again, and then what he earns at another till.
    add("XSD_ZB", "'ID':'S1','DWBM':'M1','DXJF':50");
    add("XTD_ZB", "'ID':'T1','DWBM':'M1','DXJF':50");
    add("XSD_ZB", "'ID':'S2','DWBM':'M1','DXJF':50,'BCJF':5");
    add("XSD_ZB", "'ID':'S4','DWBM':'M1','BCJF':30");
    add("XSD_ZB", "'ID':'S3','DWBM':'M1','DXJF':35");
    const QString points = "select LJJF, DXJF, SYJF from BM_WLDW where BM = 'M1'";
    EXPECT_EQ(office->receiveByFile(request()), "");
    // Earned 50 + 5 + 30 = 85, spent 50 - 50 + 50 + 35 = 85. The balance ends at 0, so nothing is
    // named, whatever it was between the documents.
    EXPECT_EQ(there(points), "85 85 0");

    add("XSD_ZB", "'ID':'S5','DWBM':'M1','DXJF':1");
    EXPECT_EQ(office->upload(request()),
              "会员[M1 王芳]兑现的积分超过了他在总店的积分，[剩余积分]为-1，请核对！");
    EXPECT_EQ(there(points), "85 86 -1");
    // The same overdraft is not named a second time when nothing new has arrived.
    EXPECT_EQ(office->upload(request()), "");

    run->execute("update BM_WLDW set SYJF = -1 where BM = 'M1'"); // so that the store knows
    add("XSD_ZB", "'ID':'S6','DWBM':'M1','CZJE':20.5");
    EXPECT_EQ(office->upload(request()),
              "会员[M1 王芳]用储值卡支付的金额超过了他在总店的余额，[当前余额]为-20.5，请核对！");
}

TEST_P(StoresBusiness, WhatBothHavePaidIsNamedButNotWhatTheStoreItselfHasOverpaid) {
    add("RKD_ZB", "'ID':'R1','DWBM':'K1','ZHJ':174,'YJS':174,'WJS':174");
    // The store itself has paid 25 for 20, so its own balance is -5 before anything is sent.
    add("RKD_ZB", "'ID':'R2','DWBM':'K1','ZHJ':20,'YJS':20,'XJS':25,'EJS':25,'WJS':-5");
    add("FSD_ZB", "'ID':'P1','ZJE':90");
    add("FSD_MX", "'ID':'P1','XH':1,'KMBM':'1001','DTX':90,'WTX':90");
    EXPECT_EQ(office->upload(request()), "");
    // Meanwhile the head office settles R1 and the expense P1 in full, without the store knowing.
    office->database->execute("update RKD_ZB set EJS = 174, WJS = 0 where ID = 'R1'");
    office->database->execute("update FSD_MX set ETX = 90, WTX = 0");

    // 98 is made up of 100 for R1 and -2 for R2. The updates below give the store the same result:
    // R1 has 74 left, and R2 goes from -5 to -3.
    add("FKD_ZB", "'ID':'F1','DWBM':'K1','BJ':'F','ZJE':98");
    add("FKD_MX", "'ID':'F1','XH':1,'DJLX':'RKD','DJID':'R1','XJS':100");
    add("FKD_MX", "'ID':'F1','XH':2,'DJLX':'RKD','DJID':'R2','XJS':-2");
    add("TXD_ZB", "'ID':'T1','ZJE':30");
    add("TXD_MX", "'ID':'T1','XH':1,'DJID':'P1','KMBM':'1001','XTX':30");
    run->execute("update RKD_ZB set EJS = 100, WJS = 74 where ID = 'R1'");
    run->execute("update RKD_ZB set EJS = 23, WJS = -3 where ID = 'R2'");
    // At the head office R1 had nothing open, so 100 is too much, and likewise the 30 for P1. R2
    // is negative too, but just as much as in the store, so it is not named.
    EXPECT_EQ(office->upload(request()),
              "付款单[F1]所结算的采购入库单[R1]在总店另有结算，多结算了100，请核对！\n"
              "待摊费用摊销单[T1]所结算的待摊费用发生单[P1]在总店另有结算，多结算了30，请核对！");
    EXPECT_EQ(office->upload(request()), "");
}

// 200 of the 500 are paid. A workbook has brought the member's other 30.
TEST_P(StoresBusiness, ANewPartnerLeavesHisOpeningBalancesToTheHeadOffice) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, YINFYE, YUSYE, WLYE, CARD_CZ, CARD_YE, DJRQ) values "
                 "('G5', '新药厂', 1, 400, 0, -400, 0, 0, '2026-09-08'), "
                 "('M5', '张三', 3, 0, 80, -80, 80, 80, '2026-09-08')");
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q1', '2026-09-08', 'T')");
    run->execute("insert into QCWLD_MX (ID, XH, DJID, DWBM, KXLX, YJS, EJS, WJS) values "
                 "('Q1', 1, 'Q1', 'G5', '应付账款', 500, 200, 300), "
                 "('Q1', 2, 'Q1', 'M5', '会员充值', 50, 0, 50)");
    for (const auto way : {&HeadOffice::upload, &HeadOffice::receiveByFile}) {
        // The second way needs both partners to be unknown once more.
        office->database->execute("delete from BM_WLDW where BM in ('G5', 'M5')");
        EXPECT_EQ((*office.*way)(request()), "");
        // The head office enters opening balances itself, so the full opening sums are taken off:
        // 400 - 500 = -100 for G5 and 80 - 50 = 30 for M5. For G5 it is the original 500 that
        // counts, not the 300 still open.
        EXPECT_EQ(there("select BM, YINFYE, YUSYE, WLYE, CARD_CZ, CARD_YE from BM_WLDW where BM in ('G5', "
                        "'M5') order by BM"),
                  "G5 -100 0 100 0 0\nM5 0 30 -30 30 30");
    }
}

TEST_P(StoresBusiness, APaymentFindsTheOpeningBalanceUnderTheStoresNumber) {
    const auto enterOpening = [](Database& database, const QString& number) {
        database.execute("insert into QCWLD_ZB (ID, RQ, SH) values (?, '2026-09-01', 'T')", {number});
        database.execute("insert into QCWLD_MX (ID, XH, DJID, DWBM, KXLX, BMBM, YJS, EJS, WJS) values "
                         "(?, 1, ?, 'K1', '应收账款', '01', 500, 0, 500)",
                         {number, number});
    };
    enterOpening(*FormDM->MainConnection, "Q1");
    // The head office has entered the same balance under a number of its own, so the payment for
    // Q1 cannot find it.
    enterOpening(*office->database, "Q9");
    add("SKD_ZB", "'ID':'R1','DWBM':'K1','BJ':'F','ZJE':500");
    add("SKD_MX", "'ID':'R1','XH':1,'DJLX':'QCWLD-YS','DJID':'Q1','XJS':500");
    EXPECT_EQ(office->upload(request()),
              "收款单[R1]所结算的期初往来余额单[Q1]在总店不存在！请在总店取消审核并删除收款单[R1]，"
              "以同样的单号录入期初往来余额，再发送一次2026-09-08的单据");

    // R1 has been booked in spite of the notice, so it has to be taken back before it can come
    // again and settle the renamed balance.
    EXPECT_EQ(office->unaudit("SKD_ZB", "R1", true), "");
    office->database->execute("delete from QCWLD_MX");
    enterOpening(*office->database, "Q1");
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select EJS, WJS from QCWLD_MX"), "500 0");
}

TEST_P(StoresBusiness, GoodsThatTheHeadOfficeHasTakenBackTooAreNamedAndHoldNothingUp) {
    addSale("S1", "K1");
    addSale("S2", "K1");
    EXPECT_EQ(office->upload(request()), "");
    // The piece of S1 has already been returned at the head office as well. The store's own mark,
    // set below, comes from T1.
    office->database->execute("update XSD_MX set YTSL = 1, YPMC = '阿莫西林' where ID = 'S1'");
    run->execute("update XSD_MX set YTSL = 1");
    add("XTD_ZB", "'ID':'T1','DWBM':'K1'");
    for (const QString line : {"1", "2"})
        add("XTD_MX", "'ID':'T1','XH':" + line + ",'YPBM':'A1','SCPH':'B1','CKBM':'0101','SL':1,'CB':'A'," +
                          "'LYLX':'XSD','LYXH':1,'LYID':'S" + line + "'");
    // T1 is booked, which makes 2 pieces returned of the 1 sold in S1. For S2 it is the first
    // return, so S2 is not mentioned.
    EXPECT_EQ(office->receiveByFile(request()),
              "销售退货单[T1]所退的销售出库单[S1]在总店另有退货，[阿莫西林]多退了1，请核对！");
    EXPECT_EQ(office->upload(request()), "");
}

TEST_P(StoresBusiness, AShareTakesTheFirstDocumentsAndSaysHowManyItLeft) {
    // Entered from 7 down to 1, so that taking the first ones means the lowest numbers and not the
    // oldest rows.
    for (int i = 7; i > 0; --i)
        addSale("S" + QString::number(i), "K1");
    add("DFD_ZB", "'ID':'D1','DWBM':'M1','DXJF':1");
    BusinessRequest half = request();
    half.share = 0.5;
    EXPECT_EQ(office->upload(half), "");
    // Half of 7 is 3.5 and gives 3 sales, leaving 4. A table with a single document still sends
    // it, as D1 shows.
    EXPECT_EQ(there("select ID from XSD_ZB union select ID from DFD_ZB order by 1"), "D1\nS1\nS2\nS3");
    EXPECT_EQ(logged("BL"), "销售出库单: 另有 4 条因设置[JK] BL没有导出");
}

TEST_P(StoresBusiness, WhatTheStoreSellsDuringASendingIsInNoBalanceYet) {
    run->execute(
        "insert into BM_WLDW (BM, MC, DWLX, YINSYE, DJRQ) values ('K2', '新诊所', 2, 12, '2026-09-08')");
    addSale("S1", "K2");
    const auto till = run->set.connect();
    // Called while the sending is under way, it changes the balance over a second connection, as a
    // till would that goes on selling.
    const auto sell = [&](const QString&) {
        till->execute("update BM_WLDW set YINSYE = 99 where BM = 'K2'");
    };
    EXPECT_EQ(sendBusiness(*FormDM->MainConnection, *office->database, request(), {sell}), QStringList());
    // The balance must fit the documents sent with it. With 99 the head office would have a debt
    // without its sale, and that sale would be added again later.
    EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K2'"), "12");
}

// Ten times one of each drug, to a customer of the store.
QString sell(const QStringList& address) {
    const WorkerRun office(address);
    ScriptedAsker asker;
    // Waits for the other workers, so that the selling coincides with the sendings.
    Worker::awaitOthers();
    for (int i = 0; i < 10; ++i) {
        Sale sale;
        sale.startNew();
        sale.enterPartner("M1", false, asker);
        for (const char* drug : {"6902", "6901"})
            sale.enterDrug(drug, DrugEntry::Scanned, asker);
        sale.write(Posting::Audit);
    }
    return "sold";
}

const Worker workstation("workstation", [](const QStringList& words) {
    // The senders get two addresses, the store's and the head office's, and the till gets one. The
    // number of words therefore decides the role.
    return words.size() > 2 ? sendWithOthers(words) : sell(words);
});

TEST_P(StoresBusiness, TwoWorkstationsSendAtTheSameMomentWhileTheHeadOfficeSells) {
    for (const char* drug : {"A1", "A2"})
        office->database->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) "
                                  "values ('01', '0101', ?, 'B1', 100, 100)",
                                  {drug});
    // Of the 60 sales 40 have A1 and 20 have A2, as every third number goes to A2; odd numbers, 30
    // in all, go to K1.
    for (int i = 0; i < 60; ++i)
        addSale("S" + QString::number(i), i % 2 ? "K1" : "M1", i % 3 ? "A1" : "A2");
    const QStringList till = addressOf(office->set), sender = addressOf(run->set) + till;
    // Both senders carry the same 60 sales, and each of them has to be booked once.
    EXPECT_EQ(workstation.runTogether({sender, sender, till}), QStringList({"sent", "sent", "sold"}));
    // A1 is 100 - 40 - 10 = 50 and A2 is 100 - 20 - 10 = 70, where the 10 are what the head office
    // has sold itself. K1 owes 30 * 12 = 360.
    EXPECT_EQ(there("select YPBM, KCSL from KC_KCDTB order by 1"), "A1 50\nA2 70");
    EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K1'"), "360");
}

TEST_P(StoresBusiness, ALineThatBreaksDuringTheCommitIsAFailureAndTheNextSendingMendsIt) {
    if (GetParam() == Database::Engine::Sqlite)
        GTEST_SKIP() << "a file has no line";
    addSale("S1", "K1");
    // The function ends its own database connection; the pause gives the termination time to take
    // effect.
    office->database->execute(
        "create function cut() returns trigger language plpgsql as "
        "'begin perform pg_terminate_backend(pg_backend_pid()); perform pg_sleep(5); return null; end'");
    // Initially deferred, the trigger fires at the commit and not at the insert, so the line
    // breaks at the moment when the sender waits for the commit.
    office->database->execute("create constraint trigger cut after insert on XSD_ZB initially deferred "
                              "for each row execute function cut()");
    EXPECT_TRUE(office->upload(request()).startsWith("上传销售出库单失败！原因：与数据库的连接已断开！"));
    office->database->execute("drop trigger cut on XSD_ZB");
    // The store must not have noted S1 as sent after the failure. Sent again, it counts once, and
    // K1 owes 12.
    EXPECT_EQ(office->upload(request()), "");
    EXPECT_EQ(there("select YINSYE from BM_WLDW where BM = 'K1'"), "12");
}

INSTANTIATE_ON_BOTH(StoresBusiness);

} // namespace
