#pragma once
#include "masterdata/records/codetables.h"

inline constexpr char unsavedQuestion[] = "数据没有保存，您确信要退出吗";

// A short table that is kept in a dialog of the window that needs it.
class SetupRows : public CodeRows {
public:
    explicit SetupRows(CodeTable table);

protected:
    QString fault(const RowView& row) const override;
};
