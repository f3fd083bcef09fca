/*
 * Turns what the user scans, types, picks or imports into calls on the GoodsDocument, then moves
 * the cursor to where the next input belongs. Text reaches the document through the grid's entry
 * rule, the bar-code box or, in arranged layouts, a filter for key presses that no widget takes as
 * text; all three hand a drug code to enterScan() of the document, inside edit(). edit() compares
 * the current line before and after the action to decide between batch, quantity and the former
 * column. A review adds a panel of findings, bound to the same lines as the grid, which has to
 * exist before the base class goes on with the review.
 */
#include "documents/goods/goodsform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/importeddrug.h"
#include "masterdata/lookup/lists.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>

namespace {

// Keeps the Enter key to itself: scan follows scan, without a hand on the mouse.
class ScanBox : public QLineEdit {
public:
    using QLineEdit::QLineEdit;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        QLineEdit::keyPressEvent(event);
        // QLineEdit emits returnPressed within the call above and leaves the Enter event ignored,
        // so it would travel on to the parent widgets.
        if (isEnter(*event))
            event->accept();
    }
};

// Where there is no room for all of it, a long name keeps its end, where the till says the price.
class DrugLabel : public QLabel {
public:
    using QLabel::QLabel;

protected:
    // Only the painting is shortened: text() stays whole, and a wider window shows more of it.
    // When everything fits, elidedText() returns the text unchanged and QLabel paints as usual.
    void paintEvent(QPaintEvent* event) override {
        const QString shown = fontMetrics().elidedText(text(), Qt::ElideMiddle, width());
        if (shown == text())
            return QLabel::paintEvent(event);
        QPainter(this).drawText(rect(), int(alignment()), shown);
    }
};

// What comes in without a batch still needs its dates.
QString afterDrug(const DataGrid& grid, const GoodsDocument& document, const RowView& line) {
    // With YXQX 24 and an empty YXQZ the cursor goes to SCRQ, since the expiry can follow from the
    // production date; with YXQX 0, or once YXQZ is filled, it goes straight to the quantity.
    const bool lacksDate = document.goods.offersNewDrugs && grid.isShown("SCRQ") && line.text("CB") == "M" &&
                           line.integer("YXQX") > 0 && line.isEmpty("YXQZ");
    return lacksDate ? "SCRQ" : document.goods.quantity;
}

// A pack scanned after a click where no text is taken, as on a list, a sum or the panel beside the lines.
class StrayScans : public QObject {
public:
    StrayScans(QWidget* window, std::function<bool(const QString&)> enter)
        : QObject(window), window_(window), enter_(std::move(enter)) {
        // The filter sits on the application because the focus may be on any widget of the window.
        // The window owns this object, and Qt drops the filter when it is destroyed.
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        // An open list is a window of its own that gets the keys in its view, so the focus test
        // further down wouldn't recognise it. Its parent is the combo box, which tells whether it
        // belongs to this window.
        const QWidget* popup = QApplication::activePopupWidget();
        auto* opened = popup ? qobject_cast<QComboBox*>(popup->parentWidget()) : nullptr;
        if (opened && event->type() == QEvent::KeyPress && watched == opened->view() &&
            window_->isAncestorOf(opened))
            return takeFromList(*opened, *static_cast<QKeyEvent*>(event));
        // An application filter sees one key press several times: for the native window, for the
        // focused widget and for each parent it is passed on to. Counting only the focused widget
        // keeps a character from being collected twice.
        if (event->type() != QEvent::KeyPress || watched != window_->focusWidget() ||
            watched != QApplication::focusWidget())
            return false;
        const auto& key = *static_cast<QKeyEvent*>(event);
        const auto* text = qobject_cast<QLineEdit*>(watched);
        const auto* list = qobject_cast<QComboBox*>(watched);
        const auto* grid = qobject_cast<DataGrid*>(watched);
        // Where text can be typed, the widget itself takes the scan. Widgets of other kinds than
        // these four count as taking text, so nothing is collected on them.
        const bool takesNone = text   ? text->isReadOnly()
                               : list ? !list->isEditable()
                               : grid ? !grid->anyEditable()
                                      : qobject_cast<QAbstractButton*>(watched) != nullptr;
        // The collected text is emptied before the call, so that keys arriving while a question is
        // open start afresh. A true answer swallows the Enter, which would otherwise press the
        // focused button.
        if (isEnter(key))
            return enter_(std::exchange(typed_, {}));
        // A key that isn't text, or one typed where text is taken, drops what was collected, so
        // parts of two inputs don't join into one code.
        typed_ = takesNone && isText(key) ? typed_ + key.text() : QString();
        return false;
    }

private:
    // Keys still reach the list, so choosing by typing works as before. On Enter, "12" is too
    // short for a code and the list picks its entry; a text of 13 digits closes the list without
    // choosing and is entered as a scan.
    bool takeFromList(QComboBox& opened, const QKeyEvent& key) {
        if (!isEnter(key)) {
            typed_ = isText(key) ? typed_ + key.text() : QString();
            return false;
        }
        const QString code = std::exchange(typed_, {});
        if (code.size() < 6)
            return false;
        opened.hidePopup();
        return enter_(code);
    }

