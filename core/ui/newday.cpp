/*
 * Polls the business date once a second and runs the owner's action when it differs from the day
 * last seen.
 */
#include "core/ui/newday.h"

#include "core/rules/context.h"
#include "core/ui/messages.h"

#include <QApplication>
#include <QTimer>
#include <QWidget>

void onNewDay(QWidget* owner, std::function<void()> run) {
    auto* clock = new QTimer(owner);
    QObject::connect(clock, &QTimer::timeout, owner, [owner, run, day = FormDM->BusinessDate]() mutable {
        if (!FormDM->MainConnection) // a login is under way
            return;
        FormDM->FollowClock();
        const QWidget* dialog = QApplication::activeModalWidget();
        if (dialog && dialog != owner->window()) // it may need what the owner shows
            return;
        // Reached only past both checks, so a change behind a dialog is still found on a later
        // tick.
        if (std::exchange(day, FormDM->BusinessDate) != day)
            attempt(owner, {}, run);
    });
    clock->start(1000);
}
