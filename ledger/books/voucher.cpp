/*
 * Guides the entry of one voucher up to its booking. Typed cells go through enterCell, which turns
 * a code or a shortcut into a summary or an account, while the check methods, completeHeader and
 * book refuse a voucher that is incomplete, uneven or no longer fits the chart. The members
 * summary_ and date_ outlive a single line or voucher, so that the next one starts with what was
 * entered last.
 */
#include "ledger/books/voucher.h"

#include "core/rules/context.h"
#include "ledger/books/vouchers.h"
#include "masterdata/lookup/patterns.h"

// Empty text is accepted, and text that matches nothing stays as a free summary. A single match is
// replaced by its full wording. With several the user picks one, and nullopt means that none was
// picked.
std::optional<QVariant> enterSummary(const QString& text, Asker& asker) {
    if (text.isEmpty())
        return text;
    const Dataset found = FormDM->MainConnection->select(
        "select MC from BM_ZY where BM = ? or JP like ? escape '!'", {text, containing(text)}, "BM_ZY");
    if (found.count() <= 1)
        return found.isEmpty() ? text : found.at(0).text("MC");
    const QString summary = asker.pickName("摘要", "BM_ZY", text);
    return summary.isEmpty() ? std::nullopt : std::optional<QVariant>(summary);
}

std::optional<Account> enterAccount(const QString& code, Asker& asker) {
    const std::optional<Account> account = accountByCode(code);
    return account ? account : asker.pickAccount();
}

// The item that an account is kept by stands behind its code.
static QString accountOf(const RowView& line) {
    const QString code = line.text("KMBM");
    // With 1131 in KM1BM, 007 in DWBM and 1131007 in KMBM, the result is 1131. A code that isn't
    // put together like this comes back unchanged.
    for (const char* above : {"KM1BM", "KM2BM"})
        for (const char* item : {"DWBM", "BMBM", "YGBM"})
            if (!line.isEmpty(item) && code == line.text(above) + line.text(item))
                return line.text(above);
    return code;
}

Voucher::Voucher(const QString& wordMissing)
    : Document({.code = "JZPZ", .lines = Lines{.key = "KMBM", .name = "记帐凭证明细"}}),
      wordMissing_(wordMissing) {}

void Voucher::fillNewHeader(const Row& header) {
    if (date_.isValid())
        header.set("RQ", date_);
}

void Voucher::opened() {
    // Going to a stored voucher makes its date the one that the next new voucher gets.
    if (!isNew())
        date_ = head().date("RQ");
}

void Voucher::fieldChanged(const QString& field) {
    if (field == "RQ")
        date_ = head().date("RQ");
}

// An asset's voucher has lines before anybody types.
void Voucher::fillNewLine(const Row& line) {
    const int above = lines.positionOf(line) - 1;
    // The line above is asked only while summary_ is empty, and the first line has none above it.
    line.set("ZY", summary_.isEmpty() && above >= 0 ? lines.at(above).text("ZY") : summary_);
}

Document::Entry Voucher::enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) {
    if (field == "ZY")
        return enterSummary(text, asker);
    // A code with an item behind it may not be found in the chart. Leaving it alone when it is
    // entered unchanged spares the user the account picker.
    const bool hasItem = text == line.text("KMBM") && accountOf(line) != text;
    if (field != "KMBM" || hasItem)
        return text;
    const std::optional<Account> account = enterAccount(text, asker);
    if (!account)
        return {};
    takeAccount(line, *account, asker);
    // The cell has to show what takeAccount wrote, which may differ from what was typed.
    return line.text("KMBM");
}

void Voucher::cellChanged(const Row& line, const QString& field) {
    if (field == "ZY")
        summary_ = line.text("ZY");
}

