#pragma once
#include "documents/documentform.h"
#include "ledger/books/voucher.h"

class QTreeWidget;

// Where accountants enter, correct and audit vouchers.
class TFormZW_Jzpz : public DocumentForm {
public:
    enum class Shown { InTab, InDialog };
    explicit TFormZW_Jzpz(QWidget* parent = nullptr, Shown shown = Shown::InTab);

protected:
    void refresh() override;
    void lineButton(const Row& line, const QString& field) override;
    void runCommand(int command) override;
    void completeReport(Report& report) override;

private:
    Voucher& voucher() { return static_cast<Voucher&>(document()); }
    void addTemplateTree();
    void listTemplates();
    void templateClicked(const QString& code, const QString& name);
    void useTemplate(const QString& code, const QString& name);

    QPushButton* balance_;
    QTreeWidget* templates_ = nullptr;
};

// The same in a dialog (TFormZW_JzpzShow). The user may go on to other vouchers there: only the database
// knows what became of this one.
void showVoucherDialog(QWidget* owner, const QString& number);

// What a print needs besides header and lines.
void completeVoucherReport(Report& report);
