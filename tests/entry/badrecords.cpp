// The same for records: master data, members, quality records and options, in every window that has boxes for
// them.
#include "core/data/catalogue.h"
#include "core/ui/datagrid.h"
#include "core/ui/fieldform.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "tests/support/areas.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QDialog>
#include <QLineEdit>

namespace {

// The sign of the value picks the list: "-7" is looked up in belowZero, and anything else, here
// the date "2099-12-31", in farAhead. So Temperature may hold -7, while a date column outside
// farAhead is reported when the late date gets stored.
bool mayHold(const QString& field, const QString& value) {
    // Degrees and markups; what lasts longer than anybody plans.
    static const QStringList belowZero = {"Temperature", "FD1",    "FD2",    "FD3",   "FD4",
                                          "FD5",         "FD_LSJ", "FD_HYJ", "FD_PFJ"},
                             farAhead = {"YXQZ", "YXQ", "ZQ", "JZSJ"};
    return (value.startsWith('-') ? belowZero : farAhead).contains(field);
}

// Judges by the database and not by what a window says: rows holding the bad value are counted
// before and after an attempt to save it, and one more is a fault. Modal dialogs are handled from
// a timer, as they keep visit() waiting until they close.
class RecordTrial {
public:
    // A box tells the name of its field but not its table, so columns are gathered by name over
    // the tables that are left. One name can have several holders, and timesHeld() adds them up.
    RecordTrial() {
        for (const TableInfo& table : Catalogue::instance().tables())
            if (!QStringList{"document", "lines", "settlement", "log", "exchange"}.contains(table.kind) &&
                table.name != "GG_ZT" && table.name != "GG_DL")
                for (const Column& column : table.columns)
                    holders_[column.name] << std::pair(table.name, column);
        // A modal dialog runs an event loop of its own, in which this timer still fires. Without
        // it the first such dialog would hold up the test for good.
        whileItBlocks_.callOnTimeout([this] { lookAtDialog(); });
        whileItBlocks_.start(1);
    }

    // An entry with run opens its window itself, so only lookAtDialog() gets to type into it. The
    // others are created here, typed into without being shown, and destroyed on return.
    void visit(const WindowEntry& entry) {
        if (entry.run)
            return entry.run(nullptr);
        const std::unique_ptr<QWidget> window(entry.create(nullptr));
        // The period must be set before the button below is pressed, since the rows to type into
        // depend on it. The cast to a reference throws if the parent is no PeriodBar.
        if (const auto* from = window->findChild<QWidget*>("PeriodFrom"))
            dynamic_cast<PeriodBar&>(*from->parentWidget())
                .setPeriod({FormDM->BusinessDate.addYears(-1), FormDM->BusinessDate});
        press(*window, "汇总");
        typeInto(*window);
        auto* grid = window->findChild<DataGrid*>();
        if (!grid || !grid->dataset() || grid->dataset()->isEmpty())
            return;
        // Editing works on the current row, so one is chosen first. If the action opens a modal
        // dialog, trigger() returns only after lookAtDialog() has typed into it and closed it.
        grid->dataset()->setCurrent(grid->dataset()->at(0));
        if (auto* edit = window->findChild<QAction*>("tbEdit"); edit && edit->isEnabled())
            edit->trigger();
    }

    int typed = 0;
    QStringList faults;

private:
    // Of what opens while a value is typed, nothing is wanted.
    void lookAtDialog() {
        QWidget* dialog = QApplication::activeModalWidget();
        if (!dialog)
            return;
        // Saving inside a dialog can open another, whose event loop fires the timer again. The
        // flag is then already set, so the inner one is closed without typing and the outer call
        // goes on.
        if (!std::exchange(isLooking_, true)) {
            typeInto(*dialog);
            isLooking_ = false;
        }
        if (auto* closing = qobject_cast<QDialog*>(dialog))
            closing->done(QDialog::Rejected);
        else
            dialog->close();
    }

    // Only the beginning of the text has to match, as more can follow the label. Actions come
    // before buttons, the first match alone is used, and without a match nothing happens.
    static void press(QWidget& window, const QString& text) {
        for (QAction* action : window.findChildren<QAction*>())
            if (action->text().startsWith(text))
                return action->trigger();
        for (QAbstractButton* button : window.findChildren<QAbstractButton*>())
            if (button->text().startsWith(text))
                return button->click();
    }

