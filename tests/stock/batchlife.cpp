// One batch from its first delivery on, through all that is done with it.
#include "core/rules/rounding.h"
#include "gsp/registers/registers.h"
#include "purchase/goodsreceipt.h"
#include "purchase/returns/purchasereturn.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "stock/counting/stocktaking.h"
#include "stock/simplestock.h"
#include "stock/transfer/transfer.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <QRandomGenerator>

namespace {

// Both words serve twice, in the steps and in the text that state() gives. day() makes "early"
// today plus 10 months and any other word, so also "late", today plus 20.
const char earlier[] = "early", later[] = "late"; // expiry dates

// step() plays one line of text as a real document and hands back its refusal, empty when it went
// through. The documents are kept in the order they were started, so that a later step can undo
// the first or the last, and state() boils the stock rows of batch LIFE down to a text that fits
// into a table of cases.
struct BatchLife : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base class ends just its own SetUp(), so without this check the statements
        // below would still run.
        if (IsSkipped())
            return;
        // step() derives the storehouse as department plus "01", so 0201 has to exist for the
        // second department. 0102 gives department 01 a second storehouse, over which
        // AChosenBatchStays spreads one batch.
        run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
        run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T'), "
                     "('0201', '分店库', '02', 'T')");
        // Kept apart from BusinessDate, which one test moves past the expiry, so that day() goes
        // on giving the same dates.
        today = FormDM->BusinessDate;
        // With this off, the cases expect what is sent to stand in the other department as soon as
        // the transfer is audited.
        FormDM->TransferNeedsReceipt = false;
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
    }
    QDate day(const QString& expiry) const { return today.addMonths(expiry == earlier ? 10 : 20); }

    // The batch is typed before the expiry date, since a change of batch can clear a date that
    // belonged to the former one. The quantity comes last, because it can split the line over the
    // storehouses in which the chosen batch lies.
    void enterLine(GoodsDocument& document, double quantity, const QString& batch, const QString& storehouse,
                   const QString& expiry = {}) {
        document.enterScan("6901", asker);
        const Row line = document.lines.current();
        // Callers whose document names its storehouse in the head pass an empty one here.
        if (line.has("CKBM") && !storehouse.isEmpty())
            type(document, line, "CKBM", storehouse);
        type(document, line, "SCPH", batch);
        if (!expiry.isEmpty())
            type(document, line, "YXQZ", day(expiry).toString(Qt::ISODate));
        type(document, line, document.goods.quantity, ShortestNumber(quantity));
    }
    // The reference stays good as long as the list holds the document: a growing vector moves the
    // pointers, not what they point to. documents.clear() ends it.
    template <class Kind, class... Arguments>
    Kind& start(const QString& department, const Arguments&... arguments) {
        auto owned = std::make_shared<Kind>(arguments...);
        documents.push_back(owned);
        owned->startNew();
        // Decided at compile time, so that kinds of document without enterPartner() can be started
        // here as well.
        if constexpr (std::is_base_of_v<PurchaseDocument, Kind>)
            owned->enterPartner("10002", false, asker);
        const QString field = owned->goods.department;
        if (owned->head().text(field) != department)
            owned->enter(field, department, asker);
        owned->enter("JBRBM", FormDM->UserCode, asker);
        return *owned;
    }
    // "receive 01 5 late": what, where, how many, until when.
    QString step(const QString& text) {
        // value() gives an empty text for a missing word. "take back" thus has "back" as its
        // place, 0 as its quantity and no expiry, while "sell 01 5" has no expiry either and
        // leaves the date to the document.
        const QStringList words = text.split(' ');
        const QString what = words[0], where = words.value(1), expiry = words.value(3);
        const double quantity = words.value(2).toDouble();
        const QString storehouse = where + "01";
        if (what == "receive") {
            auto& receipt = start<GoodsReceipt>(where);
            enterLine(receipt, quantity, "LIFE", storehouse, expiry);
            return audit(receipt);
        }
        if (what == "sell") {
            auto& sale = start<Sale>(where);
            enterLine(sale, quantity, "LIFE", storehouse);
            return audit(sale);
        }
        if (what == "return") { // by a customer, who may say any date
            auto& back = start<SalesReturn>(where);
            enterLine(back, quantity, "LIFE", storehouse, expiry);
            return audit(back);
        }
        // There are two departments, so the target is the one that isn't the source: from 01 the
        // goods go to 0201, from 02 to 0101. No date is typed, because the batch has to bring its
        // own along.
        if (what == "send") {
            auto& transfer = start<Transfer>(where);
            transfer.enter("DCCKBM", storehouse, asker);
            transfer.enter("DRBMBM", where == "01" ? "02" : "01", asker);
            transfer.enter("DRCKBM", where == "01" ? "0201" : "0101", asker);
            enterLine(transfer, quantity, "LIFE", {});
            return audit(transfer);
        }
        if (what == "count") {
            auto& count = start<Stocktaking>(where);
            count.enter("CKBM", storehouse, asker);
            // Tells the asker which batch to choose when the scan offers several, so it has to be
            // set before enterLine() scans.
            asker.wanted = "LIFE";
            enterLine(count, quantity, "LIFE", {}, expiry);
            return audit(count);
        }
        if (what == "find") {
            auto& found = start<SimpleStockDocument>(where, overageKind);
            found.enter("CKBM", storehouse, asker);
            enterLine(found, quantity, "LIFE", {}, expiry);
            return audit(found);
        }
        // Neither step adds to documents, so "take back" after a stop still means the last goods
        // document.
        if (what == "stop" || what == "release") {
            QualityRecord notice(*(what == "stop" ? saleStops : saleResumptions).record);
            notice.create();
            notice.head().set("BMBM", where);
            notice.head().set("YPBM", "A1");
            notice.head().set("SCPH", "LIFE");
            if (what == "stop")
                notice.head().set("TSYY", "召回");
            else // on one day nobody knows which came last
                notice.head().set("RQ", FormDM->BusinessDate.addDays(1));
            notice.approve(true);
            return {};
        }
        // Deletes the stock rows that have run empty, and with them the expiry date and the stop
        // they carry. The cases with this step show that both come back from the documents when
        // goods of the batch return.
        if (what == "tidy") {
            run->execute("delete from KC_KCDTB where KCSL = 0 and KYSL = 0");
            return {};
        }
        if (what == "correct") // the first document, with nothing changed
            return unaudit(*documents.front()) + audit(*documents.front());
        // What is left is "take first" or "take back". Any other unknown word would end up here
        // too and undo the last document, so a new kind of step needs its branch above.
        return unaudit(where == "first" ? *documents.front() : *documents.back());
    }
    // "01 15 late stopped": what each department has, until when.
    QString state() {
        QStringList states;
        // Ordered by department and storehouse, so that the expected texts don't depend on the
        // order in which rows were written. A department with the batch in two storehouses gives
        // two entries.
        const Dataset rows =
            FormDM->MainConnection->select("select BMBM, KCSL, YXQZ, ZT from KC_KCDTB where SCPH = 'LIFE' "
                                           "and CKBM <> '' order by BMBM, CKBM",
                                           {}, "KC_KCDTB");
        for (int i = 0; i < rows.count(); ++i) {
            const RowView row = rows.at(i);
            const QDate until = row.date("YXQZ");
            // A row of 5 in department 01, due in 10 months and stopped, becomes "01 5 early
            // stopped". The question mark stands for any other date and for none.
            states << row.text("BMBM") + " " + ShortestNumber(row.number("KCSL")) + " " +
                          (until == day(earlier) ? earlier
                           : until == day(later) ? later
                                                 : "?") +
                          (row.integer("ZT") == 1 ? " stopped" : "");
        }
        return states.join(", ");
    }

    QDate today;
    // Holds goods documents in the order they were started, counts included; front() is what "take
    // first" undoes, back() what "take back" undoes.
    std::vector<std::shared_ptr<GoodsDocument>> documents;
};
INSTANTIATE_ON_BOTH(BatchLife);

