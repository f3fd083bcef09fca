/*
 * Makes the ready filters that reports put in their definitions. Each function returns a
 * ReportFilter that describes a box and, where needed, how its choices follow another filter or
 * how a record is found by text or picked from a list. Nothing here keeps state: the report form
 * shows the boxes, calls these functions and holds the values. In the lists "%" stands for all,
 * while an empty code does so for records and typed texts.
 */
#include "reportframe/filters.h"

#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/search.h"

namespace {

// A table of one row with the fields that PlaceTree reads, BM as the key and MC as the text.
Dataset onePlace(const QString& code, const QString& name) {
    Dataset places({{"BM"}, {"MC"}});
    const Row row = places.append();
    row.set("BM", code);
    row.set("MC", name);
    return places;
}

using Pick = RowView (*)(QWidget* owner, const Dataset& found);

// Nothing when the user can't decide; an empty code when there is nothing to decide about.
std::optional<CodeName> oneOf(QWidget* owner, const Dataset& found, const QString& refusal, Pick pick) {
    // An empty code is an answer, unlike nullopt: the form accepts it and empties the box, where
    // nullopt makes it refuse the entry.
    if (found.isEmpty()) {
        MsgBox(owner, refusal);
        return CodeName();
    }
    // A row that tests false means that the user left the choice without taking one.
    const RowView row = pick(owner, found);
    return row ? std::optional(CodeName{row.text("BM"), row.text("MC")}) : std::nullopt;
}

// Searches first and then takes out the kinds that the user has no right to see: DWLX 1 without
// SEE_GHS, DWLX 3 without HY_SEE.
Dataset visiblePartners(const QString& text, const PartnerSearch& search) {
    const bool suppliers = hasOtherRight("SEE_GHS"), members = hasOtherRight("HY_SEE");
    Dataset found = FindPartners(text, search);
    // Runs backwards because a removal moves the later rows up: with row 2 gone, the former row 3
    // has been tested already and none is skipped.
    for (int i = found.count() - 1; i >= 0; --i)
        if (const int kind = found.at(i).integer("DWLX");
            (kind == 1 && !suppliers) || (kind == 3 && !members))
            found.remove(found.at(i));
    return found;
}

// The common part of the supplier and partner filters. The lambdas copy what they use, since they
// are called long after this function has returned.
ReportFilter partners(const FieldBox& box, PartnerSearch search, const QString& firstList) {
    search.disabled = true; // his documents are still there
    const QString refusal = box.field == "GHSBM" ? "无符合条件的供货商！" : "无符合条件的往来单位！";
    return {.box = box,
            .find =
                [=](QWidget* owner, const QString& text) {
                    return oneOf(owner, visiblePartners(text, search), refusal, PickPartnerFromResults);
                },
            .pick = [=](QWidget* owner) { return ChoosePartner(owner, firstList); }};
}

} // namespace

// The first choice is also the preset, so the order of the list decides what a new window asks
// for. An empty list gives an empty preset.
ReportFilter choiceFilter(const QString& field, const QString& caption, const QList<Choice>& choices) {
    return {.box = {.field = field, .caption = caption, .kind = FieldKind::Combo, .choices = choices},
            .preset = choices.value(0).value};
}

ReportFilter radioFilter(const QString& field, const QString& caption, const QList<Choice>& choices) {
    ReportFilter filter = choiceFilter(field, caption, choices);
    filter.box.kind = FieldKind::Radio;
    return filter;
}

// Has no preset, so a new window starts with an empty box, which leaves nothing out.
ReportFilter typedFilter(const QString& field, const QString& caption, const QList<Choice>& choices) {
    return {.box = {.field = field,
                    .caption = caption,
                    .kind = FieldKind::Combo,
                    .name = "ComboBox_" + field,
                    .choices = choices,
                    .freeText = true}};
}

ReportFilter textFilter(const QString& field, const QString& caption, const QStringList& texts) {
    return choiceFilter(field, caption, QList<Choice>{{"%", "全部"}} + choicesOf(texts));
}

