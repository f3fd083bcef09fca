/*
 * Dialogs around a document: finding an earlier one to refer to, showing its vouchers, jumping to
 * a drug among its lines and signing with a password. The two searches hand a PickerList to a
 * Picker and go on with the row picked there; the other two build a QDialog of their own and run
 * it. They read through FormDM->MainConnection, which must exist before. A cancelled choice comes
 * back as an empty text or as nothing, and a cancelled line search leaves the current line as it
 * was.
 */
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/rules/periods.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lists.h"
#include "masterdata/patterns.h"
#include "masterdata/picker.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

static Database& database() {
    return *FormDM->MainConnection;
}

QString ChooseReferenceDocument(QWidget* owner, const ReferenceRequest& request) {
    const TableInfo* table = &knownTable(request.table, {"ID"});
    // Transfers belong to the department that gives.
    const QString departmentColumn = table->column("BMBM") ? "BMBM" : "DCBMBM";
    // Mode 4 offers the mark for used documents; the partner limit needs a partner and isn't
    // offered in mode 2.
    const bool canMark = request.mode == 4, canHold = !request.partner.isEmpty() && request.mode != 2;

    auto* filters = new QWidget;
    auto* period = new QComboBox;
    period->addItems(PeriodNames());
    period->setMaxVisibleItems(20);
    auto* from = new DateBox;
    from->setObjectName("DateTimePicker1");
    from->setDate(FormDM->BusinessDate);
    auto* to = new DateBox;
    to->setObjectName("DateTimePicker2");
    to->setDate(FormDM->BusinessDate);
    auto* department = new ChoiceBox;
    department->setObjectName("ComboBox_BM");
    department->setMinimumWidth(160);
    department->setChoices(choicesOf(LoadDepartmentList({.all = true})));
    department->setValue(request.department.isEmpty() ? "%" : request.department);
    auto* held = new QCheckBox("限制往来单位");
    held->setObjectName("CheckBox1");
    // The search reads both boxes even when they are hidden, so neither may start ticked unless it
    // applies.
    held->setChecked(canHold && FormDM->DefaultIni.flag("Public", "LIMIT_WLDW", false));
    auto* unused = new QCheckBox("仅显示未引用单据");
    unused->setObjectName("CheckBox2");
    unused->setChecked(canMark);
    auto* line = new QHBoxLayout(filters);
    line->setContentsMargins({});
    for (QWidget* part :
         std::initializer_list<QWidget*>{new QLabel("日期"), from, new QLabel("至"), to, period,
                                         new QLabel("部门"), department, held, unused})
        line->addWidget(part);
    line->addStretch();
    from->setFixedWidth(130);
    to->setFixedWidth(130);
    held->setVisible(canHold);
    unused->setVisible(canMark);

    QStringList names = {"ID"};
    PickerList list{.name = "TFormCX_CKDJ_" + table->name,
                    .caption = "参考单据-" + request.title,
                    .prompt = "单据编号",
                    .key = "ID",
                    .filters = filters};
    list.columns << GridColumn{.field = "ID", .width = 140};
    // Requested columns that the table lacks are skipped, as are repeated ones, so a request that
    // names ID doesn't select it twice.
    for (const QString& name : request.columns)
        if (const Column* column = table->column(name); column && !names.contains(column->name)) {
            names << column->name;
            list.columns << GridColumn{.field = column->name};
        }
    // Runs at each search. The column names and the request are copied into it, so `names` must be
    // complete here; the filter widgets are held as pointers and give their present state.
    list.find = [=](const PickerSearch& search) {
        QString sql = QString("select %1 from %2 where ").arg(names.join(", "), table->name);
        // A typed number is looked up by its beginning alone; period, department and ticks don't
        // narrow it.
        if (!search.text.isEmpty())
            return database().select(
                sql + QString("ID like ? escape '!' order by ID limit %1").arg(pickerLimit),
                {beginningWith(search.text)}, table->name);
        const Condition days = periodCondition("RQ", {from->date(), to->date()});
        sql += "SH = 'T' and " + days.sql;
        QVariantList values = days.values;
        // "%" stands for all departments, narrowed by the user's rights. Otherwise the code also
        // finds departments whose codes begin with it, "01" also "0101".
        if (department->value() == "%") {
            sql += DeptRightCondition(departmentColumn, "and");
        } else {
            sql += " and " + departmentColumn + " like ? escape '!'";
            values << beginningWith(department->value());
        }
        if (held->isChecked()) {
            sql += " and DWBM = ?";
            values << request.partner;
        }
        if (unused->isChecked())
            sql += " and YY <> 'T'";
        return database().select(sql + " order by RQ, ID", values, table->name);
    };

    // `list` is moved away here and must not be used below. The connections reach the picker by
    // reference and have it as their context, so they end with it.
    Picker picker(owner, std::move(list));
    const auto refresh = [&picker] { picker.search(); };
    QObject::connect(period, &QComboBox::activated, &picker, [=] {
        const Period chosen =
            ApplyPeriod(period->currentText(), FormDM->BusinessDate, {from->date(), to->date()});
        from->setDate(chosen.from);
        to->setDate(chosen.to);
        // Needed although the date boxes call refresh themselves: choosing the period that is
        // already set changes no date.
        refresh();
    });
    for (DateBox* box : {from, to})
        QObject::connect(box, &DateBox::dateChanged, &picker, refresh);
    for (QCheckBox* box : {held, unused})
        QObject::connect(box, &QCheckBox::toggled, &picker, refresh);
    QObject::connect(department, &ChoiceBox::valueChanged, &picker, refresh);
    if (!picker.choose())
        return {};
    const QString number = picker.row().text("ID");
    // The mark is written as soon as the choice is made, before the caller does anything with the
    // number. Later searches with the box ticked leave the document out.
    if (unused->isChecked())
        database().execute("update " + table->name + " set YY = 'T' where ID = ?", {number});
    return number;
}

