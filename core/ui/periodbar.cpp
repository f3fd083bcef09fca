/*
 * Keeps two date boxes and a list of period names in step, and reports when the user alters one of
 * them. choose and begin both set the days through setPeriod, which empties the remembered name,
 * so begin puts it back afterwards. While a name is remembered, a new day computes the period
 * again from the business date. A day entered by hand ends that, and the period then stays as it
 * is.
 */
#include "core/ui/periodbar.h"

#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"

#include <QBoxLayout>
#include <QLabel>

PeriodBar::PeriodBar(const QString& caption) : from_(new DateBox), to_(new DateBox), names_(new ChoiceBox) {
    from_->setObjectName("PeriodFrom");
    to_->setObjectName("PeriodTo");
    names_->setObjectName("PeriodName");
    names_->setChoices(choicesOf(PeriodNames()));
    names_->setMinimumContentsLength(8);
    // Runs before the signals are connected below, so the first period is set without a report.
    begin("今天");

    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    if (!caption.isEmpty())
        layout->addWidget(new QLabel(caption));
    layout->addWidget(from_);
    layout->addWidget(new QLabel("至"));
    layout->addWidget(to_);
    layout->addWidget(names_);
    layout->addStretch();
    for (DateBox* day : {from_, to_})
        day->setFixedWidth(day->minimumWidth() + 6);

    const auto dayChanged = [this](DateBox* box) {
        if (!box->date().isValid()) // a period has both ends
            box->setDate(FormDM->BusinessDate);
        names_->setValue(PeriodNames().first());
        moving_.clear();
        report();
    };
    connect(from_, &DateBox::dateChanged, this, [=, this] { dayChanged(from_); });
    connect(to_, &DateBox::dateChanged, this, [=, this] { dayChanged(to_); });
    connect(names_, &ChoiceBox::valueChanged, this, [this] {
        choose(names_->value());
        report();
    });
    // setPeriod empties moving_ on the way, hence the copy. The list shows the name only after
    // choose; after begin it still shows the first one, and the new day must leave that so.
    // movedOn is called only when the days really differ, report in either case.
    onNewDay(this, [this] {
        const QString name = moving_;
        if (name.isEmpty())
            return;
        const Period before = period();
        names_->value() == name ? choose(name) : begin(name);
        if (movedOn && period() != before)
            movedOn();
        report();
    });
}

Period PeriodBar::period() const {
    return {from_->date(), to_->date()};
}

void PeriodBar::setPeriod(const Period& period) {
    from_->setDate(period.from);
    to_->setDate(period.to);
    names_->setValue(PeriodNames().first());
    moving_.clear();
}

void PeriodBar::begin(const QString& name) {
    setPeriod(ApplyPeriod(name, FormDM->BusinessDate, period()));
    // Has to follow setPeriod, which empties moving_. The first name goes with days entered by
    // hand, so it is not remembered.
    if (name != PeriodNames().first())
        moving_ = name;
}

void PeriodBar::choose(const QString& name) {
    begin(name);
    names_->setValue(name);
}

void PeriodBar::report() {
    if (changed)
        attempt(this, {}, changed);
}
