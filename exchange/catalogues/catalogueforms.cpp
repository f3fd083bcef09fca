/*
 * Two windows in which outside drug catalogues are edited and their entries are mapped to the
 * shop's own drugs. Both share a form with a grid, a filter and commands to save or clear; edits
 * gather in catalogue_.rows, and closing with unsaved ones asks first. One window adds an import,
 * the other a download. The download handles events while it runs, so the rest of its window is
 * switched off until it ends.
 */
#include "exchange/catalogues/catalogueforms.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/amountbox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "exchange/catalogues/drugcatalogue.h"
#include "masterdata/dialogs.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScopeGuard>

namespace {

// The common part of both windows. A subclass names the catalogue and the fields to show, then
// adds its own commands in its constructor.
class CatalogueForm : public QWidget {
public:
    // `subject` is what the question before clearing calls the list.
    CatalogueForm(const CatalogueKind& kind, const QString& caption, const QString& subject,
                  const QStringList& fields, QWidget* parent)
        : QWidget(parent), catalogue_(kind), commands_(new CommandBar(this)), filter_(new WholeBox) {
        // TFormSK_YPXX loads its grid layout under this name, so it has to be set before the
        // subclass's constructor runs.
        setObjectName("TForm" + kind.table);
        setWindowTitle(caption);
        setAttribute(Qt::WA_DeleteOnClose);
        commands_->add("tbSave", "document-save", "保存[&S]",
                       [this] { store("保存", [this] { catalogue_.save(); }); });
        commands_->add("tbClear", "edit-clear-all", "清空[&C]", [this, subject] {
            if (Confirm(this, "您确信要清空" + subject + "吗?"))
                store("清空", [this] { catalogue_.clear(); });
        });
        makeGrid(fields);
        filter_->setObjectName("Edit_FilterContent");
        filter_->setMaximumWidth(220);
        // Enter selects the text, so that the next input replaces it.
        connect(filter_, &QLineEdit::returnPressed, filter_, &QLineEdit::selectAll);
        connect(filter_, &QLineEdit::textChanged, this,
                [this](const QString& text) { catalogue_.filter(text.trimmed()); });

        tools_ = new QWidget;
        auto* tools = new QHBoxLayout(tools_);
        tools->setContentsMargins(0, 0, 0, 0);
        tools->addWidget(new QLabel("过滤(F1)："));
        tools->addWidget(filter_);
        addButton(tools, "btAddLine", "增加", [this] { addRow(); });
        addButton(tools, "btDeleteLine", "删除", [this] {
            // If the open cell can't be finished, the row stays.
            if (const Row row = catalogue_.rows.current(); row && grid_->finishEntry())
                catalogue_.rows.remove(row);
        });
        tools->addStretch();
        auto* column = new QVBoxLayout(this);
        column->addWidget(commands_);
        column->addWidget(tools_);
        column->addWidget(grid_, 1);
    }

protected:
    // Left to the subclasses, so that they can add their own commands first and have this one at
    // the end of the bar.
    void addExit() {
        commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
    }

    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Escape)
            closeWindow(this);
        else if (event->key() == Qt::Key_F1)
            filter_->setFocus(Qt::ShortcutFocusReason);
        else
            QWidget::keyPressEvent(event);
    }
    void closeEvent(QCloseEvent* event) override {
        // Comes before the question, so that an entry still open in a cell counts among the
        // changes.
        finishSilently(this);
        event->setAccepted(!catalogue_.rows.hasChanges() ||
                           Confirm(this, "数据还没有保存，您确信要退出吗？"));
    }

    DrugCatalogue catalogue_;
    CommandBar* commands_;
    QWidget* tools_;
    DataGrid* grid_;

