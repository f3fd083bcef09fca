/*
 * Keeps what each user has changed about a grid's columns in GG_TB_GS, one row per column, and the
 * number of frozen columns in GG_TB_LS, both found by user code and the grid's layoutKey.
 * LoadGridLayout sets that key and lays the stored rows over the columns the grid already has. A
 * dragged width is written at once through KeepColumnWidth, while EditGridLayout opens a dialog,
 * saves what was changed there and loads the layout again. Both do nothing for a grid whose key is
 * empty. Widths are stored as hundredths of a digit's width, so they don't depend on the font or
 * screen.
 */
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

namespace {

// The values for "CZYBM = ? and BBName = ?", in that order. layoutKey must be set before this is
// called.
QVariantList ownerOf(const DataGrid& grid) {
    return {FormDM->UserCode, grid.layoutKey};
}

// Rows of earlier versions know their column by its number alone, and its width on one screen.
void nameOldColumns(Dataset& own, const QList<GridColumn>& columns) {
    // Goes backwards, so that removing a row doesn't shift those still to be visited.
    for (int i = own.count() - 1; i >= 0; --i)
        if (const Row row = own.at(i); row.isEmpty("ZD")) {
            // XH counts from 1, so 3 means columns[2]. QList::value() gives a default GridColumn
            // for a number outside the list, and a row left without a field is removed below.
            row.set("ZD", columns.value(row.integer("XH") - 1).field);
            row.set("DisplayWidth", {});
            if (row.isEmpty("ZD"))
                own.remove(row);
        }
}

// What the user has changed about the columns, and nothing else.
Dataset ownColumns(const DataGrid& grid) {
    // The names given to old rows are changes in memory until somebody applies them;
    // LoadGridLayout looks for them with hasChanges().
    Dataset own;
    own.open(*FormDM->MainConnection, "GG_TB_GS", "CZYBM = ? and BBName = ?", ownerOf(grid), "XH");
    nameOldColumns(own, grid.columns());
    return own;
}

// It is a habit of the user, and stops nobody.
void keep(Dataset& own) {
    try {
        FormDM->MainConnection->write([&](Transaction& transaction) { own.apply(transaction); });
    } catch (const Failure&) {
    }
}

// Finds the user's row for a field or appends one. The new row is only in memory until `own` is
// applied.
Row ownColumn(Dataset& own, const DataGrid& grid, const QString& field) {
    if (const Row row = own.find({{"ZD", field}}))
        return row;
    // The rows were opened in the order of XH, so the last one has the highest number: after 1, 2
    // and 5 comes 6.
    const int last = own.isEmpty() ? 0 : own.at(own.count() - 1).integer("XH");
    const Row row = own.append();
    row.set("CZYBM", FormDM->UserCode);
    row.set("BBName", grid.layoutKey);
    row.set("XH", last + 1);
    row.set("ZD", field);
    // Left empty, so that LoadGridLayout doesn't touch the column's visibility when the user has
    // changed only its width or title.
    row.set("AllowDisplay", "");
    return row;
}

} // namespace

void LoadGridLayout(DataGrid* grid, const QString& key) {
    // Comes first, because ownerOf() reads the key from the grid. An empty key is kept too, and
    // turns off the other functions here.
    grid->layoutKey = key;
    if (key.isEmpty())
        return;
    Dataset own = ownColumns(*grid);
    // Old rows have just been given their fields. If writing them fails, the layout is still taken
    // from `own` below, and the next load tries again.
    if (own.hasChanges())
        keep(own);
    grid->changeColumns([&](int, GridColumn& column) {
        const RowView row = own.find({{"ZD", column.field}});
        if (!row)
            return;
        // An empty value means that the user never chose, so the column keeps what the program
        // gave it. The same goes for the title.
        if (!row.isEmpty("AllowDisplay"))
            column.visible = row.flag("AllowDisplay");
        if (!row.isEmpty("DisplayName_New"))
            column.caption = row.text("DisplayName_New");
        // Turns the stored hundredths back into digits: 1250 becomes 12.5.
        column.digits = row.number("DisplayWidth") / 100;
    });
    // Null when the user has no row there; the grid then keeps its own number of frozen columns.
    const QVariant frozen = FormDM->MainConnection->value(
        "select LS from GG_TB_LS where CZYBM = ? and BBName = ?", ownerOf(*grid));
    if (!frozen.isNull())
        grid->setFrozenColumns(frozen.toInt());
}

