/*
 * Edits the single row of options for the discount on the whole store. The base class handles the
 * plain fields; the constructor unpacks SYRQ1 into weekday boxes and SYBM into ticks on a
 * department grid, and complete() packs them into text again. Because those ticks live outside the
 * row, marks() takes a picture of them that hasUnsavedChanges() can compare.
 */
#include "core/rules/rights.h"
#include "core/ui/formdialog.h"
#include "masterdata/lookup/lists.h"
#include "members/optionsrowform.h"
#include "members/promotions/promotionforms.h"
#include "members/promotions/schemes.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>

namespace {

class TFormZpcx_All : public OptionsRowForm {
public:
    TFormZpcx_All()
        : OptionsRowForm("TFormZpcx_All", "全场打折方案",
                         {{{"QCDZ_QY", "启用全场打折", FieldKind::Check},
                           {"QCDZ_VIP", "全场打折仅适用于会员", FieldKind::Check}},
                          {{"QCDZ_BL", "全场打折率："}, {.widget = new QLabel("%")}},
                          {{"QCDZ_JFBS", "积分倍数："}, {.widget = new QLabel("（为＂0＂时表示不积分）")}},
                          {{.field = "SYRQ2", .caption = "适用每月的某一天：", .width = 200},
                           {.widget = new QLabel("（请用逗号分隔每一天）")}}}) {
        const RowView stored = options.at(0);
        for (const char* name : {"星期一", "星期二", "星期三", "星期四", "星期五", "星期六", "星期日"}) {
            auto* tick = new QCheckBox(name);
            // The list's size is the index of the box being made, as the box is appended right
            // after: 0 for Monday, 6 for Sunday.
            tick->setChecked(stored.text("SYRQ1").contains(digitOf(weekdays_.size())));
            weekdays_ << tick;
        }
        // Exists only in this form's copy of the department list, to hold the ticks of the grid.
        departments_.addColumn({.name = "XZ_FLAG", .width = 1});
        for (int i = 0; i < departments_.count(); ++i)
            departments_.at(i).set(
                "XZ_FLAG", holdsRight(stored.text("SYBM"), departments_.at(i).text("BM")) ? "T" : "F");
        showRows(departments_, {markColumn(), {"BM", "编码"}, {"MC", "名称", 260}});
        column->addWidget(rowOf(QList<QWidget*>(weekdays_.begin(), weekdays_.end())));
        column->addWidget(rowOf({new QLabel("适用部门："), nullptr, markButtons(departments_)}));
        column->addWidget(grid, 1);
        grid->show();
        // Has to come after all ticks are set, or the window would count as changed from the
        // start.
        opened_ = marks();
    }

protected:
    bool hasUnsavedChanges() const override {
        return OptionsRowForm::hasUnsavedChanges() || marks() != opened_;
    }
    void complete(const Row& row) override {
        // Throws on a bad day before anything in the row is changed.
        row.set("SYRQ2", daysOfMonth(row.text("SYRQ2")));
        QString digits;
        for (qsizetype i = 0; i < weekdays_.size(); ++i)
            if (weekdays_[i]->isChecked())
                digits += digitOf(i);
        row.set("SYRQ1", digits);

        // SYBM is a comma-separated list of quoted codes. Codes that the grid doesn't show are
        // kept at the end, so saving doesn't lose them: with '01','99' stored, and 01 and 02 shown
        // and ticked, the result is '01','02','99'.
        QStringList marked, notShown = row.text("SYBM").split(',', Qt::SkipEmptyParts);
        for (int i = 0; i < departments_.count(); ++i) {
            const QString quoted = "'" + departments_.at(i).text("BM") + "'";
            notShown.removeAll(quoted);
            if (departments_.at(i).flag("XZ_FLAG"))
                marked << quoted;
        }
        row.set("SYBM", (marked + notShown).join(','));
        // The row now carries the ticks itself, so later changes are measured from here.
        opened_ = marks();
    }

private:
    // Monday is 0 and gives 1, Saturday is 5 and gives 6, and Sunday is 6 and wraps to 0. Reading
    // and writing SYRQ1 both depend on this.
    static QString digitOf(qsizetype daysAfterMonday) { return QString::number((daysAfterMonday + 1) % 7); }

    QStringList marks() const { // of days and departments
        QStringList marked;
        for (qsizetype i = 0; i < weekdays_.size(); ++i)
            if (weekdays_[i]->isChecked())
                marked << digitOf(i);
        // The prefix keeps a department with the code "1" from looking like Monday's digit.
        for (int i = 0; i < departments_.count(); ++i)
            if (const RowView department = departments_.at(i); department.flag("XZ_FLAG"))
                marked << "BM" + department.text("BM");
        return marked;
    }

    QStringList opened_;
    Dataset departments_ = LoadDepartmentList({.withSections = false});
    QList<QCheckBox*> weekdays_;
};

} // namespace

void editStoreDiscount(QWidget* owner) {
    TFormZpcx_All form;
    showModally(owner, form, {640, 480});
}
