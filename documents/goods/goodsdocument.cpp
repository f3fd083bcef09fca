/*
 * Turns what is typed, picked, scanned or imported into drugs, batches and quantities on the lines
 * of a goods document, then checks these lines and posts them to stock. Input by cell or bar-code
 * box goes through findDrug to takeDrug, where lineFor chooses the line and describe copies the
 * drug onto it. Much of this works on the current line of lines, so a caller has to set it first.
 * batches_, places_ and impliedDates_ hold what is known about the lines beyond their columns, and
 * codes holds the packs scanned for them. Posting has two steps: ask plans the stock moves and
 * puts the questions, then book carries the moves out in a transaction.
 */
#include "documents/goods/goodsdocument.h"

#include "core/data/limits.h"
#include "core/net/bridge.h"
#include "core/rules/context.h"
#include "core/rules/lines.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "documents/goods/incoming.h"
#include "documents/goods/packs.h"
#include "documents/lockedrows.h"
#include "documents/nobodyasked.h"
#include "documents/received.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/importeddrug.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/supervision.h"

// Translates the way a drug was entered into the key it is searched by. There is no default case,
// so that a compiler can warn when DrugEntry gets a value that isn't handled here.
static DrugSearch::By searchBy(DrugEntry entry) {
    switch (entry) {
    case DrugEntry::Picked:
        return DrugSearch::Code;
    case DrugEntry::Typed:
        return DrugSearch::Text;
    case DrugEntry::Scanned:
        return DrugSearch::BarCode;
    case DrugEntry::SupervisionCode:
        return DrugSearch::SupervisionCode;
    }
    Q_UNREACHABLE();
}

Document::Lines drugLines() {
    return {.key = "YPBM", .name = "药品明细"};
}

// Each entry pairs a total of the header with the line column it comes from and a caption. The
// names differ by a leading Z, except for ZZK, which comes from ZKJE.
QList<Document::Total> tradeTotals() {
    return {{"ZSL", "SL", "总数量"},  {"ZJS", "JS", "总件数"}, {"ZSS", "SS", "总散数"},
            {"ZJE", "JE", "总金额"},  {"ZSE", "SE", "总税额"}, {"ZHJ", "HJ", "总合计"},
            {"ZZK", "ZKJE", "总折扣"}};
}

GoodsDocument::GoodsDocument(Kind kind, Goods goods)
    : DepartmentDocument(std::move(kind), goods.department), goods(goods), batches_(*this) {
    remember(places_, batches_, impliedDates_);
    if (goods.codes.isEmpty())
        return;
    // Without a table for codes the dataset stays as it was constructed and has no rows: the loops
    // over it do nothing, and its isEmpty tests skip what concerns packs.
    codes = Dataset::ofTable("JG_JGDTB");
    addPart(codes, "CODE", goods.codes);
}

// --- header

void GoodsDocument::opened() {
    // The base class goes first, because the batches and the department are read from the document
    // it has opened. Implied dates are kept by line id and would be wrong for the lines of another
    // document.
    DepartmentDocument::opened();
    batches_.read();
    impliedDates_.clear();
    readDepartment();
}

void GoodsDocument::departmentChanged() {
    DepartmentDocument::departmentChanged();
    readDepartment();
    // The rows of the codes carry the department themselves, so they have to follow the header.
    for (int i = 0; i < codes.count(); ++i)
        codes.at(i).set("BMBM", department());
}

// As if each drug had been entered here. A chosen batch stays where there is some of it, a scanned pack
// anyway; what was copied keeps its price.
void GoodsDocument::renewLines() {
    // Goods that don't come from stock keep their batches when the place changes; only their
    // storehouses move.
    if (!goods.fromStock) {
        if (lines.has("CKBM"))
            places_.moveAll(lines);
        return;
    }
    batches_.partKept();
    struct Entered {
        Row line;
        QString quantity, batch;
    };
    QList<Entered> entered;
    // The user may stand on a line that is merely one batch's share of a quantity. The line where
    // the quantity was typed is remembered instead, as shares are taken back below.
    const Row current = lines.at(batches_.whereTyped(lines.current()));
    // Only lines on which something was typed are collected. Their shares are made anew when the
    // quantity is entered again, and would count twice if they were collected, too.
    for (int i = 0; i < lines.count(); ++i)
        if (const Row line = lines.at(i); batches_.whereTyped(line) == i) {
            if (followsPlace(line)) // nobody has chosen its batch
                proposeBatch(line);
            // If 10 was typed and two batches serve it with 6 and 4, the line itself says 6. The
            // typed 10 is what has to be entered again.
            const QString quantity = batches_.sharesOf(line).isEmpty()
                                         ? line.text(goods.quantity)
                                         : ShortestNumber(batches_.typedQuantity(line));
            entered << Entered{line, quantity, keepsBatch(line) ? line.text("SCPH") : QString()};
        }
    // This is a loop of its own, so that each line has given up its batch before the first one is
    // entered again. Otherwise an early line would find stock still claimed by a later one.
    for (const auto& [line, quantity, batch] : std::as_const(entered)) {
        batches_.takeBackShares(line);
        for (const char* field :
             {"SCPH", "CKBM", "CKMC", "HWBH"}) // or it would count as taken from this stock
            if (line.has(field))
                line.set(field, {});
    }
    const Dataset drugs = drugsOf(lines);
    NobodyAsked nobody;
    QString refusal; // the first one; all else follows all the same
    // Runs one step and keeps its refusal instead of passing it on, so that one refused batch or
    // quantity doesn't stop the other lines. A database failure isn't kept: it ends the renewal at
    // once.
    const auto attempt = [&refusal](const std::function<void()>& step) {
        try {
            step();
        } catch (const DatabaseFailure&) { // then all lines stay as they were
            throw;
        } catch (const Failure& failure) {
            refusal = refusal.isEmpty() ? failure.text() : refusal;
        }
    };
    for (const auto& [line, quantity, batch] : std::as_const(entered)) {
        const RowView drug = drugs.find({{"BM", line.text("YPBM")}});
        if (!drug)
            continue;
        lines.setCurrent(line);
        const auto hasAny = [line = RowView(line)](const char* field) {
            return line.has(field) && !line.isEmpty(field);
        };
        if (!hasAny("LYID"))
            attempt([&] { takeDrug(drug, DrugEntry::Picked, nobody); });
        const bool isPack = hasAny("UID");
        // A batch that the new department doesn't have is dropped, and the quantity below then
        // finds its own batches. A line with scanned packs keeps its batch in any case, because
        // the packs are of that batch.
        if (!batch.isEmpty() && (isPack || !batches_.stockOf(line, batch).isEmpty()))
            attempt([&] { enterRead(line, "SCPH", batch, nobody); });
        // The quantity follows the drug and the batch, since it is spread over what these two
        // leave to choose from. It is entered even if one of the steps before was refused.
        attempt([&] { enterRead(line, goods.quantity, quantity, nobody); });
        if (line.has("CKBM"))
            places_.complete(line);
    }
    if (current)
        lines.setCurrent(current);
    // The refusal is told only now, when the lines are renewed and the user is back on his line.
    refuse(refusal);
}

