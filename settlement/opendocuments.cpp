/*
 * Finds what is still open between a partner and the pharmacy and settles it. openDocuments lists
 * audited documents and opening items whose WJS isn't 0, allocateMoney spreads a sum over such
 * lines, and renewOpenAmounts reads their amounts again. postSettlement then locks the rows behind
 * the lines, moves XJS from WJS to EJS and books the partner's balances. A line names its row by
 * DJLX and DJID; placeOf turns that into table and key, and SettledRows reads and writes the rows
 * table by table. Amortisation shares moveAmount and the two failures.
 */
#include "settlement/opendocuments.h"

#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "documents/lockedrows.h"

#include <map>

namespace {

struct BalanceNames {
    QString field;   // of BM_WLDW
    QString opening; // as opening balances call it
    QString kind;    // of a line that settles an opening item
};
// The value of the Balance is the index, so the rows must stand in the order of its enumerators.
// QCWLD-YS and QCWLD-YF each stand for two balances.
const BalanceNames& namesOf(Balance balance) {
    static const BalanceNames names[] = {{"YINSYE", "应收账款", "QCWLD-YS"},
                                         {"YINFYE", "应付账款", "QCWLD-YF"},
                                         {"YUSYE", "预收账款", "QCWLD-YS"},
                                         {"YUFYE", "预付账款", "QCWLD-YF"}};
    return names[int(balance)];
}

bool isOpeningItem(const RowView& line) {
    return line.text("DJLX").startsWith("QCWLD");
}

// A year's end carries open items over under their old number: the latest one counts.
QVariantList openingItemKey(Database& database, const RowView& header, const RowView& line, Balance balance,
                            bool auditedOnly) {
    // The header's own department outranks age: its item in an older opening document is taken
    // before another department's in the latest one.
    const Dataset found = database.select(
        QString("select M.ID, M.XH from QCWLD_MX M join QCWLD_ZB Z on Z.ID = M.ID "
                "where M.DJID = ? and M.DWBM = ? and M.KXLX = ?%1 "
                "order by case when M.BMBM = ? then 0 else 1 end, M.ID desc, M.XH limit 1")
            .arg(auditedOnly ? " and Z.SH = 'T'" : ""),
        {line.text("DJID"), header.text("DWBM"), namesOf(balance).opening, header.text("BMBM")}, "QCWLD_MX");
    return found.isEmpty() ? QVariantList() : QVariantList{found.at(0).value("ID"), found.at(0).value("XH")};
}

// Asked once the row is locked: whoever unaudits an opening document locks its items, too.
bool isAudited(Database& database, const RowView& settled) {
    // Rows of opening items have no SH of their own; it stands in their header, QCWLD_ZB.
    return settled.has("SH")
               ? settled.flag("SH")
               : database.value("select SH from QCWLD_ZB where ID = ?", {settled.value("ID")}) == "T";
}

struct Place {
    QString table;
    QVariantList key; // empty: there is no such row
};

// Of the document or the opening item that a line settles.
Place placeOf(Database& database, const RowView& header, const RowView& line, Balance balance,
              bool auditedOnly) {
    if (isOpeningItem(line))
        return {"QCWLD_MX", openingItemKey(database, header, line, balance, auditedOnly)};
    return {documentKind(line.text("DJLX")).header, {line.value("DJID")}};
}

// The rows behind some lines, read table by table.
class SettledRows {
public:
    using Read = std::function<Dataset(const QString& table, const QList<QVariantList>& keys)>;

    // One read serves all rows of a table, and the map goes through the tables in the order of
    // their names, so postSettlement takes its locks in the same table order each time.
    SettledRows(const QList<Place>& places, const Read& read) {
        std::map<QString, QList<QVariantList>> keys;
        for (const Place& place : places)
            if (!place.key.isEmpty())
                keys[place.table] << place.key;
        for (const auto& [table, wanted] : keys)
            tables_.emplace(table, read(table, wanted));
    }
    // Two lines that settle the same document get the same row, so the second sees what the first
    // has left. An empty key gives an empty row, which callers test.
    Row at(const Place& place) {
        if (place.key.isEmpty())
            return {};
        Dataset::Key key{{"ID", place.key[0]}};
        if (place.key.size() > 1)
            key << std::pair<QString, QVariant>("XH", place.key[1]);
        return tables_[place.table].find(key);
    }
    void apply(Transaction& transaction) {
        for (auto& [table, rows] : tables_)
            rows.apply(transaction);
    }

private:
    std::map<QString, Dataset> tables_;
};

} // namespace

QString balanceName(Balance balance) {
    return namesOf(balance).opening;
}

