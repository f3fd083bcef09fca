/*
 * Shows a query one page at a time and keeps the page size for each window in the settings.
 * OpenPagedQuery fetches the rows, works out the number of pages and sets the buttons to match. A
 * button or a new size fetches nothing itself: it calls turned with the page wanted. A size of 0
 * means one page with everything.
 */
#include "core/ui/pager.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/messages.h"

#include <QSpinBox>
#include <QToolButton>

namespace {

// Shared by counting and fetching, so that both speak of the same rows.
QString source(const PagedQuery& query) {
    return " from " + (query.from.isEmpty() ? query.table : query.from) +
           (query.where.sql.isEmpty() ? QString() : " where " + query.where.sql);
}

int countOf(const PagedQuery& query) {
    return FormDM->MainConnection->value("select count(*)" + source(query), query.where.values).toInt();
}

// Without a fixed order, limit and offset could repeat or skip rows from page to page.
Dataset read(const PagedQuery& query, int limit, int offset) {
    QString sql = "select " + query.columns + source(query) + " order by " + query.key;
    if (limit > 0)
        sql += QString(" limit %1 offset %2").arg(limit).arg(offset);
    return FormDM->MainConnection->select(sql, query.where.values, query.table);
}

} // namespace

// The rows and the grid live only as long as the call of use, which mustn't keep a reference to
// them.
void withAllRows(const PagedQuery& query, const QList<GridColumn>& columns,
                 const std::function<void(DataGrid&)>& use) {
    Dataset all = read(query, 0, 0);
    DataGrid grid;
    grid.setDataset(&all);
    grid.setColumns(columns);
    use(grid);
}

Pager::Pager(const QString& window, const QString& cap, int usualSize) : window_(window) {
    const int most = FormDM->ForcePage && !cap.isEmpty()
                         ? FormDM->MainConnection->value("select " + cap + " from GG_XTBL").toInt()
                         : 0;
    wanted_ = FormDM->DefaultIni.integer(window, "PageSize", usualSize);
    size_ = new QSpinBox;
    size_->setObjectName("Edit_PageSize");
    // With a cap, 0 is out of range, so paging can't be turned off. Under a cap of 200, a stored 0
    // and a stored 500 both show as 200.
    size_->setRange(most > 0 ? 1 : 0, most > 0 ? most : 100000);
    size_->setValue(wanted_ == 0 ? std::max(0, most) : wanted_);
    size_->setButtonSymbols(QSpinBox::NoButtons);
    size_->setToolTip("值为[0]时不分页");
    // Connected after setValue, so a size cut down by the cap isn't taken for the user's wish: the
    // stored 500 is kept until he changes the box.
    connect(size_, &QSpinBox::valueChanged, this, [this](int size) { wanted_ = size; });
    // It is also left when its tab is: whoever hides the list gives the focus to the next box.
    connect(size_, &QSpinBox::editingFinished, this, [this, before = size_->value()]() mutable {
        // Leaving the box unchanged also ends up here, and mustn't throw the user back to page 1.
        const int size = size_->value();
        if (std::exchange(before, size) != size)
            turnTo(1);
    });

    // The page is worked out at the click, when page_ and pages_ are current.
    const auto button = [this](const char* text, const char* name, std::function<int()> page) {
        auto* button = new QToolButton;
        button->setText(text);
        button->setObjectName(name);
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this, [this, page = std::move(page)] { turnTo(page()); });
        return button;
    };
    first_ = button("首页", "tbFirst", [] { return 1; });
    prior_ = button("上页", "tbPrior", [this] { return page_ - 1; });
    next_ = button("下页", "tbNext", [this] { return page_ + 1; });
    last_ = button("尾页", "tbLast", [this] { return pages_; });
    state_ = new QLabel;
    state_->setObjectName("lbPageTotal");

    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(new QLabel("每页显示行数："));
    for (QWidget* widget : std::initializer_list<QWidget*>{size_, first_, prior_, next_, last_, state_})
        row->addWidget(widget);
    row->addStretch();
}

Pager::~Pager() {
    size_->disconnect(this); // it may lose the focus while its window is taken apart
    FormDM->DefaultIni.keep(window_, "PageSize", wanted_);
}

int Pager::pageSize() const {
    return size_->value();
}

Dataset Pager::OpenPagedQuery(const PagedQuery& query, int page) {
    const WaitCursor wait;
    query_ = query;
    const int size = pageSize();
    // A first page that isn't full needs no second look at all rows.
    Dataset rows = read(query, size, 0);
    const int records = size == 0 || rows.count() < size ? rows.count() : countOf(query);
    // Rounded up: 120 records at 50 a page give 169 / 50 = 3 pages. Page 5 then becomes 3, read
    // from offset 100. No records still make one page.
    pages_ = size == 0 ? 1 : std::max(1, (records + size - 1) / size);
    page_ = std::clamp(page, 1, pages_);
    if (page_ > 1)
        rows = read(query, size, (page_ - 1) * size);
    ShowPagerState(records);
    return rows;
}

int Pager::pageOf(const PagedQuery& query, const QString& key) const {
    if (pageSize() == 0)
        return 1;
    PagedQuery before = query;
    before.where = {};
    before.where += query.where; // in parentheses, for it may hold an "or"
    before.where += {query.key + " < ?", {key}};
    // Counts the rows sorted before the key: at 50 a page, 49 of them give page 1 and 50 give page
    // 2. This holds because read orders by the same key.
    return countOf(before) / pageSize() + 1;
}

void Pager::ShowPagerState(int records) {
    state_->setText(QString("第%1页 共%2页 记录总数：%3").arg(page_).arg(pages_).arg(records));
    state_->setVisible(pageSize() > 0);
    first_->setEnabled(page_ > 1);
    prior_->setEnabled(page_ > 1);
    next_->setEnabled(page_ < pages_);
    last_->setEnabled(page_ < pages_);
}

// A Failure in turned becomes a message here instead of leaving through Qt's signal call.
void Pager::turnTo(int page) {
    if (turned)
        attempt(this, {}, [&] { turned(page); });
}
