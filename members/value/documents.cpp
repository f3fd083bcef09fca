/*
 * Carries out the two documents that change a member's row in BM_WLDW: a top-up credits the card
 * with the sum paid and its bonus, and a redemption moves points from those left to those spent.
 * Headers are filled and checked first; booking then goes through bookOnMember(), which changes
 * the locked row within the booking's transaction. Amounts are multiplied by the booking's sign,
 * so the same code books and takes back. Whatever may have changed between entry and booking is
 * checked again at the later step.
 */
#include "members/value/documents.h"

#include "core/rules/context.h"
#include "core/rules/partners.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"

namespace {

const char tooManyPoints[] = "[兑现积分]不能大于[剩余积分]！";

bool isServed(const RowView& partner) {
    return partner && partner.integer("DWLX") == 3 && partner.flag("QY_FLAG");
}

// Reads and writes in two steps, so it relies on the lock that bookOnMember() has taken on the
// row.
void add(const Row& row, const char* field, double amount) {
    row.set(field, row.number(field) + amount);
}

} // namespace

void MemberDocument::fillNewHeader(const Row&) {
    handleMyself();
    // Someone who isn't served is left out quietly, as takePartner() would throw while the
    // document is still being made. The member then stays empty and has to be chosen.
    const Dataset found = keyedRows(*FormDM->MainConnection, "BM_WLDW", {{member}});
    if (!found.isEmpty() && isServed(found.at(0)))
        takePartner(found.at(0));
}

void MemberDocument::takePartner(const RowView& partner) {
    const bool isMember = isServed(partner);
    // Code and name are emptied before the failure is thrown, so a refused partner doesn't leave
    // the previous one standing in the document.
    head().set("DWBM", isMember ? partner.text("BM") : QString());
    head().set("DWMC", isMember ? partner.text("MC") : QString());
    if (!isMember) // no sale would ever take the value off
        throw CheckFailure("无符合条件的往来单位！", "DWBM");
}

// A received booking isn't refused here: a missing member is passed over and an overdrawn card is
// accepted. For other bookings both are failures, thrown before the row is written.
void MemberDocument::bookOnMember(const Booking& booking, const std::function<void(const Row&)>& change) {
    Dataset member = lockedRows(booking.transaction, "BM_WLDW", {{head().value("DWBM")}});
    if (member.isEmpty() && booking.isReceived)
        return;
    if (member.isEmpty())
        throw Failure("会员[" + head().text("DWMC") + "]已不存在！");
    const double before = member.at(0).number("CARD_YE");
    change(member.at(0));
    const double left = snapped(member.at(0).number("CARD_YE"));
    // Refused only if the card ends below zero and has less than before. Taking 50 from 20 leaves
    // -30 and fails; adding 10 to -30 leaves -20 and passes, so an overdrawn card can still be
    // topped up.
    if (!booking.isReceived && left < 0 && left < before)
        throw Failure("会员[" + head().text("DWMC") + "]的卡中余额只有" + ShortestNumber(before) + "！");
    member.apply(booking.transaction);
}

TopUp::TopUp() : MemberDocument({.code = "CZD", .hasVoucher = true}), PaymentLines(*this, {0, 1}, "JE") {
    readTypes();
}

void TopUp::readTypes() {
    types = FormDM->MainConnection->select("select * from BM_CZLX where QY_FLAG = 'T' order by BM", {},
                                           "BM_CZLX");
}

void TopUp::opened() {
    MemberDocument::opened();
    readTypes();
}

void TopUp::fillNewHeader(const Row& header) {
    MemberDocument::fillNewHeader(header);
    takeUsualMethod();
    if (!types.isEmpty()) {
        header.set("LXBM", types.at(0).value("BM"));
        // Brings over the name, amount and bonus of the type just set, as if the user had chosen
        // it.
        fieldChanged("LXBM");
    }
}

Document::Entry TopUp::enterField(const QString& field, const QString& text, Asker& asker) {
    // An empty result ends the entry without passing it to the base class. The bonus can't be
    // typed, the amount can't be changed while there is a bonus tied to it, and a type must be
    // among those in use.
    if (field == "ZS" || (field == "JE" && hasFixedAmount()) ||
        (field == "LXBM" && !types.find({{"BM", text}})))
        return {};
    return MemberDocument::enterField(field, text, asker);
}

void TopUp::fieldChanged(const QString& field) {
    if (field == "LXBM") {
        const RowView type = types.find({{"BM", head().text("LXBM")}});
        // If the type is gone, the name and amount stay as they were but the bonus drops to 0.
        if (type) {
            head().set("LXMC", type.value("MC"));
            head().set("JE", type.value("CZJE"));
        }
        head().set("ZS", type ? type.value("ZSJE") : 0); // it may be abolished
        paidNowChanged();
    }
    MemberDocument::fieldChanged(field);
}

