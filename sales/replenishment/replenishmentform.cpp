#include "sales/replenishment/replenishmentform.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/formdialog.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/lists.h"
#include "sales/replenishment/replenishment.h"
#include "sales/salesform.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>

namespace {

QList<GridColumn> proposalColumns() {
    const auto quantity = [](const char* field, const char* caption) {
        return GridColumn{.field = field, .caption = caption, .width = 70, .decimals = FormDM->QtyDecimals};
    };
    return {{.field = "BM", .caption = "药品编码", .width = 90},
            {.field = "TM", .caption = "药品条码", .width = 110},
            {.field = "MC", .caption = "药品名称", .width = 160},
            {.field = "GG", .caption = "规格", .width = 90},
            {.field = "JXMC", .caption = "剂型", .width = 60},
            {.field = "CDMC", .caption = "产地", .width = 50},
            {.field = "SCCJ", .caption = "生产厂家", .width = 110},
            {.field = "JLDW", .caption = "单位", .width = 40},
            quantity("MAXSL", "库存数量|最高"),
            quantity("MINSL", "库存数量|最低"),
            quantity("KCSL", "库存数量|当前"),
            quantity("BHSL", "建议补货|数量"),
            {.field = "LSJ", .caption = "建议补货|单价", .width = 70, .cost = true},
            {.field = "PZWH", .caption = "批准文号", .width = 140}};
}

Dataset askForProposal(QWidget* owner, const QString& ownDepartment) {
    Dataset drugs;
    QDialog dialog(owner);
    dialog.setObjectName("TFormXS_BHDGenerate");
    dialog.setWindowTitle("根据库存设置生成补货单(在销售日期范围内必须有销售记录)");
    auto* filters = new QHBoxLayout;
    const auto addBox = [&](const QString& caption, const Dataset& list, const QString& value) {
        auto* box = new ChoiceBox;
        box->setMinimumWidth(170);
        box->setChoices(choicesOf(list));
        box->setValue(value);
        filters->addWidget(new QLabel(caption));
        filters->addWidget(box);
        return box;
    };
    const ChoiceBox* department = addBox("部门：", LoadDepartmentList({.all = true}), ownDepartment);
    const ChoiceBox* category = addBox("药品类别：", LoadCodeList("BM_YPLB", true), "%");
    auto* period = new PeriodBar("销售日期");
    const QDate today = FormDM->BusinessDate;
    period->setPeriod({{today.year(), today.month(), 1}, today});
    filters->addWidget(period);
    filters->addStretch();

    auto* commands = new CommandBar(&dialog);
    commands->add("tbGenerate", "tools-wizard", "生成[&G]", [&] {
        const WaitCursor wait;
        drugs = proposeReplenishment(department->value(), category->value(), period->period());
    });
    commands->add("tbOK", "dialog-ok-apply", "确定[&O]", [&] { dialog.accept(); });
    commands->add("tbExit", "application-exit", "退出[&E]", [&] { dialog.reject(); });
    auto* grid = new DataGrid(&drugs, proposalColumns());
    grid->setSortable(false);
    auto* column = new QVBoxLayout(&dialog);
    column->addWidget(commands);
    column->addLayout(filters);
    column->addWidget(grid, 1);
    dialog.resize(1180, 560);
    return runDialog(dialog) ? drugs : Dataset();
}

DocumentLayout describe() {
    QList<GridColumn> columns = lineDrugColumns();
    for (const QString field : {"SL", "DJ", "JE", "JS", "SS", "BZ"})
        columns << GridColumn{.field = field, .editable = true, .visible = field != "JS" && field != "SS"};
    return {.name = "TFormXS_BHD",
            .caption = "销售补货单",
            .header = {{departmentBox(),
                        handlerBox("经办人："),
                        {.field = "RQ", .caption = "日期："},
                        remarkBox(1)}},
            .columns = columns,
            .sums = {"SL", "JE", "JS", "SS"},
            .footer = {authorBoxes()},
            .amountField = "ZJE",
            .posts = "销售岗",
            .savesBeforeRight = true};
}

class TFormXS_BHD : public GoodsForm {
public:
    TFormXS_BHD() : GoodsForm(std::make_unique<Replenishment>(), describe(), nullptr) {
        addLineTool("根据库存设置生成补货单", "btGenerate", [this] {
            edit([this] { list().addProposed(askForProposal(this, list().stockDepartment())); });
        });
        refresh();
    }
    Replenishment& list() { return static_cast<Replenishment&>(document()); }
    void startFrom(const DepartmentDocument& order) {
        startNew();
        edit([&] { list().takeShortfall(order); });
    }
};

const QSize windowSize(1180, 600);

// Answers the stored document that was shown last.
QString show(QWidget* owner, const QString& number) {
    TFormXS_BHD form;
    showModally(owner, form, windowSize,
                [&] { number.isEmpty() ? form.startNew() : form.showDocument(number); });
    return form.list().isNew() ? QString() : form.documentNumber();
}

} // namespace

void showKeptReplenishment(QWidget* owner) {
    FormDM->DefaultIni.set("XSD", "ID_BHD", show(owner, FormDM->DefaultIni.text("XSD", "ID_BHD")));
}

void showReplenishment(QWidget* owner, const QString& number) {
    show(owner, number);
}

void showReplenishmentOf(QWidget* owner, const DepartmentDocument& order) {
    const QString made =
        FormDM->MainConnection->value("select min(ID) from BHD_ZB where ID_XDD = ?", {order.number()})
            .toString();
    if (!made.isEmpty())
        return showReplenishment(owner, made);
    TFormXS_BHD form;
    showModally(owner, form, windowSize, [&] { form.startFrom(order); });
}
