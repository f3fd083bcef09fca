/*
 * Tests commands given in windows whose data another connection has changed since they were
 * opened. Each entry of oldWindows is opened, overtaken by its meanwhile statement and then
 * pressed; the test compares both the refusal and what the database holds afterwards. The helpers
 * do their reading at once and return the last step as an Action that keeps the old state alive.
 * The entries share one database and run in order, so some build on what earlier ones left. A last
 * test takes away a user's own right while he is logged in.
 */
#include "core/ui/messages.h"
#include "gsp/approvals/approval.h"
#include "gsp/changes/requests.h"
#include "gsp/registers/registers.h"
#include "gsp/registers/salespeople.h"
#include "members/prices/pricelist.h"
#include "reports/stock/corrections.h"
#include "shell/heldrights.h"
#include "stock/prices/pricedocument.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

using Action = std::function<void()>;

// Somebody decides in a window that he opened before another workstation changed what it shows.
struct OldWindow {
    const char* name;
    std::function<Action()> open; // answers what he presses at last
    // Empty where nothing has to happen in between, as when an earlier entry has already made the
    // change.
    const char* meanwhile;        // what the other workstation does
    bool isRefused;
    // Asked after a refusal too: the other workstation's change must then still stand.
    const char* query; // what must be true afterwards
    const char* answer;
};

// Reads the rows now and keeps them in the closure, so the press gets the row as it was at
// opening. The condition must match at least one row, since the first is taken unasked.
Action onRow(const QString& table, const QString& where, const std::function<void(const RowView&)>& press) {
    const Dataset rows =
        FormDM->MainConnection->select("select * from " + table + " where " + where, {}, table);
    return [rows, press] { press(rows.at(0)); };
}

// The rights are loaded here and saved in the closure. A shared pointer holds them because
// std::function needs something it can copy.
Action grant(const QString& right) {
    auto rights = std::make_shared<HeldRights>("BM_YG", "0001");
    return [rights, right] {
        QStringList texts = rights->texts();
        // The comma presumes that the fourth text isn't empty: 'POS_DeleteYP' becomes
        // 'POS_DeleteYP','SEE_CB', as the first entry expects in QX_QT.
        texts[3] += ",'" + right + "'";
        rights->save(texts);
    };
}

// Relies on SetUp, which has filled in and signed the approval of 10002, so that only the
// approving itself is left.
Action approve() {
    auto approval = std::make_shared<Approval>(supplierApproval);
    approval->open("10002");
    return [approval] { approval->approve(); };
}

// Changes one price of the drug A1 by a document; the answer audits it.
Action adjust(const QString& price, const QString& value, Posting posting = Posting::Audit) {
    auto document = std::make_shared<PriceDocument>(adjustmentKind);
    auto asker = std::make_shared<ScriptedAsker>();
    document->startNew();
    document->enter("LX", "0", *asker);
    document->enterScan("6901", *asker);
    // Needs the scan before it, which brings the line that at(0) takes.
    document->enterRead(document->lines.at(0), price, value, *asker);
    // To take an audit back there must be one, so here the document is audited already at opening.
    // The price is then 8, the other workstation makes it 10, and the refused press must leave 10.
    if (posting == Posting::Unaudit)
        document->post(Posting::Audit, *asker);
    return [=] { document->post(posting, *asker); };
}

// With an empty department the entries look for the price in BM_YP, otherwise in YP_Price. The
// press always enters 7, so a 7 in the answer means that it was stored.
Action priceList(const QString& department, const QString& price) {
    auto drugs = std::make_shared<Dataset>(listedDrugs({"BM = 'A1'", {}}, department));
    return [=] {
        drugs->at(0).set(price, 7);
        savePrices(*drugs, department);
    };
}

Action correctStock() {
    // The four values are those of the stock row that SetUp inserts: BMBM, CKBM, YPBM and SCPH.
    auto correction = std::make_shared<StockCorrection>(QVariantList{"01", "0101", "A1", "B1"});
    return [correction] {
        correction->stock.current().set("HWBH", "A-1");
        correction->save();
    };
}

