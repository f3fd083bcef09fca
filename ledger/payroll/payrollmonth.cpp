/*
 * Keeps one month's payroll in memory and moves it between open, audited, accrued and paid. open()
 * reads header and lines, and the editing methods change only the lines in memory. save() and the
 * changes of state go through step(), which reads the stored header again, refuses if its state is
 * not the expected one, does the work, writes the header and reopens the month. Accrual and
 * payment each book a voucher and keep its number in the header, where removeVoucher() finds it.
 * compute() has to come before audit(), which checks the totals against the items.
 */
#include "ledger/payroll/payrollmonth.h"

#include "core/rules/context.h"
#include "ledger/books/vouchers.h"
#include "ledger/payroll/payrollsetup.h"
#include "masterdata/lookup/lists.h"

namespace {

// Taken off the pay after deductions before the tax is looked up: 8000 gross with 500 deducted
// leaves 4000 taxable.
constexpr double taxFree = 3500;

// The year has four digits and the month no leading zero, so March 2024 is looked up as "2024" and
// "3". setMonth() has to write the same form, or the rows would not be found again.
Dataset rowsOf(const QString& table, const QDate& month, const QString& order = {}) {
    Dataset rows;
    rows.open(*FormDM->MainConnection, table, "ND = ? and YF = ?",
              {month.toString("yyyy"), month.toString("M")}, order);
    return rows;
}

void setMonth(const Row& row, const QDate& month) {
    row.set("ND", month.toString("yyyy"));
    row.set("YF", month.toString("M"));
}

// The flags pile up as the month advances: a paid month still has JT and SH set. The furthest one
// must therefore be tested first, or a paid month would count as merely audited.
PayrollMonth::State stateOf(const RowView& header) {
    using enum PayrollMonth::State;
    return header.flag("ZF") ? Paid : header.flag("JT") ? Accrued : header.flag("SH") ? Audited : Open;
}

// Expects two different states and relies on the order of the enum. A state below the needed one
// means that the month has gone back meanwhile; one above it means that a later step must be
// undone first. If Audited is needed and the month is Accrued, the answer is to delete the accrual
// voucher.
QString refusalIn(PayrollMonth::State state, PayrollMonth::State needed) {
    using enum PayrollMonth::State;
    if (state < needed)
        return "本月工资已被其他用户修改，请重新打开！";
    if (needed == Open)
        return "本月工资数据已审核，不能修改！";
    return needed == Audited ? "本月工资已生成计提工资凭证，取消审核前，请先删除计提工资凭证！"
                             : "本月工资数据已生成支付工资凭证，删除前，请先删除支付工资凭证！";
}

// YYFY is the remainder, so a line with an empty or unknown FYLX lands there and the two parts add
// up to ZJE. Net pay of 10000 with 6000 under 管理费用 gives GLFY 6000 and YYFY 4000.
void sumUp(const Row& header, const Dataset& lines) {
    double management = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text("FYLX") == "管理费用")
            management += lines.at(i).number("SFGZ");
    header.set("ZJE", lines.sum("SFGZ"));
    header.set("GLFY", management);
    header.set("YYFY", lines.sum("SFGZ") - management);
    header.set("SDS", lines.sum("SDS"));
}

// The column of a deleted item goes to the next new one, which must not inherit amounts.
void requireItemsInUse(const Dataset& items, const Dataset& lines) {
    // Read afresh, because the items in memory may be older than a deletion made elsewhere. A
    // column that is gone passes as long as the lines hold nothing but zero in it.
    const Dataset stored = PayrollItems().rows;
    for (int i = 0; i < items.count(); ++i) {
        const QString column = items.at(i).text("LM");
        if (stored.find({{"LM", column}}))
            continue;
        for (int line = 0; line < lines.count(); ++line)
            if (lines.at(line).number(column) != 0)
                throw CheckFailure("工资项目[" + items.at(i).text("XM") +
                                       "]已被其他用户删除或修改，请先清除它的金额！",
                                   column, line);
    }
}

