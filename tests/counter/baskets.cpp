/*
 * Tests the rules of selling by laws that hold for random data instead of by fixed amounts. For
 * each seed forPharmacies builds goods, prices and promotions, fills the stock, draws a basket and
 * hands it to the law of the test. Some laws take the same goods through two sales by different
 * routes and compare their outcome; others compare stock, money and balances before a sale with
 * those after everything was brought back. All draws, those inside a law too, come from one
 * generator, so adding or moving a draw changes what a known seed stands for.
 */
#include "core/rules/rounding.h"
#include "counter/checkout.h"
#include "sales/salepayment.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/rows.h"

#include <QRandomGenerator>

namespace {

// What holds for any goods, prices, promotions and customers. LEDGERWELL_SEED tries others than the usual
// ones, LEDGERWELL_SEEDS so many of them.
struct Baskets : DocumentTest {
    using Basket = QMap<QString, int>; // pieces of each drug

    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the SetUp of the base ends only that function, so this one has to stop by
        // itself before it touches the run.
        if (IsSkipped())
            return;
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30001', '张三', 3)");
        run->execute("insert into DJQ_ZB (PH, MZ) values ('V', 5)");
        // Vouchers start with ZT 0; pay picks the lowest HM among those, V1 before V2, and books
        // lists the ones at 1.
        run->execute("insert into DJQ_MX (PH, HM, ZT) values ('V', 'V1', 0), ('V', 'V2', 0)");
    }

    // Gives 0 to limit - 1, so limit has to be positive; for the same reason any needs a list that
    // is not empty.
    int below(int limit) { return int(random.bounded(limit)); }
    bool oneIn(int cases) { return below(cases) == 0; }
    template <class T> T any(const QList<T>& values) { return values[below(int(values.size()))]; }

