// The money that came in and went out, as the settlement lines of audited documents say.
#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/ui/periodbar.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/lists.h"
#include "reports/money/documentrows.h"
#include "reports/money/moneyreports.h"

namespace {

// One kind of document that settles money. The code in kind is also the prefix of its tables and,
// behind SK_ or FK_, the name of its amount column in the summaries.
struct Source {
    QString kind;
    bool isReceipt;
    // Kinds with the same rank are mixed on one day and then follow their document number.
    int rank; // among the documents of one day

    QString title() const { return documentKind(kind).title; }
    QString field() const { return (isReceipt ? "SK_" : "FK_") + kind; }
    // The join gives one row per settlement line, so the header Z repeats for a document with
    // several lines. Sum J.JSJE here; an amount taken from Z would be counted once per line.
    QString tables() const { return QString("%1_ZB Z join %1_JS J on J.ID = Z.ID").arg(kind); }
};
// The order of this list is the order of the amount columns, while rank orders the documents of a
// day. The two differ on purpose: DHD stands before RKD here but ranks 7 against 6.
const Source ReceiptPaymentSources[] = {{"XDD", true, 0},  {"XSD", true, 1},  {"THD", true, 2},
                                        {"SKD", true, 3},  {"SRD", true, 4},  {"CZD", true, 5},
                                        {"DHD", false, 7}, {"RKD", false, 6}, {"XTD", false, 7},
                                        {"FKD", false, 8}, {"ZCD", false, 9}, {"FSD", false, 10}};

// A kind counts as settling when the catalogue has a _JS table for its code. The titles feed the
// DJLX filter, and settlingDocuments() compares the chosen one with Source::title(), so both must
// come from documentKind data.
QStringList settlingTitles() {
    QStringList titles;
    for (const DocumentKind& kind : documentKinds())
        if (Catalogue::instance().table(kind.code + "_JS"))
            titles << kind.title;
    return titles;
}

// The limits shared by the summaries and the list of documents. It names the aliases Z and J, so
// it fits only queries built on Source::tables().
Condition settled(const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    where += sameAs(asked, "JSFSBM", "J.BM");
    where += sameAs(asked, "JBRBM", "Z.JBRBM");
    if (asked.isLimited("JBRBM")) // a store's staff may have the same codes
        where += isNameOf("Z.JBRMC", asked.value("JBRBM"));
    for (const char* person : {"ZDR", "SHR"}) // documents keep only their names
        if (asked.isLimited(person))
            where += isNameOf(QString("Z.%1").arg(person), asked.value(person));
    return where;
}

// The field names are the ones that settled() looks up and analyse() hands on. One renamed here
// alone would still be shown as a filter but no longer limit anything.
QList<ReportFilter> people() {
    return {employeeFilter("JBRBM", "经办人："), employeeFilter("ZDR", "制单人："),
            employeeFilter("SHR", "审核人：")};
}

// --- sums

struct Grouping {
    // Does double duty: it is the text of the choice by which the report finds the grouping again,
    // and the heading of the MC column.
    QString caption;
    SumKey key;
};
const QList<Grouping> groupings = {{"部门", byDepartment}, {"日期", byDay},     {"年月", byMonth},
                                   {"经办人", byHandler},  {"制单人", byMaker}, {"审核人", byAuditor}};

// Builds the receipts with their total, the payments with theirs, and the balance last. sumBy()
// uses the same list for the columns of its dataset and for the fields to total, so a new source
// needs no change in either place.
QList<GridColumn> amountColumns() {
    QList<GridColumn> columns;
    for (const bool receipts : {true, false}) {
        const QString side = receipts ? "收款|" : "付款|";
        for (const Source& source : ReceiptPaymentSources)
            if (source.isReceipt == receipts) {
                columns << amountColumn(source.field(), side + source.title());
                // Titles longer than six characters get a wider column, or the heading wouldn't
                // fit.
                if (source.title().size() > 6) // "待摊费用发生单"
                    columns.last().width = 115;
            }
        columns << amountColumn(receipts ? "SK_HJ" : "FK_HJ", side + "合计");
    }
    return columns << amountColumn("SFKJE", "余额");
}

// Makes one pass per source over the same sheet, which gathers the rows by the key. A settlement
// line of 100 on an XSD adds 100 to SK_XSD, SK_HJ and SFKJE; one of 30 on an FKD adds 30 to FK_FKD
// and FK_HJ and takes 30 off SFKJE, which leaves a balance of 70.
Dataset sumBy(const Grouping& by, const ReportRequest& asked) {
    Dataset rows = emptyMoneyRows(QList<GridColumn>{{.field = "BM"}, {.field = "MC", .caption = by.caption}} +
                                  amountColumns());
    SumSheet sheet(rows, by.key);
    for (const Source& source : ReceiptPaymentSources) {
        const QString paid = "J.JSJE";
        // The same amount goes into the column of its kind, the total of its side and the balance,
        // so the three can't drift apart.
        SumPass pass{source.tables(), settled(asked), {{source.field(), paid}}};
        pass.sums.emplaceBack(source.isReceipt ? "SK_HJ" : "FK_HJ", paid);
        (source.isReceipt ? pass.sums : pass.takenOff).emplaceBack("SFKJE", paid);
        sheet.add(pass);
    }
    QStringList sums;
    for (const GridColumn& column : amountColumns())
        sums << column.field;
    rows.sort("BM");
    // The rows get their 1 before the total exists. The total's SORT stays unset, and that is how
    // the last sort tells it from the others.
    for (int i = 0; i < rows.count(); ++i)
        rows.at(i).set("SORT", 1);
    addTotal(rows, sums, "MC", "合  计");
    rows.sort("SORT"); // before the row of documents that name nobody
    return rows;
}

// Opens the list of documents behind one settlement method, with the limits that the clicked row
// was summed under. The total row has no BM and leads nowhere.
void analyse(ReportForm& form, const RowView& method) {
    if (method.isEmpty("BM"))
        return;
    // What the rows on screen were fetched with, which may differ from what the filters show by
    // now.
    const ReportRequest asked = form.asked();
    if (ReportForm* analysis = openReport(&form, "JS_SFKFXB")) {
        for (const char* field : {"BMBM", "JBRBM", "ZDR", "SHR"}) // the department resets the employees
            if (asked.isLimited(field))
                analysis->ask(field, asked.value(field));
        analysis->period()->setPeriod(asked.period);
        // The row's own method replaces whatever the opened report had there. It must be set, like
        // the other limits, before run().
        analysis->ask("JSFSBM", method.text("BM"));
        analysis->clear(); // a refusal would leave the former one's rows
        analysis->run();
    }
}

// --- documents

Dataset settlingDocuments(const QList<GridColumn>& columns, const ReportRequest& asked) {
    // The columns come from the caller, and addDocuments() fills them by name: the aliases in the
    // query below have to match their fields.
    Dataset rows = emptyMoneyRows(columns);
    for (const Source& source : ReceiptPaymentSources) {
        // A document type is asked for by its title, so the other kinds are passed over without a
        // query.
        if (asked.isLimited("DJLX") && asked.value("DJLX") != source.title())
            continue;
        const QString header = "Z.RQ, Z.ID, Z.ZY, Z.BZ, Z.JBRMC";
        // FSD is queried without partner columns, and its rows keep DWMC empty.
        const bool hasPartner = source.kind != "FSD";
        // Grouping by the header makes one row of a document's settlement lines: 60 in cash and 40
        // by card show as 100. As settled() also limits the lines, asking for one method shows
        // just that method's share. Documents whose lines cancel out, such as 50 and -50, are
        // dropped; rounding to four places keeps tiny remainders from saving them.
        addDocuments(rows, source.rank, source.title(),
                     "select " + header +
                         (hasPartner ? ", " + ofSeenPartner(source.kind + "_ZB") + " as DWMC" : "") +
                         ", sum(J.JSJE) as " + (source.isReceipt ? "ZJ" : "JS") + " from " + source.tables(),
                     settled(asked),
                     " group by " + header + (hasPartner ? ", Z.DWBM, Z.DWMC" : "") +
                         " having round(sum(J.JSJE), 4) <> 0");
    }
    sortByDate(rows);
    // Added after the sorting, with a SORT above the highest rank of the sources, 10. Its date is
    // today by the computer's clock, not a document's.
    const Row total = addTotal(rows, {"ZJ", "JS"}, "LX", "合 计");
    total.set("SORT", 99);
    total.set("RQ", QDate::currentDate());
    return rows;
}

} // namespace

