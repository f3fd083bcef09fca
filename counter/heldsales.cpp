/*
 * Finds sales that aren't posted yet and lets the cashier pick one to take up again.
 * ChooseHeldSale joins the parts: the checkboxes in Filters become a HeldSalesFilter, heldSales
 * turns that into a query, and matching narrows the rows by the text typed into the picker. The
 * checkbox states are read from the ini settings at the start and written back once the picker
 * closes. unfinishedPayments stands apart: it asks the same table for the count and sum of the
 * user's own slips whose payment is still open.
 */
#include "counter/heldsales.h"

#include "core/rules/context.h"
#include "core/rules/names.h"
#include "core/rules/periods.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "masterdata/pickers/picker.h"
#include "sales/salepayment.h"

#include <QBoxLayout>
#include <QCheckBox>

// SQL text and bound values grow together in one Condition: a part with a ? must bring its value
// in the same step, or later values land in the wrong places.
Dataset heldSales(const HeldSalesFilter& filter) {
    Condition wanted{"SH = 'F'", {}};
    if (filter.ofUser)
        wanted += isNameOf("ZDR", FormDM->UserCode);
    // No department doesn't mean no limit: the condition from DeptRightCondition then takes the
    // place of the single department.
    if (filter.department.isEmpty())
        wanted.sql += DeptRightCondition("BMBM", "and");
    else
        wanted += {"BMBM = ?", {filter.department}};
    return FormDM->MainConnection->select("select RQ, ID, ZY, " + ofSeenPartner("XSD_ZB") +
                                              " as DWMC, ZSL, ZJE, ZSE, ZHJ, XJS, QQJE, ZZK, BMMC, JBRMC, "
                                              "ZDR, BZ from XSD_ZB Z where " +
                                              wanted.sql + " order by RQ, ID desc",
                                          wanted.values, "XSD_ZB");
}

QString unfinishedPayments(bool alsoInCash) {
    const QDate today = FormDM->BusinessDate;
    // addMonths stops at the end of a shorter month: from 31 March it goes back to the last day of
    // February.
    Condition wanted = periodCondition("Z.RQ", {today.addMonths(-1), today});
    wanted += isNameOf("Z.ZDR", FormDM->UserCode);
    // Either branch closes the bracket opened here. Without it "and" would bind tighter than "or",
    // and cash slips of other users and older periods would be counted too.
    wanted += {"Z.SH = 'F' and (" + someMoneyCame +
                   (alsoInCash ? " or (Z.SHR = '' and coalesce(Z.XJS, 0) <> 0))" : ")"),
               {}};
    const Dataset found = FormDM->MainConnection->select(
        "select count(*) as SL, sum(coalesce(Z.XJS, 0) + coalesce(Z.QQJE, 0)) as JE from XSD_ZB Z where " +
            wanted.sql,
        wanted.values);
    // An aggregate without "group by" gives one row even when nothing matches, so at(0) exists. JE
    // is null then, hence the count decides.
    if (found.at(0).integer("SL") == 0)
        return {};
    return QString("有%1张挂单的付款没有完成(%2元)")
        .arg(found.at(0).integer("SL"))
        .arg(FormatNumber(2, found.at(0).number("JE"), true));
}

