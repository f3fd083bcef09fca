/*
 * Keeps the rows of GG_DJLY, which say what each document was copied from, and decides whether a
 * source may still be used. DJLX and DJID name the user, LYLX and LYID its source, and a row
 * claims the source only once SH is 'T'. addSource() prepares rows, requireSource() and
 * requireSources() check them ahead without a lock, and claimSources() checks again under locks at
 * the audit. Refusals are thrown as a Failure.
 */
#include "documents/sources.h"

#include "core/data/catalogue.h"
#include "core/rules/documentkinds.h"
#include "documents/lockedrows.h"

namespace {

struct Mark {
    QString kind;
    const char *field, *source;
};
// The same field can name different kinds of source: ID_DHD holds a DHD in an RKD, but an XDD in
// an XSD.
const Mark marks[] = {{"RKD", "ID_DHD", "DHD"}, {"XSD", "ID_DHD", "XDD"}, {"XSD", "ID_CFD", "CFD"}};

// The others have quantities that stay open.
bool servesOnce(const QString& kind) {
    return QStringList{"SHD", "YSD", "CFD", wholesalerBill, networkBill}.contains(kind);
}

QString nameOf(const QString& kind, const QString& number) {
    // A row without a user's kind gets the general title. Bills are told apart first, for they
    // have no entry of their own to look up here.
    const QString title = kind.isEmpty() ? "其它单据"
                          : isBill(kind) ? "上游企业出库单"
                                         : documentKind(kind).title;
    return title + (number.isEmpty() ? QString() : "(" + number + ")");
}

// Its drugs, and the loose units of its packages.
QString prescribedBy(const QString& prescription) {
    // The argument is put in twice and is a piece of SQL, either a column such as L.LYID or "?".
    // With "?" the number must be bound twice, as restOn() does.
    return QString("select P.YPBM from CFD_MX P where P.ID = %1 union select U.SPLIT_YPBM from CFD_MX P join "
                   "YP_SPLIT U on U.YPBM = P.YPBM where P.ID = %1")
        .arg(prescription);
}

QString isPrescribed(const QString& drug, const QString& prescription) {
    return drug + " in (" + prescribedBy(prescription) + ")";
}

// Another audited document that names the source. A document that isn't stored may still get another number.
// A sale of whose prescribed drugs nothing is left has freed the prescription; so has one that had others
// instead, once all are back.
RowView otherUser(Database& database, const RowView& source, bool isStored, Dataset& found) {
    // What is left of a sale's line once returns are taken off, rounded so that a tiny remainder
    // of the subtraction doesn't count as goods still out.
    const QString left = "round(M.SL - coalesce(M.YTSL, 0), 4)";
    // The inner maximum is null when no line has a prescribed drug; then the maximum over all
    // lines decides. A sale without lines counts as a user through the final 1. Example: 2 of a
    // prescribed drug sold and 2 returned, with 1 of another drug still out, gives 0, so the
    // prescription is free.
    found = database.select(
        "select DJLX, DJID from GG_DJLY L where LYLX = ? and LYID = ? and SH = 'T' and not (DJLX = ? and "
        "DJID = ?) and (LYLX <> 'CFD' or DJLX <> 'XSD' or coalesce((select coalesce(max(case when " +
            isPrescribed("M.YPBM", "L.LYID") + " then " + left + " end), max(" + left +
            ")) from XSD_MX M where M.ID = L.DJID), 1) > 0) limit 1",
        {source.value("LYLX"), source.value("LYID"), source.value("DJLX"),
         isStored ? source.text("DJID") : ""},
        "GG_DJLY");
    // The answered row lies in `found`, which the caller provides so that it outlives this call.
    return found.isEmpty() ? RowView() : found.at(0);
}

// A prescription has no audit but a verdict, which was asked for when it was chosen.
bool isValid(const Dataset& header) {
    // The column SFZT tells a prescription from the other kinds: for it, being there is enough,
    // while the others need SH.
    return !header.isEmpty() && (header.has("SFZT") || header.at(0).flag("SH"));
}

// Reads the first row of a header that has YJ, so requireValid() must have refused a missing one
// before.
void requireUsable(const RowView& source, const Dataset& header, const RowView& user) {
    const QString kind = source.text("LYLX");
    const bool isPermanent = header.has("YJ") && header.at(0).flag("YJ"); // for somebody chronically ill
    if (user && servesOnce(kind) && !isPermanent)
        throw Failure(nameOf(kind, source.text("LYID")) + "已被" +
                      nameOf(user.text("DJLX"), user.text("DJID")) + "引用，不能再次引用！");
}

void requireValid(const RowView& source, const Dataset& header) {
    if (!isValid(header))
        throw Failure(nameOf(source.text("LYLX"), source.text("LYID")) + "已不存在或未审核！");
}

// Answers the header of the source, where it has one here.
Dataset requireServing(Database& database, const RowView& source) {
    Dataset header, found;
    if (const QString kind = source.text("LYLX"); !isBill(kind)) {
        header = keyedRows(database, documentKind(kind).header, {{source.value("LYID")}});
        requireValid(source, header);
    }
    // A source row that is still new belongs to an unsaved document, so no stored row is left out
    // of the search as its own.
    requireUsable(source, header, otherUser(database, source, !source.isNew(), found));
    return header;
}

void markUsed(Transaction& transaction, Dataset& header, bool isUsed) {
    // At an unaudit nobody has checked that the source still exists, so an empty header is passed
    // over.
    if (!header.has("YY") || header.isEmpty())
        return;
    header.at(0).set("YY", isUsed ? "T" : "F");
    header.apply(transaction);
}

} // namespace

