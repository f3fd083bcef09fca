/*
 * Shows a department's month of readings in a grid and passes what is typed, saved or deleted on
 * to month_, which holds the rows. The choice boxes only select: the sheet changes when search
 * opens the chosen month, so the two can differ. Entry, deletion, export and printing therefore go
 * through requireShown first. Unsaved entries are given up only after a question, and a successful
 * save reads the month again to bring in what others have stored.
 */
#include "gsp/registers/climateform.h"

#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "gsp/frames/qualityprint.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>

static const char caption[] = "温湿度记录表";

ClimateForm::ClimateForm(QWidget* parent) : QWidget(parent) {
    // Has to come before makeGrid, which loads the grid's layout under this name.
    setObjectName("TFormGSP_WSDJLB_List");
    setWindowTitle(caption);
    auto* commands = new CommandBar(this);
    makeCommands(commands);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands);
    layout->addLayout(makeChoices());
    layout->addWidget(makeGrid(), 1);
    EnterAsTab(this);
    // The lambda keeps the last business date itself: exchange hands over the old one and stores
    // the new one, so followDay learns which day has ended.
    onNewDay(this, [this, last = FormDM->BusinessDate]() mutable {
        followDay(std::exchange(last, FormDM->BusinessDate));
    });
}

void ClimateForm::makeCommands(CommandBar* commands) {
    // search replaces the rows and their snapshot, so unsaved entries would be lost without the
    // question.
    commands->add("tbHZ", "edit-find", "汇总[&H]", [this] {
        if (mayLeave())
            search();
    });
    commands->add("tbSave", "document-save", "保存[&S]", [this] { save(); });
    commands->add("tbDelete", "list-remove", "删除[&D]", [this] { remove(); });
    commands->addSeparator();
    commands->add("tbDC", "document-export", "导出[&O]", [this] {
        if (!month_.isOpen())
            return;
        // Throws while the choices differ from the sheet. renew then reads the stored month again,
        // unless there are unsaved entries here, which are exported as they stand.
        requireShown();
        renew();
        exportRegister(this, printed());
    });
    commands->add("tbPrint", "document-print", "打印[&P]", [this] {
        if (!month_.isOpen())
            return;
        requireShown();
        renew();
        printRegister(this, printed());
    });
    commands->add("tbPrintFormat", "document-properties", "格式[&F]",
                  [this] { designRegister(this, printed()); });
    commands->add("tbSZBL", "view-file-columns", "表栏[&B]", [this] { EditGridLayout(grid_); });
    commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

QLayout* ClimateForm::makeChoices() {
    const QDate today = FormDM->BusinessDate;
    department_ = new ChoiceBox;
    department_->setObjectName("DBLookupComboboxEh_BM");
    department_->setChoices(choicesOf(LoadDepartmentList({.withSections = false})));
    department_->setValue(OwningDeptCode(FormDM->UserDeptCode)); // anybody opens the sheet
    department_->setMinimumContentsLength(14);
    year_ = new ChoiceBox;
    year_->setObjectName("ComboBox1");
    year_->setEditable(true);
    year_->setLineEdit(new WholeBox);
    QStringList years, months;
    // Six years are offered, in 2024 those down to 2019. Others can be typed, and search checks
    // them.
    for (int back = 0; back <= 5; ++back)
        years << QString::number(today.year() - back);
    year_->setChoices(choicesOf(years));
    year_->setValue(years.first());
    for (int month = 1; month <= 12; ++month)
        months << QString::number(month);
    monthNumber_ = new ChoiceRow(choicesOf(months));
    monthNumber_->setObjectName("RadioGroup1");
    monthNumber_->setValue(QString::number(today.month()));

    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("部门："));
    row->addWidget(department_);
    row->addWidget(new QLabel("年度："));
    row->addWidget(year_);
    row->addWidget(new QLabel("月份："));
    row->addWidget(monthNumber_, 1);
    return row;
}

DataGrid* ClimateForm::makeGrid() {
    QList<GridColumn> columns = {{.field = "R"}};
    for (const Column& column : month_.rows.columns()) {
        const bool isCheck = column.width == 1;
        if (!column.name.startsWith("SW_") && !column.name.startsWith("XW_"))
            continue;
        GridColumn shown{
            .field = column.name, .caption = column.caption, .width = isCheck ? 44 : 78, .editable = true};
        // Only the first bar is replaced: "A|B|C" becomes "A B|C", while "A|B" stays as it is.
        if (shown.caption.count('|') == 2) // titles have two levels
            shown.caption.replace(shown.caption.indexOf('|'), 1, ' ');
        if (isCheck)
            shown.kind = CellKind::Check;
        if (column.name.endsWith("_TQZK")) {
            shown.kind = CellKind::Pick;
            shown.choices = choicesOf({"阴", "晴", "雨", "雪"});
            shown.freeText = true;
        }
        shown.alignedAsNumber = column.name.endsWith("_WD") || column.name.endsWith("_SD");
        shown.visible = column.name != "SW_JLSJ";
        columns << shown;
    }
    // The grid keeps the address of month_.rows. ClimateMonth assigns new contents to that same
    // object, so the pointer stays valid when another month is opened.
    grid_ = new DataGrid(&month_.rows, columns);
    grid_->setObjectName("DBGridEh1");
    grid_->setFrozenColumns(1);
    // Refuses by exception, before the text is taken: first when the choices differ from the
    // sheet, then when the day is still to come. Otherwise the text goes in as typed.
    grid_->entryRule = [this](const Row& day, const QString&, const QString& text) -> EntryResult {
        requireShown();
        month_.checkEntry(day, text);
        return text;
    };
    grid_->changed = [this](const Row& day, const QString& field) { month_.entered(day, field); };
    grid_->moved = [this] { goToNext(); };
    LoadGridLayout(grid_, objectName());
    return grid_;
}

