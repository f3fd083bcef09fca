#pragma once
#include "core/ui/datagrid.h"
#include "core/ui/fieldform.h"

class SearchRow;

// What the rows of a list beside a report are read for.
struct ListSearch {
    QString field = {}, text = {}; // of its search row
    RowView above = {};            // the current row of the list above it, if there is one
};

// A list beside the report. The request has the key and the name of its current row under the field.
struct ReportList {
    QString field;
    QString name; // of its grid
    QList<GridColumn> columns;
    std::function<Dataset(const ListSearch& search)> rows;
    QString key = "BM", label = "MC";
    QString caption = {};          // of that name on paper, "供货商："
    QStringList searchFields = {}; // without any there is no search row
    QString searchCaption = "过滤：";
    bool searchesAtOnce = false; // also while the account set forces pages
    // The row with just this key, for lists that don't hold all at once.
    std::function<Dataset(const QString& key)> only = {};
    QList<FieldBox> boxes = {}; // below it: more of the current row
    QString hint = "双击查询";
};

ReportList drugList();     // YPBM
ReportList supplierList(); // GHSBM

class SideList : public QWidget {
public:
    explicit SideList(ReportList is);

    std::function<void()> moved;     // the user's move or search has made another row the current one
    std::function<void()> activated; // double click or Enter

    const ReportList& is() const { return is_; }
    RowView current() const { return rows_.current(); }
    QString key() const { return current() ? current().text(is_.key) : QString(); }
    QString label() const { return current() ? current().text(is_.label) : QString(); }

    // Neither fires anything.
    void read(const RowView& above);
    void choose(const QString& key); // a Failure when the list can't show it

private:
    void show(const Dataset& rows);

    const ReportList is_;
    Dataset rows_;
    RowView above_;
    SearchRow* search_ = nullptr;
    bool wasChosen_ = false; // by choose(), under its code
};
