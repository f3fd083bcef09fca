/*
 * Lets the cashier split the amount due of a sale over settlement methods, and asks about payments
 * whose outcome is unknown. The grid edits the lines of a SalePayment in place; SalePayment checks
 * and recalculates them, and showAmounts() reads the sums back. Buttons and their keys share
 * addStep(), which closes the open cell and deals with an unanswered request before a step may
 * run. OK ends in finish(), which hands over the lines and accepts; if the dialog ends otherwise,
 * AssignSalePayment() calls leave().
 */
#include "sales/salepaymentform.h"

#include "core/data/doubt.h"
#include "core/rules/rounding.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/question.h"
#include "masterdata/dialogs.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QRegularExpression>
#include <QScreen>

namespace {

// The constructor's order matters: the font comes first, because widths are measured from it, then
// the widgets, and the amounts last, because showAmounts() writes into labels that the build
// methods create.
class TFormAssignJE2 : public QDialog {
public:
    TFormAssignJE2(QWidget* owner, SalePayment& payment, std::function<void(double)> showReceived)
        : QDialog(owner), payment_(payment), atCounter_(payment.sale().options.atCounter),
          showReceived_(std::move(showReceived)) {
        setObjectName("TFormAssignJE2");
        setWindowTitle("结算金额分配");
        setProperty("refusesScans", true);
        if (atCounter_)
            growWithScreen();

        auto* upper = new QHBoxLayout;
        upper->setSpacing(fontMetrics().height());
        upper->addWidget(buildGrid(), 1);
        if (atCounter_)
            upper->addLayout(buildAmounts());
        auto* column = new QVBoxLayout(this);
        column->addLayout(upper);
        column->addWidget(buildHint());
        column->addLayout(buildButtons());
        column->setSizeConstraint(QLayout::SetFixedSize);
        // On the application, the filter sees a key before an open cell editor does, but also keys
        // of other windows. It is installed after the widgets exist, since eventFilter() reads
        // ok_, grid_ and steps_.
        qApp->installEventFilter(this);

        goToUsualLine();
        showAmounts();
    }

protected:
    // The keys work in an open cell too, and at once: a button's own shortcut waits to be seen pressed.
    bool eventFilter(QObject* watched, QEvent* event) override {
        const auto* widget = qobject_cast<QWidget*>(watched);
        if (event->type() != QEvent::KeyPress || !widget || widget->window() != this)
            return false;
        const auto* key = static_cast<QKeyEvent*>(event);
        if (QPushButton* step = steps_.value(key->key())) {
            endTyping();
            step->click();
        } else if (key->key() == Qt::Key_Asterisk && key->modifiers() & Qt::KeypadModifier)
            grid_->focusCell("SK");
        else if (widget == ok_ && isAmount(key->text())) { // the customer has found some change
            // The digit is sent on to the grid and passes this filter a second time. Now the
            // watched widget is the grid and not ok_, so it is let through instead of being sent
            // again.
            grid_->focusCell("SK");
            QCoreApplication::sendEvent(grid_, event);
        } else
            return false;
        return true;
    }

private:
    void growWithScreen() {
        QFont larger = font();
        // A screen 1024 wide gives 14 pixels, 1280 gives 17.5 and so 18, and from 1536 on the size
        // stays at 21.
        const double scale = std::clamp(screen()->size().width() / 1024.0, 1.0, 1.5);
        larger.setPixelSize(qRound(14 * scale));
        setFont(larger);
    }

    QWidget* buildGrid() {
        const int digit = fontMetrics().horizontalAdvance('0');
        grid_ = new DataGrid(
            &payment_.lines,
            {{.field = "MC", .caption = "结算方式", .width = 16 * digit},
             {.field = "SK", .caption = "收款(*)", .width = 12 * digit, .editable = true, .decimals = 2},
             {.field = "ZL", .caption = "找零", .width = 12 * digit, .decimals = 2, .visible = !atCounter_},
             {.field = "JSJE", .caption = "实收", .width = 12 * digit, .decimals = 2, .visible = !atCounter_},
             {.field = "PH", .caption = "票据号码", .width = 24 * digit, .editable = true}},
            this);
        grid_->setObjectName("DBGridEh1");
        grid_->typedInto = "SK";
        grid_->setReadOnly(payment_.sale().isAudited());
        if (!atCounter_ || payment_.sale().isAudited())
            grid_->setFooter("MC", {"SK", "ZL", "JSJE"});
        grid_->entryRule = [this](const Row& line, const QString& field, const QString& text) -> EntryResult {
            if (field == "SK")
                payment_.checkAmount(line, text.toDouble());
            else
                payment_.checkNumber(line);
            // NFKC turns full-width commas, semicolons and spaces into plain ones, and empty parts
            // fall away: "A1，A2、 A3" is stored as "A1,A2,A3".
            if (field == "PH" && line.integer("LX") == PaidBy::Voucher) // several, however they are separated
                return text.normalized(QString::NormalizationForm_KC)
                    .split(QRegularExpression("[,、;\\s]+"), Qt::SkipEmptyParts)
                    .join(',');
            return text;
        };
        grid_->changed = [this](const Row& line, const QString& field) {
            if (field == "SK")
                payment_.amountChanged(line);
            showAmounts();
        };
        grid_->entered = [this] { goOn(); };
        return grid_;
    }

