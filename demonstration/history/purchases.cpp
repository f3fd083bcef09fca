// Orders in every state, a return that waits, and the records behind some of the deliveries. None of this
// moves stock or what is owed.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"

namespace {

const char buyer[] = "0007", storekeeper[] = "0006", pharmacist[] = "0002", manager[] = "0001";

void fillOrder(PurchaseOrder& order, const QStringList& drugs, double advance = 0) {
    order.startNew();
    enterHeader(order, {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", buyer}, {"JSFSBM", "02"}});
    for (const QString& drug : drugs)
        enterLine(order, drug, {{"SL", 30}});
    enterHeader(order, {{"YJS", advance}});
}

void order(const QStringList& drugs, double advance, bool isTerminated) {
    PurchaseOrder order;
    fillOrder(order, drugs, advance);
    enterHeader(order, {{"ZZ", isTerminated ? "T" : "F"}});
    audit(order);
}

void leaveForReview() {
    PurchaseOrder order;
    fillOrder(order, {"02010002", "02050001"});
    order.save(SaveMode::Button);
    PurchaseReturn back;
    back.startNew();
    enterHeader(
        back,
        {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", storekeeper}, {"JSFSBM", "02"}, {"BZ", "包装破损"}});
    enterLine(back, "01020002", {{"SL", 2}});
    back.save(SaveMode::Button);
}

// Note and acceptance of the first receipt that has this drug, on its day.
void recordDelivery(const QString& drug) {
    Database& database = *FormDM->MainConnection;
    const QString receipt = database.value("select min(ID) from RKD_MX where YPBM = ?", {drug}).toString();
    const QDate day =
        database.select("select RQ from RKD_ZB where ID = ?", {receipt}, "RKD_ZB").at(0).date("RQ");
    const bool isCold = database.value("select CCTJ from BM_YP where BM = ?", {drug}) == "冷藏";
    actAs(administrator, QDateTime(day, QTime(7, 30)), [&] {
        Arrival note(receivingNoteKind), acceptance(acceptanceKind);
        note.startNew();
        enterHeader(note, {{"BMBM", "01"},
                           {"JBRBM", storekeeper},
                           {"YSDW", "江州顺达物流"},
                           {"FHDD", "江州市"},
                           {"YSGJ", isCold ? "冷藏车" : "厢式货车"}});
        note.head().set("QYSJ", QDateTime(day, QTime(6, 0)));
        note.head().set("DHSJ", QDateTime(day, QTime(7, 20)));
        note.copyDocument({"RKD", "SL"}, receipt);
        for (int i = 0; i < note.lines.count() && isCold; ++i)
            enterCells(note, note.lines.at(i), {{"QYWD", 4}, {"DHWD", 5.5}});
        audit(note);
        acceptance.startNew();
        enterHeader(acceptance, {{"BMBM", "01"}, {"JBRBM", pharmacist}});
        acceptance.copyDocument(acceptanceKind.terms.sources.last(), note.number());
        audit(acceptance);
        for (const Document* copied : {&note, &acceptance})
            database.execute("update " + copied->header.table() + " set YY = 'T' where ID = ?",
                             {copied->number()});
    });
}

void acceptDelivery() {
    Arrival acceptance(acceptanceKind);
    acceptance.startNew();
    enterHeader(acceptance, {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", pharmacist}});
    enterLine(acceptance, "01020002",
              {{"SCPH", "A21220"}, {"YXQZ", FormDM->BusinessDate.addYears(2)}, {"SL", 40}});
    audit(acceptance);
}

void grantRights() {
    const auto keys = [](const QStringList& kinds, const QString& actions) {
        QStringList all;
        for (const QString& kind : kinds)
            for (const QChar action : actions)
                all << kind + action;
        return all;
    };
    const QStringList reviewed = keys({"DHD", "THD", "DBD", "XDD", "XSD", "XTD"}, "156");
    for (const char* employee : {manager, pharmacist}) {
        grantToEmployee(employee, "QX_CD", {"SPZX"});
        grantToEmployee(employee, "QX_DJ", reviewed);
        grantToEmployee(employee, "QX_QT", {"SEE_ALL_DJ"});
    }
    grantToGroup("药师", "QX_CD", {"CG_YSD"});
    grantToGroup("药师", "QX_DJ", keys({"YSD"}, "1234567"));
    grantToGroup("库管员", "QX_DJ", keys({"SHD", "RKD"}, "1256"));
}

void tell(Story& story) {
    story.atFirst(grantRights);
    story.daysAgo(20, "09:30", administrator, [] { order({"01090004"}, 0, true); });
    story.daysAgo(4, "09:30", administrator, [] { order({"01020002", "01040002", "02030002"}, 200, false); });
    story.daysAgo(1, "15:00", administrator, acceptDelivery);
    story.daysAgo(1, "16:00", administrator, leaveForReview);
    for (const char* drug : {"01060001", "01050004", "030001", "040001"})
        story.daysAgo(1, "18:00", administrator, [drug] { recordDelivery(drug); });
}

const Chapter chapter("purchases", tell);

} // namespace
