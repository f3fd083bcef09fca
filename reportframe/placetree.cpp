/*
 * Fills a tree level by level: the constructor reads the top and opens its first place, and each
 * later level is read when its place is expanded. The code of a place is kept in the item's user
 * data, from where place() and the next read take it.
 */
#include "reportframe/placetree.h"

#include "core/ui/messages.h"

PlaceTree::PlaceTree(Places places, QWidget* parent) : QTreeWidget(parent), places_(std::move(places)) {
    setHeaderHidden(true);
    add(invisibleRootItem(), places_(""));
    connect(this, &QTreeWidget::itemExpanded, this, &PlaceTree::load);
    connect(this, &QTreeWidget::itemClicked, this, [](QTreeWidgetItem* place) { place->setExpanded(true); });
    setExpandsOnDoubleClick(false); // or its second click would close what the first one has opened
    setCurrentItem(topLevelItem(0));
    // itemExpanded is connected by now, so this also reads the second level.
    if (topLevelItemCount() > 0)
        topLevelItem(0)->setExpanded(true);
}

QString PlaceTree::place() const {
    return currentItem() ? currentItem()->data(0, Qt::UserRole).toString() : QString();
}

void PlaceTree::load(QTreeWidgetItem* above) {
    // A level that is there isn't read again, so closing and opening a place costs nothing.
    if (above->childCount() > 0)
        return;
    attempt(this, {}, [&] { add(above, places_(above->data(0, Qt::UserRole).toString())); });
    above->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
}

void PlaceTree::add(QTreeWidgetItem* above, const Dataset& places) {
    for (int i = 0; i < places.count(); ++i) {
        auto* item = new QTreeWidgetItem(above, {places.at(i).text("MC")});
        item->setData(0, Qt::UserRole, places.at(i).text("BM"));
        item->setToolTip(0, places.at(i).text("MC"));
        // Whether a place has children isn't known yet; without the forced indicator the user
        // couldn't open it to find out. load() takes the force away.
        item->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
    }
}
