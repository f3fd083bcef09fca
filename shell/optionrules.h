#pragma once
#include <QDate>
#include <QString>

class Database;

// What an option can't become because of what the account set holds: "" or the refusal to show.
QString priceDecimalsRefusal(int decimals);
QString quantityDecimalsRefusal(int decimals);
// The books may be kept for this month once those before it are closed.
QString currentMonthRefusal(const QDate& first);

// "" or what to ask before amounts of sales get so few decimals.
QString amountDecimalsQuestion(int decimals);
// The same before tax is added to prices that had it, or the reverse: what a customer would pay.
QString sellingPriceQuestion(const QString& trackedPrice, double usualTaxRate);

// How the price that was last paid for a drug is kept: in which field, and with which rate if the drug has
// none.
struct PaidPrice {
    QString field;
    double usualTaxRate;
};
// Drugs are offered at what was last paid for them, however that is kept from now on.
void convertPurchasePrices(Database& database, const PaidPrice& from, const PaidPrice& to);
