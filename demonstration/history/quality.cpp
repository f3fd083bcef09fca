/*
 * Does one day of quality work on the shop's stock, all by the storekeeper. Up to three drugs are
 * first made key varieties. The maintenance plan and the display check plan are then filled from
 * those varieties and approved, and their lines become the records of the inspections. Batches
 * near expiry are tracked last. The choice must come before the plans, which would otherwise find
 * nothing new to list. The rights to see the registers are granted before any of it.
 */
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "gsp/maintenance/batchrows.h"
#include "gsp/maintenance/maintenance.h"

namespace {

const QString shop = "01", storekeeper = "0006";

void chooseKeyVarieties() {
    // Only a working list in the shape of the maintenance records; it is never saved. The very
    // wide expiry limit is there to let in batches far from expiring, and the sort puts the
    // earliest expiry first.
    Dataset stock = Dataset::ofTable("GSP_YHJL");
    BatchRows(stock, shop).generate({.expiresWithin = 100000});
    stock.sort("YXQZ");
    QStringList chosen;
    for (int i = 0; i < stock.count() && chosen.size() < 3; ++i) {
        const QString drug = stock.at(i).text("YPBM");
        // A drug can have several batches, so repeats are passed over: batches of A, A, B, C and D
        // give A, B and C. With fewer than three drugs in stock the loop simply ends earlier.
        if (chosen.contains(drug))
            continue;
        chosen << drug;
        QualityRecord variety(*keyVarieties.record);
        variety.create();
        variety.takeDrug(variety.findDrugs(drug, true).at(0));
        variety.head().set("QDLY", "近效期药品");
        variety.head().set("YHZD", "外观性状、有效期");
        variety.head().set("YHR", FormDM->UserName);
        variety.save();
    }
}

// The plan is approved before its lines are added to the records by its ID. The names of the
// record table and of the column for the person vary with the kind, so the three arguments belong
// together.
void planAndInspect(const QualityRecordKind& kind, const QString& records, const QString& person) {
    QualityRecord plan(kind);
    plan.create();
    plan.head().set("JHSM", "本月重点品种");
    BatchRows(plan.lines, shop).generate({.keyVarieties = BatchFilter::OfDepartment});
    plan.approve(true);
    Dataset rows = Dataset::ofTable(records);
    BatchRows(rows, shop).addPlan(kind.notice.lines, plan.head().text("ID"));
    saveBatchRecord(rows, shop, FormDM->BusinessDate, person);
}

void trackNearExpiry() {
    Dataset rows = Dataset::ofTable("GSP_JXQYPGZJL");
    BatchRows(rows, shop).generate({.nearExpiry = true});
    saveBatchRecord(rows, shop, FormDM->BusinessDate, "CZY");
}

void tell(Story& story) {
    story.atFirst([] {
        QStringList registers;
        for (const char* key : {"YPCGJL", "ZYCCGJL", "ZYYPCGJL", "LLYPDHJL", "GJYPYSJL", "GJBJPYSJL",
                                "GJZYCYSJL", "GJZYYPYSJL", "GJQXYSJL", "DBYPYSJL", "GJYPTCJL", "YPXSJL",
                                "XSTHJL", "HMHJLFFZJXSDJB", "QHDJJL", "YPCLXSJL", "CFYXSJL", "YPCKFHJL"})
            registers << QString("GSP_") + key;
        for (const char* group : {"店长", "药师"})
            grantToGroup(group, "QX_CD", registers);
        grantToGroup("药师", "QX_QT", {"SEE_GHS"}); // whose people and drugs they keep records of
    });
    story.daysAgo(1, "09:10", storekeeper, chooseKeyVarieties);
    story.daysAgo(1, "09:30", storekeeper, [] { planAndInspect(maintenancePlan, "GSP_YHJL", "YHR"); });
    story.daysAgo(1, "14:00", storekeeper, [] { planAndInspect(displayCheckPlan, "GSP_JCJL", "JCR"); });
    story.daysAgo(1, "16:00", storekeeper, trackNearExpiry);
}

const Chapter chapter("quality", tell);

} // namespace
