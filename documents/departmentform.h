#pragma once
#include "core/data/rest.h"
#include "documents/departmentdocument.h"
#include "documents/documentform.h"
#include "masterdata/lookup/lists.h"

class PaymentLines;
class QLabel;

// The boxes that most headers and footers have.
FieldBox partnerBox(const QString& caption, int span = 2);
FieldBox departmentBox(const QString& caption = "部门：", const QString& field = "BMBM",
                       const DepartmentList& offered = {});
FieldBox handlerBox(const QString& caption);
FieldBox remarkBox(int lines = 2);
FieldBox invoiceKindBox();
FieldBox methodBox();
FieldBox assignmentButton();   // spreads what is paid over several accounts
QList<FieldBox> authorBoxes(); // who made it and who audited it

// The window of a department's document: it offers that department's staff and storehouses, the partners and
// the settlement methods, and shows the partner's balances.
class DepartmentForm : public DocumentForm {
public:
    DepartmentForm(std::unique_ptr<DepartmentDocument> document, const DocumentLayout& layout,
                   QWidget* parent);
    void review(const QString& number, const QString& word) override;

protected:
    bool event(QEvent* event) override;
    void refresh() override;
    void headerButton(const QString& field) override;
    virtual bool assignPayment(); // to several accounts; false when it was given up
    // What others may have changed, when the user comes back.
    virtual void renew() { showBalances(); }

private:
    DepartmentDocument& ours() { return static_cast<DepartmentDocument&>(document()); }
    PaymentLines* payment();
    void loadLists();
    void showBalances();

    QLabel* balances_;
    QPushButton* assign_ = nullptr;
    QString balancesOf_;
    Rests<> balancesRead_;
    QStringList listsOf_; // the document and the department for which they were read
};
