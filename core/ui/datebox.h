#pragma once
#include "core/ui/amountbox.h"

#include <QDate>

// A day that may be empty, typed loosely (20261231, 26.12.31) or picked from a calendar (button, or
// Alt+Down).
class DateBox : public WholeBox {
    Q_OBJECT
public:
    explicit DateBox(QWidget* parent = nullptr);

    QDate date() const { return date_; }
    void setDate(QDate date); // fires nothing
    // What is typed counts now. A text that is no day gives way to the old one, and the answer is false.
    bool finishEntry();
    void showCalendar();

signals:
    void dateChanged(); // by the user

protected:
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QDate date_;
};
