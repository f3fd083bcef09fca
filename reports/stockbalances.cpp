/*
 * Defines two reports that balance each drug over a period: what it began with, what came in and
 * went out, and what is left. Both take the movements from movementSums as pieces of SQL, not as
 * figures, and let a SumSheet add them into the rows of a dataset. The first report spreads them
 * over one column for each kind. The second sums them into opening, increase and decrease, works
 * out the balance, and sets it beside the present stock if the period ends on the business date.
 */
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "reports/drugledger.h"
#include "reports/stockmovements.h"
#include "reports/stockreports.h"
#include "reports/sumsheet.h"

namespace {

Condition costedDrugs(const ReportRequest& asked) {
    // Drugs with any other cost method, or none, appear in neither report.
    Condition drugs{"Y.CB_FLAG in ('A', 'M')", {}};
    drugs += visibleDrugs("Y.BJ");
    drugs += withAllBelow(asked, "LB", "Y.LB");
    return drugs;
}

// The frame of both reports. It leaves rows unset, which the caller must add.
ReportDefinition balanceReport(const QString& code, const QString& caption, const QList<GridColumn>& columns,
                               const ReportFilter& choice) {
    return {.name = "TFormKc" + code,
            .caption = caption,
            .printCode = "KC" + code,
            .period = "本月",
            .filters = {{departmentFilter(false), storehouseFilter()}, {drugCategoryFilter(), choice}},
            .columns = columns,
            .frozenColumns = 2,
            .activated = showsDrugPictures,
            .periodWithTimes = true,
            .landscape = true};
}

// --- increases and decreases by kind

const QList<std::pair<QString, QString>> increases = {{"RK", "入库"}, {"XT", "销退"}, {"DR", "调入"},
                                                      {"BY", "报溢"}, {"PY", "盘盈"}, {"CR", "拆零"},
                                                      {"ZR", "组装"}};
// The codes must match the kind of a movement, as they name the column it is added to. A kind
// missing in both lists would change QM without showing up in a column.
const QList<std::pair<QString, QString>> decreases = {{"XS", "销售"}, {"TH", "退货"}, {"DC", "调出"},
                                                      {"BS", "报损"}, {"PK", "盘亏"}, {"CC", "拆零"},
                                                      {"ZC", "组装"}};
const QString byQuantity = "按数量汇总", byAmount = "按金额汇总";

// The kinds' short names mean other things in the tables, and "BY" is a word of SQL.
QString fieldOf(const QString& kind) {
    return "ZJ_" + kind;
}

QList<GridColumn> changeColumns() {
    // The same columns show quantities or amounts, so there are at least two decimals: 0 for
    // quantities gives 2 here, 3 stays 3.
    const int decimals = std::max(FormDM->QtyDecimals, 2);
    QList<GridColumn> columns = {{.field = "QC", .caption = "期初", .width = 100, .decimals = decimals}};
    for (const auto& [side, kinds] : {std::pair("本期增加|", increases), std::pair("本期减少|", decreases)})
        for (const auto& [kind, name] : kinds)
            columns << GridColumn{
                .field = fieldOf(kind), .caption = side + name, .width = 90, .decimals = decimals};
    columns << GridColumn{.field = "QM", .caption = "期末", .width = 100, .decimals = decimals};
    return columns;
}

Dataset changesByKind(const ReportRequest& asked) {
    const bool amounts = asked.value("Mode") == byAmount;
    // Refused before anything is read, because the choice of amounts turns every column into a
    // cost.
    if (amounts && FormDM->HideCost())
        throw Failure("不好意思，您没有[成本查看权],不能查看[按金额汇总]的数据！");
    Dataset rows = emptyRows(drugsWith(changeColumns()));
    SumSheet sheet(rows);
    for (const MovementSum& moved : movementSums(asked)) {
        if (moved.kind.isEmpty())
            continue;
        const QString value = amounts ? moved.amount : moved.quantity;
        // The brackets make the minus apply to the whole expression and not just to its first
        // term.
        const QString change = (moved.increases ? "(" : "-(") + value + ")";
        // The opening stock is added with its sign, a movement of the period without it, as its
        // column already tells the side. QM gets both with their sign: 10 at first, 5 in RK and 3
        // in XS give 12, and XS shows 3.
        sheet.add(
            {moved.tables,
             moved.where,
             {moved.isOpening ? std::pair(QString("QC"), change) : std::pair(fieldOf(moved.kind), value),
              {"QM", change}}},
            costedDrugs(asked));
    }
    // Taken from changeColumns, so a new kind gets its total without a change here.
    QStringList sums;
    for (const GridColumn& column : changeColumns())
        sums << column.field;
    addTotal(rows, sums, "YPMC", "合  计");
    rows.sort("YPBM");
    return rows;
}

// --- the documents' balance beside the stock

const QString allDrugs = "全部显示", heldDrugs = "不显示库存数量为零的药品",
              differingDrugs = "仅显示库存数量有差异的药品";

QList<GridColumn> analysisColumns() {
    const int quantity = FormDM->QtyDecimals;
    return drugsWith({{.field = "QCSL", .caption = "期初|数量", .decimals = quantity},
                      {.field = "QCJE", .caption = "期初|金额"},
                      {.field = "RKSL", .caption = "本期增加|数量", .decimals = quantity},
                      {.field = "RKJE", .caption = "本期增加|金额"},
                      {.field = "CKSL", .caption = "本期减少|数量", .decimals = quantity},
                      {.field = "CKJE", .caption = "本期减少|金额"},
                      {.field = "JCSL", .caption = "结存|数量", .decimals = quantity},
                      {.field = "CBJJ", .caption = "结存|均价"},
                      {.field = "JCJE", .caption = "结存|金额"},
                      {.field = "KCSL", .caption = "当前库存|数量"},
                      {.field = "KCCY", .caption = "当前库存|差异", .decimals = quantity},
                      {.field = "BZ", .caption = "备注"}});
}

void compareWithStock(Dataset& rows, SumSheet& sheet, const ReportRequest& asked) {
    // The alias M fits the expressions below. Stock rows at zero are left out, so they can't bring
    // in drugs that no document mentions.
    Condition held{"M.KCSL <> 0", {}};
    held += inDepartments(asked, "M.BMBM");
    held += sameAs(asked, "CKBM", "M.CKBM");
    // Must be counted before the stock is added: rows from this index on exist only because of the
    // stock, and get the remark.
    const int documented = rows.count();
    sheet.add({"KC_KCDTB M", held, {{"KCSL", "M.KCSL"}}}, costedDrugs(asked));
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        if (i >= documented)
            row.set("BZ", "该编码在业务单据中不存在！");
        // Rounded first, so that a remainder of the subtraction doesn't pass for a difference. A
        // stock of 12 against a balance of 10 gives 2; where they agree the cell stays empty.
        if (const double difference =
                RoundDecimals(FormDM->QtyDecimals, row.number("KCSL") - row.number("JCSL"));
            difference != 0)
            row.set("KCCY", difference);
    }
}

