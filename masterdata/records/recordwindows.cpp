/*
 * Describes four master data lists (partners, staff, departments, storehouses) and the dialogs
 * that edit their records, mostly as tables of columns, search fields, groups and boxes. Each list
 * function fills a RecordListKind, has addRecordCommands attach the commands, and builds a
 * RecordList from it. A command for adding, editing or copying makes a record, creates or opens it
 * and hands it to the matching show function, which lays the pages out in a RecordForm and answers
 * whether the dialog was accepted. The same page functions also yield the columns for import and
 * export, so a change to a page reaches the workbooks too.
 */
#include "masterdata/records/recordwindows.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/pickers/fingerprint.h"
#include "masterdata/pickers/picker.h"
#include "masterdata/records/masterrecords.h"
#include "masterdata/records/recordform.h"

// Empty until it is assigned. staffList tests it while it builds the list, so it has to be set by
// then for the rights command to appear.
std::function<void(QWidget*, const QString&)> showRights;

// Reads the whole tree in one query, and each row becomes a group with FL as its parent key. The
// names and the condition are joined into the SQL text, so callers pass fixed text here; the code
// itself goes in as a parameter. For BM "01" and column "BMBM" the group's condition is "BMBM like
// ? escape '!'" with the pattern that beginningWith makes of "01", so a row under "0102" shows in
// group "01" as well.
QList<RecordGroup> groupsOf(const QString& table, const QString& column, const QString& where) {
    QList<RecordGroup> groups;
    const Dataset rows = FormDM->MainConnection->select(
        "select BM, MC, FL from " + table + (where.isEmpty() ? "" : " where " + where) + " order by BM", {},
        table);
    for (int i = 0; i < rows.count(); ++i) {
        const RowView row = rows.at(i);
        groups.append({.key = row.text("BM"),
                       .above = row.text("FL"),
                       .caption = row.text("BM") + "." + row.text("MC"),
                       .rows = {column + " like ? escape '!'", {beginningWith(row.text("BM"))}}});
    }
    return groups;
}

// Compares LB for equality and not by its beginning, unlike groupsOf: a longer code that merely
// starts the same has its own place. Category "205" is captioned "205.请归类", an empty one just
// "请归类".
RecordGroup unknownCategory(const QString& category, const QString& above) {
    return {.key = category,
            .above = above,
            .caption = category.isEmpty() ? "请归类" : category + ".请归类",
            .rows = {"LB = ?", {category}}};
}

