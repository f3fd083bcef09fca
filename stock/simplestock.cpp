/*
 * Carries the rules of loss, overage and loan documents, which differ by the SimpleStockKind they
 * refer to. A drug or pack code enters through placeDrug, which fills batch, shelf, quantity 1 and
 * cost; later edits go through enterCell, and cellChanged brings amounts and totals up to date.
 * Goods that leave have their quantity spread over batches. When the department or storehouse
 * changes, loss lines may be dropped and overage lines get a new shelf and cost. For posting,
 * stockMoves turns a line into one signed stock movement. lastReason_ and loanType_ carry the last
 * choice on to new lines and documents.
 */
#include "stock/simplestock.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "documents/goods/batches.h"
#include "documents/goods/incoming.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/search.h"
#include "masterdata/lookup/supervision.h"

// Documents keep a reference to their kind and compare codes with these, so a kind must outlive
// its documents. In the loan kinds the position of a type is its LX: 0 borrows or lends, 1 takes
// back or returns.
const SimpleStockKind lossKind{"BSD", "库管员", true};
const SimpleStockKind overageKind{"BYD", "库管员", false};
const SimpleStockKind otherInKind{"ORD", "借入人", false, {"借入药品", "收到借出药品"}};
const SimpleStockKind otherOutKind{"OCD", "借出人", true, {"借出药品", "归还借入药品"}};

SimpleStockDocument::SimpleStockDocument(const SimpleStockKind& kind)
    : StorehouseDocument({.code = kind.code,
                          .lines = drugLines(),
                          .totals = {{"ZSL", "SL", "总数量"}, {"ZJE", "JE", "总金额"}},
                          .hasVoucher = !kind.isLoan()},
                         {.codes = kind.code == "BSD" ? "BSD" : "", .fromStock = kind.leavesStock}),
      is(kind) {}

// --- header

void SimpleStockDocument::fillNewHeader(const Row& header) {
    if (is.isLoan())
        header.set("LX", loanType_);
    else
        handleMyself();
}

void SimpleStockDocument::opened() {
    GoodsDocument::opened();
    // Opening a saved loan also sets the type that the next new one begins with; a new document
    // leaves the remembered type alone.
    if (is.isLoan() && !isNew())
        loanType_ = head().text("LX");
}

void SimpleStockDocument::fillNewLine(const Row& line) {
    if (line.has("BSYY"))
        line.set("BSYY", lastReason_);
}

void SimpleStockDocument::fieldChanged(const QString& field) {
    // The base goes first: it settles the storehouse, and followPlace looks up shelves and batches
    // there.
    StorehouseDocument::fieldChanged(field);
    if (field == "LX")
        loanType_ = head().text("LX");
    if (is.code == overageKind.code && (field == "BMBM" || field == "CKBM"))
        followPlace();
}

// What has expired in one shop isn't written off in another, which may have good boxes of the drug.
void SimpleStockDocument::renewLines() {
    // Backwards, since a removal shifts the lines after it. This comes before the base's renewal,
    // which could otherwise propose another batch for the expired line.
    for (int i = lines.count() - 1; i >= 0 && is.code == lossKind.code; --i)
        if (const Row line = lines.at(i);
            keepsBatch(line) && isPastExpiry(line) && batches_.stockOf(line, line.text("SCPH")).isEmpty())
            removeLine(line);
    // The loop may have removed the last line.
    ensureLine();
    StorehouseDocument::renewLines();
}

// Nor are good boxes written off in place of expired ones.
bool SimpleStockDocument::meansBatch(const RowView& line) const {
    if (StorehouseDocument::meansBatch(line) || is.code != lossKind.code)
        return StorehouseDocument::meansBatch(line);
    // A loss line also stands by its batch if the stock row found for it is expired, so that
    // renewal doesn't replace it.
    const Dataset stock = batches_.stockOf(line, line.text("SCPH"));
    return !stock.isEmpty() && isExpired(stock.at(0));
}