void KeepColumnWidth(DataGrid* grid, const GridColumn& column) {
    if (grid->layoutKey.isEmpty())
        return;
    Dataset own = ownColumns(*grid);
    // 12.5 digits are stored as 1250. The rest of the column's row stays as it was.
    ownColumn(own, *grid, column.field).set("DisplayWidth", qRound(column.digits * 100));
    keep(own);
}

namespace {

class TFormSetDisplayStyle : public QDialog {
public:
    explicit TFormSetDisplayStyle(DataGrid* grid)
        : QDialog(grid->window()), grid_(grid), rows_(Dataset::ofTable("GG_TB_GS")) {
        setObjectName("TFormSetDisplayStyle");
        setWindowTitle("表栏设置");
        // Lists the grid's columns as rows to be edited. They are a working copy: save() carries
        // over the differences and doesn't store these rows themselves.
        const QList<GridColumn> columns = grid->columns();
        for (int i = 0; i < columns.size(); ++i) {
            const GridColumn& column = columns[i];
            Column shown = grid->dataset()->column(column.field);
            shown.see = column.rightToSee(shown);
            // A column that the user has no right to see isn't offered, not even by its title.
            if (!maySee(shown))
                continue;
            const Row row = rows_.append();
            // The place in the whole grid, so the numbers have gaps where columns were left out
            // above.
            row.set("XH", i + 1);
            row.set("ZD", column.field);
            row.set("DisplayName_New", grid->caption(column.field));
            row.set("AllowDisplay", column.visible);
            row.set("DisplayWidth", column.width);
        }
        // Makes the present layout the stored state, against which isChanged() and stored() later
        // tell what the user did.
        rows_.acceptChanges();
        if (!rows_.isEmpty())
            rows_.setCurrent(rows_.at(0));

        list_ = new DataGrid(&rows_, {{.field = "XH", .width = 44},
                                      {.field = "DisplayName_New", .width = 200, .editable = true},
                                      {.field = "AllowDisplay", .editable = true, .kind = CellKind::Check},
                                      {.field = "DisplayWidth", .width = 60, .editable = true}});
        list_->setObjectName("DBGridEh1");
        frozen_ = new QSpinBox;
        frozen_->setObjectName("LS");
        // At least one column stays free to scroll: with 8 columns up to 7 can be frozen. std::max
        // keeps the range valid for a grid without columns.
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
        // A value still being typed in the list must reach rows_ first. If it is refused, the
        // dialog stays open.
        if (!list_->finishEntry())
            return;
        const bool saved = attempt(this, "保存失败！", [this] {
            // Read again inside attempt(), so that a failure to read is reported like a failure to
            // write.
            Dataset own = ownColumns(*grid_);
            for (int i = 0; i < rows_.count(); ++i)
                if (const RowView row = rows_.at(i); row.isChanged())
                    keepChanges(row, ownColumn(own, *grid_, row.text("ZD")));
            FormDM->MainConnection->write([&](Transaction& transaction) {
                own.apply(transaction);
                Database& database = transaction.database();
                // Delete and insert replace the number whether or not there was one. They share a
                // transaction with the columns, so both parts are stored or neither is.
                database.execute("delete from GG_TB_LS where CZYBM = ? and BBName = ?", ownerOf(*grid_));
                database.execute("insert into GG_TB_LS (CZYBM, BBName, LS) values (?, ?, ?)",
                                 ownerOf(*grid_) + QVariantList{frozen_->value()});
            });
        });
        if (saved)
            accept();
    }

    // Copies just the values that differ, so that changing a title doesn't also fix the column's
    // present width or visibility for this user.
    void keepChanges(const RowView& shown, const Row& own) {
        for (const char* name : {"DisplayName_New", "AllowDisplay"})
            if (shown.value(name) != shown.stored(name))
                own.set(name, shown.value(name));
        // The list shows pixels, the table holds hundredths of a digit: 120 pixels at 8 per digit
        // become 1500.
        if (shown.value("DisplayWidth") != shown.stored("DisplayWidth"))
            own.set("DisplayWidth", qRound(shown.number("DisplayWidth") * 100 / grid_->digitWidth()));
    }

    DataGrid* grid_;
    Dataset rows_;
    DataGrid* list_;
    QSpinBox* frozen_;
};

} // namespace

void EditGridLayout(DataGrid* grid) {
    // Ends the entry in the grid before its columns are changed under it.
    if (grid->layoutKey.isEmpty() || !grid->finishEntry())
        return;
    if (runDialog(TFormSetDisplayStyle(grid)))
        attempt(grid, {}, [grid] { LoadGridLayout(grid, grid->layoutKey); });
}
