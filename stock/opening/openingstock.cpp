/*
 * Keeps the opening stock of drugs. Lines arrive by picking a drug, by import or by typing, and
 * each way ends with quantity, packages, unit price and amount worked out from one another. Checks
 * on batch, expiry and storehouse guard both the import and the saving. Posting asks about the
 * ledger's opening figure for goods, then leaves the stock to GoodsDocument and looks after shelf
 * lives and dates around it.
 */
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "masterdata/lookup/places.h"
#include "stock/opening/opening.h"

OpeningStock::OpeningStock()
    : KeepingDate({.code = "QCKCD",
                   .lines = drugLines(),
                   .totals = {{"ZSL", "SL", "总数量"}, {"ZJE", "JE", "总金额"}}},
                  {.codes = "QCKCD", .offersNewDrugs = true, .isOpening = true}) {}

void OpeningStock::fillNewHeader(const Row&) {
    setDepartment(OwningDeptCode(FormDM->UserDeptCode));
}

void OpeningStock::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    // The line may have held another drug, whose batch, dates and place mustn't stay. Only then
    // can places_ complete the storehouse.
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "CKBM", "HWBH", "JCSL", "JRSL"})
        line.set(field, {});
    places_.complete(line);
    line.set("SL", 1);
    line.set("DJ", drug.value("JJ"));
    // Comes after the price is set, because it works out the amount as 1 × DJ.
    cellChanged(line, "SL");
}

// Completes a line read from a workbook, whose figures win over calculated ones. The order
// matters: the quantity comes first, then the price and amount that depend on it.
void OpeningStock::takeImported(const Row& line, const RowView& drug) {
    if (!line.isEmpty("CKBM")) {
        const auto storehouse = places_.find(line.text("CKBM"));
        if (!storehouse)
            throw Failure("该部门没有仓库[" + line.text("CKBM") + "]！");
        line.set("CKMC", storehouse->name);
    }
    if (line.text("CB") != "A")
        line.set("SCPH", {});
    if (line.integer("YXQX") <= 0)
        line.set("YXQZ", {});
    // Starts from whichever date is there: the expiry date if it is given, otherwise the
    // production date.
    completeDates(line, line.isEmpty("YXQZ") ? "SCRQ" : "YXQZ");
    places_.complete(line);
    CalcLinePackages(line.number("SL") == 0 ? "SS" : "SL", line);
    // With neither price nor amount, the drug's JJ is the price. With an amount of 100 for 3
    // pieces and no price, DJ becomes 33.3333 and the amount stays 100.
    if (line.isEmpty("JE") && line.isEmpty("DJ"))
        line.set("DJ", drug.value("JJ"));
    if (line.isEmpty("JE"))
        line.set("JE", RoundMoney(line.number("SL") * line.number("DJ")));
    if (line.isEmpty("DJ") && line.number("SL") != 0) // or a corrected quantity would be worth nothing
        line.set("DJ", RoundDecimals(4, line.number("JE") / line.number("SL")));
    refuse(rangeRefusal("金额", line.number("JE")));
    using enum LinePart; // or thousands of lines couldn't be saved for one
    requireParts(lines, line, {Expiry, Batch, Storehouse});
    requireNowhereElse(line);
}

// Whoever imports a corrected workbook would double what came right the first time.
void OpeningStock::requireNowhereElse(const RowView& line) const {
    // The query doesn't look at the header, so a document that isn't audited counts too. This
    // document is left out by its number.
    const QString other =
        FormDM->MainConnection
            ->value("select ID from QCKCD_MX where YPBM = ? and SCPH = ? and CKBM = ? and ID <> ? limit 1",
                    {line.text("YPBM"), line.text("SCPH"), line.text("CKBM"), number()})
            .toString();
    if (!other.isEmpty())
        throw Failure("已在期初药品库存单[" + other + "]中，请在那里修改！");
}

Document::Entry OpeningStock::enterCell(const Row& line, const QString& field, const QString& text,
                                        Asker& asker) {
    if (field == "SCPH" && line.text("CB") != "A")
        return {};
    return GoodsDocument::enterCell(line, field, text, asker);
}

// Dates and batch don't touch the amounts and return early. A typed amount only renews the totals
// and leaves the unit price alone.
void OpeningStock::cellChanged(const Row& line, const QString& field) {
    if (field == "SCRQ" || field == "YXQZ")
        return completeDates(line, field);
    if (field == "SCPH")
        return giveBatchToCodes(line, codes);
    const bool isQuantity = field == "SL" || field == "JS" || field == "SS";
    // Must run before the amount is worked out: if JS or SS was typed, SL follows from it, and the
    // amount uses SL.
    if (isQuantity)
        CalcLinePackages(field, line);
    // The refusal is held back until the line and the totals agree again. An amount out of range
    // is set to 0 and the totals renewed, and only then does refuse() throw.
    QString refusal;
    if (isQuantity || field == "DJ") {
        const double amount = RoundMoney(line.number("SL") * line.number("DJ"));
        refusal = rangeRefusal("金额", amount);
        line.set("JE", refusal.isEmpty() ? amount : 0);
    }
    recalculateTotals();
    refuse(refusal);
}

void OpeningStock::checkLine(const RowView& line, SaveMode) {
    using enum LinePart;
    requireParts(lines, line, {Expiry, Codes, Batch, Quantity, Storehouse});
}

void OpeningStock::completeHeader() {
    head().set("ZY", "期初库存[" + lines.at(0).text("YPMC").left(22) + "]");
}

QList<StockMove> OpeningStock::stockMoves(const RowView& line) const {
    StockMove move = incomingMove(stockDepartment(), line);
    move.lent = line.number("JCSL");
    move.borrowed = line.number("JRSL");
    // Goods borrowed can be sold and goods lent can't: with 10 available from the line itself, 3
    // borrowed and 2 lent, 11 are available.
    move.available += move.borrowed - move.lent;
    return {move};
}

bool OpeningStock::ask(Posting posting, Asker& asker) {
    double value = 0;
    // Lines with CB "N" don't count towards the account 库存商品.
    for (int i = 0; i < lines.count(); ++i)
        value += lines.at(i).text("CB") == "N" ? 0 : lines.at(i).number("JE");
    return GoodsDocument::ask(posting, asker) &&
           confirmOpenedAccounts(head().date("RQ"), posting, {{"库存商品", value}}, asker);
}

void OpeningStock::book(const Booking& booking) {
    if (!booking.isReceived)
        learnShelfLives(booking, lines);
    GoodsDocument::book(booking);
    // When an audit is undone, the dates are dealt with after the base class has booked the stock.
    if (!booking.isAudit())
        forgetDates(booking, stockDepartment(), {}, lines);
}
