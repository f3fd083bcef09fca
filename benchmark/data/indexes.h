#pragma once
#include "core/data/catalogue.h"
#include "core/data/database.h"

// For millions of new rows: sorted once at the end, indexes take a fraction of the time.
inline void dropIndexes(Database& database, const QStringList& tables) {
    for (const QString& table : tables)
        for (int i = 1; i <= Catalogue::instance().table(table)->indexes.size(); ++i)
            database.execute(QString("drop index %1_%2").arg(table).arg(i));
}

inline void restoreIndexes(Database& database) {
    database.execute("update GG_XTBL set SchemaMark = ''"); // as if it were older
    Catalogue::instance().upgrade(database);
}
