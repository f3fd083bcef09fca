/*
 * Plays purchase documents through their whole course against a database and checks what is left
 * behind there. A chain runs from order to receiving note, acceptance, goods receipt and return,
 * and a document may skip steps unless the quality rules are on. Usually a test begins a document,
 * copies an earlier one or adds lines, types changes and audits, because the next copy and the
 * open quantities in DHD_MX build on audited documents. An empty text from an audit, its undoing
 * or a caught refusal means success; otherwise it is the message for the user. The tests share the
 * connection, the options in FormDM and an asker whose yes flag answers questions, so a test that
 * says no sets the flag back where a later step needs a yes.
 */
#include "masterdata/lookup/supervision.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

#include <QJsonArray>
#include <QJsonObject>

namespace {

// The helpers here do what a user would do at the form, so the tests pass through the same entry
// points and their refusals. Partner 10002 is the supplier unless a test enters another.
struct Delivery : DocumentTest {
    // Also serves to reuse an object: after an audit, a second begin leaves the finished document
    // and opens a new one. JSFSBM is entered just where the header has such a field, since the
    // kinds of document differ in that.
    void begin(PurchaseDocument& document) {
        document.startNew();
        document.enter("DWBM", "10002", asker);
        if (document.header.has("JSFSBM"))
            document.enter("JSFSBM", "01", asker);
    }
    // The row is fetched before the quantity is typed and handed back, so a caller can go on
    // typing into this very line even after others have been added.
    Row add(PurchaseDocument& document, const QString& drug, const QString& quantity) {
        document.enterDrug(drug, DrugEntry::Scanned, asker);
        const Row line = document.lines.current();
        type(document, line, "SL", quantity);
        return line;
    }
    // The target's own list of sources decides what can be copied. The entry found is dereferenced
    // at once, so the original's kind must be among the target's sources. The original must also
    // have its number already.
    static void copy(PurchaseDocument& target, const PurchaseDocument& original) {
        const auto& sources = target.terms.sources;
        target.copyDocument(*std::ranges::find(sources, original.kind.code, &PurchaseDocument::Source::code),
                            original.number());
    }
    QString text(const QString& sql) { return run->value(sql).toString(); }
    // Three counts are joined as text, not added: orders, receiving notes, acceptances. So "010"
    // means that just one note is left. Rows with an empty or null ID_RKD do not count, which
    // leaves out what users entered themselves.
    QString generated() {
        return text("select count(*) from DHD_ZB where ID_RKD <> ''") +
               text("select count(*) from SHD_ZB where ID_RKD <> ''") +
               text("select count(*) from YSD_ZB where ID_RKD <> ''");
    }
};
INSTANTIATE_ON_BOTH(Delivery);

// Follows 20 ordered pieces down to 18 in stock. At each step it first tries what the rules
// forbid, then does it properly, so a failure early on makes the later figures meaningless.
TEST_P(Delivery, UnderTheQualityRulesEachStepCopiesTheOneBefore) {
    run->execute("update BM_YP set YXQX = 0 where BM = 'A1'");
    PurchaseOrder order;
    begin(order);
    add(order, "A1", "20");
    ASSERT_EQ(audit(order), "");

    // Changed between order and note on purpose: at the end BM_YP must still hold 13, which shows
    // that the chain does not write back a price from the time of the order.
    run->execute("update BM_YP set LSJ = 13, YXQX = 730 where BM = 'A1'"); // dearer since the order
    FormDM->GspCheck = true;
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '王五')");
    Arrival note(receivingNoteKind), acceptance(acceptanceKind);
    GoodsReceipt receipt;
    // With the check on, none of the three takes a scanned drug before something has been copied
    // into it. The receipt may not copy the order directly either, as that would pass over the
    // acceptance.
    for (PurchaseDocument* document :
         std::initializer_list<PurchaseDocument*>{&note, &acceptance, &receipt}) {
        begin(*document);
        EXPECT_TRUE(refusalOf([&] { document->enterScan("6901", asker); }).startsWith("根据GSP要求"));
    }
    EXPECT_TRUE(refusalOf([&] { copy(receipt, order); }).startsWith("根据GSP要求"));
    // Entered before the order is copied in, and the line that the copy brings must still carry
    // the 4.
    note.enterForAll("QYWD", "4");
    copy(note, order);
    // The same kind of scan that was refused before the copy now passes. The extra line is taken
    // off again so that the quantities below concern the ordered drug alone.
    EXPECT_EQ(refusalOf([&] { note.enterScan("6903", asker); }), "") << "it lay beside what was ordered";
    note.removeLine(note.lines.current());
    EXPECT_EQ(note.lines.at(0).number("QYWD"), 4);
    EXPECT_EQ(audit(note), "当前行的[有效期至]还没有填写呢！");
    type(note, note.lines.at(0), "SCPH", "B1");
    type(note, note.lines.at(0), "HYJ", "11");
    type(note, note.lines.at(0), "YXQZ", FormDM->BusinessDate.addYears(1).toString(Qt::ISODate));
    ASSERT_EQ(audit(note), "");

    copy(acceptance, note);
    // The note brought 20, so accepting 21 is refused outright. Accepting 20 with the finding 不合格
    // raises a question, which the asker answers with no. With 18 accepted, two are left as
    // rejected and nothing is asked that could stop the audit.
    type(acceptance, acceptance.lines.at(0), "HGSL", "21");
    EXPECT_EQ(audit(acceptance), "当前行的验收合格数量大于到货数量！！");
    type(acceptance, acceptance.lines.at(0), "HGSL", "20");
    type(acceptance, acceptance.lines.at(0), "YSJL", "不合格");
    asker.yes = false;
    EXPECT_FALSE(acceptance.ask(Posting::Audit, asker)) << "the receipt would take them all";
    type(acceptance, acceptance.lines.at(0), "HGSL", "18");
    EXPECT_TRUE(acceptance.ask(Posting::Audit, asker));
    asker.yes = true;
    ASSERT_EQ(audit(acceptance), "");
    // An audited acceptance has not moved any stock yet; the goods are booked when the receipt is
    // audited further down.
    EXPECT_EQ(text("select count(*) from KC_KCDTB"), "0");