    // --- a pharmacy by chance
    void openPharmacy(quint32 seed) {
        random.seed(seed);
        about = {QString("seed %1").arg(seed)};
        // Customer, vouchers, sales and prescriptions stay from round to round; only what is drawn
        // anew is deleted.
        for (const char* table : {"BM_ZPCX", "YP_ZPCX", "YP_KB", "CXD_ZB", "CXD_MX", "YP_YPDM", "BM_YP"})
            run->execute(QString("delete from ") + table);
        // Baskets hold D0 to D4 only. D5 is there to be given away by one of the promotions.
        for (int i = 0; i < 6; ++i)
            addDrug(QString("D%1").arg(i));
        const QDate today = FormDM->BusinessDate;
        if (oneIn(4)) {
            // The offer starts and ends today, the business date the sales are made on.
            run->execute(
                "insert into CXD_ZB (ID, RQ, SH, BMBM, SSSJ1, SSSJ2) values ('C', ?, 'T', '%', ?, ?)",
                {today, today, today});
            run->execute("insert into CXD_MX (ID, XH, YPBM, LSJ) values ('C', 1, 'D0', 5)");
            about << "D0 today 5";
        }
        if (oneIn(4)) {
            run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'D1'");
            run->execute("insert into YP_KB (YPBM, XH, KBBM, KBSL) values ('D1', 1, 'D2', 2)");
            about << "two D2 come with D1";
        }
        promote();
        // The condition is true for every row, since these settings belong to the whole program
        // and not to one record.
        choose("GG_XTBL", "1 = 1",
               {{"SJ_GZFS", {"YJ", "YJ_HS", "DJ", "DJ_HS"}},
                {"DX", {3, 10, 100}},
                {"JF", {0.7, 1, 10}},
                {"QCDZ_QY", {"T", "F"}},
                {"QCDZ_VIP", {"T", "F"}},
                {"QCDZ_BL", {90, 88.5}}});
        run->execute("update GG_XTBL set DJQ_QY = 'T', SYRQ1 = '0123456', SYBM = '''01'''");
        choose("BM_WLDW", "BM = '30001'", {{"SYZK", {0, 95, 88}}, {"SYJG", {"零售价", "会员价"}}});
        // Comes after the updates above, so that the options loaded are the ones just drawn.
        FormDM->LoadOptions();
    }
    void addDrug(const QString& drug) {
        run->execute("insert into BM_YP (BM, MC, TM, JLDW, JJ) values (?, ?, ?, '盒', 1)",
                     {drug, drug, barCode(drug)});
        // A value listed twice is drawn twice as often: CB_FLAG is A in half the cases. Fields are
        // drawn independently, so HYJ may come out above LSJ, 9.9 against 3.33 for instance, which
        // AMemberPaysNoMoreThanOthers has to undo first.
        choose("BM_YP", "BM = '" + drug + "'",
               {{"LSJ", {0, 0.35, 3.33, 9.8, 19.99, 66.6}},
                {"HYJ", {0, 0, 3.1, 9.9}},
                {"RT", {0, 3, 13}},
                {"CB_FLAG", {"A", "A", "M", "N"}},
                {"DZ_FLAG", {"T", "T", "F"}},
                {"JF_FLAG", {"T", "T", "F"}}});
    }
    // A drug is in one scheme at most.
    void promote() {
        const QDate today = FormDM->BusinessDate;
        for (const QString scheme : {"S1", "S2"}) {
            run->execute("insert into BM_ZPCX (BM, QSSJ, JZSJ) values (?, ?, ?)", {scheme, today, today});
            // Each entry is a piece of SQL for the set clause, with its own quotes. Both schemes
            // draw from the same list and may get equal terms.
            const QString terms =
                any<QString>({"LX = 1, JE1 = 20, ZS1 = 3, JE2 = 50, ZS2 = 10", "MZSL = 2, ZSSL = 1",
                              "MZSL = 2, ZSJE = 1", "MZJE = 20, ZSJE = 3", "MZSL = 2, ZSZK = 0.5",
                              "MZJE = 15, ZSZK = 0.1, YQFB = 'F'", "MZSL = 3, ZPBM = 'D5'"});
            run->execute("update BM_ZPCX set " + terms + " where BM = ?", {scheme});
            about << scheme + ": " + terms;
        }
        // Stops before D5, so that the drug given away belongs to no scheme itself.
        for (int i = 0; i < 5; ++i)
            if (const QString scheme = any<QString>({"", "S1", "S2"}), drug = QString("D%1").arg(i);
                !scheme.isEmpty()) {
                run->execute("insert into YP_ZPCX (YPBM, ZPCX) values (?, ?)", {drug, scheme});
                about << drug + " in " + scheme;
            }
    }
    void choose(const QString& table, const QString& row,
                const QList<std::pair<QString, QVariantList>>& fields) {
        // Table, row and field go into the SQL as they are, and only the value is bound. The note
        // in about does not name the row: for drugs the notes come in groups of six, in the order
        // D0 to D5.
        for (const auto& [field, choice] : fields) {
            const QVariant value = any(choice);
            run->execute("update " + table + " set " + field + " = ? where " + row, {value});
            about << field + " " + value.toString();
        }
    }
    void fillShelves() {
        run->execute("delete from KC_KCDTB");
        // A drug with CB_FLAG A gets three batches of 3, 6 and 500 pieces, expiring 103, 106 and
        // 600 days ahead, so four pieces are already more than the first batch has. M gets a
        // single row without a batch number, in the B3 pass, and N gets no stock row.
        for (const auto& [batch, pieces] : {std::pair("B1", 3), {"B2", 6}, {"B3", 500}})
            run->execute(
                "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQZ, KCSL, KYSL, KCJE, CBJJ) select '01', "
                "'0101', BM, case CB_FLAG when 'A' then ? else '' end, ?, ?, ?, ?, 1.07 from BM_YP where "
                "CB_FLAG = 'A' or (CB_FLAG = 'M' and ? = 'B3')",
                {batch, FormDM->BusinessDate.addDays(100 + pieces), pieces, pieces, pieces * 1.07, batch});
    }
    Basket fillBasket() {
        // D0 is in every basket, with 1 to 4 pieces, so no basket is empty. The others join in
        // half the cases, with up to 5 pieces and now and then up to 20.
        Basket basket{{"D0", 1 + below(4)}};
        for (int i = 1; i < 5; ++i)
            if (oneIn(2))
                basket[QString("D%1").arg(i)] = 1 + below(oneIn(5) ? 20 : 5);
        return basket;
    }
    void forPharmacies(const std::function<void(const Basket&)>& law) {
        // A variable that is not set reads as 0, so the usual run takes seeds 0, 1 and 2. Starting
        // at 7 with a count of 10 takes 7 to 16; a start alone still takes three.
        const int first = qEnvironmentVariableIntValue("LEDGERWELL_SEED"),
                  more = qEnvironmentVariableIntValue("LEDGERWELL_SEEDS");
        for (int seed = first; seed < first + (more > 0 ? more : 3); ++seed) {
            openPharmacy(seed);
            fillShelves();
            const Basket basket = fillBasket();
            // Attaches the whole description to a failure inside the law, which is what makes a
            // random case readable; the seed comes first in it.
            SCOPED_TRACE(about.join("; ").toStdString());
            law(basket);
        }
    }

