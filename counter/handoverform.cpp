/*
 * Closes a cashier's shift and passes the till to a colleague. The dialog shows the figures held
 * in shift_, takes the receiver, his password and the cash, and handOver() checks them before
 * shift_ carries out the change. From then on the inputs are locked and the printout is available,
 * and leaving the dialog goes through done(), which lets the receiver in. The head, the grids and
 * the cash fields are bound directly to the data of shift_, so they show and change what is handed
 * over.
 */
#include "counter/handoverform.h"

#include "core/print/printing.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/names.h"
#include "core/rules/periods.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "counter/heldsales.h"
#include "counter/shiftlists.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/lists.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QShortcut>

namespace {

// Lists the sales staff of the user's department without himself, since nobody hands over to
// himself. The code is the value of each choice, and handOver() uses it for the password and the
// lookup.
QList<Choice> successors() {
    QList<Choice> successors;
    const Dataset staff = LoadEmployeeList(FormDM->UserDeptCode, "销售岗");
    for (int i = 0; i < staff.count(); ++i)
        if (const QString code = staff.at(i).text("BM"); code != FormDM->UserCode)
            successors << Choice{code, code + " " + staff.at(i).text("MC")};
    return successors;
}

Report reportOf(const Shift& shift) {
    Report report{.title = "交(接)班单", .header = shift.handover, .lines = shift.figures.settlement};
    // Answers the names in a print format by what they contain, ignoring case. The table is
    // searched first, so a name with both QXJE and SJJE gives QXJE. The captures are by value, so
    // the function holds no reference to the shift passed in.
    report.value = [head = shift.handover, lines = shift.figures.settlement](
                       const QString& name, const RowView& line) -> std::optional<QVariant> {
        // What a name contains, in this order.
        static const QList<std::pair<QString, QString>> fields = {
            {"JBR", "JBR"},     {"GBR", "GBR"},    {"KDSL", "SL1"},    {"TDSL", "SL2"},    {"CZSL", "SL3"},
            {"BBSK", "XJ1"},    {"BBTK", "XJ2"},   {"BBCZ", "XJ3"},    {"CSJE", "CSJE"},   {"QXJE", "QXJE"},
            {"YYJE", "YYJE"},   {"BBYE", "BBYE"},  {"YJS_JB", "YJS1"}, {"EJS_JB", "EJS1"}, {"WJS_JB", "WJS1"},
            {"TJE_JB", "TJE1"}, {"ZZK_JB", "ZZK1"}};
        const RowView handover = head.at(0);
        for (const auto& [part, field] : fields)
            if (name.contains(part, Qt::CaseInsensitive))
                return handover.value(field);
        // Cash total less what stays in the till: with a QXJE of 500 and a BBYE of 200, 300 is
        // printed.
        if (name.contains("SJJE", Qt::CaseInsensitive)) // to be handed in
            return handover.number("QXJE") - handover.number("BBYE");
        if (name.contains("SKHJ", Qt::CaseInsensitive))
            return lines.sum("YE");
        // These two need a line of the settlement; asked without one, they fall through to the
        // empty answer, as unknown names do.
        if (name.contains("JSFS_JB", Qt::CaseInsensitive) && line)
            return line.value("MC");
        if (name.contains("JSJE_JB", Qt::CaseInsensitive) && line)
            return line.value("YE");
        return {};
    };
    return report;
}

// The shift began when somebody handed over to him, or when he did so last, unless he had sold before.
QString sinceWhen() {
    Database& database = *FormDM->MainConnection;
    const Condition taken = takenBy(FormDM->UserCode);
    // The earliest of his documents that doesn't belong to a handover yet; an empty ID_JBD marks
    // those.
    const QVariant first =
        database.value("select min(Z.RQ) from XSD_ZB Z where Z.ID_JBD = '' and " + taken.sql, taken.values);
    QVariant start = database.value("select max(SJ) from JBD_ZB where GBR = ? or JBR = ?",
                                    {FormDM->UserName, FormDM->UserName});
    // The earlier time counts. With a last handover at 14:00 and an open document from 13:40, the
    // shift begins at 13:40; with no open document it begins at 14:00. If both are null, the title
    // gets no time at all.
    if (start.isNull() || (!first.isNull() && first.toDateTime() < start.toDateTime()))
        start = first;
    return start.isNull() ? QString() : "（自 " + start.toDateTime().toString("MM-dd HH:mm") + "）";
}

} // namespace

