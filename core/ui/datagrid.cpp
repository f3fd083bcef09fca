/*
 * Shows the rows of a Dataset as a scrolling table in which the user moves, selects, sorts and
 * types. The dataset reports its changes to the grid, which then closes an editor that has lost
 * its row, marks the totals as stale and lays itself out again. Keys, clicks and input methods
 * choose a cell through goTo and open one editor over it; finishEntry reads and closes that
 * editor, and store checks the text, writes it to the row and tells the window. Handlers of the
 * window may change rows, columns and focus, so callers compare Row handles afterwards instead of
 * relying on positions. The remembered chosen and edited rows decide whether typing changes a row
 * or begins another.
 */
#include "core/ui/datagrid.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/typedahead.h"

#include <QAbstractButton>
#include <QApplication>
#include <QClipboard>
#include <QHelpEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QScrollArea>
#include <QScrollBar>
#include <QToolTip>

#include <algorithm>

namespace {

constexpr int border = 4; // how near to a title's border the mouse takes hold of it

QString lost; // typed where nothing takes it; only one grid has the cursor

// A list or calendar that drops down from a control is a window, but belongs to the control.
bool belongsTo(const QObject* part, const QObject* whole) {
    // Follows the parents of the objects across window borders, where isAncestorOf would stop. A
    // null part belongs to nothing, and a part belongs to itself.
    while (part && part != whole)
        part = part->parent();
    return part;
}

} // namespace

DataGrid::DataGrid(QWidget* parent) : QAbstractScrollArea(parent) {
    setFocusPolicy(Qt::StrongFocus);
    setAttribute(Qt::WA_InputMethodEnabled);
    viewport()->setMouseTracking(true);
    // Qt doesn't clear the viewport before painting, so the painting has to cover all of it.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    // A click on the current cell opens it only after the time of a double click, which stops the
    // timer and acts instead.
    clickToEdit_.setSingleShot(true);
    connect(&clickToEdit_, &QTimer::timeout, this, [this] {
        if (hasFocus() && rows_ && rows_->current() == chosenRow_ && column_ == chosenColumn_)
            edit(); // unless the row has gone meanwhile
    });
}

DataGrid::DataGrid(Dataset* rows, const QList<GridColumn>& columns, QWidget* parent) : DataGrid(parent) {
    // With the rows set first, setColumns finds their captions, types and rights at once.
    setDataset(rows);
    setColumns(columns);
}

DataGrid::~DataGrid() {
    if (rows_)
        rows_->unlisten(this);
    // The editor is a child of the viewport and outlives this destructor by a little. Its signals
    // would then reach members that are gone.
    if (editor_)
        editor_->disconnect(this);
}

void DataGrid::setDataset(Dataset* rows) {
    // The listening must end before the pointer changes, or the old dataset would go on reporting
    // its rows here. Null is allowed and leaves an empty grid.
    if (rows_)
        rows_->unlisten(this);
    rows_ = rows;
    if (rows_)
        rows_->listen(this);
    datasetReset();
}

// --- columns

void DataGrid::setColumns(const QList<GridColumn>& columns) {
    // editedColumn_ is an index into the old list, so the editor goes first. What was typed in it
    // is dropped, not stored.
    closeEditor();
    columns_.clear();
    for (const GridColumn& column : columns)
        columns_.append({.is = column, .data = {}, .upper = {}, .lower = {}, .total = {}});
    // Without columns this gives 0, an index that doesn't exist. That is why others compare
    // column_ with the size before they use it.
    column_ = std::clamp(column_, 0, std::max(0, int(columns.size()) - 1));
    resolveColumns();
}

QList<GridColumn> DataGrid::columns() const {
    QList<GridColumn> columns;
    for (const Shown& column : columns_) {
        columns.append(column.is);
        // The width returned is the one on the screen, which may come from digits, the usual width
        // or a wide sum.
        columns.last().width = column.width;
    }
    return columns;
}

void DataGrid::changeColumn(const QString& field, const std::function<void(GridColumn&)>& change) {
    if (const int column = indexOf(field); column >= 0) {
        // The columns keep their places here, so an open editor still has the right index.
        change(columns_[column].is);
        resolveColumns();
    }
}

void DataGrid::changeColumns(const std::function<void(int, GridColumn&)>& change) {
    closeEditor();
    for (int i = 0; i < columns_.size(); ++i)
        change(i, columns_[i].is);
    resolveColumns();
}

bool DataGrid::isShown(const QString& field) const {
    const int column = indexOf(field);
    // An unknown field counts as not shown, so callers needn't look for it first.
    return column >= 0 && !columns_[column].hidden;
}

QString DataGrid::caption(const QString& field) const {
    const int column = indexOf(field);
    if (column < 0)
        return {};
    // Joins the levels again as resolveColumns has split them: "零售" and "单价" give "零售|单价". The
    // caption may have come from the dataset when the window gave none.
    return columns_[column].upper.isEmpty() ? columns_[column].lower
                                            : columns_[column].upper + "|" + columns_[column].lower;
}

int DataGrid::indexOf(const QString& field) const {
    // The case of a field name doesn't matter. The result -1 may be handed to canEdit, which
    // answers it with false, but mustn't be used as an index.
    for (int i = 0; i < columns_.size(); ++i)
        if (columns_[i].is.field.compare(field, Qt::CaseInsensitive) == 0)
            return i;
    return -1;
}

// Completes what the window said with what the dataset and the account set know.
void DataGrid::resolveColumns() {
    rowHeight_ = fontMetrics().height() + 2;
    bool twoLevels = false;
    for (Shown& column : columns_) {
        const GridColumn& is = column.is;
        // Without rows the column is a default one, and the field has to serve as its name.
        column.data = rows_ ? rows_->column(is.field) : Column();
        if (column.data.name.isEmpty())
            column.data.name = is.field;
        column.decimals = is.decimals >= 0 ? is.decimals : FormDM->DecimalsOf(is.field);
        // The right is settled before maySee is asked, because the window's rule may replace the
        // one of the dataset.
        column.data.see = is.rightToSee(column.data);
        // Hidden columns stay in the list, so that indexes and handlers still find them.
        column.hidden = !is.visible || !maySee(column.data);

        const QString caption = !is.caption.isEmpty()            ? is.caption
                                : !column.data.caption.isEmpty() ? column.data.caption
                                                                 : is.field;
        // "零售|单价" is painted on two levels. One such column that is shown makes the title of the
        // whole grid two levels high.
        const qsizetype bar = caption.indexOf('|');
        column.upper = bar < 0 ? QString() : caption.left(bar);
        column.lower = caption.mid(bar + 1);
        twoLevels |= !column.hidden && bar >= 0;

        // Digits go before a width in pixels, as they follow the font: 12 digits of 7 pixels make
        // 84. The width is computed afresh here, so a column that widenForSums has widened falls
        // back until the totals are computed again.
        column.width = is.digits > 0  ? qRound(is.digits * digitWidth())
                       : is.width > 0 ? is.width
                                      : usualWidth(column);
    }
    // With a font height of 16, a row is 18 high and the title 20, or 40 with two levels.
    titleHeight_ = (twoLevels ? 2 : 1) * (rowHeight_ + 2);
    totalsStale_ = true; // hidden columns have none
    layOut();
}

int DataGrid::usualWidth(const Shown& column) const {
    const int characters = column.is.kind == CellKind::Check    ? 3
                           : column.is.kind == CellKind::Moment ? 19
                                                                : column.data.usualCharacters();
    const QFontMetrics metrics = fontMetrics();
    const int digit = digitWidth();
    const int title = metrics.horizontalAdvance(column.lower) + digit;
    const bool hasButton = column.is.button != CellButton::None || column.is.kind == CellKind::Pick;
    // The wider of title and content decides. Ten characters of 7 pixels with a button of 18 need
    // 88, which beats a title of 57, and the margins come on top.
    return std::max(title, characters * digit + (hasButton ? rowHeight_ : 0)) + 2 * margin;
}

