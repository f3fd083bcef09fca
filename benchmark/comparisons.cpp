// How many times as long as the bare SQL for the same rows the engine takes.
#include "benchmark/bare.h"
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/rules/numbering.h"
#include "core/ui/periodbar.h"
#include "demonstration/acting.h"
#include "purchase/goodsreceipt.h"
#include "reports/documentreports.h"
#include "sales/salepayment.h"

namespace {

struct Comparison {
    double engine, bare; // milliseconds
};

// Both in turns, so that whatever else keeps the machine busy delays both. Each begins every other time, for
// the second finds some of its pages warmed.
Comparison compare(int rounds, const std::function<void()>& prepare, const std::function<void()>& engine,
                   const std::function<void()>& bare) {
    QList<double> byEngine, byHand;
    // Round -1 is a rehearsal whose times are dropped. As -1 % 2 is -1, the bare SQL begins it,
    // and the engine begins round 0. Of 7 counted rounds the engine begins 4.
    for (int round = -1; round < rounds; ++round) {
        // Outside the clock: what prepare fills or saves counts for neither side.
        prepare();
        const bool engineFirst = round % 2 == 0;
        const double first = milliseconds(engineFirst ? engine : bare);
        const double second = milliseconds(engineFirst ? bare : engine);
        if (round < 0) // prepares the statements
            continue;
        byEngine << (engineFirst ? first : second);
        byHand << (engineFirst ? second : first);
    }
    return {median(byEngine), median(byHand)};
}

void sellByHand(Bare& bare, const Sale& sold, const QString& number) {
    // Read from the first sale only, so every later sale must have the same columns.
    static const QStringList header = columnNames(sold.header), lines = columnNames(sold.lines),
                             settlement = columnNames(sold.settlement);
    bare.begin();
    bare.insertDocumentRow(sold.head(), header, "XSD_ZB", number);
    for (int i = 0; i < sold.lines.count(); ++i) {
        const RowView line = sold.lines.at(i);
        bare.insertDocumentRow(line, lines, "XSD_MX", number);
        // Department, CKBM, drug and SCPH together name the batch. The quantity leaves both KCSL
        // and KYSL, and the cost in XSCB leaves KCJE.
        bare.run("update KC_KCDTB set KCSL = KCSL - ?, KYSL = KYSL - ?, KCJE = KCJE - ? "
                 "where BMBM = ? and CKBM = ? and YPBM = ? and SCPH = ?",
                 {line.value("SL"), line.value("SL"), line.value("XSCB"), sold.stockDepartment(),
                  line.value("CKBM"), line.value("YPBM"), line.value("SCPH")});
    }
    for (int i = 0; i < sold.settlement.count(); ++i)
        bare.insertDocumentRow(sold.settlement.at(i), settlement, "XSD_JS", number);
    // The counter is the end of the number: one that ends in 0123 stores 123.
    bare.run("update GG_LSH set LSH = ? where YGBM = ? and DJLX = 'XSD' and RQ = ?",
             {number.right(4).toInt(), FormDM->UserCode, FormDM->BusinessDate.toString("yyyyMMdd")});
    bare.commit();
}

// Receipts of the same drugs, each with new batches at another price.
class Receipts {
public:
    Receipts() : drugs_(bestStockedDrugs(500)) {
        supplier_ = FormDM->MainConnection->value("select min(BM) from BM_WLDW where DWLX = 1").toString();
        batch_ = QDateTime::currentMSecsSinceEpoch() / 10; // new in every run
    }
    // Leaves the receipt saved but not audited, under a batch number that no other receipt of this
    // object has.
    void fill(GoodsReceipt& receipt) {
        receipt.startNew();
        receipt.enterPartner(supplier_, false, asker_);
        receipt.head().set("JSFSBM", "01");
        receipt.fieldChanged("JSFSBM");
        ++batch_;
        // The first receipt enters its drugs one by one. Its lines are then kept in first_ and
        // copied into the later receipts, which skip the drug entry.
        if (first_.isEmpty())
            for (const QString& drug : std::as_const(drugs_))
                receipt.enterDrug(drug, DrugEntry::Scanned, asker_);
        else
            for (int i = 0; i < first_.count(); ++i)
                receipt.appendCopy(first_.at(i));
        for (int i = 0; i < receipt.lines.count(); ++i) {
            const Row line = receipt.lines.at(i);
            if (line.isEmpty("YPBM"))
                continue;
            line.set("SCPH", "N" + QString::number(batch_));
            line.set("YXQZ", FormDM->BusinessDate.addYears(2));
            line.set("SL", 10);
            // Prices run from 5.00 to 5.99: a batch number that ends in 37 costs 5.37, so the next
            // receipt has another price.
            line.set("DJ", 5 + 0.01 * double(batch_ % 100));
            receipt.cellChanged(line, "DJ");
        }
        // The audit works on stored rows: auditByHand looks for the header by its ID with SH still
        // 'F'.
        receipt.save(SaveMode::Button);
        if (first_.isEmpty())
            first_ = receipt.lines;
    }

private:
    AgreeingAsker asker_;
    QStringList drugs_;
    QString supplier_;
    Dataset first_;
    qint64 batch_;
};

// One transaction marks the header, writes supplier and price to each line's drug, adds a batch
// for each line and raises the partner's YINFYE by WJS.
void auditByHand(Bare& bare, const GoodsReceipt& receipt) {
    const RowView header = receipt.head();
    bare.begin();
    bare.run("update RKD_ZB set SH = 'T', SHR = ? where ID = ? and SH = 'F'",
             {FormDM->UserName, header.value("ID")});
    for (int i = 0; i < receipt.lines.count(); ++i) {
        const RowView line = receipt.lines.at(i);
        bare.run("update BM_YP set GHSBM = ?, GHSMC = ?, GZJ = ?, JJ = ? where BM = ?",
                 {header.value("DWBM"), header.value("DWMC"), line.value("DJ"), line.value("DJ"),
                  line.value("YPBM")});
        // A plain insert is enough because fill gives each receipt a new batch number. KCSL and
        // KYSL both start at the line's quantity.
        bare.run(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, SCRQ, YXQX, YXQZ, KCSL, KYSL, KCJE, CBJJ, "
            "HWBH, RKRQ, DWBM, DWMC, BZ) values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
            {receipt.stockDepartment(), line.value("CKBM"), line.value("CKMC"), line.value("YPBM"),
             line.value("SCPH"), line.value("SCRQ"), line.value("YXQX"), line.value("YXQZ"), line.value("SL"),
             line.value("SL"), line.value("JE"), line.value("DJ"), line.value("HWBH"), header.value("RQ"),
             header.value("DWBM"), header.value("DWMC"), line.value("BZ")});
    }
    bare.run("update BM_WLDW set YINFYE = YINFYE + ? where BM = ?",
             {header.value("WJS"), header.value("DWBM")});
    bare.commit();
}

Comparison compareSales(const AccountSet& set) {
    const QStringList drugs = bestStockedDrugs(500);
    Bare bare(set);
    AgreeingAsker asker;
    Sale byEngine, byHand;
    // Runs on through all sales, so no entry of the list is used twice: 41 rounds of two sales
    // with 5 lines need 410 of the 500 drugs asked for.
    int next = 0;
    const auto fill = [&](Sale& sale) {
        sale.options.atCounter = true;
        sale.startNew();
        for (int i = 0; i < 5; ++i)
            sale.enterDrug(drugs[next++], DrugEntry::Scanned, asker);
        payAll(sale, PaidBy::Cash);
    };
    // Each side posts a sale of its own, filled alike. The bare time includes fetching the
    // document number.
    return compare(
        40,
        [&] {
            fill(byEngine);
            fill(byHand);
            for (int i = 0; i < byHand.lines.count(); ++i)
                byHand.lines.at(i).set("XSCB", 1); // the engine finds it while it posts
        },
        [&] { byEngine.post(Posting::Audit, asker); },
        [&] { sellByHand(bare, byHand, NextDocumentNumber("XSD")); });
}

Comparison compareReceipts(const AccountSet& set) {
    Bare bare(set);
    Receipts receipts;
    GoodsReceipt byEngine, byHand;
    // With the rehearsal this makes 16 receipts, all filled and saved before the clock starts;
    // only the audits are timed.
    return compare(
        7,
        [&] {
            receipts.fill(byEngine);
            receipts.fill(byHand);
        },
        [&] { byEngine.write(Posting::Audit); }, [&] { auditByHand(bare, byHand); });
}

Comparison compareSummaries(const AccountSet& set) {
    Bare bare(set);
    ReportForm form(salesSummary());
    const QDate today = FormDM->BusinessDate;
    form.period()->setPeriod({today.addYears(-4), today});
    // The bare query ends before tomorrow, so sales at any hour of today are in it. Grouping by
    // the first ten characters of the time gives one row a day.
    return compare(
        3, [] {}, [&] { form.run(); },
        [&] {
            bare.run("select substr(cast(Z.RQ as text), 1, 10), sum(M.JE), sum(M.SE), sum(M.HJ), "
                     "sum(M.XSCB), sum(M.XSML) from XSD_ZB Z join XSD_MX M on M.ID = Z.ID "
                     "join BM_WLDW W on W.BM = Z.DWBM "
                     "where Z.SH = 'T' and Z.RQ >= ? and Z.RQ < ? group by 1",
                     {today.addYears(-4), today.addDays(1)});
        });
}

// The ratio is the engine's time over the bare one: 13 ms against 10 ms is 1.3 times.
void printRatio(const char* name, const Comparison& times, double limit) {
    print(name, times.engine / times.bare, limit, "times",
          QString("%1 ms, bare %2 ms").arg(times.engine, 0, 'f', 1).arg(times.bare, 0, 'f', 1));
}

void measure(const AccountSet& set) {
    // The summary goes first, before the other two add documents of their own.
    printRatio("sales summary over a million lines", compareSummaries(set), 1.3);
    printRatio("counter sale of 5 lines, saved and posted", compareSales(set), 2);
    printRatio("audit of a goods receipt of 500 lines", compareReceipts(set), 1.8);
}

const Measurement measurement("comparisons", measure);

} // namespace
