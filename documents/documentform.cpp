#include "documents/documentform.h"

#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/numbering.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/hotkeys.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

FieldBox invoiceKindBox() {
    QList<Choice> kinds;
    for (const QString& kind : InvoiceKindList())
        kinds << Choice{QString::number(kinds.size()), kind};
    return {.field = "PJLX",
            .caption = "票据类型：",
            .kind = FieldKind::Combo,
            .name = "ComboBox_PJLX",
            .choices = kinds};
}

DocumentForm::DocumentForm(std::unique_ptr<Document> document, const DocumentLayout& layout, QWidget* parent)
    : DocumentForm(std::move(document), layout, parent, NotArranged()) {
    auto* column = new QVBoxLayout(this);
    column->addLayout(buildCommands());
    column->addWidget(header_);
    column->addLayout(lineTools_);
    column->addWidget(grid_, 1);
    column->addLayout(buildBottom());
    DocumentForm::refresh();
}

DocumentForm::DocumentForm(std::unique_ptr<Document> document, const DocumentLayout& layout, QWidget* parent,
                           NotArranged)
    : QWidget(parent), document_(std::move(document)), layout_(layout) {
    if (layout_.code.isEmpty())
        layout_.code = document_->kind.code;
    setObjectName(layout.name);
    setWindowTitle(layout.caption);
    setAttribute(Qt::WA_DeleteOnClose);
    // In this order the Tab key goes through them.
    commands_ = new CommandBar(this);
    buildNumberBox();
    header_ = new FieldForm(&document_->header, layout.header, this);
    buildLineTools();
    buildGrid();
    footer_ = new FieldForm(&document_->header, layout.footer, this);

    follow(header_);
    follow(footer_);
    followGrid();
    hotKeys_ = new HotKeys(this, layout_.code, [this](int command) { runCommand(command); });
    EnterAsTab(this, {barCode_}); // scan after scan, without a hand on the mouse
}

void DocumentForm::buildNumberBox() {
    number_ = new QLineEdit(this);
    number_->setObjectName("Edit_ID");
    number_->setMaxLength(document_->header.column("ID").width);
    number_->setFixedWidth(170);
    connect(number_, &QLineEdit::textEdited, this, [this] {
        document_->close();
        refresh();
    });
    connect(number_, &QLineEdit::editingFinished, this, &DocumentForm::leaveNumberBox);
}

QLayout* DocumentForm::buildCommands() {
    commands_->add("tbADD", "document-new", "新增[&A]", [this] { startNew(); });
    commands_->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
    commands_->add("tbDelete", "edit-delete", "删除[&D]", [this] { removeDocument(); });
    commands_->add("tbDC", "document-export", "导出[&O]", [this] { exportLines(); });
    commands_->add("tbPrint", "document-print", "打印[&P]", [this] { print(); });
    addCustomizing();
    commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });

    auto* caption = new QLabel(layout_.numberCaption, this);
    caption->setBuddy(number_);
    auto* row = new QHBoxLayout;
    row->addWidget(commands_, 1);
    row->addWidget(caption);
    row->addWidget(number_);
    return row;
}

void DocumentForm::addCustomizing() {
    commands_->add("tbSZBL", "view-table-of-contents-ltr", "表栏[&B]", [this] { EditGridLayout(grid_); });
    commands_->add("tbHotKey", "input-keyboard", "热键[&H]", [this] { hotKeys_->edit(); });
}

void DocumentForm::buildLineTools() {
    lineTools_ = new QHBoxLayout;
    balances_ = new QLabel(this);
    balances_->setObjectName("Label_YE");
    balances_->setContentsMargins(0, 0, 12, 0);
    if (!document_->lines.has("YPBM")) {
        lineTools_->addWidget(balances_, 1, Qt::AlignRight);
        return;
    }
    barCode_ = new QLineEdit(this);
    barCode_->setObjectName("Edit_Codebar");
    barCode_->setMaximumWidth(180);
    connect(barCode_, &QLineEdit::returnPressed, this, &DocumentForm::enterScan);
    auto* caption = new QLabel("药品条码：", this);
    caption->setBuddy(barCode_);
    drugName_ = new QLabel(this);

    lineTools_->addWidget(caption);
    lineTools_->addWidget(barCode_);
    lineTools_->addWidget(drugName_, 1);
    lineTools_->addWidget(balances_);
}