// The third member names the field that is due, which is read as YJS; SRD and ZCD are the income
// and expense documents, due with their total ZJE.
const QList<OpenSource>& openSources() {
    static const QList<OpenSource> all = {{"DHD", Balance::AdvancePaid},
                                          {"XDD", Balance::AdvanceReceived},
                                          {"XSD", Balance::Receivable, "YJS", false, "SKQZ"},
                                          {"RKD", Balance::Payable, "YJS", false, "FKQZ"},
                                          {"THD", Balance::Receivable, "YJS", false, "SKQZ"},
                                          {"XTD", Balance::Payable, "YJS", false, "FKQZ"},
                                          {"FKD", Balance::AdvancePaid, "ZJE", true},
                                          {"SKD", Balance::AdvanceReceived, "ZJE", true},
                                          {"SRD", Balance::Receivable, "ZJE"},
                                          {"ZCD", Balance::Payable, "ZJE"}};
    return all;
}

Dataset openDocuments(const OpenDocumentRequest& request) {
    Database& database = *FormDM->MainConnection;
    // The values are bound by position: partner, then department, as ofPartner writes the
    // placeholders.
    QVariantList values{request.partner};
    auto ofPartner = [&](const QString& table) {
        return table + "DWBM = ?" + (request.department.isEmpty() ? "" : " and " + table + "BMBM = ?");
    };
    if (!request.department.isEmpty())
        values << request.department;

    Dataset all;
    auto add = [&](const QString& sql, const QVariantList& bound) {
        const Dataset rows = database.select(sql, bound, "SKD_MX");
        if (all.columns().isEmpty())
            all = rows;
        else
            all.addStored(rows);
    };
    for (const OpenSource& source : openSources())
        if (request.balances.contains(source.balance))
            add(QString("select '%1' as DJLX, ID as DJID, RQ as DJRQ, ZY, %2 as YJS, EJS, WJS, JBRMC, ZDR, "
                        "SHR, BZ from %1_ZB where SH = 'T' and WJS <> 0 and %3%4 order by RQ, ID")
                    .arg(source.kind, source.due, ofPartner({}), source.advancesOnly ? " and BJ = 'T'" : ""),
                values);
    // The text put before ZY marks the item as an opening balance, and both together are cut to 50
    // characters. KXLX has the last placeholder, so its value is appended.
    for (const Balance balance : request.balances) {
        const BalanceNames& names = namesOf(balance);
        add(QString("select '%1' as DJLX, M.DJID, M.DJRQ, substr('期初往来余额-%2' || case when M.ZY = '' "
                    "then '' else '-' || M.ZY end, 1, 50) as ZY, M.YJS, M.EJS, M.WJS, M.JBRMC, M.ZDR, M.SHR, "
                    "M.BZ from QCWLD_MX M join QCWLD_ZB Z on Z.ID = M.ID where Z.SH = 'T' and M.WJS <> 0 "
                    "and %3 and M.KXLX = ? order by Z.RQ, M.ID, M.XH")
                .arg(names.kind, names.opening, ofPartner("M.")),
            values + QVariantList{names.opening});
    }
    for (int i = 0; i < all.count(); ++i) // sales know their minute, which nobody wants to read on a receipt
        all.at(i).set("DJRQ", all.at(i).date("DJRQ"));
    if (request.negativeOnly)
        all.setFilter([](const RowView& row) { return row.number("WJS") < 0; });
    return all;
}

// balances must not be empty, as its first one is the fallback. If it holds both receivables and
// advances received, QCWLD-YS goes to whichever stands first.
Balance balanceOf(const QString& documentKind, const QList<Balance>& balances) {
    for (const OpenSource& source : openSources())
        if (source.kind == documentKind && balances.contains(source.balance))
            return source.balance;
    for (const Balance balance : balances)
        if (namesOf(balance).kind == documentKind)
            return balance;
    return balances.first();
}

void allocateMoney(Dataset& lines, double money) {
    // Settled before the loop, as money may reach 0 on the way, and there it means spent instead
    // of all.
    const bool whole = money == 0;
    bool isSpent = false;
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const double open = line.number("WJS");
        // With 100 for open amounts of 60, -20 and 90, the lines get 60, -20 and 60: the negative
        // one gives 20 back, and the last takes what is left. Lines after that stay empty. A sum
        // used up exactly by a line doesn't end the run, so a negative line right after it is
        // still taken.
        const bool isLast = !whole && open > money;
        const double amount = isSpent ? 0 : isLast ? money : open;
        line.set("XJS", amount == 0 ? QVariant() : amount);
        money = snapped(money - amount);
        isSpent = isSpent || isLast;
    }
}

