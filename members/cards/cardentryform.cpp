/*
 * Lets the user name a member by card, typed or read by a device, shows his figures and offers
 * card issue, top-up, redemption and password changes on the spot. What the dialog knows is kept
 * in found_, the member and card number last looked up. Typing clears it, and enterCard fills it
 * again from the box through findMember. Actions that need the member call enterCard first,
 * because the box may hold a number that hasn't been looked up yet.
 */
#include "members/cards/cardentryform.h"

#include "core/device/cardreader.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "members/cards/cardissueform.h"
#include "members/cards/cards.h"
#include "members/value/valueforms.h"

#include <QApplication>
#include <QFocusEvent>
#include <QFormLayout>
#include <QGroupBox>
#include <QTimer>

// Confirming with an empty box closes the dialog too, so the member is tested as well as the
// dialog's result.
std::optional<MemberCard> InputMemberCard(QWidget* owner) {
    TFormInputCard dialog(owner);
    if (!runDialog(dialog) || dialog.found().member.isEmpty())
        return {};
    return dialog.found();
}

TFormInputCard::TFormInputCard(QWidget* owner) : QDialog(owner) {
    setObjectName("TFormInputCard");
    setWindowTitle("会员卡号输入");

    auto* layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(memberBoxes());
    layout->addWidget(passwordBoxes());
    auto* buttons = new QHBoxLayout;
    const auto addStep = [&](const char* name, const char* text, const char* right,
                             const std::function<void(const QString& member)>& show) {
        // Looks up what is in the box before the step, so that it gets the member now shown; a
        // failure there throws and the step isn't run. Afterwards the figures are read again, as
        // the step may have changed them.
        addButton(buttons, name, text, [this, right, show] {
            if (LacksRight(this, right))
                return;
            enterCard();
            show(found_.member);
            findAgain();
        });
    };
    addStep("btFK", "发卡[&F]", "HY_FK", [this](const QString& member) {
        const QString issued = showCardIssue(this, member);
        // The new number goes into the box before findAgain runs. Where the box is read-only it
        // keeps its text.
        if (!issued.isEmpty() && !card_->isReadOnly())
            card_->setText(issued);
    });
    addStep("btCZ", "充值[&C]", "HY_CZ", [this](const QString& member) { topUpMember(this, member); });
    addStep("btDF", "兑分[&D]", "HY_DXJF", [this](const QString& member) { redeemForMember(this, member); });
    buttons->addStretch();
    ok_ = addButton(buttons, "btOK", "确定(&O)", [this] {
        // Throws for a card that can't be used, so accept() isn't reached and the dialog stays
        // open.
        enterCard();
        accept();
    });
    ok_->installEventFilter(this);
    ok_->setProperty("takesScans", hasOtherRight("HY_SG")); // of another card
    addExitButton(buttons, "btExit", "退出(&E)", [this] { reject(); });
    layout->addLayout(buttons);

    EnterAsTab(this);
    // Without this right a number can come only from a reader, so the box can neither be typed in
    // nor get the focus.
    if (!hasOtherRight("HY_SG")) {
        SetEditable(card_, false);
        card_->setFocusPolicy(Qt::NoFocus);
    }
}

QWidget* TFormInputCard::memberBoxes() {
    auto* group = new QWidget;
    auto* form = new QGridLayout(group);
    form->setContentsMargins({});
    card_ = new QLineEdit;
    card_->setObjectName("Edit_CARD");
    card_->setMaxLength(22); // with the two marks of a magnetic stripe
    card_->installEventFilter(this);
    // textEdited is sent for typing but not for setText(), so numbers that the code itself puts
    // into the box don't wipe the member.
    connect(card_, &QLineEdit::textEdited, this, &TFormInputCard::clearMember);
    form->addWidget(new QLabel("会员卡号"), 0, 0);
    form->addWidget(card_, 0, 1);
    auto* read = new QHBoxLayout;
    addButton(read, "btRead", "读卡(&R)", [this] { readCard(true); });
    read->addStretch();
    form->addLayout(read, 0, 2, 1, 2);

    const std::pair<const char*, const char*> columns[] = {
        {"BM", "会员编码"},      {"MC", "会员名称"},   {"CARD_CZ", "累计充值"}, {"LJJF", "累计积分"},
        {"CARD_XF", "累计消费"}, {"DXJF", "已兑积分"}, {"CARD_YE", "卡内余额"}, {"SYJF", "剩余积分"}};
    // Two pairs of label and box stand in each row, and counting starts at 2 because row 0 holds
    // the card number. Place 5, for LJJF, is row 2 with the label in column 2 and the box in
    // column 3.
    int place = 2;
    for (const auto& [column, caption] : columns) {
        auto* box = new QLineEdit;
        box->setObjectName(QString("Edit_") + column);
        box->setFocusPolicy(Qt::NoFocus);
        SetEditable(box, false);
        form->addWidget(new QLabel(caption), place / 2, place % 2 * 2);
        form->addWidget(box, place / 2, place % 2 * 2 + 1);
        figures_ << std::pair(column, box);
        ++place;
    }
    return group;
}

QWidget* TFormInputCard::passwordBoxes() {
    auto* group = new QGroupBox("卡密码");
    auto* row = new QHBoxLayout(group);
    auto addBox = [&](const char* name, const char* caption) {
        auto* box = new QLineEdit;
        box->setObjectName(name);
        box->setEchoMode(QLineEdit::Password);
        box->setMaxLength(20);
        row->addWidget(new QLabel(caption));
        row->addWidget(box);
        return box;
    };
    old_ = addBox("Edit_Old", "原密码");
    new_ = addBox("Edit_New", "新密码");
    repeated_ = addBox("Edit_Verify", "验证密码");
    addButton(row, "btChange", "修改密码(&X)", [this] { changePassword(); });
    addButton(row, "btClear", "清空密码(&Q)", [this] { clearPassword(); });
    return group;
}

