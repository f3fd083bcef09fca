#pragma once
#include "core/rules/periods.h"
#include "core/ui/entry.h"

#include <QGroupBox>

class ChoiceBox;
class QLineEdit;

// "汇总条件": a field that equals a value, one that is greater and one that is less.
class ConditionRows : public QGroupBox {
public:
    // Answers the test of a field; an empty one for a value that means nothing there.
    using Test =
        std::function<Condition(const QString& field, const QString& comparison, const QString& value)>;
    static Condition numberTest(const QString& field, const QString& comparison, const QString& value);

    ConditionRows(const QList<Choice>& fields, const QString& first, Test test = numberTest);
    Condition condition() const;
    std::function<void()> fieldChanged; // by the user

private:
    struct Line {
        ChoiceBox* field;
        QString comparison;
        QLineEdit* value;
    };
    QList<Line> lines_;
    const Test test_;
};
