#pragma once
#include "counter/shift.h"

#include <QDialog>

class ChoiceBox;
class FieldForm;
class QCheckBox;
class QLineEdit;
class QPushButton;

// The operator counts what the shift brought and gives the till to the next one, who is the user of the
// program once this closes.
class TFormXS_JBD : public QDialog {
    Q_OBJECT
public:
    // The program is "前台" or "后台".
    TFormXS_JBD(QWidget* owner, const QString& program);

    void done(int result) override;

private:
    FieldForm* makeHead();
    QLayout* makeFigures();
    FieldForm* makeCash();
    QLayout* makeButtons();

    void handOver();
    void print();
    void deleteHeld();
    void design();
    void openList(void (*show)(QWidget* owner));

    const QString program_;
    Shift shift_;
    ChoiceBox* receiver_;
    QLineEdit* password_;
    FieldForm* cash_;
    QCheckBox* printAtOnce_;
    QPushButton *handOver_, *print_;
};
