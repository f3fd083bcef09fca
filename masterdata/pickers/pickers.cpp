/*
 * Opens the choice dialogs for drugs, batches, partners and plain codes. Each function fills a
 * PickerList, with rows loaded beforehand or with a query to be run for the text typed, and a
 * Picker shows it. The functions that start from earlier results answer a row of the caller's own
 * dataset, which must therefore outlive the answer; the others answer copied values, and nullopt
 * or an empty list after a cancel. SQL text and bound values grow side by side, so a new
 * placeholder needs its value at the same position.
 */
#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/periods.h"
#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/search.h"
#include "masterdata/pickers/picker.h"

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// A picker whose row is its answer.
std::optional<CodeName> chooseRow(QWidget* owner, PickerList list) {
    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return std::nullopt;
    // The row lives in the picker's own dataset, so its texts are copied out before the picker
    // goes.
    return CodeName{picker.row().text("BM"), picker.row().text("MC").trimmed()};
}

// Answers the row of the dataset itself that was chosen.
RowView chooseResult(QWidget* owner, const Dataset& found, PickerList list) {
    // A single row is answered without a dialog. It is found again by its id, so list.all must be
    // a copy of `found`, from which rows may be missing but to which none may be added.
    if (list.all.count() == 1)
        return RowView(&found, list.all.at(0).id());
    if (list.all.isEmpty())
        return {};
    // Counted in `found`, since the caller may have taken rows out of list.all: of 200 found and
    // 30 taken out 170 are listed, and the hint is still due.
    if (found.count() == pickerLimit) { // nobody finds the others by typing on here
        list.whenEmpty = QString("只找到前%1条，没有时请取消后多输入几个字").arg(pickerLimit);
        list.caption += "－" + list.whenEmpty;
    }
    Picker picker(owner, std::move(list));
    return picker.choose() ? RowView(&found, picker.row().id()) : RowView();
}

// Both drug queries below must select all these fields, and results given to PickDrugFromResults
// must have them. ChooseStockDrugs inserts by position, so its quantity and price depend on the
// order here.
const QList<GridColumn> drugColumns = {
    {.field = "BM", .caption = "药品编码", .width = 110},
    {.field = "MC", .caption = "药品名称", .width = 150},
    {.field = "GG", .caption = "规格", .width = 100},
    {.field = "JXMC", .caption = "剂型", .width = 60},
    {.field = "CDMC", .caption = "产地", .width = 70},
    {.field = "SCCJ", .caption = "生产厂家", .width = 150},
    {.field = "JLDW", .caption = "单位", .width = 40},
};

QList<GridColumn> batchColumns(bool showQuantities) {
    QList<GridColumn> columns = {
        {.field = "SCPH", .width = 100},
        {.field = "SCRQ"},
        {.field = "YXQZ"},
        {.field = "CKMC", .width = 90},
        {.field = "HWBH", .width = 70},
        {.field = "DWMC", .width = 170},
    };
    if (showQuantities)
        columns.insert(3, {.field = "KYSL"});
    columns << GridColumn{.field = "CBJJ"};
    return columns;
}

PickerList batchList(const QString& kind, bool showQuantities) {
    return {.name = "TFormChoiceSCPH_" + kind,
            .caption = "<<生产批号>>选择",
            .columns = batchColumns(showQuantities),
            .prompt = "生产批号或仓库",
            .key = "SCPH",
            .refusesScans = true};
}

// `where` goes into the SQL as it stands: only fixed text belongs here, and a condition with "or"
// needs its own parentheses, since "and" binds tighter.
Dataset categoriesOf(const QString& table, const QString& where = "1=1") {
    return database().select(
        "select BM, MC, FL from " + table + " where QY_FLAG = 'T' and " + where + " order by BM", {}, table);
}

PickerList drugList(const QString& name, const QString& caption) {
    return {.name = name,
            .caption = caption,
            .columns = drugColumns,
            .searchFields = DrugSearchFields(),
            .categories = categoriesOf("BM_YPLB")};
}

// Condition on BM_YP for what the picker's boxes say.
Condition drugCondition(const PickerSearch& search, bool disabledToo = false) {
    // There is a condition in either case, so each further one can begin with " and ". Values are
    // appended in the order of their placeholders: the category's pattern first, then those of the
    // search text.
    Condition where{disabledToo ? "1 = 1" : "QY_FLAG = 'T'", {}};
    if (!hasOtherRight("SEE_ALL_YP"))
        where.sql += " and BJ <> '*'";
    if (!search.category.isEmpty()) {
        where.sql += " and LB like ? escape '!'";
        where.values << beginningWith(search.category);
    }
    if (!search.text.isEmpty()) {
        const Condition found = DrugSearchCondition(search.field, search.text);
        where.sql += " and " + found.sql;
        where.values += found.values;
    }
    return where;
}

