/*
 * Puts the master data of drugs on the screen: the list, the form for one drug, a shorter form for
 * its assembly parts, and the entry of a drug that a search didn't find. One description of pages,
 * drugPages(), serves the forms and is also handed to the list's record commands. The forms keep
 * hardly any rules themselves: what is chosen goes into a DrugRecord, whose changed(), enterSide()
 * and sideChanged() work out what follows from it. Two function variables at the top are empty
 * until other code assigns them.
 */
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/pictures.h"
#include "masterdata/lookup/search.h"
#include "masterdata/records/masterrecords.h"
#include "masterdata/records/recordform.h"
#include "masterdata/records/recordwindows.h"

#include <QAction>
#include <QMenu>

// drugList() offers the command for splitting only if this is assigned by then, so it has to be
// set before the list is created.
std::function<void(QWidget*, const QString&)> showDrugSplit;
// Empty until assigned. Calling an empty std::function throws, so callers have to test it first.
std::function<std::optional<Unpacked>(QWidget*, const QString&, const QString&)> unpackQuickly;

namespace {

// The name is both what is stored and what is shown, because the drug keeps the text and not the
// code of the table.
QList<Choice> namesOf(const QString& table) {
    return choicesOf(LoadCodeList(table), "MC", "MC");
}

// The empty entry in front lets the user take a choice back; DrugRecord::check() accepts an empty
// field beside the listed texts.
FieldBox choice(const char* field) {
    return {.field = field,
            .kind = FieldKind::Combo,
            .choices = choicesOf(QStringList("") + DrugRecord::closedList(field))};
}

FieldBox check(const char* field) {
    return {.field = field, .kind = FieldKind::Check};
}

// Names that the drug itself keeps; those that aren't in the table can be typed too.
FieldBox named(const char* field, const char* table, int span = 1) {
    return {
        .field = field, .kind = FieldKind::Combo, .span = span, .choices = namesOf(table), .freeText = true};
}

// Sections are left out, and the list isn't narrowed to the user's own departments. It is read
// again for every column that is made.
GridColumn departmentColumn(const char* field = "BMBM") {
    return {.field = field,
            .caption = "部门",
            .width = 200,
            .editable = true,
            .kind = CellKind::Pick,
            .choices = choicesOf(LoadDepartmentList({.withSections = false, .ofUser = false}))};
}

GridColumn typed(const char* field, int width = 0) {
    return {.field = field, .width = width, .editable = true};
}

// A code can be typed, or chosen with the button; both ways should end in DrugRecord::enterSide(),
// which fills the name columns beside it.
GridColumn drugColumn(const char* field) {
    return {.field = field, .width = 130, .editable = true, .button = CellButton::Always};
}

// The lists of choices are read from the database during the call, so pages are made anew for each
// form and not kept. A page shows either boxes of the drug itself or the rows of a side table,
// whose name must be one of the sides in DrugRecord's constructor. The notes in YP_FB have no page
// here; showDrug() adds them as a memo.
QList<RecordPage> drugPages() {
    // Every mark-up has the same caption, so its place tells what it belongs to: FD1 stands right
    // behind P1. Moving a box away from its price makes it unreadable.
    const auto markup = [](const char* field) { return FieldBox{.field = field, .caption = "加价率(%)"}; };

    // Only storehouses in use are offered. The column takes free text as well, so a place that
    // isn't in the list can still be written.
    const QList<Choice> storehouses = choicesOf(FormDM->MainConnection->select(
        "select BM, MC from BM_CK where QY_FLAG = 'T' order by BM", {}, "BM_CK"));
    return {
        {.caption = "基本资料",
         .boxes = {{{.field = "BM"},
                    {.field = "TM"},
                    {.field = "LB", .kind = FieldKind::Combo, .choices = choicesOf(LoadCodeList("BM_YPLB"))}},
                   {{.field = "MC", .span = 2}, {.field = "JP"}},
                   {{.field = "TYMC", .span = 2}, {.field = "GG"}},
                   {named("JXMC", "BM_JX"), named("JLDW", "BM_JLDW"), {.field = "MJSL"}},
                   {named("SCCJ", "BM_SCCJ", 2), {.field = "CDMC"}},
                   {{.field = "PZWH", .span = 2}, {.field = "PWXQ"}},
                   {{.field = "BZGG"}, {.field = "YXQX"}, {.field = "JXQX"}},
                   {choice("CCTJ"), choice("YPLX"), named("YXFL", "BM_YXFL")},
                   {{.field = "JJ"}, {.field = "LSJ"}, {.field = "HYJ"}},
                   {{.field = "YFYL", .span = 2}, check("QY_FLAG")}}},
        {.caption = "质量管理",
         .boxes = {{named("JYFL", "BM_JYFW"), named("TSFL", "BM_TSFL"), check("SY_FLAG")},
                   {choice("YSSX"), choice("BYFS"), check("JG_FLAG")},
                   {{.field = "ZCSB"}, {.field = "ZCZH"}},
                   {{.field = "CPBZ", .span = 3}},
                   {{.field = "ID"}, {.field = "SKBM"}, {.field = "YBBM", .caption = "医保编码"}}}},
        {.caption = "价格提成",
         .boxes = {{{.field = "RT"}, {.field = "ZDJ"}, {.field = "XGSL"}, {.field = "GZJ", .readOnly = true}},
                   {{.field = "PFJ"}, markup("FD_PFJ"), {.field = "FD_LSJ"}, {.field = "FD_HYJ"}},
                   {{.field = "P1"}, markup("FD1"), {.field = "P2"}, markup("FD2")},
                   {{.field = "P3"}, markup("FD3"), {.field = "P4"}, markup("FD4")},
                   {{.field = "P5"}, markup("FD5")},
                   {{.field = "TCL_SL", .caption = "提成(元/单位)"},
                    {.field = "TCL_JE", .caption = "按金额提成(%)"},
                    {.field = "TCL_LR", .caption = "按毛利提成(%)"},
                    {.field = "JFGZ"}},
                   {check("DZ_FLAG"), check("JF_FLAG"), check("ZP_FLAG")}}},
        {.caption = "库存管理",
         .boxes = {{{.field = "CB_FLAG",
                     .kind = FieldKind::Combo,
                     .choices = {{"A", "按批号(先进先出)"}, {"M", "移动平均"}, {"N", "不管理库存"}}},
                    {.field = "HWBH"}},
                   {{.field = "MIN_KC"}, {.field = "MAX_KC"}},
                   {{.field = "GHSBM", .span = 2, .button = "btGHS", .nameField = "GHSMC"}},
                   {{.field = "FY"},
                    {.field = "BJ",
                     .caption = "显示",
                     .kind = FieldKind::Combo,
                     .choices = {{"F", "所有用户"}, {"*", "仅有权用户"}}}},
                   {check("KB_FLAG")}}},
        {.caption = "部门售价",
         .side = "YP_Price",
         .columns = {departmentColumn(), typed("PFJ"), typed("LSJ"), typed("HYJ"), typed("P1"), typed("P2"),
                     typed("P3"), typed("P4"), typed("P5")}},
        {.caption = "上下限",
         .side = "YP_KCYJ",
         .columns = {departmentColumn(), typed("MIN_KC", 100), typed("MAX_KC", 100)}},
        {.caption = "货位",
         .side = "YP_HWBH",
         .columns = {departmentColumn(),
                     {.field = "CKBM",
                      .caption = "仓库",
                      .width = 180,
                      .editable = true,
                      .kind = CellKind::Pick,
                      .choices = storehouses,
                      .freeText = true},
                     typed("HWBH", 140)}},
        {.caption = "多条码", .side = "YP_YPDM", .columns = {typed("YPTM", 220), departmentColumn()}},
        {.caption = "捆绑",
         .side = "YP_KB",
         .columns = {drugColumn("KBBM"),
                     {.field = "DRUG_MC", .width = 200},
                     {.field = "DRUG_GG", .width = 130},
                     typed("KBSL", 90)}},
        {.caption = "组装",
         .side = "YP_ASS",
         .columns = {drugColumn("ASS_YPBM"),
                     {.field = "YPMC", .width = 180},
                     {.field = "YPGG", .width = 110},
                     {.field = "JXMC"},
                     {.field = "SCCJ", .width = 170},
                     {.field = "JLDW"},
                     typed("ASS_NUM", 90)}},
        {.caption = "配伍禁忌",
         .side = "GG_PWJJ",
         .columns = {drugColumn("JPBM"),
                     {.field = "DRUG_MC", .width = 200},
                     {.field = "DRUG_GG", .width = 130},
                     typed("JJJB", 240)}},
    };
}

// The "…" of a cell that holds another drug.
void chooseCellDrug(RecordForm& form, Record& record, const QString& side, const Row& row,
                    const QString& field) {
    // With .single there is at most one drug to take; an empty list means that nothing was chosen,
    // and the cell keeps its value.
    const QStringList chosen = ChooseDrugs(&form, {.single = true});
    if (chosen.isEmpty())
        return;
    // enterSide() comes first because it can refuse by throwing, for instance for the drug itself,
    // before the cell is touched. It returns the code to be stored and fills the names beside it.
    // sideChanged() comes last, since it reads the new value from the row.
    row.set(field, record.enterSide(side, row, field, chosen.first()));
    record.sideChanged(side, row, field);
}

bool showDrug(QWidget* owner, DrugRecord& record) {
    RecordForm form(owner, record, "TFormZL_YP_Edit", drugPages());
    form.resize(920, 480);
    // The memo writes into a row of YP_FB, and DrugRecord::opened() appends that row when the drug
    // has none.
    form.addMemo("功能主治", record.side("YP_FB"), "YT");
    // The field isn't looked at: GHSBM is the only box with a button.
    form.buttonPressed = [&](const QString&) {
        const auto supplier = ChoosePartner(&form, "GHS");
        if (!supplier)
            return;
        // The choice brings a code, so it is set directly and not sent through enter(), which
        // would take the text for a name. changed() then fetches GHSMC.
        record.head().set("GHSBM", supplier->code);
        record.changed("GHSBM");
    };
    // The handlers hold the form and the record by reference; both live until runDialog() has
    // returned.
    form.cellButtonPressed = [&](const QString& side, const Row& row, const QString& field) {
        chooseCellDrug(form, record, side, row, field);
    };
    return runDialog(form);
}

} // namespace

