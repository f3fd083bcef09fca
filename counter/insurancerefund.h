#pragma once
#include "exchange/insurance/insurance.h"
#include "sales/salesreturn.h"

// What the medical insurance paid of the sale that a return was copied from. It takes that back in a trade
// that stays open until the return is posted, and is cancelled when it isn't.
class InsuranceRefund {
public:
    InsuranceRefund(SalesReturn& goods, Asker& asker);
    ~InsuranceRefund();
    InsuranceRefund(const InsuranceRefund&) = delete;
    InsuranceRefund& operator=(const InsuranceRefund&) = delete;

    double amount() const { return settled_.sum("TCZF") + settled_.sum("GRZF"); }
    void open();    // a refusal is a Failure
    void post();    // the return, with what the insurance takes back
    void confirm(); // what the posted return has recorded

private:
    void record();

    SalesReturn& goods_;
    Asker& asker_;
    Dataset settled_; // of the sale that it had settled
    InsuranceTrade trade_;
};
