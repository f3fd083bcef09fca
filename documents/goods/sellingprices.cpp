/*
 * Settles which selling prices a line shows, finds those that the user has changed, and writes
 * them back. A line keeps each price beside its _OLD twin, and the difference between the two is
 * the only sign of a change. From those differences come the lists of changes, which the questions
 * and notes to the user are made of, and which are finally written under lock to the drug or to
 * one department's own row. A 0 in such a row stands for the drug's price throughout.
 */
#include "documents/goods/sellingprices.h"

#include "core/data/groupupdate.h"
#include "core/rules/context.h"
#include "documents/asker.h"
#include "documents/booking.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/prices.h"

// The loops over prices all run through this list. A row in YP_Price that held only a price
// missing here would count as empty and be removed.
const QStringList sellingPrices = {"PFJ", "LSJ", "HYJ", "P1", "P2", "P3", "P4", "P5"};

const QList<std::pair<QString, QString>> markups = {{"FD_PFJ", "PFJ"}, {"FD_LSJ", "LSJ"}, {"FD_HYJ", "HYJ"},
                                                    {"FD1", "P1"},     {"FD2", "P2"},     {"FD3", "P3"},
                                                    {"FD4", "P4"},     {"FD5", "P5"}};

bool isMarkedUp(const RowView& drug, const QString& price) {
    const auto markup = std::ranges::find(markups, price, &std::pair<QString, QString>::second);
    // Without the option no price is marked up, and a markup of 0 leaves the price to be entered
    // by hand or kept.
    return FormDM->JG_AUTO && markup != markups.end() && drug.number(markup->first) != 0;
}

double priceInForce(const RowView& own, const RowView& drug, const QString& price) {
    // With own prices PFJ 0 and LSJ 12 and the drug's at 8 and 10, the department sells at PFJ 8
    // and LSJ 12. A missing own row gives the drug's prices.
    return own && own.number(price) != 0 ? own.number(price) : drug.number(price);
}

namespace {

Dataset ownPrices(const QString& department, const QVariantList& drugs) {
    QList<QVariantList> keys;
    for (const QVariant& drug : drugs)
        keys << QVariantList{department, drug};
    // Without a department the result is empty and nothing is read, so callers fall back to the
    // drug's prices.
    return department.isEmpty() ? Dataset() : keyedRows(*FormDM->MainConnection, "YP_Price", keys);
}

} // namespace

void takeSellingPrices(const Row& line, const RowView& drug, const QString& department) {
    const Dataset own = ownPrices(department, {drug.value("BM")});
    // Price and twin get the same value, so that the line starts out unchanged. Lines differ in
    // the columns they have, hence the test of each.
    for (const QString& price : sellingPrices)
        for (const QString& field : {price, price + "_OLD"})
            if (line.has(field))
                line.set(field, priceInForce(own.isEmpty() ? RowView() : own.at(0), drug, price));
}

void followSellingPrices(Dataset& lines, const QString& department, int first) {
    QVariantList codes;
    QList<QVariantList> keys;
    for (int i = first; i < lines.count(); ++i) {
        codes << lines.at(i).text("YPBM");
        keys << QVariantList{codes.last()};
    }
    Dataset drugs = keyedRows(*FormDM->MainConnection, "BM_YP", keys), own = ownPrices(department, codes);
    // Drugs that aren't found have no entry here, and their lines stay as they are.
    const QHash<QString, Row> drugOf = rowsByKey(drugs, "BM"), ownOf = rowsByKey(own, "YPBM");
    for (int i = first; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const QString key = keyText({line.text("YPBM")});
        if (line.has("JJ") && drugOf.contains(key))
            line.set("JJ", drugOf[key].value("JJ"));
        for (const QString& price : sellingPrices) {
            if (!line.has(price) || !drugOf.contains(key))
                continue;
            const double inForce = priceInForce(ownOf.value(key), drugOf[key], price);
            // This must be compared before the twin is overwritten below. With 12 now in force, a
            // line at 10 over 10 becomes 12 over 12; one that the user set to 11 over 10 becomes
            // 11 over 12 and still counts as changed.
            if (line.number(price) == line.number(price + "_OLD"))
                line.set(price, inForce);
            line.set(price + "_OLD", inForce);
        }
    }
}

