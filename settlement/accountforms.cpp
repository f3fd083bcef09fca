/*
 * Builds the windows of the documents that name accounts. Each layout starts from usualLayout and
 * adds boxes, columns and sums as plain data, and each constructor joins one to its document and
 * ends with refresh. AccountForm serves three kinds of document with two layouts and keeps the
 * accounts its grid offers up to date, at the start, before an entry and at a renewal. The header
 * boxes of the other two windows fetch their account lists themselves.
 */
#include "settlement/accountforms.h"

#include "core/rules/documentkinds.h"
#include "core/ui/listing.h"
#include "settlement/amortisation.h"
#include "settlement/moneytransfer.h"

namespace {

const FieldBox dayBox{.field = "RQ", .caption = "日期："};

// The prefix lets one document hold two accounts: ZC_ gives ZC_KMBM and ZC_KMQC, an empty one
// plain KMBM. The list captures its own copy of accounts and reads the rows anew whenever it is
// called.
FieldBox accountBox(const QString& prefix, const QString& caption, const OfferedAccounts& accounts) {
    return {.field = prefix + "KMBM",
            .caption = caption,
            .kind = FieldKind::Combo,
            .span = 2,
            .nameField = prefix + "KMQC",
            .list = [accounts] { return choicesOf(accounts.rows()); }};
}

// Carries no choices yet; AccountForm::offerAccounts fills them in, so a window that uses this
// column must see to that.
GridColumn accountColumn(const QString& caption) {
    return {.field = "KMBM",
            .caption = caption,
            .width = 220,
            .editable = true,
            .kind = CellKind::Pick,
            .button = CellButton::Always};
}

DocumentLayout usualLayout(const QString& code) {
    return {.name = "TFormJS_" + code,
            .caption = documentKind(code).title,
            .amountField = "ZJE",
            .posts = "结算岗",
            .firstCell = "KMBM",
            .countField = "KMBM",
            .savesBeforeRight = true};
}

// Serves income and expense: whatever isn't Receivable is labelled as expense, so the prepaid kind
// mustn't come here.
DocumentLayout incomeLayout(const AccountKind& kind) {
    const bool isIncome = kind.open == Balance::Receivable;
    const QString subject = isIncome ? "收入项目" : "支出项目";
    DocumentLayout layout = usualLayout(kind.code);
    layout.header = {{partnerBox("往来单位：", 3), remarkBox()},
                     {dayBox, departmentBox(), handlerBox("经办人：")}};
    layout.columns = {{.field = "XH"},
                      accountColumn(subject + "|编码"),
                      {.field = "KMQC", .caption = subject + "|名称", .width = 320},
                      {.field = "JE", .width = 120, .editable = true},
                      {.field = "BZ", .width = 320, .editable = true}};
    layout.sums = {"JE"};
    layout.footer = {{{.field = "ZJE", .caption = kind.total + "：", .readOnly = true},
                      {.field = "XJS", .caption = isIncome ? "本次现收：" : "本次现付："},
                      methodBox()},
                     authorBoxes()};
    layout.partners = isIncome ? "KH" : "GHS";
    layout.balances = {"YUFYE", "YINSYE", "YINFYE", "YUSYE"};
    return layout;
}

DocumentLayout prepaidLayout() {
    DocumentLayout layout = usualLayout("FSD");
    layout.header = {{dayBox, departmentBox(), handlerBox("经办人："), remarkBox(1)}};
    // ETX and WTX are shown but can't be typed, as they follow from DTX and the amortisations.
    layout.columns = {accountColumn("费用(科目)编码"),
                      {.field = "KMQC", .caption = "费用(科目)全称", .width = 280},
                      {.field = "DTX", .width = 120, .editable = true},
                      {.field = "ETX", .width = 120},
                      {.field = "WTX", .width = 120},
                      {.field = "BZ", .width = 280, .editable = true}};
    layout.sums = {"DTX", "ETX", "WTX"};
    layout.footer = {{methodBox(), {.field = "ZJE", .caption = "结算金额：", .readOnly = true}},
                     authorBoxes()};
    return layout;
}

DocumentLayout amortisationLayout() {
    DocumentLayout layout = usualLayout("TXD");
    // KMBM in the header is the account to be charged; the column of the same name is the account
    // of the prepaid line.
    layout.header = {{accountBox({}, "摊销帐户：", chargedAccounts), dayBox, remarkBox()},
                     {departmentBox(), handlerBox("经办人：")}};
    // The lines are offered by the document, so only XTX is open to typing.
    layout.columns = {{.field = "DJID", .width = 140},
                      {.field = "DJRQ", .caption = "开单日期"},
                      {.field = "ZY", .width = 200},
                      {.field = "KMBM", .caption = "费用(科目)编码", .width = 110},
                      {.field = "KMQC", .caption = "费用(科目)全称", .width = 160},
                      {.field = "DTX"},
                      {.field = "ETX"},
                      {.field = "WTX"},
                      {.field = "XTX", .editable = true},
                      {.field = "JBRMC"},
                      {.field = "ZDR"},
                      {.field = "SHR"},
                      {.field = "BZ", .width = 200}};
    layout.sums = {"XTX"};
    layout.footer = {authorBoxes()};
    layout.firstCell = "XTX";
    layout.countField = "DJID";
    layout.keys.insert(141, {"KMBM"});
    layout.exports = layout.savesBeforeRight = false;
    return layout;
}

DocumentLayout transferLayout() {
    DocumentLayout layout = usualLayout("ZZD");
    layout.header = {{accountBox("ZC_", "付款帐户：", ownMoney)},
                     {accountBox("ZR_", "收款帐户：", ownMoney)},
                     {{.field = "JE", .caption = "金额："}, {.field = "ZPH", .caption = "支票号："}},
                     {departmentBox(), handlerBox("经办人：")},
                     {dayBox, remarkBox(1)},
                     authorBoxes()};
    // This document has no lines and no ZJE, so its own JE takes the place.
    layout.amountField = "JE";
    layout.firstCell = "ZC_KMBM";
    layout.keys.insert({{142, {"ZC_KMBM"}}, {143, {"ZR_KMBM"}}});
    return layout;
}

} // namespace

