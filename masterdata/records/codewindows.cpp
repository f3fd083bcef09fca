/*
 * Builds the windows in which users keep the small code tables, and enters them in the menu. The
 * plain ones are entries of one static list that pairs a CodeTable with its grid columns;
 * registration gives each entry a function that makes a CodeTableForm over its own CodeRows.
 * Settlement methods, the readings of characters and the categories of partners need more than
 * that and are built by functions of their own. Those functions may run long after registration
 * has returned, so whatever they refer to must outlive it.
 */
#include "masterdata/records/codewindows.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/commandbar.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "masterdata/lookup/accountlist.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/records/accountsform.h"
#include "masterdata/records/codetableform.h"

namespace {

const GridColumn code = {.field = "BM", .width = 110, .editable = true};
const GridColumn name = {.field = "MC", .width = 260, .editable = true};
// Filled already: after the name comes the next entry.
const GridColumn initials = {.field = "JP", .width = 110, .editable = true, .passedWhenFilled = true};
const GridColumn enabled = {
    .field = "QY_FLAG", .editable = true, .kind = CellKind::Check, .passedWhenFilled = true};

const char drugs[] = "基础资料(&B)/药品辅助资料(&F)";
const char others[] = "基础资料(&B)/其它资料(&Q)";

// What somebody may sign and review goes by the names of his posts, and a new name is carried to him.
QString renamedPostRefusal(const RowView& post) {
    // A new post passes whatever its name is. A stored one asks givingRefusal() only when MC
    // differs from its stored value, so switching QY_FLAG alone needs no such right.
    const bool isRenamed = !post.isNew() && post.value("MC") != post.stored("MC");
    return isRenamed ? givingRefusal() : QString();
}

struct CodeWindow {
    // The letter becomes the mnemonic behind the title, as in "剂型(&J)", and has to be unique
    // within its menu: D serves twice, once under each of the two.
    QString key, letter; // in the menu
    const char* menu;
    CodeTable table;
    QList<GridColumn> columns;
};

const QList<CodeWindow>& codeWindows() {
    // Built once, at the first call, and then kept until the program ends. registerCodeWindows()
    // holds references to the entries, so the list must not become a temporary.
    static const QList<CodeWindow> windows = {
        {"ZL_YPLB",
         "L",
         drugs,
         {.table = "BM_YPLB", .title = "药品类别", .roots = {{.caption = "药品类别"}}},
         {code, name, enabled}},
        {"ZL_YXFL", "Y", drugs, {.table = "BM_YXFL", .title = "营销分类"}, {code, name, enabled}},
        {"ZL_TSFL", "T", drugs, {.table = "BM_TSFL", .title = "特殊药品分类"}, {code, name}},
        {"ZL_JYFW", "F", drugs, {.table = "BM_JYFW", .title = "经营范围"}, {code, name, enabled}},
        {"ZL_JX", "J", drugs, {.table = "BM_JX", .title = "剂型"}, {code, name, initials, enabled}},
        {"ZL_JLDW", "D", drugs, {.table = "BM_JLDW", .title = "计量单位"}, {code, name, initials, enabled}},
        {"ZL_SCCJ",
         "C",
         drugs,
         {.table = "BM_SCCJ", .title = "生产厂家", .firstCode = "001"},
         {code,
          name,
          initials,
          {.field = "DQ", .caption = "地区", .width = 130, .editable = true, .kind = CellKind::Pick},
          enabled}},
        {"ZL_DQ",
         "D",
         others,
         {.table = "BM_DQ", .title = "地区", .roots = {{.caption = "地区"}}},
         {code, name, initials, enabled}},
        {"ZL_GW",
         "G",
         others,
         {.table = "BM_GW", .title = "岗位", .refusal = renamedPostRefusal},
         {code, name, enabled}},
        {"ZL_BSYY", "B", others, {.table = "BM_BSYY", .title = "报损原因"}, {code, name, initials}},
        {"ZL_ZY", "Z", others, {.table = "BM_ZY", .title = "凭证摘要"}, {code, name, initials}},
    };
    return windows;
}

struct MethodRows : CodeRows {
    MethodRows() : CodeRows({.table = "BM_JSFS", .title = "结算方式"}) {}
    // A workbook brings the account's code alone.
    void fillNew(const Row& row, const CodeNode& place) const override {
        // The base goes first, so that the account's fields are written over a row that is already
        // filled. When the code names no account, the row stays as the base left it.
        CodeRows::fillNew(row, place);
        if (const auto account = accountByCode(row.text("KMBM")))
            writeAccount(row, *account);
    }
};

QWidget* settlementMethods(QWidget* parent) {
    const QList<Choice> kinds = {{"0", "现金"},     {"1", "存款"},       {"2", "储值卡"},
                                 {"3", "医保卡"},   {"4", "代金券"},     {"5", "支付宝支付"},
                                 {"6", "微信支付"}, {"8", "积分兑现金"}, {"9", "多帐户"}};
    // KMBM and KMQC are not editable here; the account comes from the button, which writes it the
    // same way as an import does.
    auto* form = new CodeTableForm(
        std::make_unique<MethodRows>(),
        {code,
         {.field = "MC", .width = 160, .editable = true},
         {.field = "LX", .width = 120, .editable = true, .kind = CellKind::Pick, .choices = kinds},
         {.field = "KMBM", .width = 120, .button = CellButton::Always},
         {.field = "KMQC", .width = 260},
         enabled},
        "ZL_JSFS", parent);
    // The field isn't looked at, because KMBM is the only column with a button. Without a choice
    // the row stays untouched.
    form->grid()->buttonPressed = [form](const Row& row, const QString&) {
        if (const auto account = ChooseAccount(form))
            writeAccount(row, *account);
    };
    return form;
}

void regenerateInitials(QWidget* owner) {
    if (!Confirm(owner, "您确信要重新生成简拼吗？"))
        return;
    const bool made = attempt(owner, "生成简拼失败！", [] {
        const WaitCursor cursor;
        // A table takes part only when it has both a name and initials. GG_HZ, which holds the
        // readings themselves, has another prefix and is left alone.
        for (const TableInfo& table : Catalogue::instance().tables())
            if (table.name.startsWith("BM_") && table.column("MC") && table.column("JP")) {
                Dataset rows;
                rows.open(*FormDM->MainConnection, table.name);
                RegeneratePinyin(rows);
            }
    });
    if (made)
        MsgBox(owner, "生成简拼成功！", "提示：", QMessageBox::Information);
}

// How the pharmacy reads characters that have several readings.
QWidget* readings(QWidget* parent) {
    // An empty HZ passes here, because the list of required fields takes care of it.
    const auto longer = [](const RowView& row) {
        return row.text("HZ").size() > 1 ? QString("[汉字]只能填写一个字！") : QString();
    };
    // The key is the character itself and not a number, so the default first code and the default
    // required fields don't fit.
    auto* form = new CodeTableForm(
        std::make_unique<CodeRows>(CodeTable{.table = "GG_HZ",
                                             .title = "汉字简拼",
                                             .required = {"HZ", "JP"},
                                             .firstCode = {},
                                             .key = "HZ",
                                             .refusal = longer}),
        {{.field = "HZ", .width = 110, .editable = true}, {.field = "JP", .width = 110, .editable = true}},
        "ZL_HZ", parent);
    // Unsaved readings are settled before anything is regenerated; if the user stays with them,
    // nothing happens.
    QAction* regenerate = form->commands()->add("tbJP", "view-refresh", "重新生成简拼[&J]", [form] {
        if (form->mayLeave())
            regenerateInitials(form);
    });
    // Qt moves an action that the bar already has instead of showing it twice, so the command ends
    // up just before tbExit.
    form->commands()->insertAction(form->commands()->findChild<QAction*>("tbExit"), regenerate);
    return form;
}

} // namespace

