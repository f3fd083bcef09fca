// Several shops in one account set: whose stock, prices and staff a document uses.
#include "core/rules/numbering.h"
#include "purchase/goodsreceipt.h"
#include "purchase/returns/purchasereturn.h"
#include "sales/orders/salesorder.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "stock/assembly/assembly.h"
#include "stock/counting/stocktaking.h"
#include "stock/simplestock.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// Checks that a document's stock, prices and staff follow the department it names, through changes
// of department, partner or user. The fixture adds a branch 02 with its own storehouse, employee,
// partner and price, so a value from the wrong department shows up as a different number. The
// tests fill in documents as a user would, audit them where stock must move, and then compare
// fields, stock or refusals. An empty string from audit or refusalOf stands for success. Within a
// test the order of entries matters, because partner, department and goods each influence what the
// next entry may change.
struct Departments : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base SetUp only returns from that function, so without this check the
        // inserts below would still run.
        if (IsSkipped())
            return;
        // Department 03 gets no storehouse, employee or price here; it serves as a plain choice
        // and as the receiver of transfers.
        run->execute("insert into BM_BM (BM, MC) values ('02', '分店'), ('03', '仓储部')");
        run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0201', '分店库', '02', 'T')");
        run->execute("insert into BM_YG (BM, ID, MC, BMBM) values ('0202', '0202', '小李', '02')");
        run->execute("insert into BM_WLDW (BM, MC, JP, DWLX, LLBM) values ('20001', '诊所', 'ZS', 2, '02')");
        // This is the branch's own price for A1, and the 7 that a later test expects on a return.
        run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('02', 'A1', 7)");
        run->execute("insert into YP_HWBH (BMBM, CKBM, YPBM, HWBH) values ('01', '0101', 'A1', '甲'), "
                     "('02', '0201', 'A1', '乙')");
        run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('A1', 'A2', 10, 100)");
        // The two tables feed the header cases: M1 takes 3 of A1, and one A1 splits into 10 of A2.
        // The stock below has 9 pieces per batch, worth 45 in department 01 (9 at 5), but 99 and
        // 117 in the branch.
        run->execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('M1', 'A1', 3)");
        // The branch has the same batch for more, and one that expires earlier.
        for (const auto& [storehouse, batch, cost, months] :
             {std::tuple("0101", "B1", 5, 20), {"0201", "B1", 11, 20}, {"0201", "B2", 13, 10}})
            run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
                         "values (?, ?, 'A1', ?, 9, 9, ?, ?, 730, ?)",
                         {QString(storehouse).left(2), storehouse, batch, 9 * cost, cost,
                          FormDM->BusinessDate.addMonths(months)});
        FormDM->TransferNeedsReceipt = false;
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
    }
    // Flattens a document into one comparable text. The ID is left out because two documents with
    // equal content still have different ones, and header fields are added only where that kind of
    // document has them.
    static QString figures(const GoodsDocument& document) {
        QStringList all;
        for (int i = 0; i < document.lines.count(); ++i)
            for (const Column& column : document.lines.columns())
                if (column.name != "ID")
                    all << column.name + "=" + document.lines.at(i).text(column.name);
        for (const char* field : {"BMBM", "CKBM", "SCPH", "SL", "DJ", "ZSL", "ZJE", "ZHJ", "ZCB"})
            if (document.header.has(field))
                all << QString(field) + "=" + document.head().text(field);
        return all.join(' ');
    }
};
INSTANTIATE_ON_BOTH(Departments);

