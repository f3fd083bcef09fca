/*
 * Checks what happens to records that other tables refer to by code or name when they are deleted,
 * renamed, changed or newly entered. The first two tests walk the columns of the catalogue instead
 * of a fixed list, so a column added there is tried as well. They work through triedOut, which
 * leaves nothing behind in the database. The tests with rows of their own insert these through
 * run, change records in a Dataset and apply it inside a write. What they compare is the text of
 * the refusal, which is empty when the change went through.
 */
#include "core/data/references.h"

#include "masterdata/records/codetables.h"
#include "masterdata/records/masterrecords.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"
#include "tests/support/worker.h"

namespace {

// Runs in a transaction that is taken back, and answers the refusal.
QString triedOut(const std::function<void(Transaction&)>& work) {
    return refusalOf([&] {
        FormDM->MainConnection->write([&](Transaction& transaction) {
            work(transaction);
            // Reached when work went through: the exception takes the transaction back, and its
            // empty text reads as no refusal. A failure inside work leaves earlier with its own
            // text.
            throw Failure({});
        });
    });
}

// Filler for key parts that a test does not care about. It differs from the values under test (Q7,
// 77, Q8, 78), so a filled key is not mistaken for the reference.
QVariant keyValue(const Column& column) {
    return column.isDate() ? QVariant("2026-01-01") : column.isNumber() ? QVariant(71) : QVariant("Q1");
}

// Takes the values by copy because it adds the missing parts of the key to them.
void insertRow(Database& database, const TableInfo& table, QMap<QString, QVariant> values) {
    for (const QString& part : table.key)
        if (!values.contains(part))
            values.insert(part, keyValue(*table.column(part)));
    // A QMap gives keys() and values() in the same order, so each mark receives the value of its
    // own column.
    database.execute("insert into " + table.name + " (" + QStringList(values.keys()).join(", ") +
                         ") values " + marksFor(values.size()),
                     values.values());
}

// All columns that name records, with the table and the field that they name.
void forEachNaming(const std::function<void(const TableInfo& table, const Column& column,
                                            const TableInfo& record, const QString& field)>& work) {
    for (const TableInfo& table : Catalogue::instance().tables())
        for (const Column& column : table.columns) {
            // The first word names the record, as table or table.field. What stands before the
            // first dot must be a table of the catalogue, or the column is skipped.
            const QString names = column.names.section(' ', 0, 0);
            const TableInfo* record = Catalogue::instance().table(names.section('.', 0, 0));
            if (!record)
                continue;
            // Marks around the field are dropped: "BM_X.MC," would give the table BM_X and the
            // field MC.
            QString field = names.section('.', 1);
            field.remove(QRegularExpression("\\W"));
            // Without a field the column goes by BM, or by the first part of the key where the
            // table has no BM.
            work(table, column, *record,
                 !field.isEmpty()       ? field
                 : record->column("BM") ? QString("BM")
                                        : record->key.first());
        }
}

struct References : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(References);

// Writes a record and a row that names it, for one naming column at a time, then deletes the
// record through a Dataset, which has to be refused.
TEST_P(References, WhoeverNamesARecordKeepsIt) {
    int tried = 0;
    forEachNaming(
        [&](const TableInfo& table, const Column& column, const TableInfo& record, const QString& field) {
            const QVariant name = record.column(field)->isText() ? QVariant("Q7") : QVariant(77);
            const QString refusal = triedOut([&](Transaction& transaction) {
                Database& database = transaction.database();
                QMap<QString, QVariant> holder{{column.name, name}};
                // A last character that is no word character is the separator of a list. With a
                // comma the holder stores 'Q1','Q7', so the record must be found as one entry
                // among others.
                if (!QRegularExpression("\\W$").match(column.names).captured().isEmpty())
                    holder[column.name] = "'Q1'" + column.names.right(1) + "'Q7'";
                // The row needs a quantity to count as use: WhatPostingsGoByStaysWhileItIsUsed
                // sees the stock table named at a KCSL of 2 and no longer at 0.
                if (table.name == "KC_KCDTB")
                    holder["KCSL"] = 1;
                // The named field, the last part of the key and BM get one value, so the record is
                // met by whichever of them the check goes by. Where they are the same column, the
                // map keeps one entry.
                QMap<QString, QVariant> named{{field, name}, {record.key.last(), name}};
                if (record.column("BM"))
                    named["BM"] = name;
                insertRow(database, record, named);
                insertRow(database, table, holder);
                Dataset rows;
                rows.open(database, record.name, field + " = ?", {name});
                rows.remove(rows.at(0));
                rows.apply(transaction);
            });
            // Looks for a part of the text, since the refusal begins with the kind of the record,
            // which differs from table to table.
            EXPECT_TRUE(refusal.contains("在[" + table.title + "]中已使用，不能删除！"))
                << qPrintable(table.name + "." + column.name + ": " + refusal);
            ++tried;
        });
    // Without this count the test would also pass if the walk found no columns.
    EXPECT_GT(tried, 500);
}

TEST_P(References, ACodeThatNobodyHasIsRefused) {
    int tried = 0;
    forEachNaming([&](const TableInfo& table, const Column& column, const TableInfo&, const QString&) {
        // Left out are columns that name a record by a given field, and tables of these four
        // kinds.
        const QStringList kept{"document", "lines", "settlement", "stock"};
        if (column.names.contains('.') || kept.contains(table.kind))
            return;
        const QString code = column.isText() ? "Q8" : "78";
        const QString refusal = triedOut([&](Transaction& transaction) {
            Dataset rows = Dataset::ofTable(table.name);
            const Row row = rows.append();
            for (const QString& part : table.key)
                if (rows.column(part).type != FieldType::Auto && !rows.column(part).names.startsWith("BM_"))
                    row.set(part, keyValue(rows.column(part)));
            // Fills what must not be empty, so that the refusal is about the unknown code and not
            // about a missing value. A department has to exist, hence 01.
            for (const Column& other : rows.columns())
                if (other.limits.contains("filled") && row.isEmpty(other.name))
                    row.set(other.name, other.names.startsWith("BM_BM") ? QVariant("01") : keyValue(other));
            // Set last, because the loops above may have put a filler into this very column.
            row.set(column.name, code);
            rows.apply(transaction);
        });
        // A caption may have levels parted by |, and the refusal shows the last: "a|b" gives "b",
        // and one without | stays whole.
        EXPECT_EQ(refusal, "[" + column.caption.section('|', -1) + "]的值[" + code + "]不存在！")
            << qPrintable(table.name + "." + column.name);
        ++tried;
    });
    EXPECT_GT(tried, 40);
}

TEST_P(References, ANewNameReachesTheRowsThatStayInUse) {
    run->execute("insert into BM_GW (BM, MC) values ('51', '夜班岗')");
    run->execute("insert into BM_YG (BM, MC, BMBM, GW) values ('77', '李丽', '01', '销售岗,夜班岗,定价岗')");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, CKMC) values ('01', '0101', 'A', 'B', '默认仓库')");
    // Document 1 is posted (SH is T) and document 2 is not. Their lines have the same IDs, so in
    // both tables row 0 must keep the old name and row 1 take the new one.
    run->execute("insert into RKD_ZB (ID, SH, CKBM, CKMC) values ('1', 'T', '0101', '默认仓库'), "
                 "('2', 'F', '0101', '默认仓库')");
    run->execute("insert into RKD_MX (ID, XH, CKBM, CKMC) values ('1', 1, '0101', '默认仓库'), "
                 "('2', 1, '0101', '默认仓库')");
    // Answers the refusal, or an empty text once the new name is written. The code must exist, as
    // row 0 is used unasked.
    const auto rename = [](const char* table, const char* code, const char* name) {
        return refusalOf([&] {
            Dataset rows;
            rows.open(*FormDM->MainConnection, table, "BM = ?", {code});
            rows.at(0).set("MC", name);
            FormDM->MainConnection->write([&](Transaction& transaction) { rows.apply(transaction); });
        });
    };
    EXPECT_EQ(rename("BM_CK", "0101", "一号库"), "");
    EXPECT_EQ(run->value("select CKMC from KC_KCDTB").toString(), "一号库");
    for (const QString table : {"RKD_ZB", "RKD_MX"}) {
        const Dataset names = FormDM->MainConnection->select("select CKMC from " + table + " order by ID");
        EXPECT_EQ(names.at(0).text("CKMC"), "默认仓库") << "what was posted says what it said";
        EXPECT_EQ(names.at(1).text("CKMC"), "一号库");
    }
    run->execute("insert into GSP_SBXX (BMBM, BMMC, SBBH) values ('01', '本店', '1')");
    run->execute("insert into GSP_SBXX (BMBM, BMMC, SBBH) values ('02', '分店', '2')");
    run->execute("insert into GSP_YGPXJL (BMBM, BMMC) values ('01', '本店')");
    EXPECT_EQ(rename("BM_BM", "01", "总店"), "");
    EXPECT_EQ(run->value("select min(BMMC) || max(BMMC) from GSP_SBXX where BMBM = '01'").toString(),
              "总店总店")
        << "the shop's machines stay its own";
    EXPECT_EQ(run->value("select BMMC from GSP_YGPXJL").toString(), "本店") << "what was done there then";
    EXPECT_EQ(rename("BM_GW", "51", "晚班岗"), "");
    // The middle entry of the list is replaced and its neighbours stay as they were.
    EXPECT_EQ(run->value("select GW from BM_YG where BM = '77'").toString(), "销售岗,晚班岗,定价岗");
    run->execute("insert into GZ_MX (ND, YF, BM, MC) values ('2026', '1', '77', '李丽')");
    EXPECT_EQ(rename("BM_YG", "77", "李莉"), "");
    EXPECT_EQ(run->value("select MC from GZ_MX").toString(), "李莉") << "or the year's pay has two rows";
    run->execute("insert into BM_JLDW (BM, MC) values ('91', '大包')");
    run->execute("insert into BM_YP (BM, MC, JLDW) values ('H', '枸杞子', '大包')");
    // The unit here is that of the part H, not of T, so it follows the unit's new name along with
    // BM_YP.
    run->execute("insert into YP_ASS (YPBM, ASS_YPBM, JLDW) values ('T', 'H', '大包')");
    EXPECT_EQ(rename("BM_JLDW", "91", "袋装"), "");
    EXPECT_EQ(run->value("select JLDW from YP_ASS").toString(), "袋装") << "as its part is counted now";
    EXPECT_EQ(rename("BM_GW", "12", "审方岗"), "[处方审核岗]由系统使用，不能修改名称！");
}

