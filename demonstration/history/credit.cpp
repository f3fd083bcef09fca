// Two clinics buy on credit. One has paid a part and is late with the rest; the other paid in advance. A
// supplier gets some of what he is owed.
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "sales/sale.h"
#include "settlement/paymentdocument.h"
#include "settlement/writeoff.h"

namespace {

const char manager[] = "0001", accountant[] = "0008", late[] = "2010001", prompt[] = "2010002";

void sellOnCredit(const char* customer, int quantity) {
    Sale sale;
    sale.startNew();
    enterHeader(sale,
                {{"DWBM", customer}, {"BMBM", "01"}, {"JBRBM", "0004"}, {"JSFSBM", "02"}, {"SKQX", 30}});
    enterLine(sale, "040005", {{"XS", quantity}});
    // Entered after the goods, when there is an amount to pay, so that none of it is paid at the
    // sale.
    enterHeader(sale, {{"XJS", 0}});
    audit(sale);
}

void pay(const PaymentKind& kind, const char* partner, double amount, bool inAdvance = false) {
    PaymentDocument payment(kind);
    payment.startNew();
    enterHeader(payment,
                {{"BJ", inAdvance ? "T" : "F"}, {"DWBM", partner}, {"JSFSBM", "02"}, {"ZJE", amount}});
    // An ordinary payment is spread over what is open before it is audited. One in advance is left
    // unallocated, for useTheAdvance to set against a later sale.
    if (!inAdvance)
        payment.allocate();
    audit(payment);
}

void useTheAdvance() {
    WriteOff writeOff;
    writeOff.startNew();
    enterHeader(writeOff, {{"LX", "0"}, {"DWBM", prompt}});
    writeOff.AutoAllocateWriteOff(2);
    audit(writeOff);
}

void tell(Story& story) {
    // With 30 in SKQX, the sale of 50 days ago is past its term and the one of 20 days ago is not.
    // The advance of day 25 and the sale of day 20 must both come before the write-off of day 18,
    // which joins them.
    story.daysAgo(50, "11:00", manager, [] { sellOnCredit(late, 40); });
    story.daysAgo(25, "09:30", accountant, [] { pay(receiptKind, prompt, 500, true); });
    story.daysAgo(20, "11:00", manager, [] { sellOnCredit(prompt, 20); });
    story.daysAgo(18, "09:30", accountant, useTheAdvance);
    story.daysAgo(13, "09:30", accountant, [] { pay(receiptKind, late, 50); });
    story.daysAgo(8, "09:30", accountant, [] { pay(paymentKind, "1010001", 3000); });
}

const Chapter chapter("credit", tell);

} // namespace
