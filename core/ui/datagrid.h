#pragma once
#include "core/ui/entry.h"

#include <QAbstractScrollArea>
#include <QSet>
#include <QTimer>

enum class CellKind {
    Usual,  // by the column's type: text, number or day
    Moment, // day and time
    Check,  // "T" or "F"
    Pick,   // one of `choices`
};
enum class CellButton {
    None,
    WhenCurrent,
    Always,
    UpDown, // in the current cell: a click adds or takes 1, as if that were typed
};

// What a window says about a column. Only the field is needed:
//     {.field = "YPBM", .editable = true, .button = CellButton::WhenCurrent}
struct GridColumn {
    QString field = {};
    QString caption = {};  // "upper|lower" for a title shared with the neighbours; empty: that of the dataset
    int width = 0;         // pixels; 0: what such values need
    double digits = 0;     // the width that the user chose, in digits of the grid's font
    bool editable = false; // has a blue title
    CellKind kind = CellKind::Usual;
    CellButton button = CellButton::None; // a "…" in the cell, see buttonPressed
    bool asksWhenLeft = false;            // an empty cell presses its button when the user goes on in the row
    QList<Choice> choices = {};
    bool freeText = false;         // a Pick cell takes other texts too
    int decimals = -1;             // -1: what the account set gives the field
    QString right = {};            // only for users who hold it, as "SEE_GHS"
    QString times = {};            // a price: the sum below it is that of the price times this field
    bool passedWhenFilled = false; // Enter and Tab stop only while it is empty
    QString provenBy = {};         // or only proposed, as long as this field is empty
    bool takesSame = false;        // the same value typed once more counts as entered
    bool entersDown = false;       // Enter goes to the next row's, while there is one
    bool visible = true;
    bool alignedAsNumber = false; // a text that stands for an amount

    // Of what it shows: its own right goes before that of the data, and "*" before any.
    QString rightToSee(const Column& data) const {
        return right.isEmpty() ? data.see : right == u"*" ? QString() : right;
    }
};

// The rows of a dataset: list, report or lines of a document. Shows the dataset's current row and moves it.
// Handlers run for what the user does, never for what code does, and may throw a Failure.
//
// Keys: typing replaces a cell, F2 or a double click edits it, Space ticks, Enter goes to the next editable
// cell and then to the next row, Alt+Down presses the cell's button or opens its list.
class DataGrid : public QAbstractScrollArea, private DatasetListener {
    Q_OBJECT
public:
    explicit DataGrid(QWidget* parent = nullptr);
    DataGrid(Dataset* rows, const QList<GridColumn>& columns, QWidget* parent = nullptr);
    ~DataGrid() override;

    void setDataset(Dataset* rows);
    Dataset* dataset() const { return rows_; }
    void setColumns(const QList<GridColumn>& columns);
    QList<GridColumn> columns() const; // with the widths they have now
    void changeColumn(const QString& field, const std::function<void(GridColumn&)>& change);
    void changeColumns(const std::function<void(int index, GridColumn&)>& change);
    void widenFor(const RowView& row); // so that none of its numbers is cut off
    int digitWidth() const { return fontMetrics().horizontalAdvance('0'); }
    QString caption(const QString& field) const;
    bool isShown(const QString& field) const; // false for a hidden column and for one the user may not see

    // --- handlers
    EntryRule entryRule;                                              // before a typed value is stored
    std::function<void(Row row, const QString& field)> changed;       // after it was stored, once
    std::function<void(Row row, const QString& field)> buttonPressed; // the "…" in a cell
    std::function<void(Row row, const QString& field)> activated; // double click; Enter in a read-only grid
    std::function<void()> moved;                                  // the user went to another row
    std::function<void()> entered; // Enter, where it goes elsewhere than to the next editable cell
    std::function<void()> pastEnd; // Enter behind the last editable cell: most windows append a row
    // What is typed or picked for this column goes on a new row, unless the user chose to replace what is
    // there.
    QString beginsRow;
    bool growsDown = false;     // the arrow below the last row begins another, as with beginsRow
    bool takesBarCodes = false; // for beginsRow, also those scanned into other text cells
    // Where what is typed on a cell that takes no text goes; empty: to beginsRow. With both, an amount that
    // the row still lacks goes there.
    QString typedInto;
    // An invalid colour stands for the usual one.
    std::function<QColor(const RowView& row, const QString& field)> cellColour;
    std::function<QColor(const RowView& row, const QString& field)> textColour;

    // --- behaviour
    // The whole grid, but for the fields that stay open; titles are black then.
    void setReadOnly(bool readOnly, const QStringList& stillOpen = {});
    bool isReadOnly() const { return readOnly_; }
    bool anyEditable() const;
    void setSortable(bool sortable); // by a click on the title; preset for grids without editable columns
    // Shows only some of its rows, in the order that a click on a title has given them.
    void setFilter(const std::function<bool(const RowView& row)>& accepts);
    // Reads the rows anew: they stay sorted and scrolled as the user has left them. With a key the current
    // row stays it, or else the one that has taken its place.
    void renew(const std::function<void()>& read, const QStringList& key = {});
    void setMultiSelect(bool multiSelect); // Ctrl, Shift and Space select more rows
    QList<Row> selectedRows();             // the current row when none is selected
    void setFrozenColumns(int count);
    int frozenColumns() const { return frozen_; }
    // A last line with "合计(记录:n)" and sums that follow every change.
    void setFooter(const QString& countField, const QStringList& sumFields);
    void setFooterAs(const DataGrid& other) { setFooter(other.countField_, other.sumFields_); }
    QString countText = "合计(记录:%1)";
    void
    setFooterTexts(const QHash<QString, QString>& texts); // by field, where the rows are only a page of many
    QString footerText(const QString& field) const;
    // Set by LoadGridLayout. With it the titles' context menu and the menu key offer the layout editor.
    QString layoutKey;

