/*
 * Lets the user put together conditions for a query and turns them into SQL with bound values and
 * a readable text. loadItems decides which fields may be asked for and fills the grid with saved
 * lines and empty ones; finish() makes one piece of SQL from each line that is filled in and joins
 * them with "and". A comparison's SQL depends on whether the field is a number, a day or a text.
 * Fields with names of people, partners or drugs take a longer way, so that earlier and present
 * names both match. The chosen lines can be stored per user and list for the next time.
 */
#include "masterdata/pickers/conditions.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "masterdata/lookup/patterns.h"

#include <QAction>
#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QPushButton>

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// What can be asked of a field. Only the comparison's name is stored.
struct Comparison {
    QString name;
    QString texts, numbers, days; // SQL by the field's kind, "" where it makes no sense
};
// Has a name of its own because sqlOf asks for it: its SQL is the same as that of "包含", and only
// the pattern bound to it differs.
const QString startsWith = "开头是";
// Days are compared so that a time of day in the column doesn't matter: "?+" is the next day.
const QList<Comparison> comparisons = {
    {"包含", "%1 like ? escape '!'", "", ""},
    {"等于", "%1 = ?", "coalesce(%1,0) = ?", "%1 >= ? and %1 < ?+"},
    {"不等于", "%1 <> ?", "coalesce(%1,0) <> ?", "(%1 is null or %1 < ? or %1 >= ?+)"},
    {startsWith, "%1 like ? escape '!'", "", ""},
    {"不包含", "%1 not like ? escape '!'", "", ""},
    {"大于", "", "coalesce(%1,0) > ?", "%1 >= ?+"},
    {"大于等于", "", "coalesce(%1,0) >= ?", "%1 >= ?"},
    {"小于", "", "coalesce(%1,0) < ?", "%1 < ?"},
    {"小于等于", "", "coalesce(%1,0) <= ?", "%1 < ?+"},
    {"为空", "%1 = ''", "%1 is null", "%1 is null"},
    {"不为空", "%1 <> ''", "%1 is not null", "%1 is not null"},
};

// An unknown name is taken as "包含". For a number or a day that comparison has no SQL, so finish()
// leaves such a line out.
const Comparison& comparison(const QString& name) {
    for (const Comparison& known : comparisons)
        if (known.name == name)
            return known;
    return comparisons.first();
}

// Every kind but "N" and "D" is treated as text. In the comparisons of numbers a null counts as 0,
// so "小于 5" finds empty fields as well; "为空" is the way to tell them from a real 0.
const QString& sqlFor(const Comparison& comparison, const QString& kind) {
    return kind == "N" ? comparison.numbers : kind == "D" ? comparison.days : comparison.texts;
}

// Tells from the SQL whether a comparison rules values out. This decides between "or" and "and"
// wherever a record has several names: one match is enough to find it, but all names must pass to
// keep it when a name is excluded.
bool excludes(const QString& form) {
    return form.contains("<>") || form.contains(" not ");
}

// Documents name records as they were called then, but who asks for one asks for all that is its. People are
// known by their names alone, others by the code beside it.
struct NamedThen {
    QString name, code, table;
};
std::optional<NamedThen> namedThen(const QString& field) {
    static const QList<NamedThen> known = {
        {"JBRMC", "", "BM_YG"}, {"XM", "", "BM_YG"}, {"DWMC", "DWBM", "BM_WLDW"}, {"YPMC", "YPBM", "BM_YP"}};
    for (const NamedThen& is : known)
        if (is.name == field)
            return is;
    // Other columns count as a person's name if the schema says that their names come from
    // BM_YG.MC. A new column of that sort thus needs no entry in the list above.
    for (const TableInfo& table : Catalogue::instance().tables())
        if (const Column* column = table.column(field); column && column->names == "BM_YG.MC")
            return NamedThen{field, "", "BM_YG"};
    return {};
}

// By the name in this column, or by another one of those who were renamed.
Condition underEitherName(const QString& form, const QVariant& value, const QString& column,
                          const QString& record, const QString& renamed, const QString& otherName) {
    // For "%1 = ?" a drug is found if its name equals the value or its code is among the renamed
    // ones with that name. For "%1 <> ?" the inner test is turned round with "not", which collects
    // the records that do have the unwanted name, and "not in" takes them out. The query in
    // renamed must already have a "where", since a further "and" is put behind it.
    const QString sql =
        excludes(form) ? "(%1 and (%2) not in (%3 and not (%4)))" : "(%1 or (%2) in (%3 and %4))";
    const auto on = [&](const QString& name) { return QString(form).replace("%1", name); };
    // The comparison appears twice in the SQL, once for each name, so the value is bound twice. A
    // form with more than one question mark wouldn't fit here.
    return {sql.arg(on(column), record, renamed, on(otherName)), {value, value}};
}

