// Whatever was posted, the books have what the goods of each shop are worth. LEDGERWELL_SEED tries others.
#include "core/rules/rounding.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"
#include "purchase/goodsreceipt.h"
#include "purchase/returns/purchasereturn.h"
#include "sales/sale.h"
#include "stock/assembly/assembly.h"
#include "stock/simplestock.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

#include <QRandomGenerator>

namespace {

// Random documents of several kinds come from a single seeded generator, so the same seed repeats
// the same sequence of draws. The helpers pass a document on by unique_ptr: start opens it and
// fills the header, fill adds the lines, and the test audits what comes back.
struct StockValue : DocumentTest {
    // An unset or non-numeric variable reads as 0, and max lifts that and negative numbers to 1. A
    // plain run therefore draws the same numbers again.
    QRandomGenerator random{quint32(std::max(1, qEnvironmentVariableIntValue("LEDGERWELL_SEED")))};

    // bounded leaves out its upper end, hence to + 1: any(0, 2) gives 0, 1 or 2.
    int any(int from, int to) { return random.bounded(from, to + 1); }
    QString oneOf(const QStringList& texts) { return texts[any(0, int(texts.size()) - 1)]; }

    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base class leaves only the base's own function, so it has to be asked for
        // again before the database is touched.
        if (IsSkipped())
            return;
        run->execute(
            "insert into BM_BM (BM, MC, FL, LX) values ('02', '分店', '*', ''), ('0109', '诊室', '01', "
            "'科室')");
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
        // A cost divided by 7 seldom ends on a whole cent (10 / 7 = 1.42857...), so unpacking puts
        // the rounding to the test.
        run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('A1', 'A2', 7, 100)");
        run->execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('M1', 'A1', 3), ('M1', 'N1', 1)");
        run->execute("update BM_YP set FY = 0.37 where BM = 'M1'");
        FormDM->AllowNegativeStock = true;
        FormDM->TransferNeedsReceipt = false;
    }
    template <class Kind, class... Arguments>
    std::unique_ptr<GoodsDocument> start(const QString& partner = {}, const Arguments&... arguments) {
        auto document = std::make_unique<Kind>(arguments...);
        document->startNew();
        if (!partner.isEmpty())
            document->enterPartner(partner, false, asker);
        document->enter(document->goods.department, oneOf({"01", "02", "0109"}), asker);
        document->enter("JBRBM", FormDM->UserCode, asker);
        // Not every kind of document has this header field, so the header is asked first.
        if (document->header.has("JSFSBM"))
            document->enter("JSFSBM", "01", asker);
        return document;
    }
    // Each drug is left out with a chance of one in three, so about one call in 81 returns a
    // document without lines. The names of the quantity and department fields come from the
    // document itself, which lets one function serve the different kinds.
    std::unique_ptr<GoodsDocument> fill(std::unique_ptr<GoodsDocument> document, const QString& batch = {}) {
        for (const char* drug : {"A1", "A2", "M1", "N1"}) {
            if (any(0, 2) == 0)
                continue;
            document->enterDrug(drug, DrugEntry::Scanned, asker);
            const Row line = document->lines.current();
            if (!batch.isEmpty()) {
                type(*document, line, "SCPH", batch);
                type(*document, line, "YXQZ", "2030-01-01");
                // A batch is passed for receipts alone, and only then is a price typed: 5 to 4000
                // cents, that is 0.05 to 40.
                type(*document, line, "DJ", ShortestNumber(any(5, 4000) / 100.0));
            }
            // Quarters from 4 / 4 = 1 to 90 / 4 = 22.5, so that fractions of a package occur.
            type(*document, line, document->goods.quantity, ShortestNumber(any(4, 90) / 4.0));
        }
        return document;
    }
    // Nine numbers are drawn for six named cases. 6, 7 and 8 fall to the default, so a third of
    // the documents are receipts that bring goods in for the others.
    std::unique_ptr<GoodsDocument> someDocument() {
        switch (any(0, 8)) {
        case 0:
            return fill(start<PurchaseReturn>("10002"));
        case 1:
            return fill(start<Sale>("20001"));
        case 2:
            return fill(start<SimpleStockDocument>({}, lossKind));
        case 3: {
            auto kit = start<Assembly>();
            kit->enter("YPBM", "M1", asker);
            return kit;
        }
        case 4: {
            auto packages = start<Unpacking>();
            packages->enter("YPBM", "A1", asker);
            return packages;
        }
        case 5: {
            // This shop is drawn independently of the department in start, so both may be the
            // same.
            auto transfer = start<Transfer>();
            transfer->enter("DRBMBM", oneOf({"01", "02"}), asker);
            transfer->enter("SYJG", oneOf({"成本价", "零售价"}), asker);
            return fill(std::move(transfer));
        }
        default:
            return fill(start<GoodsReceipt>("10002"), oneOf({"B1", "B2"}));
        }
    }
    // Must keep the shape of inBooks, since the two texts are compared as they are: shop, then
    // sum, both rounded to cents and in the order of the codes. A shop at zero is dropped because
    // the other side may have no row for it.
    static QString inStock() {
        return linesOf(*FormDM->MainConnection,
                       "select BMBM, round(sum(KCJE), 2) as KCJE from KC_KCDTB group by BMBM "
                       "having round(sum(KCJE), 2) <> 0 order by BMBM");
    }
    // The shop is what follows the four digits of the account: 124302 gives 02. Without coalesce a
    // null on one side would make the whole difference null and lose the amount on the other.
    static QString inBooks() {
        return linesOf(
            *FormDM->MainConnection,
            "select substr(KMBM, 5) as BM, round(sum(coalesce(JFJE, 0) - coalesce(DFJE, 0)), 2) as JE "
            "from JZPZ_MX where KMBM like '1243%' group by KMBM "
            "having round(sum(coalesce(JFJE, 0) - coalesce(DFJE, 0)), 2) <> 0 order by KMBM");
    }
};
INSTANTIATE_ON_BOTH(StockValue);

TEST_P(StockValue, TheBooksHaveWhatTheGoodsOfEachShopAreWorth) {
    // The documents pile up in one database and the comparison follows each of them, so the
    // message names the kind that brought the difference. The loop ends at the first failure, as
    // later rounds would inherit it.
    for (int i = 0; i < 30 && !HasFailure(); ++i) {
        std::unique_ptr<GoodsDocument> document;
        // The order matters: when building was refused, document is still null and must not reach
        // audit.
        if (!refusalOf([&] { document = someDocument(); }).isEmpty() || !audit(*document).isEmpty())
            continue; // there was too little of it
        // A kind without a rule gets no voucher, yet the comparison below is still made for it.
        const VoucherRule* rule = voucherRule(document->kind.code);
        VoucherNumbers numbers(VoucherWriter::Generator, FormDM->BusinessDate);
        // The day is the same in each round, so the rule can meet documents of earlier rounds
        // again. Posting one of them twice would show up as a difference.
        if (rule)
            makeVouchers(*rule, "单据", FormDM->BusinessDate, numbers);
        EXPECT_EQ(inBooks(), inStock()) << document->kind.code.toStdString();
    }
    // This catches heads without lines as well as heads whose lines carry no amount.
    EXPECT_EQ(
        run->value("select count(*) from JZPZ_ZB where not exists (select 1 from JZPZ_MX where JZPZ_MX.ID "
                   "= JZPZ_ZB.ID and coalesce(JFJE, 0) + coalesce(DFJE, 0) <> 0)"),
        0)
        << "a voucher of nothing";
}

} // namespace
