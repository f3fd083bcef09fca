// The documents and opening items that make up a balance: of one partner, or of all up to a day.
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "reports/money/documentrows.h"
#include "reports/money/moneyreports.h"

namespace {

// Starts with a space because it is appended directly to a list of columns. Z is the opening
// document, M its lines.
const QString openingLines = " from QCWLD_ZB Z join QCWLD_MX M on M.ID = Z.ID";
// Whoever fetched the goods doesn't owe them. Only passers-by have no other name.
const QString whoseBalance = "coalesce((select MC from BM_WLDW where BM = Z.DWBM and DWLX <> 4), Z.DWMC)";

QList<GridColumn> settlementColumns() {
    return {amountColumn("YJS", "应结算"), amountColumn("EJS", "已结算"), amountColumn("WJS", "未结算")};
}

QList<GridColumn> lastColumns() {
    return {{.field = "JBRMC", .caption = "经办人", .width = 80},
            {.field = "BZ", .caption = "备注", .width = 220}};
}

// Works on a copy of the first condition, so callers can build several conditions from one base
// without changing it.
Condition both(Condition first, const Condition& second) {
    return first += second;
}

// Opening lines of one kind of balance that aren't settled yet. Rounding keeps out those with no
// more than a trace of a remainder.
Condition openItems(const QString& kind) {
    return {"round(M.WJS, 4) <> 0 and M.KXLX = ?", {kind}};
}

// Sources marked advancesOnly hold other documents as well, so those also need BJ = 'T' to count.
void addOpenDocuments(Dataset& rows, int rank, const OpenSource& source, Condition where) {
    where += {QString("round(Z.WJS, 4) <> 0") + (source.advancesOnly ? " and Z.BJ = 'T'" : ""), {}};
    // The amount due has a different column from source to source; source.due names it and the
    // alias YJS evens that out. The other aliases must match the fields of the report's columns.
    addDocuments(
        rows, rank, documentKind(source.kind).title,
        QString("select Z.RQ, Z.ID, Z.ZY, Z.%1 as YJS, Z.EJS, Z.WJS, %3 as DWMC, Z.JBRMC, Z.BZ from %2_ZB Z")
            .arg(source.due, source.kind, ofSeenPartner(source.kind + "_ZB", whoseBalance)),
        where);
}

// Orders its rows, and puts one with these sums before them.
void finish(Dataset& rows, const QStringList& sums) {
    // Sorting comes first, as it would move the total away from the top. The new row is still
    // empty in a field when that field is summed, so it doesn't count itself.
    sortByDate(rows);
    const Row total = rows.insert(0);
    total.set("LX", "合  计");
    for (const QString& field : sums)
        total.set(field, rows.sum(field));
}

// --- of one partner

void addStoredValue(Dataset& rows, const Condition& audited, const Condition& documents,
                    const QString& partner) {
    // Adds what moved a member's stored value: CZE is what came onto the card, XFE what was spent
    // from it. The opening items of this kind carry their open amount as CZE and not as WJS, which
    // keeps them out of the unsettled sum.
    addDocuments(rows, 0, "期初往来余额单", "select Z.RQ, Z.ID, M.WJS as CZE, M.JBRMC, M.BZ" + openingLines,
                 both(both(audited, openItems("会员充值")), {"M.DWBM = ?", {partner}}));
    addDocuments(rows, 2, "充值单", "select Z.RQ, Z.ID, Z.HJ as CZE, Z.JBRMC, Z.BZ from CZD_ZB Z", documents);
    // The first place is for a sign. Returns are read as negative spending, so a refund of 30 has
    // an XFE of -30 and raises the balance by 30.
    const QString paid = "select Z.RQ, Z.ID, %1J.JSJE as XFE, Z.JBRMC, Z.BZ from %2_ZB Z join %2_JS J on "
                         "J.ID = Z.ID and J.LX = 2";
    addDocuments(rows, 3, "销售出库单", paid.arg("", "XSD"), documents);
    addDocuments(rows, 4, "销售退货单", paid.arg("-", "XTD"), documents);
    // The part of the card that none of the rows above accounts for. It gets a row without date or
    // number, and none when nothing remains after snapping.
    if (const double brought = snapped(broughtOnCards(partner)); brought != 0) {
        const Row row = rows.append();
        row.set("SORT", 0);
        row.set("LX", "期初结转");
        row.set("CZE", brought);
    }
    // Goes over the whole dataset, including the rows that itemsOf() added earlier, so it must
    // come after them. JYE is each row's own effect, not a running balance: a sale with an XFE of
    // 30 has -30. The total in finish() then agrees with the legend.
    for (int i = 0; i < rows.count(); ++i)
        rows.at(i).set("JYE", rows.at(i).number("WJS") + rows.at(i).number("CZE") - rows.at(i).number("XFE"));
}

// Opening items come first on a day, then the sources of this balance. Only advances received have
// stored value as well, and only they get sums for CZE, XFE and JYE.
Dataset itemsOf(Balance balance, const QString& partner, const QList<GridColumn>& columns) {
    Dataset rows = emptyMoneyRows(columns);
    const Condition audited{"Z.SH = 'T'", {}};
    const Condition documents = both(audited, {"Z.DWBM = ?", {partner}});
    addDocuments(rows, 0, "期初往来余额单",
                 "select Z.RQ, Z.ID, M.YJS, M.EJS, M.WJS, M.JBRMC, M.BZ" + openingLines,
                 both(both(audited, openItems(balanceName(balance))), {"M.DWBM = ?", {partner}}));
    int rank = 0;
    // DHD and XDD are put at 5, behind the stored value rows, which use ranks up to 4. The others
    // are numbered in the order of openSources().
    for (const OpenSource& source : openSources())
        if (source.balance == balance)
            addOpenDocuments(rows, source.kind == "DHD" || source.kind == "XDD" ? 5 : ++rank, source,
                             documents);
    if (balance == Balance::AdvanceReceived)
        addStoredValue(rows, audited, documents, partner);
    finish(rows, balance == Balance::AdvanceReceived ? QStringList{"WJS", "CZE", "XFE", "JYE"}
                                                     : QStringList{"WJS"});
    return rows;
}

// --- up to a day

bool isAdvance(Balance balance) {
    return balance == Balance::AdvanceReceived || balance == Balance::AdvancePaid;
}

Balance balanceAsked(const ReportRequest& asked) {
    // A plain cast, so the values of the choices in unsettledDocuments() must equal the numbers of
    // the enumerators.
    return Balance(asked.value("Balance").toInt());
}

Dataset unsettled(const QList<GridColumn>& columns, const ReportRequest& asked) {
    // Lists what is still open at the end of the chosen period. The open amounts are those stored
    // now; the day limits which documents are taken and doesn't turn their amounts back.
    const Balance balance = balanceAsked(asked);
    const bool overdue = asked.value("Overdue") == "T";
    // One condition for two layouts: partner, department and deadline are read from the given
    // table, M for opening lines and Z for documents. Audit and date are always those of the
    // header Z, so an opening line is limited by the date of its opening document although the
    // list shows its own DJRQ.
    const auto where = [&](const QString& table, const QString& deadline) {
        Condition all = both({"Z.SH = 'T'", {}}, periodCondition("Z.RQ", {theBeginning, asked.period.to}));
        all += sameAs(asked, "DWBM", table + ".DWBM");
        all += inDepartments(asked, table + ".BMBM");
        // A deadline that falls on the business date itself isn't overdue yet.
        return overdue ? both(all, {table + "." + deadline + " < ?", {FormDM->BusinessDate}}) : all;
    };
    Dataset rows = emptyMoneyRows(columns);
    // No title is given, so each row takes its type from M.DJLX and shows the document that the
    // opening line stands for. A ZY of "abc" becomes "期初往来余额-abc"; an empty one gets no dash.
    addDocuments(rows, 0, {},
                 "select M.DJLX, M.DJID as ID, M.DJRQ as RQ, '期初往来余额' || case when M.ZY = '' then '' "
                 "else '-' || M.ZY end as ZY, "
                 "M.YJS, M.EJS, M.WJS, M.DWMC, M.JBRMC, M.BZ" +
                     openingLines,
                 both(where("M", "JSQZ"), openItems(balanceName(balance))));
    int rank = 0;
    // A source without a deadline can't be overdue. It must be skipped, as its empty column name
    // would break the condition. Advances share one rank and so follow their numbers within a day.
    for (const OpenSource& source : openSources())
        if (source.balance == balance && !(overdue && source.deadline.isEmpty()))
            addOpenDocuments(rows, isAdvance(balance) ? 1 : ++rank, source, where("Z", source.deadline));
    finish(rows, {"WJS"});
    return rows;
}

} // namespace

