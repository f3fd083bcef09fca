/*
 * Lets the user gather audited documents with open supervision codes, tick them and pass them on
 * by the bridge, as drop files or as exported files. A search fills bills_, which the grid shows
 * and the actions work through. Sending and exporting go through forEachBill, which lists refused
 * documents in errors_ and carries on with the next. Uploading and marking then gather the list
 * anew, keeping what the user had unticked. The host chosen in the settings decides which of the
 * bridge's buttons can be used.
 */
#include "exchange/supervision/exportform.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "exchange/supervision/platformclient.h"
#include "masterdata/lookup/lists.h"

#include <QAction>
#include <QDesktopServices>
#include <QPlainTextEdit>

namespace {

// The order matters: index 0 belongs to the interface type "1" and index 1 to "2", in the settings
// as well as in createClient.
const QString interfaces[] = {"《药品监管系统-零售客户端》", "《药商》"};

// Label and box have no parent yet; they get one when the row becomes part of the window's layout.
ChoiceBox* addBox(QBoxLayout* row, const QString& name, const QString& caption, const QList<Choice>& choices,
                  const QString& value) {
    auto* box = new ChoiceBox;
    box->setObjectName(name);
    box->setMinimumWidth(170);
    box->setChoices(choices);
    box->setValue(value);
    row->addWidget(new QLabel(caption));
    row->addWidget(box);
    return box;
}

} // namespace

TFormGSP_Export::TFormGSP_Export(QWidget* parent) : QWidget(parent), errors_(new QPlainTextEdit) {
    setObjectName("TFormGSP_Export");
    setWindowTitle("电子监管码上传");
    setAttribute(Qt::WA_DeleteOnClose);
    errors_->setObjectName("Memo1");
    errors_->setReadOnly(true);
    errors_->setPlaceholderText("上传出错的单据在这里列出");
    errors_->setMaximumHeight(110);
    auto* column = new QVBoxLayout(this);
    column->addWidget(makeCommands());
    column->addLayout(makeFilters());
    column->addWidget(makeGrid(), 1);
    column->addWidget(errors_);
    column->addLayout(makeSettings());
    // Uses upload_ from makeCommands and host_, test_ and create_ from makeSettings, so it has to
    // wait until both have run. The stored host was set before its signal was connected and so
    // hasn't called this itself.
    hostChanged();
    EnterAsTab(this);
}

