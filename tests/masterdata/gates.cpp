/*
 * Tests the checks that stand before dealing with a supplier, a customer or a drug. Each returns
 * the text of its refusal, or an empty text to let the user go on. A missing approval counts just
 * when GspCheck and the caller both demand one, whereas an approval still open or a licence past
 * its date refuses regardless. Dates are judged by the business date, which the fixture fixes at
 * 2026-03-10.
 */
#include "masterdata/lookup/gates.h"

#include "tests/support/run.h"

namespace {

struct Gates : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base SetUp ends that function but not this one, so it has to be asked for
        // before FormDM is used.
        if (!IsSkipped())
            FormDM->BusinessDate = QDate(2026, 3, 10);
    }
};
INSTANTIATE_ON_BOTH(Gates);

TEST_P(Gates, AMissingApprovalRefusesOnlyWhenItIsDemanded) {
    for (bool demanded : {false, true}) {
        FormDM->GspCheck = demanded;
        EXPECT_EQ(CheckSupplierGsp("S1"), demanded ? "该单位还没有进行首营企业审批！" : "");
        EXPECT_EQ(CheckCustomerGsp("K1", 2), demanded ? "该单位还没有进行购货方资质审批！" : "");
        EXPECT_EQ(CheckDrugGsp("A", true), demanded ? "该药品还没有进行首营品种审批！" : "");
        // These three calls don't demand an approval: false for the supplier and the drug, kind 3
        // for the customer. They pass even while GspCheck is on.
        EXPECT_EQ(CheckSupplierGsp("S1", false), "");
        EXPECT_EQ(CheckCustomerGsp("K1", 3), "");
        EXPECT_EQ(CheckDrugGsp("A", false), "");
    }
}

TEST_P(Gates, AnOpenApprovalOrAnExpiredLicenceAlwaysRefuses) {
    // A row without a name in SHR is an approval still open; with a name it is granted.
    run->execute("insert into GSP_FirstMedicine (YPBM, SHR) values ('A', ''), ('B', '王')");
    EXPECT_EQ(CheckDrugGsp("A", false), "该药品在首营品种审批表中还没有审核通过！");
    EXPECT_EQ(CheckDrugGsp("B", true), "");

    // Against 2026-03-10, a licence that ends the same day still holds, and neither an empty text
    // nor 长期 expires. 2026-3-9 is read as a date without its zeros and is one day over. When both
    // have expired, the food licence is named.
    const struct {
        const char *reviewer, *food, *business, *refusal;
    } cases[] = {
        {"", "", "", "该单位在首营企业审批表中还没有审核通过！"},
        {"王", "", "", ""},
        {"王", "2026-03-10", "长期", ""},
        {"王", "2026-12-31", "2026-3-9", "该单位的[工商营业执照]已经过期！"},
        {"王", "2025-01-01", "2025-01-01", "该单位的[食品流通许可证]已经过期！"},
    };
    for (const auto& [reviewer, food, business, refusal] : cases) {
        // Leaves one approval for S1 at a time, so an earlier case can't decide a later one.
        run->execute("delete from GSP_FirstEnterprise");
        run->execute("insert into GSP_FirstEnterprise (DWBM, SHR, XQ0, XQ3) values ('S1', ?, ?, ?)",
                     {reviewer, food, business});
        EXPECT_EQ(CheckSupplierGsp("S1"), refusal);
    }
    run->execute("insert into GSP_Customer (DWBM, SHR) values ('K1', '')");
    EXPECT_EQ(CheckCustomerGsp("K1", 3), "该单位在购货方资质审批表中还没有审核通过！");
}

} // namespace
