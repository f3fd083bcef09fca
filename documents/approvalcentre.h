#pragma once
#include "core/data/dataset.h"

#include <QWidget>

class DataGrid;

// Documents that somebody has to look over, of every window that is entered with a review. While the account
// set demands that, they are audited nowhere else.
class ApprovalCentre : public QWidget {
public:
    explicit ApprovalCentre(QWidget* parent = nullptr);
    void refresh();

private:
    void review();

    Dataset waiting_;
    DataGrid* grid_;
};

void registerApprovalCentre();
