#pragma once

class QWidget;

// Finds vouchers, to open them or their documents and to print one after the other.
QWidget* voucherQuery(QWidget* parent); // TFormZW_JzpzQuery
