#pragma once
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "sales/buyeridentity.h"
#include "sales/overdue.h"
#include "sales/salesdocument.h"

// At the counter, where customers look on, only some do.
inline bool seesStock(const SalesDocument& sale) {
    return !sale.options.atCounter || hasOtherRight("POS_SEE_KCSL");
}

// What only sales ask. An Asker that is none of these knows no password and no buyer.
class SaleAsker {
public:
    virtual ~SaleAsker() = default;
    static SaleAsker& of(Asker& asker) {
        static SaleAsker other;
        auto* seller = dynamic_cast<SaleAsker*>(&asker);
        return seller ? *seller : other;
    }

    virtual std::optional<QString> enterCardPassword() { return {}; }
    // `limit` is how much of the drug one person may buy: "2盒".
    virtual std::optional<Buyer> identifyBuyer(const QString& /*customer*/, const QString& /*drug*/,
                                               const QString& /*limit*/) {
        return {};
    }
    // Shows what a customer should have paid by now, if there is anything. False stops the sale.
    virtual bool acceptOverdue(const CodeName& /*customer*/) { return true; }
};

// Asks the user of a window that sells.
class SaleWindowAsker : public WindowAsker, public SaleAsker {
public:
    SaleWindowAsker(QWidget* owner, const SalesDocument& sale) : WindowAsker(owner), sale_(sale) {}
    RowView pickDrug(const Dataset& found) override {
        const bool showsStock = found.has("SL") && seesStock(sale_);
        return PickDrugFromResults(owner_, found,
                                   QStringList{sale_.priceColumn()} + QStringList(showsStock, "SL"));
    }
    RowView pickBatch(const Dataset& found) override {
        return PickBatchFromResults(owner_, found, seesStock(sale_));
    }
    std::optional<QString> enterCardPassword() override {
        const NormalCursor arrow;
        return InputValue(owner_, "密码验证", "请输入会员卡密码：", {}, InputMode::Masked);
    }
    std::optional<Buyer> identifyBuyer(const QString& customer, const QString& drug,
                                       const QString& limit) override {
        return AskBuyer(owner_, customer, drug, limit);
    }
    bool acceptOverdue(const CodeName& customer) override { return AcceptOverdue(owner_, customer); }

private:
    const SalesDocument& sale_;
};
