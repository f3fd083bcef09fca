/*
 * Turns the text of a refused command into a move of the focus to the one box or grid cell that it
 * names. noteRefusal keeps the text in a variable shared by the whole program, and leadToRefused
 * takes it out again when the command has ended, so that one refusal leads once at most. The text
 * is read in stages, as missing lines, then as a line of a grid, then as a bracketed caption, and
 * a later stage counts only when the earlier ones found no place. Several places for one name
 * leave the focus where it is.
 */
#include "core/ui/correction.h"

#include "core/ui/amountbox.h"
#include "core/ui/datagrid.h"

#include <QAbstractButton>
#include <QLabel>
#include <QLayout>
#include <QMdiSubWindow>
#include <QTabWidget>

namespace {

QString refusal; // that nobody has led the user to
bool wasAsked = false;

// Brings captions into the form in which they are compared with a refusal. "零售|单价(&P)：" first
// loses its upper title, then the Alt key and the colon, and is "单价".
QString plain(QString caption) {
    static const QRegularExpression extra(R"(\(&.\)|[&：:\s])");
    return caption.section('|', -1).remove(extra);
}

// "请先填写[附加条码]的[条码]！" means the latter.
QStringList namesIn(const QString& text) {
    static const QRegularExpression named(R"(([^\[\]，。！：\s]*)\[([^\[\]]+)\](?!的\[))");
    QStringList names;
    for (auto found = named.globalMatch(text); found.hasNext();) {
        const auto match = found.next();
        // The text inside the brackets is tried before the words in front of them: "登录名称[li]"
        // gives "li", then "登录名称". "该批号[A1]" gives "A1" and "批号".
        names << plain(match.captured(2)) << match.captured(1).remove(QRegularExpression("^(当前行的?|该)"));
    }
    // An empty name would equal the caption of each label without a text.
    names.removeAll({});
    return names;
}

bool takesEntry(const QWidget& box) {
    const auto* text = qobject_cast<const QLineEdit*>(&box);
    const auto* button = qobject_cast<const QAbstractButton*>(&box);
    // isHidden asks about the box itself, so one on a tab page that isn't in front still counts. A
    // check box takes an entry, a push button doesn't.
    return box.isEnabled() && !box.isHidden() && box.focusPolicy() != Qt::NoFocus &&
           !(text && text->isReadOnly()) && !(button && !button->isCheckable());
}

QTabWidget* pagesOf(const QWidget* page) {
    // A tab widget keeps its pages in a stack of its own, so it is the grandparent of a page.
    const QWidget* stack = page->parentWidget();
    return stack ? qobject_cast<QTabWidget*>(stack->parentWidget()) : nullptr;
}

// Also on another page, but in no window on the desk of this one.
bool isReachable(const QWidget* part, const QWidget* window) {
    // A hidden parent ends the climb unless it is a tab page, which goTo can bring to the front.
    while (part && part != window && !qobject_cast<const QMdiSubWindow*>(part) &&
           (!part->isHidden() || pagesOf(part)))
        part = part->parentWidget();
    return part == window;
}

QWidget* boxIn(const QLayoutItem* item) {
    if (!item)
        return nullptr;
    QWidget* widget = item->widget();
    if (widget && takesEntry(*widget))
        return widget;
    // An item without a widget may be a nested layout, and a widget that takes no entry may be a
    // panel around the box. A spacer has neither and gives null.
    const QLayout* inner = widget ? widget->layout() : const_cast<QLayoutItem*>(item)->layout();
    for (int i = 0; inner && i < inner->count(); ++i)
        if (QWidget* box = boxIn(inner->itemAt(i)))
            return box;
    return nullptr;
}

// What follows a caption in its layout.
QWidget* boxBehind(QLabel* caption) {
    // Nested layouts are searched too, as indexOf knows just the direct items of one layout.
    // Behind the last item itemAt gives null, which boxIn accepts.
    for (const QLayout* layout : caption->parentWidget()->findChildren<QLayout*>())
        if (const int place = layout->indexOf(caption); place >= 0)
            return boxIn(layout->itemAt(place + 1));
    return nullptr;
}

struct Place {
    QWidget* box = nullptr;
    QString column; // of a grid
};

QList<Place> placesCalled(const QString& name, const QWidget& window) {
    // The search doesn't stop at the first match, because leadToRefused must see whether the name
    // is unique.
    QList<Place> places;
    for (QLabel* label : window.findChildren<QLabel*>())
        if (plain(label->text()) == name && isReachable(label, &window))
            if (QWidget* box = boxBehind(label))
                places << Place{box, {}};
    for (DataGrid* grid : window.findChildren<DataGrid*>())
        for (const GridColumn& column : grid->columns())
            if (column.editable && plain(grid->caption(column.field)) == name &&
                grid->isShown(column.field) && !grid->isReadOnly() && isReachable(grid, &window))
                places << Place{grid, column.field};
    return places;
}

// "还没有填写药品明细呢！"
QList<Place> linesOf(const QWidget& window) {
    QList<Place> places;
    for (DataGrid* grid : window.findChildren<DataGrid*>())
        if (!grid->beginsRow.isEmpty() && !grid->isReadOnly() && isReachable(grid, &window))
            places << Place{grid, grid->beginsRow};
    return places;
}

// "[板蓝根颗粒]的退货数量(20)大于可退数量(10)！" names a line by what it shows, and its column. Where the
// column or, among two strengths of one name, the line isn't certain, whoever works in the lines goes to the
// first cell, where no number is taken for another.
QList<Place> placeInLine(const QString& text, const QWidget& window) {
    // In the example above the parts are "板蓝根颗粒", "的退货数量" and "20". The second number isn't read.
    static const QRegularExpression named(R"(\[([^\[\]]+)\]([^\[\]()，。！]*)(?:\(([\d.]+)\))?)");
    const auto found = named.match(text);
    static const QRegularExpression others("^等\\d+种药品");
    const QString shown = found.captured(1), said = found.captured(2).remove(others);
    // "的会员价高于零售价" is about the former.
    const auto isMeant = [&](const QString& caption) {
        return !plain(caption).isEmpty() && said.startsWith("的" + plain(caption));
    };
    // Tried when no caption follows "的" directly: "的退货数量" ends with "数量" and so finds a column of
    // that name.
    const auto isPart = [&](const QString& caption) {
        return !plain(caption).isEmpty() && said.startsWith("的") && said.endsWith(plain(caption));
    };
    for (DataGrid* grid : window.findChildren<DataGrid*>()) {
        if (!found.hasMatch() || grid->isReadOnly() || !isReachable(grid, &window))
            continue;
        const QList<GridColumn>& columns = grid->columns();
        const auto columnOf = [&](const auto& fits) {
            return std::ranges::find_if(columns, [&](const GridColumn& is) {
                // Either level of a two-level title may be the one that is named.
                return is.editable && grid->isShown(is.field) &&
                       std::ranges::any_of(grid->caption(is.field).split('|'), fits);
            });
        };
        auto column = columnOf(isMeant);
        if (column == columns.end())
            column = columnOf(isPart);
        const bool isNamed = column != columns.end();
        Dataset& rows = *grid->dataset();
        QList<int> named, refusedThere;
        for (int i = 0; i < rows.count(); ++i) {
            const RowView row = std::as_const(rows).at(i);
            if (std::ranges::none_of(columns, [&](const GridColumn& is) {
                    return rows.has(is.field) && row.text(is.field) == shown;
                }))
                continue;
            named << i;
            // Among several lines of one name, the number in parentheses picks those that hold it
            // in the named column.
            if (isNamed && !found.captured(3).isEmpty() &&
                row.number(column->field) == found.captured(3).toDouble())
                refusedThere << i;
        }
        if (named.isEmpty())
            continue;
        const QList<int>& places = refusedThere.isEmpty() ? named : refusedThere;
        const int current = rows.positionOf(rows.current());
        // After a question that was answered with no, the current line proves nothing, and a
        // single candidate is needed.
        const bool hasLed = !wasAsked && places.contains(current); // a refusal knows its line
        const bool isSure = isNamed && (hasLed || places.size() == 1);
        if (!isSure && (grid->beginsRow.isEmpty() || window.window()->focusWidget() != grid))
            continue;
        // The row is set here because goTo gives the grid just a column.
        rows.setCurrentAt(hasLed ? current : places.first());
        return {Place{grid, isSure ? column->field : grid->beginsRow}};
    }
    return {};
}

void goTo(const Place& place) {
    // Tabs may be nested, so the climb goes on to the window and turns each tab widget on its way.
    for (QWidget* page = place.box; page && !page->isWindow(); page = page->parentWidget())
        if (QTabWidget* pages = pagesOf(page))
            pages->setCurrentWidget(page);
    place.box->window()->setAttribute(
        Qt::WA_KeyboardFocusChange); // or a list wouldn't show that it has the focus
    auto* grid = qobject_cast<DataGrid*>(place.box);
    grid ? grid->focusCell(place.column) : focusWhole(place.box);
}

} // namespace

void noteRefusal(const QString& text, bool asked) {
    refusal = text;
    wasAsked = asked;
}

void forgetRefusal() {
    // wasAsked may stay, for it is read only together with a text, and noteRefusal sets both.
    refusal.clear();
}

void leadToRefused(QWidget* from) {
    // Taken out before the checks below, or a refusal that leads nowhere would lead after some
    // later command.
    const QString text = std::exchange(refusal, {});
    if (text.isEmpty() || text.startsWith("对不起")) // a right is missing
        return;
    // Ends at the window itself or at the content of a frame on the desk, so that the search
    // covers one document.
    while (!from->isWindow() && !qobject_cast<QMdiSubWindow*>(from->parentWidget()))
        from = from->parentWidget();
    const QWidget* focus = from->window()->focusWidget();
    const bool isElsewhere =
        focus && focus != from && !from->isAncestorOf(focus) && !focus->isAncestorOf(from);
    if (!from->isVisible() || isElsewhere) // the command has opened another window
        return;
    QList<Place> places = text.contains("明细呢") ? linesOf(*from) : placeInLine(text, *from);
    for (const QString& name : namesIn(text))
        if (places.isEmpty())
            places = placesCalled(name, *from);
    if (places.size() == 1)
        goTo(places[0]);
}
