/*
 * Proposes, checks and stores the codes of records, and makes the pinyin initials of their names.
 * NextCode finds the greatest code of a group and hands it to nextFreeCode, which counts up past
 * codes that are in use or listed in GG_SCBM. Another workstation may take the code before it is
 * saved: ProposedCodes::write then catches the duplicate, renews the codes it was told of and runs
 * the work again. NewCodes serves many rows from sets that its constructor reads once. Table names
 * from callers pass through knownTable before they are put into SQL here.
 */
#include "masterdata/lookup/codes.h"

#include "core/data/doubt.h"
#include "core/data/references.h"
#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"

namespace {

QStringList texts(const QString& sql, const QVariantList& values = {}) {
    const Dataset found = FormDM->MainConnection->select(sql, values);
    QStringList result;
    for (int i = 0; i < found.count(); ++i)
        result << found.at(i).value(found.columns().first().name).toString();
    return result;
}

} // namespace

// "A099" gives "A100"; a tail of nines grows by one digit.
QString countedUp(QString code) {
    qsizetype i = code.size();
    // Works from the right through the digits at the end: a nine becomes 0 and carries on, the
    // first other digit takes the carry and ends it. "A199" becomes "A190", "A100", then "A200".
    while (i > 0 && code[i - 1] >= u'0' && code[i - 1] <= u'9') {
        --i;
        if (code[i] != u'9') {
            code[i] = QChar(code[i].unicode() + 1);
            return code;
        }
        code[i] = u'0';
    }
    // No digit was left to take the carry: "A99" is "A00" by now and gets the 1 before its zeros,
    // "A100". A code without digits at its end gets a 1 behind it.
    return code.insert(i, u'1');
}

// The length decides first, so that "10" beats "9", which a plain comparison of texts would turn
// round. Equal codes are not greater.
bool isGreaterCode(const QString& code, const QString& other) {
    return code.size() != other.size() ? code.size() > other.size()
                                       : code.compare(other, Qt::CaseInsensitive) > 0;
}

QString nextFreeCode(const QString& table, const QString& last, const QString& first) {
    const TableInfo& info = knownTable(table, {"BM"});
    // Without a last code the first one is itself a candidate; otherwise the search starts one
    // above the last.
    QString next = last.isEmpty() ? first : countedUp(last);
    // In a tree the length of the level is the limit: after "99" comes "100", which is longer than
    // two characters and gives "". Elsewhere the width of BM is the limit.
    const qsizetype most =
        info.column("FL") ? (last.isEmpty() ? first : last).size() : info.column("BM")->width;
    // Goods may lie in a department's usual storehouse that nobody has entered, and tills find a member by
    // his code and by his card.
    const QString stocked = info.name == u"BM_CK"     ? " union all select 1 from KC_KCDTB where CKBM = ?"
                            : info.name == u"BM_WLDW" ? " union all select 1 from HY_CARD where CARD = ?"
                                                      : "";
    // Each round asks for one candidate, and a row from any part of the union means that it is
    // taken. The extra value is bound only when the extra part is there, to keep values and
    // question marks in step.
    while (FormDM->MainConnection
               ->value("select 1 from " + info.name +
                           " where BM = ? union all select 1 from GG_SCBM where TableName = ? and BM = ?" +
                           stocked,
                       QVariantList{next, info.name, next} +
                           (stocked.isEmpty() ? QVariantList() : QVariantList{next}))
               .isValid())
        next = countedUp(next);
    return next.size() <= most ? next : QString();
}

// The drugs and partners of all stores meet at the head office. Those of a store have the mark of its user's
// document numbers in their codes, and the head office counts without them.
static bool meetsOthers(const QString& table) {
    return table == "BM_WLDW" || table == "BM_YP";
}

QString firstCode(const QString& table, const QString& group, const QString& suffix) {
    // With group "A", user number "12" and suffix "0001", a store starts at "A12-0001" and the
    // head office at "A0001".
    const bool isStores = meetsOthers(table) && FormDM->AccountSetType != 0;
    return group + (isStores ? FormDM->UserNo + "-" : "") + suffix;
}

