/*
 * Runs sales at the till, from the first scan to payment, posting and the next sale. begin opens a
 * stored sale or a fresh one, and refresh sets the buttons by the state the sale is in. finishSale
 * hands the sale to checkOut, which calls takePayment back before it posts; afterPosting then
 * prints, shows the amounts and starts the next sale. Buttons and hot keys lead to the same
 * methods. The insured customer is remembered per sale and forgotten whenever another sale takes
 * its place.
 */
#include "counter/XS_XSD_POSForm.h"

#include "core/device/cashdrawer.h"
#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "counter/checkout.h"
#include "counter/heldsales.h"
#include "counter/mobilepayment.h"
#include "counter/titleband.h"
#include "counter/voice.h"
#include "exchange/insurance.h"
#include "masterdata/dialogs.h"
#include "masterdata/lists.h"
#include "sales/salepaymentform.h"
#include "sales/saleprint.h"
#include "session/passwordforms.h"
#include "session/program.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QCloseEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>

namespace {

// The window is laid out for a screen that is 1366 pixels wide, and grows with larger ones.
int scaled(int pixels) {
    // A double, so that the division isn't cut to whole numbers. On a screen 1920 wide the factor
    // is about 1.41, and 120 becomes 169. Below about 1093 pixels it stays at 0.8, from 2732 on at
    // 2.0.
    const double width = QGuiApplication::primaryScreen()->size().width();
    return qRound(pixels * std::clamp(width / 1366, 0.8, 2.0));
}

QList<GridColumn> counterColumns() {
    static const QHash<QString, int> widths = {
        {"XH", 36},    {"YPBM", 96}, {"YPMC", 176}, {"YPGG", 104}, {"JXMC", 62}, {"CDMC", 52},
        {"SCCJ", 120}, {"SCPH", 88}, {"YXQZ", 92},  {"JLDW", 40},  {"XS", 64},   {"YJ", 64},
        {"ZK", 60},    {"DJ", 64},   {"JE", 80},    {"CKBM", 72},  {"CKMC", 64}, {"HWBH", 64}};
    QList<GridColumn> columns = salesColumns();
    // The width of each column is replaced; one that the table doesn't name gets 0. A column added
    // to salesColumns needs an entry here as well.
    for (GridColumn& column : columns)
        column.width = scaled(widths.value(column.field));
    if (hasOtherRight("POS_SEE_KCSL"))
        columns << GridColumn{.field = "KCSL", .width = scaled(68)};
    columns << GridColumn{.field = "YXFL"};
    return columns;
}

// The rights are asked while the form is being built. If they change, an open till keeps the
// fields as they were until it is opened again.
DocumentLayout describe() {
    DocumentLayout layout;
    layout.name = "TFormXS_XSD_POS";
    layout.caption = "前台销售";
    layout.code = "XSD_POS";
    layout.header = {{
        {.field = "DWBM",
         .caption = "客户：",
         .name = "DBEdit_DW",
         .button = "btTS",
         .nameField = "DWMC",
         .onlyPicked = !hasOtherRight("HY_SG")},
        {.field = "BMBM",
         .caption = "部门：",
         .kind = FieldKind::Combo,
         .name = "DBLookupComboboxEh_BM",
         .choices = choicesOf(LoadDepartmentList(), "BM", "MZ")},
        {.field = "JBRBM",
         .caption = "营业员：",
         .kind = FieldKind::Combo,
         .name = "DBLookupComboboxEh_JBR",
         .readOnly = !hasOtherRight("POS_ChangeYYY")},
        saleTypeBox(),
        {.field = "BZ", .caption = "备注：", .name = "DBEdit_BZ"},
    }};
    layout.columns = counterColumns();
    layout.sums = {"XS", "JE", "SE", "HJ", "ZKJE", "XSCB", "XSML", "JS", "SS"};
    layout.footer = {
        {{.field = "ZHJ", .caption = "总计", .name = "DBEdit_ZJ", .readOnly = true}},
        {{.field = "TJE", .caption = "调减", .name = "DBEdit_TJ", .readOnly = !hasOtherRight("JETJ")}},
        {{.field = "YJS", .caption = "应收", .name = "DBEdit_YS", .readOnly = true}}};
    layout.amountField = "YJS";
    layout.partners = "KH";
    layout.balances = {"YUSYE", "YINSYE", "YINFYE", "LJJF", "SYJF"};
    layout.posts = "销售岗";
    return layout;
}

// The options are read once for the form's sale object. choosesSalesman also decides, in
// eventFilter, where the focus goes after the salesman was chosen.
std::unique_ptr<Sale> counterSale() {
    const IniFile& ini = FormDM->DefaultIni;
    auto sale = std::make_unique<Sale>();
    sale->options = {.atCounter = true,
                     .choosesSalesman = ini.flag("POS", "BX", false),
                     .mergesRepeated = ini.flag("POS", "LJ", false)};
    return sale;
}

} // namespace

