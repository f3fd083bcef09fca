#pragma once
#include <QString>
#include <QWidget>

#include <functional>

// The one table of windows. Menus, toolbar, navigator, permission editor and the opening of documents are
// drawn from it; each area enters its windows at start-up.
struct WindowEntry {
    QString key;     // right that opens it, as in BM_YG.QX_CD
    QString caption; // in the menu, with its "&"
    QString menu;    // "GSP管理(&G)" or with a submenu "GSP管理(&G)/GSP运输管理"
    int code = 0;    // by which navigator pages call it, four digits; 0 is none

    // One of both: a window that stays open beside others, or a step that ends with its dialog.
    std::function<QWidget*(QWidget* parent)> create;
    std::function<void(QWidget* parent)> run;

    // For windows of documents: texts by which documents are asked for, as "RKD_ZB,采购入库单". The created
    // widget must then be a DocumentHolder.
    QString documents;
    // What is done with its unaudited documents in the approval centre, "复核"; empty: they don't wait there.
    QString review;

    QString icon;       // name in the icon theme
    QString toolbar;    // caption of its button in the toolbar; empty: it has none
    bool till = false;  // a function of the till's launcher: in no menu, but with a right of its own
    QString right = {}; // of another window, from which this one is opened; it is in no menu then
};

// What opens a document for somebody else: the finder, the ledgers, the approval centre.
class DocumentHolder {
public:
    virtual ~DocumentHolder() = default;
    virtual void showDocument(const QString& number) = 0;
    virtual QString documentNumber() const = 0;
    // Before another one takes its place: asks the user when entries would be lost.
    virtual bool mayDropDocument() { return true; }
    // As if the user had pressed the button; nothing when it is disabled.
    virtual void pressAudit() = 0;
    virtual void pressUnaudit() = 0;
};

// A menu's caption as other places show it: "权限设置(&Q)" is "权限设置".
QString plainCaption(QString caption);

// After a window was opened or closed by a click: the second one of a double click was meant for what lay
// there before.
void dropSecondClick();
// After a document was opened for the user: what he types next would change its number, and close it.
void leaveNumber(const QWidget* document);

void registerWindow(WindowEntry entry);
const QList<WindowEntry>& windowEntries();
const WindowEntry* windowEntry(const QString& key);
const WindowEntry* windowEntry(int code);

// Where windows that stay open live: the main window with its tabs. A program without one shows them modally.
class WindowHost {
public:
    virtual ~WindowHost() = default;
    // Shows the entry's window, made when there is none yet.
    virtual QWidget* showWindow(const WindowEntry& entry) = 0;
    // Closes them all, as their user would; false when one refuses.
    virtual bool closeWindows() = 0;
};
void setWindowHost(WindowHost* host);
// Before somebody else takes the program over.
bool closeOpenWindows();

// Opens what the entry stands for, when the user's rights allow it; else says why not. Answers the window
// that stays open, if any.
QWidget* openWindow(QWidget* owner, const WindowEntry& entry);

// Documents that are only looked at, by any user, in a dialog that ends before anything else goes on.
void registerDocumentDialog(const QString& documents,
                            const std::function<void(QWidget* owner, const QString& number)>& show);

enum class DocumentAction { Open, Audit, Unaudit };
// The key is a header table, a title or a code. Nothing happens without a window for it. Audit and unaudit
// run only when the window then holds exactly this document.
void OpenDocumentByKind(QWidget* owner, const QString& key, const QString& number,
                        DocumentAction action = DocumentAction::Open);
