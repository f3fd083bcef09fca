/*
 * Offers the voucher window without showing the classes behind it.
 */
#pragma once

class QWidget;

QWidget* cashVoucherWindow(QWidget* parent); // TFormDJQ_Main
