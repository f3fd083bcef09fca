/*
 * Builds and runs the searches for drugs and partners, for a single entry in a document as well as
 * for lists. A Condition carries SQL text with its values; whoever joins two of them must append
 * the values in the order of the texts, since question marks are bound by position. FindDrugs
 * tries exact matches before parts of a text, and findDrugs adds the tests for stock and use and
 * runs the query. The list searches turn a field's caption into columns and let anyContains make
 * one comparison of them.
 */
#include "masterdata/lookup/search.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "masterdata/lookup/patterns.h"

namespace {

using Fields = QList<std::pair<QString, QString>>; // caption and column

// The order here is the order in the search box, behind the "全部" that captions() puts first. A
// column added here is searched under "全部" as well, so it must exist in BM_YP and hold no nulls.
const Fields drugFields = {{"编码", "BM"},       {"条码", "TM"},       {"名称", "MC"},
                           {"简拼", "JP"},       {"规格", "GG"},       {"剂型", "JXMC"},
                           {"通用名称", "TYMC"}, {"生产厂家", "SCCJ"}, {"货位编号", "HWBH"}};

Fields partnerFields(PartnerSearchKind kind) {
    Fields fields = {{"编码", "BM"}, {"名称", "MC"}, {"地址", "DZ"}, {"电话", "DH"},
                     {"手机", "SJ"}, {"传真", "CZ"}, {"简拼", "JP"}};
    // These two columns are not in BM_WLDW: a query that searches this kind has to join the cards.
    // PartnerSearchCondition therefore leaves them without the partner's alias.
    if (kind == PartnerSearchKind::Cards)
        fields << Fields{{"卡号", "CARD"}, {"状态", "STATE"}};
    if (kind == PartnerSearchKind::Members)
        fields << Fields{{"生日", "SR"}};
    return fields;
}

QStringList captions(const Fields& fields) {
    QStringList result = {"全部"};
    for (const auto& [caption, column] : fields)
        result << caption;
    return result;
}

// The columns behind a caption; all of them for "全部".
QStringList columnsOf(const Fields& fields, const QString& wanted) {
    QStringList columns;
    for (const auto& [caption, column] : fields)
        if (wanted == caption || wanted == "全部")
            columns << column;
    return columns;
}

// Drugs that the text names exactly.
Condition exactDrugs(const QString& text, DrugSearch::By by) {
    // Each case binds the text once for every question mark in its SQL. A supervision code is cut
    // to its first seven characters, which are looked for within ID. Text and Record share the
    // query after the switch, which leaves out the further bar codes of YP_YPDM.
    switch (by) {
    case DrugSearch::Code:
        return {"BM = ?", {text}};
    case DrugSearch::SupervisionCode:
        return {"ID like ? escape '!'", {containing(text.left(7))}};
    case DrugSearch::BarCode:
        return {"BM in (select BM from BM_YP where BM = ? union select BM from BM_YP where TM = ? "
                "union select YPBM from YP_YPDM where YPTM = ?)",
                {text, text, text}};
    case DrugSearch::Text:
    case DrugSearch::Record:
        break;
    }
    return {"BM in (select BM from BM_YP where BM = ? union select BM from BM_YP where TM = ?)",
            {text, text}};
}

Condition similarDrugs(const QString& text, DrugSearch::By by) {
    return anyContains(by == DrugSearch::Record ? QStringList{"JP", "PZWH", "MC"} : QStringList{"JP", "PZWH"},
                       text);
}

} // namespace

