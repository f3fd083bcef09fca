#include "core/net/bridge.h"

#include "core/net/http.h"
#include "core/rules/context.h"

#include <QJsonDocument>

namespace {

BridgeReply post(const QString& url, const QJsonObject& request, std::chrono::milliseconds timeout) {
    QNetworkRequest header((QUrl(url)));
    header.setHeader(QNetworkRequest::ContentTypeHeader, "application/json; charset=utf-8");
    QByteArray answer;
    try {
        answer = httpPost(header, QJsonDocument(request).toJson(), timeout);
    } catch (const LostAnswer&) {
        throw BridgeAnswerLost();
    } catch (const Failure&) {
        throw BridgeSilent();
    }
    const QJsonObject reply = QJsonDocument::fromJson(answer).object();
    bool isNumber;
    const int code = reply["code"].toVariant().toInt(&isNumber);
    if (!isNumber)
        throw Failure("<<中国药品电子监管网数据交换平台>>的应答无法识别！");
    // What was asked for may come as a text that holds JSON.
    const QJsonDocument inner = QJsonDocument::fromJson(reply["message"].toString().toUtf8());
    if (inner.isObject())
        return {code, inner.object()};
    if (inner.isArray())
        return {code, inner.array()};
    return {code, reply["message"]};
}

QJsonValue query(const QString& baseUrl, const QString& action, QJsonObject request,
                 std::chrono::milliseconds timeout = std::chrono::seconds(15)) {
    if (baseUrl.isEmpty())
        throw BridgeSilent();
    request["action"] = action;
    request["SoftType"] = FormDM->DrugCodeInterfaceType;
    const BridgeReply reply = BridgeDownload(baseUrl, request, timeout);
    if (reply.code != 0)
        throw Failure(reply.message.toString());
    return reply.message;
}

} // namespace

QDate serviceDay(QString text) {
    static const QRegularExpression separators("\\D");
    return QDate::fromString(text.remove(separators).left(8), "yyyyMMdd");
}

bool IsSupervisionCode(const QString& text) {
    static const QRegularExpression code("^(8\\d{19}|1\\d{15})$");
    return code.match(text).hasMatch();
}

QString BridgeBaseUrl(QString hostText) {
    if (hostText.isEmpty())
        hostText = FormDM->DrugCodeServerAddr;
    if (hostText.isEmpty() || hostText == "无")
        return {};
    hostText.remove("(本机)");
    if (!hostText.contains("http://", Qt::CaseInsensitive))
        hostText.prepend("http://");
    return hostText + ":9118/webService";
}

BridgeReply BridgeUpload(const QString& baseUrl, const QJsonObject& request) {
    return post(baseUrl + "/Upload", request, std::chrono::seconds(30));
}

BridgeReply BridgeDownload(const QString& baseUrl, const QJsonObject& request,
                           std::chrono::milliseconds timeout) {
    return post(baseUrl + "/Download", request, timeout);
}

std::optional<BridgeBatch> BridgeGetBatchInfo(const QString& code, const QString& dataType,
                                              std::chrono::milliseconds timeout) {
    const QString baseUrl = BridgeBaseUrl();
    if (baseUrl.isEmpty())
        return std::nullopt;
    const QJsonValue batch =
        query(baseUrl, "Get_YPXX", {{"drugCode", code}, {"dataType", dataType}}, timeout);
    return BridgeBatch{batch["scph"].toString(), serviceDay(batch["scrq"].toString()),
                       serviceDay(batch["yxqz"].toString())};
}

void BridgeGetUpstreamBills(const QDate& from, const QDate& to, const QString& enterpriseId, Dataset& bills) {
    const QJsonValue found = query(BridgeBaseUrl(), "Get_UperEntChkOutList",
                                   {{"beginDate", from.toString(Qt::ISODate)},
                                    {"endDate", to.toString(Qt::ISODate)},
                                    {"refEntId", enterpriseId}});
    for (const QJsonValue& bill : found.toArray()) {
        const Row row = bills.append();
        for (const auto& [field, key] : {std::pair{"LX", "billType"},
                                         {"ID", "billId"},
                                         {"RQ", "storeInOutDate"},
                                         {"InoutId", "entStoreInoutId"},
                                         {"EntName", "entSendName"},
                                         {"EntId", "refEntId"}})
            row.set(field, bill[QLatin1String(key)].toVariant().toString());
    }
}

QJsonArray BridgeGetBillCodes(const QString& billType, const QString& billId, const QString& enterpriseId) {
    return query(BridgeBaseUrl(), "Get_ChkOutPhysicInfo",
                 {{"billType", billType}, {"billId", billId}, {"refEntId", enterpriseId}})
        .toArray();
}
