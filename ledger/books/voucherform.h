#pragma once
#include "documents/documentform.h"
#include "ledger/books/voucher.h"

class QTreeWidget;

// Where accountants enter, correct and audit vouchers.
class TFormZW_Jzpz : public DocumentForm {
public:
    explicit TFormZW_Jzpz(QWidget* parent = nullptr);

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
    QTreeWidget* templates_;
};
