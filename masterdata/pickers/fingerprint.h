#pragma once
#include <QString>

class QWidget;

// Signing with a finger, on the reader that [Public] Fingerprint names. Both tell the user what went wrong.

// A template for the employee's record; "" when none was taken.
QString RegisterFingerprint(QWidget* owner);
// Whether the finger on the reader is that of the stored template. Never, without a reader.
bool VerifyFingerprint(QWidget* owner, const QString& stored);
bool hasFingerprintReader();

// The tool of the second reader also draws a stamp onto a picture. False when it is missing.
bool StampPicture(const QString& pictureFile, const QString& stampFile);
