/*
 * Describes the 利润表 and the 资产负债表 to the report window: their columns, where their rows come from,
 * and the dialog in which their lines are defined. The figures are computed by incomeStatement and
 * balanceSheet, which also fill an object shared by the callbacks of the report with whatever the
 * statement leaves out. After each run that object is turned into the text below the table, and
 * for the balance sheet into part of the page header. The callbacks therefore depend on the rows
 * having been fetched first.
 */
#include "ledger/books/statementreports.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/dialogs.h"
#include "ledger/books/statements.h"
#include "masterdata/records/accountsform.h"
#include "masterdata/records/codetableform.h"

#include <QLabel>

namespace {

// Rows of a definition table, keyed by ID, whose formulas must be readable before they are
// accepted.
class DefinitionRows : public CodeRows {
public:
    DefinitionRows(const QString& table, const QString& title)
        : CodeRows({.table = table, .title = title, .required = {}, .key = "ID", .fixed = true}) {}

protected:
    // Parses the formulas of both halves and keeps only the message if one fails; an empty text
    // means that there is no objection. The lines of the income statement are edited without GS
    // columns, hence the test for the field.
    QString fault(const RowView& row) const override {
        try {
            for (const QString half : {"1", "2"})
                if (row.has("GS" + half))
                    formulaTerms(row, half);
        } catch (const Failure& failure) {
            return failure.text();
        }
        return {};
    }
};

// Builds the command that opens the definition dialog. Everything is captured by value, because
// the command is run long after this function has returned.
ReportCommand defining(const QString& name, const QString& table, const QString& title,
                       const QList<GridColumn>& columns) {
    return {"tbDefine", "configure", "定义[&D]", [=](ReportForm& report) {
                CodeTableForm form(std::make_unique<DefinitionRows>(table, title), columns, name);
                // The handler serves whichever column has a button. A chosen account replaces the
                // whole cell, and cancelling leaves it as it was. It refers to the form on this
                // stack frame, so it must not be used after showInDialog returns.
                form.grid()->buttonPressed = [&](const Row& row, const QString& field) {
                    if (const auto account = ChooseLeafAccount(&form))
                        row.set(field, account->code);
                };
                showInDialog(&report, form);
            }};
}

GridColumn typed(const QString& field, const QString& caption, int width,
                 CellButton button = CellButton::None) {
    return {.field = field, .caption = caption, .width = width, .editable = true, .button = button};
}

GridColumn amount(const QString& field, const QString& caption, bool visible = true) {
    return {.field = field, .caption = caption, .width = 120, .decimals = 2, .visible = visible};
}

// The two halves of the sheet lie side by side in one row, told apart by the last character of the
// field: "1" gives KMMC1, HC1 and YE1, "2" gives KMMC2, HC2 and YE2. The debit and credit columns
// are there but start hidden.
QList<GridColumn> shownHalf(const QString& half, const QString& title) {
    return {{.field = "KMMC" + half, .caption = title, .width = 200},
            {.field = "HC" + half, .caption = "行次", .width = 50},
            amount("NC" + half, "年初数"),
            amount("JF" + half, "借方发生额", false),
            amount("DF" + half, "贷方发生额", false),
            amount("YE" + half, "期末数")};
}

// Uses the same suffixes as shownHalf, but offers what defines a line, its accounts and formula,
// in place of the amounts.
QList<GridColumn> definedHalf(const QString& half, const QString& title) {
    return {typed("KMBM" + half, title + "|科目编码", 150, CellButton::Always),
            typed("KMMC" + half, title + "|科目名称", 170), typed("HC" + half, title + "|行次", 50),
            typed("GS" + half, title + "|计算公式", 200)};
}

QVariantMap company(const ReportForm&) {
    return {{"编制单位", FormDM->CompanyName}};
}

QString pageHeader(const QString& dates) {
    return "编制单位：" + FormDM->CompanyName + "　　" + dates;
}

QString unlistedText(const QStringList& accounts) {
    return accounts.isEmpty() ? QString()
                              : "以下科目有金额，但不在本表的任何行中，请在[定义]的[科目编码]中加入"
                                "(一行有多个科目时，用逗号分开)：" +
                                    accounts.join("；");
}

// Says below the table what its figures lack.
void explain(ReportDefinition& report, const std::function<QString()>& text) {
    // The label is made when the report opens and looked up by its object name after each run, so
    // the name must be the same in both places. A run without gaps sets an empty text, which
    // clears the explanation of the run before.
    report.opened = [](ReportForm& form) {
        auto* explanation = new QLabel;
        explanation->setObjectName("Label_Gaps");
        explanation->setWordWrap(true);
        form.placeAroundGrid(nullptr, explanation);
    };
    report.ran = [text](ReportForm& form) { form.findChild<QLabel*>("Label_Gaps")->setText(text()); };
}

} // namespace