    copy(receipt, acceptance);
    asker.yes = false;
    // Each wrong value departs from the acceptance, which has batch B1 and 18 pieces. The refused
    // question must also name the field to go back to. The exchange empties continuesAt, so the
    // second turn cannot pass on what the first left there, and the right value is typed back
    // before the next field is tried.
    for (const auto& [field, wrong, right] : {std::tuple("SCPH", "B9", "B1"), {"SL", "17", "18"}}) {
        type(receipt, receipt.lines.at(0), field, wrong);
        EXPECT_FALSE(receipt.ask(Posting::Audit, asker));
        EXPECT_EQ(std::exchange(receipt.continuesAt, {}), field);
        type(receipt, receipt.lines.at(0), field, right);
    }
    asker.yes = true;
    ASSERT_EQ(audit(receipt), "");
    // The 18 that were accepted, not the 20 that were ordered and arrived.
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 18);
    EXPECT_EQ(run->value("select LSJ from BM_YP where BM = 'A1'").toDouble(), 13);
    EXPECT_EQ(run->value("select HYJ from BM_YP where BM = 'A1'").toDouble(), 11) << "typed on the note";

    begin(receipt);
    EXPECT_NE(refusalOf([&] { receipt.enterScan("6901", asker); }), "") << "the copy opened only that one";
}

// One scans what has come and takes the copied lines off.
TEST_P(Delivery, WhatLiesBesideACopiedLineTakesItsPlace) {
    FormDM->GspCheck = true;
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '王五')");
    PurchaseOrder order;
    begin(order);
    add(order, "M1", "5");
    ASSERT_EQ(audit(order), "");
    Arrival acceptance(acceptanceKind);
    GoodsReceipt receipt, again;
    const PurchaseDocument* before = &order;
    // The order is copied into the acceptance and the acceptance into the receipt, with before
    // moving on after each audit.
    for (PurchaseDocument* document : std::initializer_list<PurchaseDocument*>{&acceptance, &receipt}) {
        begin(*document);
        copy(*document, *before);
        add(*document, "M1", "5");
        document->lines.setCurrent(document->lines.at(0));
        // Two ways for the copied line to go: the acceptance drops it, the receipt turns it into
        // another drug. Both times the scanned M1 line with the same quantity remains and has to
        // inherit the link to the document before.
        if (document == &receipt)
            document->enterDrug("N1", DrugEntry::Typed, asker); // which lay there, too
        else
            document->removeLine(document->lines.at(0));
        ASSERT_EQ(audit(*document), "");
        before = document;
    }
    // Had the scanned line not taken over the link, the 5 pieces would still be open on the order.
    EXPECT_EQ(run->value("select WDSL from DHD_MX").toDouble(), 0);
    // The acceptance counts as used up by the scanned line as well, otherwise the same goods could
    // be received twice.
    begin(again);
    EXPECT_TRUE(refusalOf([&] { copy(again, acceptance); }).contains("不能再次引用"));
}

// The counterpart to the test before: here no M1 line lies beside the copied one when that is
// turned into N1, so nothing vouches for N1.
TEST_P(Delivery, WhatNobodyHasAcceptedTakesNoAcceptedDrugsPlace) {
    GoodsReceipt earlier;
    begin(earlier);
    add(earlier, "M1", "5");
    ASSERT_EQ(audit(earlier), "");
    PurchaseOrder order;
    begin(order);
    add(order, "M1", "5");
    ASSERT_EQ(audit(order), "");
    // Switched on after the earlier receipt was audited, which therefore exists without any
    // acceptance. That is needed for the last check.
    FormDM->GspCheck = true;
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '王五')");
    Arrival acceptance(acceptanceKind);
    begin(acceptance);
    copy(acceptance, order);
    ASSERT_EQ(audit(acceptance), "");
    GoodsReceipt receipt;
    begin(receipt);
    copy(receipt, acceptance);
    receipt.lines.setCurrent(receipt.lines.at(0));
    receipt.enterDrug("N1", DrugEntry::Typed, asker);
    EXPECT_TRUE(audit(receipt).startsWith("根据GSP要求，必须先验收才能入库！"));
    // Copying once more brings the accepted M1 back beside N1, and with it the receipt passes.
    copy(receipt, acceptance);
    EXPECT_EQ(audit(receipt), "");
    // Undoing and repeating the audit of the old receipt must work under the rules too, or a
    // receipt from before they applied could never be corrected.
    EXPECT_EQ(unaudit(earlier) + audit(earlier), "") << "it is only corrected";
}

TEST_P(Delivery, WhatOneSupplierWasToDeliverIsOwedToNoOtherUnasked) {
    PurchaseOrder order;
    begin(order);
    add(order, "M1", "5");
    ASSERT_EQ(audit(order), "");
    Arrival acceptance(acceptanceKind);
    begin(acceptance);
    copy(acceptance, order);
    acceptance.enterPartner("10001", false, asker);
    ASSERT_EQ(audit(acceptance), "");
    GoodsReceipt receipt;
    // The questions are cleared first so that an earlier one cannot answer for this call. What ask
    // returns does not matter here, just whether the order and its supplier are named.
    const auto isAsked = [&] {
        asker.questions.clear();
        receipt.ask(Posting::Audit, asker);
        return asker.questions.join("").contains("采购订货单(" + order.number() + ")的供货商是[华康医药]");
    };
    begin(receipt);
    // Three cases: the order's own supplier raises no question, another one does, and so does a
    // receipt copied from an acceptance made out to 10001. In the last case the order lies two
    // steps back and must still be found.
    copy(receipt, order);
    EXPECT_FALSE(isAsked());
    receipt.enterPartner("10001", false, asker);
    EXPECT_TRUE(isAsked());
    begin(receipt);
    copy(receipt, acceptance);
    EXPECT_TRUE(isAsked()) << "it was accepted on its way";
}

