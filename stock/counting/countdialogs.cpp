/*
 * Provides the windows that go with a stocktaking: a sheet for entering counts and two lists of
 * stock that was not counted. The sheet window edits the rows of a CountSheet through a grid, a
 * bar code box, a quantity box, Excel files and drug pickers. Its actions mostly go through run,
 * which afterwards makes sure there is a row to type into and brings the quantity box into line
 * with the current row. The two lists share showMissed and differ in their statement and columns.
 */
#include "stock/counting/countdialogs.h"

#include "core/excel/excelreader.h"
#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/excelexport.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/gridprint.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "stock/counting/countsheet.h"
#include "stock/storehouseform.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>

namespace {

QString placeOf(const Stocktaking& document) {
    return "[ 部门：" + document.head().text("BMMC") + " ] [ 仓库：" + document.head().text("CKMC") + " ]";
}

// The actions run long after this function has returned, so they hold copies of the texts. The
// grid is held as a pointer and must live as long as the buttons can be pressed.
void addOutput(CommandBar* commands, DataGrid* grid, const QString& title, const QString& place,
               bool landscape) {
    commands->add("tbDC", "document-export", "导出[&O]", [=] { ExportToExcel(grid, *grid, title); });
    commands->add("tbPrint", "document-print", "打印[&P]", [=] {
        Dataset table = shownTable(*grid);
        if (const int last = table.count() - 1; last >= 0 && grid->dataset()->at(last).isEmpty("YPBM"))
            table.remove(table.at(last)); // the row to type into
        PrintDataSet(grid, table,
                     {.title = title,
                      .pageHeader = place,
                      .pageFooter = "制表日期：" + FormDM->BusinessDate.toString(Qt::ISODate),
                      .landscape = landscape});
    });
}

// The values are bound by position, so a statement needs its five placeholders in exactly this
// order.
struct MissedList {
    QString name;
    QString sql; // by department, storehouse, category, shelf and `counted`
    QString counted;
    QList<GridColumn> columns;
};

void showMissed(QWidget* owner, const Stocktaking& document, const MissedList& list) {
    // Declared before the form so that it outlives the grid, which is a child of the form and
    // points to these rows.
    Dataset rows;
    QWidget form;
    form.setObjectName(list.name);
    form.setWindowTitle("漏盘药品明细表");
    auto* category = new ChoiceBox(&form);
    category->setChoices(choicesOf(LoadCodeList("BM_YPLB", true)));
    category->setValue("%");
    auto* shelf = new QLineEdit(&form);
    const auto gather = [&] {
        // The result goes into the same object that the grid shows. The category is matched by its
        // beginning: "01" becomes "01%", and the choice "%" becomes "%%", which lets every
        // category through.
        rows = FormDM->MainConnection->select(list.sql,
                                              {document.stockDepartment(), document.storehouse(),
                                               category->chosen() + "%",
                                               beginningWith(shelf->text().trimmed()), list.counted},
                                              "KC_KCDTB");
    };
    gather();
    auto* grid = new DataGrid(&rows, list.columns, &form);
    auto* commands = new CommandBar(&form);
    commands->add("tbHZ", "view-refresh", "汇总[&H]", gather);
    addOutput(commands, grid, form.windowTitle(), placeOf(document), false);
    commands->add("tbExit", "application-exit", "退出[&E]", [&] { closeWindow(&form); });
    auto* top = new QHBoxLayout;
    top->addWidget(commands, 1);
    for (QWidget* part : QList<QWidget*>{new QLabel("药品类别："), category, new QLabel("货位编号："), shelf})
        top->addWidget(part);
    auto* column = new QVBoxLayout(&form);
    column->addLayout(top);
    column->addWidget(grid, 1);
    showModally(owner, form, {1100, 560});
}

// The two halves are open at their ends. A list adds its own columns between them and, after the
// last "and", its conditions for shelf and counted, which take the fourth and fifth placeholders.
const QString missedDrug = "select K.YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, K.HWBH, ";
const QString missedStock = " from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM where K.BMBM = ? and K.CKBM = ? "
                            "and Y.LB like ? and ";

// Stock is summed by drug and shelf: batches of 3 and 4 on one shelf make one row of 7, on two
// shelves two rows. A drug is counted as soon as the storehouse has a saved quantity for it, even
// 0.
void showMissedDrugs(QWidget* owner, const Stocktaking& document) {
    showMissed(owner, document,
               {"TFormKC_LPMX1",
                missedDrug + "sum(K.KCSL) as KCSL" + missedStock +
                    "K.HWBH like ? escape '!' and K.YPBM not in (select YPBM from PDD_FB where CKBM = ? "
                    "and SPSL is not null) "
                    "group by Y.LB, K.YPBM, Y.MC, Y.GG, Y.JXMC, Y.SCCJ, Y.JLDW, K.HWBH order by Y.LB, K.YPBM",
                document.storehouse(),
                shownColumns({"YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "JLDW", "KCSL", "HWBH"})});
}

class CountSheetForm : public QWidget {
public:
    explicit CountSheetForm(const Stocktaking& document)
        : document_(document), sheet_(document.stockDepartment(), document.storehouse()) {
        setObjectName("TFormKC_Pdzbb");
        setWindowTitle("登记盘点准备表  " + placeOf(document));
        // The grid is built on rows that already hold one to type into.
        sheet_.appendRow();
        buildGrid();
        auto* column = new QVBoxLayout(this);
        column->addWidget(buildCommands());
        column->addWidget(grid_, 1);
        column->addLayout(buildBottom());
        onKey("F1", [this] { beginEntry(); });
        onKey("F2", [this] { barCode_->setFocus(); });
        for (const char* key : {"F3", "Ctrl+Return"})
            onKey(key, [this] {
                beginEntry();
                grid_->pressButton();
            });
        onKey("F4", [this] {
            // What is still being typed in a cell has to be taken over first; if that fails, the
            // search does not start.
            if (!finishEntry(this))
                return;
            // Remembered to tell whether the search went to another row. If it did not, the cursor
            // stays where it was.
            const RowView before = sheet_.rows.current();
            SearchInDocument(this, sheet_.rows);
            if (!(sheet_.rows.current() == before))
                grid_->focusCell("SPSL"); // its count is to be corrected
        });
    }
    // Members are destroyed before the base class deletes the child widgets. The grid points to
    // the rows in sheet_, so it has to go first, and the quantity box must not report the end of
    // an entry to a window that is half gone.
    ~CountSheetForm() override {
        quantity_->disconnect(this);
        delete grid_;
    }
    void begin() {
        run([this] { sheet_.leaveOutUsed(asker_); });
        beginEntry();
    }
    void beginEntry() { grid_->focusCell("YPBM"); }

protected:
    void closeEvent(QCloseEvent* event) override {
        // An entry still open in a cell is taken over first, so that it counts as an unsaved
        // change in the question below.
        finishSilently(this);
        event->setAccepted(!sheet_.hasUnsavedChanges() || Confirm(this, "数据还没有保存，您确信要退出吗？"));
    }
    // Enter stops here, while the other keys are marked as ignored and travel on to the parent
    // widget.
    void keyPressEvent(QKeyEvent* event) override { event->setAccepted(isEnter(*event)); }

private:
    void run(const std::function<void()>& action) {
        attempt(this, {}, action);
        // An action may have removed the last row, as clearing the sheet does, and the grid needs
        // one to type into.
        if (sheet_.rows.isEmpty())
            sheet_.appendRow();
        followRow();
    }
    // The number in the quantity box is a part of one row's count, and of no other's.
    void followRow() {
        // The exchange stores the new row's id in any case. The box is emptied only if the row has
        // changed, so moving within a row keeps its number.
        if (const RowView row = sheet_.rows.current(); std::exchange(shownRow_, row.id()) != row.id())
            quantity_->setText(shownQuantity_ = QString());
    }
    void onKey(const char* key, const std::function<void()>& action) {
        connect(new QShortcut(QKeySequence(key), this), &QShortcut::activated, this,
                [=, this] { run(action); });
    }

    void buildGrid() {
        QList<GridColumn> columns = shownColumns({"XH"});
        columns << pickedColumn("YPBM")
                << shownColumns({"YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "JLDW"})
                << typedColumn("SPSL") << shownColumns({"HWBH"});
        grid_ = new DataGrid(&sheet_.rows, columns, this);
        grid_->setToolTip("Ctrl+Enter 选择药品 ； 双击－显示图例、库存");
        // For a drug, enterDrug fills the whole row, and the cell gets the code it found instead
        // of the typed text. An empty text is refused, and other fields take what was typed.
        grid_->entryRule = [this](Row row, const QString& field, const QString& text) {
            if (field != "YPBM")
                return EntryResult(QVariant(text));
            const bool taken = !text.isEmpty() && sheet_.enterDrug(row, text, DrugSearch::Text, asker_);
            return taken ? EntryResult(row.value(field)) : refused;
        };
        grid_->buttonPressed = [this](Row, const QString&) { pickDrugs(); };
        grid_->activated = [this](Row row, const QString&) {
            ShowDrugPictures(this, row.text("YPBM"), sheet_.department);
        };
        grid_->moved = [this] { followRow(); };
        grid_->beginsRow = "YPBM";
        grid_->pastEnd = [this] { addRow(); };
    }

    QWidget* buildCommands() {
        auto* commands = new CommandBar(this);
        commands->add("tbSave", "document-save", "保存[&S]", [this] {
            if (attempt(this, "保存失败！", [this] { sheet_.save(); }))
                MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
            // This action does not go through run, so it sees to the new row and the quantity box
            // itself, whether or not saving succeeded.
            sheet_.appendRow();
            followRow();
            grid_->setCurrentField("YPBM");
        });
        commands->add("tbImport", "document-import", "导入[&I]", [this] {
            QList<ImportField> fields;
            for (const char* field : {"YPBM", "YPTM", "YPMC", "YPGG", "SPSL"})
                fields << ImportField{field, sheet_.rows.column(field).caption, field == QString("SPSL")};
            ImportData(this, "KC_Pdzbb", fields, sheet_.rows,
                       [this](const Row& row) { sheet_.completeImported(row); }, {"YPBM"});
            // The row to type into is appended after tidying, so that tidy does not get to see it.
            sheet_.tidy();
            sheet_.appendRow();
        });
        addOutput(commands, grid_, "盘点准备表", placeOf(document_), true);
        commands->add("tbHotKey", "input-keyboard", "热键[&H]", [this] {
            MsgBox(this, "F1-输入焦点定位[药品编码] F2-输入焦点定位[药品条码] F3-选择药品 F4-搜索药品",
                   "[热键]提示：", QMessageBox::Information);
        });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
        return commands;
    }

    QLayout* buildBottom() {
        auto* row = new QHBoxLayout;
        for (QWidget* part :
             QList<QWidget*>{new QLabel("药品条码："), barCode_, new QLabel("数量："), quantity_})
            row->addWidget(part);
        const auto button = [&](const char* text, const std::function<void()>& action) {
            auto* made = new QPushButton(text);
            made->setAutoDefault(false);
            // A click leaves the focus where it was. The check after the action relies on this to
            // tell whether someone is scanning.
            made->setFocusPolicy(Qt::TabFocus);
            row->addWidget(made);
            // The action is copied into the handler, because the reference passed in is gone when
            // the button is clicked.
            connect(made, &QPushButton::clicked, this, [=, this] {
                if (!finishEntry(this))
                    return;
                run(action);
                if (focusWidget() != barCode_) // who scans goes on scanning
                    beginEntry();
            });
        };
        button("添加行", [this] { addRow(); });
        button("删除行", [this] {
            if (sheet_.rows.current())
                sheet_.rows.remove(sheet_.rows.current());
        });
        button("清空盘点准备表(&C)", [this] {
            if (Confirm(this, "您确信要清空盘点准备表吗?"))
                sheet_.rows.removeAll();
        });
        button("导入盘点机数据(&J)", [this] { importTerminal(); });
        button("查看漏盘药品(&L)", [this] { // it is compared with the saved sheet
            const auto save = [this] {
                return attempt(this, "保存失败！", [this] {
                    sheet_.save();
                    sheet_.appendRow();
                });
            };
            if (!sheet_.hasUnsavedChanges() || OfferSaving(this, "数据没有保存，现在保存吗？", save))
                showMissedDrugs(this, document_);
        });
        connect(barCode_, &QLineEdit::returnPressed, this, [this] { run([this] { scan(); }); });
        // The signal comes on Enter and also when the box loses the focus, so replaceQuantity has
        // to cope with being called when nothing was typed.
        connect(quantity_, &QLineEdit::editingFinished, this, [this] { run([this] { replaceQuantity(); }); });
        return row;
    }

    void addRow() {
        sheet_.appendRow();
        beginEntry();
    }

    void pickDrugs() {
        bool isFirst = true;
        const QStringList drugs = ChooseDrugs(this);
        // The first drug goes into the current row and each further one into a new row: of three
        // chosen drugs, two get rows appended. After a cancelled choice the list is empty and
        // nothing changes.
        for (const QString& drug : drugs)
            sheet_.enterDrug(std::exchange(isFirst, false) ? sheet_.rows.current() : sheet_.appendRow(), drug,
                             DrugSearch::Code, asker_);
        if (!drugs.isEmpty())
            grid_->setCurrentField("SPSL");
    }

    void scan() {
        const QString text = barCode_->text().trimmed();
        barCode_->clear();
        // Enter in the empty box leads to the quantity, so the number for the drug just scanned
        // can be typed without the mouse.
        if (text.isEmpty()) {
            focusWhole(quantity_);
        } else if (sheet_.scan(text, asker_)) {
            // This must come before the box is set. Otherwise the followRow at the end of run
            // would notice the new row and wipe the 1.
            followRow();
            quantity_->setText(shownQuantity_ = "1");
        }
    }

    // The typed number takes the place of the one that the box showed.
    void replaceQuantity() {
        // Read before followRow, which may empty the box.
        const QString typed = quantity_->text();
        const bool isTyped = typed != shownQuantity_;
        followRow();
        // The old number is put back before anything can fail, so after a refused entry the box
        // again shows what is contained in the row's count.
        quantity_->setText(shownQuantity_);
        if (const Row row = sheet_.rows.current(); row && isTyped) {
            if (row.isEmpty("YPBM"))
                throw Failure("请先填写[药品编码]！");
            const double quantity =
                readEntry(row.column("SPSL"), FormDM->QtyDecimals, "数量", typed).toDouble();
            // If the row holds 10 and the box shows 1, typing 5 gives 10 - 1 + 5 = 14. Typing 3
            // after that gives 14 - 5 + 3 = 12. An empty box counts as 0, so the typed number is
            // then simply added.
            row.set("SPSL", row.number("SPSL") - shownQuantity_.toDouble() + quantity);
            // Fifteen digits keep large numbers readable; the default of six would turn 1234567
            // into 1.23457e+06.
            quantity_->setText(shownQuantity_ = QString::number(quantity, 'g', 15));
        }
        // After Enter the box still has the focus and the next scan can follow. If the user went
        // elsewhere, the focus is left there.
        if (quantity_->hasFocus())
            barCode_->setFocus();
    }

    void importTerminal() {
        const QString path = QFileDialog::getOpenFileName(this, "选择盘点机文件", {}, "Excel files (*.xls)");
        if (path.isEmpty())
            return;
        const QList<ExcelSheet> sheets = readExcel(path);
        const auto named = std::ranges::find(sheets, QString("Sheet1"), &ExcelSheet::name);
        // This must be checked before first() is called below, which needs at least one sheet. A
        // file without "Sheet1" is read from its first sheet.
        if (sheets.isEmpty())
            throw Failure("盘点机文件中没有工作表！");
        const WaitCursor wait;
        sheet_.takeTerminalRows((named == sheets.end() ? sheets.first() : *named).rows, asker_);
    }

    // Only a reference, so the document must outlive the window.
    const Stocktaking& document_;
    CountSheet sheet_;
    WindowAsker asker_{this};
    DataGrid* grid_ = nullptr;
    QLineEdit *barCode_ = new QLineEdit(this), *quantity_ = new WholeBox(this);
    // The number that the code last put into the quantity box. The two are set together, so a
    // difference means that the user has typed.
    QString shownQuantity_;
    int shownRow_ = -1;
};

} // namespace

void showCountSheet(QWidget* owner, const Stocktaking& document) {
    CountSheetForm form(document);
    showModally(owner, form, {1100, 560}, [&] { form.begin(); });
}

// Here the comparison is with the saved lines of this one document, by drug and batch. If one of a
// drug's two batches is on a line, the other is still listed. A line counts whatever its quantity.
void showMissedBatches(QWidget* owner, const Stocktaking& document) {
    QList<GridColumn> columns =
        shownColumns({"YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "SCPH", "SCRQ", "YXQZ", "JLDW", "KCSL"});
    columns << GridColumn{.field = "CBJJ"} << GridColumn{.field = "KCJE"} << GridColumn{.field = "HWBH"};
    showMissed(owner, document,
               {"TFormKC_LPMX2",
                missedDrug + "K.SCPH, K.SCRQ, K.YXQZ, K.KCSL, K.CBJJ, K.KCJE" + missedStock +
                    "K.HWBH like ? escape '!' and not exists (select 1 from PDD_MX M where M.ID = ? and "
                    "M.YPBM = K.YPBM and M.SCPH = K.SCPH) order by Y.LB, K.YPBM, K.SCPH",
                document.number(), columns});
}
