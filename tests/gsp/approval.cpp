/*
 * Takes approvals of suppliers, buyers and drugs, and the quality file of a drug, through opening,
 * filling in, signing, approving, withdrawing and removing, on both databases. An approval joins
 * two records: its own head and the subject, which is the drug or partner in the master data. The
 * tests open it on a code, change it in memory, and then read the tables to see what save() or
 * approve() wrote. Where a finished approval is needed, a helper answers one refusal after another
 * until approve() goes through. Several tests hold two objects on one record, or change the table
 * behind an open one, to show that stale copies are refused.
 */
#include "gsp/approvals/approval.h"

#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/pictures.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

namespace {

struct Approvals : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base class leaves only its own SetUp(), so without this question the
        // inserts below would still run.
        if (IsSkipped())
            return;
        run->execute("insert into BM_WLDW (BM, MC, DWLX, LB) values ('G1', '华康医药', 1, '101'), "
                     "('H1', '王芳', 3, '301')");
        run->execute("insert into BM_YP (BM, MC, JLDW, LB) values ('Y1', '阿莫西林胶囊', '盒', '01')");
        run->execute("insert into YP_FB (YPBM, YT) values ('Y1', '消炎')");
    }

    // Mends what is refused until nothing is; answers the refusals.
    static QStringList approveAtLast(Approval& approval) {
        // Collected in the order in which approve() raises them, so the list also tells the order
        // of its checks.
        QStringList refusals;
        // The one way out is an approve() that does not throw. A refusal that the branches below
        // cannot cure would come back for ever and hang the test.
        for (;;) {
            try {
                approval.approve();
                return refusals;
            } catch (const CheckFailure& failure) {
                refusals << failure.text();
                // The name of a signature field ends in its step: QZ3 gives 3. Where the last
                // character is no digit toInt() gives 0, which does not matter, as only the
                // signature branch uses the step.
                const int step = failure.field.right(1).toInt();
                // The particular cases come before the general one. CCTJ gets a real storage
                // condition because the drug refuses arbitrary text there, and fields beginning
                // with XQ are dates, so they get one far ahead. A field the subject has is set
                // there, otherwise in the head.
                if (failure.text().contains("签字"))
                    approval.sign(step, "签字人");
                else if (failure.field == "CCTJ")
                    approval.subject.current().set("CCTJ", "常温");
                else if (approval.subject.has(failure.field))
                    approval.subject.current().set(failure.field, "甲");
                else
                    approval.head().set(failure.field, failure.field.startsWith("XQ") ? "2099-12-31" : "甲");
            }
        }
    }
};
INSTANTIATE_ON_BOTH(Approvals);

// The expected list is ordered: approve() stops at its first refusal, so moving a check in the
// approval changes this list even if nothing is added or dropped.
TEST_P(Approvals, ASupplierNeedsEverythingInItsOrder) {
    Approval approval(supplierApproval);
    approval.open("G1");
    // Emptied so that the opinion of the second step turns up among the refusals, just before the
    // signature of that step.
    approval.head().set("YJ2", "");
    EXPECT_EQ(approveAtLast(approval),
              QStringList({"请先填写[地址]！", "请先填写[经营范围]！", "请先填写[药品经营许可证效期]！",
                           "请先填写[GSP/GMP认证证书效期]！", "请先填写[工商营业执照效期]！",
                           "请先填写[税务登记证效期]！", "请先填写[组织机构代码证效期]！",
                           "请先填写[质量保证协议书效期]！", "请先填写[法人授权委托书效期]！",
                           "请先填写[依法经营情况]！", "请先填写[质量认证情况]！", "请先填写[拟供产品]！",
                           "[采购员]还没有签字！", "请先填写[质管员意见]！", "[质管员]还没有签字！",
                           "[负责人]还没有签字！"}));
    // The address was filled in on the subject in memory; approve() has stored it with the
    // partner, without a call of save().
    EXPECT_EQ(run->value("select DZ from BM_WLDW where BM = 'G1'").toString(), "甲");
}

// CheckSupplierGsp() answers an empty text when purchasing may go on. It does so without an
// approval on record; once one is stored, it has to be approved and its dates must not have
// passed.
TEST_P(Approvals, PurchasingObeysThem) {
    Approval approval(supplierApproval);
    approval.open("G1");
    EXPECT_EQ(CheckSupplierGsp("G1"), "") << "nothing is stored yet";
    approval.save();
    EXPECT_EQ(CheckSupplierGsp("G1"), "该单位在首营企业审批表中还没有审核通过！");
    approveAtLast(approval);
    EXPECT_TRUE(approval.isApproved());
    EXPECT_EQ(CheckSupplierGsp("G1"), "");

    approval.withdraw();
    EXPECT_EQ(approval.head().text("QZ3"), "签字人") << "who has signed needn't sign again";
    // approve() asks that the date is filled in, not that it lies ahead, so 2020-01-01 passes
    // without a refusal. The purchasing check is what finds it expired.
    approval.head().set("XQ3", "2020-01-01");
    EXPECT_EQ(approveAtLast(approval), QStringList());
    EXPECT_EQ(CheckSupplierGsp("G1"), "该单位的[工商营业执照]已经过期！");

    approval.withdraw();
    approval.remove();
    EXPECT_FALSE(approval.isOpen());
    EXPECT_EQ(CheckSupplierGsp("G1"), "");
}

