/*
 * Builds, checks and posts a document that brings a storehouse's stock to what was counted. Lines
 * come from typed drugs, from the book or from the count sheet in PDD_FB. takeBook() fills in a
 * batch's book quantity ZMSL, and setCounted() turns the count SPSL into the difference SL, of
 * which selected lines make up the totals. On audit, ask() checks the book and puts its questions;
 * book() posts, corrects batch data, uses up the sheet's rows and checks the book again.
 * sheetDrugs_ holds the sheet's quantities as the list took them, so that later counts are
 * noticed.
 */
#include "stock/counting/stocktaking.h"

#include "core/data/groupupdate.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "documents/lockedrows.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"

namespace {

// Whoever counts reads them on the box and the shelf, where the book may be wrong.
const QStringList readOnShelf = {"SCRQ", "YXQZ", "HWBH"};

const char noLines[] = "还没有填写盘点药品明细呢！";

// The limit is half of the fourth decimal: 10.00004 passes for 10, 10.0001 doesn't. Sums of
// doubles can't be relied on to match exactly.
bool isSame(double one, double other) {
    return std::abs(one - other) < 0.00005;
}

// Counting a line also selects it. With 10 in the book, 8 counted and a price DJ of 1.5, SL is -2
// and JE is -3; a surplus comes out positive. ZMSL, DJ and PDJ are read here, so takeBook() has to
// run first.
void setCounted(const Row& line, double counted) {
    line.set("FLAG", "T");
    line.set("SPSL", counted);
    line.set("SL", counted - line.number("ZMSL"));
    line.set("JE", RoundMoney(line.number("SL") * line.number("DJ")));
    line.set("PDE", RoundMoney(line.number("SL") * line.number("PDJ")));
}

} // namespace

Stocktaking::Stocktaking()
    : StorehouseDocument(
          {.code = "PDD", .lines = Lines{.key = "YPBM", .order = "NB", .number = "NB"}, .hasVoucher = true},
          {.quantity = "SPSL", .postsUnmanaged = true}),
      priceColumn_(
          PriceColumn(FormDM->MainConnection->value("select DJ_PDD from GG_XTBL").toString(), "CBJJ")) {
    remember(countedStorehouse_, sheetDrugs_, countsUsed_);
}

// Forgets what belonged to the document before. With sheetDrugs_ left over, saving this one would
// put its number on sheet rows that it never took.
void Stocktaking::opened() {
    StorehouseDocument::opened();
    countedStorehouse_ = storehouse();
    sheetDrugs_.clear();
    countsUsed_ = false;
    lastKey_ = 0;
    checksBook = true; // the exception was for one count
    for (int i = 0; i < lines.count(); ++i)
        lastKey_ = std::max(lastKey_, lines.at(i).integer("XH"));
}

void Stocktaking::fillNewHeader(const Row&) {
    setDepartment(OwningDeptCode(FormDM->UserDeptCode));
    setHandler(FormDM->UserCode);
}

void Stocktaking::departmentChanged() {
    StorehouseDocument::departmentChanged();
    followStorehouse();
}

// A new department or storehouse may cost all lines, as followStorehouse() removes them once the
// storehouse has changed. So the question comes before the base class gets the value, and only if
// the value differs and there are lines to lose.
Document::Entry Stocktaking::enterField(const QString& field, const QString& text, Asker& asker) {
    const bool isPlace = field == "CKBM" || field == "BMBM";
    if (isPlace && text != head().text(field) && hasLines() &&
        !asker.confirm("您确信要重新生成该盘点单明细吗?"))
        return {};
    return StorehouseDocument::enterField(field, text, asker);
}

void Stocktaking::fieldChanged(const QString& field) {
    StorehouseDocument::fieldChanged(field);
    followStorehouse();
}

// A document counts one storehouse.
void Stocktaking::followStorehouse() {
    // Any field change leads here, also those that leave the storehouse alone. exchange() records
    // the new storehouse at once and gives back the old one to compare, so a call that leads back
    // here from below finds no change.
    if (std::exchange(countedStorehouse_, storehouse()) == storehouse())
        return;
    // The lines, and the sheet quantities they came from, say nothing about another storehouse.
    sheetDrugs_.clear();
    countsUsed_ = false;
    lines.removeAll();
    ensureLine();
    recalculateTotals();
}

