#include "members/cards/cardissue.h"

#include "core/device/cardreader.h"
#include "core/rules/context.h"
#include "masterdata/lookup/codes.h"
#include "members/list/members.h"

namespace {

QString heldBy(const RowView& member) {
    return "该卡号已被[" + member.text("BM") + "-" + member.text("MC") + "]使用!";
}

// The card of a member who is gone has no holder. Tills find a member by his code, too.
void refuseHeld(Database& database, const QString& number, const QString& own, int line = -1) {
    const Dataset holder =
        database.select("select BM, MC from BM_WLDW where BM in (select KHBM from HY_CARD where CARD = ?) or "
                        "(DWLX = 3 and BM = ? and BM <> ?) limit 1",
                        {number, number, own}, "BM_WLDW");
    if (!holder.isEmpty())
        throw CheckFailure(heldBy(holder.at(0)), "CARD", line);
}

} // namespace

void CardIssue::open(const QString& code) {
    Dataset found;
    found.open(*FormDM->MainConnection, "BM_WLDW", "BM = ?", {code});
    if (found.isEmpty()) {
        const Row row = found.append();
        row.set("BM", code);
        row.set("LB", members.isEmpty() ? QString() : member().text("LB"));
        fillNewMember(row);
        row.set("SJ_FLAG", "T");
    } else if (found.at(0).integer("DWLX") != 3) { // a customer of another kind would be neither
        throw Failure("无符合条件的会员！");
    }
    const bool isNext = !members.isEmpty() && !member().isNew(); // after a customer who is stored
    // Where members have codes of their own, another one is typed here, too.
    const bool isByClass = isNext && member().text("BM").startsWith(member().text("LB"));
    members = found;
    members.setCurrent(member());
    openCards();
    const bool isCard = code.size() > members.column("BM").width || (isNext && code.isEmpty()) ||
                        (isByClass && !code.startsWith(member().text("LB")));
    if (isCard && !member().isEmpty("LB"))
        changed("LB"); // known from the member before: nobody chooses it again
    untouchedMember_ = members;
    untouchedCards_ = cards;
}

void CardIssue::openCards() {
    if (member().isNew()) // cards under his code are those of somebody who is gone
        cards.close();
    else
        cards.open(*FormDM->MainConnection, "HY_CARD", "KHBM = ?", {member().text("BM")}, "CARD");
    proposedNumber_.clear();
    if (cards.isEmpty()) // a card may have been scanned where the code belongs
        addCard().set("CARD", member().text("BM"));
}

// A number that somebody entered stays.
void CardIssue::numberLikeMember() {
    const Row card = cards.find({{"CARD", proposedNumber_}});
    proposedNumber_ = member().text("BM");
    if (card)
        card.set("CARD", proposedNumber_);
}

void CardIssue::changed(const QString& field) {
    memberChanged(member(), field);
    if (field == "LB" && member().isNew()) {
        member().set("BM", nextMemberCode(member().text("LB")));
        proposed_.add(member());
        numberLikeMember();
    }
}

void CardIssue::setHistory(const QString& complaint, bool has) {
    QStringList complaints = member().text("JWBS").split("、", Qt::SkipEmptyParts);
    if (!has)
        complaints.replaceInStrings(complaint, "").removeAll(QString());
    else if (!member().text("JWBS").contains(complaint))
        complaints << complaint;
    member().set("JWBS", complaints.join("、"));
}

void CardIssue::takeIdentity(const IdentityCard& identity) {
    if (!cards.find({{"CARD", identity.number}})) {
        requireFree(identity.number);
        // A card that he has already stays.
        const Row card = cards.current() && cards.current().isNew() ? cards.current() : addCard();
        card.set("CARD", identity.number);
    }
    fillFromIdCard(identity, member(), IdCardUse::Member);
    // Eight digits would be taken for a lunar birthday.
    member().set("SR", QDate::fromString(identity.birthDate, "yyyyMMdd").toString(Qt::ISODate));
    changed("MC");
}

Row CardIssue::addCard() {
    const Row card = cards.append();
    card.set("FKRQ", FormDM->BusinessDate);
    card.set("YXQZ", FormDM->BusinessDate.addDays(validDays));
    card.set("STATE", "在用");
    card.set("CZY", FormDM->UserName);
    cards.setCurrent(card);
    return card;
}

void CardIssue::requireFree(const QString& number) const {
    refuseHeld(*FormDM->MainConnection, number, members.at(0).text("BM"));
    if (cards.find({{"CARD", number}}))
        throw Failure(heldBy(members.at(0)));
}

void CardIssue::cardChanged(const RowView& card, const QString& field) {
    if (const qint64 days = card.date("FKRQ").daysTo(card.date("YXQZ"));
        card.isNew() && field == "YXQZ" && days > 0)
        validDays = int(days);
}

bool CardIssue::hasUnsavedChanges() const {
    return !members.sameRows(untouchedMember_) || !cards.sameRows(untouchedCards_);
}

void CardIssue::save() {
    for (const auto& [field, caption] : {std::pair("LB", "会员类别"), {"BM", "会员编码"}, {"MC", "会员名称"}})
        if (member().isEmpty(field))
            throw CheckFailure(QString("当前行的[%1]还没有填写呢！").arg(caption), field);
    for (int i = cards.count() - 1; i >= 0; --i)
        if (cards.at(i).isEmpty("CARD"))
            cards.remove(cards.at(i));
    QStringList newNumbers;
    proposed_.write(members, [&](Transaction& transaction) {
        Database& database = transaction.database();
        const QString orphans =
            "delete from HY_CARD where not exists (select 1 from BM_WLDW where BM = KHBM) and ";
        if (member().isNew())
            database.execute(orphans + "KHBM = ?", {member().value("BM")});
        members.apply(transaction); // first: when his code is taken, he gets another
        numberLikeMember();
        transaction.protect(cards);
        newNumbers.clear();
        for (int i = 0; i < cards.count(); ++i) {
            const Row card = cards.at(i);
            if (card.isNew()) { // the others have got his new name from him
                card.set("KHBM", member().value("BM"));
                card.set("KHMC", member().value("MC"));
            } else if (card.stored("CARD") == card.value("CARD")) {
                continue;
            }
            newNumbers << card.text("CARD");
            refuseHeld(database, card.text("CARD"), member().text("BM"), i);
            database.execute(orphans + "CARD = ?", {card.value("CARD")});
        }
        cards.apply(transaction);
    });
    if (!newNumbers.isEmpty())
        issued = newNumbers.last();
    untouchedMember_ = members;
    untouchedCards_ = cards;
}
