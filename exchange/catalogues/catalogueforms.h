/*
 * Gives callers the two catalogue windows as plain QWidgets, without their classes.
 */
#pragma once

class QWidget;

QWidget* wholesalerCatalogueWindow(QWidget* parent); // TFormSK_YPXX
QWidget* insuranceCatalogueWindow(QWidget* parent);  // TFormYB_YPXX
