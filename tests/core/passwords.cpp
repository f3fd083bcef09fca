/*
 * Checks password hashing, secrets sealed with a key kept in a folder, and an MD5 digest. Sealing
 * and opening must use the same folder, because the key file there is what ties them together.
 */
#include "core/rules/passwords.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(Passwords, AreKnownOnlyByTheirHash) {
    const QString hash = hashPassword("药房123");
    EXPECT_FALSE(hash.contains("123"));
    EXPECT_LE(hash.size(), 200); // what the columns hold
    // Hashing the same password twice differs, so hashes can't be compared directly;
    // passwordMatches has to do it.
    EXPECT_NE(hash, hashPassword("药房123"));
    EXPECT_TRUE(passwordMatches("药房123", hash));
    EXPECT_FALSE(passwordMatches("药房124", hash));
    EXPECT_FALSE(passwordMatches("", hash));
    EXPECT_FALSE(passwordMatches("药房123", ""));
    EXPECT_FALSE(passwordMatches("药房123", "药房123")); // a hash is never a password in the clear
    // No password is stored as an empty hash, which matches only an empty entry.
    EXPECT_EQ(hashPassword(""), "");
    EXPECT_TRUE(passwordMatches("", ""));
}

TEST(SealedSecrets, OpenOnlyWithTheKeyBesideThem) {
    QTemporaryDir folder, other;
    const QString sealed = sealSecret("短信=pass", folder.path());
    EXPECT_FALSE(sealed.contains("pass"));
    EXPECT_NE(sealed, sealSecret("短信=pass", folder.path()));
    EXPECT_EQ(openSecret(sealed, folder.path()), "短信=pass");
    // Text without a seal comes back unchanged, so a plain setting still works.
    EXPECT_EQ(openSecret("typed by hand", folder.path()), "typed by hand");

    const QFileInfoList files = QDir(folder.path()).entryInfoList(QDir::Files);
    // Sealing twice left one key file. The assertion stops the test before files[0] could be read
    // from an empty list.
    ASSERT_EQ(files.size(), 1);
    EXPECT_EQ(files[0].permissions() &
                  (QFile::ReadGroup | QFile::WriteGroup | QFile::ReadOther | QFile::WriteOther),
              QFile::Permissions());

    EXPECT_EQ(openSecret(sealed, other.path()), "");
    // Sealing here gives this folder a key of its own, so the next check meets a wrong key instead
    // of none.
    sealSecret("x", other.path());
    EXPECT_EQ(openSecret(sealed, other.path()), "");
    EXPECT_EQ(openSecret("sealed:AAAA", folder.path()), "");
}

TEST(Passwords, GatewaysGetAnMD5Digest) {
    // The hex digits must be upper case.
    EXPECT_EQ(MD5Hex("abc"), "900150983CD24FB0D6963F7D28E17F72");
}
