#pragma once
#include "gsp/frames/qualityrecord.h"

#include <QDialog>

class QPushButton;
class QTabWidget;
class QVBoxLayout;

// Asked when what was just saved in a window for new records is about to change: whoever enters several in a
// row may mean the next one.
bool mayReplaceSaved(QWidget* owner);

// Enters one quality record. Opened from a list it can go through the list's records, which moves the list
// too.
class QualityForm : public QDialog {
public:
    // The list's current record; without a list a new one, which may belong to a record of another register.
    QualityForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list, const QVariant& parent = {});

    RowView record() const { return record_.head(); }
    void reject() override; // asks before changes are lost

protected:
    // A fault in the record takes the user to its box.
    bool attemptHere(const QString& failurePrefix, const std::function<void()>& action);
    // The same for what is typed: it is stored first.
    bool perform(const QString& failurePrefix, const std::function<void()>& action);
    // For whatever stores the record: asks before it takes the place of the one just saved.
    bool store(const QString& failurePrefix, const std::function<void()>& action);
    virtual void showRecord();
    virtual bool finishEntries();
    virtual EntryResult enter(const QString& field, const QString& text);
    virtual void choose(const QString& field); // the button of its box

    QualityRecord record_;
    class QHBoxLayout* buttons_ = nullptr;
    QPushButton* save_ = nullptr;

private:
    void passFilledBoxes();
    FieldForm* makeBoxes(const QList<QList<RecordBox>>& lines);
    FieldBox shown(FieldBox box) const;
    QLayout* makeColumn(const QList<BoxGroup>& groups);
    QLayout* makeButtons();

    EntryResult enterDrug(const QString& text, bool isCode);
    void chooseDrug();
    EntryResult enterPartner(const QString& text);
    void choosePartner();
    void signInOrder(int step);
    void lockSteps();
    void changed(const QString& field);
    void fillOffers();
    void offerDepartment();
    void focusBox(const QString& field);

    void browse(int step);
    bool mayLeave();
    void save();

    Dataset* const list_;
    QList<Choice> departments_;
    QList<FieldForm*> boxes_;
    QPushButton *prior_ = nullptr, *next_ = nullptr;
};
