/*
 * Lists the movements of one drug with a running balance after each, and offers two corrections
 * based on that list. A run passes its conditions to ledgerRows, which starts from the sum of
 * everything before the period, adds a row for each movement and closes with a total row. The
 * commands work with the conditions and rows of the last run, not with what has been chosen since,
 * and leave the writing to corrections. Other reports come in through showDrugLedger, which fills
 * in the conditions and starts the run.
 */
#include "reports/stock/drugledger.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "documents/document.h"
#include "reports/stock/corrections.h"

namespace {

const QString windowKey = "KC_TZ", caption = "药品进销存台帐";

// --- rows

QList<GridColumn> ledgerColumns() {
    QList<GridColumn> columns = {{.field = "RQ", .caption = "单据日期", .width = 80},
                                 {.field = "LX", .caption = "单据类型", .width = 76},
                                 {.field = "ID", .caption = "单据编号", .width = 128},
                                 {.field = "ZY", .caption = "摘要", .width = 100},
                                 {.field = "SCPH", .caption = "生产批号", .width = 70}};
    // Adds one group of three columns; code RK, for example, gives RKSL and RKJE. The price field
    // is passed separately because the balance has CBJJ, while the other two groups follow the
    // pattern that setMovement and setTotal rely on. Price and amount need the right to see cost,
    // the quantity doesn't.
    const auto add = [&](const QString& side, const QString& code, const QString& price,
                         const QString& name) {
        columns +=
            {{.field = code + "SL", .caption = side + "|数量", .width = 62, .decimals = FormDM->QtyDecimals},
             {.field = price,
              .caption = side + "|" + name,
              .width = 50,
              .decimals = FormDM->PriceDecimals,
              .right = "SEE_CB"},
             {.field = code + "JE", .caption = side + "|金额", .width = 68, .right = "SEE_CB"}};
    };
    add("增加", "RK", "RKDJ", "单价");
    add("减少", "CK", "CKDJ", "单价");
    add("结存", "JC", "CBJJ", "均价");
    return columns << GridColumn{.field = "JBRMC", .caption = "经办人", .width = 56};
}

Dataset emptyLedger() {
    return emptyRows(ledgerColumns(),
                     {{"RQ", FieldType::Date}, {"LX", FieldType::Text}, {"ID", FieldType::Text}});
}

// Zeros stay empty cells, and so does the cost where the balance yields none.
void setBalance(const Row& row, const Holding& left) {
    if (left.quantity != 0)
        row.set("JCSL", left.quantity);
    if (left.amount != 0)
        row.set("JCJE", left.amount);
    if (const auto cost = left.cost())
        row.set("CBJJ", *cost);
}

void setMovement(const Row& row, const Movement& movement) {
    row.set("RQ", movement.moment.left(10));
    row.set("LX", movement.kind);
    row.set("ID", movement.number);
    row.set("ZY", movement.summary);
    row.set("SCPH", movement.batch);
    row.set("JBRMC", movement.handler);
    const QString side = movement.increases ? "RK" : "CK";
    row.set(side + "JE", movement.moved.amount);
    // A movement without a price changes the value alone, so its quantity and price cells stay
    // empty.
    if (movement.price) {
        row.set(side + "SL", movement.moved.quantity);
        row.set(side + "DJ", *movement.price);
    }
}

// Unlike setBalance, this leaves negative sums empty as well as zeros.
void setTotal(const Row& row, const QString& side, const Holding& sum) {
    if (sum.quantity > 0)
        row.set(side + "SL", sum.quantity);
    if (sum.amount > 0)
        row.set(side + "JE", sum.amount);
    if (const auto price = sum.cost())
        row.set(side + "DJ", *price);
}

// What moved before the period has no row, but is part of every balance.
Dataset ledgerRows(const ReportRequest& asked) {
    Dataset rows = emptyLedger();
    Holding in, out, left;
    // With 10 left from before the period, an increase of 5 and a decrease of 3 show balances of
    // 15 and 12. The total then has 5 in, 3 out and 12 left.
    for (const MovementSum& sum : earlierSums(asked))
        left += sum.change();
    for (const Movement& movement : movementsOf(asked, asked.period)) {
        (movement.increases ? in : out) += movement.moved;
        left += movement.change();
        // The balance is brought up to date before the row is written, so each row shows the stock
        // after its own movement.
        const Row row = rows.append();
        setMovement(row, movement);
        setBalance(row, left);
    }
    // Has to stay the last row, as updateStock takes the closing balance from there.
    const Row total = addTotal(rows, {}, "LX", "合  计");
    total.set("RQ", asked.period.to);
    setTotal(total, "RK", in);
    setTotal(total, "CK", out);
    setBalance(total, left);
    return rows;
}

QList<ReportList> drugsAndBatches() {
    ReportList drugs = drugList();
    drugs.searchCaption = "药品过滤：";
    drugs.columns.insert(2, {.field = "TM", .caption = "药品条码"});
    const auto batches = [](const ListSearch& search) {
        // The choice of all batches comes first, and is the only one until a drug has been chosen
        // in the list above.
        QList<Choice> choices = {{"%", "全部"}};
        if (search.above)
            choices += choicesOf(movedBatches(search.above.text("BM")));
        Dataset rows({{"BM"}, {"SCPH"}});
        for (const Choice& choice : std::as_const(choices)) {
            const Row row = rows.append();
            // The value that limits the query goes into BM and the text the user sees into SCPH;
            // the two can differ, as they do for the entry that stands for all.
            row.set("BM", choice.value);
            row.set("SCPH", choice.text);
        }
        return rows;
    };
    return {drugs,
            {.field = "SCPH",
             .name = "DBGridEh3",
             .columns = {{.field = "SCPH", .caption = "生产批号", .width = 200}},
             .rows = batches,
             .label = "SCPH"}};
}

QString pageHeader(const ReportRequest& asked) {
    QString text = "药品编码：" + asked.value("YPBM") + "  药品名称：" + asked.names.value("YPBM");
    // Conditions that don't limit anything are left out of the printed heading.
    for (const auto& [field, name] : {std::pair("SCPH", "生产批号"), {"BMBM", "部门"}, {"CKBM", "仓库"}})
        if (const QString limit = asked.limit(field); !limit.isEmpty())
            text += QString("  %1：%2").arg(name, limit);
    const auto [from, to] = periodTexts(asked.period, false);
    return text + "  日期范围:" + from + "至" + to;
}

// --- corrections, of what the last run has shown

void updateStock(ReportForm& form) {
    if (form.rows().isEmpty() || LacksRight(&form, "KCTZ"))
        return;
    // Comes before the question, so that the user isn't asked to confirm something that would be
    // refused anyway. restoreStock tests it again within its transaction.
    requireOneStockRow(form.asked());
    if (!Confirm(&form, "您确信要以台帐中的结存数量.均价.金额更新库存明细(动态)表吗?"))
        return;
    const RowView total = form.rows().at(form.rows().count() - 1);
    // Passes on the balance as shown, which restoreStock compares with the sum of all documents. A
    // period that ends before the latest movement is therefore refused if the balance has changed
    // since.
    restoreStock(form.asked(), {total.number("JCSL"), total.number("JCJE")});
    MsgBox(&form, "更新库存成功！", "提示：", QMessageBox::Information);
}

// Proposes what the stock cost before the current row.
std::optional<double> askCost(ReportForm& form) {
    const Dataset& rows = form.rows();
    // The balance price of row 2 is proposed for row 3. The first row has none above it and
    // proposes its own.
    const RowView above = rows.at(std::max(0, rows.positionOf(rows.current()) - 1));
    const auto typed =
        InputValue(&form, "重新分摊成本", "请输入新分摊的成本均价：", ShortestNumber(above.number("CBJJ")));
    if (!typed || CheckFilled(&form, typed->trimmed(), "成本均价"))
        return {};
    // Must precede the conversion, which would turn unreadable text into a cost of 0.
    refuse(CheckDecimalText(*typed, "成本均价"));
    return typed->toDouble();
}

void recost(ReportForm& form) {
    Dataset& rows = form.rows();
    const RowView row = rows.current();
    if (!row || LacksRight(&form, "KCTZ") || LacksRight(&form, "SEE_CB"))
        return;
    // Copies the texts, which are needed again after the rows have been replaced. On the total row
    // LX is no kind of document, so check refuses it.
    const Recosting lines{row.text("LX"), row.text("ID"), form.asked().value("YPBM"), row.text("SCPH")};
    lines.check();
    const auto cost = askCost(form);
    if (!cost || !attempt(&form, "重新分摊成本失败！", [&] { lines.apply(*cost); }))
        return;
    // A transfer with an amount under increases is seen from the receiving side, whereas the new
    // cost is applied at the issuing storehouse; the message says so. This is read before the rows
    // are replaced, because row looks into them.
    const bool isElsewhere = row.text("LX") == "调拨单" && !row.isEmpty("RKJE");
    MsgBox(&form, isElsewhere ? "重新分摊成本成功！更改的是调出仓库的库存。" : "重新分摊成本成功！", "提示：",
           QMessageBox::Information);
    // A new cost changes the balances of later rows too, so the whole ledger is calculated again.
    rows = ledgerRows(form.asked());
    const RowView same = rows.find({{"LX", lines.kind}, {"ID", lines.number}, {"SCPH", lines.batch}});
    // Returns to the same line if it is still listed. Otherwise the first row will do, which
    // exists even without movements because there is always a total.
    rows.setCurrent(same ? same : rows.at(0));
}

} // namespace