// Each case starts with empty tables and plays its steps through step(), then compares the whole
// stock of the batch. Among deliveries the earlier date wins, and it goes again with the document
// that brought it. What a count has read overrules the deliveries, be it earlier or later.
TEST_P(BatchLife, KeepsTheEarlierExpiryAndEveryStop) {
    struct Case {
        QStringList steps;
        QString state;
    };
    // A count that changes the date outlasts the stock: after late, counted as early and sold out,
    // one more piece that says late is still early. A count that merely repeats the date has no
    // such hold: early, counted as early and sold out, then late gives late. With stops, a
    // customer's return in 02 of a batch stopped in 01 is stopped there too, while a fresh
    // delivery to 02 isn't. A transfer carries the stop along, and a release in 01 doesn't lift it
    // in 02.
    const QList<Case> cases = {
        {{"receive 01 5 early", "receive 01 5 late"}, "01 10 early"},
        {{"receive 01 5 late", "receive 01 5 early"}, "01 10 early"},
        {{"receive 01 5 early", "receive 01 5 late", "take back"}, "01 5 early"},
        {{"receive 01 5 early", "sell 01 5", "receive 01 3 late"}, "01 3 late"},
        {{"receive 01 5 early", "sell 01 2", "return 01 1 late"}, "01 4 early"},
        {{"receive 01 5 late", "find 01 1 early"}, "01 6 early"},
        {{"receive 01 5 late", "find 01 1 early", "take back"}, "01 5 late"},
        // as whoever counts reads it
        {{"receive 01 5 early", "count 01 4 late"}, "01 4 late"},
        {{"receive 01 5 early", "count 01 6 late", "take back"}, "01 5 early"},
        {{"receive 01 5 late", "count 01 5 early", "receive 01 1 early", "take back"}, "01 5 early"},
        {{"receive 01 5 late", "count 01 5 early", "correct"}, "01 5 early"},
        {{"receive 01 5 early", "count 01 5 late", "correct"}, "01 5 late"},
        {{"receive 01 5 late", "count 01 5 early", "sell 01 5", "receive 01 1 late"}, "01 1 early"},
        {{"receive 01 5 late", "send 01 5", "count 02 5 early", "sell 02 5", "receive 01 1 late",
          "send 01 1"},
         "01 0 late, 02 1 early"},
        {{"receive 01 5 early", "count 01 5 late", "sell 01 5", "receive 01 1 early"}, "01 1 early"},
        // an old code on other goods
        {{"receive 01 5 early", "count 01 5 early", "sell 01 5", "receive 01 1 late"}, "01 1 late"},
        {{"count 01 5 late", "receive 01 1 early", "take back"}, "01 5 late"},
        // whatever was mistyped before
        {{"receive 01 5 early", "receive 01 5 late", "count 01 9 late", "take back", "take first"},
         "01 5 late"},
        {{"receive 01 5 late", "sell 01 5", "receive 01 2 early", "take back", "return 01 1 late"},
         "01 1 late"},
        {{"receive 01 5 early", "receive 02 5 late", "send 01 2"}, "01 3 early, 02 7 early"},
        {{"receive 01 5 early", "sell 01 5", "tidy", "take back"}, "01 5 early"},
        // stops
        {{"receive 01 5 early", "sell 01 5", "stop 01", "tidy", "return 01 1 early"}, "01 1 early stopped"},
        {{"receive 01 5 early", "sell 01 5", "stop 01", "tidy", "receive 01 1 early"}, "01 1 early stopped"},
        {{"receive 01 5 early", "sell 01 5", "stop 01", "return 02 1 early"},
         "01 0 early stopped, 02 1 early stopped"},
        {{"receive 01 5 early", "sell 01 5", "stop 01", "receive 02 1 early"},
         "01 0 early stopped, 02 1 early"},
        {{"receive 01 5 early", "stop 01", "send 01 2", "release 01", "send 02 2"},
         "01 5 early, 02 0 early stopped"},
        {{"receive 01 5 early", "stop 01", "release 01", "return 02 1 early"}, "01 5 early, 02 1 early"},
    };
    for (const Case& c : cases) {
        // The cases share one batch number, so rows left by the case before would have a say in
        // the expiry date and the stop of this one.
        for (const char* table : {"KC_KCDTB", "RKD_MX", "BYD_MX", "GSP_TSTZD", "GSP_JTTZD"})
            run->execute(QString("delete from ") + table);
        // Otherwise "take first" and "correct" would reach for a document of an earlier case,
        // whose rows have just been deleted.
        documents.clear();
        for (const QString& text : c.steps)
            EXPECT_EQ(step(text), "") << c.steps.join(", ").toStdString() << ": " << text.toStdString();
        EXPECT_EQ(state(), c.state) << c.steps.join(", ").toStdString();
    }
}

