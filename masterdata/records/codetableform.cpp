/*
 * Shows a table of codes, or one place in a tree of codes, in an editable grid with its commands,
 * a tree of places and tabs when there are several roots. The grid passes what is typed to
 * CodeRows, which holds the rules; the form looks after moving about, questions and messages.
 * root_ and place_ remember where the user stands. A move by tab, tree or refresh asks mayLeave
 * first, then opens the new rows and calls placeChanged. After a save, renewChildren brings the
 * tree into step with the table.
 */
#include "masterdata/records/codetableform.h"

#include "core/ui/commandbar.h"
#include "core/ui/excelexport.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QDialog>
#include <QKeyEvent>
#include <QSplitter>
#include <QTabBar>
#include <QTreeWidget>

CodeTableForm::CodeTableForm(std::unique_ptr<CodeRows> rows, const QList<GridColumn>& columns,
                             const QString& key, QWidget* parent)
    : QWidget(parent), rows_(std::move(rows)), commands_(new CommandBar(this)), grid_(new DataGrid) {
    setWindowTitle(rows_->is.title);
    setObjectName(key);
    makeCommands();

    grid_->setObjectName("DBGridEh1");
    grid_->setDataset(&rows_->rows);
    grid_->setColumns(columns);
    LoadGridLayout(grid_, key);
    grid_->entryRule = [this](Row row, const QString& field, const QString& text) -> EntryResult {
        return rows_->enter(row, field, text);
    };
    grid_->changed = [this](Row row, const QString& field) { rows_->changed(row, field); };
    // A fixed table gets no pastEnd, so leaving the last cell adds no row there; makeCommands
    // leaves out adding and deleting for the same reason.
    if (!rows_->is.fixed)
        grid_->pastEnd = [this] { add(); };
    grid_->moved = [this] { grid_->beginsRow.clear(); }; // he has chosen the row that he changes

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands_);
    // A flat table was opened by the constructor of its rows and needs no openRoot. tree_, tabs_
    // and place_ stay null here, which is why renewChildren accepts a null place.
    if (!rows_->isTree()) {
        layout->addWidget(grid_, 1);
        grid_->setFocus();
        expectNew();
        return;
    }
    if (rows_->is.roots.size() > 1)
        layout->addWidget(makeTabs());
    auto* halves = new QSplitter;
    halves->addWidget(makeTree());
    halves->addWidget(grid_);
    halves->setStretchFactor(1, 1);
    halves->setSizes({260, 700});
    layout->addWidget(halves, 1);
    grid_->setFocus();
    // Comes last because it fills the tree and sets the tab made above.
    openRoot(0);
}