// Runs one drug search with the tests that the offer asks for. The condition comes by value
// because tests and their values are added to it here. Columns in it need no alias, as it ends up
// in a subquery over BM_YP alone.
static Dataset findDrugs(Condition condition, const DrugSearch& how, const QString& further = {}) {
    const bool limited = (how.offer == DrugSearch::InStock || how.offer == DrugSearch::InStockOrUnmanaged) &&
                         !FormDM->AllowNegativeStock;
    // This piece of SQL is used up to three times: for the amount SL, for drugs out of use and for
    // the stock test. Wherever it goes, stockValues must be added at the matching place, one value
    // or two depending on the storehouse.
    QString stock = "from KC_KCDTB K where K.YPBM = Y.BM and K.BMBM = ?";
    QVariantList stockValues = {how.department};
    if (!how.storehouse.isEmpty()) {
        stock += " and K.CKBM = ?";
        stockValues << how.storehouse;
    }
    if (limited)
        stock += " and K.KYSL > 0"; // what is reserved for others must not hide what is there

    QString columns = "Y.*" + further;
    QVariantList values;
    // Without a department there is no SL column at all, so callers that read it must have given
    // one. With one, a drug without any batch gets 0 instead of null.
    if (!how.department.isEmpty()) {
        columns += QString(", (select coalesce(sum(K.%1), 0) %2) as SL")
                       .arg(how.offer == DrugSearch::Counted ? "KCSL" : "KYSL", stock);
        values << stockValues;
    }

    // The department's stock decides whether a drug out of use is let in, and an amount in JRSL is
    // enough for that. Record without this flag adds no test of QY_FLAG, so it finds drugs in and
    // out of use alike.
    if (how.disabled) {
        condition.sql +=
            QString(" and (QY_FLAG = 'T' or exists (select 1 %1 and (K.KCSL <> 0 or K.JRSL <> 0)))")
                .arg(stock);
        condition.values << stockValues;
    } else if (how.by != DrugSearch::Record) {
        condition.sql += " and QY_FLAG = 'T'";
    }
    // The bracket keeps the "or" for unmanaged drugs from reaching the other tests. InStock gives
    // "and (exists (…))", InStockOrUnmanaged "and (CB_FLAG = 'N' or exists (…))".
    if (limited) {
        const QString unmanaged = how.offer == DrugSearch::InStockOrUnmanaged ? "CB_FLAG = 'N' or " : "";
        condition.sql += QString(" and (%1exists (select 1 %2))").arg(unmanaged, stock);
        condition.values << stockValues;
    } else if (how.offer == DrugSearch::Counted) {
        condition.sql += " and CB_FLAG <> 'N'";
    }
    // The inner query cuts to 200 by LB and BM before the outer one works out SL and the further
    // columns, so these are made for the chosen rows only. Both call the table Y, which lets the
    // same stock text work in either. The values for the column list come first because that list
    // stands before the condition.
    return FormDM->MainConnection->select(
        QString(
            "select %1 from BM_YP Y where BM in (select BM from BM_YP Y where %2 order by LB, BM limit 200) "
            "order by QY_FLAG desc, LB, BM")
            .arg(columns, condition.sql),
        values + condition.values, "BM_YP");
}