// --- lines

// Earliest expiry first; undated batches come before all others on both databases.
Dataset Stocktaking::stockOf(const QString& drug) const {
    // An empty drug code means the whole storehouse. A batch with KCSL 0 is read too, as long as
    // JRSL or JCSL isn't 0.
    QVariantList values{stockDepartment(), storehouse()};
    if (!drug.isEmpty())
        values << drug;
    // The order decides which batch bears a difference: addCounted() covers batches from the front
    // and leaves the rest to the last.
    return FormDM->MainConnection->select(
        QString(
            "select * from KC_KCDTB where BMBM = ? and CKBM = ? and (KCSL <> 0 or JRSL <> 0 or JCSL <> 0) %1 "
            "order by YXQZ nulls first, SCPH")
            .arg(drug.isEmpty() ? "" : "and YPBM = ?"),
        values, "KC_KCDTB");
}

// Resets a line to what the book says of one batch. An empty stock stands for a batch that the
// book doesn't have and blanks the fields. describe() must have run before, since YPBM is read
// here to find shelf, cost and price.
void Stocktaking::takeBook(const Row& line, const RowView& drug, const RowView& stock) {
    const auto of = [&](const char* field) { return stock ? stock.value(field) : QVariant(); };
    for (const char* field : {"SCPH", "SCRQ", "YXQZ", "KCJE", "HWBH"})
        line.set(field, of(field));
    line.set("ZMSL", stock ? onShelf(stock) : QVariant());
    // The count starts as the book's, and the empty SL below tells that nobody has counted yet.
    // enterCell() relies on that.
    line.set("SPSL", line.value("ZMSL"));
    line.set("SL", {});
    line.set("JE", {});
    // GZNR lists the fields corrected by hand, and the values just set are the book's own.
    line.set("GZNR", {});
    const QString code = line.text("YPBM");
    if (line.isEmpty("HWBH"))
        line.set("HWBH", DefaultShelf(stockDepartment(), storehouse(), code, {},
                                      drug ? drug.text("HWBH") : QString()));
    line.set("DJ", costOf(stock, code, true)); // what nobody knew of isn't free
    line.set("PDE", {});
    if (priceColumn_ == "CBJJ")
        return;
    // The department's own price goes first; where it is 0, the same column of the drug's record
    // is used.
    const double own = GetDeptDrugPrice(stockDepartment(), code, priceColumn_);
    line.set("PDJ", own != 0 || !drug ? own : drug.number(priceColumn_));
}

void Stocktaking::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    Dataset stock = stockOf(drug.text("BM"));
    for (int i = 0; i < stock.count(); ++i)
        stock.at(i).set("KYSL", onShelf(stock.at(i))); // what the list of batches shows
    // With CB_FLAG 'A' one of several batches is picked; otherwise each batch gets a line of its
    // own. Without stock the list stays empty, and the loop below still makes one line, with a
    // blank batch.
    QList<RowView> batches;
    if (stock.count() > 1 && drug.text("CB_FLAG") == "A")
        batches << asker.pickBatch(stock);
    else
        for (int i = 0; i < stock.count(); ++i)
            batches << stock.at(i);
    const Row first = lineFor(entry);
    for (qsizetype i = 0; i == 0 || i < batches.size(); ++i) {
        const Row line = i == 0 ? first : appendLine();
        describe(line, drug);
        takeBook(line, drug, batches.value(i));
        line.set("FLAG", "T");
    }
    lines.setCurrent(first);
    recalculateTotals();
}

