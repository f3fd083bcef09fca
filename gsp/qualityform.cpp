/*
 * Shows one quality record in a dialog, either a new one or one from a list. The form edits the
 * rows of its QualityRecord through FieldForm, which reports each change back so that dependent
 * fields and offers follow. Saving, leaving and browsing first finish the entry in the current
 * box, because its text may not have reached the record yet.
 */
#include "gsp/qualityform.h"

#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/lists.h"

#include <QBoxLayout>
#include <QPushButton>

QualityForm::QualityForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list)
    : QDialog(owner), record_(kind), list_(list) {
    setObjectName(kind.name);
    setWindowTitle(kind.caption + (list ? "－编辑" : "－新增"));
    // The record must be filled before the boxes are made, as they are built on its rows. If it
    // has been deleted meanwhile, open() throws and no dialog appears.
    if (list_)
        record_.open(list_->current().value("ID"));
    else
        record_.create();

    boxes_ = new FieldForm(&record_.rows, boxes());
    // The record goes first, so that offers are made from its updated state. They can depend on
    // the department, as storekeepers() does.
    boxes_->changed = [this](const QString& field) {
        record_.changed(field);
        if (field == "BMBM")
            fillOffers();
    };
    fillOffers();
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(boxes_, 1);
    layout->addLayout(makeButtons());
    EnterAsTab(this);
    boxes_->focusBox(kind.boxes.first().first().field); // the department is usually the user's own
}

QList<QList<FieldBox>> QualityForm::boxes() const {
    QList<QList<FieldBox>> lines = record_.kind.boxes;
    if (record_.rows.has("BMBM"))
        lines.prepend({{.field = "BMBM",
                        .caption = "部门",
                        .kind = FieldKind::Combo,
                        .name = "DBLookupComboboxEh_BM",
                        .choices = choicesOf(LoadDepartmentList({.withSections = false}))}});
    for (QList<FieldBox>& line : lines)
        for (FieldBox& box : line) {
            box.caption =
                (box.caption.isEmpty() ? record_.rows.column(box.field).caption : box.caption) + "：";
            // A box with offers becomes a list that still accepts other text; fillOffers()
            // supplies the choices later.
            for (const FieldOffer& offer : record_.kind.offers)
                if (offer.field == box.field) {
                    box.kind = FieldKind::Combo;
                    box.freeText = true;
                }
        }
    return lines;
}

void QualityForm::fillOffers() {
    for (const FieldOffer& offer : record_.kind.offers)
        boxes_->setChoices(offer.field, choicesOf(offer.texts(record_.head())));
}

QLayout* QualityForm::makeButtons() {
    auto* row = new QHBoxLayout;
    row->addStretch();
    if (list_) {
        prior_ = addButton(row, "btPrior", "上移(&U)", [this] { browse(-1); });
        next_ = addButton(row, "btNext", "下移(&D)", [this] { browse(1); });
        updateButtons();
    }
    addButton(row, "btSave", "保存(&S)", [this] { save(); });
    addButton(row, "btExit", "退出(&E)", [this] { reject(); });
    return row;
}

// --- going through the list

void QualityForm::updateButtons() {
    // The buttons stop at both ends, which keeps the position in browse() within the list.
    const int position = list_->positionOf(list_->current());
    prior_->setEnabled(position > 0);
    next_->setEnabled(position < list_->count() - 1);
}

void QualityForm::browse(int step) {
    if (!mayLeave())
        return;
    const Row other = list_->at(list_->positionOf(list_->current()) + step);
    // Opened before the list moves: if the other record is gone, open() throws and the list stays
    // where it was.
    record_.open(other.value("ID"));
    list_->setCurrent(other);
    updateButtons();
    fillOffers();
}

bool QualityForm::mayLeave() {
    // The order matters: isChanged() is asked only after the last entry has been finished.
    return boxes_->finishEntry() &&
           (!record_.isChanged() || Confirm(this, "数据还没有保存，您确信要退出吗？"));
}

void QualityForm::reject() {
    if (mayLeave())
        QDialog::reject();
}

void QualityForm::save() {
    if (!boxes_->finishEntry())
        return;
    attempt(this, "保存失败！", [this] {
        // Caught here so that the cursor can go to the field at fault; other failures are left to
        // attempt().
        try {
            record_.save();
            MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
        } catch (const CheckFailure& fault) {
            MsgBox(this, fault.text());
            boxes_->focusBox(fault.field);
        }
    });
}
