#pragma once
#include "core/data/dataset.h"
#include "core/data/doubt.h"
#include "core/rules/periods.h"

#include <QJsonArray>

// The web service of the wholesaler that the pharmacy buys from. An answer that is missing or isn't what was
// asked for is a Failure.

struct UpstreamSilent : Failure {
    UpstreamSilent() : Failure("网络不通") {}
};
// What was sent may have arrived all the same.
struct UpstreamAnswerLost : UpstreamSilent {};

// From the workstation's [SK] ServerAddr; "" without one.
QString BuildUpstreamServiceUrl();
inline bool LoadUpstreamServiceUrl() {
    return !BuildUpstreamServiceUrl().isEmpty();
}

struct UpstreamTable {
    QString name;
    QString condition = {}, fields = {}, order = {}; // no fields: all
};
QJsonArray UpstreamGetAllTable(const UpstreamTable& table);
struct UpstreamPage {
    QJsonArray rows;
    int total = 0; // of all pages
};
UpstreamPage UpstreamGetPageTable(const UpstreamTable& table, int first, int count);

// What it has sent to a department: djbh, rq; and the lines of one such document.
QJsonArray UpstreamGetBills(const QString& department, const Period& period);
QJsonArray UpstreamGetBillLines(const QString& number);
// -1 for a drug that it doesn't know.
double UpstreamDrugStock(const QString& drug);
// What to ask before an order is sent once more, "" for one that he hasn't got.
QString UpstreamHasOrder(const QString& order);
// Answers the lines that were left out because it doesn't know their drugs. Its refusal is a Failure.
QList<RowView> UpstreamSendOrder(const RowView& header, const Dataset& lines);
