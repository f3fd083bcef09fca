/*
 * A dialog collects the supervision codes of one document line by scanning, typing or picking from
 * stock. Each new code passes through enter, which checks it, appends it to the caller's dataset
 * and rebuilds the grid's own copy of this line's codes. For incoming goods a bridge is asked for
 * batch and dates, which wait in the dialog until it closes. The two functions at the end run the
 * dialog and must then call completeLine, which carries the result over to the line.
 */
#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "documents/goods/packs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/search.h"
#include "masterdata/lookup/supervision.h"
#include "masterdata/pickers/picker.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

// The codes of one line. Each scan counts at once: closing the window, however it is done, loses none.
class SupervisionCodes : public QDialog {
public:
    // The dialog keeps a reference to codes, which must outlive it and may hold the codes of other
    // lines as well. With an audited header the window is for reading: the scan field is hidden,
    // and the buttons for choosing and deleting aren't made.
    SupervisionCodes(QWidget* owner, const QString& name, const QString& kind, const RowView& header,
                     const Row& line, Dataset& codes, bool incoming)
        : QDialog(owner), kind_(kind), header_(header), line_(line), codes_(codes), incoming_(incoming) {
        setObjectName(name);
        const bool audited = header.flag("SH");
        setWindowTitle(audited ? "[电子监管码]阅览窗口" : "[电子监管码]输入窗口");
        shown_ = Dataset({codes.column("CODE"), codes.column("SCPH"), codes.column("SJ")});

        auto* drug =
            new QLabel(QString("%1  %2  %3").arg(line.text("YPBM"), line.text("YPMC"), line.text("YPGG")));
        scan_ = new QLineEdit;
        scan_->setObjectName("Edit1");
        scan_->setMaxLength(20);
        scan_->setPlaceholderText("扫描或输入监管码，按回车键");
        scan_->setVisible(!audited);
        // The field is cleared before the code is judged, so a refused code isn't left in front of
        // the next scan.
        connect(scan_, &QLineEdit::returnPressed, this, [this] {
            const QString code = scan_->text().trimmed();
            scan_->clear();
            if (!code.isEmpty())
                attempt(this, {}, [&] { enter(code); });
        });
        grid_ = new DataGrid(&shown_, {{.field = "CODE", .width = 190},
                                       {.field = "SCPH", .width = 110},
                                       {.field = "SJ", .width = 150, .kind = CellKind::Moment}});
        grid_->setObjectName("DBGridEh1");
        grid_->setMultiSelect(true);
        // While codes can be entered, a click into the grid must not take the focus, or the next
        // scan would miss the scan field.
        if (!audited)
            grid_->setFocusPolicy(Qt::NoFocus);
        grid_->setFooter("CODE", {});

        auto* buttons = new QHBoxLayout;
        const auto button = [&](const char* name, const QString& text, const std::function<void()>& run) {
            QPushButton* made = addButton(buttons, name, text, run);
            made->setAutoDefault(false);        // a scanner ends each code with Enter
            made->setFocusPolicy(Qt::TabFocus); // and goes on after a click
        };
        if (!audited && !incoming)
            button("btStock", "从库存中选择[&S]", [this] { chooseFromStock(); });
        if (!audited)
            button("btDelete", "删除[&D]", [this] { removeSelected(); });
        buttons->addStretch();
        button("btClose", "关闭[&C]", [this] { accept(); });

        auto* layout = new QVBoxLayout(this);
        layout->addWidget(drug);
        layout->addWidget(scan_);
        layout->addWidget(grid_, 1);
        layout->addLayout(buttons);
        resize(sizeHint().width(), 440);
        scan_->setFocus();
        showCodes();
        // Counted after the first filling, as completeLine compares the final count with it.
        before_ = shown_.count();
    }

