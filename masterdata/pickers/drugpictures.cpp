/*
 * Shows the numbered pictures of a drug with a note below them, and lets users with the right
 * replace or delete pictures. The checked radio button is the one record of which number is
 * current; show() reloads that picture and recolours the buttons. Pictures are stored at once,
 * after isAsShown() has compared the screen with what is stored now, whereas the note waits in
 * notes_ until reject() closes the dialog. ShowPicture() is separate: it only displays the bytes
 * it is given.
 */
#include "masterdata/pickers/drugpictures.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/pictures.h"
#include "masterdata/pickers/capture.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QDialog>
#include <QPushButton>
#include <QRadioButton>

namespace {

constexpr QSize smallest(512, 445);

class TFormShowPicture : public QDialog {
public:
    TFormShowPicture(QWidget* owner, const QString& drug, const QString& department)
        : QDialog(owner), drug_(drug), pictures_(drug), notes_(drugNotes(drug)) {
        setObjectName("TFormShowPicture");
        setWindowTitle("药品图片(例)" + stockOf(department));
        setProperty("refusesScans", true);

        auto* numbers = new QHBoxLayout;
        for (int i = 1; i <= DrugPictures::most; ++i) {
            auto* number = new QRadioButton(QString("图片%1").arg(i));
            number->setObjectName(QString("RadioButton%1").arg(i));
            numbers_.addButton(number, i);
            numbers->addWidget(number);
            connect(number, &QRadioButton::clicked, this, [this] { show(); });
        }
        numbers->addStretch();
        picture_ = new PictureView;
        picture_->setObjectName("Image1");

        text_ = new FieldForm(&notes_, {{{.field = "YT", .caption = "功能主治", .kind = FieldKind::Memo}}});
        // Edits go into notes_ itself; the flag only tells reject() that there is something to
        // store.
        text_->changed = [this](const QString&) { isNoteChanged_ = true; };
        text_->setReadOnly("YT", !hasOtherRight("YPTZ")); // the till shows it to every cashier

        auto* commands = new QHBoxLayout;
        // Without autoDefault, Enter in the dialog doesn't press one of these buttons.
        const auto button = [&](const char* name, const QString& text, const std::function<void()>& run) {
            addButton(commands, name, text, run)->setAutoDefault(false);
        };
        button("btCapture", "拍摄图片[&F]", [this] { capture(); });
        button("btChoose", "选择图片[&C]", [this] { choose(); });
        button("btDelete", "删除图片[&D]", [this] { remove(); });
        commands->addStretch();
        button("btExit", "退出[&E]", [this] { reject(); });

        auto* layout = new QVBoxLayout(this);
        layout->addLayout(numbers);
        layout->addWidget(picture_, 1);
        layout->addWidget(text_);
        layout->addLayout(commands);
        IniFile& settings = FormDM->DefaultIni;
        // With nothing kept the size is 0 by 0 and becomes the smallest. Each side is raised by
        // itself: 400 by 600 opens as 512 by 600.
        opened_ = QSize(settings.integer("FormShowPicture", "width", 0),
                        settings.integer("FormShowPicture", "height", 0))
                      .expandedTo(smallest);
        setMinimumSize(smallest);
        resize(opened_);
        select(1);
    }

    // Escape, the window's close button and btExit all end here, so this is the one place that
    // stores the note. If storing fails and the user doesn't confirm leaving, the dialog stays
    // open with the edits.
    void reject() override {
        finishSilently(this);
        const bool isSaved =
            !isNoteChanged_ || attempt(this, "保存失败！", [this] { storeDrugNotes(notes_); });
        if (!isSaved && !Confirm(this, "数据还没有保存，您确信要退出吗？"))
            return;
        // Compared with the size at opening, so a window that nobody resized writes no settings.
        if (size() != opened_) {
            FormDM->DefaultIni.keep("FormShowPicture", "width", width());
            FormDM->DefaultIni.keep("FormShowPicture", "height", height());
        }
        QDialog::reject();
    }

private:
    QString stockOf(const QString& department) const {
        if (department.isEmpty() || !hasOtherRight("POS_SEE_KCSL"))
            return {};
        // The sum over no rows is null, which reads as 0 and so appears as 无, like stock that
        // snaps to zero.
        const double quantity =
            FormDM->MainConnection
                ->value("select sum(KCSL) from KC_KCDTB where BMBM = ? and YPBM = ?", {department, drug_})
                .toDouble();
        return " - 库存数量:" + (snapped(quantity) == 0 ? "无" : FormatNumber(FormDM->QtyDecimals, quantity));
    }

