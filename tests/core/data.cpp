/*
 * Exercises storing, reading and upgrading against a database, and sorting, summing and ini
 * settings without one. In the database tests rows are read into a Dataset or appended to it,
 * edited through Row handles and applied inside a Transaction, after which a second read or plain
 * SQL tells what was really stored. A Dataset remembers what it read, so two of them taken at the
 * same moment act as two users, and a save whose basis has changed is refused as a whole.
 */
#include "core/data/catalogue.h"
#include "core/data/inifile.h"
#include "core/data/limits.h"
#include "tests/support/accountset.h"
#include "tests/support/refusal.h"

#include <gtest/gtest-spi.h>

#include <atomic>
#include <mutex>
#include <thread>

namespace {

struct DataLayer : OnBothDatabases {
    void SetUp() override {
        OnBothDatabases::SetUp();
        // A skip raised in the base class only leaves that function, so without this check the
        // account set would still be created for an engine that isn't to be tested.
        if (IsSkipped())
            return;
        set.emplace(GetParam());
        database = set->connect();
    }
    void addStock(const QString& batch, double quantity) {
        database->execute(
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, YXQZ) values ('01', '0101', 'A1', ?, ?, ?)",
            {batch, quantity, QDate(2027, 5, 31)});
    }
    // Reads anew on each call, so two calls give independent copies with their own idea of what is
    // stored. Sorting by SCPH makes positions predictable: B1 is row 0 and B2 row 1. The stored
    // code is 'A1', so finding it by 'a1' relies on a comparison that ignores case.
    Dataset stock() {
        Dataset rows;
        rows.open(*database, "KC_KCDTB", "YPBM = ?", {"a1"}, "SCPH");
        return rows;
    }

    // Declared before the connection because members are destroyed in reverse order: the
    // connection goes first, then the account set it belongs to.
    std::optional<TestAccountSet> set;
    std::unique_ptr<Database> database;
};
INSTANTIATE_ON_BOTH(DataLayer);

TEST_P(DataLayer, OnlyNewValuesAreHeldToTheirLimits) {
    // Plain SQL gets past the check, which lets a ZSZK of 50 in although a save accepts 1 at most.
    database->execute("insert into BM_ZPCX (BM, MC, ZSZK, JE1, ZS1, QSSJ, JZSJ) values "
                      "('01', '旧方案', 50, 10, 5, '2026-01-01', '2026-01-31')");
    Dataset schemes;
    schemes.open(*database, "BM_ZPCX");
    const Row scheme = schemes.at(0);
    const auto store = [&] {
        return refusalOf([&] { database->write([&](Transaction& t) { schemes.apply(t); }); });
    };
    scheme.set("MC", "新方案");
    EXPECT_EQ(store(), "") << "for what it has always been";
    // A limit may depend on another column: ZS1 is 5, so JE1 may be 7 but not 3, and a JZSJ of
    // 2025-12-31 lies before the QSSJ of 2026-01-01. An empty day passes.
    const std::tuple<const char*, QVariant, QVariant, const char*> cases[] = {
        {"ZSZK", 51, 0.5, "[赠送折扣]不能大于1！"},
        {"JE1", 3, 7, "[减一]必须在零和[金额满一]之间！"},
        {"ZS1", -1, 0, "[减一]必须在零和[金额满一]之间！"},
        {"JZSJ", QDate(2025, 12, 31), QDate(), "[起始日期]不能晚于[截止日期]！"},
    };
    for (const auto& [field, bad, good, refusal] : cases) {
        scheme.set(field, bad);
        EXPECT_EQ(store(), refusal);
        // The refused value is still in the row and has to be replaced, or the next case would
        // fail for this one's reason.
        scheme.set(field, good);
        EXPECT_EQ(store(), "");
    }
    EXPECT_EQ(signRefusal(scheme, scheme.column("ZS1"), -1), "[减一]不能小于零！") << "already when typed";
}

