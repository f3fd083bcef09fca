/*
 * Applies the moves of a document to the stock rows, each found by department, storehouse, drug
 * and batch. planStock goes through them beforehand on rows in memory that are never written, and
 * collects the questions for the user; postStock repeats the same steps on the rows that it writes
 * in the transaction. Both use moveRow for the details, checks, quantities and average cost, and a
 * refusal is thrown with its line. Moves are taken in order, since each one sees the stock as
 * those before it have left it.
 */
#include "documents/goods/stockposting.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/batches.h"
#include "documents/goods/salestops.h"
#include "documents/lockedrows.h"

namespace {

// Both versions of keyOf must give these parts in the same order, because the text made of one is
// looked up among those made of the other.
QVariantList keyOf(const StockMove& move) {
    return {move.department, move.storehouse, move.drug, move.batch};
}
QVariantList keyOf(const RowView& row) {
    return {row.value("BMBM"), row.value("CKBM"), row.value("YPBM"), row.value("SCPH")};
}
QList<QVariantList> keysOf(const QList<StockMove>& moves) {
    QList<QVariantList> keys;
    for (const StockMove& move : moves)
        keys << keyOf(move);
    return keys;
}

QString shortest(double value) {
    // Fifteen digits hide the noise of binary fractions: 0.1 + 0.2 shows as 0.3.
    return QString::number(value, 'g', 15);
}

void begin(const Row& row, const StockMove& move, SaleStops& stops) {
    // Only for a row that is new: with none left in the department, the notices decide whether the
    // sale is still stopped.
    if (stops.has(move.department, move.drug, move.batch))
        row.set("ZT", 1);
    row.set("CKMC", move.storehouseName);
}

// Of goods that come back, when nothing else is left of their delivery.
void rememberSupplier(Database& database, const Row& row) {
    // The latest approved receipt of this drug and batch. Without one the supplier stays empty.
    const Dataset received = database.select(
        "select Z.DWBM, W.MC as DWMC from RKD_MX M join RKD_ZB Z on Z.ID = M.ID join BM_WLDW W on W.BM = "
        "Z.DWBM "
        "where M.YPBM = ? and M.SCPH = ? and Z.SH = 'T' order by Z.RQ desc, Z.ID desc limit 1",
        {row.value("YPBM"), row.value("SCPH")}, "RKD_ZB");
    if (!received.isEmpty())
        row.copyFrom(received.at(0), {"DWBM", "DWMC"});
}

// Finds the row of each move without a search through all rows for every line.
class StockRows {
public:
    StockRows(Dataset& rows, SaleStops& stops) : rows_(rows), stops_(stops) {
        for (int i = 0; i < rows.count(); ++i)
            byKey_.insert(keyText(keyOf(rows.at(i))), rows.at(i));
    }
    bool has(const QString& key) const { return byKey_.contains(key); }
    Row of(const StockMove& move, const QString& key) {
        // Adds an empty entry if there is none, which the next lines fill. Several lines for one
        // new batch thus share a single row.
        Row& row = byKey_[key];
        if (!row) {
            row = rows_.append();
            row.set("BMBM", move.department);
            row.set("CKBM", move.storehouse);
            row.set("YPBM", move.drug);
            row.set("SCPH", move.batch);
            begin(row, move, stops_);
        }
        return row;
    }

private:
    // Both are only referred to and must outlive this object.
    Dataset& rows_;
    SaleStops& stops_;
    QHash<QString, Row> byKey_;
};

QList<QVariantList> batchesOf(const QList<StockMove>& moves) {
    QList<QVariantList> batches;
    for (const StockMove& move : moves)
        batches << QVariantList{move.drug, move.batch};
    return batches;
}

QDate told(const StockMove& move, const QString& date) {
    for (const auto& [field, value] : move.details)
        if (field == date)
            return value.toDate();
    // A null date means that the move doesn't mention it.
    return {};
}

// A batch ends as somebody has read on its goods, else as the earliest delivery of those on the shelf says.
// What comes onto an empty one begins anew, for its batch may have the code of an old one. But what was there
// before was read, and what was made on the same day ends no later.
bool beginsAnew(const RowView& stock, const StockMove& move) {
    // Goods on the shelf never begin anew; an empty shelf without XQGZ always does. What follows
    // is about an empty shelf with XQGZ.
    if (onShelf(stock) > 0 || stock.isEmpty("XQGZ"))
        return onShelf(stock) <= 0;
    const QDate made = told(move, "SCRQ");
    const bool isMoreOfIt = made.isValid() && made == stock.date("SCRQ");
    // With the same SCRQ, XQGZ at 30 June and a move that tells 31 December, the batch goes on as
    // the old one. If the move tells 31 March, it begins anew.
    return !move.isCorrected && !(isMoreOfIt && stock.date("XQGZ") < told(move, "YXQZ"));
}

// What a move says against that. Without a batch, the newest date is the best guess.
QDate contradictedExpiry(const RowView& stock, const StockMove& move) {
    const QDate expiry = told(move, "YXQZ"), known = stock.date("YXQZ");
    // Needs a valid date on both sides; a date that only fills a gap contradicts nothing.
    const bool differs = move.tellsDates() && !move.batch.isEmpty() && !beginsAnew(stock, move) &&
                         known.isValid() && expiry.isValid() && expiry != known;
    return differs ? expiry : QDate();
}

void takeDetails(const Row& stock, const StockMove& move) {
    // Must be found before XQGZ is cleared and the dates are set below, since it depends on both.
    const QDate expiry = contradictedExpiry(stock, move);
    // Without XQGZ the earlier date wins: against May in stock, a told August is dropped, while a
    // told March may replace it. With XQGZ the stock's date stays in either case.
    const bool keepsDates = expiry.isValid() && (!stock.isEmpty("XQGZ") || expiry > stock.date("YXQZ"));
    if (move.tellsDates() && (move.batch.isEmpty() || beginsAnew(stock, move)))
        stock.set("XQGZ", {});
    for (const auto& [field, value] : move.details) {
        const bool isDate = field == "SCRQ" || field == "YXQX" || field == "YXQZ";
        // A delivery replaces what the row has. Details that were read do so only on an empty
        // shelf, or for dates that contradict the stock's. Other moves just fill gaps.
        const bool replaces =
            move.isDelivery || (move.isRead && (onShelf(stock) <= 0 || (isDate && expiry.isValid())));
        // What a move leaves blank never erases what the stock knows.
        if (value.isNull() || (value.typeId() == QMetaType::QString && value.toString().isEmpty()))
            continue;
        if (stock.isEmpty(field) || (replaces && !(isDate && keepsDates)))
            stock.set(field, value);
    }
    if (!move.shelf.isEmpty() && stock.isEmpty("HWBH"))
        stock.set("HWBH", move.shelf);
}

double asPrice(double cost) {
    return RoundDecimals(FormDM->PriceDecimals, cost);
}

// What leaves takes a rounded cost along, and the rest of the batch bears the cents: those are no loss.
bool isLoss(const RowView& stock, const StockMove& move) {
    // Counts the whole batch before the move, or what leaves if that is more. At two decimals a
    // cost of 3.3333 allows a price of 3.33; at 3.32 a rest of 2 lacks under 0.03 and passes,
    // while a rest of 10 lacks 0.13 and is a loss.
    const double cost = stock.number("CBJJ"), rest = std::max(stock.number("KCSL"), -move.onHand);
    return move.price < asPrice(cost) && snapped((cost - move.price) * rest) > 0.05;
}

void requireNoLoss(const RowView& stock, const StockMove& move) {
    if (move.price < move.lowestPrice)
        throw LineRefusal("当前行药品的售价低于最低售价(" + shortest(move.lowestPrice) + ")！", move.line,
                          Amends::Price);
    // Losses that are merely asked about are left to planStock.
    if (move.loss == StockMove::Loss::Refused && isLoss(stock, move))
        throw LineRefusal("当前行药品的售价低于成本均价！", move.line, Amends::Price);
}

// A loan may be given back from another batch, for the first one may be sold. `rows` aren't written yet.
void requireLoans(Database& database, const Dataset& rows, const QList<StockMove>& moves) {
    for (const StockMove& move : moves)
        for (const auto& [part, field, word] :
             {std::tuple(&StockMove::lent, "JCSL", "借出"), {&StockMove::borrowed, "JRSL", "借入"}}) {
            // Only giving back can exceed a loan; a new loan has a positive amount.
            if (move.*part >= 0 || !move.guarded)
                continue;
            // The sum covers all batches and storehouses of the department as the database has
            // them.
            double open =
                database
                    .value(QString("select sum(%1) from KC_KCDTB where BMBM = ? and YPBM = ?").arg(field),
                           {move.department, move.drug})
                    .toDouble();
            // Adds what the rows in memory change: a new row counts in full, another by its
            // difference from the stored value. With 8 open and 10 given back this ends at -2.
            for (int i = 0; i < rows.count(); ++i)
                if (const RowView row = rows.at(i);
                    row.text("BMBM") == move.department && row.text("YPBM") == move.drug)
                    open += row.number(field) - (row.isNew() ? 0 : row.stored(field).toDouble());
            if (snapped(open) >= 0)
                continue;
            // The message tells the net amount given back and what was open before it, here 10 and
            // -2 + 10 = 8.
            double returned = 0; // on all lines
            for (const StockMove& other : moves)
                if (other.department == move.department && other.drug == move.drug)
                    returned -= other.*part;
            throw LineRefusal(QString("当前行药品的归还数量(%1)大于未归还的%2数量(%3)！")
                                  .arg(shortest(snapped(returned)), word, shortest(snapped(open + returned))),
                              move.line, Amends::Quantity);
        }
}

QStringList keyTextsOf(const QList<StockMove>& moves) {
    QStringList keys;
    for (const StockMove& move : moves)
        keys << keyText(keyOf(move));
    return keys;
}

// What the moves after each one still bring to its stock row: a correction takes goods back and in again.
QList<double> arrivalsAfter(const QList<StockMove>& moves, const QStringList& keys) {
    QList<double> after(moves.size());
    QHash<QString, double> arriving;
    // Runs backwards, so that each move gets the sum of those behind it but not its own amount,
    // which its row already contains by the time of the check.
    for (qsizetype i = moves.size() - 1; i >= 0; --i) {
        double& quantity = arriving[keys[i]];
        after[i] = quantity;
        // Later departures aren't deducted, as each is checked in its own turn.
        quantity += std::max(0.0, moves[i].available);
    }
    return after;
}

void moveRow(const Row& stock, const StockMove& move, double arriving, const QString& action) {
    // Comes first, so that the check of the expiry sees the date that will be stored.
    takeDetails(stock, move);
    if (move.refusesStopped && stock.integer("ZT") == 1)
        throw LineRefusal("当前行的药品已经停售！", move.line);
    // A null usableOn is earlier than any valid date and so refuses nothing.
    if (const QDate expiry = stock.date("YXQZ"); expiry.isValid() && expiry < move.usableOn)
        throw LineRefusal("当前行的药品已过期！", move.line);
    // Must precede the change of quantities, because a loss is measured on the stock before the
    // move.
    requireNoLoss(stock, move);
    const double before = available(stock, move.ownOnly);
    for (const auto& [field, amount] : {std::pair("KCSL", move.onHand),
                                        {"KYSL", move.available},
                                        {"KCJE", move.value},
                                        {"JCSL", move.lent},
                                        {"JRSL", move.borrowed},
                                        {"YDSL", move.reserved}})
        if (amount != 0)
            stock.set(field, stock.number(field) + amount);
    // Goods that are only lent or borrowed say nothing about cost.
    if ((move.onHand != 0 || move.value != 0) && stock.number("KCSL") > 0) {
        // Ten boxes worth 50 and five more worth 40 make 90 / 15 = 6. With nothing on hand the
        // last cost stays, which also avoids a division by zero.
        const double cost = averageCost(stock.number("KCJE"), stock.number("KCSL"));
        if (const QString refusal = rangeRefusal("成本均价", asPrice(cost)); !refusal.isEmpty())
            throw LineRefusal(refusal, move.line);
        stock.set("CBJJ", cost);
    }
    const double left = available(stock, move.ownOnly);
    // Refuses only moves that make it less, so goods can still come into a row that is below zero.
    // With 2 available, taking 5 passes if a later line brings 3.
    if (move.guarded && !FormDM->AllowNegativeStock && snapped(left + arriving) < 0 && left < before)
        throw LineRefusal(action + move.refusal + shortest(before) + ")将为负数！", move.line,
                          Amends::Quantity);
}

// A stop follows the goods into all storehouses of the department that gets them.
QList<QVariantList> followingStops(const QList<StockMove>& moves, SaleStops& stops) {
    QList<QVariantList> batches;
    for (const StockMove& move : moves)
        if (!move.origin.isEmpty() && stops.follows(move.origin, move.department, move.drug, move.batch))
            batches << QVariantList{move.department, move.drug, move.batch};
    return batches;
}

} // namespace

