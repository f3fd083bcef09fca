/*
 * Runs record objects for drugs, employees, departments, storehouses and partners against a
 * database, then drives the list windows and dialogs built on them. A test creates or opens a
 * record, edits its head and side rows, saves, and compares the record, the tables or the refusal
 * text. Writing a field with set does only that; the tests call changed, enter, sideChanged or
 * enterSide where dependent fields or typed shortcuts are to be worked out, as a form would.
 * Window tests go through actions, key presses and dialogHook, and read the message boxes from
 * boxes. Many expected codes are counted on from the records stored before, so the order of the
 * saves matters.
 */
#include "masterdata/records/recordwindows.h"
#include "core/rules/login.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/remains.h"
#include "masterdata/pickers/importrows.h"
#include "masterdata/records/masterrecords.h"
#include "masterdata/records/recordform.h"
#include "masterdata/records/recordlist.h"
#include "tests/core/program.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QTest>
#include <QToolButton>
#include <QTreeWidget>

namespace {

struct Records : RunOnBothDatabases {
    // The record is left unsaved, so that a test can still edit it. The unit is filled in because
    // a drug without one is refused.
    static void newDrug(DrugRecord& drug, const QString& name, const QString& category = "01") {
        drug.create(category);
        drug.head().set("MC", name);
        // JP comes from this call and not from the set before it: 血糖仪 gives XTY.
        drug.changed("MC");
        drug.head().set("JLDW", "盒");
    }
    // Nothing is saved here. An empty login makes an employee who doesn't log in, and two such
    // employees don't clash over it.
    static void newEmployee(StaffRecord& employee, const QString& name, const QString& login = {}) {
        employee.create("01");
        employee.head().set("MC", name);
        employee.head().set("DLMC", login);
    }
};
INSTANTIATE_ON_BOTH(Records);

TEST_P(Records, ADrugIsStoredWithAllThatBelongsToIt) {
    DrugRecord item;
    newDrug(item, "血糖试纸", "04");
    // Saved first so that it takes 040001. The second drug of category 04 then gets 040002, and
    // the kit below has a part to refer to.
    item.save();
    DrugRecord drug;
    newDrug(drug, "血糖仪", "04");
    EXPECT_EQ(drug.head().text("BM"), "040002");
    EXPECT_EQ(drug.head().text("JP"), "XTY");

    // Of the three price rows appended in this test one is blank, one is good and one is a
    // duplicate that is removed again. The single stored row found later shows that save drops the
    // blank one instead of refusing it.
    drug.appendSide("YP_Price"); // never filled in
    const Row price = drug.appendSide("YP_Price");
    // With a price the row is no longer blank, so its missing department counts as an error.
    price.set("LSJ", 99);
    EXPECT_EQ(refusalOf([&] { drug.save(); }), "请先填写[部门售价]的[部门编码]！");
    price.set("BMBM", "01");
    drug.sideChanged("YP_Price", price, "BMBM");
    EXPECT_EQ(price.text("BMMC"), "本店");
    drug.appendSide("YP_Price").set("BMBM", "01");
    EXPECT_EQ(refusalOf([&] { drug.save(); }), "[部门售价]中[01]重复！");
    // One row for department 01 is left, so the next save gets past the duplicate check and
    // reaches the kit.
    drug.removeSide("YP_Price", drug.side("YP_Price").current());
    const Row kit = drug.appendSide("YP_KB");
    // enterSide checks what was typed and returns the value to store; the caller still has to set
    // it. A refused entry leaves the row usable for the next try.
    EXPECT_EQ(refusalOf([&] { drug.enterSide("YP_KB", kit, "KBBM", "040002"); }), "不能选择药品本身！");
    EXPECT_EQ(refusalOf([&] { drug.enterSide("YP_KB", kit, "KBBM", "x"); }), "没有编码为[x]的药品！");
    kit.set("KBBM", drug.enterSide("YP_KB", kit, "KBBM", "040001"));
    // The part's name is there without a call of sideChanged, unlike the department's name above.
    EXPECT_EQ(kit.text("DRUG_MC"), "血糖试纸");
    EXPECT_EQ(refusalOf([&] { drug.save(); }), "请先填写[捆绑药品]的[捆绑数量]！");
    kit.set("KBSL", 1);
    // YP_FB needs no appendSide: the record already offers a current row to write to.
    drug.side("YP_FB").current().set("YT", "家用");
    drug.save();

    DrugRecord again;
    again.open("040002");
    EXPECT_EQ(again.side("YP_Price").count(), 1);
    EXPECT_EQ(again.side("YP_KB").at(0).text("DRUG_MC"), "血糖试纸");
    EXPECT_EQ(again.side("YP_FB").at(0).text("YT"), "家用");
    // Emptying the only filled field makes the row blank, and save then deletes the stored one.
    again.side("YP_FB").at(0).set("YT", "");
    again.save();
    EXPECT_EQ(run->value("select count(*) from YP_FB").toInt(), 0);
    // Disabled before copying, to show that the copy doesn't inherit the flag.
    again.setEnabled(false);
    again.copy();
    EXPECT_TRUE(again.head().flag("QY_FLAG")) << "the new pack of one that isn't sold any more";
    EXPECT_EQ(again.head().text("BM") + again.head().text("MC"), "040003血糖仪");

    // The order matters: 040001 is part of the kit of 040002 and can go only after that one, whose
    // removal takes its kit and price rows along.
    item.open("040001");
    EXPECT_EQ(refusalOf([&] { item.remove(); }), "该[药品]在[药品捆绑定义]中已使用，不能删除！");
    drug.open("040002");
    drug.remove();
    // Neither count can be negative, so a sum of 0 proves both tables empty.
    EXPECT_EQ(run->value("select count(*) from YP_KB").toInt() +
                  run->value("select count(*) from YP_Price").toInt(),
              0);
    // The record opened before the refusal is still loaded, so it can be removed without opening
    // it again.
    item.remove();
    EXPECT_EQ(refusalOf([&] { item.open("040001"); }), "该[药品]已被删除！");
}

TEST_P(Records, ANameMayBeTypedByItsCodeOrInitials) {
    // Two entries share the name 贴膏丁, which makes the initials tgd ambiguous.
    run->execute("insert into BM_JX (BM, MC) values ('91', '颗粒剂甲'), ('92', '贴膏丁'), ('93', '贴膏丁')");
    run->execute("insert into BM_GW (BM, MC) values ('91', '仓管岗')");
    DrugRecord drug;
    newDrug(drug, "甘草");
    // A full code or unambiguous initials become the name. Ambiguous initials, a mere part of a
    // name and an empty text come back as typed.
    for (const auto& [typed, meant] :
         {std::pair("kljj", "颗粒剂甲"), {"91", "颗粒剂甲"}, {"tgd", "tgd"}, {"颗粒", "颗粒"}, {"", ""}})
        EXPECT_EQ(drug.enter("JXMC", typed).toString(), meant);
    EXPECT_EQ(drug.enter("JLDW", "g").toString(), "g") << "no 罐";
    StaffRecord employee;
    newEmployee(employee, "李丽");
    // The field holds a list, and its items are looked up one by one: 销售岗 is a name already, 91
    // becomes 仓管岗.
    EXPECT_EQ(employee.enter("GW", "销售岗,91").toString(), "销售岗,仓管岗");
}

TEST_P(Records, APartOfAKitMayBeScanned) {
    run->execute("insert into BM_YP (BM, MC, TM) values ('A1', '试纸', '6901234567892')");
    DrugRecord drug;
    newDrug(drug, "血糖仪", "04");
    // The scanned bar code is turned into the drug's own code, which is what the kit row stores.
    EXPECT_EQ(drug.enterSide("YP_KB", drug.appendSide("YP_KB"), "KBBM", "6901234567892").toString(), "A1");
}

TEST_P(Records, WhoDisablesAShopIsToldWhoWorksThere) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '二店', '*')");
    EXPECT_EQ(whatIsLeft("BM_BM", "02"), "");
    // Only 甲 is enabled, so the message counts one employee and not two.
    run->execute("insert into BM_YG (BM, MC, BMBM, QY_FLAG) values ('0100', '甲', '02', 'T'), "
                 "('0101', '乙', '02', 'F')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('02', '0201', '1', 'B1', 6)");
    EXPECT_EQ(whatIsLeft("BM_BM", "02"), "1个批次的库存、1名在用的员工");
    // A setting that names the record counts as something left, just like stock or staff.
    EXPECT_EQ(whatIsLeft("BM_WLDW", FormDM->DefaultCustomerCode), "[默认客户]的设置");
}

