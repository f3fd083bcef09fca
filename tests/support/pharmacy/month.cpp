/*
 * Plays a month of business in an account set, day by day, and keeps the books for it. The
 * constructor shuffles the month's business into a queue, workDay takes a day's share from it, and
 * refusals are noted without stopping the month. prepare has to come before the first day; book,
 * withdrawAll and close then make, take back and complete the vouchers.
 */
#include "tests/support/pharmacy/month.h"

#include "core/rules/context.h"
#include "demonstration/story.h"
#include "ledger/books/carryforward.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"

void SimulatedMonth::prepare() {
    openPharmacy(first());
    FormDM->MainConnection->execute("update GG_XTBL set QYBJ = 'T', QYND = ?, QYYF = ?, DQYF = ?",
                                    {first().year(), first().month(), first().month()});
    FormDM->LoadOptions();
}

SimulatedMonth::SimulatedMonth(quint32 seed) : hands_(seed) {
    for (const Business& business : allBusiness())
        for (int i = 0; i < business.timesAMonth; ++i)
            ahead_.insert(hands_.any(0, int(ahead_.size())), &business);
    // Whatever chance has undone, the month ends with one of each kind.
    for (const Business& business : allBusiness())
        if (business.name != "undo")
            ahead_ << &business;
}

void SimulatedMonth::work(const Business& business, const QTime& time) {
    actAs(AdministratorCode, QDateTime(day_, time), [&] {
        if (const QString refusal = hands_.attempt(business.run); !refusal.isEmpty())
            refusals << day_.toString("MM-dd ") + business.name + ": " + refusal;
    });
}

QDate SimulatedMonth::workDay() {
    // From the middle of the month on, transfers are under way until their target accepts them.
    if (day_.day() == 16)
        FormDM->MainConnection->execute("update GG_XTBL set QR_DBD = 'T'");
    QTime time(8, 0);
    // The rest is shared over the days that remain, today included: 70 pieces over three days make
    // 23, 23 and 24. The last day divides by 1 and so empties the queue.
    for (auto left = ahead_.size() / (day_.daysTo(last()) + 1); left > 0; --left)
        work(*ahead_.takeFirst(), time = time.addSecs(hands_.any(60, 3600)));
    if (!undoesEarlierDays)
        hands_.closeAll();
    return std::exchange(day_, day_.addDays(1));
}

void SimulatedMonth::workAllDays() {
    while (!isOver())
        workDay();
}

void SimulatedMonth::book(const QDate& day, const std::function<bool()>& isChosen) {
    actAs(AdministratorCode, QDateTime(day, QTime(23, 30)), [&] {
        // One counter for all kinds, so that their vouchers are numbered on from each other.
        VoucherNumbers numbers(VoucherWriter::Generator, day);
        const Dataset kinds = voucherKinds();
        for (int i = 0; i < kinds.count(); ++i)
            if (isChosen())
                makeVouchers(*voucherRule(kinds.at(i).text("ShortName")), kinds.at(i).text("FullName"), day,
                             numbers);
    });
}

void SimulatedMonth::withdrawAll() {
    // The last day is asked for again after each pass, so the loop ends only because the rules
    // leave no voucher on the day they withdrew.
    for (QDate day = lastVoucherDay(); day.isValid(); day = lastVoucherDay())
        for (const VoucherRule& rule : voucherRules())
            withdrawVouchers(rule, day);
}

void SimulatedMonth::close() {
    // Booked first, so that these vouchers exist when the month is carried forward.
    book(last());
    actAs(AdministratorCode, QDateTime(last(), QTime(23, 30)), [] {
        carryForward({first(), last()}, "转", "结转损益");
    });
}
