#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

// --- what a document's entry finds. At most 200 rows, exact matches before others are cut.

struct DrugSearch {
    enum By {
        Text,    // typed: bar code or code; without such a drug part of its initials or approval number
        BarCode, // scanned: also one of the drug's further bar codes
        Code,    // chosen before
        SupervisionCode, // by the product it begins with
        Record,          // typed into a record about any drug: as Text or a part of the name, also out of use
    } by = Text;

    // With a department the rows tell in SL what it has of each drug, in all storehouses or in one.
    QString department, storehouse;

    enum Offer {
        All,
        InStock,            // nothing is left out while the account set allows negative stock
        InStockOrUnmanaged, // also drugs that no stock is kept of
        Counted,            // drugs that stock is kept of, SL being what should be there
    } offer = All;
    bool byCodeOnly = false; // no search by parts
    bool disabled = false;   // also drugs out of use that the department still has
};
// Enabled drugs with all their columns, by category and code. Current is the one whose initials are exactly
// the text, if there is one.
Dataset FindDrugs(const QString& text, const DrugSearch& how = {});

struct PartnerSearch {
    bool exact = false;    // a code chosen before; typed texts also find initials
    bool disabled = false; // also partners that are out of use, as reports want them
    bool phones = true;    // typed texts find phone numbers too
};
Dataset FindPartners(const QString& text, const PartnerSearch& how = {});
// For documents whose default supplier doesn't exist. An account set without any gets one; no row when its
// code is taken.
Dataset FirstSupplier();
Dataset FirstCustomer(); // the walk-in one

// --- search boxes over lists: a field's caption and the text it contains. An empty text finds all.

// Rows with the text in any of these columns, none of which may be null; an empty condition without a text.
Condition anyContains(const QStringList& columns, const QString& text);

QStringList DrugSearchFields();
QStringList DrugSearchColumns(const QString& field); // those of BM_YP behind a caption
// The same with the further bar codes of a drug.
Condition DrugSearchCondition(const QString& field, const QString& text);
// At most 50 drugs by code; marked ones only for users who may see them.
Dataset OpenDrugSearch(const QString& field, const QString& text, bool enabledOnly = false);
// For Dataset::setFilter on rows that are loaded already.
std::function<bool(const RowView&)> DrugSearchFilter(const QString& field, const QString& text);

enum class PartnerSearchKind { Partners, Cards, Members };
QStringList PartnerSearchFields(PartnerSearchKind kind = PartnerSearchKind::Partners);
// A condition on BM_WLDW, by its alias when it has one; cards are searched in HY_CARD too.
Condition PartnerSearchCondition(const QString& field, const QString& text, const QString& alias = {},
                                 PartnerSearchKind kind = PartnerSearchKind::Partners);
Dataset OpenPartnerSearch(const QString& field, const QString& text, int partnerType);
