// For each drug, what a period began with, what came and went, and what was left.
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "reports/stock/drugledger.h"
#include "reports/stock/movements.h"
#include "reports/stock/stockreports.h"
#include "reports/sumsheet.h"

namespace {

QList<GridColumn> afterDrug(const QList<GridColumn>& figures) {
    QList<GridColumn> columns = drugColumns();
    // Overwrites the widths of the first six drug columns by position, so drugColumns must return
    // at least six.
    for (int i = 0; const int width : {76, 130, 80, 50, 90, 40}) // leaves the screen to the figures
        columns[i++].width = width;
    return columns + figures;
}

// The total comes first, as having no code; then the drugs by their codes.
class DrugSheet {
public:
    // The total row is added first and stays at index 0 until finished sorts the rows. The drugs
    // wanted are read in one go and indexed by their codes in capitals, so a lookup doesn't depend
    // on case. None of them has a row yet.
    DrugSheet(const QList<GridColumn>& figures, const ReportRequest& asked) : rows(noRows(figures)) {
        addTotal(rows, {}, "YPMC", "合  计");
        Condition where{"CB_FLAG in ('A', 'M')", {}};
        where += visibleDrugs("BJ");
        where += withAllBelow(asked, "LB", "LB");
        drugs_ = FormDM->MainConnection->selectMany(
            "select BM as YPBM, MC as YPMC, GG as YPGG, JXMC, SCCJ, JLDW from BM_YP where " + where.sql,
            where.values);
        for (int i = 0; i < drugs_.count(); ++i)
            wanted_.insert(drugs_.at(i).text("YPBM").toUpper(), {drugs_.at(i)});
    }

    // The figures' short names mean other things in the tables.
    static Dataset noRows(const QList<GridColumn>& figures) {
        QHash<QString, FieldType> types;
        // BZ holds a remark; each other figure is typed as a decimal number here instead of by its
        // name.
        for (const GridColumn& column : figures)
            types.insert(column.field, column.field == "BZ" ? FieldType::Text : FieldType::Decimal);
        return emptyRows(afterDrug(figures), types);
    }

    // Made when it is first needed; none for a drug that isn't asked for.
    Row rowOf(const QString& code, const QStringList& described = {}) {
        // Finds the drug's row, appending and describing it at the first call; later calls return
        // the same row, so figures from many movements gather there. The field list counts only
        // for the call that makes the row. A code outside the wanted drugs gives an empty Row,
        // which callers must test before writing.
        const auto drug = wanted_.find(code.toUpper());
        if (drug == wanted_.end())
            return {};
        if (!drug->row) {
            drug->row = rows.append();
            drug->row.copyFrom(drug->record, described);
        }
        return drug->row;
    }

    // Closes the sheet: fills the total, sorts and hands the rows out. The sums are taken while
    // the total row holds no figures and still lies at index 0, so this is called once, after the
    // last figure is set. A sum of 0 leaves its cell empty.
    Dataset finished(const QStringList& sums) {
        for (const QString& field : sums)
            if (const double sum = rows.sum(field); sum != 0)
                rows.at(0).set(field, sum);
        rows.sort("YPBM");
        return rows;
    }