TEST_P(Delivery, AnAgreedAmountHoldsForEachBatch) {
    // Each row holds quantity, price, agreed amount and the two batches. 10 at 10 would be 100 but
    // 95 was agreed; shared by quantity, 6 and 4 cost 57 and 38, again 95. Likewise 5000 at 0.06
    // would be 300, against 292.5 agreed.
    const char* const cases[][5] = {{"10", "10", "95", "6", "4"}, // boxes, and grams
                                    {"5000", "0.06", "292.5", "3000", "2000"}};
    // The price is typed into whichever field the option names, so the agreed amount must hold for
    // both ways of keeping prices.
    for (const QString tracked : {"DJ", "DJ_HS"})
        for (const auto& [quantity, price, amount, first, second] : cases) {
            FormDM->PurchasePriceField = tracked;
            PurchaseOrder order;
            begin(order);
            const Row ordered = add(order, "A2", quantity);
            type(order, ordered, tracked, price);
            // Typed after quantity and price, so that the amount stands against their product
            // instead of being worked out from it.
            type(order, ordered, "JE", amount);
            ASSERT_EQ(audit(order), "");
            GoodsReceipt receipt;
            begin(receipt);
            copy(receipt, order);
            type(receipt, receipt.lines.at(0), "SL", first);
            // The second batch is scanned, not copied, and must still cost its share of the agreed
            // amount.
            add(receipt, "A2", second);
            EXPECT_EQ(receipt.head().number("ZJE"), QString(amount).toDouble()) << qPrintable(tracked);
        }
}

TEST_P(Delivery, WhatWasAgreedForADrugIsNoOtherDrugsAmount) {
    PurchaseOrder order;
    begin(order);
    for (const char* drug : {"M1", "N1"})
        type(order, add(order, drug, "10"), "DJ", "10");
    // N1 costs 80 in place of 10 times 10, while M1 stays at its plain price. This difference is
    // what the last check relies on.
    type(order, order.lines.at(1), "JE", "80");
    ASSERT_EQ(audit(order), "");
    GoodsReceipt receipt;
    begin(receipt);
    copy(receipt, order);
    // Saved but not audited, so the order can still be taken back and changed while the receipt
    // refers to it.
    receipt.save(SaveMode::Button);
    ASSERT_EQ(unaudit(order), "");
    order.removeLine(order.lines.at(0)); // the other one is the first now
    ASSERT_EQ(audit(order), "");
    // M1 must cost 5 times 10. If the agreed amount were looked up by the line's position, the
    // receipt would now meet N1 there and take half of its 80, which is 40.
    type(receipt, receipt.lines.at(0), "SL", "5");
    EXPECT_EQ(receipt.lines.at(0).number("JE"), 50);
}

// The order has the same drug twice, 10 at a price and 5 for nothing, so the drug alone does not
// tell which line a delivery belongs to.
TEST_P(Delivery, WhatIsOwedOfAnOrderIsThatLineWhoseGoodsAreMissing) {
    PurchaseOrder order;
    begin(order);
    type(order, add(order, "M1", "10"), "DJ", "2");
    type(order, add(order, "M1", "5"), "DJ", "0"); // free of charge
    ASSERT_EQ(audit(order), "");
    Arrival note(receivingNoteKind), acceptance(acceptanceKind);
    GoodsReceipt receipt;
    const PurchaseDocument* before = &order;
    for (PurchaseDocument* document :
         std::initializer_list<PurchaseDocument*>{&note, &acceptance, &receipt}) {
        begin(*document);
        copy(*document, *before);
        // Six of the paid ten at every step. The free line is copied along untouched, so after the
        // receipt 4 of the paid ones are open and none of the free.
        type(*document, document->lines.at(0), "SL", "6");
        ASSERT_EQ(audit(*document), "");
        before = document;
    }
    // The query gives one row for each order line and value reads the first, so adding "desc"
    // reads the second line.
    const QString open = "select WDSL from DHD_MX order by XH";
    EXPECT_EQ(run->value(open).toDouble(), 4);
    EXPECT_EQ(run->value(open + " desc").toDouble(), 0);
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(run->value(open).toDouble(), 10);
    EXPECT_EQ(run->value(open + " desc").toDouble(), 5);
}

TEST_P(Delivery, WhatWasTakenForAnotherLineOfTheOrderComesBackThere) {
    PurchaseOrder order;
    begin(order);
    type(order, add(order, "M1", "10"), "DJ", "20");
    type(order, add(order, "M1", "2"), "DJ", "0");
    ASSERT_EQ(audit(order), "");
    // The free line is taken off each receipt, so whatever settles it must come from an excess on
    // the paid line.
    const auto deliver = [&](GoodsReceipt& receipt, const char* quantity) {
        begin(receipt);
        copy(receipt, order);
        type(receipt, receipt.lines.at(0), "SL", quantity);
        receipt.removeLine(receipt.lines.at(1));
        ASSERT_EQ(audit(receipt), "");
    };
    const auto open = [&] {
        return linesOf(*FormDM->MainConnection,
                       "select WDSL from DHD_MX where ID = '" + order.number() + "' order by XH");
    };
    GoodsReceipt first, all;
    // 8 of the 10 paid ones leave 2 open, and the 2 free ones stay open because their line was
    // taken off.
    deliver(first, "8");
    EXPECT_EQ(open(), "2\n2");
    // Just 2 of the 4 fit the paid line; the other 2 settle the free one. Undoing this audit must
    // give each line back its own 2, not all 4 to the paid line.
    deliver(all, "4"); // with the free ones
    EXPECT_EQ(open(), "0\n0");
    ASSERT_EQ(unaudit(all), "");
    EXPECT_EQ(open(), "2\n2");
    ASSERT_EQ(unaudit(first), "");
    EXPECT_EQ(open(), "10\n2");
}