// Drugs hold the name of their form, not its code. While another form in use has the same name,
// one may be renamed or deleted and the drug stays as it is. Once 72 and 73 are gone, 71 is held:
// 74 has the same name, but its QY_FLAG is F.
TEST_P(References, OfTwoRecordsWithOneNameOneMayGo) {
    run->execute("insert into BM_JX (BM, MC, QY_FLAG) values ('71', '甲剂', 'T'), ('72', '甲剂', 'T'), "
                 "('73', '甲剂', 'T'), ('74', '甲剂', 'F')");
    run->execute("insert into BM_YP (BM, MC, JLDW, JXMC) values ('A', '甘草', '克', '甲剂')");
    const auto change = [](const char* code, const QString& name) {
        return refusalOf([&] {
            Dataset rows;
            rows.open(*FormDM->MainConnection, "BM_JX", "BM = ?", {code});
            // An empty name stands for deleting the record.
            name.isEmpty() ? rows.remove(rows.at(0)) : rows.at(0).set("MC", name);
            FormDM->MainConnection->write([&](Transaction& transaction) { rows.apply(transaction); });
        });
    };
    const auto form = [&] { return run->value("select JXMC from BM_YP where BM = 'A'").toString(); };
    EXPECT_EQ(change("72", "乙剂"), "");
    EXPECT_EQ(form(), "甲剂");
    EXPECT_EQ(change("73", {}), "");
    EXPECT_EQ(change("71", {}), "该[剂型]在[药品资料]中已使用，不能删除！");
    run->execute("insert into BM_JX (BM, MC) values ('75', '甲剂')");
    EXPECT_EQ(change("71", "丙剂"), "");
    EXPECT_EQ(form(), "丙剂") << "the first one was meant";
}

