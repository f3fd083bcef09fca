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
#include "members/inputcardform.h"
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
    const double width = QGuiApplication::primaryScreen()->size().width();
    return qRound(pixels * std::clamp(width / 1366, 0.8, 2.0));
}

// Prices are typed only by those who may change them.
const QStringList priceColumns = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ", "DZ"};

QList<GridColumn> saleColumns() {
    QList<GridColumn> columns = {
        {.field = "XH", .width = 36},
        {.field = "YPBM", .width = 96, .editable = true, .button = CellButton::WhenCurrent},
        {.field = "YPTM", .visible = false},
        {.field = "YPMC", .width = 176},
        {.field = "YPGG", .width = 104},
        {.field = "JXMC", .width = 62},
        {.field = "CDMC", .width = 52},
        {.field = "SCCJ", .width = 120},
        {.field = "PZWH", .visible = false},
        {.field = "SCPH", .width = 88, .editable = true, .button = CellButton::WhenCurrent},
        {.field = "SCRQ", .editable = FormDM->AllowNegativeStock, .visible = false},
        {.field = "YXQZ", .width = 92, .editable = FormDM->AllowNegativeStock},
        {.field = "JLDW", .width = 40},
        {.field = "XS", .width = 64, .editable = true, .button = CellButton::WhenCurrent},
        {.field = "YJ", .width = 64, .editable = true},
        {.field = "YJ_HS", .editable = true, .visible = false},
        {.field = "ZK", .width = 60, .editable = true},
        {.field = "DJ", .width = 64, .editable = true},
        {.field = "DJ_HS", .editable = true, .visible = false},
        {.field = "JE", .width = 80, .editable = true},
        {.field = "RT", .editable = true, .visible = false},
        {.field = "SE", .editable = true, .visible = false},
        {.field = "HJ", .editable = true, .visible = false},
        {.field = "ZP", .editable = true, .kind = CellKind::Check, .visible = false},
        {.field = "DZ", .editable = true, .kind = CellKind::Check, .visible = false},
        {.field = "JF", .editable = true, .kind = CellKind::Check, .visible = false},
        {.field = "ZKJE", .visible = false},
        {.field = "CBJJ", .cost = true, .visible = false},
        {.field = "XSCB", .cost = true, .visible = false},
        {.field = "XSML", .cost = true, .visible = false},
        {.field = "JS", .editable = true, .visible = false},
        {.field = "SS", .editable = true, .visible = false},
        {.field = "CKBM",
         .width = 72,
         .editable = FormDM->AllowNegativeStock,
         .button = CellButton::WhenCurrent,
         .visible = false},
        {.field = "CKMC", .width = 64, .visible = false},
        {.field = "HWBH", .width = 64},
        {.field = "KCSL", .width = 68},
        {.field = "YXFL"},
    };
    if (!hasOtherRight("POS_SEE_KCSL"))
        columns.removeIf([](const GridColumn& column) { return column.field == "KCSL"; });
    const bool setsPrices = hasOtherRight("SJTZ");
    for (GridColumn& column : columns) {
        column.width = scaled(column.width);
        if (!setsPrices && priceColumns.contains(column.field))
            column.editable = false;
    }
    return columns;
}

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
        {.field = "LX",
         .caption = "类型：",
         .kind = FieldKind::Combo,
         .name = "DBComboBox_LX",
         .choices = choicesOf(QStringList{"零售", "批发"}),
         .readOnly = !hasOtherRight("CanUsePFJ")},
        {.field = "BZ", .caption = "备注：", .name = "DBEdit_BZ"},
    }};
    layout.columns = saleColumns();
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

std::unique_ptr<Sale> counterSale() {
    const IniFile& ini = FormDM->DefaultIni;
    auto sale = std::make_unique<Sale>();
    sale->options = {.atCounter = true,
                     .choosesSalesman = ini.flag("POS", "BX", false),
                     .mergesRepeated = ini.flag("POS", "LJ", false)};
    if (hasOtherRight("CanUsePFJ") && ini.text("XSD_POS", "LX") == "批发")
        sale->options.type = "批发";
    return sale;
}

} // namespace

