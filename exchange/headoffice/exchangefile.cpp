/*
 * Writes and opens exchange files: SQLite databases with an application id and a checksum in the
 * head, encrypted as a whole when a password is set. Writing fills a database in a temporary
 * folder, reads it back as bytes, puts in the checksum, encrypts and only then replaces the
 * target. Opening goes the other way, and then compares the tables that the Catalogue knows with
 * their column types. Both ways start with filePassword(), which also starts libsodium, so it must
 * run before anything is encrypted or decrypted.
 */
#include "exchange/headoffice/exchangefile.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QSaveFile>
#include <QtEndian>

#include <sodium.h>

namespace {

constexpr qint32 applicationId = 0x4c575831; // "LWX1"
// Places in the head of a SQLite file; the checksum lies in its "user version".
constexpr int checksumAt = 60, checksumSize = 4, applicationIdAt = 68, headSize = 100;
constexpr QByteArrayView encryptedMark = "LWX1 encrypted\n";

// The size test comes first because the id is read at bytes 68 to 71. SQLite keeps the numbers in
// its head big-endian.
bool isPlain(const QByteArray& head) {
    return head.size() >= headSize && head.startsWith("SQLite format 3") &&
           qFromBigEndian<qint32>(head.constData() + applicationIdAt) == applicationId;
}

// Needs no password, since the mark of an encrypted file is in the clear. A file that is missing
// or can't be read gives an empty head and so false.
bool beginsAsExchangeFile(const QString& path) {
    QFile file(path);
    const QByteArray head =
        QFileInfo(path).isFile() && file.open(QIODevice::ReadOnly) ? file.read(headSize) : "";
    return isPlain(head) || head.startsWith(encryptedMark);
}

// Leaves out bytes 60 to 63, where the result itself is put; otherwise writing it would change
// what it was computed from. The content must be at least 64 bytes long.
QByteArray checksumOf(const QByteArray& content) {
    QCryptographicHash hash(QCryptographicHash::Sha256);
    hash.addData(QByteArrayView(content).first(checksumAt));
    hash.addData(QByteArrayView(content).sliced(checksumAt + checksumSize));
    return hash.result().left(checksumSize);
}

QByteArray contentOf(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        throw Failure("文件[" + path + "]不能读取！");
    return file.readAll();
}

void store(const QString& path, const QByteArray& content) {
    // QSaveFile replaces the target only in commit(), so a full disk leaves an earlier file as it
    // was.
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size() || !file.commit())
        throw Failure("文件[" + path + "]不能写入，请检查磁盘的剩余空间和文件的权限！");
}

QString privateFile(const QTemporaryDir& folder) {
    if (!folder.isValid())
        throw Failure("不能创建临时文件夹！");
    return folder.filePath("exchange.db");
}

// --- the password

QString filePassword() {
    const QString stored = FormDM->DefaultIni.text("JK", "FilePassword");
    const QString password = openSecret(stored, FormDM->DataFolder);
    if (password.isEmpty() && !stored.isEmpty()) // or the file would go out in the clear
        throw Failure("[交换文件密码]已无法读取，请在帐套选项中重新填写！");
    // Repeated calls are fine: libsodium answers 1 if it has already been started, and only a
    // negative result is a failure.
    if (sodium_init() < 0)
        throw Failure("加密组件无法启动！");
    return password;
}

// Behind the mark lie the salt of the key, the nonce and the box.
constexpr qsizetype saltAt = encryptedMark.size(), nonceAt = saltAt + crypto_pwhash_SALTBYTES,
                    boxAt = nonceAt + crypto_secretbox_NONCEBYTES;

uchar* bytes(QByteArray& data) {
    return reinterpret_cast<uchar*>(data.data());
}