TFormXS_JBD::TFormXS_JBD(QWidget* owner, const QString& program) : QDialog(owner), program_(program) {
    setWindowTitle("交(接)班单-" + FormDM->UserName);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(makeHead());
    layout->addLayout(makeFigures(), 1);
    // The line appears only if there are such payments, and tells the cashier why the figures
    // above don't contain them.
    if (const QString unfinished = unfinishedPayments(true); !unfinished.isEmpty())
        layout->addWidget(new QLabel(unfinished + "，不在以上金额中。"));
    layout->addWidget(cash_ = makeCash());
    layout->addLayout(makeButtons());
    setFixedSize(820, 560);
    EnterAsTab(this);
    connect(new QShortcut(Qt::Key_F8, this), &QShortcut::activated, this,
            [this] { attempt(this, "弹出钱箱失败！", [] { OpenCashDrawer(); }); });
    receiver_->setFocus();
}

// --- layout

FieldForm* TFormXS_JBD::makeHead() {
    // The receiver and the password have no field in the handover record; handOver() reads them
    // from these widgets.
    receiver_ = new ChoiceBox;
    receiver_->setObjectName("DBLookupComboboxEh_GBR");
    receiver_->setChoices(successors());
    password_ = new QLineEdit;
    password_->setObjectName("Edit_Password");
    password_->setEchoMode(QLineEdit::Password);
    return new FieldForm(&shift_.handover, {{{.caption = "接班人：", .widget = receiver_},
                                             {.caption = "密码：", .widget = password_},
                                             {.field = "ID", .caption = "单号：", .readOnly = true},
                                             {.field = "RQ", .caption = "日期：", .readOnly = true}}});
}

QLayout* TFormXS_JBD::makeFigures() {
    auto* documents = new DataGrid(&shift_.figures.documents, {{.field = "MC", .width = 110},
                                                               {.field = "SL", .width = 80, .decimals = 0},
                                                               {.field = "SXJ", .width = 82},
                                                               {.field = "TXJ", .width = 82},
                                                               {.field = "YJS", .width = 82},
                                                               {.field = "EJS", .width = 82},
                                                               {.field = "WJS", .width = 82},
                                                               {.field = "TJE", .width = 82},
                                                               {.field = "ZZK", .width = 82}});
    documents->setObjectName("DBGridEh1");
    documents->setFixedHeight(4 * documents->fontMetrics().height() + 20);
    auto* settlement = new DataGrid(&shift_.figures.settlement, {{.field = "BM", .width = 80},
                                                                 {.field = "MC", .width = 250},
                                                                 {.field = "SK", .width = 140},
                                                                 {.field = "TK", .width = 140},
                                                                 {.field = "YE", .width = 140}});
    settlement->setObjectName("DBGridEh2");
    settlement->setFooter("MC", {"SK", "TK", "YE"});
    auto* figures = new QVBoxLayout;
    // The start of the shift is looked up once, while the dialog is built, and stays in the title.
    for (const auto& [title, grid] :
         {std::pair("开单情况" + sinceWhen(), documents), {"结算情况", settlement}}) {
        grid->setReadOnly(true);
        grid->setSortable(false);             // what is handed over is compared with what stands here
        grid->setFocusPolicy(Qt::ClickFocus); // Enter goes from the password to the cash
        figures->addWidget(new QLabel(title));
        figures->addWidget(grid);
    }
    return figures;
}

FieldForm* TFormXS_JBD::makeCash() {
    // The initial cash can be typed only where the shift takes it. Of the fields that can be
    // edited, CSJE alone calls cashChanged(), as the cash kept back and the remark don't alter the
    // total.
    auto* cash =
        new FieldForm(&shift_.handover,
                      {{{.field = "CSJE", .caption = "初始现金：", .readOnly = !shift_.takesInitialCash()},
                        {.field = "YYJE", .caption = "营业现金：", .readOnly = true},
                        {.field = "QXJE", .caption = "现金合计：", .readOnly = true},
                        {.field = "BBYE", .caption = "留存现金："}},
                       {{.field = "BZ", .caption = "备注：", .span = 4}}});
    cash->changed = [this](const QString& field) {
        if (field == "CSJE")
            shift_.cashChanged();
    };
    return cash;
}

QLayout* TFormXS_JBD::makeButtons() {
    auto* first = new QHBoxLayout;
    printAtOnce_ = new QCheckBox("点击[确认交班]时直接打印交(接)班单");
    printAtOnce_->setObjectName("CheckBox1");
    printAtOnce_->setChecked(true);
    first->addWidget(printAtOnce_);
    first->addStretch();
    first->addWidget(new QLabel("(F8-弹出钱箱)"));
    handOver_ = addButton(first, "btJB", "确认交班(&J)", [this] { handOver(); });
    print_ = addButton(first, "btPrint", "打印交(接)班单(&P)", [this] { print(); });
    // There is no handover to print yet; handOver() enables the button. The format can be designed
    // before that.
    print_->setEnabled(false);

    auto* second = new QHBoxLayout;
    addButton(second, "btJBJL", "交(接)班记录(&L)", [this] {
        if (!LacksRight(this, "POS_SEE_JJBJL"))
            showHandovers(this);
    });
    addButton(second, "btDJMX", "单据明细表(&D)", [this] { openList(showShiftDocuments); });
    addButton(second, "btYPMX", "药品明细表(&S)", [this] { openList(showShiftDrugs); });
    addButton(second, "btSCGD", "删除挂单(&X)", [this] { deleteHeld(); });
    addButton(second, "btGS", "格式(&G)", [this] { design(); });
    second->addStretch();
    addExitButton(second, "btTC", "退出(&E)", [this] { close(); });

    auto* buttons = new QVBoxLayout;
    buttons->addLayout(first);
    buttons->addLayout(second);
    return buttons;
}

