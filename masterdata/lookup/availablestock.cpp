/*
 * Sums KYSL over a drug's stock rows, of one department if one is given; without rows the sum is
 * 0.
 */
#include "masterdata/lookup/availablestock.h"

#include "core/rules/context.h"
#include "core/rules/periods.h"

double availableStock(const QString& drug, const QString& department) {
    Condition where{"YPBM = ?", {drug}};
    if (!department.isEmpty())
        where += {"BMBM = ?", {department}};
    return FormDM->MainConnection->value("select sum(KYSL) from KC_KCDTB where " + where.sql, where.values)
        .toDouble();
}
