#pragma once
#include "counter/insurancerefund.h"
#include "sales/sale.h"

// Ends a counter sale: everything that could refuse it is checked and asked before the customer pays, and the
// sale is stored before that too, so that from then on neither goods nor money are forgotten. `pay` splits
// the amount due over the methods; false when the cashier gave up. Answers whether the sale was posted. If it
// wasn't, it waits for another try, here or from the list of held sales.
bool checkOut(Sale& sale, Asker& asker, const std::function<bool()>& pay);

// Ends a counter return. `refund` splits the amount over the methods, and asks the insurance for its part.
// The money is handed out last, so nothing is stored before the split is made; from then on the return waits
// for another try, while the insurance's trade is cancelled whenever it isn't posted.
bool takeBack(SalesReturn& goods, Asker& asker, const std::function<bool(InsuranceRefund&)>& refund);
