/*
 * Lets the user pick one bill from those that suppliers have sent, with one dialog for both
 * sources. A BillList tells choose() the title, the columns and how to search a period; choose()
 * returns the rows with the picked one current, or an empty Dataset. The two public functions
 * build that description and read their answer from the current row, so emptiness is how a cancel
 * reaches them.
 */
#include "purchase/upstreampickers.h"

#include "core/net/bridge.h"
#include "core/net/wholesaler.h"
#include "core/ui/busy.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/periodbar.h"

namespace {

// What sets one list apart from another. The dataset gets its fields from these columns, so ID has
// to be among them: without it no row could be taken.
struct BillList {
    QString name, caption;
    QList<GridColumn> columns;
    // Has to empty the dataset itself before it fills it, as choose() calls it again for each 汇总
    // on the same rows.
    std::function<void(const Period& period, Dataset& bills)> search;
};

// The bills with the chosen one as the current row; none after a cancel.
Dataset choose(QWidget* owner, const BillList& list) {
    // The grid holds the address of these rows, so they are declared first and outlive the dialog.
    Dataset bills;
    for (const GridColumn& column : list.columns)
        bills.addColumn({.name = column.field});
    QDialog dialog(owner);
    dialog.setObjectName(list.name);
    dialog.setWindowTitle(list.caption);
    auto* commands = new CommandBar(&dialog);
    auto* period = new PeriodBar("日期范围：");
    auto* grid = new DataGrid(&bills, list.columns);
    // Without this test the button could close the dialog before a search, with no row to return.
    const auto take = [&] {
        if (bills.current() && !bills.current().isEmpty("ID"))
            dialog.accept();
    };
    commands->add("tbHZ", "edit-find", "汇总[&H]", [&] {
        const WaitCursor wait;
        list.search(period->period(), bills);
        bills.sort("RQ");
        if (!bills.isEmpty())
            bills.setCurrent(bills.at(0));
        grid->setFocus();
    });
    commands->add("tbChoice", "dialog-ok-apply", "选中[&O]", take);
    commands->add("tbExit", "application-exit", "退出[&E]", [&] { dialog.reject(); });
    grid->setToolTip("Ctrl+Enter 或 双击 选中");
    // Keeps its own copy of take, whose references to the rows and the dialog hold as long as
    // runDialog() runs.
    grid->activated = [take](Row, const QString&) { take(); };
    auto* column = new QVBoxLayout(&dialog);
    column->addWidget(commands);
    column->addWidget(period);
    column->addWidget(grid, 1);
    dialog.resize(760, 420);
    EnterAsTab(&dialog);
    // An accepted dialog has a current row, so the returned rows are empty only after a cancel.
    return runDialog(dialog) ? bills : Dataset();
}

} // namespace

QString chooseWholesalerBill(QWidget* owner, const QString& department) {
    // Refers to the caller's department, which is still there because choose() returns only when
    // the dialog is closed.
    const auto search = [&](const Period& period, Dataset& bills) {
        const QJsonArray sent = UpstreamGetBills(department, period);
        bills.close();
        for (const QJsonValue& bill : sent) {
            const Row row = bills.append();
            // A value that came as a JSON number becomes text too, and one that is absent becomes
            // an empty text, which as an ID can't be taken.
            row.set("RQ", bill["rq"].toVariant().toString());
            row.set("ID", bill["djbh"].toVariant().toString());
        }
    };
    const Dataset bills = choose(owner, {"TFormCX_SK_CKD",
                                         "参考时空软件上游企业出库单",
                                         {{.field = "RQ", .caption = "单据日期", .width = 160},
                                          {.field = "ID", .caption = "单据号码", .width = 260}},
                                         search});
    return bills.isEmpty() ? QString() : bills.current().text("ID");
}

std::optional<NetworkBill> chooseNetworkBill(QWidget* owner, const QString& enterprise) {
    const auto search = [&](const Period& period, Dataset& bills) {
        bills.close();
        BridgeGetUpstreamBills(period.from, period.to, enterprise, bills);
    };
    // ID is listed though hidden: that brings the field into the dataset, where the search fills
    // it and take tests it. The number on screen is InoutId.
    const Dataset bills = choose(owner, {"TFormCX_UperBill",
                                         "参考中国药品电子监管网上游企业出库单",
                                         {{.field = "RQ", .caption = "单据日期", .width = 100},
                                          {.field = "LX", .caption = "单据类型", .width = 80},
                                          {.field = "ID", .visible = false},
                                          {.field = "InoutId", .caption = "单据号码", .width = 140},
                                          {.field = "EntName", .caption = "发货单位名称", .width = 240},
                                          {.field = "EntId", .caption = "发货单位编码", .width = 140}},
                                         search});
    if (bills.isEmpty())
        return {};
    const RowView bill = bills.current();
    return NetworkBill{bill.text("LX"), bill.text("ID"), bill.text("EntId")};
}
