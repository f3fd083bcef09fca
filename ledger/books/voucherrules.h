#pragma once
#include <QList>
#include <QString>

enum class Side { Debit, Credit };

// What a line of a voucher posts to.
enum class PostTo {
    Account,     // the account of this name
    Partner,     // what the account is kept of the document's partner …
    Department,  // … or department
    Departments, // … or of each department of its lines
    Methods,     // the accounts of the ways in which it was paid
    Details,     // the account of each of its own lines
    Header,      // an account that its header names
};

enum class Written {
    WithAmount,
    Always,
    Turned, // always; an amount that isn't above zero changes sides
};

// Begins an amount that the header hasn't: what the lines say in this column of goods without stock.
inline const QString unstocked = "N.";

struct VoucherLine {
    Side side;
    PostTo to;
    QString account; // "财务费用 - 现金折扣": its last part is what the options call it
    QString amount;  // of the header, "YJS-XJS"; of each line for its details
    Written written = Written::WithAmount;
    QString prefix = {};                   // of the header's columns that name the department or the account
    std::pair<QString, QString> only = {}; // for documents with this value in this column
};

// How the audited documents of one kind become vouchers.
struct VoucherRule {
    QString kind;
    QString word;
    QList<VoucherLine> lines;
    QList<VoucherLine> cost = {}; // of sales: a second voucher, for goods that had a cost
    QString filter = {};
    bool hasWindow = true; // else only other programs write them, and most account sets have none
};

const QList<VoucherRule>& voucherRules();
const VoucherRule* voucherRule(const QString& kind);
// The condition on its audited documents that have no voucher yet, but something to book.
QString unbooked(const VoucherRule& rule);
