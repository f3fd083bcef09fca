/*
 * Offers three ways of proposing what to order and runs the dialog they share. Each kind is data:
 * captions, number boxes, extra columns and a function that makes the proposal. The dialog builds
 * its filters and grid from the kind, generate turns the entries into a scope, a period and a list
 * of numbers, and the kind's function answers the rows. Those rows stay in the dialog's public
 * dataset, which the grid shows and askForProposal hands over once the user accepts.
 */
#include "purchase/orders/proposaldialog.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/lists.h"

// The list is built at the first call and kept until the program ends, so references to its kinds
// stay valid while a dialog uses them. The decimals of the quantity columns are read at that first
// call too, and a later change of the setting doesn't reach them.
const QList<ProposalKind>& proposalKinds() {
    using Numbers = QList<std::optional<double>>;
    const auto amount = [](const char* field, const char* caption) {
        return GridColumn{.field = field, .caption = caption, .width = 76, .decimals = FormDM->QtyDecimals};
    };
    static const QList<ProposalKind> kinds = {
        {.name = "TFormCG_DHD_ReferMX",
         .item = "MenuItem_Model",
         .caption = "根据数学模型生成订单",
         .key = "A",
         .hasPeriod = true,
         .numbers = {{"XS", "系数：", "0.75"}},
         .columns = {amount("XSDHSL", "期间销售|订货数量"), amount("XSCKSL", "期间销售|出库数量"),
                     amount("SJKCSL", "当前实际|库存数量"), amount("CGDHSL", "在途采购|订货数量")},
         .hint = "数学模型：建议订货数量=(期间销售订货数量+期间销售出库数量)×系数-当前实际库存数量-"
                 "在途采购订货数量",
         .propose =
             [](const ProposalScope& scope, const Period& period, const Numbers& numbers) {
                 // Without a valid coefficient it counts as 0: sales then ask for nothing, and
                 // only negative stock or a negative quantity on its way leads to a proposal.
                 // Stock of -3 with nothing on its way still proposes 3.
                 return proposeByModel(scope, period, numbers[0].value_or(0));
             }},
        {.name = "TFormCG_DHD_ReferXS",
         .item = "MenuItem_Sales",
         .caption = "根据期间销售数量生成订单",
         .key = "B",
         .numbers = {{"Days2", "根据近", "30", "天销售数量生成"},
                     {"KCSL2", "库存数量<", "", "(值为空时不限制)"}},
         .propose =
             [](const ProposalScope& scope, const Period&, const Numbers& numbers) {
                 // Text that is no number means 30 days. Clamping before the conversion keeps the
                 // value within what an int can hold, and the fraction is cut off: -5 becomes 0,
                 // 7.9 becomes 7 and 1000000 becomes 36500.
                 return proposeBySales(scope, int(std::clamp(numbers[0].value_or(30), 0.0, 36500.0)),
                                       numbers[1]);
             }},
        {.name = "TFormCG_DHD_ReferKC",
         .item = "MenuItem_Stocks",
         .caption = "根据最高与最低库存设置生成订单",
         .key = "C",
         .columns = {amount("MAXSL", "库存数量|最高"), amount("MINSL", "库存数量|最低"),
                     amount("KCSL", "库存数量|当前")},
         .propose = [](const ProposalScope& scope, const Period&,
                       const Numbers&) { return proposeByLimits(scope); }},
    };
    return kinds;
}

namespace {

// Modal and used once. It keeps a reference to its kind, so the kind has to outlive it.
class ProposalDialog : public QDialog {
public:
    ProposalDialog(QWidget* owner, const ProposalKind& kind, const QString& supplier,
                   const QString& department)
        : QDialog(owner), kind_(kind), supplier_(supplier) {
        setObjectName(kind.name);
        setWindowTitle(kind.caption);
        auto* commands = new CommandBar(this);
        commands->add("tbGenerate", "tools-wizard", "生成[&G]", [this] { generate(); });
        // Accepting doesn't generate anything. If the user never pressed the generate button,
        // drugs is still empty and the caller gets no rows.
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

    // The grid holds a pointer to this dataset, so generate assigns new rows to it and never puts
    // another object in its place.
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
        department_ = addBox("部门：", LoadDepartmentList({.withSections = false, .all = true}), department);
        // The % stands for all categories; the query then leaves the condition on the category
        // out.
        category_ = addBox("药品类别：", LoadCodeList("BM_YPLB", true), "%");
        if (kind_.hasPeriod) {
            // The period begins as the current month up to the business date: on the 17th it runs
            // from the 1st to the 17th.
            const QDate today = FormDM->BusinessDate;
            row->addWidget(period_ = new PeriodBar);
            period_->setPeriod({{today.year(), today.month(), 1}, today});
        }
        // The boxes are made in the order of kind_.numbers. generate relies on that when it pairs
        // box i with key i, and so do the propose functions, which read their numbers by position.
        for (const ProposalKind::Number& number : kind_.numbers) {
            numbers_ << new QLineEdit(FormDM->DefaultIni.text("DHD", number.key, number.preset));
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
        // What the proposal was worked out from stands between the drug's description and the
        // result, so the user can check the quantity by reading along the row.
        columns << kind_.columns
                << GridColumn{.field = "DHSL",
                              .caption = "建议订货|数量",
                              .width = 76,
                              .decimals = FormDM->QtyDecimals}
                << GridColumn{.field = "DHDJ",
                              .caption = "建议订货|单价",
                              .width = 70,
                              .decimals = FormDM->PriceDecimals,
                              .cost = true}
                << GridColumn{.field = "PZWH", .caption = "批准文号", .width = 140};
        auto* grid = new DataGrid(&drugs, columns);
        grid->setSortable(false);
        grid->setFooter("MC", {});
        return grid;
    }
    // Reads every box, stores the entries for the next time and replaces the rows of an earlier
    // run. It may be pressed again after the filters have changed.
    void generate() {
        const WaitCursor wait;
        QList<std::optional<double>> numbers;
        for (int i = 0; i < numbers_.size(); ++i) {
            bool isNumber = false;
            const double value = numbers_[i]->text().toDouble(&isNumber);
            // An empty or unreadable box becomes no value, which is not the same as 0: for the
            // stock limit, empty means no limit, while 0 is a limit. The finite test turns away
            // text such as inf, which parses as a double.
            numbers << (isNumber && std::isfinite(value) ? std::optional(value) : std::nullopt);
            // The test asks whether there is a value, so an entered 0 is stored as typed. For an
            // invalid entry the preset is stored, and the next dialog opens with that; the text in
            // the box stays as it is.
            FormDM->DefaultIni.set("DHD", kind_.numbers[i].key,
                                   numbers.last() ? numbers_[i]->text() : kind_.numbers[i].preset);
        }
        // Kinds without a period have no period bar and pass an empty Period, which their
        // functions ignore.
        drugs = kind_.propose({department_->value(), category_->value(), supplier_},
                              period_ ? period_->period() : Period(), numbers);
    }

    const ProposalKind& kind_;
    const QString supplier_;
    ChoiceBox *department_, *category_;
    // Stays null unless the kind asks for a period; generate tests it.
    PeriodBar* period_ = nullptr;
    QList<QLineEdit*> numbers_;
};

} // namespace

Dataset askForProposal(QWidget* owner, const ProposalKind& kind, const QString& supplier,
                       const QString& department) {
    ProposalDialog dialog(owner, kind, supplier, department);
    // After a cancel the generated rows are dropped and an empty dataset is returned, so callers
    // need no separate test for a cancel.
    return runDialog(dialog) ? dialog.drugs : Dataset();
}
