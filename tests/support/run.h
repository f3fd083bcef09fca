#pragma once
#include "core/rules/context.h"
#include "tests/support/accountset.h"

#include <QTemporaryDir>

// The context of a run on an account set of its own, with the administrator logged in.
class TestRun {
public:
    explicit TestRun(Database::Engine engine);

    // Adds an employee with these rights (texts of quoted keys) and makes him the user.
    void becomeEmployee(const QString& code, const QString& menus = {}, const QString& documents = {},
                        const QString& departments = {}, const QString& others = {});
    void execute(const QString& sql, const QVariantList& values = {}) {
        FormDM->MainConnection->execute(sql, values);
    }
    QVariant value(const QString& sql, const QVariantList& values = {}) {
        return FormDM->MainConnection->value(sql, values);
    }

    TestAccountSet set;

private:
    QTemporaryDir folder_;
    TFormDM context_;
};

// A suite on both databases with a run of its own for each test.
class RunOnBothDatabases : public OnBothDatabases {
protected:
    void SetUp() override {
        OnBothDatabases::SetUp();
        if (!IsSkipped())
            run.emplace(GetParam());
    }
    std::optional<TestRun> run;
};
