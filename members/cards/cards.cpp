#include "members/cards/cards.h"

#include "core/rules/context.h"
#include "core/rules/passwords.h"

QString cardNumberOf(const QString& text) {
    const QString number = text.trimmed();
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

void checkCard(const RowView& card) {
    const QDate last = card.date("YXQZ");
    if (last.isValid() && last < FormDM->BusinessDate)
        throw CheckFailure("该会员卡号已过期！\n\n有效期至：" + last.toString("yyyy-MM-dd"));
    if (card.text("STATE") != "在用")
        throw CheckFailure("该会员卡号已" + card.text("STATE") + "！");
}

QString usableCardOf(const QString& member) {
    Dataset cards;
    cards.open(*FormDM->MainConnection, "HY_CARD", "KHBM = ?", {member}, "CARD");
    for (int i = 0; i < cards.count(); ++i)
        try {
            checkCard(cards.at(i));
            return cards.at(i).text("CARD");
        } catch (const CheckFailure&) {
            if (i == cards.count() - 1)
                throw;
        }
    return {};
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
