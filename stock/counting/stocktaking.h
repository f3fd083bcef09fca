#pragma once
#include "stock/storehousedocument.h"

// Counted against book quantities, batch by batch. Its audit books the differences of the selected lines.
class Stocktaking : public StorehouseDocument {
public:
    Stocktaking();

    // What staff answer for; stock and books move by cost.
    QString priceColumn() const override { return priceColumn_; }
    bool checksBook = true; // refuses the audit when a batch has moved since its line was filled

    struct Scope {
        QString category = "%", shelf = {};
        bool withEmpty = false; // also batches with nothing or less
    };
    void generateFromBook(const Scope& scope);
    bool generateFromSheet(); // false when the saved count sheet agrees with the book
    // What an audited count was made from is left out, unless it was counted again with the same result.
    bool hasUsedCounts() const;
    void countUsedAgain(bool again) { countsUsed_ = again; }
    void selectAll(bool selected);
    void countNothing();

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void recalculateTotals() override;
    void check(SaveMode mode) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void opened() override;
    void fillNewHeader(const Row& header) override;
    void fillNewLine(const Row& line) override { line.set("XH", ++lastKey_); }
    void departmentChanged() override;
    DrugSearch drugSearch() const override { return drugsAtHand(DrugSearch::Counted); }
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    bool isEmptyLine(const RowView& line, SaveMode mode) const override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void completeHeader() override;
    void checkBeforeVoucher(const RowView& storedHeader) const override;
    void storeMore(Transaction& transaction) override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void followStorehouse();
    Dataset stockOf(const QString& drug) const;
    Dataset countSheet(Database& database) const; // what was counted of each drug
    void takeBook(const Row& line, const RowView& drug, const RowView& stock);
    void addCounted(const RowView& drug, double counted, const QList<RowView>& batches);
    void correctBatches(const Booking& booking); // by what was typed about them
    void checkBook(Database& database, bool isBooked) const;
    QStringList countedSince(
        Database& database) const; // drugs whose count on the sheet has changed since they became lines
    void markRows(Transaction& transaction, const QStringList& except = {});
    void markSheet(Transaction& transaction, bool isUsed); // where this was counted on the sheet
    bool acceptsArriving(Asker& asker) const;
    QStringList otherExpiries() const;
    bool acceptsLaterCounts(Asker& asker) const;

    QString priceColumn_, countedStorehouse_;
    QHash<QString, double>
        sheetDrugs_; // what the count sheet had of them when it became lines, in this window
    bool countsUsed_ = false;
    int lastKey_ = 0;
};

QWidget* stocktakingForm(QWidget* parent); // TFormKC_PDD
