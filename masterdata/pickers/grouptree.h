#pragma once
#include "core/rules/periods.h"

#include <QTreeWidget>

#include <functional>

class SearchRow;

// One place of the tree beside a list, with the rows it stands for.
struct RecordGroup {
    QString key;        // handed to a new record
    QString above = {}; // key of the place above it
    QString caption;
    Condition rows;

    bool operator==(const RecordGroup& other) const { // the rows follow from these
        return key == other.key && above == other.above && caption == other.caption;
    }
};

// The places that the rows of a list belong to, below one for all of them.
class GroupTree : public QTreeWidget {
public:
    explicit GroupTree(std::function<QList<RecordGroup>()> groups, const QString& all = "全部");

    void refresh();              // reads the groups again; tells nobody
    QString group() const;       // the chosen one, "" for all
    Condition condition() const; // of its rows
    void openGroup(const QString& key);

private:
    const std::function<QList<RecordGroup>()> read_;
    const QString all_;
    QList<RecordGroup> groups_;
};

// Records beside their tree.
QWidget* besideTree(GroupTree* tree, QWidget* list);
// What a list is narrowed to, as paper names it: its place, the text that is looked for, and others.
QString limitsOf(const GroupTree* tree, const SearchRow& search, const QStringList& others = {});
