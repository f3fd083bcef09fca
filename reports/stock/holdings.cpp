// What is in stock now: batch by batch, summed by drug, and the batches of one drug.
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/search.h"
#include "reports/stock/correctionform.h"
#include "reports/stock/corrections.h"
#include "reports/stock/drugledger.h"
#include "reports/stock/stockreports.h"
#include "reports/sumsheet.h"

namespace {

// --- what is asked for

// Tests of a stock row K, or of a drug's sums under the same names.
struct DisplayType {
    QString name;
    // Added by wantedDrugs, outside the grouping of stockByDrug, and by wantedRows, inside it. A
    // test of a column that isn't summed, such as ZT, must be in ofRows, since the grouped K no
    // longer has it. With batches of 5 and -5, a test for quantity <> 0 in ofFigures keeps both
    // rows in the detail but drops the drug from the summary.
    QString ofFigures, ofRows = {};
};
// A null counts as zero here, and so does a remainder that vanishes at four decimals, such as
// 0.00004. Both texts must stand before displayTypes, which is built from them when the program
// starts.
const QString quantity = "round(coalesce(K.KCSL, 0), 4)", amount = "round(coalesce(K.KCJE, 0), 4)";
// The position in this list is the value of the filter Kind, so a new entry in the middle shifts
// the preset in stockFilters and the meaning of the values after it.
const QList<DisplayType> displayTypes = {
    {"显示全部药品", ""},
    {"不显示可用数量为零药品", "round(K.KYSL, 4) <> 0"},
    {"不显示库存数量为零药品", quantity + " <> 0"},
    {"仅显示库存数量为零药品", quantity + " = 0"},
    {"仅显示库存数量为负药品", quantity + " < 0"},
    {"仅显示库存数量为零,金额不为零药品", quantity + " = 0 and " + amount + " <> 0"},
    {"仅显示金额为零,库存数量不为零药品", quantity + " <> 0 and " + amount + " = 0"},
    {"仅显示禁售药品", "", "K.ZT = 1"},
};

QList<QList<ReportFilter>> stockFilters(const QString& typeCaption, const ReportFilter& last) {
    QList<Choice> types;
    // The size before the append is the index of the type, so the choices run from "0" in the
    // order of displayTypes.
    for (const DisplayType& type : displayTypes)
        types << Choice{QString::number(types.size()), type.name};
    ReportFilter shown = choiceFilter("Kind", typeCaption, types);
    shown.box.name = "ComboBox1";
    // The second entry: drugs whose KYSL rounds to zero are left out until the user chooses
    // otherwise.
    shown.preset = "1";
    ReportFilter storage = textFilter("CCTJ", "存储条件：", {"常温", "阴凉", "冷藏", "冷冻"});
    storage.box.name = "ComboBox_CCTJ";
    ReportFilter supplier = supplierFilter();
    supplier.box.span = 2;
    return {{departmentFilter(false), storehouseFilter(), shown, storage}, {supplier, last}};
}

DisplayType displayType(const ReportRequest& asked) {
    // Text that is no number becomes 0 and so asks for all drugs; an index beyond the list gives
    // an empty type, which tests nothing.
    return displayTypes.value(asked.value("Kind").toInt());
}

// Tests of the stock row alone. stockByDrug puts them inside its grouping, where there is no Y, so
// a test of the drug's own data belongs in wantedDrugs.
Condition wantedRows(const ReportRequest& asked) {
    Condition where = inStockOfDepartments(asked, "K.BMBM");
    where += sameAs(asked, "CKBM", "K.CKBM");
    where += {displayType(asked).ofRows, {}};
    return where;
}

// Needs both K and the drug table as Y in the query. K may be a single stock row or a drug's sums,
// so only columns that both of them have can be tested here.
Condition wantedDrugs(const ReportRequest& asked) {
    Condition where{displayType(asked).ofFigures, {}};
    where += visibleDrugs("Y.BJ");
    where += sameAs(asked, "CCTJ", "Y.CCTJ");
    where += withAllBelow(asked, "LB", "Y.LB");
    return where;
}

// --- what is shown

const QString drugFields = "Y.BM, Y.TM, Y.MC, Y.TYMC, Y.JP, Y.GG, Y.JXMC, Y.CDMC, Y.SCCJ, Y.PZWH, Y.JLDW";
const QStringList quantities = {"KCSL", "YDSL", "JCSL", "JRSL", "KYSL"};

// Those named are hidden until the user wants them.
QList<GridColumn> columnsOf(const QString& fields, const QString& hidden = {}) {
    // Only fields that need more than their name stand here. A right given here, as for CBJJ and
    // MLL, holds in each report that takes its columns from columnsOf.
    static const QList<GridColumn> special = {{.field = "BM", .caption = "药品编码", .width = 90},
                                              {.field = "TM", .caption = "药品条码"},
                                              {.field = "MC", .caption = "药品名称", .width = 170},
                                              {.field = "CBJJ", .caption = "成本均价", .right = "SEE_CB"},
                                              {.field = "PFJE", .caption = "批发金额"},
                                              {.field = "LSJE", .caption = "零售金额"},
                                              {.field = "HYJE", .caption = "会员金额"},
                                              {.field = "MLL", .caption = "毛利率(%)", .right = "SEE_CB"},
                                              {.field = "DWMC", .caption = "供货商"},
                                              {.field = "BMMC", .caption = "部门"},
                                              {.field = "KCSL", .caption = "库存数量"},
                                              {.field = "YDSL", .caption = "预订数量"},
                                              {.field = "JCSL", .caption = "借出数量"},
                                              {.field = "JRSL", .caption = "借入数量"}};
    QList<GridColumn> columns;
    for (const QString& field : fields.split(' ')) {
        // A field without an entry gets a column that knows nothing but its name. The columns keep
        // the order of the text, which must have single spaces between the names, or an empty
        // field would get a column too.
        const auto found = std::ranges::find(special, field, &GridColumn::field);
        columns << (found == special.end() ? GridColumn{.field = field} : *found);
        // With nothing hidden the split gives one empty text, which equals no field name, so all
        // columns stay visible.
        columns.last().visible = !hidden.split(' ').contains(field);
    }
    return columns;
}

QVariantMap totals(const ReportForm& form) {
    const Dataset& rows = form.rows();
    // Where the user may not see KCJE the variable still exists, but as an empty text, so that its
    // sum isn't given away beside a hidden column.
    return {{"库存合计", maySee(rows.column("KCJE")) ? QVariant(rows.sum("KCJE")) : QVariant("")},
            {"批发合计", rows.sum("PFJE")},
            {"零售合计", rows.sum("LSJE")},
            {"会员合计", rows.sum("HYJE")}};
}

// --- what is done with the current row

// The row's own place and batch where it has them, else the place of the last run.
DrugScope scopeOf(const ReportForm& form) {
    const RowView row = form.rows().current();
    DrugScope scope{.drug = row.text("BM"), .drugName = row.text("MC")};
    // Code and name come from the same source, so they can't belong to different places. A row of
    // stockRows has BMBM and CKBM itself; one of stockByDrug has neither and takes what the report
    // was last run with, not what has been entered in the filters since.
    const auto place = [&](const QString& code, const QString& name) {
        return row.has(code) ? std::pair(row.text(code), row.text(name))
                             : std::pair(form.asked().value(code), form.asked().names.value(code));
    };
    std::tie(scope.department, scope.departmentName) = place("BMBM", "BMMC");
    std::tie(scope.storehouse, scope.storehouseName) = place("CKBM", "CKMC");
    // The summed rows have no SCPH, and for them the batch keeps its default.
    if (row.has("SCPH"))
        scope.batch = row.text("SCPH");
    return scope;
}

// Receipts are opened only with the right SEE_CB, the one that also guards the cost columns. The
// other kinds open without this test.
ReportCommand records(const QString& name, const QString& text, DrugRecords kind) {
    return {.name = name, .text = text, .run = [kind](ReportForm& form) {
                if (kind != DrugRecords::Receipts || hasOtherRight("SEE_CB"))
                    ShowDrugRecords(&form, kind, scopeOf(form));
            }};
}

void cleanUp(ReportForm& form) {
    // The right is tested first, so a user without it is never asked to confirm. What is deleted
    // doesn't depend on the filters or the current row: deleteEmptyStock is told nothing about
    // them.
    if (LacksRight(&form, "KCTZ") || !Confirm(&form, "您确信要删除库存数量为零的药品吗?"))
        return;
    deleteEmptyStock();
    MsgBox(&form, "删除成功！", "提示：", QMessageBox::Information);
}

QList<ReportCommand> stockCommands() {
    QList<ReportCommand> commands = {ledgerCommand([](ReportForm& form) {
        // Without a current row there is no drug to show, and scopeOf mustn't be called.
        if (form.rows().current())
            showDrugLedger(&form, scopeOf(form));
    })};
    // The command exists only if openReplenishment is set when the report is defined; setting it
    // later doesn't add the command to a form already defined.
    if (openReplenishment)
        commands << ReportCommand{"tbBH", "list-add", "补货[&B]",
                                  [](ReportForm& form) { openReplenishment(&form); }};
    return commands << ReportCommand{"tbDelete", "edit-delete", "删除[&D]", cleanUp};
}

// What the detail and the summary have in common. The number makes both the name and the print
// code, as "008" gives TFormKc008 and KC008. The caller must still set filters, columns and rows;
// its rows must have BM and MC, which scopeOf reads, and the four amounts that totals sums.
ReportDefinition stockList(const QString& number, const QString& caption, const ReportCommand& ownCommand) {
    return {
        .name = "TFormKc" + number,
        .caption = caption,
        .printCode = "KC" + number,
        .tree = drugCategoryTree(),
        .ownLayout = true,
        .sortable = true,
        .sums = quantities + QStringList{"KCJE", "PFJE", "LSJE", "HYJE"},
        .searchFields = DrugSearchFields(),
        .matches = [](const RowView& row, const QString& field,
                      const QString& text) { return DrugSearchFilter(field, text)(row); },
        .commands = stockCommands(),
        .rowCommands = {records("RKJL", "采购记录(&J)", DrugRecords::Receipts),
                        records("YDJL", "预订记录(&Y)", DrugRecords::Reservations),
                        records("XSJL", "销售记录(&X)", DrugRecords::Sales),
                        records("JCJL", "借出记录(&C)", DrugRecords::Lent),
                        records("JRJL", "借入记录(&R)", DrugRecords::Borrowed),
                        records("KCFB", "库存分布(&F)", DrugRecords::Distribution), ownCommand},
        .hint = picturesHint,
        .activated = [](ReportForm& form, const RowView& row) { ShowDrugPictures(&form, row.text("BM")); },
        .title = [caption](const ReportRequest& asked) { return titleWithPlace(caption, asked); },
        .footer = "制表日期:",
        .landscape = true,
        .variables = totals,
    };
}

// --- batch by batch

Dataset stockRows(const ReportRequest& asked) {
    const bool ofDepartment = asked.value("DJ") == "T";
    // A department's price counts only if it is neither null nor zero: with P.LSJ = 0 and Y.LSJ =
    // 12.5 the row shows 12.5. P exists in the query only if ofDepartment is true, so the two must
    // be decided by the same flag.
    const auto price = [ofDepartment](const QString& column) {
        return ofDepartment ? QString("coalesce(nullif(P.%1, 0), Y.%1)").arg(column) : "Y." + column;
    };
    // The supplier is tested on the batch here, while stockByDrug tests the one of the drug.
    Condition where = wantedRows(asked);
    where += wantedDrugs(asked);
    where += sameAs(asked, "GHSBM", "K.DWBM");
    // BMBM, CKBM and YXQX have no column in the grid but must be selected: scopeOf needs the first
    // two, expiryColour the third.
    QString sql =
        QString("select %1, K.SCPH, K.SCRQ, K.YXQX, K.YXQZ, K.KCSL, K.YDSL, K.JCSL, K.JRSL, K.KYSL, K.CBJJ, "
                "%2 as PFJ, %3 as LSJ, %4 as HYJ, K.KCJE, %2 * K.KCSL as PFJE, %3 * K.KCSL as LSJE, "
                "%4 * K.KCSL as HYJE, K.DWMC, K.BMBM, coalesce(B.MC, K.BMBM) as BMMC, K.CKBM, K.CKMC, "
                "K.HWBH, K.BZ "
                "from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM left join BM_BM B on B.BM = K.BMBM")
            .arg(drugFields, price("PFJ"), price("LSJ"), price("HYJ"));
    // A left join, since a batch whose department has no price of its own must stay in the list
    // with the drug's price.
    if (ofDepartment)
        sql += " left join YP_Price P on P.BMBM = K.BMBM and P.YPBM = K.YPBM";
    Dataset found = FormDM->MainConnection->selectMany(
        sql + whereOf(where) + " order by K.BMBM, Y.LB, Y.BM, K.SCPH", where.values, "KC_KCDTB");
    // An empty amount is skipped and stays empty instead of being overwritten with a rounded
    // figure.
    for (int i = 0; i < found.count(); ++i) // what a gram costs has parts of cents, which the rows don't show
        for (const char* value : {"PFJE", "LSJE", "HYJE"})
            if (const Row row = found.at(i); !row.isEmpty(value))
                row.set(value, RoundMoney(row.number(value)));
    found.acceptChanges();
    return found;
}

void correctCurrentRow(ReportForm& form) {
    correctStock(&form, scopeOf(form));
}

// --- the batches of one drug

ReportDefinition batchDetail(const DrugScope& scope) {
    // The request of the form is ignored. The scope is captured by value, because the form runs
    // this after batchDetail has returned, and each run shows the same drug and place.
    const auto rows = [scope](const ReportRequest&) {
        // Dresses the scope up as a request, so that the conditions used by the other reports can
        // be used here too. An empty storehouse code sets no limit.
        const ReportRequest place{.values = {{"BMBM", scope.department}, {"CKBM", scope.storehouse}}};
        Condition where{"K.YPBM = ?", {scope.drug}};
        where += inStockOfDepartments(place, "K.BMBM", Departments::Alone);
        where += sameAs(place, "CKBM", "K.CKBM");
        // The condition can follow the word where directly, as the test of YPBM keeps it from
        // being empty. BM, MC and the two place codes aren't shown, but a double click hands them
        // to the correction through scopeOf.
        return FormDM->MainConnection->select(
            "select Y.BM, Y.MC, K.BMBM, coalesce(B.MC, K.BMBM) as BMMC, K.CKBM, K.CKMC, K.SCPH, K.SCRQ, "
            "K.YXQZ, K.KCSL, "
            "K.YDSL, "
            "K.JCSL, K.JRSL, K.KYSL, K.CBJJ, K.KCJE from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM "
            "left join BM_BM B on B.BM = K.BMBM where " +
                where.sql + " order by K.BMBM, K.CKBM, K.SCPH",
            where.values, "KC_KCDTB");
    };
    return {.name = "TFormKc004",
            .caption = "批号明细(品名:" + scope.drugName + ")",
            .asksNothing = true,
            .opened = [](ReportForm& form) { form.run(); },
            .columns = columnsOf("BMMC CKMC SCPH SCRQ YXQZ KCSL YDSL JCSL JRSL KYSL CBJJ KCJE"),
            .rows = rows,
            .hint = "双击－库存调整",
            .activated = [](ReportForm& form, const RowView&) { correctCurrentRow(form); },
            .landscape = true};
}

// --- summed by drug

ReportFilter marketingFilter() {
    // The names serve as the values too, as stockByDrug compares the choice with Y.YXFL. They are
    // read each time the summary is defined.
    const Dataset found =
        FormDM->MainConnection->select("select MC from BM_YXFL where QY_FLAG = 'T' order by BM");
    QStringList names;
    for (int i = 0; i < found.count(); ++i)
        names << found.at(i).text("MC");
    ReportFilter filter = textFilter("YXFL", "营销分类：", names);
    filter.box.name = "ComboBox_YXFL";
    return filter;
}

void addValues(Dataset& drugs) {
    // Works on the sums, so the columns that the query can't deliver are added first and then
    // filled row by row.
    drugs.addColumn({.name = "CBJJ", .type = FieldType::Decimal, .caption = "成本均价"});
    for (const char* field : {"PFJE", "LSJE", "HYJE", "MLL"})
        drugs.addColumn({.name = field, .type = FieldType::Decimal});
    for (int i = 0; i < drugs.count(); ++i) {
        const Row row = drugs.at(i);
        const Holding held{row.number("KCSL"), row.number("KCJE")};
        // With next to nothing in stock, or less, there is no cost of one unit and the cell stays
        // empty.
        if (const auto cost = held.cost())
            row.set("CBJJ", *cost);
        // The summed quantity times the drug's own price; prices of departments play no part in
        // the summary.
        for (const auto& [value, price] : {std::pair("PFJE", "PFJ"), {"LSJE", "LSJ"}, {"HYJE", "HYJ"}})
            row.set(value, RoundMoney(held.quantity * row.number(price)));
        // Reads the LSJE set just above, so it must come after that loop. Retail 200 and cost 150
        // give the margin 50 of 200. Without a positive retail value there is nothing to divide
        // by, and MLL stays empty.
        if (const double retail = row.number("LSJE"); retail > 0)
            row.set("MLL", percentage(retail - held.amount, retail));
    }
    drugs.acceptChanges();
}

// On the shelf where all of it lies, be it another one than in the main shop.
Dataset stockByDrug(const ReportRequest& asked) {
    // The conditions are kept apart because they go to different places: rows choose what is
    // summed, drugs choose among the sums.
    const Condition rows = wantedRows(asked);
    Condition drugs = wantedDrugs(asked);
    drugs += sameAs(asked, "GHSBM", "Y.GHSBM");
    drugs += sameAs(asked, "YXFL", "Y.YXFL");
    // HW1 leaves out empty shelves and HW2 doesn't, but an empty text never is the maximum beside
    // a real one. Batches on A and on none give A and A, hence A. Batches on A and B differ, and
    // with no shelf at all HW1 is null; both fall back to Y.HWBH. The values must be bound in the
    // order of the text, so those of the inner condition come first.
    Dataset found = FormDM->MainConnection->selectMany(
        QString("select %1, K.KCSL, K.YDSL, K.JCSL, K.JRSL, K.KYSL, Y.PFJ, Y.LSJ, Y.HYJ, K.KCJE, "
                "case when K.HW1 = K.HW2 then K.HW1 else Y.HWBH end as HWBH from "
                "(select YPBM, sum(KCSL) as KCSL, sum(YDSL) as YDSL, sum(JCSL) as JCSL, sum(JRSL) as JRSL, "
                "sum(KYSL) as KYSL, sum(KCJE) as KCJE, "
                "min(case when KCSL <> 0 then nullif(HWBH, '') end) as HW1, "
                "max(case when KCSL <> 0 then HWBH end) as HW2 from KC_KCDTB K%2 group by YPBM) K "
                "join BM_YP Y on Y.BM = K.YPBM%3 order by Y.LB, Y.BM")
            .arg(drugFields, whereOf(rows), whereOf(drugs)),
        rows.values + drugs.values, "KC_KCDTB");
    addValues(found);
    return found;
}

} // namespace

