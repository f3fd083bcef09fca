/*
 * Builds the window that edits the chart of accounts, and three modal choosers that hand back an
 * account or an auxiliary item. accountsForm joins AccountRows to a CodeTableForm; the window
 * shows that form as it is, while ChooseAccount wraps it in ChartDialog, starts it read-only and
 * adds the lookup of typed codes. The other two choosers run a Picker over SQL queries. All three
 * return nullopt when the user leaves without a choice.
 */
#include "masterdata/records/accountsform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/pickers/picker.h"
#include "masterdata/records/codetableform.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QPushButton>
#include <QShortcut>
#include <QTreeWidget>

namespace {

// The form takes ownership of the rows, and the menu commands keep a plain pointer to them. That
// pointer holds because the actions belong to the form's grid and so go when the form goes.
CodeTableForm* accountsForm(QWidget* parent) {
    auto rows = std::make_unique<AccountRows>();
    AccountRows* accounts = rows.get();
    const QStringList types = {"流动资产", "长期资产", "流动负债",       "长期负债", "所有者权益",
                               "成本",     "营业收入", "营业成本及税金", "期间费用", "其它收益",
                               "其它损失", "所得税",   "其它类型"};
    const auto flag = [](const char* field) {
        return GridColumn{.field = field, .width = 72, .editable = true, .kind = CellKind::Check};
    };
    auto* form = new CodeTableForm(
        std::move(rows),
        {{.field = "BM", .width = 150, .editable = true},
         {.field = "MC", .width = 240, .editable = true},
         {.field = "FX",
          .width = 80,
          .editable = true,
          .kind = CellKind::Pick,
          .choices = choicesOf({"借", "贷"})},
         {.field = "LX", .width = 130, .editable = true, .kind = CellKind::Pick, .choices = choicesOf(types)},
         flag("FZ_DW"),
         flag("FZ_BM"),
         flag("FZ_YG"),
         {.field = "QY_FLAG", .width = 48, .editable = true, .kind = CellKind::Check}},
        "TFormZL_KM", parent);

    // Types belong to first-level accounts, auxiliary items to the first two levels.
    const auto showColumns = [form](const CodeNode& place) {
        const auto show = [&](const char* field, bool visible) {
            form->grid()->changeColumn(field, [&](GridColumn& column) { column.visible = visible; });
        };
        // The place is the parent of the rows on screen, so level 0 means that the grid shows
        // first-level accounts. At level 1 LX disappears and the three flags stay; at level 2 the
        // flags go as well.
        show("LX", place.level == 0);
        for (const char* field : {"FZ_DW", "FZ_BM", "FZ_YG"})
            show(field, place.level <= 1);
    };
    // The form's constructor has already opened the first root, before placeChanged could be set,
    // so the columns are fitted once by hand.
    showColumns(form->rows().parent());
    form->placeChanged = showColumns;

    using Source = AccountRows::Source;
    // Turns a command into an entry of the grid's context menu. A cell still being typed in is
    // finished first, and if that fails the command doesn't run. The command runs inside attempt
    // because a refusal, as from removeAll, arrives as a thrown Failure.
    const auto add = [form](const QString& text, std::function<void()> run) {
        auto* action = new QAction(text, form->grid());
        QObject::connect(action, &QAction::triggered, form, [form, run = std::move(run)] {
            if (form->grid()->finishEntry())
                attempt(form, {}, run);
        });
        form->grid()->addAction(action);
    };
    const std::tuple<const char*, const char*, Source> sources[] = {
        {"提取供货商(&G)", "供货商", Source::Suppliers},
        {"提取客户(&K)", "客户", Source::Customers},
        {"提取部门(&B)", "部门", Source::Departments},
        {"提取员工(&Y)", "员工", Source::Employees},
    };
    // The captures copy kind and source out of the local array, which is gone by the time the user
    // picks the action.
    for (const auto& [text, kind, source] : sources)
        add(text, [=, kind = QString(kind), source = source] {
            if (Confirm(form, "您确信要提取" + kind + "吗?"))
                accounts->extract(source);
        });
    // Clears the rows of the place now open, not the whole chart. They leave the dataset here; the
    // database follows when the form is saved.
    add("清空科目(&Q)", [=] {
        if (Confirm(form, "您确信要清空科目吗?"))
            accounts->removeAll();
    });
    form->grid()->setContextMenuPolicy(Qt::ActionsContextMenu);
    return form;
}

// A code typed on the chart that may only be looked at names an account, as it does where one is entered.
class TypedCode : public QObject {
public:
    // The grid is also the parent, so the filter is deleted together with it and whoever creates
    // one needn't keep the pointer.
    TypedCode(DataGrid* grid, std::function<void(const QString& code)> take)
        : QObject(grid), grid_(grid), take_(std::move(take)) {
        grid->installEventFilter(this);
        grid->viewport()->installEventFilter(this); // which gets the clicks
    }

protected:
    // Gathers text keys while the grid is read-only and hands them over on Enter: the keys 1, 0,
    // 0, 1 and Enter call take_ with "1001". The gathered keys and that Enter are swallowed, other
    // events go on to the grid. When the grid is editable the keys belong to its cells.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::FocusOut)
            typed_.clear(); // he has gone on to a row
        if (event->type() != QEvent::KeyPress || !grid_->isReadOnly())
            return false;
        const auto& key = *static_cast<QKeyEvent*>(event);
        if (isText(key)) {
            typed_ += key.text();
            return true;
        }
        // The buffer is emptied whichever key got here, so an arrow key also drops a code that was
        // begun. Enter with nothing gathered passes through to the grid.
        const QString code = std::exchange(typed_, {});
        if (code.isEmpty() || !isEnter(key))
            return false;
        take_(code);
        return true;
    }

private:
    DataGrid* const grid_;
    const std::function<void(const QString& code)> take_;
    QString typed_;
};

