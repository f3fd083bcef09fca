/*
 * Builds the window for both arrival documents from a layout and the extra controls of their kind.
 * A receiving note gets two temperature boxes that write to all lines at once; an acceptance gets
 * the findings of the current line with photo buttons below the grid. Every entry goes through the
 * Arrival document, which applies its rules. refresh() follows whether the document can be edited,
 * showCurrentLine() which line is current, and both must cope with controls that the kind doesn't
 * have.
 */
#include "purchase/arrivals/arrivalform.h"

#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/pickers/capture.h"
#include "masterdata/pickers/drugpictures.h"

namespace {

const FieldBox dayBox{.field = "RQ", .caption = "日期："};
const QStringList verdicts{"合格", "不合格"}, presence{"有", "无"};

// The texts are only offered: with freeText the user may enter something else.
FieldBox suggestion(const QString& field, const QString& caption, const QStringList& texts) {
    return {.field = field,
            .caption = caption,
            .kind = FieldKind::Combo,
            .choices = choicesOf(texts),
            .freeText = true};
}

// Both boxes edit the same field, one its day and one its time. The second needs a name of its own
// to be told from the first.
QList<FieldBox> moment(const QString& field, const QString& caption) {
    return {
        {.field = field, .caption = caption + "日期："},
        {.field = field, .caption = caption + "时间：", .kind = FieldKind::Time, .name = field + "_Time"}};
}

DocumentLayout noteLayout() {
    DocumentLayout layout =
        purchaseLayout("SHD", "收货岗", "SCPH SCRQ YXQZ JLDW SL prices JS SS QYWD DHWD PFJ LSJ HYJ BZ");
    layout.header = {{partnerBox("供货商："), dayBox, departmentBox(), handlerBox("收货人：")},
                     moment("QYSJ", "起运")
                         << FieldBox{.field = "FHDD", .caption = "发货地点："}
                         << FieldBox{.field = "YSDW", .caption = "运输单位："}
                         << suggestion("YSGJ", "运输工具：", {"厢式货车", "保温箱", "冷藏箱", "冷藏车"}),
                     moment("DHSJ", "到货") << remarkBox(1)};
    // The last box of the third row is the remark. With a span of 3 beside the day and the time it
    // fills five places, as many as the five boxes of the row above.
    layout.header[2].last().span = 3;
    layout.footer = {
        {suggestion("SHTX_JL", "随货同行：", {"相符", "不相符"}),
         {.field = "SHTX_BZ", .caption = "说明："},
         authorBoxes()[0]},
        {suggestion("YSGJ_JL", "运输工具：", verdicts),
         {.field = "YSGJ_BZ", .caption = "说明："},
         authorBoxes()[1]},
        {suggestion("DHYP_JL", "到货药品：", verdicts), {.field = "DHYP_BZ", .caption = "说明："}}};
    layout.amountField = "ZJE";
    layout.scans = false;
    return layout;
}

DocumentLayout acceptanceLayout() {
    DocumentLayout layout =
        purchaseLayout("YSD", "验收岗", "SCPH SCRQ YXQZ JLDW DHRQ SL =HGSL prices JS SS PFJ LSJ HYJ");
    layout.header = {{partnerBox("供货商："), dayBox, remarkBox()},
                     {departmentBox(), handlerBox("验收人：")}};
    layout.column("SL").caption = "到货数量";
    layout.footer = {authorBoxes()};
    layout.amountField = "ZJE";
    return layout;
}

} // namespace

ArrivalForm::ArrivalForm(const ArrivalKind& kind, QWidget* parent)
    : PurchaseForm(std::make_unique<Arrival>(kind),
                   &kind == &acceptanceKind ? acceptanceLayout() : noteLayout(), parent) {
    // The layout above is chosen by the address of the kind, not by its code: a copy of
    // acceptanceKind would get the layout of a receiving note.
    addImport();
    addUpstreamCopies(addCopies());
    // The hook may be unset, and then there is no button for it.
    if (newRejectionReport)
        addLineTool("登记<<药品拒收报告单>>(&B)", "btJSBGD", [this] { newRejectionReport(this); });
    if (&kind == &acceptanceKind) {
        addFindings();
    } else {
        addTemperature("Edit_WD1", "QYWD", "起运温度");
        addTemperature("Edit_WD2", "DHWD", "到货温度");
        // The boxes aren't bound to a field of the document, so nothing else would empty them when
        // another note is shown.
        arrival().followFields([this](const QString& field) {
            for (QLineEdit* box : std::as_const(temperatures_))
                if (field.isEmpty()) // another note, perhaps of the same number
                    box->clear();
        });
    }
    // Only now do the extra controls exist, and a constructor of the base can't reach the override
    // of this class.
    refresh();
}

