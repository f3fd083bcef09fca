/*
 * Builds and drives the dialog in which one approval is filled in, signed, approved and printed.
 * An ApprovalLayout says which boxes and buttons appear, while an Approval holds the rows and
 * decides what is allowed. The constructor makes the parts, collects their field forms in forms_
 * and then loads the code; typing or picking another code swaps the approval inside the same
 * window. Signing, storing and deleting pass through perform(), which finishes open entries first,
 * reports failures and then lets refresh() set the boxes and buttons from the state of the
 * Approval.
 */
#include "gsp/approvals/approvalform.h"

#include "core/print/printing.h"
#include "core/ui/amountbox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/records/recordform.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QToolButton>

// size() is read before the append, so the first name gets "1" and the second "2". report() turns
// QYLX back into a name with the same count.
QList<Choice> enterpriseTypes() {
    QList<Choice> types;
    for (const QString& name : enterpriseTypeNames)
        types.append({QString::number(types.size() + 1), name});
    return types;
}

static QGroupBox* group(const QString& title, const QList<QWidget*>& contents) {
    auto* box = new QGroupBox(title);
    auto* column = new QVBoxLayout(box);
    for (QWidget* content : contents)
        column->addWidget(content);
    return box;
}

// layout_ is a copy, so the caller's layout may go, but its kind stays a reference and must
// outlive the window. load() comes last because refresh() touches widgets that the other calls
// make.
ApprovalForm::ApprovalForm(QWidget* owner, const ApprovalLayout& layout, const QString& code)
    : QDialog(owner), layout_(layout), approval_(layout.kind) {
    setObjectName(layout.name);
    setWindowTitle(layout.caption);
    // Certificates need a side of their own: below the data they wouldn't fit on the screen.
    const bool hasCertificates = approval_.record.has("ZH0");
    auto* sides = new QBoxLayout(hasCertificates ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    // makeData() must be the first to add a form: refresh() takes the first of forms_ for that of
    // the master row.
    sides->addWidget(makeData());
    auto* right = new QVBoxLayout;
    if (hasCertificates)
        right->addWidget(makeCertificates());
    // One of the two isn't made, so opinions_ is null for an unsigned kind and acceptances_ for a
    // signed one.
    right->addWidget(layout.kind.isSigned() ? makeOpinions() : makeAcceptances());
    sides->addLayout(right);
    auto* column = new QVBoxLayout(this);
    column->addLayout(makeHead());
    column->addLayout(sides);
    column->addLayout(makeButtons());
    // Push buttons in a dialog are auto-default and would answer Enter, which here moves on like
    // Tab. The loop finds only buttons that already belong to the window, so it must follow the
    // layouts.
    for (auto* button : findChildren<QPushButton*>())
        button->setAutoDefault(false);
    EnterAsTab(this);
    load(code);
}

// --- the parts of the window

// So that forms below each other look like one.
static void alignColumns(const QList<FieldForm*>& forms) {
    // All forms are measured before any is changed, because the widest caption may be in the last
    // one: with 60 and 90 pixels in column 0, both get 90. The casts rely on FieldForm using a
    // QGridLayout.
    QMap<int, int> widths, stretches; // by column
    for (FieldForm* form : forms) {
        const auto* grid = static_cast<QGridLayout*>(form->layout());
        for (int column = 0; column < grid->columnCount(); ++column)
            stretches[column] = std::max(stretches[column], grid->columnStretch(column));
        for (auto* caption : form->findChildren<QLabel*>()) {
            int row, column, rows, columns;
            grid->getItemPosition(grid->indexOf(caption), &row, &column, &rows, &columns);
            widths[column] = std::max(widths[column], caption->sizeHint().width());
        }
    }
    for (FieldForm* form : forms) {
        auto* grid = static_cast<QGridLayout*>(form->layout());
        for (int column = 0; column < grid->columnCount(); ++column) {
            grid->setColumnMinimumWidth(column, widths.value(column));
            grid->setColumnStretch(column, stretches[column]);
        }
    }
}

FieldForm* ApprovalForm::addForm(Dataset& rows, const QList<QList<FieldBox>>& lines) {
    auto* form = new FieldForm(&rows, lines);
    forms_ << form;
    return form;
}

QLayout* ApprovalForm::makeHead() {
    code_ = new WholeBox;
    code_->setObjectName("Edit_BM");
    code_->setFixedWidth(180);
    code_->setMaxLength(approval_.subject.column("BM").width);
    // textEdited comes from typing and not from setText(), so load() can fill the box without
    // closing anything. The first keystroke closes the open approval; a user who would rather keep
    // his changes gets its code back in the box.
    connect(code_, &QLineEdit::textEdited, this, [this] {
        if (!mayLeave())
            return code_->setText(code());
        approval_.close();
        refresh();
    });
    whenEntered(code_, [this] { findTyped(); });
    auto* pick = new QToolButton;
    pick->setObjectName("btTS");
    pick->setText("…");
    pick->setFocusPolicy(Qt::NoFocus);
    connect(pick, &QToolButton::clicked, this, [this] {
        if (!mayLeave())
            return;
        if (const QString code = layout_.choose(this); !code.isEmpty())
            load(code);
    });
    state_ = new QLabel;
    state_->setObjectName("stMessage");

    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel(layout_.codeCaption));
    row->addWidget(code_);
    row->addWidget(pick);
    row->addStretch();
    row->addWidget(state_);
    // Hidden, not left out: refresh() writes to it for unsigned kinds as well.
    if (!layout_.kind.isSigned())
        state_->hide();
    return row;
}