Document::Entry Stocktaking::enterCell(const Row& line, const QString& field, const QString& text,
                                       Asker& asker) {
    if (field == "SPSL" || field == "SCPH")
        requireDrug(line);
    if (field != "SCPH")
        return StorehouseDocument::enterCell(line, field, text, asker);
    // A batch number is taken only where CB is 'A'; elsewhere the line stays as it is.
    if (line.text("CB") != "A")
        return {};
    const Dataset found = keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                                    {{stockDepartment(), storehouse(), line.text("YPBM"), text}});
    // Read before takeBook(), which overwrites SPSL and empties SL. A count already made is kept
    // and measured against the new batch: 12 counted against 10 gives SL 2, against a batch of 15
    // it gives -3.
    const double counted = line.number("SPSL");
    const bool isCounted = !line.isEmpty("SL"); // else it is the book's
    const Dataset drug = keyedRows(*FormDM->MainConnection, "BM_YP", {{line.text("YPBM")}});
    takeBook(line, drug.isEmpty() ? RowView() : drug.at(0), found.isEmpty() ? RowView() : found.at(0));
    if (isCounted)
        setCounted(line, counted);
    // A number that the book doesn't know is kept as typed, so a batch found only on the shelf can
    // be counted. takeBook() has left its ZMSL blank.
    return found.isEmpty() ? text : line.text("SCPH");
}

void Stocktaking::cellChanged(const Row& line, const QString& field) {
    // setCounted() goes first, so that the base class, which is told of a change to SL, finds the
    // new difference there.
    if (field == "SPSL") {
        setCounted(line, line.number("SPSL"));
        StorehouseDocument::cellChanged(line, "SL");
    } else if (field == "FLAG" || field == "SCPH") {
        recalculateTotals();
    } else {
        if (readOnShelf.contains(field)) {
            // Keeps each name once, the latest at the end: after 'HWBH ', a change to YXQZ gives
            // 'HWBH YXQZ '. correctBatches() splits the list at the blanks to learn what to write.
            line.set("GZNR", QString(line.text("GZNR").remove(field + ' ') + field + ' '));
            // A corrected line has to be selected even if its quantity is right, or isEmptyLine()
            // would let it pass for empty.
            line.set("FLAG", "T");
        }
        StorehouseDocument::cellChanged(line, field);
    }
}

// Only selected lines are summed. Both sums pass the range check before the header is touched, so
// a refusal leaves the old totals in place.
void Stocktaking::recalculateTotals() {
    double quantity = 0, amount = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); line.flag("FLAG")) {
            quantity += line.number("SL");
            amount += line.number("JE");
        }
    refuse(rangeRefusal("总数量", quantity));
    refuse(rangeRefusal("总金额", amount));
    head().set("ZSL", RoundDecimals(std::max(2, FormDM->QtyDecimals), quantity));
    head().set("ZJE", RoundMoney(amount));
}

void Stocktaking::selectAll(bool selected) {
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("FLAG", selected ? "T" : "F");
    recalculateTotals();
}

// Takes everything as missing: a book quantity of 10 becomes SL -10. As setCounted() also selects
// each line, whatever isn't counted or unselected afterwards stays in the document as a loss.
void Stocktaking::countNothing() {
    for (int i = 0; i < lines.count(); ++i)
        setCounted(lines.at(i), 0);
    recalculateTotals();
}

// --- generated lines

void Stocktaking::generateFromBook(const Scope& scope) {
    requireHeaderForDrugs();
    const Dataset stock = FormDM->MainConnection->select(
        QString(
            "select K.* from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM where K.BMBM = ? and K.CKBM = ? "
            "and Y.LB like ? and K.HWBH like ? escape '!' %1 order by Y.LB, Y.BM, K.YXQZ nulls first, K.SCPH")
            .arg(scope.withEmpty ? "" : "and (K.KCSL > 0 or K.JRSL > 0 or K.JCSL < 0)"),
        {stockDepartment(), storehouse(), scope.category + "%", beginningWith(scope.shelf)}, "KC_KCDTB");
    // drugs is built from records and may only point into it, so records has to live through the
    // loop below.
    Dataset records = drugsOf(stock);
    const auto drugs = rowsByKey(records, "BM");
    // These lines don't come from the sheet, so saving them mustn't claim any of its rows.
    sheetDrugs_.clear();
    lines.removeAll();
    for (int i = 0; i < stock.count(); ++i) {
        const RowView drug = drugs[keyText({stock.at(i).text("YPBM")})];
        const Row line = appendLine();
        describe(line, drug);
        takeBook(line, drug, stock.at(i));
        // Unselected until somebody counts or corrects the line; cellChanged() then leads to 'T'.
        // A line that nobody touched thus stays out of the totals.
        line.set("FLAG", "F");
    }
    ensureLine();
    goToLine(0);
    recalculateTotals();
}

