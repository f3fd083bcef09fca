/*
 * Runs a counter window in which one document after another is scanned, corrected and finished
 * from the keyboard. Scans come in through takeScan, keys through the event filter and
 * keyPressEvent, and clicks through the buttons of addStep; what is half typed is entered before a
 * step runs. refresh then derives from the document's state what may be used. A read-only number
 * box means that the next document starts by itself, while an editable one waits for a number. The
 * first button added is the main step, so one must exist before leaveScanBox or pressAudit runs.
 */
#include "counter/counterform.h"

#include "core/print/receipt.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "core/ui/choicebox.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "counter/titleband.h"
#include "documents/received.h"
#include "masterdata/lookup/importeddrug.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"
#include "sales/sounds.h"
#include "session/passwordforms.h"
#include "session/program.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QCloseEvent>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QShortcut>

static void loadSounds() { // as the resource demands, outside of any namespace
    Q_INIT_RESOURCE(sounds);
}

namespace {

// The windows are laid out for a screen that is 1366 pixels wide, and grow with larger ones.
int scaledToScreen(int pixels) {
    // Held as a double so that the division below isn't done in integers. The primary screen is
    // measured, even if the window stands on another.
    const double width = QGuiApplication::primaryScreen()->size().width();
    // On a screen 1920 wide the factor is about 1.406, so 96 becomes 135. A width of 1024 would
    // give 0.75 and is raised to 0.8; 3840 would give 2.81 and is cut to 2.
    return qRound(pixels * std::clamp(width / 1366, 0.8, 2.0));
}

} // namespace

// Begins with salesLayout and replaces the parts that differ at the counter; whatever isn't
// assigned here stays as it is there. The caller supplies the columns, the caption of the amount
// due and the right needed to change the salesman.
DocumentLayout counterLayout(const QList<GridColumn>& columns, const QString& dueCaption,
                             const QString& salesmanRight) {
    static const QHash<QString, int> widths = {
        {"XH", 42},   {"YPBM", 96}, {"YPMC", 166}, {"YPGG", 104}, {"JXMC", 62},  {"CDMC", 52},
        {"SCCJ", 96}, {"SCPH", 88}, {"YXQZ", 92},  {"JLDW", 40},  {"XS", 64},    {"YJ", 64},
        {"ZK", 70},   {"DJ", 64},   {"JE", 80},    {"YJ_HS", 74}, {"DJ_HS", 74}, {"HJ", 80},
        {"CKBM", 70}, {"CKMC", 64}, {"HWBH", 64},  {"KCSL", 68}};
    DocumentLayout layout = salesLayout();
    layout.header = {{
        {.field = "DWBM",
         .caption = "客户：",
         .name = "DBEdit_DW",
         .button = "btTS",
         .typedWith = "HY_SG",
         .nameField = "DWMC"},
        {.field = "BMBM",
         .caption = "部门：",
         .kind = FieldKind::Combo,
         .name = "DBLookupComboboxEh_BM",
         .choices = choicesOf(LoadDepartmentList(), "BM", "MZ")},
        {.field = "JBRBM",
         .caption = "营业员：",
         .kind = FieldKind::Combo,
         .name = "DBLookupComboboxEh_JBR",
         .changedWith = salesmanRight},
        saleTypeBox(),
        {.field = "BZ", .caption = "备注：", .name = "DBEdit_BZ"},
    }};
    layout.columns = columns;
    // The widths passed in with the columns are overwritten. A field without an entry in the table
    // gets 0, the default of QHash::value, so a new column needs an entry there too.
    for (GridColumn& column : layout.columns)
        column.width = scaledToScreen(widths.value(column.field));
    layout.footer = {{{.field = "ZHJ", .caption = "总计", .name = "DBEdit_ZJ", .readOnly = true}},
                     {{.field = "TJE", .caption = "调减", .name = "DBEdit_TJ"}},
                     {{.field = "YJS", .caption = dueCaption, .name = "DBEdit_YS", .readOnly = true}}};
    layout.balances = {"YUSYE", "YINSYE", "YINFYE", "LJJF", "SYJF"};
    layout.isArranged = false;
    return layout;
}

