/*
 * Turns the account set's options into its current month and refuses dates that don't suit it.
 * storedPeriod does the reading, either plainly or with a row lock; the lock holds the month still
 * until the caller's transaction ends. The require functions return silently when a date is
 * acceptable and throw a Failure with the text for the user otherwise.
 */
#include "core/rules/accountingperiod.h"

#include "core/rules/context.h"

static std::optional<Period> storedPeriod(Database& database, const QString& lock) {
    const Dataset options = database.select("select QYBJ, QYND, DQYF from GG_XTBL" + lock, {}, "GG_XTBL");
    if (options.isEmpty() || !options.at(0).flag("QYBJ"))
        return std::nullopt;
    const QDate first(options.at(0).integer("QYND"), options.at(0).integer("DQYF"), 1);
    if (!first.isValid())
        throw Failure("请先在[帐套选项]中设置[会计年度]和[当前会计期间]！");
    // Year 2024 and month 2 give 1 to 29 February, as the last day is found from the next month's
    // first.
    return Period{first, first.addMonths(1).addDays(-1)};
}

std::optional<Period> accountingPeriod() {
    return storedPeriod(*FormDM->MainConnection, {});
}

std::optional<Period> lockedPeriod(Transaction& transaction) {
    return storedPeriod(transaction.database(), transaction.database().forUpdate());
}

void requireOrder(const Period& period) {
    if (period.from > period.to)
        throw Failure("[日期范围]的开始日期不能晚于结束日期！");
}

void requireWithin(const std::optional<Period>& month, const QDate& day, const QString& caption) {
    if (!month || (day >= month->from && day <= month->to))
        return;
    const QString refusal = QString("当前会计期间是%1。\n\n[%2]应该介于%3至%4之间。")
                                .arg(month->from.toString("yyyy年M月"), caption,
                                     month->from.toString(Qt::ISODate), month->to.toString(Qt::ISODate));
    // A null date sorts before every valid one, so an empty box is refused above; it isn't an
    // earlier month, though, and gets no hint.
    const bool isEarlier = day.isValid() && day < month->from;
    throw Failure(refusal +
                  (isEarlier ? "\n\n要回到以前的会计期间，请在[结转损益]中取消上期损益结转。" : ""));
}

void requireOpenMonth(Transaction& transaction, const QDate& day) {
    // The lock comes before the search for a closing voucher, so that none is made in between.
    const auto month = lockedPeriod(transaction);
    // SSNY has the month without a leading zero: March 2024 is 20243, December 202412.
    const QString closing = "select 1 from JZPZ_ZB where DJLX = 'JZ' and SSNY = ? limit 1";
    // The options can be set back by hand, but not what was carried forward.
    if ((month && day < month->from) ||
        transaction.database().value(closing, {day.toString("yyyyM")}).isValid())
        throw Failure(QString("%1的损益已经结转，不能再记入或取消该月的收入和费用！\n\n请先在[结转损益]"
                              "中取消%1的损益结转。")
                          .arg(day.toString("yyyy年M月")));
}
