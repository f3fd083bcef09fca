/*
 * Builds four reports that have drugs at their centre: prescription sales by drug, one supplier's
 * purchases, sales and stock, drugs in stock that sell little, and the sale lines of one drug.
 * Each definition names its filters and columns and hands over a function that gets the request
 * and returns the rows. Two of these functions sum in passes through a SumSheet keyed by YPBM; the
 * other two leave the work to a single SQL statement. drugsOf supplies the drug conditions for
 * three of them, and auditedIn the document conditions for all four.
 */
#include "core/rules/context.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

const QList<std::pair<QString, QString>> soldSums = {
    {"XSSL", "M.SL"}, {"XSJE", "M.JE"}, {"XSCB", "M.XSCB"}, {"XSML", "M.XSML"}};
const QString picturesHint = "双击－显示药品图例(片)";

Condition drugsOf(const ReportRequest& asked) {
    Condition drugs = visibleDrugs("Y.BJ");
    drugs += withAllBelow(asked, "LB", "Y.LB");
    drugs += sameAs(asked, "GHSBM", "Y.GHSBM");
    return drugs;
}

// The list is only an offer: freeText lets a name be typed that is not in it, and with no choices
// given the box is simply a field to type in.
ReportFilter typedFilter(const QString& field, const QString& caption, const QList<Choice>& choices = {}) {
    return {.box = {.field = field,
                    .caption = caption,
                    .kind = FieldKind::Combo,
                    .name = "ComboBox_" + field,
                    .choices = choices,
                    .freeText = true}};
}

// The statement must return its text as MC, whatever the column is called in the table. The empty
// first entry stands for no choice.
QList<Choice> namesOf(const QString& sql, const QVariantList& values) {
    const Dataset found = FormDM->MainConnection->select(sql, values);
    QStringList names = {""};
    for (int i = 0; i < found.count(); ++i)
        names << found.at(i).text("MC");
    return choicesOf(names);
}

QList<Choice> prescriptionTerms(const QString& kind) {
    return namesOf("select MC from BM_CF where BM = ? order by XH", {kind});
}

QList<Choice> staffAt(const QString& post, const ReportRequest& asked) {
    // The post is searched for anywhere in GW, so somebody holding several posts is found under
    // each of them.
    Condition where{"GW like ?", {"%" + post + "%"}};
    where += sameAs(asked, "BMBM", "BMBM");
    return namesOf("select MC from BM_YG where " + where.sql + " order by BMBM, BM", where.values);
}

const QString prescribing = "处方开据岗", dispensing = "处方调配岗";

void offerStaff(ReportForm& form, const QString& field) {
    // Other filters do not affect the staff lists, so only a change of department costs the two
    // queries.
    if (field != "BMBM")
        return;
    auto* boxes = form.findChild<FieldForm*>();
    boxes->setChoices("CFYS", staffAt(prescribing, form.request()));
    boxes->setChoices("TPRY", staffAt(dispensing, form.request()));
}

Dataset prescribedDrugs(const QList<GridColumn>& columns, const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    for (const QString field : {"CFYS", "SFYS", "TPRY", "CFLX", "CFLY"})
        where += sameAs(asked, field, "C." + field);
    Dataset rows = emptyRows(columns);
    SumSheet(rows, "YPBM")
        .addByDrug({linesOf("XSD") + " join CFD_ZB C on C.ID = Z.ID_CFD", where, soldSums}, drugsOf(asked));
    // The total has to come before the ratio loop, so that its margin is worked out from the sums.
    // Profits of 30 on 100 and 10 on 300 give 40 / 400 = 10%, not the mean of 30% and 3.33%.
    addTotal(rows, {"XSSL", "XSJE", "XSCB", "XSML"}, "YPMC", "合  计");
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i); row.number("XSJE") > 0)
            row.set("XSMLL", percentage(row.number("XSML"), row.number("XSJE")));
    rows.sort("YPBM");
    return rows;
}