// Another storehouse has other shelves, and its batches cost something else.
void SimpleStockDocument::followPlace() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const QString drug = line.text("YPBM"), batch = line.text("SCPH");
        line.set("HWBH", DefaultShelf(stockDepartment(), storehouse(), drug, batch));
        if (batch.isEmpty())
            continue;
        const Dataset found =
            keyedRows(*FormDM->MainConnection, "KC_KCDTB", {{stockDepartment(), storehouse(), drug, batch}});
        // Dates already on the line stay; the stock row fills just the empty ones.
        for (const char* date : {"SCRQ", "YXQZ"})
            if (!found.isEmpty() && line.isEmpty(date))
                line.set(date, found.at(0).value(date));
        // Tested before DJ is overwritten, as the test reads the old price. cellChanged then
        // brings JE and the totals into line with the new cost.
        if (!costsAsProposed(line))
            continue;
        line.set("DJ", costOf(found.isEmpty() ? RowView() : found.at(0), drug, true));
        cellChanged(line, "DJ");
    }
}

// Any other price or amount was typed. An empty row may have got its cost from this very document, before it
// was taken back.
bool SimpleStockDocument::costsAsProposed(const RowView& line) const {
    // With SL 3 and DJ 2.50 the amount would be 7.50, so a JE of 7.00 was typed and the cost is
    // left alone.
    const double price = line.number("DJ");
    if (line.number("JE") != RoundMoney(line.number("SL") * price))
        return false;
    // Searches by drug and batch alone, in whatever storehouse, since the price may have come from
    // the place chosen before. Failing that, the drug's general cost also counts as proposed.
    Dataset stock = keyedRows(*FormDM->MainConnection, "KC_KCDTB", {{line.text("YPBM"), line.text("SCPH")}},
                              {"YPBM", "SCPH"});
    stock.setFilter(
        [price](const RowView& row) { return row.number("KCSL") > 0 && row.number("CBJJ") == price; });
    return !stock.isEmpty() || price == GetDrugCost(line.text("YPBM"));
}

// --- lines

bool SimpleStockDocument::guessesCost() const {
    // Goods coming in may have no batch row to take a cost from, so a guess is allowed whatever
    // the negative stock setting says.
    return !is.leavesStock || StorehouseDocument::guessesCost();
}

DrugSearch SimpleStockDocument::drugSearch() const {
    return drugsAtHand(is.leavesStock ? DrugSearch::InStock : DrugSearch::Counted);
}

bool SimpleStockDocument::lends() const {
    // LX 1 of the same document returns borrowed goods, which isn't lending.
    return is.code == otherOutKind.code && head().integer("LX") == 0;
}

// Borrowed goods can't be written off, for they aren't ours.
LineBatches::Choice SimpleStockDocument::batchesAtHand() const {
    return {.storehouse = storehouse(), .saleable = lends(), .ownOnly = !is.isLoan()};
}

void SimpleStockDocument::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    placeDrug(drug, entry, batchesAtHand(), asker);
}

bool SimpleStockDocument::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    const OutgoingPack pack = findOutgoingPack(code, "AllocateWareHouseOut", asker);
    if (pack.drug.isEmpty())
        return false;
    if (leaveCode(code, entry, pack.drug.at(0), pack.batch, "2"))
        return true;
    // The usual choice of batches is narrowed to the batch of the scanned pack.
    LineBatches::Choice choice = batchesAtHand();
    choice.batch = pack.batch;
    placeDrug(pack.drug.at(0), entry, choice, asker);
    // Works on the current line, so it has to follow placeDrug.
    AppendSupervisionCode(head(), lines.current(), codes, goods.codes, code, "2");
    return true;
}

void SimpleStockDocument::placeDrug(const RowView& drug, DrugEntry entry, const LineBatches::Choice& choice,
                                    Asker& asker) {
    const Row line = lineFor(entry);
    describe(line, drug);
    // Goods coming in get no batch here. The loop below then clears the batch fields, so that a
    // reused line keeps nothing of an earlier drug.
    const Dataset batches = is.leavesStock ? batches_.offered(line, choice, asker) : Dataset();
    const RowView batch = batches.isEmpty() ? RowView() : batches.at(0);
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "HWBH"})
        if (line.has(field))
            line.set(field, batch ? batch.value(field) : QVariant());
    // The default shelf is a fallback for when the batch supplied none.
    if (line.has("HWBH") && line.isEmpty("HWBH"))
        line.set("HWBH", DefaultShelf(stockDepartment(), head().text("CKBM"), drug.text("BM")));
    // One piece at the cost found: with a cost of 12.50, cellChanged makes JE 12.50 and renews the
    // totals.
    line.set("SL", 1);
    line.set("DJ", costOf(batch, drug.text("BM"), guessesCost()));
    cellChanged(line, "DJ");
}