// The limits aren't stored in the file, so changing them would make files that are already
// encrypted unreadable.
QByteArray keyOf(const QString& password, const uchar* salt) {
    QByteArray key(crypto_secretbox_KEYBYTES, 0);
    const QByteArray text = password.toUtf8();
    if (crypto_pwhash(bytes(key), key.size(), text.constData(), text.size(), salt,
                      crypto_pwhash_argon2id_OPSLIMIT_INTERACTIVE,
                      crypto_pwhash_argon2id_MEMLIMIT_INTERACTIVE, crypto_pwhash_ALG_ARGON2ID13) != 0)
        throw Failure("内存不足！");
    return key;
}

QByteArray encrypted(QByteArray plain, const QString& password) {
    QByteArray content = encryptedMark.toByteArray();
    // The mark has 15 bytes, the salt 16 and the nonce 24, so the box begins at 55. With its 16
    // bytes of authentication, 4096 plain bytes become 4167.
    content.resize(boxAt + crypto_secretbox_MACBYTES + plain.size());
    uchar* const at = bytes(content);
    // Fills salt and nonce in one go, as they lie side by side. It must precede keyOf(), which
    // reads the salt from here.
    randombytes_buf(at + saltAt, boxAt - saltAt);
    QByteArray key = keyOf(password, at + saltAt);
    crypto_secretbox_easy(at + boxAt, bytes(plain), plain.size(), at + nonceAt, bytes(key));
    return content;
}

QByteArray decrypted(QByteArray content, const QString& password) {
    // Less than 71 bytes can't hold even an empty box, and a negative size mustn't reach the
    // allocation below.
    const qsizetype size = content.size() - boxAt - crypto_secretbox_MACBYTES;
    if (size < 0)
        throw Failure("文件不完整或已被改动！");
    QByteArray plain(size, 0);
    const uchar* const at = bytes(content);
    QByteArray key = keyOf(password, at + saltAt);
    // A wrong password and altered bytes fail the same authentication, so the message has to name
    // both.
    if (crypto_secretbox_open_easy(bytes(plain), at + boxAt, content.size() - boxAt, at + nonceAt,
                                   bytes(key)) != 0)
        throw Failure("[交换文件密码]不正确，或者文件不完整、已被改动！");
    return plain;
}

QByteArray plainContentOf(const QString& path) {
    if (!beginsAsExchangeFile(path))
        throw Failure("文件[" + path + "]不是交换文件，或者不能读取！");
    QByteArray content = contentOf(path);
    const QString password = filePassword();
    // Whoever sets a password relies on it to tell who has written the file, too.
    if (content.startsWith(encryptedMark) == password.isEmpty())
        throw Failure(password.isEmpty() ? "文件已加密，请先在帐套选项中填写[交换文件密码]！"
                                         : "文件没有加密，而帐套选项中填写了[交换文件密码]！");
    if (!password.isEmpty())
        content = decrypted(std::move(content), password);
    // isPlain() must stay first: it ensures the length that checksumOf() needs. Decrypted content
    // passes through here as well.
    if (!isPlain(content) || content.mid(checksumAt, checksumSize) != checksumOf(content))
        throw Failure("文件不完整或已被改动！");
    return content;
}

// --- values: SQLite stores anything in any column

QString fitting(const Column& column) {
    switch (column.type) {
    case FieldType::Text:
    case FieldType::Memo:
        // SQLite's length() counts characters in text, not bytes. A width of 0 sets no limit.
        return "typeof(%1) = 'text'" +
               (column.width ? " and length(%1) <= " + QString::number(column.width) : "");
    case FieldType::Int:
    case FieldType::Auto:
        return "typeof(%1) = 'integer' and %1 between -2147483647 and 2147483647";
    case FieldType::Decimal:
        return "typeof(%1) in ('integer', 'real') and %1 > -1e12 and %1 < 1e12";
    case FieldType::Date:
    case FieldType::DateTime:
        // Only text that SQLite writes back unchanged passes. The modifier makes it recalculate
        // the day, so 2023-02-30 turns into 2023-03-02 and is refused, as is a time with a T in
        // the middle. Year 0000 sorts before '0001'.
        return "%1 >= '0001' and %1 in (date(%1, '+0 days'), datetime(%1, '+0 days'))";
    case FieldType::Blob:
        return "typeof(%1) = 'blob'";
    }
    Q_UNREACHABLE();
}

