/*
 * Sets up a pharmacy's account set and lists the business that chance can then do in it. The
 * helpers at the top type drugs, batches and payments into a document that a piece of business has
 * started. Three pieces work on what is there already: an option is switched, an audited goods
 * document corrected, an audit undone. openPharmacy has to run first, since it makes the rows that
 * the others choose from and change.
 */
#include "tests/support/pharmacy/business.h"

#include "demonstration/demonstration.h"
#include "demonstration/story.h"
#include "tests/support/pharmacy/work.h"

Typed inStorehouse(Hands& hands) {
    return {{"BMBM", "01"}, {"CKBM", hands.oneIn(4) ? "0102" : "0101"}, {"JBRBM", "0006"}};
}

Typed byAnyMethod(Hands& hands) {
    return {{"JSFSBM", hands.oneOf({"01", "02", "09"})}};
}

// From two settlement rows on, the first is split so that two amounts get audited. The rest is
// found by subtraction, so rounding can't change the sum: 100 with a divisor of 4 becomes 75 and
// 25. What the second row held is overwritten, so it must not have had an amount of its own.
void audit(Hands& hands, Document& document) {
    auto* payment = dynamic_cast<PaymentLines*>(&document);
    if (payment && payment->settlement.count() > 1) {
        const Row first = payment->settlement.at(0);
        const double part = RoundMoney(first.number("JSJE") / hands.any(2, 4));
        payment->settlement.at(1).set("JSJE", part);
        first.set("JSJE", first.number("JSJE") - part);
    }
    audit(document);
}

void enterDrugs(Hands& hands, GoodsDocument& document, int most, const QStringList& from) {
    for (int lines = hands.any(1, 3); lines > 0; --lines) {
        const QString drug = hands.oneOf(from);
        // With most at 4, a herb gets 1.5 to 4.5 and another drug 1 to 4.
        const double pieces = hands.any(1, most) + (drug.startsWith("03") ? 0.5 : 0); // grams of a herb
        enterLine(document, drug, {{document.goods.quantity, pieces}});
    }
}

// The dates hang on the year alone, so a batch typed on different days of one year always has the
// same ones: in 2024 made on 2 December 2023 and good until 1 January 2027. Lines whose CB isn't
// "A" are left as they are.
void enterBatch(Document& document, const Row& line, const QString& batch) {
    const QDate newYear(FormDM->BusinessDate.year(), 1, 1);
    if (line.text("CB") == "A")
        enterCells(document, line,
                   {{"SCPH", batch}, {"SCRQ", newYear.addDays(-30)}, {"YXQZ", newYear.addYears(3)}});
}

void enterBatches(Hands& hands, Document& document) {
    for (int i = 0; i < document.lines.count(); ++i)
        enterBatch(document, document.lines.at(i), hands.oneOf({"N1", "N2"}));
}

void payAtOnce(Hands& hands, Document& document, const QString& field) {
    if (hands.oneIn(4))
        enterHeader(document, {{"TJE", hands.any(1, 99) / 100.0}});
    // None, half or all of what is due: 0, 12.5 or 25 of 25. YJS is read only now, so that it
    // includes whatever the entry of TJE did to it.
    enterHeader(document, {{field, RoundMoney(document.head().number("YJS") * hands.any(0, 2) / 2)}});
}

namespace {

// A quantity, a price, a discount, another drug or one less.
void changeGoods(Hands& hands, GoodsDocument& document) {
    // A round can pass without a change, when the document lacks the column drawn or takes no
    // typed lines. The line is drawn anew each time, because the one before may have been removed.
    for (int changes = hands.any(1, 3); changes > 0 && !document.lines.isEmpty(); --changes) {
        const Row line = document.lines.at(hands.any(0, document.lines.count() - 1));
        const QString price = document.typedPrice();
        switch (hands.any(0, 5)) {
        case 0:
            if (document.takesTypedLines())
                enterDrugs(hands, document, 4);
            break;
        case 1:
            // The last line stays, so that there is still something to audit.
            if (document.lines.count() > 1)
                document.removeLine(line);
            break;
        case 2:
            if (line.has(price))
                document.enter(line, price, QString::number(hands.money(12)), hands.asker);
            break;
        case 3:
            if (line.has("ZK"))
                document.enter(line, "ZK", QString::number(hands.any(50, 110)), hands.asker);
            break;
        // Draws 4 and 5 both end here, so a third of the rounds change the quantity.
        default:
            document.enter(line, document.goods.quantity, QString::number(hands.any(1, 9)), hands.asker);
        }
    }
}

// Somebody had typed it wrong: taken back, entered otherwise and audited again.
void correct(Hands& hands) {
    std::vector<GoodsDocument*> audited;
    for (const auto& document : hands.entered())
        if (auto* goods = dynamic_cast<GoodsDocument*>(document.get());
            goods && goods->isAudited() && goods->lines.has(goods->goods.quantity))
            audited.push_back(goods);
    if (audited.empty())
        throw Failure("nothing to correct");
    GoodsDocument& document = *audited[hands.any(0, int(audited.size()) - 1)];
    // Read again by its number, since the object may have stood open while the stored document
    // changed. If it is no longer audited, or the audit isn't taken back, the correction ends
    // quietly and doesn't count as a refusal.
    document.open(document.number());
    if (!document.isAudited() || !document.post(Posting::Unaudit, hands.asker))
        return;
    changeGoods(hands, document);
    audit(document);
}

// It costs what all of it cost on average, whatever the batch.
const QByteArray averaged = R"(
BM_YP	{"BM":"080001","MC":"棉签","JLDW":"袋","LB":"04","MJSL":7,"CCTJ":"常温","CB_FLAG":"M","RT":13,"JJ":1.85,"PFJ":2.5,"LSJ":3.33,"HYJ":3.2}
)";

