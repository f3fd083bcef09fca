/*
 * Computes a month's depreciation from the asset cards in FA_Info and carries it through
 * FA_Depreciation into the books. The month's rows are generated, follow the cards while
 * unaudited, take in the entered work, are added to the cards by the audit and at last become a
 * voucher. A Depreciation object keeps only its month and reads the tables anew, and perform
 * checks the month's state within the transaction before a step writes. Undoing goes backwards: an
 * existing voucher bars taking back the audit, and the audit bars deletion.
 */
#include "ledger/assets/depreciation.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "ledger/assets/assetcard.h"
#include "ledger/books/vouchers.h"
#include "masterdata/lookup/lists.h"

namespace {

const QString records = "本期固定资产折旧记录";

// The life counts from the asset's entry.
double lifeLeft(const RowView& card) {
    // With a LifeSpan of 60, a LastDepPerid of 12 and an AccDepPerid of 15, only the 3 since the
    // entry are used up and 57 are left.
    return snapped(card.number("LifeSpan") + card.number("LastDepPerid") - card.number("AccDepPerid"));
}
bool hasLifeLeft(const RowView& card) {
    return lifeLeft(card) > 0;
}

// CurWork is set first, since the amounts are read back from the row, which must already hold
// PerValue and OrgValue. The totals start from the given values before the month, so a second call
// replaces the first instead of adding to it. With an OrgValue of 1000, 990 before and a computed
// 20, the month gets 10 and RemainderValue ends at 0.
void addUp(const Row& row, const QVariant& work, double workBefore, double valueBefore) {
    row.set("CurWork", work);
    row.set("AccDepPerid", workBefore + row.number("CurWork"));
    // Rounded up, the amounts of a whole life can come to more than the asset has cost.
    row.set("CurDepValue", std::min(RoundMoney(row.number("PerValue") * row.number("CurWork")),
                                    snapped(row.number("OrgValue") - valueBefore)));
    row.set("AccDepValue", valueBefore + row.number("CurDepValue"));
    row.set("RemainderValue", row.number("OrgValue") - row.number("AccDepValue"));
}

void describe(const Row& row, const RowView& card) {
    row.set("FaCode", card.value("Code"));
    row.set("FaName", card.value("Name"));
    row.set("AddDate", FormDM->BusinessDate);
    row.copyFrom(card, {"Specs",    "Factory",       "Unit",          "TypeCode",      "TypeName",
                        "UseDept",  "UseState",      "Locat",         "Remark",        "DepMode",
                        "OrgValue", "LifeSpan",      "PerRate",       "PerValue",      "WorkUnit",
                        "NetValue", "AccDepSubCode", "AccDepSubName", "DepExpSubCode", "DepExpSubName"});
    // By periods the month is one unit and the amounts are complete at once. Otherwise CurWork
    // stays empty until it is entered, and the card's totals are kept as LastWork and LastDepValue
    // for addUp to start from.
    if (card.text("DepMode") == byPeriods)
        return addUp(row, 1, card.number("AccDepPerid"), card.number("AccDepValue"));
    row.set("LastWork", card.value("AccDepPerid"));
    row.set("LastDepValue", card.value("AccDepValue"));
}

// As it would be generated today, with the work that was entered.
Dataset generatedAnew(const RowView& row, const RowView& card) {
    Dataset rows = Dataset::ofTable("FA_Depreciation");
    const Row now = rows.append();
    now.set("Period", row.value("Period"));
    describe(now, card);
    // The row's own mode is tested too: after a change from periods to work, its CurWork of 1 was
    // not entered and must not be taken for work. Entered work that exceeds the life now left is
    // dropped, and the row waits for a new entry.
    const bool wasEntered = row.text("DepMode") == byWork && !row.isEmpty("CurWork");
    if (card.text("DepMode") == byWork && wasEntered && row.number("CurWork") <= lifeLeft(card))
        addUp(now, row.value("CurWork"), now.number("LastWork"), now.number("LastDepValue"));
    return rows;
}

// The card may have been corrected, retired or depreciated for another month since.
bool fitsCard(const RowView& row, const RowView& card) {
    const Dataset anew = generatedAnew(row, card);
    // Only what bears on amounts and accounts is compared; a new name or department alone doesn't
    // make a row unfit.
    const QStringList fields = {"DepMode",     "OrgValue",    "PerValue",      "LastWork",     "LastDepValue",
                                "CurDepValue", "AccDepValue", "AccDepSubCode", "DepExpSubCode"};
    return card.text("InState") == "在册" && hasLifeLeft(card) &&
           std::ranges::all_of(
               fields, [&](const QString& field) { return anew.at(0).value(field) == row.value(field); });
}

} // namespace

Depreciation::Depreciation(const QDate& day)
    : first_(day.year(), day.month(), 1), period_(day.toString("yyyyMM")) {}

