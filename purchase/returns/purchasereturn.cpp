#include "purchase/returns/purchasereturn.h"

#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"

#include <QScopeGuard>

PurchaseReturn::PurchaseReturn()
    : PurchaseDocument({.code = "THD",
                        .lines = drugLines(),
                        .totals = tradeTotals(),
                        .hasVoucher = true,
                        .settledByOthers = true},
                       {.codes = "THD", .findings = "FH"}, "退货人"),
      PaymentLines(*this, {0, 1, 9}) {}

void PurchaseReturn::fillNewHeader(const Row&) {
    takeUsualInvoiceKind();
    takeUsualMethod();
    takeDefaultSupplier(false);
}

void PurchaseReturn::takePartner(const RowView& supplier) {
    head().set("SKQX", supplier.value("XYTS"));
    PurchaseDocument::takePartner(supplier);
}

void PurchaseReturn::recalculateTotals() {
    const QScopeGuard follow([this] { openAmountChanged(); }); // also after a total that got too large
    PurchaseDocument::recalculateTotals();
}

// --- lines

DrugSearch PurchaseReturn::drugSearch() const {
    return {.department = stockDepartment(), .offer = DrugSearch::InStockOrUnmanaged};
}

void PurchaseReturn::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    fillLine(drug, entry, {}, asker);
}

bool PurchaseReturn::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    const Dataset known = FormDM->MainConnection->select(
        "select YPBM, SCPH from JG_JGDTB where CODE = ? and ZT = 1 and SH = 'T' limit 1", {code}, "JG_JGDTB");
    const QString dataType = entry == DrugEntry::Typed ? "AllocateWareHouseOut" : "SalesWareHouseOut";
    const QString batch = known.isEmpty() ? askPlatform(code, dataType).value_or(BridgeBatch()).batch
                                          : known.at(0).text("SCPH");
    const Dataset found = known.isEmpty() ? findDrug(code, DrugSearch::SupervisionCode, asker)
                                          : findDrug(known.at(0).text("YPBM"), DrugSearch::Code, asker);
    if (found.isEmpty())
        return false;
    const Row line = fillLine(found.at(0), DrugEntry::SupervisionCode, batch, asker);
    AppendSupervisionCode(head(), line, codes, goods.codes, code, "2");
    return true;
}

Row PurchaseReturn::fillLine(const RowView& drug, DrugEntry entry, const QString& batch, Asker& asker) {
    const Row line = beginLine(drug, entry);
    Dataset batches = batchesFor(line, {.batch = batch});
    offerBatches(batches, asker);
    const RowView stock = batches.isEmpty() ? RowView() : batches.at(0);
    takeStock(line, stock);
    priceLine(line, expectedPrice(drug));
    if (line.number("DJ") == 0 && stock)
        setPrice(line, "DJ", stock.number("CBJJ"));
    recalculateTotals();
    return line;
}

// Without a stock row the line has no batch, and the drug's usual place.
void PurchaseReturn::takeStock(const Row& line, const RowView& stock) {
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "CKBM", "CKMC", "HWBH"})
        line.set(field, stock ? stock.value(field) : QVariant());
    places_.complete(line);
}

void PurchaseReturn::takeBatch(const Row& line, const QString& batch, const QString& storehouse) {
    const Dataset found = FormDM->MainConnection->select(
        "select * from KC_KCDTB where BMBM = ? and YPBM = ? and SCPH = ? "
        "order by case when CKBM = ? then 0 when KYSL > 0 then 1 else 2 end, CKBM limit 1",
        {stockDepartment(), line.text("YPBM"), batch, storehouse}, "KC_KCDTB");
    const RowView stock = found.isEmpty() ? RowView() : found.at(0);
    takeStock(line, stock);
    line.set("SCPH", batch);
    cellChanged(line, "SCPH");
    line.set("DJ", stock && stock.number("CBJJ") != 0 ? stock.number("CBJJ")
                                                      : GetDrugPrice("JJ", line.text("YPBM")));
    cellChanged(line, "DJ");
}

Document::Entry PurchaseReturn::enterCell(const Row& line, const QString& field, const QString& text,
                                          Asker& asker) {
    if (field == "SL" || field == "SCPH")
        requireDrug(line);
    if (field == "SL" && line.text("CB") == "A" && text.toDouble() > 0) {
        split(line, text.toDouble());
        return line.value("SL");
    }
    if (field == "SCPH" && line.text("CB") == "A")
        takeBatch(line, text);
    return PurchaseDocument::enterCell(line, field, text, asker);
}

void PurchaseReturn::split(const Row& line, double quantity) {
    const QString costField = rules_.purchasePriceField.section('_', 0, 0); // a cost has no tax in it
    spreadOverBatches(line, quantity, batchesFor(line, {}), line.text("SCPH"),
                      [&](const Row& part, const BatchShare& share) {
                          takeStock(part, share.batch);
                          setQuantity(part, share.quantity);
                          part.set(costField, share.batch ? share.batch.number("CBJJ")
                                                          : GetDrugPrice("JJ", part.text("YPBM")));
                          refuse(CalcPurchaseLineAmounts(costField, part, rules_));
                      });
}

QList<CopySource> PurchaseReturn::sources() const {
    return {{.kind = "RKD",
             .caption = "采购入库单",
             .fields = {"SCPH", "SCRQ", "YXQZ", "JS", "SS", "JE", "SE", "HJ", "JG"}}};
}

void PurchaseReturn::lineCopied(const Row& line, const RowView& sourceLine, const RowView&) {
    if (const auto storehouse = places_.find(sourceLine.text("CKBM")); storehouse && !places_.hasStorehouse())
        places_.put(line, *storehouse);
    places_.complete(line);
}

// --- checks and posting

void PurchaseReturn::checkHeader() {
    head().set("SKQZ", head().date("RQ").addDays(head().integer("SKQX")));
    PurchaseDocument::checkHeader();
}

void PurchaseReturn::checkLine(const RowView& line, SaveMode mode) {
    PurchaseDocument::checkLine(line, mode);
    const bool inStock = line.text("CB") != "N";
    if (line.integer("YXQX") > 0 && line.isEmpty("YXQZ") && !(line.text("CB") == "A" && line.isEmpty("SCPH")))
        throw missingInLine(line, "YXQZ", "有效期至");
    if (line.flag("JG") && line.isEmpty("UID") && FormDM->SupervisionCodeRequired)
        throw missingInLine(line, "SL", "电子监管码");
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw missingInLine(line, "SCPH", "生产批号");
    if (inStock && line.number("SL") == 0)
        throw missingInLine(line, "SL", "数量");
    if (inStock && line.isEmpty("CKBM"))
        throw missingInLine(line, "CKBM", "仓库");
}

QList<StockMove> PurchaseReturn::stockMoves(const RowView& line) const {
    StockMove move{stockDepartment(), line.text("CKBM"), line.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    move.onHand = move.available = -line.number("SL");
    move.value = -line.number("JE");
    for (const char* field : {"SCRQ", "YXQX", "YXQZ"})
        move.copied.emplaceBack(field, line.value(field));
    return {move};
}

void PurchaseReturn::book(const Booking& booking) {
    GoodsDocument::book(booking);
    if (const double open = head().number("WJS"); open != 0)
        bookBalances(booking, head(), {{"YINSYE", open}}, "供货商");
}