// Keep the order. The two refused approvals leave SHR empty for the third, which succeeds; the
// signature set before the first deletion is what the second one meets; and the price 14 inserted
// for department 01 is still there when its P1 is changed to 7.
const OldWindow oldWindows[] = {
    {"another kind of right", [] { return grant("SEE_CB"); }, "update BM_YG set QX_DJ = '' where BM = '0001'",
     false, "select QX_DJ || QX_QT from BM_YG where BM = '0001'", "'POS_DeleteYP','SEE_CB'"},
    {"a right that was taken away", [] { return grant("SEE_GHS"); },
     "update BM_YG set QX_QT = '' where BM = '0001'", true, "select QX_QT from BM_YG where BM = '0001'", ""},
    {"a licence changed before the approval", approve,
     "update GSP_FirstEnterprise set XQ1 = '2035-01-01' where DWBM = '10002'", true,
     "select SHR from GSP_FirstEnterprise", ""},
    {"a scope changed before the approval", approve, "update BM_WLDW set JYFW = '化学药' where BM = '10002'",
     true, "select SHR from GSP_FirstEnterprise", ""},
    {"a balance moved before the approval", approve, "update BM_WLDW set YINFYE = 5 where BM = '10002'",
     false, "select SHR from GSP_FirstEnterprise", "管理员"},
    {"a salesperson who may sell more now",
     [] { return onRow("GSP_RYZZ", "XM = '甲'", [](const RowView& row) { approveSalesperson(row, true); }); },
     "update GSP_RYZZ set SQSPFW = '全部'", true, "select SHR from GSP_RYZZ", ""},
    {"a record signed before it is deleted",
     [] {
         // The row was read unsigned, so the refusal must come from the signature that was stored
         // meanwhile.
         return onRow("GSP_BHGYPBSSPB", "1 = 1",
                      [](const RowView& row) { QualityRecord::remove(*lossApprovals.record, row); });
     },
     "update GSP_BHGYPBSSPB set FZR = '负责人'", true, "select FZR from GSP_BHGYPBSSPB", "负责人"},
    {"a signed record",
     [] {
         // Here the signature is in the row from the start, left by the entry above, and the
         // deletion is refused just the same.
         return onRow("GSP_BHGYPBSSPB", "1 = 1",
                      [](const RowView& row) { QualityRecord::remove(*lossApprovals.record, row); });
     },
     "", true, "select FZR from GSP_BHGYPBSSPB", "负责人"},
    {"a request that asks for something else now",
     [] { return onRow("GSP_SJXGJL", "1 = 1", agreeToRequest); }, "update GSP_SJXGJL set XNR = '20粒'", true,
     "select GG from BM_YP where BM = 'A1'", ""},
    {"another price of the drug", [] { return adjust("HYJ", "9"); },
     "update BM_YP set LSJ = 9.9 where BM = 'A1'", false,
     "select cast(LSJ * 10 as int) || ' ' || cast(HYJ as int) from BM_YP where BM = 'A1'", "99 9"},
    {"the same price of the drug", [] { return adjust("LSJ", "8"); },
     "update BM_YP set LSJ = 11 where BM = 'A1'", true, "select cast(LSJ as int) from BM_YP where BM = 'A1'",
     "11"},
    {"a price changed after the adjustment that is taken back",
     [] { return adjust("LSJ", "8", Posting::Unaudit); }, "update BM_YP set LSJ = 10 where BM = 'A1'", true,
     "select cast(LSJ as int) from BM_YP where BM = 'A1'", "10"},
    {"a price of the list", [] { return priceList({}, "LSJ"); }, "update BM_YP set LSJ = 13 where BM = 'A1'",
     true, "select cast(LSJ as int) from BM_YP where BM = 'A1'", "13"},
    {"the department's price of the list", [] { return priceList("01", "LSJ"); },
     "insert into YP_Price (BMBM, YPBM, LSJ) values ('01', 'A1', 14)", true,
     "select cast(LSJ as int) from YP_Price", "14"},
    {"another of the department's prices", [] { return priceList("01", "P1"); }, "", false,
     "select cast(LSJ as int) || ' ' || cast(P1 as int) || ' ' || coalesce(cast(HYJ as int), 0) from "
     "YP_Price",
     "14 7 0"},
    {"goods moved before a correction", correctStock, "update KC_KCDTB set KCSL = 3", true,
     "select HWBH from KC_KCDTB", ""},
};

