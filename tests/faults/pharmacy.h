#pragma once
#include "purchase/goodsreceipt.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

// A pharmacy with stock, in which several workstations run at once.
struct Pharmacy : DocumentTest {
    void SetUp() override;
    // What the posted documents say together is what the account set has, and no document is half there.
    void expectSoundBooks();
    int count(const QString& sql) { return run->value("select count(*) from " + sql).toInt(); }

private:
    void expectWholeDocuments(const QString& kind);
    void expectStock();
    void expectBalances();
    void expectCodes();
};

// A new receipt of the pharmacy's supplier.
void begin(GoodsReceipt& receipt, Asker& asker);

// The process of another workstation, where this employee works.
struct Workstation : WorkerRun {
    explicit Workstation(const QStringList& words) : WorkerRun(words) {
        FormDM->UserCode = FormDM->UserNo = words[2]; // each has numbers of his own
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = "01";
    }
};
