/*
 * Shows a modal list of the bills that an upstream enterprise has sent and hands back the one the
 * user picks. Both public calls go through chooseBill(), which owns the dialog and its rows; they
 * differ in title, columns and the function that reads a period. The rows are read when the user
 * presses 汇总, and a bill can be taken only while the current row has an ID.
 */
#include "purchase/upstreampicker.h"

#include "core/net/bridge.h"
#include "core/net/wholesaler.h"
#include "core/ui/busy.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/periodbar.h"

#include <QBoxLayout>
#include <QDialog>
#include <QShortcut>

static UpstreamBill chooseBill(QWidget* owner, const QString& name, const QString& caption,
                               const QList<GridColumn>& columns,
                               const std::function<void(const Period&, Dataset&)>& read) {
    // Declared ahead of the dialog, so destroyed after it: the grid in the dialog keeps the
    // address of these rows.
    Dataset bills;
    // ID has to be among them even where the grid doesn't show it, since choose tests it and the
    // answer carries it.
    for (const char* field : {"RQ", "LX", "ID", "InoutId", "EntName", "EntId"})
        bills.addColumn({.name = field});
    QDialog dialog(owner);
    dialog.setObjectName(name);
    dialog.setWindowTitle(caption);
    const auto choose = [&] {
        if (bills.current() && !bills.current().isEmpty("ID"))
            dialog.accept();
    };
    auto* period = new PeriodBar("日期范围：");
    auto* grid = new DataGrid(&bills, columns);
    grid->setToolTip("Ctrl+Enter 或 双击 选中");
    grid->activated = [&](Row, const QString&) { choose(); };
    auto* commands = new CommandBar(&dialog);
    commands->add("tbHZ", "view-refresh", "汇总[&H]", [&] {
        const WaitCursor wait;
        read(period->period(), bills);
        // The later sort leads, so the one by date has to come second.
        bills.sort("ID");
        bills.sort("RQ");
        if (!bills.isEmpty())
            bills.setCurrent(bills.at(0));
        grid->setFocus();
    });
    commands->add("tbChoice", "dialog-ok", "选中[&O]", choose);
    commands->add("tbExit", "application-exit", "退出[&E]", [&] { dialog.reject(); });
    new QShortcut(QKeySequence(Qt::CTRL | Qt::Key_Return), &dialog, choose);
    auto* column = new QVBoxLayout(&dialog);
    column->addWidget(commands);
    column->addWidget(period);
    column->addWidget(grid, 1);
    EnterAsTab(&dialog);
    dialog.resize(760, 420);
    if (!runDialog(dialog))
        return {};
    return {bills.current().text("ID"), bills.current().text("LX"), bills.current().text("EntId")};
}

UpstreamBill ChooseWholesalerBill(QWidget* owner, const QString& department) {
    return chooseBill(owner, "TFormCX_SK_CKD", "参考批发商上游企业出库单",
                      {{"RQ", "单据日期", 160}, {"ID", "单据号码", 240}},
                      [&](const Period& period, Dataset& bills) {
                          // Fetched before the old rows are closed, so a request that throws
                          // leaves them as they were.
                          const QJsonArray sent = UpstreamGetBills(department, period);
                          bills.close();
                          for (const QJsonValue& bill : sent) {
                              const Row row = bills.append();
                              // Going through QVariant takes numbers as well as texts: 1024 gives
                              // "1024", where QJsonValue::toString() would give an empty text.
                              row.set("RQ", bill["rq"].toVariant().toString());
                              row.set("ID", bill["djbh"].toVariant().toString());
                          }
                      });
}

UpstreamBill ChooseNetworkBill(QWidget* owner, const QString& enterprise) {
    // The user sees InoutId as the number of the bill, while the number handed back is the ID,
    // which has no column here.
    return chooseBill(owner, "TFormCX_UperBill", "参考中国药品电子监管网上游企业出库单",
                      {{"RQ", "单据日期", 110},
                       {"LX", "单据类型", 90},
                       {"InoutId", "单据号码", 140},
                       {"EntName", "发货单位名称", 240},
                       {"EntId", "发货单位编码", 120}},
                      [&](const Period& period, Dataset& bills) {
                          bills.close();
                          BridgeGetUpstreamBills(period.from, period.to, enterprise, bills);
                      });
}
