// Two ways to one end store the same, whatever is entered: typed or imported, at once or in parts, done and
// undone.
#include "core/rules/rounding.h"
#include "masterdata/pickers/importrows.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "stock/prices/pricedocument.h"
#include "stock/simplestock.h"
#include "stock/transfer/transfer.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/rows.h"

#include <QRandomGenerator>

namespace {

// Tests rules that must hold for random documents by reaching the same end in two ways and
// comparing what is stored or shown. For each draw, hold seeds the generator, has new options, a
// supplier and three drugs made, and then runs the law. Their codes begin with the draw's tag,
// which the queries filter by, so earlier draws in the same database do not disturb the result.
// Laws build documents with start and buy, post them with audited, and compare texts from stocked
// or state, or totals from sum.
struct Laws : DocumentTest {
    QRandomGenerator random;
    QString tag; // begins the codes of what was made for this draw
    QString supplier;

    // QRandomGenerator leaves out the upper bound, so 1 is added to make both ends possible.
    int any(int from, int to) { return random.bounded(from, to + 1); }
    bool oneIn(int cases) { return any(1, cases) == 1; }
    // The list must not be empty, or the range asked for would run from 0 to -1.
    template <class T> T oneOf(const QList<T>& values) { return values[any(0, int(values.size()) - 1)]; }
    // Gives the whole quantity half of the time, otherwise a whole number from 1 up, capped at the
    // quantity. With 2.5 the draw is 1, 2 or 3, and 3 becomes 2.5. As at least 1 or the whole rest
    // is taken, repeated parts come to an end. The quantity must be above 0.
    QString someOf(double quantity) {
        return ShortestNumber(oneIn(2) ? quantity : std::min(quantity, double(any(1, std::ceil(quantity)))));
    }

    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
        run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0201', '分店库', '02', 'T')");
    }

    // With a few draws. LEDGERWELL_SEED tries a thousand others from there on.
    void hold(const std::function<void()>& law) {
        // An unset variable reads as 0, which selects the short run from seed 0: 4 draws on
        // SQLite, 2 elsewhere. The loop stops at the first failing draw, and the trace names its
        // seed; setting the variable to that number makes it the first draw of the next run.
        const int seed = qEnvironmentVariableIntValue("LEDGERWELL_SEED");
        const int draws = seed ? 1000 : GetParam() == Database::Engine::Sqlite ? 4 : 2;
        for (int i = seed; i < seed + draws && !HasFailure(); ++i) {
            SCOPED_TRACE("LEDGERWELL_SEED=" + std::to_string(i));
            // Seeding anew for each draw makes it repeatable without the draws before it.
            random.seed(quint32(i));
            // The closing x keeps tags apart in LIKE patterns: L1x% does not match codes of draw
            // 10, which begin with L10x, whereas L1% would.
            draw(QString("L%1x").arg(i));
            law();
        }
    }
    void draw(const QString& name) {
        tag = name;
        supplier = tag + "S";
        // A value listed twice is drawn twice as often. The update changes only the table, so the
        // options have to be loaded again before a document is made.
        run->execute(
            "update GG_XTBL set JJ_GZFS = ?, JG_AUTO = ?, RT = ?",
            {oneOf<QString>({"DJ", "DJ", "DJ_HS", "YJ"}), oneOf<QString>({"F", "T"}), oneOf<int>({0, 13})});
        FormDM->LoadOptions();
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values (?, '供货商', 1)", {supplier});
        for (int i = 0; i < 3; ++i) {
            // Prices run from 0.05 to 40.00, and the retail price is double that.
            const double price = any(5, 4000) / 100.0;
            run->execute("insert into BM_YP (BM, MC, JLDW, MJSL, CB_FLAG, YXQX, RT, JJ, LSJ, FD_LSJ) "
                         "values (?, ?, '盒', ?, ?, ?, ?, ?, ?, ?)",
                         {drug(i), "药", oneOf<int>({0, 10}), oneOf<QString>({"A", "A", "M", "N"}),
                          oneOf<int>({0, 730}), oneOf<int>({0, 3}), price, 2 * price, oneOf<int>({0, 25})});
        }
    }
    QString drug(int number) const { return tag + QString::number(number); }

    // --- what is stored

