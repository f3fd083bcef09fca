/*
 * Asks who buys a restricted drug and reads identity cards. AskBuyer looks up what is known of the
 * customer, fills the dialog with it and returns the boxes' contents, or nothing if the dialog is
 * cancelled. The identity number is checked on leaving its box and once more, with the other
 * boxes, before the dialog accepts. A card can fill name, number and address; the phone is left to
 * the user.
 */
#include "sales/buyeridentity.h"

#include "core/device/cardreader.h"
#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"

#include <QApplication>
#include <QDialog>
#include <QFocusEvent>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

namespace {

class TFormXS_InputSFZH : public QDialog {
public:
    TFormXS_InputSFZH(QWidget* owner, const Buyer& known, const QString& drugName, const QString& limit)
        : QDialog(owner), known_(known) {
        setObjectName("TFormXS_InputSFZH");
        setWindowTitle("请输入购药人信息");
        auto* form = new QFormLayout(this);
        // With a limit of "2盒" the sentence ends in "，限购2盒。", without one that part is left out.
        auto* message = new QLabel("[" + drugName + "]属于含麻黄碱等特殊复方制剂" +
                                   (limit.isEmpty() ? "" : "，限购" + limit) + "。");
        message->setWordWrap(true);
        form->addRow(message);
        name_ = addBox(form, "Edit_XM", "姓    名：", 50);
        idNumber_ = addBox(form, "Edit_SFZH", "身份证号：", 18);
        phone_ = addBox(form, "Edit_LXDH", "联系电话：", 50);
        address_ = addBox(form, "Edit_LXDZ", "联系地址：", 50);
        name_->setMinimumWidth(400);
        for (QLineEdit* box : {name_, phone_, address_}) // a card reader may type the number
            box->setProperty("refusesScans", true);
        show(known);
        name_->selectAll(); // the buyer is often somebody else

        auto* buttons = new QHBoxLayout;
        // This button and the one for cancelling are kept as members because leaveIdNumber() has
        // to know whether the focus went to them.
        read_ = addButton(buttons, "btReadSFZ", "阅读身份证(&R)", [this] { readCard(); });
        buttons->addStretch();
        addButton(buttons, "btSave", "确定(&O)", [this] { finish(); });
        cancel_ = addExitButton(buttons, "btCancel", "取消(&C)", [this] { reject(); });
        form->addRow(buttons);
        setTabOrder(cancel_, read_); // behind the boxes comes "确定"
        EnterAsTab(this);
        idNumber_->installEventFilter(this);
    }

    // Checks and result both go through here, so what was checked is what the caller gets. In the
    // number full-width characters are converted and a final "x" becomes "X".
    Buyer buyer() const {
        return {name_->text().trimmed(), withoutFullWidth(idNumber_->text()).toUpper(),
                phone_->text().trimmed(), address_->text().trimmed()};
    }

protected:
    // The event is passed on in any case: the filter watches the focus leave and doesn't hold it
    // back.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched == idNumber_ && event->type() == QEvent::FocusOut &&
            isLeaving(this, *static_cast<QFocusEvent*>(event)))
            leaveIdNumber();
        return QDialog::eventFilter(watched, event);
    }

