#pragma once
#include "reportframe/reportform.h"

ReportDefinition assetList();    // TFormFA_List
ReportDefinition assetChanges(); // TFormFA_Changes

// What cards and filters offer.
QList<Choice> assetCategories();
QStringList useStates();
QStringList usingDepartments(); // by name

// "Code=资产编号 Name": each with the catalogue's title unless it is given one.
QList<GridColumn> assetColumns(const QString& table, const QString& fields);
bool containsText(const RowView& row, const QStringList& fields, const QString& text);
