#pragma once
#include "documents/booking.h"

// What documents were copied from lies in GG_DJLY, a row for each source that a document names. Headers
// repeat it in YY, for reports and exchange files; nothing here reads that.

// Bills of others, of which nothing else is kept.
inline const QString wholesalerBill = "SK_CKD", networkBill = "UP_CKD";
inline bool isBill(const QString& kind) {
    return kind == wholesalerBill || kind == networkBill;
}

Row addSource(Dataset& sources, const QString& kind, const QString& number, const QString& sourceKind,
              const QString& source);

// Whether any of the lines was copied from the source, or has a drug that it prescribes.
bool restOn(Database& database, const Dataset& lines, const RowView& source);

// Some headers repeat a source in a field of their own.
void markSources(const Row& header, const QString& kind, const Dataset& sources);
// Of a copy from another account set, which comes without these rows.
void takeSources(Dataset& sources, const QString& kind, const DocumentCopy& copy);
void keepSources(Transaction& transaction, const Dataset& sources);

// Leaves the lines of a source that no line of the document was copied from yet: chosen again, it brings what
// was taken off. Refused when there are none.
void leaveOutCopied(Dataset& originals, const Dataset& lines, const QString& sourceKind);
// Before a document takes lines from a source: refuses one that an audit would refuse, and an order that was
// ended. What was taken before the end is still posted, for it may have arrived.
void requireSource(Database& database, const QString& kind, const QString& sourceKind, const QString& source);
// For a look ahead: refuses sources that an audit would refuse.
void requireSources(Database& database, const Dataset& sources);
// Goods go to whom they were ordered for, and back to whom they came from. That may have been corrected since
// they were copied.
void requirePartner(Database& database, const Dataset& sources, const QString& partner);
// Locks the sources of a document that is audited or unaudited. They must be audited, and what serves once
// mustn't serve another audited document. A permanent prescription serves again.
void claimSources(Transaction& transaction, Posting posting, Dataset& sources);
// Of a sale whose drugs are out again: another may have been made on it since they came back. A return of
// what it didn't prescribe leaves it alone.
void reclaimPrescription(Transaction& transaction, const QString& sale, const QString& salesReturn);

// A document that was made for this one is its source from the start.
void claimMade(Transaction& transaction, Dataset& sources, const QString& kind, const QString& number,
               const QString& sourceKind, const QString& made);
// An audited document gets a source, in place of one of the same kind.
void replaceSource(Transaction& transaction, const QString& kind, const QString& number,
                   const QString& sourceKind, const QString& source);
// For a document that is unaudited: a mark that an earlier version set without saying for whom goes.
void forgetOldMark(Database& database, const QString& kind, const Row& header);

// The audited document that names this one, other than the receipt that made it; "" when there is none.
QString userOf(Database& database, const QString& kind, const QString& number, const QString& receipt = {});
// For a copy, which no audit has asked: the other document that has the goods of its source, too.
QString usedElsewhere(Database& database, const RowView& source);
QString referenceRefusal(Database& database, const QString& kind, const QString& number);
// Before a document is deleted. What was typed on a saved one that was copied from it could never be audited
// then.
void requireUncopied(Database& database, const QString& kind, const QString& number);
// Those of one kind, also through what the sources were copied from themselves.
QStringList sourcesBehind(Database& database, const Dataset& sources, const QString& kind);
// For the headers of a kind in a query.
QString isUnnamed(const QString& kind);
