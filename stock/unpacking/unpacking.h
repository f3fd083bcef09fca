#pragma once
#include "stock/storehousedocument.h"

// Packages of one batch, in the header, become the loose drugs of their definition, which share their cost.
class Unpacking : public StorehouseDocument {
public:
    // For a sale in some department, the packages come from any of its storehouses.
    explicit Unpacking(const QString& sellingDepartment = {});

    bool isQuick() const { return !selling_.isEmpty(); }
    QString searchedStorehouse() const { return isQuick() ? QString() : storehouse(); }
    bool enterPackage(const QString& text, DrugSearch::By by, Asker& asker);
    bool enterPackageBatch(const QString& batch, const QString& storehouse); // an empty one is any
    void generateLines();                                                    // as the package is defined now

    // What the sale has filled in costs nobody anything.
    bool hasUnsavedChanges() const override { return !isQuick() && StorehouseDocument::hasUnsavedChanges(); }
    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void requireHeaderForDrugs() const override;
    bool ask(Posting posting, Asker& asker) override;

protected:
    void fillNewHeader(const Row& header) override;
    void renewLines() override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    DrugSearch drugSearch() const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    void checkHeader() override;
    QString summaryDetail(const RowView&) const override { return head().text("YPMC"); }
    QList<StockMove> headerMoves() const override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void openPackages(const RowView& drug, double quantity);
    void takePackages(const RowView& stock);
    void takeDates(const Row& line) const;
    void shareCost();
    void balanceOn(const Row& line);

    const QString selling_;
};

// The rows of YP_SPLIT for one package drug.
void enterLooseDrug(Dataset& definition, const Row& row, const QString& package, const RowView& drug);
void saveDefinition(Dataset& definition, const QString& package); // with empty shares filled in