// The list is read once, when the filter is made. The text in all replaces the name of "%" on
// screen and paper, and makes request() mark the field as partly.
ReportFilter departmentFilter(bool withSections) {
    const Dataset departments = LoadDepartmentList({.withSections = withSections, .all = true});
    ReportFilter filter = choiceFilter("BMBM", "部门：", choicesOf(departments));
    filter.box.name = "DBLookupComboboxEh_BM";
    filter.all = ownDepartments();
    return filter;
}

// Starts with "%" alone and gets its list from follow() once BMBM names a department. While that
// asks for all, the box is closed and back at "%".
ReportFilter storehouseFilter() {
    ReportFilter filter = choiceFilter("CKBM", "仓库：", {{"%", "全部"}});
    filter.box.name = "DBLookupComboboxEh_CK";
    filter.follows = "BMBM";
    filter.choices = [](const QString& department) {
        return choicesOf(LoadStorehouseList(department, true));
    };
    return filter;
}

ReportFilter drugCategoryFilter() {
    ReportFilter filter = choiceFilter("LB", "药品类别：", choicesOf(LoadCodeList("BM_YPLB", true)));
    filter.box.name = "DBLookupComboboxEh_LB";
    return filter;
}

ReportFilter supplierFilter() {
    return partners({.field = "GHSBM",
                     .caption = "供货商：",
                     .name = "Edit_GHSBM",
                     .button = "btChoiceGHS",
                     .nameField = "GHSMC"},
                    {.phones = false}, "GHS");
}

// firstList decides which list the picker opens with: "GHS" gives "GHS,KH", and any other text
// gives "KH,GHS".
ReportFilter partnerFilter(const PartnerSearch& search, const QString& firstList) {
    return partners({.field = "DWBM",
                     .caption = "往来单位：",
                     .name = "Edit_WLDW",
                     .button = "btWLDW",
                     .nameField = "DWMC"},
                    search, firstList == "GHS" ? "GHS,KH" : "KH,GHS");
}

// Follows the department as the storehouse does, but stays open while that asks for all; the
// function is then called with that value.
ReportFilter employeeFilter(const QString& field, const QString& caption) {
    ReportFilter filter = choiceFilter(field, caption, {{"%", "全部"}});
    filter.follows = "BMBM";
    filter.choices = [](const QString& department) {
        return choicesOf(LoadEmployeeList(department, {}, true));
    };
    filter.openForAll = true;
    return filter;
}

// The preset is "F", not an empty text; limits() names the filter on paper only when the value is
// "T".
ReportFilter checkFilter(const QString& field, const QString& caption) {
    return {.box = {.field = field, .caption = caption, .kind = FieldKind::Check}, .preset = "F"};
}

ReportFilter drugFilter(const QString& caption) {
    return {.box = {.field = "YPBM",
                    .caption = caption,
                    .name = "Edit_YPBM",
                    .button = "btChoiceYP",
                    .nameField = "YPMC"},
            .find =
                [](QWidget* owner, const QString& text) {
                    // oneOf() takes a plain function pointer, so this lambda must not capture
                    // anything.
                    return oneOf(owner, FindDrugs(text, {.by = DrugSearch::Record}), "无符合条件的药品！",
                                 [](QWidget* owner, const Dataset& found) {
                                     return PickDrugFromResults(owner, found);
                                 });
                },
            .pick = [](QWidget* owner) -> std::optional<CodeName> {
                // The dialog returns codes alone, so the name for the box is looked up afterwards.
                // An empty list is a cancel and leaves the filter as it is.
                const QStringList chosen = ChooseDrugs(owner, {.single = true});
                if (chosen.isEmpty())
                    return {};
                return CodeName{chosen.first(), LookupName("BM_YP", chosen.first())};
            }};
}

ReportTree drugCategoryTree() {
    // The top is a single made-up place with the key "%", so choosing it asks for all categories.
    // Its children are asked for with "*", and those of another place with its own code.
    return {.field = "LB", .caption = "药品类别：", .places = [](const QString& above) {
                return above.isEmpty() ? onePlace("%", "药品类别")
                                       : LoadCodeChildren("BM_YPLB", above == "%" ? "*" : above);
            }};
}
