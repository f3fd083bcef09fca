/*
 * Builds the dialog for one record from the description of its kind and keeps boxes, record and
 * list in step. The constructor opens the current record of the list, or creates one, before it
 * makes the boxes, since these work on the rows of the record. Typed text goes through enter and
 * buttons through choose; changed then tells the record, which may cancel signatures, and renews
 * the offers. Whatever stores first finishes the open entries, and showRecord afterwards sets what
 * can still be edited.
 */
#include "gsp/frames/qualityform.h"

#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QTabWidget>

// Asked before a record that this dialog has just saved is saved again, since that changes the
// stored one instead of adding another.
bool mayReplaceSaved(QWidget* owner) {
    return Confirm(owner, "该记录刚才已保存，您确信要修改它吗？\n\n要登记另一条记录，请退出后重新新增！");
}

QualityForm::QualityForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list, const QVariant& parent)
    : QDialog(owner), record_(kind), list_(list) {
    // A list must have a current row here, as its ID says what to open. The parent matters only
    // for a new record.
    if (list)
        record_.open(list->current().value("ID"));
    else
        record_.create(parent);
    setObjectName(kind.name);
    setWindowTitle(kind.caption + (list_ ? "－编辑" : "－新增"));

    auto* layout = new QVBoxLayout(this);
    // A copy: the department line goes in front of it, while kind.boxes keeps its own count for
    // the first focus below. A kind whose notice has a code starts in its second line and so needs
    // at least two.
    QList<QList<RecordBox>> lines = kind.boxes;
    if (record_.rows.has(kind.department)) {
        departments_ = choicesOf(LoadDepartmentList({.withSections = kind.drug.inStock}));
        lines.prepend({FieldBox{.field = kind.department,
                                .caption = "部门",
                                .kind = FieldKind::Combo,
                                .name = "DBLookupComboboxEh_BM",
                                .choices = departments_}});
    }
    layout->addWidget(makeBoxes(lines));
    auto* columns = new QHBoxLayout;
    for (const QList<BoxGroup>& groups : kind.groups)
        columns->addLayout(makeColumn(groups));
    layout->addLayout(columns, 1);
    layout->addLayout(makeButtons());
    // Needs the boxes and the buttons, so it comes after both. A derived class isn't built yet at
    // this point and has to call its own version from its constructor.
    showRecord();
    EnterAsTab(this);
    passFilledBoxes();
    // Department and number are usually right.
    focusBox(kind.boxes.at(kind.notice.code.isEmpty() ? 0 : 1).first().field);
}

// From the drug Enter goes on to what the drug doesn't say, and from there to the buttons.
void QualityForm::passFilledBoxes() {
    QList<QWidget*> typed, filled;
    // Each box lies in one of several forms, and those without it answer null.
    for (const RecordBox& box : record_.kind.allBoxes())
        for (const FieldForm* boxes : std::as_const(boxes_))
            if (QWidget* control = boxes->box(box.field))
                (record_.kind.drug.fields.contains(box.field) || box.field == "GJQY" ? filled : typed)
                    << control;
    // Filled boxes are put before all typed ones, so that none of them interrupts the typing.
    // YPBM, YPMC, SL with YPMC filled by the drug becomes YPMC, YPBM, SL. When nothing is filled
    // the natural order stays.
    const QList<QWidget*> order = filled + typed;
    for (qsizetype i = 1; i < order.size() && !filled.isEmpty(); ++i)
        setTabOrder(order[i - 1], order[i]);
}

FieldForm* QualityForm::makeBoxes(const QList<QList<RecordBox>>& lines) {
    QList<QList<FieldBox>> shownLines;
    for (const QList<RecordBox>& line : lines) {
        shownLines.emplaceBack();
        for (const RecordBox& box : line)
            shownLines.last() << shown(box);
    }
    // All forms of the dialog work on the same rows. Each is kept in boxes_, because later steps
    // such as locking, offers and focus go through that list.
    auto* boxes = new FieldForm(&record_.rows, shownLines);
    boxes->entryRule = [this](Row, const QString& field, const QString& text) { return enter(field, text); };
    // Choosing may throw, for instance when nothing is found, so it runs inside attemptHere.
    boxes->buttonPressed = [this](const QString& field) { attemptHere({}, [&] { choose(field); }); };
    boxes->changed = [this](const QString& field) { changed(field); };
    boxes_ << boxes;
    return boxes;
}

