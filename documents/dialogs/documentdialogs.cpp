/*
 * Holds four modal dialogs about documents: choosing an audited document to copy from, viewing a
 * voucher, finding a drug among the lines and signing with a password. They keep nothing between
 * calls; each reads what it needs through the main connection and runs a dialog that lives as long
 * as the call. The first and the third hand a PickerList to a Picker, the others build their own
 * window. A cancelled choice or signature gives an empty answer, and a cancelled search leaves the
 * current line where it was.
 */
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "documents/dialogs/dialogs.h"
#include "documents/document.h"
#include "documents/sources.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "masterdata/pickers/picker.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// Which documents are offered to copy from.
class ReferenceFilters : public QWidget {
public:
    // Sets the starting values before onChange() connects anything, so building the filters starts
    // no search. Ended documents are left out just where the table has the column ZZ; otherwise
    // the condition would name a column that doesn't exist.
    ReferenceFilters(const ReferenceRequest& request, const TableInfo& table)
        : partner_(request.partner), served_(request.toServe ? request.department : QString()),
          departmentColumn_(documentKindIn(table.name).department), table_(table.name),
          leavesOutEnded_((request.mode == 4 || request.toDeliver) && table.column("ZZ")),
          period_(new PeriodBar), department_(new ChoiceBox), held_(new QCheckBox("限制往来单位")),
          unused_(new QCheckBox("仅显示未引用单据")) {
        const bool offersUnused = request.mode == 4, hasPartner = !partner_.isEmpty();
        department_->setObjectName("ComboBox_BM");
        department_->setMinimumWidth(160);
        department_->setChoices(choicesOf(LoadDepartmentList({.all = true})));
        // The department to be served may be missing from the list offered to this user. It is
        // added from the wider list, so that setValue() below finds it.
        if (!served_.isEmpty() && department_->findData(served_) < 0)
            for (const Choice& choice : choicesOf(LoadDepartmentList({.ofUser = false})))
                if (choice.value == served_)
                    department_->addItem(choice.text, choice.value);
        department_->setValue(request.department.isEmpty() ? "%" : request.department);
        held_->setObjectName("CheckBox1");
        held_->setChecked(hasPartner && FormDM->DefaultIni.flag("Public", "LIMIT_WLDW", false));
        unused_->setObjectName("CheckBox2");
        unused_->setChecked(offersUnused);

        auto* row = new QHBoxLayout(this);
        row->setContentsMargins({});
        for (QWidget* part :
             std::initializer_list<QWidget*>{period_, new QLabel("部门"), department_, held_, unused_})
            row->addWidget(part);
        row->addStretch();
        // Hiding a box doesn't uncheck it, and condition() looks at the check mark alone: in mode
        // 2 the list is still held to the partner when LIMIT_WLDW is set.
        held_->setVisible(hasPartner && request.mode != 2);
        unused_->setVisible(offersUnused);
    }

    void onChange(const std::function<void()>& run) {
        period_->changed = run;
        connect(department_, &ChoiceBox::valueChanged, this, run);
        for (QCheckBox* box : {held_, unused_})
            connect(box, &QCheckBox::toggled, this, run);
    }

    // For a typed number, the period, the partner, the audit mark and the chosen department don't
    // count, but the user's departments still do. Unaudited documents can therefore turn up, which
    // is why ChooseReferenceDocument() checks SH afterwards.
    Condition withNumber(const QString& beginning) const {
        Condition all{"ID like ? escape '!'", {beginningWith(beginning)}};
        return all += inDepartments("%");
    }
    // The parts are appended as text, so the values have to be added in the order of their
    // question marks. The period comes first, which lets the others start with "and".
    Condition condition() const {
        Condition all = period_->condition("RQ");
        all.sql += " and SH = 'T'";
        if (leavesOutEnded_)
            all.sql += " and ZZ <> 'T'";
        all += inDepartments(department_->value());
        if (held_->isChecked()) {
            all.sql += " and DWBM = ?";
            all.values << partner_;
        }
        // Dropping the last three characters turns a header table into the name of its document:
        // DHD_ZB becomes DHD.
        if (unused_->isChecked())
            all.sql += " and " + isUnnamed(table_.chopped(3));
        return all;
    }

private:
    // Limits the documents to the user's own departments, widened by the served one if there is
    // one. The user's own condition stands alone when nobody is served, when it is empty and so
    // restricts nothing, or when another department was chosen. With "%" chosen and 0102 served,
    // documents of 0102 are found besides his own.
    Condition inDepartments(const QString& chosen) const {
        const Condition own = ofOwnDepartments(departmentColumn_, chosen);
        if (served_.isEmpty() || own.sql.isEmpty() || (chosen != "%" && chosen != served_))
            return own;
        // The parentheses are needed because other conditions are joined with "and", which binds
        // tighter than "or". The values of the user's own condition come first, like its question
        // marks.
        return {"(" + own.sql + " or " + departmentColumn_ + " like ? escape '!')",
                own.values + QVariantList{beginningWith(served_)}};
    }

