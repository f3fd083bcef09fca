#include "purchase/purchasedocument.h"

#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/sellingprices.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/sources.h"
#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/prices.h"

PurchaseDocument::PurchaseDocument(Kind kind, Goods goods, Terms terms)
    : GoodsDocument(std::move(kind), std::move(goods)), terms(std::move(terms)) {
    remember(supplierScope_, isBegunHere_);
}

double PurchaseDocument::expectedPrice(const RowView& drug) {
    const double price = drug.number("GZJ") != 0 ? drug.number("GZJ") : drug.number("JJ"),
                 rounded = RoundDecimals(FormDM->PriceDecimals, price);
    // That of a gram has more decimals; the last one may only come from tax there and back.
    return price < 1 && std::abs(price - rounded) > 0.00015 ? price : rounded;
}

// The purchase price in a drug's record has no tax in it.
double PurchaseDocument::usualPrice(const RowView& drug) {
    return lineRules().tracksTaxedCost() ? expectedPrice(drug) : drug.number("JJ");
}

// --- header

void PurchaseDocument::fillNewHeader(const Row& header) {
    if (header.has("ZDZK"))
        header.set("ZDZK", 100);
    handleMyself(); // whoever copies an order chooses no supplier
    if (FormDM->DefaultSupplierCode.isEmpty())
        return;
    Dataset found = FindPartners(FormDM->DefaultSupplierCode, {.exact = true, .disabled = true});
    if (found.isEmpty() && terms.needsSupplier)
        found = FirstSupplier();
    if (!found.isEmpty() && found.at(0).flag("QY_FLAG") &&
        (!terms.buys || CheckSupplierGsp(found.at(0).text("BM"), true).isEmpty()))
        takePartner(found.at(0));
}

void PurchaseDocument::opened() {
    GoodsDocument::opened();
    isBegunHere_ = isNew();
    readScope();
}

Dataset PurchaseDocument::readScope() {
    Dataset found = keyedRows(*FormDM->MainConnection, "BM_WLDW", {{head().value("DWBM")}});
    supplierScope_ = found.isEmpty() ? QString() : found.at(0).text("JYFW");
    return found;
}

// A draft, or what it was copied from, may be older than his name.
void PurchaseDocument::readSupplier() {
    if (const Dataset found = readScope(); !found.isEmpty())
        head().set("DWMC", found.at(0).value("MC"));
}

bool PurchaseDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed, .disabled = !terms.buys});
    if (found.isEmpty())
        throw Failure("无符合条件的供货商！");
    const RowView supplier = found.count() == 1 ? found.at(0) : asker.pickPartner(found);
    if (!supplier)
        return false;
    requireSamePartner(supplier.text("BM"));
    if (terms.buys) {
        refuse(CheckSupplierGsp(supplier.text("BM"), true));
        refuse(CheckScope(drugsOf(lines), supplier.text("JYFW"), "供货商"));
    }
    takePartner(supplier);
    return true;
}

void PurchaseDocument::takePartner(const RowView& supplier) {
    const bool isAnother = supplier.text("BM") != head().text("DWBM");
    GoodsDocument::takePartner(supplier);
    supplierScope_ = supplier.text("JYFW");
    if (isAnother)
        repriceLines();
}

// What came free isn't charged because the rest gets another discount or price. Workbooks and wholesalers
// name no discount for it, only no price for what usually has one.
static bool isFree(const RowView& line, double usualPrice = 0) {
    return line.number("DJ") == 0 && (line.number("ZK") == 0 || usualPrice > 0);
}

void PurchaseDocument::repriceLines() {
    if (!lastSupplierPrices)
        return;
    const Dataset drugs = drugsOf(lines);
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView drug = drugs.find({{"BM", lines.at(i).text("YPBM")}});
            drug && !isFree(lines.at(i), usualPrice(drug))) {
            if (terms.buys) // the former supplier's; a return keeps the rate of its batch
                lines.at(i).set("RT", taxRateOf(drug));
            priceLine(lines.at(i), usualPrice(drug));
        }
    recalculateTotals();
}