void DataGrid::layOut() {
    int left = 0;
    // A hidden column takes no room: widths of 50, hidden and 80 begin at 0, 50 and 50. These
    // places are those of the unscrolled content; xOf turns them into places on the screen.
    for (Shown& column : columns_) {
        column.left = left;
        left += column.hidden ? 0 : column.width;
    }
    // Scrolls just so far that the last column ends at the right border. When all columns fit, the
    // range is empty.
    horizontalScrollBar()->setRange(0, std::max(0, left - viewport()->width()));
    horizontalScrollBar()->setPageStep(viewport()->width());
    horizontalScrollBar()->setSingleStep(40);
    countRows();
}

QSize DataGrid::sizeHint() const {
    int width = 2 * frameWidth() + verticalScrollBar()->sizeHint().width();
    for (const Shown& column : columns_)
        width += column.hidden ? 0 : column.width;
    // Asks for the width of the shown columns, but for no less than 300 and no more than 1100
    // pixels.
    return {std::clamp(width, 300, 1100), 240};
}

void DataGrid::countRows() {
    const int page = visibleRows();
    // The value of the bar is the position of the first row in sight. With 30 rows and room for 10
    // it ends at 20, where the last row is at the bottom.
    verticalScrollBar()->setRange(0, std::max(0, (rows_ ? rows_->count() : 0) - page));
    verticalScrollBar()->setPageStep(std::max(1, page));
    // Rows above the edited one may have come or gone, so its editor has to follow.
    placeEditor();
    viewport()->update();
}

void DataGrid::setReadOnly(bool readOnly, const QStringList& stillOpen) {
    // These columns stay open in a read-only grid. canEdit compares their names with regard to
    // case, unlike indexOf.
    stillOpen_ = stillOpen;
    if (readOnly)
        closeEditor();
    // Set after the editor is closed, and what was being typed is dropped. A caller who wants to
    // keep it has to finish the entry before.
    readOnly_ = readOnly;
    viewport()->update();
}

void DataGrid::setSortable(bool sortable) {
    // Until this is called, the title sorts just in a grid where no cell can be edited, for rows
    // that are being entered shouldn't jump.
    sortable_ = sortable;
}
void DataGrid::setFilter(const std::function<bool(const RowView&)>& accepts) {
    // Kept here because rowsRearranged clears sortField_ when the rows are reported in a new
    // order.
    const QString field = sortField_;
    const RowView current = rows_->current();
    rows_->setFilter(accepts); // in the order of their query
    if (field.isEmpty())
        return;
    rows_->sort(field, descending_);
    // Set after the sorting, which may itself report rearranged rows and so clear the field.
    sortField_ = field;
    // If the filter has taken the current row away, the first row of the sorted order becomes
    // current. A row that passes the filter stays current.
    if (!rows_->isEmpty() && !(std::as_const(*rows_).current() == current))
        rows_->setCurrent(rows_->at(0));
}

void DataGrid::renew(const std::function<void()>& read, const QStringList& key) {
    const QString field = sortField_;
    const int first = verticalScrollBar()->value(), place = currentPosition();
    QList<Dataset::Key> near; // the current row, and the next one
    // Values are kept rather than rows, since reading may replace them all. If row 5 is gone
    // afterwards, the former row 6 is looked for. Without a current row, place is -1 and nothing
    // is remembered.
    for (int i = place; !key.isEmpty() && i >= 0 && i < std::min(place + 2, rows_->count()); ++i) {
        near.emplaceBack();
        for (const QString& column : key)
            near.last().append({column, rows_->at(i).value(column)});
    }
    read();
    if (!field.isEmpty()) {
        rows_->sort(field, descending_);
        sortField_ = field;
    }
    if (!near.isEmpty()) {
        const auto stayed =
            std::ranges::find_if(near, [&](const auto& row) { return bool(rows_->find(row)); });
        // The first remembered row that still exists becomes current. If both are gone, the old
        // position decides.
        stayed == near.end() ? rows_->setCurrentAt(place) : rows_->setCurrent(rows_->find(*stayed));
    }
    // Restores the view first; showCell then moves it only as far as the current cell needs.
    verticalScrollBar()->setValue(first);
    showCell();
}

void DataGrid::setMultiSelect(bool multiSelect) {
    multiSelect_ = multiSelect;
}

QList<Row> DataGrid::selectedRows() {
    QList<Row> rows;
    if (!rows_)
        return rows;
    // Goes through the dataset and not through the ids, so the result has the order on the screen
    // and leaves out ids whose rows are gone.
    if (!selected_.isEmpty())
        for (int i = 0; i < rows_->count(); ++i)
            if (const Row row = rows_->at(i); selected_.contains(row.id()))
                rows.append(row);
    // Without a selection the current row counts as selected, so a command needn't ask for both.
    // The list is empty when there is no current row either.
    if (rows.isEmpty() && rows_->current())
        rows.append(rows_->current());
    return rows;
}

void DataGrid::setFrozenColumns(int count) {
    // The index frozen_ is that of the first column that scrolls, so at least one must remain. A
    // count as large as the number of columns freezes none; before setColumns there are none, so
    // this has to be called later.
    frozen_ = count > 0 && count < columns_.size() ? count : 0;
    layOut();
}

// --- totals

void DataGrid::setFooter(const QString& countField, const QStringList& sumFields) {
    hasFooter_ = !countField.isEmpty() || !sumFields.isEmpty();
    countField_ = countField;
    sumFields_ = sumFields;
    // Nothing is summed here. updateTotals does it when the totals are next asked for.
    totalsStale_ = true;
    layOut();
}

void DataGrid::setFooterTexts(const QHash<QString, QString>& texts) {
    footerTexts_ = texts;
    // Turns the footer on even where setFooter has named no fields. For a field with a text of its
    // own, that text replaces count and sum.
    hasFooter_ = totalsStale_ = true;
    layOut();
}

void DataGrid::updateTotals() {
    // Many changes in a row cost one computation, because each of them just sets the mark. It is
    // taken away first, so that a second call returns at once.
    if (!std::exchange(totalsStale_, false))
        return;
    QString countField = countField_;
    if (!countField.isEmpty() && !isShown(countField)) { // or nothing would say that the others are sums
        const auto text = std::ranges::find_if(
            columns_, [](const Shown& column) { return !column.hidden && column.data.isText(); });
        if (text != columns_.end())
            countField = text->is.field;
    }
    for (Shown& column : columns_) {
        column.total.clear();
        if (!rows_ || column.hidden)
            continue;
        // One column shows one thing: a given text goes before the count, and the count before a
        // sum. A column that holds no number isn't summed even when it is named.
        if (footerTexts_.contains(column.is.field))
            column.total = footerTexts_[column.is.field];
        else if (column.is.field.compare(countField, Qt::CaseInsensitive) == 0)
            column.total = countText.arg(rows_->count());
        else if (sumFields_.contains(column.is.field, Qt::CaseInsensitive) && column.data.isNumber())
            column.total =
                FormatNumber(column.data.type == FieldType::Decimal ? column.decimals : 0, sumOf(column));
    }
    widenForSums();
}

void DataGrid::widenFor(const RowView& row) {
    for (Shown& column : columns_)
        if (const int needed = fontMetrics().horizontalAdvance(textOf(row, column) + '0') + 2 * margin;
            column.data.isNumber() && needed > column.width)
            column.is.width = column.width = needed;
    layOut();
}

// Side by side they would be painted over each other.
void DataGrid::widenForSums() {
    bool widened = false;
    for (Shown& column : columns_) {
        const int needed = fontMetrics().horizontalAdvance(column.total) + 2 * margin;
        if (column.data.isNumber() && !column.total.isEmpty() && needed > column.width) {
            // Only the width on the screen grows. The description keeps the usual one, to which
            // the column returns when the sum gets shorter.
            column.width = needed;
            widened = true;
        }
    }
    // Laid out once at the end, since one wider column moves all those behind it.
    if (widened)
        layOut();
}

double DataGrid::sumOf(const Shown& column) const {
    if (column.is.times.isEmpty())
        return rows_->sum(column.is.field);
    double sum = 0;
    for (int i = 0; i < rows_->count(); ++i) {
        const RowView row = rows_->at(i);
        // Each product is rounded before it is added, so that the sum agrees with the amounts of
        // the rows. Two rows of 0.014 × 1 at two decimals give 0.01 + 0.01 = 0.02, where the
        // unrounded sum of 0.028 would show 0.03.
        sum += RoundDecimals(column.decimals, row.number(column.is.field) * row.number(column.is.times));
    }
    return snapped(sum);
}

