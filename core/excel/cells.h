#pragma once
#include "core/excel/excelreader.h"

// Thrown when the progress said stop; readExcel() catches it.
struct ReadStopped {};

// Takes the cells that the readers of both formats find. Its limits lie far above any sheet that people
// import: they stop files made to exhaust memory or time.
class SheetCollector {
public:
    SheetCollector(qint64 fileSize, const ReadProgress& progress);

    void expect(qint64 bytes); // before so much is read
    void beginSheet(const QString& name);
    void store(int row, int column, const QVariant& value);
    void progress(double part) const; // 0 to 1
    QList<ExcelSheet> sheets() const { return sheets_; }

private:
    const ReadProgress& progress_;
    QList<ExcelSheet> sheets_;
    qint64 bytesLeft_;
    qint64 rows_ = 0;
    qint64 cells_ = 0;
};

void refuseAbove(qint64 limit, qint64 amount);

QVariant numberCell(double number);
QVariant momentCell(double serial, bool countsFrom1904);
bool isDateFormat(int id, QString code);

// Their failures name the reason only.
void readXlsx(const QString& path, SheetCollector& sheets);
void readXls(const QByteArray& file, SheetCollector& sheets);
