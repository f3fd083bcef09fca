/*
 * A window for changing prices, either those in the drugs' records or those of one department.
 * Prices are typed into the grid or computed by adjust(), and both wait as changes in drugs until
 * save(). The box departments holds what the user has chosen, while department_ tells whose prices
 * are loaded, and saving goes by the latter. When another list is to be loaded, offerSaving()
 * stands between the two: it asks about typed changes, lets computed ones go, and puts the box
 * back if the user stays.
 */
#include "members/prices/pricemanager.h"

#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/searchrow.h"
#include "documents/document.h"
#include "documents/goods/sellingprices.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/prices.h"
#include "members/prices/druglistform.h"
#include "members/prices/pricelist.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>

namespace {

const QString section = "PriceManager";

class TFormPriceManager : public DrugListForm {
public:
    explicit TFormPriceManager(QWidget* parent)
        : DrugListForm("FormPriceManager", "定价管理", "过滤(F2)：", parent) {
        addCommands();
        const QString last = FormDM->DefaultIni.text(section, "MRBM", "%");
        // The department of the last time may be gone; then the box keeps "%". It is set before
        // the signal is connected, so the list is loaded just once, at the end of the constructor.
        if (LoadDepartmentList({.withSections = false}).find({{"BM", last}}))
            departments->setValue(last);
        connect(departments, &ChoiceBox::valueChanged, this, [this] { load(); });
        marketing_->setChoices(QList<Choice>{{"%", "全部"}} + choicesOf(marketingNames()));
        marketing_->setValue("%");
        arrange({rowOf({new QLabel("部门(F1)："), departments, nullptr}),
                 rowOf({new QLabel("营销分类："), marketing_, nullptr})},
                percentageBoxes());
        for (const auto& [price, caption] : captionedPrices)
            grid->changeColumn(price, [](GridColumn& shown) { shown.editable = true; });
        // A refused bar code leaves by an exception, and so the text is not returned as the entry.
        // Texts for other columns pass unchanged.
        grid->entryRule = [](Row drug, const QString& field, const QString& text) -> EntryResult {
            if (field == "TM")
                refuse(barCodeRefusal(text, drug.text("BM"), drug.text("MC")));
            return text;
        };
        // Called for entries in the grid, and the only place that sets isTyped_. A new purchase
        // price may bring the row's other prices along.
        grid->changed = [this](Row drug, const QString& field) {
            isTyped_ = true;
            if (field == "JJ")
                followPurchasePrice(drug);
        };
        focusByKey(Qt::Key_F1, departments);
        focusByKey(Qt::Key_F2, search);
        load();
    }
    // The boxes can still be read here, since child widgets are destroyed later, by the destructor
    // of QWidget.
    ~TFormPriceManager() override {
        FormDM->DefaultIni.keep(section, "MRBM", departments->value());
        FormDM->DefaultIni.keep(section, "Base", base_->chosen()); // the percentages count from it
        for (const auto& [price, box] : percentages_.asKeyValueRange())
            FormDM->DefaultIni.keep(section, price, box->text());
    }

protected:
    bool hasUnsavedChanges() const override { return drugs.hasChanges(); }
    bool offerSaving() override {                 // what [调价] has computed is computed again at any time
        const bool isClosing = Silence::isKept(); // which asks by itself
        // The order counts: the entry still open in a cell is finished first, because it may
        // itself set isTyped_ and make a change. After that the user is asked only if something
        // was typed and is still unsaved. With computed prices alone the answer is true without a
        // question, and the next load replaces them.
        if (!isClosing && grid->finishEntry() &&
            (!isTyped_ || !hasUnsavedChanges() ||
             OfferSaving(this, "数据没有保存，现在保存吗？", [this] { return save(); })))
            return true;
        // Puts the box back to the department whose rows are still shown, so that the two agree
        // again.
        departments->setValue(department_.isEmpty() ? "%" : department_); // whose prices stay
        return false;
    }
    Dataset read(const Condition& chosen) override {
        // The rows about to be read replace what was typed, so the mark starts afresh.
        isTyped_ = false;
        Condition where = chosen;
        if (marketing_->value() != "%")
            where += {"YXFL = ?", {marketing_->value()}};
        // Set before the columns are switched, as the function below decides by it. From here on
        // it also names the target of save().
        department_ = departments->value() == "%" ? QString() : departments->value();
        for (const char* field :
             {"TM", "JJ", "ZP_FLAG", "DZ_FLAG", "JF_FLAG"}) // a department has none of its own
            grid->changeColumn(field, [this](GridColumn& shown) { shown.editable = department_.isEmpty(); });
        return listedDrugs(where, department_);
    }

private:
    static QStringList marketingNames() {
        const Dataset rows = LoadCodeList("BM_YXFL");
        QStringList names;
        for (int i = 0; i < rows.count(); ++i)
            names << rows.at(i).text("MC");
        return names;
    }

