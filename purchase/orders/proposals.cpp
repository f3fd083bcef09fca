/*
 * Works out what to order and answers a buyer's questions about one drug. For a proposal, a
 * Proposal object collects left joins onto the drug table, one for each sum or limit needed, and
 * drugs then runs a single query with the filters of the scope. The joins therefore have to be
 * added before drugs is called, under the names that its columns and conditions use. Limits and
 * sales are worked out in SQL alone, while the model finishes its rounding on the fetched rows.
 */
#include "purchase/orders/proposals.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"

namespace {

Database& database() {
    return *FormDM->MainConnection;
}

// Today comes from the database's clock, not from the business date. With 7 on the 10th the period
// runs from the 3rd to the 10th, eight dates in all.
Period lastDays(int days) {
    const QDate today = database().now().date();
    return {today.addDays(-days), today};
}

// A query over the drugs Y, to which sums for each drug are joined.
class Proposal {
public:
    explicit Proposal(const ProposalScope& scope) : scope_(scope) {}

    // As `name`.SL. Stock rows are their own Z.
    void joinStock(const QString& name) {
        join(name, "sum(Z.KCSL)", "KC_KCDTB Z", isOne() ? ofChosen() : ofOwnStock("Z.BMBM"));
    }
    // The code gives both table names, so XSD reads XSD_ZB and XSD_MX. code and quantity become
    // part of the SQL text and have to be fixed names; values belong in where, which binds them.
    void joinLines(const QString& name, const QString& code, const QString& quantity, Condition where) {
        where += {"Z.SH = 'T'"};
        join(name, "sum(M." + quantity + ")", code + "_ZB Z join " + code + "_MX M on M.ID = Z.ID",
             where += isOne() ? ofChosen() : ofOwnDepartments("Z.BMBM"));
    }
    // Joins the department's own row, not a sum, and only for exactly this code. Departments below
    // it don't count, and a drug without such a row gets nulls, which proposeByLimits takes as the
    // sign to use the drug's own limits.
    void joinLimits(const QString& name) {
        joins_.sql += QString(" left join YP_KCYJ %1 on %1.YPBM = Y.BM and %1.BMBM = ?").arg(name);
        joins_.values << scope_.department;
    }

    Dataset drugs(const QString& columns, Condition where, bool alsoDisabled = false) const {
        if (scope_.category != "%")
            where += {"Y.LB like ? escape '!'", {beginningWith(scope_.category)}};
        if (FormDM->LimitDrugsBySupplier)
            where += {"Y.GHSBM = ?", {scope_.supplier}};
        // Drugs whose QY_FLAG isn't T get through only if the caller allows them and neither a
        // category nor the supplier narrows the search.
        if (!alsoDisabled || scope_.category != "%" || FormDM->LimitDrugsBySupplier)
            where += {"Y.QY_FLAG = 'T'"};
        // DHDJ is GZJ unless that is null or 0, then JJ: a GZJ of 0 with a JJ of 12.5 gives 12.5.
        // The values of the joins precede those of the conditions, as their marks do in the text.
        Dataset found = database().selectMany(
            "select Y.*, case when coalesce(Y.GZJ, 0) <> 0 then Y.GZJ else Y.JJ end as DHDJ, " + columns +
                " from BM_YP Y" + joins_.sql + " where " + where.sql,
            joins_.values + where.values, "BM_YP");
        found.sort("BM"); // asked for an order, a server sorts every sum before it joins them
        found.setCurrent(found.isEmpty() ? Row() : found.at(0));
        return found;
    }

private:
    // Whoever orders for a department may count what it has, also when he works in one of its sections and
    // has the right to that alone.
    bool isOne() const { return scope_.department != "%"; }
    Condition ofChosen() const {
        return amongDepartments("Z.BMBM", {"BM like ? escape '!'", {beginningWith(scope_.department)}});
    }
    void join(const QString& name, const QString& sum, const QString& tables, const Condition& where) {
        // The left join keeps drugs without any matching rows; their SL is null, not 0. An empty
        // condition becomes 1 = 1, because the word where needs something after it.
        joins_.sql += QString(" left join (select YPBM, round(%2, 4) as SL from %3 where %4 group by YPBM) "
                              "%1 on %1.YPBM = Y.BM")
                          .arg(name, sum, tables, where.sql.isEmpty() ? "1 = 1" : where.sql);
        joins_.values << where.values;
    }

    const ProposalScope scope_;
    // Text and values grow together, one join at a time, since the question marks are matched by
    // position.
    Condition joins_;
};

} // namespace

