/*
 * Settles a partner's open documents with money received or paid, or books the money as an advance
 * when BJ is set. The lines are the open documents offered for the header's partner and
 * department; XJS is what is settled of each now. The settled total is meant to equal ZJE, the
 * money, plus TJE, the reduction, so a change of one recomputes another, and the checks derive TJE
 * anew before book posts anything. An unaudit reloads the open documents and puts the settled
 * amounts back.
 */
#include "settlement/paymentdocument.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

// YSE and YFE change roles between the two kinds: here YFE holds the advance that comes back, in
// paymentKind the debt that is paid. The debt has to stay the first part, because balanceOf falls
// back to the first balance.
const PaymentKind receiptKind{
    "SKD",
    "收",
    {{Balance::Receivable, "YSE", "应收额"}, {Balance::AdvancePaid, "YFE", "预付额"}},
    Balance::AdvanceReceived,
    "KH",
    "DSK"};
const PaymentKind paymentKind{
    "FKD",
    "付",
    {{Balance::Payable, "YFE", "应付额"}, {Balance::AdvanceReceived, "YSE", "预收额"}},
    Balance::AdvancePaid,
    "GHS",
    "DFK"};

PaymentDocument::PaymentDocument(const PaymentKind& kind)
    : DepartmentDocument({.code = kind.code,
                          .lines = Lines{.key = "XJS", .source = Lines::Offered},
                          .hasVoucher = true,
                          .settledByOthers = true}),
      PaymentLines(*this, {0, 1}, "ZJE"), is(kind), balances_{kind.parts[0].balance, kind.parts[1].balance} {}

// --- header

void PaymentDocument::fillNewHeader(const Row& header) {
    header.set("BJ", advance_);
    takeUsualMethod();
}

void PaymentDocument::takePartner(const RowView& partner) {
    const QString before = head().text("DWBM");
    DepartmentDocument::takePartner(partner);
    if (!before.isEmpty() && head().text("DWBM") != before) // it was agreed with him alone
        head().set("TJE", QVariant());
    loadOpenDocuments();
}

Document::Entry PaymentDocument::enterField(const QString& field, const QString& text, Asker& asker) {
    // The amount boxes also accept the code of a payment method; such text is used up here and
    // does not reach the base class as an amount.
    if ((field == "ZJE" || field == "TJE") && takeMethodCode(text, asker))
        return {};
    return DepartmentDocument::enterField(field, text, asker);
}

void PaymentDocument::fieldChanged(const QString& field) {
    const Row header = head();
    if (field == "TJE") {
        if (settledTotal() == 0) // nothing to take it from yet: what was received stays
            return;
        header.set("ZJE", settledTotal() - header.number("TJE"));
        paidNowChanged();
        return;
    }
    // The reverse of the above: 95 typed against 100 settled makes TJE 5, but only for a user with
    // the right JETJ. For others TJE stays, and checkHeader judges the difference.
    if (field == "ZJE" && settledTotal() > 0 && hasOtherRight("JETJ"))
        header.set("TJE", settledTotal() - header.number("ZJE"));
    DepartmentDocument::fieldChanged(field);
    if (field == "BJ") {
        advance_ = header.text("BJ");
        header.set("TJE", QVariant());
        openAmountChanged();
    }
    if (field == "BJ" || field == "BMBM")
        loadOpenDocuments();
}

// Only an advance stays open itself.
void PaymentDocument::openAmountChanged() {
    head().set("EJS", QVariant());
    head().set("WJS", isAdvance() ? QVariant(head().number("ZJE")) : QVariant());
}

// --- lines

void PaymentDocument::loadOpenDocuments() {
    if (!isOpen() || isAudited())
        return;
    // Emptied before the next test, so that an advance or a header without partner or department
    // ends up with no lines.
    lines.removeAll();
    const Row header = head();
    if (isAdvance() || header.isEmpty("DWBM") || header.isEmpty("BMBM"))
        return;
    const Dataset open = openDocuments({.partner = header.text("DWBM"),
                                        .department = anyDepartment ? QString() : header.text("BMBM"),
                                        .balances = balances_});
    for (int i = 0; i < open.count(); ++i)
        appendLine().copyFrom(open.at(i));
    if (!lines.isEmpty())
        lines.setCurrent(lines.at(0));
}