TEST_P(DataLayer, ValuesComeBackAsTheyWereStored) {
    Dataset drugs = Dataset::ofTable("BM_YP");
    Row drug = drugs.append();
    // The apostrophe here and the quotes, semicolon and dashes below would break a statement into
    // which values were pasted as they are.
    drug.set("BM", "X'1");
    drug.set("MC", "阿莫西林\"胶囊\"; --");
    drug.set("JLDW", "盒");
    // As a double this is 0.30000000000000004; the comparison with 0.3 below holds only if the
    // noise is dropped on the way.
    drug.set("LSJ", 0.1 + 0.2);
    drug.set("YXQX", 730);
    Dataset orders = Dataset::ofTable("DHD_ZB");
    Row order = orders.append();
    order.set("ID", "1");
    order.set("RQ", QDateTime(QDate(2026, 12, 31), QTime(23, 59, 58)));
    order.set("JHRQ", QDate(2027, 1, 2));
    database->write([&](Transaction& transaction) {
        drugs.apply(transaction);
        orders.apply(transaction);
    });
    EXPECT_FALSE(drugs.hasChanges());

    Dataset stored;
    stored.open(*database, "BM_YP", "BM = ?", {"x'1"});
    ASSERT_EQ(stored.count(), 1);
    EXPECT_EQ(stored.at(0).text("MC"), "阿莫西林\"胶囊\"; --");
    EXPECT_EQ(stored.at(0).number("LSJ"), 0.3);
    EXPECT_EQ(stored.at(0).integer("YXQX"), 730);
    EXPECT_TRUE(stored.at(0).value("JJ").isNull()) << "an empty number isn't 0";
    EXPECT_EQ(stored.at(0).text("CB_FLAG"), "A") << "the column's default";

    // A moment is compared with plain days: 23:59:58 on 31 December has to fall on or after that
    // day and before 1 January. As text it must begin with year, month and day on either engine,
    // since substr takes the first ten characters.
    const Dataset found =
        database->select("select RQ, JHRQ, substr(cast(RQ as text),1,10) as DAY from DHD_ZB "
                         "where RQ >= ? and RQ < ?",
                         {QDate(2026, 12, 31), QDate(2027, 1, 1)}, "DHD_ZB");
    ASSERT_EQ(found.count(), 1);
    EXPECT_EQ(found.at(0).moment("RQ"), QDateTime(QDate(2026, 12, 31), QTime(23, 59, 58)));
    EXPECT_EQ(found.at(0).date("JHRQ"), QDate(2027, 1, 2));
    EXPECT_EQ(found.at(0).text("DAY"), "2026-12-31");
}

TEST_P(DataLayer, ManyNewRowsAreStoredLikeOne) {
    Dataset drugs = Dataset::ofTable("BM_YP");
    // The rows mix values that are easily confused when many are sent together: an empty text
    // beside the word NULL, and a missing number in row 0 beside 1.1 in row 1.
    for (int i = 0; i < 12; ++i) {
        const Row drug = drugs.append();
        // Padding to two digits makes M02 sort before M10, so the rows read back by BM come in the
        // order they were appended.
        drug.set("BM", QString("M%1").arg(i, 2, 10, QChar('0')));
        drug.set("MC", QString("\"维C\"\\{%1}, 'NULL'").arg(i));
        drug.set("JLDW", "盒");
        drug.set("GG", i % 2 ? "NULL" : "");
        drug.set("LSJ", i % 3 ? QVariant(0.1 + i) : QVariant());
    }
    database->write([&](Transaction& transaction) { drugs.apply(transaction); });
    Dataset stored;
    stored.open(*database, "BM_YP", "BM like 'M%'", {}, "BM");
    EXPECT_TRUE(stored.sameRows(drugs));
}

TEST_P(DataLayer, ComputedNumbersKeepTheirFractions) {
    const Dataset found = database->select("select 1 as AVERAGE union all select 2.5 order by 1");
    EXPECT_EQ(found.at(0).number("AVERAGE"), 1);
    EXPECT_EQ(found.at(1).text("AVERAGE"), "2.5");
}

TEST_P(DataLayer, AComputedNumberIsSortedAsOneThoughATextHasItsName) {
    // Sorted as text, 1020 would come before 198.
    const Dataset found = database->select("select 198 as TS union all select 1020");
    EXPECT_TRUE(found.column("TS").isNumber());
}

