/*
 * Keeps count of what was delivered on order lines and of what was returned on the lines of an
 * original document, and works out which part of the original's amounts a return gets.
 * deliverOrdered() locks the order lines, gives copied lines their own order's room first and
 * spreads the rest by drug; undoing goes the opposite way. acceptExcess() and requireReturnable()
 * look ahead without storing. Originals must be filled by read() before its shares are asked for,
 * since these rest on the headers, lines and earlier returns kept there.
 */
#include "documents/openquantities.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/rowsbykey.h"

namespace {

// Lines of the same drug count together, and negative ones reduce the sum. The map is sorted, so
// drugs are gone through in a fixed order.
QMap<QString, double> quantitiesOf(const Dataset& lines) {
    QMap<QString, double> quantities;
    for (int i = 0; i < lines.count(); ++i)
        quantities[lines.at(i).text("YPBM")] += lines.at(i).number("SL");
    return quantities;
}

// The rows write through to `ordered`, which is why it isn't const. Within a drug they keep its
// order.
QHash<QString, QList<Row>> linesByDrug(Dataset& ordered) {
    QHash<QString, QList<Row>> lines;
    for (int i = 0; i < ordered.count(); ++i)
        lines[ordered.at(i).text("YPBM")] << ordered.at(i);
    return lines;
}

// What other documents deliver of the lines that they were copied from.
using Kept = QHash<QString, double>;

// How much of a quantity an ordered line has room for, or can give back.
double roomOf(const Row& line, const Ordered& ordered, bool takesBack, const Kept& kept = {}) {
    // With a quantity of 10, 7 done and 3 of these kept by others, there is room for 3 more, and 4
    // can be taken back. Never negative, even when more than the quantity was delivered.
    const double done = line.number(ordered.done);
    return std::max(0.0, takesBack ? done - kept.value(keyText({line.value("ID"), line.value("XH")}))
                                   : line.number(ordered.quantity) - done);
}

// What is done may go beyond SL, what is open stops at 0: with SL 10 and 8 done, 5 more make 13
// done and 0 open. The open part is measured by SL, whichever field ordered.quantity names.
void move(const Row& line, double quantity, const Ordered& ordered, bool takesBack) {
    const double now = snapped(line.number(ordered.done) + (takesBack ? -quantity : quantity));
    line.set(ordered.done, now);
    line.set(ordered.open, std::max(0.0, snapped(line.number("SL") - now)));
}

// Fills or empties the lines one after the other. The first takes an excess; what can't be taken back is
// answered.
double deliver(const QList<Row>& lines, double quantity, const Ordered& ordered, bool takesBack,
               const Kept& kept = {}) {
    // Two lines that lack 4 and 6 get 4 and 6 of a delivery of 12, then the first one gets the
    // other 2 and the answer is 0. If 12 are to be taken back where only 10 can be, the answer is
    // 2. Without lines the whole quantity is answered.
    for (const Row& line : lines) {
        const double share = snapped(std::min(quantity, roomOf(line, ordered, takesBack, kept)));
        move(line, share, ordered, takesBack);
        quantity = snapped(quantity - share);
    }
    if (takesBack || lines.isEmpty())
        return quantity;
    move(lines[0], quantity, ordered, false);
    return 0;
}

// What one line got beyond its quantity, others of its order don't lack.
void spreadExcess(const QList<Row>& lines, const Ordered& ordered) {
    for (const Row& from : lines)
        for (const Row& to : lines) {
            // Worked out anew for each pair, as earlier moves have changed both lines. With SL 10
            // and 13 done, a line of the same order that lacks 2 takes these, and 11 remain done
            // here.
            const double excess = from.number(ordered.done) - from.number("SL");
            const double share = snapped(std::min(excess, roomOf(to, ordered, false)));
            if (share <= 0 || from.value("ID") != to.value("ID"))
                continue;
            move(from, share, ordered, true);
            move(to, share, ordered, false);
        }
}

// Lines copied from other kinds of documents are passed over. Several lines may name the same
// original; sortedKeys() drops the repetitions.
QList<QVariantList> originalKeys(const QString& original, const Dataset& returned) {
    QList<QVariantList> keys;
    for (int i = 0; i < returned.count(); ++i)
        if (const RowView line = returned.at(i); line.text("LYLX") == original)
            keys << QVariantList{line.value("LYID"), line.value("LYXH")};
    return keys;
}

// What was copied from an order belongs to that one, and first to the same line: another may cost less, or
// nothing. Of an order that hasn't come from its store yet, nothing belongs to others. What lies beside that,
// as another batch, belongs first to a line at its price.
void deliverEach(Dataset& lines, const Dataset& delivered, QMap<QString, double>& quantities,
                 const Ordered& ordered, bool takesBack, const Kept& kept) {
    const QHash<QString, QList<Row>> ofDrugs = linesByDrug(lines);
    // Only tells which orders have lines here at all.
    const QHash<QString, Row> orders = rowsByKey(lines, "ID");
    // Copied lines go first, before the others use up the room on the order lines they came from.
    for (const bool areCopied : {true, false})
        for (int i = 0; i < delivered.count(); ++i) {
            const RowView line = delivered.at(i);
            if ((line.text("LYLX") + "_MX" == ordered.lines) != areCopied)
                continue;
            QList<Row> own = ofDrugs.value(line.text("YPBM"));
            // A copied line stays within its own order. Other goods are taken back from the last
            // line first, the reverse of how they were filled.
            if (areCopied)
                own.removeIf([&](const Row& other) { return other.value("ID") != line.value("LYID"); });
            else if (takesBack)
                std::ranges::reverse(own);
            // The best match moves to the front and the others keep their order. Being first also
            // decides who gets the excess in deliver().
            std::ranges::stable_partition(own, [&](const Row& other) {
                return areCopied ? other.value("XH") == line.value("LYXH")
                                 : other.number("DJ") == line.number("DJ");
            });
            // What of this drug is still to be booked, shared by all its lines. With lines of 8
            // and -3 it starts at 5: the first line gets 5, the second nothing.
            double& left = quantities[line.text("YPBM")];
            const double share = std::max(0.0, std::min(line.number("SL"), left));
            // A copied line whose order has no lines here uses up its share without booking it, or
            // the goods would end up on another order.
            const bool isHere = !areCopied || orders.contains(keyText({line.value("LYID")}));
            // What can't be taken back stays to be booked: with 10 left and a share of 6 of which
            // deliver() answers 2, 6 are left.
            left = snapped(left - share + (isHere ? deliver(own, share, ordered, takesBack, kept) : 0));
        }
}

// What is delivered of each drug beyond what the lines lack.
QStringList excessesOf(Dataset& lines, const Dataset& delivered, const Ordered& ordered, QString& first) {
    QStringList excesses;
    const QHash<QString, QList<Row>> ofDrugs = linesByDrug(lines);
    // Compares sums per drug, not line by line: 12 delivered against lines that lack 4 and 6 are
    // reported as 12 against 10.
    for (const auto [drug, quantity] : quantitiesOf(delivered).asKeyValueRange()) {
        const QList<Row> own = ofDrugs.value(drug);
        double open = 0;
        for (const Row& line : own)
            open += roomOf(line, ordered, false);
        // A drug that isn't on these lines is no excess.
        if (own.isEmpty() || quantity <= snapped(open))
            continue;
        // Kept over several calls, so it names the first drug found in any of them.
        if (first.isEmpty())
            first = drug;
        excesses << "[" + own[0].text("YPMC") + "]的数量(" + ShortestNumber(quantity) + ")大于" +
                        ordered.caption + "(" + ShortestNumber(open) + ")";
    }
    return excesses;
}

// The sign is 1 when goods come back and -1 when that is undone. Unless guarded, nothing is
// refused and lines without an original are skipped.
void moveReturned(Dataset& originals, const Dataset& returned, int sign, bool isGuarded) {
    const QHash<QString, Row> byKey = rowsByKey(originals, {"ID", "XH"});
    for (int i = 0; i < returned.count(); ++i) {
        const RowView line = returned.at(i);
        if (line.text("LYLX") + "_MX" != originals.table())
            continue;
        const Row original = byKey.value(keyText({line.value("LYID"), line.value("LYXH")}));
        if (isGuarded && !(original && original.text("YPBM") == line.text("YPBM"))) // it was corrected since
            throw LineRefusal("[" + line.text("YPMC") + "]在原单据中已有改动，请重新引用该单据！", i);
        if (!original)
            continue;
        // Read anew for each line, since the line before may have taken from the same original. Of
        // 10 sold and 4 returned, a line of 5 leaves 1, so a further line of 2 is refused.
        // Negative quantities aren't checked.
        const double left = leftToReturn(original), quantity = line.number("SL");
        if (isGuarded && quantity > 0 && quantity > left)
            throw LineRefusal("[" + line.text("YPMC") + "]的退货数量(" + ShortestNumber(quantity) +
                                  ")大于可退数量(" + ShortestNumber(left) + ")！",
                              i);
        original.set("YTSL", snapped(original.number("YTSL") + sign * quantity));
    }
}

} // namespace