TEST_P(Records, ADrugBelongsToTheClassOfItsCategoryUntilAnotherIsChosen) {
    DrugRecord drug;
    newDrug(drug, "黄芪", "03");
    EXPECT_EQ(drug.head().text("YSSX"), "中药饮片") << "or it stands in no quality register";
    // Changes the category as a form would, with changed after set, and returns the class that
    // results.
    const auto classIn = [&](const char* category) {
        drug.head().set("LB", category);
        drug.changed("LB");
        return drug.head().text("YSSX");
    };
    EXPECT_EQ(classIn("01"), "一般药品");
    // Chosen by hand. Going back to 03 would otherwise give 中药饮片 again, so the last check shows
    // that the choice is kept.
    drug.head().set("YSSX", "中药材");
    EXPECT_EQ(classIn("03"), "中药材");
}

TEST_P(Records, ASpecialKindIsOneThatSalesKnow) {
    DrugRecord drug;
    newDrug(drug, "新康泰克", "01");
    drug.head().set("TSFL", "含麻黄碱");
    // Only the start is compared, as the rest of the message lists the permitted kinds.
    EXPECT_TRUE(refusalOf([&] { drug.save(); }).startsWith("[特殊药品分类]只能是"));
    drug.head().set("TSFL", "含麻黄碱类复方制剂");
    EXPECT_EQ(refusalOf([&] { drug.save(); }), "");
}

TEST_P(Records, AnotherTaxRateLeavesWhatWasLastPaid) {
    DrugRecord drug;
    newDrug(drug, "血糖仪", "04");
    drug.save();
    run->execute("update BM_YP set GZJ = 113, JJ = 113");
    FormDM->PurchasePriceField = "DJ";
    drug.open(QString(drug.head().text("BM")));
    drug.head().set("RT", 13);
    drug.changed("RT");
    // 113 taken as a price with 13% tax is 113 / 1.13 = 100 without it.
    EXPECT_EQ(drug.head().number("GZJ"), 100);
}

TEST_P(Records, ACopiedDrugHasNoPriceThatItsUserCannotSee) {
    DrugRecord drug;
    newDrug(drug, "地高辛片");
    drug.head().set("JJ", 5);
    drug.save();
    // The code is captured by value when the lambda is made, so both calls copy the same drug,
    // each through a fresh record that is opened under the rights of the moment.
    const auto copiedPrice = [code = drug.head().text("BM")] {
        DrugRecord copy;
        copy.open(code);
        copy.copy();
        return copy.head().number("JJ");
    };
    EXPECT_EQ(copiedPrice(), 5);
    // With this right alone he may open and copy the drug, but the copy starts at 0 instead of
    // showing him the 5.
    run->becomeEmployee("0100", "'ZL_YP'");
    EXPECT_EQ(copiedPrice(), 0);
}

TEST_P(Records, NobodyEntersADrugTwiceByAccident) {
    // Saved in turn, other becomes 010001 and drug 010002; the messages below name these codes.
    DrugRecord other, drug;
    newDrug(other, "奎尼丁");
    other.save();
    newDrug(drug, "地高辛片");
    for (const auto& [field, value] : {std::pair("PZWH", "国药准字H1"), {"GG", "0.25mg"}, {"TM", "6901"}})
        drug.head().set(field, value);
    drug.side("YP_FB").current().set("YT", "心衰");
    drug.appendSide("GG_PWJJ").set("JPBM", other.head().text("BM"));
    // Nothing stored has this licence and size yet, so there is no twin.
    EXPECT_EQ(drug.twin(), "");
    drug.save();

    drug.open("010002");
    // From here on drug is the unsaved copy 010003, while 010002 stays stored as the one it
    // resembles.
    drug.copy();
    EXPECT_EQ(drug.side("YP_FB").current().text("YT"), "心衰") << "the same substance in another pack";
    EXPECT_EQ(drug.side("GG_PWJJ").at(0).text("DRUG_MC"), "奎尼丁");
    const QString twin = "已有批准文号和规格相同的药品[010002-地高辛片]！";
    // twin only reports. The copy is saved further down with the same licence and size, whereas a
    // bar code in use makes save itself refuse.
    EXPECT_EQ(drug.twin(), twin);
    drug.head().set("TM", "6901");
    const QString taken = "条码[6901]已被[010002-地高辛片]使用，不能用于[010003-地高辛片]！";
    EXPECT_EQ(refusalOf([&] { drug.save(); }), taken);
    // Further bar codes are checked against the drugs' main ones, with the same message.
    EXPECT_EQ(refusalOf([&] { drug.enterSide("YP_YPDM", drug.appendSide("YP_YPDM"), "YPTM", "6901"); }),
              taken);
    // The code differs from 010002, but the name is the same, so the bar code may be shared.
    // Another name is refused below.
    EXPECT_EQ(barCodeRefusal("6901", "01E001-0001", "地高辛片"), "") << "a store's code for the same drug";
    EXPECT_NE(barCodeRefusal("6901", "01E001-0001", "奎尼丁"), "");

    drug.head().set("TM", "");
    drug.save();
    // One licence serves several herbs, so the name counts too: the first 黄芪 passes beside 甘草, and
    // only the second is reported. It is saved all the same.
    for (const auto& [herb, known] : {std::pair("甘草", ""), {"黄芪", ""}, {"黄芪", "已有批准"}}) {
        DrugRecord item;
        newDrug(item, herb);
        item.head().set("PZWH", "川20160280"); // the maker's licence for all its herbs
        EXPECT_EQ(item.twin().left(4), known);
        item.save();
    }
    // One row belongs to the original and one to the copy, so the side rows were really stored for
    // both.
    EXPECT_EQ(run->value("select count(*) from GG_PWJJ").toInt(), 2);
    EXPECT_EQ(run->value("select count(*) from YP_FB where YT = '心衰'").toInt(), 2);

    Dataset sheet = Dataset::ofTable("BM_YP");
    const Row row = sheet.append();
    for (const char* field : {"MC", "JLDW", "PZWH", "GG"})
        row.set(field, drug.head().value(field));
    // completion returns a function that checks and completes one imported row at a time. It
    // remembers the rows it has accepted, so one function has to serve the whole sheet.
    const auto complete = other.completion({"MC", "JLDW", "PZWH", "GG"}, "01");
    EXPECT_EQ(refusalOf([&] { complete(row); }), twin);
    row.set("PZWH", "国药准字H2");
    EXPECT_EQ(refusalOf([&] { complete(row); }), "");
    // The same row was accepted by the call before, so it now repeats itself within the sheet. The
    // refused first call didn't count.
    EXPECT_EQ(refusalOf([&] { complete(row); }), "该药品在表中重复！");
}

