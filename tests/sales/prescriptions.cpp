/*
 * Drives prescriptions from registration through review to the sale that uses them, and checks the
 * refusals, prices and stored rows on the way. The fixture seeds one customer and a few batches;
 * its helpers register a prescription and give it a verdict through a separately opened copy, so a
 * test's own open copies go stale as they would at another workstation. Sales then take a
 * prescription, or generate one when audited, and the tests read the result back from the tables.
 * The window tests work through hooks that stand in for the user, answer each dialog and record
 * the messages. Hooks and FormDM settings have to be in place before the window or document that
 * uses them is driven.
 */
#include "core/device/cardreader.h"
#include "core/rules/login.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/pictures.h"
#include "masterdata/pickers/capture.h"
#include "sales/orders/salesorder.h"
#include "sales/prescriptions/heading.h"
#include "sales/prescriptions/listforms.h"
#include "sales/prescriptions/optionsform.h"
#include "sales/prescriptions/prescription.h"
#include "sales/prescriptions/registerform.h"
#include "sales/prescriptions/sold.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/pickers.h"
#include "tests/support/refusal.h"
#include "tests/support/standins.h"

#include <QAction>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

namespace {

// Expected refusal when a prescription's state no longer permits the step, be it a save, a
// deletion, a verdict or its use in a sale. A mere change of content by somebody else gives a
// different text, spelled out in the tests concerned.
const QString changed = "审方状态已改变！";
using Drugs = QList<std::pair<QString, double>>;

// The expectations are worked out from the data seeded here, so a changed quantity, batch or
// expiry changes the numbers in many tests at once.
struct Prescriptions : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base SetUp ends just that function, so this one has to return by itself
        // before it uses the database.
        if (IsSkipped())
            return;
        // The register copies the phone number, name and birth date from this customer; the tests
        // compare with these very values.
        run->execute("insert into BM_WLDW (BM, MC, DWLX, SJ, SR, XB, SYZK, SYJG) values "
                     "('30001', '张三', 3, '13800000001', '1980-05-20', '女', 100, '零售价')");
        // YFYL is the usage that a new prescription line takes over. PZWH is there to show that
        // typing it doesn't find the drug.
        run->execute("update BM_YP set YPLX = '处方药', YFYL = '每日三次', PZWH = 'H2006' where BM = 'A1'");
        // A1 lies in two batches so that larger quantities have to be split: 10 prescribed become
        // 4 of B1, which expires first, and 6 of B2. M1 has no batch number, which leaves a gap in
        // the texts compared below.
        stock("A1", "B1", 4, 100);
        stock("A1", "B2", 8, 200);
        stock("A2", "C1", 9, 100);
        stock("M1", "", 9, 100);
        FormDM->UserDeptCode = "01";
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        // No message box opens; its text is kept in order and the current value of answer is
        // returned, so a test can change the reply between two calls.
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return answer;
        };
    }
    // The hooks hold lambdas that refer to the fixture or to locals of a test, and these are gone
    // once the test ends.
    void TearDown() override {
        messageBoxHook = nullptr;
        dialogHook = nullptr;
    }

    // Puts a batch into warehouse 0101 of department 01. With CBJJ at 1 the same number serves for
    // both quantities and for KCJE. A negative daysLeft makes a batch that has already expired.
    void stock(const QString& drug, const QString& batch, double quantity, int daysLeft) {
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '中心仓', ?, ?, ?, ?, ?, 1, 730, ?)",
            {drug, batch, quantity, quantity, quantity, FormDM->BusinessDate.addDays(daysLeft)});
    }
    // Enters what a prescription needs before it can be saved, then one line per drug. An empty
    // list gives a prescription without lines, as for one that consists of photographs.
    void fill(Prescription& prescription, const Drugs& drugs) {
        // The same recognisable text goes into each of these fields, so a test can tell which of
        // them were carried over from a default prescription: a generated one has CFLY but not
        // CFYS or TPRY.
        for (const char* field : {"CFLY", "CFLX", "CFYS", "TPRY"})
            prescription.enter(field, "甲", asker);
        for (const auto& [drug, quantity] : drugs) {
            // The drug is typed before the quantity, because a quantity belongs to the drug on the
            // line and the typed one has to be the last word.
            const Row line = prescription.appendLine();
            type(prescription, line, "YPBM", drug);
            type(prescription, line, "SL", QString::number(quantity));
        }
    }
    // Stores a new prescription for customer 30001 and returns its number. It is left in SFZT 1,
    // not yet reviewed. The markup is a percentage for BL: "10" turns a price of 12 into 13.2.
    QString registered(const Drugs& drugs = {{"A1", 1}}, const QString& markup = {}) {
        Prescription prescription("30001");
        prescription.startNew();
        fill(prescription, drugs);
        prescription.enter("BL", markup, asker);
        prescription.save();
        return prescription.number();
    }
    // Opens a copy of its own, so the step starts from what is stored now. Copies that a test
    // opened earlier don't notice and are out of date afterwards.
    static void advance(const QString& number, const StateChange& step) {
        Prescription prescription;
        prescription.open(number);
        prescription.advance(step);
    }
    // Registers one and lets a pharmacist approve it without the steps of submission and taking
    // over. It ends in SFZT 4, which a sale accepts.
    QString passed(const Drugs& drugs = {{"A1", 1}}, const QString& markup = {}) {
        const QString number = registered(drugs, markup);
        advance(number, StateChange::verdict({"林药师"}));
        return number;
    }
    // Joins the columns of each row found, row after row, with '|'. No row at all gives "", and so
    // does a single empty column; two empty columns give "|". Table and columns are put into the
    // statement as text, while the number is bound.
    QString stored(const QString& number, const QString& columns, const QString& table = "CFD_ZB") {
        const Dataset rows = FormDM->MainConnection->select(
            "select " + columns + " from " + table + " where ID = ?", {number});
        QStringList texts;
        for (int i = 0; i < rows.count(); ++i)
            for (const Column& column : rows.columns())
                texts << rows.at(i).text(column.name);
        return texts.join('|');
    }
    // Drug, batch, quantity and price of each line in one text. An empty batch shows as two
    // spaces, as in "M1  1 2".
    static QString linesOf(const Sale& sale) {
        QStringList texts;
        for (int i = 0; i < sale.lines.count(); ++i)
            for (const char* field : {"YPBM", "SCPH", "SL", "DJ"})
                texts << sale.lines.at(i).text(field);
        return texts.join(' ');
    }
    // The code doubles as login name, and the post is the one that reviewing demands, so the title
    // alone decides what this employee may review. The password is set through the program's own
    // function, so that the windows can verify it.
    void addPharmacist(const QString& code, const QString& name, const QString& title) {
        run->execute(
            "insert into BM_YG (BM, ID, MC, DLMC, BMBM, GW, ZC) values (?, ?, ?, ?, '01', '处方审核岗', ?)",
            {code, code, name, code, title});
        ChangeEmployeePassword(code, "secret");
    }
    // Looks for an action first and then for a button, since windows use either for their
    // commands. The name has to exist as one of them: the button isn't tested for null.
    static void press(QWidget& window, const QString& name) {
        if (auto* action = window.findChild<QAction*>(name))
            return action->trigger();
        window.findChild<QPushButton*>(name)->click();
    }

    // Texts of the message boxes in the order they came up; a test compares the whole list, so an
    // unexpected message fails it too.
    QStringList said;
    // Reply to the message boxes from now on. Questions that a document asks go through asker
    // instead.
    QMessageBox::StandardButton answer = QMessageBox::Yes;
};
INSTANTIATE_ON_BOTH(Prescriptions);

// --- the register

