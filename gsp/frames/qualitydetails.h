#pragma once
#include "gsp/frames/qualitylist.h"

#include <QTabWidget>

// Below a list: what belongs to its current record, a page for each kind.
class QualityDetails : public QTabWidget {
public:
    explicit QualityDetails(const QList<QualityDetail>& details);

    void open(const QVariant& parent); // without one the pages are empty

private:
    struct Page {
        QualityDetail is;
        Dataset rows = {};
        DataGrid* grid = nullptr;
    };

    void addPage(Page& page);
    void load(Page& page);
    void add(Page& page);
    void edit(Page& page);
    void remove(Page& page);

    std::vector<Page> pages_;
    QVariant parent_;
};