// Completes a box with what the kind needn't spell out. It works on its own copy, so the
// description of the kind stays unchanged.
FieldBox QualityForm::shown(FieldBox box) const {
    // Of a column caption with several parts only the last is used: "A|B" gives "B".
    if (box.caption.isEmpty())
        box.caption = record_.rows.column(box.field).caption.section('|', -1);
    if (box.kind != FieldKind::Check)
        box.caption += "：";
    if (box.field == "YPBM")
        box.button = "btChoice";
    if (box.field == "DWBM")
        box.button = "btTS";
    if (box.field == record_.kind.parent.link)
        box.kind = FieldKind::Combo;
    if (record_.kind.parent.shown.contains(box.field))
        box.readOnly = true;
    // Offers are suggestions: the box becomes a list, but other text can still be typed.
    for (const FieldOffer& offer : record_.kind.offers)
        if (offer.field == box.field) {
            box.kind = FieldKind::Combo;
            box.freeText = true;
        }
    return box;
}

// Pages that follow each other share one tab widget, and a framed group ends it. Page, page,
// group, page therefore gives two tab widgets with the group between them.
QLayout* QualityForm::makeColumn(const QList<BoxGroup>& groups) {
    auto* column = new QVBoxLayout;
    QTabWidget* pages = nullptr;
    for (const BoxGroup& group : groups) {
        QWidget* frame = group.isPage ? new QWidget : new QGroupBox(group.title);
        (new QVBoxLayout(frame))->addWidget(makeBoxes(group.boxes));
        if (!group.isPage) {
            column->addWidget(frame);
            pages = nullptr;
            continue;
        }
        if (!pages)
            column->addWidget(pages = new QTabWidget);
        pages->addTab(frame, group.title);
    }
    column->addStretch();
    return column;
}

QLayout* QualityForm::makeButtons() {
    // Kept as a member so that a derived dialog can put its own commands into the row.
    auto* row = buttons_ = new QHBoxLayout;
    row->addStretch();
    // Without a list there is nothing to browse, and prior_ and next_ aren't made; showRecord
    // returns before it would use them.
    if (list_) {
        prior_ = addButton(row, "btPrior", "上移(&U)", [this] { browse(-1); });
        next_ = addButton(row, "btNext", "下移(&D)", [this] { browse(1); });
        for (QPushButton* browses : {prior_, next_})
            browses->setFocusPolicy(Qt::NoFocus); // Enter leads from the last box to 保存
    }
    save_ = addButton(row, "btSave", "保存(&S)", [this] { save(); });
    addExitButton(row, "btExit", "退出(&E)", [this] { reject(); });
    return row;
}

// --- entry

EntryResult QualityForm::enter(const QString& field, const QString& text) {
    // The answer is what the box shows next: for drug, partner and number the value now in the
    // record, for other fields the text itself. Refused means that the entry isn't accepted.
    if (field == "YPBM")
        return enterDrug(text.trimmed(), false);
    if (field == "DWBM")
        return enterPartner(text.trimmed());
    if (field == "ID") {
        if (const QString number = text.trimmed(); !number.isEmpty()) { // else it keeps its own
            // Opening another number replaces the record in the dialog, so unsaved changes are
            // asked about first.
            if (!mayLeave())
                return refused;
            record_.openNumber(number);
            showRecord();
        }
        return record_.head().value("ID");
    }
    // A second scan of a package would land in the box of the batch number, so text that looks
    // like a bar code isn't taken there.
    const bool isScannedTwice = field == "SCPH" && looksLikeBarCode(text.trimmed());
    return isScannedTwice ? refused : EntryResult(text);
}

void QualityForm::choose(const QString& field) {
    if (field == "YPBM")
        return chooseDrug();
    if (field == "DWBM")
        return choosePartner();
    // The digits after QZ are the number of the step, so QZ2 signs step 2. In a kind without steps
    // such a field can have a picker instead.
    if (field.startsWith("QZ") && !record_.kind.steps.isEmpty())
        return signInOrder(field.mid(2).toInt());
    // A picker that gives no text leaves the field as it was.
    for (const FieldPicker& picker : record_.kind.pickers)
        if (picker.field == field)
            if (const auto text = picker.pick(this, record_.head()))
                record_.head().set(field, *text);
}

