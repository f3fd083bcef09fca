/*
 * Settles a partner's open amounts against each other, keeping two lists in one set of lines, told
 * apart by POS 1 and 2. A change of partner, type or department fetches both lists anew; amounts
 * then come in by hand or by automatic allocation, and the total of list 1 goes into the header.
 * Work on one list is done on a filtered copy, whose results go back to the lines by row id.
 * Before an audit both totals must balance, and booking hands on each line with the balance of its
 * list.
 */
#include "settlement/writeoff.h"

#include "core/rules/rounding.h"

// The position in this list is the number held in LX, and the form numbers its choices the same
// way. A kind that moves would change what existing documents mean.
const QList<WriteOffKind>& writeOffKinds() {
    static const QList<WriteOffKind> kinds = {{"预收冲应收", Balance::AdvanceReceived, Balance::Receivable},
                                              {"预付冲应付", Balance::AdvancePaid, Balance::Payable},
                                              {"应收冲应付", Balance::Receivable, Balance::Payable},
                                              {"应收冲应收", Balance::Receivable, Balance::Receivable},
                                              {"应付冲应付", Balance::Payable, Balance::Payable}};
    return kinds;
}

static int otherList(int which) {
    // Holds for 1 and 2 alone: 3 - 1 gives 2, and 3 - 2 gives 1.
    return 3 - which;
}

WriteOff::WriteOff()
    : DepartmentDocument(
          {.code = "HXD",
           .lines = Lines{.key = "XJS", .source = Lines::Offered, .order = "POS, XH", .group = "POS"},
           .hasVoucher = true}) {}

const WriteOffKind& WriteOff::type() const {
    // A number beyond the ends is drawn to the nearest kind: with five kinds, 7 gives index 4 and
    // -1 gives 0. While no document is open, the type chosen last answers.
    const int last = int(writeOffKinds().size()) - 1;
    return writeOffKinds()[std::clamp(isOpen() ? head().integer("LX") : lastType_.toInt(), 0, last)];
}

// --- header

void WriteOff::opened() {
    DepartmentDocument::opened();
    // A new document takes its type from lastType_ in fillNewHeader; an existing one hands its own
    // type on.
    if (!isNew())
        lastType_ = head().text("LX");
}

void WriteOff::takePartner(const RowView& partner) {
    // The lists are fetched for the partner in the header, so the base class takes him first.
    DepartmentDocument::takePartner(partner);
    loadLists();
}

void WriteOff::fieldChanged(const QString& field) {
    DepartmentDocument::fieldChanged(field);
    if (field == "LX")
        lastType_ = head().text("LX");
    // The type decides which balances are asked for and the department which documents, so either
    // change makes both lists stale.
    if (field == "LX" || field == "BMBM")
        loadLists();
}

// --- lines

Dataset WriteOff::list(int which) const {
    Dataset part = lines;
    part.setFilter([which](const RowView& line) { return line.integer("POS") == which; });
    return part;
}

void WriteOff::loadLists() {
    LoadWriteOffList(1);
    LoadWriteOffList(2);
}

void WriteOff::LoadWriteOffList(int which) {
    // From the end, so that a removal doesn't shift the lines still to be looked at.
    for (int i = lines.count() - 1; i >= 0; --i)
        if (lines.at(i).integer("POS") == which)
            lines.remove(lines.at(i));
    // Without a partner or department nothing is fetched and the list stays empty. Within one
    // balance only list 2 is limited to negative documents.
    const Dataset open = head().isEmpty("DWBM") || department().isEmpty()
                             ? Dataset()
                             : openDocuments({.partner = head().text("DWBM"),
                                              .department = byDepartment ? department() : QString(),
                                              .balances = {which == 1 ? type().first : type().second},
                                              .negativeOnly = which == 2 && type().isWithinOne()});
    for (int i = 0; i < open.count(); ++i) {
        // List 1 goes in at the front, list 2 at the end. With two lines of list 2 present, three
        // new ones of list 1 take places 0 to 2 and push those two to 3 and 4.
        const Row line = lines.insert(which == 1 ? i : lines.count());
        line.copyFrom(open.at(i));
        line.set("POS", which);
        line.set("DJLX", line.text("DJLX").section('-', 0, 0)); // the list says what an opening item is
    }
    tidyLines();
    recalculateTotals();
}

// A single document on the other side takes all.
void WriteOff::cellChanged(const Row& line, const QString&) {
    // 30 and 20 in one list put 50 on the single line opposite, or -50 within one balance. With no
    // line or several opposite, nothing is filled in.
    const double sum = total(line.integer("POS"));
    if (const Dataset other = list(otherList(line.integer("POS"))); other.count() == 1)
        Row(&lines, other.at(0).id()).set("XJS", type().isWithinOne() ? -sum : sum);
    recalculateTotals();
}

