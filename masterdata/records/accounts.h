#pragma once
#include "masterdata/records/codetables.h"

#include <QStringList>

#include <optional>

class QWidget;

// An account as documents and vouchers take it.
struct Account {
    QStringList path; // its code behind those of the accounts above it
    QString fullName;
    QString auxiliary; // also kept by "DW" partner, "BM" department or "YG" employee

    QString code() const { return path.isEmpty() ? QString() : path.last(); }
};
std::optional<Account> accountByPath(const QString& id);
std::optional<Account> accountByCode(const QString& code);
QString auxiliaryTable(const QString& kind); // where its items are kept

// The chart of accounts below one place of it: five classes, and three levels of accounts in each.
class AccountRows : public CodeRows {
public:
    AccountRows();

    QList<CodeNode> children(const CodeNode& parent) const override;
    void changed(const Row& row, const QString& field) override;

    // Adds an account for each supplier, customer, department or employee that has none here.
    enum class Source { Suppliers, Customers, Departments, Employees };
    void extract(Source source);

protected:
    void checkPlace() const override;
    using CodeRows::fillNew;
    void fillNew(const Row& row, const CodeNode& place) const override;
    CodeNode placeBelow(const RowView& row) const override;
    QString useOf(const RowView& row) const override;
    QString removalRefusal(const RowView& row) const override;
    QString fault(const RowView& row) const override;
    void complete(const Row& row) override;
    void store(Transaction& transaction) override;

private:
    QString itemOf(const RowView& row) const;
};
