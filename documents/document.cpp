/*
 * Carries a document, its header with lines and other parts, from opening or numbering through
 * entry, checks and saving to audit, unaudit and deletion. Entered values are refused or set one
 * by one; check judges the whole; change runs the writing in a transaction and tries again when a
 * new number is already taken. Posting stores the parts and books them in one such transaction. If
 * the connection breaks so that the outcome is unknown, inDoubt_ is set, and save, post and remove
 * first let learnOutcome compare the document with the database.
 */
#include "documents/document.h"

#include "core/data/doubt.h"
#include "core/data/limits.h"
#include "core/data/references.h"
#include "core/print/formats.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/names.h"
#include "core/rules/numbering.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/entry.h"
#include "documents/lockedrows.h"
#include "documents/received.h"
#include "documents/rowsbykey.h"
#include "documents/sources.h"
#include "masterdata/lookup/places.h"

Failure changedElsewhere() {
    return Failure("该单已被其他用户修改，请重新打开！");
}

// The refusal functions return their reason as text, empty for no objection, so that a caller may
// weigh it before it is thrown here.
void refuse(const QString& refusal) {
    if (!refusal.isEmpty())
        throw Failure(refusal);
}

void requireFilled(const RowView& header, const QString& field, const QString& caption) {
    // Blanks alone count as not filled in.
    if (header.text(field).trimmed().isEmpty())
        throw CheckFailure("请先填写[" + caption + "]！", field);
}

namespace {

QString readText(const RowView& row, const QString& field, const QString& text) {
    const Column& column = row.column(field);
    return readEntry(column, FormDM->DecimalsOf(field), column.caption, text);
}

// Goes by the stored value that the row carries along; the database isn't asked.
bool isChanged(const RowView& row, const QString& field) {
    return row.value(field) != row.stored(field);
}

// What depends on two fields can't be judged while one of them is being typed.
void requireMeasured(const RowView& row, const QList<Column>& columns, int line = -1) {
    // Columns whose limit names no other field are passed over. For the header the line stays -1.
    for (const Column& column : columns)
        if (!Limits::of(column).other.isEmpty())
            if (const QString refusal = limitRefusal(row, column); !refusal.isEmpty())
                throw CheckFailure(refusal, column.name, line);
}

// Called before the value is set, so a code that names nothing leaves the document as it was.
void requireExisting(const RowView& row, const QString& field, const QVariant& code) {
    NamedRecords named;
    named.add(row.column(field), code);
    named.require(*FormDM->MainConnection);
}

// What later documents change of an audited one, and the ticks of whoever prints labels for its goods.
const QStringList movedByOthers = {"EJS", "WJS", "YDSL", "WDSL",   "YFSL",   "WFSL", "YTSL",
                                   "ETX", "WTX", "PZH",  "ID_JBD", "ID_CFD", "NR",   "YY",
                                   "QR",  "QRR", "QRRQ", "YS",     "YSR",    "YSRQ", "FLAG"};

// Copies place by place, so both datasets must be sorted alike; with different counts nothing is
// copied. Changes are accepted in either case, and for all fields, so that what was taken over
// doesn't look like something the user entered.
void takeFields(Dataset& shown, const Dataset& stored, const QStringList& fields) {
    for (int i = 0; i < shown.count() && shown.count() == stored.count(); ++i)
        for (const QString& field : fields)
            if (shown.has(field))
                shown.at(i).set(field, stored.at(i).value(field));
    shown.acceptChanges();
}

// Takes over the columns whose names entry contains a dot. They can differ from the stored ones
// because a record was renamed elsewhere, without anybody having edited this document.
void takeNames(Dataset& shown, const Dataset& stored) {
    QStringList names;
    for (const Column& column : shown.columns())
        if (column.names.contains(u'.'))
            names << column.name;
    takeFields(shown, stored, names);
}

// Nobody deletes what a document posts to before it is posted.
void holdNamed(Transaction& transaction, const QList<Dataset*>& parts) {
    NamedRecords named;
    for (const Dataset* rows : parts)
        named.add(*rows, rows->table().endsWith("_MX"));
    named.hold(transaction);
}

// Fields the user left alone keep the value in stored, so what others have written there meanwhile
// survives.
void copyChanged(const RowView& row, const QStringList& fields, const Row& stored) {
    for (const QString& field : fields)
        if (isChanged(row, field))
            stored.set(field, row.value(field));
}

// As in lists: a transfer is everybody's who has one of its two departments. Nobody needs the right to his
// own department, or to the one that keeps its stock, for what he has made there.
QString departmentRefusalOf(const RowView& header) {
    QStringList departments;
    for (const char* field : {"BMBM", "DCBMBM", "DRBMBM"})
        if (header.has(field) && !header.isEmpty(field))
            departments << header.text(field);
    const QString& own = FormDM->UserDeptCode;
    // A document without ZDR counts as his own. For the refusal below, one fitting department of
    // the three is enough, and a header that names none refuses nobody.
    const bool isHis = header.isEmpty("ZDR") || isOwnName(header.text("ZDR"));
    if (departments.isEmpty() || std::ranges::any_of(departments, hasDepartment) ||
        (isHis && (departments.contains(own) || departments.contains(OwningDeptCode(own)))))
        return {};
    return "对不起，您没有该单据所属部门的权限！\n\n请在[系统维护->权限设置->部门]中设置！";
}

} // namespace

