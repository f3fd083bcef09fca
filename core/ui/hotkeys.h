#pragma once
#include "core/data/dataset.h"

#include <QObject>

class QKeyEvent;
class QWidget;

// The keys that the account set gives the commands of a document. They work wherever the focus is in its
// window, and the focused control never sees them.
//     new HotKeys(this, "RKD", [this](int command) { runCommand(command); });
class HotKeys : public QObject {
public:
    HotKeys(QWidget* window, const QString& code, std::function<void(int command)> run);
    void edit();                      // lets the user choose them
    QString keyOf(int command) const; // "F12"; empty when it has none

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    int commandOf(const QKeyEvent& key) const; // 0 when it has none

    QWidget* window_;
    QString code_;
    std::function<void(int)> run_;
    Dataset keys_;
};