TEST_P(Records, AWorkbookBringsWholeRecords) {
    // Returns the rows that completion accepted, still unsaved. A refused row is simply missing
    // from the result, so the tests look at its count or at isEmpty.
    const auto import = [](Record& record, const QStringList& fields, const QList<QVariantList>& sheet,
                           const QString& chosen = {}) {
        QList<ImportColumn> columns;
        for (const QString& field : fields) {
            // The size before appending is the column's index, so the fields are matched to the
            // sheet's columns in the order given. For JJ the heading says that the price includes
            // tax.
            columns.append(
                {{.field = field, .caption = field}, int(columns.size()), field == "JJ" ? "含税进价" : ""});
        }
        Dataset rows = Dataset::ofTable(record.kind.table);
        importRows(sheet, 0, columns, rows, record.completion(fields, chosen), [] { return true; });
        return rows;
    };
    // Applies to rows whose rate is blank or 0. So 11.3 / 1.13 = 10 in the first and last row,
    // while 10.9 / 1.09 = 10 uses the row's own rate of 9.
    FormDM->DefaultTaxRate = 13;
    DrugRecord drug;
    Dataset drugs = import(drug, {"MC", "LB", "JLDW", "JJ", "RT", "YXQX"},
                           {{"阿莫西林", "01", "盒", 11.3, "", "20270501"},
                            {"布洛芬", "西药", "盒", 10.9, 9},
                            {"缺单位", "02"},
                            {"感冒灵", "01", "盒", 11.3, 0}});
    drug.saveAll(drugs);
    const Dataset stored =
        FormDM->MainConnection->select("select BM, JP, RT, JJ, YXQX, JXQX from BM_YP order by BM");
    // Four rows went in; the one without a unit was left out.
    ASSERT_EQ(stored.count(), 3);
    EXPECT_EQ(stored.at(0).text("BM") + stored.at(0).text("JP"), "010001AMXL");
    EXPECT_EQ(stored.at(1).text("BM"), "010002") << "a category may be named";
    EXPECT_GT(stored.at(0).integer("YXQX"), 0) << "or receipts would drop its expiry dates";
    EXPECT_LT(stored.at(0).integer("YXQX"), 9999) << "a batch's last day says nothing of it";
    EXPECT_GT(stored.at(0).integer("JXQX"), 0) << "or nobody would be warned of them";
    // 13 by default and 9 from the row make 22.
    EXPECT_EQ(stored.at(0).number("RT") + stored.at(1).number("RT"), 22);
    EXPECT_EQ(stored.at(0).number("JJ"), 10) << "it is kept without tax";
    EXPECT_EQ(stored.at(1).number("JJ"), 10);
    EXPECT_EQ(stored.at(2).number("JJ"), 10) << "a rate of 0 is the usual one";

    PartnerRecord partner;
    // The kind of partner follows from the category: 201 gives 2 and, further down, 101 gives 1.
    EXPECT_EQ(import(partner, {"MC", "LB"}, {{"青禾诊所", "201"}}).at(0).integer("DWLX"), 2);
    // The name 第一类 fits more than one category, so the row is refused rather than guessed at.
    EXPECT_TRUE(import(partner, {"MC", "LB"}, {{"青禾诊所", "第一类"}}).isEmpty())
        << "suppliers have one too";
    const Dataset mixed = import(partner, {"MC", "LB"}, {{"青禾诊所"}, {"安和医药", "101"}}, "201");
    ASSERT_EQ(mixed.count(), 2);
    EXPECT_EQ(mixed.at(0).integer("DWLX"), 2) << "the category chosen in the list holds where a row has none";
    EXPECT_EQ(mixed.at(1).integer("DWLX"), 1);
    DepartmentRecord department;
    const Dataset departments = import(department, {"MC", "FL"}, {{"分店"}, {"外科", "01"}});
    // 分店 has no parent and gets 02; 外科 stands below 01 and gets 0101, one level deeper.
    EXPECT_EQ(departments.at(0).text("BM") + departments.at(1).text("BM"), "020101");
    EXPECT_EQ(departments.at(1).integer("CC"), 1);
    StaffRecord employee;
    // Li clashes with li although the case differs, so the first 王芳 is refused. That doesn't
    // reserve her name: the later row without a login is accepted, while the second 李丽 is a
    // duplicate.
    Dataset staff = import(employee, {"MC", "DLMC"}, {{"李丽", "li"}, {"王芳", "Li"}, {"李丽"}, {"王芳"}});
    ASSERT_EQ(staff.count(), 2) << "of two with one name or login the first counts";
    EXPECT_TRUE(staff.at(1).isEmpty("DLMC"));
    EXPECT_TRUE(import(drug, {"MC", "JLDW", "JFGZ"}, {{"甘草", "盒", "10分"}}).isEmpty()) << "no points rule";
    // The first A3 is refused for the bar code of A1. Its code isn't used up by that, so the
    // second A3, without a bar code, is accepted.
    Dataset coded = import(
        drug, {"BM", "MC", "JLDW", "TM"},
        {{"A1", "甲", "盒", "6901"}, {"A2", "乙", "盒"}, {"A3", "丙", "盒", "6901"}, {"A3", "丙", "盒"}});
    ASSERT_EQ(coded.count(), 3) << "a refused row may come again, mended";

    // What another workstation enters before they are saved is taken off the list.
    run->execute("insert into BM_YG (BM, MC, BMBM, QY_FLAG) values ('0500', '王芳', '01', 'T')");
    // The lower-case a2 still collides with the imported A2, as codes are compared without regard
    // to case.
    run->execute("insert into BM_YP (BM, MC) values ('a2', '丁')");
    for (auto [record, rows, refusal] :
         {std::tuple<Record*, Dataset*, QString>(&employee, &staff, "已有名称为[王芳]的员工，请加以区别！"),
          {&drug, &coded, "编码[A2]已存在！"}}) {
        EXPECT_EQ(refusalOf([&] { record->saveAll(*rows); }), refusal);
        // A refused saveAll leaves the offending row current, so the caller can take off just that
        // one and try again.
        rows->remove(rows->current());
        record->saveAll(*rows);
    }
    // 李丽 stands before the refused row. Being there exactly once after two attempts, she wasn't
    // left behind by the failed one.
    EXPECT_EQ(run->value("select count(*) from BM_YG where MC = '李丽'").toInt(), 1);
    EXPECT_EQ(run->value("select TM from BM_YP where BM = 'A1'").toString(), "6901");
}

