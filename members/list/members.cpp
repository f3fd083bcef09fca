/*
 * Keeps the rules for members: what follows from a changed field, who counts as the same person,
 * who may be deleted and whose birthday it is. MemberRows holds a page of them with the deletions
 * and proposed codes that wait for save(). Rows typed in and rows from a workbook pass through the
 * same helpers, but a workbook row has its totals completed and is refused if the member is known.
 * Two sums hold throughout: earned less redeemed points is SYJF, and CARD_CZ less CARD_XF is
 * CARD_YE. Checks against the database are made when a row is removed and again, under lock, when
 * it is saved.
 */
#include "members/list/members.h"

#include "core/rules/context.h"
#include "core/rules/lunar.h"
#include "core/rules/partners.h"
#include "core/rules/rights.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/prices.h"
#include "members/selectedrows.h"

namespace {

// Of a member, and of his level.
const std::pair<const char*, const char*> terms[] = {{"SYJG", "JG"}, {"SYZK", "ZK"}, {"SB_FLAG", "SB_FLAG"}};

// With a blank row, what is otherwise than there was agreed with him and stays.
void takeLevelTerms(const Row& member, const RowView& blank = {}) {
    // A member without a level, or with one that no longer exists, keeps his terms as they are.
    const Dataset level = keyedRows(*FormDM->MainConnection, "BM_HYJB", {{member.text("HYJB")}});
    if (level.isEmpty())
        return;
    // Suppose a blank row has 100 in SYZK: a sheet's 85 differs from it and stays, while a 100 is
    // taken as not filled in and gives way to the level's ZK.
    for (const auto& [his, its] : terms)
        if (!blank || member.value(his) == blank.value(his))
            member.set(his, level.at(0).value(its));
    // Outside the loop, because this flag comes from the level even where other terms were agreed.
    member.set("SJ_FLAG", level.at(0).value("SJ_FLAG"));
}

// What an account set before this one had on the card is money that he can spend.
void setCardValue(const Row& member, double before) {
    // The balance is set first because the next line reads it. With CARD_CZ 500, CARD_XF 200 and
    // 250 before, CARD_YE becomes 300 and YUSYE is changed by 50.
    member.set("CARD_YE", member.number("CARD_CZ") - member.number("CARD_XF"));
    UpdatePartnerBalance(member, "YUSYE", member.number("CARD_YE") - before);
}

// Birthdays with dashes are solar, those without lunar.
QString plainBirthday(const QString& text) {
    // Takes 1985-2-10, 1985/2/10 and 1985年2月10日 alike and makes 1985-02-10 of them. 19850210 has
    // no separators, so it isn't matched and remains lunar. An impossible date such as 1985-02-30
    // stays as typed.
    static const QRegularExpression solar(R"(^(\d{4})\D(\d{1,2})\D(\d{1,2})日?$)");
    const QRegularExpressionMatch match = solar.match(text);
    const QDate day(match.captured(1).toInt(), match.captured(2).toInt(), match.captured(3).toInt());
    return day.isValid() ? day.toString(Qt::ISODate) : text;
}

// Who has one of these in common with another is the same person.
QStringList signsOf(const RowView& member) {
    // The identity number is a sign by itself, the mobile number only together with the name.
    // Upper case makes a final x and X equal.
    QStringList signs;
    if (!member.isEmpty("SFZ"))
        signs << member.text("SFZ").toUpper();
    if (!member.isEmpty("SJ"))
        signs << member.text("SJ") + ' ' + member.text("MC").toUpper();
    return signs;
}

// Throws if the category is missing or belongs to partners of another kind.
void requireMemberCategory(const QString& category) {
    if (!FormDM->MainConnection->value("select 1 from BM_DWLB where BM = ? and LX = 3", {category}).isValid())
        throw Failure("[" + category + "]不是会员的类别！其他客户请在[往来单位]中登记。");
}

void requireRemovable(const Dataset& stored) {
    // The record is gone already, so nothing stands in the way.
    if (stored.isEmpty())
        return;
    const RowView member = stored.at(0);
    // Absolute amounts are added so that debts on both sides can't cancel out: 50 and -50 make
    // 100, not 0.
    double open = 0;
    for (const char* balance : {"YUSYE", "YUFYE", "YINSYE", "YINFYE", "CARD_YE"})
        open += std::abs(member.number(balance));
    if (snapped(open) != 0)
        throw Failure("当前行VIP会员往来金额不为零，不能删除！");
    if (member.number("SYJF") > 0)
        throw Failure("当前行VIP会员还有剩余积分，不能删除！");
    refuse(CheckCodeInUse("BM_WLDW", member, "VIP会员", "删除", {"HY_CARD.KHBM"}));
}

} // namespace