Dataset originalLines(Database& database, const QString& original, const Dataset& copies) {
    return keyedRows(database, original + "_MX", originalKeys(original, copies));
}

// Replaces the source of each line by the source of the line it was copied from. YSD comes before
// SHD, because a YSD line may itself stem from an SHD and then needs the second step as well.
// Lines whose source isn't found keep it.
Dataset tracedToOrders(Database& database, Dataset delivered) {
    for (const QString& step : {"YSD", "SHD"}) {
        Dataset before = originalLines(database, step, delivered);
        const QHash<QString, Row> copies = rowsByKey(before, {"ID", "XH"});
        for (int i = 0; i < delivered.count() && !before.isEmpty(); ++i) {
            const Row line = delivered.at(i);
            if (line.text("LYLX") == step)
                if (const RowView copied = copies.value(keyText({line.value("LYID"), line.value("LYXH")})))
                    line.copyFrom(copied, {"LYLX", "LYID", "LYXH"});
        }
    }
    return delivered;
}

// What was too much on its line went to others. It comes back from there: what was copied from them stays.
static Kept keptByOthers(Database& database, const Ordered& ordered, const QStringList& orders,
                         const Dataset& takenBack) {
    Kept kept;
    // Adds up per order line, by ID and XH. Lines that don't lead back to this kind of order are
    // left out.
    const auto count = [&](const Dataset& copies, int sign) {
        for (int i = 0; i < copies.count(); ++i)
            if (const RowView line = copies.at(i); line.text("LYLX") + "_MX" == ordered.lines)
                kept[keyText({line.value("LYID"), line.value("LYXH")})] += sign * line.number("SL");
    };
    for (const QString& order : orders) { // the one that is taken back is still among them
        Dataset all = tracedToOrders(
            database,
            earlierDeliveries(database, ordered.lines == salesOrdered.lines ? "XSD" : "RKD", order));
        // A delivery may have been copied from several orders. Without the filter its lines would
        // count once for each of them.
        all.setFilter([&](const RowView& line) { return line.text("LYID") == order; });
        count(all, 1);
    }
    // The document being undone was counted with the rest, so its own quantities come off again.
    count(takenBack, -1);
    return kept;
}