    // Looks in three places: boxes of forms, cells of grids, and boxes of options. A form is asked
    // for each known column name; a missing box or one that is no QLineEdit becomes null in the
    // cast and is passed over.
    void typeInto(QWidget& window) {
        for (FieldForm* form : window.findChildren<FieldForm*>())
            for (const QString& field : holders_.keys())
                if (auto* box = qobject_cast<QLineEdit*>(form->box(field));
                    box && box->isEnabled() && !box->isReadOnly())
                    type(window, field, box->text(), [&](const QString& text) {
                        box->setText(text);
                        return form->finishEntry();
                    });
        for (DataGrid* grid : window.findChildren<DataGrid*>())
            if (grid->dataset() && !grid->dataset()->isEmpty() && !grid->isReadOnly())
                typeInto(window, *grid);
        // An object name such as "GG_XTBL JF" yields the field JF. An empty name splits into one
        // empty string, so first() has something to return.
        for (QLineEdit* box :
             window.findChildren<QLineEdit*>()) // those of the options are named by table and field
            if (const QStringList names = box->objectName().split(' '); names.first() == "GG_XTBL")
                type(window, names.last(), box->text(), [&](const QString& text) {
                    box->setText(text);
                    return true;
                });
    }

    void typeInto(QWidget& window, DataGrid& grid) {
        for (const GridColumn& column : grid.columns()) {
            // Asked again for each column, because saving the one before may have left the grid
            // without rows. The current row is set anew for the same reason.
            if (!column.editable || grid.dataset()->isEmpty())
                continue;
            grid.dataset()->setCurrent(grid.dataset()->at(0));
            type(window, column.field, grid.cellText(0, column.field), [&](const QString& text) {
                grid.focusCell(column.field);
                grid.edit();
                auto* editor = grid.findChild<QLineEdit*>();
                if (editor)
                    editor->setText(text);
                // The entry is finished even when no line editor was found, so that no other kind
                // of editor stays open. The result is then false, and type() does not press save.
                return grid.finishEntry() && editor;
            });
        }
    }

    // Enters the bad value, saves, counts, and enters the old text again. If two rows held -7
    // before and three do afterwards, the field is a fault unless mayHold() lists it. Comparing
    // counts keeps rows that held the value from the start out of the verdict.
    void type(QWidget& window, const QString& field, const QString& before,
              const std::function<bool(const QString& text)>& enter) {
        if (!holders_.contains(field))
            return;
        // The first holder decides which bad value is typed. Columns that are neither number nor
        // date are left before typed is raised, so they do not help to reach the minimum in the
        // test.
        const Column& column = holders_[field].first().second;
        if (!column.isNumber() && !column.isDate())
            return;
        const QString value = column.isDate() ? "2099-12-31" : "-7";
        const int held = timesHeld(field, value);
        const auto save = [&](const QString& text) {
            if (enter(text))
                press(window, window.findChild<QLineEdit*>("GG_XTBL JF") ? "确定" : "保存");
        };
        ++typed;
        save(value);
        if (timesHeld(field, value) > held && !mayHold(field, value))
            faults << window.objectName() + " " + field + " " + value;
        save(before);
    }

    // Only the first ten characters of a date are compared, so "2099-12-31 00:00:00" counts as
    // "2099-12-31". Holders of any other type add nothing.
    int timesHeld(const QString& field, const QString& value) {
        int times = 0;
        for (const auto& [table, column] : holders_[field])
            if (column.isDate())
                times += count(table + " where substr(cast(" + field + " as text), 1, 10) = ?", {value});
            else if (column.isNumber())
                times += count(table + " where " + field + " = ?", {value.toDouble()});
        return times;
    }

    QMap<QString, QList<std::pair<QString, Column>>> holders_; // tables by the names of their columns
    QTimer whileItBlocks_;
    bool isLooking_ = false;
};

struct BadRecords : RunOnBothDatabases {
    BadRecords() {
        registerAreasOnce();
        // The hook is global and outlives the fixture, so the destructor has to clear it.
        messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::No; };
    }
    ~BadRecords() override { messageBoxHook = nullptr; }
};
INSTANTIATE_ON_BOTH(BadRecords);

TEST_P(BadRecords, AreNotStored) {
    makeDemonstration();
    RecordTrial trial;
    for (const WindowEntry& entry : windowEntries())
        if (entry.documents.isEmpty() && !entry.till && (entry.create || entry.run))
            trial.visit(entry);
    EXPECT_EQ(trial.faults.join('\n').toStdString(), "")
        << "Such columns need limits in columns.tsv, as 0.. or soon, or a place in mayHold().";
    // An empty list of faults would also come from windows in which nothing could be typed; this
    // minimum rules that out.
    EXPECT_GT(trial.typed, 90);
}

} // namespace
