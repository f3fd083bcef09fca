/*
 * Reads the stock movements out of audited documents. The table kinds tells for each sort of
 * document which SQL expressions give its place, quantity, amount and moment, and the queries are
 * put together from it. movementsOf reads the lines of all kinds and merges them in order of time,
 * while movementSums and earlierSums have the database sum them by drug. The sums are marked as
 * opening stock or as movements of the period, with the side they are on. The opening stock QC
 * must stay first in kinds, because movementSums treats the first kind differently.
 */
#include "reports/stock/movements.h"

#include "core/data/catalogue.h"
#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/stockposting.h"
#include "masterdata/lookup/places.h"

#include <algorithm>

namespace {

enum Side { In, Out };

// Columns are those of the header Z and of the line M.
struct MovementKind {
    // Decides between movements of the same moment, the lower first. Two entries may share one, as
    // both halves of PDD do.
    int rank;
    QString code;
    QString column; // where its sums stand
    Side side;
    QString department = "Z.BMBM", storehouse = "Z.CKBM";
    // These are SQL expressions, and moved amounts are meant as positive on either side. So the
    // PDD entry for Out negates: a line of -3 is 3 moved out, and change() makes it -3 again.
    QString quantity = "M.SL", price = "M.DJ", amount = "M.JE";
    QString condition = {};
    QString summary = "'-' || Z.BMMC", handler = "Z.JBRMC";
    QString moment = "Z.RQ";
    bool onHeader = false; // the drug stands there, not on lines
    // Only the day of the moment counts; lines that move neither quantity nor amount are left out
    // of movementsOf.
    bool byDay = false;