// Whatever is received, found, corrected and taken back, in any order.
TEST_P(BatchLife, EndsAsWasReadOnItElseAsTheEarliestDeliverySays) {
    // Unset, this is 0 and a few draws are played, from seed 0 on. Set to 7, it plays the seeds 7
    // to 1006. As the index is the seed itself, a failed draw is repeated at once by setting the
    // number it printed.
    const int seed = qEnvironmentVariableIntValue("LEDGERWELL_SEED");
    const int draws = seed ? 1000 : GetParam() == Database::Engine::Sqlite ? 20 : 5;
    for (int i = seed; i < seed + draws && !HasFailure(); ++i) {
        // The same seed gives the same sequence of numbers. Whoever adds, drops or reorders a call
        // of bounded() below changes what a known seed plays.
        QRandomGenerator random{quint32(i)};
        for (const char* table : {"KC_KCDTB", "RKD_MX", "BYD_MX"})
            run->execute(QString("delete from ") + table);
        documents.clear();
        QStringList steps;
        // The model that the stock is compared with. told has the documents that are booked now,
        // each with the date it says; papers also has those taken back, which may be booked again;
        // read is the date of the last count that still holds, empty if there is none.
        QMap<GoodsDocument*, QString> told; // by what is there
        std::vector<GoodsDocument*> papers;
        QString read;
        for (int k = 0; k < 12 && !HasFailure(); ++k) {
            const QString expiry = random.bounded(2) == 0 ? earlier : later;
            GoodsDocument* const paper =
                papers.empty() ? nullptr : papers[size_t(random.bounded(int(papers.size())))];
            const int kind = random.bounded(5);
            // The first round has no paper to undo, so it brings in goods whatever kind was drawn.
            // Each such document has 2 pieces, which makes the expected quantity twice the size of
            // told.
            if (kind <= 1 || !paper) {
                const QString text = (kind == 0 ? "receive 01 2 " : "find 01 2 ") + expiry;
                steps << text;
                // Read before the step, because afterwards the row would already show the new
                // goods.
                const Dataset before =
                    FormDM->MainConnection->select("select SCRQ from KC_KCDTB", {}, "KC_KCDTB");
                ASSERT_EQ(step(text), "");
                const QDate made = documents.back()->lines.at(0).date("SCRQ");
                const bool isMoreOfIt = !before.isEmpty() && before.at(0).date("SCRQ") == made;
                // When nothing was left, new goods normally begin afresh and the reading is
                // forgotten. It holds in one case: the count read early, the new goods say late,
                // and their SCRQ is that of the emptied row, which makes them more of the same
                // batch. The test has to come before the new paper enters told.
                if (told.isEmpty() && !(isMoreOfIt && read == earlier && expiry == later))
                    read.clear();
                papers.push_back(documents.back().get());
                told[papers.back()] = expiry;
            } else if (kind == 2 && !told.isEmpty()) {
                // Counts exactly what is there, so that the date alone can change. The reading is
                // noted in the same expression. A count doesn't enter papers and so isn't undone
                // later.
                const QString text = QString("count 01 %1 ").arg(2 * told.size()) + (read = expiry);
                steps << text;
                ASSERT_EQ(step(text), "");
            } else if (told.contains(paper)) {
                steps << "take back " + paper->number();
                ASSERT_EQ(unaudit(*paper), "");
                told.remove(paper);
            } else {
                steps << "again " + paper->number();
                ASSERT_EQ(audit(*paper), "");
                // Taking it back has removed the paper's date from told, so it is read from the
                // line again.
                told[paper] = paper->lines.at(0).date("YXQZ") == day(earlier) ? earlier : later;
            }
            // With papers that say late, early and late and no reading, "01 6 early" is expected;
            // once the early one is taken back, "01 4 late". A reading comes before either.
            const QString end = !read.isEmpty() ? read : told.values().contains(earlier) ? earlier : later;
            // With nothing booked, the model has no answer to which date an emptied row shows.
            if (!told.isEmpty()) {
                EXPECT_EQ(state(), QString("01 %1 ").arg(2 * told.size()) + end)
                    << "LEDGERWELL_SEED=" << i << ": " << steps.join(", ").toStdString();
            }
        }
    }
}

