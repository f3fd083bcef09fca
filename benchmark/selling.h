/*
 * Declares a function that works on the caller's own sale.
 */
#pragma once
#include "sales/sale.h"

void payInCash(Sale& sale);
