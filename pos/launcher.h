#pragma once
#include "counter/scanner.h"

#include <QDialog>

class QLabel;
class QMenu;

// The launcher that the till shows for its whole run.
class TFormPosMain : public QDialog {
    Q_OBJECT
public:
    TFormPosMain();

    void RefreshInfo();
    // Answers true when the user may not, after having said so.
    bool CheckRight(const QString& key, const QString& caption);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QLayout* makeButtons();
    QLayout* makeInformation();
    void countBirthdays();
    QWidget* makeStatusBar();
    void press(int digit);
    void changeAccountSet();

    QLabel *lbCorp_, *lbAddr_, *lbTele_, *lbWeb_;
    QList<QLabel*> panels_;
    QMenu* details_;
    std::unique_ptr<Scanner> scanner_; // what it types belongs to the counter
};