QStringList chooseDrugRows(QWidget* owner, PickerList list) {
    // Read now, because the list is moved into the picker. With ticks the answer holds the ticked
    // codes, otherwise the code of the current row alone.
    const bool several = list.several;
    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return {};
    return several ? picker.keys() : QStringList(picker.row().text("BM"));
}

} // namespace

// --- drugs

QStringList ChooseDrugs(QWidget* owner, const DrugChoice& choice) {
    PickerList list = drugList("TFormChoiceYP", "<<药品资料>>选择");
    list.columns << GridColumn{.field = "PZWH", .width = 130} << GridColumn{.field = "LSJ", .width = 70};
    list.search = choice.search;
    list.several = !choice.single;
    const QString supplier = FormDM->LimitDrugsBySupplier ? choice.supplier : QString();
    list.find = [supplier](const PickerSearch& search) {
        Condition where = drugCondition(search);
        if (!supplier.isEmpty()) {
            where.sql += " and GHSBM = ?";
            where.values << supplier;
        }
        return database().select("select BM, MC, GG, JXMC, CDMC, SCCJ, JLDW, PZWH, LSJ from BM_YP where " +
                                     where.sql + QString(" order by BM limit %1").arg(pickerLimit),
                                 where.values, "BM_YP");
    };
    return chooseDrugRows(owner, std::move(list));
}

QStringList ChooseStockDrugs(QWidget* owner, const StockDrugChoice& choice) {
    // A column name given by the caller; the price list says which there are.
    QString price;
    // A column name can't be bound like a value and becomes part of the SQL, so it is taken from
    // the price list in that list's spelling. A name not found there leaves `price` empty, and no
    // price is shown.
    for (const QString& name : PriceNameList(true))
        if (PriceColumn(name).compare(choice.priceColumn, Qt::CaseInsensitive) == 0)
            price = PriceColumn(name);

    PickerList list = drugList("TFormChoiceYP_KC", "药品选择");
    const QString right = choice.documentKind.endsWith("_POS") ? "POS_SEE_KCSL" : ""; // customers look on
    // Quantity at 3 and price at 4 stand side by side behind GG. Inserted the other way round,
    // JXMC would come between them.
    list.columns.insert(3, {.field = "KYSL", .caption = "可用数量", .width = 70, .right = right});
    if (!price.isEmpty())
        list.columns.insert(4, {.field = price, .width = 70});
    list.several = !choice.single;
    // What the department's own customers pay is what they are told.
    const bool mayBeOwn = Catalogue::instance().column("YP_Price", price);
    // Ready for the select list, with its leading comma. Where YP_Price has the column, the
    // department's own price counts unless it is 0 or missing: an own 0 beside 12.5 in BM_YP shows
    // 12.5, an own 11 shows 11.
    const QString shown = price.isEmpty() ? QString()
                          : mayBeOwn
                              ? QString(", coalesce(nullif((select P.%1 from YP_Price P where P.BMBM = ? and "
                                        "P.YPBM = BM_YP.BM), 0), BM_YP.%1) as %1")
                                    .arg(price)
                              : ", " + price;
    list.find = [choice, shown, mayBeOwn](const PickerSearch& search) {
        const Condition where = drugCondition(search, choice.disabled);
        // What isn't there can be ordered, and what is reserved can be sold.
        const bool isOrder = choice.documentKind == "XDD";
        // Kinds beginning with XSD need one stock row above 0, the others, orders apart, a sum
        // above 0. Rows of 5 and -5 have the maximum 5 and the sum 0, so the former offer the
        // drug, with 0 as its quantity, and the latter don't.
        const QString inStock =
            choice.documentKind.startsWith("XSD") ? " having max(KYSL) > 0" : " having sum(KYSL) > 0";
        QVariantList values = {choice.department};
        if (!choice.storehouse.isEmpty())
            values << choice.storehouse;
        // The price's placeholder stands in the select list, ahead of those of the stock, so its
        // department must be the first value: department for the price, department for the stock,
        // storehouse if given, then the conditions on BM_YP.
        if (mayBeOwn)
            values.prepend(choice.department);
        // One call of arg fills in all six texts, so a percent sign within where.sql can't be
        // mistaken for a place. For an order the left join without `having` keeps drugs that have
        // no stock, their quantity being null.
        return database().select(
            QString("select BM, MC, GG, JXMC, CDMC, SCCJ, JLDW, S.KYSL%1 from BM_YP %5 join (select YPBM, "
                    "sum(KYSL) as KYSL "
                    "from KC_KCDTB where BMBM = ?%2 group by YPBM%6) S on S.YPBM = BM "
                    "where %3 order by BM limit %4")
                .arg(shown, choice.storehouse.isEmpty() ? "" : " and CKBM = ?", where.sql,
                     QString::number(pickerLimit), isOrder ? "left" : "", isOrder ? "" : inStock),
            values + where.values, "BM_YP");
    };
    return chooseDrugRows(owner, std::move(list));
}

