#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

#include <QDialog>

#include <optional>

class FieldForm;

// Closes the current month, or opens the one before it again.
class TFormZW_JZ : public QDialog {
public:
    explicit TFormZW_JZ(QWidget* parent = nullptr);

private:
    void showMonth();
    void carry();
    void undo();
    void run(const QString& name, const std::function<QString()>& step); // answers what is left to do

    Dataset entered_;
    std::optional<Period> month_;
    FieldForm* boxes_;
    QList<QPushButton*> buttons_;
};
