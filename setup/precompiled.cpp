#include "setup/precompiled.h"