// The money stays in the drawer of whoever took it first, also when somebody else corrects the document.
static void nameTaker(const Row& header) {
    // A filled SKR stays. The amount is XJS where the header has that column, otherwise JE, and an
    // amount of 0 names nobody. SHR must already hold the right name when this is called.
    if (header.has("SKR") && header.isEmpty("SKR") && header.number(header.has("XJS") ? "XJS" : "JE") != 0)
        header.set("SKR", header.value("SHR"));
}

// The table of the lines follows from that of the header: SKD_ZB loses its last two letters and
// becomes SKD_MX. Parts are loaded, applied and deleted in the order in which they are added.
// Sources are a part only where the lines have LYID.
Document::Document(Kind kind)
    : kind(kind), header(namingPartners(Dataset::ofTable(documentKind(kind.code).header))) {
    if (!kind.lines)
        return;
    lines = Dataset::ofTable(header.table().chopped(2) + "MX");
    addPart(lines, kind.lines->order);
    if (!lines.has("LYID"))
        return;
    sources = Dataset::ofTable("GG_DJLY");
    addPart(sources, "LYID", kind.code);
}

// Only the address of rows is kept, so it must live as long as the document. An owner marks a
// table whose rows are found by the kind of document as well as its number.
void Document::addPart(Dataset& rows, const QString& order, const QString& owner) {
    parts_ << Part{&rows, order, owner};
}

// Another document is told as a change of no field.
static void tell(const QList<std::function<void(const QString&)>>& followers, const QString& field) {
    for (const auto& changed : followers)
        changed(field);
}

// Followers are called in the order they were added. Closing a document tells them nothing;
// loading or beginning one does.
void Document::followFields(std::function<void(const QString&)> changed) {
    followers_ << std::move(changed);
}

// The order must fit the placeholders of where(): the owner comes before the number.
QVariantList Document::Part::values(const QString& number) const {
    return owner.isEmpty() ? QVariantList{number} : QVariantList{owner, number};
}

QList<Dataset*> Document::datasets() {
    QList<Dataset*> all{&header};
    for (const Part& part : std::as_const(parts_))
        all << part.rows;
    return all;
}

// Takes copies now and returns the function that puts them back. Each entry of memory_ is called
// at once as well and returns its own step back. The result points into this document and must not
// outlive it.
std::function<void()> Document::undoing() {
    QList<std::function<void()>> steps;
    for (const auto& now : std::as_const(memory_))
        steps << now();
    for (Dataset* rows : datasets())
        steps << [rows, now = *rows] { *rows = now; };
    return [steps] {
        for (const auto& step : steps)
            step();
    };
}

// Runs a step that queries the database and, if a query fails, restores the document as it was
// before. Other failures pass without that.
void Document::wholly(const std::function<void()>& step) {
    const auto takeBack = undoing();
    const int before = exchanges_;
    try {
        step();
    } catch (const DatabaseFailure&) {
        // If the count has moved, a load or a write has begun within the step, and the copies are
        // older than what was exchanged with the database. Then they aren't put back.
        if (exchanges_ == before)
            takeBack();
        throw;
    }
}

QString Document::rightRefusal(const QString& action) const {
    const QString refusal = kind.needsRights ? documentRefusal(kind.code, action) : QString();
    const QString further = documentKind(kind.code).further;
    // Seeing, exporting and printing need no more than the right to the kind itself. For other
    // actions the further right and then the department are judged, and the first reason found is
    // returned.
    if (!refusal.isEmpty() || QStringList{"See", "Export", "Print"}.contains(action))
        return refusal;
    if (const QString other = further.isEmpty() ? QString() : otherRefusal(further); !other.isEmpty())
        return other;
    return kind.needsRights ? departmentRefusal() : QString();
}

QString Document::departmentRefusal() const {
    return isOpen() ? departmentRefusalOf(head()) : QString();
}

void Document::requireRight(const QString& action) const {
    FormDM->Renew();
    refuse(rightRefusal(action));
}

// --- which document

void Document::close() {
    // The doubt concerned the document that is leaving, so it ends with it.
    inDoubt_ = false;
    for (Dataset* rows : datasets())
        rows->close();
}

void Document::open(const QString& number) {
    close();
    if (number.isEmpty())
        return;
    requireRight("See");
    // The header is read into a dataset of its own, so rights are judged before any of it gets
    // into the document. A refusal leaves the document closed.
    Dataset found;
    found.open(*FormDM->MainConnection, header.table(), "ID = ?", {number});
    // A number that isn't stored begins a new document under that number, if the user may add one.
    if (found.isEmpty()) {
        refuse(rightRefusal("Add"));
        begin(number);
        return;
    }
    if (kind.needsRights) {
        // A document made under another name needs SEE_ALL_DJ; the user's own does not.
        if (!hasOtherRight("SEE_ALL_DJ") && !isOwnName(found.at(0).text("ZDR")))
            refuse(otherRefusal("SEE_ALL_DJ"));
        refuse(departmentRefusalOf(found.at(0)));
    }
    load(found);
}

