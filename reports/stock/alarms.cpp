/*
 * Builds two warnings about the stock: batches that expire soon or have expired, and drugs whose
 * stock lies beyond a limit. Both let the user choose between two kinds of alarm and narrow the
 * stock by the same condition on department and storehouse. The expiry report shows the rows of
 * one query as they come. The level report reads limits and stock together, keeps the drugs beyond
 * the chosen limit, and lists the batches of the current one in a second grid below. That grid is
 * made when the report opens, and each run then calls the handler set there.
 */
#include "core/rules/context.h"
#include "masterdata/lookup/lists.h"
#include "reports/stock/stockreports.h"
#include "reports/sumsheet.h"

#include <QBoxLayout>
#include <QGroupBox>

namespace {

// These texts are what the user sees, what the Kind filter returns and what the code compares
// with, and they also go into the titles. Changing one changes all of that together.
const QString near = "近效期药品", expired = "已过期药品";
const QString below = "下限报警", above = "上限报警";

// Makes the Kind filter of either report. The first text is preset, so the list must not be empty.
ReportFilter alternatives(const QStringList& texts) {
    return {.box = {.field = "Kind",
                    .caption = "报警类型：",
                    .kind = FieldKind::Radio,
                    .choices = choicesOf(texts)},
            .preset = texts.first()};
}

// Alarms are for those who keep the stock: a department is meant without those below it.
Condition inStock(const ReportRequest& asked) {
    // The fields carry the alias K, so a query that uses this condition has to read KC_KCDTB under
    // that name.
    Condition where = inStockOfDepartments(asked, "K.BMBM", Departments::Alone);
    where += sameAs(asked, "CKBM", "K.CKBM");
    return where;
}

// Does nothing when there is no current row. The field is passed in because the two reports hold
// the drug's code under different names, BM and YPBM.
void showPictures(ReportForm& form, const RowView& row, const QString& field) {
    if (row)
        ShowDrugPictures(&form, row.text(field));
}

// --- expiry

Condition expiring(const ReportRequest& asked, const QDate& today) {
    // The comparison is strict: a batch dated today is not yet expired and still counts among
    // those near expiry.
    if (asked.value("Kind") == expired)
        return {"K.YXQZ < ?", {today}};
    // The flag tells a typed 0 from an empty or unreadable entry; toInt returns 0 for both.
    bool given = false;
    const int days = asked.value("Days").toInt(&given);
    // Both ends count: 30 days from 1 May cover 1 May to 31 May, and 0 days mean today alone. The
    // upper end is capped so that a very large number still gives a date with a four-digit year.
    if (given)
        return {"K.YXQZ >= ? and K.YXQZ <= ?", {today, std::min(today.addDays(days), QDate(9999, 12, 31))}};
    // Without a number of days each drug's own JXQX decides: with 90 there, a batch with 0 to 90
    // days left is listed and one with 91 is not.
    return {"julianday(K.YXQZ) - julianday(?) between 0 and Y.JXQX", {today}};
}

// Lists single batches, not sums, and skips drugs whose YXQX isn't above zero. A department
// without a record is shown by its code, and a batch without a HWBH of its own takes the drug's.
Dataset expiringBatches(const ReportRequest& asked) {
    Condition where{"K.KCSL > 0 and Y.YXQX > 0", {}};
    where += inStock(asked);
    where += expiring(asked, FormDM->MainConnection->now().date());
    where += withAllBelow(asked, "LB", "Y.LB");
    where += visibleDrugs("Y.BJ");
    return FormDM->MainConnection->select(
        "select Y.BM, Y.MC, Y.GG, Y.JXMC, Y.SCCJ, K.SCPH, K.SCRQ, Y.YXQX, K.YXQZ, Y.JLDW, K.KCSL, K.CBJJ, "
        "K.KCJE, K.BMBM, coalesce(B.MC, K.BMBM) as BMMC, K.CKBM, K.CKMC, "
        "coalesce(nullif(K.HWBH, ''), Y.HWBH) as HWBH from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM "
        "left join BM_BM B on B.BM = K.BMBM where " +
            where.sql + " order by K.BMBM, K.CKBM, Y.LB, Y.BM",
        where.values, "KC_KCDTB");
}

// Puts the department in front in brackets and the storehouse and kind of alarm behind, joined by
// dashes. A place that isn't limited is left out.
QString expiryTitle(const ReportRequest& asked) {
    QString title = "药品近效期报警表";
    if (asked.isLimited("BMBM"))
        title.prepend("【" + asked.names.value("BMBM") + "】");
    if (asked.isLimited("CKBM"))
        title += "－" + asked.names.value("CKBM");
    return title + "－" + asked.value("Kind");
}

// --- stock levels

// Whoever has but one means it with "全部", too.
QString departmentMeant(const ReportRequest& asked) {
    // Settles whose limits apply when the filter names no department. It returns an empty text if
    // the list holds none or several. The stock itself is not narrowed by this, only by inStock.
    if (asked.isLimited("BMBM"))
        return asked.value("BMBM");
    const Dataset own = LoadDepartmentList({.withSections = false});
    return own.count() == 1 ? own.at(0).text("BM") : QString();
}

// The drugs that are kept between limits, with what there is of them. A department's own limits go before
// those of the drug.
Dataset limitedDrugs(const ReportRequest& asked) {
    // The stock is summed in a subquery joined from the left, so a drug with nothing in stock
    // stays in and can be reported as short. If the department has a row of its own, both limits
    // come from it, even where one is 0; they are not mixed with the drug's. The values go in the
    // order of the marks: stock, department, outer condition. Both texts are put in by one call of
    // arg, so a percent sign in the first can't be taken for a place of the second.
    const Condition stock = inStock(asked);
    Condition where{"Y.MAX_KC > 0 and Y.QY_FLAG = 'T'", {}};
    where += withAllBelow(asked, "LB", "Y.LB");
    where += sameAs(asked, "GHSBM", "Y.GHSBM");
    where += visibleDrugs("Y.BJ");
    return FormDM->MainConnection->select(
        QString("select Y.BM as YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, "
                "case when D.YPBM is null then Y.MIN_KC else D.MIN_KC end as MINSL, "
                "case when D.YPBM is null then Y.MAX_KC else D.MAX_KC end as MAXSL, J.KCSL from BM_YP Y "
                "left join (select K.YPBM, sum(K.KCSL) as KCSL from KC_KCDTB K%1 group by K.YPBM) J "
                "on J.YPBM = Y.BM left join YP_KCYJ D on D.YPBM = Y.BM and D.BMBM = ? where %2 order by Y.BM")
            .arg(whereOf(stock), where.sql),
        stock.values + QVariantList{departmentMeant(asked)} + where.values, "KC_KCDTB");
}

// Tells how far the stock lies beyond the chosen limit, positive when it does. With a minimum of
// 20 and 5 in stock it gives 15; with a maximum of 100 and 130 in stock, 30. A limit of 0 or less
// means none and gives 0.
double difference(const RowView& drug, const QString& kind) {
    const double stock = drug.number("KCSL"), least = drug.number("MINSL"), most = drug.number("MAXSL");
    if (kind == below)
        return least > 0 ? least - stock : 0;
    return most > 0 ? stock - most : 0;
}

const QList<GridColumn> levelColumns = {{.field = "YPBM", .width = 90},
                                        {.field = "YPMC", .width = 170},
                                        {.field = "YPGG"},
                                        {.field = "JXMC"},
                                        {.field = "SCCJ"},
                                        {.field = "JLDW"},
                                        {.field = "MAXSL", .caption = "最高库存"},
                                        {.field = "MINSL", .caption = "最低库存"},
                                        {.field = "KCSL", .caption = "当前库存"},
                                        {.field = "CYSL", .caption = "差异数量"}};

Dataset stockOutsideLimits(const ReportRequest& asked) {
    Dataset rows = emptyRows(levelColumns);
    const Dataset drugs = limitedDrugs(asked);
    for (int i = 0; i < drugs.count(); ++i) {
        const double missing = snapped(difference(drugs.at(i), asked.value("Kind")));
        // Stock that exactly meets its limit gives 0 and raises no alarm.
        if (missing <= 0)
            continue;
        const Row row = rows.append();
        row.copyFrom(drugs.at(i));
        // A drug without stock rows has null here from the left join. Writing the number puts a
        // figure in the cell instead of leaving it empty.
        row.set("KCSL", drugs.at(i).number("KCSL"));
        row.set("CYSL", missing);
    }
    return rows;
}

// Uses the same department and storehouse as the report, so the batches belong to the stock summed
// above. The partner is joined from the left, so a batch without a known one is still listed.
Dataset batchesOf(const ReportRequest& asked, const RowView& drug) {
    Condition where{"K.YPBM = ? and K.CKBM <> ''", {drug.value("YPBM")}}; // reservations lie nowhere
    where += inStock(asked);
    return FormDM->MainConnection->select("select K.SCPH, K.SCRQ, K.YXQZ, K.KCSL, W.BM, W.MC, W.DZ, W.DH, "
                                          "W.SJ from KC_KCDTB K left join BM_WLDW W "
                                          "on W.BM = K.DWBM where " +
                                              where.sql + " order by K.SCPH",
                                          where.values, "KC_KCDTB");
}

// Below the report, those of its current drug.
void showBatches(ReportForm& form) {
    // Static because the handler set below uses the list without capturing it, long after this
    // function has returned.
    static const QList<GridColumn> columns = {
        {.field = "SCPH"},
        {.field = "SCRQ"},
        {.field = "YXQZ"},
        {.field = "KCSL", .caption = "库存数量"},
        {.field = "BM", .caption = "供货商编码", .width = 90, .right = "SEE_GHS"},
        {.field = "MC", .caption = "供货商名称", .width = 200, .right = "SEE_GHS"},
        {.field = "DZ", .caption = "地址", .width = 180, .right = "SEE_GHS"},
        {.field = "DH", .caption = "电话", .width = 120, .right = "SEE_GHS"},
        {.field = "SJ", .caption = "手机", .width = 110, .right = "SEE_GHS"}};
    // The grid gets a bare pointer to this dataset, and the copy of the shared pointer in the
    // moved handler keeps it alive. New batches must therefore be assigned into the same object;
    // another object in its place would leave the grid with the old one.
    const auto batches = std::make_shared<Dataset>(emptyRows(columns)); // for their titles
    auto* grid = new DataGrid(batches.get(), columns);
    grid->setObjectName("DBGridEh2");
    // A batch row holds no drug code, so the pictures are looked up by the current row of the
    // upper grid.
    grid->activated = [&form](const Row&, const QString&) {
        showPictures(form, form.rows().current(), "YPBM");
    };
    // Follows the upper grid's current row. Without one, the lower grid gets empty rows with the
    // same columns instead of keeping the last drug's batches.
    form.grid()->moved = [&form, batches] {
        const RowView drug = form.rows().current();
        *batches = drug ? batchesOf(form.asked(), drug) : emptyRows(columns);
    };
    auto* panel = new QGroupBox("当前行药品库存明细");
    (new QVBoxLayout(panel))->addWidget(grid);
    form.placeAroundGrid(nullptr, panel);
}

QString levelTitle(const ReportRequest& asked) {
    return titleWithPlace("药品库存" + asked.value("Kind") + "表", asked);
}

} // namespace