namespace {

QList<Choice> departments() {
    return choicesOf(LoadDepartmentList({.ofUser = false}));
}

// Lists also show those that are disabled: a closed store keeps its staff and storehouses.
QList<Choice> everyDepartment() {
    return choicesOf(FormDM->MainConnection->select("select BM, MC from BM_BM order by BM", {}, "BM_BM"));
}

// The column holds the choices read when the list was built. Reading them again lets rows of a
// department entered since then show its name instead of a bare code.
void renewDepartments(DataGrid& grid) {
    grid.changeColumn("BMBM", [](GridColumn& column) { column.choices = everyDepartment(); });
}

// Puts an empty choice first, so that the user can take a value back. The list is passed by value,
// so the caller's own stays as it was.
QList<Choice> optional(QList<Choice> choices) {
    choices.prepend({"", ""});
    return choices;
}

// --- partners

QList<RecordGroup> partnerGroups() {
    QList<RecordGroup> groups;
    for (const auto& [kind, caption] :
         {std::pair(1, "供货商"), std::pair(2, "客户"), std::pair(4, "零散客户")}) {
        // Skips the root together with its categories. The same right is asked for in the list's
        // condition and in showPartner; the three have to agree, or suppliers would be hidden in
        // one place and offered in another.
        if (kind == 1 && !hasOtherRight("SEE_GHS"))
            continue;
        const QString key = QString::number(kind);
        groups.append({.key = key, .caption = caption, .rows = {"DWLX = ?", {kind}}});
        for (RecordGroup group : groupsOf("BM_DWLB", "LB", "LX = " + key)) {
            // In the table "*" marks a category without a parent. It has to hang under the root of
            // its kind: a category "201" with "*" gets "2" as its parent, while one whose parent
            // is "201" keeps that.
            if (group.above == "*")
                group.above = key;
            groups << group;
        }
        for (const QString& category : UnknownPartnerCategories(kind))
            groups << unknownCategory(category, key);
    }
    return groups;
}

// With the categories of one kind, or of all but members.
QList<RecordPage> partnerPages(const QString& kind) {
    // Offers just the categories that are enabled. The kind is joined into the SQL as a number:
    // "2" gives "LX = 2", and an empty kind gives "LX <> 3", which is what new partners and the
    // exchange of workbooks use.
    const QList<Choice> categories =
        choicesOf(FormDM->MainConnection->select("select BM, MC from BM_DWLB where QY_FLAG = 'T' and LX " +
                                                     (kind.isEmpty() ? "<> 3" : "= " + kind) + " order by BM",
                                                 {}, "BM_DWLB"));
    // Each inner list is one row of boxes. The balances in the last two rows are read-only: they
    // are shown with the partner but not entered here.
    return {{.caption = "基本资料",
             .boxes = {{{.field = "BM"},
                        {.field = "LB", .kind = FieldKind::Combo, .choices = categories},
                        {.field = "DJRQ"}},
                       {{.field = "MC", .span = 2}, {.field = "JP"}},
                       {{.field = "LXR"}, {.field = "DH"}, {.field = "SJ"}},
                       {{.field = "DZ", .span = 2}, {.field = "CZ"}},
                       {{.field = "EMAIL"},
                        {.field = "WEBSITE"},
                        {.field = "DQ",
                         .caption = "地区",
                         .kind = FieldKind::Combo,
                         .choices = optional(choicesOf(LoadCodeList("BM_DQ")))}},
                       {{.field = "KHYH"}, {.field = "YHZH"}, {.field = "NSBH"}},
                       {{.field = "JYFW", .span = 3, .button = "btJYFW"}},
                       {{.field = "LLBM",
                         .caption = "联络部门",
                         .kind = FieldKind::Combo,
                         .choices = optional(departments())},
                        {.field = "LLR",
                         .caption = "联络人",
                         .kind = FieldKind::Combo,
                         .choices = optional(choicesOf(LoadEmployeeList({})))},
                        {.field = "DWBH"}},
                       {{.field = "XYTS"}, {.field = "XYJE"}, {.field = "QY_FLAG", .kind = FieldKind::Check}},
                       {{.field = "BZ", .span = 3}},
                       {{.field = "YINSYE", .caption = "应收账款", .readOnly = true},
                        {.field = "YUSYE", .caption = "预收账款", .readOnly = true},
                        {.field = "WLYE", .caption = "往来余额", .readOnly = true}},
                       {{.field = "YINFYE", .caption = "应付账款", .readOnly = true},
                        {.field = "YUFYE", .caption = "预付账款", .readOnly = true}}}}};
}

// Edits a new or an existing partner. An existing one is offered the categories of its own DWLX, a
// new one those of several kinds, which therefore need the filter and the captions below.
bool showPartner(QWidget* owner, PartnerRecord& record) {
    const bool isNew = record.head().isNew();
    QList<RecordPage> pages = partnerPages(isNew ? QString() : record.head().text("DWLX"));
    if (isNew) { // what kind of partner he is can't be changed later
        // Reaches the LB box by its position, the second box of the first row in partnerPages. If
        // the boxes are rearranged there, this index has to follow. It is a reference, so the
        // changes below land in the pages given to the form.
        QList<Choice>& categories = pages[0].boxes[0][1].choices;
        // The first digit of a category's code tells its kind, so without the right every code
        // starting with 1 goes.
        if (!hasOtherRight("SEE_GHS"))
            categories.removeIf([](const Choice& choice) { return choice.value.startsWith('1'); });
        // Categories of different kinds stand in one list here, so each text gets its kind
        // appended: a code such as "205" gets "（客户）". What starts with neither 1 nor 2 counts as
        // the last kind, since the query has left out kind 3.
        for (Choice& choice : categories)
            choice.text += choice.value.startsWith('1')   ? "（供货商）"
                           : choice.value.startsWith('2') ? "（客户）"
                                                          : "（零散客户）";
    }
    RecordForm form(owner, record, "TFormZL_WLDW_Edit", pages);
    form.setMinimumWidth(760); // for bank accounts and tax numbers
    // JYFW is the one box with a button on these pages, so the field needs no test. Setting the
    // value on the row bypasses enter(), so changed() has to be called by hand for the record to
    // learn of it. When no choice comes back, the field stays as it was.
    form.buttonPressed = [&](const QString& field) {
        if (const auto scopes = ChooseBusinessScopes(&form, record.head().text(field))) {
            record.head().set(field, *scopes);
            record.changed(field);
        }
    };
    return runDialog(form);
}

// --- staff

QList<RecordPage> employeePages() {
    const QList<Choice> formats = {{"1", "自定义格式"}, {"2", "全局打印格式"}};
    // The three boxes for print formats differ in nothing but their field, so they share one list
    // of choices. The lambda refers to that local list and must not outlive this function.
    const auto format = [&](const char* field) {
        return FieldBox{.field = field, .kind = FieldKind::Combo, .choices = formats};
    };
    return {
        {.caption = "基本资料",
         .boxes = {{{.field = "BM"}, {.field = "MC"}},
                   {{.field = "BMBM", .caption = "部门", .kind = FieldKind::Combo, .choices = departments()},
                    {.field = "ID"}},
                   {{.field = "GW", .span = 2, .button = "btGW"}},
                   {{.field = "ZC",
                     .kind = FieldKind::Combo,
                     .choices = choicesOf({"", "执业药师", "执业中药师"}),
                     .freeText = true},
                    {.field = "DLMC"}},
                   {{.field = "MRKH", .button = "btKH"}, {.field = "CSJE"}},
                   {{.field = "TCL_SL", .caption = "提成(元/单位)"},
                    {.field = "TCL_JE", .caption = "按金额提成(%)"}},
                   {{.field = "TCL_LR", .caption = "按毛利提成(%)"},
                    {.field = "QY_FLAG", .kind = FieldKind::Check}},
                   {format("PrintFormatDJ"), format("PrintFormatBB")},
                   {format("PrintFormatGSP")}}}};
}

// Shows the dialog of an employee with two picking buttons and two extra commands. The lambdas
// refer to the form and the record, which both live until runDialog returns.
bool showEmployee(QWidget* owner, StaffRecord& record) {
    RecordForm form(owner, record, "TFormZL_YG_Edit", employeePages());
    form.buttonPressed = [&](const QString& field) {
        // Two boxes of these pages have a button. This one takes a single customer's code and
        // returns, so everything after it deals with GW.
        if (field == "MRKH") {
            if (const auto customer = ChoosePartner(&form, "KH")) {
                record.head().set(field, customer->code);
                record.changed(field);
            }
            return;
        }
        // GW holds the names of several posts joined by commas, not their codes, which is why the
        // picker's key is MC. The stored text is split to tick what is already chosen, and the
        // keys are joined in the same way afterwards: "A,B" opens with A and B ticked.
        Picker picker(&form, {.name = "TFormChoiceGW",
                              .caption = "<<岗位>>选择",
                              .columns = {{.field = "BM", .width = 80}, {.field = "MC", .width = 240}},
                              .all = LoadCodeList("BM_GW"),
                              .key = "MC",
                              .several = true,
                              .ticked = record.head().text("GW").split(',', Qt::SkipEmptyParts),
                              .okText = "确定[&O]"});
        if (picker.choose()) {
            record.head().set("GW", picker.keys().join(","));
            record.changed("GW");
        }
    };
    form.addCommand("btPassword", "设置密码(&P)…", [&] {
        // Its result isn't used, so it can stop the command only by throwing. Standing first, it
        // does so before a password is asked for.
        record.checkMaySetCredentials();
        for (;;) { // typed once more after the dialogs, it could be read in the record
            const auto password =
                InputValue(&form, "设置密码", "新密码(不填写则清除密码)：", {}, InputMode::Masked);
            // Asked only if the first dialog gave a value. Cancelling either of the two leaves
            // this one empty, so the single test below ends the command without touching the
            // record.
            const auto again = password
                                   ? InputValue(&form, "设置密码", "请再输入一次：", {}, InputMode::Masked)
                                   : std::nullopt;
            if (!again)
                return;
            // After a mismatch and its warning the loop asks for both entries again. Two empty
            // entries are equal and pass an empty password on, which is how the password is
            // cleared, as the prompt says.
            if (!WarnIf(&form, *again != *password, "两次输入的密码不一致！"))
                return record.setPassword(*password);
        }
    });
    form.addCommand("btFingerprint", "注册指纹(&F)…", [&] {
        record.checkMaySetCredentials();
        // An empty result leaves the earlier print in place. A new one is just set in the record's
        // row, like a typed field, with changed() called by hand.
        if (const QString print = RegisterFingerprint(&form); !print.isEmpty()) {
            record.head().set("Fingerprint", print);
            record.changed("Fingerprint");
        }
    });
    return runDialog(form);
}

// --- departments and storehouses

const QList<Choice> departmentTypes = {{"", "部门"}, {"科室", "科室"}};

// Lists the departments that can stand above this one. The argument is the code of the department
// being edited; the exchange of workbooks calls it without one.
QList<RecordPage> departmentPages(const QString& department = {}) {
    QList<Choice> above = departments();
    // A department can't stand above itself.
    above.removeIf([&](const Choice& choice) { return choice.value == department; });
    // "*" is the stored mark for having no parent, the same one that partnerGroups looks for in
    // its categories.
    above.prepend({"*", "(无)"});
    return {{.caption = "基本资料",
             .boxes = {{{.field = "BM"}, {.field = "FL", .kind = FieldKind::Combo, .choices = above}},
                       {{.field = "MC", .span = 2}},
                       {{.field = "LX", .kind = FieldKind::Combo, .choices = departmentTypes},
                        {.field = "DBJ",
                         .kind = FieldKind::Combo,
                         .choices = choicesOf(QStringList("") + PriceNameList(true))}},
                       {{.field = "DWBH"}, {.field = "QY_FLAG", .kind = FieldKind::Check}},
                       {{.field = "DataFile", .span = 2}}}}};
}

bool showDepartment(QWidget* owner, DepartmentRecord& record) {
    RecordForm form(owner, record, "TFormZL_BM_Edit", departmentPages(record.head().text("BM")));
    // The parent can be chosen only while the department is new, and a copy counts as new. This
    // has to wait until the form exists, as it changes a box in it.
    form.boxesWith("FL")->setReadOnly("FL", !record.head().isNew());
    return runDialog(form);
}

QList<RecordPage> storehousePages() {
    // Asks for departments without sections, unlike departments(), which sets no such limit.
    const auto keepers = choicesOf(LoadDepartmentList({.withSections = false, .ofUser = false}));
    return {{.caption = "基本资料",
             .boxes = {{{.field = "BM"},
                        {.field = "BMBM", .caption = "部门", .kind = FieldKind::Combo, .choices = keepers}},
                       {{.field = "MC", .span = 2}},
                       {{.field = "CCTJ",
                         .kind = FieldKind::Combo,
                         .choices = choicesOf({"", "常温", "阴凉", "冷藏", "冷冻"})},
                        {.field = "QY_FLAG", .kind = FieldKind::Check}}}}};
}

bool showStorehouse(QWidget* owner, StorehouseRecord& record) {
    RecordForm form(owner, record, "TFormZL_CK_Edit", storehousePages());
    return runDialog(form);
}

// The last column of all four lists, kept in one place so that they show it alike.
const GridColumn enabled = {.field = "QY_FLAG", .kind = CellKind::Check};

} // namespace

