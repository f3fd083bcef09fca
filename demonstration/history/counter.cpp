// Two months at the counters: people buy household remedies at all hours, members among them, and now and
// then somebody brings something back. The two assistants of the main store earn a commission, and hand the
// till over to each other.
#include "core/rules/context.h"
#include "counter/shift.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"

#include <QRandomGenerator>

namespace {

const char earlyShift[] = "0004", lateShift[] = "0005", branch[] = "0010", branchKeeper[] = "0011";

// Only the rates are given, as addRows changes employees who are there already.
const QByteArray commissionRates = R"(
BM_YG	{"BM":"0004","TCL_JE":2}
BM_YG	{"BM":"0005","TCL_SL":0.1,"TCL_LR":3}
)";

const QStringList inMainStore = {"01020001", "01020002", "01020004", "01040002", "01040003", "01040004",
                                 "01050001", "01070001", "01080002", "01090004", "02010001", "02010002",
                                 "02020001", "02020002", "02030001", "02030002", "02050001", "040005"};
const QStringList inBranch = {"01020001", "01020002", "01070001", "02010001", "02010002", "02040001"};
// They have had money on their cards for eight weeks.
const QStringList withStoredValue = {"3010001", "3010002", "3010006", "3020001", "3020003"};
// None of these is in withStoredValue, so in next() a member from this list pays in cash or by
// deposit, not from a card.
const QStringList otherMembers = {"3010003", "3010004", "3010007", "3010010", "3020002"};

struct Purchase {
    QList<std::pair<QString, int>> drugs;
    QString member = {};
    PaidBy::Kind paidBy = PaidBy::Cash;
};

// The same customers come in every demonstration.
class Customers {
public:
    Purchase next(const QStringList& drugs, bool cardsAreFilled) {
        Purchase purchase;
        // One purchase in three has two lines, and one line in four a quantity of 2. turn_ runs on
        // across purchases and both lists of drugs; the remainder keeps it within the list at
        // hand, so 18 in a list of 18 starts again at its first drug.
        for (int line = oneIn(3) ? 2 : 1; line > 0; --line) // in turns, so that no shelf runs empty
            purchase.drugs.emplaceBack(drugs[turn_++ % drugs.size()], oneIn(4) ? 2 : 1);
        // One purchase in eight is paid from a card once the cards are filled, and leaves here. Of
        // the others a quarter belong to members and, independently, a third are paid by deposit.
        if (cardsAreFilled && oneIn(8))
            return {purchase.drugs, anyOf(withStoredValue), PaidBy::StoredValue};
        if (oneIn(4))
            purchase.member = anyOf(otherMembers);
        if (oneIn(3))
            purchase.paidBy = PaidBy::Deposit;
        return purchase;
    }
    // The upper hour is left out: 9 and 12 give times from 09:00 to 11:59.
    QString timeBetween(int from, int to) {
        return QTime(chance_.bounded(from, to), chance_.bounded(60)).toString("HH:mm");
    }
    bool oneIn(int count) { return chance_.bounded(count) == 0; }

private:
    QString anyOf(const QStringList& codes) { return codes[chance_.bounded(int(codes.size()))]; }

    // The fixed seed repeats the same sequence in each run. One more or one fewer draw anywhere
    // shifts all the draws that follow it, and with them the customers.
    QRandomGenerator chance_{1};
    int turn_ = 0;
};

QString sell(const Purchase& purchase) {
    return postCounterSale(purchase.paidBy, [&](Sale& sale) {
        if (!purchase.member.isEmpty())
            enterHeader(sale, {{"DWBM", purchase.member}});
        for (const auto& [drug, quantity] : purchase.drugs)
            enterLine(sale, drug, {{"XS", quantity}});
    });
}

void takeBack(const QString& sale) {
    SalesReturn back;
    back.startNew();
    enterHeader(back, {{"BMBM", "01"}, {"JSFSBM", "01"}});
    back.copySale(sale);
    // Entered only after copySale, so that XJS takes YJS as it stands with the copied goods.
    enterHeader(back, {{"XJS", back.head().value("YJS")}});
    audit(back);
}

void handOver(const QString& successor, double change) {
    Shift shift;
    // Up to the given change stays in the till: with 200, a QXJE of 350 leaves 200, one of 120
    // leaves 120, and a negative one 0. The change itself must not be negative, as std::clamp
    // needs its bounds in order.
    shift.head().set("BBYE", std::clamp(shift.head().number("QXJE"), 0.0, change));
    shift.handOver(successor);
}

void tellReturn(Story& story, int days, const Purchase& purchase) {
    // The sale's number exists only once the sale is played. The two steps share this pointer, and
    // the sale lies a day before the return, so the number is there when takeBack reads it.
    const auto number = std::make_shared<QString>();
    story.daysAgo(days + 1, "11:20", earlyShift, [=] { *number = sell(purchase); });
    story.daysAgo(days, "16:05", lateShift, [=] { takeBack(*number); });
}

void tell(Story& story) {
    story.atFirst([today = story.today()] { addRows(commissionRates, today); });
    Customers customers;
    for (int days = 60; days >= 0; --days) {
        const auto serve = [&](const char* employee, int from, int to, const QStringList& drugs) {
            // Drawn while the story is told and not when it is played, so the draws follow the
            // order of this loop. From 55 days ago on the cards count as filled; the chapter on
            // members has its first top-ups done by then.
            const Purchase purchase = customers.next(drugs, days < 56);
            story.daysAgo(days, customers.timeBetween(from, to), employee, [purchase] { sell(purchase); });
        };
        serve(earlyShift, 9, 12, inMainStore);
        serve(lateShift, 17, 21, inMainStore);
        // oneIn stands first so that a number is drawn every day, also in the last week, when the
        // sale takes place whatever it says.
        if (customers.oneIn(2) || days < 7)
            serve(earlyShift, 12, 15, inMainStore);
        if (customers.oneIn(2) || days < 7)
            serve(lateShift, 15, 19, inMainStore);
        if (days < 10) { // since then the branch has had goods
            serve(branch, 9, 14, inBranch);
            serve(branch, 14, 20, inBranch);
        }
        if (days == 0) // whose shifts are still on
            break;
        // The hours given to serve fit these times: the early shift's sales end before 15:00 and
        // the late shift's before 21:00. Whoever changes one has to look at the other.
        story.daysAgo(days, "15:00", earlyShift, [] { handOver(lateShift, 200); });
        story.daysAgo(days, "21:30", lateShift, [] { handOver(earlyShift, 200); });
        if (days < 10)
            story.daysAgo(days, "21:30", branch, [] { handOver(branchKeeper, 0); });
    }
    // Sold 39 days ago and brought back 38 days ago; the other two also come back the day after.
    tellReturn(story, 38, {{{"02020001", 1}}});
    tellReturn(story, 16, {{{"01040004", 2}}, "3010003"});
    tellReturn(story, 1, {{{"01020001", 1}}});
}

const Chapter chapter("counter", tell);

} // namespace
