/*
 * Finds a storehouse and a shelf for a line, within the department given to setDepartment(), which
 * has to come first. The department's default storehouse goes before others; if there is none,
 * complete() looks further, and last_ remembers the latest place used. The shelf depends on the
 * storehouse, so it is set after it.
 */
#include "documents/goods/lineplaces.h"

#include "core/rules/context.h"
#include "masterdata/lookup/places.h"

namespace {

QString storageCondition(const QString& drug) {
    return FormDM->MainConnection->value("select CCTJ from BM_YP where BM = ?", {drug}).toString();
}

} // namespace

void LinePlaces::setDepartment(const QString& department) {
    department_ = department;
    storehouse_ = DefaultWarehouse(department);
    // The last place belonged to the former department.
    last_ = {};
}

std::optional<CodeName> LinePlaces::find(const QString& code) const {
    const Dataset found = FormDM->MainConnection->select(
        "select BM, MC from BM_CK where BM = ? and BMBM = ? and QY_FLAG = 'T'", {code, department_});
    if (found.isEmpty())
        return {};
    return CodeName{found.at(0).text("BM"), found.at(0).text("MC")};
}

void LinePlaces::complete(const Row& line, const QString& former) {
    if (line.isEmpty("CKBM")) {
        CodeName storehouse = storehouse_;
        if (storehouse.code.isEmpty())
            storehouse = DefaultWarehouse(department_, storageCondition(line.text("YPBM")));
        // The former storehouse is only taken if find() knows it in this department; otherwise it
        // is the last place used, which may be empty.
        if (storehouse.code.isEmpty())
            storehouse = former.isEmpty() ? last_ : find(former).value_or(last_);
        line.set("CKBM", storehouse.code);
        line.set("CKMC", storehouse.name);
        last_ = storehouse;
    }
    if (line.isEmpty("HWBH"))
        line.set("HWBH", DefaultShelf(department_, line.text("CKBM"), line.text("YPBM"), line.text("SCPH")));
}

void LinePlaces::put(const Row& line, const CodeName& storehouse) {
    line.set("CKBM", storehouse.code);
    line.set("CKMC", storehouse.name);
    last_ = storehouse;
    // Unlike complete(), this replaces a shelf that is already there, since it was one of the
    // former storehouse.
    line.set("HWBH", DefaultShelf(department_, storehouse.code, line.text("YPBM"), line.text("SCPH")));
}

bool LinePlaces::enter(const Row& line, const QString& code, Asker& asker) {
    if (code.isEmpty())
        return false;
    std::optional<CodeName> storehouse = find(code);
    if (!storehouse)
        storehouse = asker.pickStorehouse(department_);
    // If nothing was picked, the line keeps its place.
    if (storehouse)
        put(line, *storehouse);
    return storehouse.has_value();
}

void LinePlaces::moveAll(Dataset& lines) const {
    FillLineWarehouses(lines, department_, storehouse_);
}
