// Finding one of 50,000 members, in their window and at the counter.
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/pager.h"
#include "core/ui/searchrow.h"
#include "masterdata/lookup/search.h"
#include "members/list/memberform.h"

#include <QCoreApplication>

namespace {

// The page size goes into the settings before the window is made, so each call opens with its own.
// Pending events are handled before it returns, so a timed opening includes them.
std::unique_ptr<QWidget> shownMembers(int pageSize) {
    FormDM->DefaultIni.set("FormHY", "PageSize", pageSize);
    std::unique_ptr<QWidget> window(memberWindow(nullptr));
    window->resize(1366, 768);
    window->show();
    QCoreApplication::processEvents();
    return window;
}

void measure(const AccountSet&) {
    // The lambda drops the returned window at once, so each run also pays for destroying it.
    const double opening = usualWait(3, [] { shownMembers(0); });
    print("all 50,000 members, without pages", opening / 1000, 2, "s");

    const auto window = shownMembers(200);
    Pager* pager = nullptr;
    SearchRow* search = nullptr;
    for (QWidget* child : window->findChildren<QWidget*>()) {
        pager = pager ? pager : dynamic_cast<Pager*>(child);
        search = search ? search : dynamic_cast<SearchRow*>(child);
    }

    Slowest slowest;
    slowest.add("first page", usualWait(3, [&] { pager->turned(1); }));
    // With 200 members a page it takes 250 pages; 249 would hold only 49,800 and fail.
    if (pager->pages() * pager->pageSize() < 50'000)
        throw Failure("The members aren't shown in pages.");
    slowest.add("last page", usualWait(3, [&] { pager->turned(pager->pages()); }));
    // The text is set outside the timing; what is timed is the direct call of the row's changed
    // handler.
    search->setText("王");
    slowest.add("surname", usualWait(3, search->changed));
    // The page count is read anew in each run, so this is the last page of what the surname found.
    slowest.add("its last page", usualWait(3, [&] { pager->turned(pager->pages()); }));
    const QString phone = "13920049999";
    search->setText(phone);
    slowest.add("phone", usualWait(3, search->changed));
    slowest.add("phone at the counter", usualWait(3, [&] {
                    if (FindPartners(phone, {}).count() != 1)
                        throw Failure("The counter doesn't find the member.");
                }));
    slowest.print("page or search of 50,000 members, slowest", 0.5);
}

const Measurement measurement("members", measure);

} // namespace
