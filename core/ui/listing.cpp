#include "core/ui/listing.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"

#include <QBoxLayout>
#include <QDialog>
#include <QPushButton>

namespace {

class ListingDialog : public QDialog {
public:
    ListingDialog(QWidget* owner, Listing list) : QDialog(owner), list_(std::move(list)) {
        setObjectName(list_.name);
        setWindowTitle(list_.caption);
        auto* layout = new QVBoxLayout(this);
        if (list_.hasPeriod) {
            const QDate today = FormDM->BusinessDate;
            period_ = new PeriodBar;
            period_->setPeriod({{today.year(), 1, 1}, today});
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
        auto* close = new QPushButton("关闭[&C]");
        connect(close, &QPushButton::clicked, this, &QDialog::reject);
        layout->addWidget(grid_, 1);
        layout->addWidget(close, 0, Qt::AlignRight);
        resize(sizeHint().width(), 460);
        grid_->setFocus();
        EnterAsTab(this);
    }

private:
    void load() {
        attempt(this, {}, [this] {
            Dataset rows = list_.rows(period_ ? period_->period() : Period());
            if (!rows.isEmpty())
                rows.setCurrent(rows.at(0));
            rows_ = rows;
        });
    }

    Listing list_;
    Dataset rows_;
    PeriodBar* period_ = nullptr;
    DataGrid* grid_ = nullptr;
};

} // namespace

void showListing(QWidget* owner, Listing list) {
    ListingDialog dialog(owner, std::move(list));
    runDialog(dialog);
}
