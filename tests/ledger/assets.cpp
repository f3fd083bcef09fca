/*
 * Takes fixed assets through their life: a card is entered, months of depreciation are generated,
 * posted to the card and booked as vouchers, and the steps are taken back. A month goes through
 * generate, perhaps enterWork with saveWork, then audit and makeVoucher; going back, its voucher
 * has to be discarded before unaudit. Generated rows are a snapshot of the cards, so a card that
 * changes in between makes audit refuse until renew is called. Results are read straight from the
 * tables as flat strings, and amounts are worked out from one usual card.
 */
#include "core/rules/context.h"
#include "ledger/assets/assetcard.h"
#include "ledger/assets/depreciation.h"
#include "ledger/books/voucher.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

namespace {

struct Assets : RunOnBothDatabases {
    using Fields = QList<std::pair<QString, QVariant>>;
    // The usual card leaves 10000 - 2000 - 400 = 7600 to spread over 48 months. Entries in more
    // come last and so replace the usual ones. The type is inserted on each call, hence "on
    // conflict do nothing".
    static void add(const QString& code, const Fields& more = {}) {
        FormDM->MainConnection->execute(
            "insert into FA_Type (BM, MC) values ('01', '设备') on conflict do nothing");
        AssetCard card(AssetCard::Add);
        card.open(code);
        const Fields usual = {{"TypeCode", "01"},    {"UseDept", "总店"},       {"InDate", QDate(2024, 3, 1)},
                              {"FaSubCode", "1501"}, {"AccDepSubCode", "1502"}, {"DepExpSubCode", "5501001"},
                              {"OrgValue", 10000},   {"LastDepValue", 2000},    {"LastDepPerid", 12},
                              {"NetValue", 400},     {"LifeSpan", 48}};
        for (const auto& [field, value] : usual + more)
            card.enter(field, value);
        card.save();
    }
    // Flattens all rows into one line, with "-" for an empty value. Queries that return several
    // rows need an order, or the text would depend on the database.
    static QString shown(const QString& sql) {
        const Dataset rows = FormDM->MainConnection->select(sql);
        QStringList values;
        for (int i = 0; i < rows.count(); ++i)
            for (const Column& column : rows.columns())
                values << (rows.at(i).isEmpty(column.name) ? "-" : rows.at(i).text(column.name));
        return values.join(u' ');
    }
    // Three values per card, by code: periods so far, depreciation so far and what remains.
    static QString cards() {
        return shown("select AccDepPerid, AccDepValue, RemainderValue from FA_Info order by Code");
    }
    static QString lines() { return shown("select KMBM, JFJE, DFJE from JZPZ_MX order by ID, XH"); }
    const Depreciation march{{2024, 3, 1}}, april{{2024, 4, 1}}, may{{2024, 5, 1}};
};
INSTANTIATE_ON_BOTH(Assets);

TEST_P(Assets, ACardSpreadsWhatIsLeftOverItsLife) {
    add("A");
    // 7600 / 48 = 158.33 a month, 1 / 48 = 2.08 percent, and 400 of 10000 = 4 percent.
    EXPECT_EQ(shown("select PerValue, PerRate, NetRate from FA_Info"), "158.33 2.08 4");
    // The order matters: the card without depreciation is accepted with a life of zero and is
    // stored as B, which is what the last entry then collides with.
    const std::pair<Fields, QString> refused[] = {
        {{{"OrgValue", -1}}, "[原值]不能小于零！"},
        {{{"OrgValue", 1000}}, "[入账前已计提折旧]不能大于[原值]！"},
        {{{"AccDepSubCode", ""}, {"OrgValue", 0}}, "还没有填写[固累计折旧科目]呢！"},
        {{{"DepMode", byWork}, {"LifeSpan", 0}}, "还没有填写[从入账日期起预计使用工作量]呢！"},
        {{{"DepMode", notDepreciated}, {"LifeSpan", 0}}, ""},
        {{}, "该[固定资产编号]已存在！"}};
    for (const auto& one : refused)
        EXPECT_EQ(refusalOf([&] { add("B", one.first); }), one.second);
}

TEST_P(Assets, DepreciationIsPostedOnlyWhileItFitsTheCard) {
    for (const Fields& change : {Fields{{"OrgValue", 20000}}, Fields{{"DepMode", notDepreciated}}}) {
        // The name of the changed field doubles as the code of the card, so each round has its
        // own.
        const QString code = change.first().first;
        add(code);
        april.generate();
        AssetCard card(AssetCard::Edit);
        card.open(code);
        for (const auto& [field, value] : change)
            card.enter(field, value);
        card.save();
        EXPECT_TRUE(refusalOf([&] { april.audit(); }).contains("已变动"));
        april.removeAll();
        // Takes the card of this round out of depreciation, or the next generate would pick it up
        // again.
        run->execute("update FA_Info set DepMode = ?", {notDepreciated});
    }
    add("GONE");
    april.generate();
    april.audit();
    may.generate();
    AssetCard retired(AssetCard::Reduce), back(AssetCard::Edit);
    retired.open("GONE");
    retired.enter("CutMode", "报废");
    retired.save();
    // Retiring the asset blocks both directions: the generated May no longer fits the card, and
    // the posted April can't be taken back.
    EXPECT_TRUE(refusalOf([&] { may.audit(); }).contains("已变动"));
    EXPECT_TRUE(refusalOf([&] { april.unaudit(); }).contains("已退役"));
    back.open("GONE");
    // On a retired asset this takes back the reduction and not the card, after which April can be
    // undone.
    back.remove();
    EXPECT_EQ(refusalOf([&] { april.unaudit(); }), "");
}

TEST_P(Assets, AMonthIsPostedBookedAndTakenBack) {
    add("A");
    add("B", {{"DepMode", byWork}, {"LifeSpan", 20000}});
    add("C", {{"DepMode", byWork}});
    march.generate();
    EXPECT_TRUE(march.stored().isEmpty()) << "not in the month of their entry";
    april.generate();
    // late is a copy from before the audit and stands for a second user with an outdated screen.
    Dataset rows = april.stored(), late = rows;
    EXPECT_EQ(refusalOf([&] { Depreciation::enterWork(rows.at(1), 20000.01); }),
              "[本期工作量]不能大于剩余的工作量20000.00！");
    // B is charged by work: 7600 / 20000 = 0.38 a unit, so 800 units make 304.
    Depreciation::enterWork(rows.at(1), 800);
    april.saveWork(rows);
    AssetCard open(AssetCard::Edit);
    open.open("A");
    open.enter("OrgValue", 9000);
    april.audit();
    // A moves on by one month and 158.33, B by 800 units and 304. C was given no work and stays as
    // it was.
    EXPECT_EQ(cards(), "13 2158.33 7841.67 812 2304 7696 12 2000 8000");
    // The card was opened before the audit changed it, so saving it now would overwrite the posted
    // depreciation.
    EXPECT_NE(refusalOf([&] { open.save(); }), "");
    Depreciation::enterWork(late.at(2), 1);
    EXPECT_NE(refusalOf([&] { april.saveWork(late); }), "");
    EXPECT_NE(refusalOf([&] { april.audit(); }), "");

    const QString number = april.makeVoucher();
    EXPECT_EQ(run->value("select RQ from JZPZ_ZB where ID = ?", {number}).toDate(), QDate(2024, 4, 30));
    // The charges come first and the accumulated depreciation after them, one line per asset; C
    // has none.
    EXPECT_EQ(lines(), "5501001 158.33 - 5501001 304 - 1502 - 158.33 1502 - 304");
    EXPECT_NE(refusalOf([&] { april.makeVoucher(); }), "");
    EXPECT_NE(refusalOf([&] { april.unaudit(); }), "");
    // Discarding the voucher also clears its number in the rows of the month, and this is what
    // makes unaudit possible again.
    Depreciation::discardUnlessAudited(number);
    EXPECT_EQ(shown("select distinct VoucherNumber from FA_Depreciation"), "-");
    april.unaudit();
    EXPECT_EQ(cards(), "12 2000 8000 12 2000 8000 12 2000 8000");
}

TEST_P(Assets, WhatAMonthLeavesOutIsNamed) {
    add("A");
    add("B", {{"DepMode", byWork}, {"Name", "车"}});
    april.generate();
    add("C", {{"Name", "柜"}});
    // B is named because no work was entered, C because its card came after the month was
    // generated.
    EXPECT_EQ(april.leftOut().join(","), "B 车,C 柜");

    const auto retire = [](const QString& code, const QDate& day) {
        AssetCard card(AssetCard::Reduce);
        card.open(code);
        card.enter("CutMode", "报废");
        card.enter("CutDate", day);
        card.save();
    };
    // The day of retirement decides: A leaves within April and isn't named, while C leaves on 1
    // May and still is. Calling renew doesn't bring C in.
    retire("A", {2024, 4, 30});
    retire("C", {2024, 5, 1});
    april.renew();
    EXPECT_EQ(april.leftOut().join(","), "B 车,C 柜") << "it was in use in April";
    EXPECT_TRUE(april.isMissingInBooks());
    april.audit();
    EXPECT_FALSE(april.isMissingInBooks()) << "the car hasn't moved";
}

TEST_P(Assets, NothingIsDepreciatedBeyondItsLife) {
    add("A", {{"LifeSpan", 1}, {"Name", "柜"}});
    april.generate();
    // Both months are generated while the single period of its life is still free. Posting April
    // uses it up, so May no longer fits and renew leaves it without rows.
    may.generate();
    april.audit();
    EXPECT_TRUE(refusalOf([&] { may.audit(); }).contains("[A 柜]在生成折旧后已变动"));
    may.renew();
    EXPECT_TRUE(may.stored().isEmpty());
}

TEST_P(Assets, NothingIsDepreciatedBeforeItsMonth) {
    add("A");
    const Depreciation next(FormDM->BusinessDate.addMonths(1));
    EXPECT_TRUE(refusalOf([&] { next.generate(); }).endsWith("还没有开始！"));
    april.generate();
    // Moves generated rows into next month behind the back of generate, to show that audit checks
    // the date for itself.
    run->execute("update FA_Depreciation set Period = ?",
                 {FormDM->BusinessDate.addMonths(1).toString("yyyyMM")});
    EXPECT_TRUE(refusalOf([&] { next.audit(); }).endsWith("还没有开始！"));
}

TEST_P(Assets, AmountsThatWereRoundedUpEndWithTheValue) {
    const Fields whole = {{"LastDepValue", 0}, {"LastDepPerid", 0}, {"NetValue", 0}};
    add("A", whole + Fields{{"OrgValue", 200}, {"LifeSpan", 3}});
    add("B", whole + Fields{{"OrgValue", 1000}, {"LifeSpan", 1500}, {"DepMode", byWork}});
    // Each month is posted before the next is generated, so the last one sees what really remains.
    // Three times 66.67 would be 200.01, and 1500 units at 0.6667 would be 1000.05; the last month
    // must take less for the cards to end at exactly 200 and 1000.
    for (const Depreciation& month : {april, may, Depreciation({2024, 6, 1})}) {
        month.generate();
        Dataset rows = month.stored();
        Depreciation::enterWork(rows.at(1), 500);
        month.saveWork(rows);
        month.audit();
    }
    EXPECT_EQ(shown("select PerValue from FA_Info order by Code"), "66.67 0.6667");
    EXPECT_EQ(cards(), "3 200 0 1500 1000 0");
}

TEST_P(Assets, APageCostsLessThanACent) {
    const Fields printer = {{"LastDepValue", 0}, {"LastDepPerid", 0},  {"NetValue", 60},
                            {"OrgValue", 2160},  {"LifeSpan", 500000}, {"DepMode", byWork}};
    add("A", printer);
    april.generate();
    Dataset rows = april.stored();
    Depreciation::enterWork(rows.at(0), 20000);
    // (2160 - 60) / 500000 = 0.0042 a page, and 20000 pages make 84. Kept in whole cents, the rate
    // would be zero.
    EXPECT_EQ(rows.at(0).number("CurDepValue"), 84);
}

TEST_P(Assets, AnAssetThatMovesIsChargedToAnotherAccount) {
    add("A");
    april.generate();
    april.audit();
    may.generate();
    AssetCard moved(AssetCard::Edit);
    moved.open("A");
    // The life can't be changed any more once a month has been posted; the account still can.
    EXPECT_NE(refusalOf([&] { moved.enter("LifeSpan", 12); }), "");
    moved.enter("DepExpSubCode", "5502001");
    moved.save();
    may.renew();
    may.audit();
    may.makeVoucher();
    EXPECT_EQ(lines(), "5502001 158.33 - 1502 - 158.33");
    // April is booked after the move but keeps the account it was posted with: its rows carry the
    // account, not the card.
    april.makeVoucher();
    EXPECT_EQ(run->value("select count(*) from JZPZ_MX where KMBM = '5501001'").toInt(), 1);
}

TEST_P(Assets, AMonthThatWasGeneratedEarlyFollowsTheOneBefore) {
    add("A");
    for (const char* car : {"B", "C", "D"})
        add(car, {{"DepMode", byWork}, {"LifeSpan", 1000}});
    const auto enter = [](const Depreciation& month, const QList<int>& work) {
        Dataset rows = month.stored();
        // Row 0 is A, which needs no work, so the list starts at B. A zero leaves the row as it
        // is.
        for (int i = 0; i < work.size(); ++i)
            if (work.at(i) != 0)
                Depreciation::enterWork(rows.at(i + 1), work.at(i));
        month.saveWork(rows);
    };
    may.generate();
    enter(may, {100, 900});
    april.generate();
    enter(april, {300, 300, 300});
    april.audit();
    // April has used 300 of the 1000 units of C, so the 900 entered for May exceed the remaining
    // 700 and are dropped. The 100 of B still fit and are kept.
    may.renew();
    EXPECT_EQ(may.leftOut().join(","), "C ,D ") << "no more work than is left";
    enter(may, {0, 700, 50});
    may.audit();
    // A has 12 + 2 months. The others add both months to their 12: B 300 + 100, C 300 + 700, D 300
    // + 50. The rows of May must agree, although they were first generated before April.
    EXPECT_EQ(shown("select AccDepPerid from FA_Info order by Code"), "14 412 1012 362");
    EXPECT_EQ(shown("select AccDepPerid from FA_Depreciation where Period = '202405' order by FaCode"),
              "14 412 1012 362");
}

TEST_P(Assets, ADraftFollowsItsCard) {
    add("A");
    AssetCard card(AssetCard::Edit);
    card.open("A");
    card.makeVoucher();
    run->execute("update JZPZ_MX set DFJE = 1 where XH = 2");
    // The place isn't part of the voucher, so the amount changed by hand survives. A new OrgValue
    // below rewrites the draft as a whole, and the 1 becomes 2000 again.
    card.enter("Locat", "仓库");
    card.save();
    EXPECT_EQ(lines(), "1501 10000 - 1502 - 1") << "as an accountant has left it";
    card.enter("OrgValue", 9000);
    card.save();
    EXPECT_EQ(lines(), "1501 9000 - 1502 - 2000");
    card.enter("FaSubCode", "1301");
    card.enter("LastDepValue", 0);
    card.save();
    EXPECT_EQ(lines(), "1301 9000 -");

    // From here on the voucher is audited: saving the card leaves it alone, and voucherHint tells
    // where the two differ. Account 1502 is named just when the card has an amount for it that the
    // voucher lacks.
    run->execute("update JZPZ_ZB set SH = 'T'");
    EXPECT_EQ(card.voucherHint(), "");
    card.enter("FaSubCode", "1501");
    card.save();
    EXPECT_TRUE(card.voucherHint().contains("[1501]的金额是0.00"));
    EXPECT_FALSE(card.voucherHint().contains("[1502]"));
    card.enter("LastDepValue", 500);
    card.save();
    EXPECT_TRUE(card.voucherHint().contains("[1502]的金额是0.00"));
    card.enter("LastDepValue", 0);
    card.save();
    run->execute("update JZPZ_ZB set RQ = '2031-05-06'");
    EXPECT_TRUE(card.voucherHint().contains("日期是2031-05-06"));
    run->execute("update JZPZ_ZB set SH = 'F'");
    card.makeVoucher();
    EXPECT_EQ(lines(), "1501 9000 -");

    run->execute("update JZPZ_ZB set SH = 'T'");
    // Account and amount change while the voucher is locked. Once it is a draft again, the old
    // line on 1501 must be replaced and not joined by a second one.
    card.enter("FaSubCode", "1301");
    card.enter("OrgValue", 8000);
    card.save();
    run->execute("update JZPZ_ZB set SH = 'F'");
    card.makeVoucher();
    EXPECT_EQ(lines(), "1301 8000 -") << "not the asset twice";
}

TEST_P(Assets, AReductionThatIsEnteredLateTellsOfTheDepreciationSince) {
    add("A");
    for (const Depreciation& month : {april, may}) {
        month.generate();
        month.audit();
    }
    AssetCard card(AssetCard::Reduce);
    card.open("A");
    card.enter("CutMode", "报废");
    // April and May are posted. An asset that leaves in May still bears May, so there is no hint;
    // one that leaves on 30 April has a month too many.
    for (const auto& [day, hint] : {std::pair(QDate(2024, 5, 2), false), {QDate(2024, 4, 30), true}}) {
        card.enter("CutDate", day);
        card.save();
        EXPECT_EQ(card.depreciationHint().contains("至2024年5月"), hint) << day.toString().toStdString();
    }
}

TEST_P(Assets, AReductionIsBookedAndTakenBack) {
    add("A");
    AssetCard reduced(AssetCard::Reduce), edited(AssetCard::Edit);
    reduced.open("A");
    reduced.enter("CutMode", "出售");
    reduced.save();
    EXPECT_TRUE(reduced.voucherHint().contains("还没有记账凭证"));
    const QString number = reduced.makeVoucher();
    EXPECT_EQ(reduced.voucherHint(), "");
    EXPECT_EQ(lines(), "1501 - 10000 1502 2000 -") << "both accounts are cleared";
    // Spoils the second line, to show that makeVoucher from another card object rewrites the same
    // voucher instead of adding one.
    run->execute("update JZPZ_MX set JFJE = 1, DFJE = null where XH = 2");
    edited.open("A");
    edited.enter("CutMode", "报废");
    EXPECT_EQ(edited.makeVoucher(), number);
    EXPECT_EQ(lines(), "1501 - 10000 1502 2000 -");
    EXPECT_EQ(refusalOf([&] { edited.remove(); }), "该固定资产已生成记账凭证，不能删除！");
    Voucher voucher;
    voucher.open(number);
    // The two lines leave 8000 open, 10000 against 2000. Balancing adds a third line, which takes
    // over the text of the one before.
    voucher.balance();
    EXPECT_EQ(voucher.lines.at(2).text("ZY"), voucher.lines.at(1).text("ZY"));
    // Removing the voucher clears its number in the change record, which had kept the card from
    // being removed.
    voucher.remove();
    EXPECT_EQ(shown("select ChangeType, VoucherNumber from FA_Change where OrgValueCredit > 0"),
              "减少:报废 -");
    edited.remove();
    // Neither table is tied to the other in this query, so a single pair proves that one card and
    // one change are left: the reduction is gone and the entry remains.
    EXPECT_EQ(shown("select InState, ChangeType from FA_Info, FA_Change"), "在册 增加:购入");
}

} // namespace