    // --- sales
    static QString barCode(const QString& drug) { return "690" + drug.last(1); }
    std::unique_ptr<Sale> open(const QString& number = {}, bool merges = false) {
        auto sale = std::make_unique<Sale>();
        sale->options.atCounter = true;
        sale->options.mergesRepeated = merges;
        // The options are set before this, so a sale taken up again runs under the same ones as a
        // new one.
        number.isEmpty() ? sale->startNew() : sale->open(number);
        return sale;
    }
    void scan(Sale& sale, const Basket& basket) {
        for (const auto& [drug, pieces] : basket.asKeyValueRange()) {
            sale.enterScan(barCode(drug), asker);
            // A plus sign sets the quantity of what was just scanned and does not add to it: the
            // code followed by +3 makes three pieces, not four.
            sale.enterScan("+" + QString::number(pieces), asker);
        }
    }
    static void removeDrug(Sale& sale, const QString& drug) {
        // Searches afresh after each removal, since a drug can be spread over several lines. Free
        // lines and those belonging to another drug are not removed directly here.
        while (const Row line = sale.lines.find({{"YPBM", drug}, {"SSYP", ""}, {"ZP", "F"}}))
            sale.removeLine(line);
    }
    // What a batch has, by its drug and number.
    static QMap<QString, double> shelves() {
        // Batches that are used up are left out, so a row with 0 and no row at all compare as
        // equal.
        const Dataset stock =
            FormDM->MainConnection->select("select * from KC_KCDTB where KCSL <> 0", {}, "KC_KCDTB");
        QMap<QString, double> pieces;
        for (int i = 0; i < stock.count(); ++i)
            pieces[stock.at(i).text("YPBM") + " " + stock.at(i).text("SCPH")] = stock.at(i).number("KCSL");
        return pieces;
    }
    template <class Drugs> QString prescribe(const Drugs& drugs) {
        // Counting the prescriptions gives P0, P1 and so on. The numbers stay unique over all
        // rounds because openPharmacy does not delete any.
        const QString number = QString("P%1").arg(count("CFD_ZB"));
        run->execute("insert into CFD_ZB (ID, XM, SFZT, SH) values (?, '张三', 4, 'T')", {number});
        for (const auto& [drug, pieces] : drugs.asKeyValueRange())
            run->execute("insert into CFD_MX (ID, XH, YPBM, SL) values (?, ?, ?, ?)",
                         {number, drug.last(1).toInt(), drug, pieces});
        return number;
    }
    void pay(Sale& sale) {
        // A failed assertion leaves only pay, not the law that called it, which then goes on with
        // the sale as it is.
        ASSERT_TRUE(checkOut(sale, asker, [&] {
            SalePayment payment(sale);
            if (payment.open() > 10 && count("DJQ_MX where ZT = 0") > 0)
                payment.addVoucher(run->value("select min(HM) from DJQ_MX where ZT = 0").toString());
            // Cash has to be last, because it takes whatever is still open after the other kinds.
            for (const int kind : {PaidBy::StoredValue, PaidBy::Points, PaidBy::Cash}) {
                const Row line = payment.lines.find({{"LX", kind}});
                const double points = payment.pointsLeft() / FormDM->PointsPerCashUnit;
                if (kind == PaidBy::Points && points > 0 && payment.open() > points && oneIn(2)) {
                    payment.payWithPoints(); // all that he has
                    continue;
                }
                // With 30 open and points worth 12, min(30, 12, 9) / 3 puts 3.00 on stored value.
                // The cap of 9 keeps these shares at 3.00 or less, so larger sales are paid in a
                // mixture. A member without points pays nothing by stored value either.
                line.set("SK", kind == PaidBy::Cash
                                   ? payment.open()
                                   : RoundMoney(std::min({payment.open(), points, 9.0}) / 3));
                payment.amountChanged(line);
            }
            payment.finish();
            return true;
        }));
    }
    // In parts, now and then with what is left of another one, until nothing is left.
    QStringList bringBack(const QStringList& sales) {
        QStringList how;
        // YTSL is null as long as nothing came back, and the comparison would then drop the line;
        // coalesce makes it 0.
        const auto isLeft = [](const QString& sale) {
            return count("XSD_MX where ID = ? and SL > coalesce(YTSL, 0)", {sale}) > 0;
        };
        // A refused return leaves the list as long as it was, so 500 tries end the loop. What is
        // then still out shows up when the caller compares the books.
        for (QStringList left = sales; !left.isEmpty() && how.size() < 500;) {
            SalesReturn back;
            back.options.atCounter = true;
            back.startNew();
            back.copySale(any(left));
            const Row line = back.lines.at(below(back.lines.count()));
            // Draws from 1 up to the full quantity, so a line may also come back whole. A single
            // piece cannot be divided: its line is taken off this return instead, unless it is the
            // only one with goods.
            if (line.number("XS") > 1)
                back.enter(line, "XS", QString::number(1 + below(line.integer("XS"))), asker);
            else if (back.lines.sum("SL") > line.number("SL"))
                back.removeLine(line);
            if (back.lines.sum("SL") == 0) // the rest had come with that drug
                continue;
            // With one sale left the draw can only give the sale already copied, so nothing is
            // added. Otherwise half of such returns combine goods from two sales.
            if (const QString other = any(left); back.sourcesOf("XSD") != QStringList(other) && oneIn(2))
                back.copySale(other);
            // If an insurance refund is asked for, the callback answers it by itself, with the
            // whole settlement in XJS and EJS and 0 in WJS.
            const bool isBack = takeBack(back, asker, [&](InsuranceRefund&) {
                back.head().set("XJS", back.settlement.sum("JSJE"));
                back.head().set("EJS", back.settlement.sum("JSJE"));
                back.head().set("WJS", 0);
                return true;
            });
            how << (isBack ? back.head().text("YJS") : "refused");
            // Asks the database again about each sale, since one return can finish two of them.
            left.removeIf([&](const QString& sale) { return !isLeft(sale); });
        }
        return how;
    }
    static QString books() {
        // Everything a sale changes and a return has to restore, as one text to compare. Stock is
        // sorted, so row order cannot matter. Money is sales less returns for each kind: 3.00 paid
        // and 3.00 given back sum to 0 and the kind disappears, as if it had never been used.
        const auto rows = [](const char* sql) { return linesOf(*FormDM->MainConnection, sql); };
        return rows("select YPBM, SCPH, KCSL, KYSL, KCJE from KC_KCDTB order by YPBM, SCPH") + "\nmember " +
               rows("select WLYE, CARD_YE, CARD_XF, LJXF, LJJF, SYJF, DXJF from BM_WLDW where BM = '30001'") +
               "\nmoney " +
               rows("select LX, sum(JSJE) as JSJE from (select LX, JSJE from XSD_JS union all select LX, "
                    "-JSJE from "
                    "XTD_JS) J group by LX having abs(sum(JSJE)) > 0.00001") +
               "\nvouchers " + rows("select HM from DJQ_MX where ZT = 1");
    }
    // What each drug comes to, free ones apart, and all of it.
    static QString outcome(Sale& sale) {
        sale.checkSettlement();
        QMap<QString, std::pair<double, double>> sums;
        for (int i = 0; i < sale.lines.count(); ++i) {
            const RowView line = sale.lines.at(i);
            // The key joins drug and ZP, so that lines of one drug from different batches add up:
            // 3 from B1 and 2 from B2 count as 5, however a sale was split.
            auto& [pieces, amount] = sums[line.text("YPBM") + line.text("ZP")];
            pieces += line.number("SL");
            // Snapped after each addition, so that the order of the lines leaves no binary
            // remainder in the sum.
            amount = snapped(amount + line.number("HJ"));
        }
        QString result;
        // A drug whose pieces and amount are both 0 is left out, so a line without goods does not
        // make two sales differ.
        for (const auto& [drug, sum] : sums.asKeyValueRange())
            if (sum != std::pair(0.0, 0.0))
                result += QString("%1 %2 for %3\n").arg(drug).arg(sum.first).arg(sum.second);
        // TJE has to stay the first total: APrescriptionCostsWhatItsDrugsCost cuts the text there
        // to get the goods alone.
        for (const char* total : {"TJE", "YJS", "BCJF"})
            result += QString("%1 %2\n").arg(total).arg(sale.head().number(total));
        return result;
    }

