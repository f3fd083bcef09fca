/*
 * Checks how audited documents become vouchers: the accounts and sides of each kind, which
 * documents are taken, what makes a run fail as a whole, and what happens when several users book
 * at once. The tests put rows straight into the document tables with post(), run the generator for
 * 31 March 2026 with make(), and read the lines back with linesOf(). A booked document has its
 * voucher's number in PZH, so a second run passes it over, and withdrawing the vouchers empties
 * PZH again.
 */
#include "core/rules/context.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <future>
#include <thread>

namespace {

struct Generator : RunOnBothDatabases {
    const QDate day{2026, 3, 31};

    // An audited document; `fields` is "ZJE=5 BMBM=01".
    void post(const QString& kind, const QString& id, const QString& fields,
              const QString& moment = "2026-03-31") {
        // The third mark is the text 'T' itself, so values has one entry less than names and
        // marks. What is appended below must go to all three lists to keep the rest in step.
        // Spaces separate the fields, so a value can't contain one.
        QStringList names = {"ID", "RQ", "SH"}, marks = {"?", "?", "'T'"};
        QVariantList values = {id, moment};
        for (const QString& field : fields.split(' ', Qt::SkipEmptyParts)) {
            names << field.section('=', 0, 0);
            marks << "?";
            values << field.section('=', 1);
        }
        run->execute(
            QString("insert into %1_ZB (%2) values (%3)").arg(kind, names.join(", "), marks.join(", ")),
            values);
    }
    // Gives the text of the refusal, or an empty one when the vouchers were made.
    QString make(const QString& kind) {
        VoucherNumbers numbers(VoucherWriter::Generator, day);
        return refusalOf([&] { makeVouchers(*voucherRule(kind), "单据", day, numbers); });
    }
    // "-1 Dr 11317 5" for each line of the document's vouchers: which of them, side, account and amount.
    QStringList linesOf(const QString& document) {
        const Dataset lines = FormDM->MainConnection->select(
            "select M.* from JZPZ_ZB Z, JZPZ_MX M where Z.ID = M.ID and Z.DJID = ? order by Z.ID, M.XH",
            {document}, "JZPZ_MX");
        QStringList texts;
        for (int i = 0; i < lines.count(); ++i) {
            const RowView line = lines.at(i);
            // The filled amount tells the side, not its sign: a credit may be negative, as in "Cr
            // 5101002 -2".
            const bool isDebit = !line.isEmpty("JFJE");
            // Cutting off the first 16 characters of the ID leaves -1 or -2 where a kind divides a
            // document between two vouchers. Elsewhere nothing is left, and trimmed() drops the
            // blank in front.
            texts << QString("%1 %2 %3 %4")
                         .arg(line.text("ID").mid(16), isDebit ? "Dr" : "Cr", line.text("KMBM"),
                              line.text(isDebit ? "JFJE" : "DFJE"))
                         .trimmed();
        }
        return texts;
    }
    int count(const QString& table, const QString& where) {
        return run->value("select count(*) from " + table + " where " + where).toInt();
    }
};
INSTANTIATE_ON_BOTH(Generator);

TEST_P(Generator, EveryKindIsBookedOnItsOwnSides) {
    // Each voucher is even in itself: in the first case 110 + 3 is booked against 100 + 13, and
    // the cost of 60 has a voucher of its own. In DBD the difference of -2 joins the 12 to match
    // the 10. A PDD of -50 gives 50 on both sides, and one of zero gives no lines. The code of a
    // partner or department is added to the account: 1131 and 7 make 11317, 1243 and 01 make
    // 124301.
    const struct {
        const char *kind, *fields;
        QStringList lines;
    } cases[] = {
        {"XSD",
         "DWBM=7 BMBM=01 ZJE=100 ZSE=13 ZHJ=113 TJE=3 YJS=110 ZCB=60",
         {"-1 Dr 11317 110", "-1 Dr 5503001 3", "-1 Cr 5101001 100", "-1 Cr 2171001002 13", "-2 Dr 5401 60",
          "-2 Cr 124301 60"}},
        {"XSD", "BMBM=01 ZCB=3", {"-2 Dr 5401 3", "-2 Cr 124301 3"}},
        {"XTD",
         "DWBM=7 BMBM=01 ZJE=100 ZSE=13 ZHJ=113 YJS=113",
         {"-1 Dr 5101001 100", "-1 Dr 2171001002 13", "-1 Cr 21217 113"}},
        {"THD",
         "DWBM=7 BMBM=01 ZJE=100 ZSE=13 ZHJ=113 YJS=113",
         {"Dr 11317 113", "Cr 124301 100", "Cr 2171001001 13"}},
        {"DBD",
         "DRBMBM=02 DCBMBM=01 ZJE=10 ZCB=12 ZCE=-2 QR=T",
         {"Dr 124302 10", "Cr 124301 12", "Cr 5101002 -2"}},
        {"PDD", "BMBM=01 ZJE=-50", {"Cr 124301 50", "Dr 1911001 50"}},
        {"PDD", "BMBM=01 ZJE=0", {}},
        {"DHD", "DWBM=7 ZJE=80 YJS=0", {}},
        {"ASS", "BMBM=01 FY=4", {"Cr 2181001 4", "Dr 124301 4"}},
        {"HXD", "DWBM=7 LX=1 ZJE=300", {"Cr 11517 300", "Dr 21217 300"}},
    };
    // linesOf() searches by the document's number alone, whatever its kind, so every case needs a
    // number of its own.
    for (int i = 0; i < int(std::size(cases)); ++i) {
        const QString id = QString::number(i);
        post(cases[i].kind, id, cases[i].fields);
        EXPECT_EQ(make(cases[i].kind), "");
        EXPECT_EQ(linesOf(id), cases[i].lines) << cases[i].kind << " " << cases[i].fields;
    }
    // The XSD with nothing but a cost fills its second voucher only, and others fill none; no
    // header may be left without lines.
    EXPECT_EQ(count("JZPZ_ZB", "ID not in (select ID from JZPZ_MX)"), 0);
}

TEST_P(Generator, TakesWhatIsAuditedUpToTheDay) {
    // The one document to be booked, since the last second of the day still counts. The others are
    // a day too late, have a PZH already, are not audited, have QR = F, or are an HXD with LX 3.
    post("BYD", "evening", "ZJE=1", "2026-03-31 23:59:59");
    post("BYD", "tomorrow", "ZJE=1", "2026-04-01");
    post("BYD", "booked", "ZJE=1 PZH=5");
    post("BYD", "open", "ZJE=1");
    run->execute("update BYD_ZB set SH = 'F' where ID = 'open'");
    post("DBD", "onTheWay", "ZJE=1 ZCB=1 QR=F");
    post("HXD", "withinAccount", "LX=3 ZJE=1");
    for (const char* kind : {"BYD", "DBD", "HXD"})
        EXPECT_EQ(make(kind), "");
    EXPECT_EQ(count("JZPZ_ZB", "1 = 1"), 1);
    EXPECT_EQ(run->value("select PZH from BYD_ZB where ID = 'evening'").toString(), "2603310000900001");
    EXPECT_EQ(make("BYD"), "");
    EXPECT_EQ(count("JZPZ_ZB", "1 = 1"), 1) << "nothing is booked twice";
}

TEST_P(Generator, ACustomerOwesWhatSomebodyFetchedForHim) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('7', '青禾诊所', 2), ('8', '零散客户', 4)");
    // Both documents carry the same DWMC. With DWLX 2 the account is named after the partner in
    // BM_WLDW, with DWLX 4 after the name on the document.
    post("XSD", "clinic", "DWBM=7 DWMC=沈立新 ZJE=5 ZHJ=5 YJS=5");
    post("XSD", "passer-by", "DWBM=8 DWMC=沈立新 ZJE=6 ZHJ=6 YJS=6");
    EXPECT_EQ(make("XSD"), "");
    EXPECT_EQ(run->value("select KMQC from JZPZ_MX where JFJE = 5").toString(), "应收账款 - 青禾诊所(7)");
    EXPECT_EQ(run->value("select KMQC from JZPZ_MX where JFJE = 6").toString(), "应收账款 - 沈立新(8)");
}

