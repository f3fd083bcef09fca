#pragma once
#include "core/ui/correction.h"

#include <QComboBox>
#include <QLineEdit>
#include <QMouseEvent>

#include <utility>

// The first click selects all of it, and a double click, too: what is typed takes its place and joins none of
// its characters. 5 in place of 0.00 would become 50, and 50 in place of 150.75 would be 150.50.
class WholeBox : public QLineEdit {
public:
    using QLineEdit::QLineEdit;

    void expectFirstClick() {
        isFirstClick_ = true;
        setModified(false); // what was typed before has been stored
    }
    void expectAnother() { // typed next, or after a click
        selectAll();
        expectFirstClick();
    }

protected:
    void focusInEvent(QFocusEvent* event) override {
        QLineEdit::focusInEvent(event);
        if (event->reason() != Qt::ActiveWindowFocusReason && event->reason() != Qt::PopupFocusReason)
            expectFirstClick(); // not when a message or a menu was closed over what is being typed
    }
    void mouseDoubleClickEvent(QMouseEvent* event) override {
        QLineEdit::mouseDoubleClickEvent(event);
        isDoubleClick_ = event->button() == Qt::LeftButton;
    }
    void mouseReleaseEvent(QMouseEvent* event) override { // the mouse may have moved a little until now
        QLineEdit::mouseReleaseEvent(event);
        const bool isFirst =
            std::exchange(isFirstClick_, false) && selectedText().size() < 2 && !isModified();
        if (std::exchange(isDoubleClick_, false) || isFirst)
            selectAll();
    }

private:
    bool isFirstClick_ = true, isDoubleClick_ = false;
};

class AmountBox : public WholeBox {
public:
    explicit AmountBox(QWidget* parent = nullptr) : WholeBox(parent) { setAlignment(Qt::AlignRight); }
};

// What is typed next takes the place of what the box holds, also after a click.
inline void focusWhole(QWidget* box) {
    forgetRefusal();
    box->setFocus();
    if (auto* whole = dynamic_cast<WholeBox*>(box))
        whole->expectAnother();
    else if (auto* edit = qobject_cast<QLineEdit*>(box))
        edit->selectAll();
    else if (auto* list = qobject_cast<QComboBox*>(box); list && list->isEditable())
        list->lineEdit()->selectAll();
}
