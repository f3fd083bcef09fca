/*
 * Lists vouchers by period, voucher word and audit state, and opens or prints them from that list.
 * definition() describes the list to the report window, which calls vouchersAsked() for the rows.
 * The rows only serve to find a voucher: openVoucher() passes on the number of the current one,
 * and storedVoucher() reads the whole voucher again for printing. VoucherQuery replaces the
 * printing of the list with a run through its vouchers.
 */
#include "ledger/books/voucherquery.h"

#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/ui/messages.h"
#include "ledger/books/voucherform.h"
#include "reportframe/reportform.h"

namespace {

Dataset vouchersAsked(const ReportRequest& asked) {
    Condition where = periodCondition("RQ", asked.period);
    where += sameAs(asked, "PZZ", "PZZ");
    where += sameAs(asked, "SH", "SH");
    // By day and then by number, as print() goes down the rows in the order of the list.
    return FormDM->MainConnection->selectMany("select * from JZPZ_ZB where " + where.sql + " order by RQ, ID",
                                              where.values, "JZPZ_ZB");
}

// The list may be older than the books: a voucher deleted since then opens as a new one, which
// would print as an empty form. The failure ends the run in print() instead.
Report storedVoucher(const QString& number) {
    Voucher voucher; // refuses what the user may not see
    voucher.open(number);
    if (voucher.isNew())
        throw Failure("记帐凭证[" + number + "]已被删除！");
    Report report{.header = voucher.header, .lines = voucher.lines};
    completeVoucherReport(report);
    return report;
}

void openVoucher(ReportForm& form) {
    OpenDocumentByKind(&form, "记帐凭证", form.rows().current().text("ID"));
}

// A row leads to two places: the button in its ID column opens the voucher, while activating the
// row opens the source document that DJMC and DJID name.
ReportDefinition definition() {
    return {.name = "TFormZW_JzpzQuery",
            .caption = "凭证查询",
            .printCode = "JZPZ",
            .period = "今天",
            .filters = {{{.box = {.field = "PZZ",
                                  .caption = "凭证字：",
                                  .kind = FieldKind::Combo,
                                  .name = "ComboBox1",
                                  .width = 90,
                                  .choices = choicesOf({"记", "收", "付", "转"}),
                                  .freeText = true}},
                         {.box = {.field = "SH",
                                  .caption = "凭证状态",
                                  .kind = FieldKind::Radio,
                                  .name = "RadioGroup1",
                                  .choices = {{"%", "全部"}, {"T", "已审核"}, {"F", "未审核"}}},
                          .preset = "%"}}},
            .columns = {{.field = "ID", .caption = "凭证编号", .width = 190, .button = CellButton::Always},
                        {.field = "RQ", .caption = "编制日期"},
                        {.field = "PZZ", .caption = "凭证字", .width = 70},
                        {.field = "FJS", .caption = "附件数量"},
                        {.field = "ZDR", .caption = "制单人", .width = 90},
                        {.field = "SHR", .caption = "审核人", .width = 90},
                        {.field = "DJMC", .caption = "原始单据|类型", .width = 150},
                        {.field = "DJID", .caption = "原始单据|编号", .width = 150},
                        {.field = "SH", .caption = "审核", .width = 50, .kind = CellKind::Check}},
            .rows = vouchersAsked,
            .rowCommands = {{"JZPZ", "view-financial-account", "打开记帐凭证(&V)", openVoucher}},
            .hint = "双击 － 打开原始单据",
            .activated = opensDocument("DJMC", "DJID"),
            .title = [](const ReportRequest&) { return "记帐凭证清单"; }};
}

// Prints the vouchers instead of their list.
class VoucherQuery : public ReportForm {
public:
    explicit VoucherQuery(QWidget* parent) : ReportForm(definition(), parent) {}

private:
    // Starts at the current row, not at the top: with five rows and the third current, it prints
    // the third and offers the fourth and fifth. A refusal or a failure ends the run.
    void print() override {
        if (!rows().current() || LacksDocumentRight(this, "JZPZ", "Print"))
            return;
        const PrintFormat format = GetDocumentPrintFormat("JZPZ");
        int printed = 0;
        for (int first = rows().positionOf(rows().current()), i = first; i < rows().count(); ++i) {
            // Asked before the next row becomes current, so after a "no" the list still stands on
            // the voucher printed last.
            if (i > first && !Confirm(this, "继续打印下一张凭证吗?", true))
                return;
            // After a failure the current row is the one that failed, so printing again starts
            // with it.
            rows().setCurrent(rows().at(i));
            if (!attempt(this, "打印失败！", [&] {
                    printed += printReport(this, format, storedVoucher(rows().at(i).text("ID")));
                }))
                return;
        }
        // Reached only when the run got to the end of the list; a single voucher needs no message.
        if (printed > 1)
            MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
    }
    void designFormat() override { DesignPrintFormat(this, "DJ", "JZPZ"); }
};

} // namespace

QWidget* voucherQuery(QWidget* parent) {
    auto* form = new VoucherQuery(parent);
    form->grid()->setReadOnly(true, {"ID"}); // for its button
    // openVoucher() goes by the current row of the list, not by the row passed in here.
    form->grid()->buttonPressed = [form](const Row&, const QString&) { openVoucher(*form); };
    return form;
}
