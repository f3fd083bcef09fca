#pragma once

// Enters the windows of this area in the program's table. Called once at start-up.
void registerMasterdataWindows();
