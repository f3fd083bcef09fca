/*
 * Declares the lock over the whole screen and the dialog in which the logged-in user changes his
 * own password.
 */
#pragma once
#include <QDialog>

class QLineEdit;

// Covers the screen until the user gives his password.
class TFormLockScreen : public QDialog {
    Q_OBJECT
public:
    explicit TFormLockScreen(QWidget* parent = nullptr);
    // Esc ends up here, and doing nothing keeps the screen locked.
    void reject() override {}

protected:
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void unlock();
    void offerToEnd(const QString& reason);
    QLineEdit* password_;
};

class TFormChangePass : public QDialog {
    Q_OBJECT
public:
    explicit TFormChangePass(QWidget* parent = nullptr);

private:
    void change();
    QLineEdit* old_;
    QLineEdit* new_;
    QLineEdit* repeated_;
};
