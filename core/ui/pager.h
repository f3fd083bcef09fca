#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"
#include "core/ui/datagrid.h"

#include <QWidget>

#include <functional>

class QLabel;
class QSpinBox;
class QToolButton;

// All rows of a list, of which the pager reads a page at a time.
struct PagedQuery {
    QString table; // gives the columns their types
    Condition where;
    QString key = "BM"; // tells rows apart and orders them
    QString columns = "*";
    QString from = {}; // a join; empty: the table
};

// Exports and prints hold what was searched, not only the page in sight.
void withAllRows(const PagedQuery& query, const QList<GridColumn>& columns,
                 const std::function<void(DataGrid&)>& use);

// "每页显示行数：[200] 首页 上页 下页 尾页 第2页 共9页 记录总数：812". A page size of 0 shows all rows at
// once.
class Pager : public QWidget {
public:
    // The page size is remembered under the window's name. While the account set forces pages, it is at most
    // what the options hold in the column `cap`.
    explicit Pager(const QString& window, const QString& cap = {}, int usualSize = 200);
    ~Pager() override;

    int pageSize() const;
    int page() const { return page_; }
    int pages() const { return pages_; }

    // Reads a page, or the nearest that there is, and shows where that lies.
    Dataset OpenPagedQuery(const PagedQuery& query, int page);
    const PagedQuery& query() const { return query_; } // what it read last
    int pageOf(const PagedQuery& query, const QString& key) const;

    // The user asks for this page; a Failure is shown to him.
    std::function<void(int page)> turned;

private:
    void ShowPagerState(int records);
    void turnTo(int page);

    const QString window_;
    PagedQuery query_;
    int wanted_; // by the user; the options may force smaller pages
    int page_ = 1, pages_ = 1;
    QSpinBox* size_;
    QToolButton *first_, *prior_, *next_, *last_;
    QLabel* state_;
};