QPushButton* DocumentForm::addLineTool(const QString& text, const QString& name,
                                       const std::function<void()>& run) {
    auto* button = new QPushButton(text, this);
    button->setObjectName(name);
    lineTools_->insertWidget(lineTools_->count() - (barCode_ ? 0 : 1), button); // balances stay on the right
    connect(button, &QPushButton::clicked, this, [this, run] {
        if (finishEntry(this))
            perform({}, run);
        refresh();
    });
    return button;
}

void DocumentForm::buildGrid() {
    grid_ = new DataGrid(&document_->lines, layout_.columns, this);
    grid_->setObjectName("DBGridEh1");
    if (drugName_)
        grid_->setToolTip("双击－显示药品图例（片） 、库存数量");
    grid_->setFooter(layout_.countField, layout_.sums);
    LoadGridLayout(grid_, layout_.code, layout_.costColumns);
}

QLayout* DocumentForm::buildBottom() {
    audit_ = new QPushButton("审核通过(&T)", this);
    audit_->setObjectName("btOK");
    connect(audit_, &QPushButton::clicked, this, [this] { post(Posting::Audit); });
    unaudit_ = new QPushButton("取消审核(&Q)", this);
    unaudit_->setObjectName("btNotOK");
    connect(unaudit_, &QPushButton::clicked, this, [this] { post(Posting::Unaudit); });

    auditButtons_ = new QHBoxLayout;
    auditButtons_->addWidget(audit_);
    auditButtons_->addWidget(unaudit_);
    whenAudited_ << unaudit_;
    if (document_->kind.settles)
        addAuditButton("结算历程(&H)", "btJSLC",
                       [this] { ShowSettlementHistory(this, document_->head(), document_->kind.code); });
    if (document_->kind.hasVoucher)
        addAuditButton("调阅凭证(&L)", "btDYPZ", [this] {
            // It may have been made since the document was opened.
            const QString stored = "select PZH from " + document_->header.table() + " where ID = ?";
            ShowVoucher(this, FormDM->MainConnection->value(stored, {document_->number()}).toString());
        });

    auto* bottom = new QHBoxLayout;
    bottom->addWidget(footer_, 1);
    bottom->addLayout(auditButtons_);
    return bottom;
}

void DocumentForm::addAuditButton(const QString& text, const QString& name,
                                  const std::function<void()>& run) {
    auto* button = new QPushButton(text, this);
    button->setObjectName(name);
    auditButtons_->addWidget(button);
    whenAudited_ << button;
    connect(button, &QPushButton::clicked, this, [this, run] { perform({}, run); });
}

// --- what the user enters

void DocumentForm::follow(FieldForm* form) {
    form->entryRule = [this, form](Row, const QString& field, const QString& text) {
        EntryResult result;
        perform({}, [&] { result = document_->enterField(field, text, asker()); });
        refresh();
        if (!result && !text.isEmpty())
            form->focusBox(field); // to try another text
        return result;
    };
    form->changed = [this](const QString& field) {
        perform({}, [&] { document_->fieldChanged(field); });
        refresh();
    };
    form->buttonPressed = [this](const QString& field) {
        if (canEdit())
            perform({}, [&] { headerButton(field); });
        refresh();
    };
}

void DocumentForm::headerButton(const QString& field) {
    if (field != "DWBM")
        return;
    if (const auto partner = ChoosePartner(this, layout_.partners))
        document_->enterPartner(partner->code, false, asker());
}

