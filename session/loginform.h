#pragma once
#include "core/rules/accountsets.h"

#include <QDialog>
#include <QPointer>

class QComboBox;
class QLabel;
class QLineEdit;
class QProgressBar;

// Chooses an account set and logs in. Accepted means that the whole context stands.
class TFormLogin : public QDialog {
    Q_OBJECT
public:
    explicit TFormLogin(const QString& suffix, QWidget* parent = nullptr);

    void reject() override;

protected:
    void showEvent(QShowEvent* event) override;

    bool tried_ = false;

private:
    void makeFields();
    void makeProgress();
    QLayout* makeButtons();
    void showAccountSets(int chosen);
    void showLogins();
    void makeAccountSet();
    void logIn();
    void enter(const AccountSet& set);
    void setConnecting(bool connecting);

    QList<AccountSet> sets_;
    QList<std::pair<QString, int>> logins_;
    QPointer<QObject> attempt_; // at a server, still running

    QWidget* fields_;
    bool typed_ = false;  // the name, since one was picked
    bool chosen_ = false; // the account set, by the user
    QComboBox* set_;
    QComboBox* user_;
    QLineEdit* password_;
    QLabel* state_;
    QProgressBar* progress_;
    QPushButton* ok_;
    QPushButton* new_;
    QTimer* clock_;
    int seconds_ = 0;
};

// The same in the middle of a run, as another user or after the network was gone.
class TFormChangeZT : public TFormLogin {
    Q_OBJECT
public:
    explicit TFormChangeZT(QWidget* parent);
    // 0 nothing was tried, 1 a login was tried and not completed, 2 logged in
    int Result() const { return result() == Accepted ? 2 : tried_ ? 1 : 0; }
};
