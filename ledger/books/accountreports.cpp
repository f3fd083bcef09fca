/*
 * Defines four accounting reports as data and callbacks for the report form; the figures come from
 * balances.h. The two ledgers share ledger(), where a tree of accounts chooses the account and a
 * double click or the toolbar its auxiliary item, and a new choice clears the rows. The balance
 * table uses the tree differently: its choices filter rows already loaded, without another query.
 * The trial balance takes nothing but the period.
 */
#include "ledger/books/accountreports.h"

#include "core/rules/context.h"
#include "core/ui/windows.h"
#include "ledger/books/balances.h"
#include "masterdata/records/accountsform.h"

namespace {

// Stands for the whole chart as a place in the tree; accountsAsked() turns it into an empty path,
// which every account matches.
constexpr char all[] = "%";

// Five classes, in some reports below one place for all, and their accounts by path.
ReportTree accountTree(bool withAll) {
    // Answers the places directly below the given one. The chart is held by a shared pointer, so
    // copies of this callback work on one AccountRows instead of loading their own.
    const auto places = [withAll, chart = std::make_shared<AccountRows>()](const QString& above) {
        Dataset found({{"BM"}, {"MC"}});
        const auto add = [&](const QString& path, const QString& caption) {
            const Row place = found.append();
            place.set("BM", path);
            place.set("MC", caption);
        };
        if (above.isEmpty() && withAll)
            add(all, "全部");
        // The top level lists the classes; further down the chart's children are asked for. The
        // place for all matches neither branch and so has nothing below it.
        if (above.isEmpty())
            for (const CodeNode& root : chart->is.roots)
                add(root.id, root.id + "." + root.caption + "科目");
        else if (above != all)
            for (const CodeNode& account : chart->children({.id = above}))
                add(account.id, account.caption);
        return found;
    };
    return {.field = "KMID", .name = "tv_km", .places = places, .runs = false};
}

GridColumn amount(const QString& field, const QString& caption) {
    return {.field = field, .caption = caption, .width = 92};
}
// The suffixes must match those that balances.cpp gives its columns: QCYE becomes QCYE_JF and
// QCYE_DF.
QList<GridColumn> sides(const QString& fields, const QString& caption) {
    return {amount(fields + "_JF", caption + "|借方"), amount(fields + "_DF", caption + "|贷方")};
}

// --- ledgers

LedgerAccount accountAsked(const ReportRequest& asked) {
    // A class in the tree is no account, so choosing one, or nothing, ends in the Failure. The
    // item may be empty, which means the whole account.
    const auto account = accountByPath(asked.value("KMID"));
    if (!account)
        throw Failure("请选择科目！");
    return {account->code(), account->auxiliary, {asked.value("FZBM"), asked.names.value("FZBM")}};
}

QString nameOf(const ReportRequest& asked) {
    const QString item = asked.names.value("FZBM");
    return asked.value("KMQC") + (item.isEmpty() ? item : " - " + item);
}

// Reacts to the tree alone. The KMQC and FZBM that it sets itself are passed over at the top, so
// its own changes don't start it again.
void accountChanged(ReportForm& form, const QString& field) {
    if (field != "KMID")
        return;
    const auto account = accountByPath(form.request().value("KMID"));
    form.ask("KMQC", account ? account->fullName : QString());
    // An item belongs to the auxiliary kind of its account and would be meaningless under the next
    // one.
    form.ask("FZBM", {}, {});
    form.clear(); // they are those of another account
}

// Serves both the double click in the tree and the toolbar command. It does nothing for an account
// without auxiliary items, and cancelling the choice keeps the former item and rows.
void chooseItem(ReportForm& form) {
    const auto account = accountByPath(form.request().value("KMID"));
    if (!account || account->auxiliary.isEmpty())
        return;
    if (const auto item = ChooseAuxItem(&form, account->auxiliary, form.request().value("FZBM"))) {
        form.ask("FZBM", item->code, item->name);
        form.clear();
    }
}

// The common part of both ledgers. Callers must still add name, caption, print code, columns and
// title; detail alone decides whether the rows are days or voucher lines.
ReportDefinition ledger(LedgerDetail detail) {
    ReportTree tree = accountTree(false);
    tree.activated = chooseItem;
    tree.hint = "双击 => 选择辅助核算";
    return {.period = "本月",
            .filters = {{{.box = {.field = "KMQC", .caption = "会计科目：", .readOnly = true}},
                         {.box = {.field = "FZBM",
                                  .caption = "辅助核算：",
                                  .width = 80,
                                  .nameField = "FZMC",
                                  .readOnly = true}}}},
            .tree = tree,
            .changed = accountChanged,
            .rows =
                [detail](const ReportRequest& asked) {
                    return accountLedger(accountAsked(asked), asked.period, detail);
                },
            .commands = {{"tbFzhs", "view-filter", "辅助核算[&F]", chooseItem}},
            .periodCaption = "日期:",
            .footer = "打印日期：",
            .titleAlign = titleCentred,
            .variables =
                [](const ReportForm& form) {
                    return QVariantMap{{"会计科目", nameOf(form.asked())}};
                }};
}

// Works on the current row, so it suits menu commands and double clicks; the button in the grid
// passes its own row instead.
void openVoucher(ReportForm& form) {
    OpenDocumentByKind(&form, "记帐凭证", form.rows().current().text("PZH"));
}

// The document that a voucher was made from; its number leads to the voucher itself.
void openSource(ReportForm& form, const RowView& row) {
    // The field under the cursor decides: a double click on the voucher number opens the voucher,
    // one elsewhere the document named by DJMC and DJID.
    if (form.grid()->currentField() == "PZH")
        openVoucher(form);
    else
        OpenDocumentByKind(&form, row.text("DJMC"), row.text("DJID"));
}

// --- balances

// Levels and places of the tree are taken from the rows that are there. Codes of strangers can begin alike,
// but all of a class begin with its digit.
std::function<bool(const RowView&)> accountsAsked(const ReportRequest& asked) {
    // Levels count from 0 in the rows but from 1 in the filter, so choosing 2 lets KMCC 0 and 1
    // through.
    const int levels = asked.value("KMCC").toInt();
    // The comma closes the last step of the path: place 10,3 becomes 10,3, and so takes in 10,3
    // itself and 10,3,8 but not 10,35. A class is a single character and gets no comma, as the
    // paths in it just begin with that digit. With nothing chosen the path is empty and every row
    // passes.
    const QString place = asked.value("KMID"), path = place == all       ? QString()
                                                      : place.size() > 1 ? place + ','
                                                                         : place;
    return [=](const RowView& row) {
        return row.integer("KMCC") < levels && (row.text("KMID") + ',').startsWith(path);
    };
}

} // namespace

