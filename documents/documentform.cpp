/*
 * Puts one document into a window: a number box, header boxes, a grid of lines, footer boxes and
 * the buttons and hot keys that act on them. What is typed goes through the entry rules set in
 * follow() and followGrid() into the document, and refresh() then derives from the document what
 * is editable or enabled. Most actions run through perform(), which lets the document undo a step
 * that was lost halfway, while saving and posting go through performSave(), which also shows a
 * number that changed on the way. The constructor depends on its order: tools before grid, hot
 * keys before the command bar that names one of them, and the layout last. A window whose layout
 * isn't arranged gets neither command buttons nor bottom row here.
 */
#include "documents/documentform.h"

#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/numbering.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/correction.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/hotkeys.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "core/ui/numberbox.h"
#include "documents/dialogs/dialogs.h"
#include "documents/received.h"
#include "documents/rowsbykey.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QSplitter>
#include <QTimer>
#include <QToolButton>

// The numbers are those that runCommand() receives. Several may lead to the same field, as 111 and
// 151 both do to BMBM. A box that a window doesn't have does no harm, since goTo() finds no form
// for it. An entry without a kind just focuses its box, while 401 presses the button of DWBM.
QHash<int, KeyTarget> usualKeys() {
    return {{102, {"RQ"}},
            {111, {"BMBM"}},
            {121, {"DWBM"}},
            {151, {"BMBM"}},
            {161, {"JBRBM"}},
            {181, {"FKQX"}},
            {182, {"SKQX"}},
            {191, {"PJLX"}},
            {192, {"PJHM"}},
            {311, {"TJE"}},
            {321, {"XJS"}},
            {322, {"XJS"}},
            {341, {"JSFSBM"}},
            {352, {"BZ"}},
            {401, {"DWBM", KeyTarget::BoxPicker}},
            {402, {"YPBM", KeyTarget::CellPicker}},
            {403, {"SCPH", KeyTarget::CellPicker}},
            {405, {"SL", KeyTarget::CellButton}}};
}

DocumentForm::DocumentForm(std::unique_ptr<Document> document, const DocumentLayout& layout, QWidget* parent)
    : QWidget(parent), document_(std::move(document)), layout_(layout) {
    // The code names grid layout, hot keys and print format. A window that shares its kind with
    // another can bring its own and so keep these apart.
    if (layout_.code.isEmpty())
        layout_.code = document_->kind.code;
    setObjectName(layout.name);
    setWindowTitle(layout.caption);
    // Closing the window deletes it, and the document that it owns goes with it.
    setAttribute(Qt::WA_DeleteOnClose);
    // In this order the Tab key goes through them.
    commands_ = new CommandBar(this);
    buildNumberBox();
    header_ = new FieldForm(&document_->header, layout.header, this);
    buildLineTools();
    if (document_->kind.lines)
        buildGrid();
    footer_ = new FieldForm(&document_->header, layout.footer, this);

    follow(header_);
    follow(footer_);
    // The second function tells which commands pick something. A command without an entry in the
    // layout's keys answers with a default target.
    hotKeys_ = new HotKeys(
        this, layout_.keyScope.isEmpty() ? layout_.code : layout_.keyScope,
        [this](int command) { runCommand(command); },
        [this](int command) { return layout_.keys.value(command).picks(); });
    EnterAsTab(this);
    // The lambda keeps the last day it knew and swaps it for the new one at each call. A window
    // opened on the 1st passes the 1st to followDay() when the 2nd begins, and the 2nd when the
    // 3rd does.
    onNewDay(this, [this, day = FormDM->BusinessDate]() mutable {
        document_->followDay(std::exchange(day, FormDM->BusinessDate));
        refresh();
    });
    if (layout_.logged)
        WriteLog("进入[" + layout_.caption + "]");
    // Such a window has to place the widgets itself. The audit buttons are missing then, which is
    // why refresh() tests audit_.
    if (!layout_.isArranged)
        return;
    auto* column = new QVBoxLayout(this);
    column->addLayout(buildCommands());
    column->addWidget(header_);
    column->addLayout(lineTools_);
    if (grid_)
        column->addWidget(grid_, 1);
    else
        column->addStretch();
    column->addLayout(buildBottom());
    // The qualified call says what holds in a constructor anyway: the part of a derived window
    // doesn't exist yet, so no version of its own can run.
    DocumentForm::refresh();
}

DocumentForm::~DocumentForm() {
    if (layout_.logged)
        WriteLog("退出[" + layout_.caption + "]");
}

void DocumentForm::buildNumberBox() {
    number_ = new NumberBox(this);
    number_->setObjectName("Edit_ID");
    number_->setMaxLength(document_->header.column("ID").width);
    number_->setFixedWidth(170);
    // textEdited comes from the user's typing and not from setText(), so numbers that the program
    // shows don't drop the document.
    connect(number_, &QLineEdit::textEdited, this, &DocumentForm::numberEdited);
    whenEntered(number_, [this] { leaveNumberBox(); });
}

