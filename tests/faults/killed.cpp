#include "tests/faults/pharmacy.h"

#include <QProcess>
#include <QRandomGenerator>
#include <QThread>

namespace {

// Receives, sells, takes back and undoes without a rest.
class Busy {
public:
    explicit Busy(quint32 seed) : random_(seed) {}

    void step() {
        const int what = below(3);
        if (what == 0)
            receive();
        else if (what == 1)
            sell();
        else
            takeBack();
    }

private:
    int below(int limit) { return int(random_.bounded(limit)); }

    void receive() {
        GoodsReceipt receipt;
        begin(receipt, asker_);
        for (int packs = 1 + below(3); packs > 0; --packs)
            receipt.enterScan(QString("8123456%1").arg(random_.generate(), 13, 10, QChar('0')), asker_);
        receipt.enterScan("6901", asker_);
        for (int i = 0; i < receipt.lines.count(); ++i) {
            const Row line = receipt.lines.at(i);
            line.set("SCPH", line.text("YPBM") == "A1" ? "B1" : "C1");
            receipt.cellChanged(line, "SCPH");
            line.set("DJ", 3);
            receipt.cellChanged(line, "DJ");
        }
        post(receipt);
    }
    void sell() {
        Sale sale;
        sale.startNew();
        fill(sale);
        sale.head().set("SK", sale.head().number("YJS") / (1 + below(2)));
        sale.fieldChanged("SK");
        post(sale);
    }
    void takeBack() {
        SalesReturn back;
        back.startNew();
        fill(back);
        for (int i = 0; i < back.lines.count(); ++i)
            if (const Row line = back.lines.at(i); line.text("CB") == "A")
                line.set("SCPH", line.text("YPBM") == "A1" ? "B2" : "C2");
        post(back);
    }
    void fill(SalesDocument& document) {
        document.enterPartner(below(2) ? "30001" : "20001", false, asker_);
        for (const char* code : {"6901", "6902", "6903"})
            if (below(3))
                document.enterScan(code, asker_);
        document.enterScan("6903", asker_);
    }
    void post(Document& document) {
        document.post(Posting::Audit, asker_);
        if (below(3) == 0)
            document.post(Posting::Unaudit, asker_);
    }

    QRandomGenerator random_;
    ScriptedAsker asker_;
};

const Worker busy("busy", [](const QStringList& words) {
    const Workstation workstation(words);
    Busy hands(words[3].toUInt());
    for (;;) {
        const QString refusal = refusalOf([&] { hands.step(); });
        std::puts(refusal.isEmpty() ? "done" : qPrintable(refusal.simplified()));
        std::fflush(stdout);
    }
    return QString();
});

using Killed = Pharmacy;
INSTANTIATE_ON_BOTH(Killed);

TEST_P(Killed, LeavesEveryDocumentPostedOnceOrNotAtAll) {
    QRandomGenerator random(20261226);
    int done = 0;
    QStringList refusals;
    for (int round = 0; round < 6; ++round) {
        std::vector<std::unique_ptr<QProcess>> processes;
        for (int i = 1; i <= 3; ++i)
            processes.push_back(busy.start(addressOf(run->set)
                                           << QString("000%1").arg(i) << QString::number(random.generate())));
        for (const auto& process : processes) {
            for (int steps = 3 + int(random.bounded(10)); steps > 0;) {
                if (!process->canReadLine() && !process->waitForReadyRead(60'000))
                    FAIL() << "a workstation stands still";
                while (process->canReadLine()) {
                    const QString answer = QString::fromUtf8(process->readLine()).trimmed();
                    --steps;
                    ++done;
                    if (answer != "done" && !answer.contains("将为负数") &&
                        !answer.contains("无符合条件的药品"))
                        refusals << answer;
                }
            }
            QThread::usleep(random.bounded(8000)); // anywhere within a step
            process->kill();
        }
        for (const auto& process : processes)
            process->waitForFinished();
        expectSoundBooks();
    }
    EXPECT_EQ(refusals, QStringList());
    EXPECT_GT(done, 60);
    for (const char* kind : {"XSD", "XTD", "RKD"})
        EXPECT_GT(count(QString(kind) + "_ZB where SH = 'T'"), 3) << kind;
    EXPECT_GT(count("JG_JGDTB where SH = 'T'"), 3);
}

} // namespace
