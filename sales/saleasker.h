#pragma once
#include "sales/buyeridentity.h"
#include "sales/overdue.h"

// Asks the user of a window that sells.
class SaleWindowAsker : public WindowAsker {
public:
    using WindowAsker::WindowAsker;
    std::optional<Buyer> identifyBuyer(const QString& customer, const QString& drug,
                                       const QString& limit) override {
        return AskBuyer(owner_, customer, drug, limit);
    }
    bool acceptOverdue(const CodeName& customer) override { return AcceptOverdue(owner_, customer); }
};