void ClimateForm::search() {
    if (CheckFilled(this, department_->value(), "部门"))
        return department_->setFocus();
    const QString year = year_->value().trimmed();
    if (CheckFilled(this, year, "年度"))
        return focusWhole(year_);
    // 1900 and 9999 pass, 1899 and 10000 are refused. So is a text that gives no number, as it
    // counts as 0.
    const int number = TextToInt(year, 0);
    if (WarnIf(this, number < 1900 || number > 9999, "[年度]的值[" + year + "]不正确！"))
        return focusWhole(year_);
    month_.open(department_->value(), number, monthNumber_->value().toInt());
    // Kept for the print header, because the box may show another department by then.
    departmentName_ = LookupName("BM_BM", department_->value());
    // Sets typedInto, which the next line reads, so the order matters.
    goToNext();
    grid_->focusCell(grid_->typedInto);
}

// In the afternoon the morning is written already.
void ClimateForm::goToNext() {
    // SW_KN_WD decides: while it is empty, typing starts in the SW_ half of the day, afterwards in
    // the XW_ half. Without a current day it starts in SW_.
    const RowView day = std::as_const(month_.rows).current();
    grid_->typedInto = !day || day.isEmpty("SW_KN_WD") ? "SW_TQZK" : "XW_TQZK";
}

void ClimateForm::save() {
    // A failed save ends here, with neither a reload nor the message of success.
    if (!month_.isOpen() || !attempt(this, "保存失败！", [this] { month_.save(); }))
        return;
    // save has made the snapshot equal to the rows, so renew does read. Its outcome is ignored:
    // what is saved stays saved even if reading fails.
    attempt(this, {}, [this] { renew(); });
    MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}

// With what others have entered meanwhile.
void ClimateForm::renew() {
    // With unsaved entries nothing is read, as they would be overwritten. Otherwise the month on
    // the sheet is opened again, not the one in the choice boxes.
    if (!month_.isChanged())
        grid_->renew([this] { month_.open(month_.department(), month_.year(), month_.month()); }, {"R"});
}

// What is typed on the next morning belongs to that day.
void ClimateForm::followDay(const QDate& last) {
    const QDate today = FormDM->BusinessDate;
    // The choice follows only if it still stood on the month of the last day. From 31 January to 1
    // February it moves on to February; somebody looking at last November stays there.
    if (year_->value() == QString::number(last.year()) &&
        monthNumber_->value() == QString::number(last.month())) {
        year_->setValue(QString::number(today.year()));
        monthNumber_->setValue(QString::number(today.month()));
    }
    // Rows stand in the order of the days from index 0, so the 15th is row 14. When a new month
    // begins, the old sheet stays open and requireShown refuses entries until the next search.
    if (month_.isOpen() && month_.year() == today.year() && month_.month() == today.month()) {
        month_.rows.setCurrentAt(today.day() - 1);
        goToNext();
    }
}

// Nothing on the sheet says whose it is.
void ClimateForm::requireShown() const {
    // Compared with what was loaded last. Before the first search the loaded month is 0, which no
    // choice has, so this throws then, too.
    if (department_->value() != month_.department() ||
        TextToInt(year_->value().trimmed(), 0) != month_.year() ||
        monthNumber_->value().toInt() != month_.month())
        throw Failure("所选的部门或月份还没有显示，请先[汇总]！");
}

void ClimateForm::remove() {
    if (!month_.isOpen())
        return;
    requireShown();
    // month_.remove opens the month again, so unsaved entries go together with the stored ones.
    if (Confirm(this, "您确信要删除本月温湿度记录记录吗?") &&
        attempt(this, "删除失败！", [this] { month_.remove(); }))
        MsgBox(this, "删除成功！", "提示：", QMessageBox::Information);
}

bool ClimateForm::mayLeave() {
    return !month_.isChanged() || Confirm(this, "数据还没有保存，您确信要退出吗？");
}

void ClimateForm::closeEvent(QCloseEvent* event) {
    finishSilently(this); // what is being typed is a change, too
    event->setAccepted(mayLeave());
}

QualityPrint ClimateForm::printed() const {
    // Year, month and department are those of the last search, so the header agrees with the rows
    // whatever the boxes show now.
    const QString year = QString::number(month_.year()), month = QString::number(month_.month());
    return {.grid = *grid_,
            .caption = caption,
            .report = "WSDJLB",
            .pageHeader = "年度:" + year + "月份:" + month + "    部门:" + departmentName_,
            .named = {{"年度", year}, {"月份", month}, {"部门", departmentName_}}};
}
