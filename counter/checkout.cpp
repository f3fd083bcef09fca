#include "counter/checkout.h"

#include "core/rules/rights.h"

namespace {

bool acceptsArrears(const RowView& sale, Asker& asker) {
    if (sale.number("WJS") <= 0)
        return true;
    if (!hasOtherRight("POS_AllowArrears"))
        throw CheckFailure("有欠款，不能销售！");
    return asker.confirm("有欠款，您确信要落单吗？");
}

} // namespace

bool checkOut(Sale& sale, Asker& asker, const std::function<bool()>& pay) {
    if (const QString refusal = documentRefusal(sale.kind.code, "OK"); !refusal.isEmpty())
        throw CheckFailure(refusal);
    if (sale.learnOutcome() && sale.isAudited())
        return true;
    sale.check(SaveMode::BeforeAudit);
    if (!sale.prepare(Posting::Audit, asker))
        return false;
    sale.store();
    if (!pay())
        return false;
    sale.checkSettlement();
    return sale.storedAtLeast([&] {
        if (!acceptsArrears(sale.head(), asker) || !sale.authorize(Posting::Audit, asker))
            return false;
        sale.write(Posting::Audit);
        return true;
    });
}