// Each drug is booked in two rounds: deliverEach() follows the source of each line, then the loop
// gives out what is left. The answer holds the order lines as they are now stored.
Dataset deliverOrdered(const Booking& booking, const Ordered& ordered, const QStringList& orders,
                       const Dataset& delivered) {
    Dataset lines = Dataset::ofTable(ordered.lines);
    for (const QString& order : orders) {
        Dataset own = lockedLines(booking.transaction, ordered.lines, order);
        // Lines are filled by ascending XH, on which the reversals for undoing rely.
        own.sort("XH");
        lines.addStored(own);
    }
    QMap<QString, double> quantities = quantitiesOf(delivered);
    const Dataset copies = tracedToOrders(booking.database(), delivered);
    // Only taking back has to spare what others delivered; an audit adds to the lines.
    const Kept kept = booking.isAudit() ? Kept() : keptByOthers(booking.database(), ordered, orders, copies);
    deliverEach(lines, copies, quantities, ordered, !booking.isAudit(), kept);
    const QHash<QString, QList<Row>> ofDrugs = linesByDrug(lines);
    for (const auto& [drug, quantity] : quantities.asKeyValueRange()) {
        QList<Row> own = ofDrugs.value(drug);
        double left = std::max(0.0, quantity);
        // First from the last line on and only what no other delivery needs. What still remains is
        // then taken without regard to the others, and what even that can't place is dropped.
        if (!booking.isAudit()) {
            std::ranges::reverse(own);
            left = deliver(own, left, ordered, true, kept);
        }
        deliver(own, left, ordered, !booking.isAudit());
        // Runs for each delivered drug, even with nothing left, because deliverEach() may have put
        // an excess on a copied line while another line of the order lacks goods.
        spreadExcess(own, ordered);
    }
    lines.apply(booking.transaction);
    return lines;
}