TEST_P(DataLayer, SomebodyElsesChangeIsNotOverwritten) {
    addStock("B1", 10);
    addStock("B2", 5);
    // Both copies are taken before either is saved, so each believes that B1 has 10.
    Dataset mine = stock(), theirs = stock();
    theirs.at(0).set("KCSL", 7);
    database->write([&](Transaction& transaction) { theirs.apply(transaction); });

    // B2 has no conflict but shares the save with B1, whose 10 has meanwhile become 7. Refusing
    // the one must take back the other.
    mine.at(1).set("KCSL", 4);
    mine.at(0).set("KCSL", 9);
    EXPECT_THROW(database->write([&](Transaction& transaction) { mine.apply(transaction); }), Failure);
    EXPECT_TRUE(mine.hasChanges()) << "the user can mend and save again";
    EXPECT_EQ(mine.at(0).number("KCSL"), 9);
    EXPECT_EQ(stock().at(1).number("KCSL"), 5) << "nothing of the failed save is stored";

    // Another column of the same row is nobody's quarrel.
    Dataset shelf = stock();
    // The saved 7 is now the basis of theirs, so it can save again without reading anew. shelf
    // still holds the 7 but changes only HWBH, so its save neither clashes over KCSL nor puts the
    // 7 back.
    theirs.at(0).set("KCSL", 8);
    database->write([&](Transaction& transaction) { theirs.apply(transaction); });
    shelf.at(0).set("HWBH", "A-01");
    database->write([&](Transaction& transaction) { shelf.apply(transaction); });
    EXPECT_EQ(stock().at(0).number("KCSL"), 8);
}

// A server gets them in groups.
TEST_P(DataLayer, ManyChangedRowsAreStoredAndGuardedLikeOne) {
    // The batches 1000 to 1109 all have four digits, so their text order is the order of i.
    for (int i = 0; i < 110; ++i)
        addStock(QString::number(1000 + i), i + 0.1);
    const auto change = [](Dataset& rows) {
        for (int i = 0; i < rows.count(); ++i) {
            const Row row = rows.at(i);
            row.set("KCSL", row.number("KCSL") + 0.2);
            // Even rows change one column and odd rows four, so the updates don't all have the
            // same shape.
            if (i % 2 == 0)
                continue;
            row.set("YXQZ", QVariant());
            row.set("YXQX", i); // it was empty
            row.set("HWBH", "架'" + QString::number(i));
        }
    };
    Dataset mine = stock();
    change(mine);
    // Batch 1021 is row 21, an odd one, so change() has set its YXQX, which was read as empty. The
    // 7 now stored must count as a conflict, so the guard has to work for empty values too.
    database->execute("update KC_KCDTB set YXQX = 7 where SCPH = '1021'");
    const Dataset theirs = stock();
    EXPECT_THROW(database->write([&](Transaction& transaction) { mine.apply(transaction); }), Failure);
    EXPECT_TRUE(stock().sameRows(theirs));

    mine = stock();
    change(mine);
    database->write([&](Transaction& transaction) { mine.apply(transaction); });
    EXPECT_TRUE(stock().sameRows(mine));
    // Shows that sameRows can tell the two states apart, so the equality above means something.
    EXPECT_FALSE(stock().sameRows(theirs));
}

TEST_P(DataLayer, WhoeverHasChangedManyRecordsIsToldWhichToTakeBack) {
    database->execute(
        "insert into BM_YP (BM, MC, LSJ) values ('A1', '甲', 1), ('A2', '乙', 2), ('A3', '丙', 3)");
    Dataset drugs;
    drugs.open(*database, "BM_YP", {}, {}, "BM");
    for (int i = 0; i < drugs.count(); ++i) {
        drugs.at(i).set("LSJ", 10 + i);
        drugs.at(i).set("QY_FLAG", "F");
    }
    const auto save = [&] {
        return refusalOf([&] { database->write([&](Transaction& t) { drugs.apply(t); }); });
    };
    // The other user stores the same F that this one wants. It is a conflict all the same, because
    // the row was read with a different value.
    database->execute("update BM_YP set QY_FLAG = 'F' where BM = 'A1'");
    EXPECT_TRUE(save().contains("先改回[启用：是]，")) << save().toStdString();
    // Putting back the value that was read takes the column out of the save, so A1 no longer
    // conflicts.
    drugs.at(0).set("QY_FLAG", "T");
    database->execute("update BM_YP set LSJ = 9 where BM = 'A2'");
    EXPECT_EQ(save(), "[药品资料]中的[A2 乙]已被其他用户修改或删除，请重新打开后再试，或先改回[零售价：2]，"
                      "保存其它的修改！");
    drugs.at(1).set("LSJ", 2);
    EXPECT_EQ(save(), "");
    // A2 keeps the other user's 9, since its own change was taken back; the other two have their
    // new prices.
    EXPECT_EQ(database->value("select sum(LSJ) from BM_YP").toInt(), 10 + 9 + 12);
}

