/*
 * Defines the report on current stock, which lists the rows of KC_KCDTB, and the command that
 * deletes empty ones. stockDetail() only puts the pieces together: filters() sets up the
 * questions, stockRows() turns the answers in a ReportRequest into one query, and the columns,
 * sums and commands work on the Dataset that comes back. The check box "DJ" ties three places
 * together: its last state is read from DefaultIni as the preset, written back when it changes,
 * and decides in the query which table the prices come from.
 */
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/search.h"
#include "reports/drugledger.h"
#include "reports/stockreports.h"

namespace {

// filters() reads the flag "DJ" under this name and the changed handler of stockDetail() writes it
// there, so both have to use the same one.
const QString settings = "FormKc008";

// What "报表显示类型" leaves in the list.
const QList<std::pair<QString, QString>> selections = {
    {"显示全部药品", ""},
    {"不显示可用数量为零药品", "round(K.KYSL, 4) <> 0"},
    {"不显示库存数量为零药品", "round(K.KCSL, 4) <> 0"},
    {"仅显示库存数量为零药品", "round(K.KCSL, 4) = 0"},
    {"仅显示库存数量为负药品", "round(K.KCSL, 4) < 0"},
    {"仅显示库存数量为零,金额不为零药品", "round(K.KCSL, 4) = 0 and round(K.KCJE, 4) <> 0"},
    {"仅显示金额为零,库存数量不为零药品", "round(K.KCSL, 4) <> 0 and round(K.KCJE, 4) = 0"},
    {"仅显示禁售药品", "K.ZT = 1"},
};

QList<QList<ReportFilter>> filters() {
    // A choice has its position in selections as its value, and stockRows() finds the condition
    // again by that number. The preset "1" below therefore means "不显示可用数量为零药品"; an entry inserted
    // ahead of it would silently move the preset to another choice.
    QList<Choice> kinds;
    for (const auto& [name, condition] : selections)
        kinds << Choice{QString::number(kinds.size()), name};
    ReportFilter shown = choiceFilter("Kind", "报表显示类型：", kinds);
    shown.box.name = "ComboBox1";
    shown.preset = "1";
    ReportFilter storage = textFilter("CCTJ", "存储条件：", {"常温", "阴凉", "冷藏", "冷冻"});
    storage.box.name = "ComboBox_CCTJ";
    ReportFilter supplier = supplierFilter();
    supplier.box.span = 2;
    // The preset is read whenever filters() runs, so a new definition starts with the box as it
    // was last left, and unticked if nothing was stored yet.
    const ReportFilter prices{.box = {.field = "DJ",
                                      .caption = "分部门显示售价",
                                      .kind = FieldKind::Check,
                                      .name = "CheckBox_Price"},
                              .preset = FormDM->DefaultIni.flag(settings, "DJ", false) ? "T" : "F"};
    return {{departmentFilter(false), storehouseFilter(), shown, storage}, {supplier, prices}};
}

// Conditions bring their values with them, and these are bound in the order in which the
// conditions stand in the text. A Kind of "2" picks round(K.KCSL, 4) <> 0. Text that is no number
// becomes 0, and a position outside the list yields an empty pair, so either adds an empty
// condition, as the first choice does.
Dataset stockRows(const ReportRequest& asked) {
    const bool ofDepartment = asked.value("DJ") == "T";
    // The alias that prices are read from: Y is the drug's own record, P the price of the
    // department. Both tables need PFJ, LSJ and HYJ, since the same text is built for either.
    const QString prices = ofDepartment ? "P" : "Y";
    Condition where = inDepartments(asked, "K.BMBM");
    where += sameAs(asked, "CKBM", "K.CKBM");
    where += {selections.value(asked.value("Kind").toInt()).second, {}};
    where += visibleDrugs("Y.BJ");
    where += sameAs(asked, "GHSBM", "K.DWBM");
    where += sameAs(asked, "CCTJ", "Y.CCTJ");
    where += withAllBelow(asked, "LB", "Y.LB");
    // DWMC is in the result in either case, but as an empty literal for users without SEE_GHS, so
    // that code reading the field finds it. The conditions are appended after arg(), which keeps a
    // percent sign in them from being taken for a placeholder.
    QString sql =
        QString("select Y.BM, Y.TM, Y.MC, Y.TYMC, Y.JP, Y.GG, Y.JXMC, Y.CDMC, Y.SCCJ, Y.PZWH, Y.JLDW, "
                "K.SCPH, K.SCRQ, K.YXQX, K.YXQZ, K.KCSL, K.YDSL, K.JCSL, K.JRSL, K.KYSL, K.CBJJ, "
                "%1.PFJ, %1.LSJ, %1.HYJ, K.KCJE, %1.PFJ * K.KCSL as PFJE, %1.LSJ * K.KCSL as LSJE, "
                "%1.HYJ * K.KCSL as HYJE, %2 as DWMC, K.BMBM, B.MC as BMMC, K.CKBM, K.CKMC, K.HWBH, K.BZ "
                "from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM join BM_BM B on B.BM = K.BMBM")
            .arg(prices, hasOtherRight("SEE_GHS") ? "K.DWMC" : "''");
    // P is joined only when the select above names it. Being an inner join, it keeps just the
    // stock whose department has a price of its own for the drug.
    if (ofDepartment)
        sql += " join YP_Price P on P.BMBM = K.BMBM and P.YPBM = K.YPBM";
    if (!where.sql.isEmpty())
        sql += " where " + where.sql;
    return FormDM->MainConnection->selectMany(sql + " order by K.BMBM, Y.LB, Y.BM, K.SCPH", where.values,
                                              "KC_KCDTB");
}

// With department A and storehouse B asked for, this gives "【A】药品库存明细表(B)"; a part that isn't
// limited is left out with its brackets.
QString titleOf(const ReportRequest& asked) {
    QString title = "药品库存明细表";
    if (asked.isLimited("BMBM"))
        title.prepend("【" + asked.names.value("BMBM") + "】");
    if (asked.isLimited("CKBM"))
        title += "(" + asked.names.value("CKBM") + ")";
    return title;
}

// The keys are the names by which a printed layout can refer to these values. When costs are
// hidden, "库存合计" stays present with empty text instead of vanishing.
QVariantMap totals(const ReportForm& form) {
    const Dataset& rows = form.rows();
    return {{"库存合计", FormDM->HideCost() ? QVariant(QString()) : rows.sum("KCJE")},
            {"批发合计", rows.sum("PFJE")},
            {"零售合计", rows.sum("LSJE")},
            {"会员合计", rows.sum("HYJE")}};
}

// The lambda runs long after this function has returned, so it captures kind and showCost by
// value. showCost marks records that reveal costs: where HideCost() holds, such a command does
// nothing.
ReportCommand records(const QString& name, const QString& text, DrugRecords kind, bool showCost = false) {
    return {.name = name, .text = text, .run = [kind, showCost](ReportForm& form) {
                if (showCost && FormDM->HideCost())
                    return;
                const RowView row = form.rows().current();
                ShowDrugRecords(&form, kind,
                                {.drug = row.text("BM"),
                                 .drugName = row.text("MC"),
                                 .department = row.text("BMBM"),
                                 .departmentName = row.text("BMMC"),
                                 .storehouse = row.text("CKBM"),
                                 .storehouseName = row.text("CKMC"),
                                 .batch = row.text("SCPH")});
            }};
}

void cleanUp(ReportForm& form) {
    // The right is tested first, so a user who lacks it is never asked to confirm.
    if (LacksRight(&form, "KCTZ") || !Confirm(&form, "您确信要删除库存数量为零的药品吗?"))
        return;
    // The filters of the list play no part here: empty rows of all departments go, not just those
    // on display.
    deleteEmptyStock();
    MsgBox(&form, "删除成功！", "提示：", QMessageBox::Information);
}

} // namespace

