/*
 * Reads the tab-separated lists that the insurance component writes to files, and uses them to
 * clear up settlements whose outcome is unknown. Both report definitions go through readList,
 * which turns a file into a Dataset by the position of its columns. findSettlement searches the
 * same detail list for a sale whose answer got lost, and fills the caller's row. The dialog lists
 * the uncertain trades and hands them to settleUncertainTrades, where endTrade decides from
 * YB_JSXX and the documents whether each is confirmed, cancelled or refused.
 */
#include "exchange/insurance/settlementlists.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "exchange/insurance/insurance.h"

#include <QStringDecoder>

namespace {

Column text(const char* name, const char* caption) {
    return {.name = name, .caption = caption};
}
Column amount(const char* name, const char* caption) {
    return {.name = name, .type = FieldType::Decimal, .caption = caption};
}
Column count(const char* name, const char* caption) {
    return {.name = name, .type = FieldType::Int, .caption = caption};
}

// In the order of the component's files.
const QList<Column> summaryColumns = {count("XH", "序号"),
                                      text("XZLX", "险种类型"),
                                      count("RC", "人次"),
                                      amount("ZFY", "总费用"),
                                      amount("ZFFY", "自费费用"),
                                      amount("JBYLZF", "基本医疗支付"),
                                      amount("GRZHZF", "个人账户支付"),
                                      amount("DEYLZF", "大额医疗支付")};
const QList<Column> detailColumns = {text("KH", "卡号"),
                                     text("GRBH", "个人编号"),
                                     text("XM", "姓名"),
                                     text("ZFLX", "支付类别"),
                                     text("JZBH", "就诊编号"),
                                     amount("ZFY", "总费用"),
                                     amount("ZFFY", "自费费用"),
                                     amount("JBYLZF", "基本医疗支付"),
                                     amount("DEYLZF", "大额医疗支付"),
                                     amount("GRZHZF", "个人账户支付"),
                                     amount("GRXJZF", "个人现金支付"),
                                     text("JSSJ", "结算时间")};

// The grid shows the columns in the order of the file. JSSJ is wider because it holds a time as
// well as a day.
QList<GridColumn> shown(const QList<Column>& columns) {
    QList<GridColumn> all;
    for (const Column& column : columns)
        all << GridColumn{
            .field = column.name, .caption = column.caption, .width = column.name == "JSSJ" ? 150 : 100};
    return all;
}

// Times and names hold blanks, so only tabs part the values.
Dataset readList(const QString& path, const QList<Column>& columns) {
    QFile file(path);
    // The component has answered with a name, but that doesn't prove that it wrote the file.
    if (!file.open(QIODevice::ReadOnly))
        throw Failure("医保接口没有生成文件[" + path + "]！");
    Dataset rows(columns);
    for (const QString& line : QString(QStringDecoder("GBK").decode(file.readAll())).split('\n')) {
        // The text after the last line break is empty and must not become a row.
        if (line.trimmed().isEmpty())
            continue;
        // The line is split untrimmed: a blank first value would otherwise lose its tab and move
        // the others one column to the left. Trimming each value afterwards also takes the
        // carriage return off the last one.
        const QStringList values = line.split('\t');
        const Row row = rows.append();
        // Values beyond the known columns are ignored, and a short line leaves its last columns
        // unset.
        for (int i = 0; i < std::min(values.size(), columns.size()); ++i) {
            const QString value = values[i].trimmed();
            bool isNumber = false;
            const double number = value.toDouble(&isNumber);
            if (columns[i].isText())
                row.set(columns[i].name, value);
            else if (isNumber && std::isfinite(number))
                row.set(columns[i].name, number);
            else if (!value.isEmpty())
                throw Failure(QString("医保文件第%1行的[%2]的值[%3]不是合法的数字！")
                                  .arg(rows.count())
                                  .arg(columns[i].caption, value));
        }
    }
    return rows;
}

Dataset summaryRows(const ReportRequest& asked) {
    const auto [from, to] = periodTexts(asked.period, false);
    Dataset rows = readList(QuerySummaryToFile(from, to), summaryColumns);
    rows.sort("XH");
    return rows;
}

// An empty filter passes an empty person code, the same as the default of QueryDetailToFile.
Dataset detailRows(const ReportRequest& asked) {
    const auto [from, to] = periodTexts(asked.period, false);
    Dataset rows = readList(QueryDetailToFile(from, to, asked.value("GRBH").trimmed()), detailColumns);
    // The last line of the detail file is taken as its total, with the number of visits where the
    // others have the person's number: "12" there becomes "人次:12". The rows must therefore stay in
    // file order until this is done. findSettlement reads the list without this relabelling.
    if (!rows.isEmpty()) {
        const Row total = rows.at(rows.count() - 1);
        total.set("KH", "合计");
        total.set("GRBH", "人次:" + total.text("GRBH"));
    }
    return rows;
}

// Ends one trade by what became of its document: a posted one confirms it, an unposted sale
// refuses, and otherwise it is cancelled unless it may belong to a sale that lost its answer.
void endTrade(const RowView& trade) {
    const QString sequence = trade.text("BusinessSequence");
    Database& database = *FormDM->MainConnection;
    // A missing document counts as 'F', and 'T' sorts first in descending order, so the first row
    // is a posted document if there is one.
    const Dataset known = database.select(
        "select J.DJID, J.BusinessValidate, coalesce(S.SH, R.SH, 'F') as SH, S.ID from YB_JSXX J"
        " left join XSD_ZB S on J.DJLX = 'XSD' and S.ID = J.DJID"
        " left join XTD_ZB R on J.DJLX = 'XTD' and R.ID = J.DJID"
        " where J.BusinessSequence = ? order by SH desc",
        {sequence});
    if (!known.isEmpty() && known.at(0).text("SH") == "T") {
        // A return will need the number, which got lost with the answer.
        database.execute(
            "update YB_JSXX set SettlementNumber = ? where BusinessSequence = ? and SettlementNumber = ''",
            {trade.value("SettlementNumber"), sequence});
        return InsuranceConfirmTrade({sequence, known.at(0).text("BusinessValidate")});
    }
    // ID comes from the sale alone. A row whose sale no longer exists, or that belongs to an
    // unposted return, has none and goes on to the cancellation.
    if (!known.isEmpty() && !known.at(0).isEmpty("ID"))
        throw Failure("属于还没有落单的单据[" + known.at(0).text("DJID") + "]，请先落单！");
    // A sale may count on a settlement without knowing its trade: the answer was lost.
    const QString unsure = database
                               .value("select DJID from YB_JSXX where DJLX = 'XSD' and SettlementNumber = '' "
                                      "and BusinessSequence = ''")
                               .toString();
    // One such sale holds back each trade that YB_JSXX doesn't know, because nothing here tells
    // which of them is its own. Cancelling the wrong one would take the settlement away from a
    // sale that counts on it.
    if (known.isEmpty() && !unsure.isEmpty())
        throw Failure("可能属于单据[" + unsure + "]，请与医保中心核对！");
    InsuranceCancelTrade(sequence);
}

} // namespace