TEST_P(DataLayer, EveryWayOutButCommitRollsBack) {
    addStock("B1", 10);
    Dataset rows = stock();
    {
        // Leaving the block without commit() rolls back. The rows in memory must return to what
        // they were when apply was called, so that they can be saved again: one new row, B2.
        Transaction transaction(*database);
        rows.at(0).set("KCSL", 1);
        rows.remove(rows.at(0));
        // Copied from a fresh read, hence the quantity 10 and not the 1 set above.
        rows.append().copyFrom(stock().at(0));
        rows.at(0).set("SCPH", "B2");
        rows.apply(transaction);
        rows.at(0).set("KCSL", 99); // what a posting does after the save
    }
    EXPECT_EQ(rows.count(), 1);
    EXPECT_EQ(rows.at(0).text("SCPH"), "B2");
    EXPECT_TRUE(rows.at(0).isNew());
    EXPECT_EQ(rows.at(0).number("KCSL"), 10);
    EXPECT_EQ(stock().at(0).text("SCPH"), "B1");

    // A statement that failed and was swallowed may not end in a commit that PostgreSQL turns into a
    // rollback.
    if (GetParam() == Database::Engine::Postgres) {
        Transaction transaction(*database);
        EXPECT_THROW(database->execute("update KC_KCDTB set YXQZ = ?", {"nonsense"}), DatabaseFailure);
        EXPECT_THROW(transaction.commit(), Failure);
    }
}

TEST_P(DataLayer, LinesMoveUpWhenOneIsDeleted) {
    Dataset lines = Dataset::ofTable("RKD_MX");
    const auto number = [&] {
        for (int i = 0; i < lines.count(); ++i)
            lines.at(i).set("XH", i + 1);
        database->write([&](Transaction& transaction) { lines.apply(transaction); });
    };
    for (int i = 0; i < 12; ++i)
        lines.append().set("ID", "1");
    number();
    lines.remove(lines.at(4));
    number();
    EXPECT_EQ(database->value("select max(XH) from RKD_MX").toInt(), 11);
}

TEST_P(DataLayer, NewRowsGetTheirIdentity) {
    Dataset carriers = Dataset::ofTable("GSP_CYDW");
    carriers.append().set("DWMC", "甲");
    carriers.append().set("DWMC", "乙");
    database->write([&](Transaction& transaction) { carriers.apply(transaction); });
    // The rows were appended without an ID; apply has to bring back what the database assigned, in
    // the order of the rows.
    EXPECT_GT(carriers.at(0).integer("ID"), 0);
    EXPECT_EQ(carriers.at(1).integer("ID"), carriers.at(0).integer("ID") + 1);
}

TEST(CatalogueOfFields, AFieldIsCalledWhatMostTablesCallIt) {
    for (const auto& [field, caption] : {std::pair("KCSL", "库存数量"), {"BM", "编码"}, {"JBRMC", "经办人"}})
        EXPECT_EQ(Catalogue::instance().usual(field)->caption, caption) << field;
}

