#pragma once
#include "core/data/dataset.h"

// What the user sets for amounts on document lines.
struct LineRules {
    int quantityDecimals = 2;
    int priceDecimals = 2;
    int amountDecimals = 2;            // of sales; purchases have two
    QString purchasePriceField = "DJ"; // the price that users enter: YJ, DJ, YJ_HS or DJ_HS
    QString salesPriceField = "DJ";

    bool tracksTaxedPrice() const { return salesPriceField.endsWith("_HS"); } // as it stands on the tags
    bool tracksTaxedCost() const { return purchasePriceField.endsWith("_HS"); }
};
LineRules lineRules();             // as the account set has them now
LineRules lineRules(double price); // for one that wasn't typed: that of a gram has more decimals

// Each of these takes the field that has changed and brings the rest of the line in line with it. They answer
// "" or the refusal to show for a value that got too large; that value is then 0.
//
// Beside field names, purchases know "SL_DH", an order's quantity, and sales "SL_XD".
[[nodiscard]] QString CalcPurchaseLineAmounts(const QString& changed, const Row& line,
                                              const LineRules& rules);
[[nodiscard]] QString CalcSalesLineAmounts(const QString& changed, const Row& line, const LineRules& rules,
                                           double doses = 1);

// Prices a line anew: "JJ" and "SJ" from the price that purchases and sales track, "ZK" and "ZK_XS" from list
// price and discount.
[[nodiscard]] QString CalcLineFromTrackedPrice(const QString& kind, const Row& line, const LineRules& rules);

// Keep quantity, whole packages and loose units together.
void CalcLinePackages(const QString& changed, const Row& line);
void CalcSalesLinePackages(const QString& changed, const Row& line, const LineRules& rules, double doses = 1);

// Production date and expiry follow from each other by the shelf life. A date that the user clears stays
// empty.
void CompleteExpiryDates(const Row& line, const QString& changed);
inline constexpr int guessedShelfLife = 730; // days, of a drug that nobody knows better yet

QStringList PriceNameList(bool withCost);
QString PriceColumn(const QString& name, const QString& fallback = {});
QStringList InvoiceKindList(); // by index, as documents store it
