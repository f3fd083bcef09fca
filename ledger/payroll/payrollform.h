/*
 * Declares the payroll window, a widget that holds one PayrollMonth and reaches the payroll
 * through it. Commands are passed around as Action functions, so that run() and addStep() take the
 * work to do as an argument. A step is declared together with the payroll states it belongs to.
 */
#pragma once
#include "core/print/report.h"
#include "core/ui/datagrid.h"
#include "ledger/payroll/payrollmonth.h"

class MonthBar;
class QBoxLayout;
class QCheckBox;
class QComboBox;

// The payroll sheet of a month, with its audit and its vouchers.
class TFormGZ_Main : public QWidget {
public:
    explicit TFormGZ_Main(QWidget* parent = nullptr);
    Report report() const; // what a print format is filled from

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    using Action = std::function<void()>;

    QWidget* makeCommands();
    void makeGrid();
    void makeMenu();
    QWidget* makeSteps();
    void addStep(QBoxLayout* group, const QString& name, const QString& text,
                 const QList<PayrollMonth::State>& states, const Action& run);
    void showColumns();
    void SetState();
    bool mayLeave();
    void run(const QString& name, const Action& action);
    void addLine();
    void pay();
    void editItems();
    void editBrackets();
    QString title() const;
    void print();

    // Has no default constructor and reads the database while it is constructed, so the window's
    // constructor must hand it a day of the month to show.
    PayrollMonth sheet_;
    QDate copied_;
    MonthBar* months_;
    DataGrid* grid_;
    QCheckBox* more_;
    QCheckBox* withTax_;
    QComboBox* account_;
    QAction* paste_;
    QList<QAction*> whenOpen_;
    QList<std::pair<QWidget*, QList<PayrollMonth::State>>> steps_;
};
