#pragma once
#include "core/rules/periods.h"

#include <QHash>

// Documents and records name people as they were called then; a name stays with whoever had it.
Condition isNameOf(const QString& column, const QString& employee);
bool isOwnName(const QString& name);
// The documents ("Z") whose money he took or paid out, also when somebody else has corrected them.
Condition takenBy(const QString& employee);
bool hasMoneyToHandOver(const QString& employee);

// What the records of a table are called today, for sums over documents of different times. A name that the
// record never had stays: many are sold to under the code of passers-by.
class PresentNames {
public:
    explicit PresentNames(const QString& table); // without a table every name stays
    QString of(const QString& name, const QString& code = {}) const;

private:
    QHash<QString, QString> names_;
};
