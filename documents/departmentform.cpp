/*
 * Builds the boxes that document layouts share and keeps the window of a department's document in
 * step with its data. A refresh runs the base class first, then switches the assign button, fills
 * the choice lists and shows the balances. The keys listsOf_ and balancesOf_ remember what was
 * last read: an unchanged key skips the database, a cleared one lets the next refresh read again.
 * The assign button leads through assignPayment() into AssignSettlement(), which edits the
 * document's head and settlement lines directly.
 */
#include "documents/departmentform.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/forms.h"
#include "documents/dialogs/dialogs.h"
#include "documents/paymentlines.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QEvent>
#include <QLabel>
#include <QPushButton>

namespace {

// Half a sum would be taken for the whole one: what doesn't fit isn't shown.
class WholeLabel : public QLabel {
public:
    using QLabel::QLabel;
    QSize minimumSizeHint() const override { return {0, QLabel::minimumSizeHint().height()}; }

protected:
    void paintEvent(QPaintEvent* event) override {
        if (width() >= sizeHint().width())
            QLabel::paintEvent(event);
    }
};

} // namespace

FieldBox partnerBox(const QString& caption, int span) {
    return {.field = "DWBM",
            .caption = caption,
            .name = "DBEdit_DW",
            .span = span,
            .button = "btTS",
            .nameField = "DWMC"};
}

FieldBox departmentBox(const QString& caption, const QString& field, const DepartmentList& offered) {
    // The departments are read when this function is called, not here; offered is copied because a
    // default argument is gone by then.
    return {.field = field, .caption = caption, .kind = FieldKind::Combo, .list = [offered] {
                return choicesOf(LoadDepartmentList(offered), "BM", "MZ");
            }};
}

FieldBox handlerBox(const QString& caption) {
    return {.field = "JBRBM", .caption = caption, .kind = FieldKind::Combo};
}

FieldBox remarkBox(int lines) {
    return {.field = "BZ",
            .caption = "备注：",
            .kind = lines > 1 ? FieldKind::Memo : FieldKind::Usual,
            .lines = lines};
}

FieldBox invoiceKindBox() {
    QList<Choice> kinds;
    // The value of a choice is its position: kinds.size() is taken before the append, so the first
    // kind gets "0" and the third "2". Reordering InvoiceKindList() would give a stored value
    // another meaning.
    for (const QString& kind : InvoiceKindList())
        kinds << Choice{QString::number(kinds.size()), kind};
    return {.field = "PJLX",
            .caption = "票据类型：",
            .kind = FieldKind::Combo,
            .name = "ComboBox_PJLX",
            .choices = kinds};
}

FieldBox methodBox() {
    return {.field = "JSFSBM", .caption = "结算方式：", .kind = FieldKind::Combo};
}

FieldBox assignmentButton() {
    auto* button = new QPushButton("结算金额分配(&F)");
    button->setObjectName("btAssignJE");
    return {.widget = button};
}

QList<FieldBox> authorBoxes() {
    return {{.field = "ZDR", .caption = "制单人：", .readOnly = true},
            {.field = "SHR", .caption = "审核人：", .readOnly = true}};
}

DepartmentForm::DepartmentForm(std::unique_ptr<DepartmentDocument> document, const DocumentLayout& layout,
                               QWidget* parent)
    : DocumentForm(std::move(document), layout, parent) {
    balances_ = new WholeLabel(this);
    balances_->setObjectName("Label_YE");
    balances_->setContentsMargins(0, 0, 12, 0);
    lineToolsMiddle()->addWidget(balances_);
    ours().followFields([this](const QString& field) {
        if (field.isEmpty()) // another document
            listsOf_.clear();
    });
    assign_ = footerForm()->findChild<QPushButton*>("btAssignJE");
    if (!assign_)
        return;
    assign_->setEnabled(false);
    connect(assign_, &QPushButton::clicked, this, [this] {
        bool isAssigned = false;
        if (finishEntry(this))
            perform({}, [&] { isAssigned = assignPayment(); });
        // AssignSettlement() also answers true when an audited document was merely looked at and
        // closed with OK, so its answer alone mustn't mark the document as changed.
        if (isAssigned && !this->document().isAudited())
            this->document().touch();
        refresh();
        if (isAssigned)
            focusAudit();
        else if (grid() && focusWidget() == assign_)
            grid()->setFocus(); // the button would take what is scanned next
    });
}