ReportDefinition expiryAlarm() {
    // There is no preset, so the field starts empty and each drug's own span applies until a
    // number is typed.
    const ReportFilter days{.box = {.field = "Days", .caption = "指定近效期(天)：", .name = "Edit_Day"},
                            .type = FieldType::Int};
    return {
        .name = "TFormKc002",
        .caption = "药品近效期报警表",
        .filters = {{departmentFilter(false), storehouseFilter(), alternatives({near, expired}), days}},
        .tree = drugCategoryTree(),
        .changed =
            [](ReportForm& form, const QString& field) {
                // The number of days has no effect on expired batches, so its field can be used
                // only with the other kind.
                if (field == "Kind")
                    form.enableFilter("Days", form.request().value(field) == near);
            },
        .columns = {{.field = "BM", .caption = "药品编码", .width = 90},
                    {.field = "MC", .caption = "药品名称", .width = 170},
                    {.field = "GG"},
                    {.field = "JXMC"},
                    {.field = "SCCJ"},
                    {.field = "SCPH"},
                    {.field = "SCRQ", .visible = false},
                    {.field = "YXQZ"},
                    {.field = "JLDW"},
                    {.field = "KCSL", .caption = "数量"},
                    {.field = "CBJJ"},
                    {.field = "KCJE"},
                    {.field = "BMMC", .caption = "部门"},
                    {.field = "CKMC"},
                    {.field = "HWBH"}},
        .rows = expiringBatches,
        .ownLayout = true,
        .frozenColumns = 2,
        .sortable = true,
        .countField = "BM",
        .sums = {"KCSL", "KCJE"},
        .textColour =
            [](const ReportForm& form, const RowView& row) {
                // Among expired batches a colour by expiry would tell nothing apart, so the rows
                // get an invalid QColor, which stands for no colour.
                return form.asked().value("Kind") == expired ? QColor() : expiryColour(row);
            },
        .legend = expiryLegend,
        .hint = picturesHint,
        .activated = [](ReportForm& form, const RowView& row) { showPictures(form, row, "BM"); },
        .title = expiryTitle,
        .footer = "制表日期:",
        .landscape = true,
        .paper = paperA3,
    };
}

ReportDefinition stockAlarm() {
    // showBatches has to run at opening, as it sets the moved handler that is called after each
    // run. Without that call the lower grid would still show batches from before the run.
    return {
        .name = "TFormKc003",
        .caption = "药品库存报警表",
        .filters = {{departmentFilter(false), storehouseFilter(), alternatives({below, above}),
                     supplierFilter()}},
        .tree = drugCategoryTree(),
        .opened = showBatches,
        .columns = levelColumns,
        .rows = stockOutsideLimits,
        .ran = [](ReportForm& form) { form.grid()->moved(); },
        .hint = picturesHint,
        .activated = [](ReportForm& form, const RowView& row) { showPictures(form, row, "YPBM"); },
        .title = levelTitle,
        .footer = "制表日期:",
        .landscape = true,
    };
}
