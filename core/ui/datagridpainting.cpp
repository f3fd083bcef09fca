/*
 * Paints the grid in two passes over the viewport: the scrolling columns first, then the frozen
 * ones, each clipped to its own strip. Within a pass the rows come first, and titles and footer go
 * over them, so a row that runs into the footer is covered there. A visible cell gets its
 * background from paintRows, then its lines, content and focus frame from paintCell. All painters
 * of a pass take their range of columns from frozen_.
 */
#include "core/ui/datagrid.h"

#include <QPainter>
#include <QScrollBar>
#include <QStyle>
#include <QStyleOptionButton>

namespace {

// Moves each channel from a towards b: part 0 gives a, 1 gives b. A red of 1.0 mixed with 0.5 at
// 0.26 becomes 0.87. Alpha is not carried over; the result is opaque.
QColor mixed(const QColor& a, const QColor& b, double part) {
    return QColor::fromRgbF(a.redF() + (b.redF() - a.redF()) * part,
                            a.greenF() + (b.greenF() - a.greenF()) * part,
                            a.blueF() + (b.blueF() - a.blueF()) * part);
}

// Titles and cells both ask this, so a heading stands over its values. A number column of kind
// Pick goes left unless alignedAsNumber is set.
bool alignsRight(const GridColumn& is, const Column& data) {
    return is.alignedAsNumber || (data.isNumber() && is.kind != CellKind::Pick);
}

} // namespace

void DataGrid::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), palette().base());
    updateTotals();
    const int current = currentPosition();
    for (const bool frozen : {false, true}) {
        // With a frozenWidth() of 120 in a viewport of 500, the passes clip to 120 up to 500 and
        // to 0 up to 120. A strip without width is skipped.
        const int from = frozen ? 0 : frozenWidth(), to = frozen ? frozenWidth() : viewport()->width();
        if (from >= to)
            continue;
        painter.setClipRect(from, 0, to - from, viewport()->height());
        paintRows(painter, frozen, current);
        paintTitles(painter, frozen);
        if (hasFooter_)
            paintFooter(painter, frozen);
    }
    painter.setClipping(false);
    if (frozen_ > 0) {
        painter.setPen(palette().color(QPalette::Dark));
        painter.drawLine(frozenWidth() - 1, 0, frozenWidth() - 1, viewport()->height());
    }
}

void DataGrid::paintTitles(QPainter& painter, bool frozen) {
    const QColor line = palette().color(QPalette::Mid);
    painter.fillRect(0, 0, viewport()->width(), titleHeight_, palette().button());
    painter.setPen(line);
    painter.drawLine(0, titleHeight_ - 1, viewport()->width(), titleHeight_ - 1);

    const int first = frozen ? 0 : frozen_, behind = frozen ? frozen_ : int(columns_.size());
    for (int i = first; i < behind; ++i) {
        const Shown& column = columns_[i];
        if (column.hidden)
            continue;
        QRect cell(xOf(i), 0, column.width, titleHeight_);
        if (!column.upper.isEmpty()) {
            paintGroupTitle(painter, i, first, behind);
            // The upper half belongs to the group title: of a height of 40 the column's own title
            // keeps 20 to 39, and the group gets 0 to 19.
            cell.setTop(titleHeight_ / 2);
        }
        painter.setPen(line);
        painter.drawLine(cell.right(), cell.top(), cell.right(), cell.bottom());
        if (sortField_ == column.is.field) {
            // With a centre of 20, ascending puts the base at 21 and the tip at 17, pointing up;
            // descending puts them at 20 and 24, pointing down. The cell then ends left of the
            // marker, so the title keeps clear of it.
            const int x = cell.right() - 7, y = cell.center().y() + (descending_ ? 2 : -1);
            const int up = descending_ ? -1 : 1;
            const QPoint marker[] = {{x - 4, y + 2 * up}, {x + 4, y + 2 * up}, {x, y - 2 * up}};
            painter.setBrush(palette().color(QPalette::Dark));
            painter.setPen(Qt::NoPen);
            painter.drawPolygon(marker, 3);
            cell.setRight(x - 5);
        }
        painter.setPen(canEdit(i) ? palette().color(QPalette::Link) : palette().color(QPalette::ButtonText));
        const bool right = alignsRight(column.is, column.data);
        const int align = column.is.kind == CellKind::Check ? Qt::AlignHCenter
                          : right                           ? Qt::AlignRight
                                                            : Qt::AlignLeft;
        painter.drawText(cell.adjusted(margin, 0, -margin, 0), align | Qt::AlignVCenter | Qt::TextSingleLine,
                         fontMetrics().elidedText(column.lower, Qt::ElideRight, cell.width() - margin));
    }
}

