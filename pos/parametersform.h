/*
 * Declares a dialog whose choice boxes are each paired with a key, beside a list of check boxes.
 */
#pragma once
#include <QDialog>

class ChoiceBox;
class QCheckBox;

// The settings of a till's workstation.
class TFormSetupPosCS : public QDialog {
    Q_OBJECT
public:
    explicit TFormSetupPosCS(QWidget* parent = nullptr);

    // accept() and reject() of QDialog both end here.
    void done(int result) override;

private:
    struct Setting {
        const char* key; // in [Public]
        ChoiceBox* box;
    };
    QWidget* makeSwitches();
    QLayout* makeButtons();
    void save();
    void testDrawer();

    QList<Setting> settings_;
    QList<QCheckBox*> switches_;
};
