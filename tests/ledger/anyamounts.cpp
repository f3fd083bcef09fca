/*
 * Fills a demonstration account set with thirty days of random documents, turns them into vouchers
 * every ten days and checks that the books balance. Each document goes through post, which writes
 * header, payment and detail lines in one transaction; trade, settle and postAny merely choose
 * kinds and amounts for it. The amounts are odd on purpose but keep the sums that a real document
 * has, so an uneven voucher points at the rules that made it. The day must be set before anything
 * is posted, and the random numbers start from a fixed seed.
 */
#include "core/rules/accountsets.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/rounding.h"
#include "demonstration/demonstration.h"
#include "ledger/books/balances.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"
#include "tests/support/accountset.h"
#include "tests/support/refusal.h"

#include <QCoreApplication>

#include <random>

namespace {

// The demonstration pharmacy with its real receipts, and documents of all kinds with odd amounts.
class AnyAmounts : public OnBothDatabases {
protected:
    void SetUp() override {
        OnBothDatabases::SetUp();
        // A skip in the base class ends just its own SetUp, so it has to be looked at again here.
        if (IsSkipped())
            return;
        context.emplace(folder.path());
        openAccountSet(createAccountSet({.companyName = "测试",
                                         .engine = GetParam(),
                                         .server = testServer(database),
                                         .administratorPassword = "secret",
                                         .populate = makeDemonstrationBase}));
        logInAsAdministrator();
        // The same code as the first payment line in post, so that line counts as the default
        // method.
        FormDM->DefaultSettlementCode = "01";
    }
    void TearDown() override {
        // The context goes first because it holds the connection to the database that is dropped
        // next. After a skip no database was created, so there is nothing to drop.
        context.reset();
        if (!IsSkipped() && GetParam() == Database::Engine::Postgres)
            Database::openServer(testServer("postgres"))
                ->execute("drop database " + database + " with (force)");
    }

    Database& data() { return *FormDM->MainConnection; }
    // Both ends are included: any(0, 3) is zero in one of four draws, so "any(0, 3) ? 0 : x" gives
    // x in a quarter of the cases.
    int any(int from, int to) { return std::uniform_int_distribution(from, to)(random); }
    // Whole cents from 0.01 up to most, never zero.
    double money(int most) { return any(1, most * 100) / 100.0; }

    // An audited document that another program wrote.
    void post(const QString& kind, const QList<std::pair<QString, QVariant>>& fields, double paid = 0,
              const QList<std::pair<QString, double>>& details = {}) {
        // The tables are named after the kind: _ZB for the header, _JS for payments and _MX for
        // details. With paid at zero no payment lines are written, and without details no detail
        // lines.
        Dataset header = Dataset::ofTable(kind + "_ZB");
        const Row row = header.append();
        const QString id = QString("T%1").arg(++count, 6, 10, QChar(u'0'));
        QList<std::pair<QString, QVariant>> values = {
            {"ID", id},        {"RQ", day.startOfDay().addSecs(any(0, 86399))},
            {"SH", "T"},       {"ZY", kind},
            {"BMBM", "01"},    {"BMMC", "总店"},
            {"DWBM", "10001"}, {"DWMC", "供货商"},
            {"XJS", paid}};
        // Given fields come after the usual ones and so replace them. Fields that the table of
        // this kind lacks are passed over, which lets one list serve all kinds; addRow has no such
        // check, so its fields must exist.
        for (const auto& [field, value] : values + fields)
            if (row.has(field))
                row.set(field, value);
        // By two methods; the first keeps no account of its own.
        Dataset settlement, lines;
        if (paid != 0) {
            settlement = Dataset::ofTable(kind + "_JS");
            // The second line takes the remainder instead of a rounded share, so the two add up to
            // what was paid: 100 becomes 33.33 and 66.67.
            const double cash = RoundMoney(paid / 3);
            addRow(settlement, {{"ID", id}, {"XH", 1}, {"BM", "01"}, {"MC", "现金"}, {"JSJE", cash}});
            addRow(settlement, {{"ID", id},
                                {"XH", 2},
                                {"BM", "02"},
                                {"KM1BM", "1002"},
                                {"KMBM", "1002"},
                                {"KMQC", "银行存款"},
                                {"JSJE", paid - cash}});
        }
        if (!details.isEmpty())
            lines = Dataset::ofTable(kind + "_MX");
        for (const auto& [field, amount] : details)
            addRow(lines, {{"ID", id},
                           {"XH", lines.count() + 1},
                           {"KM1BM", "5501"},
                           {"KMBM", "5501"},
                           {"KMQC", "营业费用"},
                           {field, amount}});
        data().write([&](Transaction& transaction) {
            header.apply(transaction);
            if (paid != 0)
                settlement.apply(transaction);
            if (!details.isEmpty())
                lines.apply(transaction);
        });
    }
    static void addRow(Dataset& rows, const QList<std::pair<QString, QVariant>>& values) {
        const Row row = rows.append();
        for (const auto& [field, value] : values)
            row.set(field, value);
    }

