// Every report of a month in which everything happened.
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "ledger/windows.h"
#include "reportframe/reportform.h"
#include "reports/windows.h"
#include "tests/support/pharmacy/month.h"
#include "tests/support/run.h"

#include <QAction>
#include <QCheckBox>
#include <QDialog>
#include <QPushButton>

namespace {

// A row counts as a total as soon as one of its text columns begins with 合计. Blanks are removed
// first, so a spaced "合 计" is recognised as well.
bool isTotal(const RowView& row, const Dataset& table) {
    for (const Column& column : table.columns())
        if (column.isText() && row.text(column.name).remove(' ').startsWith("合计"))
            return true;
    return false;
}

// Rates and prices are worked out from the total's own sums.
const QRegularExpression noSum("率|价|占比|^名次");

// Gives one figure for each number column, keyed by caption, so that results of two forms can be
// matched. Columns whose caption matches noSum are left out, since a rate or price of the whole is
// not the sum of its parts. The form must have been run before.
QMap<QString, double> totalsOf(const ReportForm& form) {
    const Dataset table = tableWithFooter(*form.grid());
    QMap<QString, double> totals;
    for (const Column& column : table.columns())
        if (column.isNumber() && !column.caption.contains(noSum)) {
            // The reference writes straight into the map. If the table has a total row, its number
            // replaces the plain sum, which would count everything twice: rows of 30 and 70 with a
            // total of 100 sum to 200, but 100 is kept.
            double& sum = totals[column.caption] = table.sum(column.name);
            for (int i = 0; i < table.count(); ++i)
                if (isTotal(table.at(i), table))
                    sum = table.at(i).number(column.name);
        }
    return totals;
}

// Works a simulated month on each database before a test begins, so that the tests only open,
// filter and run reports. Names of master records change in mid-month, which puts reports that
// group by name instead of code to the test.
struct ReportedMonth : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        if (IsSkipped())
            return;
        SimulatedMonth::prepare();
        // Setting the variable tries another month; unset, zero or not a number gives seed 5.
        const int seed = qEnvironmentVariableIntValue("LEDGERWELL_SEED");
        SimulatedMonth month(seed ? seed : 5);
        // The loop works day by day until workDay() returns a date on or after the 15th. Only then
        // are the names changed, so that documents exist from before and after the change.
        while (month.workDay().day() < 15) {
        }
        renameAll();
        month.workAllDays();
        // The list of windows outlives a single test. KC_TZ serves as the probe that keeps the
        // windows from being registered again for the next one.
        if (!windowEntry("KC_TZ")) {
            registerReportWindows();
            registerLedgerWindows();
        }
        // Message boxes are answered with Yes, as nobody is there to click. The hook holds this
        // fixture's pointer, so TearDown() has to remove it before the fixture goes away.
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Yes;
        };
    }
    void TearDown() override { messageBoxHook = nullptr; }

    // Appends "2" to the MC of every record in the four tables, with one transaction for each
    // table. The codes stay as they are, and expectOneRowForEach() relies on that.
    static void renameAll() {
        for (const char* table : {"BM_BM", "BM_CK", "BM_YG", "BM_WLDW"}) {
            Dataset records;
            records.open(*FormDM->MainConnection, table);
            for (int i = 0; i < records.count(); ++i)
                records.at(i).set("MC", records.at(i).text("MC") + "2");
            FormDM->MainConnection->write([&](Transaction& transaction) { records.apply(transaction); });
        }
    }

    // Finds reports by creating each window of the wanted menus and looking at its type. The menu
    // is compared by its first four characters, so entries of submenus count too. The temporary
    // window is destroyed within the condition, and windows of other menus are never created.
    static QStringList reportsIn(const QStringList& menus) {
        QStringList keys;
        for (const WindowEntry& entry : windowEntries())
            if (entry.create && menus.contains(entry.menu.left(4)) &&
                qobject_cast<ReportForm*>(std::unique_ptr<QWidget>(entry.create(nullptr)).get()))
                keys << entry.key;
        return keys;
    }
    // Creates the form without running it, so that callers can still set filters. The cast is
    // unchecked: the key must belong to a registered ReportForm.
    static std::unique_ptr<ReportForm> open(const QString& key) {
        std::unique_ptr<ReportForm> form(static_cast<ReportForm*>(windowEntry(key)->create(nullptr)));
        // A report over a period gets the whole month; one for a single day gets the last day, so
        // that both take in all that happened.
        if (form->period())
            form->period()->setPeriod({SimulatedMonth::first(), SimulatedMonth::last()});
        else if (auto* day = form->findChild<DateBox*>("DateTimePicker1"))
            day->setDate(SimulatedMonth::last());
        return form;
    }
    // What the first page says about its content: the title, followed by the value of 查询条件, or by
    // nothing if the page has none.
    static QString subjectOf(const ReportForm& form) {
        const Report report = form.report();
        return report.title + PageValues(report, 0).text("查询条件").value_or(QString());
    }

    // A shop may have sold out what another one has.
    static std::unique_ptr<ReportForm> withSoldOut(const QString& key) {
        // The whole and its parts both come through here, so they list by the same rule. Other
        // reports keep their defaults.
        auto form = open(key);
        if (key == "KC_KCMX" || key == "Kc001")
            form->ask("Kind", "0");
        else if (key == "Kc005")
            form->ask("Shown", "全部显示");
        return form;
    }

    // Shops and categories, each with all below it. Limits hold for each of them alone.
    static void expectPartsAddUp(const QString& key) {
        // Runs the report once without a filter, then once for each top code of a filter field,
        // and compares the added totals caption by caption. Each part needs a form of its own,
        // because a filter set on one would stay for the next.
        const auto form = withSoldOut(key);
        form->run();
        const ReportForm& whole = *form;
        for (const char* field : {"BMBM", "DCBMBM", "DRBMBM", "LB"}) {
            const auto* filters = whole.findChild<FieldForm*>();
            const auto* box = filters ? qobject_cast<ChoiceBox*>(filters->box(field)) : nullptr;
            if (!box || QStringList{"XS_ZX", "Kc003", "CX_FindDJ"}.contains(key))
                continue;
            QMap<QString, double> sums;
            // Only codes of two characters are asked for. Longer ones lie below them and would be
            // counted a second time.
            for (int i = 0; i < box->count(); ++i)
                if (const QString code = box->itemData(i).toString(); code.size() == 2) {
                    const auto part = withSoldOut(key);
                    part->ask(field, code);
                    part->run();
                    for (const auto& [caption, total] : totalsOf(*part).asKeyValueRange())
                        sums[caption] += total;
                }
            for (const auto& [caption, total] : totalsOf(whole).asKeyValueRange())
                if (key != "XS_GHSXSFX" || caption != "库存|金额") // without what is left of sold out drugs
                    EXPECT_NEAR(sums[caption], total, 0.005)
                        << qPrintable(whole.windowTitle() + " " + caption + " by ") << field;
        }
    }

    QStringList said;
};
INSTANTIATE_ON_BOTH(ReportedMonth);

