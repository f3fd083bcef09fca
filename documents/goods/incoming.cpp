/*
 * Checks that a line of goods states what its drug needs, and carries what it states into scanned
 * codes, drug records and stock rows. The functions that change drugs or stock get their rows from
 * lockedRows in the booking's transaction, change them in memory and write them back with one
 * apply at the end. learnShelfLife works in both directions, by booking.isAudit(), while
 * forgetDates serves lines that are taken back. incomingMove only fills a StockMove and writes
 * nothing.
 */
#include "documents/goods/incoming.h"

#include "core/data/groupupdate.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "documents/lockedrows.h"
#include "documents/rowsbykey.h"

// What no stock is kept of doesn't expire, whatever its record says.
static bool lacksExpiry(const RowView& line) {
    return line.integer("YXQX") > 0 && line.isEmpty("YXQZ") && line.text("CB") != "N";
}

// The stock is only queried for a line that lacks its date, thanks to the order of the conditions.
// One stock row of this drug and batch with a null date, in whatever department, excuses the line.
bool lacksStockedExpiry(const RowView& line) {
    return lacksExpiry(line) &&
           !FormDM->MainConnection
                ->value("select 1 from KC_KCDTB where YPBM = ? and SCPH = ? and YXQZ is null limit 1",
                        {line.text("YPBM"), line.text("SCPH")})
                .isValid();
}

namespace {

struct Demand {
    bool isUnmet;
    QString field, caption;
};

Demand demandOf(LinePart part, const RowView& line) {
    switch (part) {
    case LinePart::Expiry:
        return {lacksExpiry(line), "YXQZ", "有效期至"};
    case LinePart::StockedExpiry:
        return {lacksStockedExpiry(line), "YXQZ", "有效期至"};
    case LinePart::Batch:
        return {line.text("CB") == "A" && line.isEmpty("SCPH"), "SCPH", "生产批号"};
    case LinePart::Codes:
        // The refusal points at the quantity, not at the missing UID, and comes only while
        // SupervisionCodeRequired is set.
        return {line.flag("JG") && line.isEmpty("UID") && FormDM->SupervisionCodeRequired, "SL",
                "电子监管码"};
    case LinePart::Quantity:
        return {line.number("SL") == 0, "SL", "数量"};
    case LinePart::Storehouse:
        return {line.isEmpty("CKBM"), "CKBM", "仓库"};
    }
    Q_UNREACHABLE();
}

} // namespace

void requireParts(const Dataset& lines, const RowView& line, std::initializer_list<LinePart> parts) {
    // The caller's order decides which gap is told first. Parts behind it aren't looked at, so one
    // that queries the stock costs nothing there.
    for (const LinePart part : parts)
        if (const Demand demand = demandOf(part, line); demand.isUnmet)
            throw CheckFailure("当前行的[" + demand.caption + "]还没有填写呢！", demand.field,
                               lines.positionOf(line));
}

void giveBatchToCodes(const RowView& line, Dataset& codes) {
    // A line without a UID gives its batch to no code; otherwise it would match the codes that
    // have none either.
    for (int i = 0; i < codes.count() && !line.isEmpty("UID"); ++i)
        if (codes.at(i).text("UID") == line.text("UID"))
            codes.at(i).set("SCPH", line.text("SCPH"));
}

void changeDrugs(const Booking& booking, const Dataset& lines,
                 const std::function<void(const Row& drug, const RowView& line)>& change) {
    QList<QVariantList> keys;
    for (int i = 0; i < lines.count(); ++i)
        keys << QVariantList{lines.at(i).text("YPBM")};
    Dataset drugs = lockedRows(booking.transaction, "BM_YP", keys);
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    for (int i = lines.count() - 1; i >= 0; --i)
        if (const Row drug = byCode.value(keyText(keys[i])))
            change(drug, lines.at(i));
    drugs.apply(booking.transaction);
}

bool OtherDeliveries::brought(const RowView& drug) {
    // An empty set is an answer too; the optional tells it from not having asked yet.
    if (!drugs_) {
        drugs_.emplace();
        QVariantList codes;
        for (int i = 0; i < lines_.count(); ++i)
            codes << lines_.at(i).value("YPBM");
        for (const Listed& list : listed(database_, codes)) {
            const Dataset found = database_.select(
                "select BM from BM_YP Y where BM in " + list.sql +
                    " and exists (select 1 from RKD_MX M join RKD_ZB Z on Z.ID = M.ID where M.YPBM = Y.BM "
                    "and Z.SH = 'T' and Z.ID <> ?)",
                list.values + QVariantList{lines_.at(0).value("ID")}, "BM_YP");
            for (int i = 0; i < found.count(); ++i)
                *drugs_ << found.at(i).text("BM");
        }
    }
    return drugs_->contains(drug.text("BM"));
}