    QWidget* const window_;
    const std::function<bool(const QString&)> enter_;
    QString typed_;
};

// The length is tested first, so a quantity such as "100" or a price such as "12.5" is neither
// looked up nor taken for a drug.
bool isKnownCode(const QString& text) {
    return text.size() > 5 && !LookupName("BM_YP", text).isEmpty();
}

} // namespace

GoodsForm::GoodsForm(std::unique_ptr<GoodsDocument> goods, const DocumentLayout& layout, QWidget* parent)
    : DepartmentForm(std::move(goods), layout, parent) {
    drugName_ = new DrugLabel(this);
    drugName_->setObjectName("Label_YPMC");
    drugName_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // a long name widens no window
    lineToolsMiddle()->insertWidget(0, drugName_, 1);
    if (document().goods.fromStock) // the cell shows one batch's share of what was typed
        grid()->changeColumn(document().goods.quantity, [](GridColumn& column) { column.takesSame = true; });
    grid()->setToolTip("双击－显示药品图例（片） 、库存数量");
    // A double-click is reported while the mouse button is still down, whereas Enter comes with
    // none pressed.
    grid()->activated = [this](Row, const QString&) {
        if (QApplication::mouseButtons()) // Enter may have been meant for the message before
            showPictures();
    };
    // The rule set by the base class is copied into the lambda before it is replaced, and does the
    // real entry once the checks before it have passed. The order matters: a scanned drug must be
    // recognised before the text is judged as a batch.
    grid()->entryRule = [this, enter = grid()->entryRule](Row line, const QString& field,
                                                          const QString& text) {
        // In YPBM a code belongs to the cell itself, and number columns are left alone. In SCPH
        // only isDrugCode() decides, because a batch number of six or more characters could happen
        // to equal a known code.
        if (field != "YPBM" && line.column(field).isText() &&
            (document().isDrugCode(text) || (field != "SCPH" && isKnownCode(text)))) {
            edit([&] { document().enterScan(text, asker()); });
            if (field == "SCPH")
                grid()->setCurrentField(field); // where the next one is scanned
            return EntryResult(refused);
        }
        // The cursor is moved before the exception, which ends the entry. Lines without a CB field
        // can't tell whether they have batches and go on to the next check.
        if (field == "SCPH" && !text.isEmpty() && !line.isEmpty("YPBM") && line.has("CB") &&
            line.text("CB") != "A") {
            grid()->setCurrentField(document().goods.quantity);
            throw Failure("[" + line.text("YPMC") + "]不按批号管理，请输入数量！");
        }
        if (field == "SCPH" && !line.isEmpty("YPBM") && document().isNoBatch(line, text)) {
            grid()->setCurrentField(document().goods.quantity);
            throw Failure("[" + line.text("YPMC") + "]没有批号[" + text + "]，请输入数量！");
        }
        // Collected before the entry, while the shares still have the same price. If two batches
        // stand at 12.5 and 13 is typed, the first takes it and then the second; when the first is
        // refused, the other keeps 12.5 too.
        const QList<Row> alike = document().pricedAlike(line, field);
        const EntryResult result = enter(line, field, text);
        for (const Row& share : alike)
            if (result)
                enter(share, field, text);
        if (result && field == "YPBM" && line.has("CB") && line.text("CB") != "A") // it has no batch
            grid()->setCurrentField(afterDrug(*grid(), document(), line)); // a click may have gone elsewhere
        return result;
    };
    if (layout.isArranged) // the till has its own way
        new StrayScans(this, [this](const QString& code) {
            // False leaves the Enter to the widget that has the focus, so a button still works
            // when nothing scanned came before it.
            if (!canEdit() || !(this->document().isDrugCode(code) || isKnownCode(code)))
                return false;
            edit([&] { this->document().enterScan(code, asker()); });
            return true;
        });
    if (described().scans)
        buildScanBox();
}

