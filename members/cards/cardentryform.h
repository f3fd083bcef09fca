/*
 * Declares a dialog that holds one MemberCard, with boxes for the card, the member and a password,
 * and a function whose optional result leaves room for no card.
 */
#pragma once
#include "masterdata/dialogs.h"

#include <QDialog>

class QLineEdit;

std::optional<MemberCard> InputMemberCard(QWidget* owner);

class TFormInputCard : public QDialog {
    Q_OBJECT
public:
    explicit TFormInputCard(QWidget* owner);
    // The reference points into the dialog, so a caller copies the card before the dialog is
    // destroyed.
    const MemberCard& found() const { return found_; }

protected:
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* memberBoxes();
    QWidget* passwordBoxes();
    void readCard(bool isAskedFor);
    void enterCard();
    void findMember(const QString& member, const QString& number);
    void findAgain();
    void clearMember();
    void changePassword();
    void clearPassword();

    MemberCard found_;
    QLineEdit* card_;
    QList<std::pair<QString, QLineEdit*>> figures_; // by the column of BM_WLDW
    QLineEdit *old_, *new_, *repeated_;
    QPushButton* ok_;
};
