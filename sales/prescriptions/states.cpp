/*
 * Moves a stored prescription through its review states and refuses a step when the row is no
 * longer what the user saw. A caller passes the row it displayed with a StateChange from one of
 * the factories. changeState locks the stored header, compares it with the displayed one, checks
 * that the step may start from there, and writes the new state with its fields. Deletion goes
 * through the same lock and comparison. The remaining functions list prescriptions, judge who may
 * review or delete them, and read settings.
 */
#include "sales/prescriptions/states.h"

#include "core/rules/context.h"
#include "core/rules/names.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "masterdata/lookup/places.h"

using enum ReviewState;

// Text that is no number becomes 0, which is none of the enumerators: stateName then answers "不详",
// and isEditable true.
ReviewState stateOf(const RowView& prescription) {
    return ReviewState(prescription.text("SFZT").toInt());
}

QStringList stateNames() {
    return {"处方登记", "处方提交", "审方接收", "审方通过", "审方退回"};
}

QString stateName(const RowView& prescription) {
    // States count from 1 and the list from 0, so state 2 reads index 1, "处方提交". An index outside
    // the list gives the fallback.
    return stateNames().value(int(stateOf(prescription)) - 1, "不详");
}

bool isEditable(const RowView& prescription) {
    return !QList{Submitted, TakenOver, Passed}.contains(stateOf(prescription));
}

Failure stateHasChanged() {
    return Failure("审方状态已改变！");
}

StateChange StateChange::submission() {
    return {{Registered, Returned}, Submitted};
}

StateChange StateChange::submissionFromList() {
    return {{Registered, Returned}, Submitted, {{"SH", "T"}}};
}

StateChange StateChange::takeOver() {
    return {{Submitted}, TakenOver, {{"SFYS", FormDM->UserName}}};
}

StateChange StateChange::verdict(const Review& review) {
    // Passed is not among the starting states, so a passed prescription takes no further verdict.
    // Returned is, so the remark and date of a return can be replaced by a later verdict.
    StateChange change{
        {Registered, Submitted, TakenOver, Returned},
        review.passed ? Passed : Returned,
        {{"PZ", review.remark}, {"SFYS", review.pharmacist}, {"SFRQ", FormDM->MainConnection->now()}}};
    if (review.passed)
        change.fields.emplaceBack("SH", "T");
    return change;
}

// One that is returned a second time stays in its state, but has another verdict.
Dataset lockedAsShown(Transaction& transaction, const RowView& shown) {
    const Dataset stored = lockedRows(transaction, "CFD_ZB", {{shown.text("ID")}});
    // The state alone would miss a second return: it is 5 before and after, but SFRQ or PZ
    // differs. A row deleted meanwhile is refused in the same way, before at(0) is read.
    for (const char* field : {"SFZT", "SFRQ", "PZ"})
        if (stored.isEmpty() || stored.at(0).text(field) != shown.text(field))
            throw stateHasChanged();
    return stored;
}

void changeState(Transaction& transaction, const RowView& shown, const StateChange& change) {
    // The lock has to come before the checks below, or another workstation could change the row
    // between check and write.
    Dataset stored = lockedAsShown(transaction, shown);
    const Row row = stored.at(0);
    if (!change.from.contains(stateOf(row)))
        throw stateHasChanged();
    // The type has decided who may review it, and a verdict holds for the patient whom the pharmacist saw.
    for (const char* field : {"CFLX", "XM", "XB", "NL"})
        if ((change.to == Passed || change.to == Returned) && row.text(field) != shown.text(field))
            throw changedElsewhere();
    row.set("SFZT", QString::number(int(change.to)));
    for (const auto& [field, value] : change.fields)
        row.set(field, value);
    stored.apply(transaction);
}

void changeState(const RowView& shown, const StateChange& change) {
    FormDM->MainConnection->write([&](Transaction& transaction) { changeState(transaction, shown, change); });
}

