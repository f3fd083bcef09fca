#include "purchase/arrivals/arrivalform.h"

#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/pickers/capture.h"
#include "masterdata/pickers/drugpictures.h"

#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

const QStringList passed = {"合格", "不合格"}, present = {"有", "无"};

FieldBox listBox(const QString& field, const QString& caption, const QStringList& texts,
                 bool freeText = true) {
    return {.field = field,
            .caption = caption,
            .kind = FieldKind::Combo,
            .choices = choicesOf(texts),
            .freeText = freeText};
}

DocumentLayout arrivalLayout(const QString& kind, const QString& word) {
    DocumentLayout layout = purchaseLayout(kind, word + "岗");
    layout.header = {{partnerBox("供货商："), {.field = "RQ", .caption = "日期："}, remarkBox()},
                     {departmentBox(), handlerBox(word + "人：")}};
    layout.footer = {authorBoxes()};
    layout.amountField = "ZJE";
    layout.balances.clear();
    return layout;
}

DocumentLayout describeNote() {
    DocumentLayout layout = arrivalLayout("SHD", "收货");
    layout.header[1] << FieldBox{.field = "YSDW", .caption = "运输单位："};
    layout.header << QList<FieldBox>{{.field = "QYSJ", .caption = "起运时间："},
                                     {.field = "QYSJ",
                                      .caption = "时刻：",
                                      .kind = FieldKind::Time,
                                      .name = "QYSJ_Time"},
                                     {.field = "FHDD", .caption = "发货地点："}}
                  << QList<FieldBox>{
                         {.field = "DHSJ", .caption = "到货时间："},
                         {.field = "DHSJ", .caption = "时刻：", .kind = FieldKind::Time, .name = "DHSJ_Time"},
                         listBox("YSGJ", "运输工具：", {"厢式货车", "保温箱", "冷藏箱", "冷藏车"})};
    layout.columns = purchaseColumns("SCPH SCRQ YXQZ JLDW SL", "JS SS QYWD DHWD PFJ LSJ HYJ BZ");
    layout.footer = {{listBox("SHTX_JL", "随货同行：", {"相符", "不相符"}, false),
                      listBox("YSGJ_JL", "运输工具：", passed, false),
                      listBox("DHYP_JL", "到货药品：", passed, false), authorBoxes()[0]},
                     {{.field = "SHTX_BZ", .caption = "备注："},
                      {.field = "YSGJ_BZ", .caption = "备注："},
                      {.field = "DHYP_BZ", .caption = "备注："},
                      authorBoxes()[1]}};
    layout.scans = false;
    return layout;
}

DocumentLayout describeAcceptance() {
    DocumentLayout layout = arrivalLayout("YSD", "验收");
    layout.columns = purchaseColumns("SCPH SCRQ YXQZ JLDW DHRQ SL", "JS SS PFJ LSJ HYJ");
    for (GridColumn& column : layout.columns)
        if (column.field == "SL")
            column.caption = "到货数量";
    return layout;
}

} // namespace

ArrivalForm::ArrivalForm(std::unique_ptr<Arrival> document, const DocumentLayout& layout, QWidget* parent)
    : PurchaseForm(std::move(document), layout, parent) {
    addUpstreamSources();
    addImport();
    if (newRejectionReport)
        addLineTool("登记<<药品拒收报告单>>(&B)", "btJSBGD", [this] { newRejectionReport(this); });
}

// --- the receiving note

TFormCG_SHD::TFormCG_SHD(QWidget* parent)
    : ArrivalForm(std::make_unique<ReceivingNote>(), describeNote(), parent) {
    addTemperature("Edit_WD1", "起运温度", "QYWD");
    addTemperature("Edit_WD2", "到货温度", "DHWD");
    refresh();
}

