/*
 * Lets the user spread a document's amount over settlement methods, working directly on the
 * caller's header and settlement rows. On opening, an unaudited document gets a line for each
 * method it lacks, and every change of an amount writes new totals into the header. OK checks the
 * limits, drops the lines without an amount, renumbers the rest and sets the header's method.
 * Because the data changes while the dialog is open, AssignSettlement() keeps copies and puts them
 * back on cancel.
 */
#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QCoreApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>

namespace {

enum MethodKind { InsuranceCard = 3, SeveralAccounts = 9 };

class TFormAssignJE1 : public QDialog {
public:
    TFormAssignJE1(QWidget* owner, const Row& header, Dataset& lines, const Dataset& methods,
                   const SettlementLimits& limits)
        : QDialog(owner), header_(header), lines_(lines), methods_(methods), limits_(limits) {
        setObjectName("TFormAssignJE1");
        setWindowTitle("结算金额分配");
        setProperty("refusesScans", true);
        const bool audited = header.flag("SH");
        if (!audited)
            addMissingMethods();
        const RowView usual = lines_.find({{"BM", header.value("JSFSBM")}});
        if (!lines_.isEmpty())
            lines_.setCurrent(usual ? usual : lines_.at(0));

        grid_ =
            new DataGrid(&lines_, {{.field = "MC", .caption = "结算方式", .width = 180},
                                   {.field = "JSJE", .caption = "结算金额", .width = 130, .editable = true}});
        grid_->setObjectName("DBGridEh1");
        grid_->typedInto = "JSJE";
        grid_->setReadOnly(audited);
        grid_->setFooter("MC", {"JSJE"});
        // The insurance card's line is fixed once an insured amount is given. Negative amounts are
        // for refunds: -50 is refused when YJS is 200 and accepted when it is -200.
        grid_->entryRule = [this](const Row& row, const QString&, const QString& text) -> EntryResult {
            if (limits_.insured != 0 && row.integer("LX") == InsuranceCard)
                throw Failure("当前结算方式不能修改[结算金额]！");
            if (text.toDouble() < 0 && header_.number("YJS") >= 0)
                throw Failure("[结算金额]不能小于0！");
            return text;
        };
        grid_->changed = [this](const Row&, const QString&) { showSum(); };

        sum_ = new QLabel;
        auto* ok = okAndCancel(this, [this, audited] { audited ? accept() : finish(); });
        grid_->entered = [this, ok] { // down the lines, until everything is settled
            // The focus goes to OK after the last line or as soon as the rest equals what the
            // customer hasn't paid: with 100 due and 20 unpaid, that is once 80 is assigned.
            const int next = lines_.positionOf(lines_.current()) + 1;
            if (next == lines_.count() || unsettled() == limits_.unpaid)
                ok->setFocus();
            else
                lines_.setCurrent(lines_.at(next));
        };
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(grid_);
        layout->addWidget(sum_);
        layout->addWidget(ok);
        resize(sizeHint().width(), 360);
        grid_->focusCell("JSJE");
        showSum();
    }

protected:
    // An amount typed once the cursor is on the button: it is corrected.
    void keyPressEvent(QKeyEvent* event) override {
        const QWidget* focus = focusWidget();
        // Keys that come from the grid go to the base class. A key the grid ignores is passed up
        // to this dialog by Qt, and sending it back would go round in circles.
        if (!isAmount(event->text()) || focus == grid_ || grid_->isAncestorOf(focus))
            return QDialog::keyPressEvent(event);
        grid_->focusCell("JSJE");
        QCoreApplication::sendEvent(grid_, event);
    }

private:
    void addMissingMethods() {
        for (int i = 0; i < methods_.count(); ++i) {
            const RowView method = methods_.at(i);
            // The method that stands for several accounts can't be one of them, and a method that
            // already has a line isn't added twice.
            if (method.integer("LX") == SeveralAccounts || lines_.find({{"BM", method.value("BM")}}))
                continue;
            const Row line = lines_.append();
            line.copyFrom(method);
            line.set("ID", header_.value("ID"));
            line.set("XH", lines_.count());
        }
        // This comes after the loop because the insurance card's line may just have been added;
        // without such a method nothing is entered.
        if (limits_.insured != 0)
            if (const Row line = lines_.find({{"LX", InsuranceCard}}))
                line.set("JSJE", limits_.insured);
    }

