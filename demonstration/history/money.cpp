// The accountant pays the rent for a year and the bill for water and electricity, and takes cash to the bank.
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "settlement/accountdocument.h"
#include "settlement/amortisation.h"
#include "settlement/moneytransfer.h"
#include "settlement/paymentdocument.h"

namespace {

const char accountant[] = "0008", rent[] = "5502002", utilities[] = "5502003", prepaidRent[] = "1301001";

const QByteArray accounts = R"(
BM_KM	{"ID":"5502,5502002","BM":"5502002","MC":"房租","QC":"管理费用 - 房租","FL":"5502","CC":1,"FX":"借"}
BM_KM	{"ID":"5502,5502003","BM":"5502003","MC":"水电费","QC":"管理费用 - 水电费","FL":"5502","CC":1,"FX":"借"}
BM_KM	{"ID":"1301,1301001","BM":"1301001","MC":"预付房租","QC":"待摊费用 - 预付房租","FL":"1301","CC":1,"FX":"借"}
)";

// Each call makes one document with a single line. The name of the amount column comes from
// kind.amount, so the same code serves prepaid, expense and income kinds, and a kind must name a
// column that its lines have. The header is typed before the line, and the line that is current
// after startNew is used, so none is appended.
void postOneLine(const AccountKind& kind, const char* account, double amount, const char* method,
                 const char* remark) {
    AccountDocument document(kind);
    document.startNew();
    enterHeader(document, {{"BMBM", "01"}, {"JBRBM", accountant}, {"JSFSBM", method}});
    enterCells(document, document.lines.current(),
               {{"KMBM", account}, {kind.amount, amount}, {"BZ", remark}});
    audit(document);
}

// One month's share of the year's rent: 12000 / 12 = 1000. If the prepayment in tell changes, this
// amount has to change with it. It is charged to the rent account itself, while the prepayment
// went to prepaidRent.
void amortiseOneMonth() {
    Amortisation month;
    month.startNew();
    enterHeader(month, {{"KMBM", rent}});
    enterCells(month, month.lines.current(), {{"XTX", 1000}});
    audit(month);
}

void takeCashToTheBank() {
    MoneyTransfer transfer;
    transfer.startNew();
    enterHeader(transfer, {{"ZC_KMBM", "1001"}, {"ZR_KMBM", "1002"}, {"JE", 500}, {"BZ", "营业款存入银行"}});
    audit(transfer);
}

// It waits to be written off against what he has delivered.
void payInAdvance() {
    PaymentDocument advance(paymentKind);
    advance.startNew();
    enterHeader(advance, {{"BJ", "T"}, {"DWBM", "1010003"}, {"JSFSBM", "02"}, {"ZJE", 2000}});
    audit(advance);
}

void tell(Story& story) {
    // The accounts have to exist before the first document names them, so they are added ahead of
    // the dated events. Account 5301, used for the waste cartons below, is not among them and must
    // already be there.
    story.atFirst([today = story.today()] { addRows(accounts, today); });
    story.daysAgo(45, "10:00", accountant,
                  [] { postOneLine(prepaidKind, prepaidRent, 12000, "02", "全年房租"); });
    story.daysAgo(15, "10:00", accountant, amortiseOneMonth);
    story.daysAgo(12, "11:00", accountant,
                  [] { postOneLine(expenseKind, utilities, 386.4, "02", "上月水电费"); });
    story.daysAgo(9, "15:00", accountant, [] { postOneLine(incomeKind, "5301", 60, "01", "废纸箱"); });
    story.daysAgo(6, "10:30", accountant, payInAdvance);
    story.daysAgo(3, "16:00", accountant, takeCashToTheBank);
}

const Chapter chapter("money", tell);

} // namespace
