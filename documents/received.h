#pragma once
#include "documents/document.h"

#include <memory>

// Documents that another account set has audited. They are booked by their own kind's posting, so every area
// enters the kinds that move something; any other kind is only copied.
struct ReceivedKind {
    QString code;
    std::function<std::unique_ptr<Document>()> make;
    QString newsDay = {}; // field: on that day an audited document changes once more, and is sent again
};
void registerReceivedKind(ReceivedKind kind);
const ReceivedKind* receivedKind(const QString& headerTable);

// The arguments are kept by reference: they are the constant descriptions of kinds.
template <class Kind, class... Arguments> auto maker(const Arguments&... arguments) {
    return [&arguments...]() -> std::unique_ptr<Document> { return std::make_unique<Kind>(arguments...); };
}

// Stands in ID_JBD of a copy: its money lies in the drawer of somebody who works elsewhere.
inline const QString otherShift = "门店";

// Receives documents of one table, all in one transaction.
class Reception {
public:
    Reception(Transaction& transaction, const QString& headerTable);

    // Before it is stored, a copy becomes what it was at its own audit.
    void rewind(const DocumentCopy& copy) const;
    // Once all are stored. A Failure names the document.
    void book(const QList<DocumentCopy>& copies, const std::function<void()>& afterEach);
    // For a document that came before. True when something has happened to it since.
    bool bookNews(const RowView& header);

private:
    void keepGenerated(const QList<DocumentCopy>& copies);
    void moveStock(const QList<DocumentCopy>& copies);
    void settleLateComers(const QList<DocumentCopy>& copies);
    void returnLateComers(const QList<DocumentCopy>& copies);

    Booking booking_;
    const QString table_;
    std::unique_ptr<Document> document_; // none for a kind that is only copied
};

// For a document that is audited again: what stores' receipts have settled of it since its unaudit.
void takeLateSettlements(Database& database, const QString& kind, const Row& header);

// Whether another account set has audited it.
bool isReceived(Database& database, const QString& headerTable, const QString& number);

// Whether a shop has an account set of its own, where it hears of nothing that others enter for it here: it
// has sent its latest documents, or, seen from a store, is another shop that has none here.
bool hasSentDocuments(Database& database, const QString& shop);
bool worksElsewhere(Database& database, const QString& shop);

// Whether it came from another account set, whoever has audited it since: there it may still be deleted.
bool cameFromStore(Database& database, const QString& headerTable, const QString& number);

// What had gone to the head office has changed since.
void markChanged(Database& database, const QString& headerTable, const QString& number);

// At an unaudit: whether the audit was another account set's. The next one is this one's own.
bool forgetReception(Database& database, const QString& headerTable, const QString& number);
