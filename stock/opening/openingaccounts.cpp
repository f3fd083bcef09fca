/*
 * Keeps the opening figures of the accounts as a tree of lines, typed on the lowest accounts and
 * summed up to the root. A typed cell passes enterCell, then cellChanged, which derives the
 * balance and calls sumUp; sumUp ends in cellChanged for the parent, so the two climb until lineOf
 * finds no account. pull fills lines below an account from audited opening documents and starts
 * the same climb. Before an audit, ask puts the doubts to the user one by one, while
 * confirmOpenedAccounts compares from the other side, when one of those documents is posted.
 */
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "ledger/books/vouchergenerator.h"
#include "masterdata/lookup/codes.h"
#include "stock/opening/opening.h"

namespace {

// YE_JF and YE_DF are missing here because deriveBalance works them out on each line, parents
// included; they are never summed.
const QStringList typedAmounts = {"NC_JF", "NC_DF", "LJ_JF", "LJ_DF"};
const QString inventory = "库存商品";
const QStringList pullable = {"应收账款", "应付账款", "预收账款", "预付账款", inventory};

// Their balance stands on the credit side: pull writes them to NC_DF, and difference turns their
// sign.
bool isCredit(const QString& name) {
    return name == "应付账款" || name == "预收账款";
}

// Rounded before the test, so that an amount which rounds to nothing is stored as empty and not as
// 0.
void setAmount(const Row& line, const QString& field, double amount) {
    amount = RoundMoney(amount);
    line.set(field, amount == 0 ? QVariant() : QVariant(amount));
}

// The net goes to one side and the other is emptied. With NC_JF 100, LJ_JF 50 and LJ_DF 180, debit
// is -30: YE_JF is empty and YE_DF is 30.
void deriveBalance(const Row& line) {
    const double debit =
        line.number("NC_JF") + line.number("LJ_JF") - line.number("NC_DF") - line.number("LJ_DF");
    setAmount(line, "YE_JF", std::max(debit, 0.0));
    setAmount(line, "YE_DF", std::max(-debit, 0.0));
}

QString indented(const QString& name, int level) {
    return QString(4 * level, ' ') + name;
}

// BM, MC and JE of the departments or partners, from the audited documents of a year. What was settled since
// counts too: its vouchers take it off.
Dataset pulledAmounts(const QString& name, int year) {
    Database& database = *FormDM->MainConnection;
    // The end is the first day of the next year and is itself excluded, so the whole of 31
    // December counts.
    const QVariantList period{QDate(year, 1, 1), QDate(year + 1, 1, 1)};
    if (name == inventory)
        return database.select(
            "select Z.BMBM as BM, max(Z.BMMC) as MC, sum(M.JE) as JE from QCKCD_ZB Z join QCKCD_MX M on "
            "M.ID = Z.ID where Z.SH = 'T' and Z.RQ >= ? and Z.RQ < ? and M.CB <> 'N' group by Z.BMBM",
            period);
    // WJS 300 and EJS 200 count as 500, but as 300 in a row of 会员充值. Those rows belong to 预收账款;
    // for another name the second place repeats the name, to fill both placeholders.
    return database.select(
        "select M.DWBM as BM, max(M.DWMC) as MC, sum(M.WJS + case M.KXLX when '会员充值' then "
        "0 else coalesce(M.EJS, 0) end) as JE from QCWLD_ZB Z join "
        "QCWLD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and Z.RQ >= ? and Z.RQ < ? and M.KXLX in (?, ?) group by M.DWBM",
        period + QVariantList{name, name == "预收账款" ? QString("会员充值") : name});
}

QString difference(const QString& name, double balance, double documents) {
    // balance comes as debit less credit. An 应付账款 of 500 arrives as -500, is turned to 500 and
    // agrees with documents of 500. Both are rounded first, so that tails of the floating point
    // sums don't count as a difference.
    const double found = RoundMoney(isCredit(name) ? -balance : balance), expected = RoundMoney(documents);
    return found == expected ? QString()
                             : QString("\n[%1]是%2，期初单据合计%3")
                                   .arg(name, FormatNumber(2, found, true), FormatNumber(2, expected, true));
}

// What is booked already stays in the balances, also those of the next year.
bool hasBooksBefore(const QDate& day) {
    // Vouchers count up to the day itself, opening balances only up to 1 January: those of the
    // same year are found by auditedDocumentOf.
    return FormDM->MainConnection
        ->value("select 1 from JZPZ_ZB where SH = 'T' and RQ < ? union all "
                "select 1 from QCKMD_ZB where SH = 'T' and RQ < ? limit 1",
                {day, QDate(day.year(), 1, 1)})
        .isValid();
}

QString auditedDocumentOf(int year) {
    return FormDM->MainConnection
        ->value("select ID from QCKMD_ZB where SH = 'T' and RQ >= ? and RQ < ? order by ID limit 1",
                {QDate(year, 1, 1), QDate(year + 1, 1, 1)})
        .toString();
}

} // namespace

