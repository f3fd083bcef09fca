#pragma once
#include "core/print/pages.h"

class QWidget;

struct TablePrint {
    QString title = {};
    QString pageHeader = {}, pageFooter = {}; // the page's number follows the footer
    int paper = 9;                            // 9 is A4, 8 is A3
    bool landscape = false;
    int titleAlign = 1;                // 0 left, 1 centred
    QList<Column> columns = {};        // those to print; without any, all that have a caption
    QHash<QString, int> decimals = {}; // of fields that the account set gives none
    // Columns that somebody fills in on the paper stay, though they are empty.
    std::function<bool(const Column&)> isFilledByHand = {};
};

// Shows the dataset's rows as a table, ready to be printed.
void PrintDataSet(QWidget* owner, const Dataset& dataset, const TablePrint& print);

std::unique_ptr<Pages> layOutTable(const Dataset& dataset, const TablePrint& print);