// Compares paper and screen cell by cell, for up to 20 rows and only for columns that the grid
// shows. Row i of the grid must be line i of the report, so the form has to be run first.
void expectPrintedAsShown(const ReportForm& form) {
    const Report report = form.report();
    const PageValues page(report, 0);
    for (int i = 0; i < std::min(20, form.rows().count()); ++i)
        for (const GridColumn& column : form.grid()->columns())
            if (form.grid()->isShown(column.field)) {
                EXPECT_EQ(page.text(column.field, report.lines.at(i)), form.grid()->cellText(i, column.field))
                    << qPrintable(form.windowTitle() + " " + column.field);
            }
}

TEST_P(ReportedMonth, ATotalIsTheSumOfTheRowsOnPaper) {
    // Counts the comparisons, so that the test can't pass merely because reports came out empty or
    // without totals.
    int compared = 0;
    for (const QString& key : reportsIn({"业务报表"})) {
        const auto form = open(key);
        form->run();
        expectPrintedAsShown(*form);
        expectPartsAddUp(key);
        const Dataset table = tableWithFooter(*form->grid());
        for (int last = 0; last < table.count(); ++last) {
            const RowView total = table.at(last);
            if (!isTotal(total, table))
                continue;
            for (const Column& column : table.columns()) {
                const bool isLeft = key == "KC_TZ" && column.name.startsWith("JC"); // no sum
                // An empty cell in the total row means that the report gives no sum for this
                // column, so there is nothing to compare.
                if (!column.isNumber() || total.isEmpty(column.name) || column.caption.contains(noSum) ||
                    isLeft)
                    continue;
                ++compared;
                // The column's sum includes the total row itself. Taking the total away once must
                // leave the total again: 30 + 70 + 100 is 200, and 200 - 100 is 100.
                EXPECT_NEAR(table.sum(column.name) - total.number(column.name), total.number(column.name),
                            0.005)
                    << qPrintable(form->windowTitle() + " " + column.caption);
            }
        }
    }
    EXPECT_GT(compared, 150);
}