// One for all lines.
void ArrivalForm::addTemperature(const QString& name, const QString& field, const QString& caption) {
    auto* box = new WholeBox(this);
    box->setObjectName(name);
    box->setFixedWidth(70);
    // Keeps the box out of the Tab order; focusNextPrevChild() leads on from it.
    box->setFocusPolicy(Qt::ClickFocus);
    lineTools()->addWidget(new QLabel(caption + "："));
    lineTools()->addWidget(box);
    temperatures_ << box;
    connect(box, &QLineEdit::editingFinished, this, [this, box, field] {
        // The signal comes on Enter and again when the focus leaves. Without this check the second
        // one would overwrite lines that were changed one by one in between. An emptied box
        // changes no line.
        if (!box->isModified() || box->text().isEmpty())
            return;
        box->setModified(false);
        edit([&] { arrival().enterForAll(field, box->text()); });
    });
}

// They are no stop on the way to the lines, but lead there.
bool ArrivalForm::focusNextPrevChild(bool next) {
    // From the first box Tab goes to the second, and from there to the grid. Backwards, or with
    // the focus elsewhere, where the index is -1, the usual order holds.
    const qsizetype left = temperatures_.indexOf(focusWidget());
    if (!next || left < 0)
        return PurchaseForm::focusNextPrevChild(next);
    QWidget* following =
        left + 1 < temperatures_.size() ? temperatures_[left + 1] : static_cast<QWidget*>(grid());
    following->setFocus(Qt::TabFocusReason);
    return true;
}

void ArrivalForm::addFindings() {
    // Filled by the sign-off behind its button, not by typing.
    const FieldBox second{.field = "YSR2",
                          .caption = "验收人二：",
                          .span = 2,
                          .button = "btSign",
                          .buttonText = "签字",
                          .pickedOnly = true};
    findings_ = new FieldForm(&arrival().lines,
                              {{{.field = "CY_SL", .caption = "抽样数量："},
                                {.field = "CY_HG", .caption = "抽样合格数量："},
                                suggestion("CY_WG", "抽样外观：", verdicts),
                                suggestion("CY_BZ", "抽样包装：", verdicts),
                                suggestion("CY_BQ", "抽样标签：", verdicts),
                                suggestion("CY_SMS", "抽样说明书：", presence)},
                               {{.field = "HGSL", .caption = "验收合格数量："},
                                suggestion("JYBGS", "检验报告书：", presence),
                                suggestion("CY_HGZ", "合格证：", presence),
                                suggestion("YSJL", "验收结论：", verdicts),
                                second}},
                              this);
    // The fields write to the current line directly, so the document has to be told, as after a
    // change in the grid, for its rules to follow.
    findings_->changed = [this](const QString& field) {
        arrival().cellChanged(arrival().lines.current(), field);
    };
    findings_->buttonPressed = [this](const QString&) {
        // Without a signer the line keeps what it has. The name is stored, since checkLine()
        // compares it with the name in the header.
        if (const auto signer =
                SignOff(this, arrival().stockDepartment(), "验收岗", arrival().head().text("JBRBM")))
            arrival().lines.current().set("YSR2", signer->name);
    };
    // makePhotoButtons() also sets deletePhoto_, so it has to run before setTabOrder().
    placeBelowLines(makePhotoButtons());
    placeBelowLines(findings_);
    setTabOrder(deletePhoto_, findChild<QPushButton*>("btOK")); // as they stand on the screen
}

QWidget* ArrivalForm::makePhotoButtons() {
    auto* panel = new QWidget(this);
    auto* row = new QHBoxLayout(panel);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(new QLabel("<b>当前行药品验收情况：</b>"), 1);
    row->addWidget(new QLabel("照片："));
    // No value means that no picture came back, and the line stays as it is. Empty bytes are a
    // value: they delete the photo. In both cases the buttons are brought up to date.
    const auto take = [this](const std::optional<QByteArray>& jpeg) {
        if (jpeg)
            arrival().setPhoto(arrival().lines.current(), *jpeg);
        showCurrentLine();
    };
    // The lambdas hold a copy of take, as they outlive this method.
    takePhoto_ << addButton(row, "btCapture1", "拍照", [=, this] { take(TakePhoto(this)); })
               << addButton(row, "btChoice1", "选择", [=, this] { take(ChoosePicture(this)); });
    showPhoto_ = addButton(row, "btBrowse1", "预览",
                           [this] { ShowPicture(this, arrival().photo(arrival().lines.current())); });
    deletePhoto_ = addButton(row, "btDelete1", "删除", [take] { take(QByteArray()); });
    return panel;
}

void ArrivalForm::refresh() {
    PurchaseForm::refresh();
    for (QLineEdit* box : std::as_const(temperatures_))
        box->setEnabled(canEdit());
    // A receiving note has no findings.
    if (findings_)
        findings_->setEditable(canEdit());
}

void ArrivalForm::showCurrentLine() {
    PurchaseForm::showCurrentLine();
    // Stands for the photo buttons as well, since addFindings() makes both together.
    if (!findings_)
        return;
    const RowView line = arrival().lines.current();
    // Without a current line, as in an empty document, the photo isn't asked for. For a stored
    // line whose photo wasn't touched this is a query each time.
    const bool hasPhoto = line && arrival().hasPhoto(line);
    for (QPushButton* button : std::as_const(takePhoto_))
        button->setEnabled(line && canEdit());
    // Looking is allowed in a document that can't be edited; taking and deleting are not.
    showPhoto_->setEnabled(hasPhoto);
    deletePhoto_->setEnabled(hasPhoto && canEdit());
}