// The groups, the fixed condition and the commands all depend on the kind of partner, DWLX, and
// must treat suppliers and members alike.
QWidget* partnerList(QWidget* parent) {
    RecordListKind kind{
        .name = "TFormZL_WLDW",
        .caption = "往来单位",
        .table = "BM_WLDW",
        .columns = {{.field = "BM", .width = 110},
                    {.field = "MC", .width = 220},
                    {.field = "LXR", .width = 70},
                    {.field = "DH", .width = 110},
                    {.field = "SJ", .width = 100},
                    {.field = "DZ", .width = 180},
                    {.field = "YINSYE"},
                    {.field = "YINFYE"},
                    {.field = "YUSYE"},
                    {.field = "YUFYE"},
                    {.field = "WLYE"},
                    {.field = "JP", .width = 90},
                    {.field = "NSBH", .width = 140},
                    {.field = "DJRQ"},
                    enabled},
        .search = {{"BM", "编码"},
                   {"MC", "名称"},
                   {"DZ", "地址"},
                   {"DH", "电话"},
                   {"SJ", "手机"},
                   {"CZ", "传真"},
                   {"JP", "简拼"}},
        .groups = partnerGroups,
        .always =
            [] {
                // Members stay out in either case, and suppliers too without the right. As a
                // function it looks the right up whenever it is called, not once when the list is
                // built.
                return Condition{hasOtherRight("SEE_GHS") ? "DWLX <> 3" : "DWLX not in (1, 3)", {}};
            },
        .pageCap = "PageSize2",
    };
    // Wrapped in a lambda because partnerPages takes a kind; the empty one stands for all but
    // members. Since a function is passed and not its pages, the choices are read from the
    // database at each call.
    addRecordCommands<PartnerRecord>(kind, showPartner, [] { return partnerPages({}); });
    return new RecordList(kind, parent);
}