// Sets every filter that a report offers, then looks for each of them in the printed heading. A
// reader of the paper must be able to tell that rows are missing and why.
TEST_P(ReportedMonth, PaperNamesWhatItLeavesOut) {
    int named = 0;
    for (const QString& key : reportsIn({"业务报表", "帐务管理"})) {
        const auto form = open(key);
        SCOPED_TRACE(qPrintable(form->windowTitle()));
        const auto* filters = form->findChild<FieldForm*>();
        const auto choices = filters ? filters->findChildren<ChoiceBox*>() : QList<ChoiceBox*>();
        for (ChoiceBox* box : choices)
            if (box->objectName() != "PeriodName" && box->count() > 1) {
                // The last entry is taken because the first may stand for no limit at all.
                box->setCurrentIndex(box->count() - 1);
                box->finishEntry();
            }
        const auto ticks = filters ? filters->findChildren<QCheckBox*>() : QList<QCheckBox*>();
        // A click turns the box over, so one that was ticked at first is now off. That is why
        // isChecked() is asked again below before its text is expected.
        for (QCheckBox* tick : ticks)
            tick->click();
        QString condition;
        if (auto* ask = form->findChild<QAction*>("tbTJ")) {
            // The hook must be in place before trigger() opens the dialog. It refers to local
            // variables, so it is removed right afterwards.
            dialogHook = [&](QDialog& dialog) {
                const Row row = dialog.findChild<DataGrid*>()->dataset()->at(0);
                row.set("Z1", "7");
                condition = row.text("MC") + row.text("YSF") + "7";
                dialog.findChild<QPushButton*>("btOK")->click();
            };
            ask->trigger();
            dialogHook = nullptr;
            EXPECT_TRUE(ask->text().contains("已设"));
        }
        try {
            form->run();
        } catch (const Failure&) {
            continue; // an account must be chosen first
        }
        const QString subject = subjectOf(*form) + form->grid()->caption("BM"); // which names the grouping
        const auto expectNamed = [&](const QString& limit) {
            ++named;
            EXPECT_TRUE(subject.contains(limit)) << qPrintable(limit + " in " + subject);
        };
        expectNamed(condition);
        // The form is never shown, so isVisible() would be false throughout; isVisibleTo() tells
        // whether a box would appear with it. Of an entry such as "01 name" only the part after
        // the last blank must be on paper.
        for (const ChoiceBox* box : choices)
            if (box->objectName() != "PeriodName" && box->isVisibleTo(form.get()) && box->count() > 1)
                expectNamed(box->currentText().section(' ', -1));
        for (const QCheckBox* tick : ticks)
            if (tick->isChecked() && tick->isVisibleTo(form.get()))
                expectNamed(tick->text());
    }
    EXPECT_GT(named, 100);
}

// Rows with a Sort column carry their own total where Sort is 0, and adding them up would count
// twice. If there is no such row, the field is summed.
double totalOf(const ReportForm& form, const QString& field) {
    const Dataset& rows = form.rows();
    const RowView total = rows.has("Sort") ? rows.find({{"Sort", 0}}) : RowView();
    return total ? total.number(field) : rows.sum(field);
}

// Whatever the documents call them; but passers-by buy under one code.
void expectOneRowForEach(const Dataset& rows) {
    QStringList codes;
    for (int i = 0; i < rows.count(); ++i)
        if (const QString code = rows.at(i).text("BM"); code != "40001")
            codes << code;
    // removeDuplicates() returns how many codes it took out, so anything but 0 means that a code
    // had several rows.
    EXPECT_EQ(codes.removeDuplicates(), 0) << qPrintable(codes.join(' '));
}

// Each list holds one amount as different reports or groupings give it. All of a list must agree
// to the last digit, though the reports arrive at it in different ways.
TEST_P(ReportedMonth, ReportsThatSayTheSameAgree) {
    struct Figure {
        const char *key, *field;
        const char* grouping = "";
    };
    const QList<Figure> sales = {{"XS101", "SXJE", "日期"},   {"XS101", "SXJE", "客户"},
                                 {"XS101", "SXJE", "经办人"}, {"XS101", "SXJE", "部门"},
                                 {"XS102", "SXJE"},           {"XS_KLFXB", "ZJE"},
                                 {"CX_LSZ_XS", "JE"}};
    const QList<Figure> purchases = {
        {"CG101", "SRJE", "日期"}, {"CG101", "SRJE", "供货商"}, {"CG102", "SRJE"}, {"CX_LSZ_CG", "JE"}};
    const QList<Figure> stock = {
        {"KC_KCMX", "KCSL"}, {"Kc001", "KCSL"}, {"Kc005", "JCSL"}, {"KC_ZJBDB", "QM"}};
    const QList<Figure> cash = {{"JS_SFKHZB", "SFKJE", "日期"},
                                {"JS_SFKHZB", "SFKJE", "部门"},
                                {"JS_SFKHZB", "SFKJE", "经办人"},
                                {"JS_SFKHZB", "SFKJE", "制单人"},
                                {"JS_SFKMXB", "SFKJE"}};
    const QList<Figure> takings = {{"XS_SK_MXB", "HJ", "部门"}, {"XS_SK_MXB", "HJ", "审核人"}};
    for (const QList<Figure>& figures : {sales, purchases, stock, cash, takings}) {
        std::optional<double> expected;
        for (const Figure& figure : figures) {
            const auto form = open(figure.key);
            // An empty grouping means that the report is run as it opens. Filters must be set
            // before run().
            if (*figure.grouping)
                form->ask("Grouping", figure.grouping);
            if (QString(figure.key) == "KC_KCMX" || QString(figure.key) == "Kc001")
                form->ask("Kind", "0");
            form->run();
            if (*figure.grouping)
                expectOneRowForEach(form->rows());
            const double found = snapped(totalOf(*form, figure.field));
            // Zero would agree with zero, so reports that found nothing must not pass as equal.
            EXPECT_NE(found, 0) << figure.key;
            // The first figure has nothing to be compared with and is measured against itself;
            // each later one is compared with the one before it.
            EXPECT_EQ(found, expected.value_or(found)) << figure.key << figure.grouping;
            expected = found;
        }
    }
}

} // namespace
