#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/lockedrows.h"
#include "stock/forms.h"
#include "stock/storehouseform.h"
#include "stock/unpacking/unpacking.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>

namespace {

class DefinitionDialog : public QDialog {
public:
    DefinitionDialog(QWidget* owner, const RowView& drug) : QDialog(owner), package_(drug.text("BM")) {
        setObjectName("TFormYPSplit");
        setWindowTitle("药品拆零定义 － 品名：" + drug.text("MC") + " 单位：" + drug.text("JLDW"));
        rows_.open(*FormDM->MainConnection, "YP_SPLIT", "YPBM = ?", {package_}, "SPLIT_YPBM");
        auto* commands = new CommandBar(this);
        commands->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
        commands->add("tbAddLine", "list-add", "添加行[&A]", [this] { addRow(); });
        commands->add("tbDeleteLine", "list-remove", "删除行[&D]", [this] {
            if (rows_.current())
                rows_.remove(rows_.current());
            grid_->focusCell("SPLIT_YPBM");
        });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { reject(); });
        QList<GridColumn> columns = {{.field = "SPLIT_YPBM",
                                      .caption = "拆零药品|编码",
                                      .editable = true,
                                      .button = CellButton::Always},
                                     {.field = "YPMC", .caption = "拆零药品|名称"}};
        columns << shownColumns({"YPGG", "JXMC", "CDMC", "SCCJ", "JLDW"}) << typedColumn("SPLIT_NUM")
                << GridColumn{.field = "CBBL", .width = 120, .editable = true};
        grid_ = new DataGrid(&rows_, columns, this);
        grid_->entryRule = [this](Row row, const QString& field, const QString& text) {
            if (field != "SPLIT_YPBM")
                return EntryResult(text);
            return enterDrug(row, text, DrugSearch::Text) ? EntryResult(row.value(field)) : refused;
        };
        grid_->pastEnd = [this] { addRow(); };
        grid_->beginsRow = "SPLIT_YPBM";
        grid_->buttonPressed = [this](Row row, const QString&) {
            for (const QString& code : ChooseDrugs(this, {.single = true}))
                if (enterDrug(row, code, DrugSearch::Code))
                    grid_->setCurrentField("SPLIT_NUM");
        };
        auto* column = new QVBoxLayout(this);
        column->addWidget(commands);
        column->addWidget(new QLabel("提示：当[分摊成本比例]为空或0时,系统自动取平均数补填"));
        column->addWidget(grid_, 1);
        resize(960, 380);
    }

    void reject() override {
        finishSilently(this);
        if (!rows_.hasChanges() || Confirm(this, "数据还没有保存，您确信要退出吗？"))
            QDialog::reject();
    }

private:
    void addRow() {
        rows_.setCurrent(rows_.append());
        grid_->focusCell("SPLIT_YPBM");
    }

    bool enterDrug(const Row& row, const QString& text, DrugSearch::By by) {
        const Dataset found = FindDrugs(text, {.by = by});
        if (found.isEmpty())
            throw Failure("无符合条件的药品！");
        const RowView drug = PickDrugFromResults(this, found);
        if (drug)
            enterLooseDrug(rows_, row, package_, drug);
        return bool(drug);
    }

    void save() {
        if (const Row last = rows_.at(rows_.count() - 1);
            last && last.isEmpty("SPLIT_YPBM") && last.number("SPLIT_NUM") == 0)
            rows_.remove(last); // begun by Enter, and left empty
        if (attemptChecked(
                this, "保存失败！", [this] { saveDefinition(rows_, package_); },
                [this](const CheckFailure& failure) { grid_->focusCell(failure.field); }))
            MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
    }

    const QString package_;
    Dataset rows_;
    DataGrid* grid_;
};

} // namespace

void showUnpackingDefinition(QWidget* owner, const QString& drug) {
    if (LacksMenuRight(owner, "ZL_YP", "药品资料"))
        return;
    const Dataset found = keyedRows(*FormDM->MainConnection, "BM_YP", {{drug}});
    if (found.isEmpty())
        return;
    DefinitionDialog dialog(owner, found.at(0));
    runDialog(dialog);
}
