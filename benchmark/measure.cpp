// Measures what people in a pharmacy wait for, on the account set that bench_data made.
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/ui/look.h"
#include "programs/areas.h"
#include "reportframe/reportform.h"
#include "session/loginform.h"
#include "session/program.h"
#include "shell/mainform.h"

#include <QProcess>
#include <QTest>

#include <cstdio>

namespace {

// Takes the first account set of the folder. A TFormDM for that folder must exist before, as both
// callers see to.
void openLargeSet() {
    openAccountSet(accountSets().constFirst());
    logInAsAdministrator();
}

// What a program of its own answers once it got so far; it is ended then.
double answerOf(const QString& part) {
    // Starts this same program again with the part as its second argument, which leads main there
    // to runToLogin or runToReport.
    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    program.start(QCoreApplication::applicationFilePath(), {FormDM->DataFolder, part});
    // Output can arrive in pieces, so it waits for a whole line. The wait ends after 120 seconds
    // without output or when the program has ended; the empty line then counts as 0 and becomes
    // the failure below.
    while (!program.canReadLine() && program.waitForReadyRead(120'000)) {
    }
    const double answer = program.readLine().toDouble();
    // The program would stay in its event loop, so it is killed. Waiting for its end keeps it from
    // overlapping with the next start.
    program.kill();
    program.waitForFinished();
    if (answer <= 0)
        throw Failure("The program doesn't get to its " + part + ".");
    return answer;
}

// Each time covers the whole life of a program, its ending included. The median of five is the
// third longest, so a slow first start doesn't decide.
double startToLogin() {
    QList<double> times;
    for (int i = 0; i < 5; ++i)
        times << milliseconds([] { answerOf("login"); });
    return median(times);
}

// --- the back office, as far as it is measured

void answer(double value) {
    std::printf("%f\n", value);
    // Output into a pipe is buffered. Without the flush the line would stay here while the calling
    // program waits for it.
    std::fflush(stdout);
}

// Tells when the login window has been painted.
struct LoginWatch : QObject {
    // A filter sees the event before the window does, so the answer is queued and comes after the
    // painting. Returning false lets the event go on. Further paintings answer again, but only the
    // first line is read.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Paint && qobject_cast<TFormLogin*>(watched))
            QMetaObject::invokeMethod(
                this, [] { answer(1); }, Qt::QueuedConnection);
        return false;
    }
};

int runToLogin(Program& program, const QString& folder) {
    qputenv("LEDGERWELL_DATA", folder.toUtf8());
    LoginWatch watch;
    program.installEventFilter(&watch);
    return runProgram("后台", {}, [] {});
}

double megabytesInUse() {
    // Reads the resident memory that Linux reports in kB: 123456 gives 120.56 MB. Where there is
    // no such file the result is 0, which answerOf takes as a failure.
    QFile status("/proc/self/status");
    if (!status.open(QIODevice::ReadOnly))
        return 0;
    for (const QByteArray& line : status.readAll().split('\n'))
        if (line.startsWith("VmRSS:"))
            return line.mid(6).trimmed().split(' ').first().toDouble() / 1024;
    return 0;
}

int runToReport(const QString& folder) {
    TFormDM context(folder);
    openLargeSet();
    TFormMain form;
    form.showMaximized();
    auto* report = qobject_cast<ReportForm*>(openWindow(&form, *windowEntry("KC_KCMX")));
    report->ask("Kind", "0"); // also what is used up
    report->run();
    QTest::qWait(500); // until everything is painted
    // With too few rows the memory would say nothing, so 0 is sent to make the caller fail.
    answer(report->rows().count() < 100'000 ? 0 : megabytesInUse());
    return QApplication::exec();
}

// Both values come from programs of their own: this one has long started, and its memory holds
// whatever other subjects have loaded.
const Measurement basics("basics", [](const AccountSet&) {
    print("start to login window", startToLogin() / 1000, 1, "s");
    print("Ledgerwell with 100,000 stock rows open", answerOf("report"), 250, "MB");
});

int measure(const QString& folder, const QStringList& names) {
    QStringList known;
    for (const auto& [name, subject] : Measurement::all())
        known << name;
    // Names are checked before the set is opened, so a mistyped one fails at once and not after
    // minutes of measuring.
    for (const QString& name : names)
        if (!known.contains(name))
            throw Failure("There is no subject \"" + name + "\", only: " + known.join(' '));
    TFormDM context(folder);
    openLargeSet();
    // Without names the subjects marked Always run; with names just those, including the ones
    // marked WhenNamed. The order is that of the map, not that of the command line.
    for (const auto& [name, subject] : Measurement::all())
        if (names.isEmpty() ? subject.occasion == Measurement::Always : names.contains(name))
            subject.run(accountSets().constFirst());
    return 0;
}

} // namespace

int main(int argc, char** argv) try {
    Program program(argc, argv);
    applyLook(program);
    registerAreas();
    const QStringList words = program.arguments();
    if (words.size() < 2) {
        std::fprintf(stderr, "Usage: bench_measure FOLDER [SUBJECT...]\nwith the account set that "
                             "bench_data made there.\n");
        return 2;
    }
    // The part is empty if no subject was given, and then measure gets an empty list. The words
    // login and report are taken by the two branches and can't name a subject.
    const QString folder = QDir(words[1]).absolutePath(), part = words.value(2);
    return part == "login"    ? runToLogin(program, folder)
           : part == "report" ? runToReport(folder)
                              : measure(folder, words.mid(2));
} catch (const Failure& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}
