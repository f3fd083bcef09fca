#pragma once
#include "core/ui/windows.h"

#include <QMainWindow>
#include <QPointer>

class Navigator;
class QLabel;
class QMdiArea;
class QMdiSubWindow;

// The back office: menus, toolbar and navigator over the windows that are open.
class TFormMain : public QMainWindow, private WindowHost {
    Q_OBJECT
public:
    TFormMain();
    ~TFormMain() override;

    // Opens the window of a navigator link, "ShowForm" and its code.
    void followLink(const QString& link);
    void lock();
    void changeAccountSet();

protected:
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* showWindow(const WindowEntry& entry) override;
    bool closeWindows() override;
    void buildMenus();
    void buildToolbar();
    void listWindows();
    void turnTo(int direction);
    void open(const WindowEntry& entry); // not by its key, which several entries may share
    void showUser();                     // what depends on who has logged in, and where
    void remindOfQualityWork();

    QMdiArea* area_;
    Navigator* navigator_;
    QMenu* windows_ = nullptr;
    QList<QAction*> windowActions_; // begin that menu
    QList<QAction*> actions_;       // one for each entry in the menus, its key as data
    QAction* changeAccountSet_;
    QAction* changePassword_;
    QAction* lock_;
    QAction* exit_;
    QLabel *accountSet_, *user_, *computer_, *date_;
    QHash<QString, QPointer<QMdiSubWindow>> open_; // by the entry's key
};
