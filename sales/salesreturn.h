#pragma once
#include "documents/openquantities.h"
#include "sales/salesdocument.h"

// What the schemes of a sale took off its total belongs to their drugs, the rest to all of them.
Originals::PartOfLine writtenDownOn(const RowView& sale, const Dataset& lines, double later);

// Drugs that a customer brings back. They go on the shelf again at what they cost, and he gets his money or
// is owed it.
class SalesReturn : public SalesDocument {
public:
    SalesReturn() : SalesDocument("XTD", "YS") { remember(sales_, writeDownTyped_); }

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void chooseBatch(const Row& line, const QString& batch, const QString& storehouse) override;
    void checkBeforePayment() const override;
    void book(const Booking& booking) override;

    void recalculateTotals() override;
    void removeLine(const Row& line) override;

    // Brings back all that is left of a sale.
    void copySale(const QString& number);
    double unpaid() const; // of the copied sales: nobody gets money back that he hasn't paid
    double insured = 0;    // what the medical insurance takes back of the copied sale
    void proposeRefund();  // of the rest, in the ways in which the copied sales were paid
    void checkSettlement() override;
    bool authorize(Asker& asker) override;
    bool needsCard() const override { return head().isEmpty("SHR") && SalesDocument::needsCard(); }
    bool ask(Posting posting, Asker& asker) override;
    bool acceptOwed(Asker& asker) const; // what the customer hasn't got back yet
    bool askAboutStock(Asker& asker) override;

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void posted(Posting posting) override;
    void takePaymentTerm(const RowView& customer) override;
    void renewLines() override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    Entry enterBatch(const Row& line, const QString& batch) override;
    bool mayRemove(const RowView& line) const override { // often not all of a sale comes back
        return !line.isEmpty("LYID") || SalesDocument::mayRemove(line);
    }
    bool isPricedByPromotion(const RowView& line) const override {
        return line.flag("ZP") && !line.isEmpty("LYID");
    }
    void openAmountChanged() override;
    double points(double paidWithoutPoints) const override;

    void checkUnaudit(Database& database, const RowView& storedHeader) const override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    bool bringBackPiece(const RowView& drug);
    Row repeatedLine(const RowView& drug, DrugEntry entry);
    Row lineOfPack(const QString& code);
    void takeBatch(const Row& line, const RowView& stock);
    void copyLine(const RowView& sold, bool sameDepartment);
    void takeMethodOf(const RowView& sale);
    void readSales();
    void keepWriteDown(bool isTyped);
    Dataset refundAsPaid() const; // each way with its share of what comes back
    void completeMoneyOff();
    void bringBackWith(const RowView& line);
    void keepAll(const Row& line);
    void leaveOutKept();
    void takeShares();
    void requirePaid() const;
    double unpaidOf(int sale) const;
    void keepShares();
    Dataset stillPaid() const;
    void payBack(Dataset& ways, const RowView& payment, double share) const;
    double pointsWorth(double amount) const;
    double pointsBack() const;
    double owedInKind() const;

    Originals sales_{"XSD", writtenDownOn};
    bool writeDownTyped_ = false;
};
