/*
 * Shows one prescription for entry, printing and review, and offers a smaller window for
 * correcting its heading later. RegisterForm binds its boxes and its grid to the datasets of a
 * Prescription; what is typed goes through an entryRule to enterRead(), which may refuse or
 * replace it. Tool buttons, picture buttons and saving run through perform(), which puts the
 * cursor on the place of a failed check and then has refresh() derive anew what is enabled.
 * HeadingForm works on the CFD_ZB row directly, without a Prescription. The functions at the end
 * open these windows modally.
 */
#include "sales/prescriptions/registerform.h"

#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/amountbox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/numberbox.h"
#include "masterdata/lookup/availablestock.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/pickers/capture.h"
#include "masterdata/pickers/drugpictures.h"
#include "masterdata/pickers/fingerprint.h"
#include "sales/buyeridentity.h"
#include "sales/prescriptions/heading.h"
#include "sales/prescriptions/prescription.h"
#include "sales/prescriptions/reviewdialog.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QFileDialog>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QProcess>
#include <QPushButton>
#include <QRegularExpression>
#include <QTemporaryDir>

namespace {

// --- what the windows show

using Boxes = QList<QList<FieldBox>>;

// Other texts than the offered ones may be typed. Without texts the list starts empty, until
// offerLists() fills it for a department.
FieldBox listBox(const QString& field, const QString& caption, const QStringList& texts = {}) {
    return {.field = field,
            .caption = caption,
            .kind = FieldKind::Combo,
            .choices = choicesOf(texts),
            .freeText = true};
}

FieldBox closedListBox(const QString& field, const QString& caption, const QStringList& texts) {
    return {.field = field,
            .caption = caption,
            .kind = FieldKind::Combo,
            .choices = choicesOf(texts),
            .decimals = 0};
}

// Used by the register and by the heading correction, so a change here shows in both. XM has the
// only button, which is why the buttonPressed handlers ignore the name they get.
Boxes patientBoxes() {
    return {{{.field = "XM", .caption = "姓    名：", .width = 110, .button = "btChoiceWLDW"},
             closedListBox("XB", "性    别：", {"男", "女"}),
             {.field = "SR", .caption = "出生日期："},
             listBox("NL", "年    龄：", {"小孩", "成人", "老人"})},
            {{.field = "DH", .caption = "联系电话：", .width = 110},
             {.field = "SFZH", .caption = "身份证号："},
             {.field = "DZ", .caption = "家庭住址：", .span = 2}}};
}

// SL is a field of the header here; the quantity of a drug is the SL of the lines.
Boxes animalBoxes() {
    return {{{.field = "XM", .caption = "畜主姓名：", .width = 110, .button = "btChoiceWLDW"},
             {.field = "DH", .caption = "联系电话："},
             {.field = "CB", .caption = "畜    别："},
             {.field = "NL", .caption = "畜    龄："}},
            {{.field = "TZ", .caption = "体    重："},
             {.field = "SL", .caption = "数    量："},
             closedListBox("YYFW", "用药范围：", {"群体给药", "个体治疗"})}};
}

QList<FieldBox> prescriberBoxes() {
    return {listBox("CFLY", "处方来源："), listBox("CFLX", "处方类型："), listBox("CFYS", "处方医师："),
            listBox("TPRY", "调配人员：")};
}

// RQ appears twice, once for the date and once for the time of the same field; the second box
// therefore has a name of its own. The number comes as a ready widget because it isn't bound to
// the header: typing there changes which prescription is shown.
Boxes registerBoxes(bool forAnimals, QWidget* number) {
    FieldBox remark = listBox("BZ", "备    注：");
    remark.span = 2;
    return Boxes{{{.caption = "处方单号：", .widget = number},
                  {.field = "RQ", .caption = "开方日期："},
                  {.field = "RQ", .caption = "时    间：", .kind = FieldKind::Time, .name = "RQ_Time"},
                  {.field = "BMBM",
                   .caption = "部    门：",
                   .kind = FieldKind::Combo,
                   .choices = choicesOf(LoadDepartmentList(), "BM", "MZ")}}} +
           (forAnimals ? animalBoxes() : patientBoxes()) +
           Boxes{prescriberBoxes(),
                 {{.field = "ZDJG",
                   .caption = "诊断结果：",
                   .kind = forAnimals ? FieldKind::Usual : FieldKind::Memo,
                   .span = 4}},
                 {remark,
                  closedListBox("BL", "上浮比例：", {"0", "5", "10", "15", "20", "25", "30"}),
                  {.field = "YJ", .caption = "永久处方", .kind = FieldKind::Check}}};
}

Boxes reviewBoxes() {
    // Each value is the position counted from 1, since the size is taken before the append: the
    // first name gets "1", the second "2". The order of stateNames() thus has to follow the codes
    // in SFZT.
    QList<Choice> states;
    for (const QString& name : stateNames())
        states << Choice{QString::number(states.size() + 1), name};
    return {{{.field = "SFZT", .caption = "审方状态：", .kind = FieldKind::Combo, .choices = states},
             {.field = "SFYS", .caption = "审方药师：", .width = 80},
             {.field = "PZ", .caption = "药师批注：", .width = 380},
             {.field = "ZDR", .caption = "制单人：", .width = 80}}};
}

// Only YPBM, SL and YFYL can be typed into; the name, size and maker columns are filled when
// Prescription::takeDrug() has found the drug.
QList<GridColumn> lineColumns() {
    return {{.field = "XH"},
            {.field = "YPBM", .editable = true, .button = CellButton::WhenCurrent},
            {.field = "YPMC"},
            {.field = "YPGG"},
            {.field = "JXMC"},
            {.field = "CDMC"},
            {.field = "SCCJ"},
            {.field = "JLDW"},
            {.field = "SL", .editable = true},
            {.field = "YFYL", .width = 230, .editable = true}};
}

void offerLists(FieldForm* form, const QString& department) {
    for (const char* field : {"CFLY", "CFLX", "CFYS", "TPRY", "BZ"})
        if (form->box(field))
            form->setChoices(field, choicesOf(choicesFor(field, department)));
}

void tell(QWidget* owner, const QString& text) {
    MsgBox(owner, text, "提示：", QMessageBox::Information);
}

bool mayDropEntries(QWidget* owner) {
    return Confirm(owner, "数据还没有保存，您确信要退出吗？");
}

// --- outside programs

// As it is, where the tool is missing.
QByteArray stampedAsPassed(const QByteArray& jpeg) {
    // The stamping works on a file, so the picture makes a detour through a temporary one. The
    // folder is declared before the file and thus removed after the file is closed.
    const QTemporaryDir folder; // which nobody else can read
    QFile file(folder.filePath("temp.jpg"));
    if (!folder.isValid() || !file.open(QIODevice::WriteOnly) || file.write(jpeg) != jpeg.size())
        return jpeg;
    // The bytes must have reached the disk, and the file be free, before it is stamped under the
    // same name.
    file.close();
    const bool stamped = StampPicture(file.fileName(), FormDM->DataFolder + "/Picture/已审核.png");
    return stamped && file.open(QIODevice::ReadOnly) ? file.readAll() : jpeg;
}

void startVideoCall(QWidget* owner) {
    // Asked for only when the path from the ini isn't a file. The choice is then stored, so the
    // question doesn't come back as long as that file exists. Cancelling ends quietly.
    QString program = FormDM->DefaultIni.text("CFD", "VideoExe", FormDM->DataFolder + "/Video/Video.exe");
    if (!QFileInfo(program).isFile()) {
        QFileDialog dialog(owner, "选择视频交流执行文件", FormDM->DataFolder, "视频交流(*.exe)");
        dialog.setFileMode(QFileDialog::ExistingFile);
        dialog.setDefaultSuffix("exe");
        if (!runDialog(dialog))
            return;
        program = dialog.selectedFiles().first();
        FormDM->DefaultIni.set("CFD", "VideoExe", program);
    }
    // Detached, so the program lives on when this one ends. False means that it couldn't be
    // started.
    if (!QProcess::startDetached(program, {}))
        throw Failure("不能启动[" + program + "]！");
}

// --- the register

class RegisterForm : public QWidget {
public:
    // prescription_ has to be complete before the build methods run, because the boxes and the
    // grid take pointers to its datasets.
    RegisterForm(const QString& customer, bool forReview) : prescription_(customer), forReview_(forReview) {
        setObjectName(prescription_.forAnimals ? "TFormXS_CF_Add_SY" : "TFormXS_CF_Add");
        setWindowTitle("处方单");
        auto* column = new QVBoxLayout(this);
        column->addWidget(buildHeader());
        column->addWidget(buildGrid(), 1);
        column->addLayout(buildTools());
        auto* pictures = new QHBoxLayout;
        column->addLayout(pictures);
        // Counted from 1 and in rising order; refresh() relies on that when it turns a position in
        // browse_ into a picture number.
        for (int number = 1; number <= Prescription::mostPictures; ++number)
            pictures->addWidget(buildPicture(number));
        // A second form on the same header, for display only: the verdict is entered in the review
        // dialogs.
        auto* review = new FieldForm(&prescription_.header, reviewBoxes());
        review->setEditable(false);
        column->addWidget(review);
        column->addLayout(buildCommands());
        // Comes after all the build methods, or buttons made later would be left out.
        for (auto* button : findChildren<QPushButton*>()) // a click leaves the cursor where it was
            button->setFocusPolicy(Qt::TabFocus);
        EnterAsTab(this);
    }

