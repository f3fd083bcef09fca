#pragma once
#include "core/ui/amountbox.h"
#include "core/ui/forms.h"

#include <QKeyEvent>

// Enter on a new number leads to where entry begins, and mustn't go on from there.
class NumberBox : public WholeBox {
public:
    using WholeBox::WholeBox;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        if (isEnter(*event) && text().isEmpty()) // no document is open to go on in
            return event->accept();
        QLineEdit::keyPressEvent(event);
        if (isEnter(*event) && (window()->focusWidget() != this || text().isEmpty()))
            event->accept();
    }
};