QWidget* ApprovalForm::makeData() {
    auto* subject = addForm(approval_.subject, layout_.subject);
    subject->entryRule = [this](Row, const QString& field, const QString& text) {
        return approval_.master->enter(field, text);
    };
    subject->changed = [this](const QString& field) { approval_.master->changed(field); };
    addForm(approval_.record, layout_.details);
    // The scopes have a form of their own because refresh() locks whole forms, and this one can
    // stay open after the approval while the rest of the master row is locked.
    if (approval_.subject.has("JYFW")) {
        scopes_ = addForm(
            approval_.subject,
            {{{.field = "JYFW", .kind = FieldKind::Memo, .name = "DBMemo_JYFW", .button = "btChoiceJyfw"}}});
        scopes_->buttonPressed = [this](const QString&) { chooseScopes(); };
    }
    alignColumns(forms_);
    return group("基本信息", {forms_.begin(), forms_.end()});
}

QPushButton* ApprovalForm::pictureButton(const QString& name, const QString& text, const PictureSet& set) {
    auto* button = new QPushButton(text);
    button->setObjectName(name);
    button->setFocusPolicy(Qt::NoFocus); // Enter goes from one certificate to the next
    // The set is captured by value, since makeCertificates() passes a local one. Through perform()
    // a click does nothing while no approval is open.
    connect(button, &QPushButton::clicked, this, [this, set] {
        perform({}, [&] {
            ShowCertificatePictures(this, set, approval_.pictures, approval_.isApproved(),
                                    approval_.mayChange());
        });
    });
    return button;
}

QWidget* ApprovalForm::makeCertificates() {
    QList<QList<FieldBox>> lines;
    // The number ties the parts together: 0 gives the fields ZH0 and XQ0, the button btCapture0
    // and the picture group "0".
    for (const Certificate& certificate : certificates) {
        const QString number = QString::number(certificate.number);
        const PictureSet pictures{.title = "[" + certificate.name + "]图片", .group = number};
        lines << QList<FieldBox>{{.field = "ZH" + number, .caption = certificate.caption, .width = 120},
                                 {.field = "XQ" + number, .caption = "有效期限"},
                                 {.widget = pictureButton("btCapture" + number, "图片", pictures)}};
    }
    return group("证件及效期（有效期限的填写格式是：年年年年-月月-日日）",
                 {addForm(approval_.record, lines)});
}

