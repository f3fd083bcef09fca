// Every line of a period's purchases or sales by date. Returns are negative, so the footer is net.
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "reports/movements.h"
#include "reports/sumsheet.h"

namespace {

// The kinds are also the beginnings of table names: XSD is read from XSD_ZB and XSD_MX. The
// partner is the caption of the DWMC column, while partnerList goes to the filter.
struct Journal {
    QString code, caption;
    QString kind, returnKind;
    QString partner, partnerList;
    bool isSales = false;
};

// Serves two purposes: these fields change sign on returns, and they are the ones that the footer
// sums. A sale of 10 and a return of 3 thus total 7. Prices and rates are in neither, so they stay
// positive.
const QStringList negated = {"SL", "JE", "SE", "HJ", "ZKJE", "XSCB", "XSML"};

// The query and the grid both take their fields from here, in this order. The optional part starts
// with a space because the text is split at single spaces, and a doubled one would give an empty
// field name.
QStringList lineFields(const Journal& is) {
    return QString("YPBM YPMC YPGG JXMC CDMC SCCJ SCPH YXQZ JLDW SL YJ ZK DJ JE RT SE HJ ZKJE%1")
        .arg(is.isSales ? " CBJJ XSCB XSML" : "")
        .split(' ');
}

Dataset journalRows(const Journal& is, const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    where += sameAs(asked, "DWBM", "Z.DWBM");
    // Amounts are compared at four decimals, so a tiny remainder doesn't count as open. A null WJS
    // counts as settled. With both boxes ticked no row could match, which is why ticking one
    // unticks the other.
    if (asked.value("Open") == "T")
        where += {"round(Z.WJS, 4) > 0", {}};
    if (asked.value("Settled") == "T")
        where += {"round(coalesce(Z.WJS, 0), 4) = 0", {}};
    where += visibleDrugs("Y.BJ");
    where += asked.conditions;

    // Builds the select for one kind. Both halves must yield the same columns in the same order
    // for the union.
    const auto half = [&](const QString& kind, int rank) {
        QStringList fields;
        for (const QString& field : lineFields(is))
            fields << QString(kind == is.returnKind && negated.contains(field) ? "-M.%1 as %1" : "M.%1 as %1")
                          .arg(field);
        // The conditions are appended after the markers have been filled, so a percent sign in
        // them can't be taken for a marker.
        return QString("select %1 as Sort, %5 as RQ, '%2' as DJLX, Z.ID as DJID, M.XH as XH, L.MC as YPLB, "
                       "%3, %6 as DWMC, Z.BMMC, M.CKMC, "
                       "Z.JBRMC, Z.ZDR, Z.SHR from %4_ZB Z join %4_MX M on M.ID = Z.ID join BM_YP Y on Y.BM "
                       "= M.YPBM "
                       "left join BM_YPLB L on L.BM = Y.LB where ")
                   .arg(QString::number(rank), documentKind(kind).title, fields.join(", "), kind,
                        is.isSales ? "Z.RQ" : dayOfDocument, ofSeenPartner(kind + "_ZB")) +
               where.sql;
    };
    // The conditions stand in both halves, so their values are bound twice. Sort puts documents of
    // the main kind before returns with the same RQ, and XH keeps the lines of a document in
    // order.
    return FormDM->MainConnection->selectMany(half(is.kind, 1) + " union all " + half(is.returnKind, 2) +
                                                  " order by RQ, Sort, DJID, XH",
                                              where.values + where.values, is.kind + "_MX");
}

// Hidden columns are still fetched and stay in the grid. Purchases also hide YJ and ZK.
QList<GridColumn> journalColumns(const Journal& is) {
    QStringList hidden = {"RT", "SE", "HJ", "ZKJE", "CBJJ", "XSCB", "XSML", "JBRMC", "ZDR", "SHR"};
    if (!is.isSales)
        hidden << "YJ"
               << "ZK";
    const QHash<QString, QString> captions = {
        {"SL", "数量"},       {"YJ", "原价"},       {"ZK", "折扣(%)"},    {"DJ", "单价"},
        {"RT", "税率(%)"},    {"HJ", "价税合计"},   {"ZKJE", "折扣额"},   {"CBJJ", "成本均价"},
        {"XSCB", "销售成本"}, {"XSML", "销售毛利"}, {"DWMC", is.partner}, {"JBRMC", "经办人"}};
    // Follows the choice in journalRows: sales deliver Z.RQ with its time, purchases only the day.
    QList<GridColumn> columns = {{.field = "RQ",
                                  .caption = "单据日期",
                                  .width = is.isSales ? 0 : 95,
                                  .kind = is.isSales ? CellKind::Moment : CellKind::Usual},
                                 {.field = "DJLX", .caption = "单据类型", .width = 110},
                                 {.field = "DJID", .caption = "单据编号"},
                                 {.field = "YPLB", .caption = "药品类别", .width = 90}};
    for (const QString& field : lineFields(is) + QStringList{"DWMC", "BMMC", "CKMC", "JBRMC", "ZDR", "SHR"})
        columns << GridColumn{
            .field = field, .caption = captions.value(field), .visible = !hidden.contains(field)};
    return columns;
}

ReportDefinition journal(const Journal& is) {
    return {
        .name = "TFormCX_" + is.code,
        .caption = is.caption,
        .printCode = is.code,
        .conditionList = is.code,
        .period = "今天",
        .filters = {{departmentFilter()},
                    {partnerFilter({.phones = false}, is.partnerList),
                     checkFilter("Open", "未结清(未结算>0)"), checkFilter("Settled", "已结清(未结算=0)")}},
        .changed =
            [](ReportForm& form, const QString& field) {
                // Unticking does nothing here, so the F given to the other box can't set off a
                // further change.
                if ((field == "Open" || field == "Settled") && form.request().value(field) == "T")
                    form.ask(field == "Open" ? "Settled" : "Open", "F");
            },
        .columns = journalColumns(is),
        .rows = [is](const ReportRequest& asked) { return journalRows(is, asked); },
        .ownLayout = true,
        .countField = "DJLX",
        .sums = negated,
        .hint = "双击－打开单据",
        .activated = opensDocument("DJLX", "DJID"),
        .footerByClock = true,
        .landscape = true,
        .paper = paperA3,
        .titleAlign = titleCentred};
}

} // namespace

ReportDefinition purchaseJournal() {
    return journal({"LSZ_CG", "药品采购流水帐", "RKD", "THD", "供货商", "GHS"});
}

// The last value sets isSales, which adds cost and profit, shows the time and leaves YJ and ZK
// visible.
ReportDefinition salesJournal() {
    return journal({"LSZ_XS", "药品销售流水帐", "XSD", "XTD", "客户", "KH", true});
}