// Key columns must be present and filled, others may be missing or null. The table needs at least
// one key column, whose value tells the user the place.
void checkValues(Database& database, const TableInfo& table) {
    const QStringList present = database.columnNames(table.name);
    QString cases;
    for (const Column& column : table.columns) {
        const bool isKey = table.isKey(column.name);
        // "is not true" also catches conditions that come out as null, such as an empty key or a
        // text from which date() can't make a day.
        if (present.contains(column.name, Qt::CaseInsensitive))
            cases += QString(" when (%1%2) is not true then '%3'")
                         .arg(isKey ? "" : column.name + " is null or ", fitting(column).arg(column.name),
                              column.name);
        else if (isKey)
            throw Failure(QString("文件中的[%1]没有列[%2]！").arg(table.title, column.name));
    }
    const Dataset wrong = database.select(
        QString("select * from (select case%1 end as misfit, substr(%2, 1, 30) as place from %3) "
                "where misfit is not null limit 1")
            .arg(cases, table.key.first(), table.name));
    if (!wrong.isEmpty())
        throw Failure(QString("文件中[%1](%2)的[%3]类型不对或太长！")
                          .arg(table.title, wrong.at(0).text("place"),
                               table.column(wrong.at(0).text("misfit"))->caption));
}

} // namespace

void writeExchangeFile(const QString& path, const std::function<void(Database&)>& fill) {
    if (QFileInfo::exists(path) && !beginsAsExchangeFile(path))
        throw Failure("创建数据库失败！原因：文件[" + path + "]已存在，而且不是交换文件，不能覆盖！");
    // Asked before the work starts, so an unreadable password stops the export before fill() runs.
    const QString password = filePassword();
    const QTemporaryDir folder;
    {
        // The block closes the database before its file is read. The file is temporary and useless
        // after a failure, so it can do without a journal on disk and without syncing.
        const auto database = Database::openFile(privateFile(folder));
        database->execute("pragma journal_mode = memory");
        database->execute("pragma synchronous = off");
        database->execute("pragma application_id = " + QString::number(applicationId));
        fill(*database);
        database->execute("create table Exported (SJ text)");
        database->execute("insert into Exported (SJ) values (?)", {FormDM->MainConnection->now()});
    }
    QByteArray content = contentOf(privateFile(folder));
    // Exchanges four bytes for four, so nothing shifts. Whatever fill() put into user_version is
    // lost here.
    content.replace(checksumAt, checksumSize, checksumOf(content));
    store(path, password.isEmpty() ? content : encrypted(std::move(content), password));
}

ExchangeFile::ExchangeFile(const QString& path) : exported_(QFileInfo(path).lastModified()) {
    // SQLite opens a plain copy in the object's own folder, so the original file isn't touched.
    store(privateFile(folder_), plainContentOf(path));
    database_ = Database::openFile(privateFile(folder_));
    // Both settings precede the first query: the first restricts what the file's own schema may
    // call, the second makes later writes on this connection fail.
    database_->execute("pragma trusted_schema = off");
    database_->execute("pragma query_only = on");
    const Dataset tables = database_->select("select name, rootpage from sqlite_master where type = 'table'");
    for (int i = 0; i < tables.count(); ++i) {
        // Tables that the catalogue doesn't know are passed over. A misfit in a known one throws
        // out of the constructor, so the caller gets no object.
        const TableInfo* table = Catalogue::instance().table(tables.at(i).text("name"));
        if (table && tables.at(i).integer("rootpage") == 0) // a virtual one
            throw Failure("文件中的[" + table->title + "]不是数据表！");
        if (table)
            checkValues(*database_, *table);
    }
    // An earlier version wrote no time of its own. That of the file is new with every copy.
    if (database_->tableNames().contains("Exported"))
        exported_ = database_->value("select SJ from Exported").toDateTime();
}

bool isExchangeFile(Database& database) {
    return database.engine() == Database::Engine::Sqlite &&
           database.value("select application_id from pragma_application_id").toInt() == applicationId;
}