// Follows the links in GG_DJLY from the order through documents in between to those of the given
// kind. "union" drops repetitions, so the search ends even if links form a circle. The answer has
// all lines of these documents, whatever they were copied from, so the caller must filter them.
Dataset earlierDeliveries(Database& database, const QString& kind, const QString& order) {
    // A receipt may name its acceptance instead.
    return database.select(
        QString(
            "with recursive B (DJLX, DJID) as (select DJLX, DJID from GG_DJLY where LYLX = ? and LYID = ? "
            "union select L.DJLX, L.DJID from GG_DJLY L join B on L.LYLX = B.DJLX and L.LYID = B.DJID) "
            "select M.YPBM, M.SL, M.DJ, M.LYLX, M.LYID, M.LYXH from %1_ZB Z join %1_MX M on M.ID = Z.ID "
            "where Z.SH = 'T' and Z.ID in (select DJID from B where DJLX = '%1')")
            .arg(kind),
        {kind == "XSD" ? "XDD" : "DHD", order}, kind + "_MX");
}

bool acceptExcess(Asker& asker, const Ordered& ordered, const QStringList& orders, const Dataset& delivered,
                  QString& declined) {
    if (orders.isEmpty())
        return true;
    // Read without a lock, so the answer is only as good as this moment.
    Dataset lines = linesOfEach(*FormDM->MainConnection, ordered.lines, orders);
    QStringList excesses = excessesOf(lines, delivered, ordered, declined);
    if (excesses.isEmpty() && orders.size() > 1) { // one may get too much while another lacks it
        Dataset copies = tracedToOrders(*FormDM->MainConnection, delivered);
        // Two orders that lack 5 each have room for 8 in total, but if all 8 were copied from the
        // first, it gets 3 too many. Lines that lead back to no order were compared in the total
        // above and don't count here.
        for (const QString& order : orders) {
            lines.setFilter([&](const RowView& line) { return line.text("ID") == order; });
            copies.setFilter([&](const RowView& line) {
                return line.text("LYLX") + "_MX" == ordered.lines && line.text("LYID") == order;
            });
            excesses += excessesOf(lines, copies, ordered, declined);
        }
    }
    // Nobody is asked without an excess. The drug in `declined` is set even if the user agrees, so
    // it means something only when the answer is false.
    return excesses.isEmpty() || asker.confirm(excesses.join("\n") + "，您确信要继续吗？");
}

double leftToReturn(const RowView& original) {
    return snapped(original.number("SL") - original.number("YTSL"));
}

// The same bookkeeping as for an audit, on rows that are never applied: only its refusals matter.
void requireReturnable(Database& database, const QString& original, const Dataset& returned) {
    Dataset originals = originalLines(database, original, returned);
    moveReturned(originals, returned, 1, true);
}

void bookReturned(const Booking& booking, const QString& original, const Dataset& returned) {
    const QList<QVariantList> keys = originalKeys(original, returned);
    if (keys.isEmpty())
        return;
    Dataset originals = lockedRows(booking.transaction, original + "_MX", keys);
    // Guarded only when auditing a document that wasn't received. Otherwise an original line that
    // is gone is passed over instead of stopping the booking.
    moveReturned(originals, returned, booking.sign(), booking.isAudit() && !booking.isReceived);
    originals.apply(booking.transaction);
}

// Books returns that were audited already on the originals with these numbers. The join takes from
// each return only the lines copied from the linked document, so a return of several originals
// doesn't book foreign lines.
void bookEarlierReturns(const Booking& booking, const QString& original, const QVariantList& numbers) {
    const QString lines = returnsOf(original) + "_MX";
    for (const QVariantList& group : inGroups(numbers)) {
        const Dataset returned = booking.database().select(
            QString(
                "select M.* from GG_DJLY L join %1_ZB Z on Z.ID = L.DJID join %1_MX M on M.ID = L.DJID and "
                "M.LYLX = L.LYLX and M.LYID = L.LYID where L.DJLX = '%1' and L.LYLX = ? and Z.SH = 'T' and "
                "L.LYID in %2")
                .arg(returnsOf(original), marksFor(group.size())),
            QVariantList{original} + group, lines);
        bookReturned(booking, original, returned);
    }
}

