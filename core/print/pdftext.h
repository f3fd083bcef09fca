#pragma once
class QString;

// A font draws 大 and the radical ⼤ with one glyph, and Qt names the first of such characters to the readers
// of a PDF. Names the usual one, or nobody would find 大药房 in the file.
void nameUsualCharacters(const QString& pdfFile);
