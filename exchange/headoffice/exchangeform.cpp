/*
 * Builds the window that the exchange forms share, and carries out their uploads and downloads.
 * Tabs and page records are added together, so the index of the current tab finds both the table
 * group to list and the log to write to. Ticks in the list are stored as they are made and become
 * the tables of a request. Upload and download make the request first, which refuses bad input,
 * then connect, then leave the sending to run, which turns its lines and fractions into log and
 * progress. A derived form adds its pages first and then calls showPage.
 */
#include "exchange/headoffice/exchangeform.h"

#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "exchange/headoffice/serverform.h"
#include "exchange/headoffice/side.h"

#include <QCheckBox>
#include <QCloseEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QTabWidget>

static const char nothingTicked[] = "还没有选中任何数据表！";

ExchangeForm::ExchangeForm(QWidget* parent) : QWidget(parent), pages_(new QTabWidget) {
    setAttribute(Qt::WA_DeleteOnClose);
    pages_->setObjectName("PageControl1");
    auto* middle = new QHBoxLayout;
    middle->addWidget(makeTableList());
    middle->addWidget(pages_, 1);
    auto* column = new QVBoxLayout(this);
    column->addLayout(middle, 1);
    (new CommandBar(this))->hide(); // it gives the buttons their Alt keys before the main menu
    EnterAsTab(this);
}

// --- the tables

QWidget* ExchangeForm::makeTableList() {
    title_ = new QLabel;
    title_->setObjectName("PanelTs");
    all_ = new QCheckBox("选中");
    all_->setObjectName("CheckBox1");
    // clicked comes from the user's action and not from setChecked, so showTables can set the box
    // without storing ticks that nobody has made.
    connect(all_, &QCheckBox::clicked, this,
            [this](bool ticked) { attempt(this, {}, [&] { tick(allRows(tables_), ticked); }); });
    tables_ = Dataset::ofTable("GG_TB_ZB");
    auto* grid = new DataGrid(
        &tables_,
        {{.field = "TableName", .caption = "表名", .width = 104},
         {.field = "DisplayName", .caption = "说明", .width = 190},
         {.field = "IsExecute", .caption = "选中", .width = 50, .editable = true, .kind = CellKind::Check}});
    grid->setObjectName("DBGridEh1");
    // The cell has changed already when this is called. Its old value is put back first, so that a
    // failure to store the tick leaves the row showing what is really stored.
    grid->changed = [this](Row table, const QString&) {
        const bool ticked = table.flag("IsExecute");
        table.set("IsExecute", !ticked); // until it is stored
        tick({table}, ticked);
    };

    auto* list = new QWidget;
    list->setObjectName("Panel0");
    list->setFixedWidth(370);
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins(0, 4, 0, 0);
    QBoxLayout* head = addRow(column);
    head->addWidget(title_, 1);
    head->addWidget(all_);
    column->addWidget(grid, 1);
    return list;
}

void ExchangeForm::showTables() {
    title_->setText("<<" + pages_->tabText(pages_->currentIndex()) + ">>功能相关表：");
    tables_.close(); // should they fail to be read, those of the page before must not stay
    tables_ = exchangeTables(shown_[pages_->currentIndex()].group);
    const QList<Row> tables = allRows(tables_);
    // For an empty list all_of is true, so a group without tables shows the box ticked.
    all_->setChecked(std::ranges::all_of(tables, [](const Row& table) { return table.flag("IsExecute"); }));
}

void ExchangeForm::tick(const QList<Row>& tables, bool ticked) {
    QStringList names;
    for (const Row& table : tables)
        names << table.text("TableName");
    // One call stores the whole list before any row is changed: if it throws, the grid still
    // agrees with what is stored.
    tickTables(names, ticked);
    for (const Row& table : tables)
        table.set("IsExecute", ticked);
}

// --- building

QBoxLayout* ExchangeForm::addPage(const QString& caption, TableGroup group, const QString& logCaption) {
    auto* log = new QPlainTextEdit;
    // The entry gets the same index as the tab added below, which showTables and log rely on.
    // Object names count from 1: the first page has Memo1 and TabSheet1.
    shown_ << Page{group, log};
    log->setObjectName("Memo" + QString::number(shown_.size()));
    log->setReadOnly(true);
    log->setTabChangesFocus(true);
    auto* page = new QWidget;
    page->setObjectName("TabSheet" + QString::number(shown_.size()));
    auto* controls = new QVBoxLayout;
    controls->setSpacing(8);
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(10, 10, 10, 10);
    column->setSpacing(8);
    column->addLayout(controls);
    column->addWidget(new QLabel(logCaption));
    column->addWidget(log, 1);
    pages_->addTab(page, caption);
    return controls;
}