// What is posted afterwards follows the new rule, what was posted before stays right.
void switchOption(Hands& hands) {
    static const QList<std::pair<QString, QVariantList>> options = {
        {"ALLOW_FKC", {"T", "F"}},
        {"JG_AUTO", {"T", "F"}},
        {"JJ_GZFS", {"DJ", "DJ_HS", "YJ", "YJ_HS"}},
        {"SJ_GZFS", {"DJ", "DJ_HS", "YJ", "YJ_HS"}},
        {"DJ_PDD", {"成本价", "零售价"}},
        {"RT", {0, 3, 13}},
        {"JD", {0, 1, 2}},
        {"JF", {1, 10, 0.7}},
        {"DX", {3, 10, 100}},
        {"QCDZ_QY", {"T", "F"}},
        {"QCDZ_BL", {95, 88.8, 100}},
        {"QCDZ_JFBS", {0, 1, 2}},
        {"QCDZ_VIP", {"T", "F"}},
        {"DJQ_DZ", {"T", "F"}},
        {"DJQ_HY", {"T", "F"}},
        {"DJQ_JF", {"T", "F"}},
        {"DJQ_MZJE1", {20, 50}},
        {"CF_NEED", {"T", "F"}},
        {"GenerateDHD", {"T", "F"}},
        {"GenerateSHD", {"T", "F"}},
        {"GenerateYSD", {"T", "F"}},
        {"GenerateCFD_HT", {"T", "F"}},
        {"GenerateCFD_QT", {"T", "F"}},
    };
    const auto& [name, values] = options[hands.any(0, int(options.size()) - 1)];
    // A column name can't be bound as a parameter, so it is joined into the statement and has to
    // come from the table above. The value drawn may be the one already set.
    FormDM->MainConnection->execute("update GG_XTBL set " + name + " = ?",
                                    {values[hands.any(0, int(values.size()) - 1)]});
    FormDM->LoadOptions();
}

} // namespace

void openPharmacy(const QDate& day) {
    actAs(AdministratorCode, day.startOfDay(), [] {
        makeDemonstrationBase();
        Database& database = *FormDM->MainConnection;
        database.execute("update BM_YP set RT = 13 where BM like '01%'");
        database.execute("update BM_YP set JJ = 1.2 where BM = ?", {service});
        database.execute("update BM_YP set JG_FLAG = 'T' where BM = ?", {supervised});
        database.execute("update BM_WLDW set JYFW = '' where DWLX in (1, 2)");
        database.execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('030014', ?, 1)", {service});
        addRows(averaged, FormDM->BusinessDate);
        // In the year of the first receipt: opening documents hide the years before their own.
        const QDate first =
            FormDM->MainConnection->select("select min(RQ) as RQ from RKD_ZB", {}, "RKD_ZB").at(0).date("RQ");
        // The query gives one row even without receipts, but its day would then be null: the
        // demonstration's receipts must be entered before this.
        actAs(AdministratorCode, first.startOfDay(), [] {
            openStock();
            openPartners();
            openAccounts();
        });
    });
}

// Built at the first call and never changed afterwards, because SimulatedMonth keeps pointers into
// it and business() hands out references.
const QList<Business>& allBusiness() {
    static const QList<Business> all = purchases() + sales() + stockWork() + moneyWork() + qualityWork() +
                                       QList<Business>{{"option", 40, switchOption},
                                                       {"correction", 40, correct},
                                                       {"undo", 60, &Hands::undoOne}};
    return all;
}

const Business& business(const QString& name) {
    const auto found = std::ranges::find(allBusiness(), name, &Business::name);
    if (found == allBusiness().end())
        qFatal("no such business: %s", qPrintable(name));
    return *found;
}