void GoodsDocument::readDepartment() {
    places_.setDepartment(stockDepartment());
}

// --- lines

// Where the quality rules hold, somebody fills in what he finds.
void GoodsDocument::fillNewLine(const Row& line) {
    // With the quality rules off, a new line starts as passed. With them on, its findings stay
    // open, and checkLine asks for them under review.
    if (!goods.findings.isEmpty() && !FormDM->GspCheck)
        passLine(line);
}

void GoodsDocument::passLine(const Row& line) const {
    // The prefix in goods.findings makes the column names: FH gives FHJL and FHRQ, YS gives YSJL
    // and YSRQ.
    for (const QString& field : {QString("BZQK"), QString("ZLZK"), goods.findings + "JL"}) {
        // Has to be tested before the value is overwritten. A signature given for unfit goods
        // doesn't hold for goods that pass, while one given for fit goods can stay.
        if (line.text(field) == "不合格")
            forgetSigner(line);
        line.set(field, "合格");
    }
    line.set(goods.findings + "RQ", FormDM->BusinessDate);
}

void GoodsDocument::removeLine(const Row& line) {
    // The codes go first, while the line they belong to still exists. An audited document keeps
    // its codes here, and the base class decides about the line.
    if (!isAudited() && line && !codes.isEmpty())
        DeleteLineSupervisionCodes(lines, line, codes);
    Document::removeLine(line);
}

void GoodsDocument::requireDrug(const RowView& line) const {
    if (line.isEmpty("YPBM"))
        throw CheckFailure("请先填写[药品编码]！", "YPBM", lines.positionOf(line));
}

// An Entry with a text is the value for the cell, and an empty one means that the input isn't
// taken. For a drug or a storehouse the value is the code that was found, not the text that was
// typed.
Document::Entry GoodsDocument::enterCell(const Row& line, const QString& field, const QString& text,
                                         Asker& asker) {
    if (field != "YPBM") // the totals would count a line that isn't saved
        requireDrug(line);
    // The expiry date can only be typed where YXQX is above 0, and JS only where MJSL is;
    // otherwise the input is dropped without a message.
    if (field == "YXQZ")
        return line.integer("YXQX") > 0 ? Entry(text) : Entry();
    if (field == "JS")
        return line.number("MJSL") > 0 ? Entry(text) : Entry();
    if (field == "CKBM")
        return places_.enter(line, text, asker) ? Entry(line.text("CKBM")) : Entry();
    if (field != "YPBM")
        return text;
    if (text.isEmpty())
        return {};
    // Both ways of entering a drug work on the current line, so it has to be the one whose cell
    // was edited.
    lines.setCurrent(line);
    const bool entered = isCode(text) ? enterSupervisionCode(text, DrugEntry::Typed, asker)
                                      : enterDrug(text, DrugEntry::Typed, asker);
    return entered ? Entry(line.text("YPBM")) : Entry();
}

// --- drugs

static bool replacesCurrent(DrugEntry entry) {
    // These two put their drug in place of the one on the current line. The scanned ones take the
    // current line only while it has no drug, see lineFor.
    return entry == DrugEntry::Picked || entry == DrugEntry::Typed;
}

// The codes of a line are those of its drug.
static void requireReplaceable(const RowView& line, DrugEntry entry) {
    // Scans needn't be refused here, as they leave a line that already has a drug alone.
    if (replacesCurrent(entry) && line && line.has("UID") && !line.isEmpty("UID"))
        throw Failure("该行已输入有[电子监管码]，不能再修改[药品编码]！");
}

// Returns false if the user gave up or the drug wasn't admitted, and the current line keeps its
// drug then. A text that matches nothing throws where the document doesn't offer to add drugs.
bool GoodsDocument::enterDrug(const QString& text, DrugEntry entry, Asker& asker) {
    requireReplaceable(lines.current(), entry);
    const Dataset found = findDrug(text, searchBy(entry), asker);
    if (found.isEmpty())
        return false;
    takeDrug(found.at(0), entry, asker);
    return true;
}

