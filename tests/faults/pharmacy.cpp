/*
 * Fills a test database with known stock and partners and, after a test, recomputes the books from
 * the documents to compare them with the stored figures. SetUp lays down initialStock and two
 * partners; expectSoundBooks then checks headers against their lines, stock and balances against
 * the documents with SH = 'T', and codes against their document's SH. The stock check starts from
 * the same initialStock, so it holds only on a database that SetUp has prepared.
 */
#include "tests/faults/pharmacy.h"

namespace {
const struct {
    QString drug, batch;
    double quantity;
} initialStock[] = {{"A1", "B1", 60}, {"A1", "B2", 40}, {"A2", "C1", 50}, {"A2", "C2", 50}, {"M1", "", 300}};
} // namespace

void begin(GoodsReceipt& receipt, Asker& asker) {
    receipt.startNew();
    receipt.enterPartner("10002", false, asker);
    receipt.head().set("JSFSBM", "01");
    receipt.fieldChanged("JSFSBM");
}

void Pharmacy::SetUp() {
    DocumentTest::SetUp();
    // A skip in the base SetUp only leaves that function, so this one has to stop by itself.
    if (IsSkipped())
        return;
    run->execute("insert into BM_WLDW (BM, MC, DWLX, SYZK, SYJG) values ('30001', '张三', 3, 95, '零售价'), "
                 "('20001', '仁和诊所', 2, 100, '零售价')");
    run->execute("update BM_YP set JF_FLAG = 'T', DZ_FLAG = 'T', YXQX = 0, JYFL = ''");
    run->execute("update BM_YP set ID = '8123456' where BM = 'A2'");
    // At a CBJJ of 1 the KCJE equals the quantity, which is why one number is bound three times.
    for (const auto& [drug, batch, quantity] : initialStock)
        run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) "
                     "values ('01', '0101', '中心仓', ?, ?, ?, ?, ?, 1)",
                     {drug, batch, quantity, quantity, quantity});
}

void Pharmacy::expectSoundBooks() {
    for (const char* kind : {"XSD", "XTD", "RKD"})
        expectWholeDocuments(kind);
    expectStock();
    expectBalances();
    expectCodes();
}

void Pharmacy::expectWholeDocuments(const QString& kind) {
    SCOPED_TRACE(qPrintable(kind));
    // A header without lines gets -1 in place of null, so that even a ZSL of 0 gives 0 - -1 = 1
    // and is counted; a null would drop out of the comparison.
    EXPECT_EQ(
        count(
            QString("%1_ZB Z where round(Z.ZSL - coalesce((select sum(M.SL) from %1_MX M where M.ID = Z.ID), "
                    "-1), 4) <> 0")
                .arg(kind)),
        0)
        << "lines are missing";
    // The query above starts from the headers and can't see rows whose header is gone.
    for (const char* part : {"MX", "JS"})
        EXPECT_EQ(count(QString("%1_%2 M where not exists (select 1 from %1_ZB Z where Z.ID = M.ID)")
                            .arg(kind, part)),
                  0)
            << "parts without a document";
}

void Pharmacy::expectStock() {
    const auto moved = [](const char* kind) {
        return QString(
                   "coalesce((select sum(M.SL) from %1_MX M join %1_ZB Z on Z.ID = M.ID where Z.SH = 'T' and "
                   "M.CKBM = K.CKBM and M.YPBM = K.YPBM and M.SCPH = K.SCPH), 0)")
            .arg(kind);
    };
    const Dataset rows = FormDM->MainConnection->select(
        QString("select K.YPBM, K.SCPH, K.KCSL, K.KYSL, %1 as SL, %2 as XS, %3 as SS from KC_KCDTB K")
            .arg(moved("RKD"), moved("XSD"), moved("XTD")),
        {}, "KC_KCDTB");
    // A surplus row would be a batch that the loop below never looks at.
    EXPECT_EQ(rows.count(), std::size(initialStock));
    for (const auto& [drug, batch, quantity] : initialStock) {
        SCOPED_TRACE(qPrintable(drug + " " + batch));
        const RowView row = rows.find({{"YPBM", drug}, {"SCPH", batch}});
        EXPECT_GE(row.number("KCSL"), 0);
        // For example 60 at the start, 10 in RKD, 25 in XSD and 5 in XTD must leave 50.
        EXPECT_EQ(row.number("KCSL"), quantity + row.number("SL") - row.number("XS") + row.number("SS"));
        EXPECT_EQ(row.number("KYSL"), row.number("KCSL"));
    }
}

void Pharmacy::expectBalances() {
    const auto open = [this](const QString& kind, const QString& partner) {
        return run->value("select sum(WJS) from " + kind + "_ZB where SH = 'T' and DWBM = ?", {partner})
            .toDouble();
    };
    for (const char* partner : {"10002", "20001", "30001"}) {
        const Dataset found = FormDM->MainConnection->select(
            "select YINSYE, YINFYE from BM_WLDW where BM = ?", {partner}, "BM_WLDW");
        const RowView row = found.at(0);
        SCOPED_TRACE(partner);
        EXPECT_EQ(snapped(row.number("YINSYE") - row.number("YINFYE")),
                  snapped(open("XSD", partner) - open("XTD", partner) - open("RKD", partner)));
    }
    const auto points = [this](const char* table) {
        return run->value(QString("select sum(BCJF) from %1 where SH = 'T' and DWBM = '30001'").arg(table))
            .toDouble();
    };
    EXPECT_EQ(snapped(run->value("select LJJF from BM_WLDW where BM = '30001'").toDouble()),
              snapped(points("XSD_ZB") - points("XTD_ZB")));
}

void Pharmacy::expectCodes() {
    // The left join keeps codes whose document is gone: their Z.SH becomes '' and differs from a
    // C.SH of 'T' or 'F'.
    for (const char* kind : {"XSD", "XTD", "RKD"})
        EXPECT_EQ(count(QString("JG_JGDTB C left join %1_ZB Z on Z.ID = C.DJID where C.DJLX = '%1' and "
                                "coalesce(Z.SH, '') <> C.SH")
                            .arg(kind)),
                  0)
            << kind << ": supervision codes that aren't posted with their document";
}