TEST_P(Generator, OnlyAmountsNeedTheirAccount) {
    run->execute("delete from GG_KM where KMMC in ('现金折扣', '销项税额')");
    // This document has no discount, so the missing account for it does not matter. The tax of 113
    // - 100 = 13 goes to 2171001, the account above 2171001002.
    post("XSD", "plain", "DWBM=7 ZJE=100 ZHJ=113 YJS=113");
    EXPECT_EQ(make("XSD"), "");
    EXPECT_EQ(linesOf("plain"), QStringList({"-1 Dr 11317 113", "-1 Cr 5101001 100", "-1 Cr 2171001 13"}))
        << "tax isn't kept apart";

    // This one could be booked by itself, but the next needs the discount account for its 1. Both
    // are refused together, so the one XSD with a number is still the plain one.
    post("XSD", "first", "DWBM=7 ZJE=100 ZHJ=100 YJS=100");
    post("XSD", "reduced", "DWBM=7 ZJE=100 ZHJ=100 YJS=99 TJE=1");
    EXPECT_EQ(make("XSD"), "请先在[帐套选项]中设置记帐科目[财务费用 - 现金折扣]！");
    EXPECT_EQ(count("XSD_ZB", "PZH <> ''"), 1) << "all or nothing";

    // A way of payment that had no account when the document was written.
    post("SKD", "paid", "DWBM=7 BJ=T ZJE=5");
    run->execute("insert into SKD_JS (ID, XH, BM, MC, JSJE) values ('paid', 1, '01', '现金', 5)");
    run->execute("update BM_JSFS set KMBM = '' where BM = '01'");
    EXPECT_EQ(make("SKD"), "结算方式[现金]还没有设置会计科目！");
    run->execute("update BM_JSFS set KMBM = '1001' where BM = '01'");
    EXPECT_EQ(make("SKD"), "");
    EXPECT_EQ(linesOf("paid"), QStringList({"Dr 1001 5", "Cr 21317 5"}));

    // It has no row in SKD_JS, so there is no debit to meet the credit of 5.
    post("SKD", "uneven", "DWBM=7 BJ=T ZJE=5");
    EXPECT_EQ(make("SKD"), "单据[uneven]的借方和贷方金额合计不相等！");
}