    // The button ids are the picture numbers, from 1. The constructor's select(1) makes sure that
    // one is checked, as checkedId() would otherwise be -1.
    int number() const { return numbers_.checkedId(); }
    void select(int number) {
        numbers_.button(number)->setChecked(true);
        // setChecked() emits no clicked signal, so the picture must be loaded here.
        show();
    }

    // Numbers that have a picture are blue.
    void show() {
        // Within this class show() hides QWidget::show(): it refreshes the contents and doesn't
        // open the window.
        attempt(this, {}, [this] {
            for (int i = 1; i <= DrugPictures::most; ++i) {
                // Starts from the dialog's palette each time, so a number whose picture has gone
                // loses its blue.
                QPalette colours = palette();
                if (pictures_.has(i))
                    colours.setColor(QPalette::WindowText, colours.color(QPalette::Link));
                numbers_.button(i)->setPalette(colours);
            }
            picture_->setPicture(pictures_.picture(number()));
        });
    }

    // Nobody replaces or deletes a colleague's picture that he hasn't seen.
    bool isAsShown() {
        // The old image must be kept before show() replaces it. After a refusal the colleague's
        // picture is on the screen, so a second try compares against that one.
        const QImage shown = picture_->picture();
        show();
        return !WarnIf(this, picture_->picture() != shown, "该图片已被其他用户修改，请确认后再试！");
    }

    void capture() {
        if (LacksRight(this, "YPTZ"))
            return;
        // The check comes after the photo, since a colleague may store a picture while the camera
        // dialog is open; choose() and remove() keep the same order.
        if (const auto photo = TakePhoto(this); photo && isAsShown()) {
            pictures_.store(number(), *photo);
            show();
        }
    }

    void choose() {
        if (LacksRight(this, "YPTZ"))
            return;
        if (const auto picture = ChoosePicture(this); picture && isAsShown()) {
            pictures_.store(number(), *picture);
            show();
        }
    }

    void remove() {
        if (LacksRight(this, "YPTZ") || !pictures_.has(number()) || !Confirm(this, "您确信要删除该图片吗?") ||
            !isAsShown())
            return;
        pictures_.remove(number());
        // Goes to the number before: after deleting 3 it shows 2, after deleting 1 it stays at 1.
        select(std::max(1, number() - 1));
    }

    const QString drug_;
    DrugPictures pictures_;
    Dataset notes_;
    bool isNoteChanged_ = false;
    QButtonGroup numbers_;
    PictureView* picture_;
    FieldForm* text_;
    QSize opened_;
};

} // namespace

void ShowDrugPictures(QWidget* owner, const QString& drug, const QString& department) {
    if (drug.isEmpty())
        return;
    TFormShowPicture form(owner, drug, department);
    runDialog(form);
}

void ShowPicture(QWidget* owner, const QByteArray& jpeg) {
    QDialog form(owner);
    form.setObjectName("TFormShowPic");
    form.setWindowTitle("图像");
    auto* view = new PictureView;
    // The format is recognised from the data; bytes that can't be read give a null image.
    view->setPicture(QImage::fromData(jpeg));
    auto* layout = new QVBoxLayout(&form);
    layout->addWidget(view);
    form.resize(800, 600);
    runDialog(form);
}