Condition thenOrToday(const NamedThen& is, const QString& column, const QString& form,
                      const QVariant& value) {
    const bool hasCode = !is.code.isEmpty();
    // With a code the pair is compared: D.DWMC becomes "D.DWBM, D.DWMC". A partner's document then
    // matches only if it has that partner's code and one of his former names.
    const QString record = hasCode ? QString(column).replace(is.name, is.code) + ", " + column : column;
    // GG_SCBM holds the former name in BM and the record as table, dot and code in TableName.
    // substr counts from 1, so the code after "BM_WLDW." begins at 7 + 2 = 9. The join leads from
    // there to the name the record has today.
    const QString renamed =
        QString("select %1F.BM from GG_SCBM F join %2 R on R.BM = substr(F.TableName, %3) "
                "where F.TableName like '%2.%'")
            .arg(hasCode ? "R.BM, " : "", is.table)
            .arg(is.table.size() + 2);
    return underEitherName(form, value, column, record, renamed, "R.MC");
}

// A drug is also found by what it was called before, as its documents still say.
Condition ofDrug(const QString& form, const QVariant& value) {
    // The other way round from thenOrToday: the column has today's name, and the former ones are
    // looked up. The 7 is where the code begins after "BM_YP.".
    return underEitherName(form, value, "Y.MC", "Y.BM",
                           "select substr(F.TableName, 7) from GG_SCBM F where F.TableName like 'BM_YP.%'",
                           "F.BM");
}

// A member's level is shown as "2 银卡会员", and found by all of that.
Condition ofLevel(const QString& column, const QString& form, const QVariant& value) {
    // The code, the name and both with a space between are tested, so "2", "银卡会员" and "2 银卡会员" all
    // lead to the same level. Each test has its own question mark, hence three values.
    QStringList tests;
    for (const char* shown : {"BM", "MC", "BM || ' ' || MC"})
        tests << QString(form).replace("%1", shown);
    return {QString("%1 in (select BM from BM_HYJB where %2)")
                .arg(column, tests.join(excludes(form) ? " and " : " or ")),
            {value, value, value}};
}

// Definitions are data too: only a column that the schema knows gets into a query.
bool isColumn(const QString& expression) {
    // Allows a plain name or one with an alias before it, such as "Z.DWMC", and captures the part
    // behind the dot. Anything with brackets, spaces or operators fails. It is enough that some
    // table of the schema has the column.
    static const QRegularExpression form("^(?:[A-Za-z]\\w*\\.)?([A-Za-z]\\w*)$");
    const auto match = form.match(expression);
    if (!match.hasMatch())
        return false;
    for (const TableInfo& table : Catalogue::instance().tables())
        if (table.column(match.captured(1)))
            return true;
    return false;
}