void PurchaseDocument::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field != "ZDZK")
        return;
    for (int i = 0; i < lines.count(); ++i) {
        if (isFree(lines.at(i)))
            continue;
        lines.at(i).set("ZK", discount());
        refuse(CalcLineFromTrackedPrice("ZK", lines.at(i), lineRules(lines.at(i).number("YJ"))));
    }
    recalculateTotals();
}

void PurchaseDocument::checkHeader() {
    requireFilled(head(), "DWBM", "供货商");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", terms.handler);
    readSupplier();
}

// Another drug may have taken the place of all that was copied. What was posted once may be corrected, and a
// receipt needs no step before the notes that it has made.
void PurchaseDocument::check(SaveMode mode) {
    GoodsDocument::check(mode);
    const bool isMade = header.has("ID_RKD") && !head().isEmpty("ID_RKD");
    if (mode == SaveMode::BeforeAudit && head().isEmpty("SHR") && !isMade)
        requireStepBefore();
}

// The receipt that has made it goes on without it.
void PurchaseDocument::beforeRemoval(Database& database) const {
    if (header.has("ID_RKD"))
        database.execute("delete from GG_DJLY where LYLX = ? and LYID = ? and DJLX = 'RKD' and DJID = ?",
                         {kind.code, number(), head().value("ID_RKD")});
}

// --- drugs

bool PurchaseDocument::isStepBefore(const QString& source) const {
    if (isBill(source))
        return terms.stepBefore == "采购";
    return !source.isEmpty() && terms.sourceNames.contains(documentKind(source).title);
}

Failure PurchaseDocument::stepIsMissing() const {
    return Failure(QString("根据GSP要求，必须先%1才能%2！\n正确的操作方法是：点击[参考]，选择相应的%3。")
                       .arg(terms.stepBefore, terms.step, terms.sourceNames));
}

void PurchaseDocument::requireSource(const QString& code) const {
    if (FormDM->GspCheck && !terms.step.isEmpty() && !isStepBefore(code))
        throw stepIsMissing();
}

void PurchaseDocument::requireStepBefore() const {
    if (!FormDM->GspCheck || terms.step.isEmpty())
        return;
    for (int i = 0; i < lines.count(); ++i)
        if (isStepBefore(lines.at(i).text("LYLX")))
            return;
    throw stepIsMissing();
}

void PurchaseDocument::requireHeaderForDrugs() const {
    requireStepBefore();
    if (terms.buys)
        requireFilled(head(), "DWBM", "供货商");
    requireFilled(head(), "BMBM", "部门");
}

bool PurchaseDocument::admits(const RowView& drug, Asker&) {
    if (!terms.buys)
        return true;
    if (!drug.flag("QY_FLAG"))
        throw Failure("[" + drug.text("MC") + "]已停用！");
    if (!isInScope(drug, FormDM->CompanyScope))
        throw Failure("该药品不属于本企业的经营范围！");
    if (!isInScope(drug, supplierScope_))
        readScope(); // it may have been extended since
    if (!isInScope(drug, supplierScope_))
        throw Failure("该药品不属于当前供货商的经营范围！");
    const QDate approvedUntil = QDate::fromString(drug.text("PWXQ"), "yyyy-M-d");
    if (approvedUntil.isValid() && approvedUntil < FormDM->BusinessDate)
        throw Failure("该药品批准文件的效期已过！");
    refuse(CheckDrugGsp(drug.text("BM"), drug.flag("SY_FLAG")));
    return true;
}

void PurchaseDocument::describe(const Row& line, const RowView& drug) const {
    GoodsDocument::describe(line, drug);
    if (line.has("YXFL"))
        line.set("YXFL", drug.value("YXFL"));
    takeSellingPrices(line, drug, pricedDepartment());
}

