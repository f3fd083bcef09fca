/*
 * Lists the audited sales with prescription drugs, shows the lines of the current one below, and
 * lets the user give it a prescription or a different one. retrieve() fills the upper grid by the
 * filters, and showCurrent() follows the selection, reloading the lines and renaming the action.
 * registerForCurrent() has a prescription chosen, leaves checking and storing to
 * registerPrescription(), and then calls showCurrent() again. Both grids read datasets owned by
 * the form, so a reload assigns to these and leaves the grids in place.
 */
#include "sales/prescriptions/soldform.h"

#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/lists.h"
#include "sales/prescriptions/listforms.h"
#include "sales/prescriptions/sold.h"

#include <QAction>
#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>

namespace {

// The fields are those that salesNeedingPrescriptions() selects. It also brings DWBM, which has no
// column here but is needed to choose a prescription.
const QList<GridColumn> saleColumns = {{"ID", "单据编号"},
                                       {.field = "RQ", .caption = "开单日期", .kind = CellKind::Moment},
                                       {"BMMC", "部门"},
                                       {"DWMC", "客户"},
                                       {"ZSL", "总数量"},
                                       {.field = "ZJE", .caption = "总金额", .right = "SEE_CB"},
                                       {"ID_CFD", "处方单号", 130},
                                       {"ZDR", "制单人"},
                                       {"SHR", "审核人"},
                                       {"BZ", "备注"}};

// DJ and JE are bound to the same right as ZJE above; otherwise the amounts could be read off the
// lines.
const QList<GridColumn> lineColumns = {{"XH"},
                                       {"YPBM"},
                                       {"YPMC"},
                                       {"YPGG"},
                                       {"JXMC"},
                                       {"CDMC"},
                                       {"SCCJ"},
                                       {"SCPH"},
                                       {"SCRQ"},
                                       {"YXQZ"},
                                       {"JLDW"},
                                       {"SL", "数量"},
                                       {.field = "DJ", .right = "SEE_CB"},
                                       {.field = "JE", .right = "SEE_CB"},
                                       {"JS", "整件数"},
                                       {"SS", "散装数"}};

class TFormXS_CF_BDCF : public QWidget {
public:
    explicit TFormXS_CF_BDCF(QWidget* parent) : QWidget(parent) {
        setObjectName("TFormXS_CF_BDCF");
        setWindowTitle("处方登记");
        auto* commands = new CommandBar(this);
        commands->add("btnSummary", "view-refresh", "汇总[&H]", [this] { retrieve(); });
        // Has no caption yet: showCurrent() gives it text and shortcut to suit the selected sale.
        register_ = commands->add("btnCmd", "document-edit", {}, [this] { registerForCurrent(); });
        commands->add("btnExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });

        auto* column = new QVBoxLayout(this);
        column->addWidget(commands);
        column->addLayout(buildFilters());
        DataGrid* sales = buildGrid("DBGridEh1", sales_, saleColumns);
        sales->moved = [this] { showCurrent(); };
        DataGrid* lines = buildGrid("DBGridEh2", lines_, lineColumns);
        lines->setFooterTexts({{"YPBM", "合  计"}});
        lines->setFooter("YPBM", {"SL", "JE"});
        column->addWidget(sales, 3);
        column->addWidget(lines, 2);
        setFocusProxy(sales);
        EnterAsTab(this);
        retrieve();
    }

private:
    // Changing a filter does not reload the list; the new values count at the next retrieve(). At
    // first only sales still without a prescription are shown.
    QLayout* buildFilters() {
        department_->setObjectName("DBLookupComboboxEh_BM");
        department_->setChoices(choicesOf(LoadDepartmentList({.all = true})));
        department_->setValue("%");
        department_->setMinimumContentsLength(14);
        onlyWithout_->setObjectName("CheckBox1");
        onlyWithout_->setChecked(true);
        auto* row = new QHBoxLayout;
        for (QWidget* part :
             std::initializer_list<QWidget*>{period_, new QLabel("部    门："), department_, onlyWithout_})
            row->addWidget(part);
        row->addStretch(1);
        return row;
    }

    DataGrid* buildGrid(const QString& name, Dataset& rows, const QList<GridColumn>& columns) {
        auto* grid = new DataGrid(&rows, columns);
        grid->setObjectName(name);
        // Goes through the action and not straight to registerForCurrent(): a disabled QAction
        // ignores trigger(), so nothing happens while no sale is selected.
        grid->activated = [this](Row, const QString&) { register_->trigger(); };
        return grid;
    }

    void retrieve() {
        const WaitCursor wait;
        sales_ =
            salesNeedingPrescriptions(period_->period(), department_->value(), onlyWithout_->isChecked());
        showCurrent();
    }

    void showCurrent() {
        const RowView sale = sales_.current();
        lines_ = linesOfSale(sale ? sale.text("ID") : QString());
        const bool hasOne = sale && !sale.isEmpty("ID_CFD");
        register_->setText(hasOne ? "重选处方[C]" : "登记处方[D]");
        // Changes together with the text, so that the letter in brackets is the one that works:
        // Alt+C where ID_CFD is filled, Alt+D where it is empty.
        register_->setShortcut(Qt::ALT | (hasOne ? Qt::Key_C : Qt::Key_D));
        register_->setEnabled(bool(sale));
    }

    void registerForCurrent() {
        // There is a row here, because the action is enabled only with a current sale.
        const Row sale = sales_.current();
        const QString prescription = ChoosePrescription(this, sale.text("DWBM"));
        if (prescription.isEmpty() ||
            !attempt(this, "操作失败！", [&] { registerPrescription(sale, prescription); }))
            return;
        // The row already has the new number. The list is not read again, so even with the filter
        // for missing prescriptions on, the sale stays in view until the next retrieve() and can
        // be given another one.
        showCurrent();
        MsgBox(this, "操作成功！", "提示：", QMessageBox::Information);
    }

    Dataset sales_ = Dataset::ofTable("XSD_ZB"), lines_ = Dataset::ofTable("XSD_MX");
    PeriodBar* period_ = new PeriodBar("日期范围：");
    ChoiceBox* department_ = new ChoiceBox;
    QCheckBox* onlyWithout_ = new QCheckBox("仅显示未登记单据");
    QAction* register_;
};

} // namespace

QWidget* newPrescriptionSalesList(QWidget* parent) {
    return new TFormXS_CF_BDCF(parent);
}
