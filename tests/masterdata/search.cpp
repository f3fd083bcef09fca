/*
 * Checks which drugs and business partners a search finds, in which order, and with what stock.
 * Two kinds of search are covered for each: the lookup by typed or scanned text (FindDrugs,
 * FindPartners) and the search boxes, where a field is chosen first (OpenDrugSearch,
 * OpenPartnerSearch). DrugsFound gives each of its tests the same five drugs, which differ in the
 * columns that decide a match. Results are compared as a list of codes, so a changed order fails
 * as well.
 */
#include "masterdata/lookup/search.h"

#include "masterdata/lookup/importeddrug.h"
#include "tests/support/run.h"

namespace {

// Joins the codes in the order of the rows; no rows give an empty text.
QString codes(const Dataset& rows) {
    QStringList found;
    for (int i = 0; i < rows.count(); ++i)
        found << rows.at(i).text("BM");
    return found.join(",");
}

struct DrugsFound : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base SetUp ends just that function, so this one has to stop by itself
        // before it uses run.
        if (IsSkipped())
            return;
        // Drug 1 is in category 02 and so comes after those of 01, drug 2 is marked by BJ, drug 4
        // has the CB_FLAG N, and drug 5 is switched off by its QY_FLAG.
        run->execute(
            "insert into BM_YP (BM, TM, MC, JP, PZWH, LB, CB_FLAG, ID, QY_FLAG, BJ) values "
            "('1', '6900012345678', '阿莫西林胶囊', 'AMXLJN', 'H20069001', '02', 'A', '8123456', 'T', ''), "
            "('2', '690002', '阿莫西林片', 'AMXLP', 'H20069002', '01', 'A', '', 'T', '*'), "
            "('3', '690003', '50%葡萄糖', '50%PTT', 'H20069003', '01', 'M', '', 'T', ''), "
            "('4', '690004', '挂号费', 'GHF', '', '01', 'N', '', 'T', ''), "
            "('5', '690005', '旧阿莫西林', 'JAMXL', '', '01', 'A', '', 'F', '')");
        run->execute("insert into YP_YPDM (YPTM, YPBM) values ('777', '3'), ('6900099', '4')");
        // In department 01, drug 1 has 5 and 7 available and 4 reserved in a row without a
        // storehouse. Drug 2 has stock in department 02 alone.
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL, KCSL) values "
                     "('01', '0101', '1', 'B1', 5, 6), ('01', '0102', '1', 'B1', 7, 7), "
                     "('01', '', '1', 'XDD', -4, 0), ('02', '0201', '2', 'B1', 9, 9)");
    }
};
INSTANTIATE_ON_BOTH(DrugsFound);

TEST_P(DrugsFound, ByWhatAUserTypesOrScans) {
    // A percent sign is taken as itself, so it finds just the drug with 50% in its name. The long
    // supervision code begins with the ID 8123456 of drug 1. A bar code with a 0 in front finds
    // the one without it, also among the further codes in YP_YPDM.
    const struct {
        const char* text;
        DrugSearch::By by;
        const char* found;
    } cases[] = {
        {"amxl", DrugSearch::Text, "2,1"},
        {"6900012345678", DrugSearch::Text, "1"},
        {"h20069003", DrugSearch::Text, "3"},
        {"%", DrugSearch::Text, "3"},
        {"777", DrugSearch::Text, ""},
        {"777", DrugSearch::BarCode, "3"},
        {"690002", DrugSearch::BarCode, "2"},
        {"2", DrugSearch::Code, "2"},
        {"5", DrugSearch::Code, ""},
        {"81234567000000000000", DrugSearch::SupervisionCode, "1"},
        {"06900012345678", DrugSearch::BarCode, "1"},
        {"06900099", DrugSearch::BarCode, "4"},
    };
    for (const auto& [text, by, found] : cases)
        EXPECT_EQ(codes(FindDrugs(text, {by})), found) << text << " " << by;
}

