#pragma once
#include "core/ui/pager.h"

// Cards (C) with their members (B). The two tables share only the name BZ.
PagedQuery cardQuery(const Condition& where);

void showCardList(QWidget* owner, const Condition& members); // TFormHY_Card_List
// Puts the number onto the card that lies on the reader.
void writeCard(QWidget* owner, const QString& number, const QString& member);
