/*
 * Shows the members a page at a time beside a tree of their categories, and lets the user edit,
 * import and delete them or go on to cards, top-ups and points. The tree, the search row, the
 * conditions and the check boxes all feed load(), which builds one condition and hands the page it
 * finds to members_. Edits stay in members_.rows until save() has put its questions and called
 * members_.save(). Since load() replaces those rows, it first finishes the cell being typed and
 * offers to save. The same form serves the back office and the till; atTill trims the tree and
 * guards the purchase history.
 */
#include "members/list/memberform.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/formdialog.h"
#include "core/ui/messages.h"
#include "core/ui/pager.h"
#include "core/ui/searchrow.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"
#include "masterdata/pickers/conditions.h"
#include "masterdata/pickers/grouptree.h"
#include "masterdata/records/codewindows.h"
#include "masterdata/records/recordform.h"
#include "masterdata/records/recordwindows.h"
#include "members/cards/cardissueform.h"
#include "members/cards/cardlist.h"
#include "members/list/members.h"
#include "members/listform.h"
#include "members/value/valueforms.h"
#include "members/windows.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QScreen>

namespace {

// These stand among the category codes as keys of two tree entries that are commands; enterPlace()
// must catch them before load() takes one for a category.
const QString addCategory = "AddNewCode", readCategories = "RefreshTreeView";

// Being editable here decides two things: what can be typed in the grid and which fields import()
// offers. The levels and price names are read anew on each call.
QList<GridColumn> memberColumns() {
    const auto typed = [](const char* field, int width, bool visible = true) {
        return GridColumn{
            .field = field, .width = width, .editable = true, .decimals = 2, .visible = visible};
    };
    const auto picked = [](const char* field, const char* caption, const QList<Choice>& choices,
                           bool visible = true) {
        return GridColumn{.field = field,
                          .caption = caption,
                          .width = 90,
                          .editable = true,
                          .kind = CellKind::Pick,
                          .choices = choices,
                          .visible = visible};
    };
    const auto ticked = [](const char* field) {
        return GridColumn{.field = field, .editable = true, .kind = CellKind::Check};
    };
    QList<GridColumn> columns = {typed("BM", 100),
                                 typed("MC", 90),
                                 typed("DZ", 150),
                                 typed("SJ", 100),
                                 typed("DH", 100, false),
                                 typed("CZ", 100, false),
                                 picked("XB", "性别", choicesOf({"男", "女"}), false),
                                 typed("SR", 90),
                                 typed("SFZ", 150, false),
                                 typed("DWZY", 100, false),
                                 typed("JWBS", 110),
                                 picked("HYJB", "会员级别", choicesOf(LoadCodeList("BM_HYJB"))),
                                 picked("SYJG", "适用价格", choicesOf(PriceNameList(false))),
                                 typed("SYZK", 0)};
    // An administrator alone may correct these totals, and as import() takes only editable
    // columns, nobody else can bring them in from a sheet either.
    for (const char* total : {"LJXF", "LJJF", "DXJF", "SYJF", "CARD_CZ", "CARD_XF", "CARD_YE"})
        columns.append({.field = total, .editable = FormDM->IsAdministrator()});
    return columns + QList<GridColumn>{{.field = "YUSYE"},      {.field = "YINSYE"}, typed("ZJXFRQ", 0),
                                       typed("DJRQ", 0, false), ticked("SB_FLAG"),   ticked("SJ_FLAG"),
                                       typed("LB", 60),         ticked("QY_FLAG")};
}

// At the till the tree ends with the enabled categories; the two commands, which could lead to
// editing categories, are for the back office.
QList<RecordGroup> categories(bool atTill) {
    QList<RecordGroup> groups = groupsOf("BM_DWLB", "LB", "LX = 3 and QY_FLAG = 'T'");
    if (atTill)
        return groups;
    for (const QString& unknown : UnknownPartnerCategories(3))
        groups << unknownCategory(unknown);
    return groups << RecordGroup{.key = addCategory, .caption = "新增类别"}
                  << RecordGroup{.key = readCategories, .caption = "刷新列表"};
}

// The form keeps what is on the screen in step with three things it remembers: category_ for the
// rows shown, conditions_ for the filter chosen, issuedTo_ for the member to go to after a card
// was issued.
class TFormHY : public ListForm {
public:
    // The base constructor has already set the object name, so the pager and the grid layout can
    // be keyed by it, apart for till and back office. The tree keeps its function for later
    // refreshes, hence atTill is captured by value.
    TFormHY(bool atTill, QWidget* parent)
        : ListForm(atTill ? "FormHY_POS" : "FormHY", "VIP会员管理", parent),
          tree_(new GroupTree([atTill] { return categories(atTill); }, "VIP会员类别")),
          pager_(new Pager(objectName(), "PageSize5", 0)) {
        addCommands();
        showRows(members_.rows, memberColumns());
        followGrid(atTill);
        arrange();
        followFilters();
        // From here on export and print fetch the rows of the whole query instead of the page in
        // the grid. The first load comes last because it needs the filters, the grid and the tree
        // in place.
        pages = pager_;
        attempt(this, {}, [this] { load(1); });
    }
    // The body runs before QWidget deletes its children, so days_ can still be read here.
    ~TFormHY() override {
        if (days_->text() != daysBefore_) // or an option that was changed meanwhile would be undone
            FormDM->DefaultIni.keep("Public", "Birthdy_Alert_Days", days_->text());
    }

protected:
    bool hasUnsavedChanges() const override { return members_.rows.hasChanges(); }
    // True means that the caller may go on. Who lacks HY_BJ isn't asked, as he couldn't save
    // anyway.
    bool offerSaving() override {
        return !hasOtherRight("HY_BJ") || !hasUnsavedChanges() ||
               OfferSaving(this, "数据没有保存，现在保存吗？", [this] { return save(); });
    }

private:
    void addCommands() {
        addNavigator();
        addCommand("tbAdd", "list-add", "增加[&A]", "HY_BJ", [this] { add(); });
        // The row leaves the list at once but the database only at save(). An empty list has no
        // current row, hence the test.
        addCommand("tbDelete", "list-remove", "删除", "HY_Delete", [this] {
            if (const Row row = members_.rows.current())
                members_.remove(row);
            seekNext();
        });
        addCommand("tbSave", "document-save", "保存[&S]", "HY_BJ", [this] { save(); });
        addCommand("tbImport", "document-import", "导入[&I]", {}, [this] { import(); });
        addExportAndPrint("会员清单", "HY_DY_DC");
        addColumnsCommand();
        // The action is kept so that loadFor() can reset it together with conditions_. If nothing
        // was chosen, the old conditions stay.
        ask_ = addCommand("tbTJ", "view-filter", "条件[&T]", {}, [this] {
            if (const auto chosen = ChooseConditions(this, {.list = "HYGL"}))
                showOn(ask_, conditions_ = *chosen);
        });
        addCommand("tbHZ", "view-refresh", "汇总[&H]", {}, [this] { reload(pager_->page()); });
        addExit();
    }

