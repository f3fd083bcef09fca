/*
 * Puts up a dialog that collects the verdict on one prescription and returns it as a Review, or
 * nothing when it is cancelled; storing it is left to the caller. On site, a pharmacist picks or
 * types his name and signs; in a remote review the logged-in user is the reviewer. Both end in
 * finish(), which looks up the enabled employee, asks refusalOf() about him, checks the signature
 * and only then fills review_ and accepts. ownReviewRefusal() applies the same rule without a
 * dialog.
 */
#include "sales/prescriptions/reviewdialog.h"

#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/places.h"
#include "masterdata/pickers/fingerprint.h"
#include "sales/prescriptions/heading.h"

#include <QDialog>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

namespace {

// Of namesakes, the one in the prescription's department comes first.
Dataset enabledEmployee(const QString& column, const QString& value, const QString& department = {}) {
    // The column name goes into the statement as text, so it has to be a literal from the code. If
    // 0003 and 0007 share a name and only 0007 is in the department, 0007 is found; with neither
    // or both there, the lower BM wins.
    return FormDM->MainConnection->select("select BM, MC, GW, ZC, Fingerprint from BM_YG where " + column +
                                              " = ? and QY_FLAG = 'T' "
                                              "order by case when BMBM = ? then 0 else 1 end, BM limit 1",
                                          {value, department}, "BM_YG");
}

// An employee who was not found goes on as an empty row, which must yield a refusal too: finish()
// reads found.at(0) once the text is empty.
QString refusalOf(const Dataset& employee, const RowView& prescription) {
    return reviewerRefusal(employee.isEmpty() ? RowView() : employee.at(0), prescription.text("CFLX"));
}

// The null pointers tell the cases apart: without pharmacist_ the review is remote, and password_
// exists only on site where no fingerprint is used.
class ReviewDialog : public QDialog {
public:
    ReviewDialog(QWidget* owner, const RowView& prescription, bool onSite)
        : QDialog(owner), prescription_(prescription) {
        setObjectName(onSite ? "TFormXS_CF_Audit1" : "TFormXS_CF_Audit0");
        setWindowTitle("药师审方");
        auto* form = new QFormLayout(this);
        if (onSite)
            addSignature(form);
        form->addRow({}, buildVerdicts());
        remark_ = new QLineEdit;
        remark_->setObjectName("Edit_PZ");
        remark_->setMaxLength(50);
        remark_->setMinimumWidth(320);
        form->addRow("批    注：", remark_);

        auto* buttons = new QHBoxLayout;
        buttons->addStretch();
        form->addRow(buttons);
        // A QDialog would let Enter press an autoDefault button; here the key is left to
        // EnterAsTab.
        addButton(buttons, "btSure", "确定(&O)", [this] { finish(); })->setAutoDefault(false);
        addExitButton(buttons, "btExit", "取消(&C)", [this] { reject(); })->setAutoDefault(false);
        EnterAsTab(this);
        if (password_ && !pharmacist_->value().isEmpty()) // typed into the name, it could be read
            password_->setFocus();
    }

    // review_ is filled only right before accept(), so a cancelled dialog gives nothing instead of
    // a default verdict.
    std::optional<Review> ask() { return runDialog(*this) ? std::optional(review_) : std::nullopt; }

private:
    void addSignature(QFormLayout* form) {
        const QString department = prescription_.text("BMBM");
        QStringList names = choicesFor("SFYS", department);
        if (names.isEmpty()) // a clinic's prescriptions are reviewed in its pharmacy
            names = choicesFor("SFYS", OwningDeptCode(department));
        pharmacist_ = new ChoiceBox;
        pharmacist_->setObjectName("ComboBox_SFYS");
        pharmacist_->setEditable(true);
        pharmacist_->setChoices(choicesOf(names));
        // A sole name is taken at once; among several, only the user's own is preselected,
        // otherwise the field stays empty and somebody has to choose.
        pharmacist_->setValue(names.size() == 1                  ? names.first()
                              : names.contains(FormDM->UserName) ? FormDM->UserName
                                                                 : QString());
        form->addRow("审方药师：", pharmacist_);
        if (signsByFinger())
            return;
        password_ = new QLineEdit;
        password_->setObjectName("Edit_Password");
        password_->setEchoMode(QLineEdit::Password);
        form->addRow("密码：", password_);
    }

    QWidget* buildVerdicts() {
        auto* verdicts = new QWidget;
        auto* row = new QHBoxLayout(verdicts);
        row->setContentsMargins(0, 0, 0, 0);
        // The two buttons exclude each other because they share a parent, so passed_ alone is
        // kept: unchecked means returned.
        passed_ = new QRadioButton("通过");
        passed_->setObjectName("RadioButton1");
        passed_->setChecked(true);
        auto* returned = new QRadioButton("退回");
        returned->setObjectName("RadioButton2");
        row->addWidget(passed_);
        row->addWidget(returned, 1);
        return verdicts;
    }

    void finish() {
        const QString name = pharmacist_ ? pharmacist_->currentText().trimmed() : FormDM->UserName;
        if (pharmacist_ && CheckFilled(this, name, "审方药师"))
            return pharmacist_->setFocus();
        const Dataset found = pharmacist_ ? enabledEmployee("MC", name, prescription_.text("BMBM"))
                                          : enabledEmployee("BM", FormDM->UserCode);
        if (const QString refusal = refusalOf(found, prescription_);
            WarnIf(this, !refusal.isEmpty(), refusal))
            return pharmacist_ ? pharmacist_->setFocus() : void();
        // The signature comes last, so nobody is asked for a finger before his right to review is
        // settled.
        if (!isSignedBy(found.at(0)))
            return;
        review_ = {found.at(0).text("MC"), passed_->isChecked(), remark_->text()};
        accept();
    }

    // Who reviews remotely has given his password at the login.
    bool isSignedBy(const RowView& employee) {
        // A finger is asked for in a remote review as well, though the password is not.
        if (signsByFinger())
            return VerifyFingerprint(this, employee.text("Fingerprint"));
        if (!password_ || VerifyEmployeePassword(employee.text("BM"), password_->text()))
            return true;
        MsgBox(this, "密码错,请重新填写！");
        password_->setFocus();
        password_->selectAll();
        return false;
    }

    const RowView prescription_;
    ChoiceBox* pharmacist_ = nullptr; // on site
    QLineEdit* password_ = nullptr;
    QRadioButton* passed_;
    QLineEdit* remark_;
    Review review_;
};

} // namespace

std::optional<Review> AskRemoteReview(QWidget* owner, const RowView& prescription) {
    return ReviewDialog(owner, prescription, false).ask();
}

std::optional<Review> AskReviewOnSite(QWidget* owner, const RowView& prescription) {
    return ReviewDialog(owner, prescription, true).ask();
}

QString ownReviewRefusal(const RowView& prescription) {
    return refusalOf(enabledEmployee("BM", FormDM->UserCode), prescription);
}
