#pragma once
#include <QString>

// Keys stand in single quotes in the user's rights: 'QT_XS' is not found in a text that holds only 'QT_XSMX'.
bool holdsRight(const QString& rights, const QString& key);

// The user's other rights, as "SEE_CB". Runs no query, so that grids and searches can ask each time.
bool hasOtherRight(const QString& key);
// Whether a column holds cost: the usual ones do, and those that a document names, written "[DJ][JE]".
bool isCostColumn(const QString& column, const QString& costColumns = {});

// These answer "" when the user may, else the refusal to show.
QString menuRefusal(const QString& key, const QString& title);
QString tillRefusal(const QString& key, const QString& title); // for functions of the till's launcher
QString otherRefusal(const QString& key);
// Actions: "See", "Add", "Delete", "Export", "Print", "OK", "Not OK". The code is cut at its first "_".
QString documentRefusal(const QString& code, const QString& action);

// A condition on a department column that holds the user to his departments: "", or the connective with it.
QString DeptRightCondition(const QString& column, const QString& connective);
