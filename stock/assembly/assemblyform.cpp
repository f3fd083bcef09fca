/*
 * Lays out the window for assembling kits and ties its controls to an Assembly document. The
 * header holds the kit with its batch, quantity and fee, and the grid holds the components.
 * Picking a kit with the header's button goes through enterKit, as typing one does, so both ways
 * fill the lines alike.
 */
#include "core/rules/context.h"
#include "masterdata/records/recordwindows.h"
#include "stock/assembly/assembly.h"
#include "stock/forms.h"
#include "stock/storehouseform.h"

#include <QPushButton>
#include <QShortcut>

namespace {

DocumentLayout assemblyLayout() {
    DocumentLayout layout{.name = "TFormKC_ZZD", .caption = "组装单"};
    layout.header = {
        {{.field = "RQ", .caption = "日期："},
         departmentBox(),
         storehouseBox(),
         handlerBox("组装人："),
         remarkBox(1)},
        {{.field = "YPBM", .caption = "组装药品：", .span = 2, .button = "btTS", .nameField = "YPMC"},
         shownBox("YPGG", "规格："),
         shownBox("JLDW", "单位："),
         shownBox("SCCJ", "生产厂家：")},
        {{.field = "SCPH", .caption = "生产批号："},
         {.field = "YXQZ", .caption = "有效期至："},
         {.field = "SL", .caption = "组装数量："},
         {.field = "FY", .caption = "组装费用："}}};
    layout.columns << GridColumn{.field = "XH"} << pickedColumn("YPBM")
                   << shownColumns({"YPMC", "YPGG", "JXMC", "CDMC", "SCCJ"}) << pickedColumn("SCPH")
                   << shownColumns({"SCRQ", "YXQZ", "JLDW"}) << typedColumn("SL") << typedColumn("DJ")
                   << typedColumn("JE");
    layout.sums = {"JE"};
    layout.footer = {authorBoxes() << shownBox("DJ", "组装单价：") << shownBox("JE", "组装金额：")};
    layout.posts = "库管岗,销售岗";
    layout.keys.insert({{211, {"YPBM"}}, {212, {"SCPH"}}, {213, {"SL"}}, {214, {"FY"}}});
    return layout;
}

class AssemblyForm : public StorehouseForm {
public:
    explicit AssemblyForm(QWidget* parent)
        : StorehouseForm(std::make_unique<Assembly>(), assemblyLayout(), parent) {
        addLineTool("定义[&C]", "tbZZ", [this] {
            if (!document().isOpen() || document().head().isEmpty("YPBM"))
                return;
            showAssembly(this, document().head().text("YPBM"));
            // The parts list may have been filled in while its window was open. The lines are
            // built from it only if there are none yet or the first has no drug, so that
            // components already entered are not replaced. Reporting a change of SL is what makes
            // the document expand the kit.
            const RowView first = document().lines.at(0);
            if (canEdit() && (!first || first.isEmpty("YPBM")))
                document().fieldChanged("SL");
        });
        // The keys click the buttons, so both run the same code. The buttons are looked up by
        // object name and must exist by now.
        for (const auto& [key, button] : {std::pair("Ins", "btAddLine"), {"Ctrl+Del", "btDeleteLine"}})
            new QShortcut(QKeySequence(key), this, findChild<QPushButton*>(button), &QPushButton::click,
                          Qt::WidgetWithChildrenShortcut);
        refresh();
    }

protected:
    void beginEntry() override { headerForm()->focusBox("YPBM"); }
    void headerButton(const QString&) override {
        // Nothing happens if no drug was chosen. The cast holds because the constructor hands an
        // Assembly to the base class.
        for (const QString& code : ChooseDrugs(this, {.single = true}))
            static_cast<Assembly&>(document()).enterKit(code, DrugSearch::Code, asker());
    }
};

} // namespace

QWidget* assemblyForm(QWidget* parent) {
    return new AssemblyForm(parent);
}
