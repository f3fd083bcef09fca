/*
 * Offers the account sets and remembered names, then opens the chosen set and logs the user in. An
 * SQLite set is entered directly; one on a server is first tried on another thread by tryServer,
 * while the fields are disabled and a clock counts the seconds. Entering replaces the connection
 * and context in FormDM, and puts the old ones back if a step throws. The dialog is accepted only
 * after that has succeeded, and the change of account set in a running program reuses all of it.
 */
#include "session/loginform.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "session/accountsetform.h"
#include "session/banner.h"
#include "session/connecting.h"
#include "session/program.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QShowEvent>
#include <QTimer>

// A lost password replaces the server's own message, because entering it again is the cure;
// otherwise the advice is added below the failure.
static QString withAdvice(const QString& failure, const AccountSet& set) {
    if (set.passwordLost)
        return "密钥文件[secret.key]已丢失或损坏，保存的密码不能再用！\n"
               "请在登录时用“新建帐套”再次加入该帐套，重新输入服务器的密码。";
    return failure + "\n\n如果服务器的地址或密码已更改，请在登录时用“新建帐套”再次加入该帐套。";
}

TFormLogin::TFormLogin(const QString& suffix, QWidget* parent) : QDialog(parent) {
    const QString title = productInfo().title + suffix;
    setWindowTitle(title + " " + ProgramVersion);
    setWindowFlag(Qt::WindowContextHelpButtonHint, false);

    makeFields();
    makeProgress();
    auto* body = new QVBoxLayout;
    body->setContentsMargins(28, 20, 28, 16);
    body->setSpacing(6);
    body->addWidget(fields_);
    body->addWidget(state_);
    body->addWidget(progress_);
    body->addLayout(makeButtons());
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(new Banner(title, ProgramVersion));
    layout->addLayout(body);
    setFixedWidth(430);

    // The order counts: the default set is chosen first, and showLogins may then move to the set
    // of the first remembered login, which it must find in the filled list.
    showAccountSets(-1);
    showLogins();
    setConnecting(false);
    EnterAsTab(this, {password_});
}

void TFormLogin::makeFields() {
    set_ = new QComboBox;
    set_->setObjectName("ComboBox_ZT");
    user_ = new QComboBox;
    user_->setObjectName("ComboBox_CZY");
    user_->setEditable(true);
    // The rows must stay in step with logins_, which is read by row number below, so typed names
    // may not become rows.
    user_->setInsertPolicy(QComboBox::NoInsert);
    user_->setCompleter(nullptr); // it would make "lixin" of "li"
    password_ = new QLineEdit;
    password_->setObjectName("Edit_MM");
    password_->setEchoMode(QLineEdit::Password);
    for (QWidget* box :
         {static_cast<QWidget*>(set_), static_cast<QWidget*>(user_), static_cast<QWidget*>(password_)})
        box->setMinimumHeight(28);
    fields_ = new QWidget;
    auto* form = new QFormLayout(fields_);
    form->setContentsMargins(0, 0, 0, 0);
    form->setVerticalSpacing(10);
    form->setHorizontalSpacing(10);
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    form->addRow("帐　套：", set_);
    form->addRow("操作员：", user_);
    form->addRow("密　码：", password_);
    // textEdited and activated come from the user's actions only. Texts and rows set by the code
    // leave both flags alone.
    connect(user_->lineEdit(), &QLineEdit::textEdited, this, [this] { typed_ = true; });
    connect(set_, &QComboBox::activated, this, [this] { chosen_ = true; });
    // Picking a name also selects the account set remembered with it, unless the user has chosen a
    // set himself or has just typed the name. typed_ is used up by this, so the next pick from the
    // list can move the set again.
    connect(user_, &QComboBox::activated, this, [this](int index) {
        const int set = set_->findData(logins_.value(index).second);
        if (set >= 0 && !std::exchange(typed_, false) &&
            !chosen_) // who types his name has chosen the account set before
            set_->setCurrentIndex(set);
        focusAgain(password_); // not before the Enter that picked the name has been used up
    });
}

void TFormLogin::makeProgress() {
    state_ = new QLabel;
    progress_ = new QProgressBar;
    // An empty range makes the bar run without end, since nobody knows how long the server will
    // take.
    progress_->setRange(0, 0);
    progress_->setTextVisible(false);
    progress_->setFixedHeight(4);
    for (QWidget* shownWhileConnecting : {static_cast<QWidget*>(state_), static_cast<QWidget*>(progress_)}) {
        QSizePolicy policy = shownWhileConnecting->sizePolicy();
        policy.setRetainSizeWhenHidden(true); // or the buttons would jump
        shownWhileConnecting->setSizePolicy(policy);
    }
    clock_ = new QTimer(this);
    clock_->setInterval(1000);
    connect(clock_, &QTimer::timeout, this,
            [this] { state_->setText(QString("正在连接服务器…… %1 秒").arg(++seconds_)); });
}

QLayout* TFormLogin::makeButtons() {
    new_ = new QPushButton("新建帐套(&N)…");
    new_->setObjectName("BitBtn_New");
    // Buttons in a dialog are auto-default and would take the Enter key over from the login button
    // once they have the focus.
    new_->setAutoDefault(false);
    ok_ = new QPushButton("登录(&O)");
    ok_->setObjectName("BitBtn_OK");
    ok_->setDefault(true);
    auto* cancel = new QPushButton("退出(&E)");
    cancel->setObjectName("BitBtn_Cancel");
    cancel->setAutoDefault(false);
    for (QPushButton* button : {new_, ok_, cancel})
        button->setMinimumSize(88, 28);
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(new_);
    buttons->addStretch();
    buttons->addWidget(ok_);
    buttons->addWidget(cancel);
    connect(ok_, &QPushButton::clicked, this, &TFormLogin::logIn);
    connect(cancel, &QPushButton::clicked, this, &TFormLogin::reject);
    connect(new_, &QPushButton::clicked, this, &TFormLogin::makeAccountSet);
    return buttons;
}