TFormXS_XSD_POS::TFormXS_XSD_POS(QWidget* parent)
    : DocumentForm(counterSale(), describe(), parent, NotArranged()) {
    WriteLog("进入[前台销售]");
    setWindowTitle(productInfo().title + " " + ProgramVersion + " － " + FormDM->CompanyName + "专用");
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

    headerForm()->box("JBRBM")->installEventFilter(this);
    attempt(this, {}, [this] { display_.open(); });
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
    lastPrices_ = addSwitch("使用当前客户最近一次购买价格", "CheckBox_Price", "DJ", false);
    lastPrices_->setVisible(hasOtherRight("SJTZ"));
    sound_ = addSwitch("语音报价", "CheckBox_Sound", "Sound", true);
    fastSearch_ = addSwitch("检索加速", "CheckBox_SearchFast", "SearchFast", false);
    const auto follow = [this] {
        sale().options.lastPrices = lastPrices_->isChecked();
        sale().options.byCodeOnly = fastSearch_->isChecked();
    };
    connect(lastPrices_, &QCheckBox::toggled, this, follow);
    connect(fastSearch_, &QCheckBox::toggled, this, follow);
    follow();

    date_ = new QLabel;
    date_->setObjectName("Edit_RQ");
    date_->setContentsMargins(scaled(12), 0, scaled(12), 0);
    auto* row = new QHBoxLayout;
    row->addWidget(commands(), 1);
    for (QWidget* part : std::initializer_list<QWidget*>{lastPrices_, sound_, fastSearch_, date_,
                                                         new QLabel("单号："), numberBox()})
        row->addWidget(part);
    return row;
}

QCheckBox* TFormXS_XSD_POS::addSwitch(const QString& text, const QString& name, const QString& key,
                                      bool preset) {
    auto* box = new QCheckBox(text, this);
    box->setObjectName(name);
    box->setFocusPolicy(Qt::NoFocus);
    box->setChecked(FormDM->DefaultIni.flag("XSD_POS", key, preset));
    return box;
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
    for (const auto& [box, name, caption] :
         {std::tuple(&lastDue_, "Edit_YS", "前单应收"), std::tuple(&lastReceived_, "Edit_SK", "前单收款"),
          std::tuple(&lastChange_, "Edit_ZL", "前单找零")}) {
        *box = new QLineEdit;
        (*box)->setObjectName(name);
        (*box)->setAlignment(Qt::AlignRight);
        (*box)->setFocusPolicy(Qt::NoFocus);
        SetEditable(*box, false);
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
    const int place = grid->count();
    grid->addWidget(button, place / 3, place % 3);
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
    forgetInsurance();
    DocumentForm::showDocument(number);
    if (!sale().isOpen() && numberBox()->isReadOnly())
        return startNext();
    if (canEdit() && !sale().isNew())
        perform({}, [this] { recoverPayments(); });
}

// Money that a phone paid while the till went down.
void TFormXS_XSD_POS::recoverPayments() {
    const QString unknown = recoverMobilePayments(sale().head(), sale().settlement, [this] {
        SalePayment(sale()).abandon(); // brings the totals up to what was collected
        sale().store();
    });
    if (!unknown.isEmpty())
        MsgBox(this, unknown);
}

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
    if (!canEdit() || !perform("保存失败！", [this] { sale().save(SaveMode::Button); }))
        return;
    startNext();
}

void TFormXS_XSD_POS::pickUp() {
    if (!sale().isOpen())
        return;
    const QString number = ChooseHeldSale(this);
    if (number.isEmpty())
        return;
    showDocument(number);
    if (canEdit())
        sale().head().set("ZDR", FormDM->UserName);
}

// --- what is shown