ReportDefinition insuranceSummary() {
    return {.name = "TFormYB_HZB",
            .caption = "医保结算汇总表",
            .period = "今天",
            .columns = shown(summaryColumns),
            .rows = summaryRows,
            .firstRows = [] { return Dataset(summaryColumns); }};
}

// The first rows are an empty list with the right columns, so they need no query to the component.
ReportDefinition insuranceDetail() {
    return {.name = "TFormYB_MXB",
            .caption = "医保结算明细表",
            .period = "今天",
            .filters = {{{.box = {.field = "GRBH", .caption = "个人编号：", .width = 160}}}},
            .columns = shown(detailColumns),
            .rows = detailRows,
            .firstRows = [] { return Dataset(detailColumns); }};
}

// Only the row in memory is filled; on false it is left as it was.
bool findSettlement(const RowView& sale, const Row& settlement) {
    const QString person = settlement.text("PersonCode");
    // The sale may have been settled after its own day, so the search runs up to the business
    // date. A sale of 2026-12-30 on business date 2026-12-31 asks for both days; if the business
    // date lies before the sale, it asks for the sale's day alone.
    const auto [from, to] =
        periodTexts({sale.date("RQ"), std::max(sale.date("RQ"), FormDM->BusinessDate)}, false);
    const Dataset settled = readList(QueryDetailToFile(from, to, person), detailColumns);
    // From the end, so that of several matching lines the one listed last wins.
    for (int i = settled.count() - 1; i >= 0; --i) {
        const RowView line = settled.at(i);
        const QString visit = line.text("JZBH");
        // A line fits if it has a visit number, names the same person and has the sale's total. A
        // visit that another sale already holds is passed over, or two equal sales of one person
        // would share a settlement.
        if (visit.isEmpty() || line.text("GRBH") != person ||
            snapped(line.number("ZFY") - sale.number("QQJE")) != 0 ||
            FormDM->MainConnection
                ->value("select 1 from YB_JSXX where DJLX = 'XSD' and VisitNumber = ?", {visit})
                .isValid())
            continue;
        settlement.set("VisitNumber", visit);
        settlement.set("JBTC", line.value("JBYLZF"));
        settlement.set("DETC", line.value("DEYLZF"));
        // The pooled part is the sum of the two before it: 80 basic and 20 for large expenses give
        // 100.
        settlement.set("TCZF", line.number("JBYLZF") + line.number("DEYLZF"));
        settlement.set("GRZF", line.value("GRZHZF"));
        settlement.set("ZFZF", line.value("GRXJZF"));
        return true;
    }
    return false;
}

