#pragma once
#include "core/data/dataset.h"

#include <QDialog>

struct VoucherRule;
class DateBox;
class QLabel;

// Turns audited documents into vouchers, and takes the last ones back.
class TFormZW_MakeJzpz : public QDialog {
public:
    explicit TFormZW_MakeJzpz(QWidget* parent = nullptr);

protected:
    void reject() override; // not in the middle of a run

private:
    QLayout* makeCommands();
    QLayout* makeDates();
    QWidget* makeKinds();
    void setAllChosen(bool chosen);
    void showLastDay();
    bool mayWithdraw(const QDate& day);
    bool isInPeriod(const DateBox* box, const QString& caption);
    void make();
    void withdraw();
    void forChosenKinds(const QString& doing, const QString& failed,
                        const std::function<void(const VoucherRule&, const QString& title)>& work);

    Dataset kinds_;
    DateBox* day_;
    DateBox* lastDay_;
    QLabel* state_;
};