    QString rows(QString sql) { return linesOf(*FormDM->MainConnection, sql.replace("$", "'" + tag + "%'")); }
    // The tolerant view of the stock: values are rounded to whole units, and an empty batch is
    // left out if no more than 0.5 of value remains on it. For laws in which goods come and go at
    // rounded costs.
    QString stocked() { // costs are rounded, and leave cents on empty batches
        return rows("select CKBM, YPBM, SCPH, KCSL, KYSL, JCSL, JRSL, round(KCJE, 0) as KCJE from KC_KCDTB "
                    "where YPBM like $ and (KCSL <> 0 or KYSL <> 0 or abs(KCJE) > 0.5) order by 1, 2, 3");
    }
    // The exact view: stock to the last cent, with the prices of the drugs and the balances of the
    // supplier. For laws in which undoing must restore precisely what was there.
    QString state() {
        return rows("select CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, JCSL, JRSL from KC_KCDTB where YPBM like $ "
                    "and (KCSL <> 0 or KYSL <> 0 or KCJE <> 0) order by 1, 2, 3") +
               rows("select BM, JJ, GZJ, PFJ, LSJ, HYJ from BM_YP where BM like $ order by BM") +
               rows("select YINFYE, YINSYE, WLYE from BM_WLDW where BM like $");
    }
    // The caller closes the bracket: "SL) from RKD_MX where ..." becomes "select sum(SL) from
    // RKD_MX where ...". A sum over no rows is null and reads as 0.
    double sum(const QString& expression) {
        return run->value("select sum(" + QString(expression).replace("$", "'" + tag + "%'")).toDouble();
    }

    // --- what is done

    template <class Kind, class... Arguments> std::shared_ptr<Kind> start(const Arguments&... arguments) {
        // Fills in the header only as far as the kind of document has the fields, so one function
        // serves receipts, orders, transfers and losses. It draws nothing at random, so calling it
        // does not shift the later draws.
        auto document = std::make_shared<Kind>(arguments...);
        document->startNew();
        if (document->header.has("DWBM"))
            document->enterPartner(supplier, false, asker);
        document->enter("JBRBM", FormDM->UserCode, asker);
        if (document->header.has("JSFSBM"))
            document->enter("JSFSBM", "01", asker);
        return document;
    }
    // The expiry date follows from the batch, one year for B1 and two for B2, so that the same
    // batch never arrives with two different dates.
    void enterBatch(Document& document, const Row& line) {
        const QString batch = oneOf<QString>({"B1", "B2"});
        type(document, line, "SCPH", batch);
        type(document, line, "YXQZ",
             FormDM->BusinessDate.addYears(batch == "B1" ? 1 : 2).toString(Qt::ISODate));
    }
    template <class Kind, class... Arguments> std::shared_ptr<Kind> buy(const Arguments&... arguments) {
        // Makes one to three lines but does not audit them. The same drug may be drawn more than
        // once, so lines with equal drug and batch occur too.
        auto document = start<Kind>(arguments...);
        for (int i = any(1, 3); i > 0; --i) {
            document->enterDrug(drug(any(0, 2)), DrugEntry::Scanned, asker);
            const Row line = document->lines.current();
            if (line.has("YXQZ"))
                enterBatch(*document, line);
            // Quantities go from 1 to 40 in quarters, to bring fractions into the cost
            // calculation.
            type(*document, line, "SL", ShortestNumber(any(4, 160) / 4.0));
            // Only one of the four amounts is typed, and the document has to derive the others
            // from it. One in five is zero, which covers goods that cost nothing.
            const QString amount = oneOf<QString>({"DJ", "DJ_HS", "HJ", "JE"});
            type(*document, line, amount,
                 oneIn(5) ? "0" : ShortestNumber(any(5, amount == "HJ" ? 90000 : 4000) / 100.0));
            // The tax is typed after JE because it is computed from the line's stored JE: 20.00 at
            // a rate of 13 gives 2.60.
            if (amount == "JE")
                type(*document, line, "SE",
                     ShortestNumber(RoundMoney(line.number("JE") * line.number("RT") / 100)));
        }
        return document;
    }
    // Uses EXPECT because an ASSERT returns without a value and so cannot stand in a function that
    // returns one.
    std::shared_ptr<GoodsReceipt> receive() {
        auto receipt = buy<GoodsReceipt>();
        EXPECT_EQ(audit(*receipt), "");
        return receipt;
    }
    // A failure ends only this helper, not the law that called it; hold then stops before the next
    // draw.
    void audited(Document& document) { ASSERT_EQ(audit(document), ""); }
};
INSTANTIATE_ON_BOTH(Laws);

// Lists what a user sees of a receipt, without IDs, so that two separate documents can be
// compared. Nothing has to be saved for it.
QString shown(const Document& document) {
    QString text = document.head().text("ZHJ");
    for (int i = 0; i < document.lines.count(); ++i)
        for (const char* field : {"YPBM", "SCPH", "YXQZ", "SL", "JS", "SS", "DJ", "JE", "SE", "HJ", "LSJ"})
            text += ' ' + document.lines.at(i).text(field);
    return text;
}

