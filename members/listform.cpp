/*
 * Gives list windows their common frame: a command bar, a grid and the ways to export, print, save
 * and close. A derived form builds its commands, calls showRows() and places the grid itself, then
 * may set pages and limits, which export and print read when they run. Saving and closing rely on
 * what the form says about unsaved changes. The free functions below build rows of widgets,
 * buttons and mark columns for other windows, too.
 */
#include "members/listform.h"

#include "core/data/failure.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/pager.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QPushButton>

// Only the command bar is placed here; the grid is left for the derived form to put where it
// wants. The name also serves as the key of the grid's layout.
ListForm::ListForm(const QString& name, const QString& caption, QWidget* parent)
    : QWidget(parent), commands(new CommandBar(this)), grid(new DataGrid(this)),
      column(new QVBoxLayout(this)) {
    setObjectName(name);
    setWindowTitle(caption);
    grid->setObjectName("DBGridEh1");
    column->addWidget(commands);
}

// The grid keeps a pointer to the rows, so they must live as long as it shows them. The columns
// come before the layout that is applied to them.
void ListForm::showRows(Dataset& rows, const QList<GridColumn>& columns) {
    grid->setDataset(&rows);
    grid->setColumns(columns);
    LoadGridLayout(grid, objectName());
}

void ListForm::addNavigator() {
    // Far enough for any list, yet a row's position can be added to it without overflowing an int.
    constexpr int far = 1 << 30;
    const std::tuple<const char*, const char*, const char*, int> steps[] = {
        {"tbFirstRow", "go-first", "首行", -far},
        {"tbPriorRow", "go-previous", "上行", -1},
        {"tbNextRow", "go-next", "下行", 1},
        {"tbLastRow", "go-last", "尾行", far}};
    // The target is clamped to the list: from row 4 of 10, far leads to position 9, and a step
    // back from position 0 stays there. An empty list is skipped, as clamp needs an upper bound
    // not below the lower.
    for (const auto& [name, icon, text, distance] : steps)
        commands->addIcon(name, icon, text, [this, by = distance] {
            if (Dataset& rows = *grid->dataset(); !rows.isEmpty())
                rows.setCurrent(
                    rows.at(std::clamp(rows.positionOf(rows.current()) + by, 0, rows.count() - 1)));
        });
    commands->addSeparator();
}

// The right is asked about when the command runs, not when it is built. An empty one means that
// none is needed.
QAction* ListForm::addCommand(const QString& name, const QString& icon, const QString& text,
                              const QString& right, const std::function<void()>& run) {
    return commands->add(name, icon, text, [this, right, run] {
        if (right.isEmpty() || !LacksRight(this, right))
            run();
    });
}

void ListForm::addExportAndPrint(const QString& title, const QString& right) {
    addCommand("tbExcel", "document-export", "导出[&O]", right, [this, title] {
        withAllRows(true, [&](const DataGrid& all) { ExportToExcel(this, all, title, limits); });
    });
    addCommand("tbPrint", "document-print", "打印[&P]", right, [this, title] {
        withAllRows(false, [&](const DataGrid& all) { PrintGrid(this, all, title, limits); });
    });
}

// What can be typed can be imported, too.
void ListForm::withAllRows(bool isImported, const std::function<void(const DataGrid&)>& use) {
    // Without a pager the grid has all rows already.
    if (!pages)
        return use(*grid);
    // The rows are read from the database again, where unsaved changes would be missing.
    if (!offerSaving())
        return;
    QList<GridColumn> columns = grid->columns();
    // Works on a copy, so the grid on the screen doesn't change. For an export, hidden columns
    // that can be typed are added; for a print, the columns stay as they are shown.
    for (GridColumn& column : columns)
        column.visible |= isImported && column.editable;
    ::withAllRows(pages->query(), columns, [&](DataGrid& all) {
        if (!isImported) // the totals would come back as a record
            all.setFooterAs(*grid);
        use(all);
    });
}

