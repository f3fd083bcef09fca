#pragma once
#include <QList>
#include <QVariant>

#include <functional>

// In the place of a value that the sheet doesn't have: an error, or a formula that nobody has computed yet.
struct CellFault {
    QString text;
    bool operator==(const CellFault&) const = default;
};

struct ExcelSheet {
    QString name;
    // From the sheet's first row on. A row ends with its last filled cell. Cells hold texts, whole numbers
    // (qint64), other numbers, flags, QDate, QTime, QDateTime, CellFault or nothing. Numbers that are shown
    // as "13%" or "000123" are such texts. A text merged over several rows stands in each of them.
    QList<QVariantList> rows;
    int hidden = 0; // filtered rows, whose cells are left out
};

// Told how much has been read; answers false to stop.
using ReadProgress = std::function<bool(int percent)>;

// Reads .xls and .xlsx, whatever the file's name ends with. No sheets when the progress said stop.
QList<ExcelSheet> readExcel(const QString& path, const ReadProgress& progress = {});
