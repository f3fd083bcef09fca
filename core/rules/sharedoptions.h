#pragma once

class Dataset;

// Stores what was changed in the row of the account set's options; it holds at once.
void storeSharedOptions(Dataset& options);
