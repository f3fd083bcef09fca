/*
 * Turns components from stock into kits. Choosing a kit fills the header and calls expand, which
 * rebuilds the lines from the kit's parts list, multiplied by the number of kits, and spreads each
 * part over batches. Later changes of the quantity come back to expand, while a changed fee only
 * recalculates the totals. The header's cost is the fee plus the amounts of the lines, and its
 * expiry date is cut back to the earliest one among the parts. In posting, the header goes into
 * stock and the lines go out.
 */
#include "stock/assembly/assembly.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"

Assembly::Assembly()
    : StorehouseDocument(
          {.code = "ASS", .lines = Lines{.key = "YPBM", .name = "组装药品明细"}, .hasVoucher = true},
          {.fromStock = true}) {}

// --- the kit

bool Assembly::enterKit(const QString& text, DrugSearch::By by, Asker& asker) {
    requireHeaderForDrugs();
    const Dataset found = FindDrugs(text, {.by = by});
    if (found.isEmpty())
        throw CheckFailure("无符合条件的药品！", "YPBM");
    // A single hit is taken without asking. An empty row from the asker ends the entry before the
    // header is touched.
    const RowView drug = found.count() == 1 ? found.at(0) : asker.pickDrug(found);
    if (!drug)
        return false;
    if (drug.text("CB_FLAG") == "N")
        throw CheckFailure("[" + drug.text("MC") + "]不管理库存，不能组装！", "YPBM");
    const Row kit = head();
    describe(kit, drug);
    takeBatch(kit, {});
    // Such a kit gets its batch from the business date: on 2024-03-01 with YXQX 30 the batch
    // number is 20240301 and the expiry date 2024-03-31. With YXQX 0 no expiry date is worked out
    // here.
    if (kit.text("CB") == "A") {
        kit.set("SCPH", FormDM->BusinessDate.toString("yyyyMMdd"));
        kit.set("SCRQ", FormDM->BusinessDate);
        if (kit.integer("YXQX") > 0)
            kit.set("YXQZ", FormDM->BusinessDate.addDays(kit.integer("YXQX")));
    }
    // This is the fee for one kit. It stays in the header because expand multiplies it anew at
    // each change of quantity.
    kit.set("ASS_FY", drug.value("FY"));
    kit.set("SL", 1);
    // This must come last, since it reads the drug, the quantity and the fee from the header. It
    // throws for a kit without components, and the header is then already filled.
    expand();
    return true;
}

// For the drug, the field gets the code that enterKit has put into the header, not the text that
// was typed. A batch number is taken just for kits with CB "A", and an expiry date just where YXQX
// is above zero.
Document::Entry Assembly::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == "YPBM")
        return !text.isEmpty() && enterKit(text, DrugSearch::Text, asker) ? Entry(head().value(field))
                                                                          : Entry();
    if (field == "SCPH")
        return head().text("CB") == "A" ? Entry(text.trimmed()) : Entry();
    if (field == "YXQZ" && head().integer("YXQX") <= 0)
        return {};
    return StorehouseDocument::enterField(field, text, asker);
}

// A new quantity discards the lines, with whatever was changed in them by hand, and works out the
// fee again from ASS_FY. The expiry date is checked against the parts after each change, so a
// typed date that is too late is cut back at once.
void Assembly::fieldChanged(const QString& field) {
    StorehouseDocument::fieldChanged(field);
    if (field == "SL")
        expand();
    else if (field == "FY")
        recalculateTotals();
    else if (field == "YXQZ")
        CompleteExpiryDates(head(), field);
    endWithParts();
}

// A kit lives no longer than what is in it.
void Assembly::endWithParts() {
    // The header's date is read again in each round: 2025-12-31 with parts ending on 2025-06-30
    // and 2025-03-31 becomes first the one, then the other. A kit without a date gets none from
    // its parts, and parts without one are passed over.
    for (int i = 0; i < lines.count() && head().date("YXQZ").isValid(); ++i)
        if (const QDate part = lines.at(i).date("YXQZ"); part.isValid() && part < head().date("YXQZ"))
            head().set("YXQZ", part);
}

// With a fee of 5, lines worth 95 and 4 kits, the cost is 100 and the unit price 25. A cost out of
// range is entered as 0. The refusal is raised last, so that the price and the expiry date agree
// with that by then. For a quantity of 0 the old unit price stays, as nothing can be divided.
void Assembly::recalculateTotals() {
    const double cost = RoundMoney(head().number("FY") + lines.sum("JE")), quantity = head().number("SL");
    const QString refusal = rangeRefusal("组装药品成本(组装费用+组装金额)", cost);
    head().set("JE", refusal.isEmpty() ? cost : 0);
    if (quantity != 0)
        head().set("DJ", RoundDecimals(FormDM->PriceDecimals, head().number("JE") / quantity));
    endWithParts();
    refuse(refusal);
}