TEST_P(Delivery, AGiftStaysToComeWhateverBatchesTheRestCameIn) {
    // Runs through four combinations, as neither the position of the gift nor the moment its line
    // is removed may change the result. The index 1 - gift is the paid line.
    for (const int gift : {0, 1}) // on the order's first line, and on the second
        for (const bool isTakenOffLate : {false, true}) {
            PurchaseOrder order;
            begin(order);
            for (int i = 0; i < 2; ++i)
                type(order, add(order, "M1", i == gift ? "2" : "10"), "DJ", i == gift ? "0" : "27");
            ASSERT_EQ(audit(order), "");
            GoodsReceipt receipt;
            begin(receipt);
            copy(receipt, order);
            type(receipt, receipt.lines.at(1 - gift), "SL", "6");
            if (!isTakenOffLate)
                receipt.removeLine(receipt.lines.at(gift));
            // The second batch has to join the paid line: 6 and 4 at 27 make 270. Were it taken
            // for the gift, the amount would be lower and the gift would no longer be open.
            add(receipt, "M1", "4");
            if (isTakenOffLate)
                receipt.removeLine(receipt.lines.at(gift));
            EXPECT_EQ(receipt.head().number("ZJE"), 270);
            // The two order lines have the same drug and differ in price, so the price serves to
            // pick one of them.
            const auto open = [&](const char* price) {
                return run
                    ->value("select WDSL from DHD_MX where ID = ? and DJ = " + QString(price),
                            {order.number()})
                    .toDouble();
            };
            ASSERT_EQ(audit(receipt), "");
            EXPECT_EQ(open("0"), 2) << gift << isTakenOffLate;
            EXPECT_EQ(open("27"), 0) << gift << isTakenOffLate;
            ASSERT_EQ(unaudit(receipt), "");
            EXPECT_EQ(open("0"), 2) << gift << isTakenOffLate;
            EXPECT_EQ(open("27"), 10) << gift << isTakenOffLate;
        }
}

TEST_P(Delivery, EveryBatchOfAnOrderedDrugCostsWhatWasAgreed) {
    PurchaseOrder order;
    begin(order);
    type(order, add(order, "A1", "30"), "DJ", "7.5");
    type(order, order.lines.at(0), "RT", "3");
    ASSERT_EQ(audit(order), "");
    Arrival note(receivingNoteKind), acceptance(acceptanceKind);
    GoodsReceipt receipt;
    // Each of the three copies the order itself here and none is audited, so all start from the
    // full 30.
    for (PurchaseDocument* document :
         std::initializer_list<PurchaseDocument*>{&note, &acceptance, &receipt}) {
        begin(*document);
        copy(*document, order);
        type(*document, document->lines.at(0), "SL", "20");
        // Changed between the copy and the second batch. The drug must still be accepted and keep
        // the agreed price, so the 20 and 10 add up to the order's ZHJ.
        run->execute("update BM_YP set PWXQ = '2020-01-01', QY_FLAG = 'F' where BM = 'A1'"); // since
        add(*document, "A1", "10");
        EXPECT_EQ(document->head().number("ZHJ"), order.head().number("ZHJ"));
        // M1 is not on the order and gets its own price of 1, not the 7.5 agreed for A1.
        add(*document, "M1", "1");
        EXPECT_EQ(document->lines.current().number("DJ"), 1);
    }
}

TEST_P(Delivery, APackIsFreeAgainWhenItsLineGetsAnotherDrug) {
    // The pack's code begins with these digits, which is how the scan finds the drug A1.
    run->execute("update BM_YP set ID = '8123456' where BM = 'A1'");
    Arrival note(receivingNoteKind);
    begin(note);
    const QString pack = "81234560000000000001";
    note.enterScan(pack, asker);
    // Turns the scanned line into A2. The code has to leave the line with the old drug; if it
    // stayed, the second scan would be refused as a repetition. Accepted, it makes a second line.
    note.enterDrug("A2", DrugEntry::Typed, asker);
    EXPECT_EQ(refusalOf([&] { note.enterScan(pack, asker); }), "");
    EXPECT_EQ(note.lines.count(), 2);
}

TEST_P(Delivery, WhatOnePartWasLetOffNoOtherMakesUpFor) {
    PurchaseOrder order;
    begin(order);
    type(order, add(order, "M1", "20"), "DJ", "10");
    ASSERT_EQ(audit(order), "");

    GoodsReceipt cheaper, receipt;
    PurchaseReturn damaged, back;
    // First two receipts from one order, then two returns from the second receipt. In each pair
    // the first part is made cheaper than its share.
    const std::pair<PurchaseDocument*, PurchaseDocument*> parts[] = {{&cheaper, &receipt}, {&damaged, &back}};
    const PurchaseDocument* original = &order;
    for (const auto& [first, second] : parts) {
        for (PurchaseDocument* part : {first, second}) {
            begin(*part);
            copy(*part, *original);
            type(*part, part->lines.at(0), "SL", "4");
            // Checked before the amount is lowered. 4 at 10 cost 40 in the second part as well; if
            // it made up for the 5 let off in the first, it would show 45.
            EXPECT_EQ(part->head().number("ZJE"), 40) << part->kind.code.toStdString();
            // The second receipt is raised to 10 so that two returns of 4 fit into it.
            if (part == first)
                type(*part, part->lines.at(0), "JE", "35");
            else if (part == &receipt)
                type(*part, part->lines.at(0), "SL", "10"); // some of it goes back
            ASSERT_EQ(audit(*part), "");
        }
        original = second;
    }
}

TEST_P(Delivery, WhatIsTakenBackCostsItsPrice) {
    PurchaseOrder order;
    begin(order);
    type(order, add(order, "M1", "10"), "DJ", "2");
    ASSERT_EQ(audit(order), "");
    GoodsReceipt receipt;
    begin(receipt);
    copy(receipt, order);
    ASSERT_EQ(audit(receipt), "");
    GoodsReceipt correction;
    begin(correction);
    copy(correction, order);
    // The order is fully delivered by now, so nothing of it is open. A negative quantity must
    // still be priced at the agreed 2 rather than by an open remainder, and the same goes for the
    // return below.
    type(correction, correction.lines.at(0), "SL", "-3");
    EXPECT_EQ(correction.head().number("ZJE"), -6);
    PurchaseReturn back;
    begin(back);
    copy(back, receipt);
    type(back, back.lines.at(0), "SL", "-3");
    EXPECT_EQ(back.head().number("ZJE"), -6);
}

