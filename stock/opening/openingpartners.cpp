/*
 * Keeps the opening balances of partners: it completes and checks lines as they are typed, adds
 * them to the partners' rows at audit and takes them off again when the audit is undone. The table
 * balanceKinds steers both ends, since it names the kinds a line may have and the partner fields
 * each one feeds. cellChanged() keeps the due, settled and open amounts of a line in step. ask()
 * warns of duplicates and doubled figures before posting, and book() then works on locked rows. A
 * debt that is partly settled may be neither removed nor given another partner, kind or
 * department.
 */
#include "core/rules/context.h"
#include "core/rules/partners.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/lists.h"
#include "stock/opening/opening.h"

namespace {

// Plain debts have a balance and no counters; countedAlready() tells them from the member kinds by
// that. An empty balance means the kind moves no money owed.
struct BalanceKind {
    QString name;
    QString balance;                                          // of the partner; takes the open amount
    QList<std::pair<const char*, const char*>> counters = {}; // of a member, and the line's field for each
};
// A 会员充值 line with YJS 500, EJS 200 and WJS 300 adds 500 to CARD_CZ, 200 to CARD_XF and 300 to
// CARD_YE, and 300 to the balance YUSYE. The counter paired with WJS has to stay last in its list,
// because countedAlready() compares that one with the line.
const QList<BalanceKind> balanceKinds = {
    {"应收账款", "YINSYE"},
    {"应付账款", "YINFYE"},
    {"预收账款", "YUSYE"},
    {"预付账款", "YUFYE"},
    {"会员充值", "YUSYE", {{"CARD_CZ", "YJS"}, {"CARD_XF", "EJS"}, {"CARD_YE", "WJS"}}},
    {"会员积分", "", {{"LJJF", "YJS"}, {"DXJF", "EJS"}, {"SYJF", "WJS"}}},
    {"累计消费", "", {{"LJXF", "WJS"}}}};

const char settledRefusal[] = "该单已有其它相关结算记录，不能删除！";

// For member kinds EJS is what was spent or redeemed, worked out by cellChanged(), and not a
// settlement. Hence the test for the ending 账款, which the four kinds of debt share.
bool isSettled(const RowView& line) {
    return line.number("EJS") != 0 && line.text("KXLX").endsWith("账款");
}

// Receipts and payments find their item by partner, kind and department.
void requireUnsettled(const RowView& line) {
    if (isSettled(line))
        throw Failure("该单已有其它相关结算记录，不能修改！");
}

// The settled parts, by partner and kind.
QMap<QString, double> settledOf(const Dataset& lines) {
    // Several lines of one partner and kind are added up, so the order of lines doesn't matter
    // when two results are compared. Unsettled lines leave no entry: an empty map means that
    // nothing has been settled.
    QMap<QString, double> settled;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); isSettled(line))
            settled[keyText({line.text("DWBM"), line.text("KXLX")})] += line.number("EJS");
    return settled;
}

// Adds the open and the settled part, so that a debt is recognised even after a payment: 70 open
// and 30 settled give the same key as a fresh line of 100.
QString debtOf(const RowView& line) {
    return keyText(
        {line.text("DWBM"), line.text("KXLX"), ShortestNumber(line.number("WJS") + line.number("EJS"))});
}

Dataset storedItems(Database& database, const QString& number) {
    Dataset stored;
    stored.open(database, "QCWLD_MX", "ID = ?", {number}, "XH");
    return stored;
}

// Adds one line to its partner, or takes it off with a sign of -1. Lines of an unknown kind are
// passed over. Writing the partner rows to the database is left to the caller.
void bookLine(const Row& partner, const RowView& line, int sign) {
    const auto is = std::ranges::find(balanceKinds, line.text("KXLX"), &BalanceKind::name);
    if (is == balanceKinds.end())
        return;
    for (const auto& [counter, field] : is->counters)
        partner.set(counter, partner.number(counter) + sign * line.number(field));
    if (!is->balance.isEmpty())
        UpdatePartnerBalance(partner, is->balance, sign * line.number("WJS"));
}

} // namespace

