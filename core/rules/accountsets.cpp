/*
 * Keeps this workstation's list of account sets and login names in zt.db, and makes, joins and
 * opens the databases listed there. The list is opened through registry(), which adds missing
 * tables and, when the file is new, enters the set files it finds. createAccountSet fills a new
 * database or joins one on a server that is already filled, and enters the result last.
 * openAccountSet checks and upgrades a database on a connection of its own and only then hands it
 * to FormDM, whose data folder and main connection the functions here share.
 */
#include "core/rules/accountsets.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/passwords.h"

#include <QScopeGuard>

namespace {

// Name and type as the account set itself has them. An older one doesn't know its type.
void readIdentity(AccountSet& set, Database& database) {
    const Dataset options = database.select("select * from GG_XTBL", {}, "GG_XTBL");
    if (options.isEmpty())
        throw Failure("帐套选项表中没有数据！");
    set.name = options.at(0).text("DWMC");
    // Without a stored type the one already in `set` stays; typeOf writes it into the database
    // when the set is opened.
    if (options.has("ZTType") && !options.at(0).isEmpty("ZTType"))
        set.type = options.at(0).integer("ZTType");
}

// In the place of the entry with its number, if there is one.
void enter(Database& registry, const AccountSet& set) {
    const QString password = sealSecret(set.server.password, FormDM->DataFolder);
    // The whole row is replaced, so `set` must be complete: a field left at its default would
    // overwrite what the entry had.
    registry.execute(
        "insert or replace into GG_ZT (ID, MC, IsDefault, ZTType, DBType, DBFile, DBServer, DBName, DBUser, "
        "DBPassword) values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {set.id, set.name, set.isDefault, set.type, int(set.engine), set.file,
         set.server.host.isEmpty() ? QString() : QString("%1,%2").arg(set.server.host).arg(set.server.port),
         set.server.database, set.server.user, password});
}

// A list that was lost finds its files again. The number in a file's name is the set's own, which stands in
// its document numbers.
void listPresentFiles(Database& registry) {
    // The pattern of the folder listing also lets through names such as settings.db; this one
    // takes digits only, so that set12.db gives the number 12.
    static const QRegularExpression form("^set(\\d+)\\.db$");
    for (const QString& file : QDir(FormDM->DataFolder).entryList({"set*.db"}, QDir::Files)) {
        const auto match = form.match(file);
        if (!match.hasMatch())
            continue;
        // The file's name stands in until readIdentity finds the real one, so a set that can't be
        // read is still listed and recognisable.
        AccountSet set{.id = match.captured(1).toInt(), .name = file, .file = file};
        try {
            readIdentity(set, *set.connect());
        } catch (const Failure&) {
            // Its login will tell what is wrong with it.
        }
        enter(registry, set);
    }
}

std::unique_ptr<Database> registry() try {
    auto database = Database::openFile(FormDM->DataFolder + "/zt.db");
    // Read before any table is made, because this also tells a new list from an old one. An old
    // list that merely lacks one of the two tables gets that table, without a search for files.
    const QStringList existing = database->tableNames();
    for (const char* name : {"GG_ZT", "GG_DL"})
        if (!existing.contains(name, Qt::CaseInsensitive))
            Catalogue::instance().createTable(*database, *Catalogue::instance().table(name));
    if (existing.isEmpty())
        listPresentFiles(*database);
    return database;
} catch (const DatabaseFailure& failure) {
    // Advice to delete the list suits a damaged one alone, so other failures pass on unchanged.
    // After the deletion the next call finds no tables and lists the local files again.
    if (failure.kind != DatabaseFailure::Damaged)
        throw;
    throw Failure(QString("帐套列表[%1/zt.db]已损坏！\n请删除该文件后重新启动：本机的帐套会自动登记，"
                          "服务器上的帐套请用“新建帐套”重新加入。")
                      .arg(FormDM->DataFolder));
}