bool confirmOpenedAccounts(const QDate& day, Posting posting, const QMap<QString, double>& amounts,
                           Asker& asker) {
    // The stored documents lack this one before its audit and still have it before the audit is
    // undone. With 1000 stored and 200 here, 1200 is expected after an audit and 800 after undoing
    // it.
    const int sign = posting == Posting::Audit ? 1 : -1;
    const Condition opened = periodCondition("Z.RQ", {{day.year(), 1, 1}, {day.year(), 12, 31}});
    Database& database = *FormDM->MainConnection;
    // Until some opening balance is audited, of whatever year, there is nothing to disagree with.
    if (!database.value("select 1 from QCKMD_ZB where SH = 'T' limit 1").isValid())
        return true;
    QString differences;
    for (const auto [name, amount] : amounts.asKeyValueRange()) {
        const double balance =
            database
                .value("select sum(coalesce(M.YE_JF, 0) - coalesce(M.YE_DF, 0)) from QCKMD_ZB Z join "
                       "QCKMD_MX M on M.ID = Z.ID where Z.SH = 'T' and M.KMBM = ? and " +
                           opened.sql,
                       QVariantList{FindAccountCodeByName(name)} + opened.values)
                .toDouble();
        const QString found =
            difference(name, balance, pulledAmounts(name, day.year()).sum("JE") + sign * amount);
        // Stock is valued at cost, so a user without that right learns that it differs but not by
        // which figures.
        const bool isShown = name != inventory || hasOtherRight("SEE_CB");
        differences += found.isEmpty() || isShown ? found : "\n[" + name + "]与期初单据不符";
    }
    return differences.isEmpty() ||
           asker.confirm(actionText(posting) + "后，期初科目余额中：\n" + differences +
                         "\n\n请随后在[期初科目余额]中重新提取。您确信要" + actionText(posting) + "吗?");
}

OpeningAccountBalances::OpeningAccountBalances()
    : KeepingDate({.code = "QCKMD",
                   .lines = Lines{.key = "KMID", .source = Lines::Offered, .order = "KMID", .number = ""}}) {}

void OpeningAccountBalances::fillNewHeader(const Row& header) {
    header.set("ZY", "期初会计科目余额");
    const Dataset accounts =
        FormDM->MainConnection->select("select * from BM_KM where QY_FLAG = 'T' order by ID", {}, "BM_KM");
    // Only accounts in use get a line at the start. Reading them by ID leaves insertLine, which
    // searches from the end, little to step over.
    for (int i = 0; i < accounts.count(); ++i)
        addAccount(accounts.at(i));
    goToLine(0);
}

Row OpeningAccountBalances::insertLine(const QString& path) {
    // Steps back over greater paths, so the lines stay in path order and children follow their
    // parent. Into 1 / 1,1001 / 2, the path 1,1002 goes between the last two.
    int position = lines.count();
    while (position > 0 && lines.at(position - 1).text("KMID").compare(path, Qt::CaseInsensitive) > 0)
        --position;
    const Row line = lines.insert(position);
    line.set("ID", number());
    line.set("KMID", path);
    return line;
}

// Doesn't look for a line that is there already; lineOf does that. FL, the parent's path, is what
// the sums and searches climb by.
Row OpeningAccountBalances::addAccount(const RowView& account) {
    const Row line = insertLine(account.text("ID"));
    line.set("KMBM", account.value("BM"));
    line.set("KMMC", indented(account.text("MC"), account.integer("CC")));
    line.copyFrom(account, {"FL", "FX"});
    return line;
}