ReportDefinition receiptsAndPayments() {
    QStringList captions;
    for (const Grouping& grouping : groupings)
        captions << grouping.caption;
    ReportFilter grouping = choiceFilter("Grouping", "汇总方式：", choicesOf(captions));
    // Has to be one of the captions in groupings, since it is looked up there when the report
    // runs. It is also the first heading of the MC column.
    grouping.preset = "日期";
    grouping.isGrouping = true;
    const QString caption = "收款付款情况汇总表";
    return {
        .name = "TFormJS101",
        .caption = caption,
        .printCode = "JS101",
        .period = "今天",
        .filters = {{departmentFilter(), grouping}},
        .changed =
            [](ReportForm& form, const QString& field) {
                // Another way of grouping makes the rows on screen wrong for the new heading, so
                // they are cleared before the MC column is renamed. Other filters leave them
                // alone.
                if (field != "Grouping")
                    return;
                form.clear();
                form.grid()->changeColumn(
                    "MC", [&](GridColumn& column) { column.caption = form.request().value(field); });
            },
        .columns =
            QList<GridColumn>{{.field = "MC", .caption = grouping.preset, .width = 110}} + amountColumns(),
        .rows =
            [](const ReportRequest& asked) {
                // Finds the grouping by its caption. Without the check below, an unknown or empty
                // choice would read past the end of the list.
                const auto by = std::ranges::find(groupings, asked.value("Grouping"), &Grouping::caption);
                if (by == groupings.end())
                    throw Failure("请选择汇总方式！");
                return sumBy(*by, asked);
            },
        .frozenColumns = 1,
        .title = [caption](const ReportRequest& asked) { return caption + "-" + asked.value("Grouping"); },
        .periodWithTimes = true,
        .landscape = true,
        .variables = filterNames({{"名称", "Grouping"}}),
        .changingTitles = {{"MC", "名称标题"}}};
}

