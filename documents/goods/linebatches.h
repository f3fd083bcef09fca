#pragma once
#include "documents/goods/batches.h"

class GoodsDocument;

// A line's batch is proposed and follows the stock, until it is typed, picked or scanned: then it stays.
void keepBatch(const Row& line);
void proposeBatch(const Row& line);
// Somebody has chosen the storehouse: any of its batches will do, but none of another one.
void keepPlace(const Row& line);
bool followsPlace(const RowView& line);
bool keepsBatch(const RowView& line);
// What was booked once may be booked again, though its batch has expired or was stopped since. Where goods
// leave, more of it is a new sale.
void markBooked(const Row& line, bool leaves);
bool wasBooked(const RowView& line);
// Of a receipt that is taken back: another one has taught the drug's price since.
void markOutpriced(const Row& line, bool is);
bool isOutpriced(const RowView& line);

// Which batches serve the lines of a document.
class LineBatches {
public:
    struct Choice {
        QString storehouse = {}; // empty: any of the department
        QString batch = {};      // empty: any
        bool saleable = false;   // neither expired nor stopped
        bool ownOnly = false;    // without what is borrowed
        bool mayLack = false;    // none at all, rather than those that can't serve the line
    };

    explicit LineBatches(GoodsDocument& document);
    LineBatches(const LineBatches&) = default;
    LineBatches& operator=(const LineBatches& before) { // of the same document
        shares_ = before.shares_;
        return *this;
    }
    void read();                               // for another document, what its lines say of it
    void keepShare(const RowView& line) const; // so that they say it
    void partAll() { shares_.clear(); }        // each line is corrected by itself
    void partKept(); // what keeps its batch stands for itself, as when it moves to another place

    // What the other lines leave of the stock of a line's drug, or of the batch that the line keeps. When
    // that is nothing, all of it: the posting then says what is wrong.
    Dataset of(const RowView& line, const Choice& choice) const;
    // The same for a line that has just got its drug, where the user may pick one.
    Dataset offered(const Row& line, const Choice& choice, Asker& asker) const;
    // The stock row of a typed batch, if there is one.
    Dataset stockOf(const RowView& line, const QString& batch) const;

    // The line gets the first share of a quantity, and each further one a line like it. Where batches count,
    // these lines stand for themselves unless the user has just typed it.
    using TakeShare = std::function<void(const Row& line, const BatchShare& share)>;
    void spread(const Row& line, double quantity, const Dataset& batches, const TakeShare& take,
                bool isTyped = false);
    // The same for a typed quantity, which replaces the one before on all lines that this was spread to.
    // False when the line's own stock row has enough, or nothing else may serve.
    bool enterQuantity(const Row& line, double quantity, const Choice& choice, const TakeShare& take);
    QList<Row> sharesOf(const RowView& line) const; // the lines that its quantity was spread to
    void takeBackShares(const Row& line);
    // The position of the line whose quantity was spread to this one.
    int whereTyped(const RowView& line) const;
    double typedQuantity(const RowView& line) const; // with what was spread to other lines

private:
    struct Share {
        int of, line;
        double quantity;
    };
    bool isStill(const Share& share) const;

    GoodsDocument& document_;
    Dataset& lines_;
    QList<Share> shares_; // lines that a quantity was spread to
};
