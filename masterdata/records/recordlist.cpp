/*
 * Shows the records of one kind in a window whose contents RecordListKind decides: its functions
 * bring the buttons, the tree and further conditions. What is on screen comes by one path:
 * condition() joins tree, check box and search text, query() adds the columns, and goToPage() lets
 * the pager read a page into rows_, which the grid shows. Commands work on the key of the current
 * row; adding, editing, copying, deleting and enabling end in refresh(), which reads again and
 * looks for the record.
 */
#include "masterdata/records/recordlist.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/pager.h"
#include "core/ui/searchrow.h"
#include "masterdata/lookup/search.h"
#include "masterdata/records/recordform.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QKeyEvent>

RecordList::RecordList(RecordListKind kind, QWidget* parent)
    : QWidget(parent), kind_(std::move(kind)), commands_(new CommandBar(this)) {
    setObjectName(kind_.name);
    setWindowTitle(kind_.caption);
    // The commands look at tree_, search_ and pager_ when pressed, not now, so they can be made
    // before those exist.
    makeRecordCommands();
    makeListCommands();

    auto* list = new QWidget;
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(makeSearch());
    column->addWidget(makeGrid(), 1);
    search_->list = grid_;
    pager_ = new Pager(kind_.name, kind_.pageCap);
    pager_->turned = [this](int page) { goToPage(page); };
    column->addWidget(pager_);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands_);
    if (kind_.groups) {
        tree_ = new GroupTree(kind_.groups);
        connect(tree_, &GroupTree::currentItemChanged, this, &RecordList::showFirstPage);
    }
    layout->addWidget(tree_ ? besideTree(tree_, list) : list, 1);

    // Comes after the boxes and the tree are made, as query() and limitsOf() read them.
    goToPage(1);
    LoadGridLayout(grid_, kind_.name);
    search_->setFocus();
}

void RecordList::makeRecordCommands() {
    if (kind_.add)
        commands_->add("tbAdd", "list-add", "新增[&A]", [this] {
            run([this] { return kind_.add(this, tree_ ? tree_->group() : QString()); }, true);
        });
    if (kind_.edit)
        commands_->add("tbEdit", "document-edit", "修改[&M]", [this] {
            if (current())
                run([this] { return kind_.edit(this, currentKey()); });
        });
    if (kind_.copy)
        commands_->add("tbCopy", "edit-copy", "复制[&C]", [this] {
            if (current())
                run([this] { return kind_.copy(this, currentKey()); }, true);
        });
    if (kind_.remove)
        commands_->add("tbDelete", "list-remove", "删除[&D]", [this] {
            if (!current() || !Confirm(this, QString("您确信要删除[%1]吗？").arg(current().text("MC"))))
                return;
            kind_.remove(currentKey());
            refresh();
        });
    if (kind_.enable)
        commands_->add("tbEnable", "dialog-ok-apply", "启用/停用[&Q]", [this] {
            // Taking a record out of use needs a yes; putting it back into use doesn't.
            if (!current() || (current().flag("QY_FLAG") && !mayDisable(this, kind_.table, current(), true)))
                return;
            kind_.enable(currentKey(), !current().flag("QY_FLAG"));
            refresh(currentKey());
        });
    for (const RecordCommand& command : kind_.commands)
        commands_->add(command.name, command.icon, command.text, [this, command] {
            if (current())
                command.run(this, currentKey());
        });
    commands_->addSeparator();
}

