#pragma once
#include "core/data/dataset.h"

// Which tables take part in an exchange: their ticks in GG_TB_ZB, which all workstations share.
enum class TableGroup { Documents, DocumentsOfTill, BaseData };
Dataset exchangeTables(TableGroup group);
void tickTables(const QStringList& names, bool ticked);

struct ExchangeTable {
    QString name, title;
};
QList<ExchangeTable> tickedTables(const Dataset& tables);

// The departments with the files that they deliver, none of them chosen (XZ).
Dataset storeFiles();
// Stores the names that were changed; one that was emptied stays as it is.
void keepStoreFiles(const Dataset& stores);

// When the data received last were written, on whatever workstation: a store's, or those of the head office
// ("").
QDateTime newestData(const QString& store);
void setNewestData(const QString& store, const QDateTime& written);