QString DataGrid::footerText(const QString& field) const {
    // Brings stale totals up to date first, or the text would be that of the rows before the last
    // change. This may also widen columns.
    const_cast<DataGrid*>(this)->updateTotals();
    const int column = indexOf(field);
    return column < 0 ? QString() : columns_[column].total;
}

// --- what the dataset tells

void DataGrid::datasetReset() {
    closeEditor(); // another row may bear the number of the edited one
    editedRow_ = chosenRow_ = {};
    rowsRearranged();
}

void DataGrid::rowsRearranged() {
    // An entry goes on while its row still exists in the new order, and the layout below moves the
    // editor there. When the dataset is gone, datasetReset has closed the editor already, so rows_
    // isn't touched here.
    if (editor_ && rows_->positionOf(editedRow_) < 0)
        closeEditor();
    // Selection and anchor belong to the order that the user saw.
    selected_.clear();
    anchor_ = -1;
    sortField_.clear(); // other rows, in the order of their query
    totalsStale_ = true;
    resolveColumns();
    showCell();
}

void DataGrid::rowInserted(int) {
    totalsStale_ = true;
    countRows();
}

void DataGrid::rowRemoved(int) {
    // If another row was removed, the editor stays open and countRows puts it in its new place.
    if (editor_ && rows_->positionOf(editedRow_) < 0)
        closeEditor();
    totalsStale_ = true;
    countRows();
}

void DataGrid::rowChanged(int) {
    totalsStale_ = true;
    viewport()->update();
}

void DataGrid::currentRowChanged() {
    if (rows_ && !(rows_->current() == chosenRow_))
        chosenRow_ = {}; // when it becomes current again, the user hasn't gone there himself
    showCell();
    viewport()->update();
}

void DataGrid::datasetDestroyed() {
    // Set to null before the reset, which otherwise would ask the dying dataset for its columns.
    rows_ = nullptr;
    datasetReset();
}

// --- places

int DataGrid::bodyBottom() const {
    return viewport()->height() - (hasFooter_ ? rowHeight_ + 2 : 0);
}
int DataGrid::visibleRows() const {
    // Counts whole rows: 218 pixels hold 12 rows of 18. A row that is cut off at the bottom counts
    // as not in sight, so showCell scrolls to it.
    return std::max(0, (bodyBottom() - bodyTop()) / rowHeight_);
}

int DataGrid::frozenWidth() const {
    // The first scrolling column begins where the frozen ones end, hidden ones taking no room.
    return frozen_ == 0 ? 0 : columns_[frozen_].left;
}

int DataGrid::xOf(int column) const {
    // Frozen columns ignore the scroll bar. The result may be negative or beyond the viewport for
    // a column that is out of sight.
    return columns_[column].left - (column < frozen_ ? 0 : horizontalScrollBar()->value());
}

int DataGrid::columnAt(int x) const {
    // Turns a place on the screen into one of the content. With 100 pixels frozen and scrolled by
    // 40, x = 120 means 160, while x = 60 stays as it is.
    if (x >= frozenWidth())
        x += horizontalScrollBar()->value();
    // Right of the frozen part the search begins behind them, so a column that has scrolled
    // beneath them isn't hit.
    for (int i = x < frozenWidth() ? 0 : frozen_; i < columns_.size(); ++i)
        if (!columns_[i].hidden && x >= columns_[i].left && x < columns_[i].left + columns_[i].width)
            return i;
    return -1;
}

int DataGrid::borderAt(const QPoint& at) const {
    // Looks a little to both sides. At 97 beside a border at 100, 93 and 101 lie in different
    // columns, and the left one is taken hold of. Behind the last column the right side finds
    // none, so that one can be resized too.
    const int before = columnAt(at.x() - border);
    return at.y() < bodyTop() && before != columnAt(at.x() + border) ? before : -1;
}

int DataGrid::rowAt(int y) const {
    if (!rows_ || y < bodyTop() || y >= bodyBottom())
        return -1;
    // Title, footer and the empty space below the last row give -1, which callers must check
    // before they use it as a position.
    const int position = verticalScrollBar()->value() + (y - bodyTop()) / rowHeight_;
    return position < rows_->count() ? position : -1;
}

QRect DataGrid::rectOf(int position, int column) const {
    return {xOf(column), bodyTop() + (position - verticalScrollBar()->value()) * rowHeight_,
            columns_[column].width, rowHeight_};
}

QRect DataGrid::cellRect(int position, const QString& field) const {
    const int column = indexOf(field);
    return column < 0 ? QRect() : rectOf(position, column);
}

QRect DataGrid::titleRect(const QString& field) const {
    const int column = indexOf(field);
    return column < 0 ? QRect() : QRect(xOf(column), 0, columns_[column].width, titleHeight_);
}

int DataGrid::currentPosition() const {
    return rows_ && rows_->current() ? rows_->positionOf(rows_->current()) : -1;
}

// Scrolls so that the current cell can be seen.
void DataGrid::showCell() {
    const int position = currentPosition();
    if (position < 0)
        return;
    QScrollBar* down = verticalScrollBar();
    if (position < down->value())
        down->setValue(position);
    else if (position >= down->value() + visibleRows())
        down->setValue(position - std::max(0, visibleRows() - 1));

    // A frozen column is in sight without scrolling along.
    if (column_ < frozen_ || column_ >= columns_.size())
        return;
    QScrollBar* along = horizontalScrollBar();
    const Shown& column = columns_[column_];
    if (column.left - along->value() < frozenWidth()) // back to the beginning, when that shows the cell too
        along->setValue(column.left + column.width <= viewport()->width() ? 0 : column.left - frozenWidth());
    else if (column.left + column.width - along->value() > viewport()->width())
        along->setValue(column.left + column.width - viewport()->width());

    const QRect cell = rectOf(position, column_);
    // Only with the focus, or a change of the rows in the background would scroll the window away
    // from where the user works.
    for (QWidget* above = parentWidget(); above && hasFocus(); above = above->parentWidget())
        if (auto* window = qobject_cast<QScrollArea*>(above)) { // on a small screen the window scrolls, too
            const QPoint at = viewport()->mapTo(window->widget(), cell.center());
            window->ensureVisible(at.x(), at.y(), cell.width() / 2, cell.height());
        }
}

void DataGrid::resizeEvent(QResizeEvent* event) {
    // A new size changes the ranges of both scroll bars and the place of the editor.
    layOut();
    if (event->oldSize().isValid())
        return;
    horizontalScrollBar()->setValue(0); // only now its window has given it a place
    showCell();
}

void DataGrid::scrollContentsBy(int, int) {
    // The editor is a real widget over the cells and doesn't scroll by itself.
    placeEditor();
    viewport()->update();
}

void DataGrid::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    // Row height, title height and widths are all derived from the font.
    if (event->type() == QEvent::FontChange)
        resolveColumns();
}

// --- moving

bool DataGrid::canEdit(int column) const {
    // Entry paths ask here, so range, description, read-only state, visibility and right are
    // checked in one place. The range comes first, which is why a -1 from indexOf may be passed.
    return column >= 0 && column < columns_.size() && columns_[column].is.editable &&
           (!readOnly_ || stillOpen_.contains(columns_[column].is.field)) && !columns_[column].hidden &&
           mayChange(columns_[column].data);
}

bool DataGrid::anyEditable() const {
    for (int i = 0; i < columns_.size(); ++i)
        if (canEdit(i))
            return true;
    return false;
}

QString DataGrid::currentField() const {
    return column_ < columns_.size() ? columns_[column_].is.field : QString();
}

void DataGrid::setCurrentField(const QString& field) {
    // Doesn't finish an open entry and chooses no row; focusCell does the former. An unknown field
    // leaves the column as it was.
    if (const int column = indexOf(field); column >= 0)
        column_ = column;
    showCell();
    viewport()->update();
}

bool DataGrid::takesNumber() const {
    return canEdit(column_) && columns_[column_].data.isNumber();
}

