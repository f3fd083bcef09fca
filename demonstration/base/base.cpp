/*
 * Fills the demonstration's master data and shelves. tellBase puts the master rows at the start of
 * the story and reads receipts.tsv at once, but each receipt is entered and audited only when the
 * story reaches its day. The lines of the file are grouped by receipt number, and each group
 * becomes one document.
 */
#include "demonstration/base/base.h"

#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "masterdata/lookup/supervision.h"
#include "purchase/goodsreceipt.h"

namespace {

// The columns of receipts.tsv.
enum Cell {
    // The values index the split line, so their order must be that of the file's columns. Codes
    // stays last, because a line may end before it.
    Receipt,
    DaysAgo,
    Supplier,
    Department,
    Storehouse,
    Drug,
    Batch,
    Produced,
    Expires,
    Quantity,
    Price,
    Codes // what the supervision codes of its packs begin with
};

QMap<int, QList<QStringList>> linesByReceipt() {
    QMap<int, QList<QStringList>> receipts;
    // Empty lines are dropped before text[0] is looked at, and lines that don't begin with a digit
    // are passed over. The map then gives the receipts by rising number, each with its lines in
    // file order.
    for (const QString& text : QString::fromUtf8(bundledFile("receipts.tsv")).split('\n', Qt::SkipEmptyParts))
        if (text[0].isDigit()) {
            const QStringList cells = text.split('\t');
            receipts[cells[Receipt].toInt()] << cells;
        }
    return receipts;
}

void receive(const QList<QStringList>& lines, const QDate& today) {
    GoodsReceipt receipt;
    receipt.startNew();
    // Supplier and department are taken from the first line alone, as is the day in tellBase, so
    // the lines of a receipt should agree in them.
    enterHeader(receipt, {{"DWBM", lines[0][Supplier]},
                          {"BMBM", lines[0][Department]},
                          {"JBRBM", AdministratorCode},
                          {"JSFSBM", "02"}});
    for (const QStringList& cells : lines) {
        Typed typed{{"CKBM", cells[Storehouse]}};
        if (!cells[Batch].isEmpty())
            typed.append({"SCPH", cells[Batch]});
        // Produced counts days back and Expires days ahead, both from the story's today and not
        // from the day of the receipt: 100 and 600 mean made 100 days ago and good for 600 more.
        if (!cells[Produced].isEmpty())
            typed.append({"SCRQ", today.addDays(-cells[Produced].toInt())});
        if (!cells[Expires].isEmpty())
            typed.append({"YXQZ", today.addDays(cells[Expires].toInt())});
        const Row line =
            enterLine(receipt, cells[Drug], typed + Typed{{"SL", cells[Quantity]}, {"DJ", cells[Price]}});
        // One code for each pack: the seventh gets the prefix and 00000000007. A line without the
        // Codes column gets none.
        for (int pack = 1; cells.size() > Codes && pack <= line.integer("SL"); ++pack)
            AppendSupervisionCode(receipt.head(), line, receipt.codes, "RKD",
                                  cells[Codes] + QString::number(pack).rightJustified(11, u'0'), "1");
    }
    audit(receipt);
}

} // namespace

void addBaseRows(const QDate& today) {
    addRows(bundledFile("rows.tsv"), today);
    FormDM->MainConnection->execute(
        "update GG_TB_ZB set IsExecute = 'T' where UpDownFlag <> '' or IsType in ('1', '3')");
}

void tellBase(Story& story) {
    const QDate today = story.today();
    story.atFirst([today] { addBaseRows(today); });
    for (const QList<QStringList>& lines : linesByReceipt())
        story.daysAgo(lines[0][DaysAgo].toInt(), "08:00", AdministratorCode, [=] { receive(lines, today); });
}
