// How a purchase document takes its lines from another one, from the wholesaler or from the supervision
// network.
#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "documents/goods/listed.h"
#include "documents/goods/sellingprices.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/sources.h"
#include "masterdata/lookup/supervision.h"
#include "purchase/purchasedocument.h"

namespace {

// One element of what a service has answered.
class Element {
public:
    // A value that is no object becomes an empty one, so the first text() fails with the missing
    // key.
    explicit Element(const QJsonValue& value) : object_(value.toObject()) {}

    // A missing key is a failure, but a key with an empty value gives an empty text. Callers
    // decide whether that will do.
    QString text(const char* key) const {
        if (!object_.contains(key))
            throw Failure(QString("上游单据中缺少[%1]！").arg(key));
        return object_[key].toVariant().toString().trimmed();
    }
    double number(const char* key) const {
        bool isNumber = false;
        const double value = text(key).toDouble(&isNumber);
        if (!isNumber || !std::isfinite(value))
            throw wrong(key, "数字");
        return value;
    }
    // Of these the line takes what its drug is kept by.
    void giveBatch(const Row& line, const char* batch, const char* produced, const char* expires) const {
        // Only a drug with CB "A" takes the batch, and only one with a positive YXQX takes the two
        // dates.
        if (line.text("CB") == "A")
            line.set("SCPH", text(batch));
        if (line.integer("YXQX") <= 0)
            return;
        for (const auto& [field, key] : {std::pair("SCRQ", produced), {"YXQZ", expires}}) {
            // An empty date passes; one that is there but can't be read stops the copy.
            if (!text(key).isEmpty() && !serviceDay(text(key)).isValid())
                throw wrong(key, "日期");
            line.set(field, serviceDay(text(key)));
        }
    }

private:
    Failure wrong(const char* key, const char* kind) const {
        return Failure(QString("上游单据中[%1]的值[%2]不是合法的%3！").arg(key, text(key), kind));
    }

    const QJsonObject object_;
};

// An empty value matches nothing.
Dataset firstOf(const QString& table, const QString& column, const QString& value) {
    // If several rows have the value, the one with the lowest BM is taken. Table and column become
    // part of the statement, so they must be fixed names.
    return FormDM->MainConnection->select(
        QString("select * from %1 where %2 = ? and %2 <> '' order by BM limit 1").arg(table, column), {value},
        table);
}

// What the document has of a bill isn't copied again, but one of its drugs may have been unknown then.
class CopiedDrugs {
public:
    // Collected once, before any line is added. So a bill that lists a drug twice, say in two
    // batches, brings both lines, and only drugs from an earlier copy are left out.
    CopiedDrugs(const Dataset& lines, const QString& kind, const QString& bill) {
        for (int i = 0; i < lines.count(); ++i)
            if (lines.at(i).text("LYLX") == kind && lines.at(i).text("LYID") == bill)
                drugs_ << lines.at(i).text("YPBM");
    }
    bool leavesOut(const RowView& drug) {
        const bool isCopied = drugs_.contains(drug.text("BM"));
        (isCopied ? leftOut_ : taken_) = true;
        return isCopied;
    }
    void requireAny() const {
        // Fails only if known drugs were met and all of them were there already. A bill of nothing
        // but unknown drugs passes, and the caller gets their list.
        if (leftOut_ && !taken_)
            throw Failure("该上游企业出库单已引用！");
    }

private:
    QSet<QString> drugs_;
    bool leftOut_ = false, taken_ = false;
};

// Whatever has changed the price since then is the later word, but for another delivery.
bool wasAdjusted(const PriceChange& typed, double now, const QDate& since) {
    // Say 10 was replaced by a typed price on the order. If the price is still 10, nothing was
    // adjusted. If it is 12 now, it was, unless an audited receipt since that day changed it to
    // 12. The tolerance makes prices equal that agree to four decimals.
    return now != typed.before &&
           !FormDM->MainConnection
                ->value(QString("select 1 from RKD_MX M join RKD_ZB Z on Z.ID = M.ID where M.YPBM = ? and "
                                "abs(M.%1 - cast(? as numeric)) < 0.00005 and M.%1 <> M.%1_OLD and "
                                "Z.SH = 'T' and Z.RQ >= ? limit 1")
                            .arg(typed.price),
                        {typed.drug, now, since})
                .isValid();
}

} // namespace

// Runs add() as a whole or not at all: after a Failure the header, lines, codes and sources are
// put back as they were, and the caller gets the same failure. Otherwise the first new line
// becomes the current one and the totals are worked out once, at the end.
void PurchaseDocument::addAll(const std::function<void()>& add) {
    requireFilled(head(), "BMBM", "部门");
    const int first = placeOfNext();
    // The tuple holds copies, not references, or there would be nothing to go back to.
    const std::tuple before(header, lines, codes, sources);
    try {
        add();
    } catch (const Failure&) {
        std::tie(header, lines, codes, sources) = before;
        throw;
    }
    goToLine(first);
    recalculateTotals();
}