ReportDefinition incomeStatementReport() {
    // Shared, because the callbacks outlive this function: the rows callback fills the list and
    // the explanation reads it. Each call makes a list of its own, so separately built reports do
    // not mix their gaps.
    const auto leftOut = std::make_shared<QStringList>();
    ReportDefinition report{
        .name = "TFormZW_LRB",
        .caption = "利润表",
        .printCode = "ZW301",
        .period = "本月",
        .columns = {{.field = "XM", .caption = "项目", .width = 300},
                    {.field = "HC", .caption = "行次", .width = 50},
                    amount("BQ", "本期数"),
                    amount("LJ", "本年累计数")},
        .rows =
            [leftOut](const ReportRequest& asked) { return incomeStatement(asked.period, leftOut.get()); },
        .firstRows = [] { return statementLines("GG_LRB"); },
        .commands = {defining("TFormZW_LRB_DY", "GG_LRB", "利润表定义",
                              {typed("KMBM", "科目编码", 130, CellButton::Always),
                               typed("XM", "项目", 280),
                               typed("HC", "行次", 50),
                               {.field = "YSF",
                                .caption = "运算符",
                                .width = 70,
                                .editable = true,
                                .kind = CellKind::Pick,
                                .choices = choicesOf({"+", "-", "="})}})},
        .header =
            [](const ReportRequest& asked) {
                return pageHeader("日期范围:" + asked.period.from.toString(Qt::ISODate) + "至" +
                                  asked.period.to.toString(Qt::ISODate));
            },
        .footer = "打印日期：",
        .titleAlign = titleCentred,
        .variables = company};
    // Sets the opened and ran callbacks, so a later assignment to either would remove the
    // explanation.
    explain(report, [leftOut] { return unlistedText(*leftOut); });
    return report;
}

// Gives one paragraph for each kind of gap that was found, and an empty text if there is none.
static QString explained(const SheetGaps& gaps) {
    QStringList texts;
    if (gaps.profit != 0)
        texts << QString("截至该日有%1的损益还没有结转，资产与负债及所有者权益相差此数。[结转损益]"
                         "以月末最后一天入账。")
                     .arg(FormatNumber(2, gaps.profit, true));
    if (gaps.opened != 0)
        texts << QString(
                     "期初科目余额中有%1的损益，[结转损益]不会结转它，请在[期初科目余额]中改为[本年利润]。")
                     .arg(FormatNumber(2, gaps.opened, true));
    // Only one of these two is named: while the opening balances are uneven, a difference at the
    // start of the year is not mentioned, even if there is one.
    if (gaps.opening != 0)
        texts << QString("期初会计科目余额不平，相差%1。").arg(FormatNumber(2, gaps.opening, true));
    else if (gaps.yearStart != 0)
        texts << QString("[期初科目余额]的[本年年初]不平，年初数的两边相差%1。")
                     .arg(FormatNumber(2, gaps.yearStart, true));
    if (!gaps.accounts.isEmpty())
        texts << unlistedText(gaps.accounts);
    if (!gaps.lines.isEmpty())
        texts << "以下行次有金额，但没有计入总计，请在[定义]中修改(计算公式只计算它上面的各行)：" +
                     gaps.lines.join("；");
    return texts.join("\n");
}

ReportDefinition balanceSheetReport() {
    // Filled by balanceSheet and read in two places, the page header and the text below the table.
    const auto gaps = std::make_shared<SheetGaps>();
    ReportDefinition report{
        .name = "TFormZW_ZCFZB",
        .caption = "资产负债表",
        .printCode = "ZW302",
        .closingDate = "截止日期：",
        .columns = shownHalf("1", "资产") + shownHalf("2", "负债及所有者权益"),
        .rows = [gaps](const ReportRequest& asked) { return balanceSheet(asked.period.to, gaps.get()); },
        .firstRows = [] { return statementLines("GG_ZCFZB"); },
        .ownLayout = true,
        .commands = {defining("TFormZW_ZCFZB_DY", "GG_ZCFZB", "资产负债表定义",
                              definedHalf("1", "资产类") + definedHalf("2", "负债及所有者权益类"))},
        .header =
            [gaps](const ReportRequest& asked) {
                // Repeats the profit not yet carried forward in the header, so that a page by
                // itself tells why its two sides differ. At 0 the header has the date alone.
                const QString open =
                    gaps->profit == 0 ? QString() : "　　未结转损益：" + FormatNumber(2, gaps->profit);
                return pageHeader("截止日期：" + asked.period.to.toString(Qt::ISODate) + open);
            },
        .footer = "",
        .landscape = true,
        .titleAlign = titleCentred,
        .variables = company};
    explain(report, [gaps] { return explained(*gaps); });
    return report;
}
