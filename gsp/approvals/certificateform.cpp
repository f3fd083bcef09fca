/*
 * Shows a box for each picture place of a set, with buttons to photograph, choose, browse and
 * delete. The dialog changes only the CertificatePictures it was given, where the changes wait
 * until they are stored. After its action a button has all boxes refreshed, since the action may
 * have filled or emptied a place.
 */
#include "gsp/approvals/certificateform.h"

#include "core/ui/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/pictures.h"
#include "masterdata/pickers/capture.h"
#include "masterdata/pickers/drugpictures.h"

#include <QBoxLayout>
#include <QDialog>
#include <QGroupBox>
#include <QPushButton>

namespace {

class PicturesForm : public QDialog {
public:
    PicturesForm(QWidget* owner, const PictureSet& set, CertificatePictures& pictures, bool isApproved,
                 bool mayChange)
        : QDialog(owner), pictures_(pictures), isApproved_(isApproved), isOpen_(mayChange && !isApproved) {
        // Numbers that start with A, such as ABCDE, give the template name; the default 12345
        // gives the certificate name.
        setObjectName(set.numbers.startsWith('A') ? "TFormGSP_TemplatePic" : "TFormGSP_CertificatesPic");
        setWindowTitle(set.title);
        auto* layout = new QHBoxLayout(this);
        for (int i = 0; i < set.numbers.size(); ++i)
            layout->addWidget(makePlace(QString("图像%1").arg(i + 1), set.group, set.numbers[i]));
        showButtons();
    }

private:
    struct Place {
        QString name;
        QPushButton *capture, *choose, *browse, *remove;
    };

    // The place is named by group plus number: group 0 and number A give 0A, which
    // CertificatePictures turns into the column PIC0A.
    QWidget* makePlace(const QString& title, const QString& group, QChar number) {
        const QString name = group + number;
        auto* box = new QGroupBox(title);
        auto* column = new QVBoxLayout(box);
        // The inner function outlives this call and therefore holds run by value; the outer one
        // may capture by reference because it is used only here.
        const auto button = [&](const char* action, const QString& text, const std::function<void()>& run) {
            return addButton(column, action + QString(number), text, [this, run] {
                run();
                showButtons();
            });
        };
        Place place{.name = name};
        place.capture = button("btCapture", "拍照", [this, name] { take(name, TakePhoto(this)); });
        place.choose = button("btChoice", "选择", [this, name] { take(name, ChoosePicture(this)); });
        place.browse = button("btBrowse", "浏览", [this, name] { browse(name); });
        place.remove = button("btDelete", "删除", [this, name] { pictures_.remove(name); });
        places_ << place;
        return box;
    }

    void showButtons() {
        for (const Place& place : std::as_const(places_)) {
            // For a place without a waiting change this asks the database, so one refresh can cost
            // a query per place.
            const bool isFilled = pictures_.has(place.name);
            place.capture->setEnabled(isOpen_);
            place.choose->setEnabled(isOpen_);
            place.browse->setEnabled(isFilled);
            place.remove->setEnabled(isFilled && isOpen_);
        }
    }

    void take(const QString& name, const std::optional<QByteArray>& picture) {
        if (picture)
            pictures_.set(name, *picture);
    }

    void browse(const QString& name) {
        const QByteArray picture = pictures_.picture(name);
        // The seal goes on a copy made for display; the picture that is kept stays without it.
        ShowPicture(this, isApproved_ ? jpegOf(withApprovalSeal(QImage::fromData(picture))) : picture);
    }

    CertificatePictures& pictures_;
    const bool isApproved_, isOpen_;
    QList<Place> places_;
};

} // namespace

void ShowCertificatePictures(QWidget* owner, const PictureSet& set, CertificatePictures& pictures,
                             bool isApproved, bool mayChange) {
    PicturesForm form(owner, set, pictures, isApproved, mayChange);
    runDialog(form);
}
