// The partners with their balances as their records hold them.
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/commandbar.h"
#include "core/ui/pager.h"
#include "core/ui/periodbar.h"
#include "core/ui/searchrow.h"
#include "reports/money/documentrows.h"
#include "reports/money/moneyreports.h"

#include <QRadioButton>
#include <QShortcut>

namespace {

const QString windowName = "TFormJS103", caption = "应收应付账款明细表";
const QStringList balanceFields = {"YUSYE", "YUFYE", "YINSYE", "YINFYE"};

// The value goes into SQL without quotes and must stay a number. The caption also serves to find
// the radio button again.
struct PartnerType {
    QString value, caption, right;
    // An empty right means that the type is open to all users.
    bool isAllowed() const { return right.isEmpty() || hasOtherRight(right); }
};
const QList<PartnerType> types = {
    {"1", "供货商", "SEE_GHS"}, {"2", "经销商", "HY_SEE"}, {"4", "普通客户", ""}, {"3", "VIP会员", "HY_SEE"}};

// What the window has besides its filters.
struct Paging {
    // The pointers are null until complete has run, and pageOf uses them without asking, so the
    // window must be completed before its first query.
    ReportForm* form = nullptr;
    SearchRow* search = nullptr;
    Pager* pager = nullptr;
    // Good for one run only: pageOf takes it and puts back 1, so a new search or filter starts at
    // the first page.
    int page = 1;
    QString searched = {}; // what the rows were found by
};

// The permitted types limit the rows whatever is chosen, so 全部 means all that the user may see.
// The list can't be empty, as 普通客户 needs no right.
Condition matching(const ReportRequest& asked, const SearchRow& search) {
    QStringList allowed;
    for (const PartnerType& type : types)
        if (type.isAllowed())
            allowed << type.value;
    Condition where{"DWLX in (" + allowed.join(", ") + ")", {}};
    where += sameAs(asked, "DWLX", "DWLX");
    // The choice's value is itself the comparison sign: "<" finds partners with a WLYE below zero.
    // A null balance counts as 0 and so belongs to 互不欠款.
    if (asked.isLimited("Debt"))
        where += {"round(coalesce(WLYE, 0), 4) " + asked.value("Debt") + " 0", {}};
    return where += PartnerSearchCondition(search.field(), search.text());
}

// Among all partners, -50 is shown as 50 in brackets. Under "<" the rows are all debts to the
// partner, so -50 is shown as a plain 50. The red colour in the grid depends on the opening
// bracket.
QString netText(double net, const QString& debt) {
    if (net < 0 && debt == "%")
        return "(" + FormatNumber(2, -net) + ")";
    return FormatNumber(2, debt == "<" ? -net : net);
}

PagedQuery queryOf(const Paging& paging, const ReportRequest& asked) {
    return {.table = "BM_WLDW",
            .where = matching(asked, *paging.search),
            .columns = "BM, MC, DZ, DH, SJ, YUSYE, YUFYE, YINSYE, YINFYE, WLYE, XYTS, XYJE"};
}

// HJYE holds text because of the brackets. The visible page and the full list both pass through
// here, so they read alike.
Dataset withNet(Dataset rows, const QString& debt) {
    rows.addColumn({.name = "HJYE", .caption = "合计"});
    for (int i = 0; i < rows.count(); ++i)
        rows.at(i).set("HJYE", netText(rows.at(i).number("WLYE"), debt));
    return rows;
}

Dataset pageOf(Paging& paging, const ReportRequest& asked) {
    const PagedQuery query = queryOf(paging, asked);
    const Condition& where = query.where;
    const QString debt = asked.value("Debt");
    const Dataset rows = withNet(paging.pager->OpenPagedQuery(query, std::exchange(paging.page, 1)), debt);
    paging.search->searched();
    const QString text = paging.search->text();
    // Kept for the title, so that it names what the rows were found by and not what is being
    // typed.
    paging.searched = text.isEmpty() ? "" : "（" + paging.search->field() + "：" + text + "）";

    QStringList sums;
    for (const QString& field : balanceFields + QStringList{"WLYE"})
        sums << QString("sum(%1) as %1").arg(field);
    // Sums up all partners that match, not just those on the page. Without a group by there is one
    // result row even if nothing matches, so at(0) exists.
    const Dataset all = FormDM->MainConnection->select(
        "select " + sums.join(", ") + " from BM_WLDW where " + where.sql, where.values, "BM_WLDW");
    // The net follows the sign of the rows under "<", but a negative one among all partners keeps
    // its minus and gets no brackets.
    QHash<QString, QString> footer = {
        {"MC", "合 计"}, {"HJYE", FormatNumber(2, all.at(0).number("WLYE") * (debt == "<" ? -1 : 1))}};
    for (const QString& field : balanceFields)
        footer.insert(field, FormatNumber(2, all.at(0).number(field)));
    paging.form->grid()->setFooterTexts(footer);
    return rows;
}

// The run at the end needs the search row and the pager in place, so it must stay last.
void complete(ReportForm& form, const std::shared_ptr<Paging>& paging) {
    *paging = {&form, new SearchRow(PartnerSearchFields(), "过滤："), new Pager(windowName, {}, 0)};
    paging->search->newFieldEmptiesText = true;
    paging->search->list = form.grid();
    paging->search->changed = [&form] { form.run(); };
    // The page has to be set before the run, which takes it and resets it.
    paging->pager->turned = [paging](int page) {
        paging->page = page;
        paging->form->run();
    };
    form.placeAroundGrid(paging->search, paging->pager);
    QWidget::setTabOrder(paging->search->focusProxy(), form.grid());
    paging->search->setFocus();
    // The buttons are found by their text, so the captions in types and those on the filter must
    // be the same; partnerBalances makes the filter from the same list. 全部 matches no type and
    // stays enabled.
    for (QRadioButton* button : form.findChildren<QRadioButton*>())
        for (const PartnerType& type : types)
            if (button->text() == type.caption)
                button->setEnabled(type.isAllowed());
    form.grid()->textColour = [](const RowView& row, const QString& field) {
        return field == "HJYE" && row.text(field).startsWith('(') ? QColor(Qt::red) : QColor();
    };
    // Limited to this form and what is in it, so that Escape elsewhere doesn't close it.
    auto* escape = new QShortcut(Qt::Key_Escape, &form, [&form] { closeWindow(&form); });
    escape->setContext(Qt::WidgetWithChildrenShortcut);
    form.run();
}

void analyse(ReportForm& form, const RowView& partner) {
    // Must be asked before openReport, after which the window exists in either case. An analysis
    // that was already open keeps its period; a new one starts with the current month.
    const bool wasOpen = form.window()->findChild<ReportForm*>("TFormJS106");
    if (ReportForm* analysis = openReport(&form, "JS106")) {
        if (!wasOpen)
            analysis->period()->setPeriod(ApplyPeriod("本月", FormDM->BusinessDate, {}));
        analysis->ask("DWBM", partner.text("BM"), partner.text("MC"));
        analysis->clear(); // a refusal would leave the former one's rows
        analysis->run();
    }
}

QList<ReportCommand> openItemCommands() {
    QList<ReportCommand> commands;
    for (const Balance balance :
         {Balance::Receivable, Balance::Payable, Balance::AdvanceReceived, Balance::AdvancePaid}) {
        // The digit names the button and, through the ampersand, is also its access key.
        const QString number = QString::number(int(balance) + 1);
        commands << ReportCommand{
            "BitBtn" + number, "view-financial-list", "(&" + number + ")" + balanceName(balance) + "分析",
            [balance](ReportForm& form) {
                // Without a current row nothing happens.
                if (const RowView partner = form.rows().current())
                    showReport(&form, openItemsOf(balance, {partner.text("BM"), partner.text("MC")}));
            }};
    }
    return commands;
}

} // namespace

