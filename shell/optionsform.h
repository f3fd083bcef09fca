#pragma once
#include "core/data/dataset.h"

#include <QDialog>

#include <vector>

// The options of the account set and of this workstation.
class TFormZT_Option : public QDialog {
    Q_OBJECT
public:
    explicit TFormZT_Option(QWidget* parent = nullptr);
    void reject() override;

private:
    struct Box {
        const struct Option* option;
        QWidget* control;
        QString stored;
        int page;
    };
    QString read(const Option& option);
    QWidget* makeControl(const Option& option, const QString& value);
    void check() const; // a CheckFailure for the first change that can't be
    bool acceptsPrices();
    void save();
    void write(class Transaction& transaction, const Option& option, const QString& value);

    Dataset options_; // the row of the account set
    std::vector<Box> boxes_;
};
