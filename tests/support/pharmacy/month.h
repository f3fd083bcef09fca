#pragma once
#include "tests/support/pharmacy/business.h"

// September 2026 in the account set that is open: all business in an order that the seed decides, with
// audits, unaudits and refusals in between.
//     SimulatedMonth::prepare();
//     SimulatedMonth month(7);
//     while (!month.isOver())
//         month.workDay();
//     month.close();
class SimulatedMonth {
public:
    static QDate first() { return {2026, 9, 1}; }
    static QDate last() { return {2026, 9, 30}; }
    // Makes an empty account set the pharmacy as it is before the month. All that are prepared are alike.
    static void prepare();

    explicit SimulatedMonth(quint32 seed);

    // Else a day that is over stays as it is, as in a store that has sent it; only its transfers still
    // arrive.
    bool undoesEarlierDays = false;

    bool isOver() const { return day_ > last(); }
    QDate workDay(); // answers which it was
    void workAllDays();
    // Makes the vouchers of all documents up to a day, or of those of the chosen kinds.
    static void book(
        const QDate& day, const std::function<bool()>& isChosen = [] { return true; });
    static void withdrawAll();
    // Makes the last vouchers and carries the profit forward.
    static void close();

    QStringList refusals; // "<day> <business>: <text>"
    int undone() const { return hands_.undone; }
    const Hands& hands() const { return hands_; }

private:
    void work(const Business& business, const QTime& time);

    Hands hands_;
    QList<const Business*> ahead_;
    QDate day_ = first();
};
