/*
 * Lists to look at, each shown in the same dialog: what happened to a drug in a period, where its
 * stock lies, and how a document was settled. A Listing carries the columns, the footer sums and a
 * function that fetches the rows; ListingDialog calls it at the start and again when the period
 * changes. The records of a drug come from one SQL query put together from Sources, while the
 * settlement history prepares its rows beforehand and hands them over finished. Nothing here
 * writes to the database.
 */
#include "core/rules/context.h"
#include "core/rules/periods.h"
#include "core/rules/rights.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "masterdata/dialogs.h"

#include <QBoxLayout>
#include <QDialog>
#include <QPushButton>

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// Rows to look at, over a period that can be changed when there is one.
struct Listing {
    QString name, caption;
    QList<GridColumn> columns;
    // Used only together with `sums`. A list without sums gets no footer and can't be sorted, so
    // its rows keep the order they come in.
    QString countField;
    QStringList sums;
    std::function<Dataset(const Period& period)> rows;
    bool hasPeriod = true;
};

// The grid is built on the address of `rows_`, so load() assigns new rows into that member instead
// of showing another dataset.
class ListingDialog : public QDialog {
public:
    ListingDialog(QWidget* owner, Listing list) : QDialog(owner), list_(std::move(list)) {
        setObjectName(list_.name);
        setWindowTitle(list_.caption);
        auto* layout = new QVBoxLayout(this);
        if (list_.hasPeriod) {
            const QDate today = FormDM->BusinessDate;
            period_ = new PeriodBar;
            // Starts at 1 January of the business date's year. `changed` is set only afterwards,
            // so this call can't start a load of its own.
            period_->setPeriod({{today.year(), 1, 1}, today});
            period_->changed = [this] { load(); };
            layout->addWidget(period_);
        }
        // Comes after the period bar, whose dates it reads, and before the grid, which is thus
        // built on rows that are already there.
        load();
        grid_ = new DataGrid(&rows_, list_.columns);
        grid_->setObjectName("DBGridEh1");
        LoadGridLayout(grid_, list_.name);
        if (list_.sums.isEmpty())
            grid_->setSortable(false); // the total is its last row
        else
            grid_->setFooter(list_.countField, list_.sums);
        auto* close = new QPushButton("关闭[&C]");
        connect(close, &QPushButton::clicked, this, &QDialog::reject);
        layout->addWidget(grid_, 1);
        layout->addWidget(close, 0, Qt::AlignRight);
        resize(sizeHint().width(), 460);
        grid_->setFocus();
        EnterAsTab(this);
    }

private:
    void load() {
        attempt(this, {}, [this] {
            // Fetched into a local first: if the query throws, the rows shown stay as they were.
            // Without a period bar the function gets an empty Period.
            Dataset rows = list_.rows(period_ ? period_->period() : Period());
            if (!rows.isEmpty())
                rows.setCurrent(rows.at(0));
            rows_ = rows;
        });
    }

    Listing list_;
    Dataset rows_;
    PeriodBar* period_ = nullptr;
    DataGrid* grid_ = nullptr;
};

void show(QWidget* owner, Listing list) {
    ListingDialog dialog(owner, std::move(list));
    runDialog(dialog);
}

// --- the records of a drug

// One source of records: lines M of documents Z.
struct Source {
    // `columns` follow Z.RQ and Z.ID and must agree in number and order with the other sources of
    // a union. `storehouse` is the alias, Z or M, whose table has CKBM. `where` is appended as it
    // is, so it is empty or starts with " and ", and it must not have placeholders, as no values
    // are added for it.
    QString columns, tables, storehouse, where;
};

// Makes one select for each source, joins them with union all and sorts the whole, since a row of
// the second source may be older than one of the first. Values must be added in the order of their
// question marks: for each source the drug, the days, the department twice, the storehouse and the
// batch, as far as they are limited. At least one source is needed, or the outer select has
// nothing to read from.
Dataset drugRecords(const QList<Source>& sources, const DrugScope& scope, const Period& period) {
    QStringList parts;
    QVariantList values;
    for (const Source& source : sources) {
        const Condition days = periodCondition("Z.RQ", period);
        QString sql =
            QString("select Z.RQ as RQ, Z.ID as ID, %1 from %2 where Z.SH = 'T' and M.YPBM = ? and %3")
                .arg(source.columns, source.tables, days.sql);
        values << scope.drug;
        values += days.values;
        if (scope.department == "%") {
            sql += DeptRightCondition("Z.BMBM", "and");
        } else { // its sections sell and buy for it
            sql += " and Z.BMBM in (select BM from BM_BM where BM = ? or (FL = ? and LX = '科室'))";
            values << scope.department << scope.department;
        }
        if (scope.storehouse != "%") {
            sql += " and " + source.storehouse + ".CKBM = ?";
            values << scope.storehouse;
        }
        if (scope.batch != "%") {
            sql += " and M.SCPH = ?";
            values << scope.batch;
        }
        parts << sql + source.where;
    }
    return database().select("select * from (" + parts.join(" union all ") + ") R order by RQ, ID", values,
                             "RKD_ZB");
}

