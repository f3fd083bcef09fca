// Rebuilds a partner's four balances from the documents that moved them.
#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "reports/money/documentrows.h"
#include "reports/money/moneyreports.h"

namespace {

// Field names are made from these codes: YS gives YS_ZJ, YS_JS and YS_YE for raised, lowered and
// rest. The names written out in sources() must match them.
const Choice balances[] = {{"YS", "应收账款"}, {"YF", "应付账款"}, {"US", "预收账款"}, {"UF", "预付账款"}};

// Which kind moves which balance, and by what: "_ZJ" raises one, "_JS" lowers it.
struct Source {
    // Sorts the document rows together with their date. The summary rows use 0, 88 and 99, so a
    // new source should keep between those.
    int rank;
    QString kind;
    QList<Choice> amounts; // field and expression
    // Plain SQL without bound values, since read adds it with an empty list of them.
    QString limit = {};

    QString title() const { return kind == "QCWLD" ? "期初往来单" : documentKind(kind).title; }
};

// Without an else the result is null where the condition fails. That does no harm: sum passes over
// nulls, and read turns them into 0 for the single documents.
QString when(const QString& condition, const QString& amount) {
    return "case when " + condition + " then " + amount + " end";
}

// read recognises amounts paid by card by comparing with this very text, so a source must use the
// constant and not an expression like it.
const QString storedValue = "J.JSJE"; // what a sale or a return has moved on the member's card

QString opening(const QString& balance) {
    return when("Z.KXLX = '" + balance + "'", "Z.YJS");
}

// A document may both raise and lower a balance: a sale with YJS 100 and XJS 30 raises YS by 100
// and lowers it by 30, which leaves 70. An HXD sets balances off against each other, so it lowers
// two at once: LX 0 lowers US and YS, 1 lowers UF and YF, 2 lowers YS and YF.
const QList<Source>& sources() {
    static const QString advance = "Z.BJ = 'T'", other = "Z.BJ <> 'T'", named = "Z.DWBM <> ''",
                         ordered = named + " and Z.YJS > 0";
    // For display only: BDWJS is the open part of a single document and is left out of the sums
    // for earlier ones.
    static const Choice open{"BDWJS", "Z.WJS"};
    static const QList<Source> all = {
        {1,
         "QCWLD",
         {{"YS_ZJ", opening("应收账款")},
          {"YF_ZJ", opening("应付账款")},
          {"UF_ZJ", opening("预付账款")},
          {"US_ZJ", "case Z.KXLX when '预收账款' then Z.YJS when '会员充值' then Z.WJS end"},
          open},
         "Z.KXLX not in ('累计消费', '会员积分')"},
        {2, "RKD", {{"YF_ZJ", "Z.YJS"}, {"YF_JS", "Z.XJS"}, open}},
        {3, "THD", {{"YS_ZJ", "Z.YJS"}, {"YS_JS", "Z.XJS"}, open}},
        {4, "XSD", {{"YS_ZJ", "Z.YJS"}, {"YS_JS", "Z.XJS"}, {"US_JS", storedValue}, open}},
        {5, "XTD", {{"YF_ZJ", "Z.YJS"}, {"YF_JS", "Z.XJS"}, {"US_ZJ", storedValue}, open}},
        {6,
         "SKD",
         {{"US_ZJ", when(advance, "Z.ZJE")},
          {"YS_JS", when(other, "Z.YSE")},
          {"UF_JS", when(other, "Z.YFE")},
          {"BDWJS", when(advance, "Z.WJS")}}},
        {7,
         "FKD",
         {{"UF_ZJ", when(advance, "Z.ZJE")},
          {"YF_JS", when(other, "Z.YFE")},
          {"US_JS", when(other, "Z.YSE")},
          {"BDWJS", when(advance, "Z.WJS")}}},
        {8,
         "HXD",
         {{"US_JS", when("Z.LX = '0'", "Z.ZJE")},
          {"UF_JS", when("Z.LX = '1'", "Z.ZJE")},
          {"YS_JS", when("Z.LX in ('0', '2')", "Z.ZJE")},
          {"YF_JS", when("Z.LX in ('1', '2')", "Z.ZJE")}}},
        {9, "CZD", {{"US_ZJ", "Z.HJ"}}},
        {10, "SRD", {{"YS_ZJ", "Z.ZJE"}, {"YS_JS", "Z.XJS"}, open}, named},
        {11, "ZCD", {{"YF_ZJ", "Z.ZJE"}, {"YF_JS", "Z.XJS"}, open}, named},
        {13, "DHD", {{"UF_ZJ", "Z.YJS"}, open}, ordered},
        {13, "XDD", {{"US_ZJ", "Z.YJS"}, open}, ordered}};
    return all;
}

// What others have settled stays with the partner when the document is unaudited: it goes on counting that.
Condition partlySettled(const Source& source) {
    // An unaudited document passes for audited here, but with only what others have settled: EJS
    // 80 and XJS 30 give a ZJE of 50, with XJS and WJS null. If the two are equal, nothing is left
    // and the document is skipped.
    return {QString(" from (select ID, RQ, 'T' as SH, ZY, DWBM, case SH when 'T' then ZJE else EJS - "
                    "coalesce(XJS, 0) end "
                    "as ZJE, case SH when 'T' then XJS end as XJS, case SH when 'T' then WJS end as WJS "
                    "from %1_ZB where SH = 'T' or EJS <> coalesce(XJS, 0)) Z")
                .arg(source.kind),
            {}};
}

// headersOf and read must agree on this: only these kinds get the alias J that storedValue refers
// to.
bool isPaidByCard(const Source& source) {
    return source.kind == "XSD" || source.kind == "XTD";
}

// An opening document reads like a header for each balance that it sets. Its audit posted what was open then.
Condition headersOf(const Source& source, const ReportRequest& asked) {
    // The payments are summed by ID before the join, so a sale with several of them still gives
    // one row. The left join keeps sales without any.
    if (isPaidByCard(source)) // few are paid by card: no look at each sale's payments
        return {QString(" from %1_ZB Z left join (select ID, sum(JSJE) as JSJE from %1_JS where LX = 2 "
                        "group by ID) J on J.ID = Z.ID")
                    .arg(source.kind),
                {}};
    if (source.kind == "SRD" || source.kind == "ZCD")
        return partlySettled(source);
    // Whatever the branch, the result is called Z, because the amounts and the conditions in read
    // rely on that alias.
    if (source.kind != "QCWLD")
        return {" from " + source.kind + "_ZB Z", {}};
    // The partner has to be limited in here, since the grouped result has no DWBM. A line with EJS
    // 40 and WJS 60 gives a YJS of 100 when audited and 40 when not.
    Condition lines{"(H.SH = 'T' or (M.EJS <> 0 and M.KXLX like '%账款'))", {}};
    lines += sameAs(asked, "DWBM", "M.DWBM");
    return {" from (select H.ID, H.RQ, 'T' as SH, '' as ZY, M.KXLX, sum(coalesce(M.EJS, 0) + case H.SH when "
            "'T' then coalesce(M.WJS, 0) else 0 end) as YJS, sum(case H.SH when 'T' then M.WJS end) as WJS "
            "from QCWLD_ZB H join QCWLD_MX M on M.ID = H.ID where " +
                lines.sql + " group by H.ID, H.RQ, M.KXLX) Z",
            lines.values};
}

QList<GridColumn> columns() {
    QList<GridColumn> more = {{.field = "ZY", .caption = "摘要", .width = 180}};
    for (const Choice& balance : balances)
        more << amountColumn(balance.value + "_ZJ", balance.text + "|增加")
             << amountColumn(balance.value + "_JS", balance.text + "|减少")
             << amountColumn(balance.value + "_YE", balance.text + "|累计余额");
    return documentColumns(more << amountColumn("BDWJS", "本单未结算"));
}

// A sum of zero is stored as an empty cell. Adding 0 is therefore useful in itself: analyse does
// so to blank the zeros that the query delivered.
void add(const Row& row, const QString& field, double amount) {
    const double sum = snapped(row.number(field) + amount);
    row.set(field, sum != 0 ? QVariant(sum) : QVariant());
}

// Adds the period's documents to the rows, and what earlier ones moved to `before`.
void read(const Source& source, const ReportRequest& asked, Dataset& rows, const Row& before) {
    // The values of the headers stand first in each condition, because their SQL comes before the
    // where.
    const Condition headers = headersOf(source, asked);
    const auto within = [&](const Period& period) {
        Condition where{"Z.SH = 'T'", headers.values};
        where += periodCondition("Z.RQ", period);
        where += {source.limit, {}};
        // The opening documents were already limited to the partner in headersOf and have no DWBM
        // to compare here.
        return source.kind == "QCWLD" ? where : where += sameAs(asked, "DWBM", "Z.DWBM");
    };
    QStringList amounts;
    for (const Choice& amount : source.amounts)
        amounts << "coalesce(" + amount.text + ", 0) as " + amount.value;
    addDocuments(rows, source.rank, source.title(),
                 "select Z.RQ, Z.ID, Z.ZY, " + amounts.join(", ") + headers.sql, within(asked.period));

    // Summed apart, what was paid by card needn't be found for each sale of all years.
    const Condition earlier = within({theBeginning, asked.period.from.addDays(-1)});
    // Takes either the amounts paid by card or the others, so that each query names only aliases
    // which its from clause has.
    const auto addSums = [&](const QString& from, bool byCard) {
        QStringList sums;
        for (const Choice& amount : source.amounts)
            if (amount.value != "BDWJS" && (amount.text == storedValue) == byCard)
                sums << "sum(" + amount.text + ") as " + amount.value;
        const Dataset moved = FormDM->MainConnection->selectMany(
            "select " + sums.join(", ") + from + " where " + earlier.sql, earlier.values);
        for (const Column& amount : moved.columns())
            add(before, amount.name, moved.at(0).number(amount.name));
    };
    // The kinds paid by card use the bare header table here, without the join to the payments; the
    // second call then starts from the payments themselves. Their headers bring no values along,
    // so the same list suits both queries.
    addSums(isPaidByCard(source) ? " from " + source.kind + "_ZB Z" : headers.sql, false);
    if (isPaidByCard(source))
        addSums(QString(" from %1_JS J join %1_ZB Z on Z.ID = J.ID and J.LX = 2").arg(source.kind), true);
}

// The order matters: earlier sums go into the first row, the documents are added and sorted by
// date, and only then can running balances be formed from top to bottom.
Dataset analyse(const ReportRequest& asked) {
    requireOrder(asked.period);
    Dataset rows = emptyMoneyRows(columns());
    const auto summary = [&](int rank, const QString& title) {
        const Row row = rows.append();
        row.set("SORT", rank);
        row.set("LX", title);
        if (rank > 0)
            row.set("RQ", QDate::currentDate());
        return row;
    };
    const Row before = summary(0, "期初发生额及余额");
    for (const Source& source : sources())
        read(source, asked, rows, before);
    // Added to the opening row before the balances are run, so it is carried through to the last
    // one.
    add(before, "US_ZJ", broughtOnCards(asked.value("DWBM")));
    sortByDate(rows);

    // Counted before the two summary rows are appended, so that the loop doesn't add them to
    // themselves.
    const int count = rows.count();
    const Row period = summary(88, "本期发生额"), total = summary(99, "累计发生额及余额");
    for (int i = 0; i < count; ++i) {
        const Row row = rows.at(i);
        add(row, "BDWJS", 0);
        for (const Choice& balance : balances) {
            const QString raised = balance.value + "_ZJ", lowered = balance.value + "_JS",
                          rest = balance.value + "_YE";
            // The opening row counts in the total but not in the period's sums.
            for (const QString& field : {raised, lowered}) {
                add(row, field, 0);
                add(total, field, row.number(field));
                if (row != before)
                    add(period, field, row.number(field));
            }
            // The total row doubles as the running balance. With 100 brought forward, a sale of 50
            // and a receipt of 30, it goes from 100 to 150 to 120.
            add(total, rest, row.number(raised) - row.number(lowered));
            // A row shows a balance only if it has moved it; the others stay blank.
            if (!row.isEmpty(raised) || !row.isEmpty(lowered))
                row.set(rest, total.value(rest));
        }
    }
    return rows;
}

// Relies on the total being the last row that analyse appends. What the partner owes counts as
// positive: YS 100, YF 30, US 20 and UF 5 give 55. Without rows the balance is 0.
QVariantMap variables(const ReportForm& form) {
    double balance = 0;
    if (!form.rows().isEmpty()) {
        const RowView total = form.rows().at(form.rows().count() - 1);
        balance =
            total.number("YS_YE") - total.number("YF_YE") - total.number("US_YE") + total.number("UF_YE");
    }
    return {{"往来单位", form.asked().names.value("DWBM")}, {"往来余额", snapped(balance)}};
}

} // namespace

// Rows with an open amount are red. That works because analyse has emptied each BDWJS of zero; a
// stored 0 would colour its row too.
ReportDefinition balanceAnalysis() {
    return {
        .name = "TFormJS106",
        .caption = "应收应付账款分析表",
        .printCode = "JS106",
        .period = "今天",
        .filters = {{partnerFilter({.phones = false})}},
        .columns = columns(),
        .rows = analyse,
        .firstRows = [] { return emptyMoneyRows(columns()); },
        .frozenColumns = 3,
        .textColour = [](const ReportForm&,
                         const RowView& row) { return row.isEmpty("BDWJS") ? QColor() : QColor(Qt::red); },
        .hint = "双击－打开单据",
        .activated = opensDocument("LX", "ID"),
        .header =
            [](const ReportRequest& asked) {
                const auto [from, to] = periodTexts(asked.period, false);
                return "日期范围:" + from + "至" + to + "  " + asked.names.value("DWBM");
            },
        .footerByClock = true,
        .landscape = true,
        .paper = paperA3,
        .titleAlign = titleCentred,
        .variables = variables};
}