// The first column of a group draws the title that its neighbours share.
void DataGrid::paintGroupTitle(QPainter& painter, int column, int first, int behind) {
    const QString title = columns_[column].upper;
    // Looks for the nearest visible column on the left in the same strip. It stops at first, so a
    // group cut by the frozen edge gets its title once on each side.
    int before = column - 1;
    while (before >= first && columns_[before].hidden)
        --before;
    if (before >= first && columns_[before].upper == title)
        return;
    QRect group(xOf(column), 0, columns_[column].width, titleHeight_ / 2);
    // Hidden columns neither end the group nor widen it: widths of 60, 40 (hidden) and 80 under
    // one title give 140.
    for (int i = column + 1; i < behind && (columns_[i].hidden || columns_[i].upper == title); ++i)
        if (!columns_[i].hidden)
            group.setWidth(group.width() + columns_[i].width);
    painter.setPen(palette().color(QPalette::Mid));
    painter.drawLine(group.right(), 0, group.right(), group.bottom());
    painter.drawLine(group.left(), group.bottom(), group.right(), group.bottom());
    painter.setPen(palette().color(QPalette::ButtonText));
    painter.drawText(group, Qt::AlignCenter | Qt::TextSingleLine, title);
}

void DataGrid::paintRows(QPainter& painter, bool frozen, int current) {
    if (!rows_)
        return;
    const int top = verticalScrollBar()->value();
    // The two extra rows fill the space where a row is cut off at the bottom. With 10 rows, top at
    // 7 and 5 visible, 14 is cut to 10.
    const int behind = std::min(rows_->count(), top + visibleRows() + 2);
    const int width =
        columns_.isEmpty() ? 0 : columns_.last().left + (columns_.last().hidden ? 0 : columns_.last().width);
    const QColor highlight = palette().color(QPalette::Highlight), base = palette().color(QPalette::Base);
    // An open editor counts as focus, so the marked rows keep the stronger tint while the user
    // types in it.
    const QColor chosen = mixed(base, highlight, hasFocus() || editor_ ? 0.26 : 0.16);
    const int first = frozen ? 0 : frozen_, last = frozen ? frozen_ : int(columns_.size());

    for (int position = top; position < behind; ++position) {
        const RowView row = std::as_const(*rows_).at(position);
        const bool marked = position == current || selected_.contains(row.id());
        const int y = bodyTop() + (position - top) * rowHeight_;
        // The stripe follows the position in the rows, not the line on the screen, so it moves
        // along when scrolling.
        const QColor back =
            marked ? chosen : palette().color(position % 2 ? QPalette::AlternateBase : QPalette::Base);
        painter.fillRect(0, y, std::min(width, viewport()->width()), rowHeight_, back);
        for (int i = first; i < last; ++i) {
            const Shown& column = columns_[i];
            const QRect cell(xOf(i), y, column.width, rowHeight_);
            if (column.hidden || cell.right() < 0 || cell.left() > viewport()->width())
                continue;
            // The cell's own colour covers the row's; on a marked row it is mixed with the
            // highlight, or the marking would vanish there. An invalid colour changes nothing.
            if (cellColour)
                if (const QColor own = cellColour(row, column.is.field); own.isValid())
                    painter.fillRect(cell, marked ? mixed(own, highlight, 0.26) : own);
            paintCell(painter, cell, row, column, position == current && i == column_);
        }
    }
}

