#pragma once
#include <QWidget>

#include <functional>

// The first page: every window with a code, in one card for each top menu.
class Navigator : public QWidget {
public:
    explicit Navigator(std::function<void(const QString& link)> follow);
    void refresh(); // for another user or account set

protected:
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void arrange();

    std::function<void(const QString&)> follow_;
    class Banner* banner_;
    QWidget* page_;
    QList<QWidget*> cards_;
    int columns_ = 0;
};