static bool isCopied(const Dataset& lines, const RowView& drug) {
    // A line counts as copied if its LYID is filled in. One such line of the drug is enough.
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i);
            line.has("LYID") && !line.isEmpty("LYID") && line.value("YPBM") == drug.value("BM"))
            return true;
    return false;
}

// Returns either exactly one drug or an empty dataset, so callers can use the first row without
// choosing again. The search may ask the user to add a drug or to pick one of several.
Dataset GoodsDocument::findDrug(const QString& text, DrugSearch::By by, Asker& asker) {
    requireHeaderForDrugs();
    static const QRegularExpression barCode("^\\d{12,}$"); // scanned where a drug is typed
    DrugSearch search = drugSearch();
    // A typed text of 12 or more digits is searched as a bar code, one of 11 digits as ordinary
    // text. Searches by another key are left as they are.
    search.by = by == DrugSearch::Text && barCode.match(text).hasMatch() ? DrugSearch::BarCode : by;
    Dataset found = FindDrugs(text, search);
    if (found.isEmpty() && goods.offersNewDrugs) {
        // The second search looks among the records by code alone, to tell a disabled drug from an
        // unknown one. A disabled drug is refused unless a copied line already has it.
        found = FindDrugs(text, {.by = DrugSearch::Record, .byCodeOnly = true});
        if (!found.isEmpty() && !isCopied(lines, found.at(0)))
            throw Failure("[" + found.at(0).text("MC") + "]已停用！");
    }
    if (found.isEmpty()) {
        if (!goods.offersNewDrugs)
            throw Failure("无符合条件的药品！");
        // The text is handed on to the new drug only if it was searched as a bar code; a name
        // typed in part would be no use as one.
        const QString added = asker.confirm("无符合条件的药品,您打算现在添加吗?")
                                  ? asker.addDrug(search.by == DrugSearch::BarCode ? text : QString())
                                  : QString();
        // The added drug is searched again by its code, so that it goes through the same admission
        // as one that was there before.
        return added.isEmpty() ? Dataset() : findDrug(added, DrugSearch::Code, asker);
    }
    const RowView drug = found.count() == 1 ? found.at(0) : asker.pickDrug(found);
    // What was ordered may arrive in several batches, whatever has become of its drug since.
    const bool isExpected = drug && goods.offersNewDrugs && isCopied(lines, drug);
    if (!drug || !(isExpected || admits(drug, asker)))
        return {};
    // Callers take the first row, so the drugs that weren't picked have to be filtered out. The id
    // is copied into the filter, which outlives this function's variables.
    found.setFilter([id = drug.id()](const RowView& row) { return row.id() == id; });
    return found;
}

void GoodsDocument::describe(const Row& line, const RowView& drug) const {
    // Each pair names the line's column and the drug's. The values are copies: if CB_FLAG changes
    // in the drug's record later, the line keeps the old CB until requireSameDrugs notices.
    static const QList<std::pair<const char*, const char*>> fields = {
        {"YPBM", "BM"},   {"YPTM", "TM"},    {"YPMC", "MC"},   {"YPGG", "GG"},   {"JXMC", "JXMC"},
        {"CDMC", "CDMC"}, {"SCCJ", "SCCJ"},  {"PZWH", "PZWH"}, {"YXQX", "YXQX"}, {"JLDW", "JLDW"},
        {"MJSL", "MJSL"}, {"JG", "JG_FLAG"}, {"CB", "CB_FLAG"}};
    for (const auto& [field, source] : fields)
        if (line.has(field))
            line.set(field, drug.value(source));
    proposeBatch(line);
}

// They were about the drug or batch before, and so was what somebody has signed.
void GoodsDocument::forgetFindings(const Row& line) {
    static const QStringList findings = {"BZQK",  "ZLZK",   "FHJL",   "FHRQ",  "FHR2",  "YSJL",
                                         "YSRQ",  "YSR2",   "CY_SL",  "CY_HG", "CY_WG", "CY_BZ",
                                         "CY_BQ", "CY_SMS", "CY_HGZ", "JYBGS", "YYFX",  "CLCS"};
    // An empty row of the same table supplies the values that a new line starts with, so the
    // columns go back to their defaults and not simply to null. The row never joins the document.
    Dataset made = Dataset::ofTable(lines.table());
    const Row blank = made.append();
    for (const QString& field : findings)
        if (line.has(field))
            line.set(field, blank.value(field));
    // The class is named to bypass an override: only the findings are to be filled again, not what
    // a derived document puts on its new lines.
    GoodsDocument::fillNewLine(line);
}

// The second reviewer has signed for the goods as he saw them, whatever they cost.
void GoodsDocument::cellChanged(const Row& line, const QString& field) {
    // Matches the beginning of the column's name, so DJ also covers DJ_HS. A change to SL or SCPH
    // doesn't match and takes the second signature away.
    static const QRegularExpression price("^(YJ|DJ|ZK|JE|RT|SE|HJ|PFJ|LSJ|HYJ|JF|ZP)");
    if (!price.match(field).hasMatch())
        forgetSigner(line);
}

void GoodsDocument::setBatch(const Row& line, const RowView& stock, const QStringList& fields) {
    // Compared before the fields below overwrite the batch. The same batch number in another
    // storehouse is no change, and the signature stays.
    if (line.text("SCPH") != (stock ? stock.text("SCPH") : QString())) {
        forgetSigner(line);
        // Findings are dropped only if another batch was there before. The first batch on a line
        // leaves them, because they were noted for these very goods.
        if (FormDM->GspCheck && !goods.findings.isEmpty() && !line.isEmpty("SCPH"))
            forgetFindings(line);
    }
    // Without a stock row the same fields are emptied, so that nothing of the former batch
    // remains.
    for (const QString& field : fields)
        line.set(field, stock ? stock.value(field) : QVariant());
}