void Document::load(const Dataset& stored) {
    // Counted before the first read, so that wholly doesn't mix older copies into a load that
    // broke off halfway.
    ++exchanges_;
    const QString number = stored.at(0).text("ID");
    for (const Part& part : std::as_const(parts_))
        part.rows->open(*FormDM->MainConnection, part.rows->table(), part.where(), part.values(number),
                        part.order);
    header = namingPartners(stored);
    tell(followers_, {});
    opened();
    // After opened, so that what it fills in counts as the starting point and not as an unsaved
    // change.
    takeAsProposed();
}

void Document::reload() {
    Dataset stored;
    stored.open(*FormDM->MainConnection, header.table(), "ID = ?", {number()});
    // If somebody has deleted the document meanwhile, it ends up closed.
    stored.isEmpty() ? close() : load(stored);
}

void Document::startNew() {
    close();
    requireRight("Add"); // before the number, which names the day
    begin(NextDocumentNumber(kind.code));
}

// Expects empty datasets; open and startNew both close first.
void Document::begin(const QString& number) {
    const Row row = header.append();
    header.setCurrent(row);
    row.set("ID", number);
    row.set("RQ", today());
    row.set("ZDR", FormDM->UserName);
    row.set("SH", "F");
    tell(followers_, {});
    opened();
    fillNewHeader(row);
    ensureLine();
    // Taken after the proposals are filled in, so that hasUnsavedChanges sees only what goes
    // beyond them.
    blank_ = header;
}

QVariant Document::today() const {
    return FormDM->BusinessDate;
}

// Moves a new document to the current business day, as long as nothing has been entered and its
// date is still the one it was begun with.
void Document::followDay(const QDate& begun) {
    if (!isNew() || hasUnsavedChanges() || head().date("RQ") != begun)
        return;
    head().set("RQ", today());
    fieldChanged("RQ");
    for (int i = 0; i < lines.count(); ++i) // they may be dated, too
        fillNewLine(lines.at(i));
    // The new date belongs to the blank state; otherwise hasUnsavedChanges would report it as an
    // entry.
    blank_ = header;
}

bool Document::hasUnsavedChanges() const {
    if (!isOpen())
        return false;
    if (isAudited())
        return hasChangedOpenFields();
    // Differing from the stored rows isn't enough: the rows must also differ from what
    // takeAsProposed remembered. So values the program filled in on opening don't ask to be saved.
    if (!isNew())
        return isTouched_ || ((header.hasChanges() || lines.hasChanges()) &&
                              !(header.sameRows(proposedHeader_) && lines.sameRows(proposedLines_)));
    // One line with content makes a new document worth saving. Where lines are typed, the key
    // field decides; otherwise isEmptyLine does.
    for (int i = 0; i < lines.count(); ++i)
        if (takesTypedLines() ? !lines.at(i).isEmpty(kind.lines->key)
                              : !isEmptyLine(lines.at(i), SaveMode::BeforeAudit))
            return true;
    return !header.sameRows(blank_);
}

// --- what is entered

bool Document::enter(const QString& field, const QString& text, Asker& asker) {
    return enterRead(field, readText(head(), field, text), asker);
}

bool Document::enter(const Row& line, const QString& field, const QString& text, Asker& asker) {
    return enterRead(line, field, readText(line, field, text), asker);
}

// The refusals come before set, so a failure leaves the field as it was. Existence is checked for
// the value that enterField returns, which may differ from the text typed. False means that
// nothing was set.
bool Document::enterRead(const QString& field, const QString& text, Asker& asker) {
    refuse(changeRefusal(head().column(field)));
    // Text that isn't a number counts as 0 here.
    refuse(signRefusal(head(), head().column(field), text.toDouble()));
    const Entry entry = enterField(field, text, asker);
    if (!entry)
        return false;
    requireExisting(head(), field, *entry);
    head().set(field, *entry);
    fieldChanged(field);
    return true;
}

bool Document::enterRead(const Row& line, const QString& field, const QString& text, Asker& asker) {
    refuse(changeRefusal(line.column(field)));
    refuse(signRefusal(line, line.column(field), text.toDouble()));
    // With blanks around it, a batch number would look like another one without being it.
    const Entry entry = enterCell(line, field, text.trimmed(), asker);
    if (!entry)
        return false;
    requireExisting(line, field, *entry);
    line.set(field, *entry);
    cellChanged(line, field);
    return true;
}

// Goes past the refusals, the questions and the existence check of enter. The text is still read
// as the column demands, and cellChanged follows as usual.
void Document::enterAsItIs(const Row& line, const QString& field, const QString& text) {
    line.set(field, readText(line, field, text));
    cellChanged(line, field);
}

void Document::fieldChanged(const QString& field) {
    tell(followers_, field);
}

// Sets all totals and returns the first objection instead of throwing, so one sum that is too
// large doesn't leave the later ones out of date. The header gets 0 in place of such a sum.
QString Document::sumLines() {
    if (kind.lines && !isAudited())
        numberLines();
    QString refusal;
    for (const Total& total : kind.totals) {
        // With 0 decimals for the field the sum is still rounded to 2 places, with 4 decimals to
        // 4.
        const double sum = RoundDecimals(std::max(2, FormDM->DecimalsOf(total.line)), lines.sum(total.line));
        const QString tooLarge = rangeRefusal(total.caption, sum);
        head().set(total.header, tooLarge.isEmpty() ? sum : 0);
        if (refusal.isEmpty())
            refusal = tooLarge;
    }
    return refusal;
}