Row addSource(Dataset& sources, const QString& kind, const QString& number, const QString& sourceKind,
              const QString& source) {
    // Naming a source again answers the row that is there, so a document has one row for each
    // source however many lines come from it.
    if (const Row known = sources.find({{"LYLX", sourceKind}, {"LYID", source}}))
        return known;
    const Row row = sources.append();
    row.set("DJLX", kind);
    row.set("DJID", number);
    row.set("LYLX", sourceKind);
    row.set("LYID", source);
    return row;
}

bool restOn(Database& database, const Dataset& lines, const RowView& source) {
    if (lines.find({{"LYLX", source.value("LYLX")}, {"LYID", source.value("LYID")}}))
        return true;
    // A line may hold a prescribed drug without naming the prescription, so here the drugs are
    // compared as well, loose units included.
    if (source.text("LYLX") != "CFD")
        return false;
    const Dataset drugs =
        database.select(prescribedBy("?"), {source.value("LYID"), source.value("LYID")}, "CFD_MX");
    for (int i = 0; i < drugs.count(); ++i)
        if (lines.find({{"YPBM", drugs.at(i).value("YPBM")}}))
            return true;
    return false;
}

void markSources(const Row& header, const QString& kind, const Dataset& sources) {
    for (const Mark& mark : marks)
        if (mark.kind == kind) {
            // Only the first source of that kind fits into the field. With none left the field is
            // emptied, so a source that was taken off doesn't linger in the header.
            const RowView source = sources.find({{"LYLX", mark.source}});
            header.set(mark.field, source ? source.text("LYID") : QString());
        }
}

void takeSources(Dataset& sources, const QString& kind, const DocumentCopy& copy) {
    if (copy.header.has("ID_RKD") && !copy.header.isEmpty("ID_RKD"))
        return; // the receipt that generated it has copied them
    const QString number = copy.header.text("ID");
    // Sources are gathered from the lines first and then from the header fields; addSource() keeps
    // those named in both from appearing twice.
    for (const Row& line : copy.lines)
        if (line.has("LYID") && !line.isEmpty("LYID"))
            addSource(sources, kind, number, line.text("LYLX"), line.text("LYID"));
    for (const Mark& mark : marks)
        if (mark.kind == kind && !copy.header.isEmpty(mark.field))
            addSource(sources, kind, number, mark.source, copy.header.text(mark.field));
}

// Unlike claimSources(), this refuses nothing: a copy was audited elsewhere, and a source that is
// missing here, or used by another document, doesn't hold it up.
void keepSources(Transaction& transaction, const Dataset& sources) {
    QList<QVariantList> keys;
    for (int i = 0; i < sources.count(); ++i) {
        const RowView source = sources.at(i);
        keys << QVariantList{source.value("DJLX"), source.value("DJID"), source.value("LYLX"),
                             source.value("LYID")};
    }
    if (!keys.isEmpty())
        lockedRows(transaction, "GG_DJLY", keys, [](const Row& row) {
            row.set("SH", "T");
        }).apply(transaction);
    // A document that was taken out here, and comes again, finds its sources without their mark.
    for (int i = 0; i < sources.count(); ++i)
        if (const QString kind = sources.at(i).text("LYLX"); !isBill(kind))
            if (const QString table = documentKind(kind).header; Catalogue::instance().column(table, u"YY"))
                transaction.database().execute("update " + table +
                                                   " set YY = 'T' where ID = ? and coalesce(YY, 'F') <> 'T'",
                                               {sources.at(i).value("LYID")});
}

void leaveOutCopied(Dataset& originals, const Dataset& lines, const QString& sourceKind) {
    const int before = originals.count();
    // Goes backwards, because removing a row moves up those behind it. Lines are matched by their
    // number in the source, so two lines with the same drug are told apart.
    for (int i = before - 1; i >= 0; --i)
        if (const RowView original = originals.at(i); lines.find(
                {{"LYLX", sourceKind}, {"LYID", original.value("ID")}, {"LYXH", original.value("XH")}}))
            originals.remove(original);
    // A source that had no lines to begin with isn't refused here.
    if (before > 0 && originals.isEmpty())
        throw Failure("该" + documentKind(sourceKind).title + "已引用！");
}