// The document built here is always an AccountDocument, which the casts below rely on.
AccountForm::AccountForm(const AccountKind& kind, QWidget* parent)
    : DepartmentForm(std::make_unique<AccountDocument>(kind),
                     kind.open ? incomeLayout(kind) : prepaidLayout(), parent) {
    offerAccounts();
    grid()->typedInto = kind.open ? "JE" : "DTX";
    if (!kind.open)
        addAuditButton("摊销历程(&C)", "btJSLC", [this] { showAmortisations(); });
    refresh();
}

// Only when they have changed, as the column forgets how wide the user made it.
void AccountForm::offerAccounts() {
    const Dataset now = static_cast<AccountDocument&>(document()).is.accounts.rows();
    // exchange stores the new rows and hands back the old ones to compare. offered_ starts empty,
    // so the first call finds a difference as soon as there is an account.
    if (!std::exchange(offered_, now).sameRows(now))
        grid()->changeColumn("KMBM", [&](GridColumn& column) { column.choices = choicesOf(now); });
}

// The prepaid layout has no DWBM box, so there the base class picks the start. The accounts are
// renewed first, so the entry begins with the current list.
void AccountForm::beginEntry() {
    offerAccounts();
    headerForm()->box("DWBM") ? headerForm()->focusBox("DWBM") : DepartmentForm::beginEntry();
}

void AccountForm::renew() {
    DepartmentForm::renew();
    offerAccounts();
    // Does nothing unless the document is an audited prepaid one.
    static_cast<AccountDocument&>(document()).renewAmortised();
}

// Lists the amortisations of the line that is current when the rows are fetched; with hasPeriod
// off the period handed in doesn't matter.
void AccountForm::showAmortisations() {
    showListing(this, {.name = "TFormCX_TXLC",
                       .caption = "摊销历程",
                       .columns = {{.field = "RQ", .caption = "开单日期", .width = 110},
                                   {.field = "ID", .width = 150},
                                   {.field = "XTX", .caption = "本次摊销", .width = 100},
                                   {.field = "JBRMC", .width = 80},
                                   {.field = "BZ", .width = 240}},
                       .countField = "RQ",
                       .sums = {"XTX"},
                       .rows = [this](const Period&) { return amortisationsOf(document().lines.current()); },
                       .hasPeriod = false});
}

TFormJS_TXD::TFormJS_TXD(QWidget* parent)
    : DepartmentForm(std::make_unique<Amortisation>(), amortisationLayout(), parent) {
    refresh();
}

TFormJS_ZZD::TFormJS_ZZD(QWidget* parent)
    : DepartmentForm(std::make_unique<MoneyTransfer>(), transferLayout(), parent) {
    refresh();
}
