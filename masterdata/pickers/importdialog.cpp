#include "core/excel/excelreader.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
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

QString columnLetter(int column) {
    QString letters;
    for (++column; column > 0; column = (column - 1) / 26)
        letters.prepend(QChar('A' + (column - 1) % 26));
    return letters;
}

// Lists of drugs say "名称" as well as "药品名称".
QStringList titlesOf(const ImportField& field) {
    const QString shorter = QString(field.caption).remove("药品");
    return {field.caption, field.field, shorter, "药品" + shorter};
}

class TFormImportData : public QDialog {
public:
    TFormImportData(QWidget* owner, const QString& definition, const QList<ImportField>& fields,
                    Dataset& rows, const CompleteRow& complete)
        : QDialog(owner), definition_(definition), fields_(fields), rows_(rows), complete_(complete),
          mapping_({{"MC", FieldType::Text, 50, "字段"},
                    {"LM", FieldType::Text, 50, "外部列"},
                    {"YL", FieldType::Text, 0, "首行数据"}}),
          refused_({{"XH", FieldType::Int, 0, "行号"}, {"BZ", FieldType::Text, 0, "没有导入的原因"}}) {
        setObjectName("TFormImportData");
        setWindowTitle("导入外部数据");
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
        for (int i = 0; i < fields_.size(); ++i)
            if (const RowView known = kept.find({{"ZDM", fields_[i].field}}))
                mapping_.at(i).set("LM", known.value("LM"));
    }

    QLayout* makeBottom() {
        message_ = new QLabel("请打开要导入的文件");
        message_->setObjectName("Label_Message");
        auto* row = new QHBoxLayout;
        row->addWidget(message_, 1);
        import_ = addButton(row, "btImport", "导入[&I]",
                            [this] { attempt(this, "导入失败！", [this] { import(); }); });
        import_->setEnabled(false);
        close_ = addButton(row, "btClose", "取消[&C]", [this] { close(); });
        return row;
    }

    void readWorkbook(const QString& file) {
        file_->setText(file);
        sheets_.clear();
        import_->setEnabled(false);
        if (file.isEmpty())
            return;
        attempt(this, {}, [&] {
            Progress progress(this, "正在读取文件……", 100);
            int read = 0;
            sheets_ = readExcel(
                file, [&](int percent) { return progress.step(percent - std::exchange(read, percent)); });
        });
        QList<Choice> names;
        for (int i = 0; i < sheets_.size(); ++i)
            names << Choice{QString::number(i), sheets_[i].name};
        sheet_->setChoices(names);
        if (names.isEmpty())
            return;
        sheet_->setValue("0");
        showSheet();
    }

    const QList<QVariantList>& sheet() const { return sheets_.at(sheet_->value().toInt()).rows; }

    // The titles stand where most cells are called like a field; a sheet without such a row may have none.
    void showSheet() {
        int best = 0, title = 0;
        for (int i = 0; i < std::min<int>(20, sheet().size()); ++i) {
            int known = 0;
            for (int column = 0; column < sheet()[i].size(); ++column)
                known += fieldOf(cellText(sheet()[i][column])) >= 0;
            if (known > best) {
                best = known;
                title = i + 1;
            }
        }
        const QSignalBlocker blocker(titleRow_);
        titleRow_->setValue(title);
        offerColumns();
        import_->setFocus();
    }

    int fieldOf(const QString& title) const {
        for (int i = 0; i < fields_.size() && !title.isEmpty(); ++i)
            if (titlesOf(fields_[i]).contains(title, Qt::CaseInsensitive) ||
                title == mapping_.at(i).text("LM"))
                return i;
        return -1;
    }