TEST_P(Generator, WhatAColleagueBooksMeanwhileIsNotBlamed) {
    if (GetParam() == Database::Engine::Sqlite)
        GTEST_SKIP() << "locks no single table";
    post("SKD", "even", "DWBM=7 BJ=T ZJE=5");
    run->execute("insert into SKD_JS (ID, XH, BM, MC, JSJE) values ('even', 1, '01', '现金', 5)");
    std::promise<void> begun;
    std::thread colleague([&] {
        // The colleague has a connection of his own and keeps his transaction open, so the table
        // is locked and his PZH is not yet visible to others. He commits once pg_locks shows
        // somebody waiting for SKD_JS, which is when the generator has got as far as the payments.
        run->set.connect()->write([&](Transaction& transaction) {
            Database& own = transaction.database();
            own.execute("lock table SKD_JS in access exclusive mode");
            own.execute("update SKD_ZB set PZH = 'his'");
            begun.set_value();
            while (!own.value("select 1 from pg_locks where not granted and relation = 'skd_js'::regclass")
                        .isValid())
                std::this_thread::yield();
        });
    });
    // Started before the lock is held, the generator could simply book the document.
    begun.get_future().wait();
    EXPECT_EQ(make("SKD"), "单据已被其他用户修改，请重新编制！");
    colleague.join();
}