TEST_P(Prescriptions, AreCheckedAndKeptWithTheirPictures) {
    // The default has to be set before startNew, which takes CFYS and other fields from it; the
    // phone number comes from the customer.
    setDefaultPrescription(registered());
    Prescription prescription("30001");
    prescription.startNew();
    EXPECT_EQ(prescription.head().text("DH"), "13800000001");
    EXPECT_EQ(prescription.head().text("CFYS"), "甲");
    // One day before the customer's birthday, so that the age shows whether the day counts: born
    // on 1980-05-20 he is 43, born on 1980-05-18 he is 44. "19700101" would make him 54, but a
    // date without dashes leaves the age as it was.
    FormDM->BusinessDate = QDate(2024, 5, 19);
    for (const auto& [birth, age] :
         {std::pair("1980-05-20", "43"), {"19700101", "43"}, {"1980-05-18", "44"}}) {
        prescription.enter("SR", birth, asker);
        EXPECT_EQ(prescription.head().text("NL"), age) << birth;
    }
    // A blank counts as not filled in.
    prescription.enter("DH", " ", asker);
    EXPECT_EQ(refusalOf([&] { prescription.save(); }), "请先填写[联系电话]！");
    prescription.enter("DH", "110", asker);

    const Row line = prescription.lines.current();
    // Refused although A1 has just this PZWH; "amx" below does find A1.
    EXPECT_EQ(refusalOf([&] { type(prescription, line, "YPBM", "H2006"); }), "无符合条件的药品！");
    type(prescription, line, "YPBM", "amx");
    // A zero is treated like a missing quantity when saving.
    type(prescription, line, "SL", "0");
    EXPECT_EQ(refusalOf([&] { prescription.save(); }), "当前行的[数量]还没有填写呢！");
    type(prescription, line, "SL", "2");
    prescription.pictures.current().set("PIC2", QByteArray("photo"));
    prescription.save();
    // An empty line added after saving is no change worth asking about.
    prescription.appendLine();
    EXPECT_FALSE(prescription.hasUnsavedChanges());

    const QString number = prescription.number();
    // Nobody typed the usage; it came with the drug from BM_YP.
    EXPECT_EQ(stored(number, "YPBM, YFYL", "CFD_MX"), "A1|每日三次");
    prescription.open(number);
    EXPECT_EQ(prescription.picture(2), "photo");
    // Emptying the picture has to store null and not zero bytes: count(PIC2) skips nulls and would
    // count an empty value.
    prescription.pictures.current().set("PIC2", QByteArray());
    prescription.save();
    EXPECT_EQ(run->value("select count(PIC2) from CFD_ZB").toInt(), 0);
}

TEST_P(Prescriptions, ForAnimalsNeedTheSpeciesAndSayNothingOfTheOwnersBody) {
    // Switches the shop to prescriptions for animals.
    run->execute("update GG_XTBL set CF_SY = 'T'");
    Prescription prescription("30001");
    prescription.startNew();
    fill(prescription, {});
    EXPECT_EQ(refusalOf([&] { prescription.save(); }), "请先填写[畜别]！");
    prescription.enter("CB", "猪", asker);
    prescription.save();
    // Sex, age and birth date stay empty although the customer's record has them; the owner's name
    // is kept.
    EXPECT_EQ(stored(prescription.number(), "XM, XB, NL, SR"), "张三|||");
}

// Reading a card changes the patient, so data that belonged to the one before must not remain
// beside the new name.
TEST_P(Prescriptions, AnIdentityCardLeavesNeitherAgeNorNumberOfThePatientBefore) {
    Prescription prescription("30001");
    prescription.startNew();
    FormDM->BusinessDate = QDate(2024, 5, 19);
    // A typed number that differs from the card's is emptied, and the card's isn't put in its
    // place; one that agrees with the card stays. The age follows the card: from 2016-03-12 to
    // 2024-05-19 makes 8.
    for (const auto& [typed, kept] : {std::pair("801", ""), {"802", "802"}}) {
        prescription.enter("SFZH", typed, asker);
        prescription.takeIdCard({.name = "李四", .sex = "男", .birthDate = "20160312", .number = "802"});
        EXPECT_EQ(prescription.head().text("NL"), "8");
        EXPECT_EQ(prescription.head().text("SFZH"), kept);
    }
}

TEST_P(Prescriptions, APictureOrPatientFromAnotherWorkstationIsNeitherOverwrittenNorPassedUnseen) {
    const QString number = registered(), refusal = "该单已被其他用户修改，请重新打开！";
    Prescription first, second, reviewer;
    // All three open it before anyone saves. Opened later, a copy would hold the new picture and
    // nothing would be refused.
    for (Prescription* each : {&first, &second, &reviewer})
        each->open(number);
    first.pictures.current().set("PIC1", QByteArray("front"));
    first.save();
    second.pictures.current().set("PIC1", QByteArray("back"));
    EXPECT_EQ(refusalOf([&] { second.save(); }), refusal);
    // The reviewer has changed nothing himself, but he would approve a picture he hasn't seen.
    EXPECT_EQ(refusalOf([&] { reviewer.advance(StateChange::verdict({"林药师"})); }), refusal);

    reviewer.open(number);
    EXPECT_EQ(reviewer.picture(1), "front");
    // A change of the patient's age counts as much as a picture; the copy opened just before is
    // outdated again.
    first.enter("NL", "小孩", asker);
    first.save();
    EXPECT_EQ(refusalOf([&] { reviewer.advance(StateChange::verdict({"林药师"})); }), refusal);
    EXPECT_EQ(stored(number, "SFZT"), "1");
}

TEST_P(Prescriptions, ARegisterLeftOpenCannotUndoOrBypassAReview) {
    const QString number = registered();
    Prescription left, reviewer;
    left.open(number);
    reviewer.open(number);
    // The reviewer's copy still shows the old quantity of 1, so his verdict is refused and the
    // state stays 1.
    type(left, left.lines.at(0), "SL", "5");
    left.save();
    EXPECT_EQ(refusalOf([&] { reviewer.advance(StateChange::verdict({"林药师"})); }),
              "该单已被其他用户修改，请重新打开！");
    EXPECT_EQ(stored(number, "SFZT"), "1");

    // Reviews through a fresh copy. The register window in "left" still believes the prescription
    // to be unreviewed, so both its save and its deletion must fail on the stored state.
    advance(number, StateChange::verdict({"林药师"}));
    type(left, left.lines.at(0), "SL", "9");
    EXPECT_EQ(refusalOf([&] { left.save(); }), changed);
    EXPECT_EQ(refusalOf([&] { deletePrescription(left.head()); }), changed);

    left.open(number);
    // After approval, enter() returns false for the patient's name and for the lines, and leaves
    // them alone.
    EXPECT_FALSE(left.enter("XM", "李四", asker));
    EXPECT_FALSE(left.enter(left.lines.at(0), "SL", "9", asker));
    // Removing a line is ignored rather than refused with an error; the 5 read back at the end
    // proves that the line is still there.
    left.removeLine(left.lines.at(0));
    // The diagnosis may still be added after the approval, and saving it leaves state and
    // pharmacist as they were.
    left.enter("ZDJG", "感冒", asker);
    left.save();
    EXPECT_EQ(stored(number, "SFZT, SH, SFYS, XM, ZDJG"), "4|T|林药师|张三|感冒");
    EXPECT_TRUE(left.enter("YJ", "T", asker));
    // From here on an employee with few rights is signed in, for whom the YJ field is closed on an
    // approved prescription.
    run->becomeEmployee("0007", {}, "'XSD1'", "'01'");
    EXPECT_FALSE(left.enter("YJ", "F", asker)) << "it would open a used one again, or close it";
    EXPECT_EQ(stored(number, "SL", "CFD_MX"), "5");
}

TEST_P(Prescriptions, AReturnedOneIsOpenAgainThoughItsSubmissionSetTheFlag) {
    const QString number = registered();
    // The steps build on each other: submitted, taken over, then returned with a reason. Each one
    // opens the prescription anew through advance().
    for (const StateChange& step : {StateChange::submissionFromList(), StateChange::takeOver(),
                                    StateChange::verdict({"林药师", false, "剂量过大"})})
        advance(number, step);
    Prescription prescription;
    prescription.open(number);
    prescription.removeLine(prescription.lines.at(0));
    prescription.save();
    // SH stays T from the submission even though the prescription may be edited again, so SH alone
    // doesn't tell whether it is closed; state 5 does. PZ holds the pharmacist's reason.
    EXPECT_EQ(stored(number, "SFZT, SH, PZ"), "5|T|剂量过大");
    EXPECT_EQ(stored(number, "YPBM", "CFD_MX"), "");
}

// Performs a single step as one workstation. The address of the database comes first in the words,
// then the number, the step and a turn that differs for each worker.
const Worker stepper("prescription-step", [](const QStringList& words) {
    const WorkerRun run(words);
    Prescription prescription;
    prescription.open(words[2]);
    // A return uses the turn as both pharmacist and reason, so that two rivals never write the
    // same values.
    const StateChange step = words[3] == "submit" ? StateChange::submission()
                             : words[3] == "take" ? StateChange::takeOver()
                                                  : StateChange::verdict({words[4], false, words[4]});
    // Waiting comes after opening, so both workers hold the same state when they go ahead. Were it
    // the other way round, the second could read what the first had already done and no conflict
    // would arise.
    Worker::awaitOthers();
    // The brackets make a success visible as "<>" among the answers.
    return "<" + refusalOf([&] { prescription.advance(step); }) + ">";
});

