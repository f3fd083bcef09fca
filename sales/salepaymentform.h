#pragma once
#include "sales/salepayment.h"

class QWidget;

// Asks what became of money that was asked for without an answer. False while nobody knows.
bool AskAboutRequest(QWidget* owner, SalePayment& payment);

// Lets the cashier split the amount due; a posted sale only shows how it was paid. Each change of what was
// received is told to `showReceived`. False when the cashier gave up: the sale then has no payment but what
// was collected for good.
bool AssignSalePayment(QWidget* owner, SalePayment& payment,
                       const std::function<void(double received)>& showReceived = {}); // TFormAssignJE2
