/*
 * Fills the choice lists of departments, storehouses, employees, carriers, settlement methods and
 * code tables, and answers small questions about single codes. A loader reads its rows over
 * FormDM's main connection and then reshapes them in memory: names are indented first, and the row
 * "%" is put on top last, so that it stays at the head and unindented. Table and column names that
 * arrive as arguments pass through knownTable before they are joined into a query.
 * LoadDepartmentList also writes shared state, for it may set FormDM->UserDeptCode.
 */
#include "masterdata/lookup/lists.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "masterdata/lookup/patterns.h"

namespace {

// LoadEmployeeList takes this "%" as no limit by department. Of the lists here only that of
// departments has MZ, hence the test for the column.
void addAllRow(Dataset& list) {
    const Row row = list.insert(0);
    row.set("BM", "%");
    for (const char* name : {"MC", "MZ"})
        if (row.has(name))
            row.set(name, "全部");
    list.acceptChanges();
}

// Four spaces for each level in CC, so a name at level 2 gets eight. MC is changed in place:
// whoever needs the plain name must copy it first, and a second call would indent again.
void indentNames(Dataset& tree) {
    for (int i = 0; i < tree.count(); ++i)
        tree.at(i).set("MC", QString(4 * tree.at(i).integer("CC"), u' ') + tree.at(i).text("MC"));
    tree.acceptChanges();
}

} // namespace

Dataset LoadDepartmentList(const DepartmentList& wanted) {
    QString sql = "select BM, MC, CC, FL, LX, XZ, DBJ from BM_BM where QY_FLAG = 'T'";
    if (!wanted.withSections)
        sql += " and LX <> '科室'";
    if (wanted.ofUser)
        sql += DeptRightCondition("BM", "and");
    Dataset list = FormDM->MainConnection->select(sql + " order by BM", {}, "BM_BM");
    // This has to come before addAllRow, or the user's department could become "%". The first row
    // is the lowest code among those that the conditions above let through.
    if (FormDM->UserDeptCode.isEmpty() && !list.isEmpty())
        FormDM->UserDeptCode = list.at(0).text("BM");
    list.addColumn({"MZ", FieldType::Text, 60, "部门"});
    for (int i = 0; i < list.count(); ++i)
        list.at(i).set("MZ", list.at(i).text("MC"));
    indentNames(list);
    if (wanted.all)
        addAllRow(list);
    return list;
}

QString ownDepartments() {
    const auto having = [](const QString& right) { // one that was closed still has its figures
        return FormDM->MainConnection->select("select MC from BM_BM" + right + " order by BM", {}, "BM_BM");
    };
    const Dataset own = having(DeptRightCondition("BM", "where"));
    // The first query reads part of what the second reads, so equal counts mean that the right
    // leaves nobody out. With rights for two of three departments the counts are 2 and 3, and both
    // names are joined.
    if (own.count() == having({}).count())
        return {};
    QStringList names;
    for (int i = 0; i < own.count(); ++i)
        names << own.at(i).text("MC");
    return names.join("、");
}

Dataset LoadStorehouseList(const QString& department, bool all) {
    // A disabled storehouse stays in the list while a stock row of it has KCSL or JRSL other than
    // 0; negative figures count too.
    Dataset list = FormDM->MainConnection->select(
        "select BM, MC from BM_CK where BMBM = ? and (QY_FLAG = 'T' or "
        "exists (select 1 from KC_KCDTB K where K.CKBM = BM_CK.BM and K.BMBM = BM_CK.BMBM and "
        "(K.KCSL <> 0 or K.JRSL <> 0))) order by BM",
        {department}, "BM_CK");
    // Until somebody enters storehouses the department has this one, and then what lies there still.
    const QString usual = department + "01";
    // For department "02" the usual code is "0201". An empty list is reason enough to add it; the
    // stock is asked about only when other storehouses are listed and this one isn't among them.
    if (!department.isEmpty() && !std::as_const(list).find({{"BM", usual}}) &&
        (list.isEmpty() ||
         FormDM->MainConnection
             ->value("select 1 from KC_KCDTB where BMBM = ? and CKBM = ? and (KCSL <> 0 or JRSL <> 0) "
                     "limit 1",
                     {department, usual})
             .isValid())) {
        const Row row = list.append();
        row.set("BM", usual);
        row.set("MC", "默认仓库");
        list.acceptChanges();
    }
    if (all)
        addAllRow(list);
    return list;
}

