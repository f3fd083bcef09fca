/*
 * Keeps the chart of accounts in BM_KM: up to three levels of accounts under five fixed classes.
 * An account's ID is the path of codes down to it, joined by commas, FL is the ID of what it
 * stands under, and QC joins the names on the way. fault() judges a row, complete() derives its ID
 * and QC, and store() writes the rows and passes changed names down; it relies on complete()
 * having run, since it compares QC.
 */
#include "masterdata/records/accounts.h"

#include "core/data/references.h"
#include "core/rules/context.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"

namespace {

const QString tooDeep = "科目编码不能超过三级！";
constexpr int lastLevel = 2; // from 0 on
// removalRefusal() recognizes this answer of useOf() by its text, so both must use this constant.
const QString hasItems = "当前科目有所属的子科目(明细科目)";
const char* const classNames[] = {"资产类", "负债类", "权益类", "成本类", "损益类"};

// Runs whenever an AccountRows is made, and adds the classes that are not yet there as rows with
// FL '*'. They serve as parents and give their FX to accounts below, but accountByPath() doesn't
// answer them.
QList<CodeNode> classes() {
    QList<CodeNode> roots;
    for (int i = 0; i < 5; ++i) {
        const QString number = QString::number(i + 1);
        roots.append({.id = number, .code = number, .caption = classNames[i]});
        FormDM->MainConnection->execute(
            "insert into BM_KM (ID, BM, MC, FL, FX, QY_FLAG) values (?, ?, ?, '*', ?, 'T') "
            "on conflict (ID) do nothing",
            {number, number, QString("<<%1>>").arg(classNames[i]), i == 0 || i == 3 ? "借" : "贷"});
    }
    return roots;
}

QString fullNameBelow(const QString& parent, const QString& name, int width) {
    return (parent.isEmpty() ? name : parent + " - " + name).left(width);
}

// The class isn't part of the path: "1001" under class 1 has the ID "1001", and "100101" below it
// "1001,100101".
QString pathOf(const RowView& account) {
    const QString code = account.text("BM");
    return account.integer("CC") == 0 ? code : account.text("FL") + "," + code;
}

// The account must already have its new QC. Each level gets its names before the one below builds
// on them, and the descent ends where no row has the account in FL.
void renameBelow(Transaction& transaction, const RowView& account) {
    Dataset below;
    below.open(transaction.database(), "BM_KM", "FL = ?", {account.text("ID")});
    for (int i = 0; i < below.count(); ++i)
        below.at(i).set("QC",
                        fullNameBelow(account.text("QC"), below.at(i).text("MC"), below.column("QC").width));
    below.apply(transaction);
    for (int i = 0; i < below.count(); ++i)
        renameBelow(transaction, below.at(i));
}

} // namespace

std::optional<Account> accountByPath(const QString& id) {
    const Dataset found = FormDM->MainConnection->select(
        "select QC, FZ_DW, FZ_BM, FZ_YG from BM_KM where ID = ? and FL <> '*'", {id}, "BM_KM");
    if (found.isEmpty())
        return std::nullopt;
    Account account{.path = id.split(u','), .fullName = found.at(0).text("QC"), .auxiliary = {}};
    for (const char* kind : {"DW", "BM", "YG"})
        if (found.at(0).flag(QString("FZ_") + kind))
            account.auxiliary = kind;
    return account;
}

std::optional<Account> accountByCode(const QString& code) {
    return accountByPath(
        FormDM->MainConnection->value("select ID from BM_KM where BM = ?", {code}).toString());
}

QString auxiliaryTable(const QString& kind) {
    return kind == "DW" ? "BM_WLDW" : kind == "BM" ? "BM_BM" : "BM_YG";
}

AccountRows::AccountRows()
    : CodeRows(
          {.table = "BM_KM", .title = "会计科目", .required = {}, .firstCode = "001", .roots = classes()}) {}

QList<CodeNode> AccountRows::children(const CodeNode& parent) const {
    QList<CodeNode> nodes;
    const Dataset found = FormDM->MainConnection->select(
        "select ID, BM, MC from BM_KM where FL = ? order by BM", {parent.id}, "BM_KM");
    for (int i = 0; i < found.count(); ++i)
        nodes.append({.id = found.at(i).text("ID"),
                      .code = found.at(i).text("BM"),
                      .caption = found.at(i).text("BM") + "." + found.at(i).text("MC"),
                      .level = parent.level + 1});
    return nodes;
}

// The path is computed, not read from ID, which complete() sets only later for a new row. The
// level is the CC that rows below would have: below CC 2 it is 3, which checkPlace() refuses.
CodeNode AccountRows::placeBelow(const RowView& row) const {
    return {.id = pathOf(row), .level = row.integer("CC") + 1, .common = {{"FX", row.value("FX")}}};
}

void AccountRows::checkPlace() const {
    if (parent().level > lastLevel)
        throw Failure(tooDeep);
}

void AccountRows::fillNew(const Row& row, const CodeNode& place) const {
    // Read before the base class fills the row and may set another side. The row's own side goes
    // first, then the one filled in, then that of the account above.
    const QString side = row.text("FX"); // a workbook may say it
    CodeRows::fillNew(row, place);
    if (!side.isEmpty())
        row.set("FX", side);
    else if (row.isEmpty("FX"))
        row.set("FX", FormDM->MainConnection->value("select FX from BM_KM where ID = ?", {place.id}));
}

