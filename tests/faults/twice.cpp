// Two copies of one document: on one workstation after the other, and on two at the same moment.
#include "documents/sources.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "sales/orders/salesorder.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "tests/faults/pharmacy.h"

#include <QJsonArray>
#include <QJsonObject>

namespace {

using Made = std::shared_ptr<GoodsDocument>;

// The partner follows from the type at compile time: 10002 for whatever derives from
// PurchaseDocument, otherwise the 20001 that SetUp inserts. Kinds whose header has no JSFSBM go
// without it.
template <class Kind, class... Arguments> std::shared_ptr<Kind> begin(const Arguments&... arguments) {
    ScriptedAsker asker;
    auto document = std::make_shared<Kind>(arguments...);
    document->startNew();
    document->enterPartner(std::is_base_of_v<PurchaseDocument, Kind> ? "10002" : "20001", false, asker);
    if (document->header.has("JSFSBM"))
        document->enter("JSFSBM", "01", asker);
    return document;
}

// With ten of a drug.
template <class Kind, class... Arguments> Made make(const Arguments&... arguments) {
    ScriptedAsker asker;
    auto document = begin<Kind>(arguments...);
    document->enterScan("6902", asker);
    // The scan has made its line the current one; the batch is set there only for kinds that have
    // such a field, and is the one SetUp puts in stock.
    const Row line = document->lines.current();
    if (line.has("SCPH"))
        line.set("SCPH", "B1");
    document->enterScan("+10", asker);
    return document;
}

// Finds the source by its code among those that the new document's own terms offer. The result is
// dereferenced as it is, so kind has to be one that Kind really accepts.
template <class Kind, class... Arguments>
Made copy(const QString& kind, const QString& source, const Arguments&... arguments) {
    auto document = begin<Kind>(arguments...);
    document->copyDocument(*std::ranges::find(document->terms.sources, kind, &PurchaseDocument::Source::code),
                           source);
    document->lines.at(0).set("SCPH", "B1");
    return document;
}

// The bill has one line, whose spid is the SKBM that SetUp gives to A2; the number of the bill is
// all that ties two copies to the same source.
Made copyBill(const QString& bill) {
    const QJsonObject sent{{"spid", "S2"}, {"pihao", "B1"}, {"baozhiqi", ""},
                           {"sxrq", ""},   {"shl", 10},     {"dj", 2.5}};
    auto receipt = begin<GoodsReceipt>();
    receipt->copyWholesalerLines({sent}, bill);
    return receipt;
}

// The code of the pack begins with 8199001, the ID that SetUp gives to A2.
Made copyPacks(const QString& bill) {
    const QJsonObject pack{{"code", "81990010000000000001"},
                           {"prodName", "某药"},
                           {"produceBatchNo", "B1"},
                           {"produceDate", ""},
                           {"validEndDate", ""}};
    auto receipt = begin<GoodsReceipt>();
    receipt->copyNetworkCodes({pack}, "", bill);
    return receipt;
}

Made deliver(const QString& order) {
    ScriptedAsker asker;
    auto sale = begin<Sale>();
    sale->copyLines("XDD", order, asker);
    return sale;
}

Made dispense(const QString& prescription) {
    ScriptedAsker asker;
    auto sale = begin<Sale>();
    sale->takePrescription(prescription, asker);
    return sale;
}

Made takeBack(const QString& sale) {
    auto back = begin<SalesReturn>();
    back->copySale(sale);
    return back;
}

// Fragments only: the tests look for them inside the whole message.
const QString used = "不能再次引用", returned = "大于可退数量";

// One way from a source to a copy, which the tests walk through in turn. With an original, source
// is just its kind and the number comes from the posted document; without one, source itself is
// handed to copied.
struct Pair {
    const char *source, *copy;
    std::function<Made()> original; // none: it is no document of ours, or made beforehand
    std::function<Made(const QString& source)> copied;
    QString refusal; // of the second copy; empty: it is taken, though more than was ordered
};
// The workers get an index into this list, because a function can't be passed to another process.
const QList<Pair> pairs = {
    {"DHD", "SHD", make<PurchaseOrder>,
     [](const QString& id) { return copy<Arrival>("DHD", id, receivingNoteKind); }},
    {"DHD", "RKD", make<PurchaseOrder>, [](const QString& id) { return copy<GoodsReceipt>("DHD", id); }},
    {"SHD", "YSD", [] { return make<Arrival>(receivingNoteKind); },
     [](const QString& id) { return copy<Arrival>("SHD", id, acceptanceKind); }, used},
    {"YSD", "RKD", [] { return make<Arrival>(acceptanceKind); },
     [](const QString& id) { return copy<GoodsReceipt>("YSD", id); }, used},
    {"bill", "RKD", {}, copyBill, used},
    {"packs", "RKD", {}, copyPacks, used},
    {"RKD", "THD", make<GoodsReceipt>, [](const QString& id) { return copy<PurchaseReturn>("RKD", id); },
     returned},
    {"XDD", "XSD", make<SalesOrder>, deliver},
    {"CFD", "XSD", {}, dispense, used},
    {"YJ", "XSD", {}, dispense}, // permanent
    {"XSD", "XTD", make<Sale>, takeBack, returned},
};

// "" or the refusal.
QString post(Document& document, Posting posting = Posting::Audit) {
    return refusalOf([&] {
        ScriptedAsker asker;
        document.post(posting, asker);
    });
}

// Runs in a process of its own. The words are two for the address, then the employee, the index
// into pairs and the source; the answer is "" or the refusal.
const Worker copying("copying", [](const QStringList& words) {
    const Workstation workstation(words);
    FormDM->DefaultSettlementCode = "01";
    const Made copied = pairs[words[3].toInt()].copied(words[4]);
    copied->save(SaveMode::Button);
    // Both drafts are saved before either worker goes on, so that the two writes meet. Waiting any
    // earlier would let one finish while the other still copies.
    Worker::awaitOthers();
    return refusalOf([&] {
        ScriptedAsker asker;
        copied->write(Posting::Audit); // both have asked, and seen that the source is free
    });
});

struct Twice : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        FormDM->DefaultSettlementCode = "01";
        // These are the keys by which copyBill and copyPacks refer to the drug.
        run->execute("update BM_YP set SKBM = 'S2', ID = '8199001' where BM = 'A2'");
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', 'A2', 'B1', 200, 200, 1000, 5)");
        // The two prescriptions differ only in YJ, so that flag alone accounts for one being
        // refused a second time and the other not.
        run->execute("insert into CFD_ZB (ID, XM, SFZT, YJ) values ('CFD', '李建国', '4', 'F'), "
                     "('YJ', '李建国', '4', 'T')");
        run->execute(
            "insert into CFD_MX (ID, XH, YPBM, SL) values ('CFD', 1, 'A2', 10), ('YJ', 1, 'A2', 10)");
    }
    // Leaves original null when the source needs no document of ours; callers test for that before
    // they undo it. The check is an EXPECT because an ASSERT can't be used in a function that
    // returns a value.
    QString sourceOf(const Pair& pair, Made& original) {
        if (!pair.original)
            return pair.source;
        original = pair.original();
        EXPECT_EQ(post(*original), "");
        return original->number();
    }
};
INSTANTIATE_ON_BOTH(Twice);