TEST_P(Records, TwoWorkstationsMayBeginTheSameRecord) {
    // All three are begun before the first is saved, so each of them expects to become 010001.
    DrugRecord first, second, typed;
    for (DrugRecord* drug : {&first, &second, &typed}) {
        newDrug(*drug, "阿莫西林");
        // The record's address makes the bar code different for each drug, so that no refusal of a
        // bar code gets in the way of the codes tested here.
        drug->appendSide("YP_YPDM").set("YPTM", "690" + QString::number(quintptr(drug)));
    }
    first.save();
    second.save();
    // A code that was only proposed is replaced by the next free one when somebody else has taken
    // it, and the side rows follow it.
    EXPECT_EQ(second.head().text("BM"), "010002");
    EXPECT_EQ(run->value("select count(*) from YP_YPDM where YPBM = '010002'").toInt(), 1);
    // A code typed by the user is never changed behind his back; if it is taken, the save is
    // refused.
    typed.head().set("BM", "010002");
    EXPECT_EQ(refusalOf([&] { typed.save(); }), "该编码已存在!");

    DrugRecord imported; // its workbook names the next code itself
    imported.create("01");
    Dataset sheet = Dataset::ofTable("BM_YP");
    const Row row = sheet.append();
    for (const auto& [field, text] : {std::pair("BM", "010003"), {"MC", "布洛芬"}, {"JLDW", "盒"}})
        row.set(field, text);
    // The row carries the same 010003 that create would propose. It must count as given by the
    // workbook, so when it is taken it is refused and not renumbered.
    imported.completion({"BM", "MC", "JLDW"}, "01")(row);
    run->execute("insert into BM_YP (BM, MC) values ('010003', '甘草')");
    EXPECT_EQ(refusalOf([&] { imported.saveAll(sheet); }), "编码[010003]已存在！");
}

TEST_P(Records, ACodeOfAnOutsideCatalogueBelongsToOneDrugAndEachNamesTheOther) {
    run->execute("insert into YB_YPXX (YbCode) values ('X1')");
    run->execute("insert into SK_YPXX (spid) values ('X1')");
    // The second pass gives X1 to another drug. The catalogue must then point to the new one, and
    // the first drug must lose the code, which leaves a count of 1 in both passes.
    for (const QString name : {"阿莫西林", "头孢拉定"}) {
        DrugRecord drug;
        newDrug(drug, name);
        for (const char* field : {"YBBM", "SKBM"}) {
            drug.head().set(field, "X1");
            drug.changed(field);
        }
        drug.save();
        const QString code = drug.head().text("BM");
        EXPECT_EQ(run->value("select YdCode from YB_YPXX").toString(), code);
        EXPECT_EQ(run->value("select ypbm from SK_YPXX").toString(), code);
        EXPECT_EQ(run->value("select BM from BM_YP where YBBM = 'X1' or SKBM = 'X1'").toString(), code);
        EXPECT_EQ(run->value("select count(*) from BM_YP where YBBM = 'X1' or SKBM = 'X1'").toInt(), 1);
    }
}

TEST_P(Records, EmployeesAreToldApartByNameLoginAndNumber) {
    StaffRecord li;
    newEmployee(li, "李丽", "lili");
    li.head().set("ID", "L1");
    li.save();
    // An employee created without further rights is stored with this mark and not with an empty
    // list.
    EXPECT_EQ(run->value("select QX_CD from BM_YG where MC = '李丽'").toString(), "'-'");

    StaffRecord other;
    newEmployee(other, "李丽");
    EXPECT_EQ(refusalOf([&] { other.save(); }), "已有名称为[李丽]的员工，请加以区别！");
    other.head().set("MC", "李丽(2)");
    // Logins are compared without regard to case: LiLi meets the stored lili, and Admin the
    // reserved admin.
    for (const auto& [field, value, refusal] :
         {std::tuple("DLMC", "LiLi", "登录名称[LiLi]已被使用！"),
          std::tuple("DLMC", "Admin", "登录名称[admin]只能由管理员使用！"),
          std::tuple("ID", "L1", "单据号码标识[L1]已被使用！")}) {
        other.head().set(field, value);
        EXPECT_EQ(refusalOf([&] { other.save(); }), refusal);
        // Cleared so that the next round is refused for its own field and not for this one.
        other.head().set(field, "");
    }
    other.head().set("MRKH", "10001");
    EXPECT_EQ(refusalOf([&] { other.save(); }), "没有编码为[10001]的客户！") << "that is a supplier";
    other.head().set("MRKH", "");
    // Disabling her doesn't release the name.
    li.setEnabled(false);
    other.head().set("MC", "李丽");
    EXPECT_EQ(refusalOf([&] { other.save(); }), "已有名称为[李丽]的员工，请加以区别！")
        << "her documents bear it";
    // Inserted directly, past the checks of save, to reach the case where enabling her would give
    // two active employees one name.
    run->execute("insert into BM_YG (BM, MC, BMBM, QY_FLAG) values ('0500', '李丽', '01', 'T')");
    EXPECT_EQ(refusalOf([&] { li.setEnabled(true); }), "已有名称为[李丽]的员工，请加以区别！");
}

TEST_P(Records, WhoeverLogsInInAStoreHasHisOwnDocumentNumbers) {
    // The setting is global and outlives the test. The guard resets it even if the test is left
    // early.
    const QScopeGuard back([] { FormDM->AccountSetType = 0; });
    FormDM->AccountSetType = 1;
    StaffRecord li;
    newEmployee(li, "李丽", "lili");
    // A blank mark and 0000 get the same refusal, so being filled in isn't enough.
    for (const char* mark : {"", "0000"}) {
        li.head().set("ID", mark);
        EXPECT_EQ(refusalOf([&] { li.save(); }), "请填写[单据号码标识]，它不能与总店和其它门店的相同！");
    }
    li.head().set("ID", "E1");
    EXPECT_EQ(refusalOf([&] { li.save(); }), "");
}

TEST_P(Records, WhoeverHasMoneyToHandOverStaysAndKeepsItUnderANewName) {
    StaffRecord li;
    newEmployee(li, "李丽");
    li.save();
    // The sale has no row in XSD_JS yet, so it doesn't keep her from being disabled. The row
    // inserted below makes the difference.
    run->execute("insert into XSD_ZB (ID, SH, SHR, SKR) values ('sold', 'T', '管理员', '李丽')");
    li.setEnabled(false);
    li.setEnabled(true);
    run->execute("insert into XSD_JS (ID, XH, BM) values ('sold', 1, '01')");
    EXPECT_EQ(refusalOf([&] { li.setEnabled(false); }), "[李丽]还有没有交班的单据，请先交班！");
    li.open(li.head().text("BM"));
    li.head().set("MC", "李莉");
    li.save();
    // Renaming carries the sale along, so what she still has to hand over is found under the new
    // name.
    EXPECT_EQ(run->value("select SKR from XSD_ZB").toString(), "李莉");
    // With a shift entered the sale is handed over, and she can be disabled again.
    run->execute("update XSD_ZB set ID_JBD = 'shift'");
    li.setEnabled(false);
    li.setEnabled(true);

    // The old name is refused even to an employee who is entered as disabled.
    for (const char* enabled : {"T", "F"}) {
        StaffRecord other;
        newEmployee(other, "李丽");
        other.head().set("QY_FLAG", enabled);
        EXPECT_EQ(refusalOf([&] { other.save(); }),
                  "[李丽]是员工[" + li.head().text("BM") + "]李莉的曾用名，请加以区别！")
            << "what was handed over bears it still";
    }
    // She may take her own former name back, so the check must leave out the record itself.
    li.open(li.head().text("BM"));
    li.head().set("MC", "李丽");
    li.save();
}

