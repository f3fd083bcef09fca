#pragma once
#include "purchase/arrivals/arrival.h"
#include "purchase/purchaseform.h"

class ArrivalForm : public PurchaseForm {
protected:
    ArrivalForm(std::unique_ptr<Arrival> document, const DocumentLayout& layout, QWidget* parent);
};

// The receiving note.
class TFormCG_SHD : public ArrivalForm {
public:
    explicit TFormCG_SHD(QWidget* parent = nullptr);

protected:
    void refresh() override;

private:
    void addTemperature(const QString& name, const QString& caption, const QString& field);

    QList<QLineEdit*> temperatures_;
    QString shown_;
};

// The acceptance.
class TFormCG_YSD : public ArrivalForm {
public:
    explicit TFormCG_YSD(QWidget* parent = nullptr);

protected:
    void showCurrentLine() override;

private:
    Acceptance& acceptance() { return static_cast<Acceptance&>(document()); }
    QWidget* photoButtons();

    FieldForm* inspection_ = nullptr;
    QPushButton *capture_, *choose_, *view_, *remove_;
};
