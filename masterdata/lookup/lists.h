#pragma once
#include "core/data/catalogue.h"
#include "core/data/dataset.h"

// The lists behind boxes. Those with "all" begin with a row "%" "全部".

struct DepartmentList {
    bool withSections = true; // departments of kind "科室" keep no stock
    bool ofUser = true;       // only those the user has rights for
    bool all = false;
};
// BM, MC indented by level, MZ the plain name, CC, FL, LX, XZ and DBJ of the enabled departments. A user
// without a department gets the first one.
Dataset LoadDepartmentList(const DepartmentList& wanted = {});
// The names of those that the user has rights for; nothing when these are all.
QString ownDepartments();

// Those in use, or with goods that have yet to leave. A department without any answers the default one that
// its stock is kept under.
Dataset LoadStorehouseList(const QString& department, bool all = false);

// Enabled employees; by department ("" or "%" is any) and by posts ("销售岗,结算岗") as far as the account
// set's options limit them.
Dataset LoadEmployeeList(const QString& department, const QString& posts = {}, bool all = false);

Dataset LoadCarrierList(bool all = false);

// The enabled settlement methods of these kinds (0 cash, 1 deposit … 9 several accounts), of any without
// one, with all columns.
Dataset LoadSettlementMethods(const QList<int>& kinds = {});

// BM and MC of the enabled rows of a code table; those of a tree come indented by level.
Dataset LoadCodeList(const QString& table, bool all = false);

// Tables and columns that are named by data get into an SQL text only in the catalogue's own spelling; one
// that it doesn't know is a Failure.
const TableInfo& knownTable(const QString& table, const QStringList& columns);

// The name behind a code, "" without one.
QString LookupName(const QString& table, const QString& code);
// "" or the refusal of a default partner that isn't there or of the other kind.
QString partnerRefusal(const QString& code, bool isSupplier);
bool RecordExists(const QString& table, const QString& column, const QVariant& value);
