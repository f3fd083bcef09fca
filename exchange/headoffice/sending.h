#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"
#include "exchange/headoffice/tables.h"

// What head office and stores send each other, from one database to another. Either of the two may be an
// exchange file. Each table is one transaction, and the first that fails ends the sending. Both functions
// answer what wasn't done, as texts for the user: nothing when all was.

struct SendingWatch {
    std::function<void(const QString& line)> log = [](const QString&) {};
    std::function<void(double done)> progress = [](double) {}; // from 0 to 1; a Failure cancels
};

struct BusinessRequest {
    QList<ExchangeTable> tables;
    std::optional<Period> period = {}; // none: all there is
    bool withPartners = true;          // and cards, as far as they were registered in the period
    double share = 1;                  // of each table's documents
    // What the store sends too, but not now. A new partner waits for his documents in these tables: they
    // are in his balances already, and would count again if they came after him.
    QList<ExchangeTable> sentApart = {};
};
// Audited documents. An account set books those that are new to it, so sending twice changes nothing.
QStringList sendBusiness(Database& from, Database& to, const BusinessRequest& request,
                         const SendingWatch& watch = {});

struct BaseDataRequest {
    QList<ExchangeTable> tables;
    bool withPriceChanges = true;
    QDate today = {};              // those of the last seven days and of this one; none: all there are
    bool ofOwnDepartments = false; // none of the rows of departments that the user has no rights for
};
// The tables take the place of those that are there.
QStringList sendBaseData(Database& from, Database& to, const BaseDataRequest& request,
                         const SendingWatch& watch = {});
