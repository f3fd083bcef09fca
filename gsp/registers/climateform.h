#pragma once
#include "gsp/registers/climatemonth.h"

#include <QWidget>

class ChoiceBox;
class ChoiceRow;
class CommandBar;
class DataGrid;
struct QualityPrint;

// The monthly sheet of temperature and humidity, written directly into its grid.
class ClimateForm : public QWidget {
public:
    explicit ClimateForm(QWidget* parent = nullptr);

protected:
    void closeEvent(QCloseEvent* event) override; // asks before changes are lost

private:
    void makeCommands(CommandBar* commands);
    QLayout* makeChoices();
    DataGrid* makeGrid();

    void search();
    void goToNext();
    void save();
    void renew();
    void followDay(const QDate& last);
    void requireShown() const;
    void remove();
    bool mayLeave();
    QualityPrint printed() const;

    ClimateMonth month_;
    QString departmentName_; // of the last search
    ChoiceBox* department_;
    ChoiceBox* year_;
    ChoiceRow* monthNumber_;
    DataGrid* grid_;
};
