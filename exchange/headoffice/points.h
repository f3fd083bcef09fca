#pragma once
#include "exchange/headoffice/side.h"

// Once a store's sales are booked: refuses them when a member has redeemed points that he can't have had.
// That can't be told sale by sale: returns follow in a table of their own, and the sales of one day needn't
// be numbered in the order in which they were made.
void requireRedeemedPoints(ExchangeSide& store, ExchangeSide& headOffice, const QList<Row>& sales);
