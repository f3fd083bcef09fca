/*
 * Shows a searchable list beside a report and keeps one of its rows current, whose key and name
 * the report can ask for. The functions of a ReportList fetch the rows, and show() puts them into
 * the one Dataset that the grid, the boxes and key() share. Typing in the search row reads again
 * and fires moved when another row has become current, whereas read() and choose() called from
 * outside stay silent.
 */
#include "reportframe/sidelist.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/searchrow.h"
#include "masterdata/lookup/search.h"
#include "reportframe/request.h"

#include <QBoxLayout>

ReportList drugList() {
    return {.field = "YPBM",
            .name = "DBGridEh_YP",
            .columns = {{.field = "BM", .caption = "药品编码", .width = 82},
                        {.field = "MC", .caption = "药品名称", .width = 150},
                        {.field = "GG", .caption = "规格"},
                        {.field = "JXMC", .caption = "剂型"},
                        {.field = "SCCJ", .caption = "生产厂家"},
                        {.field = "JLDW", .caption = "单位"}},
            .rows = [](const ListSearch& search) { return OpenDrugSearch(search.field, search.text); },
            .caption = "药品：",
            .searchFields = DrugSearchFields(),
            .only =
                [](const QString& drug) {
                    Condition where{"BM = ?", {drug}};
                    where += visibleDrugs("BJ");
                    const Dataset found = FormDM->MainConnection->select(
                        "select * from BM_YP where " + where.sql, where.values, "BM_YP");
                    // Throws before SideList::show() runs, so a code that is unknown or hidden
                    // from this user leaves the list as it was.
                    if (found.isEmpty())
                        throw Failure("无符合条件的药品！");
                    return found;
                }};
}

ReportList supplierList() {
    return {.field = "GHSBM",
            .name = "DBGridEh_Left",
            .columns = {{.field = "BM", .caption = "编码", .width = 70},
                        {.field = "MC", .caption = "名称", .width = 190}},
            .rows =
                [](const ListSearch& search) {
                    Dataset found = OpenPartnerSearch(search.field, search.text, 1);
                    if (!hasOtherRight("SEE_GHS"))
                        found.close();
                    return found;
                },
            .caption = "供货商：",
            .searchFields = PartnerSearchFields(),
            .searchesAtOnce = true,
            .hint = "双击汇总"};
}

SideList::SideList(ReportList is) : is_(std::move(is)) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    auto* grid = new DataGrid(&rows_, is_.columns);
    grid->setObjectName(is_.name);
    grid->setToolTip(is_.hint);
    grid->setReadOnly(true);
    grid->moved = [this] { moved(); };
    grid->activated = [this](const Row&, const QString&) { activated(); };
    if (!is_.searchFields.isEmpty()) {
        search_ = new SearchRow(is_.searchFields, is_.searchCaption);
        search_->newFieldEmptiesText = true;
        search_->list = grid;
        if (is_.searchesAtOnce)
            search_->waitsForEnter = [] { return false; };
        search_->changed = [this] {
            // After choose() the search stands on the code field. The user's first change moves it
            // to "全部" with the text typed so far. exchange() clears the flag in any case, so a
            // field picked later stays as it is.
            if (std::exchange(wasChosen_, false) && search_->field() == "编码")
                search_->setSearch("全部", search_->text()); // the next one may be sought by anything
            // read() makes the first row current, so the old key is kept to go back to it once the
            // search text is empty. With a text the first hit stays current. moved fires only if
            // the key has really changed.
            const QString before = key();
            read(above_);
            if (const RowView same = rows_.find({{is_.key, before}}); same && search_->text().isEmpty())
                rows_.setCurrent(same);
            if (key() != before)
                moved();
        };
        column->addWidget(search_);
    }
    column->addWidget(grid, 1);
    setFocusProxy(search_ ? static_cast<QWidget*>(search_) : grid);
    if (!is_.boxes.isEmpty()) {
        read({}); // the boxes take their types from the rows
        auto* boxes = new FieldForm(&rows_, {is_.boxes});
        boxes->setEditable(false);
        column->addWidget(boxes);
    }
}

void SideList::read(const RowView& above) {
    above_ = above;
    show(is_.rows(search_ ? ListSearch{search_->field(), search_->text(), above}
                          : ListSearch{.above = above}));
}

void SideList::choose(const QString& key) {
    // With only, the whole list is replaced by the one row. Otherwise the row must be among those
    // read before, or the choice fails.
    if (is_.only) {
        show(is_.only(key));
        if (search_) {
            search_->setSearch("编码", key);
            search_->finishEntry(); // what is typed next is another search
        }
        wasChosen_ = true;
    } else if (const RowView row = rows_.find({{is_.key, key}})) {
        rows_.setCurrent(row);
    } else {
        throw Failure(QString("列表中没有[%1]！").arg(key));
    }
}

void SideList::show(const Dataset& rows) {
    // Assigned into and not replaced, as the grid and the boxes hold its address.
    rows_ = rows;
    if (!rows_.isEmpty())
        rows_.setCurrent(rows_.at(0));
    if (search_)
        search_->searched();
}
