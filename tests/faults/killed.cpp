/*
 * Kills working processes at random moments and checks that the books still agree. Each process
 * runs the steps in a circle and prints a line after each, from which the test knows that it is
 * alive and how far it got. After a random number of lines all three are killed, the server is
 * awaited and the books are examined, six times over. In the end each kind of document must have
 * been posted at least once.
 */
#include "tests/faults/pharmacy.h"

#include <QProcess>

namespace {

const QStringList steps = {
    "RKD", "XSD at the counter", "undo", "DBD", "PDD", "XTD", "undo", "CZD", "XSD", "SKD", "THD", "HXD",
    "undo"};

// Works without a rest, and says after each step whether the database failed.
const Worker busy("busy", [](const QStringList& words) {
    const Workstation workstation(words);
    Hands hands(words[3].toUInt());
    // Starts anywhere in the circle, so the three are usually busy with different documents.
    for (int step = hands.any(0, 99);; ++step) {
        const QString failure = refusalOf([&] { hands.attempt(business(steps[step % steps.size()]).run); });
        std::puts(failure.isEmpty() ? "done" : qPrintable(failure.simplified()));
        // Output to a pipe is held back until a buffer is full; without this the test would wait
        // for lines already written.
        std::fflush(stdout);
    }
    return QString();
});

using Killed = Pharmacy;
INSTANTIATE_ON_BOTH(Killed);

TEST_P(Killed, LeavesEveryDocumentPostedOnceOrNotAtAll) {
    const QString began = FormDM->BusinessDate.toString(Qt::ISODate);
    QRandomGenerator random(20261226);
    for (int round = 0; round < 6; ++round) {
        std::vector<std::unique_ptr<QProcess>> processes;
        for (int i = 1; i <= 3; ++i)
            processes.push_back(busy.start(addressOf(run->set)
                                           << QString("000%1").arg(i) << QString::number(random.generate())));
        for (const auto& process : processes) {
            // Waits for 8 to 19 lines. Several may arrive at once and take the count below zero,
            // which ends the loop as well.
            for (int left = 8 + int(random.bounded(12)); left > 0;) {
                if (!process->canReadLine() && !process->waitForReadyRead(60'000))
                    FAIL() << "a workstation stands still";
                for (; process->canReadLine(); --left)
                    EXPECT_EQ(QString::fromUtf8(process->readLine()).trimmed(), "done");
            }
            QThread::usleep(random.bounded(8000)); // anywhere within a step
            process->kill();
        }
        for (const auto& process : processes)
            process->waitForFinished();
        awaitServer();
        expectSoundBooks();
    }
    // Without this the test would also pass if a step never got as far as posting.
    for (const QString kind : {"RKD", "THD", "XSD", "XTD", "DBD", "PDD", "CZD", "SKD", "HXD"})
        EXPECT_GT(count(kind + "_ZB where SH = 'T' and RQ >= '" + began + "'"), 0) << qPrintable(kind);
    EXPECT_GT(count("JG_JGDTB where SH = 'T' and CODE like '8123456%'"), 0);
}

} // namespace