TFormXS_XSD_POS::TFormXS_XSD_POS(QWidget* parent)
    : SalesForm(counterSale(), describe(), parent, NotArranged()) {
    WriteLog("进入[前台销售]");
    setWindowTitle(productInfo().title + " " + ProgramVersion + " － " + FormDM->CompanyName + "专用");
    // Whether the number can be edited decides more than the look of the box: startNext and
    // showDocument begin a new sale by themselves when it is read-only, and otherwise wait for a
    // number.
    SetEditable(numberBox(), !FormDM->DefaultIni.flag("POS", "DH", true));
    enlarge();

    auto* body = new QVBoxLayout;
    body->setContentsMargins(12, 8, 12, 12);
    body->addLayout(buildTools());
    body->addWidget(headerForm());
    insured_ = new QLabel;
    insured_->setObjectName("stGRZHYE");
    lineTools()->addWidget(insured_);
    body->addLayout(lineTools());
    body->addWidget(grid(), 1);
    body->addLayout(buildBottom());
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    if (FormDM->DefaultIni.integer("Public", "SoftType", 0) != 3)
        column->addWidget(new TitleBand(this));
    column->addLayout(body, 1);

    // Lets eventFilter see when the cashier leaves the salesman.
    headerForm()->box("JBRBM")->installEventFilter(this);
    // A customer display that can't be opened is reported, but doesn't keep the till from opening.
    attempt(this, {}, [this] { display_.open(); });
    // Comes last, because refresh uses the buttons and the date label that buildBottom and
    // buildTools have made.
    refresh();
}

TFormXS_XSD_POS::~TFormXS_XSD_POS() {
    WriteLog("退出[前台销售]");
}

// What a cashier reads all day.
void TFormXS_XSD_POS::enlarge() {
    QFont larger = font();
    const auto grow = [&](QWidget* widget, int pixels) {
        larger.setPixelSize(scaled(pixels));
        widget->setFont(larger);
    };
    grow(this, 13);
    grow(grid(), 15);
    grow(scanBox(), 20);
    grow(drugName(), 20);
    scanBox()->setFixedWidth(scaled(260));
}

QLayout* TFormXS_XSD_POS::buildTools() {
    addCustomizing();
    sound_ = addSwitch("语音报价", "CheckBox_Sound", "Sound", true);
    fastSearch_ = addSwitch("检索加速", "CheckBox_SearchFast", "SearchFast", false);
    // toggled comes only with a change, so the state that the switch starts with has to be copied
    // by hand.
    sale().options.byCodeOnly = fastSearch_->isChecked();
    connect(fastSearch_, &QCheckBox::toggled, this, [this](bool on) { sale().options.byCodeOnly = on; });

    date_ = new QLabel;
    date_->setObjectName("Edit_RQ");
    date_->setContentsMargins(scaled(12), 0, scaled(12), 0);
    auto* row = new QHBoxLayout;
    row->addWidget(commands(), 1);
    for (QWidget* part : std::initializer_list<QWidget*>{lastPrices(), sound_, fastSearch_, date_,
                                                         new QLabel("单号："), numberBox()})
        row->addWidget(part);
    return row;
}

QLayout* TFormXS_XSD_POS::buildBottom() {
    auto* row = new QHBoxLayout;
    row->setSpacing(24);
    row->addWidget(buildLastSale());
    row->addStretch(1);
    row->addWidget(buildAmounts());
    row->addLayout(buildButtons());
    return row;
}

QWidget* TFormXS_XSD_POS::buildAmounts() {
    // The sizes are given here because a style sheet goes before a font set on the widget. %2 is
    // used twice, for the least and the greatest width, so the boxes neither grow nor shrink. The
    // amount due stands out at more than twice the size of the others.
    footerForm()->setStyleSheet(QString("QLabel, QLineEdit { font-size: %1px }"
                                        "QLineEdit { min-width: %2px; max-width: %2px }"
                                        "QLineEdit:read-only { border: none; background: transparent }"
                                        "#DBEdit_YS { font-size: %3px; font-weight: bold; color: #b3261e }")
                                    .arg(scaled(20))
                                    .arg(scaled(220))
                                    .arg(scaled(44)));
    return footerForm();
}

