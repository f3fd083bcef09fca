#pragma once
#include "core/data/dataset.h"

// Texts that are sent again and again, by category.

QStringList phraseCategories();
void addPhraseCategory(const QString& name);
void removePhraseCategory(const QString& name); // with its phrases

Dataset phrasesOf(const QString& category);
Row appendPhrase(Dataset& phrases, const QString& category);
void savePhrases(Dataset& phrases);
void keepPhrase(const QString& text); // among the user's own

// What a message may say of the pharmacy.
struct Sender {
    Sender();
    QString name, address, phone;
};
