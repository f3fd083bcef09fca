/*
 * Lists the audited receipts, payments and write-offs that settled one document, by date, and
 * closes with a total. One union query reads the three kinds of settlement; for other than four
 * kinds of document, what was settled on the document itself is put in front of them. The dataset
 * is complete before the listing opens, so the row callback ignores the period and hands back what
 * it captured.
 */
#include "core/rules/context.h"
#include "core/ui/listing.h"
#include "documents/dialogs/dialogs.h"

void ShowSettlementHistory(QWidget* owner, const RowView& header, const QString& kind) {
    const QString number = header.text("ID");
    Dataset rows = FormDM->MainConnection->select(
        "select * from (select Z.RQ as RQ, '收款单' as DJMC, Z.ID as ID, M.XJS, Z.JBRMC, Z.BZ from SKD_ZB "
        "Z join SKD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJLX = ? and M.DJID = ? "
        "union all select Z.RQ, '付款单' as DJMC, Z.ID as ID, M.XJS, Z.JBRMC, Z.BZ "
        "from FKD_ZB Z join FKD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJLX = ? and M.DJID = ? "
        "union all select Z.RQ, '核销单' as DJMC, Z.ID as ID, M.XJS, Z.JBRMC, Z.BZ "
        "from HXD_ZB Z join HXD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJLX = ? and M.DJID = ?) R order by RQ, ID",
        {kind, number, kind, number, kind, number}, "SKD_ZB");
    // These four kinds get no row for the header's own amount. For the others it goes on top,
    // outside the order by date.
    if (!QStringList{"DHD", "XDD", "SKD", "FKD"}.contains(kind)) {
        const Row now = rows.insert(0);
        now.copyFrom(header, {"RQ", "ID", "XJS", "JBRMC", "BZ"});
        now.set("DJMC", "现结算");
    }
    // Summed after the header's row was inserted, so 100 settled at once and two receipts of 30
    // and 20 give 150.
    const double sum = rows.sum("XJS");
    const Row total = rows.append();
    total.set("DJMC", "合  计");
    total.set("XJS", sum);
    showListing(
        owner,
        {.name = "TFormCX_JSLC",
         .caption = "结算历程",
         .columns = {{.field = "RQ", .caption = "日期", .width = 85},
                     {.field = "DJMC", .caption = "类型", .width = 80},
                     {.field = "ID", .caption = "单据编号", .width = 150},
                     {.field = "XJS", .caption = "金额", .width = 90, .right = header.column("WJS").see},
                     {.field = "JBRMC", .caption = "经办人", .width = 80},
                     {.field = "BZ", .width = 240}},
         .rows = [rows](const Period&) { return rows; },
         .hasPeriod = false});
}
