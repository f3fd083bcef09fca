/*
 * Tests what all documents have in common: numbering of lines, rights, saving, auditing, printing
 * and the windows around them. Document holds the header and lines and checks them against the
 * database when it is saved, posted, opened or removed. DocumentForm puts a window over it, which
 * some tests drive by keys. Many tests change the database behind an open document, through SQL or
 * a second Document, as a colleague would. What is expected then is either a refusal in plain
 * words or the newer values. Each test runs on both databases.
 */
#include "core/rules/login.h"
#include "core/rules/numbering.h"
#include "core/ui/dialogs.h"
#include "documents/documentform.h"
#include "masterdata/records/masterrecords.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/refusal.h"

#include <QLineEdit>
#include <QPushButton>

namespace {

struct DocumentCore : DocumentWindowTest {
    // Lines of any text, which stay open with the remark once it is audited.
    static Document::Kind order() {
        return {
            .code = "DHD", .lines = Document::Lines{.key = "YPBM"}, .openWhenAudited = {{"BZ"}, {"KCSL"}}};
    }
    static DocumentLayout layout() {
        return {.header = {{{.field = "BZ"}, {.field = "HTH"}}},
                .columns = {{.field = "YPBM", .editable = true}}};
    }
};
INSTANTIATE_ON_BOTH(DocumentCore);

TEST_P(DocumentCore, LinesAreNumberedWithinTheirGroup) {
    // Lines are counted by XH, beginning anew for each value of POS.
    Document writeOff(
        {.code = "HXD", .lines = Document::Lines{.key = "DJID", .order = "POS, XH", .group = "POS"}});
    writeOff.startNew();
    // The line without a DJID is dropped on saving and leaves no gap: in group 1, a becomes 1 and
    // b becomes 2, while c begins group 2 with 1.
    for (const auto& [list, number] : {std::pair(1, "a"), {1, ""}, {1, "b"}, {2, "c"}}) {
        const Row line = writeOff.appendLine();
        line.set("POS", list);
        line.set("DJID", number);
    }
    ASSERT_EQ(audit(writeOff), "");
    EXPECT_EQ(run->value("select XH from HXD_MX where DJID = 'b'").toInt(), 2);
    EXPECT_EQ(run->value("select XH from HXD_MX where DJID = 'c'").toInt(), 1);
    // The audit has to be taken back before the document can be removed.
    ASSERT_EQ(unaudit(writeOff), "");
    writeOff.remove();
    EXPECT_EQ(run->value("select count(*) from HXD_MX").toInt(), 0);

    writeOff.startNew();
    // Removing the middle line, the first of group 2, leaves the last one to move up from 2 to 1.
    for (const int list : {1, 2, 2})
        writeOff.appendLine().set("POS", list);
    writeOff.removeLine(writeOff.lines.at(1));
    EXPECT_EQ(writeOff.lines.at(1).integer("XH"), 1) << "also before it is saved";
}

TEST_P(DocumentCore, BeginsAndIsPostedWithWhatHoldsNow) {
    // A second connection changes the rights, as an administrator at another computer would. The
    // session here isn't told.
    const auto other = run->set.connect();
    // The digit after the kind names the right: 1 to look, 2 to enter, 6 to audit and 7 to take
    // the audit back.
    run->becomeEmployee("0001", "", "'DHD1''DHD2''DHD6''DHD7'", "'01'");
    // The connection's clock is a day ahead of the computer's, so date and number show which of
    // the two was used.
    const QDateTime tomorrow = QDateTime::currentDateTime().addDays(1);
    FormDM->MainConnection->stopClock(tomorrow);
    Document document(order());
    document.startNew();
    EXPECT_EQ(document.head().date("RQ"), tomorrow.date());
    EXPECT_TRUE(document.number().startsWith(tomorrow.toString("yyMMdd")));
    document.enter(document.lines.current(), "YPBM", "A1", asker);

    const auto grant = [&](const QString& rights) {
        other->execute("update BM_YG set QX_DJ = ? where BM = '0001'", {rights});
    };
    grant("'DHD1''DHD7'");
    EXPECT_TRUE(refusalOf([&] { document.save(SaveMode::Button); }).contains("[新增权]"));
    // Both refusals come from the rights as they are stored now, although this session began with
    // all of them.
    EXPECT_TRUE(audit(document).contains("[审核权]"));
    EXPECT_TRUE(refusalOf([&] { Document(order()).startNew(); }).contains("[新增权]"));
    // The right to audit is enough to post the document, even though saving it was refused just
    // before.
    grant("'DHD6'");
    EXPECT_EQ(audit(document), "");
    EXPECT_TRUE(unaudit(document).contains("[反审权"));
    // Somebody whose account has been disabled is stopped at the next action, without logging in
    // again.
    other->execute("update BM_YG set QY_FLAG = 'F' where BM = '0001'");
    EXPECT_TRUE(unaudit(document).contains("已被停用"));
}

TEST_P(DocumentCore, OfAnAuditedDocumentOnlyTheOpenFieldsAreSaved) {
    Document document(order());
    document.startNew();
    // The spaces around the code are removed, as the query for A1 below shows.
    document.enter(document.lines.current(), "YPBM", " A1 ", asker);
    ASSERT_EQ(audit(document), "");
    // Stands for what others write into an audited document later. Saving must not overwrite it
    // with the older values in this window.
    run->execute("update DHD_ZB set PZH = 'V1'");
    run->execute("update DHD_MX set YDSL = 4");

    document.enter("BZ", "急", asker);
    document.enter(document.lines.at(0), "KCSL", "7", asker);
    // Set directly, without the checks of enter, to show that saving itself leaves out fields that
    // are not open.
    document.head().set("HTH", "not open");
    EXPECT_TRUE(document.hasUnsavedChanges());
    document.save(SaveMode::Button);
    EXPECT_FALSE(document.hasUnsavedChanges());
    EXPECT_EQ(run->value("select BZ || PZH || HTH from DHD_ZB").toString(), "急V1");
    // The 7 entered here and the 4 written meanwhile: both survive in the same line.
    EXPECT_EQ(run->value("select KCSL + YDSL from DHD_MX where YPBM = 'A1'").toInt(), 11);

    // The document is no longer audited, so this window knows an outdated state and must not save
    // its remark.
    run->execute("update DHD_ZB set SH = 'F'");
    document.enter("BZ", "缓", asker);
    EXPECT_EQ(refusalOf([&] { document.save(SaveMode::Button); }),
              "该单已被其他用户审核、取消审核或删除，请重新打开！");
}

TEST_P(DocumentCore, WhatIsEnteredInTheMorningIsOfThatDay) {
    const auto setClock = [](const QDate& day) { FormDM->MainConnection->stopClock({day, QTime(12, 0)}); };
    const QDate eve(2026, 12, 31), newYear(2027, 1, 1);
    setClock(eve);
    FormDM->FollowClock();
    // Only the untouched form may move to the new day. In the second something has been entered,
    // and in the third the date itself.
    DocumentForm blank(std::make_unique<Document>(order()), layout(), nullptr),
        begun(std::make_unique<Document>(order()), layout(), nullptr),
        otherDay(std::make_unique<Document>(order()), layout(), nullptr);
    for (DocumentForm* form : {&blank, &begun, &otherDay})
        form->startNew();
    begun.document().enter("BZ", "急", asker);
    otherDay.document().enter("RQ", "2026-11-30", asker);
    setClock(newYear);
    EXPECT_TRUE(QTest::qWaitFor([&] { return blank.document().head().date("RQ") == newYear; }));
    // The new date is not an entry of the user, so closing the window must not raise a question.
    EXPECT_FALSE(blank.document().hasUnsavedChanges());
    // Gives the other two forms time to change, which they must not do.
    QTest::qWait(1100);
    EXPECT_EQ(begun.document().head().date("RQ"), eve);
    EXPECT_EQ(otherDay.document().head().date("RQ"), QDate(2026, 11, 30));
}

// A click on a title sorts the lines that are shown.
TEST_P(DocumentCore, SortedLinesAreNoChangeBySomebodyElse) {
    Document document(order());
    document.startNew();
    document.enter(document.lines.current(), "YPBM", "A1", asker);
    document.enter(document.appendLine(), "YPBM", "A2", asker);
    // Sorts before each action, because saving and posting may put the lines back into their
    // stored order.
    const auto sortedByAClick = [&]() -> Document& {
        document.lines.sort("YPBM", true);
        return document;
    };
    ASSERT_EQ(audit(document), "");
    sortedByAClick().enter("BZ", "急", asker);
    document.save(SaveMode::Button);
    EXPECT_EQ(run->value("select BZ from DHD_ZB").toString(), "急");
    sortedByAClick().save(SaveMode::BeforeOutput);
    EXPECT_EQ(unaudit(sortedByAClick()), "");
    // Lines keep the numbers they were entered with, however they are shown.
    EXPECT_EQ(run->value("select YPBM from DHD_MX where XH = 1").toString(), "A1");
    sortedByAClick().remove();
    EXPECT_EQ(run->value("select count(*) from DHD_MX").toInt(), 0);
}

// Its window may have been open for hours.
TEST_P(DocumentCore, ThePaperSaysWhatIsStillOpenNow) {
    Document document(order());
    document.startNew();
    document.enter(document.lines.current(), "YPBM", "A1", asker);
    ASSERT_EQ(audit(document), "");
    // Only the open amount has changed, as after a payment. The document is read again and printed
    // with the new value.
    run->execute("update DHD_ZB set WJS = 5");
    document.save(SaveMode::BeforeOutput);
    EXPECT_EQ(document.head().number("WJS"), 5);

    // The same for lines: what may still change after the audit is brought up to date without a
    // word.
    run->execute("update DHD_MX set YDSL = 2, BZ = '破损'");
    document.save(SaveMode::BeforeOutput);
    EXPECT_EQ(document.lines.at(0).text("BZ") + document.lines.at(0).text("YDSL"), "破损2");

    // When the total has changed too, it is another document than the one on the screen, so it is
    // not printed.
    run->execute("update DHD_ZB set ZJE = 7, WJS = 7"); // taken back, corrected and audited again
    EXPECT_EQ(refusalOf([&] { document.save(SaveMode::BeforeOutput); }),
              "该单已被其他用户修改，请重新打开！");

    run->execute("update DHD_ZB set SH = 'F'");
    EXPECT_EQ(refusalOf([&] { document.save(SaveMode::BeforeOutput); }),
              "该单已被其他用户取消审核或删除，请重新打开！");
}

// The window that has nothing unsaved takes over the audit and can print. The one with an unsaved
// remark is refused, since that remark can neither be kept nor silently dropped.
TEST_P(DocumentCore, WhatAColleagueHasAuditedCanBePrintedFromTheWindowThatSavedIt) {
    Document mine(order()), changed(order()), theirs(order());
    mine.startNew();
    mine.enter(mine.lines.current(), "YPBM", "A1", asker);
    mine.save(SaveMode::Button);
    for (Document* document : {&changed, &theirs})
        document->open(mine.number());
    changed.enter("BZ", "急", asker);
    ASSERT_EQ(audit(theirs), "");
    mine.save(SaveMode::BeforeOutput);
    EXPECT_TRUE(mine.isAudited());
    EXPECT_EQ(refusalOf([&] { changed.save(SaveMode::BeforeOutput); }),
              "该单已被其他用户审核或删除，请重新打开！");
}

TEST_P(DocumentCore, WhoDeletesADraftHasSeenWhatOthersEnteredInIt) {
    Document mine(order()), theirs(order());
    mine.startNew();
    mine.enter(mine.lines.current(), "YPBM", "A1", asker);
    mine.save(SaveMode::Button);
    const QString number = mine.number();
    // One entry adds a line and the other touches the header alone. Either must be enough to stop
    // the deletion.
    const std::function<void()> entries[] = {
        [&] { theirs.enter(theirs.appendLine(), "YPBM", "A2", asker); },
        [&] { theirs.enter("BZ", "急", asker); },
    };
    for (const auto& enterMore : entries) {
        // Both windows start from the same state, and then only one of them gets ahead.
        mine.open(number);
        theirs.open(number);
        enterMore();
        theirs.save(SaveMode::Button);
        EXPECT_TRUE(refusalOf([&] { mine.remove(); }).contains("已被其他用户"));
    }
    // The line A1 and the added A2 are still there, so a refused deletion took nothing with it.
    EXPECT_EQ(run->value("select count(*) from DHD_MX").toInt(), 2);
    // Once the draft has been opened again, its present content has been seen and it may go.
    mine.open(number);
    mine.remove();
    EXPECT_EQ(run->value("select count(*) from DHD_MX").toInt(), 0);
}

TEST_P(DocumentCore, WhoeverOpensItNeedsTheRights) {
    // The order belongs to department 01. The transfer goes from 01 to 02, so it concerns both.
    Document order(this->order()), transfer({.code = "DBD"});
    order.startNew();
    order.head().set("BMBM", "01");
    order.enter(order.lines.current(), "YPBM", "A1", asker);
    transfer.startNew();
    transfer.head().set("DCBMBM", "01");
    transfer.head().set("DRBMBM", "02");
    order.store();
    transfer.store();

    // The receiving department 02 may open the transfer but not the order, and 03 neither of them.
    // Without SEE_ALL_DJ the documents of others stay closed even in the right department. SEE_CB
    // is needed to enter a price.
    const struct {
        const char *documents, *department, *others;
        const char *orderRefusal, *transferRefusal, *saveRefusal, *priceRefusal;
    } cases[] = {
        {"'DHD1''DBD1'", "'01'", "'SEE_ALL_DJ'", "", "", "新增权", "查看成本"},
        {"'DHD1''DHD2''DBD1'", "'01'", "'SEE_ALL_DJ''SEE_CB'", "", "", "", ""},
        {"'DHD1''DHD2''DBD1'", "'02'", "'SEE_ALL_DJ'", "所属部门", "", "", ""},
        {"'DHD1''DHD2''DBD1'", "'03'", "'SEE_ALL_DJ'", "所属部门", "所属部门", "", ""},
        {"'DHD1''DHD2''DBD1'", "'01'", "", "所有操作员单据", "所有操作员单据", "", ""},
    };
    // "" where nothing may be refused, else a part of the refusal.
    const auto expect = [](const char* part, const std::function<void()>& action) {
        const QString said = refusalOf(action);
        EXPECT_TRUE(*part ? said.contains(part) : said.isEmpty()) << part << " / " << qPrintable(said);
    };
    // A new employee for each case, 11 to 15, so that no right is left over from the case before.
    int code = 10;
    for (const auto& is : cases) {
        run->becomeEmployee(QString::number(++code), {}, is.documents, is.department, is.others);
        const QString number = order.number(), otherNumber = transfer.number();
        Document seen(this->order()), moved({.code = "DBD"});
        expect(is.transferRefusal, [&] { moved.open(otherNumber); });
        expect(is.orderRefusal, [&] { seen.open(number); });
        // What was refused can't be edited, so the remaining columns don't apply.
        if (!seen.isOpen())
            continue;
        expect(is.priceRefusal, [&] { seen.enter(seen.lines.at(0), "DJ", "1", asker); });
        // Entering a quantity is allowed to anyone who could open the order. The missing right
        // shows only on saving.
        seen.enter(seen.lines.at(0), "SL", "999", asker);
        expect(is.saveRefusal, [&] { seen.save(SaveMode::Button); });
    }
    EXPECT_EQ(run->value("select SL from DHD_MX").toInt(), 999) << "by the one who may";

    run->becomeEmployee("20", {}, "'CZD1''CZD2''CZD6'", "'01'");
    // For this kind the rights of the document alone are not enough to begin one.
    Document topUp({.code = "CZD"});
    EXPECT_TRUE(refusalOf([&] { topUp.startNew(); }).contains("会员充值"));
}

TEST_P(DocumentCore, WhoGetsAnotherNameKeepsHisDocuments) {
    // Without SEE_ALL_DJ only his own documents are open to him, so opening this one depends on
    // his being known as its author.
    run->becomeEmployee("31", {}, "'DHD1''DHD2'", "'01'");
    Document order(this->order());
    order.startNew();
    order.head().set("BMBM", "01");
    order.enter(order.lines.current(), "YPBM", "A1", asker);
    order.store();
    const QString number = order.number();
    StaffRecord employee;
    logInAsAdministrator();
    employee.open("31");
    employee.head().set("MC", "新名字");
    // Renamed through the staff record and not by SQL, because saving that record belongs to what
    // is tested.
    FormDM->MainConnection->write([&](Transaction& transaction) { employee.save(transaction); });

    becomeUser("31");
    EXPECT_EQ(refusalOf([&] { order.open(number); }), "");
    // Browsing has to find the document as well as opening it by number.
    EXPECT_EQ(BrowseDocument("DHD", "", Browse::Prior), number);
    run->becomeEmployee("32", {}, "'DHD1''DHD2'", "'01'");
    // Shows the opposite: somebody else with the same rights is still refused.
    EXPECT_NE(refusalOf([&] { order.open(number); }), "");
}

TEST_P(DocumentCore, WhoMayLookNoMoreOpensNoOther) {
    run->becomeEmployee("0001", "", "'DHD1''DHD2'", "'01'");
    Document order(this->order());
    order.startNew();
    order.head().set("BMBM", "01");
    order.enter(order.lines.current(), "YPBM", "A1", asker);
    order.store();
    const QString number = order.number();
    // He can open it at first, so the refusal below comes from the withdrawn right alone.
    EXPECT_EQ(refusalOf([&] { order.open(number); }), "");
    run->execute("update BM_YG set QX_DJ = '' where BM = '0001'");
    EXPECT_TRUE(refusalOf([&] { order.open(number); }).contains("[查看权]"));
}

TEST_P(DocumentCore, WhoMayEnterNoMoreIsToldThatNothingIsStored) {
    run->becomeEmployee("0001", "", "'DHD1''DHD2'", "'01'");
    show(new DocumentForm(std::make_unique<Document>(order()), layout(), nullptr));
    press(Qt::Key_A, Qt::AltModifier);
    enter("A1");
    run->execute("update BM_YG set QX_DJ = '''DHD1''' where BM = '0001'");
    // Now the session knows the reduced rights too, and the window must not lose what was typed
    // because of that.
    FormDM->Renew(); // as any window does that he opens
    press(Qt::Key_S, Qt::AltModifier);
    EXPECT_TRUE(lastSaid().contains("[新增权]"));
    run->execute("update BM_YG set QX_DJ = '''DHD1''DHD2''' where BM = '0001'");
    press(Qt::Key_Space); // goes on where he was
    press(Qt::Key_Down);
    enter("A2");
    press(Qt::Key_S, Qt::AltModifier);
    // A1 was kept through the refusal and is stored together with A2.
    EXPECT_EQ(run->value("select count(*) from DHD_MX").toInt(), 2);
}

TEST_P(DocumentCore, WhoLosesADepartmentChangesNoneOfItsDocuments) {
    run->becomeEmployee("0001", "", "'DHD1''DHD2''DHD3''DHD6''DHD7'", "'01''02'");
    Document order(this->order());
    order.startNew();
    // Takes whichever of the two departments isn't the one he is working in.
    order.head().set("BMBM", FormDM->UserDeptCode == "02" ? "01" : "02");
    order.enter(order.lines.current(), "YPBM", "A1", asker);
    order.store();
    run->execute("update BM_YG set QX_BM = '' where BM = '0001'");
    // Saving, auditing and deleting all have to look up the departments again. For deleting only
    // the check of the right is called.
    for (const std::function<void()>& change : std::initializer_list<std::function<void()>>{
             [&] { order.save(SaveMode::Button); }, [&] { order.post(Posting::Audit, asker); },
             [&] { order.requireRight("Delete"); }})
        EXPECT_TRUE(refusalOf(change).contains("所属部门"));
}

TEST_P(DocumentCore, EntriesAreDroppedOnlyAfterAQuestion) {
    auto* form = new DocumentForm(std::make_unique<Document>(order()), layout(), nullptr);
    show(form);
    // Begins a new document twice. The first is still empty, so it may be dropped without asking.
    for (int i = 0; i < 2; ++i)
        press(Qt::Key_A, Qt::AltModifier);
    EXPECT_EQ(lastSaid(), "") << "nothing was entered";
    enter("A1");
    press(Qt::Key_S, Qt::AltModifier);
    // Nothing is lost here either, since A1 has just been saved.
    press(Qt::Key_A, Qt::AltModifier);
    enter("A2");

    auto* number = form->findChild<QLineEdit*>("Edit_ID");
    const QString shown = number->text();
    // Three ways to leave: a new document, the previous one, and typing over the number. After
    // each of them the number and the line A2 must still be there.
    for (const std::function<void()>& leave : std::initializer_list<std::function<void()>>{
             [] { press(Qt::Key_A, Qt::AltModifier); }, [] { press(Qt::Key_Up, Qt::ControlModifier); },
             [&] { QTest::keyClick(number, Qt::Key_Backspace); }}) {
        leave();
        EXPECT_EQ(lastSaid(), "数据还没有保存，您确信要放弃吗？");
        EXPECT_EQ(number->text(), shown);
        ASSERT_TRUE(form->document().lines.find({{"YPBM", "A2"}}));
    }
}

TEST_P(DocumentCore, ADrugsCodeIsNoNumberWithoutAQuestion) {
    auto* form = new DocumentForm(std::make_unique<Document>(order()), layout(), nullptr);
    show(form);
    auto* number = form->findChild<QLineEdit*>("Edit_ID");
    number->setFocus();
    // As when a drug's code is scanned while the cursor is in the field for the document number.
    QTest::keyClicks(number, "01020001");
    QTest::keyClick(number, Qt::Key_Return);
    EXPECT_EQ(lastSaid(), "没有单号为[01020001]的单据，以此单号新增单据吗？");
    // The number alone must not have created a document.
    EXPECT_FALSE(form->document().isOpen());
    press(Qt::Key_Up, Qt::ControlModifier);
    EXPECT_FALSE(lastSaid().isEmpty()) << "there is none yet";
}

TEST_P(DocumentCore, AHeaderAloneIsEnteredAndAuditedInADialog) {
    show(new DocumentForm(std::make_unique<Document>(order()), layout(), nullptr));
    // This kind has no lines, so its window begins in the amount.
    DocumentForm form(std::make_unique<Document>(Document::Kind{.code = "ZZD"}),
                      {.header = {{{.field = "JE"}}}, .firstCell = "JE"}, nullptr);
    // Runs while the dialog is open, since showInDialog returns only after it has closed.
    dialogHook = [&](QDialog& dialog) {
        QApplication::setActiveWindow(&dialog);
        enter("12");
        // With an unsaved amount the dialog has to stay open. After the audit there is nothing
        // left to lose, and the same call closes it.
        dialog.reject();
        EXPECT_TRUE(dialog.isVisible()) << "he didn't want to lose the amount";
        form.pressAudit();
        dialog.reject();
        EXPECT_FALSE(dialog.isVisible());
    };
    showInDialog(nullptr, form);
    // The hook refers to variables of this test and must not outlive them.
    dialogHook = nullptr;
    EXPECT_EQ(run->value("select JE from ZZD_ZB where SH = 'T'").toInt(), 12);
}

} // namespace