void requireSource(Database& database, const QString& kind, const QString& sourceKind,
                   const QString& source) {
    Dataset wanted = Dataset::ofTable("GG_DJLY");
    // The row goes into a dataset that is never stored. It is new, so each audited document that
    // names the source counts as another user.
    const Dataset header = requireServing(database, addSource(wanted, kind, {}, sourceKind, source));
    if (header.has("ZZ") && header.at(0).flag("ZZ"))
        throw Failure(nameOf(sourceKind, source) + "已整单终止！");
}

void requireSources(Database& database, const Dataset& sources) {
    for (int i = 0; i < sources.count(); ++i)
        requireServing(database, sources.at(i));
}

void requirePartner(Database& database, const Dataset& sources, const QString& partner) {
    for (int i = 0; i < sources.count(); ++i) {
        const RowView source = sources.at(i);
        const QString kind = source.text("LYLX"), number = source.text("LYID");
        if (!QStringList{"XDD", "XSD", "RKD"}.contains(kind))
            continue;
        const Dataset header = keyedRows(database, documentKind(kind).header, {{number}});
        // A source that is gone is let through here; claimSources() refuses it at the audit.
        if (!header.isEmpty() && header.at(0).text("DWBM") != partner)
            throw Failure("该单引用了[" + header.at(0).text("DWMC") + "]的" + nameOf(kind, number) +
                          "，不能更换为其他往来单位！");
    }
}

void claimSources(Transaction& transaction, Posting posting, Dataset& sources) {
    const bool audit = posting == Posting::Audit;
    if (sources.isEmpty())
        return;
    Dataset found;
    // Two documents that share sources A and B both lock A first, so the second one waits instead
    // of holding B.
    sources.sort("LYID"); // so that nobody waits in a circle
    for (int i = 0; i < sources.count(); ++i) {
        const Row source = sources.at(i);
        const QString kind = source.text("LYLX");
        // The bill of somebody else has no header here. A row that stands for it is locked instead.
        Dataset header = isBill(kind)
                             ? lockedRows(transaction, "GG_DJLY", {{"", "", kind, source.value("LYID")}},
                                          [](const Row&) {})
                             : lockedRows(transaction, documentKind(kind).header, {{source.value("LYID")}});
        // Asked only after the lock, so that two audits of the same source can't both find it
        // free. The document's own row is left out, so at an unaudit its stored 'T' doesn't make
        // it a user.
        const RowView user = otherUser(transaction.database(), source, true, found);
        // An unaudit checks nothing, so a claim can be given back even when the source has become
        // invalid since.
        if (audit) {
            if (!isBill(kind))
                requireValid(source, header);
            requireUsable(source, header, user);
        }
        // When two audited receipts rest on one order, the unaudit of the first leaves YY at 'T'
        // and that of the second sets 'F'.
        markUsed(transaction, header, audit || user);
        // Changes only the dataset; the caller has to apply it, as replaceSource() does.
        source.set("SH", audit ? "T" : "F");
    }
}

void claimMade(Transaction& transaction, Dataset& sources, const QString& kind, const QString& number,
               const QString& sourceKind, const QString& made) {
    // Nothing is checked, since the made document has had no chance to serve another. As in
    // claimSources(), the row in `sources` is left for the caller to apply.
    addSource(sources, kind, number, sourceKind, made).set("SH", "T");
    Dataset header = lockedRows(transaction, documentKind(sourceKind).header, {{made}});
    markUsed(transaction, header, true);
}

void reclaimPrescription(Transaction& transaction, const QString& sale, const QString& salesReturn) {
    Dataset sources;
    // Takes the prescriptions of the sale in two cases: the return has a line of this sale with a
    // prescribed drug, or the sale has no prescribed drug at all, so that any of its goods count.
    // These are the cases in which otherUser() can have held the prescription to be free.
    sources.open(
        transaction.database(), "GG_DJLY",
        "DJLX = 'XSD' and DJID = ? and LYLX = 'CFD' and (exists (select 1 from XTD_MX M where M.ID = ? and "
        "M.LYID = GG_DJLY.DJID and " +
            isPrescribed("M.YPBM", "GG_DJLY.LYID") +
            ") or not exists (select 1 from XSD_MX S where S.ID = GG_DJLY.DJID and " +
            isPrescribed("S.YPBM", "GG_DJLY.LYID") + "))",
        {sale, salesReturn});
    claimSources(transaction, Posting::Audit, sources);
}

