/*
 * Checks requests to change stored data, records the decision on them and, on agreement, makes the
 * change. checkRequest tests the new content with the same function that later prepares it for
 * storing, so an unfit one is found before the approval. Agreement and refusal both go through
 * decide, which for an agreement has carryOut write the change in the same transaction. A request
 * names its column by caption, so checking and carrying out both look it up among the changeable
 * columns. For business documents only the decision is recorded.
 */
#include "gsp/changes/requests.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/ui/entry.h"
#include "documents/document.h"
#include "documents/lockedrows.h"
#include "gsp/approvals/approval.h"
#include "gsp/frames/qualityrecord.h"
#include "members/list/members.h"

#include <QRegularExpression>

// In order: the kind as stored in LX, the table, its key column and the menu whose right is
// needed. An empty table marks requests about documents, and the code tests for just that.
const QList<ChangeTarget> changeTargets = {
    {"药品资料", "BM_YP", "BM", "ZL_YP"},
    {"首营品种", "GSP_FirstMedicine", "YPBM", "GSP_FirstMedicine"},
    {"往来单位", "BM_WLDW", "BM", "ZL_WLDW"},
    {"首营企业", "GSP_FirstEnterprise", "DWBM", "GSP_FirstEnterPrise"},
    {"业务数据", {}, {}, {}},
};

namespace {

const QString agreed = "同意";

// Not the record's code, nor signatures and approval, nor what the program keeps or the category says.
QList<Column> changeableColumns(const ChangeTarget& target) {
    // The pattern has to match the whole name: QZ1 and RQ1 are kept out, while a column named RQ
    // would stay.
    static const QRegularExpression kept(
        R"(^((QZ|RQ)\d|SHR|SHRQ|TPSJ|DWLX|CBJJ|(YINS|YINF|YUS|YUF|WL)YE|CARD_.*|LJXF|(LJ|DX|SY)JF|ZJXFRQ)$)");
    // A copy, since the catalogue's own list must stay whole. Columns without a caption go too,
    // because a request could not name them.
    QList<Column> columns = Catalogue::instance().table(target.table)->columns;
    columns.removeIf([&](const Column& column) {
        return column.name == target.key || column.caption.isEmpty() || column.type == FieldType::Blob ||
               kept.match(column.name).hasMatch();
    });
    return columns;
}

CheckFailure unknownItem(const QString& item) {
    return CheckFailure("[" + item + "]不是可以变更的项目！", "XM");
}

// If two columns share a caption, the first one in the catalogue is taken.
Column columnOfCaption(const ChangeTarget& target, const QString& item) {
    for (const Column& column : changeableColumns(target))
        if (column.caption == item)
            return column;
    throw unknownItem(item);
}

// Turns what was typed into what is stored, or throws. checkRequest calls it only to see whether
// it throws; carryOut uses the result.
QString newContent(const Column& column, const QString& typed) {
    const Failure unfit("[" + column.caption + "]不能修改为“" + typed + "”！");
    if (column.name == "QYLX") {
        // A type may be given by name or number: the third name and a typed 3 both give 3. Other
        // words turn into 0 and are refused like a number beyond the list.
        const int type =
            enterpriseTypeNames.contains(typed) ? int(enterpriseTypeNames.indexOf(typed)) + 1 : typed.toInt();
        if (type < 1 || type > enterpriseTypeNames.size())
            throw unfit;
        return QString::number(type);
    }
    const QString text = readEntry(column, FormDM->DecimalsOf(column.name), column.caption, typed);
    const QStringList flags{"T", "F"};
    // A column whose default is T or F is taken for a flag and accepts nothing else.
    if (flags.contains(column.defaultValue) && !flags.contains(text))
        throw unfit;
    return text;
}

// Goes through the master record instead of the bare table, so that its handling of entries and
// saving applies. The order counts: the value is set before changed and memberChanged run, and
// save comes last so that it includes what they alter.
void changeMaster(Transaction& transaction, const ChangeTarget& target, const QString& code,
                  const QString& field, const QString& content) {
    const auto record = masterRecord(target.table);
    record->open(code);
    record->head().set(field, record->enter(field, content));
    record->changed(field);
    if (const Row partner = record->head(); partner.has("DWLX") && partner.integer("DWLX") == 3)
        memberChanged(partner, field); // a level brings its price and discount
    record->save(transaction);
}

// Whoever agrees must be allowed to make the change himself, and is refused what he would be refused there.
void carryOut(Transaction& transaction, const RowView& request) {
    const ChangeTarget target = targetOf(request);
    if (target.table.isEmpty())
        return;
    const Column column = columnOfCaption(target, request.text("XM"));
    // The rights are checked before anything is written; the right to add approvals matters only
    // if the approval's own table is to change.
    refuse(menuRefusal(target.menu, target.kind));
    for (const ApprovalKind* kind : {&drugApproval, &supplierApproval})
        if (kind->table == target.table)
            refuse(documentRefusal(kind->right, "Add"));
    refuse(changeRefusal(column));
    const QString content = newContent(column, request.text("XNR").trimmed());
    if (target.isMaster())
        return changeMaster(transaction, target, request.text("BM"), column.name, content);
    Dataset changed;
    changed.open(transaction.database(), target.table, target.key + " = ?", {request.text("BM")});
    if (changed.isEmpty())
        throw Failure(QString("[%1]中没有编码为[%2]的记录！").arg(target.kind, request.text("BM")));
    changed.at(0).set(column.name, content);
    if (target.table == drugApproval.table)
        drugApproval.alsoStore(transaction.database(), changed.at(0));
    changed.apply(transaction);
}

void decide(const RowView& seen, const QString& decision) {
    // The database's clock, so that times do not depend on the user's machine.
    const QDateTime now = FormDM->MainConnection->now();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Dataset stored = rowAsSeen(transaction, "GSP_SJXGJL", seen);
        // request belongs to stored: what is set on it is written by apply. It is fetched within
        // the transaction, so the test of YJ does not rest on the row the user was shown.
        const Row request = stored.at(0);
        if (!request.isEmpty("YJ"))
            throw Failure("该申请已审批！");
        // Only agreement needs a second person; users may refuse their own requests. If carryOut
        // throws, YJ has not been set and the request stays undecided.
        if (decision == agreed) {
            if (isOwnName(request.text("SQR")) && !FormDM->IsAdministrator())
                throw Failure("不能审批自己的申请，请由他人审批！");
            carryOut(transaction, request);
        }
        request.set("YJ", decision);
        request.set("SHR", FormDM->UserName);
        request.set("SHRQ", now);
        stored.apply(transaction);
    });
}

