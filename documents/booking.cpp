/*
 * Carries a document's amounts into its partner's balances, within the transaction of the posting,
 * so that both stand or fall together.
 */
#include "documents/booking.h"

#include "core/rules/partners.h"
#include "documents/lockedrows.h"

QString actionText(Posting posting) {
    return posting == Posting::Audit ? "审核通过" : "取消审核";
}

void bookBalances(const Booking& booking, const RowView& header,
                  const QList<std::pair<QString, double>>& amounts, const QString& role) {
    Dataset partner = lockedRows(booking.transaction, "BM_WLDW", {{header.value("DWBM")}});
    if (partner.isEmpty() && booking.isReceived)
        return;
    if (partner.isEmpty())
        throw Failure(role + "[" + header.text("DWMC") + "]已不存在！");
    // The sign turns an unaudit into the reverse: 300 added by the audit are booked as -300.
    for (const auto& [balance, amount] : amounts)
        UpdatePartnerBalance(partner.at(0), balance, booking.sign() * amount);
    partner.apply(booking.transaction);
}
