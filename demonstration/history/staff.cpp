// Last month's wages are booked and paid, and the shop assistants sign in and out for a week.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "ledger/attendance/signs.h"
#include "ledger/payroll/payrollmonth.h"

namespace {

// Both the user under whom wages and signs are recorded and one of the employees whom bookWages
// counts as management.
const char accountant[] = "0008";

// Each row is a table's name, a tab and the fields as JSON. In GZ_SL every SX repeats the XX of
// the row before, and SSKCS joins the steps: 1500 at 3% is 45, and so is 1500 at 10% less 105. A
// change to one step therefore changes those after it.
const QByteArray setup = R"(
GZ_XM	{"LM":"F1","XH":1,"XM":"基本工资"}
GZ_XM	{"LM":"F2","XH":2,"XM":"岗位津贴"}
GZ_XM	{"LM":"F3","XH":3,"XM":"奖金"}
GZ_XM	{"LM":"K1","XH":4,"XM":"社会保险","KCXM":"T"}
GZ_SL	{"JS":1,"SX":0,"XX":1500,"SL":3,"SSKCS":0}
GZ_SL	{"JS":2,"SX":1500,"XX":4500,"SL":10,"SSKCS":105}
GZ_SL	{"JS":3,"SX":4500,"XX":9000,"SL":20,"SSKCS":555}
GZ_SL	{"JS":4,"SX":9000,"XX":35000,"SL":25,"SSKCS":1005}
GZ_SL	{"JS":5,"SX":35000,"XX":55000,"SL":30,"SSKCS":2755}
GZ_SL	{"JS":6,"SX":55000,"XX":80000,"SL":35,"SSKCS":5505}
GZ_SL	{"JS":7,"SX":80000,"XX":0,"SL":45,"SSKCS":13505}
KQ_BC	{"BM":"1","MC":"早班","SBSJ":"08:00","XBSJ":"15:00"}
KQ_BC	{"BM":"2","MC":"晚班","SBSJ":"14:30","XBSJ":"21:00"}
)";

void bookWages(const QDate& day) {
    PayrollMonth sheet(day);
    // Creates the lines that the loop fills; computing, auditing and accruing follow in this
    // order, once all amounts are in.
    sheet.extractEmployees();
    for (int i = 0; i < sheet.lines.count(); ++i) {
        const Row line = sheet.lines.at(i);
        const bool manages = QStringList{"0001", "0002", accountant}.contains(line.text("BM"));
        line.set("FYLX", manages ? "管理费用" : "营业费用");
        line.set("F1", manages ? 4200 : 2800);
        line.set("F2", manages ? 600 : 200);
        // Gives 100, 150, 200, 250 and then 100 again, so that neighbouring lines differ.
        line.set("F3", 100 + i % 4 * 50);
        line.set("K1", manages ? 441 : 294);
    }
    sheet.compute(true);
    sheet.audit();
    sheet.accrue();
}

void tellWeek(Story& story) {
    // The sign is captured by value because the action runs only when the story is played, long
    // after the argument is gone. The time recorded is the connection's at that moment, which is
    // the event's.
    const auto sign = [&](int days, const char* time, const Sign& what) {
        story.daysAgo(days, time, accountant, [what] { recordSign(what, FormDM->MainConnection->now()); });
    };
    // Most days are regular; single ones differ. Three days ago 0004 comes at 08:12 for a shift
    // from 08:00, five days ago he leaves at 14:35 instead of 15:00, and four days ago 0005 stays
    // until 21:48.
    for (int days = 7; days >= 1; --days) {
        sign(days, days == 3 ? "08:12" : "07:52", {"0004", "1"});
        sign(days, days == 5 ? "14:35" : "15:06", {"0004", "1", true});
        if (days == 2) {
            sign(days, "14:00", {"0005", "2", false, Sign::OnLeave, "看病"});
        } else if (days == 6) {
            sign(days, "17:00", {"0005", "2", false, Sign::Absent});
        } else {
            sign(days, "14:24", {"0005", "2"});
            sign(days, days == 4 ? "21:48" : "21:04", {"0005", "2", true});
        }
    }
}

void tell(Story& story) {
    // Going back by the day of the month gives the last day of the month before: 15 March less 15
    // days is the end of February.
    const QDate today = story.today(), monthEnd = today.addDays(-today.day());
    story.atFirst([today] { addRows(setup, today); });
    story.on(monthEnd, "22:40", accountant, [monthEnd] { bookWages(monthEnd); });
    // Wages are paid on the tenth, or today while that is still to come, since a future day is
    // refused. On 5 March it is the fifth.
    story.on(std::min(today, monthEnd.addDays(10)), "10:00", accountant,
             [monthEnd] { PayrollMonth(monthEnd).pay("1002"); });
    tellWeek(story);
}

const Chapter chapter("staff", tell);

} // namespace
