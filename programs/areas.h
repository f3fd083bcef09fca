#pragma once

// Enters the windows of all areas in the one table. Both programs call it first.
void registerAreas();
