/*
 * Checks how an amount becomes a list of recordings, and how queued recordings are played in turn.
 * The first test lays a few words in a temporary folder and reads back which files are chosen. The
 * second gives the queue a player that waits on semaphores, so the test decides when each
 * recording ends.
 */
#include "counter/voice.h"
#include "sales/sounds.h"
#include "tests/support/standins.h"

#include <QSemaphore>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

TEST(Voice, AmountsAreSpelledFromTheRecordingsThatAreThere) {
    QTemporaryDir folder;
    TFormDM context(folder.path());
    QDir(folder.path()).mkdir("Sound");
    for (const char* word : {"找零", "负", "壹", "拾", "元", "整"})
        writeFile(folder.filePath("Sound/") + word + ".wav", "x");
    auto spoken = [](const QString& word, double amount) {
        QString words;
        for (const QString& file : recordingsOf(word, amount))
            words += QFileInfo(file).completeBaseName() + ' ';
        return words;
    };
    EXPECT_EQ(spoken("找零", 10), "找零 壹 拾 元 整 ");
    EXPECT_EQ(spoken("总计", -11.5), "负 壹 拾 壹 元 整 "); // nobody recorded the word, 伍 and 角
    EXPECT_EQ(spoken("找零", 0), "");
}

TEST(Voice, AnnouncementsFollowOneAnotherAndEndWithTheProgram) {
    QStringList played;
    QSemaphore started, ended;
    auto queue = std::make_unique<VoiceQueue>([&](const QString& file) {
        played << file;
        started.release();
        ended.acquire();
    });
    queue->add({"1", "2"});
    queue->add({"3", "4"});
    for (int i = 0; i < 2; ++i) {
        started.acquire();
        ended.release();
    }
    started.acquire(); // "3" is being played
    // Permits in plenty, so that no player is left waiting while the queue is destroyed; whether
    // "4" still plays is left open.
    ended.release(100);
    queue.reset();
    EXPECT_EQ(played.mid(0, 3), (QStringList{"1", "2", "3"}));
}

} // namespace
