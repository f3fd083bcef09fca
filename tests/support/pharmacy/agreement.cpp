/*
 * Works out from the audited documents what the stored balances should be, and lists every place
 * where the two differ. A Term describes amounts as pieces of SQL; Comparison turns terms into
 * grouped queries, adds them up by place and compares the two sides. The compare functions below
 * only state which terms have to match. The last two read through the reports, which use the
 * program's open connection, so that is exchanged for their duration. An empty list means that
 * everything agrees.
 */
#include "tests/support/pharmacy/agreement.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "ledger/books/statements.h"
#include "reports/stock/movements.h"

#include <QScopeGuard>

namespace {

// Amounts by the place they belong to. Z is a document's header, M one of its lines.
struct Term {
    // SQL expressions whose values, joined by blanks, form the key: {"Z.ID", "M.YPBM"} may give
    // "17 A1". Both sides of a comparison need the same order.
    QStringList place;
    // amount is the expression to sum; from is all that follows the SQL word, conditions included.
    QString amount, from;
};
using Terms = QList<Term>;
using Figures = QMap<QString, double>;

// Collects the findings of all comparisons on one database, which it refers to and does not own.
class Comparison {
public:
    explicit Comparison(Database& database) : database(database) {}

    // Amounts of several terms that fall on the same place are added, so a balance can be put
    // together from many kinds of document. Keys are put in upper case, so codes that differ in
    // case alone count as one place.
    Figures sum(const Terms& terms) const {
        Figures figures;
        for (const auto& [place, amount, from] : terms) {
            // All three pieces are filled in by one arg call, so a % sign inside one of them is
            // not taken for a marker.
            const Dataset rows =
                database.select(QString("select cast(%1 as text) as PLACE, sum(%2) as JE from %3 group by 1")
                                    .arg(place.join(" || ' ' || "), amount, from));
            for (int i = 0; i < rows.count(); ++i)
                figures[rows.at(i).text("PLACE").toUpper()] += rows.at(i).number("JE");
        }
        return figures;
    }
    void expect(const QString& what, const Figures& found, const Figures& expected) {
        // Only the keys of the merged map matter. A place that one side lacks reads as 0 there, so
        // a missing row and a row of zero agree. Differences up to 0.00005 pass, as sums of
        // doubles are seldom exact.
        Figures places = found;
        places.insert(expected);
        for (const QString& place : places.keys())
            if (std::abs(found[place] - expected[place]) > 0.00005)
                findings << QString("%1 [%2]: %3, expected %4")
                                .arg(what, place, QString::number(found[place], 'g', 12),
                                     QString::number(expected[place], 'g', 12));
    }
    // With an empty list of expected terms every place should be 0, which is how rows that must
    // not exist are reported.
    void expect(const QString& what, const Term& found, const Terms& expected) {
        expect(what, sum({found}), sum(expected));
    }

