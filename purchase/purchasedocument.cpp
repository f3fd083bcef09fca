#include "purchase/purchasedocument.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"

QList<Document::Total> purchaseTotals() {
    QList<Document::Total> totals = tradeTotals();
    totals.removeIf([](const Document::Total& total) { return QLatin1String(total.header) == "ZZK"; });
    return totals;
}

double expectedPrice(const RowView& drug) {
    return drug.number("GZJ") != 0 ? drug.number("GZJ") : drug.number("JJ");
}

static double taxRateOf(const RowView& drug) {
    return drug.number("RT") == 0 && FormDM->DefaultTaxRate > 0 ? FormDM->DefaultTaxRate : drug.number("RT");
}

PurchaseDocument::PurchaseDocument(Kind kind, Goods goods, const QString& handlerCaption)
    : GoodsDocument(std::move(kind), std::move(goods)), rules_{.quantityDecimals = FormDM->QtyDecimals,
                                                               .priceDecimals = FormDM->PriceDecimals,
                                                               .purchasePriceField =
                                                                   FormDM->PurchasePriceField},
      handlerCaption_(handlerCaption) {}

// --- header

void PurchaseDocument::opened() {
    GoodsDocument::opened();
    readSupplierScope();
}

void PurchaseDocument::readSupplierScope() {
    supplierScope_ =
        FormDM->MainConnection->value("select JYFW from BM_WLDW where BM = ?", {head().text("DWBM")})
            .toString();
}

void PurchaseDocument::takeDefaultSupplier(bool orFirst) {
    if (FormDM->DefaultSupplierCode.isEmpty())
        return;
    Dataset found = FindPartners(FormDM->DefaultSupplierCode, {.exact = true});
    if (found.isEmpty() && orFirst)
        found = FirstSupplier();
    if (!found.isEmpty() && supplierRefusal(found.at(0).text("BM")).isEmpty())
        takePartner(found.at(0));
}

QString PurchaseDocument::supplierRefusal(const QString& code) const {
    return CheckSupplierGsp(code, true);
}

bool PurchaseDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed});
    if (found.isEmpty())
        throw Failure("无符合条件的供货商！");
    const RowView supplier = found.count() == 1 ? found.at(0) : asker.pickPartner(found);
    if (!supplier)
        return false;
    refuse(supplierRefusal(supplier.text("BM")));
    takePartner(supplier);
    return true;
}

void PurchaseDocument::takePartner(const RowView& supplier) {
    GoodsDocument::takePartner(supplier);
    readSupplierScope();
    if (!lastSupplierPrices)
        return;
    for (int i = 0; i < lines.count(); ++i)
        if (!lines.at(i).isEmpty("YPBM"))
            priceLine(lines.at(i), GetDrugPrice("JJ", lines.at(i).text("YPBM")));
    recalculateTotals();
}

void PurchaseDocument::nameSupplier(const RowView& supplier) {
    head().copyFrom(supplier, {"DWBM", "DWMC"});
    readSupplierScope();
}

double PurchaseDocument::discount() const {
    return header.has("ZDZK") ? head().number("ZDZK") : 100;
}

void PurchaseDocument::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field == "ZDZK")
        discountChanged();
}

void PurchaseDocument::discountChanged() {
    for (int i = 0; i < lines.count(); ++i) {
        lines.at(i).set("ZK", head().number("ZDZK"));
        refuse(CalcLineFromTrackedPrice("ZK", lines.at(i), rules_));
    }
    recalculateTotals();
}

void PurchaseDocument::checkHeader() {
    requireFilled(head(), "DWBM", "供货商");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", handlerCaption_);
    if (header.has("JSFSBM"))
        requireFilled(head(), "JSFSBM", "结算方式");
}

// --- lines

void PurchaseDocument::recalculateTotals() {
    for (int i = 0; i < lines.count() && lines.has("ZKJE"); ++i) {
        const Row line = lines.at(i);
        const double saved = RoundMoney(line.number("SL") * line.number("YJ")) - line.number("JE");
        line.set("ZKJE", saved > 0 ? QVariant(saved) : QVariant());
    }
    GoodsDocument::recalculateTotals();
}

void PurchaseDocument::requireHeaderForDrugs() const {
    requireFilled(head(), "DWBM", "供货商");
    requireFilled(head(), "BMBM", "部门");
}