TEST_P(DrugsFound, WithTheStockOfADepartment) {
    const auto find = [](DrugSearch::Offer offer, const QString& storehouse = {}) {
        return FindDrugs("6900", {DrugSearch::Text, "01", storehouse, offer});
    };
    // The text now matches each drug, so whatever is missing below was left out by the offer or by
    // QY_FLAG.
    run->execute("update BM_YP set PZWH = '6900'");
    EXPECT_EQ(codes(find(DrugSearch::All)), "2,3,4,1");
    EXPECT_EQ(find(DrugSearch::All).at(3).number("SL"), 8) << "less what is reserved";
    EXPECT_EQ(codes(find(DrugSearch::InStock)), "1");
    // 5 + 7: the reserved row is not taken off here, while the offer of all drugs shows 5 + 7 - 4
    // = 8.
    EXPECT_EQ(find(DrugSearch::InStock).at(0).number("SL"), 12);
    EXPECT_EQ(find(DrugSearch::InStock, "0102").at(0).number("SL"), 7);
    EXPECT_EQ(codes(find(DrugSearch::InStock, "0103")), "");
    // Drug 4 is offered without stock because of its CB_FLAG N; for counting it is left out
    // instead.
    EXPECT_EQ(codes(find(DrugSearch::InStockOrUnmanaged)), "4,1");
    EXPECT_EQ(codes(find(DrugSearch::Counted)), "2,3,1");
    // Counting goes by KCSL, which is 6 in this storehouse, not by the 5 of KYSL.
    EXPECT_EQ(find(DrugSearch::Counted, "0101").at(2).number("SL"), 6);
    FormDM->AllowNegativeStock = true;
    EXPECT_EQ(codes(find(DrugSearch::InStock)), "2,3,4,1");
}

// The supplier's own code SP0012 matches no drug, which is a failure as long as the line has no
// bar code to go by.
TEST_P(DrugsFound, ByTheirBarCodesWhereASupplierHasCodesOfHisOwn) {
    Dataset lines = Dataset::ofTable("RKD_MX");
    const Row line = lines.append();
    line.set("YPBM", "SP0012");
    EXPECT_THROW(importedDrug(line), Failure);
    line.set("YPTM", "6900012345678");
    EXPECT_EQ(codes(importedDrug(line)), "1");
}

TEST_P(DrugsFound, AnExactMatchIsNeverCutOff) {
    run->execute("delete from BM_YP");
    // These 300 drugs contain 9999 in their initials and come before category 09. In a list cut
    // off at 200 the drug with the code 9999 would be lost if an exact code did not go first.
    for (int i = 1000; i < 1300; ++i)
        run->execute("insert into BM_YP (BM, JP, LB) values (?, 'X9999', '01')", {QString::number(i)});
    run->execute("insert into BM_YP (BM, JP, LB) values ('9999', 'Z', '09')");
    EXPECT_EQ(codes(FindDrugs("9999")), "9999");
    EXPECT_EQ(FindDrugs("x9999").count(), 200);
}

TEST_P(DrugsFound, TheOneWhoseInitialsWereTypedIsMarked) {
    run->execute("insert into BM_YP (BM, MC, JP, LB) values ('6', '连花清瘟胶囊', 'LHQWJN', '01'), "
                 "('7', '黄芪', 'HQ', '03'), ('8', '黄芪颗粒', 'HQKL', '04')");
    // The order stays that of the categories; what moves is the current row. HQ is exactly the
    // initials of 7. For "q" no initials fit that well, so the first row remains current.
    const Dataset found = FindDrugs("hq");
    EXPECT_EQ(codes(found), "6,7,8");
    EXPECT_EQ(found.current().text("BM"), "7");
    EXPECT_EQ(FindDrugs("hqk").current().text("BM"), "8");
    EXPECT_EQ(FindDrugs("q").current().text("BM"), "6");
}

