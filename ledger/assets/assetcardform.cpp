/*
 * Shows an AssetCard in a dialog with two pages of fields and one of attachments. The number typed
 * at the top opens a card; each entry goes through AssetCard::enter(), and refresh() then brings
 * the boxes, captions and commands in line with what the card allows. The form keeps no asset data
 * itself, so whatever changes the card must be followed by refresh(). Saving, making the voucher
 * and deleting run through perform(), which reports failures and leads to the box at fault.
 */
#include "ledger/assets/assetcardform.h"

#include "core/ui/amountbox.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "ledger/assets/assetlists.h"
#include "ledger/books/voucherform.h"
#include "ledger/setuprows.h"
#include "masterdata/records/accountsform.h"
#include "masterdata/records/codetableform.h"

#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QTabBar>
#include <QTabWidget>

namespace {

// Only the given texts can be chosen unless freeText is set.
FieldBox list(const QString& field, const QString& caption, const QStringList& texts, bool freeText = false) {
    return {.field = field,
            .caption = caption,
            .kind = FieldKind::Combo,
            .choices = choicesOf(texts),
            .freeText = freeText};
}
// Being read-only from the start, these boxes stay out of entered_, so refresh() never opens them
// for input.
FieldBox computed(const QString& field, const QString& caption, int decimals = -1) {
    return {.field = field, .caption = caption, .decimals = decimals, .readOnly = true};
}
// The code can only be picked by the button, and the name is shown with it. pressed() relies on
// both field names being the prefix with "SubCode" and "SubName".
FieldBox account(const QString& prefix, const QString& caption, const QString& button) {
    return {.field = prefix + "SubCode",
            .caption = caption,
            .width = 120,
            .span = 2,
            .button = button,
            .pickedOnly = true,
            .nameField = prefix + "SubName"};
}

// The boxes of the reduction are here for every action; refresh() hides them unless the card is
// about one.
QList<QList<FieldBox>> basicBoxes() {
    return {{{"Name", "资产名称："},
             {.field = "TypeCode",
              .caption = "资产类别：",
              .kind = FieldKind::Combo,
              .button = "btEditType",
              .buttonText = "＋"}},
            {{"Specs", "型号规格："}, list("Unit", "计量单位：", {"台", "辆", "间"}, true)},
            {{"Factory", "生产厂家："}, {"ProductionDate", "生产日期："}},
            {{"Uses", "经济用途："}, {"Locat", "存放位置："}},
            {{"InDate", "入账日期："},
             list("AddMode", "增加方式：",
                  {"购入", "自建", "盘盈", "接受投资", "接受捐赠", "融资租入", "其它方式"})},
            {{"CutDate", "减少日期："}, list("CutMode", "减少方式：", {"出售", "报废", "盘亏", "其它"})},
            {account("Fa", "固定资产科目：", "btChoice1")},
            {account("AccDep", "累计折旧科目：", "btChoice2")},
            {account("DepExp", "折旧费用科目：", "btChoice3")},
            {{.field = "Remark", .caption = "备注：", .span = 2}}};
}

// addPage() finds the labels by these captions, so they must be unique within the page. refresh()
// later replaces some of them, depending on whether the asset is depreciated by work.
QList<QList<FieldBox>> depreciationBoxes() {
    return {
        {list("UseState", "使用情况：", useStates(), true),
         list("UseDept", "使用部门：", usingDepartments(), true)},
        {{"UseDate", "开始使用日期："}, list("DepMode", "折旧类型：", {notDepreciated, byPeriods, byWork})},
        {{"OrgValue", "原值："}, {"NetValue", "预计净残值："}},
        {{"LastDepValue", "入账前已计提折旧："}, {"LastDepPerid", "入账前已提折旧期间数："}},
        {{"LifeSpan", "从入账日期起预计使用期间数："}, list("WorkUnit", "工作量计量单位：", {"公里"}, true)},
        {computed("PerValue", "每期折旧额：", perValueDecimals), computed("PerRate", "每期折旧率：")},
        {computed("AccDepValue", "累计折旧："), computed("NetRate", "净残值率：")},
        {computed("RemainderValue", "入账净值：")}};
}

void editCategories(QWidget* owner) {
    // The table is a local object, so the dialog must be over when showInDialog() returns.
    CodeTableForm table(std::make_unique<SetupRows>(CodeTable{.table = "FA_Type", .title = "固定资产分类"}),
                        {{.field = "BM", .width = 80, .editable = true},
                         {.field = "MC", .width = 280, .editable = true},
                         {.field = "QY_FLAG", .width = 50, .editable = true, .kind = CellKind::Check}},
                        "TFormFA_Type");
    showInDialog(owner, table);
}

} // namespace