Row OpeningAccountBalances::lineOf(const QString& account) {
    // An audited document gets no new lines: what it lacks comes back as an empty row.
    if (const Row line = lines.find({{"KMID", account}}); line || isAudited())
        return line;
    const Dataset found =
        FormDM->MainConnection->select("select * from BM_KM where ID = ?", {account}, "BM_KM");
    if (found.isEmpty())
        return {};
    // The parent is fetched first, and it fetches its own, so the whole chain above exists.
    // Whether this is the first child must be asked before addAccount, or the new line would find
    // itself.
    const Row above = lineOf(found.at(0).text("FL"));
    const bool isFirst = above && !lines.find({{"FL", above.text("KMID")}});
    const Row line = addAccount(found.at(0));
    // If 500 was typed on the parent, the child takes the 500 and the sum stays 500. Without this,
    // the next sumUp would overwrite it with what the children have.
    if (isFirst) { // what was typed above it must stand below from now on
        line.copyFrom(above, typedAmounts);
        deriveBalance(line);
    }
    return line;
}

// They may have been entered since the lines were made.
void OpeningAccountBalances::addAccountsBelow(const QString& path) {
    const Dataset accounts = FormDM->MainConnection->select(
        "select ID from BM_KM where FL = ? and QY_FLAG = 'T' order by BM", {path}, "BM_KM");
    for (int i = 0; i < accounts.count(); ++i)
        lineOf(accounts.at(i).text("ID"));
}

bool OpeningAccountBalances::isParent(const RowView& line) const {
    // Lines come first because those that pull makes for partners and departments needn't be in
    // the chart. The chart is asked too, since a child may not have its line yet.
    return lines.find({{"FL", line.text("KMID")}}) ||
           FormDM->MainConnection
               ->value("select 1 from BM_KM where FL = ? and QY_FLAG = 'T' limit 1", {line.text("KMID")})
               .isValid();
}

Document::Entry OpeningAccountBalances::enterCell(const Row& line, const QString&, const QString& text,
                                                  Asker&) {
    if (isParent(line)) {
        // The missing children are added before the refusal, so the user has the lines on which to
        // type.
        addAccountsBelow(line.text("KMID"));
        throw Failure("非末级科目，不能直接填写数字！");
    }
    // Text that isn't a number reads as 0 and empties the cell, too.
    return text.toDouble() == 0 ? QVariant() : QVariant(text);
}

void OpeningAccountBalances::cellChanged(const Row& line, const QString&) {
    deriveBalance(line);
    sumUp(line.text("FL"));
}

void OpeningAccountBalances::sumUp(const QString& path) {
    const Row parent = lineOf(path);
    if (!parent)
        return;
    // Only direct children are added, as their figures already contain what lies below them. The
    // parent's own figures are replaced, and become empty when no child is left.
    for (const QString& field : typedAmounts) {
        double sum = 0;
        for (int i = 0; i < lines.count(); ++i)
            if (lines.at(i).text("FL") == path)
                sum += lines.at(i).number(field);
        setAmount(parent, field, sum);
    }
    cellChanged(parent, {});
}

void OpeningAccountBalances::removeLine(const Row& line) {
    if (!line || isAudited())
        return;
    if (isParent(line))
        throw Failure("非末级科目，不能删除！");
    // Read before the removal, while the line still has its path.
    const QString parent = line.text("FL");
    lines.remove(line);
    sumUp(parent);
}

OpeningAccountBalances::Trial OpeningAccountBalances::trialBalance() const {
    const auto debitOf = [this](const char* path) {
        const RowView line = lines.find({{"KMID", QString(path)}});
        return line ? line.number("YE_JF") - line.number("YE_DF") : 0;
    };
    // Only the top accounts are read, which hold the sums of the rest. Credit balances are turned
    // positive: 900 of assets, -600 and -300 become 900, 600 and 300, with a difference of 0.
    const double assets = debitOf("1"), liabilities = -debitOf("2"), equity = -debitOf("3");
    return {assets, liabilities, equity, RoundMoney(assets - liabilities - equity)};
}

// Closing a month carries forward what moved in it, not what was there before.
bool OpeningAccountBalances::hasOpenIncome() const {
    // Equal figures in LJ_JF and LJ_DF cancel out in deriveBalance and raise no doubt. Deeper
    // accounts show up in the sums of those directly below 5.
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i);
            line.text("FL") == "5" && line.number("YE_JF") != line.number("YE_DF"))
            return true;
    return false;
}

QString OpeningAccountBalances::differences() const {
    QString differences;
    for (const QString& name : pullable) {
        const Dataset documents = pulledAmounts(name, head().date("RQ").year());
        const RowView line = lines.find({{"KMBM", FindAccountCodeByName(name)}});
        // An account with neither documents nor pulled lines was typed by hand and isn't compared.
        // Pulled lines whose documents are gone are compared with 0.
        if (!documents.isEmpty() || (line && hasPulledLines(line.text("KMID"))))
            differences +=
                difference(name, line ? line.number("YE_JF") - line.number("YE_DF") : 0, documents.sum("JE"));
    }
    return differences;
}

