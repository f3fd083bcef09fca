#pragma once
#include "core/data/database.h"

enum class Posting { Unaudit = 0, Audit = 1 };
QString actionText(Posting posting); // "审核通过", "取消审核"

// The last step of a posting. Whoever gets it asks nobody, and reads and writes through its transaction
// alone: that may belong to another account set than the open one.
struct Booking {
    Transaction& transaction;
    Posting posting;
    // The document was audited in another account set, so it has happened: nothing is refused, what is
    // missing here is passed over, and only stock, balances and open amounts follow from it.
    bool isReceived = false;
    bool stockHasMoved = false; // already, together with that of other documents

    Database& database() const { return transaction.database(); }
    bool isAudit() const { return posting == Posting::Audit; }
    int sign() const { return isAudit() ? 1 : -1; }
};

// The rows of a document that another account set has audited.
struct DocumentCopy {
    Row header;
    QList<Row> lines;
};

// What of a line the user types anew when it is refused, or when he declines it.
enum class Amends { Unknown, Quantity, Price };

// Refuses a posting because of one line, which the user is taken to.
class LineRefusal : public Failure {
public:
    LineRefusal(QString text, int line, Amends by = Amends::Unknown)
        : Failure(std::move(text)), line(line), by(by) {}
    const int line; // its position; -1 is the header
    const Amends by;
};

// Adds amounts to the balances ("YINFYE") of the partner in the header; an unaudit takes them off again.
// `role` is what the refusal calls him when he doesn't exist any more.
void bookBalances(const Booking& booking, const RowView& header,
                  const QList<std::pair<QString, double>>& amounts, const QString& role = "往来单位");
