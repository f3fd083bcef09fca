#pragma once
#include "core/rules/periods.h"
#include "documents/booking.h"

// What ties a sale to its prescription: XSD_ZB.ID_CFD names it, and NR says what was handed out on it.

QString contentText(const Dataset& saleLines); // for NR
bool hasPrescriptionDrugs(const Dataset& saleLines);

// --- prescriptions that a sale writes itself. They state no review: a pharmacist completes them later.

// What they take their source and type from; a Failure when this workstation has none.
Dataset generationTemplate(Database& database);
QString GeneratePrescriptionDoc(Transaction& transaction, const Row& sale, const Dataset& lines);
// When the sale is unaudited, unless its prescription has gone to a pharmacist meanwhile.
bool dropGeneratedPrescription(Database& database, const Row& sale);
// Then it follows the corrected sale, and has to be reviewed anew: a verdict holds for what was seen.
void correctGeneratedPrescription(Transaction& transaction, const RowView& sale, const Dataset& lines);

bool isGeneratedFor(Database& database, const QString& prescription, const QString& sale);
bool hasGeneratedPrescription(Database& database, const QString& sale); // named by it or not
// One that was generated before the sale got this prescription, or none.
void dropReplacedPrescription(Database& database, const QString& sale, const QString& prescription);

// --- prescriptions that are handed in after the sale

// The audited sales with a drug that needs one.
Dataset salesNeedingPrescriptions(const Period& period, const QString& department, bool onlyWithout);
Dataset linesOfSale(const QString& number);
// The row of that list has the prescription afterwards.
void registerPrescription(const Row& sale, const QString& prescription);
