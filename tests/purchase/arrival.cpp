/*
 * Checks how goods pass from a purchase order through a receiving note and an acceptance to the
 * goods receipt. audit returns an empty text on success and otherwise the reason, and stock
 * appears only with the audited receipt. The documents in between are either copied one from the
 * other or generated by the audit of the receipt, and a receipt can also be filled from network
 * codes.
 */
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <QJsonArray>
#include <QJsonObject>

namespace {

struct Arrivals : DocumentTest {
    void begin(PurchaseDocument& document) {
        document.startNew();
        document.enter("DWBM", "10002", asker);
        // Not every kind of document has this column.
        if (document.header.has("JSFSBM"))
            document.enter("JSFSBM", "01", asker);
    }
    // The text goes behind "from" unchanged, so callers can add a where clause to the table.
    int count(const QString& rows) { return run->value("select count(*) from " + rows).toInt(); }
};
INSTANTIATE_ON_BOTH(Arrivals);

TEST_P(Arrivals, GoodsGoFromOrderToShelfByCopiesAlone) {
    PurchaseOrder order;
    begin(order);
    order.enterScan("A2", asker);
    order.enterScan("+10", asker);
    ASSERT_EQ(audit(order), "");
    FormDM->GspCheck = true;
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '王五')");
    ReceivingNote note;
    Acceptance acceptance;
    GoodsReceipt receipt;
    for (PurchaseDocument* document :
         std::initializer_list<PurchaseDocument*>{&note, &acceptance, &receipt}) {
        begin(*document);
        // Under GspCheck goods can't be scanned in directly; they have to be copied from the
        // document before.
        EXPECT_TRUE(refusalOf([&] { document->enterScan("A2", asker); }).startsWith("根据GSP要求"));
    }
    note.copy(note.sources()[0], order.number());
    type(note, note.lines.at(0), "SCPH", "B1");
    ASSERT_EQ(audit(note), "");
    acceptance.copy(acceptance.sources()[1], note.number());
    // 10 were ordered and copied into the note, so 11 is too many. The 9 entered next are what
    // reaches the stock in the end.
    type(acceptance, acceptance.lines.at(0), "HGSL", "11");
    EXPECT_EQ(audit(acceptance), "当前行的验收合格数量大于到货数量！！");
    type(acceptance, acceptance.lines.at(0), "HGSL", "9");
    acceptance.setPhoto(acceptance.lines.at(0), "jpeg");
    ASSERT_EQ(audit(acceptance), "");
    // Opened again so that the photo is read from what was saved.
    acceptance.open(acceptance.number());
    EXPECT_EQ(acceptance.photo(acceptance.lines.at(0)), "jpeg");
    EXPECT_EQ(count("KC_KCDTB"), 0);
    receipt.copy(receipt.sources()[1], acceptance.number());
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(stock("A2", "B1").number("KCSL"), 9);
}

TEST_P(Arrivals, GeneratedDocumentsComeAndGoWithTheAuditAndLeaveOthersAlone) {
    for (const char* key : {"GenerateDHD", "GenerateSHD", "GenerateYSD"})
        FormDM->DefaultIni.set("GSP", key, true);
    GoodsReceipt receipt;
    begin(receipt);
    receipt.enterScan("M1", asker);
    // A row with the receipt's number but without ID_RKD, so it isn't one of the generated ones.
    // It makes up the 2 below and has to survive the unaudit.
    run->execute("insert into DHD_ZB (ID) values (?)", {receipt.number()});
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(count("DHD_ZB"), 2);
    EXPECT_EQ(count("YSD_MX where YSJL = ''"), 1);
    run->execute("update SHD_ZB set SH = 'T'");
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(count("DHD_ZB where ID_RKD = ''"), 1);
    EXPECT_EQ(count("DHD_MX") + count("YSD_ZB"), 0);
    ASSERT_EQ(audit(receipt), "");
    // The second audit leaves exactly one of each kind, so nothing remained of the first.
    for (const QString& kind : QStringList{"DHD", "SHD", "YSD"})
        EXPECT_EQ(count(kind + "_ZB where ID_RKD <> ''"), 1);
}

TEST_P(Arrivals, NetworkCodesMakeALineForEachBatchOrNothing) {
    run->execute("update BM_YP set ID = '8199001' where BM = 'A1'");
    const auto pack = [](const char* code, const char* batch, const char* expiry = "2040-01-01") {
        return QJsonObject{{"code", code},
                           {"prodName", "药"},
                           {"produceBatchNo", batch},
                           {"produceDate", "2026-01-01"},
                           {"validEndDate", expiry}};
    };
    GoodsReceipt receipt;
    begin(receipt);
    // The digits 8199001 at the front lead to A1, and 87777771 lacks them. 81990012 comes twice
    // but counts once, so B1 gets 2 and B2 gets 1, from 3 codes together.
    const QJsonArray sent{pack("81990011", "B1"), pack("87777771", "X"), pack("81990012", "B1"),
                          pack("81990012", "B1"), pack("81990013", "B2")};
    EXPECT_EQ(receipt.copyNetworkCodes(sent, {}).size(), 1);
    // The second pack has no valid date, so B3 must not be entered either and there are still 2
    // lines afterwards.
    EXPECT_NE(refusalOf([&] {
                  receipt.copyNetworkCodes({pack("81990014", "B3"), pack("81990015", "B4", "soon")}, {});
              }),
              "");
    ASSERT_EQ(receipt.lines.count(), 2);
    EXPECT_EQ(receipt.lines.at(0).number("SL"), 2);
    EXPECT_EQ(receipt.codes.count(), 3);
}

} // namespace
