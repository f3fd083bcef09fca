/*
 * Turns stored documents of one kind into vouchers by a rule that says which amount goes to which
 * account and side. VoucherMaker first reads what it needs and builds the vouchers in memory;
 * store then locks the documents, makes sure that they are unchanged and writes numbers and
 * vouchers in one transaction. Within make, addVoucher hands each line of the rule to post, which
 * chooses how its account is found, and addLine adds up both sides. The free functions around it
 * list the kinds, count what isn't in the books yet and take a day's vouchers back.
 */
#include "ledger/books/vouchergenerator.h"

#include "core/rules/context.h"
#include "documents/lockedrows.h"
#include "ledger/books/voucherrules.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"

#include <algorithm>
#include <map>

namespace {

// Read from a document, a payment or a way of payment, there possibly with a prefix, and written
// to the voucher line without it.
const QStringList accountColumns = {"KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC"};

// Turns the documents of one kind into vouchers. Everything is read and put together before anything is
// locked: tills go on selling meanwhile.
class VoucherMaker {
public:
    VoucherMaker(const VoucherRule& rule, const QString& title, const QDate& day)
        : rule_(rule), title_(title), day_(day) {}

    void make(VoucherNumbers& numbers);
    void store();
    int count() const { return documents_.count(); }

private:
    using Rows = QHash<QString, QList<RowView>>; // by document

    void openDocuments();
    bool uses(PostTo to) const;
    Rows rowsOf(Dataset& rows, const QString& table, const Condition& documents) const;
    double valueOf(const QString& field) const;
    double amountOf(const VoucherLine& line) const;
    bool hasAmount(const QList<VoucherLine>& lines) const;
    void addVoucher(const QString& id, const QString& postingNumber, const QList<VoucherLine>& lines);
    void post(const VoucherLine& line);
    void addNamed(Side side, double amount, const VoucherLine& line);
    void addPayment(Side side, const RowView& settlement);
    void addByDepartment(Side side, const VoucherLine& line);
    Row addCopied(Side side, double amount, const RowView& account, const QString& prefix = {});
    RowView accountOfMethod(const RowView& settlement) const;
    Row addLine(Side side, double amount, const QString& department = "BMBM");
    const Account& account(const QString& name);
    const Account& accountOfCode(const QString& code);
    CodeName partner() const;
    const CodeName& stockKeeper(const QString& department);

    // Only a reference, so the rule has to outlive the maker.
    const VoucherRule& rule_;
    const QString title_;
    const QDate day_;
    // The two maps below hold views of rows in these datasets, which therefore stay as long as the
    // maps do.
    Dataset documents_, settlement_, details_, methods_;
    Rows settlementOf_, detailsOf_;
    QHash<QString, Account> accounts_; // by name
    // A code that the chart lacks is remembered too, as an Account with an empty path.
    QHash<QString, Account> coded_;    // by code
    QHash<QString, CodeName> keepers_; // by department
    QHash<QString, QString> partners_; // their names by code, without passers-by