// The order decides which message is shown: first a missing employee, then the post, and last the
// title. A title that names neither kind of pharmacist passes for any type.
QString reviewerRefusal(const RowView& employee, const QString& type) {
    if (!employee)
        return "该审方药师在[基础资料->员工资料]中不存在！";
    const QString title = employee.text("ZC");
    const bool isHerbal = type.contains("中药");
    if (!employee.text("GW").contains(reviewingPost))
        return "您在[基础资料->员工资料]中的[岗位]不是[处方审核岗]，不能审方！";
    if (title.contains("执业药师") && isHerbal)
        return "您在[基础资料->员工资料]中的[职称]是[执业药师]，不能审核中药处方！";
    // Without a type nothing shows that the prescription isn't herbal, so an empty one is let
    // through here. "执业中药师" doesn't contain "执业药师", so the test above doesn't catch this title.
    if (title.contains("执业中药师") && !isHerbal && !type.isEmpty())
        return "您在[基础资料->员工资料]中的[职称]是[执业中药师],不能审核非中药处方！";
    return {};
}

QString deletionRefusal(const RowView& prescription) {
    const bool isHis = FormDM->IsAdministrator() || isOwnName(prescription.text("ZDR"));
    return isHis ? QString() : "该处方非您本人录入，不能删除！";
}

void deletePrescription(const RowView& shown) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        const Dataset stored = lockedAsShown(transaction, shown);
        // Both checks read the stored row, not the displayed one. The administrator passes both,
        // and so can also delete a prescription that is submitted, taken over or passed.
        refuse(deletionRefusal(stored.at(0)));
        if (!isEditable(stored.at(0)) && !FormDM->IsAdministrator())
            throw stateHasChanged();
        // Tills take its heading for those that they generate.
        if (transaction.database()
                .value("select 1 from GG_XTBL where DEFAULT_CFD = ?", {stored.at(0).value("ID")})
                .isValid())
            throw Failure("该处方已设为默认，不能删除！请先将另一张处方设为默认，或取消默认。");
        // No sale, not even a held one, may go on naming a number that another patient can be given.
        for (const char* sql : {"update XSD_ZB set ID_CFD = '', NR = '' where ID_CFD = ?",
                                "delete from GG_DJLY where LYLX = 'CFD' and LYID = ?",
                                "delete from CFD_MX where ID = ?", "delete from CFD_ZB where ID = ?"})
            transaction.database().execute(sql, {shown.text("ID")});
        markChanged(transaction.database(), "CFD_ZB", shown.text("ID"));
    });
}

// --- lists

Dataset listPrescriptions(const Period& period, const QString& department, int state) {
    Condition where = periodCondition("RQ", period);
    where += ofOwnDepartments("BMBM", department);
    // State 0 adds no condition, which leaves the period and the departments as the only filters.
    if (state > 0)
        where += {"SFZT = ?", {QString::number(state)}};
    Dataset rows;
    rows.open(*FormDM->MainConnection, "CFD_ZB", where.sql, where.values, "RQ, ID");
    rows.addColumn({"ZTMC", FieldType::Text, 10, "审方状态"});
    // ZTMC is no column of the table, so it is worked out for each row after loading.
    for (int i = 0; i < rows.count(); ++i)
        rows.at(i).set("ZTMC", stateName(rows.at(i)));
    rows.acceptChanges();
    return rows;
}

// Counts only those still waiting in state 2 and dated strictly later; one that a pharmacist has
// taken over no longer counts. Finding one row is enough.
bool hasSubmissionsAfter(const QDateTime& prescribed) {
    return FormDM->MainConnection
        ->value("select 1 from CFD_ZB where RQ > ? and SFZT = '2' limit 1", {prescribed})
        .isValid();
}

// --- settings

bool isVeterinary() {
    return FormDM->MainConnection->value("select CF_SY from GG_XTBL").toString() == "T";
}

bool reviewsRemotely() {
    // Only an explicit 0 means remote review; without the setting the default 1 applies.
    return FormDM->DefaultIni.integer("CFD", "SFLX", 1) == 0;
}

bool signsByFinger() {
    return FormDM->DefaultIni.integer("CFD", "YZLX", 1) == 0;
}
