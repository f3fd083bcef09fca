#pragma once
#include "gsp/frames/noticeform.h"
#include "gsp/maintenance/batchgrid.h"

// A plan is a notice with batch rows.
class PlanForm : public NoticeForm {
public:
    PlanForm(QWidget* owner, const QualityRecordKind& plan, const BatchKind& lines, Dataset* list);
    ~PlanForm() override { delete lines_; } // before the rows that it shows

private:
    void showRecord() override;
    bool finishEntries() override;
    EntryResult enter(const QString& field, const QString& text) override;

    BatchGrid* const lines_;
};

// The rows of a record are entered together, and each stands for itself afterwards.
class BatchRecordForm : public QDialog {
public:
    BatchRecordForm(QWidget* owner, const BatchKind& kind, Dataset* list = nullptr);
    ~BatchRecordForm() override { delete grid_; }
    void reject() override;
    QVariant lastSaved; // its number

private:
    bool leavesStock(const QString& department);
    void load(const RowView& listed); // none: a new entry
    void browse(int step);
    bool mayLeave();
    bool replacesSaved() const; // by those of another day, drug or batch
    void save();

    const BatchKind& kind_;
    Dataset* list_;
    Dataset head_, rows_; // the department and day of all rows
    Dataset openedHead_, openedRows_;
    FieldForm* boxes_ = nullptr;
    BatchGrid* grid_ = nullptr;
    QPushButton *prior_ = nullptr, *next_ = nullptr;
};
