#pragma once
#include <QDate>
#include <QWidget>

#include <functional>

class QLineEdit;
class QSpinBox;

// A typed year; a Failure unless it has four digits.
int readYear(const QString& text);

// "年度：[2026] 月份：[12]", at first those of the business date. Months are given by their first day.
class MonthBar : public QWidget {
public:
    MonthBar();

    QDate month() const { return month_; }
    // What is typed counts now. False when it was refused: the boxes then show the month as it was.
    bool finishEntry();

    std::function<bool(const QDate& month)> goTo; // false: the user stays

private:
    void showMonth();

    QDate month_;
    QLineEdit* year_;
    QSpinBox* number_;
    bool busy_ = false;
};
