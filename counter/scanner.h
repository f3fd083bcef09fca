#pragma once
#include <QCoreApplication>
#include <QKeyEvent>
#include <QPointer>
#include <QTimer>
#include <QWindow>

// Tells a scanner from a hand: several digits, faster than anybody types, and Enter. They are held back for
// that moment, so that they have done nothing yet wherever the cursor is.
class Scanner : public QObject {
public:
    // In the `box`, if there is one, a scan is typed like anything else, at any speed. Wherever else the
    // cursor is, `scanned` gets the code; it answers false for one that belongs there. Hears the keys of all
    // windows, or of one.
    Scanner(const QWidget* box, std::function<bool(const QString& code)> scanned,
            QObject* heard = QCoreApplication::instance());

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using Keys = std::vector<std::unique_ptr<QKeyEvent>>;
    bool isDigit(const QKeyEvent& key) const;
    void hold(QWindow* window, const QKeyEvent& digit);
    bool isQuick(size_t digit) const; // after the one before it
    int quickDigits() const;
    bool isScan() const;
    int patience() const; // milliseconds until what is held is taken for typed
    void release(const Keys& keys);

    const QWidget* const box_;
    const std::function<bool(const QString&)> scanned_;
    Keys held_;
    QPointer<QWindow> window_; // that the digits were typed into
    QTimer timer_;
    bool releasing_ = false;
};
