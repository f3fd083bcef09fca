/*
 * Builds the window for a stock count on top of the general storehouse form: a layout says what is
 * shown and typed, and the form adds line tools, a check box and two ways to generate the lines.
 * The figures live in the Stocktaking document, which the form reaches through count() and reads
 * again on refresh. The generating buttons settle the cell being typed and require the header
 * before they run, inside edit. For a report, completeReport swaps the cost for the price that
 * staff answer at.
 */
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "stock/counting/countdialogs.h"
#include "stock/storehouseform.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

DocumentLayout stocktakingLayout() {
    DocumentLayout layout{.name = "TFormKC_PDD", .caption = "盘点单"};
    layout.header = {{{.field = "RQ", .caption = "日期："},
                      departmentBox("部门：", "BMBM", {.withSections = false}),
                      remarkBox()},
                     {storehouseBox(), handlerBox("库管员：")}};
    layout.columns << GridColumn{.field = "NB"} << pickedColumn("YPBM")
                   << shownColumns({"YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ"}) << pickedColumn("SCPH")
                   << typedColumn("SCRQ") << typedColumn("YXQZ") << shownColumns({"JLDW", "ZMSL"})
                   << typedColumn("SPSL") << GridColumn{.field = "SL"} << typedColumn("DJ")
                   << typedColumn("JE") << shownColumns({"PDJ", "PDE", "KCJE"}) << typedColumn("HWBH")
                   << GridColumn{.field = "FLAG", .editable = true, .kind = CellKind::Check};
    for (const char* known : {"SCPH", "SCRQ", "YXQZ"}) // from the book: the count comes next
        layout.column(known).passedWhenFilled = true;
    layout.column("YXQZ").provenBy = "ZMSL"; // a batch that isn't in the book has only one reckoned from SCRQ
    layout.column("SPSL").takesSame = true;  // as many as in the book are a count, too
    layout.column("SPSL").entersDown = true;
    // Its column lies beyond the edge of a small screen.
    layout.footer = {authorBoxes() << shownBox("ZJE", "盈亏金额：")};
    layout.amountField = "ZJE";
    layout.posts = "库管岗";
    layout.scans = false;
    return layout;
}

class StocktakingForm : public StorehouseForm {
public:
    explicit StocktakingForm(QWidget* parent)
        : StorehouseForm(std::make_unique<Stocktaking>(), stocktakingLayout(), parent) {
        // It stays out of editing_, so refresh doesn't switch it by canEdit; a closed or unsaved
        // count is refused on the click instead.
        addLineTool("漏盘药品[&M]", "btMissed", [this] {
            if (!count().isOpen() || count().isNew())
                throw Failure("该先保存盘点单！");
            showMissedBatches(this, count());
        });
        editing_ << addLineTool("全选", "btSelectAll", [this] { count().selectAll(true); })
                 << addLineTool("全撤", "btSelectNone", [this] { count().selectAll(false); })
                 << addLineTool("实盘数量置为零", "btZero", [this] {
                        if (Confirm(this, "您确信要将实盘数量全部置为零吗?"))
                            count().countNothing();
                    });
        checksBook_ = new QCheckBox("[审核通过]时先验证[帐面数量]是否变化");
        // refresh sets the box from the document and the box writes back, but toggled fires only
        // on a change, so they don't go round in circles.
        connect(checksBook_, &QCheckBox::toggled, this, [this](bool on) { count().checksBook = on; });
        lineTools()->addWidget(checksBook_);
        placeBelowLines(buildWays());
        // The && can only hide: a column that was hidden already stays so whatever the price
        // column is.
        for (const char* field : {"PDJ", "PDE"})
            grid()->changeColumn(field, [this](GridColumn& column) {
                column.visible = column.visible && count().priceColumn() != "CBJJ";
            });
        grid()->changeColumn("PDJ", [](GridColumn& column) { column.decimals = FormDM->PriceDecimals; });
        grid()->setSortable(true);
        grid()->cellColour = [](const RowView& line, const QString& field) {
            return field == "SPSL" && line.flag("FLAG") ? QColor(0xff, 0xf3, 0xc4) : QColor();
        };
        // Comes last because it uses checksBook_ and editing_, and because the base constructor
        // can't reach this class's override.
        refresh();
    }

protected:
    void refresh() override {
        StorehouseForm::refresh();
        checksBook_->setChecked(count().checksBook);
        for (QWidget* widget : std::as_const(editing_))
            widget->setEnabled(canEdit());
    }
    void showCurrentLine() override {
        StorehouseForm::showCurrentLine();
        const RowView header = count().head(); // its totals are those of the selected lines
        grid()->setFooterTexts({{"SL", FormatNumber(FormDM->QtyDecimals, header ? header.number("ZSL") : 0)},
                                {"JE", FormatNumber(2, header ? header.number("ZJE") : 0)}});
    }
    // Where staff answer at a selling price, it takes the place of the cost, which not all of them may see. A
    // count from before that was chosen has none.
    void completeReport(Report& report) override {
        // A PDJ sum of zero is taken as having no such prices. The cost stays then, since swapping
        // would print zeros.
        if (count().priceColumn() == "CBJJ" || report.lines.sum("PDJ") == 0)
            return;
        // These three fields are about to hold the selling price, so the restriction on who sees
        // the cost is lifted from them, in the lines and in the header.
        const auto isNoCost = [](Column& column) {
            if (QStringList{"DJ", "JE", "ZJE"}.contains(column.name))
                column.see.clear();
        };
        report.lines.describe(isNoCost);
        report.header.describe(isNoCost);
        for (int i = 0; i < report.lines.count(); ++i) {
            const Row line = report.lines.at(i);
            line.set("DJ", line.value("PDJ"));
            line.set("JE", line.value("PDE"));
        }
        // The total must follow the swapped lines, so it is added up anew: PDE of -24 and 36 make
        // 12, in the report's amount and its header alike.
        report.amount = report.lines.sum("JE");
        report.header.at(0).set("ZJE", report.amount);
    }
    QStringList pickDrugs() override { return GoodsForm::pickDrugs(); } // also what the book has none of
    void runCommand(int command) override {
        // In a count that can't be edited, 409 goes to the base form as well.
        if (command != 409 || !canEdit())
            return StorehouseForm::runCommand(command);
        // A counted quantity goes through enter as text, so it meets the same checks as one typed
        // into SPSL.
        SearchInDocument(this, count().lines, [this](const Row& line, double counted) {
            edit([&] { count().enter(line, "SPSL", ShortestNumber(counted), asker()); });
        });
        showCurrentLine();
        grid()->focusCell("SPSL");
    }

private:
    Stocktaking& count() { return static_cast<Stocktaking&>(document()); }

