/*
 * Keeps the card of a fixed asset in step with its change record, its attachments and its voucher.
 * open() loads a card or begins a new one, enter() takes each value after asking mayChange(), and
 * store() writes everything in one transaction for both save() and makeVoucher(), which differ in
 * how they treat the voucher. Besides the card being edited, one copy shows how it was read, to
 * notice changes by other users, and another how it was first presented, to notice unsaved input.
 * Saving and removing need an open card.
 */
#include "ledger/assets/assetcard.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "ledger/books/vouchers.h"
#include "masterdata/lookup/lists.h"

namespace {

// What depreciation is computed from, and where the books have the asset. Its expense may go elsewhere from
// now on, as the asset may.
const QStringList basis = {"InDate",   "AddMode",  "OrgValue", "LastDepValue", "LastDepPerid", "DepMode",
                           "LifeSpan", "NetValue", "WorkUnit", "FaSubCode",    "AccDepSubCode"};

// Comes back empty when there is no such asset. load() and requireUnchanged() both read through
// here, so that their rows can be compared column by column.
Dataset storedCard(Database& database, const QString& code) {
    Dataset card;
    card.open(database, "FA_Info", "Code = ?", {code});
    return card;
}

// What the voucher of a change books, by the fields of the change.
struct BookedLine {
    // The account and the amount are fields of FA_Change; the side is a column of the voucher
    // line, JFJE for debit or DFJE for credit.
    QString account, side, amount;
};
// An addition debits the asset and credits the depreciation it brought along; a reduction does the
// reverse. An asset of 10000 with 4000 depreciated is retired with a credit of 10000 and a debit
// of 4000. The remaining 6000 is left for the accountant to book.
QList<BookedLine> bookedLines(bool isReduction) {
    if (isReduction)
        return {{"FaSubCode", "DFJE", "OrgValueCredit"}, {"AccDepSubCode", "JFJE", "AccDepCredit"}};
    return {{"FaSubCode", "JFJE", "OrgValueDedit"}, {"AccDepSubCode", "DFJE", "AccDepDedit"}};
}

// Whether its voucher has to change, too. Else a draft stays as the accountant has completed it.
bool isBookedOtherwise(const RowView& change, bool isReduction) {
    // Compares what describeChange() has just set with what the database holds, so it has to be
    // asked before the change is applied.
    const auto isChanged = [&](const QString& field) { return change.value(field) != change.stored(field); };
    return isChanged("ChangeDate") ||
           std::ranges::any_of(bookedLines(isReduction), [&](const BookedLine& line) {
               return isChanged(line.account) || isChanged(line.amount);
           });
}

// Finds it by the account that the asset had so far, or by its amount: the accountant may have chosen another
// account, or moved it to the other side. While the voucher was audited, both may have changed; but the asset
// itself is always the first on its side.
void renewLine(Dataset& lines, const RowView& header, const QString& summary, const RowView& change,
               const BookedLine& booked) {
    // First the account last stored is looked for, not the new one, since the line still carries
    // the old account when the card has just got another.
    const double amount = change.number(booked.amount);
    Row line = lines.find({{"KMBM", change.stored(booked.account)}});
    // A stored amount of 0 is no clue: it could match a line that has nothing on this side.
    if (!line && change.stored(booked.amount).toDouble() != 0)
        line = lines.find({{booked.side, change.stored(booked.amount)}});
    // The last resort is for the asset's own account alone. Accumulated depreciation has no fixed
    // place among the lines, so a guess could overwrite a line of the accountant.
    for (int i = 0; !line && booked.account == "FaSubCode" && i < lines.count(); ++i)
        if (lines.at(i).number(booked.side) != 0)
            line = lines.at(i);
    // Nothing to book means no line: an asset entered without earlier depreciation has none for
    // it, and an existing one goes when the amount becomes 0.
    if (amount == 0) {
        if (line)
            lines.remove(line);
        return;
    }
    if (!line) {
        const int last = lines.isEmpty() ? 0 : lines.at(lines.count() - 1).integer("XH");
        line = lines.append();
        line.set("ID", header.value("ID"));
        line.set("XH", last + 1);
        line.set("ZY", summary);
    }
    // An existing line keeps the side on which the accountant has put it. A new line has neither
    // amount yet and takes the side given by the booking.
    const bool isCredit = line.number("DFJE") != 0, isDebit = line.number("JFJE") != 0;
    line.set(isCredit ? "DFJE" : isDebit ? "JFJE" : booked.side, amount);
    setAccount(line, requiredAccountOfCode(change.text(booked.account)));
}

} // namespace

