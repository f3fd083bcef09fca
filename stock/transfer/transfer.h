#pragma once
#include "stock/storehousedocument.h"

// Goods leave one storehouse at their cost and reach another at the transfer price.
class Transfer : public StorehouseDocument {
public:
    Transfer();
    static inline const QString atCost = "成本价";

    QString level() const { return isOpen() ? head().text("SYJG") : level_; }
    QString priceColumn() const override;
    QString targetDepartment() const; // the one that keeps its stock
    QString state() const;            // "待收货"

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void recalculateTotals() override;
    void requireHeaderForDrugs() const override;

    // One line for each batch of the storehouse; "%" is any category.
    void addCategory(const QString& category, Asker& asker);
    void copyReceipt(const QString& number, Asker& asker);
    // The drugs and quantities of another document ("BHD_MX"), from the batches at hand.
    void copyQuantities(const QString& table, const QString& number, Asker& asker);

    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;
    void takeCopy(Database& database, const DocumentCopy& copy) override;
    bool bookNews(const Booking& booking, const RowView& copy) override;

protected:
    void opened() override;
    void posted(Posting) override { renewReturnCosts(); }
    void departmentChanged() override;
    void fillNewHeader(const Row& header) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    DrugSearch drugSearch() const override { return drugsAtHand(); }
    void describe(const Row& line, const RowView& drug) const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    void takeBatch(const Row& line, const RowView& stock) override;
    void takeCost(const Row& line, double cost) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void checkBeforeVoucher(const RowView& storedHeader) const override;
    void beforeRemoval(Database& database) const override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void aimAt(Database& database, bool booksTarget);
    void targetChanged();
    void compareDepartments();
    void reprice();
    double priceOf(const RowView& line) const;
    // By drug and batch, of what came from there; without a value when nothing was added to its cost.
    using ReturnCosts = QHash<QString, std::optional<double>>;
    static void readCosts(const QVariantList& drugs, const QString& here, const QString& there,
                          ReturnCosts& costs);
    void readReturnCosts(const QVariantList& drugs);
    void priceTakenBack();
    void renewReturnCosts(); // an unaudited transfer may get other prices
    void placeDrug(const RowView& drug, DrugEntry entry, const QString& batch, Asker& asker);
    void takeShare(const Row& line, const BatchShare& share);
    void takeQuantity(const Row& line, double quantity);
    // A priced line for each of the rows whose drug still exists, which `fill` completes.
    void addLines(const Dataset& rows, Asker& asker,
                  const std::function<void(const Row&, const RowView&)>& fill);

    bool staysInDepartment_ = false;
    ReturnCosts returnCosts_; // from the target
    QString level_;           // a new transfer begins with the last one's
    // Of the posting that is under way.
    bool booksTarget_ = false;
    QString target_;
    QHash<QString, QString> shelves_;
};