void TFormInputCard::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    if (card_->text().isEmpty())
        card_->setFocus();
    // Once the dialog is there to be seen: some readers wait for the card.
    QTimer::singleShot(0, this, [this] { attempt(this, {}, [this] { readCard(false); }); });
}

bool TFormInputCard::eventFilter(QObject* watched, QEvent* event) {
    // After a member is found the focus is on this button, so a next scan arrives here as key
    // presses. A digit or the stripe's opening mark starts a new number.
    if (watched == ok_ && event->type() == QEvent::KeyPress && !card_->isReadOnly())
        if (const QString text = static_cast<QKeyEvent*>(event)->text();
            !text.isEmpty() && (text[0].isDigit() || text[0] == ';')) { // another card, not the first member
            clearMember();
            card_->clear();
            card_->setFocus();
            // Passes the first character on to the box, which would otherwise lack it; the rest
            // follows the focus there.
            QCoreApplication::sendEvent(card_, event);
            return true;
        }
    const bool result = QDialog::eventFilter(watched, event);
    if (watched == card_ && event->type() == QEvent::FocusOut &&
        isLeaving(this, *static_cast<QFocusEvent*>(event)))
        attempt(this, {}, [this] { enterCard(); });
    return result;
}

void TFormInputCard::readCard(bool isAskedFor) {
    const CardReader reader = memberCardReader();
    QString number;
    try {
        const WaitCursor cursor;
        number = ReadCardNo(reader);
    } catch (const Failure&) { // many customers only say their number
        // The reading at the dialog's opening fails silently, while one asked for by the button
        // reports why.
        if (isAskedFor)
            throw;
    }
    if (number.isEmpty())
        return;
    // Done only once a number has come, so an empty reading leaves the member shown. It also
    // empties found_, which makes enterCard look up even the same card again.
    clearMember();
    card_->clear();
    if (reader.model != "JBC2900") {
        card_->setText(number);
        enterCard();
        return;
    }
    // The time clock answers the member behind the card.
    const QString card = usableCardOf(number);
    card_->setText(card);
    findMember(number, card);
}

void TFormInputCard::enterCard() {
    const QString number = cardNumberOf(card_->text());
    // Makes repeated calls harmless: leaving the box, the buttons and the steps all come through
    // here, and a card already found costs no query.
    if (number.isEmpty() || number == found_.number)
        return;
    card_->setText(number);
    try {
        findMember(usableCard(number).at(0).text("KHBM"), number);
    } catch (const Failure&) {
        // An emptied box lets the user leave it without meeting the same failure again. Rethrowing
        // stops whatever was to follow.
        card_->clear();
        card_->setFocus();
        throw;
    }
}

// Everything is checked before anything is shown, and found_ is set last, so a failure doesn't
// leave a half-entered member.
void TFormInputCard::findMember(const QString& member, const QString& number) {
    const Dataset rows =
        FormDM->MainConnection->select("select * from BM_WLDW where BM = ?", {member}, "BM_WLDW");
    if (rows.isEmpty())
        throw Failure("该会员卡号对应的会员不存在！");
    const RowView row = rows.at(0);
    if (!row.flag("QY_FLAG"))
        throw Failure("会员[" + row.text("MC") + "]已停用！");
    for (const auto& [column, box] : figures_)
        box->setText(row.column(column).type == FieldType::Decimal ? FormatNumber(2, row.number(column), true)
                                                                   : row.text(column));
    found_ = {row.text("BM"), number};
    ok_->setFocus();
}

// His figures have moved, and he may have another card now.
void TFormInputCard::findAgain() {
    const MemberCard before = found_;
    clearMember();
    // A member found without a card number can't be looked up through the box, so he is read again
    // by his code. The copy is needed because clearMember has just emptied found_.
    if (before.number.isEmpty() && !before.member.isEmpty())
        findMember(before.member, {});
    else
        enterCard();
    if (found_.member.isEmpty())
        card_->setFocus();
}

void TFormInputCard::clearMember() {
    found_ = {};
    for (const auto& [column, box] : figures_)
        box->clear();
}

void TFormInputCard::changePassword() {
    enterCard();
    if (found_.number.isEmpty())
        throw Failure("[会员卡号]还没有填写！");
    // The old password is checked before the new ones are compared, and nothing is stored until
    // both tests pass.
    if (!cardPasswordMatches(found_.number, old_->text())) {
        focusWhole(old_);
        throw Failure("[原密码]错，请重新填写！");
    }
    if (new_->text() != repeated_->text()) {
        focusWhole(new_);
        throw Failure("[新密码]与[验证密码]不一致！，请重新填写！");
    }
    setCardPassword(found_.number, new_->text());
    for (QLineEdit* box : {old_, new_, repeated_})
        box->clear();
    MsgBox(this, "修改密码成功！", "提示：", QMessageBox::Information);
}

void TFormInputCard::clearPassword() {
    // The old password isn't asked for here; the right to issue cards takes its place.
    if (LacksRight(this, "HY_FK"))
        return;
    enterCard();
    if (found_.number.isEmpty())
        throw Failure("[会员卡号]还没有填写！");
    setCardPassword(found_.number, {});
    MsgBox(this, "清空密码成功！", "提示：", QMessageBox::Information);
}