QBoxLayout* ExchangeForm::addRow(QBoxLayout* page) {
    auto* row = new QHBoxLayout;
    page->addLayout(row);
    return row;
}

void ExchangeForm::addSetupCommand(QBoxLayout* row, const QString& name, const QString& text) {
    addButton(row, name, text, [this] {
        TFormZT_JK_Database dialog(this);
        runDialog(dialog);
    });
}

QCheckBox* ExchangeForm::addSwitch(QBoxLayout* row, const QString& key, const QString& caption) {
    auto* box = new QCheckBox(caption);
    box->setObjectName("CheckBox_" + key);
    // A key that is missing from the settings counts as switched on. The state is written back by
    // keepSettings when the window closes, not at each click.
    box->setChecked(FormDM->DefaultIni.flag("JK", key, true));
    row->addWidget(box);
    switches_.emplaceBack(key, box);
    return box;
}

void ExchangeForm::addPeriod(QBoxLayout* row) {
    const auto add = [row](const char* name, const QString& caption) {
        auto* box = new DateBox;
        box->setObjectName(name);
        box->setDate(FormDM->BusinessDate);
        box->setFixedWidth(130);
        row->addWidget(new QLabel(caption));
        row->addWidget(box);
        return box;
    };
    // The members hold one pair of boxes, so a form can have one period. Both start at the
    // business date, which makes the period that single day until the user widens it.
    from_ = add("DateTimePicker_rq21", "业务日期范围：");
    to_ = add("DateTimePicker_rq22", "至");
    row->addStretch();
}

