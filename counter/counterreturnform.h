#pragma once
#include "counter/counterform.h"
#include "sales/salesreturn.h"

class InsuranceRefund;

// The cashier takes goods back, pays the customer and puts them on the shelf in one step.
class TFormXS_THD_POS : public CounterForm {
public:
    explicit TFormXS_THD_POS(QWidget* parent);

protected:
    bool mayDropDocument() override;
    QStringList pickDrugs() override;
    void enterCodes(const Row& line) override;

private:
    SalesReturn& goods() { return static_cast<SalesReturn&>(document()); }
    void copySale();
    void finishReturn();
    bool splitRefund(InsuranceRefund& insurance);

    QCheckBox* prints_;
};
