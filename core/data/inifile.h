#pragma once
#include <QString>
#include <QVariant>

#include <memory>

// The whole numbers that a key of a settings file may hold.
struct SettingRange {
    int least, most;
    bool holds(int value) const { return value >= least && value <= most; }
};
SettingRange settingRange(const QString& section, const QString& key);

// A settings file: sections with keys, UTF-8. What is set is written at once.
class IniFile {
public:
    explicit IniFile(const QString& path); // a file that isn't there is empty; a damaged one is a Failure
    ~IniFile();

    QString text(const QString& section, const QString& key, const QString& fallback = {}) const;
    // The fallback also for a number outside the key's range: people edit these files by hand.
    int integer(const QString& section, const QString& key, int fallback) const;
    bool flag(const QString& section, const QString& key, bool fallback) const;
    void set(const QString& section, const QString& key, const QString& value);
    void set(const QString& section, const QString& key, int value) {
        set(section, key, QString::number(value));
    }
    void set(const QString& section, const QString& key, bool value) { set(section, key, value ? "1" : "0"); }
    void set(const QString& section, const QString& key, const char* value) {
        set(section, key, QString(value));
    }

    // A habit of the user, such as the size of a window: where it can't be written he goes on without.
    void keep(const QString& section, const QString& key, const QVariant& value);

    // Several changes, one write.
    void begin();
    void commit();

private:
    void load();
    void save();
    struct Store;
    QString path_;
    std::unique_ptr<Store> store_;
    int batch_ = 0;
};
