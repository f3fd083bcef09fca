#pragma once
#include "core/rules/accountsets.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QRadioButton;
class QSpinBox;

// Makes an account set, or joins the one that a server's database holds already. Only before the login: the
// making needs the program's context.
class TFormZT_New : public QDialog {
    Q_OBJECT
public:
    explicit TFormZT_New(QWidget* parent);
    const AccountSet& made() const { return made_; }

private:
    void make();
    void finish(const NewAccountSet& wanted);

    AccountSet made_;
    QLineEdit* name_;
    QComboBox* type_;
    QRadioButton* onServer_;
    QLineEdit* host_;
    QSpinBox* port_;
    QLineEdit* database_;
    QLineEdit* user_;
    QLineEdit* serverPassword_;
    QLineEdit* password_;
    QLineEdit* repeated_;
    QCheckBox* demonstration_;
};
