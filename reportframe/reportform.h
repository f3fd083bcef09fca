#pragma once
#include "core/print/report.h"
#include "core/ui/datagrid.h"
#include "reportframe/filters.h"
#include "reportframe/request.h"
#include "reportframe/sidelist.h"

class PeriodBar;
class PlaceTree;
class ReportForm;

// A report is a description that ReportForm shows: its filters, what they find, and how that looks.
//
//     ReportDefinition stockOfPartners() {
//         return {.name = "TFormKc123",
//                 .caption = "…",
//                 .filters = {{departmentFilter(), supplierFilter()}},
//                 .columns = {{.field = "YPBM"}, {.field = "SL", .caption = "库存|数量"}},
//                 .rows = [](const ReportRequest& asked) {
//                     Condition where = inDepartments(asked, "K.BMBM");
//                     where += sameAs(asked, "GHSBM", "K.DWBM");
//                     return FormDM->MainConnection->select("select … where " + where.sql, where.values);
//                 }};
//     }
//     registerWindow({…, .create = [](QWidget* parent) {
//                         return new ReportForm(stockOfPartners(), parent);
//                     }});
//
// Rows may come from any function: emptyRows() makes a dataset to fill, addTotal() its last row. What the
// window needs besides can be set on its grid() before it is shown.

struct ReportCommand {
    QString name, icon, text; // "台帐[&T]"
    std::function<void(ReportForm& form)> run;
};

// "图表" shows the rows by one of their amounts, at first this one.
struct ReportChart {
    QString title, value;
    QString label = "MC";
};

// A filter that hides rows at once, without a new query.
struct RowFilter {
    QString field;
    std::function<bool(const RowView& row, const QString& value)> shows;
    QString order = {};    // the column that the rows are in the order of, unless they were made in it
    QStringList sums = {}; // what the total row says of the rows that are shown
};

inline const QString publicConditions = "PUBLIC"; // those of the fields that the rows show
inline constexpr int paperA3 = 8, titleCentred = 1;

struct ReportDefinition {
    QString name, caption;      // of the window
    QString printCode = {};     // of its print formats; without one it is always printed as a table
    QString conditionList = {}; // of the fields that "条件" offers; without one there is no such button

    // --- what can be asked
    QString period = {};      // at the beginning, as "本月"; without one no period is asked for
    QString closingDate = {}; // the caption of a single date in its place, "截止日期："
    QList<QList<ReportFilter>> filters = {};
    QString needs = {}; // a filter without whose value there is nothing to look for
    std::optional<ReportTree> tree = {};
    // Beside the report, each one read for the current row of the one before it. A double click runs.
    QList<ReportList> lists = {};
    std::optional<RowFilter> rowFilter = {};
    bool asksNothing = false; // its caller runs it: there is no "汇总"
    // After the user has changed a filter, by its field. Nothing is read again before "汇总".
    std::function<void(ReportForm& form, const QString& field)> changed = {};
    std::function<void(ReportForm& form)> opened = {}; // once the window is complete
    // Asked before "See", "Print" and "Export"; true stops it, after having said why.
    std::function<bool(ReportForm& form, const QString& action)> lacksRight = {};

    // --- what is shown
    QList<GridColumn> columns = {};
    // A Failure says what is missing and leaves the rows as they were.
    std::function<Dataset(const ReportRequest& asked)> rows = {};
    // For paper and workbooks, where those are a page of many.
    std::function<Dataset(const ReportRequest& asked)> allRows = {};
    std::function<void(ReportForm& form)> ran = {}; // once the new rows are there
    std::function<Dataset()> firstRows = {};        // shown until the first run
    bool ownLayout = false;                         // each user sets the columns for himself
    int frozenColumns = 0;
    bool sortable = false;   // by a click on a title: not for rows with a total or a running balance
    QString countField = {}; // a last line with the number of rows below this field …
    QStringList sums = {};   // … and sums below these
    std::function<QColor(const ReportForm& form, const RowView& row)> textColour = {};
    QString legend = {}; // of the colours
    // Columns to rank the rows by, with the names of the rankings. The last one is no ranking, only an order.
    QList<Choice> rankings = {};
    // Looks for a text among the rows that are there: what can be searched, and how.
    QStringList searchFields = {};
    std::function<bool(const RowView& row, const QString& field, const QString& text)> matches = {};

    // --- what can be done
    std::optional<ReportChart> chart = {};
    QList<ReportCommand> commands = {};    // behind "汇总"
    QList<ReportCommand> rowCommands = {}; // with the current row, in the grid's menu
    QString hint = {};                     // what a double click does
    std::function<void(ReportForm& form, const RowView& row)> activated = {};

    // --- how it is printed without a format, and exported
    std::function<QString(const ReportRequest& asked)> title = {};  // without it, the caption
    std::function<QString(const ReportRequest& asked)> header = {}; // of each page; without it, the period
    QString periodCaption = "日期范围:";                            // in the page's header
    QString footer = "制表日期：";                                  // and in its footer, before the date
    std::function<QString(const ReportRequest& asked)> pageFooter = {}; // instead of both
    bool footerByClock = false;   // that date is the workstation's, not the business date
    bool periodWithTimes = false; // "2026-05-31 23:59:59"
    bool landscape = false;
    int paper = 9;
    int titleAlign = 0;
    // What print formats may ask for besides 起始日期, 截止日期, 部门 and 仓库.
    std::function<QVariantMap(const ReportForm& form)> variables = {};
    // Columns that the window renames or hides: formats have their titles by these names.
    QHash<QString, QString> changingTitles = {};
};

