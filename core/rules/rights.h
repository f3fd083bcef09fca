#pragma once
#include "core/data/column.h"

class Dataset;

// Keys stand in single quotes in the user's rights: 'QT_XS' is not found in a text that holds only 'QT_XSMX'.
bool holdsRight(const QString& rights, const QString& key);
bool mayHandOver(const QString& menuRights); // a shift, at the till or in the office

// The user's other rights, as "SEE_CB". Runs no query, so that grids and searches can ask each time.
bool hasOtherRight(const QString& key);
// Asked by what shows, prints, exports, imports or enters any column, so that no window has to.
bool maySee(const Column& column);
bool mayChange(const Column& column);
QString changeRefusal(const Column& column); // "" when he may
// Lists leave suppliers and members out for who may not see them. Documents and registers name their own.
Dataset namingPartners(Dataset rows);
// For lists in which some partners are hidden and others aren't: what a query says about the partner of the
// headers Z of a table, empty for those whom the user may not see.
QString ofSeenPartner(const QString& table, const QString& value = "Z.DWMC");

// These answer "" when the user may, else the refusal to show.
QString menuRefusal(const QString& key, const QString& title);
QString tillRefusal(const QString& key, const QString& title); // for functions of the till's launcher
QString otherRefusal(const QString& key);
// Rights, and what lets somebody log in or sign, are given by who may do so at this moment, whatever was
// allowed when his window opened.
QString givingRefusal();
void requireGiver(); // throws it
// Actions: "See", "Add", "Delete", "Export", "Print", "OK", "Not OK". The code is cut at its first "_".
QString documentRefusal(const QString& code, const QString& action);

bool hasDepartment(const QString& code);
// A condition on a department column that holds the user to his departments: "", or the connective with it.
QString DeptRightCondition(const QString& column, const QString& connective);