void TopUp::openAmountChanged() {
    // HJ is what the card gains and JE what is paid: 100 with a bonus of 10 credits 110.
    head().set("HJ", head().number("JE") + head().number("ZS"));
}

void TopUp::checkHeader() {
    requireFilled(head(), "DWBM", "会员");
    readTypes(); // what was credited once keeps its bonus, whatever has changed since
    const RowView type = types.find({{"BM", head().text("LXBM")}});
    const double bonus = type ? type.number("ZSJE") : 0;
    // Applies while SHR is empty. The amount is compared only for a type with a bonus; without one
    // it is free. If a bonus went from 10 to 20 after entry, the new terms are put into the header
    // first and then the failure is thrown, so the user sees what to confirm.
    if (head().isEmpty("SHR") &&
        (head().number("ZS") != bonus || (bonus > 0 && head().number("JE") != type.number("CZJE")))) {
        fieldChanged("LXBM");
        throw CheckFailure("[充值类型]已被修改，请核对充值金额！", "LXBM");
    }
    if (head().number("JE") == 0)
        throw CheckFailure("[充值金额]不能为零！", "JE");
    requireMethod();
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", "经办人");
}

void TopUp::book(const Booking& booking) {
    keepHandedOver(booking);
    // Taking back a booking notes its amount in YJE. If 100 was taken back and 80 is audited next,
    // refund() finds 20 and YJE stays for the message. If nothing is due, YJE is emptied.
    if (!booking.isAudit())
        head().set("YJE", head().value("JE"));
    else if (refund(false).isEmpty())
        head().set("YJE", QVariant());
    bookOnMember(booking, [amount = booking.sign() * head().number("HJ")](const Row& member) {
        add(member, "CARD_CZ", amount);
        add(member, "CARD_YE", amount);
        UpdatePartnerBalance(member, "YUSYE", amount);
    });
}

QString TopUp::refund(bool isDeleted) const {
    // After a correction the difference is due, after a deletion the whole earlier amount: with
    // YJE 100 and JE 80 that is 20 or 100. An empty YJE leaves nothing to give back.
    const double back = snapped(head().number("YJE") - (isDeleted ? 0 : head().number("JE")));
    return back > 0 ? "请退还顾客" + ShortestNumber(back) + "元！" + takenBy(head()) : QString();
}

Document::Entry Redemption::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == "DXJF") {
        // An early check on a value read without a lock; book() repeats it on the locked row. If
        // the points left are negative the limit is 0, so 0 can still be entered.
        const QVariant left =
            FormDM->MainConnection->value("select SYJF from BM_WLDW where BM = ?", {head().text("DWBM")});
        if (text.toDouble() > std::max(0.0, snapped(left.toDouble())))
            throw CheckFailure(tooManyPoints, field);
    }
    return MemberDocument::enterField(field, text, asker);
}

void Redemption::checkHeader() {
    requireFilled(head(), "DWBM", "会员");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", "经办人");
    head().set("SHR", FormDM->UserName);
}

void Redemption::book(const Booking& booking) {
    bookOnMember(booking, [&, points = booking.sign() * head().number("DXJF")](const Row& member) {
        // Taking back makes points negative, which gives points to the member and needs no limit.
        if (points > 0 && points > member.number("SYJF") && !booking.isReceived)
            throw CheckFailure(tooManyPoints, "DXJF");
        add(member, "DXJF", points);
        add(member, "SYJF", -points);
    });
}

Dataset redemptionHistory(const QString& member) {
    // Filled with the kind of document, a sign and the table. Returns use "-", so the points and
    // money given back count against those spent.
    const QString spent =
        "select RQ, '%1' as LX, ID, %2DXJF as DXJF, %2J3 as DXJE, '用积分兑换现金' as DXNR, JBRMC, BZ "
        "from %3 where DWBM = ? and SH = 'T' and DXJF > 0 union all ";
    const Dataset found = FormDM->MainConnection->select(
        spent.arg("销售出库单", "", "XSD_ZB") + spent.arg("销售退货单", "-", "XTD_ZB") +
            "select RQ, '兑现积分单', ID, DXJF, 0.0, cast(DXNR as text), JBRMC, BZ from DFD_ZB where DWBM = "
            "? and SH = 'T' "
            "order by RQ, ID",
        {member, member, member}, "DFD_ZB");
    Dataset rows = found;
    const double all =
        FormDM->MainConnection->value("select DXJF from BM_WLDW where BM = ?", {member}).toDouble();
    // Points that the member's record counts but no listed document explains get a row of their
    // own, so the rows add up to the total. With 500 on record and 420 listed, that row shows 80;
    // if both agree it is left out.
    if (const double carried = snapped(all - found.sum("DXJF")); carried != 0) {
        const Row before = rows.append();
        before.set("LX", "期初结转");
        before.set("DXJF", carried);
    }
    const Row total = rows.append();
    total.set("LX", "合  计");
    total.set("DXJF", all);
    total.set("DXJE", found.sum("DXJE"));
    return rows;
}