struct OldWindows : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base's SetUp only returns from there; without this the statements below
        // would still run.
        if (IsSkipped())
            return;
        // Answers each question with Yes, so that no box waits for somebody. The hook outlives the
        // test unless TearDown clears it.
        messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
        // The tripled quotes store the quotes too: QX_DJ holds 'RKD1' with them, the form that
        // grant extends.
        run->execute("insert into BM_YG (BM, MC, QX_DJ, QX_QT) values ('0001', '甲', '''RKD1''', "
                     "'''POS_DeleteYP''')");
        run->execute("insert into GSP_RYZZ (XM, DWBM) values ('甲', '10002')");
        run->execute("insert into GSP_BHGYPBSSPB (BMBM, BSZS) values ('01', 1)");
        run->execute("insert into GSP_SJXGJL (LX, BM, XM, XNR) values ('药品资料', 'A1', '规格', '10粒')");
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'A1', 'B1', 5)");
        // Prepares an approval that is complete and signed but not yet approved, the state in
        // which approve opens it.
        Approval approval(supplierApproval);
        approval.open("10002");
        for (const ApprovalKind::Field& field : supplierApproval.neededOfSubject)
            approval.subject.current().set(field.name, "甲");
        approval.subject.current().set("LB", "101");
        // Fields whose names start with XQ take a date, here one far ahead; the others take any
        // text.
        for (const ApprovalKind::Field& field : supplierApproval.needed)
            approval.head().set(field.name, field.name.startsWith("XQ") ? "2099-12-31" : "甲");
        // Steps count from 1, as the fields YJ1, YJ2 and so on do. The opinion is entered before
        // its step is signed.
        for (int step = 1; step <= supplierApproval.steps.size(); ++step) {
            approval.head().set(QString("YJ%1").arg(step), "同意");
            approval.sign(step, "甲");
        }
        approval.save();
    }
    void TearDown() override {
        messageBoxHook = nullptr;
        DocumentTest::TearDown();
    }
};
INSTANTIATE_ON_BOTH(OldWindows);

TEST_P(OldWindows, ChangeNothingThatTheyDontShow) {
    // A connection of its own plays the other workstation, so its changes pass by the objects that
    // the windows hold.
    const auto other = run->set.connect();
    for (const OldWindow& old : oldWindows) {
        SCOPED_TRACE(old.name);
        const Action press = old.open();
        if (*old.meanwhile)
            other->execute(old.meanwhile);
        const QString refusal = refusalOf(press);
        // Any refusal text counts as refused; the text is printed if the expectation fails.
        EXPECT_EQ(!refusal.isEmpty(), old.isRefused) << refusal.toStdString();
        EXPECT_EQ(other->value(old.query).toString(), old.answer);
    }
}

// He logs in with the right to set rights, then loses it in the database. Both commands must go by
// what is stored now, even though the first would give him the right back.
TEST_P(OldWindows, GiveNoRightsWhenTheirUserMayNoLonger) {
    run->becomeEmployee("0002", "'SetupQX'");
    run->set.connect()->execute("update BM_YG set QX_CD = ? where BM = '0002'", {"'-'"});
    HeldRights own("BM_YG", "0002");
    EXPECT_TRUE(refusalOf([&] { own.save({"'SetupQX'", "", "", ""}); }).contains("[权限设置]"));
    EXPECT_TRUE(refusalOf([] { addPermissionGroup("所有权限"); }).contains("[权限设置]"));
}

} // namespace
