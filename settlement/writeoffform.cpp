/*
 * Shows a write-off as two grids over copies of the document's lines, one for each list. What is
 * typed, allocated, reloaded or deleted goes to the document itself, a copied row leading to its
 * line by id, and refresh then copies both lists anew. As the rows are replaced each time, the
 * user's place and the scroll position are carried over by hand.
 */
#include "settlement/writeoffform.h"

#include "core/rules/context.h"
#include "core/ui/forms.h"
#include "settlement/paymentform.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QScrollBar>

namespace {

DocumentLayout describe() {
    QList<Choice> types;
    // The key is the number of choices so far, 0 for the first kind, and so the index that
    // WriteOff::type() looks up.
    for (const WriteOffKind& kind : writeOffKinds())
        types << Choice{QString::number(types.size()), kind.name};
    const FieldBox type{.field = "LX",
                        .caption = "核销类型：",
                        .kind = FieldKind::Combo,
                        .name = "ComboBox1",
                        .choices = types};
    return {.name = "TFormJS_HXD",
            .caption = "核销单",
            .header = {{partnerBox("往来单位："), type, remarkBox()},
                       {{.field = "RQ", .caption = "日期："}, departmentBox(), handlerBox("经办人：")}},
            .columns = settlingColumns(),
            .sums = {"XJS"},
            .footer = {authorBoxes()},
            .amountField = "ZJE",
            .partners = "GHS,KH",
            .balances = {"YUSYE", "YUFYE", "YINSYE", "YINFYE"},
            .posts = "结算岗",
            .firstCell = "XJS",
            .countField = "DJID",
            .exports = false};
}

// What the documents of a list are: "预收".
QString sideOf(const WriteOffKind& type, int which) {
    // The name is cut at its middle character: "预收冲应收" gives "预收" for list 1 and "应收" for list 2.
    // Where both halves are equal, the suffix tells the lists apart.
    return type.name.section("冲", which - 1, which - 1) + (which == 2 && type.isWithinOne() ? "(负数)" : "");
}

// Where the user stands once a list was made anew: at his document, at the one below a deleted one, or at the
// top of another list.
int placeIn(const Dataset& now, const Dataset& before) {
    // Reloading a list removes its lines and inserts new ones, so a document is known again by its
    // type and number, not by its row id.
    const auto placeOf = [&](const RowView& line) {
        return now.positionOf(now.find({{"DJLX", line.value("DJLX")}, {"DJID", line.value("DJID")}}));
    };
    const int place = before.positionOf(before.current());
    // Tried before the search, which would stop at the first row with this type and number.
    if (place >= 0 && place < now.count() && now.at(place).value("DJID") == before.at(place).value("DJID") &&
        now.at(place).value("DJLX") == before.at(place).value("DJLX"))
        return place; // opening items of one document share its number
    // Of A, B, C with B deleted, the search begins at B, finds C and answers 1, its new place.
    for (int i = std::max(0, place); i < before.count(); ++i)
        if (const int found = placeOf(before.at(i)); found >= 0)
            return found;
    // Nothing from the user's row on is left. If the row above it still is, the end of the list
    // was deleted: A, B, C without C gives 1, the place of B. Otherwise it counts as another list
    // and begins at the top.
    return place > 0 && placeOf(before.at(place - 1)) >= 0 ? now.count() - 1 : 0;
}

} // namespace

TFormJS_HXD::TFormJS_HXD(QWidget* parent) : DepartmentForm(std::make_unique<WriteOff>(), describe(), parent) {
    findChild<QPushButton*>("btDeleteLine")->hide(); // each list has its own
    auto* lower = new QWidget(this);
    auto* tools = new QHBoxLayout;
    tools->addStretch();
    auto* second = new DataGrid(lower);
    second->setObjectName("DBGridEh2");
    second->setColumns(grid()->columns());
    second->setFooter("DJID", {"XJS"});
    second->typedInto = "XJS";
    second->pastEnd = [this] { goOn(this); };
    auto* column = new QVBoxLayout(lower);
    column->setContentsMargins(0, 0, 0, 0);
    column->addLayout(tools);
    column->addWidget(second, 1);
    placeBelowLines(lower, 1);
    setTabOrder(grid(), second);

    // Both lists must be arranged before refresh, as showList uses their grids and titles without
    // asking whether they exist.
    arrange(1, grid(), lineTools());
    arrange(2, second, tools);
    addDepartmentChoice();
    refresh();
}

