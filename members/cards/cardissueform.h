#pragma once
#include <QString>

class QWidget;

// Without a code it begins a new member. Answers the number of a card that was issued.
QString showCardIssue(QWidget* owner, const QString& member); // TFormHY_Card_Sale