    // What the codes say about an incoming line.
    void completeLine() {
        if (header_.flag("SH"))
            return;
        // A line without codes loses its UID, whether goods come in or go out. Quantity, batch and
        // dates stay as they are.
        if (shown_.isEmpty()) {
            line_.set("UID", "");
            return;
        }
        if (!incoming_)
            return;
        // Opened with 3 codes and closed with 5, the line gets a quantity of 5.
        if (shown_.count() != before_) // who has only looked changes nothing
            line_.set("SL", shown_.count());
        if (!batch_.batch.isEmpty())
            line_.set("SCPH", batch_.batch);
        if (batch_.produced.isValid())
            line_.set("SCRQ", batch_.produced);
        if (batch_.expires.isValid())
            line_.set("YXQZ", batch_.expires);
    }

    QString dataType;

private:
    // The column decides, not its content: a header that has DCBMBM is judged by it even when it
    // is empty.
    QString department() const { return header_.text(header_.has("DCBMBM") ? "DCBMBM" : "BMBM"); }

    // Rebuilds the grid's rows from codes_. A line without UID shows none, so codes with an empty
    // UID aren't taken for its own.
    void showCodes() {
        shown_.close();
        for (int i = 0; i < codes_.count(); ++i)
            if (const RowView code = codes_.at(i);
                !line_.isEmpty("UID") && code.text("UID") == line_.text("UID"))
                shown_.append().copyFrom(code);
        if (!shown_.isEmpty())
            shown_.setCurrent(shown_.at(shown_.count() - 1));
    }

    // The checks throw before anything is appended, so a refused code leaves the datasets as they
    // were. A duplicate is looked for in all of codes_, whichever line has it, and the bridge
    // comes last.
    void enter(const QString& code) {
        if (!IsSupervisionCode(code))
            throw Failure("电子监管码应是以8开头的20位或以1开头的16位数字！");
        if (codes_.find({{"CODE", code}}))
            throw Failure("该电子监管码重复(已扫过)！");
        requirePack(*FormDM->MainConnection, code, incoming_, OwningDeptCode(department()), kind_);
        requireOwn(code);
        QString batch = line_.text("SCPH");
        if (incoming_) {
            const BridgeBatch found = askBridge(code);
            // Compared with the batch of the first code shown, not with the one typed in the line,
            // which completeLine will replace. For the first code there is nothing to compare yet.
            requireBatch(found.batch, shown_.isEmpty() ? QString() : shown_.at(0).text("SCPH"));
            if (!found.batch.isEmpty()) {
                batch_ = found;
                batch = found.batch;
            }
        }
        AppendSupervisionCode(header_, line_, codes_, kind_, code, incoming_ ? "1" : "2").set("SCPH", batch);
        showCodes();
    }

    // An empty batch on either side passes, and case doesn't count: a12 and A12 are one batch.
    static void requireBatch(const QString& batch, const QString& ofLine) {
        if (!batch.isEmpty() && !ofLine.isEmpty() && batch.compare(ofLine, Qt::CaseInsensitive) != 0)
            throw Failure(
                QString("该药品的生产批号是[%1]，与本行的[%2]不同，请另起一行！").arg(batch, ofLine));
    }

    // The wrong box is easily taken from the shelf. What it is, a pack's way so far tells, or its product.
    void requireOwn(const QString& code) {
        // The latest audited movement of this code gives both drug and batch. Without one, the
        // search among the drugs gives a product at most, so the batch is compared only in the
        // first case.
        const Dataset known = FormDM->MainConnection->select(
            "select Y.BM, Y.MC, C.SCPH from JG_JGDTB C join BM_YP Y on Y.BM = "
            "C.YPBM where C.CODE = ? and C.SH = 'T' order by C.SJ desc limit 1",
            {code}, "JG_JGDTB");
        const Dataset drugs =
            known.isEmpty() ? FindDrugs(code, {.by = DrugSearch::SupervisionCode, .disabled = true}) : known;
        // Several drugs may fit the code; it is enough that the line's own is among them. A code
        // for which nothing is found passes.
        if (!drugs.isEmpty() && !drugs.find({{"BM", line_.value("YPBM")}}))
            throw Failure("该电子监管码是[" + drugs.at(0).text("MC") + "]的，不是本行药品的！");
        if (!known.isEmpty())
            requireBatch(known.at(0).text("SCPH"), line_.text("SCPH"));
    }

