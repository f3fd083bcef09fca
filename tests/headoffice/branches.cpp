/*
 * Lets two stores work through ten simulated days, sends their documents to one head office, one
 * store by upload and the other by file, and checks that the head office ends with the sum of
 * both. Branch drives a store's day and adds late audits, a new member and changes to documents
 * already sent. The balances are read once before the first day. At the end figuresOf reads them
 * from all three databases, together adds each store's change to that beginning, and differences
 * names what deviates.
 */
#include "demonstration/story.h"
#include "members/list/members.h"
#include "members/value/documents.h"
#include "stock/simplestock.h"
#include "tests/headoffice/chain.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/pharmacy/month.h"
#include "tests/support/worker.h"

namespace {

using Figures = QMap<QString, QList<double>>;

// Stock rows and partners.
Figures figuresOf(Database& database) {
    Figures figures;
    // Stock rows are keyed by four fields with spaces between them, such as "01 0101 A1 B1", and
    // partners by BM alone, so both kinds fit into one map.
    for (const QString sql : {"select BMBM || ' ' || CKBM || ' ' || YPBM || ' ' || SCPH as ID, KCSL, KYSL, "
                              "KCJE, JCSL, JRSL, YDSL "
                              "from KC_KCDTB",
                              "select BM as ID, YINSYE, YINFYE, YUSYE, YUFYE, WLYE, LJXF, LJJF, DXJF, SYJF, "
                              "CARD_CZ, CARD_XF, CARD_YE "
                              "from BM_WLDW"}) {
        const Dataset rows = database.select(sql);
        // mid(1) leaves out ID, so the position in a list follows the select: position 0 is KCSL
        // for a stock row and YINSYE for a partner.
        for (int i = 0; i < rows.count(); ++i)
            for (const Column& column : rows.columns().mid(1))
                figures[rows.at(i).text("ID").toUpper()] << rows.at(i).number(column.name);
    }
    return figures;
}

// What the stores have added to what all began with.
Figures together(const Figures& beginning, const QList<Figures>& stores) {
    Figures sum = beginning;
    for (const Figures& store : stores)
        for (const auto& [key, values] : store.asKeyValueRange())
            for (int i = 0; i < values.size(); ++i) {
                QList<double>& total = sum[key];
                total.resize(values.size());
                // With 10 at the beginning and 8 and 7 left in the two stores, this gives 10 - 2 -
                // 3 = 5. A row that a store has created counts from zero.
                total[i] += values[i] - beginning.value(key, QList<double>(values.size())).value(i);
            }
    return sum;
}

QString differences(const Figures& found, const Figures& expected) {
    // What is on one side only reads as 0 on the other, so a row of zeros equals no row at all.
    QStringList texts;
    for (const QString& key : found.keys() + expected.keys())
        for (int i = 0; i < std::max(found.value(key).size(), expected.value(key).size()); ++i)
            if (const double is = found.value(key).value(i), should = expected.value(key).value(i);
                snapped(is - should) != 0)
                texts << QString("%1 #%2: %3, expected %4").arg(key).arg(i).arg(is).arg(should);
    // A key that is in both maps is visited twice and would be reported twice.
    texts.removeDuplicates();
    return texts.join('\n');
}

// One store's people, with its account set open.
class Branch {
public:
    Branch(quint32 seed, const QString& mark) : month_(seed) {
        // With mark E the code 0006 gets the ID E006, so the people of two stores differ in ID
        // although their codes are the same.
        FormDM->MainConnection->execute("update BM_YG set ID = ? || substr(BM, 2, 3)", {mark});
    }