Dataset Depreciation::stored() const {
    Dataset rows;
    rows.open(*FormDM->MainConnection, "FA_Depreciation", "Period = ?", {period_}, "UseDept, FaCode");
    return rows;
}

void Depreciation::require(Step step) const {
    if (step == Generate || step == Audit)
        requireBegun(first_);
    const Dataset rows = stored();
    const auto refuseIf = [](bool condition, const QString& text) {
        if (condition)
            throw Failure(text);
    };
    if (step == Generate)
        return refuseIf(!rows.isEmpty(), "本期折旧已经生成，不能再生成！");
    refuseIf(rows.isEmpty(), records + "还没有生成！");
    // The first row speaks for the month. It counts as booked only while a voucher with its number
    // exists, so a number alone doesn't stop a new voucher.
    const bool audited = rows.at(0).flag("Audit"),
               booked = RecordExists("JZPZ_ZB", "ID", rows.at(0).text("VoucherNumber"));
    refuseIf(step == RemoveAll && audited, records + "已审核，不能删除！");
    refuseIf(step == RemoveRow && audited, "当前行固定资产折旧记录已审核，不能删除！");
    refuseIf(step == Audit && audited, records + "已审核，不能重复审核！");
    refuseIf(step == Unaudit && !audited, records + "还没有审核，不能取消审核！");
    refuseIf(step == Unaudit && booked, records + "已经生成凭证，不能取消审核！");
    refuseIf(step == Book && !audited, records + "还没有审核，不能生成凭证！");
    refuseIf(step == Book && booked, records + "已生成凭证，不能重复生成凭证！");
}

void Depreciation::perform(Step step, const std::function<void(Transaction&)>& work) const {
    changeBooks([&](Transaction& transaction) {
        require(step);
        // These two steps change the cards' totals, so they alone also need the month open.
        if (step == Audit || step == Unaudit)
            requireOpenMonth(transaction, first_);
        work(transaction);
    });
}

Dataset Depreciation::cards(const Condition& which) const {
    Dataset cards;
    // An asset entered on 15 March has no row for March and gets its first in April. The
    // parentheses keep an "or" in the given condition from escaping the other two.
    cards.open(*FormDM->MainConnection, "FA_Info", "InDate < ? and DepMode <> ? and (" + which.sql + ")",
               QVariantList{first_, notDepreciated} + which.values, "Code");
    cards.setFilter(hasLifeLeft);
    return cards;
}

void Depreciation::generate() const {
    perform(Generate, [&](Transaction& transaction) {
        const Dataset cards = depreciatedCards();
        Dataset rows = Dataset::ofTable("FA_Depreciation");
        for (int i = 0; i < cards.count(); ++i) {
            const Row row = rows.append();
            row.set("Period", period_);
            describe(row, cards.at(i));
        }
        rows.apply(transaction);
    });
}

void Depreciation::renew() const {
    // Run once to see whether anything differs, without opening a transaction, and again inside
    // it, so that what is written rests on the data of that moment.
    const auto renewed = [this] {
        const Dataset cards = depreciatedCards();
        Dataset rows = stored();
        for (int i = rows.count() - 1; i >= 0; --i) {
            const Row row = rows.at(i);
            const RowView card = cards.find({{"Code", row.text("FaCode")}});
            // The audit has already added this row to its card; computed anew from that card, the
            // month would count twice.
            if (row.flag("Audit"))
                continue;
            if (!card)
                rows.remove(row);
            else if (!fitsCard(row, card))
                row.copyFrom(generatedAnew(row, card).at(0));
        }
        return rows;
    };
    if (renewed().hasChanges())
        changeBooks([&](Transaction& transaction) { renewed().apply(transaction); });
}

QStringList Depreciation::leftOut() const {
    // Assets retired after the month still count: for March, a CutDate of 10 April is included and
    // one of 20 March isn't, unless InState is 在册.
    const Dataset rows = stored(), inUse = cards({"InState = '在册' or CutDate >= ?", {first_.addMonths(1)}});
    QStringList assets;
    for (int i = 0; i < inUse.count(); ++i)
        if (const RowView row = rows.find({{"FaCode", inUse.at(i).text("Code")}});
            !row || row.isEmpty("CurWork"))
            assets << inUse.at(i).text("Code") + " " + inUse.at(i).text("Name");
    return assets;
}

bool Depreciation::isMissingInBooks() const {
    const Dataset rows = stored();
    const bool hasAmount = rows.sum("CurDepValue") != 0;
    // Before the audit, an asset left out is enough to make the month missing, even without an
    // amount; after it, only an amount without an existing voucher is. A month with nothing to
    // depreciate isn't missing.
    if (rows.isEmpty() || !rows.at(0).flag("Audit"))
        return hasAmount || !leftOut().isEmpty();
    return hasAmount && !RecordExists("JZPZ_ZB", "ID", rows.at(0).text("VoucherNumber"));
}

