/*
 * Holds the lock screen and the dialog for a new password. Both work for the user whose code
 * stands in FormDM, and have VerifyEmployeePassword check what was typed before they accept.
 * Failures while checking are handled in each dialog, so the lock stays up and a password change
 * can be tried again.
 */
#include "session/passwordforms.h"

#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "session/banner.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>

namespace {

// The box has no parent yet; the layout it is added to hands it to the dialog.
QLineEdit* passwordBox(const QString& name) {
    auto* box = new QLineEdit;
    box->setObjectName(name);
    box->setEchoMode(QLineEdit::Password);
    box->setMinimumWidth(200);
    return box;
}

} // namespace

TFormLockScreen::TFormLockScreen(QWidget* parent) : QDialog(parent, Qt::Dialog | Qt::FramelessWindowHint) {
    setWindowTitle("屏幕锁定");
    setWindowState(Qt::WindowFullScreen);

    auto* card = new QFrame;
    card->setObjectName("Card");
    card->setStyleSheet("#Card { background: #eef1f4; border-radius: 8px }");
    password_ = passwordBox("Edit_MM");
    auto* open = new QPushButton("解锁(&O)");
    open->setObjectName("BitBtn_OK");
    open->setDefault(true);
    auto* user = new QLabel("屏幕已锁定，操作员：" + FormDM->UserName);
    auto* inside = new QGridLayout(card);
    inside->setContentsMargins(28, 22, 28, 22);
    inside->setVerticalSpacing(12);
    inside->addWidget(user, 0, 0, 1, 3);
    inside->addWidget(new QLabel("密　码："), 1, 0);
    inside->addWidget(password_, 1, 1);
    inside->addWidget(open, 1, 2);
    auto* layout = new QVBoxLayout(this);
    // Centring keeps the card at its own size, with the painted backdrop around it.
    layout->addWidget(card, 0, Qt::AlignCenter);
    connect(open, &QPushButton::clicked, this, &TFormLockScreen::unlock);
    password_->setFocus();
}

// Leads to one of four ends: unlocked, wrong password, user disabled, or check failed. mayLogIn is
// asked only after a wrong answer, to tell a disabled user from a mistyped password.
void TFormLockScreen::unlock() {
    bool right = false, disabled = false;
    try {
        right = VerifyEmployeePassword(FormDM->UserCode, password_->text());
        disabled = !right && !mayLogIn(FormDM->UserCode);
    } catch (const Failure& failure) { // the server may stay away for good
        // Returns before the box is cleared, so the typed password is still there for another try.
        return offerToEnd(failure.text());
    }
    password_->clear();
    password_->setFocus();
    if (disabled)
        offerToEnd("操作员[" + FormDM->UserName + "]已被停用，不能解锁！");
    else if (!WarnIf(this, !right, "密码错误，请重新输入！"))
        accept();
}

// The windows behind aren't asked to close: one that refused would be hers to work in again.
void TFormLockScreen::offerToEnd(const QString& reason) {
    // Answering no leaves the lock up.
    if (Confirm(this, reason + "\n退出程序吗？没有保存的数据将会丢失。"))
        QCoreApplication::exit();
}

void TFormLockScreen::closeEvent(QCloseEvent* event) {
    // The window system's own ways of closing, such as Alt+F4, would otherwise open the lock.
    event->ignore();
}

void TFormLockScreen::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    // The crosses grow with the screen: at a height of 1080 the large one measures 918.
    paintBackdrop(painter, rect());
}

TFormChangePass::TFormChangePass(QWidget* parent) : QDialog(parent) {
    setWindowTitle("登录密码修改");
    old_ = passwordBox("Edit1");
    new_ = passwordBox("Edit2");
    repeated_ = passwordBox("Edit3");
    auto* form = new QFormLayout;
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    form->addRow("操 作 员：", new QLabel(FormDM->UserName));
    form->addRow("原 密 码：", old_);
    form->addRow("新 密 码：", new_);
    form->addRow("确认密码：", repeated_);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(18, 16, 18, 12);
    layout->setSpacing(12);
    // Holds the dialog at the size its contents need, so it can't be dragged larger.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addLayout(form);
    layout->addWidget(okAndCancel(this, [this] { change(); }));
    old_->setFocus();
    EnterAsTab(this);
}

// What can be checked without the database comes first: an empty new password, then two that
// differ.
void TFormChangePass::change() {
    if (CheckFilled(this, new_->text(), "新密码"))
        return;
    if (WarnIf(this, new_->text() != repeated_->text(), "两次输入的新密码不一致，请重新输入！"))
        return focusWhole(new_);
    bool right = false;
    // Two outcomes are kept apart: a failed attempt ends here, while a wrong old password
    // completes it with right still false and nothing changed.
    if (!attempt(this, "密码修改失败！", [&] {
            right = VerifyEmployeePassword(FormDM->UserCode, old_->text());
            if (right)
                ChangeEmployeePassword(FormDM->UserCode, new_->text());
        }))
        return;
    if (!right) {
        MsgBox(this, "原密码错误，请重新输入！");
        // Only the old password is marked for retyping; the new ones stay as entered.
        old_->selectAll();
        old_->setFocus();
        return;
    }
    MsgBox(this, "密码修改成功！", "提示：", QMessageBox::Information);
    accept();
}