    QLayout* buildAmounts() {
        auto* amounts = new QGridLayout;
        const std::pair<QLabel**, const char*> rows[] = {
            {&due_, "应收"}, {&received_, "收款"}, {&open_, "欠款"}, {&change_, "找零"}};
        QFont large = font();
        // Needs a font sized in pixels, as pixelSize() is -1 for one sized in points.
        // growWithScreen() has seen to that, at the counter only, like this method.
        large.setPixelSize(font().pixelSize() * 2);
        for (const auto& [value, caption] : rows) {
            const int row = amounts->rowCount();
            auto* title = new QLabel(QString::fromUtf8(caption));
            *value = new QLabel;
            (*value)->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
            (*value)->setMinimumWidth(QFontMetrics(large).horizontalAdvance("000000.00"));
            for (QLabel* label : {title, *value})
                label->setFont(large);
            amounts->addWidget(title, row, 0);
            amounts->addWidget(*value, row, 1);
        }
        return amounts;
    }

    // The hints are collected once, when the dialog is built. In the office showAmounts() rewrites
    // the label with the amounts in front, so hints_ keeps them apart from the shown text.
    QWidget* buildHint() {
        if (payment_.goesBack() > 0)
            hints_ << "应退还顾客：" + FormatNumber(2, payment_.goesBack());
        if (payment_.cardValue() > 0)
            hints_ << "卡内余额：" + FormatNumber(2, payment_.cardValue());
        if (payment_.pointsLeft() > 0)
            hints_ << "剩余积分：" + ShortestNumber(payment_.pointsLeft());
        if (!payment_.vouchers().hint.isEmpty())
            hints_ << payment_.vouchers().hint;
        hint_ = new QLabel(hints_.isEmpty() ? "无提示信息" : hints_.join("    "));
        hint_->setObjectName("stHint");
        hint_->setWordWrap(true);
        hint_->setVisible(!payment_.sale().isAudited());
        return hint_;
    }

    QLayout* buildButtons() {
        auto* row = new QHBoxLayout;
        ok_ = addStep(row, "btOK", "确定(F1或+)", Qt::Key_F1, [this] { finish(); });
        steps_[Qt::Key_Plus] = ok_;
        if (payment_.sale().isAudited())
            return row;
        addStep(row, "btReset", "重置(F2)", Qt::Key_F2, [this] {
            payment_.reset();
            goToUsualLine();
        });
        if (payment_.takesPoints())
            addStep(row, "btExchange", "积分支付(F3)", Qt::Key_F3, [this] { payWithPoints(); });
        if (!atCounter_)
            return row;
        if (payment_.takesInsurance())
            addStep(row, "btMedicare", "医保支付(F4)", Qt::Key_F4,
                    [this] { askOutside([this] { payment_.settleInsurance(); }); });
        if (payment_.takesPhones()) {
            addStep(row, "btWxPay", "微信支付(F5)", Qt::Key_F5,
                    [this] { payByPhone(PaidBy::WeChatPay, "微信支付"); });
            addStep(row, "btAliPay", "支付宝支付(F6)", Qt::Key_F6,
                    [this] { payByPhone(PaidBy::Alipay, "支付宝支付"); });
        }
        const VoucherOffer& vouchers = payment_.vouchers();
        if (vouchers.open && vouchers.byNumber)
            addStep(row, "btVoucher", "代金券支付(F7)", Qt::Key_F7, [this] { addVoucher(); });
        return row;
    }

    // Wraps a step for its button and its key. An entry that the grid refuses stops it before
    // anything runs. While a request is open, the question about it takes the place of the step,
    // even for OK and reset, and after the answer the cashier has to press again.
    QPushButton* addStep(QBoxLayout* row, const char* name, const char* text, Qt::Key key,
                         const std::function<void()>& run) {
        QPushButton* button = addButton(row, name, text, [this, run] {
            if (!grid_->finishEntry())
                return;
            grid_->focusCell("SK");
            // Money may have been taken although the step failed.
            const bool done = attempt(this, {}, [&] {
                payment_.openRequest().isEmpty() ? run() : void(AskAboutRequest(this, payment_));
            });
            showAmounts();
            if (done && isPaid())
                ok_->setFocus();
        });
        steps_[key] = button;
        return button;
    }

