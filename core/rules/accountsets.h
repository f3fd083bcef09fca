#pragma once
#include "core/data/database.h"

// An account set as the registry file of this workstation lists it.
struct AccountSet {
    int id = 0;
    QString name;
    bool isDefault = false;
    int type = 0; // 0 head office, else a store
    Database::Engine engine = Database::Engine::Sqlite;
    QString file; // within the data folder
    ServerAddress server;
    bool passwordLost = false; // the server's: the key that sealed it is gone
    QString title = name; // names the database, too, when another set, such as a copy, is called the same

    std::unique_ptr<Database> connect() const;
};

QList<AccountSet> accountSets();

struct NewAccountSet {
    QString companyName;
    int type = 0;
    Database::Engine engine = Database::Engine::Sqlite;
    ServerAddress server;
    QString administratorPassword;
    // Adds to the starting rows, while the new set is open and the administrator logged in.
    std::function<void()> populate = {};
};
// Makes the database and lists it. A server's database that holds an account set already is only listed, once
// the administrator's password is right: that is how further workstations join. `replaces` is asked about
// each listed set whose database has the same name: its server may have got another address or password.
AccountSet createAccountSet(const NewAccountSet& wanted,
                            const std::function<bool(const AccountSet& listed)>& replaces = {});

// Makes the set the one the program works on; the former stays when this fails.
void openAccountSet(const AccountSet& set);

// Login names used on this workstation, the latest first, with the account set each was last used for.
QList<std::pair<QString, int>> rememberedLogins();
void rememberLogin(const QString& loginName, int accountSet);
