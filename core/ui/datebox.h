#pragma once
#include <QDate>
#include <QLineEdit>

// A day that may be empty, typed loosely (20261231, 26.12.31) or picked from a calendar (button, or
// Alt+Down).
class DateBox : public QLineEdit {
    Q_OBJECT
public:
    explicit DateBox(QWidget* parent = nullptr);

    QDate date() const { return date_; }
    void setDate(QDate date); // fires nothing
    void finishEntry();       // what is typed counts now; a text that is no day gives way to the old one
    void showCalendar();

signals:
    void dateChanged(); // by the user

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    QDate date_;
};
