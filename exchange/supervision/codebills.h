#pragma once
#include "core/data/dataset.h"
#include "core/data/failure.h"
#include "core/rules/periods.h"

// The documents whose supervision codes go to the platform: by its bridge, as files that its client picks up,
// or as workbooks.

struct CodeBill {
    QString kind, caption; // DJLX of its codes
    QString document;      // code of its tables
    QString department;    // field of the header
    QString billCode = {}; // the platform's; empty: it gets none of these
    bool comesIn = false;
    bool uploads = false;  // the bridge takes it
    QString partner = {};  // "From" or "To": the upload names the partner so
    bool customer = false; // the codes name who bought them
    // The drop file, down to the oddities that the client expects. Values in braces come from the document.
    QList<std::pair<QString, QString>> attributes = {};
    QString encoding = "utf-8", eventAttribute = "ID", separator = "_";
};
const QList<CodeBill>& codeBills();
const CodeBill* codeBill(const QString& kind);

// The audited ones with codes that aren't uploaded yet. Those are ticked in SH, but for the ones whose upload
// was never answered, which have WZ. "" is any kind, "%" any department of the user's.
Dataset billsToUpload(const Period& period, const QString& department, const QString& kind);

// Why one document wasn't handed over; the others go on.
struct BillRefusal : Failure {
    using Failure::Failure;
};
void markUploaded(const CodeBill& bill, const QString& number);
// Marks its codes once the bridge has accepted them. One that is no longer audited is passed over.
// What may have been sent is sent again only when the user knows.
void UploadBillJson(const CodeBill& bill, const QString& number, const QString& baseUrl, bool again);
void WriteBillXml(const CodeBill& bill, const QString& number, const QString& folder);
void exportBill(const CodeBill& bill, const QString& number, const QString& folder);

// Those that were uploaded and are older than 90 days.
void purgeUploadedCodes();