class ReportForm : public QWidget {
    Q_OBJECT
public:
    explicit ReportForm(ReportDefinition definition, QWidget* parent = nullptr);
    ~ReportForm() override;

    void run();
    ReportRequest request() const; // what the filters say now
    // Sets a filter or the row of a list for others who open the report; fires nothing.
    void ask(const QString& field, const QString& value, const QString& name = {});
    void offer(const QString& field, const QList<Choice>& choices); // the box keeps its value
    // A filter that is switched off keeps its value, a hidden one forgets it. Both ask for all.
    void enableFilter(const QString& field, bool enabled);
    void showFilter(const QString& field, bool shown);
    void placeAroundGrid(QWidget* above, QWidget* below);
    // From now on it lists something else, without the conditions that were set.
    void showOther(const QList<GridColumn>& columns, const Dataset& noRows, const QStringList& sums);
    PeriodBar* period() const { return period_; }

    DataGrid* grid() const { return grid_; }
    Dataset& rows() { return rows_; }
    const Dataset& rows() const { return rows_; }
    const ReportRequest& asked() const { return asked_; } // what the rows answer
    void clear();                                         // no rows, as before the first run
    Report report() const;                                // what a print format is filled from

protected:
    virtual void print();
    virtual void designFormat();

private:
    void makeCommands();
    void setConditions(const ChosenCondition& conditions);
    QList<QList<FieldBox>> describeFilters();
    QWidget* makeFilters();
    QWidget* makeSearch();
    QWidget* makeGrid();
    void setRun(bool wasRun);
    QWidget* makeTree();
    QWidget* makeLists();
    void readListsFrom(qsizetype first);

    const ReportFilter* filter(const QString& field) const;
    void follow(const QString& field);
    void filterChanged(const QString& field);
    void chooseRecord(const QString& field);
    EntryResult findRecord(const Row& row, const QString& field, const QString& text);
    Dataset readRows(ReportRequest asked);
    void narrow();
    void addUpShown();
    void arrange(bool hiddenRowsCount);

    QString withCompany(const QString& text) const;
    QString pageHeader() const;
    QString pageFooter() const;
    QStringList listed() const;
    QStringList limits() const;
    QString nameOf(const ReportFilter& filter) const;
    void exportRows();
    bool lacksRight(const QString& action) { return is_.lacksRight && is_.lacksRight(*this, action); }
    void withAllRows(const std::function<void(const DataGrid& grid)>& use) const;
    QString title() const;

    const ReportDefinition is_;
    Dataset filters_; // one row: the value of each filter
    QSet<QString> switchedOff_;
    QStringList unfollowed_; // changed filters that something depends on which couldn't be read
    Dataset rows_;
    ReportRequest asked_;
    ChosenCondition conditions_;
    bool wasRun_ = false;

    class CommandBar* commands_;
    class QAction* conditionCommand_ = nullptr;
    FieldForm* boxes_ = nullptr;
    PeriodBar* period_ = nullptr;
    class DateBox* closingDate_ = nullptr;
    PlaceTree* tree_ = nullptr;
    QList<SideList*> lists_;
    class SearchRow* search_ = nullptr;
    class QLabel* subject_ = nullptr;
    QLabel* howToRun_ = nullptr; // stands in the empty grid
    DataGrid* grid_;
};

// Over a dialog or the till, where there are no tabs. The report frees itself when it is closed.
// Without a size it fills the screen.
ReportForm* showReport(QWidget* owner, ReportDefinition definition, const QSize& size = {});

// The window with this key, new or as it stands; nothing for a user who may not open it.
ReportForm* openReport(QWidget* owner, const QString& key);

// --- what many reports do

QList<GridColumn> drugColumns(); // code, name, size, form, maker, unit
void showsDrugPictures(ReportForm& form, const RowView& row);
std::function<void(ReportForm&, const RowView&)> opensDocument(const QString& kindField,
                                                               const QString& numberField);
// Gives print formats what filters show, by these names.
std::function<QVariantMap(const ReportForm&)> filterNames(const QHash<QString, QString>& fields);

// --- for reports that make their rows themselves

// The columns of a report with their titles. Without a type given, each has that of its name in the tables,
// or is an amount. A hidden one, Sort, tells the row with the total (0) from the others (1).
Dataset emptyRows(const QList<GridColumn>& columns, const QHash<QString, FieldType>& types = {});
// Empties the zeros in these columns and adds a row with their sums, named in the given field.
Row addTotal(Dataset& rows, const QStringList& sums, const QString& nameField, const QString& name);
// To two decimals, halves upwards: -12.345 is -12.34.
double roundedRate(double rate);
// One amount in a hundred of another, with two decimals.
double percentage(double part, double whole);
// Numbers the rows in IsMC, the greatest value first, and orders them so. The total has no number and is
// first.
void rankRows(Dataset& rows, const QString& field, const QString& code);