// Gives one row per drug, however often it stands on the sheet, in the order of first entry. Rows
// that an audited count has used are included only if countsUsed_ is set. A row without a quantity
// is no count, but a quantity of 0 is one.
Dataset Stocktaking::countSheet(Database& database) const {
    return database.select("select YPBM, sum(SPSL) as SPSL from PDD_FB where CKBM = ? and SPSL is not null " +
                               QString(countsUsed_ ? "" : "and YSY <> 'T' ") +
                               "group by YPBM order by min(XH)",
                           {storehouse()}, "PDD_FB");
}

// Tells whether there are counts that countSheet() passes over while countsUsed_ is false.
bool Stocktaking::hasUsedCounts() const {
    return FormDM->MainConnection
        ->value("select 1 from PDD_FB where CKBM = ? and YSY = 'T' and SPSL is not null limit 1",
                {storehouse()})
        .isValid();
}

// Makes lines for drugs whose count differs from the book and returns whether there are any. Drugs
// without a record or with CB_FLAG 'N' get none. Earlier lines are replaced, but not before the
// sheet has proved to hold a count.
bool Stocktaking::generateFromSheet() {
    requireHeaderForDrugs();
    const Dataset sheet = countSheet(*FormDM->MainConnection);
    if (sheet.isEmpty())
        throw Failure(noLines);
    Dataset records = drugsOf(sheet);
    const auto drugs = rowsByKey(records, "BM");
    const Dataset stock = stockOf({});
    // Each drug's batches keep the order of stockOf(), earliest expiry first, which addCounted()
    // needs.
    QHash<QString, QList<RowView>> batches;
    for (int i = 0; i < stock.count(); ++i)
        batches[keyText({stock.at(i).text("YPBM")})] << stock.at(i);
    // All drugs of the sheet are remembered, also those that get no line because they agree with
    // the book: their rows are used up by this document as well.
    sheetDrugs_.clear();
    for (int i = 0; i < sheet.count(); ++i)
        sheetDrugs_[sheet.at(i).text("YPBM")] = sheet.at(i).number("SPSL");
    lines.removeAll();
    for (int i = 0; i < sheet.count(); ++i)
        if (const QString key = keyText({sheet.at(i).text("YPBM")});
            drugs.contains(key) && drugs[key].text("CB_FLAG") != "N")
            addCounted(drugs[key], sheet.at(i).number("SPSL"), batches.value(key));
    const bool differs = !lines.isEmpty();
    if (!differs) // then no audit will say that this count is done
        FormDM->MainConnection->execute("update PDD_FB set YSY = 'T' where CKBM = ? and SPSL is not null",
                                        {storehouse()});
    ensureLine();
    goToLine(0);
    recalculateTotals();
    return differs;
}

// The latest batches bear the difference.
void Stocktaking::addCounted(const RowView& drug, double counted, const QList<RowView>& batches) {
    // Example with batches of 10 and 5: a count of 12 leaves the first at 10 and gives the last 2,
    // so its SL is -3. A count of 8 gives 8 and 0, with SL -2 and -5. A count of 20 leaves 10 for
    // the last, with SL 5.
    double book = 0;
    for (const RowView& batch : batches)
        book += onShelf(batch);
    if (isSame(book, counted))
        return;
    // Runs once even without batches; the whole count then lands on a line with a blank batch.
    for (qsizetype i = 0; i == 0 || i < batches.size(); ++i) {
        const Row line = appendLine();
        describe(line, drug);
        takeBook(line, drug, batches.value(i));
        line.set("FLAG", "T");
        // A batch that the count covers keeps the book's quantity and an empty SL. The last one
        // takes whatever remains, be it more or less than the book has.
        const bool differs = i == batches.size() - 1 || counted < line.number("SPSL");
        if (batches.isEmpty() || differs)
            setCounted(line, counted);
        // SPSL is by now what this line took, either the book's quantity or the count set above.
        counted -= line.number("SPSL");
    }
}