    // Makes a button whose window works on the current member as the database knows him. The
    // checks run in order and stop at the first that fails, so nobody is asked to save for a
    // window he has no right to.
    QWidget* memberButton(const char* name, const char* text, const char* right,
                          const std::function<void(QWidget*, const QString&)>& show) {
        return namedButton(name, text, [this, right, show] {
            FormDM->Renew();
            if (LacksRight(this, right) || !grid->finishEntry() || !isStored())
                return;
            show(this, currentMember());
            // Taken out and emptied in one step, so a card issued now steers this reload alone and
            // not the one after a later top-up.
            const QString issuedTo = std::exchange(issuedTo_, {});
            // Changes can still be there if saving was declined or isn't allowed; a reload would
            // ask about them again. Without HY_SEE load() would turn back at once.
            if (!hasUnsavedChanges() && hasOtherRight("HY_SEE"))
                reload(pager_->page(), issuedTo); // his figures have moved
            seekNext();
        });
    }

    // What is typed next would else rename the member.
    void seekNext() { focusWhole(search_->findChild<QLineEdit*>("Edit_FilterContent")); }

    // The stored code, not the one in the cell: a code that was retyped but not yet saved is
    // unknown to the database. Empty if no row is current.
    QString currentMember() const {
        const RowView row = members_.rows.current();
        return row ? row.stored("BM").toString() : QString();
    }

