// What a shop waits for that has ten times as many sales behind it. Making them takes some minutes.
#include "benchmark/data/indexes.h"
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/periodbar.h"
#include "reports/money/moneyreports.h"
#include "reports/stock/drugledger.h"
#include "reports/stock/stockreports.h"

namespace {

const QStringList tables = {"XSD_ZB", "XSD_MX", "XSD_JS"};

// The same sales again in former years. A number begins with its day.
void copySales(Database& database, int times, int days) {
    // Without indexes the mass insert needn't keep them up row by row. They come back once all
    // three tables are filled.
    dropIndexes(database, tables);
    for (const QString& name : tables) {
        QStringList columns, values;
        for (const Column& column : Catalogue::instance().table(name)->columns) {
            columns << column.name;
            // Only the number and the date are moved, the other columns are copied as they are.
            // With 740 days and n = 1, a number that starts with 240615 starts with 220606 in the
            // copy, and what follows the day stays.
            values << (column.name == "ID"
                           ? "to_char(to_date(substr(ID, 1, 6), 'YYMMDD') - n * %1, 'YYMMDD') "
                             "|| substr(ID, 7)"
                       : column.name == "RQ" ? "RQ - n * interval '%1 days'"
                                             : column.name);
        }
        // The series joins every row with n = 1 to times, so each gives that many copies. The %1
        // within the values must become the days first; otherwise the later arg for the times
        // would fill it.
        database.execute(
            QString("insert into %1 (%2) select %3 from %1, generate_series(1, %4) n")
                .arg(name, columns.join(", "), values.join(", ").replace("%1", QString::number(days)))
                .arg(times));
    }
    restoreIndexes(database);
    // The planner needs new statistics after the tables have grown so much.
    database.execute("vacuum analyze");
}

// Runs the report for the 31 days that end the day before the business date: on 1 July, from 31
// May to 30 June. The form is cleared between the five rounds, so each fills it anew.
void time(const char* name, ReportDefinition report, double limit, const QString& drug = {}) {
    ReportForm form(std::move(report));
    form.resize(1366, 768);
    form.show();
    if (!drug.isEmpty())
        form.ask("YPBM", drug);
    const QDate last = FormDM->BusinessDate.addDays(-1);
    form.period()->setPeriod({last.addDays(-30), last});
    const double wait = usualWait(
        5, [&] { form.run(); }, [&] { form.clear(); });
    print(name, wait / 1000, limit, "s", QString("%1 rows").arg(form.rows().count()));
}

void measure(const AccountSet& set) {
    Database& database = *FormDM->MainConnection;
    // The copying relies on PostgreSQL's generate_series and interval, so other sets are left out.
    if (set.engine != Database::Engine::Postgres)
        return;
    // Keeps a second run from copying again: nine copies at 740 days reach 6,660 days back, more
    // than 18 years, and then the oldest sale is beyond the ten years asked for here.
    if (database.value("select min(RQ) from XSD_ZB").toDate() > FormDM->BusinessDate.addYears(-10))
        copySales(database, 9, 740);
    time("month of the best seller, ten million lines", drugLedger(), 0.5, bestSellingDrugs(1).first());
    time("stock analysis, ten million lines", stockAnalysis(), 5);
    time("stock changes by kind, ten million lines", stockChanges(), 5);
    time("balances of a month, ten million lines", balanceAnalysis(), 2);
}

const Measurement measurement("manyyears", measure, Measurement::WhenNamed);

} // namespace