// A settlement's TJE is split among its lines by what each one settled: with ZJE 90 and TJE 10, a
// line with XJS 50 gets 50 * 10 / 100 = 5. A sum of 0 gives null, which the total skips, and no
// settlement at all gives 0.
double Originals::writtenDownLater(const RowView& header) const {
    const QString settling = kind_ == "XSD" ? "SKD" : "FKD";
    return FormDM->MainConnection
        ->value(QString("select sum(1.0 * M.XJS * Z.TJE / nullif(coalesce(Z.ZJE, 0) + Z.TJE, 0)) "
                        "from %1_MX M join %1_ZB Z on Z.ID = M.ID "
                        "where M.DJLX = ? and M.DJID = ? and Z.SH = 'T'")
                    .arg(settling),
                {kind_, header.value("ID")})
        .toDouble();
}

// A TJE of 10 and 5 more from settlements, of which returns have had 4, leave 11. It never falls
// below 0, even if returns had more than that.
double Originals::leftOfWriteDown(const RowView& header) const {
    const double whole = header.number("TJE") + writtenDownLater(header);
    return whole == 0 ? 0
                      : std::max(0.0, RoundMoney(whole - sumOfReturns(header, "Z.TJE", "L.TJE", "Z.TJE")));
}

double Originals::openOfReturns(const RowView& header, const QString& amount) const {
    return sumOfReturns(header, amount, "L.WJS", "(Z.YJS - coalesce(Z.XJS, 0))");
}

// Each with the share that the return had of this document, or its goods where that wasn't kept.
double Originals::sumOfReturns(const RowView& header, const QString& amount, const QString& own,
                               const QString& all) const {
    // The three texts become part of the SQL, so they must be column expressions of Z and L, never
    // values. An amount of 20 with 3 of 12 as the share gives 5. Where the share is null or its
    // total 0, the goods copied from this document are divided by all goods of the return instead.
    return FormDM->MainConnection
        ->value(QString("select sum(1.0 * (%1) * coalesce(1.0 * %2 / nullif(%3, 0), (select sum(1.0 * M.HJ) "
                        "from %4_MX M where M.ID = Z.ID and M.LYLX = L.LYLX and M.LYID = L.LYID) / "
                        "nullif(Z.ZHJ, 0))) from GG_DJLY L join %4_ZB Z on Z.ID = L.DJID "
                        "where L.DJLX = '%4' and L.LYLX = ? and L.LYID = ? and Z.SH = 'T'")
                    .arg(amount, own, all, returns_),
                {kind_, header.value("ID")})
        .toDouble();
}

// Originals without a row in `sources` are skipped.
void Originals::keepShares(Dataset& sources, const Dataset& returned, double writeDown) const {
    for (int i = 0; i < headers.count(); ++i)
        if (const Row source = sources.find({{"LYLX", kind_}, {"LYID", headers.at(i).value("ID")}}))
            source.set("TJE", writeDownOf(i, returned, writeDown));
}

void Originals::read(const QStringList& numbers) {
    // The same numbers aren't read twice, so returns audited in the meantime show only after other
    // numbers were read.
    if (numbers_ == numbers)
        return;
    Originals found(kind_, writtenDown_); // all of it or, without the server, what was known before
    found.headers = Dataset::ofTable(kind_ + "_ZB");
    found.lines = linesOfEach(*FormDM->MainConnection, kind_ + "_MX", numbers);
    found.copies_ = Dataset::ofTable(returns_ + "_MX");
    for (const QString& number : numbers) {
        found.copies_.addStored(auditedCopies(kind_, number, returns_));
        found.headers.addStored(keyedRows(*FormDM->MainConnection, found.headers.table(), {{number}}));
    }
    // Needs all lines loaded, as the weights may depend on them. Both lists run parallel to the
    // headers and are asked by the same index.
    for (int i = 0; i < found.headers.count(); ++i) {
        found.writeDowns_ << leftOfWriteDown(found.headers.at(i));
        found.shares_ << writtenDown_(found.headers.at(i), found.lines,
                                      writtenDownLater(found.headers.at(i)));
    }
    found.numbers_ = numbers;
    *this = found;
}