// Fills in each kind of document twice, once in 02 from the start and once in 01 with a later
// change to 02, and expects equal figures. Lines, batches, costs and prices taken from 01 must
// therefore all be replaced by the change.
TEST_P(Departments, AnotherOneOnAnOpenDocumentIsAsIfItHadBegunThere) {
    struct Case {
        QString name;
        std::function<std::unique_ptr<GoodsDocument>()> make;
        QString head = {}; // the drug belongs into the header
        double quantity = 3;
        QString batch = {}; // typed before the department is changed
    };
    const auto counter = [] {
        auto sale = std::make_unique<Sale>();
        sale->options.atCounter = true;
        return sale;
    };
    // The quantity 12 exceeds the 9 pieces of a single batch, so the branch has to use both of its
    // batches. Batch B1 exists in both departments, at cost 5 in 01 and 11 in 02, so a cost kept
    // from 01 would be noticed.
    const QList<Case> cases = {
        {"sale", [] { return std::make_unique<Sale>(); }},
        {"sale at the counter", counter},
        {"more than one batch has", [] { return std::make_unique<Sale>(); }, {}, 12},
        {"order", [] { return std::make_unique<SalesOrder>(); }},
        {"return", [] { return std::make_unique<SalesReturn>(); }},
        {"return of a batch", [] { return std::make_unique<SalesReturn>(); }, {}, 3, "B1"},
        {"receipt", [] { return std::make_unique<GoodsReceipt>(); }},
        {"return to the supplier", [] { return std::make_unique<PurchaseReturn>(); }},
        {"loss", [] { return std::make_unique<SimpleStockDocument>(lossKind); }},
        {"found", [] { return std::make_unique<SimpleStockDocument>(overageKind); }},
        {"found of a batch", [] { return std::make_unique<SimpleStockDocument>(overageKind); }, {}, 3, "B1"},
        {"loan", [] { return std::make_unique<SimpleStockDocument>(otherOutKind); }},
        {"transfer", [] { return std::make_unique<Transfer>(); }},
        {"kit", [] { return std::make_unique<Assembly>(); }, "M1"},
        {"unpacking", [] { return std::make_unique<Unpacking>(); }, "A1"},
    };
    for (const Case& c : cases) {
        QStringList results;
        // The order of the two runs fixes the results: index 0 is the document begun in 02, index
        // 1 the one that was moved there.
        for (const bool begunThere : {true, false}) {
            const auto document = c.make();
            document->startNew();
            // The field that holds the department differs between kinds of documents, so its name
            // is taken from the document itself.
            const auto choose = [&](const QString& department) {
                document->enter(document->goods.department, department, asker);
            };
            // The partner comes before the department because a partner may propose one: 20001
            // belongs to 02 and would otherwise move the run that is meant to begin in 01.
            if (document->header.has("DWBM"))
                document->enterPartner(c.name.contains("supplier") || c.name == "receipt" ? "10002" : "20001",
                                       false, asker);
            choose(begunThere ? "02" : "01");
            // The receiver is neither 01 nor 02, so it differs from the sending department before
            // and after the change.
            if (document->header.has("DRBMBM"))
                document->enter("DRBMBM", "03", asker);
            if (c.head.isEmpty())
                document->enterScan("6901", asker);
            else
                document->enter("YPBM", c.head, asker);
            if (c.head.isEmpty())
                type(*document, document->lines.at(0), document->goods.quantity, QString::number(c.quantity));
            if (!c.batch.isEmpty())
                type(*document, document->lines.at(0), "SCPH", c.batch);
            // For the document begun in 02 this repeats its department; for the other it is the
            // change under test. The employee follows afterwards, since 0202 belongs to the
            // branch.
            choose("02");
            document->enter("JBRBM", "0202", asker);
            for (int i = 0; i < document->lines.count(); ++i) // what came in has a batch of its own
                if (document->lines.at(i).isEmpty("SCPH") && document->lines.has("SCPH")) {
                    type(*document, document->lines.at(i), "SCPH", "B1");
                    if (document->lines.has("YXQZ")) // an order doesn't say it
                        type(*document, document->lines.at(i), "YXQZ",
                             FormDM->BusinessDate.addMonths(20).toString(Qt::ISODate));
                }
            EXPECT_EQ(audit(*document), "") << c.name.toStdString();
            results << figures(*document);
            // Gives the stock back, so that the second run and the next case start from the same
            // quantities.
            unaudit(*document);
        }
        EXPECT_EQ(results[1], results[0]) << c.name.toStdString();
    }
}

