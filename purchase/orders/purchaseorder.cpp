#include "purchase/orders/purchaseorder.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"

PurchaseOrder::PurchaseOrder()
    : PurchaseDocument({.code = "DHD",
                        .lines = drugLines(),
                        .totals = purchaseTotals(),
                        .hasVoucher = true,
                        .settledByOthers = true,
                        .openWhenAudited = {{"BZ", "ZZ"}, {"KCSL"}}},
                       {.offersNewDrugs = true}, "采购人"),
      PaymentLines(*this, {0, 1}, "YJS"), delivery_(FormDM->BusinessDate.addDays(30)) {
    followFields([this](const QString& field) {
        if (field == "JHRQ" && head().date(field).isValid())
            delivery_ = head().date(field);
    });
}

void PurchaseOrder::opened() {
    PurchaseDocument::opened();
    if (head().date("JHRQ").isValid())
        delivery_ = head().date("JHRQ");
}

void PurchaseOrder::fillNewHeader(const Row& header) {
    header.set("DHDD", FormDM->DefaultIni.text("DHD", "DHDD"));
    header.set("JHRQ", delivery_);
    takeUsualMethod();
    takeDefaultSupplier(false);
}

void PurchaseOrder::takePartner(const RowView& supplier) {
    const auto take = [this](const char* field, const QString& text) {
        head().set(field, text.trimmed().left(header.column(field).width));
    };
    take("LXR", supplier.text("LXR"));
    take("LXDH", supplier.text("DH") + " " + supplier.text("SJ"));
    PurchaseDocument::takePartner(supplier);
}

Document::Entry PurchaseOrder::enterField(const QString& field, const QString& text, Asker& asker) {
    if (field == "YJS" && text.toDouble() < 0)
        throw CheckFailure("[预付]不能小于零！", field);
    return PurchaseDocument::enterField(field, text, asker);
}

void PurchaseOrder::quantityChanged(const Row& line) {
    line.set("WDSL", line.number("SL") - line.number("YDSL"));
}

QList<CopySource> PurchaseOrder::sources() const {
    return {{.kind = "DHD", .caption = "采购订货单(&D)", .fields = {"JE", "SE", "HJ"}},
            {.kind = "BHD", .caption = "销售补货单(&B)", .summed = true},
            {.kind = "DBD", .caption = "调拨单(&D)", .summed = true}};
}

void PurchaseOrder::markUpstreamStock() {
    QHash<int, double> figures;
    for (int i = lines.count() - 1; i >= 0; --i)
        if (!lines.at(i).isEmpty("YPBM"))
            figures[i] = UpstreamDrugStock(lines.at(i).text("YPBM"));
    for (auto figure = figures.cbegin(); figure != figures.cend(); ++figure)
        lines.at(figure.key()).set("KCSL", figure.value());
}

void PurchaseOrder::checkHeader() {
    PurchaseDocument::checkHeader();
    if (head().number("YJS") > head().number("ZHJ"))
        throw CheckFailure("[预付]不能大于[总合计]！", "YJS");
}

void PurchaseOrder::checkLine(const RowView& line, SaveMode) {
    if (line.number("SL") <= 0)
        throw missingInLine(line, "SL", "数量(必须大于零)");
}

void PurchaseOrder::completeHeader() {
    PurchaseDocument::completeHeader();
    if (head().text("DHDD") != FormDM->DefaultIni.text("DHD", "DHDD"))
        FormDM->DefaultIni.set("DHD", "DHDD", head().text("DHDD"));
}

void PurchaseOrder::checkUnaudit(Database& database, const RowView& storedHeader) const {
    if (storedHeader.number("WJS") != storedHeader.number("YJS"))
        throw CheckFailure("该单已有其它相关结算记录，不能取消审核！", {});
    const QString receipt =
        database.value("select min(ID) from RKD_ZB where ID_DHD = ?", {number()}).toString();
    if (!receipt.isEmpty())
        throw CheckFailure("该单已被采购入库单(" + receipt + ")引用，不能取消审核！", {});
}

void PurchaseOrder::book(const Booking& booking) {
    const double advance = head().number("YJS");
    head().set("WJS", advance > 0 ? QVariant(advance) : QVariant());
    if (advance > 0)
        bookBalances(booking, head(), {{"YUFYE", advance}}, "供货商");
}
