/*
 * Lets the user set on which day of the month each quality reminder is due and whether it is on.
 * The boxes are filled from the settings file, and OK checks and stores them all together. The
 * order of qualityReminders decides which group a reminder lands in.
 */
#include "gsp/maintenance/reminderform.h"

#include "core/rules/context.h"
#include "core/rules/qualityreminders.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>

namespace {

// Ties a reminder to its two boxes; the widgets belong to the dialog, not to this struct.
struct ReminderBoxes {
    QualityReminder is;
    QCheckBox* tick;
    QLineEdit* day;
};

ReminderBoxes addReminder(QVBoxLayout* group, const QualityReminder& is) {
    const IniFile& settings = FormDM->DefaultIni;
    // A day never stored shows the reminder's preset, and a tick never stored is off.
    const ReminderBoxes boxes{is, new QCheckBox("每月"),
                              new WholeBox(settings.text("GSP", is.day, QString::number(is.preset)))};
    boxes.tick->setChecked(settings.flag("GSP", is.flag, false));
    // Takes the part of the key before its first underscore: a key A_B would give Edit_A_Day.
    boxes.day->setObjectName("Edit_" + QString(is.day).section('_', 0, 0) + "_Day");
    boxes.day->setMaximumWidth(50);
    auto* row = new QHBoxLayout;
    row->addWidget(boxes.tick);
    row->addWidget(boxes.day);
    row->addWidget(new QLabel(is.text), 1);
    group->addLayout(row);
    return boxes;
}

void store(const QList<ReminderBoxes>& reminders) {
    // All days are checked before the first is written, so one bad entry leaves the settings
    // untouched.
    for (const ReminderBoxes& boxes : reminders) {
        bool isInteger = false;
        boxes.day->text().toInt(&isInteger);
        if (!isInteger) {
            boxes.day->setFocus();
            throw Failure(QString("[%1]不是合法的整数！").arg(boxes.is.dayCaption));
        }
    }
    IniFile& settings = FormDM->DefaultIni;
    settings.begin();
    for (const ReminderBoxes& boxes : reminders) {
        settings.set("GSP", boxes.is.flag, boxes.tick->isChecked());
        settings.set("GSP", boxes.is.day, boxes.day->text().trimmed());
    }
    settings.commit();
}

} // namespace

void editQualityReminders(QWidget* owner) {
    QDialog dialog(owner);
    dialog.setObjectName("TFormGSP_Conifg");
    dialog.setWindowTitle("GSP提醒设置");
    auto* layout = new QVBoxLayout(&dialog);
    QList<ReminderBoxes> reminders;
    for (const char* title : {"养护提醒", "陈列药品检查提醒"}) {
        auto* group = new QGroupBox(title);
        auto* rows = new QVBoxLayout(group);
        // The growing list is the index: 0 and 1 go to the first group, 2 and 3 to the second.
        for (int i = 0; i < 2; ++i) // the plan, and carrying it out
            reminders << addReminder(rows, qualityReminders[reminders.size()]);
        layout->addWidget(group);
    }
    layout->addWidget(okAndCancel(&dialog, [&] {
        // After a failure the dialog stays open for correction.
        if (attempt(&dialog, {}, [&] { store(reminders); }))
            dialog.accept();
    }));
    EnterAsTab(&dialog);
    runDialog(dialog);
}