void learnShelfLife(const Booking& booking, OtherDeliveries& others, const Row& drug, const RowView& line) {
    const QDate produced = line.date("SCRQ"), expires = line.date("YXQZ");
    // An invalid QDate sorts before a valid one, so an invalid expiry date ends here too.
    if (drug.text("CB_FLAG") != "A" || !produced.isValid() || expires <= produced)
        return;
    const int guess = guessedShelfLife, known = drug.stored("YXQX").toInt();
    const int learnt = produced.daysTo(expires);
    // Produced on 1 January 2024 and expiring on 1 January 2026 makes 731 days. On audit they
    // replace the guess; on taking back, the record returns to the guess if it still holds 731 and
    // the line had noted the guess.
    const bool teaches =
        booking.isAudit() ? known == guess : known == learnt && line.integer("YXQX") == guess;
    if (teaches && learnt != guess && !others.brought(drug))
        drug.set("YXQX", booking.isAudit() ? learnt : guess);
}

void learnShelfLives(const Booking& booking, const Dataset& lines) {
    OtherDeliveries others(booking.database(), lines);
    changeDrugs(booking, lines,
                [&](const Row& drug, const RowView& line) { learnShelfLife(booking, others, drug, line); });
}

void forgetDates(const Booking& booking, const QString& department, const QString& storehouse,
                 const Dataset& lines) {
    QList<QVariantList> batches;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); !line.isEmpty("SCPH"))
            batches << QVariantList{department, line.has("CKBM") ? line.value("CKBM") : storehouse,
                                    line.value("YPBM"), line.value("SCPH")};
    Dataset stock = lockedRows(booking.transaction, "KC_KCDTB", batches);
    const auto keyOf = [](const RowView& row) { return keyText({row.value("YPBM"), row.value("SCPH")}); };
    const auto endOf = [](const RowView& row) {
        return keyText({row.value("YPBM"), row.value("SCPH"), row.value("YXQZ")});
    };
    QSet<QString> told;
    for (int i = 0; i < lines.count(); ++i)
        told << endOf(lines.at(i));
    // Only a stock row whose date is exactly one that these lines tell is touched. A row with
    // another date, or with something in XQGZ, keeps what it has.
    stock.setFilter([&](const RowView& batch) {
        return !batch.isEmpty("YXQZ") && batch.isEmpty("XQGZ") && told.contains(endOf(batch));
    });
    QList<QVariantList> ending;
    for (int i = 0; i < stock.count(); ++i)
        ending << QVariantList{stock.at(i).value("YPBM"), stock.at(i).value("SCPH")};
    for (const Listed& list : listedPairs(booking.database(), ending)) {
        QStringList others;
        QVariantList values;
        for (const QString from : {"RKD", "QCKCD", "ORD", "BYD"}) {
            others
                << QString(
                       "select M.YPBM, M.SCPH, M.SCRQ, M.YXQZ from %2 cross join %1_MX M cross join %1_ZB Z "
                       "where M.YPBM = K.column1 and M.SCPH = K.column2 and Z.ID = M.ID and "
                       "M.YXQZ is not null and Z.SH = 'T' and Z.ID <> ?")
                       .arg(from, list.sql);
            // The values must follow the placeholders: in each part of the union first the listed
            // pairs, then a document ID. The lines' own document is left out in the part of its
            // own table.
            values << list.values << (lines.table() == from + "_MX" ? lines.at(0).text("ID") : QString());
        }
        Dataset dates =
            booking.database().select(others.join(" union all ") + " order by YXQZ desc", values, "RKD_MX");
        const QHash<QString, Row> earliest = rowsByKey(dates, {"YPBM", "SCPH"}); // the last of each
        // Dates only move later: if the row says March 2026 and the other goods June 2026, June is
        // taken, together with its production date. If others tell March as well, or nobody tells
        // a date, the row stays as it is.
        for (int i = 0; i < stock.count(); ++i)
            if (const RowView other = earliest.value(keyOf(stock.at(i)));
                other && other.date("YXQZ") > stock.at(i).date("YXQZ"))
                stock.at(i).copyFrom(other, {"SCRQ", "YXQZ"});
    }
    stock.apply(booking.transaction);
}

StockMove incomingMove(const QString& department, const RowView& line) {
    StockMove move{department, line.text("CKBM"), line.text("CKMC"), line.text("YPBM"), line.text("SCPH")};
    move.onHand = move.available = line.number("SL");
    move.value = line.number("JE");
    // A negative quantity still makes a move, but not a delivery.
    move.isDelivery = move.onHand > 0;
    for (const char* field : {"SCRQ", "YXQX", "YXQZ", "HWBH"})
        move.details.emplaceBack(field, line.value(field));
    return move;
}
