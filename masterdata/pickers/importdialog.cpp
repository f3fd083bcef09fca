/*
 * Lets the user import an Excel sheet into a dataset of the caller. Opening a file fills the list
 * of sheets, the sheet sets the title row, and the title row sets the offered columns and the
 * example, each step starting the next. The import reads the chosen columns from the mapping,
 * which has one line per field in the order of the fields, keeps that choice in the database and
 * adds the rows. Refused rows are listed with their reasons and can be saved as a workbook. The
 * caller gets the number of rows that were added.
 */
#include "core/excel/excelreader.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/messages.h"
#include "masterdata/pickers/importcolumns.h"
#include "masterdata/pickers/importrows.h"

#include <QBoxLayout>
#include <QDialog>
#include <QEvent>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// Shown as a reason and also compared by keepRefused to recognize these rows, so both places must
// use this constant.
const QString isThere = "表中已经有了";

// Holds references to the fields, the rows and the key, which must therefore outlive it. The
// functions that use the sheet rely on sheets_ not being empty, so import_ stays disabled until
// one has been read.
class TFormImportData : public QDialog {
public:
    TFormImportData(QWidget* owner, const QString& definition, const QList<ImportField>& fields,
                    Dataset& rows, const CompleteRow& complete, const QStringList& key)
        : QDialog(owner), definition_(definition), fields_(fields), rows_(rows), complete_(complete),
          key_(key), mapping_({{"MC", FieldType::Text, 50, "字段"},
                               {"LM", FieldType::Text, 50, "外部列"},
                               {"YL", FieldType::Text, 0, "首行数据"}}),
          refused_({{"XH", FieldType::Int, 0, "行号"}, {"BZ", FieldType::Text, 0, "没有导入的原因"}}) {
        setObjectName("TFormImportData");
        setWindowTitle("导入外部数据");
        // Fills the mapping and earlier_ line by line in the order of fields_. Later code uses one
        // index for all three, so no line may be added, removed or moved afterwards.
        loadMapping();

        grid_ =
            new DataGrid(&mapping_, {{.field = "MC", .width = 140},
                                     {.field = "LM", .width = 200, .editable = true, .kind = CellKind::Pick},
                                     {.field = "YL", .width = 260}});
        grid_->setObjectName("DBGridEh1");
        grid_->changed = [this](Row, const QString&) { showExample(); };
        refusals_ = new DataGrid(&refused_, {{.field = "XH", .width = 60}, {.field = "BZ", .width = 520}});
        refusals_->setObjectName("DBGridEh2");
        refusals_->hide();

        auto* layout = new QVBoxLayout(this);
        layout->addLayout(makeSource());
        layout->addWidget(grid_, 1);
        layout->addWidget(refusals_, 1);
        layout->addLayout(makeBottom());
        resize(sizeHint().width(), 520);
        // The button is made by makeSource, so this can only come after it.
        findChild<QPushButton*>("btOpen")->setFocus();
    }

    int imported = 0;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != file_ || event->type() != QEvent::KeyPress)
            return QDialog::eventFilter(watched, event);
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (key != Qt::Key_Return && key != Qt::Key_Enter)
            return false;
        readWorkbook(file_->text()); // and no button is pressed
        return true;
    }