QString AssetCard::actionText() const {
    return action == Add ? "增加" : action == Reduce ? "减少" : "修改";
}

void AssetCard::load(const QString& code) {
    // asRead_ remains as the database had it, and is empty for an unknown code. requireUnchanged()
    // compares with it later.
    card = asRead_ = storedCard(*FormDM->MainConnection, code);
    if (isOpen())
        card.setCurrent(card.at(0));
    // The order by SN lets appendAttachment() take the highest number from the last line.
    attachments.open(*FormDM->MainConnection, "FA_Attachment", "FaCode = ?", {code}, "SN");
    opened_ = card;
}

void AssetCard::open(const QString& code) {
    load(code);
    // Adding needs an unused code, the other actions an existing one. Reducing also needs an asset
    // without a CutMode, while Edit accepts a retired one and then deals with its reduction.
    const QString fault = action == Add                                   ? (isOpen() ? "已存在" : "")
                          : !isOpen()                                     ? "不存在"
                          : action == Reduce && !row().isEmpty("CutMode") ? "已退役"
                                                                          : "";
    if (!fault.isEmpty()) {
        // Closed before the throw, so that a refused asset doesn't stay behind as the open card.
        close();
        throw Failure("该[固定资产编号]" + fault + "！");
    }
    if (action == Add) {
        // The new row must already have the InState "在册" by default. Otherwise isReduction() would
        // take it for a retired asset, and enter() would refuse the values below.
        card.setCurrent(card.append());
        card.current().set("Code", code);
        enter("TypeCode", category_);
        enter("InDate", FormDM->BusinessDate);
        enter("UseDate", FormDM->BusinessDate);
    } else if (action == Reduce) {
        enter("CutDate", FormDM->BusinessDate);
    }
    // Taken again after the defaults, so that they don't count as unsaved input. asRead_ is left
    // without them, as nothing is stored yet.
    opened_ = card;
}

void AssetCard::close() {
    card.close();
    attachments.close();
}

// Under Edit the state of the card decides: a retired asset is handled by its reduction, any other
// by its addition.
bool AssetCard::isReduction() const {
    return action == Reduce || (isOpen() && row().text("InState") != "在册");
}

// The Last fields hold what was depreciated before the entry, the Acc fields the total. With 1200
// brought along and 1300 in total, 100 has been depreciated here since.
bool AssetCard::isDepreciated() const {
    return row().number("AccDepValue") > row().number("LastDepValue") ||
           row().number("AccDepPerid") > row().number("LastDepPerid");
}

// The prefix "Cut" divides the fields: a reduction opens only those, an addition only the others.
// Of the latter, the ones in basis are locked once depreciation has begun, because past amounts
// were computed from them.
bool AssetCard::mayChange(const QString& field) const {
    if (!isOpen() || isReduction() != field.startsWith("Cut"))
        return false;
    return !basis.contains(field) || !isDepreciated();
}

QString AssetCard::lifeCaption() const {
    return isOpen() && row().text("DepMode") == byWork ? "从入账日期起预计使用工作量"
                                                       : "从入账日期起预计使用期间数";
}

void AssetCard::enter(const QString& field, const QVariant& value) {
    const Column& column = card.column(field);
    const QString caption = field == "LifeSpan" ? lifeCaption() : column.caption;
    // Refused before anything is set, so the card stays as it was.
    if (!mayChange(field))
        throw Failure("[" + caption + "]不能修改！");
    card.current().set(field, value);
    if (field == "TypeCode")
        category_ = value.toString();
    // A number that may still be entered after depreciation has begun must not get here, as
    // recalculate() sets the accumulated depreciation back to its initial value. The list in basis
    // keeps such fields out.
    if (column.isNumber() || field == "DepMode")
        recalculate();
}

