/*
 * Declares the sign-in dialog, whose methods share one entered row and one server time reading.
 */
#pragma once
#include "core/ui/fieldform.h"

#include <QDialog>
#include <QElapsedTimer>

// Where employees sign in and out.
class TFormKQ_Main : public QDialog {
public:
    explicit TFormKQ_Main(QWidget* parent = nullptr);

private:
    QLayout* makeButtons();
    void makeKeys();
    QDateTime readClock();
    // Valid only once readClock() has set both members; it asks the server nothing.
    QDateTime shownTime() const { return read_.addMSecs(sinceRead_.elapsed()); }
    void listShifts();
    void changed(const QString& field);
    EntryResult enterEmployee(const QString& text);
    void nextEmployee();
    bool isComplete();
    bool hasShownFinger();
    void sign();
    void editShifts();

    Dataset entered_;
    class QLineEdit* clock_;
    FieldForm* boxes_;
    // Kept because F4 moves the focus to it.
    QPushButton* sign_;
    QDateTime read_; // from the server
    QElapsedTimer sinceRead_;
};