void GoodsDocument::forgetSigner(const Row& line) {
    // The user's own name stays, since he is the one who makes the change; only a signature by
    // somebody else is removed.
    for (const char* signer : {"FHR2", "YSR2"})
        if (line.has(signer) && !line.isEmpty(signer) && !isOwnName(line.text(signer)))
            line.set(signer, {});
}

Row GoodsDocument::lineFor(DrugEntry entry, const QString& drug) {
    const Row line = lines.current();
    // A picked or typed drug reuses the current line even if it has a drug, a scanned one only if
    // it has none. In all other cases a line is added, also when there is no current one.
    if (!line || !(replacesCurrent(entry) || line.isEmpty("YPBM")))
        return appendLine();
    if (!line.isEmpty("YPBM"))
        batches_.takeBackShares(line); // or the rest of the wrong drug's quantity would stay, and its source
    untie(line, drug);
    // describe comes after this and writes the new drug. A line that was still blank has no
    // findings of a former drug to lose.
    if (!line.isEmpty("YPBM"))
        forgetFindings(line);
    return line;
}

int GoodsDocument::placeOfNext() const {
    const RowView line = lines.current();
    // Follows the choice that lineFor makes for a scan: the current line if it is still blank,
    // otherwise the place behind the last line.
    return line && line.isEmpty("YPBM") ? lines.positionOf(line) : lines.count();
}

Row GoodsDocument::addLineOf(const RowView& drug, Asker& asker) {
    // Asked before a line is made, so that a drug that isn't admitted leaves no blank line behind.
    // The caller gets an empty Row then.
    if (!admits(drug, asker))
        return {};
    const Row line = lineFor(DrugEntry::Scanned);
    describe(line, drug);
    return line;
}

Dataset GoodsDocument::drugsOf(const Dataset& rows) const {
    // The drugs of all rows are read together instead of one query for each line.
    QList<QVariantList> keys;
    for (int i = 0; i < rows.count(); ++i)
        keys << QVariantList{rows.at(i).text("YPBM")};
    return keyedRows(*FormDM->MainConnection, "BM_YP", keys);
}

void GoodsDocument::completeImported(const Row& line, Asker& asker) {
    const Dataset found = importedDrug(line, drugSearch().disabled);
    const RowView drug = found.at(0);
    if (!admits(drug, asker))
        throw Failure("已取消！");
    readImportedUnit(line, drug, goods.quantity);
    // What the workbook says of the goods stays, but the drug is as its record has it; everything else is as
    // on a line that the drug was entered on.
    Dataset made = Dataset::ofTable(lines.table());
    // One row shows the defaults of a column, the other what a line has on which the drug was
    // entered by hand. Neither is part of the document.
    const Row blank = made.append(), described = made.append();
    fillNewLine(described);
    describe(described, drug);
    // A column is overwritten if it belongs to the drug or if the workbook left it at its default.
    // A price of 12.5 from the workbook stays, for instance, while one that equals the blank row's
    // gets the value of the described row.
    for (const Column& column : made.columns())
        if (importedDrugFields.contains(column.name) || line.value(column.name) == blank.value(column.name))
            line.set(column.name, described.value(column.name));
    takeImported(line, drug);
    if (line.number(goods.quantity) == 0)
        throw Failure("[数量]没有填写！");
    for (const Column& column : lines.columns())
        refuse(signRefusal(line, column, line.number(column.name)));
}

// --- the bar-code box

// Where a bar code begins that was scanned behind a letter or "+2" which still stood in the box.
static qsizetype startOfScan(const QString& text) {
    // The result is the number of characters in front of the scan, or 0 if there are none to split
    // off. "+2" followed by 13 digits has 15 characters and gives 2.
    constexpr int digits = 13;
    static const QRegularExpression left("^(\\D+|\\+\\d{1,4})$");
    const bool isBehind = text.size() > digits && looksLikeBarCode(text.right(digits)) &&
                          left.match(text.chopped(digits)).hasMatch();
    return isBehind ? text.size() - digits : 0;
}

void GoodsDocument::enterScan(const QString& typed, Asker& asker) {
    const QString text = withoutFullWidth(typed);
    // Each part is processed by a call of its own. What stood in the box goes first if it is a
    // quantity, because it was meant for the line before the scan; a leftover letter is dropped.
    if (const qsizetype start = startOfScan(text)) {
        if (IsPlusNumberInput(text.first(start)))
            enterScan(text.first(start), asker);
        return enterScan(text.sliced(start), asker);
    }
    const Row line = lines.current();
    if (IsPlusNumberInput(text)) {
        // The quantity belongs to the line where it was typed, even if the user stands on a share
        // of it. Entered on a share, "+3" would change that part only.
        if (line)
            enterScannedQuantity(lines.at(batches_.whereTyped(line)), text.mid(1), asker);
    } else if (IsDecimalInput(text) && lines.has("DJ") && mayChange(lines.column("DJ"))) {
        // A number is a price only where DJ exists and may be changed. Elsewhere the same text
        // goes on to the tests below and may be found as a drug.
        if (line)
            enterScannedPrice(line, text, asker);
    } else if (isCode(text)) {
        enterSupervisionCode(text, DrugEntry::Scanned, asker);
    } else if (!enterOtherScan(text, asker)) {
        // The last resort: a text gets here only if it is no quantity, price or supervision code
        // and enterOtherScan has declined it.
        enterDrug(text, DrugEntry::Scanned, asker);
    }
}