TEST_P(DataLayer, AnOlderAccountSetIsUpgraded) {
    const Catalogue& catalogue = Catalogue::instance();
    EXPECT_TRUE(catalogue.isCurrent(*database));
    // Taken before the damage, to show at the end that three upgrades have neither lost nor
    // doubled these rows.
    const int columns = database->value("select count(*) from GG_TB_MX").toInt();
    // One gap of each kind follows: a table, an index, a column and a row. The renamed row is no
    // gap and must keep its name.
    database->execute("drop table BM_DQ");
    database->execute("drop index BM_YP_1");
    database->execute("alter table BM_YP drop column PWXQ");
    database->execute("delete from GG_QX where ZJF = 'SEE_CB'");
    database->execute("update GG_QX set MC = 'mine' where ZJF = 'SEE_GHS'");
    database->execute("update GG_XTBL set SchemaMark = ''");
    EXPECT_FALSE(catalogue.isCurrent(*database));

    // After an update the workstations log in together.
    std::mutex connecting;
    std::atomic_int upgraded = 0;
    std::vector<std::thread> workstations;
    for (int i = 0; i < 3; ++i)
        workstations.emplace_back([&] {
            // Connecting is done one at a time, but the lock is released before upgrade, so that
            // the upgrades can overlap.
            std::unique_lock lock(connecting);
            const auto own = set->connect();
            lock.unlock();
            // An exception that leaves a thread ends the whole program, so a Failure is turned
            // into a test failure here.
            try {
                catalogue.upgrade(*own);
                ++upgraded;
            } catch (const Failure& failure) {
                ADD_FAILURE() << failure.text().toStdString();
            }
        });
    for (std::thread& workstation : workstations)
        workstation.join();
    EXPECT_EQ(upgraded, 3);
    EXPECT_TRUE(catalogue.isCurrent(*database));
    // The query itself would fail if the table or its column were still absent, and so would the
    // next one without PWXQ.
    EXPECT_EQ(database->value("select count(*) from BM_DQ where FL = '*'").toInt(), 0);
    EXPECT_EQ(database->value("select count(PWXQ) from BM_YP").toInt(), 0);
    EXPECT_TRUE(database->indexNames().contains("BM_YP_1", Qt::CaseInsensitive));
    EXPECT_EQ(database->value("select count(*) from GG_QX where ZJF = 'SEE_CB'").toInt(), 1);
    EXPECT_EQ(database->value("select MC from GG_QX where ZJF = 'SEE_GHS'").toString(), "mine");
    EXPECT_EQ(database->value("select count(*) from GG_TB_MX").toInt(), columns);
}

// The update of one workstation adds columns under the others.
TEST_P(DataLayer, WhoeverIsWorkingWhileColumnsAreAddedGoesOn) {
    addStock("B1", 10);
    const auto look = [&] {
        // PostgreSQL refuses a prepared select * once its table has gained a column, and the star
        // may stand alone or behind an alias.
        for (const char* sql :
             {"select * from KC_KCDTB where YPBM = ?", "select K.* from KC_KCDTB K where YPBM = ?"})
            EXPECT_EQ(database->select(sql, {"A1"}, "KC_KCDTB").count(), 1);
    };
    // The first look after the second new column happens inside a transaction, where an error from
    // PostgreSQL would spoil whatever follows. The sale must count exactly once: 10 becomes 9.
    const auto sell = [&] {
        database->write([&](Transaction& transaction) {
            look();
            transaction.database().execute("update KC_KCDTB set KCSL = KCSL - 1");
        });
    };
    look();
    const auto other = set->connect();
    other->execute("alter table KC_KCDTB add column NEWER text");
    look();
    other->execute("alter table KC_KCDTB add column NEWEST text");
    sell();
    EXPECT_EQ(stock().at(0).number("KCSL"), 9);
}

TEST(DatasetInMemory, SortFilterAndFindKeepRowsApart) {
    Dataset rows({{"BM", FieldType::Text}, {"SL", FieldType::Decimal}});
    for (const auto& [code, quantity] : {std::pair("b", 2.0), {"A", 3.0}, {"c", 1.0}}) {
        Row row = rows.append();
        row.set("BM", code);
        row.set("SL", quantity);
    }
    // A Row stays with its record and not with a position: it still shows b after the sort has
    // moved that from 0 to 1.
    const Row b = rows.at(0);
    rows.sort("bm");
    EXPECT_EQ(rows.at(0).text("BM"), "A");
    EXPECT_EQ(b.text("BM"), "b");
    EXPECT_EQ(rows.positionOf(b), 1);
    EXPECT_EQ(rows.find({{"BM", "C"}}).number("SL"), 1);
    EXPECT_FALSE(rows.find({{"BM", "d"}}));
    // Count and sum go by what the filter lets through: 3 and 2 remain, the 1 is left out.
    rows.setFilter([](const RowView& row) { return row.number("SL") > 1; });
    EXPECT_EQ(rows.count(), 2);
    EXPECT_EQ(rows.sum("SL"), 5);
}