// --- saving and posting

bool Stocktaking::isEmptyLine(const RowView& line, SaveMode mode) const {
    // A draft saved by the button keeps its unselected lines; in the other modes they pass for
    // empty.
    return line.isEmpty("YPBM") || (mode != SaveMode::Button && !line.flag("FLAG"));
}

// Refuses a document that would be left without lines. In the other modes, unsaved changes to a
// stored document are first saved as by the button, with the unselected lines. That inner save has
// the mode Button and so can't start another one.
void Stocktaking::check(SaveMode mode) {
    checkHeader();
    bool keepsAny = mode == SaveMode::Button; // the list of missed drugs needs a saved document
    for (int i = 0; i < lines.count() && !keepsAny; ++i)
        keepsAny = !isEmptyLine(lines.at(i), mode);
    if (!keepsAny) // before the unselected lines are dropped
        throw CheckFailure(noLines, "YPBM");
    // Others may have counted what is left out below. That refuses the rest, and must not cost these counts.
    if (mode != SaveMode::Button && !isNew() && lines.hasChanges())
        save(SaveMode::Button);
    StorehouseDocument::check(mode);
}

void Stocktaking::checkHeader() {
    requireHeaderForDrugs();
    requireFilled(head(), "JBRBM", "库管员");
    // Brings the header up to date and refuses totals that are out of range.
    recalculateTotals();
}

void Stocktaking::checkLine(const RowView& line, SaveMode mode) {
    // A draft may be unfinished: batch, count and expiry date are required only in the other
    // modes.
    if (mode == SaveMode::Button)
        return;
    requireParts(lines, line, {LinePart::Batch});
    if (line.isEmpty("SPSL"))
        throw missingInLine(line, "SPSL", "实盘数量");
    if (line.number("SL") > 0 && line.number("ZMSL") == 0) // without a date they would be sold first
        requireParts(lines, line, {LinePart::Expiry});
}

void Stocktaking::completeHeader() {
    if (!lines.isEmpty())
        StorehouseDocument::completeHeader();
}

void Stocktaking::checkBeforeVoucher(const RowView& storedHeader) const {
    if (storedHeader.text("ZT") == "1")
        throw CheckFailure("该单正在进行盘点，不能取消审核！", {});
}

QList<StockMove> Stocktaking::stockMoves(const RowView& line) const {
    StockMove move = moveOf(line, 1);
    move.details = detailsOf(line);
    return {move};
}

// A mistyped expiry date goes with its count. Nobody may have read the one of before.
static void correctExpiry(const Row& batch, const Row& line, bool isAudit) {
    // On audit the line keeps the batch's old date in YXQZ_OLD, and the batch gets the line's.
    // Otherwise the old date goes back, but only if the batch still has the one that this line
    // gave it; a date changed since then stands.
    if (isAudit)
        line.set("YXQZ_OLD", batch.value("YXQZ"));
    else if (batch.value("YXQZ") != line.value("YXQZ") || line.isEmpty("YXQZ_OLD"))
        return;
    batch.set("YXQZ", line.value(isAudit ? "YXQZ" : "YXQZ_OLD"));
    batch.set("XQGZ", isAudit ? line.value("YXQZ") : QVariant());
}