void TFormXS_XSD_POS::refresh() {
    DocumentForm::refresh();
    post_->setEnabled(canEdit());
    hold_->setEnabled(canEdit());
    pickUp_->setEnabled(canEdit());
    settlement_->setEnabled(sale().isAudited());
    date_->setText(sale().isOpen() ? sale().head().date("RQ").toString("yyyy-MM-dd") : QString());
    adaptColumns();
}

// Storehouses are shown where lines may differ in them.
void TFormXS_XSD_POS::adaptColumns() {
    const bool byLine = sale().isAudited() || !sale().places().hasStorehouse();
    const double doses = sale().isOpen() ? sale().doses() : 1;
    if (columnsFor_ == std::pair(byLine, doses))
        return;
    columnsFor_ = {byLine, doses};
    for (const char* field : {"CKBM", "CKMC"})
        grid()->changeColumn(field, [&](GridColumn& column) { column.visible = byLine; });
    grid()->changeColumn("XS", [&](GridColumn& column) {
        column.caption = doses > 1 ? "数量|(" + ShortestNumber(doses) + "付)" : QString();
    });
}

void TFormXS_XSD_POS::showCurrentLine() {
    DocumentForm::showCurrentLine();
    showDue();
}

void TFormXS_XSD_POS::showDue() {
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
    post_->click();
}

void TFormXS_XSD_POS::finishSale() {
    if (!canEdit())
        return;
    bool posted = false;
    perform("落单失败！", [&] {
        const WaitCursor wait;
        posted = checkOut(sale(), asker_, [this] {
            const NormalCursor arrow;
            return takePayment();
        });
    });
    numberBox()->setText(sale().number());
    refresh();
    if (posted)
        afterPosting();
}

bool TFormXS_XSD_POS::takePayment() {
    say("总计", sale().head().number("YJS"));
    SalePayment payment(sale(), paymentServices());
    if (!AssignSalePayment(this, payment,
                           [this](double received) { showCustomer(CustomerDisplay::Received, received); }))
        return false;
    const RowView header = sale().head();
    showCustomer(CustomerDisplay::Change, header.number("ZL"));
    say("收款", header.number("SK"));
    say("找零", header.number("ZL"));
    return true;
}

