#pragma once
#include "purchase/purchasedocument.h"

// A record of goods on their way from the order to the shelf. It moves neither stock nor prices nor balances.
class Arrival : public PurchaseDocument {
public:
    void requireHeaderForDrugs() const override;

protected:
    // `orderFirst` refuses drugs before the copy of a source, where the quality rules hold.
    Arrival(const QString& code, const QString& handlerCaption, const QString& orderFirst,
            Fields openWhenAudited = {});

    void opened() override;
    void fillNewHeader(const Row&) override { takeDefaultSupplier(true); }
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    bool enterOtherScan(const QString& text, Asker& asker) override;
    void copied(const CopySource& source, const QString&) override {
        sourceCopied_ |= !source.kind.isEmpty();
    }
    void checkLine(const RowView& line, SaveMode mode) override;

private:
    const QString orderFirst_;
    bool sourceCopied_ = false;
};

// Who received the goods, and how they travelled.
class ReceivingNote : public Arrival {
public:
    ReceivingNote();
    QList<CopySource> sources() const override;
};

// What the inspection of each line found, and how much of it may go on the shelf (HGSL).
class Acceptance : public Arrival {
public:
    Acceptance();
    QList<CopySource> sources() const override;
    bool hasUnsavedChanges() const override { return photosWait_ || Arrival::hasUnsavedChanges(); }

    QByteArray photo(const RowView& line) const;
    void setPhoto(const RowView& line, const QByteArray& jpeg); // until the next save; empty: none

protected:
    void opened() override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void quantityChanged(const Row& line) override { line.set("HGSL", line.value("SL")); }
    void lineCopied(const Row& line, const RowView& sourceLine, const RowView& source) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void storeMore(Transaction& transaction) override;

private:
    QHash<int, QByteArray> photos_; // by the id of their line
    bool photosWait_ = false;
};
