/*
 * Tests the context a user works in: document numbers, rights, login, renewal of settings and the
 * making of account sets. The cases run once per database engine, with the fixture supplying a
 * fresh database or, for account sets, a test folder. Further connections play the part of other
 * workstations, and changes made through them must show up in FormDM, the global context. Some
 * tests replace global hooks or the connection's clock and depend on the order of their steps.
 */
#include "core/data/hooks.h"
#include "core/rules/accountsets.h"
#include "core/rules/login.h"
#include "core/rules/numbering.h"
#include "core/rules/rights.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

#include <future>

namespace {

struct Numbering : RunOnBothDatabases {
    // Document and number are written in one transaction, so that neither is stored without the
    // other.
    void store(const QString& number) {
        FormDM->MainConnection->write([&](Transaction& transaction) {
            transaction.database().execute("insert into RKD_ZB (ID, RQ, ZDR, BMBM) values (?, ?, ?, '01')",
                                           {number, FormDM->BusinessDate, FormDM->UserName});
            SaveDocumentNumber(transaction, "RKD", number);
        });
    }
    // The expected number is the business date in six digits, 0000, the engine's number, a 0 and
    // the sequence padded to four digits. Sequence 7 thus ends in 0007.
    QString own(int sequence) const {
        return FormDM->BusinessDate.toString("yyMMdd") + "0000" + QString::number(int(GetParam())) + "0" +
               QString("%1").arg(sequence, 4, 10, QChar(u'0'));
    }
};
INSTANTIATE_ON_BOTH(Numbering);

TEST_P(Numbering, RisesOnlyWithStoredNumbers) {
    EXPECT_EQ(NextDocumentNumber("RKD"), own(1));
    EXPECT_EQ(NextDocumentNumber("RKD"), own(1)) << "nothing was stored in between";
    store(own(1));
    store(own(7));
    store(own(3)); // typed: turns nothing back
    // A number that isn't of the generated form is stored but doesn't count: the highest sequence
    // is still 7, so 8 follows.
    store("ABC123");
    EXPECT_EQ(NextDocumentNumber("RKD"), own(8));
    EXPECT_EQ(NextDocumentNumber("THD"), own(1));

    // This insert bypasses SaveDocumentNumber, yet 9 is expected next. The stored documents
    // themselves must therefore be looked at, not just the saved number.
    run->execute("insert into RKD_ZB (ID) values (?)", {own(8)}); // another workstation's, typed by hand
    EXPECT_EQ(NextDocumentNumber("RKD"), own(9));

    // No document is inserted here, so the saved number alone has to carry the sequence from 4 to
    // 5, and across two document codes.
    FormDM->MainConnection->write(
        [&](Transaction& transaction) { SaveDocumentNumber(transaction, "ASS", own(4)); });
    EXPECT_EQ(NextDocumentNumber("ZZD"), own(5)) << "assemblies and transfers share a sequence";
}

TEST_P(Numbering, TwoTillsUnderOneLoginGetNumbersOfTheirOwn) {
    // The number is claimed and its document inserted in one transaction, with a gap between them
    // in which the other till can try the same.
    const auto claim = [&](Database& till, const std::function<void()>& meanwhile) {
        QString number;
        till.write([&](Transaction& transaction) {
            number = ClaimDocumentNumber(transaction, "RKD", own(1));
            meanwhile();
            till.execute("insert into RKD_ZB (ID) values (?)", {number});
        });
        return number;
    };
    // Declared out here because the destructor of a future from std::async waits for its task.
    // Inside sellBeside it would wait for the second till while that one waits for the first
    // till's transaction, and neither would end.
    std::future<QString> second;
    const auto sellBeside = [&] {
        second = std::async(std::launch::async, [&] { return claim(*run->set.connect(), [] {}); });
        // The timeout is the proof that the second claim is held up as long as the first
        // transaction is open.
        EXPECT_EQ(second.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
    };
    // Both tills ask for sequence 1. The first keeps it, and the second gets 2 once the first has
    // committed.
    EXPECT_EQ(claim(*FormDM->MainConnection, sellBeside), own(1));
    EXPECT_EQ(second.get(), own(2));
}

TEST_P(Numbering, BrowsingStaysWithinTheUsersRights) {
    store(own(1));
    store(own(2));
    // This employee has the department of the documents, but they carry another maker's name and
    // he lacks SEE_ALL_DJ. When there is nothing to go to, browsing gives back the number it was
    // given.
    run->becomeEmployee("0007", "", "", "'01'");
    EXPECT_EQ(BrowseDocument("RKD", own(2), Browse::Prior), own(2))
        << "other people's documents are not shown";
    run->becomeEmployee("0008", "", "", "'02'", "'SEE_ALL_DJ'");
    EXPECT_EQ(BrowseDocument("RKD", own(2), Browse::Prior), own(2)) << "not his department";
    // Department and SEE_ALL_DJ are both needed; with them the same step back succeeds.
    run->becomeEmployee("0009", "", "", "'01','02'", "'SEE_ALL_DJ'");
    EXPECT_EQ(BrowseDocument("RKD", own(2), Browse::Prior), own(1));
    logInAsAdministrator();
    EXPECT_EQ(BrowseDocument("RKD", own(2), Browse::Next), own(3)) << "on to the next free one";
    EXPECT_EQ(BrowseDocument("RKD", own(1), Browse::Prior), own(1));
}

struct Rights : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(Rights);

TEST_P(Rights, AnEmployeeHasWhatHisTextsName) {
    EXPECT_EQ(menuRefusal("XS_XSD", "销售出库单"), "");
    run->becomeEmployee("0001");
    EXPECT_NE(menuRefusal("XS_XSD", "销售出库单"), "") << "no rights is no menu";
    EXPECT_TRUE(otherRefusal("SEE_CB").startsWith("对不起，您没有[查看成本(进价)权]！"));
    // Without departments the condition is one that can't be true, so a list comes out empty
    // instead of unfiltered.
    EXPECT_EQ(DeptRightCondition("BMBM", "and"), " and 1=2 ");
    EXPECT_FALSE(hasOtherRight("SEE_CB"));

    // The department text has SQL after its codes. The condition expected below is built from the
    // two codes alone, and nothing of the rest may appear in it.
    run->becomeEmployee("0002", "'QT_XSMX'", "'XSD1','XSD6'", "'01','0101'); drop table BM_YP; --'",
                        "'SEE_CB'");
    EXPECT_NE(menuRefusal("QT_XS", "前台销售"), "") << "'QT_XS' is only the beginning of another key";
    EXPECT_EQ(menuRefusal("QT_XSMX", "销售明细"), "");
    // The till's XSD_POS is covered by rights that name XSD. The two granted here are enough to
    // see and to audit, but not to undo an audit.
    EXPECT_EQ(documentRefusal("XSD_POS", "See"), "");
    EXPECT_EQ(documentRefusal("XSD", "OK"), "");
    EXPECT_TRUE(documentRefusal("XSD", "Not OK").contains("[反审权(取消审核权)]"));
    EXPECT_EQ(DeptRightCondition("BMBM", "where"), " where BMBM in ('01','0101')");
    EXPECT_TRUE(hasOtherRight("SEE_CB"));
}

TEST_P(Rights, LoginChecksThePasswordAndTheFlag) {
    ChangeEmployeePassword("0000", "s3cret");
    // The administrator can't be given an empty password, and the refused change leaves the
    // earlier one valid, as the login below shows.
    EXPECT_THROW(ChangeEmployeePassword("0000", ""), Failure);
    run->becomeEmployee("0001");
    ChangeEmployeePassword("0001", "mine");
    EXPECT_THROW(logIn("admin", "mine"), Failure);
    EXPECT_THROW(logIn("", ""), Failure);
    EXPECT_THROW(logIn("nobody", ""), Failure);
    // Three failed logins must not have changed who is logged in.
    EXPECT_EQ(FormDM->UserCode, "0001");
    // The login name is accepted in another case than the one used above.
    logIn("Admin", "s3cret");
    EXPECT_TRUE(FormDM->IsAdministrator());
    logIn("user0001", "mine");
    EXPECT_EQ(FormDM->UserName, "员工0001");
    // The password must not be readable in the staff table.
    EXPECT_FALSE(run->value("select MM from BM_YG where BM = '0001'").toString().contains("mine"));
    run->execute("update BM_YG set QY_FLAG = 'F' where BM = '0001'");
    EXPECT_THROW(logIn("user0001", "mine"), Failure);
    // With his row gone, the administrator must still get in with his password and under his usual
    // name.
    run->execute("delete from BM_YG where BM = '0000'"); // the staff came from elsewhere, without him
    logIn("admin", "s3cret");
    EXPECT_EQ(FormDM->UserName, "管理员");
}

struct Renewal : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(Renewal);

TEST_P(Renewal, TakesOverWhatAnotherWorkstationHasChanged) {
    run->becomeEmployee("0001", "", "", "", "'SEE_CB'");
    // The changes go through a second connection, so FormDM can't know of them before Renew()
    // reads them again.
    const auto other = run->set.connect();
    other->execute("update GG_XTBL set ALLOW_FKC = 'T', DEFAULT_KH = '40001'");
    other->execute("update GG_TB_XS set XSW = 3 where MC = '数量'");
    other->execute("update BM_YG set QX_QT = '' where BM = '0001'");
    FormDM->Renew();
    EXPECT_TRUE(FormDM->AllowNegativeStock);
    EXPECT_EQ(FormDM->DefaultCustomerCode, "40001");
    // The decimals are set for 数量 and asked for by a field name, so this also covers the way from
    // field to kind of number.
    EXPECT_EQ(FormDM->DecimalsOf("KCSL"), 3);
    EXPECT_FALSE(hasOtherRight("SEE_CB"));

    other->execute("update BM_YG set QY_FLAG = 'F' where BM = '0001'");
    EXPECT_EQ(refusalOf([] { FormDM->Renew(); }), "操作员[员工0001]已被停用，不能继续操作！");
    // For a user who is already working, a missing row counts the same as a disabled one.
    other->execute("delete from BM_YG where BM = '0001'");
    EXPECT_EQ(refusalOf([] { FormDM->Renew(); }), "操作员[员工0001]已被停用，不能继续操作！");
}

TEST_P(Renewal, WhoHasBeenDisabledStoresNothing) {
    run->becomeEmployee("0001");
    // The hook runs before a transaction is written. It is global, so the guard takes it out again
    // even when an assertion or exception ends the test early.
    beforeWriting = requireEnabledUser;
    const QScopeGuard without([] { beforeWriting = nullptr; });
    // An empty write shows that the hook lets an enabled user pass, so the refusals below come
    // from the changed flag.
    FormDM->MainConnection->write([](Transaction&) {});
    run->execute("update BM_YG set QY_FLAG = 'F' where BM = '0001'");
    const QString refusal = "操作员[员工0001]已被停用，不能继续操作！";
    const auto write = [] { FormDM->MainConnection->write([](Transaction&) {}); };
    EXPECT_EQ(refusalOf(write), refusal);
    // Unlike Renew(), writing tolerates a missing row, since the staff table may be in the middle
    // of being filled. An entry in GG_SCBM is what marks the row as deleted and brings the refusal
    // back.
    run->execute("delete from BM_YG where BM = '0001'");
    write(); // the staff is coming from elsewhere
    run->execute("insert into GG_SCBM (TableName, BM) values ('BM_YG', '0001')");
    EXPECT_EQ(refusalOf(write), refusal) << "somebody has deleted him";
}

TEST_P(Renewal, TheBusinessDateIsThatOfTheServersClock) {
    const QDateTime now = FormDM->MainConnection->now();
    // The connection's clock is moved two days ahead. FollowClock() takes the business date from
    // it, while Renew() asks the server again and so undoes the shift.
    FormDM->MainConnection->noteTime(now.addDays(2)); // as if this workstation's clock were behind
    FormDM->FollowClock();
    EXPECT_EQ(FormDM->BusinessDate, now.date().addDays(2));
    FormDM->Renew();
    EXPECT_EQ(FormDM->BusinessDate, FormDM->MainConnection->now().date());
    // Holds where the server's clock agrees with this machine's; two seconds are left for the
    // round trip.
    EXPECT_LT(std::abs(FormDM->MainConnection->clock().msecsTo(QDateTime::currentDateTime())), 2000);
}

TEST_P(Renewal, AClockThatContradictsTheLogIsDoubted) {
    // The entry gives the log a time to compare with, and right after it the clock raises no
    // doubt.
    WriteLog("进入[前台]");
    EXPECT_EQ(clockDoubt(), "");
    const QDateTime now = FormDM->MainConnection->now();
    // One year back puts the clock before the entry just logged, and two years ahead puts it far
    // after; either must be doubted.
    for (const int years : {-1, 2}) {
        FormDM->MainConnection->stopClock(now.addYears(years));
        FormDM->FollowClock();
        EXPECT_NE(clockDoubt(), "");
    }
}

struct AccountSets : OnBothDatabases {};
INSTANTIATE_ON_BOTH(AccountSets);

TEST_P(AccountSets, CanBeMadeWithDataAndOpened) {
    QTemporaryDir folder;
    // The list of account sets lives in this folder, so the test starts with none and leaves the
    // user's own untouched.
    TFormDM context(folder.path());
    EXPECT_TRUE(accountSets().isEmpty());
    // The function at the end fills the new set with data. It stores the current user's name, and
    // finding 管理员 there later shows that it ran as the administrator of the new set.
    NewAccountSet wanted{"仁和药房", 1, GetParam(), {}, "pw", [] {
                             FormDM->MainConnection->execute("insert into BM_YP (BM, MC) values ('A1', ?)",
                                                             {FormDM->UserName});
                         }};
    // The server's address is borrowed from a test account set, but the database gets a name of
    // its own, because createAccountSet() has to make it.
    std::optional<TestAccountSet> server;
    if (GetParam() == Database::Engine::Postgres) {
        server.emplace(GetParam());
        wanted.server = server->server();
        wanted.server.database += "_demo";
    }
    createAccountSet(wanted);
    ASSERT_EQ(accountSets().size(), 1);
    openAccountSet(accountSets().first());
    EXPECT_THROW(logIn("admin", ""), Failure);
    logIn("admin", "pw");
    EXPECT_EQ(FormDM->CompanyName, "仁和药房");
    EXPECT_EQ(FormDM->MainConnection->value("select MC from BM_YP where BM = 'A1'").toString(), "管理员");

    if (GetParam() == Database::Engine::Postgres) { // a further workstation joins
        QTemporaryDir second;
        TFormDM other(second.path());
        // The database exists by now, so createAccountSet() joins it. That needs the
        // administrator's password, and the name comes from the set.
        wanted.administratorPassword = "wrong";
        EXPECT_THROW(createAccountSet(wanted), Failure);
        wanted.administratorPassword = "pw";
        EXPECT_EQ(createAccountSet(wanted).name, "仁和药房");
        // The other context is about to be destroyed, so the global pointer goes back first.
        // PostgreSQL refuses to drop a database in use, hence the closed connection, a separate
        // one to the server, and force for sessions still left.
        FormDM = &context;
        FormDM->MainConnection.reset();
        Database::openServer(server->server())
            ->execute("drop database " + wanted.server.database + " with (force)");
    }
}

TEST_P(AccountSets, ACopyIsToldFromThePharmacyItself) {
    QTemporaryDir folder;
    TFormDM context(folder.path());
    const bool onServer = GetParam() == Database::Engine::Postgres;
    const QString names[] = {"core_own", "core_copy", "core_other"};
    // Two sets share a name and the third has its own, so the list has something to tell apart.
    for (int i = 0; i < 3; ++i)
        createAccountSet({i == 2 ? "东湖店" : "仁和药房", 0, GetParam(),
                          onServer ? testServer(names[i]) : ServerAddress(), "pw"});
    const QList<AccountSet> sets = accountSets();
    // A shared name gets the database or file added, which makes the titles differ; a name that
    // occurs once stays plain.
    EXPECT_EQ(sets[0].title, "仁和药房 (" + (onServer ? sets[0].server.database : sets[0].file) + ")");
    EXPECT_NE(sets[0].title, sets[1].title);
    EXPECT_EQ(sets[2].title, "东湖店");
    openAccountSet(sets[1]);
    EXPECT_EQ(FormDM->AccountSetName, sets[1].title);
}

TEST_P(AccountSets, AStoreIsOneOnEveryWorkstation) {
    QTemporaryDir folder;
    TFormDM context(folder.path());
    const bool onServer = GetParam() == Database::Engine::Postgres;
    NewAccountSet wanted{"二分店", 1, GetParam(), onServer ? testServer("core_store") : ServerAddress(),
                         "pw"};
    createAccountSet(wanted);
    // Removing zt.db makes this a workstation that has never seen the set. On a server it joins
    // with the wrong type 0, and with files the set is found again in the folder. The type
    // expected is 1 either way, so it must come from the set and not from the request.
    const auto listAnew = [&] {
        QFile::remove(folder.filePath("zt.db"));
        wanted.type = 0;
        return onServer ? createAccountSet(wanted) : accountSets().constFirst();
    };
    AccountSet set = listAnew();
    EXPECT_EQ(set.type, 1);
    set.type = 0; // a workstation that joined when only the lists knew it
    openAccountSet(set);
    ASSERT_EQ(FormDM->AccountSetType, 1);

    // An account set of that time learns it from the first who opens it, and what each workstation decided
    // about money and records.
    FormDM->MainConnection->execute("alter table GG_XTBL drop column ZTType");
    // Without these columns the set looks like one from the time when such options were kept in
    // each workstation's ini file.
    for (const char* option : {"JD", "TC", "GenerateDHD", "GenerateCFD_QT"})
        FormDM->MainConnection->execute(QString("alter table GG_XTBL drop column %1").arg(option));
    // Plays a workstation with its own ini values opening the set. The result strings together the
    // amount decimals and two options, so 1T means one decimal, GenerateDHD on and GenerateCFD_QT
    // empty.
    const auto open = [&](const char* decimals, const char* makesOrder) {
        FormDM->DefaultIni.set("Public", "JD", decimals);
        FormDM->DefaultIni.set("GSP", "GenerateDHD", makesOrder);
        openAccountSet(set);
        logInAsAdministrator();
        return QString::number(FormDM->AmountDecimals) + FormDM->Options().text("GenerateDHD") +
               FormDM->Options().text("GenerateCFD_QT");
    };
    // Cleared together with the dropped columns, so that the next opening has to renew the set's
    // tables.
    FormDM->MainConnection->execute("update GG_XTBL set SchemaMark = ''");
    FormDM->MainConnection->execute("insert into CFD_ZB (ID) values ('7')");
    FormDM->DefaultIni.set("CFD", "DefaultID", "7");
    EXPECT_EQ(listAnew().name, "二分店");
    set.type = 1;
    // The empty JD leaves the two decimals, and the 1 for GenerateDHD becomes T in the shared
    // options.
    EXPECT_EQ(open("", "1"), "2T");
    EXPECT_EQ(FormDM->Options().text("DEFAULT_CFD"), "7");
    // The ini still says 7, so the last check shows that a default emptied later isn't filled from
    // it again.
    FormDM->MainConnection->execute("update GG_XTBL set DEFAULT_CFD = ''"); // by hand, for good
    EXPECT_EQ(listAnew().type, 1);
    // JD had been left open by the first workstation, so the 1 is taken now. GenerateDHD was
    // already decided, and the 0 no longer changes it.
    EXPECT_EQ(open("1", "0"), "1T") << "what nobody has decided yet";
    // The decimals are decided by now as well, so this workstation's 0 changes nothing.
    EXPECT_EQ(open("0", "0"), "1T");
    EXPECT_EQ(FormDM->Options().text("DEFAULT_CFD"), "");
}

} // namespace
