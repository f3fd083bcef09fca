#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"
#include "exchange/headoffice/tables.h"

// What head office and stores send each other, from one database to another. Either of the two may be an
// exchange file. Each table is one transaction, and the first that fails ends the sending. Both functions
// answer what wasn't done, as texts for the user: nothing when all was. Where there is nothing to send, they
// fail.

struct SendingWatch {
    std::function<void(const QString& line)> log = [](const QString&) {};
    std::function<void(double done)> progress = [](double) {}; // from 0 to 1; a Failure cancels
};

struct BusinessRequest {
    QList<ExchangeTable> tables;
    // Whatever has gone already is looked at again from this day on; none: all there is.
    std::optional<Period> period = {};
    bool withPartners = true; // new ones, with their cards
    double share = 1;         // of each table's documents
};
// Audited documents that haven't gone yet, and those of the period. An account set books what is new to it,
// so sending twice changes nothing. A new partner waits for all his documents: they are in his balances
// already, and would count again if they came after him.
QStringList sendBusiness(Database& from, Database& to, const BusinessRequest& request,
                         const SendingWatch& watch = {});
QStringList exportBusiness(Database& store, const QString& path, const BusinessRequest& request,
                           const SendingWatch& watch = {});
// Refuses the file of another store. One without documents may be anybody's.
void requireDocumentsOf(const QString& store, Database& file, const QList<ExchangeTable>& tables);

// What a file brings of tables that weren't chosen, as texts for the user.
QStringList leftOut(Database& file, Database& here, const QList<ExchangeTable>& chosen);

struct BaseDataRequest {
    QList<ExchangeTable> tables;
    bool withPriceChanges = true;
    QDate today = {};              // those of the last seven days and of this one; none: all there are
    bool ofOwnDepartments = false; // none of the rows of departments that the user has no rights for
};
// The tables take the place of those that are there.
QStringList sendBaseData(Database& from, Database& to, const BaseDataRequest& request,
                         const SendingWatch& watch = {});