ReportDefinition receiptsAndPaymentsByMethod() {
    return {.name = "TFormJS102",
            .caption = "收款付款情况明细表",
            .printCode = "JS102",
            .period = "今天",
            .filters = {{departmentFilter()}, people()},
            .columns = QList<GridColumn>{{.field = "BM", .caption = "结算方式|编码", .width = 50},
                                         {.field = "MC", .caption = "结算方式|名称", .width = 90}} +
                       amountColumns(),
            .rows =
                [](const ReportRequest& asked) {
                    // A grouping made on the spot: the key is the method's code on the settlement
                    // line. Its name comes from BM_JSFS, or from the line itself when the code is
                    // no longer found there.
                    return sumBy(
                        {"名称",
                         {"BM", "J.BM", "MC", "coalesce((select MC from BM_JSFS where BM = J.BM), J.MC)"}},
                        asked);
                },
            .frozenColumns = 2,
            .hint = "双击 －收款付款情况分析",
            .activated = analyse,
            .periodWithTimes = true,
            .landscape = true};
}

ReportDefinition receiptsAndPaymentsByDocument() {
    Dataset methods = LoadSettlementMethods();
    // This limits the choices in the filter only. With all methods asked for, documents settled by
    // one of LX 9 or more are still listed.
    methods.setFilter([](const RowView& method) { return method.integer("LX") < 9; });
    // The fields repeat the aliases in settlingDocuments(): receipts arrive as ZJ, payments as JS.
    // The lambdas below keep copies of the list because they run after this function has returned.
    const QList<GridColumn> columns = documentColumns({{.field = "ZY", .caption = "摘要", .width = 150},
                                                       amountColumn("ZJ", "金额|增加"),
                                                       amountColumn("JS", "金额|减少"),
                                                       {.field = "DWMC", .caption = "往来单位", .width = 200},
                                                       {.field = "JBRMC", .caption = "经办人", .width = 80},
                                                       {.field = "BZ", .caption = "备注", .width = 250}});
    const ReportFilter kind = textFilter("DJLX", "单据类型：", settlingTitles());
    return {.name = "TFormJS107",
            .caption = "收款付款情况分析表",
            .printCode = "JS107",
            .period = "今天",
            .filters = {{departmentFilter(), kind},
                        people() << choiceFilter("JSFSBM", "结算方式：",
                                                 QList<Choice>{{"%", "全部"}} + choicesOf(methods))},
            .columns = columns,
            .rows = [columns](const ReportRequest& asked) { return settlingDocuments(columns, asked); },
            .firstRows = [columns] { return emptyMoneyRows(columns); },
            .hint = "双击－打开单据",
            .activated = opensDocument("LX", "ID"),
            .footerByClock = true,
            .landscape = true,
            .paper = paperA3,
            .titleAlign = titleCentred,
            .variables = filterNames({{"单据类型", "DJLX"},
                                      {"结算方式", "JSFSBM"},
                                      {"经办人", "JBRBM"},
                                      {"制单人", "ZDR"},
                                      {"审核人", "SHR"}})};
}
