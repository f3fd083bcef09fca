#pragma once
#include "sales/officeform.h"
#include "sales/sale.h"

// The sales slip, mostly for customers who buy wholesale and pay later.
class TFormXS_XSD : public OfficeForm {
public:
    explicit TFormXS_XSD(QWidget* parent = nullptr);

protected:
    void assignPayment() override;
    bool printNow() override;

private:
    Sale& sale() { return static_cast<Sale&>(document()); }

    QCheckBox* byCategory_;
};
