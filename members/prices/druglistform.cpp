/*
 * The common part of windows that list drugs under filters, beside a tree of categories. Rows are
 * narrowed in two ways: load() has the derived class read them anew for the category and the
 * conditions, while filter() only hides some of those already loaded. Derived constructors place
 * their widgets with arrange() and start the first load themselves, since read() is pure virtual
 * and cannot be reached from the constructor here. What a change of department does is also left
 * to them.
 */
#include "members/prices/druglistform.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/messages.h"
#include "core/ui/searchrow.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"
#include "masterdata/pickers/grouptree.h"
#include "masterdata/records/recordwindows.h"
#include "members/conditionrows.h"
#include "members/prices/pricelist.h"

#include <QBoxLayout>
#include <QShortcut>

static QList<GridColumn> drugColumns() {
    QList<GridColumn> columns = {
        {"BM", "药品编码", 80},    {"TM", "药品条码", 115},
        {"MC", "药品名称", 160},   {"GG", "规格", 100},
        {"JXMC", "剂型", 60},      {"CDMC", "产地", 50},
        {"SCCJ", "生产厂家", 130}, {.field = "PZWH", .caption = "批准文号", .visible = false},
        {"JLDW", "单位", 40},      {.field = "JJ", .caption = "进价", .width = 68}};
    // Prices with names of three letters are shown at first and those with two are hidden: PFJ has
    // size 3 and passes the test, P1 has size 2 and does not.
    for (const auto& [price, caption] : captionedPrices)
        columns.append(
            {.field = price, .caption = caption, .width = 68, .visible = QString(price).size() > 2});
    columns.append({.field = "GZJ", .caption = "跟踪价", .visible = false});
    for (const auto& [flag, caption] :
         {std::pair("ZP_FLAG", "赠品"), {"DZ_FLAG", "打折"}, {"JF_FLAG", "积分"}})
        columns.append({.field = flag, .caption = caption, .kind = CellKind::Check});
    return columns;
}

// The condition "1 = 0" matches no row, so the list starts empty but already has the columns that
// the grid is set up with.
DrugListForm::DrugListForm(const QString& name, const QString& caption, const QString& searchCaption,
                           QWidget* parent)
    : ListForm(name, caption, parent), drugs(listedDrugs({"1 = 0"})), departments(new ChoiceBox),
      search(new SearchRow(DrugSearchFields(), searchCaption)),
      tree_(new GroupTree([] { return groupsOf("BM_YPLB", "LB"); }, "药品类别")),
      conditions_(new ConditionRows(priceChoices(), "LSJ")) {
    departments->setObjectName("ComboBox_BM");
    departments->setChoices(choicesOf(LoadDepartmentList({.withSections = false, .all = true})));
    departments->setValue("%");
    departments->setMinimumWidth(200);
    showRows(drugs, drugColumns());
    grid->setFooter("MC", {});
    search->newFieldEmptiesText = true;
    search->list = grid;
    // The search works on rows in memory and needs no query, so it can follow the typing.
    search->waitsForEnter = [] { return false; };
    search->changed = [this] { filter(); };
    // Another condition field only empties the search here. The conditions themselves are read by
    // load(), so they take effect with [汇总] or the next change that loads.
    conditions_->fieldChanged = [this] {
        search->setText({});
        filter();
    };
    connect(tree_, &QTreeWidget::currentItemChanged, this, [this] {
        // A question would open a dialog in the middle of the tree's own signal. Queued, the load
        // starts after the tree has finished changing its current item.
        if (hasUnsavedChanges()) // it may ask
            QMetaObject::invokeMethod(
                this, [this] { load(); }, Qt::QueuedConnection);
        else
            load();
    });
    addCommand("btHZ", "view-refresh", "汇总[&H]", {}, [this] { load(); });
}

// The cost price comes first when the user may see it, otherwise the list begins with PFJ. Callers
// that take the first choice as a default depend on this order.
QList<Choice> DrugListForm::priceChoices() {
    QList<Choice> choices;
    if (maySee(*Catalogue::instance().column("BM_YP", u"JJ")))
        choices.append(Choice{"JJ", "进价"});
    for (const auto& [price, caption] : captionedPrices)
        choices.append(Choice{price, caption});
    return choices;
}

void DrugListForm::arrange(const QList<QWidget*>& ownFilters, QWidget* besideConditions, QWidget* aboveList) {
    QList<QWidget*> filters{columnOf(ownFilters + QList<QWidget*>{search}, nullptr), conditions_};
    if (besideConditions)
        filters << besideConditions;
    column->addWidget(rowOf(filters << nullptr));
    column->addWidget(besideTree(tree_, aboveList ? columnOf({aboveList, grid}, grid) : grid), 1);
    search->setFocus();
}

void DrugListForm::load() {
    // When the user refuses to leave, the tree goes back to the category in shown_. Its signals
    // are held back meanwhile, or going back would start another load.
    if (!offerSaving()) {
        const QSignalBlocker quiet(tree_); // the drugs shown are still those of the class before
        return tree_->openGroup(shown_);
    }
    shown_ = tree_->group();
    attempt(this, {}, [this] {
        const WaitCursor cursor;
        Condition chosen = tree_->condition();
        chosen += conditions_->condition();
        drugs.close(); // should the reading fail, no other department's rows are left
        drugs = read(chosen);
        // The search text may still stand in its box, so it is applied to the new rows as well.
        filter();
    });
}

void DrugListForm::filter() {
    grid->setFilter(DrugSearchFilter(search->field(), search->text()));
    // The first row left by the search becomes the current one; when none is left there is nothing
    // to select.
    if (!drugs.isEmpty())
        drugs.setCurrent(drugs.at(0));
}

// The shortcut works only while the focus is inside this window, so other windows can use the same
// key. The window owns it.
void DrugListForm::focusByKey(Qt::Key key, QWidget* control) {
    new QShortcut(
        key, this, control, [control] { control->setFocus(Qt::ShortcutFocusReason); },
        Qt::WidgetWithChildrenShortcut);
}
