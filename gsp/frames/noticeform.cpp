/*
 * Extends the record dialog with approval, withdrawal, printing and the design of the print
 * format. Approving and printing ask for the right first and then let the base class finish the
 * open entries and store; the buttons follow the state of the record after that. A kind gets this
 * dialog when its notice has a code, else the plain one.
 */
#include "gsp/frames/noticeform.h"

#include "core/print/printing.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"

#include <QBoxLayout>
#include <QPushButton>

NoticeForm::NoticeForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list)
    : QualityForm(owner, kind, list) {
    auto* commands = new QHBoxLayout;
    approve_ = addButton(commands, "btOK", "审核通过(&T)", [this] { approve(true); });
    withdraw_ = addButton(commands, "btNotOK", "取消审核(&Q)", [this] { approve(false); });
    for (QPushButton* button : {approve_, withdraw_}) // disabled, they would hand the keyboard on to 打印
        button->setFocusPolicy(Qt::TabFocus);
    addButton(commands, "btPrint", "打印(&P)", [this] { print(); });
    addButton(commands, "btFormat", "格式(&F)", [this] {
        // Made at each press, so that the design shows the record as it is then.
        const Report report = this->report();
        DesignPrintFormat(this, "GSP", formatCode(), &report);
    });
    // Position 0 lies before the stretch, so these commands stand on the left and 保存 and 退出 stay
    // on the right.
    buttons_->insertLayout(0, commands);
    // The base constructor showed the record before these buttons existed; their state is set
    // here.
    showRecord();
}

void NoticeForm::showRecord() {
    QualityForm::showRecord();
    approve_->setEnabled(!record_.isApproved());
    withdraw_->setEnabled(record_.isApproved());
}

void NoticeForm::approve(bool approved) {
    const QString action = approved ? "审核通过" : "取消审核";
    // The right is asked for first, so a user without it is neither asked about replacing a saved
    // record nor changes anything.
    if (!mayDo(approved ? "OK" : "Not OK") || !store(action + "失败！", [&] { record_.approve(approved); }))
        return;
    showRecord();
    const auto& remark = record_.kind.notice.remark;
    MsgBox(this, action + "成功！" + (remark ? remark(record_.head()) : QString()), "提示：",
           QMessageBox::Information);
    const auto& likewise = record_.kind.notice.likewise;
    // The loop goes round only after a failure. It ends when nothing is left to ask, when the user
    // declines or when the approval succeeds; a withdrawal never enters it.
    while (approved && likewise) { // what a failure leaves is named once more
        const Notice::Likewise more = likewise(record_.head());
        if (more.question.isEmpty() || !Confirm(this, more.question) ||
            perform(action + "失败！", more.approve))
            return;
    }
}

Report NoticeForm::report() {
    const QString& title = record_.kind.notice.title;
    return {.title = title.isEmpty() ? record_.kind.caption : title,
            .header = record_.rows,
            .lines = record_.lines};
}

QString NoticeForm::formatCode() const {
    const Notice& notice = record_.kind.notice;
    return notice.report.isEmpty() ? notice.code : notice.report;
}

bool NoticeForm::mayDo(const QString& action) {
    return !record_.kind.notice.needsRights || !LacksDocumentRight(this, record_.kind.notice.code, action);
}

void NoticeForm::print() {
    // What isn't approved yet is saved before it is printed, and if that fails nothing is printed.
    // An approved record is printed without saving.
    if (!mayDo("Print") || (!record_.isApproved() && !store("保存失败！", [this] { record_.save(); })))
        return;
    if (printReport(this, LoadGspPrintFormat(formatCode()), report()))
        MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
}

std::unique_ptr<QualityForm> qualityForm(QWidget* owner, const QualityRecordKind& kind, Dataset* list) {
    if (kind.notice.code.isEmpty())
        return std::make_unique<QualityForm>(owner, kind, list);
    return std::make_unique<NoticeForm>(owner, kind, list);
}