void DataGrid::focusCell(const QString& field) {
    forgetRefusal();
    const int column = indexOf(field);
    // The cell is open already: its text is kept and it just gets the focus back.
    if (editor_ && column == editedColumn_ && rows_->current() == editedRow_)
        return editor_->setFocus();
    // An entry in another cell is stored before the cursor goes away. This may change the current
    // row, which is asked for afterwards.
    finishEntry();
    if (column >= 0)
        column_ = column;
    if (rows_ && !rows_->current() && !rows_->isEmpty())
        rows_->setCurrent(rows_->at(0));
    setFocus();
    showCell();
    viewport()->update();
}

bool DataGrid::leavesUnanswered(int position, int column) const {
    // Counts only within the current row and towards another cell; a click beside the cells or on
    // another row asks nothing.
    return position == currentPosition() && column >= 0 && column != column_ && canEdit(column_) &&
           columns_[column_].is.asksWhenLeft && rows_->at(position).isEmpty(currentField());
}

void DataGrid::goTo(int position, int column) {
    clickToEdit_.stop(); // he has gone on
    isOther_ = false;
    if (!rows_ || rows_->isEmpty())
        return;
    // Before anything moves, as pressButton works on the cell that column_ still names.
    if (leavesUnanswered(position, column))
        pressButton();
    // With 5 rows, a step down from the last asks for position 5: the cursor stays on row 4, but
    // that row isn't chosen, so typing there may begin another.
    const bool isThere = position < rows_->count(); // or he has pressed on past the end
    position = std::clamp(position, 0, rows_->count() - 1);
    const Row row = rows_->at(position);
    if (column >= 0 && column < columns_.size())
        column_ = column;
    // Set before the row becomes current. In the other order currentRowChanged would find an
    // unequal chosen row and forget it.
    chosenRow_ = isThere ? row : Row();
    chosenColumn_ = column < 0 ? -1 : column_; // beside all cells, a click has chosen none
    // beginRow compares with this text later, to see whether the row still shows what the user
    // chose.
    chosenText_ = beginsRow.isEmpty() ? QString() : row.text(beginsRow);
    const bool other = !(rows_->current() == row);
    if (other) {
        rows_->setCurrent(row);
        // What was entered last concerned the row that is left; the new one counts as untouched.
        editedRow_ = {};
        editedLast_ = false;
    }
    showCell();
    viewport()->update();
    // Last, because the handler may change rows and columns, and only when the row is another, not
    // for a move within it.
    if (other && moved)
        attempt(this, {}, moved);
}

// Below the last row begins another: what is typed there would else go into the last one's price.
void DataGrid::goDown() {
    const int below = currentPosition() + 1;
    // All of this must hold: the window can begin rows and doesn't handle Enter itself, the cursor
    // is on the last row, and that row was just edited. below > 0 excludes a grid without a
    // current row. Otherwise goTo stays on the last row.
    const bool begins = pastEnd && !entered && !readOnly_ && rows_ && below == rows_->count() && below > 0 &&
                        rows_->current() == editedRow_ && (growsDown || canEdit(indexOf(beginsRow)));
    begins ? void(attempt(this, {}, pastEnd)) : goTo(below, column_);
}

bool DataGrid::stopsAt(int position, int column) const {
    const RowView row = std::as_const(*rows_).at(position);
    const GridColumn& is = columns_[column].is;
    // A filled cell is known, but where another field has to prove it, that field must be filled
    // as well. In a row that isn't begun yet, such cells are passed too.
    const bool isKnown = (!row.isEmpty(is.field) && (is.provenBy.isEmpty() || !row.isEmpty(is.provenBy))) ||
                         (!beginsRow.isEmpty() && row.isEmpty(beginsRow)); // or will be, with the drug
    return canEdit(column) && !(is.passedWhenFilled && isKnown);
}

bool DataGrid::step(int direction) {
    const int position = currentPosition();
    if (position < 0 || !anyEditable())
        return false;
    // First the rest of the same row in this direction, then the neighbouring row and no further.
    // The direction is 1 or -1.
    for (int column = column_ + direction; column >= 0 && column < columns_.size(); column += direction)
        if (stopsAt(position, column)) {
            goTo(position, column);
            return true;
        }
    // False tells the caller that the end is reached; enter and the Tab key then ask for a new
    // row.
    if (position + direction < 0 || position + direction >= rows_->count())
        return false;
    // What the entry has added behind it, as further batches and gifts, isn't what the user goes on to.
    if (direction > 0 && pastEnd && editedLast_ && rows_->current() == editedRow_)
        return false;
    // The other row is entered from its near end: forwards from the first column, backwards from
    // the last.
    int column = direction > 0 ? 0 : int(columns_.size()) - 1;
    while (column >= 0 && column < columns_.size() && !stopsAt(position + direction, column))
        column += direction;
    if (column < 0 || column >= columns_.size())
        return false;
    goTo(position + direction, column);
    // Who arrives by Enter or Tab hasn't chosen this row. Typing in its filled first cell
    // therefore begins another one instead of overwriting it.
    if (direction > 0)
        chosenRow_ = {};
    return true;
}

void DataGrid::select(int position, Qt::KeyboardModifiers modifiers) {
    if (!multiSelect_)
        return;
    // Ids are kept and not positions, so rows that come or go above don't shift the selection.
    const int id = rows_->at(position).id();
    if (modifiers & Qt::ShiftModifier) {
        selected_.clear();
        // The anchor stays where it is. After a click on row 3, Shift on 6 selects 3 to 6, and
        // Shift on 1 then selects 1 to 3.
        const int from = anchor_ < 0 ? position : anchor_;
        for (int i = std::min(from, position); i <= std::max(from, position) && i < rows_->count(); ++i)
            selected_.insert(rows_->at(i).id());
        return;
    }
    if (!(modifiers & Qt::ControlModifier))
        selected_ = {id};
    else if (!selected_.remove(id))
        selected_.insert(id);
    anchor_ = position;
}

// --- editing

void DataGrid::edit() {
    openEditor();
}

// With a text, that text takes the place of the cell's: the user began to type.
void DataGrid::openEditor(const QString* text) {
    const int position = currentPosition();
    if (editor_ || position < 0 || !canEdit(column_) || columns_[column_].is.kind == CellKind::Check)
        return;
    const Shown& column = columns_[column_];
    // Further cells of the same row keep editedLast_ as it was at the first one. So the row still
    // counts as the last when its entry has added others behind it.
    if (const Row row = rows_->at(position); !(row == editedRow_)) {
        editedRow_ = row;
        editedLast_ = position == rows_->count() - 1;
    }
    editedColumn_ = column_;
    isTyped_ = text != nullptr;
    const bool isPick = column.is.kind == CellKind::Pick;
    // Must be of the same kind as what editorText returns, or finishEntry would see a change where
    // there is none. A list gives its value, not the text that the cell shows.
    openedWith_ = isPick ? editedRow_.text(column.is.field) : cellText(position, column.is.field);
    // Scrolls before the editor exists, so that it gets its final place at once.
    showCell();

    editor_ = isPick ? listEditor(column, text) : textEditor(column, text);
    // In an editable list the keys reach the line edit inside and not the list itself.
    for (QWidget* part : editor_->findChildren<QLineEdit*>())
        part->installEventFilter(this);
    editor_->installEventFilter(this);
    editor_->setFont(font());
    placeEditor();
    editor_->show();
    // While an input method composes, the focus stays on the grid; inputMethodEvent hands it over
    // later.
    if (!composing_)
        editor_->setFocus();
}

void DataGrid::typeInto(const QString& text) {
    // In an empty grid the window makes the first row, so that the text has a cell to go to.
    if (rows_ && rows_->isEmpty() && pastEnd && !beginsRow.isEmpty() && canEdit(column_))
        attempt(this, {}, pastEnd);
    // May make another row current. openEditor asks for the current cell afresh, so the text goes
    // there.
    beginRow();
    openEditor(&text);
}

void DataGrid::beginRow() {
    const Row row = rows_ ? rows_->current() : Row();
    if (!row || !pastEnd || editor_ || currentField() != beginsRow || row.isEmpty(beginsRow) ||
        !(canEdit(column_) ||
          (columns_[column_].hidden && !readOnly_))) // a hot key picks for hidden ones, too
        return;
    // Going to a filled cell by hand means to correct it. If the cursor came there by Enter, or
    // the text has changed since, a new row is begun and the old one keeps its content.
    const bool isChosen = row == chosenRow_ && column_ == chosenColumn_ && row.text(beginsRow) == chosenText_;
    if (!isChosen)
        attempt(this, {}, pastEnd);
}