void requireChosen(const RowView& request, const QString& field, const QString& caption) {
    if (request.isEmpty(field))
        throw CheckFailure("请先选择[" + caption + "]！", field);
}

} // namespace

// An empty or unknown kind throws, so callers can take an empty table as the sign for documents.
ChangeTarget targetOf(const RowView& request) {
    for (const ChangeTarget& target : changeTargets)
        if (target.kind == request.text("LX"))
            return target;
    throw CheckFailure("请先选择[数据类型]！", "LX");
}

QStringList changeItems(const ChangeTarget& target) {
    QStringList items;
    if (target.table.isEmpty())
        for (const DocumentKind& kind : documentKindsWith(DocumentKind::ChangedOnRequest))
            items << kind.title;
    else
        for (const Column& column : changeableColumns(target))
            items << column.caption;
    return items;
}

// The columns are named as in master data, with the day in MC where a name would be; ten
// characters keep the date and drop the time. An unknown number gives an empty result, an unknown
// kind throws.
Dataset findRequestedDocument(const QString& kind, const QString& number) {
    for (const DocumentKind& document : documentKindsWith(DocumentKind::ChangedOnRequest))
        if (document.title == kind)
            return FormDM->MainConnection->select(
                "select ID as BM, substr(cast(RQ as text), 1, 10) as MC from " + document.header +
                    " where ID = ?",
                {number}, "GSP_SJXGJL");
    throw Failure("请先选择[单据类型]！");
}

// The kind comes first because it decides which fields are required and which items are valid, and
// the item must be valid before its content can be tested. The first failure ends the check and
// names its field.
void checkRequest(const RowView& request) {
    const ChangeTarget target = targetOf(request);
    if (target.table.isEmpty()) {
        requireChosen(request, "XM", "单据类型");
        requireFilled(request, "BM", "单据编号");
    } else {
        requireChosen(request, "BM", target.kind);
        requireChosen(request, "XM", "变更项目");
    }
    if (!changeItems(target).contains(request.text("XM")))
        throw unknownItem(request.text("XM"));
    requireFilled(request, "YNR", "原内容");
    requireFilled(request, "XNR", "新内容");
    if (!target.table.isEmpty())
        try { // whoever agrees could only refuse it
            // Trimmed as in carryOut, so that both judge the same text.
            newContent(columnOfCaption(target, request.text("XM")), request.text("XNR").trimmed());
        } catch (const Failure& unfit) {
            throw CheckFailure(unfit.text(), "XNR"); // it names the drug's column
        }
    requireFilled(request, "BGYY", "变更原因");
}

bool isAgreed(const RowView& request) {
    return request.text("YJ") == agreed;
}

void agreeToRequest(const RowView& request) {
    decide(request, agreed);
}

void refuseRequest(const RowView& request) {
    decide(request, "不同意");
}

// Only agreed requests are protected, and administrators may remove even those; undecided and
// refused ones pass.
void checkRequestRemoval(const RowView& request) {
    if (isAgreed(request) && !FormDM->IsAdministrator())
        throw Failure("该记录已审核，不能删除！");
}

void removeRequest(const RowView& request) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        removeAsSeen(transaction, "GSP_SJXGJL", request, checkRequestRemoval);
    });
}
