#pragma once
#include "core/data/dataset.h"
#include "core/data/doubt.h"

#include <QJsonArray>
#include <QJsonObject>

#include <chrono>
#include <optional>

// The local service through which the national drug supervision platform is reached.

struct BridgeSilent : Failure {
    BridgeSilent() : Failure("网络不通或<<中国药品电子监管网数据交换平台>>未启动！") {}
};
// An upload may have arrived all the same.
struct BridgeAnswerLost : BridgeSilent, InDoubt {};

// A day as services write it: "2026-05-17", "20260517" and "2026/05/17 00:00:00" all occur.
QDate serviceDay(QString text);

bool IsSupervisionCode(const QString& text);

// The address for a host as it is chosen in the settings, or for the one that is set; "" when there is no
// bridge.
QString BridgeBaseUrl(QString hostText = {});

struct BridgeReply {
    int code = 0;
    QJsonValue message; // a text, or what was asked for
};

BridgeReply BridgeUpload(const QString& baseUrl, const QJsonObject& request);
BridgeReply BridgeDownload(const QString& baseUrl, const QJsonObject& request,
                           std::chrono::milliseconds timeout = std::chrono::seconds(15));

// The upload answers the other way round than all queries, for which 0 is success.
inline bool UploadAccepted(int code) {
    return code != 0;
}

struct BridgeBatch {
    QString batch;
    QDate produced, expires;
};

// Nothing when there is no bridge. The platform's refusal is a Failure with its text.
std::optional<BridgeBatch> BridgeGetBatchInfo(const QString& code, const QString& dataType,
                                              std::chrono::milliseconds timeout = std::chrono::seconds(5));

// Appends what an enterprise has sent in the period: LX, ID, RQ, InoutId, EntName, EntId.
void BridgeGetUpstreamBills(const QDate& from, const QDate& to, const QString& enterpriseId, Dataset& bills);

// One object for each code: code, prodName, produceBatchNo, produceDate, validEndDate.
QJsonArray BridgeGetBillCodes(const QString& billType, const QString& billId, const QString& enterpriseId);