// Only while nothing has been depreciated since the entry.
void AssetCard::recalculate() {
    // With an original value of 10000, 1000 depreciated before, a salvage of 500 and 60 periods,
    // the remainder is 9000 and 8500 are spread: 141.67 per period, which is a PerRate of about
    // 1.67, and the NetRate is 5.
    const Row asset = card.current();
    const double original = asset.number("OrgValue"), salvage = asset.number("NetValue"),
                 life = asset.number("LifeSpan");
    asset.set("AccDepPerid", asset.number("LastDepPerid"));
    asset.set("AccDepValue", asset.number("LastDepValue"));
    asset.set("RemainderValue", original - asset.number("AccDepValue"));
    const double spread = snapped(asset.number("RemainderValue") - salvage);
    // Both conditions guard a division below. Without a life, or with nothing left above the
    // salvage value, the amount and the rate per period are left empty.
    const bool isSpread = life > 0 && spread > 0;
    // By work the share is tiny: 8500 over 300000 kilometres is 0.0283 each, which two decimals
    // would turn into 0.03.
    const int decimals = asset.text("DepMode") == byWork ? perValueDecimals : 2;
    asset.set("PerValue", isSpread ? RoundDecimals(decimals, spread / life) : QVariant());
    asset.set("PerRate", isSpread ? RoundMoney(asset.number("PerValue") / spread * 100) : QVariant());
    asset.set("NetRate", original != 0 ? RoundMoney(salvage / original * 100) : QVariant());
}

Row AssetCard::appendAttachment() {
    const int last = attachments.isEmpty() ? 0 : attachments.at(attachments.count() - 1).integer("SN");
    const Row line = attachments.append();
    line.set("FaCode", code());
    line.set("SN", last + 1);
    return line;
}

// Stops at the first missing field and names it in the CheckFailure, by which the form finds the
// box to go to.
void AssetCard::check() const {
    using Needed = QList<std::pair<QString, QString>>;
    Needed needed = {{"CutMode", "减少方式"}, {"CutDate", "减少日期"}};
    if (!isReduction()) {
        needed = {{"TypeCode", "资产类别"}, {"AddMode", "增加方式"},       {"UseState", "使用情况"},
                  {"UseDept", "使用部门"},  {"FaSubCode", "固定资产科目"}, {"InDate", "入账日期"},
                  {"DepMode", "折旧类型"}};
        // An asset that isn't depreciated may do without an original value and a life span.
        if (row().text("DepMode") != notDepreciated)
            needed += Needed{{"AccDepSubCode", "固累计折旧科目"},
                             {"DepExpSubCode", "折旧费用科目"},
                             {"OrgValue", "原值"},
                             {"LifeSpan", lifeCaption()}};
    }
    for (const auto& [field, caption] : std::as_const(needed))
        if (card.column(field).isNumber() ? row().number(field) == 0 : row().isEmpty(field))
            throw CheckFailure("还没有填写[" + caption + "]呢！", field);
}

// Reads the card anew within the transaction that is going to write it. For a new asset asRead_ is
// empty, so a row found now means that someone else has taken the code meanwhile.
void AssetCard::requireUnchanged(Database& database) const {
    if (!storedCard(database, code()).sameRows(asRead_))
        throw Failure(asRead_.isEmpty() ? "该[固定资产编号]已存在！"
                                        : "该固定资产已被其他用户修改或计提折旧，请重新打开！");
}

// An asset has one change for its addition and one for its reduction. ChangeType reads like
// "增加:购入", and only the part before the colon is compared, since the mode may just have been
// altered on the card.
Dataset AssetCard::storedChange(Database& database) const {
    Dataset change;
    change.open(database, "FA_Change", "FaCode = ? and ChangeType like ?", {code(), changeKind() + "%"});
    return change;
}

void AssetCard::describeChange(const Row& change) const {
    change.set("FaCode", code());
    change.set("FaName", row().value("Name"));
    change.set("ChangeType", changeKind() + ":" + changeMode());
    change.copyFrom(row(),
                    {"Specs", "Factory", "Unit", "TypeCode", "TypeName", "Locat", "Remark", "FaSubCode",
                     "FaSubName", "AccDepSubCode", "AccDepSubName", "DepExpSubCode", "DepExpSubName"});
    // A reduction takes out all depreciation accumulated so far; an addition books only what the
    // asset brought along, as later depreciation is no part of it.
    if (isReduction()) {
        change.set("ChangeDate", row().value("CutDate"));
        change.set("OrgValueCredit", row().value("OrgValue"));
        change.set("AccDepCredit", row().value("AccDepValue"));
    } else {
        change.set("ChangeDate", row().value("InDate"));
        change.set("OrgValueDedit", row().value("OrgValue"));
        change.set("AccDepDedit", row().value("LastDepValue"));
        change.copyFrom(row(), {"UseState", "UseDept", "DepMode", "LifeSpan", "NetValue"});
    }
}