TEST_P(Laws, ALineIsImportedAsItWasTyped) {
    const QStringList fields = {"YPBM", "YPMC", "SCPH", "YXQZ", "SL", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"};
    hold([&] {
        // The typed receipt is the source of the sheet; the other starts with the same header and
        // no drugs entered.
        auto typed = buy<GoodsReceipt>(), imported = start<GoodsReceipt>();
        QList<ImportColumn> columns;
        // Each column's index is the size of the list before it is added, so it matches the
        // position of the same field in the sheet rows filled below.
        for (const QString& field : fields)
            columns << ImportColumn{{field, field}, int(columns.size())};
        QList<QVariantList> sheet(typed->lines.count());
        for (int i = 0; i < typed->lines.count(); ++i)
            for (const QString& field : fields)
                sheet[i] << typed->lines.at(i).value(field);
        // Each imported row is completed by the document itself, and the last callback lets the
        // import run on. Tidying and totals follow once at the end; the total is the first thing
        // compared.
        importRows(
            sheet, 0, columns, imported->lines,
            [&](const Row& line) { imported->completeImported(line, asker); }, [] { return true; });
        imported->tidyLines();
        imported->recalculateTotals();
        EXPECT_EQ(shown(*typed), shown(*imported));
    });
}

TEST_P(Laws, AnOrderCostsTheSameInParts) {
    hold([&] {
        auto order = buy<PurchaseOrder>();
        audited(*order);
        // Reads the undelivered quantity from the database at each call, so it sees what the
        // receipts have changed in between.
        const auto open = [&] { return sum("WDSL) from DHD_MX where YPBM like $"); };
        QList<std::shared_ptr<GoodsReceipt>> parts;
        // Accepts and receives a random part of what is still open until nothing is left. The
        // limit of 50 tries keeps a quantity that never falls from looping for ever.
        for (int tries = 0; open() > 0 && tries < 50; ++tries) {
            auto acceptance = start<Arrival>(acceptanceKind);
            acceptance->copyDocument({"DHD", "WDSL", true}, order->number());
            for (int i = 0; i < acceptance->lines.count(); ++i) {
                const Row line = acceptance->lines.at(i);
                enterBatch(*acceptance, line);
                // The shortfall arises in one of two ways, by fewer pieces delivered or by fewer
                // accepted, and the receipt then copies the accepted quantity.
                type(*acceptance, line, oneOf<QString>({"SL", "HGSL"}), someOf(line.number("SL")));
                type(*acceptance, line, "YSJL", "合格");
            }
            audited(*acceptance);
            parts << start<GoodsReceipt>();
            parts.last()->copyDocument({"YSD", "HGSL", true}, acceptance->number());
            audited(*parts.last());
        }
        // Each part may round its amounts by about a cent, so the tolerance grows with their
        // number: three parts may differ by 0.0303.
        EXPECT_NEAR(sum("HJ) from DHD_MX where YPBM like $"), sum("HJ) from RKD_MX where YPBM like $"),
                    0.0101 * double(parts.size()));
        // The receipts are undone in random order, since the order must get back its full open
        // quantity whichever goes first.
        while (!parts.isEmpty())
            EXPECT_EQ(unaudit(*parts.takeAt(any(0, int(parts.size()) - 1))), "");
        EXPECT_EQ(open(), sum("SL) from DHD_MX where YPBM like $"));
    });
}

TEST_P(Laws, WhatGoesBackInPartsLeavesNothing) {
    hold([&] {
        // Stock from an earlier receipt may share batches with the one sent back, at another cost.
        // Its value must be the same afterwards, within the rounding of stocked.
        receive();
        const QString before = stocked();
        auto receipt = buy<GoodsReceipt>();
        // Enters between a third and a twentieth of the total as TJE, so that the returns have to
        // share it out among their parts.
        receipt->enter("TJE", ShortestNumber(RoundMoney(receipt->head().number("ZHJ") / any(3, 20))), asker);
        audited(*receipt);
        // Continues while a line has more received than returned; YTSL may be null before the
        // first return and counts as 0. With 10 received and 4 returned, 6 are left.
        for (int tries = 0;
             sum("SL - coalesce(YTSL, 0)) from RKD_MX where ID = '" + receipt->number() + "'") > 0 &&
             tries < 50;
             ++tries) {
            auto back = start<PurchaseReturn>();
            back->copyDocument({"RKD", "SL"}, receipt->number());
            for (int i = 0; i < back->lines.count(); ++i)
                type(*back, back->lines.at(i), "SL", someOf(back->lines.at(i).number("SL")));
            audited(*back);
        }
        EXPECT_EQ(stocked(), before);
        // The parts together must give back what the receipt came to, so rounding may not add up
        // over several returns.
        EXPECT_NEAR(sum("YJS) from THD_ZB where DWBM like $"), receipt->head().number("YJS"), 0.001);
    });
}

TEST_P(Laws, ACorrectedReceiptChangesNothingElse) {
    hold([&] {
        // Both receipts draw from the same three drugs and two batches, so they can overlap in
        // stock and cost.
        QList<std::shared_ptr<GoodsReceipt>> receipts{receive(), receive()};
        PriceDocument prices(adjustmentKind);
        prices.startNew();
        prices.enterDrug(drug(0), DrugEntry::Scanned, asker);
        type(prices, prices.lines.current(), "LSJ", "99");
        audited(prices);
        // Taken after the price change, so it holds the new price of 99. A receipt that wrote its
        // old price back when redone would show here.
        const QString before = state();
        for (int i = 0; i < 3; ++i) {
            // The pointer from oneOf is a temporary, but the reference stays valid because the
            // list still owns the receipt.
            GoodsReceipt& receipt = *oneOf(receipts);
            EXPECT_EQ(unaudit(receipt) + audit(receipt), "");
            EXPECT_EQ(state(), before);
        }
        for (const auto& receipt : receipts)
            EXPECT_EQ(unaudit(*receipt), "");
        // With both receipts undone no stock may remain. The price document stays posted, which is
        // why stocked is compared here and not state with its prices.
        EXPECT_EQ(stocked(), "");
    });
}

TEST_P(Laws, WhatIsUndoneHasNotHappened) {
    hold([&] {
        receive();
        receive();
        struct Step {
            std::shared_ptr<GoodsDocument> document;
            QString before;
        };
        // Each step keeps its document and the state from just before it was posted, to be checked
        // again when it is undone at the end.
        QList<Step> steps;
        for (int i = 0; i < 5; ++i) {
            std::shared_ptr<GoodsDocument> document;
            if (oneIn(3))
                document = start<Transfer>();
            else
                document =
                    start<SimpleStockDocument>(*oneOf<const SimpleStockKind*>({&lossKind, &otherOutKind}));
            if (document->header.has("DRBMBM"))
                document->enter("DRBMBM", "02", asker);
            const Dataset stock = FormDM->MainConnection->select(
                "select * from KC_KCDTB where CKBM = '0101' and KYSL > 0 and YPBM like ? order by YPBM, SCPH",
                {tag + "%"}, "KC_KCDTB");
            for (int k = 0; k < stock.count(); ++k) {
                document->enterDrug(stock.at(k).text("YPBM"), DrugEntry::Scanned, asker);
                // Takes at most half of each batch's available quantity, which leaves something
                // for the documents of later steps.
                type(*document, document->lines.current(), "SL", someOf(stock.at(k).number("KYSL") / 2));
            }
            if (stock.isEmpty())
                break;
            // Posts, undoes and posts again. The first undo must give the state before, and the
            // second posting the same state as the first; the document stays posted for the steps
            // that follow.
            steps << Step{document, state()};
            audited(*document);
            const QString after = state();
            EXPECT_EQ(unaudit(*document), "");
            EXPECT_EQ(state(), steps.last().before);
            audited(*document);
            EXPECT_EQ(state(), after);
        }
        // Goes backwards because a saved state includes the effects of all earlier steps and holds
        // only once the later ones are undone.
        while (!steps.isEmpty()) {
            const Step step = steps.takeLast();
            EXPECT_EQ(unaudit(*step.document), "");
            EXPECT_EQ(state(), step.before);
        }
    });
}

// At whatever prices shops deliver to each other: nothing was sold, so all is worth what was paid for it.
TEST_P(Laws, GoodsThatCameHomeCostWhatTheyDid) {
    hold([&] {
        // Sends part of each batch in stock, or with all set the whole of it, and does nothing if
        // the department has none.
        const auto send = [&](const QString& from, const QString& to, bool all) {
            const Dataset stock = FormDM->MainConnection->select(
                "select * from KC_KCDTB where BMBM = ? and KYSL > 0 and YPBM like ? order by YPBM, SCPH",
                {from, tag + "%"}, "KC_KCDTB");
            if (stock.isEmpty())
                return;
            auto transfer = start<Transfer>();
            // The employee is entered again because start did so before the departments were set.
            // The price basis is random, cost or retail, and must not matter in the end.
            for (const auto& [field, text] : {std::pair<QString, QString>("DCBMBM", from),
                                              {"DRBMBM", to},
                                              {"JBRBM", FormDM->UserCode},
                                              {"SYJG", oneOf<QString>({"成本价", "零售价"})}})
                transfer->enter(field, text, asker);
            for (int i = 0; i < stock.count(); ++i) {
                transfer->enterDrug(stock.at(i).text("YPBM"), DrugEntry::Scanned, asker);
                const Row line = transfer->lines.current();
                // The batch is typed so that each line takes the very stock row it was made from,
                // which the complete return at the end relies on.
                type(*transfer, line, "SCPH", stock.at(i).text("SCPH"));
                type(*transfer, line, "SL",
                     all ? stock.at(i).text("KYSL") : someOf(stock.at(i).number("KYSL")));
            }
            audited(*transfer);
        };
        // The first round always receives, so there is something to send. Later ones receive in
        // one of four cases and otherwise send out twice as often as back.
        for (int i = 0; i < 8; ++i)
            if (i == 0 || oneIn(4))
                receive();
            else
                oneIn(3) ? send("02", "01", false) : send("01", "02", false);
        send("02", "01", true);
        EXPECT_EQ(sum("KCSL) from KC_KCDTB where BMBM = '02' and YPBM like $"), 0);
        // Drugs with CB 'N' are left out of the receipts' side. The 0.5 allows for cents rounded
        // on the way through several transfers.
        EXPECT_NEAR(sum("KCJE) from KC_KCDTB where BMBM = '01' and YPBM like $"),
                    sum("JE) from RKD_MX where CB <> 'N' and YPBM like $"), 0.5);
    });
}

TEST_P(Laws, ADocumentTakesTheSameGoodsHoweverItIsFilledIn) {
    hold([&] {
        // Two receipts go to each department in turn, so that many drugs are in stock in both,
        // possibly in several batches at different costs.
        for (const char* department : {"01", "02", "01", "02"}) {
            auto receipt = buy<GoodsReceipt>();
            receipt->enter("BMBM", department, asker);
            receipt->enter("JBRBM", FormDM->UserCode, asker);
            audited(*receipt);
        }
        // Only drugs in stock in both departments are used, since one of the fillings enters them
        // while the document is still in 02.
        const Dataset stock = FormDM->MainConnection->select(
            "select YPBM, sum(KYSL) as KYSL from KC_KCDTB K where BMBM = '01' and YPBM like ? and exists "
            "(select 1 from KC_KCDTB where BMBM = '02' and YPBM = K.YPBM) group by YPBM order by YPBM",
            {tag + "%"}, "KC_KCDTB");
        // Kind and quantities are drawn once, outside the function, so that the three fillings ask
        // for the same goods. None of them is audited, so each finds the same stock.
        QStringList quantities;
        for (int i = 0; i < stock.count(); ++i)
            quantities << someOf(stock.at(i).number("KYSL"));
        const int kind = any(0, 3);
        const auto goods = [&](const QString& firstIn, const QStringList& mistyped) {
            std::shared_ptr<GoodsDocument> document;
            if (kind == 0)
                document = start<Transfer>();
            else if (kind == 1)
                document = start<PurchaseReturn>();
            else
                document = start<SimpleStockDocument>(kind == 2 ? lossKind : otherOutKind);
            const QString place = document->goods.department;
            document->enter(place, firstIn, asker);
            if (kind == 0)
                document->enter("DRBMBM", "02", asker);
            for (int i = 0; i < stock.count(); ++i) {
                document->enterDrug(stock.at(i).text("YPBM"), DrugEntry::Scanned, asker);
                const Row line = document->lines.current();
                // Wrong quantities are typed first and the right one last. The 999 is more than 01
                // can hold of a drug: two receipts of three lines with 40 each make 240.
                for (const QString& quantity : mistyped + QStringList(quantities[i]))
                    type(*document, line, "SL", quantity);
            }
            // Whatever the document began with, it ends in 01. The price is part of the key below,
            // so the right batch at another department's cost counts as a difference.
            document->enter(place, "01", asker);
            QMap<QString, double> taken; // a batch may have several lines
            for (int i = 0; i < document->lines.count(); ++i)
                if (const RowView line = document->lines.at(i); !line.isEmpty("YPBM"))
                    taken[line.text("YPBM") + ' ' + line.text("SCPH") + " at " + line.text("DJ")] +=
                        line.number("SL");
            return taken;
        };
        const auto expected = goods("01", {});
        EXPECT_EQ(goods("01", {"999", "1"}), expected) << "of kind " << kind;
        EXPECT_EQ(goods("02", {}), expected) << "of kind " << kind;
    });
}

} // namespace
