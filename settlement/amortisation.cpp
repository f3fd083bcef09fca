/*
 * Charges parts of prepaid expenses to one account. Choosing a department fills the lines with its
 * audited prepaid items that still have a rest, and the user types XTX beside those to be
 * amortised. Before an audit, check reads the open amounts again and tests them; book repeats the
 * test on locked rows and moves each XTX from WTX to ETX in FSD_MX. After an unaudit, posted
 * offers the whole list again with the typed amounts put back.
 */
#include "settlement/amortisation.h"

#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"
#include "documents/lockedrows.h"
#include "settlement/opendocuments.h"

Amortisation::Amortisation()
    : DepartmentDocument({.code = "TXD",
                          .lines = Lines{.key = "XTX", .source = Lines::Offered},
                          .totals = {{"ZJE", "XTX", "\"本次摊销金额\"合计"}},
                          .hasVoucher = true}) {}

Document::Entry Amortisation::enterField(const QString& field, const QString& text, Asker& asker) {
    return field == "KMBM" ? chargedAccounts.enter(head(), text)
                           : DepartmentDocument::enterField(field, text, asker);
}

void Amortisation::departmentChanged() {
    // The query asks for department(), so the base class must deal with the change first. Amounts
    // typed for the former department go with its lines.
    DepartmentDocument::departmentChanged();
    LoadAmortisableLines();
}

void Amortisation::LoadAmortisableLines() {
    // A rest that rounds to 0 at four decimals, such as 0.00001, counts as amortised. XTX isn't
    // selected, so the query brings no amount to charge.
    const Dataset prepaid = FormDM->MainConnection->select(
        "select Z.ID as DJID, Z.RQ as DJRQ, Z.ZY, M.KM1BM, M.KM2BM, M.KM3BM, M.KMBM, M.KMQC, M.DTX, M.ETX, "
        "M.WTX, "
        "M.BZ, Z.JBRMC, Z.ZDR, Z.SHR from FSD_ZB Z join FSD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and Z.BMBM = ? and round(M.WTX, 4) <> 0 order by Z.RQ, Z.ID, M.XH",
        {department()}, "TXD_MX");
    lines.removeAll();
    for (int i = 0; i < prepaid.count(); ++i)
        appendLine().copyFrom(prepaid.at(i));
    goToLine(0);
    recalculateTotals();
}

// Others may have amortised some of it since the lines were made.
void Amortisation::renewOpenAmounts() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        if (line.number("XTX") == 0)
            continue;
        const Dataset prepaid = FormDM->MainConnection->select(
            "select M.DTX, M.ETX, M.WTX from FSD_ZB Z join FSD_MX M on M.ID = Z.ID "
            "where Z.SH = 'T' and Z.ID = ? and M.KMBM = ?",
            {line.value("DJID"), line.value("KMBM")}, "FSD_MX");
        if (prepaid.isEmpty())
            throw missingDocument(line, i, "XTX");
        line.copyFrom(prepaid.at(0));
    }
}

// A draft keeps the offered lines without XTX; only before an audit do they count as empty.
bool Amortisation::isEmptyLine(const RowView& line, SaveMode mode) const {
    return mode == SaveMode::BeforeAudit && line.number("XTX") == 0;
}

void Amortisation::checkHeader() {
    requireFilled(head(), "KMBM", "摊销帐户");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", "经办人");
}

// The amounts first: a refusal must not cost the user the lines without one.
void Amortisation::check(SaveMode mode) {
    if (mode == SaveMode::BeforeAudit) {
        // The limits must be fresh before checkAmount compares with them.
        renewOpenAmounts();
        bool hasAmount = false;
        for (int i = 0; i < lines.count(); ++i) {
            checkAmount(i, lines.at(i));
            hasAmount |= lines.at(i).number("XTX") != 0;
        }
        if (!hasAmount)
            throw CheckFailure("还没有填写[本次摊销金额]呢！", "XTX");
    }
    DepartmentDocument::check(mode);
}