void fill(Database& database, const NewAccountSet& wanted) {
    // The options row is updated, not inserted: `create` has to have made it by the time it calls
    // the function given here.
    Catalogue::instance().create(database, [&] {
        database.execute("update GG_XTBL set DWMC = ?, DWJC = ?, ZTType = ?, AdminPassword = ?",
                         {wanted.companyName, wanted.companyName, wanted.type,
                          hashPassword(wanted.administratorPassword)});
        const QDate today = QDate::currentDate();
        // Today's month becomes the current one: storedPeriod in accountingperiod.cpp builds its
        // period from QYND and DQYF.
        database.execute("update GG_XTBL set QYND = ?, QYYF = ?, DQYF = ?",
                         {today.year(), today.month(), today.month()});
    });
}

// Answers the name of the file.
QString makeFile(int id, const NewAccountSet& wanted) {
    const QDir folder(FormDM->DataFolder);
    const auto nameOf = [](int number) { return QString("set%1.db").arg(number); };
    // Files that the list doesn't know count as well: with set3.db present, number 3 leads to
    // set4.db, and the existing file isn't touched.
    while (folder.exists(nameOf(id)))
        ++id;
    const QString path = folder.filePath(nameOf(id));
    try {
        fill(*Database::openFile(path), wanted);
    } catch (...) {
        // The connection was a temporary within the try block and is gone by now, so its files can
        // be removed. SQLite may have left its write-ahead log and shared memory beside the
        // database.
        for (const char* part : {"", "-wal", "-shm"})
            QFile::remove(path + part);
        throw;
    }
    return nameOf(id);
}

void createOnServer(const ServerAddress& address) {
    ServerAddress maintenance = address;
    // A database can't be created from a connection to itself, so this goes through the one that
    // PostgreSQL servers have by default.
    maintenance.database = "postgres";
    auto server = Database::openServer(maintenance);
    // An existing database is left as it is, whatever its name; the rule for names below concerns
    // new ones.
    if (server->value("select count(*) from pg_database where datname = ?", {address.database}).toInt())
        return;
    // The one place where a name must be part of the SQL text.
    static const QRegularExpression plain("^[a-z][a-z0-9_]{0,49}$");
    // One to 50 characters. PostgreSQL folds unquoted capitals to lower case, so the connection
    // made next under the given name would miss the database.
    if (!plain.match(address.database).hasMatch())
        throw Failure("数据库名称只能由小写字母、数字和下划线组成，并以字母开头！");
    // Type C knows the case of ASCII letters only, as SQLite does: searches take half the time.
    server->execute("create database " + address.database +
                    " template template0 encoding 'UTF8' lc_collate 'C' lc_ctype 'C'");
}

// Answers whether the database holds an account set already; fills one that holds none.
bool joinOrMake(AccountSet& set, const NewAccountSet& wanted) {
    // Must come first, as the connection below goes to the very database this may have to create.
    createOnServer(wanted.server);
    const auto database = Database::openServer(wanted.server);
    if (!database->tableNames().contains("gg_xtbl", Qt::CaseInsensitive)) {
        fill(*database, wanted);
        return false;
    }
    // Nothing of the set is taken over before the password matches. Afterwards its own name and
    // type replace those in `wanted`.
    if (!passwordMatches(wanted.administratorPassword,
                         database->value("select AdminPassword from GG_XTBL").toString()))
        throw Failure("该数据库中已有帐套，而管理员密码不正确！");
    readIdentity(set, *database);
    return true;
}

// The number stands in this workstation's document numbers, so it goes on with the entry.
void takePlace(AccountSet& set, const QList<AccountSet>& present,
               const std::function<bool(const AccountSet&)>& replaces) {
    // `replaces` is asked only when engine and database name agree, and the first entry it accepts
    // wins. With that entry's number, enter() overwrites it instead of adding a second; with no
    // match, the set keeps its new number.
    for (const AccountSet& listed : present)
        if (listed.engine == set.engine && listed.server.database == set.server.database &&
            replaces(listed)) {
            set.id = listed.id;
            set.isDefault = listed.isDefault;
            return;
        }
}

// An older account set learns its type from the first workstation that opens it.
int typeOf(Database& database, const AccountSet& listed) {
    const QString ask = "select ZTType from GG_XTBL";
    // The update spares a type that another workstation stored since the question, and asking
    // again afterwards gives both the same answer.
    if (database.value(ask).isNull())
        database.execute("update GG_XTBL set ZTType = ? where ZTType is null", {listed.type});
    return database.value(ask).toInt();
}

