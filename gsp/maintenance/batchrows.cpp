/*
 * Fills the rows of a plan or a record from the stock table KC_KCDTB and saves records and key
 * varieties. A drug, a filter or a plan becomes a query, and add() copies what it finds into the
 * rows. Rows that name the drug first use takeDrug() and then takeBatch(), because the batch is
 * looked up by the drug already in the row. Stock itself is only read; writing happens in the two
 * free functions at the end, each in one transaction.
 */
#include "gsp/maintenance/batchrows.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "gsp/frames/qualityrecord.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"

namespace {

// More of a batch may have been sold than there was.
const QString onHand = "case when K.KCSL > 0 then K.KCSL else 0 end";
// The same amount is selected under two names because some registers keep it as KCSL and others as
// SL; copyFitting() takes whichever the target has.
const QString batchColumns =
    "K.DWMC as GHQY, K.SCPH, K.SCRQ, K.RKRQ, K.YXQZ, " + onHand + " as KCSL, " + onHand + " as SL";
// Without coalesce a drug whose mark is null would drop out too, since null <> '*' is not true in
// SQL.
const QString notHidden = "coalesce(Y.BJ,'') <> '*'";

// The registers' columns are narrower than those of the drugs.
void copyFitting(const Row& row, const RowView& source, const QList<Column>& columns) {
    // Columns the target lacks are skipped, so one query can serve several registers. Only text is
    // cut, and only where a width is known: with a width of 20, a name of 26 characters keeps its
    // first 20. Numbers and dates go over unchanged.
    for (const Column& column : columns)
        if (row.has(column.name)) {
            const Column& target = row.column(column.name);
            const bool isText = !target.isNumber() && !target.isDate() && target.width > 0;
            row.set(column.name, isText ? QVariant(source.text(column.name).left(target.width))
                                        : source.value(column.name));
        }
}

// A plan names no storehouse: a batch that lies in two of them is one line there.
bool showSame(const RowView& line, const RowView& other) {
    // The quantity is not compared, so two storehouses with 5 and 8 of a batch still count as the
    // same line.
    const QStringList fields = {"YPBM", "SCPH", "SCRQ", "RKRQ", "YXQZ"};
    return std::all_of(fields.begin(), fields.end(),
                       [&](const QString& field) { return line.value(field) == other.value(field); });
}

// A batch must pass each limit that is set. With 30 days to expiry and today 1 June, 1 July passes
// and 2 July does not; a batch that has expired or has no expiry date fails. With 90 days in
// stock, one received 90 days ago fails and one received 91 days ago passes.
bool passesDays(const RowView& batch, const BatchFilter& filter, const QDate& today) {
    const auto expiresWithin = [&](int days) {
        const QDate expiry = batch.date("YXQZ");
        return expiry.isValid() && expiry >= today && today.daysTo(expiry) <= days;
    };
    const QDate received = batch.date("RKRQ"); // none: from the beginning, or found by a count
    return (!filter.expiresWithin || expiresWithin(*filter.expiresWithin)) &&
           (!filter.nearExpiry || expiresWithin(batch.integer("JXQX"))) &&
           (!filter.storedLongerThan || !received.isValid() ||
            received.daysTo(today) > *filter.storedLongerThan);
}

} // namespace

// The pieces of `which` are joined in order and so are their values, so each question mark must be
// added together with its value. Batches without an expiry date come first, as `is not null` sorts
// false before true.
Dataset BatchRows::stock(Condition which, bool withHidden) const {
    which += {"K.BMBM = ? and K.KCSL > 0", {department_}};
    // Hidden drugs appear only if the caller allows them and the user has the right; either one
    // missing leaves them out.
    if (!withHidden || !hasOtherRight("SEE_ALL_YP"))
        which += {notHidden, {}};
    return FormDM->MainConnection->select(
        "select K.YPBM, Y.MC as YPMC, Y.TYMC, Y.GG as YPGG, Y.JXMC, Y.CDMC, Y.SCCJ, Y.PZWH, Y.JLDW, "
        "Y.JXQX, " +
            batchColumns + " from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM where " + which.sql +
            " order by Y.LB, Y.BM, K.YXQZ is not null, K.YXQZ, K.SCPH",
        which.values, "KC_KCDTB");
}

