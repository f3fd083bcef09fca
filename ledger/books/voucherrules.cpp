/*
 * Holds the table that says, for each kind of document, which accounts its vouchers debit and
 * credit and with which amounts, and builds from it the SQL condition that finds documents still
 * to be booked. A line's amount is a small expression of column names joined by minus signs;
 * unbooked() takes it apart to see whether a document has anything to book. A new line in the
 * table therefore changes both the voucher and the choice of documents. The table is constant, and
 * voucherRule() hands out pointers into it.
 */
#include "ledger/books/voucherrules.h"

#include <algorithm>

namespace {

using enum Side;
using enum PostTo;
using enum Written;

// Prices of more than two decimals make the rounded total differ from net amount and tax: what is booked as
// tax is the rest.
const QString tax = "ZHJ-ZJE";

// These texts must stay above the rules that use them: constants of a file that are built at run
// time are built from top to bottom, and a rule built earlier would take in a string that doesn't
// exist yet.
const QString discount = "财务费用 - 现金折扣";
const QString revenue = "主营业务收入 - 商品销售收入";
const QString inputTax = "应交税金 - 增值税 - 进项税额";
const QString outputTax = "应交税金 - 增值税 - 销项税额";
const QString pendingLoss = "待处理财产损溢 - 待处理流动资产损溢";

// No sale takes it off the stock again, so it is a cost as soon as it is bought. Within a kit it has a value.
const QString unstockedCost = unstocked + "JE", stocked = "ZJE-" + unstockedCost,
              costOfSales = "主营业务成本";

// A column and the value it must have. A SKD with BJ = 'T' credits 预收账款 with ZJE; with 'F' it
// credits 应收账款 with YSE and 预付账款 with YFE instead.
const std::pair<QString, QString> advance{"BJ", "T"}, settling{"BJ", "F"};

// With ZJE 100 and XJS 30, revenue is debited 100, the partner credited 70 and the ways of payment
// 30.
const QList<VoucherLine> refund = {{Debit, Account, revenue, "ZJE", Always},
                                   {Credit, Partner, "应收账款", "ZJE-XJS"},
                                   {Credit, Methods, {}, "XJS"}};

// The lines of a rule have to balance. A RKD with ZHJ 113, ZJE 100, goods without stock for 20,
// YJS 110, XJS 50 and TJE 3 debits 80 to stock, 20 to cost and 13 to tax, and credits 60 to the
// partner, 50 to the ways of payment and 3 to discount: 113 on both sides, because YJS and TJE add
// up to ZHJ. A line for Methods may leave its amount empty; unbooked() then goes by the other
// lines.
const QList<VoucherRule> rules = {
    // --- purchases and sales
    {.kind = "DHD",
     .word = "付",
     .lines = {{Debit, Partner, "预付账款", "YJS", Always}, {Credit, Methods, {}, {}, Always}}},
    {.kind = "XDD",
     .word = "收",
     .lines = {{Debit, Methods, {}, {}, Always}, {Credit, Partner, "预收账款", "YJS", Always}}},
    {.kind = "RKD",
     .word = "记帐",
     .lines = {{Debit, Department, "库存商品", stocked},
               {Debit, Account, costOfSales, unstockedCost},
               {Debit, Account, inputTax, tax},
               {Credit, Partner, "应付账款", "YJS-XJS"},
               {Credit, Methods, {}, "XJS"},
               {Credit, Account, discount, "TJE"}}},
    {.kind = "THD",
     .word = "记帐",
     .lines = {{Debit, Partner, "应收账款", "YJS-XJS"},
               {Debit, Methods, {}, "XJS"},
               {Debit, Account, discount, "TJE"},
               {Credit, Department, "库存商品", stocked},
               {Credit, Account, costOfSales, unstockedCost},
               {Credit, Account, inputTax, tax}}},
    {.kind = "XSD",
     .word = "记帐",
     .lines = {{Debit, Partner, "应收账款", "YJS-XJS"},
               {Debit, Methods, {}, "XJS"},
               {Debit, Account, discount, "TJE"},
               {Credit, Account, revenue, "ZJE"},
               {Credit, Account, outputTax, tax}},
     .cost = {{Debit, Account, "主营业务成本", "ZCB"}, {Credit, Department, "库存商品", "ZCB"}}},
    {.kind = "XTD",
     .word = "记帐",
     .lines = {{Debit, Account, revenue, "ZJE"},
               {Debit, Account, outputTax, tax},
               {Credit, Partner, "应付账款", "YJS-XJS"},
               {Credit, Methods, {}, "XJS"},
               {Credit, Account, discount, "TJE"}},
     .cost = {{Debit, Department, "库存商品", "ZCB"}, {Credit, Account, "主营业务成本", "ZCB"}}},
    {.kind = "WXD",
     .word = "记帐",
     .lines = {{Debit, Partner, "应收账款", "YJS-XJS"},
               {Debit, Methods, {}, "XJS"},
               {Debit, Account, discount, "TJE"},
               {Credit, Account, revenue, "ZJE"}},
     .cost = {{Debit, Account, "主营业务成本", "ZCB"}, {Credit, Department, "库存商品", "ZCB"}},
     .hasWindow = false},
    {.kind = "GBD",
     .word = "收",
     .lines = {{Debit, Partner, "应收账款", "ZJE-XJS"},
               {Debit, Methods, {}, "XJS"},
               {Credit, Departments, "库存商品", "JE", Always}},
     .hasWindow = false},
    {.kind = "GFD",
     .word = "收",
     .lines = {{Debit, Partner, "应收账款", "ZJE-XJS"},
               {Debit, Methods, {}, "XJS"},
               {Credit, Account, revenue, "ZJE", Always}},
     .hasWindow = false},
    {.kind = "KBD", .word = "付", .lines = refund, .hasWindow = false},
    {.kind = "KFD", .word = "付", .lines = refund, .hasWindow = false},

    // --- stock
    {.kind = "DBD",
     .word = "记帐",
     .lines = {{Debit, Department, "库存商品", stocked, WithAmount, "DR"},
               {Credit, Department, "库存商品", "ZCB-" + unstocked + "DBCB", WithAmount, "DC"},
               {Credit, Account, "主营业务收入 - 商品调拨收入", "ZCE-" + unstocked + "DBCE", WithAmount,
                "DC"}},
     .filter = "QR = 'T'"},
    {.kind = "BSD",
     .word = "记帐",
     .lines = {{Debit, Account, pendingLoss, stocked, Always},
               {Credit, Department, "库存商品", stocked, Always}}},
    {.kind = "BYD",
     .word = "记帐",
     .lines = {{Debit, Department, "库存商品", "ZJE", Always},
               {Credit, Account, pendingLoss, "ZJE", Always}}},
    {.kind = "PDD",
     .word = "记帐",
     .lines = {{Debit, Department, "库存商品", "ZJE", Turned},
               {Credit, Account, pendingLoss, "ZJE", Turned}}},
    {.kind = "TZD",
     .word = "记帐",
     .lines = {{Debit, Account, "主营业务成本", "ZJE", Always},
               {Credit, Department, "库存商品", "ZJE", Always}}},
    {.kind = "ASS",
     .word = "记帐",
     .lines = {{Credit, Account, "其它应付款－组装费用", "FY"},
               {Debit, Department, "库存商品", "FY"},
               {Credit, Account, costOfSales, unstockedCost},
               {Debit, Department, "库存商品", unstockedCost}}},
    {.kind = "LLD",
     .word = "记帐",
     .lines = {{Debit, Account, "生产成本", "ZJE", Always}, {Credit, Account, "原材料", "ZJE", Always}},
     .hasWindow = false},

    // --- settlement
    {.kind = "SKD",
     .word = "收",
     .lines = {{Debit, Methods, {}, {}, Always},
               {Debit, Account, discount, "TJE"},
               {Credit, Partner, "预收账款", "ZJE", WithAmount, {}, advance},
               {Credit, Partner, "应收账款", "YSE", WithAmount, {}, settling},
               {Credit, Partner, "预付账款", "YFE", WithAmount, {}, settling}}},
    {.kind = "FKD",
     .word = "付",
     .lines = {{Debit, Partner, "预付账款", "ZJE", WithAmount, {}, advance},
               {Debit, Partner, "应付账款", "YFE", WithAmount, {}, settling},
               {Debit, Partner, "预收账款", "YSE", WithAmount, {}, settling},
               {Credit, Methods, {}, {}, Always},
               {Credit, Account, discount, "TJE"}}},
    {.kind = "HXD",
     .word = "转",
     .lines = {{Debit, Partner, "预收账款", "ZJE", Always, {}, {"LX", "0"}},
               {Credit, Partner, "应收账款", "ZJE", Always, {}, {"LX", "0"}},
               {Credit, Partner, "预付账款", "ZJE", Always, {}, {"LX", "1"}},
               {Debit, Partner, "应付账款", "ZJE", Always, {}, {"LX", "1"}},
               {Credit, Partner, "应收账款", "ZJE", Always, {}, {"LX", "2"}},
               {Debit, Partner, "应付账款", "ZJE", Always, {}, {"LX", "2"}}},
     .filter = "LX < '3'"}, // the others move an amount within one account
    {.kind = "CZD",
     .word = "收",
     .lines = {{Debit, Methods, {}, {}, Always},
               {Debit, Account, discount, "ZS"},
               {Credit, Partner, "预收账款", "HJ", Always}}},
    {.kind = "SRD",
     .word = "收",
     .lines = {{Debit, Partner, "应收账款", "ZJE-XJS"},
               {Debit, Methods, {}, "XJS"},
               {Credit, Details, {}, "JE", Always}}},
    {.kind = "ZCD",
     .word = "付",
     .lines = {{Debit, Details, {}, "JE", Always},
               {Credit, Partner, "应付账款", "ZJE-XJS"},
               {Credit, Methods, {}, "XJS"}}},
    {.kind = "ZZD",
     .word = "转",
     .lines = {{Debit, Header, {}, "JE", Always, "ZR_"}, {Credit, Header, {}, "JE", Always, "ZC_"}}},
    {.kind = "FSD",
     .word = "付",
     .lines = {{Debit, Details, {}, "DTX", Always}, {Credit, Methods, {}, {}, Always}}},
    {.kind = "TXD",
     .word = "记帐",
     .lines = {{Debit, Header, {}, "ZJE", Always}, {Credit, Details, {}, "XTX", Always}}},
};

} // namespace

