#pragma once
class QWidget;

// Enter goes to the next control of this window. Grids, buttons and FieldForm deal with Enter themselves; so
// does every control that accepts the key.
void EnterAsTab(QWidget* window);

// Stores what is being typed in this window, as leaving the box would. Toolbars and hot keys don't take the
// focus, so every command begins with it. False when the entry was refused.
bool finishEntry(QWidget* window);

enum class Place { Fill, Centre, Top, TopLeft };
// Puts a window over its owner, or over the screen when it has none.
void PlaceForm(QWidget* form, Place place);