// Null for a document that isn't a PaymentLines. Where the assign button exists, refresh() and
// assignPayment() use the result unchecked, so a layout with assignmentButton() needs a document
// with payment lines.
PaymentLines* DepartmentForm::payment() {
    return dynamic_cast<PaymentLines*>(&document());
}

bool DepartmentForm::assignPayment() {
    return AssignSettlement(this, document().head(), payment()->settlement, payment()->methods());
}

void DepartmentForm::headerButton(const QString& field) {
    if (field != "DWBM")
        return;
    if (const auto partner = ChoosePartner(this, described().partners))
        ours().enterPartner(partner->code, false, asker());
}

void DepartmentForm::review(const QString& number, const QString& word) {
    if (assign_)
        assign_->hide();
    DocumentForm::review(number, word);
}

void DepartmentForm::refresh() {
    DocumentForm::refresh();
    // 9 is the LX that the assignment dialog calls SeveralAccounts; without a method the button
    // stays off.
    if (assign_)
        assign_->setEnabled(payment()->method() && payment()->method().integer("LX") == 9);
    try {
        loadLists();
        showBalances();
    } catch (const DatabaseFailure&) { // what was done before is done; the next refresh reads them
        // loadLists() and showBalances() store their keys before they read, so after a failure the
        // keys must go, or half-loaded lists would pass for current.
        listsOf_.clear();
        balancesOf_.clear();
        balances_->clear();
    }
}

// Somebody may have changed them since the last document.
void DepartmentForm::loadLists() {
    const QString department = ours().department();
    const QStringList now{ours().number(), department};
    // While no document is open the key isn't stored, because || stops first, so the first refresh
    // after opening reads. exchange() stores the new key and hands back the old one to compare:
    // another department under the same number reads again too.
    if (!ours().isOpen() || std::exchange(listsOf_, now) == now)
        return;
    if (FieldForm* form = formOf("JSFSBM"); form && payment())
        form->setChoices("JSFSBM", choicesOf(payment()->methods()));
    if (headerForm()->box("JBRBM"))
        headerForm()->setChoices("JBRBM", choicesOf(LoadEmployeeList(department, described().posts)));
    if (headerForm()->box("CKBM"))
        headerForm()->setChoices("CKBM", choicesOf(LoadStorehouseList(ours().stockDepartment())));
}

// The partner may have paid in another window or tab.
bool DepartmentForm::event(QEvent* event) {
    // Clearing the key lets the balances of the same partner be read again. A Failure has to end
    // here, since Qt doesn't support exceptions that leave an event handler.
    if (event->type() == QEvent::WindowActivate || event->type() == QEvent::Show)
        try {
            balancesOf_.clear();
            balancesRead_.ask([this] { renew(); });
        } catch (const Failure&) { // the next step of the user says so
        }
    return DocumentForm::event(event);
}

// Read again for another partner, after a posting and when the user comes back.
void DepartmentForm::showBalances() {
    // A field named in described().balances needs a caption here, or its amount appears without a
    // name.
    static const QHash<QString, QString> captions = {{"YUFYE", "预付余额"},  {"YINSYE", "应收余额"},
                                                     {"YINFYE", "应付余额"}, {"YUSYE", "预收余额"},
                                                     {"LJJF", "累计积分"},   {"SYJF", "剩余积分"}};
    const RowView header = document().head();
    // Before and after an audit they would tell its amount.
    const bool isHidden =
        header && !described().amountField.isEmpty() && !maySee(header.column(described().amountField));
    // The key joins the partner and the audit mark, so an audit alone causes a new read. It is
    // empty without a header, without the right or with no balances to show; a change to empty
    // clears the label without a query.
    const QString shown = header && !isHidden && !described().balances.isEmpty()
                              ? header.text("DWBM") + header.text("SH")
                              : QString();
    if (shown == balancesOf_)
        return;
    balancesOf_ = shown;
    QStringList texts;
    if (!shown.isEmpty()) {
        const Dataset found = FormDM->MainConnection->select("select " + described().balances.join(", ") +
                                                                 " from BM_WLDW where BM = ?",
                                                             {header.value("DWBM")}, "BM_WLDW");
        // Zero balances are left out: with 120 prepaid and 0 payable, just the first appears. A
        // partner that isn't found gives an empty label.
        for (const QString& field : described().balances)
            if (!found.isEmpty() && found.at(0).number(field) != 0)
                texts << captions[field] + "：" + FormatNumber(2, found.at(0).number(field));
    }
    balances_->setText(texts.join("　"));
}
