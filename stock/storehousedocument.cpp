/*
 * Ties a goods document's header to a storehouse and its lines to the batches there. A change of
 * department settles the storehouse, a change of storehouse renews the lines, and a line whose
 * batch no longer serves gets another proposed. Batches enter a line through takeBatch, which also
 * brings the cost; cellChanged then derives amount and totals. For derived documents, moveOf and
 * detailsOf prepare stock movements, and leaveOutLines works out what the lines leave of the
 * stock.
 */
#include "stock/storehousedocument.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rounding.h"
#include "documents/goods/batches.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/prices.h"

static QString nameField(const QString& codeField) {
    // "CKBM" gives "CKMC".
    return codeField.chopped(2) + "MC";
}

// A department field "BMBM" gives the storehouse field "CKBM", and a prefix before it is kept.
// goods is copied to the base and not moved, as it is read again afterwards.
StorehouseDocument::StorehouseDocument(Kind kind, Goods goods)
    : GoodsDocument(std::move(kind), goods), storehouseField_(goods.department.chopped(4) + "CKBM") {}

void StorehouseDocument::departmentChanged() {
    GoodsDocument::departmentChanged();
    fitStorehouse(storehouseField_, stockDepartment());
}

void StorehouseDocument::fitStorehouse(const QString& field, const QString& department) {
    // A single storehouse needs no choice by the user. With several, nameStorehouse keeps the
    // present one if the department has it and clears it otherwise.
    if (const Dataset storehouses = LoadStorehouseList(department); storehouses.count() == 1)
        head().set(field, storehouses.at(0).text("BM"));
    nameStorehouse(field, department);
}

void StorehouseDocument::nameStorehouse(const QString& field, const QString& department) {
    const Dataset storehouses = LoadStorehouseList(department);
    const RowView found = storehouses.find({{"BM", head().text(field)}});
    // A code that isn't on the department's list is cleared together with its name, so the two
    // can't disagree.
    head().set(field, found ? found.text("BM") : QString());
    head().set(nameField(field), found ? found.text("MC") : QString());
}

void StorehouseDocument::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field != storehouseField_)
        return;
    // Naming comes first because it may empty the storehouse, and then renewLines leaves the lines
    // alone.
    nameStorehouse(field, stockDepartment());
    renewLines();
}

// Until a storehouse is chosen, the lines wait as they are. A batch that lies only in another one serves
// nothing here, nor one that was booked there and of which there is less.
void StorehouseDocument::renewLines() {
    if (storehouse().isEmpty())
        return;
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        if (!keepsBatch(line) || meansBatch(line))
            continue;
        const Dataset there =
            availableBatches(*FormDM->MainConnection, stockDepartment(), storehouse(), line.text("YPBM"));
        const RowView same = there.find({{"SCPH", line.value("SCPH")}});
        // Stays 0 for a line that wasn't booked, so a KYSL of 0 is enough there. Booked lines of 5
        // and 3 want 8, and a KYSL of 6 doesn't serve them.
        double wanted = 0; // by all lines
        for (int j = 0; j < lines.count() && wasBooked(line); ++j)
            if (const RowView other = lines.at(j);
                other.text("YPBM") == line.text("YPBM") && other.text("SCPH") == line.text("SCPH"))
                wanted += other.number("SL");
        const bool serves = same && same.number("KYSL") >= wanted;
        // Where the drug has no batch here at all, there is nothing to propose and the line stays.
        if (!there.isEmpty() && !serves)
            proposeBatch(line);
    }
    GoodsDocument::renewLines();
}

bool StorehouseDocument::meansBatch(const RowView& line) const {
    return line.has("UID") && !line.isEmpty("UID");
}

void StorehouseDocument::requireHeaderForDrugs() const {
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "CKBM", "仓库");
}

DrugSearch StorehouseDocument::drugsAtHand(DrugSearch::Offer offer) const {
    return {.department = stockDepartment(), .storehouse = storehouse(), .offer = offer, .disabled = true};
}

void StorehouseDocument::leaveOutLines(Dataset& stock) const {
    const auto batchOf = [](const RowView& row) { return keyText({row.value("YPBM"), row.value("SCPH")}); };
    QHash<QString, double> onLines;
    // A negative quantity counts as 0, or it would raise what is left: KYSL 10 with lines of 4 and
    // -2 becomes 6. The result can fall below 0, so callers must test for more than 0.
    for (int i = 0; i < lines.count(); ++i)
        onLines[batchOf(lines.at(i))] += std::max(0.0, lines.at(i).number("SL"));
    for (int i = 0; i < stock.count(); ++i)
        stock.at(i).set("KYSL", stock.at(i).number("KYSL") - onLines.value(batchOf(stock.at(i))));
}

bool StorehouseDocument::guessesCost() const {
    return FormDM->AllowNegativeStock;
}

void StorehouseDocument::takeBatch(const Row& line, const RowView& stock) {
    setBatch(line, stock, {"SCPH", "SCRQ", "YXQZ"});
    // A stock row without a shelf leaves the one on the line.
    if (line.has("HWBH") && stock && !stock.isEmpty("HWBH"))
        line.set("HWBH", stock.value("HWBH"));
    takeCost(line, costOf(stock, line.text("YPBM"), guessesCost()));
}

Document::Entry StorehouseDocument::enterBatch(const Row& line, const QString& text) {
    requireDrug(line);
    if (line.text("CB") != "A")
        return {};
    const Dataset found = keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                                    {{stockDepartment(), storehouse(), line.text("YPBM"), text}});
    const RowView stock = found.isEmpty() ? RowView() : found.at(0);
    takeBatch(line, stock);
    // Has to follow takeBatch, which deals with SCPH too: a batch not found in this storehouse
    // keeps the number typed.
    if (!stock)
        line.set("SCPH", text);
    keepBatch(line);
    cellChanged(line, "DJ");
    return line.value("SCPH");
}

QString StorehouseDocument::calculateAmount(const Row& line) {
    const double amount = RoundMoney(line.number("SL") * line.number("DJ"));
    const QString refusal = rangeRefusal("金额", amount);
    // An amount out of range is stored as 0, and the refusal goes back to the caller, who decides
    // when to raise it.
    line.set("JE", refusal.isEmpty() ? amount : 0);
    return refusal;
}

void StorehouseDocument::cellChanged(const Row& line, const QString& field) {
    GoodsDocument::cellChanged(line, field);
    if (field == "SCRQ" || field == "YXQZ") {
        completeDates(line, field);
    } else if (field == "SL" || field == "DJ" || field == "JE") {
        // A typed JE stands until SL or DJ changes. The totals are made before refuse, so they
        // match the lines even when the entry is refused.
        const QString refusal = field == "JE" ? QString() : calculateAmount(line);
        recalculateTotals();
        refuse(refusal);
    }
}

StockMove StorehouseDocument::moveOf(const RowView& row, int sign, const char* value) const {
    StockMove move{stockDepartment(), storehouse(), head().text(nameField(storehouseField_)),
                   row.text("YPBM"), row.text("SCPH")};
    // sign gives the direction: SL 4 with a sign of -1 moves both quantities by -4.
    move.onHand = move.available = sign * row.number("SL");
    move.value = sign * row.number(value);
    return move;
}

QList<std::pair<QString, QVariant>> StorehouseDocument::detailsOf(const RowView& row) {
    QList<std::pair<QString, QVariant>> details;
    // Columns the row lacks are left out, not passed on as empty values.
    for (const char* field : {"SCRQ", "YXQX", "YXQZ", "HWBH"})
        if (row.has(field))
            details.emplaceBack(field, row.value(field));
    return details;
}