// Works on `filled` and hands it to rows_ in one assignment at the end. Fields in leftEmpty are
// blanked after the copy, or the copy would fill them again.
void BatchRows::add(const Dataset& found, const QStringList& leftEmpty) {
    Dataset filled = rows_; // which no grid follows row by row
    Row last, first;
    for (int i = 0; i < found.count(); ++i) {
        // Only the first batch found may use the current row, and only while that row has no drug.
        // Three batches found on an empty current row fill it and append two.
        const bool fillsCurrent = i == 0 && filled.current() && filled.current().isEmpty("YPBM");
        const Row row = fillsCurrent ? filled.current() : filled.append();
        if (!first)
            first = row;
        copyFitting(row, found.at(i), found.columns());
        for (const QString& field : leftEmpty)
            if (row.has(field))
                row.set(field, "");
        // Only neighbours are compared, so this relies on the query's order to bring equal batches
        // together. The kept line keeps its own amount; nothing is summed. The first row is never
        // removed, because `last` is still null then, so `first` stays valid.
        if (last && filled.has("XH") && showSame(row, last))
            filled.remove(row);
        else
            last = row;
    }
    // Numbers all rows afresh from 1, including those that were there before, so removed lines
    // leave no gaps.
    if (filled.has("XH"))
        for (int i = 0; i < filled.count(); ++i)
            filled.at(i).set("XH", i + 1);
    if (first) // in a long list it would come where nobody sees it
        filled.setCurrent(first);
    rows_ = filled;
}

// A hidden drug gives the same message as one out of stock if the user may not see it. generate(),
// by contrast, adds nothing and says nothing when it finds no batch.
void BatchRows::addDrug(const QString& drug) {
    const Dataset found = stock({"Y.BM = ?", {drug}}, true);
    if (found.isEmpty())
        throw Failure("该药品在库存中不存在！");
    add(found);
}

// Category, key varieties and split drugs are narrowed in the query; the day limits are applied to
// the result in passesDays().
void BatchRows::generate(const BatchFilter& filter) {
    Condition which;
    if (!filter.category.isEmpty())
        which += {"Y.LB like ? escape '!'", {beginningWith(filter.category)}};
    if (filter.keyVarieties == BatchFilter::OfDepartment)
        which += {"Y.BM in (select YPBM from GSP_ZDYHPZ where BMBM like ? escape '!')",
                  {beginningWith(department_)}};
    if (filter.keyVarieties == BatchFilter::OfAnyDepartment)
        which += {"Y.BM in (select YPBM from GSP_ZDYHPZ)", {}};
    if (filter.splitOnly)
        which += {"Y.BM in (select SPLIT_YPBM from YP_SPLIT)", {}};
    if (filter.nearExpiry)
        which += {"Y.YXQX > 0", {}};
    Dataset found = stock(which, !filter.withoutHidden);
    // Asked once, so that all batches are measured against the same day.
    const QDate today = FormDM->MainConnection->now().date();
    found.setFilter([&](const RowView& batch) { return passesDays(batch, filter, today); });
    add(found);
}

// A batch in two storehouses is two lines of the plan: only the first of them looks for its stock.
void BatchRows::addPlan(const QString& linesTable, const QString& number) {
    // Unlike stock(), this does not ask for a positive amount, so a batch sold out since the plan
    // was made still comes, with 0. A planned batch without any stock row in the department is
    // dropped by the join. The number is bound twice, for the lines and for the subquery, with the
    // department between them.
    add(FormDM->MainConnection->select(
            QString(
                "select M.YPBM, M.YPMC, M.TYMC, M.YPGG, M.JXMC, Y.CDMC, M.SCCJ, M.PZWH, M.JLDW, %1 from %2 M "
                "join KC_KCDTB K on K.YPBM = M.YPBM and coalesce(K.SCPH,'') = coalesce(M.SCPH,'') "
                "join BM_YP Y on Y.BM = M.YPBM where M.ID = ? and K.BMBM = ? and %3 and M.XH in "
                "(select min(XH) from %2 where ID = ? group by YPBM, SCPH) order by M.XH, K.CKBM")
                .arg(batchColumns, linesTable, hasOtherRight("SEE_ALL_YP") ? QString("1 = 1") : notHidden),
            {number, department_, number}, "KC_KCDTB"),
        {"HJWS"});
}