TEST_P(References, TwoNamesThatAreExchangedMeanWhatTheyMeant) {
    run->execute("insert into BM_JX (BM, MC) values ('71', '甲剂'), ('72', '乙剂')");
    run->execute("insert into BM_YP (BM, MC, JLDW, JXMC) values ('A', '甘草', '克', '甲剂'), "
                 "('B', '黄芪', '克', '乙剂')");
    Dataset rows;
    rows.open(*FormDM->MainConnection, "BM_JX", "BM in ('71', '72')", {}, "BM");
    rows.at(0).set("MC", "乙剂");
    rows.at(1).set("MC", "甲剂");
    FormDM->MainConnection->write([&](Transaction& transaction) { rows.apply(transaction); });
    const auto forms = [] {
        return linesOf(*FormDM->MainConnection, "select BM, JXMC from BM_YP order by BM");
    };
    // After a plain exchange both names still exist, so the drugs keep their text, although each
    // name now belongs to the other code.
    EXPECT_EQ(forms(), "A 甲剂\nB 乙剂");
    // Here the drugs follow their records. In the second round 71 goes from 丙剂 to 乙剂 and 72 from
    // 乙剂 to 丁剂. Replacing one name after the other would turn B into 乙剂 and then, together with A,
    // into 丁剂.
    for (const auto& [first, second, expected] :
         {std::tuple("丙剂", "乙剂", "A 乙剂\nB 丙剂"), {"乙剂", "丁剂", "A 丁剂\nB 乙剂"}}) {
        rows.at(0).set("MC", first); // one takes the name that the other gives up
        rows.at(1).set("MC", second);
        FormDM->MainConnection->write([&](Transaction& transaction) { rows.apply(transaction); });
        EXPECT_EQ(forms(), expected);
    }
}