// The supplier is that of the drug's record, whichever partner the documents name.
Dataset drugsOfSupplier(const QList<GridColumn>& columns, const ReportRequest& asked) {
    // Without a supplier the sums would run over the drugs of all of them, so the request is
    // refused before a query is made.
    if (!asked.isLimited("GHSBM"))
        throw Failure("请选择供货商！");
    const Condition bought = auditedIn(asked);
    // Purchases and sales share period and department, hence the copy. Stock has its own condition
    // with the department but no period, so it does not follow the dates asked for.
    Condition sold = bought, held{"(M.KCSL <> 0 or M.KCJE <> 0)", {}};
    // The payment method is asked of sales and their returns only; choosing one leaves purchases
    // and stock as they were.
    sold += sameAs(asked, "JSFSBM", "Z.JSFSBM");
    held += inDepartments(asked, "M.BMBM");
    const QList<std::pair<QString, QString>> boughtSums = {{"RKSL", "M.SL"}, {"RKJE", "M.JE"}};
    // All four passes land in one row per drug. Receiving 100 and sending back 20 gives RKSL 80.
    const QList<SumPass> passes = {{linesOf("RKD"), bought, boughtSums},
                                   {linesOf("THD"), bought, boughtSums, -1},
                                   {linesOf("XSD"), sold, soldSums},
                                   {linesOf("XTD"), sold, soldSums, -1}};
    Dataset rows = emptyRows(columns);
    SumSheet sheet(rows, "YPBM");
    Condition drugs = drugsOf(asked);
    for (const SumPass& pass : passes)
        sheet.addByDrug(pass, drugs);
    // Added after the loop so that it binds the stock pass alone. A KCSL of 0.00003 rounds to 0 at
    // four decimals and is left out, yet the drug's row from earlier passes remains.
    drugs += Condition{"round(S.KCSL, 4) <> 0", {}};
    sheet.addByDrug({"KC_KCDTB M", held, {{"KCSL", "M.KCSL"}, {"KCJE", "M.KCJE"}}}, drugs);
    addTotal(rows, {"RKSL", "RKJE", "XSSL", "XSJE", "XSCB", "XSML", "KCSL", "KCJE"}, "YPMC", "合  计");
    return rows;
}

// Starts from drugs in stock and looks up their sales, so a drug that did not sell in the period
// appears and one without stock does not. Returns are not counted.
Dataset slowDrugs(const ReportRequest& asked) {
    Condition held{"KCSL > 0", {}};
    held += inDepartments(asked, "BMBM");
    const Condition sold = auditedIn(asked);
    // Text that is no number becomes 0.
    const double limit = asked.value("XL").toDouble();
    const QString relation = asked.value("Relation");
    // X.XS_SL is null for a drug without sales. With = it counts as 0, so it matches a limit of 0
    // but not 5; with < and <= it is let through whatever the limit, so < 0 still lists unsold
    // drugs. An unknown relation is taken as <=.
    Condition where{
        relation == "="
            ? "round(coalesce(X.XS_SL, 0), 4) = ?"
            : QString("(X.XS_SL is null or round(X.XS_SL, 4) %1 ?)").arg(relation == "<" ? "<" : "<="),
        {limit}};
    where += drugsOf(asked);
    // Stock and sales are each summed to one row per drug before they are joined; joining the raw
    // lines would multiply them, 2 stock lines and 3 sale lines giving 6. The values are bound by
    // position, so held, sold and where must be appended in the order their question marks stand
    // in the text.
    return FormDM->MainConnection->selectMany(
        "select Y.BM as YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, X.XS_SL, K.KC_SL, K.KC_JE "
        "from BM_YP Y join (select YPBM, sum(KCSL) as KC_SL, sum(KCJE) as KC_JE from KC_KCDTB where " +
            held.sql +
            " group by YPBM) K on K.YPBM = Y.BM left join (select M.YPBM, sum(M.SL) as XS_SL from " +
            linesOf("XSD") + " where " + sold.sql + " group by M.YPBM) X on X.YPBM = Y.BM where " +
            where.sql + " order by Y.LB, Y.BM",
        held.values + sold.values + where.values);
}