    // What is done next is for the same member.
    void reload(int page, const QString& next = {}) {
        // Loads the page again and then selects the member named in next, if there is one. The
        // selection must follow renew(), as the rows are replaced within it.
        grid->renew([&] { loadFor(page, next); }, {"BM"});
        if (const Row wanted = members_.rows.find({{"BM", next}}); wanted && !next.isEmpty())
            members_.rows.setCurrent(wanted);
    }

    // If the wanted member isn't on the page, the category, the birthday filter and the conditions
    // are dropped and page 1 is loaded by his code alone, so that reload() can find him.
    void loadFor(int page, const QString& next) {
        load(page);
        if (!next.isEmpty() && !members_.rows.find({{"BM", next}})) { // others were sought, or shown
            tree_->openGroup({});
            birthday_->setChecked(false);
            showOn(ask_, conditions_ = {});
            search_->setSearch("编码", next);
            load(1);
            search_->setSearch("全部", next); // the next one may be sought by anything
        }
    }

    // The holder is read back from HY_CARD instead of being taken from the argument, so the list
    // goes to whoever the card was stored under. An empty card number means that none was issued,
    // and issuedTo_ stays empty.
    void issueCard(QWidget* owner, const QString& member) {
        if (const QString card = showCardIssue(owner, member); !card.isEmpty())
            issuedTo_ =
                FormDM->MainConnection->value("select KHBM from HY_CARD where CARD = ?", {card}).toString();
    }

    // Who isn't, would be entered once more with his card, and what is unsaved would keep his new balance
    // from being read.
    bool isStored() { return offerSaving() && !(members_.rows.current() && members_.rows.current().isNew()); }

    void arrange() {
        days_->setObjectName("Edit_Birthdy_Alert_Dates");
        days_->setFixedWidth(40);
        birthday_->setObjectName("CheckBox1");
        sums_->setObjectName("CheckBox2");
        disabled_->setObjectName("CheckBox_QY");
        search_->setMinimumWidth(380);
        QWidget* above =
            rowOf({search_, nullptr,
                   memberButton("tbCard_Sale", "发卡[&F]", "HY_FK",
                                [this](QWidget* owner, const QString& member) { issueCard(owner, member); }),
                   memberButton("tbCZ", "充值[&C]", "HY_CZ", topUpMember),
                   memberButton("tbDF", "兑分[&D]", "HY_DXJF", redeemForMember),
                   namedButton("tbCard_List", "清单[&L]", [this] {
                       // The card list needs no current member, so it skips the checks of
                       // memberButton(), but it takes the conditions chosen here. Both rights are
                       // required.
                       if (!LacksRight(this, "HY_SEE") && !LacksRight(this, "HY_FK"))
                           showCardList(this, conditions_);
                   })});
        // The null entry is the gap that pushes what follows to the right. The last label closes
        // the bracket that the caption of birthday_ opens, with the number of days between them.
        QWidget* below = rowOf({pager_, nullptr, disabled_, sums_, birthday_, days_, new QLabel("天)")});
        column->addWidget(besideTree(tree_, columnOf({above, grid, below}, grid)), 1);
        setFocusProxy(search_);
        setFocus();
    }

    // Ties the grid to the rules in members.cpp: entryRule may refuse or alter a typed value
    // before it is stored, changed then works out the fields that depend on it.
    void followGrid(bool atTill) {
        grid->setToolTip("双击－查询客户消费记录\n生日－1985-02-10为公历，19850210为农历");
        grid->entryRule = [this](Row row, const QString& field, const QString& text) -> EntryResult {
            return members_.enter(row, field, text);
        };
        grid->changed = memberChanged;
        // showPurchases may be unset, so it is tested before the call. The till's extra right
        // comes last in the condition and is asked about only when there is a member to show.
        grid->activated = [this, atTill](Row row, const QString&) {
            if (showPurchases && !row.isEmpty("BM") && !(atTill && LacksRight(this, "POS_SEE_XFJL")))
                showPurchases(this, row.text("BM"));
            seekNext();
        };
    }

