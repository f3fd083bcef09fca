/*
 * Runs sales at the till one after another: drugs are entered, finishSale() stores the sale and
 * posts it through checkOut(), which calls takePayment() in between, and afterPosting() serves the
 * devices before startNext() opens the next one. A sale that is left is put aside by hold() or
 * mayDropDocument() and fetched again with pickUp(). What concerns one customer, such as the
 * insurance card read, the money to give back and the total on the customer display, is kept in
 * members that have to be reset between sales.
 */
#include "counter/countersaleform.h"

#include "core/print/receipt.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "counter/checkout.h"
#include "counter/heldsales.h"
#include "counter/mobilepayment.h"
#include "counter/shift.h"
#include "counter/voice.h"
#include "exchange/insurance/insurance.h"
#include "exchange/insurance/settlementlists.h"
#include "members/cards/cards.h"
#include "members/messages/notices.h"
#include "sales/salepaymentform.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

DocumentLayout describe() {
    QList<GridColumn> columns = salesColumns();
    // Rights and settings are read while the window is being built, so a change to them shows in
    // the next window.
    if (hasOtherRight("POS_SEE_KCSL"))
        columns << GridColumn{.field = "KCSL"};
    columns << GridColumn{.field = "YXFL"};
    // Who must be chosen for every sale can be chosen by everybody.
    DocumentLayout layout = counterLayout(
        columns, "应收", FormDM->DefaultIni.flag("POS", "BX", false) ? QString() : "POS_ChangeYYY");
    layout.name = "TFormXS_XSD_POS";
    layout.caption = "前台销售";
    layout.code = "XSD_POS";
    return layout;
}

// Command numbers and the object names of the buttons they press. The names must match those given
// to addStep(), because findChild() results are used without a test.
const std::pair<int, const char*> stepKeys[] = {
    {600, "btLD"}, {601, "btLD"}, {602, "btGD"}, {603, "btTD"}, {604, "btDY"}};

} // namespace

TFormXS_XSD_POS::TFormXS_XSD_POS(QWidget* parent)
    : CounterForm(std::make_unique<Sale>(), describe(), parent, 3), insured_(new QLabel),
      sound_(addChoice("语音报价", "CheckBox_Sound", "Sound", true)) {
    const QCheckBox* fastSearch = addChoice("检索加速", "CheckBox_SearchFast", "SearchFast", false);
    // toggled comes only when the box changes, so its initial state has to be copied by hand.
    sale().options.byCodeOnly = fastSearch->isChecked();
    connect(fastSearch, &QCheckBox::toggled, this, [this](bool on) { sale().options.byCodeOnly = on; });

    insured_->setObjectName("stGRZHYE");
    lineTools()->addWidget(insured_);
    bottom()->insertWidget(0, buildLastSale());
    addStep("落单(&L)", "btLD", Offered::Unaudited, [this] { finishSale(); });
    addStep("挂单(&G)", "btGD", Offered::Unaudited, [this] { hold(); });
    addStep("提单(&T)", "btTD", Offered::Unaudited, [this] { pickUp(); });
    addStep("结算(&J)", "btJS", Offered::Audited, [this] { showSettlement(); });
    addStep("打印(&P)", "btDY", Offered::Always, [this] { printSale(); });
    addStep("退出(&E)", "btTC", Offered::Always, [this] { close(); });
    // Runs after the buttons exist. Where two commands share a button the later one wins: btLD
    // gets the key of 600, then that of 601, and shows the latter.
    for (const auto& [key, step] : stepKeys)
        findChild<QPushButton*>(step)->setToolTip(keyOf(key));
    headerForm()->box("DWBM")->setToolTip(keyOf(401) + " 选择客户，" + keyOf(408) + " 会员卡");
    attempt(this, {}, [this] { display_.open(); });
    refresh();
}