void AccountRows::changed(const Row& row, const QString& field) {
    const QStringList flags = {"FZ_DW", "FZ_BM", "FZ_YG"};
    if (flags.contains(field) && row.flag(field))
        for (const QString& other : flags)
            if (other != field)
                row.set(other, "F");
}

void AccountRows::extract(Source source) {
    checkPlace();
    static const char* const queries[] = {
        "select BM, MC from BM_WLDW where DWLX = 1", "select BM, MC from BM_WLDW where DWLX > 1",
        "select BM, MC from BM_BM where 1 = 1", "select BM, MC from BM_YG where 1 = 1"};
    const Dataset items =
        FormDM->MainConnection->select(QString(queries[int(source)]) + " and QY_FLAG = 'T' order by BM");
    QSet<QString> present;
    for (int i = 0; i < rows.count(); ++i)
        present.insert(rows.at(i).text("BM").toLower());
    for (int i = 0; i < items.count(); ++i) {
        // The item's code is put behind that of the account above, "1122" and "07" giving
        // "112207"; itemOf() cuts the same prefix off again.
        const QString code = parent().code + items.at(i).text("BM");
        if (present.contains(code.toLower()))
            continue;
        const Row row = rows.append();
        row.set("BM", code);
        row.set("MC", items.at(i).text("MC").left(rows.column("MC").width));
        fillNew(row);
    }
    if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
}

// The item that vouchers write with this code, as the account above is kept by such items.
QString AccountRows::itemOf(const RowView& row) const {
    const auto above = accountByPath(row.text("FL"));
    return above && !above->auxiliary.isEmpty()
               ? LookupName(auxiliaryTable(above->auxiliary), row.text("BM").mid(above->code().size()))
               : QString();
}

QString AccountRows::useOf(const RowView& row) const {
    Database& database = *FormDM->MainConnection;
    // The stored ID counts, whatever has been typed since. The comma in the pattern below keeps
    // "10010" from passing as an account below "1001".
    const QString id = row.stored("ID").toString();
    if (database
            .value("select 1 from QCKMD_MX where KMID = ? or KMID like ? escape '!' limit 1",
                   {id, beginningWith(id + ",")})
            .isValid())
        return "当前科目在[期初科目余额单]中已使用";
    if (database.value("select 1 from BM_KM where FL = ? limit 1", {id}).isValid())
        return hasItems;
    const QString table = tableNaming(database, "BM_KM", row);
    return table.isEmpty() ? QString() : "当前科目在[" + table + "]中已使用";
}

QString AccountRows::removalRefusal(const RowView& row) const {
    return useOf(row) == hasItems ? "请先删除当前科目所属的子科目(明细科目)！"
                                  : CodeRows::removalRefusal(row);
}

QString AccountRows::fault(const RowView& row) const {
    const QString code = row.text("BM");
    const QString above = parent().code;
    if (code.isEmpty())
        return "当前行[编码]还没有填呢！";
    if (!code.startsWith(above, Qt::CaseInsensitive))
        return QString("当前行[编码]的前%1位必须是[%2]！").arg(above.size()).arg(above);
    if (row.integer("CC") > lastLevel)
        return tooDeep;
    // The ID must hold the path above, a comma and the code. With widths of 20 for BM and 30 for
    // ID, say, an account below "1001,100101" has 30 - 12 = 18 characters left.
    const qsizetype path = row.integer("CC") == 0 ? 0 : row.text("FL").size() + 1;
    const qsizetype most = std::min<qsizetype>(rows.column("BM").width, rows.column("ID").width - path);
    if (code.size() > most)
        return QString("当前行[编码]不能超过%1个字符！").arg(most);
    // A comma would end the code within its path.
    if (QString("12345").contains(code) || code.contains(','))
        return "当前行[编码]不能为[" + code + "]！";
    if (row.isEmpty("FX"))
        return "当前行[余额方向]还没有填呢！";
    if (row.text("MC").trimmed().isEmpty())
        return "当前行[名称]还没有填呢！";
    // Only a new or altered code is compared with its item, so a row stays valid when the item is
    // renamed later. The item's name is cut to the width of MC, as extract() does.
    const bool isNewCode = row.isNew() || row.stored("BM") != row.value("BM");
    const QString item = isNewCode ? itemOf(row) : QString();
    if (!item.isEmpty() && item.left(rows.column("MC").width) != row.text("MC"))
        return QString("当前行[编码]不能为[%1]，它在上级科目中是[%2]的编码！").arg(code, item);
    return {};
}

void AccountRows::complete(const Row& row) {
    // The account above may be waiting in the same rows and must then have been completed first,
    // as its ID and QC are used here. Otherwise it must be stored already. On the first level the
    // full name is the name alone.
    QString above;
    if (const RowView waiting = rows.find({{"ID", row.value("FL")}}))
        above = waiting.text("QC");
    else if (row.integer("CC") > 0)
        above = accountByPath(row.text("FL"))->fullName;
    row.set("ID", pathOf(row));
    row.set("QC", fullNameBelow(above, row.text("MC"), rows.column("QC").width));
}

void AccountRows::store(Transaction& transaction) {
    // Gathered before apply(), after which stored and present values may no longer differ. The
    // names below are changed in the same transaction, so they follow together with the account or
    // not at all.
    QList<RowView> renamed;
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView row = std::as_const(rows).at(i);
            !row.isNew() && row.stored("QC") != row.value("QC"))
            renamed << row;
    rows.apply(transaction);
    for (const RowView& account : std::as_const(renamed))
        renameBelow(transaction, account);
}
