/*
 * Shows the detail records of one parent on tab pages, one for each kind, and lets the user add,
 * edit and remove them from the menu of the grid. open remembers the parent and loads all pages.
 * Adding and editing run the record dialog and then load the page again, while removing takes the
 * row out of the loaded rows itself.
 */
#include "gsp/frames/qualitydetails.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "gsp/frames/qualityform.h"
#include "masterdata/dialogs.h"

#include <QMenu>

QualityDetails::QualityDetails(const QList<QualityDetail>& details) {
    setObjectName("PageControl1");
    for (const QualityDetail& detail : details)
        pages_.push_back({.is = detail});
    // addPage hands out addresses of the page and its rows, which a growing vector would make
    // invalid. So all pages exist before the first is set up, and none may be added later.
    for (Page& page : pages_)
        addPage(page);
}

void QualityDetails::addPage(Page& page) {
    page.rows = Dataset::ofTable(page.is.record->table);
    page.grid = new DataGrid(&page.rows, {page.is.columns.begin(), page.is.columns.end()});
    // The tab is added last, so count() is still the number of earlier pages: the first grid is
    // DBGridEh2, the second DBGridEh3.
    page.grid->setObjectName("DBGridEh" + QString::number(count() + 2));
    page.grid->activated = [this, &page](const Row&, const QString&) { edit(page); };
    page.grid->setContextMenuPolicy(Qt::ActionsContextMenu);
    const auto command = [&](const char* name, const char* icon, const QString& text, auto run) {
        auto* action = new QAction(QIcon::fromTheme(icon), text, page.grid);
        action->setObjectName(name);
        // The menu commands run inside attempt, as removing or opening a record may throw.
        connect(action, &QAction::triggered, this,
                [this, &page, run] { attempt(this, {}, [&] { (this->*run)(page); }); });
        page.grid->addAction(action);
    };
    command("PopupMenu_ADD", "list-add", "增加(&A)", &QualityDetails::add);
    command("PopupMenu_EDIT", "document-edit", "编辑(&M)", &QualityDetails::edit);
    command("PopupMenu_DELETE", "list-remove", "删除(&D)", &QualityDetails::remove);
    addTab(page.grid, page.is.caption);
}

void QualityDetails::open(const QVariant& parent) {
    parent_ = parent;
    for (Page& page : pages_)
        load(page);
}

void QualityDetails::load(Page& page) {
    const QualityRecordKind& kind = *page.is.record;
    // The grid points to page.rows, so these are exchanged only inside renew.
    page.grid->renew([&] {
        // Without a parent this stays an empty set that still has the columns of the table.
        Dataset rows = Dataset::ofTable(kind.table);
        if (parent_.isValid())
            rows.open(*FormDM->MainConnection, kind.table, kind.parent.link + " = ?", {parent_}, "ID");
        // In the order of ID the last row has the highest one, which is made current.
        if (!rows.isEmpty())
            rows.setCurrent(rows.at(rows.count() - 1));
        page.rows = rows;
    });
}

void QualityDetails::add(Page& page) {
    // A new record needs the parent it belongs to.
    if (!parent_.isValid())
        return;
    QualityForm form(this, *page.is.record, nullptr, parent_);
    runDialog(form);
    load(page);
}

void QualityDetails::edit(Page& page) {
    if (!page.rows.current())
        return;
    // Taken before the dialog runs, as browsing there moves the current row and load replaces all
    // rows. The row that was opened first becomes current again if it still exists.
    const QVariant id = page.rows.current().value("ID");
    QualityForm form(this, *page.is.record, &page.rows);
    runDialog(form);
    load(page);
    if (const Row same = page.rows.find({{"ID", id}}))
        page.rows.setCurrent(same);
}

void QualityDetails::remove(Page& page) {
    if (!page.rows.current() || !Confirm(this, "您确信要删除当前行吗?"))
        return;
    const Row row = page.rows.current();
    // The stored record goes first: if that throws, the row stays on the page. acceptChanges then
    // keeps the removal from counting as an unsaved change.
    QualityRecord::remove(*page.is.record, row);
    page.rows.remove(row);
    page.rows.acceptChanges();
}