QWidget* ApprovalForm::makeOpinions() {
    QList<QList<FieldBox>> lines;
    // Steps count from 1 as the fields do, lists from 0: step 2 has YJ2, QZ2, RQ2 and btQZ2, but
    // steps[1] and signButtons_[1].
    for (int step = 1; step <= layout_.kind.steps.size(); ++step) {
        auto* sign = new QPushButton("签字");
        sign->setObjectName(QString("btQZ%1").arg(step));
        connect(sign, &QPushButton::clicked, this, [this, step] { this->sign(step); });
        signButtons_ << sign;
        const auto field = [step](const char* name) { return name + QString::number(step); };
        lines << QList<FieldBox>{
            {.field = field("YJ"), .caption = layout_.kind.steps[step - 1].signer + "意见", .width = 245},
            {.widget = sign},
            {.field = field("QZ"), .caption = "签字人", .width = 70, .readOnly = true},
            {.field = field("RQ"), .caption = "签字日期", .readOnly = true}};
    }
    // The remark takes the places of an opinion and its button: 2 + 1 + 1 fills the four places of
    // a step's line, so the approver stands below the signers.
    lines << QList<FieldBox>{{.field = layout_.remark, .caption = "备注", .span = 2},
                             {.field = "SHR", .caption = "审核人", .width = 70, .readOnly = true},
                             {.field = "SHRQ", .caption = "审核日期", .readOnly = true}};
    opinions_ = addForm(approval_.record, lines);
    return group("审批意见", {opinions_});
}

QWidget* ApprovalForm::makeAcceptances() {
    const auto finding = [](const char* field, const char* caption) {
        return GridColumn{.field = field, .caption = caption, .width = 150, .editable = true};
    };
    // Only the four findings are marked editable. The grid isn't in forms_, so finishEntries() has
    // to ask it separately.
    acceptances_ = new DataGrid(&approval_.acceptances, {{"ID", "单据编号", 150},
                                                         {"DHRQ", "进货日期", 100},
                                                         {"SCPH", "生产批号"},
                                                         finding("ZLZK", "质量状况"),
                                                         finding("YYFX", "原因分析"),
                                                         finding("CLCS", "处理措施"),
                                                         finding("BZ", "备注")});
    acceptances_->setObjectName("DBGridEh1");
    return group("进货质量评审情况：", {acceptances_});
}

QLayout* ApprovalForm::makeButtons() {
    auto* row = new QHBoxLayout;
    int number = 0;
    // A print takes two names. The two of the supplier layout use BitBtn1 to BitBtn4, and its
    // picture buttons are named BitBtn5 and BitBtn6 there; a third print would collide with them.
    const auto name = [&number] { return QString("BitBtn%1").arg(++number); };
    for (const ApprovalPrint& print : layout_.prints) {
        // The reference stays good because it points into layout_, which lives as long as the
        // window.
        addButton(row, name(), print.printText, [this, &print] { this->print(print); });
        addButton(row, name(), print.designText, [this, &print] { design(print); });
    }
    for (const ApprovalPictures& pictures : layout_.pictures)
        row->addWidget(pictureButton(pictures.button, pictures.text, pictures.set));
    row->addStretch();
    addButton(row, "btSave", "保存[&S]", [this] { save(); });
    remove_ = addButton(row, "btDelete", "删除[&D]", [this] { remove(); });
    approve_ = addButton(row, "btOK", "审核通过[&T]", [this] { approve(); });
    withdraw_ = addButton(row, "btNotOK", "取消审核[&Q]", [this] { withdraw(); });
    // They are made all the same, because refresh() enables and disables them for any kind.
    if (!layout_.kind.isSigned()) {
        approve_->hide();
        withdraw_->hide();
    }
    addExitButton(row, "btExit", "退出[&E]", [this] { reject(); });
    return row;
}

// --- whom it is about

