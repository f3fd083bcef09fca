#pragma once

// The functions of the till's launcher, as entries of the one table of windows. The back office enters them
// too: its permission editor grants their rights.
void registerTillFunctions();
