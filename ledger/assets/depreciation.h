#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"

// The depreciation of one month: a row for each asset. All rows are audited and booked together.
class Depreciation {
public:
    explicit Depreciation(const QDate& dayOfMonth);

    Dataset stored() const;

    enum Step { Generate, RemoveAll, RemoveRow, Audit, Unaudit, Book };
    // A Failure when the month isn't in the state for it. Each step asks again in its transaction.
    void require(Step step) const;

    void generate() const;
    // What isn't audited yet follows the cards: it may have been generated before the last month was audited.
    void renew() const;
    // Assets that the month doesn't depreciate: entered after its rows, without any work, or retired since.
    QStringList leftOut() const;
    bool isMissingInBooks() const;
    void removeAll() const;
    void removeRow(const QString& asset) const;
    void audit() const { post(Audit); }
    void unaudit() const { post(Unaudit); }
    // An unaudited voucher, whose number it answers and stamps on the rows.
    QString makeVoucher() const;
    static void discardUnlessAudited(const QString& voucher);
    static bool waitsForAudit(const QString& voucher);

    static void enterWork(const Row& row, const QVariant& work);
    void saveWork(Dataset& rows) const;

private:
    Dataset cards(const Condition& which) const;
    Dataset depreciatedCards() const { return cards({"InState = '在册'", {}}); }
    void perform(Step step, const std::function<void(Transaction&)>& work) const;
    void post(Step step) const;

    QDate first_;
    QString period_;
};