CounterForm::CounterForm(std::unique_ptr<SalesDocument> document, const DocumentLayout& layout,
                         QWidget* parent, int stepsInRow)
    : SalesForm(std::move(document), layout, parent), stepsInRow_(stepsInRow), choices_(new QHBoxLayout),
      bottom_(new QHBoxLayout), steps_(new QGridLayout), date_(new QLabel) {
    const IniFile& ini = FormDM->DefaultIni;
    sales().options.atCounter = true;
    sales().options.choosesSalesman = ini.flag("POS", "BX", false);
    sales().options.mergesRepeated = ini.flag("POS", "LJ", false);
    // Unless the setting says otherwise the number box is read-only. isLate, startNext, takeScan
    // and keyPressEvent all read the mode from the box itself, so changing it later would change
    // how the window moves on.
    SetEditable(numberBox(), !ini.flag("POS", "DH", true));
    connect(new QShortcut(QKeySequence("Ctrl+Alt+L"), this), &QShortcut::activated, this,
            [this] { runCommand(490); });
    setWindowTitle(productInfo().title + " " + ProgramVersion + " － " + FormDM->CompanyName + "专用");
    enlargeFonts();

    bottom_->setSpacing(24);
    // The stretch comes first and pushes the amounts and buttons to the right. steps_ is still
    // empty at this point; addStep fills it later.
    bottom_->addStretch(1);
    bottom_->addWidget(buildAmounts());
    bottom_->addLayout(steps_);

    auto* body = new QVBoxLayout;
    body->setContentsMargins(12, 8, 12, 12);
    body->addLayout(buildCommands());
    body->addWidget(headerForm());
    body->addLayout(lineTools());
    body->addWidget(grid(), 1);
    body->addLayout(bottom_);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    if (ini.integer("Public", "SoftType", 0) != 3)
        column->addWidget(new TitleBand(this));
    column->addLayout(body, 1);
    for (const QList<FieldBox>& row : layout.header + layout.footer)
        for (const FieldBox& box : row) {
            // The result is used unchecked, so the layout passed in must name just those fields
            // for which the forms have a box.
            QWidget* control = formOf(box.field)->box(box.field);
            control->installEventFilter(this);
            // An opened list is a window of its own and its clicks go to the viewport, so a filter
            // on the combo box alone would miss them.
            if (auto* list = qobject_cast<QComboBox*>(control))
                list->view()->viewport()->installEventFilter(this);
        }
    grid()->installEventFilter(this);
    connect(findChild<QPushButton*>("btDeleteLine"), &QPushButton::clicked, this, [this] {
        focusScanBox();
        // A document that can't be edited counts as having no discount, which suppresses the
        // notice. With ZDZK at 90 and the last line deleted, the quantities add up to 0 and the
        // cashier is told that 90% still applies.
        const double discount = canEdit() ? sales().head().number("ZDZK") : 100;
        if (discount != 100 && sales().lines.sum("SL") == 0) // nothing here shows it
            tell("整单折扣(" + ShortestNumber(discount) + "%)还有效，下一位顾客不享受时请重新录入！");
    });
    // textEdited is emitted for typing but not for setText, so putting the text back below doesn't
    // lead here again. It has to be put back because startNext clears the box.
    connect(scanBox(), &QLineEdit::textEdited, this, [this](const QString& typed) {
        if (!isLate())
            return;
        startNext();
        scanBox()->setText(typed);
    });
    // Enter goes along the line until something was entered.
    auto entered = std::make_shared<bool>(false);
    // Both handlers share the flag, which therefore outlives the constructor. A change sets it,
    // and the next Enter reads and clears it in one go.
    grid()->changed = [entered](const Row&, const QString&) { *entered = true; };
    grid()->entered = [this, entered] {
        if (std::exchange(*entered, false))
            return focusScanBox();
        // Nothing was changed, so Enter acts as Tab and moves to the next cell. If that leaves the
        // grid, the scan box gets the focus instead.
        QKeyEvent tab(QEvent::KeyPress, Qt::Key_Tab, Qt::NoModifier);
        QCoreApplication::sendEvent(grid(), &tab);
        if (focusWidget() != grid()) // what lies behind it would take the next drug
            focusScanBox();
    };
}

