// Lines from what others say they have sent: the wholesaler, and the supervision network.
#include "core/rules/context.h"
#include "core/ui/entry.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"
#include "purchase/purchasedocument.h"

#include <QJsonArray>
#include <QJsonObject>

namespace {

// A missing key is a failure, but a key with an empty value gives an empty text; callers decide
// whether that will do.
QString textOf(const QJsonValue& element, const QString& key) {
    if (!element.toObject().contains(key))
        throw Failure("上游单据缺少[" + key + "]！");
    return element[key].toVariant().toString().trimmed();
}

double numberOf(const QJsonValue& element, const QString& key) {
    bool isNumber = false;
    const double number = textOf(element, key).toDouble(&isNumber);
    // Written as a negation so that NaN, for which every comparison is false, is refused along
    // with infinity. Exactly 1e9 is refused too, while negative numbers pass.
    if (!isNumber || !(std::abs(number) < 1e9))
        throw Failure("上游单据的[" + key + "]不是有效的数字！");
    return number;
}

QDate dateOf(const QJsonValue& element, const QString& key) {
    const QString text = textOf(element, key);
    // A time after a space or a T is cut off. An empty text gives an invalid date without a
    // failure, so a date may be left out but not misspelt.
    const QDate date = readDate(text.section(' ', 0, 0).section('T', 0, 0));
    if (!date.isValid() && !text.isEmpty())
        throw Failure("上游单据的[" + key + "]不是有效的日期！");
    return date;
}

// Reads CB and YXQX from the line, so beginLine must have put the drug there. Keys that the drug
// has no use for aren't read, and their absence is no failure.
void takeBatch(const Row& line, const QJsonValue& element, const char* batch, const char* produced,
               const char* expires) {
    if (line.text("CB") == "A")
        line.set("SCPH", readEntry(line.column("SCPH"), 0, "生产批号", textOf(element, batch)));
    if (line.integer("YXQX") > 0) {
        line.set("SCRQ", dateOf(element, produced));
        line.set("YXQZ", dateOf(element, expires));
    }
}

Dataset drugWhere(const QString& condition, const QString& value) {
    // The condition becomes part of the statement and must hold the one placeholder for value. If
    // several drugs match, the lowest BM wins.
    return FormDM->MainConnection->select("select * from BM_YP where " + condition + " order by BM limit 1",
                                          {value}, "BM_YP");
}

} // namespace

QStringList PurchaseDocument::copyWholesalerLines(const QJsonArray& sent) {
    QStringList unknown;
    addLines([&] {
        for (const QJsonValue& element : sent) {
            const QString id = textOf(element, "spid");
            // The first half of the condition keeps an empty id from matching drugs that have no
            // SKBM. Unknown ids are gathered for the caller while the other lines are still
            // copied.
            const Dataset drug = drugWhere("SKBM <> '' and SKBM = ?", id);
            if (drug.isEmpty()) {
                unknown << "上游药品编码：" + id;
                continue;
            }
            const Row line = beginLine(drug.at(0), DrugEntry::Scanned);
            takeBatch(line, element, "pihao", "baozhiqi", "sxrq");
            line.set("RT", QVariant());
            line.set("ZK", 100);
            line.set(rules_.purchasePriceField, numberOf(element, "dj"));
            // Tax rate, discount and price must be on the line by now, as the calculation starts
            // from them; the quantity follows once the price is settled.
            refuse(CalcLineFromTrackedPrice("JJ", line, rules_));
            setQuantity(line, numberOf(element, "shl"));
            if (line.has("CKBM"))
                places_.complete(line);
        }
    });
    copied({}, {});
    return unknown;
}

QStringList PurchaseDocument::copyNetworkCodes(const QJsonArray& sent, const QString& enterprise) {
    const bool keepsCodes = !goods.codes.isEmpty();
    QStringList unknown;
    addLines([&] {
        const Dataset sender = FormDM->MainConnection->select(
            "select BM as DWBM, MC as DWMC from BM_WLDW where DWBH <> '' and DWBH = ? order by BM",
            {enterprise});
        // Done before the lines, since LastPurchasePrice is given the header. An unknown sender
        // leaves the supplier as it is.
        if (!sender.isEmpty())
            nameSupplier(sender.at(0));
        QHash<QString, Dataset> products;
        Row line;
        for (const QJsonValue& element : sent) {
            const QString code = textOf(element, "code"), product = code.left(7);
            // Products that aren't found are remembered too, so each is looked up once. A code
            // shorter than 7 characters isn't searched for, as its fragment could match unrelated
            // drugs.
            if (!products.contains(product))
                products[product] =
                    product.size() < 7 ? Dataset() : drugWhere("ID like ? escape '!'", containing(product));
            const Dataset& found = products[product];
            if (found.isEmpty()) {
                unknown << "电子监管码：" + code + "\n药品信息：" + textOf(element, "prodName");
                continue;
            }
            // Where codes are kept, one that the document already has isn't counted twice.
            if (keepsCodes && codes.find({{"CODE", code}}))
                continue;
            const RowView drug = found.at(0);
            // Each code stands for one piece and joins the line just before it if drug and batch
            // agree. Codes of drugs A, A, B, A thus give three lines, with 2, 1 and 1. The batch
            // is compared only where CB is A.
            if (line && line.text("YPBM") == drug.text("BM") &&
                (line.text("CB") != "A" || line.text("SCPH") == textOf(element, "produceBatchNo"))) {
                setQuantity(line, line.number("SL") + 1);
            } else {
                line = beginLine(drug, DrugEntry::Scanned);
                takeBatch(line, element, "produceBatchNo", "produceDate", "validEndDate");
                // Documents without codes take the expected price at once. The others try the last
                // purchase price and fall back on the drug's JJ if that isn't above zero.
                if (!keepsCodes || LastPurchasePrice(head(), line) <= 0)
                    setPrice(line, rules_.purchasePriceField,
                             keepsCodes ? drug.number("JJ") : expectedPrice(drug));
                setQuantity(line, 1);
                lineCopied(line, line, {});
            }
            // Also done for a code that merely raised the quantity, so the codes keep pace with
            // the pieces.
            if (keepsCodes)
                AppendSupervisionCode(head(), line, codes, goods.codes, code, "1");
        }
    });
    copied({}, {});
    return unknown;
}