// Asks nothing and runs as soon as it is opened. The balance, the partner and the columns are
// captured by value because the rows are fetched after this function has returned.
ReportDefinition openItemsOf(Balance balance, const CodeName& partner) {
    const bool hasStoredValue = balance == Balance::AdvanceReceived;
    QList<GridColumn> columns = documentColumns(settlementColumns());
    if (hasStoredValue)
        columns << amountColumn("CZE", "充值") << amountColumn("XFE", "消费") << amountColumn("JYE", "余额");
    columns << lastColumns();
    return {.name = "TFormJS30" + QString::number(int(balance) + 1),
            .caption = balanceName(balance) + "分析-" + partner.name,
            .opened = [](ReportForm& form) { form.run(); },
            .columns = columns,
            .rows = [=](const ReportRequest&) { return itemsOf(balance, partner.code, columns); },
            .legend = hasStoredValue ? "说明：预收帐款余额 ＝ 未结算 + 充值 －消费" : ""};
}

ReportDefinition unsettledDocuments() {
    // Static, since the title below uses it without a capture long after this function has ended.
    // The title also takes the number of the balance as an index, so the order must follow the
    // values 0 to 3.
    static const QList<Choice> kinds = {
        {"0", "应收账款"}, {"1", "应付帐款"}, {"2", "预收帐款"}, {"3", "预付帐款"}};
    ReportFilter balance = radioFilter("Balance", "款项类型", kinds);
    balance.box.span = 2;
    const QList<GridColumn> columns =
        documentColumns({{.field = "ZY", .caption = "摘要", .width = 150}}) + settlementColumns() +
        QList<GridColumn>{{.field = "DWMC", .caption = "往来单位", .width = 200}} + lastColumns();
    const QString caption = "未结清业务单据清册";
    return {.name = "TFormJS108",
            .caption = caption,
            .closingDate = "截止日期：",
            .filters = {{departmentFilter(), partnerFilter({})},
                        {balance, checkFilter("Overdue", "仅汇总已过结算期单据")}},
            .changed =
                [](ReportForm& form, const QString&) {
                    // Advances have no use for the overdue box, so it is shown for the other two
                    // kinds only. This is checked again on a change of any filter.
                    form.showFilter("Overdue", !isAdvance(balanceAsked(form.request())));
                },
            .columns = columns,
            .rows = [columns](const ReportRequest& asked) { return unsettled(columns, asked); },
            .firstRows = [columns] { return emptyMoneyRows(columns); },
            .hint = "双击－打开单据",
            .activated = opensDocument("LX", "ID"),
            .title =
                [caption](const ReportRequest& asked) {
                    return caption + "-" + kinds[int(balanceAsked(asked))].text;
                },
            .periodCaption = "截止日期："};
}
