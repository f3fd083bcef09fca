#pragma once
#include "sales/sale.h"
#include "sales/salesform.h"

// The sales slip, mostly for customers who buy wholesale and pay later.
class TFormXS_XSD : public SalesForm {
public:
    explicit TFormXS_XSD(QWidget* parent = nullptr);

protected:
    bool assignPayment() override;
    bool printNow() override;
    void audited() override;
    QString removalNotice() override { return refund(true); }

private:
    QString refund(bool isDeleted); // what is left to do for whoever took the money
    Sale& sale() { return static_cast<Sale&>(document()); }
    void copyFrom(const QString& code, const QString& title);

    QCheckBox* byCategory_;
};