private:
    void makeGrid(const QStringList& fields) {
        QList<GridColumn> columns;
        for (const QString& field : fields) {
            // Columns with a name in their caption get more room.
            const bool isName = catalogue_.rows.column(field).caption.contains("名");
            columns << GridColumn{.field = field, .width = isName ? 180 : 0, .editable = true};
        }
        columns << GridColumn{
            .field = catalogue_.is.drug, .width = 130, .editable = true, .button = CellButton::Always};
        grid_ = new DataGrid(&catalogue_.rows, columns);
        grid_->setObjectName("DBGridEh1");
        grid_->setFooter(fields.first(), {});
        // In the drug column the typed text is a search, not the value. map() puts the chosen code
        // into the row, and the value found there afterwards is answered, so the search text never
        // gets into the field. An empty text searches nothing and, like a choice that was given
        // up, leaves the code as it was.
        grid_->entryRule = [this](Row row, const QString& field, const QString& text) -> EntryResult {
            if (field != catalogue_.is.drug)
                return text.trimmed();
            if (!text.isEmpty())
                map(row, drugsToMap(text));
            return row.value(field);
        };
        grid_->entered = [this] { // from a drug to that of the next row, not to its code
            Dataset& rows = catalogue_.rows;
            if (grid_->currentField() != catalogue_.is.drug)
                return goOn(grid_);
            // On the last row, next equals the count and the cursor stays. In a grid of three
            // rows, position 1 leads to 2, and from 2 it goes no further.
            if (const int next = rows.positionOf(rows.current()) + 1; next < rows.count())
                rows.setCurrent(rows.at(next));
        };
        grid_->buttonPressed = [this](Row row, const QString&) {
            if (const QStringList drugs = ChooseDrugs(this, {.single = true}); !drugs.isEmpty())
                catalogue_.map(row, drugs.first());
        };
    }
    void map(const Row& row, const Dataset& found) {
        // Thrown from within the entry rule, so a search without a result doesn't reach the row.
        if (found.isEmpty())
            throw Failure("无符合条件的药品！");
        if (const RowView drug = PickDrugFromResults(this, found))
            catalogue_.map(row, drug.text("BM"));
    }
    void addRow() {
        if (!grid_->finishEntry())
            return;
        // Cleared before the row is added: the new row is empty and could match no filter text.
        filter_->clear();
        catalogue_.rows.setCurrent(catalogue_.rows.append());
        grid_->focusCell(catalogue_.is.code);
    }
    // Runs a save or a clearing and reports how it went. When a check fails, goTo leads to the
    // field that has to be mended, in the row that is current then.
    void store(const QString& action, const std::function<void()>& work) {
        const auto goTo = [this](const CheckFailure& failure) {
            // Without this, clear() would emit textChanged and so run catalogue_.filter().
            const QSignalBlocker kept(filter_); // the row that is to be mended stays the current one
            filter_->clear();
            grid_->focusCell(failure.field);
        };
        if (attemptChecked(this, action + "失败！", work, goTo))
            MsgBox(this, action + "成功！", "提示：", QMessageBox::Information);
    }

    QLineEdit* filter_;
};

class TFormYB_YPXX : public CatalogueForm {
public:
    explicit TFormYB_YPXX(QWidget* parent)
        : CatalogueForm(insuranceCatalogue, "医保药品信息表", "医保药品信息",
                        {"YbCode", "YbName", "YbForm", "YbType"}, parent) {
        commands_->add("tbImport", "document-import", "导入[&I]", [this] { import(); });
        addExit();
    }

private:
    void import() {
        // The import fills a dataset of its own, and catalogue_.add() then brings the result into
        // the rows being edited.
        Dataset read = Dataset::ofTable("YB_YPXX");
        ImportData(this, "FormYB_YPXX",
                   {{"YbCode", "医保药品编码", true},
                    {"YbName", "医保药品名称", true},
                    {"YbForm", "医保药品剂型"},
                    {"YbType", "医保药品分类"},
                    {"YdCode", "药店药品编码"}},
                   read);
        catalogue_.add(read);
    }
};