// The column names are those that endTrade reads.
Dataset uncertainTrades() {
    Dataset rows({text("BusinessSequence", "交易流水号"), text("SettlementNumber", "结算编号")});
    for (const UncertainTrade& trade : GetUncertainTrades()) {
        const Row row = rows.append();
        row.set("BusinessSequence", trade.sequence);
        row.set("SettlementNumber", trade.settlementNumber);
    }
    return rows;
}

QStringList settleUncertainTrades(const Dataset& trades) {
    // Asked once before the loop; inside it, a missing interface would be reported as the reason
    // for every trade.
    InsuranceAvailable();
    QStringList refused;
    for (int i = trades.count() - 1; i >= 0; --i) {
        // A Failure concerns its own trade only, and the others still get their turn.
        try {
            endTrade(trades.at(i));
        } catch (const Failure& failure) {
            refused << trades.at(i).text("BusinessSequence") + "：" + failure.text();
        }
    }
    return refused;
}

void showUncertainTrades(QWidget* owner) {
    // Declared before the dialog, so it is destroyed after it: the grid keeps a pointer to it.
    Dataset trades;
    QDialog dialog(owner);
    dialog.setObjectName("TFormYB_BQD");
    dialog.setWindowTitle("不确定交易处理");
    const auto search = [&] {
        const WaitCursor wait;
        // The Dataset is refilled in place, since the grid and the commands refer to this very
        // object.
        trades.close();
        trades = uncertainTrades();
    };
    auto* commands = new CommandBar(&dialog);
    commands->add("tbHZ", "edit-find", "汇总[&H]", search);
    commands->add("tbCL", "dialog-ok-apply", "处理[&C]", [&] {
        if (trades.isEmpty())
            throw Failure("列表中没有不确定交易，请先【汇总】！");
        if (!Confirm(
                &dialog,
                "您确信要处理列表中的不确定交易吗?\n请务必在营业结束时执行该操作，否则可能造成数据混乱！"))
            return;
        if (const QStringList refused = settleUncertainTrades(trades); refused.isEmpty())
            MsgBox(&dialog, "不确定交易处理完成！", "提示：", QMessageBox::Information);
        else
            MsgBox(&dialog, "以下交易没有处理成功！原因：" + refused.join('\n'));
        // Read again even after refusals, so the list shows what the component still holds as
        // uncertain.
        search();
    });
    commands->add("tbExit", "application-exit", "退出[&E]", [&] { dialog.reject(); });
    auto* column = new QVBoxLayout(&dialog);
    column->addWidget(commands);
    column->addWidget(
        new DataGrid(&trades, {{.field = "BusinessSequence", .caption = "交易流水号", .width = 220},
                               {.field = "SettlementNumber", .caption = "结算编号", .width = 220}}),
        1);
    dialog.resize(500, 380);
    runDialog(dialog);
}