QWidget* TFormXS_XSD_POS::buildLastSale() {
    auto* last = new QWidget;
    auto* rows = new QGridLayout(last);
    rows->setContentsMargins(0, 0, 0, 0);
    // The members are passed by address, since the loop creates the boxes that they will point to.
    for (const auto& [box, name, caption] :
         {std::tuple(&lastDue_, "Edit_YS", "前单应收"), std::tuple(&lastReceived_, "Edit_SK", "前单收款"),
          std::tuple(&lastChange_, "Edit_ZL", "前单找零")}) {
        *box = new QLineEdit;
        (*box)->setObjectName(name);
        (*box)->setAlignment(Qt::AlignRight);
        (*box)->setFocusPolicy(Qt::NoFocus);
        SetEditable(*box, false);
        // An empty QGridLayout already counts one row, so the captions stand in rows 1 to 3.
        const int row = rows->rowCount();
        rows->addWidget(new QLabel(caption), row, 0);
        rows->addWidget(*box, row, 1);
    }
    last->setStyleSheet(QString("QLabel, QLineEdit { font-size: %1px; color: #44585e }"
                                "QLineEdit { border: none; background: transparent; max-width: 110px }")
                            .arg(scaled(17)));
    return last;
}

QLayout* TFormXS_XSD_POS::buildButtons() {
    auto* buttons = new QGridLayout;
    post_ = addStep(buttons, "落单(&L)", "btLD", [this] { finishSale(); });
    // Added to what is there, because setStyleSheet replaces the whole sheet and the font size
    // from addStep would be lost.
    post_->setStyleSheet(post_->styleSheet() +
                         "QPushButton { background: #1f6c78; color: white; border-radius: 4px }"
                         "QPushButton:hover, QPushButton:focus { background: #2a8588 }"
                         "QPushButton:disabled { background: #b9c7ca }");
    hold_ = addStep(buttons, "挂单(&G)", "btGD", [this] { hold(); });
    pickUp_ = addStep(buttons, "提单(&T)", "btTD", [this] { pickUp(); });
    settlement_ = addStep(buttons, "结算(&J)", "btJS", [this] { showSettlement(); });
    addStep(buttons, "打印(&P)", "btDY", [this] { printSale(); });
    addStep(buttons, "退出(&E)", "btTC", [this] { close(); });
    return buttons;
}

QPushButton* TFormXS_XSD_POS::addStep(QGridLayout* grid, const QString& text, const QString& name,
                                      const std::function<void()>& run) {
    auto* button = new QPushButton(text, this);
    button->setObjectName(name);
    button->setMinimumSize(scaled(112), scaled(52));
    button->setStyleSheet(QString("QPushButton { font-size: %1px }").arg(scaled(17)));
    // The count before adding is the place, three to a row: the first three buttons get places 0
    // to 2 in row 0, "btJS" gets place 3 and so row 1, column 0. The order of the calls in
    // buildButtons is thus the order on the screen.
    const int place = grid->count();
    grid->addWidget(button, place / 3, place % 3);
    // An entry that is still open in a field is finished first; if that is refused, the step
    // doesn't run on half-entered values.
    connect(button, &QPushButton::clicked, this, [this, run] {
        if (finishEntry(this))
            perform({}, run);
    });
    return button;
}

// --- which sale

void TFormXS_XSD_POS::begin(const QString& number) {
    if (number.isEmpty())
        startNext();
    else
        showDocument(number);
}

void TFormXS_XSD_POS::showDocument(const QString& number) {
    // Before the other sale is loaded, so that the card read for the last one can't be taken for
    // its customer.
    forgetInsurance();
    DocumentForm::showDocument(number);
    // With a read-only number box, the cashier could do nothing in a window without a sale.
    if (!sale().isOpen() && numberBox()->isReadOnly())
        return startNext();
    // Only a sale that was stored before and can still be changed may have payments left over from
    // an earlier run.
    if (canEdit() && !sale().isNew())
        perform({}, [this] { recoverPayments(); });
}

// Money that a phone paid while the till went down.
void TFormXS_XSD_POS::recoverPayments() {
    // The callback stores the sale as soon as its totals are corrected. The answer, if there is
    // one, is a message for the cashier.
    const QString unknown = recoverMobilePayments(sale().head(), sale().settlement, [this] {
        SalePayment(sale()).abandon(); // brings the totals up to what was collected
        sale().store();
    });
    if (!unknown.isEmpty())
        MsgBox(this, unknown);
}

