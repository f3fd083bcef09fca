/*
 * Lists what happened to one drug: receipts, sales, loans both ways, reservations, and where its
 * stock lies. ShowDrugRecords() picks the listing by kind and hands showListing() the columns
 * along with a function that fetches the rows for a period. Trades and loans are described as
 * Source values, which drugRecords() joins into one query; reservations and stock have queries of
 * their own. In the scope "%" stands for all departments, storehouses or batches, and the fields
 * named in the grids must match the names the queries give their columns.
 */
#include "core/rules/context.h"
#include "core/rules/periods.h"
#include "core/rules/rights.h"
#include "core/ui/listing.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/places.h"

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// --- the records of a drug

// One source of records: lines M of documents Z.
struct Source {
    QString columns, tables, storehouse, where;
};

Dataset drugRecords(const QList<Source>& sources, const DrugScope& scope, const Period& period,
                    const QString& table) {
    QStringList parts;
    QVariantList values;
    for (const Source& source : sources) {
        // Only audited documents count. The conditions below are added with their values side by
        // side, so that each "?" keeps its place.
        Condition where{"Z.SH = 'T' and M.YPBM = ?", {scope.drug}};
        where += periodCondition("Z.RQ", period);
        where +=
            scope.department == "%" ? ofOwnDepartments("Z.BMBM") : movingStockOf("Z.BMBM", scope.department);
        if (scope.storehouse != "%")
            where += {source.storehouse + ".CKBM = ?", {scope.storehouse}};
        if (scope.batch != "%")
            where += {"M.SCPH = ?", {scope.batch}};
        // The date is cut to its first ten characters, 2024-03-05 out of 2024-03-05 14:30:00, so
        // documents of a day sort by ID and not by time. The conditions are joined on after arg(),
        // which therefore never touches a percent sign in them.
        parts << QString("select substr(cast(Z.RQ as text), 1, 10) as RQ, Z.ID as ID, %1 from %2 where ")
                         .arg(source.columns, source.tables) +
                     where.sql + source.where;
        // Appended source by source, in the order in which the parts follow one another in the
        // union.
        values += where.values;
    }
    // With union all, two equal lines of a document both stay and both count in the sums; a plain
    // union would merge them.
    return database().select("select * from (" + parts.join(" union all ") + ") R order by RQ, ID", values,
                             table);
}

// The places are the record's name, the alias that has CKMC, the quantity and the person's column.
// openingLoan() writes out the same seven columns in the same order, and a change here must be
// made there too.
const QString loanColumns = "'%1' as DJMC, Z.DWMC, M.SCPH, M.YXQZ, %2.CKMC, %3 as SL, Z.%4 as ZDR";

// A sign of "-" makes the quantity negative: 10 borrowed and 4 given back are the rows 10 and -4,
// which sum to 6. For "OCD" the tables are OCD_ZB and OCD_MX, and kind picks the documents by LX.
Source loan(const QString& name, const QString& document, const QString& kind, const QString& sign) {
    return {loanColumns.arg(name, "Z", sign + "M.SL", "JBRMC"),
            QString("%1_ZB Z join %1_MX M on M.ID = Z.ID").arg(document), "Z", " and Z.LX = '" + kind + "'"};
}

// The column is JRSL for borrowed and JCSL for lent stock. Both sit in the same opening lines, so
// those with 0 in the wanted column are left out.
Source openingLoan(const QString& column) {
    return {"'期初库存' as DJMC, '' as DWMC, M.SCPH, M.YXQZ, M.CKMC, M." + column + " as SL, Z.ZDR",
            "QCKCD_ZB Z join QCKCD_MX M on M.ID = Z.ID", "M", " and M." + column + " <> 0"};
}