ReportDefinition partnerBalances() {
    QList<Choice> offered = {{"%", "全部"}};
    for (const PartnerType& type : types)
        offered << Choice{type.value, type.caption};
    ReportFilter type = radioFilter("DWLX", "单位类型", offered);
    // Picks a type that the user may see, in this order: 供货商, then VIP会员, then 普通客户, which needs
    // no right.
    type.preset = hasOtherRight("SEE_GHS") ? "1" : hasOtherRight("HY_SEE") ? "3" : "4";
    // The values are the signs that matching puts into the SQL and that netText goes by; "%"
    // stands for no limit.
    const ReportFilter debt = radioFilter(
        "Debt", "欠款类型", {{"%", "全部"}, {"<", "我欠对方"}, {">", "对方欠我"}, {"=", "互不欠款"}});
    // The functions below share this one state, which lives as long as any of them does. Each call
    // makes a new one, so two windows don't turn each other's pages.
    const auto paging = std::make_shared<Paging>();
    return {.name = windowName,
            .caption = caption,
            .printCode = "JS103",
            .filters = {{type, debt}},
            .changed = [](ReportForm& form, const QString&) { form.run(); },
            .opened = [paging](ReportForm& form) { complete(form, paging); },
            .columns = {{.field = "BM", .caption = "编码"},
                        {.field = "MC", .caption = "名称", .width = 200},
                        {.field = "DZ", .caption = "地址", .width = 160},
                        {.field = "DH", .caption = "电话", .width = 105},
                        {.field = "SJ", .caption = "手机", .width = 100},
                        amountColumn("YUSYE", "往来余额|预收账款"),
                        amountColumn("YUFYE", "往来余额|预付账款"),
                        amountColumn("YINSYE", "往来余额|应收账款"),
                        amountColumn("YINFYE", "往来余额|应付账款"),
                        {.field = "HJYE",
                         .caption = "往来余额|合计",
                         .width = 100,
                         .decimals = 2,
                         .alignedAsNumber = true},
                        {.field = "XYTS", .caption = "信用天数"},
                        amountColumn("XYJE", "信用金额")},
            .rows = [paging](const ReportRequest& asked) { return pageOf(*paging, asked); },
            .allRows =
                [paging](const ReportRequest& asked) {
                    // Repeats the pager's query without pages. The data set is copied out of the
                    // grid inside the call, and the net column is added afterwards, as it isn't
                    // part of the query.
                    Dataset all;
                    withAllRows(paging->pager->query(), {},
                                [&](const DataGrid& grid) { all = *grid.dataset(); });
                    return withNet(all, asked.value("Debt"));
                },
            .frozenColumns = 2,
            .sums = {"YUSYE", "YUFYE", "YINSYE", "YINFYE"},
            .commands = openItemCommands(),
            .hint = "双击 － 应收应付账款分析",
            .activated = analyse,
            .title = [paging](const ReportRequest&) { return caption + paging->searched; },
            .landscape = true};
}
