// Reports as the table of windows offers them, each from its button until its rows are on the screen.
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "reportframe/placetree.h"
#include "reportframe/reportform.h"
#include "reportframe/sidelist.h"

#include <QRadioButton>

namespace {

// Nothing for another kind of window.
std::unique_ptr<ReportForm> shownReport(const WindowEntry& entry, int days) {
    // The pointer owns the window until its kind is known, so a window of another kind is deleted
    // on the early return. An entry without a create function ends there too.
    std::unique_ptr<QWidget> window(entry.create ? entry.create(nullptr) : nullptr);
    if (!qobject_cast<ReportForm*>(window.get()))
        return {};
    std::unique_ptr<ReportForm> form(static_cast<ReportForm*>(window.release()));
    form->resize(1366, 768);
    form->show();
    // A short period is moved back as a whole. For 31 days and a business date of 11 January, the
    // last day would be 10 January, the tenth day of the year; going back ten days gives 31
    // December, and the period becomes 1 to 31 December.
    QDate last = FormDM->BusinessDate.addDays(-1);
    if (days <= 31 && last.dayOfYear() < days) // some refuse a period that runs over New Year
        last = last.addDays(-last.dayOfYear());
    // Both ends count, hence 1 - days. A report without a period bar is left as it is.
    if (form->period())
        form->period()->setPeriod({last.addDays(1 - days), last});
    return form;
}

// Walks through the tree, making one item after the other current, until the tree itself reports
// the wanted place. If the walk ends without it, the check below throws.
void choosePlace(ReportForm& form, const QString& key) {
    auto* tree = form.findChild<PlaceTree*>();
    for (int i = 0; i < tree->topLevelItemCount(); ++i)
        tree->topLevelItem(i)->setExpanded(true);
    for (QTreeWidgetItemIterator item(tree); *item && tree->place() != key; ++item)
        tree->setCurrentItem(*item);
    if (tree->place() != key)
        throw Failure(form.windowTitle() + " has no place " + key + ".");
}

// As it opens, and then in each of its groupings and kinds. Lists that offer "all" can only make it less.
void runEveryWay(ReportForm& form, const QString& name, Slowest& slowest) {
    // Kept from the start and set again before each run, so that a choice which alters the period
    // can't change what is compared.
    const Period period = form.request().period;
    std::pair<double, QString> longest;
    const auto run = [&](const QString& way) {
        if (form.period())
            form.period()->setPeriod(period);
        // Pairs compare by their first member, so the longest time wins and brings the name of its
        // way along.
        longest = std::max(longest, {usualWait(1, [&] { form.run(); }), name + way});
    };
    run({});
    const auto runIfPossible = [&](const QString& way) {
        // Only the ways tried here may fail quietly; the run as the form opens lies outside and
        // passes its failure on. A failure of the database is thrown again before the general
        // handler can swallow it.
        try {
            run("/" + way);
        } catch (const DatabaseFailure&) {
            throw;
        } catch (const Failure&) { // it needs a further filter
        }
    };
    // Left out are hidden boxes, those of the period bar, those that offer "全部" and those without
    // a value.
    for (ChoiceBox* box : form.findChildren<ChoiceBox*>()) {
        if (!box->isVisible() || box->parent() == form.period() ||
            box->findText("全部", Qt::MatchContains) >= 0 || box->value().isEmpty())
            continue;
        // Goes once around the list and ends where it began. With three entries and the second
        // chosen, the indexes are 2, 0 and 1; the last only restores the choice and isn't run.
        for (int i = 1, first = box->currentIndex(); i <= box->count(); ++i) {
            box->setCurrentIndex((first + i) % box->count());
            box->finishEntry();
            if (i < box->count())
                runIfPossible(box->currentText());
        }
    }
    for (QRadioButton* button : form.findChildren<QRadioButton*>())
        if (button->isVisible() && !button->isChecked()) {
            button->click();
            runIfPossible(button->text());
        }
    // One entry for each form, that of its slowest way.
    slowest.add(longest.second, longest.first);
}

void measureReports(const AccountSet&) {
    Slowest slowest;
    // A side list whose field has no entry here is asked for an empty value.
    const QHash<QString, QString> biggest{{"YPBM", bestSellingDrugs(1).first()}, {"GHSBM", "1010001"}};
    static const QRegularExpression wanted("(采购|销售|结算)报表");
    for (const WindowEntry& entry : windowEntries())
        if (entry.menu.contains(wanted))
            if (const auto form = shownReport(entry, 31)) {
                for (QWidget* child : form->findChildren<QWidget*>())
                    if (const auto* list = dynamic_cast<SideList*>(child))
                        form->ask(list->is().field, biggest.value(list->is().field));
                runEveryWay(*form, plainCaption(entry.caption), slowest);
            }
    slowest.print("month of sales, purchases or money, slowest", 2);
}

void measureBooks(const AccountSet&) {
    Slowest slowest;
    for (const WindowEntry& entry : windowEntries())
        if (entry.key.startsWith("ZW_"))
            if (const auto form = shownReport(entry, 31)) {
                if (form->request().values.contains("KMQC")) // that of the takings has a line for each sale
                    choosePlace(*form, "5101");
                // The place is chosen before, so that only the run itself is timed.
                slowest.time(plainCaption(entry.caption), [&] { form->run(); });
                if (form->rows().count() < 4)
                    throw Failure(plainCaption(entry.caption) + " finds no vouchers.");
            }
    slowest.print("month of the books, slowest", 2);
}

void measureFinder(const AccountSet&) {
    // A period of 365 days is beyond the limit of 31 and may run over New Year.
    const auto form = shownReport(*windowEntry("CX_FindDJ"), 365);
    choosePlace(*form, "XSD_ZB");
    form->ask("YPBM", bestSellingDrugs(1).first());
    const double wait = usualWait(3, [&] { form->run(); });
    if (form->rows().isEmpty())
        throw Failure("The finder finds no sales.");
    print("finder over a year with one drug", wait / 1000, 1, "s",
          QString("%1 sales").arg(form->rows().count()));
}

const Measurement reports("reports", measureReports), books("books", measureBooks),
    finder("finder", measureFinder);

} // namespace