void ListForm::addColumnsCommand() {
    commands->add("tbBL", "view-table-of-contents-ltr", "表栏[&B]", [this] { EditGridLayout(grid); });
}

void ListForm::addExit() {
    commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

// Returns whether save ran through. If a check failed and the window has a box for the field, the
// cursor goes there; with silently, success brings neither a message nor a move of the cursor.
bool ListForm::saveBy(const std::function<void()>& save, bool silently) {
    const bool saved = attemptChecked(this, "保存失败！", save, [this](const CheckFailure& failure) {
        if (auto* boxes = findChild<FieldForm*>(); boxes && boxes->box(failure.field))
            boxes->focusBox(failure.field);
    });
    if (!saved || silently)
        return saved;
    inform(this, "保存成功！");
    // The next code typed seeks or begins another record: in this one's next cell it would be a price.
    if (auto* search = findChild<QLineEdit*>("Edit_FilterContent"))
        focusWhole(search);
    else if (!grid->beginsRow.isEmpty())
        grid->focusCell(grid->beginsRow);
    return true;
}

// Saves nothing: agreeing to leave gives the changes up, declining keeps the window open.
void ListForm::closeEvent(QCloseEvent* event) {
    finishSilently(this); // what is being typed is a change, too
    event->setAccepted(!hasUnsavedChanges() || Confirm(this, "数据还没有保存，您确信要退出吗？"));
}

void ListForm::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape)
        closeWindow(this);
    else
        QWidget::keyPressEvent(event);
}

GridColumn markColumn(const QString& field) {
    return {.field = field, .caption = "选择", .editable = true, .kind = CellKind::Check};
}

// Writes T or F, the values of a column from markColumn(), into a copy and assigns it back in one
// go.
void markAll(Dataset& rows, bool marked, const QString& field) {
    Dataset changed = rows; // so that its grid is told once
    for (int i = 0; i < changed.count(); ++i)
        changed.at(i).set(field, marked ? "T" : "F");
    rows = changed;
}

// The buttons keep a reference to the rows, which must therefore outlive them; the field name is
// copied.
QWidget* markButtons(Dataset& rows, const QString& field) {
    return rowOf({namedButton("btAll", "全选", [&rows, field] { markAll(rows, true, field); }),
                  namedButton("btNone", "全撤", [&rows, field] { markAll(rows, false, field); })});
}

void inform(QWidget* owner, const QString& text) {
    MsgBox(owner, text, "提示：", QMessageBox::Information);
}

// A null entry becomes a stretch that takes the free width. The panel has no parent yet and
// belongs to the layout's widget once it is placed.
QWidget* rowOf(const QList<QWidget*>& widgets) {
    auto* panel = new QWidget;
    auto* row = new QHBoxLayout(panel);
    row->setContentsMargins({});
    for (QWidget* widget : widgets)
        widget ? row->addWidget(widget) : row->addStretch(1);
    return panel;
}

// Only the widget named by stretches grows with the window, as the comparison gives 1 for it and 0
// for the others. Null entries aren't provided for here, unlike in rowOf().
QWidget* columnOf(const QList<QWidget*>& widgets, QWidget* stretches) {
    auto* panel = new QWidget;
    auto* column = new QVBoxLayout(panel);
    column->setContentsMargins({});
    for (QWidget* widget : widgets)
        column->addWidget(widget, widget == stretches);
    return panel;
}

QWidget* namedButton(const QString& name, const QString& text, const std::function<void()>& run) {
    auto* button = new QPushButton(text);
    button->setObjectName(name);
    // In a dialog, Enter would otherwise press the button when it has the focus.
    button->setAutoDefault(false);
    button->setFocusPolicy(Qt::TabFocus); // what is typed next goes where the cursor was
    // What is being typed anywhere in the window is finished first, and if that fails the command
    // doesn't run. A click takes no focus, so the cell being edited wouldn't be left by itself.
    QObject::connect(button, &QPushButton::clicked, button, [button, run] {
        if (finishEntry(button->window()))
            attempt(button, {}, run);
    });
    return button;
}