    // Net amount and tax are rounded apart from the total, as prices of four decimals have it.
    void trade(const QString& kind) {
        // The reduction is zero in three of four cases and at most 1.00 otherwise. With a very
        // small total the amount due can fall below zero, as 0.50 less 0.80 does.
        const double total = money(500), reduced = any(0, 3) ? 0 : money(1),
                     due = RoundMoney(total - reduced);
        // A total of 100 gives net 88.50 and tax 11.50. In one of ten cases the tax is a cent
        // higher, so that net and tax make 100.01 against a total of 100. The cost is missing in
        // one of five.
        const double net = RoundMoney(total / 1.13), cost = any(0, 4) ? RoundMoney(net * 0.7) : 0;
        post(kind,
             {{"ZJE", net},
              {"ZSE", RoundMoney(total - net) + (any(0, 9) ? 0 : 0.01)},
              {"ZHJ", total},
              {"TJE", reduced},
              {"YJS", due},
              {"ZCB", cost}},
             any(0, 2)   ? due
             : any(0, 1) ? RoundMoney(due / 2)
                         : 0);
    }
    void settle(const QString& kind) {
        const double paid = money(300), reduced = any(0, 2) ? 0 : 0.5;
        // One in three is of the BJ sort and carries nothing but the amount paid; the reduction
        // drawn above isn't used for it.
        if (any(0, 2) == 0)
            return post(kind, {{"BJ", "T"}, {"ZJE", paid}}, paid);
        // YSE and YFE together make what was paid plus the reduction. With 100 paid, 0.50 reduced
        // and -3 in YSE, YFE becomes 103.50, so one part can exceed the whole.
        const double other = any(0, 1) ? RoundMoney(paid / 4) : -3;
        post(kind,
             {{"ZJE", paid}, {"TJE", reduced}, {"YSE", other}, {"YFE", RoundMoney(paid + reduced - other)}},
             paid);
    }
    void postAny() {
        const QString cash = "1001", bank = "1002";
        const double amount = money(200), gift = any(0, 1) ? 0 : money(20);
        // Numbers 0 to 14 have a case of their own; 15 and 16 both fall to the default, which
        // makes the trade documents a little more frequent.
        switch (any(0, 16)) {
        case 0:
            return post("DHD", {{"YJS", amount}}, amount);
        case 1:
            return post("XDD", {{"YJS", amount}}, amount);
        case 2:
            // ZCE is the difference of the two amounts: ZJE less ZCB is always -5. About half of
            // these are unconfirmed, with QR at F.
            return post("DBD", {{"DRBMBM", "02"},
                                {"DCBMBM", "01"},
                                {"ZJE", amount},
                                {"ZCB", amount + 5},
                                {"ZCE", -5},
                                {"QR", any(0, 1) ? "T" : "F"}});
        case 3:
            return post("PDD", {{"ZJE", any(0, 1) ? amount : -amount}});
        case 4:
            return post("TZD", {{"ZJE", -amount}});
        case 5:
            return post("ASS", {{"FY", amount}});
        case 6:
            return settle("SKD");
        case 7:
            return settle("FKD");
        case 8:
            return post("HXD", {{"LX", QString::number(any(0, 4))}, {"ZJE", amount}});
        case 9:
            return post("CZD", {{"HJ", amount + gift}, {"ZS", gift}}, amount);
        case 10:
            // The two details add up to the header. Even when something is paid, 7 stays unpaid,
            // so a voucher needs a further account for the rest.
            return post("SRD", {{"ZJE", amount + 7}}, any(0, 1) ? amount : 0, {{"JE", amount}, {"JE", 7}});
        case 11:
            return post("ZCD", {{"ZJE", amount + 7}}, any(0, 1) ? amount : 0, {{"JE", amount}, {"JE", 7}});
        case 12:
            return post("ZZD", {{"JE", amount},
                                {"ZR_KM1BM", bank},
                                {"ZR_KMBM", bank},
                                {"ZC_KM1BM", cash},
                                {"ZC_KMBM", cash}});
        case 13:
            return post("FSD", {{"ZJE", amount}}, amount, {{"DTX", amount}});
        case 14:
            return post("TXD", {{"ZJE", amount}, {"KM1BM", "5502"}, {"KMBM", "5502"}}, 0, {{"XTX", amount}});
        default:
            return trade(QStringList{"XSD", "XTD", "THD"}[any(0, 2)]);
        }
    }
    // Makes vouchers of everything up to a day; answers what went wrong.
    QString make(const QDate& day) {
        // One set of numbers serves all kinds of this run, so they draw from the same sequence.
        VoucherNumbers numbers(VoucherWriter::Generator, day);
        const Dataset kinds = voucherKinds();
        for (int i = 0; i < kinds.count(); ++i) {
            const QString refusal = refusalOf([&] {
                makeVouchers(*voucherRule(kinds.at(i).text("ShortName")), kinds.at(i).text("FullName"), day,
                             numbers);
            });
            // Stops at the first kind that refuses and puts its short name in front, so a failed
            // comparison shows where to look.
            if (!refusal.isEmpty())
                return kinds.at(i).text("ShortName") + ": " + refusal;
        }
        return {};
    }
    int unbalanced() {
        // A side without amounts sums to null, and a comparison with null would let that voucher
        // slip through, hence the coalesce. Rounding to four decimals removes the noise of adding
        // binary fractions.
        return data()
            .value("select count(*) from (select ID from JZPZ_MX group by ID "
                   "having round(sum(coalesce(JFJE, 0)) - sum(coalesce(DFJE, 0)), 4) <> 0) as uneven")
            .toInt();
    }
    static void expectEven(const Period& period) {
        const Dataset rows = trialBalance(period);
        // The last row of a trial balance holds the totals. Opening balance, movement and closing
        // balance must each agree between the two sides.
        const RowView total = rows.at(rows.count() - 1);
        for (const char* of : {"QCYE", "BQFS", "QMYE"})
            EXPECT_EQ(total.number(of + QString("_JF")), total.number(of + QString("_DF"))) << of;
    }