// What is owed for a document is owed to one supplier.
void PurchaseDocument::requireSupplier(const QString& code, const QString& name) const {
    // A document without lines accepts any supplier.
    if (hasLines() && code != head().text("DWBM"))
        throw Failure("该单的供货商是[" + name + "]，请另开单据！");
}

void PurchaseDocument::copyDocument(const Source& source, const QString& number, Asker* asker) {
    // The drug's shelf life and packages are today's, or nobody could type what was unknown then.
    static const QStringList taken = {"YPBM", "YPTM",  "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ",
                                      "PZWH", "JLDW",  "CB",   "SCPH", "SCRQ", "YXQZ", "RT",
                                      "YJ",   "YJ_HS", "ZK",   "DJ",   "DJ_HS"};
    requireSource(source.code);
    Database& database = *FormDM->MainConnection;
    const Dataset found = keyedRows(database, source.code + "_ZB", {{number}});
    if (found.isEmpty())
        throw Failure("该单已被其他用户删除！");
    // Goods go back to whoever brought them; an order stays with its own supplier.
    const bool takesSupplier = terms.buys ? !terms.step.isEmpty() : !source.isPattern;
    // Checked before anything is changed. When buying, the supplier is taken over if the terms
    // name a step, otherwise unless the source is just a pattern.
    if (takesSupplier)
        requireSupplier(found.at(0).text("DWBM"), found.at(0).text("DWMC"));
    Dataset originals;
    originals.open(database, source.code + "_MX", "ID = ?", {number}, "XH");
    // With 0 and 5 left, only the second line stays. With 0 and 0 no filter is set, and both lines
    // go on to the steps below.
    if (source.once &&
        originals.sum(source.quantity) > 0) // else without what has arrived already, or wasn't accepted
        originals.setFilter([&](const RowView& line) { return line.number(source.quantity) > 0; });
    leaveOutCopied(originals, lines, source.code);
    // Without an asker nobody can be asked about drugs that are listed already, so they are added
    // again.
    if (source.isPattern && asker) // nothing tells that it was taken before
        originals = notListed(lines, originals, "YPBM", *asker);
    // Leaves before addAll(), so neither lines nor supplier change.
    if (originals.isEmpty())
        return;
    const Dataset drugs = drugsOf(originals);
    bool isAny = false;
    addAll([&] {
        for (int i = 0; i < originals.count(); ++i) {
            // Lines whose drug no longer exists are skipped, and for a return also those of which
            // nothing is left to give back.
            const RowView original = originals.at(i), drug = drugs.find({{"BM", original.text("YPBM")}});
            if (!drug || (!terms.buys && leftToReturn(original) <= 0))
                continue;
            const Row line = lineFor(DrugEntry::Scanned);
            // First the drug as it is today, then the fields in taken from the original over it.
            // The other way round today's values would win.
            describe(line, drug);
            for (const QString& field : taken)
                if (line.has(field) && original.has(field))
                    line.set(field, original.value(field));
            // Of an order line that was delivered in excess nothing is left, not less than nothing.
            const double quantity = !terms.buys                 ? leftToReturn(original)
                                    : source.quantity != "WDSL" ? original.number(source.quantity)
                                                                : std::max(0.0, original.number("WDSL"));
            setQuantity(line, quantity);
            takeShare(line, original);
            // A pattern leaves no tie, so its lines don't count as copied later on.
            if (!source.isPattern)
                tie(line, source.code, original);
            // Needs a buying document, a source that is no pattern and an original that has the
            // old price. A price that was adjusted since then stays as the drug has it.
            for (const PriceChange& change : changedPrices(original)) // typed there, for what is on its way
                if (terms.buys && !source.isPattern && !original.isEmpty(change.price + "_OLD") &&
                    !wasAdjusted(change, line.number(change.price), found.at(0).date("RQ")))
                    line.set(change.price, change.after);
            lineCopied(line, source, original);
            completeLine(line, found.at(0));
            isAny = true;
        }
        // Thrown inside addAll(), which restores the document. When buying, a copy that brought no
        // line ends without a message.
        if (!isAny && !terms.buys)
            throw Failure("该采购入库单已全部退货！");
    });
    if (!takesSupplier)
        return;
    // Only after the lines have succeeded. It can wait until then, because their prices come from
    // the source and don't depend on the supplier.
    head().set("DWBM", found.at(0).value("DWBM"));
    readSupplier();
}

