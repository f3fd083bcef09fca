/*
 * Collects the measurements of the program and does the timing and printing they share. Each
 * Measurement object enters its function into one map, from which the main program runs them. They
 * time their actions with usualWait, which gives a median in milliseconds, and print sets the
 * result beside its limit. Slowest gathers several waits into one such line. Printing and the drug
 * lists use the connection of FormDM, so an account set must be open by then.
 */
#include "benchmark/measurement.h"

#include "core/rules/context.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <cstdio>

namespace {

// The map is made at the first call. Measurement objects in other files register before main
// starts, in no fixed order between files, and a plain global map might not exist yet.
std::multimap<QString, Measurement::Subject>& measurements() {
    static std::multimap<QString, Measurement::Subject> measurements;
    return measurements;
}

QStringList drugsOf(const QString& sql, const QVariantList& values) {
    const Dataset found = FormDM->MainConnection->select(sql, values);
    QStringList drugs;
    for (int i = 0; i < found.count(); ++i)
        drugs << found.at(i).text("YPBM");
    return drugs;
}

} // namespace

Measurement::Measurement(const QString& name, std::function<void(const AccountSet& set)> run,
                         Occasion occasion) {
    // Two measurements may have the same name; the map keeps both, and both run.
    measurements().emplace(name, Subject{std::move(run), occasion});
}

const std::multimap<QString, Measurement::Subject>& Measurement::all() {
    return measurements();
}

void print(const char* name, double measured, double limit, const char* unit, const QString& note) {
    // A value equal to the limit is still ok. One above it is only marked and doesn't stop the
    // run.
    const bool isServer = FormDM->MainConnection->engine() == Database::Engine::Postgres;
    std::printf("%-46s %-10s %8.2f %-5s %6g %-5s %-5s  %s\n", name, isServer ? "PostgreSQL" : "SQLite",
                measured, unit, limit, unit, measured <= limit ? "ok" : "above", qPrintable(note));
    std::fflush(stdout);
}

double milliseconds(const std::function<void()>& act) {
    QElapsedTimer timer;
    timer.start();
    act();
    return double(timer.nsecsElapsed()) / 1e6;
}

// Sorts its own copy. With an even number of values it takes the upper of the two middle ones, the
// third of four; the list must not be empty.
double median(QList<double> values) {
    std::sort(values.begin(), values.end());
    return values.at(values.size() / 2);
}

double usualWait(int rounds, const std::function<void()>& act, const std::function<void()>& between) {
    QList<double> waits;
    for (int round = 0; round < rounds; ++round) {
        // There is nothing to undo before the first round. The events left by the step between are
        // handled before the clock starts, those caused by the action while it runs.
        if (round > 0 && between)
            between();
        QCoreApplication::processEvents();
        waits << milliseconds([&] {
            act();
            QCoreApplication::processEvents();
        });
    }
    return median(waits);
}

void Slowest::print(const char* name, double limitSeconds) const {
    // The waits are sorted from the longest down, so the first one is held against the limit.
    // Setting BENCH_ALL names them all instead of three.
    if (waits_.empty())
        throw Failure(QString("Nothing was measured for \"%1\".").arg(name));
    QStringList named;
    for (const auto& [wait, what] : waits_)
        if (named.size() < 3 || qEnvironmentVariableIsSet("BENCH_ALL"))
            named << QString("%1 %2").arg(what).arg(wait / 1000, 0, 'f', 2);
    ::print(name, waits_.begin()->first / 1000, limitSeconds, "s",
            QString("of %1: %2").arg(waits_.size()).arg(named.join(", ")));
}

QStringList bestStockedDrugs(int count) {
    // Grouping lists a drug once however many batches it has, ranked by its largest one. The code
    // decides between equal quantities, so the order stays the same from run to run.
    return drugsOf(
        "select YPBM from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM where K.BMBM = ? and Y.CB_FLAG = 'A' and "
        "Y.YPLX like '%非处方药' group by YPBM order by max(KYSL) desc, YPBM limit ?",
        {FormDM->UserDeptCode, count});
}

QStringList bestSellingDrugs(int count) {
    return drugsOf("select YPBM from XSD_MX group by YPBM order by count(*) desc limit ?", {count});
}
