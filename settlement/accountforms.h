#pragma once
#include "documents/departmentform.h"
#include "settlement/accountdocument.h"

// The windows of the documents that name accounts.

// Income (TFormJS_SRD), expense (TFormJS_ZCD) and incurred prepaid expense (TFormJS_FSD).
class AccountForm : public DepartmentForm {
public:
    explicit AccountForm(const AccountKind& kind, QWidget* parent = nullptr);

protected:
    void beginEntry() override;
    void renew() override;

private:
    void offerAccounts();
    void showAmortisations(); // TFormCX_TXLC

    Dataset offered_;
};

class TFormJS_TXD : public DepartmentForm {
public:
    explicit TFormJS_TXD(QWidget* parent = nullptr);

protected:
    void beginEntry() override { headerForm()->focusBox("KMBM"); }
};

class TFormJS_ZZD : public DepartmentForm {
public:
    explicit TFormJS_ZZD(QWidget* parent = nullptr);

protected:
    void completeReport(Report& report) override { report.title = "取现.存款.转帐单"; }
};
