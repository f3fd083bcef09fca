#include "documents/departmentdocument.h"

#include "core/rules/context.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"

DepartmentDocument::DepartmentDocument(Kind kind, const QString& departmentField)
    : Document(std::move(kind)), departmentField_(departmentField) {}

const QString& DepartmentDocument::stockDepartment() const {
    if (const QString now = department(); now != owner_.of)
        owner_ = {now, OwningDeptCode(now)};
    return owner_.code;
}

void DepartmentDocument::opened() {
    owner_ = {};
}

void DepartmentDocument::takeCopy(Database& database, const DocumentCopy& copy) {
    Document::takeCopy(database, copy);
    if (department() != owner_.of)
        owner_ = {department(), OwningDeptCode(database, department())};
}

Document::Entry DepartmentDocument::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field != "DWBM")
        return text;
    return enterPartner(text, true, asker) ? Entry(head().text("DWBM")) : Entry();
}

bool DepartmentDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed, .disabled = true, .phones = false});
    const RowView partner = found.count() > 1 ? asker.pickPartner(found)
                            : found.isEmpty() ? RowView()
                                              : found.at(0);
    if (!partner && !found.isEmpty())
        return false;
    takePartner(partner);
    if (!partner)
        throw CheckFailure("无符合条件的往来单位！", "DWBM");
    return true;
}

void DepartmentDocument::takePartner(const RowView& partner) {
    auto of = [&](const char* field) { return partner ? partner.text(field) : QString(); };
    head().set("DWBM", of("BM"));
    head().set("DWMC", of("MC"));
    if (const QString his = of("LLBM").isEmpty() ? FormDM->UserDeptCode : of("LLBM"); his != department())
        setDepartment(his);
    setHandler(of("LLR").isEmpty() ? FormDM->UserCode : of("LLR"));
}

void DepartmentDocument::fieldChanged(const QString& field) {
    if (field == departmentField_)
        departmentChanged();
    else if (field == "JBRBM")
        setHandler(head().text("JBRBM"));
    Document::fieldChanged(field);
}

void DepartmentDocument::setDepartment(const QString& department) {
    head().set(departmentField_, department);
    departmentChanged();
}

void DepartmentDocument::departmentChanged() {
    head().set(departmentField_.chopped(2) + "MC", LookupName("BM_BM", department()));
    setHandler({});
}

void DepartmentDocument::setHandler(const QString& employee) {
    if (!head().has("JBRBM"))
        return;
    head().set("JBRBM", employee);
    head().set("JBRMC", LookupName("BM_YG", employee));
}

void DepartmentDocument::handleMyself() {
    setDepartment(FormDM->UserDeptCode);
    setHandler(FormDM->UserCode);
}