void AssetCard::store(const std::function<void(Transaction&, const Row&)>& more) {
    check();
    // Runs backwards, as removing a line moves those after it.
    for (int i = attachments.count() - 1; i >= 0; --i)
        if (const Row line = attachments.at(i); line.isEmpty("Name") && line.isEmpty("Specs") &&
                                                line.isEmpty("Remark") && line.number("Moneys") == 0)
            attachments.remove(line); // added, and left empty
    if (isReduction())
        card.current().set("InState", "退役");
    else if (const QString category = LookupName("FA_Type", row().text("TypeCode")); !category.isEmpty())
        card.current().set("TypeName", category);
    changeBooks([&](Transaction& transaction) {
        // Comes first, so that nothing is written over another user's change.
        requireUnchanged(transaction.database());
        Dataset changes = storedChange(transaction.database());
        const Row change = changes.isEmpty() ? changes.append() : changes.at(0);
        describeChange(change);
        // Must run before the change is applied: save() still needs its stored values to compare
        // with, and writeVoucher() puts the voucher's number into it, which is then stored along
        // with the rest.
        more(transaction, change);
        card.apply(transaction);
        changes.apply(transaction);
        attachments.apply(transaction);
    });
    // Loading again renews both copies, without which the next save would find the card changed by
    // its own predecessor. The selected attachment is kept by its position. When the transaction
    // throws, this isn't reached and the input remains.
    const int place = attachments.positionOf(attachments.current());
    load(code());
    attachments.setCurrentAt(place);
}

void AssetCard::save() {
    store([this](Transaction& transaction, const Row& change) {
        // The voucher must exist already, since writeVoucher() would otherwise create one, which
        // is left to makeVoucher().
        if (isBookedOtherwise(change, isReduction()) &&
            !lockedVoucher(transaction, change.text("VoucherNumber")).isEmpty())
            writeVoucher(transaction, change);
    });
}

QString AssetCard::makeVoucher() {
    QString number;
    store([&](Transaction& transaction, const Row& change) {
        writeVoucher(transaction, change);
        number = change.text("VoucherNumber");
    });
    return number;
}

// Also called when the voucher exists: then only its date and the lines of the asset and its
// depreciation are renewed, and other lines stay.
void AssetCard::writeVoucher(Transaction& transaction, const Row& change) const {
    Dataset header = lockedVoucher(transaction, change.text("VoucherNumber"));
    if (header.isEmpty()) {
        change.set("VoucherWord", "记");
        change.set("VoucherNumber", VoucherNumbers(VoucherWriter::Assets, FormDM->BusinessDate).next());
        NewVouchers vouchers;
        vouchers.addUnaudited(change.text("VoucherNumber"), change.date("ChangeDate"));
        vouchers.store(transaction);
        // Read back after storing, so that a new voucher goes on through the same steps as an old
        // one.
        header = lockedVoucher(transaction, change.text("VoucherNumber"));
    }
    // An audited voucher isn't touched, and the card is saved all the same. voucherHint() then
    // tells what no longer agrees.
    if (header.at(0).flag("SH"))
        return;
    header.at(0).set("RQ", change.value("ChangeDate"));
    Dataset lines;
    // renewLine() needs this order, both for the next line number and for finding the first line
    // on a side.
    lines.open(transaction.database(), "JZPZ_MX", "ID = ?", {change.text("VoucherNumber")}, "XH");
    const QString summary = "固定资产" + actionText() + ":" + changeMode();
    for (const BookedLine& booked : bookedLines(isReduction()))
        renewLine(lines, header.at(0), summary, change, booked);
    header.apply(transaction);
    lines.apply(transaction);
}

