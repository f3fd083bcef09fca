/*
 * Lets a manager change the prices of a sale in a dialog and stores it under his name. The dialog
 * lifts the change rules from the sale's columns and edits its lines directly through a grid.
 * Signing passes the signer to signDiscount(), which checks his right and what was already paid
 * before it saves. Leaving without a signature takes the edits back, and the change rules return
 * either way.
 */
#include "sales/discount/signeddiscount.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "sales/sale.h"
#include "sales/salesform.h"

#include <QBoxLayout>
#include <QDialog>
#include <QPushButton>
#include <QScopeGuard>
#include <QShortcut>

void signDiscount(Sale& sale, const CodeName& signer) {
    Database& database = *FormDM->MainConnection;
    if (!holdsRight(database.value("select QX_QT from BM_YG where BM = ?", {signer.code}).toString(), "SJTZ"))
        throw CheckFailure("对不起，您没有[" +
                           database.value("select MC from GG_QX where ZJF = 'SJTZ'").toString() +
                           "]！\n\n请在[系统维护->权限设置->其它]中设置！");
    // With 50 paid elsewhere, 45 due is refused and 50 passes. Without such a payment there is no
    // lower limit here.
    if (const double paid = sale.paidElsewhere(); paid > 0 && snapped(sale.head().number("YJS") - paid) < 0)
        throw CheckFailure("该单已有手机或医保付款，应收金额不能低于已付金额(" + FormatNumber(2, paid) +
                           ")！");
    // Set only after both checks, so that a refusal leaves no name on the sale.
    sale.head().set("QDR", signer.name);
    sale.save(SaveMode::Button);
}

static QList<GridColumn> columns() {
    QList<GridColumn> columns;
    for (const char* field : {"XH", "YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "JLDW"})
        columns << GridColumn{.field = field};
    columns << GridColumn{.field = "SL", .caption = "数量"};
    for (GridColumn column : amountColumns()) {
        column.editable = column.field != "RT" && column.field != "SE";
        column.entersDown = true; // one price below the other
        columns << column;
    }
    return columns;
}

void askForSignedDiscount(QWidget* owner, Sale& sale) {
    // The signature counts here, not what the cashier may change himself. He gets nothing of it, whatever
    // becomes of the server meanwhile.
    const auto takeBack = sale.undoing();
    // Copied before the rules are cleared, because the guard restores them from here, also when an
    // exception ends the function.
    const Dataset locked = sale.lines;
    const QScopeGuard lockAgain([&] {
        sale.lines.describe([&](Column& column) { column.change = locked.column(column.name).change; });
    });
    sale.lines.describe([](Column& column) { column.change.clear(); });
    if (!sale.lines.isEmpty())
        sale.lines.setCurrent(sale.lines.at(0));
    QDialog dialog(owner);
    dialog.setObjectName("TFormXS_QDYH");
    dialog.setWindowTitle("店长签单优惠 ( F1 -> 签单 )");
    auto* grid = new DataGrid(&sale.lines, columns());
    grid->setFooter("YPMC", {"SL", "JE", "SE", "HJ"});
    grid->setFooterTexts({{"YPMC", "合  计"}});
    LoadGridLayout(grid, "FormXS_QDYH");
    QList<Row> alike; // further batches of the same quantity
    grid->entryRule = [&](const Row& line, const QString& field, const QString& text) -> EntryResult {
        sale.requireEntered(line, field);
        // Noted at the entry, for the change handler to give these lines the same value.
        alike = sale.pricedAlike(line, field);
        return text;
    };
    grid->changed = [&](Row line, const QString& field) {
        // Read before cellChanged(), which may recalculate the line, so that the other batches get
        // what was typed.
        const QVariant typed = line.value(field);
        sale.cellChanged(line, field);
        // Emptying the list keeps the next change from reaching these lines again.
        for (const Row& share : std::exchange(alike, {})) {
            share.set(field, typed);
            sale.cellChanged(share, field);
        }
    };
    const auto sign = [&] {
        // An entry still open has to be finished first, or the signature would miss it.
        if (!grid->finishEntry())
            return;
        const auto signer = SignOff(&dialog, sale.stockDepartment(), "负责人");
        // The dialog closes only once the sale is saved; after a failure it stays open with the
        // edits.
        if (signer &&
            attemptChecked(
                &dialog, "保存失败！", [&] { signDiscount(sale, *signer); }, [](const CheckFailure&) {}))
            dialog.accept();
    };
    auto* buttons = new QHBoxLayout;
    addButton(buttons, "tbSZBL", "表栏[&B]", [&] { EditGridLayout(grid); });
    // The outer buttons move by the number of lines and rely on the clamp: of 5 lines, position 2
    // plus 5 gives 7 and ends at 4, the last.
    for (const auto& [text, rows] :
         {std::pair("|<", -sale.lines.count()), {"<", -1}, {">", 1}, {">|", sale.lines.count()}})
        addButton(buttons, {}, text, [&lines = sale.lines, rows = rows] {
            if (!lines.isEmpty())
                lines.setCurrent(
                    lines.at(std::clamp(lines.positionOf(lines.current()) + rows, 0, lines.count() - 1)));
        });
    buttons->addStretch();
    QPushButton* signButton = addButton(buttons, "BitBtn1", "签单[&Q]", sign);
    addExitButton(buttons, "BitBtn2", "退出[&E]", [&] { dialog.reject(); });
    QObject::connect(new QShortcut(QKeySequence(Qt::Key_F1), &dialog), &QShortcut::activated, signButton,
                     &QPushButton::click);
    auto* column = new QVBoxLayout(&dialog);
    column->addWidget(grid, 1);
    column->addLayout(buttons);
    dialog.resize(1080, 460);
    grid->focusCell(sale.typedPrice());
    if (runDialog(dialog))
        sale.dropChanges();
    else
        takeBack();
}