QWidget* DataGrid::listEditor(const Shown& column, const QString* text) {
    auto* box = new ChoiceBox(viewport());
    box->setEditable(column.is.freeText);
    if (column.is.freeText && column.data.names.isEmpty()) // as in a form
        box->setCompleter(nullptr);
    box->setFrame(false);
    // The choices must be there before the value that is looked up among them.
    box->setChoices(column.is.choices);
    box->setValue(openedWith_);
    if (column.is.freeText && text) {
        box->setEditText(*text);
        // Setting the text clears this mark, by which eventFilter tells typing from picking.
        box->lineEdit()->setModified(true);
    } else if (column.is.freeText) {
        box->lineEdit()->selectAll(); // as in any other cell
    }
    connect(box, &ChoiceBox::valueChanged, this, [this, box] { // picked in the open list
        if (editor_ != box)
            return;
        // Kept apart from the members, because the handlers that finishEntry calls may open
        // another cell.
        const Row row = editedRow_;
        const int column = editedColumn_;
        if (finishEntry())
            QMetaObject::invokeMethod(
                this,
                [this, row, column] { // the Tab or Enter that has closed the list goes on by itself
                    if (!entered && !editor_ && !TypedAhead::watch().isPassingOn() && rows_ &&
                        rows_->current() == row && column_ == column)
                        step(1);
                },
                Qt::QueuedConnection);
    });
    return box;
}

QWidget* DataGrid::textEditor(const Shown& column, const QString* text) {
    // The type of the data decides: days get a calendar, numbers an amount box, the rest a plain
    // line. All of them are line edits, which editorText relies on.
    auto* box = column.data.isDate()     ? new DateBox(viewport())
                : column.data.isNumber() ? new AmountBox(viewport())
                                         : new QLineEdit(viewport());
    box->setFrame(false);
    box->setTextMargins(margin - 2, 0, margin - 2, 0);
    // The width of the database column limits what can be typed, so a text that is too long is cut
    // here and not refused later.
    if (column.data.isText() && column.data.width > 0)
        box->setMaxLength(column.data.width);
    if (auto* day = qobject_cast<DateBox*>(box)) {
        // Set before the signal is connected, or opening the cell would already count as having
        // picked a day.
        day->setDate(editedRow_.date(column.is.field));
        connect(day, &DateBox::dateChanged, this, [this, day] {
            if (editor_ == day)
                finishEntry();
        });
    }
    // A typed text leaves the cursor behind it, so the next key goes on. Without one all is
    // selected, and the next key replaces it.
    box->setText(text ? *text : openedWith_);
    if (!text)
        box->selectAll();
    return box;
}

void DataGrid::placeEditor() {
    if (!editor_ || !rows_)
        return;
    QRect cell = rectOf(rows_->positionOf(editedRow_), editedColumn_).adjusted(0, 0, -1, -1);
    // Under the title, the footer or the frozen columns the cell counts as out of sight.
    const bool visible = cell.top() >= bodyTop() && cell.bottom() < bodyBottom() &&
                         (editedColumn_ < frozen_ || cell.left() >= frozenWidth());
    if (cell.width() < editor_->minimumWidth()) { // a day with its calendar button: over the neighbour
        cell.setWidth(editor_->minimumWidth());
        // Pushed back from the right border: a cell from 450 that needs 100 pixels in a viewport
        // of 500 gets 400 to 499.
        cell.moveRight(std::min(cell.right(), viewport()->width() - 1));
    }
    editor_->setGeometry(visible ? cell : cell.translated(0, -10000)); // hidden, it would lose the focus
}

QString DataGrid::editorText() const {
    // Needs an open editor. Apart from the list, the editors opened here are all line edits, so
    // the cast below holds.
    if (const auto* box = qobject_cast<const ChoiceBox*>(editor_))
        return box->chosen();
    return static_cast<const QLineEdit*>(editor_)->text();
}

void DataGrid::closeEditor() {
    clickToEdit_.stop();
    if (!editor_)
        return;
    // Cleared first. The steps below move the focus and may send signals, and handlers that
    // compare with editor_ then know that it is over.
    QWidget* editor = std::exchange(editor_, nullptr);
    editor->blockSignals(true);
    editor->removeEventFilter(this);
    if (auto* day = qobject_cast<DateBox*>(editor))
        day->setDate({}); // it would refuse a wrong one by itself when the focus leaves it
    // A click on a button that takes no focus gives it to the page around the document.
    if (QWidget* focus = QApplication::focusWidget();
        belongsTo(focus, editor) || (focus && isAncestorOf(focus)) || (focus && focus->isAncestorOf(this)))
        setFocus();
    editor->hide();
    // Not deleted at once, since this is often called from within an event or signal of the editor
    // itself.
    editor->deleteLater();
    viewport()->update();
}

bool DataGrid::finishEntry() {
    if (!editor_)
        return true;
    // All that is needed is read before closeEditor, after which the editor is gone. The edited
    // row and column stay set and are used for storing.
    const QString text = editorText();
    const auto* box = qobject_cast<QLineEdit*>(editor_);
    // isTyped_ is needed besides the mark of the box, which is lost when the first character is
    // put in by setText.
    const bool isTyped = isTyped_ || (box && box->isModified());
    // A column that takes the same text again stores "10" typed over "10", so that its handlers
    // run. Elsewhere an equal text changes nothing and counts as accepted.
    const bool unchanged = text == openedWith_ && !(isTyped && columns_[editedColumn_].is.takesSame);
    const auto* list = qobject_cast<const ChoiceBox*>(editor_);
    const QString unknown = list ? list->unknown() : QString();
    closeEditor();
    if (WarnIf(this, !unknown.isEmpty(), "没有[" + unknown + "]这一项！"))
        return false;
    // False means that the entry was refused, and callers then don't move on.
    return unchanged || store(editedRow_, editedColumn_, text);
}

bool DataGrid::store(Row row, int column, const QString& text) {
    const Column& data = columns_[column].data;
    // A scanned code in a quantity cell is meant for another row. A text cell may rightly hold
    // such a code, so there the window has to ask for this.
    const bool isAnother = data.isNumber() ? looksLikeBarCode(text) || looksLikeCode(text)
                                           : takesBarCodes && data.isText() && looksLikeBarCode(text);
    if (const int first = indexOf(beginsRow); isAnother && column != first && canEdit(first) && pastEnd) {
        attempt(this, {}, pastEnd);
        const Row next = rows_->current();
        editedRow_ = next; // as if it had been typed there
        editedLast_ = true;
        // Stores the code where a row begins. There column equals first, so this branch isn't
        // taken a second time.
        const bool accepted = store(next, first, text);
        if (accepted && rows_->current() == next && column_ == first)
            step(1);
        // Tells enter and the Tab key that the cursor has moved already, or they would step once
        // more.
        wentOn_ = true;
        return accepted;
    }
    // The handlers may give the grid other columns.
    const Shown is = columns_[column];
    bool accepted = false;
    attempt(this, {}, [&] {
        // Reads the text by type and decimals, with the lower title as the name of the column. The
        // window's rule then sees the text as it was read and may replace it.
        const QString read = readEntry(is.data, is.decimals, is.lower, text);
        const EntryResult value = entryRule ? entryRule(row, is.is.field, read) : EntryResult(read);
        if (!value)
            return;
        row.set(is.is.field, *value);
        // The entry counts as accepted once the row holds it. What the changed handler does
        // afterwards doesn't take this back.
        accepted = true;
        if (!editedRow_)
            editedRow_ = row; // the handler has read all rows anew
        if (is.is.kind == CellKind::Pick && row == chosenRow_ && !beginsRow.isEmpty())
            chosenText_ = row.text(beginsRow); // he has chosen it himself
        if (changed)
            changed(row, is.is.field);
    });
    if (!accepted)
        forgetRefusal(); // the cursor stays here
    return accepted;
}

