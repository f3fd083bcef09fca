/*
 * Books documents that were audited in another account set, all of one table in one transaction.
 * `Reception::book` marks them in JK_JSDJ, moves the stock of all at once, books them one by one
 * with a single document object, and then makes up for settlements and returns that came before
 * them. What a table needs is looked up among the registered kinds. The functions at the end read
 * these marks, or replace one when a document becomes this account set's own.
 */
#include "documents/received.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "documents/goods/goodsdocument.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/sources.h"

#include <map>

namespace {

// Made at first use, so kinds can register at any time during the start. A map leaves its entries
// in place, which keeps the pointers from `receivedKind` valid while others are added.
std::map<QString, ReceivedKind>& kindsByTable() {
    static std::map<QString, ReceivedKind> kinds;
    return kinds;
}

// What audited documents settle of these, by their number and partner.
QHash<QString, double> settledAmounts(Database& database, const QString& kind, const QVariantList& numbers) {
    QHash<QString, double> amounts;
    for (const auto& [header, settling] : kindsByTable()) {
        const QString lines = settling.code + "_MX";
        // Only kinds whose lines have the column DJLX can name a document that they settle.
        if (!Catalogue::instance().column(lines, "DJLX"))
            continue;
        // In groups, to limit the placeholders of one statement.
        for (const QVariantList& group : inGroups(numbers)) {
            const Dataset found =
                database.select(QString("select M.DJID, Z.DWBM, M.XJS from %1 M join %2 Z on Z.ID = M.ID "
                                        "where Z.SH = 'T' and M.DJLX = ? and M.DJID in %3")
                                    .arg(lines, header, marksFor(group.size())),
                                QVariantList{kind} + group, lines);
            // The key has the partner of the settling document, so a settlement under another
            // partner isn't found by the callers. Several for one document add up.
            for (int i = 0; i < found.count(); ++i)
                amounts[keyText({found.at(i).value("DJID"), found.at(i).value("DWBM")})] +=
                    found.at(i).number("XJS");
        }
    }
    return amounts;
}

QVariantList numbersOf(const QList<DocumentCopy>& copies) {
    QVariantList numbers;
    for (const DocumentCopy& copy : copies)
        numbers << copy.header.value("ID");
    return numbers;
}

} // namespace

void registerReceivedKind(ReceivedKind kind) {
    const QString table = documentKind(kind.code).header;
    // Registering a kind again replaces the former entry.
    kindsByTable().insert_or_assign(table, std::move(kind));
}

const ReceivedKind* receivedKind(const QString& headerTable) {
    const auto found = kindsByTable().find(headerTable);
    return found == kindsByTable().end() ? nullptr : &found->second;
}

Reception::Reception(Transaction& transaction, const QString& headerTable)
    : booking_{transaction, Posting::Audit, true}, table_(headerTable) {
    // Without a registered kind `document_` stays null, and `book` only keeps marks and sources.
    if (const ReceivedKind* kind = receivedKind(headerTable))
        document_ = kind->make();
}

void Reception::rewind(const DocumentCopy& copy) const {
    if (copy.header.has("PZH")) // the voucher stays where it was made
        copy.header.set("PZH", "");
    if (copy.header.has("ID_JBD"))
        copy.header.set("ID_JBD", otherShift);
    // The kind resets what later documents had changed. An order, for instance, gets EJS 0 and its
    // full advance as WJS, because the settling documents are counted when they are booked here.
    if (document_)
        document_->rewind(copy);
}

