/*
 * Lets the user close the current month or reopen the one before, and shows which month that is.
 * The boxes edit the single row of entered_, which showMonth fills from the accounting period and
 * carry reads back. carry and undo only ask and check; the work goes through run, which reports
 * the result and refreshes the month. month_ is the period on display, and it is handed to the
 * booking functions so that they can refuse it if the account set has moved on.
 */
#include "ledger/books/carryforwardform.h"

#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "ledger/books/carryforward.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

TFormZW_JZ::TFormZW_JZ(QWidget* parent)
    : QDialog(parent), entered_({{.name = "PZZ", .width = 10, .defaultValue = "记"},
                                 {.name = "ZY", .width = 40},
                                 {"ND"},
                                 {"YF"},
                                 {"RQ", FieldType::Date}}) {
    setObjectName("TFormZW_JZ");
    setWindowTitle("月末结转损益");
    // showMonth and carry use the current row, so it has to exist before either of them runs.
    entered_.setCurrent(entered_.append());
    boxes_ = new FieldForm(
        &entered_, {{{.field = "PZZ",
                      .caption = "凭 证 字：",
                      .kind = FieldKind::Combo,
                      .name = "ComboBox1",
                      .choices = choicesOf({"记", "收", "付", "转"}),
                      .freeText = true}},
                    {{.field = "ZY", .caption = "摘    要：", .name = "Edit1"}},
                    {{.field = "ND", .caption = "会计年度：", .name = "Edit2", .readOnly = true}},
                    {{.field = "YF", .caption = "会计期间：", .name = "Edit3", .readOnly = true}},
                    {{.field = "RQ", .caption = "结转日期：", .name = "DateTimePicker1", .readOnly = true}}});
    auto* group = new QGroupBox("新生成结转损益凭证信息");
    (new QVBoxLayout(group))->addWidget(boxes_);
    auto* notes = new QLabel("本模块结转损益类科目，并生成结转凭证：期末将其余额转入“本年利润”科目。\n"
                             "结转前请先审核本期所有凭证，否则结果可能不正确。\n"
                             "结转后系统进入下一会计期间，原期间不再编制新凭证。\n"
                             "12月结转后，请登记凭证，将“本年利润”的余额转入“利润分配”科目。");
    auto* row = new QHBoxLayout;
    buttons_ << addButton(row, "btJZ", "开始结转本期损益", [this] { carry(); })
             << addButton(row, "btQXJZ", "取消上期损益结转", [this] { undo(); });
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(group);
    layout->addWidget(notes);
    if (!accountingPeriod())
        layout->addWidget(new QLabel("<b>请先在[帐套选项]的[会计期间]中启用会计期间。</b>"));
    layout->addLayout(row);
    EnterAsTab(this);
    // Comes last, because it switches the buttons collected above and writes into the row of
    // entered_.
    showMonth();
}

void TFormZW_JZ::showMonth() {
    const auto before = std::exchange(month_, accountingPeriod());
    for (QPushButton* button : std::as_const(buttons_))
        button->setEnabled(month_.has_value());
    // With the same month as before, for example after a failed attempt, the summary that the user
    // typed is kept. The voucher word is kept in either case.
    if (!month_ || month_ == before)
        return;
    const Row row = entered_.current();
    row.set("ZY", QString("结转%1月份损益").arg(month_->to.month()));
    row.set("ND", month_->to.toString("yyyy"));
    row.set("YF", month_->to.toString("M"));
    row.set("RQ", month_->to);
}

void TFormZW_JZ::carry() {
    if (!boxes_->finishEntry() || LacksRight(this, "JZSY"))
        return;
    const Row row = entered_.current();
    // Stops at the first empty box and puts the cursor there; blanks alone count as empty.
    for (const auto& [field, caption] : {std::pair("PZZ", "凭证字"), {"ZY", "摘要"}})
        if (WarnIf(this, row.text(field).trimmed().isEmpty(), QString("还没有填写[%1]呢！").arg(caption)))
            return boxes_->focusBox(field);
    const Period month = *month_;
    QString question = "您确信要结转本期损益吗?";
    // On the last day of the month the warning is already gone, as only an earlier business date
    // brings it up.
    if (FormDM->BusinessDate < month.to)
        question +=
            QString("\n\n%1还没有结束，以后的单据将记入下一会计期间！").arg(month.to.toString("yyyy年M月"));
    // Missing documents are only named in the question; the user may close the month all the same.
    if (const QStringList missing = missingFromMonth(month); !missing.isEmpty())
        question += "\n\n还没有记帐：" + missing.join("、") + "。";
    if (!Confirm(this, question))
        return;
    run("结转损益", [&] {
        carryForward(month, row.text("PZZ"), row.text("ZY"));
        // Read after carryForward, so that the vouchers just booked on the last day are part of
        // the sum. Only December asks for the transfer to 利润分配, and a profit of exactly 0 leaves
        // nothing to transfer.
        const double profit = month.to.month() == 12 ? profitOn(month.to) : 0;
        return profit == 0 ? QString()
                           : QString("\n\n请登记一张%1的记帐凭证，将[本年利润]的余额%2转入[利润分配]。")
                                 .arg(month.to.toString(Qt::ISODate), FormatNumber(2, profit, true));
    });
}

void TFormZW_JZ::undo() {
    if (!LacksRight(this, "JZSY") && Confirm(this, "您确信要取消上期结转损益吗?"))
        run("取消上期损益结转", [&] {
            // month_ has a value here, since showMonth disables both buttons while no period is in
            // use.
            undoCarryForward(*month_);
            return QString();
        });
}

// The text that step returns is added to the success message; after a failure it is dropped.
void TFormZW_JZ::run(const QString& name, const std::function<QString()>& step) {
    QString next;
    const bool done = attempt(this, name + "失败！", [&] {
        // Ends with the lambda, so the wait cursor is gone before the message box opens.
        const WaitCursor wait;
        next = step();
    });
    // Also needed after a failure: if another user has changed the period, the dialog then shows
    // the new one and the next attempt can start from it.
    showMonth();
    if (done)
        MsgBox(this, name + "成功！" + next, "提示：", QMessageBox::Information);
}