// Unlike FindDrugs, the boxes also show drug 5, which is switched off, unless the third argument
// is true.
TEST_P(DrugsFound, BySearchBoxes) {
    EXPECT_EQ(codes(OpenDrugSearch("全部", "777")), "3") << "one of its further bar codes";
    EXPECT_EQ(codes(OpenDrugSearch("条码", "777")), "3");
    EXPECT_EQ(codes(OpenDrugSearch("名称", "777")), "");
    EXPECT_EQ(codes(OpenDrugSearch("全部", "胶囊")), "1");
    EXPECT_EQ(codes(OpenDrugSearch("名称", "amxl")), "");
    EXPECT_EQ(codes(OpenDrugSearch("简拼", "amxl")), "1,2,5");
    EXPECT_EQ(codes(OpenDrugSearch("简拼", "amxl", true)), "1,2");
    EXPECT_EQ(codes(OpenDrugSearch("全部", "")), "1,2,3,4,5");
    EXPECT_EQ(codes(OpenDrugSearch("全部", "3")), "3,1") << "the one of just this code first";

    Dataset loaded = OpenDrugSearch("全部", "");
    // The filter works on rows already loaded and has to agree with the search itself; an empty
    // text lets all five through.
    loaded.setFilter(DrugSearchFilter("全部", "amxl"));
    EXPECT_EQ(codes(loaded), "1,2,5");
    loaded.setFilter(DrugSearchFilter("条码", "amxl"));
    EXPECT_EQ(codes(loaded), "");
    loaded.setFilter(DrugSearchFilter("条码", ""));
    EXPECT_EQ(loaded.count(), 5);

    run->becomeEmployee("0007");
    EXPECT_EQ(codes(OpenDrugSearch("简拼", "amxl", true)), "1") << "marked ones are not for everybody";
    run->execute("update BM_YP set MC = '复方α-酮酸片' where BM = '1'");
    EXPECT_EQ(codes(OpenDrugSearch("名称", "α-酮")), "1");
}

struct PartnersFound : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(PartnersFound);

TEST_P(PartnersFound, ByCodeInitialsOrPhone) {
    run->execute("delete from BM_WLDW");
    // With the table empty, the first supplier is created on demand, and the second call finds it
    // again.
    EXPECT_EQ(codes(FirstSupplier()), "10001");
    EXPECT_EQ(codes(FirstSupplier()), "10001") << "made only once";
    run->execute("insert into BM_WLDW (BM, MC, JP, DWLX, SJ, DZ, SR, QY_FLAG) values "
                 "('30001', '王芳', 'WF', 3, '13800001111', '东街', '1980-03-04', 'T'), "
                 "('30002', '王飞', 'WF', 3, '', '西街', '', 'F'), ('WF', '外方', '', 2, '', '', '', 'T')");
    // The partner whose code is WF comes before those with these initials, and 30002 is switched
    // off.
    EXPECT_EQ(codes(FindPartners("wf")), "WF,30001");
    EXPECT_EQ(codes(FindPartners("wf", {.disabled = true})), "WF,30001,30002");
    EXPECT_EQ(codes(FindPartners("wf", {.exact = true})), "WF");
    EXPECT_EQ(codes(FindPartners("0001111")), "30001");

    // The last argument is the DWLX, so the partner WF of type 2 is missing.
    EXPECT_EQ(codes(OpenPartnerSearch("全部", "wf", 3)), "30001,30002");
    EXPECT_EQ(codes(OpenPartnerSearch("地址", "东", 3)), "30001");
    EXPECT_EQ(codes(OpenPartnerSearch("地址", "", 1)), "10001");

    const auto members = [&](const QString& field, const QString& text) {
        // The condition is built for the alias W and set into a larger query, in brackets so that
        // an "or" inside it cannot reach past them.
        const Condition found = PartnerSearchCondition(field, text, "W", PartnerSearchKind::Members);
        return codes(FormDM->MainConnection->select(
            "select W.BM from BM_WLDW W, BM_DWLB L where L.BM = '101' and (" + found.sql + ") order by W.BM",
            found.values));
    };
    EXPECT_EQ(members("生日", "03-04"), "30001");
    EXPECT_EQ(members("全部", "03-04"), "30001");
    // An empty text gives an empty condition, so a caller must not put it after an "and"
    // unchecked.
    EXPECT_EQ(PartnerSearchCondition("全部", "").sql, "");
    // No card is expected; the point is that the condition fits a query with these two tables.
    const Condition card = PartnerSearchCondition("卡号", "88", "B", PartnerSearchKind::Cards);
    EXPECT_EQ(
        FormDM->MainConnection
            ->select("select B.BM from HY_CARD C, BM_WLDW B where C.KHBM = B.BM and " + card.sql, card.values)
            .count(),
        0);
}

} // namespace
