/*
 * Edits voucher templates in two grids side by side, the templates on the left and the current
 * one's lines on the right. Both work on templates_, which keeps everything in memory until
 * save(). Moving in the left grid calls showLines(), which filters the right one; typed entries
 * pass through a grid's entryRule before they reach the row. The exit button, Escape and closing
 * the window end in reject(), which asks about unsaved changes.
 */
#include "ledger/books/vouchertemplateform.h"

#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "ledger/books/voucher.h"
#include "ledger/books/vouchers.h"

#include <QBoxLayout>
#include <QSplitter>

TFormZW_JzpzMB::TFormZW_JzpzMB(QWidget* parent) : QDialog(parent) {
    setObjectName("TFormZW_JzpzMB");
    setWindowTitle("记帐凭证模板管理");
    auto* halves = new QSplitter;
    // Until these two calls names_ and lines_ point nowhere, so no step that uses the grids may
    // come earlier.
    halves->addWidget(makeTemplates());
    halves->addWidget(makeLines());
    halves->setSizes({470, 680});
    auto* column = new QVBoxLayout(this);
    column->addWidget(makeCommands());
    column->addWidget(halves, 1);
    resize(1180, 560);
}

QWidget* TFormZW_JzpzMB::makeCommands() {
    auto* commands = new CommandBar(this);
    commands->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
    commands->add("tbAdd", "list-add", "增加[&A]", [this] { addTemplate(); });
    commands->add("tbDelete", "list-remove", "删除[&D]", [this] { removeTemplate(); });
    commands->addSeparator();
    commands->add("tbAddLine", "list-add", "增加行[&I]", [this] { addLine(); });
    commands->add("tbDeleteLine", "list-remove", "删除行[&R]",
                  [this] { templates_.lines.remove(templates_.lines.current()); });
    commands->addSeparator();
    commands->add("tbExit", "application-exit", "退出[&E]", [this] { reject(); });
    return commands;
}

QWidget* TFormZW_JzpzMB::makeTemplates() {
    names_ = new DataGrid(&templates_.rows,
                          {{.field = "BM", .width = 80, .editable = true},
                           {.field = "MC", .width = 160, .editable = true},
                           {.field = "ZY", .width = 150, .editable = true, .button = CellButton::WhenCurrent},
                           {.field = "QY_FLAG", .width = 50, .editable = true, .kind = CellKind::Check}});
    names_->setObjectName("DBGridEh1");
    names_->moved = [this] { templates_.showLines(); };
    names_->pastEnd = [this] { addTemplate(); };
    // What is returned goes into the cell. A new BM has to pass through enterCode(), which also
    // moves the lines; written straight into the row it would leave them under the old code.
    names_->entryRule = [this](Row, const QString& field, const QString& text) -> EntryResult {
        WindowAsker asker(this);
        return field == "ZY" ? enterSummary(text, asker) : field == "BM" ? templates_.enterCode(text) : text;
    };
    names_->buttonPressed = [this](Row row, const QString&) {
        // An empty name means that nothing was picked: the old ZY stays.
        if (const QString summary = WindowAsker(this).pickName("摘要", "BM_ZY", {}); !summary.isEmpty())
            row.set("ZY", summary);
    };
    return names_;
}

QWidget* TFormZW_JzpzMB::makeLines() {
    lines_ = new DataGrid(&templates_.lines, {{.field = "KMBM",
                                               .width = 130,
                                               .editable = true,
                                               .button = CellButton::WhenCurrent,
                                               .asksWhenLeft = true},
                                              {.field = "KMQC", .width = 290},
                                              {.field = "JFJE", .width = 110, .editable = true},
                                              {.field = "DFJE", .width = 110, .editable = true}});
    lines_->setObjectName("DBGridEh2");
    lines_->setToolTip("双击 = > 选择科目");
    lines_->pastEnd = [this] { addLine(); };
    lines_->beginsRow = "KMBM";
    // An account fills more of the line than its own cell, so takeAccount() runs first and the
    // cell then gets the account's code. When no account comes of the text, the line is left
    // untouched.
    lines_->entryRule = [this](Row line, const QString& field, const QString& text) -> EntryResult {
        if (field != "KMBM")
            return text;
        WindowAsker asker(this);
        const auto account = enterAccount(text, asker);
        if (!account)
            return refused;
        takeAccount(line, *account);
        return account->code();
    };
    const auto pick = [this](Row line, const QString&) {
        if (const auto account = WindowAsker(this).pickAccount())
            takeAccount(line, *account);
    };
    lines_->buttonPressed = pick;
    lines_->activated = pick;
    return lines_;
}

// Without an item: that is chosen for each voucher.
void TFormZW_JzpzMB::takeAccount(const Row& line, const Account& account) {
    // With an empty auxiliary and no item, setAccount() writes just the path and the name.
    setAccount(line, {account.path, account.fullName, {}});
}

void TFormZW_JzpzMB::addTemplate() {
    templates_.rows.setCurrent(templates_.append());
    // The lines grid would otherwise still show those of the template before.
    templates_.showLines();
    names_->focusCell("MC");
}

void TFormZW_JzpzMB::removeTemplate() {
    if (templates_.rows.current() && Confirm(this, "您确信要删除当前行模板吗?"))
        templates_.removeTemplate();
}

void TFormZW_JzpzMB::addLine() {
    templates_.appendLine();
    lines_->focusCell("KMBM");
}

// Saving is tried only when check() found nothing wrong. VoucherTemplates::complete() moves the
// filter from template to template, hence showLines() afterwards. It also drops lines without
// KMBM, so the former line is made current again only if it is still there.
void TFormZW_JzpzMB::save() {
    const RowView line = templates_.lines.current();
    const bool isRight = attempt(this, {}, [this] { templates_.check(); });
    const bool isSaved = isRight && attempt(this, "保存失败！", [this] { templates_.save(); });
    templates_.showLines();
    if (line && templates_.lines.positionOf(line) >= 0)
        templates_.lines.setCurrent(line);
    if (isSaved)
        MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}

void TFormZW_JzpzMB::reject() {
    // Ends an entry still open in a cell, so that it counts as a change below.
    finishSilently(this);
    const bool isChanged = templates_.rows.hasChanges() || templates_.lines.hasChanges();
    if (!isChanged || Confirm(this, "数据还没有保存，您确信要退出吗？"))
        QDialog::reject();
}