void Reception::book(const QList<DocumentCopy>& copies, const std::function<void()>& afterEach) {
    QList<QVariantList> marks, partners;
    for (const DocumentCopy& copy : copies) {
        marks << QVariantList{table_, copy.header.value("ID")};
        if (copy.header.has("DWBM"))
            partners << QVariantList{copy.header.value("DWBM")};
    }
    // These are the rows that `isReceived` looks for.
    lockedRows(booking_.transaction, "JK_JSDJ", marks, [](const Row&) {}).apply(booking_.transaction);
    // Stands before the branch because the notes it links may be of a table without a registered
    // kind.
    keepGenerated(copies);
    if (!document_) {
        for (const DocumentCopy& copy : copies) { // a receipt finds its orders through its acceptance
            Dataset sources = Dataset::ofTable("GG_DJLY");
            // "YSD_ZB" without its last three characters is the kind "YSD".
            takeSources(sources, table_.chopped(3), copy);
            keepSources(booking_.transaction, sources);
        }
        return;
    }

    // Document by document, stock rows and partners would be locked in no order, and tills would wait for
    // this transaction while it waits for them.
    moveStock(copies);
    // The rows aren't used: what counts is the locks, which last until the transaction ends.
    lockedRows(booking_.transaction, "BM_WLDW", partners);
    Booking rest = booking_;
    // Keeps `book` from moving the same goods a second time.
    rest.stockHasMoved = true;
    for (const DocumentCopy& copy : copies) {
        try {
            // The one document object is filled anew for each copy, so its sources have to be kept
            // before the next turn.
            document_->takeCopy(booking_.database(), copy);
            document_->book(rest);
            keepSources(booking_.transaction, document_->sources);
        } catch (const DatabaseFailure& failure) {
            // Built anew with its `kind`, so that the caller can still tell which database failure
            // it was.
            throw DatabaseFailure(failure.kind, "单据[" + copy.header.text("ID") + "]：" + failure.text());
        } catch (const Failure& failure) {
            throw Failure("单据[" + copy.header.text("ID") + "]：" + failure.text());
        }
        afterEach();
    }
    // Waits until the loop is through, since it changes the rows stored there.
    if (document_->header.has("WJS"))
        settleLateComers(copies);
    if (document_->lines.has("YTSL"))
        returnLateComers(copies);
}

// The goods of a note that a receipt has generated are in stock already. Either may come first.
void Reception::keepGenerated(const QList<DocumentCopy>& copies) {
    for (const QString kind : {"SHD", "YSD"}) {
        if (table_ != "RKD_ZB" && table_ != kind + "_ZB")
            continue;
        // Both sides must be audited here, so the first to come finds no partner and the second
        // writes the link. A receipt is looked up for both kinds of note, a note only for its own.
        const QString sql = QString("select 'RKD' as DJLX, RKD_ZB.ID as DJID, '%1' as LYLX, %1_ZB.ID as LYID "
                                    "from %1_ZB join RKD_ZB on RKD_ZB.ID = ID_RKD "
                                    "where %1_ZB.SH = 'T' and RKD_ZB.SH = 'T' and %2.ID in ")
                                .arg(kind, table_);
        for (const QVariantList& group : inGroups(numbersOf(copies)))
            keepSources(booking_.transaction,
                        booking_.database().select(sql + marksFor(group.size()), group, "GG_DJLY"));
    }
}

void Reception::moveStock(const QList<DocumentCopy>& copies) {
    // Kinds without goods have no stock to move.
    auto* goods = dynamic_cast<GoodsDocument*>(document_.get());
    if (!goods)
        return;
    QList<StockMove> moves;
    for (int i = 0; i < copies.size(); ++i) {
        goods->takeCopy(booking_.database(), copies[i]);
        for (StockMove& move : goods->allStockMoves(Posting::Audit)) {
            move.line = i; // here a refusal has to tell the document
            moves << std::move(move);
        }
    }
    try {
        // One call for all documents lets the rows be locked in one order. The refused line is an
        // index into `copies`, as set above.
        postStock(booking_, moves, actionText(Posting::Audit));
    } catch (const LineRefusal& refusal) {
        throw Failure("单据[" + copies[refusal.line].header.text("ID") + "]：" + refusal.text());
    }
}

