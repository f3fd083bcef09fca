#pragma once
#include "sales/sale.h"

// Ends a counter sale: everything that could refuse it is checked and asked before the customer pays, and the
// sale is stored before that too, so that from then on neither goods nor money are forgotten. `pay` splits
// the amount due over the methods; false when the cashier gave up. Answers whether the sale was posted. If it
// wasn't, it waits for another try, here or from the list of held sales.
bool checkOut(Sale& sale, Asker& asker, const std::function<bool()>& pay);
