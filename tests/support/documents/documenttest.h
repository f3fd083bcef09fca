#pragma once
#include "documents/goods/goodsdocument.h"
#include "tests/support/run.h"
#include "tests/support/worker.h"

// Takes the row with the wanted code out of every list and says Yes, unless told otherwise.
struct ScriptedAsker : Asker {
    QString wanted;
    bool yes = true;
    QStringList questions, heard;

    void inform(const QString& text) override { heard << text; }
    bool confirm(const QString& question) override {
        questions << question;
        return yes;
    }
    RowView pickDrug(const Dataset& found) override { return found.find({{"BM", wanted}}); }
    RowView pickPartner(const Dataset& found) override { return found.find({{"BM", wanted}}); }
    RowView pickBatch(const Dataset& found) override { return found.find({{"SCPH", wanted}}); }
    std::optional<CodeName> pickStorehouse(const QString&) override { return CodeName{wanted, wanted}; }
    QString pickName(const QString&, const QString&, const QString&) override { return wanted; }
    QString addDrug(const QString&) override { return {}; }
};

// A pharmacy with a few drugs and suppliers, on both databases.
class DocumentTest : public RunOnBothDatabases {
protected:
    void SetUp() override;
    // Types into a cell as the user would.
    static void type(Document& document, const Row& line, const QString& field, const QString& text);
    QString audit(Document& document); // "" or the refusal
    QString unaudit(Document& document);
    RowView stock(const QString& drug, const QString& batch);

    ScriptedAsker asker;

private:
    ScriptedAsker agreeing;
    Dataset stock_;
};

// The account set as another process opens it, and back.
QStringList addressOf(const TestAccountSet& set);
class WorkerRun {
public:
    explicit WorkerRun(const QStringList& address);

private:
    QTemporaryDir folder_;
    TFormDM context_;
};
