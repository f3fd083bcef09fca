#pragma once
#include "sales/salesdocument.h"

// Drugs that a customer brings back. They go on the shelf again at what they cost, and he gets his money or is
// owed it.
class SalesReturn : public SalesDocument {
public:
    SalesReturn() : SalesDocument("XTD") {}

    bool enterDrug(const QString& text, DrugEntry entry, Asker& asker) override;
    bool enterSupervisionCode(const QString& code, DrugEntry entry, Asker& asker) override;
    void chooseBatch(const Row& line, const QString& batch, const QString& storehouse) override;

    // Brings back all that a sale had. Nothing ties the return to it but the insurance, which gives back what
    // it paid for that sale.
    void copySale(const QString& number);
    const QString& copiedSale() const { return copiedSale_; }

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void takePaymentTerm(const RowView& customer) override;
    Entry enterBatch(const Row& line, const QString& batch) override;

    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QString summaryCode() const override { return options.atCounter ? "XTD_POS" : kind.code; }
    QList<StockMove> stockMoves(const RowView& line) const override;
    void postAfterStock(Transaction& transaction, Posting posting) override;

private:
    Row repeatedLine(const QString& drug, DrugEntry entry);
    void takeBatch(const Row& line, const RowView& stock);
    void copyLine(const RowView& sold, bool sameDepartment);

    QString copiedSale_;
};