Dataset LoadEmployeeList(const QString& department, const QString& posts, bool all) {
    QString sql = "select BM, MC from BM_YG where QY_FLAG = 'T'";
    QVariantList values;
    // "%" must not get into the pattern: beginningWith would escape it to "!%%" and look for codes
    // that start with a percent sign. A department "01" also finds employees of "0102".
    if (FormDM->LimitEmployeesByDept && !department.isEmpty() && department != "%") {
        sql += " and BMBM like ? escape '!'";
        values << beginningWith(department);
    }
    // Each post adds one test and one value, after the department's, so the values keep the order
    // of the question marks. The brackets hold the "or" tests together; without them a second post
    // would also bring in disabled employees.
    const QStringList wanted = posts.split(u',', Qt::SkipEmptyParts);
    if (FormDM->LimitEmployeesByPost && !wanted.isEmpty()) {
        QStringList tests;
        for (const QString& post : wanted) {
            tests << "GW like ? escape '!'";
            values << containing(post);
        }
        sql += " and (" + tests.join(" or ") + ")";
    }
    Dataset list = FormDM->MainConnection->select(sql + " order by BMBM, BM", values, "BM_YG");
    if (all)
        addAllRow(list);
    return list;
}

Dataset LoadCarrierList(bool all) {
    // The aliases give these rows the same BM and MC as the other lists. Sorting goes by ID and
    // not by its text, so 2 comes before 10.
    Dataset list = FormDM->MainConnection->select(
        "select ID, cast(ID as text) as BM, DWMC as MC from GSP_CYDW order by ID", {}, "GSP_CYDW");
    if (all)
        addAllRow(list);
    return list;
}

Dataset LoadSettlementMethods(const QList<int>& kinds) {
    QString sql = "select * from BM_JSFS where QY_FLAG = 'T'";
    QStringList numbers;
    for (int kind : kinds)
        numbers << QString::number(kind);
    // No kinds means no condition, as "in ()" would match nothing or be refused. The numbers can
    // be joined into the text since they come from int; 0 and 1 give "LX in (0,1)".
    if (!numbers.isEmpty())
        sql += " and LX in (" + numbers.join(",") + ")";
    return FormDM->MainConnection->select(sql + " order by BM", {}, "BM_JSFS");
}

Dataset LoadCodeList(const QString& table, bool all) {
    const TableInfo& info = knownTable(table, {"BM", "MC"});
    // CC is selected only where the table has it, and indentNames needs it.
    const bool isTree = info.column("CC");
    Dataset list = FormDM->MainConnection->select(
        QString("select BM, MC%1 from %2%3 order by BM")
            .arg(isTree ? ", CC" : "", info.name, info.column("QY_FLAG") ? " where QY_FLAG = 'T'" : ""),
        {}, info.name);
    if (isTree)
        indentNames(list);
    if (all)
        addAllRow(list);
    return list;
}

// Ask for at least one column, since the test for an unknown table sits inside the loop. The
// reference points into the catalogue, not to a copy.
const TableInfo& knownTable(const QString& table, const QStringList& columns) {
    const TableInfo* info = Catalogue::instance().table(table);
    for (const QString& column : columns)
        if (!info || !info->column(column))
            throw Failure(QString("数据表[%1]没有列[%2]！").arg(table, column));
    return *info;
}

// The table is checked even when the code is empty. A code that isn't found gives "" as well.
QString LookupName(const QString& table, const QString& code) {
    const TableInfo& info = knownTable(table, {"BM", "MC"});
    if (code.isEmpty())
        return {};
    return FormDM->MainConnection->value("select MC from " + info.name + " where BM = ?", {code}).toString();
}

// DWLX 1 is a supplier, any other number a customer. A partner with 1 is refused when isSupplier
// is false, and one with 2 when it is true. An empty code passes, since having no default partner
// is allowed.
QString partnerRefusal(const QString& code, bool isSupplier) {
    const QVariant kind = FormDM->MainConnection->value("select DWLX from BM_WLDW where BM = ?", {code});
    if (code.isEmpty() || (kind.isValid() && (kind.toInt() == 1) == isSupplier))
        return {};
    return QString("没有编码为[%1]的%2！").arg(code, isSupplier ? "供货商" : "客户");
}

// Selects the constant 1 and not the column, so that only the presence of a row counts.
bool RecordExists(const QString& table, const QString& column, const QVariant& value) {
    const TableInfo& info = knownTable(table, {column});
    return FormDM->MainConnection
        ->value(QString("select 1 from %1 where %2 = ? limit 1").arg(info.name, info.column(column)->name),
                {value})
        .isValid();
}
