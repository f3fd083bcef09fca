#include "masterdata/lookup/importeddrug.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

namespace {

Dataset drugBy(const QString& column, const QString& value) {
    return FormDM->MainConnection->select(
        QString("select * from BM_YP where %1 = ? and %1 <> '' order by BM limit 1").arg(column), {value},
        "BM_YP");
}

// 0.25g×24粒/盒 is 0.25g*24粒, and what stands in brackets is a trade name.
QString plain(const QString& text) {
    static const QRegularExpression times("[×xX✕]"), rest("\\s|\\([^()]*\\)|/\\p{Han}$");
    return text.normalized(QString::NormalizationForm_KC).replace(times, "*").remove(rest).toUpper();
}

bool isOneOf(const QString& text, const QStringList& known) {
    return text.isEmpty() ||
           std::ranges::any_of(known, [&](const QString& one) { return plain(one) == plain(text); });
}

QString described(const RowView& drug) {
    return QString("[%1]在药品资料中是[%2 %3]").arg(drug.text("BM"), drug.text("MC"), drug.text("GG"));
}

} // namespace

const QStringList importedDrugFields = {"YPBM", "YPTM", "YPMC", "YPGG", "JLDW"};

// A drug's further bar codes go before its own.
Dataset drugOfBarCode(const QString& barCode) {
    const QString code =
        FormDM->MainConnection->value("select YPBM from YP_YPDM where YPTM = ?", {barCode}).toString();
    return code.isEmpty() ? drugBy("TM", barCode) : drugBy("BM", code);
}

Dataset importedDrug(const RowView& row) {
    const Dataset scanned = drugOfBarCode(row.text("YPTM"));
    const Dataset found = row.isEmpty("YPBM") ? scanned : drugBy("BM", row.text("YPBM"));
    if (found.isEmpty())
        throw Failure("[药品资料]中没有该药品！");
    const RowView drug = found.at(0);
    if (!scanned.isEmpty() && scanned.at(0).text("BM") != drug.text("BM"))
        throw Failure(
            QString("%1，条码[%2]却是%3！").arg(described(drug), row.text("YPTM"), described(scanned.at(0))));
    if (scanned.isEmpty() && !(isOneOf(row.text("YPMC"), {drug.text("MC"), drug.text("TYMC")}) &&
                               isOneOf(row.text("YPGG"), {drug.text("GG"), drug.text("BZGG"),
                                                          drug.text("GG") + "*" + drug.text("BZGG")})))
        throw Failure(QString("%1，不是[%2 %3]！").arg(described(drug), row.text("YPMC"), row.text("YPGG")));
    return found;
}

// Deliveries count packages, too, and their prices are of one.
void readImportedUnit(const Row& line, const RowView& drug, const QString& quantity) {
    const QString unit = line.text("JLDW");
    if (unit.isEmpty() || unit == drug.text("JLDW"))
        return;
    if (!(unit == "件" || unit == "箱") || !line.has("JS") || drug.number("MJSL") <= 0)
        throw Failure(QString("单位是[%1]，[%2]在药品资料中的单位是[%3]！")
                          .arg(unit, drug.text("MC"), drug.text("JLDW")));
    const double packages = line.number(quantity);
    if (packages == 0)
        return;
    line.set("JS", packages);
    line.set(quantity, {});
    for (const auto& [price, amount] : {std::pair("DJ", "JE"), {"DJ_HS", "HJ"}}) {
        if (!line.has(price) || line.isEmpty(price))
            continue;
        if (line.number(amount) == 0)
            line.set(amount, RoundMoney(packages * line.number(price)));
        line.set(price, {});
    }
}
