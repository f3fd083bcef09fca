#pragma once
#include "core/rules/rights.h"
#include "sales/buyeridentity.h"
#include "sales/overdue.h"
#include "sales/salesdocument.h"

// At the counter, where customers look on, only some do.
inline bool seesStock(const SalesDocument& sale) {
    return !sale.options.atCounter || hasOtherRight("POS_SEE_KCSL");
}

// Asks the user of a window that sells.
class SaleWindowAsker : public WindowAsker {
public:
    SaleWindowAsker(QWidget* owner, const SalesDocument& sale) : WindowAsker(owner), sale_(sale) {}
    RowView pickDrug(const Dataset& found) override {
        const bool showsStock = found.has("SL") && seesStock(sale_);
        return PickDrugFromResults(owner_, found, QStringList{sale_.priceColumn()} + QStringList(showsStock, "SL"));
    }
    std::optional<Buyer> identifyBuyer(const QString& customer, const QString& drug,
                                       const QString& limit) override {
        return AskBuyer(owner_, customer, drug, limit);
    }
    bool acceptOverdue(const CodeName& customer) override { return AcceptOverdue(owner_, customer); }

private:
    const SalesDocument& sale_;
};
