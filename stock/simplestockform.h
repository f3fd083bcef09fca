#pragma once
#include "documents/documentform.h"
#include "stock/simplestock.h"

// Loss (TFormKC_BSD), overage (TFormKC_BYD), other in (TFormKC_ORD) and other out (TFormKC_OCD).
class SimpleStockForm : public DocumentForm {
public:
    SimpleStockForm(const SimpleStockKind& kind, const QString& name, const QString& caption,
                    QWidget* parent = nullptr);

protected:
    void refresh() override;
    void lineButton(const Row& line, const QString& field) override;
    void completeReport(Report& report) override;

private:
    SimpleStockDocument& stock() { return static_cast<SimpleStockDocument&>(document()); }

    QPushButton* expired_ = nullptr;
};
