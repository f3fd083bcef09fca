/*
 * A dialog over two grids that share one VoucherTemplates: the left one picks the current
 * template, the right one edits its lines, and reject() guards unsaved changes.
 */
#pragma once
#include "ledger/books/vouchertemplates.h"

#include <QDialog>

class DataGrid;

// Keeps the templates for vouchers.
class TFormZW_JzpzMB : public QDialog {
public:
    explicit TFormZW_JzpzMB(QWidget* parent = nullptr);

protected:
    void reject() override;

private:
    QWidget* makeCommands();
    QWidget* makeTemplates();
    QWidget* makeLines();
    void takeAccount(const Row& line, const Account& account);
    void addTemplate();
    void removeTemplate();
    void addLine();
    void save();

    VoucherTemplates templates_;
    DataGrid* names_;
    DataGrid* lines_;
};