    const QString partner_, served_, departmentColumn_, table_;
    const bool leavesOutEnded_; // a terminated order is delivered no more
    PeriodBar* period_;
    ChoiceBox* department_;
    QCheckBox *held_, *unused_;
};

} // namespace

// Offers the documents that pass the filters or match a typed number, and returns the number of
// the chosen one. The answer is empty when the user cancels or the document isn't audited.
QString ChooseReferenceDocument(QWidget* owner, const ReferenceRequest& request) {
    const TableInfo* table = &knownTable(request.table, {"ID"});
    auto* filters = new ReferenceFilters(request, *table);
    QStringList fields = {"ID"};
    PickerList list{.name = "TFormCX_CKDJ_" + table->name,
                    .caption = "参考单据-" + request.title,
                    .columns = {{.field = "ID", .width = 140}},
                    .prompt = "单据编号",
                    .key = "ID",
                    .whenEmpty = request.mode == 4
                                     ? "没有单据，请不勾选[仅显示未引用单据]、选择其他时段或输入单号"
                                     : "该时段没有单据，请选择其他时段或输入单号",
                    .filters = filters};
    // Columns the table doesn't have are skipped silently, so a request may name more than its
    // table offers. ID is already in the list and would otherwise appear twice.
    for (const QString& name : request.columns)
        if (name != "ID" && table->column(name)) {
            // The expression for the partner's name refers to the header table as Z, but the query
            // below uses no alias, so "Z." is replaced, for example by "DHD_ZB.".
            fields << (name == "DWMC"
                           ? ofSeenPartner(table->name).replace("Z.", table->name + '.') + " as DWMC"
                           : name);
            list.columns << GridColumn{.field = name};
        }
    // A number that is typed finds its document whatever the filters say.
    list.find = [=](const PickerSearch& search) {
        const QString sql = QString("select %1 from %2 where ").arg(fields.join(", "), table->name);
        const bool isTyped = !search.text.isEmpty();
        const Condition wanted = isTyped ? filters->withNumber(search.text) : filters->condition();
        // Only a typed search is cut off at pickerLimit. Without one, the period bounds the list,
        // which runs from the oldest document to the newest, or the other way round for documents
        // to be served.
        const QString order = isTyped           ? " order by ID limit " + QString::number(pickerLimit)
                              : request.toServe ? " order by RQ desc, ID desc" // the older ones were served
                                                : " order by RQ, ID";
        return database().select(sql + wanted.sql + order, wanted.values, table->name);
    };

    Picker picker(owner, std::move(list));
    filters->onChange([&picker] { picker.search(); });
    if (!picker.choose())
        return {};
    const QString number = picker.row().text("ID");
    // A null SH counts as not audited too, since it doesn't read as "T".
    if (database().value("select SH from " + table->name + " where ID = ?", {number}).toString() != "T") {
        MsgBox(owner, "该单还没有审核通过！");
        return {};
    }
    return number;
}

// --- vouchers

