/*
 * Adds to PurchaseDocument what receiving notes and acceptances need: values entered for all
 * lines, scanned packs, inspection rules and photos. The kind is given once, to the constructor;
 * later the methods tell an acceptance by its HGSL column. Packs and photos are kept in memory by
 * the id of their line and dropped when a document is opened. Photos reach the table only through
 * storeMore(), within the transaction of a save.
 */
#include "purchase/arrivals/arrival.h"

#include "core/rules/context.h"
#include "documents/asker.h"
#include "documents/goods/incoming.h"

const ArrivalKind receivingNoteKind{"SHD",
                                    {.handler = "收货人",
                                     .sources = {{"DHD", "WDSL", true}},
                                     .needsSupplier = true,
                                     .step = "收货",
                                     .stepBefore = "采购",
                                     .sourceNames = "[采购订货单]"},
                                    {.header = {"SHTX_JL", "YSGJ_JL", "DHYP_JL"}}};
// copyDocument() takes the quantity of a line from WDSL if the source is a DHD, and from SL if it
// is a SHD.
const ArrivalKind acceptanceKind{"YSD",
                                 {.handler = "验收人",
                                  .sources = {{"DHD", "WDSL", true}, {"SHD", "SL", true}},
                                  .needsSupplier = true,
                                  .step = "验收",
                                  .stepBefore = "采购",
                                  .sourceNames = "[采购订货单]或[采购收货单]"}};

Arrival::Arrival(const ArrivalKind& kind)
    : PurchaseDocument({.code = kind.code,
                        .lines = drugLines(),
                        .totals = totalsWithoutDiscount(),
                        .openWhenAudited = kind.openWhenAudited},
                       {.readsCodes = true, .offersNewDrugs = true}, kind.terms) {
    remember(ofAll_, packs_, photos_, photosWait_);
}

void Arrival::opened() {
    PurchaseDocument::opened();
    ofAll_.clear();
    packs_.clear();
    photos_.clear();
    photosWait_ = false;
}

void Arrival::enterForAll(const QString& field, const QString& text) {
    ensureLine();
    for (int i = 0; i < lines.count(); ++i)
        enterAsItIs(lines.at(i), field, text);
    // Read back from the line, so that new lines get the value as the field holds it and not the
    // text as typed.
    ofAll_[field] = lines.at(0).value(field);
}

void Arrival::fillNewLine(const Row& line) {
    // The base goes first, so that what was entered for all lines wins over what it fills in.
    PurchaseDocument::fillNewLine(line);
    for (const auto& [field, value] : ofAll_.asKeyValueRange())
        line.set(field, value);
}

bool Arrival::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    // packs_ may still name a line that was deleted since. Such a code doesn't count as scanned
    // and can be taken again.
    const auto pack = packs_.constFind(code);
    if (pack != packs_.cend() && lines.positionOf(Row(&lines, *pack)) >= 0)
        throw Failure("该电子监管码重复(已扫过)！");
    return PurchaseDocument::takeCode(code, entry, asker);
}

double Arrival::packsOf(const RowView& line) const {
    // Three codes with the id of this line give 3. Without any, a stored line that wasn't copied
    // gives 1 if its SL is 1, and 0 if its SL is 5.
    const double packs = std::count(packs_.begin(), packs_.end(), line.id());
    // Once it is stored nobody knows them any more, but a line of one was such a pack unless it was copied.
    const bool wasScanned = packs == 0 && !line.isNew() && line.number("SL") <= 1 && line.isEmpty("LYID") &&
                            head().isEmpty("ID_RKD");
    return wasScanned ? line.number("SL") : packs;
}

// The receipt is what stores them.
void Arrival::keepCode(const Row& line, const QString& code, const QString&) {
    packs_[code] = line.id();
}

void Arrival::completeLine(const Row& line, const RowView& source) {
    // Lines from a service have no source header; they get the date of this document.
    if (isAcceptance())
        line.set("DHRQ", (source ? source : head()).date("RQ"));
}

void Arrival::quantityChanged(const Row& line) {
    if (!isAcceptance())
        return;
    // A new quantity counts as wholly accepted at first: changing SL from 10 to 8 sets HGSL to 8,
    // whatever was typed there before. So HGSL has to be entered after SL.
    line.set("HGSL", line.value("SL"));
    forgetSigner(line);
}