// --- the components

Dataset Assembly::batchesByNumber(const RowView& line) const {
    // The order counts for the callers: takeDrug takes the first batch, and expand passes the
    // batches on to be used in this order.
    Dataset batches = batches_.of(line, {.storehouse = storehouse(), .saleable = true});
    batches.sort("SCPH");
    return batches;
}

// For 3 kits with ASS_NUM 2 and ASS_FY 1.5, a part is needed 6 times and the fee is 4.5.
void Assembly::expand() {
    const double kits = head().number("SL");
    head().set("FY", RoundMoney(kits * head().number("ASS_FY")));
    lines.removeAll();
    const Dataset components =
        FormDM->MainConnection->select("select Y.*, A.ASS_NUM from YP_ASS A join BM_YP Y on Y.BM = "
                                       "A.ASS_YPBM where A.YPBM = ? order by Y.BM",
                                       {head().text("YPBM")}, "BM_YP");
    for (int i = 0; i < components.count(); ++i) {
        const RowView drug = components.at(i);
        const Row line = appendLine();
        describe(line, drug);
        const double needed = RoundDecimals(FormDM->QtyDecimals, kits * drug.number("ASS_NUM"));
        // The callback writes to the row it is handed, which is not assumed to be the one appended
        // above. The amount is calculated after the batch and the quantity are in place.
        batches_.spread(line, needed, batchesByNumber(line), [&](const Row& target, const BatchShare& share) {
            takeBatch(target, share.batch);
            target.set("SL", share.quantity);
            calculateAmount(target);
        });
    }
    goToLine(0);
    recalculateTotals();
    // Thrown only at the end, when the old lines are gone and the cost has come down to the fee
    // alone.
    if (components.isEmpty())
        throw Failure("该药品无组装信息！");
}

void Assembly::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    const Dataset batches = batchesByNumber(line);
    // Without a batch at hand an empty row is passed, and the line is still entered with quantity
    // 1.
    takeBatch(line, batches.isEmpty() ? RowView() : batches.at(0));
    line.set("SL", 1);
    cellChanged(line, "SL");
}

Document::Entry Assembly::enterCell(const Row& line, const QString& field, const QString& text,
                                    Asker& asker) {
    if (field == "SCPH")
        return enterBatch(line, text);
    if (field != "SL")
        return StorehouseDocument::enterCell(line, field, text, asker);
    requireDrug(line);
    // Text that is no number reads as 0 and is refused here as well.
    if (line.text("CB") == "A" && text.toDouble() <= 0)
        return {};
    const auto take = [this](const Row& target, const BatchShare& share) {
        takeBatch(target, share.batch);
        target.set("SL", share.quantity);
        calculateAmount(target);
    };
    const LineBatches::Choice choice{.storehouse = storehouse(), .saleable = true};
    // Once the quantity has been spread, the cell gets what the callback left in this line, which
    // can differ from the typed number. Otherwise the text goes on as it was typed.
    return batches_.enterQuantity(line, text.toDouble(), choice, take) ? line.value("SL") : text;
}

// --- checks and posting

void Assembly::checkHeader() {
    requireHeaderForDrugs();
    requireFilled(head(), "JBRBM", "组装人");
    requireFilled(head(), "YPBM", "组装药品");
    if (head().text("CB") == "A" && head().isEmpty("SCPH"))
        throw CheckFailure("还没有填写[生产批号]呢！", "SCPH");
    if (head().number("SL") <= 0)
        throw CheckFailure("[组装数量]不正确！", "SL");
}

void Assembly::checkLine(const RowView& line, SaveMode mode) {
    StorehouseDocument::checkLine(line, mode);
    requireParts(lines, line, {LinePart::Batch, LinePart::Quantity});
}

bool Assembly::ask(Posting posting, Asker& asker) {
    const bool isAgreed = StorehouseDocument::ask(posting, asker);
    // This is done whatever the answer was, and only for an audit.
    if (posting == Posting::Audit)
        endWithParts(); // by the dates that the stock has now
    return isAgreed;
}

QList<StockMove> Assembly::headerMoves() const {
    StockMove move = moveOf(head(), 1);
    move.isDelivery = true;
    move.details = detailsOf(head());
    move.details.emplaceBack("RKRQ", head().value("RQ"));
    // A fragment of a sentence that ends in an open bracket, so the text put after it has to go on
    // from there.
    move.refusal = "后，组装药品的可用库存数量(";
    return {move};
}

QList<StockMove> Assembly::stockMoves(const RowView& line) const {
    // The sign is opposite to that of the kit in headerMoves: what the lines give up, the header
    // takes in.
    StockMove move = moveOf(line, -1);
    move.details = detailsOf(line);
    move.refusesStopped = true;
    move.usableOn = usableOn(line);
    return {move};
}