void DataGrid::toggle() {
    const int position = currentPosition();
    // Goes through store like a typed text, so the rule and the handlers of the window apply to a
    // check mark as well.
    if (position >= 0 && canEdit(column_))
        store(rows_->at(position), column_, rows_->at(position).flag(currentField()) ? "F" : "T");
}

void DataGrid::pressButton() {
    // Drops what is being typed in the cell; the button gives the cell its value instead.
    closeEditor();
    const int position = currentPosition();
    if (position < 0 || column_ >= columns_.size())
        return;
    const Shown& column = columns_[column_];
    if (column.is.kind == CellKind::Pick || column.data.isDate()) {
        beginRow();
        openEditor();
        // openEditor may have declined, for instance in a locked cell. Both casts then give null
        // and nothing opens.
        if (auto* box = qobject_cast<ChoiceBox*>(editor_))
            box->showPopup();
        else if (auto* day = qobject_cast<DateBox*>(editor_))
            day->showCalendar();
    } else if (buttonPressed && column.is.button != CellButton::None &&
               column.is.button != CellButton::UpDown &&
               (!readOnly_ || stillOpen_.contains(column.is.field))) {
        // Needed to return to, if the row that beginRow adds for the button stays empty.
        const Row before = rows_->current();
        beginRow();
        const Row row = rows_->current();
        // The old text is kept, to see afterwards whether the button has picked anything.
        const QString field = currentField(), held = row.text(field);
        attempt(this, {}, [&] { buttonPressed(row, field); });
        // What was picked leads on as what was typed, unless the window says where Enter leads.
        if (!entered && rows_ && rows_->current() == row && currentField() == field &&
            row.column(field).isText() && row.text(field) != held && !step(1) && pastEnd &&
            !beginsRow.isEmpty())
            attempt(this, {}, pastEnd);
        // Applies when a row was begun just for this button, still exists and has nothing in its
        // first field.
        if (rows_ && !(row == before) && rows_->positionOf(row) >= 0 && row.isEmpty(beginsRow)) {
            rows_->remove(row); // nothing was picked for it
            rows_->setCurrent(before);
            if (moved)
                attempt(this, {}, moved);
        }
    }
}

// Enter: stores the cell and goes on, unless it was refused or a handler has already gone elsewhere.
void DataGrid::enter() {
    if (!rows_)
        return;
    const Row row = rows_->current();
    const int column = column_;
    // Of the window, which after a dialog isn't the active one yet.
    const QWidget* focusBefore = window()->focusWidget();
    // Cleared before the entry is finished, so that it tells of this entry alone.
    wentOn_ = false;
    if (!finishEntry() || wentOn_)
        return;
    const QWidget* focus = window()->focusWidget();
    // A handler that has changed the row, the column or the focus has decided where to go, and a
    // step from here would lead past it.
    if (!(rows_->current() == row) || column_ != column || (focus != this && focus != focusBefore))
        return;
    // The window's own handler goes before all else. Without it, Enter opens the row of a grid
    // that can't be edited, goes down in a column meant for that, or steps to the next open cell.
    // At the end of the rows the window is asked for another one.
    if (entered) {
        entered();
    } else if (!anyEditable()) {
        if (activated && row)
            attempt(this, {}, [&] { activated(row, currentField()); });
    } else if (const int next = currentPosition() + 1;
               columns_[column_].is.entersDown && next > 0 && next < rows_->count()) {
        goTo(next, column_);
    } else if ((columns_[column_].is.entersDown || !step(1)) && pastEnd) {
        attempt(this, {}, pastEnd);
    }
}

// Keys in the open cell.
bool DataGrid::eventFilter(QObject* watched, QEvent* event) {
    if (!editor_ || !belongsTo(watched, editor_))
        return QAbstractScrollArea::eventFilter(watched, event);
    if (event->type() == QEvent::FocusOut) {
        const auto* out = static_cast<QFocusEvent*>(event);
        // The focus may have gone to the list or calendar of the same editor, which doesn't end
        // the entry.
        if (belongsTo(QApplication::focusWidget(), editor_) || !isLeaving(this, *out))
            return false;
        if (QApplication::focusWidget() == this && out->reason() == Qt::MouseFocusReason) {
            // The click that follows comes first: it knows its row only while all of them are there.
            QTimer::singleShot(0, editor_, [this, editor = editor_] {
                if (editor_ == editor)
                    finishEntry();
            });
            return true; // a day or a list would end its entry by itself, before the click
        }
        if (!finishEntry() && qobject_cast<QAbstractButton*>(window()->focusWidget()))
            focusAgain(this); // else the next Enter presses it
        return false;
    }
    if (event->type() != QEvent::KeyPress)
        return false;
    const auto* key = static_cast<QKeyEvent*>(event);
    const auto* list = qobject_cast<ChoiceBox*>(editor_);
    // While the list is used for picking, the arrow keys belong to it. Once something is typed
    // into it, they move between rows as in other cells.
    const bool picks = list && !(list->isEditable() && list->lineEdit()->isModified());
    if (isEnter(*key)) {
        enter();
    } else if (key->key() == Qt::Key_Escape) {
        closeEditor();
    } else if (key->key() == Qt::Key_Tab || key->key() == Qt::Key_Backtab) {
        const Row row = rows_->current();
        const int column = column_; // what was entered may have led on already
        const int direction = key->key() == Qt::Key_Tab ? 1 : -1;
        wentOn_ = false;
        // True when the entry was accepted, nobody has moved on and step found no further cell.
        const bool isLast =
            finishEntry() && !wentOn_ && rows_->current() == row && column_ == column && !step(direction);
        if (isLast && direction > 0 && entered)
            entered();
        else if (isLast && direction > 0 && pastEnd)
            attempt(this, {}, pastEnd); // or what is typed next would replace what was just entered
    } else if ((key->key() == Qt::Key_Up || key->key() == Qt::Key_Down) && !picks &&
               !(key->modifiers() & Qt::AltModifier)) {
        // A refused entry keeps the cursor. Above the first row goTo limits the position to 0.
        if (finishEntry())
            key->key() == Qt::Key_Up ? goTo(currentPosition() - 1, column_) : goDown();
    } else if (key->key() == Qt::Key_Down && (key->modifiers() & Qt::AltModifier) &&
               columns_[editedColumn_].is.button != CellButton::None) {
        pressButton();
    } else {
        // The editor itself gets the key.
        return false;
    }
    return true;
}