TEST_P(References, WhatPostingsGoByStaysWhileItIsUsed) {
    run->execute("insert into BM_YP (BM, MC, JLDW, CB_FLAG) values ('A', '甘草', '克', 'M')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'A', '', 2)");
    run->execute("insert into XSD_ZB (ID, BMBM) values ('1', '01')");
    run->execute("insert into XSD_JS (ID, XH, BM) values ('1', 1, '03')");
    const auto change = [](const char* table, const char* code, const char* field, const char* value) {
        return refusalOf([&] {
            Dataset rows;
            rows.open(*FormDM->MainConnection, table, "BM = ?", {code});
            rows.at(0).set(field, value);
            FormDM->MainConnection->write([&](Transaction& transaction) { rows.apply(transaction); });
        });
    };
    EXPECT_EQ(change("BM_YP", "A", "CB_FLAG", "N"), "该[药品]在[库存动态表]中已使用，不能修改[成本方式]！");
    // The stock row stays but is empty, so it no longer holds the drug; the sale line added next
    // does.
    run->execute("update KC_KCDTB set KCSL = 0");
    EXPECT_EQ(change("BM_YP", "A", "JLDW", "片"), "");
    run->execute("insert into XSD_MX (ID, XH, YPBM) values ('1', 1, 'A')");
    EXPECT_EQ(change("BM_YP", "A", "CB_FLAG", "N"),
              "该[药品]在[销售出库单明细]中已使用，不能修改[成本方式]！")
        << "who takes the sale back gets stock again";
    EXPECT_EQ(change("BM_BM", "01", "LX", "科室"), "该[部门]在[销售出库单主表]中已使用，不能修改[类型]！");
    EXPECT_EQ(change("BM_JSFS", "03", "LX", "0"), "该[结算方式]在[销售出库单结算]中已使用，不能修改[类型]！");
    // The same change as for 03, but no settlement row uses 04.
    EXPECT_EQ(change("BM_JSFS", "04", "LX", "0"), "");
}

