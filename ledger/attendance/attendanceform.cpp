/*
 * Runs a sign-in desk on one row, entered_, which the field form, the function keys and sign()
 * share. Edits and keys lead to changed(), which brings the dependent fields into line, while an
 * employee's number goes through enterEmployee() first. sign() checks the row, asks for a finger
 * where one is due and passes a Sign with fresh server time to recordSign(). Afterwards the
 * employee is emptied for the next one. The displayed time is the last server reading plus the
 * time elapsed since, so readClock() has to run before anything uses shownTime().
 */
#include "ledger/attendance/attendanceform.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "ledger/attendance/attendancereports.h"
#include "ledger/attendance/signs.h"
#include "masterdata/pickers/fingerprint.h"
#include "masterdata/records/codetableform.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>

TFormKQ_Main::TFormKQ_Main(QWidget* parent)
    : QDialog(parent), entered_({{.name = "IsEnd", .defaultValue = "F"},
                                 {"BCBM"},
                                 {.name = "YGBM", .width = 20},
                                 {"YGMC"},
                                 {.name = "KG", .defaultValue = "F"},
                                 {.name = "QJ", .defaultValue = "F"},
                                 {.name = "QJSY", .width = 50},
                                 {.name = "BZ", .width = 250}}),
      clock_(new QLineEdit) {
    setObjectName("TFormKQ_Main");
    setWindowTitle("考勤管理");
    SetEditable(clock_, false);
    clock_->setFocusPolicy(Qt::NoFocus);
    // The dialog works on this single row; it must exist before the form is bound to it and before
    // listShifts() reads its IsEnd flag.
    entered_.setCurrent(entered_.append());
    boxes_ = new FieldForm(
        &entered_, {{{.caption = "签到时间：", .name = "Edit_Time", .span = 2, .widget = clock_}},
                    {{.field = "IsEnd",
                      .caption = "(F1)签到类型：",
                      .kind = FieldKind::Radio,
                      .span = 2,
                      .choices = {{"F", "上班签到"}, {"T", "下班签到"}}}},
                    {{.field = "BCBM", .caption = "(F2)签到班次：", .kind = FieldKind::Combo, .span = 2}},
                    {{.field = "YGBM", .caption = "(F3)工    号：", .name = "Edit_BM"},
                     {.field = "YGMC", .caption = "姓    名：", .name = "Edit_MC", .readOnly = true}},
                    {{.field = "KG", .caption = "旷工(F4)", .kind = FieldKind::Check},
                     {.field = "QJ", .caption = "请假(F5)", .kind = FieldKind::Check}},
                    {{.field = "QJSY",
                      .caption = "请假事由：",
                      .kind = FieldKind::Combo,
                      .span = 2,
                      .choices = choicesOf({"看病", "住院", "送礼", "家里来客人", "小孩过生日"}),
                      .freeText = true,
                      .readOnly = true}},
                    {{.field = "BZ", .caption = "(F6)备    注：", .name = "Edit_BZ", .span = 2}}});
    // The employee's number alone is looked up, and the rule's answer is his code, so a typed
    // login is turned into the code. Other fields keep their text as it was typed.
    boxes_->entryRule = [this](const Row&, const QString& field, const QString& text) {
        return field == "YGBM" ? enterEmployee(text.trimmed()) : EntryResult(text);
    };
    boxes_->changed = [this](const QString& field) { changed(field); };
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(boxes_);
    layout->addLayout(makeButtons());
    makeKeys();
    EnterAsTab(this);

    auto* timer = new QTimer(this);
    // The timer can't fire until control returns to the event loop, so starting it before
    // readClock() does no harm. The direct call of tick() below fills the box at once instead of a
    // second later.
    const auto tick = [this] { clock_->setText(shownTime().toString("yyyy-MM-dd HH:mm:ss")); };
    connect(timer, &QTimer::timeout, this, tick);
    timer->start(1000);
    readClock();
    tick();
    // Needs the clock, since it proposes the shift nearest to the time shown.
    listShifts();
    boxes_->focusBox("YGBM");
}

QLayout* TFormKQ_Main::makeButtons() {
    auto* row = new QHBoxLayout;
    sign_ = addButton(row, "btSignIn", "签到(&Q)", [this] { sign(); });
    for (QPushButton* button :
         {addButton(row, "BitBtn1", "考勤记录", [this] { showReport(this, attendanceRecords()); }),
          addButton(row, "BitBtn2", "考勤汇总", [this] { showReport(this, attendanceSummary()); }),
          addButton(row, "BitBtn3", "班次设置", [this] { editShifts(); })})
        button->setFocusPolicy(Qt::TabFocus); // the next employee's number is typed where the cursor was
    addExitButton(row, "BitBtn4", "退    出", [this] { reject(); });
    return row;
}

void TFormKQ_Main::makeKeys() {
    // A key first completes the entry in progress; if that is refused, its action doesn't run, so
    // the row isn't changed around a rejected number.
    const auto add = [this](Qt::Key key, const std::function<void()>& run) {
        new QShortcut(key, this, [this, run] {
            if (boxes_->finishEntry())
                attempt(this, {}, run);
        });
    };
    // Writes past the form's boxes, so it calls changed() itself to have the dependent fields
    // follow.
    const auto set = [this](const QString& field, bool value) {
        entered_.current().set(field, value);
        changed(field);
    };
    // F1 switches between coming and going. F4 and F5 below can only turn their flag on; pressing
    // one twice leaves it set.
    add(Qt::Key_F1, [this, set] { set("IsEnd", !entered_.current().flag("IsEnd")); });
    add(Qt::Key_F2, [this] { boxes_->focusBox("BCBM"); });
    add(Qt::Key_F3, [this] { boxes_->focusBox("YGBM"); });
    // Absence needs no reason, so the cursor goes straight to the sign button, whereas leave goes
    // on to its reason.
    add(Qt::Key_F4, [this, set] {
        set("KG", true);
        sign_->setFocus();
    });
    add(Qt::Key_F5, [this, set] {
        set("QJ", true);
        boxes_->focusBox("QJSY");
    });
    add(Qt::Key_F6, [this] { boxes_->focusBox("BZ"); });
}

