#pragma once
#include "documents/departmentform.h"
#include "settlement/writeoff.h"

class QLabel;

// The write-off, with its two lists one above the other.
class TFormJS_HXD : public DepartmentForm {
public:
    explicit TFormJS_HXD(QWidget* parent = nullptr);

protected:
    void refresh() override;
    void beginEntry() override { headerForm()->focusBox("DWBM"); }
    void focusOn(const CheckFailure& failure) override;
    void completeReport(Report& report) override;

private:
    // Each grid shows a copy of its lines.
    struct List {
        Dataset rows;
        DataGrid* grid = nullptr;
        QLabel* title = nullptr;
    };

    WriteOff& writeOff() { return static_cast<WriteOff&>(document()); }
    List& list(int which) { return lists_[which - 1]; }
    void arrange(int which, DataGrid* grid, QHBoxLayout* tools);
    void showList(int which);
    void addDepartmentChoice();

    List lists_[2];
    QList<QPushButton*> tools_;
};
