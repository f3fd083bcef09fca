#pragma once
#include "documents/document.h"
#include "masterdata/records/accounts.h"

// A summary may be typed by its code or initials.
std::optional<QVariant> enterSummary(const QString& text, Asker& asker);
// The account of this code, else one that the user picks.
std::optional<Account> enterAccount(const QString& code, Asker& asker);

// A voucher while an accountant works on it.
class Voucher : public Document {
public:
    explicit Voucher(const QString& wordMissing = {}); // a refusal in the place of the usual one

    void cellChanged(const Row& line, const QString& field) override;
    void fieldChanged(const QString& field) override;
    // With the partner, department or employee that the account is also kept by.
    void takeAccount(const Row& line, const Account& account, Asker& asker);

    void setSummary(const QString& summary) { summary_ = summary; } // of new lines
    void replaceLines(const Dataset& lines, Asker& asker);          // by those of a template
    // Writes what is missing on one side into the first line without an amount, or into a new one.
    void balance();
    void book(const Booking& booking) override;

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void fillNewLine(const Row& line) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void completeHeader() override;
    void checkUnaudit(Database& database, const RowView& storedHeader) const override;
    void beforeRemoval(Database& database) const override;

private:
    double difference() const { return snapped(lines.sum("JFJE") - lines.sum("DFJE")); }

    const QString wordMissing_;
    QString summary_;
    QDate date_; // vouchers are entered from a pile of papers of one day
};