QWidget* TFormXS_XSD_POS::buildLastSale() {
    auto* last = new QWidget;
    auto* rows = new QGridLayout(last);
    rows->setContentsMargins(0, 0, 0, 0);
    // The addresses of the members are passed, so the boxes made here are the ones showLastSale()
    // fills later.
    for (const auto& [box, name, caption] :
         {std::tuple(&lastDue_, "Edit_YS", "前单应收"), std::tuple(&lastReceived_, "Edit_SK", "前单收款"),
          std::tuple(&lastChange_, "Edit_ZL", "前单找零")}) {
        *box = new QLineEdit;
        (*box)->setObjectName(name);
        (*box)->setAlignment(Qt::AlignRight);
        (*box)->setFocusPolicy(Qt::NoFocus);
        SetEditable(*box, false);
        // Read once before the caption is added, since that raises the count and would put the box
        // a row lower than its caption.
        const int row = rows->rowCount();
        rows->addWidget(new QLabel(caption), row, 0);
        rows->addWidget(*box, row, 1);
    }
    // The rule for #Edit_ZL outranks the general one because an object name is more specific than
    // a class, so the change stands out from the two other amounts.
    last->setStyleSheet(QString("QLabel, QLineEdit { font-size: %1px; color: #44585e }"
                                "QLineEdit { border: none; background: transparent; max-width: %2px }"
                                "#Edit_ZL { font-size: %3px; font-weight: bold; color: #1f6c78 }")
                            .arg(scaled(17))
                            .arg(scaled(170))
                            .arg(scaled(36)));
    return last;
}

// --- which sale

void TFormXS_XSD_POS::begin(const QString& number) {
    // The new or resumed document is shown first; the amounts of this user's newest posted sale
    // since the business date are then put beside it. Without such a sale the boxes stay empty.
    CounterForm::begin(number);
    attempt(this, {}, [this] {
        // Its answer may have been lost with the program.
        const Dataset last = FormDM->MainConnection->select(
            "select YJS, SK, ZL from XSD_ZB where SHR = ? and SH = 'T' and RQ >= ? order by RQ desc limit 1",
            {FormDM->UserName, FormDM->BusinessDate}, "XSD_ZB");
        if (!last.isEmpty())
            showLastSale(last.at(0));
        const QString unfinished = unfinishedPayments();
        WarnIf(this, !unfinished.isEmpty(), unfinished + "，请提单完成！");
    });
}

void TFormXS_XSD_POS::showDocument(const QString& number) {
    // Cleared before the other document appears, so neither the card nor the money of the previous
    // customer is applied to it.
    forgetInsurance();
    toGiveBack_ = 0;
    attempt(this, {}, [this] {
        const QString owed = learnMobilePayments();
        WarnIf(this, !owed.isEmpty(), owed);
    });
    CounterForm::showDocument(number);
    // An editable sale whose QQJE is not 0 still has a payment request to settle, so the cashier
    // is asked about it as soon as the sale is shown.
    if (canEdit() && sale().head().number("QQJE") != 0)
        perform({}, [this] {
            SalePayment payment(sale(), paymentServices());
            AskAboutRequest(this, payment);
        });
}

// Puts an editable sale aside without a question if its quantities don't add up to 0 and its
// outcome isn't in doubt. giveBack() comes before the test for unsaved changes, as taking payments
// out changes the sale. If anything fails, the base class decides as it would for other documents.
bool TFormXS_XSD_POS::mayDropDocument() {
    finishEntry(this);
    try {
        if (canEdit() && sale().lines.sum("SL") != 0 && !sale().lacksOutcome()) {
            const QString given = giveBack();
            if (sale().hasUnsavedChanges())
                sale().save(SaveMode::Button);
            tell("单据[" + sale().number() + "]已挂单，请提单后继续！" + given);
        }
    } catch (const Failure&) { // the question follows
    }
    return CounterForm::mayDropDocument();
}

void TFormXS_XSD_POS::startNext() {
    forgetInsurance();
    toGiveBack_ = 0;
    goesBack_.clear();
    CounterForm::startNext();
}

// Whoever couldn't finish paying comes back with all of his money, but for what came by phone. Answers what
// the cashier has to know.
QString TFormXS_XSD_POS::giveBack() {
    // A reference, so the second moneyIn() sees what abandon() has left. With 100 taken, 30 of it
    // by phone, 30 remains and 70 is to be returned. If saving then fails, the next attempt finds
    // a difference of 0, and the maximum keeps the 70.
    const Dataset& settlement = sale().settlement;
    const double given = moneyIn(settlement);
    if (!settlement.isEmpty() && !settlement.find({{"SKSR", "T"}})) // what the office has entered stays
        SalePayment(sale()).abandon();
    toGiveBack_ = std::max(toGiveBack_, snapped(given - moneyIn(settlement)));
    return toGiveBack_ > 0 ? "请把已收的" + ShortestNumber(toGiveBack_) + "元退还顾客！" : QString();
}

