/*
 * Changes the character maps in a finished PDF, so that searching and copying find ordinary
 * Chinese characters where a radical or a seldom form was named. nameUsualCharacters goes through
 * each map and has usualCharacter look up the character of the usual range that the font draws
 * with the same glyph.
 */
#include "core/print/pdftext.h"

#include <QFile>
#include <QHash>
#include <QRawFont>

namespace {

constexpr char16_t firstUsual = 0x4E00, lastUsual = 0x9FFF;

bool isSeldom(char16_t character) {
    return (character >= 0x2E80 && character < 0x2FE0) || (character >= 0x3400 && character < 0x4DC0);
}

QHash<quint32, char16_t> usualCharacters(const QRawFont& font) {
    QString all;
    for (int character = firstUsual; character <= lastUsual; ++character)
        all += QChar(character);
    const QList<quint32> glyphs = font.glyphIndexesForString(all);
    QHash<quint32, char16_t> usual;
    // Glyph 0 means that the font lacks the character. Where several characters share a glyph, the
    // first one stays.
    for (qsizetype i = 0; i < glyphs.size(); ++i)
        if (glyphs[i] && !usual.contains(glyphs[i]))
            usual.insert(glyphs[i], all[i].unicode());
    return usual;
}

QByteArray usualCharacter(char16_t seldom) {
    static const QRawFont font =
        QRawFont::fromFont(QFont("Noto Sans CJK SC"), QFontDatabase::SimplifiedChinese);
    static const QHash<quint32, char16_t> usual = usualCharacters(font);
    const quint32 glyph = font.glyphIndexesForString(QString(QChar(seldom))).value(0);
    // A character without a usual twin is answered unchanged. Both ranges begin above 0x1000, so
    // there are always four digits: 2F24 becomes 5927.
    return QByteArray::number(usual.value(glyph, seldom), 16).toUpper();
}

} // namespace

void nameUsualCharacters(const QString& pdfFile) {
    QFile file(pdfFile);
    if (!file.open(QIODevice::ReadWrite))
        return;
    QByteArray pdf = file.readAll();
    for (qsizetype end = 0, at = 0; (at = pdf.indexOf("begincmap", end)) >= 0;) {
        end = pdf.indexOf("endcmap", at);
        while ((at = pdf.indexOf('<', at + 1)) >= 0 && at < end)
            if (const char16_t named = pdf.mid(at + 1, 4).toUShort(nullptr, 16); isSeldom(named))
                pdf.replace(at + 1, 4, usualCharacter(named));
    }
    // The length is the same as before, so writing from the start leaves nothing of the old
    // content behind.
    file.seek(0);
    file.write(pdf);
}