// The clinic's own department is the branch.
TEST_P(Departments, APartnerProposesOnlyWhatTheUserMayChoose) {
    // Partner 20001 carries department 02 and proposes it. Partner 10002 leads back to the user's
    // own department, but only while the user has not chosen one himself.
    Sale sale;
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    EXPECT_EQ(sale.department(), "02");
    sale.enterPartner("10002", false, asker);
    EXPECT_EQ(sale.department(), FormDM->UserDeptCode) << "it went with the partner";
    sale.enter("BMBM", "03", asker);
    sale.enterPartner("10002", false, asker);
    EXPECT_EQ(sale.department(), "03") << "the user's choice stays";
    sale.enter("BMBM", "01", asker);
    sale.enterScan("6901", asker);
    sale.enterPartner("20001", false, asker);
    EXPECT_EQ(sale.department(), "01") << "the goods come from there";

    // The last argument limits this employee to department 01. The partner's proposal of 02 is
    // then passed over silently, while typing 02 is refused and leaves the department as it was.
    run->becomeEmployee("0009", "", "'XSD1','XSD2','XTD1','XTD2'", "'01'");
    FormDM->UserDeptCode = "01";
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    EXPECT_EQ(sale.department(), "01");
    EXPECT_NE(refusalOf([&] { sale.enter("BMBM", "02", asker); }), "");
    EXPECT_EQ(sale.department(), "01");
}

TEST_P(Departments, AReturnStaysWhereTheGoodsCameBack) {
    Sale sale;
    sale.startNew();
    sale.enter("BMBM", "02", asker);
    sale.enter("JBRBM", "0202", asker);
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    // The sale was made in 02 at that shop's price of 7. Copying it must bring the price along but
    // not the department or storehouse, as the goods are handed in at 01.
    SalesReturn back;
    back.options.atCounter = true;
    back.startNew();
    back.copySale(sale.number());
    EXPECT_EQ(back.department(), "01");
    EXPECT_EQ(back.lines.at(0).text("CKBM"), "0101");
    EXPECT_EQ(back.lines.at(0).number("DJ"), 7) << "what he paid";
    back.startNew();
    EXPECT_EQ(back.department(), "01");
}

TEST_P(Departments, WhoHelpsOutSellsThereHimself) {
    // The branch has an employee of its own, 0202, yet a user allowed in both departments remains
    // the one named on his counter sale after switching to 02.
    run->becomeEmployee("0009", "", "'XSD1','XSD2'", "'01','02'");
    Sale sale;
    sale.options.atCounter = true;
    sale.startNew();
    sale.enter("BMBM", "02", asker);
    EXPECT_EQ(sale.head().text("JBRBM"), FormDM->UserCode);
}

TEST_P(Departments, GoodsThatStayInTheirDepartmentEarnNothing) {
    Transfer transfer;
    transfer.startNew();
    // The retail price is chosen on purpose: valued at it, the goods would change their worth on
    // the way. Both storehouses belong to 01, so its stock must stay at 9 times 5, which is 45,
    // however many pieces move.
    transfer.enter("SYJG", "零售价", asker);
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    transfer.enter("DCCKBM", "0101", asker);
    transfer.enter("DRBMBM", "01", asker);
    transfer.enter("DRCKBM", "0102", asker);
    transfer.enterScan("6901", asker);
    ASSERT_EQ(audit(transfer), "");
    EXPECT_EQ(run->value("select sum(KCJE) from KC_KCDTB where BMBM = '01'").toDouble(), 45);
}

// Its stock and prices are those of its shop.
TEST_P(Departments, WhoWorksForASectionOpensAgainWhatHeHasMade) {
    // The section 0209 belongs to shop 02 through FL. The user may work only for the section,
    // while his count is stored under 02, so a plain comparison of departments would shut him out
    // of his own document.
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0209', '诊室', '02', '科室')");
    run->becomeEmployee("0009", "", "'PDD1','PDD2'", "'0209'", "'SEE_ALL_DJ'");
    FormDM->UserDeptCode = "0209";
    Stocktaking count;
    count.startNew();
    count.save(SaveMode::Button);
    EXPECT_EQ(count.head().text("BMBM"), "02");
    EXPECT_EQ(refusalOf([&] { count.open(count.number()); }), "");
    EXPECT_EQ(BrowseDocument("PDD", "", Browse::Prior), count.number());
    // Only the maker changes here, not the department. That browsing and opening now both fail
    // shows that access hung on who made the document.
    run->execute("update PDD_ZB set ZDR = '别人'");
    EXPECT_EQ(BrowseDocument("PDD", "", Browse::Prior), "");
    EXPECT_NE(refusalOf([&] { count.open(count.number()); }), "");
}

} // namespace