// Needs grid_ and hotKeys_ to be there already: the export and column buttons depend on the one,
// the print button's tip on the other.
QLayout* DocumentForm::buildCommands() {
    commands_->add("tbADD", "document-new", "新增[&A]", [this] {
        if (mayDropDocument())
            startNew();
    });
    commands_->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
    commands_->add("tbDelete", "edit-delete", "删除[&D]", [this] { removeDocument(); });
    if (grid_ && layout_.exports)
        commands_->add("tbDC", "document-export", "导出[&O]", [this] { exportLines(); });
    if (layout_.prints)
        commands_->add("tbPrint", "document-print", "打印[&P]", [this] { print(); })
            ->setToolTip("打印；" + hotKeys_->keyOf(421) + " 设置打印格式");
    addCustomizing();
    commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });

    auto* caption = new QLabel(layout_.numberCaption, this);
    caption->setObjectName("Label_ID");
    caption->setBuddy(number_);
    auto* row = new QHBoxLayout;
    row->addWidget(commands_, 1);
    row->addWidget(caption);
    row->addWidget(number_);
    return row;
}

// What is seldom used leaves its letter to another button that shows the same.
static void yieldAltKey(QAction& command, const QWidget& window) {
    // Hidden buttons don't count. isHidden() is asked instead of its counterpart isVisible(),
    // which would be false for every button while the window itself isn't shown yet.
    const auto buttons = window.findChildren<QAbstractButton*>();
    const auto showsIt = [&](const QAbstractButton* button) {
        // A tool button that stands for an action carries the shortcut there, a push button has it
        // itself. The command's own tool button is left out, or each command would give way to
        // itself.
        const auto* tool = qobject_cast<const QToolButton*>(button);
        const QAction* action = tool ? tool->defaultAction() : nullptr;
        return action != &command && !button->isHidden() &&
               (action ? action->shortcut() : button->shortcut()) == command.shortcut();
    };
    if (std::none_of(buttons.begin(), buttons.end(), showsIt))
        return;
    // "热键[&H]" becomes "热键". The shortcut is cleared as well, since two equal ones would be
    // ambiguous and neither would fire.
    command.setText(command.text().section(u'[', 0, 0));
    command.setShortcut({});
}

// The menu opens below its own button, which is looked up at the click. Being in menus_, the whole
// menu is disabled by refresh() while the document can't be edited.
QMenu* DocumentForm::addCommandMenu(const QString& name, const QString& icon, const QString& text) {
    auto* menu = new QMenu(this);
    menus_ << commands_->add(name, icon, text, [this, menu, name] {
        const QWidget* button = commands_->widgetForAction(commands_->findChild<QAction*>(name));
        menu->popup(button->mapToGlobal(button->rect().bottomLeft()));
    });
    return menu;
}

// Each item runs through edit(), so it is refused in a document that can't be edited and undone
// when it fails halfway, whatever `run` does.
QAction* DocumentForm::addMenuItem(QMenu* menu, const QString& name, const QString& text,
                                   const std::function<void()>& run) {
    QAction* item = menu->addAction(text, this, [this, run] { edit(run); });
    item->setObjectName(name);
    return item;
}

void DocumentForm::addCustomizing() {
    if (grid_)
        commands_->add("tbSZBL", "view-table-of-contents-ltr", "表栏[&B]", [this] { EditGridLayout(grid_); });
    commands_->add("tbHotKey", "input-keyboard", "热键[&H]", [this] { hotKeys_->edit(); });
    QTimer::singleShot(0, this, [this] { // when the kind has added its own buttons
        for (const char* name : {"tbSZBL", "tbHotKey"})
            if (auto* command = commands_->findChild<QAction*>(name))
                yieldAltKey(*command, *this);
    });
}

// The stretch in the middle parts the row: addLineTool() inserts before it, and what is appended
// to lineTools_ stands at the right. This runs before buildGrid(), so the two buttons made here
// take no part in the tab order around the grid.
void DocumentForm::buildLineTools() {
    lineTools_ = new QHBoxLayout;
    lineToolsMiddle_ = new QHBoxLayout;
    lineToolsMiddle_->addStretch();
    lineTools_->addLayout(lineToolsMiddle_, 1);
    const auto add = [this](const char* text, const char* name, const char* icon,
                            void (DocumentForm::*run)()) {
        QPushButton* button = addLineTool(text, name, [this, run] { (this->*run)(); });
        button->setIcon(QIcon::fromTheme(icon));
        button->setFocusPolicy(Qt::NoFocus); // the keyboard has its own ways
        whenEditable_ << button;
    };
    // Typed lines get both buttons, offered ones can just be deleted, and fixed ones get neither.
    if (document_->takesTypedLines())
        add("添加行", "btAddLine", "list-add", &DocumentForm::addLine);
    if (document_->kind.lines && document_->kind.lines->source != Document::Lines::Fixed)
        add("删除行", "btDeleteLine", "list-remove", &DocumentForm::deleteLine);
}