    Database& database;
    QStringList findings;
};

// For "RKD" this gives "RKD_ZB Z where Z.SH = 'T' and 1 = 1". The default keeps the "and"
// complete; a condition containing "or" has to bring its own brackets.
QString audited(const QString& kind, const QString& condition = "1 = 1") {
    return QString("%1_ZB Z where Z.SH = 'T' and %2").arg(kind, condition);
}
// The part "ZB" joins the header to itself, so that goods named in a header can be read as M like
// any line.
QString auditedLines(const QString& kind, const QString& condition = "1 = 1", const QString& part = "MX") {
    return QString("%1_%3 M join %1_ZB Z on Z.ID = M.ID where Z.SH = 'T' and %2").arg(kind, condition, part);
}
Term minus(Term term) {
    // The brackets make the minus apply to the whole of a compound amount.
    term.amount = "-(" + term.amount + ")";
    return term;
}

// --- each document in itself

void compareParts(Comparison& books) {
    // Goes by the catalogue, so a new kind of document is covered as soon as its tables are listed
    // there.
    const Catalogue& catalogue = Catalogue::instance();
    for (const TableInfo& table : catalogue.tables()) {
        if (table.kind != "document" || !table.name.endsWith("_ZB"))
            continue;
        // RKD_ZB becomes RKD. Not every kind has both parts, hence the lookup below.
        const QString kind = table.name.chopped(3);
        for (const QString& part : {kind + "_MX", kind + "_JS"})
            if (catalogue.table(part))
                books.expect("rows without a header in " + part,
                             {{"ID"}, "1", part + " where ID not in (select ID from " + table.name + ")"},
                             {});
        // Kinds without a total in the header or a quantity in the lines have nothing to compare.
        if (table.column("ZSL") && catalogue.column(kind + "_MX", u"SL"))
            books.expect("total quantity of " + kind, {{"Z.ID"}, "Z.ZSL", audited(kind)},
                         {{{"Z.ID"}, "M.SL", auditedLines(kind)}});
    }
    // A negative quantity is allowed here; what is reported is a negative DJ, or an HJ whose sign
    // is opposite to that of SL.
    for (const QString kind : {"DHD", "RKD", "THD", "XDD", "XSD", "XTD"})
        books.expect("price below zero on " + kind,
                     {{"Z.ID"}, "1", auditedLines(kind, "(M.DJ < 0 or M.HJ * M.SL < 0)")}, {});
    // The payment rows of a document have to add up to the XJS in its header.
    for (const QString kind : {"RKD", "THD", "XSD", "XTD", "SRD", "ZCD"})
        books.expect("paid at once on " + kind, {{"Z.ID"}, "Z.XJS", audited(kind)},
                     {{{"Z.ID"}, "M.JSJE", auditedLines(kind, "1 = 1", "JS")}});
    // Counts codes marked as posted against codes whose document is audited, so a mark that is
    // missing and one left behind both show.
    for (const QString kind : {"RKD", "XSD", "XTD"})
        books.expect(
            "posted supervision codes of " + kind,
            {{"DJID"}, "1", QString("JG_JGDTB where SH = 'T' and DJLX = '%1'").arg(kind)},
            {{{"Z.ID"}, "1", "JG_JGDTB C, " + audited(kind, "C.DJID = Z.ID and C.DJLX = '" + kind + "'")}});
}

// --- stock

struct Goods {
    QString kind;
    // 1 when the document brings goods in, -1 when it takes them out.
    int sign;
    // By default the storehouse stands in the header and the value is JE; the table below
    // overrides this where the lines name the storehouse or another column holds the cost.
    QString storehouse = "Z.CKBM", value = "M.JE";
    // Lines whose CB is 'N' do not touch stock.
    QString department = "Z.BMBM", condition = "M.CB <> 'N'", part = "MX";

