/*
 * Does the quality work of the pharmacy: notices that stop or resume the sale of a drug, transport
 * records, and plans for maintenance and display checks. Each record is created, filled and
 * approved in one go. The functions that differ only in the kind of record share approveNotice()
 * and plan().
 */
#include "gsp/maintenance/batchrows.h"
#include "gsp/maintenance/maintenance.h"
#include "gsp/registers/registers.h"
#include "tests/support/pharmacy/work.h"

namespace {

void approveNotice(const QualityListKind& list, const QString& drug, const QString& reason) {
    QualityRecord notice(*list.record);
    notice.create();
    // Takes the first match, so the drug has to be one that the notice's own search finds.
    notice.takeDrug(notice.findDrugs(drug, true).at(0));
    notice.changed("YPBM");
    notice.head().set(reason, "复查");
    notice.save();
    notice.approve(true);
}

void stopSale(Hands& hands) {
    approveNotice(saleStops, hands.oneOf(drugs), "TSYY");
}

void resumeSale(Hands& hands) {
    // Chooses only among drugs that have a stock row with ZT = 1 in department 01.
    approveNotice(saleResumptions,
                  hands.valueOf("select YPBM from KC_KCDTB where BMBM = '01' and ZT = 1 order by YPBM"),
                  "BZ");
}

void recordTransport(Hands& hands) {
    QualityRecord carrier(*carriers.record);
    carrier.create();
    carrier.head().set("DWMC", "江州安达物流有限公司");
    carrier.head().set("FZR", "钱进");
    carrier.save();
    QualityRecord transport(*transports.record);
    // The transport is created from the carrier's ID, so the carrier has to be saved first.
    transport.create(carrier.head().value("ID"));
    transport.takePartner(FindPartners(hands.oneOf(clinics), {.exact = true}).at(0));
    for (const auto& [field, value] :
         Typed{{"FHDZ", "本店"}, {"JSY", "罗勇"}, {"CPH", "江A10236"}, {"YPJS", 2}})
        transport.head().set(field, value);
    transport.save();
    transport.approve(true);
}

auto plan(const QualityRecordKind& kind) {
    // The kind is captured by reference and used when the business runs, long after plan() has
    // returned. It must therefore be an object that lives on, not a temporary.
    return [&kind](Hands&) {
        QualityRecord plan(kind);
        plan.create();
        plan.head().set("JHSM", "近效期药品");
        BatchRows(plan.lines, "01").generate({.expiresWithin = 90});
        plan.approve(true);
    };
}

} // namespace

QList<Business> qualityWork() {
    return {
        {"TSTZD", 2, stopSale},
        {"JTTZD", 6, resumeSale},
        {"YPYSD", 1, recordTransport},
        {"YHJH", 1, plan(maintenancePlan)},
        {"JCJH", 1, plan(displayCheckPlan)},
    };
}