    // An empty number starts a new prescription. The result is read from the box because
    // finishReview() closes the prescription, which then can't be asked any more.
    QString run(QWidget* owner, const QString& number) {
        number.isEmpty() ? prescription_.startNew() : prescription_.open(number);
        showModally(owner, *this, {1120, 660}, [this] { showOpened(); });
        return number_->text(); // one that was reviewed is closed by then
    }

protected:
    void closeEvent(QCloseEvent* event) override {
        finishSilently(this);
        // Without unsaved entries the window closes unasked; a "no" to the question keeps it open.
        event->setAccepted(!wouldLoseEntries() || mayDropEntries(this));
    }

private:
    QWidget* buildHeader() {
        number_ = new NumberBox;
        number_->setObjectName("Edit_ID");
        number_->setMaxLength(prescription_.header.column("ID").width);
        // A reviewer stays with the prescription he was given.
        SetEditable(number_, !forReview_);
        // textEdited comes from typing alone, not from setText(), so showing a number doesn't
        // count as leaving the prescription.
        connect(number_, &QLineEdit::textEdited, this, [this] { numberEdited(); });
        whenEntered(number_, [this] { leaveNumberBox(); });

        header_ = new FieldForm(&prescription_.header, registerBoxes(prescription_.forAnimals, number_));
        // Returns the value now in the header instead of the typed text, since the prescription
        // may have changed it, for instance by trimming.
        header_->entryRule = [this](Row header, const QString& field, const QString& text) {
            return prescription_.enterRead(field, text, asker_) ? EntryResult(header.value(field)) : refused;
        };
        // The lists on offer and the stock both depend on the department.
        header_->changed = [this](const QString& field) {
            if (field == "BMBM")
                showDepartment();
        };
        header_->buttonPressed = [this](const QString&) {
            if (const auto customer = ChoosePartner(this, "KH"))
                prescription_.takeCustomer(customer->code);
        };
        return header_;
    }

