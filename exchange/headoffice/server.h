#pragma once
#include "core/data/database.h"

// The head office's database as this workstation has it in [JK].
struct HeadOfficeSettings {
    QString server; // "host" or "host,port"
    QString user, password, database;

    static HeadOfficeSettings read();
    void write() const;
    ServerAddress address() const; // refused while something is missing
};

// Refuses a database without an account set, and the one that is open. Its schema is left as it is.
std::unique_ptr<Database> openHeadOffice(const ServerAddress& address);
