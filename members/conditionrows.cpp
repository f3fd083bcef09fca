/*
 * Lets the user fill in up to three comparisons and turns them into one SQL condition. The
 * constructor builds a line for each operator, and condition() reads the boxes afresh at each
 * call. What a value means for a field is left to the test function handed in.
 */
#include "members/conditionrows.h"

#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>

Condition ConditionRows::numberTest(const QString& field, const QString& comparison, const QString& value) {
    // The value is bound, not pasted in: "SL", " > " and "5" give "SL > ?" with 5.
    return IsNumber(value) ? Condition{field + comparison + "?", {value.toDouble()}} : Condition();
}

ConditionRows::ConditionRows(const QList<Choice>& fields, const QString& first, Test test)
    : QGroupBox("汇总条件"), test_(std::move(test)) {
    auto* table = new QGridLayout(this);
    for (const auto& [caption, comparison] : {std::pair("等于", " = "), {"大于", " > "}, {"小于", " < "}}) {
        const Line line{new ChoiceBox, comparison, new WholeBox};
        line.field->setChoices(fields);
        line.field->setValue(first);
        line.field->setMinimumWidth(140);
        line.value->setFixedWidth(100);
        // The callback is looked up when the signal comes, so the owner may set it after
        // construction, but must do so before a field changes: an empty std::function throws.
        connect(line.field, &ChoiceBox::valueChanged, this, [this] { fieldChanged(); });
        const int row = int(lines_.size());
        table->addWidget(line.field, row, 0);
        table->addWidget(new QLabel(caption), row, 1);
        table->addWidget(line.value, row, 2);
        lines_ << line;
    }
}

Condition ConditionRows::condition() const {
    Condition all;
    for (const Line& line : lines_)
        if (const QString value = withoutFullWidth(line.value->text()); !value.isEmpty())
            all += test_(line.field->value(), line.comparison, value);
    return all;
}