// With a number that can be typed, the sale is closed and the emptied box gets the focus; the next
// sale then begins with the number entered there.
void TFormXS_XSD_POS::startNext() {
    forgetInsurance();
    if (numberBox()->isReadOnly())
        return startNew();
    sale().close();
    numberBox()->clear();
    refresh();
    numberBox()->setFocus();
}

void TFormXS_XSD_POS::beginEntry() {
    scanBox()->setFocus();
}

void TFormXS_XSD_POS::hold() {
    // If saving fails, the sale stays in the window and nothing is lost; only a stored one makes
    // room for the next.
    if (!canEdit() || !perform("保存失败！", [this] { sale().save(SaveMode::Button); }))
        return;
    startNext();
}

void TFormXS_XSD_POS::pickUp() {
    if (!sale().isOpen())
        return;
    const QString number = ChooseHeldSale(this);
    // The choice was given up; the sale in the window stays.
    if (number.isEmpty())
        return;
    showDocument(number);
    // Whoever picks up a held sale is entered in its head in place of the user who held it.
    if (canEdit())
        sale().head().set("ZDR", FormDM->UserName);
}

// --- what is shown

void TFormXS_XSD_POS::refresh() {
    // The base form goes first, then the buttons follow the sale: posting, holding and picking up
    // need one that can be edited, the settlement one that is audited.
    SalesForm::refresh();
    post_->setEnabled(canEdit());
    hold_->setEnabled(canEdit());
    pickUp_->setEnabled(canEdit());
    settlement_->setEnabled(sale().isAudited());
    date_->setText(sale().isOpen() ? sale().head().date("RQ").toString("yyyy-MM-dd") : QString());
}

void TFormXS_XSD_POS::showCurrentLine() {
    DocumentForm::showCurrentLine();
    showDue();
}

void TFormXS_XSD_POS::showDue() {
    // Called for each line shown, but the display gets an amount only when it has changed: moving
    // between lines of a sale of 25.80 sends 25.80 once.
    if (!canEdit() || sale().head().number("YJS") == shownDue_)
        return;
    shownDue_ = sale().head().number("YJS");
    showCustomer(CustomerDisplay::Total, shownDue_);
}

void TFormXS_XSD_POS::showCustomer(CustomerDisplay::Lamp lamp, double amount) {
    display_.show(lamp, amount);
}

void TFormXS_XSD_POS::say(const QString& word, double amount) {
    if (sound_->isChecked())
        PlayVoice(word, amount);
}

// --- the end of a sale

void TFormXS_XSD_POS::pressAudit() {
    // click does nothing on a disabled button, as DocumentHolder asks, and takes the same way
    // through finishEntry as a press by the cashier.
    post_->click();
}

void TFormXS_XSD_POS::finishSale() {
    if (!canEdit())
        return;
    // Stays false when checkOut fails with an exception or answers false, and the sale then
    // remains in the window.
    bool posted = false;
    perform("落单失败！", [&] {
        const WaitCursor wait;
        posted = checkOut(sale(), asker(), [this] {
            // checkOut runs under the wait cursor, but while this callback runs the cashier works
            // in the payment window and needs the arrow.
            const NormalCursor arrow;
            return takePayment();
        });
    });
    // Done whether or not the sale was posted, so that the window shows the state in which
    // checkOut left it.
    numberBox()->setText(sale().number());
    refresh();
    // Outside perform, so that trouble with the drawer or the printer isn't reported as a failed
    // posting.
    if (posted)
        afterPosting();
}

// Used in two ways: checkOut calls it before posting, where false means that the cashier gave up,
// and showSettlement calls it for an audited sale and ignores the answer.
bool TFormXS_XSD_POS::takePayment() {
    say("总计", sale().head().number("YJS"));
    SalePayment payment(sale(), paymentServices());
    if (!AssignSalePayment(this, payment,
                           [this](double received) { showCustomer(CustomerDisplay::Received, received); }))
        return false;
    // Read only after the payment window has closed, so that the received amount and the change
    // are those of this payment.
    const RowView header = sale().head();
    showCustomer(CustomerDisplay::Change, header.number("ZL"));
    say("收款", header.number("SK"));
    say("找零", header.number("ZL"));
    return true;
}