RowView Originals::lineOf(const RowView& returned) const {
    return lines.find({{"ID", returned.value("LYID")}, {"XH", returned.value("LYXH")}});
}

// Money off has no quantity: it follows its drug.
std::optional<Originals::Part> Originals::partOf(const RowView& line, const Dataset& returned) const {
    // Such a line is measured by all lines of its drug in the same document, others by their own
    // position.
    const bool isMoneyOff = line.number("SL") == 0;
    const auto isOfLine = [&](const RowView& other, const char* document, const char* position) {
        return other.value(document) == line.value("ID") &&
               (isMoneyOff ? other.text("YPBM") == line.text("YPBM")
                           : other.integer(position) == line.integer("XH"));
    };
    double all = 0;
    Part part;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView other = lines.at(i); isOfLine(other, "ID", "XH")) {
            all += other.number("SL");
            part.before += other.number("YTSL");
        }
    for (int i = 0; i < returned.count(); ++i)
        if (const RowView other = returned.at(i); isOfLine(other, "LYID", "LYXH"))
            part.now += other.number("SL");
    // No quantity to divide by: share() then takes the whole amount. Otherwise, of 10 sold with 4
    // back before and 3 now, the parts are 0.4 and 0.3.
    if (all <= 0)
        return {};
    return Part{part.before / all, part.now / all};
}

// The whole itself, unrounded, as soon as everything is back. Of 10 with two decimals, thirds come
// to 3.33, 6.67 and 10, so the three returns get 3.33, 3.34 and 3.33 and no cent is lost.
static double upTo(double part, double whole, int decimals) {
    return snapped(part) < 1 ? RoundDecimals(decimals, whole * std::max(0.0, part)) : whole;
}

static bool keepsPrice(const RowView& copy, const RowView& line) {
    return copy.number("DJ") == line.number("DJ") && copy.number("DJ_HS") == line.number("DJ_HS") &&
           copy.flag("ZP") == line.flag("ZP");
}

// What this return gets is the rounded amount up to and including it, less what earlier returns
// got. If two of three pieces went back for 3.33 and 3.34 of 10, the last one gets 3.33.
double nextShare(const RowView& line, const char* amount, const Dataset& copies, double before, double now,
                 int decimals) {
    const double whole = line.number(amount), all = line.number("SL");
    double had = 0, cost = 0;
    for (int i = 0; i < copies.count(); ++i) {
        const RowView copy = copies.at(i);
        if (copy.value("LYID") != line.value("ID") || copy.integer("LYXH") != line.integer("XH"))
            continue;
        // `had` grows by this copy while `from` keeps the state before it, so `share` is what
        // rounding alone would have given the copy.
        const double from = std::exchange(had, had + (all != 0 ? copy.number("SL") / all : 0));
        const double share = upTo(had, whole, decimals) - upTo(from, whole, decimals);
        // With two decimals, less than 0.05 apart still passes for rounding.
        const bool isRounded = // else another amount was agreed for it
            all == 0 || std::abs(copy.number(amount) - share) < 5 * std::pow(10, -decimals);
        // An amount agreed otherwise counts as if it had been the regular share. Where 3.33 was
        // due and 2 was paid, 3.33 is counted, so that the next return doesn't get the difference.
        cost += keepsPrice(copy, line) && isRounded ? copy.number(amount) : share;
    }
    // Some may not say what they were copied from.
    const bool areAll = all != 0 ? snapped(had - before) == 0 : cost != 0;
    // If the copies don't add up to what was returned before, their amounts can't be relied on and
    // the rounded part stands in for them.
    const double next =
        snapped(upTo(before + now, whole, decimals) - (areAll ? cost : upTo(before, whole, decimals)));
    return whole < 0 ? std::min(0.0, next) : std::max(0.0, next); // others may have had too much already
}

// Position 0 takes all lines copied from the document, another number only those with that LYXH.
Dataset auditedCopies(const QString& original, const QString& number, const QString& kind, int position) {
    Dataset copies;
    copies.open(*FormDM->MainConnection, kind + "_MX",
                QString("LYLX = ? and LYID = ? and ? in (0, LYXH) and ID in (select Z.ID from GG_DJLY L join "
                        "%1_ZB Z on Z.ID = L.DJID where L.DJLX = '%1' and L.LYLX = ? and L.LYID = ? and "
                        "Z.SH = 'T')")
                    .arg(kind),
                {original, number, position, original, number});
    return copies;
}

