/*
 * Lets tests run the program's windows against an account set of their own. The set is built once
 * for the whole run, and each Workstation copies its files into a folder of its own and collects
 * message boxes instead of showing them. LoggedIn opens that copy and logs in; Script presses on
 * from a timer while windows block. The small functions at the end fill in and press controls by
 * name.
 */
#include "tests/shell/program.h"

#include "core/rules/login.h"
#include "core/ui/choicebox.h"
#include "tests/support/areas.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QTimer>
#include <QWidget>

namespace {

// The first call does the work, later ones return the path. The folder is declared before the path
// because the path is made from it, and it stays until the program ends.
QString preparedFolder() {
    static QTemporaryDir folder;
    static const QString path = [] {
        registerAreasOnce();
        // Lives only inside this block, so it is gone before a Workstation copies the files.
        TFormDM context(folder.path());
        createAccountSet({.companyName = "测试药房", .administratorPassword = "secret"});
        accountSets().constFirst().connect()->execute("insert into BM_YG (BM, ID, MC, DLMC, BMBM, MM, QX_CD) "
                                                      "values ('0001', '0001', '李梅', 'li', '01', ?, "
                                                      "'''QT_XSMX''')",
                                                      {hashPassword("secret")});
        return folder.path();
    }();
    return path;
}

} // namespace

Workstation::Workstation() {
    const QDir prepared(preparedFolder());
    for (const QString& file : prepared.entryList(QDir::Files))
        QFile::copy(prepared.filePath(file), path(file));
    qputenv("LEDGERWELL_DATA", folder.path().toUtf8());
    // The hook is shared by the whole program and points to this object, so one Workstation at a
    // time can use it and the destructor has to clear it.
    messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
        boxes << text;
        return answer;
    };
}

Workstation::~Workstation() {
    messageBoxHook = nullptr;
}

QStringList Workstation::log() {
    QStringList texts;
    // Opens the file by itself, so the log can be read without a logged-in context.
    const Dataset rows =
        Database::openFile(path("set0.db"))->select("select CONTENT from GG_LOG order by ID");
    for (int i = 0; i < rows.count(); ++i)
        texts << rows.at(i).text("CONTENT");
    return texts;
}

LoggedIn::LoggedIn() : context(folder.path()) {
    openAccountSet(accountSets().constFirst());
    logInAsAdministrator();
}

// Stores the menus before changing the user, so that 0001 comes in with them. The text is a quoted
// list such as allMenus gives.
void LoggedIn::become(const QString& menus) {
    context.MainConnection->execute("update BM_YG set QX_CD = ? where BM = '0001'", {menus});
    becomeUser("0001");
}

// A step answers true when it is done and false to be tried again at the next tick, 5 milliseconds
// later.
Script::Script(QList<std::function<bool()>> steps) : steps_(std::move(steps)) {
    connect(&timer_, &QTimer::timeout, this, &Script::next);
    timer_.start(5);
    waiting_.start();
}

Script::~Script() {
    EXPECT_TRUE(steps_.isEmpty()) << steps_.size() << " steps were not reached";
}

void Script::next() {
    // Counted from the last step that succeeded, so a long script may take longer in all.
    if (waiting_.elapsed() > 15000) { // nobody would ever close what blocks
        ADD_FAILURE() << "a window blocks and " << steps_.size() << " steps are left";
        timer_.stop();
        QApplication::closeAllWindows();
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* dialog = qobject_cast<QDialog*>(window))
                dialog->done(QDialog::Rejected);
        QApplication::quit();
        return;
    }
    if (steps_.isEmpty())
        return;
    // Taken out first: the step may open a window that blocks, in which the next ones run.
    const auto step = steps_.takeFirst();
    // A step that isn't ready goes back to the front, which keeps the order.
    if (step())
        waiting_.restart();
    else
        steps_.prepend(step);
}

void type(QWidget& window, const QString& name, const QString& text) {
    QWidget& control = find(window, name);
    auto* combo = qobject_cast<QComboBox*>(&control);
    // A combo box must be editable here, otherwise it has no line edit.
    QLineEdit* edit = combo ? combo->lineEdit() : qobject_cast<QLineEdit*>(&control);
    edit->clear();
    edit->insert(text); // as an input method does
}

void click(QWidget& window, const QString& name) {
    QTest::mouseClick(&find(window, name), Qt::LeftButton);
}

void confirm(QWidget& dialog) {
    dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
}

// The receiver, the password and the printing must be set before the button is pressed, which uses
// them at once.
void handOver(TFormXS_JBD& shift, const QString& receiver, const QString& password) {
    find<ChoiceBox>(shift, "DBLookupComboboxEh_GBR").setValue(receiver);
    type(shift, "Edit_Password", password);
    find<QCheckBox>(shift, "CheckBox1").setChecked(false); // there is no printer
    click(shift, "btJB");
}