TEST_P(Prescriptions, OfTwoWorkstationsExactlyOneTakesEachStep) {
    const QString number = registered();
    int turn = 0;
    // The second return begins and ends in state 5. Comparing states can't show there that the
    // other worker was faster, yet one of the two must still lose.
    for (const char* step : {"submit", "take", "return", "return"}) {
        const auto words = [&] {
            return addressOf(run->set) + QStringList{number, step, QString::number(++turn)};
        };
        QStringList answers = stepper.runTogether({words(), words()});
        // Either worker may win, so the answers are put in order before comparing; "<>" sorts
        // before the refusal.
        answers.sort();
        EXPECT_EQ(answers, (QStringList{"<>", "<" + changed + ">"})) << step;
    }
}

TEST(Reviewers, NeedThePostAndATitleThatFitsTheType) {
    // The last column is a fragment of the expected refusal, with "" for an employee who may
    // review. A post may be one of several separated by commas, a plain 药师 may review Chinese
    // medicine too, and a prescription without a type is open to 执业中药师.
    const struct {
        const char *post, *title, *type, *refused;
    } cases[] = {{"销售岗", "执业药师", "西药处方", "岗位"},
                 {"质管岗,处方审核岗", "执业药师", "西药处方", ""},
                 {"处方审核岗", "执业药师", "中药处方", "审核中药"},
                 {"处方审核岗", "执业中药师", "中药处方", ""},
                 {"处方审核岗", "执业中药师", "", ""},
                 {"处方审核岗", "执业中药师", "西药处方", "非中药"},
                 {"处方审核岗", "药师", "中药处方", ""}};
    Dataset staff = Dataset::ofTable("BM_YG");
    const Row employee = staff.append();
    for (const auto& [post, title, type, refused] : cases) {
        employee.set("GW", post);
        employee.set("ZC", title);
        const QString refusal = reviewerRefusal(employee, type);
        // *refused looks at the first character, so an empty fragment demands an empty refusal. A
        // plain contains("") would accept any text.
        EXPECT_TRUE(*refused ? refusal.contains(refused) : refusal.isEmpty()) << title << type;
    }
}

// --- sales

TEST_P(Prescriptions, ReplaceTheLinesOfASaleAtTheirMarkup) {
    // Would suffice for everything prescribed, but expired yesterday, so the sale must pass it
    // over.
    stock("A1", "OLD", 50, -1);
    const QString number = passed({{"A1", 10}, {"A2", 1}}, "10");
    // Blocks the one batch of A2. Its line is still taken over, but without a batch.
    run->execute("update KC_KCDTB set ZT = 1 where SCPH = 'C1'");
    run->becomeEmployee("0007", {}, "'XSD1','XSD2','XSD6'", "'01'");
    FormDM->UserDeptCode = "01";
    FormDM->PrescriptionRequired = true;
    FormDM->SalesPriceField = "YJ";
    Sale sale;
    sale.options.atCounter = true;
    sale.startNew();
    // Puts M1 on the sale, which the prescription doesn't list and would therefore take off. The
    // cashier needs the right to delete drugs for that.
    sale.enterScan("6903", asker);
    EXPECT_NE(refusalOf([&] { sale.takePrescription(number, asker); }), "") << "it takes a drug off the sale";
    FormDM->OtherRights = "'POS_DeleteYP'";
    // The answer no leaves the sale unchanged; with yes the prescribed lines replace the scanned
    // one.
    asker.yes = false;
    sale.takePrescription(number, asker);
    EXPECT_EQ(linesOf(sale), "M1  1 2") << "it isn't prescribed";
    asker.yes = true;
    sale.takePrescription(number, asker);
    // A markup of 10 percent turns 12 into 13.2 and 9 into 9.9. The total below is 10 × 13.2 + 9.9
    // = 141.9.
    EXPECT_EQ(linesOf(sale), "A1 B1 4 13.2 A1 B2 6 13.2 A2  1 9.9");
    sale.repriceLines();
    EXPECT_EQ(linesOf(sale), "A1 B1 4 13.2 A1 B2 6 13.2 A2  1 9.9") << "whoever turns out to buy them";
    EXPECT_EQ(sale.head().text("DWMC"), "张三");
    EXPECT_EQ(sale.head().number("YJS"), 141.9);

    // A second prescription takes the place of the first and brings its own 25 percent: 12 becomes
    // 15, and M1 scanned afterwards costs 2.5 instead of 2, so the markup covers the whole sale.
    sale.takePrescription(passed({{"A1", 1}}, "25"), asker);
    sale.enterScan("6903", asker);
    EXPECT_EQ(linesOf(sale), "A1 B1 1 15 M1  1 2.5");
    ASSERT_EQ(audit(sale), "");
    // B1 and the batch of M1 both expire in 100 days, so one date does for both entries of NR.
    const QString expiry = FormDM->BusinessDate.addDays(100).toString(Qt::ISODate);
    EXPECT_EQ(stored(sale.number(), "NR", "XSD_ZB"),
              "阿莫西林胶囊 1盒 B1 " + expiry + ";棉签 1盒  " + expiry);
    // Auditing marks the prescription on the sale as used; the one it replaced stays free.
    EXPECT_EQ(stored(sale.head().text("ID_CFD"), "YY") + stored(number, "YY"), "TF");
}

TEST_P(Prescriptions, TheirSaleNotesTheBatchesThatWereHandedOut) {
    Sale sale;
    sale.startNew();
    sale.takePrescription(passed(), asker);
    // The steps of an audit are called one by one here, so that another till can empty batch B1
    // between the check and the writing.
    sale.check(SaveMode::BeforeAudit);
    run->execute("update KC_KCDTB set KYSL = 0 where SCPH = 'B1'"); // at another till
    // Finds the batch gone and moves the line to B2. NR has to be put together after that, or it
    // would name a batch that the customer didn't get.
    ASSERT_TRUE(sale.askAboutStock(asker));
    sale.write(Posting::Audit);
    EXPECT_EQ(stored(sale.number(), "NR", "XSD_ZB"),
              "阿莫西林胶囊 1盒 B2 " + FormDM->BusinessDate.addDays(200).toString(Qt::ISODate));
}

TEST_P(Prescriptions, ThatArePhotographsAloneAreRememberedByTheirSale) {
    run->execute("update GG_XTBL set CF_NEED = 'T'");
    // Without lines there is nothing to compare a scanned drug with, so the prescription opens the
    // way to A1 by its mere presence.
    const QString number = passed({});
    Sale sale;
    sale.startNew();
    EXPECT_NE(refusalOf([&] { sale.enterScan("6901", asker); }), "");
    sale.takePrescription(number, asker);
    EXPECT_EQ(refusalOf([&] { sale.enterScan("6901", asker); }), "") << "it says so";
    // With the last line gone the sale forgets its prescription, and it has to be taken again
    // before the next scan.
    sale.removeLine(sale.lines.at(0));
    EXPECT_NE(refusalOf([&] { sale.enterScan("6901", asker); }), "") << "the next customer has none";
    sale.takePrescription(number, asker);
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(stored(sale.number(), "ID_CFD", "XSD_ZB") + stored(number, "YY"), number + "T");
}

// Where each pack has to be scanned, from whatever batch it is.
TEST_P(Prescriptions, HaveTheirPacksOnTheirOwnLines) {
    // Makes A1 a drug whose packs are scanned one by one.
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
    FormDM->SupervisionCodeRequired = true;
    Sale sale;
    sale.startNew();
    sale.takePrescription(passed({{"A1", 3}}), asker);
    // The three pieces were first planned from B1 alone, which has 4. The scanned packs say
    // otherwise, and the line is divided into 1 of B1 and 2 of B2 without adding to the 3
    // prescribed.
    for (const auto& [pack, batch] : {std::pair("81234560000000000001", "B1"),
                                      {"81234560000000000002", "B2"},
                                      {"81234560000000000003", "B2"}}) {
        // Registers the pack as lying in stock before it is scanned; its batch comes from this
        // record.
        run->execute("insert into JG_JGDTB (DJLX, DJID, CODE, YPBM, SCPH, BMBM, ZT, SH) values "
                     "('RKD', 'R1', ?, 'A1', ?, '01', 1, 'T')",
                     {pack, batch});
        sale.enterScan(pack, asker);
    }
    EXPECT_EQ(linesOf(sale), "A1 B1 1 12 A1 B2 2 12");
    EXPECT_EQ(audit(sale), "");
}

