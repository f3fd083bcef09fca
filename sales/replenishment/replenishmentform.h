#pragma once
#include <QString>

class DepartmentDocument;
class QWidget;

// The window is modal. This shows the document that the workstation collects drugs in, or begins one.
void showKeptReplenishment(QWidget* owner);
void showReplenishment(QWidget* owner, const QString& number);
// The one that was made from an audited sales order, else a new one with its shortfall.
void showReplenishmentOf(QWidget* owner, const DepartmentDocument& order);