QString AssetCard::voucherHint() const {
    Database& database = *FormDM->MainConnection;
    const Dataset change = storedChange(database);
    const QString number = change.isEmpty() ? QString() : change.at(0).text("VoucherNumber");
    if (number.isEmpty() && action != Edit)
        return "\n\n该资产的" + actionText() + "还没有记账凭证。如果没有以其它方式记账，请点击[记账凭证]。";
    const Dataset voucher =
        database.select("select RQ from JZPZ_ZB where ID = ? and SH = 'T'", {number}, "JZPZ_ZB");
    if (voucher.isEmpty())
        return {};
    QStringList differences;
    const QDate booked = voucher.at(0).date("RQ"), changed = change.at(0).date("ChangeDate");
    // Only the month counts: a voucher of 31 May fits a change of 3 May, one of 1 June doesn't.
    if (booked.toString("yyyyMM") != changed.toString("yyyyMM")) // an accountant may choose the day
        differences << "日期是" + booked.toString("yyyy-MM-dd");
    for (const BookedLine& line : bookedLines(isReduction())) {
        const QString account = change.at(0).text(line.account);
        const double booked = database
                                  .value("select sum(coalesce(JFJE, 0) + coalesce(DFJE, 0)) from JZPZ_MX "
                                         "where ID = ? and KMBM = ?",
                                         {number, account})
                                  .toDouble();
        if (snapped(booked - change.at(0).number(line.amount)) != 0)
            differences << QString("科目[%1]的金额是%2").arg(account, FormatNumber(2, booked, true));
    }
    return differences.isEmpty() ? QString()
                                 : QString("\n\n该资产的记账凭证[%1]已审核，其中%2，请更正凭证！")
                                       .arg(number, differences.join("，"));
}

QString AssetCard::depreciationHint() const {
    if (!isReduction())
        return {};
    // Periods are year and month, and only later ones than that of the reduction count: for an
    // asset retired in May, depreciation for May is accepted and June is reported.
    const QString last = FormDM->MainConnection
                             ->value("select max(Period) from FA_Depreciation where FaCode = ? and "
                                     "Audit = 'T' and CurDepValue <> 0 and Period > ?",
                                     {code(), row().date("CutDate").toString("yyyyMM")})
                             .toString();
    // The day is added only to get a date that can be formatted.
    return last.isEmpty() ? QString()
                          : QString("\n\n减少日期以后还计提了折旧(至%1)，请核对！如不应计提，请删除减少记录，"
                                    "取消折旧的审核，再重新登记。")
                                .arg(QDate::fromString(last + "01", "yyyyMMdd").toString("yyyy年M月"));
}

// Serves as the test as well as the question. A reduction may be deleted in spite of depreciation,
// so it is answered before that is looked at.
QString AssetCard::removalQuestion() const {
    const Dataset change = storedChange(*FormDM->MainConnection);
    if (!change.isEmpty() && RecordExists("JZPZ_ZB", "ID", change.at(0).text("VoucherNumber")))
        throw Failure("该固定资产已生成记账凭证，不能删除！");
    if (isReduction())
        return "您确信要删除该固定资产的减少记录吗?";
    if (isDepreciated())
        throw Failure("该固定资产已计提折旧，不能删除！");
    return "您确信要删除该固定资产吗?";
}

void AssetCard::remove() {
    // Emptying CutMode is what lets open() accept the asset for a reduction again. Each statement
    // in both lists takes the code as its only parameter, as the loop below passes just that.
    const QStringList reduction = {"update FA_Info set CutMode = '', InState = '在册' where Code = ?",
                                   "delete from FA_Change where FaCode = ? and ChangeType like '减少%'"};
    const QStringList asset = {"delete from FA_Depreciation where FaCode = ? and Audit = 'F'",
                               "delete from FA_Attachment where FaCode = ?",
                               "delete from FA_Change where FaCode = ?",
                               "delete from FA_Info where Code = ?"};
    changeBooks([&](Transaction& transaction) {
        requireUnchanged(transaction.database());
        // Asked again for its Failure alone: a voucher may have been made while the user was
        // reading the question, and requireUnchanged() looks only at the card.
        removalQuestion();
        for (const QString& sql : isReduction() ? reduction : asset)
            transaction.database().execute(sql, {code()});
    });
    close();
}