void PurchaseDocument::beginLine(const Row& line, const RowView& drug) {
    describe(line, drug);
    line.set("RT", taxRateOf(drug));
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "YJ", "YJ_HS", "CKBM", "CKMC", "HWBH", "YDSL", "KCSL"})
        if (line.has(field))
            line.set(field, QVariant());
    line.set("SL", 1);
    line.set("JS", 0);
    line.set("SS", 1);
    quantityChanged(line);
}

void PurchaseDocument::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    if (entry == DrugEntry::Picked || entry == DrugEntry::Typed)
        handOverSource(lines.current());
    const Row line = lineFor(entry);
    beginLine(line, drug);
    completeLine(line, {});
    if (!priceAsCopied(line))
        priceLine(line, expectedPrice(drug));
    recalculateTotals();
}

// The same drug beside it, perhaps as another batch, came with what the line was copied from, too. Another
// copied line of it speaks for both: this one may have been a gift that didn't come.
void PurchaseDocument::handOverSource(const Row& line) {
    if (!terms.buys || isAudited() || !line || !line.has("LYID") || line.isEmpty("LYID"))
        return;
    Row beside;
    for (int i = lines.count() - 1; i >= 0; --i) {
        const Row other = lines.at(i);
        if (other == line || other.value("YPBM") != line.value("YPBM"))
            continue;
        if (other.value("LYLX") == line.value("LYLX") && other.value("LYID") == line.value("LYID"))
            return;
        if (other.isEmpty("LYID"))
            beside = other;
    }
    if (beside)
        tie(beside, line.text("LYLX"), line.text("LYID"), line.integer("LYXH"));
}

void PurchaseDocument::removeLine(const Row& line) {
    handOverSource(line);
    GoodsDocument::removeLine(line);
}

// What was ordered may come in several batches, and all of them cost what was agreed. Who sees no prices
// can't type what the first one cost, either, which somebody else has typed or a workbook has brought.
bool PurchaseDocument::priceAsCopied(const Row& line) {
    const bool isHidden = !maySee(line.column("DJ"));
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView copied = lines.at(i); copied.value("YPBM") == line.value("YPBM") &&
                                                (!copied.isEmpty("LYID") || (isHidden && copied != line)) &&
                                                (copied.number("DJ") > 0 || copied.number("JE") > 0)) {
            line.copyFrom(copied, {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "RT"});
            refuse(CalcPurchaseLineAmounts("SL", line, lineRules()));
            const QString price = typedPrice();
            const double amount = copied.number(price == "DJ" ? "JE" : "HJ"), quantity = copied.number("SL");
            if (quantity > 0 && std::abs(amount - copied.number(price) * quantity) > 0.05) { // it was agreed
                for (const auto& [unit, whole] : {std::pair("DJ", "JE"), {"DJ_HS", "HJ"}})
                    line.set(unit, RoundDecimals(4, copied.number(whole) / quantity)); // not as one is typed
                refuse(CalcPurchaseLineAmounts("SL", line, lineRules()));
            }
            return true;
        }
    return false;
}

// What the supplier charged last, when the user wants that, else the drug's standard price.
void PurchaseDocument::priceLine(const Row& line, double standardPrice) {
    const QString itself = kind.code == "RKD" ? number() : QString();
    if (lastSupplierPrices && LastPurchasePrice(head(), line, itself) > 0)
        refuse(CalcPurchaseLineAmounts("SL", line, lineRules()));
    else
        priceAtDiscount(line, standardPrice);
}

void PurchaseDocument::priceAtDiscount(const Row& line, double price) {
    for (const char* former : {"YJ", "YJ_HS"})
        line.set(former, QVariant());
    line.set("ZK", discount());
    const LineRules rules = lineRules(price);
    line.set(rules.purchasePriceField, price);
    refuse(CalcLineFromTrackedPrice("JJ", line, rules));
}

// --- lines