    QRandomGenerator random;
    QStringList about; // this pharmacy
};
INSTANTIATE_ON_BOTH(Baskets);

// In whatever order drugs, card and discount come, corrected, held and taken up again.
TEST_P(Baskets, TheSameGoodsCostTheSame) {
    forPharmacies([&](const Basket& basket) {
        const bool isMember = oneIn(2), isReduced = oneIn(3), merges = oneIn(2);
        const auto plain = open();
        if (isMember)
            plain->enterCard("30001", {}, asker);
        scan(*plain, basket);
        if (isReduced)
            plain->enter("ZDZK", "80", asker);

        auto sale = open({}, merges);
        bool isHeld = false;
        QStringList how;
        // Holds what is still to be done: the pieces left to scan for each drug, with card and
        // discount as entries of one. The loop draws among the entries until none is left.
        QMap<QString, int> missing = basket;
        if (isMember)
            missing["card"] = 1;
        if (isReduced)
            missing["discount"] = 1;
        while (!missing.isEmpty()) {
            const QString next = any(missing.keys());
            how << next;
            if (next == "card") {
                sale->enterCard("30001", {}, asker);
            } else if (next == "discount") {
                sale->enter("ZDZK", "80", asker);
            } else {
                sale->enterScan(barCode(next), asker);
                // A merged drug stands on one line, so the plus sign can set all its pieces. After
                // holding, the quantity is split by batch and the sign would change only a part,
                // so that case is left out.
                if (oneIn(3) && !(merges && isHeld)) { // typed wrong at first
                    how << "typed";
                    // With 5 wanted and 3 scanned before, missing is still 2 at this scan. A
                    // merged line is set to all 5; a line of its own gets 2, which makes 5 with
                    // the earlier three. Nothing is then left to scan, hence the 1 that the step
                    // below takes off.
                    const int pieces = merges ? basket[next] : missing[next];
                    sale->enterScan("+" + QString::number(pieces + below(9)), asker);
                    sale->enterScan("+" + QString::number(pieces), asker);
                    missing[next] = 1;
                } else if (oneIn(6)) {
                    how << "deleted";
                    removeDrug(*sale, next);
                    // One more than the basket, because the step below takes one off: for 3 pieces
                    // it is set to 4 and goes on with 3 to scan again.
                    missing[next] = basket[next] + 1;
                }
            }
            if (--missing[next] == 0)
                missing.remove(next);
            // Only a sale with goods is held. Its number is read before the new object replaces
            // the old one, and the loop goes on with what was read back.
            if (sale->lines.sum("SL") > 0 && oneIn(8)) {
                how << "held";
                isHeld = true; // from here on each batch has a quantity of its own
                sale->save(SaveMode::Button);
                sale = open(sale->number(), merges);
            }
        }
        EXPECT_EQ(outcome(*sale), outcome(*plain)) << how.join(", ").toStdString();
    });
}