TEST(DatasetInMemory, SumsAreExact) {
    Dataset rows({{"JE", FieldType::Decimal}});
    // Adding a thousand such doubles one by one gathers rounding errors, so a plain loop could
    // miss the exact total.
    for (int i = 0; i < 1000; ++i)
        rows.append().set("JE", 12345678901.2345);
    EXPECT_EQ(rows.sum("JE"), 12345678901234.5);
}

TEST(DatasetInMemory, AFieldThatDoesNotExistCanNotBeSet) {
    Dataset rows({{"BM", FieldType::Text}});
    EXPECT_THROW(rows.append().set("BN", "1"), Failure);
}

TEST(DatasetInMemory, ARowThatIsNotThereEndsTheStepAndNotTheProgram) {
    const auto use = [](const std::function<void(Row)>& with) {
        // Touching the missing row must both report a test failure with these words and throw. The
        // outer macro expects that report and keeps it from failing the run.
        EXPECT_NONFATAL_FAILURE(EXPECT_THROW(with(Dataset::ofTable("BM_YP").at(0)), Failure), "wasn't found");
    };
    use([](const Row& row) { row.text("MC"); });
    use([](const Row& row) { row.number("LSJ"); });
    use([](const Row& row) { row.set("MC", "药"); });
}

TEST(Settings, ANumberOutsideItsRangeReadsAsTheDefault) {
    QTemporaryDir folder;
    IniFile ini(folder.filePath("Default.ini"));
    // For JD in Public 0 and 4 pass, while -1 and 5 give the default, also under lower-case names.
    // In Other the same key may be 400, yet a negative Count still reads as the default.
    for (const auto& [section, key, text, expected] : {
             std::tuple("Public", "JD", "4", 4),
             {"Public", "JD", "0", 0},
             {"Public", "JD", "400", 2},
             {"public", "jd", "5", 2},
             {"Public", "JD", "-1", 2},
             {"Public", "JD", "3.5", 2},
             {"GSP", "Repair_Alert_Days", "0", 2},
             {"RKD", "AllCopies", "100000", 2},
             {"Other", "JD", "400", 400},
             {"Other", "Count", "-1", 2},
         }) {
        ini.set(section, key, text);
        EXPECT_EQ(ini.integer(section, key, 2), expected) << key << "=" << text;
    }
}

TEST(Settings, TwoProgramsShareAFile) {
    QTemporaryDir folder;
    const QString path = folder.filePath("Default.ini");
    // Both are opened before either has written, so a set has to keep what the other program has
    // stored since, or the last writer would wipe out the rest.
    IniFile office(path), till(path);
    office.set("Public", "SRF", "拼音 = \"双拼\" ; x");
    till.set("POS", "DH", false);
    office.set("POS", "QX", true);
    const IniFile later(path);
    EXPECT_EQ(later.text("Public", "SRF"), "拼音 = \"双拼\" ; x");
    EXPECT_FALSE(later.flag("POS", "DH", true));
    EXPECT_TRUE(later.flag("pos", "qx", false));
    EXPECT_EQ(later.integer("POS", "none", 7), 7);

    QFile damaged(folder.filePath("damaged.ini"));
    ASSERT_TRUE(damaged.open(QIODevice::WriteOnly));
    damaged.write(QByteArray(100, '\0'));
    damaged.close();
    EXPECT_THROW(IniFile(damaged.fileName()), Failure);
    EXPECT_THROW(IniFile("/proc/none/x.ini").set("a", "b", "c"), Failure);

    // QFile::copy doesn't overwrite, so the good file has to go first.
    QFile::remove(path);
    ASSERT_TRUE(QFile::copy(damaged.fileName(), path));
    EXPECT_THROW(office.begin(), Failure);
    QFile::remove(path);
    office.set("POS", "LJ", true);
    EXPECT_TRUE(IniFile(path).flag("POS", "LJ", false)) << "once the file is mended, all is written again";
    EXPECT_NO_THROW(IniFile("/proc/none/x.ini").keep("a", "b", "c")) << "a habit holds nobody up";
}

} // namespace
