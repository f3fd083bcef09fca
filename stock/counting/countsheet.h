#pragma once
#include "documents/asker.h"

// What was counted in a storehouse, by drug. Nothing reaches the database before save().
class CountSheet {
public:
    CountSheet(const QString& department, const QString& storehouse);

    const QString department, storehouse;
    Dataset rows;

    // Rows that an audited count was made from may go: the next one would count on from them.
    void leaveOutUsed(Asker& asker);
    Row appendRow(); // an empty one at the end serves
    bool enterDrug(const Row& row, const QString& text, DrugSearch::By by, Asker& asker);
    bool scan(const QString& barCode, Asker& asker); // counts one more
    void completeImported(const Row& row);
    // Replaces the rows by a terminal's: headings, then bar code and quantity. Unknown codes are told at the
    // end.
    void takeTerminalRows(const QList<QVariantList>& file, Asker& asker);
    void tidy(); // leaves out empty rows and numbers the others
    bool hasUnsavedChanges() const;
    void save();

private:
    Dataset stored(Database& database) const;
    void renumber(Dataset& rows) const;
    Dataset joinedWith(Dataset others) const;
    void describe(const Row& row, const RowView& drug) const;
    void add(const RowView& drug, double quantity);
    Dataset find(const QString& text, DrugSearch::By by) const; // also what is out of use and lies there

    Dataset saved_;
};
