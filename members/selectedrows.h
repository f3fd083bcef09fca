#pragma once
#include "core/data/dataset.h"

// What a select found, as rows whose changes apply() writes to the table. They must hold its key.
inline Dataset asRowsOf(const QString& table, const Dataset& found) {
    Dataset rows(found.columns(), table);
    rows.addStored(found);
    if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
    return rows;
}
