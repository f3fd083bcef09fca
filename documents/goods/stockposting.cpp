#include "documents/goods/stockposting.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

namespace {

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
    return QString::number(value, 'g', 15);
}

// A stop holds for a batch in the whole department, so also for rows that are made later.
class StoppedBatches {
public:
    StoppedBatches(Database& database, const QList<StockMove>& moves) : database_(database), moves_(moves) {}
    bool has(const StockMove& move) {
        if (!stopped_)
            read();
        return stopped_->contains(keyText({move.department, move.drug, move.batch}));
    }

private:
    // By drug: a department has a hundred thousand rows.
    void read() {
        stopped_.emplace();
        QVariantList drugs;
        for (const StockMove& move : moves_)
            drugs << move.drug;
        for (const QVariantList& group : inGroups(drugs)) {
            const Dataset rows = database_.select(
                "select BMBM, YPBM, SCPH from KC_KCDTB where ZT = 1 and YPBM in " + marksFor(group.size()),
                group);
            for (int i = 0; i < rows.count(); ++i)
                *stopped_ << keyText(
                    {rows.at(i).value("BMBM"), rows.at(i).value("YPBM"), rows.at(i).value("SCPH")});
        }
    }

    Database& database_;
    const QList<StockMove>& moves_;
    std::optional<QSet<QString>> stopped_;
};

void begin(const Row& row, const StockMove& move, StoppedBatches& stopped) {
    if (stopped.has(move))
        row.set("ZT", 1);
    row.set("CKMC", move.storehouseName);
    for (const auto& [field, value] : move.initial)
        row.set(field, value);
}

// Finds the row of each move without a search through all rows for every line.
class StockRows {
public:
    StockRows(Dataset& rows, StoppedBatches& stopped) : rows_(rows), stopped_(stopped) {
        for (int i = 0; i < rows.count(); ++i)
            byKey_.insert(keyText(keyOf(rows.at(i))), rows.at(i));
    }
    Row of(const StockMove& move) {
        Row& row = byKey_[keyText(keyOf(move))];
        if (!row) {
            row = rows_.append();
            row.set("BMBM", move.department);
            row.set("CKBM", move.storehouse);
            row.set("YPBM", move.drug);
            row.set("SCPH", move.batch);
            begin(row, move, stopped_);
        }
        return row;
    }

private:
    Dataset& rows_;
    StoppedBatches& stopped_;
    QHash<QString, Row> byKey_;
};

} // namespace

StockMove StockMove::unguarded() const {
    StockMove move = *this;
    move.guarded = move.refusesStopped = false;
    move.loss = Loss::Allowed;
    move.lowestPrice = move.price;
    move.warnDays = 0;
    return move;
}

StockMove StockMove::reversed() const {
    StockMove move = unguarded();
    move.guarded = guarded; // what came in may have been sold since
    for (double* amount :
         {&move.onHand, &move.available, &move.value, &move.lent, &move.borrowed, &move.reserved})
        *amount = -*amount;
    return move;
}

void PostBatchStockLine(const Row& stock, const StockMove& move, const QString& action) {
    for (const auto& [field, value] : move.copied)
        stock.set(field, value);
    if (move.refusesStopped && stock.integer("ZT") == 1)
        throw LineRefusal("当前行的药品已经停售！", move.line);
    if (move.price < move.lowestPrice)
        throw LineRefusal("当前行药品的售价低于最低售价(" + shortest(move.lowestPrice) + ")！", move.line);
    if (move.loss == StockMove::Loss::Refused && move.price < stock.number("CBJJ"))
        throw LineRefusal("当前行药品的售价低于成本均价！", move.line);

    const double before = stock.number("KYSL");
    stock.set("KCSL", stock.number("KCSL") + move.onHand);
    stock.set("KYSL", before + move.available);
    stock.set("KCJE", stock.number("KCJE") + move.value);
    stock.set("JCSL", stock.number("JCSL") + move.lent);
    stock.set("JRSL", stock.number("JRSL") + move.borrowed);
    if (move.reserved != 0)
        stock.set("YDSL", stock.number("YDSL") + move.reserved);
    // Goods that are only lent or borrowed say nothing about cost.
    if ((move.onHand != 0 || move.value != 0) && stock.number("KCSL") > 0) {
        const double cost = RoundDecimals(FormDM->PriceDecimals, stock.number("KCJE") / stock.number("KCSL"));
        if (const QString refusal = rangeRefusal("成本均价", cost); !refusal.isEmpty())
            throw LineRefusal(refusal, move.line);
        stock.set("CBJJ", cost);
    }
    if (move.guarded && !FormDM->AllowNegativeStock && stock.number("KYSL") < 0)
        throw LineRefusal(action + move.refusal + shortest(before) + ")将为负数！", move.line);
}

QList<StockQuestion> planStock(Database& database, const QList<StockMove>& moves, const QString& action) {
    Dataset rows = keyedRows(database, "KC_KCDTB", keysOf(moves));
    StoppedBatches stopped(database, moves);
    StockRows stock(rows, stopped);
    QList<StockQuestion> questions;
    for (const StockMove& move : moves) {
        const Row row = stock.of(move);
        const double cost = row.number("CBJJ");
        PostBatchStockLine(row, move, action);
        const QDate expiry = row.date("YXQZ");
        if (move.warnDays > 0 && row.integer("YXQX") > 0 && expiry.isValid() &&
            move.documentDate > expiry.addDays(-move.warnDays)) {
            const qint64 ahead = move.documentDate.daysTo(expiry);
            const bool dayHasBegun = ahead > 0 && move.documentTime > QTime(0, 0);
            const qint64 days = std::abs(ahead) - dayHasBegun + 1;
            questions << StockQuestion{
                "当前行的药品" + QString::number(days) + "天后即将过期！" + move.question, move.line};
        }
        if (move.loss == StockMove::Loss::Asked && move.price < cost)
            questions << StockQuestion{"当前行药品的售价低于成本均价" + move.question, move.line};
    }
    return questions;
}

void postStock(const Booking& booking, const QList<StockMove>& moves, const QString& action) {
    QHash<QString, const StockMove*> first;
    for (const StockMove& move : moves)
        if (const StockMove*& known = first[keyText(keyOf(move))]; !known)
            known = &move;
    StoppedBatches stopped(booking.database(), moves);
    Dataset rows = lockedRows(booking.transaction, "KC_KCDTB", keysOf(moves), [&](const Row& row) {
        begin(row, *first.value(keyText(keyOf(row))), stopped);
    });
    StockRows stock(rows, stopped);
    for (const StockMove& move : moves)
        PostBatchStockLine(stock.of(move), booking.isReceived ? move.unguarded() : move, action);
    rows.apply(booking.transaction);
}