    Dataset rows;

private:
    // A wanted drug with its record from drugs_ and its row in the report. The row is empty until
    // rowOf makes it, and that is how drugs without movement stay out of the report.
    struct Drug {
        RowView record;
        Row row = {};
    };
    Dataset drugs_;
    QHash<QString, Drug> wanted_;
};

// Adds to what the cell already holds, so several movements of one kind pile up in the same
// figure.
void add(const Row& row, const QString& field, double value) {
    row.set(field, row.number(field) + value);
}

QStringList fieldsOf(const QList<GridColumn>& columns) {
    QStringList fields;
    for (const GridColumn& column : columns)
        fields << column.field;
    return fields;
}

// The frame that both reports share. The caller still has to set rows, and may add titles, filters
// of rows or commands. The choice is taken by value because its box is changed here.
ReportDefinition balanceReport(const QString& number, const QString& caption,
                               const QList<GridColumn>& figures, ReportFilter choice) {
    choice.box.name = "RadioGroup1";
    choice.box.span = 3;
    return {.name = "TFormKc" + number,
            .caption = caption,
            .printCode = "KC" + number,
            .period = "本月",
            .filters = {{departmentFilter(false), storehouseFilter()}, {drugCategoryFilter(), choice}},
            .columns = afterDrug(figures),
            .firstRows = [figures] { return DrugSheet::noRows(figures); },
            .frozenColumns = 2,
            .hint = picturesHint,
            .activated = showsDrugPictures,
            .periodWithTimes = true,
            .landscape = true};
}

// --- increases and decreases by kind

const QString byQuantity = "按数量汇总", byAmount = "按金额汇总";

// The fields QC and QM are worked out by changesByKind. For other movements the field is the name
// in MovementSum::column, so a name given there needs an entry here.
const QList<GridColumn> changeColumns = {
    {"QC", "期初"},          {"RK", "本期增加|入库"},
    {"XT", "本期增加|销退"}, {"DR", "本期增加|调入"},
    {"BY", "本期增加|报溢"}, {"PY", "本期增加|盘盈"},
    {"CR", "本期增加|拆零"}, {"ZR", "本期增加|组装"},
    {"XS", "本期减少|销售"}, {"TH", "本期减少|退货"},
    {"DC", "本期减少|调出"}, {"BS", "本期减少|报损"},
    {"PK", "本期减少|盘亏"}, {"CC", "本期减少|拆零"},
    {"ZC", "本期减少|组装"}, {.field = "TZ", .caption = "本期减少|成本调整", .visible = false},
    {"QM", "期末"}};

Dataset changesByKind(const ReportRequest& asked) {
    const bool amounts = asked.value("Mode") == byAmount;
    // Amounts show costs, so whoever lacks the right is stopped before any movement is read.
    if (amounts && !hasOtherRight("SEE_CB"))
        throw Failure("不好意思，您没有[成本查看权],不能查看[按金额汇总]的数据！");
    DrugSheet sheet(changeColumns, asked);
    for (const MovementSum& sum : movementSums(asked)) {
        const Row row = sheet.rowOf(sum.drug);
        if (!row)
            continue;
        const double value = amounts ? sum.moved.amount : sum.moved.quantity;
        // A kind's own column holds the plain value, while the opening and closing figures need
        // the sign. With an opening of 6, 5 in under RK and 3 out under XS, the row shows 6, 5 and
        // 3, and QM ends at 6 + 5 - 3 = 8.
        const double change = sum.increases ? value : -value;
        // Movements that belong to the opening all go into QC with their sign, whatever their
        // kind.
        add(row, sum.isOpening ? "QC" : sum.column, sum.isOpening ? change : value);
        add(row, "QM", change);
    }
    return sheet.finished(fieldsOf(changeColumns));
}

// Fits the grid to the mode that was run: decimals for prices or for quantities, the captions of
// the opening and closing figures, and TZ, which is shown with amounts alone.
void showMode(ReportForm& form) {
    const bool amounts = form.asked().value("Mode") == byAmount;
    form.grid()->changeColumns([&, figures = fieldsOf(changeColumns)](int, GridColumn& column) {
        if (figures.contains(column.field))
            column.decimals = amounts ? FormDM->PriceDecimals : FormDM->QtyDecimals;
        if (column.field == "TZ")
            column.visible = amounts;
        else if (column.field == "QC")
            column.caption = amounts ? "期初金额" : "期初数量";
        else if (column.field == "QM")
            column.caption = amounts ? "期末余额" : "期末数量";
    });
}

// --- the documents' balance beside the stock

const QString allDrugs = "全部显示", heldDrugs = "不显示库存数量为零的药品",
              differingDrugs = "仅显示库存数量有差异的药品";

// The figures that get a total. CBJJ is left out because average costs can't be added up, and BZ
// because it is text.
const QStringList summed = {"QCSL", "QCJE", "RKSL", "RKJE", "CKSL", "CKJE", "JCSL", "JCJE", "KCSL", "KCCY"};

QList<GridColumn> analysisColumns() {
    const int quantity = FormDM->QtyDecimals;
    return {{.field = "QCSL", .caption = "期初|数量", .decimals = quantity},
            {.field = "QCJE", .caption = "期初|金额", .right = "SEE_CB"},
            {.field = "RKSL", .caption = "本期增加|数量", .decimals = quantity},
            {.field = "RKJE", .caption = "本期增加|金额", .right = "SEE_CB"},
            {.field = "CKSL", .caption = "本期减少|数量", .decimals = quantity},
            {.field = "CKJE", .caption = "本期减少|金额", .right = "SEE_CB"},
            {.field = "JCSL", .caption = "结存|数量", .decimals = quantity},
            {.field = "CBJJ", .caption = "结存|均价", .right = "SEE_CB"},
            {.field = "JCJE", .caption = "结存|金额", .right = "SEE_CB"},
            {.field = "KCSL", .caption = "当前库存|数量"},
            {.field = "KCCY", .caption = "当前库存|差异", .decimals = quantity},
            {.field = "BZ", .caption = "备注", .width = 190}};
}

// Books a holding on one side of the sheet: "QC" leads to QCSL and QCJE. Each side used must
// therefore have both columns.
void add(const Row& row, const QString& side, const Holding& more) {
    add(row, side + "SL", more.quantity);
    add(row, side + "JE", more.amount);
}

using Quantities = QHash<QString, double>; // by the drugs' codes

// Sums the stock by drug, with the codes in capitals as DrugSheet has them. Drugs whose sum rounds
// to nothing are missing from the result, and looking one up with value gives 0.
Quantities presentStock(const ReportRequest& asked) {
    Condition where{"KCSL <> 0", {}};
    where += inStockOfDepartments(asked, "BMBM");
    where += sameAs(asked, "CKBM", "CKBM");
    const Dataset held =
        FormDM->MainConnection->selectMany("select YPBM, sum(KCSL) as KCSL from KC_KCDTB where " + where.sql +
                                               " group by YPBM having round(sum(KCSL), 4) <> 0",
                                           where.values, "KC_KCDTB");
    Quantities quantities;
    for (int i = 0; i < held.count(); ++i)
        quantities.insert(held.at(i).text("YPBM").toUpper(), held.at(i).number("KCSL"));
    return quantities;
}

// Must run after the movements are booked: an empty JCSL then means that no movement reached this
// drug, and the row gets a remark saying so. Drugs that weren't asked for are passed over.
void addPresentStock(DrugSheet& sheet, const Quantities& held) {
    for (const auto& [drug, quantity] : held.asKeyValueRange())
        if (const Row row = sheet.rowOf(drug, {"YPBM"})) {
            row.set("KCSL", quantity);
            if (row.isEmpty("JCSL"))
                row.set("BZ", "该编码在业务单据中不存在！");
        }
}

Dataset analysedStock(const ReportRequest& asked) {
    DrugSheet sheet(analysisColumns(), asked);
    // The stock table knows only the present, so it can be compared with the documents' balance
    // only if the period ends on the business date. For other periods KCSL and KCCY stay empty.
    const bool endsToday = asked.period.to == FormDM->BusinessDate;
    // The stock is read before the movements and again after them, so that drugs whose stock
    // changed in between can be recognised below.
    const Quantities before = endsToday ? presentStock(asked) : Quantities();
    for (const MovementSum& sum : movementSums(asked))
        if (const Row row = sheet.rowOf(sum.drug)) {
            // The opening is booked with its sign, increases and decreases as plain figures on
            // their own sides, and the balance takes the signed change of each: 20 at first, 10 in
            // and 4 out leave 26 in JCSL.
            add(row,
                sum.isOpening   ? "QC"
                : sum.increases ? "RK"
                                : "CK",
                sum.isOpening ? sum.change() : sum.moved);
            add(row, "JC", sum.change());
        }
    const Quantities held = endsToday ? presentStock(asked) : Quantities();
    addPresentStock(sheet, held);
    // Starts at 1 to pass over the total, which finished fills later. The rows aren't sorted yet,
    // so it is sure to be at 0.
    for (int i = 1; i < sheet.rows.count(); ++i) {
        const Row row = sheet.rows.at(i);
        const Holding left{row.number("JCSL"), row.number("JCJE")};
        // The average cost may be absent for a holding; CBJJ then stays empty.
        if (const auto cost = left.cost())
            row.set("CBJJ", *cost);
        // Stock less balance, so a negative figure means that less is there than the documents
        // say: 24 in stock against 26 gives -2.
        const double difference =
            RoundDecimals(FormDM->QtyDecimals, snapped(row.number("KCSL") - left.quantity));
        // What was sold while the documents were read would seem to be missing.
        const QString drug = row.text("YPBM").toUpper();
        // If the first reading gave 26 and the second 24, the drug moved meanwhile and no
        // difference is shown. A drug missing from both readings counts as 0 in each, so its
        // difference is shown.
        if (endsToday && difference != 0 && before.value(drug) == held.value(drug))
            row.set("KCCY", difference);
    }
    return sheet.finished(summed);
}

// Decides for one row whether it is shown. The second choice looks at JCSL, the documents' balance
// at the end of the period, not at the present stock; the third looks at KCCY. Figures below zero
// count as present in both.
bool isOfType(const RowView& row, const QString& type) {
    return type == allDrugs || row.number(type == heldDrugs ? "JCSL" : "KCCY") != 0;
}

// Opens the ledger for the current drug with the department, storehouse and period set in the
// filters. The total row has no code, so nothing opens for it.
void showLedger(ReportForm& form) {
    const ReportRequest now = form.request();
    if (const RowView row = form.rows().current(); row && !row.isEmpty("YPBM"))
        showDrugLedger(
            &form,
            {.drug = row.text("YPBM"), .department = now.value("BMBM"), .storehouse = now.value("CKBM")},
            now.period);
}

} // namespace

