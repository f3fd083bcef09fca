// Orders, a return and a delivery on its way to the shelf. Stock and payables stay as they are.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"

namespace {

constexpr char buyer[] = "0007", storekeeper[] = "0006", inspector[] = "0002";

// Shared by orders, returns and arrivals. The handler is whoever is acting, so the employee named
// in the event decides it. The way of payment is typed only if the document's header has that
// column, since not every kind passed in needs to have one.
void begin(PurchaseDocument& document) {
    document.startNew();
    enterHeader(document, {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", FormDM->UserCode}});
    if (document.header.has("JSFSBM"))
        enterHeader(document, {{"JSFSBM", "02"}});
}

void order(const QString& drug, const Typed& header, bool audited) {
    PurchaseOrder order;
    begin(order);
    enterLine(order, drug, {{"SL", 40}});
    // The extra fields come after the line, so an advance such as YJS = 100 is typed into an order
    // that already has its goods. They also come last, so they can replace what begin has filled
    // in.
    enterHeader(order, header);
    audited ? audit(order) : order.save(SaveMode::Button);
}

// Takes the document of the source kind with the latest RQ and marks it YY = 'T' after copying.
// The header is begun before the copy. There must be at least one such document, because an empty
// number is not caught here.
void copyLatest(PurchaseDocument& document, const CopySource& source) {
    Database& database = *FormDM->MainConnection;
    const QString number =
        database.value("select ID from " + source.kind + "_ZB order by RQ desc limit 1").toString();
    begin(document);
    document.copy(source, number);
    database.execute("update " + source.kind + "_ZB set YY = 'T' where ID = ?", {number});
}

void tell(Story& story) {
    story.atFirst([] {
        for (const char* reviewer : {"0001", inspector})
            grantToEmployee(reviewer, "QX_CD", {"SPZX"});
        grantToEmployee(inspector, "QX_DJ", {"DHD1", "DHD6", "THD1", "THD6"});
        for (const char* acceptor : {inspector, "0003", "0011"})
            grantToEmployee(acceptor, "QX_CD", {"CG_YSD"});
    });
    story.daysAgo(9, "10:00", buyer, [] { order("01020001", {{"ZZ", "T"}, {"BZ", "供货商缺货"}}, true); });
    story.daysAgo(3, "10:00", buyer, [] { order("01010004", {{"YJS", 100}}, true); });
    // The note has to come before the acceptance an hour later, which copies the newest document
    // of its own source kind. The production date counts from the story's today, captured by
    // value, and not from the day of the delivery: 40 days before today is 39 days before this
    // event.
    story.daysAgo(1, "09:00", storekeeper, [today = story.today()] {
        ReceivingNote note;
        copyLatest(note, note.sources().last());
        enterHeader(note, {{"YSGJ", "厢式货车"}});
        enterCells(note, note.lines.at(0),
                   {{"SCPH", "C26101"}, {"SCRQ", today.addDays(-40)}, {"QYWD", 16}, {"DHWD", 18}});
        audit(note);
    });
    story.daysAgo(1, "10:00", inspector, [] {
        Acceptance acceptance;
        copyLatest(acceptance, acceptance.sources().last());
        enterCells(acceptance, acceptance.lines.at(0), {{"CY_SL", 3}, {"CY_HG", 3}});
        audit(acceptance);
    });
    // Both documents are saved and not audited, so the order and the return are left waiting.
    story.daysAgo(1, "15:00", buyer, [] {
        order("01020001", {}, false);
        PurchaseReturn back;
        begin(back);
        enterLine(back, "01010004", {{"SL", 1}});
        back.save(SaveMode::Button);
    });
}

const Chapter chapter("purchase", tell);

} // namespace