ReportDefinition drugLedger() {
    return {.name = "TFormCX_TZ",
            .caption = caption,
            .period = "本月",
            .filters = {{departmentFilter(false), storehouseFilter()}},
            .needs = "YPBM",
            .lists = drugsAndBatches(),
            .columns = ledgerColumns(),
            .rows = ledgerRows,
            .firstRows = emptyLedger,
            .commands = {{"tbUpdateKC", "document-save", "更新库存[&U]", updateStock},
                         {"tbUpdateCB", "accessories-calculator", "重摊成本[&C]", recost}},
            .hint = "双击－打开单据",
            .activated =
                [](ReportForm& form, const RowView& row) {
                    // The total row has no document number, so a double click there opens nothing.
                    if (!row.isEmpty("ID"))
                        opensDocument("LX", "ID")(form, row);
                },
            .header = pageHeader,
            .landscape = true,
            .paper = paperA3,
            .titleAlign = titleCentred};
}

void showDrugLedger(QWidget* owner, const DrugScope& scope, const std::optional<Period>& period) {
    // Users who may not open the ledger from the menu don't get it this way either.
    ReportForm* ledger = menuRefusal(windowKey, caption).isEmpty() ? openReport(owner, windowKey) : nullptr;
    if (!ledger)
        return;
    ledger->clear(); // should the run be refused, the rows of another drug don't stay
    ledger->ask("BMBM", scope.department);
    if (!scope.storehouse.isEmpty()) // reservations have none
        ledger->ask("CKBM", scope.storehouse);
    if (period)
        ledger->period()->setPeriod(*period);
    // Goes before the batch, whose choices depend on the drug.
    ledger->ask("YPBM", scope.drug);
    // A row without a batch is looked up as noBatch. If the drug has no movements under that
    // batch, no batch is asked for, rather than one that isn't in the list.
    if (const QString batch = scope.batch.isEmpty() ? noBatch : scope.batch;
        movedBatches(scope.drug).contains(batch, Qt::CaseInsensitive))
        ledger->ask("SCPH", batch);
    ledger->run();
}

// Fixes the look of the button; each report supplies its own way of choosing the drug and period.
ReportCommand ledgerCommand(const std::function<void(ReportForm&)>& run) {
    return {"tbTZ", "view-list-text", "台帐[&T]", run};
}
