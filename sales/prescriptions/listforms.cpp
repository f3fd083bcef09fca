/*
 * Lists prescriptions by period, department and review state, in one window for picking one for a
 * sale and in another for taking them through their review. Both build on PrescriptionList, which
 * reads the rows, filters them as the user types and keeps the commands in step with the current
 * row. Commands that change a prescription mostly run through withCurrent, which reads the list
 * anew afterwards and returns to the same row or its neighbour. A derived constructor has to add
 * its commands before the first retrieve, since showCurrent uses their actions. The review list
 * also polls for new submissions.
 */
#include "sales/prescriptions/listforms.h"

#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "documents/sources.h"
#include "masterdata/lookup/lists.h"
#include "sales/prescriptions/optionsform.h"
#include "sales/prescriptions/registerform.h"
#include "sales/prescriptions/reviewdialog.h"
#include "sales/sounds.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDir>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QShortcut>

namespace {

using enum ReviewState;

// What differs between the two lists before they do anything.
struct ListLook {
    QString name, caption;
    QString dateCaption, departmentCaption, filterCaption, anyState;
    bool forSales; // shows what a sale wants to know, too
};

// The sale's list shows two more columns, YY and BL. For animals the columns XB, NL and DZ are
// hidden, and XM is captioned as the owner's name.
QList<GridColumn> listColumns(bool forSales) {
    const bool forAnimals = isVeterinary();
    return {{.field = "YY", .kind = CellKind::Check, .visible = forSales},
            {.field = "ID"},
            {.field = "RQ", .kind = CellKind::Moment},
            {.field = "SFRQ", .kind = CellKind::Moment},
            {.field = "ZTMC"},
            {.field = "PZ", .width = 130},
            {.field = "XM", .caption = forAnimals ? "畜主姓名" : "", .width = 80},
            {.field = "XB", .visible = !forAnimals},
            {.field = "NL", .width = 44, .visible = !forAnimals},
            {.field = "DZ", .width = 140, .visible = !forAnimals},
            {.field = "DH", .width = 104},
            {.field = "CFLY", .width = 120},
            {.field = "CFLX", .width = 84},
            {.field = "BMMC", .width = 80},
            {.field = "CFYS", .width = 70},
            {.field = "SFYS", .width = 70},
            {.field = "ZDR", .width = 70},
            {.field = "YJ", .kind = CellKind::Check},
            {.field = "BL", .visible = forSales},
            {.field = "BZ"}};
}

// The prescriptions of a period, a department and a state, with the commands that keep them.
class PrescriptionList : public QWidget {
protected:
    // Leaves the list empty: reading it calls virtual methods that need the derived class's
    // actions, so the derived constructor does that at its end.
    PrescriptionList(const ListLook& look, const QString& department, QWidget* parent)
        : QWidget(parent), commands_(new CommandBar(this)), period_(new PeriodBar(look.dateCaption)),
          department_(new ChoiceBox), filter_(new WholeBox) {
        setObjectName(look.name);
        setWindowTitle(look.caption);
        department_->setObjectName("DBLookupComboboxEh_BM");
        department_->setChoices(choicesOf(LoadDepartmentList({.all = true})));
        // An empty code stands for the user's own department; "%" asks for all of them.
        department_->setValue(department.isEmpty() ? FormDM->UserDeptCode : department);
        department_->setMinimumContentsLength(14);
        filter_->setObjectName("Edit_Filter");
        filter_->installEventFilter(this);
        connect(filter_, &QLineEdit::textChanged, this, [this] { narrow(); });

        // The value 0 means any state. The names are then numbered by the length the list has
        // reached, so the first one gets 1; the query receives this number.
        QList<Choice> states{{"0", look.anyState}};
        for (const QString& name : stateNames())
            states << Choice{QString::number(states.size()), name};
        state_ = new ChoiceRow(states);
        state_->setObjectName("RadioGroup1");
        state_->setValue("0");

        // An empty dataset with the table's columns lets the grid be built before anything is
        // read. The grid keeps its address, so later reads assign to rows_.
        rows_ = Dataset::ofTable("CFD_ZB");
        rows_.addColumn({"ZTMC", FieldType::Text, 10, "审方状态"});
        grid_ = new DataGrid(&rows_, listColumns(look.forSales));
        grid_->setObjectName("DBGridEh1");
        grid_->moved = [this] { showCurrent(); };
        grid_->textColour = [](const RowView& row, const QString&) {
            return stateOf(row) == Returned ? QColor(Qt::red) : QColor();
        };
        arrange(look);
        commands_->add("btRetrieve", "view-refresh", "查询[&R]", [this, chooses = look.forSales] {
            // When picking for a sale, a refresh on a prescription that hasn't passed stays there
            // to show whether it has by now. Otherwise no number is given and the row is chosen by
            // rank.
            const bool waits = chooses && rows_.current() && !currentIs(Passed); // for its review
            retrieve(waits ? rows_.current().text("ID") : QString());
        });
        EnterAsTab(this);
    }

