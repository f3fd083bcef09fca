/*
 * Lets a head office and its stores exchange data through files, besides the direct upload and
 * download that a store inherits. Four pages are built, and the type of the account set decides
 * which two of them can be seen. Before anything is written here, a receiving page opens its
 * files, refuses unsuitable ones and asks about those older than the last received; the rows then
 * go through sendBusiness or sendBaseData like those of a connection. Exporting pages check the
 * target and have the file filled within run. Paths, ticks and the last page are kept when the
 * window closes.
 */
#include "exchange/headoffice/interfaceform.h"

#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "exchange/headoffice/exchangefile.h"
#include "exchange/headoffice/side.h"

#include <QCheckBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QTabWidget>
#include <QToolButton>

namespace {

const QString baseFile = "BaseData.lwx";

// Department 01 gives BusinessData01.lwx.
QString businessFile(const QString& department) {
    return "BusinessData" + department + ".lwx";
}

// A relative name such as Backup/BaseData.lwx is looked for below the data folder, while an
// absolute path stays as it is. An empty name gives the folder itself, which the isFile checks
// then refuse.
QString pathOf(const QString& name) {
    return QDir(FormDM->DataFolder).absoluteFilePath(name.trimmed());
}

// Holds either an opened file or the reason why there is none; receiveStore tells them apart by
// the null pointer.
struct StoreFile {
    Row store;
    // Shared, because an ExchangeFile holds a temporary folder and can't be copied, while these
    // entries are passed about in a list.
    std::shared_ptr<ExchangeFile> file = {};
    QString refusal = {}; // why there is none
};

StoreFile openFile(const Row& store, const QList<ExchangeTable>& tables) {
    const QString path = pathOf(store.text("DataFile"));
    if (!QFileInfo(path).isFile())
        return {store, {}, "上传数据文件不存在！"};
    // A Failure becomes the refusal of this one store, so that the files of the other stores can
    // still be received.
    try {
        const auto file = std::make_shared<ExchangeFile>(path);
        requireDocumentsOf(store.text("BM"), file->database(), tables);
        return {store, file};
    } catch (const Failure& failure) {
        return {store, {}, "打开上传数据文件失败！原因：" + failure.text()};
    }
}

// Answers what wasn't done.
QStringList receiveStore(const StoreFile& from, const BusinessRequest& request, const SendingWatch& watch) {
    const auto& [store, file, refusal] = from;
    const QString name = store.text("BM") + "-" + store.text("MC").trimmed(), who = "<" + name + "> ";
    if (!file) {
        watch.log(who + refusal);
        return {who + refusal};
    }
    watch.log("接收<<" + name + ">>数据开始==========");
    // Equal times, give or take the second lost in storing, mean the same file again. That is only
    // remarked upon, since sendBusiness takes out the documents that are already here.
    if (const QDateTime last = newestData(store.text("BM"));
        last.isValid() && std::abs(file->exported().secsTo(last)) <= 1)
        watch.log("该文件以前接收过，请核对是否为最新导出的！");
    QStringList failures = sendBusiness(file->database(), *FormDM->MainConnection, request, watch);
    // Tables that the file has but the user hasn't ticked are told as failures too, so that their
    // documents aren't forgotten.
    failures += leftOut(file->database(), *FormDM->MainConnection, request.tables);
    // Noted even when there were failures: the time tells which file was read last, not that
    // everything in it was accepted.
    setNewestData(store.text("BM"), file->exported());
    watch.log("接收<<" + store.text("MC") + ">>数据结束==========");
    // The message box mixes the failures of several stores, so each gets the name of its store. In
    // the log the lines of beginning and end show that.
    for (QString& failure : failures)
        failure.prepend(who);
    return failures;
}

} // namespace

