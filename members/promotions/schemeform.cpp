/*
 * Edits a department's gift promotions in a modal window, with a grid of schemes above and a box
 * with the terms of the current one below. The box stacks two pages, one for a single drug and one
 * for a combination, and both write to the same rows as the grid, so nothing is copied between
 * them. Dataset notifications lead to showKind(), which picks the page and the title. Another
 * department can be chosen once mayLeave() agrees, and its rows then replace the ones shown.
 */
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/fieldform.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/gridprint.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"
#include "masterdata/records/codetableform.h"
#include "members/listform.h"
#include "members/promotions/promotionforms.h"
#include "members/promotions/schemes.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <QLabel>
#include <QStackedLayout>

namespace {

// Shared by the editing grid and printTerms(), which inserts its own column at index 2, right
// after MC. Reordering the first entries moves the printed terms too.
const QList<GridColumn> columns = {
    {.field = "BM", .width = 90, .editable = true},
    {.field = "MC", .width = 280, .editable = true},
    {.field = "LX",
     .width = 90,
     .editable = true,
     .kind = CellKind::Pick,
     .choices = {{"0", "单品"}, {"1", "组合"}}},
    {.field = "QSSJ", .editable = true},
    {.field = "JZSJ", .editable = true},
    {.field = "JP", .width = 130, .editable = true, .passedWhenFilled = true},
    {.field = "QY_FLAG", .editable = true, .kind = CellKind::Check, .passedWhenFilled = true}};

class TFormZL_ZPCX : public CodeTableForm, private DatasetListener {
public:
    TFormZL_ZPCX() : CodeTableForm(std::make_unique<SchemeRows>(), columns, "TFormZL_ZPCX") {
        // The old action marks the place: the new one is inserted before it, and the old one can
        // be deleted only after that.
        QAction* import = commands()->findChild<QAction*>("tbImport");
        commands()->insertAction(import, commands()->add("tbJP", "view-refresh", "简拼[&J]", [this] {
            for (int i = 0; i < rows().rows.count(); ++i)
                SetInitials(rows().rows.at(i));
        }));
        delete import;
        // Found before its replacement is added, because both are called "tbPrint" and a later
        // search by name could return either.
        QAction* print = commands()->findChild<QAction*>("tbPrint");
        commands()->insertAction(
            print, commands()->add("tbPrint", "document-print", "打印[&P]", [this] { printTerms(); }));
        delete print;
        auto* column = static_cast<QBoxLayout*>(layout());
        column->insertWidget(1, rowOf({new QLabel("部门："), departmentBox(), nullptr}));
        // The order of these two calls gives the page numbers that showKind() uses: 0 for a single
        // drug, 1 for a combination.
        pages_->addWidget(singleDrugPage());
        pages_->addWidget(combinationPage());
        definition_->setLayout(pages_);
        column->addWidget(definition_);
        grid()->pastEnd = [this] { // on to what the scheme gives, not to another scheme
            if (!scheme() || grid()->currentField() == grid()->beginsRow) // after a deletion
                return add();
            // LX "0" leads to the first box of the single drug page, any other value to that of
            // the combination page. The box is found by its object name, so a renamed field has to
            // be changed here as well.
            const char* const first = scheme().text("LX") == "0" ? "MZSL" : "JE1";
            focusWhole(definition_->findChild<QLineEdit*>(first));
        };
        // SchemeRows opened "ALL" in its own constructor, before anyone listened, so the first
        // showKind() has to be called by hand.
        rows().rows.listen(this);
        showKind();
    }
    // The rows are held by the base class, which is destroyed after this part of the object.
    // Without this they would keep a pointer to a listener that is gone.
    ~TFormZL_ZPCX() override { rows().rows.unlisten(this); }

private:
    // Tests false when no row is current, as in a department without schemes. showKind() disables
    // the definition box then, so its fields can't be entered without a row.
    Row scheme() { return rows().rows.current(); }

    // Works on a temporary copy with the extra column NR, so the generated text doesn't get into
    // the rows that are edited and saved. Changes not yet saved are printed, since the copy is
    // made from the rows in memory.
    void printTerms() {
        QList<Column> fields = rows().rows.columns();
        fields << Column{.name = "NR", .caption = "促销内容"};
        Dataset schemes(fields);
        for (int i = 0; i < rows().rows.count(); ++i) {
            const Row row = schemes.append();
            row.copyFrom(rows().rows.at(i));
            row.set("NR", termsOf(row));
        }
        QList<GridColumn> printed = columns;
        printed.insert(2, {.field = "NR", .width = 300});
        PrintGrid(this, DataGrid(&schemes, printed), "赠品促销方案");
    }