const QList<VoucherRule>& voucherRules() {
    return rules;
}

// Null when no rule has exactly this kind. The pointer leads into the table itself, so it stays
// valid while the program runs and must not be deleted.
const VoucherRule* voucherRule(const QString& kind) {
    const auto rule = std::find_if(rules.cbegin(), rules.cend(),
                                   [&](const VoucherRule& rule) { return rule.kind == kind; });
    return rule == rules.cend() ? nullptr : &*rule;
}

// For KBD this gives "SH = 'T' and PZH = '' and (coalesce(ZJE, 0) <> 0 or coalesce(XJS, 0) <> 0)".
// The columns are those of the kind's _ZB table, so the condition belongs in a statement that
// reads this table.
QString unbooked(const VoucherRule& rule) {
    // The filter is joined by "and" without parentheses of its own, so one that contains an "or"
    // would have to bring them.
    QStringList conditions = {"SH = 'T'", "PZH = ''"}, amounts;
    if (!rule.filter.isEmpty())
        conditions << rule.filter;
    // Turns a column of an amount into SQL. For RKD, "N.JE" loses its prefix and becomes the sum
    // of JE over those lines in RKD_MX whose CB is 'N'. The subquery names RKD_ZB in full, so the
    // statement around it must not give that table an alias. Null counts as 0; in a difference, a
    // single null would otherwise make the whole result null and hide the document.
    const auto valueOf = [&](const QString& field) {
        return field.startsWith(unstocked)
                   ? QString(
                         "coalesce((select sum(M.%1) from %2_MX M where M.ID = %2_ZB.ID and M.CB = 'N'), 0)")
                         .arg(field.mid(unstocked.size()), rule.kind)
                   : "coalesce(" + field + ", 0)";
    };
    // The cost lines count too, so a sale with nothing but a ZCB is still found.
    for (const VoucherLine& line : rule.lines + rule.cost) {
        // Details of 50 and -50 leave a header total of 0 but are two entries to book. The amounts
        // gathered so far are dropped, and audit state, voucher number and filter alone decide.
        if (line.to == Details || line.to == Departments) // amounts that may cancel out in the header
            return conditions.join(" and ");
        QStringList values;
        // The columns are tested one by one, not their difference: "YJS-XJS" with 100 and 100
        // comes to 0, yet there is a payment to book.
        for (const QString& field : line.amount.split('-', Qt::SkipEmptyParts))
            values << valueOf(field);
        // Here the difference itself is tested. A BSD with ZJE 100 and goods without stock for 100
        // has 0 left to book and is passed over; with 30 of them, 70 remain and it is found.
        // Rounding keeps a tiny remainder of the subtraction from counting as an amount.
        if (line.amount.contains(unstocked)) // it may be all that there is
            values = {"round(" + values.join(" - ") + ", 4)"};
        for (const QString& value : std::as_const(values))
            amounts << value + " <> 0";
    }
    // Several lines often use the same column; testing it once is enough.
    amounts.removeDuplicates();
    // One amount other than zero suffices. A rule that gets this far needs at least one line with
    // an amount, or the parentheses would be empty and the SQL invalid.
    return conditions.join(" and ") + " and (" + amounts.join(" or ") + ")";
}
