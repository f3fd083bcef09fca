#pragma once
#include <QStringList>

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

class QThread;

// Both return at once; sounds follow one another.
void PlaySounds(const QStringList& files);
void PlayNotice(const QString& file); // unless it is missing, or still waits to be played

// Plays files one after the other in a thread of its own.
class VoiceQueue {
public:
    using Play = std::function<void(const QString& file)>; // returns when the sound has ended
    explicit VoiceQueue(Play play);
    ~VoiceQueue(); // waits for the sound that is being played, not for the others
    void add(const QStringList& files);
    bool isWaiting(const QString& file);

private:
    QString next(); // waits for a file; "" at the end

    std::mutex mutex_;
    std::condition_variable changed_;
    QStringList waiting_;
    bool ending_ = false;
    std::unique_ptr<QThread> thread_;
};