    QWidget* buildGrid() {
        grid_ = new DataGrid(&prescription_.lines, lineColumns());
        grid_->setObjectName("DBGridEh1");
        grid_->setFooterTexts({{"YPBM", "合  计"}});
        grid_->setFooter("YPBM", {});
        grid_->entryRule = [this](Row line, const QString& field, const QString& text) -> EntryResult {
            // No usage is a number, nor that of a herb in Latin letters: it is the next drug.
            static const QRegularExpression code("^\\d{5,}$"), initials("^[A-Za-z]{2,}$");
            const bool isHerb = QStringList{"g", "克"}.contains(line.text("JLDW"), Qt::CaseInsensitive);
            // "10234" typed as usage starts a new line with that drug, while "123" is too short
            // and stays a usage. "AMXL" starts one only if the current line is measured in g or 克.
            if (field == "YFYL" &&
                (code.match(text).hasMatch() || (isHerb && initials.match(text).hasMatch()))) {
                addLine();
                // addLine() has made another line current, so the text goes there and not into the
                // line whose cell was edited.
                if (prescription_.enterRead(prescription_.lines.current(), "YPBM", text, asker_))
                    grid_->setCurrentField("SL");
                showStock();
                // The text has been used for the other line; refusing it keeps the usage of this
                // one as it was.
                return refused;
            }
            return prescription_.enterRead(line, field, text, asker_) ? EntryResult(line.value(field))
                                                                      : refused;
        };
        grid_->changed = [this](Row, const QString&) { showStock(); };
        grid_->moved = [this] { showStock(); };
        // Through perform(), so that a missing department puts the cursor into its box.
        grid_->buttonPressed = [this](Row, const QString&) { perform({}, [this] { pickDrugs(); }); };
        grid_->beginsRow = "YPBM";
        grid_->takesBarCodes = true;
        grid_->pastEnd = [this] { addLine(); };
        return grid_;
    }

