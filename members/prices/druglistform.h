#pragma once
#include "core/rules/periods.h"
#include "members/listform.h"

class ChoiceBox;
class ConditionRows;
class GroupTree;
class SearchRow;

// Drugs with their prices, by department, category and conditions. The search hides rows that are loaded.
class DrugListForm : public ListForm {
protected:
    DrugListForm(const QString& name, const QString& caption, const QString& searchCaption, QWidget* parent);

    static QList<Choice> priceChoices(); // with the cost price for those who may see it
    // Below the filters stand the list and what the window has above it.
    void arrange(const QList<QWidget*>& ownFilters, QWidget* besideConditions, QWidget* aboveList = nullptr);
    virtual Dataset read(const Condition& chosen) = 0;
    void load();
    void filter();
    void focusByKey(Qt::Key key, QWidget* control);

    Dataset drugs;
    ChoiceBox* const departments; // "%" is all
    SearchRow* const search;

private:
    GroupTree* tree_;
    QString shown_; // whose drugs
    ConditionRows* conditions_;
};
