#pragma once
#include "core/rules/accountsets.h"

// An account set as a busy pharmacy has it after two years: 50,000 drugs, 50,000 members, 100,000 batches in
// stock and 1,000,000 sold lines, with the receipts they came from, on top of the demonstration data. The
// last year also has orders, payments, returns and vouchers. Stock is what was received less what was sold,
// and members' totals are what they bought. Every run makes the same rows, counted back from today. A
// server's database that holds it already is only listed.
AccountSet makeLargeAccountSet(NewAccountSet wanted);