QPushButton* DocumentForm::addLineTool(const QString& text, const QString& name,
                                       const std::function<void()>& run) {
    auto* button = new QPushButton(text, this);
    button->setObjectName(name);
    lineTools_->insertWidget(lineTools_->indexOf(lineToolsMiddle_), button);
    button->setFocusPolicy(Qt::TabFocus); // Enter passes it on the way from the boxes to the lines
    if (grid_) {                          // just before the lines
        // The first call puts the button behind the grid, the second puts the grid behind the
        // button. Out of "box, grid, next" comes "box, grid, button, next" and then "box, button,
        // grid, next".
        setTabOrder(grid_, button);
        setTabOrder(button, grid_);
    }
    // What is still being typed is entered first. When that doesn't succeed the action isn't run,
    // for it would work on the old value.
    connect(button, &QPushButton::clicked, this, [this, run] {
        if (finishEntry(this))
            perform({}, run);
        refresh();
    });
    return button;
}

// Called just for kinds with lines, as followGrid() reads kind.lines without asking. The stored
// layout is loaded after the columns and the footer are set.
void DocumentForm::buildGrid() {
    grid_ = new DataGrid(&document_->lines, layout_.columns, this);
    grid_->setObjectName("DBGridEh1");
    grid_->setFooter(layout_.countField, layout_.sums);
    LoadGridLayout(grid_, layout_.code);
    followGrid();
}

// Needs the grid in an arranged layout. On the left the panel takes place 0 and pushes the grid to
// 1, on the right it is the other way round; the grid gets the stretch in both cases. A panel of
// 250 on the left gives the sizes 250 and 900, which the splitter fits to the room there is.
void DocumentForm::placeBesideLines(QWidget* panel, Qt::Edge edge, int width) {
    const int place = edge == Qt::LeftEdge ? 0 : 1;
    auto* halves = new QSplitter;
    // replaceWidget() hands back the layout item of the replaced widget, which belongs to the
    // caller and has to be deleted. The grid itself lives on and moves into the splitter.
    delete layout()->replaceWidget(grid_, halves);
    halves->addWidget(grid_);
    halves->insertWidget(place, panel);
    halves->setStretchFactor(1 - place, 1);
    QList<int> sizes{900, 900};
    sizes[place] = width;
    halves->setSizes(sizes);
}

void DocumentForm::placeBelowLines(QWidget* panel, int stretch) {
    // The bottom row is the last item of the column, so a panel goes just above it. Several panels
    // stand in the order in which they were added. The cast relies on the column that the
    // constructor made.
    static_cast<QBoxLayout*>(layout())->insertWidget(layout()->count() - 1, panel, stretch);
}

QLayout* DocumentForm::buildBottom() {
    auditButtons_ = new QGridLayout;
    auditButtons_->setVerticalSpacing(3);
    // audit_ is still null while its own button is placed, so this one keeps the usual focus
    // policy, and those placed later are reached by Tab but not by a click.
    audit_ = placeAuditButton("审核通过(&T)", "btOK");
    connect(audit_, &QPushButton::clicked, this, [this] { post(Posting::Audit); });
    unaudit_ = placeAuditButton("取消审核(&Q)", "btNotOK");
    connect(unaudit_, &QPushButton::clicked, this, [this] { post(Posting::Unaudit); });
    whenAudited_ << unaudit_;
    if (document_->kind.settledByOthers)
        addAuditButton("结算历程(&H)", "btJSLC",
                       [this] { ShowSettlementHistory(this, document_->head(), document_->kind.code); });
    // Which of the two is done is decided at the click, because review() turns this button into
    // the one that prints. Like the others in whenAudited_ it stays disabled until the document is
    // audited.
    voucher_ = addAuditButton("调阅凭证(&L)", "btDYPZ", [this] { inReview_ ? print() : showVoucher(); });
    voucher_->setVisible(document_->kind.hasVoucher);

    auto* bottom = new QHBoxLayout;
    bottom->addWidget(footer_, 1);
    bottom->addLayout(auditButtons_);
    return bottom;
}

// In as many rows as the boxes beside them: small screens are narrow.
QPushButton* DocumentForm::placeAuditButton(const QString& text, const QString& name) {
    auto* button = new QPushButton(text, this);
    button->setObjectName(name);
    // The buttons fill the grid column by column. With two footer boxes or more there are two
    // rows, and the third button (place 2) gets row 0, column 1; with one box it gets row 0,
    // column 2. A hidden button still counts as placed.
    const int rows = std::clamp<int>(layout_.footer.size(), 1, 2), place = auditButtons_->count();
    auditButtons_->addWidget(button, place % rows, place / rows);
    if (audit_) // a second Enter mustn't take back what was just opened or posted
        button->setFocusPolicy(Qt::TabFocus);
    return button;
}

// For buttons that make sense once the document is audited: refresh() enables them by that alone.
// A kind may add its own after the bottom row has been built.
QPushButton* DocumentForm::addAuditButton(const QString& text, const QString& name,
                                          const std::function<void()>& run) {
    QPushButton* button = placeAuditButton(text, name);
    whenAudited_ << button;
    connect(button, &QPushButton::clicked, this, [this, run] { perform({}, run); });
    return button;
}

// --- what the user enters

