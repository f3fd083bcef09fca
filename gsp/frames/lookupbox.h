#pragma once
#include "masterdata/dialogs.h"

#include <QWidget>

class QLabel;
class QLineEdit;

// Finds a record by what is typed, or lets the user pick one with "…". Holds its code and shows its name.
class LookUpBox : public QWidget {
public:
    using LookUp = std::function<std::optional<CodeName>(QWidget* owner, const QString& text)>;
    explicit LookUpBox(LookUp lookUp);

    QString code(); // of what is being typed, too: toolbars and hot keys don't take the focus
    QString name() const { return found_.name; }

private:
    void finishEntry();
    void find(const QString& text);
    void take(const CodeName& found);

    const LookUp lookUp_;
    CodeName found_;
    QLineEdit* text_;
    QLabel* name_;
};