Dataset proposeByLimits(const ProposalScope& scope) {
    const auto limit = [](const QString& field) {
        // A department's row replaces the drug's limits as a whole: if the row exists but its
        // field is null, the limit is 0 and not the drug's.
        return QString("coalesce(case when L.YPBM is null then Y.%1 else L.%1 end, 0)").arg(field);
    };
    const QString stock = "coalesce(K.SL, 0)", most = limit("MAX_KC"), least = limit("MIN_KC");
    Proposal proposal(scope);
    proposal.joinStock("K");
    proposal.joinLimits("L");
    // Stock 15 with a minimum of 20 and a maximum of 100 proposes 85. Requiring stock below the
    // maximum as well keeps DHSL above 0 where the minimum is set higher than the maximum.
    return proposal.drugs(
        QString("%1 as KCSL, %2 as MAXSL, %3 as MINSL, %2 - %1 as DHSL").arg(stock, most, least),
        {QString("Y.MAX_KC > 0 and %1 < %3 and %1 < %2").arg(stock, most, least)});
}

Dataset proposeByModel(const ProposalScope& scope, const Period& period, double coefficient) {
    Proposal proposal(scope);
    proposal.joinLines("O", "XDD", "SL", periodCondition("Z.RQ", period));
    proposal.joinLines("S", "XSD", "SL", periodCondition("Z.RQ", period));
    proposal.joinStock("K");
    proposal.joinLines("T", "DHD", "WDSL", {"Z.ZZ <> 'T'"});
    // With a coefficient of 0 or more, a drug that meets none of these conditions can't reach a
    // positive quantity, so it needn't be fetched.
    Dataset drugs = proposal.drugs("O.SL as XSDHSL, S.SL as XSCKSL, K.SL as SJKCSL, T.SL as CGDHSL",
                                   {"(O.SL > 0 or S.SL > 0 or K.SL < 0 or T.SL < 0)"});
    drugs.addColumn({.name = "DHSL", .type = FieldType::Decimal});
    for (int i = 0; i < drugs.count(); ++i) {
        const Row drug = drugs.at(i);
        const double needed = (drug.number("XSDHSL") + drug.number("XSCKSL")) * coefficient;
        // The need is rounded before stock and open orders are taken off. Ordered 10 and sold 20
        // at 0.75 make 22.5, without decimals 23; less 8 in stock and 5 on their way, 10 remain.
        const double gross =
            FormDM->QtyDecimals > 0 ? RoundDecimals(FormDM->QtyDecimals, needed) : std::round(needed);
        drug.set("DHSL", gross - drug.number("SJKCSL") - drug.number("CGDHSL"));
    }
    drugs.setFilter([](const RowView& drug) { return drug.number("DHSL") > 0; });
    drugs.sort("BM"); // a filter forgets the order
    return drugs;
}

Dataset proposeBySales(const ProposalScope& scope, int days, std::optional<double> threshold) {
    Proposal proposal(scope);
    proposal.joinLines("S", "XSD", "SL", periodCondition("Z.RQ", lastDays(days)) += {"M.CB <> 'N'"});
    Condition where{"S.SL > 0"};
    // Stock is joined only when it is compared. A threshold of 0 counts as one, since the test
    // asks whether there is a value.
    if (threshold) {
        proposal.joinStock("K");
        where += {"K.SL < cast(? as numeric)", {*threshold}};
    }
    return proposal.drugs("S.SL as DHSL", where, true);
}

// At most ten purchases, the lowest DJ first and the latest first among equal prices. A missing
// price counts as 0 and so comes to the top.
Dataset cheapestPurchases(const QString& drug) {
    return database().select(
        "select Z.RQ, M.SL, M.DJ, M.DJ_HS, M.JE, M.HJ, Z.DWMC, Z.JBRMC, Z.ID, Z.BZ from RKD_MX M join "
        "RKD_ZB Z on Z.ID = M.ID "
        "where M.YPBM = ? order by coalesce(M.DJ, 0), Z.RQ desc, Z.ID desc limit 10",
        {drug}, "RKD_ZB");
}

double soldLately(const QString& drug, const QString& department, int days) {
    Condition where = periodCondition("Z.RQ", lastDays(days)) += {"M.YPBM = ?", {drug}};
    if (!department.isEmpty())
        where += movingStockOf("Z.BMBM", department);
    return database()
        .value("select sum(M.SL) from XSD_MX M join XSD_ZB Z on Z.ID = M.ID where " + where.sql, where.values)
        .toDouble();
}
