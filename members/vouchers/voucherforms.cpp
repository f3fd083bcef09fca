/*
 * Shows the window that manages batches of cash vouchers and the dialogs it opens. The main form
 * lists the batches issued in a chosen period; moving through them, or changing the state filter,
 * fetches the numbers of the current batch beside the list. Adding and editing open a dialog
 * around a VoucherBatch, which holds the rules for entry and saving, and afterwards the list is
 * loaded again at the batch the dialog last showed. The edit dialog shares the list with the main
 * form and moves its current row.
 */
#include "members/vouchers/voucherforms.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/choicebox.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "members/optionsrowform.h"
#include "members/vouchers/voucherbatch.h"

#include <QBoxLayout>
#include <QLabel>

namespace {

void editOptions(QWidget* owner) {
    QList<QList<FieldBox>> lines = {
        {{"DJQ_QY", "启用代金券促销", FieldKind::Check}},
        {{"DJQ_DZ", "特价(不打折)药品除外", FieldKind::Check}, {"DJQ_HY", "仅适用于会员", FieldKind::Check}},
        {{"DJQ_JF", "允许积分", FieldKind::Check}, {"DJQ_BH", "忽略代金券编号", FieldKind::Check}}};
    // Tier 1 is kept in DJQ_MZJE1 and DJQ_DKJE1, tier 5 in DJQ_MZJE5 and DJQ_DKJE5.
    for (int tier = 1; tier <= 5; ++tier)
        lines.append({{QString("DJQ_MZJE%1").arg(tier), "消费金额满："},
                      {QString("DJQ_DKJE%1").arg(tier), "抵扣金额："}});
    lines.append({{.span = 2, .widget = new QLabel("消费金额从上至下应由小到大填写")}});
    OptionsRowForm form("TFormDJQ_Option", "代金券选项", lines);
    showModally(owner, form);
}

// Edits one batch at a time. The copy in opened_ is what the rows looked like when last opened or
// saved; comparing the two tells whether there is something to lose.
class TFormDJQ_Add : public ListForm {
public:
    // Without a list it issues a new batch.
    explicit TFormDJQ_Add(Dataset* list)
        : ListForm("TFormDJQ_Add", list ? "代金券信息－编辑" : "代金券信息－新增", nullptr),
          batch(list ? list->current().text("PH") : QString()) {
        addCommand("btSave", "document-save", "保存(&S)", {}, [this] {
            if (saveBy([this] { batch.save(); })) {
                // Taken before closing, so that the saved rows no longer count as unsaved changes.
                opened_ = batch.rows;
                close();
            }
        });
        if (list) {
            addCommand("btPrior", "go-up", "上移(&U)", {}, [this, list] { step(*list, -1); });
            addCommand("btNext", "go-down", "下移(&D)", {}, [this, list] { step(*list, 1); });
        }
        addExit();
        grid->hide();
        // The vouchers of a stored batch already exist as rows of their own, so its count, first
        // number and batch number are locked.
        const bool fixed = list != nullptr;
        auto* boxes = new FieldForm(
            &batch.rows, {{{.field = "MC", .caption = "名    称：", .span = 2}},
                          {{.field = "MZ",
                            .caption = "面    值：",
                            .kind = FieldKind::Combo,
                            .choices = choicesOf({"2", "5", "10", "20", "50", "100"}),
                            .freeText = true}},
                          {{"QQ", "效    期："}, {"ZQ", "－"}},
                          {{.field = "SL", .caption = "发行数量：", .readOnly = fixed}},
                          {{.field = "QH", .caption = "起止号码：", .readOnly = fixed},
                           {.field = "ZH", .caption = "－", .readOnly = true}},
                          {{.field = "PH", .caption = "批    号：", .readOnly = fixed}},
                          {{"RQ", "发行日期："}, {.field = "CZY", .caption = "操 作 员：", .readOnly = true}},
                          {{.field = "BZ", .caption = "备    注：", .span = 2}}});
        boxes->entryRule = [this](Row, const QString& field, const QString& text) -> EntryResult {
            return batch.enter(field, text);
        };
        column->addWidget(boxes);
        if (!list)
            column->addWidget(new QLabel("为了避免不同批次的代金券编号重复，建议起止号码以批号开头。"));
        EnterAsTab(this);
        setFocusProxy(boxes->box("MC"));
    }

    VoucherBatch batch;

protected:
    bool hasUnsavedChanges() const override { return !batch.rows.sameRows(opened_); }

private:
    void step(Dataset& list, int direction) {
        // Ends the entry in the open field first, so that text still being typed counts as a
        // change.
        finishEntry(this);
        if (hasUnsavedChanges() && !Confirm(this, "数据还没有保存，您确信要放弃吗？"))
            return;
        // Stops at the ends of the list: at the first row, up gives -1, which becomes 0, and the
        // same batch is opened again.
        list.setCurrent(
            list.at(std::clamp(list.positionOf(list.current()) + direction, 0, list.count() - 1)));
        batch.open(list.current().text("PH"));
        opened_ = batch.rows;
    }

