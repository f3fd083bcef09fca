/*
 * Puts rows to look at into a dialog built from the caller's Listing. The rows go from its
 * function into rows_, which the grid reads through a pointer, and the text in the filter box then
 * narrows what the grid shows. A change of period and the 汇总 button both fetch again through load,
 * while typing in the filter box only narrows what is already there.
 */
#include "core/ui/listing.h"

#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

class ListingDialog : public QDialog {
public:
    ListingDialog(QWidget* owner, Listing list) : QDialog(owner), list_(std::move(list)) {
        setObjectName(list_.name);
        setWindowTitle(list_.caption);
        auto* layout = new QVBoxLayout(this);
        if (list_.hasPeriod) {
            period_ = new PeriodBar;
            period_->begin("今年");
            // Set after begin, so the first fetch is left to the plain call of load below.
            period_->changed = [this] { load(); };
            layout->addWidget(period_);
        }
        load();
        grid_ = new DataGrid(&rows_, list_.columns);
        grid_->setObjectName("DBGridEh1");
        LoadGridLayout(grid_, list_.name);
        if (list_.sums.isEmpty())
            grid_->setSortable(false); // the total is its last row
        else
            grid_->setFooter(list_.countField, list_.sums);
        layout->addWidget(grid_, 1);
        layout->addLayout(makeButtons());
        resize(sizeHint().width(), 460);
        grid_->setFocus();
        EnterAsTab(this);
    }

private:
    QLayout* makeButtons() {
        auto* row = new QHBoxLayout;
        if (!list_.filter.value.isEmpty()) {
            filter_ = new WholeBox;
            filter_->setObjectName("Edit1");
            connect(filter_, &QLineEdit::textChanged, this, [this] { narrow(); });
            row->addWidget(new QLabel(list_.filter.text));
            row->addWidget(filter_);
        }
        row->addStretch();
        if (!list_.title.isEmpty()) {
            addButton(row, "tbHZ", "汇总[&H]", [this] { load(); });
            addButton(row, "tbDC", "导出[&O]", [this] { ExportToExcel(this, *grid_, list_.title); });
            addButton(row, "tbPrint", "打印[&P]", [this] { PrintGrid(this, *grid_, list_.title); });
        }
        addExitButton(row, "btClose", "关闭[&C]", [this] { reject(); });
        return row;
    }

    // An empty text is contained in every string, so clearing the box brings all rows back.
    void narrow() {
        // The first load runs before the grid and the box exist. The box is made after the grid,
        // so a filter_ that is set means that grid_ is too.
        if (filter_)
            grid_->setFilter(
                [field = list_.filter.value, text = filter_->text().trimmed()](const RowView& row) {
                    return row.text(field).contains(text, Qt::CaseInsensitive);
                });
    }

    void load() {
        attempt(this, {}, [this] {
            // Fetched into a local first: if this throws, rows_ and the grid keep what they had.
            Dataset rows = list_.rows(period_ ? period_->period() : Period());
            if (!rows.isEmpty())
                rows.setCurrent(rows.at(0));
            // Assigned in place, because the grid holds the address of rows_.
            rows_ = rows;
            narrow();
        });
    }

    Listing list_;
    Dataset rows_;
    PeriodBar* period_ = nullptr;
    DataGrid* grid_ = nullptr;
    QLineEdit* filter_ = nullptr;
};

} // namespace

void showListing(QWidget* owner, Listing list) {
    ListingDialog dialog(owner, std::move(list));
    runDialog(dialog);
}