// %1 is the type shown, %2 the alias that has the storehouse's name, %3 the signed quantity and %4
// the column shown as ZDR.
const QString loanColumns = "'%1' as DJMC, Z.DWMC, M.SCPH, M.YXQZ, %2.CKMC, %3 as SL, Z.%4 as ZDR";

// The texts go into the SQL as they are, so pass only constants. With "-" the quantity becomes
// -M.SL: 10 borrowed and 4 given back are listed as 10 and -4, and the footer gives 6.
Source loan(const QString& name, const QString& document, const QString& kind, const QString& sign) {
    return {loanColumns.arg(name, "Z", sign + "M.SL", "JBRMC"),
            QString("%1_ZB Z join %1_MX M on M.ID = Z.ID").arg(document), "Z", " and Z.LX = '" + kind + "'"};
}

// An empty text holds the place of DWMC, so that the columns still match those of loan() in the
// union. The storehouse is taken from the lines here, not from the header, and lines with zero in
// the column are left out.
Source openingLoan(const QString& column) {
    return {"'期初库存' as DJMC, '' as DWMC, M.SCPH, M.YXQZ, M.CKMC, M." + column + " as SL, Z.ZDR",
            "QCKCD_ZB Z join QCKCD_MX M on M.ID = Z.ID", "M", " and M." + column + " <> 0"};
}

const QList<GridColumn> documentColumns = {{.field = "RQ", .caption = "日期", .width = 85},
                                           {.field = "ID", .caption = "单据编号", .width = 135},
                                           {.field = "DWMC", .width = 180},
                                           {.field = "SCPH", .width = 90},
                                           {.field = "YXQZ"}};

QList<GridColumn> with(QList<GridColumn> columns, const QList<GridColumn>& more) {
    return columns += more;
}

} // namespace

// Receipts, sales, borrowed and lent drugs are queries over documents and return from inside the
// switch. Distribution breaks out of it and lists the stock, without a period.
void ShowDrugRecords(QWidget* owner, DrugRecords records, const DrugScope& scope) {
    const QString title = QString("[部门:%1][仓库:%2][品名:%3][批号:%4]")
                              .arg(scope.departmentName, scope.storehouseName, scope.drugName,
                                   scope.batch == "%" ? "全部" : scope.batch);
    // The inner function copies the sources and the scope, because the dialog keeps it and calls
    // it later, when the list passed in here is gone.
    const auto from = [&](const QList<Source>& sources) {
        return [sources, scope](const Period& period) { return drugRecords(sources, scope, period); };
    };
    const GridColumn quantity{.field = "SL", .caption = "数量", .width = 70};
    const QList<GridColumn> loans = {{.field = "RQ", .caption = "日期", .width = 85},
                                     {.field = "ID", .caption = "单据编号", .width = 135},
                                     {.field = "DJMC", .caption = "类型", .width = 100},
                                     {.field = "DWMC", .caption = "往来单位", .width = 180},
                                     {.field = "SCPH", .width = 90},
                                     {.field = "CKMC", .width = 90},
                                     quantity,
                                     {.field = "ZDR", .caption = "经手人"}};
    switch (records) {
    case DrugRecords::Receipts:
        return show(owner, {.name = "TFormCX_RKJL",
                            .caption = "药品采购入库记录" + title,
                            .columns = with(documentColumns, {{.field = "CKMC", .width = 80},
                                                              quantity,
                                                              {.field = "DJ_HS", .cost = true},
                                                              {.field = "HJ", .cost = true},
                                                              {.field = "JBRMC", .caption = "经办人"}}),
                            .countField = "ID",
                            .sums = {"SL", "HJ"},
                            .rows = from({{"Z.DWMC, M.SCPH, M.YXQZ, M.CKMC, M.SL, M.DJ_HS, M.HJ, Z.JBRMC",
                                           "RKD_ZB Z join RKD_MX M on M.ID = Z.ID", "M", ""}})});
    case DrugRecords::Sales:
        return show(owner, {.name = "TFormCX_XSJL",
                            .caption = "药品销售出库记录" + title,
                            .columns = with(documentColumns, {{.field = "CKMC", .width = 80},
                                                              quantity,
                                                              {.field = "DJ_HS"},
                                                              {.field = "HJ"},
                                                              {.field = "JBRMC", .caption = "经办人"}}),
                            .countField = "ID",
                            .sums = {"SL", "HJ"},
                            .rows = from({{"Z.DWMC, M.SCPH, M.YXQZ, M.CKMC, M.SL, M.DJ_HS, M.HJ, Z.JBRMC",
                                           "XSD_ZB Z join XSD_MX M on M.ID = Z.ID", "M", ""}})});
    case DrugRecords::Borrowed: // what went back counts against it
        // Borrowing comes from ORD with kind 0 and giving back from OCD with kind 1; for lent
        // drugs the two documents change places.
        return show(owner, {.name = "TFormKc103",
                            .caption = "药品借入记录" + title,
                            .columns = loans,
                            .countField = "ID",
                            .sums = {"SL"},
                            .rows = from({openingLoan("JRSL"), loan("借入药品", "ORD", "0", ""),
                                          loan("归还借入药品", "OCD", "1", "-")})});
    case DrugRecords::Lent:
        return show(owner, {.name = "TFormKc104",
                            .caption = "药品借出记录" + title,
                            .columns = loans,
                            .countField = "ID",
                            .sums = {"SL"},
                            .rows = from({openingLoan("JCSL"), loan("借出药品", "OCD", "0", ""),
                                          loan("收到借出药品", "ORD", "1", "-")})});
    case DrugRecords::Distribution:
        break;
    }
    // Takes only the drug and the department from the scope; the list covers all storehouses and
    // batches.
    const auto stock = [scope](const Period&) {
        // Decides both the SQL and the values, which must agree: one question mark with any
        // department, two with a named one.
        const bool any = scope.department == "%";
        return database().select(
            "select B.MC as BMMC, K.CKMC, K.SCPH, K.SCRQ, K.YXQZ, K.HWBH, K.KCSL, K.YDSL, K.JCSL, K.JRSL, "
            "K.KYSL, "
            "K.CBJJ, K.KCJE from KC_KCDTB K left join BM_BM B on B.BM = K.BMBM where K.YPBM = ?" +
                (any ? DeptRightCondition("K.BMBM", "and") : " and K.BMBM = ?") +
                " order by K.BMBM, K.YXQZ, K.SCPH",
            any ? QVariantList{scope.drug} : QVariantList{scope.drug, scope.department}, "KC_KCDTB");
    };
    show(owner, {.name = "TFormKc006",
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
                             {.field = "CBJJ", .cost = true},
                             {.field = "KCJE", .cost = true}},
                 .countField = "BMMC",
                 .sums = {"KCSL", "YDSL", "JCSL", "JRSL", "KYSL", "KCJE"},
                 .rows = stock,
                 .hasPeriod = false});
}