void Document::recalculateTotals() {
    refuse(sumLines());
}

// --- lines

Row Document::appendLine() {
    const Row line = lines.append();
    line.set("ID", number());
    // The new line is already counted, so the third one gets 3. Where lines are numbered by group,
    // numberLines puts this right later.
    if (!kind.lines->number.isEmpty())
        line.set(kind.lines->number, lines.count());
    fillNewLine(line);
    lines.setCurrent(line);
    return line;
}

Row Document::appendCopy(const RowView& line) {
    const Row copy = appendLine();
    // Key columns and the line number stay those of the new line, so the copy is stored as a row
    // of its own.
    const QStringList& key = Catalogue::instance().table(lines.table())->key;
    for (const Column& column : lines.columns())
        if (column.name != kind.lines->number && !key.contains(column.name))
            copy.set(column.name, line.value(column.name));
    return copy;
}

// Gives the user a first line to type in. If it stays empty, tidyLines takes it away again.
void Document::ensureLine() {
    if (lines.isEmpty() && takesTypedLines())
        appendLine();
}

void Document::tidyLines(SaveMode mode) {
    // Backwards, because a removal moves up the lines behind it. Numbers follow at the end: if the
    // second of three lines goes, the third becomes 2.
    for (int i = lines.count() - 1; i >= 0; --i)
        if (isEmptyLine(lines.at(i), mode))
            lines.remove(lines.at(i));
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("ID", number());
    numberLines();
}

void Document::numberLines() {
    const Lines& are = *kind.lines;
    QHash<QString, int> counted; // by group
    // Each group counts from 1 in the order of the lines: groups A, A, B, A give 1, 2, 1, 3.
    for (int i = 0; i < lines.count() && !are.number.isEmpty(); ++i) {
        const Row line = lines.at(i);
        line.set(are.number, ++counted[are.group.isEmpty() ? QString() : line.text(are.group)]);
    }
}

void Document::removeLine(const Row& line) {
    // Audited documents, a null line and fixed lines are passed over without a message.
    if (isAudited() || !line || kind.lines->source == Lines::Fixed)
        return;
    // Before the removal, since untie compares this line with the others to find the sources that
    // nothing rests on any longer.
    untie(line);
    lines.remove(line);
    recalculateTotals();
}

void Document::goToLine(int position) {
    // A position outside the lines, such as -1, leaves the current line as it is.
    if (position >= 0 && position < lines.count())
        lines.setCurrent(lines.at(position));
}

// --- copies

void Document::tie(const Row& line, const QString& sourceKind, const QString& number, int position) {
    // A source the document already has isn't checked again. A new one is checked before untie, so
    // a refusal leaves the line with its old source.
    if (!sources.find({{"LYLX", sourceKind}, {"LYID", number}}))
        requireSource(*FormDM->MainConnection, kind.code, sourceKind, number);
    untie(line);
    line.set("LYLX", sourceKind);
    line.set("LYID", number);
    line.set("LYXH", position);
    addSource(sources, kind.code, this->number(), sourceKind, number);
    markSources(head(), kind.code, sources);
}

void Document::tie(const Row& line, const QString& sourceKind, const RowView& original) {
    tie(line, sourceKind, original.text("ID"), original.integer("XH"));
}

// Clears the line's link and drops each source that rested on this line alone. If two lines come
// from the same source, untying one of them keeps it. A drug, when given, is what the line is
// about to hold: it joins the others, so a source that still fits it stays.
void Document::untie(const Row& line, const QString& drug) {
    if (!line.has("LYID") || line.isEmpty("LYID"))
        return;
    Database& database = *FormDM->MainConnection;
    // The copy is made before the link is cleared below, as restOn has to see the line as it was.
    Dataset alone = Dataset::ofTable(lines.table()), others = lines;
    alone.append().copyFrom(line);
    others.remove(line);
    if (!drug.isEmpty())
        others.append().set("YPBM", drug);
    for (const char* field : {"LYLX", "LYID", "LYXH"})
        line.set(field, QVariant());
    // Backwards, because sources are removed on the way.
    for (int i = sources.count() - 1; i >= 0; --i) {
        const Row source = sources.at(i);
        if (!restOn(database, alone, source) || restOn(database, others, source))
            continue;
        const QString sourceKind = source.text("LYLX");
        sources.remove(source);
        markSources(head(), kind.code, sources);
        sourceDropped(sourceKind);
    }
}

QStringList Document::sourcesOf(const QString& sourceKind) const {
    QStringList numbers;
    for (int i = 0; i < sources.count(); ++i)
        if (sources.at(i).text("LYLX") == sourceKind)
            numbers << sources.at(i).text("LYID");
    return numbers;
}

// --- checks

