/*
 * Looks up one supervision code and lists the scans recorded under it in JG_JGDTB, with drug,
 * document and department. The box CODE holds the request: a change or a repeated scan runs the
 * form, and recordsOf fetches the rows for what was asked. A row keeps the kind and number of its
 * document, which openDocument needs when the row is activated. Both functions ask codeBill about
 * the kind and fall back on something else where it knows none.
 */
#include "exchange/supervision/codequery.h"

#include "core/rules/context.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "exchange/supervision/codebills.h"

#include <QLineEdit>

namespace {

Dataset recordsOf(const ReportRequest& asked) {
    static const QHash<QString, QString> others = {{"BSD", "报损单"}, {"BYD", "报溢单"}, {"PDD", "盘点单"}};
    // The code must match as a whole once its outer blanks are gone. The joins are inner ones, so
    // a scan whose drug or department no longer has a master row doesn't appear. Sorting by drug
    // first keeps the scans of one drug together in order of time.
    Dataset rows = FormDM->MainConnection->select("select J.SJ, J.YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, "
                                                  "Y.SCCJ, J.SCPH, J.DJLX, J.DJID, B.MC as BMMC, J.CZY "
                                                  "from JG_JGDTB J join BM_YP Y on Y.BM = J.YPBM join BM_BM "
                                                  "B on B.BM = J.BMBM where J.CODE = ? order by J.YPBM, J.SJ",
                                                  {asked.value("CODE").trimmed()}, "JG_JGDTB");
    rows.addColumn({.name = "LXMC"});
    for (int i = 0; i < rows.count(); ++i) {
        const CodeBill* bill = codeBill(rows.at(i).text("DJLX"));
        // A kind found neither by codeBill nor in others leaves LXMC empty; its row is still
        // listed.
        rows.at(i).set("LXMC", bill ? bill->caption : others.value(rows.at(i).text("DJLX")));
    }
    return rows;
}

void openDocument(ReportForm& form, const RowView& row) {
    const CodeBill* bill = codeBill(row.text("DJLX"));
    // Without a CodeBill the kind itself is the code of the tables, so BSD would open BSD_ZB.
    OpenDocumentByKind(&form, (bill ? bill->document : row.text("DJLX")) + "_ZB", row.text("DJID"));
}

} // namespace

ReportDefinition supervisionCodeQuery() {
    return {.name = "TFormGSP_JgmQuery",
            .caption = "电子监管码查询",
            .filters = {{{.box = {.field = "CODE",
                                  .caption = "电子监管码(&D)：",
                                  .name = "LabeledEdit_CODE",
                                  .width = 220}}}},
            .needs = "CODE",
            .changed =
                [](ReportForm& form, const QString&) {
                    form.run();
                    focusAgain(form.findChild<QWidget*>("LabeledEdit_CODE")); // for the next scan
                },
            .opened =
                [](ReportForm& form) {
                    auto* box = form.findChild<QLineEdit*>("LabeledEdit_CODE");
                    whenEntered(box, [&form, box] { // the same code once more changes nothing
                        // A text that differs from the last request is left to .changed, which
                        // would otherwise run the report a second time for the same entry.
                        if (box->text().trimmed() != form.asked().value("CODE").trimmed())
                            return;
                        form.run();
                        focusAgain(box);
                    });
                },
            .columns = {{.field = "SJ", .caption = "扫描时间", .width = 150, .kind = CellKind::Moment},
                        {.field = "YPBM"},
                        {.field = "YPMC", .width = 190},
                        {.field = "YPGG"},
                        {.field = "JXMC"},
                        {.field = "SCCJ"},
                        {.field = "SCPH"},
                        {.field = "LXMC", .caption = "单据类型", .width = 100},
                        {.field = "DJID", .width = 140},
                        {.field = "BMMC", .caption = "部门"},
                        {.field = "CZY"}},
            .rows = recordsOf,
            .hint = "双击－打开单据",
            .activated = openDocument,
            .header = [](const ReportRequest& asked) { return "电子监管码：" + asked.value("CODE"); },
            .footer = {},
            .landscape = true,
            .paper = paperA3,
            .titleAlign = titleCentred};
}
