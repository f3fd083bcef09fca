#pragma once
#include "documents/asker.h"
#include "documents/booking.h"

// Quantities that later documents use up, such as what was ordered or can be returned. Their lines are
// locked, and what is done of them is kept beside them.

struct Ordered {
    QString lines;           // "DHD_MX"
    const char *done, *open; // fields
    const char* quantity = "SL";
    QString caption = "订货单未交数量";
};
inline const Ordered purchaseOrdered{"DHD_MX", "YDSL", "WDSL"}, salesOrdered{"XDD_MX", "YFSL", "WFSL"};

// The lines of such documents ("DHD") that these name as copied from.
Dataset originalLines(Database& database, const QString& original, const Dataset& copies);
// Goods that were received and accepted on their way name these steps: the lines answered name the order's.
Dataset tracedToOrders(Database& database, Dataset delivered);
// Counts what a document delivers of each drug against the lines of its orders, or takes that back. More than
// was ordered leaves nothing open. Answers the orders' lines.
Dataset deliverOrdered(const Booking& booking, const Ordered& ordered, const QStringList& orders,
                       const Dataset& delivered);
// What audited documents ("RKD") deliver of an order that comes after them.
Dataset earlierDeliveries(Database& database, const QString& kind, const QString& order);
// Asks before more is delivered than is open. `declined` is the first drug of which there is too much.
bool acceptExcess(Asker& asker, const Ordered& ordered, const QStringList& orders, const Dataset& delivered,
                  QString& declined);

inline QString returnsOf(const QString& original) {
    return original == "XSD" ? "XTD" : "THD";
}
// Lines that come back name those of `original` ("XSD") which they were copied from: never more than is left.
void requireReturnable(Database& database, const QString& original, const Dataset& returned);
void bookReturned(const Booking& booking, const QString& original, const Dataset& returned);
// For originals that come after what was returned of them.
void bookEarlierReturns(const Booking& booking, const QString& original, const QVariantList& numbers);
double leftToReturn(const RowView& original);

// The lines of audited documents ("XTD") that were copied from a document, or from one line of it.
Dataset auditedCopies(const QString& original, const QString& number, const QString& kind, int position = 0);
// What the next part of a line costs, after the part that these copies had: all together cost the whole, to
// the cent, however they were corrected. One at another price or amount counts as if it had kept the line's.
double nextShare(const RowView& line, const char* amount, const Dataset& copies, double before, double now,
                 int decimals);

// The documents that a return was copied from. It takes its share of all that they had; several returns add
// up to the whole, to the cent.
class Originals {
public:
    using PartOfLine = std::function<double(const RowView& line)>;
    // How much of a document's write-down, and of what was written down later, belongs to each of its lines.
    using WrittenDown = std::function<PartOfLine(const RowView& header, const Dataset& lines, double later)>;
    explicit Originals(const QString& kind, WrittenDown writtenDown = byAmount)
        : kind_(kind), returns_(returnsOf(kind)), writtenDown_(std::move(writtenDown)) {}
    static PartOfLine byAmount(const RowView& header, const Dataset& lines, double later);

    Dataset headers, lines;

    void forget() { numbers_.reset(); }
    void read(const QStringList& numbers);
    RowView lineOf(const RowView& returned) const;
    double share(const RowView& line, const char* amount, const Dataset& returned) const; // of a sale
    // Of what belongs to whole documents, by what each line had of it.
    double share(const char* whole, const PartOfLine& has, int decimals, const Dataset& returned) const;
    // What was never paid isn't paid back.
    double writeDown(const Dataset& returned) const;
    bool isTyped(const RowView& header, const Dataset& returned) const; // the write-down of a stored return
    double writeDownOf(int header, const Dataset& returned, double writeDown) const; // its share of all
    double writtenDownLater(const RowView& header) const;                            // when it was settled
    // What audited returns left open of a document, or what became of that ("Z.EJS").
    double openOfReturns(const RowView& header, const QString& amount) const;
    // For later returns: what was written down of this one belongs to its documents as they had it.
    void keepShares(Dataset& sources, const Dataset& returned, double writeDown) const;

private:
    struct Part { // of a line's quantity, or of a whole document
        double before = 0, now = 0;
    };
    std::optional<Part> partOf(const RowView& line, const Dataset& returned) const;
    double writeDownOf(int header, const Dataset& returned) const;
    Part partOf(const RowView& header, const PartOfLine& has, const Dataset& returned) const;
    double sumOfReturns(const RowView& header, const QString& amount, const QString& own,
                        const QString& all) const;
    double leftOfWriteDown(const RowView& header) const;

    QString kind_, returns_;
    WrittenDown writtenDown_;
    Dataset copies_;           // that came back
    QList<double> writeDowns_; // that no return has taken yet, of each header
    QList<PartOfLine> shares_; // of them
    std::optional<QStringList> numbers_;
};
