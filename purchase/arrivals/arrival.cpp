#include "purchase/arrivals/arrival.h"

#include "core/net/bridge.h"
#include "core/rules/context.h"

Arrival::Arrival(const QString& code, const QString& handlerCaption, const QString& orderFirst,
                 Fields openWhenAudited)
    : PurchaseDocument({.code = code,
                        .lines = drugLines(),
                        .totals = purchaseTotals(),
                        .openWhenAudited = openWhenAudited},
                       {.offersNewDrugs = true}, handlerCaption),
      orderFirst_(orderFirst) {}

void Arrival::opened() {
    PurchaseDocument::opened();
    sourceCopied_ = false;
}

void Arrival::requireHeaderForDrugs() const {
    if (FormDM->GspCheck && !sourceCopied_)
        throw Failure(orderFirst_);
    PurchaseDocument::requireHeaderForDrugs();
}

Document::Entry Arrival::enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) {
    if (field != "YPBM" || !IsSupervisionCode(text))
        return PurchaseDocument::enterCell(line, field, text, asker);
    lines.setCurrent(line);
    enterOtherScan(text, asker);
    return line.value("YPBM");
}

// A supervision code names drug and batch, but is only kept by the receipt.
bool Arrival::enterOtherScan(const QString& text, Asker& asker) {
    if (!IsSupervisionCode(text))
        return false;
    if (!enterDrug(text, DrugEntry::SupervisionCode, asker))
        return true;
    if (const auto batch = askPlatform(text, "PurchaseWareHouseIn")) {
        lines.current().set("SCPH", batch->batch);
        lines.current().set("SCRQ", batch->produced);
        lines.current().set("YXQZ", batch->expires);
    }
    return true;
}

void Arrival::checkLine(const RowView& line, SaveMode) {
    if (line.integer("YXQX") > 0 && line.isEmpty("YXQZ"))
        throw missingInLine(line, "YXQZ", "有效期至");
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw missingInLine(line, "SCPH", "生产批号");
    if (line.text("CB") != "N" && line.number("SL") == 0)
        throw missingInLine(line, "SL", "数量");
}

// --- the receiving note

ReceivingNote::ReceivingNote()
    : Arrival("SHD", "收货人",
              "根据GSP要求，必须先采购才能收货！\n正确的操作方法是：点击[参考]，选择相应的[采购订货单]。",
              {{"SHTX_JL", "YSGJ_JL", "DHYP_JL"}, {}}) {}

QList<CopySource> ReceivingNote::sources() const {
    return {{.kind = "DHD",
             .caption = "采购订货单(&D)",
             .quantity = "WDSL",
             .fields = sellingPrices,
             .takesSupplier = true,
             .once = true}};
}

// --- the acceptance

Acceptance::Acceptance()
    : Arrival("YSD", "验收人",
              "根据GSP要求，必须先采购才能验收！\n正确的操作方法是：点击[参考]，选择相应的[采购订货单]或["
              "采购收货单]。") {}

QList<CopySource> Acceptance::sources() const {
    const QStringList fields = sellingPrices + QStringList{"JS", "SS"};
    return {
        {.kind = "DHD", .caption = "采购订货单(&D)", .fields = fields, .takesSupplier = true, .once = true},
        {.kind = "SHD",
         .caption = "采购收货单(&S)",
         .fields = fields + QStringList{"SCPH", "SCRQ", "YXQZ"},
         .takesSupplier = true,
         .once = true}};
}

void Acceptance::opened() {
    Arrival::opened();
    photos_.clear();
    photosWait_ = false;
}

void Acceptance::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    Arrival::takeDrug(drug, entry, asker);
    lines.current().set("DHRQ", head().date("RQ"));
}

void Acceptance::lineCopied(const Row& line, const RowView&, const RowView& source) {
    line.set("DHRQ", (source ? source : RowView(head())).date("RQ"));
}

Document::Entry Acceptance::enterCell(const Row& line, const QString& field, const QString& text,
                                      Asker& asker) {
    if (field == "HGSL" && text.toDouble() < 0 && line.number("SL") >= 0)
        throw Failure("[验收合格数量]不能小于零！");
    return Arrival::enterCell(line, field, text, asker);
}

void Acceptance::checkLine(const RowView& line, SaveMode mode) {
    if (line.number("HGSL") > line.number("SL"))
        throw CheckFailure("当前行的验收合格数量大于到货数量！！", "SL", lines.positionOf(line));
    if (line.integer("YXQX") > 0 && !line.isEmpty("YXQZ") && line.date("YXQZ") < FormDM->BusinessDate)
        throw CheckFailure("当前行的药品已过期！！", "YXQZ", lines.positionOf(line));
    Arrival::checkLine(line, mode);
}

QByteArray Acceptance::photo(const RowView& line) const {
    if (photos_.contains(line.id()) || line.isNew())
        return photos_.value(line.id());
    return FormDM->MainConnection
        ->value("select PIC1 from YSD_MX where ID = ? and XH = ?", {number(), line.stored("XH").toInt()})
        .toByteArray();
}

void Acceptance::setPhoto(const RowView& line, const QByteArray& jpeg) {
    photos_[line.id()] = jpeg;
    photosWait_ = true;
}

// They stay in memory, should the transaction be rolled back.
void Acceptance::storeMore(Transaction& transaction) {
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        if (!photos_.contains(line.id()))
            continue;
        const QByteArray jpeg = photos_[line.id()];
        transaction.database().execute(
            "update YSD_MX set PIC1 = ? where ID = ? and XH = ?",
            {jpeg.isEmpty() ? QVariant() : QVariant(jpeg), number(), line.integer("XH")});
    }
    photosWait_ = false;
}
