#pragma once
#include <QString>

// For passwords that are only ever compared: a salted hash that carries all it needs to be checked elsewhere.
// No password stays an empty text.
QString hashPassword(const QString& password);
bool passwordMatches(const QString& password, const QString& hash);

// For secrets that must be sent on. They lie sealed in a settings file; the key is a file in the same folder
// that only its owner can read. Texts stored in the clear are still read. Without its key a secret reads as
// empty and has to be entered again.
QString sealSecret(const QString& secret, const QString& folder);
QString openSecret(const QString& stored, const QString& folder);

// 32 upper-case digits, as some gateways want a password.
QString MD5Hex(const QString& text);
