#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"
#include "masterdata/lookup/codename.h"

// The department whose stock, storehouses and prices a department uses: a section ("科室") has those of its
// parent.
QString OwningDeptCode(const QString& code);
QString OwningDeptCode(Database& database, const QString& code);
QString OwningDeptCode(const RowView& department); // a row with BM, FL and LX
inline const QString owningDepartment =            // of a row of BM_BM, in a query
    "case when LX = '科室' and FL not in ('', '*') then FL else BM end";
// A column that names one of the departments in BM_BM that meet a condition; without one, any.
Condition amongDepartments(const QString& column, const Condition& departments);
// Documents of the departments that the user has rights for: their sections buy and sell for them. Of these,
// a chosen department has its own and those of all below it.
Condition ofOwnDepartments(const QString& column, const QString& chosen = "%");
// Documents that move a department's stock: its own and those of its sections.
Condition movingStockOf(const QString& column, const QString& department);
// Stock that the user has rights for: a section sells that of its parent.
Condition ofOwnStock(const QString& column);

// The department's only storehouse, or its only one for a storage condition. Empty when there is a choice.
CodeName DefaultWarehouse(const QString& department, const QString& condition = {});

// The shelf where a drug belongs: that of the batch when it is in stock, else the one laid down for the drug
// in this storehouse, else the fallback, which is the drug's own shelf unless the caller names another.
QString DefaultShelf(const QString& department, const QString& storehouse, const QString& drug,
                     const QString& batch = {}, const std::optional<QString>& fallback = {});

// Gives every line that has a drug its storehouse and shelf: the given storehouse, else the department's for
// the drug's storage condition. Lines without either lose theirs.
void FillLineWarehouses(Dataset& lines, const QString& department, const CodeName& storehouse);