TEST_P(Records, PostsAndTitlesAreGivenByWhoMayGiveRights) {
    run->becomeEmployee("0001", "'ZL_YG'");
    StaffRecord li;
    newEmployee(li, "李丽");
    li.save();
    for (const auto& [field, value] : {std::pair("GW", "处方审核岗"), std::pair("ZC", "执业药师")}) {
        // Opened afresh in each round, which drops the refused value of the last one, so that post
        // and title are tested separately.
        li.open(li.head().text("BM"));
        li.head().set(field, value);
        EXPECT_TRUE(refusalOf([&] { li.save(); }).contains("权限设置")) << field;
    }
}

TEST_P(Records, PasswordsAreStoredAsHashesAndTheAdministratorsBelongsToHim) {
    StaffRecord li;
    newEmployee(li, "李丽", "lili");
    li.setPassword("secret");
    li.save();
    const QString code = li.head().text("BM");
    EXPECT_TRUE(VerifyEmployeePassword(code, "secret"));
    EXPECT_FALSE(run->value("select MM from BM_YG where BM = ?", {code}).toString().contains("secret"));

    StaffRecord administrator;
    administrator.open("0000");
    administrator.setPassword("new");
    administrator.save();
    // The refused call must leave the password alone: after the next save "new" still works.
    EXPECT_EQ(refusalOf([&] { administrator.setPassword(""); }), "管理员的密码不能为空！");
    administrator.save();
    EXPECT_TRUE(VerifyEmployeePassword("0000", "new"));
    EXPECT_EQ(refusalOf([&] { administrator.remove(); }), "不能删除或停用管理员！");
    becomeUser(code);
    EXPECT_EQ(refusalOf([&] { administrator.open("0000"); }), "只有管理员才能修改管理员的资料！");
}

TEST_P(Records, OnlyWhoMayGiveRightsSetsPasswordsOfOthersAndCopiesRights) {
    // The lists after the code end up in QX_CD, QX_DJ, QX_BM and QX_QT, in the order in which they
    // are joined below.
    run->becomeEmployee("0001", "'SetupQX'", "'RKD6'", "'01'", "'SEE_CB'");
    ChangeEmployeePassword("0001", "his");
    run->execute("update BM_YG set GW = '销售岗', ZC = '执业药师' where BM = '0001'");
    // Copies employee 0001 under another name and returns the rights that were stored with the
    // copy, joined into one text.
    const auto rightsOfACopy = [&](const QString& name) {
        StaffRecord copy;
        copy.open("0001");
        copy.copy();
        copy.head().set("MC", name);
        copy.save();
        return run->value("select QX_CD || QX_DJ || QX_BM || QX_QT from BM_YG where MC = ?", {name})
            .toString();
    };
    // Returns the refusal, or an empty text if the password was stored. Opening and saving are
    // inside, so a refusal at any of these steps is caught.
    const auto setPassword = [](const QString& code, const QString& password) {
        return refusalOf([&] {
            StaffRecord employee;
            employee.open(code);
            employee.setPassword(password);
            employee.save();
        });
    };
    // Without SetupQX he may set his own password but not another's, and his copy of 0001 gets no
    // rights beyond the default mark.
    run->becomeEmployee("0100", "'ZL_YG'");
    EXPECT_TRUE(setPassword("0001", "").contains("[权限设置]"));
    EXPECT_TRUE(VerifyEmployeePassword("0001", "his"));
    EXPECT_EQ(setPassword("0100", "own"), "");
    EXPECT_EQ(rightsOfACopy("甲"), "'-'");
    // This employee holds SetupQX but has no password. Giving him a login is therefore refused as
    // well, since it would open up a right that the user doesn't have.
    run->execute("insert into BM_YG (BM, MC, BMBM, QX_CD) values ('0300', '丙', '01', ?)", {"'SetupQX'"});
    StaffRecord withoutPassword;
    withoutPassword.open("0300");
    withoutPassword.head().set("DLMC", "mine");
    EXPECT_TRUE(refusalOf([&] { withoutPassword.save(); }).contains("[权限设置]"));
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '二店', '*')");
    StaffRecord moved;
    moved.open("0100");
    moved.head().set("BMBM", "02");
    EXPECT_TRUE(refusalOf([&] { moved.save(); }).contains("[权限设置]")) << "there he may sell at once";

    run->becomeEmployee("0200", "'ZL_YG','SetupQX'");
    EXPECT_EQ(setPassword("0001", "given"), "");
    EXPECT_TRUE(VerifyEmployeePassword("0001", "given"));
    EXPECT_EQ(rightsOfACopy("乙"), "'SetupQX''RKD6''01''SEE_CB'");
    // Changed in the table while the session goes on. The next attempt is refused, so the right is
    // read afresh and not remembered from the login.
    run->execute("update BM_YG set QX_CD = ? where BM = '0200'", {"'ZL_YG'"}); // while he works
    EXPECT_TRUE(setPassword("0001", "more").contains("[权限设置]"));
}

TEST_P(Records, WhoIsCopiedOrMovedForAnotherShopMayWorkInThatOne) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '二店', '*'), ('03', '三店', '*')");
    // 01 is his own shop, 0109 a section of it, and 03 a shop that he may work in besides.
    run->execute("insert into BM_YG (BM, MC, BMBM, QX_BM) values ('0100', '甲', '01', ?)",
                 {"'01','0109','03'"});
    run->execute(
        "insert into BM_BM (BM, MC, FL, LX) values ('0109', '诊室', '01', '科室')"); // with its stock
    StaffRecord employee;
    employee.open("0100");
    const auto rightsIn = [&](const char* department) {
        employee.head().set("BMBM", department);
        employee.changed("BMBM");
        return employee.head().text("QX_BM");
    };
    EXPECT_EQ(rightsIn("02"), "'01','0109','03','02'") << "who moves goes on seeing what he has begun";
    // Going back also takes off the 02 that the move had added.
    EXPECT_EQ(rightsIn("01"), "'01','0109','03'");
    employee.open("0100");
    employee.copy();
    // The copy doesn't get the original's own shop 01 nor its section 0109. The new shop takes
    // their place, and 03 stays.
    EXPECT_EQ(rightsIn("02"), "'02','03'");
    // 03 is in the list already and isn't added twice; the 02 of the step before is gone again.
    EXPECT_EQ(rightsIn("03"), "'03'");
}

TEST_P(Records, NoStorehouseIsEnteredTwiceByAccident) {
    StorehouseRecord first, second;
    for (StorehouseRecord* storehouse : {&first, &second}) {
        storehouse->create("01");
        storehouse->head().set("MC", "中药库");
    }
    // Only stored records count as twins, so the unsaved second one of the same name isn't noticed
    // yet.
    EXPECT_EQ(first.twin(), "");
    first.save();
    EXPECT_EQ(second.twin(), "该部门已有名称相同的仓库[" + first.head().text("BM") + "]！");
    second.head().set("BMBM", "02");
    EXPECT_EQ(second.twin(), "");
}

