#include "purchase/goodsreceipt.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/search.h"

namespace {

const QStringList sellingPrices = {"PFJ", "LSJ", "HYJ"};

// What the drug cost last, or should cost.
double expectedPrice(const RowView& drug) {
    return drug.number("GZJ") != 0 ? drug.number("GZJ") : drug.number("JJ");
}

} // namespace

GoodsReceipt::GoodsReceipt()
    : GoodsDocument({.code = "RKD",
                     .lines = drugLines(),
                     .totals = tradeTotals(),
                     .hasVoucher = true,
                     .settledByOthers = true},
                    {.codes = "RKD", .offersNewDrugs = true}),
      PaymentLines(*this, {0, 1, 9}), rules_{.quantityDecimals = FormDM->QtyDecimals,
                                             .priceDecimals = FormDM->PriceDecimals,
                                             .purchasePriceField = FormDM->PurchasePriceField} {}

// --- header

void GoodsReceipt::fillNewHeader(const Row& header) {
    header.set("ZDZK", 100);
    takeUsualInvoiceKind();
    takeUsualMethod();
    if (FormDM->DefaultSupplierCode.isEmpty())
        return;
    Dataset found = FindPartners(FormDM->DefaultSupplierCode, {.exact = true});
    if (found.isEmpty())
        found = FirstSupplier();
    if (!found.isEmpty() && CheckSupplierGsp(found.at(0).text("BM"), true).isEmpty())
        takePartner(found.at(0));
}

void GoodsReceipt::opened() {
    GoodsDocument::opened();
    sellingPricesEdited_ = false;
    supplierScope_ =
        FormDM->MainConnection->value("select JYFW from BM_WLDW where BM = ?", {head().text("DWBM")})
            .toString();
}

bool GoodsReceipt::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed});
    if (found.isEmpty())
        throw Failure("无符合条件的供货商！");
    const RowView supplier = found.count() == 1 ? found.at(0) : asker.pickPartner(found);
    if (!supplier)
        return false;
    refuse(CheckSupplierGsp(supplier.text("BM"), true));
    takePartner(supplier);
    return true;
}

void GoodsReceipt::takePartner(const RowView& supplier) {
    GoodsDocument::takePartner(supplier);
    supplierScope_ = supplier.text("JYFW");
    head().set("FKQX", 30);
    if (!lastSupplierPrices)
        return;
    for (int i = 0; i < lines.count(); ++i)
        if (!lines.at(i).isEmpty("YPBM"))
            priceLine(lines.at(i), GetDrugPrice("JJ", lines.at(i).text("YPBM")));
    recalculateTotals();
}

void GoodsReceipt::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field == "ZDZK")
        discountChanged();
}

void GoodsReceipt::discountChanged() {
    for (int i = 0; i < lines.count(); ++i) {
        lines.at(i).set("ZK", head().number("ZDZK"));
        refuse(CalcLineFromTrackedPrice("ZK", lines.at(i), rules_));
    }
    recalculateTotals();
}

// --- lines

void GoodsReceipt::recalculateTotals() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const double discount = RoundMoney(line.number("SL") * line.number("YJ")) - line.number("JE");
        line.set("ZKJE", discount > 0 ? QVariant(discount) : QVariant());
    }
    const QString refusal = sumLines();
    openAmountChanged();
    refuse(refusal);
}

void GoodsReceipt::requireHeaderForDrugs() const {
    if (FormDM->GspCheck)
        throw Failure(
            "根据GSP要求，必须先验收才能入库！\n正确的操作方法是：点击[参考]，选择相应的[采购验收单]。");
    requireFilled(head(), "DWBM", "供货商");
    requireFilled(head(), "BMBM", "部门");
}

void GoodsReceipt::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    line.set("RT", drug.number("RT") == 0 && FormDM->DefaultTaxRate > 0 ? FormDM->DefaultTaxRate
                                                                        : drug.number("RT"));
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "YJ", "YJ_HS", "CKBM", "CKMC", "HWBH"})
        line.set(field, QVariant());
    line.set("SL", 1);
    line.set("JS", 0);
    line.set("SS", 1);
    places_.complete(line);
    priceLine(line, expectedPrice(drug));
    recalculateTotals();
}

