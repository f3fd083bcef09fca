/*
 * Fills the lines of a replenishment document and checks them for saving. Drugs come singly, from
 * a proposal or from the shortfall of an order, and each way ends in cellChanged, which derives
 * packages, amount and totals. proposeReplenishment only queries; its rows carry the BHSL that
 * addProposed takes as quantity.
 */
#include "sales/replenishment/replenishment.h"

#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rounding.h"
#include "masterdata/lookup/places.h"

Replenishment::Replenishment()
    : GoodsDocument({.code = "BHD",
                     .lines = drugLines(),
                     .totals = {{"ZSL", "SL", "总数量"},
                                {"ZJS", "JS", "总件数"},
                                {"ZSS", "SS", "总散数"},
                                {"ZJE", "JE", "总金额"}},
                     .openWhenAudited = {{"BZ"}, {}}},
                    {}) {}

void Replenishment::fill(const Row& line, const RowView& drug, const QVariant& quantity, double price) {
    describe(line, drug);
    // The price must be set before cellChanged runs, as the amount is worked out from both.
    line.set("DJ", price);
    line.set("SL", quantity);
    cellChanged(line, "SL");
}

void Replenishment::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    fill(lineFor(entry), drug, 1, drug.number("LSJ"));
}

void Replenishment::addProposed(const Dataset& drugs) {
    // Taken before any line is added, so that the user ends up at the first new one.
    const int first = placeOfNext();
    for (int i = 0; i < drugs.count(); ++i) {
        const RowView drug = drugs.at(i);
        const Row listed = lines.find({{"YPBM", drug.value("BM")}});
        if (!listed) {
            fill(lineFor(DrugEntry::Scanned), drug, drug.number("BHSL"), drug.number("LSJ"));
        } else if (listed.number("SL") < drug.number("BHSL")) {
            // A listed drug is raised to the proposed quantity, never added to or lowered: 5
            // against a proposed 8 becomes 8, while 10 stays. Taking the same proposal twice
            // therefore doubles nothing.
            listed.set("SL", drug.number("BHSL"));
            cellChanged(listed, "SL");
        }
    }
    goToLine(first);
}

void Replenishment::takeShortfall(const DepartmentDocument& order) {
    // Comes first because the stock query below asks for stockDepartment().
    setDepartment(order.department());
    setHandler(FormDM->UserCode);
    head().set("ID_XDD", order.number());
    // A drug on several order lines becomes one, at the place of its first line, with the summed
    // quantity and the highest price.
    const Dataset drugs = FormDM->MainConnection->select(
        "select Y.*, M.SL, M.DJ, (select sum(KYSL) from KC_KCDTB where BMBM = ? and YPBM = Y.BM) as KYSL "
        "from BM_YP Y join (select YPBM, min(XH) as PLACE, sum(SL) as SL, max(DJ_LSJ) as DJ from XDD_MX "
        "where ID = ? group by YPBM) M on M.YPBM = Y.BM order by M.PLACE",
        {stockDepartment(), order.number()}, "BM_YP");
    for (int i = 0; i < drugs.count(); ++i) {
        const RowView drug = drugs.at(i);
        // A shortage shows as negative KYSL, and no more than the order's own quantity is taken.
        // With 10 ordered, -4 gives 4 and -15 gives 10. With 3 available the quantity stays empty,
        // and checkLine demands one before saving.
        const double lacking = std::min(drug.number("SL"), snapped(-drug.number("KYSL")));
        fill(lineFor(DrugEntry::Scanned), drug, lacking > 0 ? QVariant(lacking) : QVariant(),
             drug.number("DJ"));
    }
    goToLine(0);
}

void Replenishment::cellChanged(const Row& line, const QString& field) {
    QString refusal;
    if (QStringList{"SL", "JS", "SS", "DJ"}.contains(field)) {
        CalcLinePackages(field, line);
        const double amount = RoundMoney(line.number("SL") * line.number("DJ"));
        refusal = rangeRefusal("金额", amount);
        // An amount out of range is stored as 0 and the totals are brought up to date before the
        // refusal, so neither keeps an outdated figure.
        line.set("JE", refusal.isEmpty() ? amount : 0);
    }
    recalculateTotals();
    refuse(refusal);
}

void Replenishment::checkHeader() {
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", "经办人");
}

void Replenishment::checkLine(const RowView& line, SaveMode) {
    if (line.number("SL") <= 0)
        throw missingInLine(line, "SL", "数量(必须大于零)");
}

Dataset proposeReplenishment(const QString& department, const QString& category, const Period& period) {
    const bool isOne = department != "%";
    const QString keeper = OwningDeptCode(department);
    Condition sold = periodCondition("Z.RQ", period);
    sold += isOne ? movingStockOf("Z.BMBM", keeper) : ofOwnDepartments("Z.BMBM");
    // A department's own row in YP_KCYJ replaces the drug's general limits entirely: a limit left
    // empty there counts as 0 and doesn't fall back.
    const auto limit = [](const char* column) {
        return QString("coalesce(case when L.YPBM is null then Y.%1 else L.%1 end, 0)").arg(column);
    };
    // Proposes drugs with net sales in the period whose stock is below the minimum, and fills up
    // to the maximum: with limits 10 and 50, a stock of 4 gives 46, and a stock of 10 isn't
    // listed. The values are bound by position, so their order must follow the question marks.
    return FormDM->MainConnection->select(
        "select P.*, MAXSL - KCSL as BHSL from (select Y.*, " + limit("MIN_KC") + " as MINSL, " +
            limit("MAX_KC") +
            " as MAXSL, coalesce((select sum(K.KCSL) from KC_KCDTB K where K.YPBM = Y.BM and K.BMBM " +
            (isOne ? "=" : "like") +
            " ?), 0) as KCSL from BM_YP Y left join YP_KCYJ L on L.YPBM = Y.BM and L.BMBM = ? "
            "where Y.QY_FLAG = 'T' and Y.MAX_KC > 0 and Y.LB like ? and Y.BM in (select M.YPBM from XSD_ZB Z "
            "join XSD_MX M on M.ID = Z.ID where Z.SH = 'T' and " +
            sold.sql +
            " group by M.YPBM having sum(M.SL) > 0)) P where KCSL < MINSL and KCSL < MAXSL order by BM",
        QVariantList{keeper, keeper, category + "%"} + sold.values, "BM_YP");
}
