#pragma once
class QWidget;

// TFormZL_DWLB, opened at one kind of partner: 1 suppliers, 2 customers, 3 members, 4 walk-in customers.
QWidget* partnerCategories(QWidget* parent, int partnerKind = 1);

// Enters the small code tables in the program's table of windows.
void registerCodeWindows();