void PaymentDocument::allocate() {
    if (!isOpen() || isAudited() || isAdvance())
        return;
    // A reduction typed before anything is settled counts as money to hand out. With ZJE 95 and
    // TJE 5, documents worth 100 are settled; recalculateTotals then sets ZJE to 100 and clears
    // TJE, so TJE is put back below and fieldChanged brings ZJE to 95 again.
    const double forgiven = settledTotal() == 0 ? head().number("TJE") : 0;
    allocateMoney(lines, head().number("ZJE") + forgiven);
    recalculateTotals();
    if (forgiven == 0)
        return;
    head().set("TJE", forgiven);
    fieldChanged("TJE");
}

void PaymentDocument::cellChanged(const Row&, const QString&) {
    recalculateTotals();
}

// A document that isn't settled takes nothing off the money.
void PaymentDocument::removeLine(const Row& line) {
    if (isAudited() || !line || line.number("XJS") != 0)
        return DepartmentDocument::removeLine(line);
    // Nothing is recalculated here: recalculateTotals would overwrite a typed ZJE with the settled
    // total and clear TJE.
    lines.remove(line);
}

void PaymentDocument::recalculateTotals() {
    sumParts();
    head().set("TJE", QVariant());
    head().set("ZJE", settledTotal());
    paidNowChanged();
}

void PaymentDocument::sumParts() {
    QString refusal;
    for (const PaymentKind::Part& part : is.parts) {
        double sum = 0;
        for (int i = 0; i < lines.count(); ++i)
            if (balanceOfLine(lines.at(i)) == part.balance)
                sum += lines.at(i).number("XJS");
        // A sum out of range is stored as 0. The first refusal is held back until both parts are
        // written, so neither header field keeps an old sum.
        const QString tooLarge = rangeRefusal(part.caption, RoundMoney(sum));
        head().set(part.field, tooLarge.isEmpty() ? RoundMoney(sum) : 0);
        if (refusal.isEmpty())
            refusal = tooLarge;
    }
    refuse(refusal);
}

bool PaymentDocument::isEmptyLine(const RowView& line, SaveMode mode) const {
    return mode != SaveMode::Button && line.number("XJS") == 0;
}

// --- checks

void PaymentDocument::check(SaveMode mode) {
    // Has to precede the base class's checks, so that checkLine compares XJS with what is open now
    // and not with what was open when the lines were offered.
    if (mode == SaveMode::BeforeAudit)
        renewOpenAmounts(head(), lines, [this](const RowView& line) { return balanceOfLine(line); });
    DepartmentDocument::check(mode);
}

void PaymentDocument::checkHeader() {
    const Row header = head();
    requireFilled(header, "DWBM", "往来单位");
    requireFilled(header, "BMBM", "部门");
    requireFilled(header, "JBRBM", "经办人");
    requireMethod();

    const QString money = "[实" + is.word + "金额]", total = "[" + is.word + "款合计]";
    if (isAdvance())
        header.set("TJE", 0);
    if (header.number("ZJE") == 0 && header.number("TJE") == 0)
        throw CheckFailure("还没有填写" + money + (isAdvance() ? "呢！" : "或[调减]呢！"), "ZJE");
    sumParts();
    if (isAdvance())
        return;
    // Positive when less is paid than settled. Differences within a cent are tolerated; against
    // 100 settled, a ZJE of 100.05 is refused.
    const double reduction = snapped(settledTotal() - header.number("ZJE"));
    if (reduction < -0.01)
        throw CheckFailure(money + "不能大于" + total + "！", "ZJE");
    if (settledTotal() >= 0 && std::max(reduction, header.number("TJE")) > settledTotal())
        throw CheckFailure("[调减]不能大于" + total + "！", "TJE");
    // What somebody with the right has written down for this partner stays.
    const bool isHis = header.value("DWBM") == header.stored("DWBM");
    // With 100 settled and a stored TJE of 5 for the same partner, a user without JETJ may save
    // ZJE 95 again, but 90 would raise the reduction by 5 and is refused. After a change of
    // partner the stored reduction no longer counts.
    if (snapped(reduction - (isHis ? header.stored("TJE").toDouble() : 0)) > 0.01 && !hasOtherRight("JETJ"))
        throw CheckFailure(money + "不能小于" + total + "！", "ZJE");
    header.set("TJE", reduction);
}

void PaymentDocument::checkLine(const RowView& line, SaveMode) {
    checkSettled(lines, lines.positionOf(line), line);
}

QString PaymentDocument::summaryDetail(const RowView&) const {
    return (isAdvance() ? "预" + is.word : is.word + "款") + "：" + head().text("DWMC");
}

