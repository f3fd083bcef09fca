#pragma once
#include "core/data/failure.h"

// What the user is told when an action refuses; "" when it goes through.
template <class Action> QString refusalOf(Action&& action) {
    try {
        action();
        return {};
    } catch (const Failure& failure) {
        return failure.text();
    }
}
