/*
 * A dialog in which the user finds rows by text, and where offered by field or category, and takes
 * one or ticks several. search rebuilds rows_, which the grid shows, from list_.find or by
 * filtering list_.all, and notes in found_ what it looked for, while ticked_ holds the keys of
 * ticked rows from one search to the next. The keyboard stays in the search box, whose event
 * filter hands keys on to the grid. As typing searches with a delay, catchUp brings the list up to
 * date before a key acts on it. choose shows the dialog; take picks given keys without showing it.
 */
#include "masterdata/pickers/picker.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSplitter>
#include <QTreeWidget>

static constexpr int treeWidth = 170;

// ticked_ reads list_, since the parameter has been moved from, so list_ must be declared ahead of
// it. makeSearch has to run before makeGrid, which makes text_ the focus proxy of the grid.
Picker::Picker(QWidget* owner, PickerList list)
    : QDialog(owner), list_(std::move(list)), ticked_(list_.ticked) {
    setObjectName(list_.name);
    setWindowTitle(list_.caption);
    setProperty("refusesScans", list_.refusesScans);

    // Short lists don't store the initials by which people look names up.
    if (!list_.find && !list_.all.has("JP")) {
        list_.all.addColumn({"JP"});
        for (int i = 0; i < list_.all.count(); ++i)
            list_.all.at(i).set("JP", PinyinInitials(list_.all.at(i).text("MC").trimmed()));
    }

    auto* layout = new QVBoxLayout(this);
    if (list_.filters)
        layout->addWidget(list_.filters);
    layout->addLayout(makeSearch());
    QWidget* grid = makeGrid();
    layout->addWidget(list_.categories.isEmpty() ? grid : besideTree(grid), 1);
    layout->addLayout(makeButtons());
    // Runs after the layouts are in place, for only then are the boxes children of the dialog and
    // can be found.
    for (auto* tick : findChildren<QCheckBox*>())
        tick->setFocusPolicy(Qt::TabFocus); // a click leaves the keyboard to the search
    text_->setFocus();
    EnterAsTab(this); // Enter behind a date must not take a row of the old period
}

QLayout* Picker::makeSearch() {
    // The text is set before textChanged is connected and so starts no search; choose runs the
    // first one.
    text_ = new QLineEdit(list_.search);
    text_->setObjectName("Edit1");
    text_->setClearButtonEnabled(true);
    text_->setPlaceholderText(FormDM->ForcePage ? "按回车键查找" : list_.prompt);
    text_->selectAll();
    text_->installEventFilter(this);
    // Each change restarts the single-shot timer, so a word typed fast costs one call of find, 120
    // ms after its last letter. A list in memory is filtered as soon as the event loop is free.
    // With ForcePage typing alone starts nothing.
    connect(text_, &QLineEdit::textChanged, this, [this] {
        if (!FormDM->ForcePage)
            typing_.start(list_.find ? 120 : 0);
    });
    typing_.setSingleShot(true);
    connect(&typing_, &QTimer::timeout, this, &Picker::search);

    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("查找"));
    if (!list_.searchFields.isEmpty()) {
        field_ = new QComboBox;
        field_->setObjectName("ComboBox1");
        field_->addItems(list_.searchFields);
        field_->setFocusPolicy(Qt::ClickFocus);
        connect(field_, &QComboBox::activated, this, [this] {
            search();
            focusWhole(text_);
        });
        row->addWidget(field_);
    }
    row->addWidget(text_, 1);
    return row;
}

QWidget* Picker::makeGrid() {
    // search adds the XZ field that this column shows to the rows.
    if (list_.several)
        list_.columns.prepend(
            {.field = "XZ", .caption = "选择", .width = 40, .editable = true, .kind = CellKind::Check});
    grid_ = new DataGrid;
    grid_->setObjectName("DBGridEh1");
    grid_->setFocusProxy(text_);
    grid_->setSortable(true);
    // The grid gets the address of rows_, so search has to put its results into this same object.
    grid_->setDataset(&rows_);
    grid_->changed = [this](Row row, const QString&) {
        tick(row, row.flag("XZ"));
        text_->selectAll(); // the next name takes the place of this one
    };
    // When several may be taken, an unchecked box makes this toggle the tick. A checked one closes
    // the dialog, and the row itself is added only with currentCounts; otherwise accept goes by
    // the ticks alone and stays open if there are none.
    grid_->activated = [this](Row row, const QString&) {
        if (!list_.several)
            return accept();
        if (!takeOnDoubleClick_->isChecked()) {
            tick(row, !row.flag("XZ"));
            return text_->selectAll();
        }
        if (list_.currentCounts)
            tick(row, true);
        accept();
    };
    grid_->viewport()->installEventFilter(this);
    return grid_;
}

