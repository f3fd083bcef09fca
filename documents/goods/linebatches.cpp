/*
 * Decides which batches serve a document's lines. The PHLY field of a line holds how its batch was
 * chosen and what was booked. of() subtracts what the other lines take from the stock and filters
 * the rest; spread() divides a quantity over such batches, on further lines where needed. shares_
 * remembers by row id which line these came from, and isStill() passes over those that were
 * changed since. keepShare() writes this into PHLY, and read() restores it from there.
 */
#include "documents/goods/linebatches.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/goods/goodsdocument.h"

namespace {

// Behind "2" may follow how much was booked: "2:5", and behind all, in sales, the line whose quantity was
// spread to this one: "/1". In receipts "/9" says that another one has taught the drug's price since.
const char source[] = "PHLY", chosen[] = "1", booked[] = "2", placed[] = "3", outpriced[] = "/9";

void setSource(const Row& line, const QString& value) {
    if (line.has(source))
        line.set(source, value);
}

// Cuts off what follows the slash: "2:5/1" gives "2:5".
QString sourceOf(const RowView& line) {
    return line.has(source) ? line.text(source).section('/', 0, 0) : QString();
}

} // namespace

void keepBatch(const Row& line) {
    setSource(line, chosen);
}

void keepPlace(const Row& line) {
    setSource(line, placed);
}

bool followsPlace(const RowView& line) {
    return sourceOf(line) == placed;
}

void proposeBatch(const Row& line) {
    setSource(line, {});
}

// True for a booked or place-bound line as well; followsPlace() tells the latter apart, for which
// another batch of the storehouse will do.
bool keepsBatch(const RowView& line) {
    return !sourceOf(line).isEmpty();
}

void markBooked(const Row& line, bool leaves) {
    if (!line.has(source))
        return;
    // The share mark behind survives: "1/3" with quantity 5 becomes "2:5/3" where goods leave,
    // otherwise "2/3".
    const QString share = line.text(source).mid(sourceOf(line).size());
    line.set(source, (leaves ? booked + (':' + ShortestNumber(line.number("SL"))) : booked) + share);
}

void markOutpriced(const Row& line, bool is) {
    setSource(line, sourceOf(line) + (is ? outpriced : ""));
}

bool isOutpriced(const RowView& line) {
    return line.text(source).endsWith(outpriced);
}

bool wasBooked(const RowView& line) {
    const QString mark = sourceOf(line);
    const double quantity = mark.section(':', 1).toDouble();
    // With "2:5", quantities up to 5 count as booked and 6 doesn't. A plain "2" covers any
    // quantity, and a negative booked one counts as zero.
    return mark.contains(':') ? snapped(line.number("SL") - std::max(0.0, quantity)) <= 0 : mark == booked;
}

LineBatches::LineBatches(GoodsDocument& document) : document_(document), lines_(document.lines) {}

Dataset LineBatches::of(const RowView& line, const Choice& choice) const {
    const QString drug = line.text("YPBM");
    const bool isPlaced = followsPlace(line);
    const Dataset all = availableBatches(*FormDM->MainConnection, document_.stockDepartment(),
                                         isPlaced ? line.text("CKBM") : choice.storehouse, drug);
    // The rows in all stay as read, for the fallback at the end. Of 10 available, other lines with
    // 4 and 3 leave 3 here.
    Dataset left = all;
    for (int i = 0; i < lines_.count(); ++i) {
        const RowView other = lines_.at(i);
        if (other == line || other.text("YPBM") != drug)
            continue;
        if (const RowView stock = batchOfLine(left, other))
            Row(&left, stock.id()).set("KYSL", stock.number("KYSL") - other.number("SL"));
    }
    for (int i = 0; i < left.count() && choice.ownOnly; ++i)
        left.at(i).set("KYSL", available(left.at(i), true));
    // A batch that the line keeps outweighs the one in choice, unless the line is only bound to
    // its storehouse.
    const QString batch = keepsBatch(line) && !isPlaced ? line.text("SCPH") : choice.batch;
    const auto isWanted = [batch](const RowView& row) {
        return batch.isEmpty() || row.text("SCPH").compare(batch, Qt::CaseInsensitive) == 0;
    };
    left.setFilter([isWanted, choice](const RowView& row) {
        return isWanted(row) && row.number("KYSL") > 0 &&
               !(choice.saleable && (row.integer("ZT") == 1 || isExpired(row)));
    });
    if (!left.isEmpty() || choice.mayLack)
        return left;
    // Nothing serves, so the rows come back with their full quantities, filtered by batch alone;
    // expired, stopped and used-up ones may be among them.
    left = all;
    left.setFilter(isWanted);
    return left;
}

Dataset LineBatches::offered(const Row& line, const Choice& choice, Asker& asker) const {
    Dataset batches = of(line, choice);
    if ((offerBatches(batches, asker) || !choice.batch.isEmpty()) && !batches.isEmpty())
        keepBatch(line);
    return batches;
}

Dataset LineBatches::stockOf(const RowView& line, const QString& batch) const {
    return FormDM->MainConnection->select(
        "select * from KC_KCDTB where BMBM = ? and YPBM = ? and SCPH = ? and CKBM <> '' "
        "order by case when KYSL > 0 then 0 else 1 end, CKBM limit 1",
        {document_.stockDepartment(), line.text("YPBM"), batch}, "KC_KCDTB");
}