// Returns the code of the new drug, or an empty text when the right is missing or the dialog was
// not confirmed.
QString addDrug(QWidget* owner, const QString& search) {
    if (LacksMenuRight(owner, "ZL_YP", "药品资料"))
        return {};
    DrugRecord record;
    record.create();
    // What was looked for in vain is a bar code or the name of the new drug.
    const bool isCode =
        !search.isEmpty() && std::all_of(search.begin(), search.end(), [](QChar c) { return c.isDigit(); });
    if (!search.isEmpty()) {
        // Cut to the width of the column, because this value doesn't pass through the checks for
        // typed text. "690123" goes to TM, while "690123A" has a letter and goes to MC.
        record.head().set(isCode ? "TM" : "MC", search.left(record.rows.column(isCode ? "TM" : "MC").width));
        record.changed(isCode ? "TM" : "MC");
    }
    // The code is read after the dialog, because the user may have replaced the proposed one or
    // got another by changing the category.
    return showDrug(owner, record) ? record.head().text("BM") : QString();
}

void showAssembly(QWidget* owner, const QString& drug) {
    if (LacksMenuRight(owner, "ZL_YP", "药品资料"))
        return;
    DrugRecord record;
    record.open(drug);
    QList<RecordPage> pages = drugPages();
    // Pages with boxes have an empty side, so they go as well and only the assembly parts remain.
    // The record behind the form is still the whole drug.
    pages.removeIf([](const RecordPage& page) { return page.side != "YP_ASS"; });
    RecordForm form(owner, record, "TFormYPAssemble", pages);
    form.setWindowTitle("组装定义 - " + record.head().text("MC"));
    form.resize(920, 400);
    form.cellButtonPressed = [&](const QString& side, const Row& row, const QString& field) {
        chooseCellDrug(form, record, side, row, field);
    };
    runDialog(form);
}