bool GoodsDocument::isDrugCode(const QString& text) const {
    constexpr int fewestDigits = 12; // a batch may be called like a day, and so may a shorter code
    // The length is tested first, so a short text never leads to a search for its drug.
    return text.size() >= fewestDigits &&
           (isCode(text) || looksLikeBarCode(text) || !drugOfBarCode(text).isEmpty());
}

bool GoodsDocument::isNoBatch(const RowView& line, const QString& text) const {
    static const QRegularExpression few("^\\d{1,3}$");
    // Holds for one to three digits that name no batch although the drug has batches in stock.
    // Where stock may go negative the text can still be meant as a batch, so the answer is no.
    return goods.fromStock && !FormDM->AllowNegativeStock && few.match(text).hasMatch() &&
           !batches_.of(line, {.mayLack = true}).isEmpty() && batches_.stockOf(line, text).isEmpty();
}

void GoodsDocument::enterScannedQuantity(const Row& line, const QString& text, Asker& asker) {
    if (line.has(goods.quantity))
        enter(line, goods.quantity, text, asker);
}

QList<Row> GoodsDocument::pricedAlike(const RowView& line, const QString& price) const {
    static const QStringList prices = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "ZP"};
    // Shares that were given a price of their own are left out. If the line costs 5 and its shares
    // 5 and 4.5, only the share at 5 follows the line. For a column that isn't a price the list is
    // empty.
    QList<Row> alike = prices.contains(price) ? batches_.sharesOf(line) : QList<Row>();
    alike.removeIf([&](const Row& share) { return share.value(price) != line.value(price); });
    return alike;
}

void GoodsDocument::enterScannedPrice(const Row& line, const QString& text, Asker& asker) {
    const QString price = typedPrice();
    // The list is complete before the first price is entered. That matters, because pricedAlike
    // compares with the line's old price and would miss the shares afterwards. The first refusal
    // ends the loop.
    for (const Row& each : QList<Row>{line} + pricedAlike(line, price))
        if (!enter(each, price, text, asker))
            return;
}

// --- supervision codes

bool GoodsDocument::isCode(const QString& text) const {
    // Where a document neither reads nor stores supervision codes, such a text is treated like any
    // other.
    return (goods.readsCodes || !goods.codes.isEmpty()) && IsSupervisionCode(text);
}

bool GoodsDocument::enterSupervisionCode(const QString& code, DrugEntry entry, Asker& asker) {
    requireReplaceable(lines.current(), entry);
    // This finds a repetition within the document only; requirePack, called by takeCode, asks the
    // database about the pack.
    if (!codes.isEmpty() && codes.find({{"CODE", code}}))
        throw Failure("该电子监管码重复(已扫过)！");
    return takeCode(code, entry, asker);
}

// Finds the drug of a pack, puts the code on a line and adds the batch that the platform knows. If
// the platform fails, the pack is still entered and the failure is thrown at the end; false means
// that no drug was taken.
bool GoodsDocument::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    if (!goods.codes.isEmpty())
        requirePack(*FormDM->MainConnection, code, true, stockDepartment());
    const Dataset drug = findDrug(code, DrugSearch::SupervisionCode, asker);
    if (drug.isEmpty())
        return false;
    std::optional<BridgeBatch> batch;
    std::exception_ptr refusal; // is told once the pack has its line
    try {
        batch = askPlatform(code, "PurchaseWareHouseIn");
    } catch (const Failure&) {
        refusal = std::current_exception();
    }
    // A scanned pack may already be counted in the quantity of a line, and then only its code is
    // added there. Without an answer from the platform the batch is empty and fits any line of the
    // drug.
    const bool isCounted = leaveCode(code, entry, drug.at(0), batch ? batch->batch : QString(), "1");
    if (!isCounted) {
        takeDrug(drug.at(0), DrugEntry::SupervisionCode, asker);
        keepCode(lines.current(), code, "1");
    }
    // lines.current() is now the line that has the code, whichever way it was found. A line that
    // already had its batch and merely received a code keeps it.
    if (batch && (!isCounted || lines.current().isEmpty("SCPH")))
        takePlatformBatch(code, *batch);
    if (refusal)
        std::rethrow_exception(refusal);
    return true;
}

double GoodsDocument::packsOf(const RowView& line) const {
    double packs = 0;
    // Codes belong to a line by UID. A line without one has no packs, even if there are codes
    // whose UID is empty as well.
    for (int i = 0; i < codes.count(); ++i)
        packs += !line.isEmpty("UID") && codes.at(i).text("UID") == line.text("UID");
    return packs;
}

void GoodsDocument::keepCode(const Row& line, const QString& code, const QString& state) {
    AppendSupervisionCode(head(), line, codes, goods.codes, code, state);
}

bool GoodsDocument::leaveCode(const QString& code, DrugEntry entry, const RowView& drug, const QString& batch,
                              const QString& state) {
    for (int i = 0; i < lines.count() && entry == DrugEntry::Scanned; ++i) {
        const Row line = lines.at(i);
        // An unknown batch on either side is no contradiction, and upper and lower case don't
        // matter.
        const bool isOfBatch = batch.isEmpty() || line.isEmpty("SCPH") ||
                               line.text("SCPH").compare(batch, Qt::CaseInsensitive) == 0;
        // A line takes codes until it has as many as its SL: with SL 3 and two codes it takes
        // another, with three it is passed over and a later line may take it.
        if (line.text("YPBM") != drug.text("BM") || !isOfBatch || packsOf(line) >= line.number("SL"))
            continue;
        lines.setCurrent(line);
        keepCode(line, code, state);
        return true;
    }
    return false;
}

