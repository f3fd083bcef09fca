/*
 * Checks the rules by which departments, storehouses, shelves and employees are proposed or
 * listed, on both databases. Every test starts from the same small set of departments, storehouses
 * and drugs, and adds the rows its own case needs. The expectations build on each other within a
 * test, so the order of inserts and checks matters. Most lists are compared as one column in row
 * order, which makes sorting part of what is checked.
 */
#include "masterdata/lookup/places.h"

#include "masterdata/lookup/lists.h"
#include "masterdata/records/masterrecords.h"
#include "tests/support/run.h"

namespace {

QStringList column(const Dataset& rows, const QString& field) {
    QStringList values;
    for (int i = 0; i < rows.count(); ++i)
        values << rows.at(i).text(field);
    return values;
}

struct Places : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base SetUp only leaves that function, so without this check the statements
        // below would run for a skipped test.
        if (IsSkipped())
            return;
        // Departments and storehouses already present would change the counts and lists expected
        // below.
        run->execute("delete from BM_BM");
        run->execute("delete from BM_CK");
        // 01 has the section 0101 below it, 02 stands alone and 03 is switched off.
        run->execute("insert into BM_BM (BM, MC, FL, CC, LX, QY_FLAG) values "
                     "('01', '总店', '*', 0, '', 'T'), ('0101', '外科', '01', 1, '科室', 'T'), "
                     "('02', '分店', '*', 0, '', 'T'), ('03', '旧店', '*', 0, '', 'F')");
        // 01 has two open storehouses and a closed one, 02 has exactly one and 03 has none; the
        // proposals below depend on these numbers.
        run->execute("insert into BM_CK (BM, MC, BMBM, CCTJ, QY_FLAG) values "
                     "('0101', '常温库', '01', '常温', 'T'), ('0102', '冷库', '01', '冷藏', 'T'), "
                     "('0103', '旧库', '01', '阴凉', 'F'), ('0201', '店堂', '02', '常温', 'T')");
        run->execute("insert into BM_YP (BM, MC, CCTJ, HWBH) values ('1', '胰岛素', '冷藏', 'Y1'), "
                     "('2', '阿莫西林', '', 'Y2')");
    }
};
INSTANTIATE_ON_BOTH(Places);

// A section answers with the department above it, a top department with itself, and the wildcard
// passes through unchanged.
TEST_P(Places, SectionsUseTheirParentsStock) {
    EXPECT_EQ(OwningDeptCode("0101"), "01");
    EXPECT_EQ(OwningDeptCode("02"), "02");
    EXPECT_EQ(OwningDeptCode("%"), "%");
}

TEST_P(Places, ADepartmentShowsOfThoseBelowItWhatTheUserMaySee) {
    // A shop below 01, unlike 0101, which is a section. The difference shows once the user is
    // limited to 01: the section comes along, the shop doesn't.
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0102', '城西店', '01', '门店')");
    const auto seen = [&](const char* chosen) {
        const Condition where = ofOwnDepartments("BM", chosen);
        // An empty condition means no limit, and a bare "where" would be a syntax error.
        const QString which = where.sql.isEmpty() ? QString() : " where " + where.sql;
        return column(FormDM->MainConnection->select("select BM from BM_BM" + which + " order by BM",
                                                     where.values),
                      "BM")
            .join(" ");
    };
    EXPECT_EQ(seen("%"), "01 0101 0102 02 03");
    EXPECT_EQ(seen("01"), "01 0101 0102");
    run->becomeEmployee("0007", "", "", "'01'");
    for (const char* own : {"%", "01"})
        EXPECT_EQ(seen(own), "01 0101") << own;
    EXPECT_EQ(seen("0101"), "0101");
    // A choice beyond the user's departments must find nothing, and must not fall back to what the
    // user may see.
    for (const char* others : {"0102", "02"})
        EXPECT_EQ(seen(others), "") << others;
}

// A storehouse is proposed if exactly one open one fits. In 01 two fit, so none is named until the
// storage condition 冷藏 leaves 0102. For 阴凉 only the closed 0103 would match, which doesn't count.
// 03 has no storehouse at all and gets a default code made of its own code and 01.
TEST_P(Places, AStorehouseIsProposedOnlyWithoutAChoice) {
    EXPECT_EQ(DefaultWarehouse("02").name, "店堂");
    EXPECT_EQ(DefaultWarehouse("01").code, "") << "two are open";
    EXPECT_EQ(DefaultWarehouse("01", "冷藏").code, "0102");
    EXPECT_EQ(DefaultWarehouse("01", "阴凉").code, "");
    EXPECT_EQ(DefaultWarehouse("03").code, "0301");
}

