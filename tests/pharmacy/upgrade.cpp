/*
 * Turns a current database back into the older version listed in a resource file, opens it again
 * and checks that the upgrade restores structure and content. The test takes snapshots of a new
 * database and of one after four days of work, then lets makeOlder() drop whatever the list
 * doesn't know. After openAccountSet() has upgraded it, the same simulated month works on and is
 * closed, which shows that the data is still usable.
 */
#include "core/data/catalogue.h"
#include "core/rules/accountsets.h"
#include "core/rules/login.h"
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/pharmacy/month.h"
#include "tests/support/run.h"

namespace {

struct OlderTable {
    int startingRows = 0;
    QStringList columns;
};

QMap<QString, OlderTable> olderTables() {
    QFile file(":/older.tsv");
    file.open(QIODevice::ReadOnly);
    QMap<QString, OlderTable> tables;
    // The first line holds headings and is skipped. Then come the table, its number of starting
    // rows and its columns, separated by tabs, with blanks between the columns.
    for (const QString& line : QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts).mid(1))
        tables[line.section('\t', 0, 0)] = {line.section('\t', 1, 1).toInt(),
                                            line.section('\t', 2).split(' ')};
    return tables;
}

struct Upgrade : RunOnBothDatabases {
    static Database& data() { return *FormDM->MainConnection; }
    static const TableInfo& info(const QString& table) { return *Catalogue::instance().table(table); }
    // GG_XTBL is a system table too, but its row describes this one store and so must survive like
    // any other data.
    static bool getsStartingRows(const QString& table) {
        return info(table).kind == "system" && info(table).name != "GG_XTBL";
    }
    int rowsIn(const QString& table) { return run->value("select count(*) from " + table).toInt(); }

    // All that the older version could store.
    QMap<QString, Dataset> content() {
        // Only older columns are read, since new ones have no counterpart to compare. Ordering by
        // key puts the rows of two snapshots in the same order.
        QMap<QString, Dataset> rows;
        for (const auto& [table, was] : older.asKeyValueRange())
            rows[table] = data().select(QString("select %1 from %2 order by %3")
                                            .arg(was.columns.join(", "), table, info(table).key.join(", ")),
                                        {}, table);
        return rows;
    }
    static QStringList structure() {
        QStringList names = data().indexNames();
        for (const QString& table : data().tableNames())
            for (const QString& column : data().columnNames(table))
                names << table + "." + column;
        // Columns added by an upgrade may stand in another place than in a new table; sorting
        // makes the order irrelevant.
        names.sort();
        return names;
    }
    // Starting rows go altogether: whichever of them are new must come back.
    bool isEmptied(const QString& table) const {
        return getsStartingRows(table) && older[table].startingRows > 0;
    }
    void makeOlder() {
        for (const QString& name : data().tableNames()) {
            const TableInfo& table = info(name);
            if (!older.contains(table.name)) {
                run->execute("drop table " + name);
                continue;
            }
            // Indexes go before columns, because a database may refuse to drop a column that an
            // index still uses. Their names are the table's with _1, _2 and so on.
            for (int i = 1; i <= table.indexes.size(); ++i)
                run->execute(QString("drop index %1_%2").arg(name).arg(i));
            for (const Column& column : table.columns)
                if (!older[table.name].columns.contains(column.name))
                    run->execute("alter table " + name + " drop column " + column.name);
            if (isEmptied(table.name))
                run->execute("delete from " + name);
        }
        // This needs SchemaMark among the older columns, as any other column has been dropped by
        // now.
        run->execute("update GG_XTBL set SchemaMark = 'older'");
    }

    const QMap<QString, OlderTable> older = olderTables();
};
INSTANTIATE_ON_BOTH(Upgrade);

TEST_P(Upgrade, APharmacyOfTheFirstVersionLosesNothingAndWorksOn) {
    ASSERT_GT(older.size(), 100);
    for (const QString& table : data().tableNames())
        if (!getsStartingRows(table)) {
            // A table that the older version didn't have counts as 0 here, so it must start empty.
            EXPECT_EQ(rowsIn(table), older.value(info(table).name).startingRows)
                << qPrintable(table) << " has starting rows that no upgrade brings";
        }
    // Taken before any work is done, because emptied tables are later compared with this state and
    // all others with the state after four days.
    const QMap<QString, Dataset> fresh = content();
    SimulatedMonth::prepare();
    SimulatedMonth month(4);
    for (int day = 0; day < 4; ++day)
        month.workDay();
    const QStringList present = structure();
    const QMap<QString, Dataset> before = content();
    makeOlder();
    // Makes sure that ZTType is really gone, so that the value found after the upgrade comes from
    // the account set and not from before.
    ASSERT_FALSE(data().columnNames("GG_XTBL").contains("ZTType", Qt::CaseInsensitive));

    openAccountSet({.type = 1, .engine = GetParam(), .file = run->set.file(), .server = run->set.server()});
    EXPECT_EQ(structure(), present);
    const QMap<QString, Dataset> after = content();
    for (const QString& table : older.keys())
        EXPECT_TRUE(after[table].sameRows(isEmptied(table) ? fresh[table] : before[table]))
            << qPrintable(table);
    EXPECT_EQ(run->value("select ZTType from GG_XTBL").toInt(), 1)
        << "it stays the store that it was listed as";

    // The same month goes on, so new documents build on stock and balances that went through the
    // upgrade.
    logInAsAdministrator();
    for (int day = 0; day < 4; ++day)
        month.workDay();
    month.close();
    EXPECT_AGREES(data());
}

} // namespace
