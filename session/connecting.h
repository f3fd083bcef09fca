#pragma once
#include "core/data/database.h"

#include <QObject>

#include <functional>

// Tries a server while the window stays alive; one that can't be reached costs seconds. `done` gets the
// reason of a failure, or an empty text. Deleting the answered object gives the attempt up.
QObject* tryServer(const ServerAddress& address, QObject* owner,
                   const std::function<void(const QString& failure)>& done);