void ApprovalForm::load(const QString& code) {
    code_->setText(code);
    // The constructor may pass an empty code, and opening may fail, so refresh() runs in either
    // case and the steps after it ask isOpen().
    attempt(this, {}, [&] { approval_.open(code); });
    refresh();
    if (acceptances_ && approval_.isOpen()) {
        const bool wasInCode = code_->hasFocus();
        acceptances_->focusCell("ZLZK");
        if (wasInCode)
            code_->setFocus();
    }
    // Tab has gone to the only box that could be entered before, near the form's end.
    if (approval_.isOpen() && !code_->hasFocus())
        goTo(layout_.subject.first().first().field);
    if (approval_.isApproved() && code_->hasFocus())
        focusAgain(code_); // the next one is typed: Enter would lead to the only box that is still open
}

// Typing closes an open approval, so if one is open here, the box already shows its code and there
// is nothing to find. Finding nothing is thrown for attempt() to report; the focus is set before,
// as the throw ends the step.
void ApprovalForm::findTyped() {
    const QString text = code_->text().trimmed();
    if (text.isEmpty() || approval_.isOpen())
        return;
    attempt(this, {}, [&] {
        const Dataset found = layout_.kind.find(text);
        if (found.isEmpty()) {
            focusAgain(code_);
            throw Failure(layout_.noneFound);
        }
        if (const RowView chosen = layout_.chooseFound(this, found))
            load(chosen.text("BM"));
    });
}

// Works from approval_ alone, so it can follow any action, a failed one included. The master row
// and the record depend on different rights, so one may be locked while the other is open.
void ApprovalForm::refresh() {
    const bool isOpen = approval_.isOpen(), isApproved = approval_.isApproved();
    for (FieldForm* form : std::as_const(forms_)) {
        const bool isSubject = form == forms_.first() || form == scopes_;
        const bool mayChange = isSubject ? approval_.mayChangeSubject() : approval_.mayChange();
        // An approval locks the forms except the scopes. The opinions are named separately because
        // the loop below settles them step by step.
        form->setEditable((!isApproved || form == scopes_) && mayChange, {"YJ1", "YJ2", "YJ3"});
    }
    // An opinion can be written just when its step can be signed. For unsigned kinds there are no
    // buttons, so the loop never reaches the null opinions_.
    for (int step = 1; step <= signButtons_.size(); ++step) {
        const bool canSign = approval_.canSign(step);
        signButtons_[step - 1]->setEnabled(canSign);
        opinions_->setReadOnly(QString("YJ%1").arg(step), !canSign);
    }
    // An approved one can't be deleted until the approval is withdrawn. isApproved() includes
    // isOpen(), so withdraw_ needs no second test.
    approve_->setEnabled(isOpen && !isApproved);
    withdraw_->setEnabled(isApproved);
    remove_->setEnabled(isOpen && !isApproved);
    state_->setText(isApproved ? "已审核" : "未审核");
}

void ApprovalForm::chooseScopes() {
    const Row subject = approval_.subject.current();
    if (const auto scopes = ChooseBusinessScopes(this, subject.text("JYFW")))
        subject.set("JYFW", *scopes);
}

// --- what is done with it

bool ApprovalForm::finishEntries() {
    if (acceptances_ && !acceptances_->finishEntry())
        return false;
    return std::all_of(forms_.begin(), forms_.end(), [](FieldForm* form) { return form->finishEntry(); });
}

// Returns false without running the action when an entry is refused or nothing is open. refresh()
// follows a failed action too, since it may have got part of the way. A CheckFailure names its
// field, and goTo() leads there.
bool ApprovalForm::perform(const QString& failurePrefix, const std::function<void()>& action) {
    if (!finishEntries() || !approval_.isOpen())
        return false;
    const bool done = attemptChecked(this, failurePrefix, action,
                                     [this](const CheckFailure& failure) { goTo(failure.field); });
    refresh();
    return done;
}

// Entries are finished here before perform() does it again, because mayLosePrice() must see the
// master row with the last typed value, and isOpen() makes sure that there is a row to see.
bool ApprovalForm::store(const std::function<void()>& action) {
    return finishEntries() && approval_.isOpen() && mayLosePrice(this, approval_.subject.current()) &&
           perform("保存失败！", action);
}

void ApprovalForm::goTo(const QString& field) {
    for (FieldForm* form : std::as_const(forms_))
        form->focusBox(field);
}

