#pragma once
#include "purchase/purchasedocument.h"

// The two records of a delivery before it is taken in: how it arrived, and what its inspection found. Neither
// moves stock, prices or balances.
struct ArrivalKind {
    QString code;
    PurchaseDocument::Terms terms;
    Document::Fields openWhenAudited = {};
};
extern const ArrivalKind receivingNoteKind, acceptanceKind;

class Arrival : public PurchaseDocument {
public:
    explicit Arrival(const ArrivalKind& kind);

    void enterForAll(const QString& field, const QString& text); // also for the lines to come

    // Of a line of the acceptance, as JPEG; empty: there is none. They are read one at a time.
    bool hasPhoto(const RowView& line) const;
    QByteArray photo(const RowView& line) const;
    void setPhoto(const RowView& line, const QByteArray& jpeg);

    bool ask(Posting posting, Asker& asker) override;

    bool hasUnsavedChanges() const override {
        return (isOpen() && photosWait_) || PurchaseDocument::hasUnsavedChanges();
    }

protected:
    void opened() override;
    void fillNewLine(const Row& line) override;
    void forgetFindings(const Row& line) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    double packsOf(const RowView& line) const override;
    void keepCode(const Row& line, const QString& code, const QString& state) override;
    void completeLine(const Row& line, const RowView& source) override;
    void quantityChanged(const Row& line) override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void storeMore(Transaction& transaction) override;

private:
    bool isAcceptance() const { return lines.has("HGSL"); }
    QVariant ofStored(const RowView& line, const QString& what) const;

    QHash<QString, QVariant> ofAll_; // by field
    QHash<QString, int> packs_;      // scanned codes, with the ids of their lines
    QHash<int, QByteArray> photos_;  // those that the user has set, by the id of their line
    bool photosWait_ = false;
};
