#pragma once
#include "ledger/setuprows.h"

class Shifts : public SetupRows {
public:
    Shifts();
    // The code of the one that begins, or ends, closest to this time.
    QString nearest(const QTime& time, bool isEnd) const;

protected:
    QString fault(const RowView& row) const override;
    void complete(const Row& row) override;
};

// The one row of the employee with this code or login; a Failure unless he is in service.
Dataset signingEmployee(const QString& text);

// An employee comes or goes, or is entered as not there.
struct Sign {
    enum Kind { Present, Absent, OnLeave };
    QString employee, shift;
    bool isEnd = false;
    Kind kind = Present;
    QString reason = {}, remark = {};
};
// Answers what he is told. A second one for the same day, shift and end of it is a CheckFailure.
QString recordSign(const Sign& sign, const QDateTime& now);
