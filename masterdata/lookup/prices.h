#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

// The prices of the newest receipt from the document's supplier that has the line's drug, audited or not:
// they are copied into the line. Answers the price that purchases track; 0 when there was none, and the line
// stays. A receipt that is stored itself says its number.
double LastPurchasePrice(const RowView& document, const Row& line, const QString& itself = {});
// The same for the newest sale to the document's customer.
double LastSalePrice(const RowView& document, const Row& line, const QString& itself = {});

double taxRateOf(const RowView& drug); // its own, else the usual one
// Of a drug that was bought, purchases are offered the tracked price. It follows a purchase price that is
// typed into the record, which has no tax in it.
void followPurchasePrice(const Row& drug);
void followTaxRate(const Row& drug); // what was last paid for it stays the same

// Prices by their column (LSJ, HYJ, P1 …); 0 when there is none.
double GetDrugPrice(const QString& column, const QString& drug);
// What a drug costs of which no batch says so: its purchase price or, while nobody has bought any, what the
// stock has cost that was there from the start.
double GetDrugCost(const QString& drug);
double GetDeptDrugPrice(const QString& department, const QString& drug, const QString& column);
// The department's own, else the drug's.
double GetSellingPrice(const QString& department, const QString& drug, const QString& column);

// Which promotions (Z) a department sells by: those for all, its own and those of its sections.
Condition promotionsFor(const QString& department);

// What a department sells a drug at on a day, for whatever kind of customer; read with one question.
class SellingPrices {
public:
    SellingPrices(const QString& department, const QString& drug, const QDate& day);

    struct Price {
        double amount = 0;
        bool isPromotion = false;
    };
    // That of the newest audited promotion which runs for all departments, this one or one below it; else the
    // department's own, or the drug's. A drug without a price of the kind has its retail price.
    Price of(const QString& column) const;
    bool allows(const QString& flag) const; // "DZ_FLAG" discounts, "JF_FLAG" points

private:
    Dataset found_;
};

// The code of a new member's: the one with the least advantage.
QString DefaultMemberLevel();