void DocumentForm::follow(FieldForm* form) {
    // perform() would move the focus at once, and the box would take it back. So the failed check
    // is kept and its field is focused once the box is through.
    form->entryRule = [this](Row header, const QString& field, const QString& text) {
        bool taken = false;
        std::optional<CheckFailure> missing;
        attemptChecked(
            this, {}, [&] { document_->wholly([&] { taken = document_->enterRead(field, text, asker()); }); },
            [&](const CheckFailure& failure) { missing.emplace(failure); });
        refresh();
        if (missing && !missing->field.isEmpty()) // later than the refused box takes the focus back
            QTimer::singleShot(1, this, [this, failure = *missing] { focusOn(failure); });
        // The box gets what the header holds now, not what was typed, since the document may have
        // put another value in its place. An entry that failed leaves `taken` false and counts as
        // refused.
        return taken ? EntryResult(header.value(field)) : refused;
    };
    form->buttonPressed = [this](const QString& field) { edit([&] { headerButton(field); }); };
}

void DocumentForm::followGrid() {
    // As for the header, the cell shows the line's value afterwards. Here perform() can focus the
    // faulty cell itself.
    grid_->entryRule = [this](Row line, const QString& field, const QString& text) {
        bool taken = false;
        perform({}, [&] { taken = document_->enterRead(line, field, text, asker()); });
        showCurrentLine();
        return taken ? EntryResult(line.value(field)) : refused;
    };
    // The button can be pressed in a cell that is just being read, so the right to edit is asked
    // for here.
    grid_->buttonPressed = [this](Row line, const QString& field) {
        if (!canEdit())
            return;
        perform({}, [&] { lineButton(line, field); });
        showCurrentLine();
    };
    grid_->moved = [this] { showCurrentLine(); };
    grid_->growsDown = document_->takesTypedLines();
    // beginsRow is set just where typing the key starts a line. deleteLine() relies on its being
    // empty otherwise.
    if (document_->takesTypedLines() && document_->kind.lines->key == layout_.firstCell)
        grid_->beginsRow = layout_.firstCell;
    if (document_->kind.lines->source == Document::Lines::Offered)
        grid_->typedInto = layout_.firstCell;
    // Leaving the last cell opens a new line where lines are typed. Where the program finds them,
    // entry goes on behind the grid. A document that can't be edited does neither.
    grid_->pastEnd = [this] {
        if (canEdit() && document_->takesTypedLines())
            addLine();
        else if (canEdit())
            goOn(this);
        showCurrentLine();
    };
}

// An empty line at the end serves as the new one.
void DocumentForm::addLine() {
    Dataset& lines = document_->lines;
    if (lines.isEmpty() || !lines.at(lines.count() - 1).isEmpty(document_->kind.lines->key))
        document_->appendLine();
    // The line is made current before its cell gets the focus, so what is typed next goes into it
    // and not into the line left behind.
    lines.setCurrent(lines.at(lines.count() - 1));
    grid_->focusCell(layout_.firstCell);
}

void DocumentForm::deleteLine() {
    // Has to be asked before the removal: afterwards another line is the current one and the count
    // has changed.
    const bool wasLast =
        document_->lines.positionOf(document_->lines.current()) == document_->lines.count() - 1;
    perform({}, [&] { document_->removeLine(document_->lines.current()); });
    // When the last line has gone there would be nothing left to type into.
    document_->ensureLine();
    // What is typed next is a drug. In the line that moved up it would change the batch, or nothing.
    // Drugs are known by their codes wherever these are typed, and sales go on to the next quantity.
    if (!grid_->beginsRow.isEmpty() && (wasLast || layout_.firstCell != "YPBM" || !grid_->takesNumber()))
        grid_->setCurrentField(grid_->beginsRow);
    showCurrentLine();
}

// refresh() follows even when nothing was run, so controls that no longer fit the document's state
// are put right.
void DocumentForm::edit(const std::function<void()>& action) {
    if (canEdit())
        perform({}, action);
    refresh();
}

// For steps that must be done wholly or not at all. False when the action failed; the message has
// been dealt with then, so callers just stop.
bool DocumentForm::perform(const QString& failurePrefix, const std::function<void()>& action) {
    return run(failurePrefix, [&] { document_->wholly(action); });
}

// Without wholly(): what the document had changed before a failure stays. performSave() needs
// this, for a posting that fails may have stored the document already, even under a new number.
bool DocumentForm::run(const QString& failurePrefix, const std::function<void()>& action) {
    return attemptChecked(this, failurePrefix, action,
                          [this](const CheckFailure& failure) { focusOn(failure); });
}