void TFormXS_XSD_POS::hold() {
    QString given;
    bool isPosted = false;
    // The early returns inside count as success, so the three outcomes are told apart below:
    // posted elsewhere, posted here without the answer arriving, or held. A failure leaves the
    // sale on the screen; the other ways end in startNext().
    if (!isDraft() || !perform("保存失败！", [&] {
            if (sale().learnOutcome() && sale().isAudited())
                return;
            isPosted = !sale().isNew() && // at another till that had fetched it, too
                       FormDM->MainConnection
                           ->value("select 1 from XSD_ZB where ID = ? and SH = 'T'", {sale().number()})
                           .isValid();
            if (isPosted)
                return;
            given = giveBack();
            sale().save(SaveMode::Button);
        }))
        return;
    if (isPosted)
        MsgBox(this, "单据[" + sale().number() + "]已在别处落单！");
    else if (sale().isAudited()) // its answer had been lost, and he would enter it again
        MsgBox(this, "单据[" + sale().number() + "]已经审核通过！");
    else if (!given.isEmpty())
        tell("单据[" + sale().number() + "]已挂单，" + given);
    startNext();
}

void TFormXS_XSD_POS::pickUp() {
    if (!sale().isOpen())
        return;
    const QString number = ChooseHeldSale(this, sale().department());
    // The choice comes first because mayDropDocument() may already put the current sale aside;
    // cancelling the list leaves that sale as it is.
    if (number.isEmpty() || !mayDropDocument())
        return;
    if (!attempt(this, {}, [] { FormDM->Renew(); })) // what holds now, also for what is added
        return;
    showDocument(number);
    if (!canEdit())
        return;
    sale().head().set("ZDR", FormDM->UserName);
    sale().takeAsProposed(); // who only looks at it leaves it to its maker
}

// --- what is shown

void TFormXS_XSD_POS::showCurrentLine() {
    CounterForm::showCurrentLine();
    // Choosing another customer makes the card invalid for this sale, and settleInsurance in
    // paymentServices() will then have a card read again.
    if (!insuredCustomer_.isEmpty() && sale().head().text("DWBM") != insuredCustomer_)
        forgetInsurance();
    if (const RowView line = sale().lines.current(); line && !line.isEmpty("YPBM"))
        drugName()->setText(line.text("YPMC") +
                            (line.flag("ZP") ? "  赠品" : "  ￥" + PriceText(line.number("DJ_HS"))));
    showDue();
}

