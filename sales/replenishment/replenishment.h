#pragma once
#include "core/rules/periods.h"
#include "documents/goods/goodsdocument.h"

// What a department has to restock. It moves nothing: purchase orders and transfers copy its lines.
class Replenishment : public GoodsDocument {
public:
    Replenishment();

    // Makes a new one that of an audited sales order: each drug with what the stock lacks for it.
    void takeShortfall(const DepartmentDocument& order);
    void addProposed(const Dataset& drugs); // as proposeReplenishment() answers; what is listed is completed
    void cellChanged(const Row& line, const QString& field) override;

protected:
    void fillNewHeader(const Row&) override { handleMyself(); }
    void fillNewLine(const Row& line) override { line.set("SL", QVariant()); } // until there is a drug
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;

private:
    void fill(const Row& line, const RowView& drug, const QVariant& quantity, double price);
};

// The drugs that sold in the period and have fallen below their minimum, with MINSL, MAXSL, KCSL and BHSL,
// which fills them up. Department and category may be "%".
Dataset proposeReplenishment(const QString& department, const QString& category, const Period& period);