    // Must run before the first retrieve or typing in the filter, because showCurrent uses modify_
    // and delete_ without checking them.
    void addKeepingCommands(const QString& customer) {
        commands_->add("btAdd", "document-new", "新增[&N]",
                       [this, customer] { showEntered(RegisterNewPrescription(this, customer)); });
        modify_ = commands_->add("btModify", "document-edit", "编辑[&M]", [this] {
            withCurrent([this](const RowView& row) { ShowPrescription(this, row.text("ID")); });
        });
        delete_ = commands_->add("btDelete", "edit-delete", "删除[&D]", [this] { removeCurrent(); });
    }

    void addExit() {
        commands_->add("btExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
    }

    // The key works wherever the focus is within this window, and not in others.
    void focusOnKey(Qt::Key key, QWidget* box) {
        new QShortcut(
            key, this, box, [box] { box->setFocus(Qt::ShortcutFocusReason); },
            Qt::WidgetWithChildrenShortcut);
    }

    // Never on another patient's, whatever the list was limited to.
    void showEntered(const QString& number) {
        // If the new prescription isn't in the list as it is limited now, the row that was current
        // stays current for the moment.
        retrieve(number, rows_.current() ? rows_.current().text("ID") : QString());
        Dataset entered;
        entered.open(*FormDM->MainConnection, "CFD_ZB", "ID = ?", {number});
        // Nothing was stored under this number, as after a cancelled entry, or the list already
        // shows it.
        if (entered.isEmpty() || rows_.find({{"ID", number}}))
            return;
        const QDate day = entered.at(0).date("RQ");
        const Period shown = period_->period();
        // Widens the period just enough: with the 5th to the 10th shown and a prescription of the
        // 12th, it becomes the 5th to the 12th. Department and state are then opened up as well,
        // so none of the three can hide it.
        period_->setPeriod({std::min(shown.from, day), std::max(shown.to, day)});
        department_->setValue("%");
        state_->setValue("0");
        retrieve(number);
    }

    virtual int rankOf(const RowView&) const { return 1; } // the highest is wanted first, 0 not at all

    void keyPressEvent(QKeyEvent* event) override { // what is typed on the list is looked for
        if (!isText(*event) || !grid_->hasFocus())
            return QWidget::keyPressEvent(event);
        focusWhole(filter_);
        // The key that moved the focus is passed on, so the first character isn't lost.
        QCoreApplication::sendEvent(filter_, event);
    }

    // Ends on the prescription of this number, else on the other one, else on the last that is wanted.
    void retrieve(const QString& number = {}, const QString& instead = {}) {
        const WaitCursor wait;
        // Read before anything on screen changes; if the query fails, the old list stays.
        const Dataset found =
            listPrescriptions(period_->period(), department_->value(), state_->value().toInt());
        // Clearing the text also lifts the filter through narrow, which could otherwise hide the
        // row that is looked for.
        filter_->clear();
        grid_->renew([&] {
            rows_ = found;
            if (!rows_.isEmpty()) {
                const RowView last = rows_.at(rows_.count() - 1);
                RowView shown = rows_.find({{"ID", number}});
                if (!shown)
                    shown = rows_.find({{"ID", instead}});
                const bool isAsked = bool(shown);
                // Runs from the end and needs a higher rank to replace a find, so among equals the
                // last row wins. Where rank is 1 throughout, that is simply the last row; if every
                // rank is 0, the last row is shown too. A row that was asked for skips the search.
                for (int i = rows_.count() - 1, highest = 0; i >= 0 && !isAsked; --i)
                    if (const int rank = rankOf(rows_.at(i)); rank > highest) {
                        highest = rank;
                        shown = rows_.at(i);
                    }
                rows_.setCurrent(shown ? shown : last);
                // Only moves forward, so looking at an older period doesn't make known submissions
                // sound as new.
                newestSeen_ = std::max(newestSeen_, last.moment("RQ"));
            }
        });
        showCurrent();
    }

    // Whatever comes of it, the list then shows what is stored.
    void withCurrent(const std::function<void(const RowView& row)>& action,
                     const QString& failurePrefix = {}) {
        const RowView row = rows_.current();
        if (!row)
            return;
        // Number and neighbour are noted before the action, since afterwards the row may have left
        // the list. Of A, B and C, C stands in for B, and B for C.
        const QString number = row.text("ID");
        const int place = rows_.positionOf(row);
        const RowView next = rows_.at(place + 1 < rows_.count() ? place + 1 : place - 1);
        const QString instead = next ? next.text("ID") : QString(); // once it has left the list
        attempt(this, failurePrefix, [&] { action(row); });
        // Replaces rows_, so the row handed to the action must not be used after this.
        retrieve(number, instead);
    }

    virtual void showCurrent() {
        const RowView row = rows_.current();
        // A prescription that can no longer be edited can still be opened for reading, so the
        // command changes its caption and stays enabled.
        modify_->setText(!row || isEditable(row) ? "编辑[&M]" : "调阅[&L]");
        // The key has to follow the caption: Alt+M for editing, Alt+L for reading.
        modify_->setShortcut(QKeySequence::mnemonic(modify_->text()));
        modify_->setEnabled(bool(row));
        delete_->setEnabled(row && isEditable(row));
    }

    bool currentIs(ReviewState state) const { return rows_.current() && stateOf(rows_.current()) == state; }

    bool eventFilter(QObject*, QEvent* event) override {
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        // Only the up and down arrows are diverted, so the user can move through the list while
        // typing in the filter; other keys stay with the box.
        if (key != Qt::Key_Up && key != Qt::Key_Down)
            return false;
        QApplication::sendEvent(grid_, event); // the filter box keeps the keyboard
        return true;
    }

    Dataset rows_;
    // Starts with the business day, so a submission from today is noticed even if the list has
    // been empty so far.
    QDateTime newestSeen_ = FormDM->BusinessDate.startOfDay(); // by when they were prescribed
    CommandBar* commands_;
    PeriodBar* period_;
    ChoiceBox* department_;
    QLineEdit* filter_;
    DataGrid* grid_;
    QAction *modify_, *delete_;

private:
    void arrange(const ListLook& look) {
        auto* column = new QVBoxLayout(this);
        column->addWidget(commands_);
        auto* first = new QHBoxLayout;
        column->addLayout(first);
        first->addWidget(period_);
        first->addWidget(new QLabel(look.departmentCaption));
        first->addWidget(department_);
        first->addStretch(1);
        auto* second = new QHBoxLayout;
        column->addLayout(second);
        second->addWidget(new QLabel("审方状态"));
        second->addWidget(state_);
        second->addStretch(1);
        second->addWidget(new QLabel(look.filterCaption));
        second->addWidget(filter_);
        column->addWidget(grid_, 1);
        setFocusProxy(grid_);
    }

    void narrow() {
        // A row stays if any one of these fields contains the text, in upper or lower case. An
        // empty text is contained in everything and shows all rows.
        grid_->setFilter([text = filter_->text()](const RowView& row) {
            static const QStringList searched = {"XM", "DZ", "DH", "ID", "CFLY", "CFLX", "CFYS", "SFYS"};
            return std::ranges::any_of(searched, [&](const QString& field) {
                return row.text(field).contains(text, Qt::CaseInsensitive);
            });
        });
        // The filter may have changed which row is current, and the commands depend on it.
        showCurrent();
    }

    void removeCurrent() {
        // Needs a current row, which holds because the command is enabled only with one. The
        // refusal is asked for here even when an administrator has the command enabled regardless
        // of state.
        const QString refusal = deletionRefusal(rows_.current());
        if (WarnIf(this, !refusal.isEmpty(), refusal) || !Confirm(this, "您确信要删除当前行吗?"))
            return;
        const Row row = rows_.current();
        const QString number = row.text("ID");
        // After a failure the stored state may differ from what is shown, so the list is read
        // again and returns to this row.
        if (!attempt(this, "删除失败！", [&] { deletePrescription(row); }))
            return retrieve(number);
        rows_.remove(row); // the list stays filtered and sorted, on the next one
        // The deletion is already stored; this keeps the removed row from lingering as a pending
        // change.
        rows_.acceptChanges();
        showCurrent();
    }

    ChoiceRow* state_;
};

class TFormXS_CF_Choice : public PrescriptionList {
public:
    // Starts with the user's own department, any state, and goes straight to the prescription that
    // suits the customer best.
    explicit TFormXS_CF_Choice(const QString& customer)
        : PrescriptionList(
              {"TFormXS_CF_Choice", "处方选择", "开方日期：", "部门：", "过滤(F1)：", "全部", true}, {},
              nullptr),
          customer_(customer) {
        choose_ = commands_->add("btChoice", "dialog-ok-apply", "选择[&C]", [this] { choose(); });
        addKeepingCommands(customer);
        addExit();
        // Goes through the action, which does nothing while it is disabled, so a double click
        // can't pick a prescription that hasn't passed.
        grid_->activated = [this](Row, const QString&) { choose_->trigger(); };
        focusOnKey(Qt::Key_F1, filter_);
        retrieve();
    }