// Takes the audited opening lines of the given partners off the rows passed in, and applies
// nothing to the database itself. The codes go into the query in groups, with one mark per code.
void takeOffOpeningBalances(Database& database, const QList<Row>& partners) {
    QVariantList codes;
    QHash<QString, Row> byCode;
    for (const Row& partner : partners) {
        codes << partner.value("BM");
        byCode.insert(keyText({codes.last()}), partner);
    }
    for (const QVariantList& group : inGroups(codes)) {
        Dataset items = database.select("select M.* from QCWLD_ZB Z join QCWLD_MX M on M.ID = Z.ID "
                                        "where Z.SH = 'T' and M.DWBM in " +
                                            marksFor(group.size()),
                                        group, "QCWLD_MX");
        for (int i = 0; i < items.count(); ++i) {
            const Row item = items.at(i);
            // An audited debt of 100 with 30 settled since is stored as WJS 70 and EJS 30, yet the
            // audit added 100, so 100 has to come off. The sum is set in the fetched copy, which
            // is not applied.
            if (isSettled(item)) // the balance has had all of it
                item.set("WJS", item.number("WJS") + item.number("EJS"));
            bookLine(byCode.value(keyText({item.value("DWBM")})), item, -1);
        }
    }
}

OpeningPartnerBalances::OpeningPartnerBalances()
    : KeepingDate({.code = "QCWLD", .lines = Lines{.key = "DWBM", .name = "往来余额明细"}}) {}

QStringList OpeningPartnerBalances::kinds() {
    QStringList names;
    for (const BalanceKind& each : balanceKinds)
        names << each.name;
    return names;
}

void OpeningPartnerBalances::fillNewLine(const Row& line) {
    line.set("DJLX", "期初往来余额单");
    // The number may still change before the document is stored; storeMore() sets it again.
    line.set("DJID", number());
    line.set("DJRQ", FormDM->BusinessDate);
}

// Returns false, with the line untouched, if the user picks nobody from several matches. No match
// at all, or a line already settled, throws.
bool OpeningPartnerBalances::enterPartner(const Row& line, const QString& text, bool exact, Asker& asker) {
    requireUnsettled(line);
    const Dataset found = FindPartners(text, {.exact = exact, .disabled = true, .phones = false});
    if (found.isEmpty())
        throw Failure("无符合条件的往来单位！");
    const RowView partner = found.count() == 1 ? found.at(0) : asker.pickPartner(found);
    if (!partner)
        return false;
    line.set("DWBM", partner.value("BM"));
    line.set("DWMC", partner.value("MC"));
    line.set("JBRMC", LookupName("BM_YG", partner.text("LLR")));
    // Partners with DWLX 1 are owed money, all others owe it. The kind is replaced only if it is
    // empty or the opposite plain debt: 应付账款 becomes 应收账款 for a partner with DWLX 2, while 预付账款
    // stays.
    const QString kind = line.text("KXLX"), usual = partner.integer("DWLX") == 1 ? "应付账款" : "应收账款";
    // Points and card money are no debts.
    if (kind != usual && (kind.isEmpty() || kind == "应收账款" || kind == "应付账款")) {
        line.set("KXLX", usual);
        // Setting the kind directly doesn't bring the settlement date and amounts into line with
        // it; this call does.
        cellChanged(line, "KXLX");
    }
    return true;
}

void OpeningPartnerBalances::requireDepartment(const RowView& line) const {
    if (line.isEmpty("BMBM"))
        throw CheckFailure("请先填写[部门]！", "BMBM", lines.positionOf(line));
}

// An empty Entry means that no valid value was typed or chosen. Otherwise the value returned can
// differ from the text typed: a partner's search text gives his code, a handler's code gives his
// name.
Document::Entry OpeningPartnerBalances::enterCell(const Row& line, const QString& field, const QString& text,
                                                  Asker& asker) {
    Database& database = *FormDM->MainConnection;
    if (field == "DWBM")
        return !text.isEmpty() && enterPartner(line, text, false, asker) ? Entry(line.text(field)) : Entry();
    if (field == "KXLX") {
        requireUnsettled(line);
        return kinds().contains(text) ? Entry(text) : Entry();
    }
    if (field == "BMBM") {
        requireUnsettled(line);
        // A code that is unknown or not in use opens the list instead of failing, and leaving the
        // list without a choice gives an empty Entry.
        QString code =
            database.value("select BM from BM_BM where BM = ? and QY_FLAG = 'T'", {text}).toString();
        if (code.isEmpty())
            code = asker.pickItem("BM", {}).value_or(CodeName()).code;
        return code.isEmpty() ? Entry() : Entry(code);
    }
    if (field == "JBRMC") {
        requireDepartment(line);
        QString name =
            database
                .value("select MC from BM_YG where BMBM = ? and (BM = ? or MC = ?) and QY_FLAG = 'T'",
                       {line.text("BMBM"), text, text})
                .toString();
        if (name.isEmpty())
            name = asker.pickName("员工", "BM_YG", text);
        return name.isEmpty() ? Entry() : Entry(name);
    }
    return text;
}