QString NextCode(const CodeRequest& request) {
    const TableInfo& table = knownTable(request.table, {"BM"});
    QString sql = "select BM from " + table.name;
    QVariantList values;
    if (!request.column.isEmpty()) {
        // The column's name comes from the catalogue because it can't be bound as a value.
        sql += " where " + knownTable(request.table, {request.column}).column(request.column)->name +
               (request.beginning ? " like ? escape '!'" : " = ?");
        values << (request.beginning ? beginningWith(request.value) : request.value);
    }
    const QString group = request.value == "*" ? QString() : request.value,
                  first = firstCode(table.name, group, request.firstSuffix);
    if (meetsOthers(table.name) && !request.column.isEmpty()) {
        const bool isStores = FormDM->AccountSetType != 0;
        // A store counts only codes that begin with its own group and mark and have four or more
        // characters behind them. The head office leaves out the marked ones: for group "A",
        // "A0007" counts and "A12-0007" doesn't. Chopping four characters leaves the bare mark
        // only if the first suffix is four long.
        sql += QString(" and BM %1 ? escape '!'").arg(isStores ? "like" : "not like");
        values << escapedPattern(isStores ? first.chopped(4) : group) + (isStores ? "____%" : "_%-____%");
    }
    // Longest first: after "9" and "10" comes "11". In a tree, a longer one is off its level.
    const char* order =
        table.column("FL") ? " order by length(BM), BM desc" : " order by length(BM) desc, BM desc";
    QString last = FormDM->MainConnection->value(sql + order + " limit 1", values).toString();
    // Rows on the screen may not be stored yet: with "0007" in the table and "0009" on the screen,
    // the search goes on from "0009" and tries "0010".
    if (isGreaterCode(request.after, last))
        last = request.after;
    return nextFreeCode(table.name, last, first);
}

QString CodeExists(const QString& table, const QString& code) {
    return RecordExists(table, "BM", code) ? "该编码已存在!" : QString();
}

// A drug that several stores have entered has a code of each, and its bar code under all of them.
QString barCodeRefusal(const QString& barCode, const QString& drug, const QString& name) {
    // Drugs without a bar code don't clash with each other.
    if (barCode.isEmpty())
        return {};
    // A code that ends in a hyphen and four characters. Two drugs of the same name may share a bar
    // code if either code looks like this; with different names, or with two plain codes, the
    // other drug is reported.
    const QString storesCode = "%-____";
    const Dataset other = FormDM->MainConnection->select(
        "select BM, MC from BM_YP where BM <> ? and BM in "
        "(select BM from BM_YP where TM = ? union select YPBM from YP_YPDM where YPTM = ?) "
        "and not (MC = ? and (BM like ? or cast(? as text) like ?)) limit 1",
        {drug, barCode, barCode, name, storesCode, drug, storesCode}, "BM_YP");
    return other.isEmpty() ? QString()
                           : QString("条码[%1]已被[%2-%3]使用，不能用于[%4-%5]！")
                                 .arg(barCode, other.at(0).text("BM"), other.at(0).text("MC"), drug, name);
}

QString CheckCodeInUse(const QString& table, const RowView& record, const QString& caption,
                       const QString& purpose, const QStringList& leftOut) {
    const QString user = tableNaming(*FormDM->MainConnection, table, record, leftOut);
    return user.isEmpty() ? QString() : QString("该[%1]在[%2]中已使用，不能%3！").arg(caption, user, purpose);
}

Dataset LoadCodeChildren(const QString& table, const QString& parent, bool enabledOnly) {
    // All four columns are demanded, even when disabled rows are wanted and QY_FLAG isn't asked.
    const TableInfo& info = knownTable(table, {"BM", "MC", "FL", "QY_FLAG"});
    return FormDM->MainConnection->select("select BM, MC from " + info.name + " where FL = ?" +
                                              (enabledOnly ? " and QY_FLAG = 'T'" : "") + " order by BM",
                                          {parent}, info.name);
}

QStringList UnknownDrugCategories() {
    return texts("select distinct LB from BM_YP where LB not in (select BM from BM_YPLB) order by LB");
}

// The type is bound twice: a category that is entered only for another type still counts as
// unknown.
QStringList UnknownPartnerCategories(int partnerType) {
    return texts("select distinct LB from BM_WLDW where DWLX = ? and LB <> '' and LB not in "
                 "(select BM from BM_DWLB where LX = ?) order by LB",
                 {partnerType, partnerType});
}

void WriteCodes(const std::function<void(Transaction&)>& work) {
    try {
        FormDM->MainConnection->write(work);
    } catch (const DatabaseFailure& failure) {
        // The kind is kept with the new text, because ProposedCodes::write decides by it whether
        // to try again.
        if (failure.kind == DatabaseFailure::Duplicate)
            throw DatabaseFailure(failure.kind, "该编码已存在!");
        throw;
    }
}

void ProposedCodes::add(const RowView& row) {
    if (row.has("BM"))
        codes_.insert(row.id(), row.text("BM"));
}

// Compares the row with the code remembered under its id, so a code that the user has changed no
// longer counts as proposed and renew leaves it alone.
bool ProposedCodes::has(const RowView& row) const {
    const auto code = codes_.constFind(row.id());
    return code != codes_.cend() && *code == row.text("BM");
}

