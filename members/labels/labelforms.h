/*
 * Makes the windows for printing bar-code labels and price tags.
 */
#pragma once

class QWidget;

QWidget* barCodeLabelWindow(QWidget* parent); // TFormPrintTM
QWidget* priceTagWindow(QWidget* parent);     // TFormPrintJQ
