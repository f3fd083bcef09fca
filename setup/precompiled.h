#pragma once
// What nearly every file includes; changing it rebuilds everything.
#include <QtCore>
#include <QtGui>
#include <QtSql>
#include <QtWidgets>

#include <functional>
#include <memory>
#include <optional>
#include <vector>