QLayout* Picker::makeButtons() {
    auto* row = new QHBoxLayout;
    if (list_.several) {
        // Reaches only the rows listed now; ticks from other searches stay.
        const auto tickAll = [this](bool on) {
            for (int i = 0; i < rows_.count(); ++i)
                tick(rows_.at(i), on);
            focusWhole(text_); // for the next search
        };
        addButton(row, "btAll", "全选[&A]", [=] { tickAll(true); });
        // ticked_ is emptied first, because tickAll can't reach ticked rows that the present
        // search leaves out.
        addButton(row, "btNone", "全清[&R]", [=, this] {
            ticked_.clear();
            tickAll(false);
        });
        takeOnDoubleClick_ = new QCheckBox("双击选中");
        takeOnDoubleClick_->setChecked(true);
        row->addWidget(takeOnDoubleClick_);
    }
    count_ = new QLabel;
    row->addWidget(count_);
    row->addStretch();
    addButton(row, "btOK", list_.okText, [this] { accept(); })->setDefault(true);
    addExitButton(row, "btCancel", "取消[&C]", [this] { reject(); });
    return row;
}

QWidget* Picker::besideTree(QWidget* grid) {
    tree_ = new QTreeWidget;
    tree_->setObjectName("TreeView1");
    tree_->setHeaderHidden(true);
    tree_->setFocusPolicy(Qt::NoFocus);
    // Has no data under UserRole, so search reads an empty category from it.
    auto* root = new QTreeWidgetItem(tree_, {"全部"});
    QHash<QString, QTreeWidgetItem*> items;
    const Dataset& categories = list_.categories;
    for (int i = 0; i < categories.count(); ++i) {
        const RowView row = categories.at(i);
        // An item goes below the root when FL names no category met so far, so parents must come
        // before their children.
        auto* item = new QTreeWidgetItem(items.value(row.text("FL"), root),
                                         {row.text("BM") + "." + row.text("MC").trimmed()});
        item->setData(0, Qt::UserRole, row.text("BM"));
        items.insert(row.text("BM"), item);
    }
    root->setExpanded(true);
    tree_->setCurrentItem(root);
    // Connected only after the root has become current: a search at this point would reach
    // showCount before makeButtons has made count_.
    connect(tree_, &QTreeWidget::currentItemChanged, this, [this] { search(); });
    tree_->viewport()->installEventFilter(this);

    auto* splitter = new QSplitter;
    splitter->addWidget(tree_);
    splitter->addWidget(grid);
    splitter->setStretchFactor(1, 1);
    splitter->setSizes({treeWidth, treeWidth}); // the list takes the rest
    return splitter;
}

bool Picker::choose() {
    search();
    // A typed text that nothing matches would only have to be cleared again.
    if (rows_.isEmpty() && !found_.text.isEmpty()) {
        // This starts the typing timer again, but search stops it, so no further search follows.
        text_->clear();
        search();
    }
    // Only now the types of the columns are known, by which they get their widths.
    grid_->setColumns(list_.columns);
    LoadGridLayout(grid_, list_.name);
    const QMargins margins = layout()->contentsMargins();
    const int beside = tree_ ? treeWidth + style()->pixelMetric(QStyle::PM_SplitterWidth) : 0;
    // Ten rows give 160 + 210 = 370 pixels; thirty would give 790 and are cut to 520, and an empty
    // list still gets 300.
    resize(grid_->sizeHint().width() + beside + margins.left() + margins.right(),
           list_.find ? 520 : std::clamp(160 + 21 * list_.all.count(), 300, 520));
    return runDialog(*this);
}

void Picker::search() {
    // A search that typing had still pending would only repeat this one.
    typing_.stop();
    // A copy of what is asked for now, which catchUp later compares with the box.
    found_ = {field_ ? field_->currentText() : QString(), withoutFullWidth(text_->text()),
              tree_ ? tree_->currentItem()->data(0, Qt::UserRole).toString() : QString()};
    isListed_ = attempt(this, {}, [this] {
        Dataset rows = list_.find ? list_.find(found_) : list_.all;
        // find gets found_ and selects by itself. Rows of list_.all match by their initials or by
        // a listed column that the user may see, so the text of a forbidden column yields no hit.
        if (!list_.find && !found_.text.isEmpty())
            rows.setFilter([this](const RowView& row) {
                if (row.text("JP").contains(found_.text, Qt::CaseInsensitive))
                    return true;
                return std::any_of(
                    list_.columns.cbegin(), list_.columns.cend(), [&](const GridColumn& column) {
                        return maySee(row.column(column.field)) &&
                               row.text(column.field).contains(found_.text, Qt::CaseInsensitive);
                    });
            });
        if (list_.several) {
            rows.addColumn({"XZ", FieldType::Text, 1, "选择", "F"});
            // The rows were built anew, so their ticks are restored by key.
            for (int i = 0; i < rows.count(); ++i)
                rows.at(i).set("XZ", ticked_.contains(rows.at(i).text(list_.key), Qt::CaseInsensitive));
        }
        // A row whose key is the typed text becomes current even if others contain it as well:
        // "10" picks row 10, though 110 may stand above it. Without a text list_.marked is looked
        // for, and failing that the first row is taken.
        const QString meant = found_.text.isEmpty() ? list_.marked : found_.text;
        const RowView exact = std::as_const(rows).find({{list_.key, meant}});
        rows.setCurrent(exact ? exact : rows.isEmpty() ? RowView() : rows.at(0));
        rows_ = rows;
    });
    if (!isListed_) // or Enter would take a row that was looked for before
        rows_.close();
    showCount();
}