TEST_P(Records, StockFollowsItsDrugToAnotherShelf) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '二店', '*')");
    run->execute("insert into BM_YP (BM, MC, JLDW, LB, HWBH) values ('A1', '甘草', '袋', '01', 'A01'), "
                 "('A2', '黄芪', '袋', '01', 'A01')");
    // Storehouse 0201 has a shelf of its own for A1, so its stock follows this row and not the
    // drug's head.
    run->execute("insert into YP_HWBH (BMBM, CKBM, YPBM, HWBH) values ('02', '0201', 'A1', 'A01')");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, HWBH) values ('01', '0101', 'A1', '1', 'A01'), "
        "('01', '0101', 'A1', '2', 'X9'), ('02', '0201', 'A1', '1', 'A01'), "
        "('02', '0202', 'A1', '1', 'A01'), ('01', '0101', 'A2', '1', 'A01')");
    // Sorted by drug, storehouse and batch, the rows are A1 in 0101 (batches 1 and 2), in 0201 and
    // in 0202, then A2.
    const auto shelves = [] {
        return column(FormDM->MainConnection->select("select HWBH from KC_KCDTB order by YPBM, CKBM, SCPH"),
                      "HWBH");
    };
    DrugRecord drug;
    drug.open("A1");
    drug.head().set("HWBH", "C07");
    drug.save();
    // X9 wasn't the drug's old shelf, 0201 goes by its own, and A2 is another drug that merely
    // shares A01. Only the first and fourth rows move to C07.
    EXPECT_EQ(shelves(), "C07 X9 A01 C07 A01")
        << "not where somebody has put it, nor in a shop with its own shelf";
    drug.side("YP_HWBH").at(0).set("HWBH", "E03");
    drug.save();
    EXPECT_EQ(shelves(), "C07 X9 E03 C07 A01");
}

TEST_P(Records, ADepartmentsOwnPricesAreItsOwn) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '二店', '*')");
    DrugRecord drug;
    newDrug(drug, "甘草");
    for (const char* department : {"01", "02"}) {
        const Row price = drug.appendSide("YP_Price");
        price.set("BMBM", department);
        price.set("LSJ", 9);
    }
    drug.save();
    // He may edit drugs, but has the right to department 01 only.
    run->becomeEmployee("0100", "'ZL_YP'", {}, "'01'");
    const QString refusal = "对不起，您没有[二店]的部门权限！\n\n请在[系统维护->权限设置->部门]中设置！";
    drug.open(drug.head().text("BM"));
    Dataset& prices = drug.side("YP_Price");
    prices.find({{"BMBM", "01"}}).set("LSJ", 8);
    drug.save();
    const Row others = prices.find({{"BMBM", "02"}});
    EXPECT_EQ(refusalOf([&] { drug.removeSide("YP_Price", others); }), refusal);
    others.set("LSJ", 1);
    EXPECT_EQ(refusalOf([&] { drug.save(); }), refusal);
    // Blank rows are dropped when saving, so emptying one would be a way to delete the other
    // shop's price.
    others.set("BMBM", "");
    others.set("LSJ", 0);
    EXPECT_EQ(refusalOf([&] { drug.save(); }), refusal) << "an emptied row is removed";
    // His own 8 and the untouched 9 make 17, so none of the refused attempts was stored.
    EXPECT_EQ(run->value("select sum(LSJ) from YP_Price").toDouble(), 17);
}

TEST_P(Records, PlacesHaveCodesBelowThatOfTheirDepartment) {
    DepartmentRecord section;
    section.create("01");
    section.head().set("MC", "外科");
    EXPECT_EQ(section.head().text("BM"), "0101");
    section.head().set("BM", "99");
    EXPECT_EQ(refusalOf([&] { section.save(); }), "部门编码必须以上级部门的编码[01]开头！");
    // This code passes the check of the prefix, so it is the quote that is refused.
    section.head().set("BM", "01'1");
    EXPECT_EQ(refusalOf([&] { section.save(); }), "部门编码只能由文字、数字、[.]和[-]组成！");
    section.head().set("BM", "0101");
    section.save();
    EXPECT_EQ(run->value("select CC from BM_BM where BM = '0101'").toInt(), 1);
    section.head().set("LX", "科室");
    section.save();
    DepartmentRecord below;
    below.create("0101");
    below.head().set("MC", "换药室");
    below.head().set("LX", "科室");
    EXPECT_EQ(refusalOf([&] { below.save(); }), "科室的上级只能是部门！") << "nobody would find its goods";
    StorehouseRecord cabinet;
    cabinet.create("0101");
    // The storehouse was begun in the section 0101 but is given to the department above it.
    // Choosing the section by hand is refused below.
    EXPECT_EQ(cabinet.head().text("BMBM"), "01");
    cabinet.head().set("MC", "药柜");
    cabinet.head().set("BMBM", "0101");
    EXPECT_EQ(refusalOf([&] { cabinet.save(); }), "科室没有自己的仓库，请选择其上级部门！");
    DepartmentRecord shop;
    shop.create();
    // Without a parent the next free code of the top level is taken.
    EXPECT_EQ(shop.head().text("BM"), "02");
    shop.open("01");
    EXPECT_NE(refusalOf([&] { shop.remove(); }), "");

    PartnerRecord partner;
    partner.create("2");
    // The 2 is completed to the category 201, and the code is that category followed by 0001.
    EXPECT_EQ(partner.head().text("BM") + partner.head().text("LB"), "2010001201");
}

// Lists five drugs, 0101 to 0105: the first three in category 01, the others in 02. 0102 is
// disabled, and 0103 is marked with * in BJ, which hides it from some users. The list is built
// after the rows are inserted, and a test may reset it to close the window.
struct DrugWindow : UiProgram {
    DrugWindow() {
        for (int i = 1; i <= 5; ++i)
            run.execute(
                "insert into BM_YP (BM, MC, JP, LB, JLDW, BJ, QY_FLAG) values (?, ?, ?, ?, '盒', ?, ?)",
                {QString("010%1").arg(i), QString("药%1").arg(i), QString("Y%1").arg(i), i < 4 ? "01" : "02",
                 i == 3 ? "*" : "F", i != 2});
        list.reset(static_cast<RecordList*>(drugList(nullptr)));
    }
    // The last digit tells the five codes apart, so "1345" means that all but 0102 are shown, in
    // that order.
    QString shown() const {
        QStringList codes;
        for (int i = 0; i < list->grid()->dataset()->count(); ++i)
            codes << list->grid()->dataset()->at(i).text("BM").right(1);
        return codes.join("");
    }
    void press(const char* command) { list->findChild<QAction*>(command)->trigger(); }
    std::unique_ptr<RecordList> list;
};

TEST_F(DrugWindow, ShowsWhatIsSearchedAndWhatTheUserMaySee) {
    EXPECT_EQ(shown(), "1345");
    list->findChild<QCheckBox*>("CheckBox_QY")->click();
    EXPECT_EQ(shown(), "12345");
    run.execute("update BM_YP set LB = '' where BM = '0101'");
    press("tbRefresh");
    auto* tree = list->findChild<QTreeWidget*>();
    // The last entry below the root gathers the drugs without a category.
    tree->setCurrentItem(tree->topLevelItem(0)->child(tree->topLevelItem(0)->childCount() - 1));
    EXPECT_EQ(shown(), "1") << "it needs a category";
    list->openGroup("02");
    EXPECT_EQ(shown(), "45");
    list->search("y5");
    EXPECT_EQ(shown(), "5");
    list->search("ｙ４");
    EXPECT_EQ(shown(), "4") << "typed while the input method writes full width";
    // The percent sign is searched for as a character. As a wildcard it would find everything.
    list->search("%");
    EXPECT_EQ(shown(), "");
    run.becomeEmployee("0009", "'ZL_YP'");
    list->openGroup("");
    list->search("药");
    // 0103 is missing because of its mark. 0102 is there because the box for disabled drugs is
    // still ticked.
    EXPECT_EQ(shown(), "1245");
}