void DataGrid::keyPressEvent(QKeyEvent* event) {
    if (editor_) {
        // Either the focus is still here, or the open cell had no use for the key: then the window gets it.
        if (std::exchange(forwarding_, true))
            return event->ignore();
        if (!eventFilter(editor_, event))
            QCoreApplication::sendEvent(editor_, event);
        forwarding_ = false;
        return;
    }
    // Taken away with each key and put back below just for a further digit, so a single other key
    // ends the collected number.
    const QString unread = std::exchange(unread_, {});
    if (isEnter(*event)) {
        const bool isOther = std::exchange(isOther_, false);
        // Digits typed on a locked price were held back. If there are enough of them for a scan
        // when Enter comes, they are entered as the beginning of a row; fewer are dropped.
        if (unread.size() >= fewestScanned) {
            column_ = indexOf(beginsRow);
            typeInto(unread);
        } else if (isOther && (tellLost(this, lost) || !anyEditable())) {
            return;
        }
        return enter();
    }
    if (event->modifiers() & Qt::AltModifier) {
        if (event->key() == Qt::Key_Down)
            return pressButton();
        return event->ignore();
    }
    if (event->key() == Qt::Key_F2)
        return canEdit(column_) ? edit() : event->ignore();
    if (navigate(*event))
        return;

    const int position = currentPosition();
    if (event->matches(QKeySequence::Copy) && position >= 0)
        return QGuiApplication::clipboard()->setText(cellText(position, currentField()));
    if (event->matches(QKeySequence::Paste)) {
        // A cell takes one line, so of several copied lines the first is used: "12" from "12" and
        // "13" below each other.
        const QString pasted = QGuiApplication::clipboard()->text().section('\n', 0, 0).trimmed();
        if (!pasted.isEmpty())
            leaveLocked(pasted);
        return typeInto(pasted);
    }
    if (multiSelect_ && event->matches(QKeySequence::SelectAll)) {
        for (int i = 0; i < rows_->count(); ++i)
            selected_.insert(rows_->at(i).id());
        return viewport()->update();
    }
    // Other combinations with Control belong to the window.
    if (event->modifiers() & Qt::ControlModifier)
        return event->ignore();

    const bool isCheck = column_ < columns_.size() && columns_[column_].is.kind == CellKind::Check;
    if (event->key() == Qt::Key_Space && position >= 0 && isCheck && canEdit(column_))
        return toggle();
    if (event->key() == Qt::Key_Space && position >= 0 && multiSelect_) {
        select(position, Qt::ControlModifier);
        return viewport()->update();
    }
    const bool erases = event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace;
    const QString text = erases ? QString() : event->text();
    if (!text.trimmed().isEmpty() && text.at(0).isPrint() && position >= 0 && column_ < columns_.size()) {
        // Who types a number on a price that he may not change means the price, unless it is a scan.
        if (isAmount(text) && !canEdit(column_) && columns_[column_].is.editable &&
            columns_[column_].data.isNumber() && canEdit(indexOf(beginsRow)))
            unread_ = text == "." ? QString() : unread + text;
        else
            leaveLocked(text);
    }
    if (!canEdit(column_) || isCheck || (!erases && (text.isEmpty() || !text.at(0).isPrint()))) {
        // Collects what has no cell: "a", then "b" give "ab". The first character after a pause of
        // any kind begins anew, because isOther_ was false.
        if (isText(*event))
            lost = std::exchange(isOther_, true) ? lost + text : text;
        return event->ignore();
    }
    // Erasing concerns this cell and begins no row, while typing may.
    erases ? openEditor(&text) : typeInto(text);
    if (!editor_ && hasFocus() && !erases) // there is no row
        lost = std::exchange(isOther_, true) ? lost + text : text;
    // A list without free text got no first character when it was opened, so it gets the key
    // itself.
    if (editor_ && columns_[column_].is.kind == CellKind::Pick && !columns_[column_].is.freeText)
        QCoreApplication::sendEvent(editor_, event); // the list looks for what is typed
}

// Dropped in a cell that takes no text, what begins a row would leave its Enter and quantity to this one.
void DataGrid::leaveLocked(const QString& typed) {
    // Needs a dataset. An amount completes the current row if that is begun and its typedInto
    // field is still 0; otherwise the text begins another row.
    const RowView row = std::as_const(*rows_).current();
    const bool completes = isAmount(typed) && row && !row.isEmpty(beginsRow) && row.number(typedInto) == 0;
    const bool beginsAnother = typedInto.isEmpty() || (!beginsRow.isEmpty() && !completes);
    // Moves only from a locked cell to an open one. With a begun row without a quantity, "5" goes
    // to typedInto, and the "5" after that is filled goes to beginsRow.
    if (const int meant = indexOf(beginsAnother ? beginsRow : typedInto); !canEdit(column_) && canEdit(meant))
        column_ = meant;
}

bool DataGrid::navigate(const QKeyEvent& event) {
    const int position = currentPosition();
    const bool control = event.modifiers() & Qt::ControlModifier;
    const auto neighbour = [&](int from, int direction) {
        // Passes hidden columns, and at either end stays on the current one. Home and End start
        // outside the list and so find the first and last shown column.
        for (int i = from + direction; i >= 0 && i < columns_.size(); i += direction)
            if (!columns_[i].hidden)
                return i;
        return column_;
    };
    int to = position, column = column_;
    switch (event.key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
        if (control) // the window turns over documents with them
            return false;
        // Down goes through goDown, which may begin a row. With Shift it extends the selection
        // instead and begins none.
        if (event.key() == Qt::Key_Down && !(event.modifiers() & Qt::ShiftModifier)) {
            goDown();
            if (currentPosition() != position) {
                anchor_ = currentPosition();
                selected_.clear();
            }
            return true;
        }
        to += event.key() == Qt::Key_Up ? -1 : 1;
        break;
    case Qt::Key_PageUp:
        to -= visibleRows();
        break;
    case Qt::Key_PageDown:
        to += visibleRows();
        break;
    case Qt::Key_Left:
        column = neighbour(column_, -1);
        break;
    case Qt::Key_Right:
        column = neighbour(column_, 1);
        break;
    case Qt::Key_Home:
        if (control)
            to = 0;
        else
            column = neighbour(-1, 1);
        break;
    case Qt::Key_End:
        if (control)
            to = rows_ ? rows_->count() - 1 : 0;
        else
            column = neighbour(int(columns_.size()), -1);
        break;
    default:
        return false;
    }
    // The position may lie outside the rows after a page key; goTo limits it.
    goTo(to, column);
    if (event.modifiers() & Qt::ShiftModifier && currentPosition() >= 0)
        select(currentPosition(), event.modifiers());
    else if (to != position && !control) {
        // A plain move to another row ends the selection and sets the anchor for the next range.
        anchor_ = currentPosition();
        selected_.clear();
    }
    return true;
}

// The first character of a Chinese input method opens the cell just as a typed one does. The focus stays here
// until the word is complete: a change of focus would end it.
void DataGrid::inputMethodEvent(QInputMethodEvent* event) {
    const bool composes = !event->preeditString().isEmpty();
    if (!editor_) {
        // An event without any text would open the cell for nothing.
        if (!composes && event->commitString().isEmpty())
            return event->ignore();
        leaveLocked(event->commitString());
        const QScopedValueRollback keepsFocus(composing_, true);
        // Opens the cell empty, replacing its text as typing does. The event itself then brings
        // the characters.
        typeInto({});
    }
    if (!editor_)
        return;
    QCoreApplication::sendEvent(editor_, event);
    // While the word is being composed, the next events come here too and go on to the open
    // editor.
    if (composes || !editor_)
        return;
    // Later: until this returns, a change of focus would enter the same word again, without end.
    QTimer::singleShot(0, editor_, [this, editor = editor_] {
        if (editor_ != editor)
            return;
        if (window()->focusWidget() == this)
            editor->setFocus();
        else
            finishEntry(); // a click has gone elsewhere
    });
}

QVariant DataGrid::inputMethodQuery(Qt::InputMethodQuery query) const {
    // The input method is on just where the cell can be edited, so that keys on other cells arrive
    // as plain keys.
    const int position = currentPosition();
    if (query == Qt::ImEnabled)
        return position >= 0 && canEdit(column_);
    if (query == Qt::ImCursorRectangle && position >= 0 && column_ < columns_.size())
        return rectOf(position, column_);
    return QAbstractScrollArea::inputMethodQuery(query);
}

bool DataGrid::focusNextPrevChild(bool next) {
    // Tab walks through the cells first. True tells Qt that the focus stays here.
    if (hasFocus() && step(next ? 1 : -1))
        return true;
    // Behind what was entered last comes another row. From an untouched one the key leads out.
    if (next && hasFocus() && pastEnd && !entered && anyEditable() && editedLast_ && rows_ && editedRow_ &&
        rows_->current() == editedRow_ && (beginsRow.isEmpty() || !editedRow_.isEmpty(beginsRow))) {
        attempt(this, {}, pastEnd);
        return true;
    }
    return QAbstractScrollArea::focusNextPrevChild(next);
}

void DataGrid::focusInEvent(QFocusEvent* event) {
    QAbstractScrollArea::focusInEvent(event);
    if (event->reason() == Qt::TabFocusReason)
        chosenRow_ = {}; // he comes back by Enter, to go on
    if (anyEditable() && !canEdit(column_) && event->reason() == Qt::TabFocusReason)
        for (column_ = 0; !canEdit(column_);)
            ++column_;
    viewport()->update();
}

void DataGrid::focusOutEvent(QFocusEvent* event) {
    QAbstractScrollArea::focusOutEvent(event);
    isOther_ = false;
    viewport()->update();
}

// --- mouse

