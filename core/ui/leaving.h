#pragma once
#include <functional>

class ChoiceBox;
class QLineEdit;
class QString;
class QWidget;

// Runs when a text has been entered or left for another box, but not for whoever closes the window over it.
void whenEntered(QLineEdit* box, const std::function<void()>& run);

// For Enter, true once the user has been told: behind a text that no place took, unless it was a slip of one
// key, or behind one that no choice of the list begins with.
bool tellLost(QWidget* owner, const QString& typed);
// Empty beside a box for a password: it may be one.
QString quoted(const QWidget* owner, const QString& typed);
bool tellUnknown(ChoiceBox* list);

// How many messages there have been, for who only learns in this way that somebody else refused something.
int shownMessages();

// While there is one, nobody is told or asked anything, as if he had closed each box at once.
class Silence {
public:
    Silence() { ++count_; }
    ~Silence() { --count_; }
    Silence(const Silence&) = delete;
    static bool isKept() { return count_ > 0; }

private:
    static inline int count_ = 0;
};