    RowView document_; // the one that is being booked
    // Both start at zero for each voucher and grow in addLine.
    double debit_ = 0, credit_ = 0;
    QString uneven_; // the first document whose sides differ
    NewVouchers vouchers_;
    QHash<QString, QString> postingNumbers_; // by document
};

void VoucherMaker::openDocuments() {
    Database& database = *FormDM->MainConnection;
    // Asking for less than the next day takes in the whole of the given day, whatever the time,
    // and all earlier documents still waiting. The same condition selects the partners, payments
    // and details, so that they belong to the same documents.
    const Condition waiting{unbooked(rule_) + " and RQ < ?", {day_.addDays(1)}};
    documents_.open(database, rule_.kind + "_ZB", waiting.sql, waiting.values, "RQ, ID");
    if (documents_.has("DWBM")) {
        const Dataset partners = database.selectMany(
            QString("select BM, MC from BM_WLDW where DWLX <> 4 and BM in (select DWBM from %1_ZB where %2)")
                .arg(rule_.kind, waiting.sql),
            waiting.values);
        for (int i = 0; i < partners.count(); ++i)
            partners_.insert(partners.at(i).text("BM"), partners.at(i).text("MC"));
    }
    // Payments and details are read only if the rule calls for them, and then in one query for all
    // documents instead of one for each.
    if (uses(PostTo::Methods)) {
        settlementOf_ = rowsOf(settlement_, rule_.kind + "_JS", waiting);
        methods_.open(database, "BM_JSFS");
    }
    const auto asksLines = [](const VoucherLine& line) { return line.amount.contains(unstocked); };
    if (uses(PostTo::Details) || uses(PostTo::Departments) || std::ranges::any_of(rule_.lines, asksLines))
        detailsOf_ = rowsOf(details_, rule_.kind + "_MX", waiting);
}

bool VoucherMaker::uses(PostTo to) const {
    return std::any_of(rule_.lines.cbegin(), rule_.lines.cend(),
                       [&](const VoucherLine& line) { return line.to == to; });
}

VoucherMaker::Rows VoucherMaker::rowsOf(Dataset& rows, const QString& table,
                                        const Condition& documents) const {
    // Sorting by ID and XH keeps the rows of a document in their order. A document without rows
    // isn't in the result, and value() then gives an empty list.
    rows.open(*FormDM->MainConnection, table,
              QString("ID in (select ID from %1_ZB where %2)").arg(rule_.kind, documents.sql),
              documents.values, "ID, XH");
    Rows byDocument;
    for (int i = 0; i < rows.count(); ++i)
        byDocument[rows.at(i).text("ID")] << rows.at(i);
    return byDocument;
}

void VoucherMaker::make(VoucherNumbers& numbers) {
    openDocuments();
    for (int i = 0; i < documents_.count(); ++i) {
        document_ = documents_.at(i);
        // Each document takes a number, whatever is posted for it. Under a rule with a cost,
        // number 0007 can give the vouchers 0007-1 and 0007-2, held together by 0007 in PZH.
        // Without a cost the voucher has the bare number and is made even if its amounts are zero.
        const QString number = numbers.next();
        postingNumbers_.insert(document_.text("ID"), number);
        const bool isSale = !rule_.cost.isEmpty();
        if (!isSale || hasAmount(rule_.lines)) // samples have only a cost
            addVoucher(isSale ? number + "-1" : number, number, rule_.lines);
        if (hasAmount(rule_.cost))
            addVoucher(number + "-2", number, rule_.cost);
    }
}

double VoucherMaker::valueOf(const QString& field) const {
    // A field that starts with this mark isn't in the header. The rest of its name is a column of
    // the details, summed over the rows with "N" in CB.
    if (!field.startsWith(unstocked))
        return document_.number(field);
    double sum = 0;
    for (const RowView& row : detailsOf_.value(document_.text("ID")))
        sum += row.text("CB") == "N" ? row.number(field.mid(unstocked.size())) : 0;
    return sum;
}

double VoucherMaker::amountOf(const VoucherLine& line) const {
    // With 100, 30 and 20 in its fields, "A-B-C" gives 50. The result is rounded so that the
    // comparisons with zero in hasAmount and post can be relied on.
    const QStringList fields = line.amount.split(u'-');
    double amount = valueOf(fields[0]);
    for (const QString& field : fields.mid(1))
        amount -= valueOf(field);
    return snapped(amount);
}

bool VoucherMaker::hasAmount(const QList<VoucherLine>& lines) const {
    return std::ranges::any_of(lines, [this](const VoucherLine& line) { return amountOf(line) != 0; });
}

void VoucherMaker::addVoucher(const QString& id, const QString& postingNumber,
                              const QList<VoucherLine>& lines) {
    const Row header = vouchers_.add(id, day_, rule_.word, rule_.kind);
    header.set("PZH", postingNumber);
    header.set("DJMC", title_);
    header.set("DJID", document_.text("ID"));
    debit_ = credit_ = 0;
    for (const VoucherLine& line : lines)
        post(line);
    // An uneven document is remembered instead of refused at once. It may only have changed
    // between two of the queries, and store reports such a change first.
    if (snapped(debit_ - credit_) != 0 && uneven_.isEmpty())
        uneven_ = document_.text("ID");
}

void VoucherMaker::post(const VoucherLine& line) {
    // A line can be limited to documents that have a certain value in a certain field. An empty
    // field name means no limit.
    if (!line.only.first.isEmpty() && document_.text(line.only.first) != line.only.second)
        return;
    // These amounts come from the detail rows, so the line leaves before a header amount is worked
    // out, and its way of being written plays no part.
    if (line.to == PostTo::Departments)
        return addByDepartment(line.side, line);
    double amount = amountOf(line);
    if (line.written == Written::WithAmount && amount == 0)
        return;
    Side side = line.side;
    // A debit of -50 becomes a credit of 50, which leaves the difference between the sides as it
    // was.
    if (line.written == Written::Turned && amount <= 0) {
        side = side == Side::Debit ? Side::Credit : Side::Debit;
        amount = -amount;
    }
    switch (line.to) {
    case PostTo::Methods:
        // Each payment is posted with its own JSJE. The amount worked out above has only decided
        // whether to post and on which side.
        for (const RowView& row : settlementOf_.value(document_.text("ID")))
            if (row.number("JSJE") != 0)
                addPayment(side, row);
        break;
    case PostTo::Details:
        // Here the line's amount is read as a column of the detail row, so it has to be a single
        // name and not a difference.
        for (const RowView& row : detailsOf_.value(document_.text("ID")))
            addCopied(side, row.number(line.amount), row);
        break;
    case PostTo::Header:
        addCopied(side, amount, document_, line.prefix);
        break;
    default:
        addNamed(side, amount, line);
    }
}

// New lines have to be made here, as the check in addVoucher knows only the amounts that were
// added to debit_ and credit_.
Row VoucherMaker::addLine(Side side, double amount, const QString& department) {
    const Row line = vouchers_.addLine(document_.text("ZY"));
    line.set("BMBM", document_.text(department));
    line.set(side == Side::Debit ? "JFJE" : "DFJE", amount);
    (side == Side::Debit ? debit_ : credit_) += amount;
    return line;
}

// --- accounts

// Documents keep the account that their way of payment had; those from before it had one take the present
// one.
RowView VoucherMaker::accountOfMethod(const RowView& settlement) const {
    // Either row will do for addCopied, as both have the account under the same column names.
    if (!settlement.isEmpty("KMBM"))
        return settlement;
    const RowView method = methods_.find({{"BM", settlement.text("BM")}});
    if (!method || method.isEmpty("KMBM"))
        throw Failure(QString("结算方式[%1]还没有设置会计科目！").arg(settlement.text("MC")));
    return method;
}

Row VoucherMaker::addCopied(Side side, double amount, const RowView& account, const QString& prefix) {
    // A line of zero may go without an account, as it changes no balance.
    if (amount != 0 && account.isEmpty(prefix + "KMBM"))
        throw Failure(QString("单据[%1]还没有填写会计科目！").arg(document_.text("ID")));
    // A store may have added accounts of its own. No balance would have what is posted to them here.
    const QString top = account.text(prefix + "KM1BM");
    if (amount != 0 && !top.isEmpty() && accountOfCode(top).path.isEmpty())
        throw Failure(QString("单据[%1]的会计科目[%2 %3]不存在，请先在[会计科目]中增加！")
                          .arg(document_.text("ID"), top, account.text(prefix + "KMQC")));
    const Row line = addLine(side, amount);
    for (const QString& column : accountColumns)
        line.set(column, account.text(prefix + column));
    return line;
}

// What a member pays with his card comes off his own advance.
void VoucherMaker::addPayment(Side side, const RowView& settlement) {
    const Row line = addCopied(side, settlement.number("JSJE"), accountOfMethod(settlement));
    // The copied account decides: only one that is kept by partner is written again, now with the
    // partner. An unknown code has no auxiliary, so its line stays as it was copied.
    const Account& paidTo = accountOfCode(line.text("KMBM"));
    if (paidTo.auxiliary == "DW" && document_.has("DWBM"))
        setAccount(line, paidTo, partner());
}

void VoucherMaker::addByDepartment(Side side, const VoucherLine& line) {
    Account posted = requiredAccount(line.account);
    posted.auxiliary = "BM";
    std::map<QString, double> sums;
    // Sums are kept by the department that owns the stock: 30 and 20 from two of its sections give
    // one line of 50. The map puts the lines in the order of the department codes.
    for (const RowView& row : detailsOf_.value(document_.text("ID")))
        sums[stockKeeper(row.text("BMBM")).code] += row.number(line.amount);
    for (const auto& [department, sum] : sums)
        setAccount(addLine(side, sum), posted, stockKeeper(department));
}

void VoucherMaker::addNamed(Side side, double amount, const VoucherLine& line) {
    Account posted = account(line.account);
    // A missing account matters only with an amount, and requiredAccount then has to answer for
    // it. A line of zero is written without an account and left at that.
    if (amount != 0 && posted.path.isEmpty())
        posted = requiredAccount(line.account);
    const QString department = line.prefix + "BMBM";
    const Row row = addLine(side, amount, department);
    if (posted.path.isEmpty())
        return;
    CodeName item;
    if (line.to == PostTo::Partner) {
        // Changed on a copy, so the account remembered in accounts_ keeps its own setting for
        // other lines.
        posted.auxiliary = "DW";
        item = partner();
    } else if (line.to == PostTo::Department) {
        posted.auxiliary = "BM";
        item = stockKeeper(document_.text(department));
    }
    setAccount(row, posted, item);
}

// A sale names who fetched the goods, be it for a customer who owes them.
CodeName VoucherMaker::partner() const {
    const QString code = document_.text("DWBM");
    // The registered name goes before the one in the document, which may be that of whoever
    // fetched the goods. Partners with 4 in DWLX were not read, so theirs comes from the document.
    return {code, partners_.value(code, document_.text("DWMC"))};
}

// A section sells from the stock of its department.
const CodeName& VoucherMaker::stockKeeper(const QString& department) {
    CodeName& keeper = keepers_[department];
    // An empty code marks an entry that was only just created and still has to be looked up. The
    // reference that is returned holds only until another department is added.
    if (keeper.code.isEmpty()) {
        keeper.code = OwningDeptCode(department);
        keeper.name = LookupName("BM_BM", keeper.code);
    }
    return keeper;
}

const Account& VoucherMaker::account(const QString& name) {
    const auto known = accounts_.constFind(name);
    if (known != accounts_.cend())
        return *known;
    // accountNamed is asked once for each name. A later insertion may move the entries, so callers
    // must not keep the reference across one.
    return *accounts_.insert(name, accountNamed(name));
}

const Account& VoucherMaker::accountOfCode(const QString& code) {
    const auto known = coded_.constFind(code);
    return known != coded_.cend() ? *known : *coded_.insert(code, accountByCode(code).value_or(Account()));
}

void VoucherMaker::store() {
    QList<QVariantList> keys;
    for (int i = 0; i < documents_.count(); ++i)
        keys << QVariantList{documents_.at(i).value("ID")};
    // Both datasets have to be in the same order for the comparison below. Sorting waits until
    // make is done, as it books the documents by date.
    documents_.sort("ID");
    FormDM->MainConnection->write([&](Transaction& transaction) {
        requireWithin(lockedPeriod(transaction), day_, "编制日期");
        // Locking comes before comparing: a document found unchanged then stays so until the
        // numbers are written.
        Dataset documents = lockedRows(transaction, documents_.table(), keys);
        documents.sort("ID");
        if (!documents.sameRows(documents_))
            throw Failure("单据已被其他用户修改，请重新编制！");
        if (!uneven_.isEmpty()) // though nobody booked it after its header was read and before its payments
            throw Failure(QString("单据[%1]的借方和贷方金额合计不相等！").arg(uneven_));
        // The numbers go into the locked rows and are applied in the same transaction as the
        // vouchers, so that neither is stored without the other.
        for (int i = 0; i < documents.count(); ++i)
            documents.at(i).set("PZH", postingNumbers_.value(documents.at(i).text("ID")));
        documents.apply(transaction);
        vouchers_.store(transaction);
    });
}

} // namespace

