#include "counter/voice.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"

#include <QAudioDevice>
#include <QCoreApplication>
#include <QEventLoop>
#include <QMediaDevices>
#include <QSoundEffect>
#include <QThread>
#include <QTimer>
#include <QUrl>

namespace {

std::unique_ptr<VoiceQueue> speaker;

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
    sound.setSource(QUrl::fromLocalFile(file));
    sound.play();
    loop.exec();
}

} // namespace

QStringList recordingsOf(const QString& word, double amount) {
    if (amount == 0)
        return {};
    QStringList words{word};
    for (const QChar numeral : AmountInWords(amount))
        words << QString(numeral);
    QStringList files;
    for (const QString& each : words)
        if (const QString file = FormDM->DataFolder + "/Sound/" + each + ".wav"; QFile::exists(file))
            files << file;
    return files;
}

void PlayVoice(const QString& word, double amount) {
    const QStringList files = recordingsOf(word, amount);
    if (files.isEmpty() || QMediaDevices::defaultAudioOutput().isNull())
        return;
    if (!speaker) {
        speaker = std::make_unique<VoiceQueue>(playSound);
        qAddPostRoutine([] { speaker.reset(); }); // sounds need the application
    }
    speaker->add(files);
}

VoiceQueue::VoiceQueue(Play play)
    : thread_(QThread::create([this, play] {
          for (QString file = next(); !file.isEmpty(); file = next())
              play(file);
      })) {
    thread_->start();
}

VoiceQueue::~VoiceQueue() {
    {
        const std::lock_guard lock(mutex_);
        ending_ = true;
    }
    changed_.notify_one();
    thread_->wait();
}

void VoiceQueue::add(const QStringList& files) {
    {
        const std::lock_guard lock(mutex_);
        waiting_ += files;
    }
    changed_.notify_one();
}

QString VoiceQueue::next() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return ending_ || !waiting_.isEmpty(); });
    return ending_ ? QString() : waiting_.takeFirst();
}
