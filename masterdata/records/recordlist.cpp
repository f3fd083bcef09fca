#include "masterdata/records/recordlist.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/search.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>
#include <QToolButton>

namespace {

constexpr int usualPage = 200;

} // namespace

RecordList::RecordList(RecordListKind kind, QWidget* parent)
    : QWidget(parent), kind_(std::move(kind)), commands_(new CommandBar(this)) {
    setObjectName(kind_.name);
    setWindowTitle(kind_.caption);
    makeRecordCommands();
    makeListCommands();

    auto* list = new QWidget;
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins(0, 0, 0, 0);
    column->addLayout(makeSearch());
    column->addWidget(makeGrid(), 1);
    column->addLayout(makePager());
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands_);
    if (kind_.groups) {
        tree_ = new GroupTree(kind_.groups);
        connect(tree_, &GroupTree::currentItemChanged, this, &RecordList::showFirstPage);
    }
    layout->addWidget(tree_ ? besideTree(tree_, list) : list, 1);

    goToPage(1);
    LoadGridLayout(grid_, kind_.name);
    text_->setFocus();
}

void RecordList::makeRecordCommands() {
    if (kind_.add)
        commands_->add("tbAdd", "list-add", "新增[&A]", [this] {
            run([this] { return kind_.add(this, tree_ ? tree_->group() : QString()); });
        });
    if (kind_.edit)
        commands_->add("tbEdit", "document-edit", "修改[&M]", [this] {
            if (current())
                run([this] { return kind_.edit(this, currentKey()); });
        });
    if (kind_.copy)
        commands_->add("tbCopy", "edit-copy", "复制[&C]", [this] {
            if (current())
                run([this] { return kind_.copy(this, currentKey()); });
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
            if (!current())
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
            if (kind_.import(this))
                refresh();
        });
    commands_->add("tbExport", "document-export", "导出[&O]", [this] {
        withAllRows([this](const DataGrid& grid) { ExportToExcel(this, grid, kind_.caption); });
    });
    commands_->add("tbPrint", "document-print", "打印[&P]", [this] {
        withAllRows([this](const DataGrid& grid) { PrintGrid(this, grid, kind_.caption); });
    });
    commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

QLayout* RecordList::makeSearch() {
    field_ = new QComboBox;
    field_->setObjectName("ComboBox_FilterItems");
    field_->setFocusPolicy(Qt::ClickFocus);
    field_->addItem("全部");
    for (const Choice& choice : kind_.search)
        field_->addItem(choice.text, choice.value);
    connect(field_, &QComboBox::activated, this, &RecordList::showFirstPage);

    text_ = new QLineEdit;
    text_->setObjectName("Edit_FilterContent");
    text_->setClearButtonEnabled(true);
    text_->setPlaceholderText(FormDM->ForcePage ? "按回车键查找" : "查找");
    text_->setMaximumWidth(320);
    connect(text_, &QLineEdit::returnPressed, this, &RecordList::showFirstPage);
    typing_.setSingleShot(true);
    typing_.setInterval(120);
    connect(&typing_, &QTimer::timeout, this, &RecordList::showFirstPage);
    connect(text_, &QLineEdit::textChanged, this, [this] {
        if (!FormDM->ForcePage)
            typing_.start();
    });

    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("查找："));
    row->addWidget(field_);
    row->addWidget(text_, 1);
    if (Catalogue::instance().column(kind_.table, u"QY_FLAG")) {
        withDisabled_ = new QCheckBox("包括已停用");
        withDisabled_->setObjectName("CheckBox_QY");
        connect(withDisabled_, &QCheckBox::clicked, this, &RecordList::showFirstPage);
        row->addWidget(withDisabled_);
    }
    row->addStretch();
    return row;
}

QWidget* RecordList::makeGrid() {
    grid_ = new DataGrid(&rows_, kind_.columns);
    grid_->setObjectName("DBGridEh1");
    grid_->textColour = [](const RowView& row, const QString&) {
        return row.has("QY_FLAG") && !row.flag("QY_FLAG") ? QColor(Qt::gray) : QColor();
    };
    if (kind_.edit)
        grid_->activated = [this](const Row&, const QString&) {
            run([this] { return kind_.edit(this, currentKey()); });
        };
    return grid_;
}

QLayout* RecordList::makePager() {
    const auto button = [this](const char* text, const char* name, std::function<int()> page) {
        auto* button = new QToolButton;
        button->setText(text);
        button->setObjectName(name);
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this,
                [this, page = std::move(page)] { attempt(this, {}, [&] { goToPage(page()); }); });
        return button;
    };
    first_ = button("首页", "tbFirst", [] { return 1; });
    prior_ = button("上页", "tbPrior", [this] { return page_ - 1; });
    next_ = button("下页", "tbNext", [this] { return page_ + 1; });
    last_ = button("尾页", "tbLast", [this] { return pages_; });

    pageSize_ = new QSpinBox;
    pageSize_->setObjectName("Edit_PageSize");
    pageSize_->setRange(0, 100000);
    pageSize_->setButtonSymbols(QSpinBox::NoButtons);
    pageSize_->setToolTip("值为[0]时不分页");
    const int cap = FormDM->ForcePage && !kind_.pageCap.isEmpty()
                        ? FormDM->MainConnection->value("select " + kind_.pageCap + " from GG_XTBL").toInt()
                        : 0;
    const int size = std::max(0, FormDM->DefaultIni.integer(kind_.name, "PageSize", usualPage));
    pageSize_->setValue(cap > 0 && (size == 0 || size > cap) ? cap : size);
    if (cap > 0)
        pageSize_->setRange(1, cap);
    connect(pageSize_, &QSpinBox::editingFinished, this, &RecordList::showFirstPage);
    state_ = new QLabel;
    state_->setObjectName("lbPageTotal");

    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("每页显示行数："));
    for (QWidget* widget : std::initializer_list<QWidget*>{pageSize_, first_, prior_, next_, last_, state_})
        row->addWidget(widget);
    row->addStretch();
    return row;
}

