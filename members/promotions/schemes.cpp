/*
 * Keeps the gift promotions of one department in BM_ZPCX in step with YP_ZPCX, which lists the
 * drugs of each scheme, and puts a scheme's terms into words. openDepartment() fixes the
 * department, and fillNew() and store() later read it back as the parent's code. Saving carries
 * renamed and removed schemes over to the drug list in the same transaction. The free functions
 * below change that list directly and need no open rows.
 */
#include "members/promotions/schemes.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"

#include <QRegularExpression>

QString schemeDepartment(const QString& chosen) {
    return chosen == "%" ? "ALL" : chosen;
}

SchemeRows::SchemeRows() : CodeRows({.table = "BM_ZPCX", .title = "赠品促销方案", .required = {"BM"}}) {
    openDepartment("ALL");
}

void SchemeRows::openDepartment(const QString& department) {
    // QY_FLAG "T" leaves out schemes that are out of use. fillNew() and store() both have to allow
    // for codes that exist in the table but not among these rows.
    open({.code = department, .common = {{"BMBM", department}, {"QY_FLAG", "T"}}});
}

void SchemeRows::fillNew(const Row& row, const CodeNode& place) const {
    CodeRows::fillNew(row, place);
    const QString& department = parent().code;
    QString greatest; // schemes that are out of use keep their codes, and are not among the rows
    // Rows added but not yet saved are unknown to the table, so their greatest code is passed on
    // as .after. Otherwise two rows added before a save could get the same code. The new row
    // itself is left out of the comparison.
    for (int i = 0; i < rows.count(); ++i)
        if (!(rows.at(i) == row) && isGreaterCode(rows.at(i).text("BM"), greatest))
            greatest = rows.at(i).text("BM");
    row.set("BM", NextCode({.table = is.table,
                            .firstSuffix = "01",
                            .column = "BMBM",
                            .value = department,
                            .after = greatest}));
    row.set("BMMC", department == "ALL" ? "全部" : LookupName("BM_BM", department));
    row.set("QSSJ", FormDM->BusinessDate);
    row.set("JZSJ", FormDM->BusinessDate);
}

QString SchemeRows::fault(const RowView& row) const {
    return row.isEmpty("BM") ? "当前行[编码]还没有填呢！" : QString();
}

void SchemeRows::store(Transaction& transaction) {
    const QString& department = parent().code;
    // Renames come first. If 0101 became 0105, its drugs are moved to 0105 here; left under 0101,
    // they would be removed by the delete below, which no longer finds that code. New rows have no
    // stored code and nothing to move.
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView row = rows.at(i); !row.isNew() && row.stored("BM") != row.value("BM"))
            transaction.database().execute("update YP_ZPCX set ZPCX = ? where BMBM = ? and ZPCX = ?",
                                           {row.value("BM"), department, row.stored("BM")});
    rows.apply(transaction);
    // Compares with the whole of BM_ZPCX rather than the loaded rows, so the drugs of schemes that
    // are out of use stay listed.
    transaction.database().execute(
        "delete from YP_ZPCX where BMBM = ? and ZPCX not in (select BM from BM_ZPCX)", {department});
}

void SchemeRows::setGift(const Row& scheme, const RowView& drug) {
    // Each pair is the scheme's field and the drug's field it is filled from. Without a drug the
    // same fields are emptied, so no part of an earlier gift stays behind.
    const std::pair<const char*, const char*> copies[] = {
        {"ZPBM", "BM"}, {"ZPMC", "MC"}, {"ZPGG", "GG"}, {"JXMC", "JXMC"}, {"SCCJ", "SCCJ"}, {"JLDW", "JLDW"}};
    for (const auto& [field, source] : copies)
        scheme.set(field, drug ? drug.text(source) : QString());
    // A new gift starts with a quantity of 1, even if another quantity was entered for the
    // previous one. Without a gift the quantity is null, not 0.
    scheme.set("ZPSL", drug ? QVariant(1) : QVariant());
}