// The batch arrives while its drug has no shelf life, and so without a date. In 01 there are 9 - 2
// + 1 - 3 = 5, counted as 4, less one lost and one returned to the supplier: 2. In 02 there are 3
// - 1 = 2. The same receipt is refused once the drug has 730.
TEST_P(BatchLife, GoesOnWithoutAnExpiryDateWhenItsDrugGetsAShelfLife) {
    run->execute("update BM_YP set YXQX = 0");
    ASSERT_EQ(step("receive 01 9"), "");
    run->execute("update BM_YP set YXQX = 730");
    for (const char* text : {"sell 01 2", "return 01 1", "send 01 3", "sell 02 1", "count 01 4"})
        EXPECT_EQ(step(text), "") << text;
    auto& loss = start<SimpleStockDocument>("01", lossKind);
    loss.enter("CKBM", "0101", asker);
    auto& back = start<PurchaseReturn>("01");
    for (GoodsDocument* document : std::initializer_list<GoodsDocument*>{&loss, &back}) {
        enterLine(*document, 1, "LIFE", {});
        EXPECT_EQ(audit(*document), "");
    }
    EXPECT_EQ(state(), "01 2 ?, 02 2 ?");
    EXPECT_EQ(step("receive 01 1"), "当前行的[有效期至]还没有填写呢！") << "later deliveries have one";
}

