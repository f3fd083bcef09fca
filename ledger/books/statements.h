#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

// A statement is its definition with the amounts filled in. They are never stored.

// The lines of "GG_LRB" or "GG_ZCFZB" without amounts.
Dataset statementLines(const QString& table);

// Lists the accounts that have moved in the year, but are in no line.
Dataset incomeStatement(const Period& period, QStringList* leftOut = nullptr);
// What keeps the two sides of a balance sheet from being equal.
struct SheetGaps {
    double profit = 0;    // not carried forward yet
    double opened = 0;    // income and expenses of the opening accounts, which never are
    double opening = 0;   // of the opening accounts, which needn't balance
    double yearStart = 0; // of what they were when the year began
    QStringList accounts; // with a balance, but in no line
    QStringList lines;    // with an amount, but in no total
};
Dataset balanceSheet(const QDate& day, SheetGaps* gaps = nullptr);

// The line numbers of "H1+H2-H5", negative where they are subtracted. A Failure names the line.
QList<int> formulaTerms(const RowView& row, const QString& half);