Document::Entry PurchaseDocument::enterCell(const Row& line, const QString& field, const QString& text,
                                            Asker& asker) {
    if (field == "SCPH") {
        if (line.text("CB") != "A")
            return {};
        if (isBegunHere_ && head().isEmpty("SHR") && !line.isEmpty(field) && line.text(field) != text)
            expectNewDates(line);
        return text;
    }
    if (FormDM->JG_AUTO && sellingPrices.contains(field)) {
        const Dataset drug = keyedRows(*FormDM->MainConnection, "BM_YP", {{line.value("YPBM")}});
        if (!drug.isEmpty() && isMarkedUp(drug.at(0), field))
            throw Failure("该药品的[" + line.column(field).caption + "]由加价率决定，入库审核时自动更新！");
    }
    return GoodsDocument::enterCell(line, field, text, asker);
}

// Prices are rounded, those of a gram by much. What was received or returned before counts, so that all parts
// cost the whole.
void PurchaseDocument::takeShare(const Row& line, const RowView& original) const {
    const double whole = original.number("SL");
    const auto isSame = [&](const char* price) { return line.number(price) == original.number(price); };
    if (whole == 0 || !isSame("DJ") || !isSame("DJ_HS"))
        return;
    const bool isPart = line.has("LYLX"); // an order only repeats another one
    const double before = isPart ? (original.number("YDSL") + original.number("YTSL")) / whole : 0;
    const double now = line.number("SL") / whole;
    if (now < 0) // what is taken back costs its price
        return;
    const Dataset others =
        before != 0 ? auditedCopies(line.text("LYLX"), line.text("LYID"), kind.code, line.integer("LYXH"))
                    : Dataset::ofTable(lines.table());
    for (const char* amount : {"JE", "HJ"})
        line.set(amount, snapped(before + now) > 1 ? RoundMoney(original.number(amount) * now)
                                                   : nextShare(original, amount, others, before, now, 2));
    line.set("SE", snapped(line.number("HJ") - line.number("JE")));
}

QString PurchaseDocument::priceQuantity(const Row& line) {
    const QString refusal = CalcPurchaseLineAmounts("SL", line, lineRules());
    const QString source = line.has("LYLX") ? line.text("LYLX") : QString();
    if (source.isEmpty() || isBill(source))
        return refusal;
    const Dataset original =
        keyedRows(*FormDM->MainConnection, source + "_MX", {{line.value("LYID"), line.value("LYXH")}});
    if (!original.isEmpty() && original.at(0).value("YPBM") == line.value("YPBM")) // it was corrected since
        takeShare(line, original.at(0));
    return refusal;
}

void PurchaseDocument::setQuantity(const Row& line, double quantity) {
    line.set("SL", quantity);
    CalcLinePackages("SL", line);
    quantityChanged(line);
    refuse(priceQuantity(line));
}

void PurchaseDocument::cellChanged(const Row& line, const QString& field) {
    GoodsDocument::cellChanged(line, field);
    static const QStringList amounts = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"};
    const bool isQuantity = field == "SL" || field == "JS" || field == "SS";
    if (field == "SCRQ" || field == "YXQZ")
        completeDates(line, field);
    if (isQuantity) {
        CalcLinePackages(field, line);
        quantityChanged(line);
    }
    if (!isQuantity && !amounts.contains(field))
        return;
    const LineRules rules = field == "ZK" ? lineRules(line.number("YJ")) : lineRules();
    const QString refusal = isQuantity ? priceQuantity(line) : CalcPurchaseLineAmounts(field, line, rules);
    recalculateTotals();
    refuse(refusal);
}

void PurchaseDocument::recalculateTotals() {
    for (int i = 0; i < lines.count() && lines.has("ZKJE"); ++i) {
        const Row line = lines.at(i);
        const double discount = RoundMoney(line.number("SL") * line.number("YJ")) - line.number("JE");
        line.set("ZKJE", discount > 0 ? QVariant(discount) : QVariant());
    }
    const QString refusal = sumLines();
    Document::fieldChanged("ZHJ");
    refuse(refusal);
}

// --- import

