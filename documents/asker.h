#pragma once
#include "masterdata/dialogs.h"
#include "masterdata/lookup/search.h"
#include "masterdata/records/accounts.h"

#include <QStringList>

class QWidget;

// What the rules of a document ask its user in the middle of a step. The window shows dialogs; tests answer
// from a script.
class Asker {
public:
    virtual ~Asker() = default;
    virtual bool confirm(const QString& question) = 0; // No is preset
    virtual void inform(const QString&) {}
    // One of several rows that a search found; none when the user cancels.
    virtual RowView pickDrug(const Dataset& found) = 0;
    virtual RowView pickPartner(const Dataset& found) = 0;
    virtual RowView pickBatch(const Dataset& found) = 0;
    virtual std::optional<CodeName> pickStorehouse(const QString& department) = 0;
    // One of the names in a table of codes that a text may mean; "" when the user cancels.
    virtual QString pickName(const QString& caption, const QString& table, const QString& text) = 0;
    // The code of a drug that the user adds now, "" when he doesn't.
    virtual QString addDrug(const QString& barCode) = 0;
    virtual std::optional<Account> pickAccount() { return {}; }
    // What an account is also kept by: a partner "DW", department "BM" or employee "YG".
    virtual std::optional<CodeName> pickItem(const QString& /*kind*/, const QString& /*current*/) {
        return {};
    }
};

class WindowAsker : public Asker {
public:
    explicit WindowAsker(QWidget* owner) : owner_(owner) {}
    bool confirm(const QString& question) override;
    void inform(const QString& text) override;
    RowView pickDrug(const Dataset& found) override;
    RowView pickPartner(const Dataset& found) override;
    RowView pickBatch(const Dataset& found) override;
    std::optional<CodeName> pickStorehouse(const QString& department) override;
    QString pickName(const QString& caption, const QString& table, const QString& text) override;
    QString addDrug(const QString& barCode) override;
    std::optional<Account> pickAccount() override;
    std::optional<CodeName> pickItem(const QString& kind, const QString& current) override;

protected:
    QWidget* owner_;
};
