/*
 * Builds head offices for the tests and moves documents between them and the open account set. The
 * constructor fills a new database from the store's tables, after which upload writes to it
 * directly and receiveByFile goes through an exchange file. Code that only knows
 * FormDM->MainConnection is run against the head office by work, which exchanges the two
 * connections for as long as the action lasts. Receiving and unauditing both go through it.
 */
#include "tests/headoffice/chain.h"

#include "core/data/catalogue.h"
#include "demonstration/acting.h"
#include "documents/received.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/side.h"
#include "tests/support/areas.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

HeadOffice::HeadOffice(Database::Engine engine) : set(engine), database(set.connect()) {
    registerAreasOnce();
    ExchangeSide from(*FormDM->MainConnection), to(*database);
    database->write([&](Transaction&) {
        for (const TableInfo& table : Catalogue::instance().tables()) {
            // A table that is empty in the store is skipped before the delete below, so the head
            // office keeps the rows its new set came with. System tables are left alone too,
            // except GG_XTBL.
            if (!from.has(table.name) || (table.kind == "system" && table.name != "GG_XTBL") ||
                !from.database.value("select 1 from " + table.name + " limit 1").isValid())
                continue;
            Dataset rows = from.rows(table.name);
            database->execute("delete from " + table.name);
            to.insert(table.name, allRows(rows));
        }
    });
}

QString HeadOffice::upload(const BusinessRequest& request) {
    return sendBusiness(*FormDM->MainConnection, *database, request, watch).join('\n');
}

QString HeadOffice::receiveByFile(const BusinessRequest& request) {
    const QString path = FormDM->DataFolder + "/BusinessData01.lwx";
    QStringList failures = exportBusiness(*FormDM->MainConnection, path, request);
    work([&] {
        // Inside work the main connection is the head office, so the file is sent into it and not
        // back into the store. The temporary ExchangeFile lives until the end of this statement,
        // long enough for the sending.
        failures << sendBusiness(ExchangeFile(path).database(), *FormDM->MainConnection, {request.tables},
                                 watch);
    });
    return failures.join('\n');
}

void HeadOffice::work(const std::function<void()>& action) {
    // Swapping twice restores the start, so the same lambda leads in and back. Options are loaded
    // after each swap because they belong to whichever set is then open.
    const auto change = [this] {
        std::swap(FormDM->MainConnection, database);
        FormDM->LoadOptions();
    };
    change();
    // The guard also swaps back when the action throws. unaudit depends on that: its refusal
    // passes through here before refusalOf catches it.
    const QScopeGuard back(change);
    action();
}

QString HeadOffice::unaudit(const QString& table, const QString& number, bool removes) {
    return refusalOf([&] {
        work([&] {
            AgreeingAsker asker;
            const auto document = receivedKind(table)->make();
            document->open(number);
            document->post(Posting::Unaudit, asker);
            if (removes)
                document->remove();
        });
    });
}

QString sendWithOthers(const QStringList& addresses) {
    const WorkerRun store(addresses);
    registerAreasOnce();
    const auto office = QFile::exists(addresses[2]) ? Database::openFile(addresses[2])
                                                    : Database::openServer(testServer(addresses[3]));
    const BusinessRequest request{allOf(TableGroup::Documents), Period{{2026, 9, 8}, {2026, 9, 8}}};
    // Both databases are open by now, so after the wait the processes compete in sending and not
    // in connecting.
    Worker::awaitOthers();
    return "sent" + sendBusiness(*FormDM->MainConnection, *office, request).join('\n');
}

QList<ExchangeTable> allOf(TableGroup group) {
    Dataset tables = exchangeTables(group);
    for (const Row& table : allRows(tables))
        table.set("IsExecute", "T");
    return tickedTables(tables);
}