void DataGrid::mousePressEvent(QMouseEvent* event) {
    isButtonPressed_ = false;
    clickToEdit_.stop();
    const QPoint at = event->position().toPoint();
    const int clicked = rowAt(at.y());
    // finishEntry below may add or remove rows, so the clicked row is kept as a row and its
    // position looked up again afterwards.
    const Row row = clicked < 0 ? Row() : rows_->at(clicked); // what was typed may take away rows above it
    if (!finishEntry() || event->button() == Qt::MiddleButton)
        return;
    if (at.y() < bodyTop()) {
        if (event->button() != Qt::LeftButton)
            return;
        // A border goes before the title around it, so a drag to resize doesn't sort on release.
        resized_ = borderAt(at);
        pressedTitle_ = resized_ < 0 ? columnAt(at.x()) : -1;
        return;
    }
    const int position = row ? rows_->positionOf(row) : -1, column = columnAt(at.x());
    if (position < 0)
        return event->ignore(); // the window may know what a click beside the rows means
    // Asked before goTo moves the cursor. The first click on a cell just chooses it, the second
    // edits or counts.
    const bool wasCurrent = position == currentPosition() && column == column_ && hasFocus();
    const int first = verticalScrollBar()->value();
    goTo(position, column);
    verticalScrollBar()->setValue(first); // or the second of two clicks would meet the next row
    if (event->button() != Qt::LeftButton || column < 0)
        return;
    select(position, event->modifiers());

    const Shown& is = columns_[column];
    const bool hasButton =
        is.is.button != CellButton::None || (is.is.kind == CellKind::Pick && canEdit(column));
    const QRect cell = rectOf(position, column);
    // The button takes the last part of the cell, as wide as a row is high. In a read-only grid it
    // works just in the columns that stay open.
    const bool onButton =
        hasButton && (!readOnly_ || stillOpen_.contains(is.is.field)) && at.x() >= cell.right() - rowHeight_;
    if (is.is.kind == CellKind::Check)
        toggle();
    else if (onButton && is.is.button == CellButton::UpDown) {
        if (wasCurrent && canEdit(column)) { // else the click only makes the buttons appear
            const Row row = rows_->at(position);
            // The upper half adds 1 and the lower takes 1 away, down to 0: from 0.5 the lower half
            // leads to 0.
            const double value = row.number(is.is.field) + (at.y() < cell.center().y() ? 1 : -1);
            store(row, column, ShortestNumber(std::max(0.0, value)));
        }
    } else if (onButton)
        isButtonPressed_ = true;
    else if (wasCurrent && canEdit(column))
        clickToEdit_.start(QApplication::doubleClickInterval());
}

void DataGrid::mouseMoveEvent(QMouseEvent* event) {
    const QPoint at = event->position().toPoint();
    if (resized_ >= 0) {
        // At least 12 pixels stay, so that the title can be taken hold of again.
        columns_[resized_].width = std::max(12, at.x() - xOf(resized_));
        // Kept as digits, which resolveColumns prefers, so the width lasts and follows the font:
        // 84 pixels at 7 to a digit are 12.
        columns_[resized_].is.digits = double(columns_[resized_].width) / digitWidth();
        layOut();
        return;
    }
    viewport()->setCursor(borderAt(at) >= 0 ? Qt::SplitHCursor : Qt::ArrowCursor);
}

void DataGrid::mouseReleaseEvent(QMouseEvent* event) {
    if (std::exchange(isButtonPressed_, false)) // a list that was open already would close now
        return pressButton();
    const int column = std::exchange(pressedTitle_, -1);
    const QPoint at = event->position().toPoint();
    // The end of a drag keeps the width and returns, so it doesn't sort.
    if (const int resized = std::exchange(resized_, -1); resized >= 0)
        return void(attempt(this, {}, [&] { KeepColumnWidth(this, columns_[resized].is); }));
    // Pressed and released must be the same title; who slides off it has changed his mind.
    if (column < 0 || at.y() >= bodyTop() || columnAt(at.x()) != column)
        return;
    const QString field = columns_[column].is.field;
    if (!rows_ || !rows_->has(field) || !sortable_.value_or(!anyEditable()))
        return;
    // The first click on a title sorts upwards, the next one on the same title downwards, and so
    // on in turn.
    const bool descending = sortField_ == field && !descending_;
    const bool isAtTop = currentPosition() == 0 && !chosenRow_; // nobody has chosen the first row
    // A rearrangement calls showCell, which may scroll along to the current cell.
    const int across = horizontalScrollBar()->value();
    rows_->sort(field, descending);
    sortField_ = field;
    descending_ = descending;
    viewport()->update();
    if (isAtTop && currentPosition() != 0) {
        rows_->setCurrentAt(0);
        if (moved)
            attempt(this, {}, moved);
    }
    horizontalScrollBar()->setValue(across); // the title that was clicked stays in sight
}

void DataGrid::mouseDoubleClickEvent(QMouseEvent* event) {
    clickToEdit_.stop();
    const QPoint at = event->position().toPoint();
    const int position = rowAt(at.y()), column = columnAt(at.x());
    // Qt sends a quick second click as a double click and not as a press. On titles and counting
    // buttons it has to be handled as a press, or it would be lost.
    if (position < 0 || column < 0 || event->button() != Qt::LeftButton ||
        (columns_[column].is.button == CellButton::UpDown &&
         at.x() >= rectOf(position, column).right() - rowHeight_)) {
        mousePressEvent(event); // a quick second click sorts or counts again
        return;
    }
    if (!(rows_->at(position) == chosenRow_))
        return; // the first click was for a list, a message or an icon that lay here
    if (columns_[column].is.kind == CellKind::Check && canEdit(column))
        toggle();
    else if (activated)
        attempt(this, {}, [&] { activated(rows_->at(position), columns_[column].is.field); });
    else
        edit();
}

void DataGrid::offerLayoutEditor(const QPoint& at) {
    QMenu menu(this);
    // With the entry active at once, Enter after the menu key is enough.
    menu.setActiveAction(menu.addAction("表栏设置(&B)", this, [this] { EditGridLayout(this); }));
    menu.exec(at);
}

void DataGrid::contextMenuEvent(QContextMenuEvent* event) {
    // The menu key opens it below the title of the current column. Without a layout key the event
    // goes on to the window.
    if (event->reason() == QContextMenuEvent::Keyboard && !layoutKey.isEmpty())
        offerLayoutEditor(viewport()->mapToGlobal(titleRect(currentField()).bottomLeft()));
    else
        event->ignore();
}

bool DataGrid::viewportEvent(QEvent* event) {
    if (event->type() == QEvent::ContextMenu && !layoutKey.isEmpty()) {
        const auto* where = static_cast<QContextMenuEvent*>(event);
        // A right click on the titles is caught here; on the rows it is left to the window.
        if (where->pos().y() < bodyTop() && where->reason() == QContextMenuEvent::Mouse) {
            offerLayoutEditor(where->globalPos());
            return true;
        }
    }
    if (event->type() == QEvent::ToolTip) {
        const auto* help = static_cast<QHelpEvent*>(event);
        const int position = rowAt(help->pos().y()), column = columnAt(help->pos().x());
        if (position >= 0 && column >= 0) {
            const QString text = cellText(position, columns_[column].is.field);
            // The hint appears only when the cell can't show its whole text.
            if (fontMetrics().horizontalAdvance(text) > columns_[column].width - 2 * margin) {
                // Escaped, or a text with "<" in it might be read as markup.
                QToolTip::showText(help->globalPos(), text.toHtmlEscaped(), this);
                return true;
            }
        }
    }
    return QAbstractScrollArea::viewportEvent(event);
}

// --- texts

QString DataGrid::cellText(int position, const QString& field) const {
    const int column = indexOf(field);
    return column < 0 || !rows_ ? QString() : textOf(std::as_const(*rows_).at(position), columns_[column]);
}

QString DataGrid::textOf(const RowView& row, const Shown& column) const {
    // The window may name a field that the dataset doesn't have; such a cell is empty.
    if (!row.has(column.is.field))
        return {};
    const QString text = shownText(row, column.data, column.decimals, column.is.kind == CellKind::Moment);
    // A list column holds the value and shows the text of its choice. A value that isn't among the
    // choices is shown as it is, so that it doesn't look empty.
    if (column.is.kind == CellKind::Pick)
        for (const Choice& choice : column.is.choices)
            if (choice.value.compare(text, Qt::CaseInsensitive) == 0)
                return choice.text;
    return text;
}
