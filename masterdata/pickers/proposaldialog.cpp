/*
 * Shows a dialog with filters and a grid in which a proposal can be generated and then accepted.
 * What distinguishes one proposal from another, such as its numbers, columns and the function that
 * finds the drugs, comes with the ProposalDialog. generate() reads the boxes, remembers the
 * numbers for the workstation and puts the answer of `propose` into `drugs`, which the grid shows
 * and askForProposal hands back after OK. The ProposalDialog is kept by reference and must live as
 * long as the form, and its `propose` must be set.
 */
#include "masterdata/pickers/proposaldialog.h"

#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/lists.h"

// QtyDecimals is read at the call, so such columns can be made only once FormDM is there.
GridColumn proposalQuantity(const QString& field, const QString& caption) {
    return {.field = field, .caption = caption, .width = 76, .decimals = FormDM->QtyDecimals};
}

QList<GridColumn> stockLimitColumns() {
    return {proposalQuantity("MAXSL", "库存数量|最高"), proposalQuantity("MINSL", "库存数量|最低"),
            proposalQuantity("KCSL", "库存数量|当前")};
}

namespace {

class ProposalForm : public QDialog {
public:
    ProposalForm(QWidget* owner, const ProposalDialog& kind, const QString& department)
        : QDialog(owner), kind_(kind) {
        setObjectName(kind.name);
        setWindowTitle(kind.caption);
        auto* commands = new CommandBar(this);
        commands->add("tbGenerate", "tools-wizard", "生成[&G]", [this] { generate(); });
        commands->add("tbOK", "dialog-ok-apply", "确定[&O]", [this] { accept(); });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { reject(); });
        auto* column = new QVBoxLayout(this);
        column->addWidget(commands);
        column->addLayout(makeFilters(department));
        column->addWidget(makeGrid(), 1);
        if (!kind.hint.isEmpty())
            column->addWidget(new QLabel(kind.hint));
        resize(1180, 560);
        EnterAsTab(this);
    }

    Dataset drugs;

private:
    QLayout* makeFilters(const QString& department) {
        auto* row = new QHBoxLayout;
        const auto addBox = [&](const QString& caption, const Dataset& list, const QString& value) {
            auto* box = new ChoiceBox;
            box->setMinimumWidth(170);
            box->setChoices(choicesOf(list));
            box->setValue(value);
            row->addWidget(new QLabel(caption));
            row->addWidget(box);
            return box;
        };
        department_ = addBox("部门：", LoadDepartmentList({.withSections = kind_.withSections, .all = true}),
                             department);
        category_ = addBox("药品类别：", LoadCodeList("BM_YPLB", true), "%");
        // Without a period caption `period_` stays null, and generate() passes an empty Period.
        if (!kind_.period.isEmpty()) {
            row->addWidget(period_ = new PeriodBar(kind_.period));
            period_->begin("本月");
        }
        // numbers_ gets one box for each of kind_.numbers in the same order; generate() pairs them
        // by index.
        for (const ProposalDialog::Number& number : kind_.numbers) {
            numbers_ << new WholeBox(FormDM->DefaultIni.text("DHD", number.key, number.preset));
            numbers_.last()->setFixedWidth(60);
            row->addWidget(new QLabel(number.before));
            row->addWidget(numbers_.last());
            row->addWidget(new QLabel(number.after));
        }
        row->addStretch();
        return row;
    }
    QWidget* makeGrid() {
        QList<GridColumn> columns = {{.field = "BM", .caption = "药品编码", .width = 90},
                                     {.field = "TM", .caption = "药品条码", .width = 110},
                                     {.field = "MC", .caption = "药品名称", .width = 160},
                                     {.field = "GG", .caption = "规格", .width = 90},
                                     {.field = "JXMC", .caption = "剂型", .width = 60},
                                     {.field = "CDMC", .caption = "产地", .width = 50},
                                     {.field = "SCCJ", .caption = "生产厂家", .width = 110},
                                     {.field = "JLDW", .caption = "单位", .width = 40}};
        columns << kind_.columns << GridColumn{.field = "PZWH", .caption = "批准文号", .width = 140};
        // The grid is given the address of `drugs`, so a new proposal must be assigned to that
        // same object.
        auto* grid = new DataGrid(&drugs, columns);
        grid->setSortable(false);
        grid->setFooter("MC", {});
        return grid;
    }
    void generate() {
        const WaitCursor wait;
        QList<std::optional<double>> numbers;
        for (int i = 0; i < numbers_.size(); ++i) {
            bool isNumber = false;
            // Full-width input becomes plain, and the Chinese full stop, which the normalization
            // leaves alone, becomes a decimal point: "１２。５" is read as 12.5.
            const QString typed =
                numbers_[i]->text().normalized(QString::NormalizationForm_KC).trimmed().replace("。", ".");
            const double value = typed.toDouble(&isNumber);
            numbers << (isNumber && std::isfinite(value) ? std::optional(value) : std::nullopt);
            if (!numbers.last() && kind_.period.isEmpty()) // the box shows what counts
                numbers_[i]->setText(kind_.numbers[i].preset);
            // Kept at each run, so a later cancel doesn't undo it. Input that isn't a number is
            // replaced by the preset, with which the box then begins next time.
            FormDM->DefaultIni.keep("DHD", kind_.numbers[i].key,
                                    numbers.last() ? typed : kind_.numbers[i].preset);
        }
        // Comes last: if `propose` throws, the former rows stay. Otherwise the new ones replace
        // them altogether.
        drugs = kind_.propose(
            {department_->value(), category_->value(), period_ ? period_->period() : Period(), numbers});
    }

    const ProposalDialog& kind_;
    ChoiceBox *department_, *category_;
    PeriodBar* period_ = nullptr;
    QList<QLineEdit*> numbers_;
};

} // namespace

// OK without a generated proposal gives an empty dataset too, so the caller can't tell it from a
// cancel.
Dataset askForProposal(QWidget* owner, const ProposalDialog& dialog, const QString& department) {
    ProposalForm form(owner, dialog, department);
    return runDialog(form) ? form.drugs : Dataset();
}
