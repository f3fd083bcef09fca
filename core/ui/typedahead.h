#pragma once
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QObject>
#include <QTimer>

#include <memory>
#include <vector>

class QWidget;
class QWindow;

// What is typed while the program works, or while a window opens or closes, is for whatever the user gets
// next. Qt would drop it: a key goes to the window that had the keyboard when it came out of the queue, and
// that one is locked by now, or gone.
class TypedAhead : public QObject {
public:
    using Keys = std::vector<std::unique_ptr<QKeyEvent>>;

    static TypedAhead& watch(); // from the start on

    // Shows a dialog. What is typed from now on is for it, and what has been typed, too.
    void show(QWidget* dialog);
    // The desktop gives a window the keyboard a moment after it was shown, or has come to light again.
    void awaitKeyboard(const QWidget* window);
    // What has been typed until now, for who must look at it first; the rest goes on with passOn.
    Keys take();
    bool isPassingOn() const { return soon_.isActive(); } // keys that the user has pressed come in a moment
    void passOn(const Keys& keys, QWindow* window);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    TypedAhead();
    void keep(bool isKeeping);
    void passOnSoon();

    Keys keys_; // that no window could take
    QTimer soon_;
    QElapsedTimer sinceKept_;
    bool isKeeping_ = false, isOpening_ = false;
};
