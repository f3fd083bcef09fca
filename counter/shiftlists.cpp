/*
 * Defines the reports on a shift's documents, on its drugs and on earlier handovers, and a dialog
 * with the settlement of one handover. Each report is a ReportDefinition: its filters fill a
 * ReportRequest, and its row function turns that into a query. The first two share shiftFilter()
 * and ofShift(), so that they cover the same shift for the same choice. Conditions carry their SQL
 * together with their values, and the values must be passed in the order in which the question
 * marks stand in the finished text.
 */
#include "counter/shiftlists.h"

#include "core/rules/context.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/ui/commandbar.h"
#include "core/ui/gridlayout.h"
#include "core/ui/windows.h"
#include "counter/shift.h"
#include "counter/windows.h"
#include "documents/received.h"
#include "masterdata/lookup/places.h"
#include "reportframe/reportform.h"

#include <QBoxLayout>
#include <QDialog>
#include <QShortcut>

namespace {

QString captionOfUser(const QString& title) {
    return title + "-" + FormDM->UserName;
}

// --- what the operator has audited

const QString today = "1", onlyUnpaid = "WJS", kindOfDocument = "Kind";

// ofShift() compares the answer with `today` only; the other choice, which is also the preset,
// takes its else branch.
ReportFilter shiftFilter() {
    ReportFilter filter{.box = {.field = "Shift",
                                .caption = "汇总类型：",
                                .kind = FieldKind::Radio,
                                .name = "RadioGroup1",
                                .choices = {{"0", "未交班单据"}, {today, "今日单据"}}},
                        .preset = "0"};
    return filter;
}

// The day comes from the database clock and not from this computer's. Today's documents are listed
// whether handed over or not, apart from those whose ID_JBD is otherShift. The conditions name Z,
// so the header table must bear that alias.
Condition ofShift(const ReportRequest& asked) {
    Condition where = takenBy(FormDM->UserCode);
    if (asked.value("Shift") == today) {
        const QDate day = FormDM->MainConnection->now().date();
        where += periodCondition("Z.RQ", {day, day});
        where += {"Z.ID_JBD <> ?", {otherShift}};
    } else {
        where += {"Z.ID_JBD = ''", {}};
    }
    return where;
}

// --- its documents

struct DocumentList {
    QString name, table;
    QList<GridColumn> columns;
    // A plain function pointer: a lambda given here cannot capture anything, and gets all it needs
    // as arguments.
    void (*open)(QWidget* owner, const QString& number);
};

// Sales and returns differ only in the field for the end of the payment term, SKQZ or FKQZ, which
// the caller passes in.
QList<GridColumn> saleColumns(const GridColumn& paidUntil) {
    return {{.field = "RQ", .caption = "单据日期", .kind = CellKind::Moment},
            {.field = "ID", .caption = "单据编号"},
            {.field = "ZY", .width = 180},
            {.field = "BMMC", .width = 110},
            {.field = "DWMC", .caption = "客户", .width = 110},
            {.field = "ZSL"},
            {.field = "ZJE"},
            {.field = "ZSE"},
            {.field = "ZHJ"},
            {.field = "TJE"},
            {.field = "YJS", .caption = "应结算"},
            {.field = "XJS", .caption = "本次现付"},
            {.field = "EJS", .caption = "已结算"},
            {.field = "WJS", .caption = "未结算"},
            {.field = "ZZK"},
            {.field = "JSFSMC", .width = 80},
            {.field = "JBRMC", .caption = "营业员", .width = 70},
            {.field = "ZDR", .width = 70},
            {.field = "SHR", .width = 70},
            {.field = "ZDZK"},
            paidUntil,
            {.field = "BZ", .width = 160}};
}

// The position of a list is its identity: shiftDocuments() offers the lists as choices 0, 1 and 2,
// and chosenList() uses the chosen number as index. Being static, they are built at the first call
// and stay, so references into them remain valid.
const QList<DocumentList>& documentLists() {
    static const QList<DocumentList> lists = {
        {"销售出库单", "XSD_ZB", saleColumns({.field = "SKQZ", .caption = "收款期至"}), showCounterSale},
        {"销售退货单", "XTD_ZB", saleColumns({.field = "FKQZ", .caption = "付款期至"}), showCounterReturn},
        {"会员充值单",
         "CZD_ZB",
         {{.field = "RQ", .caption = "单据日期"},
          {.field = "ID", .caption = "单据编号"},
          {.field = "ZY", .width = 180},
          {.field = "BMMC", .width = 110},
          {.field = "DWMC", .caption = "客户", .width = 110},
          {.field = "JE", .caption = "充值金额"},
          {.field = "ZS", .caption = "赠送金额"},
          {.field = "HJ", .caption = "合计"},
          {.field = "JSFSMC", .width = 80},
          {.field = "JBRMC", .caption = "经办人", .width = 70},
          {.field = "ZDR", .width = 70},
          {.field = "SHR", .width = 70},
          {.field = "BZ", .width = 160}},
         [](QWidget* owner, const QString& number) { OpenDocumentByKind(owner, "CZD_ZB", number); }},
    };
    return lists;
}

// Text that is no number converts to 0 and so means the first list, but a number beyond the last
// list is out of range for at().
const DocumentList& chosenList(const ReportRequest& asked) {
    return documentLists().at(asked.value(kindOfDocument).toInt());
}

// The columns of the grid are also the fields of the query, so a column added to a list must exist
// in its header table. DWMC is the exception and comes from ofSeenPartner().
Dataset documentRows(const ReportRequest& asked) {
    const DocumentList& list = chosenList(asked);
    Condition where = ofShift(asked);
    // The box is hidden for top-ups but may still be ticked from the list shown before, so the
    // table is checked here as well.
    if (asked.value(onlyUnpaid) == "T" && list.table != "CZD_ZB")
        where += {"Z.WJS > 0", {}};
    QStringList fields;
    for (const GridColumn& column : list.columns)
        fields << (column.field == "DWMC" ? ofSeenPartner(list.table) + " as DWMC" : "Z." + column.field);
    return FormDM->MainConnection->select("select " + fields.join(", ") + " from " + list.table +
                                              " Z where " + where.sql + " order by RQ, ID",
                                          where.values, list.table);
}

// Rows of the kind shown before do not fit the new columns, so they are cleared first. The name
// CheckBox1 has to match the filter in shiftDocuments(): findChild() gives null for an unknown
// name, and the call on it would crash.
void showKind(ReportForm& form) {
    const DocumentList& list = chosenList(form.request());
    form.clear();
    form.grid()->setColumns(list.columns);
    form.findChild<QWidget*>("CheckBox1")->setVisible(list.table != "CZD_ZB");
}

ReportDefinition shiftDocuments() {
    QList<Choice> kinds;
    // The size is read before the choice is added, so the numbers run from 0 and equal the
    // positions in documentLists().
    for (const DocumentList& list : documentLists())
        kinds << Choice{QString::number(kinds.size()), list.name};
    const ReportFilter kind{.box = {.field = kindOfDocument,
                                    .caption = "单据类型：",
                                    .kind = FieldKind::Radio,
                                    .name = "RadioGroup2",
                                    .choices = kinds},
                            .preset = "0"};
    const ReportFilter unpaid{.box = {.field = onlyUnpaid,
                                      .caption = "未结算大于零(即欠帐)",
                                      .kind = FieldKind::Check,
                                      .name = "CheckBox1"},
                              .preset = "F"};
    // The form starts with the columns of the first list, in keeping with the preset "0" of its
    // filter. The sums name fields of all three lists together: ZSL, for one, is only in sales and
    // returns, JE only in top-ups.
    return {.name = "TFormXS202",
            .caption = captionOfUser("单据明细表"),
            .filters = {{kind, shiftFilter(), unpaid}},
            .changed =
                [](ReportForm& form, const QString& field) {
                    if (field == kindOfDocument)
                        showKind(form);
                },
            .columns = documentLists().first().columns,
            .rows = documentRows,
            .countField = "ID",
            .sums = {"ZSL", "ZJE", "ZSE", "ZHJ", "TJE", "YJS", "EJS", "WJS", "ZZK", "JE", "ZS", "HJ"},
            .hint = "双击 － 打开单据",
            .activated = [](ReportForm& form,
                            const RowView& row) { chosenList(form.request()).open(&form, row.text("ID")); }};
}

// --- its drugs

QString linesOf(const QString& kind, const QString& where) {
    // `kind` is both the prefix of the two tables and the value of DJLX, by which the outer query
    // can still tell sales from returns after the union. Both arguments go in with one arg() call,
    // so a percent sign in the condition is not taken for a place marker.
    return QString("select M.YPBM, M.SL, M.JE, M.XSCB, M.XSML, '%1' as DJLX "
                   "from %1_ZB Z join %1_MX M on M.ID = Z.ID where %2")
        .arg(kind, where);
}

Dataset drugRows(const ReportRequest& asked) {
    const Condition shift = ofShift(asked);
    Condition drugs = withAllBelow(asked, "LB", "Y.LB");
    drugs += visibleDrugs("Y.BJ");
    QVariantList values;
    // The stock of one drug, as a subquery on the outer row Y. A remainder such as 0.00003 rounds
    // to 0, and nullif makes that an empty cell. Anyone but an administrator sees only the stock
    // of the department that owns his own.
    QString stock = "select nullif(round(sum(K.KYSL), 4), 0) from KC_KCDTB K where K.YPBM = Y.BM";
    if (!FormDM->IsAdministrator()) {
        stock += " and K.BMBM = ?";
        values << OwningDeptCode(FormDM->UserDeptCode);
    }
    // Follows the text of the query: the department for the stock stands in the select list and
    // comes first, then the shift condition twice, for sales and for returns, and last the drugs.
    // Moving a part of the SQL means moving its values too.
    values << shift.values << shift.values << drugs.values;
    // sumOf("SL", "XSD") gives sum(case when L.DJLX = 'XSD' then L.SL else 0 end). So one grouping
    // yields sales and returns side by side, with 0 for a drug that has only the other.
    const auto sumOf = [](const QString& field, const QString& kind) {
        return QString("sum(case when L.DJLX = '%1' then L.%2 else 0 end)").arg(kind, field);
    };
    // Quantities and amounts come out separately for sales and returns, whereas XSCB and XSML are
    // already net of returns. The conditions are joined on after arg() has run, so their text is
    // not searched for place markers.
    const Dataset found = FormDM->MainConnection->select(
        QString("select Y.BM as YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, "
                "%1 as XSSL, %2 as XSJE, %3 as THSL, %4 as THJE, %5 - %6 as XSCB, %7 - %8 as XSML, "
                "(%9) as KCSL from (")
                .arg(sumOf("SL", "XSD"), sumOf("JE", "XSD"), sumOf("SL", "XTD"), sumOf("JE", "XTD"),
                     sumOf("XSCB", "XSD"), sumOf("XSCB", "XTD"), sumOf("XSML", "XSD"), sumOf("XSML", "XTD"),
                     stock) +
            linesOf("XSD", shift.sql) + " union all " + linesOf("XTD", shift.sql) +
            ") L join BM_YP Y on Y.BM = L.YPBM" + (drugs.sql.isEmpty() ? "" : " where " + drugs.sql) +
            " group by Y.BM, Y.MC, Y.GG, Y.JXMC, Y.SCCJ, Y.JLDW order by Y.BM",
        values);
    return found;
}

// SXSL, SXJE and XSMLL do not come from the query; drugTable() works them out. A column added here
// therefore needs a source in one of the two places.
const QList<GridColumn> drugColumns = {
    {.field = "YPBM", .width = 90},
    {.field = "YPMC", .width = 150},
    {.field = "YPGG", .caption = "规格", .width = 90},
    {.field = "JXMC", .width = 55},
    {.field = "SCCJ", .width = 130},
    {.field = "JLDW", .width = 40},
    {.field = "XSSL", .caption = "销售|数量"},
    {.field = "XSJE", .caption = "销售|金额"},
    {.field = "THSL", .caption = "退货|数量"},
    {.field = "THJE", .caption = "退货|金额"},
    {.field = "SXSL", .caption = "实际销售|数量"},
    {.field = "SXJE", .caption = "实际销售|金额"},
    {.field = "XSCB", .caption = "实际销售|成本"},
    {.field = "XSML", .caption = "实际销售|毛利"},
    {.field = "XSMLL", .caption = "实际销售|毛利率(%)", .right = "SEE_CB"},
    {.field = "KCSL", .caption = "库存数量", .right = "POS_SEE_KCSL"},
};

Dataset drugTable(const ReportRequest& asked) {
    const Dataset found = drugRows(asked);
    // Built from the grid's columns, so that the rows have room for the computed fields that the
    // query lacks.
    Dataset rows = emptyRows(drugColumns);
    for (int i = 0; i < found.count(); ++i) {
        const Row row = rows.append();
        row.copyFrom(found.at(i));
        row.set("SXSL", row.number("XSSL") - row.number("THSL"));
        row.set("SXJE", row.number("XSJE") - row.number("THJE"));
    }
    addTotal(rows, {"XSSL", "XSJE", "THSL", "THJE", "SXSL", "SXJE", "XSCB", "XSML"}, "YPMC", "合  计");
    // Runs after addTotal(), so that the total row gets a margin from its own sums; percentages
    // cannot be added up. With 100 sold, 20 returned and XSML 16, the margin is 16 of 80. Where
    // returns equal or outweigh sales there is no amount to divide by, and the cell stays empty.
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i); row.number("SXJE") > 0)
            row.set("XSMLL", percentage(row.number("XSML"), row.number("SXJE")));
    return rows;
}

