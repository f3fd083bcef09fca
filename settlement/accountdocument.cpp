/*
 * Keeps the documents that list accounts with amounts: income, expense and incurred prepaid
 * expense, told apart by the AccountKind behind is. An entered amount runs through cellChanged to
 * recalculateTotals, which sums the lines into ZJE; where a part may stay open, the header also
 * splits it into EJS and WJS. After the checks, book posts the open part to the partner's balance.
 * Prepaid lines carry DTX, ETX and WTX instead, which later amortisations move. Others change
 * these stored figures meanwhile, so edits, removal and unaudit ask the database again.
 */
#include "settlement/accountdocument.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

const AccountKind incomeKind{"SRD", "收入明细", {{.types = {"营业收入", "其它收益"}}},
                             "JE",  "应收金额", Balance::Receivable};
const AccountKind expenseKind{"ZCD", "费用明细", {{.types = {"期间费用", "其它损失"}}},
                              "JE",  "应付金额", Balance::Payable};
// Without a Balance is.open stays empty, which the branches for amortisation test. The total ZJE
// is also the sum paid.
const AccountKind prepaidKind{
    "FSD", "费用明细", {{.names = {"待摊费用"}}}, "DTX", "结算金额[\"待摊销金额\"合计]"};

// is only refers to the kind, so the kind must outlive the document, as the three constants do.
AccountDocument::AccountDocument(const AccountKind& kind)
    : DepartmentDocument({.code = kind.code,
                          .lines = Lines{.key = "KMBM", .name = kind.linesName},
                          .totals = {{"ZJE", kind.amount, kind.total}},
                          .hasVoucher = true,
                          .settledByOthers = kind.open.has_value()}),
      PaymentLines(*this, {0, 1}, kind.open ? "XJS" : "ZJE"), is(kind) {}

// --- header

void AccountDocument::fillNewHeader(const Row&) {
    takeUsualMethod();
    handleMyself(); // a partner who has a department of his own brings it along
}

// It may be unaudited while others have settled some of it, but then it can only be audited again.
void AccountDocument::requireUnsettled(Database& database, const QString& action) const {
    if (!is.open || isNew())
        return;
    // EJS starts equal to XJS, so a difference in the stored row comes from others. Saved with 300
    // paid now, both are 300; a receipt of 50 makes EJS 350, and the action is refused. A row that
    // is gone refuses nothing.
    const Dataset stored = keyedRows(database, header.table(), {{number()}});
    if (!stored.isEmpty() && stored.at(0).number("EJS") != stored.at(0).number("XJS"))
        throw CheckFailure("该单已有其它相关结算记录，不能" + action + "！");
}

void AccountDocument::requireChangeable() const {
    requireUnsettled(*FormDM->MainConnection, "修改");
}

bool AccountDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    requireChangeable();
    if (!text.isEmpty())
        return DepartmentDocument::enterPartner(text, typed, asker);
    head().set("DWBM", "");
    head().set("DWMC", "");
    return true;
}

Document::Entry AccountDocument::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == "XJS")
        requireChangeable();
    if (field == "XJS" && takeMethodCode(text, asker))
        return {};
    return DepartmentDocument::enterField(field, text, asker);
}

// Of 500 with 300 paid now, EJS becomes 300 and WJS 200. This would overwrite what others have
// settled, hence requireChangeable before such edits.
void AccountDocument::openAmountChanged() {
    if (!is.open)
        return;
    head().set("EJS", head().number("XJS"));
    head().set("WJS", head().number("ZJE") - head().number("XJS"));
}

// --- lines

Document::Entry AccountDocument::enterCell(const Row& line, const QString& field, const QString& text,
                                           Asker&) {
    // An empty code is turned away here, as OfferedAccounts::enter would take it and write a blank
    // account over the line.
    if (field == "KMBM")
        return text.isEmpty() ? Entry() : is.accounts.enter(line, text);
    if (field == is.amount) {
        requireChangeable();
        if (line.isEmpty("KMBM")) // its amount would count, and the line vanish at the save
            throw CheckFailure("请先填写[科目编码]！", "KMBM", lines.positionOf(line));
    }
    return text;
}

void AccountDocument::cellChanged(const Row& line, const QString& field) {
    if (field != is.amount)
        return;
    if (!is.open) {
        line.set("ETX", 0);
        line.set("WTX", line.value("DTX"));
    }
    recalculateTotals();
}

void AccountDocument::removeLine(const Row& line) {
    if (line && line.number(is.amount) != 0)
        requireChangeable();
    Document::removeLine(line);
}

// All is paid now, until the user says otherwise.
void AccountDocument::recalculateTotals() {
    const double before = head().number("ZJE");
    // The refusal is kept until the end, so that the amounts that depend on ZJE are brought in
    // line before it is raised.
    const QString refusal = sumLines();
    // An unchanged total leaves a typed XJS alone; if it goes from 100 to 150, XJS becomes 150,
    // even where 40 stood.
    if (head().number("ZJE") != before) {
        if (is.open)
            head().set("XJS", head().value("ZJE"));
        paidNowChanged();
    }
    refuse(refusal);
}