// What is typed only finds a drug. Without one the record keeps the drug that it had.
EntryResult QualityForm::enterDrug(const QString& text, bool isCode) {
    if (!text.isEmpty()) {
        const Dataset found = record_.findDrugs(text, isCode);
        if (found.isEmpty())
            throw Failure("无符合条件的药品！");
        // The user may close the choice without a drug; the record then isn't touched.
        const RowView drug = PickDrugFromResults(this, found);
        if (!drug)
            return refused;
        record_.takeDrug(drug);
    }
    return record_.head().value("YPBM");
}

void QualityForm::chooseDrug() {
    const QStringList chosen = ChooseDrugs(this, {.single = true});
    if (chosen.isEmpty())
        return;
    // The code comes from the picker, so it is searched for as a code and not as free text.
    enterDrug(chosen.first(), true);
    // The drug was taken without an entry in the box, so its consequences are set off here.
    changed("YPBM");
}

EntryResult QualityForm::enterPartner(const QString& text) {
    if (!text.isEmpty()) {
        const Dataset found = FindPartners(text);
        if (found.isEmpty())
            throw Failure("无符合条件的[" + record_.kind.partner.caption + "]！");
        const RowView partner = PickPartnerFromResults(this, found);
        if (!partner)
            return refused;
        record_.takePartner(partner);
    }
    return record_.head().value("DWBM");
}

void QualityForm::choosePartner() {
    if (const auto chosen = ChoosePartner(this, record_.kind.partner.kind)) {
        // The code was just picked, so an exact search is enough and its first row is taken.
        record_.takePartner(FindPartners(chosen->code, {.exact = true}).at(0));
        changed("DWBM");
    }
}

void QualityForm::signInOrder(int step) {
    const Row record = record_.head();
    // Steps are counted from 1 in the field names but from 0 in the list.
    const SigningStep& is = record_.kind.steps[step - 1];
    if (!isOpenToUser(record, step))
        return;
    // The same button signs and takes back: a step the user has signed can only be cleared, and
    // only after he confirms it.
    if (isSignedByUser(record, step)) {
        if (Confirm(this, "您已签过字了。您是要打算取消签字吗?"))
            signStep(record, step, {});
    } else {
        // Checked before anybody is asked to sign, so a step that can't be signed yet stops here.
        checkSigning(record_.rows, record_.kind.steps, step, "[" + is.signer + "处理意见]");
        if (const auto signer = askSigner(this, record, is.post))
            signStep(record, step, *signer);
    }
    // A signature or its removal can open or close other steps as well.
    lockSteps();
}

// Opinion and signature of a step share its number, as in YJ1 and QZ1, and are locked together.
// Each form is told, whichever of them holds the boxes.
void QualityForm::lockSteps() {
    for (int step = 1; step <= record_.kind.steps.size(); ++step)
        for (FieldForm* boxes : boxes_)
            for (const char* column : {"YJ", "QZ"})
                boxes->setReadOnly(column + QString::number(step), !isOpenToUser(record_.head(), step));
}

void QualityForm::changed(const QString& field) {
    // The names that stand in the record now. The field being changed is left out, so the user
    // isn't told about a signature that he changed himself.
    const auto signers = [&] {
        QStringList names;
        for (const QString column : {"QZ1", "QZ2", "QZ3", "FZR"})
            if (const RowView record = record_.head(); column != field && record.has(column))
                names << record.text(column);
        names.removeAll("");
        return names;
    };
    QStringList lost = signers();
    record_.changed(field);
    lockSteps(); // some may be unsigned now
    // Each remaining name cancels just one earlier one. If A, A and B had signed and only one A is
    // left, then A and B are reported as lost.
    for (const QString& signer : signers())
        lost.removeOne(signer);
    if (!lost.isEmpty())
        MsgBox(this, "内容已修改，[" + lost.join("]、[") + "]的签字已取消，请重新签字！");
    // These are the fields that offers can depend on, such as the drug, the partner or the kind in
    // LX; for others the offers aren't fetched again.
    if (QStringList{record_.kind.department, record_.kind.parent.link, "YPBM", "DWBM", "LX"}.contains(field))
        fillOffers();
}