    QPushButton* wayButton(const QString& text, const QString& name, const std::function<void()>& run) {
        auto* button = new QPushButton(text);
        button->setObjectName(name);
        button->setFocusPolicy(Qt::TabFocus); // the next count is typed where the cursor was
        connect(button, &QPushButton::clicked, this, [this, run] {
            // The open cell is settled first, since run may replace its line; if that fails, the
            // click does nothing. The header is required before run, so that a refusal leaves the
            // lines as they were.
            if (finishEntry(this))
                edit([&] {
                    count().requireHeaderForDrugs();
                    run();
                });
        });
        return button;
    }

    bool mayGenerate() {
        const Dataset& lines = count().lines;
        // No question when there is nothing to lose: no lines, or a single one without a drug. Two
        // lines ask, even when both are blank.
        return lines.isEmpty() || (lines.count() == 1 && lines.at(0).isEmpty("YPBM")) ||
               Confirm(this, "您确信要重新生成该盘点单明细吗?");
    }
    void generateFromSheet() {
        if (!mayGenerate())
            return;
        // Asked only when there are such counts, and a no still generates, without them. The
        // answer is set on each run, so an earlier yes doesn't linger.
        count().countUsedAgain(
            count().hasUsedCounts() &&
            Confirm(this, "盘点准备表中有药品的数量在上次盘点后没有改动。\n\n您要将它们也计入本单吗？"));
        if (count().generateFromSheet())
            grid()->focusCell("SPSL");
        else
            MsgBox(this, "盘点准备表中所有药品的实盘数量与帐面数量相同，恭喜你，盘点顺利完成！", "提示：",
                   QMessageBox::Information);
    }
    void generateFromBook() {
        if (!mayGenerate())
            return;
        // Made after the question, so the pointer looks busy only while the lines are generated.
        const WaitCursor wait;
        count().generateFromBook({category_->chosen(), shelf_->text().trimmed(), withEmpty_->isChecked()});
        grid()->focusCell("SPSL"); // what was counted is typed next
    }

    QWidget* buildWays() {
        category_->setChoices(choicesOf(LoadCodeList("BM_YPLB", true)));
        category_->setValue("%");
        shelf_->setObjectName("Edit_HWBH");
        // Set before the signal is connected, so that loading the kept choice doesn't write it
        // back.
        withEmpty_->setChecked(FormDM->DefaultIni.flag("PDD", "Show_FKC", false));
        connect(withEmpty_, &QCheckBox::toggled, this,
                [](bool on) { FormDM->DefaultIni.keep("PDD", "Show_FKC", on); });
        auto* ways = new QWidget;
        auto* row = new QHBoxLayout(ways);
        row->setContentsMargins({});
        const auto addWay = [row](const char* title, const QList<QWidget*>& parts) {
            auto* group = new QGroupBox(title);
            auto* inside = new QHBoxLayout(group);
            inside->setContentsMargins(5, 5, 5, 5);
            inside->setSpacing(4);
            for (QWidget* part : parts)
                inside->addWidget(part);
            row->addWidget(group);
        };
        addWay(
            "盘点方式一",
            {wayButton("<1> 登记盘点准备表", "btSheet", [this] { showCountSheet(this, count()); }),
             wayButton("<2> 根据盘点准备表生成盘点单明细", "btFromSheet", [this] { generateFromSheet(); })});
        addWay(
            "盘点方式二",
            {new QLabel("<1> 药品类别："), category_, new QLabel("货位编号："), shelf_, withEmpty_,
             wayButton("<2> 根据库存帐面数据生成盘点单明细", "btFromBook", [this] { generateFromBook(); })});
        // Qt disables children with their parent, so this one entry covers the buttons and fields
        // of both ways.
        editing_ << ways;
        return ways;
    }

    QCheckBox* checksBook_;
    QList<QWidget*> editing_;
    // These three exist before the constructor's body runs, which buildWays relies on. Qt moves
    // them into the group boxes when they are laid out.
    ChoiceBox* category_ = new ChoiceBox(this);
    QLineEdit* shelf_ = new QLineEdit(this);
    QCheckBox* withEmpty_ = new QCheckBox("含负库存药品", this);
};

} // namespace

QWidget* stocktakingForm(QWidget* parent) {
    return new StocktakingForm(parent);
}