// The functions keep a pointer to this form, so the services must not outlive it. takePayment
// makes them anew for each payment.
PaymentServices TFormXS_XSD_POS::paymentServices() {
    PaymentServices services;
    services.payByPhone = [this](int kind, Dataset& lines, const std::function<void()>& save) {
        const auto service = MobileService(kind);
        const auto askCode = [&] { return InputValue(this, nameOf(service), "请输入付款码："); };
        return payByMobile(service, sale().head(), lines, {.askCode = askCode, .save = save});
    };
    services.settleInsurance = [this](const Row& answer) {
        // The card is read now unless it was already read for this very customer. After a held
        // sale is picked up insuredCustomer_ is empty, so a sale with a customer asks for the card
        // again.
        if (insuredCustomer_ != sale().head().text("DWBM"))
            InsuranceReadCard();
        InsuranceSettleSale(sale().head(), sale().lines, answer);
        showInsuranceBalance(answer.number("GRZHYE"));
        return true;
    };
    return services;
}

void TFormXS_XSD_POS::showSettlement() {
    if (sale().isAudited())
        takePayment();
}

void TFormXS_XSD_POS::afterPosting() {
    // The drawer and the print have an attempt each, so that a failure of one holds up neither the
    // other nor the next sale.
    const IniFile& ini = FormDM->DefaultIni;
    if (ini.flag("POS", "QX", false))
        attempt(this, {}, [] { OpenCashDrawer(); });
    if (ini.flag("POS", "DY", false))
        attempt(this, "打印失败！", [this] { printNow(); });
    // The amounts must be copied before startNext, which puts another sale in place of this one.
    const RowView header = sale().head();
    for (const auto& [box, field] :
         {std::pair(lastDue_, "YJS"), std::pair(lastReceived_, "SK"), std::pair(lastChange_, "ZL")})
        box->setText(FormatNumber(2, header.number(field)));
    showCustomer(CustomerDisplay::Clear, 0);
    // Without this, a next sale of the same amount would count as already shown, and the customer
    // would see an empty display. A new sale at 0 leaves the cleared display alone.
    shownDue_ = 0;
    startNext();
}

void TFormXS_XSD_POS::printSale() {
    // The right is asked only for a sale that isn't audited yet; an audited one may be printed by
    // whoever is at the till.
    if (sale().isOpen() && (sale().isAudited() || !LacksRight(this, "POS_PrePrint")))
        print();
}

void TFormXS_XSD_POS::completeReport(Report& report) {
    addSaleValues(report, sale());
}

// --- hot keys

void TFormXS_XSD_POS::runCommand(int command) {
    // These two work without a sale that can be edited, and so come before that check.
    switch (command) {
    case 490:
        TFormLockScreen(this).exec();
        return;
    case 491:
        return OpenCashDrawer();
    }
    // For a sale that can't be edited the numbers below are left to the base form, which decides
    // what they do there.
    if (!canEdit())
        return SalesForm::runCommand(command);
    switch (command) {
    case 495:
        return readInsuranceCard();
    case 600:
    case 601:
        return finishSale();
    case 602:
        return hold();
    case 603:
        return pickUp();
    case 604:
        return printSale();
    }
    SalesForm::runCommand(command);
}

void TFormXS_XSD_POS::readInsuranceCard() {
    const InsuredMember member = InsuranceReadCard();
    // The card, the customer and the balance are taken over only if the sale accepts the member.
    // Remembering the code spares a second reading of the card when the insurance settles.
    if (sale().enterPartner(member.code, false, asker())) {
        sale().memberCard = member.cardNumber;
        insuredCustomer_ = member.code;
        showInsuranceBalance(insuranceCard.accountBalance);
    }
    refresh();
}

void TFormXS_XSD_POS::showInsuranceBalance(double balance) {
    insured_->setText("医保个人帐户余额：" + FormatNumber(2, balance, true));
}

// The next customer must not be settled with the card of this one.
void TFormXS_XSD_POS::forgetInsurance() {
    insuredCustomer_.clear();
    insured_->clear();
}

// Who is chosen for every sale is chosen last.
bool TFormXS_XSD_POS::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::FocusOut && isLeaving(*static_cast<QFocusEvent*>(event)) &&
        sale().options.choosesSalesman)
        QTimer::singleShot(0, post_, [this] { post_->setFocus(); });
    return DocumentForm::eventFilter(watched, event);
}

void TFormXS_XSD_POS::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Escape)
        return DocumentForm::keyPressEvent(event);
    // With nothing unsaved the first half is true, and the window closes without a question.
    if (!sale().hasUnsavedChanges() || Confirm(this, "数据还没有保存，您确信要退出吗？"))
        close();
}

void TFormXS_XSD_POS::closeEvent(QCloseEvent* event) {
    // Escape and the exit button both end in close and so arrive here, where the choices are kept
    // while the widgets still exist.
    keepChoices();
    event->accept();
}