class TFormCX_TJ : public QDialog {
public:
    // The request is kept by reference and must outlive the dialog. loadItems comes before the
    // grid is made, because the choices for its first column are taken from names_ at that moment.
    TFormCX_TJ(QWidget* owner, const ConditionRequest& request)
        : QDialog(owner), request_(request), rows_(Dataset::ofTable("GG_CXTJ")) {
        setObjectName("TFormCX_TJ");
        setWindowTitle("设置查询.检索.汇总条件");
        loadItems();

        grid_ = new DataGrid(
            &rows_,
            {{.field = "MC",
              .caption = "项目",
              .width = 140,
              .editable = true,
              .kind = CellKind::Pick,
              .choices = choicesOf(names_)},
             {.field = "YSF", .caption = "比较", .width = 90, .editable = true, .kind = CellKind::Pick},
             {.field = "Z1",
              .caption = "条件值",
              .width = 230,
              .editable = true,
              .kind = CellKind::Pick,
              .freeText = true}});
        grid_->setObjectName("DBGridEh1");
        // Another field may be of another kind, for which the comparison chosen before has no SQL.
        // It is therefore set to the first one that suits the new field.
        grid_->changed = [this](Row row, const QString& field) {
            if (field == "MC")
                row.set("YSF", comparisonsFor(row).value(0));
            offerChoices();
        };
        grid_->moved = [this] { offerChoices(); };
        offerChoices();

        keep_ = new QCheckBox("自动保存查询条件");
        keep_->setObjectName("CheckBox1");
        // Without a list there is no key to store lines under, so the box is hidden and finish()
        // doesn't call keep().
        keep_->setVisible(!request_.list.isEmpty());
        keep_->setChecked(FormDM->DefaultIni.flag("CX_TJ", "AutoSave" + FormDM->UserCode, false));

        auto* bottom = new QHBoxLayout;
        addButton(bottom, "btAdd", "增加(&A)", [this] {
            add(rows_.current() ? rows_.current().text("MC") : names_.value(0));
            offerChoices();
            grid_->focusCell("Z1");
        });
        addButton(bottom, "btClear", "清空(&E)", [this] {
            for (int i = 0; i < rows_.count(); ++i) {
                const Row row = rows_.at(i);
                if (!sqlFor(comparison(row.text("YSF")), itemOf(row).text("LX")).contains('?'))
                    row.set("YSF", comparisonsFor(row).value(0)); // "为空" asks without a value
                row.set("Z1", "");
            }
            grid_->focusCell("Z1");
        });
        bottom->addWidget(keep_);
        bottom->addStretch();
        addButton(bottom, "btOK", "确定(&O)", [this] { finish(); })->setDefault(true);
        addExitButton(bottom, "btCancel", "取消(&C)", [this] { reject(); });
        grid_->entered = [this] { goOn(); };
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(grid_, 1);
        layout->addLayout(bottom);
        resize(sizeHint().width(), 400);
        grid_->focusCell("Z1");
    }

    ChosenCondition condition;

private:
    // The fields of a list's own rows.
    static Dataset itemsOf(const Dataset& rows) {
        Dataset items = Dataset::ofTable("GG_CXXM");
        for (const Column& column : rows.columns()) {
            const Row item = items.append();
            item.set("MC", QString(column.caption).remove('|'));
            item.set("ZD", column.name);
            // These letters are what sqlFor and sqlOf go by: "N" for numbers, "D" for days, and
            // "C" for the rest, which is handled as text.
            item.set("LX", column.isNumber() ? "N" : column.isDate() ? "D" : "C");
        }
        return items;
    }

    void loadItems() {
        // A request without a list gets the fields defined for "PUBLIC".
        const Dataset known =
            database().select("select MC, ZD, LX, QZ from GG_CXXM where BB = ? order by XH",
                              {request_.list.isEmpty() ? "PUBLIC" : request_.list}, "GG_CXXM");
        // Rows with a list offer their own columns first, and definitions only add names that are
        // still missing. In the other cases the definitions are the only source.
        if (request_.rows && !request_.list.isEmpty())
            items_ = itemsOf(*request_.rows);
        else
            items_ = Dataset::ofTable("GG_CXXM");
        for (int i = 0; i < known.count(); ++i) // what the rows themselves don't say
            if (!items_.find({{"MC", known.at(i).value("MC")}}))
                items_.append().copyFrom(known.at(i));
        for (int i = 0; i < items_.count(); ++i) {
            const RowView item = items_.at(i);
            const QString name = item.text("MC");
            // A field without a usable column is dropped here, before it can be chosen, and so is
            // one whose answer the user may not see.
            if (columnOf(item).isEmpty() || !maySeeAnswer(item))
                continue;
            // With rows but no list, the common fields are cut down to those that the rows show.
            // The last part of a caption counts: a column headed "A|B" lets the field "B" in. "单位"
            // is left out in any case.
            if (request_.rows && request_.list.isEmpty()) {
                const auto& shown = request_.rows->columns();
                if (name == "单位" || std::none_of(shown.begin(), shown.end(), [&](const Column& column) {
                        return column.caption.section('|', -1) == name;
                    }))
                    continue;
            }
            names_ << name;
        }
        const Dataset kept =
            database().select("select MC, YSF, Z1 from GG_CXTJ where CZYBM = ? and BB = ? order by XH",
                              {FormDM->UserCode, request_.list}, "GG_CXTJ");
        // Saved lines whose field is no longer offered are passed over. The same field may come
        // back in several lines, as a range needs two.
        for (int i = 0; i < kept.count(); ++i)
            if (names_.contains(kept.at(i).text("MC")))
                rows_.append().copyFrom(kept.at(i));
        // A line for each other field: the user only types what he asks for.
        for (const QString& name : std::as_const(names_))
            if (!rows_.find({{"MC", name}}))
                add(name);
        if (!rows_.isEmpty())
            rows_.setCurrent(rows_.at(0));
    }

