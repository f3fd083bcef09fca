#pragma once
#include <QString>

class QWidget;

// Without a code it begins a new member.
void showCardIssue(QWidget* owner, const QString& member); // TFormHY_Card_Sale
