/*
 * Gives access to the price window without showing its class.
 */
#pragma once

class QWidget;

QWidget* priceManager(QWidget* parent); // TFormPriceManager