    QString columnOf(const RowView& item) const {
        const QString field = item.text("ZD");
        // A column given with the request goes first and is taken as it is, so the caller answers
        // for its SQL. Only a definition's own text has to pass isColumn; an empty result means
        // that the field can't be asked for.
        const QString column = request_.columns.value(field);
        return !column.isEmpty() ? column : isColumn(field) ? field : QString();
    }

    // Whoever may ask for a partner's documents learns who he is: "客户" is the column of that caption.
    static bool maySeeAnswer(const RowView& item) {
        const QString field = item.text("ZD");
        // Only fields of the alias Z are checked. The two characters "Z." are cut off, and the
        // field is refused as soon as one table has a column of that name and caption that the
        // user may not see.
        return !field.startsWith("Z.") ||
               std::ranges::none_of(Catalogue::instance().tables(), [&](const TableInfo& table) {
                   const Column* column = table.column(field.mid(2));
                   return column && column->caption == item.text("MC") && !maySee(*column);
               });
    }

    RowView itemOf(const RowView& row) const { return items_.find({{"MC", row.value("MC")}}); }

    QStringList comparisonsFor(const RowView& row) const {
        QStringList names;
        for (const Comparison& known : comparisons)
            if (!sqlFor(known, itemOf(row).text("LX")).isEmpty())
                names << known.name;
        return names;
    }

    // Appends a line with the first comparison that suits its field and makes it current. The
    // field must be set before the comparison, which is looked up by it.
    Row add(const QString& name) {
        const Row row = rows_.append();
        row.set("MC", name);
        row.set("YSF", comparisonsFor(row).value(0));
        rows_.setCurrent(row);
        return row;
    }

    // To the next value: what stands before it is mostly right.
    void goOn() {
        // From a value the way leads to the next line, from another column to the value of the
        // same line. With five lines, entering the value at position 4 gives 5, which is past the
        // end, so the OK button gets the focus.
        const int next = rows_.positionOf(rows_.current()) + (grid_->currentField() == "Z1" ? 1 : 0);
        if (next >= rows_.count())
            return findChild<QPushButton*>("btOK")->setFocus();
        rows_.setCurrent(rows_.at(next));
        offerChoices();
        grid_->focusCell("Z1");
    }

    // The grid has one description per column, not per cell, so the choices must be set again
    // whenever the current line or its field changes. Fixed values come from QZ, separated by
    // commas; without them the cell becomes a plain one.
    void offerChoices() {
        const RowView row = rows_.current();
        if (!row)
            return;
        grid_->changeColumn("YSF",
                            [&](GridColumn& column) { column.choices = choicesOf(comparisonsFor(row)); });
        grid_->changeColumn("Z1", [&](GridColumn& column) {
            column.choices = choicesOf(itemOf(row).text("QZ").split(u',', Qt::SkipEmptyParts));
            column.kind = column.choices.isEmpty() ? CellKind::Usual : CellKind::Pick;
        });
    }

    void finish() {
        // Ends the entry in the open cell first, before the lines are read. If the grid refuses,
        // the dialog stays as it is.
        if (!grid_->finishEntry())
            return;
        ChosenCondition all;
        QStringList parts, texts;
        QList<Row> used;
        for (int i = 0; i < rows_.count(); ++i) {
            const Row row = rows_.at(i);
            const RowView item = itemOf(row);
            const Comparison& wanted = comparison(row.text("YSF"));
            const QString& form = sqlFor(wanted, item.text("LX"));
            const bool needsValue = form.contains('?');
            // Lines without a value are simply not asked, which is why every field can have a line
            // from the start. "为空" and "不为空" have no question mark and count without one.
            if (!item || form.isEmpty() || (needsValue && row.isEmpty("Z1")))
                continue;
            // sqlOf appends its values to the common list in the order of its question marks, so
            // the list fits the pieces once they are joined. A wrong date or number throws here,
            // before anything is stored or accepted.
            parts << sqlOf(item, wanted, form, row.text("Z1"), all.values);
            texts << readable(row);
            used << row;
        }
        // Brackets around the whole let callers add it to their own tests. Pieces that contain an
        // "or" bring their own brackets.
        if (!parts.isEmpty())
            all.sql = "(" + parts.join(" and ") + ")";
        all.text = texts.join("，");
        if (!request_.list.isEmpty())
            keep(used);
        condition = all;
        accept();
    }