void WriteOff::recalculateTotals() {
    // An amount out of range leaves 0 in the header. The text goes to refuse in either case, and
    // is empty when the amount is accepted.
    const QString refusal = rangeRefusal("本次核销金额", total(1));
    head().set("ZJE", refusal.isEmpty() ? total(1) : 0);
    refuse(refusal);
}

void WriteOff::AutoAllocateWriteOff(int which) {
    if (type().isWithinOne()) {
        allocateWithinOne();
    } else {
        const int other = otherList(which);
        allocate(list(which), total(other));
        // Nothing is entered opposite, but this list has an amount, so the other is filled from
        // it. If this one has 100 and the other takes only 80, this one is spread again over 80
        // and both agree.
        if (total(other) == 0 && total(which) > 0) {
            allocate(list(other), total(which));
            if (total(other) > 0) // it may have been less
                allocate(list(which), total(other));
        }
    }
    recalculateTotals();
}

void WriteOff::allocateWithinOne() {
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("XJS", QVariant());
    // Copied after the clearing, so that no former amount is in it. Negative lines of list 1 stay
    // out, as they would lower the sum.
    Dataset positive = lines;
    positive.setFilter(
        [](const RowView& line) { return line.integer("POS") == 1 && line.number("WJS") > 0; });
    // Open amounts of 100 and -30 give min(100, 30) = 30, spread as 30 over the first list and -30
    // over the second. With nothing open on one side the amount is 0, and the lines stay cleared.
    const double amount = snapped(std::min(positive.sum("WJS"), -list(2).sum("WJS")));
    if (amount == 0)
        return;
    allocate(positive, amount);
    allocate(list(2), amount, -1);
}

// Spreads money over a copy of some lines, whose amounts have this sign, and takes the result over.
void WriteOff::allocate(Dataset part, double money, int sign) {
    // With sign -1 an open -30 is handed to allocateMoney as 30, and a share of 30 comes back as
    // -30. Only the copy's WJS is turned; the lines keep theirs.
    for (int i = 0; i < part.count(); ++i)
        part.at(i).set("WJS", sign * part.at(i).number("WJS"));
    allocateMoney(part, money);
    for (int i = 0; i < part.count(); ++i) {
        const RowView line = part.at(i);
        // A line that got no share is emptied rather than set to 0, and loses an earlier amount.
        Row(&lines, line.id()).set("XJS", line.isEmpty("XJS") ? QVariant() : sign * line.number("XJS"));
    }
}

// --- checks and posting

// The totals first: a refusal must not cost the user the lines without an amount.
void WriteOff::check(SaveMode mode) {
    // In the other modes unbalanced totals are no obstacle here, so unfinished work goes straight
    // on to the base class.
    if (mode == SaveMode::BeforeAudit) {
        renewOpenAmounts(head(), lines, [this](const RowView& line) { return balanceOfLine(line); });
        requireBalanced();
    }
    DepartmentDocument::check(mode);
}

// What was paid back settles what was received, with nothing on the other side.
bool WriteOff::cancelsOut() const {
    // Tells 50 and -50 in one list, which cancel out, from a document without any amount, whose
    // totals are 0 as well.
    bool hasAmount = false;
    for (int i = 0; i < lines.count(); ++i)
        hasAmount |= lines.at(i).number("XJS") != 0;
    return hasAmount && total(1) == 0 && total(2) == 0;
}

void WriteOff::requireBalanced() const {
    for (const int which : {1, 2})
        if (total(which) == 0 && !cancelsOut())
            throw CheckFailure("还没有填写[本次核销金额]呢！", "XJS",
                               lines.positionOf(lines.find({{"POS", which}})));
    // Within one balance 30 and -30 must add up to 0; otherwise 50 against 50 must leave no
    // difference. Rounding keeps tiny remainders of double arithmetic from counting as an
    // imbalance.
    if (RoundMoney(type().isWithinOne() ? total(1) + total(2) : total(1) - total(2)) != 0)
        throw CheckFailure("[本次核销金额]不平！");
}

bool WriteOff::isEmptyLine(const RowView& line, SaveMode mode) const {
    // Lines without an amount count as empty only before an audit; until then they remain for the
    // user to fill in.
    return mode == SaveMode::BeforeAudit && line.number("XJS") == 0;
}

void WriteOff::checkHeader() {
    requireFilled(head(), "DWBM", "往来单位");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", "经办人");
}

void WriteOff::checkLine(const RowView& line, SaveMode mode) {
    if (mode != SaveMode::BeforeAudit)
        return;
    const int position = lines.positionOf(line);
    // With 100 open, -20 would leave 120. If either amount is 0 the product is 0, and the line
    // passes this test.
    if (line.number("XJS") * line.number("WJS") < 0) // more would be open afterwards
        throw CheckFailure("当前行的[本次核销金额]与[未结算金额]正负不同！", "XJS", position);
    checkSettled(lines, position, line);
}

void WriteOff::book(const Booking& booking) {
    postSettlement(booking, head(), lines, [this](const RowView& line) { return balanceOfLine(line); });
}