// --- vouchers

void ShowVoucher(QWidget* owner, const QString& voucherNumber) {
    // Declared before the dialog, so that they outlive it: its grids keep pointers to them.
    Dataset vouchers, lines;
    vouchers.open(database(), "JZPZ_ZB", "PZH = ?", {voucherNumber}, "RQ, ID");
    if (voucherNumber.isEmpty() || vouchers.isEmpty()) {
        MsgBox(owner, "该单据还没有生成记帐凭证！");
        return;
    }
    QDialog dialog(owner);
    dialog.setObjectName("TFormCX_JZPZ");
    dialog.setWindowTitle("调阅记帐凭证");
    auto* top = new DataGrid(&vouchers, {{.field = "ID", .width = 130},
                                         {.field = "RQ"},
                                         {.field = "PZZ", .width = 60},
                                         {.field = "FJS", .width = 60},
                                         {.field = "DJMC", .width = 130},
                                         {.field = "DJID", .width = 140},
                                         {.field = "ZDR", .width = 70},
                                         {.field = "SHR", .width = 70}});
    top->setObjectName("DBGridEh1");
    auto* bottom = new DataGrid;
    bottom->setObjectName("DBGridEh2");
    const auto load = [&] {
        lines.open(database(), "JZPZ_MX", "ID = ?", {vouchers.current().value("ID")}, "XH");
    };
    // The first load is called by hand, so that `lines` is open before the lower grid takes it
    // over.
    top->moved = load;
    load();
    bottom->setDataset(&lines);
    bottom->setColumns({{.field = "ZY", .width = 200},
                        {.field = "KMBM", .width = 100},
                        {.field = "KMQC", .width = 260},
                        {.field = "JFJE", .width = 110},
                        {.field = "DFJE", .width = 110}});
    bottom->setFooter("ZY", {"JFJE", "DFJE"});
    auto* close = new QPushButton("关闭[&C]");
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::reject);
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(top, 1);
    layout->addWidget(bottom, 2);
    layout->addWidget(close, 0, Qt::AlignRight);
    dialog.resize(dialog.sizeHint().width(), 480);
    runDialog(dialog);
}

// --- search in the lines

