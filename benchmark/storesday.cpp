// A head office receives what a store has sold in a day.
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/sending.h"

namespace {

constexpr int sales = 1000;
// Shared by the export and both transfers, so they agree on what is sent; only the export adds a
// period.
const BusinessRequest ofSales{.tables = {{"XSD_ZB", "销售出库单"}}, .withPartners = false};

void requireNone(const QStringList& failures) {
    if (!failures.isEmpty())
        throw Failure(failures.join('\n'));
}

// The latest sales of the account set, under other numbers.
void exportSales(const QString& path) {
    Database& database = *FormDM->MainConnection;
    // The ID settles the order within a day, and renumber sorts the same way.
    const Dataset days = database.select(
        QString("select RQ from XSD_ZB where SH = 'T' order by RQ desc, ID limit %1").arg(sales), {},
        "XSD_ZB");
    BusinessRequest request = ofSales;
    // The rows run from the latest to the oldest, so the last one gives the start. The period
    // covers whole days and may therefore hold more than 1,000 sales; renumber cuts them back.
    request.period = {days.at(days.count() - 1).date("RQ"), days.at(0).date("RQ")};
    requireNone(exportBusiness(database, path, request));
}

// XSD_ZB comes last because the other two tables look up in it which sales stay. All three replace
// the first character of the ID alike, X0001 becoming S0001, so the lines still belong to their
// sale.
void renumber(Database& file) {
    for (const QString table : {"XSD_MX", "XSD_JS", "XSD_ZB"}) {
        file.execute(
            "delete from " + table +
            QString(" where ID not in (select ID from XSD_ZB order by RQ desc, ID limit %1)").arg(sales));
        file.execute("update " + table + " set ID = 'S' || substr(ID, 2)");
    }
}

const Measurement measurement("storesday", [](const AccountSet&) {
    Database& database = *FormDM->MainConnection;
    const QTemporaryDir folder;
    const QString path = folder.filePath("BusinessData02.lwx");
    exportSales(path);
    ExchangeFile exported(path);
    // Writes the sales to the file that is received below, already cut back and renumbered.
    writeExchangeFile(path, [&](Database& file) {
        requireNone(sendBusiness(exported.database(), file, ofSales));
        renumber(file);
    });
    const auto stored = [&] { return database.value("select count(*) from XSD_ZB").toInt(); };
    const int before = stored();
    // Opening the file is timed with the receiving, as a head office has to do both.
    const double wait =
        milliseconds([&] { requireNone(sendBusiness(ExchangeFile(path).database(), database, ofSales)); });
    // A sale that met an existing number would not raise the count, so this also shows that the
    // new numbers were free.
    if (stored() != before + sales)
        throw Failure("Not every sale of the store was received.");
    print("a store's day of 1,000 sales, received", wait / 1000, 5, "s");
});

} // namespace