// Works out what follows from a changed field. The branches run first and the member rule at the
// end works on their results, so that order matters.
void OpeningPartnerBalances::cellChanged(const Row& line, const QString& field) {
    const bool isMembers = line.text("KXLX").startsWith("会员");
    if (field == "KXLX") {
        // Receivables and payables (kinds starting with 应) get the business date as their
        // settlement date; for any other kind the field is cleared.
        line.set("JSQZ", line.text(field).startsWith("应") ? QVariant(FormDM->BusinessDate) : QVariant());
        line.set("EJS", {});
    } else if (field == "YJS" || field == "EJS") {
        const double due = line.number("YJS"), left = line.number("WJS");
        // What a member has left was typed, and stays.
        const bool isTyped = isMembers && field == "YJS" && line.number("EJS") != 0 && left >= 0;
        line.set("WJS", isTyped ? std::min(left, due) : due - line.number("EJS"));
    } else if (field == "BMBM") {
        line.set("BMMC", LookupName("BM_BM", line.text(field)));
    }
    // What a member has spent, nobody types: it is what he hasn't left.
    if (isMembers && (field == "KXLX" || field == "WJS" || field == "YJS")) {
        // Raising YJS to at least WJS keeps EJS from going negative. With 500 due, typing 300 left
        // gives 200 spent; with 100 due, the same 300 lifts the due amount to 300 and spent is 0.
        line.set("YJS", std::max(line.number("YJS"), line.number("WJS")));
        line.set("EJS", line.number("YJS") - line.number("WJS"));
    }
}

void OpeningPartnerBalances::removeLine(const Row& line) {
    if (line && isSettled(line))
        throw Failure(settledRefusal);
    Document::removeLine(line);
}

// Looks at the stored lines, not at those in the window, which may have been loaded before a
// settlement.
void OpeningPartnerBalances::beforeRemoval(Database& database) const {
    if (!settledOf(storedItems(database, number())).isEmpty())
        throw Failure(settledRefusal);
}

// While this window was open, another may have audited the document, settled an item and unaudited it.
void OpeningPartnerBalances::checkHeader() {
    // Compares the settled sums, not whole lines, so the user's own edits to unsettled lines pass.
    // A new document has nothing stored to compare with.
    if (!isNew() && settledOf(storedItems(*FormDM->MainConnection, number())) != settledOf(lines))
        throw changedElsewhere();
}

void OpeningPartnerBalances::checkLine(const RowView& line, SaveMode) {
    for (const auto& [field, caption] :
         {std::pair("KXLX", "款项类型"), {"BMBM", "部门"}, {"JBRMC", "经办人"}})
        if (line.isEmpty(field))
            throw missingInLine(line, field, caption);
}

void OpeningPartnerBalances::completeHeader() {
    // Takes the first line's partner for the summary, so the document must have at least one line
    // by now.
    head().set("ZY", "期初往来余额[" + lines.at(0).text("DWMC").left(20) + "]");
}

// Only now is it certain which number the document has.
void OpeningPartnerBalances::storeMore(Transaction& transaction) {
    // Lines whose DJLX names another kind of document keep the DJID they came with.
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text("DJLX") == "期初往来余额单")
            lines.at(i).set("DJID", number());
    lines.apply(transaction);
}

