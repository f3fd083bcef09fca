/*
 * Asks for what a new account set needs and has it created, in a file on this computer or on a
 * PostgreSQL server. The constructor builds the form and shows the server's rows when that place
 * is chosen. On OK, make checks the entries and gathers them into one NewAccountSet; a file goes
 * straight on to finish, a server is tried first and finish follows from the answer. The dialog
 * closes once the set exists, with the result in made_, and otherwise stays open for corrections.
 */
#include "session/accountsetform.h"

#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "session/connecting.h"
#include "session/program.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QSpinBox>

namespace {

// The object name is what a widget can be found by later; secret hides the typed text.
QLineEdit* lineEdit(const QString& name, const QString& text = {}, bool secret = false) {
    auto* edit = new QLineEdit(text);
    edit->setObjectName(name);
    if (secret)
        edit->setEchoMode(QLineEdit::Password);
    return edit;
}

QLabel* hint(const QString& text) {
    auto* label = new QLabel(text);
    label->setWordWrap(true);
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // the boxes decide the width
    label->setForegroundRole(QPalette::Dark);
    return label;
}

} // namespace

TFormZT_New::TFormZT_New(QWidget* parent) : QDialog(parent) {
    setWindowTitle("新建帐套");
    name_ = lineEdit("Edit_DWMC");
    name_->setMaxLength(50);
    name_->setMinimumWidth(340);
    type_ = new QComboBox;
    type_->setObjectName("ComboBox_LX");
    // The position in this list is stored as the type of the set, 0 for the first and 1 for the
    // second, so the order must not change.
    type_->addItems({"总店(单店)", "门店"});
    // This button needs no member: the two exclude each other within the dialog, so onServer_
    // alone tells the choice.
    auto* inFile = new QRadioButton("本机文件(一台电脑使用)");
    inFile->setChecked(true);
    onServer_ = new QRadioButton("PostgreSQL服务器(多台电脑共用)");
    onServer_->setObjectName("RadioButton_Server");

    host_ = lineEdit("Edit_Server");
    port_ = new QSpinBox;
    port_->setObjectName("SpinEdit_Port");
    port_->setRange(1, 65535);
    port_->setValue(5432);
    port_->setButtonSymbols(QSpinBox::NoButtons);
    database_ = lineEdit("Edit_Database", "ledgerwell");
    user_ = lineEdit("Edit_User", "postgres");
    serverPassword_ = lineEdit("Edit_Password", {}, true);

    password_ = lineEdit("Edit_MM1", {}, true);
    repeated_ = lineEdit("Edit_MM2", {}, true);
    demonstration_ = new QCheckBox("包含演示数据(药品、往来单位、会员、员工)");
    demonstration_->setObjectName("CheckBox_Demo");

    auto* form = new QFormLayout;
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    form->addRow("单位名称：", name_);
    form->addRow("帐套类型：", type_);
    form->addRow("存放位置：", inFile);
    form->addRow({}, onServer_);
    auto* address = new QHBoxLayout;
    address->addWidget(host_, 1);
    address->addWidget(new QLabel("端口："));
    address->addWidget(port_);
    // Four rows stand above, so first is 4; the five rows for the server follow and behind becomes
    // 9. A row added between the two marks is shown and hidden with them, without any other
    // change.
    const int first = form->rowCount();
    form->addRow("服务器：", address);
    form->addRow("数据库：", database_);
    form->addRow("用户名：", user_);
    form->addRow("用户密码：", serverPassword_);
    form->addRow(
        {},
        hint("数据库不存在时自动创建；其中已有帐套时直接加入(名称和类型不变)，请填写该帐套的管理员密码。"));
    const int behind = form->rowCount();
    // Captures by value, because it is called long after the constructor has returned.
    const auto showServer = [form, first, behind](bool visible) {
        for (int row = first; row < behind; ++row)
            form->setRowVisible(row, visible);
    };
    // The button starts unchecked and toggled reports changes alone, so the first state has to be
    // set by hand.
    showServer(false);
    form->addRow("管理员密码：", password_);
    form->addRow("确认密码：", repeated_);
    form->addRow({}, hint("管理员以“admin”登录，请牢记密码。"));
    form->addRow({}, demonstration_);
    form->addRow({}, hint("演示员工的初始密码与管理员相同。"));

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(18, 16, 18, 12);
    layout->setSpacing(12);
    // Lets the dialog grow and shrink by itself when the server's rows appear or go.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addLayout(form);
    layout->addWidget(okAndCancel(this, [this] { make(); }));
    connect(onServer_, &QRadioButton::toggled, this, showServer);
    EnterAsTab(this);
}

void TFormZT_New::make() {
    // CheckFilled answers true when an entry is missing. The chain stops at the first one, so the
    // user gets one message at a time, and the server's entries are looked at just when a server
    // is chosen. Its user name and password may stay empty.
    if (CheckFilled(this, name_->text().trimmed(), "单位名称") ||
        (onServer_->isChecked() &&
         (CheckFilled(this, host_->text(), "服务器") || CheckFilled(this, database_->text(), "数据库"))) ||
        CheckFilled(this, password_->text(), "管理员密码"))
        return;
    // Passwords are compared and passed on untrimmed, so a blank at the end counts.
    if (WarnIf(this, password_->text() != repeated_->text(), "两次输入的密码不一致，请重新输入！"))
        return focusWhole(password_);
    // Without the tick, populate is null and no demonstration data is asked for.
    NewAccountSet wanted{.companyName = name_->text().trimmed(),
                         .type = type_->currentIndex(),
                         .administratorPassword = password_->text(),
                         .populate = demonstration_->isChecked() ? populateDemonstration : nullptr};
    if (!onServer_->isChecked()) {
        finish(wanted);
        return;
    }
    wanted.engine = Database::Engine::Postgres;
    wanted.server = {host_->text().trimmed(), port_->value(), database_->text().trimmed(), user_->text(),
                     serverPassword_->text()};
    // A copy, so that wanted keeps the name of the database that the set is to live in.
    ServerAddress maintenance = wanted.server;
    maintenance.database = "postgres"; // the set's own may not exist yet
    // Keeps the entries from being changed, and OK from being pressed again, until the answer
    // comes.
    setEnabled(false);
    // The answer may come after make has returned, so wanted is captured by value.
    tryServer(maintenance, this, [this, wanted](const QString& failure) {
        // Comes before the warning, so that the entries can be corrected whichever way the trial
        // ends.
        setEnabled(true);
        if (!WarnIf(this, !failure.isEmpty(), failure))
            finish(wanted);
    });
}

void TFormZT_New::finish(const NewAccountSet& wanted) {
    // Handed to createAccountSet as a question it can put to the user when a set with the same
    // database name is already listed here. Yes replaces that entry; no adds another beside it.
    const auto replaces = [this](const AccountSet& listed) {
        return Confirm(this, QString("本机已登记了数据库同名的帐套[%1]，服务器为[%2:%3]。\n"
                                     "替换该登记吗(是-替换；否-另外登记)?")
                                 .arg(listed.name, listed.server.host, QString::number(listed.server.port)));
    };
    if (attempt(this, "新建帐套失败！", [&] {
            const WaitCursor cursor;
            // If this throws, made_ keeps its former value and attempt answers false, so the
            // dialog is not accepted.
            made_ = createAccountSet(wanted, replaces);
        }))
        accept();
    else
        focusWhole(password_); // mostly mistyped, and readable anywhere else
}