bool DocumentForm::performSave(const QString& failurePrefix, const std::function<void()>& action) {
    // Lines that can only be read may have been sorted by a click on a title, and saving numbers them.
    if (grid_ && !document_->isAudited() && !grid_->anyEditable())
        sortBy(document_->lines, document_->kind.lines->order);
    // Kept to notice a changed number: a new document gets the next one when somebody else has
    // saved its number first.
    const QString wanted = document_->number();
    const bool done = run(failurePrefix, [&] {
        // Before a refusal is shown: the document may have been stored under another number.
        const QScopeGuard show([this] { number_->setText(document_->number()); });
        action();
    });
    const QString number = document_->number();
    refresh();
    // A till that numbers by itself has the next customer waiting once this one's document is posted.
    const bool isDone = document_->isAudited() && number_->isReadOnly();
    // The result of the action isn't asked for, since the number may change although the posting
    // failed. With "0007" wanted and "0008" stored the user is told of both; an empty number means
    // that nothing is open any more.
    if (!number.isEmpty() && number != wanted && !isDone)
        MsgBox(this, QString("单号[%1]已被使用，本单已改用单号[%2]！").arg(wanted, number), "提示：",
               QMessageBox::Information);
    return done;
}

// Header boxes come before those of the footer. Null when neither has the field, which then
// belongs to the grid or isn't shown at all.
FieldForm* DocumentForm::formOf(const QString& field) {
    return header_->box(field) ? header_ : footer_->box(field) ? footer_ : nullptr;
}

void DocumentForm::focusOn(const CheckFailure& failure) {
    if (failure.field.isEmpty())
        return;
    // A negative line stands for the header. A field that neither form has is looked for in the
    // grid even then.
    if (FieldForm* form = formOf(failure.field); form && failure.line < 0) {
        form->focusBox(failure.field);
    } else if (grid_) {
        // Comes before the position is checked, so that a complaint about missing lines finds a
        // line with a cell to focus.
        if (canEdit())
            document_->ensureLine();
        if (failure.line >= 0 && failure.line < document_->lines.count())
            document_->lines.setCurrent(document_->lines.at(failure.line));
        grid_->focusCell(failure.field);
    }
}

// What stands beside the lines is no stop on the way to them, but leads there.
bool DocumentForm::focusNextPrevChild(bool next) {
    // Three things have to meet for the shortcut into the grid: Tab goes forward, there is a grid,
    // and the focus is on something beside the lines. Boxes inside a FieldForm keep their usual
    // order even when they take the focus by click alone.
    const QWidget* focus = focusWidget();
    // Nor is what stays open once the document is posted: the arrow that looks through the lines would change
    // it.
    const bool isBeside =
        focus &&
        ((focus == number_ && document_->isAudited()) ||
         (focus->focusPolicy() == Qt::ClickFocus && !qobject_cast<FieldForm*>(focus->parentWidget())));
    if (!next || !grid_ || !isBeside)
        return QWidget::focusNextPrevChild(next);
    grid_->setFocus(Qt::TabFocusReason);
    return true;
}

// --- what is shown

void DocumentForm::learnRights() {
    // The server is asked just for a draft that can't be edited, not at each key. The window
    // changes when the renewed options allow editing after all.
    if (isDraft() && !canEdit() && attempt(this, {}, [] { FormDM->Renew(); }) && canEdit())
        refresh();
}

// A key or a click that nothing takes.
bool DocumentForm::event(QEvent* event) {
    // Qt passes keys and clicks on to the window when the widget below has ignored them, as
    // disabled and read-only ones do. So an attempt to type into a locked draft ends up here.
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::KeyPress)
        learnRights();
    return QWidget::event(event);
}

// To be called after whatever may change the document's state: everything is derived anew from the
// document, and no state of the controls is carried over.
void DocumentForm::refresh() {
    const bool editable = canEdit();
    // Some kinds keep a few fields open after the audit, for users who may add such documents, but
    // not during a review. In other states the list is empty, and the forms and the grid follow
    // `editable` alone.
    const bool staysOpen = layout_.isArranged && document_->isAudited() && !inReview_ &&
                           document_->rightRefusal("Add").isEmpty();
    const Document::Fields stillOpen = staysOpen ? document_->kind.openWhenAudited : Document::Fields();
    header_->setEditable(editable, stillOpen.header);
    footer_->setEditable(editable, stillOpen.header);
    if (grid_)
        grid_->setReadOnly(!editable, stillOpen.lines);
    if (audit_)
        audit_->setEnabled(mayAudit());
    for (QAction* menu : std::as_const(menus_))
        menu->setEnabled(editable);
    for (QPushButton* button : std::as_const(whenEditable_))
        button->setEnabled(editable);
    for (QPushButton* button : std::as_const(whenAudited_))
        button->setEnabled(document_->isAudited());
    showCurrentLine();
}

// True while documents of this window have to be audited elsewhere. It is asked anew each time, as
// the option can change while the window is open.
bool DocumentForm::needsReview() const {
    return layout_.reviewed && !inReview_ && FormDM->GspCheck;
}

bool DocumentForm::mayAudit() const {
    return document_->isOpen() && !document_->isAudited() && !needsReview();
}

void DocumentForm::review(const QString& number, const QString& word) {
    // Set before the document is shown, because refresh(), needsReview() and the voucher button go
    // by it.
    inReview_ = true;
    setWindowTitle(windowTitle() + word + " ( 单号: " + number + " )");
    for (QAction* command : commands_->actions()) // their keys would work without them
        command->setEnabled(false);
    commands_->hide();
    number_->hide();
    findChild<QLabel*>("Label_ID")->hide();
    for (int i = 0; i < lineTools_->count(); ++i)
        if (QWidget* tool = lineTools_->itemAt(i)->widget())
            tool->hide();
    voucher_->setText("打印凭证(&D)");
    voucher_->show();
    // Last, when the window has its final form. open() begins a new document when the number isn't
    // stored, hence the test that follows.
    showDocument(number);
    if (document_->isNew()) // it was deleted meanwhile
        document_->close();
}