ReportDefinition shiftDrugs() {
    return {.name = "TFormXS203",
            .caption = captionOfUser("药品明细表"),
            .filters = {{shiftFilter(), drugCategoryFilter()}},
            .columns = drugColumns,
            .rows = drugTable,
            .landscape = true};
}

// --- earlier handovers

Dataset handoverRows(const ReportRequest& asked) {
    // Unlike ofShift(), this does not ask for the user: the handovers of all operators in the
    // chosen period and departments are listed. Only one table is read, so the fields need no
    // alias.
    Condition where = periodCondition("RQ", asked.period);
    where += inDepartments(asked, "BMBM");
    return FormDM->MainConnection->select("select * from JBD_ZB where " + where.sql + " order by RQ, ID",
                                          where.values, "JBD_ZB");
}

// Serves both the button and the double click. The button can also be pressed with no row
// selected, and then nothing happens.
void showSettlementOf(ReportForm& form) {
    if (const RowView row = form.rows().current())
        showHandoverSettlement(&form, row.text("ID"));
}

// The four frozen columns are the first four here, ID to GBR, so their order counts. The digits in
// SL1 to XJ3 follow the order of `kinds` in shift.cpp. CSJE, QXJE and BBYE are not summed: cash
// left by one operator is the next one's initial cash, and a total would count the same money
// again.
ReportDefinition handovers() {
    return {.name = "TFormXS201",
            .caption = "交(接)班记录",
            .period = "今天",
            .filters = {{departmentFilter()}},
            .columns = {{.field = "ID"},
                        {.field = "SJ", .kind = CellKind::Moment},
                        {.field = "JBR", .width = 80},
                        {.field = "GBR", .width = 80},
                        {.field = "SL1"},
                        {.field = "XJ1"},
                        {.field = "SL2"},
                        {.field = "XJ2"},
                        {.field = "SL3", .width = 80},
                        {.field = "XJ3"},
                        {.field = "CSJE"},
                        {.field = "YYJE"},
                        {.field = "QXJE"},
                        {.field = "BBYE"},
                        {.field = "BZ", .width = 200}},
            .rows = handoverRows,
            .frozenColumns = 4,
            .countField = "ID",
            .sums = {"XJ1", "XJ2", "XJ3", "YYJE"},
            .commands = {{"tbOpen", "document-open", "打开[&D]", showSettlementOf}},
            .hint = "双击 －-查询结算情况",
            .activated = [](ReportForm& form, const RowView&) { showSettlementOf(form); },
            .periodCaption = "日期:",
            .landscape = true};
}

} // namespace

