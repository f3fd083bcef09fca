#pragma once

// The demonstration pharmacy. Its base, in base/, is master data and the receipts that fill the shelves; its
// history is what the chapters in history/ tell, one for each area.
//
// Both functions fill the open account set, which must be new. Days count back from the database's today.

// The base alone: quickly made, and the same whatever the chapters tell.
void makeDemonstrationBase();
// Base and history together, in the order of their dates.
void makeDemonstration();