void DocumentForm::followGrid() {
    grid_->entryRule = [this](Row line, const QString& field, const QString& text) {
        EntryResult result;
        perform({}, [&] { result = document_->enterCell(line, field, text, asker()); });
        return result;
    };
    grid_->changed = [this](Row line, const QString& field) {
        perform({}, [&] { document_->cellChanged(line, field); });
        showCurrentLine();
    };
    grid_->buttonPressed = [this](Row line, const QString& field) {
        if (!canEdit())
            return;
        perform({}, [&] { lineButton(line, field); });
        showCurrentLine();
    };
    grid_->activated = [this](Row, const QString&) { showPictures(); };
    grid_->moved = [this] { showCurrentLine(); };
    grid_->pastEnd = [this] {
        if (!canEdit())
            return;
        if (document_->kind.linesOffered) {
            focusNextChild();
            return;
        }
        const Dataset& lines = document_->lines;
        if (lines.isEmpty() || !lines.at(lines.count() - 1).isEmpty(document_->kind.lineKey))
            document_->appendLine();
        grid_->focusCell(layout_.firstCell);
    };
}

bool DocumentForm::perform(const QString& failurePrefix, const std::function<void()>& action) {
    return attemptChecked(this, failurePrefix, action,
                          [this](const CheckFailure& failure) { focusOn(failure); });
}

bool DocumentForm::performSave(const QString& failurePrefix, const std::function<void()>& action) {
    const QString wanted = document_->number();
    const bool done = perform(failurePrefix, action);
    const QString number = document_->number();
    number_->setText(number);
    refresh();
    if (!number.isEmpty() && number != wanted)
        MsgBox(this, QString("单号[%1]已被使用，本单已改用单号[%2]！").arg(wanted, number), "提示：",
               QMessageBox::Information);
    return done;
}

void DocumentForm::focusOn(const CheckFailure& failure) {
    if (failure.field.isEmpty())
        return;
    if (failure.line < 0 && header_->box(failure.field)) {
        header_->focusBox(failure.field);
    } else if (failure.line < 0 && footer_->box(failure.field)) {
        footer_->focusBox(failure.field);
    } else {
        if (canEdit())
            document_->ensureLine();
        if (failure.line >= 0 && failure.line < document_->lines.count())
            document_->lines.setCurrent(document_->lines.at(failure.line));
        grid_->focusCell(failure.field);
    }
}

void DocumentForm::refresh() {
    const bool editable = canEdit();
    header_->setEditable(editable);
    footer_->setEditable(editable);
    if (header_->box("RQ"))
        header_->setReadOnly("RQ", FormDM->DocDateLocked());
    grid_->setReadOnly(!editable);
    if (barCode_)
        barCode_->setEnabled(editable);
    if (audit_)
        audit_->setEnabled(mayAudit());
    for (QPushButton* button : std::as_const(whenAudited_))
        button->setEnabled(document_->isAudited());
    loadDepartmentLists();
    showCurrentLine();
    showBalances();
}

void DocumentForm::loadDepartmentLists() {
    const QString department = document_->isOpen() ? document_->head().text("BMBM") : listsOf_;
    if (department == listsOf_)
        return;
    listsOf_ = department;
    if (header_->box("JBRBM"))
        header_->setChoices("JBRBM", choicesOf(LoadEmployeeList(department, layout_.posts)));
    if (header_->box("CKBM"))
        header_->setChoices("CKBM", choicesOf(LoadStorehouseList(document_->stockDepartment())));
}

// Read again for another partner and after a posting.
void DocumentForm::showBalances() {
    static const QHash<QString, QString> captions = {{"YUFYE", "预付余额"},  {"YINSYE", "应收余额"},
                                                     {"YINFYE", "应付余额"}, {"YUSYE", "预收余额"},
                                                     {"LJJF", "累计积分"},   {"SYJF", "剩余积分"}};
    const RowView header = std::as_const(*document_).head();
    const QString shown =
        header && !layout_.balances.isEmpty() ? header.text("DWBM") + header.text("SH") : QString();
    if (shown == balancesOf_)
        return;
    balancesOf_ = shown;
    QStringList texts;
    if (header) {
        const Dataset found = FormDM->MainConnection->select("select " + layout_.balances.join(", ") +
                                                                 " from BM_WLDW where BM = ?",
                                                             {header.value("DWBM")}, "BM_WLDW");
        for (const QString& field : std::as_const(layout_.balances))
            if (!found.isEmpty() && found.at(0).number(field) != 0)
                texts << captions[field] + "：" + FormatNumber(2, found.at(0).number(field));
    }
    balances_->setText(texts.join("　"));
}