Dataset buyersOfDrug(const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    where += Condition{"M.YPBM = ?", {asked.value("YPBM")}};
    where += visibleDrugs("Y.BJ");
    // 全部 is a choice meaning any batch, not a batch number to look for.
    if (asked.value("SCPH") != "全部")
        where += sameAs(asked, "SCPH", "M.SCPH");
    return FormDM->MainConnection->selectMany(
        "select Z.ID, substr(cast(Z.RQ as text), 1, 10) as DJRQ, Z.DWBM, Z.DWMC, W.DZ, W.DH, W.SJ, M.SCPH, "
        "M.YXQZ, M.SL, M.DJ, M.JE, M.XSCB, M.XSML, Z.BMMC from " +
            linesOf("XSD") + " join BM_WLDW W on W.BM = Z.DWBM join BM_YP Y on Y.BM = M.YPBM where " +
            where.sql + " order by Z.RQ desc, Z.ID desc",
        where.values, "XSD_MX");
}

void offerSoldBatches(ReportForm& form, const QString& field) {
    if (field != "YPBM")
        return;
    // A batch left over from the drug chosen before would narrow the new search wrongly, so it is
    // cleared before the new drug's batches are offered.
    form.ask("SCPH", "");
    form.findChild<FieldForm*>()->setChoices(
        "SCPH", namesOf("select distinct SCPH as MC from XSD_MX where YPBM = ? and SCPH <> '' order by 1",
                        {form.request().value("YPBM")}));
}

} // namespace

ReportDefinition prescriptionSales() {
    const QList<GridColumn> columns =
        drugsWith({{.field = "XSSL", .caption = "销售数量", .decimals = FormDM->QtyDecimals},
                   {.field = "XSJE", .caption = "销售金额"},
                   {.field = "XSCB", .caption = "销售成本"},
                   {.field = "XSML", .caption = "销售毛利"},
                   {.field = "XSMLL", .caption = "销售毛利率(%)", .decimals = 2}});
    // The staff lists are first read with an empty request, before there is a form to ask;
    // offerStaff reads them again when the department changes.
    return {.name = "TFormXS103",
            .caption = "处方销售明细表",
            .printCode = "XS103",
            .period = "今天",
            .filters = {{departmentFilter(), drugCategoryFilter()},
                        {typedFilter("CFYS", "处方医师：", staffAt(prescribing, {})),
                         typedFilter("SFYS", "审方药师："),
                         typedFilter("TPRY", "调配人员：", staffAt(dispensing, {}))},
                        {typedFilter("CFLX", "处方类型：", prescriptionTerms("LX")),
                         typedFilter("CFLY", "处方来源：", prescriptionTerms("LY"))}},
            .changed = offerStaff,
            .columns = columns,
            .rows = [columns](const ReportRequest& asked) { return prescribedDrugs(columns, asked); },
            .hint = picturesHint,
            .activated = showsDrugPictures,
            .periodCaption = "开单日期:",
            .periodWithTimes = true};
}