TEST_P(BatchLife, AnotherExpiryDateIsAskedAbout) {
    ASSERT_EQ(step("receive 01 5 early"), "");
    auto& receipt = start<GoodsReceipt>("01");
    enterLine(receipt, 1, "LIFE", "0101", later);
    asker.yes = false;
    // Posted directly, so that the asker's no is seen as the result. Nothing may be booked then,
    // and the question has to name the date that the stock has.
    EXPECT_FALSE(receipt.post(Posting::Audit, asker));
    ASSERT_EQ(asker.questions.size(), 1);
    EXPECT_TRUE(asker.questions[0].contains(day(earlier).toString(Qt::ISODate)));
    EXPECT_EQ(state(), "01 5 early");
}

// 5 late and 1 early make 6 early, and without the mistyped receipt 5 late again. With another 2
// that say early there are 8, of which 7 remain early after the same receipt is taken back,
// because the second one still vouches for the date.
TEST_P(BatchLife, AMistypedExpiryDateGoesWithItsReceipt) {
    ASSERT_EQ(step("receive 01 5 late"), "");
    auto& receipt = start<GoodsReceipt>("01");
    enterLine(receipt, 1, "LIFE", "0101", earlier);
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(state(), "01 6 early");
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(state(), "01 5 late");
    ASSERT_EQ(audit(receipt), "");
    ASSERT_EQ(step("receive 01 2 early"), "");
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(state(), "01 7 early") << "another delivery says so, too";
}

TEST_P(BatchLife, ACorrectedExpiryDateOfFoundGoodsReachesTheStock) {
    auto& found = start<SimpleStockDocument>("01", overageKind);
    found.enter("CKBM", "0101", asker);
    enterLine(found, 5, "LIFE", {}, later);
    ASSERT_EQ(audit(found), "");
    ASSERT_EQ(unaudit(found), "");
    // The first audit has already written the later date to the stock. It mustn't outlive the
    // correction when the document is booked a second time.
    type(found, found.lines.at(0), "YXQZ", day(earlier).toString(Qt::ISODate));
    ASSERT_EQ(audit(found), "");
    EXPECT_EQ(state(), "01 5 early");
}