    // The key has the same four parts in the same order as stock() below. A department of type 科室
    // whose FL names another department is booked under that one; all others under themselves.
    Term term(const QString& amount) const {
        // A clinic has no stock of its own.
        const QString owner =
            QString("coalesce((select B.FL from BM_BM B where B.BM = %1 and B.LX = '科室' and "
                    "B.FL not in ('', '*')), %1)")
                .arg(department);
        return {{owner, storehouse, "M.YPBM", "M.SCPH"},
                QString("%1 * %2").arg(sign).arg(amount),
                auditedLines(kind, condition, part)};
    }
};

// Has a name of its own because the lent and borrowed balances start from it too.
const Goods openingStock{"QCKCD", 1, "M.CKBM"};
// A transfer appears twice: it leaves the sender when audited, at DBCB, and reaches the receiver
// at JE once YS is 'T'. CLD takes out the goods of its header and brings in its lines, while ASS
// does the opposite.
const Goods movedGoods[] = {
    openingStock,
    {"RKD", 1, "M.CKBM"},
    {"THD", -1, "M.CKBM"},
    {"XSD", -1, "M.CKBM", "M.XSCB"},
    {"XTD", 1, "M.CKBM", "M.XSCB"},
    {"DBD", -1, "Z.DCCKBM", "M.DBCB", "Z.DCBMBM"},
    {"DBD", 1, "Z.DRCKBM", "M.JE", "Z.DRBMBM", "M.CB <> 'N' and Z.YS = 'T'"},
    {"BSD", -1},
    {"BYD", 1},
    {.kind = "PDD", .sign = 1, .condition = "1 = 1"},
    {.kind = "CLD", .sign = -1, .condition = "1 = 1", .part = "ZB"},
    {.kind = "CLD", .sign = 1, .condition = "1 = 1"},
    {.kind = "ASS", .sign = 1, .condition = "1 = 1", .part = "ZB"},
    {"ASS", -1},
};

// Type 0 is a loan, type 1 its return.
Term loans(const QString& kind, int type) {
    return Goods{.kind = kind,
                 .sign = type == 0 ? 1 : -1,
                 .condition = QString("M.CB <> 'N' and Z.LX = '%1'").arg(type)}
        .term("M.SL");
}

// The order of the key has to match Goods::term, or no place would meet its counterpart.
Term stock(const QString& amount) {
    return {{"BMBM", "CKBM", "YPBM", "SCPH"}, amount, "KC_KCDTB"};
}

void compareStock(Comparison& books) {
    // TZD changes the value without moving goods, so it is added here and not to the quantities.
    Terms quantities, values{Goods{.kind = "TZD", .sign = -1, .condition = "1 = 1"}.term("M.JE")};
    for (const Goods& goods : movedGoods) {
        quantities << goods.term("M.SL");
        values << goods.term(goods.value);
    }
    books.expect("on hand", stock("KCSL"), quantities);
    books.expect("stock value", stock("KCJE"), values);
    // OCD of type 0 lends and ORD of type 1 brings that back. Borrowing is the mirror image: ORD
    // of type 0 adds and OCD of type 1 gives back.
    books.expect("lent", stock("JCSL"), {openingStock.term("M.JCSL"), loans("OCD", 0), loans("ORD", 1)});
    books.expect("borrowed", stock("JRSL"), {openingStock.term("M.JRSL"), loans("ORD", 0), loans("OCD", 1)});
    Term undelivered =
        Goods{.kind = "XDD", .sign = 1, .storehouse = "''", .condition = "M.CB <> 'N' and M.WFSL > 0"}.term(
            "M.WFSL");
    // Reserved goods have stock rows of their own, with an empty storehouse and the order's ID in
    // place of the batch.
    undelivered.place.last() = "Z.ID";
    books.expect("reserved", stock("YDSL"), {undelivered});
    // Compares columns of the same stock row: 9 on hand and 7 borrowed, with 2 lent and 3
    // reserved, leave 11 available.
    books.expect("available", stock("KYSL"),
                 {stock("KCSL"), stock("JRSL"), minus(stock("JCSL")), minus(stock("YDSL"))});
}

void compareOrders(Comparison& books) {
    for (const auto& [order, delivery, done, open] :
         {std::array<QString, 4>{"DHD", "RKD", "M.YDSL", "M.WDSL"}, {"XDD", "XSD", "M.YFSL", "M.WFSL"}}) {
        // Fixes the order's lines once, so that the done and open amounts are taken from the same
        // rows.
        const auto ordered = [from = auditedLines(order, "M.CB <> 'N'")](const QString& amount) {
            return Term{{"Z.ID", "M.YPBM"}, amount, from};
        };
        // Only drugs that are on the order count as its delivery; anything else sent along does
        // not change it.
        const QString isOrdered =
            QString("M.CB <> 'N' and M.YPBM in (select YPBM from %1_MX where ID = Z.ID_DHD)").arg(order);
        Terms delivered{{{"Z.ID_DHD", "M.YPBM"}, "M.SL", auditedLines(delivery, isOrdered)}};
        if (order == "DHD") // one that a receipt has generated was delivered by it
            delivered << Term{
                {"Z.ID", "M.YPBM"}, "M.SL", auditedLines(order, "M.CB <> 'N' and Z.ID_RKD <> ''")};
        books.expect("delivered of " + order, ordered(done), delivered);
        // Without an else the case gives null, which sum ignores: 10 ordered and 12 delivered
        // leave nothing open, not -2. A sales order with ZZ = 'T' has nothing open either.
        const QString left = QString("case when M.SL > coalesce(%1, 0)%2 then M.SL - coalesce(%1, 0) end")
                                 .arg(done, order == "XDD" ? " and Z.ZZ <> 'T'" : "");
        books.expect("undelivered of " + order, ordered(open), {ordered(left)});
        // When a drug stands on two lines, an excess on one must first fill the other, so an open
        // line beside an overfilled one is reported. sliced(2) cuts off the "M." so that the
        // column can be read from N.
        books.expect("open beside an excess in " + order,
                     {{"M.ID", "M.YPBM"},
                      "1",
                      QString("%1_MX M join %1_MX N on N.ID = M.ID and N.YPBM = M.YPBM where %2 > 0 and "
                              "N.%3 > N.SL")
                          .arg(order, open, done.sliced(2))},
                     {});
    }
}

void compareSources(Comparison& books) {
    // The original is read without asking for its audit, so returned quantities left on any of its
    // lines show up. A return line with LYXH of 0 refers to no source line.
    for (const auto& [original, back] : {std::pair("XSD", "XTD"), {"RKD", "THD"}})
        books.expect(QString("returned of ") + original,
                     {{"M.ID", "M.XH"}, "M.YTSL", QString("%1_MX M").arg(original)},
                     {{{"M.LYID", "M.LYXH"}, "M.SL", auditedLines(back, "M.LYXH > 0")}});
    // Reports each audited use of an SHD or YSD that another audited document uses as well.
    books.expect("documents that served twice",
                 {{"LYLX", "LYID"},
                  "1",
                  "GG_DJLY A where SH = 'T' and LYLX in ('SHD', 'YSD') and exists (select 1 from GG_DJLY B "
                  "where B.LYLX = A.LYLX and B.LYID = A.LYID and B.SH = 'T' and B.DJID <> A.DJID)"},
                 {});
    // As with the supervision codes, a link marked as audited and the audit of its document have
    // to agree in both directions.
    for (const QString kind : {"RKD", "SHD", "YSD", "THD", "XSD", "XTD"})
        books.expect(
            "sources of " + kind, {{"L.DJID"}, "1", "GG_DJLY L where L.SH = 'T' and L.DJLX = '" + kind + "'"},
            {{{"Z.ID"}, "1", "GG_DJLY L, " + audited(kind, "L.DJID = Z.ID and L.DJLX = '" + kind + "'")}});
}

// --- what is owed

struct Owed {
    // balance is a column of the partner table, opening the name under which QCWLD carries the
    // starting amount, and kinds the documents whose open amounts make up the rest.
    QString balance, opening;
    QStringList kinds;
};
const Owed owed[] = {{"YINSYE", "应收账款", {"XSD", "THD", "SRD"}},
                     {"YINFYE", "应付账款", {"RKD", "XTD", "ZCD"}},
                     {"YUSYE", "预收账款", {"XDD", "SKD"}},
                     {"YUFYE", "预付账款", {"DHD", "FKD"}}};

void compareOpenItems(Comparison& books) {
    // Each pair gives what a document leaves open before any settlement. For SKD and FKD that is
    // nothing unless BJ is 'T'.
    for (const auto& [kind, left] :
         std::initializer_list<std::pair<QString, QString>>{{"XSD", "Z.YJS - coalesce(Z.XJS, 0)"},
                                                            {"XTD", "Z.YJS - coalesce(Z.XJS, 0)"},
                                                            {"RKD", "Z.YJS - coalesce(Z.XJS, 0)"},
                                                            {"THD", "Z.YJS - coalesce(Z.XJS, 0)"},
                                                            {"SRD", "Z.ZJE - coalesce(Z.XJS, 0)"},
                                                            {"ZCD", "Z.ZJE - coalesce(Z.XJS, 0)"},
                                                            {"XDD", "Z.YJS"},
                                                            {"DHD", "Z.YJS"},
                                                            {"SKD", "case when Z.BJ = 'T' then Z.ZJE end"},
                                                            {"FKD", "case when Z.BJ = 'T' then Z.ZJE end"}}) {
        // Income and expenses may be unaudited while they are settled in part.
        const QString from = kind == "SRD" || kind == "ZCD" ? kind + "_ZB Z" : audited(kind);
        // With YJS 100, 30 paid at once and 20 settled later, WJS has to be 100 - 30 - 20 = 50.
        Terms expected{{{"Z.ID"}, left, from}};
        for (const char* settling : {"SKD", "FKD", "HXD"})
            expected << Term{{"M.DJID"}, "-M.XJS", auditedLines(settling, "M.DJLX = '" + kind + "'")};
        books.expect("open on " + kind, {{"Z.ID"}, "Z.WJS", from}, expected);
    }
    // What is left of an FSD line is its DTX less every audited TXD that names the same document
    // and KMBM.
    books.expect("unamortised", {{"Z.ID", "M.KMBM"}, "M.WTX", auditedLines("FSD")},
                 {{{"Z.ID", "M.KMBM"}, "M.DTX", auditedLines("FSD")},
                  {{"M.DJID", "M.KMBM"}, "-M.XTX", auditedLines("TXD")}});
}

// field is put into the query as an expression, so "-YINFYE" works as well as a plain column.
Term partners(const QString& field) {
    return {{"BM"}, field, "BM_WLDW"};
}
// Documents without a partner are left out, as no balance belongs to them.
Term ofPartner(const QString& kind, const QString& amount) {
    return {{"Z.DWBM"}, amount, audited(kind, "Z.DWBM <> ''")};
}
// Members are the partners with DWLX 3; the same document for another partner changes no card and
// no points.
Term ofMember(const QString& kind, const QString& amount) {
    return {{"Z.DWBM"}, amount, audited(kind, "Z.DWBM in (select BM from BM_WLDW where DWLX = 3)")};
}
Term opening(const QString& name, const QString& amount) {
    return {{"M.DWBM"}, amount, auditedLines("QCWLD", "M.KXLX = '" + name + "'")};
}

void comparePartners(Comparison& books) {
    for (const auto& [balance, name, kinds] : owed) {
        // Starts from the opening amount and adds what the documents still have open, not their
        // full totals, because settlements have already reduced WJS.
        Terms items{opening(name, "M.WJS")};
        for (const QString& kind : kinds)
            items << ofPartner(kind, "Z.WJS");
        // Money left on cards is held in advance for its owner, so it is part of this balance.
        if (balance == "YUSYE")
            items << partners("CARD_YE");
        books.expect("balance " + balance, partners(balance), items);
    }
    // Receivables and advances paid count for the partner's balance, payables and advances
    // received against it.
    books.expect("net balance", partners("WLYE"),
                 {partners("YINSYE"), partners("YUFYE"), partners("-YINFYE"), partners("-YUSYE")});
}

void compareMembers(Comparison& books, Points points) {
    // Sales less returns, used for the card, the points and the consumption alike.
    const auto sold = [](const QString& amount) {
        return Terms{ofMember("XSD", amount), ofMember("XTD", "-" + amount)};
    };
    books.expect("paid onto the card", partners("CARD_CZ"),
                 {opening("会员充值", "M.YJS"), ofMember("CZD", "Z.HJ")});
    books.expect("paid by card", partners("CARD_XF"), sold("Z.CZJE") << opening("会员充值", "M.EJS"));
    books.expect("left on the card", partners("CARD_YE"), {partners("CARD_CZ"), partners("-CARD_XF")});
    books.expect("points left", partners("SYJF"), {partners("LJJF"), partners("-DXJF")});
    // With AlsoTyped the documents do not account for all points, so the three comparisons below
    // are left out. That the points left equal earned less redeemed has been checked above
    // regardless.
    if (points == Points::AlsoTyped)
        return;
    books.expect("points earned", partners("LJJF"), sold("Z.BCJF") << opening("会员积分", "M.YJS"));
    books.expect("points redeemed", partners("DXJF"),
                 sold("Z.DXJF") << opening("会员积分", "M.EJS") << ofMember("DFD", "Z.DXJF"));
    books.expect("consumed", partners("LJXF"), sold("Z.YJS") << opening("累计消费", "M.WJS"));
}

// --- what the reports show

QDate lastDayOf(Database& database, const QString& table) {
    return database.select("select max(RQ) as RQ from " + table + " where SH = 'T'", {}, table)
        .at(0)
        .date("RQ");
}

void compareDrugLedgers(Comparison& books, const QStringList& wanted) {
    QStringList drugs = wanted;
    const Dataset stocked = books.database.select("select distinct YPBM from KC_KCDTB");
    for (int i = 0; i < stocked.count() && wanted.isEmpty(); ++i)
        drugs << stocked.at(i).text("YPBM");
    // Restricted to the same drugs as the ledger: otherwise every drug that was not asked for
    // would be reported as missing.
    const auto kept = [&](const QString& amount) {
        return books.sum(
            {{{"YPBM", "SCPH"}, amount, "KC_KCDTB where YPBM in ('" + drugs.join("', '") + "')"}});
    };
    // Stock is the sum of all movements, so the period has to leave none out.
    const Period days{theBeginning, QDate(9999, 1, 1)};
    Figures quantities, values;
    for (const QString& drug : drugs)
        for (const Movement& movement : movementsOf({.values = {{"YPBM", drug}}}, days)) {
            // Built by hand in the form that sum gives its keys, upper case included, since these
            // figures do not pass through it.
            const QString place = QString(drug + " " + movement.batch).toUpper();
            quantities[place] += movement.change().quantity;
            values[place] += movement.change().amount;
        }
    books.expect("quantity in the drug ledger", quantities, kept("KCSL"));
    books.expect("value in the drug ledger", values, kept("KCJE"));
}

void compareBooks(Comparison& books) {
    books.expect("debit of a voucher", {{"Z.ID"}, "M.JFJE", auditedLines("JZPZ")},
                 {{{"Z.ID"}, "M.DFJE", auditedLines("JZPZ")}});
    const QDate last = lastDayOf(books.database, "JZPZ_ZB");
    // Without an audited voucher there is no day to draw up a balance sheet for.
    if (!last.isValid())
        return;
    // Profit enters the sheet only when its month is closed.
    const double unclosed = books.database
                                .value("select sum(coalesce(M.DFJE, 0) - coalesce(M.JFJE, 0)) from " +
                                       auditedLines("JZPZ", "M.KM1BM like '5%'"))
                                .toDouble();
    const Dataset sheet = balanceSheet(last);
    // The last row of the sheet holds the totals.
    const RowView totals = sheet.at(sheet.count() - 1);
    const QString day = last.toString(Qt::ISODate);
    // Both sides carry the day as their only place, so exactly one figure is compared. Income of
    // 100 and expenses of 60 not yet closed add 40 to YE2.
    books.expect("assets in the balance sheet", Figures{{day, totals.number("YE1")}},
                 Figures{{day, totals.number("YE2") + unclosed}});
}

// Reports read the run's own connection, as far as its user may.
void asOpenAccountSet(Database& database, const std::function<void()>& read) {
    // Released rather than reset, so the connection in use survives the exchange.
    Database* const open = FormDM->MainConnection.release();
    // Runs on an exception too. The borrowed database belongs to the caller, so it has to be
    // released before the old connection returns, or reset would delete it. The options are loaded
    // again because they have to fit the connection put back.
    const QScopeGuard back([open] {
        std::ignore = FormDM->MainConnection.release();
        FormDM->MainConnection.reset(open);
        if (open)
            FormDM->LoadOptions();
    });
    FormDM->MainConnection.reset(&database);
    // Acts as the administrator, so that no missing right hides rows from the reports.
    actAs(AdministratorCode, database.now(), read);
}

} // namespace

// An empty ledgersOf means the ledgers of all drugs in stock; naming a few limits that comparison
// and leaves the others as they are.
QStringList disagreements(Database& database, Points points, const QStringList& ledgersOf) {
    Comparison books(database);
    compareParts(books);
    compareStock(books);
    compareOrders(books);
    compareSources(books);
    compareOpenItems(books);
    comparePartners(books);
    compareMembers(books, points);
    // The comparisons above pass the database on themselves; these two call report functions that
    // take none.
    asOpenAccountSet(database, [&] {
        compareDrugLedgers(books, ledgersOf);
        compareBooks(books);
    });
    return books.findings;
}
