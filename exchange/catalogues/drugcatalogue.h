#pragma once
#include "core/data/database.h"

// Somebody else's list of drugs, whose rows are mapped to the pharmacy's own. Both name each other: the row
// the drug's code, the drug the row's.
struct CatalogueKind {
    QString table, order;
    QString code;                                // of a row; the filter finds it by its beginning
    QStringList searched;                        // found by any part
    QString drug;                                // field of the row that names the drug
    QString inDrug;                              // field of BM_YP that names the row
    QList<std::pair<QString, QString>> required; // with their names, as they are asked for
};
extern const CatalogueKind wholesalerCatalogue, insuranceCatalogue;

class DrugCatalogue {
public:
    explicit DrugCatalogue(const CatalogueKind& kind);

    const CatalogueKind& is;
    Dataset rows;

    void load();
    void filter(const QString& text);
    // The drug learns it at once, the row with the next save. Their former partners lose them.
    void map(const Row& row, const QString& drug);
    // Appends those whose codes aren't listed yet.
    void add(const Dataset& others);
    void save();  // a row that lacks something becomes the current one, without the filter
    void clear(); // the rows that the filter shows

private:
    Dataset unfiltered() const;
    void check();

    QString filter_;
};

// For drugs that came from elsewhere with their codes: these win, and a drug without one keeps the row's.
void matchCatalogue(Database& database, const CatalogueKind& kind);

// The drugs in use that have this code, or these letters in their initials.
Dataset drugsToMap(const QString& text);

// Stores the wholesaler's goods one by one, over those that are there. `goOn` is asked before each; false
// stops the download. One that the wholesaler leaves incomplete is a Failure.
void downloadWholesalerCatalogue(const std::function<bool(int done, int total)>& goOn);