// ZD2 of the approval and YT of the drug hold the same text twice, and YT may be changed
// elsewhere. Saving an approval whose ZD2 was not touched must therefore leave YT alone.
TEST_P(Approvals, BringNoOldTextBackToTheDrug) {
    const auto ofDrug = [&] { return run->value("select YT from YP_FB where YPBM = 'Y1'").toString(); };
    Approval approval(drugApproval);
    approval.open("Y1");
    approval.head().set("ZD2", "镇痛");
    approval.save();
    EXPECT_EQ(ofDrug(), "镇痛");
    run->execute("update YP_FB set YT = '镇痛；孕妇禁用'");
    approval.open("Y1");
    approval.save();
    EXPECT_EQ(ofDrug(), "镇痛；孕妇禁用");
    // With no row in YP_FB there is no newer text to protect, so save() creates the row again from
    // the approval's own ZD2, which is still 镇痛.
    run->execute("delete from YP_FB");
    approval.save();
    EXPECT_EQ(ofDrug(), "镇痛");
}

// An approval may be unfinished, a drug or partner never.
TEST_P(Approvals, StoreNoDrugOrPartnerThatItsOwnWindowRefuses) {
    const std::tuple<const ApprovalKind*, const char*, const char*, QVariant> cases[] = {
        {&drugApproval, "Y1", "LSJ", -3},      {&drugApproval, "Y1", "MC", ""},
        {&drugApproval, "Y1", "CCTJ", "冰箱"}, {&qualityFile, "Y1", "YXQX", -5},
        {&supplierApproval, "G1", "MC", "  "}, {&buyerApproval, "G1", "LB", ""},
    };
    for (const auto& [kind, code, field, value] : cases) {
        Approval approval(*kind);
        approval.open(code);
        // The head is filled in first so that the failure comes from the one bad value in the
        // subject; a quality file, for one, is not saved with gaps in its head.
        for (const ApprovalKind::Field& needed : kind->needed)
            approval.head().set(needed.name, "甲");
        approval.subject.current().set(field, value);
        EXPECT_THROW(approval.save(), Failure) << field;
    }
    // Approval and drug are stored together or not at all: the refused drug cases have left no
    // approval behind.
    EXPECT_EQ(run->value("select count(*) from GSP_FirstMedicine").toInt(), 0);
}

// The third argument of becomeEmployee() holds the document rights, in quotes. SYQYSPB2 is enough
// to begin an approval for H1, but not to change the partner itself, so the new name must not
// reach BM_WLDW.
TEST_P(Approvals, AreBegunAndChangeMembersOnlyWithTheRight) {
    run->becomeEmployee("0007", {}, "'SYQYSPB2'", {}, {});
    Approval approval(supplierApproval);
    approval.open("H1");
    EXPECT_FALSE(approval.mayChangeSubject());
    approval.subject.current().set("MC", "李四");
    EXPECT_THROW(approval.save(), Failure);
    run->becomeEmployee("0008");
    // A refused open() also lets go of what the object held: H1 was open until here, and
    // afterwards nothing is.
    EXPECT_THROW(approval.open("G1"), Failure);
    EXPECT_FALSE(approval.isOpen());
    EXPECT_EQ(run->value("select MC from BM_WLDW where BM = 'H1'").toString(), "王芳");
}

// With SYQYSPB1 alone the user can sign an approval that someone else has stored. Changes to the
// partner and to the head are tried one after the other, and both are refused.
TEST_P(Approvals, WhoMayNotAddThemOnlySigns) {
    Approval approval(supplierApproval);
    approval.open("G1");
    approval.save();
    run->becomeEmployee("0007", {}, "'SYQYSPB1'", {}, {});
    approval.open("G1");
    approval.sign(1, "王五");
    approval.save();
    EXPECT_EQ(run->value("select QZ1 from GSP_FirstEnterprise").toString(), "王五");

    EXPECT_FALSE(approval.mayChange());
    approval.subject.current().set("YHZH", "6222");
    EXPECT_THROW(approval.save(), Failure);
    // Opening again throws away the refused YHZH, so the next failure is due to XQ1 alone.
    approval.open("G1");
    approval.head().set("XQ1", "2099-12-31");
    EXPECT_THROW(approval.save(), Failure);
    EXPECT_EQ(run->value("select YHZH from BM_WLDW where BM = 'G1'").toString(), "");
}

