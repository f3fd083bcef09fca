/*
 * Turns the filters of a report request into SQL conditions with bound values, and into the text
 * that paper shows for them. A filter that asks for all adds no condition of its own, but the
 * department conditions still start from the user's own departments.
 */
#include "reportframe/request.h"

#include "core/rules/rights.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"

bool ReportRequest::isLimited(const QString& field) const {
    const QString value = values.value(field);
    return !value.isEmpty() && value != "%";
}

QString ReportRequest::limit(const QString& field) const {
    // A field in partly still needs a name on paper, since the user sees less than all. Without a
    // shown name the bare value is used.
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

// Among its codes each database finds a department's documents of a period by their index.
Condition inDepartments(const ReportRequest& request, const QString& column) {
    return ofOwnDepartments(column, request.value("BMBM"));
}

Condition inStockOfDepartments(const ReportRequest& request, const QString& column, Departments which) {
    Condition keepers = ofOwnStock("BM");
    if (request.isLimited("BMBM")) {
        // A section's keeper is another code, so only that one is matched, even with WithAllBelow.
        // A department that is its own keeper takes in the codes below it.
        const QString chosen = request.value("BMBM"), keeper = OwningDeptCode(chosen);
        keepers += which == Departments::Alone || keeper != chosen ? Condition{"BM = ?", {keeper}}
                                                                   : withAllBelow(request, "BMBM", "BM");
    }
    return amongDepartments(column, keepers);
}

Condition visibleDrugs(const QString& column) {
    return hasOtherRight("SEE_ALL_YP") ? Condition() : Condition{column + " <> '*'", {}};
}