    QLayout* buildTools() {
        auto* row = new QHBoxLayout;
        // Buttons made here are collected in whileEditable_ and go grey once the prescription
        // can't be edited. run is copied into the handler because the handler outlives this call.
        const auto add = [&](const char* name, const char* text, const std::function<void()>& run) {
            whileEditable_ << addButton(row, name, text, [this, run] { perform({}, run); });
            whileEditable_.last()->setFocusPolicy(Qt::TabFocus); // or a click would take what is scanned next
        };
        add("btAddLine", "添加行", [this] { addLine(); });
        add("btDeleteLine", "删除行", [this] {
            prescription_.removeLine(prescription_.lines.current());
            grid_->focusCell("YPBM"); // else the Enter of the next scan would delete another one
        });
        // For display only: showStock() fills it, and it takes no focus, so Enter and Tab pass it
        // by.
        stock_ = new QLineEdit;
        stock_->setObjectName("Edit_KCSL");
        stock_->setAlignment(Qt::AlignRight);
        stock_->setFocusPolicy(Qt::NoFocus);
        stock_->setFixedWidth(100);
        SetEditable(stock_, false);
        row->addWidget(new QLabel("存量："));
        row->addWidget(stock_);
        row->addStretch();
        add("btReadSFZ", "[&1] 阅读身份证", [this] {
            // Nothing comes back when no card was read, and the patient stays as he is; the same
            // goes for the member card below.
            if (const auto card = ReadPatientIdCard())
                prescription_.takeIdCard(*card);
        });
        add("btReadHYK", "[&2] 阅读会员卡", [this] {
            if (const auto card = askMemberCard(this))
                prescription_.takeCustomer(card->member);
        });
        add("btVidio", "[&3] 视频交流", [this] { startVideoCall(this); });
        return row;
    }

    QWidget* buildPicture(int number) {
        const QString suffix = QString::number(number);
        auto* group = new QGroupBox("图像" + suffix);
        auto* row = new QHBoxLayout(group);
        row->setContentsMargins(4, 4, 4, 4);
        row->setSpacing(2);
        // The suffix keeps the object names apart: btCapture1, btCapture2 and so on.
        const auto add = [&](const char* name, const char* text, const std::function<void()>& run) {
            QPushButton* button = addButton(row, name + suffix, text, [this, run] { perform({}, run); });
            button->setMinimumWidth(44);
            return button;
        };
        const auto store = [this, suffix](const QByteArray& jpeg) {
            // Asks for the current row at the time of the click. A row remembered here would be
            // stale, as opened() replaces the dataset with each prescription.
            prescription_.pictures.current().set("PIC" + suffix, jpeg);
        };
        whileEditable_ << add("btCapture", "拍照",
                              [=, this] { CapturePicture(this, prescription_.pictures.current(), suffix); });
        whileEditable_ << add("btChoice", "选择", [=, this] {
            if (const auto jpeg = ChoosePicture(this))
                store(*jpeg);
        });
        // Not in whileEditable_: a picture can be looked at in every state, but deleted only while
        // the prescription can be edited.
        browse_ << add("btBrowse", "浏览", [=, this] { showPicture(number); });
        // Stores empty bytes, which Prescription::storeMore() turns into NULL on saving.
        discard_ << add("btDelete", "删除", [=] { store({}); });
        return group;
    }