RowView PickDrugFromResults(QWidget* owner, const Dataset& found, const QStringList& columns) {
    PickerList list{.name = "TFormShowYP",
                    .caption = "<<药品资料>>选择",
                    .columns = drugColumns,
                    .all = found,
                    .refusesScans = true};
    for (const QString& column : columns)
        list.columns << GridColumn{
            .field = column, .caption = column == "SL" ? "库存数量" : QString(), .width = 70};
    if (!found.isEmpty())
        list.marked = found.current().text("BM");
    return chooseResult(owner, found, std::move(list));
}

// --- batches

std::optional<TChoiceSCPH> ChooseBatch(QWidget* owner, const QString& department, const QString& storehouse,
                                       const QString& drug, const QString& documentKind,
                                       bool showQuantities) {
    PickerList list = batchList(documentKind, showQuantities);
    // Same order as the placeholders; the date comes last, as it stands in `order by`.
    QVariantList values = {department, drug};
    if (!storehouse.isEmpty())
        values << storehouse;
    const bool isForCustomers = documentKind.startsWith('X'); // who neither get nor bring back expired ones
    // The date only sorts: batches expired before it go to the end but can still be chosen, and
    // one that expires on the day itself isn't among them. For other kinds the date is so early
    // that the order is in effect by YXQZ alone.
    values << (isForCustomers ? FormDM->BusinessDate : QDate(1900, 1, 1));
    // A batch without YXQZ comes first: comparing null fails, which gives 0, and `nulls first`
    // does the rest.
    list.all = database().select(
        QString("select SCPH, SCRQ, YXQZ, CKBM, CKMC, HWBH, DWBM, DWMC, KYSL, CBJJ from KC_KCDTB "
                "where BMBM = ? and YPBM = ? and KYSL > 0%1 order by case when YXQZ < ? then 1 else 0 end, "
                "YXQZ nulls first, SCPH, CKBM")
            .arg(storehouse.isEmpty() ? "" : " and CKBM = ?"),
        values, "KC_KCDTB");
    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return std::nullopt;
    // CKBM and DWBM are selected just for this answer. KYSL is filled in even when its column
    // isn't shown.
    const RowView row = picker.row();
    return TChoiceSCPH{.batch = row.text("SCPH"),
                       .produced = row.date("SCRQ"),
                       .expires = row.date("YXQZ"),
                       .storehouse = row.text("CKBM"),
                       .storehouseName = row.text("CKMC"),
                       .shelf = row.text("HWBH"),
                       .supplier = row.text("DWBM"),
                       .supplierName = row.text("DWMC"),
                       .available = row.number("KYSL"),
                       .cost = row.number("CBJJ")};
}

RowView PickBatchFromResults(QWidget* owner, const Dataset& found, bool showQuantities) {
    PickerList list = batchList({}, showQuantities);
    list.all = found;
    return chooseResult(owner, found, std::move(list));
}

// --- partners

static const QList<GridColumn> partnerColumns = {{.field = "BM", .width = 110},
                                                 {.field = "MC", .width = 220},
                                                 {.field = "DZ", .width = 200},
                                                 {.field = "DH", .width = 110},
                                                 {.field = "SJ", .width = 100}};

// `types` becomes part of the SQL and must be fixed text. With `most` at 0 the query gives no
// rows.
static Dataset partnersOf(const QString& types, const PickerSearch& search, int most) {
    QString sql = "select BM, MC, DZ, DH, SJ from BM_WLDW where QY_FLAG = 'T' and " + types;
    QVariantList values;
    if (!search.category.isEmpty()) {
        sql += " and LB like ? escape '!'";
        values << beginningWith(search.category);
    }
    if (!search.text.isEmpty()) {
        const Condition found = PartnerSearchCondition("全部", search.text);
        sql += " and " + found.sql;
        values += found.values;
    }
    return database().select(sql + QString(" order by BM limit %1").arg(most), values, "BM_WLDW");
}