void RecordList::makeListCommands() {
    commands_->add("tbRefresh", "view-refresh", "刷新[&R]", [this] { refresh(currentKey()); });
    if (kind_.import)
        commands_->add("tbImport", "document-import", "导入[&I]", [this] {
            if (!kind_.import(this, tree_ ? tree_->group() : QString()))
                return;
            search_->setText({}); // it would hide most of them
            refresh();
        });
    commands_->add("tbExport", "document-export", "导出[&O]", [this] {
        // An export may have columns that the list doesn't read, so it needs a query of its own;
        // printing reuses that of the pager.
        const QList<GridColumn> columns = exportedColumns();
        withAllRows(query(columns), columns,
                    [this](const DataGrid& grid) { ExportToExcel(this, grid, kind_.caption, limits_); });
    });
    commands_->add("tbPrint", "document-print", "打印[&P]", [this] {
        withAllRows(pager_->query(), grid_->columns(),
                    [this](const DataGrid& grid) { PrintGrid(this, grid, kind_.caption, limits_); });
    });
    commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

QWidget* RecordList::makeSearch() {
    QStringList fields{"全部"};
    for (const Choice& choice : kind_.search)
        fields << choice.text;
    search_ = new SearchRow(fields);
    search_->changed = [this] { goToPage(1); };
    // For a table without this column withDisabled_ stays null, and condition() sets no limit by
    // the flag.
    if (Catalogue::instance().column(kind_.table, u"QY_FLAG")) {
        withDisabled_ = new QCheckBox("包括已停用");
        withDisabled_->setObjectName("CheckBox_QY");
        connect(withDisabled_, &QCheckBox::clicked, this, &RecordList::showFirstPage);
        search_->addWidget(withDisabled_);
    }
    return search_;
}

QWidget* RecordList::makeGrid() {
    grid_ = new DataGrid(&rows_, kind_.columns);
    grid_->setObjectName("DBGridEh1");
    grid_->textColour = [](const RowView& row, const QString&) {
        return row.has("QY_FLAG") && !row.flag("QY_FLAG") ? QColor(Qt::gray) : QColor();
    };
    if (kind_.edit)
        grid_->activated = [this](const Row&, const QString&) {
            commands_->findChild<QAction*>("tbEdit")->trigger();
        };
    return grid_;
}

// --- what is shown

Condition RecordList::condition() const {
    Condition all;
    if (kind_.always)
        all += kind_.always();
    if (tree_)
        all += tree_->condition();
    if (withDisabled_ && !withDisabled_->isChecked())
        all += {"QY_FLAG = 'T'", {}};
    // 全部 takes in the columns of all choices, a caption those of its own. Where the kind has a
    // found function, that gets caption and text instead, and these columns aren't used.
    QStringList columns;
    for (const Choice& choice : kind_.search)
        if (search_->field() == "全部" || search_->field() == choice.text)
            columns << choice.value;
    all +=
        kind_.found ? kind_.found(search_->field(), search_->text()) : anyContains(columns, search_->text());
    return all;
}

// Fields that the table lacks are skipped, as the select would fail on them. The key comes first
// and once: key BM with columns MC, bm and GG gives "BM, MC, GG".
PagedQuery RecordList::query(const QList<GridColumn>& shown) const {
    const TableInfo* info = Catalogue::instance().table(kind_.table);
    QStringList columns = {kind_.key};
    for (const GridColumn& column : shown)
        if (info->column(column.field) && !columns.contains(column.field, Qt::CaseInsensitive))
            columns << column.field;
    const bool isServer = FormDM->MainConnection->engine() == Database::Engine::Postgres;
    // The rows of a listed side become one text, such as "A1 B2" for two rows; Record::storeListed
    // takes such a text apart on import.
    for (const Record::Side& side : kind_.listed)
        if (std::ranges::find(shown, side.listed, &GridColumn::field) != shown.end())
            columns << QString("(select %1(%2, ' ') from %3 where %4 = %5.BM) as %2")
                           .arg(isServer ? "string_agg" : "group_concat", side.listed, side.table, side.link,
                                kind_.table);
    // The grid greys rows by this flag, even where no column shows it.
    if (withDisabled_ && !columns.contains("QY_FLAG"))
        columns << "QY_FLAG";
    return {kind_.table, condition(), kind_.key, columns.join(", ")};
}

// Qt's signals start this, and an exception mustn't pass through them, hence attempt.
void RecordList::showFirstPage() {
    attempt(this, {}, [this] { goToPage(1); });
}

void RecordList::goToPage(int page) {
    search_->searched();
    Dataset rows = pager_->OpenPagedQuery(query(kind_.columns), page);
    // Must be read before rows_ is replaced below, as currentKey() asks rows_.
    const QString key = currentKey(), typed = search_->text();
    // After another search the record of the one before isn't meant any more.
    const bool isOther = std::exchange(sought_, typed) != typed && !typed.isEmpty();
    // With 0012 current, a new search for 0007 wants 0007; a refresh with the same text still
    // typed wants 0012. If the wanted one isn't on the page, the first row becomes current.
    const QString wanted = isOther ? typed : key;
    if (const RowView same = std::as_const(rows).find({{kind_.key, wanted}}); !wanted.isEmpty() && same)
        rows.setCurrent(same);
    else if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
    // Set together once the page has been read: after a failed query the old rows keep the limits
    // that belong to them.
    rows_ = rows;
    limits_ = limitsOf(tree_, *search_);
}

void RecordList::search(const QString& text) {
    search_->setText(text);
    goToPage(1);
}

// The next one takes the place of a record that has left the list: a command given again would mean the
// first.
void RecordList::refresh(const QString& key) {
    if (tree_)
        tree_->refresh(); // the records may be its groups, as departments are
    if (kind_.renew)
        kind_.renew(*grid_);
    // With a key the page may change, as the pager looks up where the record stands in the same
    // query; without one the page is read again.
    grid_->renew(
        [&] { goToPage(key.isEmpty() ? pager_->page() : pager_->pageOf(query(kind_.columns), key)); },
        {kind_.key});
    // goToPage() went by the former current row or the text sought, so a record just added still
    // has to be made current.
    if (const RowView wanted = std::as_const(rows_).find({{kind_.key, key}}); !key.isEmpty() && wanted)
        rows_.setCurrent(wanted);
}

// --- commands

QString RecordList::currentKey() const {
    return current() ? current().text(kind_.key) : QString();
}

// Looks for an added record in up to three tries: as things are, then without search text, then
// after openGroup({}). After an edit it stops at the first, so the search stands even if the
// record no longer matches it. An empty key means that there is nothing to show.
void RecordList::run(const std::function<QString()>& command, bool adds) {
    const QString key = command();
    if (key.isEmpty())
        return;
    refresh(key);
    if (!adds || currentKey() == key)
        return;
    search_->setText({}); // others were sought: the next command would mean one of them
    refresh(key);
    if (!tree_ || currentKey() == key)
        return;
    tree_->openGroup({}); // it belongs to another group
    refresh(key);
}

// Works on a copy, so the grid itself doesn't change. Exchanged columns that are hidden become
// visible, and those the grid lacks are added at the end.
QList<GridColumn> RecordList::exportedColumns() const {
    QList<GridColumn> columns = grid_->columns();
    for (const GridColumn& column : kind_.exchanged ? kind_.exchanged() : QList<GridColumn>())
        if (const auto shown = std::ranges::find(columns, column.field, &GridColumn::field);
            shown == columns.end())
            columns << column;
        else
            shown->visible = true;
    return columns;
}

void RecordList::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape)
        closeWindow(this);
    else if (event->key() == Qt::Key_F1)
        search_->setFocus(Qt::ShortcutFocusReason); // which selects what was sought before
    else
        QWidget::keyPressEvent(event);
}
