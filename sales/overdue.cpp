/*
 * Settles whether a sale to a customer with unpaid amounts that have come due may go on. The rows
 * are read first; when there are none the answer is yes without a window, otherwise a dialog lists
 * them and its buttons give the answer. The button for going on exists only for users with the
 * right CQWFKKHXS, so others can only stop.
 */
#include "sales/overdue.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/gridlayout.h"

#include <QBoxLayout>
#include <QDialog>
#include <QPushButton>

// Both halves of the union must keep their columns in the same order, since sorting goes by
// position: SORT puts opening balances before sales, then date and number follow. The limit is
// inclusive, so an amount whose JSQZ is the business date itself already counts.
Dataset overdueRecords(const QString& customer) {
    Database& database = *FormDM->MainConnection;
    const QDate today = FormDM->BusinessDate;
    return database.select(
        "select 0 as SORT, substr(cast(h.RQ as text), 1, 10) as RQ, '期初往来余额单' as LX, h.ID, l.ZY,"
        " l.YJS, l.EJS, l.WJS, l.JSQZ, l.BMMC, l.JBRMC, l.BZ from QCWLD_MX l join QCWLD_ZB h on h.ID = l.ID"
        " where l.DWBM = ? and l.KXLX = '应收账款' and l.WJS > 0 and l.JSQZ <= ? and h.SH = 'T'"
        " union all "
        "select 1, substr(cast(RQ as text), 1, 10), '销售出库单', ID, ZY, YJS, EJS, WJS, SKQZ, BMMC, JBRMC,"
        " BZ from XSD_ZB where DWBM = ? and WJS > 0 and SKQZ <= ? and SH = 'T' order by 1, 2, 4",
        {customer, today, customer, today}, "QCWLD_MX");
}

bool AcceptOverdue(QWidget* owner, const CodeName& customer) {
    // Declared before the dialog, because the grid is given its address and has to be destroyed
    // first.
    Dataset rows = overdueRecords(customer.code);
    if (rows.isEmpty())
        return true;
    rows.setCurrent(rows.at(0));
    QDialog dialog(owner);
    dialog.setObjectName("TFormCX_CQWFKJL");
    dialog.setWindowTitle("客户超期未付款记录-" + customer.name);
    auto* grid = new DataGrid(&rows, {{.field = "RQ", .caption = "单据日期", .width = 100},
                                      {.field = "LX", .caption = "单据类型", .width = 110},
                                      {.field = "ID", .caption = "单据编号"},
                                      {.field = "ZY", .caption = "摘要"},
                                      {.field = "YJS", .caption = "应结算"},
                                      {.field = "EJS", .caption = "已结算"},
                                      {.field = "WJS", .caption = "未结算"},
                                      {.field = "JSQZ", .caption = "结算期至"},
                                      {.field = "BMMC", .caption = "部门"},
                                      {.field = "JBRMC", .caption = "经办人"},
                                      {.field = "BZ", .caption = "备注", .width = 100}});
    grid->setFooter("ID", {"YJS", "EJS", "WJS"});

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    if (hasOtherRight("CQWFKKHXS")) {
        auto* goOn = new QPushButton("继续销售(&O)");
        QObject::connect(goOn, &QPushButton::clicked, &dialog, &QDialog::accept);
        buttons->addWidget(goOn);
    }
    auto* stop = new QPushButton("停止销售(&C)");
    QObject::connect(stop, &QPushButton::clicked, &dialog, &QDialog::reject);
    buttons->addWidget(stop);
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(grid);
    layout->addLayout(buttons);
    dialog.resize(dialog.sizeHint().width(), 420);
    // Enter or Space pressed without looking then stops the sale instead of going on with it.
    stop->setFocus();
    return runDialog(dialog);
}