// A text that is exactly a code or bar code means that drug, whatever initials contain it: a till can't wait
// for a look at them all.
Dataset FindDrugs(const QString& text, const DrugSearch& how) {
    // Kept apart from the search below because it is needed again, without the tests for stock, to
    // see whether the drug exists at all.
    const Condition exact = exactDrugs(text, how.by);
    // Most drugs are in no promotion and clash with no other: a sale needn't ask for theirs then.
    const QString further =
        how.by == DrugSearch::BarCode
            ? ", (select 1 from YP_ZPCX where YPBM = Y.BM limit 1) as InScheme, "
              "(select 1 from GG_PWJJ where YPBM = Y.BM or JPBM = Y.BM limit 1) as Clashes"
            : "";
    const Dataset found = findDrugs(exact, how, further);
    // Workbooks keep bar codes as numbers, without the zeros that some begin with.
    static const QRegularExpression zeros("^0+(?=\\d{7})");
    // The pattern leaves at least seven digits: "0001234567" becomes "1234567", but "00012345"
    // loses just one zero and becomes "0012345". The shorter number is compared with bar codes
    // only, not with the drug's own code, and its result counts only when it has rows.
    if (found.isEmpty() && how.by == DrugSearch::BarCode && text.contains(zeros)) {
        const QString number = QString(text).remove(zeros);
        const Condition same{"BM in (select BM from BM_YP where TM = ? union "
                             "select YPBM from YP_YPDM where YPTM = ?)",
                             {number, number}};
        if (const Dataset shorter = findDrugs(same, how, further); !shorter.isEmpty())
            return shorter;
    }
    const bool typed = how.by != DrugSearch::Code && how.by != DrugSearch::SupervisionCode;
    // The last test matters when nothing was found: if an enabled drug has exactly this code, it
    // was held back by the offer, for instance for want of stock. The empty result is then
    // returned, instead of other drugs whose initials happen to contain the text.
    if (!found.isEmpty() || !typed || text.isEmpty() || how.byCodeOnly ||
        FormDM->MainConnection
            ->value("select 1 from BM_YP where QY_FLAG = 'T' and " + exact.sql + " limit 1", exact.values)
            .isValid())
        return found;
    // These rows come without InScheme and Clashes, even for a scanned bar code. Whoever reads
    // those columns must allow for their absence, which says nothing about promotions or clashes.
    Dataset similar = findDrugs(similarDrugs(text, how.by), how);
    if (const RowView meant = std::as_const(similar).find({{"JP", text}}))
        similar.setCurrent(meant); // most names that contain the initials of a herb are longer
    return similar;
}

// Finds partners by code and, unless an exact one is wanted, by parts of initials or phone
// numbers. An empty text is compared with the code only, so it doesn't list everybody.
Dataset FindPartners(const QString& text, const PartnerSearch& how) {
    Condition condition{"BM = ?", {text}};
    if (!how.exact && !text.isEmpty()) {
        const Condition similar =
            anyContains(how.phones ? QStringList{"JP", "DH", "SJ"} : QStringList{"JP"}, text);
        // The brackets make the test for QY_FLAG below apply to both halves; without them a code
        // match would escape it.
        condition = {"(BM = ? or " + similar.sql + ")", condition.values + similar.values};
    }
    if (!how.disabled)
        condition.sql += " and QY_FLAG = 'T'";
    // The text is bound once more for the "order by", behind all values of the condition. Sorting
    // the exact code to the front keeps it within the 200 rows however many others are similar.
    return FormDM->MainConnection->select(
        "select * from BM_WLDW where " + condition.sql +
            " order by case when BM = ? then 0 else 1 end, QY_FLAG desc, BM "
            "limit 200",
        condition.values + QVariantList{text}, "BM_WLDW");
}

// Gives the first partner of a type and creates one if there is none. The values made are code,
// name and initials in the order of the insert, and the type is added behind them.
static Dataset firstPartner(int type, const QVariantList& made) {
    Database& database = *FormDM->MainConnection;
    const QString first = "select * from BM_WLDW where DWLX = ? order by BM limit 1";
    const Dataset found = database.select(first, {type}, "BM_WLDW");
    if (!found.isEmpty())
        return found;
    // A code that is taken makes the insert do nothing rather than fail. The query is then
    // repeated: it finds the new row, or one that another workstation added meanwhile, or nothing
    // if the code belongs to a partner of another type.
    database.execute("insert into BM_WLDW (BM, MC, JP, DWLX, QY_FLAG) values (?, ?, ?, ?, 'T') "
                     "on conflict do nothing",
                     made + QVariantList{type});
    return database.select(first, {type}, "BM_WLDW");
}

Dataset FirstSupplier() {
    return firstPartner(1, {"10001", "我的供货商", "WDGHS"});
}

Dataset FirstCustomer() {
    return firstPartner(4, {"40001", "零散客户", "LSKH"});
}