TEST_P(Twice, WhatServesOnceServesTheFirst) {
    for (const Pair& pair : pairs) {
        SCOPED_TRACE(QString("%1 -> %2").arg(pair.source, pair.copy).toStdString());
        Made original;
        const QString source = sourceOf(pair, original);
        // Both copies exist before either is posted, so neither could notice the other while it
        // was being filled.
        const Made first = pair.copied(source), second = pair.copied(source);
        ASSERT_EQ(post(*first), "");
        if (original) {
            EXPECT_TRUE(post(*original, Posting::Unaudit).contains("引用")) << "others were built on it";
        }
        // An empty refusal is contained in any text, so for those pairs it is the next line that
        // proves the copy was taken.
        EXPECT_TRUE(post(*second).contains(pair.refusal));
        EXPECT_EQ(second->isAudited(), pair.refusal.isEmpty());

        ASSERT_EQ(post(*first, Posting::Unaudit), "");
        first->remove();
        // Pairs without a refusal have posted their second copy already.
        if (!second->isAudited()) {
            EXPECT_EQ(post(*second), "") << "whoever drops his copy frees its source";
        }
        ASSERT_EQ(post(*second, Posting::Unaudit), "");
        if (original) {
            // The second copy still exists here, merely unposted, and that mustn't hold its
            // original.
            EXPECT_EQ(post(*original, Posting::Unaudit), "");
        }
        second->remove();
        // No reference may outlast its documents, or it would also disturb the pairs that follow.
        EXPECT_EQ(run->value("select count(*) from GG_DJLY where DJLX <> ''").toInt(), 0);
    }
}

TEST_P(Twice, APrescriptionIsFreeWhenAllHasComeBack) {
    const Made first = dispense("CFD"), second = dispense("CFD");
    ScriptedAsker asker;
    first->enterScan("6904", asker); // isn't on it, and stays paid
    ASSERT_EQ(post(*first), "");
    const Made some = takeBack(first->number());
    some->removeLine(some->lines.at(1));
    some->enter(some->lines.at(0), "XS", "4", asker);
    ASSERT_EQ(post(*some), "");
    EXPECT_TRUE(post(*second).contains(used));

    // Both are copied before either is posted and so contain both lines; each drops the one that
    // the other brings back.
    const Made rest = takeBack(first->number()), other = takeBack(first->number());
    rest->removeLine(rest->lines.at(1));
    other->removeLine(other->lines.at(0));
    ASSERT_EQ(post(*rest) + post(*other), "");
    EXPECT_EQ(post(*second), "");
    // This one holds only the drug that wasn't prescribed, so undoing it doesn't touch the
    // prescription, even with the second sale posted.
    EXPECT_EQ(post(*other, Posting::Unaudit), "");
    EXPECT_TRUE(post(*rest, Posting::Unaudit).contains(used)) << "both sales would be out";
    ASSERT_EQ(post(*second, Posting::Unaudit), "");
    EXPECT_EQ(post(*rest, Posting::Unaudit), "");
    // With its return undone, the first sale has the prescription again.
    EXPECT_EQ(run->value("select YY from CFD_ZB where ID = 'CFD'"), "T");
}

TEST_P(Twice, OfTwoAtTheSameMomentOneWins) {
    for (int i = 0; i < pairs.size(); ++i) {
        SCOPED_TRACE(QString("%1 -> %2").arg(pairs[i].source, pairs[i].copy).toStdString());
        Made original;
        const QString source = sourceOf(pairs[i], original);
        QList<QStringList> words;
        // Workstation numbers by the last two digits, 01 and 02, so the two processes don't fight
        // over document numbers.
        for (const char* employee : {"0001", "0002"})
            words << (addressOf(run->set) << employee << QString::number(i) << source);
        const QStringList answers = copying.runTogether(words);
        // Each "" is a copy that went through: one of two where the source serves once, otherwise
        // both.
        EXPECT_EQ(answers.count(""), pairs[i].refusal.isEmpty() ? 2 : 1) << qPrintable(answers.join('\n'));
        EXPECT_TRUE(answers.join("").contains(pairs[i].refusal));
    }
}

} // namespace