// The accrual "JT" or the payment "ZF" of a month, which its header then names.
class PayrollVoucher {
public:
    // Marks the header row at once, while the voucher waits for store(). With the flag "JT" the
    // header gets JT and PZH_JT, the names that stateOf() and removeVoucher() build on.
    PayrollVoucher(const Row& header, const QString& flag, const QString& verb, const QDate& date)
        : summary_(verb + header.text("ND") + "年" + header.text("YF") + "月工资") {
        const QString number = VoucherNumbers(VoucherWriter::Payroll, date).next();
        vouchers_.add(number, date, "记帐", flag + "GZ").set("DJMC", verb + "工资");
        header.set(flag, true);
        header.set("PZH_" + flag, number);
    }
    void add(const Account& account, const char* side, double amount) {
        const Row line = vouchers_.addLine(summary_);
        setAccount(line, account);
        line.set(side, amount);
    }
    // A zero amount is dropped before the account is looked up, so a month without tax does not
    // need the tax accounts to exist.
    void addNamed(const QString& account, const char* side, double amount) {
        if (amount != 0)
            add(requiredAccount(account), side, amount);
    }
    void store(Transaction& transaction) { vouchers_.store(transaction); }

private:
    const QString summary_;
    NewVouchers vouchers_;
};

} // namespace

void PayrollMonth::open(const QDate& day) {
    // The former month is kept to tell a reload from a change of month. Only a reload returns to
    // the employee who was current, and his code must be taken before the lines are replaced.
    const QDate before = std::exchange(first_, QDate(day.year(), day.month(), 1));
    const QString who = first_ == before && lines.current() ? lines.current().text("BM") : QString();
    items = PayrollItems().rows;
    header = storedHeader();
    header.setCurrent(header.at(0));
    lines = read_ = rowsOf("GZ_MX", first_, "BM");
    lines.setCurrentAt(0);
    if (const Row same = who.isEmpty() ? Row() : lines.find({{"BM", who}})) // each step reads them anew
        lines.setCurrent(same);
}

// A month that is not stored yet gets a row here, so callers can rely on row 0. That row reaches
// the table only when step() applies it.
Dataset PayrollMonth::storedHeader() const {
    Dataset stored = rowsOf("GZ_ZB", first_);
    if (stored.isEmpty()) {
        setMonth(stored.append(), first_);
        stored.at(0).set("ZBR", FormDM->UserName);
    }
    return stored;
}

PayrollMonth::State PayrollMonth::state() const {
    return stateOf(header.at(0));
}

// Covers the fixed totals as well as the items' columns, so pasting, clearing and the test for
// amounts take in a new item without being changed.
QStringList PayrollMonth::amountFields() const {
    QStringList fields = {"YFXMHJ", "SDS", "KCXMHJ", "SFGZ"};
    for (int i = 0; i < items.count(); ++i)
        fields << items.at(i).text("LM");
    return fields;
}

QStringList PayrollMonth::leavers() const {
    const Dataset left =
        FormDM->MainConnection->select("select BM from BM_YG where QY_FLAG = 'F'", {}, "BM_YG");
    QStringList names;
    for (int i = 0; i < lines.count(); ++i)
        if (left.find({{"BM", lines.at(i).text("BM")}}))
            names << lines.at(i).text("MC");
    return names;
}

// The next month's may be prepared; a later one was chosen with the wrong year.
Row PayrollMonth::appendLine() {
    // With a business date of 15 March the limit is 15 April: the sheet of 1 April passes, that of
    // 1 May goes to requireBegun().
    if (first_ > FormDM->BusinessDate.addMonths(1))
        requireBegun(first_);
    const Row line = lines.append();
    setMonth(line, first_);
    return line;
}

void PayrollMonth::enterCode(const Row& line, const QString& code) {
    // The line may hold this code already, so finding itself is no duplicate. An empty code passes
    // both checks and leaves the name as it is; save() refuses it later.
    if (const RowView other = lines.find({{"BM", code}}); !code.isEmpty() && other && other != line)
        throw Failure("该编码已存在!");
    const QString name = LookupName("BM_YG", code);
    if (name.isEmpty() && !code.isEmpty())
        throw Failure("没有编码为[" + code + "]的员工！");
    if (!name.isEmpty())
        line.set("MC", name);
}

// Adds only employees whose code is not in the sheet yet. It can be repeated without touching
// amounts already entered.
void PayrollMonth::extractEmployees() {
    const Dataset staff = FormDM->MainConnection->select(
        "select BM, MC from BM_YG where BM <> ? and DLMC <> 'sa' and QY_FLAG = 'T' order by BM",
        {AdministratorCode}, "BM_YG");
    for (int i = 0; i < staff.count(); ++i)
        if (!lines.find({{"BM", staff.at(i).text("BM")}}))
            appendLine().copyFrom(staff.at(i));
    if (!lines.current())
        lines.setCurrentAt(0);
}