    // A bridge that didn't answer once isn't waited for again at each scan.
    BridgeBatch askBridge(const QString& code) {
        BridgeBatch found;
        // Once the bridge has been silent, the flag stays off as long as this window lives. Later
        // scans then get an empty batch at once, and enter uses the line's.
        if (bridgeAnswers_)
            attempt(this, {}, [&] {
                try {
                    found = BridgeGetBatchInfo(code, dataType).value_or(found);
                } catch (const BridgeSilent&) {
                    bridgeAnswers_ = false;
                    throw;
                }
            });
        return found;
    }

    void removeSelected() {
        // The selected rows are copies in shown_. Their originals are found by CODE, which enter
        // keeps from being added twice.
        for (const Row& row : grid_->selectedRows())
            if (const Row code = codes_.find({{"CODE", row.value("CODE")}}))
                codes_.remove(code);
        showCodes();
        scan_->setFocus();
    }

    void chooseFromStock() {
        // A code that came in, went out and came in again counts 1 - 1 + 1 = 1 and is offered; one
        // that came in and went out counts 0 and is not.
        PickerList list{.name = "TFormChoiceJGBM",
                        .caption = "库存中的[电子监管码]",
                        .columns = {{.field = "CODE", .width = 200},
                                    {.field = "SJ", .caption = "入库时间", .width = 150}},
                        .prompt = "电子监管码",
                        .key = "CODE",
                        .several = true};
        // In stock is what came in more often than it went out.
        list.all = FormDM->MainConnection->select(
            "select CODE, max(SJ) as SJ from JG_JGDTB where YPBM = ? and SCPH = ? and BMBM in (?, ?) and SH "
            "= 'T' "
            "group by CODE having sum(case when ZT = 2 then -1 else 1 end) > 0 order by CODE",
            {line_.value("YPBM"), line_.value("SCPH"), department(), OwningDeptCode(department())},
            "JG_JGDTB");
        // Backwards, because a removal moves up the rows behind it. Codes already entered for
        // whichever line aren't offered again.
        for (int i = list.all.count() - 1; i >= 0; --i)
            if (codes_.find({{"CODE", list.all.at(i).value("CODE")}}))
                list.all.remove(list.all.at(i));
        Picker picker(this, std::move(list));
        // A refused code ends the loop; those entered before it stay.
        if (picker.choose())
            for (const QString& code : picker.keys())
                enter(code);
    }

    const QString kind_;
    const RowView header_;
    const Row line_;
    Dataset& codes_;
    const bool incoming_;
    Dataset shown_;
    qsizetype before_ = 0; // codes, when it was opened
    // The last answer that named a batch, read by completeLine after the window has closed.
    BridgeBatch batch_;
    bool bridgeAnswers_ = true;
    QLineEdit* scan_;
    DataGrid* grid_;
};

} // namespace

void InputSupervisionCodesIn(QWidget* owner, const QString& kind, const QString& dataType,
                             const RowView& header, const Row& line, Dataset& codes) {
    SupervisionCodes dialog(owner, "TFormInputJGBM1", kind, header, line, codes, true);
    // Set before the dialog runs, since the first scan already passes it to the bridge.
    dialog.dataType = dataType;
    runDialog(dialog);
    dialog.completeLine();
}

void InputSupervisionCodesOut(QWidget* owner, const QString& kind, const RowView& header, const Row& line,
                              Dataset& codes) {
    // No dataType is needed, as the bridge is asked for incoming goods only. For the same reason
    // completeLine does no more here than clear the UID of a line left without codes.
    SupervisionCodes dialog(owner, "TFormInputJGBM2", kind, header, line, codes, false);
    runDialog(dialog);
    dialog.completeLine();
}