QWidget* partnerCategories(QWidget* parent, int partnerKind) {
    QList<CodeNode> roots;
    const char* const kinds[] = {"供货商", "客户", "会员", "零散客户"};
    // The number of a kind is both the beginning of the codes below its root and the LX that their
    // rows share: i = 2 gives code "2", caption "客户" and LX 2.
    for (int i = 1; i <= 4; ++i)
        roots.append({.code = QString::number(i), .caption = kinds[i - 1], .common = {{"LX", i}}});
    auto* form = new CodeTableForm(
        std::make_unique<CodeRows>(CodeTable{.table = "BM_DWLB", .title = "往来单位类别", .roots = roots}),
        {code, name, enabled}, "TFormZL_DWLB", parent);
    // Kinds count from 1 and roots from 0, so kind 3 opens the root at index 2. For kind 1 the
    // form stays where it starts.
    if (partnerKind > 1)
        form->openRoot(partnerKind - 1);
    return form;
}

void registerCodeWindows() {
    // Each entry takes the next number, so the order of registration decides it: ZL_YPLB gets
    // 1111. A window put in between shifts all that follow.
    int code = 1111; // of the navigator's links
    const auto enter = [&](const QString& key, const QString& caption, const char* menu,
                           std::function<QWidget*(QWidget*)> create) {
        registerWindow({.key = key,
                        .caption = caption,
                        .menu = menu,
                        .code = code++,
                        .create = std::move(create),
                        .icon = "view-list-text"});
    };
    for (const CodeWindow& window : codeWindows())
        enter(window.key, window.table.title + "(&" + window.letter + ")", window.menu,
              [&window](QWidget* parent) -> QWidget* {
                  // Refers to the entry in the static list, not to the loop's variable, and so
                  // stays valid after the loop. The table is copied into the rows of each window.
                  auto* form = new CodeTableForm(std::make_unique<CodeRows>(window.table), window.columns,
                                                 window.key, parent);
                  // Regions are read when the window is made, not at registration. Only the table
                  // of makers has this column.
                  form->grid()->changeColumn(
                      "DQ", [](GridColumn& column) { column.choices = choicesOf(LoadCodeList("BM_DQ")); });
                  return form;
              });
    // A default argument is no part of a function's type, so the lambda is needed to open the
    // window at kind 1.
    enter("ZL_DWLB", "往来单位类别(&L)", others, [](QWidget* parent) { return partnerCategories(parent); });
    enter("ZL_JSFS", "结算方式(&J)", others, settlementMethods);
    enter("ZL_HZ", "汉字简拼(&P)", others, readings);
}