int CounterForm::scaled(int pixels) {
    return scaledToScreen(pixels);
}

// What a cashier reads all day.
void CounterForm::enlargeFonts() {
    QFont larger = font();
    const auto grow = [&](QWidget* widget, int pixels) {
        larger.setPixelSize(scaled(pixels));
        widget->setFont(larger);
    };
    // The window's font reaches the children that have none of their own, so the ones that need
    // larger figures are set one by one.
    grow(this, 13);
    grow(grid(), 15);
    grow(scanBox(), 20);
    grow(drugName(), 20);
    scanBox()->setFixedWidth(scaled(260));
}

QLayout* CounterForm::buildCommands() {
    addCustomizing();
    choices_->addWidget(lastPrices());
    date_->setObjectName("Edit_RQ");
    date_->setContentsMargins(scaled(12), 0, scaled(12), 0);
    auto* row = new QHBoxLayout;
    row->addWidget(commands(), 1);
    row->addLayout(choices_);
    for (QWidget* part : std::initializer_list<QWidget*>{date_, new QLabel("单号："), numberBox()})
        row->addWidget(part);
    return row;
}

QWidget* CounterForm::buildAmounts() {
    // `arg` fills the lowest number still open, so the order of the three calls matters; %2 is
    // filled in both places at once. DBEdit_YS is the object name counterLayout gives the amount
    // due, and its rule outweighs the general size because it names one object.
    footerForm()->setStyleSheet(QString("QLabel, QLineEdit { font-size: %1px }"
                                        "QLineEdit { min-width: %2px; max-width: %2px }"
                                        "QLineEdit:read-only { border: none; background: transparent }"
                                        "#DBEdit_YS { font-size: %3px; font-weight: bold; color: #b3261e }")
                                    .arg(scaled(20))
                                    .arg(scaled(220))
                                    .arg(scaled(44)));
    return footerForm();
}

QPushButton* CounterForm::addStep(const QString& text, const QString& name, Offered when,
                                  const std::function<void()>& run) {
    auto* button = new QPushButton(text, this);
    button->setObjectName(name);
    button->setMinimumSize(scaled(112), scaled(52));
    QString style = QString("QPushButton { font-size: %1px }").arg(scaled(17));
    // True just for the first button, as offers_ is appended to further down. Its caption up to
    // the bracket goes into the scan box's hint, so \"Post(F2)\" would show as \"Post\".
    if (offers_.isEmpty()) {
        scanBox()->setPlaceholderText("扫码；+数量；回车" + text.section('(', 0, 0));
        style += "QPushButton { background: #1f6c78; color: white; border-radius: 4px }"
                 "QPushButton:hover, QPushButton:focus { background: #2a8588 }"
                 "QPushButton:disabled { background: #b9c7ca }";
    }
    button->setStyleSheet(style);
    // Buttons fill the grid row by row: with three in a row, the fifth has place 4 and lands in
    // row 1, column 1, counted from 0.
    const int place = int(offers_.size());
    steps_->addWidget(button, place / stepsInRow_, place % stepsInRow_);
    offers_ << std::pair(button, when);
    connect(button, &QPushButton::clicked, this, [=, this] {
        // With no document open there is nothing to process, so the click begins the next one
        // instead of running the step.
        if (when == Offered::Unaudited && isLate())
            return startNext();
        // A refused field or a refused scan stops the step, so it never runs on a document that
        // lacks what the cashier has typed. The typed scan is entered just for steps on unaudited
        // documents.
        if (finishEntry(this) && (when != Offered::Unaudited || enterTypedScan()))
            perform({}, run);
        // If the step moved the focus itself, it stays there; otherwise the button would keep it
        // and the next Enter or space would hit the button.
        if (button->hasFocus())
            focusScanBox();
    });
    return button;
}

