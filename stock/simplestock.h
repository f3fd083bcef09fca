#pragma once
#include "stock/storehousedocument.h"

// What tells the four simple stock documents apart: a storehouse, lines of drug, batch, quantity and price,
// and one stock row moved by each line.
struct SimpleStockKind {
    QString code;           // "BSD"
    QString employee;       // "库管员"
    bool leavesStock;       // lines come from the stock at hand, earliest expiry first
    QStringList types = {}; // of a loan to or from a partner, by LX; without them the goods themselves move

    bool isLoan() const { return !types.isEmpty(); }
};
extern const SimpleStockKind lossKind, overageKind, otherInKind, otherOutKind;

class SimpleStockDocument : public StorehouseDocument {
public:
    explicit SimpleStockDocument(const SimpleStockKind& kind);

    const SimpleStockKind& is;

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;

    // One line for each batch of the storehouse that has expired.
    void addExpiredBatches(Asker& asker);

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void fillNewLine(const Row& line) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    DrugSearch drugSearch() const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    void enterScannedQuantity(const Row& line, const QString& text, Asker& asker) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QString summaryDetail(const RowView& firstLine) const override;
    void renewLines() override;
    bool meansBatch(const RowView& line) const override;
    QList<StockMove> stockMoves(const RowView& line) const override;
    void book(const Booking& booking) override;

private:
    void placeDrug(const RowView& drug, DrugEntry entry, const LineBatches::Choice& choice, Asker& asker);
    Entry enterReason(const QString& text, Asker& asker) const;
    Entry enterQuantity(const Row& line, const QString& text);
    bool lends() const;
    LineBatches::Choice batchesAtHand() const;
    void followPlace();
    bool costsAsProposed(const RowView& line) const;
    bool guessesCost() const override;

    // New lines and documents begin with what the user chose last.
    QString lastReason_;
    QString loanType_ = "0";
};
