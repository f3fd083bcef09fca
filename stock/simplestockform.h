/*
 * Declares the one form class behind all four documents; the kind given to its constructor decides
 * which of them it shows.
 */
#pragma once
#include "stock/simplestock.h"
#include "stock/storehouseform.h"

// Loss (TFormKC_BSD), overage (TFormKC_BYD), other in (TFormKC_ORD) and other out (TFormKC_OCD).
class SimpleStockForm : public StorehouseForm {
public:
    SimpleStockForm(const SimpleStockKind& kind, const QString& name, const QString& caption,
                    QWidget* parent = nullptr);

protected:
    void refresh() override;
    QStringList pickDrugs() override;
    void lineButton(const Row& line, const QString& field) override;
    void completeReport(Report& report) override;

private:
    SimpleStockDocument& stock() { return static_cast<SimpleStockDocument&>(document()); }

    // Stays null except in the loss form, so test it before use.
    QPushButton* expired_ = nullptr;
};