// The batch that is meant lies in two storehouses, and another one expires earlier.
TEST_P(BatchLife, AChosenBatchStays) {
    const QString row =
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) values "
        "('01', ?, 'A1', ?, ?, ?, ?, 2, 730, ?)";
    // SOON would come first by expiry, and it has enough for any quantity typed below. LIFE is
    // inserted with 0102 before 0101, so the expected order of 5 and then 3 isn't that of the
    // inserts.
    run->execute(row, {"0101", "SOON", 20, 20, 40, day(earlier)});
    run->execute(row, {"0102", "LIFE", 3, 3, 6, day(later)});
    run->execute(row, {"0101", "LIFE", 5, 5, 10, day(later)});
    const auto batches = [](const GoodsDocument& document) {
        QStringList all;
        for (int i = 0; i < document.lines.count(); ++i)
            all << document.lines.at(i).text("SCPH") + " " + document.lines.at(i).text("SL");
        return all.join(", ");
    };
    PurchaseReturn back;
    back.startNew();
    back.enterPartner("10002", false, asker);
    enterLine(back, 8, "LIFE", {});
    EXPECT_EQ(batches(back), "LIFE 5, LIFE 3");
    EXPECT_EQ(audit(back), "");
    EXPECT_EQ(unaudit(back), "");
    auto& sale = start<Sale>("01");
    // 9 is one more than both storehouses have. The surplus stays on the last line, 4 against 3,
    // and the audit refuses it there instead of filling up from SOON.
    enterLine(sale, 9, "LIFE", {});
    EXPECT_EQ(batches(sale), "LIFE 5, LIFE 4");
    EXPECT_TRUE(audit(sale).contains("可用库存数量(3)将为负数"));
    SimpleStockDocument loss(lossKind);
    Transfer transfer;
    // These two are tied to one storehouse by their head, so 6 stays on one line against the 5 in
    // 0101, though 0102 has 3 more.
    for (StorehouseDocument* document : std::initializer_list<StorehouseDocument*>{&loss, &transfer}) {
        document->startNew();
        if (document == &transfer)
            document->enter("DRBMBM", "02", asker);
        document->enter(document == &loss ? "CKBM" : "DCCKBM", "0101", asker);
        enterLine(*document, 6, "LIFE", {});
        EXPECT_EQ(batches(*document), "LIFE 6");
        EXPECT_TRUE(audit(*document).contains("可用库存数量(5)将为负数"));
    }
}

TEST_P(BatchLife, WhatWasSoldMayBeSoldAgainAfterItsBatchHasEnded) {
    ASSERT_EQ(step("receive 01 5 early"), "");
    ASSERT_EQ(step("sell 01 2"), "");
    GoodsDocument& sale = *documents.back();
    ASSERT_EQ(step("stop 01"), "");
    // From here on the batch is both stopped and expired, so a new sale of it would be refused.
    FormDM->BusinessDate = day(earlier).addDays(1);
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_EQ(audit(sale), "");
    EXPECT_EQ(unaudit(sale), "");
    type(sale, sale.lines.at(0), "XS", "3");
    EXPECT_NE(audit(sale), "") << "more of it would be a new sale";
    // Measured is what was sold before, which is 2. Going down to 1 and up to 2 again stays within
    // it, unlike the 3 above.
    for (const char* quantity : {"1", "2"})
        type(sale, sale.lines.at(0), "XS", quantity);
    EXPECT_EQ(audit(sale), "") << "a slip of the finger sells nothing new";
    EXPECT_EQ(unaudit(sale), "");
    GoodsDocument& receipt = *documents.front();
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(audit(receipt), "");
}

// 8 pieces go out at the drug's 8 each, which leaves -64. The 7 that arrive at 6 bring 42, so -22
// remains: -8 for the piece still owed and -14 for 7 pieces that cost 2 less than assumed. The
// next sale already costs 6.
TEST_P(BatchLife, WhatIsSoldBeforeItsDeliveryIsEnteredCostsWhatItsDrugDoes) {
    FormDM->AllowNegativeStock = true;
    auto& ahead = start<Sale>("01");
    enterLine(ahead, 8, "LIFE", "0101", later);
    ASSERT_EQ(audit(ahead), "");
    EXPECT_EQ(stock("A1", "LIFE").number("KCJE"), -64);
    auto& receipt = start<GoodsReceipt>("01");
    enterLine(receipt, 7, "LIFE", "0101", later);
    type(receipt, receipt.lines.at(0), "DJ", "6");
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(stock("A1", "LIFE").number("KCJE"), -22) << "one piece, and what the others cost less";
    auto& next = start<Sale>("01");
    enterLine(next, 1, "LIFE", "0101");
    ASSERT_EQ(audit(next), "");
    EXPECT_EQ(next.lines.at(0).number("XSCB"), 6);
}