void DataGrid::paintCell(QPainter& painter, const QRect& cell, const RowView& row, const Shown& column,
                         bool current) {
    painter.setPen(palette().color(QPalette::Midlight));
    painter.drawLine(cell.right(), cell.top(), cell.right(), cell.bottom());
    painter.drawLine(cell.left(), cell.bottom(), cell.right(), cell.bottom());

    QRect room = cell.adjusted(margin, 0, -margin, 0);
    if (column.is.kind == CellKind::Check) {
        QStyleOptionButton box;
        box.rect = QRect(0, 0, 14, 14);
        box.rect.moveCenter(cell.center());
        box.state =
            QStyle::State_Enabled | (row.flag(column.is.field) ? QStyle::State_On : QStyle::State_Off);
        box.palette = palette();
        style()->drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &painter, this);
    } else {
        const bool isPick = column.is.kind == CellKind::Pick && column.is.editable;
        const bool counts = column.is.button == CellButton::UpDown && column.is.editable;
        const QString text = textOf(row, column);
        // If a number does not fit beside the button, the button gives way: with a room of 80 and
        // rowHeight_ 22, a text wider than 58 hides it.
        const bool hidesNumber = // a part of it would be another one
            column.data.isNumber() && fontMetrics().horizontalAdvance(text) > room.width() - rowHeight_;
        // A read-only grid still shows buttons in the columns that stillOpen_ names.
        const bool open = !readOnly_ || stillOpen_.contains(column.is.field);
        if (open && !hidesNumber &&
            (column.is.button == CellButton::Always ||
             (current && (column.is.button == CellButton::WhenCurrent || isPick || counts)))) {
            const QRect button(cell.right() - rowHeight_ + 2, cell.top() + 1, rowHeight_ - 3, rowHeight_ - 3);
            painter.fillRect(button, palette().button());
            painter.setPen(palette().color(QPalette::Mid));
            painter.drawRect(button);
            painter.setPen(palette().color(QPalette::ButtonText));
            if (counts) {
                const int half = button.height() / 2;
                painter.drawText(button.adjusted(0, 0, 0, -half), Qt::AlignCenter, "▴");
                painter.drawText(button.adjusted(0, half, 0, 0), Qt::AlignCenter, "▾");
            } else {
                painter.drawText(button, Qt::AlignCenter, isPick ? "▾" : "…");
            }
            room.setRight(button.left() - 2);
        }
        if (!text.isEmpty()) {
            const QColor own = textColour ? textColour(row, column.is.field) : QColor();
            painter.setPen(own.isValid() ? own : palette().color(QPalette::Text));
            const bool right = alignsRight(column.is, column.data);
            // A cell from 90 to 189 beside a frozen width of 120 gets room from 120 on, and a
            // number that no longer fits there is elided. Frozen cells end before that edge and
            // stay as they are.
            if (right && cell.right() >= frozenWidth()) // half of a number would be another one
                room.setLeft(std::max(room.left(), frozenWidth()));
            painter.drawText(room,
                             (right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter | Qt::TextSingleLine,
                             fontMetrics().elidedText(text, Qt::ElideRight, room.width()));
        }
    }
    // Drawn last, over text and button. The pen is 2 wide, so the frame is set in by 1 to stay
    // within the cell.
    if (current && hasFocus()) {
        painter.setPen(QPen(palette().color(QPalette::Highlight), 2));
        painter.setBrush(Qt::NoBrush);
        painter.drawRect(cell.adjusted(1, 1, -1, -1));
    }
}

void DataGrid::paintFooter(QPainter& painter, bool frozen) {
    const QRect line(0, bodyBottom(), viewport()->width(), viewport()->height() - bodyBottom());
    painter.fillRect(line, palette().button());
    painter.setPen(palette().color(QPalette::Mid));
    painter.drawLine(line.topLeft(), line.topRight());
    painter.setPen(palette().color(QPalette::ButtonText));
    for (int i = frozen ? 0 : frozen_; i < (frozen ? frozen_ : columns_.size()); ++i) {
        const Shown& column = columns_[i];
        if (column.hidden || column.total.isEmpty())
            continue;
        const bool right = column.is.alignedAsNumber || column.data.isNumber();
        // The count may be wider than its column; the neighbours' place is mostly empty.
        QRect room(xOf(i), line.top() + 1, column.width, line.height() - 1);
        room.adjust(margin, 0, -margin, 0);
        // A right-aligned total whose room begins under the frozen columns is left out whole,
        // since the clip could cut off its front. A left-aligned one is drawn and cut.
        if (right && i >= frozen_ && room.left() < frozenWidth())
            continue;
        painter.drawText(room,
                         (right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter | Qt::TextDontClip |
                             Qt::TextSingleLine,
                         column.total);
    }
}