private:
    QLayout* makeSource() {
        file_ = new QLineEdit;
        file_->setObjectName("Edit_File");
        file_->setPlaceholderText("Excel文件(.xls、.xlsx)");
        file_->installEventFilter(this);
        auto* row = new QHBoxLayout;
        row->addWidget(file_, 1);
        addButton(row, "btOpen", "打开[&F]", [this] {
            // Starts in the folder of the file named in the line.
            const QString file = QFileDialog::getOpenFileName(this, "打开", QFileInfo(file_->text()).path(),
                                                              "Excel文件 (*.xls *.xlsx)");
            if (!file.isEmpty())
                readWorkbook(file);
        });
        sheet_ = new ChoiceBox;
        sheet_->setObjectName("ComboBox_Sheet");
        sheet_->setMinimumWidth(120);
        connect(sheet_, &ChoiceBox::valueChanged, this, [this] { showSheet(); });
        titleRow_ = new QSpinBox;
        titleRow_->setObjectName("SpinBox_Title");
        // 0 means that the sheet has no titles; as the lowest value it is shown as the special
        // text.
        titleRow_->setRange(0, 100);
        titleRow_->setSpecialValueText("无");
        connect(titleRow_, &QSpinBox::valueChanged, this, [this] { offerColumns(); });
        for (QWidget* part :
             std::initializer_list<QWidget*>{new QLabel("工作表"), sheet_, new QLabel("标题行"), titleRow_})
            row->addWidget(part);
        return row;
    }

    void loadMapping() {
        for (const ImportField& field : fields_) {
            const Row line = mapping_.append();
            line.set("MC", field.caption + (field.required ? " *" : ""));
        }
        mapping_.setCurrent(mapping_.at(0));
        const Dataset kept =
            database().select("select ZDM, LM from GG_IMPORT where MC = ?", {definition_}, "GG_IMPORT");
        // A field without a kept column gets an empty text, so that earlier_ stays in step with
        // fields_.
        for (const ImportField& field : fields_) {
            const RowView known = kept.find({{"ZDM", field.field}});
            earlier_ << (known ? known.text("LM") : QString());
        }
    }

    QLayout* makeBottom() {
        message_ = new QLabel("请打开要导入的文件");
        message_->setObjectName("Label_Message");
        message_->setWordWrap(true);
        auto* row = new QHBoxLayout;
        row->addWidget(message_, 1);
        // A Failure thrown by import for a missing column is meant for attempt, so import must not
        // be called without it.
        import_ = addButton(row, "btImport", "导入[&I]",
                            [this] { attempt(this, "导入失败！", [this] { import(); }); });
        import_->setEnabled(false);
        keep_ = addButton(row, "btKeep", "另存没有导入的行[&S]",
                          [this] { attempt(this, "导出失败！", [this] { keepRefused(); }); });
        keep_->hide();
        close_ = addExitButton(row, "btClose", "取消[&C]", [this] { close(); });
        return row;
    }

    void readWorkbook(const QString& file) {
        file_->setText(file);
        // The old sheets go first, and the import is locked until offerColumns allows it again.
        // When reading fails, nothing of the former workbook can be imported by mistake.
        sheets_.clear();
        import_->setEnabled(false);
        if (file.isEmpty())
            return;
        attempt(this, {}, [&] {
            Progress progress(this, "正在读取文件……", 100);
            int read = 0;
            // The reader reports the percentage reached, the progress wants the increase: 10 and
            // then 25 become steps of 10 and 15.
            sheets_ = readExcel(
                file, [&](int percent) { return progress.step(percent - std::exchange(read, percent)); });
        });
        QList<Choice> names;
        for (int i = 0; i < sheets_.size(); ++i)
            names << Choice{QString::number(i), sheets_[i].name};
        sheet_->setChoices(names);
        // Nothing was read, so there is no sheet to choose and the import stays locked.
        if (names.isEmpty())
            return;
        // Chooses the first sheet with a recognizable title row, so that a cover page in front is
        // passed over; without such a sheet, the first of all.
        const auto withTitles = std::ranges::find_if(sheets_, [this](const ExcelSheet& sheet) {
            return SheetColumns::titleRowOf(sheet.rows, fields_) > 0;
        });
        sheet_->setValue(QString::number(withTitles == sheets_.end() ? 0 : withTitles - sheets_.begin()));
        // Called directly because the new workbook must be shown even if its sheet has the same
        // number as the one before. Showing it twice does no harm, as each time starts from the
        // sheet itself.
        showSheet();
    }

    // The value of the choice is the index in sheets_ as text. There must be a sheet.
    const QList<QVariantList>& sheet() const { return sheets_.at(sheet_->value().toInt()).rows; }

    void showSheet() {
        // With the signal blocked, offerColumns runs exactly once, whether or not the number in
        // the box changes.
        const QSignalBlocker blocker(titleRow_);
        titleRow_->setValue(SheetColumns::titleRowOf(sheet(), fields_));
        offerColumns();
        import_->setFocus();
    }

    void offerColumns() {
        // The title row can be changed before a workbook is open.
        if (sheets_.isEmpty())
            return;
        const SheetColumns columns(sheet(), titleRow_->value());
        columns_ = columns.names();
        // The empty choice leaves a field out of the import.
        QList<Choice> choices = {{"", ""}};
        for (int i = 0; i < columns_.size(); ++i) {
            const QString letter = columnLetter(i);
            // The value is the bare name, by which columnOf finds the column; the letter in front
            // is only for display.
            choices << Choice{columns_[i], columns_[i] == letter ? letter : letter + "  " + columns_[i]};
        }
        // Each field is matched afresh, so another sheet or title row replaces what the user had
        // picked by hand.
        const QStringList chosen = columns.namesOf(fields_, earlier_);
        for (int i = 0; i < fields_.size(); ++i)
            mapping_.at(i).set("LM", chosen[i]);
        grid_->changeColumn("LM", [&](GridColumn& column) { column.choices = choices; });
        const int hidden = sheets_.at(sheet_->value().toInt()).hidden;
        // The rows up to the title and the hidden ones do not count: 120 rows with titles in row 2
        // and 3 hidden make 115. A title row set beyond the end must not give a negative number.
        content_ =
            QString("共%1行数据").arg(std::max<qsizetype>(0, sheet().size() - titleRow_->value() - hidden)) +
            (hidden > 0 ? QString("，另有%1行被隐藏，不导入").arg(hidden) : QString());
        showExample();
        import_->setEnabled(true);
    }

    // -1 stands for no column, whether the field was left empty or its name is not among those of
    // the sheet.
    int columnOf(int field) const {
        const QString name = mapping_.at(field).text("LM");
        return name.isEmpty() ? -1 : int(columns_.indexOf(name));
    }

    void showExample() {
        // The title row is counted from 1 and the list from 0, so the same number is the index of
        // the first row below the titles. With 0 it is the first row of the sheet.
        const QVariantList first = sheets_.isEmpty() ? QVariantList() : sheet().value(titleRow_->value());
        for (int i = 0; i < mapping_.count(); ++i)
            mapping_.at(i).set("YL", cellText(first.value(columnOf(i))));
        QStringList left; // what has a title is meant to be imported
        // A column named by its letter has no usable title and is not mentioned.
        for (int i = 0; i < columns_.size(); ++i)
            if (columns_[i] != columnLetter(i) && !mapping_.find({{"LM", columns_[i]}}))
                left << columns_[i];
        message_->setText(content_ + (left.isEmpty() ? QString() : "，不导入的列：" + left.join("、")));
    }

    void import() {
        // An entry still open in the grid has to be taken over first, or the import would use the
        // column chosen before.
        if (!grid_->finishEntry())
            return;
        QList<ImportColumn> columns;
        for (int i = 0; i < fields_.size(); ++i) {
            const int cell = columnOf(i);
            if (cell < 0 && fields_[i].required)
                throw Failure(
                    QString("请先选择[%1]的外部列%2！").arg(fields_[i].caption, fields_[i].otherwise));
            if (cell >= 0)
                columns << ImportColumn{fields_[i], cell, columns_[cell]};
        }
        if (columns.isEmpty())
            throw Failure("请先选择[外部列]！");
        // Comes before the import, so the choice is remembered even if the import is cancelled or
        // rows are refused.
        keepMapping();

        CompleteRow complete = complete_; // it remembers rows, which go when the import is cancelled
        Progress progress(this, "正在导入……", sheet().size());
        auto result = importRows(
            sheet(), titleRow_->value(), columns, rows_, complete, [&] { return progress.step(); }, key_);
        // An empty result means cancelled. The copy in complete is then dropped and complete_ is
        // as it was.
        if (!result) {
            message_->setText("已取消，没有导入任何数据");
            return;
        }
        complete_ = complete;
        importedRows_ = sheet();
        importedColumns_ = columns_;
        // askAboutKnown also moves declined rows into the refused ones, so it must run before
        // these are checked below. With 10 rows added and 3 of them declined, 7 count.
        imported += result->added - askAboutKnown(*result);
        if (result->refused.isEmpty())
            return accept();
        refused_.close();
        for (const auto& [line, reason] : std::as_const(result->refused)) {
            const Row row = refused_.append();
            row.set("XH", line);
            row.set("BZ", reason);
        }
        // There is a first row, because an empty list of refusals has already closed the dialog.
        refused_.setCurrent(refused_.at(0));
        message_->setText(QString("已导入%1行，%2行没有导入").arg(imported).arg(refused_.count()));
        refusals_->show();
        // Once rows have come in, the same sheet should not be added a second time. Choosing
        // another sheet or title row unlocks the button through offerColumns.
        import_->setEnabled(imported == 0); // by other columns
        keep_->show();
        close_->setText("关闭[&C]");
        close_->setFocus();
    }

    // Whoever imports a mended workbook again has most of its rows already. Answers how many he leaves out.
    int askAboutKnown(ImportResult& result) {
        // The known rows are already in the table at this point. Agreeing leaves them there;
        // declining takes them out again below.
        if (result.known.isEmpty() ||
            Confirm(this, QString("有%1行在表中已经有了，也要再导入一次吗？").arg(result.known.size())))
            return 0;
        for (const auto& [row, line] : result.known.asKeyValueRange()) {
            rows_.remove(RowView(&rows_, row));
            result.refused.append({line, isThere});
        }
        // The known lines were appended behind the others, so the list is sorted again.
        std::ranges::sort(result.refused);
        return int(result.known.size());
    }

    // The refused rows as a workbook, to be mended there and imported.
    void keepRefused() {
        QList<Column> columns;
        QList<ExcelColumn> titles;
        for (const QString& title : std::as_const(importedColumns_)) {
            // Columns get the names C0, C1 and so on by position, so that cells can be assigned by
            // index below; the title of the sheet is only the caption.
            const QString name = "C" + QString::number(columns.size());
            columns << Column{name, FieldType::Text, 0, title};
            titles << ExcelColumn{name, title, 100};
        }
        columns << refused_.column("BZ");
        titles << ExcelColumn{"BZ", refused_.column("BZ").caption, 400};
        Dataset rows(columns);
        for (int i = 0; i < refused_.count(); ++i) {
            // These rows need no mending, since the table has them already.
            if (refused_.at(i).text("BZ") == isThere)
                continue;
            const Row row = rows.append();
            row.set("BZ", refused_.at(i).value("BZ"));
            const QVariantList& cells = importedRows_.at(refused_.at(i).integer("XH") - 1);
            for (int k = 0; k < cells.size(); ++k)
                row.set("C" + QString::number(k), cellText(cells[k]));
        }
        SaveAsExcel(this, rows, titles, "没有导入的行");
    }

    void keepMapping() {
        // Deleting and inserting share one transaction, so a failure between them does not lose
        // the former choice.
        database().write([this](Transaction& transaction) {
            Database& database = transaction.database();
            for (int i = 0; i < fields_.size(); ++i) { // others may import more of them
                database.execute("delete from GG_IMPORT where MC = ? and ZDM = ?",
                                 {definition_, fields_[i].field});
                // A field left empty has only its old entry deleted, so the next workbook starts
                // without a choice for it.
                if (!mapping_.at(i).isEmpty("LM"))
                    database.execute(
                        "insert into GG_IMPORT (MC, XH, ZDM, LM) values "
                        "(?, (select coalesce(max(XH), 0) + 1 from GG_IMPORT where MC = ?), ?, ?)",
                        {definition_, definition_, fields_[i].field, mapping_.at(i).text("LM")});
            }
        });
        // Set after the database has taken the choice, so that the next sheet opened in this
        // dialog starts from it.
        for (int i = 0; i < fields_.size(); ++i)
            earlier_[i] = mapping_.at(i).text("LM");
    }

    const QString definition_;
    const QList<ImportField>& fields_;
    Dataset& rows_;
    CompleteRow complete_;
    const QStringList& key_;
    QList<ExcelSheet> sheets_;
    QStringList columns_; // names of the sheet's
    // Of the last import: another file or sheet may have been chosen since.
    QList<QVariantList> importedRows_;
    QStringList importedColumns_;
    QStringList earlier_; // those of the last workbook, by field
    // Both must be declared before the grids are made, which keep pointers to them.
    Dataset mapping_, refused_;
    QLineEdit* file_;
    ChoiceBox* sheet_;
    QSpinBox* titleRow_;
    DataGrid* grid_;
    DataGrid* refusals_;
    QLabel* message_;
    QString content_; // of the sheet
    QPushButton* import_;
    QPushButton* keep_;
    QPushButton* close_;
};

} // namespace

int ImportData(QWidget* owner, const QString& definition, const QList<ImportField>& fields, Dataset& rows,
               const CompleteRow& complete, const QStringList& key) {
    // The dialog refers to this list instead of copying it, so it must stay alive until the dialog
    // is gone.
    QList<ImportField> allowed = fields;
    allowed.removeIf([&](const ImportField& field) {
        // A copy, so that clearing see for a field with evenUnseen affects this one check and not
        // the caller's dataset. Such a field is judged without regard to who may see it.
        Column column = rows.column(field.field);
        if (field.evenUnseen)
            column.see.clear();
        return !mayChange(column);
    });
    TFormImportData dialog(owner, definition, allowed, rows, complete, key);
    runDialog(dialog);
    // 0 when nothing was imported. Rows taken in before the dialog was closed stay in the dataset
    // and are counted.
    return dialog.imported;
}
