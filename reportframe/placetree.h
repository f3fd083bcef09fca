#pragma once
#include "core/data/dataset.h"

#include <QTreeWidget>

#include <functional>

// A tree of codes that reads each level when the user opens it.
class PlaceTree : public QTreeWidget {
    Q_OBJECT
public:
    // BM and MC of the places below one; "" asks for those at the top.
    using Places = std::function<Dataset(const QString& above)>;
    explicit PlaceTree(Places places, QWidget* parent = nullptr);

    QString place() const; // the key of the current one
    QString placeName() const { return currentItem() ? currentItem()->text(0) : QString(); }

private:
    void load(QTreeWidgetItem* above);
    void add(QTreeWidgetItem* above, const Dataset& places);

    const Places places_;
};