QCheckBox* CounterForm::addChoice(const QString& text, const QString& name, const QString& key, bool preset) {
    QCheckBox* box = addSwitch(text, name, key, preset);
    choices_->addWidget(box);
    return box;
}

// --- which document

void CounterForm::begin(const QString& number) {
    if (!number.isEmpty())
        return showDocument(number);
    startNext();
    attempt(this, {}, [this] { // not at each sale
        // When a number must be typed first, no document is open yet and the department is passed
        // on as empty.
        const QString shop = sales().isOpen() ? sales().stockDepartment() : QString();
        WarnIf(this, hasSentDocuments(*FormDM->MainConnection, shop),
               "[" + LookupName("BM_BM", shop) + "]有自己的帐套，收不到这里的单据；请选择货品所在的[部门]！");
    });
}

bool CounterForm::mayDropDocument() {
    // Comes first so that a value still being typed counts in the sum below. The base is asked
    // last, when the document is unaudited and its quantities don't add up to 0.
    finishSilently(this);
    // Whoever may enter no more hasn't seen his sale go yet.
    return sales().isAudited() || sales().lines.sum("SL") == 0 || SalesForm::mayDropDocument();
}

void CounterForm::showDocument(const QString& number) {
    scanBox()->clear();
    // Has to be cleared before the base shows the document, because refresh may set it again for a
    // new one.
    beganHere_ = false;
    SalesForm::showDocument(number);
    // If nothing could be opened and numbers aren't typed here, a new document is begun so that
    // the window isn't left without one.
    if (!sales().isOpen() && numberBox()->isReadOnly())
        startNext();
}

// No document is open and none has to be called up by number. Typing, a scan or a button for
// unaudited documents then begins the next one, so what the cashier does isn't lost.
bool CounterForm::isLate() {
    return !sales().isOpen() && numberBox()->isReadOnly();
}

void CounterForm::startNext() {
    scanBox()->clear();
    if (numberBox()->isReadOnly()) {
        startNew();
        return focusScanBox();
    }
    // Here the cashier types the number, so the old document is closed and the cursor waits in the
    // emptied number box. refresh comes in between because closing changes what may be used.
    sales().close();
    numberBox()->clear();
    refresh();
    numberBox()->setFocus();
}

// --- what is shown, and where the keys lead

void CounterForm::refresh() {
    SalesForm::refresh();
    // Once set it survives the first save, after which isNew is false. Esc relies on this to tell
    // a sale begun here from one that was called up; showDocument and printNow clear it.
    beganHere_ |= sales().isNew();
    // The scan box stays usable without a document while isLate holds, since the first input is
    // what begins the next one.
    const bool mayEnter = canEdit() || isLate();
    scanBox()->setEnabled(mayEnter);
    for (const auto& [button, when] : std::as_const(offers_))
        button->setEnabled(when == Offered::Always ||
                           (when == Offered::Unaudited ? mayEnter : sales().isAudited()));
    date_->setText(sales().isOpen() ? sales().head().date("RQ").toString("yyyy-MM-dd") : QString());
}

void CounterForm::beginEntry() {
    focusScanBox();
}

// Along the upper edge, where it hides no message and no button, until the cashier has had the time to read
// it.
void CounterForm::tell(const QString& text) {
    // A modal dialog becomes the parent, so that the notice lies above it and not behind it. Width
    // and place are still taken from this window.
    QWidget* dialog = QApplication::activeModalWidget();
    delete notice_;
    notice_ = new QLabel(text, dialog ? dialog : this, Qt::ToolTip | Qt::WindowTransparentForInput);
    notice_->setObjectName("Label_Notice");
    notice_->setStyleSheet("background: #b3261e; color: white; font-weight: bold; padding: 6px");
    notice_->setAlignment(Qt::AlignCenter);
    notice_->setFixedWidth(width());
    notice_->move(mapToGlobal(QPoint()));
    notice_->show();
    // The label is also the timer's context: if a newer notice has deleted it, its timer is
    // dropped and can't cut the new one short.
    QTimer::singleShot(5000, notice_, &QObject::deleteLater);
}

// --- the scanner