// Keeps the flag in the row and the key in ticked_ in step. Removing the key first prevents a
// second entry; a row that is ticked again moves to the end.
void Picker::tick(const Row& row, bool on) {
    const QString key = row.text(list_.key);
    row.set("XZ", on);
    ticked_.removeAll(key);
    if (on)
        ticked_ << key;
    showCount();
}

void Picker::showCount() {
    QString text = QString("共%1条").arg(rows_.count());
    // Exactly pickerLimit rows from find are taken as a sign that more may match.
    if (rows_.count() == pickerLimit && list_.find)
        text = QString("只列出前%1条，请继续输入").arg(rows_.count());
    if (!ticked_.isEmpty())
        text += QString("，已选%1条").arg(ticked_.size());
    // Replaces the whole text, including the number of ticks.
    if (rows_.isEmpty() && !list_.whenEmpty.isEmpty())
        text = list_.whenEmpty;
    count_->setText(text);
}

// True when it had to search, which tells accept that the user hasn't seen this list yet. Only the
// text is compared, since the field box and the tree search by themselves when changed.
bool Picker::catchUp() {
    if (isListed_ && withoutFullWidth(text_->text()) == found_.text)
        return false;
    search();
    return true;
}

void Picker::accept() {
    // With ForcePage the first Enter only lists what was typed, and a second one takes it.
    // Otherwise the new list is used at once, so a code typed fast and ended with Enter gives its
    // own row and not one of the list before.
    if (catchUp() && FormDM->ForcePage)
        return text_->selectAll();
    if (!list_.several && !rows_.current())
        return text_->selectAll();
    // Who has taken away all that was ticked means none.
    if (list_.several && ticked_.isEmpty() && (!list_.currentCounts || list_.ticked.isEmpty())) {
        // With no ticks the current row stands in for them, but only if currentCounts is set;
        // otherwise the dialog stays open.
        if (!list_.currentCounts || !rows_.current())
            return text_->selectAll();
        ticked_ << rows_.current().text(list_.key);
    }
    QDialog::accept();
}

bool Picker::eventFilter(QObject* watched, QEvent* event) {
    // Clicks in the grid and the tree arrive here through their viewports and are then passed on
    // to them.
    if (watched != text_ && event->type() == QEvent::MouseButtonRelease)
        text_->selectAll(); // the next name takes the place of this one
    if (watched != text_ || event->type() != QEvent::KeyPress)
        return QDialog::eventFilter(watched, event);
    switch (static_cast<QKeyEvent*>(event)->key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
        // Otherwise the key would move through the list of an earlier text.
        catchUp();
        QCoreApplication::sendEvent(grid_, event);
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        accept();
        return true;
    case Qt::Key_Space:
        // Where a single row is taken, the blank goes into the search text.
        if (!list_.several)
            return false;
        catchUp(); // or a quick hand would tick a row of the list before
        if (const Row row = rows_.current())
            tick(row, !row.flag("XZ"));
        text_->selectAll(); // the next name takes the place of this one
        return true;
    default:
        return false;
    }
}

// Stops at the first key that isn't found, with those before it already ticked. In a list that
// takes a single row, the last key wins.
bool Picker::take(const QStringList& keys) {
    for (const QString& key : keys) {
        // find may return only part of the rows, so it is asked for the key itself; a list in
        // memory is shown whole.
        text_->setText(list_.find ? key : QString());
        search();
        const Row row = rows_.find({{list_.key, key}});
        if (!row)
            return false;
        if (list_.several)
            tick(row, true);
        else
            rows_.setCurrent(row);
    }
    // The box still holds the text of the last search, so catchUp doesn't search again, which
    // would choose the current row anew.
    accept();
    // accept can decline and leave the dialog open, so the answer is read from the result.
    return result() == Accepted;
}
