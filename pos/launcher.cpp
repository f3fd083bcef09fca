/*
 * Shows the till's start window: ten buttons, the details of the product's owner, and a status
 * bar. A click and a digit key both end in press(), which looks up the registered window of that
 * function, calls Renew(), checks the right and then runs it, apart from leaving, the list menu
 * and the change of account set, which are handled on the spot. RefreshInfo() fills the labels and
 * panels, so it must follow the methods that create them; it runs at the start and after another
 * account set was chosen.
 */
#include "pos/launcher.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "core/ui/windows.h"
#include "counter/shiftlists.h"
#include "members/list/members.h"
#include "session/banner.h"
#include "session/loginform.h"
#include "session/passwordforms.h"
#include "session/program.h"

#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QPainter>
#include <QShortcut>
#include <QStatusBar>
#include <QToolButton>

namespace {

struct Function {
    int digit;
    const char *caption, *icon, *key; // of its right
};
// The buttons appear in this order, five to a row. Every digit from 0 to 9 must have an entry, as
// press() uses the match without testing that there is one.
constexpr Function functions[] = {
    {1, "1.前台销售", "view-barcode", "QT_XS"},
    {2, "2.前台退货", "document-revert", "QT_TH"},
    {3, "3.前台交班", "system-switch-user", "QT_JB"},
    {4, "4.销售明细", "view-calendar-list", "QT_XSMX"},
    {5, "5.会员管理", "user-group-properties", "QT_HYGL"},
    {6, "6.修改密码", "object-locked", "QT_XGMM"},
    {7, "7.上传下载", "document-swap", "QT_SCXZ"},
    {8, "8.断网重连", "network-connect", ""},
    {9, "9.参数配置", "adjustlevels", "QT_CSPZ"},
    {0, "0.退出系统", "system-shutdown", ""},
};

// The theme's pictures in the one colour of the launcher: the small ones doubled, for their strong lines.
QPixmap pictureOf(const Function& function) {
    QPixmap picture(44, 44);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    // A 22 pixel icon asked for at a ratio of 2 has 44 pixels a side, which matches the picture.
    painter.drawPixmap(picture.rect(), QIcon::fromTheme(function.icon).pixmap({22, 22}, 2));
    // Keeps the transparency of the drawn icon and replaces its colours by that of the fill.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(picture.rect(), QColor("#1f6c78"));
    return picture;
}

void showIn(QLabel* panel, const QString& text, int room) {
    // Cuts the text with an ellipsis at the given width; the tool tip keeps it whole.
    panel->setText(panel->fontMetrics().elidedText(text, Qt::ElideRight, room));
    panel->setToolTip(text);
}

} // namespace

TFormPosMain::TFormPosMain() {
    setWindowTitle(productInfo().title + "-前台销售 " + ProgramVersion);
    setFixedSize(592, 366);
    auto* body = new QVBoxLayout;
    body->setContentsMargins(24, 70, 24, 8);
    body->addLayout(makeButtons());
    body->addStretch();
    body->addLayout(makeInformation());
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(body, 1);
    layout->addWidget(makeStatusBar());

    details_ = new QMenu(this);
    details_->setObjectName("PopupMenu1");
    for (const auto& [name, caption, show] : {std::tuple("MXB_DJ", "单据明细表(&D)", &showShiftDocuments),
                                              std::tuple("MXB_SP", "药品明细表(&S)", &showShiftDrugs)})
        details_->addAction(caption, this, [this, show] { attempt(this, {}, [&] { show(this); }); })
            ->setObjectName(name);

    connect(new QShortcut(QKeySequence("Ctrl+Alt+L"), this), &QShortcut::activated, this,
            [this] { TFormLockScreen(this).exec(); });
    EnterAsTab(this);
    winId(); // makes the window that the keys come through
    // Needs the winId() above: windowHandle() returns null until the native window exists.
    scanner_ = std::make_unique<Scanner>(
        nullptr, [](const QString&) { return true; }, windowHandle());
    centre(this);
    RefreshInfo();
    onNewDay(this, [this] { countBirthdays(); });
}

QLayout* TFormPosMain::makeButtons() {
    auto* buttons = new QGridLayout;
    buttons->setSpacing(10);
    int place = 0;
    for (const Function& function : functions) {
        auto* button = new QToolButton;
        button->setObjectName("BitBtn" + QString::number(function.digit));
        button->setText(function.caption);
        const QPixmap picture = pictureOf(function);
        button->setIcon(picture);
        button->setIconSize(picture.size());
        button->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
        button->setFixedSize(102, 90);
        button->setFocusPolicy(Qt::StrongFocus);
        button->setStyleSheet("QToolButton { background: #f4f8f9; border: 3px solid #f4f8f9;"
                              " border-radius: 8px; padding-top: 6px; font-size: 14px; }"
                              "QToolButton:hover { background: #dcebed; border-color: #dcebed; }"
                              "QToolButton:focus { border-color: #f0b34a; }"
                              "QToolButton:pressed { background: #c3dbdf; }");
        connect(button, &QToolButton::clicked, this, [this, digit = function.digit] { press(digit); });
        buttons->addWidget(button, place / 5, place % 5);
        ++place;
    }
    return buttons;
}

QLayout* TFormPosMain::makeInformation() {
    auto* information = new QGridLayout;
    information->setVerticalSpacing(2);
    int place = 0;
    for (const auto& [label, name] : {std::pair(&lbCorp_, "lbCorp"), std::pair(&lbAddr_, "lbAddr"),
                                      std::pair(&lbTele_, "lbTele"), std::pair(&lbWeb_, "lbWeb")}) {
        *label = new QLabel;
        (*label)->setObjectName(name);
        (*label)->setAlignment(Qt::AlignCenter);
        (*label)->setStyleSheet("color: #d8eaed; font-size: 12px");
        information->addWidget(*label, place / 2, place % 2);
        ++place;
    }
    return information;
}

