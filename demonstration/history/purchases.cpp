// Orders in every state, a return that is done and one that waits, and the records behind some of the
// deliveries.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "documents/sources.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"

namespace {

const char buyer[] = "0007", storekeeper[] = "0006", pharmacist[] = "0002", manager[] = "0001";

// Fills an order but neither saves nor audits it, so the caller chooses between a finished order
// and a waiting one. It starts the document itself and has to be given a fresh one. The advance is
// typed last, when all the lines are in, and is 0 unless the caller gives another.
void fillOrder(PurchaseOrder& order, const QStringList& drugs, double advance = 0) {
    order.startNew();
    enterHeader(order, {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", buyer}, {"JSFSBM", "02"}});
    for (const QString& drug : drugs)
        enterLine(order, drug, {{"SL", 30}});
    enterHeader(order, {{"YJS", advance}});
}

// An order that is audited at once. Whether it is terminated is settled before the audit, so the
// audited document already carries it.
void order(const QStringList& drugs, double advance, bool isTerminated) {
    PurchaseOrder order;
    fillOrder(order, drugs, advance);
    enterHeader(order, {{"ZZ", isTerminated ? "T" : "F"}});
    audit(order);
}

// Like fillOrder, it leaves the last step to the caller: sendBack audits the return and
// leaveForReview only saves it.
void fillReturn(PurchaseReturn& back, const QString& drug) {
    back.startNew();
    enterHeader(
        back,
        {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", storekeeper}, {"JSFSBM", "02"}, {"BZ", "包装破损"}});
    enterLine(back, drug, {{"SL", 2}});
}

void sendBack() {
    PurchaseReturn back;
    fillReturn(back, "01010001");
    audit(back);
}

void leaveForReview() {
    PurchaseOrder order;
    fillOrder(order, {"02010002", "02050001"});
    order.save(SaveMode::Button);
    PurchaseReturn back;
    fillReturn(back, "01020002");
    back.save(SaveMode::Button);
}

// Note and acceptance of the first receipt that has this drug, on its day.
void recordDelivery(const QString& drug) {
    Database& database = *FormDM->MainConnection;
    // The receipt is already there, and its note and acceptance are made up afterwards. The
    // smallest ID stands for the first receipt. A drug that was never received gives an empty ID,
    // and the at(0) below would then have no row to take, so each drug in tell must have a
    // receipt.
    const QString receipt = database.value("select min(ID) from RKD_MX where YPBM = ?", {drug}).toString();
    const QDate day =
        database.select("select RQ from RKD_ZB where ID = ?", {receipt}, "RKD_ZB").at(0).date("RQ");
    // Decides both the vehicle and whether temperatures are typed, so a chilled drug gets a
    // refrigerated van and readings, and others get a plain van and none.
    const bool isCold = database.value("select CCTJ from BM_YP where BM = ?", {drug}) == "冷藏";
    // Replaces the time of the surrounding event with half past seven on the day of the receipt,
    // so that the note and the acceptance bear that date. The two times set below, 6:00 and 7:20,
    // lie before it and must stay in that order.
    actAs(AdministratorCode, QDateTime(day, QTime(7, 30)), [&] {
        Arrival note(receivingNoteKind), acceptance(acceptanceKind);
        note.startNew();
        enterHeader(note, {{"BMBM", "01"},
                           {"JBRBM", storekeeper},
                           {"YSDW", "江州顺达物流"},
                           {"FHDD", "江州市"},
                           {"YSGJ", isCold ? "冷藏车" : "厢式货车"}});
        note.head().set("QYSJ", QDateTime(day, QTime(6, 0)));
        note.head().set("DHSJ", QDateTime(day, QTime(7, 20)));
        note.copyDocument({"RKD", "SL", false, true}, receipt);
        // isCold is part of the condition, so for other drugs the loop ends before its first
        // round. It follows the copy because the lines come from the receipt.
        for (int i = 0; i < note.lines.count() && isCold; ++i)
            enterCells(note, note.lines.at(i), {{"QYWD", 4}, {"DHWD", 5.5}});
        audit(note);
        acceptance.startNew();
        enterHeader(acceptance, {{"BMBM", "01"}, {"JBRBM", pharmacist}});
        // The acceptance is copied from the note, which must be audited by now and have its
        // number. The source is the last one among the terms of the acceptance kind.
        acceptance.copyDocument(acceptanceKind.terms.sources.last(), note.number());
        audit(acceptance);
        // Closes the chain: the receipt now names the acceptance as its source, as if it had been
        // made from it, so the papers read note, acceptance, receipt. It needs the number of the
        // finished acceptance and therefore comes last.
        database.write([&](Transaction& transaction) {
            replaceSource(transaction, "RKD", receipt, "YSD", acceptance.number());
        });
    });
}

// An acceptance typed by hand, with no note behind it. The expiry is two years after the business
// date of the event, so the batch is in date whenever the demonstration is built.
void acceptDelivery(const QString& supplier, const QString& drug, const QString& batch, int quantity) {
    Arrival acceptance(acceptanceKind);
    acceptance.startNew();
    enterHeader(acceptance, {{"DWBM", supplier}, {"BMBM", "01"}, {"JBRBM", pharmacist}});
    enterLine(acceptance, drug,
              {{"SCPH", batch}, {"YXQZ", FormDM->BusinessDate.addYears(2)}, {"SL", quantity}});
    audit(acceptance);
}

const char herbalist[] = "1020001", crudeDrug[] = "030015";

// One row for addRows: the table name, a tab and the JSON. The tab stands in an ordinary literal
// because a raw one would keep the backslash and the letter. The code and the supplier repeat
// crudeDrug and herbalist and have to agree with them.
const QByteArray newCrudeDrug =
    "BM_YP\t"
    R"({"BM":"030015","MC":"三七","TYMC":"三七","JP":"SQ","GG":"40头","CDMC":"云南","JLDW":"克","MJSL":1000,)"
    R"("SCCJ":"云岭道地药材有限公司","LB":"03","JYFL":"中药材","YSSX":"中药材","CCTJ":"常温","YXQX":1095,)"
    R"("JXQX":90,"BYFS":"重点养护","RT":0,"JJ":0.3,"GZJ":0.3,"PFJ":0.4,"LSJ":0.6,"HYJ":0.6,)"
    R"("GHSBM":"1020001","GHSMC":"云岭道地药材有限公司"})";

// fillOrder is of no use here because it fixes both the supplier and a quantity of 30. The order
// contains crudeDrug, so newCrudeDrug must be added first. Its 2000 is the quantity that
// acceptDelivery takes in four days later.
void orderHerbs() {
    PurchaseOrder order;
    order.startNew();
    enterHeader(order, {{"DWBM", herbalist}, {"BMBM", "01"}, {"JBRBM", buyer}, {"JSFSBM", "02"}});
    for (const char* drug : {"030001", "030008", crudeDrug})
        enterLine(order, drug, {{"SL", 2000}});
    audit(order);
}

void grantRights() {
    // Joins each kind with each single character of the actions: DHD and THD with "156" give DHD1,
    // DHD5, DHD6, THD1, THD5 and THD6. The six kinds below thus make 18 keys. An action of two
    // digits could not be written this way.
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
    story.daysAgo(20, "09:30", AdministratorCode, [] { order({"01090004"}, 0, true); });
    story.daysAgo(4, "09:30", AdministratorCode, [] {
        order({"01020002", "01040002", "02030002"}, 200, false);
    });
    story.atFirst([today = story.today()] { addRows(newCrudeDrug, today); });
    story.daysAgo(8, "11:20", AdministratorCode, sendBack);
    story.daysAgo(5, "10:10", AdministratorCode, orderHerbs);
    story.daysAgo(1, "14:30", AdministratorCode,
                  [] { acceptDelivery(herbalist, crudeDrug, "Y21215", 2000); });
    story.daysAgo(1, "15:00", AdministratorCode, [] { acceptDelivery("10001", "01020002", "A21220", 40); });
    story.daysAgo(1, "16:00", AdministratorCode, leaveForReview);
    // The drug is captured by value, so each event keeps its own code and does not depend on the
    // loop variable. The hour given here hardly matters, since recordDelivery moves to the day of
    // the receipt.
    for (const char* drug : {"01060001", "01050004", "030001", "040001"})
        story.daysAgo(1, "18:00", AdministratorCode, [drug] { recordDelivery(drug); });
}

const Chapter chapter("purchases", tell);

} // namespace