namespace {

// The fields that a text is looked for in; of numbers the same value is wanted.
struct SearchField {
    // Offered in the picker and compared with its answer to find the entry again, so captions must
    // differ from each other.
    QString caption;
    QStringList texts, numbers;
};
const QList<SearchField> searchFields = {{"全部", {"DWMC", "ID", "JBRMC"}, {"ZSL", "ZJE"}},
                                         {"单号", {"ID"}, {}},
                                         {"客户", {"DWMC"}, {}},
                                         {"经办人", {"JBRMC"}, {}},
                                         {"总数量", {}, {"ZSL"}},
                                         {"总金额", {}, {"ZJE"}}};

std::function<bool(const RowView&)> matching(const PickerSearch& search) {
    // The result is used without comparing it with cend(): search.field has to be one of the
    // captions that ChooseHeldSale hands to the picker.
    const auto field = std::find_if(searchFields.cbegin(), searchFields.cend(),
                                    [&](const SearchField& field) { return field.caption == search.field; });
    bool isNumber = false;
    const double number = search.text.toDouble(&isNumber);
    // Text that is no number, such as "12a" under 总金额, gives an empty function, just as no text
    // does. Under 全部 it is still looked for in the text columns.
    if (search.text.isEmpty() || (field->texts.isEmpty() && !isNumber))
        return {};
    // Runs after this function has returned, so it holds copies. The iterator stays valid because
    // searchFields is constant and lives as long as the program.
    return [=, text = search.text](const RowView& sale) {
        // With "12" under 全部, a sale passes when its ID contains 12 or its ZSL or ZJE equals 12; a
        // quantity of 120 doesn't match.
        return std::any_of(field->texts.cbegin(), field->texts.cend(),
                           [&](const QString& name) {
                               return sale.text(name).contains(text, Qt::CaseInsensitive);
                           }) ||
               (isNumber &&
                std::any_of(field->numbers.cbegin(), field->numbers.cend(),
                            [&](const QString& name) { return snapped(sale.number(name) - number) == 0; }));
    };
}

class Filters : public QWidget {
public:
    explicit Filters(const QString& department) : department_(department) {
        auto* row = new QHBoxLayout(this);
        row->setContentsMargins(0, 0, 0, 0);
        // The tuples carry the addresses of the two members, so this loop is what sets the
        // pointers that the other methods use.
        for (const auto& [box, name, text, key] :
             {std::tuple(&ofUser_, "CheckBox_CZY", "仅提取当前操作员的挂单", "LIMIT_CZY"),
              std::tuple(&ofDepartment_, "CheckBox_BM", "仅提取当前操作员所在部门的挂单", "LIMIT_BM")}) {
            *box = new QCheckBox(text);
            (*box)->setObjectName(name);
            (*box)->setChecked(FormDM->DefaultIni.flag("Public", key, true));
            row->addWidget(*box);
        }
        row->addStretch();
    }

    HeldSalesFilter chosen() const {
        return {ofUser_->isChecked(), ofDepartment_->isChecked() ? department_ : QString()};
    }
    // Connected after the constructor has restored the stored states, so restoring them starts no
    // search.
    void onChange(const std::function<void()>& run) {
        for (QCheckBox* box : {ofUser_, ofDepartment_})
            connect(box, &QCheckBox::toggled, this, run);
    }
    void keep() const {
        FormDM->DefaultIni.keep("Public", "LIMIT_CZY", ofUser_->isChecked());
        FormDM->DefaultIni.keep("Public", "LIMIT_BM", ofDepartment_->isChecked());
    }

private:
    const QString department_; // that the window sells for
    QCheckBox *ofUser_, *ofDepartment_;
};

} // namespace

QString ChooseHeldSale(QWidget* owner, const QString& department) {
    auto* filters = new Filters(department);
    PickerList list{.name = "TFormXS_TD",
                    .caption = "提单(操作员：" + FormDM->UserName + ")",
                    .columns = {{.field = "RQ", .width = 140, .kind = CellKind::Moment},
                                {.field = "ID", .width = 130},
                                {.field = "ZY", .width = 160},
                                {.field = "DWMC", .width = 110},
                                {.field = "ZSL"},
                                {.field = "ZJE"},
                                {.field = "ZSE", .visible = false},
                                {.field = "ZHJ"},
                                {.field = "XJS", .caption = "已收"},
                                {.field = "QQJE", .caption = "付款待核对"},
                                {.field = "ZZK", .visible = false},
                                {.field = "BMMC"},
                                {.field = "JBRMC"},
                                {.field = "ZDR"},
                                {.field = "BZ"}},
                    .prompt = "",
                    .key = "ID",
                    .filters = filters};
    for (const SearchField& field : searchFields)
        list.searchFields << field.caption;
    // Reads the boxes anew at each search. It holds only a pointer to them, so they must live as
    // long as the picker searches.
    list.find = [=](const PickerSearch& search) {
        Dataset sales = heldSales(filters->chosen());
        sales.setFilter(matching(search));
        return sales;
    };
    Picker picker(owner, std::move(list));
    // Holds a reference to the local picker: the boxes mustn't be toggled once this function has
    // returned.
    filters->onChange([&picker] { picker.search(); });
    const bool chosen = picker.choose();
    // The boxes are remembered even when the cashier leaves without choosing a sale.
    filters->keep();
    return chosen && picker.row() ? picker.row().text("ID") : QString();
}