void QualityForm::fillOffers() {
    if (const QString& link = record_.kind.parent.link; !link.isEmpty())
        for (FieldForm* boxes : boxes_)
            boxes->setChoices(link, record_.parents());
    for (const FieldOffer& offer : record_.kind.offers)
        for (FieldForm* boxes : boxes_)
            boxes->setChoices(offer.field, choicesOf(offer.texts(record_.head())));
    // For drugs in stock the batch number can be typed only when CB is A.
    if (record_.kind.drug.inStock)
        for (FieldForm* boxes : boxes_)
            boxes->setReadOnly("SCPH", record_.head().text("CB") != "A");
}

// Stops at the first form that refuses its entry, and the caller then goes no further.
bool QualityForm::finishEntries() {
    return std::all_of(boxes_.begin(), boxes_.end(), [](FieldForm* boxes) { return boxes->finishEntry(); });
}

void QualityForm::focusBox(const QString& field) {
    for (FieldForm* boxes : boxes_)
        boxes->focusBox(field);
}

// --- going through the list

// A record may belong to a section, or to a shop that was closed since.
void QualityForm::offerDepartment() {
    const QString department = record_.head().text(record_.kind.department);
    // The missing department is added to a copy, so it isn't offered for the next record.
    QList<Choice> choices = departments_;
    if (!department.isEmpty() &&
        std::ranges::none_of(choices, [&](const Choice& choice) { return choice.value == department; }))
        choices.append({department, department + " " + LookupName("BM_BM", department)});
    for (FieldForm* boxes : boxes_)
        boxes->setChoices(record_.kind.department, choices);
}

void QualityForm::showRecord() {
    if (record_.rows.has(record_.kind.department))
        offerDepartment();
    // Offers depend on the record, so they are renewed for each one that is shown.
    fillOffers();
    for (FieldForm* boxes : boxes_)
        boxes->setEditable(!record_.isLocked(), {"ID"}); // another number opens another notice
    lockSteps();
    save_->setEnabled(!record_.isLocked());
    if (!list_)
        return;
    // Of three rows the first has position 0 and can't go up, the last has position 2 and can't go
    // down. browse relies on this and doesn't check its range.
    const int position = list_->positionOf(list_->current());
    prior_->setEnabled(position > 0);
    next_->setEnabled(position < list_->count() - 1);
}

void QualityForm::browse(int step) {
    if (!mayLeave())
        return;
    const Row other = list_->at(list_->positionOf(list_->current()) + step);
    // The record is opened before the list moves, so a failure leaves the list where it was.
    record_.open(other.value("ID"));
    list_->setCurrent(other);
    showRecord();
    if (QWidget* box = focusWidget()) // the same one of the next record
        focusWhole(box);
}

bool QualityForm::mayLeave() {
    // Text still being typed isn't in the record yet, and without this step it would be lost
    // unasked.
    finishSilently(this);
    return !record_.isChanged() || Confirm(this, "数据还没有保存，您确信要退出吗？");
}

// Escape and closing the window come through here too, so they ask about unsaved changes like the
// button does.
void QualityForm::reject() {
    if (mayLeave())
        QDialog::reject();
}

void QualityForm::save() {
    if (!store("保存失败！", [this] { record_.save(); }))
        return;
    showRecord(); // a signature locks it from now on
    MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}

// For actions that don't save this record anew, so it doesn't ask about replacing it.
bool QualityForm::perform(const QString& failurePrefix, const std::function<void()>& action) {
    return finishEntries() && attemptHere(failurePrefix, action);
}

// The order matters: a refused entry stops before the question, and a declined question before the
// action. True means that the action was carried out.
bool QualityForm::store(const QString& failurePrefix, const std::function<void()>& action) {
    return finishEntries() && (!record_.replacesSaved() || mayReplaceSaved(this)) &&
           attemptHere(failurePrefix, action);
}

bool QualityForm::attemptHere(const QString& failurePrefix, const std::function<void()>& action) {
    // A failed check names its field, and the focus goes to that box so that the user can correct
    // it.
    return attemptChecked(this, failurePrefix, action,
                          [this](const CheckFailure& fault) { focusBox(fault.field); });
}