TFormZT_JK::TFormZT_JK(QWidget* parent) : ExchangeForm(parent), stores_(storeFiles()) {
    setObjectName("TFormZT_JK");
    setWindowTitle("帐套数据接口");
    QDir().mkpath(pathOf("Backup"));
    // The order is fixed. It gives the pages their tab index, on which the choice below rests, and
    // their number from 1, which addFileBox puts into its setting: File2, File3 and File4.
    addStoresPage();
    addBaseExportPage();
    addBusinessExportPage();
    addBaseReceivePage();

    // Type 0 sees pages 0 and 1, any other type pages 2 and 3.
    const int first = FormDM->AccountSetType == 0 ? 0 : 2;
    for (int page = 0; page < pages_->count(); ++page)
        pages_->setTabVisible(page, page == first || page == first + 1);
    // The stored index counts only if it is the second page of the visible pair. With first = 2, a
    // stored 3 opens page 3, while a stored 1 opens page 2.
    showPage(FormDM->DefaultIni.integer("JK", "ActivePageIndex", 0) == first + 1 ? first + 1 : first);
}

// --- pages

void TFormZT_JK::addStoresPage() {
    QBoxLayout* page = addPage("1.总店接收门店业务数据", TableGroup::Documents, "接收信息：");
    page->addWidget(makeStoreGrid());
    QBoxLayout* row = addRow(page);
    auto* all = new QCheckBox("全选(门店)");
    all->setObjectName("CheckBox_ALL");
    // Stores without a file are ticked as well; receiving then reports each of them with its
    // reason.
    connect(all, &QCheckBox::clicked, this, [this](bool chosen) {
        for (const Row& store : allRows(stores_))
            store.set("XZ", chosen);
    });
    row->addWidget(all);
    const QCheckBox* partners = addSwitch(row, "wldw_import", "同时接收新增往来单位(会员)");
    row->addStretch();
    addButton(row, "BitBtn11", "接收[&R]", [=, this] { receiveStores(partners); });
}

DataGrid* TFormZT_JK::makeStoreGrid() {
    auto* grid = new DataGrid(
        &stores_, {{.field = "XZ", .caption = "选择", .width = 50, .editable = true, .kind = CellKind::Check},
                   {.field = "BM", .caption = "编码", .width = 80},
                   {.field = "MC", .caption = "门店名称", .width = 200},
                   {.field = "DataFile", .width = 520, .editable = true, .button = CellButton::Always}});
    grid->setObjectName("DBGridEh2");
    grid->setFixedHeight(220);
    // Entering a path ticks the store and clearing it takes the tick away, so the user needn't do
    // both.
    grid->changed = [](Row store, const QString& field) {
        if (field == "DataFile")
            store.set("XZ", !store.isEmpty("DataFile"));
    };
    grid->buttonPressed = [this, grid](Row store, const QString& field) {
        const QString file = chooseFile(businessFile(store.text("BM")), false);
        // The path has to fit the column in which it is kept. After a cancelled dialog it is
        // empty, passes here, and ends the handler below.
        if (file.size() > store.column(field).width)
            throw Failure("[门店上传数据文件]的路径太长！");
        if (file.isEmpty())
            return;
        store.set(field, file);
        // Called by hand, so that a chosen file ticks the store just as a typed one does.
        grid->changed(store, field);
    };
    return grid;
}

void TFormZT_JK::addBaseExportPage() {
    QBoxLayout* page = addPage("2.总店导出基础数据", TableGroup::BaseData, "导出信息：");
    const QLineEdit* file = addFileBox(addRow(page), "导出数据文件：", baseFile, true);
    QBoxLayout* row = addRow(page);
    const QCheckBox* prices = addSwitch(row, "tjd_export", "同时导出调价(促销)单");
    row->addStretch();
    addButton(row, "BitBtn21", "导出[&O]", [=, this] {
        if (const std::optional<BaseDataRequest> request = baseDataRequest(prices))
            exportTo(file, [&](const QString& path, const SendingWatch& watch) {
                QStringList failures;
                // The failures leave through the captured list, as the filling function returns
                // nothing. Should the sending throw, the exception passes through
                // writeExchangeFile and no finished file appears.
                writeExchangeFile(path, [&](Database& to) {
                    failures = sendBaseData(*FormDM->MainConnection, to, *request, watch);
                });
                return failures;
            });
    });
}

