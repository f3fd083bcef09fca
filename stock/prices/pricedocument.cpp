#include "stock/prices/pricedocument.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "stock/rowsbykey.h"

const PriceKind adjustmentKind{"TJD", "调价单", "调价人", false},
    promotionKind{"CXD", "促销单", "经办人", true};
const QStringList sellingPrices = {"PFJ", "LSJ", "HYJ", "P1", "P2", "P3", "P4", "P5"};

static QVariantList priceKey(const QString& department, const QString& drug) {
    return {department, drug};
}

// Other prices are in force for the line: those that the user hasn't changed follow.
static void followPrices(const Row& line, const RowView& inForce) {
    for (const QString& price : sellingPrices) {
        if (line.number(price) == line.number(price + "_OLD"))
            line.set(price, inForce.value(price));
        line.set(price + "_OLD", inForce.value(price));
    }
}

PriceDocument::PriceDocument(const PriceKind& kind)
    : GoodsDocument({.code = kind.code, .lines = drugLines()}, {}), is(kind), from_(FormDM->BusinessDate),
      until_(from_.addDays(30)) {}

void PriceDocument::opened() {
    GoodsDocument::opened();
    if (is.isPromotion && !isNew()) {
        from_ = head().date("SSSJ1");
        until_ = head().date("SSSJ2");
    }
}

void PriceDocument::fillNewHeader(const Row& header) {
    setDepartment(OwningDeptCode(FormDM->UserDeptCode)); // sections have no prices of their own
    setHandler(FormDM->UserCode);
    if (is.isPromotion) {
        header.set("SSSJ1", from_);
        header.set("SSSJ2", until_);
    } else {
        header.set("LX", FormDM->DefaultIni.text("TJD", "LX", "0") == "0" ? "0" : "1");
    }
}

void PriceDocument::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field == "SSSJ1" || field == "SSSJ2")
        (field == "SSSJ1" ? from_ : until_) = head().date(field);
    if (field == "LX")
        FormDM->DefaultIni.set("TJD", "LX", head().text("LX"));
    if (field == "BMBM" && department() == "%")
        head().set("BMMC", "全部");
    if (field == "LX" || field == "BMBM")
        readOldPrices(0);
}

bool PriceDocument::isForDepartment() const {
    return is.isPromotion ? department() != "%" : head().text("LX") == "1";
}

void PriceDocument::takePrices(const Row& line, const RowView& drug) const {
    line.set("JJ", drug.value("JJ"));
    for (const QString& price : sellingPrices) {
        line.set(price, drug.value(price));
        line.set(price + "_OLD", drug.value(price));
    }
}

void PriceDocument::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    takePrices(line, drug);
    if (!isForDepartment())
        return;
    const Dataset own =
        keyedRows(*FormDM->MainConnection, "YP_Price", {priceKey(stockDepartment(), drug.text("BM"))});
    if (!own.isEmpty())
        followPrices(line, own.at(0));
}

void PriceDocument::readOldPrices(int firstLine) {
    Dataset drugs = drugsOf(lines), own;
    if (isForDepartment())
        own.open(*FormDM->MainConnection, "YP_Price", "BMBM = ?", {stockDepartment()});
    QHash<QString, Row> inForce = rowsByKey(drugs, "BM");
    inForce.insert(rowsByKey(own, "YPBM"));
    for (int i = firstLine; i < lines.count(); ++i)
        if (const RowView prices = inForce.value(keyText({lines.at(i).text("YPBM")})))
            followPrices(lines.at(i), prices);
}

void PriceDocument::addCategory(const QString& category, Asker& asker) {
    Dataset drugs;
    drugs.open(*FormDM->MainConnection, "BM_YP", "QY_FLAG = 'T' and DZ_FLAG = 'T' and LB like ? escape '!'",
               {category == "%" ? category : beginningWith(category)}, "LB, BM");
    tidyLines();
    const int first = lines.count();
    for (int i = 0; i < drugs.count(); ++i)
        if (const Row line = addLineOf(drugs.at(i), asker))
            takePrices(line, drugs.at(i));
    readOldPrices(first);
    ensureLine();
    goToLine(0);
}

void PriceDocument::markUp(const QString& price, double percent) {
    if (FormDM->HideCost()) // with 0 per cent he would read every purchase price
        refuse(otherRefusal("SEE_CB"));
    if (!(percent >= -100))
        throw Failure("售价不能为负数！");
    QList<double> prices;
    for (int i = 0; i < lines.count(); ++i) {
        prices << RoundDecimals(FormDM->PriceDecimals, lines.at(i).number("JJ") * (percent / 100 + 1));
        refuse(rangeRefusal(lines.column(price).caption, prices.last()));
    }
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set(price, prices[i]);
}

void PriceDocument::checkHeader() {
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", is.handler);
    if (!is.isPromotion)
        return;
    requireFilled(head(), "SSSJ1", "生效日期");
    requireFilled(head(), "SSSJ2", "生效日期");
}

void PriceDocument::book(const Booking& booking) {
    if (is.isPromotion || booking.isReceived)
        return;
    const bool own = isForDepartment();
    QList<QVariantList> keys;
    for (int i = 0; i < lines.count(); ++i) {
        const QString drug = lines.at(i).text("YPBM");
        keys << (own ? priceKey(stockDepartment(), drug) : QVariantList{drug});
    }
    const QVariant name = booking.database().value("select MC from BM_BM where BM = ?", {stockDepartment()});
    Dataset rows = own ? lockedRows(booking.transaction, "YP_Price", keys,
                                    [&](const Row& row) { row.set("BMMC", name); })
                       : lockedRows(booking.transaction, "BM_YP", keys);
    const QHash<QString, Row> byDrug = rowsByKey(rows, own ? "YPBM" : "BM");
    for (int i = lines.count() - 1; i >= 0; --i) // the first line of a drug wins
        if (const Row row = byDrug.value(keyText({lines.at(i).text("YPBM")})))
            for (const QString& price : sellingPrices)
                row.set(price, lines.at(i).number(booking.isAudit() ? price : price + "_OLD"));
    rows.apply(booking.transaction);
}