Document::Entry SimpleStockDocument::enterCell(const Row& line, const QString& field, const QString& text,
                                               Asker& asker) {
    if (field == "SCPH" && is.code == otherInKind.code) { // borrowed goods bring their own batch
        requireDrug(line);
        // The text isn't looked up in the stock. A line whose CB isn't A gets an empty Entry, as
        // it does in enterBatch.
        return line.text("CB") == "A" ? Entry(text) : Entry();
    }
    if (field == "SCPH")
        return enterBatch(line, text);
    // A quantity that leaves may need several batches; one coming in goes to the base.
    if (field == "SL" && is.leavesStock)
        return enterQuantity(line, text);
    if (field == "BSYY" && !text.isEmpty())
        return enterReason(text, asker);
    return GoodsDocument::enterCell(line, field, text, asker);
}

// A reason of the list by its code or a part of its name or initials, else the text itself.
Document::Entry SimpleStockDocument::enterReason(const QString& text, Asker& asker) const {
    const Dataset found = FormDM->MainConnection->select(
        "select MC from BM_BSYY where BM = ? or MC like ? escape '!' or JP like ? escape '!'",
        {text, containing(text), containing(text)});
    // A single match is replaced by its full name without asking. Several are put to the user, and
    // leaving that without a choice gives an empty Entry.
    if (found.count() <= 1)
        return found.isEmpty() ? text : found.at(0).text("MC");
    const QString reason = asker.pickName("报损原因", "BM_BSYY", text);
    return reason.isEmpty() ? Entry() : Entry(reason);
}

Document::Entry SimpleStockDocument::enterQuantity(const Row& line, const QString& text) {
    requireDrug(line);
    // Text that isn't a number becomes 0, which the next test turns away for loans whose CB is A.
    const double quantity = text.toDouble();
    if (quantity <= 0 && is.isLoan() && line.text("CB") == "A") // a loss may be taken back by a negative one
        return {};
    // Writes one share onto its line: quantity, batch and cost, then the amount, which depends on
    // both quantity and cost and so comes last.
    const auto take = [this](const Row& target, const BatchShare& share) {
        target.set("SL", share.quantity);
        if (share.batch) {
            takeBatch(target, share.batch);
        } else { // more than there is: the user has to name a batch
            target.set("SCPH", "");
            target.set("DJ", GetDrugCost(target.text("YPBM")));
        }
        calculateAmount(target);
    };
    // On true the quantity was set by take, so the line's own SL is returned: 10 typed with a
    // share of 6 on this line gives 6, not 10.
    return batches_.enterQuantity(line, quantity, batchesAtHand(), take) ? line.value("SL") : text;
}

// A loan stays with its batch.
void SimpleStockDocument::enterScannedQuantity(const Row& line, const QString& text, Asker& asker) {
    if (!is.isLoan())
        return GoodsDocument::enterScannedQuantity(line, text, asker);
    requireDrug(lines.current());
    enterAsItIs(lines.current(), "SL", text);
}

void SimpleStockDocument::cellChanged(const Row& line, const QString& field) {
    // fillNewLine gives this reason to the lines added afterwards.
    if (field == "BSYY")
        lastReason_ = line.text("BSYY");
    StorehouseDocument::cellChanged(line, field);
}