void Voucher::takeAccount(const Row& line, const Account& account, Asker& asker) {
    std::optional<CodeName> item;
    // The item that the line has now goes to pickItem, so it must be read before the loop below
    // empties the three columns. For "DW" it is in DWBM.
    if (!account.auxiliary.isEmpty())
        item = asker.pickItem(account.auxiliary, line.text(account.auxiliary + "BM"));
    for (const char* before : {"DWBM", "BMBM", "YGBM"}) // whose ledger would go on counting the line
        line.set(before, "");
    setAccount(line, account, item.value_or(CodeName()));
}

void Voucher::replaceLines(const Dataset& others, Asker& asker) {
    lines.removeAll();
    for (int i = 0; i < others.count(); ++i) {
        const Row line = appendLine();
        // ZY isn't copied, as the new lines take their summary from fillNewLine.
        line.copyFrom(others.at(i), {"KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC", "JFJE", "DFJE"});
        const std::optional<Account> account = accountByCode(line.text("KMBM"));
        if (account && !account->auxiliary.isEmpty()) // else no partner's ledger would have it
            takeAccount(line, *account, asker);
    }
    // This needs a line, so the caller must not pass an empty dataset.
    lines.setCurrent(lines.at(0));
}

void Voucher::balance() {
    const double missing = difference();
    if (missing == 0)
        return;
    Row line;
    for (int i = 0; i < lines.count() && !line; ++i)
        if (lines.at(i).number("JFJE") == 0 && lines.at(i).number("DFJE") == 0)
            line = lines.at(i);
    if (!line)
        line = appendLine();
    // With 500 debit and 300 credit, 200 goes to the credit side.
    line.set(missing > 0 ? "DFJE" : "JFJE", std::abs(missing));
    lines.setCurrent(line);
}

void Voucher::checkHeader() {
    if (!wordMissing_.isEmpty() && head().isEmpty("PZZ"))
        throw CheckFailure(wordMissing_, "PZZ");
    requireFilled(head(), "PZZ", "凭证字");
}

void Voucher::checkLine(const RowView& line, SaveMode) {
    // Amounts are compared with zero, so a negative one counts as filled in.
    const bool hasDebit = line.number("JFJE") != 0, hasCredit = line.number("DFJE") != 0;
    const int position = lines.positionOf(line);
    if (line.isEmpty("ZY"))
        throw CheckFailure("当前行[摘要]还没有填写呢！", "ZY", position);
    if (hasDebit && hasCredit)
        throw CheckFailure("当前行的借方和贷方金额同时不为零是错误的！", "JFJE", position);
    if (!hasDebit && !hasCredit)
        throw CheckFailure("当前行的借方或贷方金额还没有填写呢！", "JFJE", position);
}

void Voucher::completeHeader() {
    // The message points at the last line, on the side where it has its amount. Without lines the
    // difference is zero, and the position of -1 isn't used.
    if (const int last = lines.count() - 1; difference() != 0)
        throw CheckFailure("借方和贷方金额合计不相等！", lines.at(last).number("DFJE") != 0 ? "DFJE" : "JFJE",
                           last);
}

void Voucher::book(const Booking& booking) {
    // The item is taken off first, as the chart is asked for the account alone. Bookings other
    // than an audit skip the loop but still need an open month.
    for (int i = 0; booking.isAudit() && i < lines.count(); ++i)
        if (!accountByCode(accountOf(lines.at(i))))
            throw CheckFailure("当前行的[科目编码]已不存在！", "KMBM", i);
    requireOpenMonth(booking.transaction, head().date("RQ"), lines);
}

void Voucher::checkUnaudit(Database&, const RowView& storedHeader) const {
    // Generated vouchers have the kind of their documents in DJLX. withdrawVouchers takes them
    // back together with the numbers in those documents.
    if (storedHeader.text("DJLX") != "SG")
        throw CheckFailure("该凭证是机制凭证,不能在此取消审核！", {});
}

void Voucher::beforeRemoval(Database& database) const {
    releaseVoucherNumbers(database, {"ID = ?", {number()}});
}