// What audited sales orders still wait for.
Dataset reservations(const DrugScope& scope) {
    // The storehouse of the scope plays no part here.
    Condition wanted{"Z.SH = 'T' and M.WFSL > 0 and M.YPBM = ?", {scope.drug}};
    wanted += ofOwnDepartments("Z.BMBM", scope.department);
    // The stock row of a reservation has the order's number for a batch.
    if (!database().select("select ID from XDD_ZB where ID = ?", {scope.batch}).isEmpty()) {
        // Added only when the batch is the ID of an existing order. With any other batch, "%"
        // included, the orders are not narrowed and all that wait for the drug appear. The value
        // goes last, as its "?" does.
        wanted.sql += " and Z.ID = ?";
        wanted.values << scope.batch;
    }
    return database().select("select Z.RQ, Z.ID, Z.BMMC, Z.DWMC, M.SL, M.YFSL, M.WFSL, Z.JBRMC, Z.BZ "
                             "from XDD_ZB Z join XDD_MX M on M.ID = Z.ID where " +
                                 wanted.sql + " order by Z.RQ, Z.ID",
                             wanted.values, "XDD_ZB");
}

} // namespace

// Opens the listing for one kind of record. Each case returns by itself except Distribution, which
// leaves the switch for the stock listing at the end.
void ShowDrugRecords(QWidget* owner, DrugRecords records, const DrugScope& scope) {
    const QString batch = scope.batch == "%" ? "全部" : scope.batch;
    // All four texts are filled in by one arg() call, so a "%1" within a drug's name stays as it
    // is.
    const QString title = QString("[部门:%1][仓库:%2][品名:%3][批号:%4]")
                              .arg(scope.departmentName, scope.storehouseName, scope.drugName, batch);
    const auto from = [&](const QList<Source>& sources, const QString& table = "RKD_ZB") {
        // Copies the sources, the scope and the table name, since the listing may ask for rows
        // after the arguments of from() are gone.
        return [=](const Period& period) { return drugRecords(sources, scope, period, table); };
    };
    const GridColumn quantity{.field = "SL", .caption = "数量", .width = 70};
    // For purchases and sales, which differ only in captions and tables: kind "RKD" reads RKD_ZB
    // joined with RKD_MX. The storehouse is taken from the line, M, whereas loan() takes it from
    // the document, Z.
    const auto traded = [&](const QString& name, const QString& caption, const QString& kind,
                            const QString& partner) {
        showListing(owner,
                    {.name = name,
                     .caption = caption + title,
                     .columns = {{.field = "RQ", .caption = "日期", .width = 85},
                                 {.field = "ID", .caption = "单据编号", .width = 135},
                                 {.field = "DWMC", .caption = partner, .width = 180},
                                 {.field = "SCPH", .width = 90},
                                 {.field = "YXQZ"},
                                 {.field = "CKMC", .width = 80},
                                 quantity,
                                 {.field = "DJ_HS"},
                                 {.field = "HJ"},
                                 {.field = "JBRMC", .caption = "经办人"}},
                     .countField = "ID",
                     .sums = {"SL", "HJ"},
                     .rows = from({{ofSeenPartner(kind + "_ZB") +
                                        " as DWMC, M.SCPH, M.YXQZ, M.CKMC, M.SL, M.DJ_HS, M.HJ, Z.JBRMC",
                                    QString("%1_ZB Z join %1_MX M on M.ID = Z.ID").arg(kind), "M", ""}},
                                  kind + "_MX")});
    };
    // The type column, DJMC, tells the sources apart once they are mixed in one list.
    const auto showLoans = [&](const QString& name, const QString& caption, const QList<Source>& sources) {
        showListing(owner, {.name = name,
                            .caption = caption + title,
                            .columns = {{.field = "RQ", .caption = "日期", .width = 85},
                                        {.field = "ID", .caption = "单据编号", .width = 135},
                                        {.field = "DJMC", .caption = "类型", .width = 100},
                                        {.field = "DWMC", .caption = "往来单位", .width = 180},
                                        {.field = "SCPH", .width = 90},
                                        {.field = "CKMC", .width = 90},
                                        quantity,
                                        {.field = "ZDR", .caption = "经手人"}},
                            .countField = "ID",
                            .sums = {"SL"},
                            .rows = from(sources)});
    };
    switch (records) {
    case DrugRecords::Receipts:
        return traded("TFormCX_RKJL", "药品采购入库记录", "RKD", "供货商");
    case DrugRecords::Sales:
        return traded("TFormCX_XSJL", "药品销售出库记录", "XSD", "客户");
    case DrugRecords::Borrowed: // what went back counts against it
        return showLoans(
            "TFormKc103", "药品借入记录",
            {openingLoan("JRSL"), loan("借入药品", "ORD", "0", ""), loan("归还借入药品", "OCD", "1", "-")});
    // The mirror of Borrowed: OCD documents of LX 0 lend and ORD documents of LX 1 bring back,
    // while for borrowing ORD 0 brings in and OCD 1 gives back. Swapping a kind or a sign would
    // turn the balance round.
    case DrugRecords::Lent:
        return showLoans(
            "TFormKc104", "药品借出记录",
            {openingLoan("JCSL"), loan("借出药品", "OCD", "0", ""), loan("收到借出药品", "ORD", "1", "-")});
    // What waits now is shown whatever its date, so there is no period to choose and the argument
    // is ignored.
    case DrugRecords::Reservations:
        return showListing(owner, {.name = "TFormCX_YDJL",
                                   .caption = QString("药品预订记录[部门:%1][品名:%2][批号:%3]")
                                                  .arg(scope.departmentName, scope.drugName, batch),
                                   .columns = {{.field = "RQ", .caption = "单据日期", .width = 85},
                                               {.field = "ID", .caption = "订单号码", .width = 135},
                                               {.field = "BMMC", .caption = "部门"},
                                               {.field = "DWMC", .caption = "客户", .width = 180},
                                               {.field = "SL", .caption = "预订数量"},
                                               {.field = "YFSL", .caption = "已发货数量"},
                                               {.field = "WFSL", .caption = "未发货数量"},
                                               {.field = "JBRMC", .caption = "经办人"},
                                               {.field = "BZ", .caption = "备注"}},
                                   .countField = "ID",
                                   .sums = {"WFSL"},
                                   .rows = [scope](const Period&) { return reservations(scope); },
                                   .hasPeriod = false,
                                   .filter = {"DWMC", "过滤[客户]："},
                                   .title = "预订记录"});
    case DrugRecords::Distribution:
        break;
    }
    // Shows the drug in all storehouses and batches, even if the scope names one; only the
    // department narrows it.
    const auto stock = [scope](const Period&) {
        Condition where{"K.YPBM = ?", {scope.drug}};
        where += scope.department == "%" ? ofOwnStock("K.BMBM") : Condition{"K.BMBM = ?", {scope.department}};
        // The left join keeps stock whose department has no row in BM_BM; its name is then null.
        return database().select(
            "select B.MC as BMMC, K.CKMC, K.SCPH, K.SCRQ, K.YXQZ, K.HWBH, K.KCSL, K.YDSL, K.JCSL, K.JRSL, "
            "K.KYSL, "
            "K.CBJJ, K.KCJE from KC_KCDTB K left join BM_BM B on B.BM = K.BMBM where " +
                where.sql + " order by K.BMBM, K.YXQZ, K.SCPH",
            where.values, "KC_KCDTB");
    };
    showListing(owner, {.name = "TFormKc006",
                        .caption = "药品库存分布" +
                                   (scope.drugName.isEmpty() ? QString() : "[品名:" + scope.drugName + "]"),
                        .columns = {{.field = "BMMC", .caption = "部门", .width = 130},
                                    {.field = "CKMC", .width = 80},
                                    {.field = "SCPH", .width = 90},
                                    {.field = "SCRQ"},
                                    {.field = "YXQZ"},
                                    {.field = "HWBH", .width = 70},
                                    {.field = "KCSL"},
                                    {.field = "YDSL"},
                                    {.field = "JCSL"},
                                    {.field = "JRSL"},
                                    {.field = "KYSL"},
                                    {.field = "CBJJ"},
                                    {.field = "KCJE"}},
                        .countField = "BMMC",
                        .sums = {"KCSL", "YDSL", "JCSL", "JRSL", "KYSL", "KCJE"},
                        .rows = stock,
                        .hasPeriod = false});
}
