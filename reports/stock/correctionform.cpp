/*
 * Lets one stock row be edited by hand in a dialog. A StockCorrection reads the row and holds it;
 * the entry boxes write straight into its dataset and report each changed field back, so that it
 * can recalculate the figures that depend on it. Saving goes through the same object, which checks
 * the row and stores it.
 */
#include "reports/stock/correctionform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "reports/stock/corrections.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>

namespace {

class TFormKC_KCTZ : public QDialog {
public:
    TFormKC_KCTZ(QWidget* owner, const DrugScope& row)
        : QDialog(owner), correction_({row.department, row.storehouse, row.drug, row.batch}) {
        setObjectName("TFormKC_KCTZ");
        setWindowTitle(QString("库存调整[部门:%1][仓库:%2][品名:%3]")
                           .arg(row.departmentName, row.storehouseName, row.drugName));
        // Needs the current row that correction_ has set while being constructed: describeBoxes
        // reads it to choose the lines.
        boxes_ = new FieldForm(&correction_.stock, describeBoxes());
        boxes_->changed = [this](const QString& field) { correction_.fieldChanged(field); };
        auto* formula = new QLabel("可用数量=库存数量-预订数量-借出数量+借入数量");
        formula->setObjectName("lbMessage");

        auto* buttons = new QHBoxLayout;
        buttons->addWidget(formula, 1);
        addButton(buttons, "BitBtn1", "保存(&S)", [this] { save(); });
        addExitButton(buttons, "BitBtn2", "退出(&E)", [this] { reject(); });
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(boxes_);
        layout->addLayout(buttons);
        setMinimumWidth(640); // for the caption
        boxes_->focusBox("KCSL");
        EnterAsTab(this);
    }

private:
    QList<QList<FieldBox>> describeBoxes() const {
        QList<QList<FieldBox>> lines = {
            {{"KCSL", "库存数量："}, {"CBJJ", "成本均价："}, {"KCJE", "库存金额："}},
            {{"YDSL", "预订数量："}, {"JCSL", "借出数量："}, {"JRSL", "借入数量："}},
            {{.field = "KYSL", .caption = "可用数量：", .readOnly = true},
             {.field = "SCPH", .caption = "生产批号：", .readOnly = true},
             {"HWBH", "货位编号："}}};
        // StockCorrection::save demands a date under YXQX > 0 too, so a row without this box must
        // not come to need one.
        if (correction_.stock.current().integer("YXQX") > 0)
            lines << QList<FieldBox>{{"YXQZ", "有效期至："}};
        return lines;
    }

    void save() {
        // An entry that finishEntry turns down is not saved, and the success message needs both
        // steps to succeed.
        if (boxes_->finishEntry() && attempt(this, "保存失败！", [this] { correction_.save(); }))
            MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
    }

    StockCorrection correction_;
    FieldForm* boxes_;
};

} // namespace

void correctStock(QWidget* owner, const DrugScope& row) {
    if (LacksRight(owner, "KCTZ") || !hasOtherRight("SEE_CB"))
        return;
    // Constructing the dialog reads the row and throws a Failure if it is gone or has no
    // storehouse.
    TFormKC_KCTZ dialog(owner, row);
    runDialog(dialog);
}
