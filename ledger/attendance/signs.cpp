/*
 * Decides what a sign-in means and stores it. recordSign() finds the shift and the employee,
 * measures with secondsAfter() how far the time is from the due one, lets judge() turn that into a
 * status and a message, and writes one KQ_JL row. The same measure lets Shifts::nearest() propose
 * a shift, so proposal and judgement agree across midnight. Absence and leave skip the measuring.
 */
#include "ledger/attendance/signs.h"

#include "core/rules/context.h"
#include "core/ui/entry.h"
#include "masterdata/lookup/lists.h"

#include <QRegularExpression>

#include <limits>

namespace {

// Staying 29 minutes longer is still on time, though the minutes are recorded; from 30 on the
// status is overtime.
constexpr int overtimeMinutes = 30;

// A day's end may be written 24:00 or 2400, which QTime has no value for, so it is read as 00:00.
QTime timeOf(const RowView& shift, bool isEnd) {
    static const QRegularExpression midnight("^24:?00$");
    return readTime(shift.text(isEnd ? "XBSJ" : "SBSJ").replace(midnight, "00:00"));
}

// How long after the shift's beginning or end it is. These come every day: who is more than eight hours early
// is late for the one before, and nobody leaves a shift that hasn't begun.
int secondsAfter(const RowView& shift, bool isEnd, const QTime& time) {
    constexpr int hour = 60 * 60, day = 24 * hour;
    // Ranges from one second to a whole day. From 22:00 to 06:00 the difference is -16 hours,
    // which becomes 8; equal times give 24 hours and not zero.
    const int length = (timeOf(shift, false).secsTo(timeOf(shift, true)) + day - 1) % day + 1;
    const int before = isEnd ? std::min(length, 16 * hour) : 8 * hour;
    const int seconds = timeOf(shift, isEnd).secsTo(time);
    // Shifts the difference by a day where needed, so that it lies from -before up to, but not
    // including, day - before. Arriving at 00:30 for 22:00 gives -21.5 hours, which becomes 2.5
    // hours late. Leaving at 23:50 a shift from 16:00 to 24:00 gives 23 hours 50 minutes, which
    // becomes ten minutes early.
    return seconds < -before ? seconds + day : seconds >= day - before ? seconds - day : seconds;
}

// Writes the status and how far from the due time it was; answers the message.
QString judge(const Row& record, bool isEnd, int secondsAfter) {
    const int minutes = std::abs(secondsAfter) / 60;
    QString status = "正常", fields;
    if (!isEnd) {
        // Up to 59 seconds late still counts as on time; the whole minutes are then 0.
        fields = secondsAfter < 60 ? "ZD" : "CD";
        if (secondsAfter >= 60)
            status = "迟到";
    } else if (secondsAfter > 0) {
        fields = "JB";
        if (minutes >= overtimeMinutes)
            status = "加班";
    } else {
        fields = "ZT";
        status = "早退";
    }
    record.set("QDZT", status);
    // One pair of fields is filled and the others stay unset: 95 minutes late gives CD_H 1 and
    // CD_M 35.
    record.set(fields + "_H", minutes / 60);
    record.set(fields + "_M", minutes % 60);
    const QString verdict = status == "正常"   ? "恭喜您按时" + record.text("QDLX") + "！"
                            : status == "加班" ? QString("辛苦了，您加班时间为")
                                               : "不好意思，您" + status;
    return "签到成功！\n\n" + verdict +
           (minutes > 0 ? QString("%1小时%2分！").arg(minutes / 60).arg(minutes % 60) : QString());
}

// Names are stored beside their codes, so later renaming leaves old records as they were. RQ is
// the day of entry here; recordSign() replaces it for somebody present.
void describe(const Row& record, const Sign& sign, const RowView& shift, const QDateTime& now) {
    const Dataset employee = signingEmployee(sign.employee);
    record.set("RQ", now.date());
    record.set("QDSJ", now);
    record.set("YGBM", employee.at(0).text("BM"));
    record.set("YGMC", employee.at(0).text("MC"));
    record.set("BMBM", employee.at(0).text("BMBM"));
    record.set("BMMC", LookupName("BM_BM", record.text("BMBM")));
    record.set("BCBM", shift.text("BM"));
    record.set("BCMC", shift.text("MC"));
    record.set("QDLX", sign.isEnd ? "下班" : "上班");
    record.set("QJSY", sign.reason);
    record.set("BZ", sign.remark);
    record.set("CZYMC", FormDM->UserName);
}

} // namespace

