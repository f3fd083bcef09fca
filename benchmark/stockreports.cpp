// The stock reports over two years of documents, from "汇总" until their rows are shown.
#include "reports/stock/stockreports.h"
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/periodbar.h"
#include "reports/stock/drugledger.h"

namespace {

void timeReport(const char* name, ReportDefinition report, double limit,
                const std::function<void(ReportForm&)>& ask = {}) {
    // The form takes over the definition, so each report is opened from a fresh one.
    ReportForm form(std::move(report));
    form.resize(1366, 768);
    form.show();
    if (ask)
        ask(form);
    // Clearing is handed over separately from the run, so that its cost isn't meant to count as
    // part of the report.
    const double wait = usualWait(
        3, [&] { form.run(); }, [&] { form.clear(); });
    print(name, wait / 1000, limit, "s", QString("%1 rows").arg(form.rows().count()));
}

// The drug with the most sales over two full years gives the ledger many rows to work through.
void askForBestSeller(ReportForm& ledger) {
    ledger.ask("YPBM", bestSellingDrugs(1).first());
    ledger.period()->setPeriod({FormDM->BusinessDate.addYears(-2), FormDM->BusinessDate});
}

void measure(const AccountSet&) {
    // The only report here that needs a question answered first; the others run as they open.
    timeReport("ledger of the best-selling drug", drugLedger(), 1, askForBestSeller);
    timeReport("stock analysis", stockAnalysis(), 5);
    timeReport("stock changes by kind", stockChanges(), 5);
    timeReport("stock detail", stockDetail(), 2);
}

const Measurement measurement("stockreports", measure);

} // namespace
