#pragma once
#include "core/data/database.h"

// The payroll of one month. It is audited, accrued and paid, and goes back in that order.
class PayrollMonth {
public:
    explicit PayrollMonth(const QDate& dayOfMonth) { open(dayOfMonth); }

    Dataset items;  // in their order
    Dataset header; // has a row before the month is stored, too
    Dataset lines;

    enum State { Open, Audited, Accrued, Paid };
    void open(const QDate& dayOfMonth);
    QDate month() const { return first_; }
    State state() const;
    QStringList amountFields() const; // items and totals
    QStringList leavers() const;      // who is in the sheet, but no longer employed

    // --- these wait for save()
    Row appendLine();
    void enterCode(const Row& line, const QString& code);
    void extractEmployees();
    // What somebody has already stays; answers whose wages do.
    QStringList paste(const QDate& fromMonth);
    void clearAmounts();
    void compute(bool withTax);

    void save();
    void audit();
    void unaudit();
    void accrue();
    void pay(const QString& account);
    void removeAccrual() { removeVoucher(Accrued, "JT"); }
    void removePayment() { removeVoucher(Paid, "ZF"); }
    QString paidFrom() const; // the account's code
    static void removeUnauditedMonths();

private:
    Dataset storedHeader() const;
    double sumOf(const RowView& line, bool deductions) const;
    bool hasAmounts(const RowView& line) const;
    void step(State from, const std::function<void(Transaction&, const Row& header)>& work);
    void removeVoucher(State from, const QString& flag);

    Dataset read_; // the lines as they were stored when they were read
    QDate first_;
};