// Staff are grouped by the tree of departments: choosing "01" also shows those whose BMBM is
// "0102".
QWidget* staffList(QWidget* parent) {
    RecordListKind kind{
        .name = "TFormZL_YG",
        .caption = "员工资料",
        .table = "BM_YG",
        .columns = {{.field = "BM", .width = 80},
                    {.field = "MC", .width = 100},
                    {.field = "BMBM",
                     .caption = "部门",
                     .width = 180,
                     .kind = CellKind::Pick,
                     .choices = everyDepartment()},
                    {.field = "GW", .width = 300},
                    {.field = "ZC", .width = 100},
                    {.field = "DLMC", .width = 100},
                    {.field = "ID", .width = 100},
                    enabled},
        .search = {{"BM", "编码"}, {"MC", "名称"}, {"DLMC", "登录名称"}, {"GW", "岗位"}},
        .groups = [] { return groupsOf("BM_BM", "BMBM"); },
        .renew = renewDepartments,
    };
    addRecordCommands<StaffRecord>(kind, showEmployee, employeePages);
    // Without the function there is nothing to run, so the command is left out altogether.
    if (showRights)
        kind.commands << RecordCommand{"tbRights", "document-encrypt", "权限[&X]",
                                       [](QWidget* owner, const QString& employee) {
                                           // Must come before the window opens: it can refuse only
                                           // by throwing, and it is asked at each use, not when
                                           // the list is built.
                                           requireGiver();
                                           showRights(owner, employee);
                                       }};
    return new RecordList(kind, parent);
}

