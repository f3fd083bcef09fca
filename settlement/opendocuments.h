#pragma once
#include "documents/document.h"

// What is open between the pharmacy and a partner. Each has a running total in BM_WLDW and consists of
// documents with an open amount (WJS) and of items of the opening balances.
enum class Balance { Receivable, Payable, AdvanceReceived, AdvancePaid };

QString balanceName(Balance balance); // "应收账款", as opening balances call it

// The documents behind the balances, in the order in which they are offered.
struct OpenSource {
    QString kind;
    Balance balance;
    QString due = "YJS";
    bool advancesOnly = false;
    QString deadline = {}; // the field of the day by which it should be settled
};
const QList<OpenSource>& openSources();

struct OpenDocumentRequest {
    QString partner;
    QString department; // empty: any
    QList<Balance> balances;
    bool negativeOnly = false;
};
// The audited documents and then the opening items that are open, as lines of a settling document.
Dataset openDocuments(const OpenDocumentRequest& request);

// Which of its balances a settling document's line belongs to; the first one when the kind tells nothing.
Balance balanceOf(const QString& documentKind, const QList<Balance>& balances);

// Pays the lines (XJS) in their order until the money runs out; without money all are paid whole.
void allocateMoney(Dataset& lines, double money);

using BalanceOfLine = std::function<Balance(const RowView& line)>;
// Others may have settled some of the documents since the lines were made.
void renewOpenAmounts(const RowView& header, Dataset& lines, const BalanceOfLine& balanceOfLine);

// Refuses a line that settles more of a document than is open, or gives back more than was settled.
void checkSettled(const Dataset& lines, int position, const RowView& document);

// The refusal of a line that names a document which is gone or unaudited.
CheckFailure missingDocument(const RowView& line, int position, const QString& field);
// The refusal to take back what later documents rely on: paid back since, or settled once more.
CheckFailure usedSince(const RowView& line, int position, const QString& field);
// From what is open of a row to what is done; a negative amount goes back. False when it leaves more done
// than there is, or less than nothing.
bool moveAmount(const Row& row, const char* open, const char* done, double amount);

// Takes what the lines settle off the open documents and off the partner's balances; an unaudit gives it
// back. The header names partner and department.
void postSettlement(const Booking& booking, const RowView& header, const Dataset& lines,
                    const BalanceOfLine& balanceOfLine);
// The field of BM_WLDW that holds its total.
QString balanceField(Balance balance);