// Adds the sources of a shelf from weakest to strongest: the drug's own Y1, the shelf passed in,
// the one kept for drug and storehouse, and last that of the batch in stock.
TEST_P(Places, TheShelfOfTheBatchGoesBeforeThatOfTheDrug) {
    EXPECT_EQ(DefaultShelf("01", "0102", "1", "B1"), "Y1");
    EXPECT_EQ(DefaultShelf("01", "0102", "1", "B1", "X"), "X");
    run->execute("insert into YP_HWBH (BMBM, CKBM, YPBM, HWBH) values ('01', '0102', '1', 'H1')");
    EXPECT_EQ(DefaultShelf("01", "0102", "1", "B1", "X"), "H1");
    // B2 has nothing available, so its shelf is passed over. The row with an empty batch must not
    // answer a call that names no batch.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL, HWBH) values "
                 "('01', '0102', '1', 'B1', 5, 'B-1'), ('01', '0102', '1', 'B2', 0, 'B-2'), "
                 "('01', '0102', '1', '', 5, 'none')");
    EXPECT_EQ(DefaultShelf("01", "0102", "1", "B1", "X"), "B-1");
    EXPECT_EQ(DefaultShelf("01", "0102", "1", "B2", "X"), "H1") << "nothing of it is left";
    EXPECT_EQ(DefaultShelf("01", "0102", "1"), "H1");
}

TEST_P(Places, LinesFollowTheDepartment) {
    Dataset lines = Dataset::ofTable("RKD_MX");
    for (const char* drug : {"1", "2", ""})
        lines.append().set("YPBM", drug);
    for (int i = 0; i < 3; ++i)
        lines.at(i).set("CKBM", "old");
    // No storehouse is given, so each line gets the one its drug suggests. Drug 1 needs 冷藏 and
    // gets 0102; drug 2 has no condition and two storehouses fit, so its old entry is cleared. The
    // line without a drug stays untouched.
    FillLineWarehouses(lines, "01", {});
    EXPECT_EQ(column(lines, "CKBM"), QStringList({"0102", "", "old"}));
    EXPECT_EQ(column(lines, "HWBH"), QStringList({"Y1", "", ""}));
    // A given storehouse applies to every line with a drug, and each shelf is looked up anew.
    FillLineWarehouses(lines, "02", {"0201", "店堂"});
    EXPECT_EQ(column(lines, "CKMC"), QStringList({"店堂", "店堂", ""}));
    EXPECT_EQ(column(lines, "HWBH"), QStringList({"Y1", "Y2", ""}));
}

TEST_P(Places, ListsOfDepartmentsAndStorehouses) {
    // Loading the list also sets the user's department if it is empty, here to 01. Sections are
    // indented by four blanks in MC, while MZ keeps the plain name.
    FormDM->UserDeptCode.clear();
    EXPECT_EQ(column(LoadDepartmentList(), "MC"), QStringList({"总店", "    外科", "分店"}));
    EXPECT_EQ(FormDM->UserDeptCode, "01");
    run->becomeEmployee("0007", "", "", "'0101','02'");
    // 0101 is allowed to this user but is a section, so only 02 remains beside the entry for all.
    const Dataset mine = LoadDepartmentList({.withSections = false, .all = true});
    EXPECT_EQ(column(mine, "BM"), QStringList({"%", "02"}));
    EXPECT_EQ(column(LoadDepartmentList({.ofUser = false}), "MZ"), QStringList({"总店", "外科", "分店"}));

    EXPECT_EQ(column(LoadStorehouseList("01", true), "BM"), QStringList({"%", "0101", "0102"}));
    // A department without storehouses still gets one default row. It is made up for the list and
    // must not count as a change.
    const Dataset none = LoadStorehouseList("03");
    EXPECT_EQ(column(none, "BM"), QStringList({"0301"}));
    EXPECT_FALSE(none.hasChanges());
    // A storehouse of its own replaces the made-up default. Once stock lies under 0301, that code
    // has to be listed again, or the stock could no longer be chosen.
    run->execute("insert into BM_CK (BM, MC, BMBM) values ('own', '新库', '03')");
    EXPECT_EQ(column(LoadStorehouseList("03"), "BM"), QStringList({"own"}));
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('03', '0301', 'A', '1', 5)");
    EXPECT_EQ(column(LoadStorehouseList("03"), "BM"), QStringList({"own", "0301"})) << "came before";
    StorehouseRecord usual;
    usual.create("03");
    // Giving the default code a real record also carries its name into the stock rows that already
    // use it.
    usual.head().set("BM", "0301");
    usual.head().set("MC", "店堂");
    usual.save();
    EXPECT_EQ(run->value("select CKMC from KC_KCDTB").toString(), "店堂");

    run->execute("insert into BM_BM (BM, MC, FL, CC, LX, QY_FLAG) values ('04', '新店', '*', 0, '', 'T')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('04', '0401', 'A', '1', 5)");
    // Stock already lies under 0401, so the new storehouse must be listed beside the default one
    // and not take its place.
    StorehouseRecord cold;
    cold.create("04");
    cold.head().set("MC", "冷藏库");
    cold.save();
    EXPECT_EQ(column(LoadStorehouseList("04"), "MC"), QStringList({"默认仓库", "冷藏库"}));
}

