#pragma once
#include "core/data/dataset.h"

#include <QObject>

class QKeyEvent;
class QWidget;

// The keys that the account set gives the commands of a document: rows with XH (the command), MOD_VALUE and
// KEY_VALUE.
Dataset OpenHotKeys(const QString& code);
// The command of a pressed key; 0 when it has none.
int LookupHotKey(const QKeyEvent& key, const Dataset& hotKeys);
QString hotKeyText(int command, const Dataset& hotKeys); // "F12"; empty when it has none
// Lets the user choose the keys. Answers whether he changed any.
bool EditHotKeys(QWidget* owner, const QString& code);

// The hot keys of one window. They work wherever the focus is in it, and the focused control never sees them.
//     new HotKeys(this, "RKD", [this](int command) { runCommand(command); });
class HotKeys : public QObject {
public:
    HotKeys(QWidget* window, const QString& code, std::function<void(int command)> run);
    void edit();
    QString keyOf(int command) const { return hotKeyText(command, keys_); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* window_;
    QString code_;
    std::function<void(int)> run_;
    Dataset keys_;
};
