/*
 * Matches a line of an imported delivery with a drug on file and brings its quantity into the
 * drug's unit or into packages. importedDrug looks by bar code and by code and throws a Failure
 * when the two disagree or the description doesn't fit. readImportedUnit then takes the drug found
 * and changes the line itself.
 */
#include "masterdata/lookup/importeddrug.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

namespace {

// 0.25g×24粒/盒 is 0.25g*24粒, and what stands in brackets is a trade name.
QString plain(const QString& text) {
    static const QRegularExpression times("[×xX✕]"), rest("\\s|\\([^()]*\\)|/\\p{Han}$");
    // The normalization comes first because it turns full-width brackets, slashes and letters into
    // the plain ones that the patterns expect. Both sides of a comparison go through here, so an x
    // lost from a name does no harm.
    return text.normalized(QString::NormalizationForm_KC).replace(times, "*").remove(rest).toUpper();
}

bool isOneOf(const QString& text, const QStringList& known) {
    // An empty text contradicts nothing and passes.
    return text.isEmpty() ||
           std::ranges::any_of(known, [&](const QString& one) { return plain(one) == plain(text); });
}

QString described(const RowView& drug) {
    return QString("[%1]在药品资料中是[%2 %3]").arg(drug.text("BM"), drug.text("MC"), drug.text("GG"));
}

} // namespace

const QStringList importedDrugFields = {"YPBM", "YPTM", "YPMC", "YPGG", "JLDW"};

// Several stores may have entered the same one: then it is the one that is named, else the one that lies
// here.
Dataset drugOfBarCode(const QString& barCode, const QString& named, bool disabledToo) {
    // The test for an empty TM keeps a line without a bar code from finding drugs that have none
    // either. The flag disabledToo changes only the order, so a disabled drug can come back in
    // both cases. A drug without stock rows counts as -1 and stands behind one with 0.
    return FormDM->MainConnection->select(
        "select * from BM_YP where BM in (select YPBM from YP_YPDM where YPTM = ? union "
        "select BM from BM_YP where TM = ? and TM <> '') order by case when BM = ? then 0 else 1 end, " +
            QString(disabledToo ? "" : "QY_FLAG desc, ") +
            "(select coalesce(max(KCSL), -1) from KC_KCDTB where YPBM = BM_YP.BM) desc, BM limit 1",
        {barCode, barCode, named}, "BM_YP");
}

Dataset importedDrug(const RowView& row, bool disabledToo) {
    const QString code = row.text("YPBM");
    if (code.isEmpty() && row.isEmpty("YPTM"))
        throw Failure("[药品编码]和[药品条码]都没有填写！");
    const Dataset scanned = drugOfBarCode(row.text("YPTM"), code, disabledToo);
    const Dataset named = FormDM->MainConnection->select("select * from BM_YP where BM = ?", {code}, "BM_YP");
    const Dataset found = named.isEmpty() ? scanned : named; // a code of the supplier's own says nothing
    if (found.isEmpty())
        throw Failure("[药品资料]中没有该药品！");
    const RowView drug = found.at(0);
    // drugOfBarCode puts the named drug first if the bar code is one of its own, so a difference
    // here means that the bar code belongs only to others.
    if (!scanned.isEmpty() && scanned.at(0).text("BM") != drug.text("BM"))
        throw Failure(
            QString("%1，条码[%2]却是%3！").arg(described(drug), row.text("YPTM"), described(scanned.at(0))));
    // Without a hit by bar code only the supplier's code speaks for the drug, so name and
    // specification must fit, too. With GG "0.25g" and BZGG "24粒", the joined "0.25g*24粒" is
    // accepted as well.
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
    // Packages need a JS column to go into and a drug with a positive MJSL.
    if (!(unit == "件" || unit == "箱") || !line.has("JS") || drug.number("MJSL") <= 0)
        throw Failure(QString("单位是[%1]，[%2]在药品资料中的单位是[%3]！")
                          .arg(unit, drug.text("MC"), drug.text("JLDW")));
    const double packages = line.number(quantity);
    if (packages == 0)
        return;
    // The count moves from the quantity to JS, so that packages aren't read as single units.
    line.set("JS", packages);
    line.set(quantity, {});
    for (const auto& [price, amount] : {std::pair("DJ", "JE"), {"DJ_HS", "HJ"}}) {
        if (!line.has(price) || line.isEmpty(price))
            continue;
        // The price of a package can't stay as the price of a unit, so its worth is saved in the
        // amount before it is cleared: 5 packages at 120 give 600. An amount that the line brings
        // is kept.
        if (line.isEmpty(amount))
            line.set(amount, RoundMoney(packages * line.number(price)));
        line.set(price, {});
    }
}