double averageCost(double value, double quantity) {
    // Callers make sure that the quantity isn't 0.
    return RoundDecimals(4, value / quantity);
}

StockMove StockMove::unguarded() const {
    StockMove move = *this;
    move.guarded = move.refusesStopped = move.ownOnly = false;
    move.usableOn = {};
    move.loss = Loss::Allowed;
    // A price is never below itself, so this turns the check of the lowest price off.
    move.lowestPrice = move.price;
    move.warnDays = 0;
    move.isCorrected = false;
    return move;
}

StockMove StockMove::reversed() const {
    StockMove move = unguarded();
    move.guarded = guarded; // what came in may have been sold since
    // Taking goods back must not replace the details in stock, put them on a shelf or bring a stop
    // along.
    move.isDelivery = move.isRead = false;
    move.shelf.clear();
    move.origin.clear();
    for (double* amount :
         {&move.onHand, &move.available, &move.value, &move.lent, &move.borrowed, &move.reserved})
        *amount = -*amount;
    return move;
}

QList<StockQuestion> planStock(Database& database, const QList<StockMove>& moves, const QString& action,
                               const QDateTime& moment,
                               const std::function<void(const StockMove&, const RowView&)>& leaving) {
    const QDate day = moment.date();
    const bool dayHasBegun = moment.time() > QTime(0, 0);
    Dataset rows = keyedRows(database, "KC_KCDTB", keysOf(moves));
    SaleStops stops(database, batchesOf(moves));
    StockRows stock(rows, stops);
    // Questions are collected over all lines, whereas a refusal ends the plan at once.
    QList<StockQuestion> questions;
    QSet<QString> asked;
    const QStringList keys = keyTextsOf(moves);
    const QList<double> arriving = arrivalsAfter(moves, keys);
    for (qsizetype i = 0; i < moves.size(); ++i) {
        const StockMove& move = moves[i];
        const QString& batch = keys[i]; // may have a line for each piece
        const auto ask = [&](const QString& text, Amends by = Amends::Unknown) {
            // The same text is asked once for each stock row, at the first line that raises it.
            if (!asked.contains(batch + text))
                questions << StockQuestion{text, move.line, by};
            asked << batch + text;
        };
        const Row row = stock.of(move, batch);
        const double worth = row.number("KCJE");
        // Taken before moveRow changes the quantity and the cost, like the worth above.
        const bool isAskedLoss = move.loss == StockMove::Loss::Asked && isLoss(row, move);
        // Asked before moveRow, which settles the dates and so removes the contradiction.
        if (const QDate other = contradictedExpiry(row, move); other.isValid())
            ask(QString("当前行药品的批号[%1]%2，其有效期至%3，而本单为%4！将以%5的日期为准，您确信吗？")
                    .arg(move.batch, row.isEmpty("XQGZ") ? "已有库存" : "已核对过",
                         row.date("YXQZ").toString(Qt::ISODate), other.toString(Qt::ISODate),
                         row.isEmpty("XQGZ") ? "较早" : "核对过"));
        moveRow(row, move, arriving[i], action);
        // Gets the row as it is after the move.
        if (leaving && move.available < 0)
            leaving(move, row);
        const QDate expiry = row.date("YXQZ");
        // Goods without a date get -1 and raise no question, like those already past theirs.
        const qint64 ahead = expiry.isValid() ? day.daysTo(expiry) : -1;
        if (ahead >= 0 && ahead < move.warnDays) {
            // The day of expiry still counts. Five days ahead gives 6 at midnight, but 5 once the
            // day has begun; on the last day itself it is 1.
            const qint64 days = ahead - (ahead > 0 && dayHasBegun) + 1;
            ask("当前行的药品" + QString::number(days) + "天后即将过期！" + move.question);
        }
        if (isAskedLoss)
            ask("当前行药品的售价低于成本均价" + move.question, Amends::Price);
        // Costs are rounded, so some cents may be missing in the end.
        if (worth >= 0 && row.number("KCSL") > 0 &&
            row.number("KCJE") < -0.01 * std::max(1.0, std::abs(move.onHand)))
            ask("当前行的金额超过该批次药品的库存金额" +
                (maySee(row.column("KCJE")) ? "(" + shortest(worth) + ")" : QString()) +
                "，您确信要继续吗？");
    }
    // Only after all moves, because loans are weighed over all lines and batches of a drug.
    requireLoans(database, rows, moves);
    return questions;
}