    QLayout* buildCommands() {
        auto* row = new QHBoxLayout;
        // Does nothing while no prescription is open, as after a new number has been typed. Taking
        // back the default needs none and is therefore added directly below.
        const auto add = [&](const char* name, const char* text, const std::function<void()>& run) {
            return addButton(row, name, text, [this, run] {
                if (prescription_.isOpen())
                    run();
            });
        };
        add("btDefault", "设为默认", [this] {
            if (!prescription_.isNew() || save()) // a number alone has nothing to begin with
                setDefaultPrescription(prescription_.number());
        });
        addButton(row, "btCancel", "取消默认", [] { setDefaultPrescription({}); });
        add("btFormat", "打印格式", [this] {
            // The prescription on the screen goes along to the format designer.
            const Report shown = report();
            DesignPrintFormat(this, "DJ", "CFD", &shown);
        });
        row->addStretch();
        save_ = add("btSave", "保存[&S]", [this] {
            if (save())
                tell(this, "保存成功！");
        });
        // One button with three jobs, fixed when the window is built: a review on the spot, the
        // verdict of a remote pharmacist, or the submission to him. refresh() shows or hides it
        // accordingly.
        if (!reviewsRemotely())
            submit_ = add("btSubmit", "审方[&A]", [this] { reviewOnSite(); });
        else if (forReview_)
            submit_ = add("btSubmit", "审批意见[&A]", [this] { reviewRemotely(); });
        else
            submit_ = add("btSubmit", "提交[&T]", [this] { submit(); });
        add("btPrint", "打印[&P]", [this] { print(); });
        addExitButton(row, "btExit", "退出[&E]", [this] { close(); });
        return row;
    }

    // --- which prescription

    bool wouldLoseEntries() const { return prescription_.hasUnsavedChanges(); }

    // The first key typed into the number box gives up the prescription shown. If the user would
    // rather keep his entries, the old number is put back.
    void numberEdited() {
        // Blocks the signals of the box for the whole if statement, so that the focus moving to
        // the question doesn't set off leaveNumberBox().
        if (const QSignalBlocker once(number_);
            wouldLoseEntries() && !Confirm(this, "数据还没有保存，您确信要放弃吗？"))
            return number_->setText(prescription_.number());
        // From here until the box is left nothing is open, and refresh() locks the grid and the
        // buttons.
        prescription_.close();
        refresh();
    }

    void leaveNumberBox() {
        const QString typed = number_->text().trimmed();
        // Still open means that nothing was typed, as numberEdited() would have closed it.
        if (prescription_.isOpen() || typed.isEmpty())
            return;
        const QSignalBlocker once(number_);
        attempt(this, {}, [&] {
            prescription_.open(typed);
            // Can be asked only after opening, as it judges the prescription that was loaded.
            if (const QString refusal = prescription_.departmentRefusal(); !refusal.isEmpty()) {
                prescription_.close(); // only with its sale, which led there
                throw Failure(refusal);
            }
            showOpened();
        });
    }

    // --- what is shown

    void showOpened() {
        // Needed for new ones too, whose number is given by startNew() and not typed.
        number_->setText(prescription_.number());
        showDepartment();
        refresh();
        // Puts the grid on its first entry cell even if the cursor then goes to the name, so that
        // moving on to the grid begins there.
        grid_->focusCell("YPBM");
        if (prescription_.canEdit())
            header_->focusBox("XM");
    }

    void showDepartment() {
        offerLists(header_, prescription_.head().text("BMBM"));
        showStock();
    }

    // Reads the state and keeps none of its own, so it can be called after any action, failed ones
    // included. Fields, buttons and visibility are all decided here.
    void refresh() {
        const bool editable = prescription_.canEdit();
        // The line added here waits for the next drug; filledLines() leaves it out when comparing
        // and printing.
        if (editable)
            prescription_.ensureLine();
        header_->setEditable(editable, prescription_.alwaysOpen());
        grid_->setReadOnly(!editable);
        for (QPushButton* button : std::as_const(whileEditable_))
            button->setEnabled(editable);
        // Position 0 belongs to picture 1, hence the + 1.
        for (int i = 0; i < browse_.size(); ++i) {
            browse_[i]->setEnabled(!prescription_.picture(i + 1).isEmpty());
            discard_[i]->setEnabled(editable && browse_[i]->isEnabled());
        }
        // Also there when just the diagnosis or YJ can be entered, since those have to be saved as
        // well.
        save_->setVisible(editable || (prescription_.isOpen() && !prescription_.alwaysOpen().isEmpty()));
        // On the spot the button stays until the prescription has passed. With remote review the
        // pharmacist's window has it in every state, the others only while the prescription can be
        // edited, that is, before it goes off for review.
        const bool awaitsVerdict =
            prescription_.isOpen() && stateOf(prescription_.head()) != ReviewState::Passed;
        submit_->setVisible(reviewsRemotely() ? forReview_ || editable : awaitsVerdict);
        showStock();
    }

    void showStock() {
        const RowView line = prescription_.lines.current();
        // Without a line or a drug the stock shows as 0, and no query is made.
        const double stock = line && !line.isEmpty("YPBM")
                                 ? availableStock(line.text("YPBM"), prescription_.stockDepartment())
                                 : 0;
        stock_->setText(FormatNumber(FormDM->QtyDecimals, stock));
    }