// --- how a document was settled

void ShowSettlementHistory(QWidget* owner, const RowView& header, const QString& kind) {
    const QString number = header.text("ID");
    // The three parts of the union filter alike, so kind and number are bound three times, in the
    // order of the parts.
    Dataset rows = database().select(
        "select * from (select Z.RQ as RQ, '收款单' as DJMC, Z.ID as ID, M.XJS, Z.JBRMC, Z.BZ from SKD_ZB "
        "Z join SKD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJLX = ? and M.DJID = ? "
        "union all select Z.RQ, '付款单' as DJMC, Z.ID as ID, M.XJS, Z.JBRMC, Z.BZ "
        "from FKD_ZB Z join FKD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJLX = ? and M.DJID = ? "
        "union all select Z.RQ, '核销单' as DJMC, Z.ID as ID, M.XJS, Z.JBRMC, Z.BZ "
        "from HXD_ZB Z join HXD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJLX = ? and M.DJID = ?) R order by RQ, ID",
        {kind, number, kind, number, kind, number}, "SKD_ZB");
    // These four kinds get no row of their own. For others the amount on the document itself comes
    // first, so the header must have the fields copied here.
    if (!QStringList{"DHD", "XDD", "SKD", "FKD"}.contains(kind)) {
        const Row now = rows.insert(0);
        now.copyFrom(header, {"RQ", "ID", "XJS", "JBRMC", "BZ"});
        now.set("DJMC", "现结算");
    }
    // Taken once the document's own row is in, so that it counts too: 300 on the document and 200
    // settled later give 500.
    const double sum = rows.sum("XJS");
    const Row total = rows.append();
    total.set("DJMC", "合  计");
    total.set("XJS", sum);
    show(owner, {.name = "TFormCX_JSLC",
                 .caption = "结算历程",
                 .columns = {{.field = "RQ", .caption = "日期", .width = 85},
                             {.field = "DJMC", .caption = "类型", .width = 80},
                             {.field = "ID", .caption = "单据编号", .width = 150},
                             {.field = "XJS", .caption = "金额", .width = 90},
                             {.field = "JBRMC", .caption = "经办人", .width = 80},
                             {.field = "BZ", .width = 240}},
                 .rows = [rows](const Period&) { return rows; },
                 .hasPeriod = false});
}