// The work runs again from its start after each renewal, so it must take the codes from the rows
// each time and not keep earlier ones.
void ProposedCodes::write(Dataset& rows, const std::function<void(Transaction&)>& work) {
    for (int tries = 1;; ++tries) {
        try {
            return WriteCodes(work);
        } catch (const DatabaseFailure& failure) {
            // Stays set for later calls, too: a save whose outcome is unknown may show itself only
            // when the user saves again and meets his own row as a duplicate.
            inDoubt_ |= isInDoubt(failure);
            // The order matters: the fifth failure is passed on before renew could change the rows
            // once more. When renew finds nothing to change, the duplicate is passed on as well.
            if (failure.kind != DatabaseFailure::Duplicate || tries == 5 || !renew(rows))
                throw;
        }
    }
}

bool ProposedCodes::renew(Dataset& rows) {
    bool renewed = false;
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        if (!row.isNew() || !has(row) || !RecordExists(rows.table(), "BM", row.text("BM")))
            continue;
        QString code = row.text("BM");
        // After a broken connection, a stored record with the same code and name is taken for this
        // very row. A new code would store it twice, so the user is told to look.
        if (inDoubt_ && LookupName(rows.table(), code) == row.text("MC"))
            throw Failure("[" + code + " " + row.text("MC") +
                          "]在与数据库的连接断开时已经保存，请重新打开后核对！");
        // The table doesn't know the other unsaved rows, so a code that one of them bears is
        // skipped here.
        do
            code = nextFreeCode(rows.table(), code);
        while (!code.isEmpty() && std::as_const(rows).find({{"BM", code}}));
        if (code.isEmpty())
            return false;
        row.set("BM", code);
        // Remembers the new code, or has() would take it for one typed by the user and the next
        // try couldn't renew it.
        add(row);
        renewed = true;
    }
    return renewed;
}

NewCodes::NewCodes(const QString& table, const QString& key, const Dataset& unsaved) : key_(key) {
    const TableInfo& info = knownTable(table, {key});
    for (const QString& code : texts("select " + info.column(key)->name + " from " + info.name))
        taken_.insert(code.toUpper());
    // Codes of unsaved rows count as taken, so give() would refuse such a row if it came with its
    // own code. Upper case makes "a01" and "A01" the same.
    for (int i = 0; i < unsaved.count(); ++i)
        taken_.insert(unsaved.at(i).text(key).toUpper());
    for (const QString& code : texts("select BM from GG_SCBM where TableName = ?", {info.name}))
        deleted_.insert(code.toUpper());
}

bool NewCodes::give(const Row& row, const QString& first) {
    const bool isProposal = row.isEmpty(key_);
    if (isProposal) {
        // A reference into the hash, so each series goes on where it stopped: if "0001" and "0002"
        // are taken, the first row gets "0003" and the next starts from there and gets "0004".
        QString& code = latest_[first];
        if (code.isEmpty())
            code = first;
        while (taken_.contains(code.toUpper()) || deleted_.contains(code.toUpper()))
            code = countedUp(code);
        row.set(key_, code);
    } else if (taken_.contains(row.text(key_).toUpper())) {
        // A code that the row brings is checked against those taken, not against the deleted ones,
        // which are only kept from being proposed.
        throw Failure("该编码已存在!");
    }
    taken_.insert(row.text(key_).toUpper());
    return isProposal;
}

QHash<QChar, QChar> PinyinReadings() {
    const Dataset own = FormDM->MainConnection->select("select HZ, JP from GG_HZ", {}, "GG_HZ");
    QHash<QChar, QChar> readings;
    // Only entries of one character and one letter are used; a later one for the same character
    // replaces the earlier.
    for (int i = 0; i < own.count(); ++i)
        if (own.at(i).text("HZ").size() == 1 && own.at(i).text("JP").size() == 1)
            readings.insert(own.at(i).text("HZ").front(), own.at(i).text("JP").toUpper().front());
    return readings;
}

void SetInitials(const Row& row, const QHash<QChar, QChar>& readings, const QString& name,
                 const QString& initials) {
    // Tables without the column are passed over, and long initials are cut to its width.
    if (row.has(initials))
        row.set(initials, PinyinInitials(row.text(name), readings).left(row.column(initials).width));
}

void RegeneratePinyin(Dataset& rows, const QString& source, const QString& target) {
    // Read once for all rows; the default argument of SetInitials would query the table at each
    // call.
    const QHash<QChar, QChar> readings = PinyinReadings();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.protect(rows);
        for (int i = 0; i < rows.count(); ++i)
            SetInitials(rows.at(i), readings, source, target);
        rows.apply(transaction);
    });
}

// The pattern is open only at its front: "现金" also finds "库存现金", but an exact name is sorted
// first. Among the others the lowest code wins.
QString FindAccountCodeByName(const QString& name) {
    return FormDM->MainConnection
        ->value("select KMBM from GG_KM where KMMC like ? escape '!' "
                "order by case when KMMC = ? then 0 else 1 end, KMBM, KMMC limit 1",
                {"%" + escapedPattern(name), name})
        .toString();
}