TEST_F(DrugWindow, ACommandMeansWhatWasJustTyped) {
    show(*list);
    auto* text = list->findChild<QLineEdit*>("Edit_FilterContent");
    QTest::keyClicks(text, "Y5");
    // Pressed before the delayed search has run, so the command itself must apply the typed text
    // first. Otherwise it would delete the drug that was current before.
    press("tbDelete");
    EXPECT_EQ(boxes, QStringList("您确信要删除[药5]吗？"));
    text->clear();
    // Gives the delayed search time to run after the text is cleared.
    QTest::qWait(200);
    EXPECT_EQ(shown(), "134");
}

TEST_F(DrugWindow, ACommandMeansWhatWasFoundAndNotWhatWasEditedBefore) {
    list->search("y4");
    list->search("药");
    EXPECT_EQ(shown(), "1345");
    // A new search starts at its first hit, although 0104, current before, is among the hits too.
    EXPECT_EQ(list->current().text("BM"), "0101");
    list->refresh("0104");
    press("tbRefresh");
    EXPECT_EQ(list->current().text("BM"), "0104") << "the same search";
    list->search("");
    EXPECT_EQ(list->current().text("BM"), "0104") << "a search that is taken back";
    run.execute("insert into YP_YPDM (YPTM, YPBM) values ('6909876543218', '0105')");
    list->search("6909876543218");
    EXPECT_EQ(shown(), "5") << "one of its further bar codes";
}

TEST_F(DrugWindow, ARefusalShowsThePageThatItMeans) {
    // Takes the user's part while the dialog is open. The row lacks only its storehouse, so the
    // save is refused and has to lead to that page and column.
    dialogHook = [](QDialog& dialog) {
        show(dialog);
        auto& form = static_cast<RecordForm&>(dialog);
        auto* grid = form.gridOf("YP_HWBH");
        const Row shelf = grid->dataset()->append();
        shelf.set("BMBM", "01");
        shelf.set("HWBH", "A1");
        form.save();
        EXPECT_EQ(dialog.findChild<QTabWidget*>()->currentWidget(), grid->parentWidget());
        EXPECT_EQ(grid->currentField(), "CKBM");
    };
    press("tbEdit");
    dialogHook = nullptr;
    EXPECT_EQ(boxes.value(0), "请先填写[货位]的[仓库编码]！");
}

TEST_F(DrugWindow, TheNextRecordTakesThePlaceOfOneThatLeavesTheList) {
    list->refresh("0103");
    press("tbEnable");
    EXPECT_EQ(boxes, QStringList("您确信要停用[药3]吗？")) << "a double click would go on to the next";
    EXPECT_EQ(shown(), "145");
    EXPECT_EQ(list->current().text("BM"), "0104");
    press("tbDelete");
    EXPECT_EQ(list->current().text("BM"), "0105");
    press("tbEnable");
    // There is no next record after 0105, so the one before it becomes current.
    EXPECT_EQ(list->current().text("BM"), "0101") << "the last one's neighbour";
}

TEST_F(DrugWindow, ACommandAfterACopyMeansTheCopyWhateverWasSearched) {
    list->search("y5");
    dialogHook = [](QDialog& dialog) {
        auto& form = static_cast<RecordForm&>(dialog);
        auto* name = qobject_cast<QLineEdit*>(form.boxesWith("MC")->box("MC"));
        name->setFocus();
        name->clear();
        // The new name doesn't match y5, so the copy can be current only if the list gives up the
        // search.
        QTest::keyClicks(name, "New");
        form.save();
    };
    press("tbCopy");
    dialogHook = nullptr;
    EXPECT_EQ(list->current().text("MC"), "New") << shown().toStdString();
}

TEST_F(DrugWindow, TheNextSearchTakesThePlaceOfTheLast) {
    show(*list);
    auto* text = list->findChild<QLineEdit*>("Edit_FilterContent");
    // Types into whatever has the focus, so it also proves that the step before has led there.
    // Moving the focus and the selection away afterwards leaves it to the window to select the old
    // text.
    const auto search = [&](const char* code) {
        QTest::keyClicks(QApplication::focusWidget(), code);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        list->grid()->setFocus();
        text->deselect();
    };
    search("y4");
    // The click has to select the old text. Otherwise the box would hold y4y5 and find nothing.
    QTest::mouseClick(text, Qt::LeftButton, {}, QPoint(12, text->height() / 2));
    search("y5");
    EXPECT_EQ(shown(), "5");
    QTest::keyClick(list.get(), Qt::Key_F1);
    search("y1");
    EXPECT_EQ(shown(), "1");

    text->setFocus();
    text->selectAll();
    QTest::keyClicks(text, "y4");
    press("tbRefresh");
    // Typed without a click or a new selection: the command before must have left the text ready
    // to be replaced.
    QTest::keyClicks(text, "y5");
    press("tbRefresh");
    EXPECT_EQ(shown(), "5") << "after a command, too";
    QTest::mouseClick(text, Qt::LeftButton, {}, QPoint(12, text->height() / 2));
    QTest::keyClicks(text, "y1");
    press("tbRefresh");
    EXPECT_EQ(shown(), "1");
}

TEST_F(DrugWindow, ANewBarCodeIsScannedInThePlaceOfTheOldOne) {
    run.execute("update BM_YP set TM = '6901234567892' where BM = '0101'");
    dialogHook = [](QDialog& dialog) {
        show(dialog);
        auto* box = dialog.findChild<QLineEdit*>("TM");
        // The first click selects the old code. Otherwise the scanned digits would be added to it.
        QTest::mouseClick(box, Qt::LeftButton, {}, QPoint(12, box->height() / 2));
        QTest::keyClicks(box, "6909876543218");
        static_cast<RecordForm&>(dialog).save();
    };
    press("tbEdit");
    dialogHook = nullptr;
    EXPECT_EQ(run.value("select TM from BM_YP where BM = '0101'").toString(), "6909876543218");
}

TEST_F(DrugWindow, FurtherBarCodesAreScannedOneAfterTheOther) {
    dialogHook = [](QDialog& dialog) {
        show(dialog);
        auto* grid = dialog.findChild<DataGrid*>("YP_YPDM");
        dialog.findChild<QTabWidget*>()->setCurrentWidget(grid->parentWidget());
        const auto click = [grid](const QString& text) {
            for (auto* button : grid->parentWidget()->findChildren<QPushButton*>())
                if (button->text().startsWith(text)) {
                    // click() alone doesn't move the focus as a real mouse click would, and scan
                    // depends on where the focus is.
                    button->setFocus();
                    button->click();
                }
        };
        const auto scan = [](const char* code) {
            QTest::keyClicks(QApplication::focusWidget(), code);
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        };
        click("增加");
        // One press of the button is enough for three codes, so Return must lead on to a new row.
        for (const char* code : {"6901", "6902", "6903"})
            scan(code);
        grid->dataset()->setCurrent(grid->dataset()->at(1));
        click("删除");
        // Scanned right after deleting 6902. It has to get a row of its own and must not overwrite
        // 6903.
        scan("6904");
        static_cast<RecordForm&>(dialog).save();
    };
    press("tbEdit");
    dialogHook = nullptr;
    EXPECT_EQ(linesOf(*FormDM->MainConnection, "select YPTM from YP_YPDM order by YPTM"), "6901\n6903\n6904");
}

