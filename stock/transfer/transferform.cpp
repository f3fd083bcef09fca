#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/ui/choicebox.h"
#include "core/ui/forms.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "stock/forms.h"
#include "stock/storehouseform.h"
#include "stock/transfer/transfer.h"

#include <QBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>

namespace {

DocumentLayout transferLayout() {
    DocumentLayout layout{.name = "TFormKC_DBD", .caption = "调拨单"};
    const FieldBox target = departmentBox("调入部门：", "DRBMBM", {.ofUser = false});
    const FieldBox level{.field = "SYJG",
                         .caption = "适用价格：",
                         .kind = FieldKind::Combo,
                         .name = "DBComboBox_JG",
                         .choices = choicesOf(PriceNameList(true))};
    layout.header = {{{.field = "RQ", .caption = "日期："},
                      departmentBox("调出部门：", "DCBMBM"),
                      storehouseBox("调出仓库：", "DCCKBM"),
                      handlerBox("库 管 员："),
                      remarkBox()},
                     {level, target, storehouseBox("调入仓库：", "DRCKBM")}};
    layout.columns << GridColumn{.field = "XH"} << pickedColumn("YPBM")
                   << shownColumns({"YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ"})
                   << GridColumn{.field = "PZWH", .visible = false} << pickedColumn("SCPH")
                   << GridColumn{.field = "SCRQ", .editable = FormDM->AllowNegativeStock}
                   << GridColumn{.field = "YXQZ", .editable = FormDM->AllowNegativeStock}
                   << GridColumn{.field = "JLDW"} << pickedColumn("SL") << typedColumn("DJ")
                   << typedColumn("JE") << shownColumns({"CBJJ", "DBCB", "DBCE"}) << typedColumn("JS")
                   << typedColumn("SS") << GridColumn{.field = "HWBH"};
    layout.sums = {"SL", "JE", "DBCB", "DBCE", "JS", "SS"};
    layout.footer = {{shownBox("ZDR", "制单人："), shownBox("SHR", "复核人：")}};
    layout.amountField = "ZJE";
    layout.posts = "库管岗";
    layout.keys.insert(131, {"DCBMBM"});
    layout.keys.insert(132, {"DRBMBM"});
    layout.reviewed = true;
    return layout;
}

class TransferForm : public StorehouseForm {
public:
    explicit TransferForm(QWidget* parent)
        : StorehouseForm(std::make_unique<Transfer>(), transferLayout(), parent) {
        auto* category = new ChoiceBox(this);
        category->setChoices(choicesOf(LoadCodeList("BM_YPLB", true)));
        category->setValue("%");
        all_ = addLineTool("全部调拨(&V)", "btALL", [this, category] {
            edit([&] { transfer().addCategory(category->chosen(), asker()); });
        });
        lineTools()->insertWidget(lineTools()->indexOf(all_), new QLabel("药品类别：", this));
        lineTools()->insertWidget(lineTools()->indexOf(all_), category);
        copies_ = addLineTool("参考[&K]", "tbCK", [] {});
        auto* menu = new QMenu(this);
        menu->addAction("入库单(&R)", this, [this] { copy("RKD", "采购入库单"); });
        menu->addAction("调拨单(&D)", this, [this] { copy("DBD", "调拨单"); });
        menu->addAction("补货单(&B)", this, [this] { copy("BHD", "销售补货单"); });
        connect(menu, &QMenu::aboutToShow, this, [this] { finishEntry(this); }); // as before each command
        copies_->setMenu(menu);
        state_->setObjectName("lbMessage");
        lineToolsMiddle()->addWidget(state_);
        refresh();
    }
    ~TransferForm() override {
        if (hasOtherRight("YJDB"))
            FormDM->DefaultIni.keep("DBD", "SYJG", transfer().level());
    }

protected:
    void refresh() override {
        StorehouseForm::refresh();
        const bool isOpen = transfer().isOpen();
        all_->setEnabled(canEdit());
        copies_->setEnabled(canEdit());
        state_->setText(isOpen && FormDM->TransferNeedsReceipt ? "【" + transfer().state() + "】"
                                                               : QString());
        if (!isOpen)
            return;
        headerForm()->setChoices("DCCKBM", choicesOf(LoadStorehouseList(transfer().stockDepartment())));
        headerForm()->setChoices("DRCKBM", choicesOf(LoadStorehouseList(transfer().targetDepartment())));
    }

    void runCommand(int command) override {
        const RowView line = transfer().lines.current();
        if (command == 410 && line)
            ShowDrugRecords(this, DrugRecords::Distribution,
                            {.drug = line.text("YPBM"), .drugName = line.text("YPMC")});
        else
            StorehouseForm::runCommand(command);
    }

    void completeReport(Report& report) override {
        report.value = [department = transfer().stockDepartment(), storehouse = transfer().storehouse()](
                           const QString& name, const RowView& line) -> std::optional<QVariant> {
            if (name != "KCSL" || !line)
                return {};
            return FormDM->MainConnection->value(
                "select sum(KCSL) from KC_KCDTB where BMBM = ? and CKBM = ? and YPBM = ?",
                {department, storehouse, line.text("YPBM")});
        };
    }

private:
    Transfer& transfer() { return static_cast<Transfer&>(document()); }

    void copy(const QString& code, const QString& title) {
        edit([&] {
            transfer().requireHeaderForDrugs();
            requireFilled(transfer().head(), "DRCKBM", "调入仓库");
            const QString number = ChooseReferenceDocument(
                this,
                {.table = code + "_ZB",
                 .title = title,
                 .department = code == "BHD" ? transfer().targetDepartment() : transfer().stockDepartment(),
                 .columns = {"RQ", "BMMC", "DCBMMC", "DRBMMC", "JBRMC", "ZSL", "ZY", "BZ"},
                 .toServe = code == "BHD"});
            if (number.isEmpty())
                return;
            code == "RKD" ? transfer().copyReceipt(number, asker())
                          : transfer().copyQuantities(code + "_MX", number, asker());
        });
    }

    QPushButton *all_, *copies_;
    QLabel* state_ = new QLabel(this);
};

} // namespace

QWidget* transferForm(QWidget* parent) {
    return new TransferForm(parent);
}
