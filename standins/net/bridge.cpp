// The bridge to the drug supervision platform. It knows what a supplier of the demonstration pharmacy has
// shipped, keeps uploads in bridge.txt, and refuses everything with the text of a refusal.txt in its folder.
#include "standins/net/server.h"

#include <QJsonArray>
#include <QJsonDocument>

namespace {

// All packs are of drug 01050004. A code is the product, the shipment and the pack: 8199001 03 00000000001.
constexpr char product[] = "8199001", drugName[] = "复方盐酸伪麻黄碱缓释胶囊";
constexpr char enterprise[] = "E10001", enterpriseName[] = "江州惠民医药有限公司";

// The number serves twice, as the bill's id and as the middle of each pack's code, where it must
// keep its two digits.
struct Shipment {
    QString number, batch;
    int packs;
    int shipped, produced, expires; // days from today

    // Pack 7 of shipment 02 is 8199001 02 00000000007, 20 digits in all.
    QString code(int pack) const { return product + number + QString::number(pack).rightJustified(11, u'0'); }
};
// The first two are on the shelves, the last is still to be received.
const Shipment shipments[] = {{"01", "C20508", 30, -200, -264, 831},
                              {"02", "C21131", 30, -10, -48, 1047},
                              {"03", "C21207", 10, 0, -20, 1075}};

// Counted anew at each call, so the shipments never grow old. The ISO form also lets days be
// compared as text.
QString day(int fromToday) {
    return QDate::currentDate().addDays(fromToday).toString(Qt::ISODate);
}

// The message may be a text, an object or a list. What a code means depends on the caller:
// download takes 0 for success, upload takes 1.
StandinReply reply(int code, const QJsonValue& message) {
    return StandinReply::json({{"code", code}, {"message", message}});
}

// Builds the codes one after another until one equals the asked one, so a code must match in full,
// and a pack number beyond the shipment's count is unknown.
StandinReply batchOfCode(const QJsonObject& asked) {
    for (const Shipment& shipment : shipments)
        for (int pack = 1; pack <= shipment.packs; ++pack)
            if (asked["drugCode"] == shipment.code(pack))
                return reply(0, QJsonObject{{"scph", shipment.batch},
                                            {"scrq", day(shipment.produced)},
                                            {"yxqz", day(shipment.expires)}});
    return reply(1, "没有该监管码的信息！");
}

// Both days belong to the period. A missing beginDate reads as empty text and sets no limit, but a
// missing endDate lets nothing through. No bills is still a success with an empty list, unlike in
// codesOfBill.
StandinReply billsOfEnterprise(const QJsonObject& asked) {
    QJsonArray bills;
    for (const Shipment& shipment : shipments)
        if (asked["refEntId"] == enterprise && day(shipment.shipped) >= asked["beginDate"].toString() &&
            day(shipment.shipped) <= asked["endDate"].toString())
            bills << QJsonObject{{"billType", "201"},
                                 {"billId", shipment.number},
                                 {"storeInOutDate", day(shipment.shipped)},
                                 {"entStoreInoutId", "CK" + shipment.number},
                                 {"entSendName", enterpriseName},
                                 {"refEntId", enterprise}};
    return reply(0, bills);
}

// The billId is the one that billsOfEnterprise lists. A wrong enterprise and an unknown bill look
// the same to the caller, since both leave the list empty.
StandinReply codesOfBill(const QJsonObject& asked) {
    QJsonArray codes;
    for (const Shipment& shipment : shipments)
        if (asked["refEntId"] == enterprise && asked["billId"] == shipment.number)
            for (int pack = 1; pack <= shipment.packs; ++pack)
                codes << QJsonObject{{"code", shipment.code(pack)},
                                     {"prodName", drugName},
                                     {"produceBatchNo", shipment.batch},
                                     {"produceDate", day(shipment.produced)},
                                     {"validEndDate", day(shipment.expires)}};
    return codes.isEmpty() ? reply(1, "没有该单据！") : reply(0, codes);
}

StandinReply download(const StandinRequest& request) {
    static const QHash<QString, StandinReply (*)(const QJsonObject&)> actions = {
        {"Get_Hello", [](const QJsonObject&) { return reply(0, "连接成功！"); }},
        {"Get_YPXX", batchOfCode},
        {"Get_UperEntChkOutList", billsOfEnterprise},
        {"Get_ChkOutPhysicInfo", codesOfBill}};
    // The refusal goes first, so while it is there even Get_Hello fails.
    if (const auto text = request.refusal())
        return reply(1, *text);
    const QJsonObject asked = request.json();
    // An unknown or missing action gives a null pointer here, which the next line turns into a
    // refusal.
    const auto action = actions.value(asked["action"].toString());
    return action ? action(asked) : reply(1, "不支持的请求！");
}

// Here 0 is the refusal.
StandinReply upload(const StandinRequest& request) {
    if (const auto text = request.refusal())
        return reply(0, *text);
    // Compact JSON has no line breaks, so each upload is one line of bridge.txt. A body that isn't
    // a JSON object is kept as {}. If the file can't be written, keep throws and the client gets
    // status 500 instead of a success.
    request.keep("bridge.txt", QJsonDocument(request.json()).toJson(QJsonDocument::Compact));
    return reply(1, "上传成功");
}

const StandinService service("supervision bridge", 9118,
                             {{"/webService/Download", download}, {"/webService/Upload", upload}});

} // namespace
