/*
 * Lists partners' certificates by the day they end, in a window that can export and print the
 * list. certificatesEnding runs one query per table and certificate type and picks the rows by
 * date in memory, since the ends are read as text. The window opens empty; search fills the rows
 * and notes the choices it used, and export and print label their output with these notes rather
 * than with the current filters.
 */
#include "gsp/approvals/expirywarning.h"

#include "core/data/database.h"
#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/excelexport.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "gsp/approvals/approval.h"
#include "masterdata/lookup/gates.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLineEdit>

// The empty result, which is also the window's first content. ZJLX and ZJXQ borrow the definition
// of MC under their own names.
static Dataset noCertificates() {
    const Dataset partners = Dataset::ofTable("BM_WLDW");
    Dataset rows({partners.column("BM"), partners.column("MC"), partners.column("DZ"), partners.column("DH"),
                  partners.column("LXR")});
    for (const char* name : {"ZJLX", "ZJXQ"}) {
        Column text = partners.column("MC");
        text.name = name;
        rows.addColumn(text);
    }
    return rows;
}

Dataset certificatesEnding(const QDate& from, const QDate& before) {
    // The shared list must keep its order, so a copy is rearranged: certificate number 0 goes last
    // and the others stay in sequence.
    QList<Certificate> ordered = certificates;
    std::stable_partition(ordered.begin(), ordered.end(),
                          [](const Certificate& is) { return is.number != 0; });
    Dataset rows = noCertificates();
    for (const QString table : {"GSP_FirstEnterprise", "GSP_Customer"})
        for (const Certificate& certificate : ordered) {
            // Number 3 makes the column XQ3, read under the name ZJXQ. The comparison with '' also
            // drops nulls. A partner gets a row for each certificate that qualifies, so it can
            // appear several times.
            const Dataset held = FormDM->MainConnection->select(
                QString("select W.BM, W.MC, W.DZ, W.DH, W.LXR, F.XQ%1 as ZJXQ from %2 F "
                        "join BM_WLDW W on W.BM = F.DWBM where F.XQ%1 <> '' order by W.BM")
                    .arg(certificate.number)
                    .arg(table),
                {}, "BM_WLDW");
            for (int i = 0; i < held.count(); ++i) {
                const QDate end = certificateEnd(held.at(i).text("ZJXQ"));
                // from is included and before is not: with today as the border, a certificate that
                // ends today is still current and not yet expired. Text that gives no valid date
                // is passed over.
                if (!end.isValid() || (from.isValid() && end < from) || (before.isValid() && end >= before))
                    continue;
                const Row row = rows.append();
                row.copyFrom(held.at(i));
                row.set("ZJLX", certificate.caption);
            }
        }
    return rows;
}

namespace {

const QString current = "证件未过期单位", expired = "证件已过期单位";

class ExpiryWarning : public QWidget {
public:
    explicit ExpiryWarning(QWidget* parent) : QWidget(parent) {
        setObjectName("TFormGSP_ZJGQTX");
        setWindowTitle("企业证件过期提预警");
        grid_ = new DataGrid(&rows_, {{"BM", "编码"},
                                      {"MC", "名称", 240},
                                      {"DZ", "地址", 240},
                                      {"DH", "电话"},
                                      {"LXR", "联系人"},
                                      {"ZJLX", "证件类型", 280},
                                      {"ZJXQ", "证件效期", 110}});
        grid_->setObjectName("DBGridEh1");
        grid_->setSortable(false);
        // The layout is loaded under the window's object name, so that name has to be set before.
        LoadGridLayout(grid_, objectName());
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(makeCommands());
        layout->addLayout(makeFilters());
        layout->addWidget(grid_, 1);
        EnterAsTab(this);
    }
    ~ExpiryWarning() override {
        if (days_->text() != daysBefore_) // or an option that was changed meanwhile would be undone
            FormDM->DefaultIni.keep("Public", "Certificates_Alert_Days", days_->text());
    }

private:
    QWidget* makeCommands() {
        auto* commands = new CommandBar(this);
        commands->add("tbHZ", "edit-find", "汇总[&H]", [this] { search(); });
        commands->add("tbDC", "document-export", "导出[&O]", [this] {
            // Empty until the first search, so nothing is exported before it.
            if (!searched_.isEmpty())
                ExportToExcel(this, *grid_, windowTitle(),
                              (FormDM->CompanyName + "　" + searched_ + "　" + limit_).trimmed());
        });
        commands->add("tbPrint", "document-print", "打印[&P]", [this] { print(); });
        commands->add("tbBL", "view-file-columns", "表栏[&B]", [this] { EditGridLayout(grid_); });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
        return commands;
    }

    QLayout* makeFilters() {
        auto* row = new QHBoxLayout;
        row->addWidget(which_ = new ChoiceRow(choicesOf(QStringList{current, expired})));
        row->addWidget(limited_ = new QCheckBox("限制离过期天数<="));
        row->addWidget(days_ =
                           new WholeBox(FormDM->DefaultIni.text("Public", "Certificates_Alert_Days", "30")));
        row->addStretch();
        which_->setValue(current);
        limited_->setChecked(true);
        days_->setMaximumWidth(60);
        // Taken from the box rather than from the settings, so that the destructor compares two
        // texts of the same box and finds a difference only if the entry changed.
        daysBefore_ = days_->text();
        return row;
    }

    void search() {
        const QDate today = QDate::currentDate();
        static const Column days{.name = "Days", .type = FieldType::Int, .limits = "0.."};
        // The days are read even when the limit is off or expired certificates are wanted, so an
        // entry that is refused stops either search before rows_ changes.
        const int limit = readEntry(days, 0, "离过期天数", days_->text()).toInt();
        const QDate horizon = limited_->isChecked() ? today.addDays(limit) : QDate();
        // Expired certificates have no lower border and ignore the horizon; an invalid horizon
        // leaves the current ones without an upper border.
        rows_ =
            which_->value() == expired ? certificatesEnding({}, today) : certificatesEnding(today, horizon);
        searched_ = which_->value();
        // The limit is noted only where it took effect, so a list of expired certificates carries
        // none.
        limit_ = horizon.isValid() && searched_ == current ? limited_->text() + days_->text() : QString();
    }

    void print() {
        if (!searched_.isEmpty())
            PrintDataSet(this, shownTable(*grid_),
                         {.title = FormDM->CompanyName + "企业证件过期预警(" + searched_ + ")",
                          .pageHeader = limit_,
                          .pageFooter = "制表日期:" + FormDM->BusinessDate.toString(Qt::ISODate),
                          .paper = 8,
                          .landscape = true,
                          .titleAlign = 0});
    }

    Dataset rows_ = noCertificates();
    QString searched_, limit_; // the choices of the last search
    DataGrid* grid_ = nullptr;
    ChoiceRow* which_ = nullptr;
    QCheckBox* limited_ = nullptr;
    QLineEdit* days_ = nullptr;
    QString daysBefore_;
};

} // namespace

QWidget* createExpiryWarning(QWidget* parent) {
    return new ExpiryWarning(parent);
}