RecordList::~RecordList() {
    FormDM->DefaultIni.set(kind_.name, "PageSize", pageSize_->value());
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
    QStringList columns;
    for (const Choice& choice : kind_.search)
        if (field_->currentIndex() == 0 || field_->currentData().toString() == choice.value)
            columns << choice.value;
    all += anyContains(columns, text_->text().trimmed());
    return all;
}

Dataset RecordList::read(const Condition& condition, int limit, int offset) const {
    const TableInfo* info = Catalogue::instance().table(kind_.table);
    QStringList columns = {kind_.key};
    for (const GridColumn& column : kind_.columns)
        if (info->column(column.field) && !columns.contains(column.field, Qt::CaseInsensitive))
            columns << column.field;
    if (withDisabled_ && !columns.contains("QY_FLAG"))
        columns << "QY_FLAG";
    QString sql = "select " + columns.join(", ") + " from " + kind_.table;
    if (!condition.sql.isEmpty())
        sql += " where " + condition.sql;
    sql += " order by " + kind_.key;
    if (limit > 0)
        sql += QString(" limit %1 offset %2").arg(limit).arg(offset);
    return FormDM->MainConnection->select(sql, condition.values, kind_.table);
}

void RecordList::showFirstPage() {
    attempt(this, {}, [this] { goToPage(1); });
}

void RecordList::goToPage(int page) {
    typing_.stop();
    const WaitCursor cursor;
    const Condition where = condition();
    const int size = pageSize_->value();
    const auto count = [&] {
        return FormDM->MainConnection
            ->value("select count(*) from " + kind_.table +
                        (where.sql.isEmpty() ? QString() : " where " + where.sql),
                    where.values)
            .toInt();
    };
    // A first page that isn't full needs no second look at all rows.
    Dataset rows = read(where, size, 0);
    const int records = size == 0 || rows.count() < size ? rows.count() : count();
    pages_ = size == 0 ? 1 : std::max(1, (records + size - 1) / size);
    page_ = std::clamp(page, 1, pages_);
    if (page_ > 1)
        rows = read(where, size, (page_ - 1) * size);
    const QString key = currentKey();
    if (const RowView same = std::as_const(rows).find({{kind_.key, key}}); !key.isEmpty() && same)
        rows.setCurrent(same);
    else if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
    rows_ = rows;
    ShowPagerState({first_, prior_, next_, last_}, state_, size, page_, pages_, records);
}

void RecordList::search(const QString& text) {
    text_->setText(text);
    goToPage(1);
}

void RecordList::refresh(const QString& key) {
    if (tree_)
        tree_->refresh(); // the records may be its groups, as departments are
    if (key.isEmpty() || pageSize_->value() == 0) {
        goToPage(page_);
    } else {
        Condition before = condition();
        before += {kind_.key + " < ?", {key}};
        const int position =
            FormDM->MainConnection
                ->value("select count(*) from " + kind_.table + " where " + before.sql, before.values)
                .toInt();
        goToPage(position / pageSize_->value() + 1);
    }
    if (const RowView row = std::as_const(rows_).find({{kind_.key, key}}); !key.isEmpty() && row)
        rows_.setCurrent(row);
}

// --- commands

QString RecordList::currentKey() const {
    return current() ? current().text(kind_.key) : QString();
}

void RecordList::run(const std::function<QString()>& command) {
    if (const QString key = command(); !key.isEmpty())
        refresh(key);
}

// Exports and prints hold what was searched, not only the page in sight.
void RecordList::withAllRows(const std::function<void(const DataGrid&)>& use) {
    if (pages_ == 1)
        return use(*grid_);
    Dataset all = read(condition(), 0, 0);
    DataGrid grid;
    grid.setDataset(&all);
    grid.setColumns(grid_->columns());
    use(grid);
}

void RecordList::keyPressEvent(QKeyEvent* event) {
    static const QList<int> moves = {Qt::Key_Up, Qt::Key_Down, Qt::Key_PageUp, Qt::Key_PageDown};
    if (event->key() == Qt::Key_Escape)
        closeWindow(this);
    else if (event->key() == Qt::Key_F1)
        text_->setFocus();
    else if (text_->hasFocus() && moves.contains(event->key()))
        QCoreApplication::sendEvent(grid_, event); // so that the search box can keep the keyboard
    else
        QWidget::keyPressEvent(event);
}