// --- posting

// Paid back is at most what is left of it, without what a member can still spend with his card.
static void requireAdvance(const Booking& booking, const RowView& header, const QString& balance) {
    if (!booking.isAudit() || booking.isReceived || header.number("ZJE") >= 0)
        return;
    const Dataset partner = lockedRows(booking.transaction, "BM_WLDW", {{header.value("DWBM")}});
    const RowView his = partner.isEmpty() ? RowView() : partner.at(0);
    const double onCard =
        his && balance == balanceField(Balance::AdvanceReceived) ? his.number("CARD_YE") : 0;
    // With a received advance of 500 and 200 on the card, 300 is left: a ZJE of -300 passes, -301
    // is refused. A partner whose row isn't found has 0 left, so any payback is refused.
    const double left = his ? snapped(his.number(balance) - onCard) : 0;
    if (snapped(left + header.number("ZJE")) < 0)
        throw CheckFailure("退回的金额不能大于该单位的[" + partner.column(balance).caption.section('|', -1) +
                               "](" + (onCard != 0 ? "储值卡余额除外：" : "") + FormatNumber(2, left, true) +
                               ")！",
                           "ZJE");
}

// A return gives back what was paid by then: what this document has written off, or does only now, isn't.
bool PaymentDocument::ask(Posting posting, Asker& asker) {
    const bool isCorrected = posting == Posting::Unaudit || !head().isEmpty("SHR");
    if (!DepartmentDocument::ask(posting, asker))
        return false;
    QStringList returns;
    for (int i = 0; i < lines.count() && isCorrected && head().number("TJE") != 0; ++i) {
        const RowView line = lines.at(i);
        // The highest number among the audited documents that name this line's document as their
        // source: XTD for an XSD, otherwise THD.
        const QString number =
            FormDM->MainConnection
                ->value("select max(DJID) from GG_DJLY where DJLX = ? and LYLX = ? and LYID = ? and SH = 'T'",
                        {line.text("DJLX") == "XSD" ? "XTD" : "THD", line.text("DJLX"), line.text("DJID")})
                .toString();
        if (line.number("XJS") != 0 && !number.isEmpty())
            returns << number;
    }
    returns.removeDuplicates();
    return returns.isEmpty() || asker.confirm("退货单[" + returns.join("、") +
                                              "]的退款与本单的[调减]有关，更正后请核对！\n\n您确信要" +
                                              actionText(posting) + "吗？");
}

void PaymentDocument::book(const Booking& booking) {
    if (!isAdvance())
        return postSettlement(booking, head(), lines,
                              [this](const RowView& line) { return balanceOfLine(line); });
    const QString balance = balanceField(is.advance);
    // Has to come before bookBalances, because it compares the payback with the total as it was
    // without it.
    requireAdvance(booking, head(), balance);
    bookBalances(booking, head(), {{balance, head().number("ZJE")}});
}

void PaymentDocument::rewind(const DocumentCopy& copy) const {
    if (!copy.header.flag("BJ"))
        return;
    copy.header.set("EJS", 0);
    copy.header.set("WJS", copy.header.number("ZJE"));
}

// What the unaudit has opened again is offered with everything else, and with its amount, whatever department
// it belongs to.
void PaymentDocument::posted(Posting posting) {
    if (posting == Posting::Audit)
        return;
    // loadOpenDocuments empties the lines, so the settled amounts and the current row are kept
    // here first.
    const Dataset before = lines;
    loadOpenDocuments();
    const Dataset everywhere =
        openDocuments({.partner = head().text("DWBM"), .department = {}, .balances = balances_});
    for (int i = 0; i < before.count(); ++i) {
        const RowView settled = before.at(i);
        if (settled.number("XJS") == 0)
            continue;
        const Dataset::Key key{{"DJLX", settled.value("DJLX")}, {"DJID", settled.value("DJID")}};
        Row line = lines.find(key);
        // A document of another department is missing among the reloaded lines and is appended
        // from the wider list. One that is in neither list gets no line, and its XJS is dropped.
        if (const RowView other = everywhere.find(key); other && !line)
            (line = appendLine()).copyFrom(other);
        if (line)
            line.set("XJS", settled.value("XJS"));
    }
    if (const RowView marked = std::as_const(before).current())
        if (const Row line = lines.find({{"DJLX", marked.value("DJLX")}, {"DJID", marked.value("DJID")}}))
            lines.setCurrent(line);
}