TEST_P(Approvals, SignaturesComeInTheirOrder) {
    Approval approval(buyerApproval);
    approval.open("G1");
    EXPECT_EQ(refusalOf([&] { approval.checkSigning(2); }), "[销售员]还没有签字！");
    approval.sign(1, "王五");
    EXPECT_FALSE(approval.canSign(1)) << "nobody takes another's signature back";
    // Signed in the current user's own name, so canSign(2) stays true, while step 1 bears another
    // name and is closed to him.
    approval.sign(2, FormDM->UserName);
    EXPECT_TRUE(approval.canSign(2));
    approval.head().set("YJ3", "");
    EXPECT_EQ(refusalOf([&] { approval.checkSigning(3); }), "请先填写[负责人]意见！");

    approval.save();
    Approval open(buyerApproval);
    open.open("G1");
    // The approval is loaded while QZ2 is empty and the signature is written afterwards.
    // checkSigning() can know of it only by looking at the table again, not at its own copy.
    run->execute("update GSP_Customer set QZ2 = ''");
    open.open("G1");
    run->execute("update GSP_Customer set QZ2 = '王五'");
    EXPECT_EQ(refusalOf([&] { open.checkSigning(3); }), "[质管员]已在别处签字，请重新打开后再签字！");
}

TEST_P(Approvals, NobodyOverwritesAnothersDecision) {
    Approval mine(supplierApproval), another(supplierApproval);
    // Both are opened before a row exists, so the first save creates it. The second must not
    // create another, and its message differs from the one for a row that was changed.
    mine.open("G1");
    another.open("G1");
    another.save();
    const QString changed = "该记录已被其他用户修改、审核或删除，请重新打开！";
    EXPECT_EQ(refusalOf([&] { mine.save(); }), "该表已被其他用户建立，请重新打开！");

    mine.open("G1");
    approveAtLast(another);
    mine.head().set("ZD1", "310000");
    EXPECT_EQ(refusalOf([&] { mine.save(); }), changed);
    EXPECT_EQ(refusalOf([&] { mine.remove(); }), changed);
    // Now the copy is approved but the row gets withdrawn by the other. The refused withdraw()
    // must leave the copy in memory as it was.
    mine.open("G1");
    another.withdraw();
    EXPECT_EQ(refusalOf([&] { mine.withdraw(); }), changed);
    EXPECT_TRUE(mine.isApproved()) << "as it was before the failure";
}

TEST_P(Approvals, ADrugsIndicationsAreThoseOfTheDrug) {
    Approval approval(drugApproval);
    approval.open("Y1");
    EXPECT_EQ(approval.head().text("ZD2"), "消炎");
    EXPECT_EQ(approval.head().text("ZD3"), run->value("select MC from BM_YPLB where BM = '01'").toString());
    approval.head().set("ZD2", "感染");
    approval.save();
    EXPECT_EQ(run->value("select YT from YP_FB where YPBM = 'Y1'").toString(), "感染");
    // An empty text is not carried over to the drug: YT keeps 感染.
    approval.head().set("ZD2", "");
    approval.save();
    EXPECT_EQ(run->value("select YT from YP_FB where YPBM = 'Y1'").toString(), "感染");
    EXPECT_EQ(approveAtLast(approval).first(), "请先填写[规格    ]！");
}

TEST_P(Approvals, PicturesWaitForTheRecord) {
    const QByteArray jpeg = jpegOf(QImage(8, 8, QImage::Format_RGB32));
    Approval approval(supplierApproval);
    approval.open("G1");
    // There is no row yet to hold a picture, so it is kept in memory until save(). The key is the
    // end of the column name: 31 is stored in PIC31.
    approval.pictures.set("31", jpeg);
    approval.pictures.set("0A", jpeg);
    EXPECT_TRUE(approval.pictures.has("31"));
    approval.save();

    approval.open("G1");
    EXPECT_EQ(approval.pictures.picture("31"), jpeg);
    // The removal shows in has() at once but reaches the table with save(); opening again before
    // that brings the picture back.
    approval.pictures.remove("31");
    EXPECT_FALSE(approval.pictures.has("31"));
    EXPECT_TRUE(approval.hasChanges());
    approval.open("G1");
    EXPECT_TRUE(approval.pictures.has("31")) << "the change was never saved";
    approval.pictures.remove("31");
    approval.save();
    EXPECT_TRUE(run->value("select PIC31 from GSP_FirstEnterprise").isNull());
    EXPECT_TRUE(approval.pictures.has("0A"));
}

} // namespace