TEST_F(DrugWindow, PagesFollowTheRecord) {
    auto* size = list->findChild<QSpinBox*>("Edit_PageSize");
    size->setValue(2);
    // setValue doesn't emit this signal, so it is sent by hand as if the user had left the box.
    emit size->editingFinished();
    EXPECT_EQ(shown(), "13");
    list->findChild<QToolButton*>("tbLast")->click();
    EXPECT_EQ(shown(), "45");
    emit size->editingFinished();
    EXPECT_EQ(shown(), "45") << "nobody has changed it";
    list->refresh("0101");
    EXPECT_EQ(shown(), "13");
    // Closing the window is what stores the page size.
    list.reset();
    EXPECT_EQ(FormDM->DefaultIni.integer("TFormZL_YP", "PageSize", 0), 2);
}

TEST_F(DrugWindow, ForcedPagesAreCappedAndWaitForEnter) {
    run.execute("update GG_XTBL set ForcePage = 'T', PageSize1 = 3");
    FormDM->LoadOptions();
    // With a limit of 3, a remembered 2 is kept, while 50 and 0 both give pages of 3.
    for (const auto& [remembered, rows] : {std::pair{2, "13"}, {50, "134"}, {0, "134"}}) {
        // Closed before the setting is written, because a closing window stores its own page size
        // and would overwrite it.
        list.reset();
        FormDM->DefaultIni.set("TFormZL_YP", "PageSize", remembered);
        list.reset(static_cast<RecordList*>(drugList(nullptr)));
        EXPECT_EQ(shown(), rows) << remembered;
        list.reset();
        // The limit isn't written back. The default of -1 tells a missing entry from a remembered
        // 0.
        EXPECT_EQ(FormDM->DefaultIni.integer("TFormZL_YP", "PageSize", -1), remembered) << "for later";
    }
    list.reset(static_cast<RecordList*>(drugList(nullptr)));
    show(*list);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down);
    EXPECT_EQ(list->current().text("BM"), "0103");
    QTest::keyClicks(QApplication::focusWidget(), "y5");
    // Long enough for the delayed search of the other tests to have run. Here nothing may happen
    // before Return.
    QTest::qWait(250);
    EXPECT_EQ(shown(), "134");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(shown(), "5");
}

TEST_F(DrugWindow, EditsInADialogAndGoesToTheRecord) {
    // Runs for both commands below. The new drug has no unit and is refused; the copy brings its
    // unit along and is saved.
    dialogHook = [this](QDialog& dialog) {
        auto* name = dialog.findChild<QLineEdit*>("MC");
        name->setFocus();
        name->selectAll();
        QTest::keyClicks(name, "New");
        dialog.reject();
        EXPECT_EQ(boxes.takeLast(), "数据还没有保存，您确信要退出吗？");
        dialog.show();
        static_cast<RecordForm&>(dialog).save();
    };
    list->openGroup("02");
    press("tbAdd");
    EXPECT_EQ(boxes.takeLast(), "请先填写[单位]！");
    press("tbCopy");
    dialogHook = nullptr;
    EXPECT_EQ(list->current().text("BM"), "0106");
    // Typing the name into the form updates JP as well.
    EXPECT_EQ(list->current().text("JP"), "New");
    press("tbEnable");
    EXPECT_EQ(shown(), "45");
    EXPECT_EQ(run.value("select QY_FLAG from BM_YP where BM = '0106'").toString(), "F");
}

TEST_F(DrugWindow, NoDrugLosesItsPriceUnasked) {
    run.execute("update BM_YP set LSJ = 5");
    dialogHook = [](QDialog& dialog) {
        auto& form = static_cast<RecordForm&>(dialog);
        // Clears the price as a user might by mistake. Saving must then ask before 5 becomes 0.
        qobject_cast<QLineEdit*>(form.boxesWith("LSJ")->box("LSJ"))->clear();
        form.save();
    };
    press("tbEdit");
    dialogHook = nullptr;
    EXPECT_EQ(boxes, QStringList("[药1]的零售价将变为0，您确信要继续吗？"));
}

TEST_F(DrugWindow, ADrugThatIsMissingIsMadeOnTheWay) {
    dialogHook = [](QDialog& dialog) {
        auto& form = static_cast<RecordForm&>(dialog);
        auto* unit = form.boxesWith("JLDW")->box("JLDW");
        unit->setFocus();
        QTest::keyClicks(unit, "Box");
        form.save();
    };
    // The digits go into the bar code, so the name is missing. The save is refused and no code is
    // returned.
    EXPECT_EQ(addDrug(nullptr, "6901234567892"), "");
    EXPECT_EQ(boxes, QStringList("请先填写[药品名称]！")) << "digits are a bar code";
    // Other text becomes the name. The hook adds only the unit, and this time the code of the new
    // drug comes back.
    const QString code = addDrug(nullptr, "阿司匹林");
    dialogHook = nullptr;
    EXPECT_EQ(run.value("select JP || JLDW from BM_YP where BM = ?", {code}).toString(), "ASPLBox");
}

TEST_F(UiProgram, ImportedRecordsAreInSightWhateverWasSought) {
    RecordList list({.name = "T",
                     .caption = "岗位",
                     .table = "BM_GW",
                     .columns = {{.field = "BM"}, {.field = "MC"}},
                     .search = {{"MC", "名称"}},
                     .import = [this](QWidget*, const QString&) {
                         // Doesn't match the search for 销售, so it can be in sight only if the
                         // import clears that search. Code 0 puts it first.
                         run.execute("insert into BM_GW (BM, MC) values ('0', '仓管岗')");
                         return true;
                     }});
    list.search("销售");
    list.findChild<QAction*>("tbImport")->trigger();
    EXPECT_EQ(list.grid()->dataset()->at(0).text("MC"), "仓管岗");
}

TEST_F(UiProgram, AClosedStoreKeepsItsNameBesideItsStaff) {
    run.execute("insert into BM_BM (BM, MC, FL, QY_FLAG) values ('02', '二店', '*', 'F')");
    run.execute("insert into BM_YG (BM, MC, BMBM) values ('0100', '甲', '02')");
    const std::unique_ptr<RecordList> list(static_cast<RecordList*>(staffList(nullptr)));
    list->refresh("0100");
    // The store is disabled, yet its name must still be found for the column, and below for the
    // combo box, where a bare code would tell the user little.
    EXPECT_EQ(list->grid()->cellText(list->grid()->dataset()->count() - 1, "BMBM"), "02 二店");
    QString shown;
    dialogHook = [&](QDialog& dialog) {
        auto* department = static_cast<RecordForm&>(dialog).boxesWith("BMBM")->box("BMBM");
        shown = qobject_cast<QComboBox*>(department)->currentText();
        dialog.reject();
    };
    list->findChild<QAction*>("tbEdit")->trigger();
    dialogHook = nullptr;
    EXPECT_EQ(shown, "02 二店");
}

} // namespace