TEST_P(Baskets, AMemberPaysNoMoreThanOthers) {
    forPharmacies([&](const Basket& basket) {
        run->execute("update BM_YP set HYJ = 0 where HYJ > LSJ"); // which nobody offers to members
        // One sale gets the card before the goods, the other after them, so the same pair also
        // shows that the moment of the card makes no difference.
        const auto first = open(), last = open();
        first->enterCard("30001", {}, asker);
        for (Sale* sale : {first.get(), last.get()}) {
            scan(*sale, basket);
            if (basket["D0"] > 2)
                sale->enter("ZDZK", "80", asker);
        }
        // Has to be read before the card is entered, as the same sale is priced again for the
        // member afterwards.
        const double others = last->head().number("YJS");
        last->enterCard("30001", {}, asker);
        EXPECT_LE(last->head().number("YJS"), others);
        EXPECT_EQ(outcome(*last), outcome(*first));
    });
}

// Grams for each of so many doses, by whomever and whenever the rest is said.
TEST_P(Baskets, APrescriptionCostsWhatItsDrugsCost) {
    forPharmacies([&](const Basket& basket) {
        for (const char* table : {"YP_ZPCX", "YP_KB"}) // prescribed drugs take no part
            run->execute(QString("delete from ") + table);
        const QString prescription = prescribe(basket), doses = QString::number(1 + below(9));
        const bool isMember = oneIn(2), isReduced = oneIn(2);
        const auto typed = open();
        if (isMember)
            typed->enterCard("30001", {}, asker);
        scan(*typed, basket);
        // The scanned quantities count for one dose from here on, like those of the prescription,
        // so both sales multiply the same basket.
        typed->enter("FS", doses, asker);
        if (isReduced)
            typed->enter("ZDZK", "80", asker);

        const auto sale = open();
        QStringList missing{"prescription", "doses"}, how;
        if (isMember)
            missing << "card";
        if (isReduced)
            missing << "discount";
        while (!missing.isEmpty()) {
            // Takes the steps out in random order, each once, and keeps that order in how for the
            // failure message.
            how << missing.takeAt(below(int(missing.size())));
            if (how.last() == "prescription")
                sale->takePrescription(prescription, asker);
            else if (how.last() == "card")
                sale->enterCard("30001", {}, asker);
            else if (how.last() == "discount")
                sale->enter("ZDZK", "80", asker);
            else
                for (const QString& number : {QString::number(1 + below(9)), doses}) // typed wrong at first
                    sale->enter("FS", number, asker);
        }
        EXPECT_EQ(outcome(*sale), outcome(*typed)) << doses.toStdString() << how.join(", ").toStdString();

        // Saved first, so that the copy below can be made by its number.
        typed->save(SaveMode::Button);
        Sale copy;
        copy.startNew();
        // The doses are entered before copying, which must not multiply the copied quantities once
        // more.
        copy.enter("FS", doses, asker);
        copy.copyLines("XSD", typed->number(), asker);
        // Keeps the text before TJE: the copy has no card or discount entered, so only the goods
        // are compared and not the totals.
        const auto goods = [](Sale& of) { return outcome(of).section("TJE", 0, 0); };
        EXPECT_EQ(goods(copy), goods(*typed)) << doses.toStdString();
    });
}