void Stocktaking::correctBatches(const Booking& booking) {
    // Only lines with something in GZNR need their batch locked. If there are none, this step
    // leaves the stock alone.
    QList<QVariantList> keys;
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); !line.isEmpty("GZNR"))
            keys << QVariantList{stockDepartment(), storehouse(), line.value("YPBM"), line.value("SCPH")};
    if (keys.isEmpty())
        return;
    Dataset stock = lockedRows(booking.transaction, "KC_KCDTB", keys);
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        // Drug and batch number are enough to find the row, as the keys above all name the same
        // department and storehouse.
        const Row batch = stock.find({{"YPBM", line.value("YPBM")}, {"SCPH", line.value("SCPH")}});
        // A blank value doesn't overwrite the book's. When an audit is taken back, the expiry date
        // is the one field that is restored; the others are written on audit alone.
        for (const QString& field : line.text("GZNR").split(' ', Qt::SkipEmptyParts))
            if (!batch || line.isEmpty(field))
                continue;
            else if (field == "YXQZ")
                correctExpiry(batch, line, booking.isAudit());
            else if (booking.isAudit())
                batch.set(field, line.value(field));
    }
    stock.apply(booking.transaction);
}

// Compares each line's ZMSL with the stock, leaving out what the line itself does. isBooked tells
// whether the stock already contains these lines. Example: book 10, counted 8, SL -2. Before
// posting, now is 10 - 2 + 2 = 10; afterwards the stock is 8, and 8 + 2 is 10 again. If 3 were
// sold meanwhile, it comes to 7 and the line is refused.
void Stocktaking::checkBook(Database& database, bool isBooked) const {
    const auto keyOf = [](const RowView& row) { return keyText({row.text("YPBM"), row.text("SCPH")}); };
    QList<QVariantList> keys;
    // Both are kept by drug and batch, as several lines may name the same one. A batch missing
    // from the stock reads as 0.
    QHash<QString, double> moved, lying;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        keys << QVariantList{stockDepartment(), storehouse(), line.text("YPBM"), line.text("SCPH")};
        moved[keyOf(line)] += line.number("SL");
    }
    const Dataset stock = keyedRows(database, "KC_KCDTB", keys);
    for (int i = 0; i < stock.count(); ++i)
        lying[keyOf(stock.at(i))] = onShelf(stock.at(i));
    // Of several lines to refuse, the last is reported, with its index so that ask() can go there.
    for (int i = lines.count() - 1; i >= 0; --i) {
        const RowView line = lines.at(i);
        const QString key = keyOf(line);
        // With what the batch's other lines do to it, or two lines could count it differently.
        const double now = lying.value(key) + (isBooked ? 0 : moved[key]) - line.number("SL");
        // Two lines for one batch with SL -2 and -3 move -5 together. The stock itself is
        // unchanged, so the user is told to put the counts into one line, not that the book has
        // changed. A second line with SL 0 does no harm.
        if (!isBooked && isSame(lying.value(key), line.number("ZMSL")) &&
            !isSame(moved[key], line.number("SL")))
            throw LineRefusal("[" + line.text("YPMC") + "]" +
                                  (line.isEmpty("SCPH") ? "" : "的批号[" + line.text("SCPH") + "]") +
                                  "在本单中不止一行，请将[实盘数量]合计后录入其中一行，并取消选择其它行！",
                              i);
        if (!isSame(now, line.number("ZMSL")))
            throw LineRefusal("当前行药品的[帐面数量]发生变化，其值(即当前库存数量)为" +
                                  ShortestNumber(RoundDecimals(4, now)) +
                                  "。\n\n建议在该盘点单中取消选择该药品或重新生成盘点单。",
                              i);
    }
}

// What has arrived but isn't accepted yet lies on the shelf and isn't in the book.
bool Stocktaking::acceptsArriving(Asker& asker) const {
    // Goods not accepted yet can only show up as a surplus, so lines with SL of 0 or less aren't
    // looked up.
    QVariantList found;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).number("SL") > 0)
            found << lines.at(i).value("YPBM");
    QStringList arriving;
    // The drugs may come in several portions, each with its own SQL and values. The storehouse's
    // placeholder stands before the list, so its value has to come first, too.
    for (const Listed& list : listed(*FormDM->MainConnection, found)) {
        const Dataset rows = FormDM->MainConnection->select(
            "select M.ID, M.YPMC, sum(M.SL) as SL from DBD_MX M join DBD_ZB Z on Z.ID = M.ID "
            "where Z.SH = 'T' and Z.YS <> 'T' and Z.DRCKBM = ? and M.YPBM in " +
                list.sql + " group by M.ID, M.YPMC order by M.ID, M.YPMC",
            QVariantList{storehouse()} + list.values, "DBD_MX");
        for (int i = 0; i < rows.count(); ++i)
            arriving << QString("调拨单(%1)的[%2]%3")
                            .arg(rows.at(i).text("ID"), rows.at(i).text("YPMC"),
                                 ShortestNumber(rows.at(i).number("SL")));
    }
    return arriving.isEmpty() ||
           asker.confirm(arriving.join("\n") + "\n还没有验收，不应计入[实盘数量]，您确信要继续吗？");
}

