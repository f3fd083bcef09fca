#pragma once
#include "core/data/dataset.h"

#include <QObject>

class QKeyEvent;
class QWidget;

// The keys that the account set gives the commands of a document. They work wherever the focus is in its
// window, and the focused control never sees them.
class HotKeys : public QObject {
public:
    // What a command picks takes the place of what is being typed; any other needs it stored first.
    HotKeys(QWidget* window, const QString& code, std::function<void(int command)> run,
            std::function<bool(int command)> picks);
    void edit();                      // lets the user choose them
    QString keyOf(int command) const; // "F12"; empty when it has none

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    int commandOf(const QKeyEvent& key) const; // 0 when it has none

    QWidget* window_;
    QString code_;
    std::function<void(int)> run_;
    std::function<bool(int)> picks_;
    Dataset keys_;
};
