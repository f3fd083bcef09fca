// Whoever takes an audit back and audits again, with nothing changed, finds all as it was, whatever has
// changed around the document since. LEDGERWELL_SEED plays another month.
#include "core/data/catalogue.h"
#include "settlement/accountdocument.h"
#include "tests/support/pharmacy/month.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

namespace {

using Cells = QMap<QString, QString>;

// What documents say, and what follows from them.
Cells stored() {
    // These patterns are matched against the keys built below: table, key values and column,
    // separated by blanks. SHR goes from all tables, ETX only from the lines of four kinds, and
    // GG_DJLY goes entirely.
    static const QRegularExpression later( // it tells of the last document, and now that is this one
        " (SHR|PHLY|JBJS|ZJXFRQ)$|^KC_KCDTB .* (RKRQ|SCRQ|DWBM|DWMC|ZT)$|"
        "^(TXD|SKD|FKD|HXD)_MX .* (ETX|WTX|EJS|WJS)$|^GG_DJLY ");
    Cells cells;
    for (const TableInfo& table : Catalogue::instance().tables()) {
        if (!QStringList{"document", "lines", "stock", "member"}.contains(table.kind) &&
            table.name != "BM_WLDW")
            continue;
        Dataset rows;
        // The part before the underscore is the kind, so DHD_ZB and DHD_MX are both limited by the
        // header's BZ. changeTheWorld() turns the generating options off, so such documents would
        // not come back when their source is audited again.
        const QString kind = table.name.section('_', 0, 0);
        rows.open(*FormDM->MainConnection, table.name,
                  QStringList{"DHD", "SHD", "YSD"}.contains(kind)
                      ? "ID not in (select ID from " + kind + "_ZB where BZ like '由%生成')" // by an option
                      : "");
        for (int i = 0; i < rows.count(); ++i) {
            const RowView row = rows.at(i);
            // An emptied stock record may stay behind with a different CBJJ, so that column is
            // compared only while there is stock.
            const bool isGone = table.name == "KC_KCDTB" && row.number("KCSL") == 0; // its cost says nothing
            QString key = table.name;
            for (const QString& part : table.key)
                key += ' ' + row.text(part);
            // Null, an empty text and 0 all count as nothing, so a cell that was null before and
            // is 0 afterwards is no difference.
            for (const Column& column : rows.columns())
                if (const QString text = row.text(column.name);
                    !text.isEmpty() && text != "0" && !(isGone && column.name == "CBJJ"))
                    cells[key + ' ' + column.name] = text;
        }
    }
    cells.removeIf([](const auto& cell) { return cell.key().contains(later); });
    return cells;
}

// Takes the keys of both sides, so a cell that exists on one side only is reported too. Reading a
// missing key from a const map gives an empty text and inserts nothing.
QStringList differences(const Cells& before, const Cells& after) {
    QStringList found;
    for (const QString& key :
         QSet(before.keyBegin(), before.keyEnd()) + QSet(after.keyBegin(), after.keyEnd()))
        if (before[key] != after[key])
            found << key + ": " + before[key] + " -> " + after[key];
    return found;
}

// Prices, offers, members' levels and points are others, and no record is in use any more.
void changeTheWorld() {
    // Auditing again must use what the document itself holds. If it looked up a price again, the
    // doubled LSJ, for one, would show as a difference.
    QStringList changes = {
        "update BM_YP set LSJ = LSJ * 2, HYJ = HYJ * 2, PFJ = PFJ * 2, JJ = JJ * 2, GZJ = GZJ * 2, JFGZ = "
        "'9'",
        "update CXD_ZB set SH = 'F'",
        "update BM_HYJB set ZK = 50",
        "update BM_WLDW set SYZK = 50, SYJG = '批发价'",
        "update GG_XTBL set JF = 3, DX = 7, QCDZ_QY = 'T', QCDZ_BL = 60, GenerateDHD = 'F', GenerateSHD = "
        "'F', "
        "GenerateYSD = 'F'",
    };
    // Only master tables that have the column are switched, so a document must be postable even
    // when its goods and partners are no longer in use.
    for (const TableInfo& table : Catalogue::instance().tables())
        if (table.kind == "master" && table.column("QY_FLAG"))
            changes << "update " + table.name + " set QY_FLAG = 'F'";
    for (const QString& change : std::as_const(changes))
        FormDM->MainConnection->execute(change);
    FormDM->Renew();
}

// What stock, partners and members have.
QString possessions() {
    const auto rows = [](const char* sql) { return linesOf(*FormDM->MainConnection, sql); };
    // Records with nothing in KCSL, KYSL and KCJE are left out: stock that came and went equals
    // stock that never was. The fixed order lets the two texts be compared as they are.
    return rows(
               "select CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, JCSL, JRSL, YDSL from KC_KCDTB where KCSL <> 0 or "
               "KYSL <> 0 or KCJE <> 0 order by CKBM, YPBM, SCPH") +
           rows(
               "select BM, YINSYE, YINFYE, YUSYE, YUFYE, WLYE, CARD_YE, SYJF, LJXF from BM_WLDW order by BM");
}

struct Corrections : RunOnBothDatabases {
    // Eight days of a month; answers the last one.
    static QDate work(SimulatedMonth& month) {
        month.undoesEarlierDays = true;
        QDate today;
        for (int days = 0; days < 8; ++days)
            today = month.workDay();
        return today;
    }
    // A variable that is missing or not a number reads as 0, which becomes 1; a 7 stays 7.
    const int seed = std::max(1, qEnvironmentVariableIntValue("LEDGERWELL_SEED"));
};
INSTANTIATE_ON_BOTH(Corrections);

// Takes each audited document back and audits it again, after the master data have changed, and
// compares all stored cells from before and after.
TEST_P(Corrections, ChangeNothingByThemselves) {
    SimulatedMonth::prepare();
    SimulatedMonth month(seed);
    const QDate today = work(month);
    changeTheWorld();
    AgreeingAsker asker;
    int corrected = 0;
    const auto correct = [&](Document& document) {
        // Read again, because correcting another document may have changed this one since it was
        // entered.
        document.open(document.number());
        if (!document.isAudited())
            return;
        // Taken anew for each document, so one that stays unaudited after a tolerated refusal does
        // not spoil the comparison of the next.
        const Cells before = stored();
        if (!refusalOf([&] { document.post(Posting::Unaudit, asker); }).isEmpty())
            return;
        const QString refusal = refusalOf([&] { document.post(Posting::Audit, asker); });
        if (refusal.contains("发生变化")) // what was counted must be counted again
            return;
        ++corrected;
        EXPECT_EQ(refusal, "") << qPrintable(document.kind.code + ' ' + document.number());
        EXPECT_EQ(differences(before, stored()).join('\n'), "")
            << qPrintable(document.kind.code + ' ' + document.number());
    };
    const auto& entered = month.hands().entered();
    // The corrections happen on the last simulated day, not on the date of the machine.
    actAs(AdministratorCode, QDateTime(today, QTime(23, 0)), [&] {
        // The latest goes first, while fewer documents build on it.
        for (auto document = entered.rbegin(); document != entered.rend(); ++document)
            correct(**document);
    });
    // Refused documents are passed over, so without this the test could pass without having
    // corrected anything.
    EXPECT_GT(corrected, 20);
}

// It was wrong for a moment, also for what was there before.
TEST_P(Corrections, LeaveNothingOfAMistypedExpiryDate) {
    SimulatedMonth::prepare();
    SimulatedMonth month(seed);
    const QDate today = work(month);
    AgreeingAsker asker;
    int corrected = 0;
    const auto mistype = [&](Document& document) {
        document.open(document.number());
        if (!document.isAudited() || document.lines.at(0).isEmpty("YXQZ"))
            return;
        const Cells before = stored();
        if (!refusalOf([&] { document.post(Posting::Unaudit, asker); }).isEmpty())
            return;
        // Kept before the loop, because entering the wrong date overwrites the cell.
        const QDate right = document.lines.at(0).date("YXQZ");
        // The first round enters a date 40 days too early, audits and takes that back; the second
        // enters the right one and stays audited. The document thus ends in the state in which
        // before was recorded. A refusal is not caught here and fails the test.
        for (const QDate& typed : {right.addDays(-40), right}) {
            document.enter(document.lines.at(0), "YXQZ", typed.toString(Qt::ISODate), asker);
            document.post(Posting::Audit, asker);
            if (typed != right)
                document.post(Posting::Unaudit, asker);
        }
        ++corrected;
        EXPECT_EQ(differences(before, stored()).join('\n'), "")
            << qPrintable(document.kind.code + ' ' + document.number());
    };
    const auto& entered = month.hands().entered();
    actAs(AdministratorCode, QDateTime(today, QTime(23, 0)), [&] {
        for (auto document = entered.rbegin(); document != entered.rend(); ++document)
            if (QStringList{"RKD", "ORD", "BYD"}.contains((*document)->kind.code))
                mistype(**document);
    });
    EXPECT_GT(corrected, 0);
}

TEST_P(Corrections, TakeBackAllThatWasPostedAndLeaveNothing) {
    SimulatedMonth::prepare();
    // Recorded after the preparation and before the first working day, as this is what must be
    // left in the end.
    const QString before = possessions();
    SimulatedMonth month(seed);
    const QDate today = work(month);
    FormDM->MainConnection->execute("update GG_XTBL set ALLOW_FKC = 'T'"); // they go in another order
    // A copy of the list, since documents are added to it below; the documents themselves are
    // shared with the month.
    auto entered = month.hands().entered();
    AgreeingAsker asker;
    QStringList refusals;
    int undone = 0;
    const auto takeBack = [&](const QStringList& kinds) { // as often as that sets others free
        // Goes over the list until a round undoes nothing. If the rounds undo 40, 3 and 0, the
        // third is the last. It starts at -1 so that there is a first round, and it ends because
        // an undone document is no longer audited and is skipped. The refusals are cleared each
        // time, so only those of the last round remain.
        for (int last = -1; last != undone;) {
            last = undone;
            refusals.clear();
            for (auto it = entered.rbegin(); it != entered.rend(); ++it) {
                Document& document = **it;
                document.open(document.number());
                const QString& kind = document.kind.code;
                // An empty list of kinds stands for all kinds.
                if (!document.isAudited() || !(kinds.isEmpty() || kinds.contains(kind)))
                    continue;
                const QString refusal = refusalOf([&] { document.post(Posting::Unaudit, asker); });
                undone += refusal.isEmpty();
                if (!refusal.isEmpty())
                    refusals << kind + ' ' + document.number() + ": " + refusal;
            }
        }
    };
    actAs(AdministratorCode, QDateTime(today, QTime(23, 0)), [&] {
        for (const AccountKind* kind : {&incomeKind, &expenseKind}) { // they may stay open though settled
            // A null in EJS or XJS counts as 0, so only documents whose two figures really differ
            // are found.
            const Dataset open = FormDM->MainConnection->select(
                "select ID from " + kind->code +
                "_ZB where SH <> 'T' and coalesce(EJS, 0) <> coalesce(XJS, 0)");
            for (int i = 0; i < open.count(); ++i) {
                // If the document is in the list already, whichever object comes second finds it
                // unaudited and passes it over.
                entered.push_back(std::make_shared<AccountDocument>(*kind));
                entered.back()->open(open.at(i).text("ID"));
                audit(*entered.back());
            }
        }
        takeBack({"SKD", "FKD", "HXD"}); // what they have settled must still be audited
        takeBack({});
    });
    EXPECT_GT(undone, 20);
    // The last round went over all kinds, so this means that no document was left that could not
    // be taken back.
    EXPECT_EQ(refusals.join('\n'), "");
    EXPECT_EQ(possessions(), before);
}

} // namespace