bool PurchaseDocument::admits(const RowView& drug, Asker&) {
    const QString scope = drug.text("JYFL");
    if (!scope.isEmpty() && !FormDM->CompanyScope.isEmpty() && !FormDM->CompanyScope.contains(scope))
        throw Failure("该药品不属于本企业的经营范围！");
    if (!scope.isEmpty() && !supplierScope_.isEmpty() && !supplierScope_.contains(scope))
        throw Failure("该药品不属于当前供货商的经营范围！");
    const QDate approvedUntil = QDate::fromString(drug.text("PWXQ"), "yyyy-M-d");
    if (approvedUntil.isValid() && approvedUntil < FormDM->BusinessDate)
        throw Failure("该药品批准文件的效期已过！");
    refuse(CheckDrugGsp(drug.text("BM"), drug.flag("SY_FLAG")));
    return true;
}

void PurchaseDocument::describe(const Row& line, const RowView& drug) const {
    GoodsDocument::describe(line, drug);
    if (line.has("LSJ"))
        line.copyFrom(drug, sellingPrices);
}

Row PurchaseDocument::beginLine(const RowView& drug, DrugEntry entry) {
    const Row line = lineFor(entry);
    describe(line, drug);
    line.set("RT", taxRateOf(drug));
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "YJ", "YJ_HS", "CKBM", "CKMC", "HWBH", "YDSL", "KCSL"})
        if (line.has(field))
            line.set(field, QVariant());
    line.set("SL", 1);
    line.set("JS", 0);
    line.set("SS", 1);
    quantityChanged(line);
    return line;
}

void PurchaseDocument::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = beginLine(drug, entry);
    if (line.has("CKBM"))
        places_.complete(line);
    priceLine(line, expectedPrice(drug));
    recalculateTotals();
}

void PurchaseDocument::setQuantity(const Row& line, double quantity) {
    line.set("SL", quantity);
    CalcLinePackages("SL", line);
    quantityChanged(line);
    refuse(CalcPurchaseLineAmounts("SL", line, rules_));
}

// What the supplier charged last, when the user wants that, else the drug's standard price.
void PurchaseDocument::priceLine(const Row& line, double standardPrice) {
    if (lastSupplierPrices && LastPurchasePrice(head(), line) > 0)
        refuse(CalcPurchaseLineAmounts("SL", line, rules_));
    else
        setPrice(line, rules_.purchasePriceField, standardPrice);
}

void PurchaseDocument::setPrice(const Row& line, const QString& field, double price) {
    line.set("ZK", discount());
    line.set(field, price);
    refuse(CalcPurchaseLineAmounts(field, line, rules_));
}

Document::Entry PurchaseDocument::enterCell(const Row& line, const QString& field, const QString& text,
                                            Asker& asker) {
    if (field == "SCPH")
        return line.text("CB") == "A" ? Entry(text) : Entry();
    return GoodsDocument::enterCell(line, field, text, asker);
}

void PurchaseDocument::cellChanged(const Row& line, const QString& field) {
    static const QStringList amounts = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"};
    const bool isQuantity = field == "SL" || field == "JS" || field == "SS";
    if (field == "SCRQ" || field == "YXQZ") {
        CompleteExpiryDates(line, field);
    } else if (field == "SCPH") {
        // Packs are often scanned before the batch is typed, and found again by it when they are sold.
        for (int i = 0; i < codes.count(); ++i)
            if (!line.isEmpty("UID") && codes.at(i).text("UID") == line.text("UID"))
                codes.at(i).set("SCPH", line.text("SCPH"));
    } else if (isQuantity || amounts.contains(field)) {
        if (isQuantity) {
            CalcLinePackages(field, line);
            quantityChanged(line);
        }
        const QString refusal = CalcPurchaseLineAmounts(isQuantity ? "SL" : field, line, rules_);
        recalculateTotals();
        refuse(refusal);
    }
}

void PurchaseDocument::takeImported(const Row& line, const RowView& drug) {
    if (line.has("CKBM")) {
        const CodeName storehouse = places_.find(line.text("CKBM")).value_or(CodeName());
        line.set("CKBM", storehouse.code);
        line.set("CKMC", storehouse.name);
        places_.complete(line);
    }
    const bool hasPackages = line.number("JS") + line.number("SS") > 0;
    if (line.number("SL") > 0 && !hasPackages)
        CalcLinePackages("SL", line);
    else if (line.number("SL") == 0 && hasPackages)
        CalcLinePackages("SS", line);
    quantityChanged(line);
    priceImported(line, drug);
}

