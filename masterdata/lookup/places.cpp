/*
 * Works out which department, storehouse and shelf goods belong to, and builds the query
 * conditions that limit documents and stock by department. A section is led to its parent twice,
 * by OwningDeptCode on a row and by owningDepartment in SQL; a change to one needs the same change
 * to the other. The conditions carry their values along, in the order of their question marks.
 * FillLineWarehouses joins the rest together, taking the storehouse from DefaultWarehouse and then
 * the shelf from DefaultShelf.
 */
#include "masterdata/lookup/places.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "masterdata/lookup/patterns.h"

QString OwningDeptCode(const QString& code) {
    return OwningDeptCode(*FormDM->MainConnection, code);
}

QString OwningDeptCode(Database& database, const QString& code) {
    const Dataset found = database.select("select BM, FL, LX from BM_BM where BM = ?", {code}, "BM_BM");
    return found.isEmpty() ? code : OwningDeptCode(found.at(0)); // "%" stands for all departments
}

// A section with FL "01" gives "01"; with FL "*" or none it gives its own code. Only one step is
// taken: the parent's own FL isn't looked at.
QString OwningDeptCode(const RowView& department) {
    const QString parent = department.text("FL");
    const bool hasParent = !parent.isEmpty() && parent != "*";
    return department.text("LX") == "科室" && hasParent ? parent : department.text("BM");
}

// An empty condition goes back without the subselect. It then limits nothing, not even to codes
// that BM_BM has.
Condition amongDepartments(const QString& column, const Condition& departments) {
    return departments.sql.isEmpty()
               ? departments
               : Condition{column + " in (select BM from BM_BM where " + departments.sql + ")",
                           departments.values};
}

Condition ofOwnDepartments(const QString& column, const QString& chosen) {
    Condition departments;
    // The first half takes departments that the right covers themselves, the second those whose
    // owning department it covers.
    departments += {DeptRightCondition("BM", "") + DeptRightCondition(owningDepartment, "or"), {}};
    // A chosen "01" becomes the pattern "01%" and so finds "0102" too. It narrows the rights and
    // can't widen them.
    if (!chosen.isEmpty() && chosen != "%")
        departments += {"BM like ? escape '!'", {beginningWith(chosen)}};
    return amongDepartments(column, departments);
}

// Call it with an owning department. A section's own code doesn't match its row here, because that
// row yields the parent.
Condition movingStockOf(const QString& column, const QString& department) {
    return amongDepartments(column, {owningDepartment + " = ?", {department}});
}

// The right is tested on the department, but its owner is what gets selected: a right for section
// "0102" of "01" opens the stock of "01".
Condition ofOwnStock(const QString& column) {
    const QString own = DeptRightCondition("BM", "where");
    return own.isEmpty()
               ? Condition()
               : Condition{column + " in (select " + owningDepartment + " from BM_BM" + own + ")", {}};
}

CodeName DefaultWarehouse(const QString& department, const QString& condition) {
    QString sql = "select BM, MC from BM_CK where BMBM = ? and QY_FLAG = 'T'";
    QVariantList values = {department};
    if (!condition.isEmpty()) {
        sql += " and CCTJ = ?";
        values << condition;
    }
    // Two rows are enough to tell a single storehouse from a choice.
    const Dataset found = FormDM->MainConnection->select(sql + " limit 2", values, "BM_CK");
    if (found.count() == 1)
        return {found.at(0).text("BM"), found.at(0).text("MC")};
    // The usual storehouse, "0201" for "02", stands in only when no storage condition was asked
    // for. A condition that no storehouse meets gives an empty answer.
    if (found.isEmpty() && condition.isEmpty() && !department.isEmpty())
        return {department + "01", "默认仓库"};
    return {};
}

QString DefaultShelf(const QString& department, const QString& storehouse, const QString& drug,
                     const QString& batch, const std::optional<QString>& fallback) {
    if (drug.isEmpty())
        return fallback.value_or(QString());
    // An empty shelf of the batch is made null so that coalesce goes on to the one laid down in
    // YP_HWBH. Stock without a batch number isn't considered, nor is a batch with no KYSL left.
    const QString known =
        FormDM->MainConnection
            ->value("select coalesce((select nullif(HWBH, '') from KC_KCDTB where BMBM = ? and CKBM = ? "
                    "and YPBM = ? and SCPH = ? and SCPH <> '' and KYSL > 0), "
                    "(select HWBH from YP_HWBH where BMBM = ? and CKBM = ? and YPBM = ?), '')",
                    {department, storehouse, drug, batch, department, storehouse, drug})
            .toString();
    // A fallback that is given ends the search even if it is an empty string. Only without one is
    // the drug's own shelf read.
    if (!known.isEmpty() || fallback)
        return known.isEmpty() ? *fallback : known;
    return FormDM->MainConnection->value("select HWBH from BM_YP where BM = ?", {drug}).toString();
}

void FillLineWarehouses(Dataset& lines, const QString& department, const CodeName& storehouse) {
    // Lines with the same storage condition share one query. Empty answers are remembered too,
    // which is why contains is asked and not whether the place is empty.
    QHash<QString, CodeName> byCondition;
    for (int i = lines.count() - 1; i >= 0; --i) {
        const Row line = lines.at(i);
        const QString drug = line.text("YPBM");
        // A line without a drug is left as it is, with whatever storehouse it has.
        if (drug.isEmpty())
            continue;
        CodeName place = storehouse;
        if (place.code.isEmpty()) {
            const QString condition =
                FormDM->MainConnection->value("select CCTJ from BM_YP where BM = ?", {drug}).toString();
            if (!byCondition.contains(condition))
                byCondition.insert(condition, DefaultWarehouse(department, condition));
            place = byCondition.value(condition);
        }
        line.set("CKBM", place.code);
        line.set("CKMC", place.name);
        // A shelf means something only within a storehouse, so without one it is cleared.
        line.set("HWBH", place.code.isEmpty()
                             ? QString()
                             : DefaultShelf(department, place.code, drug, line.text("SCPH")));
    }
}