void CodeTableForm::makeCommands() {
    // step takes -1 and 1 as moves by one row, but -2 and 2 as marks for the first and the last
    // row.
    commands_->addIcon("tbFirst", "go-first", "首行", [this] { step(-2); });
    commands_->addIcon("tbPrior", "go-previous", "上行", [this] { step(-1); });
    commands_->addIcon("tbNext", "go-next", "下行", [this] { step(1); });
    commands_->addIcon("tbLast", "go-last", "尾行", [this] { step(2); });
    commands_->addSeparator();
    if (!rows_->is.fixed) {
        commands_->add("tbAdd", "list-add", "增加[&A]", [this] { add(); });
        commands_->add("tbDelete", "list-remove", "删除[&D]", [this] { remove(); });
    }
    commands_->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
    commands_->addSeparator();
    if (rows_->is.imports && !rows_->is.fixed)
        commands_->add("tbImport", "document-import", "导入[&I]", [this] { import(); });
    commands_->add("tbExport", "document-export", "导出[&O]", [this] {
        if (!mayLeave())
            return;
        // For a tree this reads the stored rows of the whole branch, so changes on screen have to
        // be saved or dropped before it.
        Dataset all = rows_->wholeTree();
        // A passing grid over those rows lends the export the same columns as the one on screen.
        ExportToExcel(this, DataGrid(&all, grid_->columns()), rows_->is.title);
    });
    commands_->add("tbPrint", "document-print", "打印[&P]",
                   [this] { PrintGrid(this, *grid_, rows_->is.title); });
    commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

QWidget* CodeTableForm::makeTabs() {
    tabs_ = new QTabBar;
    tabs_->setObjectName("TabControl1");
    tabs_->setExpanding(false);
    for (qsizetype i = 0; i < rows_->is.roots.size(); ++i)
        tabs_->addTab(QString("&%1.%2").arg(i + 1).arg(rows_->is.roots[i].caption));
    connect(tabs_, &QTabBar::currentChanged, this, [this](int index) {
        if (mayLeave())
            return openRoot(index);
        // The tab bar has already moved when the user decides to stay. It is set back with its
        // signals blocked, or the same question would come again.
        const QSignalBlocker quiet(tabs_);
        tabs_->setCurrentIndex(root_);
    });
    return tabs_;
}

QWidget* CodeTableForm::makeTree() {
    tree_ = new QTreeWidget;
    tree_->setObjectName("tv_km");
    tree_->setHeaderHidden(true);
    tree_->setContextMenuPolicy(Qt::ActionsContextMenu);
    auto* refresh = new QAction("刷新(&R)", tree_);
    connect(refresh, &QAction::triggered, this, [this] {
        if (mayLeave())
            openRoot(root_);
    });
    tree_->addAction(refresh);
    connect(tree_, &QTreeWidget::itemExpanded, this, &CodeTableForm::loadChildren);
    // Queued: a question may send the user back to where he was.
    connect(
        tree_, &QTreeWidget::currentItemChanged, this, [this] { enterPlace(); }, Qt::QueuedConnection);
    return tree_;
}

namespace {

constexpr int placeRole = Qt::UserRole;

// The item carries its whole CodeNode, from which the other methods read the place again. Its
// arrow is shown before anyone has looked for children; loadChildren corrects that after the
// query.
QTreeWidgetItem* itemOf(const CodeNode& place) {
    auto* item = new QTreeWidgetItem({place.caption});
    item->setData(0, placeRole, QVariant::fromValue(place));
    item->setIcon(0, QIcon::fromTheme("folder"));
    item->setToolTip(0, place.caption);
    item->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
    return item;
}

} // namespace

// Asks nothing about unsaved rows, so a caller that may have some runs mayLeave first. An empty
// place_ is not left behind: clear deletes the old item and the new root replaces it at once.
void CodeTableForm::openRoot(int index) {
    root_ = index;
    if (tabs_) {
        const QSignalBlocker quiet(tabs_);
        tabs_->setCurrentIndex(index);
    }
    CodeNode root = rows_->is.roots.at(index);
    root.caption = "全部(" + root.caption + ")";
    // Blocked so that clearing the tree and choosing the root don't start enterPlace. This
    // silences itemExpanded as well, hence the direct call of loadChildren.
    const QSignalBlocker quiet(tree_);
    tree_->clear();
    place_ = itemOf(root);
    tree_->addTopLevelItem(place_);
    loadChildren(place_);
    place_->setExpanded(true);
    tree_->setCurrentItem(place_);
    rows_->open(root);
    expectNew();
    if (placeChanged)
        placeChanged(root);
}

// What is typed next renames none of the rows, unless the user goes to it first.
void CodeTableForm::expectNew() {
    grid_->beginsRow = grid_->currentField();
}

// Fetches one level when it is first needed. An item that has children is left alone, and one that
// had none is asked again the next time it is opened or entered.
void CodeTableForm::loadChildren(QTreeWidgetItem* item) {
    if (item->childCount() > 0)
        return;
    attempt(this, {}, [&] {
        for (const CodeNode& child : rows_->children(item->data(0, placeRole).value<CodeNode>()))
            item->addChild(itemOf(child));
    });
    item->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
}

// The user may already stand on one of them.
void CodeTableForm::renewChildren(QTreeWidgetItem* place) {
    if (!place)
        return;
    QList<CodeNode> children;
    if (!attempt(this, {}, [&] { children = rows_->children(place->data(0, placeRole).value<CodeNode>()); }))
        return;
    const auto idOf = [](const QTreeWidgetItem* item) {
        return item ? item->data(0, placeRole).value<CodeNode>().id : QString();
    };
    // Counts down because taking a child out moves the later ones up. If the current item is
    // deleted, the tree picks another and enterPlace follows through the queue.
    for (int i = place->childCount() - 1; i >= 0; --i)
        if (std::ranges::find(children, idOf(place->child(i)), &CodeNode::id) == children.end())
            delete place->takeChild(i);
    // Goes through the stored order and compares ids by position. If the tree has 01 and 03 and
    // the table now has 01, 02 and 03, 02 is inserted at position 1 and 03 is then found at 2.
    // Items that remain keep their state, which rebuilding the tree would lose.
    for (int i = 0; i < children.size(); ++i) {
        if (idOf(place->child(i)) != children[i].id)
            place->insertChild(i, itemOf(children[i]));
        place->child(i)->setText(0, children[i].caption);
        place->child(i)->setToolTip(0, children[i].caption);
        if (place->child(i)->childCount() > 0) // a workbook brings whole branches
            renewChildren(place->child(i));
    }
    place->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
}

// Runs from the queue, so the current item may meanwhile be null or place_ again, and then there
// is nothing to do. This also ends the call that follows when a refused move puts the user back.
void CodeTableForm::enterPlace() {
    if (!tree_->currentItem() || tree_->currentItem() == place_)
        return;
    if (!mayLeave()) {
        tree_->setCurrentItem(place_);
        return;
    }
    QTreeWidgetItem* item = tree_->currentItem(); // another one when the place was just deleted
    place_ = item;
    loadChildren(item);
    attempt(this, {}, [&] {
        const auto place = item->data(0, placeRole).value<CodeNode>();
        rows_->open(place);
        expectNew();
        if (placeChanged)
            placeChanged(place);
    });
}

// The open cell is finished first so that its text counts among the changes. If the user wants to
// save but declines the shared name or the save fails, the answer is false and he stays.
bool CodeTableForm::mayLeave() {
    if (!grid_->finishEntry())
        return false;
    if (!rows_->rows.hasChanges())
        return true;
    return OfferSaving(this, "数据没有保存，现在保存吗？", [this] {
        if (!mayShareNames() || !attempt(this, "保存失败！", [this] { rows_->save(); }))
            return false;
        renewChildren(place_);
        return true;
    });
}

void CodeTableForm::step(int direction) {
    Dataset& rows = rows_->rows;
    if (rows.isEmpty())
        return;
    const int last = rows.count() - 1, here = rows.current() ? rows.positionOf(rows.current()) : 0;
    // With five rows last is 4: a step of 1 from row 4 stays at 4, and -2 leads to 0 from
    // anywhere. Without a current row the count starts at 0.
    const int there = direction == -2 ? 0 : direction == 2 ? last : std::clamp(here + direction, 0, last);
    rows.setCurrent(rows.at(there));
    grid_->beginsRow.clear();
}

void CodeTableForm::add() {
    // Cleared so that typing fills the row about to be appended instead of beginning one more.
    grid_->beginsRow.clear();
    const Row row = rows_->append();
    rows_->rows.setCurrent(row);
    if (!row.has("MC"))
        return grid_->focusCell(grid_->columns().first().field);
    // Goes to the code if none could be proposed, otherwise straight to the name.
    grid_->focusCell(row.isEmpty(rows_->is.key) ? rows_->is.key : "MC");
}

void CodeTableForm::remove() {
    const Row row = rows_->rows.current();
    if (!row)
        return;
    rows_->remove(row);
    expectNew();
}

// What names both follows the next correction of either.
bool CodeTableForm::mayShareNames() {
    // Looks just at stored rows whose name was changed, and only within the open place. If row A
    // is renamed to B while another row is called B, the user is asked once, and his answer
    // settles the whole save. A table without MC passes at once.
    const Dataset& rows = rows_->rows;
    for (int i = 0; rows.has("MC") && i < rows.count(); ++i) {
        const QString name = rows.at(i).text("MC");
        if (name.isEmpty() || rows.at(i).isNew() || rows.at(i).stored("MC") == name)
            continue;
        for (int other = 0; other < rows.count(); ++other)
            if (other != i && rows.at(other).text("MC") == name)
                return Confirm(this, "名称[" + name + "]已经有了，保存后两条资料不能再区分，您要继续吗？");
    }
    return true;
}

void CodeTableForm::save() {
    // The rows are checked before the question about names, so that it isn't asked over rows that
    // can't be saved. CodeRows::save checks again, which mayLeave relies on.
    if (!attempt(this, {}, [this] { rows_->check(); }) || !mayShareNames() ||
        !attempt(this, "保存失败！", [this] { rows_->save(); }))
        return;
    // After a save, typing in the code or name begins a new row, while typing in another column
    // goes on with the row just saved.
    const QString field = grid_->currentField();
    if (rows_->rows.current() && field != rows_->is.key && field != "MC")
        grid_->beginsRow.clear(); // typed again, it corrects what was just saved
    else
        expectNew();
    renewChildren(place_);
    MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}

void CodeTableForm::import() {
    QList<ImportField> fields;
    // The code column is not demanded from the workbook when the table has a first code to count
    // from, because completion can then supply codes.
    for (const GridColumn& column : grid_->columns())
        if (column.editable || column.button == CellButton::Always) // typed or chosen
            fields.append({.field = column.field,
                           .caption = grid_->caption(column.field).remove('|'),
                           .required = rows_->is.required.contains(column.field) &&
                                       (column.field != rows_->is.key || rows_->is.firstCode.isEmpty()),
                           .choices = column.choices});
    Dataset& rows = rows_->rows;
    const QStringList names = rows.has("FL") ? QStringList{"FL", "MC"} : QStringList{"MC"};
    if (const int added = ImportData(this, objectName(), fields, rows, rows_->completion(),
                                     rows.has("MC") ? names : QStringList()))
        rows.setCurrent(rows.at(rows.count() - added));
}

// Unlike mayLeave this offers no saving; the user either drops the changes or stays.
bool CodeTableForm::mayClose() {
    finishSilently(this);
    return !rows_->rows.hasChanges() || Confirm(this, rows_->is.closingQuestion);
}

void CodeTableForm::closeEvent(QCloseEvent* event) {
    event->setAccepted(mayClose());
}

void CodeTableForm::keyPressEvent(QKeyEvent* event) {
    // Inside a dialog Escape is passed on, so that the dialog's own reject decides, as
    // ChartDialog's does.
    if (event->key() == Qt::Key_Escape && !qobject_cast<QDialog*>(window()))
        closeWindow(this);
    else
        QWidget::keyPressEvent(event);
}

// The caller keeps the form. A grid that asks for 600 gets the minimum width of 720, one that asks
// for 900 gets 940.
void showInDialog(QWidget* owner, CodeTableForm& form) {
    showModally(owner, form, {std::max(720, form.grid()->sizeHint().width() + 40), 500},
                [&] { form.grid()->setFocus(); });
}
