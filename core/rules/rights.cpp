/*
 * Answers what the user may do, from the lists of rights in FormDM. The functions named refusal
 * return the message to show, and an empty text means permission. Administrators pass, except
 * where a document action is unknown. Column rights are lists of keys that must all be held, and
 * for departments and partners the rights become SQL, so that the query itself leaves out or
 * blanks what is hidden.
 */
#include "core/rules/rights.h"

#include "core/data/catalogue.h"
#include "core/data/dataset.h"
#include "core/data/origins.h"
#include "core/rules/context.h"

// The quotes belong to the stored list and keep one key from being found inside another: 'XS'
// isn't met by 'XS_JBD'.
bool holdsRight(const QString& rights, const QString& key) {
    return rights.contains("'" + key + "'");
}

bool mayHandOver(const QString& menuRights) {
    return menuRights.isEmpty() || holdsRight(menuRights, "QT_JB") || holdsRight(menuRights, "XS_JBD");
}

QString menuRefusal(const QString& key, const QString& title) {
    // An empty list of menu rights means that the menu isn't limited. For the till it grants
    // nothing, see tillRefusal.
    if (FormDM->IsAdministrator() || FormDM->MenuRights.isEmpty() || holdsRight(FormDM->MenuRights, key))
        return {};
    return QString("对不起，您没有[%1]操作权限！\n\n请在[系统维护->权限设置->菜单]中设置！").arg(title);
}

QString givingRefusal() {
    // Renew comes first, so that the check works on what it leaves in FormDM and not on the state
    // before.
    FormDM->Renew();
    return menuRefusal("SetupQX", "权限设置");
}

void requireGiver() {
    if (const QString refusal = givingRefusal(); !refusal.isEmpty())
        throw Failure(refusal);
}

QString tillRefusal(const QString& key, const QString& title) {
    if (FormDM->IsAdministrator() || holdsRight(FormDM->MenuRights, key))
        return {};
    return QString("对不起，您没有[%1]权！\n\n请在[系统维护->权限设置->菜单->前台]中设置！").arg(title);
}

bool hasOtherRight(const QString& key) {
    return FormDM->IsAdministrator() || holdsRight(FormDM->OtherRights, key);
}

// The first of these rights that the user lacks.
static QString missing(const QString& keys) {
    // An empty list lacks nothing, so a column without keys is open to everybody.
    for (const QString& key : keys.split(u',', Qt::SkipEmptyParts))
        if (!hasOtherRight(key))
            return key;
    return {};
}

bool maySee(const Column& column) {
    return missing(column.see).isEmpty();
}

bool mayChange(const Column& column) {
    return maySee(column) && missing(column.change).isEmpty();
}

QString changeRefusal(const Column& column) {
    // Joined by a comma, the two lists are checked as one, and empty parts are skipped. The rights
    // to see come first, so a missing one of these is named before one to change.
    const QString key = missing(column.see + u',' + column.change);
    return key.isEmpty() ? QString() : otherRefusal(key);
}

Dataset namingPartners(Dataset rows) {
    rows.describe([](Column& column) {
        // The whole list is cleared, including other rights that stand beside these two.
        if (column.see.contains("SEE_GHS") || column.see.contains("HY_SEE"))
            column.see.clear();
    });
    return rows;
}

// Wraps an SQL value so that it comes out empty for partners the user may not see. The table needs
// a column DWMC in the catalogue, and the query must have the documents under the alias Z. Lacking
// both rights, the test reads DWLX in (1, 3), with the case of the unnamed card added.
QString ofSeenPartner(const QString& table, const QString& value) {
    const Column& partner = *Catalogue::instance().column(table, u"DWMC");
    if (maySee(partner))
        return value;
    QStringList hidden;
    if (!hasOtherRight("SEE_GHS"))
        hidden << "1";
    if (!hasOtherRight("HY_SEE"))
        hidden << "3";
    // Members are named in sales without their card, too, where the walk-in customer's name would stand.
    const QString typed = hidden.contains("3") ? " or (DWLX = 4 and MC <> Z.DWMC)" : "";
    const bool onlySuppliers = !partner.see.contains("HY_SEE"); // the whole column is hidden then
    // All four texts are filled in by one call, so a percent sign with a digit inside value isn't
    // taken for a place to fill.
    return QString("case when exists (select 1 from BM_WLDW where BM = Z.DWBM and (DWLX in (%1)%2)) "
                   "then '' else %3 end%4")
        .arg(hidden.join(", "), typed, value, onlySuppliers ? QString() : Origins::hidesItself);
}

QString otherRefusal(const QString& key) {
    if (hasOtherRight(key))
        return {};
    // Without a connection, or a name in GG_QX, the key itself stands in the message.
    const QString name =
        FormDM->MainConnection
            ? FormDM->MainConnection->value("select MC from GG_QX where ZJF = ?", {key}).toString()
            : QString();
    return QString("对不起，您没有[%1]！\n\n请在[系统维护->权限设置->其它]中设置！")
        .arg(name.isEmpty() ? key : name);
}

QString documentRefusal(const QString& code, const QString& action) {
    // The position decides the digit in the stored right, so the order is fixed and new actions
    // may only be added at the end; names runs parallel to it. For the code XSD_ZB and "Delete",
    // the third, the right is XSD3.
    static const QStringList actions = {"See", "Add", "Delete", "Export", "Print", "OK", "Not OK"};
    static const QStringList names = {
        "查看权", "新增权", "删除权", "导出权", "打印权", "审核权", "反审权(取消审核权)"};
    const int index = int(actions.indexOf(action));
    if (index < 0)
        return "权限错误！";
    const QString key = code.section(u'_', 0, 0) + QString::number(index + 1);
    if (FormDM->IsAdministrator() || holdsRight(FormDM->DocumentRights, key))
        return {};
    return QString("对不起，您没有该单据的[%1]！\n\n请在[系统维护->权限设置->单据]中设置！")
        .arg(names[index]);
}

// What is for all of them, "%", is everybody's.
bool hasDepartment(const QString& code) {
    return FormDM->IsAdministrator() || code == "%" || holdsRight(FormDM->DeptRights, code);
}

QString DeptRightCondition(const QString& column, const QString& connective) {
    // Empty means no limit, while a user without any department gets a condition that nothing
    // meets. Callers must keep the two apart.
    if (FormDM->IsAdministrator())
        return {};
    // The codes come from the permission editor, yet only what looks like a code gets into an SQL text.
    static const QRegularExpression code("'([\\w.-]+)'", QRegularExpression::UseUnicodePropertiesOption);
    QStringList codes;
    for (auto match = code.globalMatch(FormDM->DeptRights); match.hasNext();)
        codes << match.next().captured();
    if (codes.isEmpty())
        return " " + connective + " 1=2 ";
    return " " + connective + " " + column + " in (" + codes.join(",") + ")";
}
