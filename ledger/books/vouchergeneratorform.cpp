/*
 * Runs the making of vouchers and its reversal for the kinds of documents ticked in a grid. The
 * grid works on kinds_, which setAllChosen() changes as a whole and forChosenKinds() reads row by
 * row. Making goes up to the day in day_; withdrawing takes the day in lastDay_, which comes from
 * the books and can't be typed. Both check their day first, then hand forChosenKinds() the work
 * for one kind, and that loop keeps the window disabled until it is through.
 */
#include "ledger/books/vouchergeneratorform.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"

#include <QApplication>
#include <QFormLayout>
#include <QLabel>
#include <QVBoxLayout>

TFormZW_MakeJzpz::TFormZW_MakeJzpz(QWidget* parent) : QDialog(parent), kinds_(voucherKinds()) {
    setObjectName("TFormZW_MakeJzpz");
    setWindowTitle("编制记帐凭证");
    state_ = new QLabel;
    state_->setObjectName("lbTS");
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(makeCommands());
    layout->addLayout(makeDates());
    layout->addWidget(makeKinds(), 1);
    layout->addWidget(state_);

    day_->setDate(FormDM->BusinessDate);
    // Proposes a day that isInPeriod() will accept: with a period from 1 to 31 March, a business
    // date of 2 April becomes 31 March.
    if (const auto period = accountingPeriod())
        day_->setDate(std::clamp(FormDM->BusinessDate, period->from, period->to));
    showLastDay();
    EnterAsTab(this);
    day_->setFocus(); // a day that is typed at once, and Enter, must not make vouchers up to another
    setFixedSize(440, 620);
}

QLayout* TFormZW_MakeJzpz::makeCommands() {
    auto* row = new QHBoxLayout;
    addButton(row, "btJG", "编制[&B]", [this] { make(); });
    addButton(row, "btFJG", "反编制[&F]", [this] { withdraw(); });
    row->addStretch();
    addButton(row, "BitBtn1", "全选", [this] { setAllChosen(true); });
    addButton(row, "BitBtn2", "全撤", [this] { setAllChosen(false); });
    addExitButton(row, "btExit", "退出[&E]", [this] { reject(); });
    return row;
}

QLayout* TFormZW_MakeJzpz::makeDates() {
    day_ = new DateBox;
    day_->setObjectName("DateTimePicker_rq1");
    lastDay_ = new DateBox;
    lastDay_->setObjectName("DateTimePicker_rq2");
    lastDay_->setEnabled(false);
    auto* form = new QFormLayout;
    form->addRow("编制日期：", day_);
    form->addRow("上次编制日期：", lastDay_);
    return form;
}

QWidget* TFormZW_MakeJzpz::makeKinds() {
    auto* grid = new DataGrid(
        &kinds_,
        {{.field = "FullName", .caption = "单据名称", .width = 340},
         {.field = "IsMake", .caption = "选择", .width = 60, .editable = true, .kind = CellKind::Check}});
    grid->setObjectName("DBGridEh1");
    return grid;
}

void TFormZW_MakeJzpz::setAllChosen(bool chosen) {
    for (int i = 0; i < kinds_.count(); ++i)
        kinds_.at(i).set("IsMake", chosen);
}

void TFormZW_MakeJzpz::showLastDay() {
    lastDay_->setDate(lastVoucherDay());
}

bool TFormZW_MakeJzpz::isInPeriod(const DateBox* box, const QString& caption) {
    return attempt(this, {}, [&] { requireWithin(accountingPeriod(), box->date(), caption); });
}

bool TFormZW_MakeJzpz::mayWithdraw(const QDate& day) {
    return attempt(this, {}, [&] {
        FormDM->MainConnection->write([&](Transaction& transaction) { requireOpenMonth(transaction, day); });
    });
}

void TFormZW_MakeJzpz::make() {
    if (CheckFilled(this, day_->text(), "编制日期") || !isInPeriod(day_, "编制日期"))
        return;
    // One object goes to every kind of the run, so that they share one numbering instead of each
    // starting its own.
    VoucherNumbers numbers(VoucherWriter::Generator, day_->date());
    forChosenKinds("正在编制%1...", "根据[%1]编制记帐凭证失败！",
                   [&](const VoucherRule& rule, const QString& title) {
                       makeVouchers(rule, title, day_->date(), numbers);
                   });
}

void TFormZW_MakeJzpz::withdraw() {
    showLastDay(); // others make vouchers, too
    // The question comes last, so it is put only for a day that has passed both checks.
    if (!isInPeriod(lastDay_, "上次编制日期") ||
        (lastDay_->date().isValid() &&
         (!mayWithdraw(lastDay_->date()) ||
          !Confirm(this, "您确信要反编制[" + lastDay_->text() + "]的记帐凭证吗?"))))
        return;
    forChosenKinds("正在反编制%1...", "%1反制作记帐凭证失败！", [&](const VoucherRule& rule, const QString&) {
        // lastDay_ is refreshed only after the loop, so each kind is taken back for the day that
        // was confirmed.
        withdrawVouchers(rule, lastDay_->date());
    });
}

void TFormZW_MakeJzpz::forChosenKinds(
    const QString& doing, const QString& failed,
    const std::function<void(const VoucherRule&, const QString& title)>& work) {
    setEnabled(false); // a second click would take back the vouchers of one more day
    for (int i = 0; i < kinds_.count(); ++i) {
        const RowView kind = std::as_const(kinds_).at(i);
        if (!kind.flag("IsMake"))
            continue;
        const QString title = kind.text("FullName");
        state_->setText(doing.arg(title));
        QApplication::processEvents();
        // Each kind is attempted by itself: when one fails, the loop still goes on to the next.
        // The wait cursor lives inside the attempt, so it is gone before a failure is handled.
        attempt(this, failed.arg(title), [&] {
            const WaitCursor wait;
            // voucherRule() gives null for a kind without a rule, so each ShortName in kinds_ must
            // have one.
            work(*voucherRule(kind.text("ShortName")), title);
        });
    }
    // Clicks that queued up during the last kind are delivered here, while the disabled window
    // still drops them; after setEnabled(true) they would start another run.
    QApplication::processEvents();
    setEnabled(true);
    day_->setFocus(); // else Enter would press the first button
    showLastDay();
    state_->setText("完成！！");
}

// Escape and the window's close button end up here as well, not just the exit button.
void TFormZW_MakeJzpz::reject() {
    if (isEnabled())
        QDialog::reject();
}
