#pragma once
#include <QElapsedTimer>

#include <algorithm>
#include <functional>
#include <limits>

// Milliseconds of the fastest of three tries: a busy machine delays one of them, a slow program all.
inline qint64 fastest(const std::function<void()>& act, const std::function<void()>& undo = {}) {
    qint64 best = std::numeric_limits<qint64>::max();
    for (int tries = 0; tries < 3; ++tries) {
        if (tries > 0 && undo)
            undo();
        QElapsedTimer timer;
        timer.start();
        act();
        best = std::min(best, timer.elapsed());
    }
    return best;
}