PaymentServices TFormXS_XSD_POS::paymentServices() {
    PaymentServices services;
    services.payByPhone = [this](int kind, Dataset& lines, const std::function<void()>& save) {
        const auto service = MobileService(kind);
        const auto askCode = [&] { return InputValue(this, nameOf(service), "请输入付款码："); };
        return payByMobile(service, sale().head(), lines, {.askCode = askCode, .save = save});
    };
    services.settleInsurance = [this](const Row& answer) {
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
    const IniFile& ini = FormDM->DefaultIni;
    if (ini.flag("POS", "QX", false))
        attempt(this, {}, [] { OpenCashDrawer(); });
    if (ini.flag("POS", "DY", false))
        attempt(this, "打印失败！", [this] { printNow(); });
    const RowView header = sale().head();
    for (const auto& [box, field] :
         {std::pair(lastDue_, "YJS"), std::pair(lastReceived_, "SK"), std::pair(lastChange_, "ZL")})
        box->setText(FormatNumber(2, header.number(field)));
    showCustomer(CustomerDisplay::Clear, 0);
    shownDue_ = 0;
    startNext();
}

void TFormXS_XSD_POS::printSale() {
    if (sale().isOpen() && (sale().isAudited() || !LacksRight(this, "POS_PrePrint")))
        print();
}

void TFormXS_XSD_POS::completeReport(Report& report) {
    addSaleValues(report, sale());
}

// --- lines

void TFormXS_XSD_POS::lineButton(const Row& line, const QString& field) {
    if (field == "YPBM") {
        requireFilled(sale().head(), "BMBM", "部门");
        enterPickedDrugs(ChooseStockDrugs(this, {.department = sale().stockDepartment(),
                                                 .priceColumn = sale().priceColumn(),
                                                 .documentKind = "XSD"}));
        return;
    }
    sale().requireDrug(line);
    if (field == "SCPH") {
        const auto batch = ChooseBatch(this, sale().stockDepartment(), {}, line.text("YPBM"), "XSD_POS",
                                       hasOtherRight("POS_SEE_KCSL"));
        if (batch)
            sale().chooseBatch(line, batch->batch, batch->storehouse);
    } else if (field == "XS" && line.flag("JG")) {
        if (line.text("CB") == "A" && line.isEmpty("SCPH"))
            throw CheckFailure("请先输入[生产批号]！", "SCPH", sale().lines.positionOf(line));
        InputSupervisionCodesOut(this, "XSD", sale().head(), line, sale().codes);
        sale().cellChanged(line, "XS");
    } else if (field == "CKBM") {
        if (const auto storehouse = ChooseStorehouse(this, sale().stockDepartment()))
            if (sale().enterCell(line, field, storehouse->code, asker_))
                sale().cellChanged(line, field);
    }
}

// --- hot keys

void TFormXS_XSD_POS::runCommand(int command) {
    switch (command) {
    case 490:
        TFormLockScreen(this).exec();
        return;
    case 491:
        return OpenCashDrawer();
    }
    if (!canEdit())
        return DocumentForm::runCommand(command);
    switch (command) {
    case 162:
        return headerForm()->focusBox("JBRBM");
    case 171:
        return headerForm()->focusBox("LX");
    case 405:
        grid()->focusCell("XS");
        return grid()->pressButton();
    case 406:
        return enterDiscount();
    case 407:
        return enterDoses();
    case 408:
        return readMemberCard();
    case 410:
        if (const RowView line = sale().lines.current(); line && hasOtherRight("POS_SEE_KCSL"))
            ShowDrugRecords(this, DrugRecords::Distribution,
                            {.drug = line.text("YPBM"), .drugName = line.text("YPMC")});
        return;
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
    DocumentForm::runCommand(command);
}

void TFormXS_XSD_POS::enterDiscount() {
    if (!hasOtherRight("SJTZ"))
        return;
    const auto typed =
        InputValue(this, "整单折扣", "请输入整单折扣：", FormatNumber(2, sale().head().number("ZDZK")));
    if (!typed)
        return;
    bool isNumber = false;
    const double discount = typed->toDouble(&isNumber);
    sale().head().set("ZDZK", isNumber ? RoundMoney(discount) : 100);
    sale().fieldChanged("ZDZK");
    refresh();
}

void TFormXS_XSD_POS::enterDoses() {
    const auto typed = InputValue(this, "付(副)数", "请输入付(副)数：", ShortestNumber(sale().doses()));
    if (!typed)
        return;
    sale().head().set("FS", std::max(1.0, RoundMoney(typed->toDouble())));
    sale().fieldChanged("FS");
    refresh();
}

void TFormXS_XSD_POS::readMemberCard() {
    const auto card = InputMemberCard(this);
    if (card && sale().enterPartner(card->member, false, asker_))
        sale().memberCard = card->number;
    refresh();
}

void TFormXS_XSD_POS::readInsuranceCard() {
    const InsuredMember member = InsuranceReadCard();
    if (sale().enterPartner(member.code, false, asker_)) {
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
    if (!sale().hasUnsavedChanges() || Confirm(this, "数据还没有保存，您确信要退出吗？"))
        close();
}

void TFormXS_XSD_POS::closeEvent(QCloseEvent* event) {
    IniFile& ini = FormDM->DefaultIni;
    ini.set("XSD_POS", "LX", sale().options.type);
    ini.set("XSD_POS", "DJ", lastPrices_->isChecked());
    ini.set("XSD_POS", "Sound", sound_->isChecked());
    ini.set("XSD_POS", "SearchFast", fastSearch_->isChecked());
    event->accept();
}
