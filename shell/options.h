#pragma once
#include "core/data/dataset.h"

struct Option;

// The options of the account set and of this workstation, while somebody changes them. They are known by
// their keys.
class Options {
public:
    Options();

    QString value(const QString& key) const { return values_.value(key); } // as it was read or entered
    void enter(const QString& key, const QString& value) { values_[key] = value; }
    bool isChanged() const { return values_ != read_; }

    void check() const;            // a CheckFailure for the first change that can't be
    QStringList questions() const; // before a change of what customers pay
    // Only what was changed: another workstation may have changed the rest.
    void save();

private:
    bool isChanged(const Option& option) const;
    QString read(const Option& option) const;
    void write(class Transaction& transaction, const Option& option);

    Dataset shared_; // the row of the account set
    QHash<QString, QString> read_, values_;
};