TEST_P(Prescriptions, CoverWhatTheirPatientHasOrdered) {
    FormDM->PrescriptionRequired = true;
    SalesOrder order;
    order.startNew();
    order.enterPartner("30001", false, asker);
    // The order is for two of A1: the scan adds the line and "+2" sets its quantity.
    order.enterScan("6901", asker);
    order.enterScan("+2", asker);
    ASSERT_EQ(audit(order), "");

    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    const QString number = passed({{"A1", 2}, {"A2", 1}});
    // The ordered line of A1 takes the place of the prescribed one and goes to the end, so A2
    // comes first. Once A2 is removed, the prescription stays, since A1 is prescribed no matter
    // that its line now comes from the order.
    const auto take = [&] {
        sale.takePrescription(number, asker);
        sale.copyLines("XDD", order.number(), asker);
        EXPECT_EQ(linesOf(sale), "A2 C1 1 9 A1 B1 2 12");
        sale.removeLine(sale.lines.at(0));
        EXPECT_EQ(sale.head().text("ID_CFD"), number);
    };
    take();
    sale.removeLine(sale.lines.at(0));
    EXPECT_EQ(sale.head().text("ID_CFD"), "") << "nothing that it prescribes is left";
    // Prescribed are 1 + 2, ordered are 2. The order covers the line of 2, and the line of 1
    // remains beside it.
    sale.takePrescription(passed({{"A1", 1}, {"A1", 2}}), asker);
    sale.copyLines("XDD", order.number(), asker);
    EXPECT_EQ(linesOf(sale), "A1 B1 1 12 A1 B1 2 12") << "what is prescribed beyond the order stays";
    // The other way round: the ordered 2 stay, and just the missing 1 of the 3 prescribed is
    // added. Together 3 × 12 = 36.
    sale.takePrescription(passed({{"A1", 3}}), asker);
    EXPECT_EQ(linesOf(sale), "A1 B1 2 12 A1 B1 1 12") << "so does what was ordered";
    EXPECT_EQ(sale.head().number("YJS"), 36);
    // From the end to the start, so that removing a line doesn't shift those still to come.
    for (int i = sale.lines.count() - 1; i >= 0; --i)
        sale.removeLine(sale.lines.at(i));
    take();
    ASSERT_EQ(audit(sale), "");
    // Both documents behind the sale are settled: the order counts 2 as delivered, and the
    // prescription is marked as used.
    EXPECT_EQ(stored(order.number(), "YFSL", "XDD_MX") + stored(number, "YY"), "2T");
}

// Whichever of them came first.
TEST_P(Prescriptions, LeaveWhatWasOrderedAsItWasAgreed) {
    SalesOrder order;
    order.startNew();
    order.enterPartner("30001", false, asker);
    for (const char* text : {"6901", "+2", "6903"})
        order.enterScan(text, asker);
    // A price agreed in the order, well below the usual 12; neither the prescription nor its
    // taking over may change it.
    type(order, order.lines.at(0), "DJ", "5");
    ASSERT_EQ(audit(order), "");

    const QString number = passed({{"A1", 2}});
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.copyLines("XDD", order.number(), asker);
    // Drops the questions asked so far, so that the check below concerns takePrescription alone.
    // The prescribed drug is already there and M1 was ordered, so nothing goes and nothing needs
    // asking.
    asker.questions.clear();
    sale.takePrescription(number, asker);
    EXPECT_EQ(asker.questions, QStringList());
    EXPECT_EQ(linesOf(sale), "A1 B1 2 5 M1  1 2");
    EXPECT_EQ(sale.head().text("ID_CFD"), number);
    ASSERT_EQ(audit(sale), "");
    // Nothing is left open on either line of the order.
    EXPECT_EQ(stored(order.number(), "WFSL", "XDD_MX"), "0|0");
    EXPECT_EQ(stored(number, "YY"), "T");
}

TEST_P(Prescriptions, AskBeforeASignedDiscountGoes) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    type(sale, sale.lines.at(0), "DJ", "5");
    // QDR holds who signed the discount. It is set after the price has been typed, as the
    // signature belongs to that price.
    sale.head().set("QDR", "店长");
    const QString number = passed();
    // Taking the prescription would restore the price of 12 and void the signature, hence the
    // question. With no, price and signature both stay; with yes, both go.
    asker.yes = false;
    sale.takePrescription(number, asker);
    EXPECT_EQ(linesOf(sale) + sale.head().text("QDR"), "A1 B1 1 5店长");
    asker.yes = true;
    sale.takePrescription(number, asker);
    EXPECT_EQ(linesOf(sale) + sale.head().text("QDR"), "A1 B1 1 12");
}

TEST_P(Prescriptions, CostWhatTheShopAsksThatSellsTheirDrugs) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '分店', '*')");
    // Shop 02 sells A1 at 10, unlike the 12 of shop 01.
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('02', 'A1', 10)");
    Sale sale;
    sale.startNew();
    sale.takePrescription(passed({{"A1", 2}}), asker);
    // Shop 02 has no stock, so the change ends in a refusal, which is ignored here. The prices
    // have followed the shop all the same: 2 × 10 = 20.
    refusalOf([&] { sale.enter("BMBM", "02", asker); }); // it has none
    EXPECT_EQ(sale.head().number("ZHJ"), 20);
}

TEST_P(Prescriptions, CostWhatHoldsWhenTheyComeToAWaitingTill) {
    run->execute(
        "update GG_XTBL set QCDZ_QY = 'T', QCDZ_VIP = 'F', QCDZ_BL = 50, SYRQ1 = '1234560', SYBM = '''01'''");
    Sale sale;
    sale.options.atCounter = true;
    // The discount is switched after startNew, while the till is waiting. A price based on
    // settings read at the start would miss it; with 50 percent off, 12 becomes 6.
    for (const auto& [isDiscounted, due] : {std::pair("F", 12), {"T", 6}}) {
        sale.startNew();
        run->execute("update GG_XTBL set QCDZ_QY = ?", {isDiscounted});
        sale.takePrescription(passed(), asker);
        EXPECT_EQ(sale.head().number("YJS"), due);
    }
}

TEST_P(Prescriptions, OpenTheWayToTheirOwnDrugsAndNoMoreOfThem) {
    run->execute("update GG_XTBL set CF_NEED = 'T'");
    // A2 now needs a prescription as well, so that there is a drug which the prescription for A1
    // doesn't cover.
    run->execute("update BM_YP set YPLX = '单轨制处方药' where BM = 'A2'");
    const auto scan = [this](Sale& sale, const char* drug) {
        return refusalOf([&] { sale.enterScan(drug, asker); });
    };
    Sale sale;
    sale.startNew();
    // Remembered because the patient's name replaces it while the prescription is on the sale, and
    // it has to come back afterwards.
    const QString customer = sale.head().text("DWMC");
    EXPECT_TRUE(scan(sale, "6901").contains("必须凭处方"));
    sale.takePrescription(passed({{"A1", 2}}), asker);
    EXPECT_TRUE(scan(sale, "6902").contains("必须凭处方")) << "it is about another drug";
    const Row line = sale.lines.at(0);
    // The quantity may go up to what is prescribed and no further; exactly 2 is accepted on the
    // next line.
    EXPECT_TRUE(refusalOf([&] { type(sale, line, "XS", "3"); }).contains("大于处方数量(2)"));
    type(sale, line, "XS", "2");
    EXPECT_EQ(sale.head().text("DWMC"), "张三");
    sale.removeLine(line);
    EXPECT_EQ(sale.head().text("DWMC"), customer) << "the patient goes with his prescription";
    EXPECT_TRUE(scan(sale, "6901").contains("必须凭处方"));

    // The check is for retail alone. Changing back to retail isn't refused although the drug is on
    // the sale, so the audit has to catch it.
    sale.enter("LX", "批发", asker);
    EXPECT_EQ(scan(sale, "6901"), "") << "wholesale isn't asked";
    sale.enter("LX", "零售", asker);
    EXPECT_TRUE(audit(sale).contains("必须凭处方"));

    // Approved while its drug was still enabled. The sale therefore has to look at the drug again
    // when it takes the prescription.
    const QString disabled = passed({{"A1", 1}});
    run->execute("update BM_YP set QY_FLAG = 'F'");
    EXPECT_TRUE(refusalOf([&] { sale.takePrescription(disabled, asker); }).contains("已停用"));
}