// Adds a download to the common form. Whether one is running is read from stop_, which is enabled
// only meanwhile; stopped_ carries the user's wish to end it into the progress callback.
class TFormSK_YPXX : public CatalogueForm {
public:
    explicit TFormSK_YPXX(QWidget* parent)
        : CatalogueForm(wholesalerCatalogue, "时空软件药品信息表", "时空药品信息",
                        {"spid",   "spbh",     "sptm",     "spmch", "jx",     "jixing", "shpgg",
                         "shpchd", "changjbh", "shengccj", "huaxm", "tongym", "pizhwh", "bzgg",
                         "youxq",  "jj",       "shj",      "lshj",  "pifj",   "bzqts",  "yujts",
                         "is_mhj", "is_jgsp",  "xgshl",    "zjm",   "leibie"},
                        parent),
          address_(new QLineEdit(FormDM->DefaultIni.text("SK", "ServerAddr"))), progress_(new QLabel) {
        LoadGridLayout(grid_, objectName());
        commands_->add("tbSZBL", "view-table-of-contents-ltr", "表栏[&B]", [this] { EditGridLayout(grid_); });
        addExit();
        address_->setObjectName("Edit_ServerAddr");
        address_->setMinimumWidth(260);
        progress_->setObjectName("lbProgress");
        auto* row = new QHBoxLayout;
        row->addWidget(progress_, 1);
        row->addWidget(new QLabel("数据交换平台服务地址："));
        row->addWidget(address_);
        keep_ = addButton(row, "btSave", "保存设置", [this] { keepAddress(); });
        start_ = addButton(row, "btStart", "下载时空软件药品信息", [this] { download(); });
        stop_ = addButton(row, "btStop", "停止下载", [this] { stopped_ = true; });
        // The base class has set a vertical box as the layout, which makes the cast valid and puts
        // this row below the grid.
        static_cast<QBoxLayout*>(layout())->addLayout(row);
        // Must come after the buttons are made, since it switches each of them.
        setDownloading(false);
    }

protected:
    void closeEvent(QCloseEvent* event) override {
        // While a download runs the window can't be closed: closing deletes it, and download()
        // would go on working with its members.
        stop_->isEnabled() ? event->ignore() : CatalogueForm::closeEvent(event);
    }

private:
    void setDownloading(bool on) {
        for (QWidget* part : std::initializer_list<QWidget*>{commands_, tools_, grid_, address_, keep_})
            part->setEnabled(!on);
        // The address is looked up each time, so the button becomes usable as soon as
        // keepAddress() has stored one and called this again.
        start_->setEnabled(!on && LoadUpstreamServiceUrl());
        stop_->setEnabled(on);
    }
    void keepAddress() {
        FormDM->DefaultIni.set("SK", "ServerAddr", address_->text().trimmed());
        setDownloading(false);
        MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
    }
    void download() {
        // The open entry is finished first, so that it counts as a change. The question is needed
        // because load() at the end replaces the rows.
        if (!finishEntry(this) ||
            (catalogue_.rows.hasChanges() && !Confirm(this, "数据还没有保存，您确信要放弃吗？")))
            return;
        // Otherwise an earlier stop would end this download at its first progress report.
        stopped_ = false;
        progress_->clear();
        setDownloading(true);
        // Runs when download() is left, also by an exception, and so only after the rows were
        // loaded again.
        const QScopeGuard ended([this] {
            setDownloading(false);
            grid_->setFocus(); // the button that had it was off meanwhile
        });
        attempt(this, "下载失败！", [this] {
            // The callback shows the progress and answers false to stop. 50 of 200 shows 25%; the
            // smaller of both numbers is taken, so 210 of 200 shows 100% and not 105%. A total of
            // 0 also shows 100%, which avoids dividing by it.
            downloadWholesalerCatalogue([this](int done, int total) {
                progress_->setText(
                    "下载进度：" +
                    ShortestNumber(total > 0 ? RoundMoney(100.0 * std::min(done, total) / total) : 100) +
                    "%");
                QApplication::processEvents(); // so that it can be stopped
                return !stopped_;
            });
        });
        // Doesn't depend on what attempt() answers, so the grid is loaded again after a stop as
        // well.
        catalogue_.load();
    }

    QLineEdit* address_;
    QLabel* progress_;
    QPushButton *keep_, *start_, *stop_;
    bool stopped_ = false;
};

} // namespace

// The window deletes itself when it is closed, so a caller mustn't rely on the pointer after that.
QWidget* wholesalerCatalogueWindow(QWidget* parent) {
    return new TFormSK_YPXX(parent);
}

QWidget* insuranceCatalogueWindow(QWidget* parent) {
    return new TFormYB_YPXX(parent);
}
