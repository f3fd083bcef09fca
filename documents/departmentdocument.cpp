/*
 * Keeps department, partner and handler in a document's header in step with each other and with
 * the lines. What the user types passes enterField, which checks his rights or looks up the
 * partner; takePartner then proposes a department and a handler. Every change of department ends
 * in followDepartment, which compares it with the one followed so far and renews the lines if the
 * goods belong to another. The remembered departments fit one document only, so opened sets them
 * anew.
 */
#include "documents/departmentdocument.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/sources.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"

DepartmentDocument::DepartmentDocument(Kind kind, const QString& departmentField)
    : Document(std::move(kind)), departmentField_(departmentField) {
    remember(owner_, followed_, chosen_);
}

// The user works for his own department and for those that he has the right to.
static bool holdsDepartment(const QString& code) {
    return FormDM->IsAdministrator() || code == FormDM->UserDeptCode || holdsRight(FormDM->DeptRights, code);
}

// The owning department is looked up only when the department differs from the one that the stored
// answer is for. The reference points to that store, so a later call can change what it shows.
const QString& DepartmentDocument::stockDepartment() const {
    if (const QString now = department(); now != owner_.of)
        owner_ = {now, OwningDeptCode(now)};
    return owner_.code;
}

void DepartmentDocument::opened() {
    // Forgotten even if the next document has the same department, so that the owner is read
    // again.
    owner_ = {};
    followed_ = department();
    // On a new document the user's own department is the one to fall back on, on an old one its
    // present department.
    chosen_ = isNew() ? FormDM->UserDeptCode : followed_;
}

void DepartmentDocument::takeCopy(Database& database, const DocumentCopy& copy) {
    Document::takeCopy(database, copy);
    // Filled from the given database, which may be another account set. stockDepartment then finds
    // its answer here and doesn't ask the open one.
    if (department() != owner_.of)
        owner_ = {department(), OwningDeptCode(database, department())};
}

Document::Entry DepartmentDocument::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == departmentField_) {
        // The department already there can be entered again without a right to it.
        if (text != department() && text != "%" && !holdsDepartment(text))
            throw Failure("对不起，您没有该部门的操作权限！\n\n请在[系统维护->权限设置->部门]中设置！");
        chosen_ = text;
    }
    if (field != "DWBM")
        return text;
    // The field gets the code that takePartner put into the header, not the text that was typed.
    // An empty entry means that nobody was chosen.
    return enterPartner(text, true, asker) ? Entry(head().text("DWBM")) : Entry();
}

bool DepartmentDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed, .disabled = true, .phones = false});
    const RowView partner = found.count() > 1 ? asker.pickPartner(found)
                            : found.isEmpty() ? RowView()
                                              : found.at(0);
    // Several were found and the user chose none, so the header stays as it was.
    if (!partner && !found.isEmpty())
        return false;
    // Also called when nobody was found: it clears the old partner before the refusal, so that he
    // doesn't stay beside a text that didn't mean him.
    takePartner(partner);
    if (!partner)
        throw CheckFailure("无符合条件的往来单位！", "DWBM");
    return true;
}

void DepartmentDocument::requireSamePartner(const QString& partner) const {
    requirePartner(*FormDM->MainConnection, sources, partner);
}

// The partner's own department or employee, unless it was closed or he has left since.
static QString liaison(const RowView& partner, const QString& field, const QString& table) {
    if (!partner || partner.isEmpty(field))
        return {};
    return FormDM->MainConnection
        ->value("select BM from " + table + " where BM = ? and QY_FLAG = 'T'", {partner.value(field)})
        .toString();
}

void DepartmentDocument::takePartner(const RowView& partner) {
    // Has to be read before the new partner's code replaces the old one in the header.
    const QString formers = // whose salesman goes with him
        FormDM->MainConnection->value("select LLR from BM_WLDW where BM = ?", {head().value("DWBM")})
            .toString();
    auto of = [&](const char* field) { return partner ? partner.text(field) : QString(); };
    head().set("DWBM", of("BM"));
    head().set("DWMC", of("MC"));
    const QString his = liaison(partner, "LLBM", "BM_BM"), employee = liaison(partner, "LLR", "BM_YG");
    const bool isOpen = department().isEmpty() || !hasLines(); // goods and prices are those of the department
    // A new department empties or resets the handler, so the handler is decided only after this.
    if (isOpen)
        setDepartment(!his.isEmpty() && holdsDepartment(his) ? his : chosen_);
    // The partner's employee is taken only if he fits the department that the document now has.
    // Otherwise the user handles it, except that a document with lines keeps a handler who was
    // neither empty nor the former partner's salesman.
    if (!employee.isEmpty() && (his.isEmpty() || his == department()))
        setHandler(employee);
    else if (isOpen || head().isEmpty("JBRBM") || head().text("JBRBM") == formers)
        setHandler(FormDM->UserCode);
}

// Of those that the program finds, none has anything from the department.
bool DepartmentDocument::hasLines() const {
    // Rows without a key are blank and don't count. If lines aren't typed, the loop doesn't run at
    // all.
    for (int i = 0; i < lines.count() && takesTypedLines(); ++i)
        if (!lines.at(i).isEmpty(kind.lines->key))
            return true;
    return false;
}

void DepartmentDocument::fieldChanged(const QString& field) {
    // The names and lines that depend on the field are brought up to date before the base class
    // hears of the change.
    if (field == departmentField_)
        followDepartment();
    else if (field == "JBRBM")
        setHandler(head().text("JBRBM"));
    Document::fieldChanged(field);
}

static bool mayHandle(const QString& department) {
    if (holdsDepartment(department))
        return true;
    // A right to one section is enough: someone who holds only a section of a shop may still set
    // the shop itself.
    const Dataset sections = FormDM->MainConnection->select(
        "select BM from BM_BM where FL = ? and LX = '科室'", {department}, "BM_BM");
    for (int i = 0; i < sections.count(); ++i)
        if (holdsDepartment(sections.at(i).text("BM")))
            return true;
    return false;
}

bool DepartmentDocument::setDepartment(const QString& department) {
    // A refusal leaves the header untouched.
    if (!mayHandle(department))
        return false;
    head().set(departmentField_, department);
    followDepartment();
    return true;
}

void DepartmentDocument::followDepartment() {
    // Replaced before anything else happens, so a second call for the same department, as after
    // setDepartment and fieldChanged, ends at the comparison.
    const QString before = std::exchange(followed_, department());
    if (before == department())
        return;
    departmentChanged();
    // Two sections of one shop have the same owner, so going from one to the other keeps the
    // lines; going to another shop renews them.
    if (OwningDeptCode(before) != stockDepartment()) // sections share their shop's goods and prices
        renewLines();
}

void DepartmentDocument::departmentChanged() {
    head().set(departmentField_.chopped(2) + "MC", LookupName("BM_BM", department()));
    // Where a handler is to be chosen he is left empty, so that nobody from the former department
    // stays.
    setHandler(choosesHandler() ? QString() : FormDM->UserCode);
}

void DepartmentDocument::setHandler(const QString& employee) {
    // Some documents have no handler in their header.
    if (!head().has("JBRBM"))
        return;
    head().set("JBRBM", employee);
    head().set("JBRMC", LookupName("BM_YG", employee));
}

void DepartmentDocument::handleMyself() {
    // Comes first, because a change of department would reset the handler again.
    setDepartment(FormDM->UserDeptCode);
    setHandler(FormDM->UserCode);
}
