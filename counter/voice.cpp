/*
 * Speaks a word followed by an amount, using one recording for the word and one for each character
 * of the amount in words.
 */
#include "counter/voice.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "sales/sounds.h"

#include <QFile>

QStringList recordingsOf(const QString& word, double amount) {
    if (amount == 0)
        return {};
    QStringList words{word};
    for (const QChar numeral : AmountInWords(amount))
        words << QString(numeral);
    QStringList files;
    // A word without a recording is left out, and the others still play.
    for (const QString& each : words)
        if (const QString file = FormDM->DataFolder + "/Sound/" + each + ".wav"; QFile::exists(file))
            files << file;
    return files;
}

void PlayVoice(const QString& word, double amount) {
    PlaySounds(recordingsOf(word, amount));
}
