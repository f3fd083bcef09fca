/*
 * Keeps passwords in two ways. Those that are only compared become salted hashes, which can't be
 * turned back. Secrets that must be read again are encrypted with a key from a file in the given
 * folder; sealing makes that key if there is none, opening doesn't. An empty text stays empty both
 * ways and needs no key.
 */
#include "core/rules/passwords.h"
#include "core/data/failure.h"

#include <QCryptographicHash>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryFile>

#include <sodium.h>

namespace {

const QString sealMark = "sealed:";

// Has to run before the other libsodium calls. The start is tried once per process; after a
// failure each later call throws too.
void prepare() {
    static const bool ready = sodium_init() >= 0;
    if (!ready)
        throw Failure("加密组件无法启动！");
}

QString keyPath(const QString& folder) {
    return folder + "/secret.key";
}

QByteArray readKey(const QString& folder) {
    QFile file(keyPath(folder));
    const QByteArray key = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    // A file that is missing, unreadable or of the wrong length gives the same empty key, so
    // callers test for one case.
    return key.size() == crypto_secretbox_KEYBYTES ? key : QByteArray();
}

QByteArray readOrMakeKey(const QString& folder) {
    QByteArray key = readKey(folder);
    if (!key.isEmpty())
        return key;
    // A damaged key opens nothing any more. One that is only unreadable may still serve its owner.
    if (const QFileInfo old(keyPath(folder)); old.exists() && old.size() != crypto_secretbox_KEYBYTES)
        QFile::remove(keyPath(folder));
    key.resize(crypto_secretbox_KEYBYTES);
    randombytes_buf(key.data(), key.size());
    // Temporary files belong to their owner alone, and renaming never replaces the key that another program
    // has made meanwhile.
    QTemporaryFile file(keyPath(folder) + ".XXXXXX");
    // QTemporaryFile deletes its file when it goes out of scope, under the new name too, so this
    // is switched off once the key is in place.
    if (file.open() && file.write(key) == key.size() && file.flush() && file.rename(keyPath(folder)))
        file.setAutoRemove(false);
    // Read back instead of trusting the key made here: if another program was faster, the renaming
    // failed and its key is the one that counts.
    key = readKey(folder);
    if (key.isEmpty())
        throw Failure("无法保存密钥文件：" + keyPath(folder));
    return key;
}

unsigned char* bytes(QByteArray& data) {
    return reinterpret_cast<unsigned char*>(data.data());
}
const unsigned char* bytes(const QByteArray& data) {
    return reinterpret_cast<const unsigned char*>(data.constData());
}

} // namespace

// The salt is random, so the same password gives a different text each time. Hashes can't be
// compared with each other, only checked with passwordMatches.
QString hashPassword(const QString& password) {
    if (password.isEmpty())
        return "";
    prepare();
    const QByteArray text = password.toUtf8();
    char hash[crypto_pwhash_STRBYTES];
    if (crypto_pwhash_str(hash, text.constData(), text.size(), crypto_pwhash_OPSLIMIT_INTERACTIVE,
                          crypto_pwhash_MEMLIMIT_INTERACTIVE) != 0)
        throw Failure("内存不足，密码没有保存！");
    return QString::fromLatin1(hash);
}

bool passwordMatches(const QString& password, const QString& hash) {
    // An empty password fits only an empty hash, and a stored hash is not met by an empty
    // password.
    if (password.isEmpty() || hash.isEmpty())
        return password.isEmpty() && hash.isEmpty();
    prepare();
    const QByteArray text = password.toUtf8();
    return crypto_pwhash_str_verify(hash.toLatin1().constData(), text.constData(), text.size()) == 0;
}

QString sealSecret(const QString& secret, const QString& folder) {
    if (secret.isEmpty())
        return "";
    prepare();
    const QByteArray key = readOrMakeKey(folder), text = secret.toUtf8();
    QByteArray nonce(crypto_secretbox_NONCEBYTES, 0), box(text.size() + crypto_secretbox_MACBYTES, 0);
    // Each sealing needs a nonce of its own, as using one twice under the same key would reveal
    // how the texts relate. It is no secret and is stored in front of the box. A secret of 10
    // bytes gives 24 + 16 + 10 = 50 bytes, or 68 characters of Base64 after the mark.
    randombytes_buf(nonce.data(), nonce.size());
    crypto_secretbox_easy(bytes(box), bytes(text), text.size(), bytes(nonce), bytes(key));
    return sealMark + QString::fromLatin1((nonce + box).toBase64());
}

QString openSecret(const QString& stored, const QString& folder) {
    if (!stored.startsWith(sealMark))
        return stored;
    prepare();
    const QByteArray key = readKey(folder);
    const QByteArray sealed = QByteArray::fromBase64(stored.mid(sealMark.size()).toLatin1());
    // What is left after nonce and authentication code is the length of the text; below 0 the
    // stored value was cut short.
    const qsizetype size = sealed.size() - crypto_secretbox_NONCEBYTES - crypto_secretbox_MACBYTES;
    if (key.isEmpty() || size < 0)
        return "";
    QByteArray text(size, 0);
    const unsigned char* nonce = bytes(sealed);
    // Also fails when the key is another one or a single byte has changed, so no garbled secret
    // comes out.
    if (crypto_secretbox_open_easy(bytes(text), nonce + crypto_secretbox_NONCEBYTES,
                                   size + crypto_secretbox_MACBYTES, nonce, bytes(key)) != 0)
        return "";
    return QString::fromUtf8(text);
}

QString MD5Hex(const QString& text) {
    return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Md5).toHex().toUpper();
}
