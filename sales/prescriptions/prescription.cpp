/*
 * Holds the rules of a prescription on top of Document, which calls the overridden hooks while a
 * document is opened, filled in and saved. canEdit() decides by the review state whether input is
 * taken; alwaysOpen() names the header fields exempt from that. The pictures are a dataset of
 * their own, loaded in opened() and written in storeMore(). save() and advance() compare what the
 * user sees with the database inside their transaction and throw when somebody else has changed
 * it.
 */
#include "sales/prescriptions/prescription.h"

#include "core/device/cardreader.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "sales/incompatible.h"
#include "sales/prescriptions/heading.h"

namespace {

const QStringList staffFields = {"CFYS", "TPRY"};

// By code, bar code or initials; the usual search knows approval numbers too.
Dataset findPrescribable(const QString& text, DrugSearch::By by, const QString& department) {
    Dataset found =
        FindDrugs(text, {.by = by, .department = department, .offer = DrugSearch::InStockOrUnmanaged});
    // Keeps a drug whose BM or TM equals the text or whose JP contains it, whatever the case:
    // "amx" keeps one with JP "AMXL". Backwards, because rows are removed on the way.
    for (int i = found.count() - 1; i >= 0; --i) {
        const RowView drug = found.at(i);
        if (!QStringList{drug.text("BM"), drug.text("TM")}.contains(text, Qt::CaseInsensitive) &&
            !drug.text("JP").contains(text, Qt::CaseInsensitive))
            found.remove(drug);
    }
    return found;
}

Dataset storedPictures(Database& database, const QString& number) {
    // The columns named here are also the ones that storeMore() and requirePicturesAsRead() loop
    // over.
    return database.select("select PIC1, PIC2, PIC3, PIC4, PIC5 from CFD_ZB where ID = ?", {number},
                           "CFD_ZB");
}

} // namespace

Prescription::Prescription(QString customer)
    : Document({.code = "CFD", .lines = Lines{.key = "YPBM"}, .needsRights = false}),
      forAnimals(isVeterinary()), customer_(std::move(customer)) {}

// Asked by enterField() and by the window, so that a box is open exactly where its input would be
// taken.
QStringList Prescription::alwaysOpen() const {
    QStringList open;
    if (!forAnimals)
        open << "ZDJG";
    if (hasOtherRight("CFTZ")) // else anybody could dispense a used one again
        open << "YJ";
    return open;
}

QString Prescription::stockDepartment() const {
    return OwningDeptCode(head().text("BMBM"));
}

// Counts from 1, like the columns PIC1 to PIC5.
QByteArray Prescription::picture(int number) const {
    return isOpen() ? pictures.current().value("PIC" + QString::number(number)).toByteArray() : QByteArray();
}

Dataset Prescription::filledLines() const {
    Dataset filled = lines;
    for (int i = filled.count() - 1; i >= 0; --i)
        if (filled.at(i).isEmpty("YPBM"))
            filled.remove(filled.at(i));
    return filled;
}

// A stored one is judged without its empty line, which the window adds by itself while the
// prescription can be edited. Changed pictures count for new and stored ones alike.
bool Prescription::hasUnsavedChanges() const {
    if (!isOpen())
        return false;
    return pictures.hasChanges() ||
           (isNew() ? Document::hasUnsavedChanges() : header.hasChanges() || filledLines().hasChanges());
}

// --- header

void Prescription::opened() {
    pictures = storedPictures(*FormDM->MainConnection, number());
    pictures.setCurrent(pictures.isEmpty() ? pictures.append() : pictures.at(0));
    // A row appended just now would otherwise count as an unsaved change.
    pictures.acceptChanges();
    if (!isNew() && canEdit())
        takeLoneChoices(head(), staffFields, head().text("BMBM"));
}

// The order matters: the customer comes first, then the default prescription, then the department,
// whose fieldChanged() looks up its name and staff. With a default from department 01 and a user
// of 02, CFLY and CFLX are copied but CFYS and TPRY aren't.
void Prescription::fillNewHeader(const Row& header) {
    header.set("RQ", FormDM->MainConnection->clock());
    for (const char* field : {"XB", "NL"})
        header.set(field, "");
    takeCustomer(customer_);
    if (const Dataset usual = defaultPrescription(*FormDM->MainConnection); !usual.isEmpty()) {
        header.copyFrom(usual.at(0), {"CFLY", "CFLX"});
        if (usual.at(0).text("BMBM") == FormDM->UserDeptCode) // other departments have their own staff
            header.copyFrom(usual.at(0), staffFields);
    }
    header.set("BMBM", FormDM->UserDeptCode);
    fieldChanged("BMBM");
}

void Prescription::takeCustomer(const QString& code) {
    if (!forAnimals) {
        // Set before takePatient(), so that whatever it finds out about the customer replaces
        // these two.
        head().set("XB", "男");
        head().set("NL", "成人");
        takePatient(head(), code);
    } else if (const QString owner = LookupName("BM_WLDW", code); !owner.isEmpty()) {
        head().set("BM", code);
        head().set("XM", owner);
    }
}

void Prescription::takeIdCard(const IdentityCard& card) {
    if (forAnimals)
        return head().set("XM", card.name);
    fillFromIdCard(card, head(), IdCardUse::Patient);
    // "19800502" becomes "1980-05-02"; a date that can't be read leaves SR empty. Setting the
    // field here doesn't pass through fieldChanged(), hence the call of takeAge() below.
    head().set("SR", QDate::fromString(card.birthDate, "yyyyMMdd").toString(Qt::ISODate));
    takeAge(head());
    if (head().text("SFZH") != card.number) // else the daily limit would count somebody else's purchases
        head().set("SFZH", "");
}