    // Every filter starts again at page 1, since a page number of the old result means nothing in
    // the new one.
    void followFilters() {
        search_->newFieldEmptiesText = true;
        search_->list = grid;
        // Asked each time, not once, so that a page size changed meanwhile counts.
        search_->waitsForEnter = [this] { return pager_->pageSize() > 0; };
        search_->changed = [this] { load(1); };
        pager_->turned = [this](int page) { load(page); };
        const auto again = [this] { attempt(this, {}, [this] { reload(1); }); };
        connect(birthday_, &QCheckBox::clicked, this, again);
        // Leaving the box also ends editing, even if nothing was typed. The modified mark keeps
        // that from loading the list again, and it is taken away afterwards so that one change
        // counts once.
        connect(days_, &QLineEdit::editingFinished, this, [this, again] {
            if (days_->isModified() && birthday_->isChecked())
                again();
            days_->setModified(false);
        });
        // The totals need a reload, too, because load() sets the footer.
        connect(sums_, &QCheckBox::clicked, this, again);
        connect(disabled_, &QCheckBox::clicked, this, again);
        // Queued: a command may build the tree anew.
        connect(
            tree_, &QTreeWidget::currentItemChanged, this,
            [this] { attempt(this, {}, [this] { enterPlace(); }); }, Qt::QueuedConnection);
    }

    // Runs after the current tree entry has changed and tells categories from commands. When
    // load() or this method puts the tree back to category_, the signal comes again, but then
    // place equals category_ and nothing is loaded.
    void enterPlace() {
        const QString place = tree_->group();
        if (place != addCategory && place != readCategories) {
            if (category_ != place)
                load(1);
            return;
        }
        // The tree goes back before the question, so whatever the answer, it points at the
        // category whose members are shown.
        tree_->openGroup(category_);
        if (!Confirm(this, place == addCategory ? "您确信要新增类别吗?" : "您确信要刷新列表吗?"))
            return;
        // The window has no parent; the unique_ptr deletes it once showModally() has returned. The
        // refresh below then reads the categories just added.
        if (place == addCategory && !LacksMenuRight(this, "ZL_DWLB", "往来单位类别"))
            showModally(this, *std::unique_ptr<QWidget>(partnerCategories(nullptr, 3)), {900, 520});
        tree_->refresh();
    }

    // All ways of filtering and paging end here. Nothing is replaced until the right is there, the
    // cell is finished and the changes are dealt with; otherwise the tree returns to the old
    // category.
    void load(int page) {
        if (LacksRight(this, "HY_SEE") || !grid->finishEntry() || !offerSaving())
            return tree_->openGroup(category_); // the members shown are still those
        // Set only after the checks above, which need the old value to go back to.
        category_ = tree_->group();
        const WaitCursor cursor;
        Condition where{disabled_->isChecked() ? "DWLX = 3" : "DWLX = 3 and QY_FLAG = 'T'"};
        where += tree_->condition();
        // Seeks one single day, not the span up to it: with a business date of 2024-03-01 and 3
        // days, it finds the birthdays of 03-04.
        if (birthday_->isChecked()) {
            static const Column days{.name = "Days", .type = FieldType::Int, .limits = "0.."};
            const int ahead = readEntry(days, 0, "天数", days_->text()).toInt();
            where += birthdayCondition(FormDM->BusinessDate.addDays(ahead));
        }
        where += PartnerSearchCondition(search_->field(), search_->text(), {}, PartnerSearchKind::Members);
        where += conditions_;
        // This also forgets deletions that weren't saved, which is why offerSaving() had to come
        // first.
        members_.show(pager_->OpenPagedQuery({.table = "BM_WLDW", .where = where}, page));
        search_->searched();
        // Describes the filters in words for the export and the printout, so it has to be renewed
        // with each load.
        limits = limitsOf(tree_, *search_,
                          {birthday_->isChecked() ? birthday_->text() + days_->text() + "天)" : QString(),
                           conditions_.text});
        if (sums_->isChecked())
            grid->setFooter("MC",
                            {"LJJF", "DXJF", "SYJF", "CARD_CZ", "CARD_XF", "CARD_YE", "YUSYE", "YINSYE"});
        else
            grid->setFooter({}, {});
    }

