/*
 * Copies audited documents, partners, cards and base data from one database to another, where
 * either side may be an exchange file. A Sending runs them as steps, one transaction each, and
 * takes over a step's Outcome once it is committed. Later steps build on that: documents name the
 * partners to add, and partners held back hold back their cards. The checks at the end compare
 * both sides and only report. On a connection a failed step ends the steps and is answered as
 * text, while for a file it is thrown, so that no half file appears. The functions at the end mark
 * the rows sent in the store.
 */
#include "exchange/headoffice/sending.h"

#include "core/data/catalogue.h"
#include "core/data/references.h"
#include "core/rules/documentkinds.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/goodsdocument.h"
#include "documents/goods/sellingprices.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/received.h"
#include "documents/rowsbykey.h"
#include "documents/sources.h"
#include "exchange/catalogues/drugcatalogue.h"
#include "exchange/headoffice/comparison.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/sentmarks.h"
#include "exchange/headoffice/side.h"
#include "masterdata/lookup/decimals.h"
#include "stock/opening/opening.h"

#include <cmath>

namespace {

// They are added with their balances, and never replaced.
struct Register {
    // Describes a table whose entries are added under their code: key finds an entry, day is the
    // day of its registration, and names are the fields that must agree for the same code to mean
    // the same entry.
    QString table, title, key, day;
    QStringList names;

    // Joined by a space, so a card counts as the same one only if both its holder's code and name
    // agree.
    QString nameOf(const RowView& row) const {
        QStringList texts;
        for (const QString& field : names)
            texts << row.text(field);
        return texts.join(' ');
    }
};
const Register partners{"BM_WLDW", "往来单位", "BM", "DJRQ", {"MC"}};
const Register cards{"HY_CARD", "会员卡", "CARD", "FKRQ", {"KHBM", "KHMC"}};
// In SQL a comparison with null isn't true, so a card without any state is not among the stopped
// ones.
const char stoppedCards[] = "STATE <> '在用'";

// Whatever the list of tables says: options, staff and balances are each account set's own.
bool isBaseTable(const QString& name) {
    // Guards replace, which exchanges the whole content of a table. A name that the catalogue
    // doesn't know is refused, and so are partners, cards and staff, although their kind alone
    // might let them pass.
    const TableInfo* table = Catalogue::instance().table(name);
    return table && !table->name.startsWith("GSP_") &&
           QStringList{"master", "member", "ledger"}.contains(table->kind) &&
           !QStringList{"BM_WLDW", "HY_CARD", "BM_YG"}.contains(table->name);
}

bool isDrugs(const QString& table) {
    return table.compare("BM_YP", Qt::CaseInsensitive) == 0;
}

// Where documents and records name drugs. What is replaced together with them, or matched anew, doesn't
// count.
const QList<std::pair<QString, QString>>& usesOfDrugs() {
    // Collected from the catalogue at the first call and kept from then on. The first word of
    // names decides, so a column with further words behind BM_YP is found as well.
    static const QList<std::pair<QString, QString>> uses = [] {
        QList<std::pair<QString, QString>> found;
        for (const TableInfo& table : Catalogue::instance().tables())
            for (const Column& column : table.columns)
                if (column.names.section(' ', 0, 0) == "BM_YP" && !isBaseTable(table.name) &&
                    table.kind != "exchange")
                    found.emplaceBack(table.name, column.name);
        return found;
    }();
    return uses;
}

QVariantList valuesOf(const QList<Row>& rows, const QString& field) {
    QVariantList values;
    for (const Row& row : rows)
        values << row.value(field);
    return values;
}

// What the head office has instead of the drug, or counts it in: as many boxes would become single pieces. A
// unit that it knows no more was renamed there, if the drug had come from there.
QString differenceThere(ExchangeSide& office, const RowView& drug, const RowView& drugOrLine, bool isSame,
                        bool cameFromThere) {
    // An empty answer means that there is no difference. The text continues a sentence of the
    // caller, so it begins in the middle of one.
    if (!isSame)
        return "却是[" + drug.text("MC") + "]";
    const QString unit = drugOrLine.text("JLDW");
    // A function, so that the head office is asked only when the units differ and the drug came
    // from there.
    const auto isKnown = [&] {
        return office.has("BM_JLDW") &&
               office.database.value("select 1 from BM_JLDW where MC = ?", {unit}).isValid();
    };
    // Say the unit is 盒 here and 瓶 there. If the drug came from the head office and 盒 is no longer
    // registered there, the unit was renamed and nothing differs; if 盒 still is, the drug is
    // counted differently.
    const bool isOtherUnit = !unit.isEmpty() && unit != drug.text("JLDW") && (!cameFromThere || isKnown());
    return isOtherUnit ? "的单位却是[" + drug.text("JLDW") + "]" : QString();
}

// What the store's own receipts have taught it, and what the head office has never filled in: suppliers are
// each account set's own, and it may never have bought or sold the drug.
void keepBought(const Row& theirs, const RowView& own, bool isCodeFree) {
    // The store's values are written into the head office's row, which is the one that will be
    // stored. Each group of fields goes together, so that no supplier's code stands beside another
    // one's name.
    if (!own.isEmpty("GHSBM"))
        theirs.copyFrom(own, {"GHSBM", "GHSMC"});
    // The store's two prices come in only if the head office has neither; a single one there is
    // kept with its zero beside it.
    if (theirs.number("JJ") == 0 && theirs.number("GZJ") == 0)
        theirs.copyFrom(own, {"JJ", "GZJ"});
    if (theirs.number("LSJ") == 0)
        theirs.copyFrom(own, sellingPrices);
    if (theirs.integer("YXQX") == guessedShelfLife)
        theirs.set("YXQX", own.value("YXQX"));
    if (isCodeFree && theirs.isEmpty("TM")) // there it may have become another one's
        theirs.set("TM", own.value("TM"));
}

// A document that a line of another one settles, amortises or returns.
struct Reference {
    // by is the text that names the document with the line, for the messages. The comparison of
    // all fields lets book note an original just once, however many lines return parts of it.
    QString kind, number, partner;
    QString by;
    QDate day; // of that one
    bool operator==(const Reference&) const = default;

    QString name() const { // opening balances have a kind for each side
        return documentKind(kind.section('-', 0, 0)).title + "[" + number + "]";
    }
};

// What one transaction has done. It is told once that is committed.
struct Outcome {
    // Collected apart from the members of Sending, because a transaction may fail or be tried
    // again: what is noted here then vanishes with it.
    int count = 0;
    QStringList remarks, failures;
    QList<Reference> references, returned;
    QList<SentRow> sent;                     // what the other side has now, or had already
    QVariantList named = {}, unsettled = {}; // partners of these documents, and of those that differ there
    QVariantList spenders = {};              // members who have paid with points or from their cards
};

class Sending {
public:
    // Members are initialised in the order of their declaration, not of this list: the snapshot is
    // there before the first read, and to_ before fileDay_, which asks it whether it is a file.
    Sending(Database& from, Database& to, const SendingWatch& watch)
        : snapshot_(from), from_(from), to_(to), fileDay_(to_.isFile ? from.now().date() : QDate()),
          watch_(watch) {}

    QStringList business(const BusinessRequest& request);
    QStringList baseData(const BaseDataRequest& request);
    const QList<SentRow>& sent() const { return sent_; }

private:
    using Work = std::function<Outcome(Transaction&)>;
    bool step(const QString& title, const QString& failing, const QStringList& tables, const Work& work);
    Outcome committed(const Work& work);
    void fail(const QString& text);
    bool skips(const ExchangeTable& table);

    Condition newOnes(const Register& entries, const BusinessRequest& request) const;
    Condition dueDocuments(const QString& table, const BusinessRequest& request) const;
    Outcome documentsOf(Transaction& transaction, const ExchangeTable& table, const Condition& where,
                        double share = 1);
    void meetKnown(Reception& reception, const ExchangeTable& table, QList<Row>& headers, Outcome& outcome);
    void refuseStrangers(const ExchangeTable& table, QList<Row>& headers, Outcome& outcome);
    void refuseOtherDrugs(const ExchangeTable& table, QList<Row>& headers, Outcome& outcome);
    void nameDrugsAsNow(const QList<Row>& rows);
    void book(Reception& reception, const ExchangeTable& table, const QList<DocumentCopy>& copies,
              Outcome& outcome);

    QList<Row> lacking(const Register& entries, const QList<Row>& rows, Outcome& outcome);
    Outcome addPartners(const BusinessRequest& request);
    Outcome addCards(const BusinessRequest& request);
    Outcome takenBack(const QList<ExchangeTable>& tables);
    bool isMarked(const RowView& there, const QString& table, const RowView& mark);
    std::optional<double> excess(ExchangeSide& side, const Reference& reference);
    void checkReferences();
    void nameReturnedTwice();
    void nameOverdrawn();
    void failCheck(const QString& name, const Failure& failure);
    void nameStoppedCards();
    void nameUnknownPlaces();

