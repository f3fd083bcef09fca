/*
 * Declares the function that opens the quality reminder settings.
 */
#pragma once

class QWidget;

void editQualityReminders(QWidget* owner);