    QString title() const { return code == "TZD" ? "库存调整单" : documentKind(code).title; }
    QString drugTable() const { return code + (onHeader ? "_ZB" : "_MX"); }
    // If the drug stands on the header, the header table is joined to itself, as in CLD_ZB Z join
    // CLD_ZB M. So expressions with M work for either layout.
    QString tables() const { return QString("%1_ZB Z join %2 M on M.ID = Z.ID").arg(code, drugTable()); }
};

// With a partner, each line from a storehouse of its own.
MovementKind traded(MovementKind kind) {
    kind.storehouse = "M.CKBM";
    kind.summary = "'-' || Z.DWMC";
    return kind;
}

MovementKind sold(MovementKind kind) {
    // Sales and their returns move stock at cost, hence the cost columns instead of the usual DJ
    // and JE.
    kind.price = "M.CBJJ";
    kind.amount = "M.XSCB";
    kind.byDay = true;
    return traded(kind);
}

// clang-format off
const QList<MovementKind> kinds = {
    {.rank = 1, .code = "QCKCD", .column = "QC", .side = In,
     .storehouse = "M.CKBM", .handler = "''"},
    traded({2, "RKD", "RK", In}),
    {3, "CLD", "CR", In},
    {.rank = 4, .code = "ASS", .column = "ZR", .side = In, .onHeader = true},
    sold({5, "XTD", "XT", In}),
    {.rank = 6, .code = "DBD", .column = "DR", .side = In,
     .department = "Z.DRBMBM", .storehouse = "Z.DRCKBM", .condition = "Z.YS = 'T'",
     .summary = "'-从[' || Z.DCBMMC || ']调入'",
     .moment = dayOfArrival},
    {7, "BYD", "BY", In},
    sold({8, "XSD", "XS", Out}),
    traded({9, "THD", "TH", Out}),
    {.rank = 10, .code = "PDD", .column = "PY", .side = In, .condition = "M.SL > 0"},
    {.rank = 10, .code = "PDD", .column = "PK", .side = Out,
     .quantity = "-M.SL", .amount = "-M.JE", .condition = "coalesce(M.SL, 0) <= 0"},
    {11, "BSD", "BS", Out},
    {.rank = 12, .code = "CLD", .column = "CC", .side = Out, .onHeader = true},
    {13, "ASS", "ZC", Out},
    {.rank = 14, .code = "DBD", .column = "DC", .side = Out,
     .department = "Z.DCBMBM", .storehouse = "Z.DCCKBM", .price = "M.CBJJ", .amount = "M.DBCB",
     .summary = "'-调出至[' || Z.DRBMMC || ']'"},
    {.rank = 15, .code = "TZD", .column = "TZ", .side = Out,
     .quantity = "0", .price = "null"},
};
// clang-format on

// Of some drugs no stock is kept, and few kinds move it all the same.
bool movesUnmanaged(const MovementKind& kind) {
    return QStringList{"PDD", "CLD", "TZD"}.contains(kind.code) || kind.onHeader;
}

// A section's documents move the stock of its department.
Condition inStockOf(const ReportRequest& asked, const QString& department) {
    return amongDepartments(department, inStockOfDepartments(asked, owningDepartment));
}

Condition placeOf(const MovementKind& kind, const ReportRequest& asked) {
    // Includes the kind's own condition, so this is empty only for a kind without one and a
    // request without a place. sumsBefore relies on that.
    Condition where;
    where += inStockOf(asked, kind.department);
    where += sameAs(asked, "CKBM", kind.storehouse);
    where += Condition{kind.condition, {}};
    return where;
}

Condition goodsOf(const MovementKind& kind, const ReportRequest& asked) {
    // May test nothing but M, because sumsBefore also uses it on the table of lines without a
    // header Z.
    Condition where{movesUnmanaged(kind) ? "" : "M.CB <> 'N'", {}};
    where += sameAs(asked, "YPBM", "M.YPBM");
    where += asked.value("SCPH") == noBatch ? Condition{"M.SCPH = ''", {}} : sameAs(asked, "SCPH", "M.SCPH");
    return where;
}

Condition conditionOf(const MovementKind& kind, const ReportRequest& asked, const Period& days) {
    // Only audited documents count. This test also keeps the condition from ever being empty, so
    // the queries can write where without asking.
    Condition where{"Z.SH = 'T'", {}};
    where += periodCondition(kind.moment, days);
    where += placeOf(kind, asked);
    where += goodsOf(kind, asked);
    return where;
}

Dataset linesOf(const MovementKind& kind, const ReportRequest& asked, const Period& days) {
    const Condition where = conditionOf(kind, asked, days);
    QString summary = kind.summary;
    if (summary.contains("Z.DWMC"))
        summary.replace("Z.DWMC", ofSeenPartner(kind.code + "_ZB"));
    return FormDM->MainConnection->selectMany(
        QString("select cast(%1 as text) as MOMENT, Z.ID, Z.ZY || %2 as ZY, M.SCPH, %3 as SL, %4 as DJ, "
                "%5 as JE, %6 as JBRMC from %7 where %8")
            .arg(kind.moment, summary, kind.quantity, kind.price, kind.amount, kind.handler, kind.tables(),
                 where.sql),
        where.values, "RKD_ZB");
}

Movement movementOf(const MovementKind& kind, const RowView& line) {
    // Cut to the day or to the second, and a bare day gets midnight. So all moments have the same
    // form and can be sorted as text, and a sale comes before whatever else happened later that
    // day.
    const QString moment = line.text("MOMENT").left(kind.byDay ? 10 : 19);
    return {.moment = moment.size() > 10 ? moment : moment + " 00:00:00",
            .rank = kind.rank,
            .kind = kind.title(),
            .number = line.text("ID"),
            .batch = line.text("SCPH"),
            .summary = line.text("ZY"),
            .handler = line.text("JBRMC"),
            .increases = kind.side == In,
            .moved = {line.number("SL"), line.number("JE")},
            .price = kind.price == "null" ? std::nullopt : std::optional(line.number("DJ"))};
}

// A promotion takes it off a sale on a line of its own.
bool takesOffMoneyOnly(const MovementKind& kind, const Movement& movement) {
    return kind.byDay && movement.moved == Holding();
}

QList<MovementSum> sumsOf(const MovementKind& kind, const Condition& lines, bool isOpening) {
    const Dataset found = FormDM->MainConnection->selectMany(
        "select YPBM, sum(SL) as SL, sum(JE) as JE from (" + lines.sql + ") S group by YPBM", lines.values);
    QList<MovementSum> sums;
    // Drugs whose movements cancel out in both quantity and amount give no sum.
    for (int i = 0; i < found.count(); ++i)
        if (const Holding moved{found.at(i).number("SL"), found.at(i).number("JE")}; moved != Holding())
            sums << MovementSum{found.at(i).text("YPBM"), kind.column, isOpening, kind.side == In, moved};
    return sums;
}

QList<MovementSum> sumsWithin(const MovementKind& kind, const ReportRequest& asked, const Period& days,
                              bool isOpening = false) {
    const Condition where = conditionOf(kind, asked, days);
    return sumsOf(kind,
                  {QString("select M.YPBM, %1 as SL, %2 as JE from %3 where %4")
                       .arg(kind.quantity, kind.amount, kind.tables(), where.sql),
                   where.values},
                  isOpening);
}

// Nearly all that a shop has ever sold lies before a period. So its lines are summed without a look at each
// sale, and those that don't count are taken off again. A place would need the look.
QList<MovementSum> sumsBefore(const MovementKind& kind, const ReportRequest& asked, const QDate& day) {
    // A kind with a condition of its own takes this way too. That matters for DBD coming in, the
    // one kind whose moment isn't Z.RQ, as the short way below tests Z.RQ. A new kind with another
    // moment needs a condition as well.
    if (!placeOf(kind, asked).sql.isEmpty())
        return sumsWithin(kind, asked, {theBeginning, day.addDays(-1)}, true);
    const Condition goods = goodsOf(kind, asked);
    // What was summed too much. Of 100 in all lines, 15 on unaudited documents and 5 on audited
    // ones from that day on leave 80. A line that is both unaudited and too late is taken off
    // once, since a single condition finds it. The goods are tested in both halves, so their
    // values are bound twice.
    Condition others;
    others += {"Z.SH < 'T' or Z.SH > 'T' or Z.RQ >= ?", {day}};
    others += goods;
    return sumsOf(
        kind,
        {QString("select M.YPBM, %1 as SL, %2 as JE from %3 M%4 union all "
                 "select M.YPBM, -(%1), -(%2) from %5 where %6")
             .arg(kind.quantity, kind.amount, kind.drugTable(),
                  goods.sql.isEmpty() ? QString() : " where " + goods.sql, kind.tables(), others.sql),
         goods.values + others.values},
        true);
}

} // namespace