Dataset voucherKinds() {
    Dataset kinds = FormDM->MainConnection->select(
        "select ShortName, FullName, IsMake from GG_PZ where IsVoucher = 'T' order by ID", {}, "GG_PZ");
    // Kinds without a rule are dropped. One that has a rule but no window is kept only if its
    // table has at least one document.
    kinds.setFilter([](const RowView& kind) {
        const VoucherRule* rule = voucherRule(kind.text("ShortName"));
        return rule &&
               (rule->hasWindow ||
                FormDM->MainConnection->value("select 1 from " + rule->kind + "_ZB limit 1").isValid());
    });
    return kinds;
}

void makeVouchers(const VoucherRule& rule, const QString& title, const QDate& day, VoucherNumbers& numbers) {
    VoucherMaker maker(rule, title, day);
    maker.make(numbers);
    maker.store();
    // A server that hasn't looked at so many new rows yet plans as if there were none: the next ledger would
    // take a minute.
    if (maker.count() > 1000)
        for (const char* table : {"JZPZ_ZB", "JZPZ_MX"})
            FormDM->MainConnection->execute(QString("analyze ") + table);
}

QStringList missingFromBooks(const QDate& day) {
    QStringList missing;
    const auto count = [&](const QString& table, const QString& which, const QString& title) {
        const int found =
            FormDM->MainConnection
                ->value("select count(*) from " + table + " where RQ < ? and " + which, {day.addDays(1)})
                .toInt();
        if (found > 0)
            missing << QString("%1张%2").arg(found).arg(title);
    };
    count("JZPZ_ZB", "SH = 'F'", "未审核的记帐凭证");
    const Dataset kinds = voucherKinds();
    for (int i = 0; i < kinds.count(); ++i)
        if (const RowView kind = kinds.at(i); kind.flag("IsMake")) {
            // Not null here, as voucherKinds keeps only the kinds that have a rule.
            const VoucherRule& rule = *voucherRule(kind.text("ShortName"));
            count(rule.kind + "_ZB", unbooked(rule), kind.text("FullName"));
        }
    return missing;
}

QDate lastVoucherDay() {
    const auto month = accountingPeriod();
    // Without an accounting period the last day of 9999 sets no real limit. If no voucher
    // qualifies, max gives null and the date is invalid.
    return FormDM->MainConnection
        ->value("select max(RQ) from JZPZ_ZB where DJLX not in ('SG', 'JZ', 'JTGZ', 'ZFGZ') and RQ <= ?",
                {month ? month->to : QDate(9999, 12, 31)})
        .toDate();
}

void withdrawVouchers(const VoucherRule& rule, const QDate& day) {
    const Condition made{"RQ = ? and DJLX = ?", {day, rule.kind}};
    FormDM->MainConnection->write([&](Transaction& transaction) {
        requireWithin(lockedPeriod(transaction), day, "上次编制日期");
        requireOpenMonth(transaction, day);
        // This has to come before the deletion, as it finds the documents by the PZH of vouchers
        // that are still stored. The two vouchers of a sale share that number, so either leads to
        // the document.
        transaction.database().execute(
            QString("update %1_ZB set PZH = '' where PZH in (select PZH from JZPZ_ZB where %2)")
                .arg(rule.kind, made.sql),
            made.values);
        deleteVouchers(transaction, made);
    });
}
