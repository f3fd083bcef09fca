/*
 * Ties sales to prescriptions in two ways. A sale can write its own from a template:
 * GeneratePrescriptionDoc() creates it, correctGeneratedPrescription() makes it follow the changed
 * sale, and dropGeneratedPrescription() removes it while nobody has completed it. Or a passed
 * prescription is linked later: salesNeedingPrescriptions() lists the sales, and
 * registerPrescription() stores the link and clears away what was generated before. The sale names
 * its prescription in ID_CFD, and CFD_ZB.ID_XSD points back to the sale it was generated for.
 */
#include "sales/prescriptions/sold.h"

#include "core/rules/context.h"
#include "core/rules/numbering.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "documents/sources.h"
#include "masterdata/lookup/places.h"
#include "sales/prescriptions/heading.h"
#include "sales/prescriptions/states.h"

namespace {

// salesNeedingPrescriptions() binds this list to three placeholders, so another class needs
// another one there.
const QVariantList prescriptionClasses = {"处方药", "单轨制处方药", "双轨制处方药"};

// Prescriptions and sales are numbered alike, so a typed one may have the sale's number.
QString claimNumber(Transaction& transaction, const QString& wanted) {
    // The insert tests and claims the number in one step: if the sale's number is taken, nothing
    // is inserted and the next CFD number is tried. The new row holds only its ID, for the caller
    // to fill.
    QString number = wanted;
    while (!transaction.database().execute("insert into CFD_ZB (ID) values (?) on conflict do nothing",
                                           {number}))
        number = NextDocumentNumber("CFD");
    if (number != wanted)
        SaveDocumentNumber(transaction, "CFD", number);
    return number;
}

// What a promotion takes off stands on a line without a quantity.
bool isHandedOut(const RowView& saleLine) {
    return saleLine.number("SL") != 0;
}

Dataset prescribedLines(const QString& number, const Dataset& saleLines) {
    Dataset prescribed = Dataset::ofTable("CFD_MX");
    for (int i = 0; i < saleLines.count(); ++i) {
        if (!isHandedOut(saleLines.at(i)))
            continue;
        const Row line = prescribed.append();
        line.set("ID", number);
        line.copyFrom(saleLines.at(i), {"XH", "YPBM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "JLDW", "SL"});
    }
    return prescribed;
}

// Entries such as "1001 2" are compared in order, so the same drugs in another sequence count as a
// change.
QStringList drugsIn(const Dataset& prescribed) {
    QStringList drugs;
    for (int i = 0; i < prescribed.count(); ++i)
        drugs << prescribed.at(i).text("YPBM") + ' ' + ShortestNumber(prescribed.at(i).number("SL"));
    return drugs;
}

// Other prescriptions are made after it, and outlast the sale that it was generated for.
bool isDefault(Database& database, const QString& prescription) {
    const Dataset usual = defaultPrescription(database);
    return !usual.isEmpty() && usual.at(0).text("ID") == prescription;
}

} // namespace

QString contentText(const Dataset& saleLines) {
    QStringList entries;
    for (int i = 0; i < saleLines.count(); ++i) {
        const RowView line = saleLines.at(i);
        if (!isHandedOut(line))
            continue;
        entries << line.text("YPMC") + " " + ShortestNumber(line.number("SL")) + line.text("JLDW") + " " +
                       line.text("SCPH") + " " + line.date("YXQZ").toString(Qt::ISODate);
    }
    return entries.join(';');
}

bool hasPrescriptionDrugs(const Dataset& saleLines) {
    return std::ranges::any_of(prescriptionClasses, [&](const QVariant& type) {
        return bool(saleLines.find({{"YPLX", type}}));
    });
}

Dataset generationTemplate(Database& database) {
    const Dataset usual = defaultPrescription(database);
    if (usual.isEmpty())
        throw Failure(
            "没有设置与自动生成的<<处方单>>相关的默认值。请在<<处方单>>窗口中通过点击【设为默认】按钮来设置");
    return usual;
}

QString GeneratePrescriptionDoc(Transaction& transaction, const Row& sale, const Dataset& lines) {
    // The template comes first: without one, this fails before a number is claimed.
    const Dataset usual = generationTemplate(transaction.database());
    const QString number = claimNumber(transaction, sale.text("ID"));
    Dataset header = lockedRows(transaction, "CFD_ZB", {{number}});
    const Row heading = header.at(0);
    heading.copyFrom(sale, {"RQ", "BMBM", "BMMC", "ZDR"});
    heading.copyFrom(usual.at(0), {"CFLY", "CFLX"});
    for (const char* unknown : {"XB", "NL"})
        heading.set(unknown, "");
    takePatient(heading, sale.text("DWBM"));
    heading.set("ID_XSD", sale.text("ID"));
    heading.set("BZ", "由销售单" + sale.text("ID") + "生成");
    header.apply(transaction);

    prescribedLines(number, lines).apply(transaction);
    // Only the row in hand changes; the caller has to save the sale.
    sale.set("ID_CFD", number);
    sale.set("NR", contentText(lines));
    return number;
}

bool dropGeneratedPrescription(Database& database, const Row& sale) {
    const QString number = sale.text("ID_CFD");
    // The default is kept, as later prescriptions take their values from it. For the others the
    // delete is also the test: if the row no longer meets the conditions, nothing goes and the
    // sale keeps its number.
    if (number.isEmpty() || isDefault(database, number) ||
        // Who has completed it has named the doctor.
        !database.execute("delete from CFD_ZB where ID = ? and ID_XSD = ? and SFZT = '1' and CFYS = ''",
                          {number, sale.text("ID")}))
        return false;
    database.execute("delete from CFD_MX where ID = ?", {number});
    sale.set("ID_CFD", "");
    sale.set("NR", "");
    return true;
}

void correctGeneratedPrescription(Transaction& transaction, const RowView& sale, const Dataset& lines) {
    const QString number = sale.text("ID_CFD");
    if (number.isEmpty())
        return;
    Dataset header = lockedRows(transaction, "CFD_ZB", {{number}}), known;
    if (header.isEmpty() || header.at(0).text("ID_XSD") != sale.text("ID"))
        return;
    known.open(transaction.database(), "CFD_MX", "ID = ?", {number}, "XH");
    Dataset prescribed = prescribedLines(number, lines);
    // A new price alone leaves both lists equal and the verdict stands; a quantity going from 2 to
    // 3 does not. The lines must therefore arrive in XH order, like those read here.
    if (drugsIn(prescribed) == drugsIn(known))
        return;
    // YFYL is not taken from the sale, so it is carried over by drug from the old lines while they
    // are still there; a newly added drug starts without it.
    for (int i = 0; i < prescribed.count(); ++i)
        if (const RowView same = known.find({{"YPBM", prescribed.at(i).value("YPBM")}}))
            prescribed.at(i).set("YFYL", same.value("YFYL"));
    // Back to state 1, in which dropGeneratedPrescription() may delete it again if no doctor is
    // named.
    header.at(0).set("SFZT", "1");
    header.at(0).set("SH", "F");
    for (const char* verdict : {"SFYS", "SFRQ", "PZ"})
        header.at(0).set(verdict, {});
    header.apply(transaction);
    known.removeAll();
    known.apply(transaction);
    prescribed.apply(transaction);
    markChanged(transaction.database(), "CFD_ZB", number);
}

bool isGeneratedFor(Database& database, const QString& prescription, const QString& sale) {
    return database.value("select 1 from CFD_ZB where ID = ? and ID_XSD = ?", {prescription, sale}).isValid();
}

bool hasGeneratedPrescription(Database& database, const QString& sale) {
    return database.value("select 1 from CFD_ZB where ID_XSD = ? limit 1", {sale}).isValid();
}

void dropReplacedPrescription(Database& database, const QString& sale, const QString& prescription) {
    // Spares a prescription that GG_DJLY records as the source of another document. If sale S1
    // gets P2, its generated P1 goes, unless S2 draws on P1 too.
    const Dataset replaced = database.select(
        "select ID from CFD_ZB C where ID_XSD = ? and ID <> ? and not exists (select 1 from GG_DJLY L where "
        "L.LYLX = 'CFD' and L.LYID = C.ID and L.DJID <> ?)",
        {sale, prescription, sale}, "CFD_ZB");
    for (int i = 0; i < replaced.count(); ++i) {
        if (isDefault(database, replaced.at(i).text("ID"))) {
            database.execute("update CFD_ZB set ID_XSD = '' where ID = ?", {replaced.at(i).value("ID")});
            continue;
        }
        for (const char* table : {"CFD_MX", "CFD_ZB"})
            database.execute(QString("delete from %1 where ID = ?").arg(table), {replaced.at(i).value("ID")});
        markChanged(database, "CFD_ZB", replaced.at(i).text("ID"));
    }
}

Dataset salesNeedingPrescriptions(const Period& period, const QString& department, bool onlyWithout) {
    // With exists, a sale with several such drugs is listed once. Each condition brings its own
    // values, so the order of the additions is the order of binding.
    Condition where{"Z.SH = 'T' and exists (select 1 from XSD_MX M join BM_YP Y on Y.BM = M.YPBM "
                    "where M.ID = Z.ID and Y.YPLX in (?, ?, ?))",
                    prescriptionClasses};
    where += periodCondition("Z.RQ", period);
    where += ofOwnDepartments("Z.BMBM", department);
    if (onlyWithout)
        where += {"Z.ID_CFD = ''", {}};
    return FormDM->MainConnection->selectMany(
        "select ID, RQ, BMMC, DWBM, " + ofSeenPartner("XSD_ZB") +
            " as DWMC, ZSL, ZJE, ID_CFD, ZDR, SHR, BZ from XSD_ZB Z where " + where.sql + " order by RQ, ID",
        where.values, "XSD_ZB");
}

Dataset linesOfSale(const QString& number) {
    Dataset lines;
    lines.open(*FormDM->MainConnection, "XSD_MX", "ID = ?", {number}, "XH");
    return lines;
}

void registerPrescription(const Row& sale, const QString& prescription) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        // The listed row may be out of date, so the sale is read again under lock. If the list
        // shows no prescription and another user has registered P1 since, the numbers differ and
        // P1 is not overwritten.
        Dataset stored = lockedRows(transaction, "XSD_ZB", {{sale.text("ID")}});
        if (stored.isEmpty() || !stored.at(0).flag("SH"))
            throw Failure("该单已被其他用户取消审核或删除，请重新汇总！");
        if (stored.at(0).text("ID_CFD") != sale.text("ID_CFD"))
            throw Failure("该单已被其他用户修改，请重新汇总！");
        stored.at(0).set("ID_CFD", prescription);
        stored.at(0).set("NR", contentText(linesOfSale(sale.text("ID"))));
        stored.apply(transaction);
        markChanged(transaction.database(), "XSD_ZB", sale.text("ID"));
        // Its state may have changed since it was chosen. The sale has been applied by now, so a
        // failure here has to undo the whole transaction.
        const Dataset passed = lockedRows(transaction, "CFD_ZB", {{prescription}});
        if (passed.isEmpty() || stateOf(passed.at(0)) != ReviewState::Passed)
            throw stateHasChanged();
        replaceSource(transaction, "XSD", sale.text("ID"), "CFD", prescription);
        dropReplacedPrescription(transaction.database(), sale.text("ID"), prescription);
    });
    // Reached only if the write has not thrown, so the list does not show a link that was refused.
    sale.set("ID_CFD", prescription);
}
