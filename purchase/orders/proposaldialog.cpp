#include "purchase/orders/proposaldialog.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/lists.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>

namespace {

std::optional<double> numberIn(const QLineEdit* box) {
    bool isNumber = false;
    const double number = box->text().toDouble(&isNumber);
    return isNumber && std::abs(number) < 1e9 ? std::optional(number) : std::nullopt;
}

class ProposalDialog : public QDialog {
public:
    ProposalDialog(QWidget* owner, const QString& supplier, const QString& department) : QDialog(owner) {
        auto* commands = new CommandBar(this);
        ChoiceBox* departments =
            addChoice("部门：", LoadDepartmentList({.withSections = false, .all = true}), department);
        ChoiceBox* categories = addChoice("药品类别：", LoadCodeList("BM_YPLB", true), "%");
        grid_ = new DataGrid(this);
        commands->add("tbGenerate", "view-refresh", "生成[&G]", [=, this] {
            const WaitCursor wait;
            rows = generate_({departments->value(), categories->value(), supplier});
        });
        commands->add("tbOK", "dialog-ok", "确定[&O]", [this] { accept(); });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { reject(); });
        auto* column = new QVBoxLayout(this);
        column->addWidget(commands);
        column->addLayout(inputs);
        column->addWidget(grid_, 1);
        resize(1240, 600);
    }

    // A box whose text the workstation remembers.
    QLineEdit* addSetting(const QString& caption, const QString& key, const QString& preset) {
        auto* box = new QLineEdit(FormDM->DefaultIni.text("DHD", key, preset));
        box->setObjectName("Edit_" + key);
        box->setFixedWidth(60);
        inputs->addWidget(new QLabel(caption));
        inputs->addWidget(box);
        connect(this, &QDialog::finished, box, [=] { FormDM->DefaultIni.set("DHD", key, box->text()); });
        return box;
    }

    void describe(const QString& name, const QString& caption,
                  const QList<std::pair<QString, QString>>& figures,
                  std::function<Dataset(const ProposalScope&)> generate) {
        setObjectName(name);
        setWindowTitle(caption);
        generate_ = std::move(generate);
        inputs->addStretch();
        QList<GridColumn> columns;
        for (const char* field : {"YPBM", "YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "PZWH", "JLDW"})
            columns << GridColumn{.field = field};
        for (const auto& [field, title] :
             figures +
                 QList<std::pair<QString, QString>>{{"DHSL", "建议订货|数量"}, {"DHDJ", "建议订货|单价"}}) {
            const bool isPrice = field == "DHDJ";
            columns << GridColumn{.field = field,
                                  .caption = title,
                                  .width = title.contains('|') ? 70 : 130,
                                  .decimals = isPrice ? FormDM->PriceDecimals : FormDM->QtyDecimals,
                                  .cost = isPrice};
            rows.addColumn({.name = field, .type = FieldType::Decimal});
        }
        grid_->setDataset(&rows);
        grid_->setColumns(columns);
        grid_->setFrozenColumns(3);
        EnterAsTab(this);
    }

    Dataset rows = Dataset::ofTable("SHD_MX");
    QHBoxLayout* const inputs = new QHBoxLayout;

private:
    ChoiceBox* addChoice(const QString& caption, const Dataset& choices, const QString& value) {
        auto* box = new ChoiceBox;
        box->setMinimumWidth(160);
        box->setChoices(choicesOf(choices));
        box->setValue(value);
        inputs->addWidget(new QLabel(caption));
        inputs->addWidget(box);
        return box;
    }

    DataGrid* grid_;
    std::function<Dataset(const ProposalScope&)> generate_;
};

void describeModel(ProposalDialog& dialog) {
    auto* period = new PeriodBar;
    const QDate today = FormDM->BusinessDate;
    period->setPeriod({today.addDays(1 - today.day()), today});
    dialog.inputs->addWidget(period);
    const QLineEdit* coefficient = dialog.addSetting("系数：", "XS", "0.75");
    dialog.layout()->addWidget(new QLabel(
        "数学模型：建议订货数量=(期间销售订货数量+期间销售出库数量)×系数-当前实际库存数量-在途采购订货数量"));
    dialog.describe("TFormCG_DHD_ReferMX", "根据数学模型生成订单",
                    {{"XSDHSL", "期间销售订货数量"},
                     {"XSCKSL", "期间销售出库数量"},
                     {"SJKCSL", "当前实际库存数量"},
                     {"CGDHSL", "在途采购订货数量"}},
                    [=](const ProposalScope& scope) {
                        return proposeByModel(scope, period->period(), numberIn(coefficient).value_or(0));
                    });
}

void describeSales(ProposalDialog& dialog) {
    QLineEdit* days = dialog.addSetting("根 据 近", "Days2", "30");
    dialog.inputs->addWidget(new QLabel("天销售数量生成"));
    QLineEdit* threshold = dialog.addSetting("库存数量<", "KCSL2", {});
    threshold->setToolTip("值为空时不限制");
    dialog.describe("TFormCG_DHD_ReferXS", "根据期间销售数量生成订单", {}, [=](const ProposalScope& scope) {
        if (!numberIn(days))
            days->setText("30");
        if (!numberIn(threshold))
            threshold->clear();
        return proposeBySales(scope, int(*numberIn(days)), numberIn(threshold));
    });
}

} // namespace

Dataset ChooseProposal(QWidget* owner, Proposal proposal, const QString& supplier,
                       const QString& department) {
    ProposalDialog dialog(owner, supplier, department);
    if (proposal == Proposal::Model)
        describeModel(dialog);
    else if (proposal == Proposal::Sales)
        describeSales(dialog);
    else
        dialog.describe("TFormCG_DHD_ReferKC", "根据最高与最低库存设置生成订单",
                        {{"MAXSL", "库存数量|最高"}, {"MINSL", "库存数量|最低"}, {"KCSL", "库存数量|当前"}},
                        proposeByLimits);
    Dataset needed = Dataset::ofTable("DHD_MX");
    if (!runDialog(dialog))
        return needed;
    dialog.rows.sort("YPBM");
    for (int i = 0; i < dialog.rows.count(); ++i) {
        const Row row = needed.append();
        row.set("YPBM", dialog.rows.at(i).text("YPBM"));
        row.set("SL", dialog.rows.at(i).number("DHSL"));
    }
    return needed;
}
