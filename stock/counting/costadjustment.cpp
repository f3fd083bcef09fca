#include "stock/counting/costadjustment.h"

#include "core/rules/context.h"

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
    if (lines.isEmpty())
        throw CheckFailure("还没有填药品明细呢！", {});
}

QList<StockMove> CostAdjustment::stockMoves(const RowView& line) const {
    StockMove move{stockDepartment(), storehouse(), head().text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    move.value = -line.number("JE");
    move.details = detailsOf(line);
    move.guarded = false;
    return {move};
}