TEST_P(Prescriptions, StayWhileAnyOfTheirDrugsIsOnTheSale) {
    run->execute("update GG_XTBL set CF_NEED = 'T'");
    const QString number = passed({{"A1", 2}});
    Sale sale;
    sale.startNew();
    sale.takePrescription(number, asker);
    // Leaves one of the two prescribed free, which the scan then puts on a line of its own.
    // Removing the first line still leaves a prescribed drug on the sale.
    type(sale, sale.lines.at(0), "XS", "1");
    sale.enterScan("6901", asker); // the box that is on the counter
    sale.removeLine(sale.lines.at(0));
    EXPECT_EQ(sale.head().text("ID_CFD") + sale.head().text("DWMC"), number + "张三");
    EXPECT_EQ(audit(sale), "");

    Sale other;
    other.startNew();
    other.takePrescription(passed({{"A1", 1}}), asker);
    // M1 isn't prescribed, so it can't hold the prescription once A1 has gone.
    other.enterScan("6903", asker);
    other.removeLine(other.lines.at(0));
    EXPECT_EQ(other.head().text("ID_CFD"), "") << "nothing that it prescribes is left";

    const QString another = passed({{"A1", 1}});
    // Picking another drug on the line counts like removing the prescribed one, whereas picking
    // the same drug again changes nothing.
    for (const auto& [drug, kept] : {std::pair("A1", another), {"M1", QString()}}) {
        other.startNew();
        other.takePrescription(another, asker);
        type(other, other.lines.at(0), "YPBM", drug);
        EXPECT_EQ(other.head().text("ID_CFD"), kept) << drug << " picked in place of A1";
    }
}

TEST_P(Prescriptions, ABoxIsHandedOutWholeOrInItsLooseUnits) {
    run->execute("update GG_XTBL set CF_NEED = 'T'");
    run->execute("update BM_YP set YPLX = '处方药' where BM = 'M1'");
    // One box of A1 opens into 4 units of M1, so a prescription for A1 can also be filled with M1,
    // up to 4 for each box not on the sale.
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM) values ('A1', 'M1', 4)");
    const QString number = passed({{"A1", 2}, {"A2", 1}});
    Sale sale, next;
    sale.startNew();
    sale.takePrescription(number, asker);
    EXPECT_NE(refusalOf([&] { sale.enterScan("6903", asker); }), "") << "both boxes are on the sale";
    // One of the two boxes is now free, which allows 4 loose units: "+5" is refused and "+4"
    // accepted. These use up that box, so A1 can't go back to 2.
    type(sale, sale.lines.at(0), "XS", "1");
    sale.enterScan("6903", asker);
    EXPECT_TRUE(refusalOf([&] { sale.enterScan("+5", asker); }).contains("大于处方数量(4)"));
    sale.enterScan("+4", asker);
    EXPECT_TRUE(refusalOf([&] { type(sale, sale.lines.at(0), "XS", "2"); }).contains("大于处方数量(1)"));
    // What gets audited is A2 and the four units of M1.
    sale.removeLine(sale.lines.at(0));
    ASSERT_EQ(audit(sale), "");
    ASSERT_EQ(unaudit(sale), "");
    // After taking the audit back, one whole box may still be added, but not two, because the
    // loose units already stand for the other one.
    sale.enterScan("6901", asker);
    EXPECT_NE(refusalOf([&] { sale.enterScan("+2", asker); }), "") << "one was opened";
    sale.removeLine(sale.lines.current());
    ASSERT_EQ(audit(sale), "");

    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    // The customer brings back the rest but keeps the units of M1. A return that is partial in
    // this way doesn't free the prescription for another sale.
    back.removeLine(back.lines.find({{"YPBM", "M1"}}));
    ASSERT_EQ(audit(back), "");
    next.startNew();
    EXPECT_TRUE(refusalOf([&] { next.takePrescription(number, asker); }).contains("不能再次引用"))
        << "the loose units were kept";
}

TEST_P(Prescriptions, ARefusedOrCancelledOneLeavesTheSaleAsItWas) {
    // Puts A2 and M1 into a category that has a daily limit and requires to know the buyer.
    run->execute("update BM_YP set TSFL = '含麻黄碱类复方制剂' where BM in ('A2', 'M1')");
    // The limit counts 2 + 1 = 3 boxes: the line of -1 doesn't make up for the others.
    const QString first = passed({{"A1", 1}}, "25"),
                  tooMuch = passed({{"A2", 2}, {"M1", 1}, {"M1", -1}}, "5");
    Sale sale;
    sale.startNew();
    sale.takePrescription(first, asker);
    const Dataset header = sale.header;

    // Ends without a refusal but also without effect, as the buyer's identity is missing. Once it
    // is stored with the prescription, the same call gets as far as the limit.
    sale.takePrescription(tooMuch, asker); // nobody says who buys
    run->execute("update CFD_ZB set XM = '李四', SFZH = '110101199003070011' where ID = ?", {tooMuch});
    EXPECT_TRUE(
        refusalOf([&] { sale.takePrescription(tooMuch, asker); }).contains("每日限购2盒，实际购买3盒"));
    EXPECT_EQ(refusalOf([&] { sale.takePrescription(registered(), asker); }), changed);
    // After one cancelled and two refused attempts the head is as before, and the first
    // prescription still adds its 25 percent to a newly scanned A1.
    EXPECT_TRUE(sale.header.sameRows(header));
    sale.enterScan("6901", asker);
    EXPECT_EQ(linesOf(sale), "A1 B1 1 15 A1 B1 1 15");
}

TEST_P(Prescriptions, ASaleGeneratesOneWithoutTouchingTheTypedOneOfItsNumber) {
    run->execute("update GG_XTBL set GenerateCFD_HT = 'T'");
    Sale sale;
    sale.startNew();
    // Registered after the sale was begun and given the same number. A generated prescription
    // therefore can't simply use the sale's number, and nothing may mix up the two.
    const QString typed = registered({{"A2", 3}});
    ASSERT_EQ(sale.number(), typed);
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    sale.enterScan("6903", asker);
    // Without a default prescription there is no model to generate from, so the sale stops before
    // it is audited.
    EXPECT_TRUE(refusalOf([&] { sale.askAboutStock(asker); }).startsWith("没有设置与自动生成的"));

    setDefaultPrescription(typed);
    ASSERT_EQ(audit(sale), "");
    QString generated = stored(typed, "ID_CFD", "XSD_ZB");
    // The generated one is unreviewed but already used. The doctor and pharmacist fields stay
    // empty, while CFLY comes from the default.
    EXPECT_EQ(stored(generated, "SFZT, SH, YY, SFYS, CFYS, TPRY, CFLY, XM, BZ"),
              "1|F|T||||甲|张三|由销售单" + typed + "生成");
    EXPECT_EQ(stored(generated, "YPBM", "CFD_MX"), "A1|M1");
    // Taking the audit back deletes the generated prescription with its lines and empties the link
    // and NR. The "|" comes from these two empty columns of the sale.
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_EQ(stored(generated, "ID") + stored(generated, "ID", "CFD_MX") +
                  stored(typed, "ID_CFD, NR", "XSD_ZB"),
              "|");

    ASSERT_EQ(audit(sale), "");
    generated = sale.head().text("ID_CFD");
    // From now on a pharmacist is concerned with it, so taking the audit back has to keep it, and
    // the next audit uses it again instead of making another.
    advance(generated, StateChange::submission());
    ASSERT_EQ(unaudit(sale), "");
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.head().text("ID_CFD"), generated) << "a pharmacist has it";
    EXPECT_EQ(run->value("select count(*) from CFD_ZB").toInt(), 2);
    EXPECT_EQ(stored(typed, "YY") + stored(typed, "YPBM, SL", "CFD_MX"), "FA2|3");
}