QList<PriceChange> changedPrices(const RowView& line, int position) {
    QList<PriceChange> changes;
    for (const QString& price : sellingPrices)
        if (const double before = line.number(price + "_OLD"), after = line.number(price); before != after)
            changes << PriceChange{position, line.text("YPBM"), price, before, after};
    return changes;
}

QList<PriceChange> changedPrices(const Dataset& lines) {
    QList<PriceChange> changes;
    for (int i = 0; i < lines.count(); ++i)
        changes += changedPrices(lines.at(i), i);
    return changes;
}

QStringList heldByPromotions(const QString& department, const QList<PriceChange>& changes) {
    QVariantList codes;
    for (const PriceChange& change : changes)
        codes << change.drug;
    // Both end days belong to the promotion.
    Condition running{"Z.SH = 'T' and Z.SSSJ1 <= ? and Z.SSSJ2 >= ?",
                      {FormDM->BusinessDate, FormDM->BusinessDate}};
    // Without a department the promotions of all of them are searched, since a change of the
    // drug's own price reaches every one.
    if (!department.isEmpty())
        running += promotionsFor(department);
    QStringList names;
    for (const Listed& list : listed(*FormDM->MainConnection, codes)) {
        // The sorting decides which row stands for a drug: the newest promotion comes last, and
        // within it the line with the lowest XH.
        Dataset held = FormDM->MainConnection->select(
            "select M.* from CXD_MX M join CXD_ZB Z on Z.ID = M.ID where M.YPBM in " + list.sql + " and " +
                running.sql + " order by Z.RQ, Z.ID, M.XH desc",
            list.values + running.values, "CXD_MX");
        const QHash<QString, Row> heldOf = rowsByKey(held, "YPBM"); // the newest promotion counts
        // Changes whose drug isn't in this part of the list find no row and are passed over. A
        // promotion price of 0 holds nothing, and neither does one that equals the new price.
        for (const PriceChange& change : changes)
            if (const RowView line = heldOf.value(keyText({change.drug}));
                line && line.number(change.price) > 0 && line.number(change.price) != change.after)
                names << line.text("YPMC");
    }
    names.removeDuplicates();
    return names;
}

QList<std::pair<QString, QString>> keptByDepartments(const QList<PriceChange>& changes) {
    QVariantList codes;
    QSet<QString> changed;
    for (const PriceChange& change : changes) {
        codes << change.drug;
        // Drug and price together, for a department's own PFJ doesn't matter when only the drug's
        // LSJ changes.
        changed << keyText({change.drug, change.price});
    }
    QList<std::pair<QString, QString>> kept;
    for (const Listed& list : listed(*FormDM->MainConnection, codes)) {
        const Dataset prices =
            FormDM->MainConnection->select("select P.*, B.MC as MC, Y.MC as YPMC from YP_Price P join BM_BM "
                                           "B on B.BM = P.BMBM join BM_YP Y on "
                                           "Y.BM = P.YPBM where P.YPBM in " +
                                               list.sql + " order by P.BMBM, P.YPBM",
                                           list.values, "YP_Price");
        for (int i = 0; i < prices.count(); ++i) {
            const RowView own = prices.at(i);
            // A row is listed once, however many of its prices are concerned.
            if (std::ranges::any_of(sellingPrices, [&](const QString& price) {
                    return own.number(price) != 0 && changed.contains(keyText({own.value("YPBM"), price}));
                }))
                kept.emplaceBack(own.text("MC"), own.text("YPMC"));
        }
    }
    return kept;
}

void tellKeptPrices(const QList<PriceChange>& changes, Asker& asker) {
    QStringList names;
    for (const auto& [department, drug] : keptByDepartments(changes))
        names << department + "：" + drug;
    if (!names.isEmpty())
        asker.inform("以下部门另定了售价，它们的售价不变：\n\n" + names.join("\n"));
}

void Concerned::add(const RowView& line, int position) {
    // Must be tested before the name is added, since an empty list is what marks the first line.
    if (names.isEmpty())
        first = position;
    if (!names.contains(line.text("YPMC")))
        names << line.text("YPMC");
}

