#pragma once
#include <QHash>
#include <QVariant>

class DataGrid;
class QWidget;

// A register on its way to paper.
struct QualityPrint {
    const DataGrid& grid;
    QString caption;
    QString report;                      // code of its print formats; none: it is printed as a table
    QString costColumns = {};            // "[DJ][JE]"
    QString pageHeader = {};             // of the table
    QHash<QString, QVariant> named = {}; // what formats can ask for besides the records
};
void printRegister(QWidget* owner, const QualityPrint& print);
void designRegister(QWidget* owner, const QualityPrint& print);
