/*
 * Loads a month as one row for each day, takes what is typed and stores it, with opened_ as the
 * snapshot that tells changes. Days missing in the database are added in memory only, so a first
 * save may meet days stored by somebody else meanwhile. save merges the two inside its
 * transaction.
 */
#include "gsp/registers/climatemonth.h"

#include "core/rules/context.h"

ClimateMonth::ClimateMonth() : rows(Dataset::ofTable("GSP_WSDJLB")), opened_(rows) {}

void ClimateMonth::open(const QString& department, int year, int month) {
    Dataset days;
    days.open(*FormDM->MainConnection, "GSP_WSDJLB", "BMBM = ? and N = ? and Y = ?",
              {department, year, month}, "R");
    // Stored days are taken to run from 1 without gaps: with none stored, February 2024 gets 29
    // new rows, with 28 only the 29th.
    for (int day = days.count() + 1; day <= QDate(year, month, 1).daysInMonth(); ++day) {
        const Row row = days.append();
        row.set("BMBM", department);
        row.set("N", year);
        row.set("Y", month);
        row.set("R", day);
    }
    const QDate today = FormDM->BusinessDate;
    days.setCurrent(days.at(today.year() == year && today.month() == month ? today.day() - 1 : 0));
    rows = days;
    opened_ = days;
    department_ = department;
    year_ = year;
    month_ = month;
}

void ClimateMonth::checkEntry(const RowView& day, const QString& text) const {
    const bool empties = text.isEmpty() || text == "F";
    if (!empties && QDate(year_, month_, day.integer("R")) > FormDM->BusinessDate)
        throw Failure("[日期]不能晚于今天！");
}

void ClimateMonth::entered(const Row& day, const QString& field) {
    // SW_KN_WD gives SW_JLR. A recorder already named is kept.
    const QString recorder = field.left(3) + "JLR";
    if (field != recorder && day.isEmpty(recorder))
        day.set(recorder, FormDM->UserName);
}

// Another workstation may have begun the same month: the entries then go into its days.
void ClimateMonth::joinStoredDays(Database& database) {
    // A stored first row means that the month was read from the database and not begun here.
    if (rows.isEmpty() || !rows.at(0).isNew())
        return;
    Dataset stored;
    stored.open(database, "GSP_WSDJLB", "BMBM = ? and N = ? and Y = ?", {department_, year_, month_}, "R");
    if (stored.isEmpty())
        return;
    for (int i = 0; i < rows.count(); ++i) {
        const RowView mine = rows.at(i), blank = opened_.find({{"R", mine.value("R")}});
        const Row day = stored.find({{"R", mine.value("R")}});
        if (!day) {
            stored.append().copyFrom(mine);
            continue;
        }
        for (const Column& column : rows.columns()) {
            const QString entry = mine.text(column.name), theirs = day.text(column.name),
                          none = blank.text(column.name);
            // An entry is compared with the blank day and the stored one: 20 against blank goes
            // in, blank against 22 leaves 22, 20 against 22 is refused. Recorders are compared
            // likewise.
            if (entry == none || entry == theirs)
                continue;
            if (theirs != none)
                throw Failure(QString("%1日的[%2]已被其他用户填写！")
                                  .arg(mine.text("R"), QString(column.caption).remove('|')));
            day.set(column.name, mine.value(column.name));
        }
    }
    stored.setCurrent(stored.find({{"R", rows.current().value("R")}}));
    rows = stored;
}

void ClimateMonth::save() {
    FormDM->MainConnection->write([this](Transaction& transaction) {
        transaction.protect(rows);
        joinStoredDays(transaction.database());
        rows.apply(transaction);
    });
    // Reached only after the write: a failed one leaves opened_ as it was.
    opened_ = rows;
}

void ClimateMonth::remove() {
    FormDM->MainConnection->write([this](Transaction& transaction) {
        transaction.database().execute("delete from GSP_WSDJLB where BMBM = ? and N = ? and Y = ?",
                                       {department_, year_, month_});
    });
    open(department_, year_, month_);
}