QString priceQuestion(const QStringList& drugs, const QString& prices) {
    if (drugs.isEmpty())
        return {};
    // The number includes the drug that is named: three names give the first one and "等3种药品".
    // Callers therefore pass each name once.
    const QString more = drugs.size() > 1 ? QString("等%1种药品").arg(drugs.size()) : QString();
    return "[" + drugs.first() + "]" + more + prices + "，您确信要继续吗？";
}

QString lostPriceQuestion(const QStringList& drugs) {
    return priceQuestion(drugs, "的零售价将变为0");
}

StockQuestion tooLowQuestion(const QList<PriceChange>& changes) {
    QList<QVariantList> keys;
    for (const PriceChange& change : changes)
        keys << QVariantList{change.drug};
    Dataset drugs = keyedRows(*FormDM->MainConnection, "BM_YP", keys);
    const QHash<QString, Row> drugOf = rowsByKey(drugs, "BM");
    QStringList names;
    int first = -1;
    for (const PriceChange& change : changes)
        if (const Row drug = drugOf.value(keyText({change.drug}));
            drug && change.after > 0 && change.after < drug.number("ZDJ")) {
            // Set while the list is still empty, so it stays at the first line that is too low.
            first = names.isEmpty() ? change.line : first;
            names << drug.text("MC");
        }
    names.removeDuplicates();
    return {priceQuestion(names, "的售价低于最低售价，不能销售"), first};
}

namespace {

Dataset lockedPrices(Transaction& transaction, const QString& department, const QList<PriceChange>& changes) {
    QList<QVariantList> keys;
    for (const PriceChange& change : changes)
        keys << (department.isEmpty() ? QVariantList{change.drug} : QVariantList{department, change.drug});
    if (department.isEmpty())
        return lockedRows(transaction, "BM_YP", keys);
    // Read once for all rows rather than for each of them.
    const QVariant name = transaction.database().value("select MC from BM_BM where BM = ?", {department});
    return lockedRows(transaction, "YP_Price", keys, [&](const Row& row) { row.set("BMMC", name); });
}

void removeEmptyPrices(Dataset& own) {
    // Runs backwards because a removal moves up the rows behind it.
    for (int i = own.count() - 1; i >= 0; --i)
        if (std::ranges::all_of(sellingPrices,
                                [&](const QString& price) { return own.at(i).number(price) == 0; }))
            own.remove(own.at(i));
}

} // namespace

void changeSellingPrices(Transaction& transaction, const QString& department,
                         const QList<PriceChange>& changes, const QString& advice) {
    if (changes.isEmpty())
        return;
    // The drugs are locked even when only a department's prices change: the check and the
    // comparison below need the drug's price to hold still.
    Dataset drugs = lockedPrices(transaction, {}, changes), own;
    if (!department.isEmpty())
        own = lockedPrices(transaction, department, changes);
    // These rows write through to the two datasets, which is how the changes reach apply().
    const QHash<QString, Row> drugOf = rowsByKey(drugs, "BM"), ownOf = rowsByKey(own, "YPBM");
    QSet<QString> done;
    for (const PriceChange& change : changes) {
        const QString key = keyText({change.drug});
        const Row drug = drugOf.value(key), special = ownOf.value(key);
        // Goes by drug and price, so a second line for the drug may still change another of its
        // prices.
        if (!drug || done.contains(key + change.price))
            continue;
        done << key + change.price;
        // A department without one of its own sells at the drug's.
        const bool isDrugs = !department.isEmpty() && special.number(change.price) == 0;
        const double before = isDrugs ? drug.number(change.price) : change.before;
        // A refusal comes before anything is applied. If the line was entered over 10 and the
        // department's own price is 12 by now, the user is told of both.
        if (const double now = priceInForce(special, drug, change.price); now != before)
            throw LineRefusal(QString("[%1]的[%2]已由%3改为%4，")
                                      .arg(drug.text("MC"), drugs.column(change.price).caption)
                                      .arg(change.before)
                                      .arg(now) +
                                  advice,
                              change.line);
        if (department.isEmpty())
            drug.set(change.price, change.after);
        else
            special.set(change.price, change.after == drug.number(change.price) ? 0 : change.after);
    }
    drugs.apply(transaction);
    if (department.isEmpty())
        return;
    // Must come before apply(), so that rows left without a price of their own are deleted or
    // never written.
    removeEmptyPrices(own);
    own.apply(transaction);
}