// A line that has no quantity to go by gives its whole amount.
double Originals::share(const RowView& line, const char* amount, const Dataset& returned) const {
    const std::optional<Part> part = partOf(line, returned);
    return part ? nextShare(line, amount, copies_, part->before, part->now, FormDM->AmountDecimals)
                : line.number(amount);
}

// Weighs the lines by `has`: if they weigh 80 and 20 and half of the first comes back now, the
// part is 40 / 100 = 0.4. Lines without a part count neither above nor below the fraction.
Originals::Part Originals::partOf(const RowView& header, const PartOfLine& has,
                                  const Dataset& returned) const {
    double all = 0;
    Part whole;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const std::optional<Part> part =
            line.value("ID") == header.value("ID") ? partOf(line, returned) : std::nullopt;
        if (!part)
            continue;
        const double its = has(line);
        all += its;
        whole.before += its * part->before;
        whole.now += its * part->now;
    }
    return all > 0 ? Part{whole.before / all, whole.now / all} : Part();
}

// Takes the difference of two rounded amounts instead of rounding the part itself, so that
// successive returns add up to the whole. Each original is rounded by itself.
double Originals::share(const char* whole, const PartOfLine& has, int decimals,
                        const Dataset& returned) const {
    double sum = 0;
    for (int i = 0; i < headers.count(); ++i)
        if (const double all = headers.at(i).number(whole); all != 0) {
            const Part part = partOf(headers.at(i), has, returned);
            sum += upTo(part.before + part.now, all, decimals) - upTo(part.before, all, decimals);
        }
    return snapped(sum);
}

// `document` names the field that points to the header: "ID" in the original's own lines, "LYID"
// in copies of them.
static double costOf(const Dataset& lines, const char* document, const RowView& header) {
    double cost = 0;
    for (int i = 0; i < lines.count(); ++i)
        cost += lines.at(i).value(document) == header.value("ID") ? lines.at(i).number("HJ") : 0;
    return snapped(cost);
}

// Takes what read() hands to writtenDown_, though this weight needs none of it.
Originals::PartOfLine Originals::byAmount(const RowView&, const Dataset&, double) {
    return [](const RowView& line) { return line.number("HJ"); };
}

// Never more than the goods cost, neither now nor when the others come back.
double Originals::writeDownOf(int index, const Dataset& returned) const {
    const double left = writeDowns_[index];
    if (left == 0)
        return 0;
    const RowView header = headers.at(index);
    const Part part = partOf(header, shares_[index], returned);
    const double kept = 1 - part.before;
    // `others` is what the goods cost that stay out after this return. Whatever of the write-down
    // they can't bear must go back now. With 30 left, goods of 40 and a share of 15, others worth
    // 20 can bear the rest, but others worth 5 leave 25 for this return.
    const double goods = std::max(0.0, costOf(returned, "LYID", header)),
                 others = costOf(lines, "ID", header) - costOf(copies_, "LYID", header) - goods,
                 share = part.now > 0 && kept > 0 ? left * std::min(part.now / kept, 1.0) : 0;
    return RoundMoney(std::min({std::max(share, left - others), left, goods}));
}

// Splits a given write-down in proportion to the computed ones: if these are 6 and 4, then 5
// becomes 3 and 2. Gives 0 if nothing was computed, whatever was given.
double Originals::writeDownOf(int header, const Dataset& returned, double writeDown) const {
    const double all = this->writeDown(returned);
    return all != 0 ? writeDown * writeDownOf(header, returned) / all : 0;
}

// Older returns don't say so, and other returns move their shares by cents, if they are corrected meanwhile.
bool Originals::isTyped(const RowView& header, const Dataset& returned) const {
    // The flag decides where it is filled in. Where it is empty, TJE must exceed the computed
    // amount by more than 0.05: with 10 computed, 10.04 doesn't count as typed, 10.06 does.
    return header.flag("TJSR") ||
           (header.isEmpty("TJSR") && header.number("TJE") - writeDown(returned) > 0.05);
}

// Each original is limited and rounded by itself before the sum, which is also what the split of a
// given amount is measured by.
double Originals::writeDown(const Dataset& returned) const {
    double sum = 0;
    for (int i = 0; i < headers.count(); ++i)
        sum += writeDownOf(i, returned);
    return snapped(sum);
}