GoodsDocument::OutgoingPack GoodsDocument::findOutgoingPack(const QString& code, const QString& dataType,
                                                            Asker& asker) {
    requirePack(*FormDM->MainConnection, code, false, stockDepartment());
    // SH is T once book has posted the document that brought the pack, and ZT is the state 1 that
    // takeCode stores. If the pack is known from there, the platform isn't asked at all.
    const Dataset known = FormDM->MainConnection->select(
        "select YPBM, SCPH from JG_JGDTB where CODE = ? and ZT = 1 and SH = 'T' limit 1", {code}, "JG_JGDTB");
    if (!known.isEmpty())
        return {findDrug(known.at(0).text("YPBM"), DrugSearch::Code, asker), known.at(0).text("SCPH")};
    QString batch;
    try {
        batch = askPlatform(code, dataType).value_or(BridgeBatch()).batch;
    } catch (const Failure& failure) { // the pack leaves all the same
        // The user is only told. The batch stays empty, and the drug is still searched by the code
        // below.
        asker.inform(failure.text());
    }
    return {findDrug(code, DrugSearch::SupervisionCode, asker), batch};
}

void GoodsDocument::takePlatformBatch(const QString& code, const QString& dataType) {
    // Without an answer the line stays as it is.
    if (const std::optional<BridgeBatch> batch = askPlatform(code, dataType))
        takePlatformBatch(code, *batch);
}

void GoodsDocument::takePlatformBatch(const QString& code, const BridgeBatch& batch) {
    // The line of the pack has to be current, and its code has to be among the codes already,
    // since the batch is also written on the row found by that code.
    const Row line = lines.current();
    line.set("SCPH", batch.batch);
    line.set("SCRQ", batch.produced);
    line.set("YXQZ", batch.expires);
    if (!codes.isEmpty())
        codes.find({{"CODE", code}}).set("SCPH", batch.batch);
}

std::optional<BridgeBatch> GoodsDocument::askPlatform(const QString& code, const QString& dataType) {
    // The wait is one second while a customer stands there and five seconds otherwise.
    const std::chrono::seconds patience(customerWaits() ? 1 : 5);
    try {
        // No batch is returned while platform_ is resting, nor when the platform is silent and a
        // customer waits. Silence is reported only if nobody waits; other failures go to the
        // caller.
        return platform_.ask([&] { return BridgeGetBatchInfo(code, dataType, patience); });
    } catch (const Resting&) {
    } catch (const BridgeSilent&) {
        if (!customerWaits())
            throw;
    }
    return {};
}

// --- batches

void GoodsDocument::completeDates(const Row& line, const QString& changed) {
    const QString other = changed == "SCRQ" ? "YXQZ" : "SCRQ";
    std::pair<QString, QDate>& implied = impliedDates_[line.id()];
    // A date that was calculated is cleared, so that it is calculated again; one that somebody
    // typed differs from the remembered one and stays. The mark SCPH means that the batch has
    // changed and the other date is still the old batch's.
    if (implied.first == "SCPH" || implied == std::pair(other, line.date(other)))
        line.set(other, {});
    // Has to be noted before the dates are completed. Example: SCRQ is typed and YXQZ follows from
    // it, so YXQZ is remembered as implied. When SCRQ is corrected, YXQZ is calculated anew,
    // unless it was typed over meanwhile.
    const bool isOpen = line.isEmpty(other);
    CompleteExpiryDates(line, changed);
    implied = isOpen ? std::pair(other, line.date(other)) : std::pair(QString(), QDate());
}

void GoodsDocument::expectNewDates(const Row& line) {
    // A line that already has an entry is left alone, so dates typed since then aren't cleared a
    // second time.
    if (impliedDates_.contains(line.id()))
        return;
    // A line with a source keeps both dates for now. The mark makes completeDates clear the other
    // one as soon as either is changed.
    impliedDates_[line.id()] = {"SCPH", QDate()};
    if (line.has("LYID") && line.isEmpty("LYID")) // only a pattern: these goods have dates of their own
        for (const char* date : {"SCRQ", "YXQZ"})
            line.set(date, {});
}

QDate GoodsDocument::usableOn(const RowView& line) const {
    // A line that was booked before is judged by the document's date, or correcting an old
    // document would find goods expired that were still good when they left.
    return wasBooked(line) ? head().date("RQ") : FormDM->BusinessDate;
}

bool GoodsDocument::isPastExpiry(const RowView& line) const {
    // Goods can still be used on the expiry date itself, and a line without a valid date is never
    // past it.
    return line.date("YXQZ").isValid() && line.date("YXQZ") < usableOn(line);
}

// --- checks and posting

bool GoodsDocument::takesFromStock(const RowView& line) const {
    // Lines with CB N and lines whose SL is zero or negative take nothing from the stock.
    return goods.fromStock && line.has("PHLY") && line.text("CB") != "N" && line.number("SL") > 0;
}

bool GoodsDocument::lacksStock(const RowView& line) const {
    if (!takesFromStock(line) || keepsBatch(line))
        return false;
    // With CB A a missing batch alone shows the lack. With other values it takes a missing
    // storehouse and no batch to be found for the line.
    if (line.text("CB") == "A")
        return line.isEmpty("SCPH");
    return line.has("CKBM") && line.isEmpty("CKBM") && batches_.of(line, {.mayLack = true}).isEmpty();
}