QString titleWithPlace(const QString& title, const ReportRequest& asked) {
    return (asked.isLimited("BMBM") ? "【" + asked.names.value("BMBM") + "】" : QString()) + title +
           (asked.isLimited("CKBM") ? "(" + asked.names.value("CKBM") + ")" : QString());
}

ReportDefinition stockDetail() {
    // Static, so that the handler below can use it without a capture after this function has
    // returned.
    static const QString settings = "FormKc008";
    ReportFilter prices = checkFilter("DJ", "分部门显示售价");
    prices.box.name = "CheckBox_Price";
    // Starts as the user left it: the handler of changes keeps the box under the same key.
    prices.preset = FormDM->DefaultIni.flag(settings, "DJ", false) ? "T" : "F";

    ReportDefinition report = stockList("008", "药品库存明细表",
                                        {.name = "KCTZ", .text = "库存调整(&T)", .run = correctCurrentRow});
    report.filters = stockFilters("报表显示类型：", prices);
    report.changed = [](ReportForm& form, const QString& field) {
        if (field == "DJ")
            FormDM->DefaultIni.keep(settings, "DJ", form.request().value("DJ") == "T");
    };
    report.columns = columnsOf("BM TM MC TYMC GG JXMC CDMC SCCJ PZWH JLDW SCPH SCRQ YXQZ KCSL YDSL JCSL JRSL "
                               "KYSL CBJJ PFJ LSJ HYJ KCJE PFJE LSJE HYJE DWMC BMMC CKMC HWBH BZ",
                               "TM TYMC PZWH SCRQ YDSL JCSL JRSL KYSL PFJ LSJ HYJ");
    report.rows = stockRows;
    report.countField = "BM";
    report.textColour = [](const ReportForm&, const RowView& row) { return expiryColour(row); };
    report.legend = expiryLegend;
    return report;
}

ReportDefinition stockSummary() {
    ReportDefinition report = stockList("001", "药品库存汇总表",
                                        {.name = "PHMX", .text = "批号明细(&P)", .run = [](ReportForm& form) {
                                             showReport(&form, batchDetail(scopeOf(form)), {980, 380});
                                         }});
    report.filters = stockFilters("显示类型：", marketingFilter());
    report.opened = [](ReportForm& form) { form.grid()->countText = "共[%1]个品种"; };
    // CBJJ, PFJE, LSJE, HYJE and MLL aren't in the query but come from addValues.
    report.columns = columnsOf("BM TM MC TYMC GG JXMC CDMC SCCJ PZWH JLDW KCSL YDSL JCSL JRSL KYSL CBJJ PFJ "
                               "LSJ HYJ KCJE PFJE LSJE HYJE MLL HWBH",
                               "TYMC");
    report.rows = stockByDrug;
    report.countField = "MC";
    return report;
}