void Document::check(SaveMode mode) {
    requireFilled(head(), "RQ", "日期");
    checkHeader();
    requireMeasured(head(), header.columns());
    // Before the others go: whoever corrects a refused amount may want to choose among them again.
    const bool isOffered = kind.lines && kind.lines->source == Lines::Offered;
    for (int i = 0; isOffered && i < lines.count(); ++i)
        if (!isEmptyLine(lines.at(i), mode))
            checkLine(lines.at(i), mode);
    // Empty lines go before the loop below, so the positions it reports are those the user will
    // see.
    tidyLines(mode);
    // A kind whose lines have no name may be saved without any.
    if (kind.lines && lines.isEmpty() && !kind.lines->name.isEmpty())
        throw CheckFailure("还没有填写" + kind.lines->name + "呢！", kind.lines->key);
    for (int i = 0; i < lines.count(); ++i) {
        checkLine(lines.at(i), mode);
        requireMeasured(lines.at(i), lines.columns(), i);
    }
    // A draft may be saved while its sources or its partner don't hold; an audit may not.
    if (mode == SaveMode::BeforeAudit) {
        requireSources(*FormDM->MainConnection, sources);
        requirePartner(*FormDM->MainConnection, sources, head().text("DWBM"));
    }
    // Last, because the summary draws on the first line that is left after tidying.
    completeHeader();
}

void Document::completeHeader() {
    if (header.has("ZY"))
        FillDocumentSummary(kind.code, head(), summaryDetail(lines.isEmpty() ? RowView() : lines.at(0)));
}

CheckFailure Document::missingInLine(const RowView& line, const QString& field,
                                     const QString& caption) const {
    return CheckFailure("当前行的[" + caption + "]还没有填写呢！", field, lines.positionOf(line));
}

// --- saving

Dataset Document::lockedHeader(Transaction& transaction) const {
    return lockedRows(transaction, header.table(), {{number()}});
}

Dataset Document::storedLines(Database& database) const {
    Dataset stored;
    if (kind.lines)
        stored.open(database, lines.table(), "ID = ?", {number()}, kind.lines->order);
    return stored;
}

// The parts are found by the number, so their rows must change together with the header. Parts
// with an owner hold it in DJID, the others in ID.
void Document::renumber(const QString& number) {
    head().set("ID", number);
    for (const Part& part : std::as_const(parts_))
        for (int i = 0; i < part.rows->count(); ++i)
            part.rows->at(i).set(part.owner.isEmpty() ? "ID" : "DJID", number);
}

void Document::save(SaveMode mode) {
    if (!isOpen())
        return;
    // First the fate of an earlier write is cleared up; a document that did arrive would otherwise
    // be stored again.
    learnOutcome();
    FormDM->Renew();
    // Its window may have stayed open while others audited or settled it.
    if (mode == SaveMode::BeforeOutput && !isNew() && !isAudited() && !hasUnsavedChanges()) {
        const Dataset stored = keyedRows(*FormDM->MainConnection, header.table(), {{number()}});
        if (!stored.isEmpty() && stored.at(0).flag("SH"))
            return reload();
    }
    // An audited document without open changes isn't written, just compared with the stored one.
    // Fields that others may move and names are taken over first; a difference that remains in the
    // header is somebody's change and is refused.
    if (mode == SaveMode::BeforeOutput && isAudited() && !hasChangedOpenFields()) {
        const Dataset stored = keyedRows(*FormDM->MainConnection, header.table(), {{number()}});
        if (stored.isEmpty() || !stored.at(0).flag("SH"))
            throw Failure("该单已被其他用户取消审核或删除，请重新打开！");
        // Kept so that after a refusal the window still shows what it showed before.
        const Dataset shown = header;
        takeFields(header, stored, movedByOthers + kind.openWhenAudited.header);
        takeNames(header, stored);
        if (!header.sameRows(stored)) {
            header = shown;
            throw changedElsewhere();
        }
        // No total tells that a batch was corrected, or how much has been delivered.
        Dataset rows = lines;
        if (kind.lines)
            sortBy(rows, kind.lines->order);
        if (!rows.sameRows(storedLines(*FormDM->MainConnection)))
            reload();
        return;
    }
    const QString refusal = rightRefusal("Add");
    // Whoever may not save gets no message before output; the document is simply not stored.
    if (mode == SaveMode::BeforeOutput && !refusal.isEmpty())
        return;
    refuse(refusal);
    // For an audited document there are three cases: changed open fields are stored, a kind
    // without open fields is refused, and with open fields but no change nothing happens.
    if (!isAudited()) {
        check(mode);
        store();
    } else if (hasChangedOpenFields()) {
        storeOpenFields();
    } else if (kind.openWhenAudited.isEmpty()) {
        throw Failure("该单已审核通过，不能修改！");
    }
}

// Lines are compared with the stored ones place by place.
static void sortAsStored(Document& document) {
    if (document.kind.lines)
        sortBy(document.lines, document.kind.lines->order);
}

bool Document::hasChangedOpenFields() const {
    const auto anyChanged = [](const RowView& row, const QStringList& fields) {
        return std::ranges::any_of(fields, [&](const QString& field) { return isChanged(row, field); });
    };
    for (int i = 0; i < lines.count(); ++i)
        if (anyChanged(lines.at(i), kind.openWhenAudited.lines))
            return true;
    return anyChanged(head(), kind.openWhenAudited.header);
}