void SearchInDocument(QWidget* owner, Dataset& lines,
                      const std::function<void(const Row& line, double counted)>& count) {
    if (lines.isEmpty())
        return;
    PickerList list{.name = "TFormSearchYP",
                    .caption = "搜索药品",
                    .columns = {{.field = "YPBM", .width = 90},
                                {.field = "YPMC", .width = 150},
                                {.field = "YPGG", .width = 100},
                                {.field = "SCCJ", .width = 150}},
                    .all = lines,
                    .key = "YPBM"};
    for (const char* field : {"SCPH", "SL", "SPSL"})
        if (lines.has(field))
            list.columns << GridColumn{.field = field, .width = 80};

    // Lines don't keep the initials of their drugs.
    QHash<QString, QString> initials;
    // The hash serves as a set first: a drug on several lines is asked for once.
    for (int i = 0; i < lines.count(); ++i)
        initials.insert(lines.at(i).text("YPBM"), {});
    const QStringList codes = initials.keys();
    // Asks for at most 500 codes at a time, which bounds the placeholders in one statement: 1200
    // codes make queries of 500, 500 and 200.
    for (qsizetype from = 0; from < codes.size(); from += 500) {
        QVariantList some;
        for (const QString& code : codes.mid(from, 500))
            some << code;
        const Dataset drugs = database().select("select BM, JP from BM_YP where BM in (" +
                                                    QStringList(some.size(), "?").join(",") + ")",
                                                some, "BM_YP");
        for (int i = 0; i < drugs.count(); ++i)
            initials.insert(drugs.at(i).text("BM"), drugs.at(i).text("JP"));
    }
    // The initials go into the picker's rows; a drug that BM_YP doesn't have gets empty ones.
    list.all.addColumn({"JP"});
    for (int i = 0; i < list.all.count(); ++i)
        list.all.at(i).set("JP", initials.value(list.all.at(i).text("YPBM")));

    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return;
    // The picked row belongs to the picker's list. Its id leads back to the document's line
    // because that list was filled from `lines`, so `lines` must not be opened anew in between.
    const Row line(&lines, picker.row().id());
    lines.setCurrent(line);
    if (!count)
        return;
    // A cancel and an empty text both leave the line uncounted. A typed "0" is not empty, so it
    // goes on to be parsed like other numbers.
    const auto text = InputValue(owner, "搜索药品", line.text("YPMC") + "  [实盘数量]");
    if (!text || text->isEmpty())
        return;
    QVariant counted;
    const QString refusal = ParseDecimalText(*text, "实盘数量", counted);
    if (!refusal.isEmpty())
        throw Failure(refusal);
    count(line, counted.toDouble());
}

// --- signing

std::optional<CodeName> SignOff(QWidget* owner, const QString& department, const QString& post) {
    // Offers employees in use whose department code begins with the given one and whose posts
    // contain the given one.
    const Dataset people = database().select("select BM, MC from BM_YG where QY_FLAG = 'T' and BMBM like ? "
                                             "escape '!' and GW like ? escape '!' order by BM",
                                             {beginningWith(department), containing(post)}, "BM_YG");

    QDialog dialog(owner);
    dialog.setObjectName("TFormSign");
    dialog.setWindowTitle("密码签字");
    auto* name = new ChoiceBox;
    name->setObjectName("ComboBox1");
    name->setMinimumWidth(200);
    name->setChoices(choicesOf(people));
    // The logged-in user is proposed if he is on the list, otherwise a sole candidate; with
    // several others the name stays empty.
    if (people.find({{"BM", FormDM->UserCode}}))
        name->setValue(FormDM->UserCode);
    else if (people.count() == 1)
        name->setValue(people.at(0).text("BM"));
    auto* password = new QLineEdit;
    password->setObjectName("Edit1");
    password->setEchoMode(QLineEdit::Password);
    auto* form = new QFormLayout;
    form->addRow("操作员", name);
    form->addRow("密码", password);

    std::optional<CodeName> signer;
    auto* layout = new QVBoxLayout(&dialog);
    layout->addLayout(form);
    layout->addWidget(okAndCancel(&dialog, [&] {
        attempt(&dialog, {}, [&] {
            name->finishEntry();
            // Searched in the loaded list, so a code outside it gives no person, and the empty
            // name handed to CheckFilled ends the attempt before the password is looked at.
            const RowView person = people.find({{"BM", name->value()}});
            if (CheckFilled(&dialog, person ? person.text("MC") : QString(), "操作员"))
                return;
            // A wrong password keeps the dialog open with the text selected, so the next try
            // overwrites it. `signer` is still empty then, and a cancel answers nothing.
            if (!VerifyEmployeePassword(person.text("BM"), password->text())) {
                MsgBox(&dialog, "密码错,请重新填写！");
                password->selectAll();
                password->setFocus();
                return;
            }
            signer = {person.text("BM"), person.text("MC")};
            dialog.accept();
        });
    }));
    EnterAsTab(&dialog, {password});
    (name->value().isEmpty() ? static_cast<QWidget*>(name) : password)->setFocus();
    return runDialog(dialog) ? signer : std::nullopt;
}