Shifts::Shifts()
    : SetupRows({.table = "KQ_BC", .title = "基础资料－考勤班次", .required = {"BM"}, .firstCode = "1"}) {}

// Compares whole minutes, and on a tie the later row wins. With shifts beginning at 08:00 and
// 14:00, 10:50 is 170 and 190 minutes away and picks the first; 11:00 is 180 from both and picks
// the second. No shifts give an empty code.
QString Shifts::nearest(const QTime& time, bool isEnd) const {
    QString code;
    int least = std::numeric_limits<int>::max();
    for (int i = 0; i < rows.count(); ++i)
        if (const int minutes = std::abs(secondsAfter(rows.at(i), isEnd, time)) / 60; minutes <= least) {
            least = minutes;
            code = rows.at(i).text("BM");
        }
    return code;
}

QString Shifts::fault(const RowView& row) const {
    if (const QString missing = SetupRows::fault(row); !missing.isEmpty())
        return missing;
    for (const bool isEnd : {false, true})
        if (!timeOf(row, isEnd).isValid())
            return QString("当前行[%1]不是合法的时间！").arg(isEnd ? "下班时间" : "上班时间");
    return {};
}

// Brings accepted spellings to one form, so 2400 is stored as 00:00.
void Shifts::complete(const Row& row) {
    row.set("SBSJ", timeOf(row, false).toString("HH:mm"));
    row.set("XBSJ", timeOf(row, true).toString("HH:mm"));
}

// One text may be somebody's code and another's login: the code wins, and among logins those in
// service come first. The result has exactly one row, so callers may use at(0) untested.
Dataset signingEmployee(const QString& text) {
    const Dataset found = FormDM->MainConnection->select(
        "select BM, MC, BMBM, QY_FLAG, Fingerprint from BM_YG where BM = ? or "
        "DLMC = ? order by case when BM = ? then 0 else 1 end, QY_FLAG desc limit 1",
        {text, text, text}, "BM_YG");
    // Empty text is refused even if a row was found, since it could match an employee whose login
    // is empty.
    if (found.isEmpty() || text.isEmpty())
        throw Failure("[工号]不存在,请重新填写!");
    if (!found.at(0).flag("QY_FLAG"))
        throw Failure("员工[" + found.at(0).text("MC") + "]已停止使用!");
    return found;
}

// The shift is read again, as it may have been deleted since the form listed it.
QString recordSign(const Sign& sign, const QDateTime& now) {
    const Shifts shifts;
    const RowView shift = shifts.rows.find({{"BM", sign.shift}});
    if (!shift)
        throw Failure("该班次已被删除！");
    Dataset records = Dataset::ofTable("KQ_JL");
    const Row record = records.append();
    describe(record, sign, shift, now);
    QString message;
    if (sign.kind == Sign::Present) {
        // Going back by this difference gives the due moment, whose date is the shift's day.
        // Arriving at 00:30 on the 5th for 22:00 is 9000 seconds late, so RQ is the 4th.
        const int seconds = secondsAfter(shift, sign.isEnd, now.time());
        // Else two of one day could be those of two shifts. One that ends at midnight ends on its own day.
        record.set("RQ", now.addSecs(-seconds - (sign.isEnd ? 1 : 0)).date());
        message = judge(record, sign.isEnd, seconds);
    } else {
        record.set("QDZT", sign.kind == Sign::Absent ? "旷工" : "请假");
        message = record.text("QDZT") + "登记成功！";
    }
    // There is no query beforehand: the database's own uniqueness decides, which also holds when
    // two desks write at once. Its refusal becomes a CheckFailure, which the form tells apart from
    // other failures.
    try {
        FormDM->MainConnection->write([&](Transaction& transaction) { records.apply(transaction); });
    } catch (const DatabaseFailure& failure) {
        if (failure.kind == DatabaseFailure::Duplicate)
            throw CheckFailure("不好意思，请不要重复签到！");
        throw;
    }
    return message;
}
