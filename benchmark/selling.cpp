// The till must not grow slower with the years: the large account set against the demonstration pharmacy.
#include "benchmark/measurement.h"
#include "benchmark/slowline.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "counter/checkout.h"
#include "counter/countersaleform.h"
#include "demonstration/acting.h"
#include "demonstration/demonstration.h"
#include "sales/salepayment.h"

#include <QLineEdit>
#include <QTest>

namespace {

using namespace std::chrono_literals;
// Each turn scans 10 drugs and makes 8 sales of 5 lines, and takeTurn drops the first of both.
// Four turns leave 36 scans and 28 sales for each account set.
constexpr int Turns = 4, Scans = 10, Sales = 8;

// In milliseconds, gathered over all turns of one account set.
struct Waits {
    QList<double> scans, sales;
};

// Has to come before barCodes, scan and sell: they take no account set and work on the one entered
// last.
void enter(const AccountSet& set) {
    openAccountSet(set);
    logInAsAdministrator();
}

// From all over the shelves, and others in each turn where there are enough.
QStringList barCodes(int count, int turn) {
    // The conditions in "having" hold for every stock row of a bar code: even its smallest KYSL
    // must exceed 15 and its earliest YXQZ lie more than a year ahead. The order by TM keeps the
    // choice the same from call to call, so that the turn can shift it.
    const Dataset drugs = FormDM->MainConnection->select(
        "select y.TM from BM_YP y join KC_KCDTB k on k.YPBM = y.BM where k.BMBM = ? and y.TM <> '' "
        "and y.YPLX like '%非处方药' and y.TSFL = '' and y.JG_FLAG = 'F' and y.QY_FLAG = 'T' group by y.TM "
        "having min(k.KYSL) > 15 and min(k.YXQZ) > ? and max(k.ZT) = 0 order by y.TM",
        {FormDM->UserDeptCode, FormDM->BusinessDate.addYears(1)});
    if (drugs.count() < Scans)
        throw Failure("There are too few drugs to sell.");
    QStringList codes;
    // Spreads the picks evenly and shifts them by the turn. With 100 drugs, 10 codes and turn 1
    // the step is 10, which picks rows 1, 11 and so on to 91. With 30 drugs and 40 codes the step
    // is 1, and the remainder starts again from the first row.
    for (int i = 0; i < count; ++i)
        codes << drugs.at((i * std::max(1, drugs.count() / count) + turn) % drugs.count()).text("TM");
    return codes;
}

// From the Enter of a scan until the drug is on the screen.
QList<double> scan(const QStringList& codes) {
    TFormXS_XSD_POS form(nullptr);
    form.setAttribute(Qt::WA_DeleteOnClose, false);
    form.resize(1366, 768);
    form.show();
    form.begin({});
    auto* box = form.findChild<QLineEdit*>("Edit_Codebar");
    QList<double> waits;
    for (const QString& code : codes) {
        // Only the key is timed, not the filling of the box.
        box->setText(code);
        waits << usualWait(1, [&] { QTest::keyClick(box, Qt::Key_Return); });
    }
    // Checked once after all scans, so that a refused scan can't count as a quick one.
    if (form.document().lines.count() < codes.size())
        throw Failure("Not every scan made a line.");
    return waits;
}

// From the first drug until it is stored and posted.
QList<double> sell(const QStringList& codes) {
    AgreeingAsker asker;
    Sale sale;
    sale.options.atCounter = true;
    QList<double> waits;
    // Five codes make a sale, so 40 codes give 8 waits.
    for (qsizetype first = 0; first < codes.size(); first += 5)
        waits << milliseconds([&] {
            sale.startNew();
            for (const QString& code : codes.mid(first, 5))
                sale.enterScan(code, asker);
            payAll(sale, PaidBy::Cash);
            if (!sale.post(Posting::Audit, asker) || sale.lines.count() < 5)
                throw Failure("A sale wasn't posted with its five lines.");
        });
    return waits;
}

void takeTurn(const AccountSet& set, int turn, Waits& waits) {
    enter(set);
    // Each call enters the set anew, which is why the first wait is dropped in every turn.
    waits.scans << scan(barCodes(Scans, turn)).mid(1); // the first one prepares the statements
    waits.sales << sell(barCodes(5 * Sales, turn)).mid(1);
}

// Above 1 the large set is slower: medians of 12 ms and 10 ms give 1.2, within the limit of 1.5.
void printRatio(const char* name, const QList<double>& large, const QList<double>& small) {
    print(name, median(large) / median(small), 1.5, "times",
          QString("%1 ms, there %2 ms").arg(median(large), 0, 'f', 1).arg(median(small), 0, 'f', 1));
}

void measure(const AccountSet& large) {
    NewAccountSet wanted{.companyName = "康宁大药房",
                         .engine = large.engine,
                         .server = large.server,
                         .administratorPassword = "bench",
                         .populate = makeDemonstration};
    // The process number keeps runs at the same time on one server out of each other's database.
    wanted.server.database = "demonstration" + QString::number(QCoreApplication::applicationPid());
    AccountSet small;
    const double making = milliseconds([&] { small = createAccountSet(wanted); });

    Waits inLarge, inSmall;
    // Both sets get the same turn, so their picks follow the same rule. The large one comes second
    // and is therefore the one still entered at the end.
    for (int turn = 0; turn < Turns; ++turn) { // whatever else keeps the machine busy delays both
        takeTurn(small, turn, inSmall);
        takeTurn(large, turn, inLarge);
    }
    print("making the demonstration pharmacy", making / 1000, 10, "s");
    print("scan to shown line at the counter", median(inLarge.scans), 30, "ms");
    printRatio("scan, against the demonstration", inLarge.scans, inSmall.scans);
    printRatio("sale of 5 lines, against the demonstration", inLarge.sales, inSmall.sales);
}

// From the first drug until it is paid for and posted, as the till of a branch does it.
void sellFromAfar(const AccountSet& set) {
    // The delay sits on a connection to a server, and only this engine is measured over one.
    if (set.engine != Database::Engine::Postgres)
        return;
    const SlowLine line(set.server, 10ms);
    AccountSet branch = set;
    branch.server = line.address();
    enter(branch);
    AgreeingAsker asker;
    Sale sale;
    sale.options.atCounter = true;
    QList<double> waits, questions;
    // The turns before used the shifts 0 to 3, so this one picks with a shift of its own.
    const QStringList codes = barCodes(5 * Sales, Turns);
    for (qsizetype first = 0; first < codes.size(); first += 5) {
        sale.startNew();
        // Read after startNew, so the count covers the same stretch as the time.
        const int before = line.questions();
        waits << milliseconds([&] {
            for (const QString& code : codes.mid(first, 5))
                sale.enterScan(code, asker);
            if (!checkOut(sale, asker, [&] {
                    payAll(sale, PaidBy::Cash);
                    return true;
                }))
                throw Failure("A sale wasn't posted.");
        });
        questions << line.questions() - before;
    }
    // At 10 ms each, 40 questions already take 0.4 s of the half second allowed below.
    print("questions to the server for a sale of 5 lines", median(questions), 40, "times");
    print("sale of 5 lines over 10 ms there and back", median(waits) / 1000, 0.5, "s");
    // Leaves the slow line before it is destroyed at the end of the function.
    enter(set);
}

const Measurement measurement("selling", measure), branch("branch", sellFromAfar);

} // namespace