void Depreciation::removeAll() const {
    perform(RemoveAll, [&](Transaction& transaction) {
        transaction.database().execute("delete from FA_Depreciation where Period = ?", {period_});
    });
}

void Depreciation::removeRow(const QString& asset) const {
    perform(RemoveRow, [&](Transaction& transaction) {
        transaction.database().execute("delete from FA_Depreciation where Period = ? and FaCode = ?",
                                       {period_, asset});
    });
}

void Depreciation::post(Step step) const {
    const int sign = step == Audit ? 1 : -1;
    perform(step, [&](Transaction& transaction) {
        Dataset cards, rows = stored();
        cards.open(transaction.database(), "FA_Info");
        for (int i = 0; i < rows.count(); ++i) {
            const Row row = rows.at(i);
            row.set("Audit", step == Audit);
            row.set("AuditMan", step == Audit ? FormDM->UserName : QString());
            const Row card = cards.find({{"Code", row.text("FaCode")}});
            if (!card)
                continue;
            if (step == Unaudit &&
                card.text("InState") != "在册") // its reduction took all of it off the books
                throw Failure(QString("固定资产[%1 %2]已退役，取消审核前，请先删除其减少记录！")
                                  .arg(card.text("Code"), card.text("Name")));
            // This refusal and the one above come before the first apply, so neither table has
            // been written when one is thrown.
            if (step == Audit && !fitsCard(row, card))
                throw Failure(QString("固定资产[%1 %2]在生成折旧后已变动，请核对后重新审核！")
                                  .arg(card.text("Code"), card.text("Name")));
            // The audit takes an AccDepPerid of 14 with a CurWork of 1 to 15, and taking it back
            // returns to 14.
            card.set("AccDepPerid", card.number("AccDepPerid") + sign * row.number("CurWork"));
            card.set("AccDepValue", card.number("AccDepValue") + sign * row.number("CurDepValue"));
            card.set("RemainderValue", card.number("OrgValue") - card.number("AccDepValue"));
        }
        cards.apply(transaction);
        rows.apply(transaction);
    });
}

QString Depreciation::makeVoucher() const {
    QString number;
    perform(Book, [&](Transaction& transaction) {
        Dataset rows = stored();
        rows.setFilter([](const RowView& row) { return row.number("CurDepValue") != 0; });
        if (rows.isEmpty())
            throw Failure("本期没有折旧金额，不需要生成凭证！");
        const QDate day = closingDay(first_);
        number = VoucherNumbers(VoucherWriter::Depreciation, day).next();
        NewVouchers vouchers;
        vouchers.addUnaudited(number, day);
        // One pass for each account: rows of 100 and 50 give lines of 100 and 50 under JFJE and
        // then the same under DFJE, so both sides come to 150.
        for (const auto& [account, side] : {std::pair("DepExpSubCode", "JFJE"), {"AccDepSubCode", "DFJE"}})
            for (int i = 0; i < rows.count(); ++i) {
                const Row line = vouchers.addLine("计提固定资产折旧");
                setAccount(line, requiredAccountOfCode(rows.at(i).text(account)));
                line.set(side, rows.at(i).number("CurDepValue"));
            }
        vouchers.store(transaction);
        // Stamps all rows of the period, also those filtered out above, since require looks at
        // whichever row comes first.
        transaction.database().execute(
            "update FA_Depreciation set VoucherWord = '记', VoucherNumber = ? where Period = ?",
            {number, period_});
    });
    return number;
}

void Depreciation::discardUnlessAudited(const QString& voucher) {
    changeBooks([&](Transaction& transaction) {
        lockedVoucher(transaction, voucher);
        // A voucher whose SH isn't F stays, so this can be called whatever has become of it.
        deleteVouchers(transaction, {"ID = ? and SH = 'F'", {voucher}});
    });
}

bool Depreciation::waitsForAudit(const QString& voucher) {
    return FormDM->MainConnection->value("select SH from JZPZ_ZB where ID = ?", {voucher}) == "F";
}

void Depreciation::enterWork(const Row& row, const QVariant& work) {
    if (row.flag("Audit"))
        throw Failure(records + "已审核，不能修改！");
    Dataset card;
    card.open(*FormDM->MainConnection, "FA_Info", "Code = ?", {row.text("FaCode")});
    const double left = card.isEmpty() ? 0 : lifeLeft(card.at(0));
    if (work.toDouble() > left)
        throw Failure("[" + row.column("CurWork").caption + "]不能大于剩余的工作量" +
                      FormatNumber(2, left, true) + "！");
    addUp(row, work, row.number("LastWork"), row.number("LastDepValue"));
}

void Depreciation::saveWork(Dataset& rows) const {
    if (!rows.hasChanges())
        return;
    changeBooks([&](Transaction& transaction) {
        // Asks the table and not the given rows, whose Audit flags date from when they were
        // loaded.
        if (stored().find({{"Audit", "T"}}))
            throw Failure(records + "已审核，不能修改！");
        rows.apply(transaction);
    });
}