void GoodsForm::buildScanBox() {
    scanBox_ = new ScanBox(this);
    scanBox_->setObjectName("Edit_Codebar");
    scanBox_->setMaximumWidth(180);
    // Enabled by refresh() as soon as the document can be edited.
    scanBox_->setEnabled(false);
    connect(scanBox_, &QLineEdit::returnPressed, this, &GoodsForm::enterScan);
    // Enter emits this signal as well, after returnPressed; by then enterScan() has cleared the
    // box, so "+3" isn't counted twice. Leaving the box emits it too, but without the focus, and
    // enters nothing.
    connect(scanBox_, &QLineEdit::editingFinished, this, [this] {
        if (described().isArranged && scanBox_->hasFocus() && IsPlusNumberInput(scanBox_->text().trimmed()))
            enterScan(); // a command was given instead of Enter
    });
    lineTools()->insertWidget(0, new QLabel("药品条码：", this));
    lineTools()->insertWidget(1, scanBox_);
    // The Tab key passes it just before the lines.
    setTabOrder(grid(), scanBox_);
    setTabOrder(scanBox_, grid());
}

// --- what is shown

void GoodsForm::refresh() {
    DepartmentForm::refresh();
    if (scanBox_)
        scanBox_->setEnabled(canEdit());
    // The findings depend on the right to audit, not on canEdit() as the scan box does. The panel
    // exists only during a review.
    if (findings_)
        findings_->setEditable(mayAudit());
}

void GoodsForm::showCurrentLine() {
    const RowView line = document().lines.current();
    drugName_->setText(line ? line.text("YPMC") : QString());
}

void GoodsForm::focusOn(const CheckFailure& failure) {
    DepartmentForm::focusOn(failure);
    if (findings_)
        findings_->focusBox(failure.field);
}

void GoodsForm::showPictures() {
    if (const RowView line = document().lines.current())
        ShowDrugPictures(this, line.text("YPBM"), document().stockDepartment());
}

// --- what the user enters

// The cursor doesn't stay on a drug that the action has put there: what is typed next would replace it.
void GoodsForm::edit(const std::function<void()>& action) {
    // The row alone can't show whether a drug was replaced on the same line, so its code is kept
    // as text beforehand. A drug put on an empty current line leaves the row the same but changes
    // the code, and counts as another; a scan that changed nothing leaves both, and the cursor
    // returns to its former column.
    const RowView before = document().lines.current();
    const QString drug = before ? before.text("YPBM") : QString(), column = grid()->currentField();
    grid()->setCurrentField("YPBM"); // where the line before was left is no place for the next drug
    DepartmentForm::edit(action);
    const RowView line = document().lines.current();
    const bool isOther = line && !line.isEmpty("YPBM") && !(line == before && line.text("YPBM") == drug);
    // Else what is typed next changes the header, unless the drug is entered there itself.
    if (isOther && !headerForm()->box("YPBM") && focusWidget() != scanBox_)
        focusLines();
    // A cursor that is no longer on YPBM was placed by the action itself and stays there.
    if (grid()->currentField() == "YPBM")
        isOther ? goBehindDrug(line) : grid()->setCurrentField(column);
}