// --- checks and posting

void AccountDocument::checkHeader() {
    const RowView header = head();
    if (!is.open)
        requireMethod();
    else if (header.number("WJS") > 0) // nobody could ever settle it
        requireFilled(header, "DWBM", "往来单位");
    requireFilled(header, "BMBM", "部门");
    requireFilled(header, "JBRBM", "经办人");
    requireMethod();
    if (!is.open)
        return;
    // Only a changed partner, total or paid amount clashes with settlements by others. It is asked
    // again here because they may have come after the field was edited.
    for (const char* field : {"DWBM", "ZJE", "XJS"})
        if (header.value(field) != header.stored(field))
            requireChangeable();
    if (header.number("WJS") < 0)
        throw CheckFailure("[" + header.column("XJS").caption + "]不能大于[" + is.total + "]！", "XJS");
}

void AccountDocument::checkLine(const RowView& line, SaveMode) {
    if (line.number(is.amount) == 0)
        throw missingInLine(line, is.amount, line.column(is.amount).caption);
}

bool AccountDocument::ask(Posting posting, Asker&) {
    if (posting == Posting::Unaudit)
        return true;
    // An amortisation finds its line by the account.
    for (int i = 0; i < lines.count() && !is.open; ++i)
        if (!(lines.find({{"KMBM", lines.at(i).text("KMBM")}}) == lines.at(i)))
            throw CheckFailure("该单中有重复的[费用(科目)编码]！", "KMBM", i);
    if (RoundMoney(lines.sum(is.amount) - head().number("ZJE")) != 0) // the sum was too large
        throw CheckFailure(is.open ? "[" + is.total + "]与[金额]合计不平！"
                                   : "[结算金额]与[待摊销金额]合计不平！");
    return true;
}

// A prepaid expense may reach the head office after its months.
static void countEarlierAmortisations(const Booking& booking, const QString& number) {
    // Amortisations name the prepaid document in DJID and may have been audited here before it
    // arrived. Each is moved onto its line: 1200 with two of 100 ends as WTX 1000 and ETX 200.
    const Dataset amortised = booking.database().select(
        "select M.KMBM, M.XTX from TXD_ZB Z join TXD_MX M on M.ID = Z.ID where Z.SH = 'T' and M.DJID = ?",
        {number}, "TXD_MX");
    if (amortised.isEmpty())
        return;
    Dataset prepaid = lockedLines(booking.transaction, "FSD_MX", number);
    for (int i = 0; i < amortised.count(); ++i)
        if (const Row line = prepaid.find({{"KMBM", amortised.at(i).value("KMBM")}}))
            moveAmount(line, "WTX", "ETX", amortised.at(i).number("XTX"));
    prepaid.apply(booking.transaction);
}

// What receipts and payments have settled stays settled: only the rest comes and goes.
void AccountDocument::book(const Booking& booking) {
    if (!is.open && booking.isReceived && booking.isAudit())
        countEarlierAmortisations(booking, number());
    if (!is.open || head().isEmpty("DWBM"))
        return;
    // The rest is passed the same for audit and unaudit, without booking.sign(); snapped keeps a
    // remainder of floating point noise from being booked.
    if (const double open = snapped(head().number("WJS")); open != 0)
        bookBalances(booking, head(), {{balanceField(*is.open), open}});
}

void AccountDocument::rewind(const DocumentCopy& copy) const {
    if (is.open)
        return Document::rewind(copy);
    for (const Row& line : copy.lines) {
        line.set("ETX", 0);
        line.set("WTX", line.number("DTX"));
    }
}

void AccountDocument::renewAmortised() {
    if (is.open || !isAudited())
        return;
    const Dataset stored = FormDM->MainConnection->select("select KMBM, ETX, WTX from FSD_MX where ID = ?",
                                                          {number()}, "FSD_MX");
    for (int i = 0; i < stored.count(); ++i)
        if (const Row line = lines.find({{"KMBM", stored.at(i).value("KMBM")}}))
            line.copyFrom(stored.at(i));
    // The values come from the database, so they mustn't count as changes of the user.
    lines.acceptChanges();
}

void AccountDocument::checkUnaudit(Database& database, const RowView&) const {
    const char* amortised =
        "select 1 from TXD_ZB Z join TXD_MX M on M.ID = Z.ID where Z.SH = 'T' and M.DJID = ? limit 1";
    if (!is.open && database.value(amortised, {number()}).isValid())
        throw CheckFailure("该单已有其它相关摊销记录，不能取消审核！");
}

void AccountDocument::beforeRemoval(Database& database) const {
    requireUnsettled(database, "删除");
}