TEST_P(Delivery, NothingIsOpenOfADrugThatCameInExcess) {
    PurchaseOrder order;
    begin(order);
    add(order, "M1", "10");
    add(order, "M1", "5");
    ASSERT_EQ(audit(order), "");
    GoodsReceipt first, second;
    begin(first);
    copy(first, order);
    // Refused while both lines are there. Once one is taken off, the same copy is allowed and
    // restores just that one, so there are 2 lines and not 3.
    EXPECT_EQ(refusalOf([&] { copy(first, order); }), "该采购订货单已引用！");
    first.removeLine(first.lines.at(1));
    copy(first, order);
    ASSERT_EQ(first.lines.count(), 2) << "chosen again, it brings what was taken off";
    first.removeLine(first.lines.at(1));
    ASSERT_EQ(audit(first), "");
    begin(second);
    copy(second, order);
    // 10 and 12 were received against 15 ordered. The open quantity stops at 0 and does not become
    // negative.
    type(second, second.lines.at(0), "SL", "12");
    ASSERT_EQ(audit(second), "");
    const QString open = "select sum(WDSL) from DHD_MX";
    EXPECT_EQ(run->value(open).toDouble(), 0);
    // Without the first receipt, 12 of the 15 remain delivered and 3 are open, so the excess has
    // to be reckoned anew from what is still audited. Receiving those 3 brings it back to 0.
    ASSERT_EQ(unaudit(first), "");
    EXPECT_EQ(run->value(open).toDouble(), 3);
    type(first, first.lines.at(0), "SL", "3");
    ASSERT_EQ(audit(first), "");
    EXPECT_EQ(run->value(open).toDouble(), 0);
    ASSERT_EQ(unaudit(first) + unaudit(second), "");
    EXPECT_EQ(run->value(open).toDouble(), 15);
}

TEST_P(Delivery, AnExcessBelongsToItsOwnOrder) {
    PurchaseOrder first, second;
    for (PurchaseOrder* order : {&first, &second}) {
        begin(*order);
        add(*order, "M1", "10");
        ASSERT_EQ(audit(*order), "");
    }
    // Types into the last line, which is the one just copied, so it relies on the order having a
    // single line and on copies going to the end.
    const auto take = [&](GoodsReceipt& receipt, const PurchaseOrder& order, const char* quantity) {
        copy(receipt, order);
        type(receipt, receipt.lines.at(receipt.lines.count() - 1), "SL", quantity);
    };
    GoodsReceipt early, both, late;
    for (GoodsReceipt* receipt : {&early, &both, &late})
        begin(*receipt);
    take(early, first, "4");
    ASSERT_EQ(audit(early), "");
    // The first order has 6 open and gets 3; the second has 10 open and gets 12. The question must
    // name 12 against 10, and the 2 too many must not be set off against the first order.
    take(both, first, "3");
    take(both, second, "12");
    asker.yes = false;
    ASSERT_FALSE(both.ask(Posting::Audit, asker));
    EXPECT_EQ(asker.questions.last(), "[棉签]的数量(12)大于订货单未交数量(10)，您确信要继续吗？");
    ASSERT_EQ(audit(both), "");
    // 10 less 4 less 3. If the excess of the second order had spilled over, 1 would be left.
    EXPECT_EQ(text("select WDSL from DHD_MX where ID = '" + first.number() + "'").toDouble(), 3);
    take(late, second, "5");
    ASSERT_EQ(audit(late), "");
    ASSERT_EQ(unaudit(both) + unaudit(late) + unaudit(early), "");
    // After all three are undone no order line may keep a delivered quantity, whichever receipt
    // had carried the excess.
    EXPECT_EQ(text("select sum(YDSL) from DHD_MX").toDouble(), 0);
}

TEST_P(Delivery, GoodsOfTwoAcceptancesAreNoExcess) {
    PurchaseOrder first, second;
    for (PurchaseOrder* order : {&first, &second}) {
        begin(*order);
        add(*order, "M1", order == &first ? "10" : "5");
        ASSERT_EQ(audit(*order), "");
    }
    GoodsReceipt receipt;
    begin(receipt);
    // Taken in reverse, so that an acceptance bears the number of the order it does not come from.
    // Looking up an original by number without its kind would compare the 5 pieces with the wrong
    // document's 10.
    for (PurchaseOrder* order : {&second, &first}) {
        Arrival acceptance(acceptanceKind);
        begin(acceptance);
        copy(acceptance, *order);
        ASSERT_EQ(audit(acceptance), "");
        EXPECT_NE(acceptance.number(), order->number()) << "but has the other's";
        copy(receipt, acceptance);
    }
    EXPECT_TRUE(receipt.ask(Posting::Audit, asker));
    EXPECT_EQ(asker.questions, QStringList());
    // 2 of the 5 accepted pieces. Unlike an order, an acceptance is used up by one receipt, so the
    // shortfall must be asked about.
    type(receipt, receipt.lines.at(0), "SL", "2");
    asker.yes = false;
    EXPECT_FALSE(receipt.ask(Posting::Audit, asker)) << "the rest could never come in";
}

TEST_P(Delivery, AnAdjustmentSinceThenOutlastsAPriceTypedOnTheNote) {
    const QString price = "select LSJ from BM_YP where BM = ?", expiry = "2030-01-01";
    run->execute("insert into RKD_ZB (ID, RQ, SH) values ('R', ?, 'T')", {FormDM->BusinessDate});
    // An audited delivery of today. For A1 it leaves the price at 14, so a change to 14 must have
    // come from elsewhere and stays. For A2 it raised the price from 9 to 14 itself, and the 13
    // typed on the note prevails over that.
    run->execute("insert into RKD_MX (ID, XH, YPBM, LSJ_OLD, LSJ) values ('R', 1, 'A1', 14, 14), "
                 "('R', 2, 'A2', 9, 14)");
    for (const auto& [drug, expected] : {std::pair("A1", 14), {"A2", 13}}) {
        Arrival note(receivingNoteKind), acceptance(acceptanceKind);
        GoodsReceipt receipt;
        begin(note);
        const Row line = add(note, drug, "1");
        type(note, line, "SCPH", "B1");
        type(note, line, "YXQZ", expiry);
        type(note, line, "LSJ", "13");
        ASSERT_EQ(audit(note), "");
        run->execute("update BM_YP set LSJ = 14 where BM = ?", {drug}); // the second by that delivery
        begin(acceptance);
        copy(acceptance, note);
        ASSERT_EQ(audit(acceptance), "");
        begin(receipt);
        copy(receipt, acceptance);
        ASSERT_EQ(audit(receipt), "");
        EXPECT_EQ(run->value(price, {drug}).toDouble(), expected) << drug;
    }
}

