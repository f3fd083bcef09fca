/*
 * Builds a tree of record groups from a function that is asked again on each refresh, and keeps
 * the key, SQL and values of a place in its item's user data. The chosen group and its condition
 * are read back from the current item. The free functions set the tree beside a list and put the
 * choice into words.
 */
#include "masterdata/pickers/grouptree.h"

#include "core/ui/searchrow.h"

#include <QSplitter>

GroupTree::GroupTree(std::function<QList<RecordGroup>()> groups, const QString& all)
    : read_(std::move(groups)), all_(all) {
    setObjectName("tv_lb");
    setHeaderHidden(true);
    refresh();
}

void GroupTree::refresh() {
    const QList<RecordGroup> groups = read_();
    // The first call builds even from no groups, since the root is still missing.
    if (groups == groups_ && topLevelItemCount() > 0)
        return; // and what the user folded stays so
    groups_ = groups;
    // Must be read before clear() drops the items. The blocker covers both the clearing and the
    // new choice, so the caller reloads the rows himself.
    const QString chosen = group();
    const QSignalBlocker quiet(this);
    clear();
    auto* root = new QTreeWidgetItem(this, {all_});
    QHash<QString, QTreeWidgetItem*> items;
    for (const RecordGroup& place : groups) {
        // A place must follow the one above it in the list, or it hangs below the root.
        auto* item = new QTreeWidgetItem(items.value(place.above, root), {place.caption});
        item->setData(0, Qt::UserRole, place.key);
        item->setData(0, Qt::UserRole + 1, place.rows.sql);
        item->setData(0, Qt::UserRole + 2, place.rows.values);
        if (!place.key.isEmpty()) // nothing stands below records without a category
            items.insert(place.key, item);
    }
    root->setExpanded(true);
    for (int i = 0; root->childCount() <= 4 && i < root->childCount(); ++i)
        root->child(i)->setExpanded(true);
    // A group that is gone, or an empty key, falls back to the root.
    setCurrentItem(items.value(chosen, root));
}

QString GroupTree::group() const {
    return currentItem() ? currentItem()->data(0, Qt::UserRole).toString() : QString();
}

Condition GroupTree::condition() const {
    if (!currentItem())
        return {};
    // The root carries no data, so its SQL is empty and narrows nothing.
    return {currentItem()->data(0, Qt::UserRole + 1).toString(),
            currentItem()->data(0, Qt::UserRole + 2).toList()};
}

// An empty key finds the root, which is visited first; an unknown key leaves the choice as it is.
void GroupTree::openGroup(const QString& key) {
    for (QTreeWidgetItemIterator item(this); *item; ++item)
        if ((*item)->data(0, Qt::UserRole).toString() == key)
            return setCurrentItem(*item);
}

QWidget* besideTree(GroupTree* tree, QWidget* list) {
    auto* halves = new QSplitter;
    halves->addWidget(tree);
    halves->addWidget(list);
    halves->setStretchFactor(1, 1);
    halves->setSizes({200, 1000});
    return halves;
}

QString limitsOf(const GroupTree* tree, const SearchRow& search, const QStringList& others) {
    QStringList texts = others;
    if (!search.text().isEmpty())
        texts.prepend("查找：" + search.field() + " " + search.text());
    if (tree && !tree->condition().sql.isEmpty())
        texts.prepend(tree->currentItem()->text(0));
    texts.removeAll(QString());
    return texts.join("　");
}