void postStock(const Booking& booking, const QList<StockMove>& moves, const QString& action) {
    const QStringList keys = keyTextsOf(moves);
    QHash<QString, const StockMove*> first;
    // Runs backwards, so that the earliest move for a row remains and tells how the row is made.
    for (qsizetype i = moves.size() - 1; i >= 0; --i)
        first[keys[i]] = &moves[i];
    SaleStops stops(booking.database(), batchesOf(moves));
    const QList<QVariantList> stopped = followingStops(moves, stops); // while nobody waits yet
    const QList<double> arriving = arrivalsAfter(moves, keys);
    const auto create = [&](const Row& row) {
        const StockMove& move = *first.value(keyText(keyOf(row)));
        begin(row, move, stops);
        // A delivery isn't looked up; goods that come in otherwise take the supplier from an
        // earlier receipt.
        if (!move.isDelivery && move.onHand > 0)
            rememberSupplier(booking.database(), row);
    };
    changeRows(booking.transaction, "KC_KCDTB", keysOf(moves), create, [&](Dataset& rows, bool areAll) {
        StockRows stock(rows, stops);
        for (qsizetype i = 0; i < moves.size(); ++i)
            if (areAll || stock.has(keys[i]))
                moveRow(stock.of(moves[i], keys[i]), booking.isReceived ? moves[i].unguarded() : moves[i],
                        arriving[i], action);
        // What is already received is booked without these checks, as with unguarded() above.
        if (!booking.isReceived)
            requireLoans(booking.database(), rows, moves);
    });
    // Comes after the rows are written, so that the new ones are marked as well.
    for (const QVariantList& batch : stopped)
        booking.database().execute("update KC_KCDTB set ZT = 1 where BMBM = ? and YPBM = ? and SCPH = ?",
                                   batch);
}
