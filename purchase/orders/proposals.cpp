#include "purchase/orders/proposals.h"

#include "core/data/database.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"

#include "masterdata/lookup/patterns.h"

#include <cmath>

namespace {

// Pieces of a statement, each with its values.
Condition joined(std::initializer_list<Condition> pieces) {
    Condition all;
    for (const Condition& piece : pieces) {
        all.sql += piece.sql + " ";
        all.values += piece.values;
    }
    return all;
}

Condition inDepartments(const ProposalScope& scope, const QString& column) {
    if (scope.department == "%")
        return {"1 = 1" + DeptRightCondition(column, "and"), {}};
    return {column + " like ? escape '!'", {beginningWith(scope.department)}};
}

Condition ofDrugs(const ProposalScope& scope, bool enabledOnly = true) {
    Condition drugs{"1 = 1", {}};
    if (scope.category != "%")
        drugs += Condition{"Y.LB like ? escape '!'", {beginningWith(scope.category)}};
    if (FormDM->LimitDrugsBySupplier)
        drugs += Condition{"Y.GHSBM = ?", {scope.supplier}};
    if (enabledOnly || !drugs.values.isEmpty())
        drugs += Condition{"Y.QY_FLAG = 'T'", {}};
    return drugs;
}

// These two are tables of YPBM and N.
Condition stockOf(const ProposalScope& scope) {
    return joined({{"(select YPBM, round(sum(KCSL), 4) as N from KC_KCDTB where", {}},
                   inDepartments(scope, "BMBM"),
                   {"group by YPBM)", {}}});
}

Condition auditedSum(const ProposalScope& scope, const QString& kind, const QString& field, Condition which) {
    which += inDepartments(scope, "Z.BMBM");
    return joined(
        {{QString("(select M.YPBM, round(sum(M.%2), 4) as N from %1_ZB Z join %1_MX M on M.ID = Z.ID "
                  "where Z.SH = 'T' and")
              .arg(kind, field),
          {}},
         which,
         {"group by M.YPBM)", {}}});
}

Dataset propose(const QString& figures, const Condition& rest) {
    return FormDM->MainConnection->selectMany("select Y.BM as YPBM, Y.TM as YPTM, Y.MC as YPMC, Y.GG as "
                                              "YPGG, Y.JXMC, Y.CDMC, Y.SCCJ, Y.PZWH, Y.JLDW, "
                                              "case when Y.GZJ > 0 then Y.GZJ else Y.JJ end as DHDJ, " +
                                                  figures + " from BM_YP Y " + rest.sql + " order by Y.BM",
                                              rest.values, "DHD_MX");
}

} // namespace

Period lastDays(int days) {
    const QDate today = FormDM->MainConnection->now().date();
    return {today.addDays(-std::clamp(days, -1, 36500)), today};
}

Dataset proposeByLimits(const ProposalScope& scope) {
    const auto limit = [](const QString& column) {
        return QString("coalesce(case when L.YPBM is null then Y.%1 else L.%1 end, 0)").arg(column);
    };
    const QString highest = limit("MAX_KC"), lowest = limit("MIN_KC"), stock = "coalesce(K.N, 0)";
    return propose(
        QString("%1 as MAXSL, %2 as MINSL, %3 as KCSL, %1 - %3 as DHSL").arg(highest, lowest, stock),
        joined(
            {{"left join", {}},
             stockOf(scope),
             {"K on K.YPBM = Y.BM left join YP_KCYJ L on L.YPBM = Y.BM and L.BMBM = ?", {scope.department}},
             {"where Y.MAX_KC > 0 and " + stock + " < " + lowest + " and", {}},
             ofDrugs(scope)}));
}

Dataset proposeByModel(const ProposalScope& scope, const Period& period, double coefficient) {
    const Condition dated = periodCondition("Z.RQ", period);
    Dataset rows =
        propose("coalesce(O.N, 0) as XSDHSL, coalesce(S.N, 0) as XSCKSL, coalesce(K.N, 0) as SJKCSL, "
                "coalesce(T.N, 0) as CGDHSL, coalesce(S.N, 0) as DHSL",
                joined({{"left join", {}},
                        auditedSum(scope, "XDD", "SL", dated),
                        {"O on O.YPBM = Y.BM left join", {}},
                        auditedSum(scope, "XSD", "SL", dated),
                        {"S on S.YPBM = Y.BM left join", {}},
                        stockOf(scope),
                        {"K on K.YPBM = Y.BM left join", {}},
                        auditedSum(scope, "DHD", "WDSL", {"Z.ZZ = 'F'", {}}),
                        {"T on T.YPBM = Y.BM where", {}},
                        ofDrugs(scope)}));
    const double scale = std::pow(10, FormDM->QtyDecimals);
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        const double needed = (row.number("XSDHSL") + row.number("XSCKSL")) * coefficient;
        const double gross = std::trunc(snapped(needed * scale) + 0.5) / scale;
        row.set("DHSL", gross - row.number("SJKCSL") - row.number("CGDHSL"));
    }
    rows.setFilter([](const RowView& row) { return row.number("DHSL") > 0; });
    return rows;
}

Dataset proposeBySales(const ProposalScope& scope, int days, std::optional<double> threshold) {
    Condition sold = periodCondition("Z.RQ", lastDays(days));
    sold += Condition{"M.CB <> 'N'", {}};
    const Condition scarce = threshold
                                 ? joined({{"join", {}},
                                           stockOf(scope),
                                           {"K on K.YPBM = Y.BM and K.N < cast(? as numeric)", {*threshold}}})
                                 : Condition();
    return propose("S.N as DHSL", joined({{"join", {}},
                                          auditedSum(scope, "XSD", "SL", sold),
                                          {"S on S.YPBM = Y.BM", {}},
                                          scarce,
                                          {"where", {}},
                                          ofDrugs(scope, false)}));
}