void LineBatches::spread(const Row& line, double quantity, const Dataset& batches, const TakeShare& take,
                         bool isTyped) {
    QList<BatchShare> shares = allocateBatches(batches, quantity, FormDM->QtyDecimals);
    // What a chosen batch lacks is taken from no other one: the posting refuses it.
    const bool isBound = keepsBatch(line) || line.text("CB") != "A";
    // A last share without a batch is what the stock lacks. Of 10 with rows of 6 and 1, the shares
    // 6, 1 and 3 become 6 and 4.
    if (isBound && shares.size() > 1 && !shares.last().batch) {
        const double missing = shares.takeLast().quantity;
        shares.last().quantity += missing;
    }
    // Must be read before the line's own record goes: if the line was itself spread from another,
    // the new lines are recorded for that one.
    const int typed = lines_.at(whereTyped(line)).id();
    shares_.removeIf([&](const Share& share) { return share.line == line.id(); });
    for (qsizetype i = 0; i < shares.size(); ++i) {
        const Row target = i == 0 ? line : document_.appendCopy(line);
        if (i > 0 && keepsBatch(line))
            followsPlace(line) ? keepPlace(target) : keepBatch(target); // it was never booked
        take(target, shares[i]);
        // The quantity is read after take(), for isStill() later compares the line with it.
        if (target.id() != typed && (isTyped || document_.goods.anyBatch))
            shares_ << Share{typed, target.id(), target.number(document_.goods.quantity)};
    }
    lines_.setCurrent(line);
}

void LineBatches::read() {
    shares_.clear();
    for (int i = 0; i < lines_.count(); ++i) {
        const RowView line = lines_.at(i);
        // The mark "2:5/1" makes this a share of the line whose XH is 1. Without a slash toInt()
        // gives 0, and no line is looked for.
        const int typed = line.has(source) ? line.text(source).section('/', 1).toInt() : 0;
        if (const RowView of = typed > 0 ? lines_.find({{"XH", typed}}) : Row(); of && !(of == line))
            shares_ << Share{of.id(), line.id(), line.number(document_.goods.quantity)};
    }
}

void LineBatches::keepShare(const RowView& line) const {
    if (!document_.goods.anyBatch)
        return;
    // The number is written as it stands now, so XH must be final when this is called.
    const RowView typed = lines_.at(whereTyped(line));
    const bool isShare = !(typed == line);
    setSource(Row(&lines_, line.id()), sourceOf(line) + (isShare ? "/" + typed.text("XH") : ""));
}

void LineBatches::partKept() {
    const auto isKept = [this](int id) {
        const RowView line(&lines_, id);
        return keepsBatch(line) && !followsPlace(line);
    };
    shares_.removeIf([&](const Share& share) { return isKept(share.of) || isKept(share.line); });
}

// Whoever gives such a line another quantity or drug, gives it away or scans its packs has made it his own.
bool LineBatches::isStill(const Share& share) const {
    // A line that was removed has no position; the fields are compared only after this is ruled
    // out.
    const RowView line(&lines_, share.of), other(&lines_, share.line);
    if (lines_.positionOf(line) < 0 || lines_.positionOf(other) < 0 ||
        other.number(document_.goods.quantity) != share.quantity)
        return false;
    const auto isSame = [&](const char* field) { return other.value(field) == line.value(field); };
    return isSame("YPBM") && isSame("ZP") && (other.isEmpty("UID") || isSame("UID"));
}

int LineBatches::whereTyped(const RowView& line) const {
    for (const Share& share : shares_)
        if (share.line == line.id() && isStill(share))
            return lines_.positionOf(RowView(&lines_, share.of));
    return lines_.positionOf(line);
}

QList<Row> LineBatches::sharesOf(const RowView& line) const {
    QList<Row> found;
    for (const Share& share : shares_)
        if (share.of == line.id() && isStill(share))
            found << Row(&lines_, share.line);
    return found;
}

double LineBatches::typedQuantity(const RowView& line) const {
    double quantity = line.number(document_.goods.quantity);
    for (const Row& share : sharesOf(line))
        quantity += share.number(document_.goods.quantity);
    return quantity;
}

void LineBatches::takeBackShares(const Row& line) {
    // What was booked of several batches is spread anew, for one of them hasn't all of it.
    const auto isOther = [&](const Row& share) { return share.text("SCPH") != line.text("SCPH"); };
    // Has to come before the removal, as it compares the batches of the shares. Lines that
    // isStill() no longer accepts stay in the document and only lose their record.
    if (wasBooked(line) && std::ranges::any_of(sharesOf(line), isOther))
        proposeBatch(line);
    for (const Row& share : sharesOf(line))
        lines_.remove(share);
    shares_.removeIf([&](const Share& share) { return share.of == line.id(); });
    lines_.setCurrent(line);
}

bool LineBatches::enterQuantity(const Row& line, double quantity, const Choice& choice,
                                const TakeShare& take) {
    // Copied before anything changes, so that a failure in spread() restores lines and shares
    // together; the ids in one belong to the other.
    const Dataset agreed = lines_;
    const QList<Share> shared = shares_;
    takeBackShares(line);
    // Even where false is returned, the earlier shares are already gone, and the new quantity
    // hasn't been set.
    if (line.text("CB") == "N" || quantity <= 0)
        return false;
    const Dataset batches = of(line, choice);
    const RowView own = batchOfLine(batches, line);
    // Without batches, only a line of a drug with CB "A" that keeps none goes on to spread(). With
    // some, a line whose own row has 6 goes on for 10, but not for 5.
    if (batches.isEmpty() ? keepsBatch(line) || line.text("CB") != "A"
                          : own && own.number("KYSL") >= quantity)
        return false;
    shares_.removeIf([&](const Share& share) { return share.line == line.id(); }); // nor is it one itself
    try {
        spread(line, quantity, batches, take, true);
    } catch (const Failure&) { // an amount may be out of range
        lines_ = agreed;
        shares_ = shared;
        throw;
    }
    return true;
}
