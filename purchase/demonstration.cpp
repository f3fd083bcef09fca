/*
 * Plays a tab-separated resource through a GoodsReceipt as if a user typed it, so that the
 * ordinary rules apply. Neighbouring rows with the same first cell form one receipt, which is
 * audited as soon as that cell changes or the data end. Dates are given as distances in days from
 * the current business date, which is moved back for each receipt and restored after the last one.
 */
#include "purchase/demonstration.h"

#include "core/rules/context.h"
#include "purchase/goodsreceipt.h"

#include <QFile>

namespace {

// Nobody is there to choose: the data names exact codes.
class NoAsker : public Asker {
    bool confirm(const QString&) override { return true; }
    RowView pickDrug(const Dataset&) override { return {}; }
    RowView pickPartner(const Dataset&) override { return {}; }
    RowView pickBatch(const Dataset&) override { return {}; }
    std::optional<CodeName> pickStorehouse(const QString&) override { return {}; }
    QString pickName(const QString&, const QString&, const QString&) override { return {}; }
    QString addDrug(const QString&) override { return {}; }
};

} // namespace

void postDemonstrationReceipts() {
    QFile file(":/demo/receipts.tsv");
    if (!file.open(QIODevice::ReadOnly))
        throw Failure("演示数据不存在！");
    const QDate today = FormDM->BusinessDate;
    NoAsker asker;
    GoodsReceipt receipt;
    QString current;
    auto finish = [&] {
        if (receipt.isOpen())
            receipt.post(Posting::Audit, asker);
    };
    for (const QString& text : QString::fromUtf8(file.readAll()).split('\n', Qt::SkipEmptyParts)) {
        const QStringList cells = text.split('\t');
        if (text.startsWith('#') || cells[0] == "receipt")
            continue;
        if (cells[0] != current) {
            // Must come before the date moves: a receipt is audited on the business date it was
            // entered on.
            finish();
            current = cells[0];
            // Entered on its own day: some of the batches have expired since.
            FormDM->BusinessDate = today.addDays(-cells[1].toInt());
            receipt.startNew();
            receipt.enterPartner(cells[2], false, asker);
            receipt.head().set("BMBM", cells[3]);
            receipt.fieldChanged("BMBM");
            receipt.head().set("JBRBM", FormDM->UserCode);
            receipt.fieldChanged("JBRBM");
            receipt.head().set("JSFSBM", "02");
            receipt.fieldChanged("JSFSBM");
        }
        if (!receipt.lines.current().isEmpty("YPBM"))
            receipt.appendLine();
        if (!receipt.enterDrug(cells[5], DrugEntry::Picked, asker))
            throw Failure("演示数据中的药品[" + cells[5] + "]不存在！");
        const Row line = receipt.lines.current();
        auto enter = [&](const char* field, const QVariant& value) {
            line.set(field, value);
            receipt.cellChanged(line, field);
        };
        // The storehouse goes in before the batch, because cellChanged looks up the shelf by
        // storehouse, drug and batch as soon as SCPH is entered.
        enter("CKBM", cells[4]);
        enter("SCPH", cells[6]);
        if (!cells[7].isEmpty())
            enter("SCRQ", today.addDays(-cells[7].toInt()));
        // Counted from today, not from the receipt's day: with 90 in cells[1] and 30 in cells[8],
        // a receipt of 90 days ago holds a batch that expires 30 days from now.
        if (!cells[8].isEmpty())
            enter("YXQZ", today.addDays(cells[8].toInt()));
        enter("SL", cells[9]);
        enter("DJ", cells[10]);
    }
    finish();
    FormDM->BusinessDate = today;
}
