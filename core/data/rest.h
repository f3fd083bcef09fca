#pragma once
#include "core/data/failure.h"

#include <QDeadlineTimer>

// Thrown in the place of asking a service that didn't answer a moment ago. Those for whom it isn't vital go
// on without a word: the user has been told.
class Resting : public Failure {
public:
    using Failure::Failure;
};

// One service or device that people wait for. When asking it ends with the given Failure, it isn't asked
// again for a minute.
template <class Silence = Failure> class Rests {
public:
    template <class Ask> auto ask(const Ask& ask) -> decltype(ask()) {
        if (!rest_.hasExpired())
            throw Resting(reason_);
        try {
            return ask();
        } catch (const Silence& silence) {
            rest_.setRemainingTime(std::chrono::minutes(1));
            reason_ = silence.text();
            throw;
        }
    }

private:
    QDeadlineTimer rest_{0};
    QString reason_;
};