    void addCommands() {
        addCommand("btAdjust", "accessories-calculator", "调价[&T]", {}, [this] { adjust(); });
        addCommand("btSave", "document-save", "保存[&S]", {}, [this] { save(); });
        addCommand("spClear", "edit-clear", "清空幅度[&C]", {}, [this] {
            // as_const keeps the loop from detaching the hash, which would copy it if it were
            // shared.
            for (QLineEdit* box : std::as_const(percentages_))
                box->clear();
        });
        addColumnsCommand();
        addExit();
    }

    QWidget* percentageBoxes() {
        auto* group = new QGroupBox("在[基准价格]基础上的调价幅度(%)");
        auto* table = new QGridLayout(group);
        int place = 0;
        // Puts three pairs of label and box in a row. The base price has place 0 and PFJ place 1;
        // P1 has place 4 and so goes to row 1, with its label in column 2 and its box in column 3.
        const auto add = [&](const QString& caption, QWidget* box) {
            box->setFixedWidth(84);
            table->addWidget(new QLabel(caption + "："), place / 3, place % 3 * 2);
            table->addWidget(box, place / 3, place % 3 * 2 + 1);
            ++place;
        };
        base_->setChoices(priceChoices());
        base_->setValue(priceChoices().first().value);
        const QString last = FormDM->DefaultIni.text(section, "Base");
        // The base of the last time is taken only if it is among the choices this user gets.
        // Otherwise the first choice set above stays.
        for (const Choice& price : priceChoices()) // not everybody may see the cost
            if (price.value == last)
                base_->setValue(last);
        add("基准价格", base_);
        for (const auto& [price, caption] : captionedPrices) {
            auto* box = percentages_[price] = new WholeBox(FormDM->DefaultIni.text(section, price));
            box->setObjectName(QString("Edit_") + price);
            add(caption, box);
        }
        EnterAsTab(group);
        return group;
    }

    bool save() {
        // Only for the drugs' records is it asked whether a retail price may drop to 0. An empty
        // question means there is nothing to ask.
        const QString question =
            department_.isEmpty() ? lostPriceQuestion(drugsWithLostPrice(drugs)) : QString();
        const bool saved = (question.isEmpty() || Confirm(this, question)) && saveBy([this] {
                               const WaitCursor cursor;
                               savePrices(drugs, department_);
                           });
        // Cleared only by a successful save. After a refusal or a failure the typed prices still
        // count as typed, and leaving them brings the question again.
        isTyped_ &= !saved;
        return saved;
    }

    // Works on the rows that the search leaves visible. isTyped_ is not touched: computed prices
    // alone need no question when another list is loaded, but prices typed earlier still do. If
    // the computing fails, the rows keep the prices they had.
    void adjust() {
        QHash<QString, QString> typed;
        for (const auto& [price, box] : percentages_.asKeyValueRange())
            typed[price] = box->text();
        if (WarnIf(this, typed.values().join("").trimmed().isEmpty(), "请先填写[调价幅度]！"))
            return;
        if (attempt(this, "调价失败！", [&] { adjustPrices(drugs, base_->chosen(), typed); }))
            inform(this, "调价成功！");
    }

    // Whether something was entered in the grid since the last reading or successful save.
    bool isTyped_ = false;
    QString department_; // whose prices are shown; empty: those of the drugs' records
    ChoiceBox *marketing_ = new ChoiceBox, *base_ = new ChoiceBox;
    QHash<QString, QLineEdit*> percentages_;
};

} // namespace

QWidget* priceManager(QWidget* parent) {
    return new TFormPriceManager(parent);
}
