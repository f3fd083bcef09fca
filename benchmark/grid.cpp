// Typing and scrolling in a grid with sums below it.
#include "benchmark/measurement.h"
#include "core/ui/datagrid.h"

#include <QTest>

namespace {

// Builds the rows in memory, numbered from 1 and each with quantity 1. The count must be at least
// 1, because the first row is made the current one.
Dataset manyLines(int count) {
    Dataset lines = Dataset::ofTable("RKD_MX");
    for (int i = 0; i < count; ++i) {
        const Row row = lines.append();
        row.set("XH", i + 1);
        row.set("YPMC", "阿莫西林胶囊");
        row.set("SL", 1);
    }
    lines.setCurrent(lines.at(0));
    return lines;
}

void measure(const AccountSet&) {
    Dataset lines = manyLines(500);
    DataGrid grid(&lines, {{.field = "XH", .width = 40},
                           {.field = "YPBM", .width = 90, .editable = true, .button = CellButton::Always},
                           {.field = "YPMC", .width = 90},
                           {.field = "SL", .width = 60, .editable = true},
                           {.field = "YXQZ", .width = 90, .editable = true},
                           {.field = "JG", .width = 40, .editable = true, .kind = CellKind::Check},
                           {.field = "DJ", .width = 60}});
    grid.setFooter("YPMC", {"SL", "DJ"});
    grid.resize(1366, 768);
    grid.show();

    // Goes back to the quantity cell in each round, types and confirms. The direct repaint makes
    // the drawing part of the measured time.
    const auto typeQuantity = [&] {
        grid.focusCell("SL");
        QTest::keyClicks(&grid, "3");
        QTest::keyClick(&grid, Qt::Key_Return);
        grid.repaint();
    };
    // The quantity is set back to 1 between the rounds, outside the timing, so that typing 3 is a
    // change again.
    print("typed cell in a grid of 500 rows",
          usualWait(9, typeQuantity, [&] { lines.current().set("SL", 1); }), 50, "ms");

    // The grid was given the address of this variable, so the assignment exchanges the rows below
    // the same open grid.
    lines = manyLines(100'000);
    const auto turnPage = [&] {
        QTest::keyClick(&grid, Qt::Key_PageDown);
        grid.repaint();
    };
    // Nothing goes back between the rounds: nine pages in a row are far from the end of 100,000
    // rows.
    print("next page in a grid of 100,000 rows", usualWait(9, turnPage), 30, "ms");
}

const Measurement measurement("grid", measure);

} // namespace
