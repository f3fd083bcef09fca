/*
 * Builds the entry form for selling-price documents of two kinds: adjustments, which choose a
 * scope, and promotions, which carry dates. priceLayout turns the kind into header fields and a
 * grid that pairs old prices with new ones. PriceForm then adds line tools: one passes the chosen
 * category to the document, the other a price column and a percentage. The form confirms and
 * checks what was entered, while the document changes the lines. Both tools follow canEdit() on
 * each refresh.
 */
#include "core/rules/lines.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/lists.h"
#include "stock/prices/pricedocument.h"
#include "stock/storehouseform.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QPushButton>

namespace {

// The order matters: completeReport takes the text by position, so the entry for LX 0 must stand
// first and the one for LX 1 second.
const QList<Choice> scopes = {{"0", "调整药品资料售价"}, {"1", "调整选中部门售价"}};

DocumentLayout priceLayout(const PriceKind& kind) {
    DocumentLayout layout{.name = "TFormKC_" + kind.code, .caption = kind.caption};
    const FieldBox department =
        departmentBox("部门：", "BMBM", {.withSections = false, .all = kind.isPromotion});
    layout.header = {
        {{.field = "RQ", .caption = "日期："}, department, handlerBox(kind.handler + "："), remarkBox()}};
    if (kind.isPromotion)
        layout.header << QList<FieldBox>{{.field = "SSSJ1", .caption = "生效日期："},
                                         {.field = "SSSJ2", .caption = "至"},
                                         {.field = "TS", .caption = "特定日期(具体哪一天)"}};
    else
        layout.header << QList<FieldBox>{
            {.field = "LX", .caption = "类型：", .kind = FieldKind::Radio, .span = 3, .choices = scopes}};
    layout.columns << GridColumn{.field = "XH"} << pickedColumn("YPBM")
                   << shownColumns({"YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "JLDW", "JJ"});
    for (const QString& price : sellingPrices) {
        // A price whose column name ends in a digit is hidden together with its old value: LSJ is
        // shown, a name such as LSJ2 would not be.
        const bool usual = !price.back().isDigit();
        layout.columns << GridColumn{.field = price + "_OLD", .visible = usual}
                       << GridColumn{.field = price, .editable = true, .takesSame = true, .visible = usual};
    }
    layout.footer = {authorBoxes()};
    layout.posts = "定价岗";
    layout.keys.insert(184, {"SSSJ1"});
    layout.savesBeforeRight = kind.isPromotion;
    return layout;
}

class PriceForm : public GoodsForm {
public:
    PriceForm(const PriceKind& kind, QWidget* parent)
        : GoodsForm(std::make_unique<PriceDocument>(kind), priceLayout(kind), parent) {
        category_->setChoices(choicesOf(LoadCodeList("BM_YPLB", true)));
        category_->setValue("%");
        QList<Choice> markups;
        // The column is the choice's code, so chosen() can go straight to the document's markUp,
        // while the user reads the name of the price.
        for (const QString& name : PriceNameList(false))
            markups << Choice{PriceColumn(name), name + "生成幅度"};
        price_->setObjectName("ComboBox_ZK");
        price_->setChoices(markups);
        price_->setValue("LSJ");
        price_->setMinimumWidth(150);
        category_->setMinimumWidth(130);
        percent_->setObjectName("Edit_ZK");
        percent_->setMaximumWidth(90);
        percent_->setPlaceholderText("进价加成%");
        percent_->setFocusPolicy(Qt::ClickFocus); // Enter leads to the lines, as from what stands beside them
        if (kind.isPromotion)
            static_cast<QLineEdit*>(headerForm()->box("TS"))->setPlaceholderText("仅供打印，不限制日期");
        extract_ = addLineTool("提取[&K]", "BitBtn1", [this] {
            if (Confirm(this, "您确信要提取选中类别中的全部药品吗?"))
                prices().addCategory(category_->chosen(), asker());
        });
        markUp_ = addLineTool("执行[&R]", "BitBtn2", [this] { markUp(); });
        // Each insertion is at the button's present index and pushes the button to the right, so
        // the order becomes category, extract, price, percentage, execute.
        lineTools()->insertWidget(lineTools()->indexOf(extract_), category_);
        lineTools()->insertWidget(lineTools()->indexOf(markUp_), price_);
        lineTools()->insertWidget(lineTools()->indexOf(markUp_), percent_);
        // Needs both buttons. The base constructor can't reach this class's refresh, and the two
        // pointers have no value before addLineTool.
        refresh();
    }

protected:
    void refresh() override {
        GoodsForm::refresh();
        extract_->setEnabled(canEdit());
        markUp_->setEnabled(canEdit());
    }
    bool focusNextPrevChild(bool next) override { // from the kind of price to its percentage
        if (!next || focusWidget() != price_)
            return GoodsForm::focusNextPrevChild(next);
        // ClickFocus keeps the percentage out of the Tab chain, so this step is made by hand;
        // going backwards takes the usual way.
        percent_->setFocus(Qt::TabFocusReason);
        return true;
    }
    void completeReport(Report& report) override {
        if (prices().is.isPromotion)
            return;
        // An LX other than 1 counts as 0. The text is captured by value, so the lambda can still
        // use it after this method has ended.
        const QString scope = scopes.value(prices().head().text("LX") == "1").text;
        report.value = [scope](const QString& name, const RowView&) {
            return name == "TJLX" ? std::optional<QVariant>(scope) : std::nullopt;
        };
    }

private:
    PriceDocument& prices() { return static_cast<PriceDocument&>(document()); }

    void markUp() {
        bool isNumber = false;
        const double percent = percent_->text().toDouble(&isNumber);
        if (CheckFilled(this, percent_->text(), price_->currentText()) ||
            WarnIf(this, !isNumber || !std::isfinite(percent),
                   "[" + price_->currentText() + "]不是合法的小数！"))
            return focusWhole(percent_);
        prices().markUp(price_->chosen(), percent);
    }

    ChoiceBox *category_ = new ChoiceBox(this), *price_ = new ChoiceBox(this);
    QLineEdit* percent_ = new WholeBox(this);
    QPushButton *extract_, *markUp_;
};

} // namespace

QWidget* priceForm(const PriceKind& kind, QWidget* parent) {
    return new PriceForm(kind, parent);
}
