// What is typed into a box that a window has made for itself, as the rows of a page, counts before its next
// command: leaving the box afterwards changes nothing any more. In all windows that keep records.
#include "core/ui/datagrid.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/searchrow.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "tests/core/program.h"
#include "tests/support/areas.h"

#include <QAction>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>
#include <QTest>

namespace {

// Forms and grids finish their own; a year is asked for by each command of its window.
bool isPlain(const QWidget& box) {
    if (box.objectName() == "Edit_Year" || box.inherits("DateBox"))
        return false;
    for (const QWidget* above = box.parentWidget(); above; above = above->parentWidget())
        if (qobject_cast<const QComboBox*>(above) || qobject_cast<const QAbstractSpinBox*>(above) ||
            qobject_cast<const DataGrid*>(above) || qobject_cast<const FieldForm*>(above) ||
            dynamic_cast<const SearchRow*>(above))
            return false;
    const auto* text = qobject_cast<const QLineEdit*>(&box);
    return (text && !text->isReadOnly()) || qobject_cast<const QSpinBox*>(&box);
}

QStringList shownIn(const QWidget& window) {
    QStringList rows;
    for (const DataGrid* grid : window.findChildren<DataGrid*>())
        for (int i = 0; grid->isVisible() && grid->dataset() && i < grid->dataset()->count(); ++i)
            for (const GridColumn& column : grid->columns())
                rows << grid->cellText(i, column.field);
    return rows;
}

struct PlainBoxes : UiProgram {};

TEST_F(PlainBoxes, CountBeforeTheNextCommand) {
    registerAreasOnce();
    makeDemonstration();
    int typed = 0;
    for (const WindowEntry& entry : windowEntries()) {
        static const QRegularExpression ofRecords("^(ZL|FZ|GZ|FA)_");
        if (!entry.create || !ofRecords.match(entry.key).hasMatch())
            continue;
        const std::unique_ptr<QWidget> window(entry.create(nullptr));
        window->setAttribute(Qt::WA_DeleteOnClose, false);
        QList<QWidget*> boxes = window->findChildren<QWidget*>();
        boxes.removeIf([](const QWidget* box) { return !isPlain(*box); });
        if (boxes.isEmpty())
            continue;
        show(*window);
        for (QWidget* box : std::as_const(boxes)) {
            if (!box->isVisible() || !box->isEnabled())
                continue;
            ++typed;
            box->setFocus();
            QTest::keyClick(box, Qt::Key_A, Qt::ControlModifier);
            QTest::keyClicks(box, "2");
            finishEntry(window.get());
            const QStringList before = shownIn(*window);
            box->clearFocus();
            EXPECT_EQ(shownIn(*window), before) << qPrintable(entry.key + " " + box->objectName());
        }
    }
    EXPECT_GT(typed, 5);
}

} // namespace
