/*
 * Collects the stock movements of drugs from the audited documents of many kinds, either as single
 * lines in order of time or as descriptions of sums to be made. The table kinds drives it all: an
 * entry says which tables, columns and conditions make up one kind of movement, and its position
 * is the rank that settles ties. computedPeriod() first fixes the day that computation starts
 * from, and both movementsOf() and movementSums() build on it. A kind of document that moves stock
 * in and out, such as a transfer, has one entry for each direction.
 */
#include "reports/stockmovements.h"

#include "core/data/failure.h"
#include "core/rules/context.h"

#include <algorithm>

namespace {

// BySign is for counts, where one line may add or take away: the sign of its M.SL decides, and
// sumsOf() and movementOf() must draw that border at the same place.
enum Side { In, Out, BySign };

// Columns are those of the header Z and of the line M.
struct MovementKind {
    // The code is the stem of the table names: code_ZB holds the headers and code_MX the lines.
    QString title, code;
    QString column; // where its sums stand, if anywhere
    Side side;
    QString storehouse = "Z.CKBM";
    // %1 in the summary is replaced by the value of whose, and the result follows the document's
    // own Z.ZY. With "-从[%1]调入" and a department A, "-从[A]调入" is appended.
    QString whose = "Z.BMMC", summary = "-%1";
    // These are SQL expressions, not just column names, which is why an adjustment can give "0"
    // for its price and quantity and move nothing but the amount.
    QString price = "M.DJ", amount = "M.JE", quantity = "M.SL";
    QString department = "Z.BMBM", condition = {};
    QString handler = "Z.JBRMC";
    bool onHeader = false; // the drug stands there, not on the lines
    bool byDay = false;
};

// In the order of their rank.
const QList<MovementKind> kinds = {
    {.title = "期初库存单",
     .code = "QCKCD",
     .column = "QC",
     .side = In,
     .storehouse = "M.CKBM",
     .handler = "''"},
    {.title = "采购入库单",
     .code = "RKD",
     .column = "RK",
     .side = In,
     .storehouse = "M.CKBM",
     .whose = "Z.DWMC"},
    {.title = "拆零单", .code = "CLD", .column = "CR", .side = In},
    {.title = "组装单", .code = "ASS", .column = "ZR", .side = In, .onHeader = true},
    {.title = "销售退货单",
     .code = "XTD",
     .column = "XT",
     .side = In,
     .storehouse = "M.CKBM",
     .whose = "Z.DWMC",
     .price = "M.CBJJ",
     .amount = "M.XSCB",
     .byDay = true},
    {.title = "调拨单",
     .code = "DBD",
     .column = "DR",
     .side = In,
     .storehouse = "Z.DRCKBM",
     .whose = "Z.DCBMMC",
     .summary = "-从[%1]调入",
     .department = "Z.DRBMBM",
     .condition = "Z.YS = 'T'"},
    {.title = "报溢单", .code = "BYD", .column = "BY", .side = In},
    {.title = "销售出库单",
     .code = "XSD",
     .column = "XS",
     .side = Out,
     .storehouse = "M.CKBM",
     .whose = "Z.DWMC",
     .price = "M.CBJJ",
     .amount = "M.XSCB",
     .byDay = true},
    {.title = "采购退货单",
     .code = "THD",
     .column = "TH",
     .side = Out,
     .storehouse = "M.CKBM",
     .whose = "Z.DWMC"},
    {.title = "盘点单", .code = "PDD", .column = "PY", .side = BySign},
    {.title = "报损单", .code = "BSD", .column = "BS", .side = Out},
    {.title = "拆零单", .code = "CLD", .column = "CC", .side = Out, .onHeader = true},
    {.title = "组装单", .code = "ASS", .column = "ZC", .side = Out},
    {.title = "调拨单",
     .code = "DBD",
     .column = "DC",
     .side = Out,
     .storehouse = "Z.DCCKBM",
     .whose = "Z.DRBMMC",
     .summary = "-调出至[%1]",
     .price = "M.CBJJ",
     .amount = "M.DBCB",
     .department = "Z.DCBMBM"},
    {.title = "库存调整单", .code = "TZD", .column = "", .side = Out, .price = "0", .quantity = "0"},
};

// For a kind with its drug on the header, the header table is joined to itself: "CLD_ZB Z join
// CLD_ZB M on M.ID = Z.ID". M.YPBM, M.SL and the like then work unchanged.
QString tablesOf(const MovementKind& kind) {
    return QString("%1_ZB Z join %1_%2 M on M.ID = Z.ID").arg(kind.code, kind.onHeader ? "ZB" : "MX");
}

// Department and storehouse are tested in the kind's own columns, so a transfer is found as
// incoming by its receiver and as outgoing by its sender.
Condition conditionOf(const MovementKind& kind, const ReportRequest& asked, const Period& period) {
    Condition where{"Z.SH = 'T'", {}};
    where += periodCondition("Z.RQ", period);
    where += inDepartments(asked, kind.department);
    where += sameAs(asked, "CKBM", kind.storehouse);
    where += Condition{kind.condition, {}};
    return where;
}

// The drug is always tested, so YPBM must be given; the batch goes through sameAs(). The where
// text can't be empty, as conditionOf() starts with the audit test, so " where " can stand there
// unconditionally.
Dataset linesOf(const MovementKind& kind, const ReportRequest& asked, const Period& period) {
    Condition where = conditionOf(kind, asked, period);
    where += Condition{"M.YPBM = ?", {asked.value("YPBM")}};
    where += sameAs(asked, "SCPH", "M.SCPH");
    return FormDM->MainConnection->selectMany(
        QString("select cast(Z.RQ as text) as MOMENT, Z.ID, Z.ZY, M.SCPH, %1 as SL, %2 as DJ, %3 as JE, "
                "%4 as DWMC, %5 as JBRMC from %6 where ")
                .arg(kind.quantity, kind.price, kind.amount, kind.whose, kind.handler, tablesOf(kind)) +
            where.sql,
        where.values);
}

// A count becomes two sums, gains under its own column and losses under "PK". Losses are negated
// to be positive figures that decrease stock: an M.SL of -3 adds 3 to "PK".
QList<MovementSum> sumsOf(const MovementKind& kind, const ReportRequest& asked, const Period& period,
                          bool isOpening) {
    MovementSum sum{
        kind.column,   isOpening,  kind.side != Out, tablesOf(kind), conditionOf(kind, asked, period),
        kind.quantity, kind.amount};
    if (kind.side != BySign)
        return {sum};
    // Copied before sum gets its own test of the sign. The other way round, losses would demand
    // M.SL > 0 and M.SL <= 0 at once and find nothing.
    MovementSum losses{"PK", isOpening, false, sum.tables, sum.where, "-" + sum.quantity, "-" + sum.amount};
    sum.where += Condition{"M.SL > 0", {}};
    losses.where += Condition{"M.SL <= 0", {}};
    return {sum, losses};
}

// The rank must be the index in kinds of the entry that the line was read with. For a count, an SL
// of -3 with a JE of -30 becomes a decrease with quantity 3 and amount 30; an SL of 0 is treated
// as a loss, as in sumsOf().
Movement movementOf(int rank, const RowView& line) {
    const MovementKind& kind = kinds[rank];
    const bool isLoss = kind.side == BySign && line.number("SL") <= 0;
    const int sign = isLoss ? -1 : 1;
    // Moments are compared as text, so they need one form. A sale at 13:20:05 is cut to the 10
    // characters of its day and gets 00:00:00; other kinds keep 19 characters, which drops
    // fractions of a second.
    const QString moment = line.text("MOMENT").left(kind.byDay ? 10 : 19);
    return {.moment = moment.size() > 10 ? moment : moment + " 00:00:00",
            .rank = rank,
            .kind = kind.title,
            .number = line.text("ID"),
            .batch = line.text("SCPH"),
            .summary = line.text("ZY") + kind.summary.arg(line.text("DWMC")),
            .handler = line.text("JBRMC"),
            .increases = kind.side != Out && !isLoss,
            .quantity = sign * line.number("SL"),
            .price = line.number("DJ"),
            .amount = sign * line.number("JE")};
}

} // namespace

