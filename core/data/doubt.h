#pragma once
#include "core/data/failure.h"

// Marks a Failure whose step may have been done: only its answer was lost. Nobody is told that it failed, and
// it isn't offered again before somebody has looked.
class InDoubt {
protected:
    ~InDoubt() = default;
};

// A service or a device didn't say what became of a request.
class LostAnswer : public Failure, public InDoubt {
public:
    using Failure::Failure;
};

// The line to the database broke while something was being stored.
class LostCommit : public DatabaseFailure, public InDoubt {
public:
    explicit LostCommit(QString text) : DatabaseFailure(ConnectionLost, std::move(text)) {}
};

inline bool isInDoubt(const Failure& failure) {
    return dynamic_cast<const InDoubt*>(&failure);
}
