#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

#include <optional>

// What a generator takes of a department's stock.
struct BatchFilter {
    enum KeyVarieties { Any, OfDepartment, OfAnyDepartment };

    QString category = {}; // with those below it
    KeyVarieties keyVarieties = Any;
    bool splitOnly = false;
    std::optional<int> expiresWithin = {}; // days from today, both ends included
    std::optional<int> storedLongerThan = {};
    bool nearExpiry = false;    // by each drug's own horizon
    bool withoutHidden = false; // even for those who may see them
};

// Fills the rows of a plan or a record from the stock of a department, which it only reads. An empty current
// row is filled first.
class BatchRows {
public:
    BatchRows(Dataset& rows, const QString& department) : rows_(rows), department_(department) {}

    void addDrug(const QString& drug); // all its batches
    void generate(const BatchFilter& filter);
    void addPlan(const QString& linesTable, const QString& number);

    // For rows that name their drug first and their batch afterwards.
    static void takeDrug(const Row& row, const RowView& drug);
    void takeBatch(const Row& row, const QString& batch) const;

private:
    Dataset stock(Condition which, bool withHidden) const;
    void add(const Dataset& found, const QStringList& leftEmpty = {});

    Dataset& rows_;
    const QString department_;
};

// Stores the rows of a record that have a drug, all or none. `person` is the column for the user's name.
void saveBatchRecord(Dataset& rows, const QString& department, const QDate& day, const QString& person);

// Makes key varieties of the drugs that are marked so, unless the department or one below it has them.
void generateKeyVarieties(const QString& department);
