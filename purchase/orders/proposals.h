#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

// What should be ordered. Each answers rows of BM_YP by code, with the quantity DHSL and the price DHDJ.

struct ProposalScope {
    QString department = "%", category = "%"; // each with those below it
    QString supplier = {};                    // only his drugs, while the account set limits them
};

// Up to the maximum, for drugs below their minimum: MAXSL, MINSL, KCSL.
Dataset proposeByLimits(const ProposalScope& scope);
// (ordered by customers XSDHSL + sold XSCKSL) × coefficient − stock SJKCSL − on its way CGDHSL
Dataset proposeByModel(const ProposalScope& scope, const Period& period, double coefficient);
// What was sold today and in so many days before; with a threshold, only of drugs that less is left of.
Dataset proposeBySales(const ProposalScope& scope, int days, std::optional<double> threshold);

// What a buyer wants to know of a drug; an empty department is all.
Dataset cheapestPurchases(const QString& drug);
double soldLately(const QString& drug, const QString& department, int days);