// Returns an empty text if nobody is found, otherwise a message that names one match. The member's
// own code is left out, so that he isn't found as his own double.
QString knownElsewhere(const RowView& member) {
    // Nobody has null: an empty text would be compared with all who have none.
    const auto filled = [&](const char* field) {
        return member.isEmpty(field) ? QVariant() : QVariant(member.text(field));
    };
    const Dataset known = FormDM->MainConnection->select(
        "select BM, MC from BM_WLDW where DWLX = 3 and BM <> ? and BM in (select BM from BM_WLDW where "
        "SJ = ? and MC = ? union select BM from BM_WLDW where SFZ = ?) limit 1",
        {member.text("BM"), filled("SJ"), member.text("MC"), filled("SFZ")}, "BM_WLDW");
    return known.isEmpty() ? QString()
                           : "已有会员[" + known.at(0).text("BM") + "-" + known.at(0).text("MC") +
                                 "]使用相同的手机或身份证号！";
}

// The level must be set before takeLevelTerms(), which looks it up. An empty or vanished level is
// replaced by the default one.
void fillNewMember(const Row& member, const QString& level) {
    member.set("DWLX", 3);
    member.set("XYTS", 360);
    member.set("DJRQ", FormDM->BusinessDate);
    member.set("QY_FLAG", "T");
    member.set("HYJB", RecordExists("BM_HYJB", "BM", level) ? level : DefaultMemberLevel());
    takeLevelTerms(member);
}

// The argument after is the greatest code already proposed but not saved; the table alone can't
// know of it.
QString nextMemberCode(const QString& category, const QString& after) {
    return NextCode(
        {.table = "BM_WLDW", .firstSuffix = "0001", .column = "LB", .value = category, .after = after});
}

// Called after the field has its new value. Typing what is left corrects what was earned, not what
// was spent: with DXJF 100, a SYJF of 250 makes LJJF 350.
void memberChanged(const Row& member, const QString& field) {
    if (field == "MC")
        SetInitials(member);
    else if (field == "HYJB")
        takeLevelTerms(member);
    else if (field == "SR")
        member.set("SR", plainBirthday(member.text("SR")));
    else if (field == "LJJF" || field == "DXJF")
        member.set("SYJF", member.number("LJJF") - member.number("DXJF"));
    else if (field == "SYJF")
        member.set("LJJF", member.number("SYJF") + member.number("DXJF"));
    else if (field == "CARD_CZ" || field == "CARD_XF")
        setCardValue(member, member.number("CARD_YE"));
    else if (field == "CARD_YE") {
        // The old balance is overwritten by now, so it is worked out from the two totals before
        // they change. With CARD_CZ 500, CARD_XF 200 and 350 typed, before is 300, CARD_CZ becomes
        // 550 and YUSYE is changed by 50.
        const double before = member.number("CARD_CZ") - member.number("CARD_XF");
        member.set("CARD_CZ", member.number("CARD_YE") + member.number("CARD_XF"));
        setCardValue(member, before);
    }
}

// Overwrites the terms of everyone on these levels, including those agreed with a single member.
// One transaction covers the levels, so a failure leaves none of them half done.
void pushLevelTerms(const Dataset& levels) {
    QStringList assignments{"SJ_FLAG = ?"};
    for (const auto& [his, its] : terms)
        assignments << QString(his) + " = ?";
    FormDM->MainConnection->write([&](Transaction& transaction) {
        for (int i = 0; i < levels.count(); ++i) {
            if (levels.at(i).isEmpty("BM")) // it would stand for all partners without a level
                continue;
            // The values must follow the order of the assignments above: SJ_FLAG, then the terms,
            // and last the level's code for the where clause.
            QVariantList values{levels.at(i).value("SJ_FLAG")};
            for (const auto& [his, its] : terms)
                values << levels.at(i).value(its);
            transaction.database().execute("update BM_WLDW set " + assignments.join(", ") + " where HYJB = ?",
                                           values << levels.at(i).value("BM"));
        }
    });
}

