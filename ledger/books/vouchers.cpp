/*
 * Numbers vouchers, builds them in memory and stores or deletes them within a caller's
 * transaction, which changeBooks() can provide. VoucherNumbers gives the ID for
 * NewVouchers::add(); lines follow, posted to accounts by setAccount(), and store() writes it all.
 * Lines and headers are tied by ID alone, so a deletion needs the headers until last.
 */
#include "ledger/books/vouchers.h"

#include "core/rules/context.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/accountlist.h"
#include "masterdata/lookup/patterns.h"

#include <QRegularExpression>

// A highest PZH ending in 00041 makes latest_ 41. When there is none, the empty text reads as 0,
// so numbering begins at 00001.
VoucherNumbers::VoucherNumbers(VoucherWriter writer, const QDate& date)
    : prefix_(date.toString("yyMMdd") + FormDM->UserCode.right(4) + QString::number(int(writer))) {
    latest_ =
        FormDM->MainConnection
            ->value(
                "select max(PZH) from JZPZ_ZB where PZH like ? escape '!'", // some users' codes are longer
                {escapedPattern(prefix_) + "_____"})
            .toString()
            .right(5)
            .toInt();
    // An empty PZH escapes the max() above although the ID may hold a number of this series;
    // next() steps over these.
    const Dataset typed =
        FormDM->MainConnection->select("select ID from JZPZ_ZB where PZH = '' and ID like ? escape '!'",
                                       {beginningWith(prefix_)}, "JZPZ_ZB");
    for (int i = 0; i < typed.count(); ++i)
        typed_ << typed.at(i).text("ID").mid(prefix_.size(), 5).toInt();
}

// With latest_ 41 and 42 in typed_ this gives 43. Nothing is reserved in the database, so a second
// VoucherNumbers made before the first one's vouchers are stored would repeat its numbers.
QString VoucherNumbers::next() {
    do
        ++latest_;
    while (typed_.contains(latest_));
    if (latest_ > 99999)
        throw Failure("这一天的凭证编号已经用完！");
    return prefix_ + QString("%1").arg(latest_, 5, 10, QChar(u'0'));
}

Row NewVouchers::add(const QString& id, const QDate& date, const QString& word, const QString& origin) {
    const Row header = headers_.append();
    // addLine() takes the ID from the current header.
    headers_.setCurrent(header);
    header.set("ID", id);
    header.set("PZH", id);
    header.set("RQ", date);
    header.set("PZZ", word);
    header.set("DJLX", origin);
    header.set("ZDR", FormDM->UserName);
    header.set("SHR", FormDM->UserName);
    header.set("SH", "T");
    count_ = 0;
    return header;
}

Row NewVouchers::addUnaudited(const QString& id, const QDate& date) {
    const Row header = add(id, date, "记帐", "SG");
    header.set("SH", "F");
    return header;
}

Row NewVouchers::addLine(const QString& summary) {
    const Row line = lines_.append();
    line.set("ID", headers_.current().value("ID"));
    line.set("XH", ++count_);
    line.set("ZY", summary);
    return line;
}

// The first header's date stands for the whole batch, so all its vouchers belong to one month.
void NewVouchers::store(Transaction& transaction) {
    if (!headers_.isEmpty())
        requireOpenMonth(transaction, headers_.at(0).date("RQ"), lines_);
    headers_.apply(transaction);
    lines_.apply(transaction);
}

void changeBooks(const std::function<void(Transaction&)>& work) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        // The row lock comes before work() reads anything, so that it sees what the transaction
        // before it left.
        transaction.database().value("select ID from GG_XTBL" + transaction.database().forUpdate());
        work(transaction);
    });
}

Dataset lockedVoucher(Transaction& transaction, const QString& number) {
    return lockedRows(transaction, "JZPZ_ZB", {{number}});
}

// Needs the headers still in JZPZ_ZB. The two-argument arg() fills both places in one pass, so a
// "%1" within the condition stays as it is.
void releaseVoucherNumbers(Database& database, const Condition& which) {
    for (const char* table : {"FA_Change", "FA_Depreciation"})
        database.execute(QString("update %1 set VoucherWord = '', VoucherNumber = '' where VoucherNumber in "
                                 "(select ID from JZPZ_ZB where %2)")
                             .arg(table, which.sql),
                         which.values);
}

void deleteVouchers(Transaction& transaction, const Condition& which) {
    Database& database = transaction.database();
    releaseVoucherNumbers(database, which);
    database.execute("delete from JZPZ_MX where ID in (select ID from JZPZ_ZB where " + which.sql + ")",
                     which.values);
    database.execute("delete from JZPZ_ZB where " + which.sql, which.values);
}

void requireOpenMonth(Transaction& transaction, const QDate& day, const Dataset& lines) {
    // One line on such an account has the day checked; vouchers that post only elsewhere pass even
    // in a closed month.
    const Dataset accounts = transaction.database().select(
        "select BM from BM_KM where CC = 0 and (FL = '5' or LX = '成本')", {}, "BM_KM");
    for (int i = 0; i < lines.count(); ++i)
        if (accounts.find({{"BM", lines.at(i).value("KM1BM")}}))
            return requireOpenMonth(transaction, day);
}

void requireBegun(const QDate& month) {
    if (month > FormDM->BusinessDate)
        throw Failure(month.toString("yyyy年M月") + "还没有开始！");
}

// On a business date of 10 May, April gives 30 April and May gives 10 May. Unchecked, June would
// give 10 May too.
QDate closingDay(const QDate& month) {
    requireBegun(month);
    return std::min(QDate(month.year(), month.month(), month.daysInMonth()), FormDM->BusinessDate);
}

Account requiredAccountOfCode(const QString& code) {
    if (const auto account = accountByCode(code))
        return *account;
    throw Failure("会计科目[" + code + "]不存在！");
}

// The retry ends after one step, as the bare tax name has no " - " behind it. The auxiliary stays
// empty, so setAccount() fills no extra code column.
Account accountNamed(const QString& name) {
    static const QRegularExpression between(" - |－");
    const auto found = accountByCode(FindAccountCodeByName(name.split(between).last()));
    // Not everybody keeps input and output tax apart.
    const QString tax = "应交税金 - 增值税";
    if (!found && name.startsWith(tax + " - "))
        return accountNamed(tax);
    return found ? Account{found->path, found->fullName, {}} : Account{{}, name, {}};
}

Account requiredAccount(const QString& name) {
    const Account account = accountNamed(name);
    if (account.path.isEmpty())
        throw Failure(QString("请先在[帐套选项]中设置记帐科目[%1]！").arg(name));
    return account;
}

// Path {"1131"} with item code "007" becomes {"1131", "1131007"}; a path of three levels stays,
// and only the name tells the item. An item needs a path that is not empty, for last().
void setAccount(const Row& line, const Account& account, const CodeName& item) {
    QStringList path = account.path;
    QString name = account.fullName;
    if (!account.auxiliary.isEmpty())
        line.set(account.auxiliary + "BM", item.code);
    if (!item.code.isEmpty()) {
        name += " - " + item.name + "(" + item.code + ")";
        if (path.size() < 3)
            path << path.last() + item.code;
    }
    writeAccount(line, {.path = path, .fullName = name});
}