TEST_P(Prescriptions, AGeneratedOneSaysWhatWasHandedOutAlsoAfterACorrection) {
    // A special offer on A1 that makes the sale divide two boxes into two lines. The prescription
    // and NR must nevertheless show them as one item.
    run->execute("insert into BM_ZPCX (BM, LX, QSSJ, JZSJ, MZSL, ZSJE) values ('S', '0', ?, ?, 2, 1)",
                 {FormDM->BusinessDate, FormDM->BusinessDate});
    run->execute("insert into YP_ZPCX (YPBM, ZPCX) values ('A1', 'S')");
    run->execute("update GG_XTBL set GenerateCFD_HT = 'T'");
    setDefaultPrescription(registered());
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("+2", asker);
    ASSERT_EQ(sale.lines.count(), 2) << "with money off";
    ASSERT_EQ(audit(sale), "");
    const QString generated = sale.head().text("ID_CFD");
    EXPECT_EQ(stored(generated, "YPBM, SL", "CFD_MX"), "A1|2");
    EXPECT_FALSE(sale.head().text("NR").contains(';'));

    // Somebody completes the usage by hand before the review; the correction below must not lose
    // it.
    run->execute("update CFD_MX set YFYL = '每日一次' where ID = ?", {generated});
    advance(generated, StateChange::verdict({"林药师"}));
    const auto correct = [&](const QStringList& scanned) {
        ASSERT_EQ(unaudit(sale), "");
        for (const QString& text : scanned)
            sale.enterScan(text, asker);
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(sale.head().text("ID_CFD"), generated);
    };
    // Nothing changes between the two audits, so the approval stays valid.
    correct({});
    EXPECT_EQ(stored(generated, "SFZT, SFYS"), "4|林药师");
    // One more drug makes the approval void: state, pharmacist and SH go back. The line of A1
    // keeps the usage typed by hand, and M1 gets a line with none.
    correct({"6903"});
    EXPECT_EQ(stored(generated, "SFZT, SFYS, SH"), "1||F") << "nobody has reviewed that";
    EXPECT_EQ(stored(generated, "YPBM, SL, YFYL", "CFD_MX"), "A1|2|每日一次|M1|1|");
}

TEST_P(Prescriptions, AGeneratedOneGoesWithItsReason) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30002', '李四', 3)");
    run->execute("update GG_XTBL set GenerateCFD_HT = 'T'");
    setDefaultPrescription(registered({{"A2", 1}}));
    // Patient and state of the generated prescription, or "" if there is none. ID_XSD is what
    // tells generated ones from those registered by hand.
    const auto generated = [] {
        const Dataset found =
            FormDM->MainConnection->select("select XM, SFZT from CFD_ZB where ID_XSD <> ''", {}, "CFD_ZB");
        return found.isEmpty() ? QString() : found.at(0).text("XM") + found.at(0).text("SFZT");
    };
    // Each case names the correction, what is left of the generated prescription, and whether the
    // sale still has one. A new patient keeps it but needs a new review, hence state 1; with a
    // prescription of the customer's own the generated one goes but the sale remains linked.
    const std::tuple<const char*, std::function<void(Sale&)>, QString, bool> corrections[] = {
        {"another patient", [&](Sale& sale) { sale.enterPartner("30002", false, asker); }, "李四1", true},
        {"another prescription", [&](Sale& sale) { sale.takePrescription(passed(), asker); }, "", true},
        {"wholesale", [&](Sale& sale) { sale.enter("LX", "批发", asker); }, "", false},
        {"other drugs", [&](Sale& sale) { type(sale, sale.lines.at(0), "YPBM", "A2"); }, "", false}};
    for (const auto& [reason, correct, left, hasOne] : corrections) {
        SCOPED_TRACE(reason);
        Sale sale;
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6901", asker);
        ASSERT_EQ(audit(sale), "");
        // Approved on purpose: a correction has to remove or reset even a reviewed one.
        advance(sale.head().text("ID_CFD"), StateChange::verdict({"林药师"}));
        ASSERT_EQ(generated(), "张三4");
        ASSERT_EQ(unaudit(sale), "");
        correct(sale);
        ASSERT_EQ(audit(sale), "");
        EXPECT_EQ(generated(), left);
        EXPECT_EQ(!sale.head().isEmpty("ID_CFD"), hasOne);
        // The link table has to agree with the sale's head, with one row or none.
        EXPECT_EQ(run->value("select count(*) from GG_DJLY where LYLX = 'CFD' and DJID = ?", {sale.number()}),
                  int(hasOne));
        // Leaves no generated prescription behind, as the next case looks for whichever is there.
        ASSERT_EQ(unaudit(sale), "");
        sale.remove();
        EXPECT_EQ(generated(), "");
    }

    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    const QDate today = FormDM->BusinessDate;
    // Assigning the customer's own prescription to the finished sale afterwards also removes the
    // generated one.
    registerPrescription(salesNeedingPrescriptions({today, today}, "%", false).at(0), passed());
    EXPECT_EQ(generated(), "") << "the customer has brought his";
}

TEST_P(Prescriptions, WhatOneAddsToEachPriceGoesWithIt) {
    run->execute("update GG_XTBL set GenerateCFD_HT = 'T'");
    setDefaultPrescription(registered());
    Sale sale;
    sale.startNew();
    sale.takePrescription(passed({{"A1", 1}}, "25"), asker);
    sale.enterScan("6903", asker);
    // Without A1 the prescription leaves the sale, and its 25 percent with it: M1 falls from 2.5
    // to 2.
    sale.removeLine(sale.lines.at(0));
    EXPECT_EQ(linesOf(sale), "M1  1 2") << "nobody has prescribed it";
    EXPECT_EQ(sale.head().number("YJS"), 2);
    sale.removeLine(sale.lines.at(0));
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    advance(sale.head().text("ID_CFD"), StateChange::verdict({"林药师"}));
    ASSERT_EQ(unaudit(sale), "");
    // The generated prescription is on the sale now and has no markup, so M1 is added at its plain
    // price.
    sale.enterScan("6903", asker);
    EXPECT_EQ(linesOf(sale), "A1 B1 1 12 M1  1 2") << "it has a generated one now";
}

TEST_P(Prescriptions, TheDefaultOutlastsTheSaleThatItWasGeneratedFor) {
    run->execute("update GG_XTBL set GenerateCFD_HT = 'T'");
    setDefaultPrescription(registered());
    Sale sale, other;
    sale.startNew();
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    const QString usual = sale.head().text("ID_CFD");
    // The generated prescription becomes the model for others. Otherwise, taking back or deleting
    // its sale would remove it, and the next sale would find no default.
    setDefaultPrescription(usual);
    ASSERT_EQ(unaudit(sale) + audit(sale), "");
    EXPECT_EQ(sale.head().text("ID_CFD"), usual);
    ASSERT_EQ(unaudit(sale), "");
    sale.remove();
    other.startNew();
    other.enterScan("6901", asker);
    EXPECT_EQ(audit(other), "");
}

TEST_P(Prescriptions, WhatTheTillHasGeneratedTheOfficeKeepsForTheSale) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30002', '李四', 3)");
    // Has prescriptions generated at the counter but not in the office. The sale corrected below
    // isn't a counter sale, so it has to keep up one that it wouldn't have made itself.
    run->execute("update GG_XTBL set GenerateCFD_QT = 'T'");
    setDefaultPrescription(registered({{"A2", 1}}));
    for (const auto& [buyer, left] : {std::pair("30001", "张三|4|T"), {"30002", "李四|1|T"}}) {
        Sale sold, sale;
        sold.options.atCounter = true;
        sold.startNew();
        sold.enterPartner("30001", false, asker);
        sold.enterScan("6901", asker);
        ASSERT_EQ(audit(sold), "");
        advance(sold.head().text("ID_CFD"), StateChange::verdict({"林药师"}));
        // Corrects the sale twice, first for the same patient and then for the buyer of this case.
        // With the same one the approval stays; with another it returns to state 1 under the new
        // name.
        for (const char* then : {"30001", buyer}) {
            sale.open(sold.number());
            ASSERT_EQ(unaudit(sale), "");
            sale.enterPartner(then, false, asker);
            ASSERT_EQ(audit(sale), "");
        }
        EXPECT_EQ(stored(sale.head().text("ID_CFD"), "XM, SFZT, YY"), left);
    }
}