// Later documents move the other fields of an audited one, so none of those is written back.
void Document::storeOpenFields() {
    Dataset saved;
    sortAsStored(*this);
    // The user's changes are laid over rows read within this transaction, and those rows are
    // written instead of the ones on display.
    change([&](Transaction& transaction, const Dataset& stored) {
        if (stored.isEmpty() || !stored.at(0).flag("SH"))
            throw Failure("该单已被其他用户审核、取消审核或删除，请重新打开！");
        Dataset rows = storedLines(transaction.database());
        for (int i = 0; i < lines.count(); ++i) {
            const QString& key = kind.lines->key;
            // Another count, or another key in the same place, means that lines were added,
            // removed or replaced meanwhile; copying by place would then hit the wrong ones.
            if (rows.count() != lines.count() || rows.at(i).value(key) != lines.at(i).value(key))
                throw changedElsewhere();
            copyChanged(lines.at(i), kind.openWhenAudited.lines, rows.at(i));
        }
        saved = stored;
        saved.setCurrent(saved.at(0));
        copyChanged(head(), kind.openWhenAudited.header, saved.current());
        openFieldsChanged(transaction, saved.current(), rows);
        saved.apply(transaction);
        if (kind.lines)
            rows.apply(transaction);
        markChanged(transaction.database(), header.table(), number());
    });
    // The parts are read anew as well, so the document also shows what others had moved.
    load(saved);
}

// Carries what a copy has in the open header fields over to the stored document with the same ID,
// which must exist. Returns whether any field was changed.
bool Document::bookNews(const Booking& booking, const RowView& copy) {
    QStringList entered = kind.openWhenAudited.header;
    // Empty values and defaults count as not entered, so they don't overwrite stored ones. If
    // nothing is left, the stored document isn't even read.
    entered.removeIf([&](const QString& field) {
        return copy.isEmpty(field) || copy.text(field) == header.column(field).defaultValue;
    });
    if (entered.isEmpty())
        return false;
    Dataset stored = lockedRows(booking.transaction, header.table(), {{copy.value("ID")}});
    const Row row = stored.at(0);
    // Values that are already stored drop out, so the lines are touched only for real news.
    entered.removeIf([&](const QString& field) { return copy.text(field) == row.text(field); });
    for (const QString& field : std::as_const(entered))
        row.set(field, copy.value(field));
    if (kind.lines && !entered.isEmpty()) {
        Dataset rows = lockedLines(booking.transaction, lines.table(), row.text("ID"));
        openFieldsChanged(booking.transaction, row, rows);
        rows.apply(booking.transaction);
    }
    stored.apply(booking.transaction);
    return !entered.isEmpty();
}

void Document::store() {
    change([this](Transaction& transaction, const Dataset& stored) {
        // For a new document change hands over an empty header, which is no sign of a deletion.
        if (!isNew() && (stored.isEmpty() || stored.at(0).flag("SH")))
            throw Failure("该单已被其他用户审核或删除，请重新打开！");
        applyParts(transaction);
    });
    // Reached only if the write succeeded. From now on the stored rows are the measure for unsaved
    // changes, and the old proposals no longer count.
    proposedHeader_ = proposedLines_ = Dataset();
    isTouched_ = false;
}

// Runs work in a transaction and gives it the locked header, or an empty dataset for a new
// document. work must bear repetition: for a new document it runs again after each taken number,
// five times at most.
void Document::change(const std::function<void(Transaction&, const Dataset&)>& work) {
    ++exchanges_;
    const bool isFirst = isNew();
    for (int tries = 1;; ++tries) {
        try {
            FormDM->MainConnection->write([&](Transaction& transaction) {
                // It stays when the transaction fails: a lost answer is looked for under this number.
                if (isFirst)
                    renumber(ClaimDocumentNumber(transaction, kind.code, number()));
                // The number is set before this, because it has to survive when the rows are put
                // back.
                for (Dataset* rows : datasets())
                    transaction.protect(*rows);
                work(transaction, isFirst ? Dataset() : lockedHeader(transaction));
            });
            return;
        } catch (const DatabaseFailure& failure) {
            // With |= a later, clear failure doesn't end a doubt that is still open.
            inDoubt_ |= isInDoubt(failure);
            // Somebody else has just typed the same number: this document gets the next one.
            if (!isFirst || failure.kind != DatabaseFailure::Duplicate || tries == 5)
                throw;
        }
    }
}

void Document::applyParts(Transaction& transaction) {
    const bool isFirst = isNew();
    try {
        for (Dataset* rows : datasets())
            rows->apply(transaction);
    } catch (const DatabaseFailure& failure) {
        // For a new document the duplicate goes on unchanged, since change answers it with the
        // next number.
        if (isFirst || failure.kind != DatabaseFailure::Duplicate)
            throw;
        throw changedElsewhere(); // whose new lines have the numbers of these
    }
    storeMore(transaction);
}

// True means that the uncertain write had arrived and the stored document has been loaded. False
// means that there was no doubt, or that nothing arrived and the step may be repeated.
bool Document::learnOutcome() try {
    if (!inDoubt_)
        return false;
    Database& database = *FormDM->MainConnection;
    Dataset stored;
    stored.open(database, header.table(), "ID = ?", {number()});
    sortAsStored(*this);
    // The next test takes an SH other than the document's own as a sign that the posting arrived.
    // For a new document the lines must agree as well.
    const bool sameLines = lines.sameRows(storedLines(database));
    inDoubt_ = false;
    // Somebody else may have taken a new document's number meanwhile.
    const bool isPosted =
        !stored.isEmpty() && stored.at(0).flag("SH") != isAudited() && (!isNew() || sameLines);
    // Equal contents prove a write only if there were changes to store; without any, they would be
    // equal anyway.
    const bool isStored =
        isPosted || ((header.hasChanges() || lines.hasChanges()) && header.sameRows(stored) && sameLines);
    if (isStored)
        load(stored);
    return isStored;
} catch (const DatabaseFailure&) { // still away: the next attempt asks again
    inDoubt_ = true;
    throw LostCommit(
        "与数据库的连接已断开，不能确定是否已经保存或审核！\n请在重新连接后再试一次，程序会先核对。");
}

