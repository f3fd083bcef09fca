#pragma once
#include <QString>

class QWidget;

QWidget* bulkMessageWindow(QWidget* parent); // TFormSendSMS
QString choosePhrase(QWidget* owner);        // TFormSendSMS_Choice; "" without one