// The batches at hand serve a quantity, and bring their dates; nobody could type what is missing then.
void GoodsDocument::requireInStock(const RowView& line, SaveMode mode) const {
    const QString drug = "[" + line.text("YPMC") + "]", batch = line.text("SCPH");
    if (!takesFromStock(line) || FormDM->AllowNegativeStock)
        return;
    // The message names the quantity of this line, which is the part left without a batch. The
    // user is led to the line where the whole quantity was typed, as that is the one to change.
    if (lacksStock(line))
        throw CheckFailure(QString("%1的库存不够，还缺%2%3！")
                               .arg(drug, ShortestNumber(line.number("SL")), line.text("JLDW")),
                           goods.quantity, batches_.whereTyped(line));
    // Before an audit only; in other modes a document can be saved with a batch whose expiry date
    // isn't in stock.
    if (!batch.isEmpty() && mode == SaveMode::BeforeAudit && lacksStockedExpiry(line))
        throw CheckFailure(drug + "的批号[" + batch + "]没有库存，或库存中没有它的有效期！", "SCPH",
                           lines.positionOf(line));
}

void GoodsDocument::check(SaveMode mode) {
    DepartmentDocument::check(mode);
    requireSameDrugs();
}

static bool says(const RowView& row, const QString& field) {
    return row.has(field) && !row.isEmpty(field);
}

bool isSameDrug(const RowView& drug, const RowView& drugOrLine) {
    const QStringList names{"MC", "PZWH", "TM"}, namesOfLine{"YPMC", "PZWH", "YPTM"};
    // The second row may be a drug's record or a document line, which call the same things by
    // different names. The lists run in parallel, so their order has to match.
    const QStringList& others = drugOrLine.has("MC") ? names : namesOfLine;
    // One agreement is enough: a drug that was renamed but kept its PZWH is still the same. If
    // nothing agrees, only a row without a name passes.
    for (int i = 0; i < names.size(); ++i)
        if (says(drugOrLine, others[i]) && drugOrLine.text(others[i]) == drug.text(names[i]))
            return true;
    return !says(drugOrLine, others.first());
}

bool isOfDrug(const RowView& line, const RowView& drug) {
    // A line with neither PZWH nor YPTM has only its name to compare, and a different name alone
    // isn't taken as proof of another drug.
    return isSameDrug(drug, line) || (!says(line, "PZWH") && !says(line, "YPTM"));
}

// A drug can change whether and how its stock is kept until a document with it is stored. And once a store's
// own drug was sold out, its head office may have given the code to another one.
void GoodsDocument::requireSameDrugs() const {
    bool isEntered = false;
    // Only new lines and lines with a changed drug call for the check; saving old lines again
    // reads no drugs. Without a CB column, or where unmanaged goods are posted too, the loop
    // doesn't run and nothing is checked.
    for (int i = 0; i < lines.count() && lines.has("CB") && !goods.postsUnmanaged; ++i)
        isEntered |= lines.at(i).isNew() || lines.at(i).value("YPBM") != lines.at(i).stored("YPBM");
    if (!isEntered)
        return;
    Dataset drugs = drugsOf(lines);
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        // A drug without a record gives an empty Row, and both tests below let its line pass.
        const Row drug = byCode.value(keyText({line.value("YPBM")}));
        if (drug && drug.value("CB_FLAG") != line.value("CB"))
            throw LineRefusal("[" + line.text("YPMC") + "]的[成本方式]已改变，请重新录入该行！", i);
        // The query comes last, so it runs only for a line that doesn't fit its drug.
        if (drug && !isOfDrug(line, drug) && isReceived(*FormDM->MainConnection, "BM_YP", drug.text("BM")))
            throw LineRefusal("[" + line.text("YPMC") + "]的编码[" + drug.text("BM") + "]在总店是[" +
                                  drug.text("MC") + "]，本店的同名编码已被它代替！请另行登记该药品。",
                              i);
    }
}

void GoodsDocument::checkLine(const RowView& line, SaveMode mode) {
    batches_.keepShare(line);
    if (const QString surplus = surplusOfPacks(lines, line, codes); !surplus.isEmpty())
        throw CheckFailure(surplus, goods.quantity, lines.positionOf(line));
    requireInStock(line, mode);
    // Findings are required only under review. Before that a document can be saved without them.
    if (!underReview || goods.findings.isEmpty())
        return;
    for (const auto& [field, caption] : QList<std::pair<QString, QString>>{
             {"BZQK", "包装情况"}, {"ZLZK", "质量状况"}, {goods.findings + "JL", verdict()}})
        if (line.isEmpty(field))
            throw missingInLine(line, field, caption);
}

// Once it is stored, each line says which batch has gone, and is corrected by itself.
void GoodsDocument::storeMore(Transaction&) {
    if (!goods.anyBatch)
        batches_.read();
}

QString GoodsDocument::summaryDetail(const RowView& firstLine) const {
    return firstLine.text("YPMC");
}

QList<StockMove> GoodsDocument::allStockMoves(Posting posting) const {
    QList<StockMove> moves = headerMoves();
    for (int i = lines.count() - 1; i >= 0; --i) {
        // Moves from the lines get the index of their line, by which ask leads the user back to
        // it. A negative index stands for the header there.
        const RowView line = lines.at(i);
        if (!goods.postsUnmanaged && line.has("CB") && line.text("CB") == "N")
            continue;
        for (StockMove& move : stockMoves(line)) {
            move.line = i;
            moves << move;
        }
    }
    for (StockMove& move : moves)
        move.isCorrected = header.has("SHR") && !head().isEmpty("SHR");
    // Reversed at the end, so that unauditing starts from the same list of moves as the audit.
    if (posting == Posting::Unaudit)
        for (StockMove& move : moves)
            move = move.reversed();
    return moves;
}