// An empty Entry refuses the input, whereas an empty text is accepted and clears the field.
Document::Entry Prescription::enterField(const QString& field, const QString& text, Asker&) {
    return canEdit() || alwaysOpen().contains(field) ? Entry(text.trimmed()) : Entry();
}

void Prescription::fieldChanged(const QString& field) {
    if (field == "SR") {
        takeAge(head());
    } else if (field == "BMBM") {
        head().set("BMMC", LookupName("BM_BM", head().text("BMBM")));
        takeLoneChoices(head(), staffFields, head().text("BMBM"));
    }
}

// --- lines

void Prescription::fillNewLine(const Row& line) {
    line.set("SL", QVariant()); // until there is a drug
}

// For YPBM the result is the code of the drug found, not what was typed, which may be a bar code
// or initials.
Document::Entry Prescription::enterCell(const Row& line, const QString& field, const QString& text,
                                        Asker& asker) {
    if (!canEdit())
        return {};
    if (field != "YPBM")
        return text;
    return !text.isEmpty() && takeDrug(line, text, DrugSearch::Text, asker) ? Entry(line.text("YPBM"))
                                                                            : Entry();
}

// A single hit is taken without asking. The line is first touched after the choice, so a cancelled
// one leaves it as it was; finding nothing throws.
bool Prescription::takeDrug(const Row& line, const QString& text, DrugSearch::By by, Asker& asker) {
    const Dataset found = findPrescribable(text, by, stockDepartment());
    if (found.isEmpty())
        throw Failure("无符合条件的药品！");
    const RowView drug = found.count() == 1 ? found.at(0) : asker.pickDrug(found);
    if (!drug)
        return false;
    line.set("YPBM", drug.text("BM"));
    line.set("YPMC", drug.text("MC"));
    line.set("YPGG", drug.text("GG"));
    line.copyFrom(drug, {"JXMC", "CDMC", "SCCJ", "YFYL", "JLDW"});
    line.set("SL", 1);
    warnOfIncompatible(lines, line, asker);
    return true;
}

// The first code replaces the drug of the current line and the others get new lines: with A, B and
// C, A goes into the current line, B and C are appended.
void Prescription::takeDrugs(const QStringList& codes, Asker& asker) {
    for (int i = 0; i < codes.size() && canEdit(); ++i)
        takeDrug(i == 0 && lines.current() ? lines.current() : appendLine(), codes[i], DrugSearch::Code,
                 asker);
}

void Prescription::removeLine(const Row& line) {
    if (canEdit() && line)
        lines.remove(line);
}

// --- saving

void Prescription::checkHeader() {
    requireComplete(head(), forAnimals);
}

void Prescription::checkLine(const RowView& line, SaveMode) {
    if (line.number("SL") == 0)
        throw missingInLine(line, "SL", "数量");
}

// When the state forbids editing, changes can still come from the fields of alwaysOpen(); they are
// stored without check(). A failure inside the transaction skips acceptChanges(), so the pictures
// remain marked as changed.
void Prescription::save() {
    learnOutcome();
    if (canEdit()) // else nobody could mend what is missing
        check(SaveMode::Button);
    else if (!hasUnsavedChanges())
        return;
    change([this](Transaction& transaction, const Dataset&) {
        // A new one has no stored row yet with which the pictures could be compared.
        if (!isNew()) {
            lockedAsShown(transaction, head());
            requirePicturesAsRead(transaction.database());
        }
        applyParts(transaction);
        // After the writing: the table must now hold just the lines shown, so one added elsewhere
        // meanwhile is noticed too.
        requireStoredLines(transaction.database());
    });
    pictures.acceptChanges();
}

void Prescription::storeMore(Transaction& transaction) {
    for (const Column& column : pictures.columns()) {
        const QByteArray jpeg = pictures.current().value(column.name).toByteArray();
        // Only changed pictures are sent; a deleted one is stored as NULL.
        if (jpeg != pictures.current().stored(column.name).toByteArray())
            transaction.database().execute("update CFD_ZB set " + column.name + " = ? where ID = ?",
                                           {jpeg.isEmpty() ? QVariant() : QVariant(jpeg), number()});
    }
}

void Prescription::requireStoredLines(Database& database) const {
    Dataset stored, shown = filledLines();
    stored.open(database, lines.table(), "ID = ?", {number()}, "XH");
    shown.sort("XH"); // who only reads them may have sorted them by a click
    if (!shown.sameRows(stored))
        throw changedElsewhere();
}

// Compares with the values as they were read, not with the current ones, so that a picture the
// user has just replaced isn't taken for somebody else's change.
void Prescription::requirePicturesAsRead(Database& database) const {
    const Dataset stored = storedPictures(database, number());
    for (const Column& column : stored.columns())
        if (stored.at(0).value(column.name).toByteArray() !=
            pictures.current().stored(column.name).toByteArray())
            throw changedElsewhere();
}

void Prescription::advance(const StateChange& step) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        // All four steps share one transaction: if a comparison throws, the new state isn't kept
        // either.
        changeState(transaction, head(), step);
        requireStoredLines(transaction.database());
        requirePicturesAsRead(transaction.database());
        header.apply(transaction); // what a pharmacist has added to the diagnosis
    });
    reload();
}
