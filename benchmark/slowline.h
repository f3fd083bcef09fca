#pragma once
#include "core/data/database.h"

#include <QThread>

#include <atomic>

// A line to a server far away: whoever asks it something waits so long for the answer, even for a short one.
class SlowLine {
public:
    SlowLine(const ServerAddress& server, std::chrono::milliseconds thereAndBack);
    ~SlowLine();

    ServerAddress address() const { return address_; } // of its near end
    int questions() const { return questions_; }       // that waited for an answer

private:
    ServerAddress address_;
    std::atomic<int> questions_ = 0;
    QThread thread_;
    QObject* inThread_ = new QObject;
};
