#pragma once
#include <QStringList>

// Tells the customer an amount after a word ("总计", "收款", "找零"), from the recordings in the data
// folder's "Sound". Returns at once; announcements follow one another. Of 0 nothing is said.
void PlayVoice(const QString& word, double amount);

// The recordings that say it, as far as they are there.
QStringList recordingsOf(const QString& word, double amount);
