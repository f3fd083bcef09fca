#pragma once
#include "core/ui/datagrid.h"
#include "core/ui/fieldform.h"
#include "masterdata/records/records.h"

#include <QDialog>

class QTabWidget;

// A page of a record's dialog: boxes of the record, or the rows of one of its side tables.
struct RecordPage {
    QString caption;
    QList<QList<FieldBox>> boxes = {};
    QString side = {};
    QList<GridColumn> columns = {};
};

// Those that a user fills in, as columns of a workbook.
QList<GridColumn> exchangedColumns(const QList<RecordPage>& pages, const Record::Kind& kind);

// Asks before a record with stock, money or points gets out of use, or always, where a single press does it.
bool mayDisable(QWidget* owner, const QString& table, const RowView& record, bool asksAlways = false);

// Asks before a drug loses its retail price, as wherever else prices are changed: the tills would give it
// away.
bool mayLosePrice(QWidget* owner, const RowView& record);

// Shows one record with everything that belongs to it; saves it as a whole.
class RecordForm : public QDialog {
    Q_OBJECT
public:
    RecordForm(QWidget* owner, Record& record, const QString& name, const QList<RecordPage>& pages);

    // The "…" of a box and of a cell.
    std::function<void(const QString& field)> buttonPressed;
    std::function<void(const QString& side, Row row, const QString& field)> cellButtonPressed;

    FieldForm* boxesWith(const QString& field) const;
    DataGrid* gridOf(const QString& side) const;
    // A page for one long text of a side table's current row.
    void addMemo(const QString& caption, Dataset& rows, const QString& field);
    void addCommand(const QString& name, const QString& text, std::function<void()> run);

    void save();
    void reject() override; // asks before changes are lost

private:
    QWidget* makeBoxes(const RecordPage& page);
    QWidget* makeGrid(const RecordPage& page, const QString& name);
    bool finishEntries();

    Record& record_;
    QTabWidget* pages_;
    class QHBoxLayout* commands_;
    QList<FieldForm*> boxes_;
    QList<DataGrid*> grids_;
};
