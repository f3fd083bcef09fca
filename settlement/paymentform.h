/*
 * Puts one window on top of PaymentDocument for both receipts and payments, told apart by the
 * PaymentKind given to the constructor.
 */
#pragma once
#include "documents/departmentform.h"
#include "settlement/paymentdocument.h"

class QCheckBox;

// Of lines that settle open documents.
QList<GridColumn> settlingColumns();

// Receipt (TFormJS_SKD) and payment (TFormJS_FKD).
class PaymentForm : public DepartmentForm {
public:
    PaymentForm(const PaymentKind& kind, const QString& name, const QString& caption,
                QWidget* parent = nullptr);

protected:
    void refresh() override;
    void beginEntry() override;
    void showCurrentLine() override;

private:
    // The cast holds because the constructor hands a PaymentDocument to the base class.
    PaymentDocument& payment() { return static_cast<PaymentDocument&>(document()); }
    void allocate();

    QPushButton* allocate_;
    QPushButton* reload_;
    QPushButton* history_;
    QCheckBox* anyDepartment_;
    QLineEdit* total_;
};