// --- posting

void Document::checkUnaudit(Database&, const RowView& storedHeader) const {
    // Once EJS differs from XJS, other documents have settled part of it: with XJS 100 and EJS 150
    // the unaudit is refused.
    if (kind.settledByOthers && storedHeader.number("EJS") != storedHeader.number("XJS"))
        throw CheckFailure("该单已有其它相关结算记录，不能取消审核！", {});
}

// A stored header that is missing or already in the wanted state means that somebody else was
// faster. An audit needs no more here; an unaudit must also get past voucher, references and
// settlements.
void Document::checkStored(Database& database, const Dataset& storedHeader, Posting posting) const {
    const bool audit = posting == Posting::Audit;
    if (storedHeader.isEmpty() || storedHeader.at(0).flag("SH") == audit)
        throw Failure("该单已被其他用户审核、取消审核或删除，请重新打开！");
    if (audit)
        return;
    checkBeforeVoucher(storedHeader.at(0));
    if (kind.hasVoucher && !storedHeader.at(0).isEmpty("PZH"))
        throw CheckFailure("该单已记帐，取消审核前，请先反记帐(编制)！", {});
    refuse(referenceRefusal(database, kind.code, number()));
    checkUnaudit(database, storedHeader.at(0));
}

// Tells the user of a refusal before he is asked anything. It holds no lock, so write checks again
// on the locked header.
void Document::requirePostable(Posting posting) const {
    Database& database = *FormDM->MainConnection;
    if (!isNew())
        checkStored(database, keyedRows(database, header.table(), {{number()}}), posting);
}

// Makes the present contents the measure for hasUnsavedChanges, even where they differ from the
// stored rows.
void Document::takeAsProposed() {
    isTouched_ = false;
    proposedHeader_ = header;
    proposedLines_ = lines;
}

void Document::checkBeforeAudit() {
    // Asked before check, which may drop lines and complete the header before it throws. In a
    // document that had nothing unsaved, these changes aren't the user's.
    const bool isSaved = !isNew() && !hasUnsavedChanges();
    try {
        check(SaveMode::BeforeAudit);
    } catch (const Failure&) {
        if (isSaved)
            takeAsProposed();
        throw;
    }
}

bool Document::post(Posting posting, Asker& asker) {
    const bool audit = posting == Posting::Audit;
    // If the interrupted attempt did go through, the posting is reported and not booked a second
    // time.
    if (learnOutcome() && isAudited() == audit) {
        tellPosted(posting);
        return true;
    }
    requireRight(audit ? "OK" : "Not OK");
    if (!audit)
        requirePostable(posting);
    else if (isAudited())
        throw Failure("该单已审核通过，不能修改！");
    else
        checkBeforeAudit();
    // The question comes after the checks and before the transaction, so no row is locked while
    // the user thinks it over.
    return storedAtLeast([&] {
        if (!ask(posting, asker))
            return false;
        write(posting);
        return true;
    });
}

// Keeps what was entered when the posting fails or the user declines: a changed document that
// isn't audited is then saved on its own. While the outcome is in doubt nothing is stored, because
// the first write may have arrived.
bool Document::storedAtLeast(const std::function<bool()>& posting) {
    const auto keep = [this] {
        if (!isAudited() && std::ranges::any_of(datasets(), &Dataset::hasChanges))
            store();
    };
    try {
        if (posting())
            return true;
    } catch (const Failure& failure) {
        if (const auto* refusal = dynamic_cast<const LineRefusal*>(&failure))
            goToLine(refusal->line);
        try {
            if (!inDoubt_)
                keep();
        } catch (const Failure&) { // the first reason is the one to tell
        }
        throw;
    }
    keep();
    return false;
}

void Document::write(Posting posting) {
    const bool audit = posting == Posting::Audit;
    try {
        change([&](Transaction& transaction, const Dataset& stored) {
            const bool isFirst = isNew();
            if (!isFirst)
                checkStored(transaction.database(), stored, posting);
            // Before the stock is locked, which tills wait for; in a file they wait already.
            if (!isFirst || transaction.database().engine() == Database::Engine::Postgres)
                applyParts(transaction);
            // After applyParts, so the user's own changes are stored already and a difference that
            // remains is somebody else's.
            if (!isFirst)
                requireStored(transaction);
            if (audit)
                holdNamed(transaction, datasets());
            claimSources(transaction, posting, sources);
            book({transaction, posting,
                  !audit && forgetReception(transaction.database(), header.table(), number())});
            if (audit && kind.settledByOthers)
                takeLateSettlements(transaction.database(), kind.code, head());
            if (!audit) {
                forgetOldMark(transaction.database(), kind.code, head());
                nameTaker(head()); // it may be older than that field
            }
            // SHR changes between the two calls of nameTaker: an unaudit thus names whoever had
            // audited the document, an audit the present user.
            head().set("SHR", FormDM->UserName);
            if (audit)
                nameTaker(head());
            head().set("SH", audit ? "T" : "F");
            // Stores SHR, SH and what the booking has changed in the rows. For a new document
            // outside Postgres this is the first time the parts are written.
            applyParts(transaction);
        });
    } catch (const LineRefusal& refusal) {
        goToLine(refusal.line);
        throw;
    } catch (const DatabaseFailure& failure) {
        // The line broke, perhaps after the server had stored everything.
        if (!isInDoubt(failure))
            throw;
        // learnOutcome loads what is stored. If the posting is there, it goes on as a success; if
        // not, the failure can be told without doubt.
        if (!learnOutcome() || isAudited() != audit)
            throw DatabaseFailure(failure.kind, "与数据库的连接已断开！");
    }
    tellPosted(posting);
    // The document can be edited again, and what the unaudit left in it is the starting point, not
    // an entry of the user.
    if (!audit)
        takeAsProposed();
}

