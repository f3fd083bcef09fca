/*
 * Looks up, checks and changes member cards in HY_CARD. One private test decides why a card is
 * refused, and the lookups by card number and by member both pass through it, so they agree on
 * what can be used. The card shown on papers is found without that test. Passwords are hashed
 * before they are written.
 */
#include "members/cards/cards.h"

#include "core/rules/context.h"
#include "core/rules/passwords.h"

QString cardNumberOf(const QString& text) {
    const QString number = text.trimmed();
    // Both marks must be there to be cut: ";12345?" has 7 characters and gives the 5 from index 1,
    // while ";12345" stays as typed.
    return number.startsWith(';') && number.endsWith('?') ? number.mid(1, number.size() - 2) : number;
}

Dataset usableCard(const QString& number) {
    const Dataset cards =
        FormDM->MainConnection->select("select * from HY_CARD where CARD = ?", {number}, "HY_CARD");
    if (cards.isEmpty())
        throw Failure("该会员卡号不存在！");
    checkCard(cards.at(0));
    return cards;
}

// Expiry is tested before the state, so a card that fails both is reported as expired. The last
// day still counts, and a card without a valid YXQZ doesn't expire.
static QString cardRefusal(const RowView& card) {
    const QDate last = card.date("YXQZ");
    if (last.isValid() && last < FormDM->BusinessDate)
        return "该会员卡号已过期！\n\n有效期至：" + last.toString("yyyy-MM-dd");
    return card.text("STATE") == "在用" ? QString() : "该会员卡号已" + card.text("STATE") + "！";
}

void checkCard(const RowView& card) {
    if (const QString refusal = cardRefusal(card); !refusal.isEmpty())
        throw CheckFailure(refusal);
}

Dataset usableCardsOf(const QString& member) {
    Dataset cards;
    cards.open(*FormDM->MainConnection, "HY_CARD", "KHBM = ?", {member}, "CARD");
    const RowView last = cards.isEmpty() ? RowView() : cards.at(cards.count() - 1);
    Dataset usable = cards;
    usable.setFilter([](const RowView& card) { return cardRefusal(card).isEmpty(); });
    // With cards but no usable one, the last by CARD is checked again just to throw its reason.
    if (usable.isEmpty() && last)
        checkCard(last);
    return usable;
}

QString usableCardOf(const QString& member) {
    const Dataset cards = usableCardsOf(member);
    return cards.isEmpty() ? QString() : cards.at(0).text("CARD");
}

// Goes by STATE alone, so a card past its date is still shown while its state says it is in use.
QString shownCardOf(const QString& member) {
    return FormDM->MainConnection
        ->value("select CARD from HY_CARD where KHBM = ? and STATE = '在用' order by CARD", {member})
        .toString();
}

void removeCards(const QStringList& numbers) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        for (const QString& number : numbers)
            transaction.database().execute("delete from HY_CARD where CARD = ?", {number});
    });
}

bool cardPasswordMatches(const QString& number, const QString& password) {
    const QVariant stored = FormDM->MainConnection->value("select MM from HY_CARD where CARD = ?", {number});
    return passwordMatches(password, stored.toString());
}

void setCardPassword(const QString& number, const QString& password) {
    FormDM->MainConnection->execute("update HY_CARD set MM = ? where CARD = ?",
                                    {hashPassword(password), number});
}