void ShowVoucher(QWidget* owner, const QString& voucherNumber, const QString& amountsRight) {
    if (LacksDocumentRight(owner, "JZPZ", "See"))
        return;
    // Declared before the dialog so that they outlive it: its grids hold pointers to both
    // datasets.
    Dataset vouchers, lines;
    vouchers.open(database(), "JZPZ_ZB", "PZH = ?", {voucherNumber}, "RQ, ID");
    // An empty number is refused even if rows were found, because vouchers without a number would
    // match it.
    if (voucherNumber.isEmpty() || vouchers.isEmpty()) {
        MsgBox(owner, "该单据还没有生成记帐凭证！");
        return;
    }
    QDialog dialog(owner);
    dialog.setObjectName("TFormCX_JZPZ");
    dialog.setWindowTitle("调阅记帐凭证");
    auto* top = new DataGrid(&vouchers, {{.field = "ID", .width = 165},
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
    // Fills the lower grid with the lines of the voucher selected above. It is called once by hand
    // for the first voucher, before the lower grid gets its dataset, and from then on whenever the
    // upper cursor moves.
    const auto load = [&] {
        lines.open(database(), "JZPZ_MX", "ID = ?", {vouchers.current().value("ID")}, "XH");
    };
    top->moved = load;
    load();
    bottom->setDataset(&lines);
    bottom->setColumns({{.field = "ZY", .width = 200},
                        {.field = "KMBM", .width = 100},
                        {.field = "KMQC", .width = 260},
                        {.field = "JFJE", .width = 110, .right = amountsRight},
                        {.field = "DFJE", .width = 110, .right = amountsRight}});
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
    if (lines.has("YPTM")) // found by it, but it isn't shown
        list.columns << GridColumn{.field = "YPTM", .visible = false};

    // Lines don't keep the initials of their drugs.
    QHash<QString, QString> initials;
    // The hash keeps one entry per drug, so three lines of two drugs ask for two codes. A drug
    // missing from BM_YP keeps empty initials.
    for (int i = 0; i < lines.count(); ++i)
        initials.insert(lines.at(i).text("YPBM"), {});
    // The codes are asked for in groups, which limits the number of question marks in one query.
    for (const QVariantList& codes : inGroups(QVariantList(initials.keyBegin(), initials.keyEnd()))) {
        const Dataset drugs = database().select(
            "select BM, JP from BM_YP where BM in " + marksFor(codes.size()), codes, "BM_YP");
        for (int i = 0; i < drugs.count(); ++i)
            initials.insert(drugs.at(i).text("BM"), drugs.at(i).text("JP"));
    }
    list.all.addColumn({"JP"});
    for (int i = 0; i < list.all.count(); ++i)
        list.all.at(i).set("JP", initials.value(list.all.at(i).text("YPBM")));

    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return;
    // The picker's row belongs to the copy; its id leads back to the same line in the caller's
    // dataset.
    const Row line(&lines, picker.row().id());
    lines.setCurrent(line);
    if (!count)
        return;
    // From here on the cursor has already moved: giving up the quantity or leaving it empty counts
    // nothing, but the line stays current.
    const auto text = InputValue(owner, "搜索药品", line.text("YPMC") + "  [实盘数量]");
    if (!text || text->isEmpty())
        return;
    refuse(CheckDecimalText(*text, "实盘数量"));
    count(line, text->toDouble());
}

// --- signing

std::optional<CodeName> SignOff(QWidget* owner, const QString& department, const QString& post,
                                const QString& first) {
    // Offers active employees whose department code begins with the given one, so 01 also takes in
    // people of 0102. GW is searched for the post as a part of its text, which finds people who
    // hold several.
    const Dataset people = database().select("select BM, MC from BM_YG where QY_FLAG = 'T' and BMBM like ? "
                                             "escape '!' and GW like ? escape '!' and BM <> ? order by BM",
                                             {beginningWith(department), containing(post), first}, "BM_YG");
    const QString whose = department.isEmpty() ? QString() : "为[" + LookupName("BM_BM", department) + "]";
    if (WarnIf(owner, people.isEmpty(),
               "没有可以签字的员工！\n\n请在[基础资料->员工资料]中" + whose + "设置[" + post + "]的员工！"))
        return std::nullopt;

    QDialog dialog(owner);
    dialog.setObjectName("TFormSign");
    dialog.setWindowTitle("密码签字");
    auto* name = new ChoiceBox;
    name->setObjectName("ComboBox1");
    name->setMinimumWidth(200);
    name->setChoices(choicesOf(people));
    // The user himself is preselected if he may sign, otherwise the one candidate there is. With
    // several others the name stays empty, so that nobody signs under a name he didn't choose.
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

    // Lives outside the handler because it has to survive until the dialog has closed. It is set
    // only after the password was verified, right before accept().
    std::optional<CodeName> signer;
    auto* layout = new QVBoxLayout(&dialog);
    layout->addLayout(form);
    layout->addWidget(okAndCancel(&dialog, [&] {
        attempt(&dialog, {}, [&] {
            name->finishEntry();
            // A name that isn't in the list gives a null row and so an empty text, which
            // CheckFilled() reports; the password check below is never reached without a person.
            const RowView person = people.find({{"BM", name->value()}});
            if (CheckFilled(&dialog, person ? person.text("MC") : QString(), "操作员"))
                return;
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