void PurchaseDocument::takeImported(const Row& line, const RowView& drug) {
    if (line.has("SCPH") && line.text("CB") != "A") // or each batch would keep a cost of its own
        line.set("SCPH", {});
    if (line.has("CKBM")) {
        const CodeName storehouse = places_.find(line.text("CKBM")).value_or(CodeName());
        line.set("CKBM", storehouse.code);
        line.set("CKMC", storehouse.name);
    }
    completeDates(line, line.isEmpty("YXQZ") ? "SCRQ" : "YXQZ");
    const bool hasPackages = line.number("JS") + line.number("SS") > 0;
    CalcLinePackages(line.number("SL") == 0 && hasPackages ? "SS" : "SL", line);
    quantityChanged(line);
    completeLine(line, {});
    priceImported(line, drug);
}

// A workbook without rates may still say how much tax the line bears. The usual rate counts as long as that
// agrees with it, but for rounding.
static double importedTaxRate(const RowView& line, double usual) {
    const double quantity = line.number("SL");
    int decimals = 2; // the price of a gram has more
    for (const char* price : {"DJ", "DJ_HS"})
        while (decimals < 4 && snapped(line.number(price) - RoundDecimals(decimals, line.number(price))) != 0)
            ++decimals;
    double tolerance = 0.01;
    const auto amountOf = [&](const char* amount, const char* price) {
        if (!line.isEmpty(amount) || line.isEmpty(price))
            return line.number(amount);
        tolerance += 0.5 * std::pow(10, -decimals) * std::abs(quantity);
        return quantity * line.number(price);
    };
    double net = amountOf("JE", "DJ"), gross = amountOf("HJ", "DJ_HS"), tax = line.number("SE");
    if (line.isEmpty("SE") && net != 0 && gross != 0)
        tax = gross - net;
    else if (line.isEmpty("SE"))
        return usual;
    else if (net == 0)
        net = gross - tax;
    if (net == 0 || tax / net < 0 || std::abs(net * usual / 100 - tax) <= tolerance)
        return usual;
    return std::round(100 * tax / net);
}

// All prices follow from the one that the workbook has, else from its total, else from the drug's. A price of
// 0 is one, too: suppliers give boxes away.
void PurchaseDocument::priceImported(const Row& line, const RowView& drug) {
    const double amount = line.number("JE"), tax = line.number("SE"), total = line.number("HJ");
    const bool hasAmount = !line.isEmpty("JE") || !line.isEmpty("HJ"), hasTax = !line.isEmpty("SE");
    QString known = lineRules().purchasePriceField;
    bool isPriced = false;
    for (const char* other : {"DJ", "DJ_HS", "JE", "HJ"}) {
        isPriced |= !line.isEmpty(other);
        if (line.number(known) == 0 && line.number(other) != 0)
            known = other;
    }
    if (known == "JE" && line.number("SL") != 0) {
        known = "DJ";
        line.set(known, amount / line.number("SL"));
    }
    if (!isPriced)
        line.set(known, expectedPrice(drug));
    line.set("ZK", discount());
    if (line.isEmpty("RT"))
        line.set("RT", importedTaxRate(line, taxRateOf(drug)));
    refuse(CalcPurchaseLineAmounts(known, line, isPriced ? lineRules() : lineRules(line.number(known))));
    const bool isPriceTimesQuantity = total == 0 && !hasTax && amount == line.number("JE");
    if (!hasAmount || isPriceTimesQuantity)
        return;
    // The invoice's own amounts stay, however they were rounded, and what it lacks follows from them.
    const double factor = 1 + line.number("RT") / 100;
    const double net = amount != 0 ? amount : hasTax ? total - tax : total / factor;
    const double gross = total != 0 ? total : hasTax ? amount + tax : amount * factor;
    line.set("JE", RoundMoney(net));
    line.set("HJ", RoundMoney(gross));
    line.set("SE", snapped(line.number("HJ") - line.number("JE")));
}
