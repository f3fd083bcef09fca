#include "reportframe/request.h"

#include "core/rules/rights.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"

bool ReportRequest::isLimited(const QString& field) const {
    const QString value = values.value(field);
    return !value.isEmpty() && value != "%";
}

QString ReportRequest::limit(const QString& field) const {
    if (!isLimited(field) && !partly.contains(field))
        return {};
    const QString name = names.value(field);
    return name.isEmpty() ? value(field) : name;
}

Condition sameAs(const ReportRequest& request, const QString& field, const QString& column) {
    return request.isLimited(field) ? Condition{column + " = ?", {request.value(field)}} : Condition();
}

Condition withAllBelow(const ReportRequest& request, const QString& field, const QString& column) {
    return request.isLimited(field)
               ? Condition{column + " like ? escape '!'", {beginningWith(request.value(field))}}
               : Condition();
}

Condition inDepartments(const ReportRequest& request, const QString& column, Departments which) {
    if (!request.isLimited("BMBM"))
        return ofOwnDepartments(column);
    if (which == Departments::Alone)
        return sameAs(request, "BMBM", column);
    // Among its codes each database finds a department's documents of a period by their index.
    const Condition below = withAllBelow(request, "BMBM", "BM");
    return {column + " in (select BM from BM_BM where " + below.sql + ")", below.values};
}

Condition inStockOfDepartments(ReportRequest request, const QString& column, Departments which) {
    if (request.isLimited("BMBM")) {
        const QString keeper = OwningDeptCode(request.value("BMBM"));
        return keeper == request.value("BMBM") ? inDepartments(request, column, which)
                                               : Condition{column + " = ?", {keeper}};
    }
    const QString own = DeptRightCondition("BM", "where");
    return own.isEmpty()
               ? Condition()
               : Condition{column + " in (select " + owningDepartment + " from BM_BM" + own + ")", {}};
}

Condition visibleDrugs(const QString& column) {
    return hasOtherRight("SEE_ALL_YP") ? Condition() : Condition{column + " <> '*'", {}};
}