    // Comparing with 0 works because open() is snapped: in plain doubles 0.3 - 0.1 - 0.2 isn't 0.
    // A negative remainder doesn't count as paid either.
    bool isPaid() const { return payment_.open() == 0; }

    void goToUsualLine() {
        if (const Row line = payment_.usualLine())
            payment_.lines.setCurrent(line);
        grid_->focusCell("SK");
    }

    // Enter: down the lines and up again, until everything is paid.
    void goOn() {
        if (isPaid() && grid_->currentField() == "SK")
            return ok_->setFocus();
        Dataset& lines = payment_.lines;
        const int next = lines.positionOf(lines.current()) + 1;
        lines.setCurrent(lines.at(next < lines.count() ? next : 0));
    }

    // Has to follow whatever may have changed the lines, as nothing else refreshes the sums
    // outside the grid. showReceived_ is called from the constructor already, and later even if
    // the sum is the same as before.
    void showAmounts() {
        const double received = payment_.received();
        if (atCounter_) {
            due_->setText(FormatNumber(2, payment_.due(), true));
            received_->setText(FormatNumber(2, received, true));
            open_->setText(FormatNumber(2, payment_.open(), true));
            open_->setStyleSheet(payment_.open() > 0 ? "color: #c22" : "");
            change_->setText(FormatNumber(2, payment_.change(), true));
        } else {
            const QStringList amounts{"应收：" + FormatNumber(2, payment_.due(), true),
                                      "未收：" + FormatNumber(2, payment_.open(), true)};
            hint_->setText((amounts + hints_).join("    "));
        }
        if (showReceived_ && !payment_.sale().isAudited())
            showReceived_(received);
    }

    void payWithPoints() {
        const double used = payment_.payWithPoints();
        showAmounts();
        MsgBox(this, QString("本次共消耗%1点积分，剩余%2点积分。")
                         .arg(ShortestNumber(used), ShortestNumber(payment_.pointsLeft() - used)));
    }

    void addVoucher() {
        if (const auto number = InputValue(this, "代金券输入", "请输入代金券编号："))
            payment_.addVoucher(number->trimmed());
    }

    void payByPhone(int kind, const QString& name) {
        askOutside([&] {
            if (!payment_.payByPhone(kind))
                return;
            showAmounts();
            MsgBox(this, "[" + name + "]成功！");
        });
    }

    // The question that follows a lost answer says all that there is to say.
    void askOutside(const std::function<void()>& step) {
        // Only a failure in doubt that left a request open ends here; others go on to addStep().
        // The answer to the question isn't needed: if the cashier puts it off, the request stays
        // open and the next step asks again.
        try {
            return step();
        } catch (const Failure& failure) {
            if (!isInDoubt(failure) || payment_.openRequest().isEmpty())
                throw;
        }
        AskAboutRequest(this, payment_);
    }

    // If payment_.finish() throws, accept() isn't reached and the dialog stays open with its
    // lines.
    void finish() {
        payment_.finish();
        accept();
    }

    SalePayment& payment_;
    const bool atCounter_;
    const std::function<void(double)> showReceived_;
    // These three have no value until the build methods have run. The amount labels further down
    // stay null in the office, where showAmounts() doesn't touch them.
    DataGrid* grid_;
    QPushButton* ok_;
    QLabel* hint_;
    QStringList hints_;
    QHash<int, QPushButton*> steps_; // by their keys
    QLabel *due_ = nullptr, *received_ = nullptr, *open_ = nullptr, *change_ = nullptr;
};

} // namespace

// The result comes from openRequest() and not from the answer, so it is true only when no request
// is left. An answer other than yes or no leaves the request as it is.
bool AskAboutRequest(QWidget* owner, SalePayment& payment) {
    const QString request = payment.openRequest();
    if (request.isEmpty())
        return true;
    const auto answer =
        AskOneOfThree(owner, "本单发起过" + request + "，但没有收到支付结果，请核对顾客是否已经付款！",
                      "已付款(&Y)", "未付款(&N)", "以后再查(&L)");
    if (answer == QMessageBox::Yes || answer == QMessageBox::No)
        payment.answerRequest(answer == QMessageBox::Yes);
    return payment.openRequest().isEmpty();
}

bool AssignSalePayment(QWidget* owner, SalePayment& payment,
                       const std::function<void(double received)>& showReceived) {
    TFormAssignJE2 dialog(owner, payment, showReceived);
    if (runDialog(dialog))
        return true;
    payment.leave();
    return false;
}
