#include "gsp/frames/qualityprint.h"

#include "core/print/printing.h"
#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"

static Report reportOf(const QualityPrint& print) {
    return {.title = print.caption,
            .lines = *print.grid.dataset(),
            .costColumns = print.costColumns,
            .value = [named = print.named](const QString& name, const RowView&) -> std::optional<QVariant> {
                const auto found = named.find(name);
                return found == named.end() ? std::nullopt : std::optional(*found);
            }};
}

void printRegister(QWidget* owner, const QualityPrint& print) {
    const PrintFormat format = print.report.isEmpty() ? PrintFormat() : LoadGspPrintFormat(print.report);
    if (format.file.isEmpty())
        PrintDataSet(owner, shownTable(print.grid),
                     {.title = FormDM->CompanyName + print.caption,
                      .pageHeader = print.pageHeader,
                      .pageFooter = "制表日期：" + FormDM->BusinessDate.toString(Qt::ISODate),
                      .landscape = true});
    else if (printReport(owner, format, reportOf(print)))
        MsgBox(owner, "打印完成！", "提示：", QMessageBox::Information);
}

void designRegister(QWidget* owner, const QualityPrint& print) {
    const Report report = reportOf(print);
    DesignPrintFormat(owner, "GSP", print.report, &report);
}