// The first batch typed after the date keeps it, as nothing says that it belongs to another.
// Replacing LIFE by NEXT clears it.
TEST_P(BatchLife, AnExpiryDateMayBeTypedBeforeItsBatch) {
    FormDM->AllowNegativeStock = true;
    auto& sale = start<Sale>("01");
    sale.enterScan("6901", asker);
    const Row line = sale.lines.at(0);
    type(sale, line, "YXQZ", day(later).toString(Qt::ISODate));
    type(sale, line, "SCPH", "LIFE");
    EXPECT_EQ(line.date("YXQZ"), day(later));
    type(sale, line, "SCPH", "NEXT");
    EXPECT_TRUE(line.isEmpty("YXQZ")) << "it was the other one's";
}

// 10 of its own, of which 3 are lent, or 5 that are borrowed.
TEST_P(BatchLife, OwnLentAndBorrowedGoodsAreToldApart) {
    // Leaves a single row at 2 apiece. What is available is own less lent plus borrowed: 10 - 3 =
    // 7 in the first call, 5 in the second, where nothing is owned and the cost is 0.
    const auto stockIs = [&](double own, double lent, double borrowed) {
        run->execute("delete from KC_KCDTB");
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, JCSL, JRSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', 'A1', 'LIFE', ?, ?, ?, ?, ?, ?, 730, ?)",
            {own, own - lent + borrowed, lent, borrowed, own * 2, own > 0 ? 2 : 0, day(earlier)});
    };
    stockIs(10, 3, 0);
    // A count sees what lies on the shelf. Lent pieces are added and borrowed ones taken off, so 7
    // counted means 10 owned, and further down 5 counted means none.
    EXPECT_EQ(step("count 01 7"), "");
    EXPECT_EQ(stock("A1", "LIFE").number("KCSL"), 10) << "three are lent";
    stockIs(0, 0, 5);
    EXPECT_EQ(step("count 01 5"), "");
    EXPECT_EQ(stock("A1", "LIFE").number("KCSL"), 0) << "none of them is ours";

    SimpleStockDocument loss(lossKind);
    loss.startNew();
    loss.enter("CKBM", "0101", asker);
    enterLine(loss, 1, "LIFE", {});
    EXPECT_TRUE(audit(loss).contains("可用库存数量(0)将为负数"));
    // Another batch with -5 borrowed brings the drug's total of borrowed goods to 0, so the 5 of
    // LIFE may now be treated as its own.
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, JRSL) values ('01', '0101', 'A1', 'BACK', -5)");
    EXPECT_EQ(audit(loss), "") << "others were given back for them";
    ASSERT_EQ(unaudit(loss), "");

    ASSERT_EQ(step("sell 01 4"), "");
    EXPECT_EQ(documents.back()->lines.at(0).number("XSCB"), 32) << "at the drug's purchase price";
    EXPECT_EQ(stock("A1", "LIFE").number("KCJE"), -32);

    SimpleStockDocument home(otherInKind);
    home.startNew();
    home.enterPartner("10002", false, asker);
    home.enter("CKBM", "0101", asker);
    home.enter("LX", "1", asker);
    enterLine(home, 4, "LIFE", {}, earlier);
    // The stock is set anew after the line was typed, so the 4 pieces meet just 3 lent ones at the
    // audit.
    stockIs(10, 3, 0);
    EXPECT_NE(audit(home), "") << "only three were lent";
    type(home, home.lines.at(0), "SCPH", "NEXT"); // the borrower has sold the others
    EXPECT_NE(audit(home), "") << "nor do more come back of a batch that was never here";
    type(home, home.lines.at(0), "SL", "3");
    EXPECT_EQ(audit(home), "");
    auto& sale = start<Sale>("01");
    enterLine(sale, 1, "NEXT", "0101");
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.lines.at(0).number("XSCB"), 8);
    // One of the 3 that came home is sold, so taking them back would leave -1.
    EXPECT_TRUE(unaudit(home).contains("将为负数"));
}

} // namespace