    void showPicture(int number) {
        const QByteArray jpeg = prescription_.picture(number);
        // The stamp is put on the copy being shown; the stored picture remains without it.
        const bool isStamped =
            !prescription_.forAnimals && stateOf(prescription_.head()) == ReviewState::Passed;
        ShowPicture(this, isStamped ? stampedAsPassed(jpeg) : jpeg);
    }

    // --- what the user does

    bool perform(const QString& failurePrefix, const std::function<void()>& action) {
        // A failure with a negative line belongs to the header; otherwise line is an index into
        // the lines. The refresh below runs after failures too, as an action may have changed
        // something before it stopped.
        const bool done = attemptChecked(this, failurePrefix, action, [this](const CheckFailure& failure) {
            if (failure.line < 0)
                return header_->focusBox(failure.field);
            prescription_.lines.setCurrent(prescription_.lines.at(failure.line));
            grid_->focusCell(failure.field);
        });
        refresh();
        return done;
    }

    void addLine() {
        if (!prescription_.canEdit())
            return;
        // An empty line is used again, so pressing the button twice doesn't leave two of them.
        const Row empty = prescription_.lines.find({{"YPBM", ""}});
        prescription_.lines.setCurrent(empty ? empty : prescription_.appendLine());
        grid_->focusCell("YPBM");
        showStock();
    }

    void pickDrugs() {
        if (!prescription_.canEdit())
            return;
        // Checked before the dialog, because the stock on offer is that of the department.
        requireFilled(prescription_.head(), "BMBM", "部门");
        // Cancelling gives an empty list: no line changes, and the cursor stays where it was.
        const QStringList drugs =
            ChooseStockDrugs(this, {.department = prescription_.stockDepartment(), .priceColumn = "LSJ"});
        prescription_.takeDrugs(drugs, asker_);
        if (!drugs.isEmpty()) // what is typed next would replace the last one
            grid_->setCurrentField("SL");
    }

    bool save() {
        // Saving can assign another number if this one was taken meanwhile. The old one is kept to
        // tell the user, who may have written it down already.
        const QString wanted = prescription_.number();
        const bool saved = perform("保存失败！", [this] { prescription_.save(); });
        number_->setText(prescription_.number());
        if (prescription_.number() != wanted)
            tell(this, QString("单号[%1]已被使用，本单已改用单号[%2]！").arg(wanted, prescription_.number()));
        return saved;
    }

    void submit() {
        // Saved first, since advance() refuses when the stored lines differ from those on the
        // screen.
        if (!Confirm(this, "您确信要提交该处方吗?") || !save())
            return;
        prescription_.advance(StateChange::submission());
        tell(this, "提交成功！");
        // By now advance() has reloaded the prescription, so closing finds nothing unsaved to ask
        // about.
        close();
    }

    void reviewOnSite() {
        // The review dialog doesn't open for a prescription that can't be saved, for instance one
        // with incomplete fields.
        if (save())
            finishReview(AskReviewOnSite(this, prescription_.head()));
    }

    void reviewRemotely() {
        // Only one that a pharmacist has taken over can get a verdict; otherwise the dialog isn't
        // shown at all.
        if (stateOf(prescription_.head()) != ReviewState::TakenOver)
            throw stateHasChanged();
        // Nothing is saved beforehand: what he has added to the diagnosis is stored by advance(),
        // together with the verdict.
        finishReview(AskRemoteReview(this, prescription_.head()));
    }

    void finishReview(const std::optional<Review>& review) {
        if (!review)
            return;
        // If this throws, the window stays open with the prescription still in it.
        prescription_.advance(StateChange::verdict(*review));
        // Closed before the window, whose closeEvent() then sees no unsaved entries.
        prescription_.close();
        close();
    }

    Report report() const {
        Report report{
            .title = "处方单", .header = prescription_.header, .lines = prescription_.filledLines()};
        // Fills Picture1 to Picture5, with a null image where there is none. A prescription for
        // animals is printed without pictures.
        for (int number = 1; number <= Prescription::mostPictures && !prescription_.forAnimals; ++number)
            report.pictures["Picture" + QString::number(number)] =
                QImage::fromData(prescription_.picture(number));
        // A pharmacist's name alone would read as his consent.
        report.value = [state = stateName(prescription_.head())](const QString& name, const RowView&) {
            return name == "ZTMC" ? std::optional<QVariant>(state) : std::nullopt;
        };
        report.names = {"ZTMC"};
        return report;
    }

