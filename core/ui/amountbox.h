#pragma once
#include <QLineEdit>
#include <QMouseEvent>

#include <utility>

// A number that a double click selects as a whole. To others its point parts two words, and what is typed
// over one of them would join the rest: 50 instead of 150.75 would become 150.50.
class AmountBox : public QLineEdit {
public:
    explicit AmountBox(QWidget* parent = nullptr) : QLineEdit(parent) { setAlignment(Qt::AlignRight); }

protected:
    void mouseDoubleClickEvent(QMouseEvent* event) override {
        QLineEdit::mouseDoubleClickEvent(event);
        isDoubleClick_ = event->button() == Qt::LeftButton;
    }
    void mouseReleaseEvent(QMouseEvent* event) override { // the mouse may have moved a little until now
        QLineEdit::mouseReleaseEvent(event);
        if (std::exchange(isDoubleClick_, false))
            selectAll();
    }

private:
    bool isDoubleClick_ = false;
};