// Many cards bear their member's code as a bar code.
static bool isMemberCard(const QString& code) {
    // A code that is also a drug's bar code counts as the drug.
    return !FindPartners(code, {.exact = true}).isEmpty() && drugOfBarCode(code).isEmpty();
}

// Wherever the cursor is, except in a dialog's text: the number of a card or a voucher may be scanned there.
// It is never an amount or a name.
bool CounterForm::takeScan(const QString& code) {
    // True means that the scan is dealt with, including when it was refused; false leaves it to
    // the field that has the focus. An open list is closed first, so that the focus examined below
    // is that of the field behind it.
    if (QWidget* list = QApplication::activePopupWidget())
        list->close();
    QWidget* dialog = QApplication::activeModalWidget();
    const QWidget* focus = QApplication::focusWidget();
    const auto refuses = [](const QWidget* place) { return place->property("refusesScans").toBool(); };
    // A field marked takesScans is accepted at once. Otherwise it must accept text input, must not
    // be limited to formatted numbers and must not be marked refusesScans.
    const bool takesText = focus && (focus->property("takesScans").toBool() ||
                                     (!refuses(focus) && focus->inputMethodQuery(Qt::ImEnabled).toBool() &&
                                      !focus->inputMethodHints().testFlag(Qt::ImhFormattedNumbersOnly)));
    const bool isElsewhere = dialog && dialog != this;
    // In a dialog the scan goes to a field fit for text. In this window it is left alone when no
    // document is open and a number is expected, so a document's number can be scanned there.
    if (isElsewhere ? takesText && !refuses(dialog) : !sales().isOpen() && !isLate())
        return false;
    if (!isElsewhere && (isLate() || (sales().isAudited() && numberBox()->isReadOnly())))
        startNext(); // the next customer is there
    auto* customer = qobject_cast<QLineEdit*>(headerForm()->box("DWBM"));
    if (!isElsewhere && customer && focus == customer && !customer->isReadOnly()) {
        bool isCard = false;
        if (!perform({}, [&] { isCard = isMemberCard(code); }))
            return true; // the server is away, as the cashier was told
        if (isCard) {
            // The selected text is replaced when the scan arrives in the field, so the old
            // customer's code doesn't stay in front of the new one.
            customer->selectAll();
            return false;
        }
    }
    if (!isElsewhere)
        learnRights();
    // The code is used up with a sound and a notice, so it can't end up as text in a field that
    // isn't meant for it.
    if (isElsewhere || !canEdit()) {
        loadSounds();
        PlayNotice(":/sounds/refused.wav");
        tell("刚才扫描的[" + code + "]没有录入，请在要录入的地方重新扫描！");
        return true;
    }
    // The order matters: the open field is finished, then the typed text is entered, then the
    // code. A \"+3\" still in the box thus goes in before the scanned drug adds its line. The scan
    // goes on even if the typed text was refused.
    finishEntry(this);
    enterTypedScan();
    enterScan(code);
    focusScanBox();
    QTimer::singleShot(0, this, [this] { focusScanBox(); }); // leaving the salesman leads elsewhere
    return true;
}

// False when it was refused or given up.
bool CounterForm::enterScan(const QString& text) {
    const Dataset before = sales().lines;
    const bool done = perform({}, [&] { sales().enterScan(text, asker()); });
    refresh();
    const RowView line = sales().lines.current();
    // \"+3\" on a line that already holds 3 changes no row and still counts as entered. Without
    // this test, comparing the rows would report it as refused and the step behind it wouldn't
    // run.
    const bool isSo = IsPlusNumberInput(text) && line && line.number("XS") == text.mid(1).toDouble();
    return done && (isSo || !sales().lines.sameRows(before));
}

// What was typed counts although nobody has pressed Enter.
bool CounterForm::enterTypedScan() {
    const QString typed = scanBox()->text().trimmed();
    // Emptied before the entry, so a refused text doesn't stay and can't be entered a second time.
    // An empty box counts as success.
    scanBox()->clear();
    return typed.isEmpty() || enterScan(typed);
}