CommandBar* TFormGSP_Export::makeCommands() {
    auto* commands = new CommandBar(this);
    commands->add("btSUM", "edit-find", "汇总[&S]", [this] {
        // Cleared here and not in search, because upload searches again at its end and the
        // refusals it has just listed must stay readable.
        errors_->clear();
        search();
    });
    upload_ = commands->add("btAutoUpload", "cloud-upload", "自动上传[&A]", [this] { upload(); });
    commands->add("btHandUpload", "document-send", "手动上传[&H]", [this] { writeDropFiles(); });
    commands->add("btMark", "dialog-ok-apply", "标记为已上传[&M]", [this] { markBills(); });
    commands->add("btExport", "document-export", "导出[&O]", [this] { exportBills(); });
    commands
        ->add("btDelete", "edit-delete", "删除三个月前已上传监管码[&D]",
              [this] {
                  if (Confirm(this, "您确信要删除三个月前已上传监管码?"))
                      purgeUploadedCodes();
              })
        ->setEnabled(FormDM->IsAdministrator());
    commands->add("btExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
    return commands;
}

QLayout* TFormGSP_Export::makeFilters() {
    // Kinds without a billCode can't be chosen, as forEachBill would pass them over anyway.
    QList<Choice> kinds{{"", "全部"}};
    for (const CodeBill& bill : codeBills())
        if (!bill.billCode.isEmpty())
            kinds << Choice{bill.kind, bill.caption};
    auto* row = new QHBoxLayout;
    row->addWidget(period_ = new PeriodBar);
    department_ =
        addBox(row, "DBLookupComboBox_BM", "部门：", choicesOf(LoadDepartmentList({.all = true})), "%");
    kind_ = addBox(row, "ComboBox_DJLX", "单据类型：", kinds, "");
    row->addStretch();
    addButton(row, "spChoiceAll", "全选(&C)", [this] { SetAllSelected(true); });
    addButton(row, "spRemoveALL", "全撤(&R)", [this] { SetAllSelected(false); });
    return row;
}

QWidget* TFormGSP_Export::makeGrid() {
    // The grid works on bills_ itself, so a tick in SH, its one editable column, is what the
    // actions later read from the rows.
    auto* grid = new DataGrid(
        &bills_, {{.field = "SH", .caption = "选择", .width = 48, .editable = true, .kind = CellKind::Check},
                  {.field = "RQ", .caption = "单据日期", .width = 110},
                  {.field = "DJMC", .caption = "单据类型", .width = 110},
                  {.field = "DJID", .caption = "单据编号", .width = 150},
                  {.field = "BMMC", .caption = "部门", .width = 160},
                  {.field = "DWMC", .caption = "往来单位", .width = 220},
                  {.field = "ZDR", .caption = "制单人", .width = 80},
                  {.field = "SHR", .caption = "审核人", .width = 80},
                  {.field = "BZ", .caption = "备注", .width = 220}});
    grid->setObjectName("DBGridEh1");
    grid->setFooter("RQ", {});
    return grid;
}

// The options of the account set show the same two, so each is stored as it is changed.
QLayout* TFormGSP_Export::makeSettings() {
    auto* bridge = new QHBoxLayout;
    host_ = addBox(bridge, "ComboBox_ServerAddr", platformName + "服务地址：",
                   choicesOf(QStringList{"无", "localhost(本机)", "127.0.0.1(本机)"}), {});
    // The stored host may be an address outside the list, so the box becomes editable before it
    // gets that value.
    host_->setEditable(true);
    host_->setValue(FormDM->DrugCodeServerAddr);
    // Connected after the stored value is in place, so opening the window writes nothing back to
    // DefaultIni.
    connect(host_, &ChoiceBox::valueChanged, this, [this] {
        FormDM->DrugCodeServerAddr = host_->value().trimmed();
        FormDM->DefaultIni.set("DrugCode", "ServerAddr", FormDM->DrugCodeServerAddr);
        hostChanged();
    });
    test_ = addButton(bridge, "spTest", "测试(&T)", [this] {
        // The host is read from the box right after this, so an entry still under way has to be
        // finished first.
        finishEntry(this);
        const QString said = greetBridge(reachBridge(host_->value()));
        MsgBox(this, said, "提示：", QMessageBox::Information);
    });
    create_ = addButton(bridge, "btCreateTool", "创建" + platformName, [this] { createClient(); });
    bridge->addStretch();

    auto* client = new QHBoxLayout;
    interface_ = new ChoiceRow({{"1", interfaces[0] + "数据交接口"}, {"2", interfaces[1] + "数据交接口"}});
    interface_->setValue(FormDM->DrugCodeInterfaceType);
    connect(interface_, &ChoiceRow::valueChanged, this, [this] {
        FormDM->DrugCodeInterfaceType = interface_->value();
        FormDM->DefaultIni.set("DrugCode", "InterfaceType", interface_->value());
    });
    client->addWidget(interface_);
    for (const int which : {0, 1})
        if (const QString address = FormDM->DefaultIni.text("DrugCode", QString("Web%1").arg(which + 1));
            !address.isEmpty()) {
            // Both texts are filled in by one call of arg, so a percent sign with digits inside
            // the address isn't taken for a placeholder. The escaping keeps characters such as &
            // from breaking the markup.
            auto* link = new QLabel(
                QString("%1下载地址：<a href=\"%2\">%2</a>").arg(interfaces[which], address.toHtmlEscaped()));
            link->setOpenExternalLinks(true);
            client->addWidget(link);
        }
    client->addStretch();

    auto* rows = new QVBoxLayout;
    rows->addLayout(bridge);
    rows->addLayout(client);
    return rows;
}

// With "localhost(本机)" all three buttons work. With another computer's address only create_ is
// disabled, as the client is unpacked on this one. With "无" or an empty box all three are
// disabled.
void TFormGSP_Export::hostChanged() {
    const QString host = host_->value().trimmed();
    const bool hasBridge = !host.isEmpty() && host != "无";
    create_->setEnabled(host.contains("本机"));
    upload_->setEnabled(hasBridge);
    test_->setEnabled(hasBridge);
}

void TFormGSP_Export::search() {
    const WaitCursor wait;
    bills_ = billsToUpload(period_->period(), department_->value(), kind_->value());
    // Set after the query, so a first search that fails still counts as not made. It lets
    // requireBills tell a missing search from one that found nothing.
    wasSearched_ = true;
}

// What the user had left out stays so.
void TFormGSP_Export::searchAgain() {
    // The copy keeps the old ticks while search replaces bills_. Only unticked rows are carried
    // over: if A was ticked, B unticked and C has been uploaded, then A stays as the new search
    // ticks it, B is unticked again and C is no longer found. A document with WZ that was ticked
    // by hand comes back unticked.
    const Dataset before = bills_;
    search();
    for (int i = 0; i < before.count(); ++i)
        if (const Row bill =
                bills_.find({{"DJLX", before.at(i).value("DJLX")}, {"DJID", before.at(i).value("DJID")}});
            bill && !before.at(i).flag("SH"))
            bill.set("SH", "F");
}

void TFormGSP_Export::SetAllSelected(bool selected) {
    for (int i = 0; i < bills_.count(); ++i)
        bills_.at(i).set("SH", selected ? "T" : "F");
}

void TFormGSP_Export::requireBills() const {
    if (!wasSearched_)
        throw Failure("请先【汇总】！");
    if (bills_.isEmpty())
        throw Failure("不好意思，没有数据！");
}

// Catches BillRefusal for each document by itself; any other failure ends the loop and goes to the
// caller. SH isn't looked at here, so work that depends on the ticks must test it, as upload does.
bool TFormGSP_Export::forEachBill(const QString& doing,
                                  const std::function<void(const CodeBill&, const RowView&)>& work) {
    errors_->clear();
    Progress progress(this, "正在" + doing + "……", bills_.count());
    for (int i = 0; i < bills_.count(); ++i) {
        const RowView row = bills_.at(i);
        // The result is dereferenced at once, so each row in bills_ must have a DJLX that codeBill
        // knows.
        const CodeBill& bill = *codeBill(row.text("DJLX"));
        try {
            if (!bill.billCode.isEmpty())
                work(bill, row);
        } catch (const BillRefusal& refusal) {
            errors_->appendPlainText(bill.caption + "[" + row.text("DJID") + "]上传出错，原因：" +
                                     refusal.text() + "\n");
        }
        // Stands after the catch, so a refused document moves the progress on as well.
        if (!progress.step())
            return false;
    }
    return true;
}

void TFormGSP_Export::upload() {
    requireBills();
    // Comes before the loop: when the bridge can't be reached or the client isn't logged in, no
    // document has been touched yet.
    const QString url = reachBridge(host_->value());
    int chosen = 0, uploaded = 0;
    bool reachedEnd = false;
    attempt(this, {}, [&] {
        reachedEnd = forEachBill("上传", [&](const CodeBill& bill, const RowView& row) {
            if (!bill.uploads || !row.flag("SH"))
                return;
            // Counted before the upload, while uploaded is counted after it, so the difference is
            // what was refused. With 5 ticked and 2 refused, chosen is 5 and uploaded 3, and the
            // message names 5 and 2.
            ++chosen;
            // The search leaves documents with WZ unticked, so a tick on one is the user's
            // decision, and WZ is passed on as leave to send it again.
            UploadBillJson(bill, row.text("DJID"), url, row.flag("WZ"));
            ++uploaded;
        });
    });
    // Needed after a stopped or broken run too, as the documents uploaded before that point are
    // already marked.
    searchAgain();
    if (!reachedEnd)
        return;
    if (chosen == 0)
        throw Failure("没有选中可以上传的单据！");
    if (uploaded < chosen)
        throw Failure(QString("选中的 %1 张单据中，有 %2 张没有上传！").arg(chosen).arg(chosen - uploaded));
    MsgBox(this, "上传完成！", "提示：", QMessageBox::Information);
}

// The platform has them already, though its answer came too late or never.
void TFormGSP_Export::markBills() {
    requireBills();
    QStringList untried;
    // Collects the ticked documents without WZ, which show no sign of an unanswered upload. They
    // get a question of their own, with their names, before the general one. Either refusal
    // returns before the first document is marked.
    for (int i = 0; i < bills_.count(); ++i)
        if (const RowView row = bills_.at(i);
            row.flag("SH") && !row.flag("WZ") && !codeBill(row.text("DJLX"))->billCode.isEmpty())
            untried << row.text("DJMC") + "[" + row.text("DJID") + "]";
    if (!untried.isEmpty() &&
        !Confirm(this, "以下单据从未自动上传过：\n" + untried.join('\n') + "\n\n您确信也要标记为已上传吗？"))
        return;
    if (!Confirm(this, "选中的单据以后不再上传，您确信平台已经有这些单据吗？"))
        return;
    for (int i = 0; i < bills_.count(); ++i)
        if (const RowView row = bills_.at(i); row.flag("SH"))
            markUploaded(*codeBill(row.text("DJLX")), row.text("DJID"));
    searchAgain();
}

void TFormGSP_Export::writeDropFiles() {
    requireBills();
    // Fails when the client isn't unpacked, so no drop files are written that nothing would pick
    // up.
    startClient("0");
    forEachBill("生成上传文件", [](const CodeBill& bill, const RowView& row) {
        WriteBillXml(bill, row.text("DJID"), dropFolder());
    });
}

void TFormGSP_Export::exportBills() {
    const QString folder = FormDM->DataFolder + "/ExportFiles";
    const auto write = [&](const CodeBill& bill, const RowView& row) {
        exportBill(bill, row.text("DJID"), folder);
    };
    // An empty list ends this silently. The folder is opened only if the user didn't stop the
    // export, and the message with its path appears only when the desktop can't open it.
    if (!bills_.isEmpty() && forEachBill("导出", write) &&
        !QDesktopServices::openUrl(QUrl::fromLocalFile(folder)))
        MsgBox(this, "已导出到文件夹[" + folder + "]。", "提示：", QMessageBox::Information);
}

void TFormGSP_Export::createClient() {
    if (isClientRunning())
        throw Failure("请先关闭" + platformName + "！");
    // The comparison serves as the index: "1" gives false and so interfaces[0], "2" gives true and
    // so interfaces[1].
    MsgBox(this,
           "该功能使用的是" + interfaces[interface_->value() != "1"] +
               "软件中提供的接口，您因使用该功能、该接口导致的任何纠纷均与我公司无关。您若使用该功能、该接口"
               "中的任何部分均表示您接受该约定。",
           "免责声明", QMessageBox::Information);
    if (attempt(this, "创建失败！", unpackClient))
        MsgBox(this, "创建成功！", "提示：", QMessageBox::Information);
}
