#pragma once
struct Column;

// The characters that a column's values mostly take, on the screen and on paper.
int usualCharacters(const Column& column);