    bool replace(const ExchangeTable& table, bool ofOwnDepartments);
    void keepOtherDepartments(const QString& table, const Condition& own, Dataset& rows);
    Dataset ownRows(const QString& table, Dataset& theirs);
    QVariantList usedDrugs(QVariantList drugs);
    bool isUsed(const QString& table, const Row& own, bool isNameKnown);
    QList<Row> withUsed(const ExchangeTable& table, Dataset& rows, const QList<Row>& own, Outcome& outcome);
    void findOwnDrugs(const QList<ExchangeTable>& tables);
    Dataset rowsBesideOwnDrugs(const QString& table);
    void rememberDrugs(QList<Row> drugs);
    bool isInStock(const TableInfo& table, const RowView& record);
    void keepPosted(const TableInfo& table, const Row& theirs, const RowView& own, const QString& name,
                    Outcome& outcome);
    QString differenceInStock(const RowView& theirs, const RowView& own);
    QStringList changedTerms(const QList<Row>& levels, const QList<Row>& own);
    Outcome priceChanges(Transaction& transaction, const QDate& today);
    void takePromotions(Transaction& transaction, const QDate& today, Outcome& outcome);
    void nameFinerNumbers();

    const Snapshot snapshot_; // a new partner's balance holds exactly the documents that went before him
    ExchangeSide from_, to_;
    const QDate fileDay_; // none for a head office on the line
    const SendingWatch& watch_;
    // done_ counts finished and skipped steps. Divided by steps_ it gives the progress between 0
    // and 1.
    int steps_ = 1, done_ = 0;
    QStringList failures_;
    QList<Reference> references_, returned_;
    QList<SentRow> sent_;
    QVariantList named_, unsettled_, spenders_;
    QSet<QString> waiting_;  // partners
    QSet<QString> ownDrugs_; // of the store, whatever the head office has under their codes
};

// --- steps

void Sending::fail(const QString& text) {
    // Puts the text both into the log and into the answer, so the message at the end and the log
    // agree.
    watch_.log(text);
    failures_ << text;
}

Outcome Sending::committed(const Work& work) {
    // Up to three tries, and only after a duplicate key. Every other failure, and the third
    // duplicate, goes to the caller. The work runs again from its start, so it has to read its
    // rows itself each time.
    for (int tries = 1;; ++tries) {
        try {
            // A new one for each try, so that rows and messages of a failed try aren't counted
            // twice.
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
        // Inside the try, because this call throws when the user cancels: that then ends the step
        // like any other failure.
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
        // Reached after the commit only. The later steps and the checks therefore work with
        // documents that are really there.
        references_ << outcome.references;
        returned_ << outcome.returned;
        sent_ << outcome.sent;
        named_ << outcome.named;
        unsettled_ << outcome.unsettled;
        spenders_ << outcome.spenders;
        ++done_;
        return true;
    } catch (const Failure& failure) {
        const QString text = (to_.isFile ? "导出" + title : failing) + "失败！原因：" + failure.text();
        // Leaves the filling of the file by the exception. On a connection the steps committed
        // before stay, and the answer false keeps the caller from starting another.
        if (to_.isFile) // half of one is none
            throw Failure(text);
        fail(text);
        return false;
    }
}

// A file of the other kind would be received with success, and bring nothing.
static void requireAnyOf(const QList<ExchangeTable>& tables, ExchangeSide& from) {
    // One table that is there suffices, as skips deals with the others. An empty list passes: base
    // data may be asked for with price changes alone.
    if (!tables.isEmpty() &&
        std::ranges::none_of(tables, [&](const auto& table) { return from.has(table.name); }))
        throw Failure(QString(from.isFile ? "文件" : "数据库") + "中没有任何一个选中的数据表！");
}

bool Sending::skips(const ExchangeTable& table) {
    // A table that is missing on this side, or that the catalogue doesn't know, is no failure. It
    // counts as done, so that the progress still reaches its end.
    if (from_.has(table.name) && Catalogue::instance().table(table.name))
        return false;
    watch_.log(table.title + ": " + (from_.isFile ? "文件" : "数据库") + "中没有该表，已跳过");
    ++done_;
    return true;
}

// --- business

QStringList Sending::business(const BusinessRequest& request) {
    // Three more than the tables: partners, cards and the documents taken back.
    steps_ = int(request.tables.size()) + 3;
    requireAnyOf(request.tables, from_);
    bool goesOn = true;
    // After a failed step the rest is passed over without a word about missing tables, because
    // goesOn is tested before skips.
    for (const ExchangeTable& table : request.tables)
        if (goesOn && !skips(table))
            goesOn = step(table.title, "上传" + table.title, QStringList{table.name} + partsOf(table.name),
                          [&](Transaction& transaction) {
                              return documentsOf(transaction, table, dueDocuments(table.name, request),
                                                 request.share);
                          });
    // Only now: their balances hold the documents already.
    if (goesOn && !skips({partners.table, partners.title}))
        goesOn = step(partners.title, "上传往来单位资料", {partners.table},
                      [&](Transaction&) { return addPartners(request); });
    if (goesOn && request.withPartners && !skips({cards.table, cards.title}))
        goesOn = step(cards.title, "上传会员卡资料", {cards.table},
                      [&](Transaction&) { return addCards(request); });
    // Its result isn't needed, as no step follows.
    if (goesOn && from_.has("JK_FSDJ"))
        step("取消的单据", "核对取消的单据", {"JK_FSDJ"},
             [&](Transaction&) { return takenBack(request.tables); });
    // The checks run even after a step has failed, since the documents committed before it need
    // them. For a file they find nothing to do: references and spenders are noted while booking,
    // and a file isn't booked.
    checkReferences();
    nameReturnedTwice();
    nameOverdrawn();
    nameStoppedCards();
    nameUnknownPlaces();
    return failures_;
}

Condition Sending::newOnes(const Register& entries, const BusinessRequest& request) const {
    // In a file the day of registration tells new partners from those that are there only by name,
    // whose day addPartners takes away.
    if (from_.isFile)
        return {entries.day + " is not null", {}};
    Condition where = notMarked(entries.table, fileDay_);
    if (request.period) {
        // The period adds to the unmarked entries and doesn't narrow them. Asking for a day again
        // therefore sends again what was registered or marked then.
        for (const Condition& other :
             {periodCondition(entries.day, *request.period), markedDuring(entries.table, *request.period)})
            where = {where.sql + " or " + other.sql, where.values + other.values};
    }
    return where;
}

// Each of the reasons finds its documents by itself: together they would be asked of every document there is.
Condition Sending::dueDocuments(const QString& table, const BusinessRequest& request) const {
    // An empty condition means every audited document, which is right for a file, as its content
    // was chosen at the export.
    if (from_.isFile || !request.period)
        return {};
    // A document is due if it was never marked, has its day in the period, or was marked during
    // it. An old one that was audited late is found by the first reason, even outside the period.
    QList<Condition> reasons{notMarked(table, fileDay_), periodCondition("RQ", *request.period),
                             markedDuring(table, *request.period)};
    if (const ReceivedKind* kind = receivedKind(table); kind && !kind->newsDay.isEmpty())
        reasons << periodCondition(kind->newsDay, *request.period);
    if (table == "CFD_ZB") { // a generated one leaves the head office with its sale, and comes back with it
        const Condition sale = notMarked("XSD_ZB", fileDay_);
        reasons << Condition{"ID in (select ID_CFD from XSD_ZB where ID_CFD <> '' and SH = 'T' and " +
                                 sale.sql + ")",
                             sale.values};
    }
    // A file that brings a new partner brings all his audited documents, too. The receiver adds
    // him with his balance, and what is missing from it can't be fetched from a file.
    if (to_.isFile && request.withPartners && Catalogue::instance().column(table, "DWBM")) {
        const Condition isNew = newOnes(partners, request);
        reasons << Condition{"DWBM in (select BM from BM_WLDW where " + isNew.sql + ")", isNew.values};
    }
    QStringList found;
    QVariantList values;
    // The values are added in the order in which the reasons enter the union, as the question
    // marks are filled by position. The union also keeps a document with two reasons from being
    // listed twice.
    for (const Condition& reason : std::as_const(reasons)) {
        found << "select ID from " + table + " where SH = 'T' and (" + reason.sql + ")";
        values << reason.values;
    }
    return {"ID in (" + found.join(" union ") + ")", values};
}

Outcome Sending::documentsOf(Transaction& transaction, const ExchangeTable& table, const Condition& due,
                             double share) {
    Condition where{"SH = 'T'", {}};
    where += due;
    // Sorted by day and number, so that a share takes the earliest documents and booking follows
    // the days.
    Dataset found = from_.rows(table.name, where, "RQ, ID");
    QList<Row> headers = allRows(found);
    // A share of 0.5 of 8 documents is 4. If the part comes to 0, as with 0.1 of 3, or the share
    // lies outside 0 to 1, all of them go.
    const int part = share > 0 && share < 1 ? int(snapped(found.count() * share)) : 0;
    Outcome outcome;
    if (part > 0 && part < headers.size()) {
        outcome.remarks
            << QString("%1: 另有 %2 条因设置[JK] BL没有导出").arg(table.title).arg(headers.size() - part);
        headers = headers.first(part);
    }
    if (headers.isEmpty())
        return outcome;

    Reception reception(transaction, table.name);
    // Noted before any document is taken out, so a partner is offered to the other side even if
    // his only document is refused below.
    for (const Row& header : headers)
        if (header.has("DWBM") && !header.isEmpty("DWBM"))
            outcome.named << header.value("DWBM");
    // Each of these three takes headers out of the list and says why. The parts are read after
    // them, so lines are fetched and inserted only for the documents that remain.
    meetKnown(reception, table, headers, outcome);
    refuseStrangers(table, headers, outcome);
    refuseOtherDrugs(table, headers, outcome);

    std::map<QString, Dataset> parts;
    QHash<QString, QList<Row>> lines;
    for (const QString& part : partsOf(table.name)) {
        parts[part] = from_.rowsOf(part, valuesOf(headers, "ID"));
        // Only the part ending in MX gives the lines for booking. The others are copied along with
        // their headers.
        if (part.endsWith("MX"))
            lines = groupedBy(parts[part], "ID");
    }
    // Only on the way from a store into a file; a file that is read has had this done.
    if (to_.isFile && !from_.isFile) {
        nameDrugsAsNow(headers);
        for (auto& [part, rows] : parts)
            nameDrugsAsNow(allRows(rows));
    }
    QList<DocumentCopy> copies; // that are booked: a file only carries them
    for (const Row& header : std::as_const(headers)) {
        // Noted for a file, too: the caller marks these rows in the store once the whole sending
        // is over.
        outcome.sent << SentRow(table.name, header);
        if (to_.isFile)
            continue;
        copies << DocumentCopy{header, lines.value(keyText({header.value("ID")}))};
        // Comes before the insertion below, and book takes up the same copies after it. The three
        // have to stay in this order.
        reception.rewind(copies.last());
    }
    to_.insert(table.name, headers);
    for (auto& [part, rows] : parts)
        to_.insert(part, allRows(rows));
    outcome.count = int(headers.size());
    if (!copies.isEmpty())
        book(reception, table, copies, outcome);
    return outcome;
}

void Sending::book(Reception& reception, const ExchangeTable& table, const QList<DocumentCopy>& copies,
                   Outcome& outcome) {
    // Booking moves the bar within the step: with 2 of 5 steps done and 10 of 20 documents booked,
    // it is (2 + 0.5) / 5 = 0.5.
    double booked = 0;
    reception.book(copies, [&] { watch_.progress((done_ + ++booked / copies.size()) / steps_); });
    for (const DocumentCopy& copy : copies) {
        const auto& [header, itsLines] = copy;
        // Returns are left out, as they give points and money back. The others are looked at by
        // nameOverdrawn when all tables have come.
        if ((header.number("DXJF") > 0 || header.number("CZJE") > 0) && table.name != "XTD_ZB")
            outcome.spenders << header.value("DWBM");
        const QString partner = header.text("DWBM"), by = table.title + "[" + header.text("ID") + "]";
        const QDate day = header.date("RQ");
        Dataset sources = Dataset::ofTable("GG_DJLY");
        // The kind is the table's name without its last three characters: XSD_ZB gives XSD.
        takeSources(sources, table.name.chopped(3), copy);
        // A source that another document has used as well is reported, but the document stays
        // booked.
        for (int i = 0; i < sources.count(); ++i)
            if (const QString other = usedElsewhere(to_.database, sources.at(i)); !other.isEmpty())
                outcome.failures << by + "所引用的" + other + "，请核对！";
        for (const Row& line : itsLines) {
            // Lines that carry no kind of their own refer to an FSD. They are only noted here,
            // since the document they name may come with a later table.
            if (line.has("DJID"))
                outcome.references << Reference{line.has("DJLX") ? line.text("DJLX") : "FSD",
                                                line.text("DJID"), partner, by, day};
            // Only the two kinds of returns name an original whose quantities can be returned
            // twice.
            if ((table.name != "XTD_ZB" && table.name != "THD_ZB") || line.isEmpty("LYID"))
                continue;
            const Reference original{line.text("LYLX"), line.text("LYID"), partner, by, day};
            if (!outcome.returned.contains(original))
                outcome.returned << original;
        }
    }
}

// Takes out the documents that the other side has.
void Sending::meetKnown(Reception& reception, const ExchangeTable& table, QList<Row>& headers,
                        Outcome& outcome) {
    Dataset present =
        to_.rowsOf(table.name, valuesOf(headers, "ID"), {"ID", "SH", "DWBM", "YS", "ZJE", "XJS", "EJS"});
    if (present.isEmpty())
        return;
    const auto known = groupedBy(present, "ID");
    // Only documents that both sides have are compared. What is missing there is new, not
    // different.
    const QSet<QString> others = differingDocuments(from_, to_, table.name, valuesOf(allRows(present), "ID"));
    headers.removeIf([&](const Row& copy) {
        const QString key = keyText({copy.value("ID")}), name = table.title + "[" + copy.text("ID") + "]";
        if (!known.contains(key))
            return false;
        // The cases below are tried in this order: settled there and either different or
        // unaudited, then different or taken back, then merely unaudited, and finally the same.
        // Each has its own advice, because a settled document can't be deleted there.
        const RowView there = known.value(key).first();
        // A transfer may be the head office's own to accept: then the store never has.
        const bool isTakenBack = there.flag("YS") && !copy.flag("YS") && !copy.isEmpty("YSRQ");
        // Once it is settled, such a one keeps its partner and total and can't be deleted, only corrected.
        const bool staysThere = (table.name == "SRD_ZB" || table.name == "ZCD_ZB") &&
                                there.number("EJS") != there.number("XJS") &&
                                there.text("DWBM") == copy.text("DWBM") &&
                                there.number("ZJE") == copy.number("ZJE");
        if (staysThere && (others.contains(key) || !there.flag("SH"))) {
            outcome.failures << name + "没有接收：它在总店已有结算，不能删除！请在总店取消审核，改成与门店的"
                                       "相同，再审核通过";
        } else if (others.contains(key) || isTakenBack) {
            outcome.failures
                << QString("%1没有接收：总店的同号单据与它不同！若是更正前的，请在总店取消审核并删除，"
                           "再发送一次%2的单据；若是别处的，请更换本店员工的[单据号码标识]，并重新录入该单")
                       .arg(name, copy.date("RQ").toString(Qt::ISODate));
            // The balances of both partners, here and there, are uncertain while the document
            // differs. addPartners reads this list and holds back those who would be new.
            if (copy.has("DWBM"))
                outcome.unsettled << copy.value("DWBM") << there.value("DWBM");
        } else if (!there.flag("SH")) {
            outcome.failures << QString("%1没有接收：总店已取消审核！请在总店删除，再发送一次%2的单据")
                                    .arg(name, copy.date("RQ").toString(Qt::ISODate));
        } else {
            // The same document is not booked again; only what has happened to it since is. It
            // still counts as sent, so it gets its mark and isn't tried anew each time.
            if (reception.bookNews(copy))
                outcome.remarks << name + "已更新";
            outcome.sent << SentRow(table.name, copy);
        }
        // A document that is known there leaves the list in every case. Left in, it would be
        // inserted under a number that exists.
        return true;
    });
}

// The documents of somebody whose code is another one's there would be booked on that one.
void Sending::refuseStrangers(const ExchangeTable& table, QList<Row>& headers, Outcome& outcome) {
    // A file is not asked, since it has no partners of its own: whoever receives it makes this
    // comparison.
    if (to_.isFile || headers.isEmpty() || !headers.first().has("DWBM") || !from_.has(partners.table))
        return;
    const QVariantList codes = valuesOf(headers, "DWBM");
    Dataset own = from_.rowsOf(partners.table, codes, {"BM", "MC"}),
            theirs = to_.rowsOf(partners.table, codes, {"BM", "MC"});
    for (const Row& partner : allRows(own)) {
        const RowView other = theirs.find({{"BM", partner.value("BM")}});
        // The name decides whether the same code means the same partner. One that is missing there
        // passes, as addPartners will bring him.
        if (!other || other.text("MC") == partner.text("MC"))
            continue;
        const auto refused = headers.removeIf([&](const Row& header) {
            return keyText({header.value("DWBM")}) == keyText({partner.value("BM")});
        });
        outcome.failures
            << QString("%1: %2 条没有接收，因为[%3]在门店是[%4]，在总店却是[%5]！同一人请先改成同样的名称，"
                       "否则请在门店另行登记后更正单据")
                   .arg(table.title)
                   .arg(refused)
                   .arg(partner.text("BM"), partner.text("MC"), other.text("MC"));
    }
}

// What they move would be taken from the stock of another drug, or be stock that nobody sees.
void Sending::refuseOtherDrugs(const ExchangeTable& table, QList<Row>& headers, Outcome& outcome) {
    // Like the partners, the drugs are compared by whoever receives the file.
    if (to_.isFile)
        return;
    QSet<QString> refused;
    QStringList reasons;
    // The header's table is looked at as well as the parts, as either may have a column YPBM.
    for (const QString& part : QStringList{table.name} + partsOf(table.name)) {
        if (headers.isEmpty() || !from_.has(part) || !Catalogue::instance().column(part, "YPBM"))
            continue;
        Dataset lines =
            from_.rowsOf(part, valuesOf(headers, "ID"), {"ID", "YPBM", "YPMC", "PZWH", "YPTM", "JLDW"});
        const QVariantList codes = valuesOf(allRows(lines), "YPBM");
        const QStringList names{"BM", "MC", "PZWH", "TM", "JLDW"};
        Dataset theirs = to_.rowsOf("BM_YP", codes, names), own;
        if (from_.has("BM_YP")) // a line keeps the name that the drug had
            own = from_.rowsOf("BM_YP", codes, names);
        const auto known = groupedBy(theirs, "BM"), renamed = groupedBy(own, "BM");
        for (const Row& line : allRows(lines)) {
            const QString code = keyText({line.value("YPBM")});
            // drug is what the head office has under the code, null if nothing. here is the
            // store's own drug or, where that is gone or didn't come with the file, the line
            // itself.
            const Row drug = known.value(code).value(0), here = renamed.value(code, {line}).first();
            // Once the store's own drug was sold out, its code may have become that of another one.
            const bool isSame = drug && isSameDrug(drug, here) && isOfDrug(line, drug);
            // A line from a file counts as coming from the head office, because the file can't be
            // asked: a unit unknown there is then taken for a renamed one.
            const bool cameFromThere = from_.isFile || isReceived(from_.database, "BM_YP", line.text("YPBM"));
            const QString difference =
                drug ? differenceThere(to_, drug, isSame ? here : line, isSame, cameFromThere)
                     : QString("不存在");
            // Lines without a code, such as those with text or services, name no drug and can't
            // refuse the document.
            if (line.isEmpty("YPBM") || difference.isEmpty())
                continue;
            // One such line refuses the whole document, for without it the total and the stock
            // would no longer agree with the lines.
            refused << keyText({line.value("ID")});
            reasons << QString("[%1 %2]在总店%3")
                           .arg(line.text("YPBM"), here.text(here.has("MC") ? "MC" : "YPMC"), difference);
        }
    }
    if (refused.isEmpty())
        return;
    headers.removeIf([&](const Row& header) { return refused.contains(keyText({header.value("ID")})); });
    reasons.removeDuplicates();
    outcome.failures
        << QString("%1: %2 条没有接收，因为药品%3！两边的编码、名称和单位必须一致，总店没有的请先登记")
               .arg(table.title)
               .arg(refused.size())
               .arg(reasons.join("、"));
}

// Whoever receives a file can't ask the store what it calls a drug that was renamed since.
void Sending::nameDrugsAsNow(const QList<Row>& rows) {
    if (rows.isEmpty() || !rows.first().has("YPBM") || !rows.first().has("YPMC"))
        return;
    Dataset drugs = from_.rowsOf("BM_YP", valuesOf(rows, "YPBM"), {"BM", "MC"});
    const QHash<QString, Row> known = rowsByKey(drugs, "BM");
    // Changes the rows that were read for the file, so that their name is that of the drug's
    // present record. A line whose drug is gone keeps the name it had.
    for (const Row& row : rows)
        if (const Row drug = known.value(keyText({row.value("YPBM")})))
            row.set("YPMC", drug.value("MC"));
}

// --- partners

// Those that the other side hasn't.
QList<Row> Sending::lacking(const Register& entries, const QList<Row>& rows, Outcome& outcome) {
    Dataset present =
        to_.rowsOf(entries.table, valuesOf(rows, entries.key), entries.names + QStringList{entries.key});
    // An entry is either missing there and answered, there under the same name and noted as sent,
    // or there under another name and reported.
    const auto known = groupedBy(present, entries.key);
    QList<Row> fresh;
    for (const Row& row : rows)
        if (const QList<Row> same = known.value(keyText({row.value(entries.key)})); same.isEmpty()) {
            // Without a day the receiver would take the entry for one that is merely named. The
            // day of the file stands in for it.
            if (to_.isFile && row.isEmpty(entries.day)) // by it whoever receives the file knows who is new
                row.set(entries.day, fileDay_);
            fresh << row;
        } else if (entries.nameOf(same.first()) == entries.nameOf(row)) {
            outcome.sent << SentRow(entries.table, row);
        } else {
            outcome.failures << QString("%1[%2]没有上传：在门店是[%3]，在总店却是[%4]！")
                                    .arg(entries.title, row.text(entries.key), entries.nameOf(row),
                                         entries.nameOf(same.first()));
        }
    return fresh;
}

// New ones, and those whom the documents name. A file brings the latter only to say who they are: without the
// day of their registration.
Outcome Sending::addPartners(const BusinessRequest& request) {
    // ignored takes what lacking says of partners whom only documents name: they weren't asked
    // for, and a different name was told by refuseStrangers.
    Outcome outcome, ignored;
    Dataset registered = request.withPartners ? from_.rows(partners.table, newOnes(partners, request))
                                              : Dataset::ofTable(partners.table);
    Dataset named = from_.rowsOf(partners.table, named_);
    QList<Row> others = allRows(named);
    // A partner who is both new and named by a document is treated as new, and must not be
    // inserted twice.
    others.removeIf([&](const Row& row) { return bool(registered.find({{"BM", row.value("BM")}})); });
    QList<Row> fresh = lacking(partners, allRows(registered), outcome), known;
    // On a connection whoever is named and missing is to be added or at least reported. A file
    // just carries him along so that he can be recognised.
    for (const Row& row : lacking(partners, others, ignored))
        (to_.isFile ? known : fresh) << row;

    waiting_.clear();
    QHash<QString, QString> toCome = documentsToCome(from_, to_, valuesOf(fresh, "BM"));
    // A correction still to be made overrides whatever documentsToCome has found for the same
    // partner, so that the advice names it.
    for (const QVariant& code : std::as_const(unsettled_))
        toCome.insert(keyText({code}), "更正的单据");
    fresh.removeIf([&](const Row& partner) {
        const QString code = keyText({partner.value("BM")}), title = toCome.value(code);
        // The first reason that applies is told: partners weren't asked for, the file has him
        // without a day, or some of his documents are still to come. Added too early, his balance
        // would hold those documents and count them once more when they arrive.
        const QString advice = !request.withPartners ? "请选中[新增往来单位(会员)]一起上传！"
                               : partner.isEmpty("DJRQ") && from_.isFile
                                   ? "请门店再发送一次他登记以来的单据(没有[登记日期]的先填写)！"
                               : !title.isEmpty() ? "请在后台的[数据接口]中连同" + title + "一起上传！"
                                                  : QString();
        if (advice.isEmpty())
            return false;
        outcome.failures
            << QString("往来单位[%1 %2]没有上传：%3").arg(partner.text("BM"), partner.text("MC"), advice);
        // addCards reads this set and keeps back the cards of these partners, which would
        // otherwise arrive without their holder.
        waiting_ << code;
        // A file still names him, without his day, so the receiver can say who he is but doesn't
        // add him.
        if (to_.isFile)
            known << partner;
        return true;
    });
    // Done when the partners leave the store. Those from a file have been through it at the
    // export, and a second time would change their balances again.
    if (!from_.isFile)
        takeOffOpeningBalances(from_.database, fresh);
    to_.insert(partners.table, fresh);
    for (const Row& partner : std::as_const(fresh))
        outcome.sent << SentRow(partners.table, partner);
    // The missing day is what newOnes goes by when the file is read, so it has to be removed
    // before the insertion.
    for (const Row& partner : std::as_const(known))
        partner.set("DJRQ", QVariant());
    to_.insert(partners.table, known);
    outcome.count = int(fresh.size());
    return outcome;
}

Outcome Sending::addCards(const BusinessRequest& request) {
    Outcome outcome;
    Dataset issued = from_.rows(cards.table, newOnes(cards, request));
    QList<Row> fresh = lacking(cards, allRows(issued), outcome);
    // The set was filled by addPartners, so that step must come first.
    fresh.removeIf([&](const Row& card) { return waiting_.contains(keyText({card.value("KHBM")})); });
    to_.insert(cards.table, fresh);
    for (const Row& card : std::as_const(fresh))
        outcome.sent << SentRow(cards.table, card);
    outcome.count = int(fresh.size());
    if (!to_.isFile)
        return outcome;
    Dataset stopped = from_.rows(cards.table, {stoppedCards, {}}); // only to be compared: without their day
    // A card that was issued and stopped since is in the file already and keeps its day. The
    // others are added without one, so the receiver's newOnes passes them over while
    // nameStoppedCards sees them.
    for (const Row& card : allRows(stopped))
        if (!issued.find({{"CARD", card.value("CARD")}})) {
            card.set(cards.day, QVariant());
            to_.insert(cards.table, {card});
        }
    return outcome;
}

// What was unaudited or deleted since it went is named, for a file by whoever receives it.
Outcome Sending::takenBack(const QList<ExchangeTable>& tables) {
    Outcome outcome;
    Dataset marks = from_.rows("JK_FSDJ", {"RQ is null", {}});
    auto changed = groupedBy(marks, "TableName");
    for (const ExchangeTable& table : tables) {
        QList<Row> gone = changed.value(keyText({table.name}));
        if (gone.isEmpty() || !from_.has(table.name))
            continue;
        const auto headersOf = [&](ExchangeSide& side) {
            Dataset found = side.rowsOf(table.name, valuesOf(gone, "DJID"), {"ID", "SH", "BMBM"});
            // A document that exists but isn't audited counts as missing on either side.
            found.setFilter([](const RowView& header) { return header.flag("SH"); });
            return found;
        };
        Dataset still = headersOf(from_);
        // A document that was unaudited, corrected and audited again is in force, so its mark is
        // no reason to complain.
        gone.removeIf([&](const Row& mark) { return bool(still.find({{"ID", mark.value("DJID")}})); });
        // The marks travel with the file, and its receiver goes through the rest of this loop with
        // them.
        if (to_.isFile) {
            to_.insert("JK_FSDJ", gone);
            continue;
        }
        // Only documents still audited at the other side are reported. Once they have been
        // cancelled there, the message ends by itself.
        Dataset there = headersOf(to_);
        for (const Row& mark : std::as_const(gone))
            if (const Row header = there.find({{"ID", mark.value("DJID")}});
                header && isMarked(header, table.name, mark))
                outcome.failures << QString("%1[%2]在门店已取消审核或删除，请在总店也取消审核并删除！")
                                        .arg(table.title, mark.text("DJID"));
    }
    return outcome;
}

// A document that went by file may have been refused there, as its number was that of another one. One from
// before the first sending never went.
bool Sending::isMarked(const RowView& there, const QString& table, const RowView& mark) {
    const bool byFile = mark.flag("WJ");
    // Sent over a connection and with a day of sending: the document there is surely the one that
    // this mark speaks of.
    if (!byFile && !mark.isEmpty("FSRQ"))
        return true;
    // In the other cases more is asked. One sent by file must be known there as received from a
    // store, and the department must agree wherever the mark has one.
    return (!byFile || cameFromStore(to_.database, table, there.text("ID"))) &&
           (mark.isEmpty("BMBM") || mark.text("BMBM") == there.text("BMBM"));
}

// How much more of it is settled than there was; nothing when this side lacks the document.
std::optional<double> Sending::excess(ExchangeSide& side, const Reference& reference) {
    // Three shapes are told apart: an opening item is found by DJID in its own table, a prepaid
    // sum has its open part in WTX and the rest in ETX, and any other document has them in WJS and
    // EJS of its header.
    const bool isOpeningItem = reference.kind.startsWith("QCWLD"), isPrepaid = reference.kind == "FSD";
    const QString table = isOpeningItem ? "QCWLD_MX"
                          : isPrepaid   ? "FSD_MX"
                                        : documentKind(reference.kind).header;
    Condition where{isOpeningItem ? "DJID = ?" : "ID = ?", {reference.number}};
    if (Catalogue::instance().column(table, "DWBM"))
        where += {"DWBM = ?", {reference.partner}};
    Dataset found = side.has(table) ? side.rows(table, where) : Dataset();
    // No answer means that the document is missing, which the caller treats differently from 0,
    // where it is there and not settled too far.
    if (found.isEmpty())
        return {};
    double excess = 0;
    for (const Row& row : allRows(found))
        if (const double open = row.number(isPrepaid ? "WTX" : "WJS");
            open * row.number(isPrepaid ? "ETX" : "EJS") < 0)
            excess += std::abs(open);
    return snapped(excess);
}

// At the very end, for a later table may have brought them, and what goes back may have come before. The head
// office may have paid them, too; what the store itself has overpaid, it knows.
void Sending::checkReferences() try {
    for (const Reference& reference : std::as_const(references_)) {
        const QString document = reference.by + "所结算的" + reference.name() + "在总店";
        const auto there = excess(to_, reference);
        if (!there && reference.kind.startsWith("QCWLD")) // entered there, but under a number of its own
            fail(document + "不存在！请在总店取消审核并删除" + reference.by +
                 "，以同样的单号录入期初往来余额，再发送一次" + reference.day.toString(Qt::ISODate) +
                 "的单据");
        else if (!there)
            watch_.log(document + "不存在");
        else if (*there > excess(from_, reference).value_or(0))
            fail(document + "另有结算，多结算了" + ShortestNumber(*there) + "，请核对！");
    }
} catch (const Failure& failure) {
    fail("核对所结算的单据失败！原因：" + failure.text());
}

// The head office may have taken the same goods back, and paid for them.
void Sending::nameReturnedTwice() try {
    for (const Reference& original : std::as_const(returned_)) {
        // The lines of the original are found by its kind: XSD leads to XSD_MX. One of which less
        // than nothing is left to return has gone back twice.
        Dataset lines = to_.rowsOf(original.kind + "_MX", {original.number});
        for (const Row& line : allRows(lines))
            if (const double left = leftToReturn(line); left < 0)
                fail(QString("%1所退的%2在总店另有退货，[%3]多退了%4，请核对！")
                         .arg(original.by, original.name(), line.text("YPMC"), ShortestNumber(-left)));
    }
} catch (const Failure& failure) {
    fail("核对所退的单据失败！原因：" + failure.text());
}

// Two stores may have let a member spend the same points or money. At the very end, for returns bring some
// back; what the store lacks, too, its cashier was told.
void Sending::nameOverdrawn() try {
    if (spenders_.isEmpty() || !from_.has(partners.table))
        return;
    const QStringList fields{"BM", "MC", "SYJF", "CARD_YE"};
    Dataset members = to_.rowsOf(partners.table, spenders_, fields),
            own = from_.rowsOf(partners.table, spenders_, fields);
    for (const Row& member : allRows(members))
        for (const auto& [field, text] : {std::pair("SYJF", "兑现的积分超过了他在总店的积分，[剩余积分]"),
                                          {"CARD_YE", "用储值卡支付的金额超过了他在总店的余额，[当前余额]"}})
            if (const double left = member.number(field);
                left < 0 && left < own.find({{"BM", member.value("BM")}}).number(field))
                fail(QString("会员[%1 %2]%3为%4，请核对！")
                         .arg(member.text("BM"), member.text("MC"), text, ShortestNumber(left)));
} catch (const Failure& failure) {
    fail("核对会员的积分和余额失败！原因：" + failure.text());
}

// A broken line was told with the tables.
void Sending::failCheck(const QString& name, const Failure& failure) {
    const auto* lost = dynamic_cast<const DatabaseFailure*>(&failure);
    // When the connection was lost and a failure has been told, the check adds nothing. Any other
    // reason, or a loss that is the first failure, is reported under the name of the check.
    if (!lost || lost->kind != DatabaseFailure::ConnectionLost || failures_.isEmpty())
        fail(name + "失败！原因：" + failure.text());
}

// Whoever has found a card that its member reported lost would pay with it elsewhere.
void Sending::nameStoppedCards() try {
    if (to_.isFile || !from_.has(cards.table))
        return;
    // The comparison runs both ways, because a card may have been stopped at either side.
    for (auto& [side, name, other, otherName] :
         {std::tuple(&from_, "门店", &to_, "总店"), {&to_, "总店", &from_, "门店"}}) {
        Dataset stopped = side->rows(cards.table, {stoppedCards, {}}),
                same = other->rowsOf(cards.table, valuesOf(allRows(stopped), "CARD"),
                                     {"CARD", "KHBM", "KHMC", "STATE"});
        for (const Row& card : allRows(stopped))
            if (same.find({{"CARD", card.value("CARD")}, {"KHBM", card.value("KHBM")}, {"STATE", "在用"}}))
                fail(QString("会员卡[%1 %2]在%3已%4，在%5却还在用，请核对！")
                         .arg(card.text("CARD"), card.text("KHMC"), name, card.text("STATE"), otherName));
    }
} catch (const Failure& failure) {
    failCheck("核对会员卡", failure);
}

// No list of the head office offers them, and a new place there could get the same code.
void Sending::nameUnknownPlaces() try {
    if (to_.isFile)
        return;
    // The usual storehouse of a department is its code with 01 behind it and isn't registered.
    // Stock in 0501 is therefore accepted as long as department 05 exists.
    const QString usual =
        " and not exists (select 1 from BM_BM where BM || '01' = KC_KCDTB.CKBM)"; // has no row
    for (const auto& [field, table, further] :
         {std::tuple("BMBM", "BM_BM", QString()), {"CKBM", "BM_CK", usual}}) {
        // Goes over the stock at the head office, whichever store it came from. What is found goes
        // into the log only, because the documents themselves are booked properly.
        const Dataset unknown =
            to_.database.select(QString("select distinct %1 as BM from KC_KCDTB where %1 <> '' and %2 and "
                                        "not exists (select 1 from %3 where BM = KC_KCDTB.%1)%4 order by 1")
                                    .arg(field, inStock, table, further));
        for (int i = 0; i < unknown.count(); ++i)
            watch_.log(QString("总店有%1[%2]的库存，却没有登记它，请以同样的编码和名称登记！")
                           .arg(Catalogue::instance().table(table)->title, unknown.at(i).text("BM")));
    }
} catch (const Failure& failure) {
    failCheck("核对总店的部门和仓库", failure);
}

// --- base data

QStringList Sending::baseData(const BaseDataRequest& request) {
    // One more than the tables, for the price changes.
    steps_ = int(request.tables.size()) + 1;
    requireAnyOf(request.tables, from_);
    // Before the first replacement, since the tables of prices and bar codes need to know which
    // drugs are the store's own even when the drugs themselves aren't exchanged.
    findOwnDrugs(request.tables);
    bool goesOn = true;
    for (const ExchangeTable& table : request.tables)
        if (goesOn && !skips(table))
            goesOn = replace(table, request.ofOwnDepartments);
    if (goesOn && request.withPriceChanges)
        step("调价(促销)单", "下载调价(促销)单", {"TJD_ZB", "TJD_MX", "CXD_ZB", "CXD_MX"},
             [&](Transaction& transaction) { return priceChanges(transaction, request.today); });
    nameFinerNumbers();
    return failures_;
}

bool Sending::replace(const ExchangeTable& table, bool ofOwnDepartments) {
    const QString failing = (from_.isFile ? "接收" : "下载") + table.title;
    return step(table.title, failing, {table.name}, [&](Transaction& transaction) -> Outcome {
        // A failure in the outcome doesn't end the exchange: the step counts as done with no rows,
        // and the next table follows.
        if (!isBaseTable(table.name))
            return {.failures = {table.title + ": 不是基础数据，没有交换！"}};
        Condition where;
        // Only a table that the head office lists with a column BMBM can be narrowed to
        // departments; others are taken whole.
        if (ofOwnDepartments &&
            from_.database.value("select 1 from GG_TB_MX where TableName = ? and MC = 'BMBM'", {table.name})
                .isValid())
            where.sql = DeptRightCondition("BMBM", {}).trimmed();
        // The text is compared as it comes, so this has to stand before the next condition, which
        // adds to it.
        if (where.sql == "1=2") // an emptied table can't be got back
            return {.failures = {table.title + ": 您没有任何部门的权限，该表没有下载！"}};
        if (!where.sql.isEmpty()) // promotions and bar codes that hold in every department
            where.sql += " or coalesce(BMBM, '') in ('', 'ALL')";
        // Everything that may have to stay is read before replace, which leaves in the table only
        // the rows it is given.
        Dataset rows = from_.rows(table.name, where), own = ownRows(table.name, rows),
                beside = rowsBesideOwnDrugs(table.name);
        Outcome outcome{.count = rows.count()};
        if (!where.sql.isEmpty())
            keepOtherDepartments(table.name, where, rows);
        if (table.name == "BM_HYJB")
            outcome.failures << changedTerms(allRows(rows), allRows(own));
        QList<Row> all = withUsed(table, rows, allRows(own), outcome);
        // For drugs that are the store's own, whatever the head office has under their codes
        // belongs to another drug. Its rows go, and the store's own are added in their place.
        all.removeIf([&](const Row& row) { return ownDrugs_.contains(keyText({row.value("YPBM")})); });
        all << allRows(beside);
        to_.replace(table.name, all, [&](double done) { watch_.progress((done_ + done) / steps_); });
        // The drugs are new now, so the links from the other catalogues to them are made again,
        // within the same transaction.
        if (isDrugs(table.name) && !to_.isFile) {
            rememberDrugs(all);
            for (const CatalogueKind* kind : {&wholesalerCatalogue, &insuranceCatalogue})
                matchCatalogue(transaction.database(), *kind);
        }
        return outcome;
    });
}

// Somebody else downloads them.
void Sending::keepOtherDepartments(const QString& table, const Condition& own, Dataset& rows) {
    const QStringList key = Catalogue::instance().table(table)->key;
    // Rows are compared by the whole key of the table, joined into one text, as a department alone
    // doesn't tell them apart.
    const auto keyOf = [&](const RowView& row) {
        QVariantList parts;
        for (const QString& part : key)
            parts << row.value(part);
        return keyText(parts);
    };
    QSet<QString> brought;
    for (const Row& row : allRows(rows))
        brought << keyOf(row);
    // The condition is turned round, so these are exactly the rows that the download didn't ask
    // for. One whose key the head office has brought gives way to it, as the key can't stand
    // twice.
    Dataset others = to_.rows(table, {"not (" + own.sql + ")", own.values});
    for (const Row& row : allRows(others))
        if (!brought.contains(keyOf(row)))
            rows.append().copyFrom(row);
}

QList<Row> Sending::withUsed(const ExchangeTable& table, Dataset& rows, const QList<Row>& own,
                             Outcome& outcome) {
    QList<Row> all = allRows(rows);
    // The head office's rows by code, by name and, for drugs, by bar code. With no rows of one's
    // own there is nothing to look up, and the maps stay empty.
    QHash<QString, Row> known, names, barCodes;
    if (!own.isEmpty()) {
        known = rowsByKey(rows, "BM");
        names = rowsByKey(rows, "MC");
        if (isDrugs(table.name))
            barCodes = rowsByKey(rows, "TM");
    }
    // The table of drugs decides anew which drugs are the store's own; the tables after it use the
    // result.
    if (isDrugs(table.name))
        ownDrugs_.clear();
    for (const Row& row : own) {
        const QString code = keyText({row.value("BM")}),
                      text = QString("%1[%2 %3]").arg(table.title, row.text("BM"), row.text("MC"));
        const Row same = known.value(code);
        const bool isDrug = isDrugs(table.name);
        // Only a drug can differ in this sense, and only if both sides use the code. An empty text
        // lets the head office's row take over.
        const QString difference = isDrug && same ? differenceInStock(same, row) : QString();
        // The head office's row is kept here, but gets what the store must not lose. The changes
        // go into the row that is already in the answer.
        if (same && difference.isEmpty()) {
            keepPosted(*Catalogue::instance().table(table.name), same, row, text, outcome);
            // Under the code of one that is sold out, the head office may have another drug.
            if (isDrug && (isSameDrug(same, row) || isReceived(to_.database, "BM_YP", row.text("BM"))))
                keepBought(same, row, !barCodes.contains(keyText({row.value("TM")})));
            // The stock on the shelf still has the old bar code, which now means another drug.
            // That is told only if there is stock and the drug's code has changed.
            if (const Row other = barCodes.value(keyText({row.value("TM")}));
                other && !row.isEmpty("TM") && row.text("TM") != same.text("TM") &&
                isInStock(*Catalogue::instance().table(table.name), row)) // the till would sell that one
                outcome.failures << QString("%1的条码%2在总店是[%3 %4]的，请给本店的库存另贴条码！")
                                        .arg(text, row.text("TM"), other.text("BM"), other.text("MC"));
            if (isDrug && row.flag("QY_FLAG") && !same.flag("QY_FLAG") &&
                isInStock(*Catalogue::instance().table(table.name), row))
                outcome.failures << text + "在总店已停用，本店还有库存，却不能再销售！";
        }
        // Other tables need nothing if the name is unchanged or nobody uses the entry. A drug goes
        // on from here: either it is missing there, or it differs while in stock, or it is done
        // with.
        if (!isDrug && ((same && same.text("MC") == row.text("MC")) ||
                        !isUsed(table.name, row, names.contains(keyText({row.text("MC")})))))
            continue;
        if (!same) {
            outcome.remarks << text + "在总店不存在，因为本店用过而保留";
        } else if (!isDrug) {
            outcome.remarks << QString("%1在总店是[%2]，本店也改为它").arg(text, same.text("MC"));
            // The store's own drugs name these by their text, and aren't made by somebody else now.
            static const QStringList namedByDrugs = {"BM_SCCJ", "BM_JX", "BM_JLDW"};
            // The entry was renamed there, and its old name isn't used for another one. The
            // records here that repeat the name are given the new one. If the old name now belongs
            // to another code, they stay, since they still name something that exists.
            if (!namedByDrugs.contains(table.name) && !names.contains(keyText({row.value("MC")}))) {
                row.copyFrom(same);
                carryNames(to_.database, *Catalogue::instance().table(table.name), row);
            }
            continue;
        } else if (!difference.isEmpty()) {
            outcome.failures << QString("%1在总店%2，因为还有库存而保留！两边的编码、名称和单位必须一致")
                                    .arg(text, difference);
        } else {
            continue;
        }
        // The store's row takes the place of the head office's under the same code, as both can't
        // stand. Where the code is missing there, nothing is removed.
        all.removeOne(same);
        all << row;
        // Remembered, so that the tables that follow keep the prices and bar codes of this drug,
        // too.
        if (isDrug)
            ownDrugs_ << code;
    }
    return all;
}

// Whatever may have to stay. Without its drug nobody would see the stock any more, take back what is sold
// out, correct a document or receive what was ordered.
Dataset Sending::ownRows(const QString& table, Dataset& theirs) {
    // A file has nothing of its own to keep, and a table without a column BM isn't referred to by
    // code.
    if (to_.isFile || !Catalogue::instance().column(table, "BM"))
        return {};
    if (!isDrugs(table))
        return to_.rows(table);
    // Drugs in stock or on order are read even if the head office has their code, because withUsed
    // has to compare the two.
    Dataset own = to_.rows(table, {"BM in (select YPBM from KC_KCDTB union select YPBM from DHD_MX)", {}});
    const QHash<QString, Row> known = rowsByKey(theirs, "BM"), staying = rowsByKey(own, "BM");
    Dataset drugs = to_.database.select("select BM from BM_YP", {}, table);
    QVariantList others;
    for (const Row& drug : allRows(drugs))
        if (const QString code = keyText({drug.value("BM")});
            !known.contains(code) && !staying.contains(code))
            others << drug.value("BM");
    const QVariantList used = usedDrugs(others);
    if (!used.isEmpty())
        own.addStored(to_.rowsOf(table, used));
    return own;
}

// Asked for many at once: not every column that names drugs has an index.
QVariantList Sending::usedDrugs(QVariantList drugs) {
    QVariantList used;
    // The list is a copy of the caller's and gets shorter: a drug found in one table isn't looked
    // for in the next.
    for (const auto& [table, column] : usesOfDrugs())
        for (const QVariantList& group : inGroups(drugs)) {
            const Dataset found = to_.database.select(
                QString("select BM from BM_YP where BM in %1 and BM in (select %2 from %3)")
                    .arg(marksFor(group.size()), column, table),
                group);
            for (int i = 0; i < found.count(); ++i) {
                used << found.at(i).value("BM");
                drugs.removeOne(used.last());
            }
        }
    return used;
}

// Some are named by their names: those of which the head office has one, too, need no second one.
bool Sending::isUsed(const QString& table, const Row& own, bool isNameKnown) {
    // A row with nothing but the code makes tableNaming look for the code alone. The whole row
    // lets it find uses by name as well.
    Dataset code;
    code.addColumn(own.column("BM"));
    code.append().copyFrom(own, {"BM"});
    code.acceptChanges();
    return !tableNaming(to_.database, table, isNameKnown ? code.at(0) : own).isEmpty();
}

// Where the drugs themselves stay as they are, and only their prices or bar codes come.
void Sending::findOwnDrugs(const QList<ExchangeTable>& tables) {
    // When the drugs are exchanged themselves, withUsed fills the set instead. Without drugs on
    // the other side nothing can be compared, and the set stays empty.
    if (to_.isFile || !from_.has("BM_YP") ||
        std::ranges::any_of(tables, [](const ExchangeTable& table) { return isDrugs(table.name); }))
        return;
    Dataset own = to_.database.select("select BM from BM_YP", {}, "BM_YP");
    Dataset theirs = from_.rowsOf("BM_YP", valuesOf(allRows(own), "BM"), {"BM"});
    const QHash<QString, Row> known = rowsByKey(theirs, "BM");
    for (const Row& drug : allRows(own))
        if (const QString code = keyText({drug.value("BM")}); !known.contains(code))
            ownDrugs_ << code;
}

// Prices, bar codes and shelves of drugs that are the store's own.
Dataset Sending::rowsBesideOwnDrugs(const QString& table) {
    Dataset found;
    if (!Catalogue::instance().column(table, "YPBM"))
        return found;
    for (const QStringList& group : inGroups(ownDrugs_.values())) {
        const Dataset rows =
            to_.rows(table, {"YPBM in " + marksFor(group.size()), QVariantList(group.begin(), group.end())});
        // A dataset without columns is still unused and takes the first group as it is; later
        // groups are added to it.
        found.columns().isEmpty() ? void(found = rows) : found.addStored(rows);
    }
    return found;
}

// Most herbs have neither bar code nor approval number: renamed there, they are known by having come from
// there.
void Sending::rememberDrugs(QList<Row> drugs) {
    // The store's own drugs are left out: one noted as received would later be taken for the head
    // office's, whatever its name.
    drugs.removeIf([&](const Row& drug) { return ownDrugs_.contains(keyText({drug.value("BM")})); });
    for (const QList<Row>& group : inGroups(drugs)) {
        QVariantList values;
        for (const Row& drug : group)
            values << "BM_YP" << drug.value("BM");
        // Two drugs make two pairs of marks and four values. Those noted by an earlier download
        // are passed over, so the statement can be repeated.
        to_.database.execute("insert into JK_JSDJ (TableName, DJID) values " +
                                 QStringList(group.size(), marksFor(2)).join(", ") +
                                 " on conflict do nothing",
                             values);
    }
}

// Of a drug whose stock would become the head office's.
QString Sending::differenceInStock(const RowView& theirs, const RowView& own) {
    // A drug that came from the head office remains the same one under another name. For one
    // entered here, isSameDrug has to decide.
    const bool wasReceived = isReceived(to_.database, "BM_YP", own.text("BM"));
    const QString difference =
        differenceThere(from_, theirs, own, wasReceived || isSameDrug(theirs, own), wasReceived);
    const TableInfo& drugs = *Catalogue::instance().table("BM_YP");
    // Without stock a difference does no harm, and the code passes to the head office's drug. The
    // stock is asked for only if there is a difference.
    return !difference.isEmpty() && isInStock(drugs, own) ? difference : QString();
}

// A drug, or the place of some.
bool Sending::isInStock(const TableInfo& table, const RowView& record) {
    const QList<Column>& columns = Catalogue::instance().table("KC_KCDTB")->columns;
    // Finds the column of the stock table that names this kind of record. A table that stock
    // doesn't refer to has none, and the answer is false without a query.
    const auto naming = std::ranges::find(columns, table.name, &Column::names);
    return naming != columns.end() &&
           to_.database
               .value(
                   QString("select 1 from KC_KCDTB where %1 = ? and %2 limit 1").arg(naming->name, inStock),
                   {record.value("BM")})
               .isValid();
}

// Stock is looked for as it was received: by batch or not, and in a storehouse of its department.
void Sending::keepPosted(const TableInfo& table, const Row& theirs, const RowView& own, const QString& name,
                         Outcome& outcome) {
    // The store's value is written into the row that replaces its own, and a remark tells of it.
    // The stock is asked about last, once a value is known to differ.
    for (const Column& column : table.columns)
        if (column.names.endsWith(" posted") && !column.names.contains('.') &&
            own.text(column.name) != theirs.text(column.name) && isInStock(table, own)) {
            outcome.remarks << QString("%1的%2与总店的不同，因为还有库存而保留")
                                   .arg(name, QString(column.caption).remove("编码"));
            theirs.set(column.name, own.value(column.name));
        }
}

// Members keep the terms that they have until somebody brings them the new ones.
QStringList Sending::changedTerms(const QList<Row>& levels, const QList<Row>& own) {
    QStringList changed;
    // A level is reported only if its price or discount has changed and at least one member still
    // has other terms. Once the members have been brought up to date, a further download is
    // silent.
    for (const Row& level : levels)
        for (const Row& before : own)
            if (before.value("BM") == level.value("BM") &&
                (before.text("JG") != level.text("JG") || before.number("ZK") != level.number("ZK")) &&
                to_.database
                    .value("select 1 from BM_WLDW where HYJB = ? and (SYJG <> ? or SYZK <> ?) limit 1",
                           {level.value("BM"), level.value("JG"), level.value("ZK")})
                    .isValid())
                changed << QString("会员级别[%1]的适用价格或折扣已改变，请在[会员级别]中按[更新]，"
                                   "否则本店已有的会员仍按原来的")
                               .arg(level.text("MC"));
    return changed;
}

// They only tell of the prices, which came with the drugs.
Outcome Sending::priceChanges(Transaction& transaction, const QDate& today) {
    // The day itself and the seven before it: on the 10th, from the 3rd on. Without a valid day
    // there is no limit.
    const Condition recent =
        today.isValid() ? periodCondition("RQ", {today.addDays(-7), today}) : Condition();
    // A known number is left as it is.
    Outcome outcome{.count = documentsOf(transaction, {"TJD_ZB", "调价(促销)单"}, recent).count};
    if (from_.has("CXD_ZB"))
        takePromotions(transaction, today, outcome);
    return outcome;
}

// They hold as long as the head office has them.
void Sending::takePromotions(Transaction& transaction, const QDate& today, Outcome& outcome) {
    // Promotions received earlier are known by their entry in JK_JSDJ. Those that the store made
    // itself have none and stay.
    const QString former = "delete from %1 where ID in (select DJID from JK_JSDJ where TableName = 'CXD_ZB')";
    if (!to_.isFile) {
        // Lines go before their headers, and the entries after both, since the two deletions find
        // their rows by them.
        for (const char* table : {"CXD_MX", "CXD_ZB"})
            to_.database.execute(former.arg(table));
        // The store may give the number of one that was withdrawn to its own.
        to_.database.execute("delete from JK_JSDJ where TableName = 'CXD_ZB'");
    }
    Condition running{"SH = 'T'", {}};
    // Takes what ends today or later; what has run out isn't brought again, though it was deleted
    // above.
    if (today.isValid())
        running += {"SSSJ2 >= ?", {today}};
    outcome.count += documentsOf(transaction, {"CXD_ZB", "促销单"}, running).count;
    // Of documentsOf only the count is used. What was not taken is found here by comparing again,
    // as the advice for a promotion is different from that for other documents.
    Dataset theirs = from_.rows("CXD_ZB", running),
            present = to_.rowsOf("CXD_ZB", valuesOf(allRows(theirs), "ID"), {"ID"});
    const QSet<QString> others =
        to_.isFile ? QSet<QString>()
                   : differingDocuments(from_, to_, "CXD_ZB", valuesOf(allRows(present), "ID"));
    for (const Row& promotion : allRows(present))
        if (others.contains(keyText({promotion.value("ID")})))
            outcome.failures << QString("促销单[%1]没有接收：本店的同号促销单与它不同，请把本店的以其它单号"
                                        "重新录入，再接收一次")
                                    .arg(promotion.text("ID"));
    // Of five running promotions with four here, one was refused. One whose number is used here by
    // a different promotion counts as present and has been told above.
    if (const int missing = theirs.count() - present.count(); missing > 0)
        outcome.failures
            << QString("%1 张促销单没有接收，因为其中有与总店不同的药品，请在本店登记").arg(missing);
}

// Options are each account set's own, and with fewer decimals a gram would be sold at another price, with
// another meaning of prices everything.
void Sending::nameFinerNumbers() try {
    if (to_.isFile)
        return;
    const int ofPrices = FormDM->PriceDecimals, ofQuantities = FormDM->QtyDecimals;
    // Each option is compared with a text about the finest number found here after the exchange;
    // it is empty when the decimals suffice.
    for (const auto& [option, decimals, finer] :
         {std::tuple("单价小数位数", ofPrices, finerPrice(to_.database, ofPrices)),
          {"数量小数位数", ofQuantities, finerQuantity(to_.database, ofQuantities)}})
        if (!finer.isEmpty())
            fail(QString("%1，本店的[%2]却只有%3，请立即在[帐套选项]中改为与总店相同的！")
                     .arg(finer, option)
                     .arg(decimals));
    const auto isTaxed = [](const QString& tracked) { return tracked.endsWith("_HS"); };
    const bool here = isTaxed(FormDM->SalesPriceField);
    // Whether prices include tax is told by the ending _HS. A file isn't asked for this setting.
    // The difference matters only if some tax rate is above zero, by default or with a drug in
    // use.
    if (!from_.isFile && here != isTaxed(from_.database.value("select SJ_GZFS from GG_XTBL").toString()) &&
        (FormDM->DefaultTaxRate > 0 ||
         to_.database.value("select 1 from BM_YP where QY_FLAG = 'T' and RT > 0 limit 1").isValid()))
        fail(QString("总店的售价%1税，本店的[售价跟踪方式]却%2税，收款会与总店不同，"
                     "请立即在[帐套选项]中改为与总店相同的！")
                 .arg(here ? "不含" : "含", here ? "含" : "不含"));
} catch (const Failure& failure) {
    failCheck("核对小数位数", failure);
}

} // namespace

static QStringList sendMarked(Database& store, Database& to, const BusinessRequest& request,
                              const SendingWatch& watch, QList<SentRow>& sent) {
    // The Sending ends with this function, and with it the snapshot of the store, before the
    // caller writes marks there. If it throws, the list of sent rows stays empty and nothing gets
    // marked.
    Sending sending(store, to, watch);
    const QStringList failures = sending.business(request);
    sent = sending.sent();
    return failures;
}

static void begin(Database& store, Database* headOffice, const BusinessRequest& request,
                  const SendingWatch& watch) {
    // Without a period the marks begin with the earliest day. Otherwise documents before the
    // period are left out at the first sending, and their number is told, as nobody would miss
    // them by himself.
    const QDate first = request.period ? request.period->from : theBeginning;
    if (const int older = beginMarks(store, headOffice, first); older > 0)
        watch.log(
            QString(
                "这是第一次发送，更早的 %1 张单据没有发送。总店需要时，请把[业务日期范围]提前，再发送一次")
                .arg(older));
}

QStringList sendBusiness(Database& from, Database& to, const BusinessRequest& request,
                         const SendingWatch& watch) {
    QList<SentRow> sent;
    // A file keeps no marks: those belong to the store, which made them at the export.
    if (isExchangeFile(from))
        return sendMarked(from, to, request, watch, sent);
    begin(from, &to, request, watch);
    const QStringList failures = sendMarked(from, to, request, watch, sent);
    // Rows are marked even if others have failed, for the list holds just what the other side has.
    // The rest stays unmarked and is due the next time.
    mark(from, sent, false);
    return failures;
}

QStringList exportBusiness(Database& store, const QString& path, const BusinessRequest& request,
                           const SendingWatch& watch) {
    QList<SentRow> sent;
    QStringList failures;
    // No head office is there to be asked, so the marks begin from the store's data alone.
    begin(store, nullptr, request, watch);
    writeExchangeFile(path,
                      [&](Database& file) { failures = sendMarked(store, file, request, watch, sent); });
    // Reached only when the file is complete and in its place. After a failure nothing is marked,
    // and the same documents go into the next file.
    mark(store, sent, true);
    return failures;
}

void requireDocumentsOf(const QString& store, Database& file, const QList<ExchangeTable>& tables) {
    ExchangeSide side(file);
    requireAnyOf(tables, side);
    QStringList others;
    for (const ExchangeTable& table : tables) {
        if (!side.has(table.name))
            continue;
        const QString code = documentKindIn(table.name).department;
        const Dataset found =
            file.select(QString("select distinct %1 as BM, %2 as MC from %3 where %1 <> '' order by 1")
                            .arg(code, QString(code).replace("BMBM", "BMMC"), table.name));
        for (int i = 0; i < found.count(); ++i) {
            // One department that begins with the store's code is enough: store 01 accepts 0102. A
            // file without any documents passes as well, since it names no other store.
            if (found.at(i).text("BM").startsWith(store, Qt::CaseInsensitive)) // or of what is below it
                return;
            others << "[" + found.at(i).text("BM") + " " + found.at(i).text("MC") + "]";
        }
    }
    others.removeDuplicates();
    if (!others.isEmpty())
        throw Failure("文件中只有" + others.join("、") + "的单据，请核对！");
}

QStringList leftOut(Database& file, Database& here, const QList<ExchangeTable>& chosen) {
    // Both sides are only read here. Tables that were chosen are passed over, as their documents
    // have been dealt with one by one.
    ExchangeSide from(file), to(here);
    const Dataset tables = exchangeTables(TableGroup::Documents);
    QStringList texts;
    for (int i = 0; i < tables.count(); ++i) {
        const RowView table = tables.at(i);
        const QString name = table.text("TableName");
        if (!from.has(name) || std::ranges::any_of(chosen, [&](const auto& one) { return one.name == name; }))
            continue;
        Dataset sent = file.select("select ID from " + name + " where SH = 'T'", {}, name);
        // Of ten audited documents in the file with seven here, three are missing. Those that an
        // earlier file has brought aren't counted.
        const int missing = sent.count() - to.rowsOf(name, valuesOf(allRows(sent), "ID"), {"ID"}).count();
        if (missing > 0)
            texts << QString("%1: %2 条没有接收，因为没有选中！").arg(table.text("DisplayName")).arg(missing);
    }
    return texts;
}

QStringList sendBaseData(Database& from, Database& to, const BaseDataRequest& request,
                         const SendingWatch& watch) {
    return Sending(from, to, watch).baseData(request);
}