int deleteEmptyStock() {
    // The coalesce matters: a ZT of null compared with 1 would be neither true nor false, and the
    // row would never be deleted.
    QStringList tests = {"coalesce(ZT, 0) <> 1"}; // what comes back of a stopped batch isn't sold either
    // Rounding to 4 decimals lets remnants of arithmetic count as nothing: 0.00004 is empty,
    // 0.0001 is not. KCJE is tested too, so a row with no quantity but an amount left over stays.
    for (const char* quantity : {"KCSL", "KYSL", "YDSL", "JCSL", "JRSL", "KCJE"})
        tests << QString("round(coalesce(%1, 0), 4) = 0").arg(quantity);
    int deleted = 0;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        deleted = transaction.database().execute("delete from KC_KCDTB where " + tests.join(" and "));
    });
    return deleted;
}

ReportDefinition stockDetail() {
    return {
        .name = "TFormKc008",
        .caption = "药品库存明细表",
        .printCode = "KC008",
        .filters = filters(),
        .tree = drugCategoryTree(),
        .changed =
            [](ReportForm& form, const QString& field) {
                // Only this box is remembered between sessions; the other filters start from their
                // presets.
                if (field == "DJ")
                    FormDM->DefaultIni.set(settings, "DJ", form.request().value("DJ") == "T");
            },
        .columns = {{.field = "BM", .caption = "药品编码", .width = 90},
                    {.field = "TM", .caption = "药品条码", .visible = false},
                    {.field = "MC", .caption = "药品名称", .width = 170},
                    {.field = "TYMC", .visible = false},
                    {.field = "GG"},
                    {.field = "JXMC"},
                    {.field = "CDMC"},
                    {.field = "SCCJ"},
                    {.field = "PZWH", .visible = false},
                    {.field = "JLDW"},
                    {.field = "SCPH"},
                    {.field = "SCRQ", .visible = false},
                    {.field = "YXQZ"},
                    {.field = "KCSL", .caption = "库存数量"},
                    {.field = "YDSL", .caption = "预订数量", .visible = false},
                    {.field = "JCSL", .visible = false},
                    {.field = "JRSL", .visible = false},
                    {.field = "KYSL", .visible = false},
                    {.field = "CBJJ"},
                    {.field = "PFJ", .visible = false},
                    {.field = "LSJ", .visible = false},
                    {.field = "HYJ", .visible = false},
                    {.field = "KCJE", .width = 125},
                    {.field = "PFJE", .caption = "批发金额", .width = 125},
                    {.field = "LSJE", .caption = "零售金额", .width = 125},
                    {.field = "HYJE", .caption = "会员金额", .width = 125},
                    {.field = "DWMC", .caption = "供货商", .right = "SEE_GHS"},
                    {.field = "BMMC", .caption = "部门"},
                    {.field = "CKMC"},
                    {.field = "HWBH"},
                    {.field = "BZ"}},
        .rows = stockRows,
        .ownLayout = true,
        .sortable = true,
        .countField = "BM",
        .sums = {"KCSL", "YDSL", "JCSL", "JRSL", "KYSL", "KCJE", "PFJE", "LSJE", "HYJE"},
        .textColour = [](const ReportForm&, const RowView& row) { return expiryColour(row); },
        .legend = expiryLegend,
        .searchFields = DrugSearchFields(),
        .matches = [](const RowView& row, const QString& field,
                      const QString& text) { return DrugSearchFilter(field, text)(row); },
        .commands = {{"tbDelete", "edit-delete", "删除[&D]", cleanUp},
                     {"tbTZ", "view-list-text", "台帐[&T]",
                      [](ReportForm& form) {
                          // The row converts to false when there is no current one, as in an empty
                          // list, and then no ledger opens.
                          if (const RowView row = form.rows().current())
                              showDrugLedger(form, row.text("BM"), row.text("MC"));
                      }}},
        .rowCommands = {records("RKJL", "采购记录(&J)", DrugRecords::Receipts, true),
                        records("XSJL", "销售记录(&X)", DrugRecords::Sales),
                        records("YDJL", "预订记录(&Y)", DrugRecords::Reservations),
                        records("JCJL", "借出记录(&C)", DrugRecords::Lent),
                        records("JRJL", "借入记录(&R)", DrugRecords::Borrowed),
                        records("KCFB", "库存分布(&F)", DrugRecords::Distribution)},
        .hint = "双击－显示药品图例(片)",
        .activated = [](ReportForm& form, const RowView& row) { ShowDrugPictures(&form, row.text("BM")); },
        .title = titleOf,
        .footer = "制表日期:",
        .landscape = true,
        .variables = totals,
    };
}