// --- which document

void DocumentForm::showDocument(const QString& number) {
    const QSignalBlocker once(number_); // a refusal takes the focus from the box, which would open it again
    number_->setText(number);
    const bool opened = perform({}, [&] {
        const WaitCursor wait;
        document_->open(number);
    });
    // A document half opened isn't kept: box and document are both emptied, so that they agree.
    // showOpened() runs in this case too and locks the boxes.
    if (!opened) {
        document_->close();
        number_->clear();
    }
    showOpened();
}

// The server is asked first about what it may have stored before the line broke.
static bool mayLose(QWidget* form, Document& document, const QString& question) {
    // Has to come before hasUnsavedChanges(), which would not know of a value still in its box.
    finishSilently(form); // what is being typed is a change, too
    try {
        // Or he would enter it again.
        if (document.learnOutcome() && document.isAudited())
            MsgBox(form, "单据[" + document.number() + "]已经审核通过！");
    } catch (const Failure&) { // it is still away
        // While the outcome is unknown the question is asked even if nothing seems unsaved. True
        // lets the caller drop the document.
        return Confirm(form, "与数据库的连接已断开，不能确定该单是否已经保存或审核，" + question);
    }
    return !document.hasUnsavedChanges() || Confirm(form, "数据还没有保存，" + question);
}

bool DocumentForm::mayDropDocument() {
    return mayLose(this, *document_, "您确信要放弃吗？");
}

void DocumentForm::numberEdited() {
    const int typedTo = number_->cursorPosition();
    // The blocker lives until the end of the if statement, so it covers both the question, which
    // takes the focus, and the old number being put back.
    if (const QSignalBlocker once(number_); !mayDropDocument())
        return number_->setText(document_->number());
    number_->setCursorPosition(typedTo); // what follows is of the same number
    // From the first changed character on, nothing is open. leaveNumberBox() depends on this: it
    // opens a number just when no document is there.
    document_->close();
    refresh();
}

void DocumentForm::leaveNumberBox() {
    const QString typed = withoutFullWidth(number_->text()); // copied ones bring blanks and line ends along
    if (document_->isOpen() || typed.isEmpty())
        return;
    const QSignalBlocker once(number_); // a question takes the focus from the box, which is left again then
    bool opens = false;
    // `opens` stays false when the server can't be asked, and the box is cleared as if the user
    // had said No.
    attempt(this, {}, [&] { opens = isNumberMeant(typed); });
    opens ? showDocument(typed) : number_->clear();
}

// A drug's code gets here easily, and would be the number of a new document.
bool DocumentForm::isNumberMeant(const QString& text) {
    // Cheapest test first: a text that looks like a number is accepted without asking the server,
    // a stored one without asking the user. The question is left for texts that are neither.
    const QString stored = "select 1 from " + document_->header.table() + " where ID = ?";
    return looksNumbered(text) || FormDM->MainConnection->value(stored, {text}).isValid() ||
           Confirm(this, "没有单号为[" + text + "]的单据，以此单号新增单据吗？");
}

void DocumentForm::startNew() {
    const bool began = perform({}, [&] {
        document_->startNew();
        header_->renewLists();
    });
    // number() is empty for a closed document, so the line below clears the box after a failure.
    if (!began)
        document_->close();
    number_->setText(document_->number());
    showOpened();
}

// Also runs when nothing could be opened. A stored document leaves the focus where it is, while a
// new one goes straight to the first entry.
void DocumentForm::showOpened() {
    refresh();
    if (grid_) // else Enter leads to the cell that was left in the last document
        grid_->setCurrentField(layout_.firstCell);
    if (document_->isNew())
        beginEntry();
}

// Without a grid, firstCell names a box of the header.
void DocumentForm::beginEntry() {
    if (grid_)
        grid_->focusCell(layout_.firstCell);
    else
        header_->focusBox(layout_.firstCell);
}

void DocumentForm::browse(bool back) {
    perform({}, [&] {
        // The search starts from the text of the box, not from the document, so it also works when
        // nothing is open. Getting the same number back means that there is no further one in this
        // direction.
        const QString found =
            BrowseDocument(document_->kind.code, number_->text(), back ? Browse::Prior : Browse::Next);
        if (found == number_->text())
            throw Failure("不好意思，前面已经没有单据了！");
        // Asked last: whoever has reached the end needn't decide about his changes.
        if (mayDropDocument())
            showDocument(found);
    });
}

// --- what is done with it

bool DocumentForm::lacksRight(const QString& action) {
    // True when the right is missing or couldn't be asked for. attempt() has dealt with the
    // refusal by then, so callers just return.
    return !attempt(this, {}, [&] { document_->requireRight(action); });
}

