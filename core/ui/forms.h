#pragma once
#include <QList>
#include <QSize>

class QFocusEvent;
class QKeyEvent;
class QWidget;

bool isEnter(const QKeyEvent& event); // either of the two keys
bool isText(const QKeyEvent& event);  // a key that writes something, and is no command
bool isAmount(const QString& typed);  // or the beginning of one
// Whether the user left the box for another, and didn't open its list, turn to another program or close the
// window.
bool isLeaving(const QWidget* box, const QFocusEvent& event);

// Enter goes to the next control of this window, and presses a button. Grids and FieldForm deal with Enter
// themselves; name the other boxes that do, such as one for bar codes.
void EnterAsTab(QWidget* window, const QList<QWidget*>& except = {});

// Where Enter leads from this control: the next one that not only the Tab key reaches.
void goOn(QWidget* from);

// Goes back to a box whose text was refused while the user was leaving it. The next text replaces the old
// one.
void focusAgain(QWidget* box);

// Stores what is being typed in this window, as leaving the box would. Toolbars and hot keys don't take the
// focus, so every command begins with it. False when the entry was refused.
bool finishEntry(QWidget* window);
// The same for whoever leaves the window: he wants no word about what can't be stored.
void finishSilently(QWidget* window);

// Lets a window scroll that needs more room than there is for it. Before it is shown.
void fitInto(QWidget* window, const QSize& room);

// Puts a window over the middle of its owner, or of the screen when it has none.
void centre(QWidget* window);