// The step is checked before any dialog, so nobody identifies himself for one that can't be
// signed. A click on one's own signature offers to take it back, which is signing with an empty
// name.
void ApprovalForm::sign(int step) {
    perform({}, [&] {
        approval_.checkSigning(step);
        if (approval_.isSignedByUser(step)) {
            if (Confirm(this, "您已签过字了。您打算取消签字吗?"))
                approval_.sign(step, {});
        } else if (const auto signer = SignOff(this, {}, layout_.kind.steps[step - 1].post)) {
            approval_.sign(step, signer->name);
        }
    });
}

void ApprovalForm::save() {
    if (!store([&] { approval_.save(); }))
        return;
    MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
    if (!layout_.kind.isSigned()) // only a whole one can be saved
        focusWhole(code_);
}

void ApprovalForm::approve() {
    if (LacksDocumentRight(this, layout_.kind.right, "OK") || !store([&] { approval_.approve(); }))
        return;
    MsgBox(this, "审核成功！", "提示：", QMessageBox::Information);
    focusWhole(code_); // the next one is typed or scanned
}

// Uses store() as well, since the scopes may have been edited while the rest was locked.
void ApprovalForm::withdraw() {
    if (!LacksDocumentRight(this, layout_.kind.right, "Not OK") && store([&] { approval_.withdraw(); }))
        MsgBox(this, "取消审核成功！", "提示：", QMessageBox::Information);
}

// perform() and not store(): a question about prices makes no sense for something that goes away.
// Only signed kinds ask for the right to delete, so a quality file needs none here.
void ApprovalForm::remove() {
    if ((layout_.kind.isSigned() && LacksDocumentRight(this, layout_.kind.right, "Delete")) ||
        !Confirm(this, "您确信要删除该表吗?") || !perform("删除失败！", [&] { approval_.remove(); }))
        return;
    code_->clear();
    MsgBox(this, "删除成功！", "提示：", QMessageBox::Information);
}

// What is printed is stored, too, whatever the user may do then.
void ApprovalForm::print(const ApprovalPrint& print) {
    if (!store([&] { approval_.save(); }))
        return;
    const PrintFormat format = LoadGspPrintFormat(print.format);
    if (format.file.isEmpty() || LacksDocumentRight(this, layout_.kind.right, "Print"))
        return;
    if (printReport(this, format, report(print)))
        MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
}

// While nothing is open, the designer gets no report and works on the bare format.
void ApprovalForm::design(const ApprovalPrint& print) {
    const Report open = report(print);
    DesignPrintFormat(this, "GSP", print.format, approval_.isOpen() ? &open : nullptr);
}

Report ApprovalForm::report(const ApprovalPrint& print) const {
    Report report{.title = print.title, .header = approval_.record};
    // Names come with a source, as in SQL_ZB.QYLX, and section() keeps what follows the last dot;
    // a bare SHZT stays as it is. The function captures this, so the report must not be used after
    // the window is gone.
    report.value = [this](const QString& name, const RowView&) -> std::optional<QVariant> {
        const QString field = name.section('.', -1);
        if (field == "SHZT")
            return state_->text();
        if (field == "DJRQ")
            return approval_.subject.current().value(field);
        if (field == "SHRQ")
            return approval_.head().value(field);
        // QYLX 1 is index 0. A 0 gives index -1, for which value() answers an empty text.
        if (field == "QYLX")
            return enterpriseTypeNames.value(approval_.head().integer(field) - 1);
        return std::nullopt;
    };
    return report;
}

QString ApprovalForm::code() const {
    return approval_.isOpen() ? approval_.head().text(layout_.kind.key) : QString();
}

// Finishing the entry first lets hasChanges() see text that is still in a box.
bool ApprovalForm::mayLeave() {
    finishSilently(this);
    return !approval_.hasChanges() || Confirm(this, "数据没有保存，您确信要退出吗");
}

// QDialog sends Esc and the window's close button here too, so both ask.
void ApprovalForm::reject() {
    if (mayLeave())
        QDialog::reject();
}