void renewOpenAmounts(const RowView& header, Dataset& lines, const BalanceOfLine& balanceOfLine) {
    Database& database = *FormDM->MainConnection;
    QList<Place> places;
    for (int i = 0; i < lines.count(); ++i)
        places << (lines.at(i).number("XJS") == 0
                       ? Place()
                       : placeOf(database, header, lines.at(i), balanceOfLine(lines.at(i)), true));
    SettledRows settled(places, [&](const QString& table, const QList<QVariantList>& keys) {
        return keyedRows(database, table, keys);
    });
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i), row = settled.at(places[i]);
        if (line.number("XJS") == 0)
            continue;
        if (!row || !isAudited(database, row))
            throw missingDocument(line, i, "XJS");
        line.copyFrom(row, {"EJS", "WJS"});
        // The due field differs by kind, so the amount is put together from its two parts.
        line.set("YJS", line.number("EJS") + line.number("WJS"));
    }
}

// An amount must lie between 0 and WJS, or take back at most what EJS holds. With WJS 70 and EJS
// 30 that is -30 to 70; with WJS -40 and EJS 0, -40 to 0.
void checkSettled(const Dataset& lines, int position, const RowView& document) {
    const double amount = lines.at(position).number("XJS"), open = document.number("WJS");
    const auto isPartOf = [amount](double whole) {
        return std::min(whole, 0.0) <= amount && amount <= std::max(whole, 0.0);
    };
    if (isPartOf(open) || isPartOf(-document.number("EJS")))
        return;
    const QString caption = "[" + lines.column("XJS").caption + "]";
    throw CheckFailure(amount * open < 0 ? "当前行退回的" + caption + "大于[已结算金额]！"
                                         : "当前行的" + caption + "大于[未结算金额]！",
                       "XJS", position);
}

CheckFailure missingDocument(const RowView& line, int position, const QString& field) {
    return CheckFailure("当前行的单据[" + line.text("DJID") + "]已不存在或未审核！", field, position);
}

CheckFailure usedSince(const RowView& line, int position, const QString& field) {
    return CheckFailure("当前行的单据[" + line.text("DJID") + "]后来又有相关记录，请先取消它们！", field,
                        position);
}

// The sum of both fields stays the same. Open and done mustn't get opposite signs: from 30 and 70,
// moving 50 gives -20 and 120, and the answer is false. A row that was unsound before isn't
// refused. The row is changed in either case, so the caller must throw or mean to keep it.
bool moveAmount(const Row& row, const char* open, const char* done, double amount) {
    const auto isSound = [&] { return snapped(row.number(open)) * snapped(row.number(done)) >= 0; };
    const bool wasSound = isSound();
    row.set(open, row.number(open) - amount);
    row.set(done, row.number(done) + amount);
    return isSound() || !wasSound;
}

void postSettlement(const Booking& booking, const RowView& header, const Dataset& lines,
                    const BalanceOfLine& balanceOfLine) {
    const bool guarded = booking.isAudit() && !booking.isReceived;
    QList<Place> places;
    QList<std::pair<QString, double>> amounts;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const Balance balance = balanceOfLine(line);
        // An unaudit looks at unaudited opening documents, too, so that the latest is found and
        // refused below instead of an older one being changed in its place.
        places << placeOf(booking.database(), header, line, balance, booking.isAudit());
        // The balances are booked even for lines whose row is passed over below.
        amounts << std::pair(balanceField(balance), -line.number("XJS"));
    }

    SettledRows settled(places, [&](const QString& table, const QList<QVariantList>& keys) {
        return lockedRows(booking.transaction, table, keys);
    });
    for (int i = 0; i < lines.count(); ++i) {
        const Row row = settled.at(places[i]);
        if (!row && !guarded) // its year may have been closed and cleared since
            continue;
        // Two account sets draw equal numbers easily: this may be quite another document.
        if (booking.isReceived &&
            !(row.has("WJS") && keyText({row.value("DWBM")}) == keyText({header.value("DWBM")})))
            continue;
        // The balances hold nothing of an unaudited document, so nothing can be given back to it either. What
        // a store's receipt settles of it counts once it is audited again.
        if (!row || !isAudited(booking.database(), row)) {
            if (row && booking.isReceived && booking.isAudit())
                continue;
            throw missingDocument(lines.at(i), i, "XJS");
        }
        if (guarded && keyText({row.value("DWBM")}) != keyText({header.value("DWBM")}))
            throw CheckFailure("当前行的单据[" + lines.at(i).text("DJID") + "]已不属于该往来单位！", "XJS",
                               i);
        // The row is compared as it stands under the lock and after earlier lines: of 100 open, 60
        // leaves 40, so a second line with 50 is refused.
        if (guarded)
            checkSettled(lines, i, row);
        if (!moveAmount(row, "WJS", "EJS", booking.sign() * lines.at(i).number("XJS")) && !booking.isReceived)
            throw usedSince(lines.at(i), i, "XJS");
    }
    // Nothing is written until every line has been gone through without a refusal.
    settled.apply(booking.transaction);
    bookBalances(booking, header, amounts);
}

QString balanceField(Balance balance) {
    return namesOf(balance).field;
}