Period computedPeriod(const Period& asked) {
    const int year = asked.to.year();
    const Condition inYear = periodCondition("RQ", {QDate(year, 1, 1), QDate(year, 12, 31)});
    // Without an audited opening stock in the year of the period's end, nothing sums up the past,
    // so the computation goes back to the earliest documents and any span is allowed.
    if (!FormDM->MainConnection
             ->value("select 1 from QCKCD_ZB where SH = 'T' and " + inYear.sql + " limit 1", inYear.values)
             .isValid())
        return {QDate(1899, 1, 1), asked.to};
    if (asked.from.year() != year)
        throw Failure("日期范围不能跨年度！");
    return {QDate(year, 1, 1), asked.to};
}

// The result begins at the computed start, not at asked.from, so a caller also gets the earlier
// movements that a balance needs. Failure from computedPeriod() passes through.
QList<Movement> movementsOf(const ReportRequest& asked) {
    const Period period = computedPeriod(asked.period);
    QList<Movement> movements;
    for (int rank = 0; rank < kinds.size(); ++rank) {
        const Dataset lines = linesOf(kinds[rank], asked, period);
        for (int i = 0; i < lines.count(); ++i)
            movements << movementOf(rank, lines.at(i));
    }
    // At the same moment the rank decides, and since the incoming kinds head the list, a receipt
    // comes before an issue. Lines equal in all four keep the order they were read in.
    std::ranges::stable_sort(movements, [](const Movement& a, const Movement& b) {
        return std::tie(a.moment, a.rank, a.number, a.batch) < std::tie(b.moment, b.rank, b.number, b.batch);
    });
    return movements;
}

QStringList movedBatches(const QString& drug) {
    Database& database = *FormDM->MainConnection;
    if (database.value("select CB_FLAG from BM_YP where BM = ?", {drug}).toString() == "M")
        return {};
    QStringList selects;
    for (const MovementKind& kind : kinds)
        selects << QString("select SCPH from %1_%2 where YPBM = ? and SCPH <> ''")
                       .arg(kind.code, kind.onHeader ? "ZB" : "MX");
    // Both transfer entries read DBD_MX and give the same select. Duplicates must go before the
    // values are made, because each remaining select takes the drug once.
    selects.removeDuplicates();
    const Dataset found =
        database.select(selects.join(" union ") + " order by 1", QVariantList(selects.size(), drug));
    QStringList batches;
    for (int i = 0; i < found.count(); ++i)
        batches << found.at(i).text("SCPH");
    return batches;
}

QList<MovementSum> movementSums(const ReportRequest& asked) {
    const QDate start = computedPeriod(asked.period).from;
    // An opening stock is one whatever its day.
    QList<MovementSum> sums =
        sumsOf(kinds.first(), asked, {start, QDate(asked.period.to.year(), 12, 31)}, true);
    // kinds.mid(1) relies on the opening stock being the first entry. Each other kind is summed
    // twice, up to the day before the period and within it; asked from the 10th to the 20th, the
    // first part ends on the 9th. If the period begins on the start day, the first part ends
    // before it begins.
    for (const MovementKind& kind : kinds.mid(1))
        sums += sumsOf(kind, asked, {start, asked.period.from.addDays(-1)}, true) +
                sumsOf(kind, asked, asked.period, false);
    return sums;
}
