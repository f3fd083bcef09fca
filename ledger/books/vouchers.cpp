#include "ledger/books/vouchers.h"

#include "core/rules/context.h"
#include "masterdata/lookup/accountlist.h"
#include "masterdata/lookup/patterns.h"

VoucherNumbers::VoucherNumbers(VoucherWriter writer, const QDate& date)
    : prefix_(date.toString("yyMMdd") + FormDM->UserCode.right(4) + QString::number(int(writer))) {
    latest_ =
        FormDM->MainConnection
            ->value("select max(PZH) from JZPZ_ZB where PZH like ? escape '!'", {beginningWith(prefix_)})
            .toString()
            .right(5)
            .toInt();
}

QString VoucherNumbers::next() {
    if (++latest_ > 99999)
        throw Failure("这一天的凭证编号已经用完！");
    return prefix_ + QString("%1").arg(latest_, 5, 10, QChar(u'0'));
}

Row NewVouchers::add(const QString& id, const QDate& date, const QString& word, const QString& origin) {
    const Row header = headers_.append();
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

Row NewVouchers::addLine(const QString& summary) {
    const Row line = lines_.append();
    line.set("ID", headers_.current().value("ID"));
    line.set("XH", ++count_);
    line.set("ZY", summary);
    return line;
}

void NewVouchers::store(Transaction& transaction) {
    headers_.apply(transaction);
    lines_.apply(transaction);
}

void deleteVouchers(Transaction& transaction, const Condition& which) {
    Database& database = transaction.database();
    database.execute("delete from JZPZ_MX where ID in (select ID from JZPZ_ZB where " + which.sql + ")",
                     which.values);
    database.execute("delete from JZPZ_ZB where " + which.sql, which.values);
}

std::optional<Account> accountByCode(const QString& code) {
    return accountByPath(
        FormDM->MainConnection->value("select ID from BM_KM where BM = ?", {code}).toString());
}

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

std::optional<Period> accountingPeriod() {
    const QDate first(FormDM->StartYear, FormDM->CurrentMonth, 1);
    if (!FormDM->AccountSetEnabled || !first.isValid())
        return std::nullopt;
    return Period{first, first.addMonths(1).addDays(-1)};
}
