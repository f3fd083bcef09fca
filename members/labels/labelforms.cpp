/*
 * Builds the windows in which a user lists drugs and prints bar-code labels or price tags for
 * them. Both are one form, told apart by a constant that names its texts, settings key and table.
 * What is typed goes through enter() to a LabelQueue, which reads and writes the database and owns
 * the rows the grid shows. The form keeps a line ready for typing and drops it before rows are
 * added in bulk or printed. Printing saves first, then refreshes the rows and repeats each one by
 * its quantity.
 */
#include "members/labels/labelforms.h"

#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/formdialog.h"
#include "core/ui/gridlayout.h"
#include "core/ui/hotkeys.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/search.h"
#include "members/labels/labelqueue.h"
#include "members/listform.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>

namespace {

// What differs between the two windows. The code is the key for hot keys, grid layout, print
// format and settings; the table holds the queue. The form keeps a reference to its kind, so a
// kind has to outlive the form.
struct LabelKind {
    const char *name, *caption, *code, *table;
    const char *limit, *fromStock;
};
const LabelKind barCodeLabels{"FormPrintTM",
                              "药品条码打印",
                              "YPTM",
                              "YP_TMDY",
                              "仅提取没有条码(即值为空)或条码是以20开头的药品",
                              "根据条件从库存中提取药品[&T]"};
const LabelKind priceTags{"FormPrintJQ", "药品价签打印",   "YPJQ",
                          "YP_JQDY",     "库存数量大于零", "根据条件从库存中提取商品[&K]"};

// Tells the user the rule that inStoreBarCode() carries out, so the text and that function have to
// change together.
const char generationRule[] = "条码生成规则：\n1.“20”+药品编码+校验码，共13位；\n2."
                              "药品编码不足10位时在后面补“0”，超过10位时取前10位；\n"
                              "3.药品编码含有0-9以外的字符时，以药品编码作为条码；\n4."
                              "校验码为1位，由程序计算。\n\n您确信要依据该规则生成条码吗?";

// Picks a goods receipt and ticks its lines. The ticks are stored in the receipt's own FLAG column
// and the caller gets just the number, in `chosen`, from which LabelQueue::addFromReceipt() reads
// the ticked lines back. `chosen` stays empty unless storing succeeded.
class TFormCX_RKD : public ListForm {
public:
    TFormCX_RKD() : ListForm("TFormCX_RKD", "从[采购入库单]中选取药品", nullptr) {
        addCommand("btOK", "dialog-ok", "确定[&O]", {}, [this] {
            // The number may have been typed without a load yet; if it is the one already loaded,
            // this does nothing.
            load();
            if (!loaded_.isEmpty() && !lines_.find({{"FLAG", "T"}})) {
                grid->focusCell("FLAG");
                throw Failure("还没有选择药品呢！");
            }
            if (!loaded_.isEmpty() && saveBy([this] { storeMarks(lines_); }, true)) {
                chosen = loaded_;
                close();
            }
        });
        addExit();
        connect(number_, &QLineEdit::editingFinished, this,
                [this] { attempt(this, {}, [this] { load(); }); });
        // Return makes the box emit editingFinished as well, so load() is reached twice; the
        // second call finds the number unchanged.
        connect(number_, &QLineEdit::returnPressed, this, [this] {
            attempt(this, {}, [this] { load(); });
            if (!lines_.isEmpty())
                grid->focusCell("FLAG"); // where the space bar ticks
        });
        QWidget* pick = namedButton("btCK", "…", [this] {
            const QString picked =
                ChooseReferenceDocument(this, {.table = "RKD_ZB",
                                               .title = "采购入库单",
                                               .department = OwningDeptCode(FormDM->UserDeptCode),
                                               .columns = {"ID", "RQ", "DWMC", "JBRMC", "BZ"},
                                               .mode = 1});
            if (!picked.isEmpty())
                number_->setText(picked);
            load();
        });
        showRows(lines_, {{"XH", "序号"},
                          markColumn("FLAG"),
                          {"YPBM"},
                          {"TM", "药品条码", 115},
                          {"YPMC"},
                          {"YPGG"},
                          {"JXMC"},
                          {"SCCJ"},
                          {"SCPH"},
                          {"YXQZ"},
                          {"JLDW"},
                          {"SL"}});
        column->addWidget(rowOf({new QLabel("单号："), number_, pick, nullptr, markButtons(lines_, "FLAG")}));
        column->addWidget(grid, 1);
        number_->setMinimumWidth(170);
        setFocusProxy(number_);
    }
    // The box outlives this class's members, because the base class destroys it later. Losing the
    // focus then could emit editingFinished and run load() on lines_ and loaded_ when they are
    // gone.
    ~TFormCX_RKD() override { number_->disconnect(this); }