// What others have counted since the list was made would be lost with the rows that it uses up.
bool Stocktaking::acceptsLaterCounts(Asker& asker) const {
    // A document that wasn't made from the sheet has no sheetDrugs_, so countedSince() names
    // nothing and no question is put.
    QStringList names;
    for (const QString& drug : countedSince(*FormDM->MainConnection))
        names << FormDM->MainConnection->value("select MC from BM_YP where BM = ?", {drug}).toString();
    return names.isEmpty() ||
           asker.confirm("盘点准备表中以下药品的数量在生成明细后有改动，没有计入本单：\n\n" +
                         names.join("\n") + "\n\n您确信要继续吗？");
}

// Where else a batch lies, whole or in loose pieces, whose expiry date was corrected here.
QStringList Stocktaking::otherExpiries() const {
    QStringList places;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        // Without a batch number, the search below couldn't tell which goods elsewhere belong to
        // the same batch.
        if (!line.text("GZNR").contains("YXQZ") || line.isEmpty("YXQZ") || line.isEmpty("SCPH"))
            continue;
        const QVariant drug = line.value("YPBM");
        // YP_SPLIT is followed in both directions, from a drug to its split form and back. Hence
        // the code is passed four times: once to leave out the batch corrected here, three times
        // to find its relatives.
        const Dataset others = FormDM->MainConnection->select(
            "select Y.MC, B.MC as BMMC, K.CKMC, K.SCPH, K.YXQZ from KC_KCDTB K join BM_YP Y on Y.BM = K.YPBM "
            "join BM_BM B on B.BM = K.BMBM where K.SCPH = ? and K.KCSL > 0 and K.YXQZ <> ? and "
            "not (K.BMBM = ? and K.CKBM = ? and K.YPBM = ?) and (K.YPBM = ? or "
            "K.YPBM in (select SPLIT_YPBM from YP_SPLIT where YPBM = ?) or "
            "K.YPBM in (select YPBM from YP_SPLIT where SPLIT_YPBM = ?)) order by Y.MC, B.MC, K.CKMC",
            {line.value("SCPH"), line.value("YXQZ"), stockDepartment(), storehouse(), drug, drug, drug, drug},
            "KC_KCDTB");
        for (int j = 0; j < others.count(); ++j)
            places << QString("%1 %2：[%3](%4) %5")
                          .arg(others.at(j).text("BMMC"), others.at(j).text("CKMC"), others.at(j).text("MC"),
                               others.at(j).text("SCPH"), others.at(j).text("YXQZ"));
    }
    return places;
}

// Checks come first, then the questions, then those of the base class. The hint about other places
// is given only when all have agreed, since it asks for nothing and can't stop the posting.
bool Stocktaking::ask(Posting posting, Asker& asker) {
    lines.sort("NB"); // as they are stored: the user may have sorted those of an audited document
    try {
        if (posting == Posting::Audit && checksBook)
            checkBook(*FormDM->MainConnection, false);
    } catch (const LineRefusal& refusal) {
        // Whatever else forbids the posting goes before a complaint about quantities. If this
        // doesn't throw, the user is led to the refused line, whose index holds because the lines
        // were sorted before the check.
        requirePostable(posting);
        goToLine(refusal.line);
        throw;
    }
    if (posting == Posting::Audit && !(acceptsLaterCounts(asker) && acceptsArriving(asker)))
        return false;
    if (!StorehouseDocument::ask(posting, asker))
        return false;
    if (const QStringList places = posting == Posting::Audit ? otherExpiries() : QStringList();
        !places.isEmpty())
        asker.inform("更正了[有效期至]的批号在别处仍是从前的有效期，请在那里也盘点更正：\n\n" +
                     places.join('\n'));
    return true;
}

