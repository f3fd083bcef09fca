#include "core/rules/names.h"

#include "core/rules/context.h"

static QStringList namesOf(const QString& employee) {
    const Dataset found = FormDM->MainConnection->select(
        "select MC from BM_YG where BM = ? union select BM from GG_SCBM where TableName = ?",
        {employee, "BM_YG." + employee});
    QStringList names;
    for (int i = 0; i < found.count(); ++i)
        names << found.at(i).text("MC");
    return names;
}

Condition isNameOf(const QString& column, const QString& employee) {
    const QStringList names = namesOf(employee);
    if (names.isEmpty())
        return {"1 = 2", {}};
    return {column + " in " + marksFor(names.size()), QVariantList(names.begin(), names.end())};
}

bool isOwnName(const QString& name) {
    return name == FormDM->UserName || (!name.isEmpty() && namesOf(FormDM->UserCode).contains(name));
}