    void print() {
        // Paper and database must agree, so nothing is printed when saving fails.
        if (save())
            attempt(this, "打印失败！", [this] {
                // False brings no message; a thrown failure is reported with the prefix above.
                if (printReport(this, GetDocumentPrintFormat("CFD"), report()))
                    tell(this, "打印完成！");
            });
    }

    Prescription prescription_;
    const bool forReview_;
    WindowAsker asker_{this};
    QLineEdit *number_, *stock_;
    FieldForm* header_;
    DataGrid* grid_;
    QPushButton *save_, *submit_;
    // browse_ and discard_ run in parallel, one entry for each picture; whileEditable_ gathers the
    // buttons that share a single condition.
    QList<QPushButton*> whileEditable_, browse_, discard_;
};

// --- the later correction

class HeadingForm : public QWidget {
public:
    // Throws when the row is gone, so no window appears for a prescription that no longer exists.
    explicit HeadingForm(const QString& number) {
        setObjectName("TFormXS_CF_Edit");
        setWindowTitle("处方标题信息编辑");
        heading_.open(*FormDM->MainConnection, "CFD_ZB", "ID = ?", {number});
        if (heading_.isEmpty())
            throw stateHasChanged();
        const QString department = OwningDeptCode(heading_.current().text("BMBM"));
        // Done before the form is made, which thus shows the filled-in names from the start.
        takeLoneChoices(heading_.current(), {"CFYS", "TPRY"}, department);

        form_ =
            new FieldForm(&heading_, (isVeterinary() ? animalBoxes() : patientBoxes()) +
                                         Boxes{prescriberBoxes(),
                                               {{.field = "SFYS", .caption = "审方药师：", .readOnly = true},
                                                {.field = "ID", .caption = "处方单号：", .readOnly = true}}});
        // By the owning department, as for the lone choices above, so that both draw on the same
        // staff.
        offerLists(form_, department);
        // No review state is asked here: the text is trimmed and taken. What may be corrected is
        // left to correctHeading().
        form_->entryRule = [](Row, const QString&, const QString& text) {
            return EntryResult(text.trimmed());
        };
        form_->changed = [this](const QString& field) {
            // The age follows the birth date, as in Prescription::fieldChanged(), which isn't
            // involved here.
            if (field == "SR")
                takeAge(heading_.current());
        };
        form_->buttonPressed = [this](const QString&) {
            if (const auto customer = ChoosePartner(this, "KH"))
                takePatient(heading_.current(), customer->code);
        };

        auto* column = new QVBoxLayout(this);
        column->addWidget(form_);
        auto* buttons = new QHBoxLayout;
        column->addLayout(buttons);
        buttons->addStretch();
        addButton(buttons, "btSave", "保存[&S]", [this] { save(); });
        addExitButton(buttons, "btExit", "退出[&E]", [this] { close(); });
        EnterAsTab(this);
    }

protected:
    void closeEvent(QCloseEvent* event) override {
        finishSilently(this);
        event->setAccepted(!heading_.hasChanges() || mayDropEntries(this));
    }

private:
    void save() {
        // A failed check puts the cursor into its box. The window stays open after success too,
        // for further corrections.
        if (attemptChecked(
                this, "保存失败！", [this] { correctHeading(heading_); },
                [this](const CheckFailure& failure) { form_->focusBox(failure.field); }))
            tell(this, "保存成功！");
    }

    Dataset heading_;
    FieldForm* form_;
};

} // namespace

QString RegisterNewPrescription(QWidget* owner, const QString& customer) {
    // The window is a temporary that lives until run() has returned the number.
    return RegisterForm(customer, false).run(owner, {});
}

void ShowPrescription(QWidget* owner, const QString& number) {
    RegisterForm({}, false).run(owner, number);
}

void ReviewPrescription(QWidget* owner, const QString& number) {
    // True locks the number box and, with remote review, makes the button ask for the verdict
    // instead of submitting.
    RegisterForm({}, true).run(owner, number);
}

void CorrectPrescriptionHeading(QWidget* owner, const QString& number) {
    // Loads the row, so a missing one throws here, before anything is shown.
    HeadingForm form(number);
    showModally(owner, form, {940, 0});
}
