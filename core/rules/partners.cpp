/*
 * Carries sales and payments over into a partner's row. Each change of one of the four balances is
 * followed by a new net balance. For members a sale also moves spending, points and card value,
 * and the points may then move the level, with its price and discount. All checks come before the
 * first change of the row, so a refused sale leaves it untouched.
 */
#include "core/rules/partners.h"

#include "core/data/failure.h"

namespace {

// Must run after any change of the four balances. With 100, 30, 50 and 20 in the order of the
// formula, WLYE becomes 40.
void updateNetBalance(const Row& partner) {
    partner.set("WLYE", partner.number("YINSYE") - partner.number("YUSYE") - partner.number("YINFYE") +
                            partner.number("YUFYE"));
}

// A level reaches from SX up to, but not including, XX: with 1000 and 5000, 1000 points belong to
// it and 5000 don't. XX of 0 means no upper end, and a level with both at 0 can't be reached by
// points. The first match wins; without one the view is empty.
RowView levelFor(double points, const Dataset& levels, bool alsoAbolished) {
    for (int i = 0; i < levels.count(); i++) {
        const RowView level = levels.at(i);
        const double from = level.number("SX"), to = level.number("XX");
        if ((alsoAbolished || level.flag("QY_FLAG")) && from + to > 0 && from <= points &&
            (to == 0 || points < to))
            return level;
    }
    return {};
}

// The percentage is what remains to be paid, so lower is better, and 0 stands for no discount.
double discountOf(double percent) {
    return percent == 0 ? 100 : percent;
}

// Of levels that points reach, the one that begins higher; any other was agreed with him for its discount.
bool givesMore(const RowView& reached, const RowView& held, double discount) {
    if (held && held.number("SX") + held.number("XX") > 0)
        return reached.number("SX") > held.number("SX");
    // A member with an agreed 95 moves to a level of 90, but not to one without a discount, which
    // counts as 100.
    return discountOf(reached.number("ZK")) <= discount;
}

// A level that was agreed with him stays until his points reach one that gives him more, and so do a price
// and a discount of his own.
void updateLevel(const Row& partner, double pointsBefore, const Dataset& levels) {
    // The row already holds the new points. The level that the old points gave is sought among
    // abolished ones too, since he may still hold one. If he holds just that level, he didn't get
    // it by agreement, and it follows his points downwards as well, as when a sale is reversed.
    const RowView reached = levelFor(partner.number("LJJF"), levels, false);
    const RowView earned = levelFor(pointsBefore, levels, true);
    const RowView held = levels.find({{"BM", partner.text("HYJB")}});
    const double discount = discountOf(partner.number("SYZK"));
    if (!reached || reached == held || !(givesMore(reached, held, discount) || (earned && earned == held)))
        return;
    partner.set("HYJB", reached.text("BM"));
    // His own discount survives unless the new one is lower. With 88 agreed on a level of 95,
    // reaching a level of 90 changes the level but keeps 88.
    if (const double its = discountOf(reached.number("ZK"));
        !held || discount == discountOf(held.number("ZK")) || its < discount)
        partner.set("SYZK", its);
    if (!held || partner.isEmpty("SYJG") || partner.text("SYJG") == held.text("JG"))
        partner.set("SYJG", reached.text("JG"));
    if (!held || partner.flag("SB_FLAG") == held.flag("SB_FLAG") || reached.flag("SB_FLAG"))
        partner.set("SB_FLAG", reached.text("SB_FLAG"));
}

} // namespace

void UpdatePartnerBalance(const Row& partner, const QString& balance, double amount) {
    // An amount that snaps to zero changes nothing, not even the net balance.
    if (!partner || snapped(amount) == 0)
        return;
    partner.set(balance, partner.number(balance) + amount);
    updateNetBalance(partner);
}

void UpdateMemberOnSale(const Row& partner, const RowView& document, MemberSale mode,
                        const QDate& businessDate, const Dataset& levels) {
    if (!partner || partner.integer("DWLX") != 3)
        return;
    const int sign = mode == MemberSale::Reverse ? -1 : 1;
    const double points = partner.number("LJJF") + sign * document.number("BCJF");
    const double redeemed = partner.number("DXJF") + sign * document.number("DXJF");
    // A negative card amount counts as none.
    const double paidByCard = qMax(0.0, document.number("CZJE"));
    const double cardValue = partner.number("CARD_YE") - sign * paidByCard;

    const QString who = partner.text("MC") + "(" + partner.text("BM") + ")";
    // What a sale earns can't pay for it; but when it is corrected, that may have been spent since.
    const double earned = document.isEmpty("SHR") ? 0 : document.number("BCJF");
    // With 500 points collected, 450 redeemed, and a sale that redeems 60 and earns 20, a first
    // posting leaves -10 and is refused. When SHR is already filled, the 20 count and 10 are left.
    const double left = partner.number("LJJF") + earned - redeemed;
    if (mode == MemberSale::Post && document.number("DXJF") > 0 && snapped(left) < 0)
        throw Failure(who + "没有足够的[剩余积分]兑现！");
    if (mode == MemberSale::Post && paidByCard > 0 && snapped(cardValue) < 0)
        throw Failure(who + "的卡中没有足够的金额支付！");

    // Must be read before LJJF is overwritten, as updateLevel needs both states.
    const double pointsBefore = partner.number("LJJF");
    partner.set("LJXF", partner.number("LJXF") + sign * document.number("YJS"));
    partner.set("LJJF", points);
    partner.set("DXJF", redeemed);
    partner.set("SYJF", points - redeemed);
    if (mode != MemberSale::Reverse)
        partner.set("ZJXFRQ", businessDate);
    if (partner.flag("SJ_FLAG"))
        updateLevel(partner, pointsBefore, levels);
    if (paidByCard > 0) {
        partner.set("CARD_XF", partner.number("CARD_XF") + sign * paidByCard);
        partner.set("CARD_YE", cardValue);
        // Card value is also part of YUSYE, so both fall by the same amount, or rise again on a
        // reversal.
        partner.set("YUSYE", partner.number("YUSYE") - sign * paidByCard);
        updateNetBalance(partner);
    }
}