    // The result is compared with limits_.unpaid, once for equality, so it goes through snapped()
    // instead of being a raw difference of doubles.
    double unsettled() const { return snapped(header_.number("YJS") - lines_.sum("JSJE")); }

    void showSum() {
        if (!header_.flag("SH")) {
            // With 100 due and lines of 60 and 30, XJS and EJS become 90 and WJS 10. The header is
            // updated even when the user may not see the amounts and the label stays empty.
            const double sum = lines_.sum("JSJE");
            header_.set("XJS", sum);
            header_.set("EJS", sum);
            header_.set("WJS", unsettled());
        }
        sum_->setText(!maySee(header_.column("YJS"))
                          ? QString()
                          : QString("应结算 %1    未结算 %2")
                                    .arg(FormatNumber(2, header_.number("YJS"), true),
                                         FormatNumber(2, unsettled(), true)) +
                                (limits_.unpaid > 0 ? "    客户未付 " + FormatNumber(2, limits_.unpaid, true)
                                                    : QString()));
    }

    void finish() {
        if (!grid_->finishEntry())
            return;
        // At least the unpaid part must remain open: with 100 due and 20 unpaid, 80 passes, while
        // 90 would leave 10 and is refused.
        if (limits_.upToDue && unsettled() < limits_.unpaid) {
            MsgBox(this, limits_.unpaid > 0 ? "[结算金额]合计不能大于客户已付的金额！"
                                            : "[结算金额]合计不能大于[应付]！");
            return;
        }
        // This runs before any line is removed, so after a failure the user still finds the full
        // list of methods to correct.
        if (limits_.accepted && !attempt(this, {}, limits_.accepted))
            return;
        // Counting down keeps the positions still to be visited valid while lines are removed.
        for (int i = lines_.count() - 1; i >= 0; --i)
            if (lines_.at(i).number("JSJE") == 0)
                lines_.remove(lines_.at(i));
        for (int i = 0; i < lines_.count(); ++i)
            lines_.at(i).set("XH", i + 1);
        // A single remaining line gives the header its own method, several give it the one of kind
        // SeveralAccounts. Without lines the header keeps its method.
        const RowView method =
            lines_.count() == 1 ? RowView(lines_.at(0)) : methods_.find({{"LX", SeveralAccounts}});
        if (!lines_.isEmpty() && method) {
            header_.set("JSFSBM", method.value("BM"));
            header_.set("JSFSMC", method.value("MC"));
        }
        accept();
    }

    const Row header_;
    Dataset& lines_;
    const Dataset& methods_;
    const SettlementLimits& limits_;
    DataGrid* grid_;
    QLabel* sum_;
};

} // namespace

bool AssignSettlement(QWidget* owner, const Row& header, Dataset& settlement, const Dataset& methods,
                      const SettlementLimits& limits) {
    // The copies must be taken before the dialog is built, as its constructor already adds lines
    // and writes totals. JSFSBM and JSFSMC need no copy: finish() sets them right before it
    // accepts.
    const Dataset before = settlement;
    const QVariant paid = header.value("XJS"), settled = header.value("EJS"), open = header.value("WJS");
    TFormAssignJE1 dialog(owner, header, settlement, methods, limits);
    if (runDialog(dialog))
        return true;
    settlement = before;
    header.set("XJS", paid);
    header.set("EJS", settled);
    header.set("WJS", open);
    return false;
}
