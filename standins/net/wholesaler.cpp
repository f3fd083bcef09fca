// The wholesaler's service. It has 25 goods, "SP001" to "SP025", and has sent two deliveries to its customer
// K01. Orders are kept in orders.txt, and refused with the text of a refusal.txt in its folder.
#include "standins/net/server.h"

#include <QJsonArray>
#include <QJsonDocument>

namespace {

// The position makes the id: the first is SP001. Moving an entry changes which goods the
// deliveries below contain.
const char* const goods[] = {
    "阿莫西林胶囊",     "头孢克肟分散片", "阿奇霉素片",       "布洛芬缓释胶囊", "对乙酰氨基酚片",
    "复方氨酚烷胺片",   "氯雷他定片",     "奥美拉唑肠溶胶囊", "蒙脱石散",       "多潘立酮片",
    "苯磺酸氨氯地平片", "硝苯地平缓释片", "盐酸二甲双胍片",   "维生素C片",      "葡萄糖酸钙口服溶液",
    "板蓝根颗粒",       "感冒灵颗粒",     "藿香正气水",       "六味地黄丸",     "复方丹参片",
    "健胃消食片",       "云南白药气雾剂", "红霉素软膏",       "开塞露",         "医用棉签"};

// Three digits with leading zeros, so 7 becomes SP007. The function stock counts on the two
// letters in front.
QString idOf(int number) {
    return QString("SP%1").arg(number, 3, 10, QChar(u'0'));
}

QString day(int fromToday) {
    return QDate::currentDate().addDays(fromToday).toString(Qt::ISODate);
}

// The values between quotes in the condition.
QStringList asked(const StandinRequest& request) {
    // Splitting at the quotes puts the quoted values at the odd places: a='K01' and
    // b>='2026-01-01' has them at 1 and 3.
    const QStringList parts = request.json()["limit"].toString().split('\'');
    QStringList values;
    for (qsizetype i = 1; i < parts.size(); i += 2)
        values << parts[i];
    return values;
}

// Records count from 0: a start of 20 with at most 10 gives SP021 to SP025, while the total stays
// 25. A negative start begins at 0, but the end is still reckoned from it, so -5 with 10 gives
// five rows. Without maxRecords there are none.
StandinReply page(const StandinRequest& request) {
    const int total = int(std::size(goods)), first = request.json()["startRecord"].toInt();
    QJsonArray rows;
    for (int i = std::max(first, 0); i < std::min(total, first + request.json()["maxRecords"].toInt()); ++i)
        rows << QJsonObject{{"spid", idOf(i + 1)},
                            {"spbh", QString::number(100001 + i)},
                            {"spmch", goods[i]},
                            {"tongym", goods[i]},
                            {"shengccj", "江州制药有限公司"},
                            {"lshj", QString::number(8.5 + i)},
                            {"pifj", QString::number(6 + i)},
                            {"bzqts", "730"},
                            {"yujts", ""}};
    return StandinReply::json({{"total", total}, {"rows", rows}});
}

// The amounts follow from the quantity and the price: 20 at 6.5 makes 130 in both je and hsje.
QJsonObject line(int number, const QString& batch, int quantity, double price) {
    return {{"spid", idOf(number)},
            {"pihao", batch},
            {"baozhiqi", day(-30)},
            {"sxrq", day(700)},
            {"shl", quantity},
            {"dj", price},
            {"hshj", price},
            {"koul", 100},
            {"je", quantity * price},
            {"shlv", 0},
            {"she", 0},
            {"hsje", quantity * price}};
}

StandinReply all(const StandinRequest& request) {
    const QStringList values = asked(request);
    QJsonArray rows;
    // This table lists the deliveries and needs the customer, the first day and the last day
    // quoted in that order. For any other table the first quoted value is the number of a
    // delivery, and the rows are its lines.
    if (request.json()["table"] == "pf_ckhz") {
        for (const auto& [number, sent] : {std::pair("CK0001", day(-1)), {"CK0002", day(0)}})
            if (values.value(0) == "K01" && sent >= values.value(1) && sent <= values.value(2))
                rows << QJsonObject{{"djbh", number}, {"rq", sent}};
    } else if (values.value(0) == "CK0001") {
        rows = {line(1, "W2601", 20, 6.5), line(4, "W2602", 10, 9)};
    } else if (values.value(0) == "CK0002") {
        rows = {line(16, "W2603", 30, 5.5), line(25, "W2604", 50, 1)};
    }
    // A bare list, which StandinReply::json can't take, and an empty one when nothing fits.
    return {QJsonDocument(rows).toJson()};
}

// Every fourth is sold out.
StandinReply stock(const StandinRequest& request) {
    // SP007 gives 7 and so a stock of 280, SP008 gives 0. An id without a readable number counts
    // as 0 and is sold out as well.
    const int number = asked(request).value(0).mid(2).toInt();
    return {QByteArray::number(number % 4 ? 40 * number : 0)};
}

// A refused order isn't kept. An accepted one is written before the success is reported, and if
// that fails the client gets status 500.
StandinReply save(const StandinRequest& request) {
    if (const auto text = request.refusal())
        return StandinReply::json({{"code", 0}, {"message", *text}});
    request.keep("orders.txt", QJsonDocument(request.json()).toJson(QJsonDocument::Compact));
    return StandinReply::json({{"code", 1}, {"message", "保存成功"}});
}

const StandinService service("wholesaler", 9119,
                             {{"/webService/GetPage", page},
                              {"/webService/GetAll", all},
                              {"/webService/GetString", stock},
                              {"/webService/ExecSave", save}});

} // namespace