// The drug must be compared before YPBM is set, or a change would never be noticed and the old
// batch would stay. Choosing the same drug again keeps the batch.
void BatchRows::takeDrug(const Row& row, const RowView& drug) {
    if (row.text("YPBM") != drug.text("BM"))
        forgetBatch(row);
    row.set("YPBM", drug.text("BM"));
    row.set("YPMC", drug.text("MC"));
    row.set("YPGG", drug.text("GG"));
    row.copyFrom(drug, {"TYMC", "JXMC", "SCCJ", "PZWH", "JLDW"});
    row.set("CS", "催销");
}

// One storehouse's row is used, not the sum, and those with stock come first: with -2 in the first
// and 5 in the second, SL becomes 5. An unknown batch number is kept, but its expiry date and
// supplier are emptied and SL is 0.
void BatchRows::takeBatch(const Row& row, const QString& batch) const {
    const Dataset found =
        FormDM->MainConnection->select("select " + batchColumns +
                                           " from KC_KCDTB K where BMBM = ? and YPBM = ? and SCPH = ? "
                                           "order by K.KCSL <= 0, CKBM",
                                       {department_, row.text("YPBM"), batch}, "KC_KCDTB");
    const bool isKnown = !found.isEmpty();
    row.set("SCPH", batch);
    row.set("YXQZ", isKnown ? found.at(0).value("YXQZ") : QVariant());
    row.set("SL", isKnown ? found.at(0).number("KCSL") : 0.0);
    row.set("GHQY", isKnown ? found.at(0).text("GHQY") : QString());
}

// The CheckFailure names the field at fault, so that a form can go to it. The stamps go into
// `stamped`, and `rows` is replaced only after the write has succeeded; a failure leaves the
// user's rows as they were.
void saveBatchRecord(Dataset& rows, const QString& department, const QDate& day, const QString& person) {
    if (department.isEmpty())
        throw CheckFailure("请先选择[部门]！", "BMBM");
    if (!day.isValid())
        throw CheckFailure("请先填写[" + rows.column("RQ").caption + "]！", "RQ");
    Dataset stamped = linesWithDrugs(rows);
    const QString name = LookupName("BM_BM", department);
    for (int i = 0; i < stamped.count(); ++i) {
        const Row row = stamped.at(i);
        row.set("RQ", day);
        row.set("BMBM", department);
        row.set("BMMC", name);
        row.set(person, FormDM->UserName);
    }
    FormDM->MainConnection->write([&](Transaction& transaction) { stamped.apply(transaction); });
    rows = stamped;
}

// The choice and the insert share one transaction. Running it again for the same department skips
// the drugs it added before. The test for YPBM <> '' also drops nulls: a single null in the list
// would make `not in` true for no drug at all.
void generateKeyVarieties(const QString& department) {
    const QString name = LookupName("BM_BM", department);
    FormDM->MainConnection->write([&](Transaction& transaction) {
        const Dataset drugs =
            transaction.database().select("select BM as YPBM, MC as YPMC, TYMC, GG as YPGG, JXMC, CDMC, "
                                          "SCCJ, YXQX from BM_YP where BYFS = ? "
                                          "and BM not in (select YPBM from GSP_ZDYHPZ where YPBM <> '' and "
                                          "BMBM like ? escape '!') order by BM",
                                          {"重点养护", beginningWith(department)}, "BM_YP");
        Dataset varieties = Dataset::ofTable("GSP_ZDYHPZ");
        for (int i = 0; i < drugs.count(); ++i) {
            const Row variety = varieties.append();
            copyFitting(variety, drugs.at(i), drugs.columns());
            for (const char* person : {"YHR", "SHR", "CZY"})
                variety.set(person, FormDM->UserName);
            variety.set("QDRQ", FormDM->BusinessDate);
            variety.set("BMBM", department);
            variety.set("BMMC", name);
        }
        varieties.apply(transaction);
    });
}