    QString sqlOf(const RowView& item, const Comparison& wanted, const QString& form, const QString& text,
                  QVariantList& values) const {
        const QString kind = item.text("LX");
        QString sql = QString(form).replace("%1", columnOf(item));
        if (!form.contains('?'))
            return sql;
        if (kind == "D") {
            const QDate day = readDate(text);
            if (!day.isValid())
                throw Failure(QString("[%1]的值[%2]不是合法的日期！").arg(item.text("MC"), text));
            // "等于" for days is ">= ? and < ?+": for the 5th it binds the 5th and the 6th, which
            // takes in every time on that day. The plus signs are removed only after the loop, as
            // they tell which day belongs to which mark.
            for (qsizetype at = sql.indexOf('?'); at >= 0; at = sql.indexOf('?', at + 1))
                values << (sql.mid(at + 1, 1) == "+" ? day.addDays(1) : day);
            return sql.replace("?+", "?");
        }
        QVariant value = text;
        if (kind == "N") {
            if (const QString refusal = CheckDecimalText(text, item.text("MC")); !refusal.isEmpty())
                throw Failure(refusal);
            value = text.toDouble();
        } else if (form.contains("like")) {
            // Only "like" gets a pattern, in which the typed text is taken literally with the help
            // of the escape sign. "等于" and "不等于" bind the text as typed.
            value = wanted.name == startsWith ? beginningWith(text) : containing(text);
        }
        const QString column = columnOf(item), field = column.section('.', -1);
        const auto copied = namedThen(field);
        std::optional<Condition> found;
        // The special cases are tried from the narrowest on. A name with a code beside it is
        // compared by both only if the request's columns include that code, or if there are no
        // rows; otherwise the SQL would name a column that the query may not have, and the plain
        // comparison is used.
        if (field == "HYJB")
            found = ofLevel(column, form, value);
        else if (column == "Y.MC")
            found = ofDrug(form, value);
        else if (copied &&
                 (copied->code.isEmpty() || !request_.rows || request_.columns.contains(copied->code)))
            found = thenOrToday(*copied, column, form, value);
        // The condition found replaces the plain SQL made above and brings two or three values
        // instead of one.
        if (found) {
            values += found->values;
            return found->sql;
        }
        values << value;
        return sql;
    }

    static QString readable(const RowView& row) { return row.text("MC") + row.text("YSF") + row.text("Z1"); }

    void keep(const QList<Row>& used) {
        FormDM->DefaultIni.keep("CX_TJ", "AutoSave" + FormDM->UserCode, keep_->isChecked());
        // The old lines are deleted whether or not the box is checked, so clearing it also forgets
        // what was stored. Deleting and inserting share one transaction, and XH keeps the order in
        // which loadItems reads the lines back.
        database().write([&](Transaction& transaction) {
            Database& database = transaction.database();
            database.execute("delete from GG_CXTJ where CZYBM = ? and BB = ?",
                             {FormDM->UserCode, request_.list});
            for (int i = 0; i < used.size() && keep_->isChecked(); ++i) {
                const Row& row = used[i];
                database.execute(
                    "insert into GG_CXTJ (CZYBM, BB, XH, MC, YSF, Z1, Z2) values (?, ?, ?, ?, ?, ?, ?)",
                    {FormDM->UserCode, request_.list, i + 1, row.text("MC"), row.text("YSF"), row.text("Z1"),
                     readable(row).left(250)});
            }
        });
    }

    const ConditionRequest& request_;
    Dataset items_, rows_;
    QStringList names_;
    DataGrid* grid_;
    QCheckBox* keep_;
};

} // namespace

Condition ofPerson(const QString& column, const QString& form, const QVariant& value) {
    // The column itself is given as the name and the code is left empty, so the person is looked
    // up by name alone, whatever the column is called.
    return thenOrToday({column, "", "BM_YG"}, column, form, value);
}

std::optional<ChosenCondition> ChooseConditions(QWidget* owner, const ConditionRequest& request) {
    TFormCX_TJ dialog(owner, request);
    // Nothing means that the user left the dialog, and the caller should keep its conditions. A
    // confirmed dialog without any value gives a condition with empty SQL, which asks for
    // everything.
    return runDialog(dialog) ? std::optional(dialog.condition) : std::nullopt;
}

void showOn(QAction* command, const ChosenCondition& conditions) {
    // Whether conditions are set is told by the SQL, not by the text; the text with all conditions
    // goes into the tool tip.
    command->setText(conditions.sql.isEmpty() ? "条件[&T]" : "条件(已设)[&T]");
    command->setToolTip(conditions.text);
}
