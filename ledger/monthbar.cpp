/*
 * Lets the user type a year and a month and offers the result to goTo, whose owner decides whether
 * to go there. Both boxes end in finishEntry(), which checks the entry, calls goTo and then shows
 * whichever month holds now. month_ changes only after goTo has agreed.
 */
#include "ledger/monthbar.h"

#include "core/rules/context.h"
#include "core/rules/periods.h"
#include "core/ui/amountbox.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"

#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QSpinBox>

namespace {

// Takes a typed 13, so that it is refused rather than read as 1.
class MonthBox : public QSpinBox {
public:
    MonthBox() { setLineEdit(new WholeBox); } // 12 typed over 1 would become 11

protected:
    // The arrows stop at 1 and 12, while typing may still bring 0 or 13, from the default range of
    // 0 to 99.
    StepEnabled stepEnabled() const override {
        return StepEnabled(value() < 12 ? StepUpEnabled : StepNone) |
               (value() > 1 ? StepDownEnabled : StepNone);
    }
};

} // namespace

int readYear(const QString& text) {
    if (text.trimmed().isEmpty())
        throw Failure("请输入年度！");
    // Text that is no number reads as 0 and fails the range check.
    const int year = text.toInt();
    if (year < theBeginning.year() || year > 9999)
        throw Failure("[年度]不是合法的年份！");
    return year;
}

// On the 17th this adds -16 days, which gives the 1st.
MonthBar::MonthBar()
    : month_(FormDM->BusinessDate.addDays(1 - FormDM->BusinessDate.day())), year_(new WholeBox),
      number_(new MonthBox) {
    year_->setObjectName("Edit_Year");
    year_->setFixedWidth(60);
    number_->setObjectName("Edit_Month");
    // Without this, typing 12 would already go to January at the 1.
    number_->setKeyboardTracking(false);
    showMonth();
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(new QLabel("年度："));
    row->addWidget(year_);
    row->addWidget(new QLabel("月份："));
    row->addWidget(number_);
    whenEntered(year_, [this] { finishEntry(); });
    connect(number_, &QSpinBox::valueChanged, this, &MonthBar::finishEntry);
}

void MonthBar::showMonth() {
    year_->setText(QString::number(month_.year()));
    number_->setValue(month_.month());
}

bool MonthBar::finishEntry() {
    if (busy_ || !goTo) // a message takes the focus, which ends the entry once more
        return true;
    // Holds until the end of the method, so that neither interpretText() nor showMonth() starts it
    // again by changing the value.
    const QScopedValueRollback once(busy_, true);
    bool taken = false;
    attempt(this, {}, [&] {
        const int year = readYear(year_->text());
        if (number_->cleanText().isEmpty())
            throw Failure("请输入月份！");
        number_->interpretText();
        const QDate wanted(year, number_->value(), 1);
        if (!wanted.isValid())
            throw Failure("[月份]必须介于1至12之间！");
        // The month already shown is accepted without asking goTo, so nothing is reloaded.
        taken = wanted == month_ || goTo(wanted);
        if (taken)
            month_ = wanted;
    });
    // After a refusal or a Failure this puts the old month back.
    showMonth();
    return taken;
}