TEST_P(Delivery, ABatchThatIsCorrectedWasAcceptedWrongly) {
    run->execute("update GG_XTBL set GenerateYSD = 'T'");
    GoodsReceipt receipt;
    begin(receipt);
    const Row line = add(receipt, "A2", "5");
    type(receipt, line, "SCPH", "B1");
    ASSERT_EQ(audit(receipt), "");
    // Stands for the inspector who completes the generated acceptance. The batch is read from the
    // receipt's line at the time of the call, so the first call accepts B1 and the second B2.
    const auto accept = [&] {
        Arrival acceptance(acceptanceKind);
        acceptance.open(text("select ID from YSD_ZB"));
        acceptance.enter("JBRBM", FormDM->UserCode, asker);
        type(acceptance, acceptance.lines.at(0), "SCPH", line.text("SCPH"));
        type(acceptance, acceptance.lines.at(0), "HGSL", "5");
        type(acceptance, acceptance.lines.at(0), "YSJL", "合格");
        return audit(acceptance);
    };
    ASSERT_EQ(accept(), "");
    ASSERT_EQ(unaudit(receipt), "");
    // The acceptance for B1 stays audited while the receipt is taken back, so the two now disagree
    // and the question must quote the accepted batch.
    type(receipt, line, "SCPH", "B2");
    asker.yes = false;
    EXPECT_FALSE(receipt.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("中是[B1]"));
    Arrival acceptance(acceptanceKind);
    acceptance.open(text("select ID from YSD_ZB"));
    ASSERT_EQ(unaudit(acceptance), "");
    ASSERT_EQ(accept(), "");
    // The asker still says no, so this passes just because nothing is left to object to.
    EXPECT_TRUE(receipt.ask(Posting::Audit, asker));
    // Whichever of the two suppliers is entered, this switches to the other, so the receipt
    // departs from its acceptance in the partner alone.
    receipt.enterPartner(receipt.head().text("DWBM") == "10002" ? "10001" : "10002", false, asker);
    EXPECT_FALSE(receipt.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("供货商是"));
}

TEST_P(Delivery, GeneratedDocumentsComeOnceAndTouchNobodysOwn) {
    run->execute("update GG_XTBL set GenerateDHD = 'T', GenerateSHD = 'T', GenerateYSD = 'T'");
    GoodsReceipt receipt;
    begin(receipt);
    add(receipt, "M1", "5");
    // A user's own acceptance that happens to have the receipt's number. It has no ID_RKD, and
    // neither generating nor removing documents may touch it.
    run->execute("insert into YSD_ZB (ID, RQ, BZ) values (?, ?, 'mine')",
                 {receipt.number(), FormDM->BusinessDate});

    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(generated(), "111");
    EXPECT_EQ(text("select SH || YY from YSD_ZB where ID_RKD <> ''"), "FT");
    EXPECT_EQ(text("select YSJL from YSD_MX"), "") << "nobody has inspected";
    Arrival acceptance(acceptanceKind);
    acceptance.open(text("select ID from YSD_ZB where ID_RKD <> ''"));
    EXPECT_EQ(audit(acceptance), "请先填写[验收人]！");
    acceptance.enter("JBRBM", FormDM->UserCode, asker);
    EXPECT_EQ(audit(acceptance), "当前行的[验收结论]还没有填写呢！");

    // An order with PZH filled in blocks the undoing, and the message must name it. Clearing the
    // field lets the test go on.
    run->execute("update DHD_ZB set PZH = '1'");
    EXPECT_TRUE(unaudit(receipt).contains(text("select ID from DHD_ZB")));
    run->execute("update DHD_ZB set PZH = ''");
    GoodsReceipt more;
    begin(more);
    // Another receipt now draws on the generated order, which thereby can no longer be deleted
    // along with the first receipt.
    more.copyDocument(more.terms.sources[0], text("select ID from DHD_ZB"));
    type(more, more.lines.at(0), "SL", "2");
    // Switched off for this audit, so that the second receipt adds no note or acceptance of its
    // own to the counts.
    run->execute("update GG_XTBL set GenerateSHD = 'F', GenerateYSD = 'F'");
    FormDM->LoadOptions();
    ASSERT_EQ(audit(more), "");
    EXPECT_TRUE(unaudit(receipt).contains("已被采购入库单(" + more.number() + ")引用"));
    ASSERT_EQ(unaudit(more), "");
    run->execute("update GG_XTBL set GenerateSHD = 'T', GenerateYSD = 'T'");
    FormDM->LoadOptions();
    // Marks the generated note as audited. Undoing the receipt then deletes the order and the
    // acceptance but has to leave the note.
    run->execute("update SHD_ZB set SH = 'T'");
    run->execute("insert into JK_FSDJ (TableName, DJID, RQ) select 'DHD_ZB', ID, RQ from DHD_ZB");
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(generated(), "010") << "the note was audited meanwhile";
    EXPECT_EQ(text("select RQ from JK_FSDJ"), "") << "the head office still has the order";
    EXPECT_EQ(text("select BZ from YSD_ZB"), "mine");
    ASSERT_EQ(audit(receipt), "");
    // One of each again: the note that had stayed is not doubled, and the two deleted ones are
    // made anew.
    EXPECT_EQ(generated(), "111");
}

