/*
 * Derives a year of further documents from the generated receipts and sales by copying rows within
 * the database. Each step names its chosen documents with their new numbers in a table or
 * subquery, and copyRows turns them into rows of another kind. Payments are drawn from the
 * deliveries, and vouchers come last because they number the documents of the other steps too.
 * bench_day, bench_receipt and bench_sale must still exist on the connection.
 */
#include "benchmark/data/lastyear.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"

namespace {

using Expressions = QMap<QString, QString>; // by column

// A row for each row S of the source that the table C names in its column `source`. It gets C's number, the
// given expressions, and otherwise what both tables have.
void copyRows(Database& database, const QString& target, const QString& source, const QString& chosen,
              Expressions values) {
    const Catalogue& catalogue = Catalogue::instance();
    // A QMap is sorted by key, so its keys and values come out in the same order and each
    // expression meets its column. A column that the source lacks and no expression names is left
    // out and gets its default.
    values.insert("ID", "C.ID");
    for (const Column& column : catalogue.table(target)->columns)
        if (!values.contains(column.name) && catalogue.column(source, column.name))
            values.insert(column.name, "S." + column.name);
    database.execute(QString("insert into %1 (%2) select %3 from %4 C join %5 S on S.ID = C.source")
                         .arg(target, values.keys().join(", "), values.values().join(", "), chosen, source));
}

// Adds the lines of the documents that a table names to their batches.
void addToStock(Database& database, const QString& kind, const QString& chosen, const QString& value) {
    // Lines are summed for each batch first, since an update applies only one joined row to a
    // target row: of two lines with 5 pieces, one would be lost.
    database.execute(
        QString("update KC_KCDTB set KCSL = KCSL + X.SL, KYSL = KYSL + X.SL, KCJE = round(KCJE + X.JE, 2) "
                "from (select M.CKBM, M.YPBM, M.SCPH, sum(M.SL) as SL, sum(M.%3) as JE from %2 C "
                "join %1_MX M on M.ID = C.ID group by M.CKBM, M.YPBM, M.SCPH) X "
                "where X.CKBM = KC_KCDTB.CKBM and X.YPBM = KC_KCDTB.YPBM and X.SCPH = KC_KCDTB.SCPH")
            .arg(kind, chosen, value));
}

// Every first receipt is ordered and delivered once more, five of each batch, on account.
void addDeliveries(Database& database) {
    const QString number = "|| substr(R.ID, 7, 6) || substr(cast(10001 + R.n % 10 as text), 2)";
    // Receipt 237 is delivered again on day 739 - 237 * 365 / 1000 = 653 and paid on day 683.
    // Where thirty days reach past yesterday, as for receipts 0 to 82, the left join leaves paid
    // null. At most three deliveries share a day, so R.n % 10 keeps their numbers apart.
    database.execute("create temp table bench_delivery as select R.ID as source, D.code " + number +
                     " as ID, D.opening as RQ, P.code " + number +
                     " as payment, P.opening as paid, "
                     "T.total from bench_receipt R join (select ID, round(sum(5 * DJ), 2) as total "
                     "from RKD_MX group by ID) T on T.ID = R.ID "
                     "join bench_day D on D.n = (select max(n) from bench_day) - R.n * 365 / 1000 "
                     "left join bench_day P on P.n = D.n + 30");
    const QString amount = "round(5 * S.DJ, 2)", settled = "case when C.paid is null then 0 else C.total end";
    const Expressions lines{{"SL", "5"}, {"SS", "5"}, {"JE", amount}, {"HJ", amount}};
    const Expressions header{{"RQ", "C.RQ"},     {"ZSL", "500"},     {"ZSS", "500"},
                             {"ZJE", "C.total"}, {"ZHJ", "C.total"}, {"XJS", "0"}};
    const auto copy = [&](const char* target, const char* source, Expressions values,
                          const Expressions& own) {
        // On a shared column the document's own expression replaces the common one.
        values.insert(own);
        copyRows(database, target, source, "bench_delivery", values);
    };
    copy("DHD_MX", "RKD_MX", lines, {{"YDSL", "5"}, {"WDSL", "0"}});
    copy("DHD_ZB", "RKD_ZB", header, {{"YJS", "0"}, {"EJS", "0"}, {"YY", "'T'"}, {"ZY", "'采购订货'"}});
    // Reads and writes one table, but only first receipts are named as source, so the new rows
    // aren't copied again.
    copy("RKD_MX", "RKD_MX", lines, {});
    // Order and delivery have the same number, so C.ID serves as the link too.
    copy("RKD_ZB", "RKD_ZB", header,
         {{"YJS", "C.total"}, {"EJS", settled}, {"WJS", "C.total - " + settled}, {"ID_DHD", "C.ID"}});
    // Joins by the new numbers, so the delivered lines must be stored before it.
    addToStock(database, "RKD", "bench_delivery", "JE");
}

// Each delivery is paid after thirty days.
void addPayments(Database& database) {
    database.execute("create temp table bench_payment as select ID as source, source as origin, "
                     "payment as ID, paid as RQ, total from bench_delivery where paid is not null");
    copyRows(database, "FKD_ZB", "RKD_ZB", "bench_payment",
             {{"RQ", "C.RQ"}, {"YSE", "0"}, {"YFE", "C.total"}, {"ZY", "'付款'"}});
    copyRows(database, "FKD_MX", "RKD_ZB", "bench_payment",
             {{"XH", "1"},
              {"DJLX", "'采购入库单'"},
              {"DJID", "S.ID"},
              {"DJRQ", "S.RQ"},
              {"EJS", "0"},
              {"WJS", "C.total"},
              {"XJS", "C.total"}});
    // The deliveries got no rows in RKD_JS, so the way of paying comes from the first receipt,
    // kept as origin.
    copyRows(database, "FKD_JS", "RKD_JS", "(select origin as source, ID, total from bench_payment)",
             {{"JSJE", "C.total"}});
    // Only unpaid deliveries raise the sum, as WJS is 0 for the paid ones.
    database.execute("update BM_WLDW set YINFYE = coalesce(YINFYE, 0) + X.owed, "
                     "WLYE = coalesce(WLYE, 0) - X.owed from (select DWBM, round(sum(WJS), 2) as owed "
                     "from RKD_ZB where ID_DHD <> '' group by DWBM) X where X.DWBM = BM");
}

// One in a hundred sales comes back at once. None of these was a member's.
void addReturns(Database& database, const QDate& since) {
    // n % 100 = 2 implies n % 5 = 2, and such sales went to customer 40001. A return keeps the
    // sale's number in tables of its own.
    database.execute("create temp table bench_return as select ID as source, ID from bench_sale "
                     "where n % 100 = 2 and RQ >= '" +
                     since.toString(Qt::ISODate) + "'");
    copyRows(database, "XTD_ZB", "XSD_ZB", "bench_return", {{"ZY", "'销售退货'"}});
    copyRows(database, "XTD_MX", "XSD_MX", "bench_return", {});
    copyRows(database, "XTD_JS", "XSD_JS", "bench_return", {});
    addToStock(database, "XTD", "bench_return", "XSCB");
}

// Every tenth sale has a prescription, every twentieth was ordered before.
void addPapersOfSales(Database& database, const QDate& since) {
    // Writes each chosen sale's own number into its link column and returns the choice as a
    // subquery for copyRows, so that the paper and the sale have the same number.
    const auto salesWith = [&](const QString& link, const QString& which) {
        const QString sales = "(select ID as source, ID from bench_sale where " + which + " and RQ >= '" +
                              since.toString(Qt::ISODate) + "')";
        database.execute(
            QString("update XSD_ZB set %1 = ID where ID in (select ID from %2 C)").arg(link, sales));
        return sales;
    };
    const QString prescribed = salesWith("ID_CFD", "n % 10 = 1"), ordered = salesWith("ID_DHD", "n % 20 = 5");
    copyRows(database, "CFD_ZB", "XSD_ZB", prescribed,
             {{"XM", "S.DWMC"}, {"CFYS", "'何志平'"}, {"SFYS", "'林秀琴'"}, {"SFZT", "'4'"}, {"YY", "'T'"}});
    copyRows(database, "CFD_MX", "XSD_MX", prescribed, {});
    copyRows(database, "XDD_ZB", "XSD_ZB", ordered,
             {{"YJS", "0"}, {"XJS", "0"}, {"EJS", "0"}, {"ZY", "'销售订货'"}});
    copyRows(database, "XDD_MX", "XSD_MX", ordered, {{"YFSL", "S.SL"}, {"WFSL", "0"}});
}

// --- vouchers

// One line of a voucher, of the header S.
struct Entry {
    // These are pieces of SQL, so a constant brings its own quotes.
    QString amount;
    QString first, second, name; // the account
};
struct VoucherKind {
    QString kind, title, suffix;
    Entry debit, credit;
};

QList<VoucherKind> voucherKinds() {
    const auto paid = [](const QString& amount) {
        const QString method = "(select %1 from BM_JSFS where BM = S.JSFSBM)";
        return Entry{amount, method.arg("KM1BM"), method.arg("KM2BM"), method.arg("KMQC")};
    };
    const auto stock = [](const QString& amount) {
        return Entry{amount, "'1243'", "'1243' || S.BMBM", "'库存商品 - ' || S.BMMC || '(' || S.BMBM || ')'"};
    };
    const Entry revenue{"S.ZJE", "'5101'", "'5101001'", "'主营业务收入 - 商品销售收入'"},
        cost{"S.ZCB", "'5401'", "''", "'主营业务成本'"},
        owed{"S.ZJE", "'2121'", "'2121' || S.DWBM", "'应付账款 - ' || S.DWMC || '(' || S.DWBM || ')'"};
    // A sale has two vouchers, one for revenue and one for cost, and a return swaps the sides of
    // both.
    return {{"XSD", "销售出库单", "-1", paid("S.XJS"), revenue},
            {"XSD", "销售出库单", "-2", cost, stock("S.ZCB")},
            {"XTD", "销售退货单", "-1", revenue, paid("S.XJS")},
            {"XTD", "销售退货单", "-2", stock("S.ZCB"), cost},
            {"RKD", "采购入库单", "", stock("S.ZJE"), owed},
            {"FKD", "付款单", "", owed, paid("S.ZJE")}};
}

// As the accountant makes them, each evening; one by one that would take minutes.
void addVouchers(Database& database, const QDate& since) {
    QStringList documents;
    for (const char* kind : {"XSD", "XTD", "RKD", "FKD"})
        documents << QString("select '%1' as kind, ID from %1_ZB where RQ >= '%2'")
                         .arg(kind, since.toString(Qt::ISODate));
    // The count starts again for each date, the first six characters of a number: the third
    // document of a day gets these and then 0008900003. Ordering by kind and ID settles the turn
    // where a return has its sale's number.
    database.execute(
        "create temp table bench_voucher as select kind, ID as source, substr(ID, 1, 6) || '00089' "
        "|| substr(cast(100000 + row_number() over (partition by substr(ID, 1, 6) "
        "order by kind, ID) as text), 2) as PZH from (" +
        documents.join(" union all ") + ") D");
    for (const VoucherKind& is : voucherKinds()) {
        const QString source = is.kind + "_ZB",
                      chosen = QString("(select source, PZH, PZH || '%2' as ID from bench_voucher "
                                       "where kind = '%1')")
                                   .arg(is.kind, is.suffix);
        // The voucher with -2 belongs to the same documents as the one with -1, which has stored
        // PZH already.
        if (is.suffix != "-2")
            database.execute(
                QString("update %1 set PZH = C.PZH from %2 C where C.source = %1.ID").arg(source, chosen));
        copyRows(database, "JZPZ_ZB", source, chosen,
                 {{"RQ", "date(S.RQ)"},
                  {"DJLX", "'" + is.kind + "'"},
                  {"DJMC", "'" + is.title + "'"},
                  {"DJID", "S.ID"}});
        // Two lines come from one header, debit in JFJE and credit in DFJE. A generated sale
        // balances because ZJE and XJS were stored with the same total. KMBM falls back to the
        // first account where the second is empty, as for 5401.
        for (const auto& [line, side, entry] : {std::tuple("1", "JFJE", is.debit), {"2", "DFJE", is.credit}})
            copyRows(database, "JZPZ_MX", source, chosen,
                     {{"XH", line},
                      {side, entry.amount},
                      {"KM1BM", entry.first},
                      {"KM2BM", entry.second},
                      {"KMBM", QString("coalesce(nullif(%1, ''), %2)").arg(entry.second, entry.first)},
                      {"KMQC", entry.name},
                      {"DWBM", entry.first == "'2121'" ? "S.DWBM" : "''"}});
    }
}

} // namespace

void addLastYear(Database& database) {
    // Reaches back to day 375 of the calendar, which is also the day of the oldest delivery.
    const QDate since = FormDM->BusinessDate.addDays(-365);
    addDeliveries(database);
    addPayments(database);
    addReturns(database, since);
    addPapersOfSales(database, since);
    addVouchers(database, since);
}