    QWidget* departmentBox() {
        auto* box = new ChoiceBox;
        box->setObjectName("ComboBox_BM");
        box->setChoices(choicesOf(LoadDepartmentList({.withSections = false, .all = true})));
        // Chosen before the signal is connected, so it loads nothing: "%" stands for "ALL", which
        // SchemeRows has already opened.
        box->setValue("%");
        box->setMinimumWidth(200);
        // The lambda is mutable because it keeps the last accepted department in its own copy of
        // shown. A refused change puts that value back into the box; shown moves on after the
        // checks and before the rows are reloaded.
        connect(box, &ChoiceBox::valueChanged, this, [this, box, shown = box->value()]() mutable {
            if (Silence::isKept() || !mayLeave()) // who closes the window is asked there
                return box->setValue(shown);
            shown = box->value();
            attempt(this, {},
                    [&] { static_cast<SchemeRows&>(rows()).openDepartment(schemeDepartment(shown)); });
        });
        return box;
    }

    FieldForm* page(const QList<QList<FieldBox>>& lines) {
        auto* form = new FieldForm(&rows().rows, lines);
        // Text typed into ZPBM is a search, not a code. enterGift() writes the chosen drug into
        // the row, and the rule returns the row's new value, so the code replaces what was typed.
        // Without a choice the entry is refused. Other fields take their text as it is.
        form->entryRule = [this](Row row, const QString& field, const QString& text) -> EntryResult {
            return field != "ZPBM"                     ? EntryResult(text)
                   : enterGift(text, DrugSearch::Text) ? EntryResult(row.value(field))
                                                       : refused;
        };
        return form;
    }

    QWidget* singleDrugPage() {
        QWidget* clear = namedButton("btClear", "清空[&C]", [this] {
            if (scheme() && Confirm(this, "您确信要清空当前赠品促销方案吗?"))
                SchemeRows::clearRewards(scheme());
        });
        // ZPGG and SCCJ are read-only because setGift() fills them together with the code; typing
        // there could make them contradict the drug.
        FieldForm* form = page(
            {{{"MZSL", "数量满："},
              {"MZJE", "或者金额满："},
              {"YQFB", "按触发条件的整数倍数计算折扣金额", FieldKind::Check}},
             {{"ZSSL", "赠送本品 1.数量："},
              {"ZSJE", "2.金额："},
              {.field = "ZSZK", .caption = "3.折扣(0.1=减价10%)：", .decimals = 4}},
             {{.field = "ZPBM", .caption = "赠送其它：", .span = 2, .button = "btYP", .nameField = "ZPMC"},
              {"ZPSL", "赠品数量："}},
             {{.field = "ZPGG", .caption = "规格：", .readOnly = true},
              {.field = "SCCJ", .caption = "生产厂家：", .readOnly = true},
              {.widget = clear}}});
        // The dialog hands back codes, hence the search by code, while typed text is looked up by
        // DrugSearch::Text. Closing it without a choice leaves the gift as it was.
        form->buttonPressed = [this](const QString&) {
            if (const QStringList chosen = ChooseDrugs(this, {.single = true}); !chosen.isEmpty())
                enterGift(chosen.first(), DrugSearch::Code);
        };
        return form;
    }

    QWidget* combinationPage() {
        QList<QList<FieldBox>> lines;
        // Field names are put together from the tier, so tier 2 edits JE2 and ZS2. termsOf()
        // builds them the same way.
        for (const QString tier : {"1", "2", "3"})
            lines.append({{"JE" + tier, tier + ".金额满："}, {"ZS" + tier, "减："}});
        return columnOf({page(lines), new QLabel("提示：触发条件从1到3的金额应由小到大填写。")}, nullptr);
    }

    // True when the gift was set or taken away, false when the search had results but none was
    // picked. Empty text skips the search and clears the gift. A search without results throws
    // before the row is touched.
    bool enterGift(const QString& text, DrugSearch::By by) {
        const Dataset found = text.isEmpty() ? Dataset() : FindDrugs(text, {.by = by});
        if (!text.isEmpty() && found.isEmpty())
            throw Failure("无符合条件的药品！");
        const RowView drug = found.isEmpty() ? RowView() : PickDrugFromResults(this, found);
        if (drug || text.isEmpty())
            SchemeRows::setGift(scheme(), drug);
        return drug || text.isEmpty();
    }

    // Runs on row changes as well as on a change of the current row, because editing LX or MC in
    // the grid must switch the page or the title at once. Without a scheme it shows page 0,
    // disabled.
    void showKind() {
        const bool isCombination = scheme() && scheme().text("LX") != "0";
        pages_->setCurrentIndex(isCombination);
        definition_->setEnabled(bool(scheme()));
        definition_->setTitle(
            QString("促销方案定义(%1) - %2")
                .arg(scheme() ? scheme().text("MC") : QString(), isCombination ? "组合促销" : "单品促销"));
    }
    void datasetReset() override { showKind(); }
    void rowInserted(int) override { showKind(); }
    void rowRemoved(int) override { showKind(); }
    void rowChanged(int) override { showKind(); }
    void currentRowChanged() override { showKind(); }

    // Both are made without a parent. The constructor puts them into the form's layout, which
    // makes Qt their owner.
    QGroupBox* definition_ = new QGroupBox;
    QStackedLayout* pages_ = new QStackedLayout;
};

} // namespace

void editSchemes(QWidget* owner) {
    TFormZL_ZPCX form;
    showModally(owner, form, {960, 600});
}
