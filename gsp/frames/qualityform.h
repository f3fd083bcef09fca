#pragma once
#include "gsp/frames/qualityrecord.h"

#include <QDialog>

class QPushButton;
class QTabWidget;
class QVBoxLayout;

// Enters one quality record. Opened from a list it can go through the list's records, which moves the list
// too.
class QualityForm : public QDialog {
public:
    // A new record, which may belong to a record of another register.
    QualityForm(QWidget* owner, const QualityRecordKind& kind, const QVariant& parent = {});
    // The list's current record.
    QualityForm(QWidget* owner, const QualityRecordKind& kind, Dataset& list);

    RowView record() const { return record_.head(); }
    void reject() override; // asks before changes are lost

protected:
    // Stores what is being typed first. A fault in the record takes the user to its box.
    bool perform(const QString& failurePrefix, const std::function<void()>& action);
    virtual void showRecord();
    virtual bool finishEntries();

    QualityRecord record_;
    class QHBoxLayout* buttons_ = nullptr;

private:
    void build();
    void reachFilledBoxesLast();
    FieldForm* makeBoxes(const QList<QList<RecordBox>>& lines);
    FieldBox shown(FieldBox box) const;
    QLayout* makeColumn(const QList<BoxGroup>& groups);
    QLayout* makeButtons();

    EntryResult enter(const QString& field, const QString& text);
    void choose(const QString& field);
    EntryResult enterDrug(const QString& text, bool isCode);
    void chooseDrug();
    EntryResult enterPartner(const QString& text);
    void choosePartner();
    void sign();
    void signInOrder(int step);
    void lockSteps();
    void changed(const QString& field);
    void fillOffers();
    void focusBox(const QString& field);

    void browse(int step);
    bool mayLeave();
    void save();

    Dataset* list_ = nullptr;
    QList<FieldForm*> boxes_;
    QPushButton *prior_ = nullptr, *next_ = nullptr, *save_ = nullptr;
};
