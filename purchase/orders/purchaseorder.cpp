#include "purchase/orders/purchaseorder.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"

PurchaseOrder::PurchaseOrder()
    : PurchaseDocument({.code = "DHD",
                        .lines = drugLines(),
                        .totals = totalsWithoutDiscount(),
                        .hasVoucher = true,
                        .settledByOthers = true,
                        .openWhenAudited = {{"BZ", "ZZ"}, {"KCSL"}}},
                       {.offersNewDrugs = true}, {.handler = "采购人", .sources = {{"DHD", "SL"}}}),
      PaymentLines(*this, {0, 1}, "YJS"), delivery_(FormDM->BusinessDate.addDays(30)) {}

void PurchaseOrder::fillNewHeader(const Row& header) {
    header.set("JHRQ", delivery_);
    header.set("DHDD", FormDM->DefaultIni.text("DHD", "DHDD"));
    takeUsualMethod();
    PurchaseDocument::fillNewHeader(header);
}

void PurchaseOrder::opened() {
    PurchaseDocument::opened();
    if (!head().isEmpty("JHRQ"))
        delivery_ = head().date("JHRQ");
}

void PurchaseOrder::fieldChanged(const QString& field) {
    PurchaseDocument::fieldChanged(field);
    if (field == "JHRQ" && !head().isEmpty(field))
        delivery_ = head().date(field);
    else if (field == "DHDD")
        FormDM->DefaultIni.set("DHD", "DHDD", head().text(field));
}

void PurchaseOrder::takePartner(const RowView& supplier) {
    PurchaseDocument::takePartner(supplier);
    head().set("LXR", supplier.text("LXR"));
    head().set("LXDH", (supplier.text("DH") + " " + supplier.text("SJ")).trimmed());
}

void PurchaseOrder::addProposed(const Dataset& drugs) {
    addAll([&] {
        for (int i = 0; i < drugs.count(); ++i) {
            const Row line = lineFor(DrugEntry::Scanned);
            beginLine(line, drugs.at(i));
            priceAtDiscount(line, expectedPrice(drugs.at(i)));
            setQuantity(line, drugs.at(i).number("DHSL"));
        }
    });
}

void PurchaseOrder::addSumsOf(const QString& code, const QString& number) {
    addProposed(FormDM->MainConnection->select(
        "select Y.*, M.DHSL from BM_YP Y join (select YPBM, sum(SL) as DHSL from " + code +
            "_MX where ID = ? group by YPBM) M on M.YPBM = Y.BM order by Y.LB, Y.BM",
        {number}, "BM_YP"));
}

void PurchaseOrder::markWholesalerStock() {
    QList<QVariant> stock;
    for (int i = 0; i < lines.count(); ++i)
        stock << (lines.at(i).isEmpty("YPBM") ? QVariant() : UpstreamDrugStock(lines.at(i).text("YPBM")));
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("KCSL", stock[i]);
}

void PurchaseOrder::checkHeader() {
    PurchaseDocument::checkHeader();
    if (head().number("YJS") < 0)
        throw CheckFailure("[预付]不能小于零！", "YJS");
    if (head().number("YJS") > std::max(0.0, head().number("ZHJ")))
        throw CheckFailure("[预付]不能大于[总合计]！", "YJS");
}

void PurchaseOrder::checkLine(const RowView& line, SaveMode) {
    if (line.number("SL") <= 0)
        throw missingInLine(line, "SL", "数量(必须大于零)");
}

void PurchaseOrder::checkUnaudit(Database& database, const RowView& storedHeader) const {
    if (storedHeader.number("WJS") != storedHeader.number("YJS"))
        throw CheckFailure("该单已有其它相关结算记录，不能取消审核！");
    if (const QVariant receipt =
            database.value("select ID from RKD_ZB where ID_DHD = ? order by ID limit 1", {number()});
        receipt.isValid())
        throw CheckFailure("该单已被采购入库单(" + receipt.toString() + ")引用，不能取消审核！");
}

// Receipts and payments may have moved its figures, and moved them back, since it was opened.
bool PurchaseOrder::ask(Posting posting, Asker&) {
    if (posting == Posting::Audit)
        return true;
    const QString shown = head().text("DWBM") + head().text("YJS");
    save(SaveMode::BeforeOutput);
    reload();
    if (!isOpen() || shown != head().text("DWBM") + head().text("YJS"))
        throw Failure("该单已被其他用户修改，请重新打开！");
    return true;
}

void PurchaseOrder::book(const Booking& booking) {
    const double advance = head().number("YJS");
    if (booking.isAudit())
        head().set("WJS", advance != 0 ? QVariant(advance) : QVariant());
    if (advance != 0)
        bookBalances(booking, head(), {{"YUFYE", advance}}, "供货商");
}