    // Declared after batch, because members are initialised in this order and the copy needs rows
    // that are already open.
    Dataset opened_ = batch.rows;
};

class TFormDJQ_Main : public ListForm {
public:
    explicit TFormDJQ_Main(QWidget* parent) : ListForm("FormDJQ_Main", "代金券管理", parent) {
        addCommand("tbHZ", "view-refresh", "汇总[&H]", {},
                   [this] { load(batches_.current() ? batches_.current().text("PH") : QString()); });
        addCommand("tbAdd", "list-add", "新增[&A]", {}, [this] { edit(nullptr); });
        addCommand("tbEdit", "document-edit", "编辑[&M]", {}, [this] {
            if (batches_.current())
                edit(&batches_);
        });
        addCommand("tbDelete", "list-remove", "删除[&D]", {}, [this] { remove(); });
        addCommand("tbOption", "configure", "选项[&X]", {}, [this] { editOptions(this); });
        addExportAndPrint(windowTitle());
        addExit();
        period_->begin("今年");
        state_->setValue("%");
        showRows(batches_, {{.field = "MC", .width = 170},
                            {"RQ"},
                            {"SL"},
                            {"MZ"},
                            {.field = "PH", .visible = false},
                            {"QH"},
                            {"ZH"},
                            {"QQ"},
                            {"ZQ"},
                            {.field = "CZY", .width = 70},
                            {.field = "BZ", .width = 140}});
        auto* numbers = new DataGrid(&numbers_, {{"HM", "代金券编号"}, {"ID", "销售单编号"}});
        numbers->setObjectName("DBGridEh2");
        numbers->setFixedWidth(290);
        total_->setObjectName("lbTotal");
        column->addWidget(rowOf({period_, nullptr, new QLabel("显示类型："), state_, total_}));
        auto* halves = new QHBoxLayout;
        halves->addWidget(grid, 1);
        halves->addWidget(numbers);
        column->addLayout(halves, 1);
        grid->moved = [this] { showNumbers(); };
        connect(state_, &ChoiceRow::valueChanged, this,
                [this] { attempt(this, {}, [this] { showNumbers(); }); });
        EnterAsTab(this);
    }

private:
    void load(const QString& chosen = {}) {
        const Condition issued = period_->condition("RQ");
        // Noted before the rows are replaced: if the chosen batch is not in the new list, the same
        // position is taken instead.
        const int place = batches_.positionOf(batches_.current());
        batches_.open(*FormDM->MainConnection, "DJQ_ZB", issued.sql, issued.values, "PH");
        if (const Row row = batches_.find({{"PH", chosen}}))
            batches_.setCurrent(row);
        else
            batches_.setCurrentAt(place);
        showNumbers();
    }

    void showNumbers() {
        const RowView batch = batches_.current();
        // Emptied first, so that no numbers of another batch remain when the list has no current
        // row.
        numbers_.close();
        total_->clear();
        if (!batch)
            return;
        Condition where{"PH = ?", {batch.value("PH")}};
        if (state_->value() != "%")
            where += {"ZT = ?", {state_->value().toInt()}};
        numbers_.open(*FormDM->MainConnection, "DJQ_MX", where.sql, where.values, "HM");
        // Counts what the filter lets through: 100 numbers shown at an MZ of 5 give 500, but with
        // 30 of them used, the filter for used ones gives 150.
        total_->setText(QString("( 共%1 张 ; 面值 %2 )")
                            .arg(numbers_.count())
                            .arg(ShortestNumber(snapped(batch.number("MZ") * numbers_.count()))));
    }

    void edit(Dataset* list) {
        TFormDJQ_Add form(list);
        const QString before = batches_.current() ? batches_.current().text("PH") : QString();
        showModally(this, form);
        // The edit dialog may have stepped to another batch, so its last one is chosen. A new
        // batch left without a number returns to the former row.
        const QString issued = form.batch.head().text("PH");
        load(issued.isEmpty() ? before : issued);
    }

    void remove() {
        if (!batches_.current())
            return;
        const QString batch = batches_.current().text("PH");
        // Asked before the question, so that nobody confirms a removal that would be refused.
        // removeBatch() asks again, as a voucher may be used while the question is open.
        requireUnused(batch);
        if (!Confirm(this, "您确信要删除当前行吗?"))
            return;
        removeBatch(batch);
        // The tables are already changed; this only takes the row out of the loaded list, without
        // a new query for the batches.
        batches_.remove(batches_.current());
        batches_.acceptChanges();
        showNumbers();
    }

    Dataset batches_ = Dataset::ofTable("DJQ_ZB"), numbers_ = Dataset::ofTable("DJQ_MX");
    PeriodBar* period_ = new PeriodBar("发行日期：");
    ChoiceRow* state_ = new ChoiceRow({{"%", "全部"}, {"0", "未使用"}, {"1", "已使用"}});
    QLabel* total_ = new QLabel;
};

} // namespace

QWidget* cashVoucherWindow(QWidget* parent) {
    return new TFormDJQ_Main(parent);
}