// Options about money and records that each workstation once had for itself.
constexpr const char* formerSettings[][2] = {
    {"Public", "JD"},       {"Public", "TC"},       {"GSP", "GenerateDHD"},    {"GSP", "GenerateDHD_Days"},
    {"GSP", "GenerateSHD"}, {"GSP", "GenerateYSD"}, {"GSP", "GenerateCFD_HT"}, {"GSP", "GenerateCFD_QT"}};

// An older account set takes them from the first workstation that chose.
void takeFormerSettings(Database& database) {
    const Dataset options = database.select("select * from GG_XTBL", {}, "GG_XTBL");
    for (const auto& [section, key] : formerSettings) {
        // -1 stands for a key that Default.ini doesn't have, which leaves 0 free as a real choice.
        const int value = FormDM->DefaultIni.integer(section, key, -1);
        // What the account set already holds wins over the workstation's value. The column decides
        // the form: in a text column 1 becomes T and 0 becomes F, while a numeric one takes 2 as
        // 2.
        if (value >= 0 && options.at(0).isEmpty(key))
            database.execute(QString("update GG_XTBL set %1 = ?").arg(key),
                             {options.column(key).isText() ? QVariant(value ? "T" : "F") : QVariant(value)});
    }
    const QString prescription = FormDM->DefaultIni.text("CFD", "DefaultID");
    // Default.ini serves all sets of the workstation, so the number may belong to a different one.
    // Returning here keeps the entry in the file until its own set is opened.
    if (prescription.isEmpty() ||
        !database.value("select 1 from CFD_ZB where ID = ?", {prescription}).isValid()) // another set's
        return;
    database.execute("update GG_XTBL set DEFAULT_CFD = ? where DEFAULT_CFD = ''", {prescription});
    FormDM->DefaultIni.keep("CFD", "DefaultID", ""); // or it would come back when nobody wants one any more
}

} // namespace

std::unique_ptr<Database> AccountSet::connect() const {
    if (engine == Database::Engine::Postgres)
        return Database::openServer(server);
    const QString path = QDir(FormDM->DataFolder).absoluteFilePath(file);
    // openFile creates a file that isn't there, as makeFile relies on. A lost set must therefore
    // be noticed here, or an empty database would take its place.
    if (!QFile::exists(path))
        throw Failure(QString("帐套文件[%1]不存在！").arg(path));
    return Database::openFile(path);
}

QList<AccountSet> accountSets() {
    QList<AccountSet> sets;
    const Dataset rows = registry()->select("select * from GG_ZT order by ID", {}, "GG_ZT");
    for (int i = 0; i < rows.count(); ++i) {
        const RowView row = rows.at(i);
        const bool onServer = row.integer("DBType") == 1;
        // The values follow the order of AccountSet's fields, up to `server`. `title` is left out
        // and so starts as a copy of the name. DBServer holds host and port as enter() joined
        // them: "srv,5432" is split at the comma.
        sets << AccountSet{row.integer("ID"),
                           row.text("MC"),
                           row.flag("IsDefault"),
                           row.integer("ZTType"),
                           onServer ? Database::Engine::Postgres : Database::Engine::Sqlite,
                           row.text("DBFile"),
                           {row.text("DBServer").section(',', 0, 0),
                            onServer ? row.text("DBServer").section(',', 1).toInt() : 0, row.text("DBName"),
                            row.text("DBUser"), openSecret(row.text("DBPassword"), FormDM->DataFolder)}};
        // Something was stored but opens to nothing: the sealed password can't be read here any
        // more.
        sets.last().passwordLost = !row.isEmpty("DBPassword") && sets.last().server.password.isEmpty();
    }
    // Names are counted first, since a set can't tell alone whether it needs the addition. Two
    // sets called A, in set1.db and set2.db, get the titles "A (set1.db)" and "A (set2.db)".
    QHash<QString, int> called;
    for (const AccountSet& set : std::as_const(sets))
        ++called[set.name];
    for (AccountSet& set : sets)
        if (called[set.name] > 1)
            set.title += " (" + (set.file.isEmpty() ? set.server.database : set.file) + ")";
    return sets;
}

