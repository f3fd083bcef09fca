#pragma once
#include "documents/booking.h"

// What one line of a document does to one batch in one storehouse. The amounts are added; those of an audit
// come back negated when it is undone.
struct StockMove {
    QString department, storehouse, storehouseName, drug, batch;
    int line = -1;        // of the document: its user is taken there when something is wrong with it
    double onHand = 0;    // KCSL
    double available = 0; // KYSL
    double value = 0;     // KCJE
    double lent = 0;      // JCSL
    double borrowed = 0;  // JRSL
    double reserved = 0;  // YDSL

    // Dates, supplier and shelf of the goods. The row takes what it lacks; only a delivery replaces what it
    // has, and what was read on goods that are found or borrowed, what a row without goods says. Of two
    // expiry dates the earlier one stays, but one that was read while counting outlasts all that documents
    // say.
    QList<std::pair<QString, QVariant>> details;
    bool isDelivery = false, isRead = false;
    bool isCorrected = false; // its document was audited before
    bool tellsDates() const { return isDelivery || isRead; }
    QString shelf; // of goods that have none yet
    // The department that the goods come from, whose stops follow them; "%" when nobody knows.
    QString origin;

    // Before the available quantity in the refusal.
    QString refusal = "后，当前行药品的可用库存数量(";
    bool guarded = true;         // no negative available stock, unless the account set allows it
    bool refusesStopped = false; // a batch whose sale is stopped
    QDate usableOn;              // refuses a batch that had expired by this day
    bool ownOnly = false;        // what is borrowed doesn't count as available

    // Sales neither fall below the drug's lowest price nor, unnoticed, below what the batch cost.
    enum class Loss { Allowed, Asked, Refused };
    Loss loss = Loss::Allowed;
    double price = 0, lowestPrice = 0;

    // Asks before goods leave that expire within so many days of the document's date.
    int warnDays = 0;
    QString question; // "，您确信要调拨吗？" ends what is asked

    StockMove reversed() const;
    StockMove unguarded() const; // the same amounts, whatever the row says
};

// With more decimals than prices have: a gram of a herb may cost a fraction of a cent.
double averageCost(double value, double quantity);

struct StockQuestion {
    QString text;
    int line;
    Amends by = Amends::Unknown; // when it is declined
};

// The first step of a posting: goes through all moves without storing or locking anything. What would be
// refused is a LineRefusal now; the answer is what the user must be asked first. A refusal of too much begins
// with the action, "审核通过" or "取消审核". The moment is the document's. `leaving` learns of which stock
// row each line takes its goods.
QList<StockQuestion>
planStock(Database& database, const QList<StockMove>& moves, const QString& action, const QDateTime& moment,
          const std::function<void(const StockMove& move, const RowView& stock)>& leaving = {});
// The last step: moves all rows, in this order, in the transaction.
void postStock(const Booking& booking, const QList<StockMove>& moves, const QString& action);