void TFormZT_JK::addBusinessExportPage() {
    QBoxLayout* page = addPage("1.门店导出业务数据", TableGroup::Documents, "导出信息：");
    addPeriod(addRow(page));
    exported_ = addFileBox(addRow(page), "导出数据文件：", businessFile(FormDM->UserDeptCode), true);
    QBoxLayout* row = addRow(page);
    const QCheckBox* partners = addSwitch(row, "wldw_export", "同时导出或上传新增往来单位(会员)");
    row->addStretch();
    addButton(row, "BitBtn31", "导出[&O]", [=, this] {
        BusinessRequest request = businessRequest(period(), partners);
        // Without the setting the share is 1. Text that is no number gives 0, and documentsOf
        // leaves out documents only for a share between 0 and 1, so both export everything. The
        // direct upload doesn't use the setting.
        request.share = FormDM->DefaultIni.text("JK", "BL", "1").toDouble();
        exportTo(exported_, [&](const QString& path, const SendingWatch& watch) {
            return exportBusiness(*FormDM->MainConnection, path, request, watch);
        });
    });
    addButton(row, "BitBtn32", "自动上传[&A]", [=, this] { upload(partners, "自动上传成功！"); });
    addSetupCommand(row, "btSetup3", "总店数据库配置[&S]");
}

void TFormZT_JK::addBaseReceivePage() {
    QBoxLayout* page = addPage("2.门店接收总店基础数据", TableGroup::BaseData, "接收信息：");
    const QLineEdit* file = addFileBox(addRow(page), "接收数据文件：", baseFile, false);
    QBoxLayout* row = addRow(page);
    const QCheckBox* prices = addSwitch(row, "tjd_import", "同时接收或自动下载调价(促销)单");
    row->addStretch();
    addButton(row, "BitBtn41", "接收[&I]", [=, this] { receiveBaseData(file, prices); });
    addButton(row, "BitBtn42", "自动下载[&A]", [=, this] { download(prices, "自动下载成功！"); });
    addSetupCommand(row, "btSetup4", "总店数据库配置[&S]");
}

// Box, button and setting have the number of their page.
QLineEdit* TFormZT_JK::addFileBox(QBoxLayout* row, const QString& caption, const QString& name,
                                  bool isWritten) {
    // The page has been added already, so the count is its own number: the second page reads and
    // writes File2.
    const QString page = QString::number(pages_->count());
    const QString stored = FormDM->DefaultIni.text("JK", "File" + page);
    auto* box = new QLineEdit(stored.isEmpty() ? pathOf("Backup/" + name) : stored);
    box->setObjectName("LabeledEdit" + page);
    box->setMaxLength(255);
    auto* browse = new QToolButton;
    browse->setObjectName("Image" + page);
    browse->setText("…");
    connect(browse, &QToolButton::clicked, this, [=, this] {
        if (const QString file = chooseFile(name, isWritten); !file.isEmpty()) {
            box->setText(file);
            // setText clears the modified mark, and without the mark keepSettings would not store
            // the chosen path.
            box->setModified(true);
        }
    });
    row->addWidget(new QLabel(caption));
    row->addWidget(box, 1);
    row->addWidget(browse);
    files_.emplaceBack("File" + page, box);
    return box;
}

QString TFormZT_JK::chooseFile(const QString& name, bool isWritten) {
    QFileDialog dialog(this, "选择文件", pathOf("Backup"), "交换文件 (*.lwx)");
    dialog.setDefaultSuffix("lwx");
    // A file to be written needn't exist yet, one to be read must. A cancelled dialog answers an
    // empty string.
    dialog.setFileMode(isWritten ? QFileDialog::AnyFile : QFileDialog::ExistingFile);
    dialog.selectFile(name);
    return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString();
}

// --- files

