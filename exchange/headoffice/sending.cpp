#include "exchange/headoffice/sending.h"

#include "core/data/catalogue.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "exchange/headoffice/points.h"
#include "exchange/headoffice/side.h"

namespace {

// Department, day and totals, as far as a kind has them: two stores draw equal numbers easily.
const QStringList identity = {"BMBM", "DCBMBM", "RQ", "ZHJ", "ZJE", "HJ", "JE", "DXJF", "YYJE"};

bool isSameDocument(const RowView& known, const RowView& copy) {
    return std::ranges::all_of(identity, [&](const QString& field) {
        if (!known.has(field))
            return true;
        return known.column(field).isNumber() ? known.number(field) == copy.number(field)
                                              : known.text(field) == copy.text(field);
    });
}

// Partners and cards. They are added with their balances, and never replaced.
struct Register {
    QString table, title, key, day;
    QStringList names;
};
const Register registers[] = {{"BM_WLDW", "往来单位", "BM", "DJRQ", {"MC"}},
                              {"HY_CARD", "会员卡", "CARD", "FKRQ", {"KHBM", "KHMC"}}};

// Whatever the list of tables says: options, staff and balances are each account set's own.
bool isBaseTable(const QString& name) {
    const TableInfo* table = Catalogue::instance().table(name);
    return table && QStringList{"master", "member", "ledger"}.contains(table->kind) &&
           !QStringList{"BM_WLDW", "HY_CARD", "BM_YG"}.contains(table->name);
}

// Lines first, then payment lines.
QStringList partsOf(const QString& headerTable) {
    QStringList parts;
    for (const char* ending : {"MX", "JS"})
        if (const TableInfo* part = Catalogue::instance().table(headerTable.chopped(2) + ending))
            parts << part->name;
    return parts;
}

QVariantList valuesOf(const QList<Row>& rows, const QString& field) {
    QVariantList values;
    for (const Row& row : rows)
        values << row.value(field);
    return values;
}

QHash<QString, QList<Row>> groupedBy(Dataset& rows, const QString& field) {
    QHash<QString, QList<Row>> groups;
    for (const Row& row : allRows(rows))
        groups[keyText({row.value(field)})] << row;
    return groups;
}

// A document that a line of another one settles or amortises.
struct Reference {
    QString kind, number, partner;
    QString by;
};

// What one transaction has done. It is told once that is committed.
struct Outcome {
    int count = 0;
    QStringList remarks, failures;
    QList<Reference> references;
};

class Sending {
public:
    Sending(Database& from, Database& to, const SendingWatch& watch)
        : snapshot_(from), from_(from), to_(to), watch_(watch) {}

    QStringList business(const BusinessRequest& request);
    QStringList baseData(const BaseDataRequest& request);

private:
    using Work = std::function<Outcome(Transaction&)>;
    bool step(const QString& title, const QString& failing, const QStringList& tables, const Work& work);
    Outcome committed(const Work& work);
    void fail(const QString& text);
    bool hasAnyOf(const QList<ExchangeTable>& tables);
    bool skips(const ExchangeTable& table);

    Outcome documentsOf(Transaction& transaction, const ExchangeTable& table, const BusinessRequest& request);
    Outcome sendDocuments(Transaction& transaction, const ExchangeTable& table, const QList<Row>& headers);
    void meetKnown(Reception& reception, const QString& title, const RowView& known, const RowView& copy,
                   Outcome& outcome);
    Outcome addNew(const Register& entries, const BusinessRequest& request);
    QString documentsToCome(const QString& partner, const QList<ExchangeTable>& tables);
    bool holds(const Reference& reference);
    void logMissingReferences();

    bool replace(const ExchangeTable& table, bool ofOwnDepartments);
    Outcome priceChanges(Transaction& transaction, const QDate& today);