void SchemeRows::clearRewards(const Row& scheme) {
    for (const char* field : {"MZSL", "MZJE", "ZSSL", "ZSJE"})
        scheme.set(field, QVariant());
    setGift(scheme, {});
}

QString termsOf(const RowView& scheme) {
    const auto number = [&](const QString& field) { return ShortestNumber(scheme.number(field)); };
    QStringList reached;
    // Tiers without an amount are skipped. JE1 100 with ZS1 10 and JE2 200 with ZS2 25 give
    // "满100元减10元，满200元减25元".
    if (scheme.text("LX") == "1") {
        for (const QString tier : {"1", "2", "3"})
            if (scheme.number("JE" + tier) > 0)
                reached << "满" + number("JE" + tier) + "元减" + number("ZS" + tier) + "元";
        return reached.join("，");
    }
    if (scheme.number("MZSL") > 0)
        reached << "满" + number("MZSL") + "件";
    if (scheme.number("MZJE") > 0)
        reached << "满" + number("MZJE") + "元";
    // Names one reward, the first that is filled in this order: own drug, rate, sum, other drug.
    // With ZSSL 1 and ZSJE 5 the text ends in "送本品1" and the 5 isn't mentioned. A rate of 0.1 is
    // printed as "减10%".
    const QString given = scheme.number("ZSSL") > 0 ? "送本品" + number("ZSSL")
                          : scheme.number("ZSZK") > 0
                              ? "减" + ShortestNumber(scheme.number("ZSZK") * 100) + "%"
                          : scheme.number("ZSJE") > 0 ? "减" + number("ZSJE") + "元"
                          : scheme.isEmpty("ZPBM")    ? QString()
                                                      : "送[" + scheme.text("ZPMC") + "]" + number("ZPSL");
    return reached.join("或") + given;
}

void addToScheme(const QString& department, const QString& scheme, const QStringList& drugs) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        // Each drug adds three values in the order of the columns, to match its three marks: two
        // drugs make six values. A drug already in the scheme is passed over by the conflict
        // clause and doesn't undo the rest.
        for (const QStringList& group : inGroups(drugs)) {
            QVariantList values;
            for (const QString& drug : group)
                values << department << scheme << drug;
            transaction.database().execute("insert into YP_ZPCX (BMBM, ZPCX, YPBM) values " +
                                               QStringList(group.size(), marksFor(3)).join(", ") +
                                               " on conflict do nothing",
                                           values);
        }
    });
    if (drugs.size() > 1000) // or a server goes on taking the table for as small as it was
        FormDM->MainConnection->execute("analyze YP_ZPCX");
}

void removeFromSchemes(const QString& department, const QStringList& drugs) {
    // By both columns for each drug, or a server that takes the table for small walks the whole department
    // for every group.
    FormDM->MainConnection->write([&](Transaction& transaction) {
        for (const QString& drug : drugs)
            transaction.database().execute("delete from YP_ZPCX where BMBM = ? and YPBM = ?",
                                           {department, drug});
    });
}

QString daysOfMonth(const QString& typed) {
    QStringList days;
    // Splits at commas and white space, both of either width. Empty pieces are dropped, so "01，
    // 15" gives two pieces, and an empty text gives an empty result.
    for (const QString& piece : typed.split(QRegularExpression("[,，\\s　]"), Qt::SkipEmptyParts)) {
        const int day = piece.toInt();
        // Text that isn't a number becomes 0 in toInt() and fails the range. The test of the first
        // character also refuses "+5", which toInt() would accept.
        if (day < 1 || day > 31 || !piece.front().isDigit())
            throw CheckFailure("[适用每月的某一天]只能填写1到31，请用逗号分隔每一天！");
        // Written back from the number, so "01" becomes "1". Order and repetitions stay as typed.
        days << QString::number(day);
    }
    return days.join(',');
}