    // --- the current cell
    QString currentField() const;
    void focusCell(const QString& field);       // in the current row, with the keyboard focus
    void setCurrentField(const QString& field); // wherever the focus is
    bool takesNumber() const;                   // in the current cell
    void edit();                                // opens the current cell
    bool finishEntry(); // stores what is being typed; false when it was refused. Commands call it first.
    void pressButton(); // of the current cell; what is being typed there gives way to what is picked

    QString cellText(int position, const QString& field) const; // as shown
    QRect cellRect(int position, const QString& field) const;   // in the viewport
    QRect titleRect(const QString& field) const;
    QSize sizeHint() const override; // all columns side by side, as far as a screen allows

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void changeEvent(QEvent* event) override;
    bool viewportEvent(QEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;
    bool focusNextPrevChild(bool next) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Shown {
        GridColumn is;
        Column data;
        QString upper, lower; // titles
        int decimals = 2;
        int width = 0;
        int left = 0; // within all columns
        bool hidden = false;
        QString total;
    };

    void datasetReset() override;
    void rowsRearranged() override;
    void rowInserted(int position) override;
    void rowRemoved(int position) override;
    void rowChanged(int position) override;
    void currentRowChanged() override;
    void datasetDestroyed() override;

    void resolveColumns();
    int usualWidth(const Shown& column) const;
    void layOut();
    void countRows();
    void updateTotals();
    void widenForSums();
    double sumOf(const Shown& column) const;
    int indexOf(const QString& field) const;
    QString textOf(const RowView& row, const Shown& column) const;
    int xOf(int column) const; // in the viewport
    int frozenWidth() const;
    int columnAt(int x) const;
    int borderAt(const QPoint& at) const; // the column whose right border is there, in the titles; else -1
    int rowAt(int y) const;               // position, -1 outside of rows
    int visibleRows() const;
    int bodyTop() const { return titleHeight_; }
    int bodyBottom() const;
    QRect rectOf(int position, int column) const;
    int currentPosition() const;
    void showCell();
    bool canEdit(int column) const;
    bool stopsAt(int position, int column) const;
    bool navigate(const QKeyEvent& event); // false for a key that doesn't go to another cell
    bool step(int direction);              // to the next editable cell, or back; false behind the last
    void goTo(int position, int column);   // by the user
    void goDown();
    bool leavesUnanswered(int position, int column) const;
    void select(int position, Qt::KeyboardModifiers modifiers);

    void offerLayoutEditor(const QPoint& at);

    void openEditor(const QString* text = nullptr);
    void typeInto(const QString& text);
    void leaveLocked(const QString& typed);
    void beginRow(); // for what is entered into beginsRow, unless the user chose to replace what is there
    QWidget* listEditor(const Shown& column, const QString* text);
    QWidget* textEditor(const Shown& column, const QString* text);
    void placeEditor();
    QString editorText() const;
    void closeEditor();
    bool store(Row row, int column, const QString& text);
    void toggle();
    void enter();

    void paintTitles(QPainter& painter, bool frozen);
    void paintGroupTitle(QPainter& painter, int column, int first, int behind);
    void paintRows(QPainter& painter, bool frozen, int current);
    void paintFooter(QPainter& painter, bool frozen);
    void paintCell(QPainter& painter, const QRect& rect, const RowView& row, const Shown& column,
                   bool current);

    static constexpr int margin = 4; // between a cell's text and its border

    Dataset* rows_ = nullptr;
    QList<Shown> columns_;
    int column_ = 0; // of the current cell
    int frozen_ = 0;
    int rowHeight_ = 20;
    int titleHeight_ = 20;
    bool readOnly_ = false;
    QStringList stillOpen_;
    std::optional<bool> sortable_;
    QString sortField_;
    bool descending_ = false;
    bool multiSelect_ = false;
    QSet<int> selected_; // row ids
    int anchor_ = -1;    // where a selection with Shift began

    bool hasFooter_ = false;
    QString countField_;
    QStringList sumFields_;
    QHash<QString, QString> footerTexts_;
    bool totalsStale_ = true;

    QWidget* editor_ = nullptr;
    Row editedRow_;
    Row chosenRow_; // where the user went himself, other than by Enter from the row above
    int chosenColumn_ = -1;
    QString chosenText_;      // of beginsRow: something else may have come there since
    bool editedLast_ = false; // nothing stood behind it when its first cell was opened
    int editedColumn_ = 0;
    QString openedWith_;
    bool isTyped_ = false; // over what stood there
    bool forwarding_ = false;
    bool composing_ = false; // the first word of an input method
    QString unread_;         // digits typed where they aren't taken
    bool isButtonPressed_ = false;
    bool wentOn_ = false;  // a code typed elsewhere has got its own row
    bool isOther_ = false; // a text was typed that nothing took: its Enter doesn't mean the current row
    static constexpr int fewestScanned = 6;
    QTimer clickToEdit_; // waits for a possible second click

    int resized_ = -1; // column whose border is dragged
    int pressedTitle_ = -1;
};
