#pragma once
#include "core/data/dataset.h"

// Temperature and humidity of a department, twice a day through one month: a row for each day.
class ClimateMonth {
public:
    ClimateMonth();

    Dataset rows;
    const QString& department() const { return department_; }
    int year() const { return year_; }
    int month() const { return month_; }
    bool isOpen() const { return month_ > 0; }
    bool isChanged() const { return !rows.sameRows(opened_); } // since it was opened or saved

    // A month that nobody has written in yet has its days all the same.
    void open(const QString& department, int year, int month);
    // Nobody has read a thermometer of tomorrow. What stands there by mistake may be emptied.
    void checkEntry(const RowView& day, const QString& text) const;
    // Who writes into half a day first is its recorder.
    void entered(const Row& day, const QString& field);
    void save();
    void remove(); // the month's records; its days are empty again

private:
    void joinStoredDays(Database& database);

    QString department_;
    int year_ = 0, month_ = 0;
    Dataset opened_;
};
