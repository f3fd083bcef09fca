/*
 * Declares one form for both arrival documents, whose constructor adds the controls of the given
 * kind.
 */
#pragma once
#include "purchase/arrivals/arrival.h"
#include "purchase/purchaseform.h"

// Receiving note (TFormCG_SHD) and acceptance (TFormCG_YSD).
class ArrivalForm : public PurchaseForm {
public:
    explicit ArrivalForm(const ArrivalKind& kind, QWidget* parent = nullptr);

protected:
    void refresh() override;
    void showCurrentLine() override;
    bool focusNextPrevChild(bool next) override;

private:
    // The cast holds because the constructor hands an Arrival to PurchaseForm.
    Arrival& arrival() { return static_cast<Arrival&>(document()); }
    void addTemperature(const QString& name, const QString& field, const QString& caption);
    void addFindings();
    QWidget* makePhotoButtons();

    // Empty for an acceptance.
    QList<QLineEdit*> temperatures_;
    // These and the two buttons below exist only for an acceptance.
    QList<QPushButton*> takePhoto_;
    QPushButton *showPhoto_ = nullptr, *deletePhoto_ = nullptr;
};