    void offerColumns() {
        if (sheets_.isEmpty())
            return;
        columns_.clear();
        int width = 0;
        for (const QVariantList& row : sheet())
            width = std::max(width, int(row.size()));
        const QVariantList titles = sheet().value(titleRow_->value() - 1);
        QList<Choice> choices = {{"", ""}};
        for (int column = 0; column < width; ++column) {
            const QString title = cellText(titles.value(column)), letter = columnLetter(column);
            const QString name = title.isEmpty() || columns_.contains(title) ? letter : title.left(50);
            columns_.insert(name, column);
            choices << Choice{name, name == letter ? letter : letter + "  " + name};
        }
        for (int i = 0; i < fields_.size(); ++i) {
            const Row line = mapping_.at(i);
            if (columns_.contains(line.text("LM")))
                continue;
            line.set("LM", "");
            for (const QString& name : titlesOf(fields_[i]))
                if (columns_.contains(name))
                    line.set("LM", name);
        }
        grid_->changeColumn("LM", [&](GridColumn& column) { column.choices = choices; });
        showExample();
        message_->setText(
            QString("共%1行数据").arg(std::max<qsizetype>(0, sheet().size() - titleRow_->value())));
        import_->setEnabled(true);
    }

    void showExample() {
        const QVariantList first = sheets_.isEmpty() ? QVariantList() : sheet().value(titleRow_->value());
        for (int i = 0; i < mapping_.count(); ++i)
            mapping_.at(i).set("YL", cellText(first.value(columns_.value(mapping_.at(i).text("LM"), -1))));
    }

    void import() {
        if (!grid_->finishEntry())
            return;
        QList<ImportColumn> columns;
        for (int i = 0; i < fields_.size(); ++i) {
            const int cell = columns_.value(mapping_.at(i).text("LM"), -1);
            if (cell < 0 && fields_[i].required)
                throw Failure(QString("请先选择[%1]的外部列！").arg(fields_[i].caption));
            if (cell >= 0)
                columns << ImportColumn{fields_[i], cell};
        }
        if (columns.isEmpty())
            throw Failure("请先选择[外部列]！");
        keepMapping();

        Progress progress(this, "正在导入……", sheet().size());
        const auto result = importRows(sheet(), titleRow_->value(), columns, rows_, complete_,
                                       [&] { return progress.step(); });
        if (!result) {
            message_->setText("已取消，没有导入任何数据");
            return;
        }
        imported += result->added;
        if (result->refused.isEmpty())
            return accept();
        refused_.close();
        for (const auto& [line, reason] : result->refused) {
            const Row row = refused_.append();
            row.set("XH", line);
            row.set("BZ", reason);
        }
        refused_.setCurrent(refused_.at(0));
        message_->setText(
            QString("已导入%1行，%2行有错误，没有导入").arg(result->added).arg(refused_.count()));
        refusals_->show();
        import_->setEnabled(false);
        close_->setText("关闭[&C]");
        close_->setFocus();
    }

    void keepMapping() {
        database().write([this](Transaction& transaction) {
            Database& database = transaction.database();
            database.execute("delete from GG_IMPORT where MC = ?", {definition_});
            for (int i = 0; i < fields_.size(); ++i)
                if (!mapping_.at(i).isEmpty("LM"))
                    database.execute("insert into GG_IMPORT (MC, XH, ZDM, LM) values (?, ?, ?, ?)",
                                     {definition_, i + 1, fields_[i].field, mapping_.at(i).text("LM")});
        });
    }

    const QString definition_;
    const QList<ImportField>& fields_;
    Dataset& rows_;
    const CompleteRow& complete_;
    QList<ExcelSheet> sheets_;
    QHash<QString, int> columns_; // by title, else by letter
    Dataset mapping_, refused_;
    QLineEdit* file_;
    ChoiceBox* sheet_;
    QSpinBox* titleRow_;
    DataGrid* grid_;
    DataGrid* refusals_;
    QLabel* message_;
    QPushButton* import_;
    QPushButton* close_;
};

} // namespace

int ImportData(QWidget* owner, const QString& definition, const QList<ImportField>& fields, Dataset& rows,
               const CompleteRow& complete) {
    QList<ImportField> allowed = fields;
    allowed.removeIf([&](const ImportField& field) { return !mayChange(rows.column(field.field)); });
    TFormImportData dialog(owner, definition, allowed, rows, complete);
    runDialog(dialog);
    return dialog.imported;
}