private:
    static QLineEdit* addBox(QFormLayout* form, const char* name, const char* caption, int length) {
        auto* box = new WholeBox; // a number that is there leaves no room for another one
        box->setObjectName(name);
        box->setMaxLength(length);
        form->addRow(QString::fromUtf8(caption), box);
        return box;
    }

    // Hides QWidget::show() inside this class, so a plain show() would not compile here.
    void show(const Buyer& buyer) {
        name_->setText(buyer.name);
        idNumber_->setText(buyer.identity);
        phone_->setText(buyer.phone);
        address_->setText(buyer.address);
    }

    // Without a card the boxes go back to what is known of the customer.
    void readCard() {
        const auto fill = [this](const QString& name, const QString& number, const QString& address) {
            name_->setText(name);
            idNumber_->setText(number);
            address_->setText(address);
        };
        // Before the reading, so that after a failed one the boxes don't still hold the person of
        // an earlier card.
        fill(known_.name, known_.identity, known_.address);
        if (const auto card = ReadPatientIdCard()) {
            fill(card->name, card->number, card->address);
            focusWhole(phone_); // which no card says
        }
    }

    void leaveIdNumber() {
        const QString number = buyer().identity;
        // No check when the dialog is closing, when the user gives up or when a card is about to
        // replace the number; a message would only be in the way. An empty number is let through
        // here too, and finish() refuses it.
        const bool needsNone = !isVisible() || cancel_->hasFocus() || read_->hasFocus();
        if (needsNone || number.isEmpty())
            return;
        const QString refusal = CheckIdNumber(number);
        if (!refusal.isEmpty())
            refuse(refusal, idNumber_);
    }

    void refuse(const QString& refusal, QLineEdit* box) {
        MsgBox(this, refusal);
        // Later, or the box that the user was going to would still get the focus.
        QTimer::singleShot(0, box, [this, box] {
            box == idNumber_ ? box->setFocus() : focusWhole(box); // of a number a digit is wrong
        });
    }

    // "+2" was meant for the drug that needs a buyer.
    static QString refusalOf(const QString& text, const QString& caption) {
        // Only short texts are tested for the plus form, so that a phone number with a country
        // code passes: "+2" is refused, "+86138" with its 6 characters isn't.
        if (text.isEmpty())
            return "还没有填写[" + caption + "]呢！";
        return text.size() < 6 && IsPlusNumberInput(text) ? "[" + caption + "]的值[" + text + "]不正确！"
                                                          : QString();
    }

    void finish() {
        // Needs this->, as the variable hides the method of the same name.
        const Buyer buyer = this->buyer();
        // In the order of the boxes on the form. All four are worked out first, then the topmost
        // refusal is shown, its box gets the focus and the dialog stays open.
        const std::pair<QString, QLineEdit*> checks[] = {
            {refusalOf(buyer.name, "姓名"), name_},
            {buyer.identity.isEmpty() ? "还没有填写[身份证号]呢！" : CheckIdNumber(buyer.identity),
             idNumber_},
            {refusalOf(buyer.phone, "联系电话"), phone_},
            {refusalOf(buyer.address, "联系地址"), address_}};
        for (const auto& [refusal, box] : checks)
            if (!refusal.isEmpty())
                return refuse(refusal, box);
        accept();
    }

    // A copy of the customer's data as it was at the start, to which readCard() returns.
    const Buyer known_;
    QLineEdit *name_, *idNumber_, *phone_, *address_;
    QPushButton *read_, *cancel_;
};

// A customer who isn't found gives an empty Buyer, and the dialog starts with empty boxes.
Buyer buyerOf(const QString& customer) {
    const Dataset found = FormDM->MainConnection->select(
        "select MC, DZ, DH, SJ, SFZ from BM_WLDW where BM = ?", {customer}, "BM_WLDW");
    if (found.isEmpty())
        return {};
    const RowView row = found.at(0);
    // The order is that of the fields in Buyer, not that of the select. Both phone numbers go into
    // one box; trimming removes the blank when one of them is missing.
    return {row.text("MC"), row.text("SFZ"), (row.text("DH") + " " + row.text("SJ")).trimmed(),
            row.text("DZ")};
}

} // namespace

// The answer goes to the caller and isn't written back to the customer's record here.
std::optional<Buyer> AskBuyer(QWidget* owner, const QString& customer, const QString& drugName,
                              const QString& limit) {
    TFormXS_InputSFZH dialog(owner, buyerOf(customer), drugName, limit);
    if (!runDialog(dialog))
        return std::nullopt;
    return dialog.buyer();
}

std::optional<IdentityCard> ReadPatientIdCard() {
    return ReadIdCard({FormDM->DefaultIni.text("CFD", "XH"), FormDM->DefaultIni.text("CFD", "DK")});
}
