#pragma once
#include "demonstration/story.h"

// Two stores with their staff, partners, members and drugs: rows.tsv.
void addBaseRows(const QDate& today);

// Those rows, and the goods receipts of receipts.tsv, from 200 to 10 days ago.
void tellBase(Story& story);