// What happened to a drug and where it lies: a menu below its command.
static void showRecordsMenu(QWidget* owner, const QString& drug) {
    // Looked up once, and then copied into the handler of each entry.
    const DrugScope scope{.drug = drug, .drugName = LookupName("BM_YP", drug)};
    const std::pair<const char*, DrugRecords> entries[] = {{"采购记录(&J)", DrugRecords::Receipts},
                                                           {"销售记录(&X)", DrugRecords::Sales},
                                                           {"借出记录(&C)", DrugRecords::Lent},
                                                           {"借入记录(&R)", DrugRecords::Borrowed},
                                                           {"库存分布(&F)", DrugRecords::Distribution}};
    QMenu menu(owner);
    // Receipts are offered only to those with the right SEE_CB; the other entries appear for
    // everybody who reaches this menu.
    for (const auto& [text, records] : entries)
        if (records != DrugRecords::Receipts || hasOtherRight("SEE_CB"))
            menu.addAction(text, owner, [=, records = records] {
                // An exception must not leave a slot in Qt, so the call runs inside attempt().
                attempt(owner, {}, [&] { ShowDrugRecords(owner, records, scope); });
            });
    // The cast holds because the command exists only in the list that drugList() makes. Offering
    // it in another kind of window would break it.
    const CommandBar* bar = static_cast<RecordList*>(owner)->commands();
    const QWidget* button = bar->widgetForAction(bar->findChild<QAction*>("tbRecords"));
    // exec() returns only after the menu has closed, so the menu can live on the stack. It opens
    // at the lower left corner of the command's button.
    menu.exec(button->mapToGlobal(button->rect().bottomLeft()));
}