// With all that comes with them.
TEST_P(Baskets, SeveralDosesCostWhatAllTheirGoodsCost) {
    forPharmacies([&](const Basket& basket) {
        const int doses = 2 + below(8);
        Basket all = basket;
        // The plain sale has no doses at all and scans the multiplied pieces: 3 for each of 4
        // doses become 12. Gifts, promotions and drugs that come along have to match that.
        for (int& pieces : all)
            pieces *= doses;
        const auto plain = open(), sale = open();
        scan(*plain, all);
        const bool dosesFirst = oneIn(2);
        if (dosesFirst)
            sale->enter("FS", QString::number(doses), asker);
        scan(*sale, basket);
        if (!dosesFirst)
            sale->enter("FS", QString::number(doses), asker);
        EXPECT_EQ(outcome(*sale), outcome(*plain)) << doses;
    });
}

// In parts and in any order, whatever paid for it.
TEST_P(Baskets, WhatIsBroughtBackLeavesNothing) {
    // Set once for all rounds: if the law holds, each round gives back what it spent and the next
    // finds the same balances.
    run->execute("update BM_WLDW set CARD_CZ = 900, CARD_YE = 900, YUSYE = 900, WLYE = -900, LJJF = 900.66, "
                 "SYJF = 900.66 where BM = '30001'");
    forPharmacies([&](const Basket& basket) {
        const QString before = books();
        QStringList sales;
        // The second basket gives bringBack another sale to mix into a return.
        for (const Basket& each : {basket, fillBasket()}) {
            const auto sale = open();
            sale->enterCard("30001", {}, asker);
            scan(*sale, each);
            pay(*sale);
            sales << sale->number();
        }
        const QStringList how = bringBack(sales);
        EXPECT_EQ(books(), before) << how.join(" + ").toStdString();
    });
}

