/*
 * Texts a member after a top-up or a purchase, filling a template from the settings with figures
 * of the member and the document, and gives windows useGateway() for requests of their own. Both
 * notices run through send(), which reads the member anew, decides whether to text at all and
 * gives the gateway less time than usual.
 */
#include "members/messages/notices.h"

#include "core/data/rest.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/messages.h"
#include "documents/lockedrows.h"
#include "members/cards/cards.h"
#include "members/listform.h"
#include "members/messages/gateway.h"

namespace {

constexpr std::chrono::seconds patience(3); // a customer waits at the counter

struct Notice {
    // "1" reads Content1 and SendWay1. A missing way is 0, so nothing goes out until it is set.
    explicit Notice(const QString& number)
        : text(FormDM->DefaultIni.text("SMS", "Content" + number)),
          way(FormDM->DefaultIni.integer("SMS", "SendWay" + number, 0)) {}
    QString text;
    int way; // 0 never, 1 at once, 2 after a question
};

using Variables = QList<std::pair<QString, QString>>;

// Without a card number the member's code stands in for it, also for the last four characters.
Variables variablesOf(const RowView& member, const QString& cardNumber) {
    const QString card = cardNumber.isEmpty() ? member.text("BM") : cardNumber;
    return {{"会员姓名", member.text("MC")},
            {"会员姓氏", member.text("MC").left(1)},
            {"会员称谓", member.text("XB") == "女" ? "女士" : "先生"},
            {"会员卡号", card},
            {"卡号尾号", card.right(4)},
            {"业务时间", QDateTime::currentDateTime().toString("yyyy-MM-dd HH:mm:ss")},
            {"充值余额", ShortestNumber(member.number("CARD_YE"))},
            {"公司简称", FormDM->CompanyName}};
}

void send(QWidget* owner, const Notice& notice, const RowView& document,
          const std::function<Variables(const RowView& member)>& variables) {
    if (notice.way <= 0 || notice.text.isEmpty())
        return;
    attempt(owner, "短信没有发出！", [&] {
        const Dataset found = keyedRows(*FormDM->MainConnection, "BM_WLDW", {{document.value("DWBM")}});
        const QString mobile =
            found.isEmpty() || found.at(0).integer("DWLX") != 3 ? QString() : found.at(0).text("SJ");
        // A partner who isn't found or is of another type ends here too, with an empty number. The
        // question comes last, so it is asked only when the number will do.
        if (mobile.size() != 11 || !looksMobile(mobile) ||
            (notice.way == 2 && !Confirm(owner, "需要短信提示吗?")))
            return;
        QString text = notice.text;
        for (const auto& [name, value] : variables(found.at(0)))
            text.replace("[" + name + "]", value);
        if (!SmsGateway().hasAccount())
            ShowSMSSettings(owner);
        // Made after the settings window, because a gateway reads its user id on construction.
        const SmsGateway gateway(patience);
        if (!gateway.hasAccount())
            return;
        // Static, so both kinds of notice share it; when it answers with Resting, the notice is
        // dropped without a word.
        static Rests<> service;
        try {
            service.ask([&] {
                gateway.send({mobile}, text, {}, [&](const QString& outcome, int accepted) {
                    if (accepted == 0 || notice.way == 2) // else nobody asked for it
                        inform(owner, outcome);
                });
            });
        } catch (const Resting&) { // he knows
        }
    });
}

} // namespace

void SendTopUpNotice(QWidget* owner, const RowView& topUp) {
    send(owner, Notice("1"), topUp, [&](const RowView& member) {
        return variablesOf(member, shownCardOf(member.text("BM"))) +
               Variables{{"充值金额", ShortestNumber(topUp.number("HJ"))}};
    });
}

// The amount and points of this sale come from the document, the point totals from the member's
// row that send() has just read.
void SendConsumeNotice(QWidget* owner, const RowView& sale, const QString& card) {
    send(owner, Notice("2"), sale, [&](const RowView& member) {
        return variablesOf(member, card) + Variables{{"消费金额", ShortestNumber(sale.number("YJS"))},
                                                     {"本次积分", ShortestNumber(sale.number("BCJF"))},
                                                     {"累计积分", ShortestNumber(member.number("LJJF"))},
                                                     {"剩余积分", ShortestNumber(member.number("SYJF"))}};
    });
}

// When the settings are closed without an account, the request isn't made and nothing is reported.
void useGateway(QWidget* owner, const std::function<void(const SmsGateway&)>& use) {
    if (!SmsGateway().hasAccount())
        ShowSMSSettings(owner);
    if (const SmsGateway gateway; gateway.hasAccount())
        attempt(owner, "提交数据失败！", [&] { use(gateway); });
}