class ChartDialog : public QDialog {
public:
    explicit ChartDialog(QWidget* owner) : QDialog(owner), form(accountsForm(this)) {}
    // QDialog sends Escape and the closing of its window through reject, so this one place is
    // enough to ask about unsaved rows.
    void reject() override {
        if (form->mayClose())
            QDialog::reject();
    }
    CodeTableForm* const form;
};

} // namespace

QWidget* chartOfAccounts(QWidget* parent) {
    return accountsForm(parent);
}

// Both ways of choosing, the current row and a typed code, set chosen and accept the dialog only
// if an account was found. Otherwise the dialog stays open.
std::optional<Account> ChooseAccount(QWidget* owner, const QString& accountClass) {
    ChartDialog dialog(owner);
    dialog.setObjectName("ChooseAccount");
    dialog.setWindowTitle("会计科目");
    CodeTableForm* form = dialog.form;
    // Classes "1" to "5" are the roots 0 to 4. Text that is no number gives 0 and is raised to 1,
    // so it opens the first class; "7" is lowered to the fifth.
    form->openRoot(std::clamp(accountClass.toInt(), 1, 5) - 1);
    // The names are those given in CodeTableForm::makeCommands, and the result of findChild is
    // used without a test, so each command must exist. tbImport does so only while the rows allow
    // imports and aren't fixed.
    for (const char* name : {"tbImport", "tbExport", "tbPrint", "tbExit"})
        form->findChild<QAction*>(name)->setVisible(false);

    std::optional<Account> chosen;
    const auto take = [&] {
        if (!form->mayLeave())
            return;
        // What the user decided not to save doesn't count. An account without others below it is chosen in
        // the tree.
        const RowView row = std::as_const(form->rows().rows).current();
        chosen = accountByPath(row ? row.stored("ID").toString() : form->rows().parent().id);
        if (chosen)
            dialog.accept();
    };
    form->grid()->activated = [&](const Row&, const QString&) { take(); };
    new TypedCode(form->grid(), [&](const QString& code) {
        if (!form->mayLeave())
            return;
        // The user types a code but accountByPath wants an ID, so the code is translated first.
        chosen = accountByPath(
            FormDM->MainConnection->value("select ID from BM_KM where BM = ?", {code}).toString());
        if (!WarnIf(&dialog, !chosen, "没有编码为[" + code + "]的科目！"))
            dialog.accept();
    });

    // Whoever types on after a wrong code must not write into the chart.
    auto* editing = new QCheckBox("修改科目(&M)");
    editing->setObjectName("cbEdit");
    // An empty refusal means that the user may open the chart from the menu; just then may he edit
    // it here.
    editing->setEnabled(menuRefusal("ZL_KM", {}).isEmpty());
    // The open cell is finished before the grid changes its mode, so that no half-typed entry is
    // left in a read-only grid. The context menu goes off too, since it can extract and clear
    // accounts.
    const auto allowEditing = [form](bool allowed) {
        form->grid()->finishEntry();
        form->grid()->setReadOnly(!allowed);
        form->grid()->setContextMenuPolicy(allowed ? Qt::ActionsContextMenu : Qt::NoContextMenu);
        for (const char* name : {"tbAdd", "tbDelete", "tbSave"})
            form->findChild<QAction*>(name)->setEnabled(allowed);
        form->grid()->setFocus();
    };
    // Called by hand because a box that starts unchecked sends no toggled signal.
    allowEditing(false);
    QObject::connect(editing, &QCheckBox::toggled, form, allowEditing);
    form->commands()->addWidget(editing);

    // While it is edited, Enter moves through the cells.
    QObject::connect(new QShortcut(Qt::CTRL | Qt::Key_Return, &dialog), &QShortcut::activated, take);

    auto* buttons = okAndCancel(&dialog, take);
    static_cast<QDialogButtonBox*>(buttons)->button(QDialogButtonBox::Ok)->setText("确定(Ctrl+Enter)");
    buttons->setContentsMargins(0, 0, 6, 0);
    auto* layout = new QVBoxLayout(&dialog);
    layout->setContentsMargins(0, 0, 0, 6);
    layout->addWidget(form, 1);
    layout->addWidget(buttons);
    form->grid()->setFocus();
    dialog.resize(1160, 560);
    runDialog(dialog);
    return chosen;
}

