#pragma once
#include "reports/sumsheet.h"

// Lists of documents of several kinds. SORT is a kind's rank among those of one day, LX its title.

// Date, kind and number, and then these.
QList<GridColumn> documentColumns(const QList<GridColumn>& more);
// Unlike emptyRows() it goes by no field's usual meaning: here LX is a text and JS an amount.
Dataset emptyMoneyRows(const QList<GridColumn>& columns);

// Adds what the query finds, by the names of its columns. Rows without a title keep the DJLX that they bring.
void addDocuments(Dataset& rows, int rank, const QString& title, const QString& select,
                  const Condition& where, const QString& behind = {});
void sortByDate(Dataset& rows);

// What has come onto members' cards with a workbook and no document; of one of them, or of all.
double broughtOnCards(const QString& member);