bool GoodsReceipt::admits(const RowView& drug, Asker&) {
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

// With its selling prices: an empty one would become the drug's with the audit.
void GoodsReceipt::describe(const Row& line, const RowView& drug) const {
    GoodsDocument::describe(line, drug);
    line.set("YXFL", drug.value("YXFL"));
    const Dataset own =
        pricesByDepartment
            ? FormDM->MainConnection->select("select PFJ, LSJ, HYJ from YP_Price where BMBM = ? and YPBM = ?",
                                             {stockDepartment(), drug.text("BM")})
            : Dataset();
    line.copyFrom(own.isEmpty() ? drug : own.at(0), sellingPrices);
}

// What the supplier charged last, when the user wants that, else the drug's standard price at the document's
// discount.
void GoodsReceipt::priceLine(const Row& line, double standardPrice) {
    if (lastSupplierPrices && LastPurchasePrice(head(), line) > 0) {
        refuse(CalcPurchaseLineAmounts("SL", line, rules_));
        return;
    }
    line.set("ZK", head().number("ZDZK"));
    line.set(rules_.purchasePriceField, standardPrice);
    refuse(CalcLineFromTrackedPrice("JJ", line, rules_));
}

Document::Entry GoodsReceipt::enterCell(const Row& line, const QString& field, const QString& text,
                                        Asker& asker) {
    if (field == "SCPH")
        return line.text("CB") == "A" ? Entry(text) : Entry();
    if (field == "YXFL") {
        requireDrug(line);
        // The category belongs to the drug; the line only shows it.
        FormDM->MainConnection->execute("update BM_YP set YXFL = ? where BM = ?", {text, line.text("YPBM")});
    }
    return GoodsDocument::enterCell(line, field, text, asker);
}

void GoodsReceipt::cellChanged(const Row& line, const QString& field) {
    static const QStringList amounts = {"SL", "YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"};
    if (field == "SCPH") {
        line.set("HWBH",
                 DefaultShelf(stockDepartment(), line.text("CKBM"), line.text("YPBM"), line.text("SCPH")));
        // Packs are often scanned before the batch is typed, and found again by it when they are sold.
        for (int i = 0; i < codes.count(); ++i)
            if (!line.isEmpty("UID") && codes.at(i).text("UID") == line.text("UID"))
                codes.at(i).set("SCPH", line.text("SCPH"));
    } else if (field == "SCRQ" || field == "YXQZ") {
        CompleteExpiryDates(line, field);
    } else if (sellingPrices.contains(field)) {
        sellingPricesEdited_ = true;
    } else if (field == "JS" || field == "SS") {
        CalcLinePackages(field, line);
        refuse(CalcPurchaseLineAmounts("SL", line, rules_));
        recalculateTotals();
    } else if (amounts.contains(field)) {
        const QString refusal = CalcPurchaseLineAmounts(field, line, rules_);
        if (field == "SL")
            CalcLinePackages("SL", line);
        recalculateTotals();
        refuse(refusal);
    }
}

void GoodsReceipt::takeImported(const Row& line, const RowView& drug) {
    const CodeName storehouse = places_.find(line.text("CKBM")).value_or(CodeName());
    line.set("CKBM", storehouse.code);
    line.set("CKMC", storehouse.name);
    places_.complete(line);
    const bool hasPackages = line.number("JS") + line.number("SS") > 0;
    if (line.number("SL") > 0 && !hasPackages)
        CalcLinePackages("SL", line);
    else if (line.number("SL") == 0 && hasPackages)
        CalcLinePackages("SS", line);
    priceImported(line, drug);
}

// All prices follow from the one that the workbook has, or from the drug's.
void GoodsReceipt::priceImported(const Row& line, const RowView& drug) {
    const double amount = line.number("JE"), tax = line.number("SE"), total = line.number("HJ");
    QString known = rules_.purchasePriceField;
    for (const char* other : {"DJ", "DJ_HS"})
        if (line.number(known) == 0 && line.number(other) != 0)
            known = other;
    if (line.number(known) == 0)
        line.set(known, expectedPrice(drug));
    line.set("ZK", head().number("ZDZK"));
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

// --- checks

void GoodsReceipt::checkHeader() {
    const Row header = head();
    header.set("FKQZ", header.date("RQ").addDays(header.integer("FKQX")));
    requireFilled(header, "DWBM", "供货商");
    requireFilled(header, "BMBM", "部门");
    requireFilled(header, "JBRBM", "入库人");
    requireFilled(header, "JSFSBM", "结算方式");
}

void GoodsReceipt::checkLine(const RowView& line, SaveMode mode) {
    const bool inStock = line.text("CB") != "N";
    const bool dated = line.integer("YXQX") > 0 && mode == SaveMode::BeforeAudit;
    // Of several faults the last one is reported.
    if (dated && line.isEmpty("YXQZ"))
        throw missingInLine(line, "YXQZ", "有效期至");
    if (dated && line.date("YXQZ") < FormDM->BusinessDate)
        throw CheckFailure("当前行的药品已过期！！", "YXQZ", lines.positionOf(line));
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw missingInLine(line, "SCPH", "生产批号");
    if (line.flag("JG") && line.isEmpty("UID") && FormDM->SupervisionCodeRequired)
        throw missingInLine(line, "SL", "电子监管码");
    if (inStock && line.number("SL") == 0)
        throw missingInLine(line, "SL", "数量");
    if (inStock && line.isEmpty("CKBM"))
        throw missingInLine(line, "CKBM", "仓库");
}

// --- posting

QList<StockMove> GoodsReceipt::stockMoves(const RowView& line) const {
    const RowView header = head();
    StockMove move{stockDepartment(), line.text("CKBM"), line.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    move.onHand = move.available = line.number("SL");
    move.value = line.number("JE");
    move.copied = {
        {"DWBM", header.value("DWBM")}, {"DWMC", header.value("DWMC")}, {"RKRQ", header.value("RQ")}};
    for (const char* field : {"SCRQ", "YXQX", "YXQZ", "HWBH", "BZ"})
        move.copied.emplaceBack(field, line.value(field));
    return {move};
}

void GoodsReceipt::book(const Booking& booking) {
    if (booking.isAudit() && !booking.isReceived) // an unaudit leaves the prices as they were learnt
        learnPrices(booking);
    GoodsDocument::book(booking);
    deliverOrder(booking);
    if (const double open = head().number("WJS"); open != 0)
        bookBalances(booking, head(), {{"YINFYE", open}}, "供货商");
}

void GoodsReceipt::learnPrices(const Booking& booking) const {
    Transaction& transaction = booking.transaction;
    const bool departmentPrices = sellingPricesEdited_ && pricesByDepartment && !FormDM->JG_AUTO;
    QList<QVariantList> drugKeys, priceKeys;
    for (int i = 0; i < lines.count(); ++i) {
        drugKeys << QVariantList{lines.at(i).text("YPBM")};
        priceKeys << QVariantList{stockDepartment(), lines.at(i).text("YPBM")};
    }
    Dataset drugs = lockedRows(transaction, "BM_YP", drugKeys);
    Dataset prices;
    if (departmentPrices)
        prices = lockedRows(transaction, "YP_Price", priceKeys, [&](const Row& row) {
            row.set("BMMC",
                    booking.database().value("select MC from BM_BM where BM = ?", {stockDepartment()}));
        });
    // From the last line to the first, so that the first one's prices stay.
    for (int i = lines.count() - 1; i >= 0; --i) {
        const RowView line = lines.at(i);
        const Row drug = drugs.find({{"BM", line.text("YPBM")}});
        if (!drug)
            continue;
        updateDrug(drug, line);
        if (departmentPrices)
            prices.find({{"YPBM", line.text("YPBM")}}).copyFrom(line, sellingPrices);
        else if (sellingPricesEdited_ && !FormDM->JG_AUTO)
            drug.copyFrom(line, sellingPrices);
    }
    drugs.apply(transaction);
    if (departmentPrices)
        prices.apply(transaction);
}

void GoodsReceipt::updateDrug(const Row& drug, const RowView& line) const {
    const QDate produced = line.date("SCRQ"), expires = line.date("YXQZ");
    if (drug.text("CB_FLAG") == "A" && drug.integer("YXQX") > 0 && produced.isValid() && expires > produced)
        drug.set("YXQX", produced.daysTo(expires));
    drug.set("GHSBM", head().text("DWBM"));
    drug.set("GHSMC", head().text("DWMC"));
    const double price = line.number(rules_.purchasePriceField);
    if (price <= 0) // a gift teaches no price
        return;
    drug.set("GZJ", price);
    drug.set("JJ", line.number("DJ"));
    if (!FormDM->JG_AUTO)
        return;
    static const QList<std::pair<QString, QString>> markups = {
        {"FD_PFJ", "PFJ"}, {"FD_LSJ", "LSJ"}, {"FD_HYJ", "HYJ"}, {"FD1", "P1"},
        {"FD2", "P2"},     {"FD3", "P3"},     {"FD4", "P4"},     {"FD5", "P5"}};
    for (const auto& [markup, selling] : markups)
        if (drug.number(markup) != 0)
            drug.set(selling, RoundDecimals(FormDM->PriceDecimals, price * (1 + drug.number(markup) / 100)));
}

void GoodsReceipt::deliverOrder(const Booking& booking) const {
    const QString order = head().text("ID_DHD");
    if (order.isEmpty())
        return;
    Dataset ordered = lockedLines(booking.transaction, "DHD_MX", order);
    for (int i = lines.count() - 1; i >= 0; --i) {
        const Row line = ordered.find({{"YPBM", lines.at(i).text("YPBM")}});
        if (!line || lines.at(i).text("CB") == "N")
            continue;
        const double quantity = booking.sign() * lines.at(i).number("SL");
        line.set("YDSL", line.number("YDSL") + quantity);
        line.set("WDSL", line.number("WDSL") - quantity);
    }
    ordered.apply(booking.transaction);
}