// Of partners or departments, which stay when their documents are gone.
bool OpeningAccountBalances::hasPulledLines(const QString& path) const {
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i);
            line.text("FL") == path && !(line.isEmpty("DWBM") && line.isEmpty("BMBM")))
            return true;
    return false;
}

QStringList OpeningAccountBalances::doubts() const {
    const QDate day = head().date("RQ");
    const QString date = day.toString(Qt::ISODate);
    QStringList doubts;
    if (hasOpenIncome())
        doubts << "损益类科目有期初余额，[结转损益]不会结转它们！\n\n请在它们的[本年累计]借方和贷方录入相同的"
                  "金额，并将差额录入[本年利润]。";
    if (trialBalance().difference != 0)
        doubts << "期初余额不平,";
    if (hasBooksBefore(day))
        doubts << date + "以前已经记帐，这些帐的余额会自动转入，不需要再录入：本单的金额将加在上面！\n\n";
    if (const QString other = auditedDocumentOf(day.year()); !other.isEmpty())
        doubts << QString("%1年的期初科目余额已经有单据[%2]，本单的金额将加在上面！\n\n要更正它，请取消审核后"
                          "修改。")
                      .arg(day.year())
                      .arg(other);
    if (const QString found = differences(); !found.isEmpty())
        doubts << "期初科目余额与期初单据不符：\n" + found + "\n\n";
    if (const QStringList earlier = missingFromBooks(day.addDays(-1)); !earlier.isEmpty())
        doubts << QString("%1以前还没有记帐：%2。\n\n编制记帐凭证时，它们的金额会加到期初余额上，期初余额不能"
                          "包含它们。")
                      .arg(date, earlier.join("、"));
    return doubts;
}

bool OpeningAccountBalances::ask(Posting posting, Asker& asker) {
    // Undoing an audit asks nothing. The first no ends the questions and refuses the audit;
    // without doubts the answer is yes.
    return posting == Posting::Unaudit || std::ranges::all_of(doubts(), [&](const QString& doubt) {
               return asker.confirm(doubt + "您确信要审核通过吗?");
           });
}

bool OpeningAccountBalances::canPull(const QString& name) {
    return pullable.contains(name);
}

void OpeningAccountBalances::pull(const QString& name) {
    const Dataset found = FormDM->MainConnection->select("select * from BM_KM where BM = ?",
                                                         {FindAccountCodeByName(name)}, "BM_KM");
    if (found.isEmpty())
        return;
    const RowView account = found.at(0);
    const QString path = account.text("ID");
    const bool isStock = name == inventory;
    const int year = head().date("RQ").year();
    const Dataset amounts = pulledAmounts(name, year);
    // Thrown before a line is touched, so figures pulled earlier remain.
    if (amounts.isEmpty())
        throw Failure(QString("%1年没有已审核的期初[%2]！").arg(year).arg(name));
    for (int i = 0; i < amounts.count(); ++i) {
        const RowView item = amounts.at(i);
        // The partner's code is appended to the account's: for account 1122 at path 1,1122,
        // partner 007 gets code 1122007 and path 1,1122,1122007.
        const QString code = account.text("BM") + item.text("BM");
        Row line = lines.find({{"KMID", QString(path + "," + code)}});
        // The flag is needed only to add a line; one that is there is filled regardless.
        if (!line && !account.flag(isStock ? "FZ_BM" : "FZ_DW"))
            continue;
        if (!line) {
            line = insertLine(path + "," + code);
            line.set("KMBM", code);
            line.set("KMMC", indented(item.text("MC"), account.integer("CC") + 1));
            line.set(isStock ? "BMBM" : "DWBM", item.value("BM"));
            line.set("FX", isStock ? QString("借") : account.text("FX"));
            line.set("FL", path);
        }
        // The amount replaces the old one, so pulling twice doesn't double it. LJ_JF and LJ_DF are
        // left alone and still count in the balance.
        setAmount(line, isCredit(name) ? "NC_DF" : "NC_JF", item.number("JE"));
        deriveBalance(line);
    }
    // Without lines below, summing would wipe what was typed on the account itself.
    if (lines.find({{"FL", path}}))
        sumUp(path);
    lines.setCurrent(lineOf(path));
}
