#pragma once
#include <QHash>
#include <QVariant>

struct Column;
class DataGrid;
class QWidget;
struct QualityRecordKind;

// A register on its way to paper.
struct QualityPrint {
    const DataGrid& grid;
    QString caption;
    QString report;                      // code of its print formats; none: it is printed as a table
    QString pageHeader = {};             // of the table
    QHash<QString, QVariant> named = {}; // what formats can ask for besides the records
};
// Signed or written on the paper: such a column is printed though nothing stands in it.
bool isFilledByHand(const Column& column);
void printRegister(QWidget* owner, const QualityPrint& print);
void exportRegister(QWidget* owner, const QualityPrint& print);
void designRegister(QWidget* owner, const QualityPrint& print);

// Lets the format of this code show what the kind's dialog shows: a notice by itself, other records as their
// list found them.
void printAsForm(const QString& report, const QualityRecordKind& kind);