// One comparison for all columns: many of them take a server half a second over fifty thousand rows.
Condition anyContains(const QStringList& columns, const QString& text) {
    // The empty condition has no SQL at all, so callers must look before they put an "and" in
    // front of it.
    if (text.isEmpty())
        return {};
    // The database knows capitals of a to z only, so it makes them on both sides.
    return {"upper(" + columns.join("||'|'||") + ") like upper(cast(? as text)) escape '!'",
            {containing(text)}};
}

QStringList DrugSearchFields() {
    return captions(drugFields);
}

QStringList DrugSearchColumns(const QString& field) {
    return columnsOf(drugFields, field);
}

Condition DrugSearchCondition(const QString& field, const QString& text) {
    const QStringList columns = DrugSearchColumns(field);
    const Condition found = anyContains(columns, text);
    // The further bar codes matter only when TM is among the columns, that is for "条码" and "全部".
    // They must equal the whole text, while the drug's own columns need only contain it.
    if (text.isEmpty() || !columns.contains("TM"))
        return found;
    return {"(" + found.sql + " or BM in (select YPBM from YP_YPDM where YPTM = ?))",
            found.values + QVariantList{text}};
}

Dataset OpenDrugSearch(const QString& field, const QString& text, bool enabledOnly) {
    const Condition found = DrugSearchCondition(field, text);
    QStringList tests;
    // The tests are gathered first because each of them may be missing, and "where" may appear
    // only if one is left. Only the first brings values with it.
    if (!found.sql.isEmpty())
        tests << found.sql;
    if (!hasOtherRight("SEE_ALL_YP"))
        tests << "BJ <> '*'";
    if (enabledOnly)
        tests << "QY_FLAG = 'T'";
    const QString where = tests.isEmpty() ? QString() : " where " + tests.join(" and ");
    // Without a text the condition is empty and has no values, so nothing is bound here. Otherwise
    // the text is bound once more, after the condition's values, to bring the drug with exactly
    // this code to the top.
    if (text.isEmpty())
        return FormDM->MainConnection->select("select * from BM_YP" + where + " order by BM limit 50", {},
                                              "BM_YP");
    return FormDM->MainConnection->select("select * from BM_YP" + where +
                                              " order by case when BM = ? then 0 else 1 end, BM limit 50",
                                          found.values + QVariantList{text}, "BM_YP");
}

// The same search on rows in memory. It sees only the columns of the row, so a further bar code
// from YP_YPDM isn't found here. An empty text returns an empty function, which must not be
// called.
std::function<bool(const RowView&)> DrugSearchFilter(const QString& field, const QString& text) {
    if (text.isEmpty())
        return {};
    // Columns and text are copied into the function, as it is used after this call has ended.
    return [columns = DrugSearchColumns(field), text](const RowView& row) {
        return std::any_of(columns.begin(), columns.end(), [&](const QString& column) {
            return row.text(column).contains(text, Qt::CaseInsensitive);
        });
    };
}

QStringList PartnerSearchFields(PartnerSearchKind kind) {
    return captions(partnerFields(kind));
}

// Puts the alias before the partner's own columns: with alias "W" the initials become W.JP, while
// CARD stays as it is. A query must therefore have just one table with a CARD and a STATE.
Condition PartnerSearchCondition(const QString& field, const QString& text, const QString& alias,
                                 PartnerSearchKind kind) {
    QStringList columns = columnsOf(partnerFields(kind), field);
    for (QString& column : columns)
        if (!alias.isEmpty() && column != "CARD" && column != "STATE")
            column.prepend(alias + ".");
    return anyContains(columns, text);
}

// The type stands first in the SQL and so first among the values. Unlike the drug list this one
// has no limit, and it includes partners out of use.
Dataset OpenPartnerSearch(const QString& field, const QString& text, int partnerType) {
    const Condition found = PartnerSearchCondition(field, text);
    return FormDM->MainConnection->select("select * from BM_WLDW where DWLX = ?" +
                                              (found.sql.isEmpty() ? "" : " and " + found.sql) +
                                              " order by BM",
                                          QVariantList{partnerType} + found.values, "BM_WLDW");
}
