#include "core/ui/gridlayout.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QSpinBox>

void LoadGridLayout(DataGrid* grid, const QString& key, const QString& costColumns) {
    Dataset own;
    QVariant frozen;
    if (!key.isEmpty()) {
        Database& database = *FormDM->MainConnection;
        const QVariantList owner = {FormDM->UserCode, key};
        own = database.select("select XH, DisplayWidth, AllowDisplay, DisplayName_New from GG_TB_GS "
                              "where CZYBM = ? and BBName = ?",
                              owner, "GG_TB_GS");
        frozen = database.value("select LS from GG_TB_LS where CZYBM = ? and BBName = ?", owner);
    }
    grid->changeColumns([&](int index, GridColumn& column) {
        column.cost |= isCostColumn(column.field, costColumns);
        const RowView row = own.find({{"XH", index + 1}});
        if (!row)
            return;
        column.visible = row.flag("AllowDisplay");
        if (row.integer("DisplayWidth") > 0)
            column.width = row.integer("DisplayWidth");
        if (!row.isEmpty("DisplayName_New"))
            column.caption = row.text("DisplayName_New");
    });
    grid->layoutKey = key;
    if (!frozen.isNull())
        grid->setFrozenColumns(frozen.toInt());
}

namespace {

class TFormSetDisplayStyle : public QDialog {
public:
    explicit TFormSetDisplayStyle(DataGrid* grid)
        : QDialog(grid->window()), grid_(grid), rows_(Dataset::ofTable("GG_TB_GS")) {
        setObjectName("TFormSetDisplayStyle");
        setWindowTitle("表栏设置");
        const QList<GridColumn> columns = grid->columns();
        for (int i = 0; i < columns.size(); ++i) {
            const GridColumn& column = columns[i];
            Column shown = grid->dataset()->column(column.field);
            if (!column.right.isEmpty())
                shown.see = column.right == "*" ? QString() : column.right;
            if (isForbidden(column) || !maySee(shown))
                continue;
            const Row row = rows_.append();
            row.set("CZYBM", FormDM->UserCode);
            row.set("BBName", grid->layoutKey);
            row.set("XH", i + 1);
            row.set("DisplayName_New", grid->caption(column.field));
            row.set("AllowDisplay", column.visible);
            row.set("DisplayWidth", column.width);
        }
        if (!rows_.isEmpty())
            rows_.setCurrent(rows_.at(0));

        list_ = new DataGrid(&rows_, {{.field = "XH", .width = 44},
                                      {.field = "DisplayName_New", .width = 200, .editable = true},
                                      {.field = "AllowDisplay", .editable = true, .kind = CellKind::Check},
                                      {.field = "DisplayWidth", .width = 60, .editable = true}});
        list_->setObjectName("DBGridEh1");
        frozen_ = new QSpinBox;
        frozen_->setObjectName("LS");
        frozen_->setRange(0, std::max(0, int(columns.size()) - 1));
        frozen_->setValue(grid->frozenColumns());

        auto* bottom = new QHBoxLayout;
        bottom->addWidget(new QLabel("锁定列数"));
        bottom->addWidget(frozen_);
        bottom->addStretch();
        bottom->addWidget(okAndCancel(this, [this] { save(); }));
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(list_);
        layout->addLayout(bottom);
        resize(430, 520);
    }

private:
    void save() {
        if (!list_->finishEntry())
            return;
        const bool saved = attempt(this, "保存失败！", [this] {
            FormDM->MainConnection->write([this](Transaction& transaction) {
                Database& database = transaction.database();
                for (int i = 0; i < rows_.count(); ++i) {
                    const RowView row = rows_.at(i);
                    database.execute("delete from GG_TB_GS where CZYBM = ? and BBName = ? and XH = ?",
                                     {row.value("CZYBM"), row.value("BBName"), row.value("XH")});
                }
                database.execute("delete from GG_TB_LS where CZYBM = ? and BBName = ?",
                                 {FormDM->UserCode, grid_->layoutKey});
                database.execute("insert into GG_TB_LS (CZYBM, BBName, LS) values (?, ?, ?)",
                                 {FormDM->UserCode, grid_->layoutKey, frozen_->value()});
                rows_.apply(transaction);
            });
        });
        if (saved)
            accept();
    }

    DataGrid* grid_;
    Dataset rows_;
    DataGrid* list_;
    QSpinBox* frozen_;
};

} // namespace

void EditGridLayout(DataGrid* grid) {
    if (grid->layoutKey.isEmpty() || !grid->finishEntry())
        return;
    if (TFormSetDisplayStyle(grid).exec() == QDialog::Accepted)
        attempt(grid, {}, [grid] { LoadGridLayout(grid, grid->layoutKey); });
}