// A workbook of members brings their money and points, too, and somebody else may have entered the debts.
QStringList OpeningPartnerBalances::countedAlready() const {
    Database& database = *FormDM->MainConnection;
    QList<QVariantList> keys;
    for (int i = 0; i < lines.count(); ++i)
        keys << QVariantList{lines.at(i).text("DWBM")};
    const Dataset partners = keyedRows(database, "BM_WLDW", keys);
    const Dataset audited =
        database.select("select M.DWBM, M.KXLX, M.WJS, M.EJS from QCWLD_ZB Z join QCWLD_MX M "
                        "on M.ID = Z.ID where Z.SH = 'T'",
                        {}, "QCWLD_MX");
    QSet<QString> debts;
    for (int i = 0; i < audited.count(); ++i)
        debts << debtOf(audited.at(i));

    QStringList found;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i), partner = partners.find({{"BM", line.value("DWBM")}});
        const auto is = std::ranges::find(balanceKinds, line.text("KXLX"), &BalanceKind::name);
        // A line of 0 would match any member whose counter is still 0, so it is left out.
        if (!partner || is == balanceKinds.end() || line.number("WJS") == 0)
            continue;
        // Plain debts are looked up among the audited opening documents. For member kinds the
        // partner's own counter is compared: a line with 300 left on the card is reported if
        // CARD_YE already stands at 300.
        if (is->counters.isEmpty() ? debts.contains(debtOf(line))
                                   : partner.number(is->counters.last().first) == line.number("WJS"))
            found << line.text("DWMC") + line.text("KXLX") + ShortestNumber(line.number("WJS"));
    }
    return found;
}

// What its audit adds to the accounts' opening figures.
QMap<QString, double> OpeningPartnerBalances::byAccount() const {
    // A debt counts with its settled part, so 70 open and 30 settled give 100. Of a card charged
    // with 500 of which 200 is spent, 300 goes to 预收账款. Points and accumulated spending add
    // nothing.
    QMap<QString, double> added;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const QString kind = line.text("KXLX");
        if (kind == "会员充值") // what was spent of it is nobody's any more
            added["预收账款"] += line.number("WJS");
        else if (kind.endsWith("账款"))
            added[kind] += line.number("WJS") + line.number("EJS");
    }
    return added;
}

bool OpeningPartnerBalances::ask(Posting posting, Asker& asker) {
    const auto keyOf = [](const RowView& line) { return keyText({line.text("DWBM"), line.text("KXLX")}); };
    QHash<QString, int> counts;
    // Counts only at audit; otherwise the map stays empty and the check below finds nothing to
    // refuse. Only lines that originate from this kind of document are counted.
    for (int i = 0; i < lines.count() && posting == Posting::Audit; ++i)
        counts[keyOf(lines.at(i))] += lines.at(i).text("DJLX") == "期初往来余额单";
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); counts.value(keyOf(line)) > 1)
            throw CheckFailure(
                QString("[%1]的[%2]在本单中有[%3]条记录!\n\n为了方便会计核算，请将它们分开，用[%3]个["
                        "期初往来余额单]分别填写。")
                    .arg(line.text("DWMC"), line.text("KXLX"), QString::number(counts[keyOf(line)])),
                "DWBM", i);
    const QStringList counted = posting == Posting::Audit ? countedAlready() : QStringList();
    const bool isMeant =
        counted.isEmpty() ||
        asker.confirm(
            QString("会员资料或期初往来余额单中已经有[%1]%2，审核后将加倍！\n\n您确信要审核通过吗？")
                .arg(counted.first(),
                     counted.size() > 1 ? QString("等%1项").arg(counted.size()) : QString()));
    // The question about the accounts comes only after the first one was answered with yes.
    return isMeant && confirmOpenedAccounts(head().date("RQ"), posting, byAccount(), asker);
}

void OpeningPartnerBalances::book(const Booking& booking) {
    // A receipt may be settling a line right now: what counts is the line once it is locked.
    const Dataset items =
        isNew() || booking.isReceived ? lines : lockedLines(booking.transaction, lines.table(), number());
    QList<QVariantList> keys;
    for (int i = 0; i < items.count(); ++i)
        keys << QVariantList{items.at(i).text("DWBM")};
    // bookLine() reads a figure and puts back the sum, so the partner rows are locked until the
    // transaction ends. Without that, two bookings at once could lose one of the amounts.
    Dataset partners = lockedRows(booking.transaction, "BM_WLDW", keys);
    const QHash<QString, Row> byCode = rowsByKey(partners, "BM");
    for (int i = 0; i < items.count(); ++i) {
        if (const Row partner = byCode.value(keyText(keys[i])))
            bookLine(partner, items.at(i), booking.sign());
        else if (booking.isAudit() && !booking.isReceived)
            throw LineRefusal("往来单位[" + items.at(i).text("DWMC") + "]已不存在！", i);
    }
    partners.apply(booking.transaction);
}