    QDate workDay() {
        const QDate day = month_.workDay();
        // The simulated day comes first; the additions follow at 21:00 of the same day under the
        // administrator's code.
        actAs(AdministratorCode, QDateTime(day, QTime(21, 0)), [&] { closeDay(day.day()); });
        return day;
    }
    const QStringList& changed() const { return changed_; }

private:
    // What is audited a day late, who is new, and what changes though it was sent.
    void closeDay(int day) {
        if (!late_.isEmpty()) {
            SimpleStockDocument loss(lossKind);
            loss.open(late_);
            audit(loss);
        }
        // Stays unaudited until the next closeDay, so the day's sending meets it unaudited. The
        // loss of the last day is still unaudited at the end.
        late_ = lose(false);
        if (day == 2)
            registerMember();
        // Both are audited and sent on day 3. On day 4 changeSent corrects the first and removes
        // the second.
        if (day == 3)
            changed_ = {lose(true), lose(true)};
        if (day == 4)
            changeSent();
    }
    static QString lose(bool isAudited) {
        SimpleStockDocument loss(lossKind);
        loss.startNew();
        enterHeader(loss, {{"BMBM", "01"}, {"CKBM", "0101"}, {"JBRBM", "0006"}});
        enterLine(loss, "02010002", {{"SL", 1}});
        isAudited ? audit(loss) : loss.save(SaveMode::Button);
        return loss.number();
    }
    // Both stores give him their next code.
    static void registerMember() {
        MemberRows members;
        const Row member = members.append("301");
        const QString code = member.text("BM");
        // The name is made from the code, so the same code means the same name in both stores.
        // Under different names the head office would refuse the second one's documents.
        member.set("MC", "新会员" + code);
        members.save();
        TopUp money;
        money.startNew();
        enterHeader(money,
                    {{"DWBM", code}, {"LXBM", "02"}, {"JSFSBM", "01"}, {"BMBM", "01"}, {"JBRBM", "0001"}});
        audit(money);
    }
    void changeSent() {
        AgreeingAsker asker;
        for (const QString& number : std::as_const(changed_)) {
            SimpleStockDocument loss(lossKind);
            loss.open(number);
            loss.post(Posting::Unaudit, asker);
            if (number == changed_.first()) {
                enterCells(loss, loss.lines.at(0), {{"SL", 2}});
                audit(loss);
            } else {
                loss.remove();
            }
        }
    }

    SimulatedMonth month_;
    QString late_;
    QStringList changed_;
};

const Worker sendingStore("sending store", sendWithOthers);

using Chain = RunOnBothDatabases;

TEST_P(Chain, AgreesAfterTenDaysOfTwoStores) {
    SimulatedMonth::prepare();
    // Else they spend the same points in both stores.
    run->execute("update BM_WLDW set LJJF = LJJF + 50000, SYJF = SYJF + 50000 where DWLX = 3");
    FormDM->AccountSetType = 1;
    // In spite of its type, second plays the other store. What writes through FormDM for that
    // store has to run inside second.work, even the constructor of west.
    HeadOffice office(GetParam()), second(GetParam());
    // Nothing has been sent yet, so the head office still holds the figures that both stores began
    // with.
    const Figures beginning = figuresOf(*office.database);
    const QList<ExchangeTable> tables = allOf(TableGroup::Documents);
    std::optional<Branch> east, west;
    east.emplace(5, "E");
    second.work([&] { west.emplace(6, "W"); });

    for (int i = 1; i <= 10; ++i) {
        const QDate day = east->workDay();
        second.work([&] { west->workDay(); });
        if (i == 5) // the line is down
            continue;
        // Day 6 reaches back three days to fetch the day that failed. Documents that had already
        // arrived go again with it and must not count twice.
        const Period period{i == 6 ? day.addDays(-3) : day, day};
        QStringList named{office.upload({tables, period})};
        second.work([&] { named << office.receiveByFile({tables, period}); });
        if (i != 4) {
            EXPECT_EQ(named.join(""), "") << i;
            continue;
        }
        // named[0] answers east's upload and named[1] west's file. Taking the old versions back
        // makes room for the corrected loss, which comes again with the sending of day 6.
        for (int store = 0; store < 2; ++store)
            for (const QString& number : (store == 0 ? *east : *west).changed()) {
                EXPECT_TRUE(named[store].contains(number)) << named[store].toStdString();
                EXPECT_EQ(office.unaudit("BSD_ZB", number, true), "");
            }
    }
    const QStringList there = addressOf(office.set);
    EXPECT_EQ(sendingStore.runTogether({addressOf(run->set) + there, addressOf(second.set) + there}),
              QStringList({"sent", "sent"}));

    EXPECT_EQ(
        differences(figuresOf(*office.database),
                    together(beginning, {figuresOf(*FormDM->MainConnection), figuresOf(*second.database)})),
        "");
    EXPECT_AGREES(*office.database, Points::AlsoTyped);
    for (const ExchangeTable& table : tables) {
        const auto audited = [&](Database& database) {
            return linesOf(database, "select ID from " + table.name + " where SH = 'T'")
                .split('\n', Qt::SkipEmptyParts);
        };
        // Equal balances could still hide a lost document, so the audited numbers are compared
        // too, table by table and sorted because the two lists are gathered in different orders.
        QStringList all = audited(*FormDM->MainConnection) + audited(*second.database),
                    there = audited(*office.database);
        all.removeDuplicates(); // all began with the same
        all.sort();
        there.sort();
        EXPECT_EQ(there, all);
    }
}

INSTANTIATE_ON_BOTH(Chain);

} // namespace