// What is typed there goes into all lines.
void TFormCG_SHD::addTemperature(const QString& name, const QString& caption, const QString& field) {
    auto* box = new QLineEdit(this);
    box->setObjectName(name);
    box->setFixedWidth(60);
    lineTools()->addWidget(new QLabel(caption + "：", this));
    lineTools()->addWidget(box);
    temperatures_ << box;
    connect(box, &QLineEdit::editingFinished, this, [this, box, field] {
        if (!box->isModified() || box->text().isEmpty() || !canEdit())
            return;
        box->setModified(false);
        Dataset& lines = document().lines;
        if (!perform({}, [&] {
                for (int i = 0; i < lines.count(); ++i)
                    document().enter(lines.at(i), field, box->text(), asker());
            }))
            box->setFocus();
    });
}

void TFormCG_SHD::refresh() {
    ArrivalForm::refresh();
    const bool isAnother = std::exchange(shown_, document().number()) != document().number();
    for (QLineEdit* box : std::as_const(temperatures_)) {
        box->setEnabled(canEdit());
        if (isAnother)
            box->clear();
    }
}

// --- the acceptance

TFormCG_YSD::TFormCG_YSD(QWidget* parent)
    : ArrivalForm(std::make_unique<Acceptance>(), describeAcceptance(), parent) {
    inspection_ = new FieldForm(&document().lines,
                                {{{.field = "CY_SL", .caption = "抽样数量："},
                                  {.field = "CY_HG", .caption = "抽样合格数量："},
                                  listBox("CY_WG", "抽样外观：", passed),
                                  listBox("CY_BZ", "抽样包装：", passed),
                                  listBox("CY_BQ", "抽样标签：", passed)},
                                 {listBox("CY_SMS", "抽样说明书：", present),
                                  listBox("CY_HGZ", "合格证：", present),
                                  listBox("JYBGS", "检验报告书：", present),
                                  {.field = "HGSL", .caption = "验收合格数量："},
                                  listBox("YSJL", "验收结论：", passed)},
                                 {{.field = "YSR2",
                                   .caption = "验收人二：",
                                   .button = "btSign",
                                   .buttonText = "签字",
                                   .pickedOnly = true},
                                  {.span = 3, .widget = photoButtons()}}},
                                this);
    inspection_->entryRule = [this](Row line, const QString& field, const QString& text) {
        return document().enterRead(line, field, text, asker()) ? EntryResult(line.value(field)) : refused;
    };
    inspection_->buttonPressed = [this](const QString&) {
        if (const auto signer = SignOff(this, document().stockDepartment(), "验收岗"))
            document().lines.current().set("YSR2", signer->name);
    };
    placeBelowLines(new QLabel("当前行药品验收情况：", this));
    placeBelowLines(inspection_);
    refresh();
}

QWidget* TFormCG_YSD::photoButtons() {
    auto* buttons = new QWidget(this);
    auto* row = new QHBoxLayout(buttons);
    row->setContentsMargins({});
    const auto take = [this](const std::optional<QByteArray>& jpeg) {
        if (jpeg)
            acceptance().setPhoto(document().lines.current(), *jpeg);
        showCurrentLine();
    };
    capture_ = addButton(row, "btCapture1", "拍照", [this, take] { take(TakePhoto(this)); });
    choose_ = addButton(row, "btChoice1", "选择", [this, take] { take(ChoosePicture(this)); });
    view_ = addButton(row, "btBrowse1", "预览",
                      [this] { ShowPicture(this, acceptance().photo(document().lines.current())); });
    remove_ = addButton(row, "btDelete1", "删除", [take] { take(QByteArray()); });
    row->addStretch();
    return buttons;
}

void TFormCG_YSD::showCurrentLine() {
    ArrivalForm::showCurrentLine();
    if (!inspection_)
        return;
    const RowView line = document().lines.current();
    bool hasPhoto = false;
    attempt(this, {}, [&] { hasPhoto = line && !acceptance().photo(line).isEmpty(); });
    const bool editable = line && canEdit();
    inspection_->setEditable(editable);
    capture_->setEnabled(editable);
    choose_->setEnabled(editable);
    view_->setEnabled(hasPhoto);
    remove_->setEnabled(hasPhoto && editable);
}
