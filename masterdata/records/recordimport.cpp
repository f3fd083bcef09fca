/*
 * Takes new records from a workbook in two steps. ImportData fills a Dataset with the help of the
 * function that Record::completion makes, and a dialog then shows the rows in a grid, where some
 * can be removed. Saving passes the same Dataset to Record::saveAll; leaving drops it. The Record
 * must be created for the category first, because its head tells which fields have a value without
 * the workbook.
 */
#include "masterdata/records/recordimport.h"

#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QDialog>
#include <QPushButton>

namespace {

class ImportedRecords : public QDialog {
public:
    ImportedRecords(QWidget* owner, Record& record, Dataset& rows, const QList<GridColumn>& columns)
        : QDialog(owner), record_(record), rows_(rows) {
        setObjectName("TFormImportedRecords");
        setWindowTitle(record.kind.title + " - 导入");
        auto* grid = new DataGrid(&rows_, columns);
        grid->setFooter(columns.first().field, {});
        auto* buttons = new QHBoxLayout;
        addButton(buttons, "btDelete", "删除行(&D)", [this, grid] {
            if (const Row row = rows_.current())
                rows_.remove(row);
            grid->setFocus();
        })->setIcon(QIcon::fromTheme("list-remove"));
        buttons->addStretch();
        addButton(buttons, "btSave", "保存(&S)", [this] {
            save();
        })->setIcon(QIcon::fromTheme("document-save"));
        addExitButton(buttons, "btExit", "退出(&E)", [this] { reject(); });
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(grid);
        layout->addLayout(buttons);
        resize(1100, 560);
    }

    // The exit button, Escape and the window's close button all end here, so none of them drops
    // the rows unasked; accept() after a save doesn't.
    void reject() override {
        if (Confirm(this, "数据还没有保存，您确信要退出吗？"))
            QDialog::reject();
    }

private:
    void save() {
        // If this fails the dialog stays open, and saveAll may have made the row at fault current
        // in rows_.
        const bool saved = attempt(this, "保存失败！", [this] {
            const WaitCursor cursor;
            record_.saveAll(rows_);
        });
        if (saved)
            accept();
    }

    Record& record_;
    Dataset& rows_;
};

} // namespace

bool importRecords(QWidget* owner, Record& record, const QString& category,
                   const QList<GridColumn>& columns) {
    record.create(category);
    Dataset rows = Record::emptyRows(record.kind);
    QStringList names;
    QList<ImportField> fields;
    for (const GridColumn& column : columns) {
        // What a new record proposes serves only where the user has chosen a place for all of them.
        const bool isProposed =
            column.field == "BM" || (!category.isEmpty() && !record.head().isEmpty(column.field));
        names << column.field;
        fields << ImportField{
            .field = column.field,
            .caption = QString(rows.column(column.field).caption).remove('|'),
            .required = record.kind.required.contains(column.field) && !isProposed,
            .choices = column.choices,
            .otherwise = column.field == record.kind.groupedBy ? "，或者退出后先在左侧选择类别" : ""};
    }
    // completion() begins the record anew for the rows, so the loop above must have read the
    // created head by now.
    if (ImportData(owner, record.kind.table, fields, rows, record.completion(names, category)) == 0)
        return false;
    QList<GridColumn> filled = columns;
    // A column stays as soon as one row has something in it. The dialog reads the first one left,
    // so the list mustn't get empty.
    filled.removeIf([&](const GridColumn& column) {
        for (int i = 0; i < rows.count(); ++i)
            if (!rows.at(i).isEmpty(column.field))
                return false;
        return true;
    });
    rows.setCurrent(rows.at(0));
    ImportedRecords dialog(owner, record, rows, filled);
    return runDialog(dialog);
}
