#pragma once
#include "core/data/failure.h"
#include "core/rules/periods.h"

#include <QHash>

#include <functional>

// What a report is asked for, as the filters of its window say it.
struct ReportRequest {
    Period period;
    QHash<QString, QString> values = {}; // by the filter's field; "" and "%" ask for all
    QHash<QString, QString> names = {};  // what the boxes show for them
    QStringList partly = {};             // fields that ask for all, of which the user sees a part
    Condition conditions = {};           // those of "条件"
    QString conditionText = {};          // as they are printed
    // Long work tells how far it has come. A Failure when the user has given up.
    std::function<void(qsizetype done, qsizetype of)> progress = [](qsizetype, qsizetype) {};

    QString value(const QString& field) const { return values.value(field); }
    bool isLimited(const QString& field) const;
    QString limit(const QString& field) const; // as paper names it; empty when nothing is left out
};

// What filters mean for a column, to be joined by "+=". Empty for a filter that asks for all.
Condition sameAs(const ReportRequest& request, const QString& field, const QString& column);
// Codes of trees begin with those above them.
Condition withAllBelow(const ReportRequest& request, const QString& field, const QString& column);

// All departments that the user has rights for, with their sections; of these, the chosen BMBM and those
// below it.
Condition inDepartments(const ReportRequest& request, const QString& column);
// The same for stock rows. A section has no stock of its own, but sells its department's.
enum class Departments { WithAllBelow, Alone };
Condition inStockOfDepartments(const ReportRequest& request, const QString& column,
                               Departments which = Departments::WithAllBelow);
// Leaves out the marked drugs, by their column BJ, for users who may not see them.
Condition visibleDrugs(const QString& column);