void ExchangeForm::showPage(int index) {
    // Every control directly on the page is put before the log in turn, so after the last of them
    // the log comes behind them all.
    for (const Page& page : std::as_const(shown_)) // it was made before the controls above it
        for (QWidget* control : page.log->parentWidget()->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
            if (control != page.log)
                setTabOrder(control, page.log);
    // The signal is connected after the first page has been set and read. Connected earlier,
    // setCurrentIndex could read the tables a second time.
    pages_->setCurrentIndex(index);
    showTables();
    connect(pages_, &QTabWidget::currentChanged, this,
            [this] { attempt(this, {}, [this] { showTables(); }); });
}

// --- working

QPlainTextEdit& ExchangeForm::log() const {
    return *shown_[pages_->currentIndex()].log;
}

Period ExchangeForm::period() const {
    const Period period{from_->date(), to_->date()};
    // An empty date box gives an invalid date, which has to be caught before the comparison. Equal
    // dates pass: they mean one day.
    if (!period.from.isValid() || !period.to.isValid())
        throw Failure("请先填写[业务日期范围]！");
    if (period.from > period.to)
        throw Failure("[业务日期范围]的开始日期不能晚于结束日期！");
    return period;
}

// Partners alone won't do: their balances would count once more when the documents follow.
BusinessRequest ExchangeForm::businessRequest(const std::optional<Period>& period,
                                              const QCheckBox* withPartners) const {
    const BusinessRequest request{tickedTables(tables_), period, withPartners->isChecked()};
    if (request.tables.isEmpty())
        throw Failure(nothingTicked);
    return request;
}

// There are three ends: a request, nothing when the user declines to handle price changes alone,
// and a Failure when there is neither a table nor price changes. Callers have to test the result
// before using it.
std::optional<BaseDataRequest> ExchangeForm::baseDataRequest(const QCheckBox* withPriceChanges) {
    const BaseDataRequest request{tickedTables(tables_), withPriceChanges->isChecked(), FormDM->BusinessDate};
    if (request.tables.isEmpty() && !request.withPriceChanges)
        throw Failure(nothingTicked);
    if (request.tables.isEmpty() && !Confirm(this, nothingTicked + QString("只处理调价(促销)单吗？")))
        return {};
    return request;
}

void ExchangeForm::run(const QString& success, const std::function<QStringList(const SendingWatch&)>& work) {
    log().clear();
    QStringList failures;
    {
        // The block ends the progress window before a message box is opened.
        constexpr int steps = 1000;
        Progress progress(this, "正在交换数据……", steps);
        int shown = 0;
        failures = work({[this](const QString& line) { log().appendPlainText(line + "\n"); },
                         [&](double done) {
                             // Progress arrives as a fraction but is shown in whole steps. With
                             // 200 of 1000 shown, 0.25 adds 50. A fraction that falls back adds 0,
                             // as the bar can't return.
                             const int more = std::max(0, int(done * steps) - shown);
                             shown += more;
                             // This passes through the work that reported the progress.
                             // Sending::step catches it and counts it among the failures, so
                             // tables committed before the cancelling stay sent.
                             if (!progress.step(more))
                                 throw Failure("操作已被取消。");
                         }});
    }
    if (failures.isEmpty()) {
        MsgBox(this, success, "提示：", QMessageBox::Information);
        return;
    }
    // What ended the work comes last.
    if (constexpr int most = 6; failures.size() > most)
        failures = failures.first(most - 1)
                   << QString("……(共%1项，详见窗口中的信息)").arg(failures.size()) << failures.last();
    // Of nine failures the box lists the first five, a line with the count 9, and the ninth. Up to
    // six are listed in full.
    MsgBox(this, failures.join('\n'));
}

void ExchangeForm::upload(const QCheckBox* withPartners, const QString& success) {
    // Period and tables are checked before the connection is opened, so a mistake in them is told
    // without waiting for the head office.
    const BusinessRequest request = businessRequest(period(), withPartners);
    log().clear();
    const auto headOffice = ConnectHeadOffice();
    run(success, [&](const SendingWatch& watch) {
        return sendBusiness(*FormDM->MainConnection, *headOffice, request, watch);
    });
}

void ExchangeForm::download(const QCheckBox* withPriceChanges, const QString& success) {
    std::optional<BaseDataRequest> request = baseDataRequest(withPriceChanges);
    if (!request)
        return;
    // Limits the rows to departments for which the user has rights; Sending::replace keeps the
    // others as they are here.
    request->ofOwnDepartments = true;
    log().clear();
    const auto headOffice = ConnectHeadOffice();
    run(success, [&](const SendingWatch& watch) {
        // The time is taken from the head office's clock before anything is read. What changes
        // there during the download is then newer than the time noted, and a file exported later
        // isn't taken for an old one.
        const QDateTime begun = headOffice->now();
        const QStringList failures = sendBaseData(*headOffice, *FormDM->MainConnection, *request, watch);
        setNewestData({}, begun);
        return failures;
    });
}

// --- closing

void ExchangeForm::keepSettings() {
    for (const auto& [key, box] : std::as_const(switches_))
        FormDM->DefaultIni.set("JK", key, box->isChecked());
}

void ExchangeForm::closeEvent(QCloseEvent*) {
    finishSilently(this);
    // keepSettings is virtual and a derived form adds its own settings to it. During the close
    // event that form is still whole, which it wouldn't be in the destructor of this class.
    attempt(this, {}, [this] { keepSettings(); });
}

void ExchangeForm::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape)
        closeWindow(this);
    else
        QWidget::keyPressEvent(event);
}

// --- the till's window

TFormZT_Up_DownData::TFormZT_Up_DownData(QWidget* parent) : ExchangeForm(parent) {
    setObjectName("TFormZT_Up_DownData");
    setWindowTitle("门店上传.下载数据");

    QBoxLayout* page = addPage("1.门店上传业务数据", TableGroup::DocumentsOfTill, "上传信息：");
    addPeriod(addRow(page));
    QBoxLayout* row = addRow(page);
    const QCheckBox* partners = addSwitch(row, "wldw_upload", "同时上传新增往来单位(会员)");
    row->addStretch();
    addButton(row, "BitBtn11", "开始上传[&A]", [=, this] { upload(partners, "上传成功！"); });

    row = addRow(addPage("2.门店下载基础数据", TableGroup::BaseData, "下载信息："));
    const QCheckBox* prices = addSwitch(row, "tjd_download", "同时下载调价(促销)单");
    row->addStretch();
    addButton(row, "BitBtn21", "开始下载[&A]", [=, this] { download(prices, "下载成功！"); });

    // The cast relies on the base constructor, which gives the window a QVBoxLayout. The row
    // therefore lies below the pages and serves both of them.
    row = addRow(static_cast<QBoxLayout*>(layout()));
    row->addStretch();
    addSetupCommand(row, "btSetup", "数据库配置[&S]");
    addExitButton(row, "btExit", "退出[&E]", [this] { close(); });
    showPage(0);
}

void showStoreExchange(QWidget* owner) {
    TFormZT_Up_DownData form;
    showModally(owner, form, {900, 520});
}
