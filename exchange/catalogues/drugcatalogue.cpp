/*
 * Loads, searches, edits and saves a drug list and links its rows with the drugs in BM_YP. A
 * CatalogueKind supplies the table and column names, so the same SQL and checks serve both lists.
 * Edits gather in rows and reach the list's table in save(), after check(), whereas map() writes
 * the drug's end of a link straight away through tellDrug(). The download bypasses rows and writes
 * SK_YPXX directly, so a DrugCatalogue loaded before it shows the new goods only after another
 * load().
 */
#include "exchange/catalogues/drugcatalogue.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "masterdata/lookup/patterns.h"

#include <QJsonObject>

// The names go into SQL through arg() as they stand, so they must be plain column names.
const CatalogueKind wholesalerCatalogue{.table = "SK_YPXX",
                                        .order = "spbh",
                                        .code = "spid",
                                        .searched = {"spbh", "sptm", "spmch", "zjm"},
                                        .drug = "ypbm",
                                        .inDrug = "SKBM",
                                        .required = {{"spmch", "商品名称"}, {"spid", "商品内码"}}};
const CatalogueKind insuranceCatalogue{.table = "YB_YPXX",
                                       .order = "YbCode",
                                       .code = "YbCode",
                                       .searched = {"YbName", "YbForm", "YbType"},
                                       .drug = "YdCode",
                                       .inDrug = "YBBM",
                                       .required = {{"YbCode", "编码"}, {"YbName", "名称"}}};

namespace {

// Takes the code away from other drugs before giving it to this one, so that one code doesn't stay
// with two drugs. An update that reaches no row means that the drug is gone.
void tellDrug(Database& database, const CatalogueKind& kind, const QString& drug, const QString& code) {
    database.execute(QString("update BM_YP set %1 = '' where %1 = ? and BM <> ?").arg(kind.inDrug),
                     {code, drug});
    if (!database.execute(QString("update BM_YP set %1 = ? where BM = ?").arg(kind.inDrug), {code, drug}))
        throw Failure("药品[" + drug + "]已不存在！");
}

void storeGoods(const QJsonObject& goods) {
    static const QStringList brought = {"spid",   "spbh",     "sptm",   "spmch",  "zjm",   "shpchd", "shpgg",
                                        "tongym", "shengccj", "pizhwh", "jixing", "youxq", "leibie", "lshj",
                                        "pifj",   "bzqts",    "yujts",  "jx",     "bzgg"};
    const auto textOf = [&](const QString& key) { return goods[key].toVariant().toString().trimmed(); };
    if (textOf("spid").isEmpty())
        throw Failure("时空软件的商品[" + textOf("spmch") + "]没有商品内码！");
    // Each item has a transaction of its own, so what was stored before a failure or a stop stays.
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Dataset stored;
        stored.open(transaction.database(), "SK_YPXX", "spid = ?", {textOf("spid")});
        const Row row = stored.isEmpty() ? stored.append() : stored.at(0);
        // ypbm isn't among the fields brought, so a mapping made here outlives a repeated
        // download.
        for (const QString& field : brought)
            row.set(field, textOf(field));
        if (row.isEmpty("ypbm")) // the drug may know its goods already
            row.set("ypbm", transaction.database()
                                .value("select BM from BM_YP where SKBM = ? order by BM", {textOf("spid")})
                                .toString());
        stored.apply(transaction);
    });
}

} // namespace

void matchCatalogue(Database& database, const CatalogueKind& kind) {
    // The order matters. First a row loses its drug if that drug names another listed row, then
    // rows take the drugs that name them, and last a drug without a code takes its row's. Say row
    // A names drug D, but D names row B: A is blanked, B gets D, and D keeps B. If B isn't listed,
    // A keeps D.
    for (const char* sql : {"update %1 set %2 = '' from BM_YP where BM = %2 and %4 <> '' and %4 <> %3 and %4 "
                            "in (select %3 from %1)",
                            "update %1 set %2 = BM from BM_YP where %4 = %3 and %4 <> ''",
                            "update BM_YP set %4 = %3 from %1 where BM = %2 and %4 = ''"})
        database.execute(QString(sql).arg(kind.table, kind.drug, kind.code, kind.inDrug));
}

