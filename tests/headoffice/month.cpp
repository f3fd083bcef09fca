/*
 * Plays a simulated month in the store and checks that head offices reach the same figures.
 * figuresOf turns a database's state into text, so one comparison covers stock, balances and open
 * documents. The first test sends one month daily or at once, by file or by upload, then sends it
 * again to one office and unaudits everything in another. The second sends carelessly on some days
 * and completely on others, with followAdvice and takeOut clearing from the head office what the
 * answer names until nothing is left to report.
 */
#include "tests/support/pharmacy/month.h"
#include "documents/received.h"
#include "exchange/headoffice/comparison.h"
#include "exchange/headoffice/side.h"
#include "tests/headoffice/chain.h"
#include "tests/support/pharmacy/agreement.h"

namespace {

// Stock rows, balances, member totals, and what is open of audited documents.
std::string figuresOf(Database& database) {
    QStringList queries = {
        "select BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, JCSL, JRSL, YDSL from KC_KCDTB "
        "where KCSL <> 0 or KYSL <> 0 or KCJE <> 0 or JCSL <> 0 or JRSL <> 0 or YDSL <> 0 order by 1, 2, 3, "
        "4",
        "select BM, YINSYE, YINFYE, YUSYE, YUFYE, WLYE, LJXF, LJJF, DXJF, SYJF, CARD_CZ, CARD_XF, CARD_YE "
        "from BM_WLDW order by BM",
        "select ID, XH, EJS, WJS from QCWLD_MX order by 1, 2",
        "select ID, YS from DBD_ZB where SH = 'T' order by 1",
        "select ID from CFD_ZB where YY = 'T' order by 1"};
    // The kind is selected as a column of its own, so a line tells which table it came from even
    // where numbers and amounts are alike.
    for (const QString kind : {"DHD", "XDD", "RKD", "THD", "XSD", "XTD", "SKD", "FKD", "SRD", "ZCD"})
        queries << QString("select '%1' as MC, ID, EJS, WJS from %1_ZB where SH = 'T' order by ID").arg(kind);
    // Which of two lines of one drug was delivered depends on what came first.
    for (const auto& [kind, sums] : {std::pair("DHD", "YPBM, sum(YDSL) as YDSL, sum(WDSL) as WDSL"),
                                     {"XDD", "YPBM, sum(YFSL) as YFSL, sum(WFSL) as WFSL"},
                                     {"FSD", "KMBM, sum(ETX) as ETX, sum(WTX) as WTX"}})
        queries << QString("select '%1' as MC, ID, %2 from %1_MX where ID in (select ID from %1_ZB where "
                           "SH = 'T') group by ID, %3 order by ID, %3")
                       .arg(kind, sums, QString(sums).section(',', 0, 0));
    QStringList figures;
    for (const QString& sql : queries)
        figures << linesOf(database, sql);
    return figures.join('\n').toStdString();
}

// Again and again, for a document waits for those that settle it.
QStringList unauditAllReceived(HeadOffice& office) {
    // A pass that refuses nothing ends the loop at once, since before starts empty. Otherwise it
    // goes on while the refusals change: if the first pass refuses A and B, the second only B and
    // the third B again, the third returns B as what can't be undone.
    for (QStringList refusals, before;; before = std::exchange(refusals, {})) {
        Dataset received = office.database->select("select * from JK_JSDJ order by DJID desc", {}, "JK_JSDJ");
        for (const Row& mark : allRows(received))
            if (const QString table = mark.text("TableName"); receivedKind(table))
                if (const QString refusal = office.unaudit(table, mark.text("DJID")); !refusal.isEmpty())
                    refusals << table + " " + mark.text("DJID") + " " + refusal;
        office.database->execute("delete from RKD_ZB where SH <> 'T'"); // or its order stays audited
        office.database->execute("delete from GG_DJLY where DJLX in ('SHD', 'YSD')"); // were only copied
        if (refusals == before)
            return refusals;
    }
}

using StoresMonth = RunOnBothDatabases;

TEST_P(StoresMonth, ArrivesWithTheSameFiguresHoweverItIsSent) {
    using enum Database::Engine;
    const auto server = qEnvironmentVariableIsSet("PGHOST") ? Postgres : Sqlite;
    SimulatedMonth::prepare();
    Database& store = *FormDM->MainConnection;
    // Taken before the month begins, while the head offices are still to be copied from this
    // state. The last check of the test returns to it.
    const std::string atFirst = figuresOf(store);
    HeadOffice dailyFile(Sqlite), dailyUpload(server), oneFile(server), oneUpload(Sqlite);
    const QList<ExchangeTable> tables = allOf(TableGroup::Documents);

    SimulatedMonth month(GetParam() == Sqlite ? 3 : 4);
    while (!month.isOver()) {
        const QDate day = month.workDay();
        // ASSERT stops at the first day that isn't received completely, as later days build on it.
        ASSERT_EQ(dailyFile.receiveByFile({tables, Period{day, day}}), "");
        ASSERT_EQ(dailyUpload.upload({tables, Period{day, day}}), "");
    }
    SimulatedMonth::close();
    const Period all{SimulatedMonth::first(), SimulatedMonth::last()};
    ASSERT_EQ(oneFile.receiveByFile({tables, all}), "");
    // One group of tables goes ahead for the whole period, and the full sending after it must
    // still end in the same figures.
    ASSERT_EQ(oneUpload.upload({allOf(TableGroup::DocumentsOfTill), all, false}), "");
    ASSERT_EQ(oneUpload.upload({tables, all}), "");

    const std::string atLast = figuresOf(store);
    for (HeadOffice* office : {&dailyFile, &dailyUpload, &oneFile, &oneUpload}) {
        EXPECT_EQ(figuresOf(*office->database), atLast);
        EXPECT_AGREES(*office->database);
        EXPECT_EQ(office->log.filter("总店").join('\n'), "");
    }
    for (const ExchangeTable& table : tables) {
        // The figures leave out some kinds of document, so the audited numbers are compared for
        // every table that was sent.
        const QString audited = "select ID from " + table.name + " where SH = 'T' order by ID";
        EXPECT_EQ(linesOf(*oneFile.database, audited), linesOf(store, audited));
    }

    // The log still holds the daily uploads. Emptied, it shows only what the repeated sending
    // says, which must be nothing, though this time the documents come by file and for the whole
    // month at once.
    dailyUpload.log.clear();
    EXPECT_EQ(dailyUpload.receiveByFile({tables, all}), "");
    EXPECT_EQ(dailyUpload.log.join('\n'), "");
    EXPECT_EQ(figuresOf(*dailyUpload.database), atLast);

    // This has to come last for this office, because it undoes the documents that the checks above
    // compare. Unauditing them all must bring stock, balances and settlements back to where they
    // were before the month.
    EXPECT_EQ(unauditAllReceived(oneUpload).join('\n'), "");
    EXPECT_EQ(figuresOf(*oneUpload.database), atFirst);
}

// Unaudits and deletes a document, and before it what settles it or was made from it.
void takeOut(HeadOffice& office, const QString& kind, const QString& number) {
    // Finds audited documents made from this one, with LYLX and LYID naming the source and DJLX
    // and DJID the document made from it. The queries added below find what settles it with an
    // amount other than zero.
    QStringList later = {"select DJLX, DJID from GG_DJLY where SH = 'T' and LYLX = ? and LYID = ?"};
    for (const char* settling : {"SKD", "FKD", "HXD"})
        later << QString("select '%1', ID from %1_MX where DJLX = ? and DJID = ? and XJS <> 0").arg(settling);
    QVariantList values;
    // Each query has two placeholders, so kind and number are repeated once per query: four
    // queries take eight values.
    for (int i = 0; i < later.size(); ++i)
        values << kind << number;
    // The union drops duplicates, so a document that settles this one in several lines is visited
    // once.
    const Dataset found = office.database->select(later.join(" union "), values);
    // Going down first means that nothing depends on this document any more when its own turn
    // comes.
    for (int i = 0; i < found.count(); ++i)
        takeOut(office, found.at(i).text("DJLX"), found.at(i).text("DJID"));
    // Received kinds are unaudited and removed by their own document code, which also takes back
    // their effects. For the others the rows are deleted directly, from the main table and its
    // parts.
    if (receivedKind(kind + "_ZB"))
        office.unaudit(kind + "_ZB", number, true);
    else
        for (const QString& part : QStringList{kind + "_ZB"} + partsOf(kind + "_ZB"))
            office.database->execute("delete from " + part + " where ID = ?", {number});
    // Without its origin rows the document is no longer found when the search starts from its
    // source.
    office.database->execute("delete from GG_DJLY where DJLX = ? and DJID = ?", {kind, number});
}

void followAdvice(HeadOffice& office, const QList<ExchangeTable>& tables, const QString& advice) {
    // Matches a title at the start of a line, a number in brackets and one of two phrases: not
    // received, or at the store. In "T[12]没有接收" the title is T and the number 12. Other lines of
    // the advice are passed over.
    static const QRegularExpression named("(?:^|\n)([^\\[\n]+)\\[([^\\]]+)\\](?:没有接收|在门店)");
    for (auto all = named.globalMatch(advice); all.hasNext();) {
        const QRegularExpressionMatch match = all.next();
        for (const ExchangeTable& table : tables)
            if (table.title == match.captured(1))
                takeOut(office, table.name.chopped(3), match.captured(2));
    }
}

// Some tables, by upload or by a file that may be lost, or only until the line breaks.
void sendSomehow(Hands& hands, HeadOffice& office, BusinessRequest request) {
    // Each table is left out with a chance of one in three, so documents can arrive without those
    // they refer to.
    request.tables.removeIf([&](const ExchangeTable&) { return hands.oneIn(3); });
    const int way = hands.any(0, 3);
    // Only way 3 breaks off. With left at 3, the third report of progress throws. Way 2 starts at
    // -1 and counts away from zero, so it runs to the end.
    int left = way == 3 ? hands.any(1, 40) : -1;
    const SendingWatch watch{.progress = [&](double) {
        if (--left == 0)
            throw Failure("the line is down");
    }};
    // This file is written and never received, and the answers of the other ways are ignored as
    // well. The next full sending has to make up for all of it.
    if (way == 0)
        exportBusiness(*FormDM->MainConnection, FormDM->DataFolder + "/lost.lwx", request);
    else if (way == 1)
        office.receiveByFile(request);
    else
        sendBusiness(*FormDM->MainConnection, *office.database, request, watch);
}

// LEDGERWELL_SEED tries another month.
TEST_P(StoresMonth, CorrectionsOfWhatWasSentArriveOnceTheHeadOfficeDoesWhatItIsTold) {
    SimulatedMonth::prepare();
    HeadOffice office(GetParam());
    const QList<ExchangeTable> tables = allOf(TableGroup::Documents);
    const int seed =
        qEnvironmentVariableIntValue("LEDGERWELL_SEED") + (GetParam() == Database::Engine::Sqlite ? 14 : 101);
    SimulatedMonth month(seed);
    Hands sender(seed);
    month.undoesEarlierDays = true;
    for (int i = 0; i < 21; ++i) {
        const QDate day = month.workDay();
        // On days divisible by three everything since the first of the month is sent again, which
        // must mend what the days between left out or broke off. The comparison after the loop
        // therefore needs such a day to come last.
        if (day.day() % 3 != 0) {
            sendSomehow(sender, office, {tables, Period{day, day}});
            continue;
        }
        const auto send = [&] { return office.upload({tables, Period{SimulatedMonth::first(), day}}); };
        int times = 0;
        // An empty answer ends the loop. Otherwise the advice is followed and the sending
        // repeated, up to eight times after the first. Taking out one document can uncover advice
        // about another, so a single round may not be enough.
        for (QString advice = send(); !advice.isEmpty() && ++times < 9; advice = send())
            followAdvice(office, tables, advice);
    }
    EXPECT_EQ(figuresOf(*office.database), figuresOf(*FormDM->MainConnection));
}

INSTANTIATE_ON_BOTH(StoresMonth);

} // namespace