TEST_P(Generator, NothingIsPostedWhereNoBalanceHasIt) {
    post("SRD", "store's", "ZJE=5");
    // The line's account is not in the chart; if it were posted all the same, its 5 would be in no
    // balance. The apostrophe in the document's number must do no harm to the statements either.
    run->execute("insert into SRD_MX (ID, XH, KM1BM, KMBM, KMQC, JE) values ('store''s', 1, '5309', '5309', "
                 "'房租收入', 5)");
    run->execute("update SRD_ZB set DWBM = '7'");
    EXPECT_EQ(make("SRD"), "单据[store's]的会计科目[5309 房租收入]不存在，请先在[会计科目]中增加！");
    run->execute("insert into BM_KM (ID, BM, MC, FL, CC) values ('5309', '5309', '房租收入', '5', 0)");
    EXPECT_EQ(make("SRD"), "");
    EXPECT_EQ(linesOf("store's"), QStringList({"Dr 11317 5", "Cr 5309 5"}));
}

TEST_P(Generator, AnAccountantWhoseCodeBeginsAnothersHasNumbersOfHisOwn) {
    // 19 begins with 1, so a search for the last number of accountant 1 must not find one of 19.
    // That is why 1 comes back after 19.
    for (const char* accountant : {"1", "1", "19", "1"}) {
        FormDM->UserCode = accountant;
        post("BYD", QString::number(count("BYD_ZB", "1 = 1")), "ZJE=1");
        EXPECT_EQ(make("BYD"), "") << accountant;
    }
}

// The workers of the test below run this. The numbers are set up before awaitOthers(), so that all
// of them enter makeVouchers() together and compete for the same documents.
const Worker makeWorker("makeVouchers", [](const QStringList& words) {
    const WorkerRun run(words);
    VoucherNumbers numbers(VoucherWriter::Generator, {2026, 3, 31});
    Worker::awaitOthers();
    return refusalOf([&] { makeVouchers(*voucherRule("BYD"), "报溢单", {2026, 3, 31}, numbers); });
});

TEST_P(Generator, SeveralWorkstationsBookADocumentOnce) {
    for (int i = 0; i < 60; ++i)
        post("BYD", QString::number(i), "ZJE=1");
    makeWorker.runTogether(QList<QStringList>(4, addressOf(run->set)));
    // Each document has a number, 60 vouchers have one of these numbers, and there are no vouchers
    // besides. The last count would show a document that two workers had booked.
    EXPECT_EQ(count("BYD_ZB", "PZH <> ''"), 60);
    EXPECT_EQ(count("JZPZ_ZB", "PZH in (select PZH from BYD_ZB)"), 60);
    EXPECT_EQ(count("JZPZ_ZB", "1 = 1"), 60);
}

TEST_P(Generator, TheLatestDayIsWithdrawnKindByKind) {
    post("BYD", "early", "ZJE=1", "2026-02-01");
    VoucherNumbers numbers(VoucherWriter::Generator, {2026, 2, 1});
    makeVouchers(*voucherRule("BYD"), "报溢单", {2026, 2, 1}, numbers);
    post("BYD", "late", "ZJE=1");
    post("BSD", "loss", "ZJE=1");
    EXPECT_EQ(make("BYD") + make("BSD"), "");
    // Written by hand and later than all the others, so lastVoucherDay() has to pass it over. It
    // has no lines and adds nothing to the count at the end.
    run->execute("insert into JZPZ_ZB (ID, RQ, DJLX) values ('own', '2026-05-01', 'SG')");
    ASSERT_EQ(lastVoucherDay(), day);
    run->execute("update GG_XTBL set QYBJ = 'T', QYND = 2026, DQYF = 2");
    EXPECT_EQ(lastVoucherDay(), QDate(2026, 2, 1)) << "that month was opened again";
    run->execute("update GG_XTBL set QYBJ = 'F'");

    withdrawVouchers(*voucherRule("BYD"), day);
    EXPECT_EQ(run->value("select PZH from BYD_ZB where ID = 'late'").toString(), "");
    EXPECT_NE(run->value("select PZH from BYD_ZB where ID = 'early'").toString(), "");
    EXPECT_EQ(lastVoucherDay(), day) << "losses are still booked";
    withdrawVouchers(*voucherRule("BSD"), day);
    EXPECT_EQ(lastVoucherDay(), QDate(2026, 2, 1));
    // The debit and the credit of the early document are what remains.
    EXPECT_EQ(count("JZPZ_MX", "1 = 1"), 2);
}

} // namespace