    // Both rounds of questions come before members_.save() opens its transaction, so no rows are
    // locked while a dialog waits. One refusal ends the whole save, and the changes stay in the
    // grid.
    bool save() {
        // Asks only about members being disabled now: stored as T and no longer ticked. One who
        // was stored as F already is passed over, as is a new one.
        for (int i = 0; i < members_.rows.count(); ++i)
            if (const RowView row = members_.rows.at(i); !row.isNew() && !row.flag("QY_FLAG") &&
                                                         row.stored("QY_FLAG") == "T" &&
                                                         !mayDisable(this, "BM_WLDW", row))
                return false;
        for (int i = 0; i < members_.rows.count(); ++i)
            if (!mayRegister(this, members_.rows.at(i)))
                return false;
        return saveBy([this] { members_.save(); });
    }

    // A new member needs a category of the lowest level, because his code is derived from it.
    // Neither the root, whose group is empty, nor a category with others below it will do.
    void add() {
        const QTreeWidgetItem* place = tree_->currentItem();
        if (tree_->group().isEmpty())
            throw Failure("请先在左侧窗口中选择具体的[" + place->text(0) + "]！");
        if (place->childCount() > 0)
            throw Failure("请先在左侧窗口中选择[" + place->text(0) + "]的最下一级类别！");
        // The cursor starts in the name, as append() has proposed the code already.
        members_.rows.setCurrent(members_.append(tree_->group()));
        grid->focusCell("MC");
    }

    // Offers the editable columns under the captions of the grid, without the bars that divide
    // them. The category is required only if none is chosen in the tree, since completion() fills
    // in the chosen one.
    void import() {
        QList<ImportField> fields;
        for (const GridColumn& shown : memberColumns())
            if (shown.editable)
                fields.append(
                    {.field = shown.field,
                     .caption = grid->caption(shown.field).remove('|'),
                     .required = shown.field == "MC" || (shown.field == "LB" && tree_->group().isEmpty()),
                     .choices = shown.choices,
                     .otherwise = shown.field == "LB" ? "，或者退出后先在左侧选择类别" : ""});
        // Without this, a sheet with 100 points earned and no column for the rest would get the
        // default 0 as its rest, and completion() would book 100 as spent.
        proposeLeft({}); // a sheet without the column says nothing of it
        ImportData(this, "WLDW", fields, members_.rows, members_.completion(tree_->group()));
        proposeLeft("0");
    }
    // Sets what a row holds in these two fields when nothing is entered; completion() tells a
    // missing rest from a rest of 0 by their being empty.
    void proposeLeft(const QString& amount) {
        members_.rows.describe([&](Column& column) {
            if (column.name == "SYJF" || column.name == "CARD_YE")
                column.defaultValue = amount;
        });
    }

    // The grid works directly on the rows in here, so what is typed is at once what save() sees.
    MemberRows members_;
    // Set in addCommands(), which therefore runs first in the constructor.
    QAction* ask_;
    ChosenCondition conditions_;
    QString issuedTo_; // who got the latest card
    QString category_; // whose members are shown
    GroupTree* tree_;
    Pager* pager_;
    SearchRow* search_ = new SearchRow(PartnerSearchFields(PartnerSearchKind::Members), "过滤：");
    QCheckBox* sums_ = new QCheckBox("显示合计");
    QCheckBox* disabled_ = new QCheckBox("包括已停用");
    QCheckBox* birthday_ = new QCheckBox("过生日的会员(提前");
    QLineEdit* days_ = new WholeBox(QString::number(birthdayLookAhead()));
    // Must stand after days_, as fields are initialized in the order of their declaration. The
    // destructor compares with it.
    const QString daysBefore_ = days_->text();
};

} // namespace

// Asks rather than refuses, so a true namesake can be saved. Stored members pass without a query;
// rows from a workbook never get this choice, as completion() refuses them.
bool mayRegister(QWidget* owner, const RowView& member) {
    const QString known = member.isNew() ? knownElsewhere(member) : QString();
    return known.isEmpty() || Confirm(owner, known + "\n\n您确信要保存吗？");
}

QWidget* memberWindow(QWidget* parent) {
    return new TFormHY(false, parent);
}

// The form lives on the stack and is gone, with its unsaved rows, when showModally() returns.
void showMembersAtTill(QWidget* owner) {
    TFormHY form(true, nullptr);
    showModally(owner, form, form.screen()->availableSize() - QSize(8, 32));
}