void TFormZT_JK::receiveStores(const QCheckBox* withPartners) {
    // No period is given: whatever the file holds was chosen when it was exported.
    const BusinessRequest request = businessRequest({}, withPartners);
    QList<Row> chosen = allRows(stores_);
    chosen.removeIf([](const Row& store) { return !store.flag("XZ"); });
    if (chosen.isEmpty())
        throw Failure("还没有选择任何门店！");
    QList<StoreFile> files;
    // All files are opened and all questions asked before the first row is booked. If the user
    // declines one file, the whole receiving ends with nothing changed. Refused files raise no
    // question and are reported in their turn.
    for (const Row& store : std::as_const(chosen)) {
        files << openFile(store, request.tables);
        if (const auto& file = files.last().file;
            file && !acceptsAge(store.text("BM"), "[" + store.text("MC").trimmed() + "]的文件",
                                file->exported(), "门店此后取消审核或删除的单据会再次入帐"))
            return;
    }
    run("接收成功！", [&](const SendingWatch& watch) {
        QStringList failures;
        for (int i = 0; i < files.size(); ++i)
            failures << receiveStore(files[i], request, {watch.log, [&](double done) {
                                                             // Each file gets an equal part of the bar: halfway
                                                             // through the second of three it stands at (1 + 0.5)
                                                             // / 3 = 0.5.
                                                             watch.progress((i + done) / files.size());
                                                         }});
        return failures;
    });
}

void TFormZT_JK::exportTo(const QLineEdit* file,
                          const std::function<QStringList(const QString&, const SendingWatch&)>& write) {
    if (file->text().trimmed().isEmpty())
        throw Failure("[导出数据文件]还没有填写！");
    const QFileInfo target(pathOf(file->text()));
    // The folder must exist, as it isn't made here; the file itself needn't.
    if (!target.dir().exists())
        throw Failure("导出数据文件位置[" + target.path() + "]不存在。请重新设置！");
    run("导出成功！", [&](const SendingWatch& watch) { return write(target.filePath(), watch); });
}

bool TFormZT_JK::acceptsAge(const QString& store, const QString& file, const QDateTime& exported,
                            const QString& consequence) {
    const QDateTime last = newestData(store);
    // True without a question when nothing has been received yet or the file isn't older by more
    // than a second. A file of 10:00:00 after one of 10:00:05 gives 5 and is asked about; a newer
    // file gives a negative number.
    return !last.isValid() || exported.secsTo(last) <= 1 || // seconds are what is kept
           Confirm(this,
                   QString("%1是%2导出的，上次接收的却是%3的，%4。\n\n您确信要接收吗？")
                       .arg(file, bindable(exported).toString(), bindable(last).toString(), consequence));
}

void TFormZT_JK::receiveBaseData(const QLineEdit* file, const QCheckBox* withPriceChanges) {
    if (file->text().trimmed().isEmpty())
        throw Failure("[接收数据文件]还没有填写！");
    const QFileInfo source(pathOf(file->text()));
    if (!source.isFile())
        throw Failure("[接收数据文件]不存在。请重新设置！");
    std::optional<BaseDataRequest> request = baseDataRequest(withPriceChanges);
    if (!request)
        return;
    // The file is opened inside the try, so that the failure gets its heading, but has to live
    // until run has read it. An optional allows that without copying.
    std::optional<ExchangeFile> received;
    try {
        received.emplace(source.filePath());
    } catch (const Failure& failure) {
        throw Failure("数据库链接失败！原因：" + failure.text());
    }
    if (!acceptsAge({}, "该文件", received->exported(), "价格等资料会变回从前的"))
        return;
    // Without a day neither price changes nor promotions are filtered by date, so a file that has
    // lain for weeks still brings what it holds.
    request->today = {}; // the export has chosen them
    run("接收成功！", [&](const SendingWatch& watch) {
        const QStringList failures =
            sendBaseData(received->database(), *FormDM->MainConnection, *request, watch);
        setNewestData({}, received->exported());
        return failures;
    });
}

// Who sets up a store gets his department later, and the head office goes on reading the file that it was
// told.
void TFormZT_JK::showEvent(QShowEvent* event) {
    // The offered name is renewed at each showing until the user has edited it or a path has been
    // stored.
    if (!exported_->isModified() && FormDM->DefaultIni.text("JK", "File3").isEmpty())
        exported_->setText(pathOf("Backup/" + businessFile(FormDM->UserDeptCode)));
    ExchangeForm::showEvent(event);
}

void TFormZT_JK::keepSettings() {
    ExchangeForm::keepSettings();
    for (const auto& [key, box] : std::as_const(files_))
        if (box->isModified()) // the name that is offered follows the user's department
            FormDM->DefaultIni.set("JK", key, box->text());
    FormDM->DefaultIni.set("JK", "ActivePageIndex", pages_->currentIndex());
    keepStoreFiles(stores_);
}