// Takes the lines whose drug is known by its SKBM and returns the ids of the others, one to a row,
// for the caller to show. A failure, such as a number that can't be read, takes back all lines of
// the bill.
QString PurchaseDocument::copyWholesalerLines(const QJsonArray& sent, const QString& bill) {
    requireSource(wholesalerBill);
    QString unknown;
    CopiedDrugs copied(lines, wholesalerBill, bill);
    addAll([&] {
        for (const QJsonValue& value : sent) {
            const Element element(value);
            const Dataset found = firstOf("BM_YP", "SKBM", element.text("spid"));
            if (found.isEmpty()) {
                unknown += "商品内码：" + element.text("spid") + "\n";
                continue;
            }
            if (copied.leavesOut(found.at(0)))
                continue;
            // The order counts: describe() fills in the drug, giveBatch() reads CB and YXQX from
            // it, and the price has to be in the line before the rest is calculated from it.
            const Row line = lineFor(DrugEntry::Scanned);
            describe(line, found.at(0));
            element.giveBatch(line, "pihao", "baozhiqi", "sxrq");
            setQuantity(line, element.number("shl"));
            line.set("ZK", 100);
            line.set(lineRules().purchasePriceField, element.number("dj"));
            refuse(CalcLineFromTrackedPrice("JJ", line, lineRules(element.number("dj"))));
            tie(line, wholesalerBill, bill);
            lineCopied(line, {}, {});
            // There is no source header, so an acceptance dates the arrival by its own day.
            completeLine(line, {});
        }
        copied.requireAny();
    });
    return unknown;
}

void PurchaseDocument::pricePack(const Row& line, const RowView& drug) {
    priceAtDiscount(line, expectedPrice(drug));
}

// Turns single pack codes into lines: packs that follow each other with the same drug and batch
// share one line, with one SL for each pack. Returns the codes whose product is unknown.
QString PurchaseDocument::copyNetworkCodes(const QJsonArray& packs, const QString& enterprise,
                                           const QString& bill) {
    requireSource(networkBill);
    // An unknown sender isn't an error: the supplier in the header stays and isn't compared.
    const Dataset sender = firstOf("BM_WLDW", "DWBH", enterprise);
    if (!sender.isEmpty())
        requireSupplier(sender.at(0).text("BM"), sender.at(0).text("MC"));
    CopiedDrugs copied(lines, networkBill, bill);
    // Starts empty, and a key always has a line break in it, so the first known pack begins a
    // line.
    QString unknown, last;         // the drug and batch of the line before
    QHash<QString, Dataset> drugs; // by the product that a code begins with
    addAll([&] {
        // Inside addAll(), so that a failure also restores the supplier, and before the loop,
        // since pricePack() needs him.
        if (!sender.isEmpty()) // goods cost what he charged last
            head().set("DWBM", sender.at(0).value("BM"));
        for (const QJsonValue& value : packs) {
            const Element pack(value);
            const QString code = pack.text("code"), product = code.left(7);
            // Found once for each product, so a hundred packs of one drug cost one search. A code
            // with fewer than 7 characters isn't searched and counts as unknown.
            if (!drugs.contains(product))
                drugs[product] =
                    product.size() == 7 ? FindDrugs(code, {.by = DrugSearch::SupervisionCode}) : Dataset();
            if (drugs[product].isEmpty()) {
                unknown += "电子监管码：" + code + "\n药品信息：" + pack.text("prodName") + "\n";
                continue;
            }
            const RowView drug = drugs[product].at(0);
            // Besides drugs from an earlier copy this skips a pack whose code the document already
            // has.
            if (copied.leavesOut(drug) || (!codes.isEmpty() && codes.find({{"CODE", code}})))
                continue;
            const QString batch = drug.text("BM") + '\n' + pack.text("produceBatchNo");
            // Only neighbours are joined: batches A, A, B, A give three lines with 2, 1 and 1.
            const bool isAnother = std::exchange(last, batch) != batch;
            // A further pack relies on the line begun before still being the current one.
            const Row line = isAnother ? lineFor(DrugEntry::Scanned) : lines.current();
            if (isAnother) {
                beginLine(line, drug);
                pack.giveBatch(line, "produceBatchNo", "produceDate", "validEndDate");
                pricePack(line, drug);
                tie(line, networkBill, bill);
                lineCopied(line, {}, {});
                completeLine(line, {});
            }
            // Set after the price, and again with each pack: three packs take SL through 1, 2 and
            // 3.
            setQuantity(line, isAnother ? 1 : line.number("SL") + 1);
            if (!goods.codes.isEmpty())
                AppendSupervisionCode(head(), line, codes, goods.codes, code, "1");
        }
        copied.requireAny();
    });
    // Waits until all lines are in, so a failed copy never gets here.
    if (!sender.isEmpty())
        readSupplier();
    return unknown;
}