QWidget* drugList(QWidget* parent) {
    RecordListKind kind{
        .name = "TFormZL_YP",
        .caption = "药品资料",
        .table = "BM_YP",
        .columns = {{.field = "BM", .caption = "编码", .width = 110},
                    {.field = "MC", .caption = "名称", .width = 160},
                    {.field = "GG", .width = 120},
                    {.field = "JXMC", .width = 64},
                    {.field = "SCCJ", .width = 180},
                    {.field = "JLDW", .width = 40},
                    {.field = "LSJ", .width = 70},
                    {.field = "HYJ", .width = 70},
                    {.field = "JJ", .width = 70},
                    {.field = "PZWH", .width = 140},
                    {.field = "TM", .caption = "条码", .width = 120},
                    {.field = "JP", .width = 80},
                    {.field = "LB", .width = 70},
                    {.field = "YPLX", .width = 100},
                    {.field = "CCTJ", .width = 70},
                    {.field = "HWBH", .width = 80},
                    {.field = "QY_FLAG", .kind = CellKind::Check},
                    {.field = "GHSMC", .width = 180}},
        .search = {{"BM", "编码"},
                   {"TM", "条码"},
                   {"MC", "名称"},
                   {"JP", "简拼"},
                   {"GG", "规格"},
                   {"JXMC", "剂型"},
                   {"TYMC", "通用名称"},
                   {"SCCJ", "生产厂家"},
                   {"HWBH", "货位编号"}},
        .groups =
            [] {
                // The known categories come first, then a group for each category that
                // UnknownDrugCategories() reports, so that those drugs can be found too.
                QList<RecordGroup> groups = groupsOf("BM_YPLB", "LB");
                for (const QString& category : UnknownDrugCategories())
                    groups << unknownCategory(category);
                return groups;
            },
        .always =
            [] {
                // BJ is "*" for drugs that the form marks as "仅有权用户". Without the right SEE_ALL_YP
                // they are kept out of the list; an empty condition leaves everything in.
                return hasOtherRight("SEE_ALL_YP") ? Condition{} : Condition{"BJ <> '*'", {}};
            },
        .pageCap = "PageSize1",
        .found = DrugSearchCondition,
    };
    // Has to come before the next statement, which wraps the removal that is in place by then.
    addRecordCommands<DrugRecord>(kind, showDrug, drugPages);
    // The former removal moves into the new one and runs first. If it refuses by throwing, the
    // drug stays and so do its pictures.
    kind.remove = [remove = kind.remove](const QString& drug) {
        remove(drug);
        DrugPictures(drug).removeAll(); // another drug may get this code
    };
    kind.commands << RecordCommand{
        "tbPicture", "view-preview", "图片[&T]",
        [](QWidget* owner, const QString& drug) { ShowDrugPictures(owner, drug); }};
    // showRecordsMenu() finds its button by the name tbRecords, so both have to change together.
    kind.commands << RecordCommand{"tbRecords", "view-history", "记录[&J]", showRecordsMenu};
    if (showDrugSplit)
        kind.commands << RecordCommand{"tbSplit", "edit-cut", "拆零[&L]", showDrugSplit};
    return new RecordList(kind, parent);
}