void Arrival::checkLine(const RowView& line, SaveMode mode) {
    const int position = lines.positionOf(line);
    // Of several faults the last one is reported.
    if (isAcceptance() && line.number("HGSL") > line.number("SL"))
        throw CheckFailure("当前行的验收合格数量大于到货数量！！", "HGSL", position);
    // A generated one waits for them.
    for (const char* finding : {"YSJL", "HGSL"})
        if (isAcceptance() && mode == SaveMode::BeforeAudit && line.isEmpty(finding))
            throw missingInLine(line, finding, line.column(finding).caption);
    // Compared by name, as the form puts the signer's name into YSR2.
    if (isAcceptance() && !line.isEmpty("YSR2") && line.text("YSR2") == head().text("JBRMC"))
        throw CheckFailure("[验收人二]不能是验收人本人！", "YSR2", position);
    // The expiry has to be there before it can be compared with today.
    requireParts(lines, line, {LinePart::Expiry});
    if (isAcceptance() && isPastExpiry(line))
        throw CheckFailure("当前行的药品已过期！！", "YXQZ", position);
    requireParts(lines, line, {LinePart::Batch});
    if (line.text("CB") != "N")
        requireParts(lines, line, {LinePart::Quantity});
}

// The receipt takes in what was accepted, whatever the verdict.
bool Arrival::ask(Posting posting, Asker& asker) {
    QStringList unfit;
    // Only an audit asks. With the verdict 不合格 and an SL of 10, an HGSL of 10 is listed, while 4
    // or 0 is not.
    for (int i = 0; i < lines.count() && posting == Posting::Audit; ++i)
        if (const RowView line = lines.at(i); line.text("YSJL") == "不合格" && line.number("HGSL") > 0 &&
                                              line.number("HGSL") >= line.number("SL"))
            unfit << "[" + line.text("YPMC") + "]";
    return (unfit.isEmpty() ||
            asker.confirm(unfit.join("、") + "的验收结论为[不合格]，到货数量却全部计入了验收合格数量，"
                                             "您确信要审核通过吗？")) &&
           PurchaseDocument::ask(posting, asker);
}

// --- photos

QVariant Arrival::ofStored(const RowView& line, const QString& what) const {
    // A new line has no row yet. The others are found by the stored XH, while storeMore() writes
    // by the current one. The text of what becomes part of the statement, so it must be a fixed
    // expression, as in both callers.
    if (line.isNew())
        return {};
    return FormDM->MainConnection->value("select " + what + " from YSD_MX where ID = ? and XH = ?",
                                         {number(), line.stored("XH")});
}

bool Arrival::hasPhoto(const RowView& line) const {
    // An entry in photos_ goes before the table, and an empty one means that the photo was
    // deleted. Of a stored photo only the length is fetched.
    return photos_.contains(line.id()) ? !photos_[line.id()].isEmpty()
                                       : ofStored(line, "length(PIC1)").toInt() > 0;
}

QByteArray Arrival::photo(const RowView& line) const {
    return photos_.contains(line.id()) ? photos_[line.id()] : ofStored(line, "PIC1").toByteArray();
}

void Arrival::forgetFindings(const Row& line) {
    PurchaseDocument::forgetFindings(line);
    // Frees the codes of this line, so that the packs can be scanned again.
    packs_.removeIf([&](const auto& pack) { return pack.value() == line.id(); });
    // Asked first, so that a line without a photo doesn't leave a change waiting.
    if (isAcceptance() && hasPhoto(line))
        setPhoto(line, {});
}

void Arrival::setPhoto(const RowView& line, const QByteArray& jpeg) {
    // Empty bytes are kept as an entry too: they hide the stored photo now and clear it on saving.
    photos_[line.id()] = jpeg;
    photosWait_ = true;
}

void Arrival::storeMore(Transaction& transaction) {
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        // Lines whose photo wasn't touched keep what the table has.
        if (!photos_.contains(line.id()))
            continue;
        const QByteArray jpeg = photos_[line.id()];
        transaction.database().execute(
            "update YSD_MX set PIC1 = ? where ID = ? and XH = ?",
            {jpeg.isEmpty() ? QVariant() : QVariant(jpeg), number(), line.value("XH")});
    }
    // The entries themselves stay until another document is opened, so photo() still answers from
    // them and a later save writes them again.
    photosWait_ = false;
}
