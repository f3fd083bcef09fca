/*
 * Applies the changes inside a write transaction, then loads the options anew.
 */
#include "core/rules/sharedoptions.h"

#include "core/rules/context.h"

void storeSharedOptions(Dataset& options) {
    FormDM->MainConnection->write([&](Transaction& transaction) { options.apply(transaction); });
    FormDM->LoadOptions();
}