// What settles a document may have come first: receipts and payments settle each other's advances, so no
// order of the tables would do. The partner's balance has had its part then.
void Reception::settleLateComers(const QList<DocumentCopy>& copies) {
    const QHash<QString, double> amounts =
        settledAmounts(booking_.database(), document_->kind.code, numbersOf(copies));
    for (const DocumentCopy& copy : copies) {
        const double amount = amounts.value(keyText({copy.header.value("ID"), copy.header.value("DWBM")}));
        if (amount == 0)
            continue;
        // Read again under a lock, because booking may have changed the row since the copy was
        // made. If 30 was settled early and WJS is 90, it becomes 60 and EJS grows by 30.
        Dataset stored = lockedRows(booking_.transaction, table_, {{copy.header.value("ID")}});
        stored.at(0).set("EJS", stored.at(0).number("EJS") + amount);
        stored.at(0).set("WJS", stored.at(0).number("WJS") - amount);
        stored.apply(booking_.transaction);
    }
}

// One that had to wait for a drug may come after what was brought back of it.
void Reception::returnLateComers(const QList<DocumentCopy>& copies) {
    bookEarlierReturns(booking_, document_->kind.code, numbersOf(copies));
}

void takeLateSettlements(Database& database, const QString& kind, const Row& header) {
    // Nobody can have settled what was never audited. Income may have been unaudited with its settlements.
    if (header.isEmpty("SHR") || header.number("EJS") != header.number("XJS"))
        return;
    const double amount = settledAmounts(database, kind, {header.value("ID")})
                              .value(keyText({header.value("ID"), header.value("DWBM")}));
    if (amount == 0)
        return;
    header.set("EJS", header.number("EJS") + amount);
    header.set("WJS", header.number("WJS") - amount);
}

bool Reception::bookNews(const RowView& header) {
    return document_ && document_->bookNews(booking_, header);
}

// Whose audit has been this account set's own since.
static QString onceReceived(const QString& headerTable) {
    // "XSD_ZB*" is no table's name, so both marks can share JK_JSDJ without being confused.
    return headerTable + "*";
}

bool isReceived(Database& database, const QString& headerTable, const QString& number) {
    return database.value("select 1 from JK_JSDJ where TableName = ? and DJID = ?", {headerTable, number})
        .isValid();
}

bool hasSentDocuments(Database& database, const QString& shop) {
    // Looks only at the shop's last 20 audited documents of the table, which bounds the work.
    // Either mark counts, so a document that was taken over still shows that the shop sends.
    const auto latestIn = [](const QString& table) {
        return QString("select 1 from (select ID from %1 where BMBM = ? and SH = 'T' order by RQ desc limit "
                       "20) L "
                       "join JK_JSDJ J on J.DJID = L.ID and J.TableName in ('%1', '%2')")
            .arg(table, onceReceived(table));
    };
    return database.value(latestIn("XSD_ZB") + " union all " + latestIn("RKD_ZB"), {shop, shop}).isValid();
}

bool worksElsewhere(Database& database, const QString& shop) {
    // The two cases answer a shop without documents differently: false here, true below, where
    // having no audited sale or receipt is itself the sign.
    if (FormDM->AccountSetType == 0)
        return hasSentDocuments(database, shop);
    const QString any = "select 1 from %1 where BMBM = ? and SH = 'T'";
    return !database.value(any.arg("XSD_ZB") + " union all " + any.arg("RKD_ZB") + " limit 1", {shop, shop})
                .isValid();
}

bool cameFromStore(Database& database, const QString& headerTable, const QString& number) {
    return isReceived(database, headerTable, number) ||
           isReceived(database, onceReceived(headerTable), number);
}

void markChanged(Database& database, const QString& headerTable, const QString& number) {
    // A document without a row in JK_FSDJ is left alone; none is added.
    database.execute("update JK_FSDJ set RQ = null where TableName = ? and DJID = ?", {headerTable, number});
}

bool forgetReception(Database& database, const QString& headerTable, const QString& number) {
    // Done first, so it takes effect even when the document was never received and the answer is
    // false.
    markChanged(database, headerTable, number);
    if (database.execute("delete from JK_JSDJ where TableName = ? and DJID = ?", {headerTable, number}) == 0)
        return false;
    // From here on `isReceived` denies the document while `cameFromStore` still knows it. The mark
    // may be there from an earlier time that it was received and forgotten, hence the conflict
    // clause.
    database.execute("insert into JK_JSDJ (TableName, DJID) values (?, ?) on conflict do nothing",
                     {onceReceived(headerTable), number});
    return true;
}
