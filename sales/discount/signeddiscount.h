#pragma once
#include "masterdata/lookup/codename.h"

class QWidget;
class Sale;

// Stores a saved sale with the prices that it has now, under the name of the manager who allows them.
void signDiscount(Sale& sale, const CodeName& signer);
// Lets him change them and sign. Afterwards the sale is as it is stored.
void askForSignedDiscount(QWidget* owner, Sale& sale); // TFormXS_QDYH
