#pragma once
#include "tests/support/documents/documenttest.h"
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/pharmacy/business.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

#include <QThread>

// What must hold whatever the workstations of a pharmacy did at once.
inline void expectSoundBooks() {
    Database& database = *FormDM->MainConnection;
    EXPECT_AGREES(database);
    EXPECT_EQ(database.value("select count(*) from KC_KCDTB where KYSL < 0 and CKBM <> ''").toInt(), 0);
}

// The simulated pharmacy, today.
struct Pharmacy : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        if (!IsSkipped())
            openPharmacy(FormDM->BusinessDate);
    }
    // The server may still be busy with the last thing that a workstation sent.
    static void awaitServer() {
        while (GetParam() == Database::Engine::Postgres &&
               count("pg_stat_activity where datname = current_database() and pid <> pg_backend_pid() and "
                     "backend_type = 'client backend'") > 0)
            QThread::msleep(5);
    }
};

// The process of another workstation of the administrator.
struct Workstation : WorkerRun {
    explicit Workstation(const QStringList& words) : WorkerRun(words) {
        FormDM->NumberingStation = words[2].right(2); // each has numbers of its own
        FormDM->DefaultSettlementCode = "01";
    }
};
