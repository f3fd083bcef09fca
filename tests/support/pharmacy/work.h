#pragma once
#include "tests/support/pharmacy/business.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/paymentlines.h"

// What the areas of the simulated pharmacy share. Few of each, so that documents meet in the same rows. The
// last two drugs are one without batches and a herb by the gram.
inline const QStringList drugs = {"01020002", "01090004", "02010002", "01040002",
                                  "02030002", "080001",   "030001"};
inline const QStringList members = {"3010001", "3010002", "3010003"};
inline const QStringList suppliers = {"10001", "1010001"}, clinics = {"2010001", "2010002"};
inline const char bag[] = "060001", service[] = "060002"; // kept without batches, and not at all
inline const char supervised[] = "02030002";              // its packs have codes
// Each is in a promotion, or brings other drugs along.
inline const QStringList promoted = {"01080001", "02040001", "01080002", "050001", "040002"};

inline const Typed inShop = {{"BMBM", "01"}, {"JBRBM", "0001"}};
inline const Typed inBranch = {{"BMBM", "02"}, {"JBRBM", "0010"}};
inline const Typed inMainStorehouse = {{"BMBM", "01"}, {"CKBM", "0101"}, {"JBRBM", "0006"}};

Typed inStorehouse(Hands& hands); // the main one or another of the shop's
Typed byAnyMethod(Hands& hands);
// Spread over several accounts, where the method is for that.
void audit(Hands& hands, Document& document);
void enterDrugs(Hands& hands, GoodsDocument& document, int most, const QStringList& from = drugs);
void enterBatch(Document& document, const Row& line, const QString& batch);
void enterBatches(Hands& hands, Document& document);
// All of it, a part or nothing; now and then the odd cents are written down.
void payAtOnce(Hands& hands, Document& document, const QString& field = "XJS");

template <class Kind, class... Arguments> Kind& startPurchase(Hands& hands, const Arguments&... arguments) {
    Kind& document = hands.start<Kind>(arguments...);
    enterHeader(document, Typed{{"DWBM", hands.oneOf(suppliers)}} + inShop);
    if (document.header.has("JSFSBM"))
        enterHeader(document, byAnyMethod(hands));
    return document;
}

// The areas, a file for each.
void openStock();
void openPartners();
void openAccounts();
QList<Business> purchases();
QList<Business> sales();
QList<Business> stockWork();
QList<Business> moneyWork();
QList<Business> qualityWork();