// Who was born on a day that this month lacks has his birthday on its last day.
Condition birthdayCondition(const QDate& day) {
    QStringList births{day.toString("MM-dd")};
    // On 2023-02-28 those born on 02-29 are found as well; in 2024 they have a day of their own.
    if (births[0] == "02-28" && !QDate::isLeapYear(day.year()))
        births << "02-29";
    const QString lunar = SolarToLunarDate(day).right(4);
    // An empty text would become the pattern % and match everybody with a birthday.
    if (!lunar.isEmpty())
        births << lunar;
    // A lunar month has 29 or 30 days. If today is 0429 and tomorrow 0501, there is no 0430 this
    // year, so those born on it are added today.
    if (lunar.endsWith("29") && SolarToLunarDate(day.addDays(1)).endsWith("01"))
        births << lunar.left(2) + "30";
    QVariantList values;
    for (const QString& birth : std::as_const(births))
        values << "%" + birth;
    // The brackets hold the alternatives together when load() joins this with its other
    // conditions.
    return {"(" + QStringList(births.size(), "SR like ?").join(" or ") + ")", values};
}

int birthdayLookAhead() {
    return FormDM->DefaultIni.integer("Public", "Birthdy_Alert_Days", 0);
}

// Starts over with another page; deletions not saved yet are dropped with the old rows.
void MemberRows::show(const Dataset& page) {
    rows = asRowsOf("BM_WLDW", page);
    removed_.clear();
}

Row MemberRows::append(const QString& category) {
    // The greatest code among the unsaved rows of this category, so that two members added in a
    // row don't get the same one.
    QString greatest;
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView row = rows.at(i);
            row.isNew() && row.text("LB") == category && isGreaterCode(row.text("BM"), greatest))
            greatest = row.text("BM");
    // Read before the new row is appended, while the last row is still the previous member, whose
    // sex and level are carried over.
    const RowView last = rows.isEmpty() ? RowView() : rows.at(rows.count() - 1);
    const Row member = rows.append();
    member.set("BM", nextMemberCode(category, greatest));
    member.set("LB", category);
    member.set("XB", last ? last.text("XB") : QString());
    // Without the right to change levels he can't pass one on, either: the empty text leads
    // fillNewMember() to the default.
    const bool followsLast = last && mayChange(member.column("HYJB"));
    fillNewMember(member, followsLast ? last.text("HYJB") : QString());
    proposed_.add(member);
    return member;
}

