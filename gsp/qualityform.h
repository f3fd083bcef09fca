#pragma once
#include "gsp/qualityrecord.h"

#include <QDialog>

class QPushButton;

// Enters one quality record. Opened from a list it can go through the list's records, which moves the list
// too.
class QualityForm : public QDialog {
public:
    QualityForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list = nullptr);

    RowView record() const { return record_.head(); }
    void reject() override; // asks before changes are lost

private:
    QList<QList<FieldBox>> boxes() const;
    QLayout* makeButtons();
    void fillOffers();
    void browse(int step);
    void updateButtons();
    bool mayLeave();
    void save();

    QualityRecord record_;
    Dataset* list_;
    FieldForm* boxes_ = nullptr;
    QPushButton *prior_ = nullptr, *next_ = nullptr;
};