// The batch comes first if its column is shown, it is still empty and the drug is kept by batch
// (CB "A", or no CB field to say otherwise). In all other cases afterDrug() chooses between date
// and quantity.
void GoodsForm::goBehindDrug(const RowView& line) {
    const bool lacksBatch =
        grid()->isShown("SCPH") && line.isEmpty("SCPH") && (!line.has("CB") || line.text("CB") == "A");
    grid()->setCurrentField(lacksBatch ? "SCPH" : afterDrug(*grid(), document(), line));
}

void GoodsForm::enterScan() {
    const QString text = scanBox_->text().trimmed();
    // Enter in an empty box means that scanning is finished. Derived windows decide where that
    // leads.
    if (text.isEmpty())
        return leaveScanBox();
    edit([&] { document().enterScan(text, asker()); });
    if (const RowView line = document().lines.current(); line && !line.isEmpty("YPBM"))
        goBehindDrug(line); // also when there is one more of the same
    scanBox_->clear();
}

void GoodsForm::leaveScanBox() {
    goOn(this);
}

void GoodsForm::lineButton(const Row& line, const QString& field) {
    if (field == "YPBM") {
        // Checked before the picker opens, so that nobody chooses drugs for a header that can't
        // take them yet.
        document().requireHeaderForDrugs();
        edit([this] { enterPickedDrugs(pickDrugs()); });
    } else if (field == "CKBM") {
        document().requireDrug(line);
        // Cancelling the choice leaves the storehouse as it was.
        if (const auto storehouse = ChooseStorehouse(this, document().stockDepartment()))
            document().enter(line, field, storehouse->code, asker());
    }
}

QStringList GoodsForm::pickDrugs() {
    return ChooseDrugs(this);
}

// The first drug goes to the current line, even if that has one already. A further line is added
// only when the current one is filled: if the second of three drugs is refused, its empty line is
// left for the third.
void GoodsForm::enterPickedDrugs(const QStringList& drugs) {
    for (qsizetype i = 0; i < drugs.size(); ++i) {
        if (const RowView line = document().lines.current(); i > 0 && line && !line.isEmpty("YPBM"))
            document().appendLine();
        // A refused drug keeps none of the others out.
        perform({}, [&] { document().enterDrug(drugs[i], DrugEntry::Picked, asker()); });
    }
}

void GoodsForm::enterOutgoingCodes(const Row& line) {
    GoodsDocument& goods = document();
    // The failure names field and line, which lets focusOn() lead the user to the missing batch.
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw CheckFailure("请先输入[生产批号]！", "SCPH", goods.lines.positionOf(line));
    InputSupervisionCodesOut(this, goods.goods.codes, goods.head(), line, goods.codes);
    // The dialog also opens for an audited document, to look the codes up, but then the line isn't
    // worked on again.
    if (!goods.isAudited())
        goods.cellChanged(line, "UID"); // its amounts stay as they were agreed
}

// The workbook may give the fields that identify a drug and those in typed, separated by spaces.
// Fields that the lines don't have are left out, and captions come from the document's columns.
// completeImported() fills in the rest of each line.
void GoodsForm::importLines(const QString& typed) {
    edit([&] {
        document().requireHeaderForDrugs();
        QList<ImportField> fields{{"YPTM", "附加条码"}}; // where the row hasn't the drug's own
        for (const QString& field : importedDrugFields + typed.split(' '))
            if (document().lines.has(field))
                fields << ImportField{.field = field,
                                      .caption = document().lines.column(field).caption,
                                      .evenUnseen = true}; // or too little would be owed
        const auto complete = [this](const Row& line) { document().completeImported(line, asker()); };
        // Without any imported line there is nothing to tidy or add up. Otherwise both happen
        // once, after the last line.
        if (ImportData(this, document().kind.code, fields, document().lines, complete, {"YPBM", "SCPH"}) == 0)
            return;
        document().tidyLines();
        document().recalculateTotals();
    });
}

void GoodsForm::enterDiscount() {
    // The refusal is told before the question, so that no discount is typed in vain.
    const QString refusal = changeRefusal(document().head().column("ZDZK"));
    if (WarnIf(this, !refusal.isEmpty(), refusal))
        return;
    const auto typed =
        InputValue(this, "整单折扣", "请输入整单折扣：", FormatNumber(2, document().head().number("ZDZK")));
    if (!typed)
        return;
    // Cancelling changes nothing, but an empty text or one that isn't a number is entered as 100.
    bool isNumber = false;
    const double discount = typed->toDouble(&isNumber);
    edit([&] { document().enter("ZDZK", ShortestNumber(isNumber ? RoundMoney(discount) : 100), asker()); });
}