void TFormJS_HXD::arrange(int which, DataGrid* grid, QHBoxLayout* tools) {
    // An element of the array in the form, so its address holds as long as the form does. The grid
    // and the delete button below keep using it.
    List& shown = list(which);
    shown.rows = writeOff().list(which);
    shown.grid = grid;
    shown.title = new QLabel(this);
    tools->insertWidget(0, shown.title);
    grid->setDataset(&shown.rows);
    // The text is entered in the document's line, not in the copy, and the cell gets the value
    // which that line has afterwards.
    grid->entryRule = [this](Row row, const QString& field, const QString& text) {
        const Row line(&document().lines, row.id());
        perform({}, [&] { document().enterRead(line, field, text, asker()); });
        return EntryResult(line.value(field));
    };
    // An amount typed here may also set the single line of the other list, so both are shown anew.
    grid->changed = [this](Row, const QString&) { refresh(); };

    // Place 0 is the title's; the buttons follow in the order in which they are added.
    int place = 1;
    const auto add = [&](const QString& text, const QString& name, const std::function<void()>& run) {
        auto* button = new QPushButton(text, this);
        button->setObjectName(name + QString::number(which));
        button->setFocusPolicy(Qt::TabFocus); // or the next Enter would press it again
        tools->insertWidget(place++, button);
        setTabOrder(grid, button);
        setTabOrder(button, grid);
        tools_ << button;
        // An entry still open in a cell is ended first; if that doesn't succeed, the button does
        // nothing.
        connect(button, &QPushButton::clicked, this, [this, run] {
            if (finishEntry(this))
                edit(run);
        });
    };
    add("自动分配", "tbAuto", [this, which] { writeOff().AutoAllocateWriteOff(which); });
    add("刷新", "tbRefresh", [this, which] { writeOff().LoadWriteOffList(which); });
    add("删除行", "btDeleteLine", [this, &shown] {
        // Without a current row nothing is deleted. The row belongs to the copy, so the document's
        // line with the same id is the one removed.
        if (const RowView row = shown.rows.current())
            document().removeLine(Row(&document().lines, row.id()));
    });
}

void TFormJS_HXD::addDepartmentChoice() {
    auto* box = new QCheckBox("分部门核销", this);
    box->setObjectName("CheckBox1");
    box->setFocusPolicy(Qt::ClickFocus);
    // Set before toggled is connected, so that opening the form neither stores the option again
    // nor reloads the lists. The document therefore gets the value directly in the next line.
    box->setChecked(FormDM->DefaultIni.flag("HXD", "FBM", true));
    writeOff().byDepartment = box->isChecked();
    lineTools()->addWidget(box);
    connect(box, &QCheckBox::toggled, this, [this](bool on) {
        writeOff().byDepartment = on;
        FormDM->DefaultIni.keep("HXD", "FBM", on);
        // byDepartment is only read while a list is fetched, so the new choice shows once both are
        // fetched again.
        edit([this] { writeOff().loadLists(); });
    });
}

void TFormJS_HXD::refresh() {
    DepartmentForm::refresh();
    for (QPushButton* tool : std::as_const(tools_))
        tool->setEnabled(canEdit());
    showList(1);
    showList(2);
}

void TFormJS_HXD::showList(int which) {
    List& shown = list(which);
    shown.title->setText("<b>" + sideOf(writeOff().type(), which) + "：</b>");
    shown.grid->setReadOnly(!canEdit());
    Dataset now = writeOff().list(which);
    // shown.rows still holds the former rows here, and placeIn needs them for its comparison; they
    // are replaced only below.
    now.setCurrentAt(placeIn(now, shown.rows));
    QScrollBar* down =
        shown.grid->verticalScrollBar(); // a click that ends an entry above still means its row
    const int first = down->value();
    // The content is replaced, not the object: the grid keeps the address it was given in arrange.
    shown.rows = now;
    down->setValue(first);
}

void TFormJS_HXD::focusOn(const CheckFailure& failure) {
    if (failure.line < 0)
        return DepartmentForm::focusOn(failure);
    // The copies may be older than the document, so they are renewed before the line is looked up
    // in one by its id.
    refresh();
    const RowView line = document().lines.at(failure.line);
    List& shown = list(line.integer("POS"));
    shown.rows.setCurrent(RowView(&shown.rows, line.id()));
    shown.grid->focusCell(failure.field);
}

void TFormJS_HXD::completeReport(Report& report) {
    // The type is captured as a copy, so the answers don't depend on what the form shows later. A
    // name is taken as POS by its part after the last dot.
    report.value = [type = writeOff().type()](const QString& name,
                                              const RowView& line) -> std::optional<QVariant> {
        if (name == "LX")
            return type.name;
        if (line && name.section('.', -1) == "POS")
            return sideOf(type, line.integer("POS"));
        return {};
    };
}
