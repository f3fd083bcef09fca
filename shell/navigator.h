#pragma once
#include <QWidget>

#include <functional>

// The first page: the daily work in a row of buttons, and below it every window with a code, in one line for
// each menu.
class Navigator : public QWidget {
public:
    explicit Navigator(std::function<void(const QString& link)> follow);
    void refresh(); // for another user or account set

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    void showDailyWork();
    QWidget* makeMenus();

    std::function<void(const QString&)> follow_;
    class Banner* banner_;
    QWidget* daily_;
    class QScrollArea* menus_;
};