void DocumentForm::showCurrentLine() {
    if (!drugName_)
        return;
    const RowView line = document_->lines.current();
    drugName_->setText(line ? line.text("YPMC") : QString());
}

// --- which document

void DocumentForm::showDocument(const QString& number) {
    number_->setText(number);
    const bool opened = perform({}, [&] {
        const WaitCursor wait;
        document_->open(number);
    });
    if (!opened) {
        document_->close();
        number_->clear();
    }
    refresh();
    if (document_->isNew())
        beginEntry();
}

void DocumentForm::leaveNumberBox() {
    if (document_->isOpen() || number_->text().isEmpty())
        return;
    const QSignalBlocker once(number_); // a refusal takes the focus from the box, which is left again then
    showDocument(number_->text());
}

void DocumentForm::startNew() {
    perform({}, [&] { document_->startNew(); });
    number_->setText(document_->number());
    refresh();
    if (document_->isOpen())
        beginEntry();
}

void DocumentForm::beginEntry() {
    grid_->focusCell(layout_.firstCell);
}

void DocumentForm::browse(bool back) {
    perform({}, [&] {
        const QString found =
            BrowseDocument(document_->kind.code, number_->text(), back ? Browse::Prior : Browse::Next);
        if (found == number_->text())
            throw Failure("不好意思，前面已经没有单据了！");
        showDocument(found);
    });
}

// --- what is done with it

void DocumentForm::save() {
    if (canEdit() && performSave("保存失败！", [&] { document_->save(SaveMode::Button); }))
        MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}

void DocumentForm::pressAudit() {
    audit_->click();
}
void DocumentForm::pressUnaudit() {
    unaudit_->click();
}

void DocumentForm::post(Posting posting) {
    if (!finishEntry(this) ||
        LacksDocumentRight(this, document_->kind.code, posting == Posting::Audit ? "OK" : "Not OK"))
        return;
    const QString action = actionText(posting);
    bool posted = false;
    performSave(action + "失败！", [&] {
        const WaitCursor wait;
        posted = document_->post(posting, asker());
    });
    if (!posted)
        return;
    grid_->setFocus(); // the pressed button is disabled now
    if (FormDM->ShowSuccessMessage)
        MsgBox(this, action + "成功！", "提示：", QMessageBox::Information);
}

void DocumentForm::enterDiscount() {
    const Row header = document_->head();
    const auto typed =
        InputValue(this, "整单折扣", "请输入整单折扣：", FormatNumber(2, header.number("ZDZK")));
    if (!typed)
        return;
    bool isNumber = false;
    const double discount = typed->toDouble(&isNumber);
    header.set("ZDZK", isNumber ? RoundMoney(discount) : 100);
    perform({}, [this] { document_->fieldChanged("ZDZK"); });
    refresh();
}

void DocumentForm::focusAudit() {
    if (audit_->isEnabled())
        audit_->setFocus();
}

void DocumentForm::removeDocument() {
    if (!document_->isOpen() || LacksDocumentRight(this, document_->kind.code, "Delete") ||
        WarnIf(this, document_->isAudited(), "该单已审核通过，不能删除！") ||
        !Confirm(this, "您确信要删除该单吗?"))
        return;
    if (!perform("删除失败！", [&] { document_->remove(); }))
        return;
    number_->clear();
    refresh();
    MsgBox(this, "删除成功！", "提示：", QMessageBox::Information);
}

void DocumentForm::exportLines() {
    if (!document_->isOpen() || LacksDocumentRight(this, document_->kind.code, "Export") ||
        !performSave("保存失败！", [&] { document_->save(SaveMode::BeforeOutput); }))
        return;
    ExportToExcel(this, *grid_, FormDM->CompanyName + layout_.caption);
}

Report DocumentForm::report() {
    Report report{.title = layout_.caption,
                  .header = document_->header,
                  .lines = document_->lines,
                  .costColumns = layout_.costColumns};
    report.amount = document_->head().number(layout_.amountField);
    completeReport(report);
    return report;
}