void DocumentForm::save() {
    // Fixed before saving. An audited document can be saved just when its kind leaves fields open;
    // isDraft() is asked again for the message, which mentions the review for drafts alone.
    const bool staysOpen = document_->isAudited() && !document_->kind.openWhenAudited.isEmpty();
    if ((isDraft() || staysOpen) && performSave("保存失败！", [&] { document_->save(SaveMode::Button); }))
        MsgBox(this, isDraft() && needsReview() ? "保存成功！该单须在[审批中心]中审核。" : "保存成功！",
               "提示：", QMessageBox::Information);
}

void DocumentForm::pressAudit() {
    if (isDraft() && needsReview()) // its button is off: whoever comes by a key or a list is told why
        return post(Posting::Audit);
    // click() does nothing on a disabled button, so the key obeys the same conditions as the
    // mouse.
    audit_->click();
}
void DocumentForm::pressUnaudit() {
    unaudit_->click();
}

void DocumentForm::post(Posting posting) {
    const QString right = posting == Posting::Audit ? "OK" : "Not OK";
    if (!finishEntry(this))
        return;
    // In such windows a user without the right to audit still gets his document stored. The
    // refusal is then shown by lacksRight() below.
    if (posting == Posting::Audit && layout_.savesBeforeRight && !document_->rightRefusal(right).isEmpty() &&
        !performSave("保存失败！", [&] { document_->save(SaveMode::BeforeAudit); }))
        return;
    if (lacksRight(right))
        return;
    const QString action = actionText(posting);
    // Not the same as the result of performSave(): a question answered with No is no failure, yet
    // nothing was posted.
    bool posted = false;
    performSave(action + "失败！", [&] {
        const WaitCursor wait;
        if (posting == Posting::Audit && layout_.reviewed) {
            FormDM->Renew(); // the quality rules may hold since this window was opened
            if (needsReview())
                throw Failure("已启用GSP流程，该单须在[审批中心]中审核！");
        }
        posted = document_->post(posting, asker());
    });
    if (!posted) {
        // Taken out and emptied, so that the place to go on doesn't turn up again after a later
        // attempt.
        QString next = std::exchange(document_->continuesAt, {});
        if (grid_ && !grid_->caption(next).isEmpty() && !grid_->isShown(next)) // not everybody sees prices
            next = layout_.firstCell;
        if (!next.isEmpty())
            forgetRefusal(); // it knows better where to go on than its text
        if (grid_ && !next.isEmpty())
            grid_->setCurrentField(next);
        // When the column can't be made current, or isn't one for numbers, the search goes on with
        // the boxes and then with the grid as a whole.
        if (grid_ && !next.isEmpty() && grid_->currentField() == next && grid_->takesNumber())
            return grid_->setFocus();
        if (!next.isEmpty() && formOf(next))
            return formOf(next)->focusBox(next);
        if (grid_ && focusWidget() == audit_) // else what is scanned next is lost
            grid_->setFocus();
        return;
    }
    // The pressed button is disabled now, and what is typed next corrects the document.
    const bool corrects = posting == Posting::Unaudit;
    // After an audit the grid gets the focus whenever there is one. After an unaudit it has to
    // have cells that can be edited and lines to edit.
    const bool inLines = grid_ && (!corrects || (grid_->anyEditable() && !document_->lines.isEmpty()));
    // An unaudit starts at the number box and moves on from there, into the grid or, without
    // usable lines, to the next box. After an audit without a grid the focus stays in the number
    // box.
    if (corrects || !inLines)
        number_->setFocus();
    if (inLines)
        grid_->setFocus(corrects ? Qt::TabFocusReason : Qt::OtherFocusReason);
    else if (corrects)
        goOn(number_);
    if (FormDM->ShowSuccessMessage)
        MsgBox(this, action + "成功！", "提示：", QMessageBox::Information);
    // What a window does after the audit runs by itself: if it fails, the user is told, but the
    // document stays audited.
    if (posting == Posting::Audit)
        attempt(this, {}, [this] { audited(); });
}

void DocumentForm::focusAudit() {
    if (audit_->isEnabled())
        audit_->setFocus();
}

void DocumentForm::removeDocument() {
    // The cheap refusals come first and the question last, so that nobody confirms a deletion that
    // isn't allowed anyway.
    if (!document_->isOpen() || lacksRight("Delete") ||
        WarnIf(this, document_->isAudited(), "该" + layout_.noun + "已审核通过，不能删除！") ||
        !Confirm(this, "您确信要删除该" + layout_.noun + "吗?"))
        return;
    const bool isOfStore = document_->header.has("ID_JBD") && document_->head().text("ID_JBD") == otherShift;
    // Has to be put together before remove(), while the document is still there.
    const QString notice = isOfStore ? QString() : removalNotice(); // its money never was here
    if (!perform("删除失败！", [&] { document_->remove(); }))
        return refresh(); // it may be known only now that it was audited
    number_->clear();
    number_->setFocus(); // as in a window just opened
    refresh();
    MsgBox(this, "删除成功！" + notice, "提示：", QMessageBox::Information);
}