TEST_P(Prescriptions, AreRegisteredForSalesThatAreStillAudited) {
    Sale sale;
    for (const char* drug : {"6903", "6902"}) {
        sale.startNew();
        sale.enterScan(drug, asker);
        ASSERT_EQ(audit(sale), "");
    }
    // Done after both sales, so that nothing was demanded while selling; just the sale of A2 now
    // waits for a prescription.
    run->execute("update BM_YP set YPLX = '双轨制处方药' where BM = 'A2'");
    const auto waiting = [] {
        return salesNeedingPrescriptions({FormDM->BusinessDate, FormDM->BusinessDate}, "%", true);
    };
    // Kept as an old view of the list, as a window would show it while the sale is changed
    // elsewhere.
    Dataset listed = waiting();
    ASSERT_EQ(listed.count(), 1);
    const QString number = passed();
    // The listed row is out of date now. Registering has to look at the stored sale, refuse, and
    // leave the prescription unused.
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_NE(refusalOf([&] { registerPrescription(listed.at(0), number); }), "");
    EXPECT_EQ(stored(number, "YY"), "F");
    ASSERT_EQ(audit(sale), "");
    registerPrescription(listed.at(0), number);
    EXPECT_EQ(stored(number, "YY"), "T");
    // Registering also fills in NR, which the sale didn't have when it was audited without a
    // prescription.
    EXPECT_TRUE(stored(sale.number(), "ID_CFD, NR", "XSD_ZB").startsWith(number + "|布洛芬片 1盒 C1 "));
    EXPECT_EQ(waiting().count(), 0);

    const Dataset made = listPrescriptions({FormDM->BusinessDate, FormDM->BusinessDate}, "01", 4);
    setDefaultPrescription(number);
    // The default is protected from deletion until another, or none, is set.
    EXPECT_NE(refusalOf([&] { deletePrescription(made.at(0)); }), "") << "tills go by it";
    setDefaultPrescription({});
    deletePrescription(made.at(0));
    EXPECT_EQ(waiting().count(), 1) << "the number may become another patient's";
}

TEST_P(Prescriptions, AHeldSaleWhosePrescriptionWasDeletedWaitsForAnother) {
    Sale sale;
    sale.startNew();
    sale.takePrescription(passed(), asker);
    // Saved without an audit, so the prescription isn't used yet and can still be deleted.
    sale.save(SaveMode::Button);
    deletePrescription(listPrescriptions({FormDM->BusinessDate, FormDM->BusinessDate}, "01", 4).at(0));
    sale.open(QString(sale.number()));
    // The lost prescription doesn't hold up the audit; the sale appears among those that wait for
    // one.
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(salesNeedingPrescriptions({FormDM->BusinessDate, FormDM->BusinessDate}, "%", true).count(), 1);
}

// --- windows

TEST_P(Prescriptions, OnlyAnEnabledPharmacistWithHisPasswordPassesOne) {
    addPharmacist("0002", "林", "执业药师");
    addPharmacist("0003", "陈", "执业中药师");
    addPharmacist("0004", "离职", "执业药师");
    run->execute("update BM_YG set QY_FLAG = 'F' where BM = '0004'");
    const QString number = registered();
    // The hook is called for each dialog, also for the one that opens from another, and tells them
    // apart by object name. The register window submits, which brings up the one asking for
    // pharmacist and password.
    dialogHook = [&](QDialog& dialog) {
        if (dialog.objectName() == "TFormXS_CF_Add")
            return press(dialog, "btSubmit");
        auto* names = dialog.findChild<QComboBox*>("ComboBox_SFYS");
        // The disabled employee isn't offered, but his name can be typed, as the first tries below
        // do.
        EXPECT_EQ(names->count(), 2);
        // Four tries fail, each with its own message: no name, a disabled employee, a title that
        // doesn't fit, a wrong password. The fifth succeeds without any message.
        for (const auto& [name, password] :
             {std::pair("", ""), {"离职", "secret"}, {"陈", "secret"}, {"林", "wrong"}, {"林", "secret"}}) {
            names->setEditText(name);
            dialog.findChild<QLineEdit*>("Edit_Password")->setText(password);
            press(dialog, "btSure");
        }
    };
    ShowPrescription(nullptr, number);
    EXPECT_EQ(said, (QStringList{"请先填写[审方药师]！", "该审方药师在[基础资料->员工资料]中不存在！",
                                 "您在[基础资料->员工资料]中的[职称]是[执业中药师],不能审核非中药处方！",
                                 "密码错,请重新填写！"}));
    EXPECT_EQ(stored(number, "SFZT, SFYS"), "4|林");
}

TEST_P(Prescriptions, ATypedNumberOpensNoneOfAnotherDepartment) {
    const QString own = registered(), others = registered();
    // Moves one prescription to a department that the employee signed in below has no access to.
    run->execute("update CFD_ZB set BMBM = '02' where ID = ?", {others});
    run->becomeEmployee("0007", {}, {}, "'01'");
    dialogHook = [&](QDialog& dialog) {
        auto* number = dialog.findChild<QLineEdit*>("Edit_ID");
        for (const QString& typed : {own, others}) {
            number->setFocus();
            number->selectAll();
            QTest::keyClicks(number, typed);
            QTest::keyClick(number, Qt::Key_Return);
            // The messages pile up, so the own number has to be typed first; after it none about
            // the department may have come.
            EXPECT_EQ(said.join("").contains("所属部门"), typed == others);
        }
    };
    ShowPrescription(nullptr, {});
}

TEST_P(Prescriptions, TheNextDrugReplacesAndDeletesNoOther) {
    const QString number = registered({{"A1", 2}, {"A2", 1}, {"A2", 5}});
    dialogHook = [](QDialog& dialog) {
        // Any dialog but the register is the drug picker, in which A2 is chosen.
        if (dialog.objectName() != "TFormXS_CF_Add")
            return answerPicker(dialog, {"A2"});
        auto* grid = dialog.findChild<DataGrid*>("DBGridEh1");
        const auto scan = [&dialog](const char* text) {
            QTest::keyClicks(dialog.focusWidget(), text);
            QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
        };
        QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, "YPBM").center());
        auto* remove = dialog.findChild<QPushButton*>("btDeleteLine");
        // click() doesn't move the focus as a mouse would, so it is set by hand. What counts is
        // where the focus lies after the deletion, because the next scan goes there.
        remove->setFocus();
        remove->click();
        // The scanned drug has to become a new line at the end with quantity 1, and not replace
        // the A2 that moved up into the first row.
        scan("A1");
        QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, "YPBM").center());
        grid->pressButton();
        // After picking, the cursor has to be in the quantity of the same row, so its 1 becomes 3
        // while the other A2 keeps its 5.
        scan("3"); // of the one that was picked
        press(dialog, "btSave");
    };
    ShowPrescription(nullptr, number);
    EXPECT_EQ(said, QStringList("保存成功！"));
    EXPECT_EQ(stored(number, "YPBM, SL", "CFD_MX"), "A2|3|A2|5|A1|1");
}

TEST_P(Prescriptions, TheNextHerbsInitialsAreNoUsage) {
    const QString number = registered({{"A1", 2}});
    // Drug and line get the unit of herbs, with which typing in the usage column can also mean the
    // next drug.
    run->execute("update BM_YP set JLDW = 'g'");
    run->execute("update CFD_MX set JLDW = 'g'");
    dialogHook = [](QDialog& dialog) {
        auto* grid = dialog.findChild<DataGrid*>("DBGridEh1");
        grid->focusCell("YFYL");
        // "BLFP" are the initials of A2. They start a new line instead of overwriting the usage of
        // A1, and the 3 that follows becomes its quantity.
        for (const char* text : {"BLFP", "3"}) {
            QTest::keyClicks(dialog.focusWidget(), text);
            QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
        }
        press(dialog, "btSave");
    };
    ShowPrescription(nullptr, number);
    EXPECT_EQ(stored(number, "YPBM, SL, YFYL", "CFD_MX"), "A1|2|每日三次|A2|3|");
}