TEST_P(Delivery, AReceiptIsCorrectedWithoutTheRecordsThatItMade) {
    run->execute("update GG_XTBL set GenerateYSD = 'T'");
    GoodsReceipt receipt;
    begin(receipt);
    add(receipt, "M1", "5");
    ASSERT_EQ(audit(receipt), "");
    // Opens whichever acceptance is there at the moment and gives back the refusal, empty when it
    // could be removed.
    const auto remove = [&] {
        Arrival acceptance(acceptanceKind);
        acceptance.open(text("select ID from YSD_ZB"));
        return refusalOf([&] { acceptance.remove(); });
    };

    EXPECT_EQ(remove(), "") << "nobody wants to inspect";
    ASSERT_EQ(unaudit(receipt) + audit(receipt), "");
    EXPECT_EQ(generated(), "001");

    // While it counts as audited the acceptance outlasts the undoing of the receipt. It is then
    // removed by hand, so the receipt's next audit finds nothing and must generate one again.
    run->execute("update YSD_ZB set SH = 'T'");
    ASSERT_EQ(unaudit(receipt), "");
    run->execute("update YSD_ZB set SH = 'F'");
    EXPECT_EQ(remove(), "");
    receipt.open(receipt.number());
    EXPECT_EQ(audit(receipt), "");
    EXPECT_EQ(generated(), "001");

    // Head and lines vanish while the receipt is still audited, so here the undoing itself must
    // cope with records that are gone.
    for (const char* table : {"YSD_ZB", "YSD_MX"}) // as earlier versions did
        run->execute(QString("delete from %1").arg(table));
    ASSERT_EQ(unaudit(receipt) + audit(receipt), "");
    EXPECT_EQ(generated(), "001");
}

TEST_P(Delivery, WhatASavedDocumentWasCopiedFromStays) {
    Arrival note(receivingNoteKind), acceptance(acceptanceKind);
    GoodsReceipt receipt;
    PurchaseReturn back;
    begin(note);
    add(note, "M1", "10");

    PurchaseDocument* before = &note;
    for (PurchaseDocument* document :
         std::initializer_list<PurchaseDocument*>{&acceptance, &receipt, &back}) {
        ASSERT_EQ(audit(*before), "");
        begin(*document);
        copy(*document, *before);
        // Saving is enough to bind the original: the copy is not audited yet when the original is
        // taken back and its removal refused.
        document->save(SaveMode::Button);
        ASSERT_EQ(unaudit(*before), "");
        EXPECT_TRUE(refusalOf([&] { before->remove(); }).contains(document->number()))
            << before->kind.code.toStdString();
        // Audited again so that the chain stays intact; the copy itself is audited at the start of
        // the next turn.
        ASSERT_EQ(audit(*before), "");
        before = document;
    }
}

TEST_P(Delivery, AWholesalersDocumentIsTakenWholeOrNotAtAll) {
    run->execute("update BM_YP set SKBM = 'S1' where BM = 'A1'");
    const QJsonObject good{{"spid", "S1"},         {"pihao", "B1"}, {"baozhiqi", "2026-01-01"},
                           {"sxrq", "2030-01-01"}, {"shl", 4},      {"dj", 2.5}};
    // Gives a changed copy and leaves the good line as it is. An undefined value takes the key out
    // of the object, so that case stands for a missing price.
    const auto with = [&](const QString& key, const QJsonValue& value) {
        QJsonObject changed = good;
        changed.insert(key, value);
        return changed;
    };
    GoodsReceipt receipt;
    begin(receipt);
    add(receipt, "M1", "5");
    // The good line comes first in each call, so it must be undone when the bad one is met. The
    // count of 1 is the M1 line added by hand.
    for (const QJsonObject& bad :
         {with("sxrq", "soon"), with("shl", "many"), with("dj", QJsonValue::Undefined)}) {
        EXPECT_NE(refusalOf([&] { receipt.copyWholesalerLines({good, bad}, "W1"); }), "");
        EXPECT_EQ(receipt.lines.count(), 1);
    }
    // An unknown product is no reason to refuse the rest. The known line comes in and the unknown
    // ones are listed for the user, even the one with an empty code.
    EXPECT_EQ(receipt.copyWholesalerLines({with("spid", "S9"), good, with("spid", "")}, "W1"),
              "商品内码：S9\n商品内码：\n");
    ASSERT_EQ(receipt.lines.count(), 2);
    EXPECT_EQ(receipt.head().number("ZJE"), 5 + 10);
    const QString taken = "该上游企业出库单已引用！";
    EXPECT_EQ(refusalOf([&] { receipt.copyWholesalerLines({good}, "W1"); }), taken);
    run->execute("update BM_YP set SKBM = 'S9' where BM = 'M1'"); // now it is known
    // The same delivery may be read again as long as it still brings something new. S9 is added
    // and the line that is already there is left out, so 2 lines become 3.
    EXPECT_EQ(receipt.copyWholesalerLines({with("spid", "S9"), good}, "W1"), "");
    EXPECT_EQ(receipt.lines.count(), 3);
}

TEST_P(Delivery, NetworkCodesMakeALineForEachBatch) {
    run->execute("update BM_YP set ID = '8199001' where BM = 'A1'");
    const auto pack = [](const QString& code, const QString& batch) {
        return QJsonObject{{"code", code},
                           {"prodName", "某药"},
                           {"produceBatchNo", batch},
                           {"produceDate", "2026-01-01"},
                           {"validEndDate", "2030-01-01"}};
    };
    // Begins with the digits given to A1 and lacks the last place of a twenty-digit code, which
    // the calls below add.
    const QString product = "8199001000000000000";
    GoodsReceipt receipt;
    begin(receipt);
    // Five entries, one of them a repetition and one unknown. B1 gets two packs and B2 one, which
    // makes two lines and three codes.
    const QString unknown = receipt.copyNetworkCodes(
        {pack(product + "1", "B1"), pack(product + "2", "B1"), pack(product + "2", "B1"),
         pack("80000000000000000001", "X"), pack(product + "3", "B2")},
        "", "U1");
    EXPECT_TRUE(unknown.contains("80000000000000000001"));
    ASSERT_EQ(receipt.lines.count(), 2);
    EXPECT_EQ(receipt.lines.at(0).number("SL"), 2);
    EXPECT_EQ(receipt.lines.at(1).text("SCPH"), "B2");
    EXPECT_EQ(receipt.codes.count(), 3);
    EXPECT_EQ(receipt.head().text("DWBM"), "10002");

    run->execute("insert into BM_WLDW (BM, MC, DWLX, DWBH) values ('10003', '康源医药', 1, 'E3')");
    // Two earlier prices for A1, 9 from the supplier that begin enters and 7 from the sender with
    // the code E3. The import must switch the partner to the sender before it looks for a price.
    run->execute("insert into RKD_ZB (ID, RQ, DWBM) values ('R2', '2026-01-01', '10002'), "
                 "('R3', '2026-01-01', '10003')");
    run->execute("insert into RKD_MX (ID, XH, YPBM, SL, DJ) values ('R2', 1, 'A1', 1, 9), "
                 "('R3', 1, 'A1', 1, 7)");
    GoodsReceipt ofAnother;
    begin(ofAnother);
    ofAnother.copyNetworkCodes({pack(product + "6", "B1")}, "E3", "U3");
    EXPECT_EQ(ofAnother.head().text("DWMC"), "康源医药");
    EXPECT_EQ(ofAnother.lines.at(0).number("DJ"), 7) << "what its sender charged last";

    Arrival acceptance(acceptanceKind); // keeps no codes
    begin(acceptance);
    // Without stored codes a repetition cannot be told by the packs, yet reading the same delivery
    // U2 twice must still be refused and add no lines.
    const QJsonArray packs{pack(product + "4", "B1"), pack(product + "5", "B2")};
    acceptance.copyNetworkCodes(packs, "", "U2");
    EXPECT_NE(refusalOf([&] { acceptance.copyNetworkCodes(packs, "", "U2"); }), "");
    EXPECT_EQ(acceptance.lines.count(), 2);
}