void DocumentForm::print() {
    if (!document_->isOpen() || LacksDocumentRight(this, document_->kind.code, "Print") ||
        !performSave("保存失败！", [&] { document_->save(SaveMode::BeforeOutput); }))
        return;
    perform("打印失败！", [&] {
        if (printNow())
            MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
    });
}

bool DocumentForm::printNow() {
    return printReport(this, GetDocumentPrintFormat(layout_.code), report());
}

void DocumentForm::designPrint() {
    perform({}, [&] {
        const Report open = document_->isOpen() ? report() : Report();
        DesignPrintFormat(this, "DJ", layout_.code, document_->isOpen() ? &open : nullptr);
    });
}

void DocumentForm::deleteLine() {
    if (!canEdit())
        return;
    perform({}, [&] { document_->removeLine(document_->lines.current()); });
    document_->ensureLine();
    showCurrentLine();
}

void DocumentForm::showPictures() {
    if (const RowView line = document_->lines.current(); line && drugName_)
        ShowDrugPictures(this, line.text("YPBM"), document_->stockDepartment());
}

void DocumentForm::enterScan() {
    const QString text = barCode_->text().trimmed();
    if (text.isEmpty()) {
        // Later, or the key that is still on its way would move on from there.
        QTimer::singleShot(0, this, [this] { leaveScanBox(); });
        return;
    }
    if (canEdit())
        perform({}, [&] { document_->enterScan(text, asker()); });
    barCode_->clear();
    refresh();
}

void DocumentForm::leaveScanBox() {
    focusNextChild();
}

void DocumentForm::enterPickedDrugs(const QStringList& drugs) {
    for (qsizetype i = 0; i < drugs.size(); ++i) {
        if (i > 0 && !document_->lines.current().isEmpty("YPBM"))
            document_->appendLine();
        // A refused drug keeps none of the others out.
        perform({}, [&] { document_->enterDrug(drugs[i], DrugEntry::Picked, asker()); });
    }
}

void DocumentForm::runCommand(int command) {
    switch (command) {
    case 101:
        number_->setFocus();
        return number_->selectAll();
    case 421:
        return designPrint();
    case 701:
    case 702:
        return browse(command == 701);
    }
    if (!document_->isOpen())
        return;
    switch (command) {
    case 404:
        return showPictures();
    case 409:
        return SearchInDocument(this, document_->lines);
    case 501:
        return pressAudit();
    case 502:
        return pressUnaudit();
    }
    if (!canEdit())
        return;
    switch (command) {
    case 301:
        return barCode_->setFocus();
    case 361:
        return grid_->focusCell(layout_.firstCell);
    case 401:
        return header_->pressButton("DWBM");
    case 801:
        return deleteLine();
    }
    goToField(command);
}

// The box of the header, or the cell of the line with its picker, that a hot key stands for.
void DocumentForm::goToField(int command) {
    static const QHash<int, QString> boxes = {
        {102, "RQ"}, {111, "BMBM"}, {121, "DWBM"}, {151, "BMBM"}, {161, "JBRBM"},  {162, "JBRBM"},
        {171, "LX"}, {181, "FKQX"}, {182, "SKQX"}, {191, "PJLX"}, {192, "PJHM"},   {311, "TJE"},
        {312, "SK"}, {322, "XJS"},  {331, "ZJE"},  {332, "ZJE"},  {341, "JSFSBM"}, {352, "BZ"}};
    static const QHash<int, QString> cells = {{402, "YPBM"}, {403, "SCPH"}, {405, "SL"}};
    if (const QString field = boxes.value(command); !field.isEmpty()) {
        (header_->box(field) ? header_ : footer_)->focusBox(field);
    } else if (const QString field = cells.value(command); !field.isEmpty()) {
        grid_->focusCell(field);
        grid_->pressButton();
    }
}

void DocumentForm::closeEvent(QCloseEvent* event) {
    finishEntry(this); // what is being typed is a change, too
    if (document_->hasUnsavedChanges() && !Confirm(this, "数据还没有保存，您确信要退出吗？"))
        event->ignore();
    else
        event->accept();
}