// What no other place takes is the next drug, or "+3".
bool CounterForm::typeIntoScanBox(QKeyEvent& key) {
    // The test for the focus also keeps a key that the box itself has declined from being sent to
    // it again.
    if (!isText(key) || !scanBox()->isEnabled() || scanBox()->hasFocus())
        return false;
    scanBox()->setFocus(Qt::MouseFocusReason); // by any other, leaving the salesman leads on to the posting
    QCoreApplication::sendEvent(scanBox(), &key);
    return true;
}

// What is picked takes no other drug's place.
void CounterForm::lineButton(const Row& line, const QString& field) {
    // An empty line may be filled in place. For a line that has a drug already, the choice is made
    // on a new line appended for it.
    if (field != "YPBM" || line.isEmpty("YPBM"))
        return SalesForm::lineButton(line, field);
    const Row added = sales().appendLine();
    // Runs on every way out, also by an exception: if nothing was picked, the appended line goes
    // away and the clicked one is current again.
    const QScopeGuard tidy([&] {
        if (!added.isEmpty("YPBM"))
            return;
        sales().lines.remove(added);
        sales().lines.setCurrent(line);
    });
    SalesForm::lineButton(added, field);
}

bool CounterForm::event(QEvent* event) {
    // Qt sends this when a modal dialog no longer blocks the window, so the next key or scan finds
    // the scan box after each dialog.
    if (event->type() == QEvent::WindowUnblocked)
        focusScanBox();
    return SalesForm::event(event);
}

// Who is chosen for every customer is chosen last.
void CounterForm::leaveScanBox() {
    if (sales().options.choosesSalesman)
        headerForm()->focusBox("JBRBM");
    else
        offers_.first().first->setFocus();
}

bool CounterForm::eventFilter(QObject* watched, QEvent* event) {
    if (watched == grid()) { // "+3" is for the clicked line, whichever of its cells was clicked
        auto* key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
        // Down on the last line, without a modifier, leads to the scan box; on the lines above it
        // the grid handles the key.
        if (const Dataset& lines = sales().lines; key && key->key() == Qt::Key_Down && !key->modifiers() &&
                                                  lines.positionOf(lines.current()) == lines.count() - 1) {
            focusScanBox(); // for the next one
            return true;
        }
        // In the XS cell the plus sign is left to the cell. The grid's events end here and aren't
        // passed to the filter of SalesForm.
        return key && key->text() == "+" && grid()->currentField() != "XS" && typeIntoScanBox(*key);
    }
    if (event->type() == QEvent::KeyPress && qobject_cast<QComboBox*>(watched) &&
        static_cast<QKeyEvent*>(event)->text() == "+" && typeIntoScanBox(*static_cast<QKeyEvent*>(event)))
        return true; // no list has a use for it
    if (static_cast<QWidget*>(watched)->window() !=
        window()) { // an opened list: once a click has chosen there
        // Put off until the release has been handled, because the list is still open at this
        // moment. If it stays open after that, the focus isn't moved.
        if (event->type() == QEvent::MouseButtonRelease)
            QTimer::singleShot(0, this, [this] {
                if (!QApplication::activePopupWidget())
                    focusScanBox();
            });
        return false;
    }
    if (event->type() == QEvent::KeyPress && isEnter(*static_cast<QKeyEvent*>(event))) {
        if (auto* list = qobject_cast<ChoiceBox*>(watched); list && !list->unknown().isEmpty()) {
            const QString typed = list->unknown();
            bool isDrug = false;
            // When the lookup fails, Enter is used up and the text stays, since it isn't known
            // whether it was a drug.
            if (!perform({}, [&] {
                    isDrug = !LookupName("BM_YP", typed).isEmpty() || !drugOfBarCode(typed).isEmpty();
                }))
                return true;
            if (!isDrug) {           // a mistyped number, which some drug's approval number may contain
                list->finishEntry(); // the next key begins anew
                tell("没有[" + typed + "]这一项！");
                return true;
            }
            // One key event carries the whole text, so it arrives in the scan box in one piece;
            // the Enter sent after it enters the drug. If the box is disabled, the code below
            // finishes the field as usual.
            QKeyEvent drug(QEvent::KeyPress, 0, Qt::NoModifier, typed);
            if (typeIntoScanBox(drug)) {
                QCoreApplication::sendEvent(scanBox(), event);
                return true;
            }
        }
        // The focus is moved on just when finishing the entry hasn't already led elsewhere.
        if (finishEntry(this) && focusWidget() == watched)
            focusScanBox();
        return true;
    }
    // Leaving the salesman by keyboard leads to the main button. A click elsewhere keeps its own
    // target, and the call is deferred because the focus is just changing and would override it.
    if (watched == headerForm()->box("JBRBM") && event->type() == QEvent::FocusOut &&
        isLeaving(this, *static_cast<QFocusEvent*>(event)) && sales().options.choosesSalesman &&
        static_cast<QFocusEvent*>(event)->reason() != Qt::MouseFocusReason)
        QTimer::singleShot(0, this, [this] { offers_.first().first->setFocus(); });
    return SalesForm::eventFilter(watched, event);
}