// Only a reference to the kind is kept, so the kind must outlive the catalogue, as the two
// constants do.
DrugCatalogue::DrugCatalogue(const CatalogueKind& kind) : is(kind) {
    load();
}

void DrugCatalogue::load() {
    // Opening is followed by the last filter text, so a reload keeps the user's search.
    rows.open(*FormDM->MainConnection, is.table, {}, {}, is.order);
    filter(filter_);
}

void DrugCatalogue::filter(const QString& text) {
    filter_ = text;
    if (text.isEmpty())
        return rows.setFilter({});
    // The predicate stays in rows after this call, hence its own copy of the text. With "12", a
    // code 1203 is found by its beginning but 3120 isn't, unless one of the searched fields
    // contains "12".
    rows.setFilter([&is = is, text](const RowView& row) {
        const auto has = [&](const QString& field) {
            return row.text(field).contains(text, Qt::CaseInsensitive);
        };
        return row.text(is.code).startsWith(text, Qt::CaseInsensitive) ||
               std::ranges::any_of(is.searched, has);
    });
}

// Works on a copy, so the filter on rows stays as the user set it.
Dataset DrugCatalogue::unfiltered() const {
    Dataset all = rows;
    all.setFilter({});
    return all;
}

void DrugCatalogue::map(const Row& row, const QString& drug) {
    if (row.isEmpty(is.code))
        throw Failure("请先填写[" + row.column(is.code).caption + "]！");
    // The database comes first: if the drug no longer exists, this throws before a row has
    // changed.
    FormDM->MainConnection->write(
        [&](Transaction& transaction) { tellDrug(transaction.database(), is, drug, row.text(is.code)); });
    // Rows hidden by the filter may hold the drug too, so the search runs over the copy and
    // reaches the originals by id. It may blank the given row as well, which is why that row is
    // set last.
    const Dataset all = unfiltered();
    for (int i = 0; i < all.count(); ++i)
        if (all.at(i).text(is.drug).compare(drug, Qt::CaseInsensitive) == 0)
            Row(&rows, all.at(i).id()).set(is.drug, "");
    row.set(is.drug, drug);
}

void DrugCatalogue::add(const Dataset& others) {
    const Dataset all = unfiltered();
    // Codes are compared in upper case, against hidden rows too. Each code taken joins the set, so
    // a code that comes twice in others is appended once.
    QSet<QString> listed;
    for (int i = 0; i < all.count(); ++i)
        listed << all.at(i).text(is.code).toUpper();
    for (int i = 0; i < others.count(); ++i) {
        const RowView other = others.at(i);
        if (listed.contains(other.text(is.code).toUpper()))
            continue;
        listed << other.text(is.code).toUpper();
        const Row row = rows.append();
        row.copyFrom(other);
        if (!other.isEmpty(is.drug))
            map(row, other.text(is.drug));
    }
    // Drugs may know their rows already.
    const Dataset drugs = FormDM->MainConnection->select(
        QString("select BM, %1 from BM_YP where %1 <> ''").arg(is.inDrug), {}, "BM_YP");
    // If several drugs name the same code, the one read last wins. Rows that have a drug keep it,
    // and BM_YP needs no update here because the drug already names the row.
    QHash<QString, QString> known;
    for (int i = 0; i < drugs.count(); ++i)
        known.insert(drugs.at(i).text(is.inDrug).toUpper(), drugs.at(i).text("BM"));
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i); row.isEmpty(is.drug))
            if (const QString drug = known.value(row.text(is.code).toUpper()); !drug.isEmpty())
                row.set(is.drug, drug);
}

