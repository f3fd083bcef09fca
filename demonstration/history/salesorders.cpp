// A clinic orders more than there is, which goes on a replenishment list; another order waits for its audit.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "sales/orders/salesorder.h"
#include "sales/replenishment/replenishment.h"

namespace {

// Leaves the order unsaved with its header and one line of 10; what becomes of it is up to the
// caller. The line is returned so that its quantity can still be changed.
Row begin(SalesOrder& order, const QString& customer, const QString& drug) {
    order.startNew();
    enterHeader(order,
                {{"DWBM", customer}, {"BMBM", "01"}, {"JBRBM", "0004"}, {"LX", "批发"}, {"JSFSBM", "02"}});
    return enterLine(order, drug, {{"SL", 10}});
}

void orderTooMuch() {
    SalesOrder order;
    const Row line = begin(order, "2010001", "02030002");
    // The quantity is taken from the line's own KYSL and not fixed, so it exceeds that field
    // whatever earlier events left: with 50 there, 70 are ordered.
    enterCells(order, line, {{"SL", line.number("KYSL") + 20}});
    enterHeader(order, {{"YJS", 100}});
    audit(order);
    Replenishment list;
    list.startNew();
    // Comes after the order's audit and takes the same order object.
    list.takeShortfall(order);
    audit(list);
}

void leaveForReview() {
    SalesOrder order;
    begin(order, "2010002", "02010002");
    // Saved without an audit, so the order is still waiting when the story ends.
    order.save(SaveMode::Button);
}

void grantRights() {
    for (const char* group : {"收银员", "药师"})
        grantToGroup(group, "QX_DJ", {"BHD1", "BHD2"});
}

void tell(Story& story) {
    // Rights are played before dated events, wherever this call stands.
    story.atFirst(grantRights);
    story.daysAgo(1, "16:30", AdministratorCode, orderTooMuch);
    story.daysAgo(1, "16:40", AdministratorCode, leaveForReview);
}

const Chapter chapter("salesorders", tell);

} // namespace
