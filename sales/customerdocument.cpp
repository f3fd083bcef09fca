#include "sales/customerdocument.h"

#include "core/rules/context.h"
#include "masterdata/lookup/gates.h"

CustomerDocument::CustomerDocument(Kind kind, Goods goods)
    : GoodsDocument(std::move(kind), std::move(goods)) {}

bool CustomerDocument::isMember() const {
    return customer() && customer().integer("DWLX") == 3;
}

bool CustomerDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed});
    if (found.isEmpty())
        throw Failure("无符合条件的客户！");
    const RowView chosen = found.count() == 1 ? found.at(0) : asker.pickPartner(found);
    if (!chosen)
        return false;
    requireSamePartner(chosen.text("BM"));
    if (!accepts(chosen, asker))
        return false;
    takePartner(chosen);
    return true;
}

bool CustomerDocument::showCustomer(const QString& code) {
    customer_.open(*FormDM->MainConnection, "BM_WLDW", "BM = ?", {code});
    applyPriceLevel();
    return !customer_.isEmpty();
}

void CustomerDocument::applyPriceLevel() {
    if (isMember()) {
        discount_ = customer().number("SYZK") == 0 ? 100 : customer().number("SYZK");
        priceColumn_ = PriceColumn(customer().text("SYJG"));
    } else {
        priceColumn_ = head().text("LX") == "批发" ? "PFJ" : "LSJ";
    }
}

void CustomerDocument::requireHeaderForDrugs() const {
    requireFilled(head(), "BMBM", "部门");
}

void CustomerDocument::describe(const Row& line, const RowView& drug) const {
    GoodsDocument::describe(line, drug);
    line.set("JFGZ", drug.value("JFGZ"));
    for (const char* flag : {"JF", "ZP", "DZ"})
        line.set(flag, drug.text(QString(flag) + "_FLAG"));
    line.set("RT", drug.number("RT") == 0 && FormDM->DefaultTaxRate > 0 ? FormDM->DefaultTaxRate
                                                                        : drug.number("RT"));
}

void CustomerDocument::requireInScope(const RowView& drug) const {
    if (customer() && !isInScope(drug, customer().text("JYFW")))
        throw Failure("该药品不属于当前客户的经营范围！");
}

void CustomerDocument::copyEachLine(const QString& code, const QString& number, Asker& asker,
                                    const std::function<void(const Row&, const RowView&)>& fill,
                                    const QString& quantity) {
    Dataset originals;
    originals.open(*FormDM->MainConnection, code + "_MX", "ID = ? and " + quantity + " > 0", {number}, "XH");
    const Dataset drugs = drugsOf(originals);
    QStringList refusals;
    for (int i = 0; i < originals.count(); ++i) {
        const RowView original = originals.at(i), drug = drugs.find({{"BM", original.text("YPBM")}});
        try {
            if (!drug)
                throw Failure("[药品资料]中没有该药品！");
            if (const Row line = addLineOf(drug, asker))
                fill(line, original);
        } catch (const Failure& failure) {
            refusals << original.text("YPMC") + "：" + failure.text();
        }
    }
    goToLine(0);
    recalculateTotals();
    if (!refusals.isEmpty())
        asker.inform(refusals.join('\n'));
}
