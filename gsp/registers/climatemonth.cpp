#include "gsp/registers/climatemonth.h"

#include "core/rules/context.h"

ClimateMonth::ClimateMonth() : rows(Dataset::ofTable("GSP_WSDJLB")), opened_(rows) {}

void ClimateMonth::open(const QString& department, int year, int month) {
    Dataset days;
    days.open(*FormDM->MainConnection, "GSP_WSDJLB", "BMBM = ? and N = ? and Y = ?",
              {department, year, month}, "R");
    for (int day = days.count() + 1; day <= QDate(year, month, 1).daysInMonth(); ++day) {
        const Row row = days.append();
        row.set("BMBM", department);
        row.set("N", year);
        row.set("Y", month);
        row.set("R", day);
    }
    days.setCurrent(days.at(0));
    rows = days;
    opened_ = days;
    department_ = department;
    year_ = year;
    month_ = month;
}

void ClimateMonth::entered(const Row& day, const QString& field) {
    const QString recorder = field.left(3) + "JLR";
    if (field != recorder && day.isEmpty(recorder))
        day.set(recorder, FormDM->UserName);
}

void ClimateMonth::save() {
    FormDM->MainConnection->write([this](Transaction& transaction) { rows.apply(transaction); });
    opened_ = rows;
}

void ClimateMonth::remove() {
    FormDM->MainConnection->write([this](Transaction& transaction) {
        transaction.database().execute("delete from GSP_WSDJLB where BMBM = ? and N = ? and Y = ?",
                                       {department_, year_, month_});
    });
    open(department_, year_, month_);
}