    const Snapshot snapshot_; // a new partner's balance holds exactly the documents that went before him
    ExchangeSide from_, to_;
    const SendingWatch& watch_;
    int steps_ = 1, done_ = 0;
    QStringList failures_;
    QList<Reference> references_;
};

// --- steps

void Sending::fail(const QString& text) {
    watch_.log(text);
    failures_ << text;
}

Outcome Sending::committed(const Work& work) {
    for (int tries = 1;; ++tries) {
        try {
            Outcome outcome;
            to_.database.write([&](Transaction& transaction) { outcome = work(transaction); });
            return outcome;
        } catch (const DatabaseFailure& failure) {
            // Another workstation was sending the same rows: the next look finds them.
            if (failure.kind != DatabaseFailure::Duplicate || tries == 3)
                throw;
        }
    }
}

bool Sending::step(const QString& title, const QString& failing, const QStringList& tables,
                   const Work& work) {
    try {
        watch_.progress(double(done_) / steps_);
        for (const QString& table : tables)
            to_.provide(table);
        const Outcome outcome = committed(work);
        if (outcome.count > 0)
            watch_.log(QString("%1: %2 条").arg(title).arg(outcome.count));
        for (const QString& remark : outcome.remarks)
            watch_.log(remark);
        for (const QString& failure : outcome.failures)
            fail(failure);
        references_ << outcome.references;
        ++done_;
        return true;
    } catch (const Failure& failure) {
        fail((to_.isFile ? "导出" + title : failing) + "失败！原因：" + failure.text());
        return false;
    }
}

// A file of the other kind would be received with success, and bring nothing.
bool Sending::hasAnyOf(const QList<ExchangeTable>& tables) {
    if (tables.isEmpty() ||
        std::ranges::any_of(tables, [&](const auto& table) { return from_.has(table.name); }))
        return true;
    fail(QString(from_.isFile ? "文件" : "数据库") + "中没有任何一个选中的数据表！");
    return false;
}

bool Sending::skips(const ExchangeTable& table) {
    if (from_.has(table.name) && Catalogue::instance().table(table.name))
        return false;
    watch_.log(table.title + ": " + (from_.isFile ? "文件" : "数据库") + "中没有该表，已跳过");
    ++done_;
    return true;
}

// --- business

QStringList Sending::business(const BusinessRequest& request) {
    steps_ = int(request.tables.size() + std::size(registers));
    bool goesOn = hasAnyOf(request.tables);
    for (const ExchangeTable& table : request.tables)
        if (goesOn && !skips(table))
            goesOn = step(table.title, "上传" + table.title, QStringList{table.name} + partsOf(table.name),
                          [&](Transaction& transaction) { return documentsOf(transaction, table, request); });
    // Only now: their balances hold the documents already.
    for (const Register& entries : registers)
        if (goesOn && request.withPartners && !skips({entries.table, entries.title}))
            goesOn = step(entries.title, "上传" + entries.title + "资料", {entries.table},
                          [&](Transaction&) { return addNew(entries, request); });
    logMissingReferences();
    return failures_;
}

Outcome Sending::documentsOf(Transaction& transaction, const ExchangeTable& table,
                             const BusinessRequest& request) {
    Condition where;
    where += {"SH = 'T'", {}};
    if (request.period) {
        Condition dated = periodCondition("RQ", *request.period);
        if (const ReceivedKind* kind = receivedKind(table.name); kind && !kind->newsDay.isEmpty()) {
            const Condition changed = periodCondition(kind->newsDay, *request.period);
            dated = {dated.sql + " or " + changed.sql, dated.values + changed.values};
        }
        where += dated;
    }
    Dataset found = from_.rows(table.name, where, "RQ, ID");
    const int share =
        request.share > 0 && request.share < 1 ? int(snapped(found.count() * request.share)) : 0;
    const QList<Row> headers = allRows(found).first(share > 0 ? share : found.count());
    Outcome outcome = sendDocuments(transaction, table, headers);
    if (const qsizetype left = found.count() - headers.size(); left > 0)
        outcome.remarks << QString("%1: 另有 %2 条因设置[JK] BL没有导出").arg(table.title).arg(left);
    return outcome;
}

Outcome Sending::sendDocuments(Transaction& transaction, const ExchangeTable& table,
                               const QList<Row>& headers) {
    Outcome outcome;
    if (headers.isEmpty())
        return outcome;
    Reception reception(transaction, table.name);
    Dataset present = to_.rowsOf(table.name, valuesOf(headers, "ID"), identity + QStringList{"ID", "SH"});
    const auto known = groupedBy(present, "ID");
    QList<Row> fresh;
    for (const Row& header : headers)
        if (const QList<Row> same = known.value(keyText({header.value("ID")})); same.isEmpty())
            fresh << header;
        else
            meetKnown(reception, table.title, same.first(), header, outcome);

    std::map<QString, Dataset> parts;
    QHash<QString, QList<Row>> lines;
    for (const QString& part : partsOf(table.name)) {
        parts[part] = from_.rowsOf(part, valuesOf(fresh, "ID"));
        if (part.endsWith("MX"))
            lines = groupedBy(parts[part], "ID");
    }
    QList<DocumentCopy> copies; // that are booked: a file only carries them
    for (const Row& header : to_.isFile ? QList<Row>() : fresh) {
        copies << DocumentCopy{header, lines.value(keyText({header.value("ID")}))};
        reception.rewind(copies.last());
    }
    to_.insert(table.name, fresh);
    for (auto& [part, rows] : parts)
        to_.insert(part, allRows(rows));
    outcome.count = int(fresh.size());
    if (copies.isEmpty())
        return outcome;

    double booked = 0;
    reception.book(copies, [&] { watch_.progress((done_ + ++booked / copies.size()) / steps_); });
    if (table.name == "XSD_ZB")
        requireRedeemedPoints(from_, to_, fresh);
    for (const auto& [header, itsLines] : std::as_const(copies))
        for (const Row& line : itsLines)
            if (line.has("DJID"))
                outcome.references << Reference{line.has("DJLX") ? line.text("DJLX") : "FSD",
                                                line.text("DJID"), header.text("DWBM"),
                                                table.title + "[" + header.text("ID") + "]"};
    return outcome;
}

void Sending::meetKnown(Reception& reception, const QString& title, const RowView& known, const RowView& copy,
                        Outcome& outcome) {
    const QString name = title + "[" + copy.text("ID") + "]";
    if (!isSameDocument(known, copy))
        outcome.failures << name + "没有接收：总店已有同号的另一张单据(部门、日期或金额不同)！";
    else if (!known.flag("SH"))
        outcome.remarks << name + "在总店已取消审核，没有再次接收";
    else if (reception.bookNews(copy))
        outcome.remarks << name + "已更新";
}

// The title of a table with documents of his that haven't gone yet.
QString Sending::documentsToCome(const QString& partner, const QList<ExchangeTable>& tables) {
    for (const ExchangeTable& table : tables) {
        if (!receivedKind(table.name) || !Catalogue::instance().column(table.name, "DWBM"))
            continue;
        Dataset his = from_.rows(table.name, {"SH = 'T' and DWBM = ?", {partner}});
        if (to_.rowsOf(table.name, valuesOf(allRows(his), "ID"), {"ID"}).count() < his.count())
            return table.title;
    }
    return {};
}

Outcome Sending::addNew(const Register& entries, const BusinessRequest& request) {
    const std::optional<Period>& period = request.period;
    Dataset found = from_.rows(entries.table, period ? periodCondition(entries.day, *period) : Condition());
    const QList<Row> rows = allRows(found);
    Dataset present =
        to_.rowsOf(entries.table, valuesOf(rows, entries.key), entries.names + QStringList{entries.key});
    const auto known = groupedBy(present, entries.key);
    const auto nameOf = [&](const RowView& row) {
        QStringList names;
        for (const QString& field : entries.names)
            names << row.text(field);
        return names.join(' ');
    };
    Outcome outcome;
    QList<Row> fresh;
    for (const Row& row : rows)
        if (const QList<Row> same = known.value(keyText({row.value(entries.key)})); same.isEmpty())
            fresh << row;
        else if (nameOf(same.first()) != nameOf(row))
            outcome.remarks << QString("%1[%2]在门店是[%3]，在总店却是[%4]，总店的资料没有改动")
                                   .arg(entries.title, row.text(entries.key), nameOf(row),
                                        nameOf(same.first()));
    if (entries.table == "BM_WLDW")
        fresh.removeIf([&](const Row& partner) {
            const QString title = documentsToCome(partner.text("BM"), request.sentApart);
            if (!title.isEmpty())
                outcome.failures << QString("往来单位[%1 %2]没有上传：请在后台的[数据接口]中连同%3一起上传！")
                                        .arg(partner.text("BM"), partner.text("MC"), title);
            return !title.isEmpty();
        });
    to_.insert(entries.table, fresh);
    outcome.count = int(fresh.size());
    return outcome;
}

bool Sending::holds(const Reference& reference) {
    const bool isOpeningItem = reference.kind.startsWith("QCWLD");
    const QString table = isOpeningItem ? "QCWLD_MX" : documentKind(reference.kind).header;
    Condition where;
    where += {isOpeningItem ? "DJID = ?" : "ID = ?", {reference.number}};
    if (Catalogue::instance().column(table, "DWBM"))
        where += {"DWBM = ?", {reference.partner}};
    return to_.database.value("select 1 from " + table + " where " + where.sql, where.values).isValid();
}

// At the very end, for a later table may have brought them.
void Sending::logMissingReferences() try {
    for (const Reference& reference : std::as_const(references_))
        if (!holds(reference))
            watch_.log(QString("%1所结算的单据[%2 %3]在总店不存在")
                           .arg(reference.by, reference.kind, reference.number));
} catch (const Failure& failure) {
    fail("核对所结算的单据失败！原因：" + failure.text());
}

// --- base data

QStringList Sending::baseData(const BaseDataRequest& request) {
    steps_ = int(request.tables.size()) + 1;
    bool goesOn = hasAnyOf(request.tables);
    for (const ExchangeTable& table : request.tables)
        if (goesOn && !skips(table))
            goesOn = replace(table, request.ofOwnDepartments);
    if (goesOn && request.withPriceChanges)
        step("调价(促销)单", "下载调价(促销)单", {"TJD_ZB", "TJD_MX"},
             [&](Transaction& transaction) { return priceChanges(transaction, request.today); });
    return failures_;
}

bool Sending::replace(const ExchangeTable& table, bool ofOwnDepartments) {
    const QString failing = (from_.isFile ? "接收" : "下载") + table.title;
    return step(table.title, failing, {table.name}, [&](Transaction& transaction) -> Outcome {
        if (!isBaseTable(table.name))
            return {.failures = {table.title + ": 不是基础数据，没有交换！"}};
        Condition where;
        if (ofOwnDepartments &&
            from_.database.value("select 1 from GG_TB_MX where TableName = ? and MC = 'BMBM'", {table.name})
                .isValid())
            where.sql = DeptRightCondition("BMBM", {}).trimmed();
        if (where.sql == "1=2") // an emptied table can't be got back
            return {.failures = {table.title + ": 您没有任何部门的权限，该表没有下载！"}};
        if (!where.sql.isEmpty()) // promotions and bar codes that hold in every department
            where.sql += " or coalesce(BMBM, '') in ('', 'ALL')";
        Dataset rows = from_.rows(table.name, where);
        transaction.database().execute("delete from " + Catalogue::instance().table(table.name)->name);
        const QList<Row> all = allRows(rows);
        constexpr int atOnce = 400;
        for (int first = 0; first < all.size(); first += atOnce) {
            watch_.progress((done_ + double(first) / all.size()) / steps_);
            to_.insert(table.name, all.mid(first, atOnce));
        }
        return {.count = rows.count()};
    });
}

// They only tell of the prices, which came with the drugs.
Outcome Sending::priceChanges(Transaction& transaction, const QDate& today) {
    const ExchangeTable table{"TJD_ZB", "调价(促销)单"};
    BusinessRequest request;
    if (today.isValid())
        request.period = {today.addDays(-7), today};
    return {.count = documentsOf(transaction, table, request).count}; // a known number is left as it is
}

} // namespace

QStringList sendBusiness(Database& from, Database& to, const BusinessRequest& request,
                         const SendingWatch& watch) {
    return Sending(from, to, watch).business(request);
}

QStringList sendBaseData(Database& from, Database& to, const BaseDataRequest& request,
                         const SendingWatch& watch) {
    return Sending(from, to, watch).baseData(request);
}
