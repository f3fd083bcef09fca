/*
 * Tests how a requested change of master data is stored, decided and carried out, and how a
 * quality file is saved with its drug. A request names a kind of record, a code, an item and the
 * new content; agreeing turns that content into the form its column holds and writes it. What
 * cannot be written has to fail without leaving a decision on the request. The quality file is
 * held to the same rule: drug, file and findings are stored together or not at all.
 */
#include "core/ui/datebox.h"
#include "gsp/approvals/approval.h"
#include "gsp/changes/requests.h"
#include "gsp/changes/requestwindows.h"
#include "gsp/frames/qualityrecord.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

#include <QAction>
#include <QTest>

namespace {

struct Changing : RunOnBothDatabases {
    // Drug and partner both get the code 1, because request() asks for that code whatever the
    // kind. The agreed values are then read from these rows.
    void addMasterData() {
        run->execute("insert into BM_YP (BM, MC, TYMC, GG, JXMC, PZWH, CCTJ, SCCJ, JLDW) values ('1', '甲', "
                     "'甲', '1g', '片剂', 'H1', '常温', '厂', '盒')");
        run->execute("insert into BM_WLDW (BM, MC, DWLX, LB) values ('1', '华康医药', 1, '101')");
        run->execute("insert into GSP_FirstEnterprise (DWBM) values ('1')");
    }
    static QString stored(const QString& sql) { return FormDM->MainConnection->value(sql).toString(); }
    // Creates and saves a request, so the checks of save() run here and it may throw before there
    // is anything to agree to. The old content is a mere placeholder text.
    static QualityRecord request(const QString& kind, const QString& item, const QString& content) {
        QualityRecord record(*changeRequests.record);
        record.create();
        for (const auto& [field, value] : QList<std::pair<QString, QString>>{
                 {"BMBM", "01"}, {"LX", kind}, {"BM", "1"}, {"XM", item}, {"YNR", "旧"}, {"XNR", content}})
            record.head().set(field, value);
        record.save();
        return record;
    }
};
INSTANTIATE_ON_BOTH(Changing);

TEST_P(Changing, AnAgreedRequestWritesItsContentAsTheColumnHoldsIt) {
    addMasterData();
    run->execute("insert into GSP_FirstMedicine (YPBM, ZD2) values ('1', '旧')");
    // Kind, item, new content, query and expected result. Labels become codes (医疗机构 is stored as
    // 4), digits become a date, a supplier's name fills code and name (1华康医药), and the quote in
    // 2g' must survive the SQL.
    const std::array<const char*, 5> cases[] = {
        {"药品资料", "规格", "2g'", "select GG from BM_YP", "2g'"},
        {"药品资料", "有效期限(天)", "730", "select YXQX from BM_YP", "730"},
        {"首营企业", "企业类型", "医疗机构", "select QYLX from GSP_FirstEnterprise", "4"},
        {"首营企业", "工商营业执照|有效期限", "20301231", "select XQ3 from GSP_FirstEnterprise",
         "2030-12-31"},
        {"药品资料", "供货企业", "华康医药", "select GHSBM || GHSMC from BM_YP", "1华康医药"},
        {"首营品种", "适用症", "咳嗽", "select YT from YP_FB where YPBM = '1'", "咳嗽"},
        {"业务数据", "采购入库单", "新", "select count(*) from GSP_SJXGJL where YJ = '同意'", "7"},
    };
    for (const auto& [kind, item, content, query, expected] : cases) {
        // Agreeing marks the request with 同意. The last case counts these marks and expects 7, one
        // for each case including itself, so it must stay last and its number must follow the
        // length of the table.
        agreeToRequest(request(kind, item, content).head());
        EXPECT_EQ(stored(query), expected) << item;
    }
    // No such document was ever inserted, so looking for it gives an empty answer.
    EXPECT_TRUE(findRequestedDocument("采购入库单", "1").isEmpty());
}

TEST_P(Changing, AListLeftOpenOvernightFindsTheRequestsOfToday) {
    addMasterData();
    const QDate today = FormDM->BusinessDate;
    request("药品资料", "规格", "1g");
    // Puts the waiting request two days back; the list has to show it nevertheless when it opens.
    run->execute("update GSP_SJXGJL set RQ = ?", {today.addDays(-2)});
    QualityList list(pendingChangeRequests);
    const Dataset& shown = *list.grid()->dataset();
    EXPECT_EQ(shown.count(), 1);
    FormDM->MainConnection->stopClock({today.addDays(1), QTime(8, 0)});
    const auto* until = list.findChild<DateBox*>("PeriodTo");
    // The date box moves by itself while events are processed, so the test waits instead of
    // looking once. The request made next would lie outside the period if its end stayed on
    // yesterday.
    EXPECT_TRUE(QTest::qWaitFor([&] { return until->date() > today; }));
    request("药品资料", "规格", "2g");
    list.findChild<QAction*>("tbHZ")->trigger();
    EXPECT_EQ(shown.count(), 2);

    run->execute("update GSP_SJXGJL set YJ = '同意'"); // nothing waits over the second night
    FormDM->MainConnection->stopClock({today.addDays(2), QTime(8, 0)});
    EXPECT_TRUE(QTest::qWaitFor([&] { return until->date() == today.addDays(2); }));
    request("药品资料", "规格", "3g");
    list.findChild<QAction*>("tbHZ")->trigger();
    // The two older requests are agreed to by now, so just the one made this morning is left.
    EXPECT_EQ(shown.count(), 1);
}

// Level 3 brings along what BM_HYJB says of it: the price kind changes from 零售价 to 会员价, the
// discount from 100 to 95, and SB_FLAG becomes T, though the request names the level alone.
TEST_P(Changing, AMemberHasWhatHisNewLevelGives) {
    run->execute(
        "insert into BM_WLDW (BM, MC, DWLX, LB, HYJB, SYJG, SYZK) values ('1', '张桂芳', 3, '301', '1', "
        "'零售价', 100)");
    run->execute("insert into BM_HYJB (BM, MC, JG, ZK, SB_FLAG) values ('3', '金卡会员', '会员价', 95, 'T')");
    agreeToRequest(request("往来单位", "会员级别|编码", "3").head());
    agreeToRequest(request("往来单位", "生日", "1990/5/1").head());
    EXPECT_EQ(stored("select HYJB || SYJG || SB_FLAG || SR from BM_WLDW where BM = '1'"),
              "3会员价T1990-05-01");
    // Cast to a whole number, so that the comparison as text does not depend on how a database
    // writes decimals.
    EXPECT_EQ(stored("select cast(SYZK as int) from BM_WLDW where BM = '1'"), "95");
    EXPECT_THROW(agreeToRequest(request("往来单位", "适用价格", "会员价格").head()), Failure);
}

TEST_P(Changing, WhatCannotBeWrittenStaysPending) {
    addMasterData();
    // Each content is wrong in its own way: no number, a negative price, 200 characters for a
    // unit, an unknown code or name, a day that does not exist such as 2025-02-30.
    const std::array<QString, 3> cases[] = {
        {"药品资料", "零售价", "贵"},
        {"药品资料", "零售价", "-1"},
        {"药品资料", "单位", QString(200, u'盒')},
        {"药品资料", "启用", "否"},
        {"药品资料", "验收属性", "药药"},
        {"药品资料", "养护类型", "重点"},
        {"药品资料", "积分规则", "abc"},
        {"药品资料", "类别", "ZZ9"},
        {"药品资料", "供货企业编码", "NOBODY"},
        {"药品资料", "供货企业", "无此企业"},
        {"往来单位", "类别", "QQ"},
        {"首营企业", "工商营业执照|有效期限", "2025-02-30"},
        {"首营企业", "企业类型", "药店"},
        {"首营品种", "质量标准", "药典"},
    };
    for (const auto& [kind, item, content] : cases) {
        // The failure may come from saving the request or from agreeing to it. Either way no
        // request may end up decided, which the count of 0 confirms.
        EXPECT_THROW(agreeToRequest(request(kind, item, content).head()), Failure) << item.toStdString();
    }
    EXPECT_EQ(stored("select count(*) from GSP_SJXGJL where YJ <> ''"), "0");
    // From here on request() alone has to throw, before anyone decides. A full-width and a plain
    // blank are no content.
    EXPECT_THROW(request("药品资料", "药品名称", "　 "), Failure);
    EXPECT_THROW(request("药品资料", "零售价", "贵"), CheckFailure) << "whoever asks is led to his text";
    EXPECT_THROW(request("药品资料", "成本均价", "1"), Failure);
    EXPECT_THROW(request("首营企业", "审核人", "我"), Failure);
    EXPECT_THROW(request("往来单位", "单位类型", "9"), Failure);
    EXPECT_THROW(request("首营企业", "图片修改时间", "2030-01-01"), Failure);
}

TEST_P(Changing, ARequestIsDecidedOnceUntilItIsAskedAgain) {
    addMasterData();
    // Kept open over the decision. A decided request can be neither agreed to nor saved from this
    // copy; opening and saving it again puts the question anew, and then it can be agreed to.
    QualityRecord leftOpen = request("药品资料", "规格", "2g");
    refuseRequest(leftOpen.head());
    EXPECT_THROW(agreeToRequest(leftOpen.head()), Failure);
    EXPECT_THROW(leftOpen.save(), Failure);
    leftOpen.open(leftOpen.head().value("ID"));
    leftOpen.save();
    agreeToRequest(leftOpen.head());
    EXPECT_EQ(stored("select GG from BM_YP"), "2g");
}

TEST_P(Changing, NobodyAgreesToWhatHeWroteHimself) {
    addMasterData();
    QualityRecord asked = request("药品资料", "规格", "2g");
    // The request was made by the user before him, but by changing and saving it 0001 makes it his
    // own, and so he may not agree to it.
    run->becomeEmployee("0001", "'ZL_YP'", {}, "'01'");
    asked.open(asked.head().value("ID"));
    asked.head().set("XNR", "3g");
    asked.save();
    EXPECT_EQ(refusalOf([&] { agreeToRequest(asked.head()); }), "不能审批自己的申请，请由他人审批！");
    run->becomeEmployee("0002", "'ZL_YP'");
    agreeToRequest(asked.head());
    EXPECT_EQ(stored("select GG from BM_YP"), "3g");
}

TEST_P(Changing, AQualityFileIsStoredWithDrugAndFindingsOrNotAtAll) {
    addMasterData();
    run->execute("insert into GSP_FirstMedicine (YPBM, ZD1) values ('1', 'GMP1')");
    run->execute("insert into YSD_MX (ID, XH, YPBM) values ('Y', 1, '1')");
    Approval file(qualityFile);
    file.open("1");
    EXPECT_EQ(file.head().text("GMPZH"), "GMP1");
    // GMPZH was taken over from the drug's approval, but GSPZH is still empty, and the file is not
    // stored with that gap.
    EXPECT_THROW(file.save(), CheckFailure);
    file.head().set("GSPZH", "GSP1");
    file.acceptances.at(0).set("YYFX", "受潮");
    file.save();
    EXPECT_EQ(stored("select YYFX from YSD_MX"), "受潮");

    file.subject.current().set("GG", "2g");
    file.acceptances.at(0).set("CLCS", "退货");
    // The finding has lost its row, so it cannot be stored. The new 2g of the drug must then not
    // be stored either, and the last checks still find 1g.
    run->execute("delete from YSD_MX");
    EXPECT_THROW(file.save(), Failure);
    file.remove();
    EXPECT_EQ(stored("select GG from BM_YP"), "1g");
    EXPECT_EQ(stored("select count(*) from GSP_ZLDA"), "0");
}

} // namespace