TFormFA_Change::TFormFA_Change(QWidget* owner, AssetCard::Action action, const QString& code)
    : QDialog(owner), asset_(action), code_(new WholeBox(code, this)), tabs_(new QTabWidget(this)) {
    setObjectName("TFormFA_Change");
    setWindowTitle("固定资产" + asset_.actionText());
    code_->setObjectName("Edit_Code");
    code_->setMaxLength(asset_.card.column("Code").width);
    connect(code_, &QLineEdit::textEdited, this, [this] {
        // Typing another number means leaving the open card. If the user refuses, its own number
        // is put back; the signals are held meanwhile because the question takes the focus from
        // the box.
        if (const QSignalBlocker once(code_); !mayLose("您确信要放弃吗？"))
            return code_->setText(asset_.card.current().text("Code"));
        asset_.close();
        refresh();
    });
    whenEntered(code_, [this] { openTyped(); });
    tabs_->tabBar()->setFocusPolicy(Qt::NoFocus);
    addPage("基本信息(&1)", basicBoxes());
    addPage("折旧信息(&2)", depreciationBoxes());
    tabs_->addTab(makeAttachments(), "附属设备(&3)");

    auto* top = new QHBoxLayout;
    top->addWidget(makeCommands(), 1);
    top->addWidget(new QLabel("资产编号："));
    top->addWidget(code_);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(top);
    layout->addWidget(tabs_);
    EnterAsTab(this);
    // Connected only after the pages exist: a tab widget announces its first page as the current
    // one, and refresh() needs both forms, the grid and its commands.
    connect(tabs_, &QTabWidget::currentChanged, this, &TFormFA_Change::refresh);
    resize(860, 460);
    listCategories();
    // Before a card is open this locks all boxes; openTyped() then opens the number given by the
    // caller, if there is one.
    refresh();
    openTyped();
    code_->setFocus();
    if (asset_.isOpen()) // what is typed next would be another one's number
        goOn(code_);
}

QWidget* TFormFA_Change::makeCommands() {
    auto* commands = new CommandBar(this);
    commands->add("btSave", "document-save", "保存[&S]", [this] { save(); });
    commands->add("btVoucher", "view-financial-account", "记账凭证[&P]", [this] { makeVoucher(); });
    commands->add("btDelete", "edit-delete", "删除[&D]", [this] { remove(); });
    commands->add("btExit", "application-exit", "退出[&E]", [this] { reject(); });
    return commands;
}

void TFormFA_Change::addPage(const QString& title, const QList<QList<FieldBox>>& lines) {
    auto* form = new FieldForm(&asset_.card, lines);
    // What enter() refuses is thrown from here. Otherwise the box gets the value as the row holds
    // it, which needn't look like the typed text.
    form->entryRule = [this](const Row& row, const QString& field, const QString& text) -> EntryResult {
        asset_.enter(field, text);
        return row.value(field);
    };
    // A single entry can alter more than its own box: choosing the depreciation type changes
    // captions and shows or hides the unit of work.
    form->changed = [this](const QString&) { refresh(); };
    form->buttonPressed = [this](const QString& field) { pressed(field); };
    for (const auto& line : lines)
        for (const FieldBox& box : line) {
            // Collects the boxes whose access refresh() has to decide anew each time.
            if (!box.readOnly)
                entered_ << box.field;
            for (QLabel* label : form->findChildren<QLabel*>())
                if (label->text() == box.caption)
                    labels_[box.field] = label;
        }
    pages_ << form;
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->addWidget(form);
    column->addStretch();
    tabs_->addTab(page, title);
}

QWidget* TFormFA_Change::makeAttachments() {
    QList<GridColumn> columns = {{.field = "SN", .width = 50}};
    for (const auto& [field, width] : {std::pair("Name", 180),
                                       {"Specs", 130},
                                       {"Unit", 70},
                                       {"Amount", 70},
                                       {"Moneys", 100},
                                       {"Remark", 180}})
        columns << GridColumn{.field = field, .width = width, .editable = true};
    attachments_ = new DataGrid(&asset_.attachments, columns);
    auto* commands = new CommandBar(this);
    // Used by the button and by going past the last line. The card appends the line, as it has to
    // carry the asset's code and the next number. Lines left empty are dropped on saving.
    const auto addLine = [this] {
        asset_.attachments.setCurrent(asset_.appendAttachment());
        attachments_->focusCell("Name");
    };
    attachments_->pastEnd = addLine;
    attachments_->beginsRow = "Name";
    commands->add("btAddLine", "list-add", "添加行[&A]", addLine);
    commands->add("btDeleteLine", "list-remove", "删除行[&R]", [this] {
        // There may be no current line, and then nothing happens.
        if (const Row line = asset_.attachments.current())
            asset_.attachments.remove(line);
    });
    lineCommands_ = commands;
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->addWidget(commands);
    column->addWidget(attachments_, 1);
    return page;
}

// Whatever isn't on the first page is taken to be on the second, so a new field has to be put on
// one of these two, and both must exist before the first call.
FieldForm* TFormFA_Change::pageOf(const QString& field) const {
    return pages_[0]->box(field) ? pages_[0] : pages_[1];
}

void TFormFA_Change::listCategories() {
    pages_[0]->setChoices("TypeCode", assetCategories());
}

