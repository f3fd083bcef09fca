/*
 * Declares the window for editing a purchase return, with its own lists of drugs and batches.
 */
#pragma once
#include "purchase/purchaseform.h"
#include "purchase/returns/purchasereturn.h"

// The purchase return.
class TFormCG_THD : public PurchaseForm {
public:
    explicit TFormCG_THD(QWidget* parent = nullptr);

protected:
    QStringList pickDrugs() override;
    void lineButton(const Row& line, const QString& field) override;

private:
    // The cast holds because the constructor always passes a PurchaseReturn.
    PurchaseReturn& goods() { return static_cast<PurchaseReturn&>(document()); }
};