// A negative number selects the default set, any other the set with that id. If none matches, the
// first row stays current. Rows and sets_ keep the same order, which logIn relies on.
void TFormLogin::showAccountSets(int chosen) {
    sets_ = accountSets();
    set_->clear();
    for (const AccountSet& set : std::as_const(sets_)) {
        set_->addItem(set.title, set.id);
        if (set.id == chosen || (chosen < 0 && set.isDefault))
            set_->setCurrentIndex(set_->count() - 1);
    }
}

void TFormLogin::showLogins() {
    logins_ = rememberedLogins();
    user_->clear();
    for (const auto& [name, set] : std::as_const(logins_))
        user_->addItem(name);
    // Without a remembered login the default account set stays selected.
    if (logins_.isEmpty())
        return;
    if (const int set = set_->findData(logins_.constFirst().second); set >= 0)
        set_->setCurrentIndex(set);
    password_->setFocus();
}

void TFormLogin::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    // Without any account set there is nothing to log in to, so making one is offered at once. The
    // timer lets the login appear first, and spontaneous events, such as restoring a minimized
    // window, don't ask again.
    if (sets_.isEmpty() && !event->spontaneous())
        QTimer::singleShot(0, this, &TFormLogin::makeAccountSet);
}

void TFormLogin::makeAccountSet() {
    TFormZT_New form(this);
    if (form.exec() != Accepted)
        return;
    showAccountSets(form.made().id);
    // Keeps a name picked later from moving the selection away from the new set.
    chosen_ = true;
    user_->setEditText(AdministratorLogin);
    password_->clear();
    password_->setFocus();
}

// Switches both ways and resets the seconds each time. The running clock is also the sign by which
// reject knows that a server is being tried.
void TFormLogin::setConnecting(bool connecting) {
    fields_->setEnabled(!connecting);
    ok_->setEnabled(!connecting);
    new_->setEnabled(!connecting);
    progress_->setVisible(connecting);
    state_->setVisible(connecting);
    seconds_ = 0;
    state_->setText("正在连接服务器……");
    if (connecting)
        clock_->start();
    else
        clock_->stop();
}

void TFormLogin::logIn() {
    if (WarnIf(this, set_->currentText().isEmpty(), "请先选择[帐套]！") ||
        CheckFilled(this, user_->currentText(), "操作员"))
        return;
    // A copy, because the answer of the server comes after this method has returned. The index is
    // valid, as an empty selection was turned away above.
    const AccountSet set = sets_.at(set_->currentIndex());
    // Set once the fields are filled, so Result() gives 1 even if the attempt fails or is given
    // up, but 0 if only a field was missing.
    tried_ = true;
    if (set.engine == Database::Engine::Sqlite) {
        enter(set);
        return;
    }
    setConnecting(true);
    attempt_ = tryServer(set.server, this, [this, set](const QString& failure) {
        setConnecting(false);
        if (!WarnIf(this, !failure.isEmpty(), withAdvice(failure, set)))
            enter(set);
        focusWhole(password_);
    });
}

// The old connection is moved aside and the context copied before anything is opened. Any
// exception puts both back and is then thrown on to attempt, so a failed change of account set
// leaves the running program with its former user and data.
void TFormLogin::enter(const AccountSet& set) {
    const bool entered = attempt(this, {}, [&] {
        const WaitCursor cursor;
        // A wrong password leaves the program where it was.
        auto connection = std::move(FormDM->MainConnection);
        const LoginContext context = *FormDM;
        try {
            openAccountSet(set);
            ::logIn(user_->currentText(), password_->text());
            // Refusing to go on with a doubtful date is thrown as a failure too, so that it takes
            // the same way back.
            if (const QString doubt = clockDoubt(); !doubt.isEmpty() && !Confirm(this, doubt))
                throw Failure("请先校正电脑的日期！");
        } catch (...) {
            FormDM->MainConnection = std::move(connection);
            static_cast<LoginContext&>(*FormDM) = context;
            throw;
        }
    });
    if (!entered) {
        password_->selectAll();
        password_->setFocus();
        return;
    }
    // Remembering has its own attempt, as the login already stands and accept doesn't depend on
    // the answer.
    attempt(this, {}, [&] { rememberLogin(FormDM->UserLoginName, set.id); });
    accept();
}

// While a server is tried, the button and Esc give that up and the login stays.
void TFormLogin::reject() {
    // The pointer alone isn't enough: tryServer only schedules its watcher's deletion, so it can
    // still be set while the failure is shown.
    if (!attempt_ || !clock_->isActive()) {
        QDialog::reject();
        return;
    }
    // This takes the time limit and the pending answer along, so the callback can't log in
    // afterwards. The thread itself runs on to its end.
    delete attempt_;
    setConnecting(false);
}

TFormChangeZT::TFormChangeZT(QWidget* parent) : TFormLogin({}, parent) {
    setWindowTitle("帐套切换(断网重连)");
    // Making one needs the context that the running program works with.
    findChild<QPushButton*>("BitBtn_New")->hide();
    findChild<QPushButton*>("BitBtn_Cancel")->setText("取消(&C)");
}
