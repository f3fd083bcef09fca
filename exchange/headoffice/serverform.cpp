/*
 * Lets the user edit the head office's connection settings and makes the connection from what is
 * stored. The dialog only reads and writes HeadOfficeSettings; it tries no connection itself.
 * ConnectHeadOffice() reads the settings afresh, waits in a local event loop until the server has
 * been tried, and only then opens the database on it.
 */
#include "exchange/headoffice/serverform.h"

#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "exchange/headoffice/server.h"
#include "session/connecting.h"

#include <QEventLoop>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

TFormZT_JK_Database::TFormZT_JK_Database(QWidget* parent) : QDialog(parent) {
    setObjectName("TFormZT_JK_Database");
    setWindowTitle("总店数据库服务器配置");
    auto* boxes = new QGridLayout;
    int row = 0;
    const auto add = [&](const char* name, const QString& caption, const QString& text) {
        auto* box = new QLineEdit(text);
        box->setObjectName(name);
        box->setMinimumWidth(220);
        boxes->addWidget(new QLabel(caption), row, 0, Qt::AlignRight);
        boxes->addWidget(box, row++, 1);
        return box;
    };
    const HeadOfficeSettings stored = HeadOfficeSettings::read();
    QLineEdit* server = add("Edit_server", "服务器：", stored.server);
    QLineEdit* user = add("Edit_user", "用户名：", stored.user);
    QLineEdit* password = add("Edit_password", "密  码：", stored.password);
    QLineEdit* database = add("Edit_dbname", "数据库：", stored.database);
    server->setPlaceholderText("服务器,端口");
    password->setEchoMode(QLineEdit::Password);
    auto* hint = new QLabel("-> 请填服务器名称、IP或IP伺服器帐号");
    hint->setStyleSheet("color: blue");
    boxes->addWidget(hint, 0, 2);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    // The password is taken as typed, since blanks may belong to it. Incomplete settings can be
    // saved here; address() refuses them when a connection is wanted. In a QDialog Enter would
    // press an auto-default button, but here it has to move on to the next box.
    addButton(buttons, "btSave", "保存[&S]", [=, this] {
        HeadOfficeSettings{server->text().trimmed(), user->text().trimmed(), password->text(),
                           database->text().trimmed()}
            .write();
        MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
    })->setAutoDefault(false);
    addExitButton(buttons, "btExit", "退出[&E]", [this] { reject(); })->setAutoDefault(false);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(14, 14, 14, 10);
    column->setSpacing(10);
    column->addLayout(boxes);
    column->addLayout(buttons);
    EnterAsTab(this);
}

static void awaitServer(const ServerAddress& address) {
    QEventLoop waiting;
    QString reason;
    // The callback refers to the two locals above, which stay alive while exec() below is running.
    // An empty text means that the server answered.
    tryServer(address, &waiting, [&](const QString& failure) {
        reason = failure;
        waiting.quit();
    });
    // Painting and network events go on, but keys and clicks are held back, so the user can't
    // start anything else in the middle of the connecting.
    waiting.exec(QEventLoop::ExcludeUserInputEvents);
    if (!reason.isEmpty())
        throw Failure(reason);
}

std::unique_ptr<Database> ConnectHeadOffice() {
    // Outside the try, so that missing settings are reported in their own words and not as a
    // failed connection.
    const ServerAddress address = HeadOfficeSettings::read().address();
    const WaitCursor cursor;
    try {
        awaitServer(address);
        return openHeadOffice(address);
    } catch (const Failure& failure) {
        // The first of two lines only says the same again.
        const QString& text = failure.text();
        // From "A\nB" this keeps "B". Without a line break indexOf() answers -1, and mid(0) keeps
        // the whole text.
        throw Failure("数据库链接失败！原因：" + text.mid(text.indexOf('\n') + 1));
    }
}
