#pragma once
#include "core/data/dataset.h"

#include <QWidget>

class DataGrid;

// Documents that somebody has to look the goods over for. While the account set demands that, they are
// audited nowhere else.
class ApprovalCentre : public QWidget {
public:
    explicit ApprovalCentre(QWidget* parent = nullptr);
    void refresh();

private:
    void review();

    Dataset waiting_;
    DataGrid* grid_;
};