void TFormXS_XSD_POS::showDue() {
    // Compares with the total last sent, so moving between lines sends nothing. After posting,
    // shownDue_ is 0: an empty sale with a total of 0 leaves the change on the display, and a
    // first drug at 12.50 replaces it.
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

static double cashIn(const Dataset& settlement, const char* amount) {
    double cash = 0;
    for (int i = 0; i < settlement.count(); ++i)
        if (const RowView payment = settlement.at(i); payment.integer("LX") == PaidBy::Cash)
            cash += payment.number(amount);
    return cash;
}

void TFormXS_XSD_POS::finishSale() {
    if (!isDraft())
        return;
    // Must be read before the payment. If a corrected sale had 50 in cash and now has 80,
    // afterPosting() gets the difference of 30.
    const double before = cashIn(sale().settlement, "YJSJE"); // a correction
    bool posted = false;
    performSave("落单失败！", [&] {
        const WaitCursor wait;
        // Payment happens inside checkOut(), through this callback. posted takes the answer of
        // checkOut() and stays false if it throws, so neither the drawer nor the receipt follows
        // an unfinished sale.
        posted = checkOut(sale(), asker(), [this] {
            const NormalCursor arrow;
            numberBox()->setText(sale().number()); // as it has just been stored
            return takePayment();
        });
    });
    if (posted)
        afterPosting(cashIn(sale().settlement, "JSJE") - before);
}

// Also opened by showSettlement() for a sale that is already audited. Returning false means the
// dialog wasn't accepted; the change is then neither shown nor spoken, and goesBack_ stays as it
// was.
bool TFormXS_XSD_POS::takePayment() {
    say("总计", sale().head().number("YJS"));
    SalePayment payment(sale(), paymentServices());
    if (!AssignSalePayment(this, payment, [this](double received) {
            // The total stays until he has given something.
            if (received == 0)
                showCustomer(CustomerDisplay::Total, sale().head().number("YJS"));
            else
                showCustomer(CustomerDisplay::Received, received);
        }))
        return false;
    // Kept in a member because payment ends with this method, while the cashier is told only after
    // posting.
    goesBack_ = moneyGoingBack(payment.lines);
    const RowView header = sale().head();
    showCustomer(CustomerDisplay::Change, header.number("ZL"));
    say("收款", header.number("SK"));
    say("找零", header.number("ZL"));
    return true;
}

PaymentServices TFormXS_XSD_POS::paymentServices() {
    // The functions capture the form and ask for sale() when they are called, so they work on the
    // document shown at that moment.
    PaymentServices services;
    services.payByPhone = [this](int kind, double amount, const PaymentServices::Keep& keep) {
        const auto service = MobileService(kind);
        // Refers to the local service, so payByMobile() may use it only until it returns.
        const auto askCode = [&] { return InputValue(this, nameOf(service), "请输入付款码："); };
        return payByMobile({service, sale().head(), amount, askCode, keep});
    };
    services.settleInsurance = [this](const Row& answer, const std::function<void()>& keep) {
        // A card read for this very customer is still valid; otherwise it must be read before
        // settling, for instance after forgetInsurance() has emptied the name.
        if (insuredCustomer_ != sale().head().text("DWBM"))
            InsuranceReadCard();
        InsuranceSettleSale(sale().head(), sale().lines, answer, keep);
        showInsuranceBalance(answer.number("GRZHYE"));
    };
    services.findSettlement = [this](const Row& answer) { return findSettlement(sale().head(), answer); };
    return services;
}

void TFormXS_XSD_POS::showSettlement() {
    if (sale().isAudited())
        takePayment();
}

void TFormXS_XSD_POS::showLastSale(const RowView& header) {
    for (const auto& [box, field] :
         {std::pair(lastDue_, "YJS"), std::pair(lastReceived_, "SK"), std::pair(lastChange_, "ZL")})
        box->setText(FormatNumber(2, header.number(field)));
}

// Devices come last, for the cashier gives the change meanwhile.
void TFormXS_XSD_POS::afterPosting(double cash) {
    const IniFile& ini = FormDM->DefaultIni;
    const RowView header = sale().head();
    showLastSale(header);
    // Paints the amounts before a slow device can block the window. User input is left waiting, so
    // no scan or click reaches the posted sale before startNext().
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    if (ini.flag("POS", "QX", false))
        attempt(this, "弹出钱箱失败！", [this] {
            // Caught inside, so a drawer that is resting gives no message, while other failures
            // still reach attempt().
            try {
                drawer_.ask([] { OpenCashDrawer(); });
            } catch (const Resting&) { // the cashier knows, and it mustn't hold up every sale
            }
        });
    if (ini.flag("POS", "DY", false))
        printReceipt();
    SendConsumeNotice(this, header, sale().memberCard);
    // header is a view of the posted sale, so whatever needs it has to come before startNext().
    const QString owed = owedToOther(header, cash);
    WarnIf(this, !owed.isEmpty(), owed);
    shownDue_ = 0; // the customer sees his change until the next drug is scanned
    // A copy, since startNext() clears goesBack_; the message then appears over the new sale.
    const QString back = goesBack_;
    startNext();
    if (!back.isEmpty())
        tell(back);
}

void TFormXS_XSD_POS::printSale() {
    // An audited sale prints without a further right. LacksRight() is reached only for one that
    // isn't audited yet, so only there can it refuse.
    if (sale().isOpen() && (sale().isAudited() || !LacksRight(this, "POS_PrePrint")))
        print();
}

// --- hot keys

void TFormXS_XSD_POS::runCommand(int command) {
    // A sale that can't be edited leaves its commands to the base class. For the others the key
    // clicks the button, and as Qt ignores a click on a disabled button, keys and mouse obey the
    // same conditions.
    if (!canEdit())
        return CounterForm::runCommand(command);
    if (command == 495)
        return readInsuranceCard();
    for (const auto& [key, step] : stepKeys)
        if (key == command)
            return findChild<QPushButton*>(step)->click();
    CounterForm::runCommand(command);
}

void TFormXS_XSD_POS::readInsuranceCard() {
    const InsuredMember member = InsuranceReadCard();
    if (!member.cardNumber.isEmpty())
        usableCard(member.cardNumber); // else he would hear it once he has paid
    // The customer is remembered only if the sale accepted the card; showCurrentLine() and
    // settleInsurance later compare this code with DWBM.
    if (sale().enterCard(member.code, member.cardNumber, asker())) {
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