ReportDefinition generalLedger() {
    // One row for each day with movements, so there is no voucher number or source document to
    // show or open.
    ReportDefinition report = ledger(LedgerDetail::Days);
    report.name = "TFormZW_ZZ";
    report.caption = "总账";
    report.printCode = "ZW101";
    report.columns = {{.field = "RQ", .caption = "日期"},
                      {.field = "ZY", .caption = "摘要", .width = 230},
                      amount("JFJE", "借方金额"),
                      amount("DFJE", "贷方金额"),
                      {.field = "FX", .caption = "方向", .width = 50},
                      amount("YE", "余额")};
    report.title = [](const ReportRequest& asked) { return "【" + nameOf(asked) + "】总账"; };
    return report;
}

ReportDefinition subsidiaryLedger() {
    // One row for each voucher line, which is what lets the voucher and its source be opened from
    // here.
    ReportDefinition report = ledger(LedgerDetail::Lines);
    report.name = "TFormZW_MXZ";
    report.caption = "明细账";
    report.printCode = "ZW102";
    report.columns = {{.field = "RQ", .caption = "日期"},
                      {.field = "PZH", .caption = "凭证编号", .width = 175, .button = CellButton::Always},
                      {.field = "ZY", .caption = "摘要", .width = 230},
                      amount("JFJE", "借方金额"),
                      amount("DFJE", "贷方金额"),
                      {.field = "FX", .caption = "方向", .width = 50},
                      amount("YE", "余额"),
                      {.field = "DJMC", .caption = "原始单据|类型", .width = 110},
                      {.field = "DJID", .caption = "原始单据|编号", .width = 140}};
    report.rowCommands = {{"JZPZ", "view-financial-account", "打开记帐凭证(&V)", openVoucher}};
    report.hint = "双击 － 打开原始单据，双击凭证编号 － 打开记帐凭证";
    report.activated = openSource;
    report.opened = [](ReportForm& form) {
        form.grid()->setReadOnly(true, {"PZH"}); // for its button
        // The row comes from the button, which needn't be in the grid's current row.
        form.grid()->buttonPressed = [&form](const Row& row, const QString&) {
            OpenDocumentByKind(&form, "记帐凭证", row.text("PZH"));
        };
    };
    report.title = [](const ReportRequest& asked) { return "【" + nameOf(asked) + "】明细账"; };
    return report;
}

ReportDefinition accountBalanceTable() {
    // The preset must be a number: an empty level would read as 0 and hide every account.
    ReportFilter levels = choiceFilter("KMCC", "科目级别：", choicesOf({"1", "2", "3"}));
    levels.preset = "3";
    levels.isGrouping = true; // it filters the rows that are there: no heading can name it
    return {.name = "TFormZW_KMYEB",
            .caption = "科目余额表",
            .printCode = "ZW201",
            .period = "本月",
            .filters = {{levels}},
            .tree = accountTree(true),
            .changed = [](ReportForm& form,
                          const QString&) { form.rows().setFilter(accountsAsked(form.request())); },
            .columns = QList<GridColumn>{{.field = "KMBM", .caption = "科目编码", .width = 100},
                                         {.field = "KMMC", .caption = "科目名称", .width = 180}} +
                       sides("NCYE", "年初余额") + sides("QCFS", "期初发生") + sides("QCYE", "期初余额") +
                       sides("BQFS", "本期发生") + sides("QMYE", "期末余额") + sides("BNLJ", "本年累计"),
            .rows =
                [](const ReportRequest& asked) {
                    // All accounts are loaded whatever the tree and level say. New rows come
                    // without a filter, so the current choice is applied here again; later choices
                    // just replace the filter.
                    Dataset rows = accountBalances(asked.period);
                    rows.setFilter(accountsAsked(asked));
                    return rows;
                },
            .frozenColumns = 2,
            .periodCaption = "日期:",
            .footer = "打印日期：",
            .titleAlign = titleCentred};
}

// There is no tree or level filter, as a total over a part of the accounts needn't balance.
ReportDefinition trialBalanceTable() {
    return {.name = "TFormZW_KMSSPHB",
            .caption = "科目试算平衡表",
            .printCode = "ZW202",
            .period = "本月",
            .columns = QList<GridColumn>{{.field = "KMBM", .caption = "科目|编码", .width = 100},
                                         {.field = "KMMC", .caption = "科目|名称", .width = 200}} +
                       sides("QCYE", "期初余额") + sides("BQFS", "本期发生额") + sides("QMYE", "期末余额"),
            .rows = [](const ReportRequest& asked) { return trialBalance(asked.period); },
            .footer = "",
            .landscape = true,
            .titleAlign = titleCentred};
}