// They may have been corrected since the line was made or copied. What was typed while counting corrects
// them.
static void takeDates(const Row& row, const RowView& stock) {
    // GZNR names the fields that were typed while counting. If it contains YXQZ, the line keeps
    // its own expiry date but still takes SCRQ from the stock.
    for (const char* field : {"SCRQ", "YXQZ"})
        if (row.has(field) && !stock.isEmpty(field) && !row.text("GZNR").contains(field))
            row.set(field, stock.value(field));
}

void GoodsDocument::goOnWithQuantityOf(const QString& drug) {
    const Row line = lines.find({{"YPBM", drug}});
    goToLine(lines.positionOf(line));
    // If no line has the drug, the field to continue at is emptied, too.
    continuesAt = line ? goods.quantity : QString();
}

QString GoodsDocument::amended(Amends by) const {
    // Names the column in which the user can remedy a refusal, or nothing if neither quantity nor
    // price would help.
    return by == Amends::Quantity ? goods.quantity : by == Amends::Price ? typedPrice() : QString();
}

// What a head office enters for a store that sends its documents is there twice once the store has entered
// it, too.
bool GoodsDocument::acceptsShop(Asker& asker) const {
    Database& database = *FormDM->MainConnection;
    // The question is the last operand, so it is put only if none of the others settles the
    // matter. A document without stock moves can't be counted twice and passes unasked.
    return goods.isOpening || customerWaits() || !hasSentDocuments(database, stockDepartment()) ||
           cameFromStore(database, header.table(), number()) || allStockMoves(Posting::Audit).isEmpty() ||
           asker.confirm("[" + LookupName("BM_BM", stockDepartment()) +
                         "]有自己的帐套，收不到本单；它自己录入后，这里将重复计算！\n您确信要审核通过吗？");
}

bool GoodsDocument::ask(Posting posting, Asker& asker) {
    // What came without a guard also goes without one.
    if (posting == Posting::Unaudit && isReceived(*FormDM->MainConnection, header.table(), number()))
        return true;
    // Nothing has been planned yet at this point, so a refusal leaves the lines and the cursor as
    // they were.
    if (posting == Posting::Audit && !acceptsShop(asker))
        return false;
    QList<StockQuestion> questions;
    try {
        requirePacks(*FormDM->MainConnection, posting, lines, codes, stockDepartment(), false);
        // Planning moves no stock yet: it throws a refusal or collects questions, and book posts
        // later. During an audit it also hands over the stock rows, from which the lines or the
        // header take their dates.
        questions = planStock(*FormDM->MainConnection, allStockMoves(posting), actionName(posting),
                              head().moment("RQ"), [&](const StockMove& move, const RowView& stock) {
                                  if (posting == Posting::Audit)
                                      takeDates(move.line < 0 ? head() : lines.at(move.line), stock);
                              });
    } catch (const LineRefusal& refusal) {
        // Goes first because it may throw itself, and its reason is then the true one. The missing
        // goods would send the user to a line that isn't at fault.
        requirePostable(posting); // the goods may be gone because another workstation has just posted this
        goToLine(refusal.line);
        if (posting == Posting::Audit)
            continuesAt = amended(refusal.by);
        throw;
    }
    // Remembered because each question below leads to its own line.
    const int current = lines.positionOf(lines.current());
    for (const StockQuestion& question : std::as_const(questions)) {
        goToLine(question.line);
        if (asker.confirm(question.text))
            continue;
        if (posting == Posting::Audit)
            continuesAt = amended(question.by);
        return false;
    }
    goToLine(current); // who gives up the payment goes on with the line that he entered last
    // Goods found unfit are asked about only when they are posted, not when the posting is taken
    // back.
    return posting == Posting::Unaudit || acceptsFindings(posting, asker);
}

bool GoodsDocument::acceptsFindings(Posting posting, Asker& asker) const {
    const bool matter = !goods.findings.isEmpty() && !goods.takesUnfit;
    // Only the first unfit line is found and named, so there is one question however many there
    // are.
    const RowView unfit = matter ? lines.find({{goods.findings + "JL", "不合格"}}) : RowView();
    return !unfit || asker.confirm(QString("[%1]的%2为[不合格]，您确信要%3吗？")
                                       .arg(unfit.text("YPMC"), verdict(), actionName(posting)));
}

void GoodsDocument::book(const Booking& booking) {
    // SKR is filled from ZDR only if it is still empty and XJS isn't 0; a name already there is
    // never replaced.
    if (booking.isAudit() && underReview && header.has("SKR") && head().isEmpty("SKR") &&
        head().number("XJS") != 0)
        head().set("SKR", head().value("ZDR")); // whoever looks the goods over has taken no money
    // The mark is set before the lines are applied below, so that it is stored with them.
    for (int i = 0; i < lines.count() && !booking.isAudit(); ++i)
        markBooked(lines.at(i), goods.fromStock);
    if (!booking.isAudit() && !booking.isReceived)
        lines.apply(booking.transaction); // thousands of lines are stored while no till waits for the stock
    // Skipped if the moves have already been made, or they would be posted twice.
    if (!booking.stockHasMoved)
        postStock(booking, allStockMoves(booking.posting), actionName(booking.posting));
    // ask has checked the packs before, but time has passed with the questions. This check is made
    // within the booking, with the last argument set to true.
    if (!booking.isReceived)
        requirePacks(booking.database(), booking.posting, lines, codes, stockDepartment(), true);
    // findOutgoingPack recognises only packs with T, so taking a posting back also makes its packs
    // unknown there.
    for (int i = 0; i < codes.count(); ++i)
        codes.at(i).set("SH", booking.isAudit() ? "T" : "F");
}
