#pragma once
#include "core/rules/accountingperiod.h"
#include "masterdata/dialogs.h"
#include "masterdata/records/accounts.h"

#include <QSet>

// The voucher store: what everything that writes vouchers shares. Only audited ones are in the books.

// Writers besides the accountants. Their numbers bear the mark where those of accountants have a 0 or 1.
enum class VoucherWriter { Payroll = 3, Assets = 4, Depreciation = 5, CarryForward = 8, Generator = 9 };

// The numbers that a writer gives out for one day.
class VoucherNumbers {
public:
    VoucherNumbers(VoucherWriter writer, const QDate& date);
    QString next();

private:
    QString prefix_;
    int latest_;
    QSet<int> typed_; // by accountants, who may give their vouchers any number
};

// Vouchers in memory, to be stored in one transaction with what they were made from.
class NewVouchers {
public:
    // An audited one. The origin is a document's code, "JTGZ", "ZFGZ" or "JZ"; "SG" is for accountants.
    Row add(const QString& id, const QDate& date, const QString& word, const QString& origin);
    Row addUnaudited(const QString& id, const QDate& date); // for an accountant to look over
    Row addLine(const QString& summary);                    // to the voucher added last
    void store(Transaction& transaction);

private:
    Dataset headers_ = Dataset::ofTable("JZPZ_ZB");
    Dataset lines_ = Dataset::ofTable("JZPZ_MX");
    int count_ = 0;
};

// One transaction, in turn with all others that change assets or wages, or close the month.
void changeBooks(const std::function<void(Transaction&)>& work);
// Its header, if there is one; nobody audits or deletes it until the transaction ends.
Dataset lockedVoucher(Transaction& transaction, const QString& number);

// With their lines; the condition is one on JZPZ_ZB.
void deleteVouchers(Transaction& transaction, const Condition& which);
// Refuses what would change the income or expenses of a closed month.
void requireOpenMonth(Transaction& transaction, const QDate& day, const Dataset& lines);
void requireBegun(const QDate& month);
// When a voucher is dated that is about a whole month.
QDate closingDay(const QDate& month);
// Their numbers will be given out again, so the records of fixed assets must no longer name them.
void releaseVoucherNumbers(Database& database, const Condition& which);

Account requiredAccountOfCode(const QString& code); // a Failure when the chart has none
// By what the options call the last part of the name, "管理费用 - 管理人员工资". Without one its path is
// empty …
Account accountNamed(const QString& name);
// … or it is a Failure that names it.
Account requiredAccount(const QString& name);
// Posts a line to an account, or to what the account is kept of one partner, department or employee.
void setAccount(const Row& line, const Account& account, const CodeName& item = {});