// Compares the sheet's present sums with those that the list was made from: 12 then and 15 now
// names the drug. Drugs that came onto the sheet later aren't in sheetDrugs_ and don't matter
// here. Without a list from the sheet the database isn't asked.
QStringList Stocktaking::countedSince(Database& database) const {
    QStringList drugs;
    const Dataset sheet = sheetDrugs_.isEmpty() ? Dataset() : countSheet(database);
    for (int i = 0; i < sheet.count(); ++i)
        if (const QString drug = sheet.at(i).text("YPBM");
            sheetDrugs_.contains(drug) && snapped(sheetDrugs_[drug] - sheet.at(i).number("SPSL")) != 0)
            drugs << drug;
    return drugs;
}

// Puts this document's number on the open sheet rows of the drugs that it took, apart from those
// in except. markSheet() finds the rows by that number.
void Stocktaking::markRows(Transaction& transaction, const QStringList& except) {
    QVariantList drugs;
    for (auto drug = sheetDrugs_.keyBegin(); drug != sheetDrugs_.keyEnd(); ++drug)
        if (!except.contains(*drug))
            drugs << *drug;
    for (const Listed& list : listed(transaction.database(), drugs))
        transaction.database().execute(
            "update PDD_FB set ID_PDD = ? where CKBM = ? and YSY <> 'T' and YPBM in " + list.sql,
            QVariantList{number(), storehouse()} + list.values);
}

// The database sums up the stored selected lines itself, so the header agrees with them and not
// just with this window. coalesce() makes the totals 0 if no line is selected.
void Stocktaking::storeMore(Transaction& transaction) {
    // Somebody else may have counted other lines of it meanwhile.
    transaction.database().execute("update PDD_ZB set ZSL = M.SL, ZJE = M.JE from (select coalesce(sum(SL), "
                                   "0) as SL, coalesce(sum(JE), 0) as JE from PDD_MX where ID = ? and FLAG = "
                                   "'T') M where ID = ?",
                                   {number(), number()});
    // Whoever audits the draft in another window isn't asked about later counts: they wait for the next list.
    markRows(transaction, countedSince(transaction.database()));
}

// Another count may have the same drugs.
void Stocktaking::markSheet(Transaction& transaction, bool isUsed) {
    // An audit sets YSY to 'T' on the rows with this document's number; taking it back sets them
    // to 'F', so that the next list can use them again.
    if (isUsed) // a new document is stored only now
        markRows(transaction);
    QString rows = " where CKBM = ? and ID_PDD = ?";
    QVariantList values{isUsed ? "T" : "F", storehouse(), number()};
    if (isUsed) { // else the next list would take the rest for all there is
        // Example: a drug has 10 under this number and an open 5 under another. With the 10 used
        // up, the next list would count just 5, so all of the drug's rows stay open.
        rows +=
            " and YPBM not in (select YPBM from PDD_FB where CKBM = ? and SPSL is not null and YSY <> 'T' "
            "and ID_PDD <> ?)";
        // These belong to the placeholders just added, so they go behind the three values above.
        values << storehouse() << number();
    }
    transaction.database().execute("update PDD_FB set YSY = ?" + rows, values);
}

void Stocktaking::book(const Booking& booking) {
    // The base class posts first, so that correctBatches() also finds the batches that this
    // posting has made.
    StorehouseDocument::book(booking);
    correctBatches(booking);
    if (!booking.isReceived)
        markSheet(booking.transaction, booking.isAudit());
    // Only now are all rows locked, also those that the posting had to make.
    if (booking.isAudit() && checksBook && !booking.isReceived)
        checkBook(booking.database(), true);
}
