#pragma once
#include "core/print/report.h"
#include "gsp/frames/qualityform.h"

#include <memory>

// Enters a numbered record, approves it and prints it by itself.
class NoticeForm : public QualityForm {
public:
    NoticeForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list);

protected:
    void showRecord() override;

private:
    void approve(bool approved);
    void print();
    Report report();
    QString formatCode() const;
    bool mayDo(const QString& action);

    QPushButton *approve_ = nullptr, *withdraw_ = nullptr;
};

// The usual dialog for a kind.
std::unique_ptr<QualityForm> qualityForm(QWidget* owner, const QualityRecordKind& kind,
                                         Dataset* list = nullptr);
