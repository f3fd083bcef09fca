/*
 * Declares the window for returned drugs, a SalesForm whose document is a SalesReturn.
 */
#pragma once
#include "sales/salesform.h"
#include "sales/salesreturn.h"

// The sales return.
class TFormXS_THD : public SalesForm {
public:
    explicit TFormXS_THD(QWidget* parent = nullptr);

protected:
    QStringList pickDrugs() override;
    void enterCodes(const Row& line) override;
    QString removalNotice() override;
    bool assignPayment() override;
    void refresh() override;

private:
    SalesReturn& salesReturn() { return static_cast<SalesReturn&>(document()); }
    void copySale();

    // The state for which the grid was last set up; refresh compares with it.
    bool isCopied_ = false;
};
