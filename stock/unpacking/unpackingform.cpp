/*
 * Shows the unpacking document, either as a window of its own with a full header or as a quick
 * dialog beside a sale. Whether a selling department is given decides both the layout and the
 * document's behaviour. Pickers, buttons and the definition dialog feed what the user chooses into
 * Unpacking, which makes the lines. The quick dialog passes its result back through a member that
 * showQuickUnpacking reads once the dialog has closed.
 */
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "stock/forms.h"
#include "stock/storehouseform.h"
#include "stock/unpacking/unpacking.h"

#include <QPushButton>
#include <QTimer>

namespace {

DocumentLayout unpackingLayout(bool quick) {
    DocumentLayout layout{.name = quick ? "TFormKC_CLD_POS" : "TFormKC_CLD", .caption = "拆零单"};
    layout.header = {
        {{.field = "YPBM", .caption = "拆零药品：", .span = 2, .button = "btTS", .nameField = "YPMC"},
         shownBox("YPGG", "规格："),
         shownBox("JXMC", "剂型："),
         shownBox("SCCJ", "生产厂家：")},
        {{.field = "SCPH", .caption = "生产批号：", .button = "btPH"},
         shownBox("YXQZ", "有效期至："),
         shownBox("JLDW", "单位："),
         {.field = "SL", .caption = "拆零数量：", .button = "btJGM"}}};
    // Beside a sale there are no boxes for date, department, storehouse and handler, so the
    // package's own two rows are the whole header.
    if (!quick)
        layout.header.prepend({{.field = "RQ", .caption = "日期："},
                               departmentBox(),
                               storehouseBox(),
                               handlerBox("拆 零 人："),
                               remarkBox(1)});
    layout.columns << shownColumns({"XH", "YPBM", "YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "SCPH",
                                    "YXQZ", "JLDW", "SL"})
                   << typedColumn("DJ") << typedColumn("JE") << typedColumn("HWBH");
    for (GridColumn& column : layout.columns) // beside a sale the quantity must be in sight
        column.visible = !quick || (column.field != "YPTM" && column.field != "CDMC");
    layout.sums = {"SL", "JE"};
    layout.footer = {authorBoxes()};
    layout.posts = "库管岗,销售岗";
    // Package and batch are reachable by two commands, one for the box itself and one for its
    // picker.
    layout.keys.insert({{201, {"YPBM"}},
                        {202, {"SCPH"}},
                        {203, {"SL"}},
                        {402, {"YPBM", KeyTarget::BoxPicker}},
                        {403, {"SCPH", KeyTarget::BoxPicker}}});
    layout.keyScope = quick ? "CLD_POS" : "";
    layout.scans = false;
    return layout;
}

class UnpackingForm : public StorehouseForm {
public:
    // Document and layout are built from the same department, so isQuick() and the boxes on show
    // agree. An empty department gives the full window.
    UnpackingForm(QWidget* parent, const QString& sellingDepartment = {}, const QString& package = {})
        : StorehouseForm(std::make_unique<Unpacking>(sellingDepartment),
                         unpackingLayout(!sellingDepartment.isEmpty()), parent),
          package_(package) {
        addLineTool("定义[&C]", "tbCL", [this] {
            if (!unpacking().isOpen())
                return;
            // The definition comes before generateLines(), which reads it as it stands then.
            // Without a package, or when editing isn't possible, the dialog can still be looked at
            // but the lines stay as they are.
            showUnpackingDefinition(this, unpacking().head().text("YPBM"));
            if (canEdit() && !unpacking().head().isEmpty("YPBM"))
                unpacking().generateLines();
        });
        if (unpacking().isQuick())
            connect(findChild<QPushButton*>("btOK"), &QPushButton::clicked, this, [this] { handOver(); });
        // A virtual call from the base constructor doesn't reach the override below, so the state
        // of the batch box is first set here.
        refresh();
    }

