/*
 * Asks the account set what a change of option would meet or cause, and converts stored purchase
 * prices. The functions that return text return an empty one if nothing stands in the way. They
 * read through the main connection, while convertPurchasePrices() uses the database it is given,
 * so that it can be part of the caller's transaction.
 */
#include "shell/optionrules.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "ledger/books/carryforward.h"
#include "masterdata/lookup/decimals.h"

// The finding opens the refusal; an empty one means that the change may pass.
static QString decimalsRefusal(const QString& option, int decimals, const QString& finer) {
    return finer.isEmpty() ? QString() : QString("%1，[%2]不能改为%3！").arg(finer, option).arg(decimals);
}

QString priceDecimalsRefusal(int decimals) {
    return decimalsRefusal("单价小数位数", decimals, finerPrice(*FormDM->MainConnection, decimals));
}

QString quantityDecimalsRefusal(int decimals) {
    return decimalsRefusal("数量小数位数", decimals, finerQuantity(*FormDM->MainConnection, decimals));
}

QString currentMonthRefusal(const QDate& first) {
    if (isClosed(first))
        return QString("%1的损益已经结转！\n\n请用[结转损益]中的[取消上期损益结转]回到该会计期间。")
            .arg(first.toString("yyyy年M月"));
    const std::optional<QDate> open = unclosedMonth(first);
    return open
               ? QString(
                     "%1的损益还没有结转，[当前会计期间]不能晚于该月！\n\n请用[结转损益]进入下一个会计期间。")
                     .arg(open->toString("yyyy年M月"))
               : QString();
}

// Shows the cheapest active drug that rounding would alter: with 1 decimal, a price of 12.58 would
// be charged as 12.6.
QString amountDecimalsQuestion(int decimals) {
    const Dataset found =
        FormDM->MainConnection->select(QString("select MC, JLDW, LSJ from BM_YP where QY_FLAG = 'T' and LSJ "
                                               "<> round(LSJ, %1) order by LSJ limit 1")
                                           .arg(decimals),
                                       {}, "BM_YP");
    if (found.isEmpty())
        return {};
    const RowView drug = found.at(0);
    return QString("1%1[%2]的售价是%3元，销售时将按%4元收款。\n\n您确信要修改[销售金额小数位数]吗?")
        .arg(drug.text("JLDW"), drug.text("MC"), ShortestNumber(drug.number("LSJ")),
             ShortestNumber(RoundDecimals(decimals, drug.number("LSJ"))));
}

// Compares the rounded sums under the present and the new options and stops at the first drug that
// differs. At 13% a price of 10 costs 11.3 if tax is added, and 10 if the field ends in _HS. A
// drug's own rate goes before the usual one.
QString sellingPriceQuestion(const QString& trackedPrice, double usualTaxRate) {
    const auto paid = [](const RowView& drug, const QString& tracked, double usualRate) {
        const double rate = drug.number("RT") == 0 ? usualRate : drug.number("RT");
        return RoundDecimals(FormDM->AmountDecimals,
                             drug.number("LSJ") * (tracked.endsWith("_HS") ? 1 : 1 + rate / 100));
    };
    const Dataset drugs = FormDM->MainConnection->select(
        "select MC, JLDW, LSJ, RT from BM_YP where QY_FLAG = 'T' and LSJ > 0 order by BM", {}, "BM_YP");
    for (int i = 0; i < drugs.count(); ++i) {
        const RowView drug = drugs.at(i);
        const double now = paid(drug, FormDM->SalesPriceField, FormDM->DefaultTaxRate);
        const double later = paid(drug, trackedPrice, usualTaxRate);
        if (now != later)
            return QString(
                       "1%1[%2]现在收款%3元，修改[售价跟踪方式]或[默认税率]后将收款%4元。\n\n您确信要修改吗?")
                .arg(drug.text("JLDW"), drug.text("MC"), ShortestNumber(now), ShortestNumber(later));
    }
    return {};
}

// An SQL factor for each drug; the plain "1" also tells the caller that tax is included.
static QString taxedBy(const PaidPrice& price) {
    return price.field.endsWith("_HS")
               ? QString("1")
               : QString("(1 + case when coalesce(RT, 0) = 0 then %1 else RT end / 100.0)")
                     .arg(price.usualTaxRate);
}

void convertPurchasePrices(Database& database, const PaidPrice& from, const PaidPrice& to) {
    const QString before = taxedBy(from), now = taxedBy(to);
    if (before == now)
        return;
    // If tax is added both before and after, only the usual rate differs, and drugs with a rate of
    // their own keep their price. From 13% to 9%, 10 becomes 10 * 1.13 / 1.09 = 10.367.
    const bool isOnlyRate = before != "1" && now != "1";
    // With all decimals, or going back would offer another price. What was never received is offered at JJ,
    // which stays: it is what goods cost that are there already.
    database.execute(QString("update BM_YP set GZJ = round(coalesce(nullif(GZJ, 0), JJ) * %1 / %2, 4) "
                             "where coalesce(nullif(GZJ, 0), JJ) <> 0%3")
                         .arg(before, now, isOnlyRate ? " and coalesce(RT, 0) = 0" : ""));
}
