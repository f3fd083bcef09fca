// Whatever head office and store have done to their base data, LEDGERWELL_SEED draws other changes.
#include "core/data/catalogue.h"
#include "core/data/references.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/side.h"
#include "tests/headoffice/chain.h"
#include "tests/support/pharmacy/month.h"
#include "tests/support/refusal.h"

namespace {

struct ChangedBaseData : RunOnBothDatabases {
    static QStringList tables() {
        QStringList names;
        for (const ExchangeTable& table : allOf(TableGroup::BaseData))
            names << table.name;
        return names;
    }

    // Renames, deletes, copies and mixes up records, as far as that is allowed.
    static void change(Hands& hands) {
        // Each round opens its own dataset and writes its own transaction, so a refused change
        // costs that round only and the later ones go on from what is stored.
        for (int i = 0; i < 60; ++i) {
            Dataset rows;
            rows.open(*FormDM->MainConnection, hands.oneOf(tables()));
            if (rows.isEmpty())
                continue;
            const Row row = rows.at(hands.any(0, rows.count() - 1));
            // Half the time the partner is an existing record, possibly the same one, otherwise a
            // new one appended to the dataset.
            const Row other = hands.oneIn(2) ? rows.at(hands.any(0, rows.count() - 1)) : rows.append();
            if (hands.oneIn(3))
                rows.remove(row);
            else if (rows.has("BM") && rows.has("MC")) {
                if (other.isNew())
                    other.set("BM", QString::number(hands.any(1, 99)));
                // The name is kept before it is overwritten, since both rows need it. Two existing
                // records exchange their names. With a new partner, "abcdef" becomes "abcd*" on
                // the old record and the new one takes over "abcdef", so a name now belongs to a
                // different record than before.
                const QVariant name = row.value("MC");
                row.set("MC", other.isNew() ? name.toString().left(4) + "*" : other.text("MC"));
                other.set("MC", name);
            }
            // The refusal is dropped on purpose: a change that the rules forbid simply doesn't
            // happen.
            refusalOf([&] {
                FormDM->MainConnection->write([&](Transaction& transaction) { rows.apply(transaction); });
            });
        }
    }

    static QStringList stored() {
        QStringList all;
        for (const QString& table : tables()) {
            QStringList lines = linesOf(*FormDM->MainConnection, "select * from " + table).split('\n');
            // The query has no order, so the lines are sorted to make two databases comparable
            // whatever order they return. The table's name goes before its lines, which ties each
            // line to its table.
            lines.sort();
            all << table << lines;
        }
        return all;
    }

    // Collects, per table, the refusal NamedRecords gives when the records named by its rows are
    // required of the open account set. Deletions in change can cause such refusals already, so
    // the test compares this list before and after the download instead of expecting it to be
    // empty.
    static QStringList missing() {
        QStringList found;
        for (const TableInfo& table : Catalogue::instance().tables()) {
            if (!QStringList{"master", "stock", "member", "lines"}.contains(table.kind))
                continue;
            Dataset rows;
            rows.open(*FormDM->MainConnection, table.name);
            NamedRecords named;
            named.add(rows, false);
            if (const QString refusal = refusalOf([&] { named.require(*FormDM->MainConnection); });
                !refusal.isEmpty())
                found << table.name + ' ' + refusal;
        }
        return found;
    }
};
INSTANTIATE_ON_BOTH(ChangedBaseData);

TEST_P(ChangedBaseData, IsTheSameDownloadedOnceOrTwiceOrReceivedByFile) {
    SimulatedMonth::prepare();
    Hands hands(qEnvironmentVariableIntValue("LEDGERWELL_SEED") + 1);
    HeadOffice office(GetParam());
    // The head office was copied before either side changed, so both start from the same records.
    // The same hands then go on drawing for the store, which gives it other changes.
    office.work([&] { change(hands); });
    change(hands);
    const QStringList missingBefore = missing();
    // This copy has to be taken after the store's changes and before the download, so that
    // receiving by file starts from what the download starts from.
    HeadOffice twin(Database::Engine::Sqlite); // of the store

    const BaseDataRequest request{allOf(TableGroup::BaseData)};
    const auto download = [&] { return sendBaseData(*office.database, *FormDM->MainConnection, request); };
    const QStringList failures = download();
    const QStringList once = stored();
    EXPECT_EQ(missing(), missingBefore);
    // Repeating the download must report the same failures again and leave the stored rows as they
    // were.
    EXPECT_EQ(download(), failures);
    EXPECT_EQ(stored(), once);

    const QString path = FormDM->DataFolder + "/BaseData.lwx";
    writeExchangeFile(path, [&](Database& file) { sendBaseData(*office.database, file, request); });
    // stored reads the main connection, so the twin has to be the open set both for receiving and
    // for the comparison.
    twin.work([&] {
        EXPECT_EQ(sendBaseData(ExchangeFile(path).database(), *FormDM->MainConnection, request), failures);
        EXPECT_EQ(stored(), once);
    });
}

} // namespace