// "GHS,KH" offers both, the suppliers first.
std::optional<CodeName> ChoosePartner(QWidget* owner, const QString& kinds) {
    const QString customers = hasOtherRight("HY_SEE") ? "DWLX > 1" : "DWLX > 1 and DWLX <> 3";
    QStringList types, categories;
    // GHS without the right SEE_GHS counts as customers, like any other kind. "GHS,KH" then gives
    // the same condition twice, and removeDuplicates keeps the customers from being listed twice.
    for (const QString& kind : kinds.split(',')) {
        const bool suppliers = kind == "GHS" && hasOtherRight("SEE_GHS");
        types << (suppliers ? "DWLX = 1" : customers);
        categories << (suppliers ? "LX = 1" : "LX > 1");
    }
    types.removeDuplicates();
    PickerList list{.name = "TFormChoiceWldw",
                    .caption = "<<往来单位>>选择",
                    .columns = partnerColumns,
                    .categories = categoriesOf("BM_DWLB", "(" + categories.join(" or ") + ")")};
    // At most two conditions are left, so first and last are all. The second gets the room that
    // the first leaves: after 150 suppliers 50 customers, after 200 none.
    list.find = [types](const PickerSearch& search) {
        Dataset found = partnersOf(types.first(), search, pickerLimit);
        if (types.size() > 1)
            found.addStored(partnersOf(types.last(), search, pickerLimit - found.count()));
        return found;
    };
    return chooseRow(owner, std::move(list));
}

RowView PickPartnerFromResults(QWidget* owner, const Dataset& found) {
    if (found.count() == 1)
        return found.at(0); // whatever he may see: he named it
    PickerList list{
        .name = "TFormShowWLDW", .caption = "<<往来单位>>选择", .columns = partnerColumns, .all = found};
    const QHash<int, QString> refusals{{1, otherRefusal("SEE_GHS")}, {3, otherRefusal("HY_SEE")}};
    QString refusal;
    // From the end, as a removal moves the rows behind it. Only the copy shrinks, so ids still fit
    // `found`. If all rows go, the user is told the reason of the foremost one, which was set
    // last.
    for (int i = list.all.count() - 1; i >= 0; --i)
        if (const QString hidden = refusals.value(list.all.at(i).integer("DWLX")); !hidden.isEmpty()) {
            refusal = hidden;
            list.all.remove(list.all.at(i));
        }
    if (list.all.isEmpty() && !refusal.isEmpty())
        throw Failure(refusal);
    return chooseResult(owner, found, std::move(list));
}

// --- codes

static std::optional<CodeName> chooseCode(QWidget* owner, const QString& name, const QString& caption,
                                          Dataset rows, const QString& search = {}) {
    return chooseRow(owner, {.name = name,
                             .caption = QString("<<%1>>选择").arg(caption),
                             .columns = {{.field = "BM", .width = 100}, {.field = "MC", .width = 280}},
                             .all = std::move(rows),
                             .search = search});
}

std::optional<CodeName> ChooseStorehouse(QWidget* owner, const QString& department) {
    return chooseCode(owner, "TFormChoiceCK", "仓库", LoadStorehouseList(department));
}

std::optional<CodeName> ChooseDepartment(QWidget* owner) {
    return chooseCode(owner, "TFormChoiceBM", "部门", LoadDepartmentList());
}

std::optional<CodeName> ChooseEmployee(QWidget* owner, const QString& caption, const QString& filter,
                                       const QString& department) {
    return chooseCode(owner, "TFormChoiceYG", caption, LoadEmployeeList(department), filter);
}

std::optional<CodeName> ChooseCode(QWidget* owner, const QString& caption, const QString& table,
                                   const QString& filter) {
    return chooseCode(owner, "TFormChoice_" + table, caption, LoadCodeList(table), filter);
}

// The ticked names of a code table, joined; those that the present text contains are ticked at the beginning.
static std::optional<QString> chooseNames(QWidget* owner, const QString& name, const QString& caption,
                                          const QString& table, const QString& present) {
    // With MC as the key, ticks and keys() hold names, not codes. OK without a tick answers an
    // empty text, which differs from the nullopt of a cancel.
    PickerList list{.name = name,
                    .caption = QString("<<%1>>选择").arg(caption),
                    .columns = {{.field = "BM", .width = 80}, {.field = "MC", .width = 360}},
                    .all = LoadCodeList(table),
                    .key = "MC",
                    .several = true,
                    .currentCounts = false,
                    .okText = "确定[&O]"};
    const Dataset rows = list.all;
    for (int i = 0; i < rows.count(); ++i)
        if (present.contains(rows.at(i).text("MC")))
            list.ticked << rows.at(i).text("MC");
    Picker picker(owner, std::move(list));
    if (!picker.choose())
        return std::nullopt;
    QStringList names;
    // keys() has the order of choosing; going through the rows gives the order of the table,
    // whichever was ticked first.
    for (int i = 0; i < rows.count(); ++i)
        if (picker.keys().contains(rows.at(i).text("MC")))
            names << rows.at(i).text("MC");
    return names.join("、");
}

std::optional<QString> ChooseBusinessScopes(QWidget* owner, const QString& present) {
    return chooseNames(owner, "TFormChoiceJyfw", "经营范围", "BM_JYFW", present);
}

std::optional<QString> ChooseSpecialDrugKinds(QWidget* owner, const QString& present) {
    return chooseNames(owner, "TFormChoiceTsyp", "特殊药品分类", "BM_TSFL", present);
}