ReportDefinition stockChanges() {
    ReportFilter mode = radioFilter("Mode", "汇总方式：", choicesOf(QStringList{byQuantity, byAmount}));
    mode.isGrouping = true;
    ReportDefinition report = balanceReport("007", "药品增减变动情况表", changeColumns, mode);
    report.rows = changesByKind;
    report.ran = showMode;
    // The caption is copied into the function, because the local report is gone by the time a
    // title is asked for.
    report.title = [caption = report.caption](const ReportRequest& asked) {
        return caption + "-" + asked.value("Mode");
    };
    report.variables = [](const ReportForm& form) {
        return QVariantMap{{"汇总方式", form.asked().value("Mode")}};
    };
    // Names the columns whose heading or visibility showMode changes with the mode.
    report.changingTitles = {{"QC", "期初标题"}, {"TZ", "成本调整标题"}, {"QM", "期末标题"}};
    return report;
}

ReportDefinition stockAnalysis() {
    ReportFilter type =
        radioFilter("Shown", "显示类型：", choicesOf(QStringList{allDrugs, heldDrugs, differingDrugs}));
    // Starts with the drugs that have a balance; the others are worked out as well and come into
    // view with "全部显示".
    type.preset = heldDrugs;
    ReportDefinition report = balanceReport("005", "药品库存分析表", analysisColumns(), type);
    // The figures listed are the same ones that finished adds up for the total row.
    report.rowFilter = RowFilter{"Shown", isOfType, "YPBM", summed};
    report.rows = analysedStock;
    report.commands = {ledgerCommand(showLedger)};
    return report;
}