// --- commands

void TFormXS_JBD::openList(void (*show)(QWidget* owner)) {
    const QString refusal = tillRefusal("QT_XSMX", "销售明细");
    if (!WarnIf(this, !refusal.isEmpty(), refusal))
        show(this);
}

// Checks from the cheapest to the final: the cell being edited is finished first, so that its
// value counts, then come the receiver, his password and the confirmation. Until shift_.handOver()
// runs, each return leaves the shift open and the dialog usable.
void TFormXS_JBD::handOver() {
    const QString receiver = receiver_->chosen();
    if (!finishEntry(this))
        return;
    if (WarnIf(this, receiver.isEmpty(), "请先填写[接班人]！"))
        return receiver_->setFocus();
    if (WarnIf(this, !VerifyEmployeePassword(receiver, password_->text()), "[密码]错,请重新填写!")) {
        password_->setFocus();
        password_->selectAll();
        return;
    }
    // Collects warnings that don't forbid the handover, each on a line of its own above the
    // question. An empty text adds nothing, so without warnings the plain question remains.
    QString question;
    for (const QString& open : {unfinishedPayments(true), beingCorrected()})
        question += open.isEmpty() ? open : open + "！\n";
    const Dataset next = keyedRows(*FormDM->MainConnection, "BM_YG", {{receiver}});
    // The receiver may take over without the right to hand over later, so this is only a hint. The
    // administrator is exempt, and a receiver whose row isn't found gives no hint.
    if (!next.isEmpty() && receiver != AdministratorCode && !mayHandOver(next.at(0).text("QX_CD")))
        question += "[" + next.at(0).text("MC") + "]没有[前台交班]权，接班后不能再交班！\n";
    if (!Confirm(this, question + "您确信要交班吗？"))
        return;
    // What is open shows what this operator may see.
    if (!closeOpenWindows())
        return;
    if (!attempt(this, "交(接)班失败！", [&] {
            const WaitCursor cursor;
            shift_.handOver(receiver);
        }))
        return;
    // Reached only after success. The button is locked so the same shift can't be handed over
    // twice, and the cash so that the printout agrees with what was handed over.
    handOver_->setEnabled(false);
    receiver_->setEnabled(false);
    cash_->setEditable(false);
    print_->setEnabled(true);
    MsgBox(this, "交(接)班成功！", "提示：", QMessageBox::Information);
    // Printing has its own attempt(), because the handover stands even if the printer fails.
    if (printAtOnce_->isChecked())
        attempt(this, "打印失败！", [this] { print(); });
}

void TFormXS_JBD::print() {
    const PrintFormat format = GetDocumentPrintFormat("JBD");
    // Without a format file nothing is printed.
    if (!format.file.isEmpty())
        printReport(this, format, reportOf(shift_));
}

void TFormXS_JBD::design() {
    // Passed by address and gone when this method ends, so the designer must be finished with it
    // by then.
    const Report report = reportOf(shift_);
    DesignPrintFormat(this, "DJ", "JBD", &report);
}

void TFormXS_JBD::deleteHeld() {
    // The right is tested first, so whoever lacks it isn't asked to confirm.
    if (LacksDocumentRight(this, "XSD", "Delete") || !Confirm(this, "您确信要删除所有被挂起的单据？\n\n"
                                                                    "您在后台录入、还没有审核的销售出库单"
                                                                    "(包括等待审批的)也将删除！"))
        return;
    int kept = 0;
    {
        // The braces end the wait cursor before the message box waits for the user.
        const WaitCursor cursor;
        kept = deleteHeldSales();
    }
    MsgBox(this,
           kept ? QString("删除成功！\n\n有%1张单据已用手机或医保付款，没有删除。").arg(kept) : "删除成功！",
           "提示：", QMessageBox::Information);
}

// QDialog leads accepting, rejecting and closing the visible window through here, so none of them
// gets past the change of user. After a handover the result is Accepted whichever way was taken;
// if the receiver can't be let in, the dialog stays open and can be closed again for another
// attempt.
void TFormXS_JBD::done(int result) {
    if (!shift_.isHandedOver())
        return QDialog::done(result);
    if (attempt(this, {}, [this] { shift_.letReceiverIn(program_); })) // else he would work for the other one
        QDialog::done(Accepted);
}
