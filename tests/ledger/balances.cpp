/*
 * Checks account ledgers, account balances and the trial balance on small sets of books whose
 * figures can be added up by hand. Each test writes its vouchers and opening balances straight
 * into the tables with SQL, asks the ledger functions for a period, and compares the figures with
 * what the bookings add up to, mostly as rows joined into short texts. The fixture runs each test
 * on both database engines, and its voucher counter starts again at zero for each of them.
 */
#include "ledger/books/balances.h"

#include "core/rules/context.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

namespace {

struct Balances : RunOnBothDatabases {
    // Audited, of one debit and one credit: "1131 11317" is a path.
    void book(const QString& day, const QString& debit, const QString& credit, double amount,
              const char* audited = "T") {
        const QString id = QString::number(++count);
        run->execute("insert into JZPZ_ZB (ID, RQ, SH, DJMC, DJID) values (?, ?, ?, '报损单', ?)",
                     {id, day, QString(audited), "D" + id});
        // The two paths are told apart by comparing them with debit, so debit and credit must be
        // different texts. The last code of a path becomes the line's account: "1131 11317" gives
        // KM1BM 1131, KM2BM 11317, an empty KM3BM, KMBM 11317 and, from the fifth character on,
        // DWBM 7.
        for (const QString& path : {debit, credit}) {
            const QStringList codes = path.split(u' ');
            run->execute("insert into JZPZ_MX (ID, XH, ZY, KM1BM, KM2BM, KM3BM, KMBM, DWBM, JFJE, DFJE) "
                         "values (?, ?, '摘要', ?, ?, ?, ?, ?, ?, ?)",
                         {id, path == debit ? 1 : 2, codes.value(0), codes.value(1), codes.value(2),
                          codes.last(), codes.value(1).startsWith("1131") ? codes[1].mid(4) : QString(),
                          path == debit ? QVariant(amount) : QVariant(),
                          path == debit ? QVariant() : amount});
        }
    }
    // Every call adds one line to the same document Q, whose header is inserted by the first call
    // and left alone by the next. Columns and values go into the SQL as they are written, so one
    // call can fill several amounts of an account.
    void open(const QString& account, const QString& columns, const QString& values) {
        run->execute(
            "insert into QCKMD_ZB (ID, RQ, SH) values ('Q', '2026-05-20', 'T') on conflict do nothing");
        run->execute(QString("insert into QCKMD_MX (ID, KMID, KMBM, %1) values ('Q', '%2', '%2', %3)")
                         .arg(columns, account, values));
    }
    // "期初余额 130 30 借 100"
    static QStringList texts(const Dataset& rows, const QStringList& fields) {
        QStringList texts;
        for (int i = 0; i < rows.count(); ++i) {
            QStringList values;
            // The dash keeps an empty field visible and apart from a zero.
            for (const QString& field : fields)
                values << (rows.at(i).isEmpty(field) ? "-" : rows.at(i).text(field));
            texts << values.join(u' ');
        }
        return texts;
    }
    static QStringList ledger(const LedgerAccount& account, const Period& period,
                              LedgerDetail detail = LedgerDetail::Days) {
        return texts(accountLedger(account, period, detail), {"ZY", "JFJE", "DFJE", "FX", "YE"});
    }
    int count = 0;
};
INSTANTIATE_ON_BOTH(Balances);

TEST_P(Balances, ALedgerGoesOnFromTheOpeningBalance) {
    open("1131", "NC_JF, NC_DF, LJ_JF", "100, 30, 10");
    open("11317", "NC_JF", "40");
    book("2026-06-30", "1131 11317", "1001", 20);
    book("2026-07-31", "1001", "1131 11318", 7);
    book("2026-07-02", "1131 11317", "1001", 5);
    book("2026-07-02", "1131 11318", "1001", 1);
    book("2026-07-03", "1131 11318", "1001", 900, "F");
    book("2026-08-01", "1131 11318", "1001", 900);
    // Typed by the code that the partner has in the chart.
    run->execute("update JZPZ_MX set DWBM = '' where KM2BM = '11317'");
    const Period july{{2026, 7, 1}, {2026, 7, 31}};
    // The opening debit is 100 + 10 + 20 = 130 against a credit of 30; the 40 opened on 11317 is
    // not added to it. The two postings of 2 July make one row of 6, while the unaudited 900 and
    // the one of August stay out. In the row for the period the balance is that of its own
    // movement, 6 - 7 = -1, and the last row goes on from the opening, 136 - 37 = 99.
    EXPECT_EQ(ledger({.code = "1131"}, july),
              QStringList({"期初余额 130 30 借 100", "汇总 6 - 借 106", "汇总 - 7 借 99",
                           "本期发生额及本期余额 6 7 借 -1", "累计发生额及期未余额 136 37 借 99"}));
    // The opening is 40 + 20 = 60, although DWBM of these lines was emptied above: the partner's
    // code at the end of 11317 is enough to find them.
    EXPECT_EQ(ledger({"1131", "DW", {"7", "某某"}}, july, LedgerDetail::Lines),
              QStringList({"期初余额 60 - 借 60", "摘要 5 - 借 65", "本期发生额及本期余额 5 - 借 5",
                           "累计发生额及期未余额 65 - 借 65"}));
    EXPECT_EQ(
        ledger({.code = "2121"}, july),
        QStringList({"期初余额 - - 平 -", "本期发生额及本期余额 - - 平 -", "累计发生额及期未余额 - - 平 -"}));
    EXPECT_EQ(refusalOf([&] { accountLedger({.code = "1"}, july, LedgerDetail::Days); }), "请选择科目！");
    EXPECT_EQ(refusalOf([&] { trialBalance({{2026, 12, 20}, {2027, 1, 10}}); }), "日期范围不能跨年度！");
    EXPECT_EQ(refusalOf([&] {
                  // Both days lie in one year, so it is their order alone that is refused.
                  trialBalance({{2026, 12, 20}, {2026, 10, 31}});
              }),
              "[日期范围]的开始日期不能晚于结束日期！");
}

TEST_P(Balances, AnOpeningDocumentAddsToWhatWasEverBooked) {
    const Period january{{2028, 1, 1}, {2028, 1, 31}};
    book("2025-03-01", "1001", "2121", 3);
    book("2026-03-01", "1001", "2121", 20);
    book("2027-03-01", "2121", "1001", 5);
    // Without an opening document the balance reaches back over all the years: 3 + 20 - 5 = 18 on
    // the credit side.
    EXPECT_EQ(ledger({.code = "2121"}, january).first(), "期初余额 - 18 贷 18");
    open("2121", "NC_DF, LJ_JF", "100, 1");
    EXPECT_EQ(ledger({.code = "2121"}, january).first(), "期初余额 - 117 贷 117") << "3 + 100 - 1 + 20 - 5";
}

TEST_P(Balances, ANewYearBeginsWithEachBalanceOnItsAccountsSide) {
    book("2026-12-31", "3141", "1001", 70); // a loss
    const Dataset rows = accountBalances({{2027, 1, 1}, {2027, 1, 10}});
    for (const auto& [account, side] : {std::pair("3141", "_DF"), {"1001", "_JF"}}) {
        const RowView row = rows.find({{"KMBM", account}});
        // The loss is a debit on 3141, whose side is credit, so it appears as -70 in _DF and not
        // as 70 in _JF. 1001 is overdrawn in the same way on its debit side.
        EXPECT_EQ(row.number(QString("NCYE") + side), -70) << account;
        EXPECT_EQ(row.number(QString("QCYE") + side), -70) << account;
    }
}

TEST_P(Balances, AccountsHaveWhatIsBelowThem) {
    open("1001", "NC_JF", "50");
    open("3101", "NC_DF", "50");
    run->execute("insert into BM_KM (ID, BM, MC, FL, CC, FX, QY_FLAG) values "
                 "('3101', '3101', '实收资本', '3', 0, '贷', 'T') on conflict do nothing");
    // Zero and without bookings, so 1002 must not appear in the trial balance below.
    open("1002", "NC_JF", "0");
    book("2026-06-01", "1001", "2171 2171001 2171001002", 13);
    book("2026-07-01", "2171 2171001 2171001001", "1001", 4);
    const Period july{{2026, 7, 1}, {2026, 7, 31}};
    Dataset rows = accountBalances(july);
    rows.setFilter(
        [](const RowView& row) { return row.text("KMBM").startsWith("2171") && !row.isEmpty("BNLJ_JF"); });
    // An account has the sum of those below it: 13 from 2171001002 less 4 from 2171001001 leaves
    // 9. 2171001002 itself is filtered out, having no BNLJ_JF.
    EXPECT_EQ(texts(rows, {"KMBM", "QCYE_DF", "BQFS_JF", "QMYE_DF", "BNLJ_DF"}),
              QStringList({"2171 13 4 9 13", "2171001 13 4 9 13", "2171001001 - 4 -4 -"}));
    // Lower accounts are not listed here. The row 99999 has the totals, equal on both sides: 50 +
    // 13 = 63 at the start and 50 + 9 = 59 at the end.
    EXPECT_EQ(
        texts(trialBalance(july), {"KMBM", "QCYE_JF", "QCYE_DF", "BQFS_JF", "BQFS_DF", "QMYE_JF", "QMYE_DF"}),
        QStringList(
            {"1001 63 - - 4 59 -", "2171 - 13 4 - - 9", "3101 - 50 - - - 50", "99999 63 63 4 4 59 59"}));
}

} // namespace
