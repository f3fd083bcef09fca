#pragma once
#include <QElapsedTimer>
#include <QProgressDialog>
#include <QString>

#include <memory>

// From now on any work on the database that lasts brings the hourglass, until the program listens to its user
// again. Only a wait that begins with one long statement, or lies elsewhere, needs a WaitCursor.
void showLongWorkByItself();

// The hourglass, as long as this object lives.
class WaitCursor {
public:
    WaitCursor();
    ~WaitCursor();
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
};

// Takes the hourglass away while the user is asked something in the middle of long work.
class NormalCursor {
public:
    NormalCursor();
    ~NormalCursor();
    NormalCursor(const NormalCursor&) = delete;
    NormalCursor& operator=(const NormalCursor&) = delete;

private:
    int waiting_ = 0;
};

// A bar for long work, shown only when the work lasts longer than a second.
//     Progress progress(this, "正在生成……", rows.count());
//     for (…)
//         if (!progress.step())
//             throw Failure("…");   // the user pressed 取消
class Progress {
public:
    Progress(QWidget* owner, const QString& text, int steps);
    bool step(int steps = 1); // false once the user has cancelled

private:
    // It comes with a step alone, and leaves while the user is asked something: his question must stay on
    // top.
    class Bar : public QProgressDialog {
    public:
        using QProgressDialog::QProgressDialog;

    protected:
        bool event(QEvent* event) override;
    };

    WaitCursor cursor_;
    Bar dialog_;
    QElapsedTimer sinceStart_, sinceShown_;
    int done_ = 0;
};