AccountSet createAccountSet(const NewAccountSet& wanted,
                            const std::function<bool(const AccountSet&)>& replaces) {
    const QList<AccountSet> present = accountSets();
    AccountSet set;
    // One above the highest number listed: 0 and 3 give 4, leaving gaps unused, and an empty list
    // gives 0.
    for (const AccountSet& other : present)
        set.id = std::max(set.id, other.id + 1);
    set.name = wanted.companyName;
    set.isDefault = present.isEmpty();
    set.type = wanted.type;
    set.engine = wanted.engine;
    set.server = wanted.server;

    bool joined = false;
    if (set.engine == Database::Engine::Sqlite) {
        set.file = makeFile(set.id, wanted);
    } else {
        joined = joinOrMake(set, wanted);
        if (replaces)
            takePlace(set, present, replaces);
    }
    // A joined database has its rows from whoever made it, so populating is for new ones only.
    if (wanted.populate && !joined) {
        openAccountSet(set);
        // Runs after a failed login or populate, too. openAccountSet has already replaced the
        // former connection, so no set is open afterwards and the caller has to open one.
        const QScopeGuard close([] { FormDM->MainConnection.reset(); });
        logInAsAdministrator();
        wanted.populate();
    }
    // Entered last, so that a failure on the way doesn't leave an entry for a set that isn't
    // finished.
    enter(*registry(), set);
    return set;
}

void openAccountSet(const AccountSet& set) {
    auto database = set.connect();
    if (database->tableNames().isEmpty())
        throw Failure("帐套中没有数据，请用备份恢复！");
    if (database->value("select SoftVersion from GG_XTBL").toString() > ProgramVersion)
        throw Failure("当前软件版本过低！\n为了保证数据的一致性，请您升级到最新版本。");
    // Has to precede typeOf and takeFormerSettings: they name columns such as ZTType outright,
    // which an older set may lack.
    if (!Catalogue::instance().isCurrent(*database))
        Catalogue::instance().upgrade(*database);
    AccountSet present = set;
    readIdentity(present, *database);
    if (present.name != set.name) // it was changed in its options
        enter(*registry(), present);
    const int type = typeOf(*database, set);
    takeFormerSettings(*database);
    // Checks, upgrade and settings used the local connection, so a failure up to here leaves the
    // former one in place.
    FormDM->MainConnection = std::move(database);
    FormDM->AccountSetId = set.id;
    FormDM->AccountSetName = present.name;
    // Read anew because enter() may just have changed a name, and titles depend on all names
    // listed. A set that createAccountSet hasn't entered yet isn't found and keeps its plain name.
    for (const AccountSet& listed : accountSets())
        if (listed.id == set.id)
            FormDM->AccountSetName = listed.title;
    FormDM->AccountSetType = type;
    // The engine's number and the last digit of the set's: set 27 on a server, whose DBType is 1,
    // gives "17".
    FormDM->NumberingStation = QString::number(int(set.engine)) + QString::number(set.id % 10);
}

QList<std::pair<QString, int>> rememberedLogins() {
    QList<std::pair<QString, int>> logins;
    const Dataset rows = registry()->select("select DLMC, ZTID from GG_DL order by SJ desc", {}, "GG_DL");
    for (int i = 0; i < rows.count(); ++i)
        logins << std::pair(rows.at(i).text("DLMC"), rows.at(i).integer("ZTID"));
    return logins;
}

void rememberLogin(const QString& loginName, int accountSet) {
    // Each login name has one row, which moves to the latest set and time: used with set 1 and
    // then with set 3, it is remembered with 3 alone.
    registry()->execute("insert into GG_DL (DLMC, ZTID, SJ) values (?, ?, ?) "
                        "on conflict (DLMC) do update set ZTID = excluded.ZTID, SJ = excluded.SJ",
                        {loginName, accountSet, QDateTime::currentDateTime()});
}