// A negative amount takes back what was amortised too much. Of a refund, which is one itself, a positive
// does.
void Amortisation::checkAmount(int position, const RowView& prepaid) const {
    // The sign turns a refund into the ordinary case. With DTX 1200, WTX 1000 and ETX 200, XTX may
    // run from -200 to 1000; with DTX and WTX -300 and ETX 0, from -300 to 0.
    const int sign = prepaid.number("DTX") < 0 ? -1 : 1;
    const double amount = sign * lines.at(position).number("XTX");
    if (amount > sign * prepaid.number("WTX"))
        throw CheckFailure("当前行的[本次摊销金额]大于[未摊销金额]！", "XTX", position);
    if (-amount > sign * prepaid.number("ETX"))
        throw CheckFailure("当前行冲回的[本次摊销金额]大于[已摊销金额]！", "XTX", position);
}

QString Amortisation::summaryDetail(const RowView& firstLine) const {
    return firstLine && firstLine.number("XTX") != 0 ? firstLine.text("KMQC") : QString();
}

void Amortisation::book(const Booking& booking) {
    if (!booking.isReceived)
        requireOpenMonth(booking.transaction, head().date("RQ"));
    QList<QVariantList> numbers;
    for (int i = 0; i < lines.count(); ++i)
        numbers << QVariantList{lines.at(i).value("DJID")};
    // Their unaudit locks these headers too.
    const Dataset incurred = lockedRows(booking.transaction, "FSD_ZB", numbers);
    Dataset prepaid = Dataset::ofTable("FSD_MX");
    // An unaudited document adds no rows, so its lines count as missing below.
    for (int i = 0; i < incurred.count(); ++i)
        if (incurred.at(i).flag("SH"))
            prepaid.addStored(lockedLines(booking.transaction, "FSD_MX", incurred.at(i).text("ID")));

    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const Row row = prepaid.find({{"ID", line.text("DJID")}, {"KMBM", line.text("KMBM")}});
        if (!row && booking.isReceived)
            continue;
        if (!row)
            throw missingDocument(line, i, "XTX");
        // check ran without locks, so others may have taken from the rest since.
        if (booking.isAudit() && !booking.isReceived)
            checkAmount(i, row);
        // Unaudit moves the amount back through booking.sign(). A received document is counted
        // even where the two amounts end up with opposite signs.
        if (!moveAmount(row, "WTX", "ETX", booking.sign() * line.number("XTX")) && !booking.isReceived)
            throw usedSince(line, i, "XTX");
    }
    prepaid.apply(booking.transaction);
}

// Whoever takes it back may have forgotten one of the others.
void Amortisation::posted(Posting posting) {
    if (posting == Posting::Audit)
        return;
    // LoadAmortisableLines empties lines, so the old ones are kept to take XTX and the current
    // line from.
    const Dataset before = lines;
    const auto sameLine = [](Dataset& among, const RowView& line) {
        return among.find({{"DJID", line.value("DJID")}, {"KMBM", line.value("KMBM")}});
    };
    LoadAmortisableLines();
    for (int i = 0; i < before.count(); ++i)
        if (const Row line = sameLine(lines, before.at(i)))
            line.set("XTX", before.at(i).value("XTX"));
        else
            appendCopy(before.at(i));
    if (const RowView marked = before.current())
        lines.setCurrent(sameLine(lines, marked));
    // The sum made while loading knew none of these amounts yet.
    recalculateTotals();
}

// Document and account name one line, as AccountDocument::ask refuses an account listed twice at
// the audit.
Dataset amortisationsOf(const RowView& prepaidLine) {
    return FormDM->MainConnection->select(
        "select Z.ID, Z.RQ, M.XTX, Z.JBRMC, Z.BZ from TXD_ZB Z join TXD_MX M on M.ID = Z.ID "
        "where Z.SH = 'T' and M.DJID = ? and M.KMBM = ? order by Z.RQ, Z.ID",
        {prepaidLine.text("ID"), prepaidLine.text("KMBM")}, "TXD_ZB");
}
