#pragma once

// Called before each statement and while many rows are read, so that a program with windows can show that it
// is working.
inline void (*databasePulse)() = nullptr;