TEST_P(References, ACodeIsNeverGivenTwice) {
    const auto add = [](const QString& name) {
        DrugRecord drug;
        drug.create("01");
        drug.head().set("MC", name);
        drug.head().set("JLDW", "盒");
        drug.save();
        // Read after save, when the code is settled.
        return drug.head().text("BM");
    };
    EXPECT_EQ(add("甘草"), "010001");
    EXPECT_EQ(add("黄芪"), "010002");
    DrugRecord drug;
    drug.open("010002");
    // Loaded before the drug is deleted and saved afterwards. This must be refused, or a price
    // would be left for a drug that is gone. The deleted 010002 is not handed out again either:
    // the next drug gets 010003.
    DrugRecord open;
    open.open("010002");
    drug.remove();
    EXPECT_EQ(add("当归"), "010003");
    open.appendSide("YP_Price").set("BMBM", "01");
    EXPECT_EQ(refusalOf([&] { open.save(); }), "[药品编码]的值[010002]不存在！");
}

const Worker drugWorker("newDrug", [](const QStringList& words) {
    const WorkerRun run(words);
    DrugRecord drug;
    drug.create("01");
    drug.head().set("MC", "甘草");
    drug.head().set("JLDW", "克");
    // Each worker has its drug ready before one of them saves, so codes settled as early as create
    // would collide.
    Worker::awaitOthers();
    const QString refusal = refusalOf([&] { drug.save(); });
    return refusal.isEmpty() ? drug.head().text("BM") : refusal;
});

TEST_P(References, WhoeverEntersARecordAtTheSameMomentSavesIt) {
    // Four workers get the same database. The order in which they finish is open, hence the
    // sorting.
    QStringList codes = drugWorker.runTogether(QList<QStringList>(4, {addressOf(run->set)}));
    codes.sort();
    EXPECT_EQ(codes, QStringList({"010001", "010002", "010003", "010004"}));
}

// A category to try: the code above it (* for the top level), its own code, and the expected
// refusal, empty if it is accepted.
struct Place {
    const char *above, *code, *refusal;
};

TEST_P(References, InATreeNoCodeBeginsWithThatOfAStranger) {
    run->execute("delete from BM_YPLB");
    run->execute("insert into BM_YPLB (BM, MC, FL) values ('01', '西药', '*'), ('0102', '片剂', '01'), "
                 "('05', '器械', '*')");
    // 010201 may begin with 01 and 0102, as both stand above it. 01021 begins with 0102, which is
    // only its neighbour under 01. For 0 it is the other way round: the existing 01 would begin
    // with the new code, so the refusal names 01.
    for (const Place& place : {Place{"*", "02", ""}, Place{"01", "0103", ""}, Place{"0102", "010201", ""},
                               Place{"*", "011", "编码[011]不能以[01]开头，它不是其下级！"},
                               Place{"*", "0", "编码[01]不能以[0]开头，它不是其下级！"},
                               Place{"01", "01021", "编码[01021]不能以[0102]开头，它不是其下级！"}}) {
        const QString refusal = triedOut([&](Transaction& transaction) {
            Dataset rows = Dataset::ofTable("BM_YPLB");
            const Row row = rows.append();
            row.set("BM", place.code);
            row.set("MC", "新类");
            row.set("FL", place.above);
            rows.apply(transaction);
        });
        EXPECT_EQ(refusal, place.refusal) << place.code;
    }
    // Written past the check, as an old row might be. Read as a number, 011 would be the highest
    // code, yet the next one follows 05 and has two digits.
    run->execute("insert into BM_YPLB (BM, MC, FL) values ('011', '旧类', '*')");
    CodeRows rows({.table = "BM_YPLB", .title = "药品类别", .roots = {{.caption = "药品类别"}}});
    EXPECT_EQ(rows.append().text("BM"), "06") << "codes of a level are equally long";
}

} // namespace