// So many grams of each drug for every dose, and often more than a batch has.
TEST_P(Baskets, APrescriptionTakesItsDosesAndBringsThemBack) {
    run->execute("update BM_WLDW set CARD_CZ = 9000, CARD_YE = 9000, YUSYE = 9000, WLYE = -9000, LJJF = 900, "
                 "SYJF = 900 where BM = '30001'");
    forPharmacies([&](const Basket& basket) {
        // Three batches of 37, 61 and 90 make 188 grams, enough for the 149 or so a drug can need
        // at most, while the first batch often falls short. Stock rows without a batch number keep
        // their 500.
        for (const auto& [batch, grams] : {std::pair("B1", 37), {"B2", 61}, {"B3", 90}})
            run->execute("update KC_KCDTB set KCSL = ?, KYSL = ?, KCJE = ? where SCPH = ?",
                         {grams, grams, grams * 1.07, batch});
        const int doses = 1 + below(9);
        QMap<QString, double> prescribed;
        for (const QString& drug : basket.keys())
            prescribed[drug] = RoundMoney((10 + below(140)) / double(doses));
        const QString before = books();
        // Starts as the real stock and is reduced line by line below, which makes it the stock
        // expected after the sale.
        QMap<QString, double> stock = shelves();

        const auto sale = open();
        sale->enterCard("30001", {}, asker);
        const bool dosesFirst = oneIn(2);
        if (dosesFirst)
            sale->enter("FS", QString::number(doses), asker);
        sale->takePrescription(prescribe(prescribed), asker);
        if (!dosesFirst)
            sale->enter("FS", QString::number(doses), asker);
        sale->enter("ZDZK", oneIn(2) ? "100" : "80", asker);
        SCOPED_TRACE(QString("%1 doses, first: %2").arg(doses).arg(dosesFirst).toStdString());
        pay(*sale);
        QMap<QString, double> taken;
        for (int i = 0; i < sale->lines.count(); ++i) {
            const RowView line = sale->lines.at(i);
            taken[line.text("YPBM")] += line.number("SL");
            // Looking up the batch creates an entry of 0 if there is none, even for an N drug,
            // which has no stock to reduce.
            if (double& left = stock[line.text("YPBM") + " " + line.text("SCPH")]; line.text("CB") != "N")
                left = snapped(left - line.number("SL"));
        }
        for (const auto& [drug, grams] : prescribed.asKeyValueRange())
            EXPECT_EQ(snapped(taken[drug]), snapped(grams * doses)) << drug.toStdString();
        // Drops those entries and the batches used up, because shelves does not list what is at 0.
        stock.removeIf([](const auto& batch) { return batch.value() == 0; });
        EXPECT_EQ(shelves(), stock);
        const QStringList how = bringBack({sale->number()});
        EXPECT_EQ(books(), before) << how.join(" + ").toStdString();
    });
}

} // namespace
