/*
 * Keeps the head office's connection settings in section [JK] of the ini file and opens the
 * database they name. address() turns the stored texts into a ServerAddress; openHeadOffice()
 * connects with it and then checks that the database can take part in an exchange. Refusals are
 * Failures with a text for the user, so whoever gets a database back holds one that passed these
 * checks.
 */
#include "exchange/headoffice/server.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"

HeadOfficeSettings HeadOfficeSettings::read() {
    const IniFile& ini = FormDM->DefaultIni;
    return {ini.text("JK", "Server"), ini.text("JK", "User"),
            openSecret(ini.text("JK", "Password"), FormDM->DataFolder), ini.text("JK", "Dbname")};
}

void HeadOfficeSettings::write() const {
    // Sealed before begin(), so that trouble with the sealing can't interrupt a change of the ini
    // file.
    const QString sealed = sealSecret(password, FormDM->DataFolder);
    IniFile& ini = FormDM->DefaultIni;
    ini.begin();
    ini.set("JK", "Server", server);
    ini.set("JK", "User", user);
    ini.set("JK", "Password", sealed);
    ini.set("JK", "Dbname", database);
    ini.commit();
}

ServerAddress HeadOfficeSettings::address() const {
    // "db1, 5433" gives the host "db1" and the port 5433. Without a comma the port's part is
    // empty, and the port that a ServerAddress begins with stays.
    ServerAddress address{.host = server.section(',', 0, 0).trimmed(),
                          .database = database,
                          .user = user,
                          .password = user.contains("MD5") ? MD5Hex(password) : password};
    if (address.host.isEmpty() || database.isEmpty())
        throw Failure(QString("[%1]还没有配置！").arg(address.host.isEmpty() ? "服务器" : "数据库"));
    if (const QString port = server.section(',', 1).trimmed(); !port.isEmpty())
        address.port = port.toUShort();
    // toUShort() answers 0 for what is no number or doesn't fit, so this one test refuses "abc",
    // "0" and "70000".
    if (address.port == 0)
        throw Failure("[服务器]中逗号后面的端口只能是1到65535！");
    return address;
}

// A server has many names, but one moment at which it was started.
static QString identityOf(Database& database) {
    // The databases of one server share its starting time, so the name has to be part of the
    // identity.
    return database
        .value("select extract(epoch from pg_postmaster_start_time()) || ' ' || current_database()")
        .toString();
}

static bool lacksAnything(Database& database) {
    const QStringList present = database.tableNames();
    // Only what is missing counts; tables and columns that the catalogue doesn't know are no
    // obstacle.
    return std::ranges::any_of(Catalogue::instance().tables(), [&](const TableInfo& table) {
        if (!present.contains(table.name, Qt::CaseInsensitive))
            return true;
        const QStringList columns = database.columnNames(table.name);
        return std::ranges::any_of(table.columns, [&](const Column& column) {
            return !columns.contains(column.name, Qt::CaseInsensitive);
        });
    });
}

std::unique_ptr<Database> openHeadOffice(const ServerAddress& address) {
    auto database = Database::openServer(address);
    if (!database->tableNames().contains("GG_XTBL", Qt::CaseInsensitive))
        throw Failure("数据库[" + address.database + "]中没有帐套！");
    // The comparison of all tables and columns is made only if isCurrent() says no. A schema that
    // differs but lacks nothing is accepted.
    if (!Catalogue::instance().isCurrent(*database) && lacksAnything(*database))
        throw Failure("总店帐套的版本比本店的旧，请先在总店升级程序并登录一次！");
    Database& own = *FormDM->MainConnection;
    if (own.engine() == Database::Engine::Postgres && identityOf(own) == identityOf(*database))
        throw Failure("数据库[" + address.database + "]是本店自己的帐套，不是总店的！");
    return database;
}
