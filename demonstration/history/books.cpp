// The accountant books the capital, makes the vouchers of each month that is over, and closes it.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "ledger/books/carryforward.h"
#include "ledger/books/voucher.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"

namespace {

const char accountant[] = "0008";

const QByteArray summariesAndTemplates = R"(
BM_ZY	{"BM":"01","MC":"提取现金","JP":"TQXJ"}
BM_ZY	{"BM":"02","MC":"现金存入银行","JP":"XJCRYH"}
BM_ZY	{"BM":"03","MC":"缴纳税金","JP":"JNSJ"}
BM_ZY	{"BM":"04","MC":"收到投资款","JP":"SDTZK"}
BM_PZMB	{"BM":"001","MC":"提取现金","ZY":"提取现金"}
JZPZ_MB	{"BM":"001","XH":1,"KM1BM":"1001","KMBM":"1001","KMQC":"现金"}
JZPZ_MB	{"BM":"001","XH":2,"KM1BM":"1002","KMBM":"1002","KMQC":"银行存款"}
BM_PZMB	{"BM":"002","MC":"缴纳增值税","ZY":"缴纳税金"}
JZPZ_MB	{"BM":"002","XH":1,"KM1BM":"2171","KM2BM":"2171001","KMBM":"2171001","KMQC":"应交税金 - 增值税"}
JZPZ_MB	{"BM":"002","XH":2,"KM1BM":"1002","KMBM":"1002","KMQC":"银行存款"}
)";

void bookCapital() {
    Voucher voucher;
    voucher.startNew();
    // Each entry names an account, the column for its side and the amount. The sides agree, 20000
    // + 480000 against 500000, and must go on doing so if an amount is changed.
    for (const auto& [account, side, amount] :
         {std::tuple("1001", "JFJE", 20000), {"1002", "JFJE", 480000}, {"3101", "DFJE", 500000}})
        enterCells(voucher, voucher.appendLine(), {{"ZY", "收到投资款"}, {"KMBM", account}, {side, amount}});
    audit(voucher);
}

// As in the generator's window, a kind that can't be booked doesn't hold up the others.
void makeAllVouchers(const QDate& day) {
    // One numbering object serves all the kinds of the day, so it is made outside the loop.
    VoucherNumbers numbers(VoucherWriter::Generator, day);
    const Dataset kinds = voucherKinds();
    for (int i = 0; i < kinds.count(); ++i) {
        const QString title = kinds.at(i).text("FullName");
        try {
            // Only a Failure is caught and logged; any other exception ends the whole run.
            makeVouchers(*voucherRule(kinds.at(i).text("ShortName")), title, day, numbers);
        } catch (const Failure& failure) {
            qWarning().noquote() << "根据[" + title + "]编制记帐凭证失败！" << failure.text();
        }
    }
}

void keepBooks(const QDate& beginning, const QDate& today) {
    addRows(summariesAndTemplates, today);
    // The start of the books is written before anything is booked, and before the loop below asks
    // for the accounting period, which it dereferences without a test.
    FormDM->MainConnection->execute("update GG_XTBL set QYBJ = 'T', QYND = ?, QYYF = ?, DQYF = ?",
                                    {beginning.year(), beginning.month(), beginning.month()});
    actAs(accountant, QDateTime(beginning, QTime(8, 0)), bookCapital);
    // The period is asked for again after each round, so the loop moves on only because
    // carryForward closes the month. With a beginning in January and today 5 March, January and
    // February are closed; March, which ends after today, stays open. A month that ends today
    // stays open too.
    for (Period month = *accountingPeriod(); month.to < today; month = *accountingPeriod())
        actAs(accountant, QDateTime(month.to, QTime(23, 30)), [&] {
            // The month's vouchers come first, so that their amounts are there when profit and
            // loss is carried forward.
            makeAllVouchers(month.to);
            carryForward(month, "转", QString("结转%1月份损益").arg(month.to.month()));
        });
}

// Last of all: a document that has its voucher can't be unaudited in another chapter.
void tell(Story& story) {
    // The beginning is known only when the first steps are played, while this function merely
    // plans them. The shared pointer carries the date from that step to the last one, long after
    // this function has returned.
    const auto beginning = std::make_shared<QDate>();
    story.atFirst([=] { *beginning = FormDM->MainConnection->now().date(); });
    story.atLast([=, today = story.today()] { keepBooks(*beginning, today); });
}

const Chapter chapter("books", tell);

} // namespace