// The list shows the same table that its groups are made of. Group "01" therefore contains
// department "01" itself along with those whose codes begin with it.
QWidget* departmentList(QWidget* parent) {
    RecordListKind kind{
        .name = "TFormZL_BM",
        .caption = "部门资料",
        .table = "BM_BM",
        .columns = {{.field = "BM", .width = 90},
                    {.field = "MC", .width = 240},
                    {.field = "LX", .width = 70, .kind = CellKind::Pick, .choices = departmentTypes},
                    {.field = "DBJ", .width = 80},
                    {.field = "DWBH", .width = 160},
                    {.field = "DataFile", .width = 240},
                    enabled},
        .search = {{"BM", "编码"}, {"MC", "名称"}},
        .groups = [] { return groupsOf("BM_BM", "BM"); },
    };
    // A default argument is lost when a function is passed as a value, so departmentPages needs
    // the lambda, whereas employeePages and storehousePages can be handed over directly.
    addRecordCommands<DepartmentRecord>(kind, showDepartment, [] { return departmentPages(); });
    return new RecordList(kind, parent);
}

// Storehouses hang in the tree of departments by their BMBM, just as staff do, and need the same
// renewal of names.
QWidget* storehouseList(QWidget* parent) {
    RecordListKind kind{
        .name = "TFormZL_CK",
        .caption = "仓库资料",
        .table = "BM_CK",
        .columns = {{.field = "BM", .width = 90},
                    {.field = "MC", .width = 200},
                    {.field = "BMBM",
                     .caption = "部门",
                     .width = 200,
                     .kind = CellKind::Pick,
                     .choices = everyDepartment()},
                    {.field = "CCTJ", .width = 90},
                    enabled},
        .search = {{"BM", "编码"}, {"MC", "名称"}},
        .groups = [] { return groupsOf("BM_BM", "BMBM"); },
        .renew = renewDepartments,
    };
    addRecordCommands<StorehouseRecord>(kind, showStorehouse, storehousePages);
    // Comes last, as the list is built from a kind that already has its commands.
    return new RecordList(kind, parent);
}