std::optional<CodeName> ChooseLeafAccount(QWidget* owner, const QString& accountClass, const QString& name) {
    PickerList list{.name = "TFormChoiceKM",
                    .caption = "<<会计科目>>选择",
                    .columns = {{.field = "BM", .width = 150}, {.field = "QC", .width = 380}},
                    .prompt = "编码或名称",
                    .search = name,
                    .categories = FormDM->MainConnection->select(
                        "select BM, MC, FL from BM_KM where FL = '*' order by BM", {}, "BM_KM")};
    // The patterns fill the placeholders in order. With category "1" and text "100", an account
    // must have a code that begins with 1, and either a code that begins with 100 or a full name
    // that contains 100. Rows with FL '*' are the classes themselves and are left out.
    list.find = [](const PickerSearch& search) {
        return FormDM->MainConnection->select(
            QString(
                "select BM, MC, QC from BM_KM where FL <> '*' and QY_FLAG = 'T' and BM like ? escape '!' and "
                "(BM like ? escape '!' or QC like ? escape '!') order by BM limit %1")
                .arg(pickerLimit),
            {beginningWith(search.category), beginningWith(search.text), containing(search.text)}, "BM_KM");
    };
    Picker picker(owner, std::move(list));
    auto* classes = picker.findChild<QTreeWidget*>();
    // The category tree is searched for the class by the code in its item data. If no item has it,
    // the picker keeps the selection it began with.
    for (QTreeWidgetItemIterator item(classes); *item; ++item)
        if ((*item)->data(0, Qt::UserRole).toString() == accountClass)
            classes->setCurrentItem(*item);
    if (!picker.choose())
        return std::nullopt;
    return CodeName{picker.row().text("BM"), picker.row().text("QC")};
}

std::optional<CodeName> ChooseAuxItem(QWidget* owner, const QString& kind, const QString& current) {
    PickerList list{.name = "TFormChoiceFzhs",
                    .caption = "辅助核算",
                    .columns = {{.field = "BM", .width = 120}, {.field = "MC", .width = 320}},
                    .search = current};
    // Who is no longer in use may still have a balance.
    const QString inUse = " order by QY_FLAG desc, BM";
    // Partners are searched in the database as the user types, up to pickerLimit rows, whereas the
    // items of another kind are loaded at once into list.all.
    if (kind == "DW") {
        QString hidden;
        // Each right that the user lacks shuts out one type of partner. Without SEE_GHS but with
        // HY_SEE this gives " and DWLX <> 1"; with both rights it stays empty.
        for (const auto& [right, type] : {std::pair("SEE_GHS", "1"), {"HY_SEE", "3"}})
            hidden += hasOtherRight(right) ? QString() : QString(" and DWLX <> ") + type;
        // The brackets around the three tests matter: "and" binds more tightly than "or", so
        // without them a partner of a hidden type would still be found by its code or name.
        const QString partners =
            "select BM, MC from BM_WLDW where (BM like ? escape '!' or MC like ? escape '!' "
            "or JP like ? escape '!')" +
            hidden + inUse + QString(" limit %1").arg(pickerLimit);
        // The text is captured by value because this block ends before the picker runs the search.
        // The list repeats one pattern for the three placeholders.
        list.find = [partners](const PickerSearch& search) {
            return FormDM->MainConnection->select(partners, QVariantList(3, containing(search.text)),
                                                  "BM_WLDW");
        };
    } else {
        const QString table = auxiliaryTable(kind);
        list.all = FormDM->MainConnection->select("select BM, MC from " + table + inUse, {}, table);
    }
    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return std::nullopt;
    return CodeName{picker.row().text("BM"), picker.row().text("MC")};
}