    // Stays empty unless choose gets to its end, so closing the window any other way means no
    // choice.
    QString chosen;

private:
    // The customer's own, also one that serves again and again, before a stranger's.
    int rankOf(const RowView& row) const override {
        const bool isOwn = row.text("BM") == customer_, isUsed = row.flag("YY");
        // Passed ones rank 3 if the customer's own and unused, 2 if his own, used and marked YJ,
        // and 1 if a stranger's and unused. Used ones otherwise get 0, like anything that hasn't
        // passed.
        return stateOf(row) != Passed ? 0 : isOwn && !isUsed ? 3 : isOwn && row.flag("YJ") ? 2 : !isUsed;
    }

    void showCurrent() override {
        PrescriptionList::showCurrent();
        choose_->setEnabled(currentIs(Passed));
    }

    // Another till may have used it since the list was read.
    void choose() {
        const QString number = rows_.current().text("ID");
        Database& database = *FormDM->MainConnection;
        // Checked first, so nobody is asked to confirm a prescription that is then refused.
        const bool served = attempt(this, {}, [&] { requireSource(database, "XSD", "CFD", number); });
        // An existing link to the prescription doesn't rule it out, but the user must agree to use
        // it once more.
        const QString waiting = "select 1 from GG_DJLY where LYLX = 'CFD' and LYID = ? limit 1";
        if (!served || (database.value(waiting, {number}).isValid() &&
                        !Confirm(this, "该处方已被引用过，您确信要继续引用吗?")))
            return;
        chosen = number;
        close();
    }

