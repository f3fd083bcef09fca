#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

#include <optional>

// What should be ordered: one row for each drug, by code, with its quantity DHSL and its price DHDJ.

struct ProposalScope {
    QString department = "%"; // with those below it; "%": all that the user has rights for
    QString category = "%";
    QString supplier = {}; // counts while the account set limits drugs by supplier
};

// Up to the highest stock, what has fallen below the lowest. With MAXSL, MINSL and KCSL.
Dataset proposeByLimits(const ProposalScope& scope);
// What was ordered and sold times the coefficient, less stock and goods in transit. With XSDHSL, XSCKSL,
// SJKCSL and CGDHSL.
Dataset proposeByModel(const ProposalScope& scope, const Period& period, double coefficient);
// What was sold, of drugs with less stock than the threshold if there is one.
Dataset proposeBySales(const ProposalScope& scope, int days, std::optional<double> threshold);

Period lastDays(int days); // today and so many days before it