ReportDefinition supplierSales() {
    const int quantity = FormDM->QtyDecimals;
    const QList<GridColumn> columns =
        drugsWith({{.field = "RKSL", .caption = "入库|数量", .width = 70, .decimals = quantity},
                   {.field = "RKJE", .caption = "入库|金额", .width = 90},
                   {.field = "XSSL", .caption = "销售|数量", .width = 70, .decimals = quantity},
                   {.field = "XSJE", .caption = "销售|金额", .width = 90},
                   {.field = "XSCB", .caption = "销售|成本", .width = 90},
                   {.field = "XSML", .caption = "销售|毛利", .width = 90},
                   {.field = "KCSL", .caption = "库存|数量", .width = 70},
                   {.field = "KCJE", .caption = "库存|金额", .width = 90},
                   {.field = "IsMC", .caption = "名次", .width = 50}});
    const Dataset methods =
        FormDM->MainConnection->select("select BM, MC from BM_JSFS where QY_FLAG = 'T' order by BM");
    return {
        .name = "TFormXS104",
        .caption = "供货商销售分析表",
        .printCode = "XS104",
        .period = "今年",
        .filters = {{departmentFilter()},
                    {supplierFilter(), choiceFilter("JSFSBM", "结算方式：",
                                                    QList<Choice>{{"%", "全部"}} + choicesOf(methods))}},
        .columns = columns,
        .rows = [columns](const ReportRequest& asked) { return drugsOfSupplier(columns, asked); },
        .costColumns = "[RKSL][RKJE]",
        .frozenColumns = 2,
        .rankings = {{"XSSL", "销售数量排行榜"},
                     {"XSJE", "销售金额排行榜"},
                     {"XSML", "销售毛利排行榜"},
                     {"KCSL", "库存数量排行榜"},
                     {"KCJE", "库存金额排行榜"},
                     {"YPBM", "不使用排行榜功能"}},
        .title = [](const ReportRequest& asked) { return asked.names.value("GHSBM") + " 供货商销售分析表"; },
        .periodCaption = "销售日期:",
        .periodWithTimes = true,
        .landscape = true,
        .titleAlign = titleCentred,
        .variables =
            [](const ReportForm& form) {
                return QVariantMap{{"供货商", form.asked().names.value("GHSBM")}};
            }};
}

ReportDefinition slowMovers() {
    const int quantity = FormDM->QtyDecimals;
    // At the preset 0, the relation <= gives drugs in stock of which nothing was sold.
    const ReportFilter limit{.box = {.field = "XL", .caption = "数量：", .name = "Edit_XL"}, .preset = "0"};
    return {.name = "TFormXS105",
            .caption = "滞销药品明细表",
            .period = "今天",
            .filters = {{departmentFilter(), drugCategoryFilter()},
                        {supplierFilter(),
                         choiceFilter("Relation", "销量：", choicesOf(QStringList{"<=", "<", "="})), limit}},
            .columns = drugsWith({{.field = "XS_SL", .caption = "销售数量", .decimals = quantity},
                                  {.field = "KC_SL", .caption = "库存数量", .decimals = quantity},
                                  {.field = "KC_JE", .caption = "库存金额", .decimals = 2}}),
            .rows = slowDrugs,
            .hint = picturesHint,
            .activated = showsDrugPictures,
            .landscape = true,
            .titleAlign = titleCentred};
}

// buyersOfDrug compares YPBM without checking for an empty value, so the definition names that
// field under needs.
ReportDefinition salesFlow() {
    return {.name = "TFormXS106",
            .caption = "药品销售流向表",
            .period = "今年",
            .filters = {{}, {drugFilter(), typedFilter("SCPH", "生产批号：")}},
            .needs = "YPBM",
            .changed = offerSoldBatches,
            .columns = {{.field = "DJRQ", .caption = "单据日期", .width = 95},
                        {.field = "ID", .caption = "单据号码", .width = 140},
                        {.field = "DWBM", .caption = "客户编码"},
                        {.field = "DWMC", .caption = "客户名称"},
                        {.field = "DZ", .caption = "地址"},
                        {.field = "DH", .caption = "电话"},
                        {.field = "SJ", .caption = "手机"},
                        {.field = "SCPH"},
                        {.field = "YXQZ"},
                        {.field = "SL", .caption = "数量"},
                        {.field = "DJ", .caption = "单价"},
                        {.field = "JE", .caption = "金额"},
                        {.field = "XSCB", .caption = "销售成本"},
                        {.field = "XSML", .caption = "销售毛利"},
                        {.field = "BMMC", .caption = "部门"}},
            .rows = buyersOfDrug,
            .sortable = true,
            .title = [](const ReportRequest& asked) { return asked.names.value("YPBM") + " 药品销售流向表"; },
            .landscape = true,
            .titleAlign = titleCentred};
}
