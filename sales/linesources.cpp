// The lines of a sale that come from an order, another slip or a workbook. They join no promotion and no kit.
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "sales/sale.h"

static void leaveOutOfPromotions(const Row& line) {
    line.set("ZPCX", "");
    line.set("KB", "F");
}

void Sale::copyLines(const QString& code, const QString& number, Asker& asker) {
    const bool isOrder = code == "XDD";
    head().set("ID_DHD", isOrder ? number : QString());
    const char* quantity = isOrder ? "WFSL" : "SL";
    const auto fill = [&](const Row& line, const RowView& original) {
        leaveOutOfPromotions(line);
        line.copyFrom(original, {"ZP", "DZ", "JF", "YJ", "YJ_HS", "ZK", "RT", "DJ", "DJ_HS", "DJ_LSJ"});
        placeQuantity(line, original.number(quantity));
    };
    copyEachLine(code, number, asker, fill, quantity);
    enforceLimits();
}

void Sale::takeImported(const Row& line, const RowView& drug) {
    leaveOutOfPromotions(line);
    const bool byPackages = line.number("XS") == 0 && line.number("JS") + line.number("SS") > 0;
    CalcSalesLinePackages(byPackages ? "SS" : "XS", line, rules_, doses());
    if (line.number("XS") < 0 || line.number("DJ") < 0 || line.number("JE") < 0)
        throw Failure("数量、单价和金额不能小于零！");
    line.set("SL", RoundDecimals(FormDM->QtyDecimals, line.number("XS") * doses()));
    if (line.number("ZK") == 0)
        line.set("ZK", line.flag("DZ") ? discount_ : 100);
    if (line.number("JE") != 0 || line.number("DJ") != 0)
        refuse(CalcSalesLineAmounts(line.number("JE") != 0 ? "JE" : "DJ", line, rules_));
    else
        priceLine(line);

    if (line.isEmpty("SCPH"))
        return takeStock(line, saleableBatches(line));
    if (const Dataset stock = stockOfBatch(line, line.text("SCPH")); !stock.isEmpty())
        return takeBatch(line, stock.at(0), true);
    places_.complete(line);
    line.set("CBJJ", drug.number("JJ"));
}