QWidget* TFormPosMain::makeStatusBar() {
    auto* bar = new QStatusBar;
    bar->setObjectName("StatusBar1");
    bar->setSizeGripEnabled(false);
    bar->setAutoFillBackground(true);
    // The order is fixed by use: panels_[0] shows the account set or cashier, [1] the user, [2]
    // the computer and [3] the birthdays. The widest takes the space left over.
    for (const int width : {90, 90, 90, 150}) {
        auto* panel = new QLabel;
        panel->setMinimumWidth(width);
        panel->setIndent(6);
        bar->addWidget(panel, width == 150 ? 1 : 0);
        panels_ << panel;
    }
    return bar;
}

void TFormPosMain::RefreshInfo() {
    const ProductInfo product = productInfo();
    for (const auto& [label, caption, text] :
         {std::tuple(lbCorp_, "版权：", product.owner), std::tuple(lbAddr_, "地址：", product.address),
          std::tuple(lbTele_, "电话：", product.phone), std::tuple(lbWeb_, "网址：", product.web)}) {
        label->setText(caption + text);
        // A detail without text takes its label away, caption included.
        label->setVisible(!text.isEmpty());
    }
    // Long names leave room for the birthdays.
    showIn(panels_[0], FormDM->AccountSetName, 170);
    showIn(panels_[1], FormDM->UserName, 90);
    showIn(panels_[2], FormDM->ComputerName, 90);
    countBirthdays();
    update(); // the title
    WriteLog("进入[前台]");
}

// With a look-ahead of 3 and a business date of 10 May, the condition is made for 13 May; with 0
// it is the business date itself and the text says today. Run again by onNewDay, since the date
// moves on while the launcher stays open.
void TFormPosMain::countBirthdays() {
    const int days = birthdayLookAhead();
    const Condition birthday = birthdayCondition(FormDM->BusinessDate.addDays(days));
    const QString members =
        FormDM->MainConnection
            ->value("select count(*) from BM_WLDW where DWLX = 3 and " + birthday.sql, birthday.values)
            .toString();
    panels_[3]->setText(days == 0 ? QString("今天共有[%1]位过生日的会员").arg(members)
                                  : QString("[%1]天后将有[%2]位会员过生日").arg(days).arg(members));
}

bool TFormPosMain::CheckRight(const QString& key, const QString& caption) {
    const QString refusal = tillRefusal(key, caption);
    return WarnIf(this, !refusal.isEmpty(), refusal);
}

// Every button and digit comes here, so that both obey the same rights.
void TFormPosMain::press(int digit) {
    const Function& function =
        *std::find_if(std::begin(functions), std::end(functions),
                      [&](const Function& function) { return function.digit == digit; });
    // A function may have no entry; it then passes without a check of rights and must return from
    // the switch, because the last step calls entry->run.
    const WindowEntry* entry = windowEntry(function.key);
    if (entry && (!attempt(this, {}, [] { FormDM->Renew(); }) || CheckRight(entry->key, entry->caption)))
        return;
    switch (digit) {
    case 0:
        close();
        return;
    // Opens the menu and returns, because the entry QT_XSMX is registered without a run.
    case 4: {
        const auto* button =
            findChild<QToolButton*>("BitBtn4"); // the key was pressed, unless the mouse is there
        details_->popup(button->underMouse() ? QCursor::pos()
                                             : button->mapToGlobal(QPoint(0, button->height())));
        return;
    }
    case 7:
        // Type 0 is the head office's own set, where upload and download are barred; other types
        // go on to the dialog.
        if (WarnIf(this, FormDM->AccountSetType == 0, "您当前使用的是[总店帐套],禁止使用[上传下载]功能！"))
            return;
        break;
    case 8:
        changeAccountSet();
        return;
    }
    // Remembered because the dialog may hand the shift to another cashier, which changes UserCode
    // while run is at work.
    const QString cashier = FormDM->UserCode;
    attempt(this, {}, [&] { entry->run(this); });
    if (FormDM->UserCode != cashier) // a shift was handed over
        showIn(panels_[0], "收银员：" + FormDM->UserCode, 170);
    showIn(panels_[1], FormDM->UserName, 90);
}

void TFormPosMain::changeAccountSet() {
    TFormChangeZT form(this);
    runDialog(form);
    // 2 stays open with the new account set, 1 closes the launcher, and other results leave it as
    // it was.
    if (form.Result() == 2)
        RefreshInfo();
    else if (form.Result() == 1)
        close();
}

void TFormPosMain::keyPressEvent(QKeyEvent* event) {
    // Digits of the keypad carry KeypadModifier and count as plain. With Ctrl, Alt or Shift the
    // key goes to QDialog, and a held key presses once.
    const bool plain = !(event->modifiers() & ~Qt::KeypadModifier);
    if (plain && event->key() >= Qt::Key_0 && event->key() <= Qt::Key_9 && !event->isAutoRepeat())
        press(event->key() - Qt::Key_0);
    else
        QDialog::keyPressEvent(event);
}

void TFormPosMain::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    // The backdrop goes first, as it covers the whole window and the title is drawn over it.
    paintBackdrop(painter, rect());
    paintTitle(painter, QRect(24, 14, width() - 48, 44), FormDM->CompanyName, 22);
}