// This report is also run at once, while the two below are only shown.
void showHandovers(QWidget* owner) {
    showReport(owner, handovers())->run();
}

void showShiftDocuments(QWidget* owner) {
    showReport(owner, shiftDocuments());
}

void showShiftDrugs(QWidget* owner) {
    showReport(owner, shiftDrugs());
}

// Shows the lines that store() wrote for this handover, in the order of XH. `lines` is declared
// before the dialog and so is destroyed after it, which the grid needs because it works on a
// pointer to them.
void showHandoverSettlement(QWidget* owner, const QString& number) {
    Dataset lines;
    lines.open(*FormDM->MainConnection, "JBD_MX", "ID = ?", {number}, "XH");
    QDialog dialog(owner);
    dialog.setObjectName("TFormXS204");
    dialog.setWindowTitle("交(接)班单结算情况  单号：" + number);
    // Created without a parent; adding it to the dialog's layout makes the dialog its owner.
    auto* grid = new DataGrid(&lines, {{.field = "BM", .width = 60},
                                       {.field = "MC", .width = 180},
                                       {.field = "SK", .width = 92},
                                       {.field = "TK", .width = 92},
                                       {.field = "YE", .width = 92}});
    grid->setReadOnly(true);
    (new QVBoxLayout(&dialog))->addWidget(grid);
    dialog.setFixedSize(560, 320);
    dialog.exec();
}