void GoodsForm::runCommand(int command) {
    if (command == 301 && scanBox_ && canEdit())
        scanBox_->setFocus();
    else if (command == 404)
        showPictures();
    else if (command == 409 && document().isOpen()) {
        const auto search = [this] { SearchInDocument(this, document().lines); };
        // Column and kind of column are read before the search, because edit() moves the cursor
        // behind the drug that was found. Someone correcting prices in DJ thus lands in DJ again
        // on the next drug, while a search from a text column goes on to batch or quantity.
        const QString column = grid()->currentField();
        const bool corrects = grid()->takesNumber(); // one price after the other
        canEdit() ? edit(search) : search(); // which goes on to the quantity of the drug that was found
        showCurrentLine();
        if (corrects)
            grid()->setCurrentField(column);
    } else if (const Row line = document().lines.current();
               command == 405 && document().isAudited() && line) { // the codes can still be looked up
        perform({}, [&] { lineButton(line, document().goods.quantity); });
    } else {
        DepartmentForm::runCommand(command);
    }
}

// --- the approval centre

void GoodsForm::review(const QString& number, const QString& word) {
    // Flag and panel come before the call of the base class: the document's checks depend on the
    // flag, and refresh() can release the panel only if it exists.
    document().underReview = true;
    if (!document().goods.findings.isEmpty())
        addFindings(word);
    DepartmentForm::review(number, word);
}

void GoodsForm::addFindings(const QString& word) {
    // The prefix makes the field names: "YS" leads to YSJL for the conclusion, YSR2 for the signer
    // and YSRQ for the date. word appears only in captions and in the sign-off.
    const QString check = document().goods.findings;
    const auto verdictBox = [](const QString& field, const QString& caption) {
        return FieldBox{.field = field,
                        .caption = caption,
                        .kind = FieldKind::Combo,
                        .choices = choicesOf(QStringList{"合格", "不合格"})};
    };
    auto* allPassed = new QPushButton("全部合格");
    allPassed->setObjectName("btAllPassed");
    allPassed->setFocusPolicy(Qt::TabFocus); // or the Enter behind an unfit drug would pass them all
    // A reference to the document's own dataset, so the handlers below can keep it after this
    // method has returned.
    Dataset& lines = document().lines;
    findings_ = new FieldForm(&lines,
                              {{{.widget = new QLabel("当前行药品" + word + "情况：")},
                                verdictBox("BZQK", "包装情况："),
                                verdictBox("ZLZK", "质量状况："),
                                verdictBox(check + "JL", word + "结论："),
                                {.field = check + "R2",
                                 .caption = word + "人二：",
                                 .button = "btSign",
                                 .buttonText = "签字",
                                 .pickedOnly = true},
                                {.widget = allPassed}}},
                              this);
    placeBelowLines(findings_);
    findings_->changed = [this, &lines, check](const QString& field) {
        // The date is set before cellChanged(), so that the document sees conclusion and date
        // together.
        if (field == check + "JL")
            lines.current().set(check + "RQ", FormDM->BusinessDate);
        document().cellChanged(lines.current(), field);
    };
    findings_->buttonPressed = [this, &lines, check, word](const QString&) {
        // A cancelled sign-off keeps the former signer. The box takes no typed name, so this
        // button is the way to fill it.
        if (const auto signer = SignOff(this, document().stockDepartment(), word + "岗", FormDM->UserCode))
            lines.current().set(check + "R2", signer->name);
    };
    connect(allPassed, &QPushButton::clicked, this, [this, &lines] {
        // The right to audit is asked anew for each line, and the button does nothing without it.
        // The loop doesn't look at earlier findings before it passes a line.
        for (int i = 0; i < lines.count() && mayAudit(); ++i)
            document().passLine(lines.at(i));
    });
}