// Pairs a server time with a monotonic timer, so the workstation's own clock doesn't matter. Read
// at 08:00:00 and asked 90 seconds later, shownTime() gives 08:01:30. Both members must be renewed
// together.
QDateTime TFormKQ_Main::readClock() {
    read_ = FormDM->MainConnection->now();
    sinceRead_.start();
    return read_;
}

// Reads the shifts anew at each call, so it also serves to show what editShifts() changed.
void TFormKQ_Main::listShifts() {
    const Shifts shifts;
    QList<Choice> choices;
    for (int i = 0; i < shifts.rows.count(); ++i) {
        const RowView shift = shifts.rows.at(i);
        choices << Choice{shift.text("BM"),
                          QString("%1 %2－%3").arg(shift.text("MC"), shift.text("SBSJ"), shift.text("XBSJ"))};
    }
    boxes_->setChoices("BCBM", choices);
    // Replaces a shift picked by hand, because the one nearest by its beginning needn't be the one
    // nearest by its end. Without shifts the code is empty, and isComplete() then stops the
    // signing.
    entered_.current().set("BCBM", shifts.nearest(shownTime().time(), entered_.current().flag("IsEnd")));
}

// The order matters: the flag just set first clears its opposite, and then the reason is judged by
// what is left. With leave set and a reason given, F4 sets KG, which clears QJ, which empties and
// locks QJSY.
void TFormKQ_Main::changed(const QString& field) {
    const Row row = entered_.current();
    if (field == "IsEnd")
        listShifts();
    if ((field == "KG" || field == "QJ") && row.flag(field))
        row.set(field == "KG" ? "QJ" : "KG", false);
    if (!row.flag("QJ"))
        row.set("QJSY", QString());
    boxes_->setReadOnly("QJSY", !row.flag("QJ"));
}

// Takes a code or a login and answers the code. Empty text just clears the employee without a
// query; an unknown or disabled one throws from signingEmployee() with both fields already empty.
EntryResult TFormKQ_Main::enterEmployee(const QString& text) {
    const Row row = entered_.current();
    row.set("YGMC", QString());
    row.set("YGBM", QString()); // a wrong code mustn't leave the employee before it
    if (text.isEmpty())
        return text;
    const Dataset employee = signingEmployee(text);
    row.set("YGMC", employee.at(0).text("MC"));
    return employee.at(0).text("BM");
}

// Number and name are emptied; type, shift, flags, reason and remark stay as they are for the next
// employee.
void TFormKQ_Main::nextEmployee() {
    enterEmployee({});
    boxes_->focusBox("YGBM");
}

bool TFormKQ_Main::isComplete() {
    const Row row = entered_.current();
    // The chain stops at the first thing missing, so one message appears and the cursor goes to
    // that box.
    const QString missing = CheckFilled(this, row.text("BCBM"), "班次")   ? "BCBM"
                            : CheckFilled(this, row.text("YGBM"), "工号") ? "YGBM"
                            : WarnIf(this, row.flag("QJ") && row.isEmpty("QJSY"), "还没有填写[事由]呢！")
                                ? "QJSY"
                                : "";
    if (!missing.isEmpty())
        boxes_->focusBox(missing);
    return missing.isEmpty();
}

// The reader is tested first, and without one no finger is asked for. The stored print is fetched
// afresh by the employee's code.
bool TFormKQ_Main::hasShownFinger() {
    return !WarnIf(this, !hasFingerprintReader(), "请先在[帐套选项]中设置[指纹仪]！") &&
           VerifyFingerprint(this,
                             signingEmployee(entered_.current().text("YGBM")).at(0).text("Fingerprint"));
}

void TFormKQ_Main::sign() {
    if (!boxes_->finishEntry() || !isComplete())
        return;
    const Row row = entered_.current();
    // changed() keeps the two flags from being set together, so testing KG first settles nothing
    // but the neither case, which is Present.
    const Sign sign{
        row.text("YGBM"),  row.text("BCBM"),
        row.flag("IsEnd"), row.flag("KG") ? Sign::Absent : row.flag("QJ") ? Sign::OnLeave : Sign::Present,
        row.text("QJSY"),  row.text("BZ")};
    // Absence and leave are entered for somebody who isn't there to show a finger.
    if (sign.kind == Sign::Present && !hasShownFinger())
        return;
    QString message;
    // readClock() runs here, after the finger was shown, so the record gets the server's time of
    // this moment and not the displayed one. A CheckFailure, such as signing twice, moves on to
    // the next employee; other failures leave the entry for another try.
    if (!attemptChecked(
            this, "签到失败！", [&] { message = recordSign(sign, readClock()); },
            [this](const CheckFailure&) { nextEmployee(); }))
        return;
    MsgBox(this, message, "提示：", QMessageBox::Information);
    nextEmployee();
}

void TFormKQ_Main::editShifts() {
    QList<GridColumn> columns;
    for (const char* field : {"BM", "MC", "SBSJ", "XBSJ"})
        columns << GridColumn{.field = field, .width = 120, .editable = true};
    CodeTableForm table(std::make_unique<Shifts>(), columns, "TFormKQ_BC");
    showInDialog(this, table);
    // The combo still holds the shifts from before the editing.
    listShifts();
}