bool PayrollMonth::hasAmounts(const RowView& line) const {
    return std::ranges::any_of(amountFields(), [&](const QString& field) { return line.number(field) != 0; });
}

QStringList PayrollMonth::paste(const QDate& fromMonth) {
    const Dataset others = rowsOf("GZ_MX", fromMonth, "BM");
    QStringList kept;
    for (int i = 0; i < others.count(); ++i) {
        // A line with any amount is kept and its name is answered, one without amounts is filled,
        // and an employee who is not in the sheet gets a new line. ND and YF are not among the
        // copied fields, so the lines stay in this month.
        const Row line = lines.find({{"BM", others.at(i).text("BM")}});
        if (line && hasAmounts(line))
            kept << line.text("MC");
        else
            (line ? line : appendLine())
                .copyFrom(others.at(i), amountFields() + QStringList{"BM", "MC", "FYLX"});
    }
    return kept;
}

void PayrollMonth::clearAmounts() {
    for (const QString& field : amountFields())
        for (int i = 0; i < lines.count(); ++i)
            lines.at(i).set(field, {});
}

// Picks the items whose KCXM flag equals the argument: false adds up the earnings, true the
// deductions. The tax is no item, so callers have to add it themselves.
double PayrollMonth::sumOf(const RowView& line, bool deductions) const {
    double sum = 0;
    for (int i = 0; i < items.count(); ++i)
        if (items.at(i).flag("KCXM") == deductions)
            sum += line.number(items.at(i).text("LM"));
    return snapped(sum);
}

void PayrollMonth::compute(bool withTax) {
    const TaxBrackets brackets;
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const double gross = sumOf(line, false), deducted = sumOf(line, true);
        // Without tax, SDS is set to 0, which also replaces a tax computed earlier.
        const double tax = withTax ? brackets.taxOf(snapped(gross - deducted - taxFree)) : 0;
        line.set("YFXMHJ", gross);
        line.set("SDS", tax);
        // The total of deductions includes the tax. With 8000 gross, 500 deducted and a tax of
        // 120, KCXMHJ becomes 620 and SFGZ 7380.
        line.set("KCXMHJ", deducted + tax);
        line.set("SFGZ", gross - deducted - tax);
    }
}

// The state is taken from the header as it is stored now, not from the one on the screen, so a
// change made at another workstation is noticed. The work alters that same row, which is applied
// only after the work has returned; if it throws, the header is not written.
void PayrollMonth::step(State from, const std::function<void(Transaction&, const Row&)>& work) {
    changeBooks([&](Transaction& transaction) {
        Dataset stored = storedHeader();
        if (const State now = stateOf(stored.at(0)); now != from)
            throw Failure(refusalIn(now, from));
        work(transaction, stored.at(0));
        stored.apply(transaction);
    });
    // Replaces the lines in memory, so entries that the work has not stored are gone after a step.
    // A failure that leaves changeBooks() skips this, and the entries stay for correction.
    open(first_);
}

void PayrollMonth::save() {
    // Checked before anything is written; the failure carries field and row, so the place of the
    // gap is known.
    for (int i = 0; i < lines.count(); ++i)
        for (const auto& [field, caption] : {std::pair("MC", "姓名"), {"BM", "编码"}})
            if (lines.at(i).isEmpty(field))
                throw CheckFailure(QString("当前行[%1]还没有填呢！").arg(caption), field, i);
    step(Open, [&](Transaction& transaction, const Row& stored) {
        requireItemsInUse(items, lines);
        lines.apply(transaction);
        sumUp(stored, rowsOf("GZ_MX", first_)); // with the lines of other workstations
    });
}