void replaceSource(Transaction& transaction, const QString& kind, const QString& number,
                   const QString& sourceKind, const QString& source) {
    Dataset sources;
    sources.open(transaction.database(), "GG_DJLY", "DJLX = ? and DJID = ? and LYLX = ?",
                 {kind, number, sourceKind});
    // The old source is given up while its row is still there, because claimSources() needs the
    // row to find the header and correct YY. The new one is claimed before apply(), so a refusal
    // throws before the rows are written.
    claimSources(transaction, Posting::Unaudit, sources);
    sources.removeAll();
    addSource(sources, kind, number, sourceKind, source);
    claimSources(transaction, Posting::Audit, sources);
    sources.apply(transaction);
}

void forgetOldMark(Database& database, const QString& kind, const Row& header) {
    if (!header.has("YY") || !header.flag("YY"))
        return;
    // Rows with an empty DJLX name no user. They go together with YY, which is only set in the
    // header here and is stored by the caller.
    database.execute("delete from GG_DJLY where DJLX = '' and LYLX = ? and LYID = ?",
                     {kind, header.value("ID")});
    header.set("YY", "F");
}

QString userOf(Database& database, const QString& kind, const QString& number, const QString& receipt) {
    // Only audited users count, and rows without a user's kind are left out. The order makes the
    // answer the same each time when there are several.
    const Dataset found =
        database.select("select DJLX, DJID from GG_DJLY where LYLX = ? and LYID = ? and SH = 'T' and DJLX <> "
                        "'' and not (DJLX = 'RKD' and DJID = ?) order by DJLX, DJID limit 1",
                        {kind, number, receipt}, "GG_DJLY");
    return found.isEmpty() ? QString() : nameOf(found.at(0).text("DJLX"), found.at(0).text("DJID"));
}

QString usedElsewhere(Database& database, const RowView& source) {
    Dataset found;
    const QString kind = source.text("LYLX");
    // Answers a text instead of throwing, so the caller can still book the copy. Prescriptions and
    // sources with quantities that stay open give no text.
    const RowView user =
        kind != "CFD" && servesOnce(kind) ? otherUser(database, source, true, found) : RowView();
    return user ? nameOf(kind, source.text("LYID")) + "已被" + nameOf(user.text("DJLX"), user.text("DJID")) +
                      "引用"
                : QString();
}

QString referenceRefusal(Database& database, const QString& kind, const QString& number) {
    const QString user = userOf(database, kind, number);
    return user.isEmpty() ? QString() : "该单已被" + user + "引用，不能取消审核！";
}

void requireUncopied(Database& database, const QString& kind, const QString& number) {
    // SH isn't asked for here, unlike in userOf(): an unaudited document that names this one also
    // prevents the deletion.
    const Dataset copies = database.select("select DJLX, DJID from GG_DJLY where LYLX = ? and LYID = ? and "
                                           "DJLX <> '' order by DJLX, DJID limit 1",
                                           {kind, number}, "GG_DJLY");
    if (!copies.isEmpty())
        throw Failure("该单已被" + nameOf(copies.at(0).text("DJLX"), copies.at(0).text("DJID")) +
                      "引用，不能删除！");
}

QStringList sourcesBehind(Database& database, const Dataset& sources, const QString& kind) {
    QStringList numbers;
    for (int i = 0; i < sources.count(); ++i) {
        const RowView source = sources.at(i);
        // A direct source of the wanted kind is taken as it is and not followed further.
        if (source.text("LYLX") == kind) {
            numbers << source.text("LYID");
            continue;
        }
        // Starts from what the source itself was copied from and goes on from there. For a
        // document copied from an XSD that came from an XDD, asking for XDD finds the latter in
        // the first step. The plain union drops repeated rows, so the search ends even if sources
        // name each other in a circle.
        const Dataset found = database.select(
            "with recursive B (LYLX, LYID) as (select LYLX, LYID from GG_DJLY where DJLX = ? and DJID = ? "
            "union select L.LYLX, L.LYID from GG_DJLY L join B on L.DJLX = B.LYLX and L.DJID = B.LYID) "
            "select LYID from B where LYLX = ? order by LYID",
            {source.value("LYLX"), source.value("LYID"), kind}, "GG_DJLY");
        for (int j = 0; j < found.count(); ++j)
            numbers << found.at(j).text("LYID");
    }
    // Several sources can lead back to the same document.
    numbers.removeDuplicates();
    return numbers;
}

QString isUnnamed(const QString& kind) {
    // The header table is named without an alias, so the query around it must not give it one.
    // Unaudited documents count as naming it, too.
    return QString("not exists (select 1 from GG_DJLY L where L.LYLX = '%1' and L.LYID = %2.ID)")
        .arg(kind, documentKind(kind).header);
}