Dataset analysedStock(const ReportRequest& asked) {
    Dataset rows = emptyRows(analysisColumns());
    SumSheet sheet(rows);
    for (const MovementSum& moved : movementSums(asked)) {
        const QString side = moved.isOpening ? "QC" : moved.increases ? "RK" : "CK";
        // Opening movements of both sides share QC, so the decreases among them are subtracted
        // there. Those of the period have CK to themselves and stay positive.
        sheet.add({moved.tables,
                   moved.where,
                   {{side + "SL", moved.quantity}, {side + "JE", moved.amount}},
                   moved.isOpening && !moved.increases ? -1 : 1},
                  costedDrugs(asked));
    }
    // Runs when all movements are in. QC 80, RK 30 and CK 10 leave 100, and an amount of 250 then
    // makes the average cost 2.5. Without a positive balance there is no average.
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        for (const QString of : {"SL", "JE"})
            row.set("JC" + of,
                    RoundDecimals(4, row.number("QC" + of) + row.number("RK" + of) - row.number("CK" + of)));
        if (row.number("JCSL") > 0)
            row.set("CBJJ", RoundDecimals(FormDM->PriceDecimals, row.number("JCJE") / row.number("JCSL")));
    }
    // The stock table knows only the present, so it can be compared only with a balance up to
    // today. It needs the JCSL worked out above.
    if (asked.period.to == FormDM->BusinessDate)
        compareWithStock(rows, sheet, asked);
    // Comes after the comparison, which would otherwise take the total for a drug. CBJJ isn't
    // among the fields, as averages can't be added.
    const Row total = addTotal(rows, {}, "YPMC", "合  计"); // zeros stay
    for (const QString field :
         {"QCSL", "QCJE", "RKSL", "RKJE", "CKSL", "CKJE", "JCSL", "JCJE", "KCSL", "KCCY"})
        if (const double sum = rows.sum(field); sum != 0)
            total.set(field, sum);
    return rows;
}

void showType(Dataset& rows, const QString& type) {
    // Hides rows without removing them, so another type can be shown later. The total was summed
    // before and still includes hidden drugs. Any type other than the first two tests KCCY, which
    // is filled only if the period ends on the business date.
    rows.setFilter([type](const RowView& row) {
        return type == allDrugs || row.number(type == heldDrugs ? "JCSL" : "KCCY") != 0;
    });
    rows.sort("YPBM");
}

} // namespace

ReportDefinition stockChanges() {
    ReportDefinition report =
        balanceReport("007", "药品增减变动情况表", drugsWith(changeColumns()),
                      choiceFilter("Mode", "汇总方式：", choicesOf(QStringList{byQuantity, byAmount})));
    report.rows = changesByKind;
    report.title = [](const ReportRequest& asked) { return "药品增减变动情况表-" + asked.value("Mode"); };
    report.variables = [](const ReportForm& form) {
        return QVariantMap{{"汇总方式", form.asked().value("Mode")}};
    };
    return report;
}

ReportDefinition stockAnalysis() {
    ReportFilter type =
        choiceFilter("Shown", "显示类型：", choicesOf(QStringList{allDrugs, heldDrugs, differingDrugs}));
    type.preset = heldDrugs;
    ReportDefinition report = balanceReport("005", "药品库存分析表", analysisColumns(), type);
    report.rows = [](const ReportRequest& asked) {
        Dataset rows = analysedStock(asked);
        showType(rows, asked.value("Shown"));
        return rows;
    };
    // Filters the rows already there, without reading the documents again.
    report.changed = [](ReportForm& form, const QString& field) {
        if (field == "Shown")
            showType(form.rows(), form.request().value(field));
    };
    report.costColumns = "[QCJE][RKJE][CKJE][JCJE]";
    report.commands = {{"tbTZ", "view-list-text", "台帐[&T]", [](ReportForm& form) {
                            // A row without a drug code has no ledger to open.
                            if (const RowView row = form.rows().current(); row && !row.text("YPBM").isEmpty())
                                showDrugLedger(form, row.text("YPBM"), row.text("YPMC"));
                        }}};
    return report;
}