Holding& Holding::operator+=(const Holding& more) {
    return *this = {snapped(quantity + more.quantity), snapped(amount + more.amount)};
}

Holding Holding::operator-(const Holding& less) const {
    return {snapped(quantity - less.quantity), snapped(amount - less.amount)};
}

std::optional<double> Holding::cost() const {
    // Covers negative stock too; dividing by a tiny remainder would give an absurd cost.
    if (quantity <= 0.0001)
        return {};
    return averageCost(amount, quantity);
}

QList<Movement> movementsOf(const ReportRequest& asked, const Period& days) {
    requireOrder(days);
    QList<Movement> movements;
    for (const MovementKind& kind : kinds) {
        const Dataset lines = linesOf(kind, asked, days);
        for (int i = 0; i < lines.count(); ++i)
            if (const Movement movement = movementOf(kind, lines.at(i)); !takesOffMoneyOnly(kind, movement))
                movements << movement;
    }
    // Stable, so lines that agree in all four keep the order in which they were read, kind by
    // kind.
    std::ranges::stable_sort(movements, [](const Movement& a, const Movement& b) {
        return std::tie(a.moment, a.rank, a.number, a.batch) < std::tie(b.moment, b.rank, b.number, b.batch);
    });
    return movements;
}

QString costMethodOf(const QString& drug) {
    return FormDM->MainConnection->value("select CB_FLAG from BM_YP where BM = ?", {drug}).toString();
}

QStringList movedBatches(const QString& drug) {
    const QString method = costMethodOf(drug);
    // Rows without a storehouse are reservations.
    QStringList selects = {"select SCPH from KC_KCDTB where YPBM = ? and CKBM <> ''"};
    // For the method M only the stock rows are asked, not the documents.
    if (method != "M")
        for (const MovementKind& kind : kinds)
            selects << QString("select SCPH from %1 where YPBM = ? and SCPH <> ''").arg(kind.drugTable());
    // PDD and DBD stand in kinds twice and give the same select twice. This must come before the
    // query, which binds the drug once for each select left.
    selects.removeDuplicates();
    const Dataset found = FormDM->MainConnection->select(selects.join(" union ") + " order by 1",
                                                         QVariantList(selects.size(), drug));
    QStringList batches;
    for (int i = 0; i < found.count(); ++i)
        batches << (found.at(i).isEmpty("SCPH") ? noBatch : found.at(i).text("SCPH"));
    // Null and empty batches are different to the union but both became noBatch.
    batches.removeDuplicates();
    // If noBatch is all there is, there is nothing to choose from and the list is empty, except
    // for the method A.
    return method != "A" && batches == QStringList{noBatch} ? QStringList() : batches;
}

QList<MovementSum> earlierSums(const ReportRequest& asked) {
    QList<MovementSum> sums;
    // All kinds, QC included, stop before the first day of the period.
    for (const MovementKind& kind : kinds)
        sums += sumsBefore(kind, asked, asked.period.from);
    return sums;
}

QList<MovementSum> movementSums(const ReportRequest& asked) {
    requireOrder(asked.period);
    // An opening stock is one on its own day, too.
    QList<MovementSum> sums = sumsBefore(kinds.first(), asked, asked.period.to.addDays(1));
    for (qsizetype i = 1; i < kinds.size(); ++i) {
        sums += sumsBefore(kinds[i], asked, asked.period.from);
        sums += sumsWithin(kinds[i], asked, asked.period);
        asked.progress(i, kinds.size());
    }
    return sums;
}