    QString chosen;

private:
    void load() {
        // std::exchange remembers the new number and hands back the old one to compare. Reading
        // the same receipt again would throw away ticks that aren't stored yet.
        if (const QString number = number_->text().trimmed(); std::exchange(loaded_, number) != number)
            lines_ = receiptLines(number);
    }

    Dataset lines_ = receiptLines({});
    QString loaded_;
    QLineEdit* number_ = new WholeBox;
};

class LabelForm : public ListForm {
public:
    LabelForm(const LabelKind& kind, QWidget* parent)
        : ListForm(kind.name, kind.caption, parent), kind_(kind), queue_(kind.table) {
        addCommands();
        column->addWidget(sources());
        column->addWidget(grid, 1);
        buildGrid();
        // Comes after buildGrid(), because a new line puts the cursor into a column that must
        // exist by then.
        ensureLine();
        grid->focusCell("YPBM");
        setFocusProxy(grid);
    }
    ~LabelForm() override {
        // The tick is remembered for bar-code labels alone; the price tag window reads the setting
        // too but doesn't write it here.
        if (queue_.hasBarCodes())
            FormDM->DefaultIni.keep(kind_.code, "Limit", limit_->isChecked());
    }

protected:
    bool hasUnsavedChanges() const override {
        // Works on a copy, so the line waiting to be typed in stays in the grid and yet doesn't
        // count as a change.
        Dataset filled = queue_.rows;
        if (const Row empty = filled.find({{"YPBM", ""}}))
            filled.remove(empty);
        return filled.hasChanges();
    }

private:
    void addCommands() {
        auto* keys = new HotKeys(
            this, kind_.code, [this](int command) { runCommand(command); },
            [](int command) { return command == 402; });
        addNavigator();
        commands->addIcon("tbAddLine", "list-add", "添加行", [this] { addLine(); });
        commands->addIcon("tbDeleteLine", "list-remove", "删除行", [this] { runCommand(801); });
        addCommand("tbSave", "document-save", "保存[&S]", {}, [this] { save(false); });
        addCommand("tbDelete", "edit-delete", "删除[&D]", {}, [this] {
            if (Confirm(this, "您确信要删除全部药品吗?") &&
                attempt(this, "删除失败！", [this] { queue_.clear(); }))
                inform(this, "删除成功！");
            // Runs whatever the answer was: after clear() the grid has no line left to type in.
            ensureLine();
        });
        if (queue_.hasBarCodes())
            addCommand("tbGenerate", "view-barcode", "生成[&G]", {}, [this] { generate(); });
        addCommand("tbPrint", "document-print", "打印[&P]", {}, [this] {
            const double count = queue_.rows.sum("SL");
            // The order matters: a failed save stops the printing, the question comes from 300
            // labels on (299 pass without it), and report() is evaluated only after both.
            if (save(true) &&
                (count < 300 || Confirm(this, QString("一共%1张，您确信要打印吗？").arg(count))) &&
                printReport(this, GetDocumentPrintFormat(kind_.code), report()))
                inform(this, "打印完成！");
        });
        addCommand("tbPrintFormat", "configure", queue_.hasBarCodes() ? "格式[&M]" : "格式[&G]", {},
                   [this] { DesignPrintFormat(this, "DJ", kind_.code); });
        addColumnsCommand();
        addCommand("tbHotKey", "input-keyboard", "热键[&H]", {}, [keys] { keys->edit(); });
        addExit();
    }