// Returns a function that is called for each row of a workbook and throws if the row can't be
// taken. It keeps a pointer to this object and must not outlive it.
std::function<void(const Row&)> MemberRows::completion(const QString& category) {
    QSet<QString> before;
    for (int i = 0; i < rows.count(); ++i)
        for (const QString& sign : signsOf(rows.at(i)))
            before << sign;
    // The default level, the codes and the readings are fetched once for the whole workbook
    // instead of once per row. The function is mutable because the signs grow from row to row.
    return [this, category, before, level = DefaultMemberLevel(), codes = NewCodes("BM_WLDW", "BM", rows),
            readings = PinyinReadings()](const Row& row) mutable {
        if (row.isEmpty("LB"))
            row.set("LB", category);
        requireMemberCategory(row.text("LB"));
        static const QRegularExpression parted("^(1\\d\\d)[\\s-](\\d{4})[\\s-](\\d{4})$"); // "139 1234 5678"
        // The numbers are brought into one form before the checks below, or 139-1234-5678 would
        // not be recognized as 13912345678.
        for (const char* number : {"DH", "SJ"})
            row.set(number, row.text(number).replace(parted, "\\1\\2\\3"));
        static const QRegularExpression mobile("^1\\d{10}$");
        if (row.isEmpty("SJ") && mobile.match(row.text("DH")).hasMatch()) // many lists call it 电话
            row.set("SJ", row.text("DH"));
        refuse(knownElsewhere(row));
        // Taken only now, when the mobile number is settled, and compared with the rows in the
        // grid and the earlier ones of the sheet.
        const QStringList signs = signsOf(row);
        for (const QString& sign : signs)
            if (before.contains(sign))
                throw Failure("该会员在表中重复！");
        row.set("DWLX", 3);
        if (row.isEmpty("HYJB"))
            row.set("HYJB", level);
        if (row.isEmpty("DJRQ"))
            row.set("DJRQ", FormDM->BusinessDate);
        memberChanged(row, "SR");
        SetInitials(row, readings);
        // A fresh row shows the defaults; what the sheet has otherwise counts as agreed with the
        // member.
        Dataset blank = Dataset::ofTable("BM_WLDW");
        takeLevelTerms(row, blank.append());
        // What is left counts, also when it is nothing: few sheets say what was spent.
        for (const auto& [total, spent, left] :
             {std::tuple("LJJF", "DXJF", "SYJF"), {"CARD_CZ", "CARD_XF", "CARD_YE"}})
            if (!row.isEmpty(left) && row.number(total) > row.number(left))
                row.set(spent, row.number(total) - row.number(left));
        // After the loop above, 100 earned and 30 left have given 70 spent. If the sheet has
        // nothing earned, it is added up instead: 40 left and 10 spent make 50.
        memberChanged(row, row.number("LJJF") == 0 ? "SYJF" : "LJJF");
        // Turns a rest that the sheet left blank into a number; where it was filled in, the sum
        // comes out the same.
        row.set("SYJF", row.number("LJJF") - row.number("DXJF"));
        if (row.number("CARD_CZ") == 0)
            row.set("CARD_CZ", row.number("CARD_YE") + row.number("CARD_XF"));
        setCardValue(row, 0); // whatever the sheet says is left, nothing of it is booked yet
        if (codes.give(row, firstCode("BM_WLDW", row.text("LB"), "0001")))
            proposed_.add(row);
        // Remembered only at the end, so a row that was refused on the way doesn't make a later
        // one look repeated.
        for (const QString& sign : signs)
            before << sign;
    };
}

// Returns the value to store or throws to refuse it. Only the category and the code have rules
// here.
QVariant MemberRows::enter(const Row& row, const QString& field, const QString& text) {
    if (field == "LB" && !text.isEmpty())
        requireMemberCategory(text);
    if (field != "BM")
        return text;
    const QString code = text.trimmed();
    // Typing back the stored code must pass before the search below, which would find the member's
    // own record.
    if (code == row.text("BM") || (!row.isNew() && code == row.stored("BM").toString()))
        return code;
    if (!row.isNew())
        refuse(CheckCodeInUse("BM_WLDW", row, "VIP会员", "修改编码"));
    // The grid is searched for codes not saved yet, the table for members on other pages. An empty
    // code passes here and is stopped by save().
    if (!code.isEmpty() && (rows.find({{"BM", code}}) || RecordExists("BM_WLDW", "BM", code)))
        throw Failure("该编码已存在!");
    return code;
}

// Looks at the database, not at the figures in the grid, and by the stored code, as the cell may
// have been changed. If the check throws, the row stays where it is. A new row just vanishes.
void MemberRows::remove(const Row& row) {
    if (!row.isNew()) {
        requireRemovable(keyedRows(*FormDM->MainConnection, "BM_WLDW", {{row.stored("BM")}}));
        removed_ << row.stored("BM").toString();
    }
    rows.remove(row);
}

void MemberRows::save() {
    // Checked before the transaction starts; the faulty row becomes current so that the user sees
    // which one is meant.
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        if (row.isEmpty("BM") || row.isEmpty("LB")) {
            rows.setCurrent(row);
            throw CheckFailure(QString("当前行的[%1]还没有填呢！").arg(row.isEmpty("BM") ? "编码" : "类别"));
        }
    }
    // Another workstation may have sold to them meanwhile.
    proposed_.write(rows, [&](Transaction& transaction) {
        // The check of remove() is repeated here on locked rows, so no sale can come between it
        // and the deletion. The cards go in the same transaction, and none is left with a holder
        // who doesn't exist.
        for (const QString& code : std::as_const(removed_)) {
            requireRemovable(lockedRows(transaction, "BM_WLDW", {{code}}));
            transaction.database().execute("delete from HY_CARD where KHBM = ?", {code});
        }
        rows.apply(transaction);
    });
    // Reached only if writing succeeded. After a failure the deletions are still listed for the
    // next attempt.
    removed_.clear();
}
