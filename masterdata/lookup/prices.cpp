#include "masterdata/lookup/prices.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "masterdata/lookup/patterns.h"

namespace {

double lastPrice(const QString& kind, const QString& trackedField, const RowView& document, const Row& line) {
    static const QStringList prices = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "RT"};
    const Dataset last = FormDM->MainConnection->select(
        QString("select M.%1 from %2_MX M, %2_ZB Z where Z.ID = M.ID and M.YPBM = ? and Z.DWBM = ? "
                "order by Z.RQ desc, Z.ID desc, M.XH desc limit 1")
            .arg(prices.join(", M."), kind),
        {line.text("YPBM"), document.text("DWBM")}, kind + "_MX");
    if (last.isEmpty())
        return 0;
    line.copyFrom(last.at(0), prices);
    return last.at(0).number(trackedField);
}

QString priceColumn(const QString& table, const QString& name) {
    const Column* column = Catalogue::instance().column(table, name);
    if (!column || column->type != FieldType::Decimal)
        throw Failure(QString("[%1]不是价格列！").arg(name));
    return column->name;
}

} // namespace

double LastPurchasePrice(const RowView& document, const Row& line) {
    return lastPrice("RKD", FormDM->PurchasePriceField, document, line);
}

double LastSalePrice(const RowView& document, const Row& line) {
    return lastPrice("XSD", FormDM->SalesPriceField, document, line);
}

double GetDrugPrice(const QString& column, const QString& drug) {
    return FormDM->MainConnection
        ->value("select " + priceColumn("BM_YP", column) + " from BM_YP where BM = ?", {drug})
        .toDouble();
}

double GetDeptDrugPrice(const QString& department, const QString& drug, const QString& column) {
    return FormDM->MainConnection
        ->value("select " + priceColumn("YP_Price", column) + " from YP_Price where BMBM = ? and YPBM = ?",
                {department, drug})
        .toDouble();
}

double GetSellingPrice(const QString& department, const QString& drug, const QString& column) {
    const double own = GetDeptDrugPrice(department, drug, column);
    return own != 0 ? own : GetDrugPrice(column, drug);
}

double GetPromotionPrice(const QString& department, const QString& drug, const QString& column,
                         const QDate& day) {
    return FormDM->MainConnection
        ->value("select M." + priceColumn("CXD_MX", column) +
                    " from CXD_MX M, CXD_ZB Z where Z.ID = M.ID and M.YPBM = ? and Z.SH = 'T' "
                    "and Z.SSSJ1 <= ? and Z.SSSJ2 >= ? and (Z.BMBM = '%' or Z.BMBM like ? escape '!') "
                    "order by Z.RQ desc, Z.ID desc, M.XH limit 1",
                {drug, day, day, beginningWith(department)})
        .toDouble();
}

MemberLevel DefaultMemberLevel() {
    const Dataset levels = FormDM->MainConnection->select(
        "select * from BM_HYJB order by coalesce(ZK, 0) desc, BM limit 1", {}, "BM_HYJB");
    if (levels.isEmpty())
        return {};
    const RowView level = levels.at(0);
    return {level.text("BM"), level.text("JG"), level.flag("SB_FLAG"), level.flag("SJ_FLAG"),
            level.number("ZK")};
}
