#pragma once
#include "documents/asker.h"

// For what follows from a choice: whoever chose another department isn't asked about each line.
class NobodyAsked : public Asker {
public:
    bool confirm(const QString&) override { return true; }
    RowView pickDrug(const Dataset&) override { return {}; }
    RowView pickPartner(const Dataset&) override { return {}; }
    RowView pickBatch(const Dataset&) override { return {}; }
    std::optional<CodeName> pickStorehouse(const QString&) override { return {}; }
    QString pickName(const QString&, const QString&, const QString&) override { return {}; }
    QString addDrug(const QString&) override { return {}; }
};