    // Empty unless handOver() has run on an audited document, which is how the caller tells a
    // finished unpacking from a dialog that was merely closed.
    std::optional<Unpacked> unpacked;

protected:
    void refresh() override {
        StorehouseForm::refresh();
        // Follows the base refresh so that this setting has the last word. The batch can be typed
        // just while the document is open and the header's CB is A.
        headerForm()->setReadOnly("SCPH", !unpacking().isOpen() || unpacking().head().text("CB") != "A");
    }

    void beginEntry() override {
        headerForm()->focusBox("YPBM");
        // The exchange below empties package_ as the timer takes its value, so a second call
        // merely sets the focus and doesn't enter the caller's package again.
        if (package_.isEmpty())
            return;
        // Once the dialog is there, so that a refusal stands before it.
        QTimer::singleShot(0, this, [this, package = std::exchange(package_, {})] {
            focusAudit();
            edit([&] { unpacking().enterPackage(package, DrugSearch::Code, asker()); });
        });
    }

    void runCommand(int command) override {
        // Command 404 never reaches the base: without a package it does nothing, instead of
        // showing pictures for something else.
        if (command != 404)
            StorehouseForm::runCommand(command);
        else if (unpacking().isOpen() && !unpacking().head().isEmpty("YPBM")) // the package, not a loose drug
            ShowDrugPictures(this, unpacking().head().text("YPBM"), unpacking().stockDepartment());
    }

    bool seesStock() override { return !unpacking().isQuick() || hasOtherRight("POS_SEE_KCSL"); }

    // Any field other than YPBM and SL ends in the batch picker, so a further header button needs
    // a branch of its own before it. In a quick document the storehouse is empty, which leaves the
    // search open to the whole department.
    void headerButton(const QString& field) override {
        const QString department = unpacking().stockDepartment(),
                      storehouse = unpacking().searchedStorehouse();
        if (field == "YPBM") {
            unpacking().requireHeaderForDrugs();
            for (const QString& code :
                 ChooseStockDrugs(this, {.department = department,
                                        .storehouse = storehouse,
                                        .documentKind = unpacking().isQuick() ? "CLD_POS" : "CLD",
                                        .single = true}))
                unpacking().enterPackage(code, DrugSearch::Code, asker());
        } else if (field == "SL") {
            if (unpacking().head().flag("JG"))
                InputSupervisionCodesOut(this, unpacking().goods.codes, unpacking().head(),
                                         unpacking().head(), unpacking().codes);
        } else if (const auto batch = ChooseBatch(this, department, storehouse,
                                                  unpacking().head().text("YPBM"), "CLD", seesStock())) {
            // The storehouse goes along with the batch, because an empty one would let the batch
            // be taken from any storehouse.
            unpacking().enterPackageBatch(batch->batch, batch->storehouse);
        }
    }

private:
    // The cast holds because the constructor gives the base an Unpacking.
    Unpacking& unpacking() { return static_cast<Unpacking&>(document()); }

    void handOver() {
        // A click that didn't lead to an audited document leaves the dialog open for correction.
        if (!unpacking().isAudited())
            return;
        if (!FormDM->ShowSuccessMessage) // else it has been said
            MsgBox(this, "审核通过成功！", "提示：", QMessageBox::Information);
        // The sale gets back the package and just the first loose drug with its batch, even if the
        // definition has several.
        const RowView first = unpacking().lines.at(0);
        unpacked = {unpacking().head().text("YPBM"), first.text("YPBM"), first.text("SCPH")};
        close();
    }

    QString package_; // of the caller's line, until it is entered
};

} // namespace

QWidget* unpackingForm(QWidget* parent) {
    return new UnpackingForm(parent);
}

// An empty department is replaced by the user's, since an empty one would bring up the full
// window. The form lives on the stack, so its result is copied out before it is destroyed.
std::optional<Unpacked> showQuickUnpacking(QWidget* owner, const QString& department, const QString& drug) {
    UnpackingForm form(nullptr, department.isEmpty() ? FormDM->UserDeptCode : department, drug);
    form.setMinimumSize(1200, 440);
    showInDialog(owner, form);
    return form.unpacked;
}
