/*
 * Lets the user enter a code or pick a record, and shows the code with its name. All ways of entry
 * end in take, which sets found_ and both widgets together; a search without a result leaves the
 * last record in place.
 */
#include "gsp/frames/lookupbox.h"

#include "core/ui/amountbox.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"

#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>

LookUpBox::LookUpBox(LookUp lookUp) : lookUp_(std::move(lookUp)), text_(new WholeBox), name_(new QLabel) {
    text_->setClearButtonEnabled(true);
    text_->setMaximumWidth(110);
    auto* button = new QToolButton;
    button->setText("…");
    // The focus stays in the text box when the button is pressed.
    button->setFocusPolicy(Qt::NoFocus);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(2);
    for (QWidget* widget : std::initializer_list<QWidget*>{text_, button, name_})
        row->addWidget(widget);
    setFocusProxy(text_);
    setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Preferred);

    connect(button, &QToolButton::clicked, this, [this] { find({}); });
    whenEntered(text_, [this] { finishEntry(); });
}

QString LookUpBox::code() {
    finishEntry();
    return found_.code;
}

void LookUpBox::finishEntry() {
    const QString text = text_->text().trimmed();
    // Clearing the text clears the record too. A text equal to the code held isn't searched for
    // again, so code() can be called repeatedly.
    if (text.isEmpty())
        take({});
    else if (text != found_.code)
        find(text);
}

void LookUpBox::find(const QString& text) {
    text_->setText(found_.code); // a text that means nobody gives way to the last one
    attempt(this, {}, [&] {
        if (const auto found = lookUp_(this, text))
            take(*found);
    });
}

void LookUpBox::take(const CodeName& found) {
    found_ = found;
    text_->setText(found.code);
    text_->selectAll(); // what is typed next takes its place
    name_->setText(found.name);
}
