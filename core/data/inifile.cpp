/*
 * Keeps a settings file in memory and writes it back whole. Outside a batch, set() reads the file
 * again, changes one key and saves; between begin() and commit() the file is read once at the
 * start and saved once at the end, and batches may be nested. One mutex guards the stores of all
 * instances while they are read, changed or exchanged. Numbers are checked against ranges that
 * come from a settings file in the resources.
 */
#include "core/data/inifile.h"

#include "core/data/failure.h"

#include <QFile>
#include <QMutex>
#include <QSaveFile>

#define SI_NO_CONVERSION // the text stays UTF-8
#include <SimpleIni.h>

// A static library's resources have to be asked for.
static void openResources() {
    Q_INIT_RESOURCE(schema);
}

SettingRange settingRange(const QString& section, const QString& key) {
    static const IniFile ranges = [] {
        openResources();
        return IniFile(QStringLiteral(":/schema/settings.ini"));
    }();
    const QString any = ranges.text(QStringLiteral("*"), key, QStringLiteral("0 2147483647"));
    // The section's own range goes before the one under *, and that before the widest. Exactly one
    // space may part the numbers: "1 10" gives 1 to 10.
    const QStringList range = ranges.text(section, key, any).split(u' ');
    return {range[0].toInt(), range[1].toInt()};
}

// The thread that tries a server reads a setting too. Only the main thread writes.
static QMutex storeMutex;

struct IniFile::Store {
    CSimpleIniA ini{true, false, false};
};

IniFile::IniFile(const QString& path) : path_(path), store_(std::make_unique<Store>()) {
    load();
}

IniFile::~IniFile() = default;

void IniFile::load() {
    QFile file(path_);
    if (!file.exists())
        return;
    if (!file.open(QIODevice::ReadOnly))
        throw Failure(QStringLiteral("不能读取配置文件[%1]！\n%2").arg(path_, file.errorString()));
    const QByteArray bytes = file.readAll();
    // Parsed aside and exchanged only when whole, so a damaged file leaves the present values in
    // place.
    auto fresh = std::make_unique<Store>();
    if (bytes.contains('\0') || !bytes.isValidUtf8() ||
        fresh->ini.LoadData(bytes.constData(), size_t(bytes.size())) < 0)
        throw Failure(QStringLiteral("配置文件[%1]已损坏，请修复或删除后重新启动！").arg(path_));
    const QMutexLocker lock(&storeMutex);
    store_ = std::move(fresh);
}

void IniFile::begin() {
    if (batch_ == 0)
        load();
    ++batch_; // only now, or a file that couldn't be read once would never be saved again
}

QString IniFile::text(const QString& section, const QString& key, const QString& fallback) const {
    const QMutexLocker lock(&storeMutex);
    const char* value = store_->ini.GetValue(section.toUtf8(), key.toUtf8());
    // Copied while the lock is held, for the pointer leads into the store, which load() may
    // replace.
    return value ? QString::fromUtf8(value) : fallback;
}

int IniFile::integer(const QString& section, const QString& key, int fallback) const {
    bool ok = false;
    const int value = text(section, key).trimmed().toInt(&ok);
    // A number out of range isn't moved to the nearest limit: with 1 to 10, a 12 gives the
    // fallback.
    return ok && settingRange(section, key).holds(value) ? value : fallback;
}

bool IniFile::flag(const QString& section, const QString& key, bool fallback) const {
    const QString value = text(section, key).trimmed();
    return value.isEmpty() ? fallback : value != u"0";
}

void IniFile::set(const QString& section, const QString& key, const QString& value) {
    // A value lies on one line; what would end it is left out.
    QString line = value;
    // Within a batch, reading again would drop the changes that aren't saved yet.
    if (!batch_)
        load(); // the other program may have written to the same file
    line.remove(u'\r').replace(u'\n', u' ');
    // The line has no line break any more, so this fallback never equals it, and a missing key is
    // written even when its new value is empty.
    if (text(section, key, QStringLiteral("\n")) == line)
        return;
    // Locked only now, because load() and text() take the same mutex, which can't be locked twice.
    QMutexLocker lock(&storeMutex);
    store_->ini.SetValue(section.toUtf8(), key.toUtf8(), line.toUtf8());
    lock.unlock();
    if (!batch_)
        save();
}

void IniFile::keep(const QString& section, const QString& key, const QVariant& value) {
    try {
        // As a text, false would become "false", which flag() takes for true, since only "0" and
        // an empty value are treated otherwise.
        if (value.typeId() == QMetaType::Bool)
            set(section, key, value.toBool());
        else
            set(section, key, value.toString());
    } catch (const Failure& failure) {
        qWarning("%s", qPrintable(failure.text()));
    }
}

void IniFile::commit() {
    if (batch_ > 0 && --batch_ == 0)
        save();
}

void IniFile::save() {
    std::string bytes;
    store_->ini.Save(bytes);
    // The old file is replaced only by commit(), so a write that fails halfway leaves it whole.
    QSaveFile file(path_);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes.data(), qint64(bytes.size())) < 0 ||
        !file.commit())
        throw Failure(QStringLiteral("不能保存配置文件[%1]！\n%2").arg(path_, file.errorString()));
}