    QWidget* sources() {
        auto *departments = new ChoiceBox, *categories = new ChoiceBox;
        departments->setChoices(choicesOf(LoadDepartmentList({.withSections = false})));
        departments->setValue(queue_.department);
        // Rows already listed get the prices of the new department; their quantities stay, since
        // renew() carries them over.
        connect(departments, &ChoiceBox::valueChanged, this, [this, departments] {
            queue_.department = departments->value();
            queue_.renew();
            ensureLine();
        });
        categories->setChoices(choicesOf(LoadCodeList("BM_YPLB", true)));
        categories->setValue("%");
        departments->setMinimumWidth(170);
        categories->setMinimumWidth(150);
        limit_ = new QCheckBox(kind_.limit);
        limit_->setFocusPolicy(Qt::TabFocus); // the next drug is typed where the cursor was
        limit_->setChecked(FormDM->DefaultIni.flag(kind_.code, "Limit", true));
        QList<QWidget*> row{new QLabel("部门："),
                            departments,
                            new QLabel("类别："),
                            categories,
                            limit_,
                            namedButton("btGenerate", kind_.fromStock, [this, categories] {
                                const WaitCursor cursor;
                                dropEmptyLine();
                                // A '%' is taken out of the choice because addFromStock() makes
                                // the LIKE pattern itself.
                                queue_.addFromStock(categories->chosen().remove('%'), limit_->isChecked());
                                ensureLine();
                                grid->focusCell("YPBM"); // the next drug begins a line
                            })};
        if (queue_.hasBarCodes())
            row << namedButton("btReference", "从[采购入库单]中提取药品[&K]", [this] { takeReceipt(); });
        return rowOf(row << nullptr);
    }

    void buildGrid() {
        QList<GridColumn> columns{
            {"XH"},   {.field = "YPBM", .editable = true, .button = CellButton::WhenCurrent},
            {"YPMC"}, {"YPGG"},
            {"JXMC"}, {"SCCJ"},
            {"JLDW"}, {.field = "SL", .editable = true, .entersDown = true},
            {"PFJ"},  {"LSJ"},
            {"HYJ"}};
        if (queue_.hasBarCodes())
            columns.insert(2, {.field = "YPTM", .editable = true});
        grid->setDataset(&queue_.rows);
        grid->setColumns(columns);
        LoadGridLayout(grid, kind_.code);
        grid->setFooter("YPMC", {"SL"});
        grid->entryRule = [this](Row row, const QString& field, const QString& text) {
            return enter(row, field, text.trimmed());
        };
        grid->changed = [this](Row, const QString& field) {
            if (field == "YPBM") // the next code would become this one's bar code at once
                grid->setCurrentField("SL");
        };
        grid->buttonPressed = [this](Row, const QString&) { pickDrugs(); };
        grid->activated = [this](Row, const QString&) { runCommand(404); };
        grid->beginsRow = "YPBM";
        grid->pastEnd = [this] { addLine(); };
    }

    // Decides what a typed text means. A text in YPBM, or in YPTM on a line without a drug, is
    // searched for and the drug found fills the line. In YPTM on a line that has a drug it becomes
    // that drug's bar code. Anything else, such as a quantity, is taken as it is.
    EntryResult enter(const Row& row, const QString& field, const QString& text) {
        const bool isDrug = field == "YPBM" || (field == "YPTM" && row.isEmpty("YPBM"));
        if (field == "YPTM" && !isDrug) { // the next drug may have been scanned into it
            const QString known = row.text("YPTM");
            // Asks only when a bar code would be replaced; a drug's first one is stored without a
            // question.
            if (!known.isEmpty() && !Confirm(this, "[" + row.text("YPMC") + "]的条码将由[" + known +
                                                       "]改为[" + text + "]，您确信吗?"))
                return refused;
            // Throws when another drug has this bar code, so the text is returned for the cell
            // only after it has been stored.
            queue_.setBarCode(row, text);
        }
        if (!isDrug)
            return text;
        if (text.isEmpty())
            return refused;
        const Dataset found = FindDrugs(text);
        if (found.isEmpty())
            throw Failure("无符合条件的药品！");
        const RowView drug = PickDrugFromResults(this, found);
        if (!drug)
            return refused;
        queue_.describe(row, drug.text("BM"));
        // The typed text may have been just a search text, so the answer is what describe() put in
        // this field: the code in YPBM or the bar code in YPTM.
        return row.value(field);
    }

    // The first drug goes into the current line, replacing what is there; each further one gets a
    // new line. This relies on addLine() making its row the current one.
    void pickDrugs() {
        const QStringList chosen = ChooseDrugs(this);
        for (qsizetype i = 0; i < chosen.size(); ++i) {
            if (i > 0)
                addLine();
            queue_.describe(queue_.rows.current(), chosen[i]);
        }
        if (!chosen.isEmpty())
            grid->setCurrentField("SL");
    }

    // Shared by the hot keys, the delete button and the grid. 402 opens the drug picker, 404 shows
    // pictures, 409 searches the list and 801 deletes the line. A line is made current first
    // because the branches work on it.
    void runCommand(int command) {
        ensureLine();
        Dataset& rows = queue_.rows;
        if (command == 402) {
            grid->focusCell("YPBM");
            grid->pressButton();
        } else if (command == 404 && !rows.current().isEmpty("YPBM")) {
            ShowDrugPictures(this, rows.current().text("YPBM"));
        } else if (command == 409) {
            const Row before = rows.current();
            SearchInDocument(this, rows);
            // The cursor moves to the quantity only when the search ended on another line.
            if (!(rows.current() == before))
                grid->focusCell("SL");
        } else if (command == 801) {
            rows.remove(rows.current());
            ensureLine();
            grid->focusCell("YPBM");
        }
    }

