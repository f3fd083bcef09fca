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
    void hideRow(int row); // before its cells
    void store(int row, int column, const QVariant& value);
    void merge(int firstRow, int lastRow, int column); // once all cells are stored
    void progress(double part) const;                  // 0 to 1
    QList<ExcelSheet> sheets() const { return sheets_; }

private:
    const ReadProgress& progress_;
    QList<ExcelSheet> sheets_;
    qint64 bytesLeft_;
    qint64 rows_ = 0;
    qint64 cells_ = 0;
    QSet<int> hidden_;
    int lastHidden_ = -1;
};

void refuseAbove(qint64 limit, qint64 amount);

// How a style shows numbers, as far as it changes what they say.
struct NumberStyle {
    explicit NumberStyle(int id = 0, QString code = {});
    QVariant cell(double number, bool countsFrom1904) const;

    bool isMoment, isMonth = false, isPercent = false; // a month alone is a moment, too
    int digits = 0;                                    // codes are filled up with zeros
};
CellFault notComputed();

// Their failures name the reason only.
void readXlsx(const QString& path, SheetCollector& sheets);
void readXls(const QByteArray& file, SheetCollector& sheets);