// It is stored: what is only read afterwards makes no failure of it.
void Document::tellPosted(Posting posting) {
    // If a query fails halfway through posted, the datasets return to their state right after the
    // posting.
    const auto takeBack = undoing();
    try {
        posted(posting);
    } catch (const DatabaseFailure&) {
        takeBack();
    }
}

// What is posted must be what is stored: another window may have saved this document since. An unaudit takes
// back what others have left of it.
void Document::requireStored(Transaction& transaction) {
    const Dataset stored = lockedHeader(transaction), rows = storedLines(transaction.database());
    sortAsStored(*this);
    // Audited here means that an unaudit is under way. Fields that later documents move are taken
    // from the database and the parts other than the lines are read anew; everything else must
    // still agree.
    if (isAudited()) {
        takeFields(header, stored, movedByOthers + kind.openWhenAudited.header);
        takeFields(lines, rows, movedByOthers + kind.openWhenAudited.lines);
        for (const Part& part : std::as_const(parts_))
            if (part.rows != &lines)
                part.rows->open(transaction.database(), part.rows->table(), part.where(),
                                part.values(number()), part.order);
    }
    // Asked twice: if the difference is gone once the names are taken over, it was only a
    // renaming.
    const auto isSame = [&] { return lines.sameRows(rows) && header.sameRows(stored); };
    if (isSame())
        return;
    FormDM->Renew(); // somebody may have got another name while a customer paid
    takeNames(header, stored);
    takeNames(lines, rows);
    if (!isSame())
        throw changedElsewhere();
}

void Document::remove() {
    learnOutcome(); // it may have been stored before the line broke
    if (isAudited())
        throw Failure("该单已审核通过，不能删除！");
    if (isNew()) // somebody else may have saved another one under its number
        return close();
    const QString removed = number();
    sortAsStored(*this);
    FormDM->MainConnection->write([&](Transaction& transaction) {
        const Dataset stored = lockedHeader(transaction);
        // Asked again on the locked header, since the document may have been audited after it was
        // opened here.
        if (!stored.isEmpty() && stored.at(0).flag("SH"))
            throw Failure("该单已审核通过，不能删除！");
        // An ID_JBD equal to otherShift doesn't prevent the deletion; any other does.
        if (header.has("ID_JBD") && !stored.isEmpty() && !stored.at(0).isEmpty("ID_JBD") &&
            stored.at(0).text("ID_JBD") != otherShift)
            throw Failure("该单的收付款已交班，不能删除！");
        Database& database = transaction.database();
        if (!stored.isEmpty()) // somebody else may have gone on with it
            rowAsSeen(transaction, header.table(), head());
        // Lines the user has changed differ from the stored ones anyway, so they are compared only
        // when unchanged.
        if (!lines.hasChanges() && !lines.sameRows(storedLines(database)))
            throw changedElsewhere();
        beforeRemoval(database);
        requireUncopied(database, kind.code, removed);
        // The parts go before the header, all in one transaction, so a failure at any point leaves
        // the stored document whole.
        for (const Part& part : std::as_const(parts_))
            database.execute("delete from " + part.rows->table() + " where " + part.where(),
                             part.values(removed));
        database.execute("delete from " + header.table() + " where ID = ?", {removed});
    });
    // Only after the transaction: a refused deletion leaves the document open.
    close();
}

// --- copies

void Document::rewind(const DocumentCopy& copy) const {
    // Takes out of the copy what later documents did to the original. Lines lose YTSL, and the
    // settled amounts go back to what was settled on the document itself.
    const Row& row = copy.header;
    for (const Row& line : copy.lines)
        if (line.has("YTSL"))
            line.set("YTSL", QVariant());
    if (!kind.settledByOthers)
        return;
    row.set("EJS", row.number("XJS"));
    // With YJS 500, XJS 100 and EJS 300, EJS becomes 100 and WJS 400. ZJE takes the place of YJS
    // where the header has no such column.
    row.set("WJS", row.number(row.has("YJS") ? "YJS" : "ZJE") - row.number("XJS"));
}

// Fills the closed document from the copy without begin: no number, date or proposals are set
// here, and followers aren't told.
void Document::takeCopy(Database&, const DocumentCopy& copy) {
    close();
    header.setCurrent(header.append());
    head().copyFrom(copy.header);
    for (const Row& line : copy.lines)
        lines.append().copyFrom(line);
    // Sources are derived from the copy only where the lines can name any.
    if (lines.has("LYID"))
        takeSources(sources, kind.code, copy);
}
