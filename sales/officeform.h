#pragma once
#include "sales/salesform.h"

// The arrangement that slip and return have in common: the header, with its field for the days until it must
// be paid, the lines, and a settlement bar that begins with method, split and totals.
DocumentLayout officeLayout(const FieldBox& paymentTerm, const QString& dueCaption);

// The window for a slip or a return of the back office.
class OfficeForm : public SalesForm {
public:
    // For the approval centre, which shows a document to whoever looks the goods over: he enters what he
    // finds about each line and audits it, and can change nothing else.
    void review(const QString& number);

protected:
    OfficeForm(std::unique_ptr<SalesDocument> document, const DocumentLayout& layout, QWidget* parent);
    ~OfficeForm() override;

    virtual void assignPayment() = 0; // to several accounts
    void refresh() override;
    bool canEdit() const override;
    bool mayAudit() override;
    void completeReport(Report& report) override;

private:
    SalesDocument& sales() { return static_cast<SalesDocument&>(document()); }

    void addFindings(const QString& check, const QString& action);

    QPushButton* assign_;
    FieldForm* findings_ = nullptr; // only for a review
};
