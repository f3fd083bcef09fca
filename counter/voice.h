#pragma once
#include <QStringList>

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

class QThread;

// Tells the customer an amount after a word ("总计", "收款", "找零"), from the recordings in the data
// folder's "Sound". Returns at once; announcements follow one another. Of 0 nothing is said.
void PlayVoice(const QString& word, double amount);

// The recordings that say it, as far as they are there.
QStringList recordingsOf(const QString& word, double amount);

// Plays files one after the other in a thread of its own.
class VoiceQueue {
public:
    using Play = std::function<void(const QString& file)>; // returns when the sound has ended
    explicit VoiceQueue(Play play);
    ~VoiceQueue(); // waits for the sound that is being played, not for the others
    void add(const QStringList& files);

private:
    QString next(); // waits for a file; "" at the end

    std::mutex mutex_;
    std::condition_variable changed_;
    QStringList waiting_;
    bool ending_ = false;
    std::unique_ptr<QThread> thread_;
};