void PayrollMonth::audit() {
    // Must be compared before save(), which reopens the month and thereby replaces read_ with the
    // rows of that moment.
    const bool isAsSeen = rowsOf("GZ_MX", first_, "BM").sameRows(read_);
    save(); // shows what others have entered
    // The user's own entries are stored by now and the sheet shows those of others as well, but
    // the month stays open. A second audit compares with the rows just shown.
    if (!isAsSeen)
        throw Failure("本月工资已被其他用户修改，请核对后重新审核！");
    step(Open, [&](Transaction&, const Row& stored) {
        const Dataset all = rowsOf("GZ_MX", first_, "BM");
        for (int i = 0; i < all.count(); ++i) {
            const RowView line = all.at(i);
            // The totals are worked out again from the items, but the tax is taken as stored. A
            // month computed without tax therefore passes, while an item changed after compute()
            // does not.
            const double gross = sumOf(line, false),
                         deducted = snapped(sumOf(line, true) + line.number("SDS"));
            if (line.number("YFXMHJ") != gross || line.number("KCXMHJ") != deducted ||
                line.number("SFGZ") != snapped(gross - deducted))
                throw CheckFailure("请先[计算]！", "SFGZ", i);
        }
        sumUp(stored, all);
        if (stored.number("ZJE") == 0)
            throw CheckFailure("本月实发工资为零,审核不能通过！");
        stored.set("SH", true);
        stored.set("SHR", FormDM->UserName);
    });
}

void PayrollMonth::unaudit() {
    step(Audited, [](Transaction&, const Row& stored) {
        stored.set("SH", false);
        // The same field names whoever audited the month and, after this, whoever took the audit
        // back.
        stored.set("SHR", FormDM->UserName);
    });
}

// Debit and credit balance because GLFY and YYFY make up ZJE and the tax stands on both sides.
// With 6000, 4000 and a tax of 300, JFJE gets 10300 and DFJE 10000 plus 300.
void PayrollMonth::accrue() {
    step(Audited, [&](Transaction& transaction, const Row& stored) {
        PayrollVoucher voucher(stored, "JT", "计提", closingDay(first_));
        voucher.addNamed("管理费用 - 管理人员工资", "JFJE", stored.number("GLFY"));
        voucher.addNamed("营业费用 - 销售人员工资", "JFJE", stored.number("YYFY"));
        voucher.addNamed("应付工资", "DFJE", stored.number("ZJE"));
        voucher.addNamed("主营业务税金及附加", "JFJE", stored.number("SDS"));
        voucher.addNamed("应交税金 - 个人所得税", "DFJE", stored.number("SDS"));
        voucher.store(transaction);
    });
}

void PayrollMonth::pay(const QString& account) {
    step(Accrued, [&](Transaction& transaction, const Row& stored) {
        PayrollVoucher voucher(stored, "ZF", "支付", FormDM->BusinessDate);
        // The order matters: paidFrom() reads the paying account from the line with XH = 2, so the
        // account's line has to follow this one.
        voucher.addNamed("应付工资", "JFJE", stored.number("ZJE"));
        voucher.add(requiredAccountOfCode(account), "DFJE", stored.number("ZJE"));
        voucher.store(transaction);
    });
}

// The state passed in is the one the voucher has brought about, so a payment must be removed
// before the accrual. Clearing ZF leaves JT and SH set, which takes the month back to Accrued.
void PayrollMonth::removeVoucher(State from, const QString& flag) {
    step(from, [&](Transaction& transaction, const Row& stored) {
        const QString number = stored.text("PZH_" + flag);
        const Dataset voucher = lockedVoucher(transaction, number);
        if (voucher.isEmpty())
            throw CheckFailure("该凭证不存在，删除失败！");
        // The booked lines are read while they still exist, because requireOpenMonth() is given
        // them before the voucher is deleted.
        Dataset booked;
        booked.open(transaction.database(), "JZPZ_MX", "ID = ?", {number});
        requireOpenMonth(transaction, voucher.at(0).date("RQ"), booked);
        deleteVouchers(transaction, {"ID = ?", {number}});
        stored.set(flag, false);
        stored.set("PZH_" + flag, QString());
    });
}

QString PayrollMonth::paidFrom() const {
    return FormDM->MainConnection
        ->value("select KMBM from JZPZ_MX where ID = ? and XH = 2", {header.at(0).text("PZH_ZF")})
        .toString();
}

void PayrollMonth::removeUnauditedMonths() {
    changeBooks([](Transaction& transaction) {
        // The lines go first, since their months are found through the headers that the next
        // statement deletes.
        transaction.database().execute(
            "delete from GZ_MX where (ND, YF) in (select ND, YF from GZ_ZB where SH = 'F')");
        transaction.database().execute("delete from GZ_ZB where SH = 'F'");
    });
}
