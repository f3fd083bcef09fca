#pragma once
#include <QList>
#include <QVariant>

#include <functional>

struct ExcelSheet {
    QString name;
    // From the sheet's first row on. A row ends with its last filled cell. Cells hold texts, whole numbers
    // (qint64), other numbers, flags, QDate, QTime, QDateTime or nothing.
    QList<QVariantList> rows;
};

// Told how much has been read; answers false to stop.
using ReadProgress = std::function<bool(int percent)>;

// Reads .xls and .xlsx, whatever the file's name ends with. No sheets when the progress said stop.
QList<ExcelSheet> readExcel(const QString& path, const ReadProgress& progress = {});