TEST_P(Places, EmployeesAreLimitedOnlyWhenTheOptionsSaySo) {
    run->execute("delete from BM_YG");
    run->execute("insert into BM_YG (BM, MC, BMBM, GW, QY_FLAG) values ('1', '甲', '02', '销售岗', 'T'), "
                 "('2', '乙', '01', '库管岗,收货岗', 'T'), ('3', '丙', '0101', '结算岗', 'T'), "
                 "('4', '丁', '01', '销售岗', 'F')");
    // Without the options, department and post exclude nobody; only the switched-off employee 4 is
    // missing.
    EXPECT_EQ(column(LoadEmployeeList("01", "库管岗"), "BM"), QStringList({"2", "3", "1"}));
    FormDM->LimitEmployeesByDept = true;
    // Limited to 01, employee 3 stays because 0101 is a section of it, and employee 1 of 02 drops
    // out.
    EXPECT_EQ(column(LoadEmployeeList("01", "库管岗", true), "BM"), QStringList({"%", "2", "3"}));
    EXPECT_EQ(column(LoadEmployeeList("%"), "BM"), QStringList({"2", "3", "1"}));
    FormDM->LimitEmployeesByPost = true;
    // One of the posts asked for is enough: employee 2 fits by 收货岗, employee 1 by 销售岗, and 3 by
    // neither.
    EXPECT_EQ(column(LoadEmployeeList("%", "销售岗,收货岗"), "BM"), QStringList({"2", "1"}));
}

TEST_P(Places, CodeTablesAnswerNames) {
    EXPECT_EQ(column(LoadSettlementMethods({0, 1, 9}), "BM"), QStringList({"01", "02", "09"}));
    EXPECT_EQ(column(LoadCodeList("BM_BM", true), "MC"), QStringList({"全部", "总店", "    外科", "分店"}));
    run->execute("insert into GSP_CYDW (DWMC) values ('快运')");
    // The table calls its name DWMC, yet the list has to offer it as MC and the ID as BM, like
    // other code lists.
    const Dataset carriers = LoadCarrierList(true);
    EXPECT_EQ(column(carriers, "MC"), QStringList({"全部", "快运"}));
    EXPECT_EQ(carriers.at(1).text("BM"), carriers.at(1).text("ID"));

    EXPECT_EQ(LookupName("BM_BM", "02"), "分店");
    EXPECT_EQ(LookupName("BM_BM", "99"), "");
    EXPECT_TRUE(RecordExists("BM_CK", "BMBM", "02"));
    EXPECT_FALSE(RecordExists("BM_CK", "BMBM", "03"));
    // Names of tables and fields can't be bound as values in SQL, so anything but a plain name
    // must end in a Failure.
    EXPECT_THROW(LookupName("BM_BM; drop table BM_BM", "02"), Failure);
    EXPECT_THROW(RecordExists("BM_CK", "1 = 1 or BM", "02"), Failure);
}

} // namespace
