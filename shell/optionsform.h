#pragma once
#include "shell/options.h"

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
        const Option* option;
        QWidget* control;
        int page;
    };
    QWidget* makeControl(const Option& option, const QString& value);
    void takeEntries();
    void save();

    Options options_;
    std::vector<Box> boxes_;
};
