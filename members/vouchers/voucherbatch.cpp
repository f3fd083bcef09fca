/*
 * Issues, changes and removes batches of cash vouchers: one row in DJQ_ZB for the batch and one
 * row in DJQ_MX for each number. VoucherBatch opens or begins the batch row, works out the number
 * range as fields are entered, and on saving a new batch writes the range out as voucher rows in
 * the same transaction. Removal is refused once a voucher of the batch has been used.
 */
#include "members/vouchers/voucherbatch.h"

#include "core/rules/context.h"
#include "documents/document.h"
#include "masterdata/lookup/lists.h"

namespace {

constexpr int mostVouchers = 100000;
const char inUse[] = "该代金券已有使用记录，不能删除！", batchTaken[] = "该批号已经使用！";

// The counter knows a voucher by its number alone.
void requireFree(Database& database, const QStringList& numbers) {
    // Numbers are text, so the range can also return ones of another length: 0955 lies between 095
    // and 104. The exact search sorts those out; it needs the sorted, equally long numbers that
    // numbers() builds, and at least one of them.
    const Dataset near = database.select("select HM from DJQ_MX where HM between ? and ? order by HM",
                                         {numbers.first(), numbers.last()}, "DJQ_MX");
    for (int i = 0; i < near.count(); ++i)
        if (const QString number = near.at(i).text("HM");
            std::binary_search(numbers.begin(), numbers.end(), number))
            throw CheckFailure("代金券编号(" + number + ")已存在！", "QH");
}

} // namespace

void VoucherBatch::open(const QString& batch) {
    rows.open(*FormDM->MainConnection, "DJQ_ZB", batch.isEmpty() ? "1 = 0" : "PH = ?",
              batch.isEmpty() ? QVariantList() : QVariantList{batch});
    if (!rows.isEmpty())
        return;
    rows.setCurrent(rows.append());
    for (const char* day : {"RQ", "QQ", "ZQ"})
        head().set(day, FormDM->BusinessDate);
    head().set("CZY", FormDM->UserName);
}

QVariant VoucherBatch::enter(const QString& field, const QString& text) {
    if (field == "PH" && RecordExists("DJQ_ZB", "PH", text))
        throw Failure(batchTaken);
    if (field == "SL") {
        if (text.toDouble() < 0 || text.toDouble() > mostVouchers)
            throw Failure(QString("[发行数量]必须在1到%1之间！").arg(mostVouchers));
        head().set("QH", "");
    }
    if (field == "SL" || (field == "QH" && text.isEmpty())) {
        head().set("ZH", "");
    } else if (field == "QH") {
        if (head().integer("SL") == 0)
            throw CheckFailure("[发行数量]不能为零！", "SL");
        if (text.toLongLong() <= 0)
            throw Failure("[起止号码]必须为数字！");
        // 1001 with a count of 100 ends at 1100. Text that is no number reads as 0 and was refused
        // above.
        const QString last = QString::number(text.toLongLong() + head().integer("SL") - 1);
        if (last.size() > rows.column("ZH").width)
            throw Failure(QString("[截止号码]不能超过%1位！").arg(rows.column("ZH").width));
        head().set("ZH", last);
    }
    return text;
}

// Pads to the length of ZH: 95 with a count of 10 ends at 104, so the list runs from 095 to 104.
// Equal lengths make text order match number order.
QStringList VoucherBatch::numbers() {
    QStringList all;
    const qint64 first = head().text("QH").toLongLong();
    for (int i = 0; i < head().integer("SL"); ++i)
        all << QString::number(first + i).rightJustified(head().text("ZH").size(), '0');
    return all;
}

void VoucherBatch::save() {
    for (const auto& [field, caption] : {std::pair("MC", "代金券名称"),
                                         {"MZ", "代金券面值"},
                                         {"SL", "发行数量"},
                                         {"QH", "起止号码"},
                                         {"PH", "批号"}})
        requireFilled(head(), field, caption);
    head().set("CZY", FormDM->UserName);
    // A stored batch yields an empty list, which skips the lock, the checks and the new voucher
    // rows.
    const QStringList issued = head().isNew() ? numbers() : QStringList();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Database& database = transaction.database();
        Dataset vouchers = Dataset::ofTable("DJQ_MX");
        if (!issued.isEmpty()) {
            database.value("select 1 from GG_XTBL" + database.forUpdate()); // one issue at a time
            // Asked again under the lock, as another user may have stored the batch since enter()
            // looked.
            if (RecordExists("DJQ_ZB", "PH", head().value("PH")))
                throw CheckFailure(batchTaken, "PH");
            requireFree(database, issued);
        }
        for (const QString& number : issued) {
            const Row voucher = vouchers.append();
            voucher.set("PH", head().value("PH"));
            voucher.set("HM", number);
        }
        vouchers.apply(transaction);
        rows.apply(transaction);
    });
}

void requireUnused(const QString& batch) {
    if (FormDM->MainConnection->value("select 1 from DJQ_MX where PH = ? and ZT = 1 limit 1", {batch})
            .isValid())
        throw Failure(inUse);
}

void removeBatch(const QString& batch) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        // First, so that a till that is taking one of them is waited for.
        transaction.database().execute("delete from DJQ_MX where PH = ? and coalesce(ZT, 0) <> 1", {batch});
        // A used voucher survives the delete above and is found here, which stops the removal
        // before the batch row goes.
        requireUnused(batch);
        transaction.database().execute("delete from DJQ_ZB where PH = ?", {batch});
    });
}