// All prices follow from the one that the workbook has, or from the drug's.
void PurchaseDocument::priceImported(const Row& line, const RowView& drug) {
    const double amount = line.number("JE"), tax = line.number("SE"), total = line.number("HJ");
    QString known = rules_.purchasePriceField;
    for (const char* other : {"DJ", "DJ_HS"})
        if (line.number(known) == 0 && line.number(other) != 0)
            known = other;
    const bool onlyTotal = line.number(known) == 0 && amount == 0 && total != 0;
    if (onlyTotal)
        known = "HJ";
    else if (line.number(known) == 0)
        line.set(known, expectedPrice(drug));
    line.set("ZK", discount());
    if (line.number("RT") == 0)
        line.set("RT", FormDM->DefaultTaxRate);
    refuse(CalcPurchaseLineAmounts(known, line, rules_));
    if (amount == 0)
        return;
    // The invoice's own amounts stay, however they were rounded.
    line.set("JE", amount);
    line.set("SE", tax != 0 ? tax : total != 0 ? total - amount : line.number("SE"));
    line.set("HJ", total != 0 ? total : RoundMoney(amount + line.number("SE")));
}

// --- copies

void PurchaseDocument::addLines(const std::function<void()>& add) {
    const Dataset headerBefore = header, linesBefore = lines, codesBefore = codes;
    try {
        add();
        recalculateTotals();
    } catch (const Failure&) {
        header = headerBefore;
        lines = linesBefore;
        codes = codesBefore;
        readSupplierScope();
        recalculateTotals();
        throw;
    }
    if (!lines.isEmpty())
        lines.setCurrent(lines.at(0));
}

void PurchaseDocument::copy(const CopySource& source, const QString& number) {
    Database& database = *FormDM->MainConnection;
    const Dataset found = keyedRows(database, source.kind + "_ZB", {{number}});
    if (found.isEmpty() || !found.at(0).flag("SH"))
        throw Failure("该单还没有审核通过！");
    if (source.summed)
        return addNeeded(database.select("select M.YPBM, sum(M.SL) as SL from " + source.kind +
                                             "_MX M join BM_YP Y on Y.BM = M.YPBM where M.ID = ? "
                                             "group by Y.LB, M.YPBM order by Y.LB, M.YPBM",
                                         {number}, "DHD_MX"));
    Dataset from;
    from.open(database, source.kind + "_MX", "ID = ?", {number}, "XH");
    const Dataset drugs = drugsOf(from);
    addLines([&] {
        if (source.takesSupplier)
            nameSupplier(found.at(0));
        for (int i = 0; i < from.count(); ++i)
            if (const RowView drug = drugs.find({{"BM", from.at(i).text("YPBM")}}))
                copyLine(source, found.at(0), from.at(i), drug);
    });
    copied(source, number);
}

void PurchaseDocument::copyLine(const CopySource& source, const RowView& header, const RowView& from,
                                const RowView& drug) {
    static const QStringList always = {"YPTM", "YPMC", "YPGG",  "JXMC", "CDMC", "SCCJ",
                                       "PZWH", "YXQX", "JLDW",  "MJSL", "CB",   "RT",
                                       "YJ",   "ZK",   "YJ_HS", "DJ",   "DJ_HS"};
    const Row line = beginLine(drug, DrugEntry::Scanned);
    line.copyFrom(from, always);
    setQuantity(line, from.number(source.quantity));
    for (const QString& field : source.fields)
        if (!sellingPrices.contains(field) || from.number(field) != 0) // else the drug's own stays
            line.set(field, from.value(field));
    lineCopied(line, from, header);
}

void PurchaseDocument::addNeeded(const Dataset& needed) {
    const Dataset drugs = drugsOf(needed);
    QHash<QString, RowView> byCode;
    for (int i = 0; i < drugs.count(); ++i)
        byCode.insert(keyText({drugs.at(i).text("BM")}), drugs.at(i));
    addLines([&] {
        for (int i = 0; i < needed.count(); ++i) {
            const RowView drug = byCode.value(keyText({needed.at(i).text("YPBM")}));
            if (!drug)
                continue;
            const Row line = beginLine(drug, DrugEntry::Scanned);
            setPrice(line, rules_.purchasePriceField, expectedPrice(drug));
            setQuantity(line, needed.at(i).number("SL"));
        }
    });
}
