// At which prices and from whom a drug was bought, the cheapest first.
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "reports/documentreports.h"
#include "reports/sumsheet.h"

namespace {

// Extends the usual list of drugs by the place of origin and a box with the retail price.
// Inserting at 4 needs at least four columns in drugList().
ReportList drugsWithPrice() {
    ReportList list = drugList();
    list.columns.insert(4, {.field = "CDMC", .caption = "产地"});
    list.rows = [](const ListSearch& search) {
        // Text confirmed while ForcePage is set turns the last argument of the search off; an
        // empty text leaves it on.
        const bool askedByEnter = FormDM->ForcePage && !search.text.isEmpty();
        return OpenDrugSearch(search.field, search.text, !askedByEnter);
    };
    list.boxes = {{.field = "LSJ", .caption = "零售价：", .name = "DBEdit1"}};
    return list;
}

// Lists the audited receipt lines of the chosen drug, by its code or also by its name.
Dataset receiptLines(const ReportRequest& asked) {
    Condition drug{"M.YPBM = ?", {asked.value("YPBM")}};
    // The name is the chosen drug's, from asked.names. The values are joined in the order of the
    // two conditions, because the placeholders are filled by position.
    if (asked.value("ByName") == "T") { // it may have had another one
        const Condition named = anyContains({"M.YPMC"}, asked.names.value("YPBM"));
        drug = {drug.sql + " or " + named.sql, drug.values + named.values};
    }
    Condition where = auditedIn(asked);
    where += drug;
    if (const Condition visible = visibleDrugs("BJ");
        !visible.sql.isEmpty()) // others may have that name, too
        where += {"M.YPBM in (select BM from BM_YP where " + visible.sql + ")", visible.values};
    // Equal prices are ordered by the full time of the receipt, though the list shows its day
    // only; the number decides last. The first row is therefore the earliest purchase at the
    // lowest price.
    return FormDM->MainConnection->selectMany(
        "select Z.ID, date(Z.RQ) as RQ, Z.BMMC, Z.DWMC, M.SCPH, M.YXQZ, M.SL, M.DJ, M.JE from " +
            linesOf("RKD") + " where " + where.sql + " order by M.DJ, Z.RQ, Z.ID",
        where.values, "RKD_MX");
}

// Runs after the rows are there and writes the drug's present stock into the footer. The sum has
// no limit to a department or to the report's period. A drug without stock rows gives null, which
// counts as 0, and 0 is shown as a blank.
void showStockEverywhere(ReportForm& form) {
    const double stock =
        snapped(FormDM->MainConnection
                    ->value("select sum(KYSL) from KC_KCDTB where YPBM = ?", {form.asked().value("YPBM")})
                    .toDouble());
    form.grid()->setFooterTexts(
        {{"ID", "当前库存数量"}, {"SL", stock == 0 ? QString() : FormatNumber(FormDM->QtyDecimals, stock)}});
}

} // namespace

// YPBM has to be chosen before the report can run: both the receipt lines and the stock in the
// footer are looked up by it.
ReportDefinition purchasePrices() {
    ReportFilter byName = checkFilter("ByName", "按[药品名称]分析");
    byName.box.name = "CheckBox1";
    return {.name = "TFormCG103",
            .caption = "药品进价分析表",
            .period = "今年",
            .filters = {{byName}},
            .needs = "YPBM",
            .lists = {drugsWithPrice()},
            .columns = {{.field = "ID", .caption = "单据号码", .width = 140},
                        {.field = "RQ", .caption = "单据日期", .width = 95},
                        {.field = "BMMC", .caption = "部门", .width = 90},
                        {.field = "DWMC", .caption = "供货商", .width = 210, .right = "SEE_GHS"},
                        {.field = "SCPH", .caption = "生产批号"},
                        {.field = "YXQZ", .caption = "有效期至"},
                        quantityColumn("SL", "数量"),
                        {.field = "DJ", .caption = "单价", .width = 80},
                        amountColumn("JE", "金额")},
            .rows = receiptLines,
            .ran = showStockEverywhere,
            .sortable = true,
            .landscape = true,
            .titleAlign = titleCentred};
}