    // addLine() calls this before it appends, so lines without a drug don't pile up.
    void dropEmptyLine() {
        if (const Row empty = queue_.rows.find({{"YPBM", ""}}))
            queue_.rows.remove(empty);
    }
    void addLine() {
        dropEmptyLine();
        const Row row = queue_.rows.append();
        row.set("XH", queue_.rows.count());
        queue_.rows.setCurrent(row);
        grid->focusCell("YPBM");
    }
    // To be called after anything that may empty or replace the rows: it adds a line when there is
    // none and picks the first when none is current.
    void ensureLine() {
        if (queue_.rows.isEmpty())
            addLine();
        else if (!queue_.rows.current())
            queue_.rows.setCurrent(queue_.rows.at(0));
    }

    bool save(bool silently) {
        const bool saved = saveBy([this] { queue_.save(); }, silently);
        // Needed after a success too: saving leaves out lines without a drug, so a queue with
        // nothing else comes back empty.
        ensureLine();
        return saved;
    }

    void takeReceipt() {
        TFormCX_RKD form;
        showModally(this, form, {1100, 520});
        if (form.chosen.isEmpty())
            return;
        dropEmptyLine();
        queue_.addFromReceipt(form.chosen);
        ensureLine();
        grid->focusCell("YPBM");
    }

    void generate() {
        if (!Confirm(this, generationRule))
            return;
        // Names of the drugs whose bar code differs from the one inStoreBarCode() would give. The
        // same drug may stand in several lines, hence the removal of duplicates.
        QStringList coded; // by their manufacturers
        for (int i = 0; i < queue_.rows.count(); ++i)
            if (const RowView row = queue_.rows.at(i);
                !row.isEmpty("YPTM") && row.text("YPTM") != inStoreBarCode(row.text("YPBM")))
                coded << row.text("YPMC");
        coded.removeDuplicates();
        const QString more = coded.size() > 1 ? QString("等%1种药品").arg(coded.size()) : QString();
        // One question covers them all; with three names it shows the first and "等3种药品". A "no"
        // doesn't cancel: drugs without a bar code still get one.
        const bool replaces =
            coded.isEmpty() || Confirm(this, "[" + coded.value(0) + "]" + more +
                                                 "已有条码，也要替换吗？替换后扫描原条码将找不到该药品。");
        const QStringList refusals = queue_.generateBarCodes(replaces);
        // Stores the list with its new codes; the drugs' own records were written by
        // generateBarCodes() already.
        save(true);
        if (!refusals.isEmpty())
            ShowLongMessage(this, "提示：", "以下药品没有生成条码：", refusals.join('\n'));
    }

    Report report() {
        dropEmptyLine();
        // Prices and names may have changed since the rows were listed, so they are read again
        // before the labels are copied from them.
        queue_.renew();
        const Dataset labels = queue_.copies();
        // Comes before the test below, so that the grid has its line back when that throws.
        ensureLine();
        if (labels.isEmpty())
            throw Failure("没有需要打印的药品！");
        // The callback captures this form, so the report must not be used after the form is gone.
        // Labels of one drug repeat, so its shelf is looked up once, at the first label that asks
        // for HWBH, and then taken from the hash that the callback carries.
        return {.title = kind_.caption,
                .lines = labels,
                .value = [this, shelves = QHash<QString, QString>()](
                             const QString& name, const RowView& line) mutable -> std::optional<QVariant> {
                    if (name != "HWBH" || !line)
                        return {};
                    const QString drug = line.text("YPBM");
                    if (!shelves.contains(drug))
                        shelves.insert(drug, queue_.shelfOf(drug));
                    return shelves.value(drug);
                }};
    }

    const LabelKind& kind_;
    LabelQueue queue_;
    QCheckBox* limit_;
};

} // namespace

// Each call builds a separate form, whose queue reads the user's stored rows during construction.
QWidget* barCodeLabelWindow(QWidget* parent) {
    return new LabelForm(barCodeLabels, parent);
}

QWidget* priceTagWindow(QWidget* parent) {
    return new LabelForm(priceTags, parent);
}
