#pragma once
#include "core/ui/datagrid.h"
#include "masterdata/dialogs.h"
#include "masterdata/pickers/grouptree.h"

class ChoiceBox;
class CommandBar;
class PeriodBar;
class QHBoxLayout;
class QLineEdit;
class QualityForm;
struct QualityPrint;
struct QualityRecordKind;

// A column of a list. Most need only their name: "XM".
struct ListColumn : GridColumn {
    ListColumn(const char* field) : GridColumn{.field = field} {}
    ListColumn(GridColumn column) : GridColumn(std::move(column)) {}
};
GridColumn wide(const char* field);   // for long texts
GridColumn moment(const char* field); // with its time
GridColumn hidden(const char* field); // until the user wants to see it

// A box above a list that narrows its search.
struct QualityFilter {
    QString name;                                // objectName
    QString caption;                             // "设备编号："
    QString column;                              // or an expression of the query
    bool whole = false;                          // looks for the column's whole value, not for a part of it
    bool required = false;                       // nothing is searched without it
    QList<Choice> choices = {};                  // instead of a typed text; the empty value finds all
    std::function<QList<Choice>()> offered = {}; // likewise, read from the database; "全部" goes before them
    // The code of a record that a typed text means; without a text the user picks one.
    std::function<std::optional<CodeName>(QWidget* owner, const QString& text)> lookUp = {};
    bool sideBySide = false; // the choices are all in view, and each searches at once
    bool isPerson = false;   // who is found under each name that he has had
    // In the place of the column. It is told which departments are searched, as a condition on BMBM.
    std::function<Condition(const QString& value, Condition departments)> condition = {};
    // Names that are offered in the chosen department; others can be typed.
    std::function<QStringList(const QString& department)> names = {};
};

// Records that belong to those of the list, in a page below it.
struct QualityDetail {
    QString caption;
    QList<ListColumn> columns;
    const QualityRecordKind* record;
};

// What else can be done with the current record. The caption may follow from it.
struct QualityCommand {
    QString name, icon;
    std::function<QString(const RowView& record)> text;
    std::function<void(QWidget* owner, const RowView& record)> run;
    std::function<void(QWidget* owner, const QString& department)> runForDepartment = {}; // needs no record
};

// A register of quality records: what its list shows, how it is searched and what can be done from it. Most
// need no more than this:
//     {.name = "TFormGSP_YGPXJL_List", .caption = "员工培训记录", .table = "GSP_YGPXJL",
//      .columns = {"BMMC", "XM", …}, .date = "PXSJ", .report = "YGPXJL", .record = &training}
struct QualityListKind {
    QString name;    // of the window, for its layout
    QString caption; // of the window, its prints and exports
    QString table;
    QList<ListColumn> columns;
    QString date = {};           // column of the period; none: the list has no period
    QString dateCaption = {};    // where it differs from that of the column
    QString period = "时段选择"; // that it opens with; this one is the business date
    QString department = "BMBM"; // column; none: records of all departments
    QString departmentCaption = "部门";
    bool withSections = false; // offers departments of the kind "科室", too
    QString report = {};       // code of its print formats; none: prints the table
    QString conditions = {};   // code of what else can be asked for than the columns of its records
    QString order = "ID";
    QList<QualityFilter> filters = {};

    QString select = {}; // a query without "where"; empty: all columns of the table
    QString where = {};  // what is always asked for
    QString key = "ID";
    bool searchesAtOnce = false; // as soon as it opens
    QStringList found = {};      // columns that the box "过滤(F1)" looks at; none: no box
    std::function<QList<RecordGroup>()> groups = {}; // a tree beside the list; choosing a place searches
    QString allGroups = "全部";                      // caption of the tree's top
    QString documentRight = {};                      // "SYQYSPB": who may add, print and export

    const QualityRecordKind* record = nullptr; // entered in the usual dialog, unless there is another one
    // For the list's current record; without a list, for a new one.
    std::function<std::unique_ptr<QualityForm>(QWidget* owner, Dataset* list)> dialog = {};
    QList<QualityDetail> details = {};
    // Records that have a window of their own. Without a function there is no button.
    std::function<QVariant(QWidget* owner)> add = {}; // answers the key of the new record, if any
    std::function<void(QWidget* owner, Dataset& records)> edit = {}; // the current one; may go to others
    std::function<void(const RowView& record)> remove = {};
    std::function<void(const RowView& record)> checkRemoval = {}; // throws before the user is asked
    QString editText = "编辑[&M]";
    QString removalQuestion = "您确信要删除当前行吗?";
    QList<QualityCommand> commands = {};
    bool prints = true;
    bool undatedToo = false;     // records without a date are in every period
    QStringList sums = {};       // below these columns
    QString partnerRefusal = {}; // of a condition on the partner, where the documents have none

    // Another query with the same columns, in which the partner's column has another meaning.
    struct Switch {
        QString text = {}, select = {}, department = {}, partnerCaption = {}, partnerRefusal = {};
    } other = {};
    // A lower list that follows from the record that was double-clicked.
    struct Trace {
        QString caption = {}, report = {}, hint = {};
        std::function<Dataset(const RowView& record)> rows = {};
    } trace = {};
};

// The list of a register. It stays empty until the user searches: presets and conditions only prepare that.
class QualityList : public QWidget {
public:
    explicit QualityList(QualityListKind kind, QWidget* parent = nullptr);

    DataGrid* grid() const { return grid_; }
    void search();

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Filter {
        QualityFilter is;
        QWidget* box;
        std::function<QString()> value;
    };

    struct Heading {
        QHash<QString, QVariant> named; // what print formats can ask for
        QString text;

        void name(const QString& what, const QString& value);
    };

    void makeRecordCommands(CommandBar* commands);
    void makeListCommands(CommandBar* commands);
    QLayout* makeFilters();
    void addFilter(QHBoxLayout* row, const QualityFilter& filter);
    void addFinder(QHBoxLayout* row);
    void addSwitch(QHBoxLayout* row);
    bool isSwitched() const;
    void beginWithOldest();
    QWidget* makeGrid();
    QWidget* makeTrace();
    void currentChanged();

    bool hasConditions() const { return !kind_.conditions.isEmpty() || kind_.record; }
    void askConditions();
    const Filter* missingFilter() const;
    Condition departments(const QString& column) const;
    Condition condition() const;
    Dataset read(const Condition& where) const;
    void searchAgain(const QVariant& key); // and go to this record; without a key to the last one
    std::function<bool(const RowView&)> finderFilter() const;

    void add();
    void edit();
    void remove();
    void run(const QualityCommand& command);
    bool mayDo(const QString& action);

    void exportRows();
    void print();
    Heading heading() const;
    QString departmentNames() const;
    QualityPrint printed() const;
    QualityPrint printed(const DataGrid& grid, const QString& caption, const QString& report) const;

    const QualityListKind kind_;
    Dataset rows_, traced_;
    ChosenCondition asked_;           // in the dialog of conditions
    std::optional<Heading> searched_; // last

    PeriodBar* period_ = nullptr;
    Period begun_; // with what waits for somebody
    ChoiceBox* department_ = nullptr;
    std::vector<Filter> filters_;
    QLineEdit* finder_ = nullptr;
    class QCheckBox* switch_ = nullptr;
    bool isSwitched_ = false; // when it was searched last
    QString otherPartner_ = kind_.other.partnerCaption;
    GroupTree* tree_ = nullptr;
    DataGrid* grid_ = nullptr;
    QList<QAction*> commands_; // of the kind
    QAction* conditions_ = nullptr;
    class QualityDetails* details_ = nullptr;
};
