/*
 * Finds batches whose quantity is zero but whose stock value is not, and books that value away.
 * Choosing a department or storehouse fills the lines from stock; drugs cannot be entered by hand.
 * Because stock can change between filling and posting, the lines are compared with it twice:
 * before the audit, when the values must still be there, and after booking, when they must be
 * gone.
 */
#include "stock/counting/costadjustment.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

CostAdjustment::CostAdjustment()
    : StorehouseDocument({.code = "TZD",
                          .lines = Lines{.key = "YPBM", .source = Lines::Fixed},
                          .totals = {{"ZJE", "JE", "总金额"}},
                          .hasVoucher = true},
                         {.postsUnmanaged = true}) {}

void CostAdjustment::departmentChanged() {
    StorehouseDocument::departmentChanged();
    findResidues();
}

void CostAdjustment::fieldChanged(const QString& field) {
    StorehouseDocument::fieldChanged(field);
    if (field == "CKBM")
        findResidues();
}

// A batch with quantity 0 and value 0.03 becomes a line with JE 0.03. Lines gathered earlier are
// dropped, also when nothing is found for the new place.
void CostAdjustment::findResidues() {
    lines.removeAll();
    const Dataset found = FormDM->MainConnection->select(
        "select K.YPBM, Y.TM as YPTM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.CDMC, Y.SCCJ, Y.JLDW, K.SCPH, "
        "K.SCRQ, "
        "K.YXQZ, K.KCJE as JE from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM "
        "where K.BMBM = ? and K.CKBM = ? and K.KCSL = 0 and K.KCJE <> 0 order by Y.LB, Y.BM, K.SCPH",
        {stockDepartment(), storehouse()}, "TZD_MX");
    for (int i = 0; i < found.count(); ++i)
        appendLine().copyFrom(found.at(i));
    goToLine(0);
    recalculateTotals();
}

void CostAdjustment::takeDrug(const RowView&, DrugEntry, Asker&) {
    throw Failure("该单的药品明细不能手工填写！");
}

void CostAdjustment::checkHeader() {
    requireHeaderForDrugs();
    requireFilled(head(), "JBRBM", "库管员");
    // This is also where a storehouse without such leftovers ends, since lines come only from
    // findResidues.
    if (lines.isEmpty())
        throw CheckFailure("还没有填药品明细呢！", {});
}

// Another document may have cleared them since, or there are goods again that the value belongs to.
void CostAdjustment::requireResidues(Database& database, bool isBooked) const {
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const Dataset found = keyedRows(
            database, "KC_KCDTB", {{stockDepartment(), storehouse(), line.text("YPBM"), line.text("SCPH")}});
        const RowView stock = found.isEmpty() ? RowView() : found.at(0);
        // A line of 0.03 must find 0.03 in stock before booking and 0 after it. A missing stock
        // row or any quantity is refused in both cases.
        const double expected = isBooked ? 0 : line.number("JE");
        if (!stock || stock.number("KCSL") != 0 || snapped(stock.number("KCJE") - expected) != 0)
            throw LineRefusal("当前行药品的库存金额已发生变化，请重新审核！", i);
    }
}

bool CostAdjustment::ask(Posting posting, Asker& asker) {
    if (posting == Posting::Audit)
        try {
            requireResidues(*FormDM->MainConnection, false);
        } catch (const LineRefusal&) {
            // This has to precede findResidues: for a document already posted the values are
            // rightly gone, and gathering again would wipe its lines.
            requirePostable(posting); // or it was this document that has cleared them
            findResidues();
            // The audit stops even though the lines are now up to date, because the user has not
            // yet seen the new ones.
            throw Failure("库存金额已发生变化，明细已重新生成，请核对后再审核！");
        }
    return StorehouseDocument::ask(posting, asker);
}

void CostAdjustment::book(const Booking& booking) {
    // The moves must be booked first, as the check below expects the values to be zero already.
    StorehouseDocument::book(booking);
    if (booking.isAudit() && !booking.isReceived) // only now are the rows locked
        requireResidues(booking.database(), true);
}

QList<StockMove> CostAdjustment::stockMoves(const RowView& line) const {
    StockMove move{stockDepartment(), storehouse(), head().text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    // The opposite of the leftover: a line of 0.03 moves -0.03 and one of -0.02 moves 0.02, so the
    // stock value ends at zero. No quantity is set.
    move.value = -line.number("JE");
    move.details = detailsOf(line);
    move.guarded = false;
    return {move};
}