    const QString customer_;
    QAction* choose_;
};

class TFormXS_CF_Manager : public PrescriptionList {
public:
    // Starts with all departments. The commands follow the order of the review: submit, take over,
    // review.
    explicit TFormXS_CF_Manager(QWidget* parent)
        : PrescriptionList(
              {"TFormXS_CF_Manager", "远程审方", "日期(F1)：", "部门(F2)：", "过滤(F3)：", "全部状态", false},
              "%", parent) {
        addKeepingCommands({});
        submit_ = commands_->add("btSubmit", "document-send", "提交[&S]",
                                 [this] { advance("【提交处方】", StateChange::submissionFromList()); });
        takeOver_ = commands_->add("btAccept", "mail-receive", "接收[&J]",
                                   [this] { advance("【接收处方】", StateChange::takeOver()); });
        review_ = commands_->add("btAudit", "dialog-ok-apply", "审方[&A]",
                                 [this] { withCurrent([this](const RowView& row) { review(row); }); });
        commands_->add("btOption", "configure", "配置[&O]", [this] {
            EditPrescriptionOptions(this);
            // The options may have changed the sound, the interval and whether review is remote,
            // which also decides which commands are enabled.
            readSettings();
            showCurrent();
        });
        addExit();
        focusOnKey(Qt::Key_F1, period_->findChild<QWidget*>("PeriodFrom"));
        focusOnKey(Qt::Key_F2, department_);
        focusOnKey(Qt::Key_F3, filter_);
        if (!LacksRight(parent, "CFTZ"))
            offerCorrection();
        // The grid shares the event filter with the filter box; the override tells them apart by
        // the watched object.
        grid_->installEventFilter(this);
        poll_.setObjectName("Timer1");
        connect(&poll_, &QTimer::timeout, this, [this] { poll(); });
        readSettings();
        retrieve();
    }

protected:
    // Enter reads the prescription; only a double click edits its heading.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != grid_)
            return PrescriptionList::eventFilter(watched, event);
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        if (key != Qt::Key_Return && key != Qt::Key_Enter)
            return false;
        // The key is swallowed after this, so that the grid doesn't treat Enter as a double click
        // and open the heading for correction.
        modify_->trigger();
        return true;
    }

private:
    void offerCorrection() {
        grid_->setToolTip("双击－编辑处方标题信息");
        grid_->activated = [this](Row, const QString&) {
            // Runs through withCurrent, so the list shows the corrected heading afterwards.
            withCurrent([this](const RowView& row) { CorrectPrescriptionHeading(this, row.text("ID")); });
        };
    }

