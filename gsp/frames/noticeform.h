#pragma once
#include "core/print/report.h"
#include "gsp/frames/qualityform.h"

#include <memory>

// Enters a numbered record, approves it and prints it by itself.
class NoticeForm : public QualityForm {
public:
    template <class... Record>
    explicit NoticeForm(QWidget* owner, const QualityRecordKind& kind, Record&&... record)
        : QualityForm(owner, kind, std::forward<Record>(record)...) {
        makeCommands();
    }

protected:
    void showRecord() override;

private:
    void makeCommands();
    void approve(bool approved);
    void print();
    Report report();
    QString formatCode() const;
    bool mayDo(const QString& action);

    QPushButton *approve_ = nullptr, *withdraw_ = nullptr;
};

// The dialog for a kind: for a new record, or for the current one of a list.
std::unique_ptr<QualityForm> qualityForm(QWidget* owner, const QualityRecordKind& kind,
                                         Dataset* list = nullptr);