// Which document a workbook holds.
static QString subjectOf(const RowView& head) {
    // A field is named when the kind has it, it is filled and the user may see it. So the list can
    // be shorter than four, and the workbook doesn't show what the window hides.
    QStringList texts;
    for (const char* field : {"ID", "RQ", "DWMC", "BMMC"})
        if (head.has(field) && !head.isEmpty(field) && maySee(head.column(field)))
            texts << head.column(field).caption + ":" + shownText(head, head.column(field), 2);
    return texts.join("　");
}

void DocumentForm::exportLines() {
    // The right is checked before saving, so a refused export writes nothing. Saving comes before
    // the output, so that the workbook agrees with what is stored.
    if (!document_->isOpen() || lacksRight("Export") ||
        !performSave("保存失败！", [&] { document_->save(SaveMode::BeforeOutput); }))
        return;
    ExportToExcel(this, *grid_, exportTitle(), subjectOf(document_->head()));
}

QString DocumentForm::exportTitle() {
    return FormDM->CompanyName + layout_.caption;
}

// It may have been made since the document was opened.
void DocumentForm::showVoucher() {
    const Dataset& header = document_->header;
    const QString stored = "select PZH from " + header.table() + " where ID = ?";
    // The voucher is shown under the `see` of ZCB when the header has that field, otherwise of
    // ZJE.
    ShowVoucher(this, FormDM->MainConnection->value(stored, {document_->number()}).toString(),
                header.column(header.has("ZCB") ? "ZCB" : "ZJE").see);
}

Report DocumentForm::report() {
    Report report{.title = layout_.caption, .header = document_->header, .lines = document_->lines};
    if (!document_->isAudited() && report.header.has("SHR")) // it names who took the audit back
        report.header.at(0).set("SHR", {});
    if (!layout_.amountField.isEmpty())
        report.amount = document_->head().number(layout_.amountField);
    // Last, so that a window can add to a report that has its header, lines and amount already.
    completeReport(report);
    return report;
}

void DocumentForm::print() {
    // What is printed has been stored first. When that fails nothing is printed.
    if (!document_->isOpen() || lacksRight("Print") ||
        !performSave("保存失败！", [&] { document_->save(SaveMode::BeforeOutput); }))
        return;
    perform("打印失败！", [&] {
        // printNow() answers false when nothing was printed, and then no success is reported.
        if (printNow())
            MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
    });
}

bool DocumentForm::printNow() {
    return printReport(this, GetDocumentPrintFormat(layout_.code), report());
}

void DocumentForm::designPrint() {
    perform({}, [&] {
        // With a document open, the designer gets its data, otherwise null. The report is a local
        // variable and lives until the designer returns.
        const Report open = document_->isOpen() ? report() : Report();
        DesignPrintFormat(this, "DJ", layout_.code, document_->isOpen() ? &open : nullptr);
    });
}

// --- hot keys

QString DocumentForm::keyOf(int command) const {
    return hotKeys_->keyOf(command);
}

void DocumentForm::runCommand(int command) {
    // The commands in this switch work in every state of the document, those below it just while
    // it can be edited.
    switch (command) {
    case 101:
        number_->setFocus();
        return number_->selectAll();
    case 421:
        return designPrint();
    case 501:
        return pressAudit();
    case 502:
        return pressUnaudit();
    case 701:
    case 702:
        // During a review the window stays with the document that was handed to it.
        return inReview_ ? void() : browse(command == 701);
    }
    if (!canEdit())
        return;
    // The window's own keys come last, so an entry for 361 or 801 has no effect where there is a
    // grid.
    if (command == 361 && grid_)
        grid_->focusCell(layout_.firstCell);
    else if (command == 801 && grid_)
        deleteLine();
    else if (layout_.keys.contains(command))
        goTo(layout_.keys[command]);
}

void DocumentForm::goTo(const KeyTarget& target) {
    // Cells can be reached just for these two kinds; the others look for a box. A box is focused
    // or, for the remaining kinds, has its button pressed, and a field without a box is passed
    // over.
    if (target.kind == KeyTarget::CellPicker || target.kind == KeyTarget::CellButton) {
        grid_->focusCell(target.field);
        if (grid_->currentField() == target.field) // the user may have hidden the column
            grid_->pressButton();
    } else if (FieldForm* form = formOf(target.field)) {
        target.kind == KeyTarget::Box ? form->focusBox(target.field) : form->pressButton(target.field);
    }
}

// --- closing

void DocumentForm::closeEvent(QCloseEvent* event) {
    // An event that isn't accepted keeps the window open. An accepted one deletes it, as the
    // constructor has asked for.
    event->setAccepted(mayLose(this, *document_, "您确信要退出吗？"));
}

void showInDialog(QWidget* owner, DocumentForm& form, const QString& number) {
    showModally(owner, form, {}, [&] {
        // An empty number means a new document. Otherwise the focus leaves the number box once
        // something was opened; after a failure it stays, so that another number can be typed.
        if (number.isEmpty())
            return form.startNew();
        form.showDocument(number);
        if (form.document().isOpen())
            leaveNumber(&form);
    });
}
