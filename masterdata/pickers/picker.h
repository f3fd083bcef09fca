#pragma once
#include "core/ui/datagrid.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QTreeWidget;

// Queries end here: nobody reads further, he types another letter.
inline constexpr int pickerLimit = 200;

struct PickerSearch {
    QString field; // one of the list's searchFields
    QString text;
    QString category; // chosen in the tree, "" is any
};

// What a picker lists.
struct PickerList {
    QString name; // objectName of the dialog; users' column widths are kept under it
    QString caption;
    QList<GridColumn> columns;

    // One of both: rows that are all there, among which the search box looks itself, or a query for each
    // text.
    Dataset all = {};
    std::function<Dataset(const PickerSearch& search)> find = {};

    QString prompt = "编码、名称或简拼"; // in the empty search box
    QStringList searchFields = {};       // offered before the search box
    QString search = {};                 // what the box begins with
    Dataset categories = {};             // BM, MC, FL: a tree at the left
    QString key = "BM";                  // field that tells rows apart
    QString marked = {};                 // at the beginning; else the first one
    bool several = false;                // with ticks
    QStringList ticked = {};             // at the beginning
    bool currentCounts = true;           // without any tick, the current row is taken
    bool refusesScans = false;           // no bar code belongs to its rows
    QString okText = "选中[&O]";
    QString whenEmpty = {};     // what to do when nothing is found
    QWidget* filters = nullptr; // shown above the list; what they say is known to `find`
};

// Lets the user choose rows of a list. The keyboard stays in the search box: arrows move in the list, Space
// ticks, Enter takes, Esc cancels.
class Picker : public QDialog {
    Q_OBJECT
public:
    Picker(QWidget* owner, PickerList list);

    bool choose(); // false when cancelled
    void search(); // anew, after a filter has changed
    RowView row() const { return rows_.current(); }
    QStringList keys() const { return ticked_; } // in the order of choosing

    // What the user does, for tests: looks for each key and takes the row. Answers false when one isn't
    // offered.
    bool take(const QStringList& keys);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QLayout* makeSearch();
    QWidget* makeGrid();
    QWidget* besideTree(QWidget* grid);
    QLayout* makeButtons();
    void accept() override;
    bool catchUp(); // with what was typed; answers whether the rows are others now
    void tick(const Row& row, bool on);
    void showCount();

    PickerList list_;
    Dataset rows_;
    QStringList ticked_;
    PickerSearch found_;    // what the rows were searched by
    bool isListed_ = false; // not when the server was away
    QTimer typing_;

    QComboBox* field_ = nullptr;
    QLineEdit* text_;
    QTreeWidget* tree_ = nullptr;
    DataGrid* grid_;
    QCheckBox* takeOnDoubleClick_ = nullptr;
    QLabel* count_;
};
