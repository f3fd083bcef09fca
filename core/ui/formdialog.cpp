#include "core/ui/formdialog.h"

#include "core/ui/dialogs.h"

#include <QBoxLayout>
#include <QDialog>
#include <QEvent>
#include <QPushButton>
#include <QToolBar>

namespace {

// Lives as long as the form in it is shown, and leaves it to the form whether it may be closed.
class FormDialog : public QDialog {
public:
    FormDialog(QWidget* owner, QWidget& form) : QDialog(owner), form_(form) {
        setObjectName(form.objectName());
        setWindowTitle(form.windowTitle());
        form.setAttribute(Qt::WA_DeleteOnClose, false);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(0, 0, 0, 0);
        column->addWidget(&form);
        for (auto* button : findChildren<QPushButton*>()) // Enter goes from box to box
            button->setAutoDefault(false);
        form.installEventFilter(this);
    }
    ~FormDialog() override { form_.setParent(nullptr); }

    void reject() override { form_.close(); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched == &form_ && event->type() == QEvent::HideToParent)
            QDialog::reject();
        return false;
    }

private:
    QWidget& form_;
};

} // namespace

void showModally(QWidget* owner, QWidget& form, const QSize& size, const std::function<void()>& begin) {
    FormDialog dialog(owner, form);
    for (auto* commands : form.findChildren<QToolBar*>()) // which would else hide those that don't fit
        commands->setMinimumWidth(commands->sizeHint().width());
    if (size.isValid())
        dialog.resize(size);
    if (form.focusProxy())
        form.setFocus();
    if (begin)
        begin();
    runDialog(dialog);
}