void TFormFA_Change::openTyped() {
    // Runs when the dialog starts and whenever the number has been entered. With a card open it
    // does nothing, so merely passing through the box doesn't load the card again and lose input.
    const QString code = code_->text().trimmed();
    if (asset_.isOpen() || code.isEmpty())
        return;
    const QSignalBlocker once(code_); // a refusal takes the focus from the box, which is left again then
    // A refused number leaves no card open, as AssetCard::open() closes it first; the box is
    // emptied for another try.
    if (!attempt(this, {}, [&] { asset_.open(code); })) {
        code_->clear();
        code_->setFocus();
    }
    tabs_->setCurrentIndex(0); // where Enter leads to its name
    refresh();
}

void TFormFA_Change::refresh() {
    // Asks the card about each field every time, since an entry, a save or another number can
    // change the answer.
    for (const QString& field : std::as_const(entered_))
        pageOf(field)->setReadOnly(field, !asset_.mayChange(field));
    const bool isWork = asset_.isOpen() && asset_.card.current().text("DepMode") == byWork;
    for (const char* field : {"CutDate", "CutMode"})
        pageOf(field)->setShown(field, asset_.isReduction());
    pageOf("WorkUnit")->setShown("WorkUnit", isWork);
    labels_["LifeSpan"]->setText(asset_.lifeCaption() + "：");
    labels_["PerRate"]->setText(isWork ? "单位工作量折旧率：" : "每期折旧率：");
    labels_["PerValue"]->setText(isWork ? "单位工作量折旧额：" : "每期折旧额：");
    labels_["LastDepPerid"]->setText(isWork ? "入账前已提折旧工作量：" : "入账前已提折旧期间数：");
    const bool editable = asset_.isOpen() && !asset_.isReduction();
    attachments_->setReadOnly(!editable);
    // The attachments come right after the field pages, so their index equals the number of those,
    // here 2.
    for (QAction* command : lineCommands_->actions()) // their keys would work on the other pages, too
        command->setEnabled(editable && tabs_->currentIndex() == pages_.size());
}

void TFormFA_Change::pressed(const QString& field) {
    // The categories may have been edited, so the choices are read again.
    if (field == "TypeCode") {
        editCategories(this);
        return listCategories();
    }
    const auto chosen = field == "DepExpSubCode"
                            ? ChooseLeafAccount(this, "5", "营业费用")
                            : ChooseLeafAccount(this, "1", field == "FaSubCode" ? "固定资产" : "累计折旧");
    if (!chosen)
        return;
    // The code goes first. When it is locked because of depreciation, enter() throws here, before
    // the name is changed, which has no such lock. Chopping "Code" off "FaSubCode" leaves "FaSub",
    // hence "FaSubName".
    asset_.enter(field, chosen->code);
    asset_.enter(field.chopped(4) + "Name", chosen->name);
}

// Answers false without a card, and also when the action has failed and the user has been told.
bool TFormFA_Change::perform(const QString& failurePrefix, const std::function<void()>& action) {
    return asset_.isOpen() &&
           attemptChecked(this, failurePrefix, action, [this](const CheckFailure& failure) {
               // The page has to be turned before its box can take the focus.
               tabs_->setCurrentIndex(pages_.indexOf(pageOf(failure.field)));
               pageOf(failure.field)->focusBox(failure.field);
           });
}

bool TFormFA_Change::mayLose(const QString& question) {
    finishSilently(this); // what is being typed is a change, too
    return !asset_.hasUnsavedChanges() || Confirm(this, "数据还没有保存，" + question);
}

// Escape, the close button of the window and the exit command all end up here, so none of them
// skips the question.
void TFormFA_Change::reject() {
    if (mayLose("您确信要退出吗？"))
        QDialog::reject();
}

void TFormFA_Change::save() {
    // The hints are asked for only after a successful save, as they compare the stored change with
    // the voucher.
    if (perform("保存失败！", [this] { asset_.save(); }))
        MsgBox(this, "保存成功！" + asset_.voucherHint() + asset_.depreciationHint(), "提示：",
               QMessageBox::Information);
}

void TFormFA_Change::makeVoucher() {
    QString number;
    // Shown for an audited voucher, too, whose number makeVoucher() answers without having changed
    // it.
    if (perform("生成记账凭证失败！", [&] { number = asset_.makeVoucher(); }))
        showVoucherDialog(this, number);
}

void TFormFA_Change::remove() {
    // A new card has nothing stored to delete. The conditions run in this order, so the user is
    // asked before anything is removed.
    if (!asset_.isOpen() || asset_.card.current().isNew() || !Confirm(this, asset_.removalQuestion()) ||
        !perform("删除失败！", [this] { asset_.remove(); }))
        return;
    // The card has closed itself, so the number is cleared and refresh() locks the boxes until
    // another one is entered.
    code_->clear();
    refresh();
    MsgBox(this, "删除成功！", "提示：", QMessageBox::Information);
}