TEST_P(Delivery, NoMorePacksGoBackThanTheQuantity) {
    GoodsReceipt receipt;
    begin(receipt);
    add(receipt, "M1", "5");
    ASSERT_EQ(audit(receipt), "");
    // Set after the receipt was audited, so that the requirement bears on the return alone.
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'M1'");
    PurchaseReturn back;
    begin(back);
    copy(back, receipt);
    const Row line = back.lines.at(0);
    type(back, line, "SL", "1");
    // Two packs against a quantity of 1. The refusal must come on saving already, not first at the
    // audit; once the quantity is 2 the codes fit.
    for (const char* pack : {"81234560000000000001", "81234560000000000002"})
        AppendSupervisionCode(back.head(), line, back.codes, "THD", pack, "2");
    EXPECT_TRUE(refusalOf([&] { back.save(SaveMode::Button); }).contains("有2个电子监管码，多于数量(1)"))
        << "in the approval centre nobody could correct it";
    type(back, line, "SL", "2");
    EXPECT_EQ(audit(back), "");
}

TEST_P(Delivery, NobodyHasSignedForTheDrugThatComesOntoTheLine) {
    Arrival acceptance(acceptanceKind);
    begin(acceptance);
    const Row line = add(acceptance, "M1", "5");
    // Set directly on the row, as if the first drug had been inspected and signed for. Typing
    // another drug must then clear the signature and the sample, put the finding back to 合格 and
    // drop the photo.
    for (const auto& [field, value] : {std::pair("YSR2", "李四"), {"CY_SL", "2"}, {"YSJL", "不合格"}})
        line.set(field, value);
    acceptance.setPhoto(line, "jpeg");
    type(acceptance, line, "YPBM", "N1");
    EXPECT_EQ(line.text("YPBM"), "N1");
    EXPECT_EQ(line.text("YSR2"), "");
    EXPECT_EQ(line.text("CY_SL"), "");
    EXPECT_EQ(line.text("YSJL"), "合格");
    EXPECT_FALSE(acceptance.hasPhoto(line));
}

TEST_P(Delivery, ASecondReviewerSignsForWhatHeSaw) {
    Arrival acceptance(acceptanceKind);
    begin(acceptance);
    const Row line = add(acceptance, "A1", "5");
    // The signature is renewed in each turn. A new price leaves it standing, as it says nothing
    // about the goods, whereas a new quantity, batch or expiry date removes it.
    for (const auto& [field, value] : {std::pair("SL", "50"), {"SCPH", "B2"}, {"YXQZ", "2031-01-31"}}) {
        line.set("YSR2", "李四");
        type(acceptance, line, "DJ", "3");
        EXPECT_EQ(line.text("YSR2"), "李四");
        type(acceptance, line, field, value);
        EXPECT_EQ(line.text("YSR2"), "") << field;
    }

    GoodsReceipt receipt;
    begin(receipt);
    add(receipt, "M1", "5");
    ASSERT_EQ(audit(receipt), "");
    PurchaseReturn back;
    begin(back);
    copy(back, receipt);
    const Row returned = back.lines.at(0);
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"quantity", [&] { type(back, returned, "SL", "2"); }},
        {"batch that was picked", [&] { back.chooseBatch(returned, "B9", "0101"); }},
        {"finding", [&] { back.passLine(returned); }},
    };
    // Batch, finding and signature are put back before each change, since the one before has
    // altered them. They are set on the row directly, because typing them could itself clear the
    // signature.
    for (const auto& [what, change] : changes) {
        returned.set("SCPH", "B1");
        returned.set("FHJL", "不合格");
        returned.set("FHR2", "李四");
        change();
        EXPECT_EQ(returned.text("FHR2"), "") << what;
    }
}

TEST_P(Delivery, APhotoStaysWithItsLine) {
    Arrival acceptance(acceptanceKind);
    begin(acceptance);
    add(acceptance, "M1", "1");
    acceptance.setPhoto(add(acceptance, "N1", "1"), "jpeg");
    acceptance.save(SaveMode::Button);
    acceptance.open(acceptance.number());
    // The photo belongs to the second line, which moves up when the first is removed. Stored under
    // its old position it would be lost or end up with another line after the next opening.
    acceptance.removeLine(acceptance.lines.at(0));
    acceptance.save(SaveMode::Button);
    acceptance.open(acceptance.number());
    ASSERT_EQ(acceptance.lines.count(), 1);
    EXPECT_EQ(acceptance.photo(acceptance.lines.at(0)), "jpeg");
    // Must be fetched before the change, as it captures the state to go back to. Entering another
    // drug drops the photo, so taking the change back has to restore it together with the line.
    const auto takeBack = acceptance.undoing(); // as when the server goes away on the way to another drug
    acceptance.enterDrug("M1", DrugEntry::Picked, asker);
    takeBack();
    EXPECT_EQ(acceptance.photo(acceptance.lines.at(0)), "jpeg");
}

} // namespace
