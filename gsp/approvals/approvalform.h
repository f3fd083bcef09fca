#pragma once
#include "core/print/report.h"
#include "core/ui/fieldform.h"
#include "gsp/approvals/approval.h"
#include "gsp/approvals/certificateform.h"

#include <QDialog>

class QLabel;
class QLayout;
class QLineEdit;
class QPushButton;

QList<Choice> enterpriseTypes(); // QYLX

// A form that an approval is printed on.
struct ApprovalPrint {
    QString format; // its code
    QString title;
    QString printText, designText; // of its buttons
};

// Pictures besides those of certificates.
struct ApprovalPictures {
    QString button, text;
    PictureSet set;
};

// What the window of one kind of approval shows.
struct ApprovalLayout {
    const ApprovalKind& kind;
    QString name, caption;
    QString codeCaption, noneFound;
    std::function<QString(QWidget* owner)> choose; // whom it is about; "" when he gave up
    std::function<RowView(QWidget* owner, const Dataset& found)> chooseFound;
    QList<QList<FieldBox>> subject, details;
    QString remark; // field
    QList<ApprovalPrint> prints;
    QList<ApprovalPictures> pictures = {};
};

// Shows one approval with the master row that belongs to it: data, certificates, opinions and signatures.
class ApprovalForm : public QDialog {
public:
    // Without a code the user says whom it is about.
    ApprovalForm(QWidget* owner, const ApprovalLayout& layout, const QString& code = {});

    QString code() const;   // of whom it is about, "" for nobody
    void reject() override; // asks before changes are lost

private:
    QLayout* makeHead();
    QWidget* makeData();
    QWidget* makeCertificates();
    QWidget* makeOpinions();
    QWidget* makeAcceptances();
    QLayout* makeButtons();
    FieldForm* addForm(Dataset& rows, const QList<QList<FieldBox>>& lines);
    QPushButton* pictureButton(const QString& name, const QString& text, const PictureSet& set);

    void load(const QString& code);
    void findTyped();
    void refresh();
    bool finishEntries();
    bool mayLeave();
    bool perform(const QString& failurePrefix, const std::function<void()>& action);
    bool store(const std::function<void()>& action);
    void goTo(const QString& field);

    void sign(int step);
    void save();
    void approve();
    void withdraw();
    void remove();
    void print(const ApprovalPrint& print);
    void design(const ApprovalPrint& print);
    Report report(const ApprovalPrint& print) const;
    void chooseScopes();

    const ApprovalLayout layout_;
    Approval approval_;
    QList<FieldForm*> forms_;
    FieldForm* scopes_ = nullptr; // they may change after the approval
    FieldForm* opinions_ = nullptr;
    class DataGrid* acceptances_ = nullptr;
    QLineEdit* code_;
    QLabel* state_;
    QList<QPushButton*> signButtons_;
    QPushButton *remove_, *approve_, *withdraw_;
};