    void showCurrent() override {
        // Goes first, because it sets delete_ by editability and an administrator's wider choice
        // is laid over that below.
        PrescriptionList::showCurrent();
        // With remote review, an open prescription can be submitted, a submitted one taken over
        // and one taken over reviewed. With review on site, an open one is reviewed directly and
        // submitting is disabled. One already taken over can be reviewed either way.
        const bool isOpen = currentIs(Registered) || currentIs(Returned);
        submit_->setEnabled(isOpen && reviewsRemotely());
        takeOver_->setEnabled(currentIs(Submitted));
        review_->setEnabled(currentIs(TakenOver) || (isOpen && !reviewsRemotely()));
        if (rows_.current() && FormDM->IsAdministrator())
            delete_->setEnabled(true);
    }

    void advance(const QString& step, const StateChange& change) {
        // If changeState throws, the success message is skipped and the failure is shown with the
        // step's name in front. The step runs before withCurrent returns, so capturing by
        // reference holds.
        withCurrent(
            [&](const RowView& row) {
                changeState(row, change);
                MsgBox(this, step + "成功！", "提示：", QMessageBox::Information);
            },
            step + "失败，");
    }

    void review(const RowView& row) {
        if (!reviewsRemotely()) {
            // Tests whether there is an answer, not what it says: a cancelled dialog changes
            // nothing, while a rejection is a verdict like a pass.
            if (const auto verdict = AskReviewOnSite(this, row))
                changeState(row, StateChange::verdict(*verdict));
        } else if (const QString refusal = ownReviewRefusal(row);
                   !WarnIf(this, !refusal.isEmpty(), refusal)) {
            ReviewPrescription(this, row.text("ID"));
        }
    }

    void readSettings() {
        const IniFile& settings = FormDM->DefaultIni;
        const QString named = settings.text("CFD", "Sound");
        sound_ =
            QDir(FormDM->DataFolder + "/Sound").filePath(named.isEmpty() ? "你有新的处方了1.wav" : named);
        // Capped at a day, because the milliseconds have to fit an int: 86400 seconds give
        // 86400000, while 3000000 seconds would overflow. Zero, the default, or less turns polling
        // off.
        const int seconds = std::min(settings.integer("CFD", "JGSJ", 0), 24 * 60 * 60);
        seconds > 0 ? poll_.start(seconds * 1000) : poll_.stop();
    }

    // Sounds again and again, until the user has read the list anew.
    void poll() {
        // Compares with what the last reading showed, so only retrieve can end the sound. A
        // database failure is swallowed, as a message at each tick would get in the way and
        // exceptions must not leave a slot.
        try {
            if (hasSubmissionsAfter(newestSeen_))
                PlayNotice(sound_);
        } catch (const DatabaseFailure&) { // the next tick tries again
        }
    }

    QAction *submit_, *takeOver_, *review_;
    QTimer poll_{this};
    QString sound_;
};

} // namespace

// Returns the number picked, or an empty string when the window was closed without a choice.
QString ChoosePrescription(QWidget* owner, const QString& customer) {
    TFormXS_CF_Choice form(customer);
    showModally(owner, form, {1180, 560});
    return form.chosen;
}

QWidget* newReviewList(QWidget* parent) {
    return new TFormXS_CF_Manager(parent);
}
