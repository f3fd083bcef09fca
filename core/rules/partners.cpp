#include "core/rules/partners.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/periods.h"

namespace {

void updateNetBalance(const Row& partner) {
    partner.set("WLYE", partner.number("YINSYE") - partner.number("YUSYE") - partner.number("YINFYE") +
                            partner.number("YUFYE"));
}

void updateLevel(const Row& partner, const Dataset& levels) {
    const double points = partner.number("LJJF");
    for (int i = 0; i < levels.count(); i++) {
        const RowView level = levels.at(i);
        const double from = level.number("SX"), to = level.number("XX");
        if (from + to <= 0 || from > points || (to != 0 && to <= points))
            continue;
        partner.set("HYJB", level.text("BM"));
        partner.set("SYJG", level.text("JG"));
        partner.set("SYZK", level.number("ZK"));
        return;
    }
}

} // namespace

QDate openDocumentsSince(const QDate& day) {
    const QDate newYear(day.year(), 1, 1);
    const Condition year = periodCondition("RQ", {newYear, QDate(day.year(), 12, 31)});
    const bool hasOpening =
        FormDM->MainConnection
            ->value("select 1 from QCWLD_ZB where SH = 'T' and " + year.sql + " limit 1", year.values)
            .isValid();
    return hasOpening ? newYear : QDate(1899, 1, 1);
}

void UpdatePartnerBalance(const Row& partner, const QString& balance, double amount) {
    if (!partner || snapped(amount) == 0)
        return;
    partner.set(balance, partner.number(balance) + amount);
    updateNetBalance(partner);
}

void UpdateMemberOnSale(const Row& partner, const RowView& document, MemberSale mode,
                        const QDate& businessDate, const Dataset& levels, bool checksPoints) {
    if (!partner || partner.integer("DWLX") != 3)
        return;
    const int sign = mode == MemberSale::Reverse ? -1 : 1;
    const double points = partner.number("LJJF") + sign * document.number("BCJF");
    const double redeemed = partner.number("DXJF") + sign * document.number("DXJF");
    const double paidByCard = qMax(0.0, document.number("CZJE"));
    const double cardValue = partner.number("CARD_YE") - sign * paidByCard;

    const QString who = partner.text("MC") + "(" + partner.text("BM") + ")";
    if (checksPoints && document.number("DXJF") > 0 && snapped(points - redeemed) < 0)
        throw Failure(who + "没有足够的[剩余积分]兑现！");
    if (mode == MemberSale::Post && paidByCard > 0 && snapped(cardValue) < 0)
        throw Failure(who + "的卡中没有足够的金额支付！");

    partner.set("LJXF", partner.number("LJXF") + sign * document.number("YJS"));
    partner.set("LJJF", points);
    partner.set("DXJF", redeemed);
    partner.set("SYJF", points - redeemed);
    if (mode != MemberSale::Reverse)
        partner.set("ZJXFRQ", businessDate);
    if (partner.flag("SJ_FLAG"))
        updateLevel(partner, levels);
    if (paidByCard > 0) {
        partner.set("CARD_XF", partner.number("CARD_XF") + sign * paidByCard);
        partner.set("CARD_YE", cardValue);
        partner.set("YUSYE", partner.number("YUSYE") - sign * paidByCard);
        updateNetBalance(partner);
    }
}
