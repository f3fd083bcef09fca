#pragma once
#include "core/data/database.h"
#include "documents/goods/stockposting.h"

class Asker;

extern const QStringList sellingPrices; // columns of BM_YP and YP_Price

// By option, the audit of a receipt makes selling prices of the purchase price: of a drug's markup the price.
extern const QList<std::pair<QString, QString>> markups;
bool isMarkedUp(const RowView& drug, const QString& price);

// Which price a department takes: its own row holds only those that differ from the drug's, the others are 0.
double priceInForce(const RowView& own, const RowView& drug, const QString& price);
// The line takes the prices in force in a department, or without one the drug's, each twice: lines hold it
// beside the one that they were entered over, as LSJ and LSJ_OLD.
void takeSellingPrices(const Row& line, const RowView& drug, const QString& department);
// Others are in force for these lines, from the first on: those that the user hasn't changed follow, and so
// does the purchase price where lines show it.
void followSellingPrices(Dataset& lines, const QString& department, int first = 0);

// A selling price that a line has changed.
struct PriceChange {
    int line; // its position
    QString drug, price;
    double before, after;
};
QList<PriceChange> changedPrices(const RowView& line, int position = 0);
QList<PriceChange> changedPrices(const Dataset& lines);

// The names of drugs that are sold at another price until a promotion ends: it holds all of a drug's prices,
// also those that it hasn't lowered.
QStringList heldByPromotions(const QString& department, const QList<PriceChange>& changes);
// Departments, each with the drug that it has a price of its own for: a change of the drug's leaves that
// alone.
QList<std::pair<QString, QString>> keptByDepartments(const QList<PriceChange>& changes);
void tellKeptPrices(const QList<PriceChange>& changes, Asker& asker);

// The lines that a question is about, by the names of their drugs, which two strengths may share.
struct Concerned {
    QStringList names = {};
    int first = -1;

    void add(const RowView& line, int position);
};

// Asks whether drugs of these names may have such prices; "" when there are none.
QString priceQuestion(const QStringList& drugs, const QString& prices);
// The same for drugs that lose their retail price, as by a markup on a purchase price that they don't have.
QString lostPriceQuestion(const QStringList& drugs);
// And for those that no till would sell any more, with the line of the first one.
StockQuestion tooLowQuestion(const QList<PriceChange>& changes);

// Writes them into the drugs' records, or as those of one department. Refused where the price in force isn't
// the one that the line has seen; the refusal ends with what the user can do. Of several lines for one drug
// the first counts.
void changeSellingPrices(Transaction& transaction, const QString& department,
                         const QList<PriceChange>& changes, const QString& advice = "请重新录入该行！");