void DrugCatalogue::check() {
    const Dataset all = unfiltered();
    // The filter goes first, since the refused row may be hidden. Positions refer to the copy, so
    // dropping the filter doesn't shift them.
    const auto refuse = [&](int position, const QString& field, const QString& text) {
        filter({});
        rows.setCurrent(RowView(&rows, all.at(position).id()));
        throw CheckFailure(text, field);
    };
    // All rows are counted but only new or changed ones are refused: an edited "a01" beside a
    // stored "A01" counts 2 and fails, while two old duplicates nobody touched don't block saving.
    QHash<QString, int> codes;
    for (int i = 0; i < all.count(); ++i)
        ++codes[all.at(i).text(is.code).toUpper()];
    for (int i = 0; i < all.count(); ++i) {
        const RowView row = all.at(i);
        if (!row.isNew() && !row.isChanged())
            continue;
        for (const auto& [field, name] : is.required)
            if (row.isEmpty(field))
                refuse(i, field, "当前行[" + name + "]还没有填呢！");
        if (codes[row.text(is.code).toUpper()] > 1)
            refuse(i, is.code, "该编码已存在!");
    }
}

void DrugCatalogue::save() {
    check();
    // Copied before apply(), because the loop below needs the new and changed marks and the stored
    // values from before this save.
    const Dataset all = unfiltered();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        rows.apply(transaction);
        // A row's code may have been changed since it was mapped, and another workstation may have mapped the
        // drug.
        for (int i = 0; i < all.count(); ++i) {
            const RowView row = all.at(i);
            if (row.isEmpty(is.drug) || (!row.isNew() && row.stored(is.code) == row.value(is.code) &&
                                         row.stored(is.drug) == row.value(is.drug)))
                continue;
            tellDrug(transaction.database(), is, row.text(is.drug), row.text(is.code));
            // Blanks the drug in other rows of the table, including those that another workstation
            // wrote after this list was loaded.
            transaction.database().execute(
                QString("update %1 set %2 = '' where %2 = ? and %3 <> ?").arg(is.table, is.drug, is.code),
                {row.text(is.drug), row.text(is.code)});
        }
    });
}

void DrugCatalogue::clear() {
    // The copy brings the rows back if save() fails, so the screen doesn't show a removal that
    // wasn't stored.
    const Dataset before = rows;
    rows.removeAll();
    try {
        save();
    } catch (const Failure&) {
        rows = before;
        throw;
    }
}

Dataset drugsToMap(const QString& text) {
    // At most 200 drugs come back, so a short text may cut off later matches. The escape character
    // must agree with the pattern from containing().
    return FormDM->MainConnection->select("select * from BM_YP where (BM = ? or JP like ? escape '!') and "
                                          "QY_FLAG = 'T' order by LB, BM limit 200",
                                          {text, containing(text)}, "BM_YP");
}

void downloadWholesalerCatalogue(const std::function<bool(int, int)>& goOn) {
    int done = 0, total = 0, emptyReplies = 0;
    // The next page starts at the number of goods stored, so a short page skips nothing: with a
    // total of 25 and replies of 10, 10 and 5, the requests start at 0, 10 and 20. Three empty
    // replies in a row end it with a Failure, and any goods in between reset that count. A total
    // of 0 ends after one request.
    do {
        const UpstreamPage page = UpstreamGetPageTable({.name = "spkfk", .order = "spid"}, done, 10);
        total = page.total;
        emptyReplies = page.rows.isEmpty() ? emptyReplies + 1 : 0;
        if (emptyReplies == 3)
            throw Failure(QString("下载不完整：共%1条，只收到%2条！").arg(total).arg(done));
        for (const QJsonValue& goods : page.rows) {
            if (!goOn(done, total))
                return;
            storeGoods(goods.toObject());
            ++done;
        }
    } while (done < total);
    goOn(done, total);
}