    // Declared before context, so the folder is removed after the context that works in it has
    // been destroyed.
    QTemporaryDir folder;
    std::optional<TFormDM> context;
    // The process number keeps test processes that run at the same time from sharing a database.
    const QString database = QString("month_%1").arg(QCoreApplication::applicationPid());
    std::mt19937 random{20260131};
    QDate day;
    int count = 0;
};
INSTANTIATE_ON_BOTH(AnyAmounts);

TEST_P(AnyAmounts, WhateverWasPostedTheBooksBalance) {
    const QDate today = FormDM->BusinessDate, first(today.year(), 1, 1);
    const Period year{first, QDate(today.year(), 12, 31)};
    // The demonstration data are booked first, so that a later refusal comes from the documents
    // posted below.
    ASSERT_EQ(make(today), ""); // of the receipts
    for (int i = 0; i < 30; ++i) {
        day = first.addDays(i);
        for (int documents = any(3, 9); documents > 0; --documents)
            postAny();
        // True for i = 9, 19 and 29. The last of these is the last day posted, so no document may
        // remain unbooked afterwards.
        if (i % 10 == 9) {
            EXPECT_EQ(make(day), "");
        }
    }
    // Guards against a pass on empty books, which would balance too.
    EXPECT_GT(data().value("select count(*) from JZPZ_ZB").toInt(), 150);
    EXPECT_EQ(unbalanced(), 0);
    for (const VoucherRule& rule : voucherRules())
        EXPECT_EQ(data().value("select count(*) from " + rule.kind + "_ZB where " + unbooked(rule)), 0)
            << rule.kind.toStdString();
    expectEven({first, first.addDays(9)});
    // The second ten days open with a balance carried over from the first, which the first period
    // can't test.
    expectEven({first.addDays(10), first.addDays(19)});
    expectEven(year);
}

} // namespace