void SimpleStockDocument::addExpiredBatches(Asker& asker) {
    requireHeaderForDrugs();
    // Strictly before today by the connection's clock, so a batch whose YXQZ is today isn't taken
    // yet.
    Dataset expired = FormDM->MainConnection->select(
        "select * from KC_KCDTB where BMBM = ? and CKBM = ? and KYSL > 0 and YXQZ < ? order by YPBM, SCPH",
        {stockDepartment(), head().text("CKBM"), FormDM->MainConnection->now().date()}, "KC_KCDTB");
    // What the lines already hold is subtracted, so that a second run doesn't write off the same
    // boxes again: KYSL 10 with 4 on a line leaves 6.
    leaveOutLines(expired);
    const Dataset drugs = drugsOf(expired);
    bool isAny = false;
    for (int i = 0; i < expired.count(); ++i) {
        const double quantity = available(expired.at(i), true);
        const RowView drug = drugs.find({{"BM", expired.at(i).text("YPBM")}});
        // An unknown drug, or a batch with nothing left, gets no line; addLineOf may also give
        // none.
        const Row line = drug && quantity > 0 ? addLineOf(drug, asker) : Row();
        if (!line)
            continue;
        isAny = true;
        takeBatch(line, expired.at(i));
        keepBatch(line); // no other one is meant
        // takeBatch doesn't copy this field, so it is taken over separately.
        line.set("YXQX", expired.at(i).value("YXQX"));
        line.set("SL", quantity);
        calculateAmount(line);
        // Set directly, without cellChanged, so the remembered reason has to be updated here as
        // well.
        line.set("BSYY", "过期");
        lastReason_ = "过期";
    }
    if (!isAny)
        asker.inform("该仓库没有其它已过期的药品！");
    if (!lines.isEmpty())
        lines.setCurrent(lines.at(0));
    // calculateAmount changes just its line, so the totals are made once, after the loop.
    recalculateTotals();
}

// --- checks and posting

void SimpleStockDocument::checkHeader() {
    if (is.isLoan())
        requireFilled(head(), "DWBM", "往来单位");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "CKBM", "仓库");
    requireFilled(head(), "JBRBM", is.employee);
}

void SimpleStockDocument::checkLine(const RowView& line, SaveMode mode) {
    StorehouseDocument::checkLine(line, mode);
    // Of several faults the last one is reported.
    requireParts(lines, line, {LinePart::StockedExpiry, LinePart::Batch, LinePart::Quantity});
}

QString SimpleStockDocument::summaryDetail(const RowView& firstLine) const {
    const QString drug = firstLine.text("YPMC");
    // For goods going out with LX 1 this gives "归还借入药品：" and the drug's name. An LX outside the
    // list gives an empty type, not an error.
    return is.isLoan() ? is.types.value(head().integer("LX")) + "：" + drug : drug;
}

QList<StockMove> SimpleStockDocument::stockMoves(const RowView& line) const {
    const RowView header = head();
    // The sign is the direction of the goods: 3 written off make -3, 3 found over make 3.
    const double quantity = is.leavesStock ? -line.number("SL") : line.number("SL");
    StockMove move{stockDepartment(), header.text("CKBM"), header.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    move.available = quantity;
    if (!is.isLoan()) {
        // A loan changes what is available, but sets neither onHand nor value.
        move.onHand = quantity;
        move.value = is.leavesStock ? -line.number("JE") : line.number("JE");
    } else if ((header.integer("LX") == 0) != is.leavesStock) {
        // Borrowing 3 (other in, LX 0) gives 3, and returning them (other out, LX 1) gives -3.
        move.borrowed = quantity; // arrives or goes back
    } else {
        // Lending 3 has a quantity of -3, so lent becomes 3; getting them back (other in, LX 1)
        // gives -3.
        move.lent = -quantity;
    }
    if (lends()) { // others sell it
        // A line that was booked before doesn't ask for this refusal, so it can be posted again.
        move.refusesStopped = !wasBooked(line);
        move.usableOn = usableOn(line);
    }
    move.ownOnly = is.code == lossKind.code;
    move.details = detailsOf(line);
    move.isRead = !is.leavesStock;
    // Goods coming in also carry the document's date in the details of the move.
    if (move.isRead)
        move.details.emplaceBack("RKRQ", header.value("RQ"));
    return {move};
}

void SimpleStockDocument::book(const Booking& booking) {
    StorehouseDocument::book(booking);
    // Follows the base's booking, and concerns goods that come in when the booking isn't an audit.
    if (!booking.isAudit() && !is.leavesStock)
        forgetDates(booking, stockDepartment(), head().text("CKBM"), lines);
}