TEST_P(Prescriptions, TheReviewListLeadsThroughARemoteReview) {
    FormDM->DefaultIni.set("CFD", "SFLX", 0);
    const QString number = registered({{"A1", 2}, {"A2", 1}});
    // Both lists are loaded before the first step, so the second one keeps offering a prescription
    // that has moved on.
    const std::unique_ptr<QWidget> list(newReviewList(nullptr)), stale(newReviewList(nullptr));
    // Accepting comes after submitting; here it does nothing and shows no message, as the list of
    // messages below proves.
    press(*list, "btAccept"); // not yet
    press(*list, "btSubmit");
    EXPECT_TRUE(hasSubmissionsAfter(FormDM->BusinessDate.startOfDay().addSecs(-1)));
    press(*stale, "btSubmit");
    press(*list, "btAccept");
    // The user signed in so far doesn't hold the reviewer's post, so he is turned away before a
    // dialog opens.
    press(*list, "btAudit");
    EXPECT_EQ(said,
              (QStringList{"【提交处方】成功！", "【提交处方】失败，原因：" + changed, "【接收处方】成功！",
                           "您在[基础资料->员工资料]中的[岗位]不是[处方审核岗]，不能审方！"}));

    addPharmacist("0002", "林", "执业药师");
    becomeUser("0002");
    dialogHook = [](QDialog& dialog) {
        // The pharmacist is signed in himself here, so the hook types neither name nor password.
        if (dialog.objectName() == "TFormXS_CF_Audit0")
            return press(dialog, "btSure");
        auto* lines = dialog.findChild<DataGrid*>("DBGridEh1");
        // Sorting by quantity brings A2 with 1 before A1 with 2. The verdict is given afterwards,
        // so a sorted view must not disturb it.
        QTest::mouseClick(lines->viewport(), Qt::LeftButton, {}, lines->titleRect("SL").center());
        EXPECT_EQ(lines->cellText(0, "SL"), "1.00") << "sorted";
        press(dialog, "btSubmit");
    };
    press(*list, "btAudit");
    EXPECT_EQ(stored(number, "SFZT, SFYS"), "4|林");
}

TEST_P(Prescriptions, ThePickerOffersPassedOnesAndAsksAboutUsedOnes) {
    const QString number = passed(), open = registered();
    run->execute("update CFD_ZB set DH = '555' where ID = ?", {number});
    // A sale that isn't finished refers to the prescription, so the picker asks before using it
    // again.
    run->execute("insert into GG_DJLY (DJLX, DJID, LYLX, LYID) values ('XSD', 'held', 'CFD', ?)", {number});
    run->becomeEmployee("0007", {}, {}, "'01'");
    FormDM->UserDeptCode = "01";
    dialogHook = [&](QDialog& dialog) {
        // The filter leaves just the unapproved one. Choosing it keeps the dialog going, and
        // deleting it fails since another employee entered it.
        dialog.findChild<QLineEdit*>("Edit_Filter")->setText(open);
        press(dialog, "btChoice"); // it hasn't passed
        press(dialog, "btDelete");
        dialog.findChild<QLineEdit*>("Edit_Filter")->setText("555");
        press(dialog, "btChoice");
    };
    EXPECT_EQ(ChoosePrescription(nullptr, {}), number);
    EXPECT_EQ(said, (QStringList{"该处方非您本人录入，不能删除！", "该处方已被引用过，您确信要继续引用吗?"}));
    answer = QMessageBox::No;
    EXPECT_EQ(ChoosePrescription(nullptr, {}), "");
    answer = QMessageBox::Yes;
    // The sale that refers to it is finished now, so the prescription can't be had even though the
    // answer is yes.
    run->execute("update GG_DJLY set SH = 'T'");
    EXPECT_EQ(ChoosePrescription(nullptr, {}), "") << "another sale was finished with it";
}

TEST_P(Prescriptions, ThePickerBeginsOnTheCustomersOwn) {
    const QString own = passed();
    run->execute("update CFD_ZB set BM = '30001' where ID = ?", {own});
    // Entered later than the customer's own, so a picker that just began with the latest would
    // return the wrong one for 30001.
    const QString others = passed();
    run->execute("update CFD_ZB set BM = '30002' where ID = ?", {others});
    dialogHook = [&](QDialog& dialog) { press(dialog, "btChoice"); };
    EXPECT_EQ(ChoosePrescription(nullptr, "30001"), own);
    EXPECT_EQ(ChoosePrescription(nullptr, "30003"), others);
    // Used, but with YJ it isn't used up and can be chosen again.
    run->execute("update CFD_ZB set YY = 'T', YJ = 'T' where ID = ?", {own});
    EXPECT_EQ(ChoosePrescription(nullptr, "30001"), own) << "a permanent one serves again";
}

TEST_P(Prescriptions, ThePickerStaysWithThePatientWhosePrescriptionWasEntered) {
    passed(); // another patient's
    dialogHook = [&](QDialog& dialog) {
        if (dialog.objectName() == "TFormXS_CF_Add") {
            // Stands in for the user who saves in the register window: the prescription stored
            // here gets the number that the window already shows, and the picker then goes by that
            // number.
            EXPECT_EQ(registered(), dialog.findChild<QLineEdit*>("Edit_ID")->text());
            return;
        }
        press(dialog, "btAdd");
        // The new prescription isn't approved and can't be chosen. The picker must not fall back
        // to the approved one of another patient.
        press(dialog, "btChoice"); // it hasn't passed
    };
    EXPECT_EQ(ChoosePrescription(nullptr, {}), "");
}

TEST_P(Prescriptions, OneThatIsReviewedWhenItIsEnteredIsKnownByItsNumber) {
    addPharmacist("0002", "林", "执业药师");
    // Supplies the fields that the hook doesn't type, so that the new prescription can be saved
    // and submitted at once.
    setDefaultPrescription(registered());
    dialogHook = [](QDialog& dialog) {
        if (dialog.objectName() == "TFormXS_CF_Add")
            return press(dialog, "btSubmit");
        dialog.findChild<QComboBox*>("ComboBox_SFYS")->setEditText("林");
        dialog.findChild<QLineEdit*>("Edit_Password")->setText("secret");
        press(dialog, "btSure");
    };
    EXPECT_EQ(stored(RegisterNewPrescription(nullptr, "30001"), "SFZT, SFYS"), "4|林");
}

TEST_P(Prescriptions, APictureIsShownStampedOnceItHasPassed) {
    installStandins();
    // A plain white picture, so any stamp shows as a difference from it.
    QImage white(200, 100, QImage::Format_RGB32);
    white.fill(Qt::white);
    const QString number = registered();
    run->execute("update CFD_ZB set PIC1 = ?", {jpegOf(white)});
    QList<bool> stamped;
    dialogHook = [&](QDialog& dialog) {
        if (dialog.objectName() != "TFormShowPic")
            return press(dialog, "btBrowse1");
        // Goes through all widgets and asks for the C++ type, which doesn't depend on PictureView
        // having a meta-object of its own.
        for (QWidget* part : dialog.findChildren<QWidget*>())
            if (const auto* view = dynamic_cast<PictureView*>(part))
                stamped << (view->picture().convertToFormat(white.format()) != white);
    };
    // Shown once while it waits for the pharmacist, without a stamp, and once after the approval,
    // with it.
    advance(number, StateChange::submissionFromList());
    ShowPrescription(nullptr, number);
    advance(number, StateChange::verdict({"林药师"}));
    ShowPrescription(nullptr, number);
    EXPECT_EQ(stamped, (QList{false, true}));
}

TEST_P(Prescriptions, OnlyAStoredOneIsTheDefault) {
    const auto defaultPatient = [] {
        const Dataset usual = defaultPrescription(*FormDM->MainConnection);
        return usual.isEmpty() ? QString() : usual.at(0).text("XM");
    };
    setDefaultPrescription(registered());
    // Renames the patient of the default, so that it can be told from the one registered for
    // customer 30001 later.
    run->execute("update CFD_ZB set XM = '李四'");
    dialogHook = [](QDialog& dialog) { press(dialog, "btDefault"); };
    // Without a customer the name is missing and saving is refused; the default must stay as it is
    // instead of pointing to something that wasn't stored.
    RegisterNewPrescription(nullptr, {});
    EXPECT_EQ(said.value(0), "请先填写[姓名]！");
    EXPECT_EQ(defaultPatient(), "李四");
    RegisterNewPrescription(nullptr, "30001");
    EXPECT_EQ(defaultPatient(), "张三");
}

TEST_P(Prescriptions, SettingsStayWhenTheirListIsRefused) {
    dialogHook = [](QDialog& dialog) {
        auto* interval = dialog.findChild<QLineEdit*>("Edit_JGSJ");
        interval->setFocus();
        // Setting the text doesn't finish the editing, so the value is still pending when the
        // command is given.
        interval->setText("30"); // the next command stores it
        press(dialog, "tbAdd");
        // The line just added is empty, so saving the list is refused. The interval was stored on
        // its own before that and stays.
        press(dialog, "tbSave");
    };
    EditPrescriptionOptions(nullptr);
    EXPECT_EQ(said, QStringList{"当前行[名称]还没有填呢！"});
    EXPECT_EQ(FormDM->DefaultIni.integer("CFD", "JGSJ", 0), 30);
    EXPECT_FALSE(reviewsRemotely() || signsByFinger());
}

} // namespace
