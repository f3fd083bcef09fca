#pragma once
#include "documents/document.h"

// What is open between the pharmacy and a partner. Each has a running total in BM_WLDW and consists of
// documents with an open amount (WJS) and of items of the opening balances.
enum class Balance { Receivable, Payable, AdvanceReceived, AdvancePaid };

struct OpenDocumentRequest {
    QString partner;
    QString department; // empty: any
    QDate day;          // of the document that settles them
    QList<Balance> balances;
};
// The audited documents and then the opening items that are open, as lines of a settling document.
Dataset openDocuments(const OpenDocumentRequest& request);

// Which of its balances a settling document's line belongs to; the first one when the kind tells nothing.
Balance balanceOf(const QString& documentKind, const QList<Balance>& balances);

// Pays the lines (XJS) in their order until the money runs out; without money all are paid whole.
void allocateMoney(Dataset& lines, double money);

// Refuses a line that settles more than is open.
void checkSettled(const Dataset& lines, int position, double open);

// Takes what the lines settle off the open documents and off the partner's balances; an unaudit gives it
// back. The header names partner and department.
void postSettlement(const Booking& booking, const RowView& header, const Dataset& lines,
                    const std::function<Balance(const RowView& line)>& balanceOfLine);
// The field of BM_WLDW that holds its total.
QString balanceField(Balance balance);
