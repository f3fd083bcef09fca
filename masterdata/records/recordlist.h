#pragma once
#include "core/ui/datagrid.h"
#include "masterdata/pickers/grouptree.h"
#include "masterdata/records/records.h"

class CommandBar;
class Pager;
class QCheckBox;
class SearchRow;
struct PagedQuery;

// What else can be done with the current record.
struct RecordCommand {
    QString name, icon, text;
    std::function<void(QWidget* owner, const QString& key)> run;
};

// What a list of records shows and what can be done from it.
struct RecordListKind {
    QString name;    // of the window, for its settings and layout
    QString caption; // "药品资料"
    QString table;
    QList<GridColumn> columns;
    QList<Choice> search;                            // column and caption of what can be searched
    std::function<QList<RecordGroup>()> groups = {}; // none: no tree
    std::function<Condition()> always = {};          // what the user may see at all
    QString key = "BM";                              // tells records apart and orders them
    QString pageCap = {};                            // column of the options that limits the page size
    // When a search looks further than into these columns.
    std::function<Condition(const QString& caption, const QString& text)> found = {};

    // Each answers the key of the record that the list then shows; an empty one changes nothing. Without a
    // function there is no button.
    std::function<QString(QWidget* owner, const QString& group)> add = {};
    std::function<QString(QWidget*owner, const QString&key)> edit = {}, copy = {};
    std::function<bool(QWidget* owner, const QString& group)> import = {}; // whether there are new records
    // What a workbook brings, and an export has besides the columns in sight.
    std::function<QList<GridColumn>()> exchanged = {};
    QList<Record::Side> listed = {}; // whose rows such a column names
    std::function<void(const QString& key)> remove = {};
    std::function<void(const QString& key, bool enabled)> enable = {};
    QList<RecordCommand> commands = {};
    std::function<void(DataGrid& grid)> renew = {}; // what its columns offer
};

// The records of one kind: tree of groups, search, pages, and the commands of the kind.
class RecordList : public QWidget {
    Q_OBJECT
public:
    explicit RecordList(RecordListKind kind, QWidget* parent = nullptr);

    CommandBar* commands() const { return commands_; }
    DataGrid* grid() const { return grid_; }
    RowView current() const { return std::as_const(rows_).current(); }

    void refresh(const QString& key = {}); // and go to this record
    void search(const QString& text);
    void openGroup(const QString& key) { tree_->openGroup(key); }

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void makeRecordCommands();
    void makeListCommands();
    QWidget* makeSearch();
    QWidget* makeGrid();

    Condition condition() const;
    PagedQuery query(const QList<GridColumn>& columns) const;
    void showFirstPage(); // of what the boxes ask for
    void goToPage(int page);
    QString currentKey() const; // "" without a row
    QString sought_;
    void run(const std::function<QString()>& command, bool adds = false);
    QList<GridColumn> exportedColumns() const;

    const RecordListKind kind_;
    Dataset rows_;
    QString limits_; // of these rows

    CommandBar* commands_;
    GroupTree* tree_ = nullptr;
    SearchRow* search_;
    QCheckBox* withDisabled_ = nullptr;
    DataGrid* grid_;
    Pager* pager_;
};