// What is on paper stays, also when the window is left by Esc.
bool CounterForm::printNow() {
    beganHere_ = false;
    return SalesForm::printNow();
}

void CounterForm::printReceipt() {
    // The reset runs between two attempts and not before the first, so a repeat starts with an
    // empty printer_. Success leaves by the return, and so does declining the repeat.
    for (;; printer_ = {}) {
        QString reason;
        try {
            return printer_.ask([this] { printNow(); });
        } catch (const Failure& failure) {
            reason = failure.text();
        }
        if (!Confirm(this, "打印失败！原因：" + reason + "\n\n要再次打印吗？"))
            return;
    }
}

// Going through the button keeps its checks: a disabled one ignores the click, and typed text is
// entered first.
void CounterForm::pressAudit() {
    offers_.first().first->click();
}

void CounterForm::runCommand(int command) {
    if (command == 490)
        TFormLockScreen(this).exec();
    else if (command == 491)
        OpenCashDrawer();
    else if (command == 801) // what is typed next is another drug, and replaces none
        findChild<QPushButton*>("btDeleteLine")->click();
    else
        SalesForm::runCommand(command);
}

void CounterForm::keyPressEvent(QKeyEvent* event) {
    if (isText(*event) && sales().isAudited() && numberBox()->isReadOnly()) {
        startNext(); // as with a scan
        QCoreApplication::sendEvent(scanBox(), event);
        return;
    }
    if (typeIntoScanBox(*event))
        return;
    if (event->key() != Qt::Key_Escape)
        return SalesForm::keyPressEvent(event);
    // The first Esc empties the box, and just the next one is about leaving.
    if (scanBox()->hasFocus() && !scanBox()->text().isEmpty())
        return scanBox()->clear(); // what was mistyped, not the sale
    // A document whose posting is in doubt may be stored: closing finds out.
    const bool wasTried = canEdit() && !sales().isNew() && beganHere_;
    // wasTried stands for a sale begun here that is stored but can still be edited. The question
    // is asked for it or for unsaved changes, and skipped while the outcome of a posting is
    // unknown.
    if (!sales().lacksOutcome() && (wasTried || sales().hasUnsavedChanges())) {
        if (!Confirm(this, "数据还没有保存，您确信要退出吗？"))
            return;
        if (wasTried) // only the attempt to post it has stored it
            attempt(this, {}, [this] { sales().remove(); });
        sales().close();
    }
    close();
}

void CounterForm::closeEvent(QCloseEvent* event) {
    // The choices are kept just when the window really closes; a refusal returns before that.
    event->setAccepted(mayDropDocument());
    if (!event->isAccepted())
        return;
    keepChoices();
    if (!notice_)
        return;
    // setParent hides a widget and may move it, hence the saved place and the second show. With
    // the window's parent as its owner, the notice outlives this window until its timer deletes
    // it.
    const QPoint place = notice_->pos(); // what was said while leaving is still to be read
    notice_->setParent(parentWidget(), notice_->windowFlags());
    notice_->move(place);
    notice_->show();
}
