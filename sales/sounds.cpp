/*
 * Plays sound files one after the other without holding up the caller. PlaySounds makes a shared
 * queue on first use and adds to it; the queue's thread takes a file, plays it to its end and
 * comes back for the next. A mutex guards the list and the end flag, and a condition wakes the
 * thread when either changes.
 */
#include "sales/sounds.h"

#include <QAudioDevice>
#include <QCoreApplication>
#include <QEventLoop>
#include <QFile>
#include <QMediaDevices>
#include <QSoundEffect>
#include <QThread>
#include <QTimer>
#include <QUrl>

namespace {

std::unique_ptr<VoiceQueue> speaker;

// QSoundEffect reports through signals, so a local event loop runs in the calling thread until the
// sound stops or fails. The time limit below also cuts a sound that lasts longer than five
// seconds.
void playSound(const QString& file) {
    QEventLoop loop;
    QSoundEffect sound;
    QObject::connect(&sound, &QSoundEffect::playingChanged, &loop, [&] {
        if (!sound.isPlaying())
            loop.quit();
    });
    QObject::connect(&sound, &QSoundEffect::statusChanged, &loop, [&] {
        if (sound.status() == QSoundEffect::Error)
            loop.quit();
    });
    // A loudspeaker that is unplugged may never say that a sound has ended.
    QTimer::singleShot(5000, &loop, &QEventLoop::quit);
    sound.setSource(file.startsWith(':') ? QUrl("qrc" + file) : QUrl::fromLocalFile(file));
    sound.play();
    loop.exec();
}

} // namespace

void PlaySounds(const QStringList& files) {
    if (files.isEmpty() || QMediaDevices::defaultAudioOutput().isNull())
        return;
    if (!speaker) {
        speaker = std::make_unique<VoiceQueue>(playSound);
        // Runs while the application object is being destroyed, and waits there for the sound in
        // progress.
        qAddPostRoutine([] { speaker.reset(); }); // sounds need the application
    }
    speaker->add(files);
}

void PlayNotice(const QString& file) {
    // Without a speaker nothing can be waiting. A file that is already being played has left the
    // list, so it can be queued again.
    if (QFile::exists(file) && !(speaker && speaker->isWaiting(file)))
        PlaySounds({file});
}

VoiceQueue::VoiceQueue(Play play)
    : thread_(QThread::create([this, play] {
          for (QString file = next(); !file.isEmpty(); file = next())
              play(file);
      })) {
    // Started in the body, when thread_ is set; the mutex and the list are declared before it and
    // exist by then.
    thread_->start();
}

VoiceQueue::~VoiceQueue() {
    {
        const std::lock_guard lock(mutex_);
        ending_ = true;
    }
    changed_.notify_one();
    // The thread uses the members of this object, so it must have ended before they go.
    thread_->wait();
}

void VoiceQueue::add(const QStringList& files) {
    {
        const std::lock_guard lock(mutex_);
        waiting_ += files;
    }
    changed_.notify_one();
}

bool VoiceQueue::isWaiting(const QString& file) {
    const std::lock_guard lock(mutex_);
    return waiting_.contains(file);
}

QString VoiceQueue::next() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return ending_ || !waiting_.isEmpty(); });
    // The end goes before waiting files: with two still in the list, both are dropped. The empty
    // name stops the thread's loop.
    return ending_ ? QString() : waiting_.takeFirst();
}
